// Exporting a movie of 1 GB as it is, beside a plain loop that reads and writes the same bytes. At most: 1.3
// times that, and 1.5 times in fragments.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <string>
#include <vector>

#include "host/memory.h"
#include "kinemo/kinemo.h"

namespace {

// Writes a movie of 1000 seconds to disk and times its export, whole or in fragments, beside
// copying the file with read and write. File makes the source when constructed and removes source
// and target at its end, and each benchmark has one of its own. The target is deleted before each
// pass, so every pass writes a new file. One second takes 900435 bytes of pictures and 176400 of
// sound, about 1.08 GB in all.
constexpr int seconds = 1000, framesPerSecond = 30;
constexpr Size frameSize = 30'000, rate = 44'100, soundFrameSize = 4;
constexpr const char *source = "exporting.mov", *target = "exported.mov";

FSSpec fileOf(const char* path) {
  FSSpec file;
  NativePathNameToFSSpec(path, &file);
  return file;
}
OwnedHandle aliasOf(const char* path) {
  const FSSpec file = fileOf(path);
  OwnedHandle alias;
  KMNewAlias(&file, alias.out(), false);
  return alias;
}

// Returns the media still open for edits: the caller adds samples and then ends the edits. The
// caller also owns the description.
Media addTrack(Movie movie, OSType type, TimeScale scale, OwnedHandle* description) {
  OwnedHandle dataRef;
  OSType dataRefType = 0;
  // With the movie's default data reference, the samples go where the movie keeps its own data.
  GetMovieDefaultDataRef(movie, dataRef.out(), &dataRefType);
  const Media media = NewTrackMedia(NewMovieTrack(movie, 0, 0, 0), type, scale, dataRef, dataRefType);
  description->reset(
      QRMemNewHandleClear(type == 'soun' ? Size{sizeof(SoundDescription)} : Size{sizeof(ImageDescription)}));
  // Each kind of description begins with its size, so the general type will do for setting it.
  reinterpret_cast<SampleDescription*>(*Handle{*description})->size =
      static_cast<std::int32_t>(QRMemGetHandleSize(*description));
  BeginMediaEdits(media);
  return media;
}

// In the current folder, since a folder for temporary files may lie in memory.
class File {
 public:
  File() {
    EnterMovies();
    const FSSpec file = fileOf(source);
    std::int16_t fork = 0;
    CreateMovieFile(&file, 'test', 0, createMovieFileDeleteCurFile | createMovieFileDontCreateResFile, &fork,
                    &movie);
    OwnedHandle pictures, sound;
    const Media video = addTrack(movie, 'vide', framesPerSecond, &pictures);
    const Media audio = addTrack(movie, 'soun', rate, &sound);
    auto& format = *reinterpret_cast<SoundDescription*>(*Handle{sound});
    format.format = 'twos';
    format.channelCount = 2;
    format.sampleSize = 16;
    format.sampleRate = rate << 16;
    // One second of sound, 176400 bytes. The pictures use the beginning of it, as none is longer
    // than 30029 bytes.
    const std::string data(rate * soundFrameSize, 'x');
    for (int second = 0; second < seconds; ++second) {
      for (int i = 0; i < framesPerSecond; ++i) {
        // The sizes run from 30000 to 30029, so the samples cannot share one. Only the first
        // picture of each second is a key frame; the flag 1 marks the others as dependent.
        AddMediaSample2(video, data.data(), frameSize + i, 1, 0,
                        reinterpret_cast<SampleDescriptionHandle>(Handle{pictures}), 1, i ? 1 : 0, nullptr);
      }
      // Adds 44100 samples of 4 bytes in one call.
      AddMediaSample2(audio, data.data(), rate * soundFrameSize, 1, 0,
                      reinterpret_cast<SampleDescriptionHandle>(Handle{sound}), rate, 0, nullptr);
    }
    for (const Media media : {video, audio}) {
      EndMediaEdits(media);
      InsertMediaIntoTrack(GetMediaTrack(media), 0, 0, GetMediaDuration(media), 0x10000);
    }
    // Comes after the insertions, so that the movie stored in the file has its tracks filled.
    AddMovieResource(movie, fork, nullptr, nullptr);
    CloseMovieFile(fork);
  }
  ~File() {
    // The movie is given up before its file is deleted and the library is left.
    DisposeMovie(movie);
    unlink(source);
    unlink(target);
    ExitMovies();
  }
  Movie movie = nullptr;
};

void readAndWrite(benchmark::State& state) {
  const File file;
  std::vector<char> buffer(1 << 20);
  for (auto _ : state) {
    unlink(target);
    const int from = open(source, O_RDONLY), to = open(target, O_WRONLY | O_CREAT | O_TRUNC, 0666);
    for (ssize_t size = 0; (size = read(from, buffer.data(), buffer.size())) > 0;) {
      if (write(to, buffer.data(), static_cast<std::size_t>(size)) != size) state.SkipWithError("disk full");
    }
    // Makes the time include the data's way to the disk, not just into the system's cache.
    fsync(to);
    close(from);
    close(to);
  }
}

void exportMovie(benchmark::State& state) {
  const File file;
  for (auto _ : state) {
    unlink(target);
    if (ConvertMovieToDataRef(file.movie, nullptr, aliasOf(target), 'alis', 'MooV', 0, conversionReplacesFile,
                              nullptr) != noErr)
      state.SkipWithError("not exported");
  }
}

// Answers only the question about fragments; for the others it reports that it has no value to
// give.
OSErr wantFragments(OSType, OSType property, std::uint32_t, void* value, Word, Word) {
  if (property != 'mfrg') return flattenNotGiven;
  *static_cast<std::uint8_t*>(value) = true;
  return noErr;
}
void exportInFragments(benchmark::State& state) {
  const File file;
  for (auto _ : state) {
    unlink(target);
    if (FlattenMovieDataWithProc(file.movie, aliasOf(target), 'alis', wantFragments, nullptr) != noErr)
      state.SkipWithError("not exported");
  }
}

// Real time, because waiting for the disk uses no processor time. Three passes are enough for
// files of this size.
BENCHMARK(readAndWrite)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);
BENCHMARK(exportMovie)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);
BENCHMARK(exportInFragments)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);

}  // namespace
