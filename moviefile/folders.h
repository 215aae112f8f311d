// Finding folders by what they are for. The call is described in kinemo/files.h.
#pragma once

#include "host/types.h"

[[nodiscard]] OSErr KMFindFolder_priv(std::int16_t where, OSType kind, bool create, std::int16_t* volume,
                                      std::int32_t* folder);
