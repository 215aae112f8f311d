// An exporter that writes all pictures of a film one behind the other, each as a PPM file has it: many programs read
// such streams, as ffmpeg does with "-f image2pipe".
//
// As a shared object in ~/.local/lib/halden/Components it serves every program of this user. film.cpp beside this
// file exports a film with it.
#include <host/components.h>
#include <host/cut.h>
#include <host/grevel.h>
#include <kinemo/calls/data_handler.h>
#include <kinemo/calls/movie_exporter.h>
#include <kinemo/kinemo.h>

#include <string>

namespace {

struct Exporter {
  MovieProgressUPP progress = nullptr;
  Word refCon;
};

OSErr open(Word, ComponentInstance instance) {
  SetComponentInstanceStorage(instance, new Exporter);
  return noErr;
}
OSErr close(Exporter* exporter, ComponentInstance) {
  delete exporter;
  return noErr;
}
OSErr setProgress(Exporter* exporter, MovieProgressUPP progress, Word refCon) {
  *exporter = {progress, refCon};
  return noErr;
}

std::string ppmOf(GWorldPtr world) {
  const PixMapHandle pixels = GetPortPixMap(world);
  const int width = (*pixels)->bounds.right, height = (*pixels)->bounds.bottom;
  std::string all = "P6 " + std::to_string(width) + " " + std::to_string(height) + " 255\n";
  for (int y = 0; y < height; ++y) {
    const char* const row = GetPixBaseAddr(pixels) + y * KMGetPixMapHandleRowBytes(pixels);
    for (int x = 0; x < width; ++x) all.append(row + 4 * x + 1, 3);  // behind alpha
  }
  return all;
}

OSErr writePictures(const Exporter& exporter, Movie movie, GWorldPtr world, TimeValue start,
                    TimeValue duration, ComponentInstance output) {
  const auto tell = [&](ProgressMessage message, TimeValue done) {
    const auto part = static_cast<Fixed>(0x10000 * std::int64_t{done} / std::max(duration, 1));
    return exporter.progress ? exporter.progress(movie, message, progressExport, part, exporter.refCon)
                             : OSErr{noErr};
  };
  OSErr error = tell(progressOpen, 0);
  std::int64_t offset = 0;
  for (TimeValue time = start; error == noErr && time >= 0 && time < start + duration;) {
    SetMovieTimeValue(movie, time);
    MoviesTask(movie, 0);
    const std::string picture = ppmOf(world);
    error = static_cast<OSErr>(DataHWrite64(output, picture.data(), &offset,
                                            static_cast<std::uint32_t>(picture.size()), nullptr, nullptr));
    offset += static_cast<std::int64_t>(picture.size());
    if (error == noErr) error = tell(progressUpdate, time - start);
    constexpr OSType seen = 'eyes';
    GetMovieNextInterestingTime(movie, nextTimeMediaSample, 1, &seen, time, 0x10000, &time, nullptr);
  }
  tell(progressClose, 0);
  return error;
}

// Where a film is in a view, its box is as large as that. Its pictures are not.
Rect frameOf(Movie movie, TimeValue time) {
  Rect frame;
  GetMovieBox(movie, &frame);
  if (const PicHandle picture = GetMoviePict(movie, time)) {
    frame = (*picture)->frame;
    KillPicture(picture);
  }
  return frame;
}

// The movie gets back its port and its time.
OSErr drawAll(const Exporter& exporter, Movie movie, TimeValue start, TimeValue duration,
              ComponentInstance output) {
  Rect box;
  GetMovieBox(movie, &box);
  const Rect frame = frameOf(movie, start);
  const Rect bounds = rectOf(0, 0, frame.bottom - frame.top, frame.right - frame.left);
  GWorldPtr world = nullptr;
  if (const OSErr error = NewGWorld(&world, 32, &bounds, nullptr, nullptr, 0)) return error;
  CGrafPtr port = nullptr;
  GDHandle device = nullptr;
  GetMovieGWorld(movie, &port, &device);
  const TimeValue time = GetMovieTime(movie, nullptr);
  SetMovieGWorld(movie, world, nullptr);
  SetMovieBox(movie, &bounds);
  const OSErr error = writePictures(exporter, movie, world, start, duration, output);
  SetMovieBox(movie, &box);
  SetMovieGWorld(movie, port, device);
  SetMovieTimeValue(movie, time);
  DisposeGWorld(world);
  return error;
}

OSErr exportMovie(const Exporter* instance, Handle dataRef, OSType type, Movie movie, Track, TimeValue start,
                  TimeValue duration) {
  // A client that has enough of it may close the instance when it hears of the progress.
  const Exporter exporter = *instance;
  OwnedInstance output;
  OSErr error =
      OpenADataHandler(dataRef, type, nullptr, 0, nullptr, dataRefCanRead | dataRefCanWrite, output.out());
  std::int64_t size = 0;
  // Somebody's data, which nobody said may go.
  if (error == noErr && DataHGetFileSize64(output, &size) == noErr && size > 0) return dupFNErr;
  if (error == noErr) error = static_cast<OSErr>(DataHOpenForWrite(output));
  if (error != noErr) return error;
  error = drawAll(exporter, movie, start, duration, output);
  const auto closed = static_cast<OSErr>(DataHCloseForWrite(output));
  return error == noErr ? closed : error;
}

constexpr ComponentOperation operations[] = {{openComponentSelector, receiveCall<open>},
                                             {closeComponentSelector, receiveCall<close>},
                                             {MovieExportSetProgressProcSelector, receiveCall<setProgress>},
                                             {MovieExportToDataRefSelector, receiveCall<exportMovie>}};
// The subtype is the type of the files. With a manufacturer of 0 it takes films with any media.
const ComponentRegistration exporter{
    {'spit', 'PPMs', 0, exportsMovies | componentIsThreadSafe, 0}, 1, "PPM Stream", operations, {}};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = 1;
  return &exporter;
}
