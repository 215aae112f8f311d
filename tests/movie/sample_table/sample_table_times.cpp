/*
 * Checks the searches between display times and samples, both where samples are shown in decode
 * order and where display offsets mix them up. Each helper wraps one call, checks its error and
 * returns the outputs as one value, so that a test can compare them together. displaySearch makes
 * a search from a finished table, which then serves many questions. The last test builds random
 * tables and holds the results against a plain walk over the samples.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "movie/sample_table/display_search.h"
#include "tests/movie/sample_tables.h"

namespace {

// The display span of a range of samples: when the first and the last of them appear, when the last one ends,
// and which they are.
struct Span {
  std::int64_t minimum, maximum, end, earliest, latest;
  bool operator==(const Span&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Span& s) {
  return out << s.minimum << " " << s.maximum << " " << s.end << " samples " << s.earliest << " " << s.latest;
}
Span spanOf(KMSampleTable table, std::int64_t first, std::int64_t count) {
  Span s{};
  EXPECT_EQ(KMSampleTableSampleNumRangeToDisplayTimeRange(table, first, count, &s.minimum, &s.maximum, &s.end,
                                                          &s.earliest, &s.latest),
            0);
  return s;
}

struct Shown {
  std::uint32_t sample;
  std::int64_t time, duration;
  bool operator==(const Shown&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Shown& s) {
  return out << "sample " << s.sample << " at " << s.time << " for " << s.duration;
}
// For a time at which nothing is found, pass the expected error and ignore the result.
Shown shownAt(STContext& search, std::int64_t time, OSErr expected = noErr) {
  STSampleInfo info{};
  Shown shown{};
  EXPECT_EQ(STContextDisplayTimeToSampleNum(&search, &time, &info, &shown.time, &shown.duration), expected)
      << time;
  shown.sample = info.sampleNum;
  return shown;
}

// The sample after or before, and its time.
std::pair<std::uint32_t, std::int64_t> next(STContext& search, std::uint32_t sample, bool forward) {
  std::pair<std::uint32_t, std::int64_t> result;
  EXPECT_EQ(STContextSampleNumToNextDisplayTime(&search, sample, forward, &result.second, &result.first), 0);
  return result;
}

}  // namespace

TEST(SampleTableTimes, SamplesInAnotherOrder) {
  const Owned<KMSampleTable> table = tableOf({{1, 10, 20}, {2, 10, 0}});  // shown at 20, 10, 20
  STContext search = displaySearch(table);
  EXPECT_EQ(shownAt(search, 10), (Shown{2, 10, 10}));
  EXPECT_EQ(shownAt(search, 15), (Shown{2, 10, 10}));
  // Samples 1 and 3 both appear at 20, and the lower number is the answer.
  EXPECT_EQ(next(search, 2, true), std::pair(1u, std::int64_t{20}));
  // With no later sample the number is 0 and the time is that of the last one shown. A table in
  // decode order gives the time 0 instead.
  EXPECT_EQ(next(search, 3, true), std::pair(0u, std::int64_t{20}));
  EXPECT_EQ(spanOf(table, 1, 3), (Span{10, 20, 30, 2, 1}));
  shownAt(search, 9, noSampleAtTime);
  // The last sample is found at 20 but no later, although the span ends at 30. In decode order it
  // is found until its duration is over.
  shownAt(search, 21, noSampleAtTime);
  // Sample 2 is shown first. Going back from it is an error here, while a table in decode order
  // answers with sample 0.
  EXPECT_EQ(STContextSampleNumToNextDisplayTime(&search, 2, false, nullptr, nullptr), noSampleAtTime);
}

TEST(SampleTableTimes, SamplesInDecodeOrder) {
  const Owned<KMSampleTable> table = tableOf({{4, 10}});
  STContext search = displaySearch(table);
  EXPECT_EQ(shownAt(search, 39), (Shown{4, 30, 10}));
  EXPECT_EQ(next(search, 1, false), std::pair(0u, std::int64_t{0}));
  EXPECT_EQ(next(search, 2, false), std::pair(1u, std::int64_t{0}));
  EXPECT_EQ(next(search, 4, true), std::pair(0u, std::int64_t{0}));
  EXPECT_EQ(spanOf(table, 2, 2), (Span{10, 20, 30, 2, 3}));
  shownAt(search, 40, noSampleAtTime);
}

TEST(SampleTableTimes, RangesThatThereAreNot) {
  const Owned<KMSampleTable> table = tableOf({{4, 10, 5}}), empty = tableOf({});
  const auto errorOf = [](KMSampleTable t, std::int64_t first, std::int64_t count) {
    // 7 shows whether the output is cleared on failure too.
    std::int64_t earliest = 7;
    const OSErr error = KMSampleTableSampleNumRangeToDisplayTimeRange(t, first, count, nullptr, nullptr,
                                                                      nullptr, &earliest, nullptr);
    EXPECT_EQ(earliest, 0);
    return error;
  };
  EXPECT_EQ(errorOf(table, 2, 4), noSuchSample);
  EXPECT_EQ(errorOf(table, 0, 1), noSuchSample);
  // Cut to 32 bits this would be sample 1, which exists.
  EXPECT_EQ(errorOf(table, (std::int64_t{1} << 32) + 1, 1), noSuchSample);
  EXPECT_EQ(errorOf(table, 1, 0), paramErr);
  EXPECT_EQ(errorOf(empty, 1, 1), paramErr);
  EXPECT_EQ(errorOf(nullptr, 1, 1), paramErr);

  STContext search = displaySearch(table);
  const std::int64_t start = 5, none = 0;
  EXPECT_EQ(STContextDisplayTimeRangeToSampleNumRange(&search, &start, &none, nullptr, nullptr), badDuration);
}

// Every search against a look at all samples, in tables whose samples are shown in any order.
TEST(SampleTableTimes, SearchesAgreeWithALookAtAllSamples) {
  // The seed is constant, so the same standard library makes the same tables again and a failing
  // round can be repeated.
  std::mt19937 random(3);
  const auto between = [&](int low, int high) {
    return std::uniform_int_distribution<int>(low, high)(random);
  };
  for (int round = 0; round < 60; ++round) {
    SCOPED_TRACE(round);
    const Owned<KMSampleTable> table = tableOf({});
    std::vector<std::int64_t> times, durations;  // when each sample is shown, how long it is decoded
    std::int64_t decodeTime = 0;
    // A limit below 0 can let samples appear before time 0.
    const int lowest = between(-12, 4);
    for (int run = between(1, 8); run > 0; --run) {
      const SampleRun r{static_cast<std::uint32_t>(between(1, 4)), between(1, 6), between(lowest, 15)};
      addRuns(table, {r});
      // The decode time runs on from run to run, so a sample is shown at the sum of the durations
      // before it plus its own offset.
      for (std::uint32_t i = 0; i < r.count; ++i, decodeTime += r.duration) {
        times.push_back(decodeTime + r.displayOffset);
        durations.push_back(r.duration);
      }
    }
    bool anyOffset = false;
    KMSampleTableGetAnyNonZeroDisplayOffsetsExist(table, 1, KMSampleTableGetNumberOfEntries(table),
                                                  &anyOffset);
    // Without offsets the answers at both ends of the table differ from those expected below.
    if (!anyOffset) continue;
    const auto count = static_cast<std::uint32_t>(times.size());
    const auto [first, last] = std::minmax_element(times.begin(), times.end());
    STContext search = displaySearch(table);

    for (std::uint32_t n = 1; n <= count; ++n) {
      // The lowest sample with the smallest time after this one's.
      std::uint32_t after = 0;
      for (std::uint32_t i = 1; i <= count; ++i) {
        if (times[i - 1] > times[n - 1] && (!after || times[i - 1] < times[after - 1])) after = i;
      }
      EXPECT_EQ(next(search, n, true), std::pair(after, after ? times[after - 1] : *last)) << n;
      // Going back from the earliest time is an error, so it is left out. Otherwise the time alone
      // is compared, as several samples may share it.
      if (times[n - 1] > *first) {
        std::int64_t before = *first;
        for (std::int64_t time : times) before = time < times[n - 1] ? std::max(before, time) : before;
        EXPECT_EQ(next(search, n, false).second, before) << n;
      }

      const std::uint32_t end =
          static_cast<std::uint32_t>(between(static_cast<int>(n), static_cast<int>(count)));
      const auto [least, most] = std::minmax_element(times.begin() + n - 1, times.begin() + end);
      const Span span = spanOf(table, n, end - n + 1);
      EXPECT_EQ(span.minimum, *least) << n << " to " << end;
      EXPECT_EQ(span.maximum, *most) << n << " to " << end;
      const std::uint32_t latest = static_cast<std::uint32_t>(span.latest);
      EXPECT_EQ(times[latest - 1], *most);
      const auto [following, time] = next(search, latest, true);
      // A range ends when the next sample of the whole table appears, even if that one lies
      // outside the range. After the last time the sample's own duration counts.
      EXPECT_EQ(span.end, following ? time : *most + durations[latest - 1]);
    }

    for (std::int64_t time = *first; time <= *last; ++time) {
      std::int64_t appeared = *first;
      for (std::int64_t t : times) appeared = t <= time ? std::max(appeared, t) : appeared;
      EXPECT_EQ(shownAt(search, time).time, appeared) << time;

      // If the last sample appears at 20 and time is 15, the duration is at most 6. The last
      // moment asked for is then 20, the latest at which a search still finds a sample.
      const std::int64_t duration = between(1, static_cast<int>(*last - time) + 1);
      std::uint32_t from = 0, to = 0;
      EXPECT_EQ(STContextDisplayTimeRangeToSampleNumRange(&search, &time, &duration, &from, &to), 0);
      // The range may hold more samples than are shown, as decode order differs from display
      // order, but none that is shown may lie outside it.
      for (std::int64_t t = time; t < time + duration; ++t) {
        const Shown shown = shownAt(search, t);
        EXPECT_TRUE(from <= shown.sample && shown.sample <= to)
            << t << ": " << shown << " not in " << from << " to " << to;
      }
    }
  }
}
