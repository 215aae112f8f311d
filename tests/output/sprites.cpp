/*
 * Exercises sprite worlds by reading back the pixels that reach small offscreen ports. A World
 * owns such a port and turns its rows into letters, an Image supplies a square of one colour, and
 * the Sprites fixture joins them: begin makes a sprite world, add puts sprites in it, and idle
 * composes in layer and shows the result in destination. Changes to sprites appear only with an
 * idle, so the tests change something, idle, and then read a row. The tile map, which notes the
 * parts to be redrawn, is also tested by itself.
 */
#include "kinemo/sprites.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "host/components.h"
#include "host/grevel.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "kinemo/kinemo.h"
#include "output/sprites/tile_map.h"
#include "tests/imagecodec/descriptions.h"

namespace {

constexpr RGBColor black{}, white{0xFFFF, 0xFFFF, 0xFFFF}, red{0xFFFF, 0, 0}, green{0, 0xFFFF, 0},
    blue{0, 0, 0xFFFF};

// Owns one offscreen port and disposes of it, which is why it cannot be copied: two owners would
// dispose of the same port twice.
class World {
 public:
  explicit World(const RGBColor& color, std::int16_t width = 64, std::int16_t height = 48,
                 std::int16_t depth = 32) {
    // A Rect lists top, left, bottom, right, so the height comes before the width. Rectangles
    // elsewhere in these tests read the same way.
    const Rect bounds{0, 0, height, width};
    NewGWorld(&world_, depth, &bounds, nullptr, nullptr, 0);
    paint(bounds, color);
  }
  ~World() { DisposeGWorld(world_); }
  World(const World&) = delete;
  World& operator=(const World&) = delete;
  operator GWorldPtr() const { return world_; }

  void paint(const Rect& rect, const RGBColor& color) const {
    // The port stays the current one afterwards, so making or painting a World changes where later
    // drawing without an explicit port goes.
    SetGWorld(world_, nullptr);
    RGBForeColor(&color);
    PaintRect(&rect);
    // Black is put back so that the colour used here does not tint what is later drawn or copied
    // in this port.
    RGBForeColor(&black);
  }
  // The colours along a row, every fourth pixel, a letter for each.
  std::string row(std::int16_t v) const {
    std::string letters;
    Rect bounds;
    GetPortBounds(world_, &bounds);
    // Starting at 2 samples the middle of each group of four pixels. A port 64 wide gives 16
    // letters, letter i standing for pixels 4i to 4i + 3, so a sprite 8 wide at x = 8 fills
    // letters 2 and 3.
    for (std::int16_t h = 2; h < bounds.right; h = static_cast<std::int16_t>(h + 4)) {
      RGBColor color;
      GetPixel(*GetPortPixMap(world_), h, v, &color);
      letters += color == white   ? '.'
                 : color == black ? 'k'
                 : color == red   ? 'r'
                 : color == green ? 'g'
                 : color == blue  ? 'b'
                                  : '?';
    }
    return letters;
  }
  // Returns the raw bytes of the whole pixel map, including whatever pads the rows. Comparing two
  // results makes sense only for ports of equal size and depth.
  std::string pixels() const {
    const PixMapHandle map = GetPortPixMap(world_);
    const Rect& bounds = (*map)->bounds;
    const auto size = KMGetPixMapHandleRowBytes(map) * (bounds.bottom - bounds.top);
    return {GetPixBaseAddr(map), static_cast<std::size_t>(size)};
  }

 private:
  GWorldPtr world_ = nullptr;
};

// An image of 8 by 8 pixels, with its description.
struct Image : TestDescription {
  explicit Image(const RGBColor& color) : TestDescription('raw ', 8, 8, 32) {
    for (int i = 0; i < 64; ++i) {
      // Each pixel takes four bytes: a zero, then the high bytes of red, green and blue. The 64
      // pixels thus make 256 bytes, the size that the image tests count on.
      for (const int channel : {0, color.red >> 8, color.green >> 8, color.blue >> 8}) {
        data += static_cast<char>(channel);
      }
    }
  }
  std::string data;
};

// Scales both axes alike and then moves by whole pixels. Values are 16.16 fixed point, so 0x20000
// doubles the size and x = 8 becomes 0x80000.
MatrixRecord at(int x, int y, Fixed scale = 0x10000) {
  MatrixRecord matrix = identityMatrix;
  matrix.a = matrix.d = scale;
  matrix.tx = x * 0x10000;
  matrix.ty = y * 0x10000;
  return matrix;
}

class Sprites : public testing::Test {
 protected:
  // The body of a destructor runs before the members are destroyed, so the sprite world goes while
  // layer, destination and the images still exist. Tests that dispose of a world themselves and
  // hand over their ports' lifetime set it to null first.
  ~Sprites() override { DisposeSpriteWorld(world); }

  // Gives the world either a white background or a background port, not both. The idle at the end
  // does the first complete drawing, so that later answers and rows tell only of what the test
  // changed.
  void begin(GWorldPtr background = nullptr) {
    ASSERT_EQ(NewSpriteWorld(&world, destination, layer, background ? nullptr : &white, background), noErr);
    idle();
  }
  Sprite add(const Image& image, const MatrixRecord& matrix, std::int16_t layerNumber = 0) {
    Sprite sprite = nullptr;
    EXPECT_EQ(NewSprite(&sprite, world, image.get(), image.data.data(), &matrix, true, layerNumber), noErr);
    return sprite;
  }
  // Returns the flags the idle answered with, while an error fails the test. Where an error is
  // expected, SpriteWorldIdle is called directly.
  std::uint32_t idle(std::uint32_t flags = 0) {
    std::uint32_t answer = 0;
    EXPECT_EQ(SpriteWorldIdle(world, flags, &answer), noErr);
    return answer;
  }
  Sprite hit(std::uint32_t flags, std::int16_t h, std::int16_t v) {
    Sprite sprite = nullptr;
    // A Point holds v before h, hence the swap. The point is in coordinates of the destination,
    // and null means that no sprite was hit.
    EXPECT_EQ(SpriteWorldHitTest(world, flags, {v, h}, &sprite), noErr);
    return sprite;
  }

  const World layer{blue}, destination{blue};
  const Image redImage{red}, greenImage{green};
  SpriteWorld world = nullptr;
};

// A codec whose pictures change by themselves.
int restlessFrames = 0;

// Asks for 32 bits per pixel, the depth of the fixture's ports, and runs before any drawing call.
OSErr prepareRestless(Word, CodecDecompressParams* parameters) {
  *parameters->capabilities = {.flags = codecCanMask | codecCanExtract, .wantedPixelSize = 32};
  return noErr;
}
// Draws no pixels: only the count and the answer matter. The answer makes the sprite due again
// though no client touches it, which the test sees as spriteWorldNeedsDrawing.
OSErr drawRestless(Word, CodecDecompressParams* parameters) {
  ++restlessFrames;
  parameters->answers = 0x1000;
  return noErr;
}
constexpr ComponentOperation restlessOperations[] = {
    {ImageCodecPreDecompressSelector, receiveCall<prepareRestless>},
    {ImageCodecBandDecompressSelector, receiveCall<drawRestless>},
};

}  // namespace

// The side of a tile doubles from 16 until 32 columns and 32 rows suffice. For 600 by 400, 16
// would need 38 columns, so the side is 32, and 400 / 32 rounds up to 13 rows.
TEST(TileMaps, DividePicturesOfEverySize) {
  struct {
    int width, height, side, rows;
  } const cases[] = {{16, 16, 16, 1}, {512, 512, 16, 32}, {600, 400, 32, 13}, {32767, 1, 1024, 1}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.width);
    TileMap map;
    map.divide(each.width, each.height);
    EXPECT_EQ(map.side(), each.side);
    EXPECT_EQ(map.rows(), each.rows);
    map.markAll();
    EXPECT_TRUE(map.isMarked(map.box({0, 0, 1, 1})));
    // Bit 0 is the 32nd column, which exists only if the width exceeds 31 sides. 512 is more than
    // 31 * 16 = 496, so its bit is set; 600 is less than 31 * 32 = 992, so a mark there would lie
    // outside the port.
    EXPECT_EQ(map.marks()[static_cast<std::size_t>(each.rows - 1)] & 1,
              each.width > 31 * each.side ? 1u : 0u);
  }
}

// The highest bit stands for the first column or row, and right and bottom edges are exclusive.
// With tiles of 16, the span from 15 to 33 touches columns 0, 1 and 2, hence 0xE0000000.
// Rectangles that are empty or lie wholly outside give no bits, and those that stick out are cut
// to the 4 by 3 tiles.
TEST(TileMaps, KnowWhatARectangleTouches) {
  TileMap map;
  map.divide(64, 48);
  struct {
    Rect rect;
    std::uint32_t columns, rows;
  } const cases[] = {{{1, 1, 15, 15}, 0x80000000, 0x80000000},
                     {{0, 15, 17, 33}, 0xE0000000, 0xC0000000},
                     {{-9, 60, 99, 99}, 0x10000000, 0xE0000000},
                     {{5, 5, 5, 9}, 0, 0},
                     {{0, 64, 9, 70}, 0, 0},
                     {{-20, 0, 0, 9}, 0, 0}};
  for (const auto& each : cases) {
    const TileMap::Box box = map.box(each.rect);
    EXPECT_EQ(box.columns, each.columns);
    EXPECT_EQ(box.rows, each.rows);
  }
}

TEST_F(Sprites, LieInLayersAndMove) {
  begin();
  EXPECT_EQ(destination.row(4), "................");
  const Sprite front = add(redImage, at(8, 0));
  // The larger layer number lies further back, although this sprite was added later. The two
  // overlap at pixels 12 to 15, where red has to win.
  const Sprite behind = add(greenImage, at(12, 0), 5);
  EXPECT_EQ(idle(), spriteWorldDrew);
  EXPECT_EQ(destination.row(4), "..rrg...........");

  MatrixRecord matrix = at(40, 0, 0x20000);
  // The doubled sprite covers pixels 40 to 55 and 16 rows, so row 14 shows it too. Its old place
  // must give back the part of the green one that it hid.
  EXPECT_EQ(SetSpriteProperty(front, spriteMatrix, &matrix), noErr);
  idle();
  EXPECT_EQ(destination.row(4), "...gg.....rrrr..");
  EXPECT_EQ(destination.row(14), "..........rrrr..");

  matrix = at(44, 0);
  SetSpriteProperty(behind, spriteMatrix, &matrix);
  // A layer below 0 brings the green sprite to the front, now over the middle of the red one.
  SetSpriteProperty(behind, spriteLayer, -3);
  idle();
  EXPECT_EQ(destination.row(4), "..........rggr..");
  SetSpriteProperty(behind, spriteVisible, false);
  idle();
  EXPECT_EQ(destination.row(4), "..........rrrr..");
  DisposeSprite(front);
  idle();
  EXPECT_EQ(destination.row(4), "................");
}

// A world takes its sprites along, and clients dispose of them later all the same.
TEST_F(Sprites, ThatAreGoneAreNotTakenForLaterOnes) {
  begin();
  std::vector<Sprite> gone;
  for (int i = 0; i < 50; ++i) gone.push_back(add(redImage, at(8, 0)));
  DisposeAllSprites(world);
  for (int i = 0; i < 50; ++i) {
    const Sprite later = add(greenImage, at(8, 0));
    EXPECT_EQ(std::ranges::count(gone, later), 0) << i;
  }
}

// Tries each pairing of depths for the layer and the destination, since composing and showing may
// both have to convert pixels.
TEST_F(Sprites, ComeToPortsOfOtherDepths) {
  for (const std::int16_t depth : {32, 16, 8}) {
    for (const std::int16_t layerDepth : {32, 16, 8}) {
      SCOPED_TRACE(testing::Message() << layerDepth << " to " << depth);
      const World port{blue, 64, 48, depth}, composed{blue, 64, 48, layerDepth};
      ASSERT_EQ(NewSpriteWorld(&world, port, composed, &white, nullptr), noErr);
      const Sprite sprite = add(redImage, at(8, 0));
      idle();
      EXPECT_EQ(port.row(4), "..rr............");
      // Black painted behind the sprite world's back shows what the next idle touches. Moving from
      // 8 to 12 touches the tiles of pixels 0 to 31, so the first eight letters are drawn anew and
      // the rest stay black.
      port.paint({0, 0, 48, 64}, black);
      const MatrixRecord matrix = at(12, 0);
      SetSpriteProperty(sprite, spriteMatrix, &matrix);
      idle();
      EXPECT_EQ(port.row(4), "...rr...kkkkkkkk");
      // The ports end with this round of the loop, so their sprite world must go first. The null
      // keeps the fixture from disposing of it again.
      DisposeSpriteWorld(std::exchange(world, nullptr));
    }
  }
}

TEST_F(Sprites, OnlyTouchedTilesAreDrawn) {
  begin();
  const Sprite sprite = add(redImage, at(0, 0));
  idle();
  destination.paint({0, 0, 48, 64}, black);
  // Painting in the destination is no change to the sprite world: it neither asks for drawing nor
  // repairs the black. spriteWorldOnlyTells answers without drawing, so the move below is still
  // due after it was asked about.
  EXPECT_EQ(idle(spriteWorldOnlyTells), 0u);
  EXPECT_EQ(idle(), 0u);
  MatrixRecord matrix = at(20, 0);
  SetSpriteProperty(sprite, spriteMatrix, &matrix);
  EXPECT_EQ(idle(spriteWorldOnlyTells), spriteWorldNeedsDrawing);
  idle();
  EXPECT_EQ(destination.row(4), ".....rr.kkkkkkkk");
  EXPECT_EQ(destination.row(20), "kkkkkkkkkkkkkkkk");
  // One invalid pixel redraws its whole tile, here pixels 48 to 63 of rows 32 to 47. That is why
  // row 40 turns white in its last four letters.
  constexpr Rect corner{47, 63, 48, 64};
  InvalidateSpriteWorld(world, &corner);
  idle();
  EXPECT_EQ(destination.row(40), "kkkkkkkkkkkk....");
  InvalidateSpriteWorld(world, nullptr);
  // Composing brings the layer up to date but leaves the destination alone. The parts must stay
  // noted as not yet shown, or the plain idle below would have nothing to copy.
  idle(spriteWorldOnlyComposes);
  EXPECT_EQ(destination.row(20), "kkkkkkkkkkkkkkkk");
  EXPECT_EQ(idle(spriteWorldOnlyTells), spriteWorldNeedsDrawing);
  idle();
  EXPECT_EQ(destination.row(20), "................");
}

// However they move, change and are shown, they look as if all of them had been drawn just now.
TEST_F(Sprites, LeaveOthersAsTheyWere) {
  // The fixed seed repeats the same moves in each run, so the step number in a failure is enough
  // to find it again.
  std::minstd_rand random(35);
  const auto below = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
  const Image* const images[] = {&redImage, &greenImage};
  struct Actor {
    const Image* image;
    MatrixRecord matrix;
    std::int16_t layer;
    bool isVisible, isTranslucent;
    Sprite sprite;
  };
  // Sets the same four properties for the sprite under test and for its counterpart in the fresh
  // world, so the two can differ only by their history.
  const auto set = [](const Actor& actor, Sprite sprite) {
    const TweenedMode mode{actor.isTranslucent ? blendMode : ditherMode, 0x8000, 0x8000, 0x8000};
    SetSpriteProperty(sprite, spriteMatrix, &actor.matrix);
    SetSpriteProperty(sprite, spriteLayer, actor.layer);
    SetSpriteProperty(sprite, spriteVisible, actor.isVisible);
    SetSpriteProperty(sprite, spriteGraphicsMode, &mode);
  };
  begin();
  std::vector<Actor> actors;
  for (int i = 0; i < 8; ++i) {
    Actor actor{images[i % 2], at(0, 0), 0, true, i % 3 == 0, nullptr};
    actor.sprite = add(*actor.image, actor.matrix);
    set(actor, actor.sprite);
    actors.push_back(actor);
  }
  for (int step = 0; step < 300; ++step) {
    Actor& actor = actors[static_cast<std::size_t>(below(8))];
    // Positions start at -4, and a doubled sprite is 16 pixels wide, so sprites also stick out at
    // each edge and get clipped there.
    actor.matrix = at(below(60) - 4, below(44) - 4, below(3) == 0 ? 0x20000 : 0x10000);
    actor.layer = static_cast<std::int16_t>(below(4));
    actor.isVisible = below(4) != 0;
    set(actor, actor.sprite);
    // Mixing idles that only compose with complete ones lets changes pile up between layer and
    // destination, where a forgotten tile would show later.
    idle(below(2) ? spriteWorldOnlyComposes : 0u);
    if (below(4)) continue;
    // Brings the destination up to date whatever the last idle was; otherwise changes that were
    // only composed would count as differences.
    idle();
    const World freshLayer{blue}, fresh{blue};
    SpriteWorld all = nullptr;
    ASSERT_EQ(NewSpriteWorld(&all, fresh, freshLayer, &white, nullptr), noErr);
    // Eight sprites share four layers, so ties are common. Adding them in the order of the first
    // world lets ties fall the same way in both.
    for (const Actor& each : actors) {
      Sprite sprite = nullptr;
      NewSprite(&sprite, all, each.image->get(), each.image->data.data(), &each.matrix, true, 0);
      set(each, sprite);
    }
    SpriteWorldIdle(all, 0, nullptr);
    DisposeSpriteWorld(all);
    ASSERT_EQ(destination.pixels(), fresh.pixels()) << "step " << step;
  }
}

TEST_F(Sprites, DrawOverAPortThatHasSpritesOfItsOwn) {
  const World background{red};
  // The red is gone after begin: the background port starts out black for the sprite world, and
  // the client has to draw its picture afterwards and invalidate.
  begin(background);
  EXPECT_EQ(destination.row(4), "kkkkkkkkkkkkkkkk");  // until the client draws in it
  background.paint({0, 0, 48, 32}, white);
  InvalidateSpriteWorld(world, nullptr);
  // Sprites of this layer are drawn into the background port itself, as its row below shows, while
  // the red sprite appears only in the destination. Hiding one must bring back the client's
  // picture under it, here black.
  const Sprite part = add(greenImage, at(40, 0), backgroundSpriteLayer);
  add(redImage, at(4, 0));
  idle();
  EXPECT_EQ(destination.row(4), ".rr.....kkggkkkk");
  EXPECT_EQ(background.row(4), "........kkggkkkk");
  SetSpriteProperty(part, spriteVisible, false);
  idle();
  EXPECT_EQ(destination.row(4), ".rr.....kkkkkkkk");
}

TEST_F(Sprites, WithoutABackgroundPortBackgroundSpritesShowNothing) {
  begin();
  // This port is made current to catch stray drawing: a background sprite without a background
  // port must not end up in whichever port happens to be current.
  const World current{white};
  SetGWorld(current, nullptr);
  const Sprite sprite = add(redImage, at(0, 0), backgroundSpriteLayer);
  InvalidateSprite(sprite);
  idle();
  EXPECT_EQ(current.row(4), "................");
  EXPECT_EQ(destination.row(4), "................");
  SetSpriteProperty(sprite, spriteLayer, 0);
  idle();
  EXPECT_EQ(destination.row(4), "rr..............");
}

TEST_F(Sprites, ImagesAndModesChange) {
  begin();
  const Sprite sprite = add(redImage, at(0, 0));
  idle();
  SetSpriteProperty(sprite, spriteImageData, greenImage.data.data());
  // The size belongs to the new data: 8 * 8 pixels of 4 bytes.
  SetSpriteProperty(sprite, spriteImageDataSize, 256);
  idle();
  EXPECT_EQ(destination.row(4), "gg..............");
  // The colour here is the one that transparentMode leaves out. The image is wholly green, so only
  // the white background remains.
  const TweenedMode leavesOutGreen{transparentMode, 0, 0xFFFF, 0};
  SetSpriteProperty(sprite, spriteGraphicsMode, &leavesOutGreen);
  idle();
  EXPECT_EQ(destination.row(4), "................");
  SetSpriteProperty(sprite, spriteImageDescription, nullptr);
  idle();
  // Starts as something other than null, so the check proves that the call wrote a null. Taking
  // away the description also takes away the data.
  const void* data = sprite;
  EXPECT_EQ(GetSpriteProperty(sprite, spriteImageData, &data), noErr);
  EXPECT_EQ(data, nullptr);

  // Less data than the image needs is an error, and nothing behind it is read.
  SetSpriteProperty(sprite, spriteImageDescription, redImage.get());
  SetSpriteProperty(sprite, spriteImageData, redImage.data.data());
  SetSpriteProperty(sprite, spriteImageDataSize, 100);
  EXPECT_NE(SpriteWorldIdle(world, 0, nullptr), noErr);
}

TEST_F(Sprites, WorldsHaveAPlaceAndAClipInTheDestination) {
  begin();
  add(redImage, at(0, 0));
  destination.paint({0, 0, 48, 64}, black);
  const MatrixRecord matrix = at(8, 0);
  EXPECT_EQ(SetSpriteWorldMatrix(world, &matrix), noErr);
  const RgnHandle clip = NewRgn();
  // The world's matrix moves the sprite to pixels 8 to 15, and the clip keeps 12 to 23. What shows
  // is therefore one red letter and two white ones; everything else stays black.
  SetRectRgn(clip, 12, 0, 24, 48);
  EXPECT_EQ(SetSpriteWorldClip(world, clip), noErr);
  // The region is gone before the idle that has to obey it, so the sprite world may not depend on
  // the caller's handle.
  DisposeRgn(clip);
  InvalidateSpriteWorld(world, nullptr);
  idle();
  EXPECT_EQ(destination.row(4), "kkkr..kkkkkkkkkk");
  const RGBColor opaque = white;
  SetSpriteWorldClip(world, nullptr);
  // White pixels are now left out when the layer is shown. Without a clip the whole red sprite
  // appears, but the black around it survives, and the two white letters are left over from the
  // idle before.
  SetSpriteWorldGraphicsMode(world, transparentMode, &opaque);
  InvalidateSpriteWorld(world, nullptr);
  idle();
  EXPECT_EQ(destination.row(4), "kkrr..kkkkkkkkkk");

  SetSpriteWorldFlags(world, spriteWorldHidden, spriteWorldHidden);
  EXPECT_EQ(idle(), 0u);
  // The first argument after the world holds the new values, the second says which flags to
  // change. Showing the world again makes it due for drawing even though no sprite changed.
  SetSpriteWorldFlags(world, 0, spriteWorldHidden);
  EXPECT_EQ(idle(), spriteWorldDrew);
}

TEST_F(Sprites, ThatChangeByThemselvesAreDrawnAtEveryIdle) {
  RegisterComponent({{'imdc', 'rest', 'test', 0, 0}, 1, "Restless", restlessOperations, {}});
  begin();
  const TestDescription description('rest', 8, 8, 32);
  const MatrixRecord matrix = at(0, 0);
  Sprite sprite = nullptr;
  ASSERT_EQ(NewSprite(&sprite, world, description.get(), "data", &matrix, true, 0), noErr);
  EXPECT_EQ(idle(), spriteWorldDrew | spriteWorldNeedsDrawing);
  idle();
  EXPECT_EQ(restlessFrames, 2);
  // With this flag two idles draw a single frame between them instead of one each. Clearing it
  // lets the next idle draw again.
  SetSpriteWorldFlags(world, spriteWorldCollectsChanges, spriteWorldCollectsChanges);
  idle();
  idle();
  EXPECT_EQ(restlessFrames, 3);
  SetSpriteWorldFlags(world, 0, spriteWorldCollectsChanges);
  idle();
  EXPECT_EQ(restlessFrames, 4);
}

TEST_F(Sprites, AreFoundWhereTheyAreSeen) {
  begin();
  // Both lie in layer 0 and overlap at pixels 4 to 7; among equals the sprite added later is in
  // front.
  const Sprite back = add(redImage, at(0, 0)), front = add(redImage, at(4, 0));
  EXPECT_EQ(hit(spriteHitBounds, 5, 2), front);
  EXPECT_EQ(hit(spriteHitImage, 2, 2), back);
  EXPECT_EQ(hit(spriteHitBounds, 2, 9), nullptr);
  SetSpriteProperty(front, spriteCanBeHit, 0);
  EXPECT_EQ(hit(spriteHitBounds, 5, 2), back);
  // spriteHitAll also finds sprites that cannot be hit, and spriteHitInvisible those that are
  // hidden. Without them the search goes on to the next sprite behind.
  EXPECT_EQ(hit(spriteHitBounds | spriteHitAll, 5, 2), front);
  SetSpriteProperty(back, spriteVisible, false);
  EXPECT_EQ(hit(spriteHitBounds, 5, 2), nullptr);
  EXPECT_EQ(hit(spriteHitBounds | spriteHitInvisible, 5, 2), back);
  const MatrixRecord matrix = at(20, 0, 0x20000);
  SetSpriteWorldMatrix(world, &matrix);
  const auto isFound = [&](int h) {
    return hit(spriteHitBounds | spriteHitInvisible, static_cast<std::int16_t>(h), 2) == back;
  };
  // Checks that the left edge belongs to the sprite and the right one does not, by trying the
  // pixel on either side of both. At twice the size from 20 on, 19 and 36 miss while 20 and 35
  // hit.
  const auto edgesHit = [&](int first, int end) {
    return !isFound(first - 1) && isFound(first) && isFound(end - 1) && !isFound(end);
  };
  DisposeSprite(front);
  EXPECT_TRUE(edgesHit(20, 36));
  SetSpriteWorldMatrix(world, nullptr);
  // A scale of -1 mirrors the sprite about its origin, so from 12 it reaches back to 4 and from 8
  // up to 0. The edges must stay inclusive on the left and exclusive on the right.
  const MatrixRecord upsideDown = at(12, 8, -0x10000);
  SetSpriteProperty(back, spriteMatrix, &upsideDown);
  EXPECT_TRUE(edgesHit(4, 12));
  // Starts as true to show that the answer is cleared even when the call refuses flags that name
  // neither bounds nor image.
  bool isHit = true;
  EXPECT_EQ(SpriteHitTest(back, 0, {0, 0}, &isHit), paramErr);
  EXPECT_FALSE(isHit);
}

TEST_F(Sprites, AreFoundWhereTheyAreSeenInWorldsThatBeginElsewhere) {
  // Neither port begins at 0, 0, and the two begin at different places, so mixing up their
  // coordinates would shift either the picture or the hits.
  constexpr Rect shownBounds{20, 10, 68, 74}, composedBounds{-30, 100, 18, 164};
  GWorldPtr shown = nullptr, composed = nullptr;
  NewGWorld(&shown, 32, &shownBounds, nullptr, nullptr, 0);
  NewGWorld(&composed, 32, &composedBounds, nullptr, nullptr, 0);
  ASSERT_EQ(NewSpriteWorld(&world, shown, composed, &white, nullptr), noErr);
  add(redImage, at(108, -26));
  // Counts the pixels where the colour seen and the hit test disagree, in either direction. Zero
  // means that both use the same geometry.
  const auto misses = [&] {
    idle();
    int count = 0;
    for (std::int16_t v = shownBounds.top; v < shownBounds.bottom; ++v) {
      for (std::int16_t h = shownBounds.left; h < shownBounds.right; ++h) {
        RGBColor color;
        GetPixel(*GetPortPixMap(shown), h, v, &color);
        count += (color == red) != (hit(spriteHitBounds, h, v) != nullptr);
      }
    }
    return count;
  };
  EXPECT_EQ(misses(), 0);
  const MatrixRecord matrix = at(20, 30, 0x20000);
  SetSpriteWorldMatrix(world, &matrix);
  SetGWorld(shown, nullptr);
  // Red left over from the former place would count as a miss, so the port is wiped first.
  // EraseRect works on the current port, hence SetGWorld before it.
  EraseRect(&shownBounds);
  InvalidateSpriteWorld(world, nullptr);
  EXPECT_EQ(misses(), 0);
  DisposeSpriteWorld(std::exchange(world, nullptr));
  DisposeGWorld(composed);
  DisposeGWorld(shown);
}

TEST_F(Sprites, RefuseWhatCannotBe) {
  const World other{white, 32, 48}, shallow{white, 64, 48, 16};
  // Starts as a value that is no sprite world, so the null expected below has to come from the
  // failing calls.
  world = Word(1).to<SpriteWorld>();
  EXPECT_EQ(NewSpriteWorld(&world, destination, layer, nullptr, nullptr), paramErr);
  // A background port must match the layer in size and in depth: one of these is half as wide, the
  // other has 16 bits instead of 32.
  for (const World* background : {&other, &shallow}) {
    EXPECT_EQ(NewSpriteWorld(&world, destination, layer, nullptr, *background), otherSpriteBackground);
    EXPECT_EQ(world, nullptr);
  }
  begin();
  Sprite sprite = nullptr;
  EXPECT_EQ(NewSprite(&sprite, world, redImage.get(), nullptr, nullptr, true, 0), paramErr);
  const TestDescription unknown('none', 8, 8, 32);
  // An image that no codec knows is accepted, and the idle still succeeds. One such sprite does
  // not keep the rest of the world from being drawn.
  ASSERT_EQ(NewSprite(&sprite, world, unknown.get(), "data", nullptr, true, 0), noErr);
  EXPECT_EQ(idle(), spriteWorldDrew);
  EXPECT_EQ(SetSpriteProperty(sprite, 8, 0), noSpriteProperty);
  // The variables keep their old values, so the calls below ask about a world and a sprite that no
  // longer exist and must be told apart from live ones.
  DisposeSpriteWorld(world);
  EXPECT_EQ(SetSpriteProperty(sprite, spriteVisible, 0), paramErr);
  DisposeSprite(sprite);
  EXPECT_EQ(SpriteWorldIdle(world, 0, nullptr), paramErr);
}
