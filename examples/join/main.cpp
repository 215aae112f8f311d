// Joins clips of any size to one film of 1280 by 720: join NEW_FILE CLIP...
#include <kinemo/easy.h>

static void join(const std::string& path, const std::vector<std::string>& clips) {
  // Who has forgotten the first name would lose a clip.
  if (std::filesystem::exists(path)) throw std::runtime_error("\u201c" + path + "\u201d is there already.");
  easy::NewMovie film(path);
  for (const std::string& name : clips) {
    const easy::Film clip = easy::open(name);
    easy::waitFor(clip, name);
    easy::layInPlace(clip, 1280, 720);
    easy::check(InsertMovieSegment(clip, film, 0, GetMovieDuration(clip), GetMovieDuration(film)), name);
  }
  film.save();
}

int main(int count, char** arguments) {
  if (count < 3) return std::fprintf(stderr, "join NEW_FILE CLIP...\n"), 2;
  return easy::run([&] { join(arguments[1], {arguments + 2, arguments + count}); });
}
