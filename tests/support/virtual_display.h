// An X server that shows its picture to nobody, for tests of what users see on their desktop. The programs
// that it needs are those of `./test native`.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "host/types.h"

class VirtualDisplay {
 public:
  // From now on this process shows its windows there. Make it before the first one.
  explicit VirtualDisplay(const std::string& size, bool hasWindowManager = true);
  ~VirtualDisplay();
  VirtualDisplay(const VirtualDisplay&) = delete;
  VirtualDisplay& operator=(const VirtualDisplay&) = delete;

  // False: Xvfb or the window manager is not installed, or the code for real displays was not built.
  bool isThere() const { return server_ > 0; }
  // The server ends, as when its user logs out.
  void end();
  // What is seen there: red, green and blue, a byte each.
  std::uint32_t pixel(int h, int v) const;
  // Row by row.
  std::vector<std::uint32_t> pixels(const Rect& part) const;

 private:
  std::string picture_;
  pid_t server_ = 0, manager_ = 0;
};

// What a program of the desktop prints.
std::string outputOf(const std::string& command);

// Lets the program run until it is so. False: it isn't after some seconds.
bool becomes(const std::function<bool()>& isSo);
