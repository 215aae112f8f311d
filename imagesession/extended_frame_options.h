// Options of a frame that its codec keeps itself. They are properties of any class that the codec knows.
#pragma once

#include "host/components.h"

// Whether the codec has all the operations for them.
bool hasExtendedFrameOptions(ComponentInstance codec);

// `options` are the codec's; writing makes them when there are none yet. noSuchProperty for every failure.
[[nodiscard]] OSErr icmTryExtendedFrameOptionsGetPropertyInfo(ComponentInstance codec, Word options,
                                                              OSType propertyClass, OSType property,
                                                              OSType* type, std::uint32_t* size,
                                                              std::uint32_t* flags);
[[nodiscard]] OSErr icmTryExtendedFrameOptionsGetProperty(ComponentInstance codec, Word options,
                                                          OSType propertyClass, OSType property,
                                                          std::uint32_t size, void* value,
                                                          std::uint32_t* sizeUsed);
[[nodiscard]] OSErr icmTryExtendedFrameOptionsSetProperty(ComponentInstance codec, Word* options,
                                                          OSType propertyClass, OSType property,
                                                          std::uint32_t size, const void* value);
