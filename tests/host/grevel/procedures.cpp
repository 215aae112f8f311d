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
  pixelCall = {source, *from, *matrix, mode, mask, matte, matteRect, flags};
}

// Reads as many bytes as it is told, through the port's procedure, as the reader of an opcode does.
std::int16_t bytesToRead;
void opcodeHook(const Rect* frame, const Rect* to, std::uint16_t opcode) {
  calls.push_back(std::to_string(opcode) + ": " + text(*frame) + ", " + text(*to));
  GVProcs procedures;
  SetStdCProcs(&procedures);
  char bytes[64];
  procedures.getPic(bytes, bytesToRead);
  *GetGVPlayIndex() += bytesToRead;
}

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
  EXPECT_EQ(calls, (std::vector<std::string>{"rect", "line", "text", "bits"}));
  EXPECT_TRUE(world.pixels() == plain.pixels());
}

TEST(Procedures, HandCompressedPixelMapsToTheHook) {
  const Hooks hooks;
  const TestWorld world;
  PixMap compressed{};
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
  EXPECT_EQ(pixelCall.matrix, (MatrixRecord{0x18000, 0, 0, 0, 0x8000, 0, 20 << 16, 10 << 16, 0x40000000}));
  EXPECT_EQ(pixelCall.mode, ditherMode);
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
  // How many bytes of the opcode the hook reads, and whether the drawing behind it appears.
  const struct {
    std::uint16_t opcode;
    std::int16_t read;
    bool drawn;
    OSErr error;
  } cases[] = {
      {0x8200, 0, true, noErr},   // skipped by its length
      {0x8200, 10, true, noErr},  // all read
      {0x9000, 0, true, noErr},
      {0x7FFF, 0, false, pictureDamagedErr},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.opcode);
    const TestWorld world;
    const PicHandle picture = OpenPicture(&frame);
    PutPicOp(each.opcode);
    GVProcs standard;
    SetStdCProcs(&standard);
    standard.putPic("\0\0\0\6abcdef", 10);
    PaintRect(&left);
    ClosePicture();
    calls.clear();
    bytesToRead = each.read;
    DrawPicture(picture, &to);
    KillPicture(picture);
    EXPECT_EQ(GVError(), each.error);
    EXPECT_EQ(calls, std::vector<std::string>{std::to_string(each.opcode) + ": 0 0 10 10, 0 0 20 40"});
    EXPECT_EQ(world.art({10, 18, 11, 22}), each.drawn ? "##  \n" : "    \n");
  }
}
