// Samples that are encrypted one by one. What decrypts each lies beside the tables or in the fragments that tell of it, and
// stays there when samples are copied: nobody could ever play the copy.
#pragma once

#include "host/types.h"

constexpr bool isEncrypted(OSType format) {
  return format == 'encv' || format == 'enca' || format == 'encs' || format == 'enct';
}
