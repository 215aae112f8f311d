// The client behind ./demo: tells about a file and plays it. Without one it makes a movie first.
#include <kinemo/kinemo.h>

#include <cstdio>
#include <filesystem>

#include "movie.h"

namespace {

int run(const char* name) {
  const std::string folder = DEMO_FOLDER;
  std::filesystem::create_directories(folder);
  const std::string path = name ? std::filesystem::absolute(name).string() : folder + "/movie.mov";
  FSSpec file;
  OSErr error = NativePathNameToFSSpec(path.c_str(), &file);
  if (!name && (error == noErr || error == fnfErr)) error = makeMovie(file);
  if (error != noErr || !describe(file)) {
    std::fprintf(stderr, "%s: error %d\n", path.c_str(), error);
    return 1;
  }
  error = play(file, folder);
  if (error != noErr) std::printf("This is no movie that can be played (%d).\n", error);
  // Of any other file there is no more to say.
  return name ? 0 : error != noErr;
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
