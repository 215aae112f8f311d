/*
 * Compresses one frame of a sequence, in bands if the compressor can take them. DoBandedCompress
 * builds a Compression for the frame, and run settles colours, key frame, parameters and
 * compressor in this order, as each step reads what the ones before it left in the sequence. Then
 * either the whole frame goes to a compressor that takes nothing else, or compress passes on the
 * client's pixels or fills a buffer band by band. Finally the frame is kept for the next one to
 * build on, and only then is completion reported, unless the codec reports it by itself.
 */
#include "imagesequence/compression.h"

#include <algorithm>
#include <utility>

#include "host/clock.h"
#include "host/cut.h"
#include "host/grevel/errors.h"
#include "host/grevel/port_state.h"
#include "host/pixel_formats.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/pixel_formats.h"
#include "imagesequence/compression/frame_compression.h"
#include "imagesequence/compression/previous_frame.h"
#include "imagesequence/screens/screen_access.h"
#include "imagesequence/sequence.h"
#include "imagesequence/smart_progress.h"
#include "imagesequence/sources.h"
#include "imagesequence/timing/completion.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "kinemo/single_images.h"
#include "movie/handles.h"

namespace {

class Compression {
 public:
  Compression(ICMSequence sequence, const CompressionWork& work)
      : sequence_(sequence), work_(work), parameters_(sequence->shared->compression) {}

  OSErr run();

 private:
  OSErr chooseColors();
  CachedCodec* findCompressor(OSErr* error);
  bool canBuildOnPrevious() const;
  void chooseKeyFrame();
  void fillParameters();
  OSErr chooseCompressor();
  void chooseSize();
  bool isAsWanted(OSType format) const;
  OSErr makeBandWorld(OSType format);
  OSErr beginConversion();
  OSErr compress();
  OSErr fillBand(std::int32_t top, std::int32_t bottom);
  OSErr extendEdges(const Rect& from, const Rect& to);
  OSErr compressBand(const PixMap& pixels, const Rect& rect, std::int32_t top, bool isLast);
  void copyCompressed(const PixMap& to, const Rect& rect);
  void keep(std::int32_t dataSize);
  bool canHave(std::int32_t dataSize) const;

  bool isTemporal() const { return !(sequence_->flags & frameIsKeyFrame); }
  bool codecCompletes() const {
    return work_.completion && sequence_->capabilities.flags & codecCompletesItself;
  }

  ICMSequence sequence_;
  const CompressionWork& work_;
  // Belongs to the sequence's shared record, so it outlives this object when a codec finishes
  // later.
  CodecCompressParams& parameters_;
  // Set by chooseCompressor. It leads run to compressWholeFrame instead of compress, and leaves
  // size_, place_ and takesSource_ unused.
  bool takesFrames_ = false;
  bool takesSource_ = false;  // the compressor reads the client's pixels themselves
  // place_ differs from size_ only when the compressor wants a border around the image.
  Rect size_{}, place_{};     // of the frame as the compressor wants it, and where in it the source lies
};

// An index means the same in all frames. Where the client says nothing, they have the colours of the first
// one, as far as its compressed form has room for them.
OSErr Compression::chooseColors() {
  // Once the first frame has set the colours, later frames return here. Above 8 bits pixels hold
  // colours themselves and need no table.
  if (sequence_->colors || sequence_->depth > 8) return noErr;
  const PixMap& source = *work_.pixels;
  Handle colors = nullptr;
  // A source of 4 bits has at most 16 colours and fits into a sequence of 8 bits, so its table is
  // used. One of 8 bits does not fit into 4, so the default table for 4 bits is taken and the
  // pixels are matched to it.
  if (isIndexed(formatOf(source)) && source.colorTable && source.pixelSize <= sequence_->depth) {
    colors = reinterpret_cast<Handle>(source.colorTable);
    // A copy, because the table belongs to the client, who may change or dispose of it before the
    // next frame.
    if (const OSErr error = QRMemHandToHand(&colors)) return error;
  } else {
    colors = reinterpret_cast<Handle>(GetCTable(sequence_->depth));
    if (!colors) return memFullErr;
  }
  // ownColors marks the table as made by the sequence. One that the client gave at the beginning
  // stands in colors alone.
  sequence_->colors = sequence_->compression.ownColors = reinterpret_cast<CTabHandle>(colors);
  return noErr;
}

// What lies in the frame before under an index may have another colour there.
bool Compression::canBuildOnPrevious() const {
  // Only a previous frame that the client supplied is compared. It may come with any table, and
  // index 5 being red there and blue here would make equal indexes look like an unchanged pixel.
  const PixMapHandle previous = sequence_->compression.previousFrame;
  return !previous || !isIndexed(formatOf(**previous)) || sequence_->depth > 8 ||
         areSameColors((*previous)->colorTable, sequence_->colors);
}

void Compression::chooseKeyFrame() {
  std::int32_t& sinceKey = sequence_->compression.framesSinceKey;
  const bool isFirst = sinceKey < 0;
  // With a rate of 10, a count of 10 makes the frame due and 9 does not. A rate of zero makes
  // every frame a key frame. When the codec is ahead, it has seen a frame that the next one must
  // not build on, so a fresh start is needed.
  const bool isDue =
      isFirst || sequence_->compression.codecIsAhead || sequence_->compression.keyFrameRate <= sinceKey;
  if (isFirst) sinceKey = 0;
  // A frame may be a difference only if nothing speaks against it. The client's own wish for a key
  // frame also ends up below, so that counting starts again from it.
  if (!isDue && sequence_->compression.temporalQuality != 0 && isTemporal() && canBuildOnPrevious()) return;
  sinceKey = 0;
  sequence_->flags |= frameIsKeyFrame;
}

// For an image that was compressed before, one that knows how to treat it, if there is such.
CachedCodec* Compression::findCompressor(OSErr* error) {
  constexpr std::uint32_t knowsCompressedImages = 0x200000;
  const std::uint32_t wanted = isTemporal() ? compressesTemporally : 0;
  if (sequence_->flags & wasCompressedBefore) {
    CachedCodec* const codec = CacheChannelCodecs(sequence_, {wanted | knowsCompressedImages}, error);
    // Only the lack of a suitable codec leads on to the ordinary choice. Another error, such as a
    // codec that does not open, is returned.
    if (codec || *error != noCodec) return codec;
  }
  return CacheChannelCodecs(sequence_, {wanted}, error);
}

void Compression::fillParameters() {
  // Holds what is the same for the whole frame. compressBand later sets the pixels, the lines, the
  // previous image and the band conditions. Clearing matters as the record still has the last
  // frame's values, and chooseKeyFrame must have run, because the flags and the temporal quality
  // follow from it.
  parameters_ = {};
  parameters_.sequence = sequence_;
  parameters_.description = sequence_->description;
  parameters_.data = static_cast<char*>(work_.data);
  parameters_.bufferSize = sequence_->dataSize;
  parameters_.frameNumber = sequence_->frameNumber;
  parameters_.conditionFlags = codecConditionFirstBand | codecConditionLastBand;
  if (sequence_->frameNumber == 0) parameters_.conditionFlags |= 0x4;
  parameters_.frameFlags = sequence_->flags;
  parameters_.capabilities = &sequence_->capabilities;
  parameters_.spatialQuality = sequence_->compression.spatialQuality;
  parameters_.temporalQuality = isTemporal() ? sequence_->compression.temporalQuality : 0;
  parameters_.dataRate = sequence_->compression.dataRate;
  parameters_.packetSize = sequence_->compression.packetSize;
  parameters_.flushProc = sequence_->flushProc;
  parameters_.sources = firstSource(sequence_);
  parameters_.majorSourceSeed = sequence_->sources.majorSeed;
  parameters_.minorSourceSeed = sequence_->sources.minorSeed;
}

// The first compressor that takes the frame. One that does not is passed over by later frames too.
OSErr Compression::chooseCompressor() {
  const PixMapForCodec source(*work_.pixels);
  OSErr refusal = noErr;
  // Each refusal marks its codec, so the next round gets another one and the loop ends at the
  // latest when none is left. A refusal already received is returned in preference to the cache's
  // error.
  for (;;) {
    OSErr error;
    CachedCodec* codec = findCompressor(&error);
    if (!codec) return refusal ? refusal : error;
    sequence_->codec = codec->instance;
    // The answers of a compressor that refused must not be taken for those of the next.
    sequence_->capabilities = {};
    takesFrames_ = takesFramesOnly(codec->instance);
    if (takesFrames_) {
      // No question is put to such a compressor, so the capabilities are set here. Without
      // codecCompletesItself among them, run waits for the frame and reports it.
      sequence_->capabilities.flags = codecKeepsNoPrevious;
      return noErr;
    }
    parameters_.source = source.record;
    parameters_.sourceRect = sequence_->sourceRect;
    parameters_.stopLine = sequence_->sourceRect.bottom - sequence_->sourceRect.top;
    refusal = static_cast<OSErr>(ImageCodecPreCompress(codec->instance, &parameters_));
    CodecCapabilities& answer = sequence_->capabilities;
    // A negative extension would make the buffer smaller than the image that is drawn into it.
    answer.extendWidth = std::max<std::int16_t>(answer.extendWidth, 0);
    answer.extendHeight = std::max<std::int16_t>(answer.extendHeight, 0);
    if (refusal == noErr) return noErr;
    constexpr OSErr noMemory = -32767;
    if (refusal == noMemory) refusal = memFullErr;
    // Another round would be of no use: a named codec would only be offered again.
    if (codec->hasFailed || Word(sequence_->wantedCodec).to<std::intptr_t>() > 0) return refusal;
    codec->hasFailed = true;
  }
}

// Some compressors only take certain sizes.
void Compression::chooseSize() {
  // Relies on what the compressor answered in chooseCompressor, and must come before isAsWanted
  // and makeBandWorld, which both compare size_ and place_.
  size_ = place_ = sizeOf(sequence_->sourceRect);
  const bool choosesSize = sequence_->capabilities.flags & codecChoosesSize && parameters_.wantedWidth > 0 &&
                           parameters_.wantedHeight > 0;
  if (!choosesSize) return;
  // Without a rectangle of its own the image is scaled to the full wanted size. A source 100 wide
  // and 75 high for a compressor that wants 112 by 80 is stretched to that. With a rectangle it
  // lands there, clipped to the frame.
  size_ = place_ = {0, 0, parameters_.wantedHeight, parameters_.wantedWidth};
  if (!EmptyRect(&parameters_.wantedRect)) SectRect(&parameters_.wantedRect, &size_, &place_);
  ImageDescription& image = **sequence_->description;
  // The compressed data has the new size, so the description has to say so as well.
  image.width = size_.right;
  image.height = size_.bottom;
}

bool Compression::isAsWanted(OSType format) const {
  // There are no pixels to read in this case, so a buffer must be filled.
  if (work_.fillBand) return false;
  const PixMap& source = *work_.pixels;
  const Rect& rect = sequence_->sourceRect;
  const CodecCapabilities& wants = sequence_->capabilities;
  // The distance from the start of the row in bits. At depth 4 a left edge 3 pixels in lies at bit
  // 12, in the middle of a byte, which only a compressor with codecTakesAnyBit can read directly.
  const int bitOffset = (rect.left - source.bounds.left) * source.pixelSize;
  // A part of the frame may lie on another screen.
  Rect inside;
  const bool isWhole = SectRect(&rect, &source.bounds, &inside) && inside == rect;
  // Equal formats are not enough for indexed pixels: with another table the same index would stand
  // for another colour.
  if (format <= 8 && !areSameColors(source.colorTable, sequence_->colors)) return false;
  return isWhole && format == formatOf(source) && size_ == sizeOf(rect) && place_ == size_ &&
         wants.extendWidth == 0 && wants.extendHeight == 0 &&
         (bitOffset % 8 == 0 || wants.flags & codecTakesAnyBit);
}

// For a copy of the frame in the form that the compressor reads, or of a band of it when it is large.
OSErr Compression::makeBandWorld(OSType format) {
  const CodecCapabilities& wants = sequence_->capabilities;
  const std::int32_t height = size_.bottom + wants.extendHeight;
  // Bands need an image that fills the frame, since fillBand scales a band's rows to the whole
  // source. Rows added below the image would belong to no band. Otherwise the minimum equals the
  // height, so that the buffer holds everything at once.
  const bool takesBands = wants.bandIncrement > 0 && place_ == size_ && wants.extendHeight == 0;
  const BandWorld world{size_.right + wants.extendWidth,
                        height,
                        takesBands ? std::max<std::int32_t>(wants.bandMinimum, 1) : height,
                        takesBands ? wants.bandIncrement : std::int16_t{0},
                        format,
                        format <= 8 ? sequence_->colors : nullptr,
                        nullptr,
                        0,
                        true};
  const OSErr error = renewWorld(&sequence_->imageBuffer, world, &sequence_->compression.conversion);
  if (error != noErr) return error;
  LockPixels(GetPortPixMap(sequence_->imageBuffer));
  // Drawing works only between plain depths. If either side has another format, a decompression
  // sequence does the conversion, unless the client's filler draws the bands.
  const bool isForGrevel = isDepth(format) && isDepth(formatOf(*work_.pixels));
  if (!isForGrevel && !work_.fillBand) return beginConversion();
  // An earlier frame may have had pixels of another format.
  if (ICMSequence& conversion = sequence_->compression.conversion)
    CDSequenceEnd(std::exchange(conversion, nullptr));
  return noErr;
}

// Codecs bring the source into a format that Grevel does not know, or out of one.
OSErr Compression::beginConversion() {
  PixMap pixels = *work_.pixels;
  // A handle is the address of a pointer, so this local pointer to a copy serves as a
  // PixMapHandle.
  PixMap* address = &pixels;
  ImageDescriptionHandle description = nullptr;
  if (const OSErr error = MakeImageDescriptionForPixMap(&address, &description)) return error;
  const OwnedHandle owned(reinterpret_cast<Handle>(description));
  // The conversion is kept from frame to frame. As long as the new description equals the old one
  // it goes on, and when the pixels have changed their size or format it is ended and begun anew.
  if (sequence_->compression.conversion) {
    if (EqualHandles_priv(owned, reinterpret_cast<Handle>(sequence_->compression.conversion->description)))
      return noErr;
    CDSequenceEnd(std::exchange(sequence_->compression.conversion, nullptr));
  }
  return DecompressSequenceBegin(&sequence_->compression.conversion, description, sequence_->imageBuffer,
                                 nullptr, nullptr, nullptr, copyMode, nullptr, 0, 0x200, anyCodec);
}

OSErr Compression::fillBand(std::int32_t top, std::int32_t bottom) {
  const Rect& source = sequence_->sourceRect;
  const Rect band = rectOf(top, 0, bottom, size_.right);
  const bool isWhole = band == size_;
  Rect to = isWhole ? place_ : band, from = source;
  if (!isWhole) {
    from = band;
    // Finds the source rows for the band. With a source from row 10 to 90 and a frame 160 high,
    // the band from 16 to 32 is drawn from rows 18 to 26.
    MapRect(&from, &size_, &source);
    // When the image is enlarged, a thin band may fall between two source rows. It then gets one
    // row, as an empty rectangle would draw nothing.
    if (from.top >= from.bottom) from.bottom = cut(from.top + 1);
    // The buffer holds just this band, so its rows count from zero there.
    OffsetRect(&to, 0, cut(-top));
  }
  const SavedWorld before;
  SetGWorld(sequence_->imageBuffer, nullptr);
  if (const OSErr error = extendEdges(from, to)) return error;
  if (work_.fillBand) return (*work_.fillBand)(from, to);
  const PixMap& pixels = **GetPortPixMap(sequence_->imageBuffer);
  if (const ICMSequence conversion = sequence_->compression.conversion) {
    // The sequence counts its source from the top left pixel, whatever the bounds say. If they
    // begin at 100, a left edge of 130 becomes 30.
    OffsetRect(&from, cut(-work_.pixels->bounds.left), cut(-work_.pixels->bounds.top));
    MatrixRecord matrix;
    RectMatrix(&matrix, &from, &to);
    SetDSequenceSrcRect(conversion, &from);
    SetDSequenceMatrix(conversion, &matrix);
    const PixMapForCodec data(*work_.pixels);
    return DecompressSequenceFrameS(conversion, data.record.baseAddr, (*conversion->description)->dataSize, 0,
                                    nullptr, nullptr);
  }
  const bool losesColors = work_.pixels->pixelSize >= 16 && pixels.pixelSize <= 8;
  // Cleared so that an error left from earlier drawing is not taken for one of this copy.
  LMSetGVErr(noErr);
  DoCopyBits(work_.pixels, &pixels, &from, &to, losesColors ? ditherMode : copyMode, nullptr, false, nullptr);
  return GVError();
}

// Fills what the compressor needs beyond the image with the colours of its last column and row. The image
// comes on top of it: where pixels share their colours, the last ones would mix with what lay there.
OSErr Compression::extendEdges(const Rect& from, const Rect& to) {
  const PixMap* pixels = *GetPortPixMap(sequence_->imageBuffer);
  const Rect& all = pixels->bounds;
  const auto before = [](std::int16_t edge) { return static_cast<std::int16_t>(edge - 1); };
  const auto repeat = [&](const Rect& edge, const Rect& place) -> OSErr {
    if (work_.fillBand) return (*work_.fillBand)(edge, place);
    LMSetGVErr(noErr);
    DoCopyBits(work_.pixels, pixels, &edge, &place, copyMode, nullptr, false, nullptr);
    return GVError();
  };
  const bool isWider = all.right > to.right;
  // The last band can be shorter than the buffer, and the rows left over are not read. So a higher
  // buffer counts only when the compressor asked for more height.
  const bool isHigher = sequence_->capabilities.extendHeight > 0 && all.bottom > to.bottom;
  const Rect column{from.top, before(from.right), from.bottom, from.right},
      row{before(from.bottom), from.left, from.bottom, from.right},
      corner{before(from.bottom), before(from.right), from.bottom, from.right};
  OSErr error = noErr;
  // The strips begin one pixel inside the image, which is then drawn over that part. For an image
  // 100 wide and 50 high in a buffer of 104 by 52, the column fills 99 to 103, the row 49 to 51,
  // and the corner the area where both meet.
  if (isWider) error = repeat(column, {to.top, before(to.right), to.bottom, all.right});
  if (isHigher && error == noErr) error = repeat(row, {before(to.bottom), to.left, all.bottom, to.right});
  if (isWider && isHigher && error == noErr) {
    error = repeat(corner, {before(to.bottom), before(to.right), all.bottom, all.right});
  }
  return error;
}

OSErr Compression::compress() {
  chooseSize();
  OSType format = parameters_.wantedPixelFormat;
  if (format == 0) format = static_cast<OSType>(sequence_->capabilities.wantedPixelSize);
  if (format == 0) format = static_cast<OSType>(sequence_->depth);
  takesSource_ = isAsWanted(format);
  // The pixels are in no need of a copy here, so the whole frame goes in one call that is both
  // first and last.
  if (takesSource_) return compressBand(*work_.pixels, sequence_->sourceRect, 0, true);
  if (const OSErr error = makeBandWorld(format)) return error;
  const PixMap& pixels = **GetPortPixMap(sequence_->imageBuffer);
  // At least one, or the loop below would not move on. A frame 100 high in a buffer of 32 rows
  // gives bands at 0, 32, 64 and 96, the last with 4 rows. When the buffer holds the whole frame,
  // there is one pass.
  const std::int32_t rows = std::max<std::int32_t>(pixels.bounds.bottom, 1);
  for (std::int32_t top = 0; top < size_.bottom; top += rows) {
    const std::int32_t bottom = std::min<std::int32_t>(top + rows, size_.bottom);
    if (const OSErr error = fillBand(top, bottom)) return error;
    const Rect band = rectOf(0, 0, bottom - top, size_.right);
    if (const OSErr error = compressBand(pixels, band, top, bottom == size_.bottom)) return error;
  }
  return noErr;
}

OSErr Compression::compressBand(const PixMap& pixels, const Rect& rect, std::int32_t top, bool isLast) {
  const PixMapForCodec source(pixels);
  PixMapHandle previous = sequence_->compression.previousFrame;
  if (!previous && sequence_->compression.previousBuffer)
    previous = GetPortPixMap(sequence_->compression.previousBuffer);
  const PixMap none{};
  const PixMapForCodec before(previous ? **previous : none);
  parameters_.source = source.record;
  parameters_.sourceRect = rect;
  // The lines are counted in the frame, while the rectangle is counted in the pixels handed over.
  // The second band of 32 rows has a rectangle from 0 to 32 and lines from 32 to 64.
  parameters_.startLine = top;
  parameters_.stopLine = top + rect.bottom - rect.top;
  constexpr std::uint32_t bands = codecConditionFirstBand | codecConditionLastBand;
  // The record is the same for all bands, and fillParameters has set both conditions. They are
  // removed first, so that a band in the middle carries neither.
  parameters_.conditionFlags &= ~bands;
  if (top == 0) parameters_.conditionFlags |= codecConditionFirstBand;
  if (isLast) parameters_.conditionFlags |= codecConditionLastBand;
  if (previous) parameters_.previous = before.record;
  // Set anew for each band, because the shift below would otherwise add up. The previous image is
  // there as a whole, so its rectangle has to move down with the band.
  parameters_.previousRect = sequence_->compression.previousRect;
  if (!isLast || top != 0) {
    parameters_.previousRect.top = static_cast<std::int16_t>(parameters_.previousRect.top + top);
  }
  SmartProgress progress{};
  if (!work_.completion && work_.progress && work_.progress->procedure) {
    progress.client = work_.progress;
    progress.port = sequence_->port;
    progress.device = GetGDevice();
    progress.startTime = TickCount();
    progress.opensAtOnce = sequence_->flags & frameReportsAtOnce;
    parameters_.progress = {SmartProgressProc, &progress};
  }
  // Only the last band may complete the frame. With an earlier one the client would be told while
  // bands are still to come.
  if (codecCompletes() && isLast) parameters_.completion = {SmartAsyncProc, sequence_};
  return static_cast<OSErr>(ImageCodecBandCompress(sequence_->codec, &parameters_));
}

// What the compressor got, once more.
void Compression::copyCompressed(const PixMap& to, const Rect& rect) {
  // Nothing was converted, so the client's own pixels are what the compressor read.
  if (takesSource_) {
    DoCopyBits(work_.pixels, &to, &sequence_->sourceRect, &rect, copyMode, nullptr, false, nullptr);
    return;
  }
  const PixMap& pixels = **GetPortPixMap(sequence_->imageBuffer);
  const std::int32_t rows = std::max<std::int32_t>(pixels.bounds.bottom, 1);
  // The last band is still being read.
  if (rows < size_.bottom && codecCompletes()) WaitSequenceDone(sequence_->codec, sequence_, false);
  for (std::int32_t top = 0; top < size_.bottom; top += rows) {
    const std::int32_t bottom = std::min<std::int32_t>(top + rows, size_.bottom);
    // A buffer smaller than the frame holds only the last band by now, so each band is made again
    // before it is copied. If that fails, the copy stays incomplete and the error is not passed
    // on.
    if (rows < size_.bottom && fillBand(top, bottom) != noErr) return;
    const Rect band = rectOf(0, 0, bottom - top, size_.right);
    Rect place = rectOf(top, 0, bottom, size_.right);
    // The destination may have another size or origin than the frame, so each band's place is
    // scaled into it.
    MapRect(&place, &size_, &rect);
    DoCopyBits(&pixels, &to, &band, &place, copyMode, nullptr, false, nullptr);
  }
}

void Compression::keep(std::int32_t dataSize) {
  if (takesFrames_) {
    constexpr std::uint16_t keeps = frameBecomesPrevious | compressedFrameBecomesPrevious;
    // Such a compressor goes on from its own last frame. If the client lets neither the source nor
    // the compressed frame become the previous one, the codec has moved further than the sequence,
    // and chooseKeyFrame makes the next frame a key frame.
    sequence_->compression.codecIsAhead = !(sequence_->flags & keeps);
    return;
  }
  const PixMap& pixels = takesSource_ ? *work_.pixels : **GetPortPixMap(sequence_->imageBuffer);
  keepFrame(sequence_, {formatOf(pixels), pixels.colorTable, size_, work_.data, dataSize, codecCompletes(),
                        [this](const PixMap& to, const Rect& rect) { copyCompressed(to, rect); }});
}

// Whoever stores the frame reads as much as the codec says. No format needs this much: there is nothing behind the
// frame in the buffer.
bool Compression::canHave(std::int32_t dataSize) const {
  constexpr std::int64_t mostForPixel = 64, mostBeside = 1 << 20;
  const Rect size = sizeOf(sequence_->sourceRect);
  // Computed in 64 bits, since 32767 by 32767 pixels at 64 bytes each go far beyond 32 bits. A
  // frame of 320 by 240 may have up to 4915200 + 1048576 = 5963776 bytes.
  const std::int64_t pixels = std::int64_t{size.right} * size.bottom;
  return dataSize >= 0 && dataSize <= pixels * mostForPixel + mostBeside;
}

OSErr Compression::run() {
  SequenceShared& shared = *sequence_->shared;
  // completeSilently is told apart by its address and is not copied. The codec may still finish by
  // itself then, with no client procedure in the shared record.
  const bool isReal = work_.completion && work_.completion != completeSilently;
  shared.reported = 0;
  shared.completion = isReal ? *work_.completion : ICMCompletionProcRecord{};
  const CodecThreadState* thread = ICMGetPerThreadStorage();
  // Looked at once, before any work. A cancelled frame still gets its report and its progress call
  // below.
  OSErr error = thread && thread->isCancelled ? codecAborted : noErr;
  // Must precede the key frame decision, which compares the previous frame's colours with those
  // chosen here.
  if (error == noErr) error = chooseColors();
  if (error == noErr) {
    chooseKeyFrame();
    fillParameters();
    error = chooseCompressor();
  }
  // It would be in the picture.
  if (error == noErr && shared.shieldsCursor) SetDAsync(sequence_, true);
  if (error == noErr) {
    // These stand before the codec is called, as it may complete the frame before the call
    // returns.
    sequence_->framesAreOutstanding = sequence_->codecMayBeBusy = true;
    sequence_->compression.codecIsAhead = takesFrames_;  // also when it fails
    error = takesFrames_ ? compressWholeFrame(sequence_, work_, &parameters_) : compress();
  }
  // A codec that completes by itself may not have finished, and with a flush procedure the buffer
  // does not hold the whole frame. The size then counts as zero and passes the check.
  const bool hasData = !codecCompletes() && !sequence_->flushProc.procedure;
  const std::int32_t dataSize = hasData ? parameters_.dataSize : 0;
  if (error == noErr && !canHave(dataSize)) error = codecCannotDoIt;
  // The codec may still be using the pixels, the data and the buffer, so the wait comes before the
  // frame is kept and reported.
  if (error == noErr && !codecCompletes()) WaitSequenceDone(sequence_->codec, sequence_, false);
  // Before the client hears of the frame, who may draw the next one there, or give up pixels and data.
  if (error == noErr) keep(dataSize);
  // On an error the frame is reported here even if the codec could complete by itself.
  if (error != noErr || !codecCompletes()) {
    SmartAsyncProc(error, sourceIsDone | destinationIsDone, sequence_);
  }
  if (work_.progress && work_.progress->procedure) work_.progress->procedure(2, 0, work_.progress->refCon);
  return error;
}

}  // namespace

// The object lasts for this call only. What the next frame needs, such as buffers, colours and the
// key frame count, is in the sequence.
OSErr DoBandedCompress(ICMSequence sequence, const CompressionWork& work) {
  return Compression(sequence, work).run();
}
