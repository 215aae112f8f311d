// What the importers here have in common: reading the data, and putting a media into the movie.
#pragma once

#include <span>
#include <string>

#include "kinemo/kinemo.h"
#include "shared/declared_types.h"

// The size of data whose end nobody knows before it is there, as from servers that do not tell it.
inline constexpr std::int64_t openSize = INT64_MAX;

// The data that is to be imported. It may still be on its way; `waits`: reading waits for it.
class Input {
 public:
  Input(Handle dataRef, OSType type, bool waits = true) : dataRef(dataRef), type(type), waits_(waits) {}

  [[nodiscard]] OSErr open();
  // How much there is, and how much of it has arrived. Both may grow until it is measured again.
  [[nodiscard]] OSErr measure();
  std::int64_t size() const { return size_; }
  std::int64_t available() const { return available_; }
  // Where the data ends, as far as anybody knows.
  std::int64_t knownEnd() const { return size_ == openSize ? available_ : size_; }
  // Bytes a second; 0 when nobody knows.
  std::int32_t speed() const;
  // Whether somebody else writes it, as far as can be told: another program of this machine that has the file
  // open, or one on the server. Looks for a while.
  bool isWritten() const;
  // Waits until there is more than was measured, or until no more comes.
  void waitForMore() const {
    char next;
    read(available_, &next, sizeof next);
  }
  // How much of the first so many bytes there is, also where the size is open.
  std::int64_t sizeWithin(std::int64_t most);
  // Whether something was not read because it has not arrived.
  bool isLate() const { return isLate_; }
  // False when there is not so much.
  bool read(std::int64_t place, void* bytes, std::int64_t count) const;
  template <typename Record>
  bool read(std::int64_t place, Record* record) const {
    return read(place, record, sizeof *record);
  }

  const Handle dataRef;
  const OSType type;

 private:
  bool lacks(std::int64_t place, std::int64_t count) const;

  const bool waits_;
  OwnedInstance handler_;
  std::int64_t size_ = 0, available_ = 0;
  mutable bool isLate_ = false;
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

// What an open importer keeps.
struct ImporterState {
  bool waits = true;
};
[[nodiscard]] OSErr setDontBlock(ImporterState* state, bool dontBlock);

// What an importer gets, and what it answers: the track, and how much longer that is.
struct ImportCall {
  Handle dataRef;
  OSType dataRefType;
  Movie movie;
  Track* usedTrack;
  TimeValue start;
  TimeValue* added;
  bool waits = true;
};

// Plays the whole media from the start on. The track goes again after an error.
[[nodiscard]] OSErr finishTrack(const ImportCall& call, Track track, OSErr error);

using ImportFunction = OSErr (*)(const ImportCall& call);
template <ImportFunction import>
[[nodiscard]] OSErr importDataRef(ImporterState* state, Handle dataRef, OSType type, Movie movie, Word,
                                  Track* usedTrack, TimeValue start, TimeValue* added, Word,
                                  std::uint32_t* did) {
  if (did) *did = 0;
  if (!dataRef || !movie) return paramErr;
  return import({dataRef, type, movie, usedTrack, start, added, state->waits});
}

// How sure an importer is that the data is of its kind; 0: it is not.
using ValidateFunction = std::uint8_t (*)(Input& input);
template <ValidateFunction validate>
[[nodiscard]] OSErr validateDataRef(ImporterState* state, Handle dataRef, OSType type,
                                    std::uint8_t* sureness) {
  if (!dataRef || !sureness) return paramErr;
  Input input(dataRef, type, state->waits);
  const OSErr error = input.open();
  *sureness = error == noErr ? validate(input) : std::uint8_t{0};
  return input.isLate() ? dataStillArriving : error;
}

// The types by which servers name the data.
template <const auto& types>
[[nodiscard]] OSErr getMIMETypes(Word, KMAtomContainer* list) {
  return list ? declareTypes(types, list) : OSErr{paramErr};
}

[[nodiscard]] OSErr importText(const ImportCall& call);
[[nodiscard]] OSErr importTextFromHandle(Word, Handle data, Movie movie, Word, Track* usedTrack,
                                         TimeValue start, TimeValue* added, std::uint32_t flags,
                                         std::uint32_t* did);
std::uint8_t validateText(Input& input);
[[nodiscard]] OSErr importMovieFromHandle(Word, Handle data, Movie movie, Word, Track* usedTrack,
                                          TimeValue start, TimeValue* added, std::uint32_t flags,
                                          std::uint32_t* did);
[[nodiscard]] OSErr importWave(const ImportCall& call);
std::uint8_t validateWave(Input& input);
[[nodiscard]] OSErr importImage(const ImportCall& call);
[[nodiscard]] OSErr importPictureFromHandle(Word, Handle data, Movie movie, Word, Track* usedTrack,
                                            TimeValue start, TimeValue* added, Word, std::uint32_t* did);

// Movies of other programs, with their fragments, and the fragments of the library's own.
std::span<const ComponentOperation> mp4Operations();
std::span<const ComponentOperation> namedMP4Operations();  // takes only what names its family
std::span<const ComponentOperation> fragmentOperations();
