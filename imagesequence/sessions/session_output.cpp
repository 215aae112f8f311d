/*
 * Passes what a visual context asks of its output on to the root sequence's codec, as component
 * properties. What was last sent stays in the session's toldOutput, so a call without changes
 * sends nothing. A new chainSeed clears that record and has everything told afresh. Colour space
 * and display mask concern only sessions whose pool format is 'glop'.
 */
#include "imagesequence/sessions/session_output.h"

#include <utility>

#include "host/mirel/string.h"
#include "imagesession/numbers.h"
#include "kinemo/calls/standard.h"
#include "kinemo/visual_contexts.h"

namespace {

MRTypeRef attributeOf(KMVisualContext context, MRStringRef key) {
  MRTypeRef value = nullptr;
  return KMVisualContextGetAttribute(context, key, &value) == noErr ? value : nullptr;
}

template <typename Value>
bool set(ICMSequence root, OSType property, const Value& value) {
  // The size sent follows from the argument's type, so a mask has to stay a 32-bit integer and a
  // colour space a reference.
  return KMSetComponentProperty(root->codec, 'avad', property, sizeof value, &value) == noErr;
}

// One that decodes sound and pictures together can be asked to leave that.
void chooseMuxing(ICMSequence root) {
  ComponentDescription codec;
  if (GetComponentInfo(root->codecComponent, &codec, nullptr) != noErr || codec.manufacturer != 'vlmx')
    return;
  if (attributeOf(root->session->context, MRLiteral("VCNoMux")) == kMRBooleanTrue) set(root, 'nmux', true);
}

}  // namespace

void tellCodecOfOutput(ICMSequence root) {
  SessionDestination& session = *root->session;
  if (!session.context) return;
  SessionDestination::Output& told = session.toldOutput;
  if (told.seed != root->chainSeed) {
    told = {.seed = root->chainSeed};
    chooseMuxing(root);
    const MRTypeRef own = session.poolFormat == 'glop' && session.wantedAttributes
                              ? MRDictionaryGetValue(session.wantedAttributes, kVIImageBufferPVColorSpaceKey)
                              : nullptr;
    if (own) set(root, 'scsp', own);
  }
  if (session.poolFormat != 'glop') return;
  const MRTypeRef colors = attributeOf(session.context, kKMVisualContextOutputColorSpaceKey);
  if (colors != told.colors.get()) {
    // Noted whether or not the codec accepts it, so a refused colour space is not offered again
    // for each frame. Retaining it keeps its address from being reused, which the comparison of
    // pointers relies on.
    told.colors = Owned<MRTypeRef>::retained(colors);
    told.isAccepted = set(root, 'outp', colors);
  }
  const MRNumberRef displays = asNumber(attributeOf(session.context, kKMVisualContextOpenGLDisplayMaskKey));
  const std::int32_t mask = displays ? wholeNumber(displays) : 0;
  // A missing attribute counts as 0: when a mask of 3 is taken away, the codec is sent 0 once.
  if (std::exchange(told.displays, mask) != mask) set(root, 'ogdm', mask);
}
