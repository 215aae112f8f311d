// MP4 files. They are movie files in all but a few fields of the movie atom: here it gets the form that the
// library reads itself.
//
//   mvhd, tkhd, mdhd, elst, mehd  may have times of 64 bits
//   tkhd                          need not say that a track is meant to be played
//   elst                          a part without duration goes on to the end, which fragments bring
//   hdlr                          names no kind of component, and no other one that would do
//   stz2                          sizes of 4, 8 or 16 bits
#include <algorithm>
#include <optional>
#include <string_view>

#include "importer.h"

namespace {

constexpr std::int64_t headSize = 8, longestMovie = 256 << 20;

// Reads numbers one after the other; behind the end there are only zeros.
class Numbers {
 public:
  explicit Numbers(std::string_view bytes) : bytes_(bytes) {}
  std::uint64_t next(std::size_t size) {
    std::uint64_t value = 0;
    for (std::size_t i = 0; i < size; ++i) {
      value = value << 8 | (i < bytes_.size() ? static_cast<std::uint8_t>(bytes_[i]) : 0u);
    }
    bytes_.remove_prefix(std::min(size, bytes_.size()));
    return value;
  }
  std::string_view rest() const { return bytes_; }

 private:
  std::string_view bytes_;
};

std::string number(std::uint64_t value) {
  std::string bytes;
  for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift);
  return bytes;
}

// All bits say that it is not known.
std::string duration(std::uint64_t value, std::size_t size) {
  const bool isKnown = value != (size == 8 ? UINT64_MAX : UINT32_MAX);
  return number(isKnown ? std::min<std::uint64_t>(value, INT32_MAX) : 0);
}

// Times of 64 bits belong to version 1.
struct Full {
  explicit Full(std::string_view contents) : fields(contents) {
    const std::uint64_t word = fields.next(4);
    flags = word & 0xFFFFFF;
    timeSize = word >> 24 == 1 ? 8 : 4;
  }
  Numbers fields;
  std::uint64_t flags;
  std::size_t timeSize;
};

// Two dates, some numbers, a duration.
std::string header(std::string_view contents, int numbersBetween, std::uint64_t flagsIfNone = 0) {
  Full from(contents);
  std::string made = number(from.flags & flagsIfNone ? from.flags : from.flags | flagsIfNone);
  for (int i = 0; i < 2; ++i) made += number(from.fields.next(from.timeSize));
  for (int i = 0; i < numbersBetween; ++i) made += number(from.fields.next(4));
  made += duration(from.fields.next(from.timeSize), from.timeSize);
  return made.append(from.fields.rest());
}

std::string edits(std::string_view contents) {
  Full from(contents);
  const std::uint64_t count = from.fields.next(4);
  std::string made;
  std::uint64_t kept = 0;
  for (std::uint64_t i = 0; i < count && !from.fields.rest().empty(); ++i) {
    const std::uint64_t length = from.fields.next(from.timeSize), start = from.fields.next(from.timeSize),
                        rate = from.fields.next(4);
    if (length == 0) continue;
    made += duration(length, from.timeSize) + number(start) + number(rate);
    ++kept;
  }
  return number(0) + number(kept) + made;
}

std::string handler(std::string_view contents) {
  constexpr std::uint64_t mayBeReplaced = 1;
  Numbers from(contents);
  const std::uint64_t versionFlags = from.next(4), type = from.next(4), subtype = from.next(4),
                      manufacturer = from.next(4), flags = from.next(4), mask = from.next(4);
  std::string made = number(versionFlags) + number(type ? type : 'mhlr') + number(subtype) +
                     number(manufacturer) + number(type ? flags : mayBeReplaced) + number(mask);
  return made.append(from.rest());
}

std::string sizes(std::string_view contents) {
  Numbers from(contents);
  from.next(4);
  const std::uint64_t bits = from.next(4) & 0xFF, count = from.next(4);
  if (bits != 4 && bits != 8 && bits != 16) return number(0) + number(0) + number(0);
  std::string made = number(0) + number(0) + number(count);
  std::uint64_t pair = 0;
  for (std::uint64_t i = 0; i < count && (i % 2 || !from.rest().empty()); ++i) {
    if (bits != 4) {
      made += number(from.next(bits / 8));
    } else {
      if (i % 2 == 0) pair = from.next(1);
      made += number(i % 2 ? pair & 0xF : pair >> 4);
    }
  }
  return made;
}

constexpr int deepestAtoms = 8;
std::string libraryForm(std::string_view atoms, int depth);

std::string libraryForm(OSType type, std::string_view contents, int depth) {
  constexpr std::uint64_t inMovieAndPreview = 0x6;
  switch (type) {
    case 'moov':
    case 'trak':
    case 'edts':
    case 'mdia':
    case 'minf':
    case 'stbl':
    case 'mvex':
      return libraryForm(contents, depth + 1);
    case 'mvhd':
    case 'mdhd':
      return header(contents, 1);
    case 'tkhd':
      return header(contents, 2, inMovieAndPreview);
    case 'mehd': {
      Full from(contents);
      return number(0) + duration(from.fields.next(from.timeSize), from.timeSize);
    }
    case 'elst':
      return edits(contents);
    case 'hdlr':
      return handler(contents);
    case 'stz2':
      return sizes(contents);
    default:
      return std::string(contents);
  }
}

// What is no atom any more is left out.
std::string libraryForm(std::string_view atoms, int depth) {
  std::string made;
  while (atoms.size() >= headSize && depth < deepestAtoms) {
    Numbers head(atoms);
    const std::size_t size = head.next(4);
    const auto type = static_cast<OSType>(head.next(4));
    if (size < headSize || size > atoms.size()) break;
    const std::string contents = libraryForm(type, atoms.substr(headSize, size - headSize), depth);
    made += number(contents.size() + headSize) + number(type == 'stz2' ? 'stsz' : type) + contents;
    atoms.remove_prefix(size);
  }
  return made;
}

// The movie atom, wherever it lies; empty without.
std::string findMovie(const Input& input) {
  Big<std::uint32_t> head[4];
  for (std::int64_t place = 0; input.read(place, head, headSize);) {
    std::int64_t size = head[0];
    if (size == 0) size = input.size() - place;
    if (size == 1) {
      if (!input.read(place, head, sizeof head)) return {};
      size = static_cast<std::int64_t>(std::uint64_t{head[2]} << 32 | head[3]);
    }
    if (size < headSize || size > input.size() - place) return {};
    if (head[1] == 'moov') {
      if (size > longestMovie) return {};
      std::string atom(static_cast<std::size_t>(size), '\0');
      return input.read(place, atom.data(), size) ? atom : std::string();
    }
    place += size;
  }
  return {};
}

}  // namespace

std::uint8_t validateMP4(const Input& input) { return !findMovie(input).empty(); }

OSErr readMP4(Handle dataRef, OSType type, Movie movie, std::uint32_t flags) {
  Input input(dataRef, type);
  if (const OSErr error = input.open()) return error;
  const std::string stored = libraryForm(findMovie(input), 0);
  if (stored.empty()) return noMovieFound;
  OwnedHandle atom;
  if (const OSErr error = PtrToHand(stored.data(), atom.out(), static_cast<Size>(stored.size())))
    return error;
  constexpr std::uint32_t howToRead = newMovieDontResolveDataRefs | newMovieDontAskUnresolvedDataRefs |
                                      newMovieDontAutoAlternates | newMovieWithoutUser;
  return NewMovieForDataRefFromHandle(&movie, atom, (flags & howToRead) | newMovieInPlaceOfThis, nullptr,
                                      dataRef, type);
}
