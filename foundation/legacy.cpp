/*
 * Answers hooks that hosts call, several of which do nothing or refuse. The ones that act take
 * down applications in an address range, turn the opening of a fork into permErr when a movie file
 * has its number, collect a control's values under tags, and print a back trace with a function
 * loaded on first use.
 */
#include "foundation/legacy.h"

#include <cstdio>
#include <functional>

#include "foundation/app_globals.h"
#include "foundation/mutexes.h"
#include "host/errors.h"
#include "host/mirel/mirel.h"
#include "kinemo/legacy.h"
#include "moviefile/files/open_files.h"

void DorvikExitToShellPatch_priv(const void* lowest, const void* highest, bool firstPass) {
  ProcessRecord& process = processRecord();
  MutexHold entering(process.enteringMutex), hold(process.applicationMutex);
  // std::less orders pointers into unrelated objects, for which plain < promises nothing. Both
  // bounds are exclusive.
  const std::less<const void*> isBelow;
  // With A, B and C, and only B meant, the second pass stays at index 1 after B goes and meets C
  // there.
  for (std::int32_t i = 0; i < process.applicationCount;) {
    AppGlobals* globals = process.applications[i].globals;
    const bool isMeant = isBelow(lowest, globals) && isBelow(globals, highest);
    if (isMeant) destroyOneApp_priv(globals, firstPass);
    // The second pass takes the entry out, and the next one moves into its place.
    if (firstPass || !isMeant) ++i;
  }
}

void DorvikOpenRFTailPatch_priv(FileCallResult* block) {
  const OpenFiles files;
  const OpenFileRecord* const file = files.find(block->reference);
  // The reference becomes -1 along with the error, so that the caller is not left with the number
  // of the movie file's fork.
  if (file && (block->reference == file->dataRead.reference || block->reference == file->dataWrite.reference))
    *block = {permErr, -1};
}

void DorvikMountVolTailPatch_priv(std::int16_t) {}
void DorvikGimmeTime_priv() {}
void DorvikGetDispatchTables() {}
std::int32_t KMsyscall() { return 0; }

// No request is ever accepted, so none can be waiting when an extension says that it was loaded.
OSErr InstallKinemoExtensionRequest_priv(Word) { return -4; }
void KinemoExtensionLoaded_priv(OSType) {}

OSErr GenericControlCNTLToCollection(const Rect* bounds, std::int16_t value, bool visible,
                                     std::int16_t maximum, std::int16_t minimum, std::int16_t procedureID,
                                     std::int32_t refCon, ConstStr255Param title, Collection collection) {
  // These items are stored as 4 bytes; handing over the 16-bit parameters with that size would
  // read past them.
  const std::int32_t wideValue = value, wideMaximum = maximum, wideMinimum = minimum;
  const struct {
    OSType tag;
    Size size;
    const void* bytes;
  } items[] = {
      {'ted1', sizeof procedureID, &procedureID}, {'boun', sizeof *bounds, bounds}, {'valu', 4, &wideValue},
      {'visi', sizeof visible, &visible},         {'max ', 4, &wideMaximum},        {'min ', 4, &wideMinimum},
      {'refc', sizeof refCon, &refCon},           {'titl', title[0], title + 1},
  };
  // The first error ends the loop, and items added before it stay in the collection.
  for (const auto& item : items) {
    if (const OSErr error = AddCollectionItem(collection, item.tag, 0, item.size, item.bytes);
        error != noErr) {
      return error;
    }
  }
  return noErr;
}

void KMDebugShowMeTheBackTrace(Word argument) {
  using StackSymbols = MRTypeRef (*)(Word);
  // Kept after the first success; after a failure it is still null, and the next call loads again.
  static StackSymbols stackSymbols = nullptr;
  if (!stackSymbols) {
    const Owned<MRURLRef> url(MRURLCreateWithFileSystemPath(
        nullptr, MRLiteral("/System/Library/PrivateFrameworks/Memtools.framework"), kMRURLPOSIXPathStyle,
        true));
    if (!url) {
      std::puts("showMeTheBackTrace: failed to create URL for Memtools");
      return;
    }
    MRBundleRef bundle = MRBundleCreate(nullptr, url);  // kept: its code stays loaded
    if (!bundle) {
      std::puts("showMeTheBackTrace: failed to create bundle for Memtools");
      return;
    }
    stackSymbols = reinterpret_cast<StackSymbols>(MRBundleGetFunction(bundle, MRLiteral("StackSymbols")));
    if (!stackSymbols) {
      std::puts("showMeTheBackTrace: failed to load bundle for Memtools");
      // Only a bundle without the function is let go; otherwise stackSymbols points into its code.
      MRRelease(bundle);
      return;
    }
  }
  if (const Owned<MRTypeRef> trace{stackSymbols(argument)}) {
    MRShow(trace);
  } else {
    std::puts("showMeTheBackTrace: StackSymbols returned no backtrace...");
  }
}
