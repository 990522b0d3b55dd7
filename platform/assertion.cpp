/*
 * Prints a failed check to stderr and answers false, so the program goes on unless the report asks
 * for a breakpoint.
 */
#include "platform/assertion.h"

#include <cstdio>

namespace Detail {

bool ext_assertDlg(const AssertParams& params, void* caller) {
  std::fprintf(stderr, "%s:%d: %s (at %p): assertion `%s' failed. %s\n", params.file, params.line,
               params.function, caller, params.expression, params.message);
  return false;
}

bool report_failure(const AssertParams& params) {
  // The return address lies in the code that made the check.
  if (ext_assertDlg(params, __builtin_return_address(0))) asm volatile("int3");
  return false;
}

}  // namespace Detail
