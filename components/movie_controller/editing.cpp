// How the standard movie controller edits its movie.
#include <utility>

#include "host/drop_error.h"
#include "host/events.h"
#include "host/scrap.h"
#include "kinemo/clipboard.h"
#include "kinemo/errors.h"
#include "kinemo/movies.h"
#include "player.h"

template <typename Edit>
OSErr Player::edit(Edit change) {
  if (!movie() || !canBeEdited) return paramErr;
  MovieEditState state = NewMovieEditState(movie());
  change();
  const OSErr error = GetMoviesError();
  selectionChanged();
  if (error != noErr || !state) {
    if (state) DisposeMovieEditState(state);
    return error;
  }
  if (!controller_) {
    DisposeMovieEditState(state);
    return noErr;
  }
  if (before_) DisposeMovieEditState(before_);
  before_ = state;
  act(controllerMovieEdited, nullptr);
  return noErr;
}

// Where nothing is selected nothing changes, and the last edit can still be undone.
template <typename Edit>
OSErr Player::editSelection(Edit change) {
  return movie() && canBeEdited && selection().duration == 0 ? OSErr{noErr} : edit(change);
}

Movie Player::copy() const { return selection().duration > 0 ? CopyMovieSelection(movie()) : nullptr; }
Movie Player::cut() {
  Movie part = nullptr;
  dropError("the piece is the answer", editSelection([&] { part = CutMovieSelection(movie()); }));
  return part;
}
OSErr Player::paste(Movie source) {
  Movie owned = source ? nullptr : NewMovieFromScrap(0);
  const OSErr missing = source || owned ? OSErr{noErr} : GetMoviesError();
  // A text or a picture that was copied in some other program: an importer makes a film of it.
  const bool needsImporter = missing == noTypeErr && IsScrapMovie(nullptr);
  if (missing != noErr && !needsImporter) return missing;
  const std::uint16_t keys = std::exchange(editKeys, {});
  const OSErr error = edit([&] {
    Movie pasted = source ? source : owned;
    const bool isBeside = keys & modifierOption;
    // Beside what is there, and with Shift as long as the selection.
    if (isBeside && !(keys & modifierShift)) SetMovieSelection(movie(), selection().start, 0);
    if (needsImporter) {
      PasteHandleIntoMovie(nullptr, 0, movie(), isBeside ? +pasteInParallel : 0u, nullptr);
    } else if (isBeside) {
      AddMovieSelection(movie(), pasted);
    } else {
      PasteMovieSelection(movie(), pasted);
    }
  });
  if (owned) DisposeMovie(owned);
  return error;
}
OSErr Player::clear() {
  return editSelection([&] { ClearMovieSelection(movie()); });
}
OSErr Player::trim() {
  const Selection kept = selection();
  if (kept.duration == 0) return paramErr;
  return edit([&] {
    const TimeValue end = kept.start + kept.duration, all = GetMovieDuration(movie());
    if (end < all) DeleteMovieSegment(movie(), end, all - end);
    if (kept.start > 0) DeleteMovieSegment(movie(), 0, kept.start);
    SetMovieSelection(movie(), 0, kept.duration);
  });
}
OSErr Player::undo() {
  if (!before_) return paramErr;
  return edit([&] { UseMovieEditState(movie(), before_); });
}
