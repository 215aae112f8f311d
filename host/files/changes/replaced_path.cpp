/*
 * Decides what a save replaces when its path is a link: the link or the file behind it.
 * replacedPath keeps the path it was given unless the link leads to a regular file with the same
 * extension that passes for a film or picture. FSFindReplaced gives the same answer for an item,
 * and FSDeleteLink removes an item only if it is a link.
 */
#include "host/files/replaced_path.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <iterator>

#include "host/file_moves.h"
#include "host/file_types.h"
#include "host/files/items.h"
#include "host/files/specs.h"
#include "host/plain_locale.h"

namespace {

bool isFilmOrPicture(const std::string& path) {
  constexpr OSType wanted[] = {'MooV', 'PNGf', 'JPEG', 'TIFF', 'PICT'};
  const FileTypeTeller tell = GetFileTypeTeller();
  if (!tell) return true;  // this program saves none
  FSSpec file;
  describePath(path, &file);
  // An answer that is not in the list counts as no.
  return std::ranges::count(wanted, tell(&file, std::size(wanted), wanted)) > 0;
}

// A picture that is saved as a thumbnail takes no film's place, and a film no sound's, which is one for the teller.
bool hasSameExtension(const std::string& a, const std::string& b) {
  const std::string one = std::filesystem::path(a).extension(), other = std::filesystem::path(b).extension();
  return isSameWithoutCase(one, other);
}

}  // namespace

OSErr replacedPath(const std::string& path, std::string* replaced) {
  struct stat there;
  *replaced = path;
  // By now `replaced` has the path, so a caller may go on after fnfErr, as FSReplaceData does for
  // a new file.
  if (lstat(path.c_str(), &there) != 0) return errorFromErrno(errno);
  if (!S_ISLNK(there.st_mode)) return noErr;
  // A link that leads to nothing or in a circle is itself what gets replaced.
  if (stat(path.c_str(), &there) != 0)
    return errno == ENOENT || errno == ENOTDIR || errno == ELOOP ? OSErr{noErr} : errorFromErrno(errno);
  if (!S_ISREG(there.st_mode)) return paramErr;
  std::string real;
  const OSErr error = realPath(path, &real);
  if (!error && hasSameExtension(path, real) && isFilmOrPicture(real)) *replaced = real;
  return error;
}

OSErr FSDeleteLink(const FSRef* item) {
  return withoutExceptions([&]() -> OSErr {
    const std::string path = item ? itemPath(*item) : std::string();
    if (path.empty()) return paramErr;
    // What is no link stays, and that is no error.
    return std::filesystem::is_symlink(path) ? FSDeleteObject(item) : OSErr{noErr};
  });
}

OSErr FSFindReplaced(FSRef* item, bool* isBehindLink) {
  return withoutExceptions([&]() -> OSErr {
    if (!item || !isBehindLink) return paramErr;
    const std::string path = itemPath(*item);
    std::string replaced;
    if (path.empty()) return paramErr;
    if (const OSErr error = replacedPath(path, &replaced)) return error;
    *isBehindLink = replaced != path;
    *item = itemAt(replaced);
    return noErr;
  });
}
