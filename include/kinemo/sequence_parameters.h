// What can be changed of an image sequence between two frames, and what it tells of itself. The next frame
// takes every change into account. kinemo/image_sequences.h has the frames.
#pragma once

#include "kinemo/image_sequences.h"

// How fast compressed data may come.
struct ICMDataRateParams {
  std::uint32_t dataRate;       // bytes in a second
  std::uint32_t dataOverrun;    // how far the client is behind, in bytes
  std::uint32_t frameDuration;  // milliseconds
  std::uint32_t keyFrameRate;
  std::uint32_t minimumSpatialQuality, minimumTemporalQuality;
};
static_assert(sizeof(ICMDataRateParams) == 24);

enum SequenceFlags : std::uint32_t {
  sequenceKeepsClip = 0x4,        // the port's visible region does not change between frames
  sequenceFlushesWindow = 0x100,  // what is drawn shows at once
  sequenceKeepsMatrix = 0x200,    // the matrix is not fitted to whole pixels
};

enum ChainMember : std::uint32_t { firstMember = 0, memberBefore = 1, nextMember = 2, lastMember = 3 };

// What ICMSequenceGetInfo tells, and the type of `value`. ICMSequenceSetInfo changes those with a star.
enum SequenceInfo : OSType {
  sequenceManager = 'icm?',            // OSType: 'icm2'; also without a sequence
  sequenceNext = 'next',               // ICMSequence: the one made after it; the first without a sequence
  sequenceFrameTrace = 'ftrp',         // * Word: a procedure that codecs may tell of frames
  sequenceFrameTraceRefCon = 'ftrr',   // * Word: its reference constant
  sequencePort = 'port',               // CGrafPtr
  sequenceDescription = 'desc',        // ImageDescriptionHandle, of the sequence
  sequenceSourceRect = 'srct',         // Rect
  sequenceMatrix = 'mtrx',             // MatrixRecord, fitted to whole pixels
  sequenceSources = 'srcl',            // the first data source
  sequenceKind = 'fncn',               // std::int16_t: 10 compresses, 13 decompresses
  sequenceFrameNumber = 'frnm',        // std::int32_t
  sequenceFrameFlags = 'cflg',         // std::uint16_t: FrameFlags of the last frame
  sequenceChanges = 'csts',            // std::uint32_t: what the next frame has to take into account
  sequenceCodecType = 'ctyp',          // OSType
  sequenceCodec = 'codc',              // ComponentInstance, NULL before the first frame
  sequenceCodecCapabilities = 'ccap',  // const CodecCapabilities*
  sequencePreferredCodecs = 'punt',    // * Handle of Components, or NULL; the caller owns the copy
  sequenceDecodeLatency = 'dlte',      // TimeRecord
  sequenceIdentifiesFrames = 'ffid',   // bool: the codec knows the numbers of frames
  sequenceDecodesAhead = 'dndf',       // bool: the codec decodes frames without displaying them
  sequenceImageBuffer = 'bwrl',        // GWorldPtr, or NULL
  sequenceScreenAccess =
      'lbuf',                    // std::int16_t: the last frame came 1: through the image buffer, 3: directly
  sequenceDrawnPixels = 'pixm',  // PixMapHandle: what the last frame was drawn into
  sequenceLastClip = 'lclp',     // RgnHandle, of the sequence
  sequenceShowsOverlay = 'ovrl',      // bool
  sequenceOverlayIsInUse = 'iovl',    // bool, of the next codec. Without one nothing is written, as for
  sequenceBufferIsPCI = 'ipci',       // bool: these two
  sequenceBufferIsAGP = 'iagp',       // bool
  sequenceSourceGamma = 'srcg',       // Fixed
  sequenceDestinationGamma = 'dstg',  // Fixed
  sequenceLastGamma = 'lgam',         // Fixed: of the pixels that the last frame was drawn into
  sequenceUUID = 'uuid',              // * KMUUID
  sequenceBuddyTag = 'budt',          // * std::uint32_t: the same for sequences that belong together
  sequenceWeight = 'twei',            // * std::uint32_t
  sequenceTypeName = 'tnam',          // * OSType: the codec type, unless it was set
  sequenceOverlays = 'ovst',          // only set, without a sequence: draws the overlays of a CGrafPtr
};

extern "C" {

// --- Decompression

// NULL is the identity. A matrix that scales is fitted so that the source lands on whole pixels;
// GetDSequenceMatrix answers the result.
OSErr SetDSequenceMatrix(ICMSequence sequence, const MatrixRecord* matrix);
OSErr GetDSequenceMatrix(ICMSequence sequence, MatrixRecord* matrix);
// NULL changes nothing.
OSErr SetDSequenceSrcRect(ICMSequence sequence, const Rect* source);
// The mask, the matte and the time codes stay the caller's and must live as long as they are used. NULL takes
// them away. Without a rectangle all of the matte counts.
OSErr SetDSequenceMask(ICMSequence sequence, RgnHandle mask);
OSErr SetDSequenceMatte(ICMSequence sequence, PixMapHandle matte, const Rect* matteRect);
OSErr SetDSequenceTimeCode(ICMSequence sequence, void* format, void* timeCode);
// The colour is that of the mode; NULL leaves it as it is.
OSErr SetDSequenceTransferMode(ICMSequence sequence, std::int16_t mode, const RGBColor* color);
// For frames whose data does not lie in memory as a whole. The buffer holds so many bytes of it.
OSErr SetDSequenceDataProc(ICMSequence sequence, const ICMDataProcRecord* procedure, std::int32_t bufferSize);
OSErr SetDSequenceAccuracy(ICMSequence sequence, std::uint32_t accuracy);
// Sets the SequenceFlags that the mask selects.
OSErr SetDSequenceFlags(ICMSequence sequence, std::uint32_t flags, std::uint32_t mask);
// Something else was drawn over the frame. All of it counts as lost, whatever the region.
OSErr CDSequenceInvalidate(ICMSequence sequence, RgnHandle region);
OSErr CDSequenceSetTimeBase(ICMSequence sequence, TimeBase base);

// The world in which frames are put together before they are drawn; paramErr when there is none.
OSErr GetDSequenceImageBuffer(ICMSequence sequence, GWorldPtr* world);
OSErr GetDSequenceScreenBuffer(ICMSequence sequence, GWorldPtr* world);

// Whether a point of the image belongs to what the frame shows. `hit` stays as it is before the first frame.
OSErr PtInDSequenceData(ICMSequence sequence, const void* data, std::int32_t dataSize, Point where,
                        bool* hit);
OSErr HitTestDSequenceData(ICMSequence sequence, const void* data, std::int32_t dataSize, Point where,
                           std::int32_t* hit, std::uint32_t flags);

// Whether frames with this description can go through the sequence as they are, or after
// ReplaceDSequenceImageDescription. One of the addresses may be NULL.
OSErr CDSequenceEquivalentImageDescriptionS(ICMSequence sequence, ImageDescriptionHandle description,
                                            bool* equivalent, bool* reusable);
OSErr CDSequenceEquivalentImageDescription(ICMSequence sequence, ImageDescriptionHandle description,
                                           bool* equivalent);
// Takes over the colours and the geometry. otherImageDescription when the images differ in more than that.
OSErr ReplaceDSequenceImageDescription(ICMSequence sequence, ImageDescriptionHandle description);

// --- Compression

OSErr SetCSequenceQuality(ICMSequence sequence, std::uint32_t spatialQuality, std::uint32_t temporalQuality);
OSErr SetCSequenceFrameNumber(ICMSequence sequence, std::int32_t number);
OSErr GetCSequenceFrameNumber(ICMSequence sequence, std::int32_t* number);
OSErr SetCSequenceDataRateParams(ICMSequence sequence, const ICMDataRateParams* parameters);
OSErr GetCSequenceDataRateParams(ICMSequence sequence, ICMDataRateParams* parameters);
// The frame that came before; without a rectangle all of it.
OSErr SetCSequencePrev(ICMSequence sequence, PixMapHandle previous, const Rect* previousRect);
// The procedure empties the buffer whenever so many bytes are in it, and at the end of each frame. A size of
// 0 means no limit.
OSErr SetCSequenceFlushProc(ICMSequence sequence, const ICMFlushProcRecord* procedure,
                            std::int32_t bufferSize);
OSErr SetCSequenceKeyFrameRate(ICMSequence sequence, std::int32_t rate);
OSErr GetCSequenceKeyFrameRate(ICMSequence sequence, std::int32_t* rate);
OSErr SetCSequencePreferredPacketSize(ICMSequence sequence, std::uint32_t size);
// The sequence's own copy of the frame before; paramErr when there is none.
OSErr GetCSequencePrevBuffer(ICMSequence sequence, GWorldPtr* world);

// --- Both

// NULL for none, or `defaultProgress`: the host's own window.
OSErr SetSequenceProgressProc(ICMSequence sequence, const ICMProgressProcRecord* procedure);

// Facts by selector, see SequenceInfo. paramErr for an unknown one.
OSErr ICMSequenceGetInfo(ICMSequence sequence, OSType selector, void* value);
OSErr ICMSequenceSetInfo(ICMSequence sequence, OSType selector, const void* value, std::int32_t size);

// The sequences through which frames go when it takes several codecs: the client's own is the first. `member`
// is NULL when there is none.
OSErr ICMSequenceGetChainMember(ICMSequence sequence, ICMSequence* member, std::uint32_t which);

}  // extern "C"

inline const auto defaultProgress = Word(-1).to<const ICMProgressProcRecord*>();
