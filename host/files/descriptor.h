// An open file of Linux, closed when the object goes.
#pragma once

#include <unistd.h>

#include <string>
#include <utility>

class Descriptor {
 public:
  explicit Descriptor(int number = -1) : number_(outOfTheWay(number)) {}
  ~Descriptor() {
    if (number_ >= 0) close(number_);
  }
  Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }

  explicit operator bool() const { return number_ >= 0; }
  int operator*() const { return number_; }
  // From now on the caller closes it.
  int release() { return std::exchange(number_, -1); }

 private:
  // Some numbers are better left to others. Answers another one for the same file, where that is so.
  static int outOfTheWay(int number);

  int number_;
};

// Opens what is a file, if only at the end of a link, and nothing else: whoever names the path may be a
// stranger. Opening a pipe ends the program that waits there, and opening a device can do something. `errno`
// is EINVAL for these, and for folders.
Descriptor openFile(const char* path, int flags, unsigned permissions = 0666);
