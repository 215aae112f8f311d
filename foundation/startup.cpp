// The one-time start of the library.
#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>

#include "foundation/app_globals.h"
#include "foundation/debug_keys.h"
#include "foundation/legacy.h"
#include "foundation/movies_error.h"
#include "foundation/resource_file.h"
#include "foundation/thread_storage.h"
#include "host/controls.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/file_types.h"
#include "host/memory.h"
#include "host/mutex.h"
#include "host/resources.h"
#include "imagecodec/codec_manager.h"
#include "moviefile/file_types.h"
#include "streaming/startup.h"
#include "ui/controls/dialog_control.h"

namespace {

thread_local bool isStartingHere = false;

constexpr std::uint32_t versionWithoutResource = 0x02102001;

// With the library's resource file current.
void readVersion() {
  std::uint32_t& version = processRecord().libraryVersion;
  Handle resource = GetResource('vers', 1);
  if (resource && ResourceError() == noErr && QRMemGetHandleSize(resource) >= 4) {
    version = *reinterpret_cast<Big<std::uint32_t>*>(*resource);
  }
  if (version == 0) version = versionWithoutResource;
}

OSErr DorvikCreateGlobals() {
  ProcessRecord& process = processRecord();
  if (!process.applications) {
    constexpr std::int32_t firstCapacity = 2;
    process.applications = static_cast<AppTableEntry*>(std::calloc(firstCapacity, sizeof(AppTableEntry)));
    if (!process.applications) return memFullErr;
    process.applicationCapacity = firstCapacity;
  }
  constexpr std::int16_t dialogSlider = 100, dialogKnob = 102;
  RegisterControlDefinition(dialogSlider, DialogSliderCDEF, GenericControlCNTLToCollection);
  RegisterControlDefinition(dialogKnob, DialogKnobCDEF, GenericControlCNTLToCollection);
  return noErr;
}

// An older library that runs beside this one keeps its number; a newer one lends it.
void registerVersion() {
  std::uint32_t registered = 0;
  std::uint32_t& version = processRecord().libraryVersion;
  if (Gestalt('kmim', &registered) != noErr) {
    SetGestaltValue('kmim', version);
    SetGestaltValue('kmrs', 1);
  } else if (registered >> 24 <= 5) {
    SetGestaltValue('kmim', version);
  } else {
    version = registered;
  }
}

// Services often close their standard files. The next files and connections, also the program's own, would get these
// numbers, and whatever is written to standard error.
void fillStandardFiles() {
  int file = 0;
  do file = open("/dev/null", O_RDWR);
  while (file >= 0 && file <= STDERR_FILENO);
  if (file >= 0) close(file);
}

OSErr startUp() {
  fillStandardFiles();
  // Made first, so that entering the library is sound even when it has no resource file.
  OSErr error = DorvikCreateGlobals();
  if (error != noErr) return error;
  InitDorvikResFile();
  std::int16_t resources = -1;
  error = StartUsingDorvikResFile_priv(&resources);
  if (error != noErr) return error;
  readVersion();
  StopUsingDorvikResFile_priv(resources);
  SetFileTypeTeller(typeOfFile);

  InitCodecManager();
  std::uint32_t codecManager = 0;
  error = CodecManagerVersion(&codecManager);
  if (error != noErr) return error;
  SetGestaltValue('icmp', codecManager);
  registerVersion();
  return noErr;
}

}  // namespace

ProcessRecord& processRecord() {
  // Never destroyed: threads may still use the library while the program ends.
  static ProcessRecord* record = new ProcessRecord;
  return *record;
}

OSErr INIT_KinemoLib() {
  // The start itself comes back here when it opens the resource file.
  if (isStartingHere) return noErr;
  // What failed, for want of memory perhaps, is tried again with the next call.
  static Mutex starting;
  static std::atomic<bool> hasStarted;
  if (hasStarted) return noErr;
  const Lock hold(starting);
  if (hasStarted) return noErr;
  isStartingHere = true;
  ZeroOutMoviesError();
  const std::int16_t currentFile = CurResFile();
  const OSErr result = withoutExceptions(startUp);
  dropError("films play without it", _INIT_KinemoStreamingLib(0));
  UseResFile(currentFile);
  isStartingHere = false;
  hasStarted = result == noErr;
  return result;
}

void TERM_KinemoLib() { dropError("it ends with the program", CloseCodecManager()); }

OSErr HereIsDorvikResFile(std::int16_t reference) {
  CurrentResourceFile use(reference);
  readVersion();
  return noErr;
}

std::uint32_t GetDorvikVersion_priv() { return processRecord().libraryVersion; }

bool isKMTraceEnabled() {
  static std::atomic<bool> isEnabled{false}, isSettled{false};
  if (!isSettled) {
    // Read again until there are globals: only then is the answer that of the application's own keys.
    const bool willSettle = GetAppGlobals_priv() != nullptr;
    bool value = false;
    KMDebugKeysGetBoolean_priv("KMTrace", &value, false, nullptr, usualDebugKeyMode);
    isEnabled = value;
    isSettled = willSettle;
  }
  return isEnabled;
}

void __KMInitializeGestaltValues() {
  std::uint32_t system = 0;
  const bool hasThreads = Gestalt('sysv', &system) == noErr && system >= 0x1030;
  SetGestaltValue('kmth', hasThreads ? 63 : 0);
}
