// Selecting and editing, which is the controller's business, and turning the picture.
#include "editing/editing.h"
#include "editing/clipboard.h"
#include "foundation/movies_error.h"
#include "host/clock.h"
#include "host/drop_error.h"
#include "host/events.h"
#include "host/grevel/pictures.h"
#include "host/memory.h"
#include "host/scrap.h"
#include "kinemo/matrices.h"
#include "kinemo/times.h"
#include "movie/layers.h"
#include "movie/movie.h"
#include "movie/movie_pictures.h"
#include "movie/movie_regions.h"
#include "movie/movie_time.h"
#include "objectmodel/movie_commands/command.h"
#include "objectmodel/movies/movie_lookups.h"
#include "objectmodel/movies/movie_times.h"
#include "output/visual_context.h"

namespace {

constexpr OSErr editingIsOff = -9995;

// Whether the controller, which must be there, lets the movie be edited.
OSErr checkEditing(KMOMovieObject& object) {
  ComponentInstance controller = object.GetController();
  if (!controller) return noMovieController;
  return MCIsEditingEnabled(controller) > 0 ? noErr : editingIsOff;
}

// In the movie's time scale, whatever that of the message is. The time stays when the message has none.
template <typename Time>
OSErr getTime(Movie movie, ComponentMessage message, OSType name, Time* time) {
  TimeRecord read = timeOfMovie(movie, 0);
  const OSErr error = GetComponentMessageTimeParameter(message, name, &read);
  if (error == noErr) *time = static_cast<TimeValue>(read.value);
  return error == noSuchParameter ? noErr : error;
}
OSErr getTime(KMOMovieObject& object, ComponentMessage message, OSType name, std::optional<TimeValue>* time) {
  return getTime(object.movie(), message, name, time);
}

// ---- The selection

OSErr selectAll(KMOMovieObject& object, OSType, ComponentMessage) {
  return object.SetSelection(0, GetMovieDuration_priv(object.movie()), std::nullopt);
}
OSErr selectNothing(KMOMovieObject& object, OSType, ComponentMessage) {
  const TimeValue now = GetMovieTime_priv(object.movie(), nullptr);
  return object.SetSelection(now, now, std::nullopt);
}
OSErr select(KMOMovieObject& object, OSType, ComponentMessage message) {
  std::optional<TimeValue> start, end, duration;
  getTime(object, message, 'sels', &start);
  getTime(object, message, 'sele', &end);
  getTime(object, message, 'seld', &duration);
  dropError("times that are the wrong way round select nothing else",
            object.SetSelection(start, end, duration));
  return noErr;
}

// ---- Editing

// The movie in the parameter 'moov', an object; NULL stands for the clipboard.
OSErr getSource(ComponentMessage message, Movie* source) {
  KMObjectToken token{};
  const OSErr error = getParameter(message, 'moov', 'mobj', &token);
  return error == noSuchParameter ? noErr : error != noErr ? error : getMovieOfObject(token, source);
}

// The keys that a user would hold down say how it is to be pasted.
void pressKeys(ComponentInstance controller, std::uint16_t keys) {
  EventRecord event{};
  event.what = eventMouseDown;
  event.when = TickCount();
  event.where = {2, 2};
  event.modifiers = keys;
  MCIsPlayerEvent(controller, &event);
}

OSErr paste(KMOMovieObject& object, OSType id, ComponentMessage message) {
  Movie source = nullptr;
  OSErr error = checkEditing(object);
  if (error == noErr) error = getSource(message, &source);
  if (error != noErr) return error;
  ComponentInstance controller = object.GetController();
  if (id == 'add_') pressKeys(controller, modifierOption);
  if (id == 'adsc') pressKeys(controller, modifierOption | modifierShift);
  if (id == 'rplc') pressKeys(controller, modifierShift);
  return static_cast<OSErr>(MCPaste(controller, source));
}

OSErr trimOrUndo(KMOMovieObject& object, OSType id, ComponentMessage) {
  const OSErr error = checkEditing(object);
  if (error != noErr) return error;
  return static_cast<OSErr>(id == 'trim' ? MCTrimMovieSegment(object.GetController())
                                         : MCUndo(object.GetController()));
}

// The selection goes to the clipboard. What was cut leaves an empty selection behind.
OSErr copyOrCut(KMOMovieObject& object, OSType id, ComponentMessage message) {
  const OSErr error = checkEditing(object);
  if (error != noErr) return error;
  const bool isCut = id == 'cut_';
  const ComponentResult answer = isCut ? MCCut(object.GetController()) : MCCopy(object.GetController());
  const auto part = isAddress(answer) ? Word(answer).to<Movie>() : nullptr;
  if (!part || !ValidateMovie(part)) return noMovieFound;
  const OSErr kept = PutMovieOnScrap_priv(part, 0);
  DisposeMovie_priv(part);
  if (isCut && kept != noErr) {
    MCUndo(object.GetController());  // or nobody would have it any more
  } else if (isCut) {
    selectNothing(object, id, message);
  }
  return kept;
}

// The selection, or the part that the message names.
OSErr clear(KMOMovieObject& object, OSType, ComponentMessage message) {
  OSErr error = object.GetController() ? checkEditing(object) : noErr;
  std::optional<TimeValue> start, end, duration;
  if (error == noErr) error = getTime(object, message, 'sels', &start);
  if (error == noErr && !start) error = getTime(object, message, 'strs', &start);
  if (error == noErr) error = getTime(object, message, 'sele', &end);
  if (error == noErr && !end) error = getTime(object, message, 'ends', &end);
  if (error == noErr && !end) error = getTime(object, message, 'seld', &duration);
  if (error != noErr) return error;
  if (start || end || duration) {
    // One end that is given goes with the other one of the selection, which must not move along here.
    TimeValue oldStart = 0, oldDuration = 0;
    GetMovieSelection_priv(object.movie(), &oldStart, &oldDuration);
    if (!duration && !end) end = oldStart + oldDuration;
    error = object.SetSelection(start.value_or(oldStart), end, duration);
    if (error != noErr) return error;
  }
  if (ComponentInstance controller = object.GetController()) return static_cast<OSErr>(MCClear(controller));
  return ClearMovieSelection_priv(object.movie());
}

OSErr changed(KMOMovieObject& object, OSErr error) {
  if (error == noErr) object.TellMovieItHasBeenChanged(true);
  return error;
}

// A part of another movie, its selection unless the message says otherwise; or nothing for a while.
OSErr insertSegment(KMOMovieObject& object, OSType, ComponentMessage message) {
  OSErr error = object.GetController() ? checkEditing(object) : noErr;
  Movie source = nullptr;
  TimeValue start = 0, time = GetMovieTime_priv(object.movie(), nullptr);
  std::optional<TimeValue> duration;
  if (error == noErr) error = getSource(message, &source);
  if (source) GetMovieSelection_priv(source, &start, &duration.emplace());
  Movie const measured = source ? source : object.movie();
  if (error == noErr) error = getTime(measured, message, 'sels', &start);
  if (error == noErr) error = getTime(measured, message, 'seld', &duration);
  if (error == noErr) error = getTime(object.movie(), message, 'itim', &time);
  if (error != noErr) return error;
  if (!duration) return noSuchParameter;
  return changed(object, source ? InsertMovieSegment_priv(source, object.movie(), start, *duration, time)
                                : InsertEmptyMovieSegment_priv(object.movie(), time, *duration));
}

OSErr scaleSegment(KMOMovieObject& object, OSType, ComponentMessage message) {
  OSErr error = object.GetController() ? checkEditing(object) : noErr;
  TimeValue start = 0, duration = 0;
  std::optional<TimeValue> newDuration;
  GetMovieSelection_priv(object.movie(), &start, &duration);
  if (error == noErr) error = getTime(object, message, 'dura', &newDuration);
  if (error == noErr && !newDuration) error = noSuchParameter;
  if (error == noErr) error = getTime(object.movie(), message, 'segs', &start);
  if (error == noErr) error = getTime(object.movie(), message, 'segd', &duration);
  if (error != noErr) return error;
  return changed(object, ScaleMovieSegment_priv(object.movie(), start, duration, *newDuration));
}

// The picture of a moment goes to the clipboard.
OSErr copyFrame(KMOMovieObject& object, OSType, ComponentMessage message) {
  std::optional<TimeValue> time;
  OSErr error = getTime(object, message, 'time', &time);
  if (error != noErr) return error;
  const MoviesErrorScope steps;
  PicHandle picture =
      GetMoviePict_priv(object.movie(), time.value_or(GetMovieTime_priv(object.movie(), nullptr)));
  if (!picture) return steps.error() != noErr ? steps.error() : OSErr{propertyNotAvailable};
  const auto bytes = reinterpret_cast<Handle>(picture);
  ClearScrap();
  error = PutScrapFlavor('PICT', *bytes, QRMemGetHandleSize(bytes));
  KillPicture(picture);
  return error;
}

// ---- Turning and skewing, about the middle unless a point is given

// A point that is given is one of the window in which the movie is seen.
FixedPoint withoutWindow(Movie movie, const MatrixRecord& own, FixedPoint point) {
  MatrixRecord seen{}, back{};
  GetMovieMatrix_priv(movie, &seen);
  if (seen == own || !InverseMatrix(&seen, &back)) return point;
  TransformFixedPoints(&back, &point, 1);
  TransformFixedPoints(&own, &point, 1);
  return point;
}

// The movie itself turns, and whoever shows it in a window places it anew.
OSErr turn(KMOMovieObject& object, OSType id, ComponentMessage message) {
  MatrixRecord matrix = ownMatrixOf(object.movie());
  // Where that lies now, to the fraction: the box is rounded, and films of odd sizes would wander.
  Rect bounds{};
  GetMovieNaturalBoundsRect_priv(object.movie(), &bounds);
  constexpr Fixed half = 0x8000;
  FixedPoint centre{(bounds.left + bounds.right) * half, (bounds.top + bounds.bottom) * half};
  TransformFixedPoints(&matrix, &centre, 1);
  const FixedPoint middle = centre;
  OSErr error = getOptionalParameter(message, 'regi', 'fpnt', &centre);
  if (error != noErr) return error;
  if (centre.x != middle.x || centre.y != middle.y) centre = withoutWindow(object.movie(), matrix, centre);
  if (id == 'rota') {
    Fixed degrees = 0;
    error = getParameter(message, 'data', 'fixd', &degrees);
    RotateMatrix(&matrix, degrees, centre.x, centre.y);
  } else {
    FixedPoint skew{};
    error = getParameter(message, 'data', 'fpnt', &skew);
    if (error == unsupportedConversion) {
      error = getParameter(message, 'data', 'fixd', &skew.x);
      skew.y = skew.x;
    }
    SkewMatrix(&matrix, skew.x, skew.y, centre.x, centre.y);
  }
  if (error != noErr) return error;
  setOwnMatrixOf(object.movie(), matrix);
  object.TellMovieItHasBeenChanged(false);
  return noErr;
}

constexpr MovieCommand editingRows[] = {
    {'sall', selectAll},  {'snon', selectNothing}, {'sels', select},        {'sets', select},
    {'copy', copyOrCut},  {'cut_', copyOrCut},     {'pste', paste},         {'add_', paste},
    {'adsc', paste},      {'rplc', paste},         {'cler', clear},         {'delt', clear},
    {'trim', trimOrUndo}, {'undo', trimOrUndo},    {'iseg', insertSegment}, {'sseg', scaleSegment},
    {'cfrm', copyFrame},  {'rota', turn},          {'skew', turn},
};

}  // namespace

constinit const std::span<const MovieCommand> editingCommands(editingRows);
