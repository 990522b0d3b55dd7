// bench [operations|shapes]: how fast the library draws, on one core and as a host sees it.

#include "bench/measure.h"

int main(int argc, char** argv) {
  const std::string only = argc > 1 ? argv[1] : "";
  if (only != "shapes") {
    measure_operations(500);
    measure_operations(8);
  }
  if (only != "operations") measure_shapes();
}
