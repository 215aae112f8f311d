// Selecting and editing, which is the controller's business, and turning the picture.
#include "host/clock.h"
#include "host/events.h"
#include "kinemo/matrices.h"
#include "kinemo/times.h"
#include "movie/layers.h"
#include "movie/movie.h"
#include "movie/movie_regions.h"
#include "movie/movie_time.h"
#include "objectmodel/movie_commands/command.h"
#include "objectmodel/movie_lookups.h"
#include "objectmodel/movie_times.h"

namespace {

constexpr OSErr editingIsOff = -9995;

// Whether the controller, which must be there, lets the movie be edited.
OSErr checkEditing(KMOMovieObject& object) {
  ComponentInstance controller = object.GetController();
  if (!controller) return noMovieController;
  return MCIsEditingEnabled(controller) > 0 ? noErr : editingIsOff;
}

OSErr getTime(KMOMovieObject& object, ComponentMessage message, OSType name, std::optional<TimeValue>* time) {
  TimeRecord read = timeOfMovie(object.movie(), 0);
  const OSErr error = GetComponentMessageTimeParameter(message, name, &read);
  if (error == noErr) *time = static_cast<TimeValue>(read.value);
  return error == noSuchParameter ? noErr : error;
}

// ---- The selection

OSErr selectAll(KMOMovieObject& object, OSType, ComponentMessage) {
  object.SetSelection(0, GetMovieDuration_priv(object.movie()), std::nullopt);
  return noErr;
}
OSErr selectNothing(KMOMovieObject& object, OSType, ComponentMessage) {
  const TimeValue now = GetMovieTime_priv(object.movie(), nullptr);
  object.SetSelection(now, now, std::nullopt);
  return noErr;
}
OSErr select(KMOMovieObject& object, OSType, ComponentMessage message) {
  std::optional<TimeValue> start, end, duration;
  getTime(object, message, 'sels', &start);
  getTime(object, message, 'sele', &end);
  getTime(object, message, 'seld', &duration);
  object.SetSelection(start, end, duration);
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

// ---- Turning and skewing, about the middle unless a point is given

OSErr turn(KMOMovieObject& object, OSType id, ComponentMessage message) {
  Rect box{};
  GetMovieBox_priv(object.movie(), &box);
  constexpr Fixed half = 0x8000;
  FixedPoint centre{(box.left + box.right - 1) * half, (box.top + box.bottom - 1) * half};
  OSErr error = getOptionalParameter(message, 'regi', 'fpnt', &centre);
  if (error != noErr) return error;
  MatrixRecord matrix{};
  GetMovieMatrix_priv(object.movie(), &matrix);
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
  SetMovieMatrix_priv(object.movie(), &matrix);
  object.TellMovieItHasBeenChanged(false);
  return noErr;
}

constexpr MovieCommand rows[] = {
    {'sall', selectAll},  {'snon', selectNothing}, {'sels', select}, {'add_', paste},
    {'adsc', paste},      {'rplc', paste},         {'pste', paste},  {'trim', trimOrUndo},
    {'undo', trimOrUndo}, {'rota', turn},          {'skew', turn},
};

}  // namespace

constinit const std::span<const MovieCommand> editingCommands(rows);
