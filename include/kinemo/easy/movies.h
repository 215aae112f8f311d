// Movies and the files they lie in: opening, playing, saving.
#pragma once

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>

#include "host/aliases.h"
#include "host/counting.h"
#include "host/cut.h"
#include "host/files.h"
#include "host/memory.h"
#include "host/mirel/array.h"
#include "host/mirel/data.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/easy/errors.h"

namespace easy {

// A movie that goes with its owner.
class Film {
 public:
  explicit Film(Movie movie) : movie_(movie) {}
  Film(Film&& other) noexcept : movie_(std::exchange(other.movie_, nullptr)) {}
  Film& operator=(Film&& other) noexcept {
    std::swap(movie_, other.movie_);
    return *this;
  }
  ~Film() {
    if (movie_) DisposeMovie(movie_);
  }
  operator Movie() const { return movie_; }
  operator Word() const { return Movie{movie_}; }  // for calls to components

 private:
  Movie movie_;
};

// The address as servers know it, with codes for letters beyond ASCII and for what no address has, such as spaces:
// "%D0%A4".
inline std::string plainAddress(const std::string& address) {
  std::string plain;
  for (std::size_t i = 0; i < address.size(); ++i) {
    const char byte = address[i];
    const std::string digits = address.substr(i + 1, 2);
    const bool isCode =
        digits.size() == 2 && digits.find_first_not_of("0123456789abcdefABCDEF") == std::string::npos;
    const bool isPlain = byte > ' ' && byte < 0x7F && !std::strchr("\"<>\\^`{|}", byte);
    char code[4] = {byte};
    if (!isPlain || (byte == '%' && !isCode)) std::snprintf(code, sizeof code, "%%%02X", byte & 0xFF);
    plain += code;
  }
  return plain;
}

// A file, which need not be there yet, or the address of one on a server, as in "http://localhost/film.mov".
class File {
 public:
  explicit File(const std::string& path) {
    if (isAddress(path)) {
      const std::string address = plainAddress(path);
      const OSErr error = KMNewDataReferenceFromURL(
          address.data(), static_cast<std::uint32_t>(address.size()), 0, dataRef.out(), &type);
      check(error == memFullErr ? fnfErr : error, path);  // text that is no address
      return;
    }
    const std::string whole = std::filesystem::absolute(path).string();
    OSErr error = KMNewDataReferenceFromFullPath(whole.data(), static_cast<std::uint32_t>(whole.size()),
                                                 posixPathStyle, 0, dataRef.out(), &type);
    if (error == memFullErr) error = refer(whole.c_str());
    check(error, path);
  }
  OwnedHandle dataRef;
  OSType type = 0;

 private:
  // For names that are no UTF-8.
  OSErr refer(const char* path) {
    FSSpec file;
    const OSErr error = NativePathNameToFSSpec(path, &file);
    return error == noErr || error == fnfErr ? KMNewDataReferenceFromFSSpec(&file, 0, dataRef.out(), &type)
                                             : error;
  }
};

// The formats that a film has and nothing here decodes, as in "'avc1', 'mp4a'".
inline std::string missingFormats(Movie movie) {
  Owned<MRArrayRef> tracks;
  std::string names;
  if (KMGetMovieMissingComponents(movie, nullptr, tracks.out()) != noErr || !tracks) return names;
  for (MRIndex i = 0; i < MRArrayGetCount(tracks); ++i) {
    const auto track = static_cast<MRDictionaryRef>(MRArrayGetValueAtIndex(tracks, i));
    const auto data = static_cast<MRDataRef>(MRDictionaryGetValue(track, MRLiteral("MissingComponents")));
    for (MRIndex at = 0; data && at < MRDataGetLength(data); at += MRIndex{sizeof(MissingComponent)}) {
      MissingComponent missing;
      std::memcpy(&missing, MRDataGetBytes(data) + at, sizeof missing);
      const Big<OSType> format = missing.subtype;
      const std::string name = "'" + std::string(reinterpret_cast<const char*>(&format), 4) + "'";
      if (names.find(name) == names.npos) names += (names.empty() ? "" : ", ") + name;
    }
  }
  return names;
}

// The file that a data reference leads to, or would lead to if it were there; empty for other data.
inline std::string pathOf(Handle dataRef, OSType type) {
  FSRef file;
  char found[4096];
  if (type == 'alis' && FSResolveAlias(nullptr, dataRef, &file, nullptr) == noErr &&
      FSRefMakePath(&file, found, sizeof found) == noErr)
    return found;  // also when its name is no UTF-8
  OwnedHandle path;
  if (KMGetDataReferenceFullPath(dataRef, type, posixPathStyle, path.out()) != noErr) return "";
  return {*Handle{path}, static_cast<std::size_t>(GetHandleSize(path))};
}

// A data reference of a media as its user knows it: a path, or an address. Empty for other data.
struct Source {
  Source(Media media, std::int16_t index) {
    OwnedHandle dataRef;
    OSType type = 0;
    if (GetMediaDataRef(media, index, dataRef.out(), &type, nullptr) != noErr) return;
    const Handle data = dataRef;
    const std::string address(*data, strnlen(*data, static_cast<std::size_t>(GetHandleSize(data))));
    isOnServer = type == 'url ' && address.starts_with("http");
    name = isOnServer ? address : pathOf(dataRef, type);
    Owned<MRStringRef> nameAlone;  // where its folder is gone too, nobody knows the path
    if (name.empty() && KMGetDataReferenceTargetNameMRString(dataRef, type, nameAlone.out()) == noErr &&
        nameAlone)
      name = utf8Of(nameAlone);
  }
  std::string name;
  bool isOnServer = false;
};

// The first clip that a track plays and that cannot be read: its file is gone, or has become another one. Empty when there
// is none. Whoever wants to know is also told of one that ends too early.
inline std::string missingClipOf(Track track, bool orCutShort = false) {
  const Media media = GetTrackMedia(track);
  const OwnedHandle description(NewHandle(0)), data(NewHandle(0));
  const auto format = reinterpret_cast<SampleDescriptionHandle>(Handle{description});
  const auto nameOfMissing = [&](std::int16_t index, TimeValue64 time) -> std::string {
    const Source clip(media, index);
    const bool isMissing =
        !clip.isOnServer && GetMediaSample(media, data, 0, nullptr, static_cast<TimeValue>(time), nullptr,
                                           nullptr, nullptr, nullptr, 1, nullptr, nullptr) != noErr;
    return isMissing ? clip.name : "";
  };
  struct Sample {
    std::int64_t end = 0;
    TimeValue64 time = 0;
  };
  std::map<std::int16_t, Sample> last;  // of what is played of each, as it lies in its file
  SampleRefRecord runs[64];
  for (std::int32_t i = 1; i <= GetTrackEditCount(track); ++i) {
    TimeValue start = -1, length = 0;
    GetTrackEditInfo(track, i, nullptr, nullptr, &start, &length, nullptr);
    const TimeValue64 end = std::min<TimeValue64>(TimeValue64{start} + length, INT32_MAX);
    for (TimeValue64 time = start; time >= 0 && time < end;) {
      std::int32_t count = 0;
      if (GetMediaSampleReferences64(media, static_cast<TimeValue>(time), &start, format, nullptr,
                                     std::int32_t{std::size(runs)}, &count, runs) != noErr)
        break;
      time = start;
      const std::int16_t index = (*format)->dataRefIndex;
      const auto [known, isNew] = last.try_emplace(index);
      if (isNew) {
        if (const std::string name = nameOfMissing(index, time); !name.empty()) return name;
      }
      for (const SampleRefRecord* run = runs; run < runs + count && time < end; ++run) {
        const TimeValue64 duration = run->durationPerSample;
        const TimeValue64 played =
            std::min<TimeValue64>(run->numberOfSamples, (end - time - 1) / duration + 1);
        const std::int64_t place = run->dataOffset + run->dataSize / run->numberOfSamples * played;
        if (place > known->second.end) known->second = {place, time + (played - 1) * duration};
        time += duration * run->numberOfSamples;
      }
    }
  }
  if (!orCutShort) return "";
  for (const auto& [index, sample] : last) {
    if (const std::string name = nameOfMissing(index, sample.time); !name.empty()) return name;
  }
  return "";
}

inline std::string missingClipOf(Movie movie, bool orCutShort = false) {
  std::string clip;
  for (std::int32_t i = 1; clip.empty() && i <= GetMovieTrackCount(movie); ++i)
    clip = missingClipOf(GetMovieIndTrack(movie, i), orCutShort);
  // The file of one that was cut short can be gone too, while its beginning is still read.
  const bool isUnnamed = clip.empty() && !orCutShort && GetMovieStatus(movie, nullptr) == unresolvedDataRef;
  return isUnnamed ? missingClipOf(movie, true) : clip;
}

inline std::string textOfMissing(const std::string& clip, bool isGone = true) {
  return "\u201c" + clip + (isGone ? "\u201d was not found" : "\u201d could not be read") +
         ", and the film plays a part of it.";
}

// Says what of a film will not be seen or heard, and why.
inline void tellWhatIsMissing(Movie movie, const std::string& path) {
  const auto status = static_cast<OSErr>(GetMovieStatus(movie, nullptr));
  if (status == noErr) return;
  const std::string formats = status == noCodec ? missingFormats(movie) : "";
  const bool isGone = status == unresolvedDataRef;
  const bool isCutShort = status == eofErr;
  const std::string clip = isGone || isCutShort || status == permErr ? missingClipOf(movie, isCutShort) : "";
  const std::string text = !formats.empty()
                               ? "\u201c" + shownName(path) + "\u201d needs a decoder for " + formats + "."
                           : clip.empty() ? textOf({status, path})
                           : isCutShort   ? textOf({status, clip})
                                          : textOfMissing(clip, isGone);
  static thread_local std::string told;  // a view finds it too
  if (std::exchange(told, text) != text) std::fprintf(stderr, "%s\n", printable(text).c_str());
}

// Opens a movie, or anything else that an importer knows. What of it is missing is told on standard error.
// With newMovieIdleImportOK it may still grow while it plays.
inline Film open(const std::string& path, std::uint32_t flags = 0) {
  std::error_code ignored;
  if (!isAddress(path) && !std::filesystem::exists(path, ignored) && !ignored) throw Error{fnfErr, path};
  if (isNoPlainFile(path)) throw Error{noMovieFound, path};
  const File file(path);
  Movie movie = nullptr;
  const auto make = [&](std::uint32_t all) {
    return NewMovieFromDataRef(&movie, all, nullptr, file.dataRef, file.type);
  };
  const OSErr error = make(newMovieActive | flags);
  // It lacks all that it plays.
  if (error == unresolvedDataRef && make(newMovieDontResolveDataRefs) == noErr) {
    const std::string clip = missingClipOf(Film(movie));
    if (!clip.empty()) throw Error{error, clip, textOfMissing(clip)};
  }
  check(error, path);
  Film film(movie);
  tellWhatIsMissing(film, path);
  return film;
}

// Where data lies that could not be read: a clip that is missing, or what comes from a server, or else the file of the
// movie's first track.
inline std::string sourceOf(Movie movie) {
  const std::string missing = missingClipOf(movie, true);
  if (!missing.empty()) return missing;
  std::string source;
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    const Media media = GetTrackMedia(GetMovieIndTrack(movie, i));
    std::int16_t count = 0;
    if (GetMediaDataRefCount(media, &count) != noErr) continue;
    for (const std::int16_t index : upTo(count)) {
      const Source one(media, index);
      if (one.isOnServer) return one.name;
      if (source.empty()) source = one.name;
    }
  }
  return source.empty() ? "the movie" : source;
}

// After writing a new file of what a movie plays: an error names that file, or what of the movie could not be read.
inline void checkWritten(OSErr error, Movie movie, const std::string& path) {
  const bool isGone = error == unresolvedDataRef || error == fnfErr;
  // A clip can belong to somebody else, who lets nobody read it.
  const std::string missing = isGone || error == permErr || error == ioErr ? missingClipOf(movie) : "";
  if (!missing.empty()) throw Error{error, missing, textOfMissing(missing, isGone)};
  const std::string source = error == noErr ? "" : sourceOf(movie);
  // No writing ends so, and servers break off more often than disks.
  const bool isReading = error == eofErr || error == transferFailed || error == noCodec ||
                         error == damagedFrame || error == noTrackAtIndex ||
                         (error == ioErr && isAddress(source));
  check(error, isReading ? source : path);
}

// After a picture of a film that did not come: a card may have been pulled, or a server have broken off, and the picture
// before would stay. What was missing before, when the status was that, is known already, and of a damaged picture there is
// no more.
inline void checkIsStillThere(Movie movie, ComponentResult before = noErr) {
  const ComponentResult status = GetMovieStatus(movie, nullptr);
  if (status != before && status != damagedFrame) checkWritten(static_cast<OSErr>(status), movie, "");
}

// Saves a movie with all its data in one new file. When that fails, a film that was there stays.
inline void save(Movie movie, const std::string& path) {
  std::error_code ignored;
  if (isNoPlainFile(path)) throw Error{dupFNErr, path};
  if (!hasFolder(path)) throw Error{dirNFErr, path};
  // Of an address nobody knows here whether there was a film.
  const bool isNew = !isAddress(path) && !std::filesystem::exists(path, ignored) && !ignored;
  const File file(path);
  const Film saved(FlattenMovieDataToDataRef(movie, flattenAddMovieToDataFork, file.dataRef, file.type,
                                             'KNPL', 0, createMovieFileDeleteCurFile));
  const OSErr error = GetMoviesError();
  if (error != noErr && isNew) DeleteMovieStorage(file.dataRef, file.type);  // and what is kept beside it
  checkWritten(error, movie, path);
}

// Why a film that was opened is not saved in its place: the usual texts are about files that nobody can open. Empty where
// those will do.
inline std::string whyNotInPlace(OSErr error, const std::string& path) {
  std::error_code ignored;
  if (!std::filesystem::exists(path, ignored)) return "";
  const std::string name = "\u201c" + path + "\u201d", instead = " Save the film under another name.";
  if (error == fnfErr) return "Another program has put a new file in the place of " + name + "." + instead;
  if (error == permErr && std::ofstream(path, std::ios::app))
    return name + " was changed since it was opened here, or more of it is still to come." + instead;
  return "";
}

// Saves what was changed about a film in its own file, also when that is an MP4. What is there of its data stays.
// Other players may miss a few pictures where H.265 was cut: save writes a new film, which has them all.
inline void saveInPlace(Movie movie, const std::string& path) {
  const File file(path);
  ComponentInstance storage = nullptr;
  OSErr error = OpenMovieStorage(file.dataRef, file.type, dataRefCanRead | dataRefCanWrite, &storage),
        closing = noErr;
  if (error == noErr) {
    error = UpdateMovieInStorage(movie, storage);
    closing = CloseMovieStorage(storage);
  }
  if (error == noMovieFound)
    throw std::runtime_error("\u201c" + path +
                             "\u201d is no film, so nothing is written into it. Save a new one.");
  if (const std::string why = whyNotInPlace(error, path); !why.empty()) throw Error{error, path, why};
  check(error != noErr ? error : closing, path);
}

inline double secondsOf(Movie movie) { return double(GetMovieDuration(movie)) / GetMovieTimeScale(movie); }
// The first moment of a time scale at which the picture of that time is seen: it can begin between two moments, and the
// one before shows the picture before. A thousandth of a moment is what decimals may have added.
inline TimeValue timeIn(TimeScale scale, double seconds) {
  return static_cast<TimeValue>(std::min(std::ceil(seconds * scale - 0.001), double{INT32_MAX}));
}
inline void goTo(Movie movie, double seconds) {
  SetMovieTimeValue(movie, timeIn(GetMovieTimeScale(movie), seconds));
}

// Waits until all of a film is there that comes from a server. Drawing never waits: who takes one picture
// after the other would get old ones, or none. A recording on this machine may never end: what there is of it
// is enough.
inline void waitFor(Movie movie, const std::string& path) {
  const auto isAllRead = [&] {
    bool isRead = false;
    return !isAddress(path) && KMGetMoviePrivateInfo('idon', movie, &isRead) == noErr && isRead &&
           PrivateGetMovieLoadState(movie, loadStateWithoutImporters, nullptr) == loadStateComplete;
  };
  for (std::int32_t state = 0; (state = GetMovieLoadState(movie)) < loadStateComplete && !isAllRead();) {
    if (state < 0) throw Error{static_cast<OSErr>(GetMovieStatus(movie, nullptr)), path};
    MoviesTask(movie, 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
}

// Plays to the end, or until what is still to arrive breaks off. Where data is late the film waits for it, as in a
// window. Between its turns the program sleeps.
inline void play(Movie movie) {
  OwnedInstance controller;
  check(OpenADefaultComponent('play', 0, controller.out()));
  MCSetMovie(controller, movie, nullptr, Point{});
  Fixed rate = GetMoviePreferredRate(movie);
  check(GetMoviesError());  // there may be no movie
  if (rate == 0) rate = 0x10000;
  for (MCDoAction(controller, controllerPrerollAndPlay, rate); rate != 0;) {
    MCIdle(controller);
    MCDoAction(controller, controllerGetRate, &rate);
    TimeValue milliseconds = 0;
    KMGetTimeUntilNextTask(&milliseconds, 1000);
    std::this_thread::sleep_for(std::chrono::milliseconds(std::clamp<TimeValue>(milliseconds, 1, 20)));
  }
}

// Telephones turn a film about its corner and leave it beside its place. Lays it where other films lie, so
// that their parts go together. With a size it becomes as large as that allows, and lies in the middle: so clips of
// different cameras follow each other.
inline void layInPlace(Movie movie, int width = 0, int height = 0) {
  MatrixRecord ofMovie;
  Rect box;
  GetMovieMatrix(movie, &ofMovie);
  SetMovieMatrix(movie, nullptr);
  GetMovieBox(movie, &box);
  SetMovieMatrix(movie, &ofMovie);
  const int ownWidth = box.right - box.left, ownHeight = box.bottom - box.top;
  if (ownWidth <= 0 || ownHeight <= 0) return;
  Rect there = rectOf(0, 0, ownHeight, ownWidth);
  if (width > 0) {
    const double scale = std::min(double(width) / ownWidth, double(height) / ownHeight);
    const long newWidth = std::lround(scale * ownWidth), newHeight = std::lround(scale * ownHeight);
    const long left = (width - newWidth) / 2, top = (height - newHeight) / 2;
    there = rectOf(top, left, top + newHeight, left + newWidth);
  }
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    const Track track = GetMovieIndTrack(movie, i);
    MatrixRecord place;
    GetTrackMatrix(track, &place);
    MapMatrix(&place, &box, &there);
    SetTrackMatrix(track, &place);
  }
}

}  // namespace easy
