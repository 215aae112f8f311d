/*
 * Includes the library's header, calls nothing of it and prints a line.
 */
#include <kinemo/kinemo.h>

#include <cstdio>

int main() {
  std::puts("linked");
  return 0;
}
