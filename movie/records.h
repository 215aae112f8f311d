// The records behind movies, tracks and media.
//
// Each is a relocatable block, and its handle is the client's reference: `(*movie)->duration`. It never changes its
// size, so it stays where it is: other threads count themselves in it, and wait for its end. A movie owns
// its tracks, a track its media, a media its handler component. What one folder serves is a group of its own,
// declared in that folder.
#pragma once

#include <atomic>
#include <thread>

#include "editing/records.h"
#include "foundation/workplace.h"
#include "host/components.h"
#include "host/grevel/devices.h"
#include "host/grevel/ports.h"
#include "host/memory.h"
#include "kinemo/movie_atoms.h"
#include "kinemo/property_listeners.h"
#include "kinemo/tracks.h"
#include "kinemo/types.h"
#include "movie/properties/records.h"
#include "movie/services/records.h"
#include "movie/space/records.h"
#include "movie/tasking/records.h"
#include "movie/time/movie_clock.h"
#include "movie/tracks/records.h"
#include "movie/valid.h"
#include "moviefile/records.h"
#include "output/records.h"

// What a movie shows now: the normal movie, its preview, its poster, or the picture of its poster.
enum : std::int16_t { playsMovie = 2, playsPreview = 4, playsPoster = 8, playsPosterPicture = 9 };

// --- The movie

// What it has no longer, but somebody may still work on. See movie/in_use.h.
struct MovieUse {
  Track tracks;
  Media media;
};

struct MovieType {
  OSType tag;  // 'moov'

  // The header, in the order in which it lies in a file. Dates are seconds since 1904, in universal time.
  std::uint32_t versionFlags;  // version in the top byte
  std::uint32_t creationTime, modificationTime;
  TimeScale timeScale;
  TimeValue duration;
  Fixed preferredRate;
  std::int16_t preferredVolume;  // 8.8
  MatrixRecord matrix;           // from movie to display coordinates
  TimeValue previewTime, previewDuration;
  TimeValue posterTime;
  TimeValue selectionTime, selectionDuration;
  TimeValue currentTime;  // as stored with the movie
  std::int32_t nextTrackID;

  // What everything else asks for.
  std::uint32_t changeSeed;   // other than 0: changed since it was saved
  std::uint16_t seedsFrozen;  // other than 0: seeds stay as they are
  std::int32_t trackCount;
  bool active;
  bool disposing;
  // See movie/in_use.h.
  std::int32_t users;
  Workplace visits;      // calls on the library's own threads
  Workplace procedures;  // those of the program, but for callbacks
  std::thread::id disposer;
  bool goesWithNextTurn;
  MovieUse use;
  std::int16_t playMode;  // playsMovie ...; also the usage bit that a track must have to take part
  Fixed rate;             // the rate of the time base, as the rate callback last saw it
  Fixed effectiveRate;    // as last told to the media handlers
  TimeBase timeBase;
  KMIdleManager idleManager;
  KMUUID movieUUID;
  std::atomic<std::thread::id> ownerThread;  // none: it belongs to no thread
  CGrafPtr port;
  GDHandle gdevice;
  KMAudioContext audioContext;
  UserData userData;
  KMMetaDataContext metaData;
  KMWorkContext workContext;
  KMSecurityPolicy securityPolicy;
  KMComponentPropertyListenerCollection listeners;

  MovieClock clock;
  MovieSegment activeSegment;
  MoviePreroll preroll;
  MovieOutput output;
  MovieSound sound;
  MovieTasking tasking;
  MovieImporting importing;
  MovieCompositing compositing;
  MovieSpace space;
  MovieCoverage coverage;
  MovieProgress progress;
  MovieAlternates alternates;
  MovieReferences references;
  MovieLoading loading;
  AttachedController controller;
  MovieInformation info;
  Track* tracks;  // as many as trackCount says; see makeRoomForTracks
  std::int32_t trackRoom;

  bool isDetached() const { return ownerThread.load() == std::thread::id(); }
  bool isOfThisThread() const { return ownerThread.load() == std::this_thread::get_id(); }
};

// --- The track

// TrackType::versionFlags, with the uses of TrackUsage
constexpr std::uint32_t trackEnabled = 0x1;
constexpr std::uint32_t trackUsage = trackInMovie | trackInPreview | trackInPoster;

// TrackType::stateFlags
enum : std::uint16_t {
  trackIsUnresolved = 0x2,      // completing the media failed, or its data was not found
  trackDefersEditNotice = 0x8,  // for the length of an operation that makes many edits
  trackWasEdited = 0x10,        // since then
  trackChangesAperture = 0x40,
  trackIsNotExported = 0x80,  // property 'noex'
  trackTakesNoSpace = 0x100,  // property 'nspc'
  // The library has switched it off, since its data were not to be had. To its users it is on, and so it is
  // stored.
  trackWasSwitchedOff = 0x200,
  // It has nothing of the part of a movie that was inserted, and takes no space until it plays something: else its movie would
  // become as large as pictures that it does not have.
  trackWasLeftOut = 0x8000,
};

struct TrackType {
  OSType tag;  // 'trak'
  Media media;
  Movie movie;
  std::uint32_t seed;

  // The header, in the order in which it lies in a file.
  std::uint32_t versionFlags;  // version in the top byte; trackEnabled ...
  std::uint32_t creationTime, modificationTime;
  std::int32_t trackID;
  TimeScale timeScale;   // of the edits, in older files; 0 when that is the movie's
  TimeValue timeOffset;  // in older files: how long the track waits before its edits, in movie time
  TimeValue duration;    // in movie time
  std::int16_t layer;    // lower numbers are in front
  std::int16_t alternateGroup;
  std::int16_t volume;  // 8.8; below 0: off
  MatrixRecord matrix;  // from track to movie coordinates
  Fixed width, height;

  std::int32_t refCount;
  std::uint16_t stateFlags;
  bool originalEnabled, originalEnabledKnown;  // the enabled state that was seen first
  Handle trackReferences;
  Handle otherAtoms;  // see moviefile/other_atoms.h
  UserData userData;
  KMMetaDataContext metaData;
  KMWorkContext workContext;
  KMComponentPropertyListenerCollection listeners;
  KMObjectToken objectToken;  // the name under which scripts reach the track; 0 until somebody asks
  KMObjectPrivateRef objectOwner;
  bool goesWithNextTurn;  // see movie/in_use.h
  Track nextUsed;         // see MovieUse
  bool excludeFromAutoSelection;
  bool tedmFlag;

  TrackEdits edits;
  TrackPreload preload;
  TrackSound sound;
  TrackSpace space;
  TrackCompositing compositing;
  TrackCoverage coverage;
  TrackApertures apertures;
};

// --- The media

struct MediaType {
  OSType tag;  // 'mdia'
  OSType mediaType;
  ComponentInstance handler;
  Track track;
  HandlerDescription handlerDesc;
  Handle handlerName;  // length byte first
  std::uint32_t seed;

  // The header, in the order in which it lies in a file.
  std::uint32_t versionFlags;
  std::int64_t creationTime, modificationTime;
  TimeScale timeScale;
  TimeValue64 duration;
  std::int16_t language;
  std::int16_t quality;

  TimeValue64 decodeDuration;
  TimeValue64 displayStartTime, displayEndTime;
  TimeValue64 advanceDecodeTime;
  bool hasDisplayOffsets;
  KMMetaDataContext metaData;
  std::int16_t defaultDataRefIndex;  // -1 none; 0 what the sample description says
  bool editing;
  bool disposing;
  bool goesWithNextTurn;  // see movie/in_use.h
  Media nextUsed;         // see MovieUse
  KMAtomContainer inputMap;
  std::uint32_t playHints;
  KMIdleManager idleManager;
  bool hasSoundCharacteristic;
  bool isClone;
  std::uint32_t cloneFlags;
  std::int32_t cloneSourceTrackID;
  Handle extendedLanguageTag;  // zero-terminated ASCII
  UserData userData;
  Handle substituteHandlerData;  // stored by the handler that was wanted, while another one stands in for it
};

// --- References

// NULL when no other movie shows this one, or no longer.
inline Track parentTrackOf(Movie movie) { return reinterpret_cast<Track>((*movie)->space.parentTrack.get()); }
