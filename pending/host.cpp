// Calls of host families that are still to come.
#include "host/controls.h"
#include "host/sound.h"

OSErr RegisterControlDefinition(std::int16_t, ControlCNTLToCollectionProc) { return 0; }
OSErr AddCollectionItem(Collection, OSType, std::int32_t, Size, const void*) { return -4; }
std::uint32_t SndSoundManagerVersion() { return 0; }
