// Movies that show their pictures in a visual context.
#include "kinemo/movie_visuals.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <functional>
#include <thread>

#include "host/clock.h"
#include "host/fixed.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/port_state.h"
#include "host/testing/clock.h"
#include "host/testing/memory.h"
#include "movie/media_handlers.h"
#include "output/visual_context.h"
#include "tests/imagecodec/descriptions.h"
#include "tests/output/visual_movie.h"

namespace {

// Values of the property 'cmpf', which forces a compositor, and of 'cmpm', which tells the one in
// use. With 0 in 'cmpf' the movie chooses for itself; 'cmpm' is 3 while the movie draws into a
// port.
enum : std::uint32_t { fromImages = 1, byDrawing = 2 };

// Gives the largest difference of any one channel. Lists of different lengths give 1000, more than
// two bytes can differ by, so a missing or wrongly sized picture fails every tolerance used here.
// Two empty lists count as equal.
int largestDifference(const Pixels& a, const Pixels& b) {
  if (a.size() != b.size()) return 1000;
  int largest = 0;
  for (std::size_t i = 0; i < a.size(); ++i) largest = std::max(largest, std::abs(a[i] - b[i]));
  return largest;
}

// The mode belongs to the media handler, not to the track. What the colour means depends on the
// mode: the weight of each channel for blendMode, the colour to leave out for transparentMode.
void setMode(Track track, std::int32_t mode, RGBColor color = {}) {
  MediaSetGraphicsMode(GetMediaHandler(GetTrackMedia(track)), mode, &color);
}

// Only what the matte has black is seen: of this rectangle the left column is white.
void setMatte(Track track, const Rect& bounds) {
  const SavedWorld saved;
  GWorldPtr world = nullptr;
  // A failing ASSERT leaves this helper but not the test that called it, which then goes on
  // without a matte.
  ASSERT_EQ(NewGWorld(&world, 8, &bounds, nullptr, nullptr, 0), noErr);
  SetGWorld(world, nullptr);
  PaintRect(&bounds);
  // Bounds are top, left, bottom, right. For {1, 2, 4, 5} column 2 is erased to white, and columns
  // 3 and 4 stay black in rows 1 to 3, so the track shows through those six pixels.
  Rect left = bounds;
  left.right = static_cast<std::int16_t>(left.left + 1);
  EraseRect(&left);
  // The world is disposed of right after this, so the track has to keep a copy of the matte and
  // not the pixel map itself.
  SetTrackMatte(track, GetPortPixMap(world));
  DisposeGWorld(world);
}

// Makes a pixel buffer context whose images have the given format. The format is wrapped twice: a
// dictionary with the pixel format lies as the buffer attributes in the dictionary of the context.
Owned<KMVisualContext> contextFor(OSType format) {
  const auto one = [](MRStringRef key, const void* value) {
    // MRDictionaryCreate takes arrays of keys and values. With one entry the address of a single
    // variable serves as the array, so the key needs a variable of type const void* to point to.
    const void* const name = key;
    return Owned<MRDictionaryRef>(
        MRDictionaryCreate(nullptr, &name, &value, 1, &kMRObjectElements, &kMRObjectElements));
  };
  const auto code = static_cast<std::int32_t>(format);
  const Owned<MRNumberRef> wanted(MRNumberCreate(nullptr, kMRNumberSInt32, &code));
  const auto buffers = one(kVIPixelBufferPixelFormatTypeKey, wanted.get());
  const auto attributes = one(kKMVisualContextPixelBufferAttributesKey, buffers.get());
  Owned<KMVisualContext> context;
  // EXPECT and not ASSERT, since ASSERT can't be used in a function that returns a value. After a
  // failure the caller gets whatever is in context, which may be empty.
  EXPECT_EQ(KMPixelBufferContextCreate(nullptr, attributes, context.out()), noErr);
  return context;
}

// Takes the current image out of the context and fails the test if there is none. The result can
// still be empty then, which highBytesOf accepts and deepPixelOf does not.
Owned<VIPixelBufferRef> imageOf(KMVisualContext context) {
  Owned<VIPixelBufferRef> image;
  EXPECT_EQ(KMVisualContextCopyImageForTime(context, nullptr, nullptr, image.out()), noErr);
  EXPECT_TRUE(image);
  return image;
}

// Alpha, red, green and blue of a pixel with 16 bits for each.
std::array<int, 4> deepPixelOf(VIPixelBufferRef image, int x, int y) {
  // Rows may be longer than their pixels, so the step from row to row is the buffer's own count of
  // bytes. In a row, pixel x begins 4 * x numbers in: for x = 6 that is 24 numbers, or 48 bytes.
  // Big reads them with the high byte first, whatever the host's order.
  const auto* const row = static_cast<const char*>(VIPixelBufferGetBaseAddress(image)) +
                          static_cast<std::ptrdiff_t>(VIPixelBufferGetBytesPerRow(image)) * y;
  const auto* const pixel = reinterpret_cast<const Big<std::uint16_t>*>(row) + 4 * x;
  return {pixel[0], pixel[1], pixel[2], pixel[3]};
}

// Brings a deep image into the form of the 8 bit pictures, so that largestDifference can compare
// them: alpha is skipped, and of red, green and blue the high byte is kept, 0x8080 becoming 0x80.
// An empty image gives an empty list.
Pixels highBytesOf(VIPixelBufferRef image) {
  Pixels all;
  for (int y = 0; image && y < VIPixelBufferGetHeight(image); ++y) {
    for (int x = 0; x < VIPixelBufferGetWidth(image); ++x) {
      const std::array<int, 4> pixel = deepPixelOf(image, x, y);
      for (std::size_t i = 1; i < 4; ++i) all.push_back(pixel[i] >> 8);
    }
  }
  return all;
}

// A count that the library prints for debuggers.
int countOf(Movie movie, const std::string& name) {
  // The dump goes to stderr, so it is caught there and searched as text.
  testing::internal::CaptureStderr();
  GDBDumpVisualStats(movie);
  const std::string printed = testing::internal::GetCapturedStderr();
  // Spaces at the front of the name are part of the search, so a longer name that merely ends in
  // the same way does not match in its place.
  const std::size_t place = printed.find(name + " = ");
  EXPECT_NE(place, std::string::npos) << printed;
  // The number begins behind the name and the three characters of the equals sign with its spaces;
  // atoi stops at the first character that is no digit. -1 stands for a count that was not
  // printed.
  return place == std::string::npos ? -1 : std::atoi(printed.c_str() + place + name.size() + 3);
}

}  // namespace

// Both compositors show what the movie draws into a port, within rounding.
TEST(MovieVisuals, PicturesAreThoseOfAPort) {
  // Each arrangement is applied to a fresh movie after both tracks have got their pictures and
  // before anything is drawn. Lower layers lie in front, so the back track starts in layer 1 and
  // the front one in layer 0.
  const struct {
    const char* name;
    std::function<void(Movie, Track back, Track front)> arrange;
  } cases[] = {
      {"one before the other", [](Movie, Track, Track) {}},
      {"translucent",
       [](Movie, Track, Track front) {
         setMode(front, blendMode, {0x8000, 0x8000, 0x8000});
       }},
      {"without one colour", [](Movie, Track, Track front) { setMode(front, transparentMode, green); }},
      {"turned",
       [](Movie, Track, Track front) {
         // Matrices hold Fixed numbers with 16 bits of fraction: this turns by 30 degrees around
         // the origin and then moves the result by 5 and 2. Slanted edges don't fall on whole
         // pixels, which is where two ways of drawing would differ first.
         MatrixRecord matrix = identityMatrix;
         RotateMatrix(&matrix, 30 * 0x10000, 0, 0);
         TranslateMatrix(&matrix, 5 * 0x10000, 2 * 0x10000);
         SetTrackMatrix(front, &matrix);
       }},
      {"larger, and cut off on all sides",
       [](Movie movie, Track, Track front) {
         MatrixRecord matrix = identityMatrix;
         // The track of 8 by 5 becomes 24 by 12.5, since 5 * 0x8000 is 2.5. Moved by -7 and -2 it
         // reaches from -7 to 17 and from -2 to 10.5, beyond the clip of 12 by 8 on each side.
         ScaleMatrix(&matrix, 3 * 0x10000, 5 * 0x8000, 0, 0);
         TranslateMatrix(&matrix, -7 * 0x10000, -2 * 0x10000);
         SetTrackMatrix(front, &matrix);
         const Rect box{0, 0, 8, 12};
         const OwnedRgn clip(NewRgn());
         RectRgn(clip.get(), &box);
         SetMovieClipRgn(movie, clip.get());
       }},
      {"the other way round",
       [](Movie, Track back, Track front) {
         SetTrackLayer(back, -1);
         SetTrackLayer(front, 1);
       }},
      {"somewhere else",
       [](Movie movie, Track, Track) {
         // The box is 10 by 6, so the movie of 12 by 8 is made smaller as well as moved.
         const Rect box{3, 2, 9, 12};
         SetMovieBox(movie, &box);
       }},
      {"clipped",
       [](Movie, Track, Track front) {
         const OwnedRgn clip(NewRgn());
         SetRectRgn(clip.get(), 1, 1, 4, 3);
         SetTrackClipRgn(front, clip.get());
       }},
      {"cut off",
       [](Movie movie, Track, Track) {
         const OwnedRgn clip(NewRgn()), hole(NewRgn());
         // The clip gets a hole in its middle and so can't be handled as a rectangle.
         SetRectRgn(clip.get(), 1, 0, 9, 7);
         SetRectRgn(hole.get(), 4, 2, 6, 5);
         DiffRgn(clip.get(), hole.get(), clip.get());
         SetMovieClipRgn(movie, clip.get());
       }},
      {"behind a matte",
       [](Movie, Track, Track front) {
         setMatte(front, {1, 2, 4, 5});
       }},
      {"turned behind a matte",
       [](Movie, Track, Track front) {
         setMatte(front, {1, 2, 4, 5});
         setMode(front, blendMode, {0x8000, 0x8000, 0x8000});
         MatrixRecord matrix = identityMatrix;
         RotateMatrix(&matrix, 30 * 0x10000, 0, 0);
         TranslateMatrix(&matrix, 5 * 0x10000, 2 * 0x10000);
         SetTrackMatrix(front, &matrix);
       }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const VisualMovie movie;
    const MemoryTrack back(movie, 'vide', {0, 0, 8, 12}, 1), front(movie, 'vide', {2, 3, 7, 11}, 0);
    back.add({red, blue}, 100);
    front.add({green, white, black}, 100);
    c.arrange(movie, back, front);
    // The reference is drawn into the port while the movie has no context yet. All pictures below
    // are compared with this one.
    MoviesTask(movie, 0);
    const Pixels drawn = movie.drawn();
    ASSERT_EQ(SetMovieVisualContext(movie, movie.context), noErr);
    for (const std::uint32_t compositor : {fromImages, byDrawing}) {
      ASSERT_EQ(movie.set('cmpf', compositor), noErr);
      MoviesTask(movie, 0);
      // Without this a movie that fell back to the other compositor would pass, since both are to
      // give the same picture.
      EXPECT_EQ(movie.get<std::uint32_t>('cmpm'), compositor);
      EXPECT_LE(largestDifference(VisualMovie::pixelsOf(movie.image()), drawn), 2) << compositor;
    }
    // The same when the tracks draw into worlds of their own.
    KMVisualContextSetAttribute(movie.context, MRLiteral("VisualContextForceMediaHandlersToTargetGWorld"),
                                kMRBooleanTrue);
    // Leaving the context and coming back connects the tracks anew, now with the attribute in
    // force.
    SetMovieVisualContext(movie, nullptr);
    SetMovieVisualContext(movie, movie.context);
    movie.set('cmpf', std::uint32_t{fromImages});
    MoviesTask(movie, 0);
    std::uint32_t way = 0;
    KMGetTrackProperty(front, 'visu', 'trmd', sizeof way, &way, nullptr);
    // 1 is the way of a track that draws into a world of its own. If the attribute had no effect,
    // the comparison below would still succeed, so the way is checked by itself.
    EXPECT_EQ(way, 1u);
    EXPECT_LE(largestDifference(VisualMovie::pixelsOf(movie.image()), drawn), 2);
    // Media handlers that begin anew find their way.
    EXPECT_EQ(CallMediaGetMovieComplete(front.media, 0), noErr);
    MoviesTask(movie, 0);
    EXPECT_LE(largestDifference(VisualMovie::pixelsOf(movie.image()), drawn), 2);
    // The same in more bits.
    const Owned<KMVisualContext> deep = contextFor('b64a');
    SetMovieVisualContext(movie, deep);
    MoviesTask(movie, 0);
    // The context has 16 bits for each colour and the port has 8, so just the high bytes can be
    // compared.
    EXPECT_LE(largestDifference(highBytesOf(imageOf(deep)), drawn), 2);
  }
}

// What has changed since the last picture is seen in the next one, and nothing more of what was there.
TEST(MovieVisuals, PicturesFollowChanges) {
  // Each change is made after a first picture has been shown, so that leftovers of that picture
  // would be seen in the next.
  const struct {
    const char* name;
    std::function<void(Movie, Track back, Track front)> change;
  } cases[] = {
      {"nothing plays",
       [](Movie movie, Track, Track) {
         // The empty segment pushes the pictures back by 10, and time 5 lies inside it.
         InsertEmptyMovieSegment(movie, 0, 10);
         SetMovieTimeValue(movie, 5);
       }},
      {"one box after the other",
       [](Movie movie, Track, Track) {
         // The second box lies inside the first, so what the first one showed around it has to go.
         for (const Rect& box : {Rect{1, 1, 15, 19}, Rect{2, 3, 7, 9}}) {
           SetMovieBox(movie, &box);
           MoviesTask(movie, 0);
         }
       }},
      {"translucent, drawn again",
       [](Movie movie, Track back, Track front) {
         SetTrackEnabled(back, false);
         setMode(front, blendMode, {0x4000, 0x4000, 0x4000});
         // If a pass drew over the result of the one before, the track would get denser each time:
         // a quarter after one pass, 1 - (3/4)^2 = 7/16 after two.
         for (int pass = 0; pass < 2; ++pass) MoviesTask(movie, 0);
         constexpr std::uint32_t byDrawingOnly = 3;
         KMSetMovieProperty(movie, 'visu', 'cmpf', sizeof byDrawingOnly, &byDrawingOnly);
       }},
      {"moved while nobody saw it",
       [](Movie movie, Track back, Track front) {
         // Two corners stay where they are, and the movie as large as it is.
         const OwnedRgn clip(NewRgn()), corner(NewRgn());
         SetRectRgn(clip.get(), 0, 0, 1, 1);
         SetRectRgn(corner.get(), 11, 7, 12, 8);
         UnionRgn(clip.get(), corner.get(), clip.get());
         SetTrackClipRgn(back, clip.get());
         MoviesTask(movie, 0);
         SetMovieActive(movie, false);
         const MatrixRecord matrix = identityMatrix;
         // Identity removes the offset of 3 and 2, so the front track jumps to the corner while
         // the movie is inactive. The place it left has to be cleared although no picture was made
         // in between.
         SetTrackMatrix(front, &matrix);
         SetMovieActive(movie, true);
       }},
      {"clipped in larger pixels than its own",
       [](Movie movie, Track back, Track front) {
         SetTrackEnabled(back, false);
         // Dimensions are Fixed, so the track is 2 by 3 of its own pixels, and the clip leaves the
         // right one of its two columns. The box then makes these pixels much larger, and the edge
         // of the clip has to grow with them.
         SetTrackDimensions(front, 2 << 16, 3 << 16);
         const OwnedRgn clip(NewRgn());
         SetRectRgn(clip.get(), 1, 0, 2, 3);
         SetTrackClipRgn(front, clip.get());
         const Rect box{0, 0, 12, 20};
         SetMovieBox(movie, &box);
       }},
  };
  for (const auto& c : cases) {
    for (const std::uint32_t compositor : {fromImages, byDrawing}) {
      SCOPED_TRACE(testing::Message() << c.name << ", compositor " << compositor);
      const VisualMovie movie;
      const MemoryTrack back(movie, 'vide', {0, 0, 8, 12}, 1), front(movie, 'vide', {2, 3, 7, 11}, 0);
      back.add({red, blue}, 100);
      front.add({green, blue, black}, 100);
      movie.set('cmpf', compositor);
      SetMovieVisualContext(movie, movie.context);
      MoviesTask(movie, 0);
      c.change(movie, back, front);
      MoviesTask(movie, 0);
      // The image is taken before the port is set, because a port suspends the context. After that
      // the same movie draws the reference itself, in the state that the change has left.
      const Owned<VIPixelBufferRef> image = movie.image();
      SetMovieGWorld(movie, movie.port, nullptr);
      MoviesTask(movie, 0);
      const Pixels drawn = movie.drawn();
      // A context may have no image when nothing plays. That counts as all white, like a port with
      // nothing drawn in it.
      EXPECT_LE(largestDifference(image ? VisualMovie::pixelsOf(image) : Pixels(drawn.size(), 255), drawn),
                2);
    }
  }
}

// All of a track is seen, and nothing beside it, whatever its edges are rounded from.
TEST(MovieVisuals, PicturesFillTheirTracks) {
  // Both cases put edges between two pixels. 17 columns at 0x8000, a half, are 8.5 wide. Columns 2
  // to 6 at 0xC000, three quarters, reach from 1.5 to 4.5.
  const struct {
    const char* name;
    std::int16_t track;
    std::size_t picture;
    Fixed scale;
    std::int16_t left, right;  // of the part that is not clipped
  } cases[] = {{"an odd half of a stretched picture", 17, 5, 0x8000, 0, 17},
               {"a part of a smaller one", 8, 8, 0xC000, 2, 6}};
  for (const auto& c : cases) {
    // Here 0 stands for the port: no context is set, and the pixels come from movie.drawn().
    for (const std::uint32_t compositor : {0u, std::uint32_t{fromImages}, std::uint32_t{byDrawing}}) {
      SCOPED_TRACE(testing::Message() << c.name << ", compositor " << compositor);
      const VisualMovie movie;
      const MemoryTrack track(movie, 'vide', {0, 0, 1, c.track});
      track.add(std::vector<RGBColor>(c.picture, red), 10);
      const OwnedRgn clip(NewRgn());
      SetRectRgn(clip.get(), c.left, 0, c.right, 1);
      SetTrackClipRgn(track, clip.get());
      MatrixRecord matrix = identityMatrix;
      ScaleMatrix(&matrix, c.scale, 0x10000, 0, 0);
      SetMovieMatrix(movie, &matrix);
      movie.set('cmpf', compositor);
      if (compositor != 0) SetMovieVisualContext(movie, movie.context);
      MoviesTask(movie, 0);
      const Pixels pixels = compositor == 0 ? movie.drawn() : VisualMovie::pixelsOf(movie.image());
      ASSERT_FALSE(pixels.empty());
      // The track is red and an uncovered pixel would be white, so a green value of 0 proves that
      // the track covers the pixel entirely. Even a faint mix at an edge would show.
      for (std::size_t i = 0; i < pixels.size(); i += 3) EXPECT_EQ(pixels[i + 1], 0) << i / 3;
    }
  }
}

// What a client takes out of a context and compresses again does not get darker, whatever format it asks for.
TEST(MovieVisuals, PicturesStayAsBrightWhenTheyAreCompressedAgain) {
  constexpr std::uint16_t grey = 0x8080;
  constexpr std::int16_t size = 16;
  for (const OSType format :
       {OSType{32}, OSType{'BGRA'}, OSType{'2vuy'}, OSType{'v308'}, OSType{'b64a'}, OSType{'v210'}}) {
    for (const std::uint32_t compositor : {fromImages, byDrawing}) {
      for (const bool isWhole : {true, false}) {
        SCOPED_TRACE(testing::Message() << std::hex << format << ", compositor " << compositor
                                        << (isWhole ? "" : ", over a background"));
        const VisualMovie movie;
        const MemoryTrack track(movie, 'vide', {0, 0, 1, size});
        track.add(std::vector<RGBColor>(size, {grey, grey, grey}), 10);
        // Blending with full weight looks like copying, but makes the movie put the track over its
        // background instead of passing it on whole.
        if (!isWhole) setMode(track, blendMode, {0xFFFF, 0xFFFF, 0xFFFF});
        const Owned<KMVisualContext> context = contextFor(format);
        movie.set('cmpf', compositor);
        SetMovieVisualContext(movie, context);
        MoviesTask(movie, 0);
        Owned<VIPixelBufferRef> image;
        ASSERT_EQ(KMVisualContextCopyImageForTime(context, nullptr, nullptr, image.out()), noErr);
        ASSERT_NE(image.get(), nullptr);
        // The formats must come out as asked for. Otherwise the loop would test the same one again
        // and again.
        ASSERT_EQ(VIPixelBufferGetPixelFormatType(image), format);

        int compressed = -1;
        // The session hands each finished frame to this callback, which keeps one byte of it.
        // Pixels have four bytes with alpha first, so the fourth begins at 12 and its green is at
        // 14. The start value of -1 fails the test if no frame arrives.
        const ICMEncodedFrameOutputRecord output{
            [](Word result, ICMCompressionSessionRef, OSErr, ICMEncodedFrame frame, void*) -> OSErr {
              *result.to<int*>() = ICMEncodedFrameGetDataPtr(frame)[3 * 4 + 2];  // the green of the fourth
              return noErr;
            },
            &compressed, nullptr};
        Owned<ICMCompressionSessionRef> session;
        ASSERT_EQ(ICMCompressionSessionCreate(nullptr, size, 1, 'raw ', 600, nullptr, nullptr, &output,
                                              session.out()),
                  noErr);
        ASSERT_EQ(ICMCompressionSessionEncodeFrame(session, image, 0, 10, 3, nullptr, nullptr, 0), noErr);
        // The session may hold frames back, so it has to finish them before the byte is looked at.
        ASSERT_EQ(ICMCompressionSessionCompleteFrames(session, true, 0, 0), noErr);
        EXPECT_NEAR(compressed, grey >> 8, 2);
      }
    }
  }
}

// Film people grade with them.
TEST(MovieVisuals, ClientsGetAllBitsOfEachColor) {
  const VisualMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 2});
  const TestDescription description('b48r', 2, 1);
  // Two pixels with three numbers of 16 bits each, high byte first. The bytes differ from one
  // another, so a lost low byte or a swapped channel shows.
  const std::string pixels("\x12\x34\x56\x78\x9A\xBC\xFE\xDC\xBA\x98\x76\x54", 12), opaque("\xFF\xFF", 2);
  track.add(reinterpret_cast<Handle>(description.get()), pixels, 10);
  const Owned<KMVisualContext> context = contextFor('b64a');
  SetMovieVisualContext(movie, context);
  MoviesTask(movie, 0);
  Owned<VIPixelBufferRef> image;
  ASSERT_EQ(KMVisualContextCopyImageForTime(context, nullptr, nullptr, image.out()), noErr);
  ASSERT_NE(image.get(), nullptr);
  ASSERT_EQ(VIPixelBufferGetPixelFormatType(image), OSType{'b64a'});
  const std::string got(static_cast<const char*>(VIPixelBufferGetBaseAddress(image)), 16);
  // The client's format puts an alpha of 16 bits before the three colours: 8 bytes for each pixel,
  // 16 for both, with the colours unchanged.
  EXPECT_EQ(got, opaque + pixels.substr(0, 6) + opaque + pixels.substr(6));

  // Also of those of phones that were held upright or upside down, and of a part.
  const MatrixRecord places[] = {{0, fixedOne, 0, -fixedOne, 0, 0, fixedOne, 0, 1 << 30},
                                 {-fixedOne, 0, 0, 0, -fixedOne, 0, 2 * fixedOne, fixedOne, 1 << 30}};
  // The first matrix sends x, y to 1 - y, x: the second pixel comes to lie under the first, and
  // the image is 1 wide and 2 high. The other one sends them to 2 - x, 1 - y, which swaps the two
  // pixels in their row.
  for (const MatrixRecord& place : places) {
    const bool isUpright = place.a == 0;
    SetTrackMatrix(track, &place);
    MoviesTask(movie, 0);
    ASSERT_EQ(KMVisualContextCopyImageForTime(context, nullptr, nullptr, image.out()), noErr);
    ASSERT_EQ(VIPixelBufferGetHeight(image), isUpright ? 2 : 1);
    const auto* const first = static_cast<const char*>(VIPixelBufferGetBaseAddress(image));
    // The second pixel of the image is one row down if it is upright, else 8 bytes to the right.
    // Both comparisons skip the 2 bytes of alpha.
    const auto* const second = first + (isUpright ? VIPixelBufferGetBytesPerRow(image) : 8);
    EXPECT_EQ(std::string(first + 2, 6), pixels.substr(isUpright ? 0 : 6, 6));
    EXPECT_EQ(std::string(second + 2, 6), pixels.substr(isUpright ? 6 : 0, 6));
  }
  const OwnedRgn part(NewRgn());
  // Leaves column 1, so the image is one pixel wide and holds the second pixel, bytes 6 to 11 of
  // the source.
  SetRectRgn(part.get(), 1, 0, 2, 1);
  SetTrackMatrix(track, nullptr);
  SetMovieClipRgn(movie, part.get());
  MoviesTask(movie, 0);
  ASSERT_EQ(KMVisualContextCopyImageForTime(context, nullptr, nullptr, image.out()), noErr);
  ASSERT_EQ(VIPixelBufferGetWidth(image), 1);
  EXPECT_EQ(std::string(static_cast<const char*>(VIPixelBufferGetBaseAddress(image)) + 2, 6),
            pixels.substr(6));
  SetMovieClipRgn(movie, nullptr);

  // Also of pictures that the movie stretches.
  SetTrackDimensions(track, 4 * 0x10000, 0x10000);
  MoviesTask(movie, 0);
  ASSERT_EQ(KMVisualContextCopyImageForTime(context, nullptr, nullptr, image.out()), noErr);
  ASSERT_EQ(VIPixelBufferGetWidth(image), 4);
  // Four pixels of 8 bytes. The outer ones must be exactly those of the source: the first has its
  // colours at byte 2, the last, which begins at 24, at byte 26. The two between them may be
  // mixtures and are not compared.
  const std::string stretched(static_cast<const char*>(VIPixelBufferGetBaseAddress(image)), 32);
  EXPECT_EQ(stretched.substr(2, 6), pixels.substr(0, 6));
  EXPECT_EQ(stretched.substr(26), pixels.substr(6));

  // Also of colours that the movie adjusts.
  EXPECT_EQ(movie.set('vbrt', 0.001F), noErr);
  ASSERT_EQ(KMVisualContextCopyImageForTime(context, nullptr, nullptr, image.out()), noErr);
  const auto* const numbers = static_cast<const Big<std::uint16_t>*>(VIPixelBufferGetBaseAddress(image));
  // 0.001 of 65535 is about 65.5, which makes 4660 into 4725.5. A step with 8 bits is 257 of these
  // units, so a change this small would be lost there. Number 0 is the alpha, number 1 the red.
  EXPECT_NEAR(numbers[1], 0x1234 + 0.001 * 0xFFFF, 1);
}

// Also where several tracks are put together.
TEST(MovieVisuals, MixedPicturesKeepAllBitsOfEachColor) {
  // In the order of deepPixelOf, alpha first. The colours are those of the front track's pixels
  // below.
  constexpr std::array<int, 4> own{0xFFFF, 0x1234, 0x5678, 0x9ABC};
  // Turns around 6, 4, the middle of the track of 12 by 8, so that the pixel looked at below stays
  // inside it.
  const auto turn = [](Track track) {
    MatrixRecord matrix = identityMatrix;
    RotateMatrix(&matrix, 30 * 0x10000, 6 * 0x10000, 4 * 0x10000);
    SetTrackMatrix(track, &matrix);
  };
  const struct {
    const char* name;
    std::function<void(Movie, Track)> arrange;
    int share;  // of the picture, in 65535ths; the rest is white
  } cases[] = {{"turned", [&](Movie, Track track) { turn(track); }, 0xFFFF},
               {"clipped",
                [](Movie movie, Track) {
                  const OwnedRgn clip(NewRgn()), corner(NewRgn());
                  SetRectRgn(clip.get(), 0, 0, 12, 8);
                  SetRectRgn(corner.get(), 0, 0, 2, 2);
                  // A rectangle without one corner is no rectangle any more, so a plain crop won't
                  // do. The pixel at 6, 4 is far from the missing corner.
                  DiffRgn(clip.get(), corner.get(), clip.get());
                  SetMovieClipRgn(movie, clip.get());
                },
                0xFFFF},
               {"behind a matte",
                [](Movie, Track track) {
                  setMatte(track, {0, 0, 8, 12});
                },
                0xFFFF},
               {"translucent",
                [](Movie, Track track) {
                  setMode(track, blendMode, {0x4000, 0x4000, 0x4000});
                },
                0x4000},
               {"turned, with alpha values, translucent",
                [&](Movie, Track track) {
                  turn(track);
                  // The 'b48r' pictures bring no alpha of their own and count as opaque, so the
                  // share is the same as for blendMode.
                  setMode(track, straightAlphaBlendMode, {0x4000, 0x4000, 0x4000});
                },
                0x4000}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const VisualMovie movie;
    const MemoryTrack back(movie, 'vide', {0, 0, 8, 12}, 1), front(movie, 'vide', {0, 0, 8, 12}, 0);
    back.add({white}, 10);
    const TestDescription description('b48r', 12, 8);
    std::string pixels;
    // None of these bytes is zero, so the literal can be appended without a length. That makes 96
    // pixels of 6 bytes.
    for (int i = 0; i < 12 * 8; ++i) pixels += "\x12\x34\x56\x78\x9A\xBC";
    front.add(reinterpret_cast<Handle>(description.get()), pixels, 10);
    c.arrange(movie, front);
    const Owned<KMVisualContext> context = contextFor('b64a');
    SetMovieVisualContext(movie, context);
    MoviesTask(movie, 0);
    const std::array<int, 4> middle = deepPixelOf(imageOf(context), 6, 4);
    // White is mixed with the track by its share. For red at 0x4000: 65535 + (4660 - 65535) * 0.25
    // is about 50316. The tolerance of 1 is far below a step of 8 bits, 257, so a single
    // intermediate picture with fewer bits would fail.
    for (std::size_t i = 0; i < 4; ++i)
      EXPECT_NEAR(middle[i], 0xFFFF + (own[i] - 0xFFFF) * (c.share / 65535.0), 1) << i;
  }
}

// Pictures that do not cover all: what is behind them, or nothing of the last picture.
TEST(MovieVisuals, WhatIsBehindATrackIsSeenThroughIt) {
  const VisualMovie movie;
  const MemoryTrack back(movie, 'vide', {0, 0, 1, 4}, 1), front(movie, 'vide', {0, 0, 1, 4});
  back.add({red}, 20);
  const TestDescription description('raw ', 2, 1, 32);
  // The lengths are needed because the strings contain zero bytes. Pixels are alpha, red, green,
  // blue: one is opaque green, the other has neither alpha nor colour.
  const std::string green("\xFF\0\xFF\0", 4), nothing("\0\0\0\0", 4);
  front.add(reinterpret_cast<Handle>(description.get()), green + nothing, 10);
  front.add(reinterpret_cast<Handle>(description.get()), nothing + nothing, 10);
  const auto shownAt = [&](TimeValue time) {
    SetMovieTimeValue(movie, time);
    MoviesTask(movie, 0);
    // While the movie draws into its port there is no image to take, and the port itself is read.
    const Pixels pixels =
        movie.get<std::uint32_t>('cmpm') == 3 ? movie.drawn() : VisualMovie::pixelsOf(movie.image());
    std::string letters;
    // One letter for each pixel: r or g if that channel is nearly full, a question mark for
    // mixtures and for black. Red is tested first, so white would count as r too.
    for (std::size_t i = 0; i + 2 < pixels.size(); i += 3)
      letters += pixels[i] > 250 ? 'r' : pixels[i + 1] > 250 ? 'g' : '?';
    return letters;
  };
  for (const std::uint32_t compositor : {0u, std::uint32_t{fromImages}, std::uint32_t{byDrawing}}) {
    SCOPED_TRACE(compositor);
    if (compositor != 0) SetMovieVisualContext(movie, movie.context);
    movie.set('cmpf', compositor);
    constexpr std::int32_t alpha = 256;
    setMode(front, alpha);
    // The two pixels are stretched over four columns: green on the left, mixtures in the middle,
    // and the red track seen on the right where alpha is zero.
    EXPECT_EQ(shownAt(0), "g??r");
    // The second picture is transparent all over. Any green here would be left from the first.
    EXPECT_EQ(shownAt(15), "rrrr");
    setMode(front, copyMode);
    // The matte covers columns 1 and 2, and its left column is white, so the front track is seen
    // in column 2 alone.
    setMatte(front, {0, 1, 1, 3});
    EXPECT_EQ(shownAt(0), "rr?r");  // black, since the second picture's pixel has no colour
    SetTrackMatte(front, nullptr);
    // Copying ignores alpha: without the matte the front track covers everything, and no red is
    // left.
    EXPECT_EQ(shownAt(0), "g???");
  }
}

TEST(MovieVisuals, FramesComeAtTheirTimes) {
  const VisualMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
  track.add({red}, 10);
  track.add({green}, 10);
  ASSERT_EQ(SetMovieVisualContext(movie, movie.context), noErr);
  for (const std::uint32_t compositor : {fromImages, byDrawing}) {
    movie.set('cmpf', compositor);
    const auto seenAt = [&](TimeValue time) {
      SetMovieTimeValue(movie, time);
      MoviesTask(movie, 0);
      return VisualMovie::pixelsOf(movie.image());
    };
    const Pixels isRed{255, 0, 0}, isGreen{0, 255, 0};
    EXPECT_EQ(seenAt(0), isRed);
    EXPECT_EQ(seenAt(15), isGreen);
    // Going back has to bring the earlier picture again, not keep the later one.
    EXPECT_EQ(seenAt(5), isRed);
    // The image has been taken and nothing has changed since, so there is no new one to announce.
    EXPECT_FALSE(KMVisualContextIsNewImageAvailable(movie.context, nullptr));
  }
}

// One colour lies behind the tracks, another one beside them.
TEST(MovieVisuals, BackgroundsChange) {
  for (const std::uint32_t compositor : {fromImages, byDrawing}) {
    const VisualMovie movie;
    // The tracks take columns 0 and 2; column 1 between them belongs to the movie but to no track.
    const MemoryTrack left(movie, 'vide', {0, 0, 1, 1}), right(movie, 'vide', {0, 2, 1, 3});
    for (const MemoryTrack* const track : {&left, &right}) {
      track->add({black}, 10);
      setMode(*track, blendMode, {0x8000, 0x8000, 0x8000});
    }
    movie.set('cmpf', compositor);
    SetMovieVisualContext(movie, movie.context);
    MoviesTask(movie, 0);
    // Set after the first picture, so the colours must replace what was already put together. Blue
    // goes behind the tracks and red beside them, where 'mbxd' has to be on as well.
    movie.set('bclr', ARGBColor{0xFFFF, 0, 0, 0xFFFF});
    movie.set('mbxc', ARGBColor{0xFFFF, 0xFFFF, 0, 0});
    movie.set('mbxd', true);
    MoviesTask(movie, 0);
    // Black with half weight over blue leaves 127 of 255 in columns 0 and 2. The gap shows plain
    // red.
    EXPECT_LE(largestDifference(VisualMovie::pixelsOf(movie.image()), {0, 0, 127, 255, 0, 0, 0, 0, 127}), 2)
        << compositor;
  }
}

// A movie that stops moves on to a picture that was shown ahead of its time, but not to one of another
// moment.
TEST(MovieVisuals, StopWhereTheyAre) {
  constexpr Fixed forwards = 0x10000;
  // play brings the movie to a moment at which the last image taken belongs to another time or to
  // the same long picture. end is the time that StopMovie must leave.
  const struct {
    const char* name;
    Fixed rate;
    std::function<void(const VisualMovie&, StoppedClock*)> play;
    TimeValue end;
  } cases[] = {
      {"after a jump back", forwards,
       [](const VisualMovie& movie, StoppedClock*) {
         SetMovieTimeValue(movie, 400);
         MoviesTask(movie, 0);
         // Taking the image makes the picture at 400 the last one seen. Stopping must not bring
         // the movie back to it.
         movie.image();
         SetMovieTimeValue(movie, 100);
       },
       100},
      {"after a jump back, of which the client has not seen the picture", forwards,
       [](const VisualMovie& movie, StoppedClock*) {
         SetMovieTimeValue(movie, 400);
         MoviesTask(movie, 0);
         movie.image();
         SetMovieTimeValue(movie, 100);
         // Now a picture for 100 is waiting that nobody has taken, while the last one taken is
         // still that of 400.
         MoviesTask(movie, 0);
       },
       100},
      {"in the next round", forwards,
       [](const VisualMovie& movie, StoppedClock* clock) {
         // At 600 units a second, 0.75 seconds lead to 450, where an image is taken. Another 0.5
         // lead to 750, which is 150 in the second round of the 600 units. The image at 450 has
         // the higher time but belongs to the round before.
         SetTimeBaseFlags(GetMovieTimeBase(movie), timeBaseLoops);
         clock->advance(0.75);
         MoviesTask(movie, 0);
         movie.image();
         clock->advance(0.5);
       },
       150},
      {"backwards in a long picture", -forwards,
       [](const VisualMovie& movie, StoppedClock* clock) {
         // From 550 back by 0.25 seconds, or 150 units, to 400. That is inside the blue picture
         // from 300 to 600, so the same picture is on show and the time must stay where it is.
         SetMovieTimeValue(movie, 550);
         MoviesTask(movie, 0);
         movie.image();
         clock->advance(0.25);
         MoviesTask(movie, 0);
       },
       400},
  };
  for (const auto& c : cases) {
    for (const std::uint32_t compositor : {fromImages, byDrawing}) {
      SCOPED_TRACE(testing::Message() << c.name << ", compositor " << compositor);
      StoppedClock clock;
      const VisualMovie movie;
      const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
      track.add({red}, 300);
      track.add({blue}, 300);
      movie.set('cmpf', compositor);
      SetMovieVisualContext(movie, movie.context);
      SetMovieRate(movie, c.rate);
      c.play(movie, &clock);
      StopMovie(movie);
      EXPECT_EQ(GetMovieTime(movie, nullptr), c.end);
    }
  }
}

TEST(MovieVisuals, APortSuspendsTheContext) {
  const VisualMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
  track.add({red}, 10);
  // Starts with a real context, so that the null expected below must have been written by the
  // call.
  KMVisualContext context = movie.context;
  EXPECT_EQ(GetMovieVisualContext(movie, &context), movieDrawsIntoPort);
  EXPECT_EQ(context, nullptr);
  EXPECT_EQ(movie.get<std::uint32_t>('cmpm'), 3u);

  SetMovieVisualContext(movie, movie.context);
  CGrafPtr placeholder = nullptr, port = nullptr;
  GetMovieGWorld(movie, &placeholder, nullptr);
  // With a context the movie reports a port that isn't the client's. Giving this placeholder back
  // later means going on with the context.
  EXPECT_NE(placeholder, movie.port);
  // No port at all leaves the context in place too.
  SetMovieGWorld(movie, nullptr, nullptr);
  EXPECT_EQ(GetMovieVisualContext(movie, &context), noErr);
  EXPECT_EQ(context, movie.context);
  // Clients put back what they were told, whatever the movie draws into.
  for (const std::uint32_t compositor : {byDrawing, fromImages}) {
    movie.set('cmpf', compositor);
    SetMovieGWorld(movie, placeholder, nullptr);
    MoviesTask(movie, 0);
    EXPECT_EQ(VisualMovie::pixelsOf(movie.image()), (Pixels{255, 0, 0}));
  }

  SetMovieGWorld(movie, movie.port, nullptr);
  EXPECT_EQ(GetMovieVisualContext(movie, &context), movieDrawsIntoPort);
  GetMovieGWorld(movie, &port, nullptr);
  EXPECT_EQ(port, movie.port);
  MoviesTask(movie, 0);
  EXPECT_EQ(movie.drawn(), (Pixels{255, 0, 0}));
  // The context is suspended and hands out nothing while the port is drawn into.
  EXPECT_EQ(movie.image(), nullptr);

  // The placeholder brings the context back by itself; SetMovieVisualContext is not called again.
  SetMovieGWorld(movie, placeholder, nullptr);
  EXPECT_EQ(GetMovieVisualContext(movie, &context), noErr);
  MoviesTask(movie, 0);
  EXPECT_EQ(VisualMovie::pixelsOf(movie.image()), (Pixels{255, 0, 0}));

  // A picture of the movie is taken through a port.
  PicHandle picture = GetMoviePict(movie, 0);
  EXPECT_NE(picture, nullptr);
  KillPicture(picture);
  EXPECT_EQ(GetMovieVisualContext(movie, &context), noErr);
  EXPECT_EQ(context, movie.context);

  // Having no context by choice is not the same as drawing into a port: the getter reports noErr
  // with null, not movieDrawsIntoPort.
  EXPECT_EQ(SetMovieVisualContext(movie, nullptr), noErr);
  EXPECT_EQ(GetMovieVisualContext(movie, &context), noErr);
  EXPECT_EQ(context, nullptr);
  EXPECT_EQ(movie.image(), nullptr);
}

TEST(MovieVisuals, ShareAContextInTurns) {
  const VisualMovie first;
  const MemoryTrack track(first, 'vide', {0, 0, 1, 1});
  track.add({red}, 10);
  // Active from the start, since the MoviesTask below names no movie and has to reach both. This
  // one is a plain Movie and is disposed of by hand at the end.
  Movie second = NewMovie(newMovieActive);
  const MemoryTrack other(second, 'vide', {0, 0, 1, 1});
  other.add({green}, 10);
  const auto seen = [&] {
    MoviesTask(nullptr, 0);
    return VisualMovie::pixelsOf(first.image());
  };
  SetMovieVisualContext(first, first.context);
  EXPECT_EQ(seen(), (Pixels{255, 0, 0}));
  // The context goes over to the second movie without the first one letting go of it.
  SetMovieVisualContext(second, first.context);
  EXPECT_EQ(seen(), (Pixels{0, 255, 0}));
  SetMovieVisualContext(second, nullptr);
  EXPECT_EQ(SetMovieVisualContext(first, first.context), noErr);
  EXPECT_EQ(seen(), (Pixels{255, 0, 0}));
  SetMovieVisualContext(second, first.context);
  // The first movie lost the context to the second a line earlier. Its leaving must not clear a
  // binding that isn't its own any more.
  SetMovieVisualContext(first, nullptr);
  EXPECT_EQ(seen(), (Pixels{0, 255, 0})) << "whoever leaves takes nothing from the next one";
  DisposeMovie(second);
}

// A movie that is opened there must not draw into a world of the library.
TEST(MovieVisuals, TellOfPicturesInTheClientsPort) {
  // The callback is a plain function pointer and can't capture anything, so the port it sees is
  // kept in a static variable. That outlives the test, hence the separate reset.
  static CGrafPtr port;
  port = nullptr;
  const VisualMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
  track.add({red}, 10);
  KMVisualContextSetImageAvailableCallback(
      movie.context, [](KMVisualContext, const VITimeStamp*, Word) { GetPort(&port); }, nullptr);
  for (const std::uint32_t compositor : {byDrawing, fromImages}) {
    movie.set('cmpf', compositor);
    SetMovieVisualContext(movie, movie.context);
    // Setting the context may already have called back. With the variable cleared, the port must
    // come from the update below.
    port = nullptr;
    UpdateMovie(movie);
    MoviesTask(movie, 0);
    EXPECT_EQ(port, movie.port) << compositor;
  }
}

// Text can't give its images away: the movie draws then, and says why.
TEST(MovieVisuals, TracksDecideHowTheyArePutTogether) {
  const VisualMovie movie;
  const MemoryTrack video(movie, 'vide', {0, 0, 4, 4});
  video.add({red}, 10);
  SetMovieVisualContext(movie, movie.context);
  // The way the movie is put together, and the reason why images can't be used, where 0 means
  // there is none.
  const auto state = [&] {
    MoviesTask(movie, 0);
    return std::pair(movie.get<std::uint32_t>('cmpm'), movie.get<std::uint32_t>('yuck'));
  };
  EXPECT_EQ(state(), std::pair(1u, 0u));
  const auto way = [&](Track track) {
    // 9 is none of the ways expected here, so a call that wrote nothing would be noticed.
    std::uint32_t value = 9;
    KMGetTrackProperty(track, 'visu', 'trmd', sizeof value, &value, nullptr);
    return value;
  };
  EXPECT_EQ(way(video), 2u);
  const MemoryTrack text(movie, 'text', {0, 0, 4, 4});
  EXPECT_EQ(state(), std::pair(2u, 1u));
  // As the movie draws now, the video gives no images either, although it could.
  EXPECT_EQ(way(video), 0u);
  // Forced to use images, the movie lets the text draw into a world and takes the image from
  // there.
  movie.set('cmpf', fromImages);
  EXPECT_EQ(state().first, 1u);
  EXPECT_EQ(way(text), 1u);
  movie.set('cmpf', std::uint32_t{0});
  DisposeMovieTrack(text);
  EXPECT_EQ(state(), std::pair(1u, 0u));

  // Weights that differ between the channels can be drawn but not done with images. This is no
  // fault of a track, so the reason stays 0. With equal weights the images come back into use.
  setMode(video, blendMode, {0x8000, 0, 0});
  EXPECT_EQ(state(), std::pair(2u, 0u));
  setMode(video, blendMode, {0x8000, 0x8000, 0x8000});
  EXPECT_EQ(state(), std::pair(1u, 0u));
}

TEST(MovieVisuals, AMediaGoesWhileItIsShown) {
  VisualMovie movie;
  const Rect place{0, 0, 4, 5};
  MemoryTrack track(movie, 'vide', place);
  track.add({red}, 600);
  ASSERT_EQ(SetMovieVisualContext(movie, movie.context), noErr);
  MoviesTask(movie, 0);
  // The track stays in the movie without its media, and the next task has to get by with that.
  DisposeTrackMedia(track.media);
  MoviesTask(movie, 0);
  MemoryTrack other(movie, 'vide', place);
  other.add({green}, 600);
  MoviesTask(movie, 0);
  const Pixels seen = VisualMovie::pixelsOf(movie.image());
  ASSERT_FALSE(seen.empty());
  // Comparing the first pixel is enough: it would be red if the disposed media were still shown.
  EXPECT_EQ(Pixels(seen.begin(), seen.begin() + 3), (Pixels{0, 255, 0}));
}

// Such a track draws into a world, which is made anew when the movie has become larger.
TEST(MovieVisuals, TracksFollowTheWorldThatTheyDrawInto) {
  const VisualMovie movie;
  const MemoryTrack video(movie, 'vide', {0, 0, 4, 4});
  for (const RGBColor& color : {red, green, blue}) video.add({color}, 10);
  setMode(video, transparentMode, white);
  MatrixRecord matrix = identityMatrix;
  // 0x18000 is 1.5, so the track of 4 by 4 is shown as 6 by 6.
  ScaleMatrix(&matrix, 0x18000, 0x18000, 0, 0);
  SetTrackMatrix(video, &matrix);
  SetMovieVisualContext(movie, movie.context);
  // Visits each of the three pictures once, so the track draws into its world more than one time
  // after the size has changed.
  for (TimeValue time = 0; time < 30; time += 10) {
    SetMovieTimeValue(movie, time);
    MoviesTask(movie, 0);
    EXPECT_TRUE(movie.image());
  }
}

// Each track fits, but not the whole movie.
TEST(MovieVisuals, MoviesMayBeTooLargeForAContext) {
  const VisualMovie movie;
  const MemoryTrack left(movie, 'vide', {0, 0, 3, 3}), right(movie, 'vide', {0, 3, 3, 6});
  // Each track is 3 wide and fits, but together they are 6 wide. Once the right one is gone the
  // movie fits again, and the reason returns to 0.
  constexpr std::int32_t largest = 4;
  const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberSInt32, &largest));
  KMVisualContextSetAttribute(movie.context, kKMVisualContextMaximumTextureSizeKey, number);
  SetMovieVisualContext(movie, movie.context);
  MoviesTask(movie, 0);
  EXPECT_EQ(movie.get<std::uint32_t>('yuck'), 1u);
  DisposeMovieTrack(right);
  MoviesTask(movie, 0);
  EXPECT_EQ(movie.get<std::uint32_t>('yuck'), 0u);
}

TEST(MovieVisuals, PropertiesKeepToTheirSizes) {
  const VisualMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
  track.add({{0x8080, 0x8080, 0x8080}}, 10);
  SetMovieVisualContext(movie, movie.context);
  std::string told;
  const auto listen = [](Word, OSType, OSType property, Word told) {
    // Writes the four characters of the property from the highest byte down, so the string shows
    // which properties were told and in which order.
    for (const int shift : {24, 16, 8, 0}) *told.to<std::string*>() += static_cast<char>(property >> shift);
    *told.to<std::string*>() += ' ';
  };
  for (const OSType property : {'vbrt', 'bclr', 'mbxo', 'cmpf'}) {
    KMAddMoviePropertyListener(movie, 'visu', property, listen, &told);
  }
  // The value is a double of 8 bytes where a float of 4 is expected. The size must match, and too
  // many bytes are refused with the same error.
  EXPECT_EQ(movie.set('vbrt', 1.0), bufferTooSmall);
  EXPECT_EQ(movie.set('mbxo', true), propertyIsReadOnly);
  EXPECT_EQ(KMGetMovieProperty(movie, 'visu', 'mbxo', 0, &told, nullptr), bufferTooSmall);
  // Calls that failed must not reach the listeners.
  EXPECT_EQ(told, "");
  EXPECT_TRUE(movie.get<bool>('mbxo'));
  movie.set('bclr', ARGBColor{0, 1, 2, 3});
  // A background with an alpha of 0 makes the movie no longer opaque. Thus 'mbxo', which can't be
  // set, still changes and is told right after 'bclr'.
  EXPECT_FALSE(movie.get<bool>('mbxo'));
  movie.set('cmpf', std::uint32_t{0});
  EXPECT_EQ(told, "bclr mbxo cmpf ");

  float contrast = 7;
  EXPECT_EQ(GetMovieVisualContrast(nullptr, &contrast, 0), paramErr);
  EXPECT_EQ(GetMovieVisualContrast(movie, &contrast, 0), noErr);
  EXPECT_EQ(contrast, 1);
  MoviesTask(movie, 0);
  EXPECT_EQ(VisualMovie::pixelsOf(movie.image()), (Pixels{0x80, 0x80, 0x80}));
  EXPECT_EQ(SetMovieVisualBrightness(movie, 0.25, 0), noErr);
  // A brightness of 0.25 adds 0x40 of 0xFF to 0x80. There is no MoviesTask in between, so the
  // picture already made must be adjusted as it is taken.
  EXPECT_EQ(VisualMovie::pixelsOf(movie.image()), (Pixels{0xC0, 0xC0, 0xC0}));
}

TEST(MovieVisuals, GoOnAfterChangesForWhichThereWasNoMemory) {
  const VisualMovie movie, clip;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 1}), alternate(movie, 'vide', {0, 0, 1, 1}),
      other(clip, 'vide', {0, 0, 1, 1});
  for (const MemoryTrack* each : {&track, &alternate, &other}) each->add({red}, 10);
  SetTrackAlternate(track, alternate);
  SetMovieVisualContext(movie, movie.context);
  const std::function<void()> changes[] = {[&] { InsertMovieSegment(clip, movie, 0, 10, 0); },
                                           [&] {
                                             const Rect box{0, 0, 2, 2};
                                             SetMovieBox(movie, &box);
                                           }};
  const std::string name = "   movieVisualContextRecalc";
  for (const auto& change : changes) {
    bool hasFailed = true;
    // Refuses the first request for memory, then the second, and so on, until a change gets
    // through without asking that often. That way each place that can fail has failed once.
    for (int n = 1; hasFailed; ++n) {
      {
        const MemoryFailure failure(n);
        change();
        // Read inside the block, because the failure ends with it. The check below has to run with
        // memory again.
        hasFailed = failure.happened();
      }
      const int before = countOf(movie, name);
      EXPECT_EQ(movieVisualContextRecalc(movie), noErr);
      // The call returns noErr also while rebuilding is held back. A failed change that left such
      // a bracket open would be seen just here, by a count that does not rise.
      ASSERT_GT(countOf(movie, name), before) << n;
    }
  }
}

TEST(MovieVisuals, TheChainIsBuiltOnceAfterAllChanges) {
  const VisualMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
  track.add({red}, 10);
  SetMovieVisualContext(movie, movie.context);
  MoviesTask(movie, 0);
  const std::string name = "   movieVisualContextRecalc";
  const int before = countOf(movie, name);
  // The two kinds of bracket are nested. The call inside reports success without building
  // anything, closing the inner one changes nothing, and closing the outer one builds once.
  movieVisualContextBeginDelayRecalc(movie, false);
  movieVisualContextBeginSpatialChanges(movie);
  EXPECT_EQ(movieVisualContextRecalc(movie), noErr);
  EXPECT_EQ(movieVisualContextEndSpatialChanges(movie), noErr);
  EXPECT_EQ(countOf(movie, name), before);
  movieVisualContextEndDelayRecalc(movie);
  EXPECT_EQ(countOf(movie, name), before + 1);

  // The binding that was delayed is gone, and the end of the bracket leaves the new one alone.
  SetMovieVisualContext(movie, nullptr);
  // While this bracket is open the movie goes to a port and is then bound to the context again.
  // What was put off belonged to the earlier binding, so closing the bracket must not build the
  // new one again.
  movieVisualContextBeginDelayRecalc(movie, true);
  SetMovieGWorld(movie, movie.port, nullptr);
  SetMovieVisualContext(movie, movie.context);
  const int now = countOf(movie, name);
  movieVisualContextEndDelayRecalc(movie);
  EXPECT_EQ(countOf(movie, name), now);

  GDBResetVisualStats(nullptr);
  EXPECT_EQ(countOf(movie, name), 0);
  MoviesTask(movie, 0);
  EXPECT_EQ(VisualMovie::pixelsOf(movie.image()), (Pixels{255, 0, 0})) << "the track is still there";
}

// Each request for memory is refused once. The movie may show nothing then, but not for ever.
TEST(MovieVisuals, ComeBackAfterShortMemory) {
  for (const std::uint32_t compositor : {fromImages, byDrawing}) {
    const VisualMovie movie;
    const MemoryTrack back(movie, 'vide', {0, 0, 2, 3}), front(movie, 'vide', {0, 0, 1, 1});
    back.add({red}, 10);
    front.add({blue}, 10);
    // Runs through everything that asks for memory: binding, building and drawing. Errors are
    // ignored on purpose, and the image may be empty, since a refusal can happen at any of these
    // steps.
    const auto show = [&](std::uint32_t forced) {
      SetMovieVisualContext(movie, nullptr);
      KMSetMovieProperty(movie, 'visu', 'cmpf', sizeof forced, &forced);
      SetMovieVisualContext(movie, movie.context);
      MoviesTask(movie, 0);
      Owned<VIPixelBufferRef> image;
      KMVisualContextCopyImageForTime(movie.context, nullptr, nullptr, image.out());
      return image;
    };
    const Pixels expected = VisualMovie::pixelsOf(show(compositor));
    constexpr int most = 2000;
    int n = 1;
    // Moves the refusal on by one request in each pass and ends when a whole run gets by without
    // meeting it. The limit stops the loop if that never happens.
    for (bool happened = true; happened && n < most; ++n) {
      {
        const MemoryFailure failure(n);
        show(compositor);
        happened = failure.happened();
      }
      // The same movie has to show the full picture again right after the failed run, with nothing
      // left half built.
      ASSERT_EQ(VisualMovie::pixelsOf(show(compositor)), expected)
          << "compositor " << compositor << ", request " << n;
    }
    // Shows that requests really were refused; a loop that ended at once would prove nothing.
    EXPECT_GT(n, 10);
    EXPECT_LT(n, most);
  }
}

// Whoever hears of a picture may do anything to the movie.
TEST(MovieVisuals, ClientsChangeMoviesWhenTheyHearOfPictures) {
  using Act = void (*)(VisualMovie * movie);
  // What a client may do from inside the callback, while the movie is still at work on the
  // picture: dispose of the movie, take away its context, change its port or size, remove a track,
  // or force another way of putting it together. The first one also empties the field, so that the
  // movie isn't used or disposed of again.
  const Act acts[] = {
      [](VisualMovie* movie) { DisposeMovie(std::exchange(movie->movie, nullptr)); },
      [](VisualMovie* movie) { SetMovieVisualContext(*movie, nullptr); },
      [](VisualMovie* movie) {
        SetMovieVisualContext(*movie, nullptr);
        SetMovieGWorld(*movie, movie->port, nullptr);
      },
      [](VisualMovie* movie) { SetMovieGWorld(*movie, movie->port, nullptr); },
      [](VisualMovie* movie) {
        const Rect box{0, 0, 9, 9};
        SetMovieBox(*movie, &box);
      },
      [](VisualMovie* movie) { DisposeMovieTrack(GetMovieIndTrack(*movie, 1)); },
      [](VisualMovie* movie) { movie->set('cmpf', std::uint32_t{3}); },
  };
  // Passed to the callback as its reference, so it must stay in place as long as the context may
  // call. act is what to do at the next picture, null for nothing.
  struct Client {
    VisualMovie movie;
    Act act = nullptr;
  };
  for (const std::uint32_t compositor : {fromImages, byDrawing}) {
    for (const Act act : acts) {
      Client client;
      const MemoryTrack video(client.movie, 'vide', {0, 0, 4, 4}), text(client.movie, 'text', {0, 0, 4, 4});
      video.add({red}, 10);
      client.movie.set('cmpf', compositor);
      SetMovieVisualContext(client.movie, client.movie.context);
      const auto hear = [](KMVisualContext, const VITimeStamp*, Word refCon) {
        auto* const client = refCon.to<Client*>();
        // The act is taken out before it runs. It may cause another picture and so another call,
        // which then finds nothing to do.
        if (const Act act = std::exchange(client->act, nullptr)) act(&client->movie);
      };
      KMVisualContextSetImageAvailableCallback(client.movie.context, hear, &client);
      // Set after the binding, so that the act happens in the task below and not while the context
      // is being set.
      client.act = act;
      MoviesTask(client.movie, 0);
      // Proves that the callback came and the act was done.
      EXPECT_EQ(client.act, nullptr);
      // The act may have disposed of the movie. If it is still there, it has to go on working.
      if (client.movie.movie) MoviesTask(client.movie, 0);
      client.movie.image();
    }
  }
}

TEST(MovieVisualsThreads, ImagesAreTakenWhileTheMovieChanges) {
  const VisualMovie movie;
  const MemoryTrack back(movie, 'vide', {0, 0, 4, 4}), front(movie, 'vide', {1, 1, 3, 3});
  for (const RGBColor& color : {red, green, blue}) {
    back.add({color}, 10);
    front.add({color, white}, 10);
  }
  SetMovieVisualContext(movie, movie.context);
  // Read by the client thread and written by this one, so it has to be atomic.
  std::atomic<bool> isOver = false;
  // Asks for images without a pause and compares none of them. The test is that both threads get
  // to the end while everything behind the context is being exchanged.
  std::thread client([&] {
    while (!isOver) {
      KMVisualContextIsNewImageAvailable(movie.context, nullptr);
      movie.image();
    }
  });
  for (int i = 0; i < 60; ++i) {
    // Steps of 7 in 30 units give 0, 7, 14, 21, 28, 5 and so on: the time goes through all three
    // pictures and also jumps back.
    SetMovieTimeValue(movie, i * 7 % 30);
    MoviesTask(movie, 0);
    // The periods 3, 5 and 11 have no common factor, so the changes meet in varying combinations.
    // The compositor goes through 0, 1 and 2, and the front layer switches between -1 and 1.
    if (i % 3 == 0) movie.set('cmpf', static_cast<std::uint32_t>(i / 3 % 3));
    if (i % 5 == 0) SetTrackLayer(front, static_cast<std::int16_t>(i / 5 % 2 * 2 - 1));
    // The movie is without its context for one round in eleven, while the client goes on asking
    // that context for images.
    if (i % 11 == 0) SetMovieVisualContext(movie, nullptr);
    if (i % 11 == 1) SetMovieVisualContext(movie, movie.context);
  }
  // The thread has to be joined before it is destroyed, or the program would be terminated, and
  // before the movie that it uses goes away.
  isOver = true;
  client.join();
}
