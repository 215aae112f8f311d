// URLs in data references of type 'url '.
#pragma once

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>

#include "host/big.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/text.h"
#include "kinemo/own_plug_ins/data_sources.h"

using URL = Owned<MRURLRef>;

// The text may end in a zero byte before the handle does. NULL when it is no URL.
inline URL parseReference(Handle reference, MRURLRef base = nullptr) {
  if (!reference || !*reference) return {};
  const std::size_t length = textUpToZeroIn(reference).size();
  if (length > INT32_MAX) return {};
  return URL(MRURLCreateWithBytes(nullptr, *reference, static_cast<MRIndex>(length), encodingASCII, base));
}

// Stands behind the text of a reference to data that its address has no more, which others in this process
// find by it. What is stored never has one.
struct SourceMark {
  Big<OSType> type;  // dataHandlerSource
  Big<std::int32_t> source;
};
// 0 without one.
inline std::int32_t sourceMarkedIn(std::string_view reference) {
  SourceMark mark;
  const std::size_t text = std::min(reference.find('\0'), reference.size()) + 1;
  if (text + sizeof mark != reference.size()) return 0;
  std::memcpy(&mark, reference.data() + text, sizeof mark);
  return mark.type == dataHandlerSource ? +mark.source : 0;
}
inline std::string_view withoutSource(std::string_view reference) {
  return reference.substr(0, reference.size() - (sourceMarkedIn(reference) != 0 ? sizeof(SourceMark) : 0));
}

// Stands behind the text of a reference to one version of what its address has, before the name that the
// server gives it: the version that somebody has copied from, for whoever reads that in another program.
inline constexpr Big<OSType> versionMark = 'vrsn';
inline std::string withVersion(const std::string& address, const std::string& version) {
  std::string reference = address + '\0';
  reference.append(reinterpret_cast<const char*>(&versionMark), sizeof versionMark);
  return reference + version;
}
// Empty without one.
inline std::string_view versionMarkedIn(std::string_view reference) {
  const std::size_t text = std::min(reference.find('\0'), reference.size()) + 1;
  if (text + sizeof versionMark >= reference.size()) return {};
  const std::string_view behind = reference.substr(text);
  const bool isMarked = std::memcmp(behind.data(), &versionMark, sizeof versionMark) == 0;
  return isMarked ? behind.substr(sizeof versionMark) : std::string_view();
}

inline bool hasScheme(MRURLRef url, MRStringRef scheme) {
  const Owned<MRStringRef> found(url ? MRURLCopyScheme(url) : nullptr);
  return found && MRStringCompare(found, scheme, kMRCompareCaseInsensitive) == 0;
}
