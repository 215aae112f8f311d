#include "video_decoder.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <utility>

#include "handler.h"
#include "host/clock.h"
#include "host/drop_error.h"
#include "kinemo/calls/standard.h"
#include "kinemo/decoding_ahead.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/movie_time.h"
#include "kinemo/own_plug_ins/missing_pixels.h"
#include "kinemo/sequence_parameters.h"
#include "kinemo/tracks.h"
#include "render.h"

namespace {

// No format lets a frame wait for more than 16 others.
constexpr int mostKept = 16;
// Where pictures are shown in another order, so many come and go at a time.
constexpr int mostSpare = 3;

// So long a program's window may stand still, and so long a picture that plays.
constexpr std::uint64_t longestTurn = 50'000'000, longestStandstill = 250'000'000;

// So long no picture comes from a codec that still works.
constexpr std::uint64_t longestPause = 2'000'000'000;

// Where a codec cannot decode ahead, another film may have ended by then, or a damaged part may have passed.
constexpr std::uint64_t pauseBetweenTries = 1'000'000'000;

// Between the last frame of a clip and its picture a codec can come so far in the next one. Behind a longer way another
// codec is there sooner, which begins earlier.
constexpr std::int64_t shortLead = 32;

// The codec begins at a key frame, which is so near that nobody minds.
constexpr std::int64_t shortWay = 64;

// Smaller films need no more than this thread has.
bool isLarge(Handle description) {
  constexpr int mostPixels = 1920 * 1200;
  if (QRMemGetHandleSize(description) < static_cast<Size>(sizeof(ImageDescription))) return false;
  const ImageDescription& image = **reinterpret_cast<ImageDescriptionHandle>(description);
  return image.width * image.height > mostPixels;
}

OSErr openSequence(ImageDescriptionHandle image, OSType format, Picture* picture, ICMSequence* sequence) {
  if (const OSErr error = picture->create((*image)->width, (*image)->height, format)) return error;
  constexpr std::uint32_t usualQuality = 0x200;
  return DecompressSequenceBegin(sequence, image, picture->world(), nullptr, nullptr, nullptr, 0, nullptr, 0,
                                 usualQuality, anyCodec);
}

// Before a key frame. False: the codec keeps what it has, and needs all frames behind that.
bool forgetsFrames(ICMSequence sequence) {
  ComponentInstance codec = nullptr;
  const std::uint8_t isTrue = 1;
  return sequence && ICMSequenceGetInfo(sequence, sequenceCodec, &codec) == noErr && codec &&
         KMSetComponentProperty(codec, decodingAhead, nothingFollowsFrames, sizeof isTrue, &isTrue) == noErr;
}

// The frame itself may be all right: it is tried once more. A file that was cut short can be made whole again.
bool comesAgain(OSErr error) {
  return error == dataStillArriving || error == memFullErr || error == eofErr || error == unresolvedDataRef;
}

}  // namespace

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

std::int64_t VideoDecoder::timeOf(std::int64_t sample) const {
  return handler_.samples().displayTimeOf(sample);
}

OSErr VideoDecoder::render(const ShownSample& shown, Picture* picture) {
  const std::int64_t sample = shown.number;
  const bool plays =
      shown.canComeLater && handler_.display.rate > 0 && shown.shownSince != UpcomingPictures::noOther;
  if (picture == &handler_.display.picture && usesUpcoming(shown, plays)) {
    if (takeUpcoming(shown, plays, picture)) return noErr;
    // A codec without memory makes nothing, and needs much of what there is.
    if (upcoming_->lack(sample) && HostNanoseconds() - takenAt_ >= longestPause) {
      upcoming_->end();
      asksAgainAt_ = HostNanoseconds() + 10 * pauseBetweenTries;
    } else if (shown.canComeLater && !isBetterHere(sample)) {
      handler_.display.isDecoding = !upcoming_->waitForData(sample);
      return dataStillArriving;
    }
  }
  if (picture != &handler_.display.picture && isDue(sample) && upcoming_->takeNow(sample, picture) &&
      makeLargeEnough(picture) == noErr)
    return noErr;
  const bool isThere = findKept(sample) != kept_.end() || (last_.sample == sample && last_.hasPicture);
  if (!isThere) {
    goTo(sample);
    if (const OSErr error = decodeUpTo(shown)) {
      if (!shown.canComeLater || !isLatestWanted(shown)) return error;
      takenAt_ = HostNanoseconds();
      latest_ = last_.sample;
      return picture->copy(last_.picture);
    }
  }
  takenAt_ = HostNanoseconds();
  const bool goesOn = !goesBackTo(sample);
  wanted_ = latest_ = sample;
  const auto kept = findKept(sample);
  const OSErr error = hand(kept != kept_.end() ? *kept : last_, picture);
  if (goesOn) dropUnneeded();
  return error;
}

// Whether a sample can be taken from what is made ahead, since the window has passed all before it. Nothing is left here to
// decode it from.
bool VideoDecoder::isDue(std::int64_t sample) const {
  if (!upcoming_->leadTo(sample) || upcoming_->lack(sample)) return false;
  const TimeValue now = GetMovieTime(GetTrackMovie(handler_.display.track), nullptr);
  const std::int64_t shown = shownSampleAt(&handler_, now).number;
  return shown != 0 && timeOf(sample) <= timeOf(shown);
}

// Step by step. Behind a jump the film mostly goes on forward.
bool VideoDecoder::goesBackTo(std::int64_t sample) const {
  return wanted_ != 0 && timeOf(sample) < timeOf(wanted_) && sample >= wanted_ - mostKept;
}

// Frames are not decompressed in the order in which they are shown: the film must not go back and forth.
bool VideoDecoder::isLatestWanted(const ShownSample& shown) const {
  const std::int64_t wanted = shown.number;
  const Display& display = handler_.display;
  const auto distance = [&](std::int64_t sample) { return std::abs(timeOf(sample) - timeOf(wanted)); };
  return display.isDecoding && display.rate > 0 && HostNanoseconds() - takenAt_ >= longestStandstill &&
         last_.sample != 0 && last_.error == noErr && last_.hasPicture &&
         timeOf(last_.sample) >= shown.shownSince &&
         (display.sample == 0 || distance(last_.sample) < distance(display.sample));
}

bool VideoDecoder::goesOnTo(std::int64_t sample) const {
  const std::int64_t start = handler_.samples().decodingStart(sample, timeOf(sample));
  return start_ != 0 && start_ <= start && next_ >= start && next_ <= sample;
}

// Goes on where that leads to the sample, or begins at a key frame.
void VideoDecoder::goTo(std::int64_t sample) {
  const std::int64_t start = handler_.samples().decodingStart(sample, timeOf(sample));
  const bool goesOn = goesOnTo(sample);
  if (goesOn && next_ != start) return;
  // Codecs keep frames for those that build on them, and would take some of the other place, or of the clip before, for
  // those of this one.
  const bool othersBuildOnIt = handler_.samples().syncSampleAtOrBehind(start + 1) != start + 1;
  if (!goesOn && othersBuildOnIt) {
    if (sequence_) CDSequenceEnd(std::exchange(sequence_, nullptr));
  } else if (!forgetsFrames(sequence_) && goesOn) {
    return;
  }
  start_ = next_ = start;
}

// What is shown before the first frame builds on others before that.
bool VideoDecoder::isSkipped(std::int64_t sample, std::int64_t wantedTime) const {
  const std::int64_t startTime = timeOf(start_);
  return timeOf(sample) < startTime && startTime <= wantedTime;
}

// Whether nobody will see the picture of a sample on the way to the wanted one.
bool VideoDecoder::onlyLeadsOn(std::int64_t sample, const ShownSample& wanted) const {
  if (sample == wanted.number || isKeptFor(sample, wanted.number)) return false;
  // One without data looks like the one before.
  if (isSkipped(sample + 1, timeOf(wanted.number)) || handler_.samples().sizeOf(sample + 1, 1) == 0)
    return false;
  const bool isSeenOnTheWay = wanted.canComeLater && handler_.display.rate > 0;
  return !isSeenOnTheWay || HostNanoseconds() - takenAt_ < longestStandstill;
}

// Samples that are shown soon behind the wanted one, or before it when the film goes back.
bool VideoDecoder::isKeptFor(std::int64_t sample, std::int64_t wanted) const {
  return timeOf(sample) > timeOf(wanted) || (goesBackTo(wanted) && sample > wanted - mostKept);
}

// A frame that is damaged does not take those behind it along; many of them do.
OSErr VideoDecoder::decodeUpTo(const ShownSample& shown) {
  const std::int64_t wanted = shown.number, time = timeOf(wanted), first = next_;
  const std::uint64_t begin = HostNanoseconds();
  int failures = 0;
  if (next_ < wanted) keepShownPicture();
  for (; next_ <= wanted; ++next_) {
    if (shown.canComeLater && next_ != first && HostNanoseconds() - begin >= longestTurn) {
      handler_.display.isDecoding = true;
      return dataStillArriving;
    }
    if (isSkipped(next_, time)) continue;
    const OSErr error = decode(next_, shown.waits, !onlyLeadsOn(next_, shown));
    failures = error == noErr ? 0 : failures + 1;
    if (comesAgain(error) || failures > mostKept) return error;
    last_.sample = next_;
    last_.error = error;
    if (next_ != wanted && isKeptFor(next_, wanted)) keepLast(time);
  }
  return noErr;
}

OSErr VideoDecoder::decode(std::int64_t sample, bool waits, bool needsPicture) {
  OwnedHandle description;
  Handle data = data_.release();
  const OSErr error = readFrame(&handler_, sample, description.out(), &data, waits);
  data_.reset(data);
  if (error != noErr) return error;
  // One without data changes nothing, and a codec would take its size for one that is not known.
  if (QRMemGetHandleSize(data_) == 0) return sample == start_ ? OSErr{damagedFrame} : last_.error;
  last_.sample = 0;
  last_.hasPicture = needsPicture;
  Run run;
  const bool isDifference = handler_.samples().find(sample, &run) == noErr && !run.isSync();
  return decompress(description, static_cast<std::uint16_t>((isDifference ? frameIsDifference : 0) |
                                                            (needsPicture ? 0 : frameOnlyLeadsOn)));
}

OSErr VideoDecoder::decompress(Handle description, std::uint16_t flags) {
  if (!sequence_ || !description_ || !describeSameImages(description_, description)) {
    if (const OSErr error = begin(description)) return error;
  }
  const HandleLock lock(data_);
  return DecompressSequenceFrameS(sequence_, *Handle{data_},
                                  static_cast<std::int32_t>(QRMemGetHandleSize(data_)), flags, nullptr,
                                  nullptr);
}

OSErr VideoDecoder::begin(Handle description) {
  if (sequence_) CDSequenceEnd(std::exchange(sequence_, nullptr));
  const auto image = reinterpret_cast<ImageDescriptionHandle>(description);
  if ((*image)->width <= 0 || (*image)->height <= 0) return paramErr;
  if (lacksPixels(**image, (*image)->height, QRMemGetHandleSize(data_))) return damagedFrame;
  endLoan(&last_.picture);
  if (!last_.picture.ownsPixels()) takeSpare(&last_.picture);
  if (const OSErr error = openSequence(image, handler_.display.format, &last_.picture, &sequence_))
    return error;
  Handle copy = description;
  description_.reset(QRMemHandToHand(&copy) == noErr ? copy : nullptr);
  return noErr;
}

void VideoDecoder::forget() {
  upcoming_->end();
  following_->end();
  codec_ = nullptr;
  asksAgainAt_ = 0;
  latest_ = lacking_ = 0;
  forgetOwn();
}

void VideoDecoder::forgetOwn() {
  if (sequence_) CDSequenceEnd(std::exchange(sequence_, nullptr));
  description_.reset();
  endLoan(&last_.picture);
  for (Frame& frame : kept_) endLoan(&frame.picture);
  kept_.clear();
  spare_.clear();
  last_.picture.clear();
  last_.hasPicture = true;
  start_ = next_ = last_.sample = wanted_ = 0;
}

// --- Pictures that the codec makes before their time

bool VideoDecoder::beginsWith(std::int64_t sample) const {
  return latest_ == 0 && sample == handler_.samples().decodingStart(sample, timeOf(sample));
}

bool VideoDecoder::usesUpcoming(const ShownSample& shown, bool plays) {
  const std::int64_t sample = shown.number;
  const bool isNearer = !shown.canComeLater && beginsWith(sample);
  if (!isNearer && upcoming_->leadTo(sample)) {
    if (plays || !upcoming_->lack(sample)) return true;
    lacking_ = sample;  // begun anew, the codec would come to the same
  }
  // In a film that plays backward each picture needs most of those before.
  const bool goesBack = handler_.display.rate <= 0 && goesBackTo(sample),
             comesSoon = shown.canComeLater && (!goesBack || handler_.display.rate == 0);
  if (comesSoon && (plays || sample != lacking_) && HostNanoseconds() >= asksAgainAt_ &&
      handler_.display.format == 32) {
    if (const Component codec = findCodec(sample)) {
      if (upcoming_->begin(codec, handler_.samples().decodingStart(sample, timeOf(sample)), goesBack))
        return true;
      asksAgainAt_ = HostNanoseconds() + pauseBetweenTries;
    }
  }
  upcoming_->end();
  return false;
}

// The one that makes the pictures of a large film. NULL: others need none that decodes ahead.
Component VideoDecoder::findCodec(std::int64_t sample) {
  OwnedHandle description;
  if (copySampleDescription(&handler_, sample, description.out()) != noErr || !isLarge(description))
    return nullptr;
  const auto image = reinterpret_cast<ImageDescriptionHandle>(Handle{description});
  ComponentDescription component{};
  if (codec_ && GetComponentInfo(codec_, &component, nullptr) == noErr &&
      component.subtype == (*image)->codec)
    return codec_;
  codec_ = nullptr;
  Picture picture;
  ICMSequence sequence = nullptr;
  if (openSequence(image, handler_.display.format, &picture, &sequence) != noErr) return nullptr;
  ComponentInstance codec = nullptr;
  if (ICMSequenceGetInfo(sequence, sequenceCodec, &codec) == noErr && codec &&
      GetComponentInfo(Word(codec).to<Component>(), &component, nullptr) == noErr)
    codec_ = Word(component.flagsMask).to<Component>();
  CDSequenceEnd(sequence);
  return codec_;
}

bool VideoDecoder::comeTo(std::int64_t shown, const NextClip& next) {
  const bool isOver = !upcoming_->leadTo(shown) && (following_->leadTo(shown) || upcoming_->haveLostCodec());
  if (!upcoming_->has(shown) && (following_->has(shown) || isOver)) {
    upcoming_->end();
    std::swap(upcoming_, following_);
  }
  const std::int64_t sample = next.first != 0 ? next.first : upcoming_->otherImages();
  // The codec of the next pictures may still have the last ones of this clip, also in a film that was stopped there.
  const bool isNeeded = upcoming_->haveLostCodec();
  if (sample == 0 || handler_.display.format != 32) {
    if (!isNeeded) following_->end();
    return false;
  }
  if (!following_->leadTo(sample)) {
    if (isNeeded) return true;
    const std::int64_t start = handler_.samples().decodingStart(sample, timeOf(sample));
    if (sample - start < shortLead && upcoming_->canGoOnWith(start)) {
      upcoming_->stopBehind(next.last);
      if (!upcoming_->leadTo(shown) || !following_->takeOver(start)) return true;
    } else {
      const Component codec = findCodec(sample);
      if (!codec || !following_->begin(codec, start, false)) return false;
    }
  }
  following_->goOn(sample, UpcomingPictures::noOther);
  return true;
}

// Where the codec has a long way, a film that keeps up here goes on until it comes.
bool VideoDecoder::isBetterHere(std::int64_t sample) const {
  constexpr std::int64_t mostBehind = 4;
  return goesOnTo(sample) && sample - start_ >= shortWay && sample - next_ < mostBehind;
}

// The film must not go back to a picture before that which is seen.
TimeValue64 VideoDecoder::earliestFor(const ShownSample& shown) const {
  const bool hasComeCloser = latest_ != 0 && timeOf(latest_) < timeOf(shown.number);
  return hasComeCloser ? std::max(shown.shownSince, timeOf(latest_) + 1) : shown.shownSince;
}

// Opening a codec, and its first pictures, take longer than a picture is seen: a film whose clock runs by then begins
// late, and may not catch up for seconds.
void VideoDecoder::prepare(std::int64_t sample) {
  const std::int64_t start = handler_.samples().decodingStart(sample, timeOf(sample));
  if (sample - start >= shortWay) return;
  ShownSample shown;
  shown.number = sample;
  shown.canComeLater = true;
  if (usesUpcoming(shown, true)) upcoming_->prepare(sample);
}

bool VideoDecoder::takeUpcoming(const ShownSample& shown, bool plays, Picture* picture) {
  const std::int64_t sample = shown.number;
  std::int64_t taken = 0;
  if (shown.canComeLater) {
    taken = upcoming_->take(sample, plays ? earliestFor(shown) : UpcomingPictures::noOther, picture);
  } else if (upcoming_->takeNow(sample, picture)) {
    taken = sample;
  } else {
    upcoming_->end();
  }
  if (taken == 0) return false;
  latest_ = taken;
  handler_.display.isDecoding = latest_ != sample;
  forgetOwn();
  wanted_ = sample;
  takenAt_ = HostNanoseconds();
  return true;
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
  Frame& copy = kept_.emplace_back();
  takeSpare(&copy.picture);
  copy.sample = last_.sample;
  copy.error = last_.error;
  if (last_.error == noErr && copy.picture.copy(last_.picture) != noErr) kept_.pop_back();
}

void VideoDecoder::drop(Frames::iterator frame) {
  endLoan(&frame->picture);
  keepMemory(&frame->picture);
  kept_.erase(frame);
}

// What a film that goes on forward does not show next. Behind a jump that is also what lies far ahead.
void VideoDecoder::dropUnneeded() {
  const std::int64_t time = timeOf(wanted_);
  for (auto frame = kept_.begin(); frame != kept_.end();) {
    const auto next = std::next(frame);
    if (timeOf(frame->sample) < time || frame->sample > wanted_ + mostKept) drop(frame);
    frame = next;
  }
}

// --- The memory of pictures

// The display shows a picture where it was made, until that place is needed for another one.
OSErr VideoDecoder::hand(const Frame& frame, Picture* picture) {
  if (frame.error != noErr) return frame.error;
  if (picture != &handler_.display.picture) return picture->copy(frame.picture);
  if (picture->ownsPixels()) keepMemory(picture);
  picture->borrow(frame.picture);
  return noErr;
}

// Before others are made in the place of the last one: the next one to show may come only in a later turn.
void VideoDecoder::keepShownPicture() {
  Picture& shown = handler_.display.picture;
  if (!sequence_) return endLoan(&last_.picture);
  if (!shown.borrowsFrom(last_.picture)) return;
  takeSpare(&shown);
  if (shown.copy(last_.picture) != noErr) shown.clear();
}

void VideoDecoder::endLoan(Picture* owner) {
  Picture& shown = handler_.display.picture;
  if (shown.borrowsFrom(*owner)) shown.takePixelsOf(owner);
}

void VideoDecoder::keepMemory(Picture* picture) {
  if (picture->ownsPixels() && std::ssize(spare_) < mostSpare) spare_.emplace_back().takePixelsOf(picture);
}

void VideoDecoder::takeSpare(Picture* picture) {
  if (spare_.empty()) return;
  picture->takePixelsOf(&spare_.front());
  spare_.pop_front();
}
