/*
 * Checks how a movie works out what its tracks cover, when that has to be looked at again, and
 * whether tracks draw straight to the port or into a shared buffer. A change such as
 * TrackCompositingChanged makes the coverage out of date, CheckCoverage_priv brings it up to date,
 * and DoCoverProcs_priv then erases or reports what changed. Through the scenes of PictureMovie a
 * test sets how a track behaves and reads how often it was asked and where it has to draw. The
 * state of the client's port and colour tables are checked as well.
 */
#include "movie/coverage.h"

#include <functional>
#include <tuple>

#include "host/grevel.h"
#include "host/grevel/owned_rgn.h"
#include "host/memory.h"
#include "host/testing/memory.h"
#include "kinemo/controllers.h"
#include "movie/records.h"
#include "tests/movie/pictures.h"

namespace {

constexpr Rect square{0, 0, 10, 10};

// Coverage is told of the new rate while the movie still has the old one; the fields are set
// directly afterwards.
void playBackward(Movie movie) {
  CoverageRateChanged_priv(movie, -0x10000);
  (*movie)->rate = (*movie)->effectiveRate = -0x10000;
}

int questions(const PictureMovie& movie) {
  int sum = 0;
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i)
    sum += movie.scene(GetMovieIndTrack(movie, i)).questions;
  return sum;
}

RGBColor colorAt(CGrafPtr port, std::int16_t h, std::int16_t v) {
  // The colour is read from the main screen and not from the port's own pixels, so the port must
  // lie there. Point takes v before h.
  SetPort(port);
  Point point{v, h};
  LocalToGlobal(&point);
  RGBColor color;
  GetPixel(*(*GetMainDevice())->pixMap, point.h, point.v, &color);
  return color;
}

}  // namespace

TEST(Coverage, ChangesWhereTracksBeginAndEnd) {
  const PictureMovie movie;
  Track track = movie.add(square);
  // The track shows from 0 to 10, is empty until 15 and shows again until 35. From 12 the next
  // change is therefore 15 going forward and 10 going backward.
  const std::vector<TrackEditEntry> edits{{10, 0, 0x10000}, {5, -1, 0}, {20, 0, 0x10000}};
  const struct {
    TimeValue time;
    Fixed rate;
    TimeValue spatial, ofMovie, ofTrack;
  } cases[] = {
      {3, 0x10000, -1, 10, 10},   {12, 0x10000, -1, 15, 15},  {20, 0x10000, -1, 35, 35},
      {50, 0x10000, -1, -1, -1},  {20, -0x10000, -1, 15, 15}, {12, -0x10000, -1, 10, 10},
      {3, -0x10000, -1, -1, 0},   {50, -0x10000, -1, 35, 35}, {3, 0x10000, 7, 7, 7},
      {20, -0x10000, 18, 18, 18},
  };
  setEdits(track, edits);
  for (const auto& c : cases) {
    // A change named by the handler counts when it comes sooner in the direction of play: 7 before
    // 10 going forward from 3, and 18 before 15 going back from 20. With -1 the edits alone
    // decide.
    movie.scene(track).nextChange = c.spatial;
    CoverageBlock block{c.rate, c.time, -1, 100, playsMovie, false};
    EXPECT_EQ(getNextTrackCoverageChange(track, &block), noErr);
    EXPECT_EQ(block.nextChange, c.ofMovie) << c.time << " at " << c.rate;
    // Going back from 3, the track notes its start at 0 as the next change, while the movie is
    // given -1 for none.
    EXPECT_EQ((*track)->coverage.nextChange, c.ofTrack) << c.time << " at " << c.rate;
  }
}

TEST(Coverage, IsOnlyLookedAtWhenItMayHaveChanged) {
  const PictureMovie movie;
  Track first = movie.add(square), second = movie.add(square);
  setEdits(first, {{10, 0, 0x10000}, {90, -1, 0}});
  movie.scene(first).questions = 0;
  movie.scene(second).nextChange = 30;
  CheckCoverage_priv(movie, 0);
  EXPECT_EQ(questions(movie), 2);
  CheckCoverage_priv(movie, 9);
  // Nothing is due before 10, where the first track's edit ends, so nobody is asked at 9.
  EXPECT_EQ(questions(movie), 2);
  CheckCoverage_priv(movie, 10);
  EXPECT_EQ(questions(movie), 2) << "the first shows nothing, and the second is not due";
  movie.scene(second).nextChange = -1;
  CheckCoverage_priv(movie, 30);
  EXPECT_EQ(movie.scene(second).questions, 2) << "an early change of one track hides no later one of another";
  CheckCoverage_priv(movie, 100);
  EXPECT_EQ(questions(movie), 3);
  playBackward(movie);
  // The next change was worked out for forward play, so after turning round the coverage has to be
  // looked at anew.
  CheckCoverage_priv(movie, 50);
  EXPECT_EQ(questions(movie), 4);
}

// Else the time to make a film would grow with the square of its tracks.
TEST(Coverage, IsNotWorkedOutForEachNewTrack) {
  const PictureMovie movie;
  Track first = movie.add({0, 0, 1, 4});
  CheckCoverage_priv(movie, -1);
  movie.scene(first).questions = 0;
  // The new tracks have no edits yet and show nothing, so the first track need not be asked again.
  for (int i = 0; i < 3; ++i) {
    Track track = NewMovieTrack(movie, 2 << 16, 1 << 16, 0);
    ASSERT_NE(NewTrackMedia(track, 'seen', 600, nullptr, 0), nullptr);
  }
  EXPECT_EQ(movie.scene(first).questions, 0);
  Track shown = GetMovieIndTrack(movie, 3);
  setEdits(shown, {{100, 0, 0x10000}});
  TrackCompositingChanged(shown);
  // The third track is 2 wide and covers the left half of the first, which is 4 wide.
  EXPECT_EQ(movie.seen(4, 1), "ccaa\n") << "whoever looks sees them all the same";
}

TEST(CompositeBuffer, ServesTracksThatLetOthersShineThrough) {
  const PictureMovie movie;
  Track back = movie.add({0, 0, 20, 20}), aside = movie.add({0, 30, 20, 50}),
        front = movie.add({10, 10, 30, 25});
  CheckCoverage_priv(movie, -1);
  EXPECT_EQ((*movie.movie)->coverage.compositeGWorld, nullptr);

  // What lies behind a track with opacity 0 has to be drawn together with it, so both go into one
  // buffer.
  movie.scene(front).opacity = 0;
  TrackCompositingChanged(front);
  CheckCoverage_priv(movie, -1);
  const GWorldPtr buffer = (*movie.movie)->coverage.compositeGWorld;
  ASSERT_NE(buffer, nullptr);
  Rect bounds;
  GetPortBounds(buffer, &bounds);
  // This is the union of back and front, down to 30 and right to 25. The track aside overlaps
  // neither and goes on drawing to the movie's port.
  EXPECT_EQ(bounds, (Rect{0, 0, 30, 25}));
  EXPECT_EQ(movie.scene(front).port, buffer);
  EXPECT_EQ(movie.scene(back).port, buffer);
  EXPECT_EQ(movie.scene(aside).port, movie.port);

  const int places = movie.scene(front).places;
  TrackCompositingChanged(front);
  CheckCoverage_priv(movie, -1);
  EXPECT_EQ(movie.scene(front).places, places) << "the buffer still fits";
  EXPECT_EQ((*movie.movie)->coverage.compositeGWorld, buffer);

  ClearMovieChanged(movie);
  EXPECT_EQ(SetMovieCompositeBufferFlags(movie, neverMakeCompositeBuffer), noErr);
  EXPECT_EQ(SetMovieCompositeBufferFlags(movie, neverMakeCompositeBuffer), noErr);
  // Setting the same flags again is no change, so the seed goes up once.
  EXPECT_EQ(GetMovieSeed(movie), 1u);
  EXPECT_EQ(movie.scene(front).port, movie.port);
  SetMovieCompositeBufferFlags(movie, 0);
  EXPECT_NE(movie.scene(front).port, movie.port);

  movie.scene(front).opacity = 1;
  TrackCompositingChanged(front);
  CheckCoverage_priv(movie, -1);
  EXPECT_EQ(movie.scene(front).port, movie.port);
  EXPECT_FALSE((*movie.movie)->coverage.bufferInUse);
}

TEST(CompositeBuffer, TakesUpMoviesInsideTracks) {
  const PictureMovie outer, inner;
  Track parent = outer.add(square, 0), track = inner.add(square);
  CheckCoverage_priv(inner, -1);
  EXPECT_TRUE((*track)->coverage.drawsDirectly);
  CheckCoverage_priv(outer, -1);
  SetMovieParentTrack(inner.movie, parent);
  // The way up from a movie to its parent track now runs in a circle, and the checks below must
  // still come to an end.
  SetMovieParentTrack(outer.movie, parent);  // inside itself
  TrackCompositingChanged(track);
  CheckCoverage_priv(inner, -1);
  // The parent is drawn through a buffer of the outer movie, so the inner track may not draw
  // directly although it is opaque itself.
  EXPECT_FALSE((*track)->coverage.drawsDirectly);
  EXPECT_TRUE((*inner.movie)->coverage.gworldChangePending);
  (*outer.movie)->coverage.bufferInUse = false;
  TrackCompositingChanged(track);
  CheckCoverage_priv(inner, -1);
  EXPECT_TRUE((*track)->coverage.drawsDirectly);
}

TEST(CompositeBuffer, IsNoLargerThanWhatCanBeSeen) {
  const PictureMovie movie;
  // 32000 by 32000 pixels would take about 4 GB at 32 bits each, so the buffer has to be cut to
  // what the screen can show, with some room to spare.
  constexpr Rect huge{0, 0, 32000, 32000};
  movie.scene(movie.add(huge, 0)).area = huge;
  CheckCoverage_priv(movie, -1);
  const GWorldPtr buffer = (*movie.movie)->coverage.compositeGWorld;
  ASSERT_NE(buffer, nullptr);
  Rect bounds;
  GetPortBounds(buffer, &bounds);
  const Rect& screen = (**GetMainDevice()).rect;
  EXPECT_LE(bounds.right, 2 * screen.right);
  EXPECT_LE(bounds.bottom, 2 * screen.bottom);
  EXPECT_GE(bounds.right, screen.right);

  // It comes along when the port is scrolled.
  SetPort(movie.port);
  // The port's left edge is now at 20000, and the buffer's bounds, which are in the port's
  // coordinates, have to take it in.
  SetOrigin(20000, 0);
  CheckCoverage_priv(movie, -1);
  GetPortBounds((*movie.movie)->coverage.compositeGWorld, &bounds);
  EXPECT_LE(bounds.left, 20000);
  EXPECT_GT(bounds.right, 20000);
  SetOrigin(0, 0);
}

TEST(CompositeBuffer, IsLeftOutOffscreenAndWithoutMemory) {
  const PictureMovie movie;
  Track track = movie.add(square, 0);
  GWorldPtr world = nullptr;
  ASSERT_EQ(NewGWorld(&world, 32, &square, nullptr, nullptr, 0), noErr);
  // Setting the fields makes the movie draw offscreen. Its tracks then count as buffered without a
  // composite buffer, and the port's depth of 32 is theirs. The old port is kept to be put back
  // before the world is disposed of.
  const CGrafPtr port = std::exchange((*movie.movie)->port, world);
  const GDHandle device = std::exchange((*movie.movie)->gdevice, GetGWorldDevice(world));
  CheckCoverage_priv(movie, -1);
  EXPECT_TRUE((*movie.movie)->coverage.bufferInUse);
  EXPECT_EQ((*movie.movie)->coverage.compositeGWorld, nullptr);
  EXPECT_EQ(GetMovieMaxBitDepth(movie, track, nullptr), 32);
  (*movie.movie)->port = port;
  (*movie.movie)->gdevice = device;
  DisposeGWorld(world);

  // A higher n in each round moves the failure on, until a round runs through without it. The
  // change before each check is needed, as the coverage would otherwise count as up to date and
  // nothing would be tried.
  for (int n = 1;; ++n) {
    TrackCompositingChanged(track);
    ClearMoviesStickyError();
    MemoryFailure failure(n);
    CheckCoverage_priv(movie, -1);
    if (!failure.happened()) break;
  }
  EXPECT_NE((*movie.movie)->coverage.compositeGWorld, nullptr) << "made as soon as there is room";
}

TEST(CompositeBuffer, GivesWayToTheClients) {
  const PictureMovie movie;
  Track track = movie.add(square, 0);
  CheckCoverage_priv(movie, -1);
  GWorldPtr own = nullptr, ofTrack = nullptr;
  NewGWorld(&own, 32, &square, nullptr, nullptr, 0);
  NewGWorld(&ofTrack, 8, &square, nullptr, nullptr, 0);
  SetMovieBufferGWorld(movie, own, nullptr);
  // The client's buffer for the movie takes the place of the composite one at once, and a track's
  // own world goes before both.
  EXPECT_EQ(movie.scene(track).port, own);
  SetTrackGWorld(track, ofTrack, nullptr, nullptr, nullptr);
  EXPECT_EQ(movie.scene(track).port, ofTrack);
  GDHandle device = nullptr;
  EXPECT_EQ(GetMovieMaxBitDepth(movie, track, &device), 8);
  EXPECT_EQ(device, GetGWorldDevice(ofTrack));
  SetTrackGWorld(track, nullptr, nullptr, nullptr, nullptr);
  SetMovieBufferGWorld(movie, nullptr, nullptr);
  CheckCoverage_priv(movie, -1);
  EXPECT_EQ(movie.scene(track).port, (*movie.movie)->coverage.compositeGWorld);
  DisposeGWorld(own);
  DisposeGWorld(ofTrack);
}

TEST(Coverage, FindsTheScreenWithTheMostColors) {
  // The depth 40 means 8 bits of grey: it counts as 8 below, yet gives way to the colour screen of
  // depth 8 when the box touches both.
  const ScreenSetup screens[] = {{{0, 0, 200, 300}, 40}, {{0, 300, 200, 600}, 8}, {{0, 600, 200, 900}, 16}};
  ASSERT_EQ(ConfigureScreens(screens, 3), noErr);
  const PictureMovie movie;
  Track track = movie.add({0, 0, 100, 100});
  const GDHandle greys = GetMainDevice(), colors = GetNextDevice(greys), best = GetNextDevice(colors);
  const struct {
    std::int16_t left, right, depth;
    GDHandle device;
  } cases[] = {{0, 100, 8, greys}, {200, 400, 8, colors}, {200, 700, 16, best}, {2000, 2100, 0, greys}};
  for (const auto& c : cases) {
    // The box from 200 to 700 touches three screens, and the one with 16 bits wins. The box at
    // 2000 touches none, which gives the depth 0 and the main screen.
    const Rect box{0, c.left, 100, c.right};
    SetMovieBox(movie, &box);
    GDHandle device = nullptr;
    EXPECT_EQ(GetMovieMaxBitDepth(movie, nullptr, &device), c.depth) << c.left;
    EXPECT_EQ(device, c.device) << c.left;
    EXPECT_EQ(GetMovieMaxBitDepth(movie, track, nullptr), c.depth) << c.left;
  }
}

TEST(Erasing, TakesWhatTheMovieLeavesInTheColorsOfItsPort) {
  const PictureMovie movie;
  movie.add({0, 0, 10, 20});
  Track track = movie.add({0, 20, 10, 40});
  const RGBColor red{0xFFFF, 0, 0}, black{}, white{0xFFFF, 0xFFFF, 0xFFFF};
  SetPort(movie.port);
  const Rect all{0, 0, 20, 60};
  PaintRect(&all);
  (*movie.movie)->coverage.eraseBackColor = red;
  // Where it has not drawn yet, the client's picture stays.
  for (const bool isEnabled : {false, true}) {
    SetTrackEnabled(track, isEnabled);
    CheckCoverage_priv(movie, -1);
    DoCoverProcs_priv(movie);
    EXPECT_EQ(colorAt(movie.port, 30, 5), black);
  }
  // The scene now reports that it drew, so the area counts as the movie's own and is erased when
  // the track goes.
  movie.scene(track).task = [](std::uint32_t, TimeValue) { return std::uint32_t{mediaTaskDrew}; };
  UpdateMovie(movie);
  MoviesTask(movie, 0);
  SetTrackEnabled(track, false);
  CheckCoverage_priv(movie, -1);
  DoCoverProcs_priv(movie);
  EXPECT_EQ(colorAt(movie.port, 30, 5), red);
  // The first track still covers this place, and the next one, at v 15, lies below both tracks, so
  // neither may be erased.
  EXPECT_EQ(colorAt(movie.port, 10, 5), black);
  EXPECT_EQ(colorAt(movie.port, 30, 15), black);
  RGBColor back;
  // Erasing in red must not change the background colour that the client has set.
  GetBackColor(&back);
  EXPECT_EQ(back, white);

  std::string told;
  const auto tell = [](Movie, RegionRecord** region, Word log) {
    Rect bounds;
    GetRegionBounds(region, &bounds);
    *log.to<std::string*>() += std::to_string(bounds.left) + "-" + std::to_string(bounds.right) + " ";
    return OSErr{-5};
  };
  SetMovieCoverProcs(movie, tell, tell, &told);
  SetTrackEnabled(track, true);
  CheckCoverage_priv(movie, -1);
  DoCoverProcs_priv(movie);
  EXPECT_EQ(told, "20-40 ");
  // The function's error is kept for GetMoviesError and does not stop the next change from being
  // reported.
  EXPECT_EQ(GetMoviesError(), -5);
  SetTrackEnabled(track, false);
  CheckCoverage_priv(movie, -1);
  DoCoverProcs_priv(movie);
  EXPECT_EQ(told, "20-40 20-40 ");
  MovieRgnCoverUPP uncover = nullptr;
  EXPECT_EQ(GetMovieCoverProcs(movie, &uncover, nullptr, nullptr), noErr);
  EXPECT_EQ(uncover, static_cast<MovieRgnCoverUPP>(tell));
}

TEST(Coverage, IsKnownToHandlersThatAskWhileTheyAreAsked) {
  const PictureMovie movie;
  Track track = movie.add(square);
  Rect box{};
  GetMovieBox(movie, &box);
  // The handler asks the movie for its box while it is being asked itself. The calls must not set
  // each other off without end, and the box it gets must be the right one.
  movie.scene(track).asksBack = true;
  TrackCompositingChanged(track);
  GetMovieBox(movie, &box);
  CheckCoverage_priv(movie, -1);
  EXPECT_EQ(movie.scene(track).box, square);
}

TEST(Space, LeavesThePortAsItWas) {
  const PictureMovie movie;
  // Opacity 0 brings the composite buffer into play, and turning the other track by 30 degrees
  // gives it an outline that is no upright rectangle.
  Track track = movie.add({0, 0, 10, 20}, 0), turned = movie.add({5, 5, 15, 25});
  MatrixRecord matrix = identityMatrix;
  RotateMatrix(&matrix, 30 << 16, 0, 0);
  const Rect box{20, 20, 90, 80};
  const OwnedRgn clip(NewRgn());
  const auto disposeOf = [](RgnHandle region) { OwnedRgn owned(region); };
  // The calls build on each other: a track switched off, for example, leaves the coverage check
  // and the cover functions something to do. The clip is taken by reference and filled in below,
  // before the first call runs.
  const std::vector<std::function<void()>> calls = {
      [&] { SetTrackMatrix(turned, &matrix); },
      [&] { disposeOf(GetMovieDisplayBoundsRgn(movie)); },
      [&] { SetMovieClipRgn(movie, clip.get()); },
      [&] { disposeOf(GetMovieSegmentDisplayBoundsRgn(movie, 0, 50)); },
      [&] { SetMovieBox(movie, &box); },
      [&] { disposeOf(GetTrackDisplayRgn(turned)); },
      [&] { CheckCoverage_priv(movie, -1); },
      [&] { SetTrackEnabled(track, false); },
      [&] { CheckCoverage_priv(movie, -1); },
      [&] { DoCoverProcs_priv(movie); },
      [&] { SetMovieCompositeBufferFlags(movie, 1); },
      [&] { MoviesTask(movie, 0); },
      [&] { TaskMovie(movie, movieTaskMustDraw, nullptr); },
      [&] { SetMovieActive(movie, false); },
      [&] { SetMovieActive(movie, true); },
      [&] { TaskMovie(movie, movieTaskCheckPortOrigin, nullptr); },
      [&] { PrerollMovie(movie, 0, 0); },
  };
  // A clip that is no rectangle.
  const Rect left{0, 0, 30, 30}, right{10, 20, 60, 60};
  const OwnedRgn part(NewRgn());
  RectRgn(part.get(), &left);
  RectRgn(clip.get(), &right);
  UnionRgn(clip.get(), part.get(), clip.get());

  const RGBColor fore{0x1111, 0, 0}, back{0, 0x2222, 0};
  const Pattern stripes{{0xFF, 0, 0xFF, 0, 0xFF, 0, 0xFF, 0}};
  SetPort(movie.port);
  // The port gets unusual values, so that a call which sets the defaults instead of restoring what
  // it found is noticed.
  SetOrigin(3, 4);
  ClipRect(&box);
  RGBForeColor(&fore);
  RGBBackColor(&back);
  BackPat(&stripes);
  const auto state = [&] {
    CGrafPtr port = nullptr;
    GDHandle device = nullptr;
    GetGWorld(&port, &device);
    Rect bounds, clipped;
    GetPortBounds(port, &bounds);
    const OwnedRgn region(NewRgn());
    GetClip(region.get());
    GetRegionBounds(region.get(), &clipped);
    RGBColor foreNow, backNow;
    GetForeColor(&foreNow);
    GetBackColor(&backNow);
    PixPatHandle pattern = NewPixPat();
    GetPortBackPixPat(port, pattern);
    const Pattern patternNow = (*pattern)->pattern;
    DisposePixPat(pattern);
    return std::tuple(port, device, bounds, clipped, foreNow, backNow, patternNow);
  };
  const auto before = state();
  // Comparing after each call lets the message name the first one that disturbs the port.
  for (std::size_t i = 0; i < calls.size(); ++i) {
    calls[i]();
    EXPECT_TRUE(state() == before) << "after call " << i;
  }
}

TEST(ColorTables, BelongToTheMovie) {
  const PictureMovie movie;
  CTabHandle colors = GetCTable(4), copy = nullptr;
  EXPECT_EQ(GetMovieColorTable(movie, &copy), noErr);
  EXPECT_EQ(copy, nullptr);
  EXPECT_EQ(SetMovieColorTable(movie, colors), noErr);
  // The original goes before the movie is asked, so the movie must hold a table of its own. What
  // it hands out belongs to the caller, who disposes of it.
  QRMemDisposeHandle(reinterpret_cast<Handle>(colors));
  EXPECT_EQ(GetMovieColorTable(movie, &copy), noErr);
  ASSERT_NE(copy, nullptr);
  EXPECT_EQ((*copy)->last, 15);
  QRMemDisposeHandle(reinterpret_cast<Handle>(copy));
  EXPECT_EQ(SetMovieColorTable(movie, nullptr), noErr);
  EXPECT_EQ((*movie.movie)->info.colorTable, nullptr);
  EXPECT_EQ(GetMovieColorTable(nullptr, &copy), invalidMovie);
}

TEST(ColorTables, ComeWithPicturesToo) {
  const PictureMovie movie;
  Media media = NewTrackMedia(NewMovieTrack(movie, 1 << 16, 1 << 16, 0), 'vide', 600, nullptr, 0);
  const CTabHandle colors = GetCTable(2);
  const OwnedHandle table(reinterpret_cast<Handle>(colors));
  const OwnedHandle description(QRMemNewHandleClear(sizeof(ImageDescription)));
  // The colour table goes right behind the image description, so the size has to be set again to
  // cover both.
  QRMemHandAndHand(table, description);
  const auto image = reinterpret_cast<ImageDescriptionHandle>(Handle{description});
  (*image)->size = static_cast<std::int32_t>(QRMemGetHandleSize(description));
  (*image)->codec = 'raw ';
  const auto ofSamples = reinterpret_cast<SampleDescriptionHandle>(image);
  ASSERT_EQ(AddMediaSampleReference(media, 0, 1, 10, ofSamples, 1, 0, nullptr), noErr);
  CTabHandle found = nullptr;
  ASSERT_EQ(GetMovieColorTable(movie, &found), noErr);
  ASSERT_NE(found, nullptr);
  EXPECT_EQ((*found)->last, 3);
  EXPECT_EQ((*found)->entries[3].color(), (*colors)->entries[3].color());
  // The colours are equal, but the new seed tells those who compare seeds that this is another
  // table.
  EXPECT_NE((*found)->seed, (*colors)->seed);
  QRMemDisposeHandle(reinterpret_cast<Handle>(found));

  // The handle has room for the entries 0 to 3. A table that claims a fifth must be refused, as
  // copying it would read past the end.
  reinterpret_cast<ColorTable*>(*image + 1)->last = 4;  // more than there are
  ASSERT_EQ(SetMediaSampleDescription(media, 1, ofSamples), noErr);
  EXPECT_EQ(GetMovieColorTable(movie, &found), paramErr);
  EXPECT_EQ(found, nullptr);
}
