// Whether the clips of a media are still there.
#include "data.h"

#include <algorithm>

#include "data_refs.h"
#include "handler.h"
#include "host/aliases.h"
#include "host/clock.h"
#include "host/counting.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/data_handlers.h"
#include "kinemo/error_numbers.h"
#include "kinemo/media.h"
#include "kinemo/media_data.h"
#include "kinemo/movie_files.h"
#include "kinemo/movies.h"
#include "kinemo/tracks.h"
#include "moved_clips.h"
#include "shared/reading_data.h"

Movie MediaData::movie() const {
  return media_.empty() ? nullptr : GetTrackMovie(GetMediaTrack(media_.front()));
}

// Marks for which isAnyones() is true do not settle the matter alone: the film's other tracks that
// name the same file are asked too. If one of them finds another file there, setOther records it
// and the clip counts as changed, even when isWhole was true.
bool MediaData::hasChanged(std::int16_t index) {
  Place* const found = place(index);
  if (!found || !ComponentInstance{found->handler}) return false;
  const bool isWhole = found->marks.isWhole(found->handler);
  if (!found->marks.isAnyones() || !isOtherForOthers(index, found->handler)) return !isWhole;
  found->marks.setOther();
  return true;
}
// A changed file is not yet a lost clip: as long as it still has the part that is played, it will
// do. Where no played part is known, every change counts as a loss.
bool MediaData::hasLostClip(std::int16_t index) {
  if (!hasChanged(index)) return false;
  const ClipMarks* const played = playedPart(index);
  return !played || !place(index)->marks.hasStill(*played);
}
std::int64_t MediaData::endOfPlayed(std::int16_t index) {
  const ClipMarks* const played = playedPart(index);
  // Without a known part the end lies beyond any offset, so nothing in the file counts as behind
  // it.
  return played ? played->end() : INT64_MAX;
}
void MediaData::findPlayedParts() {
  MediaHandler* const handler = media_.empty() ? nullptr : handlerBehind(media_.front());
  // The handler behind the first media may keep its samples in another store. Its times would say
  // nothing about these places, so no parts are kept then.
  if (!handler || &handler->data() != this) return playedParts_.clear();
  std::vector<PlayedTime> times = playedTimes(media_, handler->samples().holdSound());
  const std::int64_t samples = handler->samples().count();
  // Finding the marks is repeated only when the number of places, the played times or the number
  // of samples differ from those of the last time. Clearing playedParts_ forces it too, as long as
  // there are places.
  if (playedParts_.size() != places_.size() || times != playedTimes_ || samples != samplesThen_) {
    playedParts_ = marksOfPlayed(handler, times);
    playedTimes_ = std::move(times);
    samplesThen_ = samples;
  }
}
// Indexes below 1 mean the first data reference, and index 3 reads element 2. The pointer leads
// into playedParts_ and holds only until findPlayedParts fills that list again.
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
    // This has to come after the tests above: isMissing can get to findPlayedParts, which may
    // replace the list and leave an earlier pointer dangling.
    const ClipMarks* const played = foundPart(index);
    found->marks.markPart(found->handler, played ? *played : found->marks, isSound);
  }
}
bool MediaData::getFile(std::int16_t index, OwnedHandle* dataRef, OSType* type) const {
  if (get(index, dataRef->out(), type, nullptr) != noErr || !leadsToFile(*dataRef, *type)) return false;
  OwnedHandle film, found;
  OSType filmType = 0;
  FSRef from, file, named;
  // Only by its own name does a data handler know its file again when that is renamed.
  if (*type == 'alis' && movie() && GetMovieAnchorDataRef(movie(), film.out(), &filmType, nullptr) == noErr &&
      findFile(film, filmType, &from) && FSResolveAlias(&from, *dataRef, &file, nullptr) == noErr &&
      !(findFile(*dataRef, *type, &named) && FSCompareFSRefs(&file, &named) == noErr) &&
      FSNewAliasMinimal(&file, found.out()) == noErr)
    *dataRef = std::move(found);
  // A failure on the way to the new alias only leaves the reference as it was stored; it still
  // leads to a file.
  return true;
}
// Where another program has mixed sound and pictures a little differently, one of them can seem to lie where it was.
bool MediaData::isOtherForOthers(std::int16_t index, ComponentInstance file) const {
  // A damaged film can have any number of both.
  constexpr std::int32_t mostTracks = 100;
  // Limits the comparisons with the file, not the references looked at: those that are skipped
  // below cost nothing. After eight comparisons without a contradiction the answer is false.
  int left = 8;
  OwnedHandle name;
  OSType type = 0;
  if (get(index, name.out(), &type, nullptr) != noErr || !leadsToFile(name, type)) return false;
  for (std::int32_t i = 1; i <= std::min(GetMovieTrackCount(movie()), mostTracks); ++i) {
    MediaHandler* const other = handlerBehind(GetTrackMedia(GetMovieIndTrack(movie(), i)));
    // Media that share this store have the very same marks, so asking them would prove nothing.
    if (!other || &other->data() == this) continue;
    for (const std::int16_t there : upTo(other->data().count())) {
      OwnedHandle dataRef;
      const ClipMarks& marks = other->data().place(there)->marks;
      if (other->data().get(there, dataRef.out(), nullptr, nullptr) != noErr ||
          bytesIn(dataRef) != bytesIn(name) || marks.areSilent())
        continue;
      // A single track that finds something else decides. Likeness::unknown does not, and the
      // search goes on.
      if (marks.compareWith(file, other->data().playedPart(there)) == Likeness::other) return true;
      if (--left == 0) return false;
    }
  }
  return false;
}
// Puts a newly opened file in the place of a clip that was not found, has changed or has lost its
// name. Nothing in the place is replaced before the file has passed all tests, so a refusal keeps
// the old handler.
bool MediaData::takeBack(std::int16_t index, bool isWhole) {
  Place* const found = place(index);
  if (!found) return false;
  const bool wasNotFound = found->attributes & dataRefWasNotResolved;
  if (!wasNotFound && !(isWhole ? hasChanged(index) || hasNoName(index) : hasLostClip(index))) return false;
  // Of a clip that is missing, what is played is enough.
  const ClipMarks* const played = hasLostClip(index) ? playedPart(index) : nullptr;
  OwnedHandle dataRef;
  OSType type = 0;
  OwnedInstance file;
  bool isOpen = false;
  std::int64_t size = 0;
  // The tests build on each other: the reference must lead to a file that the present handler does
  // not already have open, then the file must open and be long enough, and only then are its
  // contents compared. If the marks end at 5000 and the played part at 3000, a file of 4000 bytes
  // will do for a lost clip, but not where the whole is wanted.
  if (!getFile(index, &dataRef, &type) ||
      (!wasNotFound && DataHCompareDataRef(found->handler, dataRef, &isOpen) != noErr) || isOpen ||
      openFound(dataRef, type, file.out()) != noErr || getFinalDataSize(file, &size) != noErr ||
      size < (played ? played->end() : found->marks.end()) ||
      found->marks.compareWith(file, played) != Likeness::same || isOtherForOthers(index, file))
    return false;
  found->attributes &= ~dataRefWasNotResolved;
  found->handler = std::move(file);
  // What was read and noted so far came from the handler that has just been replaced.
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
    // takeBackFrom does not look through the tracks itself, so this cannot go round in circles.
    if (other && &other->data() != this) other->data().takeBackFrom(dataRef);
  }
}
void MediaData::takeBackFrom(Handle dataRef) {
  for (const std::int16_t index : upTo(count())) {
    OwnedHandle own;
    const Place& each = *place(index);
    // Reads the flag that the last call of isMissing(index) left, without checking the file again.
    // References are compared byte by byte, so one that names the same file in other words is
    // passed over.
    if ((each.isMissing || each.marks.isCutShort()) && get(index, own.out(), nullptr, nullptr) == noErr &&
        bytesIn(own) == bytesIn(dataRef))
      takeBack(index);
  }
}
// hasLostClip must be asked first: it makes sure that there is a place, and on its way hasChanged
// may still call setOther on these marks.
bool MediaData::isOther(std::int16_t index) { return hasLostClip(index) && place(index)->marks.isOther(); }
bool MediaData::isCutShort(std::int16_t index) {
  return hasLostClip(index) && place(index)->marks.isCutShort();
}
// True when the reference leads to a file, but the open handler does not confirm that it is its
// own. A comparison that fails counts as a no.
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
OSErr MediaData::findMovedClip(std::int16_t index, MovedClip* clip) {
  const Place* const found = place(index);
  MediaHandler* const handler = media_.empty() ? nullptr : handlerBehind(media_.front());
  OwnedInstance file;
  if (!found || !handler) return noSuchDataRef;
  const OSErr error = openFound(clip->alias, 'alis', file.out());
  if (error != noErr) return error;
  // Indexes 0 and 1 mean the same reference and must share one key, or its rows would be collected
  // twice.
  const std::int16_t dataRef = std::max<std::int16_t>(index, 1);
  const ClipMarks* const played = playedPart(index);
  if (!clip->searched) clip->searched = std::make_shared<SearchedSamples>();
  auto& clips = clip->searched->clips;
  auto rows = clips.find({handler, dataRef});
  if (rows == clips.end()) {
    const std::vector<SampleRow> all = handler->samples().rowsIn(dataRef);
    // Keeps all rows beside those within the played part; without such a part both are the same.
    // They stay in clip->searched, so that further searches with it need not collect them again.
    const SoughtRows own(all,
                         played ? handler->samples().rowsIn(dataRef, played->start(), played->end()) : all);
    rows = clips.emplace(std::pair(handler, dataRef), own).first;
  }
  if (rows->second.all.all().empty()) return noSuchSample;
  findMoved({handler->kind->type, rows->second, found->marks, played}, file, clip);
  // Says only that the search could be made. What came of it is in the clip.
  return noErr;
}
OSErr MediaData::getMovedMarks(std::int16_t index, const MovedClip& clip, ClipMarks* marks) {
  const Place* const found = place(index);
  if (!found) return noSuchDataRef;
  OwnedInstance file;
  const OSErr error = openFound(clip.alias, 'alis', file.out());
  if (error != noErr) return error;
  *marks = found->marks;
  // Works on a copy, so the place stays as it is until setMovedMarks. The played part has to move
  // by the same stretches, or the comparison would look for it where it used to lie.
  marks->move(file, clip.stretches);
  std::optional<ClipMarks> played;
  if (const ClipMarks* const part = playedPart(index)) played.emplace(*part).move(file, clip.stretches);
  const Likeness likeness = marks->compareWith(file, played ? &*played : nullptr);
  // An unknown likeness is refused like a different one. The caller's marks have been overwritten
  // by then.
  return likeness == Likeness::same ? OSErr{noErr} : OSErr{unresolvedDataRef};
}
void MediaData::setMovedMarks(std::int16_t index, ClipMarks marks) {
  if (Place* const found = place(index)) {
    found->marks = std::move(marks);
    found->lostIn.reset();  // it is found, and may be lost anew
  }
  playedParts_.clear();  // which lay there too
}
// Gives the first lost clip after the index behind, so a caller can go on from the last answer;
// index 0 with a null handle means that there is none.
LostClip MediaData::findLost(std::int16_t behind) {
  for (int i = std::max<int>(behind, 0) + 1; i <= count(); ++i) {
    const auto index = static_cast<std::int16_t>(i);
    Place& each = *place(index);
    const std::optional<std::uint64_t> change = each.marks.changeOfLost();
    // Whoever renders into the file changes it for minutes: after the first time it is looked into when that rests.
    constexpr std::uint64_t rest = 1'000'000'000;
    const bool isFirst = !each.lostIn;
    // With lostIn still empty, a change of 5 is looked into at once. If it becomes 6 later, that
    // is only noted and the clock starts anew; when it is still 6 a second after that, the file is
    // looked into again.
    if (std::exchange(each.lostIn, change) != change) {
      each.lostAt = HostNanoseconds();
      each.isLookedInto = false;
      if (!isFirst) continue;
    }
    if (!change || each.isLookedInto || (!isFirst && HostNanoseconds() - each.lostAt < rest)) continue;
    // Set before the tests below, so each change is looked into once, whatever they find.
    each.isLookedInto = true;
    if (!hasLostClip(index)) continue;
    OwnedHandle file;
    OSType type = 0;
    if (get(index, file.out(), &type, nullptr) != noErr || type != 'alis') continue;
    bool changed = false;
    DataHResolveDataRef(each.handler, file, &changed, true);  // else a new file has its name
    // The handle is released to the caller, who has to dispose of it.
    return {index, file.release()};
  }
  return {0, nullptr};
}
ClipMarks* MediaData::marks(std::int16_t index) {
  Place* const found = place(index);
  return found ? &found->marks : nullptr;
}

// More than a question: it renews the flag that wasAnyMissing, wasAllMissing and takeBackFrom
// read, and counts in timesGrown_ each time a clip is there again.
bool MediaData::isMissing(std::int16_t index) {
  Place* const found = place(index);
  if (!found) return false;
  const bool wasMissing = found->isMissing;
  found->isMissing = found->attributes & dataRefWasNotResolved || isOther(index);
  if (wasMissing && !found->isMissing) ++timesGrown_;
  return found->isMissing;
}
bool MediaData::wasAnyMissing() const { return std::ranges::any_of(places_, &Place::isMissing); }
// Without any places this is true, while wasAnyMissing is false.
bool MediaData::wasAllMissing() const { return std::ranges::all_of(places_, &Place::isMissing); }
