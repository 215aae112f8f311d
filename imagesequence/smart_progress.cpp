#include "imagesequence/smart_progress.h"

#include <algorithm>

#include "host/clock.h"
#include "host/fixed.h"
#include "host/grevel/port_state.h"
#include "imagecodec/codec_manager.h"
#include "kinemo/errors.h"

namespace {

enum : std::int16_t { openMessage = 0, updateMessage = 1 };
constexpr Fixed half = 0x7FFF;
constexpr std::uint32_t patience = 120;  // ticks

bool isCancelled() {
  const CodecThreadState* thread = ICMGetPerThreadStorage();
  return thread && thread->isCancelled;
}

void tell(SmartProgress& progress, std::int16_t message, Fixed completeness) {
  const ICMProgressProcRecord client = *progress.client;
  if (!client.procedure) return;  // it was taken away meanwhile, perhaps by itself
  const SavedWorld before;
  SetGWorld(progress.port, progress.device);
  if (client.procedure(message, completeness, client.refCon) != noErr) progress.isAborted = true;
  // Whoever hears of it may dispose of the world, and the codec must not draw there any more.
  if (!IsValidPort(progress.port)) progress.isAborted = true;
}

}  // namespace

ComponentResult SmartProgressProc(Word message, Word completeness, Word reference) {
  SmartProgress& progress = *reference.to<SmartProgress*>();
  if (isCancelled()) progress.isAborted = true;
  if (!progress.isAborted && message.to<std::int16_t>() == updateMessage) {
    const Fixed done = std::clamp(completeness.to<Fixed>(), 0, fixedOne);
    if (!progress.isOpen) {
      // A window for the last half of it would only flash.
      const bool takesLong = progress.opensAtOnce || TickCount() - progress.startTime >= patience;
      if (!takesLong || done > half) return noErr;
      progress.isOpen = true;
      tell(progress, openMessage, 0);
    }
    if (!progress.isAborted) tell(progress, updateMessage, done);
  }
  return progress.isAborted ? codecAborted : noErr;
}
