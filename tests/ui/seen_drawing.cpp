// Whatever draws into a window, the display shows what the window's pixels are then.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "host/grevel.h"
#include "host/grevel/owned_rgn.h"
#include "host/windows.h"
#include "kinemo/kinemo.h"
#include "tests/movie/video.h"
#include "tests/support/virtual_display.h"

namespace {

constexpr Rect content{60, 60, 160, 260}, inside{0, 0, 100, 200}, image{0, 0, 40, 60}, place{20, 30, 60, 90},
    larger{10, 20, 90, 140};

GWorldPtr picture = nullptr, video = nullptr;  // white on the left, red on the right
ImageDescriptionHandle description = nullptr;
OwnedHandle data;

// What of old letters shines through is seen on white as well.
GWorldPtr makePicture(OSType format) {
  constexpr Rect right{0, 30, 40, 60};
  GWorldPtr world = nullptr;
  EXPECT_EQ(KMNewGWorld(&world, format, &image, nullptr, nullptr, 0), noErr);
  SetGWorld(world, nullptr);
  EraseRect(&image);
  RGBForeColor(&red);
  PaintRect(&right);
  RGBForeColor(&black);
  return world;
}

PixMap* pixelsOf(CGrafPtr port) { return *GetPortPixMap(port); }

void drawFilm(CGrafPtr port, bool hasOwnBuffer) {
  constexpr RGBColor half{0x8000, 0x8000, 0x8000};
  const Movie movie = NewMovie(newMovieActive);
  const MemoryTrack back(movie, 'vide', {0, 0, 40, 60}), front(movie, 'vide', {0, 0, 40, 60}, -1);
  back.add({white, red}, 600);
  front.add({white, blue}, 600);
  GWorldPtr buffer = nullptr;
  if (hasOwnBuffer) {
    MediaSetGraphicsMode(GetMediaHandler(front.media), blendMode, &half);
    EXPECT_EQ(KMNewGWorld(&buffer, 32, &inside, nullptr, nullptr, 0), noErr);
    SetMovieBufferGWorld(movie, buffer, nullptr);
  }
  SetMovieBox(movie, &place);
  SetMovieGWorld(movie, port, nullptr);
  for (int i = 0; i < 3; ++i) {
    UpdateMovie(movie);
    MoviesTask(movie, 0);
  }
  DisposeMovie(movie);
  if (buffer) DisposeGWorld(buffer);
}

const struct {
  const char* name;
  Rect drawn;
  void (*draw)(CGrafPtr port);
} ways[] = {
    {"shapes", place,
     [](CGrafPtr) {
       constexpr RGBColor other{0, 0x8000, 0};
       RGBForeColor(&other);
       PaintRect(&place);
       RGBForeColor(&black);
     }},
    {"CopyBits", place,
     [](CGrafPtr port) { CopyBits(pixelsOf(picture), pixelsOf(port), &image, &place, copyMode, nullptr); }},
    {"CopyDeepMask", place,
     [](CGrafPtr port) {
       const OwnedRgn mask(NewRgn());
       RectRgn(mask.get(), &place);
       CopyDeepMask(pixelsOf(picture), pixelsOf(picture), pixelsOf(port), &image, &image, &place, copyMode,
                    mask.get());
     }},
    {"CodecCopyBits", place,
     [](CGrafPtr port) {
       EXPECT_EQ(CodecCopyBits(pixelsOf(picture), pixelsOf(port), &image, &place, copyMode, nullptr), noErr);
     }},
    {"CodecCopyBits, enlarged", larger,
     [](CGrafPtr port) {
       CodecCopyBits(pixelsOf(picture), pixelsOf(port), &image, &larger, ditherMode, nullptr);
     }},
    {"CodecCopyBits of video", place,
     [](CGrafPtr port) {
       CodecCopyBits(pixelsOf(video), pixelsOf(port), &image, &place, copyMode, nullptr);
     }},
    {"CodecCopyBits within the window", place,
     [](CGrafPtr port) {
       constexpr Rect lower{25, 30, 65, 90};
       CopyBits(pixelsOf(picture), pixelsOf(port), &image, &place, copyMode, nullptr);
       CodecCopyBits(pixelsOf(port), pixelsOf(port), &place, &lower, copyMode, nullptr);
     }},
    {"DecompressImage", place,
     [](CGrafPtr port) {
       EXPECT_EQ(DecompressImage(*data, description, GetPortPixMap(port), &image, &place, copyMode, nullptr),
                 noErr);
     }},
    {"DecompressImage into a port that is not the current one", larger,
     [](CGrafPtr port) {
       SetGWorld(picture, nullptr);
       EXPECT_EQ(DecompressImage(*data, description, GetPortPixMap(port), &image, &larger, copyMode, nullptr),
                 noErr);
     }},
    {"an image sequence", place,
     [](CGrafPtr port) {
       ICMSequence sequence = nullptr;
       MatrixRecord matrix;
       RectMatrix(&matrix, &image, &place);
       EXPECT_EQ(DecompressSequenceBegin(&sequence, description, port, nullptr, nullptr, &matrix, copyMode,
                                         nullptr, 0, 0x200, nullptr),
                 noErr);
       EXPECT_EQ(DecompressSequenceFrameS(sequence, *data, QRMemGetHandleSize(data), 0, nullptr, nullptr),
                 noErr);
       CDSequenceEnd(sequence);
     }},
    {"DrawPicture", place,
     [](CGrafPtr port) {
       const PicHandle recorded = OpenPicture(&image);
       DecompressImage(*data, description, GetPortPixMap(port), &image, &image, copyMode, nullptr);
       ClosePicture();
       DrawPicture(recorded, &place);
       KillPicture(recorded);
     }},
    {"a film", place, [](CGrafPtr port) { drawFilm(port, false); }},
    {"a film that is put together in a client's world", place, [](CGrafPtr port) { drawFilm(port, true); }},
};

// Where the display differs from the window's pixels. With several of its own in a point, it shows more of edges and
// letters than those say: then only what was drawn is compared, where it has one colour around.
std::string differenceOf(const VirtualDisplay& display, WindowRef window, int scale, const Rect& drawn) {
  Rect where;
  GetWindowBounds(window, contentRegion, &where);
  const auto scaled = [&](std::int16_t side) { return static_cast<std::int16_t>(side * scale); };
  const std::vector<std::uint32_t> seen =
      display.pixels({scaled(where.top), scaled(where.left), scaled(where.bottom), scaled(where.right)});
  std::vector<std::uint32_t> own;
  for (std::int16_t v = 0; v < inside.bottom; ++v) {
    for (std::int16_t h = 0; h < inside.right; ++h) {
      RGBColor color;
      GetPixel(pixelsOf(GetWindowPort(window)), h, v, &color);
      own.push_back(
          static_cast<std::uint32_t>(color.red >> 8 << 16 | color.green >> 8 << 8 | color.blue >> 8));
    }
  }
  const int width = inside.right, margin = scale > 1;
  const Rect& part = scale > 1 ? drawn : inside;
  for (int v = part.top + margin; v < part.bottom - margin; ++v) {
    for (int h = part.left + margin; h < part.right - margin; ++h) {
      const std::uint32_t color = own[static_cast<std::size_t>(v * width + h)];
      bool isPlain = true;
      for (int i = 0; i < 9 && margin; ++i)
        isPlain &= own[static_cast<std::size_t>((v + i / 3 - 1) * width + h + i % 3 - 1)] == color;
      for (int i = 0; isPlain && i < scale * scale; ++i) {
        const int row = v * scale + i / scale, column = h * scale + i % scale;
        if (seen[static_cast<std::size_t>(row * width * scale + column)] != color)
          return std::to_string(h) + ", " + std::to_string(v);
      }
    }
  }
  return {};
}

void drawInEveryWay(int scale) {
  setenv("HALDEN_FONTS", "", 1);
  setenv("HALDEN_SCALE", std::to_string(scale).c_str(), 1);
  const VirtualDisplay display("800x600");
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb or no openbox";
  EnterMovies();
  WindowRef window = nullptr;
  ASSERT_EQ(CreateNewWindow(documentWindow, 0, &content, &window), noErr);
  ShowWindow(window);
  const CGrafPtr port = GetWindowPort(window);
  picture = makePicture(32);
  video = makePicture('2vuy');
  ASSERT_EQ(MakeImageDescriptionForPixMap(GetPortPixMap(picture), &description), noErr);
  const PixMapHandle pixels = GetPortPixMap(picture);
  const Size size = KMGetPixMapHandleRowBytes(pixels) * image.bottom;
  data.reset(QRMemNewHandle(size));
  std::copy_n(GetPixBaseAddr(pixels), size, *data);
  const auto areLettersSeen = [&] {
    Rect where;
    GetWindowBounds(window, contentRegion, &where);
    const auto at = [&](int side) { return static_cast<std::int16_t>(side * scale); };
    const auto seen =
        display.pixels({at(where.top + 30), at(where.left), at(where.top + 60), at(where.right)});
    return std::ranges::count_if(seen, [](std::uint32_t color) { return (color & 0xFF) < 0x60; }) > 500;
  };
  for (const auto& way : ways) {
    std::string difference;
    const auto isSeen = [&] {
      return (difference = differenceOf(display, window, scale, way.drawn)).empty();
    };
    SetGWorld(port, nullptr);
    RGBForeColor(&black);
    EraseRect(&inside);
    const TextSettings settings{0, plainFace, 9, 1};
    SetPortText(port, &settings);
    for (std::int16_t v = 8; v < inside.bottom; v += 8) {
      MoveTo(0, v);
      DrawUnicodeText(u"iimmiimmiimmiimmiimmiimmiimmiimm", 32);
    }
    EXPECT_TRUE(becomes(areLettersSeen)) << "before " << way.name;
    if (scale == 1) {
      EXPECT_TRUE(becomes(isSeen)) << "before " << way.name << ": " << difference;
    }
    way.draw(port);
    EXPECT_TRUE(becomes(isSeen)) << way.name << ": " << difference;
    RGBColor drawn;
    GetPixel(pixelsOf(port), 80, 50, &drawn);
    EXPECT_NE(drawn, white) << way.name;
  }
  DisposeGWorld(picture);
  DisposeGWorld(video);
  ExitMovies();
}

}  // namespace

TEST(SeenDrawing, IsWhatTheWindowHas) { drawInEveryWay(1); }
TEST(SeenDrawing, IsWhatTheWindowHasOnADisplayOfSmallPixels) { drawInEveryWay(2); }
