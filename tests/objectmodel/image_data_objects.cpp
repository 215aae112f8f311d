/*
 * Builds a picture in memory, makes an image object of its bytes, and follows that object from its
 * drawing and its properties to its end. The root's count of 'imag' children shows its lifetime: 1
 * while it is held, 0 after its release. A second test creates one with no EnterMovies before it.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "host/grevel.h"
#include "host/grevel/simulatedscreen.h"
#include "host/memory.h"
#include "kinemo/kinemo.h"
#include "objectmodel/images/image_object.h"

TEST(ImageDataObjects, AreChildrenOfTheRootForAsLongAsTheyLive) {
  EnterMovies();
  constexpr Rect frame{0, 0, 10, 20};
  GWorldPtr world = nullptr;
  ASSERT_EQ(NewGWorld(&world, 32, &frame, nullptr, nullptr, 0), noErr);
  SetGWorld(world, nullptr);
  EraseRect(&frame);
  PicHandle picture = OpenPicture(&frame);
  PaintRect(&frame);
  ClosePicture();
  const Size size = GetHandleSize(reinterpret_cast<Handle>(picture));
  // The 512 zero bytes in front are the header that a picture file has before the picture itself.
  OwnedHandle file(QRMemNewHandleClear(512 + size));
  std::copy_n(reinterpret_cast<char*>(*picture), size, *Handle{file} + 512);
  KillPicture(picture);

  KMDataObject image = nullptr;
  const ImageFromData from{file, 'PICT'};
  EXPECT_EQ(KMImageObjectCreate(&image, nullptr, 'xyz ', &from), paramErr);
  ASSERT_EQ(KMImageObjectCreate(&image, nullptr, 'data', &from), noErr);
  // The image has the bytes from here on, so file must not free them. After the refused 'xyz '
  // above they were still its own.
  file.release();
  EXPECT_EQ(KMDataObjectSendMessage(image, 'cmd ', 'draw', nullptr), noErr);
  RGBColor color;
  // frame is 10 high and 20 wide, so this is its last pixel at the bottom right.
  GetPixel(*GetPortPixMap(world), 19, 9, &color);
  EXPECT_EQ(color, RGBColor{});
  // One property that nobody knows does not keep the others from being read.
  OSType type = 0, other = 0;
  std::int32_t unknown = 0;
  KMDataObjectPropertyItem items[] = {{'nrml', 'type', 'code', sizeof type, &type, noErr, 0},
                                      {'nrml', 'none', 'long', sizeof unknown, &unknown, noErr, 0},
                                      {'nrml', 'type', 'code', sizeof other, &other, noErr, 0}};
  KMDataObjectPropertyItemSet set{3, items};
  EXPECT_NE(KMDataObjectSendMessage(image, 'prop', 'get ', &set), noErr);
  EXPECT_EQ(type, OSType{'PICT'});
  EXPECT_EQ(other, OSType{'PICT'});
  EXPECT_EQ(items[1].flags, 0);
  OSType kind = 0;
  EXPECT_EQ(KMDataObjectGetProperty(image, 'nrml', 'type', &kind, sizeof type, &type, nullptr), noErr);
  EXPECT_EQ(kind, OSType{'code'});
  std::uint32_t count = 0;
  EXPECT_EQ(KMGetObjectChildCount(&count, rootObject, 'imag', 0), noErr);
  EXPECT_EQ(count, 1u);
  MRRelease(image);
  EXPECT_EQ(KMGetObjectChildCount(&count, rootObject, 'imag', 0), noErr);
  EXPECT_EQ(count, 0u);
  DisposeGWorld(world);
  ExitMovies();
}

TEST(ImageDataObjects, AreThereForTheFirstCallOfAProgram) {
  KMDataObject image = nullptr;
  EXPECT_EQ(KMDataObjectCreateInstance(&image, 'imag', nullptr, nullptr), noErr);
  MRRelease(image);
}
