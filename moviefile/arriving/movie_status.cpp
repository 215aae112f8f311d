/*
 * Ties a movie to a reference-counted status object through which clients ask how far its data has
 * arrived. The object is made on first request, kept in the movie's loading record, and marked
 * detached when the movie lets go of it, so a client still holding a reference gets an error and
 * not a dead movie. Property requests are matched against one table whose getters mostly ask the
 * PlayabilityMonitor inside the object. A parallel set of calls reaches single data handlers by
 * their place in the extent table. The movie's task drives the monitor and counts changes of the
 * answer.
 */
#include "moviefile/movie_status.h"

#include <cstring>
#include <new>
#include <utility>

#include "host/clock.h"
#include "host/mirel/mirel.h"
#include "host/text.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"
#include "kinemo/properties.h"
#include "movie/ask_handler.h"
#include "movie/in_use.h"
#include "movie/load_state.h"
#include "movie/records.h"
#include "moviefile/arriving/playability.h"
#include "moviefile/arriving/time_table.h"

namespace {

// Kept apart from paramErr, so a caller can tell an object that outlived its movie from a null
// one.
constexpr OSErr isDetached = -1;

// The runtime's header has to stay the base, because the casts here treat one address as both the
// runtime's object and this record. The memory can outlive the movie, so isAttached must be looked
// at before the monitor's movie is used.
struct Status : MRObject {
  bool isAttached;  // until its movie goes
  PlayabilityMonitor monitor;
};
Status* statusOf(KMMovieStatus status) { return reinterpret_cast<Status*>(status); }

MRStringRef copyFormattingDescription(MRTypeRef, MRDictionaryRef) {
  return MRStringCreateWithCString(nullptr, "[KMMovieStatus]", encodingUTF8);
}
MRStringRef copyDebugDescription(MRTypeRef object) {
  const auto* status = static_cast<const Status*>(object);
  // A description may be requested after the movie has gone; the owner is then printed as null.
  const Movie owner = status->isAttached ? status->monitor.movie() : nullptr;
  return MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("<KMMovieStatus %p [%p]>{ ownerMovie: %#lx)}"),
                                  object, MRGetAllocator(object), reinterpret_cast<unsigned long>(owner));
}

// On failure of the allocation *status is null and memFullErr is returned; for a null movie
// *status is left as it was.
OSErr createStatus(MRAllocatorRef allocator, Movie movie, KMMovieStatus* status) {
  if (!movie) return paramErr;
  // The runtime is asked for the bytes beyond its own header, so the header's size is taken off.
  constexpr std::uint32_t own = sizeof(Status) - sizeof(MRObject);
  auto* made = static_cast<Status*>(MRRuntimeCreateInstance(allocator, KMMovieStatusGetTypeID(), own));
  *status = reinterpret_cast<KMMovieStatus>(made);
  if (!made) return memFullErr;
  made->isAttached = true;
  // The memory comes from the runtime and not from new, so the monitor is constructed in place.
  new (&made->monitor) PlayabilityMonitor(movie);
  return noErr;
}

OSErr check(KMMovieStatus status) {
  if (!status) return paramErr;
  return statusOf(status)->isAttached ? noErr : isDetached;
}

// --- The properties

struct LoadedRange {
  TimeValue start, duration;
};

OSErr getRate(PlayabilityMonitor& monitor, void* value) {
  *static_cast<std::int32_t*>(value) = monitor.movieDataRate();
  return noErr;
}
// The level is a template argument so that each instance fits the plain function pointer in the
// table.
template <std::int32_t level>
OSErr getPercent(PlayabilityMonitor& monitor, void* value) {
  *static_cast<std::int32_t*>(value) = monitor.percentToward(level);
  return noErr;
}
OSErr getPlayability(PlayabilityMonitor& monitor, void* value) {
  *static_cast<std::int32_t*>(value) = monitor.ask();
  return noErr;
}
// True while the movie needs an extent table or its load state is below complete. If the first
// question fails it counts as no need, and the getter still reports success.
OSErr getCanChange(PlayabilityMonitor& monitor, void* value) {
  bool needsExtents = false;
  const OSErr error = KMMovieNeedsTimeToExtentTable_priv(monitor.movie(), &needsExtents);
  *static_cast<bool*>(value) =
      (error == noErr && needsExtents) || GetMovieLoadState_priv(monitor.movie()) < loadStateComplete;
  return noErr;
}
OSErr getLoadedRange(PlayabilityMonitor& monitor, void* value) {
  LoadedRange range{};
  const OSErr error = PrivateKMGetLoadedTimeRangeAroundTimeInMovie(monitor.movie(), nullptr, &range.start,
                                                                   &range.duration, 0, nullptr);
  // The buffer is written even when the call failed, and the error is passed on afterwards.
  std::memcpy(value, &range, sizeof range);
  return error;
}
OSErr getContainerCount(PlayabilityMonitor& monitor, void* value) {
  const auto count = arrivalOf(monitor.movie()).extentTable.entries.size();
  *static_cast<std::int32_t*>(value) = static_cast<std::int32_t>(count);
  return noErr;
}
OSErr getSupply(PlayabilityMonitor& monitor, void* value) {
  const Supply supply = supplyOf(monitor.movie());
  // The table announces 4 bytes for this property, so Supply has to keep that size; a larger one
  // would run past a buffer that was accepted as big enough.
  std::memcpy(value, &supply, sizeof supply);
  return noErr;
}
OSErr getZero(PlayabilityMonitor&, void* value) {
  *static_cast<std::int32_t*>(value) = 0;
  return noErr;
}

// One row is all a new property needs. The size must equal what its getter writes, because buffers
// are checked against the row and not by the getter.
constexpr struct Property {
  OSType propertyClass, property, type;
  std::uint32_t size;
  OSErr (*get)(PlayabilityMonitor& monitor, void* value);
} properties[] = {
    {'moov', 'drat', 'long', 4, getRate},
    {'moov', '%ply', 'long', 4, getPercent<loadStatePlayable>},
    {'moov', '%pth', 'long', 4, getPercent<loadStatePlaythroughOK>},
    {'moov', 'ply?', 'long', 4, getPlayability},
    {'moov', 'plcc', 'bool', 1, getCanChange},
    {'moov', 'lotr', 'opaq', sizeof(LoadedRange), getLoadedRange},
    {'moov', 'supl', 'long', 4, getSupply},
    {'mvSt', 'udcC', 'long', 4, getContainerCount},
    {'mvSt', 'udcS', 'long', 4, getZero},
};

// A null or detached status is reported before the property is looked for. When nothing matches,
// *found still points at the last row, so it may be used only after noErr.
OSErr find(KMMovieStatus status, OSType propertyClass, OSType property, const Property** found) {
  if (const OSErr error = check(status)) return error;
  for (const Property& one : properties) {
    *found = &one;
    if (one.propertyClass == propertyClass && one.property == property) return noErr;
  }
  return noSuchProperty;
}

// The entry of a data reference whose handler keeps parts of it; NULL when there is none of that number.
const TimeTableEntry* containerAt(KMMovieStatus status, std::int32_t index) {
  // Numbers start at 1: of three entries, 3 gives entries[2], while 0 and 4 give null. The pointer
  // leads into the vector and lasts only until that changes.
  const auto& entries = arrivalOf(statusOf(status)->monitor.movie()).extentTable.entries;
  const bool isThere = index >= 1 && index <= std::ssize(entries);
  return isThere ? &entries[static_cast<std::size_t>(index - 1)] : nullptr;
}

}  // namespace

MRTypeID KMMovieStatusGetTypeID() {
  static const MRRuntimeClass description = {.name = "KMMovieStatus",
                                             .copyFormattingDescription = copyFormattingDescription,
                                             .copyDebugDescription = copyDebugDescription};
  // A static local registers the class once, on the first call; the description is static too,
  // since its address is handed over.
  static const MRTypeID type = MRRuntimeRegisterClass(&description);
  return type;
}

// The reference returned belongs to the movie, so the caller must not release it. If creation
// fails, null is stored and returned, and the next call tries again.
KMMovieStatus mvGetMovieStatusObject(Movie movie) {
  if (!movie) return nullptr;
  KMMovieStatus& status = (*movie)->loading.statusObject;
  if (!status) {
    KMMovieStatus made = nullptr;
    // The result is then stored through the movie handle again, so the store does not depend on
    // the record staying in place while the monitor is built.
    createStatus(nullptr, movie, &made);
    (*movie)->loading.statusObject = made;
    return made;
  }
  return status;
}
// Unlike the function above, this hands the caller a reference of its own, to be released by the
// caller.
KMMovieStatus mvCopyMovieStatusObject(Movie movie) { return MRRetain(mvGetMovieStatusObject(movie)); }

void mvReleaseMovieStatusObject(Movie movie) {
  const KMMovieStatus status = std::exchange((*movie)->loading.statusObject, nullptr);
  if (!status) return;
  // Must come before the release, which may free the object. Whoever still holds it gets
  // isDetached from here on.
  statusOf(status)->isAttached = false;
  MRRelease(status);
}

void notifyTimeTablesOfRateOrTimeChange(Movie movie) {
  // No object is made here: where nobody has asked, there is no earlier verdict to renew.
  if (const KMMovieStatus status = (*movie)->loading.statusObject) statusOf(status)->monitor.mustLookAgain();
}
void reevaluatePlayabilityIfNecessaryFromTaskMovie(Movie movie) {
  const MovieInUse inUse(movie);  // an importer or a client that is asked may end it
  if (const KMMovieStatus status = (*movie)->loading.statusObject) statusOf(status)->monitor.lookIfNeeded();
  // The movie is tested again because the monitor's questions may have ended it. Without listeners
  // the costlier question below is spared.
  if (!isMovie(movie) || (*movie)->loading.playabilityListenerCount == 0) return;
  constexpr std::uint32_t interval = 15;  // ticks
  const std::uint32_t now = TickCount();
  MovieArrival& arrival = arrivalOf(movie);
  // The first look, with playability still 0, does not wait. After one at tick 100, tick 114
  // returns here and tick 115 goes on; the unsigned difference also holds when the tick count
  // wraps.
  if (arrival.playability != 0 && now - arrival.lookedAt < interval) return;
  arrival.lookedAt = now;
  const std::int32_t playability = KMGetMoviePlayabilityState_priv(movie);
  // Validity is tested first because arrivalOf needs a live movie. The exchange stores the new
  // answer and yields the old one, so equal answers end here.
  if (!isMovie(movie) || std::exchange(arrivalOf(movie).playability, playability) == playability) return;
  // Counts changes; it does not hold the state itself.
  ++(*movie)->loading.currentPlayabilityState;
}

OSErr KMMovieStatusGetPropertyInfo_priv(KMMovieStatus status, OSType propertyClass, OSType property,
                                        OSType* type, std::uint32_t* size, std::uint32_t* flags) {
  const Property* found = nullptr;
  if (const OSErr error = find(status, propertyClass, property, &found)) return error;
  store(type, found->type);
  store(size, found->size);
  store(flags, propertyIsReadable);
  return noErr;
}
OSErr KMMovieStatusGetProperty_priv(KMMovieStatus status, OSType propertyClass, OSType property,
                                    std::uint32_t size, void* value, std::uint32_t* sizeUsed) {
  const Property* found = nullptr;
  if (const OSErr error = find(status, propertyClass, property, &found)) return error;
  if (size < found->size) return bufferTooSmall;
  // Stored before the getter runs, so it is set even if the getter then fails.
  store(sizeUsed, found->size);
  return found->get(statusOf(status)->monitor, value);
}
OSErr KMMovieStatusSetProperty_priv(KMMovieStatus status, OSType propertyClass, OSType property,
                                    std::uint32_t size, const void*) {
  const Property* found = nullptr;
  if (const OSErr error = find(status, propertyClass, property, &found)) return error;
  // Nothing is ever written. The size must match exactly, so one that is too large also gets
  // bufferTooSmall.
  return size == found->size ? propertyIsReadOnly : bufferTooSmall;
}
OSErr KMMovieStatusAddPropertyListener_priv(KMMovieStatus, OSType, OSType, KMMovieStatusPropertyListenerUPP,
                                            Word) {
  return noSuchProperty;
}
OSErr KMMovieStatusRemovePropertyListener_priv(KMMovieStatus, OSType, OSType,
                                               KMMovieStatusPropertyListenerUPP, Word) {
  return noSuchProperty;
}

OSErr KMMovieStatusGetDataContainerPropertyInfo_priv(KMMovieStatus status, std::int32_t index,
                                                     OSType propertyClass, OSType property, OSType* type,
                                                     std::uint32_t* size, std::uint32_t* flags) {
  if (const OSErr error = check(status)) return error;
  const TimeTableEntry* const container = containerAt(status, index);
  // Class 'dhlr' is passed on to the data handler itself; the one property answered here is 'dhlr'
  // of class 'mvSt', the handler's own reference.
  if (container && propertyClass == 'dhlr') {
    return static_cast<OSErr>(
        KMGetComponentPropertyInfo(container->dataHandler, 'dhlr', property, type, size, flags));
  }
  if (!container || propertyClass != 'mvSt' || property != 'dhlr') return noSuchProperty;
  store(type, 4);
  store(size, sizeof container->dataHandler);
  store(flags, propertyIsReadable);
  return noErr;
}
OSErr KMMovieStatusGetDataContainerProperty_priv(KMMovieStatus status, std::int32_t index,
                                                 OSType propertyClass, OSType property, std::uint32_t size,
                                                 void* value, std::uint32_t* sizeUsed) {
  OSType type = 0;
  std::uint32_t itsSize = 0, flags = 0;
  // This call vets status, number and property, so the code below has only the two classes to tell
  // apart.
  const OSErr error = KMMovieStatusGetDataContainerPropertyInfo_priv(status, index, propertyClass, property,
                                                                     &type, &itsSize, &flags);
  if (error != noErr) return error;
  if (itsSize > size) return bufferTooSmall;
  // Looked up afresh, since the handler has been called in between and the entry may no longer be
  // there.
  const TimeTableEntry* const container = containerAt(status, index);
  if (!(flags & propertyIsReadable) || !container) return noSuchProperty;
  if (propertyClass == 'dhlr') {
    return static_cast<OSErr>(
        KMGetComponentProperty(container->dataHandler, 'dhlr', property, itsSize, value, sizeUsed));
  }
  // Reached only for class 'mvSt', where the value is the handler reference and not something it
  // points to.
  std::memcpy(value, &container->dataHandler, sizeof container->dataHandler);
  store(sizeUsed, sizeof container->dataHandler);
  return noErr;
}
OSErr KMMovieStatusSetDataContainerProperty_priv(KMMovieStatus status, std::int32_t index,
                                                 OSType propertyClass, OSType property, std::uint32_t size,
                                                 const void*) {
  OSType type = 0;
  std::uint32_t itsSize = 0, flags = 0;
  const OSErr error = KMMovieStatusGetDataContainerPropertyInfo_priv(status, index, propertyClass, property,
                                                                     &type, &itsSize, &flags);
  if (error != noErr) return error;
  if (itsSize != size) return bufferTooSmall;
  // Even a property the handler calls writable is refused, only with another error; the value is
  // not forwarded.
  return flags & propertyIsWritable ? noSuchProperty : propertyIsReadOnly;
}

OSErr KMMovieStatusTask_priv(KMMovieStatus status, std::uint32_t, std::uint32_t* value) {
  // Cleared before the check, so the caller finds 0 there on an error too.
  store(value, 0);
  if (const OSErr error = check(status)) return error;
  // Made only after the check, because the monitor's movie may not be used once the status is
  // detached.
  const MovieInUse inUse(statusOf(status)->monitor.movie());
  statusOf(status)->monitor.task();
  return noErr;
}
