// The atom 'mdia': a track's media.
//
//   mdhd  header, required                     clon  whose samples it shares
//   elng  language, as text                    minf  its data: the media handler reads and writes it
//   hdlr  the kind of media and its handler    imap  where the handler's inputs come from
//                                              meta, udta  what describes it
#include <cstring>
#include <iterator>

#include "host/components.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "kinemo/threads.h"
#include "movie/dates.h"
#include "movie/layers.h"
#include "movie/media.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/track.h"
#include "moviefile/atoms/headers.h"
#include "moviefile/atoms/movie_parts.h"
#include "moviefile/opening.h"
#include "update/missing_software.h"

namespace {

// The data of 'clon' as they are stored. They are moved as one record, so the order and width of
// the fields are part of the format.
struct CloneSource {
  Big<std::uint32_t> flags;
  Big<std::int32_t> trackID;
};

OSErr readMediaHeader(PublicMovieReadState* state, Word media) {
  MediaHeader header;
  if (const OSErr error = readRecord(state, &header)) return error;
  // The version is the top byte: 0x01000000 gives 1 and is refused, since a header of version 1
  // has wider times and another layout.
  if (header.versionFlags >> 24 != 0) return badMovieAtom;
  setHeader(**media.to<Media>(), header);
  return noErr;
}
OSErr PutMediaHeaderAtom_priv(PublicMovieWriteState* state, Media media) {
  if ((*media)->seed) (*media)->modificationTime = universalTimeNow();
  return putRecordAtom(state, 'mdhd', headerOf(**media));
}

// --- The handler

bool hasCharacteristic(ComponentInstance handler, OSType characteristic) {
  bool answer = false;
  return MediaHasCharacteristic(handler, characteristic, &answer) == noErr && answer;
}

// What decodes MPEG works with the main thread's data.
OSErr checkThread(ComponentInstance handler) {
  const bool isRefused = KMGetThreadGuardMode() != 0 && hasCharacteristic(handler, 'mpeg');
  return isRefused ? componentNotThreadSafeErr : OSErr{noErr};
}

// A track of a kind that nobody here knows, such as the time code of a camera, must not keep the others from
// opening: it is kept as it is, whether or not the file allows that.
OSErr OpenHandlerAtom_priv(OwnedInstance* handler, const HandlerDescription& stored) {
  constexpr OSType anyMedia = 'gnrc';
  ComponentDescription wanted{stored.type, stored.subType, 0, 0, 0};
  const bool isMedia = wanted.type == 'mhlr';
  // In a component search a subtype of 0 matches any, so whichever media handler comes first would
  // be taken.
  if (isMedia && wanted.subtype == 0) wanted.subtype = anyMedia;
  // At most two rounds: the first looks for the stored kind, the second for 'gnrc', and isReplaced
  // keeps a third from starting.
  for (bool isReplaced = false;; isReplaced = true) {
    OSErr result = noHandlerFound;
    Component component = FindNextComponent(nullptr, &wanted);
    const bool isMissing = !component;
    // A component that does not open gives way to the next match. A refusal because of the thread
    // ends the search at once, so that the caller gets this error and not a replacement.
    for (; component; component = FindNextComponent(component, &wanted)) {
      result = OpenAComponent(component, handler->out());
      if (result == noErr) result = checkThread(*handler);
      if (result == noErr || result == componentNotThreadSafeErr) return result;
    }
    // The general handler steps in only where no component matched at all. If some matched and
    // none opened, the error of the last one is returned.
    if (!isMissing || !isMedia || isReplaced) return result;
    dropError("the next handler is tried in any case", KMReportMissingSoftware_priv(nullptr, &wanted, 0, 0));
    wanted.subtype = anyMedia;
  }
}

OSErr readHandler(PublicMovieReadState* state, Word refCon) {
  const Media media = refCon.to<Media>();
  HandlerDescription description;
  OSErr error = GetHandlerAtom_priv(state, &description, &(*media)->handlerName);
  if (error != noErr) return error;
  // A type of 0 would match components of any type and would keep OpenHandlerAtom_priv from
  // falling back to 'gnrc'.
  if (description.type == 0) description.type = 'mhlr';
  (*media)->handlerDesc = description;
  (*media)->mediaType = description.subType;
  // The media has the description by now, and the search works on its own copy. A track opened
  // with 'gnrc' is therefore saved with the subtype it came with.
  OwnedInstance handler;
  error = OpenHandlerAtom_priv(&handler, description);
  if (error != noErr) return error;
  (*media)->handler = handler.release();
  // The instance belongs to the media from here on, even if the initialisation fails.
  error = static_cast<OSErr>(MediaHandlerInit((*media)->handler, media, nullptr, 0));
  if (error != noErr) return error;
  if (hasCharacteristic((*media)->handler, 'sndi')) (*media)->hasSoundCharacteristic = true;
  return SkipAtom_priv(state);
}

OSErr readMediaInformation(PublicMovieReadState* state, Word refCon) {
  const Media media = refCon.to<Media>();
  // The handler that readHandler opened reads this atom, so nothing can be done with it before
  // 'hdlr' has been dealt with.
  if (!(*media)->handler) return badMovieAtom;
  return static_cast<OSErr>(MediaGetMediaInfoAtom((*media)->handler, state, media));
}

// The handler has to know where the movie will be, since data that lies there is the movie's own.
OSErr putMediaInfo(PublicMovieWriteState* state, Media media, Handle dataRef) {
  ComponentInstance handler = (*media)->handler;
  // The handles themselves are compared, not their contents: an equal copy of the reference does
  // not count as the movie's and goes with the type 'alis'.
  const bool isMovies = dataRef && dataRef == state->dataRef && state->dataRefType != 0;
  MediaMovieDataRefChanged(handler, isMovies ? state->dataRefType : OSType{'alis'}, dataRef);
  const auto error = static_cast<OSErr>(MediaPutMediaInfoAtom(handler, state));
  if (error == noErr && !dataRef) {
    const auto& references = (*(*(*media)->track)->movie)->references;
    MediaMovieDataRefChanged(handler, references.defaultDataRefType, references.defaultDataRef);
  }
  return error;
}

// --- Samples of another media

OSErr readClone(PublicMovieReadState* state, Word refCon) {
  CloneSource source;
  if (const OSErr error = readRecord(state, &source)) return error;
  MediaType& media = **refCon.to<Media>();
  media.cloneFlags = source.flags;
  media.cloneSourceTrackID = source.trackID;
  // Track number 0 stands for no source. The sharing itself waits until both media have their
  // handlers; see shareSamples.
  media.isClone = media.cloneSourceTrackID != 0;
  return noErr;
}
OSErr putClone(PublicMovieWriteState* state, Media media) {
  // Both are asked, because shareSamples clears isClone and keeps the number, while settleTrackIDs
  // clears the number and keeps isClone.
  if (!(*media)->isClone || (*media)->cloneSourceTrackID == 0) return noErr;
  return putRecordAtom(state, 'clon', CloneSource{(*media)->cloneFlags, (*media)->cloneSourceTrackID});
}

// Its own samples are stored with it, so a source that is not there is no loss.
void shareSamples(Media media, Media source) {
  // The test for a missing source has to come first, as the others look into it. Both handlers
  // must be there before samples can be shared.
  if (!source || source == media || !(*source)->handler || !(*media)->handler ||
      MediaCloneMedia((*media)->handler, source, (*media)->cloneFlags) != noErr) {
    (*media)->isClone = false;
  }
}

// --- Language

OSErr readLanguageTag(PublicMovieReadState* state, Word refCon) {
  std::uint32_t end = 0;
  OSErr error = SubLeafAtom_priv(state, &end);
  if (error != noErr) return error;
  using VersionFlags = Big<std::uint32_t>;
  // The data are four bytes of version and flags and then the tag with its final zero: for "en-US"
  // the size is 4 + 6 = 10.
  const std::uint32_t size = end - state->offset;
  if (size <= sizeof(VersionFlags)) return badMovieAtom;
  const HandleLock lock(state->buffer);
  const char* const data = *state->buffer + state->offset;
  if (*data != 0) return badMovieAtom;
  const char* const tag = data + sizeof(VersionFlags);
  const std::size_t tagSize = size - sizeof(VersionFlags);
  state->offset = end;
  // One byte has room for a zero at most, so this names no language and the media keeps what it
  // had.
  if (tagSize == 1) return noErr;
  // Without a zero inside the atom, whoever reads the tag as a C string would run past its end.
  if (!std::memchr(tag, 0, tagSize)) return paramErr;
  OwnedHandle copy;
  error = QRMemPtrToHand(tag, copy.out(), static_cast<Size>(tagSize));
  if (error != noErr) return error;
  const Media media = refCon.to<Media>();
  const OwnedHandle old((*media)->extendedLanguageTag);
  (*media)->extendedLanguageTag = copy.release();
  return noErr;
}
OSErr PutMediaExtendedLanguageTagAtom(PublicMovieWriteState* state, Media media) {
  const Handle tag = (*media)->extendedLanguageTag;
  if (!tag) return noErr;
  return putAtom(state, 'elng', [&] {
    const OSErr error = putRecord(state, Big<std::uint32_t>(0));
    if (error != noErr) return error;
    return PutHandleOfSize_priv(state, tag, static_cast<std::uint32_t>(QRMemGetHandleSize(tag)));
  });
}

OSErr readInputMap(PublicMovieReadState* state, Word media) {
  return readHandle(state, &(*media.to<Media>())->inputMap);
}

}  // namespace

OSErr GetMediaAtom(PublicMovieReadState* state, Word refCon) {
  const Track track = refCon.to<Track>();
  const std::uint64_t start = positionOf(state);
  OSErr error = noErr;
  const Media media = PrivateNewTrackMedia_priv(track, 0, nullptr, 0, &error, nullptr, nullptr, 0);
  if (!media) return error;
  AtomListEntry parts[] = {
      {'mdhd', atomIsSingle | atomIsRequired, readMediaHeader, media},
      {'hdlr', atomIsSingle, readHandler, media},
      {'minf', atomIsSingle, readMediaInformation, media},
      {'udta', atomIsSingle, GetMediaUserDataAtom, media},
      {'imap', atomIsSingle, readInputMap, media},
      {'clon', atomIsSingle, readClone, media},
      {'meta', atomIsSingle, GetMediaMetaDataAtom, media},
      {'elng', atomIsSingle, readLanguageTag, media},
  };
  // This marks in parts what was found. The test below goes by place, parts[2] being 'minf', so a
  // new entry belongs behind that one.
  error = GetAtomList_priv(state, std::size(parts), parts);
  // A media that has only lost the way to its samples would be saved without them.
  const bool hasInformation = parts[2].flags & atomWasSeen;
  if (error == noErr && !hasInformation) error = checkParts(state, start, parts);
  const Movie movie = (*track)->movie;
  if (error == noErr && (*media)->isClone) {
    // A source that comes later is looked for when all tracks are there.
    const Track source = PrivateGetMovieTrack_priv(movie, (*media)->cloneSourceTrackID);
    // While the source is still to come, isClone stays set and cloneFromLaterTracks looks for it
    // again.
    if (source && source != track) shareSamples(media, (*source)->media);
  }
  TrackUseChanged(track);
  return error;
}

void cloneFromLaterTracks(Movie movie) {
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    const Media media = (*(*movie)->tracks[i])->media;
    if (!media || !(*media)->isClone) continue;
    const Track source = PrivateGetMovieTrack_priv(movie, (*media)->cloneSourceTrackID);
    // A source at a lower index was there when GetMediaAtom looked for it. For the media of track
    // 1, a source at 0 is passed over here and one at 2 is shared now.
    if (source && FindTrackIndex_priv(source) <= i) continue;
    shareSamples(media, source ? (*source)->media : nullptr);
  }
}

OSErr PutMediaAtom_priv(PublicMovieWriteState* state, Media media, Handle dataRef) {
  return putAtom(state, 'mdia', [&] {
    // The first error ends the writing. 'hdlr' goes out before 'minf', since on reading the
    // handler has to be open before its data come.
    OSErr error = PutMediaHeaderAtom_priv(state, media);
    if (error == noErr) error = PutMediaExtendedLanguageTagAtom(state, media);
    if (error == noErr) error = PutHandlerAtom_priv(state, &(*media)->handlerDesc, (*media)->handlerName);
    if (error == noErr) error = putClone(state, media);
    if (error == noErr) error = putMediaInfo(state, media, dataRef);
    if (error == noErr) error = PutMetaDataAtom(state, (*media)->metaData);
    if (error == noErr) error = PutUserDataAtom_priv(state, (*media)->userData);
    if (error == noErr) error = PutHandleSizedAtom_priv(state, (*media)->inputMap, 'imap');
    return error;
  });
}
