// Writes all pictures of a film with the exporter in ppm_stream.cpp: ppms_of FILM.mov PICTURES.ppm
#include <kinemo/easy.h>

static void write(const std::string& path, const std::string& pictures) {
  if (easy::isNoPlainFile(pictures)) throw easy::Error{dupFNErr, pictures};
  const easy::Film movie = easy::open(path);
  if (!GetMovieIndTrackType(movie, 1, 'eyes', matchesMediaCharacteristic))
    throw std::runtime_error("There are no pictures in \u201c" + path + "\u201d.");
  const easy::File file(pictures);
  easy::check(ConvertMovieToDataRef(movie, nullptr, file.dataRef, file.type, 'PPMs', 0, 0, nullptr),
              pictures);
}

int main(int count, char** arguments) {
  if (count != 3) return std::fprintf(stderr, "ppms_of FILM.mov PICTURES.ppm\n"), 2;
  return easy::run([&] { write(arguments[1], arguments[2]); });
}
