// Saving a changed movie of 500,000 samples beside making the same atom, writing it and flushing once. At
// most: 1.5 times that when it goes to the end of the file, 4 times when it takes the place of the old one.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <string>

#include "host/memory.h"
#include "kinemo/kinemo.h"

namespace {

constexpr int samples = 500000;

// In the current folder, since a folder for temporary files may lie in memory.
class File {
 public:
  File() {
    EnterMovies();
    NativePathNameToFSSpec("updating.mov", &spec_);
    CreateMovieFile(&spec_, 'test', 0, createMovieFileDeleteCurFile | createMovieFileDontCreateResFile, &fork,
                    &movie);
    OwnedHandle dataRef;
    OSType type = 0;
    GetMovieDefaultDataRef(movie, dataRef.out(), &type);
    Track track = NewMovieTrack(movie, 0, 0, 0);
    Media media = NewTrackMedia(track, 'vide', 600, dataRef, type);
    const OwnedHandle description(QRMemNewHandleClear(sizeof(ImageDescription)));
    reinterpret_cast<ImageDescription*>(*Handle{description})->size = sizeof(ImageDescription);
    // No two that follow each other are alike, so each has its entries in the tables.
    SampleRefRecord sample{};
    for (int i = 0; i < samples; ++i) {
      sample.dataOffset = i * 1000;
      sample.dataSize = static_cast<std::uint32_t>(100 + i % 7);
      sample.durationPerSample = 10 + i % 2;
      sample.numberOfSamples = 1;
      AddMediaSampleReferences64(media, reinterpret_cast<SampleDescriptionHandle>(Handle{description}), 1,
                                 &sample, nullptr);
    }
    InsertMediaIntoTrack(track, 0, 0, GetMediaDuration(media), 0x10000);
    AddMovieResource(movie, fork, nullptr, nullptr);
  }
  ~File() {
    DisposeMovie(movie);
    CloseMovieFile(fork);
    DeleteMovieFile(&spec_);
    ExitMovies();
  }

  Movie movie = nullptr;
  std::int16_t fork = 0;

 private:
  FSSpec spec_;
};

void makeWriteAndFlush(benchmark::State& state) {
  const File file;
  for (auto _ : state) {
    const OwnedHandle atom(QRMemNewHandle(0));
    PutMovieIntoHandle(file.movie, atom);
    std::int64_t end = 0;
    DKGetEOF64(file.fork, &end);
    DKWrite64(file.fork, QRMemGetHandleSize(atom), *Handle{atom}, end, nullptr);
    DKFlush(file.fork);
  }
}

void updateAtTheEnd(benchmark::State& state) {
  const File file;
  std::string note;
  for (auto _ : state) {
    note += "longer";  // than the place of the one before
    SetUserDataItem(GetMovieUserData(file.movie), note.data(), static_cast<std::int32_t>(note.size()), 'note',
                    1);
    UpdateMovieResource(file.movie, file.fork, movieInDataForkResID, nullptr);
  }
}

void updateInPlace(benchmark::State& state) {
  const File file;
  for (auto _ : state) UpdateMovieResource(file.movie, file.fork, movieInDataForkResID, nullptr);
}

BENCHMARK(makeWriteAndFlush)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(updateAtTheEnd)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(updateInPlace)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
