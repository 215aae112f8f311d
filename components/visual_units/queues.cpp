// Image queues ('ique'), and those over an offscreen world that others draw into ('gviq').
#include "kinds.h"
#include "shared/image_pool.h"
#include "shared/opaque_pixels.h"
#include "timed_images.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "host/cut.h"
#include "host/errors.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "kinemo/calls/visual_context.h"
#include "kinemo/offscreen_worlds.h"
#include "shared/whole_call.h"

namespace {

// Images come in through add(), wait in images_, and leave when the output context asks
// makeImage() for one. Calls that take images out of waiting collect them in Fates, and tell()
// reports them once images_ has let go of its lock, so the tracking procedure can call this queue
// again.
class QueueUnit : public Unit {
 public:
  using Unit::Unit;
  OSErr makeImage(const VITimeStamp* time, Image* image) override {
    Fates fates;
    *image = images_.take(time, &fates);
    // If three images are due, the first two are reported as not seen and the third as seen, at
    // the moment when it is taken.
    tell(fates);
    return noErr;
  }
  bool hasNewImage(const VITimeStamp* time) override { return images_.hasNew(time); }

  void add(VIPixelBufferRef image, const TimeRecord* time, std::uint32_t flags) {
    const auto kept = shared_from_this();  // whoever hears of an image may close the queue
    Fates fates;
    // With a time base and without imageIsDue the image waits for its time, and due is the host
    // time expected for that; otherwise due is now.
    const VITimeStamp due = images_.add(image, time, flags & imageIsDue, &fates);
    tell(fates);
    tellOfImage(&due);
  }
  void flush() {
    Fates fates;
    images_.flush(&fates);
    tell(fates);
  }

  struct Tracking {
    KMImageQueueTrackingCallback procedure = nullptr;
    Word refCon;
  };
  // Answers a copy made under the lock, so that procedure and refCon belong together even if
  // setTracking() runs meanwhile.
  Tracking tracking() const {
    const Lock lock(mutex_);
    return tracking_;
  }
  void setTracking(const Tracking& tracking) {
    const Lock lock(mutex_);
    tracking_ = tracking;
  }

 private:
  // A newly connected context has not had the image that is seen now, so that one counts as new
  // once more.
  void wasConnected() override { images_.giveAgain(); }
  void tell(const Fates& fates) const {
    const Tracking to = tracking();
    if (!to.procedure) return;
    // The image is held by the caller's Fates, which go soon after this; a procedure that wants it
    // longer must retain it.
    for (const Fate& each : fates) to.procedure(to.refCon, each.image, each.wasSeen);
  }

  Tracking tracking_ GUARDED_BY(mutex_);

  TimedImages images_;
};

// A world, and copies of it in buffers.
class Offscreen {
 public:
  struct Form {
    OSType pixelFormat;
    std::int32_t width, height, rowBytes;
    bool operator==(const Form&) const = default;
  };

  Offscreen() = default;
  Offscreen(const Offscreen&) = delete;
  Offscreen& operator=(const Offscreen&) = delete;
  // The world draws into pixels_, so it has to go first; members are destroyed after this body.
  ~Offscreen() {
    if (world_) DisposeGWorld(world_);
  }

  // To be called once at most for an object: resizing pixels_ again could move the memory under
  // the world.
  OSErr create(const Form& form) {
    constexpr std::int32_t widest = INT16_MAX;
    if (form.width < 1 || form.width > widest || form.height < 1 || form.height > widest) return paramErr;
    if (form.rowBytes < 1 || form.rowBytes > 16 * (widest + 1)) return paramErr;
    form_ = form;
    // The product is taken in std::size_t because the largest form, 524288 bytes by 32767 rows,
    // does not fit 32 bits.
    pixels_.resize(static_cast<std::size_t>(form.rowBytes) * static_cast<std::size_t>(form.height));
    const Rect bounds = rectOf(0, 0, form.height, form.width);
    const OSErr error = KMNewGWorldFromPtr(&world_, form.pixelFormat, &bounds, nullptr, nullptr, 0,
                                           pixels_.data(), form.rowBytes);
    Image first;  // whoever makes the queue hears whether there can be images, and memory for one
    return error == noErr ? makeImage(&first) : error;
  }

  OSErr copy(Image* image) {
    if (const OSErr error = makeImage(image)) return error;
    VIPixelBufferLockBaseAddress(*image, 0);
    auto* to = static_cast<char*>(VIPixelBufferGetBaseAddress(*image));
    const std::size_t toRow = VIPixelBufferGetBytesPerRow(*image);
    const auto fromRow = static_cast<std::size_t>(form_.rowBytes);
    const char* from = pixels_.data();
    // Rows of the buffer may be longer than those of the world, so each side advances by its own
    // length. With 1280 bytes here and 1344 there, memcpy takes 1280 and the last 64 are left
    // alone.
    for (std::int32_t y = 0; y < form_.height; ++y, to += toRow, from += fromRow) {
      if (form_.pixelFormat == 32) {  // drawing leaves no alpha values
        copyOpaquePixels(to, from, static_cast<std::size_t>(form_.width));
      } else {
        std::memcpy(to, from, std::min(toRow, fromRow));
      }
    }
    VIPixelBufferUnlockBaseAddress(*image, 0);
    return noErr;
  }

  void erase() const {
    const SavedWorld saved;
    // EraseRect works on the current port, so the world has to be that first.
    SetGWorld(world_, nullptr);
    Rect bounds;
    GetPortBounds(world_, &bounds);
    EraseRect(&bounds);
  }

  const Form& form() const { return form_; }
  GWorldPtr world() const { return world_; }

 private:
  OSErr makeImage(Image* image) {
    return pool_.make({form_.pixelFormat, form_.width, form_.height}, image->out());
  }

  Form form_{};
  std::vector<char> pixels_;
  GWorldPtr world_ = nullptr;
  ImagePool pool_;
};

// Its worlds belong to the thread that draws into them, images to any.
class WorldQueueUnit : public QueueUnit {
 public:
  using QueueUnit::QueueUnit;

  // The old world stays until its owner lets it go: somebody may still draw into it.
  OSErr initialize(const Offscreen::Form& form, bool* hasChanged) {
    *hasChanged = false;
    // The same form keeps the world with what is drawn in it, and hasChanged stays false.
    if (now_ && now_->form() == form) return noErr;
    auto other = std::make_unique<Offscreen>();
    // The new world is complete before the old one moves, so a failure leaves the queue as it was.
    if (const OSErr error = other->create(form)) return error;
    if (now_) before_.push_back(std::move(now_));
    now_ = std::move(other);
    *hasChanged = true;
    return noErr;
  }
  void releasePrevious() { before_.clear(); }
  GWorldPtr world() const { return now_ ? now_->world() : nullptr; }
  void erase() const {
    if (now_) now_->erase();
  }

  // What has been drawn is to be seen now.
  OSErr copyAndAdd(const TimeRecord* time, std::uint32_t flags) {
    if (!now_) return paramErr;
    Image image;
    const OSErr error = now_->copy(&image);
    // With imageIsDue the image does not wait; a time is still attached to it as its movie time.
    if (error == noErr) add(image, time, flags | imageIsDue);
    return error;
  }

  // The output is disconnected first; then the worlds go, so pointers that world() has answered
  // are no longer good.
  void close() override {
    QueueUnit::close();
    now_.reset();
    before_.clear();
  }

 private:
  std::unique_ptr<Offscreen> now_;
  std::vector<std::unique_ptr<Offscreen>> before_;
};

OSErr enqueue(QueueUnit* queue, VIPixelBufferRef image, const TimeRecord* time, std::uint32_t flags) {
  if (!image) return paramErr;
  queue->add(image, time, flags);
  return noErr;
}

OSErr flush(QueueUnit* queue) {
  queue->flush();
  return noErr;
}

OSErr setTracking(QueueUnit* queue, KMImageQueueTrackingCallback procedure, Word refCon) {
  queue->setTracking({procedure, refCon});
  return noErr;
}

OSErr getTracking(QueueUnit* queue, Word* procedure, Word* refCon) {
  const auto tracking = queue->tracking();
  // Either address may be NULL when the caller wants just the other value.
  if (procedure) *procedure = tracking.procedure;
  if (refCon) *refCon = tracking.refCon;
  return noErr;
}

OSErr initializeOffscreen(WorldQueueUnit* queue, OSType format, std::int32_t width, std::int32_t height,
                          std::int32_t rowBytes, bool, bool* hasChanged) {
  return queue->initialize({format, width, height, rowBytes}, hasChanged);
}

OSErr getWorld(WorldQueueUnit* queue, GWorldPtr* world) {
  *world = queue->world();
  // Before initializeOffscreen() has succeeded there is no world: the caller gets NULL and an
  // error.
  return *world ? noErr : OSErr{paramErr};
}

OSErr copyAndEnqueue(WorldQueueUnit* queue, const TimeRecord* time, std::uint32_t flags) {
  return queue->copyAndAdd(time, flags);
}

OSErr releasePrevious(WorldQueueUnit* queue) {
  queue->releasePrevious();
  return noErr;
}

OSErr erase(WorldQueueUnit* queue) {
  queue->erase();
  return noErr;
}

constexpr ComponentOperation imageQueueOperations[] = {
    {KMVUSetTrackingCallbackSelector, receiveCall<setTracking>},
    {KMVUGetTrackingCallbackSelector, receiveCall<getTracking>},
    {ImageQueueVUEnqueueSelector, receiveCall<enqueue>},
    {ImageQueueVUFlushSelector, receiveCall<flush>},
};

// flush() takes the base class, so both kinds share it. This table has no selector for tracking or
// for images made elsewhere.
constexpr ComponentOperation worldQueueOperations[] = {
    {GRAdoduQueueVUInitializeOffscreenSelector, receiveWhole<initializeOffscreen>},
    {GRAdoduQueueVUGetGWorldSelector, receiveWhole<getWorld>},
    {GRAdoduQueueVUCopyAndEnqueueSelector, receiveCall<copyAndEnqueue>},
    {GRAdoduQueueVUFlushSelector, receiveCall<flush>},
    {GRAdoduQueueVUReleasePreviousOffscreenSelector, receiveCall<releasePrevious>},
    {GRAdoduQueueVUEraseOffscreenSelector, receiveCall<erase>},
};

}  // namespace

constinit const UnitKind imageQueues{'ique', "Image Queue", makeUnit<QueueUnit>, imageQueueOperations};
constinit const UnitKind worldQueues{'gviq', "World Image Queue", makeUnit<WorldQueueUnit>,
                                     worldQueueOperations};
