// Entering and leaving the library, and the globals of each application that has entered it.
#include "foundation/app_globals.h"

#include <cassert>
#include <cstdlib>
#include <mutex>
#include <new>
#include <utility>

#include "foundation/library_in_use.h"
#include "foundation/movie_list.h"
#include "foundation/movies_error.h"
#include "foundation/mutexes.h"
#include "foundation/thread_storage.h"
#include "host/components.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "host/service_role.h"
#include "kinemo/bandwidth_cache.h"
#include "kinemo/movie_views.h"
#include "movie/full_screen.h"
#include "movie/movie.h"
#include "movie/time_base.h"
#include "movie/time_callbacks.h"
#include "moviefile/files/open_files.h"
#include "output/audio_engine.h"
#include "streaming/startup.h"

namespace {

// What is closed while a thread leaves the library may itself enter and leave.
constinit thread_local bool isLeaving = false;

// An earlier version of the file data handler, which is not thread-safe, gives way to the one that is.
void removeOldFileDataHandler() {
  constexpr std::uint32_t allFlags = 0xFFFFFFFF;
  const ComponentDescription old{'dhlr', 'alis', 'vlmr', 1, allFlags};
  const ComponentDescription threadSafe{'dhlr', 'alis', 'vlmr', 1 | componentIsThreadSafe, allFlags};
  Component found = FindNextComponent(nullptr, &old);
  if (found && FindNextComponent(nullptr, &threadSafe)) UnregisterComponent(found);
}

void makeMovieExporterTheDefault() {
  const ComponentDescription exporter{'spit', 'MooV', 'vlmr', 0, 0};
  if (Component found = FindNextComponent(nullptr, &exporter)) SetDefaultComponent(found, 2);
}

void removeLegacyCodecs() {
  constexpr struct {
    OSType type, subtype;
  } codecs[] = {
      {'imdc', 'iv31'}, {'imdc', 'iv32'}, {'imdc', 'IV31'}, {'imdc', 'IV32'},
      {'imdc', 'iv40'}, {'imdc', 'IV40'}, {'imdc', 'iv41'}, {'imdc', 'IV41'},
      {'imdc', 'IV50'}, {'imdc', 'iv50'}, {'imco', 'iv31'}, {'imco', 'iv32'},
      {'imco', 'IV31'}, {'imco', 'IV32'}, {'imco', 'IV50'}, {'imco', 'iv50'},
  };
  for (const auto& codec : codecs) {
    const ComponentDescription description{codec.type, codec.subtype, 'intl', 0, 0};
    if (Component found = FindNextComponent(nullptr, &description)) UnregisterComponent(found);
  }
}

bool growApplicationTable(ProcessRecord& process) {
  constexpr std::int32_t step = 2;
  const std::size_t capacity = static_cast<std::size_t>(process.applicationCapacity) + step;
  void* table = std::realloc(process.applications, capacity * sizeof(AppTableEntry));
  if (!table) return false;
  process.applications = static_cast<AppTableEntry*>(table);
  process.applicationCapacity += step;
  return true;
}

// Finds the application's globals or makes them, and counts the entering.
OSErr enterApplication(bool* isNew) {
  ProcessRecord& process = processRecord();
  MutexHold entering(process.enteringMutex), hold(process.applicationMutex);
  if (AppGlobals* globals = GetAppGlobals_priv()) {
    ++globals->enterCount;
    if (!isLeaving) process.isLeft = false;
    return noErr;
  }
  if (process.applicationCount == process.applicationCapacity && !growApplicationTable(process))
    return memFullErr;
  auto* globals = new (std::nothrow) AppGlobals;
  if (!globals) return memFullErr;
  globals->applicationID = GetAppID();
  globals->enterCount = 1;
  globals->debugKeyMutex = process.debugKeyMutex;
  globals->audioPacketMutex = process.audioPacketMutex;
  globals->frequentTaskProc = frequentlyTaskMovies;
  process.applications[process.applicationCount++] = {globals->applicationID, globals};
  process.ownApplication = globals;
  *isNew = true;
  return noErr;
}

// Disposing of a movie takes it out of the list, and others with it when it had opened them.
void disposeMoviesOf(std::uint32_t applicationID) {
  for (std::int32_t i = GetNumMoviesInGlobals_priv() - 1; i >= 0; --i) {
    const std::int32_t before = GetNumMoviesInGlobals_priv();
    const MovieListEntry entry = movieListEntry(i);
    if (entry.applicationID != applicationID) continue;
    DisposeMovie_priv(entry.movie);
    const std::int32_t gone = before - GetNumMoviesInGlobals_priv();
    if (gone != 0 && gone != 1) i = GetNumMoviesInGlobals_priv();
  }
}

void disposeAudioPacketInfo(AppGlobals* globals) {
  const MutexHold hold(globals->audioPacketMutex);
  if (!globals->audioPacketInfo) return;
  auto* entries = reinterpret_cast<AudioPacketInfoEntry*>(*globals->audioPacketInfo);
  for (std::uint32_t i = 0; i < globals->audioPacketInfoCount; ++i) QRMemDisposeHandle(entries[i].data);
  QRMemDisposeHandle(globals->audioPacketInfo);
  globals->audioPacketInfo = nullptr;
  globals->audioPacketInfoCount = 0;
}

void dispose(KMAtomContainer& container) {
  if (container) QRMemDisposeHandle(std::exchange(container, nullptr));
}

void removeTimerOf(AppGlobals* globals) {
  std::uint32_t ownMovies = 0;
  KMGetCurrentThreadInfo(kmThreadHasOwnMovies, &ownMovies);
  if (!ownMovies) removeFrequentTimer(globals);
}

void takeDownRest(AppGlobals* globals) {
  UXMovieViewUnregister();
  KMSBandwidthCacheDispose();
  OpenFiles().finishWriting();
  dispose(globals->accessKeys);
  {
    const MutexHold hold(globals->debugKeyMutex);
    dispose(globals->debugKeys);
  }
  if (globals->audioEngine) AudioEngineRelease(globals->audioEngine, nullptr);
  disposeAudioPacketInfo(globals);
  processRecord().ownApplication = nullptr;
}

// A procedure on one of the library's own threads has left it. What there is belongs to others, one of which does it.
void exitWithNextTurn() {
  static constinit KMSyncTaskRecord task{nullptr, [](KMSyncTask) {
                                           std::int32_t exits = processRecord().exitsWithNextTurn.exchange(0);
                                           while (exits-- > 0) ExitMovies_priv();
                                         }};
  ++processRecord().exitsWithNextTurn;
  dropError("it waits in the queue already", QueueSyncTask_priv(&task));
}

void forget(AppGlobals* globals) {
  ProcessRecord& process = processRecord();
  MutexHold hold(process.applicationMutex);
  for (std::int32_t i = 0; i < process.applicationCount; ++i) {
    if (process.applications[i].globals != globals) continue;
    for (std::int32_t j = i + 1; j < process.applicationCount; ++j)
      process.applications[j - 1] = process.applications[j];
    --process.applicationCount;
    delete globals;
    return;
  }
}

}  // namespace

std::uint32_t GetAppID() { return 1; }
AppGlobals* GetAppGlobals_priv() { return processRecord().ownApplication; }
AppGlobals* GetAppGlobalsInterruptSafe_priv(std::uint32_t applicationID) {
  return applicationID == GetAppID() ? GetAppGlobals_priv() : nullptr;
}

OSErr EnterMovies_priv() {
  INIT_KinemoLib();
  bool isNew = false;
  const OSErr error = enterApplication(&isNew);
  if (error != noErr || !isNew) return error;

  static std::once_flag traced, cleaned;
  std::call_once(traced, [] {
    if (isKMTraceEnabled()) TracePoint(0x20000004, 0, 8, 0, 0);
  });
  removeOldFileDataHandler();
  KMSBandwidthCacheInitialize();
  makeMovieExporterTheDefault();
  UXMovieViewRegister();
  std::call_once(cleaned, removeLegacyCodecs);
  return noErr;
}

// The library goes when this call ends, or with another one that still keeps it.
void ExitMovies_priv() {
  ZeroOutMoviesError();
  if (IsServiceThread()) return exitWithNextTurn();
  const LibraryInUse inUse;
  {
    ProcessRecord& process = processRecord();
    MutexHold entering(process.enteringMutex);
    AppGlobals* const globals = GetAppGlobals_priv();
    if (!globals || globals->enterCount == 0 || --globals->enterCount > 0 || isLeaving) return;
    process.isLeft = MoviesGetPerThreadStorage()->isLeft = true;
  }
  endProcedures();
}

void takeDownThread() {
  assert(!IsServiceThread());
  AppGlobals* const globals = GetAppGlobals_priv();
  if (!globals) return;
  isLeaving = true;
  endThreadsCallBacks(MoviesGetPerThreadStorage());
  removeTimerOf(globals);
  globals->isBeingDestroyed = true;
  disposeMoviesOf(globals->applicationID);
  endAllFullScreens();
  disposeThreadsTimeBases(MoviesGetPerThreadStorage());
  globals->isBeingDestroyed = processRecord().isLeft.load();  // else another thread has entered
  isLeaving = false;
}

void takeDownApplication(AppGlobals* globals) {
  isLeaving = true;
  takeDownRest(globals);
  forget(globals);
  isLeaving = false;
}

void destroyOneApp_priv(AppGlobals* globals, bool firstPass) {
  if (firstPass) {
    takeDownThread();
    takeDownRest(globals);
  } else {
    forget(globals);
  }
}
