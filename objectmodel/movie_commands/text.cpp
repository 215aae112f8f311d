// Finding text in a movie.
#include "dataobjects/message.h"
#include "foundation/movies_error.h"
#include "host/drop_error.h"
#include "kinemo/error_numbers.h"
#include "kinemo/text_search.h"
#include "movie/movie.h"
#include "movie/movie_time.h"
#include "movie/text_search.h"
#include "objectmodel/movie_commands/command.h"
#include "objectmodel/movies/movie_lookups.h"

namespace {

// The track by its token or by its number; NULL for all of them.
OSErr getTrack(KMOMovieObject& object, ComponentMessage message, Track* track) {
  KMObjectToken token{};
  std::int32_t index = 0;
  // A token goes before a number: once 'trak' can be read, 'indx' is not looked at, and a token
  // that leads to no track ends in paramErr.
  if (getParameter(message, 'trak', 'mobj', &token) == noErr) {
    *track = object.trackOf(token);
    return *track ? noErr : paramErr;
  }
  // With neither parameter the caller's track stays as it was, the nullptr that findText starts
  // with, and noErr lets the search go ahead.
  if (getParameter(message, 'indx', 'long', &index) != noErr) return noErr;
  *track = GetMovieIndTrack_priv(object.movie(), index);
  return *track ? noErr : noTrackInMovie;
}

// Those of the message count, else those that were set before.
std::uint32_t getFlags(KMOMovieObject& object, ComponentMessage message) {
  constexpr std::uint32_t usesObjectFlags = 0x10, caseCounts = 0x2;
  // A 'flag' parameter replaces this whole value, the 0x10 bit included; the object's own flags
  // count only when it is left out.
  std::uint32_t flags = object.findTextFlags | usesObjectFlags;
  dropError("it may be left out", getParameter(message, 'flag', 'ui32', &flags));
  const struct {
    OSType name;
    std::uint32_t flag;
  } switches[] = {{'revr', searchTextBackward}, {'wrap', searchTextWraps}, {'sens', caseCounts}};
  // The switches come last, so they win over 'flag', and one that is left out keeps its bit. With
  // flags 0x12, 'sens' false gives 0x10; with 0x10, 'sens' true gives 0x12.
  for (const auto& s : switches) {
    bool isOn = false;
    if (getParameter(message, s.name, 'bool', &isOn) == noErr)
      flags = isOn ? flags | s.flag : flags & ~s.flag;
  }
  return flags;
}

OSErr findText(KMOMovieObject& object, OSType, ComponentMessage message) {
  Owned<MRStringRef> text;
  Track track = nullptr;
  // The search starts at the movie's present time unless 'strt' gives another.
  TimeValue time = GetMovieTime_priv(object.movie(), nullptr);
  std::int32_t offset = 0;
  OSErr error = getTrack(object, message, &track);
  if (error == noErr) error = getOptionalParameter(message, 'strt', 'long', &time);
  if (error == noErr) error = getOptionalParameter(message, 'offs', 'long', &offset);
  if (error == noErr) error = getParameter(message, 'data', 'mrst', &text);
  if (error != noErr) return error;
  if (!text) return paramErr;
  {
    const MoviesErrorScope steps;  // the answer tells of an earlier failure too
    // Track, time and offset go in as the starting point and come back as the place of the match,
    // which the reply then gives.
    error = searchMovieForString(object.movie(), text, getFlags(object, message), &track, &time, &offset);
  }
  if (error != noErr) return error;
  // The reply is built only after a successful search, and the first parameter that can't be set
  // ends it.
  KMObjectToken token = noObject;
  error = object.tokenOf(track, &token);
  if (error == noErr) error = setReplyParameter(message, 'trak', 'mobj', token);
  if (error == noErr)
    error = setReplyParameter(message, 'indx', 'ui32', GetTrackIndex(object.movie(), track));
  // From where it was found the next search goes on, wherever the movie stands.
  if (error == noErr) error = setReplyParameter(message, 'strt', 'long', time);

  return error == noErr ? setReplyParameter(message, 'offs', 'long', offset) : error;
}

constexpr MovieCommand textRows[] = {{'find', findText}};

}  // namespace

constinit const std::span<const MovieCommand> textCommands(textRows);
