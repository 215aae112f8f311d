// Finding a media's file while its movie is opened, in the end with the user's help.
#include "host/lost_files.h"
#include <map>
#include <string>

#include "foundation/aliases.h"
#include "foundation/app_globals.h"
#include "foundation/data_handlers.h"
#include "foundation/library_dialog.h"
#include "foundation/movies_error.h"
#include "host/events.h"
#include "host/memory.h"
#include "host/mutex.h"
#include "host/text.h"
#include "kinemo/errors.h"
#include "kinemo/importers.h"
#include "kinemo/threads.h"
#include "movie/handles.h"
#include "movie/records.h"
#include "moviefile/file_types.h"
#include "moviefile/held_files.h"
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

OSType extensionIn(ConstStr255Param name) {
  OSType extension = 0;
  KMGetFileNameExtension(name, 0, &extension);
  return extension;
}

std::string folderIn(const std::string& path) { return path.substr(0, path.rfind('/')); }

std::string pathOf(const FSSpec& file) {
  FSRef item;
  char path[4096] = "";
  const bool isThere =
      FSpMakeFSRef(&file, &item) == noErr && FSRefMakePath(&item, path, sizeof path) == noErr;
  return isThere ? path : "";
}

// Where the user has shown that files of another folder lie now, so that he is asked once for all of them.
class ShownFolders {
 public:
  void add(const std::string& before, const std::string& now) {
    const Lock lock(mutex_);
    folders_[before] = now;
  }
  std::string find(const std::string& before) const {
    const Lock lock(mutex_);
    const auto place = folders_.find(before);
    return place != folders_.end() ? place->second : "";
  }

 private:
  mutable Mutex mutex_;
  std::map<std::string, std::string> folders_ GUARDED_BY(mutex_);
};
ShownFolders& shownFolders() {
  static auto& folders = *new ShownFolders;
  return folders;
}

OSErr replaceByAliasOf(const FSSpec& file, Handle alias, bool* changed) {
  OwnedHandle found;
  OSErr error = NewAliasMinimal(&file, found.out());
  if (error == noErr) error = CopyHandleData_priv(found, alias);
  if (error == noErr) *changed = true;
  return error;
}

OSErr findInShownFolder(Handle alias, Media media, std::int16_t dataRefIndex, bool* changed) {
  std::string before;
  if (!media || FSCopyAliasInfo(alias, nullptr, nullptr, &before, nullptr) != noErr) return fnfErr;
  const std::string folder = shownFolders().find(folderIn(before));
  if (folder.empty()) return fnfErr;
  FSSpec file;
  const std::string path = folder + before.substr(folderIn(before).size());
  if (const OSErr error = NativePathNameToFSSpec(path.c_str(), &file); error != noErr) return error;
  AliasSearchContext lost;
  lost.media = media;
  lost.dataRefIndex = dataRefIndex;
  const bool canBeIt = doesMediaLikeFile_priv(media, dataRefIndex, &file) && isLargeEnough(&lost, file) &&
                       compareWithLost(&lost, file) != Likeness::other;
  return canBeIt ? replaceByAliasOf(file, alias, changed) : OSErr{fnfErr};
}

// Whether other samples lie where the media has its own. Where all have one size, as in plain sound, another clip will do.
bool wouldBeNoise(AliasSearchContext* lost, const FSSpec& file) {
  const FormerData former = dataOf(lost, file);
  return !former.ends.empty() && compareBytes(*lost, file) == Likeness::other &&
         compareWithFormer(former, file) != Likeness::same;
}

// Lets the user show the file, and puts an alias of it in the place of the old one.
OSErr locate(Handle alias, const AliasSearchContext& lost, bool showAll, bool* changed) {
  AliasSearchContext context = lost;
  FSSpec file;
  {
    const LostFile looking(&context);
    if (!ChooseLostFile(showAll ? nullptr : lostFileFilter, suitsAsLostFile, &file)) return unresolvedDataRef;
  }
  // With a title its data can lie elsewhere in there.
  if (lost.media && !followClip(lost.media, lost.dataRefIndex, file) && wouldBeNoise(&context, file))
    return unresolvedDataRef;
  std::string before;
  const std::string now = pathOf(file);
  if (FSCopyAliasInfo(alias, nullptr, nullptr, &before, nullptr) == noErr &&
      before.substr(folderIn(before).size()) == now.substr(folderIn(now).size()))
    shownFolders().add(folderIn(before), folderIn(now));
  return replaceByAliasOf(file, alias, changed);
}

// `error` is what the search ended with.
OSErr askUser(Handle alias, Media media, std::int16_t dataRefIndex, Movie movie, OSErr error, bool* changed) {
  if (!canUserAnswer()) return error;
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
                                                                  nullptr, 0, 0) == noErr;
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
  if (error == noErr || isRestricted) return error;
  if (findInShownFolder(alias, media, dataRefIndex, changed) == noErr) return noErr;
  if (movieFlags & doNotAsk) return error;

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

FormerData dataOf(AliasSearchContext* lost, const FSSpec& file) {
  if (lost->users.empty()) lost->users = usersOfName(lost->media, lost->dataRefIndex);
  return formerData(lost->users, file);
}

Likeness compareBytes(const AliasSearchContext& lost, const FSSpec& file) {
  OwnedHandle alias;
  return NewAliasMinimal(&file, alias.out()) == noErr
             ? likenessOfFile((*lost.media)->handler, lost.dataRefIndex, alias)
             : Likeness::unknown;
}
Likeness compareWithLost(AliasSearchContext* lost, const FSSpec& file) {
  return compareBytes(*lost, file) == Likeness::other ? Likeness::other
                                                      : compareWithFormer(dataOf(lost, file), file);
}

bool isLargeEnough(AliasSearchContext* lost, const FSSpec& file) {
  const std::uint64_t end = dataOf(lost, file).end;
  return end == 0 || sizeOfFile(file) >= end;
}

// Copies have other dates than the file that was lost.
int suitsAsLostFile(const CatalogRecord* candidate) {
  AliasSearchContext* lost = processRecord().lostFile;
  if (!lost || !lost->media) return 0;
  // Besides the samples there is little in a film.
  const std::uint64_t end = dataOf(lost, *candidate->spec).end;
  const bool hasSize = isLargeEnough(lost, *candidate->spec) && end != 0 &&
                       sizeOfFile(*candidate->spec) - end <= end / 8 + 4096;
  const int suits = (hasSize ? 2 : 0) + (EqualString(candidate->name, lost->name, false, true) ? 1 : 0);
  if (suits == 0) return 0;  // so that not all films of the folder are opened
  const Likeness likeness = compareWithLost(lost, *candidate->spec);
  return likeness == Likeness::other ? 0 : likeness == Likeness::same ? suits + 4 : suits;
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
