// Movies of which not all data is there. A data handler of the test's own says how much is.
#include "kinemo/arriving_movies.h"

#include "host/clock.h"
#include "host/system.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/movie_status.h"
#include "tests/moviefile/stored_movie.h"

namespace {

constexpr std::int64_t wholeSize = 1000;
struct Arrival {
  std::int64_t available = 0;
  std::int32_t rate = 0;
  std::uint32_t info = 0;
  // Properties of the class 'dhlr'; below 0: not known.
  std::int64_t buffered = -1, missing = -1;
  std::int32_t state = -1;
};
Arrival arrival;

ComponentResult canUse(Word, Word, std::uint32_t* can) {
  *can = dataRefCanRead;
  return noErr;
}
ComponentResult accept(Word, Word) { return noErr; }
ComponentResult open(Word) { return noErr; }
ComponentResult compare(Word, Word, bool* isEqual) {
  *isEqual = true;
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

// Ten seconds, of which each needs 100 bytes more.
class ArrivingMovies : public testing::Test {
 protected:
  ArrivingMovies()
      : handler_(RegisterComponent(
            {{'dhlr', 'arrv', 'test', componentIsThreadSafe, 0}, 1, "Arriving", operations, {}})) {
    EnterMovies();
    arrival = {};
    movie = NewMovie(0);
    track = NewMovieTrack(movie, 16 << 16, 16 << 16, 0);
    const OwnedHandle dataRef(QRMemNewHandleClear(4));
    Media media = NewTrackMedia(track, 'vide', 600, dataRef, 'arrv');
    const OwnedHandle description(QRMemNewHandleClear(sizeof(ImageDescription)));
    reinterpret_cast<ImageDescription*>(*Handle{description})->size = sizeof(ImageDescription);
    for (std::int32_t i = 0; i < 10; ++i) {
      EXPECT_EQ(AddMediaSampleReference(media, i * 100, 100, 600,
                                        reinterpret_cast<SampleDescriptionHandle>(Handle{description}), 1, 0,
                                        nullptr),
                noErr);
    }
    EXPECT_EQ(InsertMediaIntoTrack(track, 0, 0, 6000, 0x10000), noErr);
  }
  ~ArrivingMovies() override {
    DisposeMovie(movie);
    ExitMovies();
    UnregisterComponent(handler_);
  }
  std::int32_t status(OSType property) const {
    KMMovieStatus status = nullptr;
    EXPECT_EQ(KMGetMovieProperty(movie, 'moov', 'stat', sizeof status, &status, nullptr), noErr);
    std::int32_t value = -1;
    EXPECT_EQ(KMMovieStatusGetProperty(status, 'moov', property, sizeof value, &value, nullptr), noErr);
    MRRelease(status);
    return value;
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
  for (const auto& [available, time] : {std::pair{0, 0}, {99, 0}, {100, 600}, {350, 1800}, {999, 5400}}) {
    arrival.available = available;
    EXPECT_EQ(GetMaxLoadedTimeInMovie(movie, &loaded), noErr);
    EXPECT_EQ(loaded, time) << available;
  }
  EXPECT_EQ(KMMovieNeedsTimeTable(movie, &needs), noErr);
  EXPECT_TRUE(needs);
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

TEST_F(ArrivingMovies, OnlyNeedTheTracksThatCount) {
  SetTrackEnabled(track, false);
  bool needs = true;
  EXPECT_EQ(KMMovieNeedsTimeTable(movie, &needs), noErr);
  EXPECT_FALSE(needs);
  EXPECT_EQ(SetMovieUseTrackForTimeTableCallBack(movie, useAllTracksForTimeTable, 0), noErr);
  SetTrackEnabled(track, true);
  SetTrackEnabled(track, false);
  EXPECT_EQ(KMMovieNeedsTimeTable(movie, &needs), noErr);
  EXPECT_TRUE(needs);
}

TEST_F(ArrivingMovies, PlayThroughWhenTheRestComesInTime) {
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

TEST_F(ArrivingMovies, TellTheSystemsLogHowTheyDo) {
  const LogRecorder log;
  arrival.available = 400;
  arrival.rate = 1000;
  bool playsThrough = false;
  KMCanMoviePlayThrough(movie, nullptr, &playsThrough);
  EXPECT_TRUE(playsThrough);
  EXPECT_TRUE(log.contains("duration=[10.000000] s; cached=[400/1000] bytes"));
  EXPECT_TRUE(log.contains("Playthrough OK transition: [0->1]"));
  EXPECT_EQ(KMStreamingQOSLogPlay(movie, loadStatePlayable, 0, 0, 0), noErr);
  EXPECT_EQ(KMStreamingQOSLogPauseToBuffer(movie), noErr);
  EXPECT_TRUE(log.contains("because user started playback prematurely"));
  EXPECT_EQ(KMStreamingQOSLogPlay(nullptr, 0, 0, 0, 0), paramErr);
}
