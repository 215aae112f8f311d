// What both exporters here have in common: what they export, how a program hears of their progress, and where they write.
#pragma once

#include <host/components.h>
#include <kinemo/calls/data_handler.h>
#include <kinemo/calls/movie_exporter.h>
#include <kinemo/easy.h>

#include <system_error>

struct Exporter {
  MovieProgressUPP progress = nullptr;
  Word refCon;
};

// What is exported, as a movie of its own: whatever the program does with its movie meanwhile changes nothing.
inline easy::Film partOf(Movie movie, TimeValue start, TimeValue duration) {
  // What is missing would be black and silent, and nobody would notice before the original is gone.
  easy::checkIsStillThere(movie);
  Movie part = nullptr;
  easy::check(KMCopyMoviePart(movie, nullptr, start, duration, &part));
  easy::Film film(part);
  SetMovieActive(film, true);
  easy::waitFor(film, "");
  return film;
}

// Tells the program for as long as it lives.
class Progress {
 public:
  Progress(const Exporter& exporter, Movie movie) : exporter_(exporter), movie_(movie) {
    tell(progressOpen, 0);
  }
  ~Progress() { tell(progressClose, 0); }
  Progress(const Progress&) = delete;
  Progress& operator=(const Progress&) = delete;

  // An error that the program answers ends the export.
  void update(TimeValue done, TimeValue all) const {
    easy::check(tell(progressUpdate, static_cast<Fixed>(std::int64_t{fixedOne} * done / all)));
  }

 private:
  OSErr tell(ProgressMessage message, Fixed part) const {
    return exporter_.progress ? exporter_.progress(movie_, message, progressExport, part, exporter_.refCon)
                              : OSErr{noErr};
  }
  const Exporter exporter_;  // whose instance a program may close that has enough of it
  const Movie movie_;
};

// The new file.
class Output {
 public:
  Output(Handle dataRef, OSType type) {
    easy::check(OpenADataHandler(dataRef, type, nullptr, 0, nullptr, dataRefCanRead | dataRefCanWrite,
                                 handler_.out()));
    std::int64_t size = 0;
    // Somebody's data, which nobody said may go.
    if (DataHGetFileSize64(handler_, &size) == noErr && size > 0) throw easy::Error(dupFNErr, "");
    easy::check(static_cast<OSErr>(DataHOpenForWrite(handler_)));
  }
  OSErr write(const void* bytes, std::size_t size, std::int64_t place) {
    return static_cast<OSErr>(
        DataHWrite64(handler_, bytes, &place, static_cast<std::uint32_t>(size), nullptr, nullptr));
  }
  // A full disk may only be noticed now.
  void close() { easy::check(static_cast<OSErr>(DataHCloseForWrite(handler_))); }

 private:
  OwnedInstance handler_;
};

// Writes the film. An easy::Error ends the export.
using Write = void (*)(Movie film, Output& output, const Progress& progress);

inline OSErr openExporter(Word, ComponentInstance instance) {
  SetComponentInstanceStorage(instance, new Exporter);
  return noErr;
}
inline OSErr closeExporter(Exporter* exporter, ComponentInstance) {
  delete exporter;
  return noErr;
}
inline OSErr setProgress(Exporter* exporter, MovieProgressUPP progress, Word refCon) {
  *exporter = {progress, refCon};
  return noErr;
}
template <Write write>
OSErr exportMovie(const Exporter* exporter, Handle dataRef, OSType type, Movie movie, Track, TimeValue start,
                  TimeValue duration) {
  try {
    const Progress progress(*exporter, movie);
    Output output(dataRef, type);
    const easy::Film film = partOf(movie, start, duration);
    write(film, output, progress);
    easy::checkIsStillThere(film);
    output.close();
    return noErr;
  } catch (const easy::Error& error) {
    return error.number;
  } catch (const std::system_error&) {  // no more threads
    return memFullErr;
  }
}

template <Write write>
constexpr ComponentOperation exporterOperations[] = {
    {openComponentSelector, receiveCall<openExporter>},
    {closeComponentSelector, receiveCall<closeExporter>},
    {MovieExportSetProgressProcSelector, receiveCall<setProgress>},
    {MovieExportToDataRefSelector, receiveCall<exportMovie<write>>}};
