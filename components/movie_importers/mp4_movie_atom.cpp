#include "mp4_movie_atom.h"

#include <algorithm>

#include "atoms.h"

namespace {

// Atoms with a version, in which times have 64 bits from version 1 on. Each field is converted by its kind:
//   d date    n number    s scale of the movie    m duration in it    t duration in the scale of the media
// What follows stays as it is.
constexpr struct {
  OSType type;
  std::string_view fields;
} timedAtoms[] = {{'mvhd', "ddsm"}, {'tkhd', "ddnnm"}, {'mdhd', "ddnt"}, {'mehd', "m"}};

struct Versioned {
  explicit Versioned(std::string_view contents) : fields(contents) {
    const std::uint32_t word = fields.next();
    flags = word & 0xFFFFFF;
    timeSize = word >> 24 == 1 ? 8 : 4;
  }
  std::uint64_t time() { return fields.next(timeSize); }
  // All bits say that it is not known.
  std::uint64_t duration() {
    const std::uint64_t value = time();
    return value == (timeSize == 8 ? UINT64_MAX : UINT32_MAX) ? 0 : value;
  }
  Fields fields;
  std::uint32_t flags;
  std::size_t timeSize;
};

std::string_view find(std::string_view atoms, OSType wanted) {
  std::string_view found;
  forEachAtom(atoms, [&](OSType type, std::string_view contents) {
    if (type == wanted) found = contents;
    return type != wanted;
  });
  return found;
}

// Durations have 31 bits in the library. Movies that count too finely for that get a coarser scale.
class MovieScale {
 public:
  explicit MovieScale(std::string_view movie) {
    Versioned header(find(movie, 'mvhd'));
    header.time();
    header.time();
    old_ = std::max(header.fields.next(), 1u);
    std::uint64_t longest = header.duration();
    constexpr std::uint64_t aDay = 24 * 60 * 60;  // fragments may bring as much
    if (!find(movie, 'mvex').empty()) longest = std::max(longest, aDay * old_);
    new_ = old_;
    while (new_ > 1 && convert(longest) > INT32_MAX) new_ = std::max(new_ / 10, std::uint64_t{1});
  }
  std::uint64_t convert(std::uint64_t time) const { return time / old_ * new_ + time % old_ * new_ / old_; }
  std::uint64_t scale() const { return new_; }

 private:
  std::uint64_t old_ = 1, new_ = 1;
};

std::string limitedDuration(std::uint64_t value) {
  return bytesOf(std::min<std::uint64_t>(value, INT32_MAX));
}

class Conversion {
 public:
  Conversion(std::string_view movie, OpenEdits* openEdits) : scale_(movie), openEdits_(openEdits) {}

  // What is no atom any more is left out.
  std::string convertAtoms(std::string_view atoms, int depth) {
    constexpr int deepestAtoms = 8;
    std::string made;
    if (depth == deepestAtoms) return made;
    forEachAtom(atoms, [&](OSType type, std::string_view contents) {
      made += makeAtom(type == 'stz2' ? OSType{'stsz'} : type, convert(type, contents, depth));
      return true;
    });
    return made;
  }

 private:
  std::string convert(OSType type, std::string_view contents, int depth) {
    for (const auto& atom : timedAtoms) {
      if (atom.type == type) return convertTimes(type, atom.fields, contents);
    }
    switch (type) {
      case 'trak':
        beginTrack(contents);
        return convertAtoms(contents, depth + 1);
      case 'mdia':
        handler_ = subtypeOf(find(contents, 'hdlr'));
        return convertAtoms(contents, depth + 1);
      case 'edts':
      case 'minf':
      case 'stbl':
      case 'mvex':
        return convertAtoms(contents, depth + 1);
      case 'elst':
        return convertEdits(contents);
      case 'hdlr':
        return convertHandler(contents);
      case 'stz2':
        return convertSizes(contents);
      case 'stsd':
        return handler_ == 'soun' ? convertSoundDescriptions(contents) : std::string(contents);
      default:
        return std::string(contents);
    }
  }

  std::string convertTimes(OSType type, std::string_view fields, std::string_view contents) {
    constexpr std::uint32_t inMovieAndPreview =
        0x6;  // most files do not say that a track is meant to be played
    Versioned from(contents);
    if (type == 'tkhd' && !(from.flags & inMovieAndPreview)) from.flags |= inMovieAndPreview;
    std::string made = bytesOf(from.flags);
    for (const char field : fields) {
      if (field == 'd') made += bytesOf(from.time());
      if (field == 'n') made += bytesOf(from.fields.next());
      if (field == 's') made += bytesOf((from.fields.next(), scale_.scale()));
      if (field == 't') made += limitedDuration(from.duration());
      if (field != 'm') continue;
      const std::uint64_t duration = scale_.convert(from.duration());
      made += limitedDuration(type == 'tkhd' && isOpen_ ? 0 : duration);
    }
    return made.append(from.fields.rest());
  }

  // A track without edits plays all that comes, as does a last edit without a length.
  void beginTrack(std::string_view track) {
    Versioned header(find(track, 'tkhd'));
    header.time();
    header.time();
    const std::uint32_t id = header.fields.next();
    OpenEdit open;
    isOpen_ = true;
    std::uint64_t start = 0;
    forEachEdit(find(find(track, 'edts'), 'elst'),
                [&](std::uint64_t length, TimeValue64 mediaTime, std::uint32_t) {
                  open = {static_cast<TimeValue64>(scale_.convert(start)), mediaTime};
                  isOpen_ = length == 0 && mediaTime >= 0;
                  start += length;
                });
    if (isOpen_) (*openEdits_)[id] = open;
  }

  template <typename See>
  static void forEachEdit(std::string_view contents, See see) {
    Versioned from(contents);
    for (std::uint32_t left = from.fields.next(); left > 0 && !from.fields.rest().empty(); --left) {
      const std::uint64_t length = from.duration(), mediaTime = from.time();
      const bool isEmpty = mediaTime == (from.timeSize == 8 ? UINT64_MAX : UINT32_MAX);
      see(length, isEmpty ? -1 : static_cast<TimeValue64>(mediaTime), from.fields.next());
    }
  }

  // Each lasts until its own end, so that rounded lengths do not add up.
  std::string convertEdits(std::string_view contents) const {
    std::string made;
    std::uint32_t count = 0;
    std::uint64_t end = 0;
    forEachEdit(contents, [&](std::uint64_t length, TimeValue64 mediaTime, std::uint32_t rate) {
      const std::uint64_t start = scale_.convert(end), duration = scale_.convert(end += length) - start;
      if (duration == 0) return;
      made += limitedDuration(duration) + bytesOf(static_cast<std::uint64_t>(mediaTime)) + bytesOf(rate);
      ++count;
    });
    return bytesOf(0) + bytesOf(count) + made;
  }

  static OSType subtypeOf(std::string_view handler) {
    Fields fields(handler);
    fields.next(8);
    return fields.next();
  }

  // Those of other files name no kind of component, and no other one that would do.
  static std::string convertHandler(std::string_view contents) {
    constexpr std::uint32_t mayBeReplaced = 1;
    Fields from(contents);
    const std::uint32_t versionFlags = from.next(), type = from.next(), subtype = from.next(),
                        manufacturer = from.next(), flags = from.next(), mask = from.next();
    std::string made = bytesOf(versionFlags) + bytesOf(type ? type : 'mhlr') + bytesOf(subtype) +
                       bytesOf(manufacturer) + bytesOf(type ? flags : mayBeReplaced) + bytesOf(mask);
    return made.append(from.rest());
  }

  // Sizes of 4, 8 or 16 bits.
  static std::string convertSizes(std::string_view contents) {
    Fields from(contents);
    from.next();
    const std::uint32_t bits = from.next() & 0xFF, count = from.next();
    if (bits != 4 && bits != 8 && bits != 16) return std::string(12, '\0');
    std::string made = bytesOf(0, 8) + bytesOf(count);
    std::uint64_t pair = 0;
    for (std::uint32_t i = 0; i < count && (i % 2 || !from.rest().empty()); ++i) {
      if (bits != 4) {
        made += bytesOf(from.next(bits / 8));
      } else {
        if (i % 2 == 0) pair = from.next(1);
        made += bytesOf(i % 2 ? pair & 0xF : pair >> 4);
      }
    }
    return made;
  }

  const MovieScale scale_;
  OpenEdits* const openEdits_;
  bool isOpen_ = false;  // of the track that is being converted
  OSType handler_ = 0;
};

}  // namespace

std::string convertMovieAtom(std::string_view contents, OpenEdits* openEdits) {
  return makeAtom('moov', Conversion(contents, openEdits).convertAtoms(contents, 1));
}
