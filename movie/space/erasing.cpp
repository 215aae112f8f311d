// What is erased, and the client's procedures that hear of drawing.
#include <utility>

#include "host/grevel/owned_pattern.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "imagecodec/pixel_transfer.h"
#include "movie/coverage.h"
#include "movie/handles.h"
#include "movie/procedures.h"
#include "movie/records.h"
#include "movie/valid.h"
#include "output/drawn_port.h"

namespace {

// The background pattern of a port, which is put back at the end of the scope. Without memory for it the
// pattern must stay as it is.
class SavedBackground {
 public:
  explicit SavedBackground(CGrafPtr port) : port_(port), pattern_(NewPixPat()) {
    if (pattern_) GetPortBackPixPat(port_, pattern_.get());
  }
  ~SavedBackground() {
    if (pattern_) SetPortBackPixPat(port_, pattern_.get());
  }
  // A copy would put the pattern back a second time, at the end of its own scope.
  SavedBackground(const SavedBackground&) = delete;
  SavedBackground& operator=(const SavedBackground&) = delete;
  explicit operator bool() const { return pattern_ != nullptr; }

 private:
  CGrafPtr port_;
  OwnedPixPat pattern_;
};

// What one region has and the other, which may be NULL, has not. NULL when that is nothing.
OwnedRgn difference(RgnHandle region, RgnHandle other) {
  // Works on a clone, so neither argument changes. If the region spans 0 to 10 and the other 4 to
  // 10, the strip from 0 to 4 remains.
  OwnedRgn result(CloneRgn_priv(region));
  if (result && other) DiffRgn(region, other, result.get());
  if (result && EmptyRgn(result.get())) result.reset();
  return result;
}

OSErr uncover(Movie movie, RgnHandle region) {
  const SavedClip clip;
  Rect bounds;
  GetRegionBounds(region, &bounds);
  // Confines the client's procedure as well as the erasing to the bounding box of the region.
  if (clip) ClipRect(&bounds);
  if (const auto uncovered = (*movie)->coverage.uncover.get(); uncovered.procedure) {
    const MovieProcedure call(movie);
    return call.mayRun() ? uncovered.procedure(movie, region, uncovered.refCon) : OSErr{noErr};
  }
  // Else what is there is the client's.
  if (hasDrawnInItsPort(movie)) CoolErase_priv(movie, (*movie)->port, nullptr, region);
  return noErr;
}

}  // namespace

void DoCoverProcs_priv(Movie movie) {
  if (!isValid(movie)) return;
  (*movie)->coverage.coverProcsPending = false;
  // Taken out of the record before a client's procedure can run, so a nested call finds NULL and
  // does not report the same change again. This scope now owns the region, and the early returns
  // discard it too.
  const OwnedRgn previous(std::exchange((*movie)->space.previousDisplayRgn, nullptr));
  if (!previous || !(*movie)->port || (*movie)->space.keepDisplayRegions) return;
  const SavedWorld saved;
  SetGWorld((*movie)->port, (*movie)->gdevice);
  OSErr error = noErr;
  // If the movie went from 0 to 100 across to 50 to 150, the uncovering hears of 0 to 50 and the
  // covering of 100 to 150.
  if (const OwnedRgn left = difference(previous.get(), (*movie)->space.displayRgn)) {
    error = uncover(movie, left.get());
    // The client's procedure may have disposed of the movie, and then its record must not be read
    // again.
    if (!isMovie(movie)) return;
  }
  if (const auto covered = (*movie)->coverage.cover.get(); covered.procedure) {
    const OwnedRgn entered = difference((*movie)->space.displayRgn, previous.get());
    const MovieProcedure call(movie);
    if (entered && call.mayRun()) error = covered.procedure(movie, entered.get(), covered.refCon);
  }
  RSetMoviesError_priv(error);
}

// With a procedure, the area is merely the argument handed to it. Without one, the area must be a
// RgnHandle. The port has to be the current one, because the colours and BackPat act on the
// current port; DoCoverProcs_priv sets it before it erases.
void CoolErase_priv(Movie movie, CGrafPtr port, EraseProc erase, Word area) {
  const MovieCoverage& coverage = (*movie)->coverage;
  const SavedColors colors;
  const SavedBackground background(port);
  RGBForeColor(&coverage.eraseForeColor);
  RGBBackColor(&coverage.eraseBackColor);
  // The pattern is touched only if the old one was saved. Without a pattern from the movie a plain
  // one is set, or the port's own would show in the erased area.
  if (background && coverage.eraseBackPixPat) {
    SetPortBackPixPat(port, coverage.eraseBackPixPat);
  } else if (background) {
    BackPat(&plainPattern);
  }
  if (erase) {
    erase(area);
  } else {
    EraseInAnyFormat(area.to<RgnHandle>());
  }
}

void SetMovieCoverProcs_priv(Movie movie, MovieRgnCoverUPP uncoverProc, MovieRgnCoverUPP coverProc,
                             Word refCon) {
  if (!isValid(movie)) return;
  (*movie)->coverage.uncover.set(uncoverProc, refCon);
  (*movie)->coverage.cover.set(coverProc, refCon);
}

OSErr GetMovieCoverProcs_priv(Movie movie, MovieRgnCoverUPP* uncoverProc, MovieRgnCoverUPP* coverProc,
                              Word* refCon) {
  if (!isValid(movie)) return invalidMovie;
  // SetMovieCoverProcs_priv gives both procedures the same refCon, so reading it from one of them
  // is enough.
  const auto covered = (*movie)->coverage.cover.get();
  if (uncoverProc) *uncoverProc = (*movie)->coverage.uncover.get().procedure;
  if (coverProc) *coverProc = covered.procedure;
  if (refCon) *refCon = covered.refCon;
  return noErr;
}

void SetMovieDrawingCompleteProc_priv(Movie movie, std::uint32_t flags, MovieDrawingCompleteUPP procedure,
                                      Word refCon) {
  if (!isValid(movie)) return;
  (*movie)->tasking.drawingComplete.set(procedure, refCon, flags);
}

// The older call has no flags and stands for callDrawingCompleteAlways.
void SetMovieDrawingCompleteProcOld_priv(Movie movie, MovieDrawingCompleteUPP procedure, Word refCon) {
  SetMovieDrawingCompleteProc_priv(movie, callDrawingCompleteAlways, procedure, refCon);
}
