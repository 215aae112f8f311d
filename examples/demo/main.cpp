// The client behind ./demo.
#include <cstdio>

extern "C" const char* KinemoBuiltVersion();

int main() {
  std::printf("Kinemo %s\n", KinemoBuiltVersion());
  return 0;
}
