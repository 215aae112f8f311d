// What a message carries of its way through the object tree.
#pragma once

#include "kinemo/objects.h"

// The parameter 'atrM', of type 'atrT'.
struct KMMessageAttributes {
  enum Flags : std::uint16_t { isStopped = 0x400, isPrevented = 0x800 };  // beside MessageFlags

  Big<std::uint16_t> flags;
  Big<std::uint16_t> phase;
  Big<KMObjectToken> target, currentTarget;

  bool has(std::uint16_t flag) const { return flags & flag; }
};
static_assert(sizeof(KMMessageAttributes) == 12 && alignof(KMMessageAttributes) == 1);

// The message gets them when it has none. They lie in the message: whoever receives it may replace its
// parameters, so ask again afterwards.
[[nodiscard]] OSErr GetKMMsgAttributes(ComponentMessage message, KMMessageAttributes** attributes);

// Sets the flag if the message is cancelable, or answers paramErr.
[[nodiscard]] OSErr cancel(ComponentMessage message, KMMessageAttributes::Flags flag);
