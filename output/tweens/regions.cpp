// A region that moves and changes its size, or the black pixels of a picture that does.

#include "host/grevel.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/port_state.h"
#include "host/memory.h"
#include "kinemo/atoms.h"
#include "kinemo/errors.h"
#include "kinemo/handles.h"
#include "kinemo/lists.h"
#include "kinemo/offscreen_worlds.h"
#include "output/tweens/tween.h"

namespace {

// Answers the region in between for a tween whose data is a pair of rectangles. The shape comes
// from a stored region or, without one, from a picture: begin loads one of the two, and value maps
// the region from the first rectangle to the tweened one, or draws the picture there and collects
// its black pixels. Each value goes into a new region, so the loaded shape stays as it was for the
// next moment.
OSErr copyAtom(KMAtomContainer container, KMAtom atom, OwnedHandle* copy) {
  *copy = OwnedHandle(NewHandle(0));
  return *copy ? KMCopyAtomDataToHandle(container, atom, *copy) : memFullErr;
}

// What a picture draws black in the rectangle.
OSErr regionOfPicture(PicHandle picture, const Rect& rect, RgnHandle region) {
  if (EmptyRect(&rect)) return noErr;
  GWorldPtr world = nullptr;
  constexpr std::uint32_t keepsLocalMemory = 0x1000;
  if (const OSErr error = KMNewGWorld(&world, 1, &rect, nullptr, nullptr, keepsLocalMemory)) return error;
  OSErr error = noErr;
  {
    // The inner block ends before DisposeGWorld, so that the world is no longer the current port
    // when it goes.
    const SavedWorld callers;
    SetGWorld(world, nullptr);
    EraseRect(&rect);
    DrawPicture(picture, &rect);
    error = GVError();
    if (error == noErr)
      error = BitMapToRegion(region, reinterpret_cast<const BitMap*>(*GetPortPixMap(world)));
  }
  DisposeGWorld(world);
  return error;
}

class RegionTween : public TweenKind {
  OSErr begin(KMAtomContainer container, KMAtom tween, KMAtom) override {
    // Both go first, since begin runs again for further data and value prefers a region to a
    // picture.
    region_.reset();
    picture_.reset();
    OwnedHandle storage;
    if (const KMAtom atom = KMFindChildByID(container, tween, 'gvrg', 1, nullptr)) {
      if (const OSErr error = copyAtom(container, atom, &storage)) return error;
      region_.reset(KMNewRegionFromStorage(storage));
      return region_ ? noErr : memFullErr;
    }
    const KMAtom atom = KMFindChildByID(container, tween, 'PICT', 1, nullptr);
    return atom ? copyAtom(container, atom, &picture_) : listItemNotFound;
  }

  OSErr value(KMTweenRecord& record) override {
    if (!region_ && !picture_) return paramErr;
    if (record.version >= 2 && record.flags & KMTweenRecord::allocatesNothing) return unimplementedEntry;
    Rect first, now;
    if (const OSErr error = tweenedRect(record, &first, &now)) return error;
    const OwnedRgn moved(NewRgn());
    if (!moved) return memFullErr;
    OSErr error = noErr;
    if (region_) {
      CopyRgn(region_.get(), moved.get());
      // With first 10 wide and now 20 wide, both from 0, a point at 5 comes to 10.
      MapRgn(moved.get(), &first, &now);
      error = GVError();
    } else {
      error = regionOfPicture(reinterpret_cast<PicHandle>(Handle{picture_}), now, moved.get());
    }
    if (error != noErr) return error;
    const auto handle = reinterpret_cast<Handle>(moved.get());
    // deliver gets the bare address, and the block must not move while the receiver makes room.
    // The lock ends with the region.
    HLock(handle);
    return deliver(record, *handle, GetHandleSize(handle));
  }

  OwnedRgn region_;
  OwnedHandle picture_;
};

}  // namespace

OwnedTweenKind makeRegionTween() { return std::make_unique<RegionTween>(); }
