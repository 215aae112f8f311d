/*
 * Keeps one place for each data reference of a sample table, with its data handler and what is
 * known of the data behind it. Handlers are opened when first needed and stay until the reference
 * or its state changes; serve then drops what was learned through the old one. Reading goes
 * through readableHandler, which looks for a lost clip, turns away data that is unresolved or
 * refused, and opens the handler for reading. Questions about size note where something was
 * missed, so that timesGrown can count files that got longer.
 */
#include "data.h"

#include <algorithm>
#include <cstring>

#include "data_refs.h"
#include "host/aliases.h"
#include "host/counting.h"
#include "host/handle_contents.h"
#include "host/limited.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "kinemo/data_handlers.h"
#include "kinemo/error_numbers.h"
#include "kinemo/media_data.h"
#include "kinemo/movie_properties.h"
#include "kinemo/sample_table.h"
#include "shared/reading_data.h"

const MediaData::Place* MediaData::place(std::int16_t index) const {
  // 0 and 1 both give the first place; -1 gives NULL, and so does 3 where there are 2.
  const int position = std::max<int>(index, 1) - 1;
  return index >= 0 && position < count() ? &places_[static_cast<std::size_t>(position)] : nullptr;
}

OSErr MediaData::add(Handle dataRef, OSType type, std::int16_t* index) {
  std::int16_t added = 0;
  // Indexes have 16 bits, so the table is not touched when there is no number left for another
  // place.
  if (count() == INT16_MAX) return memFullErr;
  const OSErr error = KMSampleTableAddDataRef(table_, dataRef, type, &added);
  // A reference that the table had already comes back with its old index, which is not above the
  // count. So the places stay in step with the table.
  if (!error && added > count()) {
    places_.emplace_back();
    if (type == 'hndl') holdFile(added);
  }
  if (index) *index = added;
  return error;
}

OSErr MediaData::get(std::int16_t index, Handle* copy, OSType* type, std::uint32_t* attributes) const {
  const Place* found = place(index);
  if (!found) return noSuchDataRef;
  if (attributes) *attributes = found->attributes;
  return KMSampleTableCopyDataRef(table_, std::max<std::int16_t>(index, 1), copy, type);
}

OSErr MediaData::getCurrent(std::int16_t index, Handle* copy, OSType* type, std::uint32_t* attributes) {
  OSType ownType = 0;
  const OSErr error = get(index, copy, &ownType, attributes);
  if (error) return error;
  if (type) *type = ownType;
  const Place& found = *place(index);
  if (!copy || !*copy || !canMove(ownType) || !ComponentInstance{found.handler} ||
      found.attributes & dataRefWasNotResolved)
    return noErr;
  if (leadsToFile(*copy, ownType)) {
    // Whoever puts a broken file aside brings the clip back to its old place.
    lookForClip(index, true);
    // Asked only after the search, which can have put another file in this place.
    if (hasLostClip(index)) return noErr;
  }
  bool changed = false;
  DataHResolveDataRef(found.handler, *copy, &changed, true);
  return noErr;
}

OSErr MediaData::set(std::int16_t index, Handle dataRef, OSType type) {
  Place* found = place(index);
  if (!found) return noSuchDataRef;
  if (!dataRef) return paramErr;
  OwnedHandle before;
  OSType typeBefore = 0;
  OSErr error = get(index, before.out(), &typeBefore, nullptr);
  if (!error) error = KMSampleTableSetDataRef(table_, std::max<std::int16_t>(index, 1), dataRef, type);
  if (error) return error;
  // Setting the very same reference again keeps the marks; a different one may lead to another
  // clip.
  if (type != typeBefore || bytesIn(before) != bytesIn(dataRef)) found->marks.forget();
  // Cleared before serve, which derives isMissing from the attributes.
  found->attributes &= ~dataRefWasNotResolved;
  found->copies.reset();
  found->refused.reset();
  serve(*found, nullptr);
  // Must follow serve, since holdFile leaves a place alone that still has a handler.
  if (type == 'hndl') holdFile(index);
  return noErr;
}

OSErr MediaData::setAttributes(std::int16_t index, std::uint32_t attributes) {
  Place* found = place(index);
  if (!found) return noSuchDataRef;
  // Only a change of this one bit drops the handler, and with it what was known of the data. Other
  // attributes can change while the file stays open.
  if ((found->attributes ^ attributes) & dataRefWasNotResolved) serve(*found, nullptr);
  found->attributes = attributes;
  // Set again here, because serve still saw the old attributes.
  found->isMissing = attributes & dataRefWasNotResolved;
  return noErr;
}

namespace {

// A data handler whose data is not found yet can be asked to look for it, or to make the file.
OSErr openUnresolved(Handle dataRef, OSType type, ComponentInstance* instance) {
  const Component component = GetDataHandler(dataRef, type, dataRefCanRead);
  if (!component) return noHandlerFound;
  const OSErr error = OpenAComponent(component, instance);
  // The result of this call is not passed on, since the data need not be found here; the instance
  // stays open for the caller.
  if (!error) DataHSetDataRef(*instance, dataRef);
  return error;
}

}  // namespace

OSErr MediaData::openFound(Handle dataRef, OSType type, ComponentInstance* instance) const {
  Owned<KMSecurityPolicy> policy;
  if (movie()) KMGetMovieProperty(movie(), 'ctxt', 'cops', sizeof(KMSecurityPolicy), policy.out(), nullptr);
  return OpenADataHandler2(dataRef, type, nullptr, 0, nullptr, policy, dataRefCanRead, instance);
}

OSErr MediaData::open(Handle dataRef, OSType type, ComponentInstance* instance) const {
  const OSErr error = openFound(dataRef, type, instance);
  // Only data that was not found gets a second try; other errors go to the caller as they are.
  return error == unresolvedDataRef ? openUnresolved(dataRef, type, instance) : error;
}

void MediaData::holdFile(std::int16_t index) {
  Place* const one = place(index);
  OwnedHandle dataRef;
  OSType type = 0;
  if (!one || ComponentInstance{one->handler} || one->attributes & dataRefWasNotResolved ||
      get(index, dataRef.out(), &type, nullptr) != noErr || !(canMove(type) || type == 'hndl'))
    return;
  OwnedInstance opened;
  // This does not call open, which would also keep a handler for a file that is not there. A
  // failure is silent: the place stays without a handler, and one is opened when it is needed.
  if (openFound(dataRef, type, opened.out()) == noErr) one->handler = std::move(opened);
}
void MediaData::holdFiles() {
  for (const std::int16_t index : upTo(count())) holdFile(index);
}

bool MediaData::isOpen(std::int16_t index) const {
  const Place* const found = place(index);
  return found && ComponentInstance{found->handler};
}
OSErr MediaData::handler(std::int16_t index, ComponentInstance* instance) {
  *instance = nullptr;
  Place* found = place(index);
  if (!found) return noSuchDataRef;
  // Comes first, so a place with a refused reference gives out no handler, not even one that is
  // open already.
  if (Handle{found->refused}) return refusedByPolicy;
  if (!ComponentInstance{found->handler}) {
    OwnedHandle dataRef;
    OSType type = 0;
    OSErr error = get(index, dataRef.out(), &type, nullptr);
    if (error) return error;
    // Where a file was looked for and not found, there may be another one of its name. Nobody reads that instead.
    if (found->attributes & dataRefWasNotResolved && type == 'alis') BindAlias(dataRef, nullptr);
    OwnedInstance opened;
    error = open(dataRef, type, opened.out());
    if (error) return error;
    // Stored only after opening has succeeded; otherwise the place stays empty and the next call
    // tries again.
    found->handler = std::move(opened);
  }
  *instance = found->handler;
  return noErr;
}

// The bit is tested here because handler itself would open unresolved data too. An index without a
// place falls through to handler, which has the error for it.
OSErr MediaData::usableHandler(std::int16_t index, ComponentInstance* instance) {
  const Place* found = place(index);
  if (found && found->attributes & dataRefWasNotResolved) return unresolvedDataRef;
  return handler(index, instance);
}

// Takes over the instance; with NULL, handler opens one when it is next needed. The bytes that had
// arrived, the length at which something was missed and the opening for reading all belong to the
// old handler, and would be wrong for the new one.
void MediaData::serve(Place& place, ComponentInstance instance) {
  place.handler.reset(instance);
  place.isRead = false;
  place.arrived = 0;
  place.missedAt = -1;
  place.marks.lookAgain();
  place.isMissing = place.attributes & dataRefWasNotResolved;
}

OSErr MediaData::setHandler(std::int16_t index, ComponentInstance instance) {
  Place* found = place(index);
  if (!found) return noSuchDataRef;
  OwnedHandle dataRef;
  OSErr error = get(index, dataRef.out(), nullptr, nullptr);
  if (!error) error = static_cast<OSErr>(DataHSetDataRef(instance, dataRef));
  if (error && error != unresolvedDataRef) return error;  // it can be asked to look for the data
  // After an earlier return the instance is still the caller's, and the old handler goes on
  // serving.
  serve(*found, instance);
  return noErr;
}

// One place can have many names: links, aliases that were made at different times, URLs. Who cannot be asked
// is another one, except when memory is short.
OSErr MediaData::isSame(std::int16_t index, Handle dataRef, OSType type, bool* same) {
  *same = false;
  OwnedHandle own, converted;
  OSType ownType = 0;
  if (const OSErr error = get(index, own.out(), &ownType, nullptr)) return error;
  // Sizes are compared before the bytes, so that memcmp never reads beyond the shorter handle.
  const Size size = QRMemGetHandleSize(own);
  *same = ownType == type && QRMemGetHandleSize(dataRef) == size &&
          std::memcmp(*Handle{own}, *dataRef, static_cast<std::size_t>(size)) == 0;
  if (*same) return noErr;
  ComponentInstance instance = nullptr;
  OSErr error = usableHandler(index, &instance);
  if (!error && type != ownType) {
    OwnedInstance other;
    // This place's handler makes the comparison below, so the other reference is first turned into
    // one of its type. The converted handle is declared outside this block because dataRef leads
    // to it from here on.
    error = openUnresolved(dataRef, type, other.out());
    if (!error) error = static_cast<OSErr>(DataHGetDataRefAsType(other, ownType, converted.out()));
    dataRef = converted;
  }
  bool isEqual = false;
  if (!error && dataRef) error = static_cast<OSErr>(DataHCompareDataRef(instance, dataRef, &isEqual));
  *same = !error && isEqual;
  return error == memFullErr ? error : OSErr{noErr};
}

// Unresolved or refused data cannot be written either, as usableHandler turns it away; the same
// holds for endEdits and append.
OSErr MediaData::beginEdits(std::int16_t index) {
  ComponentInstance instance;
  const OSErr error = usableHandler(index, &instance);
  return error ? error : static_cast<OSErr>(DataHOpenForWrite(instance));
}

OSErr MediaData::endEdits(std::int16_t index) {
  ComponentInstance instance;
  const OSErr error = usableHandler(index, &instance);
  return error ? error : static_cast<OSErr>(DataHCloseForWrite(instance));
}

OSErr MediaData::append(std::int16_t index, const void* bytes, std::uint32_t size, std::int64_t* offset) {
  ComponentInstance instance;
  const OSErr error = usableHandler(index, &instance);
  return error ? error : static_cast<OSErr>(DataHAppend64(instance, bytes, offset, size));
}

OSErr MediaData::readableHandler(std::int16_t index, ComponentInstance* instance) {
  // A film that was cut off can claim millions of packets behind its end. Who reads them all looks for its file less often.
  constexpr std::uint32_t often = 256;
  Place* const one = place(index);
  const bool isCutShort = one && one->marks.isCutShort();
  // The count goes up only while the file is cut short. Counted from 0, the first 256 calls all
  // look for the clip, then only the 512th, the 768th and so on.
  if (!isCutShort || ++one->timesMissed < often || one->timesMissed % often == 0) lookForClip(index);
  // Must come after the search, which can have put in another handler.
  OSErr error = usableHandler(index, instance);
  if (error) return error;
  Place& found = *place(index);
  // serve clears isRead, so a new handler is opened for reading again. After a failure it stays
  // false, and the next call tries once more.
  if (!found.isRead) error = static_cast<OSErr>(DataHOpenForRead(*instance));
  if (!error) found.isRead = true;
  return error;
}

OSErr MediaData::read(std::int16_t index, std::int64_t offset, void* bytes, std::uint32_t size) {
  ComponentInstance instance;
  if (const OSErr error = readableHandler(index, &instance)) return error;
  // The result waits until it is known whose bytes these are, so the buffer may be filled although
  // an error is returned.
  const ComponentResult result = readData(instance, offset, bytes, size);
  // What was read is the film's only if nobody had written it anew by then.
  if (isMissing(index)) return unresolvedDataRef;
  const auto [start, end] = stretchOfFilm(index);
  // Where the played part goes from 1000 to 5000, 1500 bytes at 4000 would end at 5500, so they
  // are turned away.
  return offset < start || limitedSum(offset, size) > end ? OSErr{unresolvedDataRef}
                                                          : static_cast<OSErr>(result);
}
std::pair<std::int64_t, std::int64_t> MediaData::stretchOfFilm(std::int16_t index) {
  const Place* const found = place(index);
  // Where no other clip was found, or nothing is played, there is no limit but the beginning of
  // the data.
  const ClipMarks* const played = found && found->marks.isOther() ? playedPart(index) : nullptr;
  return played ? std::pair(played->start(), played->end()) : std::pair(std::int64_t{0}, INT64_MAX);
}

bool MediaData::isFileWith(std::int64_t size, Handle alias) const {
  OwnedInstance file;
  std::int64_t there = 0;
  // The file is opened apart from the places. A step that fails counts as no such file, and
  // exactly size bytes are enough.
  return openFound(alias, 'alis', file.out()) == noErr && DataHOpenForRead(file) == noErr &&
         getFinalDataSize(file, &there) == noErr && there >= size;
}

OSErr MediaData::availability(std::int16_t index, std::int64_t offset, std::int64_t size) {
  std::int64_t end = 0, whole = 0;
  // Negative values and sums beyond 64 bits end here, before a handler is opened.
  if (offset < 0 || size < 0 || __builtin_add_overflow(offset, size, &end)) return eofErr;
  ComponentInstance instance;
  if (const OSErr error = readableHandler(index, &instance)) return error;
  // Taken after readableHandler, since a handler that was put in there starts again at 0.
  std::int64_t& arrived = place(index)->arrived;
  if (end <= arrived) return noErr;
  ComponentResult result = getArrivedDataSize(instance, &arrived);
  // The handler's own answer counts if it can be asked for data; otherwise the final size decides.
  // With 600 of 1000 bytes here, 200 at 500 end at 700 and are still arriving, while 200 at 900
  // end at 1100, give eofErr and set missedAt to 1000.
  if (result == noErr && end > arrived) {
    result = askForData(instance, offset, size);
    if (!notImplemented(result)) return static_cast<OSErr>(result);
    result = getFinalDataSize(instance, &whole);
    if (result == noErr && end > whole) place(index)->missedAt = whole;
    if (result == noErr) return end > whole ? eofErr : dataStillArriving;
  }
  return notImplemented(result) ? OSErr{noErr} : static_cast<OSErr>(result);
}

std::int16_t MediaData::nextMissing() const {
  for (const std::int16_t step : upTo(count())) {
    // Goes round from the place behind the last one: of 4 places, after 3 come 4, 1, 2 and 3
    // itself, so a single missing clip is found again each time. Without places the loop does not
    // run, and nothing is divided by 0.
    const auto index = static_cast<std::int16_t>((lookedFor_ + step - 1) % count() + 1);
    if (place(index)->isMissing) return index;
  }
  return 0;
}

int MediaData::timesGrown() {
  lookedFor_ = nextMissing();
  if (lookedFor_ != 0) lookForClip(lookedFor_);
  for (const std::int16_t index : upTo(count())) {
    Place& each = *place(index);
    if (each.isMissing) isMissing(index);  // which counts it when it is back
    ComponentInstance instance;
    std::int64_t size = 0;
    // missedAt is tested first, so a file is not asked for its size if nothing was missed there.
    // Missed at 1000, a file with 1000 bytes does not count, but one with 1500 does; -1 then keeps
    // it from counting again until something else is missed.
    if (each.missedAt < 0 || readableHandler(index, &instance) != noErr ||
        getArrivedDataSize(instance, &size) != noErr || size <= each.missedAt)
      continue;
    each.missedAt = -1;
    ++timesGrown_;
  }
  // A running total, not the number of files that grew in this call: compare it with an earlier
  // one.
  return timesGrown_;
}

OSErr MediaData::hasBegun(std::int16_t index) {
  ComponentInstance instance;
  if (const OSErr error = readableHandler(index, &instance)) return error;
  std::int64_t size = 0;
  const ComponentResult arrived = getArrivedDataSize(instance, &size);
  if (notImplemented(arrived) || (arrived == noErr && size > 0)) return noErr;
  // Nothing has come yet, or the handler failed to say. A final size above 0 means waiting; an
  // empty file gives noErr, as there is nothing to wait for.
  const ComponentResult result = getFinalDataSize(instance, &size);
  return result == noErr && size > 0 ? OSErr{dataStillArriving} : static_cast<OSErr>(result);
}

bool MediaData::endsBefore(std::int16_t index, std::int64_t size) {
  ComponentInstance instance;
  std::int64_t whole = 0;
  // A length that cannot be found out gives false, and so does one of exactly size bytes.
  if (readableHandler(index, &instance) != noErr || getFinalDataSize(instance, &whole) != noErr ||
      whole >= size)
    return false;
  // Noted for timesGrown, which counts the file once more than this has arrived.
  place(index)->missedAt = whole;
  return true;
}

OSErr MediaData::willCome(std::int16_t index, std::int64_t offset, std::int64_t size) {
  ComponentInstance instance;
  std::int64_t whole = 0;
  if (const OSErr error = readableHandler(index, &instance)) return error;
  const bool isKnown = offset >= 0 && size >= 0 && getFinalDataSize(instance, &whole) == noErr;
  // Subtracting cannot overflow here, as offset + size could. Of 1000 bytes, 100 at 900 pass
  // without a request for them, while 100 at 901 go on to availability.
  if (isKnown && size <= whole && offset <= whole - size) return noErr;
  const OSErr error = availability(index, offset, size);
  return error == dataStillArriving ? OSErr{noErr} : error;
}
