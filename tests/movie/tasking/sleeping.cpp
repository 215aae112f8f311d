// A program may sleep for as long as the library says.
#include <algorithm>

#include "foundation/movie_list.h"
#include "host/clock.h"
#include "host/fixed.h"
#include "host/testing/clock.h"
#include "kinemo/calls/media_handler.h"
#include "movie/next_task.h"
#include "tests/movie/video.h"

namespace {

constexpr Rect left{0, 0, 10, 10}, right{0, 10, 10, 20};

// The left half shows two columns, red and blue, for 300 units and then green; the right half is
// blue throughout. The white track lies before the left half but starts disabled, so switching it
// on changes what is seen.
struct Film {
  Film() : back(movie, 'vide', left, 1), front(movie, 'vide', right), subtitles(movie, 'vide', left, -1) {
    back.add({red, blue}, 300);
    back.add({green}, 300);
    front.add({blue}, 600);
    subtitles.add({white}, 600);
    SetTrackEnabled(subtitles, false);
  }
  ~Film() { DisposeMovie(movie); }
  Film(const Film&) = delete;
  Film& operator=(const Film&) = delete;

  // Declared before the tracks, which are made in it.
  const Movie movie = NewMovie(newMovieActive);
  const MemoryTrack back, front, subtitles;
};

TimeValue timeToSleep() {
  TimeValue milliseconds = 0;
  EXPECT_EQ(KMGetTimeUntilNextTask(&milliseconds, 1000), noErr);
  return milliseconds;
}

// The changes are made one after another to the same film, so their order matters: "no clip"
// undoes "clip", "track off" needs "track on", and nothing after "track gone" may use the front
// track. "active" brings back what "not active" took away.
const struct {
  const char* name;
  void (*make)(const Film& film);
} changes[] = {
    {"matrix",
     [](const Film& film) {
       MatrixRecord matrix = identityMatrix;
       TranslateMatrix(&matrix, 10 << 16, 0);
       SetMovieMatrix(film.movie, &matrix);
     }},
    {"box",
     [](const Film& film) {
       const Rect box{0, 0, 20, 40};
       SetMovieBox(film.movie, &box);
     }},
    {"layer", [](const Film& film) { SetTrackLayer(film.front, 5); }},
    {"track matrix",
     [](const Film& film) {
       const MatrixRecord matrix = identityMatrix;
       SetTrackMatrix(film.front, &matrix);
     }},
    {"clip",
     [](const Film& film) {
       const RgnHandle clip = NewRgn();
       SetRectRgn(clip, 0, 0, 5, 5);
       SetMovieClipRgn(film.movie, clip);
       DisposeRgn(clip);
     }},
    {"no clip", [](const Film& film) { SetMovieClipRgn(film.movie, nullptr); }},
    {"time", [](const Film& film) { SetMovieTimeValue(film.movie, 400); }},
    {"track on", [](const Film& film) { SetTrackEnabled(film.subtitles, true); }},
    {"track off", [](const Film& film) { SetTrackEnabled(film.subtitles, false); }},
    {"edit", [](const Film& film) { DeleteTrackSegment(film.back, 0, 100); }},
    {"graphics mode",
     [](const Film& film) {
       MediaSetGraphicsMode(GetMediaHandler(film.front.media), transparentMode, &blue);
     }},
    {"track gone", [](const Film& film) { DisposeMovieTrack(film.front); }},
    {"not active", [](const Film& film) { SetMovieActive(film.movie, false); }},
    {"active", [](const Film& film) { SetMovieActive(film.movie, true); }},
};

}  // namespace

TEST(Sleeping, MissesNothingThatAStandingFilmShows) {
  const StoppedClock clock;
  ASSERT_EQ(EnterMovies(), noErr);
  {
    const Rect place{50, 50, 90, 110};
    WindowRef window = nullptr;
    CreateNewWindow(documentWindow, 0, &place, &window);
    ShowWindow(window);
    const CGrafPtr port = GetWindowPort(window);
    SetGWorld(port, nullptr);
    const Film film;
    SetMovieGWorld(film.movie, port, nullptr);
    // Serves all movies until the library says that nothing is due. If that has not come by the
    // sixth pass, a program that relies on the answer would never sleep, and the test fails.
    const auto sleep = [&](const char* after) {
      constexpr int most = 5;
      for (int turns = 0; timeToSleep() == 0; ++turns) {
        MoviesTask(nullptr, 0);
        if (turns == most) {
          ADD_FAILURE() << "there is always something to do after " << after;
          return;
        }
      }
    };
    sleep("the beginning");
    // Something must have been drawn, or the comparisons below would hold for an empty window.
    EXPECT_NE(screen(port, 20, 10).find('r'), std::string::npos);
    for (const auto& change : changes) {
      change.make(film);
      sleep(change.name);
      // Once the library allows sleep, three more passes may not alter a pixel. If they did, a
      // program that slept would have missed a change.
      const std::string shown = screen(port, 60, 40);
      for (int i = 0; i < 3; ++i) MoviesTask(nullptr, 0);
      EXPECT_EQ(shown, screen(port, 60, 40)) << change.name;
    }
    // The block ends the film before the library is left.
    StartMovie(film.movie);
    sleep("the start");
    EXPECT_LT(timeToSleep(), 1000) << "it plays";
    DisposeWindow(window);
  }
  ExitMovies();
}

// The timer of films in views serves none that stands elsewhere. It must not come all the time for that, and has to hear
// of what happens next.
TEST(Sleeping, IsNotDisturbedByAFilmThatOnlyItsProgramServes) {
  const StoppedClock clock;
  ASSERT_EQ(EnterMovies(), noErr);
  {
    const Film film;
    for (const auto& change : changes) {
      change.make(film);
      // Right after "not active" there is nothing to draw. The next change wakes the film again.
      if (!GetMovieActive(film.movie)) continue;
      EXPECT_EQ(timeToSleep(), 0) << change.name;
      // A pass of the timer. It does not draw this film, so it must not say that it is needed
      // again at once, while the answer for the program has to remain 0.
      frequentlyTaskMovies(nullptr, nullptr);
      TimeValue wait = 0;
      EXPECT_EQ(timeUntilTimerIsNeeded(&wait, 1000), noErr);
      EXPECT_GT(wait, 0) << change.name;
      EXPECT_EQ(timeToSleep(), 0) << change.name << ": the program still has to draw it";
      MoviesTask(nullptr, 0);  // as its program does
      while (timeToSleep() == 0) MoviesTask(nullptr, 0);
    }
    StartMovie(film.movie);
    EXPECT_EQ(timeToSleep(), 0);
    // The timer's passes alone must bring the answer down from "never" to the next change of the
    // playing film, and it must stay below a second.
    for (int i = 0; i < 5; ++i) frequentlyTaskMovies(nullptr, nullptr);
    EXPECT_LT(timeToSleep(), 1000) << "it plays";
  }
  ExitMovies();
}

TEST(Sleeping, EndsWhereAPartEndsWithinALongPicture) {
  // The part that plays goes from 100 to 250, within the first picture, which lasts until 300. No
  // change of picture would wake the program there, so the end of the part itself must count.
  StoppedClock clock;
  ASSERT_EQ(EnterMovies(), noErr);
  const struct {
    TimeValue from;
    Fixed rate;
    // From 150 to 250 are 100 units of 600, or 167 milliseconds. Backward from 240 to 100 are 140
    // units, or 234, and at half speed the first way takes 334.
    TimeValue end, milliseconds;
  } ways[] = {{150, fixedOne, 250, 167}, {240, -fixedOne, 100, 234}, {150, fixedOne / 2, 250, 334}};
  for (const auto& way : ways) {
    const Film film;
    SetMovieActiveSegment(film.movie, 100, 150);
    SetMovieTimeValue(film.movie, way.from);
    SetMovieRate(film.movie, way.rate);
    constexpr int most = 10;
    TimeValue slept = 0;
    for (int turns = 0; !IsMovieDone(film.movie) && turns < most; ++turns) {
      MoviesTask(nullptr, 0);
      constexpr TimeValue aMinute = 60000;
      // At least a millisecond, so that the stopped clock moves on, and at most a minute, so that
      // an answer of "never" shows up as a wrong sum and does not overflow it.
      const TimeValue wait = std::clamp(timeToSleep(), 1, aMinute);
      clock.advance(wait / 1000.0);
      slept += wait;
    }
    EXPECT_EQ(GetMovieTime(film.movie, nullptr), way.end) << way.rate;
    // The turns add up to the whole way. The tolerance covers a millisecond of rounding for each
    // of up to ten turns.
    EXPECT_NEAR(slept, way.milliseconds, 10) << way.rate;
  }
  ExitMovies();
}
