// Plays a movie in a window, with its controller under it: play FILE
#include <kinemo/easy.h>

int main(int count, char** arguments) {
  if (count != 2) return std::fprintf(stderr, "play FILE\n"), 2;
  const std::string file = arguments[1];
  return easy::run([&] {
    const easy::Film movie = easy::open(file, newMovieIdleImportOK);  // it may still arrive while it plays
    easy::playInWindow(movie, file.substr(file.rfind('/') + 1));
  });
}
