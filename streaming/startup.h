// What the start and end of the library ask of the streaming client.
#pragma once

#include "host/types.h"

[[nodiscard]] OSErr _INIT_KinemoStreamingLib(std::int32_t reserved);
