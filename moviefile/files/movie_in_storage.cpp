#include "moviefile/files/movie_in_storage.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <vector>

#include "host/contents_lock.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/opening.h"
#include "movie/load_state.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "moviefile/atoms/compressed_movie.h"
#include "moviefile/atoms/reading.h"
#include "moviefile/files/file_layout.h"
#include "moviefile/files/film_version.h"
#include "moviefile/files/media_copies.h"
#include "moviefile/files/movie_copies.h"
#include "moviefile/files/movie_file_start.h"
#include "moviefile/files/open_files.h"
#include "moviefile/movie_references.h"
#include "moviefile/movie_writer.h"
#include "moviefile/other_atoms.h"
#include "moviefile/write_target.h"

namespace {

struct FileType {
  AtomHead head;
  Big<OSType> brand;
  Big<std::uint32_t> version;
  Big<OSType> compatible[4];
};
static_assert(sizeof(FileType) == sizeof(AtomHead) + sizeof(MovieFileStart::fill));
constexpr FileType fileType{{sizeof(FileType), 'ftyp'}, 'km  ', 0x20050300, {'km  ', 0, 0, 0}};

bool isPlaceHolder(MovieStorage& storage, const FileAtom& atom) {
  constexpr std::size_t size = sizeof(FileType);
  char bytes[size];
  return atom.start == 0 && atom.size == size && storage.read(0, bytes, size) == noErr &&
         std::memcmp(bytes, &movieFileStart, size) == 0;
}

// The movie, if there is one, keeps the atom, so that it is saved with the same one elsewhere.
OSErr writeFileType(Movie movie, MovieStorage& storage) {
  OwnedHandle atom;
  OSErr error = KMCreateFileTypeAtomWithKMBrandCurrentVersion_priv(atom.out(), nullptr);
  if (error == noErr && movie) error = KMSetMovieFileTypePublicHandle_priv(movie, atom);
  if (error == noErr && movie) error = KMEnableMovieFileTypeInfo_priv(movie, true);
  if (error != noErr) return error;
  const HandleLock lock(atom);
  return storage.write(0, *Handle{atom}, sizeof(FileType));
}

// What the atom of a movie becomes that does not count any more.
OSType typeWithoutMovie(const FileAtom& movie) { return movie.isUsed ? 'mdat' : 'free'; }

OSErr makeMovieAtom(Movie movie, MovieStorage& storage, OwnedHandle* atom) {
  PublicMovieWriteState target{};
  OwnedHandle dataRef;
  OSErr error = storage.getDataRef(dataRef.out(), &target.dataRefType);
  target.dataRef = dataRef;
  if (error == noErr) error = SetUpPutPartials_priv(&target, false, 0);
  atom->reset(target.buffer);
  return error == noErr ? PrivateMakePublicMovie_priv(movie, &target) : error;
}

// The movie atom on its way into a storage. Readers take the first atom 'moov' that they find. So the old one
// stays until the disk has the new one, and between two steps that must come in this order there is a flush.
class Saving {
 public:
  // The atom is lent, where it is there already.
  Saving(Movie movie, MovieStorage& storage, Handle atom = nullptr)
      : movie_(movie), storage_(storage), isLent_(atom), atom_(atom) {}
  ~Saving() {
    if (isLent_) atom_.release();
  }
  Saving(const Saving&) = delete;
  Saving& operator=(const Saving&) = delete;

  Handle atom() { return atom_; }
  // After adding: no other movie lies before it.
  bool isFirst() const { return layout_.movies().empty(); }

  OSErr addOrUpdate() {
    const OSErr error = readLayout(storage_, &layout_);
    return error != noErr ? error : layout_.movies().empty() ? add() : update();
  }

  OSErr add() {
    const OSErr error = begin(true);
    return error == noErr ? putAtEnd(true) : error;
  }

  OSErr update() {
    FilmVersion version(storage_);
    if (version.isUncertain) return memFullErr;
    OSErr error = movie_ ? checkVersion(movie_, storage_) : OSErr{noErr};
    if (error == noErr) error = begin(false);
    if (error != noErr) return error;
    error = replace();
    const bool hasWritten = error != permErr && error != fnfErr;
    if (!movie_ || !hasWritten) return error;
    // After an error it may be the old one or the new one, and nobody else's.
    version.read(storage_);
    rememberVersion(movie_, version);
    return error;
  }

 private:
  OSErr replace() {
    needsFragments_ = movie_ && GetMovieLoadState_priv(movie_) < loadStateComplete;
    // Those of a track that could not be read are in no movie but the old one.
    if (movie_ && endOfFragments() != 0 && (lacksTracks(movie_) || mayLackFragments())) return permErr;
    if (movie_ && losesSamplesWhenSaved(movie_)) return permErr;
    // What somebody still reads is not written over.
    ContentsLock writing;
    FSRef file;
    bool isFile = false;
    OSErr error = storage_.findFile(&file, &isFile);
    const bool isRead = error == noErr && isFile && !writing.takeForWriting(file);
    // When another file has taken its place meanwhile, that one has the lock.
    if (error == noErr) error = storage_.check(nullptr);
    if (error != noErr) return error;
    const std::optional<FreeRoom> place = isRead ? std::nullopt : layout_.placeFor(size());
    if (place && place->isFree && endOfFragments() == 0) {
      error = putIntoFreeAtom(*place);
      return error == noErr ? freeOldMovies(place->start) : error;
    }
    const bool fits = place.has_value();
    error = putAtEnd(false);
    if (error == noErr) error = freeOldMovies(end_);
    // From here on the movie is saved, whatever happens to its better place.
    if (error == noErr && fits && !hidesFragments_) moveFromEnd();
    if (error == noErr && !fits && !isRead) leaveRoomToGrow();
    return error;
  }

  bool hasNoAtom() const { return layout_.atoms.empty(); }
  bool beginsWithPlaceHolder() const {
    return !layout_.atoms.empty() && isPlaceHolder(storage_, layout_.atoms[0]);
  }
  bool isEmpty() const { return hasNoAtom() || (layout_.atoms.size() == 1 && beginsWithPlaceHolder()); }

  bool isForNobodyElse() const {
    FSRef file;
    bool isFile = false;
    return storage_.findFile(&file, &isFile) == noErr && isFile && !isFileOfAnother(movie_, file);
  }

  Size size() const { return QRMemGetHandleSize(atom_); }

  // What is put at the end.
  Handle copy() const { return compressed_ ? compressed_ : atom_; }
  Size copySize() const { return QRMemGetHandleSize(copy()); }
  bool compress() {
    Handle made = atom_;
    if (QRMemHandToHand(&made) != noErr) return false;
    compressed_.reset(made);
    if (compressMovieResource(compressed_) != noErr) compressed_.reset();
    return Handle{compressed_};
  }

  // Nothing is written before the movie atom is there.
  OSErr begin(bool adds) {
    const OSErr unreadable = readLayout(storage_, &layout_);  // a file of another format stays as it is
    const bool isFree = unreadable == noErr && isEmpty() && isForNobodyElse();
    OSErr error = storage_.check(isFree ? nullptr : movie_);
    if (error == noErr) error = unreadable;
    if (error == noErr && !isLent_) error = flushMediaData(movie_);
    FSRef file;
    bool isFile = false;
    if (error == noErr) error = storage_.findFile(&file, &isFile);
    if (error == noErr && !isLent_) {
      MediaCopies copies;
      const auto store = [&] { return makeMovieAtom(movie_, storage_, &atom_); };
      error = isFile ? copies.putInto(file, movie_, store) : store();
    }
    if (error == noErr) error = readLayout(storage_, &layout_);
    if (error != noErr) return error;
    if (isFile) openFile_ = keepOpenFile(file);
    return (adds && hasNoAtom()) || beginsWithPlaceHolder() ? writeFileType(movie_, storage_) : OSErr{noErr};
  }

  // Behind all that is there. What another thread appends meanwhile lies before it or in an atom of its own.
  OSErr writeAtEnd(bool staysWithOthers, OSType type) {
    const HeldEnd held(openFile_);
    OSErr error = readLayout(storage_, &layout_);
    if (error != noErr) return error;
    const bool isBehindMovie = !layout_.atoms.empty() && layout_.atoms.back().type == 'moov';
    if (layout_.hasStrayBytes && isBehindMovie && staysWithOthers) return eofErr;
    error = keepPlaceOfMissingData(storage_, &layout_);
    if (error != noErr) return error;
    end_ = layout_.end;
    const HandleLock lock(copy());
    auto& head = *reinterpret_cast<AtomHead*>(*copy());
    head.type = type;
    error = storage_.write(end_, *copy(), copySize());
    head.type = 'moov';
    if (error == noErr && layout_.isLastOpen && !(layout_.hasStrayBytes && isBehindMovie)) {
      const OSType last = layout_.atoms.back().type;
      error = closeLastAtom(storage_, layout_, last == 'free' ? OSType{'mdat'} : last);
    }
    storage_.movieWasWritten();
    if (error != noErr) takeFromEnd();
    return error;
  }

  // A full disk may have room for less.
  OSErr putAtEnd(bool staysWithOthers) {
    const OSErr error = tryAtEnd(staysWithOthers);
    return error == dskFulErr && compress() ? tryAtEnd(staysWithOthers) : error;
  }

  OSErr tryAtEnd(bool staysWithOthers) {
    // Where there is no movie yet, half of one would be found.
    const bool isFirst = layout_.movies().empty();
    OSErr error = writeAtEnd(staysWithOthers, isFirst ? 'free' : 'moov');
    if (error != noErr) return error;
    error = storage_.flush();
    if (error == noErr && isFirst) {
      error = writeAtomType(storage_, end_, 'moov');
      if (error == noErr) error = storage_.flush();
    }
    if (error != noErr) takeFromEnd();
    return error;
  }

  void takeFromEnd() {
    const HeldEnd held(openFile_);
    std::int64_t fileEnd = 0;
    if (storage_.getSize(&fileEnd) != noErr) return;
    if (fileEnd <= end_ + copySize()) {
      dropError("what stays behind the end is an old movie that does not count",
                storage_.setSize(endWithoutPlaceOfMissingData(storage_, layout_)));
    } else {
      dropError("the one before it counts", writeAtomType(storage_, end_, 'free'));
    }
  }

  OSErr putIntoFreeAtom(const FreeRoom& place) {
    constexpr Size headSize = sizeof(AtomHead);
    const std::int64_t rest = place.size - size();
    const HandleLock lock(atom_);
    OSErr error = noErr;
    if (place.isDivided) {
      // The heads between them are about to go.
      error = writeAtomHead(storage_, place.start, place.size, 'free');
      if (error == noErr) error = storage_.flush();
    }
    if (error == noErr)
      error = storage_.write(place.start + headSize, *Handle{atom_} + headSize, size() - headSize);
    if (error == noErr && rest > 0) error = writeFreeAtom(storage_, place.start + size(), rest);
    if (error == noErr) error = storage_.flush();
    if (error != noErr) return error;
    error = writeAtomHead(storage_, place.start, size(), 'moov');
    if (error == noErr) error = storage_.flush();
    if (error != noErr) dropError("the first error is told", writeAtomType(storage_, place.start, 'free'));
    return error;
  }

  // The place of the movie before is free now.
  void moveFromEnd() {
    const std::optional<FreeRoom> place = layout_.placeFor(size());
    if (!place || putIntoFreeAtom(*place) != noErr) return;
    takeFromEnd();
    dropError("the movie was written in its new place before", storage_.flush());
  }

  // A movie that is recorded on has new media data behind it when it is saved next, and without room there
  // each save would leave a hole that is too small for the next one. Where the movie follows free atoms,
  // there is room already.
  void leaveRoomToGrow() {
    const OSType before = layout_.atoms.empty() ? 0 : layout_.atoms.back().type;
    if (!storage_.isShared() || before == 'moov' || before == 'free') return;
    const std::int64_t start = end_ + copySize(), room = size() + size() / 2;
    const HeldEnd held(openFile_);
    std::int64_t fileEnd = 0;
    if (room > UINT32_MAX || storage_.getSize(&fileEnd) != noErr || fileEnd != start) return;
    // Until the file is as long as it says, the atom is one that was cut off, and goes with the next save.
    OSErr error = writeAtomHead(storage_, start, room, 'free');
    if (error == noErr) error = storage_.flush();
    if (error == noErr) error = storage_.setSize(start + room);
    if (error != noErr) dropError("the next save takes the rest away", storage_.setSize(start));
  }

  // The movie lies at the place now. The one that counted until then becomes free, and all others before the
  // place. The first one is the last to go, or another old one would be found.
  OSErr freeOldMovies(std::int64_t place) {
    OSErr error = noErr;
    std::vector<FileAtom> movies = layout_.movies();
    if (movies.empty()) return noErr;
    const std::int64_t first = movies[0].start;
    std::erase_if(movies,
                  [&](const FileAtom& movie) { return movie.start >= place && movie.start != first; });
    for (std::size_t i = movies.size(); --i > 0 && error == noErr;) error = makeFree(movies[i]);
    if (error == noErr && movies.size() > 1) error = storage_.flush();
    if (error == noErr) error = endOfFragments() > first ? hideFragments(movies[0]) : makeFree(movies[0]);
    if (error == noErr) {
      error = storage_.flush();
      if (error == noErr && endOfFragments() != 0) freeFragments(movies[0]);
      return error;
    }
    place == end_ ? takeFromEnd() : void(writeAtomType(storage_, place, 'free'));
    return error;
  }

  static bool isOfFragments(const FileAtom& atom) {
    return atom.type == 'moof' || atom.type == 'mfra' || atom.type == 'sidx';
  }

  // 0 when there are none that have to go.
  std::int64_t endOfFragments() const {
    if (needsFragments_) return 0;
    const auto last = std::find_if(layout_.atoms.rbegin(), layout_.atoms.rend(), isOfFragments);
    return last == layout_.atoms.rend() ? 0 : last->start + last->size;
  }

  // Whether the old movie has fragments of which nothing tells, but for an atom that may have been damaged. Whoever
  // opened the film did not get them.
  bool mayLackFragments() {
    if ((*movie_)->info.movieExtendsAtom || !(*movie_)->info.otherAtoms) return false;
    const auto isFragment = [](const FileAtom& atom) { return atom.type == 'moof'; };
    if (std::none_of(layout_.atoms.begin(), layout_.atoms.end(), isFragment)) return false;
    const FileAtom old = layout_.movies().front();
    FileAtom atom;
    for (std::int64_t place = old.start + old.headSize; place < old.start + old.size; place += atom.size) {
      if (getAtom(storage_, place, &atom) != noErr) break;
      if (atom.type == 'mvex' || atom.type == 'cmov') return false;
    }
    return true;
  }

  // What they add to the old movie is in the new one, and other programs refuse fragments of no movie. So they
  // go together with theirs: a single head makes media data of them all.
  OSErr hideFragments(const FileAtom& movie) {
    hidesFragments_ = true;
    return writeDataHead(storage_, movie.start, endOfFragments() - movie.start);
  }

  // Each becomes free, and then the place of the old movie is room again. The movie is saved without this, so
  // its errors do not count. Those of a long recording stay hidden: whoever opens the film would have to pass
  // them all, and gives up after so many.
  void freeFragments(const FileAtom& movie) {
    constexpr std::size_t mostPassed = 1000;
    if (hidesFragments_ && layout_.atoms.size() > mostPassed) return;
    OSErr error = noErr;
    for (const FileAtom& atom : layout_.atoms) {
      if (error == noErr && isOfFragments(atom)) error = writeAtomType(storage_, atom.start, 'free');
    }
    if (error == noErr) error = storage_.flush();
    if (error != noErr || !hidesFragments_) return;
    error = writeAtomHead(storage_, movie.start, movie.size, 'free');
    if (error == noErr) error = storage_.flush();
    hidesFragments_ = error != noErr;
  }

  OSErr makeFree(const FileAtom& movie) {
    const bool hasStrayBytes = layout_.hasStrayBytes && movie.start == layout_.atoms.back().start;
    return hasStrayBytes ? closeLastAtom(storage_, layout_, 'mdat')
                         : writeAtomType(storage_, movie.start, typeWithoutMovie(movie));
  }

  const Movie movie_;
  MovieStorage& storage_;
  const bool isLent_;
  OwnedHandle atom_, compressed_;
  Kept<OpenFileRecord> openFile_;  // to which others in this program may append
  FileLayout layout_;
  bool needsFragments_ = false;  // the movie is still being read
  bool hidesFragments_ = false;  // the place of the old movie is no room for another one
  std::int64_t end_ = 0;         // where the atom was put behind the others
};

}  // namespace

OSErr KMCreateFileTypeAtomWithKMBrandCurrentVersion_priv(Handle* atom, std::uint32_t* size) {
  if (size) *size = sizeof fileType;
  return QRMemPtrToHand(&fileType, atom, sizeof fileType);
}

OSErr addMovieToStorage(Movie movie, MovieStorage& storage) {
  // Or the movie would be taken for the first one, and its resource for an older copy.
  OSErr error = copyFromFirstResource(storage);
  if (error != noErr) return error;
  FilmVersion version(storage);
  version.read(storage);
  if (version.isUncertain) return memFullErr;
  // Whoever opens the file finds the first one.
  if (isOwnVersion(movie, version)) return updateMovieInStorage(movie, storage);
  // Behind what somebody else has made of this film nobody would find it.
  error = checkVersion(movie, storage);
  if (error == permErr || error == eofErr) return error;
  Saving saving(movie, storage);
  error = saving.add();
  if (error != noErr) return error;
  if (saving.isFirst()) {
    version.read(storage);
    rememberVersion(movie, version);
    copyToFirstResource(storage, saving.atom());
  }
  ClearMovieChanged_priv(movie);
  return noErr;
}

OSErr updateMovieInStorage(Movie movie, MovieStorage& storage) {
  Saving saving(movie, storage);
  const OSErr error = saving.update();
  if (error != noErr) return error;
  copyToFirstResource(storage, saving.atom());
  ClearMovieChanged_priv(movie);
  return noErr;
}

OSErr saveAtomInStorage(Movie movie, MovieStorage& storage, Handle atom) {
  return Saving(movie, storage, atom).addOrUpdate();
}

OSErr removeFirstMovieFromStorage(MovieStorage& storage) {
  FileLayout layout;
  OSErr error = readLayout(storage, &layout);
  const std::vector<FileAtom> movies = layout.movies();
  if (error != noErr || movies.empty()) return error;
  error = writeAtomType(storage, movies[0].start, typeWithoutMovie(movies[0]));
  return error == noErr ? storage.flush() : error;
}
