/*
 * Makes, resolves, searches, updates and compares aliases for callers that name files by FSRef or
 * by FSSpec. The public calls run inside withoutExceptions and turn their arguments into paths;
 * templates and overloads then let one piece of code serve both kinds. Making and updating go
 * through describeTarget and aliasBytes, while the other calls start with readAlias and use its
 * contents only on success. Resolving checks just the two recorded places, and only matching
 * searches further. An alias in a handle may be followed by other data, which replacing the alias
 * keeps.
 */
#include "host/aliases.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>

#include "host/files/aliases/alias_format.h"
#include "host/files/aliases/alias_places.h"
#include "host/files/catalog_record.h"
#include "host/files/host_root.h"
#include "host/files/items.h"
#include "host/files/names.h"
#include "host/files/specs.h"
#include "host/files/volumes.h"
#include "host/lost_files.h"
#include "host/memory.h"

namespace {

// Both kinds of arguments as paths. No `from` is an empty path.
OSErr pathFrom(const FSRef* item, std::string* path) {
  // A reference whose path cannot be told is an error, but a missing one is not: the path is then
  // left as it was, which is empty for all callers here.
  if (item) *path = itemPath(*item);
  return item && path->empty() ? paramErr : noErr;
}
OSErr pathFrom(const FSSpec* spec, std::string* path) { return spec ? pathOfSpec(*spec, path) : noErr; }

template <typename Item>
OSErr pathsFrom(const Item* from, const Item* target, std::string* fromPath, std::string* targetPath) {
  // Only the target is required. A missing `from` gives an empty path, and the alias then gets no
  // relative path.
  if (!target) return paramErr;
  const OSErr error = pathFrom(from, fromPath);
  return error ? error : pathFrom(target, targetPath);
}

// These overloads let the templates hand a path back in the kind of item that the caller uses.
void put(const std::string& path, FSRef* item) { *item = itemAt(path); }
void put(const std::string& path, FSSpec* spec) { describePath(path, spec); }

// Of a file's length and the middle of its data. 0 for what is no file or cannot be read.
void markData(const std::string& path, AliasContents* alias) {
  // On each early return the alias stays untouched, so its mark keeps the 0 that stands for not
  // known.
  struct stat status;
  if (stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return;
  // If a pipe has taken the file's place since the stat, opening it would wait for a writer
  // without O_NONBLOCK.
  const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  if (file < 0) return;
  constexpr std::int64_t partSize = 4096;
  const std::int64_t length = status.st_size;
  unsigned char part[partSize];
  // A file of 10,000 bytes is read from 5,000 - 2,048 = 2,952 on. For 3,000 bytes the result would
  // be negative, so reading starts at 0 and takes the whole file.
  const ssize_t count = pread(file, part, sizeof part,
                              static_cast<off_t>(std::max<std::int64_t>(0, length / 2 - partSize / 2)));
  close(file);
  // An empty file gets no mark, so it can never be recognized by its data.
  if (count <= 0) return;
  std::uint32_t mark = 2'166'136'261;
  const auto add = [&](std::uint8_t byte) { mark = (mark ^ byte) * 16'777'619; };
  // The length goes in byte by byte from the highest, which gives the same mark on machines of
  // either byte order. The mark is stored in aliases, so a change to this calculation would make
  // old ones match nothing.
  for (int shift = 56; shift >= 0; shift -= 8) add(static_cast<std::uint8_t>(length >> shift));
  std::for_each(part, part + count, add);
  alias->changedSeconds = status.st_mtime;
  alias->dataMark = mark;
}

// The result is never bound, as isBound keeps its default. Updating a bound alias therefore makes
// it an ordinary one.
AliasContents describeTarget(const std::string& from, const std::string& target) {
  const Volume volume = volumeOfPath(target);
  AliasContents alias;
  const ItemTraits traits = traitsOf(target);
  alias.creationDate = traits.creationDate;
  alias.identity = traits.identity;
  alias.isFolder = traits.isFolder;
  // The root of a volume has no useful last part in its path, so the volume's own name stands in.
  alias.name = target == volume.root ? volume.name : lastPart(target);
  alias.volume = volume.name;
  alias.path = keptPath(target, volume);
  // Reading the file's data is spared for minimal aliases, which have no `from`.
  if (!from.empty()) markData(target, &alias);
  // From /A/B/film.mov to /A/C/clip.mov this is ../C/clip.mov, which still holds when /A is moved
  // as a whole. Between two volumes there is no such path, and it stays empty.
  if (!from.empty() && volumeOfPath(from).root == volume.root)
    alias.relativePath = std::filesystem::path(target).lexically_relative(folderOfPath(from));
  return alias;
}

OSErr makeAlias(const std::string& from, const std::string& target, bool mustExist, Handle* alias) {
  const AliasContents contents = describeTarget(from, target);
  // An identity with the number 0 is taken as the sign that nothing is there.
  if (mustExist && contents.identity.number == 0) return fnfErr;
  const std::string bytes = aliasBytes(contents);
  return QRMemPtrToHand(bytes.data(), alias, static_cast<Size>(bytes.size()));
}

template <typename Item>
OSErr makeAliasOfExisting(const Item* from, const Item* target, Handle* alias) {
  // The handle is cleared before anything can fail, so after an error the caller does not hold an
  // old value.
  if (!alias) return paramErr;
  *alias = nullptr;
  std::string fromPath, targetPath;
  const OSErr error = pathsFrom(from, target, &fromPath, &targetPath);
  return error ? error : makeAlias(fromPath, targetPath, true, alias);
}

// Also answers a place where the item is missing but its folder is there.
OSErr resolve(const std::string& from, Handle alias, std::string* place, bool* changed) {
  AliasContents contents;
  if (const OSErr error = readAlias(alias, &contents)) return error;
  // The place relative to `from` wins over the recorded one, so a folder copied together with its
  // files leads to the copies and not to the originals.
  const std::string relative = placeFromFile(contents, from), recorded = recordedPlace(contents);
  const bool isFromFile = isTarget(contents, relative), found = isFromFile || isTarget(contents, recorded);
  if (found) {
    *place = isFromFile ? relative : recorded;
  } else {
    *place = relative.empty() ? recorded : relative;
  }
  // A bound alias that is found always counts as changed, even at its old path, and a missing
  // target never does.
  if (changed) *changed = found && (contents.isBound || keptPath(*place) != contents.path);
  // With fnfErr the place is filled and names where the item should be. With dirNFErr there is no
  // usable place at all.
  return found ? noErr : place->empty() ? dirNFErr : fnfErr;
}

template <typename Item>
OSErr match(const Item* from, std::uint32_t rules, Handle alias, std::int16_t* count, Item* list,
            bool* needsUpdate, AliasFilter filter, void* context) {
  if (needsUpdate) *needsUpdate = false;
  if (!count || !list || *count < 1) return paramErr;
  // The count is the room in the list on the way in and the number of items on the way out. It is
  // set to 0 before the search, so an error leaves no stale count.
  const auto room = static_cast<std::size_t>(*count);
  *count = 0;
  AliasContents contents;
  std::string fromPath;
  std::vector<std::string> found;
  OSErr error = pathFrom(from, &fromPath);
  if (!error) error = readAlias(alias, &contents);
  if (!error) error = searchForAlias(contents, fromPath, {rules, room, filter, context}, &found);
  if (error) return error;
  // The search stops at `room` items, so the list cannot be overrun and the number fits the count
  // again.
  for (const std::string& path : found) put(path, list++);
  *count = static_cast<std::int16_t>(found.size());
  if (needsUpdate) {
    // There is a first item here, because a search that finds nothing has already returned fnfErr.
    // As the likeliest one, it decides whether the alias is out of date.
    const Volume volume = volumeOfPath(found.front());
    *needsUpdate = contents.isBound || keptPath(found.front(), volume) != contents.path ||
                   volume.name != contents.volume;
  }
  return noErr;
}

// What follows the alias in the handle stays.
OSErr replaceAlias(Handle alias, Size oldLength, const std::string& bytes, bool* changed) {
  // Equal bytes are not written again, and `changed` is left alone. That is why update sets it to
  // false at the start.
  if (std::string_view(*alias, static_cast<std::size_t>(oldLength)) == bytes) return noErr;
  OSErr error = noErr;
  // If an alias of 200 bytes in a handle of 230 gives way to one of 240, the handle grows to 270
  // and its last 30 bytes are kept.
  QRMemMunger(alias, 0, nullptr, oldLength, bytes.data(), static_cast<Size>(bytes.size()), &error);
  if (changed) *changed = error == noErr;
  return error;
}

template <typename Item>
OSErr update(const Item* from, const Item* target, Handle alias, bool* changed) {
  if (changed) *changed = false;
  std::string fromPath, targetPath;
  if (const OSErr error = pathsFrom(from, target, &fromPath, &targetPath)) return error;
  // Checked before the handle is touched, so a missing target leaves the old alias as it is.
  if (!itemExists(targetPath)) return fnfErr;
  AliasContents old;
  Size oldLength;
  OSErr error = readAlias(alias, &old, &oldLength);
  // With no sound alias there is no telling where it ends, so the whole handle is replaced. Other
  // errors, such as a missing handle, are passed on.
  if (error == paramErr) oldLength = QRMemGetHandleSize(alias, &error);  // what is no alias goes
  if (error) return error;
  return replaceAlias(alias, oldLength, aliasBytes(describeTarget(fromPath, targetPath)), changed);
}

// Only the identity and the bound flag change; names, paths, dates and mark are written back as
// read. Without a file the alias is bound to an empty identity.
OSErr bind(Handle alias, const FSRef* file) {
  AliasContents contents;
  Size length;
  if (const OSErr error = readAlias(alias, &contents, &length)) return error;
  contents.identity = file ? identityBehind(itemPath(*file)) : FileIdentity{};
  if (file && contents.identity.number == 0) return fnfErr;
  contents.isBound = true;
  return replaceAlias(alias, length, aliasBytes(contents), nullptr);
}

OSErr followLink(const std::string& path, bool all, std::string* target) {
  if (all) return realPath(path, target);
  std::error_code error;
  // Reads a single step of a chain. The text of a link counts from the folder of the link, and if
  // it is absolute, the `/` operator drops that folder.
  const std::filesystem::path next = std::filesystem::read_symlink(path, error);
  if (error) return errorFromErrno(error.value());
  const OSErr failed = canonicalPath(std::filesystem::path(folderOfPath(path)) / next, target);
  // A link can point to nothing, so success needs the target to exist as well.
  return !failed && itemExists(*target) ? noErr : fnfErr;
}

// File systems that know no dates in UTC show others when the clock's zone changes.
bool isSameDate(std::uint32_t a, std::uint32_t b) {
  // Widened before subtracting, since unsigned values would wrap when b is the later date. A
  // difference of 3,600 seconds passes as a shift of zones; 1,000 fails as no multiple of half an
  // hour, and 90,000 as more than a day.
  const std::int64_t difference = std::abs(std::int64_t{a} - b);
  return difference <= 86'400 && difference % 1'800 == 0;
}

bool hasData(const AliasContents& alias, const std::string& path, std::int64_t tolerance) {
  // Without this check, an alias with no mark would seem to match every file that cannot be read,
  // as both marks would be 0.
  if (alias.dataMark == 0) return false;
  AliasContents file;
  markData(path, &file);
  return file.dataMark == alias.dataMark && std::abs(file.changedSeconds - alias.changedSeconds) <= tolerance;
}

// On the same disk the identity alone decides, and the name may have changed. On another disk
// identities mean nothing, so the name must agree, and with it either the data or both the
// creation date and the name of the folder around the file.
bool isOf(Handle alias, const FSRef* file, bool onOtherDisk) {
  AliasContents contents;
  if (!file || readAlias(alias, &contents) != noErr) return false;
  const std::string path = itemPath(*file);
  if (path.empty()) return false;
  if (!onOtherDisk) return contents.identity.number != 0 && leadsTo(path, contents.identity);
  if (contents.name != lastPart(path)) return false;
  constexpr std::int64_t everyOtherSecond = 2;  // is all that some disks and archives keep
  if (hasData(contents, path, everyOtherSecond)) return true;
  return contents.creationDate != 0 &&
         lastPart(folderOfPath(contents.path)) == lastPart(folderOfPath(path)) &&
         isSameDate(traitsOf(path).creationDate, contents.creationDate);
}

// Falls back to the path as it was written when its folder is gone, so that callers can still show
// where the target used to be.
std::string recordedPath(const AliasContents& alias) {
  const std::string place = recordedPlace(alias);
  return place.empty() ? hostPath(alias.path) : place;
}

template <typename Item>
OSErr resolveFile(Item* item, bool followChains, bool* isFolderOut, bool* wasAlias) {
  std::string path;
  const OSErr error = item ? pathFrom(item, &path) : paramErr;
  if (error) return error;
  struct stat status;
  // lstat looks at the link itself, so a link whose target is missing is still recognized as one.
  if (lstat(path.c_str(), &status) != 0) return fnfErr;
  const bool isLink = S_ISLNK(status.st_mode);
  // Set before the link is followed, so the caller learns that it was a link even when following
  // it fails.
  if (wasAlias) *wasAlias = isLink;
  if (isLink) {
    std::string target;
    if (const OSErr failed = followLink(path, followChains, &target)) return failed;
    path = target;
  }
  if (isFolderOut) *isFolderOut = isFolder(path);
  // An item that is no link stays exactly as the caller gave it, and so does a link that leads
  // nowhere.
  if (isLink) put(path, item);
  return noErr;
}

}  // namespace

OSErr FSNewAlias(const FSRef* from, const FSRef* target, Handle* alias) {
  return withoutExceptions([&] { return makeAliasOfExisting(from, target, alias); });
}
OSErr FSNewAliasMinimal(const FSRef* target, Handle* alias) { return FSNewAlias(nullptr, target, alias); }
OSErr NewAlias(const FSSpec* from, const FSSpec* target, Handle* alias) {
  return withoutExceptions([&] { return makeAliasOfExisting(from, target, alias); });
}
OSErr NewAliasMinimal(const FSSpec* target, Handle* alias) { return NewAlias(nullptr, target, alias); }

// Unlike the calls above, this one accepts a name that does not exist yet in the folder.
OSErr FSNewAliasUnicode(const FSRef* from, const FSRef* folder, std::size_t length, const UniChar* name,
                        Handle* alias, bool* isFolderOut) {
  return withoutExceptions([&]() -> OSErr {
    if (!folder || !alias) return paramErr;
    *alias = nullptr;
    std::string fromPath, target;
    OSErr error = pathFrom(from, &fromPath);
    if (!error) error = pathInFolder(*folder, length, name, &target);
    if (!error) error = makeAlias(fromPath, target, false, alias);
    if (error) return error;
    if (isFolderOut) *isFolderOut = isFolder(target);
    // With fnfErr the alias has been made all the same, so the caller has a handle to use and to
    // dispose of.
    return itemExists(target) ? noErr : fnfErr;
  });
}

OSErr FSNewAliasMinimalUnicode(const FSRef* folder, std::size_t length, const UniChar* name, Handle* alias,
                               bool* isFolderOut) {
  return FSNewAliasUnicode(nullptr, folder, length, name, alias, isFolderOut);
}

OSErr ResolveAlias(const FSSpec* from, Handle alias, FSSpec* target, bool* changed) {
  return withoutExceptions([&]() -> OSErr {
    if (!target) return paramErr;
    std::string fromPath, place;
    OSErr error = pathFrom(from, &fromPath);
    if (!error) error = resolve(fromPath, alias, &place, changed);
    // An FSSpec can describe an item that is missing, so the target is filled with fnfErr too.
    if (!place.empty()) describePath(place, target);
    return error;
  });
}

OSErr FSResolveAlias(const FSRef* from, Handle alias, FSRef* target, bool* changed) {
  return withoutExceptions([&]() -> OSErr {
    if (!target) return paramErr;
    std::string fromPath, place;
    OSErr error = pathFrom(from, &fromPath);
    if (!error) error = resolve(fromPath, alias, &place, changed);
    // In contrast to ResolveAlias, the target is written only when the item was found.
    if (!error) *target = itemAt(place);
    return error;
  });
}

OSErr MatchAlias(const FSSpec* from, std::uint32_t rules, Handle alias, std::int16_t* count, FSSpec* list,
                 bool* needsUpdate, AliasFilter filter, void* context) {
  return withoutExceptions(
      [&] { return match(from, rules, alias, count, list, needsUpdate, filter, context); });
}
OSErr FSMatchAlias(const FSRef* from, std::uint32_t rules, Handle alias, std::int16_t* count, FSRef* list,
                   bool* needsUpdate, AliasFilter filter, void* context) {
  return withoutExceptions(
      [&] { return match(from, rules, alias, count, list, needsUpdate, filter, context); });
}

OSErr UpdateAlias(const FSSpec* from, const FSSpec* target, Handle alias, bool* changed) {
  return withoutExceptions([&] { return update(from, target, alias, changed); });
}
OSErr FSUpdateAlias(const FSRef* from, const FSRef* target, Handle alias, bool* changed) {
  return withoutExceptions([&] { return update(from, target, alias, changed); });
}

OSErr BindAlias(Handle alias, const FSRef* file) {
  return withoutExceptions([&] { return bind(alias, file); });
}
bool IsAliasBound(Handle alias) {
  AliasContents contents;
  // A handle without a sound alias answers false, the same as an alias that is not bound.
  return withoutExceptions([&] { return readAlias(alias, &contents); }) == noErr && contents.isBound;
}

bool IsFileOfAlias(Handle alias, const FSRef* file) {
  return withoutExceptions([&] { return isOf(alias, file, false); });
}
// The tolerance of 0 asks for the same time of change to the second, while IsLikeFileOfAlias
// allows for 2 seconds.
bool HasDataOfAlias(Handle alias, const FSRef* file) {
  return withoutExceptions([&] {
    AliasContents contents;
    return file && readAlias(alias, &contents) == noErr && hasData(contents, itemPath(*file), 0);
  });
}
bool IsLikeFileOfAlias(Handle alias, const FSRef* file) {
  return withoutExceptions([&] { return isOf(alias, file, true); });
}

OSErr ResolveAliasFile(FSSpec* spec, bool followChains, bool* isFolderOut, bool* wasAlias) {
  return withoutExceptions([&] { return resolveFile(spec, followChains, isFolderOut, wasAlias); });
}
OSErr FSResolveAliasFile(FSRef* item, bool followChains, bool* isFolderOut, bool* wasAlias) {
  return withoutExceptions([&] { return resolveFile(item, followChains, isFolderOut, wasAlias); });
}

// Index 0 gives the name of the target and -1 that of its volume. The alias is read first, so a
// bad handle is reported before a bad index.
OSErr GetAliasInfo(Handle alias, std::int16_t index, Str63 text) {
  return withoutExceptions([&]() -> OSErr {
    AliasContents contents;
    if (const OSErr error = readAlias(alias, &contents)) return error;
    if (index != 0 && index != -1) return paramErr;
    // A name that is cut has the same number in it as in an FSSpec of the recorded place.
    const std::string place = recordedPath(contents);
    if (index == 0) {
      romanName(contents.name, place, text);
    } else {
      romanName(contents.volume, volumeOfPath(place).root, text);
    }
    return noErr;
  });
}

OSErr FSCopyAliasInfo(Handle alias, HFSUniStr255* targetName, HFSUniStr255* volumeName, std::string* path,
                      bool* isLocal) {
  return withoutExceptions([&]() -> OSErr {
    AliasContents contents;
    if (const OSErr error = readAlias(alias, &contents)) return error;
    // A call that wants nothing back only checks the alias, and no path has to be looked up for
    // it.
    if (!targetName && !volumeName && !path && !isLocal) return noErr;
    const std::string place = recordedPath(contents);
    if (targetName) unicodeName(contents.name, place, targetName);
    if (volumeName) unicodeName(contents.volume, volumeOfPath(place).root, volumeName);
    if (path) *path = place;
    if (!isLocal) return noErr;
    const std::vector<Volume> volumes = allVolumes();
    // The volume is recognized by its name alone. When it is not mounted the answer is fnfErr, but
    // the names and the path asked for are already filled in.
    const bool isMounted = std::any_of(volumes.begin(), volumes.end(),
                                       [&](const Volume& volume) { return volume.name == contents.volume; });
    if (!isMounted) return fnfErr;
    *isLocal = isLocalPath(place);
    return noErr;
  });
}
