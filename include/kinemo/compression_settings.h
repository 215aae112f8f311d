// What standard compression dialogs hold, by SCGetInfo and SCSetInfo.
#pragma once

#include "host/components.h"

// 'sptl'. Packed where addresses have 4 bytes: the layout that callers there know.
#if __SIZEOF_POINTER__ == 4
#pragma pack(push, 2)
#endif
struct SCSpatialSettings {
  OSType codecType;
  Component codec;  // NULL: any of the type
  std::int16_t depth;
  std::uint32_t spatialQuality;
};
#if __SIZEOF_POINTER__ == 4
#pragma pack(pop)
static_assert(sizeof(SCSpatialSettings) == 14);
#endif
