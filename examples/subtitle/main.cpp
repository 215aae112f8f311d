// Shows the texts of a subtitle file (SRT, in UTF-8) below the pictures of a movie: subtitle FILE TEXTS.srt NEW_FILE
#include <kinemo/easy.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <initializer_list>
#include <locale>
#include <sstream>
#include <stdexcept>
#include <string>

namespace {

// Without the end of the line, which has two characters in files from some systems.
bool readLine(std::istream& file, std::string* line) {
  if (!std::getline(file, *line)) return false;
  if (line->ends_with('\r')) line->pop_back();
  return true;
}

// Texts have marks for their look, as in "<i>Hello</i>" and "{\an8}", which nobody shall read.
bool isMark(std::string mark) {
  if (mark.starts_with("{")) return mark.starts_with("{\\");
  mark = mark.substr(mark.starts_with("</") ? 2 : 1);
  mark.resize(mark.find_first_of(" >"));
  for (char& letter : mark) letter |= 0x20;  // to lower case, which would be another letter in Turkish
  return std::ranges::count(std::initializer_list<const char*>{"b", "i", "u", "s", "font"}, mark) > 0;
}
std::string withoutMarks(std::string text) {
  for (std::size_t start = 0; (start = text.find_first_of("<{", start)) != std::string::npos;) {
    const std::size_t end = text.find(text[start] == '<' ? '>' : '}', start);
    if (end != std::string::npos && isMark(text.substr(start, end + 1 - start))) {
      text.erase(start, end + 1 - start);
    } else {
      ++start;
    }
  }
  return text;
}

// Films are shown as large as the screen allows, so letters in a large one must be large too. Lines have up to some
// 42 letters, about half as wide as high, and fit into a film that was taken upright, too.
int fontSizeFor(Movie movie) {
  Rect box;
  GetMovieBox(movie, &box);
  constexpr int least = 18, linesInPicture = 20, heightsInLine = 24;
  return std::max(std::min((box.right - box.left) / heightsInLine, (box.bottom - box.top) / linesInPicture),
                  least);
}

// Below the pictures, in the movie's own time.
Track newTextTrack(Movie movie, int fontSize, const easy::Memory& memory, const std::string& path) {
  constexpr int leastWidth = 320;  // for films that only sound
  Rect box;
  GetMovieBox(movie, &box);
  const int height = 4 * fontSize;  // for three lines
  const Track track = easy::newTrack(movie, 'text', std::max(box.right - box.left, leastWidth), height,
                                     GetMovieTimeScale(movie), path, &memory);
  MatrixRecord place;
  SetIdentityMatrix(&place);
  TranslateMatrix(&place, box.left * fixedOne, box.bottom * fixedOne);
  SetTrackMatrix(track, &place);
  return track;
}

// Until the film ends: behind its last picture there would be none.
void addTexts(Track track, int fontSize, const std::string& path) {
  const Movie movie = GetTrackMovie(track);
  const TimeValue filmEnd = GetMovieDuration(movie);
  const TimeScale scale = GetMovieTimeScale(movie);
  std::ifstream file(path);
  if (!file) throw easy::Error{fnfErr, path};
  TextDescription look{};
  look.alignment = alignTextCenter;
  look.fontSize = static_cast<std::int16_t>(fontSize);
  look.color = RGBColor{0xFFFF, 0xFFFF, 0xFFFF};
  TimeValue end = 0;
  const auto addUntil = [&](double seconds, const std::string& text) {
    const auto time = static_cast<TimeValue>(std::min(seconds * scale, double(filmEnd)));
    if (time > end) easy::addText(track, look, text, time - end, path);
    end = std::max(end, time);
  };
  bool hasTexts = false;
  for (std::string line; readLine(file, &line);) {
    // "00:00:01,500 --> 00:00:04,000", then lines of text up to an empty one.
    int hours[2], minutes[2];
    double seconds[2];
    char colon;
    std::string arrow;
    std::replace(line.begin(), line.end(), ',', '.');
    std::istringstream times(line);
    times.imbue(std::locale::classic());  // the program's own may want the comma
    times >> hours[0] >> colon >> minutes[0] >> colon >> seconds[0] >> arrow;
    times >> hours[1] >> colon >> minutes[1] >> colon >> seconds[1];
    if (!times || arrow != "-->") continue;
    hasTexts = true;
    std::string text;
    while (readLine(file, &line) && !line.empty()) text += (text.empty() ? "" : "\n") + line;
    addUntil(hours[0] * 3600 + minutes[0] * 60 + seconds[0], "");
    addUntil(hours[1] * 3600 + minutes[1] * 60 + seconds[1], withoutMarks(text));
  }
  if (!hasTexts)
    throw std::runtime_error("There are no subtitles in \u201c" + path + "\u201d. It must be SRT, in UTF-8.");
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 4) return std::fprintf(stderr, "subtitle FILE TEXTS.srt NEW_FILE\n"), 2;
  return easy::run([&] {
    const easy::Memory memory;
    const easy::Film movie = easy::open(arguments[1]);
    const int fontSize = fontSizeFor(movie);
    addTexts(newTextTrack(movie, fontSize, memory, arguments[1]), fontSize, arguments[2]);
    easy::save(movie, arguments[3]);
  });
}
