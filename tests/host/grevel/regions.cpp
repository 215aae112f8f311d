/*
 * Checks regions against a plain model that keeps a bool for each pixel of a small square. Random
 * shapes are made in the model and turned into regions, the same operation is done on both, and
 * the resulting region must have the same bytes as one built from the expected pixels. The
 * generators have fixed seeds, so each run sees the same shapes. The remaining tests go to the
 * limits: the whole plane, damaged bytes, results that are too large, and handles that were not
 * made as regions.
 */
#include "host/grevel/regions.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <random>
#include <string>

#include "host/grevel/pixels.h"
#include "host/memory.h"
#include "host/testing/memory.h"

namespace {

// A multiple of 8, because a row is packed into side / 8 bytes. The square covers -16 to 31, and
// the random shapes stay within -8 to 23, which leaves 8 pixels on each side for moving and
// growing.
constexpr int side = 48;  // of the model's square, which begins at (corner, corner)
constexpr int corner = -16;

// The plain model: one value for each pixel. What lies outside is 0.
struct Bits {
  bool pixel[side][side] = {};

  // Takes coordinates of the plane, h first, while the array is indexed by row first. Points
  // outside the square are allowed, so a model may ask beyond its edge.
  bool at(int h, int v) const {
    h -= corner;
    v -= corner;
    return h >= 0 && v >= 0 && h < side && v < side && pixel[v][h];
  }
  template <typename Question>
  static Bits where(Question question) {
    Bits bits;
    for (int v = 0; v < side; ++v) {
      for (int h = 0; h < side; ++h) bits.pixel[v][h] = question(h + corner, v + corner);
    }
    return bits;
  }
};

// Some rectangles, each added to or cut out of the rest, well within the square.
Bits randomShape(std::mt19937& random) {
  Bits bits;
  const auto number = [&](int end) { return static_cast<int>(random() % static_cast<unsigned>(end)); };
  for (int n = number(7); n > 0; --n) {
    // These are indices in the array: 8 to 39, once cut off below, stand for -8 to 23 in the
    // plane.
    const int left = 8 + number(24), top = 8 + number(24), width = 1 + number(12), height = 1 + number(8);
    const bool add = number(4) != 0;
    for (int v = top; v < std::min(top + height, 40); ++v) {
      for (int h = left; h < std::min(left + width, 40); ++h) bits.pixel[v][h] = add;
    }
  }
  return bits;
}

// Owns one region and disposes of it, so copying is forbidden. A const Rgn can still be the result
// of a call, since only the handle is const and not the region behind it.
class Rgn {
 public:
  Rgn() : region_(NewRgn()) {}
  explicit Rgn(const Rect& rect) : Rgn() { RectRgn(region_, &rect); }
  explicit Rgn(const Bits& bits) : Rgn() {
    char rows[side][side / 8] = {};
    for (int v = 0; v < side; ++v) {
      // The leftmost pixel of each byte is its highest bit, so h = 0 goes to bit 7 and h = 7 to
      // bit 0.
      for (int h = 0; h < side; ++h) rows[v][h / 8] |= static_cast<char>(bits.pixel[v][h] << (7 - h % 8));
    }
    const BitMap map{rows[0], side / 8, {corner, corner, corner + side, corner + side}};
    EXPECT_EQ(BitMapToRegion(region_, &map), noErr);
  }
  ~Rgn() { DisposeRgn(region_); }
  Rgn(const Rgn&) = delete;
  Rgn& operator=(const Rgn&) = delete;
  operator RgnHandle() const { return region_; }
  Handle handle() const { return reinterpret_cast<Handle>(region_); }
  std::string bytes() const { return {*handle(), static_cast<std::size_t>(GetHandleSize(handle()))}; }

 private:
  RgnHandle region_;
};

// Equal regions have equal bytes, so comparing with the region of the model checks everything at once.
void expectShows(const Rgn& region, const Bits& bits, const std::string& what) {
  EXPECT_EQ(region.bytes(), Rgn(bits).bytes()) << what;
}

}  // namespace

TEST(Regions, ArithmeticAgreesWithAModelOfPixels) {
  using Arithmetic = void (*)(RgnHandle, RgnHandle, RgnHandle);
  const struct {
    const char* name;
    Arithmetic call;
    std::function<bool(bool, bool)> wanted;
  } operations[] = {{"SectRgn", SectRgn, [](bool a, bool b) { return a && b; }},
                    {"UnionRgn", UnionRgn, [](bool a, bool b) { return a || b; }},
                    {"DiffRgn", DiffRgn, [](bool a, bool b) { return a && !b; }}};
  std::mt19937 random(5);
  for (int round = 0; round < 300; ++round) {
    const Bits a = randomShape(random), b = randomShape(random);
    for (const auto& operation : operations) {
      const Bits expected =
          Bits::where([&](int h, int v) { return operation.wanted(a.at(h, v), b.at(h, v)); });
      const Rgn first(a), second(b), other;
      operation.call(first, second, other);
      expectShows(other, expected, operation.name);
      // The result now replaces one of the operands, by turns the first and the second. The
      // operands must also have survived the call before, or this one would go wrong.
      operation.call(first, second, round % 2 ? first : second);
      expectShows(round % 2 ? first : second, expected, operation.name);
      EXPECT_EQ(GVError(), noErr);
    }
  }
}

TEST(Regions, MovingScalingAndQuestionsAgreeWithAModelOfPixels) {
  std::mt19937 random(6);
  for (int round = 0; round < 300; ++round) {
    const auto number = [&](int low, int high) {
      return static_cast<std::int16_t>(low +
                                       static_cast<int>(random() % static_cast<unsigned>(high - low + 1)));
    };
    const Bits a = randomShape(random);
    const std::int16_t dh = number(-4, 4), dv = number(-4, 4);
    Rgn moved(a), inset(a), scaled(a);
    OffsetRgn(moved, dh, dv);
    expectShows(moved, Bits::where([&](int h, int v) { return a.at(h - dh, v - dv); }), "OffsetRgn");

    // A pixel stays when all around it are in the region, or is added when any is.
    const auto around = [&](const Bits& bits, int h, int v, int reachH, int reachV, bool all) {
      // The first pixel that differs from `all` decides. With `all` set, one missing pixel gives
      // false; without it, one present pixel gives true.
      for (int y = v - reachV; y <= v + reachV; ++y) {
        for (int x = h - reachH; x <= h + reachH; ++x) {
          if (bits.at(x, y) != all) return !all;
        }
      }
      return all;
    };
    InsetRgn(inset, dh, dv);
    // Insets across first and then, from that result, down. For dh = 2 a pixel needs both
    // neighbours on each side, so a run of 10 shrinks to 6. For dh = 0 the reach is the pixel
    // itself and nothing changes.
    const Bits across = Bits::where([&](int h, int v) { return around(a, h, v, std::abs(dh), 0, dh > 0); });
    expectShows(inset,
                Bits::where([&](int h, int v) { return around(across, h, v, 0, std::abs(dv), dv > 0); }),
                "InsetRgn");

    // Just the area that random shapes can fill. The target is 1 to 36 pixels on each side, so
    // shapes are both shrunk and enlarged.
    const Rect from{-8, -8, 24, 24};
    const Rect to{number(-12, 0), number(-12, 0), number(1, 24), number(1, 24)};
    MapRgn(scaled, &from, &to);
    Bits expected;
    for (std::int16_t v = -8; v < 24; ++v) {
      for (std::int16_t h = -8; h < 24; ++h) {
        Rect pixel{v, h, static_cast<std::int16_t>(v + 1), static_cast<std::int16_t>(h + 1)};
        // Each pixel is mapped as a rectangle of its own. One whose edges fall together adds
        // nothing.
        MapRect(&pixel, &from, &to);
        for (int y = pixel.top; a.at(h, v) && y < pixel.bottom; ++y) {
          for (int x = pixel.left; x < pixel.right; ++x) expected.pixel[y - corner][x - corner] = true;
        }
      }
    }
    expectShows(scaled, expected, "MapRgn");

    const Rgn region(a);
    const Rect rect{number(-10, 10), number(-10, 10), number(10, 26), number(10, 26)};
    // The rectangle can be empty, when a low and a high edge are both 10. Then it does not count
    // as covered, and TrimRect must answer 1.
    bool any = false, all = !EmptyRect(&rect);
    Rect shared{};
    for (std::int16_t v = rect.top; v < rect.bottom; ++v) {
      for (std::int16_t h = rect.left; h < rect.right; ++h) {
        const Rect pixel{v, h, static_cast<std::int16_t>(v + 1), static_cast<std::int16_t>(h + 1)};
        EXPECT_EQ(PtInRgn({v, h}, region), a.at(h, v));
        if (a.at(h, v)) UnionRect(&shared, &pixel, &shared);
        any |= a.at(h, v);
        all &= a.at(h, v);
      }
    }
    EXPECT_EQ(RectInRgn(&rect, region), any);
    Rect trimmed = rect;
    // The answer is 0 when the rectangle lies wholly in the region, and it then stays as it is.
    // Otherwise the answer is 1 and the rectangle shrinks to the bounds of the shared pixels, or
    // to all zeros when there are none.
    EXPECT_EQ(TrimRect(region, &trimmed, false), all ? 0 : 1);
    EXPECT_EQ(trimmed, all ? rect : shared);
  }
}

TEST(Regions, TheWholePlaneIsAnOrdinaryRegion) {
  std::mt19937 random(7);
  const Bits bits = randomShape(random);
  const Rgn shape(bits), result;
  const Rgn plane(wholePlane);
  SectRgn(shape, plane, result);
  EXPECT_TRUE(EqualRgn(result, shape));
  UnionRgn(shape, plane, result);
  EXPECT_TRUE(EqualRgn(result, plane));
  DiffRgn(plane, shape, result);
  EXPECT_FALSE(IsRegionRectangular(result));
  UnionRgn(result, shape, result);
  EXPECT_TRUE(EqualRgn(result, plane));
  // Across, the plane shrinks by 10 on each side, to -32758 and 32757. Down it would grow beyond
  // 16 bits, so top and bottom must stay at the limits instead of wrapping round.
  InsetRgn(plane, 10, -10);
  Rect bounds;
  GetRegionBounds(plane, &bounds);
  EXPECT_EQ(bounds, (Rect{-32768, -32758, 32767, 32757}));
}

TEST(Regions, StoredBytesComeBackAndDamagedOnesDoNoHarm) {
  std::mt19937 random(8);
  Bits bits = randomShape(random);
  // Two crossing diagonals make sure that the region is no plain rectangle and has rows to damage,
  // whatever the random shape is.
  for (int i = 10; i < 30; ++i) bits.pixel[i][i] = bits.pixel[i][40 - i] = true;
  const Rgn region(bits), back, stored;
  ASSERT_EQ(RgnToHandle(region, stored.handle()), noErr);
  ASSERT_EQ(HandleToRgn(stored.handle(), back), noErr);
  const std::string good = region.bytes();
  EXPECT_EQ(back.bytes(), good);

  // Bounds and all, and what a region of this size says when its rows cannot be read.
  Rect bounds;
  GetRegionBounds(region, &bounds);
  for (std::size_t length = 0; length < good.size(); ++length) {
    ASSERT_EQ(QRMemPtrToXHand(good.data(), stored.handle(), static_cast<Size>(length)), noErr);
    EXPECT_EQ(HandleToRgn(stored.handle(), back), paramErr) << length;
    EXPECT_TRUE(EmptyRgn(back));
    // A region begins with 2 bytes of size and 8 of bounds. With fewer than 10 bytes it counts as
    // empty, and from 10 on the bounds are there to go by.
    EXPECT_EQ(EmptyRgn(stored), length < 10) << length;  // also the other calls take it for what it is
  }
  for (int round = 0; round < 3000; ++round) {
    std::string bytes = good;
    // The value is 1 to 255, never 0, so the byte really changes. Size and bounds, the first 10
    // bytes, stay intact.
    bytes[10 + random() % (bytes.size() - 10)] ^= static_cast<char>(1 + random() % 255);
    ASSERT_EQ(QRMemPtrToXHand(bytes.data(), stored.handle(), static_cast<Size>(bytes.size())), noErr);
    ASSERT_EQ(HandleToRgn(stored.handle(), back), noErr);
    Rect found;
    GetRegionBounds(back, &found);
    EXPECT_EQ(found, bounds);
    // Changed rows that still make sense are kept as they are; otherwise the rectangle of the
    // bounds takes their place.
    EXPECT_TRUE(back.bytes() == bytes || IsRegionRectangular(back));
    // Whatever pixels the damaged rows are taken for, adding the good region and then cutting the
    // result with it must give the good region.
    UnionRgn(stored, region, back);
    SectRgn(region, back, back);
    EXPECT_TRUE(EqualRgn(back, region));
  }
}

TEST(Regions, WhatWouldBeTooLargeIsRefused) {
  constexpr int width = 256, height = 256;
  static char rows[height][width / 8];
  // A chessboard of single pixels changes at every column in every row. At 2 bytes for each of 256
  // * 256 places this would be 131072 bytes, more than the 16-bit size of a region can tell.
  for (int v = 0; v < height; ++v) std::memset(rows[v], v % 2 ? 0x55 : 0xAA, sizeof(rows[v]));
  const BitMap chequered{rows[0], width / 8, {0, 0, height, width}};
  const Rgn region(Rect{1, 2, 3, 4});
  EXPECT_EQ(BitMapToRegion(region, &chequered), bitmapTooLargeErr);
  PixMap deep{};
  deep.baseAddr = rows[0];
  // The high bit marks a PixMap, here with 8 bits to a pixel, and a region can only be made from
  // 1.
  deep.rowBytes = static_cast<std::int16_t>(width | 0x8000);
  deep.bounds = {0, 0, 8, 8};
  deep.pixelSize = 8;
  EXPECT_EQ(BitMapToRegion(region, &deep), paramErr);

  // Two combs that are small by themselves cross in many points.
  const Rgn across, down;
  // Each comb has 100 teeth, so their intersection would be 100 * 100 = 10000 single squares.
  for (std::int16_t i = 0; i < 200; i += 2) {
    const std::int16_t next = static_cast<std::int16_t>(i + 1);
    UnionRgn(across, Rgn(Rect{i, 0, next, 200}), across);
    UnionRgn(down, Rgn(Rect{0, i, 200, next}), down);
  }
  ASSERT_EQ(GVError(), noErr);
  SectRgn(across, down, region);
  EXPECT_EQ(GVError(), regionTooLargeErr);
  // Both refused bitmaps and the failed intersection must have left the old region in place.
  EXPECT_TRUE(EqualRgn(region, Rgn(Rect{1, 2, 3, 4})));
}

TEST(Regions, AnyHandleCanBecomeOne) {
  const Handle handle = NewHandle(4);
  const auto region = reinterpret_cast<RgnHandle>(handle);
  EXPECT_TRUE(EmptyRgn(region));
  // Takes left, top, right, bottom, whereas a Rect lists top first. The handle must grow from 4
  // bytes to the 10 of a rectangular region.
  SetRectRgn(region, 1, 2, 11, 22);
  EXPECT_TRUE(EqualRgn(region, Rgn(Rect{2, 1, 22, 11})));
  EXPECT_EQ(GetHandleSize(handle), 10);
  CopyRgn(Rgn(), region);
  EXPECT_TRUE(EmptyRgn(region));
  DisposeRgn(region);
  MemoryFailure failure(1);
  EXPECT_EQ(NewRgn(), nullptr);
  EXPECT_EQ(GVError(), memFullErr);
}
