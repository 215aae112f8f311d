#include "kinemo/media_keys.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>

#include "foundation/access_keys.h"
#include "foundation/atoms.h"
#include "foundation/debug_keys.h"
#include "host/errors.h"
#include "host/mirel/string.h"
#include "host/plain_locale.h"
#include "host/text.h"

// Both texts have their length byte in front.
struct KMMediaKeyList {
  std::string name, value;
  KMMediaKeyList* next = nullptr;
};

namespace {

std::string withLength(const char* text, std::size_t length) {
  length = std::min<std::size_t>(length, 255);
  return std::string(1, static_cast<char>(length)).append(text, length);
}

std::string readName(const void* name, std::uint32_t kind) {
  switch (kind) {
    case mediaKeyPString: {
      const auto* text = static_cast<const char*>(name);
      return withLength(text + 1, static_cast<unsigned char>(*text));
    }
    case mediaKeyCString:
      return withLength(static_cast<const char*>(name), std::strlen(static_cast<const char*>(name)));
    case mediaKeyMRString: {
      Str255 text;
      if (!MRStringGetPString(static_cast<MRStringRef>(name), text, sizeof text,
                              GetApplicationTextEncoding()))
        return {};
      return readName(text, mediaKeyPString);
    }
    default:
      return {};
  }
}

// The first key of that name which has data; empty when there is none.
std::string readValue(const std::string& name) {
  OwnedContainer keys;
  if (KMGetAccessKeys_priv(reinterpret_cast<ConstStr255Param>(name.data()), 0, keys.out()) != noErr)
    return {};
  for (std::int16_t index = 1;; ++index) {
    const KMAtom atom = KMFindChildByIndex_priv(keys, rootAtom, 'acky', index, nullptr);
    if (!atom) return {};
    std::int32_t size = 0;
    void* data = nullptr;
    if (KMGetAtomDataPtr_priv(keys, atom, &size, &data) != noErr) continue;
    return size > 0 ? withLength(static_cast<const char*>(data), static_cast<std::size_t>(size))
                    : std::string();
  }
}

template <typename T>
bool store(void* output, T text) {
  std::memcpy(output, &text, sizeof text);
  return text != nullptr;
}

bool deliver(const std::string& value, void* output, std::uint32_t kind, bool isKept) {
  if (!output) return true;
  if (kind == mediaKeyMRString) {
    return store(output, MRStringCreateWithPString(nullptr, reinterpret_cast<ConstStr255Param>(value.data()),
                                                   GetApplicationTextEncoding()));
  }
  if (kind > mediaKeyMRString) return false;
  const char* const text = value.c_str() + (kind == mediaKeyCString ? 1 : 0);
  if (isKept) return store(output, text);
  const std::size_t size = value.c_str() + value.size() + 1 - text;
  void* const copy = std::malloc(size);
  if (copy) std::memcpy(copy, text, size);
  return store(output, copy);
}

}  // namespace

bool KMMediaKeyIsSet(KMMediaKeyList** cache, const void* name, std::uint32_t nameKind, void* value,
                     std::uint32_t valueKind, bool useCached) {
  return withoutExceptions([&]() -> bool {
    const std::string key = name ? readName(name, nameKind) : std::string();
    if (key.empty()) return false;
    if (!cache) {
      const std::string read = readValue(key);
      return !read.empty() && deliver(read, value, valueKind, false);
    }
    KMMediaKeyList** link = cache;
    while (*link && (*link)->name != key) link = &(*link)->next;
    if (!*link) {
      *link = new KMMediaKeyList{key, readValue(key)};
    } else if (!useCached) {
      (*link)->value = readValue(key);
    }
    return !(*link)->value.empty() && deliver((*link)->value, value, valueKind, true);
  });
}

bool KMMediaKeyGetBooleanValue(const char* name, bool defaultValue) {
  return withoutExceptions([&]() -> bool {
    char* text = nullptr;
    if (!KMMediaKeyIsSet(nullptr, name, mediaKeyCString, &text, mediaKeyCString, false)) return defaultValue;
    const std::unique_ptr<char, decltype(&std::free)> owner(text, std::free);
    for (const DebugKeyLookup* word = sKMDebugKeysBooleanLookupTable; word->name; ++word) {
      if (isSameWithoutCase(text, word->name)) return word->value != 0;
    }
    if (!isSameWithoutCase(text, "default")) {
      std::printf(
          "Warning: Media key \"%s\" contains the unrecognized value, \"%s\".  Defaulting to \"%s\".\n", name,
          text, defaultValue ? "enable" : "disable");
    }
    return defaultValue;
  });
}

void KMMediaKeyDisposeList(KMMediaKeyList** cache) {
  while (cache && *cache) {
    const std::unique_ptr<KMMediaKeyList> gone(*cache);
    *cache = gone->next;
  }
}
