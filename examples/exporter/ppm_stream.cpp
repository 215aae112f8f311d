// An exporter that writes all pictures of a film one behind the other, each as a PPM file has it: many programs read
// such streams, as ffmpeg does with "-f image2pipe".
//
// As a shared object in ~/.local/lib/halden/Components it serves every program of this user. film.cpp beside this
// file exports a film with it.
#include <string>

#include "exporter.h"
#include "pictures.h"

namespace {

std::string ppmOf(const Pictures& picture) {
  const int width = picture.width(), height = picture.height();
  std::string all = "P6 " + std::to_string(width) + " " + std::to_string(height) + " 255\n";
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) all.append(picture.row(y) + 4 * x + 1, 3);  // behind alpha
  }
  return all;
}

void writePictures(Movie film, Output& output, const Progress& progress) {
  Pictures pictures(film);
  const TimeValue duration = GetMovieDuration(film);
  std::int64_t place = 0;
  for (TimeValue time = 0; time < duration;) {
    const TimeValue next = pictures.draw(time);
    const std::string ppm = ppmOf(pictures);
    easy::check(output.write(ppm.data(), ppm.size(), place));
    place += static_cast<std::int64_t>(ppm.size());
    time = next;
    progress.update(time, duration);
  }
}

// The subtype is the type of the files. With a manufacturer of 0 it takes films with any media.
const ComponentRegistration exporter{{'spit', 'PPMs', 0, exportsMovies | componentIsThreadSafe, 0},
                                     1,
                                     "PPM Stream",
                                     exporterOperations<writePictures>,
                                     {}};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = 1;
  return &exporter;
}
