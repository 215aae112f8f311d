#include "metadata/metadata.h"
#include "host/memory.h"

OSErr DisposeUserData_priv(UserData userData) {
  return QRMemDisposeHandle(reinterpret_cast<Handle>(userData));
}
