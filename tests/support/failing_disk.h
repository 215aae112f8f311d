// A disk that fails: it takes the place of the system calls that change files, in the whole process.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <string>

enum class DiskFailure {
  refuses,           // the operation fails, and the program goes on. A flush is reported once: the next one
                     // answers that all is well, and the disk never gets what was written before
  refusesTwice,      // the same, and so does the next flush
  cutsShort,         // a write has half of its bytes, and the rest finds no room
  isLast,            // the process dies behind the operation
  losesOthers,       // the power goes: the disk has this operation, and no other since the last flush
  keepsFirstSector,  // the same, but of a long write the disk has only the beginning
  keepsLastSector,   // or only the end
};

// The operations of this process count from now on, and the n-th of them, from 1 on, meets the failure. With
// n = 0 none does. Nothing is really flushed any more.
//
// When the power goes, names that were changed are lost too, unless their folder was flushed since. A name
// operation that is the last one counts with all before it: file systems keep them in order.
void failDiskAt(DiskFailure failure, int n);
// What they were, a letter for each: w a write within a sector, W a longer one, f a flush, c a cut, r a
// change of names or of room.
const std::string& diskOperations();
// The power goes: what was not flushed is lost, and the process ends.
[[noreturn]] void losePower();

// Called before each flush, while it is set.
extern void (*beforeFlush)();
// Called before each write at a place and before each flush of a file's data, while it is set.
extern void (*beforeWrite)();
// Called after each read with the number of its bytes, while it is set.
extern void (*afterRead)(ssize_t count);
// Called with each file that is about to get an owner, while it is set.
extern void (*beforeOwnerChanges)(int file);

// What the volume or the sandbox lacks from now on, in this process. One in memory has nothing to flush, and
// is fast.
enum : unsigned {
  cannotExchange = 1,
  cannotLink = 2,
  cannotGiveAway = 4,
  cannotGrow = 8,
  cannotFlush = 16,
  cannotChangeMode = 32,
  ownsNothing = 64,     // all files belong to somebody else, as on memory sticks that root has mounted
  knowsNoBirth = 128,   // nor when a file was made; files get new numbers with each call of limitDisk
  cannotWait = 256,     // a flush is refused, since the disk has none
  cannotReserve = 512,  // room for what is written later
  wasPulledOut = 1024   // files that are open and have no name any more can't be read
};
// How many bytes a file grows all the same.
inline constexpr int roomLeft = 1000;
void limitDisk(unsigned lacks);
// How much room a volume has for each file. -1: as much as there is.
void limitRoom(std::int64_t bytes);

// With what a process ends that such a failure ends.
inline constexpr int endedByDisk = 77;
