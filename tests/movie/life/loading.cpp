/*
 * Checks how a span of movie, track or media time becomes load requests, how loading reports
 * progress and is stopped, and which components a movie is said to lack. In the first two tests a
 * handler notes the requests that reach it, with media start and length, and told() hands the
 * notes over and begins afresh. The later tests register or wrap components of their own instead.
 * What a test sets on the handler or the movie counts for the calls after it, so the order of the
 * steps matters.
 */
#include "kinemo/loading.h"

#include <algorithm>

#include "host/mirel/data.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/testing/clock.h"
#include "host/text.h"
#include "kinemo/calls/standard.h"
#include "movie/media.h"
#include "movie/records.h"
#include "tests/movie/edit_lists.h"
#include "tests/movie/test_handler.h"
#include "tests/movie/video.h"
#include "tests/support/around_component.h"

TEST(Loading, GoesThroughMoviesInPieces) {
  TestHandler handler;
  const TestMovie movie;
  // Movie time 0 to 600 plays the media from 60, 600 to 1200 is empty, and 1200 to 6000 plays the
  // media from 0.
  setEdits(movie.addMedia(), {{600, 60, 0x10000}, {600, -1, 0}, {4800, 0, 0x10000}});
  const Track disabled = movie.addMedia();
  setEdits(disabled, {{6000, 0, 0x10000}});
  SetTrackEnabled(disabled, false);
  handler.told();

  // The empty edit and the disabled track ask for nothing, and the last 4800 units are cut into
  // four requests of 1200. Only the first request of the call is marked as first.
  EXPECT_EQ(LoadMovieIntoRam(movie, 0, 6000, 0), noErr);
  EXPECT_EQ(handler.told(), "load60+600first load0+1200 load1200+1200 load2400+1200 load3600+1200 loaded");
  // 300 to 1300 covers the last 300 units of the first edit, from media time 60 + 300 = 360, and
  // the first 100 of the third.
  EXPECT_EQ(LoadMovieIntoRam(movie, 300, 1000, 0x8), noErr);
  EXPECT_EQ(handler.told(), "load360+300first load0+100 loaded") << "all at once";
  EXPECT_EQ(LoadMovieIntoRam(movie, 0, 0, 0), noErr);
  EXPECT_EQ(handler.told(), "loaded");
  handler.loadError = -43;
  // The failing request ends the loading, so the third edit is not asked for, yet the handler
  // still hears that the call is over.
  EXPECT_EQ(LoadMovieIntoRam(movie, 0, 6000, 0), fnfErr);
  EXPECT_EQ(GetMoviesError(), fnfErr);
  EXPECT_EQ(handler.told(), "load60+600first loaded");
}

TEST(Loading, KeepsToTheTrackAndTheMedia) {
  TestHandler handler;
  const TestMovie movie;
  const Track track = movie.addMedia();
  // At rate 2 a track unit takes two media units, so track time t lies at media time 100 + 2t.
  setEdits(track, {{600, 100, 0x20000}});
  SetMediaBoundaryTimes(GetTrackMedia(track), 1000, 0, 1000, 0, false);
  handler.told();
  // -100 to 100 is cut to 0 to 100, which is media 100+200. 500 to 1500 is cut to 500 to 600,
  // media 1100+200. The third span begins where the track ends and leaves nothing to load.
  EXPECT_EQ(LoadTrackIntoRam(track, -100, 200, 0), noErr);
  EXPECT_EQ(LoadTrackIntoRam(track, 500, 1000, 0), noErr);
  EXPECT_EQ(LoadTrackIntoRam(track, 600, 10, 0), noErr);
  EXPECT_EQ(handler.told(), "load100+200first loaded load1100+200first loaded loaded");
  // The media ends at 1000, so 500 units from 900 shrink to 100. A start behind the end is an
  // error, not an empty load.
  EXPECT_EQ(LoadMediaIntoRam(GetTrackMedia(track), 900, 500, 0), noErr);
  EXPECT_EQ(handler.told(), "load900+100first loaded");
  EXPECT_EQ(LoadMediaIntoRam(GetTrackMedia(track), 1001, 5, 0), noSampleAtTime);

  setEdits(track, {{300, 0, 0x10000}, {300, 600, 0x10000}});
  handler.loadError = -43;
  EXPECT_EQ(LoadTrackIntoRam(track, 0, 600, 0), fnfErr) << "though the second edit was loaded";
  handler.told();
  // A track without media has nothing to load, which is no error for the track or for its movie.
  DisposeTrackMedia(GetTrackMedia(track));
  EXPECT_EQ(LoadTrackIntoRam(track, 0, 600, 0), noErr);
  EXPECT_EQ(LoadMovieIntoRam(movie, 0, 600, 0), noErr);
  EXPECT_EQ(handler.told(), "close");
}

namespace {

// The procedure around the data handler captures nothing, so it reaches the clock of the running
// test through this pointer.
StoppedClock* clock_ = nullptr;
std::vector<Fixed> reports;
OSErr answerToProgress = noErr;
// Keeps the updates only, but gives the same answer to every message.
OSErr report(Movie, std::int16_t message, std::int16_t, Fixed done, Word) {
  if (message == progressUpdate) reports.push_back(done);
  return answerToProgress;
}

}  // namespace

TEST(Loading, TellsHowFarItIsAndCanBeStopped) {
  StoppedClock clock;
  clock_ = &clock;
  const TestMovie movie;
  const AroundComponent<'dhlr'> slow('hndl', [] { clock_->advance(0.2); });
  const MemoryTrack first(movie, 'gnrc', {}), second(movie, 'gnrc', {});
  for (const MemoryTrack* track : {&first, &second}) {
    const OwnedHandle description(NewHandleClear(sizeof(SampleDescription)));
    (*reinterpret_cast<SampleDescriptionHandle>(Handle{description}))->size = sizeof(SampleDescription);
    // Twenty samples of 600 units fill the 12000 that are loaded below.
    for (int i = 0; i < 20; ++i) track->add(description, std::string(100000, 'x'), 600);
  }
  SetMovieProgressProc(movie, report, 0);
  EXPECT_EQ(LoadMovieIntoRam(movie, 0, 12000, 0), noErr);
  EXPECT_GT(reports.size(), 3u);
  // Both tracks share one measure: if the second began again at 0, the order would break here.
  EXPECT_TRUE(std::ranges::is_sorted(reports));

  reports.clear();
  answerToProgress = -128;
  EXPECT_EQ(LoadMovieIntoRam(movie, 0, 12000, 0), stoppedByProgress);
  EXPECT_EQ(reports.size(), 2u) << "and one that it is over";
}

namespace {

// A media handler that lacks two components.
OSErr getProperty(Word, OSType, OSType property, std::uint32_t, MRDataRef* value, std::uint32_t*) {
  constexpr MissingComponent missing[] = {{'imdc', 'jpeg', 0, 0, 0}, {'imdc', 'abcd', 'vlmr', 0, 0}};
  if (property != 'miss') return noSuchProperty;
  *value = MRDataCreate(nullptr, missing, sizeof missing);
  return noErr;
}
constexpr ComponentOperation needyOperations[] = {{KMGetComponentPropertySelector, receiveCall<getProperty>}};

}  // namespace

TEST(Loading, TellsWhatIsMissing) {
  const TestMovie movie;
  const Component needy =
      RegisterComponent({{'mhlr', 'need', 'test', componentIsThreadSafe, 0}, 1, "Needy", needyOperations});
  Track track = movie.addTrack();
  OSErr error = 0;
  // The media is made without a type, then gets the opened component and its subtype by hand, so
  // that this handler is the one asked.
  Media media = PrivateNewTrackMedia_priv(track, 0, nullptr, 0, &error, nullptr, nullptr, 0);
  (*media)->handler = OpenComponent(needy);
  (*media)->handlerDesc.subType = 'need';

  // The caller owns the report. It stays null when nothing is missing, which the checks below rely
  // on.
  const auto missing = [&](MRDictionaryRef options) {
    Owned<MRArrayRef> report;
    EXPECT_EQ(KMGetMovieMissingComponents(movie, options, report.out()), noErr);
    return report;
  };
  const Owned<MRArrayRef> report = missing(nullptr);
  ASSERT_EQ(MRArrayGetCount(report), 1);
  const auto* entry = static_cast<MRDictionaryRef>(MRArrayGetValueAtIndex(report, 0));
  std::int32_t type = 0;
  MRNumberGetValue(static_cast<MRNumberRef>(MRDictionaryGetValue(entry, MRLiteral("MediaType"))),
                   kMRNumberSInt32, &type);
  EXPECT_EQ(type, 'need');

  // A zero on either side matches: 'else' here covers the 0 of the missing 'jpeg', and the 0 here
  // covers 'vlmr'. Both entries together leave no report, the first alone leaves one component in
  // it.
  constexpr MissingComponent ignored[] = {{'imdc', 'jpeg', 'else', 0, 0}, {'imdc', 'abcd', 0, 0, 0}};
  const auto optionsWith = [](const char* key, const void* value) {
    const Owned<MRStringRef> name(MRStringCreateWithCString(nullptr, key, encodingUTF8));
    const void* keys[] = {name};
    return Owned<MRDictionaryRef>(
        MRDictionaryCreate(nullptr, keys, &value, 1, &kMRObjectElements, &kMRObjectElements));
  };
  const Owned<MRDataRef> all(MRDataCreate(nullptr, ignored, sizeof ignored));
  const Owned<MRDataRef> one(MRDataCreate(nullptr, ignored, sizeof ignored[0]));
  EXPECT_EQ(missing(optionsWith("ComponentsToIgnore", all)), nullptr);
  const Owned<MRArrayRef> rest = missing(optionsWith("ComponentsToIgnore", one));
  entry = static_cast<MRDictionaryRef>(MRArrayGetValueAtIndex(rest, 0));
  const auto* data = static_cast<MRDataRef>(MRDictionaryGetValue(entry, MRLiteral("MissingComponents")));
  EXPECT_EQ(MRDataGetLength(data), MRIndex{sizeof(MissingComponent)});

  // A disabled track is passed over unless the options ask for all tracks.
  SetTrackEnabled(track, false);
  EXPECT_EQ(missing(nullptr), nullptr);
  EXPECT_NE(missing(optionsWith("ConsiderAllTracks", kMRBooleanTrue)), nullptr);
}
