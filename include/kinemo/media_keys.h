// Media keys: settings of the user and of the program, which are read from the access keys of the same name.
#pragma once

#include "kinemo/types.h"

// Keys that were read. Whoever reads them often keeps the head of such a list, NULL at first, on one thread.
struct KMMediaKeyList;

// How names come, and values are wanted.
enum KMMediaKeyText : std::uint32_t {
  mediaKeyPString = 0,  // const unsigned char*, length byte first
  mediaKeyCString = 1,  // const char*
  mediaKeyMRString = 2,
};

extern "C" {

// Answers whether the key is set, and its text at `value`, which may be NULL. With a cache the text belongs
// to the cache until the key is read again, except for an MRStringRef, which is always the caller's to
// release. Without a cache the caller frees the text with free(). `useCached` takes what was read before,
// also when that was nothing.
bool KMMediaKeyIsSet(KMMediaKeyList** cache, const void* name, std::uint32_t nameKind, void* value,
                     std::uint32_t valueKind, bool useCached);

// The key's word for yes or no, such as "on" or "false"; the default when the key is not set or says
// "default". Any other word is the default too, and standard output says so.
bool KMMediaKeyGetBooleanValue(const char* name, bool defaultValue);

void KMMediaKeyDisposeList(KMMediaKeyList** cache);

}  // extern "C"
