/*
 * Finds out until what time an arriving movie can be played. It lists the data that the chosen
 * tracks use, with one entry for equal sources, and notes how many bytes of each entry every slot
 * of time needs. Asking for the loaded time compares these needs with the bytes that are there,
 * first in coarse slots, then in fine steps within the first slot that lacks something, and lowers
 * the result to what importers have delivered. All this is kept in the movie's MovieArrival, built
 * when first asked for and again after an invalidation. Clients and components are called on the
 * way, so the movie is checked again afterwards.
 */
#include "moviefile/arriving/time_table.h"

#include <algorithm>
#include <map>
#include <string>
#include <utility>

#include "editing/coming_media.h"
#include "host/clock.h"
#include "host/counting.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/movie_status.h"
#include "movie/ask_handler.h"
#include "movie/in_use.h"
#include "movie/media_data.h"
#include "movie/movie.h"
#include "movie/procedures.h"
#include "movie/records.h"
#include "movie/track.h"
#include "moviefile/held_files.h"
#include "moviefile/movie_status.h"
#include "moviefile/open/arriving_data.h"
#include "moviefile/security_policy.h"

namespace {

constexpr std::uint32_t withoutImporters = 0x2;
constexpr std::uint32_t isAllOnThisMachine = 0x1, keepsExtents = 0x10;

// Decides which data gets an entry: for times what may still be arriving, for extents what a
// handler keeps in parts.
enum class Kind { times, extents };

bool isSame(const TimeTableEntry& entry, OSType type, Handle dataRef) {
  bool isEqual = false;
  // The types are compared first, which spares the call to the handler. A handler that fails to
  // compare counts as different.
  return entry.type == type && DataHCompareDataRef(entry.dataHandler, dataRef, &isEqual) == noErr && isEqual;
}
// An address can have had several things, one after the other.
bool isSameSource(std::int32_t one, std::int32_t other) { return one == 0 || other == 0 || one == other; }

// The entries of a movie's data references, which can be thousands: equal names are looked up.
class DataRefList {
 public:
  DataRefList(Movie movie, Kind kind) : movie_(movie), kind_(kind) {}
  TimeTable make();

 private:
  std::int16_t entryFor(Media media, std::int16_t index);
  std::int16_t find(OSType type, Handle dataRef, std::int32_t source,
                    const std::vector<std::int16_t>& equal) const;

  Movie movie_;
  Kind kind_;
  TimeTable table_;
  // Keyed by type and the bytes of the reference. A key can have several entries, since one name
  // may have stood for different sources.
  std::map<std::pair<OSType, std::string>, std::vector<std::int16_t>> entries_;
};

// Data with several names is known by its handler. Where there are many, each would be asked about all others.
std::int16_t DataRefList::find(OSType type, Handle dataRef, std::int32_t source,
                               const std::vector<std::int16_t>& equal) const {
  // Above this many entries only equal bytes are matched. The same data under two names then gets
  // two entries, which are checked separately.
  constexpr std::size_t few = 256;
  const auto isSource = [&](std::int16_t known) {
    return isSameSource(table_.entries[static_cast<std::size_t>(known)].source, source);
  };
  const auto known = std::ranges::find_if(equal, isSource);
  if (known != equal.end()) return *known;
  if (table_.entries.size() > few) return -1;
  const auto same = std::ranges::find_if(table_.entries, [&](const TimeTableEntry& entry) {
    // The source is a plain comparison, so it is tested before the handler is called.
    return isSameSource(entry.source, source) && isSame(entry, type, dataRef);
  });
  return same == table_.entries.end() ? std::int16_t{-1}
                                      : static_cast<std::int16_t>(same - table_.entries.begin());
}

// The entry of a data reference, which is made when there is none; -1 when it does not count.
std::int16_t DataRefList::entryFor(Media media, std::int16_t index) {
  OwnedHandle dataRef;
  OSType type = 0;
  // An alias points to a file in the file system and gets no entry in either table.
  if (MediaGetDataRefBlob((*media)->handler, index, dataRef.out(), &type, nullptr) != noErr || type == 'alis')
    return -1;
  const ComponentInstance handler = GetMediaDataHandler_priv(media, index);
  std::uint32_t info = 0;
  // A handler that cannot tell its flags is taken to have none: its data counts for times but not
  // for extents.
  if (DataHGetInfoFlags(handler, &info) != noErr) info = 0;
  if (kind_ == Kind::times ? info & isAllOnThisMachine : !(info & keepsExtents)) return -1;
  const std::int32_t source = dataSourceOf(handler);
  // Makes an empty list for a new name. The reference stays good until the push_back below,
  // because a map does not move its elements.
  std::vector<std::int16_t>& equal = entries_[{type, std::string(bytesIn(dataRef))}];
  const std::int16_t found = find(type, dataRef, source, equal);
  // An index must fit 16 bits. The last entry has index 32767; once there are 32768, further data
  // gets -1 and does not count.
  if (found >= 0 || table_.entries.size() > INT16_MAX) return found;
  const auto place = static_cast<std::int16_t>(table_.entries.size());
  TimeTableEntry entry{};
  entry.dataHandler = handler;
  entry.source = source;
  entry.type = type;
  entry.madeAt = TickCount();
  entry.tellsAvailable = CallComponentCanDo(handler, DataHGetAvailableFileSizeSelector) ||
                         CallComponentCanDo(handler, DataHGetAvailableFileSize64Selector);
  entry.tellsRate = CallComponentCanDo(handler, DataHGetDataRateSelector);
  entry.tellsExtents = info & keepsExtents;
  // With no way to learn how much has arrived, the data is taken as there. Otherwise its time
  // would stay at the beginning for good.
  entry.isComplete = kind_ == Kind::times && !entry.tellsAvailable;
  entry.isAllowed =
      KMSecurityPolicyCanUseDataRef(KMGetMovieSecurityPolicy(movie_, nullptr), dataRef, type, nullptr);
  table_.entries.push_back(entry);
  equal.push_back(place);
  return place;
}

TimeTable DataRefList::make() {
  // The count is read anew in every round, since isInTimeTable may run the client's procedure.
  for (std::int32_t i = 0; i < (*movie_)->trackCount; ++i) {
    Track track = (*movie_)->tracks[i];
    // Skipped tracks get an empty row too, so that a row has the same index as its track.
    std::vector<std::int16_t>& entries = table_.entryOfDataRef.emplace_back();
    std::int16_t count = 0;
    if (!isInTimeTable(movie_, track) || GetMediaDataRefCount_priv((*track)->media, &count) != noErr)
      continue;
    const std::vector<bool> played = playedDataOf((*(*track)->media)->handler);
    for (const std::int16_t index : upTo(count)) {
      // Data references count from 1, the flags from 0. Unplayed ones keep their place with -1, as
      // whatIsNeeded finds entries by position.
      const bool isPlayed = played[static_cast<std::size_t>(index) - 1];
      entries.push_back(isPlayed ? entryFor((*track)->media, index) : std::int16_t{-1});
    }
  }
  return std::move(table_);
}

TimeTable listDataRefs(Movie movie, Kind kind) { return DataRefList(movie, kind).make(); }

struct Span {
  TimeValue start, end, increment;
};
// For each entry how far it must be there for each slot of the span.
SlotRows whatIsNeeded(Movie movie, const TimeTable& table, const Span& span) {
  // Rounds up, so that a last, shorter slot counts: 0 to 2500 in steps of 600 gives 3099 / 600 = 5
  // slots. The increment must be above 0.
  const std::int64_t count = (std::int64_t{span.end} - span.start + span.increment - 1) / span.increment;
  SlotRows needed(table.entries.size(), std::vector<std::int64_t>(static_cast<std::size_t>(count)));
  const auto tracks = static_cast<std::size_t>((*movie)->trackCount);
  // The tracks may have changed since the table was listed, so neither count is trusted alone.
  for (std::size_t i = 0; i < std::min(tracks, table.entryOfDataRef.size()); ++i) {
    const std::vector<std::int16_t>& entries = table.entryOfDataRef[i];
    const auto dataRefs = static_cast<std::int16_t>(entries.size());
    SlotRows rows;
    const OSErr error = dataRefs == 0 ? OSErr{noErr}
                                      : makeTrackSlots((*movie)->tracks[i], span.start, span.end,
                                                       span.increment, 1, dataRefs, &rows);
    recorded(error);
    // The error is recorded, but the other tracks still count; this one adds no needs.
    if (error != noErr) continue;
    for (std::size_t row = 0; row < rows.size(); ++row) {
      if (entries[row] < 0) continue;
      std::vector<std::int64_t>& slots = needed[static_cast<std::size_t>(entries[row])];
      // Several tracks can share an entry, and the farthest need decides: 4000 and 7000 bytes for
      // the same slot make 7000.
      for (std::size_t slot = 0; slot < std::min(slots.size(), rows[row].size()); ++slot)
        slots[slot] = std::max(slots[slot], rows[row][slot]);
    }
  }
  return needed;
}

// Why the rest does not come: its server has been given up, or has sent all that it has. One that breaks off
// looks the same if it has not said how much there is.
OSErr whyItEnds(const TimeTableEntry& entry) {
  std::int64_t size = 0;
  const ComponentResult result = getWholeSize(entry.dataHandler, &size);
  // Asked only about entries that still lack something. If 5000 of 5000 bytes are there and the
  // movie needs 8000, the rest will not come.
  if (result == noErr && size > 0 && size <= entry.available) return eofErr;
  // Data on its way, or a handler that cannot tell, is no error; other failures are passed on.
  return result == dataStillArriving || notImplemented(result) ? OSErr{noErr} : static_cast<OSErr>(result);
}

// Whether something is still to come; the log hears of the first entry.
bool isIncomplete(const TimeTableEntry& entry, float seconds, StreamingLog* log) {
  if (!entry.tellsAvailable || !entry.isAllowed) return false;
  std::int64_t available = -1, size = -1;
  if (getAvailableFileSize(entry.dataHandler, &available) != noErr) return true;
  // An unknown size makes both numbers -1. The log then hears of neither, and the entry counts as
  // incomplete.
  if (getWholeSize(entry.dataHandler, &size) != noErr) size = available = -1;
  if (log) log->logArrival(seconds, size, available);
  // An entry that needs more than the whole file stays incomplete, so that whyItEnds can report it
  // later.
  return size <= 0 || size != available || entry.largestOffset > size;
}

void createMovieTimeTable(Movie movie, MovieArrival& arrival) {
  arrival.timeTable = {};
  arrival.lastSlot = {};
  // Set before the client is asked: a call from its procedure then finds a known table and does
  // not start another. If it invalidates the table meanwhile, isKnown stays false and the next
  // question builds it again.
  arrival.isKnown = arrival.isAllThere = true;
  arrival.needsTable = false;
  TimeTable table;
  if ((*movie)->duration > 0) table = listDataRefs(movie, Kind::times);
  if (table.entries.empty() || (*movie)->duration <= 0) {  // the client who was asked may have emptied it
    arrival.log.reset();
    return;
  }
  if (!arrival.log) arrival.log = std::make_unique<StreamingLog>();
  const SlotScale slots = slotsOf(movie);
  SlotRows needed = whatIsNeeded(movie, table, {0, (*movie)->duration, slots.increment});
  for (std::size_t i = 0; i < needed.size(); ++i) {
    TimeTableEntry& entry = table.entries[i];
    // Without slots these entries rely on isComplete, which entryFor has set, to be left out of
    // later comparisons.
    if (!entry.tellsAvailable) continue;
    entry.slots = std::move(needed[i]);
    // There is at least one slot to look at, because the duration was found to be above 0.
    entry.largestOffset = *std::ranges::max_element(entry.slots);
  }
  const float seconds = static_cast<float>((*movie)->duration) / static_cast<float>((*movie)->timeScale);
  StreamingLog* log = arrival.log.get();
  // One incomplete entry is enough to need the table, so the rest are not asked.
  for (const TimeTableEntry& entry : table.entries) {
    arrival.needsTable = isIncomplete(entry, seconds, log);
    log = nullptr;
    if (arrival.needsTable) break;
  }
  arrival.isAllThere = !arrival.needsTable;
  if (arrival.needsTable) {
    arrival.timeTable = std::move(table);
  } else {
    arrival.log.reset();
  }
}

// Until when the movie is there, whose data ends within this slot.
TimeValue loadedWithin(Movie movie, MovieArrival& arrival, std::int64_t slot) {
  const SlotScale slots = slotsOf(movie);
  const auto start = static_cast<TimeValue>(slot * slots.increment);
  constexpr TimeValue most = 1000;
  const Span span{start,
                  static_cast<TimeValue>(
                      std::min<std::int64_t>(std::int64_t{start} + slots.increment, (*movie)->duration)),
                  std::max(slots.increment / most, TimeValue{1})};
  auto& last = arrival.lastSlot;
  // The needs depend on the movie, not on what has arrived, so they are kept until another slot is
  // asked for or the table is built anew.
  if (last.needed.empty() || last.slot != slot) last = {slot, whatIsNeeded(movie, arrival.timeTable, span)};
  TimeValue loaded = span.end;
  for (std::size_t i = 0; i < last.needed.size(); ++i) {
    const TimeTableEntry& entry = arrival.timeTable.entries[i];
    if (entry.isComplete) continue;
    // The first step that needs more than is there ends the loaded time. If that is step 250 of
    // the slot from 1800 in steps of 1, the result is 2050. When no step lacks data, the time
    // falls at or after the end of the span and changes nothing.
    const auto missing =
        std::ranges::find_if(last.needed[i], [&](std::int64_t needed) { return needed > entry.available; });
    const std::int64_t time = start + (missing - last.needed[i].begin()) * span.increment;
    loaded = static_cast<TimeValue>(std::min<std::int64_t>(loaded, time));
  }
  return loaded;
}

// Until when all tracks have come that importers add to, which get their samples one after the other. One that
// stays far behind has ended. Texts and others may have nothing to say for long.
TimeValue growsTogetherUntil(Movie movie) {
  constexpr TimeValue64 longestFragment = 10;  // seconds
  const TimeValue duration = (*movie)->duration;
  TimeValue time = duration;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    const Track track = (*movie)->tracks[i];
    const OSType type = (*track)->media ? (*(*track)->media)->mediaType : 0;
    if ((type != 'vide' && type != 'soun') || !isExpectingMedia(track) || !isInTimeTable(movie, track))
      continue;
    const TimeValue end = completeUntil(track);
    const bool hasHole = end < (*track)->duration;
    // With a time scale of 600 and a duration of 30000 the limit is 6000: a track that ends at
    // 25000 holds the movie back, one that ends at 20000 does not. A hole before the track's own
    // end counts however far back it is.
    if (hasHole || TimeValue64{duration} - end <= longestFragment * (*movie)->timeScale)
      time = std::min(time, end);
  }
  return time;
}

}  // namespace

// Makes the record when first needed. The movie owns it until disposeMovieArrival.
MovieArrival& arrivalOf(Movie movie) {
  MovieArrival*& arrival = (*movie)->loading.arrival;
  if (!arrival) arrival = new MovieArrival;
  return *arrival;
}

// The pointer is cleared before the deletion, during which the log may still write its summary.
// Without a record nothing happens.
void disposeMovieArrival(Movie movie) { delete std::exchange((*movie)->loading.arrival, nullptr); }

void invalidateMovieTimeTableValidityInfo(Movie movie) {
  MovieArrival* const arrival = (*movie)->loading.arrival;
  if (!arrival) return;
  // Only marks the tables as out of date; the old ones stay in place until somebody asks again.
  arrival->isKnown = arrival->isAllThere = false;
  arrival->extentsAreKnown = false;
}

OSErr knowTimeTable(Movie movie) {
  MovieArrival& arrival = arrivalOf(movie);
  if (arrival.isKnown) return noErr;
  {
    // The block ends this use before isMovie looks whether the client has disposed of the movie.
    const MovieInUse inUse(movie);  // its client is asked about each track
    createMovieTimeTable(movie, arrival);
  }
  return isMovie(movie) ? noErr : invalidMovie;
}

OSErr knowExtentTable(Movie movie) {
  MovieArrival& arrival = arrivalOf(movie);
  if (arrival.extentsAreKnown) return noErr;
  {
    const MovieInUse inUse(movie);
    arrival.extentTable = (*movie)->duration > 0 ? listDataRefs(movie, Kind::extents) : TimeTable{};
    arrival.needsExtents = !arrival.extentTable.entries.empty();
    // Without one, a data handler may begin to keep parts at any time.
    arrival.extentsAreKnown = arrival.needsExtents || (*movie)->duration <= 0;
  }
  return isMovie(movie) ? noErr : invalidMovie;
}

SlotScale slotsOf(Movie movie) {
  constexpr TimeValue most = 1000;
  const TimeValue duration = (*movie)->duration, scale = std::max((*movie)->timeScale, TimeScale{1});
  // One slot for a second, or a thousandth of the duration beyond 1000 seconds. At a scale of 600,
  // 90000 gives 150 slots of 600, and 1200000, which is 2000 seconds, gives 1000 slots of 1200.
  const TimeValue increment = duration / scale > most ? duration / most : scale;
  return {increment, static_cast<std::int32_t>((std::int64_t{duration} + increment - 1) / increment)};
}

bool isInTimeTable(Movie movie, Track track) {
  const MovieArrival& arrival = arrivalOf(movie);
  const UseThisTrackForTimeTableUPP useTrack = arrival.useTrack;
  if (useTrack == useAllTracksForTimeTable) return true;
  if (!useTrack) return ((*track)->versionFlags & trackEnabled) != 0;
  const MovieProcedure call(movie);
  // A track is left out when the client's procedure may not run now.
  return call.mayRun() && useTrack(arrival.useTrackRefCon, movie, (*track)->trackID);
}

ComponentResult getWholeSize(ComponentInstance dataHandler, std::int64_t* size) {
  const ComponentResult result = DataHGetFileSizeAsync(dataHandler, size, nullptr, 0);
  // Only a missing call leads to the second way. Other results go back as they are, since
  // whyItEnds tells data still arriving from failure.
  return notImplemented(result) ? HandlerStorage(dataHandler).getSize(size) : result;
}

// Gives a copy, so that callers do not walk the movie's own list while they call the importers.
std::vector<ComponentInstance> loadingImporters(Movie movie) {
  std::vector<ComponentInstance> importers;
  for (const LoadingImporter& each : rowsIn<const LoadingImporter>((*movie)->importing.loadingImporters))
    importers.push_back(each.importer);
  return importers;
}

OSErr KMMovieNeedsTimeTable_priv(Movie movie, bool* needs) {
  if (!needs) return recorded(paramErr);
  *needs = false;
  if (!isValid(movie)) return invalidMovie;
  if (const OSErr error = knowTimeTable(movie)) return recorded(error);
  const std::vector<ComponentInstance> importers = loadingImporters(movie);
  *needs = arrivalOf(movie).needsTable ||
           std::any_of(importers.begin(), importers.end(), [](ComponentInstance importer) {
             // An importer that tells its own loaded time calls for a table even when all
             // referenced data is there.
             return CallComponentCanDo(importer, MovieImportGetMaxLoadedTimeSelector);
           });
  return noErr;
}

OSErr KMMovieNeedsTimeToExtentTable_priv(Movie movie, bool* needs) {
  if (!needs) return recorded(paramErr);
  *needs = false;
  if (!isValid(movie)) return invalidMovie;
  if (const OSErr error = knowExtentTable(movie)) return recorded(error);
  *needs = arrivalOf(movie).needsExtents;
  return noErr;
}

OSErr PrivateGetMaxLoadedTimeInMovie_priv(Movie movie, TimeValue* time, std::uint32_t flags,
                                          ComponentInstance exceptImporter) {
  if (!time) return recorded(paramErr);
  *time = 0;
  if (!isValid(movie)) return invalidMovie;
  if (const OSErr error = knowTimeTable(movie)) return recorded(error);
  MovieArrival& arrival = arrivalOf(movie);
  *time = (*movie)->duration;
  // Found anew with each call that gets here; of several entries that have ended, the first gives
  // the reason.
  arrival.error = noErr;
  if (!arrival.isAllThere) {
    std::vector<TimeTableEntry*> open;
    for (TimeTableEntry& entry : arrival.timeTable.entries) {
      if (entry.isComplete) continue;
      std::int64_t available = 0;
      // If the handler tells neither what is available nor a size, nothing counts as there.
      if (getAvailableFileSize(entry.dataHandler, &available) != noErr &&
          HandlerStorage(entry.dataHandler).getSize(&available) != noErr) {
        available = 0;
      }
      entry.available = available;
      // Stays set until the table is rebuilt: a complete entry is not asked again, and its slots
      // are let go.
      entry.isComplete = entry.largestOffset <= available;
      if (entry.isComplete) {
        entry.slots.clear();
      } else {
        open.push_back(&entry);
        if (arrival.error == noErr) arrival.error = whyItEnds(entry);
      }
    }
    if (open.empty()) {
      // Later calls skip the entries altogether and begin with the whole duration.
      arrival.isAllThere = true;
      arrival.needsTable = false;
    } else {
      const SlotScale slots = slotsOf(movie);
      std::size_t loaded = 0;
      const auto isLoaded = [&](const TimeTableEntry* entry) {
        return loaded >= entry->slots.size() || entry->slots[loaded] <= entry->available;
      };
      // Counts the leading slots for which every open entry has enough. If an entry needs 1000,
      // 2500 and 4000 bytes and 3000 are there, it stops at 2, and loadedWithin searches that
      // slot.
      while (loaded < static_cast<std::size_t>(slots.count) &&
             std::all_of(open.begin(), open.end(), isLoaded)) {
        ++loaded;
      }
      if (loaded < static_cast<std::size_t>(slots.count))
        *time = loadedWithin(movie, arrival, static_cast<std::int64_t>(loaded));
    }
  }
  if (flags & withoutImporters) return noErr;
  for (ComponentInstance importer : loadingImporters(movie)) {
    TimeValue imported = 0;
    // An importer that gives no time does not limit the result.
    if (importer != exceptImporter && MovieImportGetMaxLoadedTime(importer, &imported) == noErr) {
      *time = std::min(*time, imported);
    }
  }
  // The importers have been called by now, so the movie is checked before it is read again.
  if (isMovie(movie) && stateOfImporters(movie, exceptImporter) < loadStateComplete)
    *time = std::min(*time, growsTogetherUntil(movie));
  return noErr;
}
OSErr GetMaxLoadedTimeInMovie_priv(Movie movie, TimeValue* time) {
  return PrivateGetMaxLoadedTimeInMovie_priv(movie, time, 0, nullptr);
}

OSErr whyMovieDoesNotArrive(Movie movie) {
  const MovieArrival* const arrival = (*movie)->loading.arrival;
  TimeValue loaded = 0;
  // A recorded error may have passed since, so the sizes are asked again. Without one nothing is
  // asked, and a failure shows only after a loaded time was requested.
  if (!arrival || arrival->error == noErr ||
      PrivateGetMaxLoadedTimeInMovie_priv(movie, &loaded, withoutImporters, nullptr) != noErr)
    return noErr;
  // The record is fetched anew, because the movie may have gone during the call.
  return isMovie(movie) && (*movie)->loading.arrival ? (*movie)->loading.arrival->error : OSErr{noErr};
}

OSErr KMGetDataRefMaxFileOffset_priv(Movie movie, OSType dataRefType, Handle dataRef, std::int32_t* offset) {
  if (!offset) return recorded(paramErr);
  if (!isValid(movie)) return invalidMovie;
  if (const OSErr error = knowTimeTable(movie)) return recorded(error);
  const MovieArrival& arrival = arrivalOf(movie);
  // When nothing is missing the table is not kept, so there are no offsets to tell.
  if (!arrival.needsTable) return recorded(paramErr);
  for (const TimeTableEntry& entry : arrival.timeTable.entries) {
    if (!isSame(entry, dataRefType, dataRef)) continue;
    *offset = static_cast<std::int32_t>(std::min<std::int64_t>(entry.largestOffset, INT32_MAX));
    return noErr;
  }
  return recorded(invalidDataRef);
}

OSErr SetMovieUseTrackForTimeTableCallBack_priv(Movie movie, UseThisTrackForTimeTableUPP procedure,
                                                Word refCon) {
  if (!isValid(movie)) return invalidMovie;
  MovieArrival& arrival = arrivalOf(movie);
  arrival.useTrack = procedure;
  arrival.useTrackRefCon = refCon;
  // The chosen tracks decide which data gets an entry, so both tables must be made again. A null
  // procedure chooses the enabled tracks.
  invalidateMovieTimeTableValidityInfo(movie);
  return noErr;
}

OSErr MakeTrackTimeTable_priv(Track track, Handle offsets, TimeValue start, TimeValue end,
                              TimeValue increment, std::int16_t first, std::int16_t last,
                              std::int32_t* rowLength) {
  if (!isValid(track)) return invalidTrack;
  if (!offsets) return recorded(paramErr);
  SlotRows rows;
  OSErr error = makeTrackSlots(track, start, end, increment, first, last, &rows);
  if (error != noErr) return recorded(error);
  const std::size_t length = rows.front().size();
  // Resizing can move the block, so the pointer is taken from the handle only afterwards. Two data
  // references with five slots take 2 * 5 * 4 = 40 bytes, and the second row starts at number 5.
  error = QRMemSetHandleSize(offsets, static_cast<Size>(rows.size() * length * sizeof(std::int32_t)));
  if (error != noErr) return recorded(error);
  auto* next = reinterpret_cast<std::int32_t*>(*offsets);
  for (const std::vector<std::int64_t>& row : rows) {
    // The table has 32-bit numbers; offsets that do not fit become INT32_MAX.
    next = std::transform(row.begin(), row.end(), next, [](std::int64_t offset) {
      return static_cast<std::int32_t>(std::min<std::int64_t>(offset, INT32_MAX));
    });
  }
  store(rowLength, length);
  return noErr;
}
OSErr MakeMediaTimeTable_priv(Media media, Handle offsets, TimeValue start, TimeValue end,
                              TimeValue increment, std::int16_t first, std::int16_t last,
                              std::int32_t* rowLength) {
  return askHandler(media, MediaMakeMediaTimeTablePriv, offsets, start, end, increment, first, last,
                    rowLength);
}
