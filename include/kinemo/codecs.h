// Image codecs: finding them, and what they can do.
#pragma once

#include "host/components.h"
#include "kinemo/callbacks.h"
#include "kinemo/types.h"

// Called while images are compressed or decompressed: with 0 first, with 1 and the part done (Fixed), and
// with 2 at the end. An answer other than 0 stops the work.
struct ICMProgressProcRecord {
  ICMProgressUPP procedure;
  Word refCon;
};

extern "C" {

// The version of the codec manager, also under the system information selector 'icmp'.
OSErr CodecManagerVersion(std::uint32_t* version);

}  // extern "C"
