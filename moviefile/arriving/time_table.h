// How far the data of an arriving movie must be there for each part of its time.
//
// The tables are made when somebody asks, and again after the movie has changed; see movie_status.h. Movie
// time is divided into slots, of a second each or a thousand in all.
#pragma once

#include <memory>
#include <vector>

#include "host/components.h"
#include "kinemo/callbacks.h"
#include "moviefile/arriving/streaming_log.h"

// What is known of one data reference, which several media may share.
struct TimeTableEntry {
  ComponentInstance dataHandler;
  std::int32_t source;  // see moviefile/held_files.h
  OSType type;
  std::int64_t available;           // bytes that are there, as last asked
  std::vector<std::int64_t> slots;  // the end of the data that each slot needs; empty when nothing is missing
  std::int64_t largestOffset;
  std::uint32_t madeAt;  // ticks
  bool tellsAvailable, tellsRate, tellsExtents;
  bool isComplete;
  bool isAllowed;  // by the movie's security policy
  // For the monitor of the movie's status, which asks the handler for its rate until it answers.
  bool isPolled;
  std::uint32_t polledSince;
};

// For each data reference a row with a value for each slot.
using SlotRows = std::vector<std::vector<std::int64_t>>;

struct TimeTable {
  std::vector<TimeTableEntry> entries;
  // For each track the entry of each of its media's data references, or -1. Empty for tracks that do not
  // count.
  std::vector<std::vector<std::int16_t>> entryOfDataRef;
};

struct MovieArrival {
  TimeTable timeTable;    // of what must have arrived for each time
  TimeTable extentTable;  // of data whose handlers keep parts of it, without slots
  std::unique_ptr<StreamingLog> log;
  struct {  // in which the data ends, with what its parts need of each entry
    std::int64_t slot = 0;
    SlotRows needed;
  } lastSlot;
  bool isKnown = false, isAllThere = false, needsTable = false;
  bool extentsAreKnown = false, needsExtents = false;
  OSErr error = noErr;  // why something that is missing did not come, when that was last looked at

  // What those who listen were told last, or are told next, and when that was looked at.
  std::int32_t playability = 0;
  std::uint32_t lookedAt = 0;

  UseThisTrackForTimeTableUPP useTrack = nullptr;
  Word useTrackRefCon;

  struct {  // see KMCanMoviePlayThrough
    enum { unknown, checksBytes, checksSeconds } mode = unknown;
    float bufferSeconds = 0;
    std::uint32_t askedAt = 0;
    bool answer = false;
    std::int32_t percent = 0;  // of what must have come before the answer is true
    bool isPromised = false;   // to all who ask how far the movie can be played
    std::uint32_t heldAt = 0;  // when that was true last
  } playThrough;

  struct {  // of a movie whose end nobody knows, as its players have seen it
    bool isKnown = false, hasWaited = false;
    TimeValue until = 0;
    double longestStep = 0;  // seconds
  } growth;
};

// What the movie keeps, made when it is missing.
MovieArrival& arrivalOf(Movie movie);

// Bring the tables up to date.
[[nodiscard]] OSErr knowTimeTable(Movie movie);
[[nodiscard]] OSErr knowExtentTable(Movie movie);

struct SlotScale {
  TimeValue increment;  // the length of a slot in movie time
  std::int32_t count;
};
SlotScale slotsOf(Movie movie);

bool isInTimeTable(Movie movie, Track track);

// For the data references of the track's media from `first` to `last`.
[[nodiscard]] OSErr makeTrackSlots(Track track, TimeValue start, TimeValue end, TimeValue increment,
                                   std::int16_t first, std::int16_t last, SlotRows* rows);

// The bytes that there are in all; the handler's own result.
ComponentResult getWholeSize(ComponentInstance dataHandler, std::int64_t* size);

[[nodiscard]] OSErr PrivateGetMaxLoadedTimeInMovie_priv(Movie movie, TimeValue* time, std::uint32_t flags,
                                                        ComponentInstance exceptImporter);

// The importers that still load the movie.
std::vector<ComponentInstance> loadingImporters(Movie movie);
// Of MovieLoadState, as they tell it. Below loadStateComplete there is more to come than they know now.
std::int32_t stateOfImporters(Movie movie, ComponentInstance except);
