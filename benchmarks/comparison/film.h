// A movie of one track for the comparisons.
#pragma once

#include <string>

#include "host/memory.h"
#include "kinemo/kinemo.h"

inline constexpr Fixed normalSpeed = 0x10000;

class Film {
 public:
  // Its data lie in memory.
  explicit Film(OSType type, std::int16_t width = 0, std::int16_t height = 0) {
    movie = NewMovie(newMovieActive);
    Handle bytes = QRMemNewHandleClear(0);
    data_.reset(bytes);
    OwnedHandle reference;
    QRMemPtrToHand(&bytes, reference.out(), sizeof bytes);
    addTrack(type, width, height, reference, 'hndl');
  }
  // ... or in a new file.
  Film(OSType type, const char* path) {
    NativePathNameToFSSpec(path, &file);
    CreateMovieFile(&file, 'test', 0, createMovieFileDeleteCurFile | createMovieFileDontCreateResFile, &fork,
                    &movie);
    OwnedHandle reference;
    OSType referenceType = 0;
    GetMovieDefaultDataRef(movie, reference.out(), &referenceType);
    addTrack(type, 0, 0, reference, referenceType);
  }
  ~Film() {
    DisposeMovie(movie);
    if (!fork) return;
    CloseMovieFile(fork);
    DeleteMovieFile(&file);
  }
  Film(const Film&) = delete;
  Film& operator=(const Film&) = delete;

  // Samples behind the others, for BeginMediaEdits and EndMediaEdits around them.
  void add(const std::string& bytes, TimeValue duration, Handle description, std::uint32_t flags = 0) const {
    AddMediaSample2(media, bytes.data(), static_cast<Size>(bytes.size()), duration, 0,
                    reinterpret_cast<SampleDescriptionHandle>(description), 1, flags, nullptr);
  }
  // Plays all of the media.
  void play() const { InsertMediaIntoTrack(track, 0, 0, GetMediaDuration(media), normalSpeed); }

  Movie movie = nullptr;
  Track track = nullptr;
  Media media = nullptr;
  FSSpec file{};
  std::int16_t fork = 0;

 private:
  void addTrack(OSType type, std::int16_t width, std::int16_t height, Handle reference,
                OSType referenceType) {
    track = NewMovieTrack(movie, width * normalSpeed, height * normalSpeed, 0);
    media = NewTrackMedia(track, type, 600, reference, referenceType);
  }
  OwnedHandle data_;
};

// The least description that a type of media can have.
inline Handle plainDescription(OSType type) {
  const Handle description = QRMemNewHandleClear(sizeof(SampleDescription));
  auto& record = *reinterpret_cast<SampleDescription*>(*description);
  record.size = sizeof record;
  record.format = type;
  return description;
}
