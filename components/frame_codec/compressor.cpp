// The compressor. It holds a frame back until the next one is there, which then comes first, so that the one
// between can be predicted from both.
//
// It goes over a film three times if it may: first it notes how large each frame is with every shift, then
// with the shift that suits the data rate, and then it emits the frames.
#include <algorithm>
#include <array>
#include <cstring>
#include <deque>

#include "codec.h"
#include "coding.h"
#include "host/mirel/data.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/compressor_frames.h"
#include "kinemo/errors.h"
#include "kinemo/multi_pass_storage.h"
#include "rate.h"
#include "shared/storage.h"
#include "shared/whole_call.h"

namespace {

using Source = Owned<ICMCompressorSourceFrameRef>;
using Shifts = std::array<Big<std::uint32_t>, mostShift + 1>;

// What a pass notes of a frame, under its display time: the sizes with each shift, or with the one that was
// used, and how long it lasts in milliseconds.
struct Note {
  // Each size counts the head as well as the code. In the first pass entry i is the size with
  // shift i. In later reading passes all entries hold the same number, so think() can read any of
  // them.
  Shifts sizes;
  Big<std::uint32_t> duration;
};

// Frames go from encode() into waiting_ in coding order, and drain() passes them one by one to
// code(). That fits each to the data rate, emits or notes it, and makes the coded picture a
// reference for the next. beginPass(), endPass() and think() wrap this path when the film is gone
// over several times.
class Compressor {
 public:
  OSErr prepare(ICMCompressorSessionRef session, ICMCompressionSessionOptionsRef options,
                ImageDescriptionHandle description, MRDictionaryRef* attributes);
  OSErr encode(ICMCompressorSourceFrameRef frame);
  OSErr complete();
  OSErr beginPass(std::uint32_t mode, ICMMultiPassStorageRef storage);
  OSErr endPass();
  OSErr think(ICMMultiPassStorageRef storage, bool* isDone, std::uint32_t* mode);

 private:
  struct Waiting {
    Source frame;
    std::uint16_t kind;
  };
  struct Coded {
    Picture picture;
    std::string code;
    int shift;
  };

  template <typename Value>
  Value option(OSType property) const;
  RateControl newRate() const;
  bool mustBeKey(ICMCompressorSourceFrameRef frame);
  OSErr drain();
  OSErr code(const Waiting& next);
  Coded fit(const Picture& source, std::uint16_t kind, double duration) const;
  OSErr note(ICMCompressorSourceFrameRef frame, const Picture& source, std::uint16_t kind, const Coded& coded,
             double duration);
  OSErr emit(ICMCompressorSourceFrameRef frame, std::uint16_t kind, const Coded& coded);

  ICMCompressorSessionRef session_ = nullptr;
  Owned<ICMCompressionSessionOptionsRef> options_;
  int width_ = 0, height_ = 0;
  // These are pictures as a reader will have them, not the sources, so that errors of coding do
  // not add up from frame to frame.
  References references_;
  // At most one frame, which has not been queued yet because its kind depends on what follows it.
  Source held_;
  std::deque<Waiting> waiting_;
  bool isDraining_ = false;
  RateControl rate_;
  // Frames since the last key frame. -1 means that there was none, which makes the next frame a
  // key frame.
  std::int32_t sinceKey_ = -1;

  // A client that never begins a pass gets its frames emitted.
  std::uint32_t mode_ = passEmitsFrames;
  Owned<ICMMultiPassStorageRef> storage_;
  // Passes that have ended. While it is 0, prepare() takes the shift from the quality and note()
  // tries every shift.
  int passes_ = 0;
  // The finest shift that fit() tries. It may go coarser for a single frame without changing this.
  int shift_ = 0;
  double length_ = 0;      // of the film, in seconds
  bool isTooLow_ = false;  // the rate, for pictures as coarse as were tried
};

// The value starts as zero, so without options numbers are 0 and flags are false. With no 'p ok',
// for example, every frame becomes a key frame.
template <typename Value>
Value Compressor::option(OSType property) const {
  Value value{};
  if (options_)
    ICMCompressionSessionOptionsGetProperty(options_, 'icso', property, sizeof value, &value, nullptr);
  return value;
}

// The count of limits is asked for first, so that the vector has room when they are fetched.
// length_ and isTooLow_ come from think(), so a rate made before it ran does not know the film.
RateControl Compressor::newRate() const {
  std::vector<ICMDataRateLimit> limits(option<std::uint32_t>('har#'));
  if (!limits.empty()) {
    ICMCompressionSessionOptionsGetProperty(options_, 'icso', 'hard',
                                            static_cast<std::uint32_t>(limits.size() * sizeof limits[0]),
                                            limits.data(), nullptr);
  }
  return {static_cast<double>(option<std::int32_t>('aver')), length_, isTooLow_, std::move(limits)};
}

OSErr Compressor::prepare(ICMCompressorSessionRef session, ICMCompressionSessionOptionsRef options,
                          ImageDescriptionHandle description, MRDictionaryRef* attributes) {
  session_ = session;
  options_ = Owned<ICMCompressionSessionOptionsRef>::retained(options);
  width_ = (*description)->width;
  height_ = (*description)->height;
  // Sizes of frames are handed on in 32 bits. 8192 by 8192 pixels need at most 2,013,265,984 bytes
  // and pass; 10000 by 10000 would need some 3,000,000,000 and are refused.
  if (longestCode(width_, height_) > INT32_MAX) return codecCannotDoIt;
  // After a pass the shift is think()'s choice, and preparing again must not put the one from the
  // quality in its place.
  if (passes_ == 0) {
    const std::uint32_t quality = std::min<std::uint32_t>((*description)->spatialQuality, 1024);
    // Quality 1024 gives shift 0, 512 gives 2 and 0 gives 4; the coarser ones up to 7 are left to
    // fit() and think(). The limit of 1024 above keeps the unsigned difference from wrapping.
    shift_ = static_cast<int>((1024 - quality) / 256);
    rate_ = newRate();
  }
  // In the same order as the keys below. Asking for 32 bits and the exact size lets readPixels()
  // copy rows without converting them.
  const std::int32_t values[] = {32, width_, height_};
  const MRStringRef keys[] = {kVIPixelBufferPixelFormatTypeKey, kVIPixelBufferWidthKey,
                              kVIPixelBufferHeightKey};
  const Owned<MRMutableDictionaryRef> wanted(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  if (!wanted) return memFullErr;
  for (std::size_t i = 0; i < std::size(keys); ++i) {
    const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberSInt32, &values[i]));
    if (!number) return memFullErr;
    MRDictionarySetValue(wanted, keys[i], number);
  }
  *attributes = MRRetain(wanted.get());
  return noErr;
}

// Call this once for each frame, as it also counts. With 'kyfr' at 3 the count runs 0, 1, 2 and
// the next frame is a key frame again, so frames 0, 3 and 6 are; with 0 there is no such limit.
bool Compressor::mustBeKey(ICMCompressorSourceFrameRef frame) {
  const ICMCompressionFrameOptionsRef options = ICMCompressorSourceFrameGetFrameOptions(frame);
  const std::int32_t most = option<std::int32_t>('kyfr');
  const bool isKey = sinceKey_ < 0 || (most > 0 && sinceKey_ + 1 >= most) || !option<bool>('p ok') ||
                     ICMCompressionFrameOptionsGetForceKeyFrame(options) ||
                     ICMCompressionFrameOptionsGetFrameType(options) == keyFrameType;
  sinceKey_ = isKey ? 0 : sinceKey_ + 1;
  return isKey;
}

// Turns display order into coding order. If B frames are allowed, frames 1 to 5 are queued as I1,
// P3, B2, P5, B4: 2 is held until 3 is there, and 4 until 5.
OSErr Compressor::encode(ICMCompressorSourceFrameRef frame) {
  // Kept from before mustBeKey() counts this frame, to be restored if the frame does not get in.
  const std::int32_t sinceKey = sinceKey_;
  const Source source = Source::retained(frame);
  if (mustBeKey(frame)) {
    // Whoever begins at the key frame must not need what comes before it.
    if (held_) waiting_.push_back({std::exchange(held_, {}), 'P'});
    waiting_.push_back({source, 'I'});
  } else if (held_) {
    // The later frame goes first, since the one between is predicted from it too.
    waiting_.push_back({source, 'P'});
    waiting_.push_back({std::exchange(held_, {}), 'B'});
  } else if (option<bool>('b ok')) {
    // Nothing is coded yet. The frame comes out with the next one or in complete().
    held_ = source;
    return noErr;
  } else {
    waiting_.push_back({source, 'P'});
  }
  // This call came from within an emission. The loop in drain() further up the stack will reach
  // the new entries.
  if (isDraining_) return noErr;
  const OSErr error = drain();
  // After a drain without error the queue is empty and nothing is found. If code() failed before
  // it removed its frame, this one may still be there; the client hears of the error, so the frame
  // must not turn up later as well.
  const auto own = std::find_if(waiting_.begin(), waiting_.end(),
                                [&](const Waiting& each) { return each.frame == source; });
  if (own != waiting_.end()) {
    // It is not in, and no other frame comes before the one that was held back.
    waiting_.erase(own);
    for (Waiting& each : waiting_) each.kind = 'P';
    // If the lost frame was to be a key frame, the next one will be asked the same question with
    // the same count and becomes the key frame instead.
    sinceKey_ = sinceKey;
  }
  return error;
}

// A frame still held has no later one to be predicted from, so it goes as 'P'. endPass() uses this
// too.
OSErr Compressor::complete() {
  if (held_) waiting_.push_back({std::exchange(held_, {}), 'P'});
  return drain();
}

// Whoever receives a frame may bring the next one at once: that waits behind those that are here.
OSErr Compressor::drain() {
  if (isDraining_) return noErr;
  // Clears the flag on every way out, also when an exception leaves the loop. If it stayed set,
  // encode() would only queue frames from then on.
  const struct Draining {
    bool& is;
    explicit Draining(bool& flag) : is(flag) { is = true; }
    ~Draining() { is = false; }
  } draining(isDraining_);
  // This ends because code() removes the front frame whenever it returns noErr. After an error the
  // remaining frames stay for the next drain.
  while (!waiting_.empty()) {
    if (const OSErr error = code(waiting_.front())) return error;
  }
  return noErr;
}

// The picture must already have its size, which decides how many rows are read. The buffer's rows
// may be longer than the picture's, so the two advance by different steps.
OSErr readPixels(VIPixelBufferRef buffer, Picture* picture) {
  if (!buffer) return paramErr;
  if (const OSErr error = VIPixelBufferLockBaseAddress(buffer, 0)) return error;
  const auto* row = static_cast<const char*>(VIPixelBufferGetBaseAddress(buffer));
  for (std::size_t at = 0; at < picture->bytes.size(); at += picture->rowBytes()) {
    std::memcpy(&picture->bytes[at], row, picture->rowBytes());
    row += VIPixelBufferGetBytesPerRow(buffer);
  }
  return VIPixelBufferUnlockBaseAddress(buffer, 0);
}

// A duration of 1001 at scale 30000 gives about 0.0334. If either is missing the answer is 0.
double secondsOf(ICMCompressorSourceFrameRef frame) {
  TimeValue64 duration = 0;
  TimeScale scale = 0;
  ICMCompressorSourceFrameGetDisplayTimeStampAndDuration(frame, nullptr, &duration, &scale, nullptr);
  return duration > 0 && scale > 0 ? static_cast<double>(duration) / scale : 0;
}

// The next frame goes, also when its client does not like it; when memory is short it stays.
OSErr Compressor::code(const Waiting& next) {
  // next lies in waiting_ and ends with pop_front() below, so the frame gets a reference of its
  // own.
  const Source frame = next.frame;
  Picture source{width_, height_, {}};
  source.bytes.resize(source.rowBytes() * static_cast<std::size_t>(height_));
  if (const OSErr error = readPixels(ICMCompressorSourceFrameGetPixelBuffer(frame), &source)) return error;
  // Without the pictures it would be predicted from, the frame is coded by itself.
  const std::uint16_t kind = references_.serve(next.kind, width_, height_) ? next.kind : std::uint16_t{'I'};
  const double duration = secondsOf(frame);
  Coded coded = fit(source, kind, duration);
  const OSErr error =
      mode_ & passEmitsFrames ? emit(frame, kind, coded) : note(frame, source, kind, coded, duration);
  // Nothing has been spent or replaced up to here, so the same frame can be tried again. After
  // other errors it counts as gone, and the error is still reported.
  if (error == memFullErr) return error;
  rate_.spend(static_cast<double>(sizeof(FrameHead) + coded.code.size()), duration);
  // Only now, because fit() and note() need the references from before this frame.
  references_.take(std::move(coded.picture), kind);
  waiting_.pop_front();
  return error;
}

// As fine as the data rate allows. If nothing else helps, a frame looks like those before it.
Compressor::Coded Compressor::fit(const Picture& source, std::uint16_t kind, double duration) const {
  // The head is paid for from the same allowance, so only the rest is there for code.
  const double allowance = rate_.allowance(duration, sizeof(FrameHead)) - double{sizeof(FrameHead)};
  Coded coded;
  // With shift_ at 2, an allowance of 6000 and codes of 9000, 7000 and 5000 bytes, the third try
  // ends it with shift 4.
  for (coded.shift = shift_;; ++coded.shift) {
    coded.picture = encodePicture(source, kind, references_, coded.shift, &coded.code);
    if (static_cast<double>(coded.code.size()) <= allowance) return coded;
    if (coded.shift == mostShift) break;
  }
  // A key frame has nothing to fall back on and keeps the coarsest code even if that is too large.
  // Others get empty code, which costs just the head; decoding it here yields the picture that the
  // reader will have, so that the next prediction starts from the same one.
  if (kind != 'I') {
    coded.code.clear();
    decodePicture({}, formatVersion, kind, references_, coded.shift, &coded.picture);
  }
  return coded;
}

OSErr Compressor::note(ICMCompressorSourceFrameRef frame, const Picture& source, std::uint16_t kind,
                       const Coded& coded, double duration) {
  // Fractions of a millisecond are dropped: a thirtieth of a second is noted as 33.
  Note note{{}, static_cast<std::uint32_t>(duration * 1000)};
  std::string code = coded.code;
  for (int shift = 0; shift <= mostShift; ++shift) {
    // All shifts are tried against the same references, so the sizes differ by the shift alone.
    // Later passes note the code that fit() made.
    if (passes_ == 0) encodePicture(source, kind, references_, shift, &code);
    note.sizes[static_cast<std::size_t>(shift)] = static_cast<std::uint32_t>(sizeof(FrameHead) + code.size());
  }
  TimeValue64 time = 0;
  ICMCompressorSourceFrameGetDisplayTimeStampAndDuration(frame, &time, nullptr, nullptr, nullptr);
  const Owned<MRDataRef> data(MRDataCreate(nullptr, &note, sizeof note));
  return data ? ICMMultiPassStorageSetDataAtTimeStamp(storage_, time, 0, data) : memFullErr;
}

OSErr Compressor::emit(ICMCompressorSourceFrameRef frame, std::uint16_t kind, const Coded& coded) {
  // At 1920 by 1080 a strip has 131072 / 1920 = 68 rows, so there are several and the version is
  // 4. At 320 by 240 it could have 409, so one is enough and the version is 3.
  const FrameHead head{frameMark,
                       versionFor(width_, height_),
                       kind,
                       static_cast<std::uint16_t>(width_),
                       static_cast<std::uint16_t>(height_),
                       static_cast<std::uint16_t>(coded.shift),
                       0,
                       static_cast<std::uint32_t>(coded.code.size())};
  Owned<ICMEncodedFrame> encoded;
  const OSErr error = ICMEncodedFrameCreateMutable(
      session_, frame, static_cast<std::uint32_t>(sizeof head + coded.code.size()), encoded.out());
  if (error != noErr) return error;
  std::uint8_t* const data = ICMEncodedFrameGetDataPtr(encoded);
  std::memcpy(data, &head, sizeof head);
  std::copy(coded.code.begin(), coded.code.end(), data + sizeof head);
  constexpr std::uint32_t needsOthers = 1;
  // Only a key frame can be shown without others, which is what lets a reader start there.
  ICMEncodedFrameSetMediaSampleFlags(encoded, kind == 'I' ? 0 : needsOthers);
  ICMEncodedFrameSetFrameType(encoded, kind);
  return ICMCompressorSessionEmitEncodedFrame(session_, encoded, 1, &frame);
}

// --- Passes

OSErr Compressor::beginPass(std::uint32_t mode, ICMMultiPassStorageRef storage) {
  // Each pass begins the film anew, so no picture, frame or count may remain from the last one.
  // The shift, the length and the number of passes do remain, being what the passes have found
  // out.
  mode_ = mode;
  storage_ = Owned<ICMMultiPassStorageRef>::retained(storage);
  references_ = {};
  held_.reset();
  waiting_.clear();
  sinceKey_ = -1;
  // The options' limits apply only where frames are emitted.
  rate_ = mode & passEmitsFrames ? newRate() : RateControl();
  return noErr;
}

OSErr Compressor::endPass() {
  // The held frame still belongs to this pass, so it must be coded before the count and the mode
  // change.
  const OSErr error = complete();
  ++passes_;
  mode_ = passEmitsFrames;
  return error;
}

// The first two passes only read. After the first, this picks the finest shift from shift_ upwards
// whose total fits the average rate; after the second it corrects that by one step at most.
OSErr Compressor::think(ICMMultiPassStorageRef storage, bool* isDone, std::uint32_t* mode) {
  *isDone = true;
  *mode = passes_ < 2 ? passReadsOnly : passEmitsFrames;
  // Before the first pass there are no notes, and after the third the choice stands.
  if (passes_ == 0 || passes_ > 2) return noErr;
  std::array<double, mostShift + 1> sizes{};
  double length = 0;
  std::int64_t time = 0;
  for (OSErr error = ICMMultiPassStorageGetTimeStamp(storage, 0, firstTimeStamp, &time);
       error == noErr && time != -1;
       error = ICMMultiPassStorageGetTimeStamp(storage, time, nextTimeStamp, &time)) {
    Owned<MRDataRef> data;
    if (const OSErr failure = ICMMultiPassStorageCopyDataAtTimeStamp(storage, time, 0, data.out()))
      return failure;
    Note note;
    // An entry that is absent or not of this size is no note and is passed over.
    if (!data || MRDataGetLength(data) != sizeof note) continue;
    std::memcpy(&note, MRDataGetBytes(data), sizeof note);
    for (std::size_t i = 0; i < sizes.size(); ++i) sizes[i] += note.sizes[i];
    length += note.duration / 1000.0;
  }
  length_ = length;
  const double most = option<std::int32_t>('aver') * length;
  // Without an average rate or a length there is nothing to compare with, and the shift stays.
  if (most <= 0) return noErr;
  // The second pass has noted the one size that counts.
  isTooLow_ = sizes[mostShift] > most;
  // At 100,000 bytes a second, 60 seconds may take 6,000,000. Totals of 9,000,000, 7,000,000 and
  // 5,500,000 for shifts 0, 1 and 2 lead from 0 to 2.
  while (shift_ < mostShift && sizes[static_cast<std::size_t>(shift_)] > most) {
    ++shift_;
    // The second pass noted one size under every shift, so without this the loop would run on to
    // the coarsest.
    if (passes_ == 2) break;
  }
  return noErr;
}

// --- Calls

OSErr prepare(Compressor* self, ICMCompressorSessionRef session, ICMCompressionSessionOptionsRef options,
              ImageDescriptionHandle description, Word, MRDictionaryRef* attributes) {
  if (!description || !*description || !attributes) return paramErr;
  return withoutExceptions([&] { return self->prepare(session, options, description, attributes); });
}
OSErr encode(Compressor* self, ICMCompressorSourceFrameRef frame, std::uint32_t) {
  return withoutExceptions([&] { return self->encode(frame); });
}
OSErr complete(Compressor* self, ICMCompressorSourceFrameRef, std::uint32_t) {
  return withoutExceptions([&] { return self->complete(); });
}
// 640 by 480 gives 20 + 64 + 30 * 307200 = 9,216,084. A rect turned inside out counts as empty,
// and the sum is made in 64 bits before it is capped.
OSErr getMostBytes(Word, PixMapHandle, const Rect* rect, std::int16_t, std::uint32_t, std::int32_t* size) {
  if (!rect || !size) return paramErr;
  const int width = std::max(rect->right - rect->left, 0), height = std::max(rect->bottom - rect->top, 0);
  *size = static_cast<std::int32_t>(
      std::min<std::uint64_t>(sizeof(FrameHead) + longestCode(width, height), INT32_MAX));
  return noErr;
}
OSErr getMostBytesWithSources(Word self, PixMapHandle pixels, const Rect* rect, std::int16_t depth,
                              std::uint32_t quality, Word, std::int32_t* size) {
  return getMostBytes(self, pixels, rect, depth, quality, size);
}
OSErr beginPass(Compressor* self, std::uint32_t mode, std::uint32_t, ICMMultiPassStorageRef storage) {
  return withoutExceptions([&] { return self->beginPass(mode, storage); });
}
OSErr endPass(Compressor* self) {
  return withoutExceptions([&] { return self->endPass(); });
}
OSErr think(Compressor* self, ICMMultiPassStorageRef storage, bool* isDone, std::uint32_t* mode) {
  if (!isDone || !mode) return paramErr;
  return withoutExceptions([&] { return self->think(storage, isDone, mode); });
}

}  // namespace

std::span<const ComponentOperation> compressorOperations() {
  // Static, because the span that is returned only points to it.
  static constexpr ComponentOperation operations[] = {
      {openComponentSelector, receiveCall<makeStorage<Compressor>>},
      {closeComponentSelector, receiveCall<deleteStorage<Compressor>>},
      {ImageCodecGetCodecInfoSelector, receiveWhole<describeCodec>},
      {ImageCodecGetMaxCompressionSizeSelector, receiveCall<getMostBytes>},
      {ImageCodecGetMaxCompressionSizeWithSourcesSelector, receiveCall<getMostBytesWithSources>},
      {ImageCodecPrepareToCompressFramesSelector, receiveCall<prepare>},
      {ImageCodecEncodeFrameSelector, receiveCall<encode>},
      {ImageCodecCompleteFrameSelector, receiveCall<complete>},
      {ImageCodecBeginPassSelector, receiveCall<beginPass>},
      {ImageCodecEndPassSelector, receiveCall<endPass>},
      {ImageCodecProcessBetweenPassesSelector, receiveCall<think>},
  };
  return operations;
}
