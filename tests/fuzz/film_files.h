// Films from outside, as files in a folder that goes when the process ends.
#pragma once

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "host/memory.h"
#include "kinemo/data_references.h"
#include "kinemo/errors.h"

// In memory where that is possible: films that are saved wait for the disk.
inline std::filesystem::path newFolder(const std::string& name) {
  const std::filesystem::path memory = "/dev/shm";
  const auto folder = (access(memory.c_str(), W_OK) == 0 ? memory : std::filesystem::temp_directory_path()) /
                      (name + '-' + std::to_string(getpid()));
  std::filesystem::create_directories(folder);
  static std::filesystem::path& made = *new std::filesystem::path(folder);
  std::atexit([] {
    std::error_code ignored;
    std::filesystem::remove_all(made, ignored);
  });
  return folder;
}

inline void writeFile(const std::string& path, const std::uint8_t* data, std::size_t size) {
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(data), static_cast<std::streamsize>(size));
}

// Of a file that need not exist.
inline OwnedHandle referenceTo(const std::string& path) {
  OwnedHandle dataRef;
  if (KMNewDataReferenceFromFullPath(path.c_str(), static_cast<std::uint32_t>(path.size()), posixPathStyle, 0,
                                     dataRef.out(), nullptr) != noErr)
    std::abort();
  return dataRef;
}
