/*
 * Renders one frame of an effect by running it through a decompression sequence. renderEffect
 * wraps the target and each source in a FrameWorld, adds the progress to the values, and passes
 * the values as the data of the frame, with the sources attached as numbered images. The finished
 * pixels go back into the picture only when each step succeeded. The sequence works on the memory
 * of the worlds, so it is ended before they go.
 */
#include "rendering.h"

#include <memory>

#include "host/cut.h"
#include "host/fixed.h"
#include "host/memory.h"
#include "kinemo/offscreen_worlds.h"
#include "kinemo/sequence_sources.h"
#include "pixels.h"

namespace {

// Pixels in memory that are also a world.
class FrameWorld {
 public:
  // pixels_ is a big-endian copy of the frame, and the world draws into that same memory. The
  // destructor disposes of the world while pixels_ still exists, and a copied FrameWorld would
  // dispose of it twice.
  explicit FrameWorld(const Frame& frame) : pixels_(frame.pixels.begin(), frame.pixels.end()) {
    const Rect bounds = rectOf(0, 0, frame.height, frame.width);
    error_ = KMNewGWorldFromPtr(&world_, 32, &bounds, nullptr, nullptr, 0, pixels_.data(), frame.width * 4);
    if (error_ == noErr) error_ = MakeImageDescriptionForPixMap(GetPortPixMap(world_), description_.out());
  }
  ~FrameWorld() {
    if (world_) DisposeGWorld(world_);
  }
  FrameWorld(const FrameWorld&) = delete;
  FrameWorld& operator=(const FrameWorld&) = delete;

  OSErr error() const { return error_; }
  GWorldPtr world() const { return world_; }
  const std::vector<Big<std::uint32_t>>& pixels() const { return pixels_; }

  OSErr addTo(ICMSequence sequence, std::int32_t number) const {
    ImageSequenceDataSource* source = nullptr;
    const OSErr error =
        CDSequenceNewDataSource(sequence, &source, 'srcs', number, description_.get(), nullptr, {});
    const auto size = static_cast<std::int32_t>(pixels_.size() * sizeof pixels_[0]);
    return error == noErr ? CDSequenceSetSourceData(source, pixels_.data(), size) : error;
  }

 private:
  struct Description {
    ~Description() {
      if (handle) QRMemDisposeHandle(reinterpret_cast<Handle>(handle));
    }
    ImageDescriptionHandle* out() { return &handle; }
    ImageDescriptionHandle get() const { return handle; }
    ImageDescriptionHandle handle = nullptr;
  };

  std::vector<Big<std::uint32_t>> pixels_;
  GWorldPtr world_ = nullptr;
  Description description_;
  OSErr error_;
};

// Start and end get the same value, so the effect stands at that one point: 0.5 is stored as
// 0x00008000 in both. The atoms are inserted into the caller's container and stay there after the
// render.
OSErr addProgress(KMAtomContainer values, double progress) {
  const Big<Fixed> now = X2Fix(progress);
  OSErr error = noErr;
  for (const OSType when : {OSType{'strt'}, OSType{'endp'}}) {
    if (error == noErr) error = KMInsertChild(values, rootAtom, when, 1, 0, sizeof now, &now, nullptr);
  }
  return error;
}

}  // namespace

OSErr renderEffect(OSType effect, KMAtomContainer values, std::span<const Frame> sources, double progress,
                   Frame* picture) {
  const FrameWorld to(*picture);
  std::vector<std::unique_ptr<const FrameWorld>> from;
  OSErr error = to.error();
  for (const Frame& each : sources) {
    from.push_back(std::make_unique<const FrameWorld>(each));
    if (error == noErr) error = from.back()->error();
  }
  if (error == noErr) error = addProgress(values, progress);
  ImageDescriptionHandle description = nullptr;
  if (error == noErr) error = MakeImageDescriptionForEffect(effect, &description);
  if (error != noErr) return error;
  (*description)->width = static_cast<std::int16_t>(picture->width);
  (*description)->height = static_cast<std::int16_t>(picture->height);
  ICMSequence sequence = nullptr;
  error = DecompressSequenceBeginS(&sequence, description, nullptr, 0, to.world(), nullptr, nullptr, nullptr,
                                   0, nullptr, 0, 0, nullptr);
  // Sources count from 1 and have to be attached before the frame that is made of them.
  for (std::size_t i = 0; error == noErr && i < from.size(); ++i)
    error = from[i]->addTo(sequence, static_cast<std::int32_t>(i + 1));
  if (error == noErr)
    error = DecompressSequenceFrameS(sequence, *values, GetHandleSize(values), 0, nullptr, nullptr);
  // Reached after an error too, so a sequence that was begun is ended and the description freed in
  // either case.
  if (sequence) CDSequenceEnd(sequence);
  QRMemDisposeHandle(reinterpret_cast<Handle>(description));
  if (error == noErr) picture->pixels.assign(to.pixels().begin(), to.pixels().end());
  return error;
}
