// The picture descriptions of other programs. MP4 files call all pictures that MPEG-4 knows 'mp4v', and only
// the atom 'esds' says which of them these are.
#include "atoms.h"
#include "mp4_movie_atom.h"

namespace {

// As films name them that are no MP4 files; 0 for MPEG-4's own pictures.
OSType formatOf(std::uint64_t objectType) {
  constexpr std::uint64_t firstMPEG2 = 0x60, lastMPEG2 = 0x65, mpeg1 = 0x6A, jpeg = 0x6C, png = 0x6D;
  if (objectType >= firstMPEG2 && objectType <= lastMPEG2) return 'mp2v';
  switch (objectType) {
    case mpeg1:
      return 'mp1v';
    case jpeg:
      return 'jpeg';
    case png:
      return 'png ';
    default:
      return 0;
  }
}

}  // namespace

std::string convertPictureDescriptions(std::string_view contents) {
  constexpr std::size_t headSize = 8, plainSize = 78;
  std::string made(contents.substr(0, headSize));
  if (contents.size() < headSize) return made;
  forEachAtom(contents.substr(headSize), [&](OSType format, std::string_view description) {
    const bool isOfMPEG4 = format == 'mp4v' && description.size() > plainSize;
    const OSType meant =
        isOfMPEG4 ? formatOf(objectTypeOf(contentsOf(description.substr(plainSize), 'esds'))) : 0;
    made += makeAtom(meant ? meant : format, description);
    return true;
  });
  return made;
}
