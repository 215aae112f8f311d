// The standard movie controller. It holds a film, puts it into its place and plays it, with a bar under it.
#include "controller.h"

#include <algorithm>
#include <utility>

#include "host/components.h"
#include "host/events.h"
#include "host/grevel/geometry.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/calls/standard.h"
#include "kinemo/controllers.h"
#include "kinemo/errors.h"
#include "kinemo/idle_managers.h"
#include "kinemo/movie_properties.h"
#include "kinemo/movie_regions.h"
#include "kinemo/movie_time.h"
#include "kinemo/movies.h"
#include "kinemo/properties.h"
#include "shared/whole_call.h"

CGrafPtr Controller::portInUse() const {
  return port ? port : IsValidWindow(window) ? GetWindowPort(window) : nullptr;
}

BarSurface Controller::surface() const {
  BarSurface surface = views;
  surface.port = portInUse();
  // Only lent: the region stays with the controller, so no surface may be kept beyond the next
  // setClip, which replaces it.
  surface.clip = reinterpret_cast<RgnHandle>(barClip.operator Handle());
  return surface;
}

// Brings the bar and the bounds in line with the film's present box, so it must run after whatever
// may move or resize either. The placement has to know the film before it is asked for the bar.
// Without a movie the places are still set, but nobody is told.
void Controller::follow() {
  Movie movie = player.movie();
  Told now;
  if (movie) GetMovieBox(movie, &now.film);
  placement.setFilm(movie ? std::optional(now.film) : std::nullopt);
  bar.setPlace(placement.bar());
  now.bounds = placement.bounds();
  if (now == told_ || !movie) return;
  // Stored before anybody is told: a filter that comes back here through another call then finds
  // nothing new, and the telling does not go round in circles.
  const Rect before = std::exchange(told_, now).bounds;
  // The old bounds need drawing too, to clear what the bar leaves behind. Bars in views are left
  // out, and so are changes from empty bounds.
  if (!views.needsDisplay && !EmptyRect(&before) && IsValidWindow(window)) {
    for (const Rect& each : {before, now.bounds}) InvalWindowRect(window, &each);
  }
  player.act(controllerSizeChanged, &now.bounds);
}

static ComponentInstance controllerOf(Movie movie) {
  const MoviePrivateRequest request{'cont', movie};
  ComponentInstance controller = nullptr;
  return KMGetMoviePrivateInfo('omgr', &request, &controller) == noErr ? controller : nullptr;
}

// Needs the new film in the player. The controller found there is remembered first, because the
// association made next replaces it and leaveFilm may have to bring it back.
void Controller::joinFilm() {
  Movie movie = player.movie();
  before_ = movie ? controllerOf(movie) : nullptr;
  if (movie) SetMovieMovieControllerAssociationForIdleManager(movie, instance);
}

// Must run while the player still holds the film. If another controller has taken the film over
// since, that association stays; otherwise the film goes back to the controller it had before, or
// to none.
void Controller::leaveFilm() {
  Movie movie = player.movie();
  const ComponentInstance last = movie ? controllerOf(movie) : nullptr;
  if (!movie || (last && last != instance)) return;
  // The earlier instance may be closed by now, so that is tested before it is asked for its film.
  // It must still hold this very one.
  const bool isStillThere =
      before_ != instance && isOpenInstance(before_) && Word(MCGetIndMovie(before_, 0)).to<Movie>() == movie;
  SetMovieMovieControllerAssociationForIdleManager(movie, isStillThere ? before_ : nullptr);
}

// Idle time is wanted while the film runs, in either direction, or still loads. Otherwise the
// manager is told never, so this must be called again once either begins.
void Controller::setNextIdleTime() const {
  if (!idleManager) return;
  if (player.rate() != 0 || player.isLoading()) {
    KMIdleManagerSetNextIdleTimeDelta(idleManager, 100, 1000);
  } else {
    KMIdleManagerSetNextIdleTimeNever(idleManager);
  }
}

// The caller owns the region. NULL means there was no memory for it; if memory fails only for the
// second region, the film's part comes back without the bar.
RgnHandle Controller::newRegion() const {
  const RgnHandle all = NewRgn();
  if (!all) return nullptr;
  if (player.movie()) {
    const OwnedHandle film(reinterpret_cast<Handle>(GetMovieDisplayBoundsRgn(player.movie())));
    if (film) CopyRgn(reinterpret_cast<RgnHandle>(film.operator Handle()), all);
  }
  const OwnedHandle rest(reinterpret_cast<Handle>(NewRgn()));
  const auto under = reinterpret_cast<RgnHandle>(rest.operator Handle());
  if (!under) return all;
  RectRgn(under, &bar.place());
  UnionRgn(all, under, all);
  return all;
}

OSErr isPointInside(Controller* controller, Point where, bool* isInside) {
  if (controller->views.translate) {
    // The callback changes both in place, and what it leaves in `which` decides. `where` is this
    // function's own copy, so the caller's point stays as it is.
    std::uint32_t which = inControllerBar;
    controller->views.translate(translateFromWindow, &which, &where, controller->views.translateData);
    *isInside = which != inNoControllerView;
    return noErr;
  }
  const OwnedHandle region(reinterpret_cast<Handle>(controller->newRegion()));
  if (!region) return memFullErr;
  *isInside = PtInRgn(where, reinterpret_cast<RgnHandle>(region.operator Handle()));
  return noErr;
}

namespace {

OSErr open(Word, ComponentInstance instance) {
  auto* controller = makeRecord<Controller>();
  if (controller) {
    controller->player.open(instance);
    controller->instance = instance;
  }
  // Done without a record too, so that close finds NULL and has nothing to undo.
  SetComponentInstanceStorage(instance, controller);
  return controller ? OSErr{noErr} : memFullErr;
}
OSErr close(Controller* controller, ComponentInstance) {
  if (!controller) return noErr;
  // Whoever is told of an action may do this, and then the action goes on.
  controller->leaveFilm();
  // An action further up may still hold the record, so it is emptied here and not just let go:
  // that action then finds no window, port, callback or idle manager to use.
  controller->player.close();
  controller->window = nullptr;
  controller->port = nullptr;
  controller->views = {};
  controller->idleManager = nullptr;
  letGo(controller);
  return noErr;
}

// ---- The film

OSErr setMovie(Controller* controller, Movie movie, WindowRef window, Point) {
  // Whoever is told of the new size may close the controller, and this keeps the record until the
  // return. The same goes for the other calls that begin so.
  const Kept hold(controller);
  const bool isAnother = movie != controller->player.movie();
  // leaveFilm and joinFilm both ask the player for its film, so one comes before the change and
  // the other after it. With the same film again neither runs, and the association stays.
  if (isAnother) controller->leaveFilm();
  controller->player.setMovie(movie);
  controller->window = window;
  controller->follow();
  if (isAnother) controller->joinFilm();
  return noErr;
}
std::int32_t countMovies(Controller* controller) { return controller->player.movie() ? 1 : 0; }
Movie getIndMovie(Controller* controller, std::int16_t index) {
  return index == 0 ? controller->player.movie() : nullptr;
}
OSErr removeAllMovies(Controller* controller) {
  return setMovie(controller, nullptr, controller->window, {});
}
OSErr removeMovie(Controller* controller, Movie movie) {
  return movie && movie == controller->player.movie() ? removeAllMovies(controller) : OSErr{paramErr};
}
TimeValue getCurrentTime(Controller* controller, TimeScale* scale) {
  Movie movie = controller->player.movie();
  // Without a film the scale is 0, so a caller must look before dividing by it.
  if (scale) *scale = movie ? GetMovieTimeScale(movie) : 0;
  return movie ? GetMovieTime(movie, nullptr) : 0;
}

OSErr setFilter(Controller* controller, MCActionFilterUPP filter) {
  controller->player.setFilter(filter);
  return noErr;
}
OSErr setFilterWithRefCon(Controller* controller, MCActionFilterWithRefConUPP filter, Word refCon) {
  controller->player.setFilter(filter, refCon);
  return noErr;
}

// ---- The object that it is for others. The movie's object gives it both tokens.

KMObjectToken* tokenOf(Controller* controller, OSType propertyClass, OSType property) {
  if (propertyClass != 'objt') return nullptr;
  return property == 'tokn' ? &controller->token : property == 'momy' ? &controller->parent : nullptr;
}
OSErr getPropertyInfo(Controller* controller, OSType propertyClass, OSType property, OSType* type,
                      std::uint32_t* size, std::uint32_t* flags) {
  if (!tokenOf(controller, propertyClass, property)) return noSuchProperty;
  if (type) *type = 'mobj';
  if (size) *size = sizeof(KMObjectToken);
  if (flags) *flags = propertyIsReadable | propertyIsWritable;
  return noErr;
}
OSErr getProperty(Controller* controller, OSType propertyClass, OSType property, std::uint32_t size,
                  KMObjectToken* value, std::uint32_t* used) {
  const KMObjectToken* const token = tokenOf(controller, propertyClass, property);
  if (!token) return noSuchProperty;
  if (!value) return paramErr;
  // A larger buffer will do here, and `used` tells how much of it was filled; setProperty insists
  // on the exact size.
  if (size < sizeof *value) return bufferTooSmall;
  *value = *token;
  if (used) *used = sizeof *value;
  return noErr;
}
// What it does not know the movie keeps for it.
ComponentResult setProperty(Controller* controller, OSType propertyClass, OSType property, std::uint32_t size,
                            const KMObjectToken* value) {
  KMObjectToken* const token = tokenOf(controller, propertyClass, property);
  if (!token) return badSelector;
  if (!value || size != sizeof *value) return paramErr;
  *token = *value;
  return noErr;
}

std::int32_t doAction(Controller* controller, std::int16_t action, Word parameter) {
  const Kept hold(controller);
  return controller->player.act(static_cast<ControllerAction>(action), parameter);
}
OSErr getInfo(Controller* controller, std::uint32_t* flags) {
  *flags = controller->player.info();
  return noErr;
}

// ---- Editing, after which the film may have another size

template <typename Result>
Result after(Controller* controller, Result result) {
  // The edit has already run as the argument of this call, so the film is measured as edited. This
  // happens after a failed edit too, whose result passes through unchanged.
  controller->follow();
  return result;
}

OSErr movieChanged(Controller* controller, Movie) {
  const Kept hold(controller);
  controller->player.selectionChanged();
  return after(controller, OSErr{noErr});
}

OSErr enableEditing(Controller* controller, bool isEnabled) {
  const Kept hold(controller);
  // Told only when the value really changes, and after it is stored, so that a filter that asks
  // gets the new one.
  if (std::exchange(controller->player.canBeEdited, isEnabled) != isEnabled)
    controller->player.act(controllerEditStateChanged, isEnabled);
  return noErr;
}
bool isEditingEnabled(Controller* controller) { return controller->player.canBeEdited; }
Movie copy(Controller* controller) { return controller->player.copy(); }
Movie cutSelection(Controller* controller) {
  const Kept hold(controller);
  return after(controller, controller->player.cut());
}
OSErr paste(Controller* controller, Movie source) {
  const Kept hold(controller);
  return after(controller, controller->player.paste(source));
}
OSErr addSegment(Controller* controller, Movie source, bool isScaled) {
  const Kept hold(controller);
  // paste takes no argument for the manner, so the modifier keys are set for it beforehand: option
  // alone to add, option and shift to add scaled.
  controller->player.editKeys = modifierOption | (isScaled ? modifierShift : 0);
  return after(controller, controller->player.paste(source));
}
OSErr clear(Controller* controller) {
  const Kept hold(controller);
  return after(controller, controller->player.clear());
}
OSErr trim(Controller* controller) {
  const Kept hold(controller);
  return after(controller, controller->player.trim());
}
OSErr undo(Controller* controller) {
  const Kept hold(controller);
  return after(controller, controller->player.undo());
}

// ---- Where film and bar lie

OSErr setAttached(Controller* controller, bool isAttached) {
  const Kept hold(controller);
  if (isAttached) {
    controller->placement.isAttached = true;
  } else {
    controller->placement.detach();
  }
  controller->follow();
  return noErr;
}
bool isAttached(Controller* controller) { return controller->placement.isAttached; }
OSErr setVisible(Controller* controller, bool isVisible) {
  const Kept hold(controller);
  controller->placement.isVisible = isVisible;
  controller->follow();
  return noErr;
}
bool getVisible(Controller* controller) { return controller->placement.isVisible; }

// The film keeps its size. Where there is room it stands in the middle, unless the top left corner is wanted.
void placeFilm(Movie movie, const Rect& place, bool isAtTopLeft) {
  Rect box{};
  GetMovieBox(movie, &box);
  const bool hasPictures = !EmptyRect(&box);
  OffsetRect(&box, static_cast<std::int16_t>(place.left - box.left),
             static_cast<std::int16_t>(place.top - box.top));
  if (hasPictures && !isAtTopLeft) {
    // The corners already match here. With a place from 10 to 410 and a film 320 wide, the film
    // ends at 330, and (410 - 330) / 2 moves it by 40, to begin at 50. A film larger than the
    // place would get a negative step; max makes that 0, so its corner stays.
    OffsetRect(&box, static_cast<std::int16_t>(std::max(0, (place.right - box.right) / 2)),
               static_cast<std::int16_t>(std::max(0, (place.bottom - box.bottom) / 2)));
  }
  SetMovieBox(movie, &box);
}

// A film without pictures leaves its bar as wide as the place. Where that has no width, the bar has room for all
// its parts and for a way that one can aim at.
OSErr position(Controller* controller, const Rect* place, const Rect* usualBar, std::uint32_t flags) {
  const Kept hold(controller);
  Movie movie = controller->player.movie();
  if (!place || !movie) return paramErr;
  // Rect goes top, left, bottom, right, so the room has the width of the place but no height.
  Rect box{}, room{place->top, place->left, place->top, place->right};
  GetMovieBox(movie, &box);
  // For a place without width at 20 and a usual bar 200 wide, max picks 320 and the room reaches
  // to 340. Without a usual bar the room stays as it is.
  if (room.right <= room.left && usualBar) {
    constexpr int comfortable = 320;
    room.right = cut(room.left + std::max(usualBar->right - usualBar->left, comfortable));
  }
  Placement& placement = controller->placement;
  placement.setRoom(room);
  if (flags & controllerHidden) placement.isVisible = false;
  // The film is not moved then. The bar goes to the corner 0, 0 with the room's width, so unlike
  // setAttached this clears the flag itself and gives the place right after.
  if (flags & controllerDetached) {
    placement.isAttached = false;
    placement.putDetachedBar({0, 0, Placement::barHeight, static_cast<std::int16_t>(room.right - room.left)});
  } else {
    placeFilm(movie, *place, flags & movieAtTopLeft);
  }
  controller->follow();
  return noErr;
}

// The flags are set ahead of setMovie, whose follow then already counts on a visible, attached
// bar. The place has no size, so position finds a width for the room and puts the film's top left
// corner at `where`. Without a movie the answer is paramErr, though the old film has been let go
// by then.
OSErr setAttachedMovie(Controller* controller, Movie movie, WindowRef window, Point where) {
  const Kept hold(controller);
  controller->placement.isAttached = controller->placement.isVisible = true;
  setMovie(controller, movie, window, where);
  const Rect place{where.v, where.h, where.v, where.h};
  return position(controller, &place, &usualControllerBar, movieAtTopLeft);
}

OSErr getBounds(Controller* controller, Rect* bounds) {
  *bounds = controller->placement.bounds();
  return noErr;
}
OSErr setBounds(Controller* controller, const Rect* bounds) {
  const Kept hold(controller);
  Placement& placement = controller->placement;
  // Attached, the bounds cover film and bar, so the film gets what filmWithin finds for it.
  // Detached, they are the bar's alone: the film stays put, and no movie is needed.
  if (placement.isAttached) {
    Movie movie = controller->player.movie();
    if (!movie) return paramErr;
    const Rect box = placement.filmWithin(*bounds);
    placement.setRoom(box);
    SetMovieBox(movie, &box);
  } else {
    placement.putDetachedBar(*bounds);
  }
  controller->follow();
  return noErr;
}

RgnHandle getBoundsRegion(Controller* controller) { return controller->newRegion(); }
RgnHandle getWindowRegion(Controller* controller, WindowRef window) {
  return window == controller->window ? controller->newRegion() : NewRgn();
}

OSErr setPort(Controller* controller, CGrafPtr port) {
  // NULL brings the window's own port back into use.
  controller->port = port;
  return noErr;
}
CGrafPtr getPort(Controller* controller) { return controller->portInUse(); }

OSErr setClip(Controller* controller, RgnHandle filmClip, RgnHandle barClip) {
  if (!controller->player.movie()) return paramErr;
  // The copy comes first, so both clips stay as they were if memory runs out. A NULL barClip
  // leaves it empty, which takes the bar's limit away.
  OwnedHandle copy;
  if (barClip) {
    copy.reset(reinterpret_cast<Handle>(CloneRgn(barClip)));
    if (!copy) return memFullErr;
  }
  controller->barClip = std::move(copy);
  SetMovieDisplayClipRgn(controller->player.movie(), filmClip);
  return noErr;
}
OSErr getClip(Controller* controller, RgnHandle* filmClip, RgnHandle* barClip) {
  if (!controller->player.movie()) return paramErr;
  if (filmClip) *filmClip = GetMovieDisplayClipRgn(controller->player.movie());
  if (barClip) *barClip = CloneRgn(controller->surface().clip);
  return noErr;
}

// What of film and bar lies in the region is drawn with the window's next update.
OSErr invalidate(Controller* controller, WindowRef window, RgnHandle region) {
  // A new region each time, so it can be cut down in place and is freed on return. Without a
  // region given, all of film and bar is marked.
  const OwnedHandle own(reinterpret_cast<Handle>(controller->newRegion()));
  if (!own) return memFullErr;
  const auto area = reinterpret_cast<RgnHandle>(own.operator Handle());
  if (region) SectRgn(area, region, area);
  return InvalWindowRgn(window ? window : controller->window, area);
}

// ---- Bars in views

OSErr setNeedsDisplay(Controller* controller, ControllerNeedsDisplayProcedure procedure, Word refCon) {
  // While a procedure is set, follow no longer marks areas of the window.
  controller->views.needsDisplay = procedure;
  controller->views.needsDisplayData = refCon;
  return noErr;
}
OSErr setTranslation(Controller* controller, ControllerTranslationProcedure procedure, Word refCon) {
  controller->views.translate = procedure;
  controller->views.translateData = refCon;
  return noErr;
}
// The movie has one of its own.
OSErr setIdleManager(Controller* controller, KMIdleManager manager) {
  controller->idleManager = manager;
  // Gives the new manager its first time at once. With NULL this does nothing.
  controller->setNextIdleTime();
  return noErr;
}

// Of the handlers above, those that follow a caller's pointer without testing it for NULL are
// entered with receiveWhole; those under receiveCall test theirs.
constexpr ComponentOperation operations[] = {
    {openComponentSelector, receiveCall<open>},
    {closeComponentSelector, receiveCall<close>},
    {MCSetMovieSelector, receiveCall<setMovie>},
    {MCNewAttachedControllerSelector, receiveCall<setAttachedMovie>},
    {MCCountMoviesSelector, receiveCall<countMovies>},
    {MCGetIndMovieSelector, receiveCall<getIndMovie>},
    {MCRemoveAMovieSelector, receiveCall<removeMovie>},
    {MCGetCurrentTimeSelector, receiveCall<getCurrentTime>},
    {MCRemoveAllMoviesSelector, receiveCall<removeAllMovies>},
    {MCDoActionSelector, receiveCall<doAction>},
    {MCIdleSelector, receiveCall<idle>},
    {MCGetControllerInfoSelector, receiveWhole<getInfo>},
    {MCMovieChangedSelector, receiveCall<movieChanged>},
    {MCEnableEditingSelector, receiveCall<enableEditing>},
    {MCIsEditingEnabledSelector, receiveCall<isEditingEnabled>},
    {MCCopySelector, receiveCall<copy>},
    {MCCutSelector, receiveCall<cutSelection>},
    {MCPasteSelector, receiveCall<paste>},
    {MCAddMovieSegmentSelector, receiveCall<addSegment>},
    {MCClearSelector, receiveCall<clear>},
    {MCTrimMovieSegmentSelector, receiveCall<trim>},
    {MCSetActionFilterSelector, receiveCall<setFilter>},
    {MCSetActionFilterWithRefConSelector, receiveCall<setFilterWithRefCon>},
    {KMGetComponentPropertyInfoSelector, receiveCall<getPropertyInfo>},
    {KMGetComponentPropertySelector, receiveCall<getProperty>},
    {KMSetComponentPropertySelector, receiveCall<setProperty>},
    {MCUndoSelector, receiveCall<undo>},
    {MCSetControllerAttachedSelector, receiveCall<setAttached>},
    {MCIsControllerAttachedSelector, receiveCall<isAttached>},
    {MCSetVisibleSelector, receiveCall<setVisible>},
    {MCGetVisibleSelector, receiveCall<getVisible>},
    {MCPositionControllerSelector, receiveCall<position>},
    {MCSetIdleManagerSelector, receiveCall<setIdleManager>},
    {MCGetControllerBoundsRectSelector, receiveWhole<getBounds>},
    {MCSetControllerBoundsRectSelector, receiveWhole<setBounds>},
    {MCGetControllerBoundsRgnSelector, receiveCall<getBoundsRegion>},
    {MCGetWindowRgnSelector, receiveCall<getWindowRegion>},
    {MCPtInControllerSelector, receiveWhole<isPointInside>},
    {MCSetControllerPortSelector, receiveCall<setPort>},
    {MCGetControllerPortSelector, receiveCall<getPort>},
    {MCSetClipSelector, receiveCall<setClip>},
    {MCGetClipSelector, receiveCall<getClip>},
    {MCInvalidateSelector, receiveCall<invalidate>},
    {MCSetControllerNeedsDisplayCallbackSelector, receiveCall<setNeedsDisplay>},
    {MCSetViewTranslationCallbackSelector, receiveCall<setTranslation>},
    {MCDrawControllerWithPVContextSelector, receiveCall<drawWithContext>},
    {MCHandleEventSelector, receiveCall<handleEvent>},
    {MCDrawSelector, receiveCall<draw>},
    {MCActivateSelector, receiveCall<activate>},
    {MCClickSelector, receiveCall<click>},
    {MCKeySelector, receiveCall<key>},
    {MCAdjustCursorSelector, receiveCall<adjustCursor>},
    {MCSetUpEditMenuSelector, receiveWhole<setUpEditMenu>},
    {MCGetMenuStringSelector, receiveCall<getMenuString>},
    {MCIsPlayerEventSelector, receiveCall<isPlayerEvent>},
};

const ComponentRegistration registrations[] = {
    {{'play', 0x00737464, 'vlmr', componentIsThreadSafe, 0}, 1, "Movie Controller", operations},
};

}  // namespace

// The list is static, so the caller frees nothing. The count comes from the array itself and needs
// no care when an entry is added.
const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = std::size(registrations);
  return registrations;
}
