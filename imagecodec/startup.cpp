// Starting and stopping the codec manager.
#include <atomic>
#include <mutex>
#include <thread>
#include <utility>

#include "host/mirel/bundle.h"
#include "host/mirel/owned.h"
#include "host/text.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/drawing_hooks.h"
#include "imagecodec/pixel_formats.h"
#include "kinemo/threads.h"

namespace {

constinit CodecManager manager{};
// While the manager starts. It must be known also when there is no memory for anything of the thread.
std::atomic<std::thread::id> starter;

// Both start and CloseCodecManager go through this list, so a lock that is missing here is neither
// created nor destroyed.
constexpr KMMLMutex* CodecManager::*locks[] = {
    &CodecManager::sequenceLock,         &CodecManager::videoOutputLock, &CodecManager::depthClassLock,
    &CodecManager::characterisationLock, &CodecManager::remapLock,       &CodecManager::codecInfoLock};

// A default id belongs to no running thread, so this is false for everyone before and after the
// start.
bool isStartedHere() { return starter.load() == std::this_thread::get_id(); }

bool servesOldProgram() {
  const MRBundleRef program = MRBundleGetMainBundle();
  if (!program) return false;
  OSType type = 0, creator = 0;
  MRBundleGetPackageInfo(program, &type, &creator);
  // The creator counts only for a package of type 'APPL'. The name stays empty if the executable's
  // name cannot be had.
  if (type != 'APPL') creator = 0;
  Str255 name{};
  const Owned<MRURLRef> file(MRBundleCopyExecutableURL(program));
  const Owned<MRStringRef> last(file ? MRURLCopyLastPathComponent(file) : nullptr);
  if (last) MRStringGetPString(last, name, sizeof name, encodingASCII);
  return isOldProgram(creator, name, MRBundleGetVersionNumber(program));
}

// `starter` is set first and cleared last, so that calls made from within these steps get past
// InitCodecManager. The locks come before the steps that call other code.
void start() {
  starter = std::this_thread::get_id();
  for (const auto lock : locks) manager.*lock = KMMLCreateMutex();
  GVProcs standard;
  SetStdCProcs(&standard);
  manager.standardPixels = standard.pixel;
  manager.copyDeepMask = CopyDeepMask;
  INIT_PixelFormatInfo();
  constexpr std::int32_t pixelHook = 25, opcodeHook = 26;
  NGVMisc(pixelHook, PrivateStdPix);
  NGVMisc(opcodeHook, CodecOpcode);
  manager.servesOldProgram = servesOldProgram();
  starter = std::thread::id();
}

}  // namespace

CodecManager* InitCodecManager() {
  // Calling call_once again from within `start` on the same thread would wait for itself. Such a
  // caller gets the manager as far as it is filled; other threads wait in call_once until it is
  // complete.
  if (isStartedHere()) return &manager;
  static std::once_flag once;
  std::call_once(once, start);
  return &manager;
}

OSErr CloseCodecManager() {
  // The exchange puts NULL in the manager before the mutex is destroyed, so no dangling pointer
  // stays there.
  for (const auto lock : locks) KMMLDestroyMutex(std::exchange(manager.*lock, nullptr));
  TERM_PixelFormatInfo();
  disposeRemapTables();
  return noErr;
}

CodecThreadState* ICMGetPerThreadStorage() {
  return static_cast<CodecThreadState*>(
      KMGetPerThreadStorage(0, sizeof(CodecThreadState), nullptr, nullptr, kmStoragePrivateAtFirst, nullptr));
}

OSErr CodecManagerVersion(std::uint32_t* version) {
  InitCodecManager();
  if (version) *version = 21;
  return noErr;
}
