// The children of a movie: its tracks, its controller and its chapters.
#include <algorithm>

#include "foundation/movies_error.h"
#include "host/components.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "host/pascal_text.h"
#include "host/stored_names.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_kinds.h"
#include "movie/media_handlers.h"
#include "movie/movie.h"
#include "movie/track.h"
#include "movie/track_properties.h"
#include "movie/track_references.h"
#include "objectmodel/movies/chapter_object.h"
#include "objectmodel/movies/chapters.h"
#include "objectmodel/movies/movie_lookups.h"
#include "objectmodel/movies/movie_object.h"
#include "objectmodel/names.h"
#include "objectmodel/panoramas/panorama_objects.h"
#include "objectmodel/tree/component_objects.h"

namespace {

// ---- Tracks of a kind: a media type, a characteristic, or one of the names below

bool isChapterTrack(Movie movie, Track track) {
  // Works from the other side: a track counts as a chapter track when the first 'chap' reference
  // of some track in the movie leads to it. This goes through all tracks for each track tested.
  const std::int32_t count = GetMovieTrackCount_priv(movie);
  for (std::int32_t i = 1; i <= count; ++i) {
    if (GetTrackReference_priv(GetMovieIndTrack_priv(movie, i), 'chap', 1) == track) return true;
  }
  return false;
}

bool isOfKind(Movie movie, Track track, OSType kind) {
  // Both 0 and '****' stand for any kind, which is how trackOf and ResolveAnyChild get the full
  // list.
  if (kind == 0 || kind == '****') return true;
  if (kind == 'chap') return isChapterTrack(movie, track);
  Media media = GetTrackMedia_priv(track);
  const OSType type = mediaTypeOf(media);
  // Disabled tracks do not count here, though they do for the other kinds.
  if (kind == 'vrtr') {
    return GetTrackEnabled_priv(track) &&
           (type == 'kmvr' || type == 'STpn' || track == KMVRGetKMVRTrack(movie, 1));
  }
  // The kind 'MPEG' is wider than the media type of that name, since it takes in 'm1a ' and 'm1v '
  // too.
  if (kind == 'MPEG') return type == 'MPEG' || type == 'm1a ' || type == 'm1v ';
  // These are characteristics, which only the media handler can tell. An error from it counts as
  // not having one.
  if (kind == 'ears' || kind == 'eyes' || kind == 'skin') {
    bool has = false;
    return MediaHasCharacteristic(GetTrackMediaComponent_priv(track), kind, &has) == noErr && has;
  }
  return type == kind;
}

std::vector<Track> tracksOfKind(Movie movie, OSType kind) {
  // Keeps the order of the movie, so positions in the list serve as the index that ResolveTrack
  // counts by.
  std::vector<Track> tracks;
  const std::int32_t count = GetMovieTrackCount_priv(movie);
  for (std::int32_t i = 1; i <= count; ++i) {
    Track track = GetMovieIndTrack_priv(movie, i);
    if (isOfKind(movie, track, kind)) tracks.push_back(track);
  }
  return tracks;
}

// Tracks whose media is a movie.
std::int32_t countMovieTracks(Movie movie) {
  std::int32_t count = 0;
  for (Track track : tracksOfKind(movie, 'moov')) {
    Movie inner = nullptr;
    // The type alone is not enough: a 'moov' track counts only when its handler really gives a
    // movie.
    if (MovieMediaGetMovie(GetTrackMediaComponent_priv(track), &inner) == noErr && inner) ++count;
  }
  return count;
}

}  // namespace

// The media handler answers for its track; for one that is no object the track does itself.
OSErr KMOMovieObject::tokenOf(Track track, KMObjectToken* child) {
  // Has to stand before the handler is asked for its token, and lasts until the function returns.
  const ComponentsJoinMovie joining(token());
  ComponentInstance handler = GetTrackMediaComponent_priv(track);
  *child = {};
  // Success alone does not mean there is an object. An empty token or noObject also sends the
  // question on to the track.
  if (handler && KMGetObjectTokenForComponent(child, handler) == noErr && *child != KMObjectToken{} &&
      *child != noObject) {
    return noErr;
  }
  return KMGetTrackProperty_priv(track, 'objt', 'tokn', sizeof *child, child, nullptr);
}

Track KMOMovieObject::trackOf(KMObjectToken child) {
  // There is no table from tokens to tracks, so each track is asked for its token until one
  // matches. Tracks that fail to answer are passed over.
  for (Track track : tracksOfKind(movie_, 0)) {
    KMObjectToken token = noObject;
    if (tokenOf(track, &token) == noErr && token == child) return track;
  }
  return nullptr;
}

OSErr KMOMovieObject::CountChildren(ComponentMessage message, OSType childClass, OSType subclass) {
  const std::int32_t controllers = GetController() ? 1 : 0;
  const auto nodes = static_cast<std::int32_t>(readNodeIDs(world_).size());
  std::int32_t chapters = 0, count = 0;
  // The error is kept, not returned at once, because only a question for chapters fails with it.
  // Other counts go on, with chapters at 0 when there is no controller.
  const OSErr error = CountMovieChapters(controller_, &chapters);
  switch (childClass) {
    case 'trak':
      count = static_cast<std::int32_t>(tracksOfKind(movie_, subclass).size());
      break;
    case 'moov':
      count = countMovieTracks(movie_);
      break;
    case 'cntr':
      count = controllers;
      break;
    case 'chap':
      if (error != noErr) return error;
      count = chapters;
      break;
    case 'node':
      count = nodes;
      break;
    case '****':
      // Movie tracks are not added, because the track count already has them.
      count = GetMovieTrackCount_priv(movie_) + controllers + chapters + nodes;
      break;
    default:
      return paramErr;
  }
  return setResult(message, 'long', count);
}

OSErr KMOMovieObject::ResolveChild(KMObjectToken* child, const ChildKey& key) {
  const ComponentsJoinMovie joining(token());
  switch (key.childClass) {
    case 'trak':
      return ResolveTrack(child, key);
    case 'cntr':
      return ResolveController(child, key);
    case 'chap':
      return ResolveChapter(child, key);
    case 'node':
      return ResolveNode(child, key);
    case 'anno':
      return notImplementedYet;
    case '****':
      // Across all kinds only an index makes sense, as IDs and names belong to one kind of child.
      return key.form == 'indx' ? ResolveAnyChild(child, key) : noSuchObject;
    default:
      return noSuchObject;
  }
}

// Tracks come first, then the controller, the chapters and the nodes.
OSErr KMOMovieObject::ResolveAnyChild(KMObjectToken* child, const ChildKey& key) {
  ChildKey rest = key;
  // A subclass would shorten the list of tracks, and the index would no longer fit the full track
  // count used below.
  rest.subclass = 0;
  const std::int32_t tracks = GetMovieTrackCount_priv(movie_);
  if (rest.value <= tracks) return ResolveTrack(child, rest);
  rest.value -= tracks;
  // A controller takes up one place, so the value drops by one even when it is not the child
  // wanted. With 3 tracks, a controller and 2 chapters, index 4 is the controller, 5 is chapter 1
  // and 7 is node 1.
  if (GetController() && --rest.value == 0) {
    // The value has reached 0 by now, and ResolveController expects 1 for the only controller.
    rest.value = 1;
    return ResolveController(child, rest);
  }
  std::int32_t chapters = 0;
  dropError("0 without chapters", CountMovieChapters(controller_, &chapters));
  if (rest.value <= chapters) return ResolveChapter(child, rest);
  rest.value -= chapters;
  return world_ ? ResolveNode(child, rest) : noSuchObject;
}

OSErr KMOMovieObject::ResolveTrack(KMObjectToken* child, const ChildKey& key) {
  const std::vector<Track> tracks = tracksOfKind(movie_, key.subclass);
  if (key.form == 'indx') {
    const auto count = static_cast<std::int32_t>(tracks.size());
    // The result is still checked against the range, since an index may lie outside the list or
    // the list may be empty.
    const std::int32_t index = resolveIndex(key.value, count);
    if (index < 1 || index > count) return noSuchObject;
    return tokenOf(tracks[static_cast<std::size_t>(index - 1)], child);
  }
  // For IDs and names the first match in movie order is taken. Any other form matches nothing and
  // ends in noSuchObject.
  for (Track track : tracks) {
    if ((key.form == 'ID  ' && GetTrackID_priv(track) == key.value) ||
        (key.form == 'name' && isSameName(GetMovieTrackName(track), key.name))) {
      return tokenOf(track, child);
    }
  }
  return noSuchObject;
}

OSErr KMOMovieObject::ResolveController(KMObjectToken* child, const ChildKey& key) {
  ComponentInstance controller = GetController();
  if (!controller) return noSuchObject;
  // A movie has at most one controller, so 'this' and a position that comes to 1 both mean it.
  bool isThisOne = key.form == 'rele' && key.value == 'this';
  if (key.form == 'name') {
    const OwnedHandle name(QRMemNewEmptyHandle());
    ComponentDescription description{};
    if (GetComponentInfo(controller, &description, name) != noErr || QRMemGetHandleSize(name) == 0)
      return noSuchObject;
    // The name is read through the bare pointer, so the handle's block must not move meanwhile.
    const HandleLock lock(name);
    isThisOne = isSameName(nameFromStored(charactersOf(reinterpret_cast<ConstStr255Param>(*name))), key.name);
  } else if (!isThisOne) {
    isThisOne = resolveIndex(key.value, 1) == 1;
  }
  if (!isThisOne) return noSuchObject;
  *child = {};
  const OSErr error = KMGetObjectTokenForComponent(child, controller);
  // A call that succeeds but leaves the token empty is turned into noSuchObject, so callers never
  // get an empty token with noErr.
  return error == noErr && *child == KMObjectToken{} ? noSuchObject : error;
}

OSErr KMOMovieObject::ResolveChapter(KMObjectToken* child, const ChildKey& key) {
  std::int32_t count = 0;
  if (CountMovieChapters(GetController(), &count) != noErr || count == 0) return noSuchObject;
  MovieChapter chapter{};
  OSErr error = noErr;
  if (key.form == 'name') {
    error = FindTrackChapterByName(movie_, controller_, key.name, &chapter);
  } else if (key.form == 'rele') {
    error = FindCurrentChapter(movie_, controller_, &chapter);
    // Steps from the current chapter without wrapping: 'prev' at chapter 1 gives 0, which the
    // range check below turns away. Nodes wrap instead.
    if (key.value == 'prev') {
      --chapter.index;
    } else if (key.value == 'next') {
      ++chapter.index;
    } else if (key.value != 'this') {
      return noSuchObject;
    }
  } else {
    chapter.index = resolveIndex(key.value, count);
  }
  if (error != noErr || chapter.index < 1 || chapter.index > count) return noSuchObject;
  const auto place = static_cast<std::size_t>(chapter.index - 1);
  // Grows only as far as needed, leaving empty pointers for chapters not yet asked for.
  // DeleteChildObject has to skip those.
  if (chapters_.size() <= place) chapters_.resize(place + 1);
  // The object is made once and kept, so the same number gives the same token each time and the
  // token stays alive with the movie.
  if (!chapters_[place]) chapters_[place] = std::make_shared<KMOChapterObject>(chapter.index, *this);
  *child = chapters_[place]->GetToken();
  return noErr;
}

OSErr KMOMovieObject::ResolveNode(KMObjectToken* child, const ChildKey& key) {
  KMVRInstance panorama = GetVRInstance();
  if (!panorama || !world_) return noPanoramaController;
  const std::vector<std::uint32_t> ids = readNodeIDs(world_);
  const auto count = static_cast<std::int32_t>(ids.size());
  const auto indexOf = [&](std::uint32_t id) {
    // An ID that is not in the list gives count + 1, which the range check further down refuses.
    return static_cast<std::int32_t>(std::find(ids.begin(), ids.end(), id) - ids.begin()) + 1;
  };
  std::int32_t index = 0;
  if (key.form == 'ID  ') {
    index = indexOf(static_cast<std::uint32_t>(key.value));
  } else if (key.form == 'name') {
    // Stops at the first node with the name. Nodes whose information cannot be read are passed
    // over.
    for (std::int32_t i = 1; i <= count && index == 0; ++i) {
      OwnedContainer info;
      if (KMVRGetNodeInfo(panorama, ids[static_cast<std::size_t>(i - 1)], info.out()) == noErr &&
          isSameName(nameFromStored(readNodeText(info).name), key.name)) {
        index = i;
      }
    }
  } else {
    const std::int32_t current = indexOf(KMVRGetCurrentNodeID(panorama));
    switch (key.value) {
      case 'this':
        index = current;
        break;
      case 'next':
        // Goes round: with 4 nodes, 'next' from 4 gives 1 and 'prev' from 1 gives 4.
        index = current < count ? current + 1 : 1;
        break;
      case 'prev':
        index = current > 1 ? current - 1 : count;
        break;
      default:
        index = resolveIndex(key.value, count);
    }
  }
  if (index < 1 || index > count) return noSuchObject;
  const auto place = static_cast<std::size_t>(index - 1);
  if (nodes_.size() <= place) nodes_.resize(place + 1);
  // Kept like the chapter objects, but a node also takes its ID along when it is made.
  if (!nodes_[place]) nodes_[place] = std::make_shared<KMONodeObject>(index, ids[place], *this);
  *child = nodes_[place]->GetToken();
  return noErr;
}

OSErr KMOMovieObject::DeleteChildObject(ComponentMessage, KMObjectToken child) {
  if (Track track = trackOf(child)) {
    // Opened before the track is disposed of, because that call returns no error itself; the scope
    // is asked for it afterwards.
    const MoviesErrorScope steps;
    DisposeMovieTrack_priv(track);
    if (const OSErr error = steps.error()) return error;
    // Told only after success, so a failed deletion does not mark the movie as changed.
    TellMovieItHasBeenChanged(true);
    return noErr;
  }
  // Tells a chapter, which is a child but cannot be deleted, from a token that is no track or
  // chapter of this movie.
  const bool isChapter = std::any_of(chapters_.begin(), chapters_.end(), [&](const auto& chapter) {
    return chapter && chapter->token() == child;
  });
  return isChapter ? notImplementedYet : paramErr;
}
