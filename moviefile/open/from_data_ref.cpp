/*
 * Opens a movie from a data reference. NewMovieFromDataRefPriv_priv checks the arguments and hands
 * openFromOneFile an attempt, which builds an Opening and runs it. The data handler may supply the
 * movie itself; otherwise an alias goes the way of files, and other data passes through a row of
 * steps: importers that want to be first, a partial import, the search for atoms, importers at
 * large and importers by contents. The first step whose Outcome is not next ends the row. Steps
 * leave notes for later ones in the members, so their order matters.
 */
#include "moviefile/open/from_data_ref.h"

#include <optional>

#include "editing/editing.h"
#include "foundation/data_handlers.h"
#include "foundation/debug_keys.h"
#include "foundation/movies_error.h"
#include "host/contents_lock.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/calls/standard.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/work_context.h"
#include "movie/ask_handler.h"
#include "movie/movie_opening.h"
#include "movie/process_properties.h"
#include "movie/records.h"
#include "moviefile/files/film_version.h"
#include "moviefile/files/open_files.h"
#include "moviefile/files/replaced_files.h"
#include "moviefile/open/arriving_data.h"
#include "moviefile/open/contents.h"
#include "moviefile/open/from_bytes.h"
#include "moviefile/open/from_file.h"
#include "moviefile/open/importer_choice.h"
#include "moviefile/open/importers.h"
#include "moviefile/open/importing.h"
#include "moviefile/open/known_data.h"
#include "moviefile/open/movie_handler.h"
#include "moviefile/open/movie_search.h"
#include "moviefile/open/one_file.h"
#include "moviefile/open/opened_movie.h"
#include "moviefile/open/xml_movies.h"
#include "moviefile/opening.h"
#include "moviefile/security_policy.h"

namespace {

// Lets a data handler load what comes next before it is asked for, while the atoms are looked through.
class ReadAhead {
 public:
  explicit ReadAhead(ComponentInstance handler) : handler_(handler) {
    // A handler that does not know the property is left alone, both here and in the destructor.
    isKnown_ = KMGetComponentProperty(handler, 'inet', 'apra', sizeof before_, &before_, nullptr) == noErr;
    if (!isKnown_) return;
    // Reading ahead is switched on unless the debug key asks to obey the process and the process
    // lacks 'apra'.
    bool obeysProcess = false;
    KMDebugKeysGetBoolean_priv("kms_http_recon_obey_gestalt", &obeysProcess, false, nullptr,
                               usualDebugKeyMode);
    set(!obeysProcess || processHas('apra'));
  }
  // The handler may be used further, so it gets back the setting it came with.
  ~ReadAhead() {
    if (isKnown_) set(before_);
  }
  // A copy would put the old setting back too early, and a second time.
  ReadAhead(const ReadAhead&) = delete;
  ReadAhead& operator=(const ReadAhead&) = delete;

 private:
  void set(bool value) { KMSetComponentProperty(handler_, 'inet', 'apra', sizeof value, &value); }
  const ComponentInstance handler_;
  bool isKnown_, before_ = false;
};

// What comes of a step: a movie, an error that is the answer, or the next step's turn.
struct Outcome {
  enum Kind { opened, imported, failed, next } kind;  // imported: an importer made the movie
  OSErr error = noErr;
};
constexpr Outcome tryNext{Outcome::next};
constexpr Outcome failure(OSErr error) { return {Outcome::failed, error}; }

// Few errors of an importer end the steps.
constexpr Outcome unlessFinal(OSErr error) { return endsSearch(error) ? failure(error) : tryNext; }
// Turns the result of an attempt into an Outcome: noErr becomes the given success, a final error
// ends the steps, and other errors pass the turn on.
constexpr Outcome after(OSErr error, Outcome::Kind success) {
  return error == noErr ? Outcome{success} : unlessFinal(error);
}

// One attempt at opening. It is made for a single run, since the notes that the steps leave are
// not reset, and must outlive the run so that wasReplaced can be asked.
class Opening {
 public:
  Opening(Movie* movie, std::uint32_t flags, std::int16_t* id, Handle dataRef, OSType dataRefType,
          const MovieCreationOptions* options)
      : movie_(movie),
        flags_(flags),
        id_(id),
        dataRef_(dataRef),
        dataRefType_(dataRefType),
        options_(options) {}

  // Whether another program has put a new file in the place of the one that was opened.
  bool wasReplaced() const { return watch_.isReplaced() || (handler_ && isReplaced(handler_)); }

  OSErr run() {
    // When opening in place, the handler is told of the movie that is to be filled.
    if (const OSErr error =
            openMovieHandler(dataRef_, dataRefType_, options_, isInPlace() ? *movie_ : nullptr, &handler_)) {
      return error;
    }
    // The watch begins before any data is read, so that a replacement during the reading is
    // noticed.
    if (FSRef file; findFileOf(handler_, &file)) watch_.begin(file);
    Outcome outcome = takeMovieOfHandler();
    if (outcome.kind == Outcome::next) {
      // Files take care of the id and the rest themselves, so nothing below applies to them.
      if (dataRefType_ == 'alis') return openFile();
      outcome = openData();
    }
    // From here the outcome is never next, because openData turns a row without an answer into a
    // failure.
    if (outcome.kind == Outcome::failed) return outcome.error == notAMovieFile ? noMovieFound : outcome.error;
    if (id_) *id_ = 0;
    if (dataRefType_ == 'url ' && processHas('aupd')) (**movie_)->info.updateCheckAllowed = true;
    // Fragments are looked for when the outcome is opened; a movie made by an importer is
    // finished.
    if (outcome.kind == Outcome::imported) return noErr;
    return importFragments(movie_, dataRef_, dataRefType_, flags_, options_);
  }

 private:
  bool isInPlace() const { return flags_ & newMovieInPlaceOfThis; }
  bool mayArriveLate() const { return flags_ & newMovieAsyncOK; }

  // A handler for something that is no file may make the movie itself.
  Outcome takeMovieOfHandler() {
    // Both are copies: the handler may change them without touching the caller's movie or id when
    // the turn passes on.
    Movie made = isInPlace() ? *movie_ : nullptr;
    std::int16_t id = id_ ? *id_ : std::int16_t{0};
    ComponentResult result = DataHGetMovieWithFlags(handler_, &made, &id, static_cast<std::int16_t>(flags_));
    // Handlers without the call that takes flags are asked the older way.
    if (notImplemented(result)) result = DataHGetMovie(handler_, &made, &id);
    // Success without a movie counts as no answer, so the other ways are tried.
    if (notImplemented(result) || (result == noErr && !made)) return tryNext;
    if (result != noErr) return failure(static_cast<OSErr>(result));
    // The client holds on to its own movie, so a different one from the handler is moved into it.
    // The callback is installed afresh, for the contents it belonged to have been exchanged.
    if (isInPlace() && made != *movie_) {
      if (const OSErr error = moveInto(*movie_, made)) return failure(error);
      if (const OSErr error = installMovieStructureAvailableCallbackIfNecessary(*movie_, options_))
        return failure(error);
    } else {
      *movie_ = made;
    }
    ClearMovieChanged_priv(*movie_);
    return {Outcome::opened};
  }

  OSErr openFile() {
    std::int16_t fork = 0;
    OSErr error = openResourcesOrData(dataRef_, openForReading, &fork);
    if (error != noErr) return error;
    error = NewMovieFromFilePriv(movie_, fork, id_, nullptr, flags_, nullptr, options_);
    // The fork is closed whether or not the opening worked. An error in closing is recorded, but
    // the result stays that of the opening.
    recorded(DKClose_priv(fork));
    return error;
  }

  Outcome openData() {
    for (const auto step : {&Opening::askFirstImporters, &Opening::importWhatArrived, &Opening::openAtoms,
                            &Opening::askAllImporters, &Opening::askImportersByContents}) {
      const Outcome outcome = (this->*step)();
      // The version was read in openAtoms or importByBrands, while the file was locked; it belongs
      // to the movie only now that an importer has made one.
      if (outcome.kind == Outcome::imported && imported_) rememberVersion(*movie_, *imported_);
      if (outcome.kind != Outcome::next) return outcome;
    }
    // What broke off may have been one.
    if (unread_ == noErr) unread_ = askWhetherIncomplete(handler_, &isIncomplete_);
    // A reason noted on the way says more than noMovieFound, such as dataStillArriving, after
    // which the client can try again.
    return failure(unread_ != noErr ? unread_ : OSErr{noMovieFound});
  }

  OSErr import(Component importer) {
    const OSErr error =
        newMovieFromDataRefFromComponent(movie_, importer, dataRef_, dataRefType_, flags_, options_);
    // An importer that lacks the call has not judged the data. As noMovieFound, its answer lets
    // askAllImporters pass the turn on.
    return error == plugInLacksCall ? OSErr{noMovieFound} : error;
  }

  // Some importers want data before the library looks at it.
  Outcome askFirstImporters() {
    constexpr std::uint32_t wanted = importsInPlace | importsFirst;
    // Spares the search through the data when no importer asks to be first.
    if (!hasImporter(0, wanted, wanted)) return tryNext;
    Component importer = nullptr;
    const OSErr error = GetMovieImporterForDataRef_priv(
        dataRefType_, dataRef_, choiceOfFirst | (mayArriveLate() ? choiceDoesNotBlock : 0u), &importer);
    // A client that takes late data but no partial import is told to come back. Otherwise the
    // later steps may still find something.
    if (error == dataStillArriving && mayArriveLate() && flags_ & newMovieNoPartialImport)
      return failure(error);
    if (error != noErr) return unlessFinal(error);
    // Set before the import, as it matters just when that fails: success ends the steps.
    // importByBrands reads it.
    firstFailed_ = true;
    return after(import(importer), Outcome::imported);
  }

  // Data that is not all there can become a movie that grows.
  Outcome importWhatArrived() {
    if (!mayArriveLate()) return tryNext;
    if (const OSErr error = askWhetherIncomplete(handler_, &isIncomplete_)) {
      // When the handler cannot say whether more is coming, data that is already there is still
      // worth a look; with none, the error is the answer.
      std::int64_t available = 0;  // it may be enough
      const bool hasSome = getAvailableFileSize(handler_, &available) == noErr && available > 0;
      return hasSome ? tryNext : failure(error);
    }
    if (!isIncomplete_ || flags_ & newMovieNoPartialImport) return tryNext;
    const ComponentDescription wanted{'idlr', 'hmov', 0, 0, 0};
    const Component importer = FindNextComponent(nullptr, &wanted);
    if (!importer) return tryNext;
    const OSErr error = import(importer);
    // Other errors leave the data to the next steps.
    if (error == invalidMovie) return failure(error);
    // Called opened although an importer made it, so that run goes on to look for fragments.
    return error == noErr ? Outcome{Outcome::opened} : tryNext;
  }

  // Looks through the data for a movie atom.
  Outcome openAtoms() {
    const KnownData known = learnOf(handler_, mayArriveLate());
    // Data that is late or ends early can still be searched for atoms. Other errors end the
    // opening, unless late data is allowed: then they are noted and the importers get their turn.
    const bool canBeRead = known.error == noErr || known.error == dataStillArriving || known.error == eofErr;
    if (!canBeRead && !mayArriveLate()) return failure(known.error);
    if (known.error != eofErr && mayArriveLate()) unread_ = known.error;
    if (!known.mayHoldMovie) return tryNext;

    // Lives until this step returns, and then restores the handler's setting.
    const ReadAhead readsAhead(handler_);
    ContentsLock reading;  // or another program could save while half of the movie is read
    FSRef file;
    const bool isFile = findFileOf(handler_, &file);
    if (isFile) {
      // The file is opened before the lock is taken, and only then compared: a replacement between
      // the two shows up here. wasReplaced asks the same handler afterwards.
      DataHOpenForRead(handler_);
      reading.takeForReading(file);
      if (isReplaced(handler_)) return failure(fnfErr);  // then the lock is that of the other file
    }
    ArrivingStorage storage(handler_, !mayArriveLate());
    // XML has no atoms, so it is recognised by its first bytes before the search.
    const Outcome asXML = openXML(storage);
    if (asXML.kind != Outcome::next) return asXML;
    FoundAtom found{};
    const OSErr error = findMovieAtom(storage, &found);
    // Both mean that there is no atom for this reader, which leaves the importers; other errors
    // end the opening.
    if (error == unsuitableAtom || error == notAMovieFile) return tryNext;
    if (error != noErr) return failure(error);
    if (found.atom.type == 'text') return openText(storage, found);
    // The reader counts the size of a movie atom in 32 bits.
    if (found.atom.size > UINT32_MAX) return tryNext;
    const bool isOwn = found.fileType && isOwnFileType(found.fileType);
    // A long head, or the extension 'MP4 ' without a file type atom, points to importers. A file
    // type of the library's own overrules both: such a movie with a 16-byte head still goes to
    // openMovieAtom. With a foreign file type and a head of 8, importByBrands has its turn.
    const bool isForImporters = found.atom.headSize > 8 || (!found.fileType && known.extension == 'MP4 ');
    if (isForImporters && !isOwn) {
      // Read while the file is locked; openData remembers it if an importer succeeds later.
      if (isFile) imported_.emplace(storage).read(storage, found.atom);
      return tryNext;
    }
    if (found.fileType && !isOwn) return importByBrands(storage, found, isFile);
    return openMovieAtom(storage, found, isFile);
  }

  Outcome openXML(ArrivingStorage& storage) {
    std::int64_t end = 0;
    char start[8];
    if (const OSErr error = storage.getSize(&end)) return failure(error);
    // Fewer than 8 bytes cannot be compared with the start of XML, but the atoms still get their
    // turn.
    if (end < std::int64_t{sizeof start}) return tryNext;
    const OSErr error = storage.read(0, start, sizeof start);
    if (error != noErr && error != eofErr) return failure(error);
    if (error == eofErr || !isStartOfXML(start)) return tryNext;
    return after(NewXMLMovieFromDataRef(movie_, flags_, dataRef_, dataRefType_, options_), Outcome::opened);
  }

  Outcome openText(ArrivingStorage& storage, const FoundAtom& found) {
    std::int64_t end = 0;
    OSErr error = storage.getSize(&end);
    // The text is needed to the end of the data, so nothing of it may be outstanding.
    if (error == noErr && mayArriveLate() && storage.lacks(0, end)) error = dataStillArriving;
    // The storage may leave the end open; then the handler itself is asked for the size.
    if (error == noErr && end == openSize) error = HandlerStorage(handler_).getSize(&end);
    if (error == noErr) {
      error = importText(movie_, found.subtype, found.atom.start + 8, end, dataRef_, dataRefType_, flags_,
                         options_);
    }
    return error == noErr ? Outcome{Outcome::opened} : failure(error);
  }

  Outcome openMovieAtom(ArrivingStorage& storage, const FoundAtom& found, bool isFile) {
    // Reading would need the whole atom, so the client is told to come back rather than the
    // importers being asked.
    if (mayArriveLate() && storage.lacks(found.atom.start, found.atom.size))
      return failure(dataStillArriving);
    // The data has no plain head to offer in these cases, and a size other than 0 makes
    // newMovieFromDataRef64GetProc write one. With a closed atom and a head of 8 bytes the size is
    // 0 and the stored head is used.
    const bool needsHead = found.atom.isOpen || found.atom.headSize > 8;
    const auto size = needsHead ? static_cast<std::uint32_t>(found.plainSize()) : 0u;
    FilmVersion version(storage);
    // Taken before the opening and remembered after it, so the version is that of the bytes that
    // were read.
    if (isFile) version.read(storage, found.atom);
    const StoragePlace place{handler_, found.plainStart(), size};
    OwnedHandle source;  // a server may have sent the handler elsewhere
    KMGetComponentProperty(handler_, 'inet', 'from', sizeof(Handle), source.out(), nullptr);
    const OSErr error = NewMovieFromUserProcPriv(movie_, flags_, nullptr, newMovieFromDataRef64GetProc,
                                                 &place, dataRef_, dataRefType_, options_, source);
    // A movie atom that is found but cannot be opened ends the steps; importers are not asked to
    // try.
    if (error != noErr) return failure(error);
    if (isFile) rememberVersion(*movie_, version);
    return {Outcome::opened};
  }

  // The file is of a related format, whose importers know more of it than the movie atom says.
  Outcome importByBrands(ArrivingStorage& storage, const FoundAtom& found, bool isFile) {
    // Matters after an importer of the first step has failed. Without partial import, the flag
    // against brand import decides; with it, a second try is made just when no more data is on its
    // way.
    const bool triesAgain =
        flags_ & newMovieNoPartialImport ? !(flags_ & newMovieNoBrandImport) : !isIncomplete_;
    if (firstFailed_ && !triesAgain) return tryNext;
    if (mayArriveLate() && storage.lacks(found.atom.start, found.atom.size)) {
      // Noted for the final error, while the steps that follow may still know the data.
      unread_ = dataStillArriving;
      return tryNext;
    }
    // Tells askAllImporters to leave out images, should the import by brands fail.
    isOtherMovie_ = true;
    if (isFile) imported_.emplace(storage).read(storage, found.atom);
    return after(
        NewMovieFromDataRefWithFileTypeAtom(movie_, flags_, dataRef_, dataRefType_, found.fileType, options_),
        Outcome::imported);
  }

  Outcome askAllImporters() {
    Component importer = nullptr;
    // Images are read whole: what is known to be a movie need not wait for that.
    const std::uint32_t how =
        (mayArriveLate() ? choiceDoesNotBlock : 0u) | (isOtherMovie_ ? choiceWithoutImages : 0u);
    OSErr error = GetMovieImporterForDataRef_priv(dataRefType_, dataRef_, how, &importer);
    // Late data ends the steps here, before the importers are asked by contents.
    if (error == dataStillArriving && mayArriveLate()) return failure(error);
    if (error != noErr) return unlessFinal(error);
    error = import(importer);
    if (error == noErr) return {Outcome::imported};
    // Apart from noMovieFound, an error of the chosen importer is the answer.
    return error == noMovieFound ? tryNext : failure(error);
  }

  // Data in memory or behind an address has no type, and often no name that tells it.
  Outcome askImportersByContents() {
    bool isLate = false;
    for (const Component importer :
         findImportersByContents(dataRef_, dataRefType_, mayArriveLate() ? &isLate : nullptr)) {
      // The importers are tried in the order found. A failure moves on to the next one, except
      // invalidMovie, which ends the search.
      const OSErr error = import(importer);
      if (error == noErr) return {Outcome::imported};
      if (error == invalidMovie) return failure(error);
    }
    // Overrides an earlier reason: an importer may know the data once more of it is there.
    if (isLate) unread_ = dataStillArriving;
    return tryNext;
  }

  Movie* const movie_;
  const std::uint32_t flags_;
  std::int16_t* const id_;
  const Handle dataRef_;
  const OSType dataRefType_;
  const MovieCreationOptions* const options_;
  // Stays open after the run, because wasReplaced still asks it.
  OwnedInstance handler_;
  FileWatch watch_;
  std::optional<FilmVersion> imported_;  // what importers find in the file
  bool firstFailed_ = false;             // an importer that wanted to be asked first
  bool isIncomplete_ = false;            // more data is on its way
  OSErr unread_ = noErr;                 // why it could not be told what it is, or by whom it is read
  bool isOtherMovie_ = false;            // with a movie atom that is not for the library's own reader
};

}  // namespace

OSErr NewMovieFromDataRefPriv_priv(Movie* movie, std::uint32_t flags, std::int16_t* id, Handle dataRef,
                                   OSType dataRefType, const MovieCreationOptions* options) {
  const OpenedMovie opened(movie, flags, options);
  // A data reference is of no use without its type, so both are required.
  OSErr error = dataRef && dataRefType != 0 ? opened.check() : OSErr{paramErr};
  if (error != noErr) return recorded(error);
  // The movie exists already, so the callback is in place before anything is read into it.
  if (flags & newMovieInPlaceOfThis) {
    error = installMovieStructureAvailableCallbackIfNecessary(*movie, options);
    if (error != noErr) return recorded(error);
  }
  // A run may overwrite the id, with 0 for instance, so each attempt starts from the value that
  // the caller asked for.
  const std::int16_t wantedID = id ? *id : std::int16_t{0};
  error = openFromOneFile(movie, flags, [&](bool* isReplaced) {
    if (id) *id = wantedID;
    // A new Opening for each attempt brings a new handler and clears the notes of the steps.
    Opening opening(movie, flags, id, dataRef, dataRefType, options);
    const OSErr failed = opening.run();
    *isReplaced = opening.wasReplaced();
    return failed;
  });
  return recorded(error);
}

OSErr NewMovieFromDataRef_priv(Movie* movie, std::uint32_t flags, std::int16_t* id, Handle dataRef,
                               OSType dataRefType) {
  return NewMovieFromDataRefPriv_priv(movie, flags, id, dataRef, dataRefType, nullptr);
}
