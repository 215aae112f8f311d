#include "host/testing/clock.h"
#include "host/testing/memory.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/track.h"
#include "tests/editing/film.h"

TEST(EditStates, UndoWhatWasDoneToATrack) {
  Film film("rgb");
  Track track = GetMovieIndTrack(film, 1), other = film.addTrack("k");
  const TrackEditState state = NewTrackEditState(track);
  DeleteTrackSegment(track, 0, 20);
  ScaleTrackSegment(track, 0, 10, 50);
  EXPECT_EQ(UseTrackEditState(other, state), otherEditState);
  EXPECT_EQ(UseTrackEditState(track, state), noErr);
  DisposeMovieTrack(other);
  EXPECT_EQ(film.plays(), "rgb");
  DisposeMovieTrack(track);
  EXPECT_EQ(UseTrackEditState(track, state), staleEditState);
  EXPECT_EQ(DisposeTrackEditState(state), noErr);
  EXPECT_EQ(DisposeTrackEditState(state), noSuchEditState);
  EXPECT_EQ(UseTrackEditState(nullptr, state), invalidTrack);
}

TEST(EditStates, OfAMovieBringTracksBack) {
  Film film("rgb");
  Track first = GetMovieIndTrack(film, 1);
  SetMovieSelection(film, 10, 10);
  const MovieEditState before = NewMovieEditState(film);
  Track second = film.addTrack("kkkk", -1);
  SetTrackEnabled(first, false);
  SetMovieSelection(film, 0, 0);
  const MovieEditState after = NewMovieEditState(film);
  DisposeMovieTrack(first);
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(UseMovieEditState(film, before), noErr);
    ASSERT_EQ(GetMovieTrackCount(film), 1);
    EXPECT_EQ(GetMovieIndTrack(film, 1), first);
    EXPECT_EQ(film.plays(), "rgb");
    TimeValue time = 0, duration = 0;
    GetMovieSelection(film, &time, &duration);
    EXPECT_EQ(time, 10);
    ASSERT_EQ(UseMovieEditState(film, after), noErr);
    EXPECT_EQ(GetMovieIndTrack(film, 2), second);
    EXPECT_FALSE(GetTrackEnabled(first));
    EXPECT_EQ(film.plays(), "kkkk");
  }
  EXPECT_EQ(DisposeMovieEditState(after), noErr);
  ASSERT_EQ(UseMovieEditState(film, before), noErr);
  EXPECT_EQ(*second, nullptr) << "nobody needs it any more";
  const Film other("r");
  EXPECT_EQ(UseMovieEditState(other, before), otherEditState);
  EXPECT_EQ(DisposeMovieEditState(before), noErr);
}

TEST(EditStates, ChangeAllTracksOrNoneWhenMemoryIsShort) {
  Film film("rgb");
  const Track first = GetMovieIndTrack(film, 1), second = film.addTrack("kkk");
  SetTrackAlternate(first, second);
  const MovieEditState state = NewMovieEditState(film);
  const auto edits = [&] {
    return editsOf(first) + '/' + editsOf(second) + '/' + std::to_string(GetMovieTrackCount(film));
  };
  const std::string before = edits();
  bool happened = true;
  for (int n = 1; happened; ++n) {
    ASSERT_EQ(DeleteMovieSegment(film, 10, 10), noErr);
    SetTrackAlternate(NewMovieTrack(film, 0, 0, 0), first);
    const std::string cut = edits();
    OSErr error = noErr;
    {
      const MemoryFailure failure(n);
      error = UseMovieEditState(film, state);
      happened = failure.happened();
    }
    EXPECT_EQ(edits(), error == noErr ? before : cut) << "request " << n;
    ASSERT_EQ(UseMovieEditState(film, state), noErr);
  }
  EXPECT_EQ(DisposeMovieEditState(state), noErr);
}

TEST(EditStates, BringTheFilmBackToItsTimeAndLanguage) {
  StoppedClock clock;
  const Film film("rgbrgb");
  SetMovieLanguage(film, 3);
  SetMovieRate(film, 0x10000);
  clock.advance(0.05);
  const MovieEditState state = NewMovieEditState(film);
  SetMovieRate(film, 0);
  DeleteMovieSegment(film, 0, 50);
  SetMovieLanguage(film, 5);
  ASSERT_EQ(UseMovieEditState(film, state), noErr);
  EXPECT_EQ(GetMovieTime(film, nullptr), 30);
  EXPECT_EQ((*film)->alternates.languageRegion, 3);
  DisposeMovieEditState(state);
}

TEST(EditStates, FollowTheTimeScale) {
  Film film("rgb");
  Track track = GetMovieIndTrack(film, 1);
  SetMovieSelection(film, 10, 20);
  const TrackEditState ofTrack = NewTrackEditState(track);
  const MovieEditState ofMovie = NewMovieEditState(film);
  SetMovieTimeScale(film, 1200);
  DeleteTrackSegment(track, 0, 40);
  ASSERT_EQ(UseTrackEditState(track, ofTrack), noErr);
  EXPECT_EQ(editsOf(track), "60@0");
  DeleteTrackSegment(track, 0, 40);
  ASSERT_EQ(UseMovieEditState(film, ofMovie), noErr);
  EXPECT_EQ(editsOf(track), "60@0");
  EXPECT_EQ((*film)->selectionDuration, 40);
  DisposeTrackEditState(ofTrack);
  DisposeMovieEditState(ofMovie);
}

TEST(EditStates, FollowTheTimeScaleOfTheMedia) {
  Film film("rgb");
  Track track = GetMovieIndTrack(film, 1);
  const TrackEditState ofTrack = NewTrackEditState(track);
  const MovieEditState ofMovie = NewMovieEditState(film);
  ASSERT_EQ(SetMediaTimeScale(GetTrackMedia(track), 300), noErr);
  ASSERT_EQ(UseMovieEditState(film, ofMovie), noErr);
  EXPECT_EQ(film.plays(), "rgb");
  ASSERT_EQ(UseTrackEditState(track, ofTrack), noErr);
  EXPECT_EQ(film.plays(), "rgb");
}

// Where the movie draws may have changed while a track was away, and its time scale too.
TEST(EditStates, LetTracksCatchUp) {
  const PictureMovie movie;
  SetMovieActive(movie, true);
  const Rect whole{0, 0, 4, 4};
  movie.add(whole);
  Track there = movie.add(whole, 0, -1), removed = movie.add(whole, 0, -2);
  MoviesTask(movie, 0);
  EXPECT_EQ(movie.scene(removed).port, movie.scene(there).port);
  const MovieEditState state = NewMovieEditState(movie);
  DisposeMovieTrack(removed);
  const Rect larger{0, 0, 8, 8};
  SetMovieBox(movie, &larger);
  MoviesTask(movie, 0);
  ASSERT_EQ(UseMovieEditState(movie, state), noErr);
  MoviesTask(movie, 0);
  EXPECT_EQ(movie.scene(removed).port, movie.scene(there).port);
  DisposeMovieEditState(state);
}

TEST(EditStates, DoNotKeepTracksOfAMovieThatIsGone) {
  { const Film first("r"); }  // the library keeps some handles of its own
  const std::ptrdiff_t handles = HandlesInUse();
  MovieEditState state = nullptr;
  {
    Film film("rgb");
    film.addTrack("k");
    state = NewMovieEditState(film);
    DisposeMovieTrack(GetMovieIndTrack(film, 2));
  }
  EXPECT_EQ(HandlesInUse(), handles);
  // Whoever hears of the error may go on with other states.
  SetMoviesErrorProc([](OSErr, Word) { UseMovieEditState(nullptr, NewMovieEditState(NewMovie(0))); },
                     nullptr);
  EXPECT_EQ(DisposeMovieEditState(state), staleEditState);
  SetMoviesErrorProc(nullptr, nullptr);
}
