// Entering and leaving the library, and the globals of each application that has entered it.
#include "foundation/app_globals.h"

#include <cstdlib>
#include <mutex>
#include <new>
#include <utility>

#include "foundation/movie_list.h"
#include "foundation/movies_error.h"
#include "foundation/mutexes.h"
#include "foundation/thread_storage.h"
#include "host/components.h"
#include "host/memory.h"
#include "kinemo/bandwidth_cache.h"
#include "kinemo/movie_views.h"
#include "movie/full_screen.h"
#include "movie/movie.h"
#include "movie/time_base.h"
#include "moviefile/files/open_files.h"
#include "output/audio_engine.h"
#include "streaming/startup.h"

namespace {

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
    return noErr;
  }
  if (process.applicationCount == process.applicationCapacity && !growApplicationTable(process))
    return memFullErr;
  auto* globals = new (std::nothrow) AppGlobals;
  if (!globals) return memFullErr;
  globals->applicationID = GetAppID();
  globals->enterCount = 1;
  globals->openFileMutex = KMMLCreateMutex();
  globals->debugKeyMutex = KMMLCreateMutex();
  globals->audioPacketMutex = KMMLCreateMutex();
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
  if (!globals->audioPacketInfo) return;
  auto* entries = reinterpret_cast<AudioPacketInfoEntry*>(*globals->audioPacketInfo);
  for (std::uint32_t i = 0; i < globals->audioPacketInfoCount; ++i) QRMemDisposeHandle(entries[i].data);
  QRMemDisposeHandle(globals->audioPacketInfo);
  globals->audioPacketInfo = nullptr;
  globals->audioPacketInfoCount = 0;
}

// What is taken down later may still ask for these.
void dispose(KMMLMutex*& mutex) { KMMLDestroyMutex(std::exchange(mutex, nullptr)); }
void dispose(KMAtomContainer& container) {
  if (container) QRMemDisposeHandle(std::exchange(container, nullptr));
}

void takeDown(AppGlobals* globals) {
  std::uint32_t ownMovies = 0;
  KMGetCurrentThreadInfo(kmThreadHasOwnMovies, &ownMovies);
  if (!ownMovies && globals->frequentTimer) {
    RemoveEventLoopTimer(globals->frequentTimer);
    globals->frequentTimer = nullptr;
  }
  globals->isBeingDestroyed = true;

  disposeMoviesOf(globals->applicationID);
  endAllFullScreens();
  UXMovieViewUnregister();
  KMSBandwidthCacheDispose();
  for (TimeBase base = MoviesGetPerThreadStorage()->timeBases; base;) {
    const TimeBase next = nextTimeBase(base);
    DisposeTimeBase_priv(base);
    base = next;
  }
  while (globals->openFiles && RemoveFileFromGlobals_priv(globals->openFiles) == noErr) {
  }
  dispose(globals->openFileMutex);

  dispose(globals->accessKeys);
  dispose(globals->debugKeys);
  dispose(globals->debugKeyMutex);
  if (globals->audioEngine) AudioEngineRelease(globals->audioEngine, nullptr);
  disposeAudioPacketInfo(globals);
  dispose(globals->audioPacketMutex);
  processRecord().ownApplication = nullptr;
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

void ExitMovies_priv() {
  ZeroOutMoviesError();
  // A thread that enters meanwhile waits, or it would get globals that are about to go.
  MutexHold entering(processRecord().enteringMutex);
  AppGlobals* globals = GetAppGlobals_priv();
  if (!globals || globals->enterCount.fetch_sub(1) > 1) return;
  // What is closed while they are taken down may itself enter and leave.
  if (globals->isBeingDestroyed) return;
  destroyOneApp_priv(globals, true);
  destroyOneApp_priv(globals, false);
}

void destroyOneApp_priv(AppGlobals* globals, bool firstPass) {
  if (firstPass) {
    takeDown(globals);
  } else {
    forget(globals);
  }
}
