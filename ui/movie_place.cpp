/*
 * Shows a movie in a view and hands it back as it came. `take` notes the movie's state, the other
 * methods note what the place gives it, and `giveBack` undoes only what still equals the noted
 * value, since anything else was changed by somebody else. While the movie draws elsewhere, wishes
 * and regions are merely remembered, and `movieDrawsElsewhere` applies them when it returns.
 */
#include "ui/movie_place.h"

#include <utility>

#include "host/drop_error.h"
#include "host/grevel/closed_port.h"
#include "host/grevel/geometry.h"
#include "host/windows.h"
#include "movie/activation.h"
#include "movie/layers.h"
#include "movie/movie.h"
#include "movie/movie_pictures.h"
#include "movie/movie_regions.h"
#include "movie/movie_time.h"
#include "movie/valid.h"

void MoviePlace::take(Movie movie, bool isOwn, const Owner& owner) {
  // The former place has to let go first, so that the state read below is the movie's own and not
  // what that place gave it. If it owned the movie, ownership passes on to this one.
  if (MovieViewer* const other = viewerOf(movie)) isOwn |= other->giveUp();
  if (!isMovie(movie)) return;  // listeners have heard of it
  movie_ = LentHandle(reinterpret_cast<Handle>(movie));
  // Both procedures are called without a test for NULL, so the owner needs both.
  owner_ = owner;
  isOwn_ = isOwn;
  cameActive_ = givenActive_ = GetMovieActive_priv(movie);
  GetMovieGWorld_priv(movie, &port_, nullptr);
  dropError("none without pictures", GetMovieVisualContext_priv(movie, &context_));
  isPortGiven_ = wasElsewhere_ = false;
  activeWhenBack_ = {};
  setViewer(movie, this);
  GetMovieMatrix_priv(movie, &cameWith_);
  readNaturalBox();
  noteBox();
  leftWith_ = {};
}

void MoviePlace::giveBack() {
  const Movie movie = this->movie();
  const bool isOwn = std::exchange(isOwn_, false);
  // Needs `movie_` and `shown_`, which are cleared next.
  if (movie) takeLimitAway();
  movie_ = {};
  shown_ = nullptr;
  if (!movie) return;
  // Comes before the disposal, so that the movie no longer has this place as its viewer when it
  // ends.
  setViewer(movie, nullptr);
  if (isOwn) return DisposeMovie_priv(movie);
  CGrafPtr port = nullptr;
  GetMovieGWorld_priv(movie, &port, nullptr);
  // Only a port that the place has given, and that the movie still has, is taken away.
  if (isPortGiven_ && port == port_) SetMovieGWorld_priv(movie, GetClosedPort(), nullptr);
  const MatrixRecord matrix = ownMatrix(movie);
  PrivateSetMovieMatrix_priv(movie, &matrix, keepsMovieUnchanged);
  // A movie that came inactive, was activated here and now plays stays active. One that came
  // active and was deactivated here gets rate 0 before it is activated again.
  const bool isActive = GetMovieActive_priv(movie), isPlaying = GetMovieRate_priv(movie) != 0;
  // Who has changed that since wants it so.
  if (isActive != givenActive_ || isActive == cameActive_ || (isActive && isPlaying)) return;
  // Nobody has heard it play, and nobody expects it to begin now.
  if (isPlaying) SetMovieRate_priv(movie, 0);
  SetMovieActive_priv(movie, cameActive_);
}

bool MoviePlace::giveUp() {
  // Cleared before the owner is told, because the owner answers with `giveBack`, which would
  // otherwise dispose of the movie that the next place is about to take.
  const bool wasOwn = std::exchange(isOwn_, false);
  owner_.loseMovie(owner_.record);
  return wasOwn;
}

// Its last picture must not stay.
void MoviePlace::movieEnds() {
  // The movie is ending already, so a later `giveBack` must neither dispose of it nor touch it.
  isOwn_ = false;
  movie_ = {};
  UXViewSetNeedsDisplay(view_, true);
}

bool MoviePlace::isElsewhere() const {
  const Movie movie = this->movie();
  if (!movie) return false;
  KMVisualContext context = nullptr;
  // When the movie can name its context, that alone decides, and no context counts as here.
  // Otherwise a place that has given a context has lost the movie, and without one the ports are
  // compared.
  if (GetMovieVisualContext_priv(movie, &context) == noErr) return context && context != context_;
  if (context_) return true;
  CGrafPtr port = nullptr;
  GetMovieGWorld_priv(movie, &port, nullptr);
  const WindowRef window = UXViewGetWindow(view_);
  return port != port_ && port != GetClosedPort() && !(window && port == GetWindowPort(window));
}

void MoviePlace::movieDrawsElsewhere() {
  const bool isAway = isElsewhere();
  // Only a change between here and elsewhere goes further; repeated notices of the same state end
  // at this line.
  if (isAway == std::exchange(wasElsewhere_, isAway)) return;
  if (isAway) {
    leftWith_ = givenMatrix_;
    takeLimitAway();
    // The movie came active and only the place has made it inactive, so elsewhere it is active
    // again. The false makes it inactive on return, unless `setActive` is called meanwhile.
    if (cameActive_ && !givenActive_ && !GetMovieActive_priv(movie())) {
      activeWhenBack_ = false;
      SetMovieActive_priv(movie(), true);
    }
  } else {
    PrivateSetMovieMatrix_priv(movie(), &givenMatrix_, keepsMovieUnchanged);
    if (shown_) SetMovieDisplayClipRgn_priv(movie(), shown_.get());
    if (activeWhenBack_) setActive(*activeWhenBack_);
  }
  owner_.followMovie(owner_.record, !isAway);
  UpdateMovie_priv(movie());
}

void MoviePlace::usePort() {
  const WindowRef window = UXViewGetWindow(view_);
  if (!window || isElsewhere()) return;
  // Only a view hidden in a visible window gets the closed port. In a hidden window the movie
  // keeps the window's port.
  const bool isHidden = IsWindowVisible(window) && !UXViewIsVisible(view_);
  usePort(isHidden ? GetClosedPort() : GetWindowPort(window));
}

void MoviePlace::usePort(CGrafPtr port) {
  if (!movie() || !port) return;
  CGrafPtr before = nullptr;
  GetMovieGWorld_priv(movie(), &before, nullptr);
  // Noted before the movie gets the port, so that `isElsewhere` already takes it for the place's
  // own during that call.
  port_ = port;
  context_ = nullptr;
  isPortGiven_ = true;
  if (port != before) SetMovieGWorld_priv(movie(), port, nullptr);
}

OSErr MoviePlace::useContext(KMVisualContext context) {
  context_ = context;
  return SetMovieVisualContext_priv(movie(), context);
}

void MoviePlace::setActive(bool isActive) {
  if (!movie()) return;
  activeWhenBack_ = {};
  // Elsewhere the wish is only kept, and `givenActive_` still tells what the movie really got. The
  // last wish wins.
  if (isElsewhere()) {
    activeWhenBack_ = isActive;
    return;
  }
  givenActive_ = isActive;
  SetMovieActive_priv(movie(), isActive);
}

bool MoviePlace::followView() {
  OwnedRgn seen(NewRgn());
  if (movie() && !isElsewhere()) putBack();
  if (!movie() || !seen || UXViewGetUncoveredRegion(view_, seen.get()) != noErr) return false;
  if (shown_ && EqualRgn(seen.get(), shown_.get())) return false;
  // Elsewhere the movie gets no limit, but the region is noted all the same, and
  // `movieDrawsElsewhere` sets it on return.
  if (!isElsewhere()) SetMovieDisplayClipRgn_priv(movie(), seen.get());
  shown_ = std::move(seen);
  return true;
}

void MoviePlace::showWhole() {
  if (movie()) takeLimitAway();
  shown_ = nullptr;
}

// Another limit than the place's is that of the program.
void MoviePlace::takeLimitAway() {
  const OwnedRgn limit(GetMovieDisplayClipRgn_priv(movie()));
  if (limit && shown_ && EqualRgn(limit.get(), shown_.get())) SetMovieDisplayClipRgn_priv(movie(), nullptr);
}

// --- Sizes

OSErr MoviePlace::setBox(const Rect& box) {
  if (EmptyRect(&box)) return noErr;
  const OSErr error = SetMovieBox_priv(movie(), &box);
  // Reads back what the movie made of the box, also after a failure, because `findNewSize`
  // compares with what the movie reports.
  noteBox();
  return error;
}

void MoviePlace::noteBox() {
  const Movie movie = this->movie();
  if (!movie) return;
  GetMovieBox_priv(movie, &givenBox_);
  GetMovieMatrix_priv(movie, &givenMatrix_);
}

void MoviePlace::readNaturalBox() {
  naturalBox_ = {};
  GetMovieBox_priv(movie(), &naturalBox_);
  // A box from 10, 20 to 330, 260 becomes one from 0, 0 to 320, 240.
  OffsetRect(&naturalBox_, static_cast<std::int16_t>(-naturalBox_.left),
             static_cast<std::int16_t>(-naturalBox_.top));
}

MatrixRecord MoviePlace::ownMatrix(Movie movie) const {
  MatrixRecord matrix{};
  GetMovieMatrix_priv(movie, &matrix);
  // A matrix from the place, current or from when the movie left, stands for the one it came with.
  // Any other was set by the program and is its own.
  return matrix == givenMatrix_ || matrix == leftWith_ ? cameWith_ : matrix;
}

void MoviePlace::setOwnMatrix(const MatrixRecord& matrix) {
  // The program's matrix replaces the one of the place. The owner is then told to lay the movie
  // into its place again.
  SetMovieMatrix_priv(movie(), &matrix);
  if (!isElsewhere()) owner_.followMovie(owner_.record, true);
}

// Programs that have drawn a movie elsewhere put it back where it was, though its view may have moved since.
void MoviePlace::putBack() {
  MatrixRecord matrix{};
  GetMovieMatrix_priv(movie(), &matrix);
  if (matrix == leftWith_ && !(matrix == givenMatrix_))
    PrivateSetMovieMatrix_priv(movie(), &givenMatrix_, keepsMovieUnchanged);
}

bool MoviePlace::findNewSize() {
  const Movie movie = this->movie();
  if (!movie || isElsewhere()) return false;
  putBack();
  Rect box{};
  MatrixRecord matrix{};
  GetMovieBox_priv(movie, &box);
  GetMovieMatrix_priv(movie, &matrix);
  if (box == givenBox_ && matrix == givenMatrix_) return false;
  // With the same matrix but another box the movie itself has changed, so it is measured with the
  // matrix it came with. Another matrix is the program's and becomes the one to give back.
  if (matrix == givenMatrix_) {
    PrivateSetMovieMatrix_priv(movie, &cameWith_, keepsMovieUnchanged);
  } else {
    cameWith_ = matrix;
  }
  readNaturalBox();
  // The movie now lies in its natural size, not in the place, so the caller has to set its box
  // again. Noting it here makes the next call answer false if nothing else changes.
  noteBox();
  return true;
}
