// Access keys for a test.
#pragma once

#include <gtest/gtest.h>

#include <cstring>

#include "foundation/access_keys.h"
#include "host/errors.h"
#include "host/memory.h"

// Builds the name with its length byte in front, so type may have at most 255 characters. The key
// goes into the handle without its terminating null.
inline void registerKey(const char* type, const char* key) {
  Str255 name;
  name[0] = static_cast<unsigned char>(std::strlen(type));
  std::memcpy(name + 1, type, name[0]);
  Handle handle = nullptr;
  QRMemPtrToHand(key, &handle, static_cast<Size>(std::strlen(key)));
  EXPECT_EQ(KMRegisterAccessKey_priv(name, accessKeyIsSystemWide, handle), noErr);
  QRMemDisposeHandle(handle);
}
