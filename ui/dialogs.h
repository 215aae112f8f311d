// The library's own dialogs.
#pragma once

#include "host/dialogs.h"

enum : std::uint32_t {
  dialogHasDefaultItem = 0x1,  // item 1
  dialogHasCancelItem = 0x2,   // item 2
  dialogTracksCursor = 0x4,
};

// Makes the dialog that the current resource file describes under this number. NULL when it is not there.
DialogPtr KMGetNewDialog_priv(std::int16_t id, void* storage, WindowPtr behind, std::uint32_t flags);
