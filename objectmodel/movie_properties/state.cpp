// What the object itself keeps for its clients, and what can be edited.
#include "movie/movie.h"
#include "objectmodel/movie_properties/property.h"

namespace {

// Answers what the object keeps beside its movie, such as search flags, status and cue points, and
// what its controller allows to be edited. Setters built on change touch the object only after the
// new value was read. Balloon help is kept the other way round, as a flag for hiding it, so getter
// and setter both negate. Whether the movie has changed is read from the movie but set through the
// object. The states of editing are asked from the controller anew each time, and nothing of them
// is kept here.
OSErr getBalloonHelp(KMOMovieObject& object, OSType, ComponentMessage message) {
  return setResult(message, 'bool', !object.hidesBalloonHelp);
}
OSErr setBalloonHelp(KMOMovieObject& object, OSType, ComponentMessage message) {
  return change<bool>(message, 'bool', [&](bool value) { object.hidesBalloonHelp = !value; });
}

OSErr getChanged(KMOMovieObject& object, OSType, ComponentMessage message) {
  return setResult(message, 'bool', HasMovieChanged_priv(object.movie()));
}
OSErr setChanged(KMOMovieObject& object, OSType, ComponentMessage message) {
  return change<bool>(message, 'bool', [&](bool value) { object.SetMovieChanged(value); });
}

// ---- How text is searched

std::uint32_t findTextFlag(OSType id) { return id == 'fcse' ? 0x2 : id == 'frev' ? 0x4 : 0x8; }

OSErr getFindText(KMOMovieObject& object, OSType id, ComponentMessage message) {
  return setResult(message, 'bool', (object.findTextFlags & findTextFlag(id)) != 0);
}
OSErr setFindText(KMOMovieObject& object, OSType id, ComponentMessage message) {
  return change<bool>(message, 'bool', [&](bool value) {
    // Clears the bit in both cases and then sets it if wanted, so the other flags stay: from 0x6,
    // switching 'fcse' off leaves 0x4.
    object.findTextFlags &= ~findTextFlag(id);
    if (value) object.findTextFlags |= findTextFlag(id);
  });
}

// ---- How far the movie has arrived

OSErr getAnnounced(KMOMovieObject& object, OSType, ComponentMessage message) {
  return setResult(message, 'bool', object.states().areAnnounced());
}
OSErr setAnnounced(KMOMovieObject& object, OSType, ComponentMessage message) {
  return change<bool>(message, 'bool', [&](bool value) { object.states().setAnnounced(value); });
}
OSErr getNetworkState(KMOMovieObject& object, OSType, ComponentMessage message) {
  return setResult(message, 'long', object.states().networkState());
}
OSErr getReadyState(KMOMovieObject& object, OSType, ComponentMessage message) {
  return setResult(message, 'long', object.states().readyState());
}

OSErr getStatusCode(KMOMovieObject& object, OSType, ComponentMessage message) {
  return setResult(message, 'shor', object.statusCode);
}
OSErr getStatusText(KMOMovieObject& object, OSType, ComponentMessage message) {
  // No type is named here, unlike in the other getters; this form of setResult takes the text
  // alone.
  return setResult(message, object.statusText);
}

// ---- Cue points

OSErr getCuePoints(KMOMovieObject& object, OSType, ComponentMessage message) {
  const auto times = object.callbacks()->GetCallbackTimes();
  // Having no array at all is reported as a lack of memory.
  return times ? setResult(message, 'mrar', times) : memFullErr;
}
OSErr setCuePoints(KMOMovieObject& object, OSType, ComponentMessage message) {
  // Held in an Owned, so the array from the message is let go on both ways out, after an error as
  // well as after it was handed on.
  Owned<MRArrayRef> times;
  const OSErr error = getParameter(message, 'data', 'mrar', &times);
  return error != noErr ? error : object.callbacks()->SetCallbackTimes(times);
}

// ---- Editing

// Without a controller everything is possible, but nothing can be undone.
OSErr getEditState(KMOMovieObject& object, OSType id, ComponentMessage message) {
  ComponentInstance controller = object.GetController();
  if (!controller) return setResult(message, 'bool', id != 'und?');
  std::uint32_t flags = 0;
  // The component call answers with a wider type, so its result is narrowed before it is compared
  // and returned.
  const auto error = static_cast<OSErr>(MCGetControllerInfo(controller, &flags));
  if (error != noErr) return error;
  // One call delivers all the flags, and this table picks the bit that belongs to the identifier.
  // A new state needs a row here as well as in stateRows, or it ends in noSuchProperty.
  constexpr struct {
    OSType id;
    std::uint32_t flag;
  } states[] = {{'und?', controllerCanUndo},  {'cut?', controllerCanCut},   {'cpy?', controllerCanCopy},
                {'pst?', controllerCanPaste}, {'clr?', controllerCanClear}, {'edit', controllerCanEdit}};
  for (const auto& state : states) {
    if (state.id == id) return setResult(message, 'bool', (flags & state.flag) != 0);
  }
  return noSuchProperty;
}
OSErr setEditing(KMOMovieObject& object, OSType, ComponentMessage message) {
  ComponentInstance controller = object.GetController();
  // Reading 'edit' works without a controller, but setting it does not, because the switch is the
  // controller's own.
  if (!controller) return noMovieController;
  bool isEnabled = false;
  const OSErr error = getParameter(message, 'data', 'bool', &isEnabled);
  return error != noErr ? error : static_cast<OSErr>(MCEnableEditing(controller, isEnabled));
}

// A missing setter and isReadOnly differ: NULL leaves the property to somebody else who may know
// it, while isReadOnly settles the matter with an error.
constexpr MovieProperty stateRows[] = {
    {'balo', getBalloonHelp, setBalloonHelp}, {'drty', getChanged, setChanged},
    {'fcse', getFindText, setFindText},       {'frev', getFindText, setFindText},
    {'fwrp', getFindText, setFindText},       {'dome', getAnnounced, setAnnounced},
    {'nsta', getNetworkState, nullptr},       {'rsta', getReadyState, nullptr},
    {'scod', getStatusCode, isReadOnly},      {'stts', getStatusText, isReadOnly},
    {'tmcb', getCuePoints, setCuePoints},     {'cpy?', getEditState, nullptr},
    {'cut?', getEditState, nullptr},          {'pst?', getEditState, nullptr},
    {'clr?', getEditState, nullptr},          {'und?', getEditState, nullptr},
    {'edit', getEditState, setEditing},
};

}  // namespace

constinit const std::span<const MovieProperty> stateProperties(stateRows);
