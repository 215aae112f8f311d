/*
 * Opens a 'play' component for a movie, joins the two and takes them apart again.
 * NewMovieController_priv tries the component that the movie's user data asks for, then a
 * fallback, and runs setUp on each; when setUp fails, takeMoviesAway parts them before the
 * instance is closed. The link itself is kept in (*movie)->controller, and it is changed by
 * SetMovieMovieControllerAssociationForIdleManager_priv, which also rebuilds the chain of idle
 * managers.
 */
#include "movie/controllers.h"

#include <utility>

#include "foundation/idle_manager.h"
#include "host/drop_error.h"
#include "host/grevel/ports.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/calls/standard.h"
#include "kinemo/own_plug_ins/controller_bar.h"
#include "metadata/user_data.h"
#include "movie/layers.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/movie_regions.h"
#include "movie/records.h"
#include "movie/valid.h"
#include "objectmodel/kinemo_object.h"
#include "output/visual_context.h"

namespace {

constexpr OSType standardController = 0x00737464;
constexpr OSErr cannotUseMovie = -30550, controllerHasNoMemory = -30552;

enum Action : std::int16_t { passFlag4 = 36, setFlags = 38, getFlags = 39 };
// The flags behind these actions.
enum ControllerFlags : std::uint32_t {
  lacksFlag10 = 0x1,
  hasFlag20 = 0x10,
  isDetached = 0x10400,
  isBeingSetUp = 0x4000,
};
// Flags of NewMovieController whose meaning is the controller's own.
enum : std::uint32_t { flag4 = 0x4, flag10 = 0x10, flag20 = 0x20 };

// Clears first and sets afterwards, so a bit named in both ends up set. From 0x11, clearing 0x1
// and setting nothing gives 0x10. The flags are read anew each time, so those the controller
// changed itself are kept.
void changeFlags(ComponentInstance controller, std::uint32_t set, std::uint32_t clear) {
  std::uint32_t flags = 0;
  MCDoAction(controller, getFlags, &flags);
  MCDoAction(controller, setFlags, (flags & ~clear) | set);
}

// Lets the controller know what the movie wants of its links.
void copyWiring(Movie movie, ComponentInstance controller) {
  for (const OSType property : {OSType{'!url'}, OSType{'!wir'}, OSType{'!usr'}}) {
    std::uint8_t value = 0;
    // A property that cannot be read is skipped: the controller keeps its own value, and the
    // others are still copied.
    if (KMGetMovieProperty_priv(movie, 'wire', property, sizeof value, &value, nullptr) != noErr) continue;
    KMSetComponentProperty(controller, 'wire', property, sizeof value, &value);
  }
}

// The controller finds the movie without a size, and places it itself.
ComponentResult giveMovie(Movie movie, ComponentInstance controller, CGrafPtr port, const Rect& rect) {
  // The empty box changes the movie's matrix, so the matrix is saved first and put back on both
  // ways out. After a failure the next component must find the movie as it was.
  const MatrixRecord matrix = (*movie)->matrix;
  constexpr Rect nothing{};
  dropError("an empty box always fits", SetMovieBox_priv(movie, &nothing));
  const Word window = port ? GetPortOwner(port) : Word();
  const ComponentResult error = MCSetMovie(controller, movie, window, {rect.top, rect.left});
  if (error != noErr) {
    PrivateSetMovieMatrix_priv(movie, &matrix, keepsMovieUnchanged);
    return error;
  }
  dropError("the movie is served less often without it",
            SetMovieMovieControllerAssociationForIdleManager_priv(movie, controller));
  PrivateSetMovieMatrix_priv(movie, &matrix, keepsMovieUnchanged);
  return noErr;
}

// The order matters: wiring and flags come before the movie is attached, and the position after
// it. The flag isBeingSetUp is taken back only at the very end; after a failure it stays, and the
// caller closes the instance.
ComponentResult setUp(Movie movie, ComponentInstance controller, const Rect& rect, std::uint32_t flags) {
  CGrafPtr port = nullptr;
  GetMovieGWorld_priv(movie, &port, nullptr);
  changeFlags(controller, isBeingSetUp, 0);
  copyWiring(movie, controller);
  if (flags & flag20) changeFlags(controller, hasFlag20, 0);
  if (flags & controllerDetached) changeFlags(controller, isDetached, 0);

  ComponentResult error = MCSetControllerAttached(controller, !(flags & controllerDetached));
  if (error == noErr) error = giveMovie(movie, controller, port, rect);
  if (error == noErr) error = MCPositionController(controller, &rect, &usualControllerBar, flags);
  if (error != noErr) return error;

  // The controller's flag has the opposite sense. With flag10 given, the call is (0, 1) and the
  // bit is cleared; without it, (1, 1), and the bit ends up set.
  changeFlags(controller, flags & flag10 ? 0u : std::uint32_t{lacksFlag10}, lacksFlag10);
  MCDoAction(controller, passFlag4, flags & flag4 ? 1 : 0);
  error = MCSetVisible(controller, !(flags & controllerHidden));
  if (error == noErr) changeFlags(controller, 0, isBeingSetUp);
  return error;
}

// The movie may have another controller by now, which stays.
void takeMoviesAway(ComponentInstance controller) {
  const ComponentResult first = MCGetIndMovie(controller, 0);
  // The result is either a movie or an error code, and isAddress tells them apart before it is
  // used as a pointer.
  const Movie movie = isAddress(first) ? Word(first).to<Movie>() : nullptr;
  if (isMovie(movie) && (*movie)->controller.instance == controller) {
    dropError("the movie is served less often without it",
              SetMovieMovieControllerAssociationForIdleManager_priv(movie, nullptr));
  }
  MCRemoveAllMovies(controller);
}

// Subtype 0 accepts a 'play' component of any subtype, so this fails only when none can be opened.
OSErr openFallback(OwnedInstance* controller) {
  const OSErr error = OpenADefaultComponent('play', standardController, controller->out());
  return error == noErr ? error : OpenADefaultComponent('play', 0, controller->out());
}

// The controller that the movie itself asks for.
OSErr openOwn(Movie movie, OwnedInstance* controller) {
  Big<OSType> subtype{};
  UserData userData = (*movie)->userData;
  // No wish is no error: the instance stays empty, and the caller turns to the fallback.
  if (!userData || PrivateGetUserDataItem_priv(userData, &subtype, sizeof subtype, 'ctyp', 1) != noErr) {
    return noErr;
  }
  return OpenADefaultComponent('play', subtype, controller->out());
}

// Puts the controller's manager between the other two: the movie's reports to it, and it reports
// to the thread's. If none can be opened, the controller is told so with a null one.
void serveWith(Movie movie, ComponentInstance controller, KMIdleManager top) {
  KMIdleManager manager = KMIdleManagerOpen_priv();
  (*movie)->controller.idleManager = manager;
  if (manager) {
    KMIdleManagerSetNextIdleTimeNow_priv(manager);
    KMIdleManagerSetParent_priv((*movie)->idleManager, manager);
    KMIdleManagerSetParent_priv(manager, top);
  }
  MCSetIdleManager(controller, manager);
}

}  // namespace

OSErr SetMovieMovieControllerAssociationForIdleManager_priv(Movie movie, ComponentInstance controller) {
  if (!isMovie(movie)) return noErr;
  KMIdleManager top = AssureThreadTopLevelIdleManagerExists(&MoviesGetPerThreadStorage()->idle);
  // Naming the same controller again changes nothing, so its manager is neither closed nor made
  // twice.
  if (controller == (*movie)->controller.instance || !top || !(*movie)->idleManager) return noErr;
  if (ComponentInstance old = std::exchange((*movie)->controller.instance, controller)) {
    // The old controller lets go of the manager before it is closed. The movie's own manager had
    // it as parent, and so goes directly below the top one until serveWith puts a new one between
    // them.
    MCSetIdleManager(old, nullptr);
    KMIdleManagerClose_priv(std::exchange((*movie)->controller.idleManager, nullptr));
    KMIdleManagerSetParent_priv((*movie)->idleManager, top);
  }
  if (controller) serveWith(movie, controller, top);
  if ((*movie)->isDetached())  // another thread may take it next
    dropError("it was put there just now",
              DetachIdleManagerFromCurrentThread(GetMovieIdleManager_priv(movie)));
  if ((*movie)->info.objectToken != 0) movieControllerHasChanged(movie);
  return noErr;
}

ComponentInstance NewMovieController_priv(Movie movie, const Rect* rect, std::uint32_t flags) {
  if (!isValid(movie)) return nullptr;
  if (!rect) {
    RSetMoviesError_priv(paramErr);
    return nullptr;
  }
  OwnedInstance controller;
  MoviesErrorScope attempts;
  // Other errors leave the instance empty and lead to the fallback.
  if (openOwn(movie, &controller) == memFullErr) return nullptr;
  bool isFallback = false;
  OSErr error = noErr;
  // Runs twice at most. If the movie's own component fails with paramErr, the second round opens
  // the fallback and ends whatever comes of it. Lack of memory and cannotUseMovie end the loop at
  // once.
  do {
    if (!controller) {
      isFallback = true;
      error = openFallback(&controller);
      if (error != noErr) break;
    }
    error = static_cast<OSErr>(setUp(movie, controller, *rect, flags));
    if (error == noErr) {
      attempts.forget();
      return controller.release();
    }
    // Must come before the reset, or the movie would keep an instance that is closed.
    takeMoviesAway(controller);
    controller.reset();
    if (error == controllerHasNoMemory) error = memFullErr;
  } while (!isFallback && error != memFullErr && error != cannotUseMovie);
  RSetMoviesError_priv(error);
  return nullptr;
}

void DisposeMovieController_priv(ComponentInstance controller) {
  if (!controller) return;
  takeMoviesAway(controller);
  CloseComponent(controller);
}
