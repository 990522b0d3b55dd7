// bench [operations|shapes|pictures]: how fast the library draws, on one core, as a host sees it.

#include "bench/measure.h"

int main(int argc, char** argv) {
  const auto wanted = [&](const std::string& table) { return argc < 2 || table == argv[1]; };
  if (wanted("operations")) {
    measure_operations(500);
    measure_operations(8);
  }
  if (wanted("shapes")) measure_shapes();
  if (wanted("pictures")) measure_pictures();
}
