#include "host/sound.h"

std::uint32_t SndSoundManagerVersion() { return 0; }

OSErr SndNewChannel(SndChannel**, std::int16_t, std::int32_t, SndCallBackUPP) {
  constexpr OSErr noHardware = -201;
  return noHardware;
}

MRRunLoopRef AudioHardwareCopyRunLoop() { return nullptr; }
// The same constant as kMRRunLoopCommonModes, which may not be made yet.
const MRStringRef audioHardwareRunLoopMode = MRLiteral("kMRRunLoopCommonModes");
