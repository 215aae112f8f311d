// Threads and the library: what each thread keeps, and which plug-ins it may use.
#pragma once

#include "host/types.h"

extern "C" {

// Makes and destroys the block of a slot. `atThreadExit` tells whether the thread is ending.
using KMStorageInitialiser = void (*)(void* block);
using KMStorageDisposer = void (*)(void* block, bool atThreadExit);

enum : std::uint32_t {
  kmStoragePrivateAtFirst = 0x1,           // a slot that is used for the first time belongs to the thread
  kmStorageMakePrivate = 0x4,              // from now on the slot belongs to the thread
  kmStorageMakeShared = 0x8,               // from now on the slot is the one that all threads share
  kmStorageOwnOnly = 0x10,                 // answer the thread's own block, and make nothing
  kmStorageKnownThreadsOnly = 0x40000000,  // NULL for a thread that never used the library
};

// The calling thread's block of slot 0 or 1, made of `size` cleared bytes when it is missing. `shared`, when
// given, receives 1 for the block that all threads share. The library owns the block.
void* KMGetPerThreadStorage(std::int32_t slot, Size size, KMStorageInitialiser initialiser,
                            KMStorageDisposer disposer, std::uint32_t flags, std::uint32_t* shared);

// A further block for programs that build on the library; there is one slot, 0. It lives until it is released
// or its thread leaves the library.
void* KMGetToolboxPerThreadStorage(std::int32_t slot, Size size, KMStorageInitialiser initialiser,
                                   KMStorageDisposer disposer);
void KMReleaseToolboxPerThreadStorage(std::int32_t slot);

// What is known of the calling thread: those of the bits in `mask` that hold. Always answers 0.
enum : std::uint32_t {
  kmThreadIsCooperative = 0x1 | 0x4 | 0x8,
  kmThreadIsMain = 0x2,
  kmThreadHookAnswersYes = 0x10,
  kmThreadHookIsInstalled = 0x20,
  kmThreadHasOwnMovies = 0x40,
};
std::int32_t KMGetCurrentThreadInfo(std::uint32_t mask, std::uint32_t* info);

// Installs the procedure that tells whether a thread belongs to a hosting language runtime. The first one
// stays.
void _KMSetJavaThreadHook(std::uint32_t (*hook)());

// 0, or 1 when the calling thread accepts thread-safe components only.
std::int32_t KMGetThreadGuardMode();

// Both do nothing: the host has no cooperative threads and no collector.
void KMRegisterCooperativeThread();
void KMRegisterThreadWithGarbageCollector();

// A thread that makes movies while others work with theirs calls this first: MoviesTask without a movie serves
// all those that threads share, and whoever disposes of one waits until another thread has served it.
//
// Gives the calling thread movies and errors of its own. Unless bit 0x1 is set it then accepts thread-safe
// components only. Calls nest; the last exit gives the thread back to the shared movies. noMoviesOnThread for
// an exit too many. Movies of such a thread are silent until they get an audio context
// (SetMovieAudioContext in kinemo/movie_sound.h).
OSErr EnterMoviesOnThread(std::uint32_t flags);
OSErr ExitMoviesOnThread();

}  // extern "C"
