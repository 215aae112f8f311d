/*
 * Writes onto pixel buffers what their pictures are: colours, clean aperture, pixel aspect and
 * fields. describeDecoded derives all this from the frame's image and the size of the buffer. For
 * a buffer that receives a converted picture, describeAsWanted goes first and describeConverted
 * follows the transfer, as the latter leaves alone an aperture or pixel aspect that it finds
 * there. Both paths share the small helpers, which scale the image's values to the buffer at hand.
 */
#include "imagesession/decompression/attachments.h"

#include "imagecodec/attachments.h"
#include "imagesession/buffer_attachments.h"
#include "imagesession/buffer_attributes.h"
#include "imagesession/numbers.h"
#include "kinemo/decompression_sessions.h"

const MRStringRef kICMScalingModeKey = MRLiteral("ICMScalingMode");

namespace {

constexpr PixelAspectRatio square{1, 1};

// Takes over the caller's reference to the value and gives it up on return. A null value, as from
// a creation that failed, attaches nothing.
void attach(VIPixelBufferRef buffer, MRStringRef key, MRTypeRef value) {
  const Owned<MRTypeRef> owned(value);
  if (owned) VIBufferSetAttachment(buffer, key, owned, kVIAttachmentModeShouldPropagate);
}
bool has(VIPixelBufferRef buffer, MRStringRef key) { return VIBufferGetAttachment(buffer, key, nullptr); }

// In the pixels of this buffer.
void attachAperture(VIPixelBufferRef buffer, const SessionFrame& frame) {
  const PictureShape& shape = frame.shape;
  // The aperture is given in pixels of the image, so the ratios tell how far the buffer departs
  // from it: 720 columns decoded into 360 give 0.5.
  if (frame.apertureMode != 'clea' || !shape.hasAperture) return;
  attach(buffer, kVIImageBufferCleanApertureKey,
         icmCreateCleanApertureDictionaryFromStruct(
             shape.aperture, static_cast<double>(VIPixelBufferGetWidth(buffer)) / shape.width,
             static_cast<double>(VIPixelBufferGetHeight(buffer)) / shape.height));
}

// Of pixels that were as the image says before so many columns and rows of them became other ones.
struct Stretch {
  std::int64_t columns, rows, newColumns, newRows;
};
void attachPixelAspect(VIPixelBufferRef buffer, const SessionFrame& frame, const Stretch& stretch) {
  const PictureShape& shape = frame.shape;
  // These are the factors by which a pixel grew in each direction, brought to whole numbers. From
  // 720x480 to 640x480, across is 345600 and down is 307200, so a new pixel is 9/8 as wide as an
  // old one.
  const std::int64_t across = stretch.columns * stretch.newRows, down = stretch.rows * stretch.newColumns;
  const bool counts = frame.apertureMode == 'clea' || frame.apertureMode == 'prod';
  // An image that states no aspect gets none while both directions shrink alike, as from 720x480
  // to 360x240, where both products are 172800.
  if (!counts || (!shape.hasPixelAspect && across == down)) return;
  attach(buffer, kVIImageBufferPixelAspectRatioKey,
         icmCreatePixelAspectRatioDictionaryFromStruct(shape.hasPixelAspect ? shape.pixelAspect : square,
                                                       across, down));
}

void attachFields(VIPixelBufferRef buffer, const SessionFrame& frame) {
  const PictureShape& shape = frame.shape;
  // An image of 480 rows gives field information to a buffer of 241 rows, but not to one of 240.
  if (!shape.hasFields || VIPixelBufferGetHeight(buffer) <= shape.height / 2) return;
  MRNumberRef count = nullptr;
  MRStringRef detail = nullptr;
  const FieldInformation one{1, 0};
  // Both results are owned here and go to attach, which releases them.
  icmCreateFieldCountNumberAndDetailStringFromStruct(frame.hasOneField ? one : shape.fields, &count, &detail);
  attach(buffer, kVIImageBufferFieldCountKey, count);
  attach(buffer, kVIImageBufferFieldDetailKey, detail);
}

// Without the colour space when the decompressor knows better.
void attachColors(VIPixelBufferRef buffer, const SessionFrame& frame) {
  MRDictionaryRef colors = frame.attachments;
  if (!colors) return;
  Owned<MRMutableDictionaryRef> others;
  // The copy leaves the caller's dictionary unchanged. If it cannot be made, the full set is
  // attached, colour space included.
  if (frame.hasOwnColors && has(buffer, kVIImageBufferPVColorSpaceKey)) {
    others.reset(MRDictionaryCreateMutableCopy(nullptr, colors));
    if (others) MRDictionaryRemoveValue(others, kVIImageBufferPVColorSpaceKey);
  }
  VIBufferSetAttachments(buffer, others ? others.get() : colors, kVIAttachmentModeShouldPropagate);
}

}  // namespace

OSType scalingModeIn(MRDictionaryRef wishes) {
  const OSType named =
      icmStringToScalingMode(wishes ? asString(MRDictionaryGetValue(wishes, kICMScalingModeKey)) : nullptr);
  return named ? named : OSType{'deco'};
}

void describeDecoded(VIPixelBufferRef buffer, const SessionFrame& frame) {
  attachColors(buffer, frame);
  attachAperture(buffer, frame);
  attachPixelAspect(
      buffer, frame,
      {frame.shape.width, frame.shape.height, VIPixelBufferGetWidth(buffer), VIPixelBufferGetHeight(buffer)});
  attachFields(buffer, frame);
}

// Without wishes the buffer stays as it is, and a key that the client did not name is skipped.
void describeAsWanted(VIPixelBufferRef buffer, MRDictionaryRef wishes) {
  for (const MRStringRef key :
       {kVIImageBufferPreferredCleanApertureKey, kVIImageBufferCleanApertureKey,
        kVIImageBufferPixelAspectRatioKey, kVIImageBufferFieldCountKey, kVIImageBufferFieldDetailKey,
        kVIImageBufferGammaLevelKey, kVIImageBufferYCbCrMatrixKey}) {
    const MRTypeRef value = wishes ? MRDictionaryGetValue(wishes, key) : nullptr;
    if (value) VIBufferSetAttachment(buffer, key, value, kVIAttachmentModeShouldPropagate);
  }
}

void describeConverted(VIPixelBufferRef decoded, VIPixelBufferRef converted, const SessionFrame& frame,
                       OSType scalingMode, MRDictionaryRef wishes) {
  // In half of the rows there is only one of two fields, or a mixture.
  const bool hasLostFields = VIPixelBufferGetHeight(converted) <= frame.shape.height / 2;
  for (const MRStringRef key : {kVIImageBufferFieldCountKey, kVIImageBufferFieldDetailKey}) {
    const bool isWanted = wishes && MRDictionaryGetValue(wishes, key);
    // Field values that the client asked for stay even in a buffer of half the height.
    if (hasLostFields && !isWanted) VIBufferRemoveAttachment(converted, key);
  }
  // In this mode the whole buffers are compared, edges included; otherwise only their clean
  // rectangles are.
  const bool isWhole = scalingMode == 'sp2p';
  if (isWhole && !has(converted, kVIImageBufferCleanApertureKey)) attachAperture(converted, frame);
  // Pictures with bars, or without their edges, have the pixels that the client asked for, or square ones.
  const bool isFitted = scalingMode == 'lett' || scalingMode == 'trim';
  if (isFitted || has(converted, kVIImageBufferPixelAspectRatioKey)) return;
  const CleanRect from = icmGetPixelBufferCleanRect(decoded, 0),
                  to = icmGetPixelBufferCleanRect(converted, 0);
  // The decompressor may have stretched the image before.
  const PictureShape& shape = frame.shape;
  const std::int64_t columns = isWhole ? from.bufferWidth : from.width,
                     rows = isWhole ? from.bufferHeight : from.height;
  // Decoded pixels are first measured in image pixels, then against the new buffer. An image of
  // 720x480 decoded into 360x480 and transferred whole to 360x240 gives columns to rows as 3 to 2;
  // 240 new rows to 360 new columns bring that back to 1 to 1, so no aspect is attached unless the
  // image has its own.
  attachPixelAspect(converted, frame,
                    {columns * shape.width * from.bufferHeight, rows * shape.height * from.bufferWidth,
                     isWhole ? to.bufferWidth : to.width, isWhole ? to.bufferHeight : to.height});
}
