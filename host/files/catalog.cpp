// What is known of an item without opening it: dates, sizes, type and creator.
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "host/files.h"
#include "host/files/catalog_record.h"
#include "host/files/items.h"
#include "host/files/names.h"
#include "host/files/side_files.h"
#include "host/files/specs.h"
#include "host/files/volumes.h"

namespace {

constexpr std::int64_t secondsBefore1970 = 2082844800;
constexpr unsigned statusFields = STATX_BASIC_STATS | STATX_BTIME;

// Shifts a Unix time to the earlier starting point and splits it into the high 16 and low 32 bits
// of the seconds and a fraction in 65536ths. A `tv_sec` of 2212122496 gives 4294967296, so high 1
// and low 0; a `tv_nsec` of 500000000 gives 32768. Times before the starting point become 0.
UTCDateTime dateOf(const struct statx_timestamp& time) {
  const std::int64_t seconds = std::max<std::int64_t>(0, time.tv_sec + secondsBefore1970);
  return {static_cast<std::uint16_t>(seconds >> 32), static_cast<std::uint32_t>(seconds),
          static_cast<std::uint16_t>((std::uint64_t{time.tv_nsec} << 16) / 1000000000)};
}

// What opening the item leads to, when that is a file; else the item itself.
OSErr readStatus(const std::string& path, struct statx* status) {
  // Links are followed first. A folder, a link to one and a broken link all go on to the second
  // call, which does not follow. So a status that says link means that no regular file is behind
  // it.
  if (statx(AT_FDCWD, path.c_str(), 0, statusFields, status) == 0 && S_ISREG(status->stx_mode)) return noErr;
  return statx(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW, statusFields, status) == 0
             ? noErr
             : errorFromErrno(errno);
}

// The last change, where the file system does not know when the item was made.
UTCDateTime creationDate(const struct statx& status) {
  return dateOf(status.stx_mask & STATX_BTIME ? status.stx_btime : status.stx_mtime);
}

void fillInfo(const std::string& path, const Volume& volume, const struct statx& status, std::uint32_t which,
              FSCatalogInfo* info) {
  FSSpec spec;
  describePath(path, volume, &spec);
  *info = {};
  info->volume = spec.volume;
  info->parentFolder = spec.folder;
  // Numbers of paths are kept for good, and only those of folders lead anywhere. A file has that of its disk, below 0.
  const bool isFolder = S_ISDIR(status.stx_mode);
  // Masking to 31 bits keeps the negation in range: inode 2147483653 becomes 5 and then -5.
  info->node = isFolder ? numberOfPath(path) : -static_cast<std::int32_t>(status.stx_ino & INT32_MAX);
  if (spec.folder == parentOfRootFolder) info->node = rootFolder;
  info->createDate = creationDate(status);
  info->contentModDate = dateOf(status.stx_mtime);
  if (isFolder) info->nodeFlags = itemIsFolder;
  if (!S_ISREG(status.stx_mode)) return;
  info->dataSize = static_cast<std::int64_t>(status.stx_size);
  // Only a request for exactly these flags skips the kept info; together with another flag it is
  // read.
  if (which == catalogNodeFlags) return;
  const KeptInfo kept = readKeptInfo(path);
  info->filewell.type = kept.type;
  info->filewell.creator = kept.creator;
  info->resourceSize = kept.resourceSize;
}

// The path of a file, for type and creator.
OSErr pathOfFile(const FSSpec* spec, std::string* path) {
  if (!spec) return paramErr;
  struct statx status;
  OSErr error = pathOfSpec(*spec, path);
  if (!error) error = readStatus(*path, &status);
  if (error || S_ISREG(status.stx_mode)) return error;
  // A link is left here only when no regular file is behind it, so the file counts as missing.
  // Folders and the like are a wrong parameter.
  return S_ISLNK(status.stx_mode) ? fnfErr : paramErr;
}

}  // namespace

// Each output may be null. For a link to a file, `info` has the dates and sizes of that file,
// while `name` and `spec` are made from the item's own path. The root of a volume goes by the
// volume's name and has an empty parent.
OSErr FSGetCatalogInfo(const FSRef* item, std::uint32_t which, FSCatalogInfo* info, HFSUniStr255* name,
                       FSSpec* spec, FSRef* parent) {
  return withoutExceptions([&]() -> OSErr {
    const std::string path = item ? itemPath(*item) : std::string();
    if (path.empty()) return paramErr;
    struct statx status;
    if (const OSErr error = readStatus(path, &status)) return error;
    const Volume volume = volumeOfPath(path);
    if (info) fillInfo(path, volume, status, which, info);
    if (spec) describePath(path, volume, spec);
    const bool isRoot = path == volume.root;
    if (name) unicodeName(isRoot ? volume.name : lastPart(path), path, name);
    if (parent) *parent = isRoot ? FSRef{} : itemAt(folderOfPath(path));
    return noErr;
  });
}

OSErr FSpGetFInfo(const FSSpec* spec, FilewellInfo* info) {
  return withoutExceptions([&]() -> OSErr {
    std::string path;
    if (const OSErr error = pathOfFile(spec, &path)) return error;
    const KeptInfo kept = readKeptInfo(path);
    // Without `info` the call still tells whether there is such a file.
    if (info) *info = {kept.type, kept.creator, 0, {0, 0}, 0};
    return noErr;
  });
}

OSErr FSpSetFInfo(const FSSpec* spec, const FilewellInfo* info) {
  return withoutExceptions([&] {
    std::string path;
    const OSErr error = info ? pathOfFile(spec, &path) : paramErr;
    return error ? error : keepTypes(path, info->type, info->creator);
  });
}

// When the status cannot be read, `record` stays as it was. What is not a regular file gets type
// 0.
OSErr describeItem(const std::string& path, FSSpec* spec, CatalogRecord* record) {
  struct statx status;
  if (const OSErr error = readStatus(path, &status)) return error;
  describePath(path, spec);
  record->spec = spec;
  record->volume = spec->volume;
  record->folder = spec->folder;
  std::copy(std::begin(spec->name), std::end(spec->name), record->name);
  record->creationDate = creationDate(status).lowSeconds;
  record->type = S_ISREG(status.stx_mode) ? readKeptInfo(path).type : 0;
  return noErr;
}

ItemTraits traitsOf(const std::string& path) {
  struct statx status;
  if (statx(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW, statusFields, &status) != 0) return {};
  // Identity and kind are those of the link itself, so they are put aside before `status` is read
  // anew. The date may then be that of the file behind the link; a link to a folder or to nothing
  // keeps its own.
  const ItemTraits traits{identityFrom(status), 0, S_ISDIR(status.stx_mode)};
  if (S_ISLNK(status.stx_mode)) readStatus(path, &status);
  return {traits.identity, creationDate(status).lowSeconds, traits.isFolder};
}
