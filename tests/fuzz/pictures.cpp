// Pictures with compressed images, mattes and turned pixels in them. The input is what follows the head.
#include <cstring>

#include "host/grevel.h"
#include "host/memory.h"
#include "imagecodec/picture_opcodes/format.h"
#include "kinemo/kinemo.h"

namespace {

template <typename T>
const T* recordAt(const std::uint8_t* data, std::size_t size, std::size_t place) {
  return place + sizeof(T) <= size ? reinterpret_cast<const T*>(data + place) : nullptr;
}

// Images that are very large, or are enlarged very much, take more memory than a test has. A few bytes are
// enough to ask for it.
bool takesMuchMemory(const std::uint8_t* data, std::size_t size) {
  constexpr int longestSide = 1000;
  const auto isLarge = [](int width, int height) {
    return width < 0 || height < 0 || width > longestSide || height > longestSide;
  };
  for (std::size_t i = 0; i < size; i += 2) {
    const auto* image = recordAt<ImageDescription>(data, size, i);
    const OSType codec = image ? +image->codec : 0;
    const bool isImage = codec == 'rle ' || codec == 'rpza' || codec == 'smc ' || codec == 'raw ';
    if (isImage && isLarge(image->width, image->height)) return true;

    const auto* opcode = recordAt<Big<std::uint16_t>>(data, size, i);
    const auto* head = recordAt<MatteHead>(data, size, i + 6);
    if (!head || *opcode < compressedImageOpcode || *opcode > olderCompressedImageOpcode) continue;
    const MatrixRecord matrix = head->matrix;
    Rect place{0, 0, 20, 20};
    TransformRect(&matrix, &place, nullptr);
    if (isLarge(place.right - place.left, place.bottom - place.top)) return true;
    // A matte gets its pixels before anybody looks for its codec.
    const std::size_t headSize = *opcode == matteOpcode ? sizeof(MatteHead) : sizeof(CompressedImageHead);
    const auto* matte = recordAt<ImageDescription>(data, size, i + 6 + headSize);
    if (head->matteSize > 0 && matte && isLarge(matte->width, matte->height)) return true;
  }
  return false;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  constexpr Rect frame{0, 0, 30, 40}, page{0, 0, 45, 40}, part{5, 5, 20, 30};
  if (takesMuchMemory(data, size)) return -1;
  const PictureRecord head{0, frame};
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
