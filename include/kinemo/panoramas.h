// Panoramas: movies in which the user looks around, played by a panorama controller.
//
// An instance stands for a panorama and its controller, which does all the work: these calls hand it numbered
// actions (kinemo/panorama_actions.h). A panorama has nodes, the places to look from, and these have hot spots,
// which lead to other nodes.
//
// Angles are degrees, or with KMVRSetAngularUnits radians; the limits of KMVRGetConstraints and the three
// calls beside it are always radians. Calls that answer an error answer badPanorama for what is no instance;
// those that answer a value answer 0 then, and the controller's own errors are lost.
//
// A panorama controller says that it is there with SetGestaltValue (host/system.h): 'kmvr' with bit 0 set,
// and its version as 'kmvv'. Without both, movies as objects have no panoramas.
#pragma once

#include "host/component_call.h"
#include "host/types.h"
#include "kinemo/callbacks.h"
#include "kinemo/types.h"

inline constexpr OSErr badPanorama = -2202;
inline constexpr OSErr noPanoramaController = -30540;

// What a controller makes its instances of: a handle of exactly this size. The words in between are its own.
struct KMVRInstanceRecord {
  OSType magic;  // 'kmvr'
  std::uint32_t own1[2];
  std::uint32_t units;
  ComponentInstance controller;
  std::uint32_t own2[2];
  std::int32_t lastError;  // set to 0 before each action
  std::uint32_t own3;
};
using KMVRInstance = KMVRInstanceRecord**;

// What the controller gets with most actions, and what a client's own procedure for an action gets.
struct KMVRInterceptRecord {
  Word reserved1, selector, reserved2, reserved3, parameterCount;
  Word parameters[6];
};

enum KMVRAngularUnits : std::uint32_t { panoramaDegrees = 0, panoramaRadians = 1 };
enum KMVRAngleKind : std::uint32_t { panoramaPan = 0, panoramaTilt = 1, panoramaFieldOfView = 2 };
enum KMVRViewParameter : std::uint32_t {
  panoramaViewPan = 256,
  panoramaViewTilt = 257,
  panoramaViewFieldOfView = 259,
  panoramaViewHotSpots = 512
};

struct KMVRCoordinate {
  float x, y;
};

extern "C" {

// ---- Instances

// The panorama track with this number, from 1, or NULL.
Track KMVRGetKMVRTrack(Movie movie, std::int32_t index);
// noPanoramaController for another kind of controller.
OSErr KMVRGetKMVRInstance(KMVRInstance* instance, Track track, ComponentInstance controller);
OSErr KMVRSetAngularUnits(KMVRInstance instance, std::uint32_t units);
std::int32_t KMVRGetAngularUnits(KMVRInstance instance);  // -1 for no instance

// ---- Nodes and the view

std::uint32_t KMVRGetCurrentNodeID(KMVRInstance instance);
OSType KMVRGetNodeType(KMVRInstance instance, std::uint32_t node);  // '????' when it is not known
OSErr KMVRGoToNodeID(KMVRInstance instance, std::uint32_t node);
// Both answer a new container.
OSErr KMVRGetNodeInfo(KMVRInstance instance, std::uint32_t node, KMAtomContainer* info);
OSErr KMVRGetVRWorld(KMVRInstance instance, KMAtomContainer* world);
OSErr KMVRShowDefaultView(KMVRInstance instance);
std::int32_t KMVRGetCurrentViewDuration(KMVRInstance instance);
std::uint32_t KMVRGetConstraintStatus(KMVRInstance instance);
std::uint32_t KMVRGetCurrentMouseMode(KMVRInstance instance);
OSErr KMVRSetViewState(KMVRInstance instance, std::uint32_t type, std::uint32_t state);
OSErr KMVRGetViewState(KMVRInstance instance, std::uint32_t type, Word state);
std::uint16_t KMVRGetViewStateCount(KMVRInstance instance);
// The value is a float, or what the parameter needs. Flag 0x1: added to the old one.
OSErr KMVRSetViewParameter(KMVRInstance instance, std::uint32_t parameter, const void* value,
                           std::uint32_t flags);
OSErr KMVRGetViewParameter(KMVRInstance instance, std::uint32_t parameter, void* value, std::uint32_t flags,
                           std::uint32_t* outFlags);
OSErr KMVRSetViewCenter(KMVRInstance instance, const void* center);
OSErr KMVRGetViewCenter(KMVRInstance instance, void* center);
OSErr KMVRNudge(KMVRInstance instance, std::uint32_t direction);
OSErr KMVRInteractionNudge(KMVRInstance instance, std::uint32_t direction);

// ---- Angles

OSErr KMVRSetPanAngle(KMVRInstance instance, float angle);
OSErr KMVRSetTiltAngle(KMVRInstance instance, float angle);
OSErr KMVRSetFieldOfView(KMVRInstance instance, float angle);
float KMVRGetPanAngle(KMVRInstance instance);
float KMVRGetTiltAngle(KMVRInstance instance);
float KMVRGetFieldOfView(KMVRInstance instance);
std::int16_t KMVRPanToColumn(KMVRInstance instance, float pan);
std::int16_t KMVRTiltToRow(KMVRInstance instance, float tilt);
float KMVRColumnToPan(KMVRInstance instance, std::int16_t column);
float KMVRRowToTilt(KMVRInstance instance, std::int16_t row);
// Addresses of answers may be NULL.
OSErr KMVRPtToAngles(KMVRInstance instance, Point point, float* pan, float* tilt);
OSErr KMVRCoordToAngles(KMVRInstance instance, const KMVRCoordinate* coordinate, float* pan, float* tilt);
OSErr KMVRAnglesToCoord(KMVRInstance instance, float pan, float tilt, KMVRCoordinate* coordinate);
OSErr KMVRWrapAndConstrain(KMVRInstance instance, std::uint32_t kind, float value, float* result);
OSErr KMVRGetViewingLimits(KMVRInstance instance, std::uint32_t kind, float* minimum, float* maximum);
OSErr KMVRGetConstraints(KMVRInstance instance, std::uint32_t kind, float* minimum, float* maximum);
OSErr KMVRSetConstraints(KMVRInstance instance, std::uint32_t kind, float minimum, float maximum);

// ---- The mouse

OSErr KMVRSetMouseOverTracking(KMVRInstance instance, bool enable);
bool KMVRGetMouseOverTracking(KMVRInstance instance);
OSErr KMVRSetMouseDownTracking(KMVRInstance instance, bool enable);
bool KMVRGetMouseDownTracking(KMVRInstance instance);
// The controller says what these get. They are handed on in their order.
OSErr KMVRMouseEnter(KMVRInstance instance, Word, Word, Word);
OSErr KMVRMouseWithin(KMVRInstance instance, Word, Word, Word);
OSErr KMVRMouseLeave(KMVRInstance instance, Word, Word);
OSErr KMVRMouseDown(KMVRInstance instance, Word, Word, Word, Word, Word);
OSErr KMVRMouseStillDown(KMVRInstance instance, Word, Word, Word);
OSErr KMVRMouseUp(KMVRInstance instance, Word, Word, Word);
OSErr KMVRMouseStillDownExtended(KMVRInstance instance, Word, Word, Word, Word, Word);
OSErr KMVRMouseUpExtended(KMVRInstance instance, Word, Word, Word, Word, Word);
OSErr KMVRReplaceCursor(KMVRInstance instance, Word cursors);

// ---- Hot spots

OSErr KMVRPtToHotSpotID(KMVRInstance instance, Point point, std::uint32_t* hotSpot);
OSErr KMVRGetHotSpotType(KMVRInstance instance, std::uint32_t hotSpot, OSType* type);
std::uint32_t KMVRGetVisibleHotSpots(KMVRInstance instance, Handle hotSpots);  // answers how many
OSErr KMVRGetHotSpotRegion(KMVRInstance instance, std::uint32_t hotSpot, Word region);
// `selectBy` 0: the value is the ID of one hot spot.
OSErr KMVREnableHotSpot(KMVRInstance instance, std::uint32_t selectBy, std::uint32_t value, bool enable);
OSErr KMVRTriggerHotSpot(KMVRInstance instance, std::uint32_t hotSpot, KMAtomContainer nodeInfo, KMAtom atom);

// ---- Procedures; NULL for none

OSErr KMVRInstallInterceptProc(KMVRInstance instance, std::uint32_t selector, KMVRInterceptUPP procedure,
                               Word refCon, std::uint32_t flags);
// For such a procedure: lets the controller do what it would have done.
OSErr KMVRCallInterceptedProc(KMVRInstance instance, KMVRInterceptRecord* record);
OSErr KMVRSetEnteringNodeProc(KMVRInstance instance, KMVREnteringNodeUPP procedure, Word refCon,
                              std::uint32_t flags);
OSErr KMVRSetLeavingNodeProc(KMVRInstance instance, KMVRLeavingNodeUPP procedure, Word refCon,
                             std::uint32_t flags);
OSErr KMVRSetMouseOverHotSpotProc(KMVRInstance instance, KMVRMouseOverHotSpotUPP procedure, Word refCon,
                                  std::uint32_t flags);
OSErr KMVRSetPrescreenImagingCompleteProc(KMVRInstance instance, KMVRImagingCompleteUPP procedure,
                                          Word refCon, std::uint32_t flags);
OSErr KMVRSetBackBufferImagingProc(KMVRInstance instance, KMVRBackBufferImagingUPP procedure,
                                   std::uint16_t areaCount, Word areas, Word refCon);

// ---- Drawing

OSErr KMVRBeginUpdateStream(KMVRInstance instance, std::uint32_t mode);
OSErr KMVRUpdate(KMVRInstance instance, std::uint32_t mode);
OSErr KMVREndUpdateStream(KMVRInstance instance);
OSErr KMVRSetVisible(KMVRInstance instance, bool visible);
bool KMVRGetVisible(KMVRInstance instance);
OSErr KMVRSetImagingProperty(KMVRInstance instance, std::uint32_t mode, std::uint32_t property, Word value);
OSErr KMVRGetImagingProperty(KMVRInstance instance, std::uint32_t mode, std::uint32_t property, void* value);
OSErr KMVRGetAvailableResolutions(KMVRInstance instance, Word resolutions);
// The controller says what these get.
OSErr KMVRGetBackBufferMemInfo(KMVRInstance instance, Word, Word, Word, Word, Word, Word);
OSErr KMVRSetBackBufferPrefs(KMVRInstance instance, Word, Word, Word, Word);
OSErr KMVRGetBackBufferSettings(KMVRInstance instance, Word, Word, Word, Word);
OSErr KMVRRefreshBackBuffer(KMVRInstance instance, std::uint32_t flags);

// ---- Transitions, interaction and animation

OSErr KMVRSetTransitionProperty(KMVRInstance instance, std::uint32_t transition, std::uint32_t property,
                                std::int32_t value);
OSErr KMVREnableTransition(KMVRInstance instance, std::uint32_t transition, bool enable);
OSErr KMVRSetInteractionProperty(KMVRInstance instance, std::uint32_t property, Word value);
OSErr KMVRGetInteractionProperty(KMVRInstance instance, std::uint32_t property, void* value);
OSErr KMVRSetFrameRate(KMVRInstance instance, float rate);
float KMVRGetFrameRate(KMVRInstance instance);
OSErr KMVRSetViewRate(KMVRInstance instance, float rate);
float KMVRGetViewRate(KMVRInstance instance);
OSErr KMVREnableViewAnimation(KMVRInstance instance, bool enable);
bool KMVRGetViewAnimation(KMVRInstance instance);
OSErr KMVREnableFrameAnimation(KMVRInstance instance, bool enable);
bool KMVRGetFrameAnimation(KMVRInstance instance);
OSErr KMVRSetViewCurrentTime(KMVRInstance instance, std::int32_t time);
std::int32_t KMVRGetViewCurrentTime(KMVRInstance instance);
OSErr KMVRSetControlSetting(KMVRInstance instance, std::uint32_t setting, Word value);
OSErr KMVRGetControlSetting(KMVRInstance instance, std::uint32_t setting, void* value);
OSErr KMVRSetAnimationSetting(KMVRInstance instance, std::uint32_t setting, Word value);
OSErr KMVRGetAnimationSetting(KMVRInstance instance, std::uint32_t setting, void* value);

}  // extern "C"
