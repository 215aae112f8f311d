// Tweens as clients make and run them, from the atoms that describe them.
#include <algorithm>
#include <cstring>

#include "foundation/live_set.h"
#include "host/counting.h"
#include "host/errors.h"
#include "host/fixed.h"
#include "host/memory.h"
#include "kinemo/atoms.h"
#include "kinemo/errors.h"
#include "output/tweens/tween.h"

namespace {

// Makes tweens from atoms and works out their values. Creation finds the type, start and duration
// and, through findTiming, perhaps another tween that bends the time, made in the same way. Each
// value asks that timing tween first, turns the time into a percentage, enters the right step of a
// sequence, and leaves the rest to the kind, which hands its result to the record's procedure.
// This set holds the tweens given to clients, and the calls that take one look here before they
// touch it. Timing tweens belong to the tween they bend and are not in the set.
constinit LiveSet<OpaqueKMTween> tweens;  // those of clients

// Timing tweens may refer to each other in a circle. A client's tween has depth 0, and one of
// depth 16 that needs another answers paramErr, which ends the recursion.
constexpr int deepest = 16;  // tweens that bend each other's timing
constexpr KMAtomID rootID = 1;

// The part of a sequence that a moment lies in.
struct Step {
  KMAtom tween = 0, data = 0;
  Fixed start = 0, end = 0;
};

// Leaves the number alone on failure, so callers set a default before and may ignore the error.
// Longer data is accepted, and its first four bytes count.
OSErr readNumber(KMAtomContainer container, KMAtom atom, std::int32_t* number) {
  void* data = nullptr;
  std::int32_t size = 0;
  if (!atom) return paramErr;
  if (const OSErr error = KMGetAtomDataPtr(container, atom, &size, &data)) return error;
  if (size < 4) return paramErr;
  Big<std::int32_t> stored;
  std::memcpy(&stored, data, sizeof stored);
  *number = stored;
  return noErr;
}

// A parent of 0 gives 0, so that lookups can be chained and only the last result needs a check.
KMAtom child(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id = 1) {
  return parent ? KMFindChildByID(container, parent, type, id, nullptr) : 0;
}

}  // namespace

// A sequence reads its atoms again for each value, so the container must last as long as the
// tween.
struct OpaqueKMTween : RetiredLate {
  KMAtomContainer container;
  KMAtom outermost;
  KMAtom sequence = 0;  // the tween itself when it has steps
  Step step;
  TimeValue start = 0, duration = 0;
  TimeValue givenDuration = 0;  // by whoever made it; 0: it has its own
  OwnedTweenKind kind;          // NULL for one without a value

  // Another tween that turns the time into a time of this one.
  std::unique_ptr<OpaqueKMTween> timing;
  KMAtomID timingID = 0;
  std::int64_t outputRange = 0;  // what it answers, for all of the duration; 0: times as they are
  std::int32_t outputMinimum = 0;
  int depth = 0;

  OSErr create(TimeValue maximum);
  OSErr findStep(Fixed percent, Step* found) const;
  OSErr enter(const Step& next, bool isFirst);
  OSErr findTiming(KMAtomID id);
  OSErr value(TimeValue time, KMTweenRecord& record);
};

// The kind is chosen once, from the step at 0 percent, and serves the later steps of a sequence
// too.
OSErr OpaqueKMTween::create(TimeValue maximum) {
  givenDuration = maximum;
  Step first{outermost, child(container, outermost, 'data'), 0, fixedOne};
  if (KMCountChildrenOfType(container, outermost, 'seqe') > 0) {
    sequence = outermost;
    if (const OSErr error = findStep(0, &first)) return error;
  }
  std::int32_t type = 0;
  if (readNumber(container, child(container, first.tween, 'twnt'), &type) != noErr) return paramErr;
  const auto known = static_cast<OSType>(type);
  kind = makePlainTween(known);
  // A track slice gets no kind: value still fills in the percentage and the atoms of its record,
  // but answers paramErr.
  if (!kind && known != tweenTrackSlice)
    kind = known == tweenRegion ? makeRegionTween() : makeComponentTween(known);
  return enter(first, true);
}

// Behind the last step, that one holds on.
OSErr OpaqueKMTween::findStep(Fixed percent, Step* found) const {
  struct Entry {
    Big<Fixed> end;
    Big<KMAtomID> tween, data;
  } entry;
  *found = {};
  // create sets sequence only when there are entries, so entry is filled when the loop is over.
  const std::int16_t count = KMCountChildrenOfType(container, sequence, 'seqe');
  for (const std::int16_t index : upTo(count)) {
    void* data = nullptr;
    std::int32_t size = 0;
    const KMAtom atom = KMFindChildByIndex(container, sequence, 'seqe', index, nullptr);
    if (KMGetAtomDataPtr(container, atom, &size, &data) != noErr || size < std::int32_t{sizeof entry})
      return paramErr;
    std::memcpy(&entry, data, sizeof entry);
    // Each step begins where the one before ends. With ends at 0.25, 0.5 and 1, a percentage of
    // 0.3 gives the step from 0.25 to 0.5, while exactly 0.25 still belongs to the first.
    found->start = found->end;
    found->end = entry.end;
    if (found->end >= percent) break;
  }
  found->tween = child(container, sequence, 'twen', entry.tween);
  found->data = child(container, found->tween, 'data', entry.data);
  return found->tween && found->data ? noErr : paramErr;
}

OSErr OpaqueKMTween::enter(const Step& next, bool isFirst) {
  KMAtomID before = rootID;
  if (step.data) KMGetAtomTypeAndID(container, step.data, nullptr, &before);
  const bool isOtherTween = next.tween != step.tween;
  const bool isOtherData = next.data != step.data;
  step = next;
  // Entries may share their data. Then only the bounds of the step change, and the kind need not
  // begin again.
  if (!isOtherData && !isFirst) return noErr;
  if (isFirst) {  // for all steps, or the same moment would lie in another one after each change
    // The step's tween is read second, so its numbers win over those of the outermost one. What
    // neither has stays 0.
    for (const KMAtom atom : {outermost, step.tween}) {
      readNumber(container, child(container, atom, 'twst'), &start);
      readNumber(container, child(container, atom, 'twdu'), &duration);
    }
  }
  if (givenDuration != 0) duration = givenDuration;
  if (kind) {
    if (const OSErr error = kind->begin(container, step.tween, step.data)) return error;
  }
  return isOtherTween || before != timingID ? findTiming(before) : noErr;
}

OSErr OpaqueKMTween::findTiming(KMAtomID id) {
  timing.reset();
  timingID = id;
  const KMAtom atom = child(container, step.tween, 'intr', id);
  if (!atom) return noErr;
  std::int32_t target = 0, maximum = 0;
  const OSErr error = readNumber(container, atom, &target);
  const KMAtom other = child(container, outermost, 'twen', target);
  if (error != noErr || !other || depth >= deepest) return paramErr;
  outputRange = outputMinimum = 0;
  const auto first = [&](KMAtomType type) { return KMFindChildByIndex(container, other, type, 1, nullptr); };
  // Without 'omax' the range stays 0, and value takes the other tween's answer for a time as it
  // is.
  if (readNumber(container, first('omax'), &maximum) == noErr) {
    readNumber(container, first('omin'), &outputMinimum);
    // In 64 bits, since the difference of two 32-bit numbers may not fit in 32.
    outputRange = std::int64_t{maximum} - outputMinimum;
  }
  std::unique_ptr<OpaqueKMTween> made(new OpaqueKMTween{{}, container, other});
  made->depth = depth + 1;
  // The timing tween gets this one's duration, so that both run equally long. It is kept only when
  // it is complete.
  if (const OSErr failed = made->create(duration)) return failed;
  timing = std::move(made);
  return noErr;
}

namespace {

struct HandleResult : KMTweenRecord {
  Handle handle;
  std::int32_t* size;
};

// Must go with a HandleResult, since it casts the record to one. Without a handle the value is
// dropped, and that is no error.
ComponentResult intoHandle(Word record, Word value, Word size, Word, Word, Word, Word, Word) {
  const auto& result = *static_cast<const HandleResult*>(record.to<KMTweenRecord*>());
  if (!result.handle) return noErr;
  SetHandleSize(result.handle, size.to<Size>());
  if (const OSErr error = MemError()) return error;
  // The handle is followed only after the resizing, which may have moved its block.
  std::memcpy(*result.handle, value.to<const void*>(), size.to<std::size_t>());
  if (result.size) *result.size = size.to<std::int32_t>();
  return noErr;
}

struct BufferResult : KMTweenRecord {
  void* buffer;
  std::int32_t room;
};

// Must go with a BufferResult. A value larger than the room is refused whole, not cut.
ComponentResult intoBuffer(Word record, Word value, Word size, Word, Word, Word, Word, Word) {
  const auto& result = *static_cast<const BufferResult*>(record.to<KMTweenRecord*>());
  if (result.room < size.to<Size>()) return paramErr;
  if (result.buffer) std::memcpy(result.buffer, value.to<const void*>(), size.to<std::size_t>());
  return noErr;
}

// The flag makes region tweens and changes of step answer unimplementedEntry instead of
// allocating.
BufferResult recordForBuffer(void* buffer, std::int32_t room) {
  BufferResult record{};
  record.version = 2;
  record.flags = KMTweenRecord::allocatesNothing;
  record.dataProc = intoBuffer;
  record.buffer = buffer;
  record.room = room;
  return record;
}

// Clears the lowest four bits: 1 of 3 gives 0x5555 and becomes 0x5550. Both 0 and fixedOne stay
// exact.
Fixed percentOf(Fixed part, Fixed all) { return std::clamp(FixDiv(part, all), 0, fixedOne) & ~15; }

}  // namespace

OSErr OpaqueKMTween::value(TimeValue given, KMTweenRecord& record) {
  std::int64_t time = given;
  if (timing) {
    std::int32_t other = 0;
    BufferResult result = recordForBuffer(&other, sizeof other);
    if (const OSErr error = timing->value(given, result)) return error;
    time = other;
    // Maps the answer's range to the duration: with a minimum of 0, a range of 100, a duration of
    // 600 and a start of 60, an answer of 25 gives 60 + 25 * 600 / 100 = 210.
    if (outputRange != 0) time = start + (std::int64_t{other} - outputMinimum) * duration / outputRange;
  }
  const std::int64_t passed = time - start;
  const auto part = static_cast<TimeValue>(std::clamp<std::int64_t>(passed, 0, std::max(duration, 0)));
  // A duration of 0 counts as over from the start on, so percentOf never divides by it here.
  record.percent = passed < 0 ? 0 : passed >= duration ? fixedOne : percentOf(part, duration);
  if (record.version > 0) record.fraction = FracDiv(part, std::max(duration, 1));
  if (sequence) {
    Step next;
    if (const OSErr error = findStep(record.percent, &next)) return error;
    // Entering other data makes the kind begin again, which may allocate. The tween stays in its
    // old step then.
    if (next.data != step.data && record.version >= 2 && record.flags & KMTweenRecord::allocatesNothing) {
      return unimplementedEntry;
    }
    if (const OSErr error = enter(next, false)) return error;
    // From here on the percentage is that within the step: 0.3 in the step from 0.25 to 0.5
    // becomes about 0.2.
    record.percent = percentOf(record.percent - step.start, step.end - step.start);
  }
  record.container = container;
  record.tween = step.tween;
  record.data = step.data;
  return kind ? kind->value(record) : paramErr;
}

OSErr KMNewTween_priv(KMTween* tween, KMAtomContainer container, KMAtom tweenAtom, TimeValue duration) {
  if (tween) *tween = nullptr;
  if (!tween || !container) return paramErr;
  return withoutExceptions([&]() -> OSErr {
    std::unique_ptr<OpaqueKMTween> made(new OpaqueKMTween{{}, container, tweenAtom});
    if (const OSErr error = made->create(duration)) return error;
    // made owns the tween until the set has it, so a failure up to here deletes it.
    if (!tweens.add(made.get())) return memFullErr;
    *tween = made.release();
    return noErr;
  });
}

OSErr KMDisposeTween_priv(KMTween tween) {
  if (!tweens.remove(tween)) return paramErr;
  delete tween;
  return noErr;
}

OSErr KMDoTween_priv(KMTween tween, TimeValue time, Handle result, std::int32_t* size,
                     TweenerDataUPP dataProc, void* dataRef) {
  if (!tweens.has(tween)) return paramErr;
  HandleResult own{};
  own.version = 2;
  own.handle = result;
  own.size = size;
  // Emptied first, so that a tween that fails leaves no older value in the handle.
  if (result) SetHandleSize(result, 0);
  // A client's record is used only together with a client's procedure, so intoHandle always meets
  // the record made here.
  KMTweenRecord& record = dataProc && dataRef ? *static_cast<KMTweenRecord*>(dataRef) : own;
  record.dataProc = dataProc ? dataProc : intoHandle;
  return withoutExceptions([&]() -> OSErr { return tween->value(time, record); });
}

OSErr KMDoTweenPtr_priv(KMTween tween, TimeValue time, void* result, std::int32_t room) {
  if (!tweens.has(tween)) return paramErr;
  BufferResult record = recordForBuffer(result, room);
  return tween->value(time, record);
}
