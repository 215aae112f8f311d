// Files that conversions read and write, in a folder of their own.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "host/aliases.h"
#include "kinemo/kinemo.h"
#include "tests/support/host_folder.h"

// The folder is made on each call, which does no harm when it is there already, so a caller can
// write to the path at once. The file itself is not made.
inline std::filesystem::path pathOf(const char* name) {
  std::filesystem::create_directories(scratchFolder() / "files");
  return scratchFolder() / "files" / name;
}
inline FSSpec specOf(const char* name) {
  FSSpec file;
  NativePathNameToFSSpec(pathOf(name).c_str(), &file);
  return file;
}
inline OwnedHandle refOf(const char* name) {
  const FSSpec file = specOf(name);
  OwnedHandle alias;
  KMNewAlias(&file, alias.out(), false);
  return alias;
}
// The stream is a temporary and closes at the end of the statement, so the text is in the file
// when this returns. What the file held before is replaced.
inline void write(const char* name, const std::string& text) { std::ofstream(pathOf(name)) << text; }
// A file that cannot be opened reads as an empty string, just like an empty one.
inline std::string read(const char* name) {
  std::ostringstream text;
  text << std::ifstream(pathOf(name)).rdbuf();
  return text.str();
}
// Stores the movie with its description at the beginning, as servers have films, and disposes of it.
inline std::string storedForServers(Movie movie, const char* name) {
  const FSSpec file = specOf(name);
  const Movie flat = FlattenMovieData(
      movie, flattenAddMovieToDataFork | flattenForceMovieResourceBeforeMovieData, &file, 'KNPL', 0, 0);
  EXPECT_NE(flat, nullptr) << GetMoviesError();
  // Both movies go before the file is read. The caller must not use the one it passed in after
  // this.
  DisposeMovie(flat);
  DisposeMovie(movie);
  return read(name);
}
// Saves a movie in place, in the file that it was opened from.
inline OSErr saveAgain(Movie movie, const char* name = "film.mov") {
  const FSSpec file = specOf(name);
  std::int16_t fork = 0;
  EXPECT_EQ(OpenMovieFile(&file, &fork, 3), noErr);
  const OSErr error = UpdateMovieResource(movie, fork, movieInDataForkResID, nullptr);
  EXPECT_EQ(CloseMovieFile(fork), noErr);
  return error;
}
inline std::string filesThere() {
  std::string names;
  for (const auto& entry : std::filesystem::directory_iterator(scratchFolder() / "files")) {
    if (entry.path().filename() != ".halden") names += entry.path().filename().string() + ' ';
  }
  return names;
}
inline OSType typeOf(const char* name) {
  const FSSpec file = specOf(name);
  FilewellInfo info{};
  FSpGetFInfo(&file, &info);
  return info.type;
}

struct MovieIn {
  // The movie starts as null, so the destructor has nothing to dispose of when opening gave none.
  // Copies are forbidden because two of them would dispose of the same movie.
  explicit MovieIn(const char* name) { NewMovieFromDataRef(&movie, 0, nullptr, refOf(name), 'alis'); }
  ~MovieIn() {
    if (movie) DisposeMovie(movie);
  }
  MovieIn(const MovieIn&) = delete;
  MovieIn& operator=(const MovieIn&) = delete;
  Movie movie = nullptr;
};
