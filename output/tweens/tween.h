#pragma once

#include <memory>

#include "kinemo/tweens.h"

[[nodiscard]] OSErr KMNewTween_priv(KMTween* tween, KMAtomContainer container, KMAtom tweenAtom,
                                    TimeValue duration);
OSErr KMDisposeTween_priv(KMTween tween);
[[nodiscard]] OSErr KMDoTween_priv(KMTween tween, TimeValue time, Handle result, std::int32_t* size,
                                   TweenerDataUPP dataProc, void* dataRef);
[[nodiscard]] OSErr KMDoTweenPtr_priv(KMTween tween, TimeValue time, void* result, std::int32_t room);

// What a kind of tween does with its two values.
class TweenKind {
 public:
  virtual ~TweenKind() = default;
  // Before the first value, and for each further data of a sequence.
  [[nodiscard]] virtual OSErr begin(KMAtomContainer, KMAtom, KMAtom) { return noErr; }
  [[nodiscard]] virtual OSErr value(KMTweenRecord& record) = 0;
};
using OwnedTweenKind = std::unique_ptr<TweenKind>;

OwnedTweenKind makePlainTween(OSType kind);  // NULL for other kinds than those of plain values
OwnedTweenKind makeRegionTween();
OwnedTweenKind makeComponentTween(OSType kind);

// Hands a value to the record's procedure.
[[nodiscard]] OSErr deliver(KMTweenRecord& record, const void* value, Size size);
// Reads the two rectangles of the record's data and answers the one in between.
[[nodiscard]] OSErr tweenedRect(const KMTweenRecord& record, Rect* first, Rect* between);
