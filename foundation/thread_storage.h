// What each thread keeps for the library.
#pragma once

#include <atomic>

#include "foundation/task_sooner.h"
#include "foundation/workplace.h"
#include "host/system.h"
#include "kinemo/errors.h"
#include "kinemo/mutexes.h"
#include "kinemo/threads.h"
#include "kinemo/time_callbacks.h"
#include "kinemo/types.h"

// The idle managers of one movies block.
struct IdleThreadState {
  KMMLMutex* mutex = nullptr;  // guards every tree of the block
  KMIdleManager topLevel = nullptr;
  TaskSoonerCallbacks taskSooner;
  std::atomic<std::uint32_t> modeCheckTicks{0};
  std::atomic<bool> modeIsDisabled{false}, modeWasRead{false};
};

// Slot 1: the movies and errors of a thread, or of all threads that have none of their own.
struct MoviesPerThreadStorage {
  Workplace users;  // who has work for the thread, or runs its callbacks
  std::atomic<std::int32_t> ownUses{
      0};  // the same where it is the thread itself, which takes no lock for that

  // See library_in_use.h. Several threads may share the block.
  std::atomic<std::int32_t> calls{0};
  std::atomic<bool> isLeft{false}, isTakenDown{false};
  Workplace takingDown;

  std::atomic<OSErr> currentError{0};  // for a thread that has called nothing yet; the others have their own
  std::atomic<std::uint32_t> timesTold{0};  // how often it was, after which the others are not
  std::atomic<OSErr> stickyError{0};
  std::atomic<MoviesErrorUPP> errorProc{nullptr};
  std::atomic<Word> errorRefCon{Word()};

  KMMLMutex* movieListMutex =
      nullptr;  // guards the two below: threads that share the block make movies at once
  std::int32_t movieCount = 0;
  Handle movieList = nullptr;                    // of MovieListEntry, see movie_list.h
  std::atomic<std::int32_t> taskResumeIndex{0};  // where in the list the next MoviesTask goes on

  TimeBase timeBases = nullptr;
  QueueHeader firedCallBacks{};
  QueueHeader syncTasks{};
  KMSyncTaskRecord nextTurn{};  // for what was left to it, see movie/in_use.h
  IdleThreadState idle;
  KMAtomContainer movieErrorList = nullptr;

  std::atomic<std::uint32_t> enterNesting{0};  // the clock's thread looks whether there is any
  std::int32_t modeBeforeEntering = 0;         // which components the thread could open
  void* toolboxBlock = nullptr;
  KMStorageDisposer toolboxDisposer = nullptr;
};

// The calling thread's movies block. Never NULL.
MoviesPerThreadStorage* MoviesGetPerThreadStorage();

// Disposes of the calling thread's own block of a slot; the next look-up makes or shares one anew.
void KMReleasePerThreadStorage(std::int32_t slot, std::uint32_t flags);
// For the disposer of a block that somebody still uses: its memory stays for good.
void keepReleasedBlock();

void KMSetComponentsThreadMode(std::int32_t mode);

[[nodiscard]] OSErr EnterMoviesOnThread_priv(std::uint32_t flags);
[[nodiscard]] OSErr ExitMoviesOnThread_priv();
