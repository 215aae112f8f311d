// Small services around components and the sample descriptions that streams carry.
#pragma once

#include "host/components.h"
#include "kinemo/types.h"

// The first component that fits, 0 standing for any; NULL when there is none.
Component FindSpecificComponent(OSType type, OSType subtype, OSType manufacturer, std::uint32_t flags,
                                std::uint32_t flagsMask);
// invalidComponentErr when there is none.
[[nodiscard]] OSErr OpenMoreSpecificComponent(OSType type, OSType subtype, OSType manufacturer,
                                              ComponentInstance* instance);
// Both are 0 when it is no component.
OSType GetComponentType(ComponentInstance instance, OSType* subtype);

// What the user knows a component or a codec by. False when nothing is known: then it is the code itself.
bool GetComponentName(OSType type, OSType subtype, Str255 name);
bool GetVideoCodecName(OSType codecType, Str255 name);

// Atoms behind the fields of a sample description. atomNotFound when the description has none of this type.
[[nodiscard]] OSErr AddAtomToSampleDesc(SampleDescriptionHandle description, OSType type, const void* data,
                                        std::uint32_t size);
[[nodiscard]] OSErr GetAtomInSampleDesc(SampleDescriptionHandle description, OSType type, const void** data,
                                        std::uint32_t* size);
