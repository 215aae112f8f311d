#include "video_decoder.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <utility>

#include "handler.h"
#include "host/clock.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/image_descriptions.h"
#include "render.h"

namespace {

// No format lets a frame wait for more than 16 others.
constexpr int mostKept = 16;

// So long a program's window may stand still, and so long a picture that plays.
constexpr std::uint64_t longestTurn = 50'000'000, longestStandstill = 250'000'000;

// The frame itself may be all right: it is tried once more.
bool comesAgain(OSErr error) { return error == dataStillArriving || error == memFullErr; }

// Frames of one run may lie in several files, and each may state its length: the codec goes on all the same.
bool describeSameImages(Handle a, Handle b) {
  constexpr Size head = sizeof(ImageDescription);
  const Size size = QRMemGetHandleSize(a);
  if (size != QRMemGetHandleSize(b) || size < head) return false;
  ImageDescription first, second;
  std::memcpy(&first, *a, head);
  std::memcpy(&second, *b, head);
  second.dataRefIndex = first.dataRefIndex;
  second.dataSize = first.dataSize;
  return std::memcmp(&first, &second, head) == 0 && std::equal(*a + head, *a + size, *b + head);
}

}  // namespace

std::int64_t VideoDecoder::timeOf(std::int64_t sample) const {
  return handler_.samples().displayTimeOf(sample);
}

OSErr VideoDecoder::render(const ShownSample& shown, Picture* picture) {
  const std::int64_t sample = shown.number, time = timeOf(sample);
  const bool goesBack = wanted_ != 0 && time < timeOf(wanted_);
  if (findKept(sample) == kept_.end() && last_.sample != sample) {
    goTo(sample);
    if (const OSErr error = decodeUpTo(shown, goesBack)) {
      if (!shown.canComeLater || !isLatestWanted(sample)) return error;
      takenAt_ = HostNanoseconds();
      return last_.copyTo(picture);
    }
  }
  takenAt_ = HostNanoseconds();
  wanted_ = sample;
  if (!goesBack) dropBefore(time);
  const auto kept = findKept(sample);
  return (kept != kept_.end() ? *kept : last_).copyTo(picture);
}

// Frames are not decompressed in the order in which they are shown: the film must not go back and forth.
bool VideoDecoder::isLatestWanted(std::int64_t wanted) const {
  const Display& display = handler_.display;
  const auto distance = [&](std::int64_t sample) { return std::abs(timeOf(sample) - timeOf(wanted)); };
  return display.isDecoding && display.rate > 0 && HostNanoseconds() - takenAt_ >= longestStandstill &&
         last_.sample != 0 && last_.error == noErr &&
         (display.sample == 0 || distance(last_.sample) < distance(display.sample));
}

// Goes on where that leads to the sample, or begins at a key frame.
void VideoDecoder::goTo(std::int64_t sample) {
  const std::int64_t start = handler_.samples().decodingStart(sample, timeOf(sample));
  if (start_ != 0 && start_ <= start && next_ >= start && next_ <= sample) return;
  // Codecs keep frames for those that build on them, and would take some of the other place for those of this
  // one.
  const bool othersBuildOnIt = handler_.samples().syncSampleAtOrBehind(start + 1) != start + 1;
  if (sequence_ && next_ != start && othersBuildOnIt) CDSequenceEnd(std::exchange(sequence_, nullptr));
  start_ = next_ = start;
}

// A frame that is damaged does not take those behind it along; many of them do.
OSErr VideoDecoder::decodeUpTo(const ShownSample& shown, bool goesBack) {
  const std::int64_t wanted = shown.number, time = timeOf(wanted), startTime = timeOf(start_), first = next_;
  const std::uint64_t begin = HostNanoseconds();
  int failures = 0;
  for (; next_ <= wanted; ++next_) {
    if (shown.canComeLater && next_ != first && HostNanoseconds() - begin >= longestTurn) {
      handler_.display.isDecoding = true;
      return dataStillArriving;
    }
    // What is shown before the first frame builds on others before that.
    if (timeOf(next_) < startTime && startTime <= time) continue;
    const OSErr error = decode(next_, shown.waits);
    failures = error == noErr ? 0 : failures + 1;
    if (comesAgain(error) || failures > mostKept) return error;
    last_.sample = next_;
    last_.error = error;
    if (next_ != wanted && (timeOf(next_) > time || (goesBack && next_ > wanted - mostKept))) keepLast(time);
  }
  return noErr;
}

OSErr VideoDecoder::decode(std::int64_t sample, bool waits) {
  OwnedHandle description;
  Handle data = data_.release();
  const OSErr error = readSample(&handler_, sample, description.out(), &data, waits);
  data_.reset(data);
  if (error != noErr) return error;
  // One without data changes nothing, and a codec would take its size for one that is not known.
  if (QRMemGetHandleSize(data_) == 0) return sample == start_ ? OSErr{damagedFrame} : last_.error;
  last_.sample = 0;
  return decompress(description);
}

OSErr VideoDecoder::decompress(Handle description) {
  if (!sequence_ || !description_ || !describeSameImages(description_, description)) {
    if (const OSErr error = begin(description)) return error;
  }
  const HandleLock lock(data_);
  return DecompressSequenceFrameS(sequence_, *Handle{data_},
                                  static_cast<std::int32_t>(QRMemGetHandleSize(data_)), 0, nullptr, nullptr);
}

OSErr VideoDecoder::begin(Handle description) {
  if (sequence_) CDSequenceEnd(std::exchange(sequence_, nullptr));
  const auto image = reinterpret_cast<ImageDescriptionHandle>(description);
  const std::int16_t width = (*image)->width, height = (*image)->height;
  if (width <= 0 || height <= 0) return paramErr;
  if (const OSErr error = last_.picture.create(width, height, handler_.display.format)) return error;
  constexpr std::uint32_t usualQuality = 0x200;
  const OSErr error = DecompressSequenceBegin(&sequence_, image, last_.picture.world(), nullptr, nullptr,
                                              nullptr, 0, nullptr, 0, usualQuality, anyCodec);
  if (error != noErr) return error;
  Handle copy = description;
  description_.reset(QRMemHandToHand(&copy) == noErr ? copy : nullptr);
  return noErr;
}

void VideoDecoder::forget() {
  if (sequence_) CDSequenceEnd(std::exchange(sequence_, nullptr));
  description_.reset();
  kept_.clear();
  spare_.clear();
  last_.picture.clear();
  start_ = next_ = last_.sample = wanted_ = 0;
}

// --- Frames that were made on the way

VideoDecoder::Frames::iterator VideoDecoder::findKept(std::int64_t sample) {
  return std::find_if(kept_.begin(), kept_.end(),
                      [sample](const Frame& frame) { return frame.sample == sample; });
}

// Where there are too many, the one that is farthest in time goes. Without the memory for it, a frame is
// decompressed again.
void VideoDecoder::keepLast(std::int64_t wantedTime) {
  if (findKept(last_.sample) != kept_.end()) return;
  const auto isNearer = [&](const Frame& a, const Frame& b) {
    return std::abs(timeOf(a.sample) - wantedTime) < std::abs(timeOf(b.sample) - wantedTime);
  };
  if (std::ssize(kept_) == mostKept) drop(std::max_element(kept_.begin(), kept_.end(), isNearer));
  if (spare_.empty()) spare_.emplace_back();
  Frame& copy = spare_.front();
  if (last_.error == noErr && copy.picture.copy(last_.picture) != noErr) return;
  copy.sample = last_.sample;
  copy.error = last_.error;
  kept_.splice(kept_.end(), spare_, spare_.begin());
}

void VideoDecoder::drop(Frames::iterator frame) {
  spare_.clear();
  spare_.splice(spare_.begin(), kept_, frame);
}

void VideoDecoder::dropBefore(std::int64_t time) {
  for (auto frame = kept_.begin(); frame != kept_.end();) {
    const auto next = std::next(frame);
    if (timeOf(frame->sample) < time) drop(frame);
    frame = next;
  }
}
