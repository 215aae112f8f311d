// Files to test with, and short ways from one name of an item to another.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "host/files.h"
#include "tests/support/bytes.h"
#include "tests/support/host_folder.h"

namespace fs = std::filesystem;

// Text with its length in front.
class Name {
 public:
  // "Disk:" becomes the byte 5 and five letters. One byte holds the length, so texts may have at
  // most 255.
  Name(std::string_view text) : text_(static_cast<char>(text.size()) + std::string(text)) {}
  // Points into this object: a Name made within a call lasts until that call is over.
  operator ConstStr255Param() const { return reinterpret_cast<ConstStr255Param>(text_.data()); }

 private:
  std::string text_;
};

inline std::string textOf(const unsigned char* name) {
  return {reinterpret_cast<const char*>(name) + 1, name[0]};
}

// Replaces what the file held. The stream closes within its statement, so the text can be read by
// others on return.
inline fs::path writeFile(const fs::path& path, std::string_view text = "contents") {
  fs::create_directories(path.parent_path());
  std::ofstream(path) << text;
  return path;
}

inline FSRef refOf(const fs::path& path) {
  FSRef item{};
  EXPECT_EQ(FSPathMakeRef(path.c_str(), &item, nullptr), noErr) << path;
  return item;
}
// The result is not checked, as missing files have an FSSpec too; refOf() in contrast needs the
// item to exist.
inline FSSpec specOf(const fs::path& path) {
  FSSpec spec{};
  NativePathNameToFSSpec(path.c_str(), &spec);
  return spec;
}

inline std::string pathOf(const FSRef& item) {
  char path[4096] = "";
  EXPECT_EQ(FSRefMakePath(&item, path, sizeof path), noErr);
  return path;
}
inline std::string pathOf(const FSSpec& spec) {
  char path[4096] = "";
  EXPECT_EQ(FSSpecToNativePathName(&spec, path, sizeof path), noErr);
  return path;
}

inline FSCatalogInfo infoOf(const FSRef& item) {
  FSCatalogInfo info{};
  EXPECT_EQ(FSGetCatalogInfo(&item, 0, &info, nullptr, nullptr, nullptr), noErr);
  return info;
}
