// Sample tables beside plain C++. At most: a look-up of a time or a sample 3 times std::upper_bound over as
// many runs, and adding a sample 8 times a vector's push_back; both grow as their counterparts do.
#include "kinemo/sample_table.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>
#include <vector>

#include "host/mirel/owned.h"

namespace {

// Compares a sample table with plain vectors in two ways: looking up a time and the sample found
// there, and adding samples one by one. For the look-ups, tableOf builds the table and
// randomNumbers the times, and upperBoundTwice searches vectors taken from an equal table, so both
// meet the same runs and times. The adding benchmarks report their number of samples, from which
// the library fits a linear growth.
constexpr int samplesPerRun = 4;

// Runs whose samples last in turn 10 and 11 units.
Owned<KMSampleTable> tableOf(std::int64_t samples) {
  Owned<KMSampleTable> table;
  KMSampleTableCreateMutable(nullptr, 600, nullptr, table.out());
  // 10,000 samples make 2500 runs. Neighbours differ in duration, so they cannot be described as
  // one run.
  for (std::int64_t i = 0; i < samples / samplesPerRun; ++i) {
    KMSampleTableAddEntry(table, i * 400, 400, 10 + i % 2, 0, samplesPerRun, 0, nullptr);
  }
  return table;
}

std::vector<std::int64_t> randomNumbers(std::int64_t end) {
  // The fixed seed gives both look-up benchmarks the same sequence.
  std::mt19937_64 random(1);
  std::vector<std::int64_t> numbers(4096);
  for (std::int64_t& number : numbers) {
    // Both bounds are included, hence end - 1; end must be at least 1. For 10,000 samples the
    // table lasts 1250 * 40 + 1250 * 44 = 105,000 units, so times go up to 104,999.
    number = std::uniform_int_distribution<std::int64_t>(0, end - 1)(random);
  }
  return numbers;
}

void timeToSampleAndBack(benchmark::State& state) {
  const Owned<KMSampleTable> table = tableOf(state.range(0));
  const auto times = randomNumbers(KMSampleTableGetTotalDecodeDuration(table, nullptr));
  std::size_t i = 0;
  for (auto _ : state) {
    STSampleInfo info, back;
    // The index moves on before it is used and wraps from 4095 to 0.
    KMSampleTableDecodeTimeToSampleNum(table, times[i = (i + 1) % times.size()], &info);
    KMSampleTableSampleNumToDecodeTime(table, info.sampleNum, &back);
    benchmark::DoNotOptimize(back);
  }
}

void upperBoundTwice(benchmark::State& state) {
  const Owned<KMSampleTable> table = tableOf(state.range(0));
  const auto times = randomNumbers(KMSampleTableGetTotalDecodeDuration(table, nullptr));
  const KMSampleTableEntry* entries = KMSampleTableGetEntriesPtr(table, nullptr);
  std::vector<std::int64_t> firstTimes, firstSamples;
  for (std::uint32_t entry = 0; entry < KMSampleTableGetNumberOfEntries(table); ++entry) {
    firstTimes.push_back(+entries[entry].firstDecodeTime);
    firstSamples.push_back(+entries[entry].firstSampleNum);
  }
  std::size_t i = 0;
  for (auto _ : state) {
    // Finds the first run that starts after the time, so the one before it holds the time. With
    // starts 0, 40 and 84, the time 50 leads to 84 and back to 40. No time is below 0, where the
    // first run starts, so there is one to step back to.
    const auto run =
        std::upper_bound(firstTimes.begin(), firstTimes.end(), times[i = (i + 1) % times.size()]) - 1;
    const std::int64_t sample = firstSamples[static_cast<std::size_t>(run - firstTimes.begin())];
    benchmark::DoNotOptimize(std::upper_bound(firstSamples.begin(), firstSamples.end(), sample));
  }
}

void addSamples(benchmark::State& state) {
  for (auto _ : state) {
    Owned<KMSampleTable> table;
    KMSampleTableCreateMutable(nullptr, 600, nullptr, table.out());
    for (std::int64_t i = 0; i < state.range(0); ++i) {
      // Durations alternate and the data lies apart, so a sample cannot simply extend the run
      // before it.
      KMSampleTableAddSampleReferences(table, i * 1000, 100, 10 + i % 2, 0, 1, 0, 0, nullptr);
    }
  }
  state.SetComplexityN(state.range(0));
}

void pushBack(benchmark::State& state) {
  for (auto _ : state) {
    // Nothing is reserved, so the vector's growth is part of the time.
    std::vector<KMSampleTableEntry> entries;
    for (std::int64_t i = 0; i < state.range(0); ++i) {
      entries.push_back({i + 1, i * 10, 0, i * 1000, 100, 10 + i % 2, 0, 1, 0});
    }
    benchmark::DoNotOptimize(entries.data());
  }
  state.SetComplexityN(state.range(0));
}

}  // namespace

BENCHMARK(upperBoundTwice)->Arg(10000)->Arg(1000000);
BENCHMARK(timeToSampleAndBack)->Arg(10000)->Arg(1000000);
BENCHMARK(pushBack)->RangeMultiplier(10)->Range(10000, 1000000)->Complexity(benchmark::oN);
BENCHMARK(addSamples)->RangeMultiplier(10)->Range(10000, 1000000)->Complexity(benchmark::oN);
