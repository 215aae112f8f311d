// The hash table beside std::unordered_map: no slower. Each look-up needs the result of the one before, so
// that its whole time counts.
#include "kinemo/hash_table.h"

#include <benchmark/benchmark.h>

#include <random>
#include <unordered_map>
#include <vector>

namespace {

// Numbers in a row, addresses of blocks, and anything.
std::vector<std::uint32_t> makeKeys(std::int64_t kind) {
  // Both tables are filled from the same keys, first timing the filling alone and then a chain of
  // look-ups in a table filled beforehand. Kind 0 gives 1, 2, 3, kind 1 gives 32, 64, 96, and
  // other kinds give random numbers. The fixed seed repeats the same numbers in each run, so
  // results can be compared.
  std::mt19937 random(1);
  std::vector<std::uint32_t> keys;
  for (std::uint32_t i = 1; i <= 10000; ++i) keys.push_back(kind == 0 ? i : kind == 1 ? i * 32 : random());
  return keys;
}

void forEachKind(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgName("keys")->Arg(0)->Arg(1)->Arg(2);
}

using Map = std::unordered_map<std::uintptr_t, std::uintptr_t>;

void fillUnorderedMap(benchmark::State& state) {
  const std::vector<std::uint32_t> keys = makeKeys(state.range(0));
  for (auto _ : state) {
    // The map is built and destroyed within each pass, as the hash table is created and released
    // in fillHashTable.
    Map map;
    for (std::uint32_t key : keys) map.emplace(key, 1);
    benchmark::DoNotOptimize(map.size());
  }
}
BENCHMARK(fillUnorderedMap)->Apply(forEachKind);

void fillHashTable(benchmark::State& state) {
  const std::vector<std::uint32_t> keys = makeKeys(state.range(0));
  for (auto _ : state) {
    KMHashTable table = nullptr;
    KMHashTableCreate(&table, 0, nullptr, 0);
    for (std::uint32_t key : keys) KMHashTableAddKeyAndValuePair(&table, key, 1);
    KMHashTableRelease(table, nullptr);
  }
}
BENCHMARK(fillHashTable)->Apply(forEachKind);

void findInUnorderedMap(benchmark::State& state) {
  const std::vector<std::uint32_t> keys = makeKeys(state.range(0));
  Map map;
  // Each key's value is the key after it, and the modulo closes the ring: with keys 1 to 10000, 1
  // leads to 2 and 10000 leads back to 1.
  for (std::size_t i = 0; i < keys.size(); ++i) map.emplace(keys[i], keys[(i + 1) % keys.size()]);
  std::uintptr_t key = keys[0];
  // There is no check against end(), since each stored value is itself a key of the map.
  for (auto _ : state) key = map.find(key)->second;
  benchmark::DoNotOptimize(key);
}
BENCHMARK(findInUnorderedMap)->Apply(forEachKind);

void findInHashTable(benchmark::State& state) {
  const std::vector<std::uint32_t> keys = makeKeys(state.range(0));
  KMHashTable table = nullptr;
  KMHashTableCreate(&table, 0, nullptr, 0);
  for (std::size_t i = 0; i < keys.size(); ++i) {
    KMHashTableAddKeyAndValuePair(&table, keys[i], keys[(i + 1) % keys.size()]);
  }
  Word key = keys[0];
  for (auto _ : state) key = KMHashTableGetValueForKey(table, key);
  // Using the last key after the loop keeps the compiler from dropping the whole chain of
  // look-ups.
  benchmark::DoNotOptimize(key);
  KMHashTableRelease(table, nullptr);
}
BENCHMARK(findInHashTable)->Apply(forEachKind);

}  // namespace
