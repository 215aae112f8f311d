// What a film stores of its data: the names of files, copies of what they have lost, and what it may not have.
#include "data.h"

#include <algorithm>

#include "data_refs.h"
#include "host/aliases.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/calls/standard.h"
#include "kinemo/data_handlers.h"
#include "kinemo/error_numbers.h"
#include "kinemo/media_data.h"
#include "kinemo/own_plug_ins/data_sources.h"
#include "kinemo/own_plug_ins/media_copies.h"
#include "shared/reading_data.h"

OSErr MediaData::refuse(std::int16_t index, const RefusedData& data) {
  Place* const found = place(index);
  if (!found) return noSuchDataRef;
  Handle copy = data.dataRef;
  // The place gets a copy of its own and the caller keeps its handle. Copying comes first, so that
  // an earlier refusal stays whole when it fails.
  if (const OSErr error = QRMemHandToHand(&copy)) return error;
  found->refused.reset(copy);
  found->refusedType = data.type;
  FSRef file;
  // The film is remembered by the identity of its file, because findRefused compares just that.
  // When no file is found, the identity that came with the data is used.
  found->film = findFile(data.film, data.filmType, &file) ? identityBehindLinks(file) : data.filmFile;
  return noErr;
}
RefusedData MediaData::refused(std::int16_t index) const {
  const Place* const found = place(index);
  // The handle in the answer still belongs to the place, while findRefused hands out a copy.
  return found ? RefusedData{found->refused, found->refusedType, nullptr, 0, found->film} : RefusedData{};
}
bool MediaData::findRefused(std::int16_t index, const FSRef& file, OwnedHandle* dataRef, OSType* type) const {
  const Place* const found = place(index);
  if (!found || !Handle{found->refused} || found->film.number == 0 ||
      found->film != identityBehindLinks(file))
    return false;
  Handle copy = found->refused;
  if (QRMemHandToHand(&copy) != noErr) return false;
  dataRef->reset(copy);
  *type = found->refusedType;
  return true;
}

bool MediaData::needsCopy(std::int16_t index) {
  OwnedHandle dataRef;
  OSType type = 0;
  if (getCurrent(index, dataRef.out(), &type, nullptr) != noErr) return false;
  if (type == 'hndl') return true;
  const Place& found = *place(index);
  // Starts as true because a copy is needed only when the handler has said that the reference
  // leads elsewhere. When the comparison fails, the answer is no.
  bool leadsThere = true;
  return ComponentInstance{found.handler} && !(found.attributes & dataRefWasNotResolved) && canMove(type) &&
         DataHCompareDataRef(found.handler, dataRef, &leadsThere) == noErr && !leadsThere &&
         !isOther(index) && !isCutShort(index);
}

OSErr MediaData::flush(std::int16_t index) {
  const Place* const found = place(index);
  if (!found || !ComponentInstance{found->handler} || found->attributes & dataRefWasNotResolved) return noErr;
  const ComponentResult result = DataHFlushData(found->handler);
  // A handler without this call counts as flushed.
  return notImplemented(result) ? OSErr{noErr} : static_cast<OSErr>(result);
}

FileNaming MediaData::naming(std::int16_t index) const {
  const Place* const found = place(index);
  return found ? found->naming : FileNaming{};
}
OSErr MediaData::setNaming(std::int16_t index, const FileNaming& naming) {
  Place* const found = place(index);
  if (!found) return noSuchDataRef;
  found->naming = naming;
  return noErr;
}
std::optional<FileIdentity> MediaData::newFile(std::int16_t index) {
  isOther(index);  // which looks at what is new
  const Place* const found = place(index);
  if (!found) return std::nullopt;
  // There are three kinds of answer: nothing, the identity of a file, or an empty identity. The
  // empty one comes when the naming is by film and its marks tell too little, while some mark of
  // the place itself has been seen.
  const auto& [isByFilm, newFile, marks] = found->naming;
  const auto isSeen = [](const ClipMark& mark) { return mark.all != 0; };
  const auto isLarge = [](const ClipMark& mark) { return mark.size >= FileNaming::leastMark; };
  const bool isKnown = !isByFilm || newFile.number != 0 ||
                       (std::ranges::all_of(marks, isSeen) && std::ranges::any_of(marks, isLarge));
  if (!isKnown && std::ranges::any_of(found->marks.all(), isSeen)) return FileIdentity{};
  if (std::ranges::any_of(found->marks.all(), FileNaming::isTelling)) return std::nullopt;
  if (isByFilm) return newFile.number != 0 ? std::optional(newFile) : std::nullopt;
  OwnedHandle dataRef;
  OSType type = 0;
  FSRef file;
  if (getCurrent(index, dataRef.out(), &type, nullptr) != noErr || !findFile(dataRef, type, &file))
    return std::nullopt;
  return identityBehindLinks(file);
}

OSErr MediaData::setCopies(std::int16_t index, Handle copies) {
  Place* found = place(index);
  if (!found) return noSuchDataRef;
  // From here the place owns the handle; after noSuchDataRef it is still the caller's.
  found->copies.reset(copies);
  return noErr;
}
Handle MediaData::copies(std::int16_t index) const {
  const Place* found = place(index);
  return found ? Handle{found->copies} : nullptr;
}

OSErr MediaData::setStoredIn(std::int16_t index, std::optional<std::uint64_t> file) {
  Place* found = place(index);
  if (!found) return noSuchDataRef;
  // This has three states: empty, 0 for data stored by name, or the number of the file that holds
  // a copy. While it is empty, isStoredAsCopy and isStoredByName both answer false.
  found->storedIn = file;
  return noErr;
}
bool MediaData::isStoredAsCopy(std::int16_t index) const {
  const Place* found = place(index);
  return found && found->storedIn.value_or(0) != 0;
}
bool MediaData::isStoredByName(std::int16_t index) const {
  const Place* found = place(index);
  return found && found->storedIn == 0;
}
void MediaData::keepInMemory(std::int16_t index) {
  constexpr std::uint8_t isTrue = 1;
  ComponentInstance instance = nullptr;
  if (handler(index, &instance) == noErr)
    KMSetComponentProperty(instance, 'dhlr', dataHandlerStays, sizeof isTrue, &isTrue);
}
void MediaData::bind(std::int16_t index, OwnedHandle* dataRef, OSType* type) {
  // Asked before the reference is replaced, because it decides both how the new one is got and
  // whether the result is an alias.
  const bool isInFile = leadsToFile(*dataRef, *type);
  constexpr OSType alias = 'alis';
  if (*type != alias) {
    ComponentInstance instance = nullptr;
    OwnedHandle bound;
    if (!canMove(*type) || usableHandler(index, &instance) != noErr) return;
    const ComponentResult result = isInFile ? DataHGetDataRefAsType(instance, alias, bound.out())
                                            : KMGetComponentProperty(instance, 'dhlr', dataHandlerBoundRef,
                                                                     sizeof(Handle), bound.out(), nullptr);
    // A failure leaves the caller's reference and its type as they were.
    if (result != noErr) return;
    *dataRef = std::move(bound);
  }
  if (!isInFile) return;
  *type = alias;
  FSRef file;
  if (needsCopy(index)) {
    BindAlias(*dataRef, nullptr);
  } else if (FSResolveAlias(nullptr, *dataRef, &file, nullptr) == noErr) {
    BindAlias(*dataRef, &file);  // what is missing may be found later
  }
}
std::int64_t MediaData::storedPlace(std::int16_t index, std::int64_t offset) const {
  if (!isStoredAsCopy(index)) return offset;
  const Place& found = *place(index);
  const auto copies = rowsIn<const MediaDataCopy>(found.copies);
  // The rows must be sorted by file and then by start, or the search goes astray. It finds the
  // first row that starts after the offset, so the one before it counts. With rows of this file
  // starting at 0 and 100, offset 130 falls in the second; if its place is 5000, the answer is
  // 5030.
  const auto next =
      std::ranges::upper_bound(copies, std::pair(*found.storedIn, offset), {},
                               [](const MediaDataCopy& copy) { return std::pair(copy.file, copy.start); });
  // Before the very first row there is nothing to count from, so the offset is answered unchanged.
  return next == copies.begin() ? offset : next[-1].place + (offset - next[-1].start);
}
