// Writes a film with one of the exporters beside this file: as one film for everybody, or as a stream of its pictures.
//
//   export_film FILM.mov FILM.mp4
//   export_film FILM.mov PICTURES.ppm
#include <kinemo/easy.h>

static void write(const std::string& path, const std::string& made) {
  if (easy::isNoPlainFile(made)) throw easy::Error{dupFNErr, made};
  if (!easy::hasFolder(made)) throw easy::Error{dirNFErr, made};
  const easy::Film movie = easy::open(path);
  const easy::File file(made);
  const OSErr error =
      ConvertMovieToDataRef(movie, nullptr, file.dataRef, file.type, made.ends_with(".ppm") ? 'PPMs' : 'mpg4',
                            0, conversionReplacesFile, nullptr);
  if (error == handlerNotOpened)
    throw easy::Error{error, made,
                      "The exporter for \u201c" + made + "\u201d is not installed. README.md tells how."};
  easy::checkWritten(error, movie, made);
}

int main(int count, char** arguments) {
  if (count != 3) return std::fprintf(stderr, "export_film FILM.mov FILM.mp4 (or PICTURES.ppm)\n"), 2;
  return easy::run([&] { write(arguments[1], arguments[2]); });
}
