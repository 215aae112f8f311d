// Media handlers: the plug-ins that know one kind of media.
//
// They are components of type 'mhlr' whose subtype is the kind of media. Every media has an open one, which
// keeps its samples and shows them. kinemo/calls/media_handler.h and media_samples.h beside it have the calls
// that it answers; the records that pass in these calls are below.
#pragma once

#include "host/components.h"
#include "host/grevel/devices.h"
#include "host/grevel/pixels.h"
#include "host/grevel/ports.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"

extern "C" {

// Lets another component serve the media; samples, descriptions and data references go over to it.
// unsuitableComponent for a component that is no media handler, handlerNotOpened for one that does not open.
// After an error the media has the handler that it had.
OSErr SetMediaHandler(Media media, Component component);
// Every address may be NULL.
OSErr GetMediaHandlerDescription(Media media, OSType* mediaType, Str255 name, OSType* manufacturer);

// Settings that are kept with the media, as an atom container. The caller disposes of what it gets.
OSErr GetMediaPropertyAtom(Media media, KMAtomContainer* properties);
OSErr SetMediaPropertyAtom(Media media, KMAtomContainer properties);

// What the media does with the data of tracks that its track refers to. It is kept with the media, and its handler is
// given it; the library's own handlers do nothing with it. The caller gets a copy, an empty container when there is
// none; NULL takes the map away.
OSErr GetMediaInputMap(Media media, KMAtomContainer* map);
OSErr SetMediaInputMap(Media media, KMAtomContainer map);

}  // extern "C"

// --- For media handlers

// In the flags of the component's description, which films keep with the media.
enum MediaHandlerFlags : std::uint32_t {
  // A film with such media opens also where the plug-in is missing: GetMovieStatus and
  // KMGetMovieMissingComponents tell that it is. Without this, all of the film is refused there
  // (noHandlerFound).
  mediaOpensWithoutHandler = 0x1,
};

// What a handler learns when its movie is complete, and again when it gets its media.
#if __SIZEOF_POINTER__ == 4
#pragma pack(push, 2)
#endif
struct MediaMovieCompleteRecord {
  std::uint16_t recordVersion;  // 3
  Movie movie;
  Track track;
  Media media;
  TimeScale movieTimeScale, mediaTimeScale;
  TimeValue movieDuration, trackDuration, mediaDuration;
  Fixed rate;
  TimeBase timeBase;
  std::int16_t volume;  // 8.8, never below 0
  Fixed width, height;
  MatrixRecord matrix;  // from the media to display coordinates
  CGrafPtr port;
  GDHandle gdevice;
  PixMapHandle matte;
  KMAtomContainer inputMap;
  KMUUID movieUUID;
  std::uint32_t flags;  // with which the movie was opened
};
#if __SIZEOF_POINTER__ == 4
#pragma pack(pop)
static_assert(sizeof(MediaMovieCompleteRecord) == 124);
#endif

// The answer of MediaSTSampleNumToChunkInfo and MediaSTChunkNumToChunkInfo.
struct MediaChunkInfo {
  std::int32_t chunkNum, firstSampleNum, numberOfSamples, descriptionIndex;
};

// For MediaSTDisplayTimeRangeToContainedDisplayTimeRange, which tells how much of a range of display time is
// loaded: what has arrived of the data references.
struct LoadedBytes {
  std::int64_t start, end;
};
#if __SIZEOF_POINTER__ == 4
#pragma pack(push, 2)
#endif
struct LoadedExtent {
  std::int32_t kind;         // 1: some bytes, 0: all
  const LoadedBytes* range;  // NULL for all
  bool isAll, hasRange;
  std::int16_t reserved;
  LoadedBytes bytes;
};
struct LoadedExtents {
  std::int16_t size, dataRefCount;  // of this record, and of the media
  Handle extentOfDataRef;           // an int16_t for each data reference: its place among the extents, or -1
  std::int32_t count;
  const LoadedExtent* extents;
};
#if __SIZEOF_POINTER__ == 4
#pragma pack(pop)
static_assert(sizeof(LoadedExtent) == 28 && sizeof(LoadedExtents) == 16);
#endif
// What is asked: the loaded part around a time, or whether a range is loaded from its start or up to its end.
enum : std::int32_t { loadedAroundTime = 1, loadedFromStart = 2, loadedUpToEnd = 4 };
