// Vistrel's pixel buffers: images in memory, what is attached to them, and pools that make many of a kind.
//
// Buffers, pools and format descriptions are core objects, which MRRelease gives back; any thread may use a buffer's
// attachments. A pixel format is a number up to 40, which is the depth of colours or greys, or a four-character code.
#pragma once

#include "host/big.h"
#include "host/errors.h"
#include "host/mirel/object.h"
#include "host/plavo.h"

using VIPixelBufferRef = struct VIPixelBuffer*;
using VIPixelBufferPoolRef = struct VIPixelBufferPool*;

// --- Attributes: which buffers somebody wants. What a dictionary does not name may be anything.

extern const MRStringRef kVIPixelBufferPixelFormatTypeKey;  // a number, or an array of them, the best first
extern const MRStringRef kVIPixelBufferWidthKey, kVIPixelBufferHeightKey;  // numbers
// Columns and rows that lie in memory around the image. Numbers.
extern const MRStringRef kVIPixelBufferExtendedPixelsLeftKey, kVIPixelBufferExtendedPixelsTopKey,
    kVIPixelBufferExtendedPixelsRightKey, kVIPixelBufferExtendedPixelsBottomKey;
// A number: each row begins at a multiple of so many bytes.
extern const MRStringRef kVIPixelBufferBytesPerRowAlignmentKey;
// In place of a format: the description of one that nobody needs to have registered.
extern const MRStringRef kVIPixelBufferPixelFormatDescriptionKey;

// One dictionary that meets all in the array, in which NULL is not allowed: formats that all of them take, in
// the order of the first; of all other values the first one, and the largest margins and alignment. paramErr
// when sizes differ or no format is left.
OSErr VIPixelBufferCreateResolvedAttributesDictionary(MRAllocatorRef allocator, MRArrayRef attributes,
                                                      MRDictionaryRef* resolved);
// NULL attributes are met by every buffer.
bool VIPixelBufferIsCompatibleWithAttributes(VIPixelBufferRef buffer, MRDictionaryRef attributes);

// --- Buffers

// The base address, as it was given, and the reference constant.
using VIPixelBufferReleaseBytesCallback = void (*)(void* data, const void* base);

// The attributes may be NULL; format and size in them do not count. paramErr: a size below 1 or an unknown
// format; memFullErr. The result is NULL then.
OSErr VIPixelBufferCreate(MRAllocatorRef allocator, std::int32_t width, std::int32_t height, OSType format,
                          MRDictionaryRef attributes, VIPixelBufferRef* buffer);
// Over memory of the caller's, which the procedure (or NULL) gives back when the buffer goes; if this fails
// it is not called. The planes of a planar format lie behind one VIPlaneRecord each, which say how long their
// rows are: 0 will do for `bytesPerRow` then.
OSErr VIPixelBufferCreateWithBytes(MRAllocatorRef allocator, std::int32_t width, std::int32_t height,
                                   OSType format, void* base, std::size_t bytesPerRow,
                                   VIPixelBufferReleaseBytesCallback release, void* data,
                                   MRDictionaryRef attributes, VIPixelBufferRef* buffer);
// Where a plane lies, counted from the first of these records.
struct VIPlaneRecord {
  Big<std::int32_t> offset, bytesPerRow;
};

MRTypeID VIPixelBufferGetTypeID();

std::int32_t VIPixelBufferGetWidth(VIPixelBufferRef buffer);
std::int32_t VIPixelBufferGetHeight(VIPixelBufferRef buffer);
OSType VIPixelBufferGetPixelFormatType(VIPixelBufferRef buffer);

// Each lock of the pixels needs its unlock; the flags are 0. paramErr for NULL.
OSErr VIPixelBufferLockBaseAddress(VIPixelBufferRef buffer, std::uint64_t flags);
OSErr VIPixelBufferUnlockBaseAddress(VIPixelBufferRef buffer, std::uint64_t flags);
// The first pixel; of a planar buffer the first VIPlaneRecord. An offscreen world fits over both.
void* VIPixelBufferGetBaseAddress(VIPixelBufferRef buffer);
std::size_t VIPixelBufferGetBytesPerRow(VIPixelBufferRef buffer);

// A buffer of packed pixels has no planes. Answers for a plane that is not there are 0.
bool VIPixelBufferIsPlanar(VIPixelBufferRef buffer);
std::size_t VIPixelBufferGetPlaneCount(VIPixelBufferRef buffer);
std::int32_t VIPixelBufferGetWidthOfPlane(VIPixelBufferRef buffer, std::size_t plane);
std::int32_t VIPixelBufferGetHeightOfPlane(VIPixelBufferRef buffer, std::size_t plane);
void* VIPixelBufferGetBaseAddressOfPlane(VIPixelBufferRef buffer, std::size_t plane);
std::size_t VIPixelBufferGetBytesPerRowOfPlane(VIPixelBufferRef buffer, std::size_t plane);

// --- Pools make buffers of one kind, and use the memory of those again that are gone.

// The attributes need a width, a height and a format or its description; of several formats the first one
// that Vistrel knows counts. Attributes of the pool itself may be NULL; there are none.
OSErr VIPixelBufferPoolCreate(MRAllocatorRef allocator, MRDictionaryRef poolAttributes,
                              MRDictionaryRef bufferAttributes, VIPixelBufferPoolRef* pool);
OSErr VIPixelBufferPoolCreatePixelBuffer(MRAllocatorRef allocator, VIPixelBufferPoolRef pool,
                                         VIPixelBufferRef* buffer);
void VIPixelBufferPoolRelease(VIPixelBufferPoolRef pool);  // buffers outlive their pool

// Buffers for the graphics processor are pixel buffers of format 32 here, in plain memory.
using VIOpenGLBufferPoolRef = VIPixelBufferPoolRef;
extern const MRStringRef kVIOpenGLBufferWidth, kVIOpenGLBufferHeight, kVIOpenGLBufferTarget,
    kVIOpenGLBufferInternalFormat;  // numbers
OSErr VIOpenGLBufferPoolCreate(MRAllocatorRef allocator, MRDictionaryRef poolAttributes,
                               MRDictionaryRef bufferAttributes, VIOpenGLBufferPoolRef* pool);
OSErr VIOpenGLBufferPoolCreateOpenGLBuffer(MRAllocatorRef allocator, VIOpenGLBufferPoolRef pool,
                                           VIPixelBufferRef* buffer);
// Those that its pool was made with; NULL for other buffers.
MRDictionaryRef VIOpenGLBufferGetAttributes(VIPixelBufferRef buffer);

// --- Attachments: values under keys that travel with a buffer.

// Whether an attachment goes along when an image is copied into another buffer.
enum VIAttachmentMode : std::uint32_t {
  kVIAttachmentModeShouldNotPropagate,
  kVIAttachmentModeShouldPropagate
};

// What the two Get calls answer stays the buffer's: NULL when there is none. The mode may be NULL.
MRTypeRef VIBufferGetAttachment(VIPixelBufferRef buffer, MRStringRef key, VIAttachmentMode* mode);
// A snapshot, valid until the buffer's attachments of this mode change.
MRDictionaryRef VIBufferGetAttachments(VIPixelBufferRef buffer, VIAttachmentMode mode);
// Replaces an old one under this key, of either mode.
void VIBufferSetAttachment(VIPixelBufferRef buffer, MRStringRef key, MRTypeRef value, VIAttachmentMode mode);
void VIBufferSetAttachments(VIPixelBufferRef buffer, MRDictionaryRef attachments, VIAttachmentMode mode);
void VIBufferRemoveAttachment(VIPixelBufferRef buffer, MRStringRef key);

// The attached colour space, or NULL.
PVColorSpaceRef VIImageBufferGetColorSpace(VIPixelBufferRef buffer);

// Dictionaries of numbers, in pixels around the centre. The preferred one is a wish for who fills the buffer.
extern const MRStringRef kVIImageBufferCleanApertureKey, kVIImageBufferPreferredCleanApertureKey;
extern const MRStringRef kVIImageBufferCleanApertureWidthKey, kVIImageBufferCleanApertureHeightKey,
    kVIImageBufferCleanApertureHorizontalOffsetKey, kVIImageBufferCleanApertureVerticalOffsetKey;

// A dictionary of two numbers.
extern const MRStringRef kVIImageBufferPixelAspectRatioKey;
extern const MRStringRef kVIImageBufferPixelAspectRatioHorizontalSpacingKey,
    kVIImageBufferPixelAspectRatioVerticalSpacingKey;

// A number, 1 or 2, and which line of a picture with two fields comes first.
extern const MRStringRef kVIImageBufferFieldCountKey, kVIImageBufferFieldDetailKey;
extern const MRStringRef kVIImageBufferFieldDetailTemporalTopFirst,
    kVIImageBufferFieldDetailTemporalBottomFirst, kVIImageBufferFieldDetailSpatialFirstLineEarly,
    kVIImageBufferFieldDetailSpatialFirstLineLate;

// Colours: a number, a PVColorSpaceRef, and texts.
extern const MRStringRef kVIImageBufferGammaLevelKey, kVIImageBufferPVColorSpaceKey;
extern const MRStringRef kVIImageBufferYCbCrMatrixKey;
extern const MRStringRef kVIImageBufferYCbCrMatrix_ITU_R_709_2, kVIImageBufferYCbCrMatrix_ITU_R_601_4,
    kVIImageBufferYCbCrMatrix_SMPTE_240M_1995;
extern const MRStringRef kVIImageBufferTransferFunctionKey;
extern const MRStringRef kVIImageBufferTransferFunction_ITU_R_709_2, kVIImageBufferTransferFunction_UseGamma,
    kVIImageBufferTransferFunction_SMPTE_240M_1995;
extern const MRStringRef kVIImageBufferColorPrimariesKey;
extern const MRStringRef kVIImageBufferColorPrimaries_ITU_R_709_2, kVIImageBufferColorPrimaries_EBU_3213,
    kVIImageBufferColorPrimaries_SMPTE_C;

// Where the colour samples lie between the pixels, and how many there are.
extern const MRStringRef kVIImageBufferChromaLocationTopFieldKey, kVIImageBufferChromaLocationBottomFieldKey;
extern const MRStringRef kVIImageBufferChromaLocation_Left, kVIImageBufferChromaLocation_Center,
    kVIImageBufferChromaLocation_TopLeft, kVIImageBufferChromaLocation_Top,
    kVIImageBufferChromaLocation_BottomLeft, kVIImageBufferChromaLocation_Bottom,
    kVIImageBufferChromaLocation_DV420;
extern const MRStringRef kVIImageBufferChromaSubsamplingKey, kVIImageBufferChromaSubsampling_420,
    kVIImageBufferChromaSubsampling_422, kVIImageBufferChromaSubsampling_411;

extern const MRStringRef kVIBufferMovieTimeKey;  // when a frame is due

// --- Pixel formats as dictionaries. A block is the least number of pixels that fill whole bits.

extern const MRStringRef kVIPixelFormatPixelFormat;                            // number: the format itself
extern const MRStringRef kVIPixelFormatBlockWidth, kVIPixelFormatBlockHeight;  // numbers; 1 when absent
extern const MRStringRef kVIPixelFormatBitsPerBlock;                           // number
extern const MRStringRef kVIPixelFormatPlanes;  // array of dictionaries with the keys above and the two below
extern const MRStringRef kVIPixelFormatHorizontalSubsampling, kVIPixelFormatVerticalSubsampling;  // numbers

// The description lives as long as the process; NULL for an unknown format.
MRDictionaryRef VIPixelFormatDescriptionGetDescriptionWithPixelFormatType(OSType format);
// Adds a format, or describes one anew.
void VIPixelFormatDescriptionRegisterDescriptionWithPixelFormatType(MRDictionaryRef description,
                                                                    OSType format);

// Older systems lack this function: its address is NULL there. The caller releases what it answers.
using VIPixelFormatDescriptionCreator = MRDictionaryRef (*)(MRAllocatorRef allocator, OSType format);
VIPixelFormatDescriptionCreator VIFindPixelFormatDescriptionCreateWithPixelFormatType();
// For tests: whether the system is an older one.
void VIHidePixelFormatDescriptionCreateWithPixelFormatType(bool isHidden);
