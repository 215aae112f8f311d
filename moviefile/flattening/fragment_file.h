// A file that holds a movie in parts, each with the atom that describes it before its data:
//
//   moov   the movie, as far as the first part goes        moof   what the next part adds
//   free   what it does not need of its room               free
//   mdat   the samples of the part                         mdat
//
// While a part is being written, its room is free, and its data goes on to the end of the file.
#pragma once

#include <vector>

#include "host/components.h"
#include "host/memory.h"
#include "kinemo/types.h"
#include "moviefile/files/storage.h"

inline constexpr OSErr noAtom = -123;  // shorter than the head of one

class FragmentFile {
 public:
  // The data reference stays the caller's.
  FragmentFile(Handle dataRef, OSType type) : dataRef_(dataRef), dataRefType_(type) {}
  ~FragmentFile();
  FragmentFile(const FragmentFile&) = delete;
  FragmentFile& operator=(const FragmentFile&) = delete;

  // Makes the file, or empties it. A file type of 0 sets none.
  [[nodiscard]] OSErr create(OSType creator, OSType fileType);
  // While others append data, the file is closed here.
  [[nodiscard]] OSErr open();
  [[nodiscard]] OSErr close();

  // What goes before the first part.
  [[nodiscard]] OSErr add(Handle atoms);
  // Keeps room for the part's atom. Its data comes from the place on that is answered.
  [[nodiscard]] OSErr beginPart(std::int64_t atomSize, std::int64_t* dataPlace);
  [[nodiscard]] OSErr copyData(ComponentInstance source, std::int64_t offset, std::int64_t size,
                               std::int64_t place);
  // Without free atoms, what is left of the room belongs to the data.
  [[nodiscard]] OSErr endPart(Handle atom, bool allowsFreeAtoms);

  // Where the file ends now.
  [[nodiscard]] OSErr getEnd(std::int64_t* end);

 private:
  const Handle dataRef_;
  const OSType dataRefType_;
  OwnedInstance handler_;
  bool isOpen_ = false;
  std::int64_t partStart_ = 0, roomSize_ = 0;
  std::vector<char> buffer_;
};

// What comes behind the atom of a part: the bytes right behind it, and those behind its room.
struct PartHeads {
  std::vector<char> behindAtom, behindRoom;
};
// `rest` is what the atom leaves of its room, `dataSize` what follows the 16 bytes behind the room.
PartHeads makePartHeads(std::int64_t rest, std::int64_t dataSize, bool allowsFreeAtoms);
