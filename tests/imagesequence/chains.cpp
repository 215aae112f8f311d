// Frames that reach their destination through several codecs.
#include "converter.h"
#include "host/clock.h"
#include "kinemo/errors.h"
#include "movie/owned_rgn.h"

namespace {

MatrixRecord placed(const Rect& from, const Rect& to) {
  MatrixRecord matrix;
  RectMatrix(&matrix, &from, &to);
  return matrix;
}
constexpr Rect image{0, 0, 10, 20}, twice{10, 20, 30, 60};

}  // namespace

TEST(Chains, ReachWorldsOfEveryDepth) {
  for (const bool describesItself : {true, false}) {
    HalvesCodec& codec = addHalvesCodec();
    codec.writesInverted = true;
    Converter& converter = addConverter(describesItself);
    const HalvesDescription description;
    const MatrixRecord matrix = placed(image, twice);
    const OwnedRgn mask(NewRgn()), corner(NewRgn());
    RectRgn(mask.get(), &twice);
    SetRectRgn(corner.get(), 20, 10, 30, 20);
    DiffRgn(mask.get(), corner.get(), mask.get());
    for (const std::int16_t depth : {32, 16, 8}) {
      SCOPED_TRACE(depth);
      const Canvas canvas(100, 100, depth);
      Sequence sequence(description, canvas.world, &matrix, mask.get());
      ASSERT_EQ(sequence.draw(red, blue), noErr);
      EXPECT_EQ(canvas.at(35, 15), depth == 8 ? canvas.at(22, 28) : red);
      EXPECT_EQ(canvas.at(41, 12), depth == 8 ? canvas.at(59, 29) : blue);
      EXPECT_NE(canvas.at(35, 15), canvas.at(41, 12));
      EXPECT_EQ(canvas.at(25, 15), white);
      EXPECT_EQ(canvas.at(60, 29), white);
      EXPECT_EQ(sequence.answers & (frameHasSeveralCodecs | frameMadeImageBuffer),
                frameHasSeveralCodecs | frameMadeImageBuffer);
      ICMSequence converting = nullptr, back = nullptr;
      ASSERT_EQ(ICMSequenceGetChainMember(sequence, &converting, nextMember), noErr);
      EXPECT_EQ(ICMSequenceGetChainMember(converting, &back, firstMember), noErr);
      EXPECT_EQ(back, ICMSequence{sequence});
      // The converter alone shows it again.
      const int drawn = codec.drawn, converted = converter.drawn;
      ASSERT_EQ(sequence.draw(green, green, frameOnlyUpdatesScreen), noErr);
      EXPECT_EQ(codec.drawn, drawn);
      EXPECT_GE(converter.drawn, converted);
      EXPECT_EQ(canvas.at(35, 15), depth == 8 ? canvas.at(22, 28) : red);
    }
    UnregisterComponent(converter.component);
    UnregisterComponent(codec.component);
  }
}
