// Finding a media's file while its movie is opened, in the end with the user's help.
#include <algorithm>
#include <iterator>
#include <limits>
#include <span>

#include "foundation/aliases.h"
#include "foundation/app_globals.h"
#include "foundation/data_handlers.h"
#include "foundation/library_dialog.h"
#include "foundation/movies_error.h"
#include "host/lost_files.h"
#include "host/memory.h"
#include "host/text.h"
#include "kinemo/errors.h"
#include "kinemo/importers.h"
#include "kinemo/threads.h"
#include "movie/handles.h"
#include "movie/media_samples.h"
#include "movie/records.h"
#include "moviefile/file_types.h"
#include "ui/dialogs.h"

namespace {

// Flags that the movie is opened with.
constexpr std::uint32_t doNotSearch = 0x2, doNotAsk = 0x4, doNotMount = 0x2000;

constexpr std::int16_t fileNotFoundDialog = -19103;
enum : std::int16_t { giveUpButton = 1, locateButton = 2 };

// Keeps the place of the one who is looking while a search inside his search has it.
class LostFile {
 public:
  explicit LostFile(AliasSearchContext* context) : previous_(processRecord().lostFile) {
    processRecord().lostFile = context;
  }
  ~LostFile() { processRecord().lostFile = previous_; }
  LostFile(const LostFile&) = delete;
  LostFile& operator=(const LostFile&) = delete;

 private:
  AliasSearchContext* previous_;
};

bool isKeyDown(const std::uint8_t* keys, int key) { return keys[key / 8] >> key % 8 & 1; }

std::uint64_t sizeOf(const FSSpec& file) {
  FSRef item;
  FSCatalogInfo info{};
  if (FSpMakeFSRef(&file, &item) != noErr) return 0;
  FSGetCatalogInfo(&item, 0, &info, nullptr, nullptr, nullptr);
  return static_cast<std::uint64_t>(info.dataSize);
}

// Where the last sample ends that the media has there.
std::uint64_t endOfSamples(Media media, std::int16_t dataRefIndex) {
  constexpr int mostTurns = 10'000;
  MoviesErrorScope steps;
  const OwnedHandle description(QRMemNewHandle(0));
  SampleRefRecord runs[256];
  std::uint64_t end = 0;
  TimeValue64 time = 0, next = 0;
  for (int turn = 0; description && turn < mostTurns; ++turn, time = next) {
    TimeValue start = 0;
    std::int32_t index = 0, count = 0;
    const OSErr error =
        GetMediaSampleReferences64_priv(media, static_cast<TimeValue>(time), &start,
                                        reinterpret_cast<SampleDescriptionHandle>(Handle{description}),
                                        &index, std::size(runs), &count, runs);
    if (error != noErr || QRMemGetHandleSize(description) < Size{sizeof(SampleDescription)}) break;
    const bool isThere =
        (*reinterpret_cast<SampleDescriptionHandle>(Handle{description}))->dataRefIndex == dataRefIndex;
    next = start;
    for (const SampleRefRecord& run : std::span(runs, static_cast<std::size_t>(count))) {
      next += TimeValue64{run.durationPerSample} * run.numberOfSamples;
      if (isThere) end = std::max(end, static_cast<std::uint64_t>(run.dataOffset) + run.dataSize);
    }
    if (next <= time || next > std::numeric_limits<TimeValue>::max()) break;
  }
  steps.forget();
  return end;
}

OSType extensionIn(ConstStr255Param name) {
  OSType extension = 0;
  KMGetFileNameExtension(name, 0, &extension);
  return extension;
}

// Lets the user show the file, and puts an alias of it in the place of the old one.
OSErr locate(Handle alias, const AliasSearchContext& lost, bool showAll, bool* changed) {
  AliasSearchContext context = lost;
  FSSpec file;
  {
    const LostFile looking(&context);
    if (!ChooseLostFile(showAll ? nullptr : lostFileFilter, suitsAsLostFile, &file)) return unresolvedDataRef;
  }
  OwnedHandle found;
  OSErr error = NewAliasMinimal(&file, found.out());
  if (error == noErr) error = CopyHandleData_priv(found, alias);
  if (error == noErr) *changed = true;
  return error;
}

// `error` is what the search ended with.
OSErr askUser(Handle alias, Media media, std::int16_t dataRefIndex, Movie movie, OSErr error, bool* changed) {
  const LibraryResourcesInUse resources;
  if (!resources.areOpen()) return resources.error();
  AliasSearchContext lost;
  lost.media = media;
  lost.dataRefIndex = dataRefIndex;
  GetAliasInfo(alias, 0, lost.name);
  nameInDialogs(alias);
  const DialogPtr dialog =
      KMGetNewDialog_priv(fileNotFoundDialog, nullptr, inFrontOfAll,
                          dialogHasDefaultItem | dialogHasCancelItem | dialogTracksCursor);
  if (!dialog) return error;
  DrawDialog(dialog);
  std::int16_t item = 0;
  do {
    ModalDialog(nullptr, &item);
  } while (item != 0 && item != giveUpButton && item != locateButton);  // 0: nobody is there any more
  std::uint8_t keys[16];
  GetKeys(keys);
  DisposeDialog(dialog);
  if (item == locateButton) return locate(alias, lost, isKeyDown(keys, keyOption), changed);
  if (isMovie(movie)) (*movie)->references.resolveCancelled = true;
  return userCanceledErr;
}

OSErr searchAndAsk(Handle alias, Handle from, std::uint32_t movieFlags, bool* changed, Media media,
                   std::int16_t dataRefIndex) {
  const bool isRestricted = KMGetThreadGuardMode() != 0;
  const auto search = [&](std::uint32_t rules) {
    constexpr std::uint32_t quickly = searchNearby | searchWithoutUser;
    FSRef file, target;
    const bool found = from && DorvikFSResolveAliasWithFlags_priv(from, nullptr, quickly, &file, nullptr,
                                                                  media, dataRefIndex, 0) == noErr;
    return DorvikFSResolveAliasWithFlags_priv(alias, found ? &file : nullptr, rules, &target, changed, media,
                                              dataRefIndex, 0);
  };

  const std::uint32_t quiet = movieFlags & doNotAsk && !isRestricted ? searchWithoutUser : 0;
  const std::uint32_t mount = movieFlags & doNotMount ? 0 : searchMountsVolumes;
  OSErr error = search(searchNearby | searchRelativeFirst | mount | quiet);
  if (error == noErr || movieFlags & doNotSearch || IsAliasBound(alias)) return error;

  std::uint32_t features = 0;
  const bool knowsNumbers = Gestalt('alis', &features) == noErr && features & 0x4;
  error = search(searchAllVolumes | searchMore | quiet | (knowsNumbers ? searchFileNumberFirst : 0u));
  if (error == noErr || isRestricted || movieFlags & doNotAsk) return error;

  const Movie movie = media ? (*(*media)->track)->movie : nullptr;
  if (movie && (*movie)->references.resolveCancelled) return userCanceledErr;
  return askUser(alias, media, dataRefIndex, movie, error, changed);
}

}  // namespace

OSErr DKResolveAlias_priv(Handle alias, Handle from, std::uint32_t movieFlags, bool* changed, Media media,
                          std::int16_t dataRefIndex) {
  if (media && !(isMedia(media) && isTrack((*media)->track))) return invalidMedia;
  const MainDeviceInUse device;
  bool isChanged = false;
  const OSErr error = searchAndAsk(alias, from, movieFlags, &isChanged, media, dataRefIndex);
  if (changed) *changed = isChanged;
  return error;
}

bool isLargeEnough(AliasSearchContext* lost, const FSSpec& file) {
  if (!lost->sizeIsKnown) lost->size = endOfSamples(lost->media, lost->dataRefIndex);
  lost->sizeIsKnown = true;
  return lost->size == 0 || sizeOf(file) >= lost->size;
}

// Copies have other dates than the file that was lost.
int suitsAsLostFile(const CatalogRecord* candidate) {
  AliasSearchContext* lost = processRecord().lostFile;
  if (!lost || !lost->media) return 0;
  // Besides the samples there is little in a film.
  const bool hasSize = isLargeEnough(lost, *candidate->spec) && lost->size != 0 &&
                       sizeOf(*candidate->spec) - lost->size <= lost->size / 8 + 4096;
  return (hasSize ? 2 : 0) + (EqualString(candidate->name, lost->name, false, true) ? 1 : 0);
}

// Texts and pictures are no films. What nobody knows may be the media's data all the same.
bool lostFileFilter(const CatalogRecord* candidate) {
  AliasSearchContext* lost = processRecord().lostFile;
  if (!lost || !lost->media) return false;
  if (!doesMediaLikeFile_priv(lost->media, lost->dataRefIndex, candidate->spec)) return true;
  if (suitsAsLostFile(candidate) > 0) return false;
  if (!isLargeEnough(lost, *candidate->spec)) return true;
  if (extensionIn(candidate->name) == extensionIn(lost->name)) return false;
  constexpr OSType film = 'MooV';
  const OSType type = typeOfFile(candidate->spec, 1, &film);
  return type != 0 && type != film;
}
