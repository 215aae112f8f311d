// What plug-ins tell of the files that they read.
#pragma once

#include <span>
#include <string_view>

#include "kinemo/atoms.h"

// 'mime' for a MIME type, 'ext ' for extensions with commas between them, 'desc' for what people call it.
struct DeclaredType {
  OSType kind;
  std::string_view text;
};

// As the atom container that clients get, or NULL.
[[nodiscard]] inline OSErr declareTypes(std::span<const DeclaredType> types, KMAtomContainer* list) {
  OSErr error = KMNewAtomContainer(list);
  for (const auto& [kind, text] : types) {
    if (error != noErr) break;
    error = KMInsertChild(*list, rootAtom, kind, 0, 0, static_cast<std::int32_t>(text.size()), text.data(),
                          nullptr);
  }
  if (error != noErr && *list) {
    KMDisposeAtomContainer(*list);
    *list = nullptr;
  }
  return error;
}
