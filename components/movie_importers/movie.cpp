// A movie as it lies on the clipboard.
#include "importer.h"

OSErr importMovieFromHandle(Word, Handle data, Movie movie, Word, Track* usedTrack, TimeValue start,
                            TimeValue* added, std::uint32_t flags, std::uint32_t* did) {
  constexpr std::uint32_t inParallel = 2;
  if (did) *did = 0;
  if (usedTrack) *usedTrack = nullptr;  // a movie has any number of them
  if (!data || !movie) return paramErr;
  Movie source = nullptr;
  if (const OSErr error = NewMovieFromHandle(&source, data, 0, nullptr)) return error;
  TimeRecord whole{GetMovieDuration(source), GetMovieTimeScale(source), nullptr};
  ConvertTimeScale(&whole, GetMovieTimeScale(movie));
  auto inserted = static_cast<TimeValue>(whole.value);
  OSErr error = noErr;
  if (flags & inParallel) {
    TimeValue selected = 0, duration = 0;
    GetMovieSelection(movie, &selected, &duration);
    SetMovieSelection(movie, start, 0);
    AddMovieSelection(movie, source);
    error = GetMoviesError();
    SetMovieSelection(movie, selected, duration);
  } else {
    const TimeValue before = GetMovieDuration(movie);
    error = InsertMovieSegment(source, movie, 0, GetMovieDuration(source), start);
    if (start <= before) inserted = GetMovieDuration(movie) - before;
  }
  DisposeMovie(source);
  if (error == noErr && added) *added = inserted;
  return error;
}
