/*
 * Checks how samples enter a media, as data, as references to data or as tables, and how they are
 * found again by number, decode time, display time, chunk or key frame. The helpers build a plain
 * list of expected samples, add it to a media and compare each answer with a simple search of that
 * list. Tests that write or read data give the media a reference to memory, and the others only
 * store references whose data is not read. Samples follow one another in decode time, so a new one
 * starts where the media's decode duration ended, and their numbers start at 1.
 */
#include "kinemo/media_samples.h"

#include <algorithm>
#include <random>

#include "host/memory.h"
#include "host/testing/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "kinemo/interesting_times.h"
#include "kinemo/media_data.h"
#include "tests/movie/descriptions.h"
#include "tests/movie/sample_tables.h"
#include "tests/movie/test_handler.h"
#include "tests/support/bytes.h"

namespace {

// Data references to memory.
class MemoryData {
 public:
  // The reference is a handle whose contents are another handle, the one that holds the data.
  // data_ must stay declared before reference_, as members are initialized in that order and the
  // constructor copies its value.
  MemoryData() : data_(QRMemNewHandle(0)) {
    const Handle data = data_;
    QRMemPtrToHand(&data, reference_.out(), sizeof data);
  }
  // Gives the reference, not the data, so that the object can be passed wherever a data reference
  // of type 'hndl' is wanted. It must outlive the media that use it, so the tests declare it
  // before their movie.
  operator Handle() const { return reference_; }
  Size size() const { return QRMemGetHandleSize(data_); }

 private:
  OwnedHandle data_, reference_;
};

// The expected form of one sample. The decode time is the sum of the durations before it, while
// the display offset may be negative and so may the display time.
struct PlainSample {
  std::string data;
  std::int64_t duration, displayOffset, decodeTime;
  std::int64_t displayTime() const { return decodeTime + displayOffset; }
};

// Makes a repeatable list: the seed is fixed, and the remainder of mt19937's output is the same
// with every standard library, unlike the library's distributions. Durations run from 1 to 40 and
// display offsets from -60 to 59. The index at the start of the data makes each sample different.
std::vector<PlainSample> changingSamples(int count, bool reordered) {
  std::mt19937 random(7);
  const auto among = [&](int most) { return static_cast<int>(random() % static_cast<unsigned>(most)); };
  std::vector<PlainSample> samples;
  std::int64_t time = 0;
  for (int i = 0; i < count; ++i) {
    // At most 49 dots follow the index, so with 10000 samples the data has up to 4 + 49 = 53 bytes
    // and fits the buffer of 100 in expectByNumberAndTime. The calls of among inside the braces
    // run from left to right, and another order would give other samples.
    samples.push_back({std::to_string(i) + std::string(static_cast<std::size_t>(among(50)), '.'),
                       1 + among(40), reordered ? among(120) - 60 : 0, time});
    time += samples.back().duration;
  }
  return samples;
}

// Makes a media on a new track without a data reference, for tests that add only tables or
// references.
Media addMedia(const TestMovie& movie, OSType type, TimeScale scale) {
  return NewTrackMedia(movie.addTrack(), type, scale, nullptr, 0);
}

// Adds the samples one by one in a single edit session and checks that each lands at its expected
// decode time. A failed ASSERT leaves only this helper, not the test that called it.
void addSamples(Media media, const std::vector<PlainSample>& samples) {
  const Description description;
  ASSERT_EQ(BeginMediaEdits(media), noErr);
  for (const PlainSample& s : samples) {
    TimeValue64 time = -1;
    ASSERT_EQ(AddMediaSample2(media, s.data.data(), static_cast<Size>(s.data.size()), s.duration,
                              s.displayOffset, description, 1, 0, &time),
              noErr);
    ASSERT_EQ(time, s.decodeTime);
  }
  ASSERT_EQ(EndMediaEdits(media), noErr);
}

// Looks up each sample by number, reads its data at the decode time found, and goes back from the
// last unit of its duration to its number. Display times are checked against a second list in
// display order, because there the neighbours differ from those in decode order.
void expectByNumberAndTime(Media media, const std::vector<PlainSample>& samples) {
  std::vector<PlainSample> shown = samples;
  std::sort(shown.begin(), shown.end(),
            [](const auto& a, const auto& b) { return a.displayTime() < b.displayTime(); });
  for (std::size_t i = 0; i < samples.size(); ++i) {
    const PlainSample& s = samples[i];
    const auto number = static_cast<std::int64_t>(i) + 1;
    TimeValue64 time = 0, duration = 0, displayTime = 0;
    std::int64_t found = 0;
    Size size = 0;
    char data[100];
    ASSERT_EQ(SampleNumToMediaDecodeTime(media, number, &time, &duration), noErr);
    ASSERT_EQ(SampleNumToMediaDisplayTime(media, number, &displayTime, nullptr), noErr);
    ASSERT_EQ(std::tuple(time, duration, displayTime), std::tuple(s.decodeTime, s.duration, s.displayTime()))
        << number;
    ASSERT_EQ(GetMediaSample2(media, data, sizeof data, &size, time, nullptr, nullptr, nullptr, nullptr,
                              nullptr, 1, nullptr, nullptr),
              noErr);
    ASSERT_EQ(std::string_view(data, static_cast<std::size_t>(size)), s.data);
    // A sample covers its start but not its end: one at 30 that lasts 10 is asked for at 39 and
    // must answer with 30.
    ASSERT_EQ(MediaDecodeTimeToSampleNum(media, s.decodeTime + s.duration - 1, &found, &time, nullptr),
              noErr);
    ASSERT_EQ(std::tuple(found, time), std::tuple(number, s.decodeTime));

    // What appeared last is what is shown.
    const std::int64_t at = std::min(shown.back().displayTime(), shown[i].displayTime() + 3);
    // Finds the first sample that appears later than the time asked for, so the one before it is
    // shown. There is one before it, since the time is never earlier than that of shown[i].
    const auto next =
        std::upper_bound(shown.begin(), shown.end(), at,
                         [](std::int64_t t, const PlainSample& other) { return t < other.displayTime(); });
    ASSERT_EQ(MediaDisplayTimeToSampleNum(media, at, &found, &time, nullptr), noErr) << at;
    ASSERT_EQ(time, (next - 1)->displayTime());
    // Two samples can have the same display time, so the number found is judged by its time and
    // not compared with a certain number.
    ASSERT_EQ(samples[static_cast<std::size_t>(found - 1)].displayTime(), time);
  }
}

}  // namespace

TEST(MediaSamples, AreFoundByNumberAndByTime) {
  const MemoryData pictureData, toneData;
  const TestMovie movie;
  const Media video = NewTrackMedia(movie.addTrack(), 'vide', 600, pictureData, 'hndl');
  const Media sound = NewTrackMedia(movie.addTrack(), 'soun', 44100, toneData, 'hndl');
  // One media is reordered and one is not, so display times are looked up both with and without
  // display offsets.
  const auto pictures = changingSamples(10000, true), tones = changingSamples(10000, false);
  addSamples(video, pictures);
  addSamples(sound, tones);
  EXPECT_EQ(GetMediaSampleCount(video), 10000);
  EXPECT_TRUE(MediaContainsDisplayOffsets(video));
  EXPECT_EQ(GetMediaDuration(sound), tones.back().decodeTime + tones.back().duration);
  expectByNumberAndTime(video, pictures);
  expectByNumberAndTime(sound, tones);
}

TEST(MediaSamples, ComeBackWithTheirData) {
  const MemoryData first, second;
  const TestMovie movie;
  const Media media = NewTrackMedia(movie.addTrack(), 'text', 600, first, 'hndl');
  std::int16_t index = 0;
  EXPECT_EQ(AddMediaDataRef(media, &index, second, 'hndl'), noErr);
  // The media has two data references, so index 3 does not exist. Index 2 then becomes the
  // default.
  EXPECT_EQ(SetMediaDefaultDataRefIndex(media, 3), noSuchDataRef);
  EXPECT_EQ(SetMediaDefaultDataRefIndex(media, index), noErr);
  ASSERT_EQ(BeginMediaEdits(media), noErr);

  // A data reference index of 0 leaves the choice to the media, which uses its default. The stored
  // copy gets index 2, as the read further down shows.
  const Description description(0);
  TimeValue time = 0;
  TimeValue64 wideTime = 0;
  // Offset 1 and size 6 leave out the dashes, and three samples share the six bytes: "ab" at 0,
  // "cd" at 10 and "ef" at 20. The next sample therefore starts at 30.
  EXPECT_EQ(AddMediaSample(media, handleOf("-abcdef-"), 1, 6, 10, description, 3, 0, &time), noErr);
  EXPECT_EQ(time, 0);
  EXPECT_EQ((*description).dataRefIndex, 0) << "the caller's own stays as it was";
  EXPECT_EQ(AddMediaSample2(media, "xyz", 3, 20, 5, description, 1, sampleIsNotSync, &wideTime), noErr);
  EXPECT_EQ(wideTime, 30);
  EXPECT_EQ(AddMediaSample(media, handleOf("abc"), 0, 3, 0, description, 1, 0, nullptr), badDuration);
  // Offset 1 and 3 bytes would end at 4, but the handle has only 3 bytes.
  EXPECT_EQ(AddMediaSample(media, handleOf("abc"), 1, 3, 9, description, 1, 0, nullptr), paramErr)
      << "past its end";
  EXPECT_EQ(AddMediaSample2(media, "a", 1, 1, 0, nullptr, 1, 0, nullptr), paramErr);
  EXPECT_EQ(EndMediaEdits(media), noErr);
  EXPECT_EQ(first.size(), 0);
  EXPECT_GT(second.size(), 0) << "in the default data reference";

  const OwnedHandle data(QRMemNewHandle(0));
  const Description found;
  Size size = 0;
  std::int32_t count = 0;
  std::int16_t flags = 0;
  TimeValue duration = 0;
  // Time 15 lies within the second sample, which starts at 10. With a limit of one sample only its
  // two bytes come back.
  EXPECT_EQ(GetMediaSample(media, data, 0, &size, 15, &time, &duration, found, nullptr, 1, &count, &flags),
            noErr);
  EXPECT_EQ(contentsOf(data), "cd");
  EXPECT_EQ(std::tuple(time, duration, count), std::tuple(10, 10, 1));
  EXPECT_EQ((*found).dataRefIndex, 2);
  // A limit of 0 samples means as many as are alike. Reading stops before "xyz", which has another
  // duration, display offset and flag.
  EXPECT_EQ(GetMediaSample(media, data, 0, &size, 15, nullptr, nullptr, nullptr, nullptr, 0, &count, nullptr),
            noErr);
  EXPECT_EQ(contentsOf(data), "cdef") << "all that are alike";
  size = 0;
  EXPECT_EQ(
      GetMediaSample(media, data, 3, &size, 15, nullptr, nullptr, nullptr, nullptr, 0, nullptr, nullptr),
      bufferTooSmall);
  EXPECT_EQ(size, 4) << "what is needed";

  char buffer[3] = {};
  size = 0;
  // The last sample runs from 30 up to 50, so 49 is its last unit and 50 finds nothing. A buffer
  // that is too small still gets the needed size reported.
  EXPECT_EQ(GetMediaSample2(media, buffer, 2, &size, 49, nullptr, nullptr, nullptr, nullptr, nullptr, 1,
                            nullptr, nullptr),
            bufferTooSmall);
  EXPECT_EQ(size, 3);
  TimeValue64 offset = 0;
  std::uint32_t wideFlags = 0;
  EXPECT_EQ(GetMediaSample2(media, buffer, sizeof buffer, &size, 49, &wideTime, nullptr, &offset, nullptr,
                            nullptr, 1, nullptr, &wideFlags),
            noErr);
  EXPECT_EQ(std::string_view(buffer, 3), "xyz");
  EXPECT_EQ(std::tuple(wideTime, offset, wideFlags), std::tuple(30, 5, 1u));
  EXPECT_EQ(GetMediaSample2(media, nullptr, 0, nullptr, 50, nullptr, nullptr, nullptr, nullptr, nullptr, 1,
                            nullptr, nullptr),
            noSampleAtTime);

  // What was not found, or refused, is not read.
  EXPECT_EQ(SetMediaDataRefAttributes(media, 2, dataRefWasNotResolved), noErr);
  EXPECT_EQ(
      GetMediaSample(media, data, 0, nullptr, 0, nullptr, nullptr, nullptr, nullptr, 1, nullptr, nullptr),
      unresolvedDataRef);
}

TEST(MediaSamples, GoInAndOutAsTables) {
  const TestMovie movie;
  const Media media = addMedia(movie, 'vide', 600);
  // The table counts in 300 units a second and the media in 600, so each duration doubles on the
  // way in. Its samples number 4 + 3 + 5 = 12.
  const Owned<KMSampleTable> table =
      tableOf({{4, 10, 0, 0, 5, 1}, {3, 20, 0, 20, 5, 1}, {5, 10, 0, 90, 7, 2}}, 300);
  KMSampleTableAddSampleDescription(table, Description(1, 'one '), 0, nullptr);
  KMSampleTableAddSampleDescription(table, Description(1, 'two '), 0, nullptr);
  const std::uint32_t seed = GetMediaSeed(media);

  TimeValue64 time = 0;
  // An empty range, a start past the twelfth sample, and a range from 2 that would end at 13. A
  // refusal sets the time to -1 and leaves the seed alone.
  struct {
    std::int64_t first, count;
    OSErr error;
  } const refused[] = {{1, 0, paramErr}, {13, 1, noSuchSample}, {2, 12, noSuchSample}};
  for (const auto& c : refused)
    EXPECT_EQ(AddSampleTableToMedia(media, table, c.first, c.count, &time), c.error);
  EXPECT_EQ(time, -1);
  EXPECT_EQ(GetMediaSeed(media), seed);

  // From the third sample to the tenth: in the media's scale, and with both descriptions.
  EXPECT_EQ(AddSampleTableToMedia(media, table, 3, 8, &time), noErr);
  EXPECT_EQ(time, 0);
  EXPECT_EQ(GetMediaDecodeDuration(media), 2 * 20 + 3 * 40 + 3 * 20);
  EXPECT_EQ(GetMediaSampleDescriptionCount(media), 2);
  EXPECT_GT(GetMediaSeed(media), seed);

  // Copies a range and writes each entry as first sample, count, offset and bytes, then the
  // descriptions of the first and the last sample. A limit of 0 means none.
  const auto copied = [&](TimeValue64 start, std::int64_t maxSamples, TimeValue64 maxDuration) {
    Owned<KMSampleTable> copy;
    EXPECT_EQ(CopyMediaMutableSampleTable(media, start, &time, maxSamples, maxDuration, copy.out()), noErr);
    return entriesOf(copy) + "of " + std::to_string(KMSampleTableGetSampleDescriptionID(copy, 1)) + " and " +
           std::to_string(KMSampleTableGetSampleDescriptionID(copy, KMSampleTableGetNumberOfSamples(copy)));
  };
  // Samples 3 and 4 of the first run lie at 10 and 15, so the first entry has 2 samples and 10
  // bytes from offset 10.
  EXPECT_EQ(copied(0, 0, 0), "1x2@10+10 3x3@20+15 6x3@90+21 of 1 and 2");
  // Time 30 lies within the sample from 20 to 40, so the copy starts with that whole sample and
  // reports 20. The limit of two adds the first one of the next run.
  EXPECT_EQ(copied(30, 2, 0), "1x1@15+5 2x1@20+5 of 1 and 1");
  EXPECT_EQ(time, 20);
  // Time 100 lies within the sample that starts at 80. That one and the next last 40 each, which
  // makes 80. This is still less than 81, so a third is taken.
  EXPECT_EQ(copied(100, 0, 81), "1x2@25+10 3x1@90+7 of 1 and 2") << "the last one reaches beyond the limit";
  Owned<KMSampleTable> none;
  // The media ends at 220, so no sample is there, and the output stays null.
  EXPECT_EQ(CopyMediaMutableSampleTable(media, 220, &time, 0, 0, none.out()), noSampleAtTime);
  EXPECT_EQ(none, nullptr);

  SampleRefRecord records[4];
  std::int32_t count = 0;
  EXPECT_EQ(GetMediaSampleReferences64(media, 25, nullptr, nullptr, nullptr, 4, &count, records), noErr);
  // There is room for 4 records, but the third run has another description and is left out.
  EXPECT_EQ(count, 2);
  EXPECT_EQ(std::uint32_t{records[1].numberOfSamples}, 3u);
}

TEST(MediaSamples, CanReferToDataThatIsThere) {
  const TestMovie movie;
  const Media media = addMedia(movie, 'vide', 600);
  const Description description;
  TimeValue time = -1;
  std::uint32_t seed = GetMediaSeed(media);
  // Remembers the seed after each success, so that every following addition must raise it anew.
  const auto expectAddedAt = [&](TimeValue expected) {
    EXPECT_EQ(time, expected);
    EXPECT_GT(GetMediaSeed(media), seed);
    seed = GetMediaSeed(media);
  };
  // The size of 30 covers all three samples, so each has 10 bytes, and they last 30 units
  // together.
  EXPECT_EQ(AddMediaSampleReference(media, 100, 30, 10, description, 3, sampleIsNotSync, &time), noErr);
  expectAddedAt(0);
  EXPECT_EQ(AddMediaSampleReference(media, 100, 30, 0, description, 3, 0, &time), badDuration);
  EXPECT_EQ(AddMediaSampleReference(media, 100, 30, 10, description, -3, 0, &time), paramErr);
  EXPECT_EQ(AddMediaSampleReference(media, 100, -30, 10, description, 3, 0, &time), paramErr);
  // Two samples of 5 units and one of 20 take the media from 30 to 60. The offset 0xF0000000 fits
  // 32 bits only when they are read as unsigned.
  const SampleRef32Record records[] = {{200, 20, 5, 2, 0}, {0xF0000000, 7, 20, 1, sampleIsNotSync}};
  EXPECT_EQ(AddMediaSampleReferences(media, description, 2, records, &time), noErr);
  expectAddedAt(30);
  const SampleRefRecord beyond4GB[] = {{std::int64_t{5} << 30, 9, 1, 1, 0}};
  EXPECT_EQ(AddMediaSampleReferences64(media, description, 1, beyond4GB, &time), noErr);
  expectAddedAt(60);

  std::int32_t offset = 0, count = 0;
  Size size = 0;
  TimeValue duration = 0;
  std::int16_t flags = 0;
  EXPECT_EQ(GetMediaSampleReference(media, &offset, &size, 15, &time, &duration, nullptr, nullptr, 1, &count,
                                    &flags),
            noErr);
  // Time 15 lies within the second of the three samples: its offset is 100 + 10 and it starts at
  // 10.
  EXPECT_EQ(std::tuple(offset, size, time, duration, count, flags), std::tuple(110, 10, 10, 10, 1, 1));
  SampleRef32Record found[3];
  EXPECT_EQ(GetMediaSampleReferences(media, 35, &time, nullptr, nullptr, 2, &count, found), noErr);
  EXPECT_EQ(std::tuple(time, count, +found[0].dataOffset, +found[1].dataOffset),
            std::tuple(35, 2, 210u, 0xF0000000u));

  // 32 bits cannot say where that lies.
  EXPECT_EQ(GetMediaSampleReference(media, &offset, nullptr, 60, nullptr, nullptr, nullptr, nullptr, 1,
                                    nullptr, nullptr),
            needs64BitCall);
  // The same question with room for two records succeeded above. The third record lies at 5 GB,
  // which a 32-bit record cannot hold.
  EXPECT_EQ(GetMediaSampleReferences(media, 35, &time, nullptr, nullptr, 3, &count, found), needs64BitCall);
}

TEST(MediaSamples, TakeNoMemoryForDataThatWillNeverCome) {
  const MemoryData data;
  const TestMovie movie;
  const Media media = NewTrackMedia(movie.addTrack(), 'vide', 600, data, 'hndl');
  addSamples(media, {{"abc", 10, 0, 0}});
  // The memory holds just 3 bytes. One claim asks for far more than that, and the other starts far
  // beyond the end.
  const SampleRefRecord claims[] = {{0, 1'700'000'000, 10, 1, 0}, {std::int64_t{1} << 62, 3, 10, 1, 0}};
  ASSERT_EQ(AddMediaSampleReferences64(media, Description(), 2, claims, nullptr), noErr);
  const OwnedHandle sample(QRMemNewHandle(0));
  const auto read = [&](TimeValue time) {
    return GetMediaSample(media, sample, 0, nullptr, time, nullptr, nullptr, nullptr, nullptr, 1, nullptr,
                          nullptr);
  };
  EXPECT_EQ(read(0), noErr);
  EXPECT_EQ(read(10), eofErr);
  EXPECT_EQ(read(20), eofErr);
  // The handle keeps the 3 bytes of the first read, so neither failed read enlarged it to the size
  // that was claimed.
  EXPECT_EQ(QRMemGetHandleSize(sample), 3);
}

TEST(MediaSamples, AreAddedWholeOrNotAtAll) {
  for (const OSType type : {'vide', 'soun'}) {
    const MemoryData data;
    const TestMovie movie;
    const Media media = NewTrackMedia(movie.addTrack(), type, 600, data, 'hndl');
    addSamples(media, changingSamples(1, false));
    const Description description;
    const auto told = [&] { return std::pair(GetMediaSampleCount(media), GetMediaDuration(media)); };
    bool happened = true;
    // Each round lets a later request for memory fail, until one round gets through without a
    // failure. After each round, count and duration must both be as before or both have grown by
    // the new sample.
    for (int n = 1; happened; ++n) {
      auto expected = told();
      OSErr error = noErr;
      {
        const MemoryFailure failure(n);
        error = AddMediaSample2(media, "data", 4, 10, 0, description, 1, 0, nullptr);
        happened = failure.happened();
      }
      // The result alone decides what to expect, so a call may also succeed in spite of a failure.
      if (error == noErr) expected = {expected.first + 1, expected.second + 10};
      EXPECT_EQ(told(), expected) << n << ": " << error;
    }
  }
}

TEST(MediaSamples, GoThroughTheDataHandlerThatIsChosen) {
  const MemoryData data;
  const TestMovie movie;
  const Media media = NewTrackMedia(movie.addTrack(), 'text', 600, data, 'hndl');
  const auto find = [](OSType type, OSType subtype) {
    const ComponentDescription wanted{type, subtype, 0, 0, 0};
    return FindNextComponent(nullptr, &wanted);
  };
  // A handler for media is of the wrong component type, and the media has no second data
  // reference. Neither call changes the handler read next.
  EXPECT_EQ(SetMediaDataHandler(media, 1, find('mhlr', 'text')), unsuitableComponent);
  EXPECT_EQ(SetMediaDataHandler(media, 2, find('dhlr', 'hndl')), noSuchDataRef);
  const ComponentInstance before = GetMediaDataHandler(media, 1);
  EXPECT_EQ(SetMediaDataHandler(media, 1, reinterpret_cast<Component>(before)), handlerNotOpened)
      << "an instance";
  EXPECT_EQ(SetMediaDataHandler(media, 1, find('dhlr', 'hndl')), noErr);
  EXPECT_NE(GetMediaDataHandler(media, 1), before);
  OSType type = 0, manufacturer = 0;
  Str255 name = {};
  EXPECT_EQ(GetMediaDataHandlerDescription(media, 1, &type, name, &manufacturer), noErr);
  EXPECT_EQ(type, OSType{'hndl'});
  EXPECT_GT(name[0], 0);

  // Writes through the handler that was just chosen, and the memory behind the reference grows, so
  // the new instance is ready to use.
  ASSERT_EQ(BeginMediaEdits(media), noErr);
  EXPECT_EQ(AddMediaSample2(media, "abc", 3, 10, 0, Description(), 1, 0, nullptr), noErr);
  EXPECT_EQ(EndMediaEdits(media), noErr);
  EXPECT_GT(data.size(), 0);
}

TEST(MediaSamples, LieInChunks) {
  const TestMovie movie;
  const Media media = addMedia(movie, 'soun', 600);
  EXPECT_EQ(SetMediaPreferredChunkSize(media, 100), noErr);
  // Two runs back to back, a gap, and samples that are larger than a chunk should be.
  const Owned<KMSampleTable> table = tableOf({{4, 10, 0, 0, 20}, {4, 5, 0, 80, 10}, {2, 5, 0, 500, 300}});
  EXPECT_EQ(AddSampleTableEntriesToMedia(media, Description(), table, 1, 3, nullptr), noErr);
  std::string chunks;
  for (std::int64_t i = 1; i <= KMGetMediaChunkCount(media); ++i) {
    std::int64_t first = 0, count = 0, offset = 0, size = 0;
    EXPECT_EQ(KMGetMediaChunkInfo(media, i, &first, &count, nullptr, &offset, &size), noErr);
    chunks += std::to_string(first) + "x" + std::to_string(count) + "@" + std::to_string(offset) + "+" +
              std::to_string(size) + " ";
  }
  // The first run has 80 bytes, so two samples of the second fill the first chunk to 100, and the
  // other two make a chunk of 20. The gap before 500 forces a new chunk, and each sample of 300
  // bytes gets its own although it exceeds the preferred size.
  EXPECT_EQ(chunks, "1x6@0+100 7x2@100+20 9x1@500+300 10x1@800+300 ");
  std::int64_t chunk = 0, first = 0, count = 0;
  EXPECT_EQ(KMSampleNumToChunkNum(media, 8, &chunk, &first, &count), noErr);
  EXPECT_EQ(std::tuple(chunk, first, count), std::tuple(2, 7, 2));
  EXPECT_NE(KMSampleNumToChunkNum(media, 11, &chunk, nullptr, nullptr), noErr);
  ComponentInstance handler = nullptr;
  EXPECT_EQ(KMGetMediaChunkDataHandler(media, 1, &handler, 1, 0), paramErr);

  // The range from 5 to 25 touches three samples, and each counts with all its bytes.
  EXPECT_EQ(GetMediaDataSize(media, 5, 20), 3 * 20);
  EXPECT_EQ(GetMediaDataSize(media, 0, 70), 80 + 40 + 600);
  std::int64_t size = 0;
  // The samples last 4 * 10 + 4 * 5 + 2 * 5 = 70 units, so a range of 71 is too long, and a start
  // before 0 has no sample.
  EXPECT_EQ(GetMediaDataSize64(media, -1, 5, &size), noSampleAtTime);
  EXPECT_EQ(GetMediaDataSize64(media, 0, 71, &size), badDuration);
}

TEST(MediaSamples, AreCopiedFromASyncSampleOn) {
  const TestMovie movie;
  const Media media = addMedia(movie, 'vide', 600);
  // A sync sample, three that are shown in another order, and the same again; each lasts 10.
  std::vector<SampleRun> runs;
  // Only the sample with offset 10 is a sync sample, so there is one in each group, at decode
  // times 0 and 40.
  for (int group = 0; group < 2; ++group) {
    for (const std::int64_t displayOffset : {10, 20, 0, 0}) {
      runs.push_back(
          {1, 10, displayOffset, 0, 100, 0, displayOffset == 10 ? 0u : std::uint32_t{sampleIsNotSync}});
    }
  }
  const Owned<KMSampleTable> table = tableOf(runs);
  EXPECT_EQ(AddSampleTableEntriesToMedia(media, Description(), table, 1, 8, nullptr), noErr);
  EXPECT_EQ(GetMediaSyncSampleCount(media), 2);
  TimeValue64 start = 0, duration = 0;
  // Display time 62 to 67 shows the sample that is decoded from 60 to 70. It needs the sync sample
  // before it, so the range must start at 40 and reach at least 70.
  EXPECT_EQ(KMDisplayTimeRangeToCopyBoundaryDecodeTimeRange(media, 62, 5, 0, &start, &duration), noErr);
  EXPECT_EQ(start, 40);
  EXPECT_GE(start + duration, 70);
  EXPECT_EQ(KMDisplayTimeRangeToCopyBoundaryDecodeTimeRange(media, 62, 5, 1, &start, &duration), paramErr);
}

TEST(MediaSamples, TellWhereTheNextKeyFrameIs) {
  constexpr Fixed forward = 0x10000;
  TestMovie movie;
  const MemoryData data;
  const Media media = NewTrackMedia(movie.addTrack(), 'vide', 600, data, 'hndl');
  const Description description;
  std::vector<TimeValue> keys;
  // More come when the first ones have been looked for.
  for (const std::vector<int>& added : {std::vector{1, 2, 7}, std::vector{0, 5}}) {
    ASSERT_EQ(BeginMediaEdits(media), noErr);
    const TimeValue start = GetMediaDuration(media);
    for (int i = 0; i < 10; ++i) {
      const bool isKey = std::count(added.begin(), added.end(), i) > 0;
      if (isKey) keys.push_back(start + 10 * i);
      const std::string bytes(static_cast<std::size_t>(1 + i % 3), 'x');
      ASSERT_EQ(AddMediaSample2(media, bytes.data(), static_cast<Size>(bytes.size()), 10, 0, description, 1,
                                isKey ? 0 : std::uint32_t{sampleIsNotSync}, nullptr),
                noErr);
    }
    EndMediaEdits(media);
    // Steps of 5 ask both at the start of each sample and in its middle, as every sample lasts 10.
    for (TimeValue time = 0; time < GetMediaDuration(media); time += 5) {
      TimeValue next = 0, last = 0;
      GetMediaNextInterestingTime(media, nextTimeSyncSample, time, forward, &next, nullptr);
      GetMediaNextInterestingTime(media, nextTimeSyncSample, time, -forward, &last, nullptr);
      // Both directions leave out the time itself, and -1 means that there is no key. At 20 the
      // next key is 70 and the last is 10, while at 25 the last is 20.
      const auto behind = std::upper_bound(keys.begin(), keys.end(), time);
      const auto from = std::lower_bound(keys.begin(), keys.end(), time);
      EXPECT_EQ(next, behind == keys.end() ? -1 : *behind) << time;
      EXPECT_EQ(last, from == keys.begin() ? -1 : from[-1]) << time;
    }
  }
}

TEST(MediaSamples, TellWhichKeyFrameIsSeenNext) {
  const TestMovie movie;
  const MemoryData data;
  const Media media = NewTrackMedia(movie.addTrack(), 'vide', 600, data, 'hndl');
  const Description description;
  std::vector<TimeValue64> keys;
  const auto samples = changingSamples(300, true);
  ASSERT_EQ(BeginMediaEdits(media), noErr);
  for (const PlainSample& s : samples) {
    // Durations of 13, 26 and 39 make a key frame, which spreads the keys unevenly over the media.
    const bool isKey = s.duration % 13 == 0;
    if (isKey) keys.push_back(s.displayTime());
    ASSERT_EQ(
        AddMediaSample2(media, s.data.data(), static_cast<Size>(s.data.size()), s.duration, s.displayOffset,
                        description, 1, isKey ? 0 : std::uint32_t{sampleIsNotSync}, nullptr),
        noErr);
  }
  EndMediaEdits(media);
  // The keys were gathered in decode order, but the search goes by display time, and the bounds
  // below need a sorted list.
  std::sort(keys.begin(), keys.end());
  // Starts at the media's own display start, since negative offsets can put it before 0.
  for (TimeValue64 time = GetMediaDisplayStartTime(media); time < GetMediaDisplayEndTime(media); time += 7) {
    TimeValue64 next = 0, last = 0;
    GetMediaNextInterestingDisplayTime(media, nextTimeSyncSample, time, 0x10000, &next, nullptr);
    GetMediaNextInterestingDisplayTime(media, nextTimeSyncSample, time, -0x10000, &last, nullptr);
    const auto behind = std::upper_bound(keys.begin(), keys.end(), time);
    const auto from = std::lower_bound(keys.begin(), keys.end(), time);
    EXPECT_EQ(next, behind == keys.end() ? -1 : *behind) << time;
    EXPECT_EQ(last, from == keys.begin() ? -1 : from[-1]) << time;
  }
}

TEST(MediaSamples, EndWhereTheyAreToldTo) {
  const TestMovie movie;
  const Owned<KMSampleTable> table = tableOf({{3, 10, 5}});
  // Three samples of 10 are decoded from 0 to 30 but shown from 5 to 35. The two calls below close
  // this difference from opposite sides, so each needs a media of its own.
  const auto newMedia = [&] {
    const Media media = addMedia(movie, 'vide', 600);
    EXPECT_EQ(AddSampleTableEntriesToMedia(media, Description(), table, 1, 1, nullptr), noErr);
    EXPECT_EQ(GetMediaDisplayEndTime(media), 35);
    return media;
  };
  bool changed = false;
  const Media extended = newMedia();
  // Raises the decode duration to 35 without adding a sample. A second call finds nothing left to
  // do and must set changed back to false.
  EXPECT_EQ(ExtendMediaDecodeDurationToDisplayEndTime(extended, &changed), noErr);
  EXPECT_TRUE(changed);
  EXPECT_EQ(GetMediaDecodeDuration(extended), 35);
  EXPECT_EQ(GetMediaDisplayEndTime(extended), 35);
  EXPECT_EQ(GetMediaSampleCount(extended), 3);
  EXPECT_EQ(ExtendMediaDecodeDurationToDisplayEndTime(extended, &changed), noErr);
  EXPECT_FALSE(changed);

  const Media cut = newMedia();
  // Here the decode duration stays and the display end comes back from 35 to 30.
  EXPECT_EQ(AdjustMediaDisplayEndTimeToDecodeDuration(cut, &changed), noErr);
  EXPECT_TRUE(changed);
  EXPECT_EQ(GetMediaDisplayEndTime(cut), 30);
}

TEST(MediaSamples, TellHowMuchDataATimeNeeds) {
  const TestMovie movie;
  const Media media = addMedia(movie, 'vide', 600);
  // The first run lies in data reference 1 and lasts until 40; the single sample in reference 2
  // follows, from 40 to 70.
  const Owned<KMSampleTable> table = tableOf({{4, 10, 0, 1000, 50}, {1, 30, 0, 200, 7}});
  EXPECT_EQ(AddSampleTableEntriesToMedia(media, Description(1), table, 1, 1, nullptr), noErr);
  EXPECT_EQ(AddSampleTableEntriesToMedia(media, Description(2), table, 2, 1, nullptr), noErr);
  const OwnedHandle offsets(QRMemNewHandle(0));
  std::int32_t skew = 0;
  EXPECT_EQ(MediaMakeMediaTimeTable64Priv(GetMediaHandler(media), offsets, 0, 70, 15, 1, 2, &skew), noErr);
  // The skew is the number of values for each data reference: steps of 15 from 0 to 70 start at 0,
  // 15, 30, 45 and 60. It has to be 5 before ten values are read for two references.
  ASSERT_EQ(skew, 5);
  const auto* values = reinterpret_cast<const std::int64_t*>(*Handle{offsets});
  // Each value is the end of the data that its step needs. The step from 0 to 15 touches the
  // samples at 1000 and 1050 and so gives 1100. The step from 30 to 45 needs both references, up
  // to 1200 in the first and 207 in the second, and a 0 says that nothing is needed.
  EXPECT_EQ(std::vector(values, values + 10),
            (std::vector<std::int64_t>{1100, 1150, 1200, 0, 0, 0, 0, 207, 207, 207}));
}
