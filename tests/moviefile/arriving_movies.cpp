// Movies of which not all data is there. A data handler of the test's own says how much is.
#include "kinemo/arriving_movies.h"

#include <algorithm>
#include <array>
#include <utility>

#include "host/clock.h"
#include "host/mirel/owned.h"
#include "host/system.h"
#include "host/testing/clock.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/calls/standard.h"
#include "kinemo/movie_status.h"
#include "movie/edits.h"
#include "movie/records.h"
#include "moviefile/arriving/streaming_log.h"
#include "tests/moviefile/stored_movie.h"

namespace {

// The fixture lays out ten samples of 100 bytes, and the last ends exactly here. This size and the
// sizes in addSamples have to change together.
constexpr std::int64_t wholeSize = 1000;
// One record stands for the state of the file. The tests change its fields between calls into the
// library, and the handler's functions read them anew at each call.
struct Arrival {
  // Counted from the start of the file: 350 means that bytes 0 to 349 are there, which is three
  // whole samples and half of the fourth.
  std::int64_t available = 0;
  // Bytes per second, given both by getRate and as the property 'drav'. Its default 0 is a known
  // rate, so it says that nothing is coming, where -1 in the fields below says that nobody knows.
  std::int32_t rate = 0;
  std::uint32_t info = 0;
  // Properties of the class 'dhlr'; below 0: not known.
  std::int64_t buffered = -1, missing = -1, behind = -1;
  std::int32_t state = -1;
  bool isOneDataRef = true;
  std::int64_t around[3] = {};  // what is there begins at the first less the second, and ends at the sum of
                                // the others
};
// It is global because the operations are plain functions without an object of their own. The
// fixture sets it back to its defaults for each test.
Arrival arrival;

ComponentResult canUse(Word, Word, std::uint32_t* can) {
  *can = dataRefCanRead;
  return noErr;
}
ComponentResult accept(Word, Word) { return noErr; }
ComponentResult open(Word) { return noErr; }
ComponentResult compare(Word, Word, bool* isEqual) {
  *isEqual = arrival.isOneDataRef;
  return noErr;
}
ComponentResult getAvailable(Word, std::int64_t* size) {
  *size = arrival.available;
  return noErr;
}
ComponentResult getSize(Word, std::int64_t* size) {
  *size = wholeSize;
  return noErr;
}
ComponentResult getRate(Word, Word, std::int32_t* rate) {
  *rate = arrival.rate;
  return noErr;
}
ComponentResult getInfo(Word, std::uint32_t* flags) {
  *flags = arrival.info;
  return noErr;
}
// The type of the argument decides how much is written: four bytes for state and rate, eight for
// buffered, missing and behind. With a value below 0 the caller's buffer stays as it was, so the
// result has to be looked at first.
template <typename Value>
ComponentResult answer(void* value, Value known) {
  if (known < 0) return noSuchProperty;
  std::memcpy(value, &known, sizeof known);
  return noErr;
}
ComponentResult getProperty(Word, OSType, OSType property, std::uint32_t, void* value, Word) {
  switch (property) {
    case 'xcst':
    case 'csta':
      return answer(value, arrival.state);
    case 'drav':
      return answer(value, arrival.rate);
    case 'cras':
      return answer(value, arrival.buffered);
    case 'cgap':
      return answer(value, arrival.missing);
    case 'cg2e':
      return answer(value, arrival.behind);
    // The three numbers go out together as 24 bytes and cannot be "not known". Left at their
    // defaults they describe an empty part, from 0 to 0.
    case 'cnhs':
      std::memcpy(value, arrival.around, sizeof arrival.around);
      return noErr;
    default:
      return noSuchProperty;
  }
}
constexpr ComponentOperation operations[] = {
    {DataHCanUseDataRefSelector, receiveCall<canUse>},
    {DataHSetDataRefSelector, receiveCall<accept>},
    {DataHOpenForReadSelector, receiveCall<open>},
    {DataHCompareDataRefSelector, receiveCall<compare>},
    {DataHGetAvailableFileSize64Selector, receiveCall<getAvailable>},
    {DataHGetFileSize64Selector, receiveCall<getSize>},
    {DataHGetDataRateSelector, receiveCall<getRate>},
    {DataHGetInfoFlagsSelector, receiveCall<getInfo>},
    {KMGetComponentPropertySelector, receiveCall<getProperty>},
};

// A data handler of another type, whose data has all arrived.
ComponentResult getNoRate(Word, Word, std::int32_t* rate) {
  *rate = 0;
  return noErr;
}
// The table is copied at compile time and only the entry for the rate is exchanged. Whatever else
// is asked of this handler is still answered from arrival, the available size included.
constexpr auto finishedOperations = [] {
  auto all = std::to_array(operations);
  for (ComponentOperation& one : all) {
    if (one.selector == DataHGetDataRateSelector) one.function = receiveCall<getNoRate>;
  }
  return all;
}();

// An importer that still loads the movie.
TimeRecord timeLeft{};
// Three seconds at 600 units a second, well short of the movie's ten, so that a test can tell
// whether the importer or the file set the limit.
ComponentResult getLoadedTime(Word, TimeValue* time) {
  *time = 1800;
  return noErr;
}
ComponentResult getTimeLeft(Word, TimeRecord* time) {
  *time = timeLeft;
  return noErr;
}
constexpr ComponentOperation importerOperations[] = {
    {MovieImportGetMaxLoadedTimeSelector, receiveCall<getLoadedTime>},
    {MovieImportEstimateCompletionTimeSelector, receiveCall<getTimeLeft>},
};

// A bit for arrival.info. The state in KnowThePartAroundATimeThatIsLoaded has the same number for
// another meaning, so the two must not be mixed.
constexpr std::uint32_t keepsExtents = 0x10;

// A media handler that knows which part of its media is loaded: a byte is a unit of time.
ComponentResult initialize(Word, Media, Handle, OSType) { return noErr; }
// Cuts the range that is asked about down to the part that is loaded. With an extent from 1000 to
// 5000, a question about 0 to 2400 gets start 1000 and duration 1400, and flags becomes 0 because
// 1400 is not 2400. An extent without a range counts as loaded throughout.
ComponentResult getLoaded(Word, const std::int64_t* start, const std::int64_t* duration,
                          const LoadedExtents* extents, std::int32_t, const TimeValue64*,
                          std::int64_t* loadedStart, std::int64_t* loadedDuration, std::int32_t* flags) {
  // The extents are not in the order of the data references: a handle of 16-bit numbers says which
  // extent belongs to which reference. This media has one reference, so the first number is
  // enough.
  const auto index = reinterpret_cast<const std::int16_t*>(*extents->extentOfDataRef)[0];
  const LoadedExtent& extent = extents->extents[index];
  const std::int64_t end = *start + *duration;
  *loadedStart = extent.range ? std::max(extent.range->start, *start) : *start;
  *loadedDuration = (extent.range ? std::min(extent.range->end, end) : end) - *loadedStart;
  *flags = *loadedDuration == *duration;
  return noErr;
}
ComponentResult complete(Word, const MediaMovieCompleteRecord*) { return noErr; }
ComponentResult countDataRefs(Word, std::int16_t* count) {
  *count = 1;
  return noErr;
}
// Each call makes a new handle and keeps no hold on it. The type 'arrv' is the one under which the
// fixture registers its data handler.
ComponentResult getDataRef(Word, std::int16_t, Handle* dataRef, OSType* type, Word) {
  *dataRef = QRMemNewHandleClear(4);
  *type = 'arrv';
  return noErr;
}
// Borrowed from the fixture's video track by the one test that uses this media handler, and set
// before the media is made. Thus arrival also governs what that media has loaded.
ComponentInstance dataHandler = nullptr;
ComponentResult getDataHandler(Word, std::int16_t, ComponentInstance* handler) {
  *handler = dataHandler;
  return noErr;
}
constexpr ComponentOperation mediaOperations[] = {
    {MediaGetDataRefBlobCountSelector, receiveCall<countDataRefs>},
    {MediaGetDataRefBlobSelector, receiveCall<getDataRef>},
    {MediaGetDataHandlerSelector, receiveCall<getDataHandler>},
    {MediaGetMovieCompleteSelector, receiveCall<complete>},
    {MediaHandlerInitSelector, receiveCall<initialize>},
    {MediaSTDisplayTimeRangeToContainedDisplayTimeRangeSelector, receiveCall<getLoaded>},
};

// Writes the edits straight into the track's record instead of going through the editing calls.
// The duration must therefore be summed here as well, or it would still be that of the former
// edits.
void setEdits(Track track, const std::vector<TrackEditEntry>& edits) {
  const auto size = static_cast<Size>((edits.size() + 2) * sizeof edits[0]);
  // Resizing may move the block, so trackEdits is called for the destination only afterwards. The
  // list gets room for two entries beyond the edits, while count covers the edits alone.
  EXPECT_EQ(QRMemSetHandleSize((*track)->edits.list, size), noErr);
  std::copy(edits.begin(), edits.end(), trackEdits(track));
  (*track)->edits.count = static_cast<std::int32_t>(edits.size());
  (*track)->duration = 0;
  for (const TrackEditEntry& edit : edits) (*track)->duration += edit.trackDuration;
}

// Ten seconds, of which each needs 100 bytes more.
class ArrivingMovies : public testing::Test {
 protected:
  // The data handler is registered before the movie is made, since a media with a reference of
  // type 'arrv' needs it.
  ArrivingMovies()
      : handler_(RegisterComponent(
            {{'dhlr', 'arrv', 'test', componentIsThreadSafe, 0}, 1, "Arriving", operations, {}})) {
    EnterMovies();
    // A test before this one may have left its own values behind.
    arrival = {};
    movie = NewMovie(0);
    track = NewMovieTrack(movie, 16 << 16, 16 << 16, 0);
    const OwnedHandle dataRef(QRMemNewHandleClear(4));
    Media media = NewTrackMedia(track, 'vide', 600, dataRef, 'arrv');
    addSamples(media, 1, 10);
    // 6000 units at 600 a second are ten seconds, played at rate 1, which is 0x10000 in 16.16
    // fixed point.
    EXPECT_EQ(InsertMediaIntoTrack(track, 0, 0, 6000, 0x10000), noErr);
  }
  // Undoes the constructor in reverse: the movie goes first because its media uses the handler. A
  // test that disposes of the movie itself has to leave null in its place.
  ~ArrivingMovies() override {
    DisposeMovie(movie);
    ExitMovies();
    UnregisterComponent(handler_);
  }
  // Sample i lies at byte i * 100 of the given data reference, is 100 bytes long and lasts one
  // second. Samples are added at the end of the media, but offsets start again at 0 with each
  // call.
  static void addSamples(Media media, std::int16_t dataRef, std::int32_t count) {
    const OwnedHandle handle(QRMemNewHandleClear(sizeof(ImageDescription)));
    const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{handle});
    (*description)->size = sizeof(ImageDescription);
    (*description)->dataRefIndex = dataRef;
    for (std::int32_t i = 0; i < count; ++i) {
      EXPECT_EQ(AddMediaSampleReference(media, i * 100, 100, 600, description, 1, 0, nullptr), noErr);
    }
  }
  // The caller owns the object it gets and may keep it longer than the movie.
  Owned<KMMovieStatus> statusObject() const {
    KMMovieStatus status = nullptr;
    EXPECT_EQ(KMGetMovieProperty(movie, 'moov', 'stat', sizeof status, &status, nullptr), noErr);
    return Owned<KMMovieStatus>(status);
  }

  StoppedClock clock;
  Movie movie;
  Track track;

 private:
  Component handler_;
};

}  // namespace

TEST_F(ArrivingMovies, CanBePlayedAsFarAsTheyAreThere) {
  TimeValue loaded = -1;
  bool needs = false;
  std::int32_t offset = 0;
  const OwnedHandle dataRef(QRMemNewHandleClear(4));
  // Only whole samples count: 99 bytes give no time at all, 350 give three seconds, and at 999 the
  // last sample still lacks a byte, which leaves nine seconds.
  for (const auto& [available, time] : {std::pair{0, 0}, {99, 0}, {100, 600}, {350, 1800}, {999, 5400}}) {
    arrival.available = available;
    EXPECT_EQ(GetMaxLoadedTimeInMovie(movie, &loaded), noErr);
    EXPECT_EQ(loaded, time) << available;
  }
  EXPECT_EQ(KMMovieNeedsTimeTable(movie, &needs), noErr);
  EXPECT_TRUE(needs);
  // The furthest byte that a sample needs is 900 + 100, whatever has arrived so far. A type that
  // the movie does not use is an error and not an offset of 0.
  EXPECT_EQ(KMGetDataRefMaxFileOffset(movie, 'arrv', dataRef, &offset), noErr);
  EXPECT_EQ(offset, wholeSize);
  EXPECT_EQ(KMGetDataRefMaxFileOffset(movie, 'othr', dataRef, &offset), invalidDataRef);
  EXPECT_EQ(GetMovieLoadState(movie), loadStatePlayable);

  arrival.available = wholeSize;
  EXPECT_EQ(GetMaxLoadedTimeInMovie(movie, &loaded), noErr);
  EXPECT_EQ(loaded, 6000);
  EXPECT_EQ(KMMovieNeedsTimeTable(movie, &needs), noErr);
  EXPECT_FALSE(needs);
  EXPECT_EQ(GetMovieLoadState(movie), loadStateComplete);
}

TEST_F(ArrivingMovies, HaveTracksThatTellWhatTheyNeed) {
  Media media = GetTrackMedia(track);
  const OwnedHandle dataRef(QRMemNewHandleClear(8)), offsets(QRMemNewHandle(0));
  std::int16_t second = 0;
  // From here on the handler denies that two references are the same, so that the one added next
  // counts as a second file.
  arrival.isOneDataRef = false;
  EXPECT_EQ(AddMediaDataRef(media, &second, dataRef, 'arrv'), noErr);
  addSamples(media, second, 2);
  // Two empty seconds come first, then all twelve seconds of the media: ten from the first file
  // and two from the second. The track lasts 8400 units.
  setEdits(track, {{1200, -1, 0}, {7200, 0, 0x10000}});

  std::int32_t length = 0;
  // Asks for data references 1 to 2 from time 0. The values of one reference follow those of the
  // other in the same handle, so its size is twice the number of steps.
  const auto table = [&](TimeValue end, TimeValue increment) {
    return MakeTrackTimeTable(track, offsets, 0, end, increment, 1, 2, &length);
  };
  // The handle is looked into anew each time, because a new table may have another size and lie
  // elsewhere.
  const auto rows = [&] {
    const auto* values = reinterpret_cast<const std::int32_t*>(*Handle{offsets});
    return std::vector(values, values + QRMemGetHandleSize(offsets) / 4);
  };
  // 8400 / 1200 makes seven steps of two seconds. The first falls into the empty edit and needs
  // nothing; each of the next five needs two samples more of the first file, from 200 up to 1000
  // bytes.
  EXPECT_EQ(table(8400, 1200), noErr);
  EXPECT_EQ(length, 7);
  EXPECT_EQ(rows(), (std::vector{0, 200, 400, 600, 800, 1000, 0, 0, 200, 200, 200, 200, 200, 200}));
  // After its end the track needs no more than before.
  EXPECT_EQ(table(9600, 1200), noErr);
  EXPECT_EQ(rows(), (std::vector{0, 200, 400, 600, 800, 1000, 1000, 1000,  //
                                 0, 200, 200, 200, 200, 200, 200, 200}));
  EXPECT_EQ(table(0, 600), badDuration);
  EXPECT_EQ(table(6000, 0), paramErr);
  // Two rows of 0x7FFFFFFF values of four bytes would take some 16 GB, which is refused. The 16
  // values checked below show that a failed call leaves the former table in the handle.
  EXPECT_EQ(table(0x7FFFFFFF, 1), memFullErr);
  EXPECT_EQ(rows().size(), 16U);
}

TEST_F(ArrivingMovies, NeedPicturesThatAreShownLaterThanDecoded) {
  const Media media = GetTrackMedia(track);
  const OwnedHandle description(QRMemNewHandle(0)), offsets(QRMemNewHandle(0));
  GetMediaSampleDescription(media, 1, reinterpret_cast<SampleDescriptionHandle>(Handle{description}));
  Owned<KMSampleTable> table;
  EXPECT_EQ(KMSampleTableCreateMutable(nullptr, 600, nullptr, table.out()), noErr);
  // The sample lies at byte 1000, is decoded at media time 6000 after the ten others, and is shown
  // 600 units later, at 6600.
  EXPECT_EQ(KMSampleTableAddEntry(table, 1000, 100, 600, 600, 1, 0, nullptr), noErr);
  EXPECT_EQ(AddSampleTableEntriesToMedia(
                media, reinterpret_cast<SampleDescriptionHandle>(Handle{description}), table, 1, 1, nullptr),
            noErr);
  // The track shows only media time 6600 to 7200. By decode time the media is over at 6600, so the
  // sample is found only if its display time is used; it then needs 1000 + 100 bytes.
  setEdits(track, {{600, 6600, 0x10000}});
  EXPECT_EQ(MakeTrackTimeTable(track, offsets, 0, 600, 600, 1, 1, nullptr), noErr);
  EXPECT_EQ(*reinterpret_cast<const std::int32_t*>(*Handle{offsets}), 1100);
}

TEST_F(ArrivingMovies, KnowThePartAroundATimeThatIsLoaded) {
  const Component handler = RegisterComponent(
      {{'mhlr', 'part', 'test', componentIsThreadSafe, 0}, 1, "Parts", mediaOperations, {}});
  dataHandler = GetMediaDataHandler(GetTrackMedia(track), 1);
  Track parts = NewMovieTrack(movie, 0, 0, 0);
  Media media = NewTrackMedia(parts, 'part', 600, nullptr, 0);
  ASSERT_NE(media, nullptr) << GetMoviesError();
  // Track time 0 to 1200 shows media 3000 to 4200, 1200 to 3600 shows 0 to 2400, and 3600 to 4800
  // shows 4800 to 6000. The jumps in media time make neighbours in the track lie apart in the
  // data.
  setEdits(parts, {{1200, 3000, 0x10000}, {2400, 0, 0x10000}, {1200, 4800, 0x10000}});
  arrival.info = keepsExtents;
  arrival.available = wholeSize;
  constexpr std::int32_t unknown = -1, hasParts = 0, hasEverything = 0x10;
  // In the first case movie time 2400 is media time 1200 in the second edit. Of that edit 1000 to
  // 2400 is loaded, which is track time 2200 to 3600, hence 2200 and 1400. A neighbouring edit is
  // added only if it is loaded as a whole: in the third case the first edit is, but of the last
  // only 4800 to 5000 is there, so the range ends at 3600.
  const struct {
    std::int32_t state;
    std::int64_t from, to;
    TimeValue time, start, duration;
  } cases[] = {
      {hasParts, 1000, 5000, 2400, 2200, 1400},  // from within an edit to its end
      {hasParts, 1000, 5000, 0, 0, 1200},        // one edit, and not all of the next
      {hasParts, 0, 5000, 2400, 0, 3600},        // on into the edit before
      {hasEverything, 0, 0, 2400, 0, 6000},      // and what comes after the track
      {unknown, 0, 0, 2400, 0, 6000},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(&one - cases);
    arrival.state = one.state;
    // Chosen so that from and to come out again: the start is (from + 500) - 500, and the end is
    // 500 + (to - 500).
    arrival.around[0] = one.from + 500;
    arrival.around[1] = 500;
    arrival.around[2] = one.to - 500;
    SetMovieTimeValue(movie, one.time);
    TimeValue range[2] = {-1, -1};
    EXPECT_EQ(KMMovieStatusGetProperty(statusObject(), 'moov', 'lotr', sizeof range, range, nullptr), noErr);
    EXPECT_EQ(range[0], one.start);
    EXPECT_EQ(range[1], one.duration);
  }
  // The track has to go before the component that handles its media, and before the fixture takes
  // the movie apart.
  DisposeMovieTrack(parts);
  UnregisterComponent(handler);
}

TEST_F(ArrivingMovies, AnswerQuestionsAboutTheirStatusWhileTheyLast) {
  arrival.info = keepsExtents;
  const Owned<KMMovieStatus> status = statusObject();
  std::int32_t value = 0;
  ComponentInstance handler = nullptr;
  // This property fits into a single byte, while the others read through value take four.
  EXPECT_EQ(KMMovieStatusGetProperty(status, 'moov', 'plcc', 1, &value, nullptr), noErr);
  EXPECT_EQ(KMMovieStatusGetProperty(status, 'mvSt', 'udcC', sizeof value, &value, nullptr), noErr);
  EXPECT_EQ(value, 1);
  EXPECT_EQ(
      KMMovieStatusGetDataContainerProperty(status, 1, 'mvSt', 'dhlr', sizeof handler, &handler, nullptr),
      noErr);
  EXPECT_EQ(handler, GetMediaDataHandler(GetTrackMedia(track), 1));
  // Containers are counted from 1, so with one container both 0 and 2 are outside.
  for (const std::int32_t index : {0, 2}) {
    EXPECT_EQ(KMMovieStatusGetDataContainerProperty(status, index, 'mvSt', 'dhlr', sizeof handler, &handler,
                                                    nullptr),
              noSuchProperty);
  }
  EXPECT_EQ(KMMovieStatusGetProperty(status, 'moov', '%ply', 3, &value, nullptr), bufferTooSmall);
  // The same property was found under 'mvSt' above: class and property are looked up together.
  EXPECT_EQ(KMMovieStatusGetProperty(status, 'moov', 'udcC', sizeof value, &value, nullptr), noSuchProperty);
  EXPECT_EQ(KMMovieStatusSetProperty(status, 'moov', 'ply?', sizeof value, &value), propertyIsReadOnly);
  // The size is checked before the right to write, so a short buffer gets another error than a
  // read-only property.
  EXPECT_EQ(KMMovieStatusSetProperty(status, 'moov', 'ply?', 2, &value), bufferTooSmall);
  // The status object outlives its movie and answers -1 from then on. Null is left for the
  // fixture's destructor, which would otherwise dispose of the movie a second time.
  DisposeMovie(std::exchange(movie, nullptr));
  EXPECT_EQ(KMMovieStatusGetProperty(status, 'moov', 'ply?', sizeof value, &value, nullptr), -1);
  EXPECT_EQ(KMMovieStatusGetProperty(nullptr, 'moov', 'ply?', sizeof value, &value, nullptr), paramErr);
}

TEST_F(ArrivingMovies, OnlyNeedTheTracksThatCount) {
  SetTrackEnabled(track, false);
  // Starts as the opposite of what is expected, so that a call that writes nothing is noticed.
  bool needs = true;
  EXPECT_EQ(KMMovieNeedsTimeTable(movie, &needs), noErr);
  EXPECT_FALSE(needs);
  EXPECT_EQ(SetMovieUseTrackForTimeTableCallBack(movie, useAllTracksForTimeTable, 0), noErr);
  EXPECT_EQ(KMMovieNeedsTimeTable(movie, &needs), noErr);
  EXPECT_TRUE(needs);
  // Whoever is asked may empty the film.
  const auto empties = [](Word, Movie film, std::int32_t) {
    return DeleteMovieSegment(film, 0, GetMovieDuration(film)) == noErr;
  };
  EXPECT_EQ(SetMovieUseTrackForTimeTableCallBack(movie, empties, 0), noErr);
  EXPECT_EQ(KMMovieNeedsTimeTable(movie, &needs), noErr);
  EXPECT_FALSE(needs);
}

TEST_F(ArrivingMovies, PlayThroughWhenTheRestComesInTime) {
  // The movie uses 100 bytes a second. With 400 there and 200 a second coming, the missing 600
  // take three seconds. At 90 a second they would take less than seven, and still the answer is
  // no, since data comes more slowly than it is played.
  const struct {
    std::int64_t available;
    std::int32_t rate;
    bool expected;
  } cases[] = {
      {0, 1000, false},  // nothing to begin with
      {500, 0, false},   // nothing comes
      {400, 90, false},  // too slow for what is needed soon
      {400, 200, true},  // three seconds and two to spare
      {800, 15, false},  // 14 seconds for the last two
  };
  for (const auto& one : cases) {
    // An answer is kept for a while, so without this step each case would get that of the case
    // before it.
    clock.advance(1);
    arrival.available = one.available;
    arrival.rate = one.rate;
    bool playsThrough = !one.expected;
    EXPECT_EQ(KMCanMoviePlayThrough(movie, nullptr, &playsThrough), noErr);
    EXPECT_EQ(playsThrough, one.expected) << one.available << " at " << one.rate;
  }
  // So soon after it nobody is asked again.
  arrival = {900, 1000};
  bool playsThrough = true;
  KMCanMoviePlayThrough(movie, nullptr, &playsThrough);
  EXPECT_FALSE(playsThrough);
}

// A handler that reports rate 0 must not hold up the movie once all that its track needs is there.
// The other track still lacks 500 bytes, which come in half a second.
TEST_F(ArrivingMovies, PlayThroughWhenOneOfTheirFilesIsFinished) {
  const Component finished = RegisterComponent(
      {{'dhlr', 'done', 'test', componentIsThreadSafe, 0}, 1, "Finished", finishedOperations, {}});
  const OwnedHandle dataRef(QRMemNewHandleClear(4));
  Track second = NewMovieTrack(movie, 0, 0, 0);
  Media media = NewTrackMedia(second, 'vide', 600, dataRef, 'done');
  addSamples(media, 1, 2);
  EXPECT_EQ(InsertMediaIntoTrack(second, 0, 0, 1200, 0x10000), noErr);
  arrival.available = 500;  // of which it needs 200
  arrival.rate = 1000;
  bool playsThrough = false;
  EXPECT_EQ(KMCanMoviePlayThrough(movie, nullptr, &playsThrough), noErr);
  EXPECT_TRUE(playsThrough);
  DisposeMovieTrack(second);
  UnregisterComponent(finished);
}

TEST_F(ArrivingMovies, WaitForImportersThatStillLoadThem) {
  const Component component = RegisterComponent(
      {{'eat ', 'arrv', 'test', componentIsThreadSafe, 0}, 1, "Importer", importerOperations, {}});
  const LoadingImporter loading{OpenComponent(component), nullptr};
  // Puts a copy of the record into the movie as a list of one importer, in place of a real import.
  QRMemPtrToHand(&loading, &(*movie)->importing.loadingImporters, sizeof loading);
  // The file is complete, so whatever still holds the movie back comes from the importer.
  arrival.available = wholeSize;
  bool needs = false;
  EXPECT_EQ(KMMovieNeedsTimeTable(movie, &needs), noErr);
  EXPECT_TRUE(needs);
  constexpr std::uint32_t withoutImporters = 0x2;
  TimeValue loaded = 0;
  EXPECT_EQ(GetMaxLoadedTimeInMovie(movie, &loaded), noErr);
  EXPECT_EQ(loaded, 1800);
  // The importer's three seconds limit the loaded time unless importers are left out by the flag
  // or, as in the next call, this one is named as the one to ignore.
  EXPECT_EQ(PrivateGetMaxLoadedTimeInMovie(movie, &loaded, withoutImporters, nullptr), noErr);
  EXPECT_EQ(loaded, 6000);
  EXPECT_EQ(PrivateGetMaxLoadedTimeInMovie(movie, &loaded, 0, loading.importer), noErr);
  EXPECT_EQ(loaded, 6000);

  // The time left is rounded up to whole seconds, and two are added. 4800 / 600 + 2 is 10, just
  // the length of the movie; 4801 makes it 11. At double speed the movie lasts five seconds, so
  // 1800 passes with 3 + 2 and 1801 fails with 4 + 2. With a time scale of 0 nothing is divided:
  // 4801 counts as no time, but the largest value means no.
  const struct {
    TimeRecord left;
    Fixed rate;
    bool expected;
  } cases[] = {
      {{4800, 600, nullptr}, 0x10000, true},   // eight seconds and two to spare, of ten
      {{4801, 600, nullptr}, 0x10000, false},  // nine
      {{1801, 600, nullptr}, 0x20000, false},  // four, of five at double speed
      {{1800, 600, nullptr}, 0x20000, true},      {{4801, 0, nullptr}, 0x10000, true},  // no time at all
      {{0x7FFFFFFF, 0, nullptr}, 0x10000, false},
  };
  // The clock stands still here, and yet each case is expected to get an answer of its own.
  for (const auto& one : cases) {
    timeLeft = one.left;
    SetMoviePreferredRate(movie, one.rate);
    bool playsThrough = !one.expected;
    EXPECT_EQ(KMCanMoviePlayThrough(movie, nullptr, &playsThrough), noErr);
    EXPECT_EQ(playsThrough, one.expected) << one.left.value << " at " << one.rate;
  }
  // The list is taken out before the movie is disposed of, so the importer is closed only once, by
  // the next line.
  QRMemDisposeHandle(std::exchange((*movie)->importing.loadingImporters, nullptr));
  CloseComponent(loading.importer);
  UnregisterComponent(component);
}

TEST_F(ArrivingMovies, AreCompleteWhenNothingIsMissing) {
  const LogRecorder log;
  arrival.available = wholeSize;
  std::int32_t playability = 0;
  EXPECT_EQ(
      KMMovieStatusGetProperty(statusObject(), 'moov', 'ply?', sizeof playability, &playability, nullptr),
      noErr);
  EXPECT_EQ(playability, loadStateComplete);
  EXPECT_TRUE(log.contains("duration=[10.000000] s; downloaded=[1000/1000] bytes"));
}

TEST_F(ArrivingMovies, HaveAMonitorOfTheirPlayability) {
  constexpr std::int32_t knowsItsRate = 0x8;
  arrival.info = keepsExtents;
  arrival.available = 500;
  arrival.state = knowsItsRate;
  arrival.behind = 6000;
  const Owned<KMMovieStatus> object = statusObject();
  const auto status = [&](OSType property) {
    std::int32_t value = -1;
    EXPECT_EQ(KMMovieStatusGetProperty(object, 'moov', property, sizeof value, &value, nullptr), noErr);
    return value;
  };
  // The movie has 1000 bytes in ten seconds, or 100 a second, and a tenth more makes 110. The
  // cases below count in this rate: 1100 buffered bytes are ten seconds.
  EXPECT_EQ(status('drat'), 110);  // a tenth more than the movie has
  const struct {
    std::int64_t buffered, missing;
    std::int32_t rate, playability, percentPlayable, percentThrough;
  } cases[] = {
      {110, 5000, 50, loadStateLoaded, 10, 18},  // one second, of ten that are to be there
      {1100, 5000, 50, loadStatePlayable, 100, 33},
      {1100, 900, 50, loadStatePlaythroughOK, 100, 100},   // the rest comes before the buffer is empty
      {440, 5000, 200, loadStatePlaythroughOK, 100, 100},  // comes faster than it plays
      {110, 5000, 200, loadStateLoaded, 12, 12},           // to begin again takes eight seconds
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(&one - cases);
    // Moves on so that no answer kept from the case before is used. The three questions that
    // follow are asked at one and the same moment.
    clock.advance(3);
    arrival.buffered = one.buffered;
    arrival.missing = one.missing;
    arrival.rate = one.rate;
    EXPECT_EQ(status('ply?'), one.playability);
    EXPECT_EQ(status('%ply'), one.percentPlayable);
    EXPECT_EQ(status('%pth'), one.percentThrough);
  }
}

// Debug keys are read once after the library was entered.
struct RateKey {
  // Enters and leaves the library on its own, so that the key is there when the fixture enters it
  // again. The name is a Pascal string whose first byte, 0x24, is its length of 36; the value is
  // the two characters "50" without an end mark.
  RateKey() {
    setenv("KinemoSafety", "KEY", 1);
    EnterMovies();
    OwnedHandle percent;
    QRMemPtrToHand("50", percent.out(), 2);
    const auto* name = reinterpret_cast<ConstStr255Param>(
        "\x24"
        "KMPlayabilityMovieDataRateAdjustment");
    EXPECT_EQ(KMRegisterAccessKey(name, accessKeyIsSystemWide, percent), noErr);
    ExitMovies();
  }
};
// Bases are constructed in the order in which they are listed, so RateKey has to stand first: the
// key must exist before ArrivingMovies enters the library.
class ArrivingMoviesWithAKey : RateKey, public ArrivingMovies {};

TEST_F(ArrivingMoviesWithAKey, NeedAsMuchMoreAsItSays) {
  std::int32_t rate = 0;
  EXPECT_EQ(KMMovieStatusGetProperty(statusObject(), 'moov', 'drat', sizeof rate, &rate, nullptr), noErr);
  // 100 bytes a second and 50 percent more, in place of the tenth that is added without the key.
  EXPECT_EQ(rate, 150);
}

TEST_F(ArrivingMovies, TellTheSystemsLogHowTheyDo) {
  const LogRecorder log;
  arrival.available = 400;
  arrival.rate = 1000;
  bool playsThrough = false;
  KMCanMoviePlayThrough(movie, nullptr, &playsThrough);
  EXPECT_TRUE(playsThrough);
  EXPECT_TRUE(log.contains("duration=[10.000000] s; cached=[400/1000] bytes"));
  EXPECT_TRUE(log.contains("Playthrough OK transition: [0->1]"));
  // Play is logged at a level below playing through, so the pause that follows is put down to the
  // user.
  EXPECT_EQ(KMStreamingQOSLogPlay(movie, loadStatePlayable, 0, 0, 0), noErr);
  EXPECT_EQ(KMStreamingQOSLogPauseToBuffer(movie), noErr);
  EXPECT_TRUE(log.contains("because user started playback prematurely"));
  // The error is only returned: GetMoviesError still finds none.
  EXPECT_EQ(KMStreamingQOSLogPlay(nullptr, 0, 0, 0, 0), paramErr);
  EXPECT_EQ(GetMoviesError(), noErr);
}

TEST(StreamingLog, TellsWhyThePlayerWaited) {
  // The reason depends on how playback began. Below the level of playing through the user was too
  // early; at that level the rate is to blame if playback began at 0, and a jump if it began at 9.
  const struct {
    std::int32_t level;
    float playedFrom;
    const char *reason, *summary;
  } cases[] = {
      {loadStatePlayable, 0, "user started playback prematurely", "netrate=[50000.000000] bytes/s = ["},
      {loadStatePlaythroughOK, 0, "insufficient netrate", "unknown=[0]; netrate-drop=[1]"},
      {loadStatePlaythroughOK, 9, "user jumped ahead", "user-premature=[0]; user-jump=[1]; "},
  };
  for (const auto& one : cases) {
    const LogRecorder recorder;
    {
      // The log lives in a block of its own, so that it is gone, and has written what it writes at
      // its end, before the recorder is searched.
      StreamingLog log;
      log.logPlay(one.level, one.playedFrom);
      log.logRate(0, 1, 50000);
      log.logPlayThrough(false);
      log.logPauseToBuffer();
    }
    EXPECT_TRUE(recorder.contains(one.reason)) << one.reason;
    EXPECT_TRUE(recorder.contains(one.summary)) << one.summary;
  }
}

TEST(StreamingLog, KeepsRatesThatDifferEnough) {
  const LogRecorder recorder;
  StreamingLog log;
  // 130000 is too close to 120000 to replace it, while 120000 is far enough from 50000. 120000 * 8
  // / 1048576 gives the 0.915527 Mbps below.
  for (const std::int64_t rate : {50000, 120000, 130000}) log.logRate(0, 0, rate);
  log.logPlayThrough(true);
  EXPECT_FALSE(recorder.contains("[50000.000000] bytes/s"));
  EXPECT_TRUE(recorder.contains("[120000.000000] bytes/s = [0.915527] Mbps"));
  EXPECT_FALSE(recorder.contains("[130000.000000] bytes/s"));
  const std::size_t lines = recorder.lines().size();
  // Saying the same again is no transition, so no line is added.
  log.logPlayThrough(true);
  EXPECT_EQ(recorder.lines().size(), lines);
}
