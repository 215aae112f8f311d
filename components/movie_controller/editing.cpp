// How the standard movie controller edits its movie.
#include <utility>

#include "host/drop_error.h"
#include "host/events.h"
#include "host/scrap.h"
#include "kinemo/clipboard.h"
#include "kinemo/errors.h"
#include "kinemo/movies.h"
#include "player.h"

// After an error of any step the film is as before, and what can be undone is still the last edit.
template <typename Edit>
OSErr Player::edit(Edit change) {
  if (!movie() || !canBeEdited) return paramErr;
  const MovieEditState state = NewMovieEditState(movie());
  if (!state) return GetMoviesError();
  const OSErr error = change();
  if (error != noErr) UseMovieEditState(movie(), state);
  selectionChanged();
  if (error != noErr || !controller_) {
    DisposeMovieEditState(state);
    return error;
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
  dropError("the piece is the answer", editSelection([&] {
              part = CutMovieSelection(movie());
              return part ? OSErr{noErr} : GetMoviesError();
            }));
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
    return GetMoviesError();
  });
  if (owned) DisposeMovie(owned);
  return error;
}
OSErr Player::clear() {
  return editSelection([&] {
    ClearMovieSelection(movie());
    return GetMoviesError();
  });
}
OSErr Player::trim() {
  const Selection kept = selection();
  if (kept.duration == 0) return paramErr;
  return edit([&] {
    const TimeValue end = kept.start + kept.duration, all = GetMovieDuration(movie());
    OSErr error = end < all ? DeleteMovieSegment(movie(), end, all - end) : OSErr{noErr};
    if (error == noErr && kept.start > 0) error = DeleteMovieSegment(movie(), 0, kept.start);
    if (error == noErr) SetMovieSelection(movie(), 0, kept.duration);
    return error;
  });
}
OSErr Player::undo() {
  if (!before_) return paramErr;
  return edit([&] { return UseMovieEditState(movie(), before_); });
}
