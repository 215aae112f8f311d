/*
 * Keeps for the movies of this process what their files held when a movie was opened or saved
 * there, and compares that with what is there now. A FilmVersion tells a file by its FSRef and
 * identity, and the film by a checksum of the movie, the place of the last 'moof' behind it and
 * the file size. rememberVersion puts versions into one list behind a mutex. Tests that need more
 * than the list copy an entry out under the lock and compare after giving it back, since that
 * reads files and calls media handlers.
 */
#include "moviefile/files/film_version.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <string_view>
#include <vector>

#include "host/contents_lock.h"
#include "host/lasting.h"
#include "host/memory.h"
#include "host/mutex.h"
#include "host/resources.h"
#include "kinemo/calls/media_handler.h"
#include "movie/media.h"
#include "movie/media_data.h"
#include "movie/records.h"
#include "moviefile/files/each_data_ref.h"
#include "moviefile/files/file_layout.h"
#include "moviefile/files/replaced_files.h"

namespace {

// Without the head: a movie that is read becomes 'free' when somebody saves meanwhile.
constexpr std::int64_t movieHeadSize = 8;
// The checksum depends on how the bytes are divided, so the ways of reading share this size and
// the start behind the head. A movie of 40000 bytes is hashed as 16384, 16384 and 7224 bytes,
// whether it lies in a data fork or a resource.
constexpr Size partSize = 0x4000;

class Sum {
 public:
  void add(const char* bytes, std::size_t count) {
    sum_ = sum_ * 1000003 + std::hash<std::string_view>()({bytes, count});
  }
  // 0 stands for contents that are not known, so a sum of 0 becomes 1. A movie with nothing behind
  // its head gives 1 as well.
  operator std::uint64_t() const { return std::max<std::uint64_t>(sum_, 1); }

 private:
  std::uint64_t sum_ = 0;
};

std::uint64_t sumOfFirstResource(const FSRef& file) {
  ResourceReader resources;
  if (resources.open(file) != noErr) return 0;
  const auto movie = resources.getIndexed('moov', 1);
  if (!movie) return 0;
  Sum sum;
  for (std::size_t place = movieHeadSize; place < movie->size(); place += partSize) {
    const std::string_view part = movie->substr(place, partSize);
    sum.add(part.data(), part.size());
  }
  return sum;
}

// A film that another program still records gets more of them.
std::int64_t lastFragmentBehind(MovieStorage& storage, const FileAtom& movie) {
  FileAtom atom{};
  std::int64_t last = 0;
  // Ends where no further atom can be read, be it the end of the file or an error. The walk starts
  // behind the movie, so no fragment begins at 0, and 0 can say that there is none.
  for (std::int64_t place = movie.start + movie.size; getAtom(storage, place, &atom) == noErr;
       place += atom.size) {
    if (atom.type == 'moof') last = place;
  }
  return last;
}

// Where the data ends that the media have in this file.
std::int64_t knownEndOf(Movie movie, const FileIdentity& file) {
  std::int64_t end = 0;
  forEachDataRef(movie, [&](Media media, std::int16_t index) {
    FSRef place;
    const ComponentInstance handler = GetMediaDataHandler_priv(media, index);
    if (!handler || !findFileOf(handler, &place) || !(identityOf(place) == file)) return;
    const OwnedHandle table(QRMemNewHandle(0));
    // With one step as long as the media, the first entry of the table reaches to its end. The
    // lower limit keeps an empty media from asking with a step of 0.
    const auto duration = static_cast<std::intptr_t>(
        std::clamp<TimeValue64>(GetMediaDecodeDuration_priv(media), 1, INTPTR_MAX));
    std::int32_t length = 0;
    if (MediaMakeMediaTimeTable64Priv((*media)->handler, table, 0, duration, duration, index, index,
                                      &length) != noErr ||
        QRMemGetHandleSize(table) < static_cast<Size>(sizeof end))
      return;
    std::int64_t ofMedia = 0;
    std::memcpy(&ofMedia, *Handle{table}, sizeof ofMedia);
    end = std::max(end, ofMedia);
  });
  return end;
}

// With the same movie and more fragments it is the same film if the media already have data behind
// the start of the last one. Where that moved from 5000 to 9000, media that reach to 12000 have
// followed, those that reach to 8000 have not. Fewer fragments or another movie make it a
// different film.
bool isSameFilm(Movie movie, const FilmVersion& known, const FilmVersion& now) {
  if (known.contents != now.contents || known.lastFragment >= now.lastFragment)
    return known.contents == now.contents && known.lastFragment == now.lastFragment;
  return now.lastFragment < knownEndOf(movie, now.identity);
}

// What a film lacked when it was opened or saved is not lost. A new one has all that was put there.
bool lacksDataSince(Movie movie, const FilmVersion& known, MovieStorage& storage) {
  std::int64_t end = 0;
  // A file that had 800 bytes when it was remembered, and still has them, lost nothing, though the
  // media want 900. One that shrank from 1000 to 800 did. Without known contents the old size is
  // not asked.
  if (storage.getSize(&end) != noErr || (known.contents != 0 && end >= known.end)) return false;
  return end < knownEndOf(movie, known.identity);
}

// Whether it looks like one that is being recorded or copied.
bool mayGoOn(MovieStorage& storage) {
  FileLayout layout;
  if (readLayout(storage, &layout) != noErr) return false;
  const bool lacksEnd = layout.isLastOpen && !layout.atoms.back().isOpen;
  return lacksEnd || layout.lacksData() ||
         std::ranges::any_of(layout.atoms, [](const FileAtom& atom) { return atom.type == 'moof'; });
}

struct KnownFilm {
  Movie movie;
  FilmVersion version;

  bool isUnderName(const FSRef& file) const { return std::memcmp(&version.file, &file, sizeof file) == 0; }
  // Some disks that do not know when files were made also give them new numbers when nobody has them open. There
  // the name has to do.
  bool isIn(const FSRef& file, const FileIdentity& identity) const {
    // Such an identity is the number alone. A number of 0 means that there is no identity, and
    // then the name must not stand in for it.
    const bool hasNoDate = identity == FileIdentity{identity.number};
    return version.identity == identity || (identity.number && hasNoDate && isUnderName(file));
  }
};

class KnownFilms {
 public:
  Mutex mutex;

  // The file may have another name by now, or another file may have its name.
  KnownFilm* find(Movie movie, const FilmVersion& film) REQUIRES(mutex) {
    // The identity is tried on the whole list before the name, so that an entry that merely has
    // the name cannot hide the right one further on. isFirst has to agree in both rounds. The
    // pointer returned leads into the vector and holds under the lock, until the next add or
    // remove.
    const auto findIf = [&](auto isSame) {
      mutex.isHeld();
      return std::find_if(films_.begin(), films_.end(), [&](const KnownFilm& each) {
        return each.movie == movie && each.version.isFirst == film.isFirst && isSame(each);
      });
    };
    auto found = findIf([&](const KnownFilm& each) { return each.version.identity == film.identity; });
    if (found == films_.end()) {
      found = findIf([&](const KnownFilm& each) { return each.isUnderName(film.file); });
    }
    return found == films_.end() ? nullptr : &*found;
  }
  bool has(Movie movie, const FSRef& file, const FileIdentity& identity) const REQUIRES(mutex) {
    return std::any_of(films_.begin(), films_.end(), [&](const KnownFilm& each) {
      return each.movie == movie && each.isIn(file, identity);
    });
  }
  bool hasUnderName(Movie movie, const FSRef& file) const REQUIRES(mutex) {
    return std::any_of(films_.begin(), films_.end(),
                       [&](const KnownFilm& each) { return each.movie == movie && each.isUnderName(file); });
  }
  bool hasForOthers(Movie movie, const FileIdentity& file) const REQUIRES(mutex) {
    return std::any_of(films_.begin(), films_.end(), [&](const KnownFilm& each) {
      return each.movie != movie && each.version.identity == file;
    });
  }
  void add(const KnownFilm& film) REQUIRES(mutex) { films_.push_back(film); }
  // It was saved in one of them, and there was no memory to find out in which.
  void doubt(Movie movie) REQUIRES(mutex) {
    for (KnownFilm& film : films_) {
      if (film.movie != movie) continue;
      // Without contents checkVersion compares no movies, and isOwnVersion takes what is marked
      // uncertain for the movie's own.
      film.version.contents = 0;
      film.version.isUncertain = true;
    }
  }
  void remove(Movie movie) REQUIRES(mutex) {
    std::erase_if(films_, [&](const KnownFilm& each) { return each.movie == movie; });
  }

 private:
  std::vector<KnownFilm> films_ GUARDED_BY(mutex);
};
KnownFilms& knownFilms() {
  static Lasting<KnownFilms> films;
  return *films;
}

}  // namespace

FilmVersion::FilmVersion(MovieStorage& storage) {
  bool isFile = false;
  const OSErr error = storage.findFile(&file, &isFile);
  if (error == noErr && isFile) identity = identityOf(file);
  // Other errors, or a storage that is no file, leave the number at 0 without doubt, and
  // rememberVersion then drops what it knew of the movie. After memFullErr it keeps the entries
  // but doubts them.
  isUncertain = error == memFullErr;
}

FilmVersion::FilmVersion(const FSRef& newFile) : file(newFile), identity(identityOf(newFile)) {}

void FilmVersion::read(MovieStorage& storage, const FileAtom& movie) {
  // Set to 0 first and filled in last, so that a read that fails halfway leaves the contents
  // unknown and not half summed.
  contents = 0;
  lastFragment = 0;
  if (identity.number == 0) return;
  if (storage.getSize(&end) != noErr) end = 0;
  Sum sum;
  char part[partSize];
  for (std::int64_t done = movieHeadSize; done < movie.size; done += partSize) {
    const auto count = static_cast<Size>(std::min<std::int64_t>(movie.size - done, partSize));
    const OSErr error = storage.read(movie.start + done, part, count);
    isUncertain |= error == memFullErr;
    if (error != noErr) return;
    sum.add(part, static_cast<std::size_t>(count));
  }
  lastFragment = lastFragmentBehind(storage, movie);
  contents = sum;
}

void FilmVersion::read(Handle resource) {
  contents = 0;
  Sum sum;
  char part[partSize];
  // Leaves end and lastFragment as they are. In a new version end is then 0, and lacksDataSince
  // finds nothing missing.
  const Size size = ResourceSizeOnDisk(resource);
  for (Size done = movieHeadSize; done < size; done += partSize) {
    const Size count = std::min(size - done, partSize);
    const OSErr error = ReadPartialResource(resource, done, part, count);
    isUncertain |= error == memFullErr;
    if (error != noErr) return;
    sum.add(part, static_cast<std::size_t>(count));
  }
  contents = sum;
}

void FilmVersion::read(MovieStorage& storage) {
  FileAtom atom{};
  OSErr error = noErr;
  for (std::int64_t place = 0; (error = getAtom(storage, place, &atom)) == noErr; place += atom.size) {
    if (atom.type == 'moov') return read(storage, atom);
  }
  isUncertain |= error == memFullErr;
  contents = identity.number == 0 ? 0 : sumOfFirstResource(file);
}

void rememberVersion(Movie movie, const FilmVersion& version) {
  KnownFilms& films = knownFilms();
  const Lock lock(films.mutex);
  if (version.identity.number == 0) return version.isUncertain ? films.doubt(movie) : films.remove(movie);
  if (KnownFilm* const known = films.find(movie, version)) {
    known->version = version;
  } else {
    // Without memory for the entry the file stays unknown to the movie, and checkVersion lets an
    // unknown one be replaced.
    withoutExceptions([&] {
      films.mutex.isHeld();
      films.add({movie, version});
    });
  }
}

void forgetVersions(Movie movie) {
  KnownFilms& films = knownFilms();
  const Lock lock(films.mutex);
  films.remove(movie);
}

bool isOwnVersion(Movie movie, const FilmVersion& version) {
  FilmVersion own = version;
  {
    KnownFilms& films = knownFilms();
    const Lock lock(films.mutex);
    const KnownFilm* const known = films.find(movie, version);
    // find may have gone by the name and hit another file; isIn rules that out.
    if (!known || version.contents == 0 || !known->isIn(version.file, version.identity)) return false;
    own = known->version;
  }
  return own.isUncertain || isSameFilm(movie, own, version);
}

bool isKnownFile(Movie movie, const FSRef& file) {
  const FileIdentity identity = identityOf(file);
  KnownFilms& films = knownFilms();
  const Lock lock(films.mutex);
  return films.has(movie, file, identity);
}

bool wasFileReplaced(Movie movie, const FSRef& file, MovieStorage& storage) {
  FilmVersion now(file);
  std::uint64_t before = 0;
  {
    KnownFilms& films = knownFilms();
    const Lock lock(films.mutex);
    // A file that is known, or whose name is not, was not replaced. What is left has a known name
    // and a foreign identity. If the numbers agree it may be a copy, and the old checksum decides.
    // Otherwise before stays 0, and the answer is yes without reading.
    if (films.has(movie, file, now.identity) || !films.hasUnderName(movie, file)) return false;
    const KnownFilm* const known = films.find(movie, now);
    if (known && known->version.identity.number == now.identity.number) before = known->version.contents;
  }
  if (before == 0) return true;
  // In a container a file of its image is copied when it is first opened for writing. The copy has the same number, and
  // was made later.
  now.read(storage);
  if (now.contents != before) return true;
  rememberVersion(movie, now);
  return false;
}

bool isFileOfAnother(Movie movie, const FSRef& file) {
  const FileIdentity identity = identityOf(file);
  KnownFilms& films = knownFilms();
  const Lock lock(films.mutex);
  return films.hasForOthers(movie, identity);
}

bool hasLostData(Movie movie, MovieStorage& storage) {
  FilmVersion film(storage);
  {
    KnownFilms& films = knownFilms();
    const Lock lock(films.mutex);
    const KnownFilm* const known = films.find(movie, film);
    if (!known || known->version.contents == 0) return false;
    film = known->version;
  }
  return lacksDataSince(movie, film, storage);
}

OSErr checkVersion(Movie movie, MovieStorage& storage) {
  FilmVersion now(storage), before = now;
  if (now.isUncertain) return memFullErr;
  if (now.identity.number == 0) return noErr;
  // Its next write would go over what is saved now.
  if (mayGoOn(storage) && isWrittenByOthers(now.file)) return permErr;
  {
    KnownFilms& films = knownFilms();
    const Lock lock(films.mutex);
    const KnownFilm* const known = films.find(movie, now);
    if (!known) return noErr;
    before = known->version;
  }
  if (before.contents != 0) {
    now.read(storage);
    if (now.isUncertain) return memFullErr;
    // Contents of 0 count as unknown and not as changed, which leaves the test for lost data. A
    // different film under the same identity was written into the file, hence permErr; with
    // another identity the file itself is a different one, hence fnfErr.
    if (now.contents != 0 && !isSameFilm(movie, before, now))
      return now.identity == before.identity ? permErr : fnfErr;
  }
  return lacksDataSince(movie, before, storage) ? eofErr : noErr;
}
