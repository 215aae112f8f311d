// Who this program is to servers, inside the library; described in kinemo/streaming_identity.h.
#pragma once

#include <string>

#include "kinemo/streaming_identity.h"

[[nodiscard]] OSErr networkAppName(std::string* name);
