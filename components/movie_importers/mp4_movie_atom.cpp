#include "mp4_movie_atom.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "atoms.h"
#include "mp4_times.h"

namespace {

constexpr std::uint32_t enabled = 1;  // the flag of a track

// Atoms with a version, in which times have 64 bits from version 1 on. Each field is converted by its kind:
//   d date    s scale of the movie    m duration in it
//   n number  c scale of the media    t duration in it
// What follows stays as it is.
constexpr struct {
  OSType type;
  std::string_view fields;
} timedAtoms[] = {{'mvhd', "ddsm"}, {'tkhd', "ddnnm"}, {'mdhd', "ddct"}, {'mehd', "m"}};

// What 3GP files say about a film, and where the library looks for it.
struct TextName {
  OSType theirs, ours;
};
constexpr TextName texts[] = {{'titl', "\251nam"_code}, {'perf', "\251ART"_code}, {'albm', "\251alb"_code},
                              {'auth', "\251aut"_code}, {'gnre', "\251gen"_code}, {'dscp', "\251des"_code},
                              {'cprt', "\251cpy"_code}};

// Theirs ends with a zero, behind which more can follow.
std::string convertText(std::string_view contents) {
  constexpr std::size_t textPlace = 6;
  constexpr std::uint64_t undetermined = 21956;
  const std::uint64_t language = Versioned(contents).fields.next(2);
  std::string_view text = contents.substr(std::min(textPlace, contents.size()));
  const std::size_t unit = text.starts_with("\xFE\xFF") ? 2 : 1;
  std::size_t size = 0;
  while (size + unit <= text.size() && text.substr(size, unit).find_first_not_of('\0') != text.npos)
    size += unit;
  text = text.substr(0, std::min<std::size_t>(size, UINT16_MAX / 2 * 2));
  return bytesOf(text.size(), 2) + bytesOf(language ? language : undetermined, 2) + std::string(text);
}

std::string limitedDuration(std::uint64_t value) {
  return bytesOf(std::min<std::uint64_t>(value, INT32_MAX));
}

// The table of durations in which one sample, or else the last one, lasts longer: it gets a run of its own.
std::string lengthened(std::string_view table, std::uint64_t more, std::optional<std::int64_t> sample = {}) {
  constexpr std::size_t headSize = 8, runSize = 8;
  std::int64_t next = 0;  // the number of the run's first sample
  for (std::size_t at = headSize; more > 0 && at + runSize <= table.size(); at += runSize) {
    Fields fields(table.substr(at, runSize));
    const std::int64_t count = fields.next(), duration = fields.next();
    const bool isLast = at + 2 * runSize > table.size();
    const std::int64_t before = sample ? *sample - next : count - 1;
    next += count;
    if (count == 0 || before >= count || (!sample && !isLast)) continue;
    std::string runs;
    const auto add = [&](std::int64_t samples, std::int64_t each) {
      if (samples > 0)
        runs += bytesOf(static_cast<std::uint64_t>(samples)) + bytesOf(static_cast<std::uint64_t>(each));
    };
    add(before, duration);
    add(1, duration + static_cast<std::int64_t>(more));
    add(count - before - 1, duration);
    const std::size_t size = table.size() - headSize - runSize + runs.size();
    return std::string(table.substr(0, 4)) + bytesOf(size / runSize) +
           std::string(table.substr(headSize, at - headSize)) + runs +
           std::string(table.substr(at + runSize));
  }
  return std::string(table);
}

// Whether a track has all that leads to its samples. The tables of one in fragments can be missing, but not for a
// broken atom before them.
bool isComplete(std::string_view track) {
  const std::string_view media = contentsOf(track, 'mdia'),
                         tables = contentsOf(contentsOf(media, 'minf'), 'stbl');
  for (const std::string_view part :
       {contentsOf(track, 'tkhd'), contentsOf(media, 'mdhd'), contentsOf(media, 'hdlr'), tables}) {
    if (part.empty()) return false;
  }
  bool hasOffsets = false;
  forEachAtom(tables, [&](OSType type, std::string_view) {
    hasOffsets |= type == 'stco' || type == 'co64';
    return true;
  });
  return hasOffsets || areWhole(tables);
}

// Long films have atoms of many megabytes, so each part is written once, to where it stays.
class Conversion {
 public:
  Conversion(std::string_view movie, OpenEdits* openEdits) : scale_(movie), openEdits_(openEdits) {
    constexpr std::size_t roomForEdits = 4096;
    made_.reserve(movie.size() + roomForEdits);
    findEnd(movie);
    addAtom('moov', [&] { addAtoms(movie, 1); });
  }
  std::string take() { return std::move(made_); }

 private:
  void findEnd(std::string_view movie) {
    const bool goesOn = !contentsOf(movie, 'mvex').empty();  // in fragments
    int pictureTracks = 0;
    bool isOwn = false;
    forEachAtom(movie, [&](OSType type, std::string_view contents) {
      if (type != 'trak') return true;
      const std::string_view media = contentsOf(contents, 'mdia');
      end_ = std::max(end_, TrackEdits(contents, scale_).duration());
      pictureTracks += handlerOf(media) == 'vide' && Versioned(contentsOf(contents, 'tkhd')).flags & enabled;
      isOwn = isOwn || isOwnMedia(media);
      return true;
    });
    // Several take turns, and none may cover the next one. Where the library has saved the film its user has
    // chosen when the pictures begin and end.
    fillsTime_ = pictureTracks == 1 && !isOwn;
    if (!fillsTime_ || goesOn) end_ = 0;
  }

  // The library names the handler of the data by its type alone, and others do not.
  static bool isOwnMedia(std::string_view media) {
    using namespace std::string_view_literals;
    constexpr std::string_view own = "\0\0\0\0dhlralis\0\0\0\0\0\0\0\0\0\0\0\0\0"sv;
    return contentsOf(contentsOf(media, 'minf'), 'hdlr') == own;
  }

  // One that has what the procedure adds.
  template <typename Contents>
  void addAtom(OSType type, Contents addContents) {
    const std::size_t start = made_.size();
    made_ += bytesOf(0) + bytesOf(type);
    addContents();
    const std::string size = bytesOf(made_.size() - start);
    made_.replace(start, size.size(), size);
  }

  // What is no atom any more is left out, and so are those that are there already.
  void addAtoms(std::string_view atoms, int depth, OSType added = 'edts') {
    constexpr int deepestAtoms = 8;
    if (depth == deepestAtoms) return;
    forEachAtom(atoms, [&](OSType type, std::string_view contents) {
      if (type == added) return true;
      if (type == 'cslg' && moreOfFirst_ + moreOfLast_ > 0) return true;  // it would state the old end
      addAtom(type == 'stz2' ? OSType{'stsz'} : type, [&] { add(type, contents, depth); });
      return true;
    });
  }

  void add(OSType type, std::string_view contents, int depth) {
    for (const auto& atom : timedAtoms) {
      if (atom.type == type) return addTimes(type, atom.fields, contents);
    }
    switch (type) {
      case 'trak':
        return addTrack(contents, depth);
      case 'mdia':
        return addMedia(contents, depth);
      case 'minf':
        if (contentsOf(contents, 'dinf').empty())
          addAtom('dinf', [&] { addAtom('dref', [&] { addDataReferences({}); }); });
        return addAtoms(contents, depth + 1);
      case 'dref':
        return addDataReferences(contents);
      case 'stbl':
        addAtoms(contents, depth + 1);
        return addDisplayEnd(contents);
      case 'dinf':
      case 'mvex':
        return addAtoms(contents, depth + 1);
      case 'hdlr':
        return addHandler(contents);
      case 'udta':
        return addUserData(contents);
      case 'stz2':
        return addSizes(contents);
      case 'stts':
        if (moreOfFirst_ == 0 && moreOfLast_ == 0) break;
        return void(made_ += lengthened(lengthened(contents, moreOfFirst_, hiddenAfterFirst_), moreOfLast_));
      case 'stsd':
        if (handler_ == 'soun')
          return void(made_ += convertSoundDescriptions(contents, highRateIn(mediaScale_)));
        if (handler_ == 'vide') return void(made_ += convertPictureDescriptions(contents));
        break;
      default:
        break;
    }
    made_ += contents;
  }

  // Unless the file has one that still holds.
  void addDisplayEnd(std::string_view tables) {
    const bool isThere = moreOfFirst_ + moreOfLast_ == 0 && !contentsOf(tables, 'cslg').empty();
    constexpr std::size_t otherFields = 5 * 4;  // nobody reads them here
    if (displayEnd_ > 0 && displayEnd_ < INT32_MAX && !isThere)
      addAtom('cslg', [&] { made_.append(otherFields, '\0') += bytesOf(displayEnd_); });
  }

  void addTimes(OSType type, std::string_view fields, std::string_view contents) {
    // Most files do not say that a track is meant to be played.
    constexpr std::uint32_t inMovieAndPreview = 0x6;
    Versioned from(contents);
    if (type == 'tkhd' && !(from.flags & inMovieAndPreview)) from.flags |= inMovieAndPreview;
    made_ += bytesOf(from.flags);
    for (const char field : fields) {
      if (field == 'd') made_ += bytesOf(from.time());
      if (field == 'n') made_ += bytesOf(from.fields.next());
      if (field == 's') made_ += bytesOf((from.fields.next(), scale_.scale()));
      if (field == 'c') made_ += bytesOf((from.fields.next(), mediaScale_));
      if (field == 't') made_ += limitedDuration(from.duration() + moreOfFirst_ + moreOfLast_);
      if (field != 'm') continue;
      const std::uint64_t duration = scale_.convert(from.duration());
      made_ += limitedDuration(type == 'tkhd' ? trackDuration_ : duration);
    }
    if (type == 'mvhd' || type == 'tkhd') return addPlace(from.fields.rest());
    made_ += from.fields.rest();
  }

  // What follows the times of a movie and of a track. Without a matrix the picture would be a point.
  void addPlace(std::string_view fields) {
    constexpr std::size_t matrixPlace = 16, matrixSize = 36;
    const std::string_view matrix = fields.substr(std::min(matrixPlace, fields.size()), matrixSize);
    const bool isEmpty = matrix.size() == matrixSize && matrix.find_first_not_of('\0') == matrix.npos;
    if (!isEmpty) return void(made_ += fields);
    constexpr std::uint64_t one = 0x10000, lastOne = 0x40000000;
    made_ += fields.substr(0, matrixPlace);
    for (int i = 0; i < 9; ++i) made_ += bytesOf(i == 8 ? lastOne : i % 4 == 0 ? one : 0);
    made_ += fields.substr(matrixPlace + matrixSize);
  }

  void addTrack(std::string_view contents, int depth) {
    // The library cannot read it either, and keeps it so for who can repair it.
    if (!isComplete(contents)) return void(made_ += contents);
    TrackEdits edits(contents, scale_);
    const bool hasPictures = handlerOf(contentsOf(contents, 'mdia')) == 'vide';
    moreOfFirst_ = hasPictures && fillsTime_ ? edits.firstFromStart() : 0;
    hiddenAfterFirst_ = edits.hiddenAfterFirst();
    moreOfLast_ = hasPictures ? edits.lastUntil(end_) : 0;
    Versioned header(contentsOf(contents, 'tkhd'));
    header.time();
    header.time();
    const std::uint32_t id = header.fields.next();
    if (moreOfFirst_ > 0) edits.open = OpenEdit{.longerFirst = static_cast<TimeValue64>(moreOfFirst_)};
    if (edits.open) openEdits_->tracks[id] = *edits.open;
    if (hasPictures && fillsTime_ && header.flags & enabled) openEdits_->fillingTrack = id;
    displayEnd_ = hasPictures ? static_cast<std::uint64_t>(edits.displayEnd()) : 0;
    trackDuration_ = edits.duration();
    mediaScale_ = edits.mediaScale();
    addAtoms(contents, depth + 1);
    moreOfFirst_ = moreOfLast_ = displayEnd_ = 0;
    if (const std::string list = edits.stored(); !list.empty())
      addAtom('edts', [&] { made_ += makeAtom('elst', list); });
  }

  // Its kind comes first: the library asks the handler of that kind to read the rest.
  void addMedia(std::string_view contents, int depth) {
    handler_ = handlerOf(contents);
    if (const std::string_view handler = contentsOf(contents, 'hdlr'); !handler.empty())
      addAtom('hdlr', [&] { addHandler(handler); });
    addAtoms(contents, depth + 1, 'hdlr');
  }

  // One that names nothing means this file, also where its writer forgot to say so. Without any there is only
  // this file.
  void addDataReferences(std::string_view contents) {
    constexpr std::size_t headSize = 8;
    const std::string thisFile = bytesOf(1);
    if (contents.size() <= headSize)
      return void(made_ += bytesOf(0) + bytesOf(1) + makeAtom('url ', thisFile));
    made_ += contents.substr(0, headSize);
    forEachAtom(contents.substr(headSize), [&](OSType type, std::string_view reference) {
      made_ += makeAtom(type, reference.size() <= thisFile.size() ? thisFile : reference);
      return true;
    });
  }

  void addUserData(std::string_view contents) {
    forEachAtom(contents, [&](OSType type, std::string_view item) {
      const auto text = std::ranges::find(texts, type, &TextName::theirs);
      made_ += text == std::end(texts) ? makeAtom(type, item) : makeAtom(text->ours, convertText(item));
      return true;
    });
  }

  // What kind of media it is.
  static OSType handlerOf(std::string_view media) {
    Fields fields(contentsOf(media, 'hdlr'));
    fields.next(8);
    return fields.next();
  }

  // Those of other files seldom name a kind of component, and never another one that would do. A track that
  // nobody here knows, such as a time code, must not keep the others from opening.
  void addHandler(std::string_view contents) {
    constexpr std::uint32_t mayBeReplaced = 1;
    Fields from(contents);
    const std::uint32_t versionFlags = from.next(), type = from.next(), subtype = from.next(),
                        manufacturer = from.next(), flags = from.next(), mask = from.next();
    // A medium of no kind could not be copied when the film is saved.
    made_ += bytesOf(versionFlags) + bytesOf(type ? type : 'mhlr') + bytesOf(subtype ? subtype : '????') +
             bytesOf(manufacturer) + bytesOf(flags | mayBeReplaced) + bytesOf(mask);
    made_ += from.rest();
  }

  // Sizes of 4, 8 or 16 bits.
  void addSizes(std::string_view contents) {
    Fields from(contents);
    from.next();
    const std::uint32_t bits = from.next() & 0xFF, count = from.next();
    if (bits != 4 && bits != 8 && bits != 16) return void(made_.append(12, '\0'));
    made_ += bytesOf(0, 8) + bytesOf(count);
    std::uint64_t pair = 0;
    for (std::uint32_t i = 0; i < count && (i % 2 || !from.rest().empty()); ++i) {
      if (bits != 4) {
        made_ += bytesOf(from.next(bits / 8));
      } else {
        if (i % 2 == 0) pair = from.next(1);
        made_ += bytesOf(i % 2 ? pair & 0xF : pair >> 4);
      }
    }
  }

  std::string made_;
  const MovieScale scale_;
  OpenEdits* const openEdits_;
  // Of the film, in the new scale; 0: no picture stays until then, or not before all fragments have come.
  std::uint64_t end_ = 0;
  std::uint64_t trackDuration_ = 0, mediaScale_ = 0;  // of the track that is being converted
  std::uint64_t moreOfFirst_ = 0, moreOfLast_ = 0;    // how much longer its first and last picture are seen
  std::uint64_t displayEnd_ = 0;                      // of its media; 0: its samples tell
  std::int64_t hiddenAfterFirst_ = 0;                 // samples
  bool fillsTime_ = false;                            // its pictures are seen as long as it lasts
  OSType handler_ = 0;
};

}  // namespace

std::string convertMovieAtom(std::string_view contents, OpenEdits* openEdits) {
  return Conversion(contents, openEdits).take();
}
