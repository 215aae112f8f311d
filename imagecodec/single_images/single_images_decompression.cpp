// Decompressing single images.
#include "host/grevel/port_state.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/single_images.h"
#include "imagesequence/device_loop.h"
#include "imagesequence/sequence.h"
#include "kinemo/errors.h"
#include "kinemo/sequence_parameters.h"

namespace {

// Decompresses one image as a sequence that is begun, run once through the device loop and ended.
// The settings that the beginning doesn't take are put into the sequence in between, among them
// the colour found here. That colour is the background for transparent mode, dithered or not, and
// the port's operation colour for all others.
RGBColor colorOfMode(CGrafPtr port, std::int16_t mode) {
  RGBColor color;
  if ((mode & ~ditherMode) == transparentMode) {
    GetBackColor(&color);
  } else {
    GetPortOpColor(port, &color);
  }
  return color;
}

}  // namespace

OSErr PrivateDecompressImage(const CompressedImage& image, const ImageDrawing& drawing) {
  InitCodecManager();
  if (!isImageDescription(image.description)) return paramErr;
  const SavedWorld before;
  const std::int32_t size = image.bufferSize ? image.bufferSize : +(*image.description)->dataSize;
  ICMSequence sequence;
  const OSErr error = beginSingleDecompression(
      &sequence, {image.description, image.data, size, nullptr, nullptr, drawing.source, drawing.matrix,
                  drawing.mode, drawing.mask, 0, drawing.accuracy, drawing.codec});
  if (error != noErr) return error;
  // Has to wait for the beginning, which determines the sequence's port.
  sequence->opColor = colorOfMode(sequence->port, drawing.mode);
  SetDSequenceMatte(sequence, drawing.matte, drawing.matteRect);
  SetDSequenceDataProc(sequence, image.dataProc, size);
  SetSequenceProgressProc(sequence, drawing.progress);
  sequence->settings |= hasNoOverlay;  // it would go with the sequence
  sequence->bits = drawing.bits;
  // With a bits procedure the pixels don't go to the port, so neither its clipping nor its visible
  // region may cut them.
  const std::uint32_t flags = drawsOnAllDevices | matchesPortColors | isOnePass |
                              (drawing.bits ? 0 : std::uint32_t{clipsToPortClip | clipsToVisible});
  const OSErr result = ICMDeviceLoop(nullptr, decompressImage, sequence, drawing.mask,
                                     sequence->destinationRect, sequence->destination, image.data, flags);
  CDSequenceEnd(sequence);
  return result == emptyImage ? OSErr{noErr} : result;
}
