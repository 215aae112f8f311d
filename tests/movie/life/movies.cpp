/*
 * Checks the life of a movie from its making to its disposal, and in between its selection, its
 * change counts and the search for its tracks. Movies can be made on a thread only after
 * EnterMovies; a TestMovie sees to that by itself, and the other tests enter and leave around
 * their work. GetMoviesError hands out the last error and forgets it, so it has to be asked right
 * after the call in question. What disposal does is seen from callbacks of the time base, from
 * counts of handles and instances, and from the movie handle itself.
 */
#include "movie/movie.h"

#include "foundation/movie_list.h"
#include "host/clock.h"
#include "host/matrix.h"
#include "host/memory.h"
#include "host/testing/clock.h"
#include "host/testing/memory.h"
#include "kinemo/access_keys.h"
#include "kinemo/kinemo.h"
#include "kinemo/matrices.h"
#include "kinemo/time_bases.h"
#include "kinemo/track_references.h"
#include "kinemo/work_context.h"
#include "movie/records.h"
#include "tests/movie/test_handler.h"
#include "tests/support/sound_movie.h"

TEST(Movies, BeginEmpty) {
  EXPECT_EQ(NewMovie(0), nullptr);
  EXPECT_EQ(GetMoviesError(), noMoviesOnThread);

  // Stops the time before the movie is made, so that its dates equal the one read further down.
  StoppedClock clock;
  TestMovie movie(newMovieDontAutoUpdateClock);
  ASSERT_NE(movie.movie, nullptr);
  const MovieType& record = **movie;
  EXPECT_EQ(record.tag, 'moov');
  EXPECT_EQ(GetMovieTimeScale(movie), 600);
  EXPECT_EQ(record.nextTrackID, 1);
  EXPECT_EQ(record.playMode, playsMovie);
  EXPECT_EQ(record.activeSegment.start, -1);
  // Both are 1.0 as fixed-point numbers: the rate has 16 bits behind the point, the volume 8.
  EXPECT_EQ(record.preferredRate, 0x10000);
  EXPECT_EQ(record.preferredVolume, 0x0100);
  EXPECT_EQ(record.sound.quality, 32768u);
  EXPECT_EQ(GetMatrixType(&record.matrix), 0);
  EXPECT_TRUE(record.coverage.dirty);
  // This follows from the flag given above: a movie that is not to update its clock counts as
  // having one chosen by the client.
  EXPECT_TRUE(record.clock.chosenByClient);
  EXPECT_FALSE(GetMovieActive(movie));
  EXPECT_FALSE(HasMovieChanged(movie));
  std::uint32_t now = 0;
  GetDateTime(&now);
  EXPECT_EQ(GetMovieCreationTime(movie), now);
  EXPECT_EQ(GetMovieModificationTime(movie), now);
  EXPECT_EQ(GetTimeBaseStopTime(record.timeBase, 600, nullptr), 0);

  KMUUID ofTimeBase{};
  KMTimeBaseGetProperty(record.timeBase, 'kmim', 'uuid', sizeof ofTimeBase, &ofTimeBase, nullptr);
  EXPECT_EQ(ofTimeBase, record.movieUUID);
  // Two empty numbers would be equal as well, so the comparison before is not enough.
  EXPECT_NE(ofTimeBase, KMUUID{});
}

// Films of other programs often have none, which is no hour of the first day in any time zone.
TEST(Movies, MayHaveNoDate) {
  // In this notation the zone lies one hour east of UTC. A 0 taken for a moment in time would come
  // out as 3600.
  setenv("TZ", "CET-1", 1);
  const TestMovie movie(0);
  EXPECT_NE(GetMovieCreationTime(movie), 0u);
  (*movie)->creationTime = 0;
  EXPECT_EQ(GetMovieCreationTime(movie), 0u);
  unsetenv("TZ");
}

TEST(Movies, KeepTheirTimeBase) {
  const TestMovie movie(0);
  const TimeBase base = GetMovieTimeBase(movie);
  DisposeTimeBase(base);  // which is not the client's
  // Had the call before disposed of the base, it could not give back the flags set here.
  SetTimeBaseFlags(base, timeBaseLoops);
  EXPECT_EQ(GetTimeBaseFlags(base), timeBaseLoops);
}

TEST(Movies, AreMadeWithOptions) {
  EnterMovies();
  MovieCreationOptions options;
  KMWorkContextCreate(nullptr, &options.workContext);
  options.audioRateFixed = true;
  Movie movie = PrivateNewMovie_priv(nullptr, 0, 1000, &options);
  ASSERT_NE(movie, nullptr);
  EXPECT_EQ((*movie)->timeScale, 1000);
  EXPECT_TRUE((*movie)->sound.rateFixed);
  KMUUID uuid{};
  // The movie passes its own number on to the context, so that the two can be matched.
  KMWorkContextGetProperty(options.workContext, 'kmim', 'uuid', sizeof uuid, &uuid, nullptr);
  EXPECT_EQ(uuid, (*movie)->movieUUID);
  // The client lets go of the context before the movie ends, and disposal has to bear that.
  KMWorkContextRelease(options.workContext);
  DisposeMovie(movie);
  ExitMovies();
}

// Memory is refused at each step of making a movie with tracks and media in turn.
TEST(Movies, LeaveNothingBehind) {
  TestHandler handler;
  EnterMovies();
  // A refused track or media does not end the making, so movies that are only half complete are
  // disposed of too.
  const auto make = [] {
    Movie movie = NewMovie(newMovieActive);
    for (int i = 0; movie && i < 2; ++i) {
      Track track = NewMovieTrack(movie, 0, 0, 0);
      if (track) NewTrackMedia(track, 'test', 600, nullptr, 0);
      if (track) AddTrackReference(track, track, 'test', nullptr);
    }
    return movie;
  };
  DisposeMovie(make());  // what is made once for all movies
  const std::ptrdiff_t handles = HandlesInUse();
  int failures = 0;
  // Round n refuses request n. The loop ends with the first round that makes fewer requests than
  // that.
  for (bool failed = true; failed; ++failures) {
    MemoryFailure failure(failures + 1);
    Movie movie = make();
    failed = failure.happened();
    // A refusal further on may leave a movie that lacks a track or a media. Only where there is no
    // movie must the error say that memory was short.
    EXPECT_TRUE(movie || GetMoviesError() == memFullErr);
    DisposeMovie(movie);
    EXPECT_EQ(HandlesInUse(), handles) << "after request " << failures;
    EXPECT_EQ(CountComponentInstances(handler.component), 0);
    EXPECT_EQ(GetNumMoviesInGlobals_priv(), 0);
  }
  // Notices a loop that ended at once because no request was ever refused.
  EXPECT_GT(failures, 10);
  ExitMovies();
}

// The movie is whole until they have been told: it can be played and saved.
TEST(Movies, AreThereForWhoeverHearsOfTheirEnd) {
  EnterMovies();
  const Movie movie = NewMovie(newMovieActive);
  addSoundTrack(movie, 8000, 1, 8000, tone(440, 8000));
  // Both errors begin as paramErr, so that a callback that never came is not taken for success.
  struct Heard {
    Movie movie;
    OSErr described = paramErr, saved = paramErr;
    std::int32_t tracks = 0;
  } heard{movie};
  OwnedHandle name;
  QRMemPtrToHand("Trip", name.out(), 4);
  ASSERT_EQ(AddUserDataText(GetMovieUserData(movie), name, "\251nam"_code, 1, 0), noErr);
  // It captures nothing and so can be passed as a plain procedure; all it needs comes through
  // refCon.
  constexpr auto hear = [](KMCallBack, Word refCon) {
    auto& told = *refCon.to<Heard*>();
    const OwnedHandle found(NewHandle(0));
    told.described = GetUserDataText(GetMovieUserData(told.movie), found, "\251nam"_code, 1, 0);
    const OwnedHandle stored(NewHandle(0));
    told.saved = PutMovieIntoHandle(told.movie, stored);
    told.tracks = GetMovieTrackCount(told.movie);
    // Starting the movie in the midst of its disposal must not hinder the rest of DisposeMovie.
    StartMovie(told.movie);
  };
  CallMeWhen(NewCallBack(GetMovieTimeBase(movie), callBackAtDisposal | callBackAtOnce), hear, &heard, 0, 0,
             0);
  DisposeMovie(movie);
  EXPECT_EQ(heard.described, noErr);
  EXPECT_EQ(heard.saved, noErr);
  EXPECT_EQ(heard.tracks, 1);
  ExitMovies();
}

// Disposed of in a procedure, the movie stays until the call around it returns. The client frees before that what his
// procedures use.
TEST(Movies, CallNobodyAfterTheirEndInAProcedure) {
  EnterMovies();
  // callsAtEnd begins at -1, which no count can be, so a rate callback that never ran is noticed.
  struct Program {
    Movie movie = NewMovie(0);
    int calls = 0, callsAtEnd = -1;
  } program;
  const TimeBase base = GetMovieTimeBase(program.movie);
  // Counts the end of the movie and asks for another call with the same callback. That one would
  // reach the client when the movie is already gone, so it must never come.
  CallMeWhen(
      NewCallBack(base, callBackAtDisposal | callBackAtOnce),
      [](KMCallBack callBack, Word refCon) {
        ++refCon.to<Program*>()->calls;
        CallMeWhen(
            callBack, [](KMCallBack, Word again) { ++again.to<Program*>()->calls; }, refCon, 0, 0, 0);
      },
      &program, 0, 0, 0);
  // Runs inside SetMovieRate and disposes of the movie there. It notes the count as soon as
  // DisposeMovie returns, which is the moment from which the client may free his data.
  CallMeWhen(
      NewCallBack(base, callBackAtRateChange | callBackAtOnce),
      [](KMCallBack, Word refCon) {
        auto& own = *refCon.to<Program*>();
        DisposeMovie(own.movie);
        own.callsAtEnd = own.calls;
      },
      &program, 0, 0, 0);
  SetMovieRate(program.movie, 0x10000);
  EXPECT_FALSE(isMovie(program.movie));
  // The disposal callback ran before DisposeMovie returned. The same count after SetMovieRate
  // shows that nobody was called when the movie really went.
  EXPECT_EQ(program.callsAtEnd, 1);
  EXPECT_EQ(program.calls, 1);
  ExitMovies();
}

TEST(Movies, AreOnlyDisposedOfByTheirOwner) {
  EnterMovies();
  Movie movie = NewMovie(0);
  // Outside the list of this thread the movie does not belong to the caller, so DisposeMovie
  // leaves it whole until it is added again.
  RemoveMovieFromGlobals_priv(movie);
  DisposeMovie(movie);
  ASSERT_NE(*movie, nullptr);
  EXPECT_EQ(AddMovieToGlobals_priv(movie), noErr);
  DisposeMovie(movie);
  // The handle can still be read and now points to nothing. Disposing of it again does no more,
  // and other calls answer 0 with invalidMovie, just as they do for null.
  EXPECT_EQ(*movie, nullptr);
  DisposeMovie(movie);
  EXPECT_EQ(GetMovieDuration(movie), 0);
  EXPECT_EQ(GetMoviesError(), invalidMovie);
  EXPECT_EQ(GetMovieDuration(nullptr), 0);
  EXPECT_EQ(GetMoviesError(), invalidMovie);
  ExitMovies();
}

TEST(Movies, KeepTheirSelectionInside) {
  TestMovie movie;
  (*movie)->duration = 50;
  TimeValue time = 0, duration = 0;
  // 10 + 100 goes beyond the end at 50, so the duration is cut to 40. A start behind the end or a
  // negative duration is refused instead, and the old selection stays.
  SetMovieSelection(movie, 10, 100);
  GetMovieSelection(movie, &time, &duration);
  EXPECT_EQ(time, 10);
  EXPECT_EQ(duration, 40);
  SetMovieSelection(movie, 51, 0);
  EXPECT_EQ(GetMoviesError(), noSampleAtTime);
  SetMovieSelection(movie, 0, -1);
  EXPECT_EQ(GetMoviesError(), badDuration);
  GetMovieSelection(movie, &time, nullptr);
  EXPECT_EQ(time, 10);
}

TEST(Movies, CountTheirChanges) {
  TestHandler handler;
  TestMovie movie;
  Track track = movie.addMedia();
  Media media = GetTrackMedia(track);
  BumpMediaSeed(media);
  EXPECT_TRUE(HasMovieChanged(movie));
  // Remembered from before the clearing, which sets both counts back to 0.
  const std::uint32_t ofTrack = GetTrackSeed(track), ofMedia = GetMediaSeed(media);
  ClearMovieChanged(movie);
  EXPECT_FALSE(HasMovieChanged(movie));
  EXPECT_EQ(GetTrackSeed(track), 0u);
  EXPECT_EQ(GetMediaSeed(media), 0u);

  // The second call sets what is there already and does not count. The first takes the number
  // beyond the one from before the clearing, although it read 0 in between.
  SetMediaLanguage(media, 11);
  SetMediaLanguage(media, 11);
  EXPECT_GT(GetMediaSeed(media), ofMedia) << "whoever remembers a number notices what came after saving";
  const std::uint32_t changed = GetTrackSeed(track);
  EXPECT_GT(changed, ofTrack);
  SetTrackUsage(track, GetTrackUsage(track));
  // Only one change has reached the movie since the clearing: repeating the language or the usage
  // adds nothing.
  EXPECT_EQ(GetMovieSeed(movie), 1u);
  SetTrackUsage(track, trackInMovie);
  EXPECT_EQ(GetTrackSeed(track), changed + 1);

  (*movie)->seedsFrozen = 1;
  // While the counts are frozen, changes to tracks and media do not reach the movie. It stays at
  // 2, one for the language and one for the usage.
  SetTrackEnabled(track, false);
  SetMediaQuality(media, 3);
  EXPECT_EQ(GetMovieSeed(movie), 2u);
  SetMoviePosterTime(movie, 20);  // counts all the same
  EXPECT_EQ(GetMovieSeed(movie), 3u);
}

TEST(Movies, FindTheirTracks) {
  TestHandler handler;
  TestMovie movie;
  Track first = movie.addMedia(), second = movie.addMedia(), third = movie.addMedia();
  SetTrackEnabled(first, false);
  SetTrackUsage(second, trackInPreview);

  // The plain searches by index and by ID pass over no track, whether disabled or meant for the
  // preview. Each has its own error when nothing is there.
  EXPECT_EQ(GetMovieIndTrack(movie, 3), third);
  EXPECT_EQ(GetMovieIndTrack(movie, 4), nullptr);
  EXPECT_EQ(GetMoviesError(), noTrackAtIndex);
  EXPECT_EQ(GetMovieTrack(movie, 2), second);
  EXPECT_EQ(GetMovieTrack(movie, 4), nullptr);
  EXPECT_EQ(GetMoviesError(), noTrackWithID);

  // The index counts the tracks that match, not those of the movie: the second 'test' is the third
  // track, as the one between is for the preview only. Finding nothing is no error. paramErr is
  // for both kinds of match at once, for index 0 and for type 0.
  struct {
    std::int32_t index;
    OSType type;
    std::int32_t flags;
    Track expected;
    OSErr error;
  } const cases[] = {
      {1, 'test', matchesMediaType, first, noErr},
      {2, 'test', matchesMediaType, third, noErr},
      {1, 'test', matchesMediaType | onlyEnabledTracks, third, noErr},
      {2, 'test', matchesMediaType | onlyEnabledTracks, nullptr, noErr},
      {1, 'vide', matchesMediaType, nullptr, noErr},
      {2, 'tsty', matchesMediaCharacteristic, third, noErr},
      {1, 'test', matchesMediaCharacteristic, nullptr, noErr},
      {1, 'test', onlyEnabledTracks, nullptr, noErr},
      {1, 'test', matchesMediaType | matchesMediaCharacteristic, nullptr, paramErr},
      {0, 'test', matchesMediaType, nullptr, paramErr},
      {1, 0, matchesMediaType, nullptr, paramErr},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(GetMovieIndTrackType(movie, c.index, c.type, c.flags), c.expected) << c.index << ' ' << c.flags;
    EXPECT_EQ(GetMoviesError(), c.error);
  }
  // Now the preview track counts as well and comes second, behind the disabled one.
  SetMoviePreviewMode(movie, true);
  EXPECT_EQ(GetMovieIndTrackType(movie, 2, 'test', matchesMediaType), second);
}

TEST(Movies, TakeTheirAC3DeviceFromADebugKey) {
  setenv("KinemoSafety", "KEY", 1);
  // A Pascal string whose first byte is its length, 0x17 or 23. The literal is split because the
  // hex escape would otherwise take in the "AC3" that follows.
  const auto* name = reinterpret_cast<ConstStr255Param>(
      "\x17"
      "AC3PlayThroughDeviceUID");
  // "N" alone turns the preference off, while "Nullify" is taken for a device, so the key has to
  // be compared as a whole.
  struct {
    const char *key, *message;
  } const cases[] = {
      {"N", "turning off play-through preference"},
      {"default", "using default device\nAC3PlayThroughDeviceUID Media Key: error encountered"},
      {"Nullify", "using device Nullify\nAC3PlayThroughDeviceUID Media Key: error encountered"}};
  for (const auto& c : cases) {
    OwnedHandle key;
    QRMemPtrToHand(c.key, key.out(), static_cast<Size>(std::strlen(c.key)));
    // The key is registered for the whole system and so outlasts ExitMovies, which has to come
    // before the library can be entered afresh.
    EnterMovies();
    ASSERT_EQ(KMRegisterAccessKey(name, accessKeyIsSystemWide, key), noErr);
    ExitMovies();
    EnterMovies();  // this is when debug keys are read
    testing::internal::CaptureStdout();
    DisposeMovie(NewMovie(0));
    // Only the first line gets its prefix here; a second line in the table carries its own.
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              std::string("AC3PlayThroughDeviceUID Media Key: ") + c.message + "\n");
    KMUnregisterAccessKey(name, accessKeyIsSystemWide, key);
    ExitMovies();
  }
}
