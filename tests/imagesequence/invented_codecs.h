// Decompressors for tests that describe themselves to the search for codecs.
#pragma once

#include <deque>
#include <initializer_list>
#include <string>

#include "host/components.h"
#include "host/types.h"

std::string words(std::initializer_list<std::uint32_t> numbers);
std::string atom(OSType type, const std::string& contents);

// One way in which a codec works: the source's type and depths, the formats that it writes, and what it
// costs.
struct Way {
  std::initializer_list<std::uint32_t> source, formats;
  std::uint32_t cost = 1000;
  std::uint32_t matrices = 0x300C11;  // draws the image in its size, anywhere
  std::string more = {};              // further atoms
};
std::string characterization(std::initializer_list<Way> ways);

// Codecs that are only looked for. They have names of one letter, and go with the object. The delivered ones
// for pixels are taken away.
class InventedCodecs {
 public:
  InventedCodecs();
  ~InventedCodecs();
  InventedCodecs(const InventedCodecs&) = delete;
  InventedCodecs& operator=(const InventedCodecs&) = delete;

  Component add(char name, OSType type, const std::string& characterization);
  void remove(char name);
  Component operator[](char name) const;
  char nameOf(Component codec) const;

 private:
  struct Codec {
    char name;
    Component component;
  };
  std::deque<Codec> codecs_;
};
