// The client behind ./demo.
#include <kinemo/library.h>

#include <cstdio>

int main() {
  if (EnterMovies() != 0) return 1;
  const std::uint32_t version = GetDorvikVersion();
  std::printf("Kinemo %x.%x\n", version >> 24, version >> 20 & 0xF);
  ExitMovies();
  return 0;
}
