// The host's error numbers.
#pragma once

#include "host/types.h"

enum : OSErr {
  noErr = 0,
  queueErr = -1,      // not in this queue
  dskFulErr = -34,    // no room on the volume
  ioErr = -36,        // any other input or output error
  bdNamErr = -37,     // bad or empty name
  eofErr = -39,       // end of data
  fnfErr = -43,       // no such item
  dupFNErr = -48,     // exists already
  paramErr = -50,     // bad argument
  permErr = -54,      // no permission, or another writer has the file
  memFullErr = -108,  // no memory
  nilHandleErr = -109,        // no handle, or one that is gone
  memLockedErr = -117,        // a locked block would have to move
  dirNFErr = -120,            // a folder on the way is missing or is a file
  userCanceledErr = -128,     // the user, or a filter, said stop
  resNotFound = -192,         // no such resource
  resFNotFound = -193,        // no such resource file
  errForkNotOpen = -1404,     // not an open fork
  errNameTooLong = -1410,     // name or path too long
  errNoMoreItems = -1417,     // end of a folder
  componentNotThreadSafeErr = -2098,  // component not thread-safe on a restricted thread
  invalidComponentErr = -3000,        // no such component or instance
  textEncodingUnknownErr = -8738,     // no such text encoding on this machine
  textOutputFullErr = -8785,          // converted text needs more room
};

// The number for a value of `errno`; 0 gives 0.
OSErr errorFromErrno(int value);
