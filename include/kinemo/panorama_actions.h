// What a panorama controller is asked to do: the numbers that MCDoAction brings it (kinemo/calls/movie_controller.h).
// They are named like the calls in kinemo/panoramas.h, which send them.
//
// The action's parameter is a KMVRInterceptRecord with the parameters of that call, unless something else stands
// beside the number. Angles are radians. Angles that are set, and all results, go by address. An error goes into
// `lastError` of the instance.
#pragma once

#include <cstdint>

enum PanoramaAction : std::int16_t {
  // Instances
  panoramaGetInstance = 4255,  // track, &instance. The controller answers 1

  // Nodes and the view
  panoramaGetCurrentNodeID = 4241,  // &node (32 bits)
  panoramaGetNodeType = 4380,
  panoramaGoToNodeID = 4631,   // node
  panoramaGetNodeInfo = 4230,  // *{node, &atom container}
  panoramaGetVRWorld = 4229,   // &atom container
  panoramaShowDefaultView = 4256,
  panoramaGetCurrentViewDuration = 4302,
  panoramaGetConstraintStatus = 4610,
  panoramaGetCurrentMouseMode = 4371,
  panoramaSetViewState = 4385,
  panoramaGetViewState = 4384,
  panoramaGetViewStateCount = 4270,
  panoramaSetViewParameter = 8204,
  panoramaGetViewParameter = 8205,
  panoramaSetViewCenter = 8195,
  panoramaGetViewCenter = 4258,
  panoramaNudge = 4257,
  panoramaInteractionNudge = 4370,

  // Angles
  panoramaSetPanAngle = 8192,
  panoramaSetTiltAngle = 8193,
  panoramaSetFieldOfView = 8194,
  panoramaGetPanAngle = 4625,
  panoramaGetTiltAngle = 4624,
  panoramaGetFieldOfView = 4623,
  panoramaPanToColumn = 4265,
  panoramaTiltToRow = 4267,
  panoramaColumnToPan = 4266,
  panoramaRowToTilt = 4264,
  panoramaPtToAngles = 4639,     // *{point (Word), pan, tilt (floats)}: fills in the angles
  panoramaCoordToAngles = 4242,  // *{x, y, pan, tilt (floats)}: fills in the angles
  panoramaAnglesToCoord = 4243,  // the same: fills in x and y
  panoramaWrapAndConstrain = 4386,
  panoramaGetViewingLimits = 4381,
  panoramaGetConstraints = 4382,
  panoramaSetConstraints = 4383,

  // The mouse
  panoramaSetMouseOverTracking = 4272,
  panoramaGetMouseOverTracking = 4273,
  panoramaSetMouseDownTracking = 4274,
  panoramaGetMouseDownTracking = 4275,
  panoramaMouseEnter = 8196,
  panoramaMouseWithin = 8197,
  panoramaMouseLeave = 8198,
  panoramaMouseDown = 8199,
  panoramaMouseStillDown = 8200,
  panoramaMouseUp = 8201,
  panoramaReplaceCursor = 4254,  // *cursors

  // Hot spots
  panoramaPtToHotSpotID = 4638,
  panoramaGetHotSpotType = 8203,
  panoramaGetVisibleHotSpots = 4244,  // the second parameter receives how many there are
  panoramaGetHotSpotRegion = 4245,
  panoramaEnableHotSpot = 4248,
  panoramaTriggerHotSpot = 8202,

  // Procedures
  panoramaInstallInterceptProc = 4233,  // and the instance
  panoramaCallInterceptedProc = 4234,   // *record, as the procedure got it
  panoramaSetEnteringNodeProc = 4645,
  panoramaSetLeavingNodeProc = 4644,
  panoramaSetMouseOverHotSpotProc = 4646,
  panoramaSetPrescreenImagingCompleteProc = 4214,  // *{procedure, reference constant, flags, instance}
  panoramaSetBackBufferImagingProc = 4389,

  // Drawing
  panoramaBeginUpdateStream = 4612,  // mode
  panoramaUpdate = 4613,             // mode
  panoramaEndUpdateStream = 4614,    // 0
  panoramaSetVisible = 4162,         // visible
  panoramaGetVisible = 4163,         // &visible (a byte)
  panoramaSetImagingProperty = 4176,
  panoramaGetImagingProperty = 4177,
  panoramaGetAvailableResolutions = 4208,  // &resolutions
  panoramaGetBackBufferMemInfo = 4304,
  panoramaSetBackBufferPrefs = 4305,
  panoramaGetBackBufferSettings = 4306,
  panoramaRefreshBackBuffer = 4232,

  // Transitions, interaction and animation
  panoramaSetTransitionProperty = 4246,
  panoramaEnableTransition = 4247,
  panoramaSetInteractionProperty = 4387,  // *{property, value}
  panoramaGetInteractionProperty = 4388,  // *{property, &value}
  panoramaSetFrameRate = 4281,
  panoramaGetFrameRate = 4282,
  panoramaSetViewRate = 4295,
  panoramaGetViewRate = 4296,
  panoramaEnableViewAnimation = 4288,
  panoramaGetViewAnimation = 4290,
  panoramaEnableFrameAnimation = 4287,
  panoramaGetFrameAnimation = 4289,
  panoramaSetViewCurrentTime = 4298,
  panoramaGetViewCurrentTime = 4297,
  panoramaSetControlSetting = 4284,
  panoramaGetControlSetting = 4283,
  panoramaSetAnimationSetting = 4286,
  panoramaGetAnimationSetting = 4285,
};
