// The record behind an image sequence. What one of its files serves is a group of its own, declared in that
// file's header.
#pragma once

#include <atomic>

#include "host/grevel/notifications.h"
#include "host/kept.h"
#include "host/memory.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/pixel_transfer.h"
#include "imagesequence/chain/gamma.h"
#include "imagesequence/compression/codec_cache.h"
#include "imagesequence/compression/compression_state.h"
#include "imagesequence/decompression/decompression_state.h"
#include "imagesequence/device_loop.h"
#include "imagesequence/sequence_call.h"
#include "imagesequence/sources.h"
#include "imagesequence/timing/completion.h"
#include "imagesequence/timing/own_clock.h"
#include "imagesession/session_destination.h"
#include "kinemo/codec_parameters.h"
#include "kinemo/matrices.h"
#include "kinemo/sequence_parameters.h"
#include "kinemo/sequence_sources.h"
#include "kinemo/transcoding.h"

// What the next frame has to notice. The one that has asked the codecs anew hands these on to all further stages
// of its chain; after an error they stay for the next frame.
enum SequenceChange : std::uint32_t {
  matrixChanged = 0x10,
  sourceRectChanged = 0x20,
  maskChanged = 0x40,
  matteChanged = 0x80,
  modeChanged = 0x100,
  colorsChanged = 0x200,
  accuracyChanged = 0x400,
  destinationChanged = 0x800,
  matrixMoved = 0x4000,         // and the codecs can go on
  mustChooseCodec = 0x8000000,  // other settings, preferred codecs, outputs, another description
};

// In `settings`: a codec that lays its picture over the window will not do.
inline constexpr std::uint32_t hasNoOverlay = 0x20;

enum SequenceKind : std::int16_t { compressionSequence = 10, decompressionSequence = 13 };

// The ratio between source and destination, as codecs are told it.
enum ScaleClass : std::uint8_t { otherScale = 0, halfSize = 0x20, sameSize = 0x40, doubleSize = 0x80 };
ScaleClass scaleClassOf(const Rect& source, const Rect& destination);

class ChainSearch;
struct ChainStep;
struct CodecMemory;

void PurgeChannel(ICMSequence sequence);

// What a sequence shares with those that it makes for its own use.
struct SequenceShared {
  ICMSequence owner;

  std::int16_t cursorShields;
  bool shieldsCursor;  // the frame's place is to be kept free of the cursor
  std::uint32_t cursorToken;

  bool flushesWindow;
  std::atomic<std::int16_t> locks;  // of the destination, by whoever draws there
  DrawingNotification notice;
  std::atomic<bool> isWatching, isBeingTold, isDrawingOverlay;  // see screen_access.h
  Handle preferredCodecs;                                       // Component each
  Handle transferCodecs;                                        // the same, of a video output
  std::uint32_t buddyTag;
  KMUUID uuid;

  // The codecs that the frames go through, and the search that found them. No chain: it has to go on.
  ChainSearch* search;
  const ChainStep* chain;

  // No chain suits the image. Trying them all again for the next one like it would take seconds.
  struct Refusal {
    bool isKnown;
    std::int32_t dataSize;
    std::uint32_t codecSeed, chainFlags;
    std::uint32_t changes;  // SequenceChange: what the next chain has to notice
  } refusal;

  ICMCompletionProcRecord completion;  // the client's, for the frame that is being worked on
  std::int16_t reported;               // CompletionFlags of it
  Kept<SessionFrame> sessionFrame;     // the same frame, of a session
  Owned<VIPixelBufferRef> buffer;      // ... and where its picture is

  // Where the results of the frame that is being compressed go; NULL afterwards.
  std::int32_t* dataSize;
  std::uint8_t* similarity;
  std::uint8_t ownSimilarity;
  CodecCompressParams compression;  // whose answers may come later
};

// What a stage of the chain does. Its codec gets the part of the image that the rectangle says, and draws it
// into the stage's image buffer, or at the end of the chain to the destination.
struct StageWork {
  Rect source, destination;
  MatrixRecord matrix;
  std::int16_t mode;
  RgnHandle clip;  // NULL for none
};

// Whose memory an image buffer is.
enum class BufferKind : std::uint8_t { own, codecsMemory, codecsWorld };

// Frames hold their sequence while they call procedures of the client, who may end it there. Its contents are
// taken down when the last frame has let go.
struct ICMSequenceRecord : KeptRecord {
  ~ICMSequenceRecord() {
    if (shared) PurgeChannel(this);
  }

  bool hasEnded;               // for the client
  ICMSequence previous, next;  // of the process, the oldest first
  SequenceShared* shared;
  SequenceKind kind;
  std::atomic<std::uint32_t> changes;  // SequenceChange
  bool isPreparing;                    // its codecs are being chosen, without a frame
  bool bufferIsNew;                    // the image buffer has no picture yet
  bool bufferIsRaw;                    // nor has it been erased, which takes long
  bool hasDrawn;

  // What its codec is doing. Codecs report on threads of their own.
  std::atomic<bool> framesAreOutstanding;  // and will be reported, or given up after three seconds
  std::atomic<bool> codecMayBeBusy;        // until it says no, or has reported
  std::atomic<bool> codecIsInCall;         // of a frame that it reports
  bool isAtWork() const { return framesAreOutstanding || codecMayBeBusy; }

  // The image. A decompression sequence owns its description.
  ImageDescriptionHandle description;
  OSType codecType, typeName;
  std::int16_t depth;
  std::int32_t dataSize, frameNumber;
  std::uint16_t flags;  // of the frame
  std::uint32_t accuracy;
  ICMDataProcRecord dataProc, loading;  // of the next frame, and of the one that its codec has
  ICMFlushProcRecord flushProc;
  ICMProgressProcRecord progress;
  ComponentInstance ownProgress;  // the default progress component
  ImageTranscodeSequence transcoder;
  SessionDestination* session;  // NULL: the frames go to the port
  void *timeCodeFormat, *timeCode;

  // Where it is drawn to, or compressed from.
  CGrafPtr port;
  GDHandle device;
  PixMapHandle destination;
  std::int16_t mode;
  RGBColor opColor;
  bool hasOpColor;  // from the client
  Rect sourceRect, destinationRect;
  MatrixRecord wantedMatrix, matrix;
  std::int16_t matrixType;
  ScaleClass scaleClass;
  RgnHandle mask;
  PixMapHandle matte;
  Rect matteRect;
  std::uint32_t settings;  // SequenceFlags

  ScreenPass screens;

  // The codec. A client's own instance is not closed.
  Component wantedCodec;
  ComponentInstance codec;
  bool codecIsOurs;
  CodecCapabilities capabilities;
  Component codecComponent;
  StageWork work;
  std::uint32_t news;  // CodecConditionFlags of what has changed since the codec drew its last frame
  CodecCache codecCache;
  TimeBase timeBase;

  // What the codec draws into for the next stage, or at the end of the chain for Grevel to copy it on. Large
  // images pass through it in bands.
  GWorldPtr imageBuffer;
  BufferKind bufferKind;
  ComponentInstance bufferCodec;  // of the next stage, when the buffer is not ours
  bool isPrepared;
  std::int16_t firstFill;  // an index of a colour for the place before the first frame; -1: none
  struct {
    Ptr address;
    std::int16_t rowBytes, version;
  } ownPixels;  // of the image buffer, while it has the client's
  DrawnPart drawn;
  LastFrame last;
  std::uint32_t chainSeed;
  StageGamma gamma;

  // Of the last stage: the memory of the image buffer belongs to this one, which is another one for each
  // frame of a session.
  Owned<VIPixelBufferRef> pixelBuffer;

  CTabHandle colors;
  CompressionState compression;
  DataSources sources;
  CodecMemory* codecMemory;

  FrameQueue queue;
  OwnClock ownClock;
  std::int32_t queuedFrames;  // of a further stage: the time of the last one on its own clock

  // Sequences that stand between this one and its destination.
  ICMSequence nextStage, parent;
  std::uint8_t depthInChain;
  bool showsOverlay, overlayIsInUse, imageBufferFlags[2];

  // The last step is Grevel's, which asks a device's own search for colours.
  bool endsInGrevel;
  // ... or this procedure's, for ports that draw or record in their own way.
  BitsProcedure bits;

  std::uint32_t weight;               // 'twei'
  Word frameTrace, frameTraceRefCon;  // a procedure and its constant, which codecs may ask for
};

// The one behind all others of the chain, which draws to the destination.
inline ICMSequence lastStage(ICMSequence sequence) {
  while (sequence->nextStage) sequence = sequence->nextStage;
  return sequence;
}

// All of this in one word, as clients and lists see it.
std::uint32_t stateOf(const ICMSequenceRecord& sequence);

// Whether this is a sequence that has not ended.
bool isValid(ICMSequence sequence);
// ... or one that is just being taken down, of which codecs may still complete frames.
bool isKnown(ICMSequence sequence);

// Holds a sequence for the time of a call, in which its client may end it. False: there is none.
class KeptSequence {
 public:
  explicit KeptSequence(ICMSequence sequence)
      : call_(sequence), hold_(call_ && !sequence->hasEnded ? sequence : nullptr) {}
  explicit operator bool() const { return static_cast<bool>(call_); }

 private:
  const SequenceCall call_;
  const Kept<ICMSequenceRecord> hold_;
};
// Of one that has not ended.
KeptSequence keep(ICMSequence sequence);
// For calls that still serve a sequence while it ends.
KeptSequence keepKnown(ICMSequence sequence);
// For a frame, whose client may be told on the way, and wait for the thread that ends the sequence.
Kept<ICMSequenceRecord> keepForFrame(ICMSequence sequence);

// A new record; NULL when memory is short.
ICMSequence newChannel();
// paramErr: no sequence, or one that has ended.
[[nodiscard]] OSErr RemoveChannel(ICMSequence sequence);

// Begins a sequence that serves another one, which may be NULL. The first preparation does not fail the call:
// its result goes to `prepared`.
struct DecompressionStart {
  ImageDescriptionHandle description;
  const void* data = nullptr;
  std::int32_t dataSize = 0;
  CGrafPtr port;
  GDHandle device;
  const Rect* source;
  const MatrixRecord* matrix;
  std::int16_t mode;
  RgnHandle mask;
  std::uint16_t flags;
  std::uint32_t accuracy;
  Component codec;
};
[[nodiscard]] OSErr DecompressSequenceBeginPrivate(ICMSequence* sequence, const DecompressionStart& start,
                                                   ICMSequence parent, OSErr* prepared);
// The same for the frames of a session, whose destination must live as long as the sequence. NULL for none.
[[nodiscard]] OSErr DecompressSequenceBeginPrivate2(ICMSequence* sequence, const DecompressionStart& start,
                                                    ICMSequence parent, OSErr* prepared,
                                                    SessionDestination* destination);
// The same without any preparation, for a single image.
[[nodiscard]] OSErr beginSingleDecompression(ICMSequence* sequence, const DecompressionStart& start);

// Fits the matrix to the source rectangle once more.
void fitMatrixAnew(ICMSequence sequence);

constexpr Rect boundsOf(const ImageDescription& image) { return {0, 0, image.height, image.width}; }
