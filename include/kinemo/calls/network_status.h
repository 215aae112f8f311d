// The network status ('nets').
#pragma once

#include "kinemo/calls/call.h"

// What is asked about a connection.
struct NetworkConnection {
  std::uint32_t flags;  // filled in: 1 the component cannot tell, 2 it goes through a modem
  const char* server;
};

KINEMO_CALL(    1, NetworkStatusGetCurrent,               Word)        // &status, 1 when connected
KINEMO_CALL(    2, NetworkStatusGetCurrentConnectionInfo, Word, Word)  // &information, &connection
