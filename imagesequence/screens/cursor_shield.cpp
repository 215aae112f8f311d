/*
 * Counts the shields of a sequence under the queue lock, so that the first one protects the cursor
 * and the last one to end lets it go; ending more than were begun does nothing.
 */
#include <utility>

#include "foundation/mutexes.h"
#include "host/grevel/cursor.h"
#include "imagesequence/screens/screen_access.h"

void SetDAsync(ICMSequence sequence, bool shields) {
  SequenceShared& shared = *sequence->shared;
  // Codecs end shields on threads of their own.
  const MutexHold hold(shared.owner->queue.lock);
  if (shields) {
    if (++shared.cursorShields == 1 && shared.cursorToken == 0) {
      shared.cursorToken = ProtectCursor(&sequence->screens.cursorRect);
    }
  } else if (shared.cursorShields > 0 && --shared.cursorShields == 0) {
    if (const std::uint32_t token = std::exchange(shared.cursorToken, 0)) UnprotectCursor(token);
  }
}
