// Grevel's own pictures in files.
#include "host/grevel/errors.h"
#include "host/grevel/geometry.h"
#include "picture_file.h"

namespace {

// How every picture begins.
struct PictureHead {
  PictureRecord picture;
  Big<std::uint16_t> versionOpcode, version;
};
// The head is read straight over the struct, so padding would shift the version fields: 10 bytes
// of record, then 2 and 2.
static_assert(sizeof(PictureHead) == 14);

OSErr getPictureFrame(const FilePart& file, Rect* frame) {
  constexpr std::uint16_t versionOpcode = 0x11, version = 0x2FF;
  PictureHead head;
  if (file.read(fileHeadSize, &head, sizeof head) != noErr) return pictureDamagedErr;
  *frame = {head.picture.frame.top, head.picture.frame.left, head.picture.frame.bottom,
            head.picture.frame.right};
  const bool isPicture = head.versionOpcode == versionOpcode && head.version == version;
  // frame is filled even when the answer is an error here, so it counts only after noErr.
  return isPicture && !EmptyRect(frame) ? OSErr{noErr} : OSErr{pictureDamagedErr};
}

OSErr readPicture(const FilePart& file, OwnedHandle* picture) {
  Rect frame;
  // Getting the frame first proves that at least 14 bytes follow the 512, so size cannot be
  // negative or too small for a head.
  if (const OSErr error = getPictureFrame(file, &frame)) return error;
  const std::int64_t size = file.size() - fileHeadSize;
  if (size > INT32_MAX) return memFullErr;
  picture->reset(QRMemNewHandle(static_cast<Size>(size)));
  if (!Handle{*picture}) return memFullErr;
  // Locked, since the reader gets a bare pointer into the block.
  const HandleLock lock(*picture);
  return file.read(fileHeadSize, *Handle{*picture}, size);
}

constexpr DeclaredType pictureTypes[] = {
    {'mime', "image/x-pict"}, {'mime', "image/pict"}, {'ext ', "pict,pct,pic"}, {'desc', "Picture"}};

}  // namespace

const PictureFormat pictureFiles{getPictureFrame, readPicture, nullptr, pictureTypes};
