#include "kinemo/panoramas.h"

#include <algorithm>
#include <cmath>
#include <type_traits>

#include "host/drop_error.h"
#include "host/errors.h"
#include "host/memory.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/movies.h"
#include "kinemo/panorama_actions.h"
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
  return std::isnan(steps) ? 0 : static_cast<float>(std::llround(steps)) / 65536;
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
  // Of the older kinds there is one, or whoever asks for one after the other would never come to an end.
  if (index > 1) return nullptr;
  if (Track track = GetMovieIndTrackType_priv(movie, 1, 'STpn', byType)) return track;
  // Some are a video that asks for its controller.
  Big<OSType> type = 0;
  dropError("most movies have none",
            PrivateGetUserDataItem_priv(GetMovieUserData_priv(movie), &type, sizeof type, 'ctyp', 1));
  return type == 'stna' ? GetMovieIndTrackType_priv(movie, 1, 'vide', byType) : nullptr;
}

OSErr KMVRGetKMVRInstance(KMVRInstance* instance, Track track, ComponentInstance controller) {
  if (!instance) return badPanorama;
  *instance = nullptr;
  if (!track || !controller) return badPanorama;
  KMVRInterceptRecord record{{}, panoramaGetInstance, {}, {}, 2, {track, instance}};
  const ComponentResult result = MCDoAction(controller, panoramaGetInstance, &record);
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

std::uint32_t KMVRGetCurrentNodeID(KMVRInstance i) {
  return getDirectly<std::uint32_t>(i, panoramaGetCurrentNodeID);
}
OSType KMVRGetNodeType(KMVRInstance i, std::uint32_t node) {
  OSType type = '????';
  ask(i, panoramaGetNodeType, node, &type);
  return type;
}
OSErr KMVRGoToNodeID(KMVRInstance i, std::uint32_t node) { return act(i, panoramaGoToNodeID, node); }
OSErr KMVRGetNodeInfo(KMVRInstance i, std::uint32_t node, KMAtomContainer* info) {
  Word record[] = {node, info};
  return act(i, panoramaGetNodeInfo, record);
}
OSErr KMVRGetVRWorld(KMVRInstance i, KMAtomContainer* world) { return act(i, panoramaGetVRWorld, world); }
OSErr KMVRShowDefaultView(KMVRInstance i) { return ask(i, panoramaShowDefaultView); }
std::int32_t KMVRGetCurrentViewDuration(KMVRInstance i) {
  return get<std::int32_t>(i, panoramaGetCurrentViewDuration);
}
std::uint32_t KMVRGetConstraintStatus(KMVRInstance i) {
  return get<std::uint32_t>(i, panoramaGetConstraintStatus);
}
std::uint32_t KMVRGetCurrentMouseMode(KMVRInstance i) {
  return get<std::uint32_t>(i, panoramaGetCurrentMouseMode);
}
OSErr KMVRSetViewState(KMVRInstance i, std::uint32_t type, std::uint32_t state) {
  return ask(i, panoramaSetViewState, type, state);
}
OSErr KMVRGetViewState(KMVRInstance i, std::uint32_t type, Word state) {
  return ask(i, panoramaGetViewState, type, state);
}
std::uint16_t KMVRGetViewStateCount(KMVRInstance i) {
  return get<std::uint16_t>(i, panoramaGetViewStateCount);
}
OSErr KMVRSetViewParameter(KMVRInstance i, std::uint32_t parameter, const void* value, std::uint32_t flags) {
  return ask(i, panoramaSetViewParameter, parameter, value, flags);
}
OSErr KMVRGetViewParameter(KMVRInstance i, std::uint32_t parameter, void* value, std::uint32_t flags,
                           std::uint32_t* outFlags) {
  return ask(i, panoramaGetViewParameter, parameter, value, flags, outFlags);
}
OSErr KMVRSetViewCenter(KMVRInstance i, const void* center) { return ask(i, panoramaSetViewCenter, center); }
OSErr KMVRGetViewCenter(KMVRInstance i, void* center) { return ask(i, panoramaGetViewCenter, center); }
OSErr KMVRNudge(KMVRInstance i, std::uint32_t direction) { return ask(i, panoramaNudge, direction); }
OSErr KMVRInteractionNudge(KMVRInstance i, std::uint32_t direction) {
  return ask(i, panoramaInteractionNudge, direction);
}

// ---- Angles

OSErr KMVRSetPanAngle(KMVRInstance i, float angle) { return setAngle(i, panoramaSetPanAngle, angle); }
OSErr KMVRSetTiltAngle(KMVRInstance i, float angle) { return setAngle(i, panoramaSetTiltAngle, angle); }
OSErr KMVRSetFieldOfView(KMVRInstance i, float angle) { return setAngle(i, panoramaSetFieldOfView, angle); }
float KMVRGetPanAngle(KMVRInstance i) { return getAngle(i, panoramaGetPanAngle); }
float KMVRGetTiltAngle(KMVRInstance i) { return getAngle(i, panoramaGetTiltAngle); }
float KMVRGetFieldOfView(KMVRInstance i) { return getAngle(i, panoramaGetFieldOfView); }
std::int16_t KMVRPanToColumn(KMVRInstance i, float pan) { return angleToPixel(i, panoramaPanToColumn, pan); }
std::int16_t KMVRTiltToRow(KMVRInstance i, float tilt) { return angleToPixel(i, panoramaTiltToRow, tilt); }
float KMVRColumnToPan(KMVRInstance i, std::int16_t column) {
  return pixelToAngle(i, panoramaColumnToPan, column);
}
float KMVRRowToTilt(KMVRInstance i, std::int16_t row) { return pixelToAngle(i, panoramaRowToTilt, row); }

OSErr KMVRPtToAngles(KMVRInstance i, Point point, float* pan, float* tilt) {
  struct {
    Word point;
    float pan, tilt;
  } record{point, 0, 0};
  const OSErr error = act(i, panoramaPtToAngles, &record);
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
  const OSErr error = act(i, panoramaCoordToAngles, &record);
  if (error != noErr) return error;
  store(i, record.pan, pan);
  store(i, record.tilt, tilt);
  return noErr;
}
OSErr KMVRAnglesToCoord(KMVRInstance i, float pan, float tilt, KMVRCoordinate* coordinate) {
  PlaceAndAngles record{{}, toController(i, pan), toController(i, tilt)};
  const OSErr error = act(i, panoramaAnglesToCoord, &record);
  if (error == noErr && coordinate) *coordinate = record.place;
  return error;
}
OSErr KMVRWrapAndConstrain(KMVRInstance i, std::uint32_t kind, float value, float* result) {
  return ask(i, panoramaWrapAndConstrain, kind, &value, result);
}
OSErr KMVRGetViewingLimits(KMVRInstance i, std::uint32_t kind, float* minimum, float* maximum) {
  return ask(i, panoramaGetViewingLimits, kind, minimum, maximum);
}
OSErr KMVRGetConstraints(KMVRInstance i, std::uint32_t kind, float* minimum, float* maximum) {
  return ask(i, panoramaGetConstraints, kind, minimum, maximum);
}
OSErr KMVRSetConstraints(KMVRInstance i, std::uint32_t kind, float minimum, float maximum) {
  return ask(i, panoramaSetConstraints, kind, &minimum, &maximum);
}

// ---- The mouse

OSErr KMVRSetMouseOverTracking(KMVRInstance i, bool enable) {
  return ask(i, panoramaSetMouseOverTracking, enable);
}
bool KMVRGetMouseOverTracking(KMVRInstance i) {
  return get<std::uint8_t>(i, panoramaGetMouseOverTracking) != 0;
}
OSErr KMVRSetMouseDownTracking(KMVRInstance i, bool enable) {
  return ask(i, panoramaSetMouseDownTracking, enable);
}
bool KMVRGetMouseDownTracking(KMVRInstance i) {
  return get<std::uint8_t>(i, panoramaGetMouseDownTracking) != 0;
}
OSErr KMVRMouseEnter(KMVRInstance i, Word a, Word b, Word c) { return ask(i, panoramaMouseEnter, a, b, c); }
OSErr KMVRMouseWithin(KMVRInstance i, Word a, Word b, Word c) { return ask(i, panoramaMouseWithin, a, b, c); }
OSErr KMVRMouseLeave(KMVRInstance i, Word a, Word b) { return ask(i, panoramaMouseLeave, a, b); }
OSErr KMVRMouseDown(KMVRInstance i, Word a, Word b, Word c, Word d, Word e) {
  return ask(i, panoramaMouseDown, a, b, c, d, e);
}
// The controller tells these from the extended ones by the number of parameters.
OSErr KMVRMouseStillDown(KMVRInstance i, Word a, Word b, Word c) {
  return ask(i, panoramaMouseStillDown, a, b, c);
}
OSErr KMVRMouseUp(KMVRInstance i, Word a, Word b, Word c) { return ask(i, panoramaMouseUp, a, b, c); }
OSErr KMVRMouseStillDownExtended(KMVRInstance i, Word a, Word b, Word c, Word d, Word e) {
  return ask(i, panoramaMouseStillDown, a, b, c, d, e);
}
OSErr KMVRMouseUpExtended(KMVRInstance i, Word a, Word b, Word c, Word d, Word e) {
  return ask(i, panoramaMouseUp, a, b, c, d, e);
}
OSErr KMVRReplaceCursor(KMVRInstance i, Word cursors) { return act(i, panoramaReplaceCursor, cursors); }

// ---- Hot spots

OSErr KMVRPtToHotSpotID(KMVRInstance i, Point point, std::uint32_t* hotSpot) {
  return ask(i, panoramaPtToHotSpotID, point, hotSpot);
}
OSErr KMVRGetHotSpotType(KMVRInstance i, std::uint32_t hotSpot, OSType* type) {
  return ask(i, panoramaGetHotSpotType, hotSpot, type);
}
std::uint32_t KMVRGetVisibleHotSpots(KMVRInstance i, Handle hotSpots) {
  KMVRInterceptRecord record{{}, panoramaGetVisibleHotSpots, {}, {}, 2, {hotSpots}};
  return act(i, panoramaGetVisibleHotSpots, &record) == noErr ? record.parameters[1].to<std::uint32_t>() : 0;
}
OSErr KMVRGetHotSpotRegion(KMVRInstance i, std::uint32_t hotSpot, Word region) {
  return ask(i, panoramaGetHotSpotRegion, hotSpot, region);
}
OSErr KMVREnableHotSpot(KMVRInstance i, std::uint32_t selectBy, std::uint32_t value, bool enable) {
  return ask(i, panoramaEnableHotSpot, selectBy, value, enable);
}
OSErr KMVRTriggerHotSpot(KMVRInstance i, std::uint32_t hotSpot, KMAtomContainer nodeInfo, KMAtom atom) {
  return ask(i, panoramaTriggerHotSpot, hotSpot, nodeInfo, atom);
}

// ---- Procedures

OSErr KMVRInstallInterceptProc(KMVRInstance i, std::uint32_t selector, KMVRInterceptUPP procedure,
                               Word refCon, std::uint32_t flags) {
  return ask(i, panoramaInstallInterceptProc, selector, procedure, refCon, flags, i);
}
OSErr KMVRCallInterceptedProc(KMVRInstance i, KMVRInterceptRecord* record) {
  return act(i, panoramaCallInterceptedProc, record);
}
OSErr KMVRSetEnteringNodeProc(KMVRInstance i, KMVREnteringNodeUPP procedure, Word refCon,
                              std::uint32_t flags) {
  return ask(i, panoramaSetEnteringNodeProc, procedure, refCon, flags);
}
OSErr KMVRSetLeavingNodeProc(KMVRInstance i, KMVRLeavingNodeUPP procedure, Word refCon, std::uint32_t flags) {
  return ask(i, panoramaSetLeavingNodeProc, procedure, refCon, flags);
}
OSErr KMVRSetMouseOverHotSpotProc(KMVRInstance i, KMVRMouseOverHotSpotUPP procedure, Word refCon,
                                  std::uint32_t flags) {
  return ask(i, panoramaSetMouseOverHotSpotProc, procedure, refCon, flags);
}
OSErr KMVRSetPrescreenImagingCompleteProc(KMVRInstance i, KMVRImagingCompleteUPP procedure, Word refCon,
                                          std::uint32_t flags) {
  Word record[] = {procedure, refCon, flags, i};
  return act(i, panoramaSetPrescreenImagingCompleteProc, record);
}
OSErr KMVRSetBackBufferImagingProc(KMVRInstance i, KMVRBackBufferImagingUPP procedure,
                                   std::uint16_t areaCount, Word areas, Word refCon) {
  return ask(i, panoramaSetBackBufferImagingProc, procedure, refCon, areaCount, areas);
}

// ---- Drawing

OSErr KMVRBeginUpdateStream(KMVRInstance i, std::uint32_t mode) {
  return act(i, panoramaBeginUpdateStream, mode);
}
OSErr KMVRUpdate(KMVRInstance i, std::uint32_t mode) { return act(i, panoramaUpdate, mode); }
OSErr KMVREndUpdateStream(KMVRInstance i) { return act(i, panoramaEndUpdateStream, 0); }
OSErr KMVRSetVisible(KMVRInstance i, bool visible) { return act(i, panoramaSetVisible, visible); }
bool KMVRGetVisible(KMVRInstance i) { return getDirectly<std::uint8_t>(i, panoramaGetVisible) != 0; }
OSErr KMVRSetImagingProperty(KMVRInstance i, std::uint32_t mode, std::uint32_t property, Word value) {
  return ask(i, panoramaSetImagingProperty, mode, property, value);
}
OSErr KMVRGetImagingProperty(KMVRInstance i, std::uint32_t mode, std::uint32_t property, void* value) {
  return ask(i, panoramaGetImagingProperty, mode, property, value);
}
OSErr KMVRGetAvailableResolutions(KMVRInstance i, Word resolutions) {
  return act(i, panoramaGetAvailableResolutions, resolutions);
}
OSErr KMVRGetBackBufferMemInfo(KMVRInstance i, Word a, Word b, Word c, Word d, Word e, Word f) {
  return ask(i, panoramaGetBackBufferMemInfo, a, b, c, d, e, f);
}
OSErr KMVRSetBackBufferPrefs(KMVRInstance i, Word a, Word b, Word c, Word d) {
  return ask(i, panoramaSetBackBufferPrefs, a, b, c, d);
}
OSErr KMVRGetBackBufferSettings(KMVRInstance i, Word a, Word b, Word c, Word d) {
  return ask(i, panoramaGetBackBufferSettings, a, b, c, d);
}
OSErr KMVRRefreshBackBuffer(KMVRInstance i, std::uint32_t flags) {
  return ask(i, panoramaRefreshBackBuffer, flags);
}

// ---- Transitions, interaction and animation

OSErr KMVRSetTransitionProperty(KMVRInstance i, std::uint32_t transition, std::uint32_t property,
                                std::int32_t value) {
  return ask(i, panoramaSetTransitionProperty, transition, property, value);
}
OSErr KMVREnableTransition(KMVRInstance i, std::uint32_t transition, bool enable) {
  return ask(i, panoramaEnableTransition, transition, enable);
}
OSErr KMVRSetInteractionProperty(KMVRInstance i, std::uint32_t property, Word value) {
  Word record[] = {property, value};
  return act(i, panoramaSetInteractionProperty, record);
}
OSErr KMVRGetInteractionProperty(KMVRInstance i, std::uint32_t property, void* value) {
  Word record[] = {property, value};
  return act(i, panoramaGetInteractionProperty, record);
}
OSErr KMVRSetFrameRate(KMVRInstance i, float rate) { return ask(i, panoramaSetFrameRate, &rate); }
float KMVRGetFrameRate(KMVRInstance i) { return get<float>(i, panoramaGetFrameRate); }
OSErr KMVRSetViewRate(KMVRInstance i, float rate) { return ask(i, panoramaSetViewRate, &rate); }
float KMVRGetViewRate(KMVRInstance i) { return get<float>(i, panoramaGetViewRate); }
OSErr KMVREnableViewAnimation(KMVRInstance i, bool enable) {
  return ask(i, panoramaEnableViewAnimation, enable);
}
bool KMVRGetViewAnimation(KMVRInstance i) { return get<std::int32_t>(i, panoramaGetViewAnimation) > 0; }
OSErr KMVREnableFrameAnimation(KMVRInstance i, bool enable) {
  return ask(i, panoramaEnableFrameAnimation, enable);
}
bool KMVRGetFrameAnimation(KMVRInstance i) { return get<std::int32_t>(i, panoramaGetFrameAnimation) > 0; }
OSErr KMVRSetViewCurrentTime(KMVRInstance i, std::int32_t time) {
  return ask(i, panoramaSetViewCurrentTime, time);
}
std::int32_t KMVRGetViewCurrentTime(KMVRInstance i) {
  return get<std::int32_t>(i, panoramaGetViewCurrentTime);
}
OSErr KMVRSetControlSetting(KMVRInstance i, std::uint32_t setting, Word value) {
  return ask(i, panoramaSetControlSetting, setting, value);
}
OSErr KMVRGetControlSetting(KMVRInstance i, std::uint32_t setting, void* value) {
  return ask(i, panoramaGetControlSetting, setting, value);
}
OSErr KMVRSetAnimationSetting(KMVRInstance i, std::uint32_t setting, Word value) {
  return ask(i, panoramaSetAnimationSetting, setting, value);
}
OSErr KMVRGetAnimationSetting(KMVRInstance i, std::uint32_t setting, void* value) {
  return ask(i, panoramaGetAnimationSetting, setting, value);
}
