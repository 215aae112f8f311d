// A megabyte of Halden Roman to UTF-8, beside a plain loop over a table.
#include <benchmark/benchmark.h>

#include <cstring>
#include <string>
#include <vector>

#include "host/text.h"

namespace {

// Times the conversion of one text through a TextConverter, and through a loop that copies one to
// three bytes per character out of a table. The table is filled by the same converter, one
// character at a time, so both ways follow one mapping. Converters, table and buffers are made
// before the timed loops.
constexpr Size size = 1 << 20;

// Prose with an accented letter here and there.
std::string text() {
  std::string result;
  while (result.size() < size) result += "The quick brown fox jumps over the l\xE4zy dog, caf\xE9 \xC9 ";
  // The last sentence can run past the end; convertText passes size as the length and relies on
  // the cut.
  result.resize(size);
  return result;
}

std::string converted(const std::string& from, std::size_t room) {
  // The room must suffice for the whole result, since there is one call and no second try; the
  // string is then cut to what was produced.
  std::string out(room, '\0');
  TextConverter* converter;
  Size used, produced;
  TECCreateConverter(&converter, encodingRoman, encodingUTF8);
  TECConvertText(converter, from.data(), from.size(), &used, out.data(), room, &produced);
  TECDisposeConverter(converter);
  out.resize(produced);
  return out;
}

void convertText(benchmark::State& state) {
  const std::string from = text();
  std::string out(3 * size, '\0');
  TextConverter* converter;
  Size used, produced;
  TECCreateConverter(&converter, encodingRoman, encodingUTF8);
  for (auto _ : state) {
    TECConvertText(converter, from.data(), size, &used, out.data(), out.size(), &produced);
    benchmark::ClobberMemory();
  }
  TECDisposeConverter(converter);
}
BENCHMARK(convertText);

void plainTableLoop(benchmark::State& state) {
  struct Entry {
    unsigned char length;
    char bytes[3];
  } table[256];
  for (int c = 0; c < 256; ++c) {
    const std::string bytes = converted(std::string(1, static_cast<char>(c)), 3);
    table[c].length = bytes.size();
    std::memcpy(table[c].bytes, bytes.data(), bytes.size());
  }
  const std::string from = text();
  std::string out(3 * size, '\0');
  for (auto _ : state) {
    char* to = out.data();
    for (const char c : from) {
      // Where char is signed, \xE9 is -23; the cast makes it 233, a valid index.
      const Entry& entry = table[static_cast<unsigned char>(c)];
      for (int i = 0; i < entry.length; ++i) *to++ = entry.bytes[i];
    }
    benchmark::ClobberMemory();
  }
}
BENCHMARK(plainTableLoop);

}  // namespace
