// Core objects beside their plain C++ counterparts. At most: retain and release 3 times a shared pointer's
// copy, a new string 4 times std::u16string, a look-up 4 times std::unordered_map.
#include <benchmark/benchmark.h>

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "host/mirel/mirel.h"
#include "host/text.h"

// Three pairs of benchmarks set a plain C++ operation beside its counterpart on core objects:
// sharing ownership, making a string from bytes, and finding a value by a string key. What they
// work on is prepared before the loop, so only the operation itself is timed.
static void copyOfSharedPointer(benchmark::State& state) {
  const auto pointer = std::make_shared<int>(1);
  for (auto _ : state) {
    auto copy = pointer;
    benchmark::DoNotOptimize(copy.get());
  }
}
BENCHMARK(copyOfSharedPointer);

static void retainAndRelease(benchmark::State& state) {
  const Owned<MRDataRef> object(MRDataCreate(nullptr, "", 0));
  for (auto _ : state) {
    // The copy is made and destroyed within each pass, which gives one retain and one release,
    // while object keeps the data alive throughout.
    Owned<MRDataRef> copy = object;
    benchmark::DoNotOptimize(copy.get());
  }
}
BENCHMARK(retainAndRelease);

// The text has 20 characters; both string benchmarks pass that length, which leaves out the
// closing null.
static const char twentyBytes[] = "twenty bytes of text";

static void u16stringFromBytes(benchmark::State& state) {
  for (auto _ : state) {
    // The iterator constructor widens each char to 16 bits, one by one.
    const std::u16string string(twentyBytes, twentyBytes + 20);
    benchmark::DoNotOptimize(string.data());
  }
}
BENCHMARK(u16stringFromBytes);

static void stringFromBytes(benchmark::State& state) {
  for (auto _ : state) {
    const Owned<MRStringRef> string(MRStringCreateWithBytes(nullptr, twentyBytes, 20, encodingASCII, false));
    benchmark::DoNotOptimize(string.get());
  }
}
BENCHMARK(stringFromBytes);

constexpr int keyCount = 1000;

static void lookUpInUnorderedMap(benchmark::State& state) {
  std::unordered_map<std::u16string, int> map;
  std::vector<std::u16string> keys;
  for (int i = 0; i < keyCount; ++i) {
    const std::string key = "key number " + std::to_string(i);
    keys.emplace_back(key.begin(), key.end());
    map[keys.back()] = i;
  }
  int i = 0;
  // i moves on before it is used, so look-ups start at key 1 and return to key 0 after 999. Each
  // key was stored, so the result of find needs no check.
  for (auto _ : state) benchmark::DoNotOptimize(map.find(keys[i = (i + 1) % keyCount])->second);
}
BENCHMARK(lookUpInUnorderedMap);

static void lookUpInDictionary(benchmark::State& state) {
  // Filled with the same 1000 texts as the map above, so both look-ups hash and compare equal
  // keys.
  const Owned<MRMutableDictionaryRef> dictionary(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  std::vector<Owned<MRStringRef>> keys;
  for (int i = 0; i < keyCount; ++i) {
    keys.emplace_back(MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("key number %d"), i));
    MRDictionarySetValue(dictionary, keys.back(), kMRBooleanTrue);
  }
  int i = 0;
  // Goes through the keys in the same order as lookUpInUnorderedMap, and each of them is found.
  for (auto _ : state)
    benchmark::DoNotOptimize(MRDictionaryGetValue(dictionary, keys[i = (i + 1) % keyCount]));
}
BENCHMARK(lookUpInDictionary);
