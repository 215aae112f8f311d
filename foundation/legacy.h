// Hooks of earlier hosts, which called the library when programs ended, files were opened and volumes came
// and went. They keep their names; some still act.
#pragma once

#include "host/controls.h"
#include "host/types.h"

// What these hooks need of a file call's parameter block.
struct FileCallResult {
  OSErr result;
  std::int16_t reference;
};

// Takes down the applications whose globals lie between the two addresses, in the two passes of
// destroyOneApp_priv.
void DorvikExitToShellPatch_priv(const void* lowest, const void* highest, bool firstPass);

// Refuses a resource fork whose number a movie file already has.
void DorvikOpenRFTailPatch_priv(FileCallResult* block);

void DorvikMountVolTailPatch_priv(std::int16_t volume);
void DorvikGimmeTime_priv();
void DorvikGetDispatchTables();
[[nodiscard]] OSErr InstallKinemoExtensionRequest_priv(Word request);
void KinemoExtensionLoaded_priv(OSType code);

// The converter for the dialog slider and knob.
[[nodiscard]] OSErr GenericControlCNTLToCollection(const Rect* bounds, std::int16_t value, bool visible,
                                                   std::int16_t maximum, std::int16_t minimum,
                                                   std::int16_t procedureID, std::int32_t refCon,
                                                   ConstStr255Param title, Collection collection);
