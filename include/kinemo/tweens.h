// Tweens: values that move from one to another in the course of time.
//
// An atom container describes a tween, all numbers big-endian as in files:
//   'twnt'  what kind it is (below), a 32-bit number
//   'data'  the value at the start and the one at the end, side by side
//   'twst'  when it starts, 'twdu' how long it lasts: 32-bit times, both may be missing
//   'intr'  its timing follows another tween: the ID of a 'twen' atom in the outermost tween. The atom's own
//           ID is that of the 'data' atom that was in force before, at first 1.
//   'seqe'  a step of a sequence, 12 bytes: up to which part of the time (Fixed, 1.0 is all of it), the ID
//           of a 'twen' atom below the tween, and that of its 'data' atom. The time of the first is that of all
// A tween that moves a region ('gvrg' in storage form, or the black of a 'PICT') has that besides. What moves
// the timing may have 'omax' and 'omin', the range of its values.
#pragma once

#include "kinemo/callbacks.h"
#include "kinemo/types.h"

enum : OSType {
  tweenShort = 1,
  tweenLong = 2,
  tweenFixed = 3,
  tweenPoint = 4,
  tweenRect = 5,
  tweenRegion = 6,  // two rectangles, between which the region moves
  tweenMatrix = 7,
  tweenColor = 8,
  tweenModeAndColor = 9,  // the mode stays: TweenedMode
  tweenFloat = 10,
  tweenDouble = 11,
  tweenFixedPoint = 12,
  tweenTrackSlice = '3slc'  // has no value
};                          // any other kind is a component of type 'twen'

// The value of tweenModeAndColor.
#pragma pack(push, 2)
struct TweenedMode {
  std::int32_t mode;
  std::uint16_t red, green, blue;
};
#pragma pack(pop)
static_assert(sizeof(TweenedMode) == 10);

// What a tweener component gets to work out a value, which it hands to `dataProc` with this record, its
// address and its size.
struct KMTweenRecord {
  static constexpr std::uint32_t allocatesNothing = 1;

  std::uint32_t version;  // 2
  KMAtomContainer container;
  KMAtom tween, data;
  Fixed percent;  // 0 to 1.0
  TweenerDataUPP dataProc;
  void* dataRef;
  std::uint32_t reserved;
  Fract fraction;  // the same as `percent`, more exactly; from version 1
  std::uint32_t flags;
};

using KMTween = struct OpaqueKMTween*;

extern "C" {

// A duration of 0 leaves the tween its own. The container must stay as it is until the tween is disposed of.
// paramErr for a description that lacks something.
OSErr KMNewTween(KMTween* tween, KMAtomContainer container, KMAtom tweenAtom, TimeValue duration);
OSErr KMDisposeTween(KMTween tween);

// The value at a time, in the machine's own order, goes to the procedure or into the handle, which takes its
// size; `size` may be NULL. `dataRef` is a KMTweenRecord of the caller's, or NULL.
OSErr KMDoTween(KMTween tween, TimeValue time, Handle result, std::int32_t* size, TweenerDataUPP dataProc,
                void* dataRef);
// Allocates nothing, so that it may be called at any moment. paramErr when there is too little room;
// unimplementedEntry for a region, and where a sequence has to go on to another step: KMDoTween does that.
OSErr KMDoTweenPtr(KMTween tween, TimeValue time, void* result, std::int32_t room);

}  // extern "C"
