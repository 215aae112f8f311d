// URLs in data references of type 'url '.
#pragma once

#include <cstring>

#include "host/memory.h"
#include "host/mirel/mirel.h"

using URL = Owned<MRURLRef>;

// The text may end in a zero byte before the handle does. NULL when it is no URL.
inline URL parseReference(Handle reference, MRURLRef base = nullptr) {
  if (!reference || !*reference) return {};
  const std::size_t length = strnlen(*reference, static_cast<std::size_t>(QRMemGetHandleSize(reference)));
  if (length > INT32_MAX) return {};
  return URL(MRURLCreateWithBytes(nullptr, *reference, static_cast<MRIndex>(length), encodingASCII, base));
}

inline bool hasScheme(MRURLRef url, MRStringRef scheme) {
  const Owned<MRStringRef> found(url ? MRURLCopyScheme(url) : nullptr);
  return found && MRStringCompare(found, scheme, kMRCompareCaseInsensitive) == 0;
}
