// Pictures of which only a part is drawn. Codecs cut their images first, where they can.
#include "host/grevel/owned_rgn.h"
#include "kinemo/kinemo.h"
#include "recorded_picture.h"

// Draws the picture once whole under a clip region and once through DrawTrimmedPicture with the
// same region as its mask.
TEST(TrimmedPictures, HaveTheirPixelsWhereTheWholePictureHasThem) {
  constexpr Rect all{0, 0, 37, 53}, page{0, 0, 120, 160};
  const PaintedWorld painted(all);
  const Image image(painted, 'raw ');
  const Recorded picture(
      [&] { StdPix(&image.record, &all, &identityMatrix, copyMode, nullptr, nullptr, nullptr, 0); }, all);
  const struct {
    // Both are in coordinates of the page: to is where the 37 by 53 picture is stretched, seen is
    // the part that shows. The first case keeps the size, the second doubles it and the last
    // shrinks it to 21 by 31.
    Rect to, seen;
  } cases[] = {{{3, 5, 40, 58}, {12, 13, 29, 38}},     {{0, 0, 74, 106}, {20, 31, 45, 64}},
               {{21, 3, 105, 59}, {63, 37, 89, 41}},   {{13, 30, 120, 145}, {96, 65, 120, 98}},
               {{16, 24, 68, 133}, {11, 93, 34, 115}}, {{10, 10, 31, 41}, {12, 17, 19, 26}}};
  for (const auto& [to, seen] : cases) {
    const OwnedRgn mask(NewRgn());
    RectRgn(mask.get(), &seen);
    const PaintedWorld whole(page, 32, false);
    SetClip(mask.get());
    DrawPicture(picture, &to);
    const PaintedWorld trimmed(page, 32, false);
    EXPECT_EQ(DrawTrimmedPicture(picture, &to, mask.get(), ditherAsRecorded, nullptr), noErr);
    // The whole page is compared, so a pixel drawn outside of the mask counts too.
    EXPECT_EQ(differences(whole, trimmed, page), 0) << "seen from " << seen.top;
  }
}
