// What the library keeps for the process and for each application in it.
//
// Several subsystems keep fields here; each group names its owner. The process record lives as long as the
// process, an application's globals from its first EnterMovies to its last ExitMovies.
#pragma once

#include <atomic>

#include "host/events.h"
#include "host/kept.h"
#include "host/mirel/bundle.h"
#include "host/system.h"
#include "kinemo/callbacks.h"
#include "kinemo/mutexes.h"
#include "kinemo/types.h"

struct AliasSearchContext;
struct AudioEngine;

// Who has just asked for them may look at them when they are gone.
struct AppGlobals : RetiredLate {
  std::uint32_t applicationID = 0;
  std::atomic<std::int32_t> enterCount{0};  // EnterMovies calls without their ExitMovies
  std::atomic<bool> isBeingDestroyed{false};

  // movie tasking
  EventLoopTimerProcedure frequentTaskProc = nullptr;
  EventLoopTimerRef frequentTimer = nullptr;

  // access and debug keys
  KMAtomContainer accessKeys = nullptr;
  KMMLMutex* debugKeyMutex = nullptr;  // this lock and the next are those of the process
  KMAtomContainer debugKeys = nullptr;

  // audio
  KMMLMutex* audioPacketMutex = nullptr;
  Handle audioPacketInfo = nullptr;  // entries that each end in a handle of their own
  std::uint32_t audioPacketInfoCount = 0;
  AudioEngine* audioEngine = nullptr;

  // missing software: whom to tell that all has been said, and who has other texts for the last dialog
  KMMissingSoftwareCallbackUPP softwareDoneProc = nullptr;
  Word softwareDoneRefCon;
  KMMissingSoftwareCallbackUPP dialogTextProc = nullptr;
  Word dialogTextRefCon;
};

// One entry of the audio packet information.
struct AudioPacketInfoEntry {
  std::uint8_t format[32];
  Handle data;
};

struct AppTableEntry {
  std::uint32_t applicationID;
  AppGlobals* globals;
};

// What is kept for each volume.
struct VolumeList {
  std::int16_t count;
  std::int16_t reserved[2];
  std::int16_t volumes[1];  // as many as counted
};

struct ProcessRecord {
  std::uint32_t libraryVersion = 0;  // major, minor and bug-fix revision, stage, non-release revision

  KMMLMutex* enteringMutex = KMMLCreateMutex();  // held while an application is counted or taken down
  // What calls keep, see library_in_use.h.
  std::atomic<bool> isLeft{false}, isTakenDown{false};
  std::atomic<std::int32_t> exitsWithNextTurn{0};   // that the library's own threads have asked for
  KMMLMutex* applicationMutex = KMMLCreateMutex();  // guards the table
  std::int32_t applicationCount = 0;
  std::int32_t applicationCapacity = 0;
  AppTableEntry* applications = nullptr;
  // Looked up in nearly every call, which must not wait for other threads. NULL once it is taken down, though
  // the table still has it.
  std::atomic<AppGlobals*> ownApplication{nullptr};

  // Of the application's globals. They stay, since another thread may just wait for one.
  KMMLMutex* debugKeyMutex = KMMLCreateMutex();
  KMMLMutex* audioPacketMutex = KMMLCreateMutex();

  // movie files: films of other threads stay when an application goes, and read on
  KMMLMutex* openFileMutex = KMMLCreateMutex();

  // preferences
  KMMLMutex* preferencesMutex = KMMLCreateMutex();

  // aliases
  AliasSearchContext* lostFile = nullptr;  // what the user is locating, while the panel for it is open
  Handle volumes = nullptr;                // a VolumeList, or NULL

  // time bases
  KMMLMutex* wallClockMutex = KMMLCreateMutex();
  TimeBase wallClock = nullptr;
};

ProcessRecord& processRecord();

// Starts the library if that has not happened, and answers how it went: 0, or resFNotFound without a resource
// file.
extern "C" OSErr INIT_KinemoLib();
// Ends what the start-up began in the image codec manager.
extern "C" void TERM_KinemoLib();

// Whether the library writes trace points, by the debug key "KMTrace".
extern "C" bool isKMTraceEnabled();
// Registers which threads this system lets the library run on.
extern "C" void __KMInitializeGestaltValues();

// All code of a process belongs to one application.
std::uint32_t GetAppID();

// The globals of the calling application, or NULL when it has not entered the library.
AppGlobals* GetAppGlobals_priv();
AppGlobals* GetAppGlobalsInterruptSafe_priv(std::uint32_t applicationID);

[[nodiscard]] OSErr EnterMovies_priv();
void ExitMovies_priv();
std::uint32_t GetDorvikVersion_priv();

// Reads the library's version from the resource file that is open under this reference.
[[nodiscard]] OSErr HereIsDorvikResFile(std::int16_t reference);

// The first pass takes everything down that the application has, the second frees its globals.
void destroyOneApp_priv(AppGlobals* globals, bool firstPass);

// Their parts, which come with the last call that keeps the library: see library_in_use.h. What the calling thread
// has, without any lock: its films and time bases call clients once more.
void takeDownThread();
// What all threads have together. With the enteringMutex.
void takeDownApplication(AppGlobals* globals);
