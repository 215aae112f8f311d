// Pictures with compressed images, mattes and turned pixels in them. The input is what follows the head.
#include <cstring>

#include "host/grevel.h"
#include "host/memory.h"
#include "kinemo/kinemo.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  constexpr Rect frame{0, 0, 30, 40}, page{0, 0, 45, 40}, part{5, 5, 20, 30};
  const Picture head{0, frame};
  const OwnedHandle picture(QRMemNewHandle(static_cast<Size>(sizeof head + size)));
  if (!picture) return 0;
  std::memcpy(*picture, &head, sizeof head);
  std::memcpy(*picture + sizeof head, data, size);
  const auto played = reinterpret_cast<PicHandle>(static_cast<Handle>(picture));

  GWorldPtr world = nullptr;
  if (NewGWorld(&world, 32, &page, nullptr, nullptr, 0) != noErr) return 0;
  SetGWorld(world, nullptr);
  DrawPicture(played, &page);
  const RgnHandle mask = NewRgn();
  RectRgn(mask, &part);
  DrawTrimmedPicture(played, &page, mask, ditherEverything, nullptr);
  // What is drawn while a port records is written again.
  const PicHandle copy = OpenPicture(&page);
  DrawPicture(played, &page);
  ClosePicture();
  KillPicture(copy);
  DisposeRgn(mask);
  DisposeGWorld(world);
  return 0;
}
