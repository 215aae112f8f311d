#include "data.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "handler.h"
#include "host/aliases.h"
#include "host/counting.h"
#include "host/errors.h"
#include "host/handle_contents.h"
#include "host/limited.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/standard.h"
#include "kinemo/data_handlers.h"
#include "kinemo/error_numbers.h"
#include "kinemo/media.h"
#include "kinemo/media_data.h"
#include "kinemo/movie_files.h"
#include "kinemo/movie_properties.h"
#include "kinemo/movies.h"
#include "kinemo/own_plug_ins/data_sources.h"
#include "kinemo/own_plug_ins/media_copies.h"
#include "kinemo/sample_table.h"
#include "kinemo/tracks.h"
#include "moved_clips.h"
#include "shared/reading_data.h"
#include "shared/url_references.h"

bool findFile(Handle dataRef, OSType type, FSRef* file) {
  if (!dataRef) return false;
  if (type == 'url ') {
    const URL url = parseReference(dataRef);
    return hasScheme(url, MRLiteral("file")) && MRURLGetFSRef(url, file);
  }
  return type == 'alis' && FSResolveAlias(nullptr, dataRef, file, nullptr) == noErr;
}

const MediaData::Place* MediaData::place(std::int16_t index) const {
  const int position = std::max<int>(index, 1) - 1;
  return index >= 0 && position < count() ? &places_[static_cast<std::size_t>(position)] : nullptr;
}

OSErr MediaData::add(Handle dataRef, OSType type, std::int16_t* index) {
  std::int16_t added = 0;
  if (count() == INT16_MAX) return memFullErr;
  const OSErr error = KMSampleTableAddDataRef(table_, dataRef, type, &added);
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

namespace {

bool isFile(Handle dataRef, OSType type) {
  constexpr std::string_view scheme = "file:";
  return type == 'alis' || (type == 'url ' && bytesIn(dataRef).starts_with(scheme));
}
// Files are renamed and replaced, on servers too.
bool canMove(OSType type) { return type == 'alis' || type == 'url '; }

}  // namespace

OSErr MediaData::getCurrent(std::int16_t index, Handle* copy, OSType* type, std::uint32_t* attributes) {
  OSType ownType = 0;
  const OSErr error = get(index, copy, &ownType, attributes);
  if (error) return error;
  if (type) *type = ownType;
  const Place& found = *place(index);
  if (!copy || !*copy || !canMove(ownType) || !ComponentInstance{found.handler} ||
      found.attributes & dataRefWasNotResolved)
    return noErr;
  if (isFile(*copy, ownType)) {
    // Whoever puts a broken file aside brings the clip back to its old place.
    lookForClip(index, true);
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
  if (type != typeBefore || bytesIn(before) != bytesIn(dataRef)) found->marks.forget();
  found->attributes &= ~dataRefWasNotResolved;
  found->copies.reset();
  found->refused.reset();
  serve(*found, nullptr);
  if (type == 'hndl') holdFile(index);
  return noErr;
}

// A film can be opened by the name of a link, and saved by its own.
static FileIdentity identityBehindLinks(FSRef file) {
  FSResolveAliasFile(&file, true, nullptr, nullptr);
  return identityOf(file);
}

OSErr MediaData::refuse(std::int16_t index, const RefusedData& data) {
  Place* const found = place(index);
  if (!found) return noSuchDataRef;
  Handle copy = data.dataRef;
  if (const OSErr error = QRMemHandToHand(&copy)) return error;
  found->refused.reset(copy);
  found->refusedType = data.type;
  FSRef file;
  found->film = findFile(data.film, data.filmType, &file) ? identityBehindLinks(file) : data.filmFile;
  return noErr;
}
RefusedData MediaData::refused(std::int16_t index) const {
  const Place* const found = place(index);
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
  bool leadsThere = true;
  return ComponentInstance{found.handler} && !(found.attributes & dataRefWasNotResolved) && canMove(type) &&
         DataHCompareDataRef(found.handler, dataRef, &leadsThere) == noErr && !leadsThere &&
         !isOther(index) && !isCutShort(index);
}

OSErr MediaData::flush(std::int16_t index) {
  const Place* const found = place(index);
  if (!found || !ComponentInstance{found->handler} || found->attributes & dataRefWasNotResolved) return noErr;
  const ComponentResult result = DataHFlushData(found->handler);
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
  const bool isInFile = isFile(*dataRef, *type);
  constexpr OSType alias = 'alis';
  if (*type != alias) {
    ComponentInstance instance = nullptr;
    OwnedHandle bound;
    if (!canMove(*type) || usableHandler(index, &instance) != noErr) return;
    const ComponentResult result = isInFile ? DataHGetDataRefAsType(instance, alias, bound.out())
                                            : KMGetComponentProperty(instance, 'dhlr', dataHandlerBoundRef,
                                                                     sizeof(Handle), bound.out(), nullptr);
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
  const auto next =
      std::ranges::upper_bound(copies, std::pair(*found.storedIn, offset), {},
                               [](const MediaDataCopy& copy) { return std::pair(copy.file, copy.start); });
  return next == copies.begin() ? offset : next[-1].place + (offset - next[-1].start);
}

Movie MediaData::movie() const {
  return media_.empty() ? nullptr : GetTrackMovie(GetMediaTrack(media_.front()));
}

bool MediaData::hasChanged(std::int16_t index) {
  Place* const found = place(index);
  return found && ComponentInstance{found->handler} && !found->marks.isWhole(found->handler);
}
bool MediaData::hasLostClip(std::int16_t index) {
  if (!hasChanged(index)) return false;
  const ClipMarks* const played = playedPart(index);
  return !played || !place(index)->marks.hasStill(*played);
}
std::int64_t MediaData::endOfPlayed(std::int16_t index) {
  const ClipMarks* const played = playedPart(index);
  return played ? played->end() : INT64_MAX;
}
void MediaData::findPlayedParts() {
  MediaHandler* const handler = media_.empty() ? nullptr : handlerBehind(media_.front());
  if (!handler || &handler->data() != this) return playedParts_.clear();
  std::vector<PlayedTime> times = playedTimes(media_, handler->samples().holdSound());
  const std::int64_t samples = handler->samples().count();
  if (playedParts_.size() != places_.size() || times != playedTimes_ || samples != samplesThen_) {
    playedParts_ = marksOfPlayed(handler, times);
    playedTimes_ = std::move(times);
    samplesThen_ = samples;
  }
}
const ClipMarks* MediaData::foundPart(std::int16_t index) const {
  const auto place = static_cast<std::size_t>(std::max<std::int16_t>(index, 1)) - 1;
  return place < playedParts_.size() && !playedParts_[place].all().empty() ? &playedParts_[place] : nullptr;
}
const ClipMarks* MediaData::playedPart(std::int16_t index) {
  findPlayedParts();
  return foundPart(index);
}

void MediaData::markPlayed(const std::vector<std::int16_t>& indexes) {
  findPlayedParts();
  MediaHandler* const handler = media_.empty() ? nullptr : handlerBehind(media_.front());
  const bool isSound = handler && handler->samples().holdSound();
  for (const std::int16_t index : indexes) {
    Place* const found = place(index);
    if (!found || !ComponentInstance{found->handler} || isMissing(index) || hasChanged(index) ||
        !found->marks.areSeen())
      continue;
    const ClipMarks* const played = foundPart(index);
    found->marks.markPart(found->handler, played ? *played : found->marks, isSound);
  }
}
bool MediaData::getFile(std::int16_t index, OwnedHandle* dataRef, OSType* type) const {
  if (get(index, dataRef->out(), type, nullptr) != noErr || !isFile(*dataRef, *type)) return false;
  OwnedHandle film, found;
  OSType filmType = 0;
  FSRef from, file;
  if (*type == 'alis' && movie() && GetMovieAnchorDataRef(movie(), film.out(), &filmType, nullptr) == noErr &&
      findFile(film, filmType, &from) && FSResolveAlias(&from, *dataRef, &file, nullptr) == noErr &&
      FSNewAliasMinimal(&file, found.out()) == noErr)
    *dataRef = std::move(found);
  return true;
}
bool MediaData::takeBack(std::int16_t index, bool isWhole) {
  Place* const found = place(index);
  if (!found) return false;
  const bool wasNotFound = found->attributes & dataRefWasNotResolved;
  if (!wasNotFound && !(isWhole ? hasChanged(index) : hasLostClip(index))) return false;
  OwnedHandle dataRef;
  OSType type = 0;
  OwnedInstance file;
  bool isOpen = false;
  std::int64_t size = 0;
  if (!getFile(index, &dataRef, &type) ||
      (!wasNotFound && DataHCompareDataRef(found->handler, dataRef, &isOpen) != noErr) || isOpen ||
      openFound(dataRef, type, file.out()) != noErr || getFinalDataSize(file, &size) != noErr ||
      size < found->marks.end() || found->marks.compareWith(file) != Likeness::same)
    return false;
  found->attributes &= ~dataRefWasNotResolved;
  found->handler = std::move(file);
  found->isRead = false;
  found->marks.lookAgain();
  return true;
}
void MediaData::lookForClip(std::int16_t index, bool isWhole) {
  OwnedHandle dataRef;
  if (!takeBack(index, isWhole) || get(index, dataRef.out(), nullptr, nullptr) != noErr) return;
  // Its file may be gone again before anybody asks the film's other tracks.
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie()); ++i) {
    MediaHandler* const other = handlerBehind(GetTrackMedia(GetMovieIndTrack(movie(), i)));
    if (other && &other->data() != this) other->data().takeBackFrom(dataRef);
  }
}
void MediaData::takeBackFrom(Handle dataRef) {
  for (const std::int16_t index : upTo(count())) {
    OwnedHandle own;
    const Place& each = *place(index);
    if ((each.isMissing || each.marks.isCutShort()) && get(index, own.out(), nullptr, nullptr) == noErr &&
        bytesIn(own) == bytesIn(dataRef))
      takeBack(index);
  }
}
bool MediaData::isOther(std::int16_t index) { return hasLostClip(index) && place(index)->marks.isOther(); }
bool MediaData::isCutShort(std::int16_t index) {
  return hasLostClip(index) && place(index)->marks.isCutShort();
}
bool MediaData::hasNoName(std::int16_t index) const {
  OwnedHandle dataRef;
  OSType type = 0;
  bool leadsThere = true;
  return getFile(index, &dataRef, &type) &&
         (DataHCompareDataRef(place(index)->handler, dataRef, &leadsThere) != noErr || !leadsThere);
}
Likeness MediaData::compareWithFile(std::int16_t index, Handle alias) {
  const Place* const found = place(index);
  OwnedInstance file;
  if (!found || found->marks.all().empty() || openFound(alias, 'alis', file.out()) != noErr)
    return Likeness::unknown;
  return found->marks.compareWith(file, playedPart(index));
}
std::int64_t MediaData::distanceInFile(std::int16_t index, const MovedClip& clip) {
  const Place* const found = place(index);
  MediaHandler* const handler = media_.empty() ? nullptr : handlerBehind(media_.front());
  OwnedInstance file;
  if (!found || !handler || openFound(clip.alias, 'alis', file.out()) != noErr) return 0;
  const ClipMarks* const played = playedPart(index);
  const auto [start, end] =
      played ? std::pair(played->start(), played->end()) : std::pair(std::int64_t{0}, INT64_MAX);
  return distanceOf(
      {handler->samples().rowsIn(std::max<std::int16_t>(index, 1), start, end), found->marks, played}, file,
      clip.tracks, clip.distance);
}
void MediaData::moveMarks(std::int16_t index, std::int64_t distance) {
  if (Place* const found = place(index)) found->marks.move(distance);
  playedParts_.clear();  // which lay there too
}
LostClip MediaData::findLost(std::int16_t behind) {
  for (int i = std::max<int>(behind, 0) + 1; i <= count(); ++i) {
    const auto index = static_cast<std::int16_t>(i);
    Place& each = *place(index);
    const std::optional<std::uint64_t> change = each.marks.changeOfLost();
    if (!change) each.timesLost = 0;
    // Whoever renders into the file changes it for minutes.
    constexpr std::uint32_t often = 256;
    if (!change || each.lostIn == change || each.timesLost++ % often != 0) continue;
    each.lostIn = change;
    if (!hasLostClip(index)) continue;
    OwnedHandle file;
    OSType type = 0;
    bool changed = false, isOpen = false;
    if (get(index, file.out(), &type, nullptr) == noErr && type == 'alis' &&
        DataHResolveDataRef(each.handler, file, &changed, true) == noErr &&
        DataHCompareDataRef(each.handler, file, &isOpen) == noErr && isOpen)
      return {index, file.release()};
  }
  return {0, nullptr};
}
ClipMarks* MediaData::marks(std::int16_t index) {
  Place* const found = place(index);
  return found ? &found->marks : nullptr;
}

bool MediaData::isMissing(std::int16_t index) {
  Place* const found = place(index);
  if (!found) return false;
  const bool wasMissing = found->isMissing;
  found->isMissing = found->attributes & dataRefWasNotResolved || isOther(index);
  if (wasMissing && !found->isMissing) ++timesGrown_;
  return found->isMissing;
}
bool MediaData::wasAnyMissing() const { return std::ranges::any_of(places_, &Place::isMissing); }
bool MediaData::wasAllMissing() const { return std::ranges::all_of(places_, &Place::isMissing); }

OSErr MediaData::setAttributes(std::int16_t index, std::uint32_t attributes) {
  Place* found = place(index);
  if (!found) return noSuchDataRef;
  if ((found->attributes ^ attributes) & dataRefWasNotResolved) serve(*found, nullptr);
  found->attributes = attributes;
  found->isMissing = attributes & dataRefWasNotResolved;
  return noErr;
}

namespace {

// A data handler whose data is not found yet can be asked to look for it, or to make the file.
OSErr openUnresolved(Handle dataRef, OSType type, ComponentInstance* instance) {
  const Component component = GetDataHandler(dataRef, type, dataRefCanRead);
  if (!component) return noHandlerFound;
  const OSErr error = OpenAComponent(component, instance);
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
    found->handler = std::move(opened);
  }
  *instance = found->handler;
  return noErr;
}

OSErr MediaData::usableHandler(std::int16_t index, ComponentInstance* instance) {
  const Place* found = place(index);
  if (found && found->attributes & dataRefWasNotResolved) return unresolvedDataRef;
  return handler(index, instance);
}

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
  const Size size = QRMemGetHandleSize(own);
  *same = ownType == type && QRMemGetHandleSize(dataRef) == size &&
          std::memcmp(*Handle{own}, *dataRef, static_cast<std::size_t>(size)) == 0;
  if (*same) return noErr;
  ComponentInstance instance = nullptr;
  OSErr error = usableHandler(index, &instance);
  if (!error && type != ownType) {
    OwnedInstance other;
    error = openUnresolved(dataRef, type, other.out());
    if (!error) error = static_cast<OSErr>(DataHGetDataRefAsType(other, ownType, converted.out()));
    dataRef = converted;
  }
  bool isEqual = false;
  if (!error && dataRef) error = static_cast<OSErr>(DataHCompareDataRef(instance, dataRef, &isEqual));
  *same = !error && isEqual;
  return error == memFullErr ? error : OSErr{noErr};
}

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
  if (!isCutShort || ++one->timesMissed < often || one->timesMissed % often == 0) lookForClip(index);
  OSErr error = usableHandler(index, instance);
  if (error) return error;
  Place& found = *place(index);
  if (!found.isRead) error = static_cast<OSErr>(DataHOpenForRead(*instance));
  if (!error) found.isRead = true;
  return error;
}

OSErr MediaData::read(std::int16_t index, std::int64_t offset, void* bytes, std::uint32_t size) {
  ComponentInstance instance;
  if (const OSErr error = readableHandler(index, &instance)) return error;
  const ComponentResult result = readData(instance, offset, bytes, size);
  // What was read is the film's only if nobody had written it anew by then.
  if (isMissing(index)) return unresolvedDataRef;
  const auto [start, end] = stretchOfFilm(index);
  return offset < start || limitedSum(offset, size) > end ? OSErr{unresolvedDataRef}
                                                          : static_cast<OSErr>(result);
}
std::pair<std::int64_t, std::int64_t> MediaData::stretchOfFilm(std::int16_t index) {
  const Place* const found = place(index);
  const ClipMarks* const played = found && found->marks.isOther() ? playedPart(index) : nullptr;
  return played ? std::pair(played->start(), played->end()) : std::pair(std::int64_t{0}, INT64_MAX);
}

bool MediaData::isFileWith(std::int64_t size, Handle alias) const {
  OwnedInstance file;
  std::int64_t there = 0;
  return openFound(alias, 'alis', file.out()) == noErr && DataHOpenForRead(file) == noErr &&
         getFinalDataSize(file, &there) == noErr && there >= size;
}

OSErr MediaData::availability(std::int16_t index, std::int64_t offset, std::int64_t size) {
  std::int64_t end = 0, whole = 0;
  if (offset < 0 || size < 0 || __builtin_add_overflow(offset, size, &end)) return eofErr;
  ComponentInstance instance;
  if (const OSErr error = readableHandler(index, &instance)) return error;
  std::int64_t& arrived = place(index)->arrived;
  if (end <= arrived) return noErr;
  ComponentResult result = getArrivedDataSize(instance, &arrived);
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
    if (each.missedAt < 0 || readableHandler(index, &instance) != noErr ||
        getArrivedDataSize(instance, &size) != noErr || size <= each.missedAt)
      continue;
    each.missedAt = -1;
    ++timesGrown_;
  }
  return timesGrown_;
}

OSErr MediaData::hasBegun(std::int16_t index) {
  ComponentInstance instance;
  if (const OSErr error = readableHandler(index, &instance)) return error;
  std::int64_t size = 0;
  const ComponentResult arrived = getArrivedDataSize(instance, &size);
  if (notImplemented(arrived) || (arrived == noErr && size > 0)) return noErr;
  const ComponentResult result = getFinalDataSize(instance, &size);
  return result == noErr && size > 0 ? OSErr{dataStillArriving} : static_cast<OSErr>(result);
}

bool MediaData::endsBefore(std::int16_t index, std::int64_t size) {
  ComponentInstance instance;
  std::int64_t whole = 0;
  if (readableHandler(index, &instance) != noErr || getFinalDataSize(instance, &whole) != noErr ||
      whole >= size)
    return false;
  place(index)->missedAt = whole;
  return true;
}

OSErr MediaData::willCome(std::int16_t index, std::int64_t offset, std::int64_t size) {
  ComponentInstance instance;
  std::int64_t whole = 0;
  if (const OSErr error = readableHandler(index, &instance)) return error;
  const bool isKnown = offset >= 0 && size >= 0 && getFinalDataSize(instance, &whole) == noErr;
  if (isKnown && size <= whole && offset <= whole - size) return noErr;
  const OSErr error = availability(index, offset, size);
  return error == dataStillArriving ? OSErr{noErr} : error;
}
