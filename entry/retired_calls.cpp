// Calls that have nothing left to do. The variable arguments stand for whatever older programs pass.
#include <cstring>

#include "entry/enter.h"
#include "kinemo/errors.h"
#include "kinemo/legacy.h"

namespace {

// The calls below hand this to enter without their own arguments, which nobody reads: whatever a
// program passes, the answer is noErr.
OSErr succeed() { return noErr; }
OSErr refuse() { return paramErr; }

}  // namespace

OSErr KMBandwidthRequest(...) { return enter(succeed); }
OSErr KMBandwidthRequestForTimeBase(...) { return enter(succeed); }
OSErr KMBandwidthRelease(...) { return enter(succeed); }
OSErr KMScheduledBandwidthRequest(...) { return enter(succeed); }
OSErr KMScheduledBandwidthRelease(...) { return enter(succeed); }

// Refuses whatever it is given, so callers have to cope with paramErr.
OSErr KMAddStashedData(...) { return enter(refuse); }
OSErr KMRemoveStashedData(...) { return enter(refuse); }
// The parameters have types here because the buffer has to be found among them. It is cleared
// before the refusal, so a caller that overlooks the error reads zeros and not what lay there
// before.
OSErr KMGetStashedData(Word, Word, Word, Word, Word, void* buffer, Size size) {
  // A negative size would become a huge std::size_t, so it writes nothing, like 0 or a null
  // buffer.
  if (buffer && size > 0) std::memset(buffer, 0, static_cast<std::size_t>(size));
  return enter(refuse);
}

OSErr KMSTrackHinterSetSettingsFromAtomContainerAtAtom(...) { return unimplementedEntry; }
OSErr KMSTrackHinterGetSettingsIntoAtomContainerAtAtom(...) { return unimplementedEntry; }
OSErr KMSNewPresentationFromAtomContainer(...) { return unimplementedEntry; }
OSErr KMSPresPreview64(...) { return unimplementedEntry; }
// As null is what callers get here, the two calls below ignore their arguments.
void* NewKMSTrackHinterProgressUPP(...) { return nullptr; }
std::int32_t InvokeKMSTrackHinterProgressUPP(...) { return 0; }
std::int32_t DisposeKMSTrackHinterProgressUPP(...) { return 0; }
