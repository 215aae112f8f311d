// Reading compressed images.
#include <algorithm>
#include <cstring>

#include "host/system.h"
#include "imagecodec/codec_lookup.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/picture_opcodes/picture_data.h"
#include "imagecodec/picture_opcodes/picture_pixels.h"
#include "imagecodec/picture_opcodes/reading.h"
#include "imagecodec/picture_opcodes/streamed_data.h"
#include "kinemo/errors.h"
#include "kinemo/handles.h"
#include "kinemo/matrices.h"
#include "kinemo/transcoding.h"

namespace {

// A buffer for the data, with what a decompressor wants to find behind it.
class ImageBuffer {
 public:
  // Tries for all the data up to 50,000,000 bytes, then for 0x8000. For 60,000,000 bytes that
  // means 50,000,000 and then 32,768. When size ends up below the data's length, the caller has to
  // stream the rest.
  OSErr make(OSType codec, std::int64_t dataSize) {
    constexpr std::int64_t longestData = 50'000'000, smallBuffer = 0x8000;
    OwnedHandle mark;
    if (const Component first = FindNextCodecComponent(nullptr, codec, false, installedCodecs)) {
      GetComponentPublicResource(first, 'sent', 1, mark.out());
    }
    const Size markSize = mark ? QRMemGetHandleSize(mark) : 0;
    for (const std::int64_t wanted : {longestData, smallBuffer}) {
      size = static_cast<std::int32_t>(std::min(dataSize, wanted));
      bytes_.reset(QRMemNewHandle(size + markSize));
      if (!bytes_) continue;
      // The mark stands behind the data and is not counted in size, so that refilling the buffer
      // does not overwrite it.
      if (mark) std::memcpy(*bytes_ + size, *mark, static_cast<std::size_t>(markSize));
      return noErr;
    }
    return memFullErr;
  }
  char* data() const { return *bytes_; }

  std::int32_t size = 0;

 private:
  OwnedHandle bytes_;
};

enum class Decompressor { none, installed, toDownload };

Decompressor findDecompressor(ImageDescriptionHandle description, bool isWhole) {
  const OSType codec = (**description).codec;
  Component found = nullptr;
  ComponentDescription info;
  if (FindCodec(codec, anyCodec, nullptr, &found) == noErr && found &&
      GetComponentInfo(found, &info, nullptr) == noErr) {
    return info.flags & componentIsMissingSoftware ? Decompressor::toDownload : Decompressor::installed;
  }
  // It may become an image of another type, if all of it is there.
  ImageTranscodeSequence transcoder = nullptr;
  ImageDescriptionHandle result = nullptr;
  // The transcoding is begun only to see whether it can be, and ended at once.
  if (!isWhole || ImageTranscodeSequenceBegin(&transcoder, description, 0, &result, nullptr, 0) != noErr) {
    return Decompressor::none;
  }
  ImageTranscodeSequenceEnd(transcoder);
  if (result) QRMemDisposeHandle(reinterpret_cast<Handle>(result));
  return Decompressor::installed;
}

// A size of zero or less leaves the region NULL, and the image is drawn without a mask.
OSErr readMask(std::int32_t size, OpcodeData& data, OwnedRgn* mask) {
  if (size <= 0) return noErr;
  const OwnedHandle storage(QRMemNewHandle(0));
  if (!storage) return memFullErr;
  if (const OSErr error = data.read(storage, size)) return error;
  mask->reset(KMNewRegionFromStorage(storage));
  return *mask ? noErr : memFullErr;
}

OSErr drawImage(const CompressedImageHead& head, OpcodeData& data, const Rect& frame, const Rect& to,
                Decompressor* decompressor) {
  StoredMatte matte;
  OwnedRgn mask;
  OwnedHandle owned;
  // The parts stand in this order: matte, mask, description, data. Each read lowers data.left(),
  // so what is left after the description is the length of the compressed data.
  if (const OSErr error = matte.read(head, data)) return error;
  if (const OSErr error = readMask(head.maskSize, data, &mask)) return error;
  if (const OSErr error = data.readDescription(&owned)) return error;
  const auto description = reinterpret_cast<ImageDescriptionHandle>(static_cast<Handle>(owned));
  const std::int64_t dataSize = data.left();
  if (dataSize == 0) return memFullErr;
  // The description's own size is kept only if it is positive and fits: 5000 with 3000 bytes left
  // becomes 3000, while 2000 stays. The cast loses nothing, as CompressedOpcode admits no length
  // above INT32_MAX.
  const std::int32_t claimed = (**description).dataSize;
  if (claimed <= 0 || claimed > dataSize) (**description).dataSize = static_cast<std::int32_t>(dataSize);

  ImageBuffer buffer;
  if (const OSErr error = buffer.make((**description).codec, dataSize)) return error;
  const bool isWhole = buffer.size == dataSize;
  *decompressor = findDecompressor(description, isWhole);
  // The caller has the kind of decompressor by now, and goes by that before it looks at the error.
  if (*decompressor == Decompressor::none) return noCodec;
  if (const OSErr error = mapMask(mask.get(), frame, to)) return error;
  MatrixRecord matrix = head.matrix;
  MapMatrix(&matrix, &frame, &to);

  // Constructing the reader already fills the buffer, and a failure shows only in GVError().
  PictDataReader reader(buffer.data(), buffer.size, dataSize);
  if (const OSErr error = GVError()) return error;
  const ICMDataProcRecord loading = reader.procedure();
  const Rect from = head.sourceRect, matteRect = head.matteRect;
  DoDecompressImage(
      {description, buffer.data(), buffer.size, isWhole ? nullptr : &loading},
      {from, &matrix, head.mode, head.accuracy, mask.get(), matte.get(), matte.get() ? &matteRect : nullptr});
  // The reader took its bytes without data knowing. Without this, skip() would count them again
  // and run past the end of the opcode.
  data.setLeft(reader.left());
  return GVError();
}

// What the image has behind it for others: the legend, or its pixels.
void skipSubstitute() {
  Big<std::uint16_t> opcode;
  if (!readPicData(opcode)) return;
  if (opcode == penSizeOpcode) {
    Big<std::uint16_t> values[2];
    // The second value tells how many bytes to pass over.
    if (readPicData(values)) skipPicData(values[1]);
  } else if (opcode == bitsOpcode) {
    PicturePixels pixels;
    const OSErr error = pixels.readHead(opcode);
    if (error != noErr && error != memFullErr) return failDrawing(error);
    pixels.skipRows();
  }
}

}  // namespace

void CompressedOpcode(const Rect* frame, const Rect* to) {
  Big<std::uint32_t> length;
  CompressedImageHead head;
  if (!readPicData(length)) return;
  // The length includes the head, so a smaller one would leave a negative rest.
  if (length < sizeof head || length > INT32_MAX) return failDrawing(memFullErr);
  if (!readPicData(head)) return;
  OpcodeData data(std::int64_t{length} - std::int64_t{sizeof head}, memFullErr);
  Decompressor decompressor = Decompressor::installed;
  const OSErr error = head.version > 0 ? OSErr{noErr} : drawImage(head, data, *frame, *to, &decompressor);
  data.skip();
  // The legend says so, and a drawing error would keep it from being drawn.
  CodecThreadState* const thread = ICMGetPerThreadStorage();
  if (thread && decompressor != Decompressor::installed) thread->missingImage = noCodec;
  // The substitute is not skipped here, so the legend stays next in the picture and gets drawn.
  if (decompressor == Decompressor::none) return;
  if (decompressor == Decompressor::toDownload) {
    std::uint32_t wantsError = 0;
    // For an image whose software is missing, noHandlerFound is no surprise and is cleared so that
    // the picture goes on. Other errors are reported, and so is this one when Gestalt answers 1.
    const bool isExpected = GVError() == noHandlerFound || error == noHandlerFound;
    if (!isExpected || (Gestalt('sysa', &wantsError) == noErr && wantsError == 1)) return failDrawing(error);
    return LMSetGVErr(noErr);
  }
  failDrawing(error);
  if (error == noErr && head.version >= 0) skipSubstitute();
}
