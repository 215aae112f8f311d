// The atoms that a movie file consists of, also of one that a save or a program left half-way.
#pragma once

#include <optional>
#include <vector>

#include "moviefile/atoms/reading.h"
#include "moviefile/files/storage.h"

// Room for a movie atom: one atom, or several side by side.
struct FreeRoom {
  std::int64_t start, size;
  bool isFree;     // no movie is in it now
  bool isDivided;  // into several atoms
};

struct FileLayout {
  std::vector<FileAtom> atoms;  // their sizes fill the file up to the end
  std::int64_t end = 0;         // where the next one goes
  std::int64_t fileEnd = 0;
  bool isLastOpen = false;     // the last one's head does not say how far it reaches
  bool hasStrayBytes = false;  // nor does it say so in the way of an open atom
  bool isCutOff = false;       // in an atom of the film, not in one that was being saved

  // The last one is media data that reaches behind the end of the file.
  bool lacksData() const { return end > fileEnd; }
  // It was cut off in one of its fragments. Nobody knows how many are still to come.
  bool lacksFragments() const;
  std::vector<FileAtom> movies() const;
  // Or a part of one.
  bool isFilm() const;
  // The first place that holds a movie atom of the size, exactly or with room for the head of a free atom: a
  // free one, or else one where movies are.
  std::optional<FreeRoom> placeFor(std::int64_t size) const;

 private:
  std::optional<FreeRoom> placeFor(std::int64_t size, bool takesMovies) const;
};

[[nodiscard]] OSErr readLayout(MovieStorage& storage, FileLayout* layout);

// Before something is written behind the film: what it lacks since it was cut off keeps its place, and is found when it
// comes. Until then it reads as zeros, and takes no room on most disks. permErr when somebody still writes the file: he
// may put the next part wherever it ends. So may whoever brings more fragments, which would lie over what is written now.
[[nodiscard]] OSErr keepPlaceOfMissingData(MovieStorage& storage, FileLayout* layout);
// Where the file ends again when nothing stays behind the film. Who downloads it goes on there, unless something has come
// meanwhile.
std::int64_t endWithoutPlaceOfMissingData(MovieStorage& storage, const FileLayout& layout);

// Gives the last atom this type, and the size that it has. paramErr when there is no room for a long one.
[[nodiscard]] OSErr closeLastAtom(MovieStorage& storage, const FileLayout& layout, OSType type);

// Makes the end of the file one that something can follow, after a program that was interrupted there. noMovieFound, and
// nothing is written, for what is neither a film nor data of one: any film can name any file of the user. `layout`: what
// was there before.
[[nodiscard]] OSErr repairEnd(MovieStorage& storage, FileLayout* layout);

// The same for an atom of its own: whatever is open there gets the size that it has.
[[nodiscard]] OSErr closeEnd(MovieStorage& storage);

// A head of 8 bytes, or only its type.
[[nodiscard]] OSErr writeAtomHead(MovieStorage& storage, std::int64_t start, std::int64_t size, OSType type);
[[nodiscard]] OSErr writeAtomType(MovieStorage& storage, std::int64_t start, OSType type);
// One that is room for a movie, whatever lies there. It has 8 bytes at least.
[[nodiscard]] OSErr writeFreeAtom(MovieStorage& storage, std::int64_t start, std::int64_t size);
// The head of media data, of 16 bytes when the size needs them.
[[nodiscard]] OSErr writeDataHead(MovieStorage& storage, std::int64_t start, std::int64_t size);
