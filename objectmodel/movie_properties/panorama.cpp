// Where a panorama is looked at, and how far one can look.
#include "kinemo/panoramas.h"
#include "objectmodel/movie_commands/command.h"
#include "objectmodel/movie_properties/property.h"
#include "objectmodel/panoramas/panorama_world.h"

namespace {

// Reads and changes where a panorama looks, through a table of properties and a table of commands
// that pair identifiers with functions. Each function gets the panorama or its world from the
// movie object, and those that cannot work without it answer noPanoramaController. One function
// often serves several identifiers and uses the one it is handed to choose the angle, limit, speed
// or movement. The functions for view angles, and navigateTo, hold an InRadians while they work,
// so that the client's own units are back when they return.
constexpr float radiansInDegree = 0.017453292519943334F, degreesInRadian = 57.295779513082195F;

// Objects count in degrees and the calls below in radians, whatever the client has set.
class InRadians {
 public:
  // The client's units are read in the initializer list, before the body overwrites them. Read any
  // later, they would be radians already, and the destructor would put back the wrong ones.
  explicit InRadians(KMVRInstance panorama) : panorama_(panorama), units_(KMVRGetAngularUnits(panorama)) {
    KMVRSetAngularUnits(panorama, panoramaRadians);
  }
  // Runs on each way out of the function that holds the object, early errors included, so no
  // return needs to restore the units by hand.
  ~InRadians() { KMVRSetAngularUnits(panorama_, static_cast<std::uint32_t>(units_)); }
  InRadians(const InRadians&) = delete;
  InRadians& operator=(const InRadians&) = delete;

 private:
  KMVRInstance panorama_;
  std::int32_t units_;
};

OSErr getIsPanorama(KMOMovieObject& object, OSType, ComponentMessage message) {
  // A movie without a panorama is answered with false and not with an error, so a client can ask
  // this of an ordinary movie before it uses the other properties.
  return setResult(message, 'bool', object.GetVRInstance() != nullptr);
}

// ---- Nodes

OSErr getCurrentNode(KMOMovieObject& object, OSType, ComponentMessage message) {
  KMVRInstance panorama = object.GetVRInstance();
  return panorama ? setResult(message, 'ui32', KMVRGetCurrentNodeID(panorama)) : noPanoramaController;
}
OSErr setCurrentNode(KMOMovieObject& object, OSType, ComponentMessage message) {
  KMVRInstance panorama = object.GetVRInstance();
  if (!panorama) return noPanoramaController;
  std::uint32_t node = 0;
  OSErr error = getParameter(message, 'data', 'ui32', &node);
  // Two cases leave here. A failed read returns its error, and a node that is already the current
  // one returns noErr without a jump or an update.
  if (error != noErr || node == KMVRGetCurrentNodeID(panorama)) return error;
  error = KMVRGoToNodeID(panorama, node);
  // What is returned is the error of the jump, which the update leaves as it was.
  KMVRUpdate(panorama, 0);
  return error;
}
OSErr getDefaultNode(KMOMovieObject& object, OSType, ComponentMessage message) {
  // Read from the world and not from the running instance, so the answer does not follow the node
  // that is shown now.
  KMAtomContainer world = object.GetVRWorld();
  return world ? setResult(message, 'ui32', readDefaultNodeID(world)) : noPanoramaController;
}

// ---- The view

std::uint32_t viewParameter(OSType id) {
  // Whatever is neither pan nor tilt becomes the field of view. The table sends only 'fov ' that
  // way, and a new angle would need a branch of its own.
  return id == 'pan ' ? panoramaViewPan : id == 'tlt ' ? panoramaViewTilt : panoramaViewFieldOfView;
}
OSErr getAngle(KMOMovieObject& object, OSType id, ComponentMessage message) {
  KMVRInstance panorama = object.GetVRInstance();
  if (!panorama) return noPanoramaController;
  const InRadians units(panorama);
  float angle = 0;
  const OSErr error = KMVRGetViewParameter(panorama, viewParameter(id), &angle, 0, nullptr);
  return error != noErr ? error : setResult(message, 'sing', angle * degreesInRadian);
}
OSErr setAngle(KMOMovieObject& object, OSType id, ComponentMessage message) {
  KMVRInstance panorama = object.GetVRInstance();
  if (!panorama) return noPanoramaController;
  const InRadians units(panorama);
  float angle = 0;
  bool isRelative = false;
  OSErr error = getParameter(message, 'data', 'sing', &angle);
  // isRelative starts as false, so a message without 'rel?' sets the angle itself instead of
  // adding to it.
  if (error == noErr) error = getOptionalParameter(message, 'rel?', 'bool', &isRelative);
  if (error != noErr) return error;
  // Converted whether it is an angle or a difference: 90 becomes about 1.5708, and a relative 10
  // about 0.1745.
  angle *= radiansInDegree;
  return KMVRSetViewParameter(panorama, viewParameter(id), &angle, isRelative ? 1 : 0);
}

OSErr getHotSpotsShown(KMOMovieObject& object, OSType, ComponentMessage message) {
  KMVRInstance panorama = object.GetVRInstance();
  std::uint32_t areShown = 0;
  const OSErr error = panorama ? KMVRGetViewParameter(panorama, panoramaViewHotSpots, &areShown, 0, nullptr)
                               : noPanoramaController;
  return error != noErr ? error : setResult(message, 'bool', areShown != 0);
}
OSErr setHotSpotsShown(KMOMovieObject& object, OSType, ComponentMessage message) {
  KMVRInstance panorama = object.GetVRInstance();
  if (!panorama) return noPanoramaController;
  bool areShown = false;
  const OSErr error = getParameter(message, 'data', 'bool', &areShown);
  // The value itself stands in the place of its address.
  return error != noErr
             ? error
             : KMVRSetViewParameter(panorama, panoramaViewHotSpots, Word(areShown).to<const void*>(), 0);
}

// ---- Limits and speeds

std::uint32_t kindOfLimit(OSType id) {
  return id == 'pann' || id == 'panx'   ? panoramaPan
         : id == 'tltn' || id == 'tltx' ? panoramaTilt
                                        : panoramaFieldOfView;
}
// Looks at the last letter of the identifier, which is its lowest byte: 'pann' ends in 'n' and is
// a minimum, 'panx' is a maximum. Identifiers for new limits must keep to this ending.
bool isMinimum(OSType id) { return (id & 0xFF) == 'n'; }

OSErr getLimit(KMOMovieObject& object, OSType id, ComponentMessage message) {
  KMVRInstance panorama = object.GetVRInstance();
  float minimum = 0, maximum = 0;
  const OSErr error =
      panorama ? KMVRGetConstraints(panorama, kindOfLimit(id), &minimum, &maximum) : noPanoramaController;
  return error != noErr ? error
                        : setResult(message, 'sing', (isMinimum(id) ? minimum : maximum) * degreesInRadian);
}
OSErr setLimit(KMOMovieObject& object, OSType id, ComponentMessage message) {
  KMVRInstance panorama = object.GetVRInstance();
  if (!panorama) return noPanoramaController;
  float limit = 0, minimum = 0, maximum = 0;
  bool isRelative = false;
  OSErr error = getParameter(message, 'data', 'sing', &limit);
  if (error == noErr) error = getOptionalParameter(message, 'rel?', 'bool', &isRelative);
  // Both ends are fetched although one changes, because they can only be set as a pair. The other
  // end goes back as it was read.
  if (error == noErr) error = KMVRGetConstraints(panorama, kindOfLimit(id), &minimum, &maximum);
  if (error != noErr) return error;
  // A reference, so that the assignment below lands in the variable that is then handed to
  // KMVRSetConstraints. A copy would leave both limits unchanged.
  float& changed = isMinimum(id) ? minimum : maximum;
  changed = limit * radiansInDegree + (isRelative ? changed : 0);
  return KMVRSetConstraints(panorama, kindOfLimit(id), minimum, maximum);
}

std::uint32_t speedProperty(OSType id) { return id == 'vrps' ? 3 : 4; }
OSErr getSpeed(KMOMovieObject& object, OSType id, ComponentMessage message) {
  KMVRInstance panorama = object.GetVRInstance();
  std::int32_t speed = 0;
  const OSErr error =
      panorama ? KMVRGetInteractionProperty(panorama, speedProperty(id), &speed) : noPanoramaController;
  return error != noErr ? error : setResult(message, 'long', speed);
}
OSErr setSpeed(KMOMovieObject& object, OSType id, ComponentMessage message) {
  KMVRInstance panorama = object.GetVRInstance();
  if (!panorama) return noPanoramaController;
  std::int32_t speed = 0;
  const OSErr error = getParameter(message, 'data', 'long', &speed);
  return error != noErr ? error : KMVRSetInteractionProperty(panorama, speedProperty(id), speed);
}

// A row added here for a shared function also needs a look at viewParameter, kindOfLimit or
// speedProperty, since their last branch takes every identifier they do not name.
constexpr MovieProperty panoramaRows[] = {
    {'isvr', getIsPanorama, isReadOnly},
    {'cnod', getCurrentNode, setCurrentNode},
    {'dnod', getDefaultNode, isReadOnly},
    {'pan ', getAngle, setAngle},
    {'tlt ', getAngle, setAngle},
    {'fov ', getAngle, setAngle},
    {'vrhs', getHotSpotsShown, setHotSpotsShown},
    {'pann', getLimit, setLimit},
    {'panx', getLimit, setLimit},
    {'tltn', getLimit, setLimit},
    {'tltx', getLimit, setLimit},
    {'fovn', getLimit, setLimit},
    {'fovx', getLimit, setLimit},
    {'vrps', getSpeed, setSpeed},
    {'vrzr', getSpeed, setSpeed},
};

// ---- Going elsewhere

// Angles that the message does not name stay as they are.
OSErr navigateTo(KMOMovieObject& object, OSType, ComponentMessage message) {
  KMVRInstance panorama = object.GetVRInstance();
  if (!panorama) return noPanoramaController;
  // Has to come before the current angles are read into the array below, or they would be in the
  // client's units and the sums would mix degrees with radians.
  const InRadians units(panorama);
  bool isRelative = false, hasTransition = false;
  OSErr error = getOptionalParameter(message, 'rel?', 'bool', &isRelative);
  if (error == noErr) error = getOptionalParameter(message, 'trn?', 'bool', &hasTransition);
  if (error != noErr) return error;

  // Starts with the current angles, which is how an angle the message leaves out is kept. The
  // setters at the end pick rows by index, 0 for pan, 1 for tilt and 2 for field of view, so the
  // order matters.
  struct {
    OSType name;
    std::uint32_t kind;
    float angle;
  } angles[] = {{'pan ', panoramaPan, KMVRGetPanAngle(panorama)},
                {'tlt ', panoramaTilt, KMVRGetTiltAngle(panorama)},
                {'fov ', panoramaFieldOfView, KMVRGetFieldOfView(panorama)}};
  for (auto& a : angles) {
    float wanted = 0;
    error = getParameter(message, a.name, 'sing', &wanted);
    // With the pan at 0.5 and a wanted 10, a relative message gives 0.1745 + 0.5 = 0.6745, and an
    // absolute one 0.1745.
    if (error == noErr) a.angle = wanted * radiansInDegree + (isRelative ? a.angle : 0);
    // A missing angle is no error, but one that cannot be read ends the command. The view has not
    // moved by then, because the loop writes to the array only.
    if (error != noErr && error != noSuchParameter) return error;
    KMVRWrapAndConstrain(panorama, a.kind, a.angle, &a.angle);
  }

  constexpr std::uint32_t swing = 1;
  constexpr struct {
    OSType name;
    std::uint32_t property;
  } transitions[] = {{'trdr', 2}, {'trsp', 1}};
  for (const auto& t : transitions) {
    std::int32_t value = 0;
    error = getParameter(message, t.name, 'long', &value);
    if (error == noSuchParameter) continue;
    if (error == noErr) error = KMVRSetTransitionProperty(panorama, swing, t.property, value);
    if (error != noErr) return error;
    // Naming a direction or a speed is enough to ask for the transition, even when 'trn?' was
    // absent or false.
    hasTransition = true;
  }
  // Called with false as well, so that a transition enabled by an earlier command does not last
  // into this one. It comes before the angles are set, to be in force when they change.
  error = KMVREnableTransition(panorama, swing, hasTransition);
  if (error != noErr) return error;
  KMVRSetTiltAngle(panorama, angles[1].angle);
  KMVRSetFieldOfView(panorama, angles[2].angle);
  KMVRSetPanAngle(panorama, angles[0].angle);
  KMVRUpdate(panorama, 0);
  return noErr;
}

OSErr move(KMOMovieObject& object, OSType command, ComponentMessage message) {
  KMVRInstance panorama = object.GetVRInstance();
  if (!panorama) return noPanoramaController;
  constexpr std::uint32_t previousNode = 0x80000000;
  if (command == 'gobk') return KMVRGoToNodeID(panorama, previousNode);
  if (command == 'nudg') {
    // 'wher' is a whole number for a nudge and a fraction for a zoom, so each command reads it
    // with its own type. Without it a nudge goes in direction 0.
    std::uint32_t direction = 0;
    const OSErr error = getOptionalParameter(message, 'wher', 'ui32', &direction);
    return error != noErr ? error : KMVRNudge(panorama, direction);
  }
  // Passed where setAngle passes 0 or 1, to have the value taken as a factor. A factor has no
  // unit, so no InRadians is needed here.
  constexpr std::uint32_t zooming = 6;
  float factor = 1;
  const OSErr error = getOptionalParameter(message, 'wher', 'sing', &factor);
  return error != noErr ? error : KMVRSetViewParameter(panorama, panoramaViewFieldOfView, &factor, zooming);
}

constexpr MovieCommand commands[] = {{'goto', navigateTo}, {'gobk', move}, {'nudg', move}, {'zoom', move}};

}  // namespace

// The span refers to a table that lives as long as the program. With constinit it is filled before
// any code runs, so initializers elsewhere can already use it.
constinit const std::span<const MovieProperty> panoramaProperties(panoramaRows);
constinit const std::span<const MovieCommand> panoramaCommands(commands);
