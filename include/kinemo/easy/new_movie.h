// New movies, and the files that they are made in.
#pragma once

#include <unistd.h>

#include <filesystem>
#include <stdexcept>
#include <string>
#include <utility>

#include "host/counting.h"
#include "host/file_moves.h"
#include "kinemo/easy/movies.h"

namespace easy {

// The place of a film that is being made. If there is one of that name already, the new one is made beside it
// and takes its place when it is whole; what never became whole goes, also when the program was killed: with the next
// one.
class NewFile {
 public:
  explicit NewFile(const std::string& path) : path_(wholeOf(path)), made_(placeFor(path_)) {
    if (isNoPlainFile(path_)) throw Error{dupFNErr, path};
    if (!hasFolder(path_)) throw Error{dirNFErr, path};
    // Nobody may replace an old film that its owner has protected.
    if (std::filesystem::exists(path_) && access(path_.c_str(), W_OK) != 0) throw Error{permErr, path};
  }
  ~NewFile() {
    FSRef made;
    if (!isWhole_ && FSPathMakeRef(made_.c_str(), &made, nullptr) == noErr) FSDeleteObject(&made);
  }
  NewFile(const NewFile&) = delete;
  NewFile& operator=(const NewFile&) = delete;

  const std::string& path() const { return made_; }  // where to make it
  bool isFor(const std::string& path) const { return !isAddress(path) && wholeOf(path) == path_; }
  // Whether nothing that the movie plays lies in other files, or in memory.
  bool hasAllOf(Movie movie) const {
    return !anySource(movie, [&](Media media, std::int16_t index) { return !isHere(media, index); });
  }
  // Whether something was recorded here, which a track need not play yet.
  bool hasSamplesOf(Movie movie) const {
    return anySource(movie, [&](Media media, std::int16_t index) {
      return GetMediaDuration(media) > 0 && isHere(media, index);
    });
  }
  // The whole film has its name already: only what was made beside it goes.
  void isReplaced() { isWhole_ = made_ == path_; }
  // It stays as it is, beside the older film if there is one.
  void keep() {
    isWhole_ = true;
    std::error_code ignored;
    if (made_ != path_) std::filesystem::rename(made_, freeName(path_), ignored);
  }
  void isWhole() {
    isWhole_ = true;
    if (made_ == path_) return;
    FSRef made, old;
    check(FSPathMakeRef(made_.c_str(), &made, nullptr), path_);
    OSErr error = FSPathMakeRef(path_.c_str(), &old, nullptr);
    if (error == noErr) error = FSReplaceObject(&made, &old);
    if (error == noErr) {
      if (FSPathMakeRef(made_.c_str(), &old, nullptr) == noErr) FSDeleteObject(&old);
      return;
    }
    // It stays beside the other one, where the user finds it.
    std::filesystem::rename(made_, freeName(path_));
    if (error != fnfErr) throw Error{error, path_};
  }

 private:
  // A link to another film stays one: the new one takes the place of what it leads to.
  static std::string wholeOf(const std::string& path) {
    FSRef item;
    bool isBehindLink = false;
    char found[4096];
    if (FSPathMakeRef(path.c_str(), &item, nullptr) == noErr &&
        FSFindReplaced(&item, &isBehindLink) == noErr && FSRefMakePath(&item, found, sizeof found) == noErr)
      return found;
    std::error_code error;
    const std::filesystem::path whole =
        std::filesystem::weakly_canonical(std::filesystem::absolute(path, error), error);
    if (path.empty() || error) throw Error{error == std::errc::permission_denied ? permErr : bdNamErr, path};
    return whole;
  }
  static std::string freeName(std::string path) {
    while (std::filesystem::exists(path)) path += ".new";
    return path;
  }
  // Only plain letters and digits of the old name: others are written differently for FSMakeTemporaryName, or are no
  // UTF-8.
  static std::string placeFor(const std::filesystem::path& path) {
    if (!std::filesystem::exists(path)) return path;
    HFSUniStr255 name{};
    for (const char c : path.filename().string()) {
      const bool isPlain =
          (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '.';
      if (isPlain) name.unicode[name.length++] = static_cast<UniChar>(c);
    }
    FSMakeTemporaryName(&name);
    return path.parent_path() / std::string(name.unicode, name.unicode + name.length);
  }
  template <typename Test>
  static bool anySource(Movie movie, Test test) {
    for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
      const Media media = GetTrackMedia(GetMovieIndTrack(movie, i));
      std::int16_t count = 0;
      if (GetMediaDataRefCount(media, &count) != noErr) continue;
      for (const std::int16_t index : upTo(count)) {
        if (test(media, index)) return true;
      }
    }
    return false;
  }
  bool isHere(Media media, std::int16_t index) const {
    OwnedHandle dataRef;
    OSType type = 0;
    std::error_code ignored;
    return GetMediaDataRef(media, index, dataRef.out(), &type, nullptr) == noErr &&
           std::filesystem::equivalent(pathOf(dataRef, type), made_, ignored);
  }

  const std::string path_, made_;
  bool isWhole_ = false;
};

// A new movie in a file of its own, where its samples go, and when it is saved all else that it plays. Without `save`
// there is no such file, unless it was the disk that had no more room: then the file has what was recorded until then.
// Where not even the little was left that saving takes, it does not open, but its samples can still be rescued.
class NewMovie {
 public:
  explicit NewMovie(const std::string& path) : path_(path), place_(path), movie_(nullptr) {
    const File file(place_.path());
    Movie movie = nullptr;
    check(CreateMovieStorage(file.dataRef, file.type, 'KNPL', 0,
                             createMovieFileDeleteCurFile | createMovieFileDontCreateResFile | newMovieActive,
                             &storage_, &movie),
          path);
    movie_ = Film(movie);
  }
  ~NewMovie() {
    if (!storage_) return;
    // A film that went meanwhile has taken the last error with it, but not the first one.
    const bool lacksRoom = lacksRoom_ || GetMoviesError() == dskFulErr || GetMoviesStickyError() == dskFulErr;
    const bool stays = lacksRoom && place_.hasSamplesOf(movie_);
    if (stays) AddMovieToStorage(movie_, storage_);
    CloseMovieStorage(storage_);
    if (stays) place_.keep();
  }
  NewMovie(const NewMovie&) = delete;
  NewMovie& operator=(const NewMovie&) = delete;
  operator Movie() const { return movie_; }
  operator Word() const { return Movie{movie_}; }  // for calls to components
  const std::string& path() const { return path_; }
  bool isFor(const std::string& path) const { return place_.isFor(path); }

  // What is added to a saved one goes nowhere.
  bool isSaved() const { return !storage_; }
  void checkIsNotSaved() const {
    if (isSaved())
      throw std::runtime_error("\u201c" + path_ + "\u201d is saved already. Open it to change it further.");
  }
  void save() {
    checkIsNotSaved();
    if (!place_.hasAllOf(movie_)) {
      saveWithClips();
      place_.isReplaced();
      return check(CloseMovieStorage(std::exchange(storage_, nullptr)), path_);
    }
    const OSErr error = AddMovieToStorage(movie_, storage_);
    lacksRoom_ = error == dskFulErr;  // who makes some can save again
    check(error, path_);
    check(CloseMovieStorage(std::exchange(storage_, nullptr)), path_);
    place_.isWhole();
  }

 private:
  // Copies them, or who gets the film would see nothing of them.
  void saveWithClips() {
    try {
      easy::save(movie_, path_);
    } catch (const Error& error) {
      if (error.number != dskFulErr || !place_.hasSamplesOf(movie_)) throw;
      lacksRoom_ = true;
      throw Error{
          dskFulErr, path_,
          "There is no room left for \u201c" + path_ +
              "\u201d with copies of the clips that it plays. What was recorded stays: delete files that you "
              "no longer need, and save it again."};
    }
  }

  const std::string path_;
  NewFile place_;
  ComponentInstance storage_ = nullptr;
  Film movie_;
  bool lacksRoom_ = false;
};

// Also a copy of what there is until now, under another name.
inline void save(NewMovie& movie, const std::string& path) {
  movie.isFor(path) ? movie.save() : save(Movie{movie}, path);
}

}  // namespace easy
