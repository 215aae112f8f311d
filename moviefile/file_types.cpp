/*
 * Finds a file's type in steps that cost more and more: the stored type, then the extension, then
 * trying whether it opens as a film. It stops at the first type that is wanted.
 */
#include "moviefile/file_types.h"

#include <algorithm>

#include "foundation/movies_error.h"
#include "host/aliases.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "moviefile/open/can_open.h"
#include "moviefile/open/contents.h"

namespace {

constexpr OSType film = 'MooV';

OSType typeByName(const FSSpec& file, OSType storedType) {
  OSType extension = 0, type = 0;
  KMGetFileNameExtension(file.name, storedType, &extension);
  if (extension != 0)
    dropError("the stored type stays then", KMFileExtensionToFileType_priv(extension, &type, nullptr));
  return type != 0 ? type : storedType;
}

bool isFilm(const FSSpec& file, OSType type) {
  OwnedHandle alias;
  // Text is judged by its contents alone, through an alias; an error on the way counts as no film.
  if (type == 'TEXT' || type == 'utxt')
    return NewAliasMinimal(&file, alias.out()) == noErr && opensByContents(alias, 'alis');
  bool opens = false;
  return CanKinemoOpenFile_priv(&file, 0, 0, nullptr, &opens, nullptr, 0) == noErr && opens;
}

}  // namespace

OSType typeOfFile(const FSSpec* file, std::int16_t wantedCount, const OSType* wanted) {
  FilewellInfo info{};
  if (!file || FSpGetFInfo(file, &info) != noErr) return 0;
  const auto isWanted = [&](OSType type) {
    return wantedCount > 0 && std::count(wanted, wanted + wantedCount, type) > 0;
  };
  if (isWanted(info.type)) return info.type;
  const OSType type = typeByName(*file, info.type);
  // With nothing wanted, a known type such as 'JPEG' is returned without opening the file. Type 0
  // goes on, and may still turn out to be a film.
  if (isWanted(type) || (type != 0 && !isWanted(film))) return type;
  MoviesErrorScope steps;
  const bool fits = isFilm(*file, type);
  steps.forget();
  return fits ? film : type;
}
