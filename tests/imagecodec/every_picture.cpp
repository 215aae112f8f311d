// Pictures of every kind through the calls that take or make one. Each must come out as it went in.
#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <vector>

#include "descriptions.h"
#include "host/grevel/errors.h"
#include "host/grevel/owned_world.h"
#include "host/grevel/simulatedscreen.h"
#include "host/mirel/owned.h"
#include "kinemo/kinemo.h"
#include "kinemo/pixel_copies.h"
#include "painted_world.h"

namespace {

// Both are even, so that video formats with shared colours fit and the picture can be halved.
constexpr std::int16_t width = 28, height = 20;
constexpr Rect bounds{0, 0, height, width};

// usual passes no colour table, greys takes the system's grey one, and own overwrites the entries
// of a table with colours that no standard palette has in that order.
enum class Colors { usual, greys, own };
struct Kind {
  const char* name;
  OSType format;
  Colors colors = Colors::usual;
};
constexpr Kind kinds[] = {
    {"1 bit", 1},
    {"1 bit, own colours", 1, Colors::own},
    {"2 bits", 2},
    {"2 bits, greys", 2, Colors::greys},
    {"2 bits, own colours", 2, Colors::own},
    {"4 bits", 4},
    {"4 bits, greys", 4, Colors::greys},
    {"4 bits, own colours", 4, Colors::own},
    {"8 bits", 8},
    {"8 bits, greys", 8, Colors::greys},
    {"8 bits, own colours", 8, Colors::own},
    {"16 bits", 16},
    {"32 bits", 32},
    {"2vuy", '2vuy'},
    {"v210", 'v210'},
    {"y420", 'y420'},
};

using Pixels = std::vector<RGBColor>;

// Goes row by row, so two results can be compared by index when their rectangles have the same
// size.
Pixels pixelsOf(const PaintedWorld& world, const Rect& part = bounds) {
  Pixels pixels;
  for (int v = part.top; v < part.bottom; ++v) {
    for (int h = part.left; h < part.right; ++h) pixels.push_back(world.at(h, v));
  }
  return pixels;
}

// The largest distance in any of the three colour parts, in steps of 8 bits. other must have at
// least as many pixels as one.
int largestDifference(const Pixels& one, const Pixels& other) {
  int most = 0;
  for (std::size_t i = 0; i < one.size(); ++i) {
    for (const auto part : {&RGBColor::red, &RGBColor::green, &RGBColor::blue})
      most = std::max(most, std::abs((one[i].*part >> 8) - (other[i].*part >> 8)));
  }
  return most;
}

// Tiles of many colours, among them the last one of an own palette.
class Original {
 public:
  explicit Original(const Kind& kind) : kind(kind) {
    // Means something only for the formats up to 8, which are plain numbers of bits. For
    // four-character codes it is not used.
    const auto depth = static_cast<std::int16_t>(kind.format);
    // The grey tables are numbered 32 above the depth, 34 for 2 bits for example. 1 bit takes its
    // normal table in either case.
    const OwnedHandle colors(reinterpret_cast<Handle>(
        kind.colors == Colors::usual ? nullptr
                                     : GetCTable(static_cast<std::int16_t>(
                                           kind.colors == Colors::greys && depth > 1 ? depth + 32 : depth))));
    const auto table = reinterpret_cast<CTabHandle>(Handle{colors});
    if (kind.colors == Colors::own) {
      (*table)->seed = GetCTSeed();
      // last is the index of the final entry and not the number of entries, hence the <=.
      for (int i = 0; i <= (*table)->last; ++i) {
        // Times 0x101 repeats a byte in both halves of 16 bits: entry 1 has the red 20 + 41 = 61,
        // which becomes 0x3D3D. The steps are odd, so even among 256 entries no value of a part
        // comes twice.
        const auto part = [&](int first, int step) {
          return static_cast<std::uint16_t>((first + step * i) % 256 * 0x101);
        };
        (*table)->entries[i] = {static_cast<std::uint16_t>(i), part(20, 41), part(40, 67), part(60, 91)};
      }
    }
    GWorldPtr made = nullptr;
    EXPECT_EQ(KMNewGWorld(&made, kind.format, &bounds, table, nullptr, 0), noErr);
    world_.reset(made);
    const PixMapHandle map = pixels();
    LockPixels(map);
    // Formats without a palette get their tiles through a copy. For the others the indexes are
    // written directly, since a copy would look for the nearest colours and might leave entries
    // unused.
    if (kind.format > 8) {
      const PaintedWorld tiles(bounds);
      CodecCopyBits(*tiles.pixels(), *map, &bounds, &bounds, copyMode, nullptr);
      return;
    }
    for (int v = 0; v < height; ++v) {
      auto* const row =
          reinterpret_cast<std::uint8_t*>(GetPixBaseAddr(map)) + v * KMGetPixMapHandleRowBytes(map);
      for (int h = 0; h < width; ++h) {
        // Tiles are 3 by 3 pixels, and pixels are packed from the highest bit down. With 2 bits, h
        // = 5 and v = 6: bit is 10, index is (1 + 22) % 4 = 3 and shift is 8 - 2 - 2 = 4, so the
        // byte 1 gets 0x30 and its other bits stay.
        const int bit = h * depth, index = (h / 3 + v / 3 * 11) % (1 << depth), shift = 8 - depth - bit % 8;
        row[bit / 8] =
            static_cast<std::uint8_t>((row[bit / 8] & ~(((1 << depth) - 1) << shift)) | index << shift);
      }
    }
  }

  // Kept so that a second picture of the same kind can be made from this one, as asSprite does.
  const Kind kind;
  PixMapHandle pixels() const { return GetPortPixMap(world_.get()); }
  operator CGrafPtr() const { return world_.get(); }
  // What the ways are measured against. It is read from the finished pixels, so whatever the
  // format itself has lost is missing here too and isn't held against a way.
  Pixels in32Bits() const {
    const PaintedWorld copy(bounds, 32, false);
    CodecCopyBits(*pixels(), *copy.pixels(), &bounds, &bounds, copyMode, nullptr);
    return pixelsOf(copy);
  }

 private:
  OwnedWorld world_;
};

// exact is passed as the accuracy when images are drawn, lossless as the quality when they are
// compressed.
constexpr std::uint32_t exact = 0x3FF, lossless = 0x400;

struct Compressed {
  TestDescription description;
  std::string data;
};

// Asks for the largest possible size first, because CompressImage writes straight into the buffer.
// Afterwards the data is cut to what was really used, as show passes its length on.
OSErr compress(const Original& picture, OSType codec, Compressed* to) {
  std::int32_t most = 0;
  OSErr error = GetMaxCompressionSize(picture.pixels(), nullptr, 0, lossless, codec, anyCodec, &most);
  if (error != noErr) return error;
  to->data.assign(static_cast<std::size_t>(most), '\0');
  error = CompressImage(picture.pixels(), nullptr, lossless, codec, to->description, to->data.data());
  if (error == noErr) to->data.resize(static_cast<std::size_t>(to->description->dataSize));
  return error;
}

// The defaults draw a plain copy, without matte or matrix.
struct Drawing {
  const PaintedWorld* matte = nullptr;
  const MatrixRecord* matrix = nullptr;
  std::int16_t mode = copyMode;
};
// Draws the whole image into the port. The way in which it gets there changes with the matte, the
// matrix and the mode of the drawing.
OSErr show(const Compressed& image, const PaintedWorld& to, const Drawing& drawing = {}) {
  return FDecompressImage(image.data.data(), image.description, to.pixels(), nullptr, drawing.matrix,
                          drawing.mode, nullptr, drawing.matte ? drawing.matte->pixels() : nullptr, nullptr,
                          exact, anyCodec, static_cast<std::int32_t>(image.data.size()), nullptr, nullptr);
}

// --- The ways

template <OSType codec>
OSErr asImage(const Original& picture, const PaintedWorld& to) {
  Compressed image;
  const OSErr error = compress(picture, codec, &image);
  // A failed compression is returned as it is, so the test reports it and does not compare an
  // empty picture.
  return error == noErr ? show(image, to) : error;
}

template <OSType codec>
OSErr converted(const Original& picture, const PaintedWorld& to) {
  Compressed image, other;
  OSErr error = compress(picture, 'raw ', &image);
  if (error != noErr) return error;
  // ConvertImage is not told how much room there is, so the buffer must be large enough
  // beforehand: 32 bytes for each pixel, 17920 in all. It isn't trimmed later, and show passes
  // this full length.
  other.data.assign(std::size_t{32} * width * height, '\0');
  error = ConvertImage(image.description, image.data.data(), 0, nullptr, 0, lossless, codec, anyCodec,
                       other.description, other.data.data());
  return error == noErr ? show(other, to) : error;
}

// A matte that hides nothing.
class OpenMatte {
 public:
  // Painting the matte makes its world the current port. The port handed in is set again at the
  // end, so that later drawing does not land in the matte.
  explicit OpenMatte(const PaintedWorld& port) {
    SetGWorld(world, nullptr);
    PaintRect(&bounds);
    SetGWorld(port, nullptr);
  }
  const PaintedWorld world{bounds, 8, false};
};

OSErr behindMatte(const Original& picture, const PaintedWorld& to) {
  const OpenMatte matte(to);
  Compressed image;
  const OSErr error = compress(picture, 'raw ', &image);
  return error == noErr ? show(image, to, {&matte.world}) : error;
}

// Twice by a half circle.
OSErr turnedBehindMatte(const Original& picture, const PaintedWorld& to) {
  // Scaling by -1 both ways turns the picture about 0, 0, and moving it by its width and height
  // brings it back into view: the pixel at 0, 0 lands at 27, 19.
  MatrixRecord matrix = identityMatrix;
  matrix.a = matrix.d = -0x10000;
  TranslateMatrix(&matrix, width * 0x10000, height * 0x10000);
  const OpenMatte matte(to);
  Compressed image;
  OSErr error = compress(picture, 'raw ', &image);
  if (error == noErr) error = show(image, to, {&matte.world, &matrix});
  if (error != noErr) return error;
  // The second turn reads from a copy, since painting into the port would overwrite pixels that
  // are still to be read.
  const PaintedWorld copy(bounds, 32, false);
  CopyBits(*to.pixels(), *copy.pixels(), &bounds, &bounds, copyMode, nullptr);
  // RGBForeColor and PaintRect work on the current port, which must be the destination again.
  SetGWorld(to, nullptr);
  for (std::int16_t v = 0; v < height; ++v) {
    for (std::int16_t h = 0; h < width; ++h) {
      const RGBColor color = copy.at(width - 1 - h, height - 1 - v);
      const Rect pixel{v, h, static_cast<std::int16_t>(v + 1), static_cast<std::int16_t>(h + 1)};
      RGBForeColor(&color);
      PaintRect(&pixel);
    }
  }
  return noErr;
}

OSErr throughOwnProcedures(const Original& picture, const PaintedWorld& to) {
  Compressed image;
  OSErr error = compress(picture, 'raw ', &image);
  GVProcs procedures;
  // These are the standard procedures, but a port that has any set is no longer drawn to as a
  // plain one. The result must be the same.
  SetStdCProcs(&procedures);
  SetPortProcs(to, &procedures);
  if (error == noErr) error = show(image, to);
  // Also done after an error, because procedures is a local and the port must not keep its
  // address.
  SetPortProcs(to, nullptr);
  return error;
}

OSErr hiddenAndShown(const Original& picture, const PaintedWorld& to) {
  Compressed image;
  OSErr error = compress(picture, 'rle ', &image);
  ICMSequence sequence = nullptr;
  if (error == noErr) {
    error = DecompressSequenceBegin(&sequence, image.description, to, nullptr, nullptr, nullptr, copyMode,
                                    nullptr, 0, exact, anyCodec);
  }
  // The order matters: the first round decompresses without showing anything, and the second shows
  // what the first has left without decompressing again.
  for (const auto flags : {frameUpdatesNoScreen, frameOnlyUpdatesScreen}) {
    // After a failure the remaining round is skipped, and the sequence is still ended below.
    if (error != noErr) continue;
    error = DecompressSequenceFrameS(sequence, image.data.data(),
                                     static_cast<std::int32_t>(image.data.size()), flags, nullptr, nullptr);
  }
  CDSequenceEnd(sequence);
  return error;
}

OSErr recordedFrame(const Original& picture, const PaintedWorld& to) {
  Compressed image;
  OSErr error = compress(picture, 'rle ', &image);
  if (error != noErr) return error;
  // From here to ClosePicture the drawing is recorded, the frame of the sequence included.
  const PicHandle recorded = OpenPicture(&bounds);
  ICMSequence sequence = nullptr;
  error = DecompressSequenceBegin(&sequence, image.description, to, nullptr, nullptr, nullptr, copyMode,
                                  nullptr, 0, exact, anyCodec);
  if (error == noErr) {
    error = DecompressSequenceFrameS(sequence, image.data.data(),
                                     static_cast<std::int32_t>(image.data.size()), 0, nullptr, nullptr);
  }
  CDSequenceEnd(sequence);
  ClosePicture();
  // The frame was also drawn while it was recorded. Erasing it makes sure that the pixels compared
  // come from playing the picture.
  EraseRect(&bounds);
  DrawPicture(recorded, &bounds);
  KillPicture(recorded);
  return error;
}

OSErr inSession(const Original& picture, const PaintedWorld& to) {
  Compressed image;
  OSErr error = compress(picture, 'raw ', &image);
  if (error != noErr) return error;
  const ICMDecompressionTrackingCallbackRecord tracking{
      [](void* port, OSErr, std::uint32_t, VIPixelBufferRef buffer, std::int64_t, std::int64_t, std::uint32_t,
         void*, void*) {
        // The callback can also come without a buffer, when there is no picture to take.
        if (!buffer) return;
        GWorldPtr made = nullptr;
        // Wraps the memory of the buffer in a world instead of copying it. The bytes per row are
        // taken from the buffer, as its rows may be longer than their pixels.
        ASSERT_EQ(KMNewGWorldFromPtr(&made, VIPixelBufferGetPixelFormatType(buffer), &bounds, nullptr,
                                     nullptr, 0, VIPixelBufferGetBaseAddress(buffer),
                                     static_cast<std::int32_t>(VIPixelBufferGetBytesPerRow(buffer))),
                  noErr);
        const OwnedWorld world(made);
        CodecCopyBits(*GetPortPixMap(made), *GetPortPixMap(static_cast<CGrafPtr>(port)), &bounds, &bounds,
                      copyMode, nullptr);
      },
      static_cast<CGrafPtr>(to)};
  ICMDecompressionSessionRef session = nullptr;
  error = ICMDecompressionSessionCreate(nullptr, image.description, nullptr, nullptr, &tracking, &session);
  if (error == noErr) {
    error = ICMDecompressionSessionDecodeFrame(session, image.data.data(), image.data.size(), nullptr,
                                               nullptr, nullptr);
  }
  // Reached after a failure too. The tracking record is a local that lives until then.
  ICMDecompressionSessionRelease(session);
  return error;
}

OSErr asEffect(const Original& picture, const PaintedWorld& to) {
  Compressed image;
  OSErr error = compress(picture, 'rle ', &image);
  if (error != noErr) return error;
  ImageDescriptionHandle effect = nullptr;
  // The description of an effect knows no size, so that of the picture is filled in before the
  // sequence begins.
  MakeImageDescriptionForEffect('blur', &effect);
  (*effect)->width = width;
  (*effect)->height = height;
  ICMSequence sequence = nullptr;
  error = DecompressSequenceBegin(&sequence, effect, to, nullptr, nullptr, nullptr, copyMode, nullptr, 0,
                                  exact, anyCodec);
  DisposeHandle(reinterpret_cast<Handle>(effect));
  ImageSequenceDataSource* source = nullptr;
  // The picture is not the data of the frame here. It comes in as the first source, 'srcs' 1,
  // while the frame's data are the parameters of the effect.
  CDSequenceNewDataSource(sequence, &source, 'srcs', 1, image.description, nullptr, nullptr);
  CDSequenceSetSourceData(source, image.data.data(), static_cast<std::int32_t>(image.data.size()));
  KMAtomContainer parameters = nullptr;
  KMNewAtomContainer(&parameters);
  // Atoms hold big-endian numbers. With the value 0 the effect must give back its source
  // unchanged, which makes it comparable to the other ways.
  const Big<std::int32_t> sharp = 0;
  KMInsertChild(parameters, rootAtom, 'valu', 1, 0, sizeof sharp, &sharp, nullptr);
  if (error == noErr) {
    error = DecompressSequenceFrameS(sequence, *parameters, GetHandleSize(parameters), 0, nullptr, nullptr);
  }
  KMDisposeAtomContainer(parameters);
  CDSequenceEnd(sequence);
  return error;
}

template <OSType codec>
OSErr asPicture(const Original& picture, const PaintedWorld& to) {
  const PicHandle recorded = OpenPicture(&bounds);
  // The copy is judged by GVError, so an error left from earlier must be cleared first.
  LMSetGVErr(noErr);
  CodecCopyBits(*picture.pixels(), *to.pixels(), &bounds, &bounds, copyMode, nullptr);
  OSErr error = GVError();
  ClosePicture();
  // The copy has drawn into the port as well as into the recording. Only what DrawPicture brings
  // back may count.
  EraseRect(&bounds);
  PicHandle drawn = recorded;
  // A codec of 0 stands for the recording as it is. Otherwise a second picture is made from it by
  // compressing.
  if (codec != 0) {
    drawn = reinterpret_cast<PicHandle>(NewHandle(0));
    error = CompressPicture(recorded, drawn, lossless, codec);
  }
  if (error == noErr) DrawPicture(drawn, &bounds);
  // With a codec of 0, drawn and recorded are the same handle, which must be disposed of only
  // once.
  if (codec != 0) KillPicture(drawn);
  KillPicture(recorded);
  return error;
}

OSErr asSprite(const Original& picture, const PaintedWorld& to) {
  // The layer in which sprites are composed has the format and the colours of the picture, so it
  // loses nothing on the way to the port.
  const Original layer(picture.kind);
  ImageDescriptionHandle description = nullptr;
  OSErr error = MakeImageDescriptionForPixMap(picture.pixels(), &description);
  // Takes over the description, which is null if it could not be made, so that it is disposed of
  // on every path.
  const OwnedHandle owned(reinterpret_cast<Handle>(description));
  SpriteWorld world = nullptr;
  Sprite sprite = nullptr;
  constexpr RGBColor background{};
  if (error == noErr) error = NewSpriteWorld(&world, to, layer, &background, nullptr);
  if (error == noErr)
    error = NewSprite(&sprite, world, description, GetPixBaseAddr(picture.pixels()), nullptr, true, 0);
  if (error == noErr) error = SpriteWorldIdle(world, 0, nullptr);
  DisposeSpriteWorld(world);
  return error;
}

// Each way draws the picture into a world of 32 bits and returns the first error. A new one needs
// only a function of this form and a line here.
constexpr struct Way {
  const char* name;
  OSErr (*carry)(const Original& picture, const PaintedWorld& to);
} ways[] = {
    {"image, raw", asImage<'raw '>},
    {"image, rle", asImage<'rle '>},
    {"image, kfrm", asImage<'kfrm'>},
    {"converted to raw", converted<'raw '>},
    {"converted to rle", converted<'rle '>},
    {"converted to kfrm", converted<'kfrm'>},
    {"behind a matte", behindMatte},
    {"turned, behind a matte", turnedBehindMatte},
    {"through own procedures", throughOwnProcedures},
    {"hidden and shown", hiddenAndShown},
    {"recorded frame", recordedFrame},
    {"session", inSession},
    {"effect", asEffect},
    {"sprite", asSprite},
    {"picture", asPicture<0>},
    {"picture, rle", asPicture<'rle '>},
    {"picture, kfrm", asPicture<'kfrm'>},
};

}  // namespace

TEST(EveryPicture, ComesOutAsItWentIn) {
  for (const Kind& kind : kinds) {
    const Original picture(kind);
    // Taken once for each kind, before the ways run, so that one way can't change what the next is
    // measured against.
    const Pixels wanted = picture.in32Bits();
    for (const Way& way : ways) {
      SCOPED_TRACE(std::string(way.name) + ", " + kind.name);
      // A new world for each way, so that nothing an earlier one has drawn can pass for a result.
      const PaintedWorld shown(bounds, 32, false);
      EXPECT_EQ(way.carry(picture, shown), noErr);
      EXPECT_LE(largestDifference(wanted, pixelsOf(shown)), kind.format == 'y420' ? 4 : 1);
    }
  }
}

// A window that lies on two of them.
TEST(EveryPicture, IsShownOnSeveralScreens) {
  // The screens meet at column 14, the middle of the picture, so each of them shows half of it.
  constexpr std::int16_t edge = width / 2, right = width + edge;
  constexpr Rect all{0, 0, height, right};
  const auto arrange = [&](std::int16_t leftDepth, std::int16_t rightDepth) {
    const ScreenSetup screens[] = {{{0, 0, height, edge}, leftDepth}, {{0, edge, height, right}, rightDepth}};
    ASSERT_EQ(ConfigureScreens(screens, 2), noErr);
  };
  // Reads the pixels from the maps of the screens and not through the port. The window starts at
  // 0, 0, so its coordinates are those of the screens.
  const auto shown = [&] {
    Pixels pixels;
    for (std::int16_t v = 0; v < height; ++v) {
      for (std::int16_t h = 0; h < width; ++h) {
        const GDHandle first = GetMainDevice(), screen = h < edge ? first : GetNextDevice(first);
        GetPixel(*(*screen)->pixMap, h, v, &pixels.emplace_back());
      }
    }
    return pixels;
  };
  arrange(32, 32);
  const CGrafPtr port = NewScreenPort(&all);
  for (const Kind& kind : kinds) {
    const Original picture(kind);
    for (const OSType codec : {'raw ', 'rle ', 'kfrm'}) {
      SCOPED_TRACE(testing::Message() << kind.name << ", codec " << codec);
      Compressed image;
      ASSERT_EQ(compress(picture, codec, &image), noErr);
      // Making and compressing a picture may have changed the port, and erasing needs the window.
      SetGWorld(port, GetMainDevice());
      // Otherwise the result of the codec before could hide that this one has drawn nothing.
      EraseRect(&all);
      EXPECT_EQ(DecompressImage(image.data.data(), image.description, GetPortPixMap(port), &bounds, &bounds,
                                copyMode, nullptr),
                noErr);
      EXPECT_LE(largestDifference(picture.in32Bits(), shown()), kind.format == 'y420' ? 4 : 1);
    }
  }
  // The buffer that both are drawn from has the colours of the first one only.
  constexpr std::int16_t greys = 40;
  arrange(8, greys);
  const Original picture({"8 bits", 8});
  Compressed image;
  ASSERT_EQ(compress(picture, 'raw ', &image), noErr);
  std::vector<Pixels> pictures;
  // Draws the same frame once without and once with the image buffer. What the screens show must
  // agree, although the second one has other colours than the buffer.
  for (const std::uint16_t flags : {std::uint16_t{0}, std::uint16_t{frameUsesImageBuffer}}) {
    SetGWorld(port, GetMainDevice());
    EraseRect(&all);
    ICMSequence sequence = nullptr;
    ASSERT_EQ(DecompressSequenceBegin(&sequence, image.description, port, nullptr, nullptr, nullptr, copyMode,
                                      nullptr, flags, exact, anyCodec),
              noErr);
    EXPECT_EQ(DecompressSequenceFrameS(sequence, image.data.data(),
                                       static_cast<std::int32_t>(image.data.size()), flags, nullptr, nullptr),
              noErr);
    CDSequenceEnd(sequence);
    pictures.push_back(shown());
  }
  EXPECT_LE(largestDifference(pictures[0], pictures[1]), 1);
  DisposePort(port);
}

// Video has fewer colours than pixels. In a smaller picture each pixel still has its own.
TEST(EveryPicture, IsMadeSmallerInItsColours) {
  // The picture is made smaller once by way of 32 bits and once directly from its format. If the
  // direct way reduced the shared colours like the brightness, its pixels would take colours from
  // their neighbours.
  constexpr Rect half{0, 0, height / 2, width / 2};
  for (const Kind& kind : kinds) {
    if (kind.format <= 8) continue;
    SCOPED_TRACE(kind.name);
    const Original picture(kind);
    const PaintedWorld whole(bounds, 32, false), wanted(half, 32, false), shown(half, 32, false);
    CodecCopyBits(*picture.pixels(), *whole.pixels(), &bounds, &bounds, copyMode, nullptr);
    CodecCopyBits(*whole.pixels(), *wanted.pixels(), &bounds, &half, copyMode, nullptr);
    CodecCopyBits(*picture.pixels(), *shown.pixels(), &bounds, &half, copyMode, nullptr);
    EXPECT_LE(largestDifference(pixelsOf(wanted, half), pixelsOf(shown, half)), 4);
  }
}

// Video states the gamma of what was copied into it. Recordings keep that of their frames, whatever it is.
TEST(EveryPicture, StaysAsBrightInRecordingsOfSessions) {
  for (const Kind& kind : kinds) {
    // Four-character codes are far larger numbers than depths, so this leaves the formats of
    // video.
    if (kind.format <= 32) continue;
    SCOPED_TRACE(kind.name);
    const Original picture(kind);
    const PixMapHandle map = picture.pixels();
    ImageDescriptionHandle description = nullptr;
    ASSERT_EQ(MakeImageDescriptionForPixMap(map, &description), noErr);
    const OwnedHandle owned(reinterpret_cast<Handle>(description));
    // Fixed numbers, about 1.8 and 2.2.
    constexpr Fixed gammaOfPorts = 0x1CCCC, gammaOfVideo = 0x23333;
    Fixed gamma = 0;
    EXPECT_EQ(GetImageDescriptionGammaLevel(description, &gamma), noErr);
    EXPECT_EQ(gamma, gammaOfPorts);
    // The pixels stay the same and only the stated gamma changes. A recording that converted them
    // from 2.2 to 1.8 would come out with another brightness than in32Bits gives.
    EXPECT_EQ(SetImageDescriptionGammaLevel(description, gammaOfVideo), noErr);
    Owned<VIPixelBufferRef> buffer;
    ASSERT_EQ(ICMCreateVIPixelBufferForImageData(nullptr, description, GetPixBaseAddr(map),
                                                 (*description)->dataSize, true, nullptr, nullptr, nullptr,
                                                 buffer.out()),
              noErr);
    const PaintedWorld shown(bounds, 32, false);
    const ICMEncodedFrameOutputRecord output{
        [](Word to, ICMCompressionSessionRef, OSErr, ICMEncodedFrame frame, void*) -> OSErr {
          ImageDescriptionHandle image = nullptr;
          ICMEncodedFrameGetImageDescription(frame, &image);
          return DecompressImage(ICMEncodedFrameGetDataPtr(frame), image, GetPortPixMap(to.to<CGrafPtr>()),
                                 &bounds, &bounds, copyMode, nullptr);
        },
        static_cast<CGrafPtr>(shown), nullptr};
    Owned<ICMCompressionSessionRef> session;
    ASSERT_EQ(ICMCompressionSessionCreate(nullptr, width, height, 'rle ', 600, nullptr, nullptr, &output,
                                          session.out()),
              noErr);
    EXPECT_EQ(ICMCompressionSessionEncodeFrame(session, buffer, 0, 600, 3, nullptr, nullptr, 0), noErr);
    // Makes the session hand out frames it still holds, so that the callback has drawn before the
    // pixels are compared.
    EXPECT_EQ(ICMCompressionSessionCompleteFrames(session, true, 0, 0), noErr);
    EXPECT_LE(largestDifference(picture.in32Bits(), pixelsOf(shown)), 8);
  }
}

// Frames build on each other, and one description tells the colours of all.
TEST(EveryPicture, IsRecordedInItsColoursWhenTheyChange) {
  const Original picture({"8 bits, own colours", 8, Colors::own});
  const PixMapHandle map = picture.pixels();
  for (const OSType codec : {OSType{'rle '}, OSType{'smc '}, OSType{'raw '}, OSType{'kfrm'}}) {
    // A recording may keep the previous frame itself or use a world of the client's. Both have to
    // notice the new colours.
    for (const bool hasPrevious : {false, true}) {
      SCOPED_TRACE(testing::Message() << codec << (hasPrevious ? ", on a frame of the client's" : ""));
      const PaintedWorld previous(bounds, 8, false), shown(bounds, 32, false);
      SetGWorld(shown, nullptr);
      Compressed frame;
      std::int32_t size = 0;
      ASSERT_EQ(GetMaxCompressionSize(map, nullptr, 0, lossless, codec, anyCodec, &size), noErr);
      frame.data.assign(static_cast<std::size_t>(size), '\0');
      ICMSequence recording = nullptr, playing = nullptr;
      // 'raw ' gets no temporal quality, since its frames do not build on each other.
      const std::uint32_t temporal = codec == 'raw ' ? 0 : lossless;
      ASSERT_EQ(
          CompressSequenceBegin(&recording, map, hasPrevious ? previous.pixels() : nullptr, nullptr, nullptr,
                                0, codec, anyCodec, lossless, temporal, 100, nullptr, 0, frame.description),
          noErr);
      for (int i = 0; i < 3; ++i) {
        // size first holds the room needed and then, after each frame, the length of the data,
        // which is what the playing sequence is given.
        ASSERT_EQ(CompressSequenceFrame(recording, map, nullptr, frameBecomesPrevious, frame.data.data(),
                                        &size, nullptr, nullptr),
                  noErr);
        // Playing starts once the first frame is there, and the description is not handed over
        // again. Later frames must therefore come out right with the colours it had then.
        if (!playing) {
          ASSERT_EQ(DecompressSequenceBegin(&playing, frame.description, shown, nullptr, nullptr, nullptr,
                                            copyMode, nullptr, 0, exact, anyCodec),
                    noErr);
        }
        ASSERT_EQ(DecompressSequenceFrameS(playing, frame.data.data(), size, 0, nullptr, nullptr), noErr);
        EXPECT_LE(largestDifference(picture.in32Bits(), pixelsOf(shown)), 1) << "frame " << i;
        ColorTable& table = **(*map)->colorTable;
        // The indexes of the pixels stay as they are while their colours move on by one entry. A
        // comparison of the indexes alone would find no change between the frames.
        std::rotate(table.entries, table.entries + 1, table.entries + 256);
        // A new seed shows that the table has changed. With the old one, whatever was prepared for
        // the former colours could still be used.
        table.seed = GetCTSeed();
      }
      CDSequenceEnd(recording);
      CDSequenceEnd(playing);
    }
  }
}

namespace {

constexpr Rect large{0, 0, 2 * height, 2 * width};

// What lies between the image and the port.
enum class Buffer { none, forMatte, ofImage };

// The mean of a square of pixels.
std::array<int, 3> meanOf(const PaintedWorld& world, int left, int top, int side) {
  std::array<int, 3> sums{};
  for (int v = top; v < top + side; ++v) {
    for (int h = left; h < left + side; ++h) {
      const RGBColor color = world.at(h, v);
      sums[0] += color.red >> 8;
      sums[1] += color.green >> 8;
      sums[2] += color.blue >> 8;
    }
  }
  for (int& sum : sums) sum /= side * side;
  return sums;
}

}  // namespace

// Colours are lost as late as possible, and only where the destination has none for them.
TEST(EveryPicture, IsEnlargedInItsColours) {
  // A side of 1 compares single pixels. Depths of 8 and 4 bits reach a colour only by mixing dots,
  // so there the means of squares 14 wide are compared. The 9 for 16 bits is just above 8, the
  // step between two levels of 5 bits.
  constexpr struct {
    std::int16_t from, to;
    int side, tolerance;  // of the squares that are compared, and of their colours
  } cases[] = {{16, 32, 1, 1}, {32, 32, 1, 1},  {32, 16, 1, 9},
               {8, 32, 1, 1},  {32, 8, 14, 24}, {32, 4, 14, 70}};
  MatrixRecord twice = identityMatrix;
  twice.a = twice.d = 0x20000;
  const PaintedWorld matte(large, 8, false);
  // matte was made last and is the current port. Painted all over, it hides nothing, and only the
  // way of drawing changes.
  PaintRect(&large);
  for (const auto& each : cases) {
    const PaintedWorld original(bounds, each.from);
    const PixMapHandle map = original.pixels();
    ImageDescriptionHandle description = nullptr;
    ASSERT_EQ(MakeImageDescriptionForPixMap(map, &description), noErr);
    for (const Buffer buffer : {Buffer::none, Buffer::forMatte, Buffer::ofImage}) {
      for (const std::int16_t mode : {copyMode, ditherMode}) {
        // Without dithering a small palette gives the nearest colours, and their mean need not be
        // near that of the original.
        if (each.to <= 8 && mode == copyMode) continue;
        SCOPED_TRACE(testing::Message() << each.from << " to " << each.to << " bits, buffer "
                                        << static_cast<int>(buffer) << ", mode " << mode);
        const PaintedWorld shown(large, each.to, false);
        ICMSequence sequence = nullptr;
        ASSERT_EQ(DecompressSequenceBegin(&sequence, description, shown, nullptr, nullptr, &twice, mode,
                                          nullptr, 0, 0x200, anyCodec),
                  noErr);
        if (buffer == Buffer::forMatte) SetDSequenceMatte(sequence, matte.pixels(), nullptr);
        EXPECT_EQ(
            DecompressSequenceFrameS(sequence, GetPixBaseAddr(map), KMGetPixMapHandleRowBytes(map) * height,
                                     buffer == Buffer::ofImage ? frameUsesImageBuffer : 0, nullptr, nullptr),
            noErr);
        CDSequenceEnd(sequence);
        int most = 0;
        // A square at 14, 0 is compared with the one at 7, 0 of half its side in the original.
        // With a side of 1 the half would be 0, so at least one pixel is taken: 5, 0 is compared
        // with 2, 0. Squares that do not fit are left out, such as the last 12 lines with a side
        // of 14.
        for (int v = 0; v + each.side <= 2 * height; v += each.side) {
          for (int h = 0; h + each.side <= 2 * width; h += each.side) {
            const auto got = meanOf(shown, h, v, each.side),
                       wanted = meanOf(original, h / 2, v / 2, std::max(each.side / 2, 1));
            for (std::size_t i = 0; i < 3; ++i) most = std::max(most, std::abs(got[i] - wanted[i]));
          }
        }
        EXPECT_LE(most, each.tolerance);
      }
    }
    DisposeHandle(reinterpret_cast<Handle>(description));
  }
}
