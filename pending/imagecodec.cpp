#include "imagecodec/codec_manager.h"

OSErr InitCodecManager() { return 0; }
OSErr CodecManagerVersion(std::uint32_t* version) {
  *version = 0;
  return 0;
}
void CloseCodecManager() {}
