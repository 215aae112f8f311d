/*
 * Runs movie importers on a data reference or file and decides what becomes of the movie
 * afterwards. The ways in through a given component, a file type atom or movie fragments meet in
 * runImporter, while importText has a loop of its own over the text importers. Both use a Target,
 * which makes or adopts the movie before the import and undoes the work when it fails. An importer
 * that goes on loading is handed to the movie by addIdlingImporter and outlives the call. The
 * order matters: flags and settings have to reach the importer before it imports.
 */
#include "moviefile/open/importing.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "editing/coming_media.h"
#include "foundation/atoms.h"
#include "foundation/idle_manager.h"
#include "foundation/movies_error.h"
#include "host/aliases.h"
#include "host/drop_error.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"
#include "kinemo/opening.h"
#include "kinemo/properties.h"
#include "kinemo/work_context.h"
#include "movie/activation.h"
#include "movie/flash_control.h"
#include "movie/in_use.h"
#include "movie/movie_properties.h"
#include "movie/records.h"
#include "moviefile/movie_references.h"
#include "moviefile/open/importers.h"
#include "moviefile/open/opened_movie.h"
#include "moviefile/opening.h"
#include "moviefile/other_atoms.h"
#include "moviefile/security_policy.h"

namespace {

// A new movie counts 600 units a second, so 1.5 seconds are 900.
constexpr TimeScale usualTimeScale = 600;
// The answer when text ends beyond what an importer with 32-bit offsets can be told.
constexpr OSErr beyond32Bits = -1310;

constexpr std::uint32_t importWhileIdled = 0x10;  // flag of the import calls
constexpr std::uint32_t goesOnLoading = 0x20;     // what they answer

// The movie that an importer fills: a new one, which goes again unless it is kept, or the client's.
class Target {
 public:
  Target(Movie* movie, std::uint32_t flags) : movie_(movie), isClients_(flags & newMovieInPlaceOfThis) {
    // Cleared at once, so that the caller finds null when the import is refused before there is a
    // movie.
    if (!isClients_) *movie = nullptr;
    if (isClients_ && *movie) trackCount_ = (**movie)->trackCount;
  }
  // True when there is a movie.
  bool make(std::uint32_t flags, const MovieCreationOptions* options) {
    if (!isClients_) {
      *movie_ = PrivateNewMovie_priv(nullptr, flags, usualTimeScale, options);
      if (*movie_ && flags & newMovieActive) SetMovieActive_priv(*movie_, true);
    }
    inUse_.emplace(*movie_);
    return *movie_;
  }
  OSErr keepAfter(OSErr error) {
    // The client may have disposed of the movie during the import. Then there is nothing left to
    // undo, and *movie_ is null.
    error = answerUnlessGone(error, movie_);
    if (error == noErr || !*movie_) return error;
    if (isClients_) {
      // The client's movie stays, and only what was added goes: if it had 2 tracks and the
      // importer made 3 more before failing, the count passed here is 2.
      takeBackTracks(*movie_, trackCount_);
    } else {
      DisposeMovie_priv(std::exchange(*movie_, nullptr));
    }
    return error;
  }

 private:
  Movie* movie_;
  const bool isClients_;
  std::int32_t trackCount_ = 0;      // of the client's, before
  std::optional<MovieInUse> inUse_;  // clients hear of it, and may dispose of it
};

// The importer must be able to work while idled, and either insist on it or have a caller who
// allows it. With importsWhileIdled and newMovieAsyncOK the answer is 0x10; without
// importsWhileIdled it is 0, whatever the caller allows.
std::uint32_t howToImport(std::uint32_t importer, std::uint32_t flags) {
  const bool isWanted = importer & importsAlwaysIdled || flags & (newMovieIdleImportOK | newMovieAsyncOK);
  return importer & importsWhileIdled && isWanted ? importWhileIdled : 0;
}

// An 'hmov' importer that does not take the flags by the call gets them as a setting: atom 'flgs',
// ID 1, with the low 16 bits. For other subtypes a refusal is passed over.
void tellFlags(ComponentInstance importer, OSType subtype, std::uint32_t flags) {
  if (MovieImportSetNewMovieFlags(importer, flags) == noErr || subtype != 'hmov') return;
  OwnedContainer settings;
  const Big<std::uint16_t> value = static_cast<std::uint16_t>(flags);
  if (KMNewAtomContainer_priv(settings.out()) == noErr &&
      KMInsertChild_priv(settings, rootAtom, 'flgs', 1, 0, sizeof value, &value, nullptr) == noErr) {
    MovieImportSetSettingsFromAtomContainer(importer, KMAtomContainer{settings});
  }
}

// Imports the data reference, or the file when there is one.
OSErr runImporter(Movie* movie, Component component, Handle dataRef, OSType dataRefType, const FSSpec* file,
                  std::uint32_t flags, const MovieCreationOptions* options) {
  // Comes before the checks, because its constructor clears *movie for the early returns.
  Target target(movie, flags);
  if (!component) return paramErr;
  // Asked before the component is opened, so that none of its code runs on the wrong thread.
  if (!mayRunHere(component)) return componentNotThreadSafeErr;
  ComponentDescription description{};
  GetComponentInfo(component, &description, nullptr);
  OwnedInstance importer;
  OSErr error = OpenAComponent(component, importer.out());
  if (error != noErr) return error;
  const MoviesErrorScope steps;
  if (!target.make(flags, options)) return steps.error();
  error = installMovieStructureAvailableCallbackIfNecessary(*movie, options);
  if (error != noErr) return error;
  dropError("without a state nothing is controlled", initializeFlashSecurityControlState(*movie));
  dropError("the movie plays without it", SetMovieDefaultDataRef_priv(*movie, dataRef, dataRefType));

  tellFlags(importer, description.subtype, flags);
  // Both sides have to agree: the importer must be able to work without blocking, and the caller
  // must have asked for it.
  if (description.flags & importsWithoutBlocking && flags & (newMovieDontBlock | newMovieAsyncOK)) {
    MovieImportSetDontBlock(importer, true);
  }
  setMovieImportPropertiesFromMovieContext(options, importer);
  Track used = nullptr;
  TimeValue duration = 0;
  std::uint32_t did = 0;
  const std::uint32_t how = howToImport(description.flags, flags);
  // The file is used only when the caller passed one. The movie's default data reference was set
  // from dataRef in either case.
  const ComponentResult result =
      file ? MovieImportFile(importer, file, *movie, nullptr, &used, 0, &duration, how, &did)
           : MovieImportDataRef(importer, dataRef, dataRefType, *movie, nullptr, &used, 0, &duration, how,
                                &did);
  error = static_cast<OSErr>(result);
  if (error != noErr) return target.keepAfter(error);
  if (flags & newMovieWithoutUser) (**movie)->importing.suppressInteraction = true;
  // An importer that is not finished must stay open, so the movie takes it over. Otherwise the
  // structure is complete, and whoever waits for it is told now.
  if (did & goesOnLoading) {
    error = addIdlingImporter(*movie, &importer);
  } else {
    callMovieStructureAvailableCallbackIfNecessary(*movie);
  }
  dropError("without a state nothing is controlled", updateFlashSecurityControlState(*movie));
  // Tracks made by the import are no edits, so a freshly opened movie does not count as changed.
  ClearMovieChanged_priv(*movie);
  // What an importer's own calls record is forgotten when it returns.
  if (error == noErr && lacksTracks(*movie)) RSetMoviesError_priv(badMovieAtom);
  // A movie without tracks is still a success here: badMovieAtom is recorded as the movies error
  // but not returned. A failure to hand over the importer does undo the movie.
  return target.keepAfter(error);
}

// The type of value sets how many bytes are asked for: one for the simple settings, a pointer's
// size for 'isdr'.
template <typename Value>
bool getSetting(KMWorkContext context, OSType setting, Value* value) {
  return KMWorkContextGetValue(context, 'mins', setting, sizeof *value, value, nullptr) == noErr;
}

}  // namespace

OSErr newMovieFromDataRefFromComponent(Movie* movie, Component importer, Handle dataRef, OSType dataRefType,
                                       std::uint32_t flags, const MovieCreationOptions* options) {
  return runImporter(movie, importer, dataRef, dataRefType, nullptr, flags, options);
}

OSErr newMovieFromFileFromComponent(Movie* movie, Component importer, const FSRef* file, std::uint32_t flags,
                                    const MovieCreationOptions* options) {
  // The alias is needed even for an importer that wants an FSSpec, since runImporter also makes it
  // the movie's default data reference.
  OwnedHandle alias;
  OSErr error = FSNewAliasMinimal(file, alias.out());
  FSSpec spec;
  // Data references are preferred. The FSSpec is filled in, and passed on, only for an importer
  // that cannot take them.
  const bool onlyKnowsFiles = !(importerFlags(importer) & importsDataRefs);
  if (error == noErr && onlyKnowsFiles) error = FSGetCatalogInfo(file, 0, nullptr, nullptr, &spec, nullptr);
  if (error != noErr) return error;
  return runImporter(movie, importer, alias, 'alis', onlyKnowsFiles ? &spec : nullptr, flags, options);
}

OSErr NewMovieFromDataRefWithFileTypeAtom(Movie* movie, std::uint32_t flags, Handle dataRef,
                                          OSType dataRefType, Handle fileType,
                                          const MovieCreationOptions* options) {
  if (!(flags & newMovieInPlaceOfThis)) *movie = nullptr;
  constexpr std::uint32_t takesBrands = importsDataRefs | declaresBrands | importsInPlace | importsFirst;
  const std::vector<ImporterResource> importers = importerResources('ftyp', takesBrands, takesBrands);
  // The words are read in place while importers run and allocate memory, so the handle must not
  // move until the loop is over.
  const HandleLock lock(fileType);
  const auto words = rowsIn<const Big<OSType>>(fileType);
  // The third word is the major brand, the fourth its version; the others are compatible ones.
  for (std::size_t i = 2; i < words.size(); ++i) {
    // The version is no brand, and a repeated major brand was tried already. In an atom with
    // 'mp42', 0, 'isom', 'mp42' after its first two words, 'mp42' is tried once and then 'isom'.
    if (i == 3 || (i > 3 && words[i] == words[2])) continue;
    for (const ImporterResource& one : importers) {
      const auto brands = rowsIn<const Big<OSType>>(one.resource);
      if (std::find(brands.begin(), brands.end(), words[i]) == brands.end()) continue;
      const OSErr error =
          newMovieFromDataRefFromComponent(movie, one.importer, dataRef, dataRefType, flags, options);
      if (error == noErr || endsSearch(error)) return error;
      // One importer is tried for each brand. After a failure that does not end the search, the
      // next brand has its turn.
      break;
    }
  }
  return noHandlerFound;
}

OSErr importText(Movie* movie, OSType subtype, std::int64_t start, std::int64_t end, Handle dataRef,
                 OSType dataRefType, std::uint32_t flags, const MovieCreationOptions* options) {
  const KMSecurityPolicy policy = options ? options->securityPolicy : nullptr;
  // The movie itself is made with the security policy alone; the work context in the options goes
  // to the importer further down.
  MovieCreationOptions onlyPolicy;
  onlyPolicy.securityPolicy = policy;
  // Stays the answer when no importer of this subtype is registered.
  OSErr error = handlerNotOpened;
  const ComponentDescription wanted = importerDescription(subtype, importsDataRefs, importsDataRefs);
  for (Component next = nullptr; (next = FindNextComponent(next, &wanted));) {
    OwnedInstance importer;
    error = OpenAComponent(next, importer.out());
    if (error != noErr) continue;
    // Each round has its own Target, so a failed importer leaves neither a movie nor tracks to the
    // next one.
    Target target(movie, flags);
    const MoviesErrorScope steps;
    if (!target.make(flags, &onlyPolicy)) return steps.error();
    ComponentResult result = MovieImportSetOffsetAndLimit64(importer, &start, &end);
    if (notImplemented(result)) {
      // An end of 0x100000000 shifted by 32 gives 1 and is refused; 0xFFFFFFFF gives 0 and passes.
      // The next importer may know the 64-bit call.
      if (end >> 32 != 0) {
        error = target.keepAfter(beyond32Bits);
        continue;
      }
      MovieImportSetOffsetAndLimit(importer, start, end);
    }
    std::int32_t refusal = noErr;
    std::uint8_t isValid = 1;
    // Asked before the importer looks at the data. A refusal concerns the data and not this
    // importer, so the others are not tried.
    if (!KMSecurityPolicyCanUseDataRef(policy, dataRef, dataRefType, &refusal)) {
      return target.keepAfter(static_cast<OSErr>(refusal));
    }
    error = static_cast<OSErr>(MovieImportValidateDataRef(importer, dataRef, dataRefType, &isValid));
    // Apart from the thread error, isValid alone decides. It starts as 1, so an importer that
    // cannot validate and leaves it alone is still tried.
    if (error != componentNotThreadSafeErr) error = isValid ? noErr : noMovieFound;
    if (error == noErr) {
      setMovieImportPropertiesFromMovieContext(options, importer);
      Track used = nullptr;
      TimeValue duration = 0;
      std::uint32_t did = 0;
      // No flags are passed, so the importer is not asked to go on while idled.
      error = static_cast<OSErr>(
          MovieImportDataRef(importer, dataRef, dataRefType, *movie, nullptr, &used, 0, &duration, 0, &did));
    }
    error = target.keepAfter(error);
    if (error == noErr) ClearMovieChanged_priv(*movie);
    // Other failures lead to the next importer, and the last one's error is returned if none
    // succeeds.
    if (error == noErr || endsSearch(error)) return error;
  }
  return error;
}

OSErr importFragments(Movie* movie, Handle dataRef, OSType dataRefType, std::uint32_t flags,
                      const MovieCreationOptions* options) {
  // A movie without the extends atom has no fragments to import. The mark is set before the import
  // and stays after a failure, so a second call does nothing and returns noErr.
  if ((**movie)->importing.hasFragmentImporter || !(**movie)->info.movieExtendsAtom) return noErr;
  (**movie)->importing.hasFragmentImporter = true;
  // The type is 'idlr' and not 'eat ', so findImporters does not come across this component.
  const ComponentDescription wanted{'idlr', 'moof', 0, 0, 0};
  const Component importer = FindNextComponent(nullptr, &wanted);
  OSErr error = noHandlerFound;
  if (importer) {
    // The added flag makes the fragments go into the movie that exists. On failure runImporter
    // therefore leaves that movie alive.
    error = newMovieFromDataRefFromComponent(movie, importer, dataRef, dataRefType,
                                             flags | newMovieInPlaceOfThis, options);
  }
  // The caller's own flags tell whose movie it is: a client's is left to the client, one made
  // during this opening goes.
  if (error != noErr && !(flags & newMovieInPlaceOfThis)) DisposeMovie_priv(std::exchange(*movie, nullptr));
  return error;
}

void setMovieImportPropertiesFromMovieContext(const MovieCreationOptions* options,
                                              ComponentInstance importer) {
  if (!options || !options->workContext) return;
  // Setting and property share a name except in the second pair, where 'accy' in the context
  // becomes 'pvc ' at the importer.
  static constexpr struct {
    OSType setting, property;
  } known[] = {{'amop', 'amop'}, {'accy', 'pvc '}, {'tomn', 'tomn'}};
  for (const auto& one : known) {
    std::uint8_t value = 0;
    OSType type = 0;
    std::uint32_t size = 0, flags = 0;
    if (!getSetting(options->workContext, one.setting, &value)) continue;
    // An importer that does not know a property, or does not let it be written, is passed over and
    // keeps its own value.
    if (KMGetComponentPropertyInfo(importer, 'eat ', one.property, &type, &size, &flags) != noErr) continue;
    if (flags & propertyIsWritable) {
      KMSetComponentProperty(importer, 'eat ', one.property, sizeof value, &value);
    }
  }
  const ImportSampleDuration* sample = nullptr;
  // The context holds a pointer to the structure, which is only read here. A duration of 100 with
  // time scale 3000 makes each sample a thirtieth of a second; zero in either would give no usable
  // length.
  if (getSetting(options->workContext, 'isdr', &sample) && sample && sample->version == 0 &&
      sample->duration != 0 && sample->timeScale > 0) {
    MovieImportSetSampleDuration(importer, sample->duration, sample->timeScale);
  }
}

OSErr addIdlingImporter(Movie movie, OwnedInstance* importer) {
  KMIdleManager idleManager = KMIdleManagerOpen_priv();
  // Without an idle manager of the movie's own there is no parent to attach to. The importer is
  // then listed with a null one.
  if (idleManager && !(*movie)->idleManager) {
    KMIdleManagerClose_priv(idleManager);
    idleManager = nullptr;
  }
  if (idleManager) {
    KMIdleManagerSetParent_priv(idleManager, (*movie)->idleManager);
    KMIdleManagerSetNextIdleTimeNow_priv(idleManager);
  }
  Handle& list = (*movie)->importing.loadingImporters;
  const LoadingImporter entry{*importer, idleManager};
  // The first importer creates the list, and later ones are appended to it.
  const OSErr error =
      list ? QRMemPtrAndHand(&entry, list, sizeof entry) : QRMemPtrToHand(&entry, &list, sizeof entry);
  if (error != noErr) {
    KMIdleManagerClose_priv(idleManager);
    return error;
  }
  // Told only after the entry is stored, so that the importer never holds an idle manager that the
  // failure path has closed.
  if (idleManager) MovieImportSetIdleManager(*importer, idleManager);
  // From here the list owns the instance. Until then the caller's OwnedInstance does, and closes
  // it if storing the entry fails.
  importer->release();
  expectMedia(movie);
  return noErr;
}
