// Tells the titles of a film, or gives it another one in its own file: title FILE [NEW_TITLE]
#include <kinemo/easy.h>

int main(int count, char** arguments) {
  if (count != 2 && count != 3) return std::fprintf(stderr, "title FILE [NEW_TITLE]\n"), 2;
  return easy::run([&] {
    const easy::Film movie = easy::open(arguments[1]);
    easy::Titles titles(movie);
    if (count == 3) {
      titles.replace(arguments[2]);
      easy::saveInPlace(movie, arguments[1]);
    }
    for (const easy::Title& title : titles.all()) std::printf("%s\n", easy::printable(title.text).c_str());
  });
}
