// The network status ('nets').
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    1, NetworkStatusGetCurrent,               Word)        // &status, 1 when connected
KINEMO_CALL(    2, NetworkStatusGetCurrentConnectionInfo, Word, Word)  // &information, &flags
