// The references and small records that all parts of the library share.
#pragma once

#include "host/matrix.h"
#include "host/types.h"

// Movies, tracks and media are relocatable blocks; the handle is the client's reference. Each is a type of
// its own, so that one is not taken for another; `Word` and the memory calls take them after a cast.
struct MovieType;
struct TrackType;
struct MediaType;
using Movie = MovieType**;
using Track = TrackType**;
using Media = MediaType**;

// Time. A scale is units in a second; a rate is Fixed, 0x10000 being normal speed.
struct TimeBaseRecord;
using TimeBase = TimeBaseRecord*;
using TimeValue = std::int32_t;
using TimeValue64 = std::int64_t;
using TimeScale = std::int32_t;

// A point in time on a time base, or without one a duration. A scale of 0 stands for the time base's own.
struct TimeRecord {
  wide value;
  TimeScale scale;
  TimeBase base;
  constexpr bool operator==(const TimeRecord&) const = default;
};

// What a time base calls when a time comes or its rate changes.
struct KMCallBackHeader;
using KMCallBack = KMCallBackHeader*;

// A tree of typed, numbered data in one handle. An atom is named by the offset of its header; 0 is the root.
// An offset holds until the container changes.
using KMAtomContainer = Handle;
using KMAtom = std::int32_t;
using KMAtomType = OSType;
using KMAtomID = std::int32_t;
constexpr KMAtom rootAtom = 0;

// A unique identifier, in the order of its text form. All zero means none.
struct KMUUID {
  std::uint8_t bytes[16];
  constexpr bool operator==(const KMUUID&) const = default;
};

// The head of every sample description; its kind of media says what follows. It lies in its handle as in
// a file. `dataRefIndex` counts the media's data references from 1; 0 leaves the choice to the media.
struct SampleDescription {
  Big<std::int32_t> size;
  Big<OSType> format;
  std::uint8_t reserved[6];
  Big<std::int16_t> dataRefIndex;
};
static_assert(sizeof(SampleDescription) == 16 && alignof(SampleDescription) == 1);
using SampleDescriptionHandle = SampleDescription**;

// The user data items of a movie, track or media.
struct UserDataRecord;
using UserData = UserDataRecord**;

// When an object next wants to be served. Idle managers form a tree.
struct KMIdleManagerRecord;
using KMIdleManager = KMIdleManagerRecord*;

// Objects with a count of references: whoever creates or retains one releases it.
using ComponentMessage = struct OpaqueComponentMessage*;  // a request with named parameters
using KMWorkContext = struct OpaqueKMWorkContext*;        // settings that travel with a movie's creation
using KMSampleTable = struct OpaqueKMSampleTable*;  // runs of samples: where they lie, how long they last
using KMSecurityPolicy = struct OpaqueKMSecurityPolicy*;    // which data references a movie may use
using KMAudioContext = struct OpaqueKMAudioContext*;        // where a movie's sound goes
using KMVisualContext = struct OpaqueKMVisualContext*;      // where a movie's pictures go
using KMMetaDataContext = struct OpaqueKMMetaDataContext*;  // what describes a movie, track or media
using ICMEncodedFrame = struct OpaqueICMEncodedFrame*;      // a compressed frame with its times

// The name of an object that scripts can reach: a number, which a value of type 'mobj' holds.
enum class KMObjectToken : std::uint32_t {};
constexpr KMObjectToken rootObject{1}, noObject{0xFFFFFFFF};
// What only the owner of an object has. It disposes of the object and speaks in its name.
enum class KMObjectPrivateRef : std::uint32_t {};

// A run of pictures being compressed or decompressed.
using ICMSequence = struct ICMSequenceRecord*;
