/*
 * Moves a file to another name or folder of its volume together with its side file. The data is
 * flushed, then the file is renamed, then the side file, and last the folders are flushed. When a
 * later step fails, the earlier moves are undone in reverse order.
 */
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "host/drop_error.h"
#include "host/file_moves.h"
#include "host/files/changes/moving.h"
#include "host/files/flushing.h"
#include "host/files/items.h"
#include "host/files/side_files.h"
#include "host/files/side_folder_lock.h"
#include "host/files/specs.h"
#include "host/files/temporary_files.h"

OSErr moveWithoutReplacing(const std::string& from, const std::string& to) {
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return noErr;
  // Only these errors say that the request is unknown here; another one, such as that the name is
  // taken, is the answer.
  if (errno != EINVAL && errno != ENOSYS && errno != EOPNOTSUPP) return errorFromErrno(errno);
  // A link cannot be made over an existing name, so this way replaces nothing either.
  if (link(from.c_str(), to.c_str()) == 0)
    return unlink(from.c_str()) == 0 ? OSErr{noErr} : errorFromErrno(errno);
  if (errno == EEXIST || itemExists(to)) return dupFNErr;
  return std::rename(from.c_str(), to.c_str()) == 0 ? OSErr{noErr} : errorFromErrno(errno);
}

namespace {

// Type and resources go with the file. Those that somebody's deleted file has left there do not count.
OSErr moveSideFile(const std::string& from, const std::string& to) {
  // A side file left at the new place would otherwise give the moved file a type that is not its
  // own.
  if (!itemExists(from)) return removeSideFile(to);
  const std::string folderFrom = folderOfPath(from), folderTo = folderOfPath(to);
  SideFolderLock first, second;
  OSErr error = first.take(std::min(from, to));
  // One lock serves for both files when they share a folder.
  if (!error && folderFrom != folderTo) error = second.take(std::max(from, to));
  if (!error && std::rename(from.c_str(), to.c_str()) != 0) error = errorFromErrno(errno);
  return error;
}

}  // namespace

OSErr FSMoveObjectUnicode(const FSRef* file, const FSRef* folder, std::size_t length, const UniChar* name,
                          FSRef* moved) {
  return withoutExceptions([&]() -> OSErr {
    std::string from, to;
    if (!file || !folder) return paramErr;
    OSErr error = realPath(itemPath(*file), &from);
    if (!error) error = pathInFolder(*folder, length, name, &to);
    if (error) return error;
    if (isFolder(from)) return paramErr;
    if (const OSErr failed = flushFile(from)) return failed;
    const std::string sideFrom = sideFilePath(from), sideTo = sideFilePath(to);
    const std::set<std::string> folders = foldersOf({from, to, sideFrom, sideTo});
    // Got before the move, since a failure after it would have to be undone.
    const FSRef there = itemAt(to);
    if (const OSErr failed = moveWithoutReplacing(from, to)) return failed;
    error = withoutExceptions([&] { return moveSideFile(sideFrom, sideTo); });
    if (!error) {
      error = flushFolders(folders);
      if (error) withoutExceptions([&] { return moveSideFile(sideTo, sideFrom); });
    }
    if (error) {
      dropError("the first error is the answer",
                moveWithoutReplacing(to, from));  // what belongs together stays together
    } else {
      // One name has become free and the other is now taken, and either may be a temporary one.
      for (const std::string* path : {&from, &to}) holdTemporary(*path);
      if (moved) *moved = there;
    }
    return error;
  });
}
