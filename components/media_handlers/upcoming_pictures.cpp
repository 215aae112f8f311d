/*
 * Feeds a film's frames to a decompression session ahead of time and keeps the pictures that come
 * back until their time is over. begin() or takeOver() sets the key frame; take(), goOn(),
 * takeNow() and prepare() then hand over frames from next_ on while there is room and data. The
 * codec reports through hear() on any thread, so frames_ and reports_ are under mutex_, while the
 * state and the place in the film belong to the calling side. Two such objects share a film, and a
 * finished one can leave its codec to the other.
 */
#include "upcoming_pictures.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <iterator>
#include <utility>

#include "handler.h"
#include "host/clock.h"
#include "kinemo/calls/standard.h"
#include "kinemo/decoding_ahead.h"
#include "kinemo/errors.h"
#include "render.h"

namespace {

// So many pictures wait for their time. Each needs as much memory as the window of a large display.
constexpr int mostPicturesAhead = 3;
// Behind the wanted one, where somebody goes back.
constexpr int mostPicturesBefore = 8;
// Of frames that only lead on the codec gets more.
constexpr int mostFramesAhead = 8;
// Also where no pictures come of them, as behind the end of a file that was cut off. All on the way from a key frame to
// the first picture have room, and what the codec needs behind that.
constexpr int mostFrames = 96;

// While the film is late, one in so many is seen.
constexpr std::int64_t seenOnTheWay = 8;

// In nanoseconds, so 20 ms, after which goOn() begins no further frame.
constexpr std::uint64_t longestReading = 20'000'000;

// Also on a busy machine.
constexpr std::chrono::seconds patience(3);

bool tell(ComponentInstance codec, OSType property) {
  const std::uint8_t isTrue = 1;
  return KMSetComponentProperty(codec, decodingAhead, property, sizeof isTrue, &isTrue) == noErr;
}

}  // namespace

OSErr UpcomingPictures::open(Component codec, Handle description) {
  const auto image = reinterpret_cast<ImageDescriptionHandle>(description);
  ComponentDescription reads{};
  // A codec for another format than the film's is refused before it is opened.
  if (GetComponentInfo(codec, &reads, nullptr) != noErr || reads.subtype != (*image)->codec)
    return codecCannotDoIt;
  if (const OSErr error = OpenAComponent(codec, codec_.out())) return error;
  if (!tell(codec_, decodesAhead)) return codecCannotDoIt;
  Owned<ICMDecompressionSessionOptionsRef> options;
  OSErr error = ICMDecompressionSessionOptionsCreate(nullptr, options.out());
  // The session gets the very instance that codec_ holds, so that the properties set on that reach
  // the codec that makes the pictures.
  const Component instance = Word(ComponentInstance{codec_}).to<Component>();
  if (error == noErr)
    error = ICMDecompressionSessionOptionsSetProperty(options, 'idso', 'imdc', sizeof instance, &instance);
  if (error != noErr) return error;
  const ICMDecompressionTrackingCallbackRecord tracking{
      [](void* self, OSErr, std::uint32_t flags, VIPixelBufferRef buffer, std::int64_t, std::int64_t,
         std::uint32_t, void*, void* frame) {
        // What comes back is the number that handOver() gave along, not a pointer to a Frame: the
        // frame may be gone by now, and then the number is just not found.
        static_cast<UpcomingPictures*>(self)->report(Word(frame).to<std::int64_t>(), flags, buffer);
      },
      this};
  return ICMDecompressionSessionCreate(nullptr, reinterpret_cast<ImageDescriptionHandle>(description),
                                       options, nullptr, &tracking, session_.out());
}

Rect UpcomingPictures::wholeSize() const {
  const ImageDescription& image = **reinterpret_cast<ImageDescriptionHandle>(Handle{description_});
  return {0, 0, image.height, image.width};
}

// What the window has no pixels for is much work for nothing.
void UpcomingPictures::tellSize() {
  if (!codec_) return;
  const Rect size = neededSize(&handler_, wholeSize());
  // The codec hears of a size only when it changes. end() empties size_, so a new codec is told
  // again.
  if (std::exchange(size_, size) != size)
    KMSetComponentProperty(codec_, decodingAhead, sizeOfPictures, sizeof size, &size);
}

bool UpcomingPictures::begin(Component codec, std::int64_t keyFrame, bool goesBack) {
  OwnedHandle description;
  // After a failure this object refuses to begin until end() has been called.
  if (state_ == State::failed) return false;
  if (copySampleDescription(&handler_, keyFrame, description.out()) != noErr) return false;
  if (session_ && describeSameImages(description_, description)) {
    // Before the lock, because a report that comes during the flush needs mutex_ in hear().
    ICMDecompressionSessionFlush(session_);
    const Lock lock(mutex_);
    frames_.clear();
  } else {
    end();
    if (open(codec, description) != noErr) {
      end();
      return false;
    }
    description_ = std::move(description);
  }
  startAt(keyFrame, goesBack);
  return true;
}

void UpcomingPictures::startAt(std::int64_t keyFrame, bool goesBack) {
  start_ = next_ = keyFrame;
  last_ = INT64_MAX;
  goesBack_ = goesBack;
  state_ = State::goesOn;
}

// Some of those before it may be stored behind it.
void UpcomingPictures::stopBehind(std::int64_t sample) {
  constexpr std::int64_t mostReordered = 16;
  const Samples& samples = handler_.samples();
  last_ = sample;
  // Samples count in the order of decoding. With sample 10 shown at 400, 11 at 300 and 12 at 500,
  // stopping behind 10 makes 11 the last one, as its picture comes before that of 10.
  for (std::int64_t i = sample + 1; i <= std::min(samples.count(), sample + mostReordered); ++i)
    if (samples.displayTimeOf(i) < samples.displayTimeOf(sample)) last_ = i;
}

bool UpcomingPictures::canGoOnWith(std::int64_t sample) const {
  OwnedHandle description;
  return session_ && state_ != State::failed &&
         copySampleDescription(&handler_, sample, description.out()) == noErr &&
         describeSameImages(description_, description);
}

bool UpcomingPictures::takeOver(std::int64_t keyFrame) {
  OwnedHandle description;
  // Being finished is not enough: the others must have handed over everything up to the end set by
  // stopBehind(), not have stopped early for lack of data.
  if (other_.state_ != State::finished || other_.next_ <= other_.last_ ||
      copySampleDescription(&handler_, keyFrame, description.out()) != noErr)
    return false;
  end();
  // The others keep their frames_, whose pictures may still come. The session goes on calling the
  // object that opened it, and report() passes on what that does not know.
  session_ = std::move(other_.session_);
  codec_ = std::move(other_.codec_);
  description_ = std::move(description);
  // The codec already knows this size, so tellSize() need not repeat it.
  size_ = other_.size_;
  startAt(keyFrame, false);
  return true;
}

void UpcomingPictures::end() {
  // The session goes before the instance that it uses, and both before the lock, so that a report
  // can still get through meanwhile.
  if (session_) ICMDecompressionSessionFlush(session_);
  session_.reset();
  codec_.reset();
  description_.reset();
  size_ = {};
  state_ = State::ended;
  const Lock lock(mutex_);
  frames_.clear();
}

bool UpcomingPictures::leadTo(std::int64_t sample) const {
  if (state_ == State::ended || state_ == State::failed) return false;
  if (sample >= next_) {
    const Samples& samples = handler_.samples();
    const std::int64_t start = handler_.samples().decodingStart(sample, samples.displayTimeOf(sample));
    // A sample not yet handed over comes only if its key frame lies on the way. With start_ 1 and
    // next_ 20, sample 25 comes when its decoding starts at 15; when it starts at 24, beginning
    // anew there is shorter.
    return state_ != State::finished && start >= start_ && start <= next_;
  }
  // One that was handed over counts while its frame is kept, and only if a picture of it was asked
  // for.
  const Lock lock(mutex_);
  return std::any_of(frames_.begin(), frames_.end(), [sample](const auto& each) {
    return each.second.sample == sample && each.second.isSeen;
  });
}

// --- Frames that go to the codec

// Pictures before the wanted one stay from then on.
TimeValue64 UpcomingPictures::keptSince(std::int64_t wanted, TimeValue64 since) const {
  const Samples& samples = handler_.samples();
  const bool isStep = goesBack_ && since == noOther;
  // For steps back to sample 20, pictures stay from sample 12 on, or from start_ if that is later.
  return samples.displayTimeOf(isStep ? std::max(start_, wanted - mostPicturesBefore) : wanted);
}

bool UpcomingPictures::hasRoomFor(bool isSeen, TimeValue64 start) {
  const Lock lock(mutex_);
  const auto count = [&](auto is) {
    // The lock analysis looks at a lambda by itself and has to be told that the caller holds the
    // mutex.
    mutex_.isHeld();
    return std::count_if(frames_.begin(), frames_.end(), [&](const auto& each) { return is(each.second); });
  };
  if (std::ssize(frames_) >= mostFrames) return false;
  // Frames without a picture to show cost little once the codec has begun them, so only those
  // still queued count.
  if (!isSeen) return count([](const Frame& each) { return !each.isBegun; }) < mostFramesAhead;
  // A frame takes up a place while it is queued and again once its picture is there.
  return count([&](const Frame& each) {
           return each.isSeen && (each.buffer || !each.isBegun) &&
                  handler_.samples().displayTimeOf(each.sample) >= start;
         }) < mostPicturesAhead;
}

void UpcomingPictures::finish() {
  state_ = State::finished;
  tell(codec_, nothingFollowsFrames);
}

std::int64_t UpcomingPictures::add(bool isSeen) {
  static std::atomic<std::int64_t> latest = 0;  // of all: one codec can have frames of several
  const std::int64_t number = ++latest;
  const Lock lock(mutex_);
  Frame& frame = frames_[number];
  frame.sample = next_;
  frame.isSeen = isSeen;
  return number;
}

bool UpcomingPictures::handOver(std::int64_t wanted, TimeValue64 since) {
  Samples& samples = handler_.samples();
  if (state_ != State::goesOn && state_ != State::waitsForData) return false;
  if (next_ > std::min(samples.count(), last_)) {
    finish();
    return false;
  }
  const std::int64_t time = samples.displayTimeOf(next_), startTime = samples.displayTimeOf(start_),
                     wantedTime = samples.displayTimeOf(wanted);
  // What is shown before the first frame builds on others before that.
  if (time < startTime && startTime <= wantedTime) {
    // They are passed over without an entry in frames_, unless the wanted picture itself lies
    // before the start.
    ++next_;
    return true;
  }
  // While late, with the wanted picture at 1000 and since at 600, a frame shown at 700 is seen if
  // it is sample 16 but not if it is 17.
  const bool isSeen = time >= keptSince(wanted, since) || (time >= since && next_ % seenOnTheWay == 0);
  // Where only the wanted picture will do, the places are for it and later ones. Pictures kept
  // before it must not use them up, or it would never be reached.
  const TimeValue64 ahead = since == noOther ? wantedTime : INT64_MIN;
  if (!hasRoomFor(isSeen && time >= ahead, ahead)) return false;
  OwnedHandle description;
  // The same handle serves for one frame after the other. It is handed out bare for the reading
  // and taken back whatever the result.
  Handle data = data_.release();
  const OSErr error = readFrame(&handler_, next_, description.out(), &data, false);
  data_.reset(data);
  state_ = error == dataStillArriving ? State::waitsForData : State::goesOn;
  // next_ stays, so unless the work is finished here a later call tries the same sample again.
  if (error == dataStillArriving || error == memFullErr) {
    // Who waits for a picture that the codec has must not wait for the film.
    if (state_ == State::waitsForData && since == noOther && wanted < next_) finish();
    return false;
  }
  if (error != noErr || QRMemGetHandleSize(data_) == 0) {  // only this picture is missing
    // The frame is entered and at once reported as done without a picture. So lack() knows of it,
    // and waiting threads wake up.
    const std::int64_t number = add(isSeen);
    ++next_;
    report(number, trackingLastCall, nullptr);
    return true;
  }
  if (!describeSameImages(description_, description)) {
    // Pictures of the other kind begin with a key frame of their own.
    finish();
    // If the wanted sample needs no later key frame than this start, beginning anew would end at
    // the same place.
    if (next_ <= wanted && samples.decodingStart(wanted, wantedTime) <= start_) state_ = State::failed;
    return false;
  }
  // Entered before the call, as the codec may report the frame on another thread before the call
  // returns.
  const std::int64_t number = add(isSeen);
  ICMFrameTimeRecord record{};
  record.recordSize = sizeof record;
  // Later frames build on those that are not shown, so they are decoded all the same.
  record.flags = isSeen ? 0 : std::uint32_t{frameIsNotDisplayed};
  const HandleLock lock(data_);
  if (ICMDecompressionSessionDecodeFrame(session_, *Handle{data_},
                                         static_cast<std::size_t>(QRMemGetHandleSize(data_)), nullptr,
                                         &record, Word(number).to<void*>()) != noErr) {
    state_ = State::failed;
    return false;
  }
  ++next_;
  return true;
}

void UpcomingPictures::handOverAll(std::int64_t wanted, TimeValue64 since) {
  while (handOver(wanted, since)) {
  }
}

// On any thread. The codec may have been taken over since, or may have come from the others.
void UpcomingPictures::report(std::int64_t number, std::uint32_t flags, VIPixelBufferRef buffer) {
  if (!hear(number, flags, buffer)) other_.hear(number, flags, buffer);
}

bool UpcomingPictures::hear(std::int64_t number, std::uint32_t flags, VIPixelBufferRef buffer) {
  {
    const Lock lock(mutex_);
    const auto frame = frames_.find(number);
    // Not an error: the frame may belong to the other object, or its entry may have been dropped
    // already.
    if (frame == frames_.end()) return false;
    if (flags & trackingReleaseSource) frame->second.isBegun = true;
    if (buffer) frame->second.buffer = Owned<VIPixelBufferRef>::retained(buffer);
    // The last call counts as begun too, even if the release of the source was never reported, so
    // that the frame can be removed.
    if (flags & trackingLastCall) frame->second.isBegun = frame->second.isDone = true;
    ++reports_;
  }
  // After the lock is given back, so that the woken thread does not run into it at once.
  hasNews_.notify_one();
  return true;
}

// --- Pictures that come back

UpcomingPictures::Frames::iterator UpcomingPictures::findBest(std::int64_t wanted, TimeValue64 since) {
  const Samples& samples = handler_.samples();
  const std::int64_t wantedTime = samples.displayTimeOf(wanted);
  std::int64_t bestTime = since;
  auto best = frames_.end();
  for (auto frame = frames_.begin(); frame != frames_.end(); ++frame) {
    if (!frame->second.buffer) continue;
    // The wanted picture wins at once. Otherwise it is the latest one shown from since up to the
    // wanted time; with noOther nothing passes that test, and only the exact picture counts.
    if (frame->second.sample == wanted) return frame;
    const std::int64_t time = samples.displayTimeOf(frame->second.sample);
    if (time > wantedTime || time < bestTime) continue;
    best = frame;
    bestTime = time;
  }
  return best;
}

OSErr UpcomingPictures::show(VIPixelBufferRef buffer, Picture* picture) const {
  const OSErr error = picture->show(buffer);
  // The codec may have made the picture smaller for the window. The film's own size is noted, and
  // makeLargeEnough() works from it.
  if (error == noErr && picture->bounds() != wholeSize()) picture->whole = wholeSize();
  return error;
}

OSErr UpcomingPictures::makeLargeEnough(Picture* picture) {
  // No noted size means that the picture has all its pixels already.
  if (EmptyRect(&picture->whole)) return noErr;
  const Rect own = picture->bounds(), size = neededSize(&handler_, picture->whole);
  if (size.right <= own.right && size.bottom <= own.bottom) return noErr;
  if (!codec_) return codecCannotDoIt;
  Owned<VIPixelBufferRef> larger;
  OSErr error = VIPixelBufferCreate(nullptr, size.right, size.bottom, 32, nullptr, larger.out());
  if (error != noErr) return error;
  const LargerPicture pictures{picture->buffer(), larger};
  error = static_cast<OSErr>(
      KMSetComponentProperty(codec_, decodingAhead, pictureMadeLarger, sizeof pictures, &pictures));
  return error == noErr ? show(larger, picture) : error;
}

std::int64_t UpcomingPictures::take(std::int64_t wanted, TimeValue64 since, Picture* picture) {
  const Samples& samples = handler_.samples();
  const std::int64_t wantedTime = samples.displayTimeOf(wanted);
  // Frames shown before this time can go. Without a picture to take that is since, or the wanted
  // time if earlier.
  std::int64_t taken = 0, time = std::min(since, wantedTime);
  Frames over;  // their buffers go under no lock
  {
    const Lock lock(mutex_);
    const auto best = findBest(wanted, since);
    if (best != frames_.end() && show(best->second.buffer, picture) == noErr) {
      taken = best->second.sample;
      // The taken picture itself stays, and with steps back also those before it that keptSince()
      // names.
      time = std::min(samples.displayTimeOf(taken), keptSince(wanted, since));
    }
    for (auto frame = frames_.begin(); frame != frames_.end();) {
      // Found beforehand, since extracting the frame takes it out of the map.
      const auto next = std::next(frame);
      const Frame& each = frame->second;
      const TimeValue64 shown = samples.displayTimeOf(each.sample);
      // An earlier frame that the codec has not begun stays, because hasRoomFor() has to count it.
      // From the time limit up to the wanted picture, only frames that ended without a picture go.
      const bool isOver = shown < time ? each.isBegun : each.isDone && !each.buffer && shown < wantedTime;
      if (isOver) over.insert(frames_.extract(frame));
      frame = next;
    }
  }
  over.clear();
  // Only now, as the frames just removed have made room.
  goOn(wanted, since);
  return taken;
}

// Many frames can lie on the way, and a program's window must not wait until all are read.
void UpcomingPictures::goOn(std::int64_t wanted, TimeValue64 since) {
  tellSize();
  // The clock is looked at after each frame, so even a slow one gets handed over and every call
  // makes progress.
  const std::uint64_t end = HostNanoseconds() + longestReading;
  while (handOver(wanted, since) && HostNanoseconds() < end) {
  }
}

bool UpcomingPictures::has(std::int64_t sample) const {
  const Lock lock(mutex_);
  return std::any_of(frames_.begin(), frames_.end(), [sample](const auto& each) {
    return each.second.sample == sample && each.second.buffer;
  });
}

std::int64_t UpcomingPictures::otherImages() const {
  OwnedHandle description;
  if (state_ != State::finished || next_ > handler_.samples().count() ||
      copySampleDescription(&handler_, next_, description.out()) != noErr)
    return 0;
  return describeSameImages(description_, description) ? 0 : next_;
}

// Pictures come in the order in which they are shown: behind a later one the sample's own does not.
bool UpcomingPictures::lack(std::int64_t sample) const {
  const Samples& samples = handler_.samples();
  const std::int64_t time = samples.displayTimeOf(sample);
  bool isPassed = false;
  const Lock lock(mutex_);
  // Goes on after a sign that the sample is passed, as its own picture may still be found further
  // on.
  for (const auto& [number, frame] : frames_) {
    if (frame.sample == sample) {
      if (frame.buffer) return false;
      isPassed = isPassed || frame.isDone;
    } else if (frame.buffer && samples.displayTimeOf(frame.sample) > time) {
      isPassed = true;
    }
  }
  return isPassed;
}

std::uint32_t UpcomingPictures::reports() const {
  const Lock lock(mutex_);
  return reports_;
}

bool UpcomingPictures::waitForReports(std::uint32_t known, std::chrono::milliseconds patience) {
  Lock lock(mutex_);
  // Waits for any change of the count, not for a certain picture; the caller looks for that
  // itself.
  return hasNews_.wait_for(lock.toWait(), patience, [&] {
    mutex_.isHeld();
    return reports_ != known;
  });
}

bool UpcomingPictures::takeNow(std::int64_t wanted, Picture* picture) {
  for (;;) {
    // Read before looking for the picture: a report that comes between take() and the wait has
    // then changed the count, and the wait ends at once.
    const std::uint32_t known = reports();
    if (take(wanted, noOther, picture) == wanted) return true;
    // Without the time limit of goOn(), as the caller waits for this picture anyway.
    handOverAll(wanted, noOther);
    // The patience begins anew with each report, so a slow codec may take longer in all, while a
    // silent one ends the wait after 3 seconds.
    if (waitForData(wanted) || !leadTo(wanted) || lack(wanted) || !waitForReports(known, patience))
      return false;
  }
}

void UpcomingPictures::prepare(std::int64_t sample) {
  using Clock = std::chrono::steady_clock;
  // Here the 3 seconds are for everything, however many reports come.
  const auto end = Clock::now() + patience;
  tellSize();
  for (;;) {
    const std::uint32_t known = reports();
    handOverAll(sample, noOther);
    // Finished, failed or waiting for data: no further frame would be handed over now, so it does
    // not wait for more.
    if (state_ != State::goesOn) return;
    {
      const Lock lock(mutex_);
      const auto waits = [](const auto& each) { return each.second.buffer.get() != nullptr; };
      if (std::count_if(frames_.begin(), frames_.end(), waits) >= mostPicturesAhead) return;
    }
    const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - Clock::now());
    if (left.count() <= 0 || !waitForReports(known, left)) return;
  }
}
