// What movies show on the screen: tracks of the video handler, drawn by movie tasking.
#include <algorithm>
#include <functional>

#include "host/clock.h"
#include "host/grevel.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/port_state.h"
#include "host/grevel/simulatedscreen.h"
#include "host/testing/clock.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "tests/movie/video.h"
#include "tests/support/described_image.h"

namespace {

// The number 1.0 in 16.16 fixed point.
constexpr Fixed normalSpeed = 0x10000;

// The returned object owns the region. One made inside the arguments of a call lives until that
// statement ends, so callers need not dispose of it.
OwnedRgn region(const Rect& rect) {
  OwnedRgn made(NewRgn());
  RectRgn(made.get(), &rect);
  return made;
}

// The mode belongs to the media handler, not to the track. What the color means depends on the
// mode: with transparentMode it is the color to leave out, with blendMode the weight of the new
// picture for each component.
void setMode(const MemoryTrack& track, std::int16_t mode, const RGBColor& color) {
  MediaSetGraphicsMode(GetMediaHandler(track.media), mode, &color);
}

}  // namespace

// Every case gets a movie of its own: a red square of 4 by 4 at the top left, and a front one two
// pixels further right and down, whose two pixels, green and blue, are stretched to four. In the
// expected rows "." is the bare background and "?" a color that is none of the named ones, such as
// the mixture between green and blue.
TEST(Drawing, PutsTracksTogether) {
  struct Case {
    const char* name;
    std::function<void(Movie, const MemoryTrack& back, const MemoryTrack& front)> change;
    const char* expected;
  };
  constexpr const char* overlapping =
      "rrrr....\n"
      "rrrr....\n"
      "rrg??b..\n"
      "rrg??b..\n"
      "..g??b..\n"
      "..g??b..\n";
  const Case cases[] = {
      {"overlapping", [](Movie, const auto&, const auto&) {}, overlapping},
      {"of broken size",
       [](Movie, const auto& back, const auto&) { SetTrackDimensions(back, 0x38000, 0x38000); }, overlapping},
      {"transparent", [](Movie, const auto&, const auto& front) { setMode(front, transparentMode, green); },
       "rrrr....\n"
       "rrrr....\n"
       "rrrrbb..\n"
       "rrrrbb..\n"
       "....bb..\n"
       "....bb..\n"},
      {"blended",
       [](Movie, const auto&, const auto& front) {
         // About half of each component is taken from the front picture, so every pixel of the
         // front track becomes a mixture, even where only the background lies behind it.
         setMode(front, blendMode, {0x8000, 0x8000, 0x8000});
       },
       "rrrr....\n"
       "rrrr....\n"
       "rr????..\n"
       "rr????..\n"
       "..????..\n"
       "..????..\n"},
      {"clipped track",
       [](Movie, const auto&, const auto& front) {
         // The clip is given in the track's own coordinates, as top, left, bottom, right. Rows 0
         // to 2 and columns 1 to 3 of the track are rows 2 to 4 and columns 3 to 5 of the movie,
         // so its green column and its last row vanish.
         SetTrackClipRgn(front, region({0, 1, 3, 4}).get());
       },
       "rrrr....\n"
       "rrrr....\n"
       "rrr??b..\n"
       "rrr??b..\n"
       "...??b..\n"
       "........\n"},
      {"clipped movie and display",
       [](Movie movie, const auto&, const auto&) {
         // Both clips hold at once: this one takes away row 0, and the next takes away all columns
         // from 5 on.
         SetMovieClipRgn(movie, region({1, 0, 6, 8}).get());
         SetMovieDisplayClipRgn(movie, region({0, 0, 6, 5}).get());
       },
       "........\n"
       "rrrr....\n"
       "rrg??...\n"
       "rrg??...\n"
       "..g??...\n"
       "..g??...\n"},
      {"turned",
       [](Movie, const auto&, const auto& front) {
         MatrixRecord matrix = identityMatrix;
         // A quarter turn takes (x, y) to (-y, x), so the square lands on columns -4 to 0. The
         // shift by 6 and 2 brings it back to columns 2 to 5 and rows 2 to 5, where the green left
         // edge has become the top row. The order matters: shifted first, it would be turned away
         // from there.
         RotateMatrix(&matrix, 90 << 16, 0, 0);
         TranslateMatrix(&matrix, 6 << 16, 2 << 16);
         SetTrackMatrix(front, &matrix);
       },
       "rrrr....\n"
       "rrrr....\n"
       "rrgggg..\n"
       "rr????..\n"
       "..????..\n"
       "..bbbb..\n"},
      {"the whole movie larger and moved",
       [](Movie movie, const auto&, const auto& front) {
         // A higher layer lies further back, so the red square of layer 0 now covers the other
         // track.
         SetTrackLayer(front, 1);
         // The tracks together cover 6 by 6 pixels from the corner, and so does this box from
         // column 2 on. Everything therefore moves two columns to the right.
         const Rect box{0, 2, 6, 8};
         SetMovieBox(movie, &box);
       },
       "..rrrr..\n"
       "..rrrr..\n"
       "..rrrr?b\n"
       "..rrrr?b\n"
       "....g??b\n"
       "....g??b\n"},
  };
  for (const Case& c : cases) {
    const PictureMovie movie;
    // The last argument is the layer. The negative one puts the track before the other, which
    // stays in layer 0.
    const MemoryTrack back(movie, 'vide', {0, 0, 4, 4}), front(movie, 'vide', {2, 2, 6, 6}, -1);
    back.add(std::vector{red}, 100);
    front.add({green, blue}, 100);
    c.change(movie, back, front);
    MoviesTask(movie, 0);
    // The screen is read after a second pass, so what the first has drawn must also outlast one in
    // which nothing has changed.
    MoviesTask(movie, 0);
    EXPECT_EQ(screen(movie.port, 8, 6), c.expected) << c.name;
    // Wipes more than the 8 by 6 pixels that are compared, so that no case can pass with what an
    // earlier one has drawn.
    const Rect all{0, 0, 20, 20};
    SetPort(movie.port);
    EraseRect(&all);
  }
}

// The test sleeps as a client would: it asks how long it may wait, moves the stopped clock by that
// much and serves the movie again. Three pictures of 300 units, half a second each, must be seen
// in order with few passes.
TEST(Drawing, FollowsTheTime) {
  StoppedClock clock;
  const PictureMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
  for (const RGBColor& color : {red, green, blue}) track.add(std::vector{color}, 300);
  StartMovie(movie);
  std::string seen;
  TimeValue wait = 0;
  int passes = 0;
  // The limit of 20 passes ends the loop if the movie never gets done.
  for (; !IsMovieDone(movie) && passes < 20; ++passes) {
    MoviesTask(movie, 0);
    seen += screen(movie.port, 1, 1)[0];
    KMGetTimeUntilNextTask(&wait, 1000);
    // At least a millisecond must pass each time. With an answer of 0 the stopped clock would
    // stand still, and so would the movie.
    clock.advance(std::max(wait, 1) / 1000.0);
  }
  // The loop ends as soon as the movie is done, so one more pass draws what stands at its end.
  MoviesTask(movie, 0);
  seen += screen(movie.port, 1, 1)[0];
  // Passes that showed the same picture are folded together: "rrgbb" becomes "rgb", but a return
  // to an earlier color would remain and fail.
  seen.erase(std::unique(seen.begin(), seen.end()), seen.end());
  EXPECT_EQ(seen, "rgb");
  EXPECT_LT(passes, 10) << "it is served when the picture changes, and not much oftener";
  constexpr TimeValue aDay = 24 * 60 * 60 * 1000;
  KMGetTimeUntilNextTask(&wait, 1000);
  EXPECT_GT(wait, aDay) << "a movie that is over wants nothing";
  StopMovie(movie);
  // Green lasts from 300 to 600. A tenth of a second backward is 60 units, which leads from 310 to
  // 250, into the red picture.
  SetMovieTimeValue(movie, 310);
  MoviesTask(movie, 0);
  EXPECT_EQ(screen(movie.port, 1, 1), "g\n");
  SetMovieRate(movie, -normalSpeed);
  MoviesTask(movie, 0);
  clock.advance(0.1);
  MoviesTask(movie, 0);
  EXPECT_EQ(screen(movie.port, 1, 1), "r\n");

  // Backward, a track that ends early begins to be shown there.
  const MemoryTrack shorter(movie, 'vide', {0, 1, 1, 2});
  // The movie still runs backward here. At 750 this track has been over since 700, so its column
  // is empty. A tenth of a second later the time is 690 and it has a picture again.
  shorter.add(std::vector{green}, 700);
  SetMovieTimeValue(movie, 750);
  MoviesTask(movie, 0);
  MoviesTask(movie, 0);
  EXPECT_EQ(screen(movie.port, 2, 1), "b.\n");
  clock.advance(0.1);
  MoviesTask(movie, 0);
  EXPECT_EQ(screen(movie.port, 2, 1), "bg\n");
}

// Two tracks lie on the same pixel, green before red. Each change takes the green one away from
// it, and a single pass must then bring the red one out, though its own picture has not changed.
TEST(Drawing, ShowsAtOnceWhatLayBehindATrack) {
  constexpr std::pair<const char*, void (*)(Track)> changes[] = {
      {"hidden", [](Track track) { SetTrackEnabled(track, false); }},
      {"moved",
       [](Track track) {
         MatrixRecord matrix = identityMatrix;
         // One pixel to the right is enough to leave the pixel that is looked at.
         TranslateMatrix(&matrix, 1 << 16, 0);
         SetTrackMatrix(track, &matrix);
       }},
      {"behind the other", [](Track track) { SetTrackLayer(track, 1); }},
      {"removed", DisposeMovieTrack},
  };
  for (const auto& [name, change] : changes) {
    const StoppedClock clock;
    const PictureMovie movie;
    const MemoryTrack back(movie, 'vide', {0, 0, 1, 1}), front(movie, 'vide', {0, 0, 1, 1}, -1);
    back.add({red}, 600);
    front.add({green}, 600);
    // Lets the movie settle first, so that the pass after the change has nothing else to do.
    for (int i = 0; i < 3; ++i) MoviesTask(movie, 0);
    ASSERT_EQ(screen(movie.port, 1, 1), "g\n");
    change(front);
    MoviesTask(movie, 0);
    EXPECT_EQ(screen(movie.port, 1, 1), "r\n") << name;
  }
}

// Their rows may be shorter than those in memory, or end with bytes that are no pixels.
TEST(Drawing, FindsTheRowsOfUncompressedPictures) {
  const PictureMovie movie;
  // Four bytes a pixel: one unused, then red, green and blue. The lengths are given because the
  // data contain zero bytes, at which a plain literal would end.
  const std::string rows[] = {{"\0\xFF\0\0"
                               "\0\0\xFF\0"
                               "\0\0\0\xFF",
                               12},
                              {"\0\0\0\xFF"
                               "\0\xFF\0\0"
                               "\0\0\xFF\0",
                               12}};
  // The description stays the same and only the sample grows. Two rows take 24 bytes without an
  // end and 40 with one, so the second row starts at byte 12 or 20. If it were sought at the wrong
  // place, its colors would not be "brg".
  for (const std::string& end : {std::string(), std::string(8, '?')}) {
    const MemoryTrack track(movie, 'vide', {0, 0, 2, 3});
    const DescribedImage description(3, 2);
    track.add(description, rows[0] + end + rows[1] + end, 100);
    MoviesTask(movie, 0);
    EXPECT_EQ(screen(movie.port, 3, 2), "rgb\nbrg\n") << end;
    // Otherwise the track of the first round would still be showing in the second.
    DisposeMovieTrack(track);
  }
}

TEST(Drawing, LetsClientsBringPicturesFromTheirOwnWorld) {
  const PictureMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 2, 2});
  track.add({red, blue}, 100);
  GWorldPtr world = nullptr;
  const Rect bounds{0, 0, 2, 2};
  ASSERT_EQ(NewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
  // Called once the track has drawn into the client's world. The port that is current then is the
  // movie's, and the procedure doubles the picture there: 2 by 2 pixels become 4 by 4 from row 1
  // and column 2 on.
  const auto enlarge = [](Track, Word from) {
    constexpr Rect small{0, 0, 2, 2}, large{1, 2, 5, 6};
    CGrafPtr port = nullptr;
    GetPort(&port);
    CopyBits(*GetPortPixMap(from.to<GWorldPtr>()), *GetPortPixMap(port), &small, &large, copyMode, nullptr);
    return OSErr{noErr};
  };
  SetTrackGWorld(track, world, nullptr, enlarge, world);
  MoviesTask(movie, 0);
  EXPECT_EQ(screen(movie.port, 7, 5),
            ".......\n"
            "..rrbb.\n"
            "..rrbb.\n"
            "..rrbb.\n"
            "..rrbb.\n");
  // The track lets go of the world before it is disposed of.
  SetTrackGWorld(track, nullptr, nullptr, nullptr, nullptr);
  DisposeGWorld(world);
}

// Programs crashed.
TEST(Drawing, GoesOnWhenTheClientClosesAWorldThatItLent) {
  const PictureMovie movie;
  const MemoryTrack back(movie, 'vide', {0, 0, 1, 3}), front(movie, 'vide', {0, 1, 1, 3}, -1);
  back.add({red, red, red}, 100);
  front.add({green, blue}, 100);
  GWorldPtr buffer = nullptr, ofTrack = nullptr;
  const Rect bounds{0, 0, 1, 4};
  ASSERT_EQ(NewGWorld(&buffer, 32, &bounds, nullptr, nullptr, 0), noErr);
  ASSERT_EQ(NewGWorld(&ofTrack, 32, &bounds, nullptr, nullptr, 0), noErr);
  SetMovieBufferGWorld(movie, buffer, nullptr);
  SetTrackGWorld(front, ofTrack, nullptr, nullptr, nullptr);
  MoviesTask(movie, 0);
  DisposeGWorld(buffer);
  DisposeGWorld(ofTrack);
  // Has the whole movie drawn again, so the next pass needs both worlds after they are gone.
  UpdateMovie(movie);
  MoviesTask(movie, 0);
  // Column 0 shows the back track. Columns 1 and 2 belong to the front track, whose pictures went
  // into the lent world, and no track reaches column 3.
  EXPECT_EQ(screen(movie.port, 4, 1), "r...\n") << "nothing is seen of what the client had to bring";
}

TEST(Drawing, PutsTracksTogetherInTheClientsBuffer) {
  GWorldPtr own = nullptr;
  const Rect bounds{0, 0, 1, 4}, elsewhere{0, 0, 1, 3};
  ASSERT_EQ(NewGWorld(&own, 32, &bounds, nullptr, nullptr, 0), noErr);
  {
    const PictureMovie movie;
    const MemoryTrack back(movie, 'vide', {0, 0, 1, 3}), front(movie, 'vide', {0, 1, 1, 3}, -1);
    back.add(std::vector{red}, 100);
    front.add({green, blue}, 100);
    // Erasing first makes sure that the letters come from the passes that follow and are not left
    // from the look before. The port that was current is put back at the end.
    const auto look = [&](const char* expected) {
      const SavedWorld saved;
      SetPort(movie.port);
      EraseRect(&elsewhere);
      UpdateMovie(movie);
      for (int pass = 0; pass < 2; ++pass) MoviesTask(movie, 0);
      EXPECT_EQ(screen(movie.port, 4, 1), expected);
    };
    // Reads the client's buffer itself, to tell a movie composed there from one drawn straight to
    // the screen.
    const auto inOwn = [&](std::int16_t h) {
      RGBColor color{};
      GetPixel(*GetPortPixMap(own), h, 0, &color);
      return color;
    };
    // Without its green pixel the front track lets the red one through in column 1, so the tracks
    // have to be put together in a buffer.
    setMode(front, transparentMode, green);
    look("rrb.\n");
    SetMovieBufferGWorld(movie, own, nullptr);
    look("rrb.\n");
    EXPECT_EQ(inOwn(1), red);
    EXPECT_EQ(inOwn(2), blue);
    EXPECT_EQ(GetMovieStatus(movie, nullptr), noErr);
    // An opaque front track needs no buffer. The screen gets its green pixel, while the client's
    // buffer keeps the red one from before.
    setMode(front, copyMode, green);
    look("rgb.\n");
    EXPECT_EQ(inOwn(1), red) << "it is not needed now";
    setMode(front, transparentMode, blue);
    look("rgr.\n");
    EXPECT_EQ(inOwn(1), green);
    // From here the movie must compose elsewhere. The screen changes to red in column 1, but the
    // client's buffer keeps its green.
    SetMovieBufferGWorld(movie, nullptr, nullptr);
    setMode(front, transparentMode, green);
    look("rrb.\n");
    EXPECT_EQ(inOwn(1), green) << "it is the client's again";
    // The movie ends with the buffer still set, and the buffer is disposed of after it.
    SetMovieBufferGWorld(movie, own, nullptr);
    look("rrb.\n");
  }
  DisposeGWorld(own);  // the movie has left it alone
}

TEST(Drawing, CountsThePicturesOfASecond) {
  StoppedClock clock;
  const PictureMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
  // Each picture lasts 60 of 600 units, a tenth of a second, hence ten in a second.
  for (int i = 0; i < 30; ++i) track.add(std::vector{i % 2 ? red : green}, 60);
  const auto rate = [&](OSType which) {
    // Starts as a value that no check expects, so a property that was not written cannot pass for
    // 0.
    Fixed value = -1;
    EXPECT_EQ(
        KMGetComponentProperty(GetMediaHandler(track.media), 'time', which, sizeof value, &value, nullptr),
        noErr);
    return value / 65536.0;
  };
  EXPECT_EQ(rate('frte'), 10);
  EXPECT_EQ(rate('rrte'), 0);
  StartMovie(movie);
  // Twelve steps of 0.2 seconds make 2.4, within the three seconds of the movie. Each step covers
  // two pictures, so about five in a second can be drawn.
  for (int i = 0; i < 12; ++i, clock.advance(0.2)) MoviesTask(movie, 0);  // a slow machine
  EXPECT_NEAR(rate('rrte'), 5, 1);
  StopMovie(movie);
  EXPECT_EQ(rate('rrte'), 0);
}
