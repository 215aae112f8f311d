// What is seen in a movie's box where there are no tracks.
#include <utility>

#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "imagecodec/pixel_transfer.h"
#include "kinemo/calls/visual_context.h"
#include "movie/handles.h"
#include "movie/movie_properties.h"
#include "output/drawn_port.h"
#include "output/visuals/state.h"

namespace {

// Erases the part of a movie's box that its tracks leave uncovered, and tells listeners when the
// box turns opaque or stops being so. Changes only set background.needsDrawing;
// redrawBoxBackground clears it and picks the way: a mask for the compositor, or erasing in the
// box colour or the movie's background colour. What the tracks cover is read from the copy in
// background.displayBounds, which has to be brought up to date before the redraw.
constexpr std::uint16_t opaque = 0xFFFF;

// The part of the box without tracks; NULL when memory is short.
OwnedRgn emptyPart(Movie movie) {
  OwnedRgn part(NewRgn());
  if (!part) return nullptr;
  RectRgn(part.get(), &(*movie)->space.movieBox);
  // For a box 100 wide whose tracks cover the left 60, the right 40 remain, and of these only what
  // the clip lets through.
  if (RgnHandle shown = visualsOf(movie)->background.displayBounds.get())
    DiffRgn(part.get(), shown, part.get());
  if (RgnHandle limit = (*movie)->space.displayClipRgn) SectRgn(part.get(), limit, part.get());
  return part;
}

void eraseEmptyPart(Movie movie, const ARGBColor& background) {
  const OwnedRgn part = emptyPart(movie);
  if (!part || EmptyRgn(part.get()) || !(*movie)->port) return;
  const SavedWorld saved;
  SetGWorld((*movie)->port, (*movie)->gdevice);
  // Saved after the switch, so that these are the colours of the movie's port. Destruction runs in
  // reverse and puts them back before the world changes again.
  const SavedColors colors;
  const RGBColor color = background.rgb();
  RGBBackColor(&color);
  EraseInAnyFormat(part.get());
}

}  // namespace

// Without recorded bounds, or without memory for the region, the box counts as filled, so nothing
// is erased in the box colour.
bool fillsBox(Movie movie) {
  RgnHandle shown = visualsOf(movie)->background.displayBounds.get();
  if (!shown) return true;
  const OwnedRgn box(NewRgn());
  if (!box) return true;
  RectRgn(box.get(), &(*movie)->space.movieBox);
  return EqualRgn(box.get(), shown);
}

bool isBoxOpaque(Movie movie) {
  const MovieVisualState& state = *visualsOf(movie);
  if (state.background.color.alpha != opaque) return false;
  return (state.background.drawsBox && state.background.boxColor.alpha == opaque) || fillsBox(movie);
}

void setPortBackground(Movie movie, const ARGBColor& color) {
  const RGBColor back = color.rgb();
  const SavedWorld saved;
  SetGWorld((*movie)->port, (*movie)->gdevice);
  RGBBackColor(&back);
  (*movie)->coverage.eraseBackColor = back;
}

void redrawBoxBackground(Movie movie) {
  MovieVisualState* const state = visualsOf(movie);
  // The flag is cleared before drawing, so a request that comes in meanwhile is kept for the next
  // redraw.
  if (!state || !std::exchange(state->background.needsDrawing, false)) return;
  const MovieVisualBinding* const binding = activeBinding(movie);
  if (binding && binding->compositor) {
    const Owned<VIPixelBufferRef> mask = movieMask(movie);
    setUnitProperty(binding->compositor, 'vcom', 'mclp', mask.get());
    state->hasNewLayout = true;
  } else if (state->background.drawsBox && !fillsBox(movie)) {
    eraseEmptyPart(movie, state->background.boxColor);
  } else if (binding && binding->portQueue && !(*movie)->coverage.uncover.isSet()) {
    // In a world of its own nobody else erases what the movie has left there while it was not active.
    eraseEmptyPart(movie, state->background.color);
  }
  const bool isOpaque = isBoxOpaque(movie);
  // Without listeners wasOpaque keeps its old value, so a redraw after one has been added can
  // still report the change.
  if (isOpaque == state->background.wasOpaque || !(*movie)->listeners) return;
  state->background.wasOpaque = isOpaque;
  notifyMovieListeners(movie, 'visu', 'mbxo');
}

void redrawBoxWithMovie(Movie movie) {
  MovieVisualState* const state = visualsOf(movie);
  if (state && state->background.drawsBox) state->background.needsDrawing = true;
}

void movieVisualContextDisplayBoundsRgnChanged(Movie movie) {
  MovieVisualState* const state = visualsOf(movie);
  RgnHandle bounds = (*movie)->space.displayBoundsRgn;
  // Equal regions cause no redraw. Otherwise a clone is kept, because the movie's own region can
  // change later.
  if (!state || AreRegionsEqual_priv(state->background.displayBounds.get(), bounds)) return;
  state->background.displayBounds.reset(CloneRgn_priv(bounds));
  state->background.needsDrawing = true;
}
