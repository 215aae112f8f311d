// Movies as data of some type, in a handle or on the clipboard.
#include "editing/conversion.h"
#include "editing/conversion/exporters.h"
#include "editing/progress.h"
#include "host/memory.h"
#include "host/scrap.h"
#include "kinemo/calls/movie_exporter.h"
#include "kinemo/error_numbers.h"
#include "movie/ask_handler.h"
#include "movie/in_use.h"
#include "movie/load_state.h"
#include "movie/media_handlers.h"
#include "movie/movie.h"

namespace {

// The sum is made in 64 bits, so that a large start and duration cannot overflow. In a movie of
// 1000 units, 600 and 500 give 1100 and badDuration. A start right at the end passes the second
// check, but then even a duration of 1 is too long.
OSErr checkSegment(Movie movie, TimeValue start, TimeValue duration) {
  const TimeValue all = GetMovieDuration_priv(movie);
  if (duration < 1) return badDuration;
  if (start < 0 || start > all) return noSampleAtTime;
  return TimeValue64{start} + duration > all ? badDuration : OSErr{noErr};
}

// Looks first for an exporter registered for just this media type, without the flag that it names
// its media types. Then it looks among those that have the flag, with the manufacturer left open
// and the media type given to the search.
OSErr findExporter(Movie movie, Track track, OSType type, OwnedInstance* exporter) {
  constexpr std::uint32_t kinds = exportsToHandles | exporterNamesMediaType;
  const OSType mediaType = mediaTypeOf(track);
  ExporterSearch plain(movie, track, {'spit', type, mediaType, exportsToHandles, kinds});
  if (plain.next(exporter)) return noErr;
  ExporterSearch named(movie, track, {'spit', type, 0, kinds, kinds}, mediaType);
  if (named.next(exporter)) return noErr;
  // An error of the first search goes before one of the second. Two errors are passed on as they
  // are; of the rest, none at all or paramErr means that nothing was found, and others mean that
  // something was found but did not open.
  const OSErr error = plain.error() != noErr ? plain.error() : named.error();
  if (error == componentNotThreadSafeErr || error == noTrackAtIndex) return error;
  return error != noErr && error != paramErr ? handlerNotOpened : noHandlerFound;
}

void putOnClipboard(OSType type, Handle data) { PutScrapFlavor(type, *data, QRMemGetHandleSize(data)); }

OSErr put(Movie movie, Track track, OSType type, Handle data, TimeValue start, TimeValue duration,
          ComponentInstance given) {
  if (!isMovie(movie)) return invalidMovie;
  if (track && !isTrack(track)) return invalidTrack;
  if (type == 0) return paramErr;
  OSErr error = checkSegment(movie, start, duration);
  if (error != noErr) return error;
  const MovieInUse inUse(movie);
  // Waits just for the part that is exported, not for the whole movie.
  error = finishImport(movie, TimeValue64{start} + duration);
  if (error != noErr) return error;

  OwnedInstance opened;
  ComponentInstance exporter = nullptr;
  if (given) {
    error = openGiven(given, &opened, &exporter);
    // Only an instance that was opened here is begun; one the caller had open is used as it
    // stands.
    if (opened) beginExporter(opened);
  } else {
    error = findExporter(movie, track, type, &opened);
    exporter = opened;
  }
  if (error != noErr) return error;
  tellExporter(exporter, movie, track);

  // No handle means the clipboard. The data then goes into a handle of this function's own, which
  // is disposed of at the end.
  const bool isForClipboard = !data;
  OwnedHandle own;
  if (isForClipboard) {
    if (QRGetComponentsThreadMode() != 0) return componentNotThreadSafeErr;
    own.reset(QRMemNewHandle(0, &error));
    if (error != noErr) return error;
    data = own;
  }
  {
    // The movie's own progress procedure is lent to the exporter for this block, which ends before
    // the clipboard is filled.
    MovieProgressUPP procedure = nullptr;
    Word refCon;
    GetMovieProgressProc_priv(movie, &procedure, &refCon);
    const ComponentProgress progress(MovieExportSetProgressProc, exporter, movie, procedure, refCon);
    error = static_cast<OSErr>(MovieExportToHandle(exporter, data, movie, track, start, duration));
  }
  if (error != noErr || !isForClipboard) return error;
  putOnClipboard(type, data);
  // The same handle and type are used again for a second form of the data. It is an extra: if
  // there is none, the call still succeeds.
  if (MovieExportGetAuxiliaryData(exporter, data, &type) == noErr) putOnClipboard(type, data);
  return noErr;
}

}  // namespace

void PutMovieIntoTypedHandle_priv(Movie movie, Track track, OSType type, Handle data, TimeValue start,
                                  TimeValue duration, std::uint32_t, ComponentInstance exporter) {
  // Returns nothing, so callers find the error where recorded() puts it. The unnamed flags have no
  // effect.
  recorded(put(movie, track, type, data, start, duration, exporter));
}
