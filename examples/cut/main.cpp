// Saves a part of a movie, given in seconds, as a new movie: cut FILE FROM TO NEW_FILE
#include <kinemo/easy.h>

#include <algorithm>
#include <stdexcept>

static void cut(const std::string& from, double start, double end, const std::string& to) {
  const easy::Film movie = easy::open(from);
  const auto timeIn = [&](double seconds) {
    return easy::timeIn(GetMovieTimeScale(movie), std::clamp(seconds, 0.0, easy::secondsOf(movie)));
  };
  // An empty film would replace the one that may be there.
  if (!(start < end && timeIn(start) < timeIn(end)))
    throw std::runtime_error("There is nothing of \u201c" + from + "\u201d between these times.");
  SetMovieSelection(movie, timeIn(start), timeIn(end) - timeIn(start));
  const easy::Film part(CopyMovieSelection(movie));
  easy::check(GetMoviesError(), from);
  easy::layInPlace(part);
  easy::save(part, to);
  std::printf("%.1f of %.1f seconds\n", easy::secondsOf(part), easy::secondsOf(movie));
}

int main(int count, char** arguments) {
  double start = 0, end = 0;
  char more = 0;  // as in "1,5" or "0:01"
  if (count != 5 || std::sscanf(arguments[2], "%lf%c", &start, &more) != 1 ||
      std::sscanf(arguments[3], "%lf%c", &end, &more) != 1) {
    return std::fprintf(stderr, "cut FILE FROM TO NEW_FILE, for example: cut day.mov 0.5 1.5 part.mov\n"), 2;
  }
  return easy::run([&] { cut(arguments[1], start, end, arguments[4]); });
}
