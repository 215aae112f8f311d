// Visual contexts that give out pixel buffers ('pixb') or images for graphics hardware ('oglt'), which lie in
// memory too, and those through which visual units get images from each other ('port').
#include "context.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/mirel/number.h"
#include "kinemo/calls/visual_context.h"
#include "shared/storage.h"
#include "shared/whole_call.h"

namespace {

// One set of functions serves three components. The subtype that is read here is what makes a
// `VisualContext` behave as one or the other, and it cannot change later.
OSErr open(Word, ComponentInstance instance) {
  ComponentDescription description{};
  if (const OSErr error = GetComponentInfo(instance, &description, nullptr)) return error;
  SetComponentInstanceStorage(instance, new VisualContext(description.subtype));
  return noErr;
}

// Tells the context which object it stands behind, the one that callbacks get as their first
// argument. The NULL leaves attributes alone that one of the two functions below has set.
OSErr initialize(VisualContext* context, KMVisualContext self) { return context->initialize(self, nullptr); }

// The counterpart of `initialize`: it brings the attributes and leaves `self_` as it is. A value
// that is no dictionary gives paramErr.
OSErr initializeForBuffers(VisualContext* context, MRDictionaryRef attributes) {
  return context->initialize(nullptr, attributes);
}

// The two parameters before the attributes are taken but not used, as these images lie in memory;
// they must stay in the signature to keep the attributes in their place.
OSErr initializeForTextures(VisualContext* context, Word, Word, MRDictionaryRef attributes) {
  return context->initialize(nullptr, attributes);
}

OSErr copyDescription(VisualContext* context, MRStringRef* text) {
  *text = context->describe();
  return noErr;
}

// Gives an attribute if it is of the expected type. The caller does not own the object, which is
// held by the context's ring of last answers, so it should be read or copied at once.
template <typename Object>
Object attribute(VisualContext* context, MRStringRef key, MRTypeID type) {
  MRTypeRef value = nullptr;
  dropError("NULL when it has none", context->getAttribute(key, &value));
  return MRGetTypeID(value) == type ? static_cast<Object>(value) : nullptr;
}

// The copy belongs to the caller. A context without such attributes gives NULL and noErr.
OSErr copyOptions(VisualContext* context, MRAllocatorRef allocator, MRDictionaryRef* options) {
  if (!options) return paramErr;
  const auto attributes =
      attribute<MRDictionaryRef>(context, kKMVisualContextPixelBufferAttributesKey, MRDictionaryGetTypeID());
  *options = attributes ? MRDictionaryCreateCopy(allocator, attributes) : nullptr;
  return noErr;
}

OSErr getReadAhead(VisualContext* context, float* seconds) {
  const auto number =
      attribute<MRNumberRef>(context, kKMVisualContextExpectedReadAheadKey, MRNumberGetTypeID());
  *seconds = 0;
  // Without a number the zero from above stands, so no read-ahead is wanted.
  if (number) MRNumberGetValue(number, kMRNumberFloat32, seconds);
  return noErr;
}

OSErr newImageAvailable(VisualContext* context, const VITimeStamp* time) {
  context->newImageAvailable(time);
  return noErr;
}

OSErr isNewImageAvailable(VisualContext* context, const VITimeStamp* time, bool* answer) {
  if (!answer) return paramErr;
  *answer = context->isNewImageAvailable(time);
  return noErr;
}

OSErr copyImage(VisualContext* context, MRAllocatorRef allocator, const VITimeStamp* time,
                VIPixelBufferRef* image) {
  // Needed here, as `VisualContext::copyImage` writes NULL to `*image` before it does anything
  // else.
  if (!image) return paramErr;
  return context->copyImage(allocator, time, image);
}

// Nothing waits in these contexts.
OSErr task(Word) { return noErr; }

OSErr getGraph(VisualContext* context, KMVisualGraph* graph) {
  *graph = context->graph();
  return noErr;
}

OSErr setGraph(VisualContext* context, KMVisualGraph graph) {
  context->setGraph(graph);
  return noErr;
}

OSErr getAttribute(VisualContext* context, MRStringRef key, MRTypeRef* value) {
  // Checked for the same reason as in `copyImage`: the method clears `*value` on every path.
  if (!value) return paramErr;
  return context->getAttribute(key, value);
}

OSErr setAttribute(VisualContext* context, MRStringRef key, MRTypeRef value) {
  return context->setAttribute(key, value);
}

// Only passes the notice on; no attribute is changed. `setAttribute` needs no call of this, since
// the context gives the notice itself.
OSErr attributeChanged(VisualContext* context, MRStringRef key) {
  context->attributeChanged(key);
  return noErr;
}

// Turns a callback member of `VisualContext` into a function that sets it. This general form has
// no body, so naming a member that is no `Callback` does not compile.
template <auto callback>
struct SettingOf;
// The type of the procedure is deduced from the member pointer, which gives `set` the right
// parameter type for each of the five callbacks.
template <typename Procedure, Callback<Procedure> VisualContext::*callback>
struct SettingOf<callback> {
  static OSErr set(VisualContext* context, Procedure procedure, Word refCon) {
    // Goes through `VisualContext::setCallback`, which takes the lock and leaves it to
    // `Callback::set` whether a NULL may clear what is there.
    context->setCallback(callback, procedure, refCon);
    return noErr;
  }
};
// The finished entry for the table below, so that a new callback needs one line there and no
// function.
template <auto callback>
constexpr ComponentFunction setCallback = receiveCall<SettingOf<callback>::set>;

// Shared by all three subtypes, the three ways to initialize included: the table does not tie any
// of them to a subtype. Where subtypes differ, `VisualContext` decides.
constexpr ComponentOperation operations[] = {
    {openComponentSelector, receiveCall<open>},
    {closeComponentSelector, receiveCall<deleteStorage<VisualContext>>},
    {KMVCInitializeSelector, receiveCall<initialize>},
    {KMVCCopyDescriptionSelector, receiveWhole<copyDescription>},
    {KMVCCopyPixelBufferOptionsSelector, receiveCall<copyOptions>},
    {KMVCGetExpectedReadAheadSelector, receiveWhole<getReadAhead>},
    {KMVCNewImageAvailableSelector, receiveCall<newImageAvailable>},
    {KMVCSetIsNewImageAvailableCallbackSelector, setCallback<&VisualContext::isNewImage>},
    {KMVCSetGenerateImageCallbackSelector, setCallback<&VisualContext::generateImage>},
    {KMVCSetImageAvailableCallbackSelector, setCallback<&VisualContext::imageAvailable>},
    {KMVCIsNewImageAvailableSelector, receiveCall<isNewImageAvailable>},
    {KMVCCopyImageForTimeSelector, receiveCall<copyImage>},
    {KMVCTaskSelector, receiveCall<task>},
    {KMVCGetVisualGraphSelector, receiveWhole<getGraph>},
    {KMVCSetVisualGraphSelector, receiveCall<setGraph>},
    {KMVCSetGetAttributeCallbackSelector, setCallback<&VisualContext::getsAttribute>},
    {KMVCGetAttributeSelector, receiveCall<getAttribute>},
    {KMVCSetAttributeSelector, receiveCall<setAttribute>},
    {KMVCSetAttributeChangedCallbackSelector, setCallback<&VisualContext::hearsOfAttributes>},
    {KMVCAttributeChangedSelector, receiveCall<attributeChanged>},
    {KMVCInitializeOpenGLTextureContextSelector, receiveCall<initializeForTextures>},
    {KMVCInitializePixelBufferContextSelector, receiveCall<initializeForBuffers>},
};

// The subtype is more than a label: `open` reads it back from here and hands it to the context,
// which compares it with 'oglt', 'pixb' and 'port'. Another spelling here would change how images
// are treated.
const ComponentRegistration registrations[] = {
    {{'kmvc', 'pixb', 'vlmr', componentIsThreadSafe, 0}, 1, "Pixel Buffer Context", operations, {}},
    {{'kmvc', 'oglt', 'vlmr', componentIsThreadSafe, 0}, 1, "Texture Context", operations, {}},
    {{'kmvc', 'port', 'vlmr', componentIsThreadSafe, 0}, 1, "Visual Unit Port", operations, {}},
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = std::size(registrations);
  return registrations;
}
