// The properties of class 'visu' that say how a movie's pictures are shown.
#include <cstring>
#include <utility>

#include "host/errors.h"
#include "kinemo/calls/visual_context.h"
#include "kinemo/errors.h"
#include "kinemo/properties.h"
#include "movie/movie_pictures.h"
#include "movie/movie_properties.h"
#include "movie/valid.h"
#include "output/visual_context.h"
#include "output/visuals/state.h"

namespace {

constexpr std::uint32_t isRead = propertyIsReadable | propertyNotifies,
                        isWritten = isRead | propertyIsWritable;

struct Row {
  OSType property, type;
  std::uint32_t size, flags;
};
constexpr Row rows[] = {
    {'vbrt', 'sing', 4, isWritten}, {'vcon', 'sing', 4, isWritten}, {'vsat', 'sing', 4, isWritten},
    {'vhue', 'sing', 4, isWritten}, {'bclr', 'argb', 8, isWritten}, {'mbxc', 'argb', 8, isWritten},
    {'mbxd', 'bool', 1, isWritten}, {'vuci', 'bool', 1, isWritten}, {'cmpf', 'ui32', 4, isWritten},
    {'cmpm', 'ui32', 4, isRead},    {'yuck', 'ui32', 4, isRead},    {'mbxo', 'bool', 1, isRead}};

const Row* find(OSType propertyClass, OSType property) {
  if (propertyClass != 'visu') return nullptr;
  for (const Row& row : rows) {
    if (row.property == property) return &row;
  }
  return nullptr;
}

// Where a value that is only stored lies.
void* placeOf(MovieVisualState* state, OSType property) {
  switch (property) {
    case 'vbrt':
      return &state->adjustments.brightness;
    case 'vcon':
      return &state->adjustments.contrast;
    case 'vsat':
      return &state->adjustments.saturation;
    case 'vhue':
      return &state->adjustments.hue;
    case 'bclr':
      return &state->background.color;
    case 'mbxc':
      return &state->background.boxColor;
    case 'mbxd':
      return &state->background.drawsBox;
    case 'vuci':
      return &state->compositing.usesPictora;
    case 'cmpf':
      return &state->compositing.forcedCompositor;
    default:
      return nullptr;
  }
}

enum Compositor : std::uint32_t { compositorOfImages = 1, compositorInPort = 2, noCompositor = 3 };

std::uint32_t compositorOf(Movie movie) {
  const MovieVisualState* const state = visualsOf(movie);
  if (!state || !state->binding) return noCompositor;
  return state->binding->compositor ? compositorOfImages : compositorInPort;
}

OSErr setOn(ComponentInstance unit, OSType property, const void* value, std::uint32_t size) {
  return unit ? static_cast<OSErr>(KMSetComponentProperty(unit, 'visu', property, size, value))
              : OSErr{noErr};
}

OSErr pass(MovieVisualState* state, const Row& row, const void* value) {
  if (!state->binding) return noErr;
  const MovieVisualBinding& binding = *state->binding;
  switch (row.property) {
    case 'vbrt':
    case 'vcon':
    case 'vsat':
    case 'vhue':
      return setOn(binding.adjustment, row.property, value, row.size);
    case 'vuci':
      setOn(binding.adjustment, row.property, value, row.size);
      [[fallthrough]];
    case 'bclr':
    case 'mbxc':
    case 'mbxd':
      setOn(binding.compositor, row.property, value, row.size);
      state->hasNewLayout = true;
      return noErr;
    default:
      return noErr;
  }
}

bool isOfBackground(OSType property) {
  return property == 'bclr' || property == 'mbxc' || property == 'mbxd';
}

OSErr change(Movie movie, const Row& row, const void* value) {
  MovieVisualState* const state = visualsOf(movie);
  std::memcpy(placeOf(state, row.property), value, row.size);
  if (isOfBackground(row.property)) state->background.needsDrawing = true;
  if (row.property == 'bclr') {
    state->background.isChosen = true;
    const MovieVisualBinding* const binding = activeBinding(movie);
    if ((!binding || binding->portQueue) && (*movie)->port) setPortBackground(movie, state->background.color);
    // In a world of its own nobody else has the movie drawn again.
    if (binding && binding->portQueue) UpdateMovie_priv(movie);
  }
  return pass(state, row, value);
}

// A change of what covers the box is told as well.
OSErr tell(Movie movie, OSType property) {
  notifyMovieListeners(movie, 'visu', property);
  if (!isMovie(movie) || !isOfBackground(property)) return noErr;
  const bool isOpaque = isBoxOpaque(movie);
  if (std::exchange(visualsOf(movie)->background.wasOpaque, isOpaque) != isOpaque) {
    notifyMovieListeners(movie, 'visu', 'mbxo');
  }
  return noErr;
}

}  // namespace

OSErr movieVisualContextGetPropertyInfo(Movie movie, OSType propertyClass, OSType property, OSType* type,
                                        std::uint32_t* size, std::uint32_t* flags) {
  if (!isValid(movie)) return invalidMovie;
  const Row* const row = find(propertyClass, property);
  if (!row) return noSuchProperty;
  if (type) *type = row->type;
  if (size) *size = row->size;
  if (flags) *flags = row->flags;
  return noErr;
}

OSErr movieVisualContextGetProperty(Movie movie, OSType propertyClass, OSType property, std::uint32_t size,
                                    void* value, std::uint32_t* sizeUsed) {
  if (!isValid(movie)) return invalidMovie;
  const Row* const row = find(propertyClass, property);
  if (!row) return noSuchProperty;
  if (size < row->size) return bufferTooSmall;
  MovieVisualState* const state = visualsOf(movie);
  if (!state && property != 'cmpm') return noSuchProperty;
  std::uint32_t number = 0;
  bool answer = false;
  const void* from = state ? placeOf(state, property) : nullptr;
  if (property == 'cmpm') {
    number = compositorOf(movie);
    from = &number;
  } else if (property == 'yuck') {
    movieVisualContextHardwareCompositingCheck(movie);
    from = &state->compositing.reasonMask;
  } else if (property == 'mbxo') {
    answer = isBoxOpaque(movie);
    from = &answer;
  }
  std::memcpy(value, from, row->size);
  if (sizeUsed) *sizeUsed = row->size;
  return noErr;
}

OSErr movieVisualContextSetProperty(Movie movie, OSType propertyClass, OSType property, std::uint32_t size,
                                    const void* value) {
  if (!isValid(movie)) return invalidMovie;
  const Row* const row = find(propertyClass, property);
  if (!row) return noSuchProperty;
  if (!(row->flags & propertyIsWritable)) return propertyIsReadOnly;
  if (size != row->size) return bufferTooSmall;
  MovieVisualState* const state = visualsOf(movie);
  if (!state) return noSuchProperty;
  const bool isNew = std::memcmp(placeOf(state, property), value, size) != 0;
  if (property == 'vuci' && isNew && !state->compositing.hasPictora) return noSuchProperty;
  const bool isCompared = property == 'vuci' || property == 'cmpf';
  if (isNew || !isCompared) {
    if (const OSErr error = change(movie, *row, value)) return error;
    if (!isMovie(movie)) return noErr;
  }
  if (const OSErr error = tell(movie, property)) return error;
  return property == 'cmpf' && isNew && isMovie(movie) ? movieVisualContextRecalc(movie) : OSErr{noErr};
}

// --- Tracks

namespace {
constexpr std::uint32_t trackPropertySize = 4;
bool isTransferMode(OSType propertyClass, OSType property) {
  return propertyClass == 'visu' && property == 'trmd';
}
}  // namespace

OSErr trackVisualContextGetPropertyInfo(Track track, OSType propertyClass, OSType property, OSType* type,
                                        std::uint32_t* size, std::uint32_t* flags) {
  if (!isValid(track)) return invalidTrack;
  if (!isTransferMode(propertyClass, property)) return noSuchProperty;
  if (type) *type = 'ui32';
  if (size) *size = trackPropertySize;
  if (flags) *flags = isRead;
  return noErr;
}

OSErr trackVisualContextGetProperty(Track track, OSType propertyClass, OSType property, std::uint32_t size,
                                    void* value, std::uint32_t* sizeUsed) {
  if (!isValid(track)) return invalidTrack;
  if (!isTransferMode(propertyClass, property)) return noSuchProperty;
  if (size < trackPropertySize) return bufferTooSmall;
  enum : std::uint32_t { drawsWithMovie, drawsIntoQueue, givesImages };
  const MovieVisualState* const state = visualsOf((*track)->movie);
  const TrackVisuals* const visuals = state ? state->visualsOf(track) : nullptr;
  if (state) activeStateOf(track);
  const std::uint32_t way = !visuals ? drawsWithMovie : visuals->queue ? drawsIntoQueue : givesImages;
  std::memcpy(value, &way, sizeof way);
  if (sizeUsed) *sizeUsed = trackPropertySize;
  return noErr;
}

OSErr trackVisualContextSetProperty(Track track, OSType propertyClass, OSType property, std::uint32_t size,
                                    const void*) {
  if (!isValid(track)) return invalidTrack;
  if (!isTransferMode(propertyClass, property)) return noSuchProperty;
  return size == trackPropertySize ? propertyIsReadOnly : bufferTooSmall;
}
