// Data references, as programs make them.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "host/memory.h"
#include "kinemo/data_references.h"

// Holds a data reference and its type together, so that a test can hand both to the library; the
// two functions below make one from a URL's text or from a path.
struct DataRef {
  OwnedHandle handle;
  OSType type = 0;
};

inline DataRef url(const std::string& text) {
  DataRef dataRef{{}, 'url '};
  // The size counts the terminating zero: "abc" takes 4 bytes.
  QRMemPtrToHand(text.c_str(), dataRef.handle.out(), static_cast<Size>(text.size() + 1));
  return dataRef;
}

// The file need not be there yet.
inline DataRef aliasOf(const std::filesystem::path& path) {
  DataRef dataRef;
  const std::string text = path;
  EXPECT_EQ(KMNewDataReferenceFromFullPath(text.c_str(), static_cast<std::uint32_t>(text.size()),
                                           posixPathStyle, 0, dataRef.handle.out(), &dataRef.type),
            noErr);
  return dataRef;
}
