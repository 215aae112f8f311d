// The scale of screens, which is always 1.
#include "host/fixed.h"
#include "host/grevel/errors.h"
#include "imagecodec/codec_manager.h"
#include "kinemo/error_numbers.h"
#include "kinemo/screen_alignment.h"

namespace {

// Answers questions about screen scales, with fixedOne as the single scale there is. A device
// without a reference is no screen and gets noScreen. Setting a scale stores nothing: it just
// accepts fixedOne and refuses the rest.
bool isScreen(GDHandle device) { return device && *device && (*device)->reference != 0; }

}  // namespace

OSErr GDHasScale(GDHandle device, std::int16_t depth, Fixed* scale) {
  InitCodecManager();
  if (!isScreen(device)) return noScreen;
  // Grey depths are counted from 32 on: 40 means 8 bits of grey, while 32 itself is a colour
  // depth.
  const bool isGrey = depth > 32;
  const auto plainDepth = static_cast<std::int16_t>(isGrey ? depth - 32 : depth);
  const bool has = HasDepth(device, plainDepth, 1, isGrey) != 0;
  if (scale) *scale = has ? fixedOne : 0;
  return has ? OSErr{noErr} : OSErr{depthErr};
}

OSErr GDGetScale(GDHandle device, Fixed* scale, std::int16_t* flags) {
  InitCodecManager();
  if (!isScreen(device)) return noScreen;
  if (scale) *scale = fixedOne;
  if (flags) *flags = 0;
  return noErr;
}

OSErr GDSetScale(GDHandle device, Fixed scale) {
  InitCodecManager();
  if (!isScreen(device)) return noScreen;
  return scale == fixedOne ? noErr : paramErr;
}

OSErr VBlankPreSync() {
  InitCodecManager();
  return noErr;
}
OSErr VBlankPostSync() {
  InitCodecManager();
  return noErr;
}
