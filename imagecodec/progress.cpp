// Progress of compressing and decompressing, shown by the host's progress component.
#include "kinemo/calls/progress.h"
#include "imagecodec/codec_manager.h"
#include "kinemo/errors.h"

// Turns progress messages into calls on the host's progress component, whose instance
// SetDefaultProgressProc opens and stores as the record's refCon. Without an instance a message
// does nothing, and a cancel reported during an update becomes codecAborted.
ComponentResult DefaultProgressProc(Word message, Word completeness, Word component) {
  enum { open, update, close };
  const auto progress = component.to<ComponentInstance>();
  if (!progress) return noErr;
  switch (message.to<std::int16_t>()) {
    case open:
      ProgressOpenMessage(progress);
      return noErr;
    case update: {
      std::uint8_t isCancelled = 0;
      ProgressUpdateMessage(progress, completeness, &isCancelled);
      return isCancelled ? codecAborted : noErr;
    }
    case close:
      ProgressCloseMessage(progress);
      return noErr;
    default:
      return noErr;
  }
}

ICMProgressProcRecord* SetDefaultProgressProc(ICMProgressProcRecord* record) {
  ComponentInstance progress = nullptr;
  const OSErr error = OpenADefaultComponent('prog', 0, &progress);
  // Set on failure too, to null, so that ProgressInUse can take its instance from here without
  // asking how the opening went.
  record->refCon = error == noErr ? progress : nullptr;
  if (error != noErr || !progress) return nullptr;
  record->procedure = DefaultProgressProc;
  return record;
}
