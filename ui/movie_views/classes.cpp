// The classes of movie views, and the calls of programs.
#include <algorithm>
#include <array>
#include <atomic>
#include <iterator>

#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/controller_actions.h"
#include "kinemo/errors.h"
#include "ui/movie_views/movie.h"
#include "ui/movie_views/settings.h"

namespace {

// These stand behind the own events of each of the three classes.
constexpr std::uint32_t accessibilityKinds[] = {1, 2, 21, 25, 22, 23, 24, 41, 44, 42};

// The classes answer about the same events; each has its own before those of accessibility.
template <std::size_t count>
constexpr auto withAccessibility(const EventType (&types)[count]) {
  // The size is known when compiling: nine own events and these ten make 19, and the first of
  // accessibility is at index 9. A new kind needs no change here.
  std::array<EventType, count + std::size(accessibilityKinds)> all{};
  std::ranges::copy(types, all.begin());
  for (std::size_t i = 0; i < std::size(accessibilityKinds); ++i)
    all[count + i] = {accessibilityEvents, accessibilityKinds[i]};
  return all;
}

constexpr auto movieViewEvents = withAccessibility(
    {objectConstruct, objectInitialize, objectDestruct, controlDraw, controlBoundsChanged,
     controlVisibilityChanged, controlWindowChanged, controlActivate, controlDeactivate,
     controlEnabledChanged, controlPartRegion, controlGetFocusPart, controlSetFocusPart, controlGetData,
     controlSetData, controlOptimalBounds, textInput, updateCommandStatus, processCommand});
constexpr auto contentViewEvents = withAccessibility(
    {objectConstruct, objectInitialize, objectDestruct, controlHitTest, controlDraw, controlVisibilityChanged,
     controlBoundsChanged, controlPlaceChanged, controlPixelsMoving, controlPixelsMoved, controlWindowChanged,
     controlPartRegion, controlGetFocusPart, controlTrack, windowBoundsChanged});
constexpr auto controllerViewEvents =
    withAccessibility({objectConstruct, objectInitialize, objectDestruct, controlHitTest, controlDraw,
                       controlBoundsChanged, controlPartRegion, controlGetFocusPart, controlTrack});

// Registrations not yet taken back. A failed one does not count.
std::atomic<std::int32_t> registrations;
// NULL: not registered. A class stays while there are views of it.
UXObjectClassRef movieView, contentView, controllerView;

OSErr registerClass(const char* name, EventHandlerProcedure handler, std::span<const EventType> types,
                    UXObjectClassRef* made) {
  // The class may still be there from an earlier registration, when views kept it from being
  // removed. Then it is used again.
  if (*made) return noErr;
  const Owned<MRStringRef> className(MRStringCreateWithCString(nullptr, name, 0));
  return UXObjectRegisterClass(className, MRLiteral("velmar.uxview"), 0, handler, types, nullptr, made);
}
void unregisterClass(UXObjectClassRef* made) {
  // The reference is cleared only if the class is really gone; otherwise `registerClass` would try
  // to register it a second time.
  if (*made && UXObjectUnregisterClass(*made) == noErr) *made = nullptr;
}
void unregisterClasses() {
  for (UXObjectClassRef* each : {&movieView, &contentView, &controllerView}) unregisterClass(each);
}

// Each attribute is a value of one byte that the view keeps under its tag. Creating, reading and
// changing attributes all go through this table, so a new row is enough for the three of them.
constexpr struct {
  std::uint32_t attribute;
  OSType tag;
} attributeTags[] = {{movieViewShowsController, 'vis '},
                     {movieViewIsServed, 'idle'},
                     {movieViewTakesKeys, 'keys'},
                     {movieViewIsEditable, 'edit'},
                     {movieViewTakesEditCommands, 'edhi'}};

// Without a view, or when the call fails, the answer is zeros. A value that was partly written is
// cleared too.
template <typename Value>
Value read(UXViewRef view, OSType tag) {
  Value value{};
  if (view && GetControlData(view, 0, tag, sizeof value, &value, nullptr) != noErr) value = {};
  return value;
}
// What is so already is no failure.
template <typename Value>
OSErr write(UXViewRef view, OSType tag, Value value) {
  // Spares the view a change that is none. A value that cannot be read counts as 0 here, so
  // writing 0 over it ends at once with noErr.
  if (read<Value>(view, tag) == value) return noErr;
  return SetControlData(view, 0, tag, sizeof value, &value);
}

}  // namespace

OSErr UXMovieViewRegister() {
  // The count before the increase decides: only the call that finds 0 registers the classes.
  if (registrations++ > 0) return noErr;
  OSErr error = registerClass(movieViewClass, UXMovieViewHandler, movieViewEvents, &movieView);
  if (error == noErr)
    error = registerClass(movieContentViewClass, UXMovieContentViewHandler, contentViewEvents, &contentView);
  if (error == noErr) {
    error = registerClass(movieControllerViewClass, UXMovieControllerViewHandler, controllerViewEvents,
                          &controllerView);
  }
  // Takes away the classes that were made before the failure and gives back the count, so that the
  // next call starts from the beginning.
  if (error != noErr) {
    unregisterClasses();
    --registrations;
  }
  return error;
}

OSErr UXMovieViewUnregister() {
  // Of two registrations the first call leaves one and ends here, and the second goes on to remove
  // the classes. A call too many brings the count to -1, which is put back to 0 before the error
  // is returned.
  if (registrations-- > 1) return noErr;
  if (registrations < 0) {
    ++registrations;
    return -2209;
  }
  stopServingAll();
  unregisterClasses();
  return noErr;
}

// The caller gets a view that it has to release. After a failure the view is released here and
// `out` stays NULL.
OSErr UXMovieViewCreate(Movie movie, std::uint32_t attributes, UXViewRef* out) {
  if (!out) return paramErr;
  *out = nullptr;
  UXViewRef view = nullptr;
  OSErr error = UXObjectCreate(MRLiteral("velmar.kinemo.UXMovieView"), nullptr, &view);
  if (error != noErr) return error;
  if (movie) error = UXMovieViewSetMovie(view, movie);
  for (const auto& each : attributeTags) {
    // Attributes that were not asked for are written as 0, so the result does not depend on what a
    // new view starts with. After the first error the rest are skipped.
    if (error == noErr) error = write<std::uint8_t>(view, each.tag, (attributes & each.attribute) != 0);
  }
  if (error == noErr) {
    *out = view;
  } else {
    UXViewRelease(view);
  }
  return error;
}

// NULL can mean that there is no view, no movie or no answer.
Movie UXMovieViewGetMovie(UXViewRef view) { return read<Movie>(view, 'moov'); }
ComponentInstance UXMovieViewGetMovieController(UXViewRef view) {
  return read<ComponentInstance>(view, 'mc  ');
}
UXSize UXMovieViewGetControllerBarSize(UXViewRef view) { return read<UXSize>(view, 'cbsz'); }

OSErr UXMovieViewSetMovie(UXViewRef view, Movie movie) {
  if (!view) return paramErr;
  // The same movie is not set again. NULL is always passed on, because the view's answer NULL may
  // also come from a failed reading.
  if (movie && movie == UXMovieViewGetMovie(view)) return noErr;
  return SetControlData(view, 0, 'moov', sizeof movie, &movie);
}

std::uint32_t UXMovieViewGetAttributes(UXViewRef view) {
  std::uint32_t attributes = 0;
  for (const auto& each : attributeTags) {
    if (read<std::uint8_t>(view, each.tag)) attributes |= each.attribute;
  }
  return attributes;
}

// Attributes in neither set stay as they are, and one in both is set. A failure ends the loop, and
// the changes before it remain.
OSErr UXMovieViewChangeAttributes(UXViewRef view, std::uint32_t set, std::uint32_t clear) {
  if (!view) return paramErr;
  for (const auto& each : attributeTags) {
    // With `set` 1 and `clear` 3, bit 1 is switched on, bit 2 off, and the others are passed over.
    if (!((set | clear) & each.attribute)) continue;
    if (const OSErr error = write<std::uint8_t>(view, each.tag, (set & each.attribute) != 0)) return error;
  }
  return noErr;
}

OSErr UXMovieViewPlay(UXViewRef view) {
  return playMovie(UXMovieViewGetMovieController(view), UXMovieViewGetMovie(view), false);
}
OSErr UXMovieViewPause(UXViewRef view) {
  const ComponentInstance controller = UXMovieViewGetMovieController(view);
  // Playing at rate 0 is how a controller stops. Without a controller there is nothing to pause,
  // which is no failure.
  return controller ? controllerResult(MCDoAction(controller, controllerPlay, 0)) : OSErr{noErr};
}
