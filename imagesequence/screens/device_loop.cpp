/*
 * Carries out one action of a sequence on the screen or screens that its pixels touch, or once for
 * pixels that lie elsewhere. A DeviceLoop lives for one call: run settles the codec, locks the
 * destination, finds the clip region, and draws through ICMAction. The sequence's screens record
 * carries state between these steps: areSeveral and isFirst tell ICMAction which screen it is
 * working for, and the kept clip lasts from one call to the next. Whether ICMAction was reached
 * decides in the end who reports the frame to the client.
 */
#include "imagesequence/device_loop.h"

#include <utility>

#include "host/drop_error.h"
#include "host/grevel/errors.h"
#include "host/grevel/port_state.h"
#include "host/grevel/screen_pixels.h"
#include "imagecodec/references.h"
#include "imagesequence/screens/screen_access.h"
#include "imagesequence/sequence.h"
#include "imagesequence/sources.h"
#include "imagesequence/timing/completion.h"
#include "kinemo/errors.h"

namespace {

Rect moved(Rect rect, Point by) {
  OffsetRect(&rect, by.h, by.v);
  return rect;
}

bool isActive(GDHandle device) {
  constexpr std::uint16_t both = deviceIsScreen | deviceIsActive;
  return ((*device)->flags & both) == both;
}

bool isUnder(GDHandle device, const Rect& global) {
  Rect common;
  return isActive(device) && SectRect(&global, &(*device)->rect, &common);
}

// The next active screen under the rectangle.
GDHandle nextUnder(GDHandle device, const Rect& global) {
  while (device && !isUnder(device, global)) device = GetNextDevice(device);
  return device;
}

// The screen whose colours say most: a deeper one, and of those with few colours the later one, unless the
// earlier one's are no standard colours.
GDHandle bestUnder(const Rect& global) {
  // The result is null if no active screen lies under the rectangle; the callers here have found
  // one before they ask.
  GDHandle best = nullptr;
  for (GDHandle device = nextUnder(GetDeviceList(), global); device;
       device = nextUnder(GetNextDevice(device), global)) {
    if (!best) {
      best = device;
      continue;
    }
    const PixMap &other = **(*device)->pixMap, &map = **(*best)->pixMap;
    const std::uint32_t seed = map.colorTable ? std::uint32_t{(*map.colorTable)->seed} : 0;
    // Of two screens with 8 bits, the later wins if the best so far has a seed from 33 to 40. A
    // map without a colour table counts as 0 and keeps its place, and so does the first of two
    // screens with 32 bits.
    const bool isAsGood = other.pixelSize == map.pixelSize && map.pixelSize <= 8 && seed >= 33 && seed <= 40;
    if (other.pixelSize > map.pixelSize || isAsGood) best = device;
  }
  return best;
}

// The completion procedure of a frame, which must hear of it exactly once.
ICMCompletionProcRecord* realCompletion(const SequenceAction* action) {
  return action && action->completion != completeSilently ? action->completion : nullptr;
}

class DeviceLoop {
 public:
  DeviceLoop(SequenceAction* action, ActionCode code, ICMSequence sequence, const Rect& rect,
             PixMapHandle pixels, const void* data, std::uint32_t flags)
      : action_(action),
        code_(code),
        sequence_(sequence),
        rect_(rect),
        map_(pixels),
        data_(data),
        flags_(flags) {}

  // The sequence's port is the current one.
  OSErr run(RgnHandle mask);

 private:
  // Asked for both at the lock and at the unlock, so the answer must not change while run is at
  // work.
  std::uint32_t lockFlags() const {
    return isScheduled() ? lockTakesPort | lockTellsNobody : std::uint32_t{lockTakesPort};
  }
  bool isScheduled() const { return code_ == decompressFrame && action_ && action_->time; }
  bool isFrame() const { return code_ == compressFrame || code_ == decompressFrame; }
  bool updatesNoScreen() const { return sequence_->flags & frameUpdatesNoScreen; }

  bool needsLastReport() const;
  void settleBusyCodec();
  bool isAllThere(RgnHandle mask) const;
  OSErr findRegion(RgnHandle mask);
  OSErr clipRegion();
  OSErr draw();
  OSErr drawOnScreens();
  OSErr drawOnEach(GDHandle first, const Rect& global);
  OSErr drawOn(GDHandle device, RgnHandle region);
  void shield();
  void decodeUnseen();
  OSErr act(PixMap* pixels, RgnHandle region) {
    hasActed_ = true;
    return ICMAction(action_, code_, sequence_, region, pixels, data_);
  }
  void complete(OSErr error) const;

  SequenceAction* action_;
  ActionCode code_;
  ICMSequence sequence_;
  Rect rect_;
  PixMapHandle map_;
  const void* data_;
  std::uint32_t flags_;

  RgnHandle region_ = nullptr;  // NULL: nothing has to be clipped
  bool hasActed_ = false;
};

// There is one record of who hears of a frame that is shown at once, and this frame takes it over. Codecs need
// not say that they are busy, and may report when they like. Those of sessions have records of their own.
bool DeviceLoop::needsLastReport() const {
  if (code_ != decompressFrame || sequence_->session) return false;
  const bool isHeard = sequence_->shared->completion.procedure || realCompletion(action_);
  return isHeard && sequence_->framesAreOutstanding;
}

// A frame that is decompressed at once comes after all that is still going on.
void DeviceLoop::settleBusyCodec() {
  if (sequence_->codecMayBeBusy) WaitSequenceDone(sequence_->codec, sequence_, false);
  if (code_ == decompressFrame) FlushQueuedFrames(sequence_);
  if (needsLastReport()) WaitSequenceDone(sequence_->codec, sequence_, true);
}

// Clients dispose of worlds, mattes and masks before the sequence that uses them.
bool DeviceLoop::isAllThere(RgnHandle mask) const {
  // Another handle may lie where the pixel map of a closed world was.
  if (map_ == sequence_->destination && !IsValidPort(sequence_->port)) return false;
  return isPixelMap(map_) && (!sequence_->matte || isPixelMap(sequence_->matte)) && (!mask || *mask);
}

OSErr DeviceLoop::findRegion(RgnHandle mask) {
  // A kept clip is used as it stands: neither the mask nor the port is looked at again until
  // clipIsKept is cleared.
  if (sequence_->settings & sequenceKeepsClip && sequence_->screens.clipIsKept) {
    region_ = sequence_->screens.keptClipIsAll ? nullptr : sequence_->screens.workRgn;
    return noErr;
  }
  if (!sequence_->screens.workRgn) sequence_->screens.workRgn = NewRgn();
  if (!sequence_->screens.workRgn) return memFullErr;
  if (mask) {
    CopyRgn(mask, sequence_->screens.workRgn);
    region_ = sequence_->screens.workRgn;
  } else {
    // region_ stays null here, so nothing is clipped unless clipRegion cuts this rectangle down.
    RectRgn(sequence_->screens.workRgn, &rect_);
  }
  if (GVError() != noErr) return GVError();
  if (flags_ & (clipsToPortClip | clipsToVisible)) {
    if (const OSErr error = clipRegion()) return error;
  }
  // Set only once everything has succeeded, so a half-made region is not taken for a kept one.
  sequence_->screens.clipIsKept = true;
  sequence_->screens.keptClipIsAll = region_ == nullptr;
  return noErr;
}

// Cuts the work region down to what the port shows. The result emptyImage means that nothing is
// left to draw, which lets run give the frame to the codec unseen.
OSErr DeviceLoop::clipRegion() {
  region_ = sequence_->screens.workRgn;
  const OwnedRgn limit(NewRgn());
  if (!limit) return memFullErr;
  const auto cut = [&](void (*get)(CGrafPtr, RgnHandle)) {
    get(sequence_->port, limit.get());
    if (GVError() == noErr) SectRgn(region_, limit.get(), region_);
    return GVError() == noErr;
  };
  if (flags_ & clipsToVisible && !cut(GetPortVisRgn)) return emptyImage;
  if (flags_ & clipsToPortClip && !cut(GetPortClipRgn)) return emptyImage;
  // A frame that updates no screen has to reach the codec even if its region is empty.
  if (updatesNoScreen()) return noErr;
  Rect bounds, common;
  GetRegionBounds(region_, &bounds);
  if (EmptyRgn(region_) || !SectRect(&bounds, &rect_, &common)) return emptyImage;
  // A region that is just the rectangle clips nothing, and null spares the codec the clipping. If
  // it is one pixel narrower, it stays.
  if (IsRegionRectangular(region_) && bounds == rect_) region_ = nullptr;
  return noErr;
}

OSErr DeviceLoop::draw() {
  if (GetScreenOfPixels(*map_) == GetDeviceList()) return drawOnScreens();
  // The cursor is not in the way of pixels off the screen.
  sequence_->shared->shieldsCursor = false;
  PixMap pixels = **map_;
  return act(&pixels, region_);
}

OSErr DeviceLoop::drawOnScreens() {
  // Only the part inside the clip decides which screens are touched, so a screen under a clipped
  // edge is left out.
  Rect drawn = rect_;
  if (region_) {
    Rect bounds;
    GetRegionBounds(region_, &bounds);
    SectRect(&drawn, &bounds, &drawn);
  }
  // The map's bounds give the way from local to global places: with a bounds.top of -100, a local
  // top of 10 is 110 on the desktop.
  const Rect& origin = (*map_)->bounds;
  const Rect global =
      moved(drawn, {static_cast<std::int16_t>(-origin.top), static_cast<std::int16_t>(-origin.left)});
  const GDHandle main = GetDeviceList();
  // A window with pixels of its own may lie beside the main screen.
  if ((*map_)->baseAddr != (*(*main)->pixMap)->baseAddr) return drawOn(main, region_);
  const GDHandle only = nextUnder(GetDeviceList(), global);
  if (!only) return emptyImage;
  // A single screen needs no region of its own, so a null region stays null.
  if (!nextUnder(GetNextDevice(only), global)) return drawOn(only, region_);

  // Set before the return below, so the sequence shows that there are several screens even if
  // nothing is drawn.
  sequence_->screens.areSeveral = true;
  if (!(flags_ & drawsOnAllDevices)) return noErr;
  // One call serves all the screens, with the depth of the best one.
  if (flags_ & isOnePass) {
    PixMap pixels = **map_;
    pixels.pixelSize = (**(*bestUnder(global))->pixMap).pixelSize;
    sequence_->endsInGrevel = true;
    return act(&pixels, region_);
  }
  return drawOnEach(bestUnder(global), global);
}

// Draws the best screen first and then the others in list order, each clipped to its own part.
// With the completion taken out of the action, the calls for single screens report to nobody.
OSErr DeviceLoop::drawOnEach(GDHandle first, const Rect& global) {
  const OwnedRgn part(NewRgn());
  if (!part) return memFullErr;
  // The client hears of the frame once, when it is on all screens.
  ICMCompletionProcRecord* completion =
      isFrame() && action_ ? std::exchange(action_->completion, nullptr) : nullptr;
  const Rect& bounds = (*map_)->bounds;
  const Point origin{bounds.top, bounds.left};
  const auto drawPart = [&](GDHandle device) {
    // The way back from global to local: with a bounds.left of -50, a screen that begins at 50 has
    // a local left of 0.
    const Rect local = moved((*device)->rect, origin);
    RectRgn(part.get(), &local);
    if (region_) SectRgn(part.get(), region_, part.get());
    return drawOn(device, part.get());
  };
  OSErr error = drawPart(first);
  // Asked again after each screen, because drawing may have ended the sequence or set the flag
  // that keeps it off the screens.
  for (GDHandle device = nextUnder(GetDeviceList(), global);
       device && error == noErr && isValid(sequence_) && !updatesNoScreen();
       device = nextUnder(GetNextDevice(device), global)) {
    if (device != first) error = drawPart(device);
  }
  if (completion) {
    action_->completion = completion;
    // A frame that is to be tried again is not finished, so its client is not told yet.
    if (!isToTryAgain(error)) complete(error);
  }
  return error;
}

// Makes the device current for the length of one call of ICMAction and then puts the former one
// back, whatever the result.
OSErr DeviceLoop::drawOn(GDHandle device, RgnHandle region) {
  const GDHandle before = GetGDevice();
  SetGDevice(device);
  sequence_->device = device;
  if ((*device)->searchProcedures) sequence_->endsInGrevel = true;
  // Colours are indices of the device that is current when they are set.
  if (flags_ & matchesPortColors && device != GetDeviceList()) {
    const SavedColors setAgain;
  }
  PixMap pixels;
  GetPixelsOnScreen(*map_, device, &pixels);
  // Has to come before the drawing, because SetDAsync protects the rectangle that is set here.
  shield();
  const OSErr error = act(&pixels, region);
  // Cleared only after the call, since ICMAction uses it to load data again, to skip compressed
  // frames and to count.
  sequence_->screens.isFirst = false;
  // If frames are still outstanding, the codec may yet draw, and the shield stays until it is
  // ended elsewhere.
  if (sequence_->shared->shieldsCursor && sequence_->shared->cursorShields > 0 &&
      !sequence_->framesAreOutstanding) {
    SetDAsync(sequence_, false);
  }
  SetGDevice(before);
  return error;
}

// Says where the cursor must not be while this frame is drawn.
void DeviceLoop::shield() {
  // Each early return below leaves the frame without a shield.
  SequenceShared& shared = *sequence_->shared;
  shared.shieldsCursor = false;
  if (code_ == beginCompression || code_ == beginDecompression || updatesNoScreen()) return;
  const OwnedRgn visible(NewRgn());
  if (!visible) return;
  Rect area;
  GetPortVisRgn(sequence_->port, visible.get());
  GetRegionBounds(visible.get(), &area);
  if (!SectRect(&area, &rect_, &area)) return;
  if (flags_ & clipsToPortClip) {
    Rect clip;
    GetPortClipRgn(sequence_->port, visible.get());
    GetRegionBounds(visible.get(), &clip);
    if (!SectRect(&area, &clip, &area)) return;
  }
  const Rect& origin = (*map_)->bounds;
  sequence_->screens.cursorRect =
      moved(area, {static_cast<std::int16_t>(-origin.top), static_cast<std::int16_t>(-origin.left)});
  shared.shieldsCursor = true;
}

// Later frames build on this one, so the codec needs it all the same.
void DeviceLoop::decodeUnseen() {
  const auto flags = sequence_->flags;
  if (flags & frameOnlyUpdatesScreen || sequence_->session) return;
  // run does not settle the codec for a scheduled frame, but this one is now decompressed at once.
  if (isScheduled()) settleBusyCodec();
  sequence_->flags |= frameUpdatesNoScreen;
  // The empty action has no time and no completion. ICMAction is called directly and not through
  // act, so hasActed_ stays false and run still reports the frame to its client.
  SequenceAction unseen{};
  PixMap pixels = **map_;
  dropError("the next key frame brings the picture back",
            ICMAction(&unseen, decompressFrame, sequence_, nullptr, &pixels, data_));
  sequence_->flags = flags;
}

void DeviceLoop::complete(OSErr error) const {
  const ICMCompletionProcRecord* completion = realCompletion(action_);
  if (completion && completion->procedure) {
    completion->procedure(error, sourceIsDone | destinationIsDone, completion->refCon);
  }
}

OSErr DeviceLoop::run(RgnHandle mask) {
  // Held to the end, because sequence_ is still used for the unlock after client procedures have
  // run.
  const Kept hold(sequence_);
  if (!sequence_->port) return paramErr;
  const bool locks = code_ == decompressFrame || code_ == decompressImage;
  if (!isScheduled()) settleBusyCodec();
  OSErr error = isAllThere(mask) ? noErr : paramErr;
  if (locks && error == noErr) error = ICMSequenceLockBits(sequence_, nullptr, lockFlags());
  // Remembered apart from the error, which later steps overwrite: a lock that was taken is given
  // back even if drawing fails.
  const bool isLocked = locks && error == noErr;
  if (error == noErr) error = translateChangedSources(sequence_);
  sequence_->screens.areSeveral = false;
  sequence_->screens.isFirst = true;
  if (error == noErr) error = findRegion(mask);
  if (error == noErr && flags_ & opensClip) {
    // Comes after findRegion, which has to read the port's own clip before it is opened. The saved
    // one returns at the end of this block.
    const SavedClip clip;
    if (clip) ClipRect(&wholePlane);
    error = clip ? draw() : OSErr{memFullErr};
  } else if (error == noErr) {
    error = draw();
  }
  if (error == emptyImage && code_ == decompressFrame && !hasActed_) decodeUnseen();
  if (isLocked) {
    // A frame that ends with one of these may have been drawn in part.
    const bool hasDrawn = error == noErr || error == -8969 || error == -8970;
    const bool showsNothing = !hasDrawn || updatesNoScreen();
    ICMSequenceUnlockBits(sequence_, lockFlags() | (showsNothing ? std::uint32_t{unlockShowsLater} : 0));
  }
  // Once ICMAction has been reached through act, the report comes from there or from drawOnEach. A
  // frame that was stopped earlier, by a failed lock or an empty region, is reported here, with
  // its flags cleared before the procedure can read them.
  if (!hasActed_ && isFrame()) {
    if (code_ == decompressFrame && action_ && action_->outFlags) *action_->outFlags = 0;
    complete(error);
  }
  return error;
}

}  // namespace

OSErr ICMDeviceLoop(SequenceAction* action, ActionCode code, ICMSequence sequence, RgnHandle mask,
                    const Rect& rect, PixMapHandle pixels, const void* data, std::uint32_t flags) {
  return DeviceLoop(action, code, sequence, rect, pixels, data, flags).run(mask);
}
