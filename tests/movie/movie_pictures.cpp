/*
 * Checks what a movie marks for drawing again, whom it asks whether it would draw, and what
 * pictures it gives of itself, of one track and of its poster. Most tests of pictures use the same
 * small film, draw the picture into the movie's own port and read the pixels back as letters. As a
 * capture may have to change the movie for a moment, its state is taken before and compared
 * afterwards. Changes made by a test itself must therefore be cleared before the state is taken.
 */
#include "kinemo/movie_pictures.h"

#include "host/grevel/owned_rgn.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "host/grevel/worlds.h"
#include "host/testing/clock.h"
#include "kinemo/alpha_modes.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/editing.h"
#include "kinemo/movie_status.h"
#include "movie/records.h"
#include "tests/movie/video.h"
#include "tests/support/described_image.h"

namespace {

OwnedRgn region(const Rect& rect) {
  OwnedRgn made(NewRgn());
  RectRgn(made.get(), &rect);
  return made;
}

// What the movie or track is told in a call, beside the letters of its tracks.
struct Asked {
  explicit Asked(const PictureMovie& movie, std::initializer_list<Track> tracks) {
    // The first drawing is over before the logs are connected, so that only later calls are told.
    MoviesTask(movie, 0);
    // The scene keeps a pointer to told, so this object must stay in its place as long as the
    // tracks are called.
    for (Track track : tracks) movie.scene(track).log = &told;
  }
  // Empties the log as well, so that each check sees only what came since the last one.
  std::string take() { return std::exchange(told, {}); }
  std::string told;
};

// Two seconds: red and green side by side, then blue; and a small green track in front.
struct Film {
  Film() {
    (*movie.movie)->duration = 0;
    back.add({red, green}, 600);
    back.add({blue}, 600);
    front.add({green}, 1200);
  }
  // Must come before the tracks, whose initializers use it.
  PictureMovie movie;
  // The back covers rows 0 and 1 in columns 0 to 3. The front covers rows 1 and 2 in column 0, so
  // the two overlap in a single pixel.
  MemoryTrack back{movie, 'vide', {0, 0, 2, 4}, 1}, front{movie, 'vide', {1, 0, 3, 1}};
};

// Draws the picture where its frame says, on an erased port, and disposes of it, so a picture can
// be passed only once. If there is none, the error becomes the text and shows up in the
// comparison.
std::string drawn(const Film& film, PicHandle picture) {
  if (!picture) return "none, error " + std::to_string(GetMoviesError());
  const Rect all{0, 0, 20, 20};
  SetPort(film.movie.port);
  EraseRect(&all);
  // A copy, because the picture is a handle, whose block may move while it is drawn.
  const Rect frame = (*picture)->frame;
  DrawPicture(picture, &frame);
  KillPicture(picture);
  return screen(film.movie.port, 5, 4);
}

// What a capture must leave as it is.
auto stateOf(Movie movie) {
  // The current port belongs to the state too: a capture draws into a world of its own and must
  // set the old one again.
  CGrafPtr port = nullptr;
  GDHandle device = nullptr;
  GetGWorld(&port, &device);
  const MovieType& m = **movie;
  return std::tuple(port, device, m.port, m.active, m.activeSegment.start, m.activeSegment.end, m.changeSeed,
                    m.playMode, m.space.keepDisplayRegions, m.matrix.a, m.matrix.tx, m.rate,
                    GetMovieTime(movie, nullptr));
}

}  // namespace

TEST(UpdatingMovies, MarksWhatMustBeDrawnAgain) {
  const PictureMovie movie;
  Track behind = movie.add({0, 0, 10, 10}), shining = movie.add({0, 5, 10, 15}, 0);
  Track apart = movie.add({50, 50, 60, 60});
  Asked asked(movie, {behind, shining, apart});
  // No region means everything, which reaches the track as this rectangle, far larger than the
  // movie.
  const Rect huge{-32000, -32000, 32000, 32000};

  EXPECT_EQ(InvalidateMovieRegion(movie, nullptr), noErr);
  EXPECT_EQ(asked.take(), "update-c ") << "the others are put together";
  EXPECT_EQ(movie.scene(apart).updated, huge);
  EXPECT_TRUE((*movie.movie)->coverage.fullRedraw);
  // Draws, which takes the mark for a full redraw away, and forgets what was told meanwhile. The
  // next steps would prove nothing with the mark still set.
  MoviesTask(movie, 0);
  asked.take();
  ASSERT_FALSE((*movie.movie)->coverage.fullRedraw);

  EXPECT_EQ(InvalidateMovieRegion(movie, region({20, 20, 30, 30}).get()), noErr);
  EXPECT_FALSE((*movie.movie)->coverage.fullRedraw) << "nothing of the movie is there";
  EXPECT_EQ(InvalidateMovieRegion(movie, region({55, 40, 90, 90}).get()), noErr);
  // Only the common part is marked: rows 55 to 90 and columns 40 to 90 meet the track's 50 to 60
  // in rows 55 to 60 and columns 50 to 60.
  EXPECT_EQ(movie.scene(apart).updated, (Rect{55, 50, 60, 60}));
  EXPECT_TRUE((*apart)->coverage.redrawPending);
  asked.take();

  EXPECT_EQ(UpdateMovie(movie), noErr);
  EXPECT_EQ(asked.take(), "update-c ");
  (*movie.movie)->port = nullptr;
  EXPECT_EQ(InvalidateMovieRegion(movie, nullptr), paramErr);
  EXPECT_EQ(UpdateMovie(nullptr), invalidMovie);
}

TEST(UpdatingMovies, PreflightAsksUntilSomebodyWouldDraw) {
  const PictureMovie movie, other;
  Track first = movie.add({0, 0, 10, 10}), second = movie.add({20, 0, 30, 10}),
        third = movie.add({40, 0, 50, 10});
  std::string asked;
  // Makes a task that writes down its letter and the flags it got, and gives a fixed answer.
  const auto answers = [&](char name, std::uint32_t answer) {
    return [&asked, name, answer](std::uint32_t flags, TimeValue) {
      asked += name + std::to_string(flags) + ' ';
      return answer;
    };
  };
  // The ordinary first task must be over before the answers are put in, or it would be written
  // down as well.
  MoviesTask(movie, 0);
  movie.scene(first).task = answers('a', 0);
  movie.scene(second).task = answers('b', 0);
  movie.scene(third).task = answers('c', 0);
  // Not zero, to see that the call clears it even if nobody would draw.
  std::uint32_t flags = 7;
  EXPECT_EQ(PreflightMovie(movie, nullptr, 0, &flags), noErr);
  EXPECT_EQ(flags, 0u);
  EXPECT_EQ(std::exchange(asked, {}), "a32 b32 c32 ");
  movie.scene(second).task = answers('b', mediaTaskNeedsDraw);
  EXPECT_EQ(PreflightMovie(movie, nullptr, 0, &flags), noErr);
  EXPECT_EQ(flags, movieWouldDraw);
  // The second track's answer settles it, so the third is not asked.
  EXPECT_EQ(asked, "a32 b32 ");
  EXPECT_EQ(PreflightMovie(other, first, 0, &flags), noTrackInMovie);
  // Cleared on failure too; it still held the answer of the call before.
  EXPECT_EQ(flags, 0u);
  // With a track given, the movie may be missing, and so may the place for the flags.
  EXPECT_EQ(PreflightMovie(nullptr, first, 0, nullptr), noErr);
  EXPECT_EQ(PreflightMovie(nullptr, nullptr, 0, nullptr), invalidMovie);
}

TEST(MoviePictures, ShowTheMovieAtATime) {
  const Film film;
  Movie movie = film.movie;
  // Plays only 100 to 300. The pictures at 0, 600 and 1200 lie outside, so they must not be bound
  // to this part.
  SetMovieActiveSegment(movie, 100, 200);
  ClearMovieChanged(movie);
  // In the start picture the question marks are columns where red runs into green, as two pixels
  // are spread over four. The g at the left of the second row is the small track, which also
  // reaches one row further down.
  const std::string start = "r??g.\ng??g.\ng....\n.....\n", end = "bbbb.\ngbbb.\ng....\n.....\n";
  for (const bool active : {true, false}) {
    SetMovieActive(movie, active);
    const auto before = stateOf(movie);
    EXPECT_EQ(drawn(film, GetMoviePict(movie, 0)), start);
    EXPECT_EQ(drawn(film, GetMoviePict(movie, 600)), end);
    EXPECT_EQ(drawn(film, GetMoviePict(movie, 1200)), end) << "the last moment";
    // An empty region hides the whole movie on the screen. It must neither empty the picture nor
    // be lost by making it.
    const OwnedRgn clip(NewRgn());
    SetMovieDisplayClipRgn(movie, clip.get());
    EXPECT_EQ(drawn(film, GetMoviePict(movie, 0)), start) << "pictures have also what is hidden";
    const OwnedRgn kept(GetMovieDisplayClipRgn(movie));
    EXPECT_TRUE(kept && EmptyRgn(kept.get()));
    SetMovieDisplayClipRgn(movie, nullptr);
    SetMoviePosterTime(movie, 700);
    // The small track is now missing from the poster only, so at 700 there is just the blue of the
    // back.
    SetTrackUsage(film.front, trackInMovie);
    ClearMovieChanged(movie);
    EXPECT_EQ(drawn(film, GetMoviePosterPict(movie)), "bbbb.\nbbbb.\n.....\n.....\n");
    SetTrackUsage(film.front, trackInMovie | trackInPoster);
    // Setting the usage is a change too and would make the states differ.
    ClearMovieChanged(movie);
    EXPECT_EQ(stateOf(movie), before);
  }
  SetMoviePreviewMode(movie, true);
  // The small track no longer belongs to the preview that is being shown, but it does to the
  // movie, so it must be in the picture.
  SetTrackUsage(film.front, trackInMovie);
  EXPECT_EQ(drawn(film, GetMoviePict(movie, 0)), start) << "the movie, not its preview";
  EXPECT_EQ(GetMoviePict(nullptr, 0), nullptr);
  EXPECT_EQ(GetMoviesError(), invalidMovie);
}

TEST(MoviePictures, MixWhatShinesThroughAsTheScreenDoes) {
  constexpr Rect bounds{0, 0, 4, 4};
  GWorldPtr grey = nullptr;
  ASSERT_EQ(NewGWorld(&grey, 8, &bounds, nullptr, nullptr, 0), noErr);
  {
    const SavedWorld saved;
    SetGWorld(grey, nullptr);
    constexpr RGBColor half{0x8000, 0x8000, 0x8000};
    RGBForeColor(&half);
    PaintRect(&bounds);
  }
  for (const bool hasMatte : {false, true}) {
    SCOPED_TRACE(hasMatte ? "matte" : "alpha");
    const PictureMovie movie;
    const MemoryTrack back(movie, 'vide', bounds, 1), front(movie, 'vide', bounds);
    back.add({blue}, 100);
    // Red with an alpha of 0x80, about one half. As a matte the grey gives the same share, so both
    // turns expect as much red as blue.
    front.add(DescribedImage(), std::string("\x80\xFF\0\0", 4), 100);
    if (hasMatte) {
      SetTrackMatte(front, GetPortPixMap(grey));
    } else {
      MediaSetGraphicsMode(GetMediaHandler(front.media), straightAlphaMode, &black);
    }
    MoviesTask(movie, 0);
    const RGBColor shown = pixel(movie.port);
    ASSERT_NEAR(shown.red, 0x8000, 0x1000);
    ASSERT_NEAR(shown.blue, 0x8000, 0x1000);
    const PicHandle picture = GetMoviePict(movie, 0);
    ASSERT_NE(picture, nullptr);
    SetPort(movie.port);
    EraseRect(&bounds);
    DrawPicture(picture, &bounds);
    KillPicture(picture);
    // The picture must match the screen exactly; the wide limits above only make sure that
    // something was mixed at all.
    EXPECT_EQ(pixel(movie.port), shown);
  }
  // Only now, when the movies that used it as a matte are gone.
  DisposeGWorld(grey);
}

TEST(MoviePictures, ShowOneTrack) {
  const Film film;
  SetTrackEnabled(film.back, false);
  ClearMovieChanged(film.movie);
  const auto before = stateOf(film.movie);
  // The track is shown although it is disabled, and without the front one, so the second row
  // begins with red and not with green.
  EXPECT_EQ(drawn(film, GetTrackPict(film.back, 0)), "r??g.\nr??g.\n.....\n.....\n");
  EXPECT_EQ(drawn(film, GetTrackPict(film.front, 1200)), ".....\ng....\ng....\n.....\n");
  EXPECT_FALSE(GetTrackEnabled(film.back));
  EXPECT_EQ(stateOf(film.movie), before);
  // A track that is only in the poster can still be pictured, and its usage must be the same
  // afterwards.
  SetTrackUsage(film.front, trackInPoster);
  EXPECT_EQ(drawn(film, GetTrackPict(film.front, 0)), ".....\ng....\ng....\n.....\n");
  EXPECT_EQ(GetTrackUsage(film.front), trackInPoster);
  SetTrackUsage(film.front, trackInMovie);
  // The first moments that are too early and too late. The end itself, 1200, is still allowed, as
  // seen above.
  for (const TimeValue outside : {-1, 1201}) {
    EXPECT_EQ(GetTrackPict(film.back, outside), nullptr);
    EXPECT_EQ(GetMoviesError(), noSampleAtTime);
  }
  SetTrackEnabled(film.back, true);
  UpdateMovie(film.movie);
  MoviesTask(film.movie, 0);
  EXPECT_EQ(screen(film.movie.port, 5, 4), "r??g.\ng??g.\ng....\n.....\n") << "the movie draws as before";

  // Its media is gone before it hears that it must draw elsewhere now.
  film.movie.add({0, 0, 9, 9}, 0, -1);
  PrerollMovie(film.movie, 0, 0);
  DisposeTrackMedia(film.back.media);
  // An empty picture and not a missing one, which would read as an error here.
  EXPECT_EQ(drawn(film, GetTrackPict(film.back, 0)), ".....\n.....\n.....\n.....\n");
}

// As undoing does after something was cut out, which went to the clipboard with a picture.
TEST(MoviePictures, LeaveThePartThatPlaysToAMovieThatGetsItsEndBack) {
  const Film film;
  // From 100 to 1100. This is the part that must come back at the end.
  SetMovieActiveSegment(film.movie, 100, 1000);
  const MovieEditState whole = NewMovieEditState(film.movie);
  // Takes out 300 to 1200, so that the active part reaches far beyond the 300 units that are left.
  EXPECT_EQ(DeleteMovieSegment(film.movie, 300, 900), noErr);
  // The capture happens while the movie is short. If it set the segment again cut to that length,
  // 100 for 200 would be found below.
  EXPECT_EQ(drawn(film, GetMoviePict(film.movie, 0)), "r??g.\ng??g.\ng....\n.....\n");
  EXPECT_EQ(UseMovieEditState(film.movie, whole), noErr);
  DisposeMovieEditState(whole);
  TimeValue start = 0, duration = 0;
  GetMovieActiveSegment(film.movie, &start, &duration);
  EXPECT_EQ(start, 100);
  EXPECT_EQ(duration, 1000);
}

TEST(MoviePictures, ThePosterIsDrawnWithoutDisturbingTheMovie) {
  // The movie runs at a rate of 1, and its time is part of the state. With a moving clock the two
  // states would differ by themselves.
  const StoppedClock clock;
  const Film film;
  Movie movie = film.movie;
  SetMoviePosterTime(movie, 700);
  SetMovieTimeValue(movie, 100);
  SetMovieRate(movie, 0x10000);
  MoviesTask(movie, 0);
  ASSERT_EQ(screen(film.movie.port, 5, 4), "r??g.\ng??g.\ng....\n.....\n");
  const auto before = stateOf(movie);
  // The movie is 4 wide and 3 high, the small track included, so this box doubles it. The small
  // track then covers columns 0 and 1 from row 2 on.
  const Rect box{0, 0, 6, 8};
  for (const bool hasBox : {false, true}) {
    if (hasBox) SetPosterBox(movie, &box);
    ShowMoviePoster(movie);
    EXPECT_EQ(screen(film.movie.port, 5, 4),
              hasBox ? "bbbbb\nbbbbb\nggbbb\nggbbb\n" : "bbbb.\ngbbb.\ng....\n.....\n");
    EXPECT_EQ(stateOf(movie), before);
  }
}

TEST(MoviePictures, ThePosterFillsItsBox) {
  const PictureMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 48, 64});
  track.add({red}, 100);
  SetGWorld(movie.port, nullptr);
  for (std::int16_t i = 0; i < 40; ++i) {
    // The box grows in height from 60 to 99 and shrinks in width from 90 to 51, so many uneven
    // scales are met where rounding could lose or add an edge.
    const auto side = [i](int first, int step) { return static_cast<std::int16_t>(first + step * i); };
    const Rect posterBox{1, 2, side(61, 1), side(92, -1)};
    MatrixRecord matrix = identityMatrix;
    // The movie's own scale changes in each turn as well and must have no influence on the poster.
    ScaleMatrix(&matrix, 0x6000 + i * 0x1234, 0x20000 - i * 0x789, 0, 0);
    SetMovieMatrix(movie, &matrix);
    SetPosterBox(movie, &posterBox);
    constexpr Rect all{0, 0, 200, 200};
    EraseRect(&all);
    ShowMoviePoster(movie);
    const std::string shown = screen(movie.port, 110, 110);
    std::string expected;
    for (int v = 0; v < 110; ++v) {
      for (int h = 0; h < 110; ++h) {
        const Point point{static_cast<std::int16_t>(v), static_cast<std::int16_t>(h)};
        // A rectangle holds its top and left edges but not its bottom and right ones.
        expected += PtInRect(point, &posterBox) ? 'r' : '.';
      }
      expected += '\n';
    }
    // Compared beforehand, so that a failure names the turn and does not print two texts of 12210
    // letters.
    EXPECT_TRUE(shown == expected) << i;
  }
}

TEST(MoviePictures, LeaveTheScreenAloneWhileNothingIsShown) {
  const StoppedClock clock;
  const PictureMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 2, 2});
  track.add({red}, 100);
  // Puts 100 empty units before the film, so nothing is shown at 0 and red comes only from 100 on.
  ASSERT_EQ(InsertEmptyMovieSegment(movie, 0, 100), noErr);
  SetMovieTimeValue(movie, 0);
  MoviesTask(movie, 0);
  SetPort(movie.port);
  constexpr Rect all{0, 0, 4, 4};
  RGBForeColor(&blue);
  // Stands for what somebody else has drawn there. The movie shows nothing at this moment and so
  // must not touch it.
  PaintRect(&all);
  RGBForeColor(&black);
  MoviesTask(movie, 0);
  ASSERT_EQ(screen(movie.port, 3, 1), "bbb\n");
  for (const bool ofTrack : {false, true}) {
    // At 150 there is something to see. Making the picture must not leave the movie thinking that
    // it has to draw or erase on the screen.
    const PicHandle picture = ofTrack ? GetTrackPict(track, 150) : GetMoviePict(movie, 150);
    ASSERT_NE(picture, nullptr);
    KillPicture(picture);
    MoviesTask(movie, 0);
    EXPECT_EQ(screen(movie.port, 3, 1), "bbb\n") << ofTrack;
  }
}
