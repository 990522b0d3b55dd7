// A host that isn't linked with the library, but loads it: load_by_name <the library's path>
#include <rasterizer.h>

#ifdef _WIN32
#include <windows.h>

static void* find_export(const char* path) {
  const HMODULE library = LoadLibraryA(path);
  return library ? reinterpret_cast<void*>(GetProcAddress(library, "CreateRasterizer")) : nullptr;
}
#else
#include <dlfcn.h>

static void* find_export(const char* path) {
  void* const library = dlopen(path, RTLD_NOW);
  return library ? dlsym(library, "CreateRasterizer") : nullptr;
}
#endif

int main(int argc, char** argv) {
  if (argc != 2) return 2;
  const auto create = reinterpret_cast<decltype(&CreateRasterizer)>(find_export(argv[1]));
  if (!create) return 1;
  std::unique_ptr<Rasterizer> r(create());
  return r && r->SupportsFeatureLevel(1) ? 0 : 1;
}
