// The client behind ./demo: tells about a file and plays it. Without one it makes a movie first.
#include <kinemo/easy.h>

#include <cstdio>
#include <filesystem>

#include "movie.h"

namespace {

namespace fs = std::filesystem;

void show(const char* name) {
  const std::string folder = DEMO_FOLDER;
  fs::create_directories(folder);
  std::error_code ignored;
  const std::string path = name ? name : folder + "/movie.mov";
  if (fs::is_directory(path, ignored))
    throw std::runtime_error("\u201c" + path + "\u201d is a folder. Name a file in it.");
  if (!name) makeMovie(path);
  if (!easy::isAddress(path) && !fs::exists(path, ignored)) throw easy::Error{fnfErr, path};
  const easy::File file(path);
  easy::check(describe(file), path);
  easy::check(play(file, path.substr(path.rfind('/') + 1), folder), path);
}

}  // namespace

int main(int argc, char** argv) {
  return easy::run([&] {
    const std::uint32_t version = GetDorvikVersion();
    std::printf("Kinemo %x.%x\n", version >> 24, version >> 20 & 0xF);
    show(argc > 1 ? argv[1] : nullptr);
  });
}
