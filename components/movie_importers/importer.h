// What the importers here have in common: reading the data, and putting a media into the movie.
#pragma once

#include <span>
#include <string>

#include "kinemo/kinemo.h"

// The data that is to be imported.
class Input {
 public:
  Input(Handle dataRef, OSType type) : dataRef(dataRef), type(type) {}

  OSErr open();
  // How much there is, and how much of it has arrived. Both may grow until it is measured again. The size is
  // that of the largest file while a server has not told it.
  OSErr measure();
  // Waits until the size is known.
  OSErr measureWhole();
  std::int64_t size() const { return size_; }
  std::int64_t available() const { return available_; }
  // Where the data ends, as far as anybody knows.
  std::int64_t knownEnd() const { return size_ == INT64_MAX ? available_ : size_; }
  // False when there is not so much.
  bool read(std::int64_t place, void* bytes, std::int64_t count) const;
  template <typename Record>
  bool read(std::int64_t place, Record* record) const {
    return read(place, record, sizeof *record);
  }

  const Handle dataRef;
  const OSType type;

 private:
  OwnedInstance handler_;
  std::int64_t size_ = 0, available_ = 0;
};

// An atom of the data; it may reach to the end without saying so.
struct AtomPlace {
  OSType type = 0;
  std::int64_t start = 0, size = 0, headSize = 0;
  std::int64_t end() const { return start + size; }
};
// False when none begins there that ends within the data.
bool findAtom(const Input& input, std::int64_t place, AtomPlace* atom);
bool readContents(const Input& input, const AtomPlace& atom, std::string* contents);

// What an importer gets, and what it answers: the track, and how much longer that is.
struct ImportCall {
  Handle dataRef;
  OSType dataRefType;
  Movie movie;
  Track* usedTrack;
  TimeValue start;
  TimeValue* added;
};

// Plays the whole media from the start on. The track goes again after an error.
OSErr finishTrack(const ImportCall& call, Track track, OSErr error);

using ImportFunction = OSErr (*)(const ImportCall& call);
template <ImportFunction import>
OSErr importDataRef(Word, Handle dataRef, OSType type, Movie movie, Word, Track* usedTrack, TimeValue start,
                    TimeValue* added, Word, std::uint32_t* did) {
  if (did) *did = 0;
  if (!dataRef || !movie) return paramErr;
  return import({dataRef, type, movie, usedTrack, start, added});
}

// How sure an importer is that the data is of its kind; 0: it is not.
using ValidateFunction = std::uint8_t (*)(Input& input);
template <ValidateFunction validate>
OSErr validateDataRef(Word, Handle dataRef, OSType type, std::uint8_t* sureness) {
  if (!dataRef || !sureness) return paramErr;
  Input input(dataRef, type);
  *sureness = input.open() == noErr ? validate(input) : std::uint8_t{0};
  return noErr;
}

OSErr importText(const ImportCall& call);
OSErr importTextFromHandle(Word, Handle data, Movie movie, Word, Track* usedTrack, TimeValue start,
                           TimeValue* added, Word, std::uint32_t* did);
std::uint8_t validateText(Input& input);
OSErr importMovieFromHandle(Word, Handle data, Movie movie, Word, Track* usedTrack, TimeValue start,
                            TimeValue* added, std::uint32_t flags, std::uint32_t* did);
OSErr importWave(const ImportCall& call);
std::uint8_t validateWave(Input& input);
OSErr importImage(const ImportCall& call);

// Movies of other programs, with their fragments, and the fragments of the library's own.
std::span<const ComponentOperation> mp4Operations();
std::span<const ComponentOperation> namedMP4Operations();  // takes only what names its family
std::span<const ComponentOperation> fragmentOperations();
