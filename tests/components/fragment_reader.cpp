// What files tell of their fragments, number by number.
#include "components/movie_importers/fragment_reader.h"

#include <gtest/gtest.h>

#include "components/movie_importers/atoms.h"

namespace {

// Numbers of 32 bits.
std::string numbers(std::initializer_list<std::uint32_t> all) {
  std::string bytes;
  for (const std::uint32_t number : all) bytes += bytesOf(number);
  return bytes;
}

// Puts what was read into one line, so that one comparison covers the tracks and their runs. A
// time is named even when it is 0, because it is optional; a pause, display offset or flags of 0
// are left out.
std::string describe(const Fragment& fragment) {
  std::string text;
  for (const TrackFragment& track : fragment.tracks) {
    text += "track " + std::to_string(track.trackID);
    if (track.time) text += " at " + std::to_string(*track.time);
    if (track.pause) text += " pause " + std::to_string(track.pause);
    for (const SampleRun& run : track.runs) {
      text += ", " + std::to_string(run.count) + " of " + std::to_string(run.size) + " for " +
              std::to_string(run.duration) + " from " + std::to_string(run.place);
      if (run.displayOffset) text += " shown " + std::to_string(run.displayOffset) + " later";
      if (run.flags) text += " not alone";
    }
    text += ';';
  }
  return text;
}

}  // namespace

TEST(FragmentReader, ReadsWhatEachWriterSays) {
  // The trex ends with a duration of 10, a size of 100 and flags of 0, which hold for samples
  // whose run brings no numbers of its own.
  const FragmentDefaults defaults = readFragmentDefaults(
      makeAtom('moov', makeAtom('mvex', makeAtom('mehd', numbers({0, 5000})) +
                                            makeAtom('trex', numbers({0, 1, 1, 10, 100, 0})))));
  EXPECT_EQ(defaults.movieDuration, 5000u);
  // With this flag places count from the start of the fragment, given as 1000 below: an offset of
  // 50 becomes 1050. A base of its own, such as 9, replaces that.
  constexpr std::uint32_t fromFragment = 0x20000;
  const std::string plain = makeAtom('tfhd', numbers({fromFragment, 1}));
  // Equal samples in a row become one run. The second of two runs has no offset and goes on at
  // 1150, so both give 2 samples from 1050. With 0xF01 the first sample takes 7 bytes, so the
  // second lies at 1057.
  const struct {
    std::string contents, expected;
  } cases[] = {
      {plain + makeAtom('trun', numbers({0x1, 3, 50})), "track 1, 3 of 100 for 10 from 1050;"},
      {plain + makeAtom('tfdt', numbers({0, 70})) + makeAtom('trun', numbers({0x1, 1, 50})),
       "track 1 at 70, 1 of 100 for 10 from 1050;"},
      {plain + makeAtom('tfdt', numbers({0x1000000, 1, 0})) + makeAtom('trun', numbers({0x1, 1, 50})),
       "track 1 at 4294967296, 1 of 100 for 10 from 1050;"},
      {plain + makeAtom('trun', numbers({0xF01, 2, 50, 20, 7, 0, 5, 0, 8, 0x10000, 0})),
       "track 1, 1 of 7 for 20 from 1050 shown 5 later, 1 of 8 for 0 from 1057 not alone;"},
      {plain + makeAtom('trun', numbers({0x5, 3, 50, 0x10000})),
       "track 1, 1 of 100 for 10 from 1050 not alone, 2 of 100 for 10 from 1150;"},
      {plain + makeAtom('trun', numbers({0x1, 1, 50})) + makeAtom('trun', numbers({0, 1})),
       "track 1, 2 of 100 for 10 from 1050;"},
      {makeAtom('tfhd', numbers({0x10008, 1, 33})), "track 1 pause 33;"},
      {makeAtom('tfhd', numbers({0x1, 1, 0, 9})) + makeAtom('trun', numbers({0, 1})),
       "track 1, 1 of 100 for 10 from 9;"},
  };
  for (const auto& one : cases) {
    Fragment fragment;
    EXPECT_TRUE(readFragment(makeAtom('mfhd', numbers({0, 1})) + makeAtom('traf', one.contents), 1000,
                             defaults, &fragment));
    EXPECT_EQ(describe(fragment), one.expected);
  }
}

TEST(FragmentReader, RefusesWhatCannotBe) {
  const std::string header = makeAtom('tfhd', numbers({0, 1}));
  // Refused are, in this order, a base that is negative in 64 bits, 5 samples with one duration
  // for them, an offset of minus 2^31 that leads before the file, an atom of 3 bytes although its
  // header takes 8, and a duration beyond 31 bits.
  for (const std::string& contents :
       {makeAtom('tfhd', numbers({0x1, 1, 0xFFFFFFFF, 0})), header + makeAtom('trun', numbers({0x100, 5, 1})),
        header + makeAtom('trun', numbers({0x1, 1, 0x80000000})), header + numbers({3, 'trun'}),
        header + makeAtom('trun', numbers({0x100, 1, 0xFFFFFFFF}))}) {
    Fragment fragment;
    EXPECT_FALSE(readFragment(makeAtom('traf', contents), 1000, {}, &fragment)) << describe(fragment);
  }
}

// Three packets of sound are 64 ms.
TEST(FragmentReader, KeepsTheEndsOfSamplesInAnotherTimeScale) {
  TrackFragment fragment{1, 1, 10'000'000, 0, {{0, 10, 213'333, 0, 0, 2}, {20, 10, 213'334, 0, 400'000, 1}}};
  // Ends are rounded, not durations: 213333, 426666 and 640000 units become 1024, 2048 and 3072.
  // Cut off by themselves, the first two durations would shrink to 1023.
  changeTimeScale(&fragment, 10'000'000, 48'000);
  EXPECT_EQ(describe({{fragment}, 0}),
            "track 1 at 48000, 2 of 10 for 1024 from 0, 1 of 10 for 1024 from 20 shown 1920 later;");
  fragment = {1, 1, {}, 0, {{0, 0, 2, 0, 0, 1 << 29}}};
  changeTimeScale(&fragment, 48'000, 24'000);
  EXPECT_EQ(describe({{fragment}, 0}), "track 1, 536870912 of 0 for 1 from 0;") << "which takes no long time";
}
