/*
 * Tests the functions that a program can put in place of the standard ones: the procedures of a
 * port, and two hooks set through NGVMisc, 25 for compressed pixel maps and 26 for picture
 * opcodes. The replacements write what they were given into globals, which the tests compare after
 * drawing. NGVMisc is not tied to a port, so a hook has to be taken out again before other tests
 * run. A hook that reads picture data must also move the play index, because the player goes on
 * from there.
 */
#include <gtest/gtest.h>

#include <vector>

#include "tests/host/grevel/scene.h"

namespace {

std::vector<std::string> calls;

std::string text(const Rect& r) {
  return std::to_string(r.top) + " " + std::to_string(r.left) + " " + std::to_string(r.bottom) + " " +
         std::to_string(r.right);
}

// What the hook for pixel maps was given.
struct PixelCall {
  const PixMap* source;
  Rect from;
  MatrixRecord matrix;
  std::int16_t mode;
  RgnHandle mask;
  const PixMap* matte;
  const Rect* matteRect;
  std::int16_t flags;
} pixelCall;

void pixelHook(const PixMap* source, const Rect* from, const MatrixRecord* matrix, std::int16_t mode,
               RgnHandle mask, const PixMap* matte, const Rect* matteRect, std::int16_t flags) {
  calls.push_back("pixel");
  // Rectangle and matrix are copied, as their pointers need not outlive the call. The others are
  // kept only to be compared, not to be followed.
  pixelCall = {source, *from, *matrix, mode, mask, matte, matteRect, flags};
}

// Reads as many bytes as it is told, through the port's procedure, as the reader of an opcode does.
std::int16_t bytesToRead;
void opcodeHook(const Rect* frame, const Rect* to, std::uint16_t opcode) {
  calls.push_back(std::to_string(opcode) + ": " + text(*frame) + ", " + text(*to));
  GVProcs procedures;
  SetStdCProcs(&procedures);
  char bytes[64];
  // getPic does not move the play index, so the next statement does. With 0 bytes the index stays
  // where it was, and the player skips the data by itself.
  procedures.getPic(bytes, bytesToRead);
  *GetGVPlayIndex() += bytesToRead;
}

// Sets both hooks for one test and takes them out in the destructor, so that they are gone even
// when an ASSERT leaves the test early.
struct Hooks {
  Hooks() {
    calls.clear();
    NGVMisc(25, &pixelHook);
    NGVMisc(26, &opcodeHook);
  }
  ~Hooks() {
    NGVMisc(25, nullptr);
    NGVMisc(26, nullptr);
  }
};

}  // namespace

TEST(Procedures, SeeEachCallOnceAndCanPassItOn) {
  // Static, because procedures are plain function pointers: the lambdas below can capture nothing,
  // but may use `standard` as a static variable.
  static GVProcs standard, counting;
  SetStdCProcs(&standard);
  GVProcs again;
  SetStdCProcs(&again);
  EXPECT_EQ(std::memcmp(&standard, &again, sizeof again), 0);
  EXPECT_EQ(standard.bits, &StdBits);

  counting = {};  // an empty field is the standard procedure
  calls.clear();
  counting.rect = [](std::int8_t verb, const Rect* r) { calls.push_back("rect"), standard.rect(verb, r); };
  counting.line = [](Point to) { calls.push_back("line"), standard.line(to); };
  counting.text = [](std::int16_t count, const void* t, Point n, Point d) {
    calls.push_back("text"), standard.text(count, t, n, d);
  };
  counting.bits = [](const BitMap* s, const Rect* from, const Rect* to, std::int16_t mode, RgnHandle mask) {
    calls.push_back("bits"), standard.bits(s, from, to, mode, mask);
  };
  const auto draw = [] {
    constexpr Rect r{5, 5, 20, 20}, other{30, 5, 45, 20};
    PaintRect(&r);
    LineTo(30, 9);
    DrawText("a text", 0, 6);
    CGrafPtr port;
    GetPort(&port);
    CopyBits(*GetPortPixMap(port), *GetPortPixMap(port), &r, &other, copyMode, nullptr);
  };
  const TestWorld plain;
  draw();
  const TestWorld world;
  SetPortProcs(world, &counting);
  draw();
  // One entry for each drawing call also shows that the standard procedures, when passed a call,
  // do not come back through the port's table.
  EXPECT_EQ(calls, (std::vector<std::string>{"rect", "line", "text", "bits"}));
  EXPECT_TRUE(world.pixels() == plain.pixels());

  // They also see copies to pixels that nothing can be copied to.
  calls.clear();
  PixMap& map = **GetPortPixMap(world);
  // The port's own map gets a format that cannot be drawn into, and the procedure must be called
  // all the same.
  map.pixelFormat = 'r408';
  constexpr Rect area{0, 0, 9, 9};
  CopyBits(plain.map(), &map, &area, &area, copyMode, nullptr);
  EXPECT_EQ(calls, std::vector<std::string>{"bits"});
}

TEST(Procedures, HandCompressedPixelMapsToTheHook) {
  const Hooks hooks;
  const TestWorld world;
  PixMap compressed{};
  // The mark in rowBytes tells a PixMap from a BitMap, as StdBits takes either.
  compressed.rowBytes = static_cast<std::int16_t>(pixelMapMark);
  compressed.bounds = {0, 0, 100, 200};
  compressed.packType = compressedPixels;
  compressed.extension = reinterpret_cast<Handle>(1234);  // a number, not an address
  const Rect to{10, 20, 60, 320};
  const RgnHandle mask = NewRgn();
  StdBits(&compressed, &compressed.bounds, &to, ditherMode, mask);
  DisposeRgn(mask);
  EXPECT_EQ(calls, std::vector<std::string>{"pixel"});
  EXPECT_EQ(pixelCall.source, &compressed);
  EXPECT_EQ(pixelCall.from, compressed.bounds);
  // 200 by 100 pixels go to 300 by 50. So h is scaled by 1.5, or 0x18000 in 16.16 fixed point, and
  // v by 0.5, or 0x8000. The offsets are the left and top of the target, and the last element is 1
  // with 30 fraction bits.
  EXPECT_EQ(pixelCall.matrix, (MatrixRecord{0x18000, 0, 0, 0, 0x8000, 0, 20 << 16, 10 << 16, 0x40000000}));
  EXPECT_EQ(pixelCall.mode, ditherMode);
  // The region is already disposed of, so only the value of the handle is compared.
  EXPECT_EQ(pixelCall.mask, mask);
  EXPECT_EQ(pixelCall.matte, nullptr);
  EXPECT_EQ(pixelCall.matteRect, nullptr);
  EXPECT_EQ(pixelCall.flags, 1);

  // Ordinary pixels never reach it: the hook itself ends in the bits procedure.
  calls.clear();
  StdBits(world.map(), &world.map()->bounds, &to, copyMode, nullptr);
  EXPECT_TRUE(calls.empty());
}

TEST(Procedures, OpcodesOfOthersAreSkippedUnlessTheHookReadThem) {
  const Hooks hooks;
  constexpr Rect frame{0, 0, 10, 10}, to{0, 0, 20, 40}, left{0, 0, 10, 5};
  // The length that the opcode gives its data, how many bytes of both the hook reads, and whether the drawing
  // behind it appears.
  const struct {
    std::uint16_t opcode;
    char length;
    // Reading everything means the 4 bytes of the length and then the data: 4 + 6 = 10, or 4 + 5 =
    // 9. In the latter case the byte that fills up is left to the player.
    std::int16_t read;
    bool drawn;
    OSErr error;
  } cases[] = {
      {0x8200, 6, 0, true, noErr},   // skipped by its length
      {0x8200, 6, 10, true, noErr},  // all read
      {0x9000, 5, 0, true, noErr},   // filled up to an even number of bytes
      {0x9000, 5, 9, true, noErr},  {0x7FFF, 6, 0, false, pictureDamagedErr},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.opcode);
    const TestWorld world;
    const PicHandle picture = OpenPicture(&frame);
    PutPicOp(each.opcode);
    GVProcs standard;
    SetStdCProcs(&standard);
    // The length is a big-endian number of 4 bytes. Six bytes always follow it, so a length of 5
    // leaves one to fill up.
    const char data[10] = {0, 0, 0, each.length, 'a', 'b', 'c', 'd', 'e', 0};
    standard.putPic(data, sizeof data);
    PaintRect(&left);
    ClosePicture();
    calls.clear();
    bytesToRead = each.read;
    DrawPicture(picture, &to);
    KillPicture(picture);
    EXPECT_EQ(GVError(), each.error);
    EXPECT_EQ(calls, std::vector<std::string>{std::to_string(each.opcode) + ": 0 0 10 10, 0 0 20 40"});
    // The picture is stretched 4 times across, so the painted part ends at 5 * 4 = 20, in the
    // middle of columns 18 to 21. After a damaged opcode nothing more is drawn.
    EXPECT_EQ(world.art({10, 18, 11, 22}), each.drawn ? "##  \n" : "    \n");
  }
}

namespace {

// Reads the pixels behind an opcode of its own, as the image code does for images with a matte, and keeps
// them.
struct {
  std::uint16_t opcode;
  PixMap map;
  std::int32_t seed;
  Rect from, to;
  std::int16_t maskSize;
  std::string rows;
} found;

// Reads the value at the play index and moves the index behind it. Calls must therefore run in the
// order of the stored fields.
template <typename T>
T take() {
  GVProcs standard;
  SetStdCProcs(&standard);
  Big<T> value;
  standard.getPic(&value, sizeof value);
  *GetGVPlayIndex() += sizeof value;
  return value;
}
Rect takeRect() {
  // Declarations and braced lists are evaluated from left to right, which keeps the order top,
  // left, bottom, right. Function arguments would not guarantee it.
  const std::int16_t top = take<std::int16_t>(), left = take<std::int16_t>(), bottom = take<std::int16_t>();
  return {top, left, bottom, take<std::int16_t>()};
}

// First skips the data of its own opcode, then reads the image opcode behind it field by field. In
// the skips that add a taken value, the right side is evaluated first: for a length of 2, take
// moves the index by 4, and then 2 are added.
void matteHook(const Rect*, const Rect*, std::uint16_t opcode) {
  ASSERT_EQ(opcode, 0x8201);
  *GetGVPlayIndex() += take<std::int32_t>();
  found.opcode = take<std::uint16_t>();
  found.map.rowBytes = take<std::int16_t>();
  found.map.bounds = takeRect();
  *GetGVPlayIndex() += 18;  // up to the pixel size
  found.map.pixelSize = take<std::int16_t>();
  *GetGVPlayIndex() += 16;
  // The 16 bytes before this are the rest of the pixel map, and the colour table begins here with
  // its seed.
  found.seed = take<std::int32_t>();
  // The flags of the table are dropped. Its size field holds the index of the last entry, so 15
  // means 16 entries of 8 bytes.
  take<std::int16_t>();
  *GetGVPlayIndex() += 8 * (take<std::int16_t>() + 1);
  found.from = takeRect();
  found.to = takeRect();
  take<std::int16_t>();
  // The size of the mask counts its own 2 bytes, which have been read by now, so 2 fewer are
  // skipped.
  found.maskSize = take<std::int16_t>();
  *GetGVPlayIndex() += found.maskSize - 2;
  const int rowBytes = found.map.rowBytes & 0x7FFF;
  Rect& bounds = found.map.bounds;
  found.rows.assign(rowBytes * (bounds.bottom - bounds.top), 0);
  // Unpacks one row at a time through a map that is one row high. This moves the top of
  // found.map.bounds down to its bottom, so the height must be taken before the loop, and the
  // bounds are empty after it.
  for (char* row = found.rows.data(); bounds.top < bounds.bottom; ++bounds.top, row += rowBytes) {
    PixMap one = found.map;
    one.bounds.bottom = static_cast<std::int16_t>(one.bounds.top + 1);
    EXPECT_EQ(GetPixMapData(&one, row), noErr);
  }
}

}  // namespace

TEST(Procedures, AHookCanReadThePixelsThatFollowItsOpcode) {
  const TestWorld source({0, 0, 40, 50}, 4);
  drawScene();
  const TestWorld world;
  constexpr Rect frame{0, 0, 100, 100}, part{3, 5, 20, 34}, clip{0, 0, 50, 9}, after{90, 0, 100, 100};
  const RgnHandle mask = NewRgn();
  RectRgn(mask, &part);
  const PicHandle picture = OpenPicture(&frame);
  ClipRect(&clip);
  PutPicOp(0x8201);
  GVProcs standard;
  SetStdCProcs(&standard);
  standard.putPic("\0\0\0\2ab", 6);
  StdBits(source.map(), &part, &part, copyMode, mask);
  ClipRect(&frame);
  PaintRect(&after);
  ClosePicture();
  DisposeRgn(mask);

  NGVMisc(26, &matteHook);
  DrawPicture(picture, &frame);
  EXPECT_EQ(GVError(), noErr);
  EXPECT_EQ(found.opcode, 0x0099);
  EXPECT_EQ(found.map.pixelSize, 4);
  EXPECT_EQ(found.seed, 4);
  EXPECT_EQ(found.from, part);
  EXPECT_EQ(found.to, part);
  EXPECT_EQ(found.maskSize, 10);
  const int rowBytes = found.map.rowBytes & 0x7FFF, sourceBytes = source.map()->rowBytes & 0x3FFF;
  for (int v = 0; v < 17; ++v) {
    const char* row = GetPixBaseAddr(GetPortPixMap(source)) + (v + 3) * sourceBytes;
    for (int h = 0; h < 29; ++h) {
      // Two pixels share a byte, the left one in the high half. The mask also removes the sign
      // bits that a negative char brings along.
      const auto pixel = [](const char* bytes, int at) { return bytes[at / 2] >> (at % 2 ? 0 : 4) & 15; };
      // The stored rows begin at the corner of `part`, row 3 and column 5 of the source.
      ASSERT_EQ(pixel(&found.rows[v * rowBytes], h), pixel(row, h + 5)) << v << " " << h;
    }
  }
  EXPECT_EQ(world.art({89, 0, 91, 3}), "   \n###\n") << "the picture goes on behind the pixels";

  // Without a hook the pixels are drawn, within the clip that was set before the opcode.
  NGVMisc(26, nullptr);
  EraseRect(&frame);
  DrawPicture(picture, &frame);
  KillPicture(picture);
  // The clip ends at column 9, so of columns 7 to 10 only the first two are drawn.
  EXPECT_EQ(world.art({6, 7, 7, 11}), "##  \n");
}
