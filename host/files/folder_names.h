// What lies in a folder.
#pragma once

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <cstring>
#include <string>

// The standard library's own iterator ends the program when memory is short.
//   FolderNames names(path);
//   while (const char* name = names.next()) ...
class FolderNames {
 public:
  explicit FolderNames(const std::string& path) : folder_(opendir(path.c_str())) {}
  // Of a folder that is open, and stays so.
  explicit FolderNames(int folder) {
    const int again = openat(folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    folder_ = again < 0 ? nullptr : fdopendir(again);
    if (!folder_ && again >= 0) close(again);
  }
  ~FolderNames() {
    if (folder_) closedir(folder_);
  }
  FolderNames(const FolderNames&) = delete;
  FolderNames& operator=(const FolderNames&) = delete;

  // False, with the reason in `errno`: the folder cannot be read.
  bool isOpen() const { return folder_ != nullptr; }

  // The next one but for "." and ".."; NULL at the end.
  const char* next() {
    const dirent* const entry = nextEntry();
    return entry ? entry->d_name : nullptr;
  }
  const dirent* nextEntry() {
    while (const dirent* const entry = folder_ ? readdir(folder_) : nullptr) {
      if (std::strcmp(entry->d_name, ".") != 0 && std::strcmp(entry->d_name, "..") != 0) return entry;
    }
    return nullptr;
  }

 private:
  DIR* folder_;
};
