// Playing a movie, and moving about in it.
#include "host/drop_error.h"
#include "host/grevel/ports.h"
#include "movie/activation.h"
#include "movie/movie.h"
#include "movie/movie_pictures.h"
#include "movie/movie_time.h"
#include "movie/tasking.h"
#include "objectmodel/movie_commands/command.h"
#include "objectmodel/movies/chapters.h"
#include "objectmodel/movies/movie_lookups.h"
#include "objectmodel/movies/movie_times.h"

namespace {

// Starts, stops and steps a movie, draws it, moves it to other times and looks after its cue
// points. Parameters are read before anything is done, so a message that can't be read leaves the
// movie as it was. Commands that go somewhere first work out a time, from the selection, the
// active part, a chapter or the poster, and then hand it to the object's GoToTime. Idling and
// drawing also work without a controller, but chapters need one.
constexpr std::int32_t tasked = 10;  // milliseconds

Fixed preferredRate(KMOMovieObject& object) { return GetMoviePreferredRate_priv(object.movie()); }
// The rate at which it plays, or would play.
Fixed usualRate(KMOMovieObject& object) {
  // A stopped movie has the rate 0, which is no use for turning round or prerolling, so the
  // preferred rate stands in for it.
  const Fixed rate = object.MyGetMovieRate();
  return rate != 0 ? rate : preferredRate(object);
}

OSErr play(KMOMovieObject& object, OSType id, ComponentMessage message) {
  // Without 'rate' the movie plays at its preferred rate, even if it is playing at another one
  // now.
  Fixed rate = preferredRate(object);
  const OSErr error = getOptionalParameter(message, 'rate', 'fixd', &rate);
  if (error != noErr) return error;
  return id == 'aply' ? object.MyMCDoAction(controllerAutoPlay, rate) : object.Play(rate);
}
OSErr stop(KMOMovieObject& object, OSType, ComponentMessage) { return object.Play(0); }
OSErr reverse(KMOMovieObject& object, OSType, ComponentMessage) {
  // The sign is turned, not set: a movie at 1.0 goes on at -1.0, and one that already runs at -1.0
  // goes forwards again.
  return object.MyMCDoAction(controllerPrerollAndPlay, -usualRate(object));
}

OSErr step(KMOMovieObject& object, OSType id, ComponentMessage message) {
  // Only 'step' reads a count, and without 'cont' it goes one forwards. 'stpf' and 'stpr' are
  // fixed at 1 and -1.
  std::int32_t count = id == 'stpr' ? -1 : 1;
  OSErr error = id == 'step' ? getOptionalParameter(message, 'cont', 'long', &count) : noErr;
  if (error == noErr) error = object.MyMCDoAction(controllerStep, count);
  return error == noErr ? object.MyMCDoAction(controllerIdle, 0) : error;
}

OSErr preroll(KMOMovieObject& object, OSType, ComponentMessage) {
  dropError("it plays all the same, a little later",
            PrerollMovie_priv(object.movie(), GetMovieTime_priv(object.movie(), nullptr), usualRate(object)));
  return noErr;
}
OSErr idle(KMOMovieObject& object, OSType, ComponentMessage) {
  // MCIdle gives time to the movie as well, so MoviesTask is needed only where there is no
  // controller.
  if (ComponentInstance controller = object.GetController()) {
    MCIdle(controller);
  } else {
    MoviesTask_priv(object.movie(), tasked);
  }
  return noErr;
}
OSErr draw(KMOMovieObject& object, OSType, ComponentMessage) {
  ComponentInstance controller = object.GetController();
  const ComponentResult answer = controller ? MCGetControllerPort(controller) : 0;
  // The answer is taken for a port only if it can be an address. Without a controller, a port or
  // an owner of the port, window stays empty and the movie is drawn without the controller.
  const auto port = isAddress(answer) ? Word(answer).to<CGrafPtr>() : nullptr;
  const Word window = port ? GetPortOwner(port) : Word();
  if (window != Word()) {
    MCDraw(controller, window);
  } else {
    // This only marks the movie as needing to be redrawn. The drawing is done by MoviesTask, which
    // therefore has to come second.
    UpdateMovie_priv(object.movie());
    MoviesTask_priv(object.movie(), tasked);
  }
  return noErr;
}
OSErr showPoster(KMOMovieObject& object, OSType, ComponentMessage) {
  // A movie that went on playing would leave the poster's time again.
  if (object.GetController()) dropError("a handler may keep the movie as it is", object.Play(0));
  const OSErr error = object.GoToTime(GetMoviePosterTime_priv(object.movie()));
  if (error == noErr) ShowMoviePoster_priv(object.movie());
  return error;
}

// ---- Places to go to

OSErr goTo(KMOMovieObject& object, TimeValue time) { return object.GoToTime(time); }

// The part that plays.
Stretch activePart(Movie movie) {
  Stretch active{};
  GetMovieActiveSegment_priv(movie, &active.start, &active.duration);
  // A start of -1 means that no active segment is set, so the whole movie counts: with a duration
  // of 600 that is 0 to 600.
  return active.start == -1 ? Stretch{0, GetMovieDuration_priv(movie)} : active;
}

OSErr goToNextSelectionPoint(KMOMovieObject& object, OSType, ComponentMessage) {
  const TimeValue now = GetMovieTime_priv(object.movie(), nullptr);
  const Stretch selection = selectionOf(object.movie());
  // With a selection from 100 to 200, the movie goes from 50 to 100, from 100 to 200, and from 200
  // to the end of the active part. A time that is on a point counts as past it, so that repeating
  // the command moves on.
  if (now < selection.start) return goTo(object, selection.start);
  return goTo(object, now < selection.end() ? selection.end() : activePart(object.movie()).end());
}
OSErr goToPreviousSelectionPoint(KMOMovieObject& object, OSType, ComponentMessage) {
  const TimeValue now = GetMovieTime_priv(object.movie(), nullptr);
  const Stretch selection = selectionOf(object.movie());
  // The mirror image: with the same 100 to 200, it goes from 250 to 200, from 200 to 100, and from
  // 100 to the start of the active part.
  if (now > selection.end()) return goTo(object, selection.end());
  return goTo(object, now > selection.start ? selection.start : activePart(object.movie()).start);
}

OSErr goToEnd(KMOMovieObject& object, OSType, ComponentMessage) {
  // A movie that loops or runs to and fro keeps its rate; others are stopped before they are
  // moved.
  if (!(object.controllerInfo() & (controllerIsLooping | controllerIsInPalindrome)))
    dropError("a handler may keep the movie as it is", object.Play(0));
  bool playsSelection = false;
  const OSErr error = object.MyMCDoAction(controllerGetPlaysSelection, &playsSelection);
  if (error != noErr) return error;
  return goTo(object,
              playsSelection ? activePart(object.movie()).end() : GetMovieDuration_priv(object.movie()));
}
// Unlike goToEnd, this leaves the rate alone, so a movie that plays goes on from the beginning.
OSErr rewind(KMOMovieObject& object, OSType, ComponentMessage) {
  bool playsSelection = false;
  const OSErr error = object.MyMCDoAction(controllerGetPlaysSelection, &playsSelection);
  if (error != noErr) return error;
  return goTo(object, playsSelection ? activePart(object.movie()).start : 0);
}

// A number, a name, or neither: the beginning of the chapter that plays.
OSErr goToChapter(KMOMovieObject& object, OSType, ComponentMessage message) {
  ComponentInstance controller = object.GetController();
  if (!controller) return noSuchProperty;
  std::int32_t number = 0;
  Owned<MRStringRef> name;
  MovieChapter chapter;
  // The number goes before 'nam1', and that before 'name'. Only a missing parameter leads on to
  // the next; one that can't be read ends the search with its error.
  OSErr error = getParameter(message, 'numb', 'long', &number);
  if (error == noErr) {
    error = FindTrackChapterByIndex(controller, number, &chapter);
  } else if (error == noSuchParameter) {
    error = getParameter(message, 'nam1', 'mrst', &name);
    if (error == noSuchParameter) error = getParameter(message, 'name', 'mrst', &name);
    if (error == noErr) {
      error = FindTrackChapterByName(object.movie(), controller, name, &chapter);
    } else if (error == noSuchParameter) {
      error = FindCurrentChapter(object.movie(), controller, &chapter);
    }
  }
  return error != noErr ? error : goTo(object, chapter.start);
}

// ---- Cue points

OSErr changeCuePoint(KMOMovieObject& object, OSType id, ComponentMessage message) {
  // Starting from a time of this movie gives the time scale in which the value is wanted.
  TimeRecord read = timeOfMovie(object.movie(), 0);
  bool pauses = false;
  Owned<MRStringRef> info;
  // A cue point must have a time, so here a missing one is an error.
  OSErr error = GetComponentMessageTimeParameter(message, 'time', &read);
  const auto time = static_cast<TimeValue>(read.value);
  if (error == noErr) error = getOptionalParameter(message, 'paus', 'bool', &pauses);
  if (error == noErr) error = getOptionalParameter(message, 'user', 'mrst', &info);
  if (error != noErr) return error;
  if (id == 'acue') return object.callbacks()->AddCallbackTime(time, pauses, info);
  // Time and info are both passed to say which cue point goes; 'paus' matters only when one is
  // added.
  object.callbacks()->RemoveCallbackTime(time, info);
  return noErr;
}

// SendCommand searches this table first, so a code added here hides the same code in the other
// tables.
constexpr MovieCommand playingRows[] = {
    {'play', play},           {'aply', play},
    {'paus', stop},           {'stop', stop},
    {'rvrs', reverse},        {'step', step},
    {'stpf', step},           {'stpr', step},
    {'prol', preroll},        {'idle', idle},
    {'draw', draw},           {'spos', showPoster},
    {'gend', goToEnd},        {'rwnd', rewind},
    {'goch', goToChapter},    {'gnsp', goToNextSelectionPoint},
    {'acue', changeCuePoint}, {'gpsp', goToPreviousSelectionPoint},
    {'rcue', changeCuePoint},
};

}  // namespace

constinit const std::span<const MovieCommand> playingCommands(playingRows);
