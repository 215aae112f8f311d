// A file with the resources of another one, as it lies beside that and is copied along with it. What was read can be
// written, and is the same then.
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "host/files.h"
#include "host/memory.h"
#include "host/resources.h"

namespace {

namespace fs = std::filesystem;

const fs::path& folder() {
  // The process number keeps processes that run at the same time apart. The path is never
  // destroyed, so the cleanup at exit can still use it.
  static const fs::path& made =
      *new fs::path(fs::temp_directory_path() / ("resources-" + std::to_string(getpid())));
  return made;
}

// All that can be read, as one text.
std::string readAll(std::int16_t file) {
  std::string all;
  for (const OSType type : {'moov', 'STR#', 'abcd'}) {
    // Resources are counted from 1 within a type, and a null handle ends the type.
    for (std::int16_t i = 1; const Handle resource = Get1IndResource(type, i); ++i) {
      std::int16_t id = 0;
      OSType found = 0;
      Str255 name;
      // What was found by its index must have its info and belong to the file that was opened, not
      // to another open one.
      if (GetResInfo(resource, &id, &found, name) != noErr || HomeResFile(resource) != file) std::abort();
      // The first byte of the name is its length: 4 and "film" give the four letters.
      all +=
          std::to_string(found) + ' ' + std::to_string(id) + ' ' + std::string(name + 1, name + 1 + name[0]);
      all.append(*resource, static_cast<std::size_t>(GetHandleSize(resource)));
    }
  }
  return all;
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  fs::create_directories(folder() / ".halden");
  std::ofstream(folder() / "film").put('x');
  std::atexit([] {
    // With an error code the removal reports failures instead of throwing them during exit.
    std::error_code ignored;
    fs::remove_all(folder(), ignored);
  });
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // The stream is a temporary, so the file is closed at the end of this statement, before it is
  // opened below.
  std::ofstream(folder() / ".halden" / "film", std::ios::binary)
      .write(reinterpret_cast<const char*>(data), static_cast<std::streamsize>(size));
  FSSpec spec;
  if (NativePathNameToFSSpec((folder() / "film").c_str(), &spec) != noErr) std::abort();
  FilewellInfo info;
  FSpGetFInfo(&spec, &info);
  constexpr std::int8_t readAndWrite = 3;
  const std::int16_t file = HOpenResFile(spec.volume, spec.folder, spec.name, readAndWrite);
  if (file == -1) return 0;
  const std::string before = readAll(file);
  Handle added = NewHandle(3);
  // A resource that was added belongs to the file, so the handle is disposed here only after an
  // error.
  if (AddResource(added, 'abcd', UniqueResourceID('abcd'), nullptr) != noErr) DisposeHandle(added);
  if (CloseResFile(file) != noErr) return 0;
  const std::int16_t again = HOpenResFile(spec.volume, spec.folder, spec.name, readAndWrite);
  // The new resource has the type that readAll reads last, so the old text must still be the
  // beginning of the new one.
  if (again == -1 || !readAll(again).starts_with(before)) std::abort();
  CloseResFile(again);
  return 0;
}
