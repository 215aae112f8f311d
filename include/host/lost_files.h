// Finding a file again when an alias leads nowhere.
#pragma once

#include "host/file_panels.h"

// As ChooseFileToOpen. The files that suit best, by the highest answer above 0, stand before all others.
using FileSuits = int (*)(const CatalogRecord* file);
bool ChooseLostFile(FileFilter filter, FileSuits suits, FSSpec* file);

// Whether the alias was made of this very file, which may have been moved, renamed and changed since.
bool IsFileOfAlias(Handle alias, const FSRef* file);
// Whether that file has still the data that it had then, by its date, its length and a part of it. Aliases that were made
// without a file to start from do not know.
bool HasDataOfAlias(Handle alias, const FSRef* file);
// Whether the file can be it on a disk that tells files by other numbers now, or is mounted elsewhere: one of the
// same name and date, in a folder of the same name. Or whether it is a copy that kept its name and date.
bool IsLikeFileOfAlias(Handle alias, const FSRef* file);

// 0 as long as nobody has written the file behind a fork since that was opened; then a number that differs after each
// write.
std::uint64_t ChangeOfOpenFile(std::int16_t reference);
