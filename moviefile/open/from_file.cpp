/*
 * Opens the movie of a file that is open already, and the movie in the data fork of a file given
 * by FSRef or FSSpec. An open resource fork is searched first; when it holds no usable 'moov'
 * resource, the data fork is tried by the importers that go first, then by its own atoms, XML or
 * text, then by the remaining importers. The steps talk through error codes: some pass the search
 * on to the next way, while those for which endsSearch() is true stop it. The version of the film
 * is read while the file is locked or open, and is remembered for the movie that comes of it. When
 * the open file turns out to be replaced on disk, the whole search runs once more on its
 * successor.
 */
#include "moviefile/open/from_file.h"

#include "foundation/aliases.h"
#include "foundation/data_handlers.h"
#include "foundation/data_references.h"
#include "foundation/movies_error.h"
#include "foundation/open_forks.h"
#include "host/aliases.h"
#include "host/contents_lock.h"
#include "host/drop_error.h"
#include "host/resources.h"
#include "kinemo/errors.h"
#include "kinemo/threads.h"
#include "movie/ask_handler.h"
#include "moviefile/atoms/read_target.h"
#include "moviefile/files/film_version.h"
#include "moviefile/files/movie_copies.h"
#include "moviefile/files/open_files.h"
#include "moviefile/movie_files.h"
#include "moviefile/open/from_bytes.h"
#include "moviefile/open/importers.h"
#include "moviefile/open/importing.h"
#include "moviefile/open/movie_search.h"
#include "moviefile/open/one_file.h"
#include "moviefile/open/opened_movie.h"
#include "moviefile/open/xml_movies.h"
#include "moviefile/security_policy.h"

namespace {

// Stays inside openFork(), where it leads from the resource to the data fork. It arises only for
// number 0: a numbered resource that is missing gives an error instead, and the data fork is not
// searched.
constexpr OSErr noMovieResource = 1;  // look into the data fork
constexpr std::int16_t inDataFork = -1;

// The movie that the resource of this number has, or the one that the caller names.
OSErr findResource(std::int16_t id, std::int16_t index, Handle* resource) {
  // Only the handle is wanted here, not the resource's data. The error is fetched before loading
  // is switched on again, because it tells of the latest resource call.
  SetResLoad(false);
  *resource = id == 0 ? Get1IndResource('moov', index) : Get1Resource('moov', id);
  const OSErr error = ResourceError();
  SetResLoad(true);
  if (*resource) return noErr;
  if (id == 0) return noMovieResource;
  // The lookup can give no handle and yet report noErr, which must not pass for success.
  return error == noErr ? OSErr{resNotFound} : error;
}

// Reads the movie from a 'moov' resource of the open fork. A number of 0 takes the first resource
// that is up to date; any other number is taken as it is, without that check.
OSErr openResource(OpenedMovie& opened, std::int16_t reference, std::int16_t* id, unsigned char* name,
                   bool* changed, Handle alias, const MovieCreationOptions* options) {
  if (KMGetThreadGuardMode() != 0) return componentNotThreadSafeErr;
  // The lookups search just the current resource file, so this one has to be current until the
  // method ends.
  const CurrentResourceFile current(reference);
  if (const OSErr error = ResourceError()) return error;
  Handle resource = nullptr;
  // With number 0 and an outdated first resource, that one is released and index 2 is tried. If
  // there is no second, noMovieResource comes back and the search goes on in the data fork.
  OSErr error = findResource(*id, 1, &resource);
  // Behind those of a former film may be what was made of the new one.
  for (std::int16_t next = 2; error == noErr && *id == 0 && !isUpToDate(reference, resource); ++next) {
    ReleaseResource(resource);
    error = findResource(0, next, &resource);
  }
  if (error != noErr) return error;
  OSType type = 0;
  Str255 itsName = {};
  // Replaces a 0 in `id` by the number of the resource that was found, which openFork() hands to
  // the caller. `itsName` takes the name when the caller wants none.
  GetResInfo(resource, id, &type, name ? name : itsName);
  ForkStorage file(reference);
  FilmVersion version(file);
  if (isFirstMovie(resource)) version.read(resource);
  bool isWhole = false;
  // The first round asks for the whole resource. Only memFullErr together with isWhole brings
  // another round, which asks for parts; any other result ends the loop.
  for (bool inParts = false;; inParts = true) {
    MoviesErrorScope attempt;
    PublicMovieReadState state{};
    state.buffer = resource;
    state.parentDataRef = alias;
    state.parentDataRefType = 'alis';
    error = SetUpGetPartials(&state, true, inParts, &isWhole, 0, options);
    if (error == noErr) error = opened.read(&state, changed, alias, 'alis');
    // A buffer that took the place of the resource belongs to this round. The resource itself is
    // needed by the next round and is released once, after the loop.
    if (state.buffer != resource) QRMemDisposeHandle(state.buffer);
    // Without memory for all of it, it is read bit by bit.
    if (error != memFullErr || !isWhole) break;
    attempt.forget();
  }
  ReleaseResource(resource);
  if (error == noErr && version.contents != 0) rememberVersion(opened.movie(), version);
  if (error == noErr && IsWriteResPath_priv(reference)) copyFirstResource(reference);
  return error;
}

// The film that importers find in a file; nothing is known of files without a movie atom.
FilmVersion versionIn(const FSRef& file) {
  FilmVersion version(file);
  std::int16_t fork = 0;
  // A file that cannot be opened is no error here: the version is returned without anything from
  // an atom.
  if (DKOpenUnicodeWithFlags_priv(nullptr, openForReading, &fork, nullptr, nullptr, &file, 0, nullptr,
                                  nullptr, 0) != noErr)
    return version;
  ForkStorage storage(fork);
  FoundAtom found{};
  if (findMovieAtom(storage, &found) == noErr && found.atom.type == 'moov') version.read(storage, found.atom);
  dropError("it was only read", DKClose_priv(fork));
  return version;
}

// Tries the three ways in turn and sets `id` on success: -1 for a movie atom in the data fork, 0
// for a movie that was made from something else.
OSErr openDataFork(Movie* movie, const FSRef& file, std::int16_t* id, std::uint32_t flags, bool* changed,
                   const MovieCreationOptions* options) {
  OSErr error = noErr;
  constexpr std::uint32_t wanted = importsFirst | importsFiles | importsInPlace;
  // Spares the first round when no importer has all three of these flags.
  if (hasImporter(0, wanted, wanted)) {
    error = getNewMovieFromFileUsingImporters(movie, &file, flags, true, noMovieFound, options);
    if (error == noErr) *id = 0;
    if (error == noErr || endsSearch(error)) return error;
  }
  std::uint32_t how = 0;
  error = PrivateNewMovieFromDataForkUnicode_priv(movie, &file, flags, changed, &how, options);
  // For example, a plain movie atom leaves `how` at 0 and gives -1, while text sets it to 1 and
  // gives 0. openFork() looks for fragments only when the number is not 0.
  if (error == noErr) *id = how == 0 ? inDataFork : std::int16_t{0};
  // After a refusal or a cancellation no importer may be asked, or it could open the same file
  // after all.
  if (error == noErr || endsSearch(error) || error == refusedByPolicy || error == userCanceledErr)
    return error;
  ContentsLock reading;  // or another program could save while half of it is read
  reading.takeForReading(file);
  // Read under the same lock as the import, so that version and movie come from the same contents.
  const FilmVersion version = versionIn(file);
  error = getNewMovieFromFileUsingImporters(movie, &file, flags, false, error, options);
  if (error == noErr && version.contents != 0) rememberVersion(*movie, version);
  if (error == noErr) *id = 0;
  return error;
}

// Works on a fork that the caller has opened and closes again. notAMovieFile means that importers
// may still know the format.
OSErr openAtoms(Movie* movie, std::int16_t fork, Handle alias, std::uint32_t flags, bool* changed,
                std::uint32_t* how, const MovieCreationOptions* options) {
  ForkStorage storage(fork);
  FoundAtom found{};
  OSErr error = findMovieAtom(storage, &found);
  if (error != noErr) {
    char start[8];
    if (storage.read(0, start, sizeof start) != noErr || !isStartOfXML(start)) return error;
    // An XML failure is answered only if it ends the search; otherwise the error of the atom
    // search stands.
    const OSErr opened = NewXMLMovieFromDataRef(movie, flags, alias, 'alis', options);
    if (opened == noErr) *how = dataForkHadText;
    return opened == noErr || endsSearch(opened) ? opened : error;
  }
  if (found.atom.type == 'text') {
    *how = dataForkHadText;
    // The text runs from behind the 8 bytes of the atom's head to the end of the file, so an atom
    // at 0 in a file of 100 bytes gives 8 to 100.
    std::int64_t end = 0;
    error = storage.getSize(&end);
    if (error != noErr) return error;
    return importText(movie, found.subtype, found.atom.start + 8, end, alias, 'alis', flags, options);
  }
  const bool isOwn = found.fileType && isOwnFileType(found.fileType);
  // The size is passed on in 32 bits below, so larger atoms must stop here. A head of more than 8
  // bytes is accepted only in a file of our own type.
  if (found.atom.size > UINT32_MAX || (found.atom.headSize > 8 && !isOwn)) return unsuitableAtom;
  FilmVersion version(storage);
  if (found.fileType && !isOwn) {
    version.read(storage, found.atom);
    error = NewMovieFromDataRefWithFileTypeAtom(movie, flags, alias, 'alis', found.fileType, options);
    if (error == noErr) rememberVersion(*movie, version);
    if (error == noErr) *how = dataForkHadBrands;
    return error == noErr || endsSearch(error) ? error : OSErr{notAMovieFile};
  }
  // Stays 0 when the extension cannot be found, and the atom is then read as usual.
  OSType extension = 0;
  if (!found.fileType)
    dropError("it has none then", KMGetDataReferenceTargetNameExtension(alias, 'alis', 'TEXT', &extension));
  if (extension == 'MP4 ') return notAMovieFile;
  version.read(storage, found.atom);
  error =
      NewMovieFromDataForkDoGuts_priv(movie, alias, fork, found.plainStart(),
                                      static_cast<std::uint32_t>(found.plainSize()), flags, changed, options);
  if (error == noErr) rememberVersion(*movie, version);
  return error;
}

// Works on a copy of the caller's number and writes it back only on success, so that a second call
// for a successor starts from the same wish.
OSErr openFork(Movie* movie, std::int16_t reference, std::int16_t* id, unsigned char* name,
               std::uint32_t flags, bool* changed, const MovieCreationOptions* options) {
  OpenedMovie opened(movie, flags, options);
  OSErr error = opened.check();
  if (error != noErr) return error;
  std::int16_t found = id ? *id : std::int16_t{0};
  std::uint32_t openFlags = 0;
  // A fork about which nothing can be learned counts as a resource fork.
  const bool isDataFork = GetOpenFileInfo(reference, nullptr, nullptr, &openFlags) == noErr &&
                          !(openFlags & openFileIsResourceFork);
  OwnedHandle alias;
  FSRef file;
  error = PiltFSRefFromOpenFile_priv(reference, &file);
  if (error == noErr) error = FSNewAliasMinimal(&file, alias.out());
  if (error != noErr) return error;
  error = noMovieResource;
  if (!isDataFork && found != inDataFork) {
    error = openResource(opened, reference, &found, name, changed, alias, options);
    // The media may have found the data of a new file, which the movie is not about.
    if (error == noErr && !(flags & newMovieInPlaceOfThis) && !IsOpenFileAt(reference, &file)) {
      // Answers fnfErr so that NewMovieFromFilePriv() turns to the successor. A movie that was
      // filled in place is the caller's and is not disposed of.
      DisposeMovie_priv(*movie);
      *movie = nullptr;
      error = fnfErr;
    }
  }
  if (error == noMovieResource) {
    error = openFromOneFile(movie, flags, [&](bool* isReplaced) {
      // The watch begins before the file is opened, or a replacement in between would go
      // unnoticed.
      FileWatch watch;
      watch.begin(file);
      const OSErr failed = openDataFork(movie, file, &found, flags, changed, options);
      *isReplaced = watch.isReplaced();
      return failed;
    });
  }
  if (error == noErr) {
    if (id) *id = found;
    if (found != 0) error = importFragments(movie, alias, 'alis', flags, options);
  }
  return error == notAMovieFile ? noMovieFound : error;
}

// Another program may have put a new file in the place of the open one.
OSErr openSuccessor(std::int16_t reference, std::int16_t* successor) {
  FSRef file;
  {
    // The record belongs to the list of open files, so its FSRef is copied before `files` goes.
    const OpenFiles files;
    const OpenFileRecord* const record = files.find(reference);
    if (!record) return fnfErr;
    file = record->file;
  }
  // The open file is still in its place, so there is no successor and the first error stands.
  if (IsOpenFileAt(reference, &file)) return fnfErr;
  return OpenMovieFileUnicode_priv(&file, successor, openForReading);
}

}  // namespace

// Opens a path of its own for reading and closes it on success and failure alike.
OSErr PrivateNewMovieFromDataForkUnicode_priv(Movie* movie, const FSRef* file, std::uint32_t flags,
                                              bool* changed, std::uint32_t* how,
                                              const MovieCreationOptions* options) {
  const OpenedMovie opened(movie, flags, options);
  *how = 0;
  if (const OSErr error = opened.check()) return error;
  OwnedHandle alias;
  if (const OSErr error = FSNewAliasMinimal(file, alias.out())) return error;
  std::int16_t fork = 0;
  OSErr error = DKOpenUnicodeWithFlags_priv(alias, openForReading, &fork, nullptr, nullptr, file, 0, nullptr,
                                            nullptr, 0);
  if (error != noErr) return error;
  // The order matters: open, lock, then check that the fork is still the file at this place.
  // Otherwise the lock could be on one file while another is read.
  ContentsLock reading;  // or another program could save while half of the movie is read
  reading.takeForReading(*file);
  // When another file has taken its place meanwhile, that one has the lock.
  error =
      IsOpenFileAt(fork, file) ? openAtoms(movie, fork, alias, flags, changed, how, options) : OSErr{fnfErr};
  dropError("it was only read", DKClose_priv(fork));
  return error;
}
OSErr PrivateNewMovieFromDataFork_priv(Movie* movie, const FSSpec* file, std::uint32_t flags, bool* changed,
                                       std::uint32_t* how, const MovieCreationOptions* options) {
  FSRef item;
  if (const OSErr error = FSpMakeFSRef(file, &item)) return error;
  return PrivateNewMovieFromDataForkUnicode_priv(movie, &item, flags, changed, how, options);
}

// A successor is tried once, and its result replaces the first error even if it fails too.
OSErr NewMovieFromFilePriv(Movie* movie, std::int16_t reference, std::int16_t* id, unsigned char* name,
                           std::uint32_t flags, bool* changed, const MovieCreationOptions* options) {
  OSErr error = openFork(movie, reference, id, name, flags, changed, options);
  std::int16_t successor = 0;
  if (error == fnfErr && openSuccessor(reference, &successor) == noErr) {
    error = openFork(movie, successor, id, name, flags, changed, options);
    dropError("it was only read", DKClose_priv(successor));
  }
  return recorded(error);
}
OSErr NewMovieFromFile_priv(Movie* movie, std::int16_t reference, std::int16_t* id, unsigned char* name,
                            std::uint32_t flags, bool* changed) {
  return NewMovieFromFilePriv(movie, reference, id, name, flags, changed, nullptr);
}

// Permissions with both bits give both flags; without either bit the result is 0.
std::uint32_t KMMapFileMgrPermsToGetDataHandlerFlags_priv(std::int8_t permissions) {
  return (permissions & openForReading ? dataRefCanRead : 0u) |
         (permissions & openForWriting ? dataRefCanWrite : 0u);
}
