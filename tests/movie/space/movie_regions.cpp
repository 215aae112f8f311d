/*
 * Checks where a movie and its tracks are seen: the regions and boxes that follow from areas,
 * matrices, clips and edits, and the matrix that results from setting a box. Rectangles are
 * written as top, left, bottom, right, and points with the vertical part first. Several tests ask
 * for a result so that it is worked out, then change something or let memory fail, and ask again.
 */
#include "movie/movie_regions.h"

#include "host/grevel/owned_rgn.h"
#include "host/memory.h"
#include "host/testing/memory.h"
#include "movie/coverage.h"
#include "movie/records.h"
#include "tests/movie/pictures.h"

namespace {

OwnedRgn rectangle(const Rect& rect) {
  OwnedRgn region(NewRgn());
  RectRgn(region.get(), &rect);
  return region;
}

// The bounds of a region that a call has answered; all -1 for none.
Rect boundsOf(RgnHandle region) {
  // Takes over the region, so that a call's answer can be passed in directly. An empty region
  // gives zeros, which keeps "nothing to see" apart from "no region".
  const OwnedRgn owned(region);
  Rect bounds{-1, -1, -1, -1};
  if (region) GetRegionBounds(region, &bounds);
  return bounds;
}

Rect boxOf(Movie movie) {
  Rect box{};
  GetMovieBox(movie, &box);
  return box;
}

}  // namespace

TEST(MovieRegions, ShowWhatTracksLeaveOfEachOther) {
  const PictureMovie movie;
  movie.add({0, 0, 3, 6});
  Track front = movie.add({1, 2, 4, 5});
  EXPECT_EQ(movie.seen(8, 4),
            "aaaaaa..\n"
            "aabbba..\n"
            "aabbba..\n"
            "..bbb...\n");

  movie.scene(front).opacity = 0;
  TrackCompositingChanged(front);
  EXPECT_EQ(movie.seen(8, 4),
            "aaaaaa..\n"
            "aaBBBa..\n"
            "aaBBBa..\n"
            "..bbb...\n");

  // The front one shows only its left half, and the movie not its first column, at twice the size.
  SetTrackClipRgn(front, rectangle({0, 0, 9, 1}).get());
  SetMovieClipRgn(movie, rectangle({0, 1, 9, 9}).get());
  MatrixRecord matrix = identityMatrix;
  ScaleMatrix(&matrix, 2 << 16, 1 << 16, 0, 0);
  SetMovieMatrix(movie, &matrix);
  // The first two clips count before the movie's matrix. Column 0 of the front track is column 2
  // of the movie and doubles to 4 and 5; the movie's clip starts at column 1, hence at 2 on the
  // display.
  EXPECT_EQ(movie.seen(14, 4),
            "..aaaaaaaaaa..\n"
            "..aaBBaaaaaa..\n"
            "..aaBBaaaaaa..\n"
            "....bb........\n");
  // This clip counts on the display, after the matrix, and is not doubled: rows 1 and 2, columns 0
  // to 4.
  SetMovieDisplayClipRgn(movie, rectangle({1, 0, 3, 5}).get());
  EXPECT_EQ(movie.seen(14, 4),
            "..............\n"
            "..aaB.........\n"
            "..aaB.........\n"
            "..............\n");
}

TEST(MovieRegions, FollowTurnedTracksAndTheirMedia) {
  const PictureMovie movie;
  Track track = movie.add({0, 0, 2, 5});
  MatrixRecord matrix = identityMatrix;
  RotateMatrix(&matrix, 90 << 16, 0, 0);
  TranslateMatrix(&matrix, 4 << 16, 0);
  SetTrackMatrix(track, &matrix);
  movie.scene(track).area = {0, 1, 2, 9};
  // The turn and the shift send (x, y) to (4 - y, x). The media's area begins at x = 1 and is cut
  // at the track's width of 5, so rows 1 to 4 are filled, while the box also holds row 0.
  EXPECT_EQ(movie.seen(5, 6), ".....\n..aa.\n..aa.\n..aa.\n..aa.\n.....\n");
  EXPECT_EQ(boxOf(movie), (Rect{0, 2, 5, 4})) << "with what the media does not fill";
}

// Nothing is drawn beyond a turned picture, so that there would be holes in what lies behind.
TEST(MovieRegions, PartsOfTurnedTracksDoNotReachBeyondThem) {
  const PictureMovie movie;
  Track track = movie.add({0, 0, 50, 70});
  // Steps of 9 from 3 never meet a right angle, so the edges stay slanted, where a part could be
  // rounded differently from the whole.
  for (int degrees = 3; degrees < 360; degrees += 9) {
    MatrixRecord matrix = identityMatrix;
    RotateMatrix(&matrix, degrees << 16, 35 << 16, 25 << 16);
    SetTrackMatrix(track, &matrix);
    const OwnedRgn whole(GetTrackDisplayBoundsRgn(track));
    SetTrackClipRgn(track, rectangle({11, 17, 50, 70}).get());
    const OwnedRgn part(GetTrackDisplayBoundsRgn(track));
    SetTrackClipRgn(track, nullptr);
    EXPECT_FALSE(EmptyRgn(part.get())) << degrees;
    DiffRgn(part.get(), whole.get(), part.get());
    EXPECT_TRUE(EmptyRgn(part.get())) << degrees;
  }
}

TEST(MovieRegions, AreThoseOfTheTime) {
  const PictureMovie movie;
  Track always = movie.add({0, 0, 10, 10}), later = movie.add({0, 20, 10, 30});
  // Media time -1 marks an empty edit: the second track shows nothing until 40 and is seen from 40
  // to 60.
  setEdits(later, {{40, -1, 0}, {20, 0, 0x10000}});
  const Rect both{0, 0, 10, 30}, first{0, 0, 10, 10}, second{0, 20, 10, 30}, none{};
  EXPECT_EQ(boundsOf(GetMovieDisplayBoundsRgn(movie)), first);
  EXPECT_EQ(boundsOf(GetMovieBoundsRgn(movie)), both);
  EXPECT_EQ(boundsOf(GetTrackDisplayBoundsRgn(later)), none);
  EXPECT_EQ(boundsOf(GetTrackBoundsRgn(later)), none);
  EXPECT_EQ(boundsOf(GetMovieSegmentDisplayBoundsRgn(movie, 0, 40)), first);
  // The end of a segment is not part of it. 0 + 40 stops just before the track appears, and one
  // unit more takes it in.
  EXPECT_EQ(boundsOf(GetMovieSegmentDisplayBoundsRgn(movie, 0, 41)), both);
  EXPECT_EQ(boundsOf(GetTrackSegmentDisplayBoundsRgn(later, 30, 20)), second);
  Rect box{};
  GetMovieNaturalBoundsRect(movie, &box);
  EXPECT_EQ(box, both);

  const Rect left{0, 0, 10, 5}, leftOfSecond{0, 20, 10, 25};
  SetTrackClipRgn(later, rectangle(left).get());
  EXPECT_EQ(boundsOf(GetTrackSegmentDisplayBoundsRgn(later, 30, 20)), leftOfSecond);
  SetTrackClipRgn(later, nullptr);

  SetMovieTimeValue(movie, 50);
  EXPECT_EQ(boundsOf(GetMovieDisplayBoundsRgn(movie)), both);
  EXPECT_EQ(boundsOf(GetTrackDisplayRgn(later)), second);
  // This region is in the track's own coordinates, without the shift of 20 to the right.
  EXPECT_EQ(boundsOf(GetTrackBoundsRgn(later)), first);
  EXPECT_EQ(boundsOf(GetTrackMovieBoundsRgn(later)), second);
  EXPECT_TRUE(PtInMovie(movie, {5, 25}));
  SetTrackEnabled(always, false);
  EXPECT_EQ(boundsOf(GetTrackDisplayBoundsRgn(always)), (Rect{-1, -1, -1, -1}));
}

TEST(MovieRegions, KnowWhenTracksAreActive) {
  const PictureMovie movie;
  Track track = movie.add({0, 0, 10, 10});
  setEdits(track, {{10, 0, 0x10000}, {10, -1, 0}, {1, 0, 0x10000}});
  // The track is seen from 0 to 10 and from 20 to 21. From 10, a duration of 10 stays within the
  // gap and 11 reaches the last edit. Time 21 is past that edit, yet it counts when the movie ends
  // at 21 too, as its last moment.
  const struct {
    TimeValue time, duration, movieDuration;
    bool isActive;
  } cases[] = {
      {9, 0, 100, true},  {10, 0, 100, false},  {10, 10, 100, false}, {9, 5, 100, true}, {10, 11, 100, true},
      {20, 0, 100, true}, {21, 0, 100, false},  {21, 0, 21, true},    {21, 5, 21, true}, {22, 0, 21, false},
      {0, 21, 21, true},  {15, 500, 100, true}, {-1, 0, 100, true},
  };
  for (const auto& c : cases) {
    (*movie.movie)->duration = c.movieDuration;
    EXPECT_EQ(TrackIsActive(track, trackEnabled | trackInMovie, c.time, c.duration), c.isActive)
        << c.time << " + " << c.duration << " of " << c.movieDuration;
  }
  (*movie.movie)->activeSegment = {12, 15};
  // From 0 to 100 the track would be active through both edits, but the active segment leaves just
  // time from the gap.
  EXPECT_FALSE(TrackIsActive(track, trackEnabled, 0, 100));
  SetTrackUsage(track, trackInPreview);
  EXPECT_FALSE(TrackIsActive(track, trackEnabled | trackInMovie, 5, 0));
  EXPECT_FALSE(TrackIsActive(nullptr, 0, 5, 0));
  EXPECT_EQ(GetMoviesError(), invalidTrack);
}

TEST(MovieBox, IsFilledByTheMovie) {
  // Unscaled, the track is 40 wide and 20 high. "Mirrored" starts out from -120 to 0, so a width
  // of 40 turns -3 into -1 and needs a shift of 40. In "turned" the track's width runs down the
  // display: 40 becomes 80, hence the 2, and the shift of 20 brings the left edge from -20 to 0.
  const struct {
    const char* name;
    MatrixRecord before;
    Rect box;
    MatrixRecord after;
  } cases[] = {
      {"moved", identityMatrix, {7, 5, 27, 45}, {1 << 16, 0, 0, 0, 1 << 16, 0, 5 << 16, 7 << 16, 1 << 30}},
      {"scaled", identityMatrix, {0, 0, 10, 80}, {2 << 16, 0, 0, 0, 1 << 15, 0, 0, 0, 1 << 30}},
      {"squeezed to a line",
       identityMatrix,
       {5, 9, 25, 9},
       {0, 0, 0, 0, 1 << 16, 0, 9 << 16, 5 << 16, 1 << 30}},
      {"mirrored",
       {-3 << 16, 0, 0, 0, 1 << 16, 0, 0, 0, 1 << 30},
       {0, 0, 20, 40},
       {-1 << 16, 0, 0, 0, 1 << 16, 0, 40 << 16, 0, 1 << 30}},
      {"turned",
       {0, 1 << 16, 0, -1 << 16, 0, 0, 0, 0, 1 << 30},
       {0, 0, 80, 20},
       {0, 2 << 16, 0, -1 << 16, 0, 0, 20 << 16, 0, 1 << 30}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const PictureMovie movie;
    movie.add({0, 0, 20, 40});
    SetMovieMatrix(movie, &c.before);
    ClearMovieChanged(movie);
    EXPECT_EQ(SetMovieBox(movie, &c.box), noErr);
    EXPECT_EQ(boxOf(movie), c.box);
    MatrixRecord matrix;
    GetMovieMatrix(movie, &matrix);
    EXPECT_EQ(matrix, c.after);
    EXPECT_FALSE(HasMovieChanged(movie));
  }
}

TEST(MovieBox, IsWhereItWasSetWhateverTheSizesOfTheTracks) {
  constexpr std::int16_t wanted = 600;
  // These scales and shifts put edges between whole pixels. A side of 5 at a third is about 1.67
  // high, which takes a factor of 360 to reach 600; from a size rounded to 2 it would be 300, and
  // the box would miss its place.
  for (const Fixed scale : {0x5555, 0x8001, 0x12345, 0x17FFF, 0x2AAAA}) {
    for (std::int16_t side = 5; side < 60; side = static_cast<std::int16_t>(side + 7)) {
      const PictureMovie movie;
      MatrixRecord matrix = identityMatrix;
      ScaleMatrix(&matrix, scale, scale, 0, 0);
      TranslateMatrix(&matrix, 0x5000, 0x9000);
      const Track track = movie.add({0, 0, side, 40});
      SetTrackMatrix(track, &matrix);
      const Rect box{11, 7, 11 + wanted, 7 + wanted};
      SetMovieBox(movie, &box);
      EXPECT_EQ(boxOf(movie), box) << scale << ", " << side;
    }
  }
}

TEST(MovieBox, IsFoundAgainAfterMemoryWasShort) {
  const PictureMovie movie;
  Track track = movie.add({0, 0, 10, 10});
  movie.add({0, 10, 10, 30});
  boxOf(movie);
  MatrixRecord matrix = identityMatrix;
  // Round n lets the n-th allocation fail while the coverage is worked out, until a round passes
  // without a failure. Each round first moves the movie down by one, so the previous answer is
  // stale and the expected top is n.
  for (int n = 1;; ++n) {
    TranslateMatrix(&matrix, 0, 1 << 16);
    SetMovieMatrix(movie, &matrix);
    {
      MemoryFailure failure(n);
      CheckCoverage_priv(movie, -1);
      if (!failure.happened()) break;
    }
    SCOPED_TRACE(n);
    const auto top = static_cast<std::int16_t>(n);
    Rect box{};
    EXPECT_TRUE(PtInTrack(track, {top, 5}));
    EXPECT_EQ(boundsOf(GetMovieDisplayBoundsRgn(movie)),
              (Rect{top, 0, static_cast<std::int16_t>(top + 10), 30}));
    GetMovieNaturalBoundsRect(movie, &box);
    EXPECT_EQ(box, (Rect{0, 0, 10, 30}));
  }
}

TEST(MovieBox, IsKnownWhenTheAreaIsTooComplicated) {
  const PictureMovie movie;
  Track track = movie.add({0, 0, 16000, 16000});
  movie.scene(track).area = {0, 0, 16000, 16000};
  MatrixRecord matrix = identityMatrix;
  RotateMatrix(&matrix, 45 << 16, 0, 0);
  SetTrackMatrix(track, &matrix);
  // At 45 degrees the corners lie 16000 * 0.7071 = 11314 to either side, and the lowest one twice
  // as far down, at 22627.
  EXPECT_EQ(boxOf(movie), (Rect{0, -11314, 22627, 11314}));
  EXPECT_FALSE((*movie.movie)->coverage.dirty) << "it stays so";
  EXPECT_TRUE(PtInMovie(movie, {20000, 0}));
  EXPECT_EQ(boundsOf(GetTrackMovieBoundsRgn(track)), boxOf(movie));
  EXPECT_FALSE(PtInMovie(movie, {100, 15000}));
}

TEST(MovieBox, IsAPlaceWithoutPictures) {
  const PictureMovie movie;
  MatrixRecord matrix = identityMatrix;
  TranslateMatrix(&matrix, 30 << 16, 20 << 16);
  SetMovieMatrix(movie, &matrix);
  EXPECT_EQ(boxOf(movie), (Rect{20, 30, 20, 30}));
  EXPECT_EQ(boundsOf(GetMovieDisplayBoundsRgn(movie)), Rect{});
  const Rect box{10, 10, 50, 50};
  // Without pictures there is no size to scale, so the box gives the position alone and the scale
  // stays 1.
  SetMovieBox(movie, &box);
  GetMovieMatrix(movie, &matrix);
  EXPECT_EQ(matrix, (MatrixRecord{1 << 16, 0, 0, 0, 1 << 16, 0, 10 << 16, 10 << 16, 1 << 30}));
  EXPECT_EQ(SetMovieBox(movie, nullptr), -2036);
}

TEST(MovieBox, IsFittedAlsoWhileNothingIsSeen) {
  const Rect wanted{10, 10, 50, 90};
  const PictureMovie movie;
  const Track track = movie.add({0, 0, 20, 40});
  const RgnHandle nothing = NewRgn();
  // The empty clip hides everything, yet the fit must go by the track's full area, as is seen once
  // the clip is gone.
  SetMovieClipRgn(movie, nothing);
  DisposeRgn(nothing);
  EXPECT_EQ(SetMovieBox(movie, &wanted), noErr);
  SetMovieClipRgn(movie, nullptr);
  EXPECT_EQ(boxOf(movie), wanted);

  const Rect other{0, 0, 40, 80}, empty{};
  SetTrackEnabled(track, false);
  EXPECT_EQ(SetMovieBox(movie, &other), noErr);
  SetTrackEnabled(track, true);
  EXPECT_EQ(boxOf(movie), other);

  // As a controller does with a movie that is only heard at first.
  SetTrackEnabled(track, false);
  Rect box = boxOf(movie);
  EXPECT_TRUE(EmptyRect(&box));
  // Setting back the empty box that was just answered must keep the former fit, or the track would
  // return without a size.
  EXPECT_EQ(SetMovieBox(movie, &box), noErr);
  SetTrackEnabled(track, true);
  EXPECT_EQ(boxOf(movie), other);

  // Now the track is enabled and is squeezed to nothing. The next fit cannot come from multiplying
  // the current scale, since zero stays zero.
  EXPECT_EQ(SetMovieBox(movie, &empty), noErr);
  EXPECT_EQ(SetMovieBox(movie, &wanted), noErr);
  EXPECT_EQ(boxOf(movie), wanted) << "it comes back from a box without size";
}

TEST(MovieBox, OfThePosterIsWhereItsTracksAre) {
  const PictureMovie movie;
  Track inMovie = movie.add({0, 0, 10, 10}), inPoster = movie.add({0, 20, 10, 30});
  EXPECT_TRUE(PtInTrack(inPoster, {5, 25}));
  SetTrackUsage(inMovie, trackInMovie);
  SetTrackUsage(inPoster, trackInPoster);
  EXPECT_FALSE(PtInTrack(inPoster, {5, 25}));
  Rect box{};
  // The segment that begins at 1 leaves out the poster's time, and the box must be found all the
  // same. Asking for it must not disturb the active segment or the movie's own tracks, which is
  // checked after the loop.
  for (const TimeValue start : {-1, 1}) {  // the poster lies at 0
    SetMovieActiveSegment(movie, start, 1);
    GetPosterBox(movie, &box);
    EXPECT_EQ(box, (Rect{0, 20, 10, 30}));
  }
  TimeValue start = 0;
  GetMovieActiveSegment(movie, &start, nullptr);
  EXPECT_EQ(start, 1);
  EXPECT_EQ(GetNextTrackForCompositing(movie, nullptr), inMovie);
  const Rect own{1, 2, 3, 4};
  SetPosterBox(movie, &own);
  GetPosterBox(movie, &box);
  EXPECT_EQ(box, own);
}

TEST(MovieRegions, AreCopiesOfWhatClientsSet) {
  const PictureMovie movie;
  movie.add({0, 0, 10, 10});
  OwnedRgn region = rectangle({0, 0, 5, 5});
  SetMovieClipRgn(movie, region.get());
  SetMovieDisplayClipRgn(movie, region.get());
  EXPECT_TRUE(PtInMovie(movie, {4, 4}));
  EXPECT_FALSE(PtInMovie(movie, {6, 6}));
  ClearMovieChanged(movie);
  // Setting an equal shape is no change. The points tested above brought the coverage up to date,
  // so a needless reset would show in the dirty flag.
  SetMovieClipRgn(movie, region.get());
  EXPECT_FALSE(HasMovieChanged(movie));
  EXPECT_FALSE((*movie.movie)->coverage.dirty);
  SetEmptyRgn(region.get());
  {
    // The client's region is empty by now. When copying it fails, the old clip must stay, so both
    // clips still answer the first shape.
    MemoryFailure failure(1);
    SetMovieClipRgn(movie, region.get());
    EXPECT_EQ(GetMoviesError(), memFullErr);
  }
  EXPECT_EQ(boundsOf(GetMovieClipRgn(movie)), (Rect{0, 0, 5, 5}));
  EXPECT_EQ(boundsOf(GetMovieDisplayClipRgn(movie)), (Rect{0, 0, 5, 5}));
  SetMovieClipRgn(movie, nullptr);
  EXPECT_TRUE(HasMovieChanged(movie));
  EXPECT_EQ(GetMovieClipRgn(movie), nullptr);
  EXPECT_EQ(CloneRgn(nullptr), nullptr);
}
