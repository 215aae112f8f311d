// The client behind ./demo: tells about a file and plays it. Without one it makes a movie first.
#include <cstdio>
#include <filesystem>

#include "../easy.h"
#include "movie.h"

namespace {

int run(const char* name) {
  const std::string folder = DEMO_FOLDER;
  std::filesystem::create_directories(folder);
  std::error_code ignored;  // there is no file without a name
  const std::string path = name ? std::filesystem::absolute(name, ignored).string() : folder + "/movie.mov";
  if (std::filesystem::is_directory(path, ignored)) {
    std::fprintf(stderr, "\u201c%s\u201d is a folder. Name a file in it.\n", path.c_str());
    return 1;
  }
  FSSpec file;
  OSErr error = NativePathNameToFSSpec(path.c_str(), &file);
  if (!name && (error == noErr || error == fnfErr)) error = makeMovie(file);
  if (error == noErr) error = describe(file);
  if (error == noErr) error = play(file, folder);
  std::fflush(stdout);
  if (error != noErr) std::fprintf(stderr, "%s\n", easy::textOf({error, name ? name : path}).c_str());
  return error == noErr ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
  if (EnterMovies() != noErr) return 1;
  const std::uint32_t version = GetDorvikVersion();
  std::printf("Kinemo %x.%x\n", version >> 24, version >> 20 & 0xF);
  const int result = run(argc > 1 ? argv[1] : nullptr);
  ExitMovies();
  return result;
}
