// How a movie plays, and what its controller is set to.
#include "host/drop_error.h"
#include "metadata/user_data.h"
#include "movie/activation.h"
#include "movie/movie.h"
#include "movie/movie_time.h"
#include "movie/play_hints.h"
#include "objectmodel/movie_properties/property.h"

namespace {

// Settings that only a controller has, and the actions that read and set them.
constexpr struct {
  OSType id;
  // The two are called differently: a get action receives the address of a bool to fill, a set
  // action the bool itself.
  ControllerAction get, set;
} switches[] = {{'badg', controllerGetBadge, controllerSetBadge},
                {'drag', controllerGetDrag, controllerSetDrag},
                {'loop', controllerGetLooping, controllerSetLooping},
                {'paln', controllerGetPalindrome, controllerSetPalindrome},
                {'psel', controllerGetPlaysSelection, controllerSetPlaysSelection},
                {'sall', controllerGetAllFrames, controllerSetAllFrames},
                {'keys', controllerGetKeys, controllerSetKeys}};

// Takes the action instead of an identifier, so that getActive can use it with an action that is
// not among the switches.
OSErr getSwitch(KMOMovieObject& object, ComponentMessage message, ControllerAction action) {
  bool isOn = false;
  const OSErr error = object.MyMCDoAction(action, &isOn);
  return error != noErr ? error : setResult(message, 'bool', isOn);
}

OSErr getSwitch(KMOMovieObject& object, OSType id, ComponentMessage message) {
  for (const auto& s : switches) {
    if (s.id == id) return getSwitch(object, message, s.get);
  }
  // Reached when a row of playingRows names getSwitch but its identifier is absent from switches.
  // The two tables have to be extended together.
  return noSuchProperty;
}
OSErr setSwitch(KMOMovieObject& object, OSType id, ComponentMessage message) {
  // Tested before the message is read, so without a controller the answer is noMovieController
  // even if the value is missing too.
  if (!object.GetController()) return noMovieController;
  bool isOn = false;
  const OSErr error = getParameter(message, 'data', 'bool', &isOn);
  if (error != noErr) return error;
  for (const auto& s : switches) {
    if (s.id == id) return object.MyMCDoAction(s.set, isOn);
  }
  return noSuchProperty;
}

constexpr std::uint32_t usesColorTable = 0x8;

OSErr getColorTableUse(KMOMovieObject& object, OSType, ComponentMessage message) {
  std::uint32_t flags = 0;
  const OSErr error = object.MyMCDoAction(controllerGetFlags, &flags);
  return error != noErr ? error : setResult(message, 'bool', (flags & usesColorTable) != 0);
}
OSErr setColorTableUse(KMOMovieObject& object, OSType, ComponentMessage message) {
  bool isUsed = false;
  std::uint32_t flags = 0;
  OSErr error = getParameter(message, 'data', 'bool', &isUsed);
  // The flags are set as a whole, so the present ones are fetched first and one bit is changed.
  // From 0x0B, switching off leaves 0x03, and switching on again gives 0x0B.
  if (error == noErr) error = object.MyMCDoAction(controllerGetFlags, &flags);
  if (error != noErr) return error;
  flags = isUsed ? flags | usesColorTable : flags & ~usesColorTable;
  return object.MyMCDoAction(controllerSetFlags, flags);
}

OSErr getActive(KMOMovieObject& object, OSType, ComponentMessage message) {
  // A controller, when there is one, is asked about its own state; only without it does the movie
  // answer.
  if (object.GetController()) return getSwitch(object, message, controllerIsActive);
  return setResult(message, 'bool', GetMovieActive_priv(object.movie()));
}
OSErr setActive(KMOMovieObject& object, OSType, ComponentMessage message) {
  bool isActive = false;
  const OSErr error = getParameter(message, 'data', 'bool', &isActive);
  if (error != noErr) return error;
  // Unlike the switches, this can be set without a controller. With one, the request goes to the
  // controller and the movie is not set directly from here.
  if (object.GetController()) {
    return object.MyMCDoAction(isActive ? controllerActivate : controllerDeactivate, 0);
  }
  SetMovieActive_priv(object.movie(), isActive);
  return noErr;
}

// ---- The rate

OSErr getRate(KMOMovieObject& object, OSType, ComponentMessage message) {
  return setResult(message, 'fixd', object.MyGetMovieRate());
}
OSErr setRate(KMOMovieObject& object, OSType, ComponentMessage message) {
  Fixed rate = 0;
  const OSErr error = getParameter(message, 'data', 'fixd', &rate);
  // Goes through Play, whose error reaches the client. The preferred rate further down is merely
  // stored and starts nothing.
  return error != noErr ? error : object.Play(rate);
}

OSErr getPreferredRate(KMOMovieObject& object, OSType, ComponentMessage message) {
  return setResult(message, 'fixd', GetMoviePreferredRate_priv(object.movie()));
}
OSErr setPreferredRate(KMOMovieObject& object, OSType, ComponentMessage message) {
  return change<Fixed>(message, 'fixd',
                       [&](Fixed rate) { SetMoviePreferredRate_priv(object.movie(), rate); });
}

OSErr getPlaying(KMOMovieObject& object, OSType, ComponentMessage message) {
  return setResult(message, 'bool', object.IsPlaying());
}
// Playing means going at the preferred rate, and stopping means a rate of 0. As the function
// handed to change returns nothing, the client gets noErr even when Play refuses, unlike with
// 'rate'.
OSErr setPlaying(KMOMovieObject& object, OSType, ComponentMessage message) {
  return change<bool>(message, 'bool', [&](bool plays) {
    dropError("a handler may keep the movie as it is",
              object.Play(plays ? GetMoviePreferredRate_priv(object.movie()) : 0));
  });
}

// ---- What a player keeps with the movie, in one user data item for each setting

template <typename T>
T getStored(KMOMovieObject& object, OSType id) {
  // Cleared first, so that an item that is missing reads as 0, false or the point 0, 0, depending
  // on the type.
  T value{};
  dropError("0 when it was never set",
            PrivateGetUserDataItem_priv(GetMovieUserData_priv(object.movie()), &value, sizeof value, id, 1));
  return value;
}
template <typename T>
OSErr setStored(KMOMovieObject& object, OSType id, T value) {
  UserData userData = GetMovieUserData_priv(object.movie());
  // Leaves at most one item of the type. Removing the first moves the others down, so the index
  // stays 1: of three items two are removed, and the last is overwritten below.
  while (CountUserDataType_priv(userData, id) > 1) {
    if (const OSErr error = RemoveUserData_priv(userData, id, 1)) return error;
  }
  return SetUserDataItem_priv(userData, &value, sizeof value, id, 1);
}

// Kept as a single byte, of which any value but 0 means true. The property's identifier is also
// the type of the user data item.
OSErr getStoredFlag(KMOMovieObject& object, OSType id, ComponentMessage message) {
  return setResult(message, 'bool', getStored<std::uint8_t>(object, id) != 0);
}
OSErr setStoredFlag(KMOMovieObject& object, OSType id, ComponentMessage message) {
  // The function returns an OSErr, so change hands a failure to store on to the client. A bool
  // arrives here as the byte 0 or 1.
  return change<bool>(message, 'bool',
                      [&](bool value) { return setStored<std::uint8_t>(object, id, value); });
}

OSErr getChapterMode(KMOMovieObject& object, OSType id, ComponentMessage message) {
  return setResult(message, 'int8', getStored<std::int8_t>(object, id));
}
OSErr setChapterMode(KMOMovieObject& object, OSType id, ComponentMessage message) {
  return change<std::int8_t>(message, 'int8', [&](std::int8_t mode) { return setStored(object, id, mode); });
}

// In the file, vertical first.
struct StoredPoint {
  // The members are filled and read one by one, so the order of the fields in a Point does not
  // reach the file.
  Big<std::int16_t> v, h;
};
OSErr getPreferredPlace(KMOMovieObject& object, OSType, ComponentMessage message) {
  const auto place = getStored<StoredPoint>(object, 'WLOC');
  return setResult(message, 'GVpt', Point{place.v, place.h});
}
OSErr setPreferredPlace(KMOMovieObject& object, OSType, ComponentMessage message) {
  return change<Point>(message, 'GVpt', [&](Point place) {
    return setStored(object, 'WLOC', StoredPoint{place.v, place.h});
  });
}

OSErr setResizable(KMOMovieObject& object, OSType, ComponentMessage message) {
  constexpr std::uint32_t allowsResizing = 0x80000;
  return change<bool>(message, 'bool', [&](bool value) {
    // The third argument is the mask of hints to change. It names this one bit in both cases, so
    // the other hints stay, and a 0 in the second argument clears it.
    SetMoviePlayHints_priv(object.movie(), value ? allowsResizing : 0, allowsResizing);
  });
}

// The rows with getSwitch need a partner in switches. 'rsiz' has no getter, which leaves the
// question open to somebody else instead of answering it with an error.
constexpr MovieProperty playingRows[] = {
    {'badg', getSwitch, setSwitch},
    {'drag', getSwitch, setSwitch},
    {'loop', getSwitch, setSwitch},
    {'paln', getSwitch, setSwitch},
    {'psel', getSwitch, setSwitch},
    {'sall', getSwitch, setSwitch},
    {'keys', getSwitch, setSwitch},
    {'clut', getColorTableUse, setColorTableUse},
    {'actv', getActive, setActive},
    {'rate', getRate, setRate},
    {'prte', getPreferredRate, setPreferredRate},
    {'?ply', getPlaying, setPlaying},
    {'aclo', getStoredFlag, setStoredFlag},
    {'aqui', getStoredFlag, setStoredFlag},
    {'play', getStoredFlag, setStoredFlag},
    {'chmd', getChapterMode, setChapterMode},
    {'ploc', getPreferredPlace, setPreferredPlace},
    {'rsiz', nullptr, setResizable},
};

}  // namespace

constinit const std::span<const MovieProperty> playingProperties(playingRows);
