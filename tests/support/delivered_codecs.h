// For tests whose own codecs must be the only ones of their types.
#pragma once

#include "host/components.h"

// Takes away the decompressors for pixels that come with the library.
inline void removeTransferCodecs() {
  for (const OSType type : {'raw ', 'BGRA', 'b64a', '2vuy', 'yuvs', 'a2vy', 'r408', 'v408'}) {
    const ComponentDescription wanted{'imdc', type, 'vlmr', 0, 0};
    while (const Component codec = FindNextComponent(nullptr, &wanted)) UnregisterComponent(codec);
  }
}
