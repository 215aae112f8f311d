// What codecs are handed to decompress an image with (ImageCodecPreDecompress and ImageCodecBandDecompress),
// or to compress one (ImageCodecPreCompress and ImageCodecBandCompress).
//
// The first call asks whether and how the codec can do it: it fills in the capabilities, and changes nothing
// else. It comes again whenever something changes. The second one does it.
//
// Whoever calls a codec fills in the whole record: only what may be NULL below may be missing.
//
// KMGetPixMapPtrRowBytes (kinemo/offscreen_worlds.h) tells how long the rows of a pixel map are. The field in
// its record holds marks as well.
#pragma once

#include "host/grevel/regions.h"
#include "host/grevel/worlds.h"
#include "kinemo/codecs.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/sequence_parameters.h"

enum CodecCapabilityFlags : std::uint32_t {
  codecCanScale = 0x1,                   // it draws through `matrix` when that scales
  codecCanMask = 0x2,                    // it takes a mask bitmap
  codecCanTransform = 0x8,               // ... whatever the matrix does
  codecCanTransferMode = 0x10,           // it mixes as `transferMode` and `opColor` say
  codecCanMaskRows = 0x80,               // ... a mask that leaves out whole rows
  codecCanMaskRect = 0x100,              // ... one that is a rectangle
  codecWritesDestinationColors = 0x200,  // indices into the destination's colour table, not the image's
  codecCanExtract = 0x800,               // it draws only `sourceRect` of the image
  // It goes on after the call, and calls the completion procedure, where there is one, once its data is read and once
  // the picture is there. The next frame waits for that, up to 3 seconds; in sessions while ImageCodecBusy says so.
  codecCompletesItself = 0x2000,
  codecMasksItself = 0x4000,  // parts of the image may be transparent: see codecConditionOwnMask
  codecTakesAnyBit = 0x8000,  // rows may begin within a byte
  // With codecCompletesItself: it can wait for a frame's time. Needs ImageCodecFlush, which drops and completes
  // those that wait.
  codecKeepsFrames = 0x10000,
  codecShieldsCursor = 0x20000,     // it keeps the cursor out of the way itself
  codecKeepsNoPrevious = 0x40000,   // compression: it needs no copy of the frame before
  codecFollowsWindow = 0x80000,     // the place has to be drawn again when the window moves
  codecShowsOverlay = 0x200000,     // its pictures lie over the window, and not in its pixels
  codecNeedsOldPixels = 0x400000,   // it draws upon what is there
  codecChoosesSize = 0x800000,      // `ownWidth` and `ownHeight` say how large its picture comes out
  codecIsIndirect = 0x2000000,      // it may end a chain whose pixels somebody else shows
  codecAnswersFrames = 0x4000000,   // out flag 0x800
  codecNeedsBuffer = 0x8000000,     // it cannot draw on the destination itself
  codecMasksChain = 0x10000000,     // with codecMasksItself: also when others follow
  codecDrawsOnScreen = 0x40000000,  // nowhere else
};
enum MoreCodecCapabilityFlags : std::uint32_t {
  codecIsOverlay = 0x1,           // as codecShowsOverlay
  codecOverlayIsInUse = 0x2,      // it can show no further picture now
  codecTakesOtherPixels = 0x8,    // the image buffer may move between frames
  codecTransformsAll = 0x80,      // it does not leave the matrix to others
  codecReordersFrames = 0x100,    // frames may come in another order than they are shown in
  codecIdentifiesFrames = 0x200,  // it knows the numbers of frames
  codecDeliversOneField = 0x400,  // of an interlaced picture
};
// What the codec answers before it begins.
struct CodecCapabilities {
  std::uint32_t flags = 0;
  std::int16_t wantedPixelSize = 0;                 // of the destination
  std::int16_t extendWidth = 0, extendHeight = 0;   // pixels beyond the image: `destinationRect` has them
  std::int16_t bandMinimum = 0, bandIncrement = 0;  // rows; an increment of 0: only whole images
  std::int16_t reserved = 0;
  std::uint32_t time = 0;
  std::uint32_t moreFlags = 0;
};
static_assert(sizeof(CodecCapabilities) == 24);

enum CodecConditionFlags : std::uint32_t {
  codecConditionFirstBand = 0x1,
  codecConditionLastBand = 0x2,
  codecConditionAllNew = 0xFFC,  // nothing is as it was at the last frame
  codecConditionNewMatrix = 0x10,
  codecConditionNewMatte = 0x80,
  codecConditionNewTransferMode = 0x100,
  codecConditionNewColors = 0x200,
  codecConditionNewAccuracy = 0x400,
  codecConditionNewMask = 0x840,  // or another destination
  // The codec may leave pixels out: all bits of `maskBits` are set, and it clears theirs.
  codecConditionOwnMask = 0x8000,
  codecConditionImageBuffer = 0x10000,  // others will go on with what it draws
};

struct CodecDecompressParams {
  ICMSequence sequence;  // NULL for a single image
  ImageDescriptionHandle description;
  const char* data;
  std::int32_t startLine, stopLine;  // the band: rows of what is drawn of the image
  std::uint32_t conditionFlags;      // what has changed since the last call
  CodecCapabilities* capabilities;
  CGrafPtr port;
  PixMap destination;          // its address is that of the pixel in the upper left corner of its bounds
  const BitMap* maskBits;      // 1 where to draw, from the destination rectangle's corner on; or NULL
  Rect sourceRect;             // in the image, of a band only its rows; in pixels, from where `data` begins
  const MatrixRecord* matrix;  // maps it onto `destinationRect`
  std::int16_t matrixType;
  std::uint32_t accuracy;
  std::int16_t transferMode;
  Rect destinationRect;  // where the picture goes, in the same coordinates as the destination's bounds
  RgnHandle maskRegion;  // NULL for none

  // Of a frame in a sequence
  std::int32_t dataSize;
  std::int32_t frameNumber;
  std::uint16_t frameFlags;  // FrameFlags
  std::uint8_t scale;        // 0x40 same size, 0x80 twice, 0x20 half the size, 0 any other
  RGBColor opColor;
  ICMDataProcRecord dataProc;
  ICMProgressProcRecord progress;
  ICMCompletionProcRecord completion;  // empty: the frame must be done when the call returns
  const ICMFrameTimeRecord* time;      // NULL: now. Valid until the frame is completed
  struct ImageSequenceDataSource* sources;
  std::int16_t majorSourceSeed, minorSourceSeed;  // the first changes when sources come or go

  Fixed sourceGamma, destinationGamma;  // of the pixels; 0 before they are known

  // Of a frame in a decompression session, else NULL and 0. `destination` lies in a pixel buffer of its own;
  // a codec with other buffers completes its frames with ICMDecompressCompleteWithBuffer. The frame's options
  // are valid during the call only.
  struct VIPixelBufferPool* bufferPool;
  OSType bufferFormat;                 // of the pool
  struct VIPixelBuffer* forcedBuffer;  // the one that the client wants the picture in, or NULL
  struct ICMDecompressionSessionOptions* sessionOptions;
  struct ICMDecompressionFrameOptions* frameOptions;
  bool needsNoDisplayOrder;  // frames may be completed as soon as they are decoded

  // Answers of the first call: the pixel formats that the codec writes, 0 at the end. NULL: see
  // `wantedPixelSize`.
  const Big<OSType>* wantedPixelFormats;
  // With codecChoosesSize: the size of its picture, and where in it the image lies. Empty: all of it.
  std::int16_t ownWidth, ownHeight;
  Rect ownRect;
  bool isOnlyForPreferred;  // it wants to be used only where a client asks for it
  bool fillsFirst;          // the place is to be filled with `fillColor`, an index, before the first frame
  std::uint8_t fillColor;
  // Answer of either call: FrameAnswers of the codec's own.
  std::uint16_t answers;
};

struct CodecCompressParams {
  ICMSequence sequence;  // NULL for a single image
  ImageDescriptionHandle description;
  char* data;  // the buffer, for `bufferSize` bytes
  std::int32_t bufferSize;
  std::int32_t startLine, stopLine;  // the band
  std::int32_t frameNumber;
  std::uint32_t conditionFlags;
  std::uint16_t frameFlags;  // FrameFlags
  CodecCapabilities* capabilities;
  PixMap source, previous;  // their addresses are those of the pixels; NULL in `previous` when there is none
  Rect sourceRect, previousRect;
  std::uint32_t spatialQuality, temporalQuality;  // temporal 0: a key frame
  ICMDataRateParams dataRate;
  std::uint32_t packetSize;
  ICMFlushProcRecord flushProc;
  ICMProgressProcRecord progress;
  ICMCompletionProcRecord completion;  // empty: the frame must be done when the call returns
  struct ImageSequenceDataSource* sources;
  std::int16_t majorSourceSeed, minorSourceSeed;

  // Answer of the first call: the pixel format that the codec reads. 0: see CodecCapabilities.
  OSType wantedPixelFormat;
  // With codecChoosesSize: the size in which it takes the frame, and where in it the source lies. Empty: all
  // of it.
  std::int16_t wantedWidth, wantedHeight;
  Rect wantedRect;
  // Answers of the second call, which may come later, with the completion.
  std::int32_t dataSize;    // 0: see the description
  std::int32_t similarity;  // to the frame before, up to 255; 0 for a key frame
};
