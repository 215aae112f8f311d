#include "movie/process_properties.h"

#include <atomic>
#include <cstring>
#include <mutex>

#include "foundation/debug_keys.h"
#include "host/components.h"
#include "host/mirel/mirel.h"
#include "host/system.h"
#include "host/window_server.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"
#include "kinemo/properties.h"
#include "moviefile/security_policy.h"

namespace {

constexpr OSErr onlyForWriting = paramErr;

// --- What each property answers and does

template <std::atomic<bool>& theSwitch>
OSErr getSwitch(void* value) {
  *static_cast<bool*>(value) = theSwitch;
  return noErr;
}
template <std::atomic<bool>& theSwitch>
OSErr setSwitch(const void* value) {
  theSwitch = *static_cast<const std::uint8_t*>(value) != 0;
  return noErr;
}

std::atomic<bool> decodesH264InAnotherProcess, loadsMoviesAsynchronously, forcesRandomAccess,
    hasFlashControls, buffersFiles, mayExportForPlayers, checksForUpdates, checksForMissingSoftware,
    runsForDesktopSearch, hasHighResolutionAudio;
std::atomic<std::uint32_t> flashMode{3}, remoteUIHost;

std::mutex policyMutex;
KMSecurityPolicy securityPolicy = nullptr;

OSErr getPolicy(void* value) {
  std::lock_guard hold(policyMutex);
  const KMSecurityPolicy policy = KMSecurityPolicyRetain(securityPolicy);
  std::memcpy(value, &policy, sizeof policy);
  return noErr;
}
OSErr setPolicy(const void* value) {
  KMSecurityPolicy policy = nullptr;
  std::memcpy(&policy, value, sizeof policy);
  KMSecurityPolicyRetain(policy);
  {
    std::lock_guard hold(policyMutex);
    std::swap(policy, securityPolicy);
  }
  KMSecurityPolicyRelease(policy);
  return noErr;
}

// The cache size lies with the data handler for HTTP.
template <typename Call>
OSErr askHTTPDataHandler(Call call) {
  const ComponentDescription description{'dhlr', 'url ', 'htt2', 0, 0};
  const Component component = FindNextComponent(nullptr, &description);
  OwnedInstance handler;
  if (!component || OpenAComponent(component, handler.out()) != noErr) return noSuchProperty;
  return call(handler) == noErr ? noErr : noSuchProperty;
}
OSErr getCacheSize(void* value) {
  return askHTTPDataHandler([&](ComponentInstance handler) {
    return KMGetComponentProperty(handler, 'dhlr', 'dcsm', 8, value, nullptr);
  });
}
OSErr setCacheSize(const void* value) {
  return askHTTPDataHandler(
      [&](ComponentInstance handler) { return KMSetComponentProperty(handler, 'dhlr', 'dcsm', 8, value); });
}

OSErr getAsynchronousLoading(void* value) {
  KMDebugKeysGetBoolean_priv("KMEnableHTTP2AsyncMovieLoading", static_cast<bool*>(value),
                             loadsMoviesAsynchronously, nullptr, usualDebugKeyMode);
  return noErr;
}

// One player relies on what others have to ask for.
bool runsInTunara() {
  MRDictionaryRef information = MRBundleGetInfoDictionary(MRBundleGetMainBundle());
  MRTypeRef identifier = MRDictionaryGetValue(information, MRLiteral("identifier"));
  return identifier && MREqual(identifier, MRLiteral("velmar.Tunara"));
}

// Whether data handlers read ahead in parallel. Whoever sets it decides it for good, also while another
// thread asks.
std::mutex readAheadMutex;
bool readsAhead = false, readAheadIsDecided = false;

OSErr getReadAhead(void* value) {
  constexpr std::uint32_t always = 9;
  std::lock_guard hold(readAheadMutex);
  if (!readsAhead) KMDebugKeysGetBoolean_priv("kms_http_recon", &readsAhead, false, nullptr, always);
  if (!readsAhead && !readAheadIsDecided) {
    readsAhead = runsInTunara();
    readAheadIsDecided = true;
  }
  *static_cast<bool*>(value) = readsAhead;
  return noErr;
}
OSErr setReadAhead(const void* value) {
  std::lock_guard hold(readAheadMutex);
  readAheadIsDecided = true;
  readsAhead = *static_cast<const std::uint8_t*>(value) != 0;
  return noErr;
}

// Whether the window server composites through its image pipeline for this program.
OSErr getImagePipeline(void* value) {
  static const bool isTunara = runsInTunara();
  bool answer = true;
  KMDebugKeysGetBoolean_priv("KMUsePictora", &answer, true, nullptr, usualDebugKeyMode);
  *static_cast<bool*>(value) = answer && PVSServerOperationState(isTunara ? 13 : 15) != 0;
  return noErr;
}

OSErr getHardwareCompositor(void* value) {
  bool answer = true;
  KMDebugKeysGetBoolean_priv("HardwareCompositor", &answer, true, nullptr, usualDebugKeyMode);
  *static_cast<bool*>(value) = answer && PVSServerOperationState(7) != 0;
  return noErr;
}
OSErr getTrue(void* value) {
  *static_cast<bool*>(value) = true;
  return noErr;
}

OSErr getFlashMode(void* value) {
  *static_cast<std::uint32_t*>(value) = flashMode;
  return noErr;
}
OSErr setFlashMode(const void* value) {
  flashMode = *static_cast<const std::uint32_t*>(value);
  return noErr;
}

OSErr getRemoteUIHost(void* value) {
  std::int32_t number = 0;
  KMDebugKeysGetInteger_priv("KMRemoteUIHost", &number, static_cast<std::int32_t>(remoteUIHost.load()),
                             nullptr, usualDebugKeyMode);
  *static_cast<std::uint32_t*>(value) = static_cast<std::uint32_t>(number);
  return noErr;
}
OSErr setRemoteUIHost(const void* value) {
  remoteUIHost = *static_cast<const std::uint32_t*>(value);
  return noErr;
}

// 0: the host's audio services; 3: the sound manager before them.
OSErr getSoundArchitecture(void* value) {
  constexpr std::int32_t soundManager = 3;
  constexpr DebugKeyLookup names[] = {{"sonivar", 0}, {"soundmgr", soundManager}, {nullptr, 0}};
  std::uint32_t system = 0;
  std::int32_t answer = 0;
  if (Gestalt('sysv', &system) != noErr || system < 0x1020) {
    answer = soundManager;
  } else if (!hasHighResolutionAudio) {
    KMDebugKeysGetInteger_priv("SoundArchitecture", &answer, 0, names, usualDebugKeyMode);
  }
  *static_cast<std::int32_t*>(value) = answer;
  return noErr;
}

// --- The table

struct Property {
  OSType propertyClass, property;
  OSType type;
  std::uint32_t size, flags;
  bool tellsSize;  // Get stores the size used
  OSErr (*get)(void* value);
  OSErr (*set)(const void* value);
};

constexpr std::uint32_t readOnly = propertyIsReadable, readWrite = propertyIsReadable | propertyIsWritable;

// clang-format off
constexpr Property properties[] = {
    {'ctxt', 'cops', 'mrty', sizeof(void*), readWrite | propertyIsRetained | propertyIsObject, false, getPolicy, setPolicy},
    {'dhlr', 'dcsd', 'comp', 8, readOnly,           false, getCacheSize, nullptr},
    {'dhlr', 'dcsm', 'comp', 8, propertyIsWritable, false, nullptr, setCacheSize},
    {'kges', 'alht', 'bool', 1, readWrite, false, getAsynchronousLoading, setSwitch<loadsMoviesAsynchronously>},
    {'kges', 'apra', 'bool', 1, readWrite, true,  getReadAhead, setReadAhead},
    {'kges', 'aupd', 'bool', 1, readWrite, true,  getSwitch<checksForUpdates>, setSwitch<checksForUpdates>},
    {'kges', 'ciok', 'bool', 1, readOnly,  true,  getImagePipeline, nullptr},
    {'kges', 'ebio', 'bool', 1, readWrite, true,  getSwitch<buffersFiles>, setSwitch<buffersFiles>},
    {'kges', 'eflc', 'bool', 1, readWrite, true,  getSwitch<hasFlashControls>, setSwitch<hasFlashControls>},
    {'kges', 'f264', 'bool', 1, readWrite, false, getSwitch<decodesH264InAnotherProcess>, setSwitch<decodesH264InAnotherProcess>},
    {'kges', 'flsc', 'magn', 4, readWrite, true,  getFlashMode, setFlashMode},
    {'kges', 'hrau', 'bool', 1, readWrite, true,  getSwitch<hasHighResolutionAudio>, setSwitch<hasHighResolutionAudio>},
    {'kges', 'htra', 'bool', 1, readWrite, true,  getSwitch<forcesRandomAccess>, setSwitch<forcesRandomAccess>},
    {'kges', 'miss', 'bool', 1, readWrite, true,  getSwitch<checksForMissingSoftware>, setSwitch<checksForMissingSoftware>},
    {'kges', 'rfst', 'bool', 1, readWrite, true,  getSwitch<mayExportForPlayers>, setSwitch<mayExportForPlayers>},
    {'kges', 'ruih', 'magn', 4, readWrite, false, getRemoteUIHost, setRemoteUIHost},
    {'kges', 'snda', 'magn', 4, readOnly,  true,  getSoundArchitecture, nullptr},
    {'kges', 'spot', 'bool', 1, readWrite, true,  getSwitch<runsForDesktopSearch>, setSwitch<runsForDesktopSearch>},
    {'kges', 'vcac', 'bool', 1, readOnly,  true,  getHardwareCompositor, nullptr},
    {'kges', 'vcok', 'bool', 1, readOnly,  true,  getTrue, nullptr},
};
// clang-format on

const Property* find(OSType propertyClass, OSType property) {
  for (const Property& row : properties) {
    if (row.propertyClass == propertyClass && row.property == property) return &row;
  }
  return nullptr;
}

}  // namespace

OSErr KMGetProcessPropertyInfo_priv(OSType propertyClass, OSType property, OSType* type, std::uint32_t* size,
                                    std::uint32_t* flags) {
  const Property* row = find(propertyClass, property);
  if (!row) return noSuchProperty;
  if (type) *type = row->type;
  if (size) *size = row->size;
  if (flags) *flags = row->flags;
  return noErr;
}

OSErr KMGetProcessProperty_priv(OSType propertyClass, OSType property, std::uint32_t size, void* value,
                                std::uint32_t* sizeUsed) {
  const Property* row = find(propertyClass, property);
  if (!row) return noSuchProperty;
  if (size < row->size) return bufferTooSmall;
  if (!row->get) return onlyForWriting;
  if (!value) return paramErr;
  const OSErr error = row->get(value);
  if (error == noErr && sizeUsed && row->tellsSize) *sizeUsed = row->size;
  return error;
}

OSErr KMSetProcessProperty_priv(OSType propertyClass, OSType property, std::uint32_t size,
                                const void* value) {
  const Property* row = find(propertyClass, property);
  if (!row) return noSuchProperty;
  if (size != row->size) return bufferTooSmall;
  if (!row->set) return propertyIsReadOnly;
  return value ? row->set(value) : OSErr{paramErr};
}

OSErr KMAddProcessPropertyListener_priv(OSType, OSType, KMProcessPropertyListenerUPP, Word) {
  return noSuchProperty;
}
OSErr KMRemoveProcessPropertyListener_priv(OSType propertyClass, OSType property,
                                           KMProcessPropertyListenerUPP, Word) {
  return find(propertyClass, property) ? noErr : noSuchProperty;
}
