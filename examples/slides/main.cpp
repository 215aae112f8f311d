// Makes a film of pictures, three seconds each, and a sound: slides NEW_FILE SOUND PICTURE...
//
// The sound is a WAVE file or another film, the pictures are TIFF files or whatever else opens as a film.
#include <kinemo/easy.h>

static void makeSlides(const std::string& path, const std::string& sound,
                       const std::vector<std::string>& pictures) {
  constexpr int width = 640, height = 480, seconds = 3;
  easy::NewFilm film(path, width, height);
  for (const std::string& picture : pictures) {
    const easy::Canvas canvas(width, height);
    easy::draw(easy::open(picture), canvas);
    film.add(canvas, seconds);
  }
  const easy::Film song = easy::open(sound);
  // Only what is heard while there are pictures.
  const TimeValue end = easy::timeIn(GetMovieTimeScale(song), seconds * double(pictures.size()));
  if (const TimeValue rest = GetMovieDuration(song) - end; rest > 0)
    easy::check(DeleteMovieSegment(song, end, rest), sound);
  film.addSoundOf(song);
  // Who has forgotten the first name would lose what has that of the second one.
  if (!GetMovieIndTrackType(film, 1, 'soun', matchesMediaType))
    throw std::runtime_error("There is no sound in \u201c" + sound + "\u201d.");
  film.save();
}

int main(int count, char** arguments) {
  if (count < 4) return std::fprintf(stderr, "slides NEW_FILE SOUND PICTURE...\n"), 2;
  return easy::run([&] { makeSlides(arguments[1], arguments[2], {arguments + 3, arguments + count}); });
}
