#include <cstring>
#include <optional>
#include <string>

#include "descriptions.h"
#include "host/memory.h"
#include "imagecodec/codec_manager.h"
#include "kinemo/compressed_pixel_maps.h"
#include "kinemo/errors.h"
#include "kinemo/matrices.h"
#include "kinemo/single_images.h"
#include "movie/owned_rgn.h"
#include "painted_world.h"

namespace {

constexpr Rect bounds{0, 0, 33, 50}, page{0, 0, 80, 80};

class Image {
 public:
  Image(const PaintedWorld& world, OSType type) {
    std::int32_t size = 0;
    EXPECT_EQ(GetMaxCompressionSize(world.pixels(), nullptr, 0, 1024, type, anyCodec, &size), noErr);
    data_.resize(static_cast<std::size_t>(size));
    EXPECT_EQ(CompressImage(world.pixels(), nullptr, 1024, type, description, data_.data()), noErr);
    EXPECT_EQ(SetCompressedPixMapInfo(&record, description, data_.data(), 0, nullptr, nullptr), noErr);
  }
  const TestDescription description;
  PixMap record{};

 private:
  std::string data_;
};

// What `draw` draws, as a picture.
template <typename Draw>
class Recorded {
 public:
  explicit Recorded(Draw draw, const Rect& frame = page) {
    const PaintedWorld port({0, 0, 10, 10}, 32, false);
    picture_ = OpenPicture(&frame);
    draw();
    EXPECT_EQ(GVError(), noErr);
    ClosePicture();
    EXPECT_EQ(GVError(), noErr);
  }
  ~Recorded() { KillPicture(picture_); }
  Recorded(const Recorded&) = delete;
  Recorded& operator=(const Recorded&) = delete;
  operator PicHandle() const { return picture_; }
  std::string bytes() const {
    const auto handle = reinterpret_cast<Handle>(picture_);
    return {*handle, static_cast<std::size_t>(GetHandleSize(handle))};
  }

 private:
  PicHandle picture_;
};

int differences(const PaintedWorld& a, const PaintedWorld& b, const Rect& area = page) {
  int count = 0;
  for (int v = area.top; v < area.bottom; ++v) {
    for (int h = area.left; h < area.right; ++h) count += !(a.at(h, v) == b.at(h, v));
  }
  return count;
}

MatrixRecord turned() {
  MatrixRecord matrix = identityMatrix;
  RotateMatrix(&matrix, 90 * 0x10000, 0, 0);
  TranslateMatrix(&matrix, 60 * 0x10000, 5 * 0x10000);
  return matrix;
}

}  // namespace

TEST(PictureOpcodes, DrawAgainWhatWasDrawn) {
  MatrixRecord larger = identityMatrix;
  ScaleMatrix(&larger, 0x18000, 0x18000, 0, 0);
  const MatrixRecord matrices[] = {identityMatrix, larger, turned()};
  const struct {
    OSType type;  // 0: plain pixels
    std::int16_t depth;
    bool hasMatte, hasMask;
  } cases[] = {{0, 1},
               {0, 8},
               {0, 16},
               {0, 32},
               {0, 32, true},
               {0, 8, false, true},
               {'rle ', 1},
               {'smc ', 8},
               {'rpza', 16},
               {'rle ', 32},
               {'rle ', 32, true},
               {'rle ', 32, false, true},
               {'raw ', 32, true, true}};
  for (const auto& [type, depth, hasMatte, hasMask] : cases) {
    const PaintedWorld original(bounds, depth), matte(bounds, 8, false);
    constexpr Rect dark{3, 5, 30, 31}, shown{10, 10, 50, 40};
    PaintRect(&dark);
    const OwnedRgn mask(NewRgn());
    RectRgn(mask.get(), &shown);
    std::optional<Image> image;
    if (type) image.emplace(original, type);
    for (const MatrixRecord& matrix : matrices) {
      const auto draw = [&] {
        StdPix(image ? &image->record : *original.pixels(), &bounds, &matrix, copyMode,
               hasMask ? mask.get() : nullptr, hasMatte ? *matte.pixels() : nullptr,
               hasMatte ? &bounds : nullptr, 0);
      };
      SCOPED_TRACE(testing::Message() << "type " << type << " depth " << depth << " matte " << hasMatte
                                      << " mask " << hasMask << " matrix " << GetMatrixType(&matrix));
      const Recorded picture(draw);
      const PaintedWorld expected(page, 32, false);
      draw();
      EXPECT_EQ(GVError(), noErr);
      const PaintedWorld result(page, 32, false), blank(page, 32, false);
      SetGWorld(result, nullptr);
      DrawPicture(picture, &page);
      EXPECT_EQ(GVError(), noErr);
      EXPECT_GT(differences(expected, blank), 200);
      EXPECT_EQ(differences(expected, result), 0);
    }
  }
}
