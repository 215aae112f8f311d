/*
 * Checks which part of a movie or track is active, which problem a movie reports, how far it has
 * loaded and what is copied with its settings. The tests of status and loading run on a media
 * handler and an importer made here, which answer with the values of a few variables. A test sets
 * those variables or the movie's own records first and then asks the movie, which has to put the
 * answers together. The handler must be registered before the track gets its media, so the fixture
 * does it first.
 */
#include "kinemo/movie_status.h"

#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/movie_properties.h"
#include "kinemo/user_data.h"
#include "movie/records.h"
#include "tests/movie/pictures.h"
#include "tests/movie/test_handler.h"

namespace {

// A start of -1 stands for no segment. The comparison and the output below let a failed check
// print both segments.
struct Segment {
  TimeValue start, duration;
  bool operator==(const Segment&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Segment& segment) {
  return out << segment.start << " for " << segment.duration;
}

Segment segmentOf(Movie movie) {
  Segment segment{};
  GetMovieActiveSegment(movie, &segment.start, &segment.duration);
  return segment;
}
Segment segmentOf(Track track) {
  Segment segment{};
  GetTrackActiveSegment(track, &segment.start, &segment.duration);
  return segment;
}

// How the media handler and the importer of a test are doing.
std::int32_t mediaStatus = 0, mediaState = 0, importerState = 0;
// The fixture sets only the media's values anew, so a test that changes this one puts it back.
OSErr importerResult = noErr;

OSErr getStatus(Word, std::int32_t* status) {
  *status = mediaStatus;
  return noErr;
}
OSErr getMediaState(Word, std::int32_t* state) {
  *state = mediaState;
  return noErr;
}
OSErr getImporterState(Word, std::int32_t* state) {
  *state = importerState;
  return importerResult;
}
OSErr initialize(Word, Media, Handle, OSType) { return noErr; }
OSErr complete(Word, const MediaMovieCompleteRecord*) { return noErr; }

constexpr ComponentOperation handlerOperations[] = {
    {MediaHandlerInitSelector, receiveCall<initialize>},
    {MediaGetMovieCompleteSelector, receiveCall<complete>},
    {MediaGetStatusSelector, receiveCall<getStatus>},
    {MediaGetLoadStateSelector, receiveCall<getMediaState>},
};
constexpr ComponentOperation importerOperations[] = {
    {MovieImportGetLoadStateSelector, receiveCall<getImporterState>},
};

class MovieStatus : public testing::Test {
 protected:
  // Each test begins with media that have no error and are completely loaded, so whatever else is
  // reported comes from the test.
  MovieStatus()
      : handler_(RegisterComponent(
            {{'mhlr', 'stat', 'test', componentIsThreadSafe, 0}, 1, "Status", handlerOperations})) {
    mediaStatus = 0;
    mediaState = loadStateComplete;
    track = movie.addTrack();
    EXPECT_NE(NewTrackMedia(track, 'stat', 600, nullptr, 0), nullptr);
  }
  ~MovieStatus() override { UnregisterComponent(handler_); }

 private:
  Component handler_;

 protected:
  TestMovie movie;
  Track track;
};

}  // namespace

TEST(ActiveSegment, LimitsTheMovieAndItsTimeBase) {
  const TestHandler handler;
  const TestMovie movie;
  movie.addMedia();
  (*movie.movie)->duration = 600;
  // Drops what the handler heard while the media was made.
  const_cast<TestHandler&>(handler).told();
  struct Case {
    Segment set, expected;
    TimeValue first, last;
    const char* told;
  };
  // The order matters, as each case starts from the segment of the one before: the same segment
  // set twice is told to the handler once. A duration is cut at the end of the movie, 600 - 100 =
  // 500, even if adding it to the start would exceed 32 bits. A negative one becomes 0, and a
  // start beyond the end moves to the end. With -1 the whole movie plays.
  const Case cases[] = {
      {{100, 50}, {100, 50}, 100, 150, "segment100-150"},
      {{100, 50}, {100, 50}, 100, 150, ""},
      {{100, 1000000}, {100, 500}, 100, 600, "segment100-600"},
      {{100, 0x7FFFFFFF}, {100, 500}, 100, 600, "segment100-600"},
      {{100, -50}, {100, 0}, 100, 100, "segment100-100"},
      {{700, 50}, {600, 0}, 600, 600, "segment600-600"},
      {{-1, 0}, {-1, -1}, 0, 600, "segment0-600"},
      {{-1, -1}, {-1, -1}, 0, 600, ""},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.set);
    SetMovieActiveSegment(movie, c.set.start, c.set.duration);
    EXPECT_EQ(segmentOf(movie), c.expected);
    EXPECT_EQ(GetTimeBaseStartTime((*movie.movie)->timeBase, 600, nullptr), c.first);
    EXPECT_EQ(GetTimeBaseStopTime((*movie.movie)->timeBase, 600, nullptr), c.last);
    EXPECT_EQ(const_cast<TestHandler&>(handler).told(), c.told);
  }

  SetMoviePreviewTime(movie, 200, 100);
  SetMoviePreviewMode(movie, true);
  EXPECT_EQ(segmentOf(movie), (Segment{200, 100}));
  SetMovieActiveSegment(movie, 0, 50);
  // The segment from 0 to 50 ends before the preview, which goes from 200 to 300, so an empty part
  // at its start is left.
  EXPECT_EQ(segmentOf(movie), (Segment{200, 0}));

  // One that reaches beyond the movie ends with it.
  SetMoviePreviewTime(movie, 500, 1000);
  // The segment is reported as it was set, and only the time base is cut to the movie's 600.
  EXPECT_EQ(segmentOf(movie), (Segment{500, 1000}));
  EXPECT_EQ(GetTimeBaseStartTime((*movie.movie)->timeBase, 600, nullptr), 500);
  EXPECT_EQ(GetTimeBaseStopTime((*movie.movie)->timeBase, 600, nullptr), 600);
}

TEST(ActiveSegment, OfATrackIsWhatItPlays) {
  const PictureMovie movie;
  Track track = movie.add({0, 0, 4, 4});
  constexpr Fixed normal = 0x10000;
  // Each edit has a duration, a place in the media, where -1 means nothing, and a rate. The track
  // plays from 20 to 50 and from 60 to 80, and is empty before, between and after.
  setEdits(track, {{20, -1, normal}, {30, 0, normal}, {10, -1, normal}, {20, 0, normal}, {20, -1, normal}});
  struct Case {
    Segment ofMovie, expected;
  };
  // Empty edits are trimmed at both ends but not within. A movie playing 30 to 55 ends in the gap,
  // so the track plays 30 to 50. One playing 30 to 80 keeps the gap, which makes 50. Where only
  // empty edits are left there is no segment.
  const Case cases[] = {
      {{-1, 0}, {20, 60}},  {{10, 20}, {20, 10}}, {{30, 25}, {30, 20}},
      {{30, 50}, {30, 50}}, {{0, 15}, {-1, 0}},   {{85, 10}, {-1, 0}},
  };
  for (const Case& c : cases) {
    SetMovieActiveSegment(movie, c.ofMovie.start, c.ofMovie.duration);
    EXPECT_EQ(segmentOf(track), c.expected) << "movie plays " << c.ofMovie;
  }
  SetMovieActiveSegment(movie, -1, 0);
  SetTrackEnabled(track, false);
  // The whole movie is active again, so only the disabling can take the segment away.
  EXPECT_EQ(segmentOf(track), (Segment{-1, 0}));
}

TEST_F(MovieStatus, IsTheFirstProblem) {
  // Begins with a track, to see that it is cleared when no track is to blame.
  Track problem = track;
  EXPECT_EQ(GetMovieStatus(movie, &problem), noErr);
  EXPECT_EQ(problem, nullptr);

  (*movie.movie)->coverage.bufferWanted = true;
  // From here on each step adds a problem and leaves the earlier ones in place, so every answer
  // shows which goes first: loading before media, media before importing, importing before the
  // buffer.
  EXPECT_EQ(GetMovieStatus(movie, &problem), memFullErr);
  (*movie.movie)->importing.error = fnfErr;
  EXPECT_EQ(GetMovieStatus(movie, &problem), fnfErr);
  EXPECT_EQ(problem, nullptr);
  mediaStatus = -36;
  EXPECT_EQ(GetMovieStatus(movie, &problem), ioErr);
  // Only a problem of the media has a track to name.
  EXPECT_EQ(problem, track);
  EXPECT_EQ(GetTrackStatus(track), ioErr);
  (*movie.movie)->loading.status = -2002;
  EXPECT_EQ(GetMovieStatus(movie, &problem), badMovieAtom);
  EXPECT_EQ(problem, nullptr);
}

TEST_F(MovieStatus, LoadStateIsThatOfTheSlowestPart) {
  (*movie.movie)->duration = 600;
  struct Case {
    const char* name;
    std::int32_t media, nope, expected, playability;
  };
  // The movie's state is the lowest one: media at 15000 hold it there, and an objection holds it
  // at 20000 although the media are done. Neither of them lowers the playability.
  const Case cases[] = {
      {"all there", 100000, 0, 100000, 100000},
      {"media still loads", 15000, 0, 15000, 100000},
      {"somebody objects", 100000, 1, 20000, 100000},
  };
  for (const Case& c : cases) {
    mediaState = c.media;
    (*movie.movie)->loading.nopeValue = c.nope;
    EXPECT_EQ(GetMovieLoadState(movie), c.expected) << c.name;
    EXPECT_EQ(KMGetMoviePlayabilityState(movie), c.playability) << c.name;
  }
}

TEST_F(MovieStatus, LoadStateAsksTheImporters) {
  const Component component = RegisterComponent(
      {{'eat ', 'test', 'test', componentIsThreadSafe, 0}, 1, "Importer", importerOperations});
  const LoadingImporter loading{OpenComponent(component), nullptr};
  // Copies the record into a new handle, which the movie then has as its list of one importer.
  QRMemPtrToHand(&loading, &(*movie.movie)->importing.loadingImporters, sizeof loading);
  importerState = 5000;
  mediaState = 7000;
  // The importer is behind the media, 5000 against 7000, and so decides.
  EXPECT_EQ(GetMovieLoadState(movie), 5000);
  for (const std::int32_t state : {99999, 100000}) {
    importerState = state;
    bool isDone = false;
    EXPECT_EQ(KMGetMoviePrivateInfo('idon', movie.movie, &isDone), noErr);
    // The media still stand at 7000, so this answer goes by the importers alone, and just short of
    // 100000 is not done.
    EXPECT_EQ(isDone, state == 100000);
  }
  importerState = 5000;
  // The importer that is passed is left out, which leaves the 7000 of the media. Leaving out the
  // media as well, two lines below, leaves nothing to wait for.
  EXPECT_EQ(PrivateGetMovieLoadState(movie, 0, loading.importer), 7000);
  EXPECT_EQ(PrivateGetMovieLoadState(movie, loadStateWithoutImporters, nullptr), 7000);
  EXPECT_EQ(PrivateGetMovieLoadState(movie, loadStateWithoutMedia, loading.importer), 100000);
  importerResult = permErr;
  // The importer's state is still 5000, but its error counts for more.
  EXPECT_EQ(GetMovieLoadState(movie), loadStateError) << "who cannot say how far it is has not finished";
  EXPECT_EQ(GetMovieStatus(movie, nullptr), permErr);
  importerResult = noErr;
  (*movie.movie)->importing.error = -1;
  EXPECT_EQ(GetMovieLoadState(movie), loadStateError);
  UnregisterComponent(component);
}

TEST_F(MovieStatus, SettingsAreCopied) {
  TestMovie to;
  SetMoviePreferredRate(movie, 0x20000);
  const Rect clip{1, 2, 3, 4};
  RgnHandle region = NewRgn();
  RectRgn(region, &clip);
  SetMovieClipRgn(movie, region);
  const Rect box{0, 0, 50, 60};
  SetMovieBox(movie, &box);
  SetUserDataItem(GetMovieUserData(movie), "item", 4, 'test', 1);

  // Twice, because the second turn finds the settings already there and must replace the user data
  // and not add to them. One item is expected below, not two.
  for (int turn = 0; turn < 2; ++turn) EXPECT_EQ(CopyMovieSettings(movie, to), noErr);
  EXPECT_EQ(GetMoviePreferredRate(to), 0x20000);
  EXPECT_TRUE(EqualRgn((*to.movie)->space.clipRgn, region));
  // Each movie has user data of its own, with the same contents.
  EXPECT_NE((*to.movie)->userData, (*movie.movie)->userData);
  EXPECT_EQ(CountUserDataType(GetMovieUserData(to), 'test'), 1);

  // A movie copied onto itself must keep its very own user data and not count as changed.
  // Disposing of the old data before copying would destroy the source.
  const UserData userData = (*movie.movie)->userData;
  const std::uint32_t changeSeed = (*movie.movie)->changeSeed;
  EXPECT_EQ(CopyMovieSettings(movie, movie), noErr);
  EXPECT_EQ((*movie.movie)->userData, userData);
  EXPECT_EQ((*movie.movie)->changeSeed, changeSeed);
  EXPECT_EQ(CopyMovieSettings(movie, nullptr), invalidMovie);
  DisposeRgn(region);
}
