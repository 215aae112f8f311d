// Films with a sample and a note, which tests save and find again.
#pragma once

#include "host/aliases.h"
#include "tests/moviefile/stored_movie.h"
#include "tests/support/described_image.h"
#include "tests/support/saving.h"

inline constexpr std::uint32_t withoutResources = createMovieFileDontCreateResFile;

inline FSSpec fileNamed(const char* name) {
  FSSpec file;
  NativePathNameToFSSpec((savingFolder() / name).c_str(), &file);
  return file;
}

// Adds a sample of these bytes at the end of the movie's only track.
inline OSErr record(Movie movie, const std::string& bytes) {
  Track track = GetMovieIndTrack(movie, 1);
  Media media = track ? GetTrackMedia(track) : nullptr;
  if (!track) {
    OwnedHandle dataRef;
    OSType type = 0;
    GetMovieDefaultDataRef(movie, dataRef.out(), &type);
    track = NewMovieTrack(movie, 0, 0, 0);
    media = NewTrackMedia(track, 'vide', 600, dataRef, type);
  }
  const DescribedImage description;
  OSErr error = BeginMediaEdits(media);
  TimeValue64 time = 0;
  if (error == noErr) {
    error = AddMediaSample2(media, bytes.data(), static_cast<Size>(bytes.size()), 10, 0, description, 1, 0,
                            &time);
    const OSErr ended = EndMediaEdits(media);
    if (error == noErr) error = ended;
  }
  return error == noErr ? InsertMediaIntoTrack(track, -1, static_cast<TimeValue>(time), 10, 0x10000) : error;
}

// Makes the movie differ, and its atom larger or smaller.
inline void setNote(Movie movie, char letter, std::size_t size) {
  const std::string text(size, letter);
  SetUserDataItem(GetMovieUserData(movie), text.data(), static_cast<std::int32_t>(size), 'note', 1);
}

// The note's letter and size, and the bytes of all samples.
inline std::string toldBy(Movie movie) {
  const OwnedHandle note(QRMemNewHandle(0));
  GetUserData(GetMovieUserData(movie), note, 'note', 1);
  std::string text = contentsOf(note);
  text = text.substr(0, 1) + std::to_string(text.size());
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    Media media = GetTrackMedia(GetMovieIndTrack(movie, i));
    for (TimeValue time = 0; media && time < GetMediaDuration(media); time += 10) {
      const OwnedHandle data(QRMemNewHandle(0));
      Size size = 0;
      const OSErr error = GetMediaSample(media, data, 0, &size, time, nullptr, nullptr, nullptr, nullptr, 1,
                                         nullptr, nullptr);
      text += ' ' + (error == noErr ? contentsOf(data) : std::to_string(error));
    }
  }
  return text;
}

// The movie in the file; empty when there is none.
inline std::string seenIn(const char* name, std::int16_t id = 0) {
  EnterMovies();
  const FSSpec file = fileNamed(name);
  std::int16_t fork = 0;
  Movie movie = nullptr;
  if (OpenMovieFile(&file, &fork, 1) != noErr) return {};
  const OSErr error = NewMovieFromFile(&movie, fork, &id, nullptr, 0, nullptr);
  const std::string told = error == noErr ? toldBy(movie) : std::string();
  if (movie) DisposeMovie(movie);
  CloseMovieFile(fork);
  return told;
}

// How the user of a program saves a new movie.
inline OSErr create(const char* name, std::uint32_t flags, std::int16_t id, std::size_t noteSize) {
  EnterMovies();
  const FSSpec file = fileNamed(name);
  std::int16_t fork = 0;
  Movie movie = nullptr;
  OSErr error = CreateMovieFile(&file, 'test', 0, flags, &fork, &movie);
  if (error == noErr) error = record(movie, "first");
  if (movie) setNote(movie, 'a', noteSize);
  if (error == noErr) error = AddMovieResource(movie, fork, &id, nullptr);
  const OSErr closed = CloseMovieFile(fork);
  if (movie) DisposeMovie(movie);
  return error == noErr ? closed : error;
}
