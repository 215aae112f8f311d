// Finding a file again with the user's help, when an alias leads nowhere.
#pragma once

#include "host/file_panels.h"

// As ChooseFileToOpen. The files that suit best, by the highest answer above 0, stand before all others.
using FileSuits = int (*)(const CatalogRecord* file);
bool ChooseLostFile(FileFilter filter, FileSuits suits, FSSpec* file);
