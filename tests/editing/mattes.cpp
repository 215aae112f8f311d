/*
 * Checks that a track keeps a matte of its own, unaffected by later changes to the picture it came
 * from, and that asking for it while memory is short gives an error and leaves no handles behind.
 */
#include "editing/mattes.h"

#include <gtest/gtest.h>

#include "host/grevel/worlds.h"
#include "host/memory.h"
#include "host/testing/memory.h"
#include "kinemo/kinemo.h"

TEST(Mattes, BelongToTheirTracks) {
  EnterMovies();
  Movie movie = NewMovie(0);
  Track track = NewMovieTrack(movie, 0, 0, 0);
  EXPECT_EQ(GetTrackMatte(track), nullptr);
  DisposeMatte(nullptr);
  const Rect bounds{5, 0, 9, 16};
  GWorldPtr world = nullptr;
  ASSERT_EQ(NewGWorld(&world, 8, &bounds, nullptr, nullptr, 0), noErr);
  const PixMapHandle picture = GetPortPixMap(world);
  // The bounds have four rows of 16 pixels, so this is the last byte of row 3. The mask removes
  // the flag bits from rowBytes.
  Ptr last = GetPixBaseAddr(picture) + 3 * ((*picture)->rowBytes & 0x3FFF) + 15;
  *last = 7;
  SetTrackMatte(track, picture);
  *last = 0;
  const std::ptrdiff_t handles = HandlesInUse();
  bool happened = true;
  // The nth request for memory fails, and n grows until a call gets by without a failure.
  for (int n = 1; happened; ++n) {
    PixMapHandle copy = nullptr;
    OSErr error = noErr;
    {
      const MemoryFailure failure(n);
      copy = GetTrackMatte(track);
      error = GetMoviesError();
      happened = failure.happened();
    }
    EXPECT_EQ(error, happened ? memFullErr : noErr);
    EXPECT_EQ(copy == nullptr, happened);
    if (copy) {
      EXPECT_EQ((*copy)->bounds.top, 5);
      EXPECT_EQ(GetPixBaseAddr(copy)[3 * ((*copy)->rowBytes & 0x3FFF) + 15], 7);
    }
    DisposeMatte(copy);
    EXPECT_EQ(HandlesInUse(), handles);
  }
  DisposeGWorld(world);
  DisposeMovie(movie);
  ExitMovies();
}
