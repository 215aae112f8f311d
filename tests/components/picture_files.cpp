#include <gtest/gtest.h>

#include "host/grevel.h"
#include "host/grevel/simulatedscreen.h"
#include "host/memory.h"
#include "kinemo/calls/graphics_exporter.h"
#include "kinemo/calls/graphics_importer.h"
#include "kinemo/kinemo.h"
#include "tests/support/host_folder.h"

namespace {

constexpr Rect bounds{0, 0, 40, 60};
constexpr RGBColor red{0xFFFF, 0, 0}, blue{0, 0, 0xFFFF}, white{0xFFFF, 0xFFFF, 0xFFFF};

class PictureFiles : public ::testing::Test {
 protected:
  PictureFiles() {
    EnterMovies();
    EXPECT_EQ(NewGWorld(&world_, 32, &bounds, nullptr, nullptr, 0), noErr);
    SetGWorld(world_, nullptr);
    EraseRect(&bounds);
    // Red on the left, blue on the right; the frame does not begin at the origin.
    constexpr Rect frame{10, 10, 30, 50}, left{10, 10, 30, 30}, right{10, 30, 30, 50};
    picture_ = OpenPicture(&frame);
    ClipRect(&frame);
    RGBForeColor(&red);
    PaintRect(&left);
    RGBForeColor(&blue);
    PaintRect(&right);
    ClosePicture();
    ClipRect(&bounds);
  }
  ~PictureFiles() override {
    KillPicture(picture_);
    DisposeGWorld(world_);
    ExitMovies();
  }

  OSErr write(Handle reference, OSType type) const {
    OwnedInstance exporter;
    OSErr error = OpenADefaultComponent('grex', 'PICT', exporter.out());
    if (error == noErr) error = static_cast<OSErr>(GraphicsExportSetInputPicture(exporter, picture_));
    if (error == noErr) {
      error = static_cast<OSErr>(GraphicsExportSetOutputDataReference(exporter, reference, type));
    }
    std::uint32_t size = 0;
    if (error == noErr) error = static_cast<OSErr>(GraphicsExportDoExport(exporter, &size));
    EXPECT_EQ(size, error == noErr ? 512u + GetHandleSize(reinterpret_cast<Handle>(picture_)) : 0u);
    return error;
  }
  RGBColor at(std::int16_t h, std::int16_t v) const {
    RGBColor color;
    GetPixel(*GetPortPixMap(world_), h, v, &color);
    return color;
  }

  GWorldPtr world_ = nullptr;
  PicHandle picture_ = nullptr;
};

}  // namespace

TEST_F(PictureFiles, AreFoundByTheirNamesAndDrawn) {
  for (const char* name : {"a.pict", "a.pct", "a.other"}) {
    const std::string path = scratchFolder() / name;
    OwnedHandle reference;
    OSType type = 0;
    ASSERT_EQ(KMNewDataReferenceFromFullPath(path.data(), static_cast<std::uint32_t>(path.size()),
                                             posixPathStyle, 0, reference.out(), &type),
              noErr);
    ASSERT_EQ(write(reference, type), noErr);
    OwnedInstance importer;
    ASSERT_EQ(GetGraphicsImporterForDataRef(reference, type, importer.out()), noErr) << name;
    Rect natural;
    EXPECT_EQ(GraphicsImportGetNaturalBounds(importer, &natural), noErr);
    EXPECT_EQ(natural, (Rect{0, 0, 20, 40}));
    EraseRect(&bounds);
    EXPECT_EQ(GraphicsImportDraw(importer), noErr);
    EXPECT_EQ(at(0, 0), red);
    EXPECT_EQ(at(39, 19), blue);
    EXPECT_EQ(at(40, 19), white);
    constexpr Rect all{0, 0, 40, 60};
    EXPECT_EQ(GraphicsImportSetBoundsRect(importer, &all), noErr);
    EXPECT_EQ(GraphicsImportDraw(importer), noErr);
    EXPECT_EQ(at(29, 39), red);
    EXPECT_EQ(at(59, 39), blue);
  }
}

TEST_F(PictureFiles, AreToldFromOthersByTheirHead) {
  const auto picture = reinterpret_cast<Handle>(picture_);
  const Size size = GetHandleSize(picture);
  const OwnedHandle file(QRMemNewHandleClear(512 + size));
  std::copy_n(*picture, size, *Handle{file} + 512);
  OwnedInstance importer;
  ASSERT_EQ(OpenADefaultComponent('grip', 'PICT', importer.out()), noErr);
  const auto isValid = [&] {
    std::uint8_t valid = 2;
    EXPECT_EQ(GraphicsImportValidate(importer, &valid), noErr);
    return valid;
  };
  EXPECT_EQ(isValid(), 0);  // no data yet
  ASSERT_EQ(GraphicsImportSetDataHandle(importer, file), noErr);
  EXPECT_EQ(isValid(), 1);
  const std::int64_t offset = 4, limit = 520;
  EXPECT_EQ(GraphicsImportSetDataReferenceOffsetAndLimit64(importer, &offset, nullptr), noErr);
  EXPECT_EQ(isValid(), 0);
  EXPECT_EQ(GraphicsImportSetDataReferenceOffsetAndLimit64(importer, nullptr, &limit), noErr);
  EXPECT_EQ(isValid(), 0);
  EXPECT_NE(GraphicsImportDraw(importer), noErr);
}
