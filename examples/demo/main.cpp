// The client behind ./demo.
#include <kinemo/arithmetic.h>

#include <cstdio>

int main() {
  std::printf("Kinemo %s\n", KINEMO_VERSION);
  return 0;
}
