// One walk through the tracks that finds out where they are on the display and what they hide of each other.
#include "host/fixed.h"
#include "host/grevel/owned_rgn.h"
#include "kinemo/matrices.h"
#include "movie/coverage.h"
#include "movie/handles.h"
#include "movie/layers.h"
#include "movie/movie_regions.h"
#include "movie/records.h"
#include "movie/track_references.h"
#include "movie/valid.h"
#include "output/visual_context.h"

namespace {

// More than anybody shows movies inside each other; a movie inside itself ends there too.
constexpr int deepestNesting = 32;

// Whether a movie around this one puts its tracks together in a buffer.
bool isInsideBuffer(Movie movie) {
  for (int depth = 0; depth < deepestNesting; ++depth) {
    Track parent = parentTrackOf(movie);
    if (!parent || !*parent) return false;
    movie = (*parent)->movie;
    if ((*movie)->coverage.bufferInUse) return true;
  }
  return false;
}

// A rectangle without an area counts as long as there is no other: a movie that is squeezed to a line keeps
// its length.
void addRect(Rect* all, Rect rect) {
  if (EmptyRect(all)) {
    *all = rect;
  } else {
    UnionRect(all, &rect, all);
  }
}

Rect mapped(const MatrixRecord& matrix, Rect rect) {
  TransformRect(&matrix, &rect, nullptr);
  return rect;
}

Rect boundsOf(RgnHandle region) {
  Rect bounds;
  GetRegionBounds(region, &bounds);
  return bounds;
}

// The movie's visual context gets the track's pictures by themselves.
bool isDrawnElsewhere(Track track) { return (*track)->coverage.mediaCallsSuspended != 0; }

class BoundsPass {
 public:
  BoundsPass(Movie movie, std::int16_t usage, TimeValue time, TimeValue duration, bool updates,
             std::int16_t mode)
      : movie_(movie), usage_(usage), time_(time), duration_(duration), updates_(updates), mode_(mode) {}

  // What the tracks cover; NULL when memory is short.
  RgnHandle run();
  // The part that needs the composite buffer, if any.
  RgnHandle takeCompositeRgn() { return composite_.release(); }

 private:
  bool findArea();
  void limitToClip();
  void add(Track track);
  void keepArea(Track track, const MatrixRecord& toDisplay, const Rect& rect);
  void limitToPicture(Track track, const MatrixRecord& toDisplay, RgnHandle part);
  void takeVisiblePart(Track track, const MatrixRecord& toDisplay, RgnHandle region);
  void keepVisiblePart(Track track, OwnedRgn region);
  bool needsBuffer(Track track) const;
  void keepBoxes();

  // Region arithmetic leaves its results in GVError: the first failure counts, before
  // all others a lack of memory.
  void note(OSErr error) {
    if (error_ == noErr || error == memFullErr) error_ = error;
  }
  void map(const MatrixRecord& matrix, RgnHandle region) { note(mapArea(matrix, region)); }

  Movie movie_;
  std::int16_t usage_;
  TimeValue time_, duration_;
  bool updates_;
  std::int16_t mode_;

  OSErr error_ = noErr;
  bool isInsideBuffer_ = false;
  OwnedRgn area_;  // where the tracks are, in display coordinates, inside the movie's clip
  Rect areaBounds_{};
  OwnedRgn hidden_, covered_, composite_;
  Rect movieBox_{}, naturalBounds_{};
};

// Where the tracks are, whatever they show at the time.
bool BoundsPass::findArea() {
  OwnedRgn inMovie(NewRgn());
  area_.reset(NewRgn());
  if (!inMovie || !area_) return false;
  for (Track track = (*movie_)->compositing.last; track; track = (*track)->compositing.previous) {
    const std::uint32_t needed = static_cast<std::uint32_t>(usage_) | trackEnabled;
    if (((*track)->versionFlags & needed) != needed) continue;
    const OwnedRgn region(CalcTrackSrcBoundsRgn_priv(track, 0, nullptr, wholeTracks));
    const OwnedRgn onDisplay(CloneRgn_priv(region.get()));
    if (!onDisplay) return false;
    map((*track)->matrix, region.get());
    UnionRgn(region.get(), inMovie.get(), inMovie.get());
    note(GVError());

    MatrixRecord toDisplay = (*track)->matrix;
    ConcatMatrix(&(*movie_)->matrix, &toDisplay);
    addRect(&areaBounds_, mapped(toDisplay, boundsOf(onDisplay.get())));
    map(toDisplay, onDisplay.get());
    UnionRgn(onDisplay.get(), area_.get(), area_.get());
    note(GVError());
  }
  if (updates_) (*movie_)->space.boundsRgn = inMovie.release();
  return true;
}

void BoundsPass::limitToClip() {
  if (!(*movie_)->space.clipRgn) return;
  const OwnedRgn clip(CloneRgn_priv((*movie_)->space.clipRgn));
  if (!clip) return;
  map((*movie_)->matrix, clip.get());
  SectRgn(clip.get(), area_.get(), area_.get());
  note(GVError());
  const Rect bounds = boundsOf(area_.get());
  SectRect(&areaBounds_, &bounds, &areaBounds_);
}

RgnHandle BoundsPass::run() {
  isInsideBuffer_ = isInsideBuffer(movie_);
  trackRefsChanged_priv(movie_);
  if (updates_) replaceRegion(&(*movie_)->space.boundsRgn, nullptr);
  // A movie without pictures still has a place.
  movieBox_ = mapped((*movie_)->matrix, Rect{});
  hidden_.reset(NewRgn());
  covered_.reset(NewRgn());
  if (!hidden_ || !covered_ || !findArea()) {
    RSetMoviesError_priv(memFullErr);
    return nullptr;
  }
  limitToClip();
  for (Track track = (*movie_)->compositing.last; track; track = (*track)->compositing.previous) add(track);
  if (updates_ && error_ == memFullErr) {
    // To be tried again. An area that is too complicated for a region stays so, and the boxes are right then.
    (*movie_)->space.boundsValid = false;
  } else if (updates_ && !(*movie_)->space.boundsValid) {
    keepBoxes();
  }
  RSetMoviesError_priv(error_);
  return covered_.release();
}

void BoundsPass::add(Track track) {
  refreshDisplayMatrix(track);
  const MatrixRecord toDisplay =
      mode_ == shownByHandlers ? (*track)->space.displayMatrix : (*track)->space.trackMovieMatrix;
  Rect rect;
  OwnedRgn region(CalcTrackSrcBoundsRgn_priv(track, time_, &rect, mode_));
  if (!region) {
    note(memFullErr);
    return;
  }
  if (updates_) keepArea(track, toDisplay, rect);
  if (!EmptyRect(&rect) &&
      TrackIsActive_priv(track, static_cast<std::uint32_t>(usage_) | trackEnabled, time_, duration_)) {
    takeVisiblePart(track, toDisplay, region.get());
  } else {
    SetEmptyRgn(region.get());
  }
  if (updates_) {
    keepVisiblePart(track, std::move(region));
  } else {
    UnionRgn(region.get(), hidden_.get(), hidden_.get());
  }
}

// Keeps where all of the track is, and lets the movie's boxes reach there.
void BoundsPass::keepArea(Track track, const MatrixRecord& toDisplay, const Rect& rect) {
  TrackSpace& space = (*track)->space;
  if (!space.displayBoundsValid) replaceRegion(&space.displayBoundsRgn, nullptr);
  if (EmptyRect(&rect)) return;
  if (!space.displayBoundsValid) {
    space.displayBoundsRgn = CalcTrackSrcBoundsRgn_priv(track, time_, nullptr, wholeTracks);
    if (!space.displayBoundsRgn) {
      note(memFullErr);
      return;
    }
    map(toDisplay, space.displayBoundsRgn);
    SectRgn(space.displayBoundsRgn, area_.get(), space.displayBoundsRgn);
    space.displayBoundsValid = true;
  }
  addRect(&movieBox_, mapped(space.trackMovieMatrix, rect));
  addRect(&naturalBounds_, mapped((*track)->matrix, rect));
}

// The outline of a turned part is rounded apart from that of the whole picture, beyond which nothing is drawn: what lies
// behind must be seen there.
void BoundsPass::limitToPicture(Track track, const MatrixRecord& toDisplay, RgnHandle part) {
  if (!(*track)->space.clipRgn || GetMatrixType(&toDisplay) <= scaleTranslateMatrixType) return;
  const OwnedRgn whole(NewRgn());
  if (!whole) return note(memFullErr);
  const Rect picture{0, 0, FixRound((*track)->height), FixRound((*track)->width)};
  RectRgn(whole.get(), &picture);
  map(toDisplay, whole.get());
  SectRgn(whole.get(), part, part);
  note(GVError());
}

// Leaves of the track's area what tracks before it do not hide, in display coordinates.
void BoundsPass::takeVisiblePart(Track track, const MatrixRecord& toDisplay, RgnHandle region) {
  map(toDisplay, region);
  limitToPicture(track, toDisplay, region);
  DiffRgn(region, hidden_.get(), region);
  note(GVError());
  SectRgn(region, area_.get(), region);
  note(GVError());
  if (EmptyRgn(region)) return;
  if (!(*track)->coverage.opaque) {
    if (!composite_ && !isDrawnElsewhere(track)) composite_.reset(NewRgn());
  } else if (!(*track)->coverage.keepsTracksBehind) {
    UnionRgn(region, hidden_.get(), hidden_.get());
    note(GVError());
  }
  UnionRgn(region, covered_.get(), covered_.get());
  note(GVError());
}

// Whether the track meets one that lets others shine through: itself or one before it.
bool BoundsPass::needsBuffer(Track track) const {
  if (isDrawnElsewhere(track)) return false;
  if (isInsideBuffer_) return true;
  if (!composite_) return false;
  const OwnedRgn common(NewRgn());
  if (!common) return true;
  RgnHandle region = (*track)->space.displayRgn;
  for (Track other = track; other; other = (*other)->compositing.next) {
    RgnHandle otherRegion = (*other)->space.displayRgn;
    if (!otherRegion) return true;
    if ((*other)->coverage.opaque || isDrawnElsewhere(other)) continue;
    SectRgn(region, otherRegion, common.get());
    if (!EmptyRgn(common.get())) return true;
  }
  return false;
}

void BoundsPass::keepVisiblePart(Track track, OwnedRgn region) {
  replaceRegion(&(*track)->space.displayRgn, region.release());
  const bool drawsDirectly = !needsBuffer(track);
  if (composite_) {
    RgnHandle visible = (*track)->space.displayRgn;
    if (drawsDirectly) {
      DiffRgn(composite_.get(), visible, composite_.get());
    } else {
      UnionRgn(visible, composite_.get(), composite_.get());
    }
    note(GVError());
  }
  if ((*track)->coverage.drawsDirectly == drawsDirectly) return;
  (*track)->coverage.drawsDirectly = drawsDirectly;
  drawingPlaceChanged(track);
}

void BoundsPass::keepBoxes() {
  MovieSpace& space = (*movie_)->space;
  if (!EmptyRect(&movieBox_)) SectRect(&movieBox_, &areaBounds_, &movieBox_);
  if (!EmptyRect(&naturalBounds_) && space.clipRgn) {
    const Rect clip = boundsOf(space.clipRgn);
    SectRect(&naturalBounds_, &clip, &naturalBounds_);
  }
  space.movieBox = movieBox_;
  space.naturalBounds = naturalBounds_;
  space.boundsValid = true;
}

}  // namespace

RgnHandle CalcMovieSrcBoundsRgn_priv(Movie movie, std::int16_t usage, TimeValue time, TimeValue duration,
                                     bool update, std::int16_t mode) {
  if (!isValid(movie)) return nullptr;
  BoundsPass pass(movie, usage, time, duration, update, mode);
  RgnHandle covered = pass.run();
  if (update) replaceRegion(&(*movie)->space.compositeRgn, pass.takeCompositeRgn());
  return covered;
}

void UpdateMovieDisplayBoundsAtTime_priv(Movie movie, TimeValue time) {
  if (!isValid(movie)) return;
  RgnHandle covered = CalcMovieSrcBoundsRgn_priv(movie, (*movie)->playMode, time, 0, true, shownByHandlers);
  replaceRegion(&(*movie)->space.displayBoundsRgn, covered);
  movieVisualContextDisplayBoundsRgnChanged(movie);
  UpdateMovieFinalBounds_priv(movie);
  (*movie)->coverage.dirty = !(*movie)->space.displayRgn || !(*movie)->space.boundsValid;
}
