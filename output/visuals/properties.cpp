// The properties of class 'visu' that say how a movie's pictures are shown.
#include <cstring>
#include <type_traits>
#include <utility>

#include "dataobjects/property_table.h"
#include "host/errors.h"
#include "kinemo/calls/visual_context.h"
#include "movie/movie_pictures.h"
#include "movie/movie_properties.h"
#include "movie/track_properties.h"
#include "movie/valid.h"
#include "output/visual_context.h"
#include "output/visuals/state.h"

namespace {

using Row = PropertyRow<Movie>;
using Read = ReadOf<Movie>;
using Write = WriteOf<Movie>;

// --- Values that are kept in a part of the movie's state

template <auto part, auto field>
using Stored = std::remove_cvref_t<decltype(std::declval<MovieVisualState>().*part.*field)>;

// The template arguments are pointers to members: part chooses a struct within the state and field
// a value within that. A movie without a visual state answers as if it didn't know the property.
template <auto part, auto field>
OSErr get(const Read& read) {
  const MovieVisualState* const state = visualsOf(read.owner);
  return state ? read.answer(state->*part.*field) : OSErr{noSuchProperty};
}

// Compares the bytes of the stored value with those of the new one. It has to be asked before
// store, after which both are the same, and the movie must have a visual state.
template <auto part, auto field>
bool isNew(const Write& write) {
  const auto value = write.as<Stored<part, field>>();
  return std::memcmp(&(visualsOf(write.owner)->*part.*field), &value, sizeof value) != 0;
}
template <auto part, auto field>
void store(const Write& write) {
  visualsOf(write.owner)->*part.*field = write.as<Stored<part, field>>();
}

// No unit counts as success, since the value is already in the movie's state by then.
OSErr pass(const Write& write, ComponentInstance unit) {
  return unit ? static_cast<OSErr>(
                    KMSetComponentProperty(unit, 'visu', write.property, write.size, write.value))
              : OSErr{noErr};
}
// The compositor's answer is dropped. If the binding has no compositor yet, nothing is lost:
// openCompositor gives a new one the same properties from the state. The layout counts as new in
// either case.
void passToCompositor(const Write& write) {
  MovieVisualState* const state = visualsOf(write.owner);
  if (!state->binding) return;
  pass(write, state->binding->compositor);
  state->hasNewLayout = true;
}

// The value is stored before the unit sees it, so it stays in the state even when the unit refuses
// it and the caller gets the unit's error.
template <auto part, auto field>
OSErr setAdjustment(const Write& write) {
  const MovieVisualState* const state = visualsOf(write.owner);
  if (!state) return noSuchProperty;
  store<part, field>(write);
  return state->binding ? pass(write, state->binding->adjustment) : OSErr{noErr};
}

// The port needs the colour if no binding is active, or if the movie draws into the world of the
// queue. With a compositor and no queue the colour gets there through passToCompositor instead,
// and the port is left alone.
void showBackground(Movie movie) {
  MovieBackground& background = visualsOf(movie)->background;
  background.isChosen = true;
  const MovieVisualBinding* const binding = activeBinding(movie);
  if ((!binding || binding->portQueue) && (*movie)->port) setPortBackground(movie, background.color);
  // In a world of its own nobody else has the movie drawn again.
  if (binding && binding->portQueue) UpdateMovie_priv(movie);
}
// All three background properties are stored and passed on, but only 'bclr' touches the port and
// marks the colour as chosen. changePort gives a new port the colour only after that.
template <auto part, auto field>
OSErr setBackground(const Write& write) {
  MovieVisualState* const state = visualsOf(write.owner);
  if (!state) return noSuchProperty;
  store<part, field>(write);
  state->background.needsDrawing = true;
  if (write.property == 'bclr') showBackground(write.owner);
  passToCompositor(write);
  return noErr;
}

// The order of the tests matters. Where Pictora is missing, usesPictora starts as false, so
// writing false again succeeds as no change, while writing true is answered with noSuchProperty
// and not stored.
template <auto part, auto field>
OSErr setUsesPictora(const Write& write) {
  const MovieVisualState* const state = visualsOf(write.owner);
  if (!state) return noSuchProperty;
  if (!isNew<part, field>(write)) return noErr;
  if (!state->compositing.hasPictora) return noSuchProperty;
  store<part, field>(write);
  if (state->binding) pass(write, state->binding->adjustment);
  passToCompositor(write);
  return noErr;
}

// The listeners hear of it before the movie's compositor is chosen anew.
template <auto part, auto field>
OSErr setForcedCompositor(const Write& write) {
  const Movie movie = write.owner;
  if (!visualsOf(movie)) return noSuchProperty;
  // Must be found out before store, which makes the old and the new value equal.
  const bool isOther = isNew<part, field>(write);
  store<part, field>(write);
  notifyMovieListeners(movie, 'visu', write.property);
  // Listeners are told even if the value is the same, and one of them may have disposed of the
  // movie. So nothing of it may be touched before this test.
  if (!isOther || !isMovie(movie)) return noErr;
  if (visualsOf(movie)->binding) return movieVisualContextRecalc(movie);
  // Whoever has given the movie a port instead wants to know when it can have its context back.
  movieVisualContextHardwareCompositingCheck(movie);
  tellReasons(movie);
  return noErr;
}

// --- Values that are found out

OSErr getCompositor(const Read& read) {
  // A suspended binding still counts here, since the binding itself is asked for and not
  // activeBinding. A binding whose compositor isn't open yet answers 2, just like one that draws
  // into the port.
  enum : std::uint32_t { compositorOfImages = 1, compositorInPort = 2, noCompositor = 3 };
  const MovieVisualState* const state = visualsOf(read.owner);
  if (!state || !state->binding) return read.answer(noCompositor);
  return read.answer(state->binding->compositor ? compositorOfImages : compositorInPort);
}
OSErr getReasons(const Read& read) {
  const MovieVisualState* const state = visualsOf(read.owner);
  if (!state) return noSuchProperty;
  // Called for its effect and not for its result: it brings the reasons up to date before they are
  // read below.
  movieVisualContextHardwareCompositingCheck(read.owner);
  return read.answer(state->compositing.reasonMask);
}
OSErr getIsBoxOpaque(const Read& read) {
  return visualsOf(read.owner) ? read.answer(isBoxOpaque(read.owner)) : OSErr{noSuchProperty};
}

// --- The table

constexpr std::uint32_t isRead = readOnly | propertyNotifies, isWritten = readWrite | propertyNotifies;

// Gives a row its getter and its setter from one naming of the field, so that the two can't come
// to differ. With adjustments, hue and setAdjustment it yields get and setAdjustment, both for the
// hue in the adjustments.
#define STORED(part, field, call) get<&MovieVisualState::part, field>, call<&MovieVisualState::part, field>
// clang-format off
constexpr Row rows[] = {
    {'visu', 'vbrt', {'sing', 4, isWritten}, STORED(adjustments, &ColorAdjustments::brightness, setAdjustment)},
    {'visu', 'vcon', {'sing', 4, isWritten}, STORED(adjustments, &ColorAdjustments::contrast, setAdjustment)},
    {'visu', 'vsat', {'sing', 4, isWritten}, STORED(adjustments, &ColorAdjustments::saturation, setAdjustment)},
    {'visu', 'vhue', {'sing', 4, isWritten}, STORED(adjustments, &ColorAdjustments::hue, setAdjustment)},
    {'visu', 'bclr', {'argb', 8, isWritten}, STORED(background, &MovieBackground::color, setBackground)},
    {'visu', 'mbxc', {'argb', 8, isWritten}, STORED(background, &MovieBackground::boxColor, setBackground)},
    {'visu', 'mbxd', {'bool', 1, isWritten}, STORED(background, &MovieBackground::drawsBox, setBackground)},
    {'visu', 'vuci', {'bool', 1, isWritten}, STORED(compositing, &CompositorChoice::usesPictora, setUsesPictora)},
    {'visu', 'cmpf', {'ui32', 4, isWritten}, STORED(compositing, &CompositorChoice::forcedCompositor, setForcedCompositor), true},
    {'visu', 'cmpm', {'ui32', 4, isRead}, getCompositor, nullptr},
    {'visu', 'yuck', {'ui32', 4, isRead}, getReasons, nullptr},
    {'visu', 'mbxo', {'bool', 1, isRead}, getIsBoxOpaque, nullptr},
};
// clang-format on
#undef STORED

const Row* find(OSType propertyClass, OSType property) {
  return findProperty<Movie>({rows}, propertyClass, property);
}

// A change of what covers the box is told as well.
void tell(Movie movie, OSType propertyClass, OSType property) {
  // Setting the property may already have run code of clients, so the movie has to be tested
  // before the first listener is called, and again after it.
  if (!isMovie(movie)) return;
  notifyMovieListeners(movie, propertyClass, property);
  const bool isOfBackground = property == 'bclr' || property == 'mbxc' || property == 'mbxd';
  if (!isOfBackground || !isMovie(movie)) return;
  const bool isOpaque = isBoxOpaque(movie);
  // The new answer is stored before the listeners hear of it. If one of them sets a background
  // property in turn, that nested call compares with the current value and doesn't tell the same
  // change twice.
  if (std::exchange(visualsOf(movie)->background.wasOpaque, isOpaque) != isOpaque) {
    notifyMovieListeners(movie, 'visu', 'mbxo');
  }
}

}  // namespace

// The movie is tested before the table is searched, so an invalid movie gives invalidMovie even
// for a property that isn't there.
OSErr movieVisualContextGetPropertyInfo(Movie movie, OSType propertyClass, OSType property, OSType* type,
                                        std::uint32_t* size, std::uint32_t* flags) {
  if (!isValid(movie)) return invalidMovie;
  return getPropertyInfo(find(propertyClass, property), movie, property, type, size, flags);
}

OSErr movieVisualContextGetProperty(Movie movie, OSType propertyClass, OSType property, std::uint32_t size,
                                    void* value, std::uint32_t* sizeUsed) {
  if (!isValid(movie)) return invalidMovie;
  return getProperty(find(propertyClass, property), {movie, propertyClass, property, size, value, sizeUsed});
}

// The notifier handed over is tell and not notifyMovieListeners, because a change of 'bclr',
// 'mbxc' or 'mbxd' can change 'mbxo' as well.
OSErr movieVisualContextSetProperty(Movie movie, OSType propertyClass, OSType property, std::uint32_t size,
                                    const void* value) {
  if (!isValid(movie)) return invalidMovie;
  return setProperty(find(propertyClass, property), {movie, propertyClass, property, size, value}, tell,
                     {.accessComesFirst = true});
}

// --- Tracks

namespace {

// The answer is 0 if the movie has no visual state or the state has no entry for the track, 1 if
// the entry has a queue, and 2 if it has none.
OSErr getWayOfDrawing(const ReadOf<Track>& read) {
  enum : std::uint32_t { drawsWithMovie, drawsIntoQueue, givesImages };
  const Track track = read.owner;
  const MovieVisualState* const state = visualsOf((*track)->movie);
  const TrackVisuals* const visuals = state ? state->visualsOf(track) : nullptr;
  if (state) activeStateOf(track);
  return read.answer(!visuals ? drawsWithMovie : visuals->queue ? drawsIntoQueue : givesImages);
}

// The one row has no setter. A property that can be written needs one here, and its listeners are
// then told through notifyTrackListeners.
constexpr PropertyRow<Track> rowsOfTracks[] = {
    {'visu', 'trmd', {'ui32', 4, isRead}, getWayOfDrawing, nullptr}};

const PropertyRow<Track>* findOfTrack(OSType propertyClass, OSType property) {
  return findProperty<Track>({rowsOfTracks}, propertyClass, property);
}

}  // namespace

OSErr trackVisualContextGetPropertyInfo(Track track, OSType propertyClass, OSType property, OSType* type,
                                        std::uint32_t* size, std::uint32_t* flags) {
  if (!isValid(track)) return invalidTrack;
  return getPropertyInfo(findOfTrack(propertyClass, property), track, property, type, size, flags);
}

// Same path as for movies, but with the track's own table and invalidTrack as the answer for a bad
// track.
OSErr trackVisualContextGetProperty(Track track, OSType propertyClass, OSType property, std::uint32_t size,
                                    void* value, std::uint32_t* sizeUsed) {
  if (!isValid(track)) return invalidTrack;
  return getProperty(findOfTrack(propertyClass, property),
                     {track, propertyClass, property, size, value, sizeUsed});
}

OSErr trackVisualContextSetProperty(Track track, OSType propertyClass, OSType property, std::uint32_t size,
                                    const void* value) {
  if (!isValid(track)) return invalidTrack;
  return setProperty(findOfTrack(propertyClass, property), {track, propertyClass, property, size, value},
                     notifyTrackListeners);
}
