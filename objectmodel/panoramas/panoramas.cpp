#include "kinemo/panoramas.h"

#include <algorithm>
#include <cmath>
#include <type_traits>

#include "host/errors.h"
#include "host/memory.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/movies.h"
#include "metadata/user_data.h"
#include "movie/movie.h"

namespace {

constexpr double radiansInDegree = 0.017453292519943334, degreesInRadian = 57.295779513082195;

bool CheckKMVR(KMVRInstance instance) {
  return instance && *instance &&
         QRMemGetHandleSize(reinterpret_cast<Handle>(instance)) == sizeof(**instance) &&
         (*instance)->magic == 'kmvr';
}

// Hands the controller one word.
OSErr act(KMVRInstance instance, std::int16_t action, Word word) {
  if (!CheckKMVR(instance)) return badPanorama;
  (*instance)->lastError = 0;
  MCDoAction((*instance)->controller, action, word);
  // The controller may have closed the panorama.
  return CheckKMVR(instance) ? static_cast<OSErr>((*instance)->lastError) : badPanorama;
}

// Hands the controller a record with parameters.
template <typename... Parameters>
OSErr ask(KMVRInstance instance, std::int16_t action, Parameters... parameters) {
  KMVRInterceptRecord record{{}, action, {}, {}, sizeof...(parameters), {Word(parameters)...}};
  return act(instance, action, &record);
}

// What the controller leaves behind the address that it gets, alone or in a record.
template <typename T>
T get(KMVRInstance instance, std::int16_t action, T value = {}) {
  ask(instance, action, &value);
  return value;
}
template <typename T>
T getDirectly(KMVRInstance instance, std::int16_t action) {
  T value{};
  act(instance, action, &value);
  return value;
}

// ---- Angles: the controller knows only radians

bool usesDegrees(KMVRInstance instance) {
  return CheckKMVR(instance) && (*instance)->units == panoramaDegrees;
}
float toController(KMVRInstance instance, float angle) {
  return usesDegrees(instance) ? static_cast<float>(angle * radiansInDegree) : angle;
}
// Degrees are multiples of 1/65536.
float fromController(KMVRInstance instance, float angle) {
  if (!usesDegrees(instance)) return angle;
  const double steps = std::clamp(angle * degreesInRadian * 65536, -2147483648.0, 2147483647.0);
  return std::isnan(steps) ? 0 : static_cast<float>(static_cast<std::int32_t>(steps)) / 65536;
}
void store(KMVRInstance instance, float angle, float* result) {
  if (result) *result = fromController(instance, angle);
}

OSErr setAngle(KMVRInstance instance, std::int16_t action, float angle) {
  angle = toController(instance, angle);
  return ask(instance, action, &angle);
}
float getAngle(KMVRInstance instance, std::int16_t action) {
  return fromController(instance, get<float>(instance, action));
}
std::int16_t angleToPixel(KMVRInstance instance, std::int16_t action, float angle) {
  angle = toController(instance, angle);
  std::int16_t pixel = 0;
  ask(instance, action, &angle, &pixel);
  return pixel;
}
float pixelToAngle(KMVRInstance instance, std::int16_t action, std::int16_t pixel) {
  float angle = 0;
  const OSErr error = ask(instance, action, pixel, &angle);
  return error == noErr ? fromController(instance, angle) : angle;
}

}  // namespace

// ---- Instances

Track KMVRGetKMVRTrack(Movie movie, std::int32_t index) {
  constexpr std::int32_t byType = matchesMediaType | onlyEnabledTracks;
  if (Track track = GetMovieIndTrackType_priv(movie, index, 'kmvr', byType)) return track;
  if (Track track = GetMovieIndTrackType_priv(movie, 1, 'STpn', byType)) return track;
  // An older kind of panorama is a video that asks for its controller.
  Big<OSType> type = 0;
  PrivateGetUserDataItem_priv(GetMovieUserData_priv(movie), &type, sizeof type, 'ctyp', 1);
  return type == 'stna' ? GetMovieIndTrackType_priv(movie, 1, 'vide', byType) : nullptr;
}

OSErr KMVRGetKMVRInstance(KMVRInstance* instance, Track track, ComponentInstance controller) {
  if (!instance) return badPanorama;
  *instance = nullptr;
  if (!track || !controller) return badPanorama;
  constexpr std::int16_t getInstance = 4255;
  KMVRInterceptRecord record{{}, getInstance, {}, {}, 2, {track, instance}};
  const ComponentResult result = MCDoAction(controller, getInstance, &record);
  return result == 1 ? noErr : result == 0 ? noPanoramaController : badPanorama;
}

OSErr KMVRSetAngularUnits(KMVRInstance instance, std::uint32_t units) {
  if (!CheckKMVR(instance)) return paramErr;
  (*instance)->units = units;
  return noErr;
}
std::int32_t KMVRGetAngularUnits(KMVRInstance instance) {
  return CheckKMVR(instance) ? static_cast<std::int32_t>((*instance)->units) : -1;
}

// ---- Nodes and the view

std::uint32_t KMVRGetCurrentNodeID(KMVRInstance i) { return getDirectly<std::uint32_t>(i, 4241); }
OSType KMVRGetNodeType(KMVRInstance i, std::uint32_t node) {
  OSType type = '????';
  ask(i, 4380, node, &type);
  return type;
}
OSErr KMVRGoToNodeID(KMVRInstance i, std::uint32_t node) { return act(i, 4631, node); }
OSErr KMVRGetNodeInfo(KMVRInstance i, std::uint32_t node, KMAtomContainer* info) {
  Word record[] = {node, info};
  return act(i, 4230, record);
}
OSErr KMVRGetVRWorld(KMVRInstance i, KMAtomContainer* world) { return act(i, 4229, world); }
OSErr KMVRShowDefaultView(KMVRInstance i) { return ask(i, 4256); }
std::int32_t KMVRGetCurrentViewDuration(KMVRInstance i) { return get<std::int32_t>(i, 4302); }
std::uint32_t KMVRGetConstraintStatus(KMVRInstance i) { return get<std::uint32_t>(i, 4610); }
std::uint32_t KMVRGetCurrentMouseMode(KMVRInstance i) { return get<std::uint32_t>(i, 4371); }
OSErr KMVRSetViewState(KMVRInstance i, std::uint32_t type, std::uint32_t state) {
  return ask(i, 4385, type, state);
}
OSErr KMVRGetViewState(KMVRInstance i, std::uint32_t type, Word state) { return ask(i, 4384, type, state); }
std::uint16_t KMVRGetViewStateCount(KMVRInstance i) { return get<std::uint16_t>(i, 4270); }
OSErr KMVRSetViewParameter(KMVRInstance i, std::uint32_t parameter, const void* value, std::uint32_t flags) {
  return ask(i, 8204, parameter, value, flags);
}
OSErr KMVRGetViewParameter(KMVRInstance i, std::uint32_t parameter, void* value, std::uint32_t flags,
                           std::uint32_t* outFlags) {
  return ask(i, 8205, parameter, value, flags, outFlags);
}
OSErr KMVRSetViewCenter(KMVRInstance i, const void* center) { return ask(i, 8195, center); }
OSErr KMVRGetViewCenter(KMVRInstance i, void* center) { return ask(i, 4258, center); }
OSErr KMVRNudge(KMVRInstance i, std::uint32_t direction) { return ask(i, 4257, direction); }
OSErr KMVRInteractionNudge(KMVRInstance i, std::uint32_t direction) { return ask(i, 4370, direction); }

// ---- Angles

OSErr KMVRSetPanAngle(KMVRInstance i, float angle) { return setAngle(i, 8192, angle); }
OSErr KMVRSetTiltAngle(KMVRInstance i, float angle) { return setAngle(i, 8193, angle); }
OSErr KMVRSetFieldOfView(KMVRInstance i, float angle) { return setAngle(i, 8194, angle); }
float KMVRGetPanAngle(KMVRInstance i) { return getAngle(i, 4625); }
float KMVRGetTiltAngle(KMVRInstance i) { return getAngle(i, 4624); }
float KMVRGetFieldOfView(KMVRInstance i) { return getAngle(i, 4623); }
std::int16_t KMVRPanToColumn(KMVRInstance i, float pan) { return angleToPixel(i, 4265, pan); }
std::int16_t KMVRTiltToRow(KMVRInstance i, float tilt) { return angleToPixel(i, 4267, tilt); }
float KMVRColumnToPan(KMVRInstance i, std::int16_t column) { return pixelToAngle(i, 4266, column); }
float KMVRRowToTilt(KMVRInstance i, std::int16_t row) { return pixelToAngle(i, 4264, row); }

OSErr KMVRPtToAngles(KMVRInstance i, Point point, float* pan, float* tilt) {
  struct {
    Word point;
    float pan, tilt;
  } record{point, 0, 0};
  const OSErr error = act(i, 4639, &record);
  if (error != noErr) return error;
  store(i, record.pan, pan);
  store(i, record.tilt, tilt);
  return noErr;
}
struct PlaceAndAngles {
  KMVRCoordinate place;
  float pan, tilt;
};
OSErr KMVRCoordToAngles(KMVRInstance i, const KMVRCoordinate* coordinate, float* pan, float* tilt) {
  if (!coordinate) return paramErr;
  PlaceAndAngles record{*coordinate, 0, 0};
  const OSErr error = act(i, 4242, &record);
  if (error != noErr) return error;
  store(i, record.pan, pan);
  store(i, record.tilt, tilt);
  return noErr;
}
OSErr KMVRAnglesToCoord(KMVRInstance i, float pan, float tilt, KMVRCoordinate* coordinate) {
  PlaceAndAngles record{{}, toController(i, pan), toController(i, tilt)};
  const OSErr error = act(i, 4243, &record);
  if (error == noErr && coordinate) *coordinate = record.place;
  return error;
}
OSErr KMVRWrapAndConstrain(KMVRInstance i, std::uint32_t kind, float value, float* result) {
  return ask(i, 4386, kind, &value, result);
}
OSErr KMVRGetViewingLimits(KMVRInstance i, std::uint32_t kind, float* minimum, float* maximum) {
  return ask(i, 4381, kind, minimum, maximum);
}
OSErr KMVRGetConstraints(KMVRInstance i, std::uint32_t kind, float* minimum, float* maximum) {
  return ask(i, 4382, kind, minimum, maximum);
}
OSErr KMVRSetConstraints(KMVRInstance i, std::uint32_t kind, float minimum, float maximum) {
  return ask(i, 4383, kind, &minimum, &maximum);
}

// ---- The mouse

OSErr KMVRSetMouseOverTracking(KMVRInstance i, bool enable) { return ask(i, 4272, enable); }
bool KMVRGetMouseOverTracking(KMVRInstance i) { return get<std::uint8_t>(i, 4273) != 0; }
OSErr KMVRSetMouseDownTracking(KMVRInstance i, bool enable) { return ask(i, 4274, enable); }
bool KMVRGetMouseDownTracking(KMVRInstance i) { return get<std::uint8_t>(i, 4275) != 0; }
OSErr KMVRMouseEnter(KMVRInstance i, Word a, Word b, Word c) { return ask(i, 8196, a, b, c); }
OSErr KMVRMouseWithin(KMVRInstance i, Word a, Word b, Word c) { return ask(i, 8197, a, b, c); }
OSErr KMVRMouseLeave(KMVRInstance i, Word a, Word b) { return ask(i, 8198, a, b); }
OSErr KMVRMouseDown(KMVRInstance i, Word a, Word b, Word c, Word d, Word e) {
  return ask(i, 8199, a, b, c, d, e);
}
// The controller tells these from the extended ones by the number of parameters.
OSErr KMVRMouseStillDown(KMVRInstance i, Word a, Word b, Word c) { return ask(i, 8200, a, b, c); }
OSErr KMVRMouseUp(KMVRInstance i, Word a, Word b, Word c) { return ask(i, 8201, a, b, c); }
OSErr KMVRMouseStillDownExtended(KMVRInstance i, Word a, Word b, Word c, Word d, Word e) {
  return ask(i, 8200, a, b, c, d, e);
}
OSErr KMVRMouseUpExtended(KMVRInstance i, Word a, Word b, Word c, Word d, Word e) {
  return ask(i, 8201, a, b, c, d, e);
}
OSErr KMVRReplaceCursor(KMVRInstance i, Word cursors) { return act(i, 4254, cursors); }

// ---- Hot spots

OSErr KMVRPtToHotSpotID(KMVRInstance i, Point point, std::uint32_t* hotSpot) {
  return ask(i, 4638, point, hotSpot);
}
OSErr KMVRGetHotSpotType(KMVRInstance i, std::uint32_t hotSpot, OSType* type) {
  return ask(i, 8203, hotSpot, type);
}
std::uint32_t KMVRGetVisibleHotSpots(KMVRInstance i, Handle hotSpots) {
  KMVRInterceptRecord record{{}, 4244, {}, {}, 2, {hotSpots}};
  return act(i, 4244, &record) == noErr ? record.parameters[1].to<std::uint32_t>() : 0;
}
OSErr KMVRGetHotSpotRegion(KMVRInstance i, std::uint32_t hotSpot, Word region) {
  return ask(i, 4245, hotSpot, region);
}
OSErr KMVREnableHotSpot(KMVRInstance i, std::uint32_t selectBy, std::uint32_t value, bool enable) {
  return ask(i, 4248, selectBy, value, enable);
}
OSErr KMVRTriggerHotSpot(KMVRInstance i, std::uint32_t hotSpot, KMAtomContainer nodeInfo, KMAtom atom) {
  return ask(i, 8202, hotSpot, nodeInfo, atom);
}

// ---- Procedures

OSErr KMVRInstallInterceptProc(KMVRInstance i, std::uint32_t selector, KMVRInterceptUPP procedure,
                               Word refCon, std::uint32_t flags) {
  return ask(i, 4233, selector, procedure, refCon, flags, i);
}
OSErr KMVRCallInterceptedProc(KMVRInstance i, KMVRInterceptRecord* record) { return act(i, 4234, record); }
OSErr KMVRSetEnteringNodeProc(KMVRInstance i, KMVREnteringNodeUPP procedure, Word refCon,
                              std::uint32_t flags) {
  return ask(i, 4645, procedure, refCon, flags);
}
OSErr KMVRSetLeavingNodeProc(KMVRInstance i, KMVRLeavingNodeUPP procedure, Word refCon, std::uint32_t flags) {
  return ask(i, 4644, procedure, refCon, flags);
}
OSErr KMVRSetMouseOverHotSpotProc(KMVRInstance i, KMVRMouseOverHotSpotUPP procedure, Word refCon,
                                  std::uint32_t flags) {
  return ask(i, 4646, procedure, refCon, flags);
}
OSErr KMVRSetPrescreenImagingCompleteProc(KMVRInstance i, KMVRImagingCompleteUPP procedure, Word refCon,
                                          std::uint32_t flags) {
  Word record[] = {procedure, refCon, flags, i};
  return act(i, 4214, record);
}
OSErr KMVRSetBackBufferImagingProc(KMVRInstance i, KMVRBackBufferImagingUPP procedure,
                                   std::uint16_t areaCount, Word areas, Word refCon) {
  return ask(i, 4389, procedure, refCon, areaCount, areas);
}

// ---- Drawing

OSErr KMVRBeginUpdateStream(KMVRInstance i, std::uint32_t mode) { return act(i, 4612, mode); }
OSErr KMVRUpdate(KMVRInstance i, std::uint32_t mode) { return act(i, 4613, mode); }
OSErr KMVREndUpdateStream(KMVRInstance i) { return act(i, 4614, 0); }
OSErr KMVRSetVisible(KMVRInstance i, bool visible) { return act(i, 4162, visible); }
bool KMVRGetVisible(KMVRInstance i) { return getDirectly<std::uint8_t>(i, 4163) != 0; }
OSErr KMVRSetImagingProperty(KMVRInstance i, std::uint32_t mode, std::uint32_t property, Word value) {
  return ask(i, 4176, mode, property, value);
}
OSErr KMVRGetImagingProperty(KMVRInstance i, std::uint32_t mode, std::uint32_t property, void* value) {
  return ask(i, 4177, mode, property, value);
}
OSErr KMVRGetAvailableResolutions(KMVRInstance i, Word resolutions) { return act(i, 4208, resolutions); }
OSErr KMVRGetBackBufferMemInfo(KMVRInstance i, Word a, Word b, Word c, Word d, Word e, Word f) {
  return ask(i, 4304, a, b, c, d, e, f);
}
OSErr KMVRSetBackBufferPrefs(KMVRInstance i, Word a, Word b, Word c, Word d) {
  return ask(i, 4305, a, b, c, d);
}
OSErr KMVRGetBackBufferSettings(KMVRInstance i, Word a, Word b, Word c, Word d) {
  return ask(i, 4306, a, b, c, d);
}
OSErr KMVRRefreshBackBuffer(KMVRInstance i, std::uint32_t flags) { return ask(i, 4232, flags); }

// ---- Transitions, interaction and animation

OSErr KMVRSetTransitionProperty(KMVRInstance i, std::uint32_t transition, std::uint32_t property,
                                std::int32_t value) {
  return ask(i, 4246, transition, property, value);
}
OSErr KMVREnableTransition(KMVRInstance i, std::uint32_t transition, bool enable) {
  return ask(i, 4247, transition, enable);
}
OSErr KMVRSetInteractionProperty(KMVRInstance i, std::uint32_t property, Word value) {
  Word record[] = {property, value};
  return act(i, 4387, record);
}
OSErr KMVRGetInteractionProperty(KMVRInstance i, std::uint32_t property, void* value) {
  Word record[] = {property, value};
  return act(i, 4388, record);
}
OSErr KMVRSetFrameRate(KMVRInstance i, float rate) { return ask(i, 4281, &rate); }
float KMVRGetFrameRate(KMVRInstance i) { return get<float>(i, 4282); }
OSErr KMVRSetViewRate(KMVRInstance i, float rate) { return ask(i, 4295, &rate); }
float KMVRGetViewRate(KMVRInstance i) { return get<float>(i, 4296); }
OSErr KMVREnableViewAnimation(KMVRInstance i, bool enable) { return ask(i, 4288, enable); }
bool KMVRGetViewAnimation(KMVRInstance i) { return get<std::int32_t>(i, 4290) > 0; }
OSErr KMVREnableFrameAnimation(KMVRInstance i, bool enable) { return ask(i, 4287, enable); }
bool KMVRGetFrameAnimation(KMVRInstance i) { return get<std::int32_t>(i, 4289) > 0; }
OSErr KMVRSetViewCurrentTime(KMVRInstance i, std::int32_t time) { return ask(i, 4298, time); }
std::int32_t KMVRGetViewCurrentTime(KMVRInstance i) { return get<std::int32_t>(i, 4297); }
OSErr KMVRSetControlSetting(KMVRInstance i, std::uint32_t setting, Word value) {
  return ask(i, 4284, setting, value);
}
OSErr KMVRGetControlSetting(KMVRInstance i, std::uint32_t setting, void* value) {
  return ask(i, 4283, setting, value);
}
OSErr KMVRSetAnimationSetting(KMVRInstance i, std::uint32_t setting, Word value) {
  return ask(i, 4286, setting, value);
}
OSErr KMVRGetAnimationSetting(KMVRInstance i, std::uint32_t setting, void* value) {
  return ask(i, 4285, setting, value);
}
