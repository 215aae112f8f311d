// Saves ten small pictures of a film, from its beginning to its end: thumbnails FILE FOLDER
#include <kinemo/easy.h>

static void makeThumbnails(const std::string& path, const std::string& folder) {
  const easy::Film movie = easy::open(path);
  easy::waitFor(movie, path);
  const ComponentResult status = GetMovieStatus(movie, nullptr);
  std::filesystem::create_directories(folder);
  constexpr int pictures = 10;
  for (int i = 0; i < pictures; ++i) {
    const easy::Canvas canvas(160, 90);
    easy::goTo(movie, easy::secondsOf(movie) * i / pictures);
    easy::draw(movie, canvas);
    easy::checkIsStillThere(movie, status);
    const std::string file = folder + "/" + std::to_string(i) + ".png";
    std::error_code ignored;
    // A folder can come with links of these names to any picture.
    if (std::filesystem::is_symlink(file, ignored)) std::filesystem::remove(file, ignored);
    easy::savePNG(canvas, file);
  }
}

int main(int count, char** arguments) {
  if (count != 3) return std::fprintf(stderr, "thumbnails FILE FOLDER\n"), 2;
  return easy::run([&] { makeThumbnails(arguments[1], arguments[2]); });
}
