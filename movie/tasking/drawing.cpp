// The drawing stage of a pass: the tracks draw to where the movie is seen, or are put together in the
// composite buffer first. There only the part is renewed in which something has changed.

#include "host/grevel/port_state.h"
#include "host/grevel/screen_pixels.h"
#include "host/grevel/shapes.h"
#include "host/grevel/transfer.h"
#include "imagecodec/pixel_transfer.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/own_plug_ins/tasking.h"
#include "kinemo/sequence_parameters.h"
#include "movie/coverage.h"
#include "movie/movie_regions.h"
#include "movie/procedures.h"
#include "movie/records.h"
#include "movie/tasking/pass.h"
#include "movie/track.h"
#include "output/drawn_port.h"
#include "output/visual_context.h"

namespace {

// More than anybody shows movies inside each other; a movie inside itself ends there too.
constexpr int deepestNesting = 32;

// What a movie asks the track around it: flags that its own media get too.
constexpr std::int32_t flagsForMovieInside = 3;

constexpr std::uint32_t flushesPort = 0x400000;  // a play hint

// The world that is drawn in, in black on white. It gets its own colours back when another one takes its
// place, unless it was the movie's buffer and a client has made the movie give that up meanwhile.
class DrawingWorld {
 public:
  explicit DrawingWorld(Movie movie) : movie_(movie) { enter(); }
  ~DrawingWorld() { leave(); }
  DrawingWorld(const DrawingWorld&) = delete;
  DrawingWorld& operator=(const DrawingWorld&) = delete;

  // A null port keeps the present world. Otherwise nothing happens only if the port is both the
  // one entered last and still the current one. When a media handler has set another port in
  // between, the second test fails and the world is set again.
  void change(CGrafPtr port, GDHandle device) {
    CGrafPtr current = nullptr;
    GetPort(&current);
    if (!port || (port == port_ && port == current)) return;
    // Must come before SetGWorld and enter, because enter overwrites the port and colours that are
    // given back here.
    leave();
    SetGWorld(port, device);
    enter();
  }

 private:
  void enter() {
    constexpr RGBColor black{}, white{0xFFFF, 0xFFFF, 0xFFFF};
    GetGWorld(&port_, &device_);
    // Noted on entry, since the movie may have another buffer, or none, by the time this world is
    // left.
    isBuffer_ = port_ == (*movie_)->coverage.compositeGWorld;
    GetForeColor(&fore_);
    GetBackColor(&back_);
    RGBForeColor(&black);
    RGBBackColor(&white);
  }
  void leave() {
    // isGone is asked first because the next test reads the movie. A buffer that was given up must
    // not be made current again.
    if (isBuffer_ && (isGone(movie_) || (*movie_)->coverage.compositeGWorld != port_)) return;
    SetGWorld(port_, device_);
    RGBForeColor(&fore_);
    RGBBackColor(&back_);
  }

  const Movie movie_;
  CGrafPtr port_ = nullptr;
  GDHandle device_ = nullptr;
  bool isBuffer_ = false;
  RGBColor fore_{}, back_{};
};

// The result is empty when no region could be made, so callers test it before use.
OwnedRgn rectangle(const Rect& rect) {
  OwnedRgn region(NewRgn());
  if (region) RectRgn(region.get(), &rect);
  return region;
}

// A null region gives an empty rectangle, which meets nothing.
Rect boundsOf(RgnHandle region) {
  Rect bounds{};
  if (region) GetRegionBounds(region, &bounds);
  return bounds;
}

bool meet(const Rect& a, const Rect& b) {
  Rect common;
  return SectRect(&a, &b, &common);
}

bool isVisual(Track track) { return (*track)->width != 0 && (*track)->height != 0; }

// The erase callback for CoolErase_priv. The word carries the address of a Rect, which has to live
// until that call returns.
void compEraseRect(Word area) {
  if (const OwnedRgn region = rectangle(*area.to<const Rect*>())) EraseInAnyFormat(region.get());
}

// One object serves one pass. The target and the part to renew are chosen first, then the tracks
// draw in order, and what they report in lowerDrew_ and lacksPicture_ decides whether the buffer
// is shown.
class Drawing {
 public:
  explicit Drawing(MoviePass& pass) : pass_(pass), movie_(pass.movie) {}
  void run();

 private:
  const MovieCoverage& coverage() const { return (*movie_)->coverage; }
  bool isOver() const { return isGone(movie_); }

  void chooseTarget();
  Rect areaToCompose() const;
  Rect changedPart(Track track, std::uint32_t did) const;
  void eraseInPort();
  void eraseInBuffer();

  void tellNewCoverage();
  void draw(Track track, DrawingWorld* world);
  bool prepare(Track track, DrawingWorld* world) const;
  std::uint32_t flagsFor(Track track) const;
  void eraseUndrawn(Track track, DrawingWorld* world) const;
  void transfer(Track track, DrawingWorld* world) const;
  void showBuffer() const;
  void tellOfDrawing() const;

  MoviePass& pass_;
  const Movie movie_;
  bool composites_ = false;
  bool goesAhead_ = true;  // else the composite picture is still good
  Rect area_{};            // the part of it that is drawn anew
  // Null unless this pass has locked the buffer. It is compared with the movie's present buffer
  // before it is unlocked.
  GWorldPtr locked_ = nullptr;
  bool lowerDrew_ = false;  // a track drew that others may cover
  bool drew_ = false;
  bool lacksPicture_ = false;  // the composite picture, of a track whose first one comes soon
};

void Drawing::chooseTarget() {
  // A movie inside another movie's track does not composite for itself.
  composites_ = coverage().bufferInUse && !parentTrackOf(movie_);
  if (composites_) {
    // This serves the tracks, so the movie may be gone when it returns.
    area_ = areaToCompose();
    if (isOver()) return;
    goesAhead_ = !EmptyRect(&area_);
  }
  // With nothing to renew, locked_ stays null, so no buffer is shown later. Tracks that draw
  // directly still get their turn.
  if (!composites_ || !goesAhead_) {
    SetGWorld((*movie_)->port, (*movie_)->gdevice);
  } else if (coverage().compositeGWorld) {
    eraseInBuffer();
  } else {
    eraseInPort();
  }
}

Rect Drawing::areaToCompose() const {
  RgnHandle composite = (*movie_)->space.compositeRgn;
  const Rect all = composite ? boundsOf(composite) : (*movie_)->space.movieBox;
  // A full redraw or new coverage makes every part stale, so the tracks need not be asked.
  if (coverage().fullRedraw || pass_.coverageChanged) return all;
  Rect area{};
  for (Track track = firstDrawn(movie_); track; track = nextDrawn(track)) {
    if ((*track)->coverage.drawsDirectly || !isVisual(track)) continue;
    // The preflight flag goes with this call, and the reply tells whether the track needs a draw
    // and whether its handler has an invalid region.
    const std::uint32_t did =
        pass_.taskIfDue(track, pass_.mediaFlags | mediaTaskPreflight | mediaTaskSyncDraw);
    if (isOver() || isGone(track)) return all;
    const Rect changed = changedPart(track, did);
    // A track that needs no draw still counts if it meets the area gathered so far. With an area
    // from 0 to 100 across, a track at 50 to 150 of the same height widens it to 150, while one at
    // 200 to 300 is passed over.
    if (!(did & mediaTaskNeedsDraw) && !meet(changed, area)) continue;
    // A part can be renewed only if the bounds are valid and a buffer holds the rest of the
    // picture.
    if (!(*track)->space.displayBoundsValid || !coverage().compositeGWorld) return all;
    UnionRect(&area, &changed, &area);
  }
  return area;
}

// Takes the handler's own invalid region if it reports one and can deliver it, else all that the
// track displays.
Rect Drawing::changedPart(Track track, std::uint32_t did) const {
  if (did & mediaTaskHasInvalidRegion) {
    const OwnedRgn region(NewRgn());
    if (region && MediaGetInvalidRegion(GetTrackMediaComponent_priv(track), region.get()) == noErr) {
      return boundsOf(region.get());
    }
  }
  return boundsOf((*track)->space.displayRgn);
}

void Drawing::eraseInPort() {
  SetGWorld((*movie_)->port, (*movie_)->gdevice);
  if (!(*movie_)->port) return;
  const SavedClip clip;
  if (clip) ClipRect(&area_);
  const OwnedRgn box = rectangle(area_);
  // The composite region is preferred. The box stands in when there is none, and may itself be
  // null if it could not be made.
  RgnHandle region = (*movie_)->space.compositeRgn ? (*movie_)->space.compositeRgn : box.get();
  if (!region) return;
  if (const auto uncover = coverage().uncover.get(); uncover.procedure) {
    const MovieProcedure call(movie_);
    if (call.mayRun()) uncover.procedure(movie_, region, uncover.refCon);
  } else {
    CoolErase_priv(movie_, (*movie_)->port, nullptr, region);
  }
}

void Drawing::eraseInBuffer() {
  locked_ = coverage().compositeGWorld;
  // The pixels stay locked while the tracks draw; run unlocks them when the buffer is still the
  // movie's.
  LockPixels(GetPortPixMap(locked_));
  SetGWorld(locked_, nullptr);
  const auto uncover = coverage().uncover.get();
  // A region is made only for a client's procedure. Without a procedure, or when the region cannot
  // be made, the area is erased by rectangle.
  const OwnedRgn region = uncover.procedure ? rectangle(area_) : nullptr;
  if (region) {
    const MovieProcedure call(movie_);
    if (call.mayRun()) uncover.procedure(movie_, region.get(), uncover.refCon);
  } else {
    CoolErase_priv(movie_, locked_, compEraseRect, &area_);
  }
}

void Drawing::tellNewCoverage() {
  if (!pass_.coverageChanged) return;
  for (Track track = firstDrawn(movie_); track; track = nextDrawn(track)) {
    if (isVisual(track)) {
      CallMediaMatrixChanged_priv((*track)->media, (*track)->space.matrixChangePending, true);
    }
  }
  // Cleared so that prepare does not tell the same tracks of the clip a second time.
  pass_.coverageChanged = false;
}

// Tells the media where it is and makes its world current. False when it is not its turn.
bool Drawing::prepare(Track track, DrawingWorld* world) const {
  Media media = (*track)->media;
  // While the pass is locked, only media with sound go on.
  if (pass_.isLocked() && !(*media)->hasSoundCharacteristic) return false;
  const bool matrixChanged = (*track)->space.matrixChangePending;
  if (matrixChanged || pass_.coverageChanged) {
    // Leaving before the call keeps the matrix change pending, so a later pass can still deliver
    // it.
    if (!goesAhead_) return false;
    CallMediaMatrixChanged_priv(media, matrixChanged, pass_.coverageChanged);
  }
  world->change((*track)->coverage.mediaGWorld, (*track)->coverage.mediaDevice);
  return true;
}

// A track that draws directly gets few extra flags. One that goes into the composite picture is
// asked to draw at once, and must draw if it could be missing from the renewed part.
std::uint32_t Drawing::flagsFor(Track track) const {
  std::uint32_t flags = pass_.mediaFlags;
  const TrackCoverage& ofTrack = (*track)->coverage;
  if (ofTrack.redrawPending) {
    if ((*movie_)->rate == 0) flags |= mediaTaskMustDraw;
    if ((*(*track)->media)->handlerDesc.subType == 'moov') flags |= mediaTaskSyncDraw;
  }
  Track parent = parentTrackOf(movie_);
  // The track around this movie adds its own demands. If its handler cannot answer, nothing is
  // added.
  if (parent && !isGone(parent)) {
    std::uint32_t added = 0;
    if (MediaRefConGetProperty(GetTrackMediaComponent_priv(parent), 0, flagsForMovieInside, &added) ==
        noErr) {
      flags |= added;
    }
    // Drawing directly counts only if every track around the movie does so as well; otherwise the
    // picture ends up in an outer composite.
    if (ofTrack.drawsDirectly && allDrawDirectly(parent)) return flags;
    if (!(*parent)->coverage.opaque) flags |= mediaTaskMustDraw;
  } else if (ofTrack.drawsDirectly) {
    return flags;
  }
  flags |= mediaTaskSyncDraw;
  // Once a composited track has drawn, those after it must draw again, or they would vanish
  // beneath it. Otherwise it depends on the area: with 0 to 100 across, a track at 50 to 150 of
  // the same height must draw. The area is empty when the movie does not composite, so then
  // lowerDrew_ alone decides.
  if (lowerDrew_ || meet(boundsOf((*track)->space.displayRgn), area_)) flags |= mediaTaskMustDraw;
  return flags;
}

void Drawing::draw(Track track, DrawingWorld* world) {
  // Prepares the track, serves its media and sorts the reply: drawn, still decoding its first
  // picture, or nothing shown although it had to draw. Only the last case erases.
  if (!leaveClosedPort(movie_, track)) return;  // the media before may have called the client
  if (isVisual(track) && !prepare(track, world)) return;
  const std::uint32_t flags = flagsFor(track), did = pass_.taskIfDue(track, flags);
  if (did & mediaTaskWantsIdleActions) pass_.wantsIdleActions = true;
  if (did & mediaTaskDrew) {
    drew_ = true;
    if (pass_.outFlags) *pass_.outFlags |= mediaTaskDrew;
  }
  // Serving the media may have disposed of the movie or the track, so neither is read before this
  // test.
  if (isOver() || isGone(track)) return;
  if (did & mediaTaskDrew) {
    if (!(*track)->coverage.drawsDirectly) lowerDrew_ = true;
  } else if (did & mediaTaskDecodesFirst) {
    if (!(*track)->coverage.drawsDirectly) lacksPicture_ = true;
  } else if (flags & mediaTaskMustDraw && !(did & mediaTaskErasedSelf)) {
    eraseUndrawn(track, world);
  }
  (*track)->coverage.redrawPending = false;
  // The transfer comes after the media has drawn, as there is nothing to bring over before.
  if (did & mediaTaskDrew && (*track)->coverage.transfer.isSet()) transfer(track, world);
}

// A track that shows nothing now must not leave its last picture. Worlds of a plain depth are erased by
// others.
void Drawing::eraseUndrawn(Track track, DrawingWorld* world) const {
  const TrackCoverage& ofTrack = (*track)->coverage;
  RgnHandle region = (*track)->space.displayRgn;
  if (ofTrack.keepsTracksBehind || !region || (*movie_)->tasking.screenLocked || !ofTrack.mediaGWorld) return;
  world->change(ofTrack.mediaGWorld, ofTrack.mediaDevice);
  const PixMapHandle pixels = GetPortPixMap(ofTrack.mediaGWorld);
  // A plain depth such as 32 leaves 0 after the shift and returns here. A four-character format
  // such as 'yuvs', 0x79757673, leaves 0x79 and goes on to be erased.
  if (!pixels || (*pixels)->pixelFormat.to<OSType>() >> 24 == 0) return;
  Movie outermost = movie_;
  // Climbs to the movie around all others. The limit ends the climb when a movie contains itself.
  for (int depth = 0; depth < deepestNesting; ++depth) {
    Track parent = parentTrackOf(outermost);
    if (!parent || isGone(parent)) break;
    outermost = (*parent)->movie;
  }
  Rect box;
  GetMovieBox_priv(outermost, &box);
  const SavedClip clip;
  if (!clip) return;
  // The track's region may reach beyond the outermost movie's box, and nothing outside that box
  // may be erased.
  ClipRect(&box);
  EraseInAnyFormat(region);
}

// Lets the client bring the picture from the track's own world to where the movie is.
void Drawing::transfer(Track track, DrawingWorld* world) const {
  const TrackCoverage& ofTrack = (*track)->coverage;
  // A track with its own world goes to the buffer if it is composited and there is one, else to
  // the movie's port. Without its own world the present one stays.
  if (ofTrack.trackGWorld && coverage().compositeGWorld && !ofTrack.drawsDirectly) {
    world->change(coverage().compositeGWorld, coverage().compositeDevice);
  } else if (ofTrack.trackGWorld) {
    world->change((*movie_)->port, (*movie_)->gdevice);
  }
  const auto client = ofTrack.transfer.get();
  const MovieProcedure call(movie_);
  if (client.procedure && call.mayRun()) client.procedure(track, client.refCon);
}

// The sequence, if there is one, shows the buffer; otherwise it is copied to the movie's port.
// Both ways are limited to the renewed area and the mask.
void Drawing::showBuffer() const {
  const PixMapHandle pixels = GetPortPixMap(locked_);
  const MovieSpace& space = (*movie_)->space;
  RgnHandle mask = space.compositeRgn ? space.compositeRgn : space.displayRgn;
  if (ICMSequence sequence = coverage().compositeSequence) {
    RgnHandle part = coverage().compositeSequenceRgn;
    RectRgn(part, &area_);
    // The sequence's region is reused in each pass, so it is first set to the area and then cut to
    // the mask.
    if (mask) SectRgn(part, mask, part);
    SetDSequenceMask(sequence, part);
    const Rect& bounds = (*pixels)->bounds;
    // The data size is row bytes times height: 2560 bytes a row and 480 rows make 1228800.
    DecompressSequenceFrameWhen(sequence, GetPixBaseAddr(pixels),
                                KMGetPixMapHandleRowBytes(pixels) * (bounds.bottom - bounds.top), 0, nullptr,
                                nullptr, nullptr);
    return;
  }
  CGrafPtr port = (*movie_)->port;
  if (!port) return;
  SetGWorld(port, (*movie_)->gdevice);
  // Sets black on white for the copy and gives the port its own colours back at the end.
  const DrawingWorld world(movie_);
  if (GetFinePixels(*pixels, nullptr) > 1) {
    // The same rectangle serves as source and destination, so the buffer has to share the port's
    // coordinates.
    CopyBits(*pixels, *GetPortPixMap(port), &area_, &area_, copyMode, mask);
  } else {
    CodecCopyBits(*pixels, *GetPortPixMap(port), &area_, &area_, ditherMode, mask);
  }
  if ((*movie_)->info.playHints & flushesPort && !IsPortOffscreen(port)) GVFlushPortBuffer(port, nullptr);
}

void Drawing::tellOfDrawing() const {
  const auto client = (*movie_)->tasking.drawingComplete.get();
  // A pass in which no track drew is reported only to a client that asked for every pass.
  if (!client.procedure || !(drew_ || client.flags & callDrawingCompleteAlways)) return;
  if (const MovieProcedure call(movie_); call.mayRun()) client.procedure(movie_, client.refCon);
}

void Drawing::run() {
  chooseTarget();
  if (isOver()) return;
  {
    // The block ends before the buffer is shown, unlocked or changed, so that the world last drawn
    // in has its colours back by then.
    DrawingWorld world(movie_);
    tellNewCoverage();
    for (Track track = firstDrawn(movie_); track && !isOver(); track = nextDrawn(track)) draw(track, &world);
  }
  if (isOver()) return;
  if (drew_) noteDrawnPort(movie_);
  // A client that took the buffer away meanwhile took its pixels with it.
  if (locked_ && locked_ == coverage().compositeGWorld && !IsPortClosed(locked_)) {
    // Skipped while a composited track waits for its first picture; fullRedraw is then set below,
    // so the next pass composes everything.
    if (lowerDrew_ && !lacksPicture_ && !pass_.isLocked()) showBuffer();
    UnlockPixels(GetPortPixMap(locked_));
  }
  tellOfDrawing();
  if (isOver()) return;
  // Stands after the unlocking, since the buffer may be replaced here.
  changeBufferIfPending(movie_);
  movieVisualContextPostRender(movie_, drew_);
  if (isOver()) return;
  (*movie_)->coverage.fullRedraw = lacksPicture_;
  if (!pass_.wantsIdleActions) return;
  // The drawing may have left another world current, so the movie's own is set before the handlers
  // act.
  SetGWorld((*movie_)->port, (*movie_)->gdevice);
  for (Track track = firstDrawn(movie_); track; track = nextDrawn(track)) {
    MediaDoIdleActions(GetTrackMediaComponent_priv(track));
  }
}

}  // namespace

// Climbs through the tracks around a movie. A null track gives true, as nothing outside stands in
// the way, and so does reaching the depth limit.
bool allDrawDirectly(Track parent) {
  for (int depth = 0; parent && !isGone(parent) && depth < deepestNesting; ++depth) {
    if (!(*parent)->coverage.drawsDirectly) return false;
    parent = parentTrackOf((*parent)->movie);
  }
  return true;
}

void drawMovie(MoviePass& pass) { Drawing(pass).run(); }
