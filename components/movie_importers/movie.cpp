// A movie as it lies on the clipboard.
#include "host/mirel/owned.h"
#include "importer.h"

// What it names is opened by the rules of the movie that it goes into.
static OSErr openFor(Movie movie, Handle data, Movie* opened) {
  Owned<KMSecurityPolicy> rules;
  OSErr error = KMGetMovieProperty(movie, 'ctxt', 'cops', sizeof(KMSecurityPolicy), rules.out(), nullptr);
  if (error != noErr) return error;
  *opened = NewMovie(0);
  if (!*opened) return GetMoviesError();
  const KMSecurityPolicy policy = rules;
  // The rules have to be set before the data is read: newMovieInPlaceOfThis fills this very movie,
  // and what the data names may be opened during that call.
  error = KMSetMovieProperty(*opened, 'ctxt', 'cops', sizeof policy, &policy);
  if (error == noErr) error = NewMovieFromHandle(opened, data, newMovieInPlaceOfThis, nullptr);
  if (error != noErr && *opened) DisposeMovie(*opened);
  return error;
}

OSErr importMovieFromHandle(Word, Handle data, Movie movie, Word, Track* usedTrack, TimeValue start,
                            TimeValue* added, std::uint32_t flags, std::uint32_t* did) {
  constexpr std::uint32_t inParallel = 2;
  if (did) *did = 0;
  if (usedTrack) *usedTrack = nullptr;  // a movie has any number of them
  if (!data || !movie) return paramErr;
  Movie source = nullptr;
  if (const OSErr error = openFor(movie, data, &source)) return error;
  TimeRecord whole{GetMovieDuration(source), GetMovieTimeScale(source), nullptr};
  ConvertTimeScale(&whole, GetMovieTimeScale(movie));
  auto inserted = static_cast<TimeValue>(whole.value);
  OSErr error = noErr;
  if (flags & inParallel) {
    TimeValue selected = 0, duration = 0;
    GetMovieSelection(movie, &selected, &duration);
    // AddMovieSelection puts the source where the selection is, so this moves to the start and is
    // restored afterwards. The error is fetched before restoring, because a further call could
    // replace it.
    SetMovieSelection(movie, start, 0);
    AddMovieSelection(movie, source);
    error = GetMoviesError();
    SetMovieSelection(movie, selected, duration);
  } else {
    const TimeValue before = GetMovieDuration(movie);
    error = InsertMovieSegment(source, movie, 0, GetMovieDuration(source), start);
    // The measured growth has no rounding from converting time scales. Beyond the old end it would
    // count the gap too: 500 inserted at 1500 into a movie of 1000 makes it 1000 longer, so there
    // the converted 500 is kept.
    if (start <= before) inserted = GetMovieDuration(movie) - before;
  }
  DisposeMovie(source);
  if (error == noErr && added) *added = inserted;
  return error;
}
