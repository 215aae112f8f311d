/*
 * Holds one FileTypeTeller for the program, which threads may exchange safely.
 */
#include "host/file_types.h"

#include <atomic>

static std::atomic<FileTypeTeller> typeTeller;

void SetFileTypeTeller(FileTypeTeller teller) { typeTeller = teller; }
FileTypeTeller GetFileTypeTeller() { return typeTeller; }
