/*
 * Checks that a media finds its samples by number, by decode time and by display time. Long lists
 * of uneven samples are made up, added to the media by way of a sample table, and looked up again
 * one by one. The plain list stays beside the media as the truth: what the media answers is
 * compared with sums and a sorted copy of that list. The samples must have been added before
 * anything is looked up, and in the order of the list, as numbers are places in it counted from 1.
 */
#include "kinemo/media_samples.h"

#include <algorithm>
#include <random>

#include "host/memory.h"
#include "kinemo/media_data.h"
#include "tests/movie/descriptions.h"
#include "tests/movie/sample_tables.h"
#include "tests/movie/test_handler.h"

namespace {

// One sample, written out in full. The decode time is the sum of all durations before it, and the
// display offset, which may be negative, moves only the moment at which it is shown.
struct PlainSample {
  std::int64_t offset, size, duration, displayOffset, decodeTime;
  std::int64_t displayTime() const { return decodeTime + displayOffset; }
};

std::vector<PlainSample> changingSamples(int count, bool reordered) {
  // The seed is fixed, so each run and each platform gets the same samples.
  std::mt19937 random(7);
  std::vector<PlainSample> samples;
  std::int64_t offset = 0, time = 0;
  for (int i = 0; i < count; ++i) {
    const auto among = [&](int most) {
      return static_cast<std::int64_t>(random() % static_cast<unsigned>(most));
    };
    // Sizes are 1 to 5000 and durations 1 to 40, never 0, so that decode times always rise.
    // Offsets go from -60 to 59, more than a duration, so pictures do change places. The braces
    // also fix the order in which the random numbers are drawn.
    samples.push_back({offset, 1 + among(5000), 1 + among(40), reordered ? among(120) - 60 : 0, time});
    offset += samples.back().size;
    time += samples.back().duration;
  }
  return samples;
}

Media addMedia(const TestMovie& movie, OSType type, TimeScale scale) {
  return NewTrackMedia(movie.addTrack(), type, scale, nullptr, 0);
}

void addSamples(Media media, const std::vector<PlainSample>& samples) {
  std::vector<SampleRun> runs;
  for (const PlainSample& s : samples) {
    // A run for each sample, even if neighbours happen to be alike.
    runs.push_back({1, s.duration, s.displayOffset, s.offset, static_cast<std::uint32_t>(s.size)});
  }
  const Description description;
  const Owned<KMSampleTable> table = tableOf(runs, GetMediaTimeScale(media));
  // Not a time that could come back, so the 0 expected below must have been written by the call.
  TimeValue64 time = -1;
  const auto count = static_cast<std::uint32_t>(runs.size());
  // The table goes in as two halves, to see that the second one continues the first. Of 10000
  // samples the first call adds 1 to 5000 and the second 5001 to 10000, which must begin at the
  // decode time of samples[5000].
  ASSERT_EQ(AddSampleTableEntriesToMedia(media, description, table, 1, count / 2, &time), noErr);
  EXPECT_EQ(time, 0);
  ASSERT_EQ(AddSampleTableEntriesToMedia(media, description, table, count / 2 + 1, count - count / 2, &time),
            noErr);
  EXPECT_EQ(time, samples[count / 2].decodeTime);
}

void expectByNumberAndTime(Media media, const std::vector<PlainSample>& samples) {
  // In the order of appearance. Several samples may have the same display time, and the sort
  // leaves their order open, so times are compared below and not numbers.
  std::vector<PlainSample> shown = samples;
  std::sort(shown.begin(), shown.end(),
            [](const auto& a, const auto& b) { return a.displayTime() < b.displayTime(); });
  for (std::size_t i = 0; i < samples.size(); ++i) {
    const PlainSample& s = samples[i];
    const auto number = static_cast<std::int64_t>(i) + 1;
    TimeValue64 time = 0, duration = 0, displayTime = 0;
    std::int64_t found = 0, size = 0;
    ASSERT_EQ(SampleNumToMediaDecodeTime(media, number, &time, &duration), noErr);
    ASSERT_EQ(SampleNumToMediaDisplayTime(media, number, &displayTime, nullptr), noErr);
    ASSERT_EQ(KMGetMediaSampleSizes(media, number, 1, &size, nullptr, nullptr, nullptr), noErr);
    ASSERT_EQ(std::tuple(time, duration, displayTime, size),
              std::tuple(s.decodeTime, s.duration, s.displayTime(), s.size))
        << number;
    // The last unit of a sample still belongs to it; one more would be the next sample. This needs
    // a duration of at least 1.
    ASSERT_EQ(MediaDecodeTimeToSampleNum(media, s.decodeTime + s.duration - 1, &found, &time, nullptr),
              noErr);
    ASSERT_EQ(std::tuple(found, time), std::tuple(number, s.decodeTime));

    // What appeared last is what is shown.
    const std::int64_t at = std::min(shown.back().displayTime(), shown[i].displayTime() + 3);
    const auto next =
        std::upper_bound(shown.begin(), shown.end(), at,
                         [](std::int64_t t, const PlainSample& other) { return t < other.displayTime(); });
    ASSERT_EQ(MediaDisplayTimeToSampleNum(media, at, &found, &time, nullptr), noErr) << at;
    // There is always one before next, as the moment is never earlier than shown[i] itself.
    ASSERT_EQ(time, (next - 1)->displayTime());
    ASSERT_EQ(samples[static_cast<std::size_t>(found - 1)].displayTime(), time);
  }
}

}  // namespace

TEST(MediaSamples, AreFoundByNumberAndByTime) {
  TestMovie movie;
  // The pictures are reordered and the tones are not, so media with and without display offsets
  // are both searched.
  const Media video = addMedia(movie, 'vide', 600), sound = addMedia(movie, 'soun', 44100);
  ASSERT_NE(video, nullptr) << GetMoviesError();
  const auto pictures = changingSamples(10000, true), tones = changingSamples(10000, false);
  addSamples(video, pictures);
  addSamples(sound, tones);
  EXPECT_EQ(GetMediaSampleCount(video), 10000);
  EXPECT_TRUE(MediaContainsDisplayOffsets(video));
  EXPECT_EQ(GetMediaDuration(sound), tones.back().decodeTime + tones.back().duration);
  expectByNumberAndTime(video, pictures);
  expectByNumberAndTime(sound, tones);
}
