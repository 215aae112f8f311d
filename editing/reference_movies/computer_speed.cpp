// How fast this computer is: how many frames of a small clip it draws in a moment.
#include <atomic>
#include <cstring>

#include "editing/reference_movies/reference_movies.h"
#include "foundation/library_dialog.h"
#include "host/clock.h"
#include "host/memory.h"
#include "host/resources.h"
#include "kinemo/errors.h"
#include "kinemo/image_sequences.h"
#include "kinemo/offscreen_worlds.h"

namespace {

// A description with its size in front, and one compressed frame behind it.
class Clip {
 public:
  // Get1Resource's handle belongs to the resource file, so QRMemHandToHand swaps in a duplicate,
  // which data_ then owns. The members are filled only as far as loading gets, so description()
  // and frame() may be used only after noErr.
  OSErr load() {
    constexpr std::int16_t id = -19103;
    const LibraryResourcesInUse resources;
    Handle resource = Get1Resource('tfrm', id);
    if (!resource) return resNotFound;
    Handle copy = resource;
    OSErr error = QRMemHandToHand(&copy);
    if (error != noErr) return error;
    data_.reset(copy);
    Big<std::uint32_t> size;
    const auto all = static_cast<std::size_t>(QRMemGetHandleSize(data_));
    if (all < sizeof size) return paramErr;
    std::memcpy(&size, *copy, sizeof size);
    // The size comes from the resource and is checked before anything is read by it. The
    // subtraction can't wrap, as at least four bytes are known to be there. With a size of 100,
    // the description is bytes 4 to 103 and the frame starts at 104.
    if (size < sizeof(ImageDescription) || size > all - sizeof size) return paramErr;
    frame_ = sizeof size + size;
    error = QRMemPtrToHand(*copy + sizeof size, description_.out(), static_cast<Size>(std::uint32_t{size}));
    return error;
  }
  ImageDescriptionHandle description() const {
    return reinterpret_cast<ImageDescriptionHandle>(Handle{description_});
  }
  Handle data() const { return data_; }
  // An offset, not a pointer, since the block may move until data() is locked.
  std::size_t frame() const { return frame_; }

 private:
  OwnedHandle data_, description_;
  std::size_t frame_ = 0;
};

constexpr int fastest = 150;

// From 75 frames on, whole fifteens count: 75 gives 600, 134 gives 900 and 149 gives 1000. The cap
// comes first because 150 would give 1100.
std::uint16_t ratingOf(int frames) {
  if (frames >= fastest) return 1000;
  if (frames >= 75) return static_cast<std::uint16_t>(frames / 15 * 100 + 100);
  constexpr struct {
    int above;
    std::uint16_t rating;
  } steps[] = {{50, 500}, {40, 400}, {30, 300}, {20, 200}};
  // The steps fall, so the first match is the highest, and each limit is itself excluded: 51
  // frames give 500, but 50 give 400. With 20 or fewer, 100 is left.
  for (const auto& step : steps) {
    if (frames > step.above) return step.rating;
  }
  return 100;
}

OSErr rateComputer(std::uint16_t* rating) {
  Clip clip;
  OSErr error = clip.load();
  if (error != noErr) return error;
  const Rect bounds{0, 0, (*clip.description())->height, (*clip.description())->width};
  constexpr std::uint32_t usesTemporaryMemory = 4;
  GWorldPtr world = nullptr;
  error = KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, usesTemporaryMemory);
  if (error != noErr) error = KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0);
  if (error != noErr) return error;
  ICMSequence sequence = 0;
  error = DecompressSequenceBegin(&sequence, clip.description(), world, nullptr, nullptr, nullptr, 0, nullptr,
                                  0, 0, anyCodec);
  // draw passes a bare pointer into this block, which must not move while frames are decompressed.
  const HandleLock lock(clip.data());
  const auto draw = [&] {
    return DecompressSequenceFrame(sequence, *clip.data() + clip.frame(), 0, nullptr, nullptr);
  };
  // This first frame is drawn before the clock starts and isn't counted, so the cost of starting
  // up doesn't lower the rating.
  if (error == noErr) error = draw();
  int frames = 0;
  constexpr std::uint64_t duration = 100'000'000;
  // Ends after a tenth of a second, at 150 frames or on an error. The clock is read before a
  // frame, so the last one may run over.
  for (const std::uint64_t start = HostNanoseconds();
       error == noErr && frames < fastest && HostNanoseconds() - start < duration; ++frames) {
    error = draw();
  }
  // Reached after a failed start too, when sequence may still be 0. The sequence ends before the
  // world that it draws into goes.
  if (sequence) CDSequenceEnd(sequence);
  DisposeGWorld(world);
  if (error == noErr) *rating = ratingOf(frames);
  return error;
}

}  // namespace

OSErr KMAltGetComputerSpeed_priv(std::uint16_t* rating) {
  // 0: not known yet. Threads that ask at once measure each for itself, since codecs run under no lock.
  static std::atomic<std::uint16_t> known{0};
  std::uint16_t measured = known;
  // What failed, for want of memory perhaps, is tried again.
  const OSErr error = measured != 0 ? OSErr{noErr} : rateComputer(&measured);
  if (error == noErr) known = measured;
  // A caller without a place for the rating still causes the measurement, which is kept for the
  // next call. After a failure the caller gets 0, which no real rating can be.
  if (!rating) return paramErr;
  *rating = measured;
  return error;
}
