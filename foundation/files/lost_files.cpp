// Finding a media's file while its movie is opened, in the end with the user's help.
#include <cstdlib>
#include <cstring>

#include "foundation/aliases.h"
#include "foundation/app_globals.h"
#include "foundation/data_handlers.h"
#include "foundation/library_dialog.h"
#include "host/memory.h"
#include "host/text.h"
#include "kinemo/errors.h"
#include "kinemo/file_previews.h"
#include "kinemo/threads.h"
#include "movie/handles.h"
#include "movie/records.h"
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

// 0 for an alias that is too short to have one.
std::uint32_t recordedCreationDate(Handle alias) {
  Big<std::uint32_t> date;
  if (QRMemGetHandleSize(alias) < aliasCreationDateOffset + static_cast<Size>(sizeof date)) return 0;
  std::memcpy(&date, *alias + aliasCreationDateOffset, sizeof date);
  return date;
}

// Lets the user show the file, and puts an alias of it in the place of the old one.
OSErr locate(Handle alias, const AliasSearchContext& lost, bool showAll, bool* changed) {
  AliasSearchContext context = lost;
  context.creationDate = recordedCreationDate(alias);
  StandardFileReply reply{};
  {
    const LostFile looking(&context);
    StandardGetFilePreview(showAll ? nullptr : lostFileFilter, -1, nullptr, &reply);
  }
  if (!reply.good) return unresolvedDataRef;
  OwnedHandle found;
  OSErr error = NewAliasMinimal(&reply.file, found.out());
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

bool lostFileFilter(const CatalogRecord* candidate) {
  const AliasSearchContext* lost = processRecord().lostFile;
  if (!lost || !lost->media) return false;
  if (lost->creationDate != 0) {
    // Clocks that were set to another time zone make dates that differ by whole half hours.
    constexpr std::int64_t day = 86400, halfHour = 1800;
    const std::int64_t apart = std::abs(std::int64_t{candidate->creationDate} - lost->creationDate);
    const bool sameDate = apart <= day && apart % halfHour == 0;
    if (!sameDate && !EqualString(candidate->name, lost->name, false, true)) return true;
  }
  return !doesMediaLikeFile_priv(lost->media, lost->dataRefIndex, candidate->spec);
}
