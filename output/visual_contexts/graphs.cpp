// Visual graphs: a lock with a count of references.
#include <memory>

#include "host/mirel/runtime.h"
#include "host/mirel/string.h"
#include "kinemo/mutexes.h"
#include "kinemo/visual_contexts.h"

namespace {

// Provides a graph as a reference-counted object that holds nothing but a mutex. Creation makes
// the mutex, and the last release destroys it in the finalizer, so whoever works under the lock
// needs a reference until it is returned. The calls for processing and for configuring share this
// one mutex and so keep each other out.
struct Graph : MRObject {
  KMMLMutex* mutex;
};

void finalizeGraph(void* object) { KMMLDestroyMutex(static_cast<Graph*>(object)->mutex); }

MRStringRef describeGraph(MRTypeRef object) {
  return MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("KMVisualGraph 0x%p"), object);
}

KMMLMutex* mutexOf(KMVisualGraph graph) { return reinterpret_cast<Graph*>(graph)->mutex; }

}  // namespace

MRTypeID KMVisualGraphGetTypeID() {
  static constexpr MRRuntimeClass description{
      .name = "KMVisualGraph", .finalize = finalizeGraph, .copyDebugDescription = describeGraph};
  // Registered once, at the first call.
  static const MRTypeID type = MRRuntimeRegisterClass(&description);
  return type;
}

OSErr KMVisualGraphCreate(MRAllocatorRef allocator, KMVisualGraph* graph) {
  if (!graph) return paramErr;
  *graph = nullptr;
  auto* const created = createInstance<Graph>(allocator, KMVisualGraphGetTypeID());
  if (!created) return memFullErr;
  created->mutex = KMMLCreateMutex();
  // A graph is handed out only with its mutex, so the calls below need to check only the graph. On
  // failure the caller's address holds NULL.
  if (!created->mutex) {
    MRRelease(created);
    return memFullErr;
  }
  *graph = reinterpret_cast<KMVisualGraph>(created);
  return noErr;
}

KMVisualGraph KMVisualGraphRetain(KMVisualGraph graph) { return MRRetain(graph); }
void KMVisualGraphRelease(KMVisualGraph graph) { MRRelease(graph); }

void KMVisualGraphGrabProcessingMutex(KMVisualGraph graph) {
  // Without a graph there is nothing to lock, and the matching return does nothing either.
  if (graph) KMMLGrabMutex(mutexOf(graph));
}
void KMVisualGraphReturnProcessingMutex(KMVisualGraph graph) {
  if (graph) KMMLReturnMutex(mutexOf(graph));
}
// Grabbing this while holding the processing mutex takes the same mutex a second time.
void KMVisualGraphGrabConfiguringMutex(KMVisualGraph graph) { KMVisualGraphGrabProcessingMutex(graph); }
void KMVisualGraphReturnConfiguringMutex(KMVisualGraph graph) { KMVisualGraphReturnProcessingMutex(graph); }

void _DebugKMVisualGraphGrabProcessingMutex(KMVisualGraph graph) {
  // Works on the same mutex as the plain call, through the _Debug functions.
  if (graph) _DebugKMMLGrabMutex(mutexOf(graph));
}
void _DebugKMVisualGraphReturnProcessingMutex(KMVisualGraph graph) {
  if (graph) _DebugKMMLReturnMutex(mutexOf(graph));
}
void _DebugKMVisualGraphGrabConfiguringMutex(KMVisualGraph graph) {
  _DebugKMVisualGraphGrabProcessingMutex(graph);
}
void _DebugKMVisualGraphReturnConfiguringMutex(KMVisualGraph graph) {
  _DebugKMVisualGraphReturnProcessingMutex(graph);
}
