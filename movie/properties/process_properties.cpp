/*
 * Answers and changes properties that belong to the whole process instead of one movie. The entry
 * points look up a row by class and property in a constant table and give it to shared helpers
 * together with the request. The values behind the rows are atomics, or sit under a mutex where
 * reading or changing them takes more than one step. Several getters consult debug keys, the
 * window server or the main bundle when called, so a read need not return what was last set.
 */
#include "movie/process_properties.h"

#include <atomic>

#include "dataobjects/property_table.h"
#include "foundation/debug_keys.h"
#include "host/components.h"
#include "host/mirel/mirel.h"
#include "host/mutex.h"
#include "host/system.h"
#include "host/window_server.h"
#include "kinemo/calls/standard.h"
#include "moviefile/security_policy.h"

namespace {

// The shared property helpers expect an owner, and the process has none to name, so this empty
// type takes its place.
struct Process {};
using Read = ReadOf<Process>;
using Write = WriteOf<Process>;

// --- What each property answers and does

template <std::atomic<bool>& theSwitch>
OSErr getSwitch(const Read& read) {
  return read.answer(theSwitch.load());
}
// The switch is a template argument, which gives each one its own pair of plain functions that a
// constant table can point to.
template <std::atomic<bool>& theSwitch>
OSErr setSwitch(const Write& write) {
  theSwitch = write.isTrue();
  return noErr;
}

// These start out false, and being atomic they can be read and set from different threads without
// a lock.
std::atomic<bool> decodesH264InAnotherProcess, loadsMoviesAsynchronously, forcesRandomAccess,
    hasFlashControls, buffersFiles, mayExportForPlayers, checksForUpdates, checksForMissingSoftware,
    runsForDesktopSearch, hasHighResolutionAudio;
std::atomic<std::uint32_t> flashMode{3}, remoteUIHost;

OSErr getH264Mode(const Read& read) { return read.put(decodesH264InAnotherProcess.load()); }

Mutex policyMutex;
KMSecurityPolicy securityPolicy GUARDED_BY(policyMutex) = nullptr;

OSErr getPolicy(const Read& read) {
  // The lock covers the retain as well as the read. Otherwise setPolicy on another thread could
  // release the policy between the two. The caller receives a reference of its own, as newObject
  // in the table says.
  const Lock hold(policyMutex);
  return read.put(KMSecurityPolicyRetain(securityPolicy));
}
OSErr setPolicy(const Write& write) {
  // The new policy is retained before the old one is released, so setting the same policy again
  // cannot drop its last reference.
  KMSecurityPolicy policy = KMSecurityPolicyRetain(write.as<KMSecurityPolicy>());
  {
    const Lock hold(policyMutex);
    std::swap(policy, securityPolicy);
  }
  // After the swap this is the former policy. It is released outside the lock, so nothing its
  // release sets off runs while the mutex is held.
  KMSecurityPolicyRelease(policy);
  return noErr;
}

// The cache size lies with the data handler for HTTP.
template <typename Call>
OSErr askHTTPDataHandler(Call call) {
  const ComponentDescription description{'dhlr', 'url ', 'htt2', 0, 0};
  const Component component = FindNextComponent(nullptr, &description);
  OwnedInstance handler;
  // A handler that is absent, will not open or refuses the call gives the same answer, so callers
  // see a property that does not exist. A fresh instance is opened for each request.
  if (!component || OpenAComponent(component, handler.out()) != noErr) return noSuchProperty;
  return call(handler) == noErr ? noErr : noSuchProperty;
}
OSErr getCacheSize(const Read& read) {
  return askHTTPDataHandler([&](ComponentInstance handler) {
    // The 8 is the size that the table gives for both cache rows.
    return KMGetComponentProperty(handler, 'dhlr', 'dcsm', 8, read.value, nullptr);
  });
}
OSErr setCacheSize(const Write& write) {
  return askHTTPDataHandler([&](ComponentInstance handler) {
    return KMSetComponentProperty(handler, 'dhlr', 'dcsm', 8, write.value);
  });
}

OSErr getAsynchronousLoading(const Read& read) {
  bool answer = false;
  // The value set by the program serves as the default for the debug key.
  KMDebugKeysGetBoolean_priv("KMEnableHTTP2AsyncMovieLoading", &answer, loadsMoviesAsynchronously, nullptr,
                             usualDebugKeyMode);
  return read.put(answer);
}

// One player relies on what others have to ask for.
bool runsInTunara() {
  MRDictionaryRef information = MRBundleGetInfoDictionary(MRBundleGetMainBundle());
  MRTypeRef identifier = MRDictionaryGetValue(information, MRLiteral("identifier"));
  // A bundle without an identifier counts as another program.
  return identifier && MREqual(identifier, MRLiteral("velmar.Tunara"));
}

// Whether data handlers read ahead in parallel. Whoever sets it decides it for good, also while another
// thread asks.
Mutex readAheadMutex;
bool readsAhead GUARDED_BY(readAheadMutex) = false, readAheadIsDecided GUARDED_BY(readAheadMutex) = false;

OSErr getReadAhead(const Read& read) {
  constexpr std::uint32_t always = 9;
  const Lock hold(readAheadMutex);
  // While reading ahead is off, each read asks the debug key again, and the lookup is skipped once
  // it is on.
  if (!readsAhead) KMDebugKeysGetBoolean_priv("kms_http_recon", &readsAhead, false, nullptr, always);
  // The test for the program runs at most once. If setReadAhead stored false before the first
  // read, the decision is already made and this test can no longer turn it on.
  if (!readsAhead && !readAheadIsDecided) {
    readsAhead = runsInTunara();
    readAheadIsDecided = true;
  }
  return read.answer(readsAhead);
}
OSErr setReadAhead(const Write& write) {
  const Lock hold(readAheadMutex);
  // Both values change under one lock, so no reader sees the decision without the value that goes
  // with it.
  readAheadIsDecided = true;
  readsAhead = write.isTrue();
  return noErr;
}

// Whether the window server composites through its image pipeline for this program.
OSErr getImagePipeline(const Read& read) {
  // The bundle is looked at on the first call only, as the program cannot change while it runs.
  static const bool isTunara = runsInTunara();
  bool answer = true;
  KMDebugKeysGetBoolean_priv("KMUsePictora", &answer, true, nullptr, usualDebugKeyMode);
  // If the debug key says no, the window server is not asked.
  return read.answer(answer && PVSServerOperationState(isTunara ? 13 : 15) != 0);
}

OSErr getHardwareCompositor(const Read& read) {
  bool answer = true;
  KMDebugKeysGetBoolean_priv("HardwareCompositor", &answer, true, nullptr, usualDebugKeyMode);
  return read.answer(answer && PVSServerOperationState(7) != 0);
}
OSErr getTrue(const Read& read) { return read.answer(true); }

OSErr getFlashMode(const Read& read) { return read.answer(flashMode.load()); }
OSErr setFlashMode(const Write& write) {
  flashMode = write.as<std::uint32_t>();
  return noErr;
}

OSErr getRemoteUIHost(const Read& read) {
  std::int32_t number = 0;
  // The cast keeps the four bytes as they are: a host set as 0xFFFFFFFF is read as -1, which has
  // the same bits.
  KMDebugKeysGetInteger_priv("KMRemoteUIHost", &number, static_cast<std::int32_t>(remoteUIHost.load()),
                             nullptr, usualDebugKeyMode);
  return read.put(number);
}
OSErr setRemoteUIHost(const Write& write) {
  remoteUIHost = write.as<std::uint32_t>();
  return noErr;
}

// 0: the host's audio services; 3: the sound manager before them.
OSErr getSoundArchitecture(const Read& read) {
  constexpr std::int32_t soundManager = 3;
  constexpr DebugKeyLookup names[] = {{"sonivar", 0}, {"soundmgr", soundManager}, {nullptr, 0}};
  std::uint32_t system = 0;
  std::int32_t answer = 0;
  // A system whose version cannot be read is treated like an old one, so 0x1019 and a failed call
  // both give 3.
  if (Gestalt('sysv', &system) != noErr || system < 0x1020) {
    answer = soundManager;
  } else if (!hasHighResolutionAudio) {
    KMDebugKeysGetInteger_priv("SoundArchitecture", &answer, 0, names, usualDebugKeyMode);
  }
  return read.answer(answer);
}

// --- The table

// clang-format off
constexpr PropertyRow<Process> processRows[] = {
    {'ctxt', 'cops', {'mrty', sizeof(void*), readWrite | newObject}, getPolicy, setPolicy},
    {'dhlr', 'dcsd', {'comp', 8, readOnly}, getCacheSize, nullptr},
    {'dhlr', 'dcsm', {'comp', 8, propertyIsWritable}, nullptr, setCacheSize},
    {'kges', 'alht', {'bool', 1, readWrite}, getAsynchronousLoading, setSwitch<loadsMoviesAsynchronously>},
    {'kges', 'apra', {'bool', 1, readWrite}, getReadAhead, setReadAhead},
    {'kges', 'aupd', {'bool', 1, readWrite}, getSwitch<checksForUpdates>, setSwitch<checksForUpdates>},
    {'kges', 'ciok', {'bool', 1, readOnly}, getImagePipeline, nullptr},
    {'kges', 'ebio', {'bool', 1, readWrite}, getSwitch<buffersFiles>, setSwitch<buffersFiles>},
    {'kges', 'eflc', {'bool', 1, readWrite}, getSwitch<hasFlashControls>, setSwitch<hasFlashControls>},
    {'kges', 'f264', {'bool', 1, readWrite}, getH264Mode, setSwitch<decodesH264InAnotherProcess>},
    {'kges', 'flsc', {'magn', 4, readWrite}, getFlashMode, setFlashMode},
    {'kges', 'hrau', {'bool', 1, readWrite}, getSwitch<hasHighResolutionAudio>, setSwitch<hasHighResolutionAudio>},
    {'kges', 'htra', {'bool', 1, readWrite}, getSwitch<forcesRandomAccess>, setSwitch<forcesRandomAccess>},
    {'kges', 'miss', {'bool', 1, readWrite}, getSwitch<checksForMissingSoftware>, setSwitch<checksForMissingSoftware>},
    {'kges', 'rfst', {'bool', 1, readWrite}, getSwitch<mayExportForPlayers>, setSwitch<mayExportForPlayers>},
    {'kges', 'ruih', {'magn', 4, readWrite}, getRemoteUIHost, setRemoteUIHost},
    {'kges', 'snda', {'magn', 4, readOnly}, getSoundArchitecture, nullptr},
    {'kges', 'spot', {'bool', 1, readWrite}, getSwitch<runsForDesktopSearch>, setSwitch<runsForDesktopSearch>},
    {'kges', 'vcac', {'bool', 1, readOnly}, getHardwareCompositor, nullptr},
    {'kges', 'vcok', {'bool', 1, readOnly}, getTrue, nullptr},
};
// clang-format on

const PropertyRow<Process>* find(OSType propertyClass, OSType property) {
  // The result is null when no row matches. The get, set and info calls hand it on untested,
  // leaving that case to the shared helpers.
  return findProperty<Process>({processRows}, propertyClass, property);
}

}  // namespace

OSErr KMGetProcessPropertyInfo_priv(OSType propertyClass, OSType property, OSType* type, std::uint32_t* size,
                                    std::uint32_t* flags) {
  return getPropertyInfo(find(propertyClass, property), Process{}, property, type, size, flags);
}

OSErr KMGetProcessProperty_priv(OSType propertyClass, OSType property, std::uint32_t size, void* value,
                                std::uint32_t* sizeUsed) {
  const Read read{{}, propertyClass, property, size, value, sizeUsed};
  // A row without a getter, such as 'dcsm', is to answer paramErr here.
  return getProperty(find(propertyClass, property), read, {.notReadable = paramErr});
}

OSErr KMSetProcessProperty_priv(OSType propertyClass, OSType property, std::uint32_t size,
                                const void* value) {
  const Write write{{}, propertyClass, property, size, value};
  // Nothing is announced after a change, because no listener can be registered for a process
  // property.
  return setProperty(find(propertyClass, property), write, [](Process, OSType, OSType) {});
}

OSErr KMAddProcessPropertyListener_priv(OSType, OSType, KMProcessPropertyListenerUPP, Word) {
  return noSuchProperty;
}
OSErr KMRemoveProcessPropertyListener_priv(OSType propertyClass, OSType property,
                                           KMProcessPropertyListenerUPP, Word) {
  // Nothing was ever added, so removing from a known property simply succeeds.
  return find(propertyClass, property) ? noErr : noSuchProperty;
}

// An unknown property and a failed read both come out as false, so callers cannot tell them from a
// switch that is off.
bool processHas(OSType property) {
  bool value = false;
  return KMGetProcessProperty_priv('kges', property, sizeof value, &value, nullptr) == noErr && value;
}
