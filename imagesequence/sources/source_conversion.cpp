// Giving codecs the data of their sources in the form that they want.
#include <utility>

#include "host/grevel/port_state.h"
#include "host/grevel/worlds.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/pixel_transfer.h"
#include "imagecodec/single_images.h"
#include "imagesequence/sequence.h"
#include "imagesequence/sources.h"
#include "kinemo/errors.h"
#include "kinemo/image_properties.h"
#include "kinemo/offscreen_worlds.h"
#include "kinemo/pixel_formats.h"
#include "movie/handles.h"

namespace {

Handle handleOf(ImageDescriptionHandle description) { return reinterpret_cast<Handle>(description); }

// The field is NULL before the handle goes, so a second call finds nothing to do.
void dispose(ImageDescriptionHandle* description) {
  if (auto* old = std::exchange(*description, nullptr)) QRMemDisposeHandle(handleOf(old));
}

// The old handle goes only after the copy has been made. So a failure leaves the field as it was,
// and both arguments may even name the same handle.
OSErr replaceByCopy(ImageDescriptionHandle* kept, ImageDescriptionHandle from) {
  Handle copy = handleOf(from);
  if (const OSErr error = QRMemHandToHand(&copy)) return error;
  dispose(kept);
  *kept = reinterpret_cast<ImageDescriptionHandle>(copy);
  return noErr;
}

// The size of the data is not compared, because stateSizeOfRows changes it in the converted
// description, and a repeated request would then seem to be a new one.
bool isSameForm(ImageDescriptionHandle a, ImageDescriptionHandle b) {
  const ImageDescription &one = **a, &other = **b;
  return one.codec == other.codec && one.width == other.width && one.height == other.height &&
         one.depth == other.depth && haveSameColors(a, b);
}

// Whether what was made for an earlier call can be used again.
bool fits(const DataSource& source, ImageDescriptionHandle wanted) {
  // The decompression is tested first: after a conversion by the client's own procedure there is a
  // converted description but no decompression.
  return source.decompression && source.copy &&
         EqualHandles_priv(handleOf(source.copy), handleOf(source.clientDescription)) &&
         isSameForm(source.converted, wanted);
}

// Makes the world that the client's images are drawn into. For 'raw ' it tries special memory
// first and then ordinary memory; for other codes it takes the code as a pixel format first.
OSErr makeWorld(DataSource* source, ImageDescriptionHandle wanted) {
  OSErr error;
  if ((*wanted)->codec == 'raw ') {
    constexpr std::uint32_t inSpecialMemory = 4;
    error = NewImageGWorld(&source->world, wanted, inSpecialMemory);
    if (error != noErr) error = NewImageGWorld(&source->world, wanted, 0);
  } else {
    const Rect bounds = boundsOf(**wanted);
    constexpr std::uint32_t inFormatOnly = 0x1000;
    error = KMNewGWorld(&source->world, (*wanted)->codec, &bounds, nullptr, nullptr, inFormatOnly);
    // A compressed form: the pixels on the way there have its colours.
    if (error != noErr) error = NewImageGWorld(&source->world, wanted, 0);
  }
  // The pixels stay locked as long as the world exists, since their address is handed to the codec
  // as the source's data.
  if (error == noErr) LockPixels(GetPortPixMap(source->world));
  return error;
}

// Decides whether the codec can read the world itself or needs a compression after it. 'raw ' with
// a depth of 32 is read directly, with 24 it is compressed; any other code must be the very pixel
// format of the world.
bool isPixels(const DataSource& source) {
  const ImageDescription& wanted = **source.converted;
  // No world has pixels of 3 bytes.
  if (wanted.codec == 'raw ') return wanted.depth != 24;
  return (**GetPortPixMap(source.world)).pixelFormat.to<OSType>() == wanted.codec;
}

// The rows of a world may be longer than those of other images in its format.
OSErr stateSizeOfRows(const DataSource& source) {
  const PixMapHandle pixels = GetPortPixMap(source.world);
  // With 50 rows of 100 pixels at 4 bytes, 400 bytes a row would do; if the world has 416, the
  // size stated is 416 * 50 = 20800, and the codec is told 416 as the row length.
  std::int32_t rowBytes = KMGetPixMapHandleRowBytes(pixels);
  (*source.converted)->dataSize = rowBytes * (*source.converted)->height;
  ICMPixelFormatInfo info{sizeof info};
  const OSErr error = ICMGetPixelFormatInfo(formatOf(**pixels), &info);
  if (error == noErr && (info.flags & pixelFormatPlanes) > 1) rowBytes = 0;  // each plane has its own
  return ICMImageDescriptionSetProperty(source.converted, 'idsc', 'rowb', sizeof rowBytes, &rowBytes);
}

// The converted description comes first because isPixels and stateSizeOfRows read it. An error can
// leave some of the parts made, so callers have to empty the fields then.
OSErr build(DataSource* source, ImageDescriptionHandle wanted) {
  OSErr error = replaceByCopy(&source->converted, wanted);
  if (error == noErr) error = replaceByCopy(&source->copy, source->clientDescription);
  if (error == noErr) error = makeWorld(source, wanted);
  if (error == noErr && isPixels(*source)) error = stateSizeOfRows(*source);
  if (error != noErr) return error;
  const Rect from = boundsOf(**source->clientDescription), to = boundsOf(**wanted);
  MatrixRecord matrix;
  // Scales the client's images to the wanted size: from 320 by 240 to 640 by 480 both directions
  // are doubled.
  RectMatrix(&matrix, &from, &to);
  return DecompressSequenceBegin(&source->decompression, source->clientDescription, source->world, nullptr,
                                 nullptr, &matrix, copyMode, nullptr, 0, source->sequence->accuracy,
                                 anyCodec);
}

// The client's images have another form now, and the codec still wants the same.
OSErr rebuild(DataSource* source) {
  // The wanted form is known only from the converted description, which
  // emptySourceConversionFields disposes of, so a copy has to outlast that. build makes copies of
  // its own, and this one goes on return.
  Handle copy = handleOf(source->converted);
  if (const OSErr error = QRMemHandToHand(&copy)) return error;
  const OwnedHandle wanted(copy);
  emptySourceConversionFields(source);
  const OSErr error = build(source, reinterpret_cast<ImageDescriptionHandle>(copy));
  if (error != noErr) emptySourceConversionFields(source);
  return error;
}

// Sets up the second step, from the world to the compressed form. It is done at the first
// translation that needs it and then kept until the conversion is emptied.
OSErr beginCompressing(DataSource* source) {
  if (source->compression) return noErr;
  const ImageDescription& wanted = **source->converted;
  const PixMapHandle pixels = GetPortPixMap(source->world);
  const Rect bounds = boundsOf(wanted);
  constexpr std::uint32_t usualQuality = 0x200;
  std::int32_t size = 0;
  // The buffer is made for the largest result that the compressor may give, so the same one serves
  // for every frame.
  OSErr error =
      GetMaxCompressionSize(pixels, &bounds, wanted.depth, usualQuality, wanted.codec, anyCodec, &size);
  if (error != noErr) return error;
  // Left from an attempt that failed.
  if (source->buffer) QRMemDisposePtr(source->buffer);
  dispose(&source->compressedDescription);
  source->buffer = QRMemNewPtr(size);
  source->compressedDescription =
      reinterpret_cast<ImageDescriptionHandle>(QRMemNewHandleClear(sizeof(ImageDescription)));
  if (!source->buffer || !source->compressedDescription) return memFullErr;
  const SavedWorld before;
  SetGWorld(source->world, nullptr);
  // With no temporal quality and a key frame rate of 1 each frame is a key frame, so the codec can
  // read it without those before. Quality follows the accuracy of the sequence that owns the
  // source.
  return CompressSequenceBegin(&source->compression, pixels, nullptr, &bounds, nullptr, wanted.depth,
                               wanted.codec, anyCodec, source->sequence->accuracy, 0, 1, nullptr, 0,
                               source->compressedDescription);
}

}  // namespace

// Both sequences end before the world and the buffer go, because they draw into the one and read
// from it. Afterwards the record shows the client's data again, so that no codec is pointed to
// memory that has gone. Calling it with nothing made is harmless, and the copy of the client's
// description stays.
void emptySourceConversionFields(DataSource* source) {
  if (source->decompression) CDSequenceEnd(std::exchange(source->decompression, nullptr));
  if (source->compression) CDSequenceEnd(std::exchange(source->compression, nullptr));
  if (source->world) DisposeGWorld(std::exchange(source->world, nullptr));
  if (source->buffer) QRMemDisposePtr(std::exchange(source->buffer, nullptr));
  dispose(&source->converted);
  dispose(&source->compressedDescription);
  source->description = source->clientDescription;
  source->data = source->clientData;
  source->dataSize = source->clientDataSize;
}

// Draws the client's data into the world and, if the codec cannot read those pixels, compresses
// them into the buffer. Without data or a conversion it succeeds and changes nothing but the mark.
OSErr CDSequenceTranslateSource(DataSource* source) {
  source->needsTranslation = false;
  if (!source->clientData || !source->decompression) return noErr;
  // The form is compared with itself here, so what this really asks is whether the client's
  // description has changed since the conversion was built.
  OSErr error = fits(*source, source->converted) ? OSErr{noErr} : rebuild(source);
  if (error != noErr) return error;
  error = DecompressSequenceFrameS(source->decompression, source->clientData, source->clientDataSize, 0,
                                   nullptr, nullptr);
  if (error != noErr) return error;
  // Fetched only now, because rebuild may have replaced the world.
  const PixMapHandle pixels = GetPortPixMap(source->world);
  if (isPixels(*source)) {
    source->description = source->converted;
    source->data = GetPixBaseAddr(pixels);
    source->dataSize = KMGetPixMapHandleRowBytes(pixels) * (*source->converted)->height;
    return noErr;
  }
  error = beginCompressing(source);
  if (error == noErr) {
    error = CompressSequenceFrame(source->compression, pixels, nullptr, 0, source->buffer,
                                  &source->compressedSize, nullptr, nullptr);
  }
  if (error != noErr) return error;
  // Description, data and size change together, and only once the frame has been compressed.
  source->description = source->compressedDescription;
  source->data = source->buffer;
  source->dataSize = source->compressedSize;
  return noErr;
}

// Asks the client's own procedure first, and converts by way of a world if there is none or it
// fails. The record then describes the result, which the codec also gets through newData and
// newSize.
ComponentResult ICMConvertDataFormat(Word reference, Word flags, Word wantedFormat, Word format, Word data,
                                     Word size, Word newData, Word newSize) {
  auto* source = static_cast<DataSource*>(reference.to<ImageSequenceDataSource*>());
  const auto wanted = wantedFormat.to<ImageDescriptionHandle>();
  if (!source || !wanted || !isValid(source->sequence)) return paramErr;
  if (format == Word()) format = source->clientDescription;
  // Data and size are replaced as a pair, so a size given without data is ignored.
  if (data == Word()) data = source->clientData, size = source->clientDataSize;
  if (newData == Word()) newData = &source->data;
  if (newSize == Word()) newSize = &source->dataSize;
  if (source->clientConvert && source->clientConvert(source->clientRefCon, flags, wantedFormat, format, data,
                                                     size, newData, newSize) == noErr) {
    // Read before the fields are emptied: newData and newSize may point into the record, where
    // emptying puts the client's data back.
    const void* converted = *newData.to<const void**>();
    const std::int32_t convertedSize = *newSize.to<std::int32_t*>();
    emptySourceConversionFields(source);
    if (const OSErr error = replaceByCopy(&source->converted, wanted)) return error;
    source->description = source->converted;
    source->data = converted;
    source->dataSize = convertedSize;
    return noErr;
  }
  if (!source->clientDescription) return paramErr;
  OSErr error = noErr;
  // A codec that asks again for the same form keeps the world and the sequences made before.
  if (!fits(*source, wanted)) {
    emptySourceConversionFields(source);
    error = build(source, wanted);
  }
  if (error == noErr) {
    if (source->clientData) {
      error = CDSequenceTranslateSource(source);
    } else {
      // Without data the codec still learns the form. The conversion stands ready, and data set
      // later go through it.
      source->description = source->converted;
      source->data = nullptr;
      source->dataSize = 0;
    }
  }
  // After a failure the codec sees the client's data in their own form, and nothing half built is
  // left to be taken for a fit.
  if (error != noErr) {
    emptySourceConversionFields(source);
    return error;
  }
  *newData.to<const void**>() = source->data;
  *newSize.to<std::int32_t*>() = source->dataSize;
  return noErr;
}
