// For audio contexts, the components of type 'acca': the tree through which sound reaches a device. At its
// root is the device's context, below that one for each movie, and below those one for each track that needs
// it. kinemo/calls/audio_context.h has the calls.
#pragma once

#include "host/mirel/string.h"
#include "host/types.h"

// What a context does with the sound that passes through it.
struct AudioProcessorDescription {
  OSType type, subtype, manufacturer;
  std::uint32_t flags, flagsMask;
  std::uint32_t identifierKind;
  MRStringRef identifier;
};

// Messages of the classes 'aelp' and 'aelc' read and set values: which one, the message's identifier says.
enum AudioMessageFlags : std::uint32_t {
  leavesStreamAlone = 0x1,  // the value concerns the next start
  setsAudioValue = 0x10,
  getsAudioValue = 0x20,
};
// The names of their parameters.
enum AudioMessageParameter : OSType {
  audioMessageFlags = 1,    // 'ui32', AudioMessageFlags
  audioMessageElement = 3,  // 'opaq', the address of what in the context is meant, or NULL
  audioMessageData = 4,     // 'opaq', the address of the value
};
