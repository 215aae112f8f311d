// Makes a movie for the media handler in fade.cpp and saves what it shows as a picture: fade_film FILE.mov
#include <kinemo/easy.h>

static void makeAndShow(const std::string& path) {
  easy::NewFilm film(path, 64, 48);
  SampleDescription description{};
  description.size = sizeof description;
  description.format = 'fade';
  film.addTrack('fade', 64, 48, description, "\xFF\x20\x20\x20\x20\xFF", 2);
  film.save();

  const easy::Film movie = easy::open(path);
  const easy::Canvas canvas(64, 48);
  SetMovieTimeValue(movie, GetMovieDuration(movie) / 2);
  easy::draw(movie, canvas);
  easy::savePNG(canvas, path + ".png");
}

int main(int count, char** arguments) {
  if (count != 2) return std::fprintf(stderr, "fade_film FILE.mov\n"), 2;
  return easy::run([&] { makeAndShow(arguments[1]); });
}
