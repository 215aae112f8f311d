// Makes a movie for the codec in flat.cpp and saves what it shows as a picture: flat_film FILE.mov
#include <kinemo/easy.h>

static void makeAndShow(const std::string& path) {
  easy::NewFilm film(path, 64, 48);
  for (const char* color : {"\xFF\x20\x20", "\x20\xFF\x20"})
    film.addFrame('flat', 64, 48, std::string(color, 3), 0.5);
  film.save();

  const easy::Film movie = easy::open(path);
  easy::check(static_cast<OSErr>(GetMovieStatus(movie, nullptr)), path);  // is the codec there?
  const easy::Canvas canvas(64, 48);
  easy::draw(movie, canvas);
  easy::savePNG(canvas, path + ".png");
}

int main(int count, char** arguments) {
  if (count != 2) return std::fprintf(stderr, "flat_film FILE.mov\n"), 2;
  return easy::run([&] { makeAndShow(arguments[1]); });
}
