// Reports of checks that failed.
#pragma once

namespace Detail {

struct AssertParams {
  const char* expression;
  const char* message;
  const char* file;
  const char* function;
  int line;
};

// Shows the report. True asks for a break into the debugger.
bool ext_assertDlg(const AssertParams& params, void* caller);

// Shows the report, breaks if asked to, and answers false.
bool report_failure(const AssertParams& params);

}  // namespace Detail

// Is the condition's value, after a report if that is false. The caller decides how to go on.
#define VERIFY(condition, message) \
  ((condition) ||                  \
   Detail::report_failure({#condition, message, __FILE__, __PRETTY_FUNCTION__, __LINE__}))
