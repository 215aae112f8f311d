// Visual contexts: objects around a component that does the work.
#include "host/grevel/port_state.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/owned.h"
#include "host/mirel/runtime.h"
#include "host/mirel/string.h"
#include "kinemo/calls/standard.h"
#include "kinemo/calls/visual_context.h"
#include "kinemo/visual_contexts.h"
#include "output/visual_context.h"

namespace {

// Wraps a component instance in a reference-counted object and forwards the calls on a visual
// context to it. KMVisualContextCreate opens the component and initializes it; contexts for pixel
// buffers and OpenGL textures then get a second initialization through createWith. Later calls go
// through pass, which refuses a NULL context and holds a reference while the component works. The
// object owns its instance, and the last release closes it in the finalizer.
struct Context : MRObject {
  ComponentInstance instance;
};

// Also runs for a context whose creation failed halfway, which may have no instance yet.
void finalizeContext(void* object) {
  if (const ComponentInstance instance = static_cast<Context*>(object)->instance) CloseComponent(instance);
}

// Asks the component directly, without pass. The text stays NULL when the component sets none.
MRStringRef describeContext(MRTypeRef object) {
  const ComponentInstance instance = static_cast<const Context*>(object)->instance;
  if (!instance) {
    return MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("KMVisualContext 0x%p - no component"),
                                    object);
  }
  MRStringRef text = nullptr;
  KMVCCopyDescription(instance, &text);
  return text;
}

// Calls the component behind the context, which may have its client give up the last reference.
template <typename... Parameters, typename... Arguments>
OSErr pass(ComponentResult (*call)(ComponentInstance, Parameters...), KMVisualContext context,
           Arguments... arguments) {
  if (!context) return paramErr;
  // Without this reference the finalizer could close the component while its own call is still
  // running.
  const auto kept = Owned<KMVisualContext>::retained(context);
  return static_cast<OSErr>(call(reinterpret_cast<Context*>(context)->instance, arguments...));
}

// The caller's time, or now.
class Time {
 public:
  // A given time is handed on by address, unchanged. For NULL only the host time is filled in, and
  // the flags say that nothing else is valid.
  explicit Time(const VITimeStamp* given) : given_(given) {
    if (given) return;
    now_.hostTime = VIGetCurrentHostTime();
    now_.flags = hostTimeValid;
  }
  // The address may lead into this object. pass takes the Time by value and converts it only for
  // the component's call, so it lives until that call returns. A Word kept for longer would point
  // to nothing.
  operator Word() const { return given_ ? given_ : &now_; }

 private:
  const VITimeStamp* given_;
  VITimeStamp now_{};
};

// Starts a new context's component with further arguments; the context goes again when that fails.
template <typename... Parameters, typename... Arguments>
OSErr createWith(ComponentResult (*initialize)(ComponentInstance, Parameters...), OSType subtype,
                 MRAllocatorRef allocator, KMVisualContext* context, Arguments... arguments) {
  // The callers check context before, since *context is read below even after a failure.
  OSErr error = KMVisualContextCreate(allocator, subtype, context);
  // The context is already whole here, so the further arguments can take the ordinary way through
  // pass.
  if (error == noErr) error = pass(initialize, *context, arguments...);
  if (error != noErr) {
    KMVisualContextRelease(*context);
    *context = nullptr;
  }
  return error;
}

}  // namespace

MRTypeID KMVisualContextGetTypeID() {
  static constexpr MRRuntimeClass description{
      .name = "KMVisualContext", .finalize = finalizeContext, .copyDebugDescription = describeContext};
  // Registered at the first call and only once, also when several threads come at the same time.
  // The description is static, so its address stays valid.
  static const MRTypeID type = MRRuntimeRegisterClass(&description);
  return type;
}

KMVisualContext KMVisualContextRetain(KMVisualContext context) { return MRRetain(context); }
void KMVisualContextRelease(KMVisualContext context) { MRRelease(context); }

OSErr KMVisualContextCreate(MRAllocatorRef allocator, OSType subtype, KMVisualContext* context) {
  if (!context) return paramErr;
  *context = nullptr;
  if (subtype == 0) return paramErr;
  auto* const created = createInstance<Context>(allocator, KMVisualContextGetTypeID());
  if (!created) return memFullErr;
  // The instance goes straight into the object, so from here on releasing the object is all the
  // cleaning up there is.
  OSErr error = OpenADefaultComponent('kmvc', subtype, &created->instance);
  // The component may call the context, but does not retain it.
  if (error == noErr) error = static_cast<OSErr>(KMVCInitialize(created->instance, created));
  if (error != noErr) {
    // Nobody else holds a reference, as the component does not retain the context, so this runs
    // the finalizer and closes what was opened.
    MRRelease(created);
    return error;
  }
  *context = reinterpret_cast<KMVisualContext>(created);
  return noErr;
}

OSErr KMPixelBufferContextCreate(MRAllocatorRef allocator, MRDictionaryRef attributes,
                                 KMVisualContext* context) {
  // Checked here and not left to KMVisualContextCreate, because createWith follows the address
  // itself.
  if (!context) return paramErr;
  return createWith(KMVCInitializePixelBufferContext, 'pixb', allocator, context, attributes);
}

OSErr KMOpenGLTextureContextCreate(MRAllocatorRef allocator, void* openGLContext, void* openGLPixelFormat,
                                   MRDictionaryRef attributes, KMVisualContext* context) {
  // Both OpenGL objects are required, while the attributes go to the component unchecked.
  if (!openGLContext || !openGLPixelFormat || !context) return paramErr;
  return createWith(KMVCInitializeOpenGLTextureContext, 'oglt', allocator, context, openGLContext,
                    openGLPixelFormat, attributes);
}

// --- Images

OSErr KMVisualContextNewImageAvailable(KMVisualContext context, const VITimeStamp* time) {
  // Must come before useClientPort, or it would save the client's port and the caller's world
  // would not come back at the end.
  const SavedWorld saved;
  useClientPort();
  return pass(KMVCNewImageAvailable, context, Time(time));
}

bool KMVisualContextIsNewImageAvailable(KMVisualContext context, const VITimeStamp* time) {
  // An error is not reported: a NULL context, or a component that sets no answer, counts as no new
  // image.
  bool answer = false;
  pass(KMVCIsNewImageAvailable, context, Time(time), &answer);
  return answer;
}

OSErr KMVisualContextCopyImageForTime(KMVisualContext context, MRAllocatorRef allocator,
                                      const VITimeStamp* time, VIPixelBufferRef* image) {
  // Cleared before the call, so that a NULL context does not leave an old address with the caller.
  // A time of NULL asks for the image of now.
  if (!image) return paramErr;
  *image = nullptr;
  return pass(KMVCCopyImageForTime, context, allocator, Time(time), image);
}

// The result is dropped, so a NULL context is simply ignored.
void KMVisualContextTask(KMVisualContext context) { pass(KMVCTask, context); }

// --- Attributes and properties

OSErr KMVisualContextSetAttribute(KMVisualContext context, MRStringRef key, MRTypeRef value) {
  return key ? pass(KMVCSetAttribute, context, key, value) : OSErr{paramErr};
}

// Unlike the calls that copy, this does not clear the value first: after an error it may be what
// the caller had there.
OSErr KMVisualContextGetAttribute(KMVisualContext context, MRStringRef key, MRTypeRef* value) {
  return key && value ? pass(KMVCGetAttribute, context, key, value) : OSErr{paramErr};
}

// Only the key goes to the component, not the new value.
OSErr KMVisualContextAttributeChanged(KMVisualContext context, MRStringRef key) {
  return key ? pass(KMVCAttributeChanged, context, key) : OSErr{paramErr};
}

OSErr KMVisualContextCopyPixelBufferOptions(KMVisualContext context, Word allocator,
                                            MRDictionaryRef* options) {
  if (!options) return paramErr;
  *options = nullptr;
  return pass(KMVCCopyPixelBufferOptions, context, allocator, options);
}

float KMVisualContextGetExpectedReadAhead(KMVisualContext context) {
  // Stays 0 when there is no context or the component sets nothing.
  float seconds = 0;
  pass(KMVCGetExpectedReadAhead, context, &seconds);
  return seconds;
}

OSErr KMVisualContextGetPropertyInfo(KMVisualContext context, OSType propertyClass, OSType property,
                                     OSType* type, std::uint32_t* size, std::uint32_t* flags) {
  // Properties take the general calls for components, not those of visual contexts. Class,
  // identifier and addresses are not checked here, so the component has to judge them.
  return pass(KMGetComponentPropertyInfo, context, propertyClass, property, type, size, flags);
}

OSErr KMVisualContextGetProperty(KMVisualContext context, OSType propertyClass, OSType property,
                                 std::uint32_t size, void* value, std::uint32_t* sizeUsed) {
  return pass(KMGetComponentProperty, context, propertyClass, property, size, value, sizeUsed);
}

OSErr KMVisualContextSetProperty(KMVisualContext context, OSType propertyClass, OSType property,
                                 std::uint32_t size, const void* value) {
  return pass(KMSetComponentProperty, context, propertyClass, property, size, value);
}

OSErr KMVisualContextAddPropertyListener(KMVisualContext context, OSType propertyClass, OSType property,
                                         KMComponentPropertyListenerUPP listener, Word refCon) {
  return pass(KMVCAddVisualContextPropertyListener, context, propertyClass, property, listener, refCon);
}

// Takes the same four values as adding, since adding gives out nothing else by which to name a
// listener.
OSErr KMVisualContextRemovePropertyListener(KMVisualContext context, OSType propertyClass, OSType property,
                                            KMComponentPropertyListenerUPP listener, Word refCon) {
  return pass(KMVCRemoveVisualContextPropertyListener, context, propertyClass, property, listener, refCon);
}

// --- Callbacks

OSErr KMVisualContextSetImageAvailableCallback(KMVisualContext context,
                                               KMVisualContextImageAvailableCallback callback, Word refCon) {
  // This and the other setters of callbacks keep nothing in the context. The callback and its
  // refCon go to the component as they are, also when the callback is NULL.
  return pass(KMVCSetImageAvailableCallback, context, callback, refCon);
}

OSErr KMVisualContextSetIsNewImageAvailableCallback(KMVisualContext context,
                                                    KMVisualContextIsNewImageAvailableCallback callback,
                                                    Word refCon) {
  return pass(KMVCSetIsNewImageAvailableCallback, context, callback, refCon);
}

OSErr KMVisualContextSetGenerateImageCallback(KMVisualContext context,
                                              KMVisualContextGenerateImageCallback callback, Word refCon) {
  return pass(KMVCSetGenerateImageCallback, context, callback, refCon);
}

OSErr KMVisualContextSetGetAttributeCallback(KMVisualContext context,
                                             KMVisualContextGetAttributeCallback callback, Word refCon) {
  return pass(KMVCSetGetAttributeCallback, context, callback, refCon);
}

OSErr KMVisualContextSetAttributeChangedCallback(KMVisualContext context,
                                                 KMVisualContextAttributeChangedCallback callback,
                                                 Word refCon) {
  return pass(KMVCSetAttributeChangedCallback, context, callback, refCon);
}

// --- Graphs

OSErr KMVisualContextSetVisualGraph(KMVisualContext context, KMVisualGraph graph) {
  // Takes no reference to the graph here, and lets NULL through to the component.
  return pass(KMVCSetVisualGraph, context, graph);
}

KMVisualGraph KMVisualContextGetVisualGraph(KMVisualContext context) {
  // NULL is the answer for a missing context too, so callers cannot tell that from a context
  // without a graph.
  KMVisualGraph graph = nullptr;
  pass(KMVCGetVisualGraph, context, &graph);
  return graph;
}

void KMVCReportError() {}
