// What stands behind a visual context.
//
// A context joins two sides: one that puts images in and answers when it is asked for them, and one that
// takes them out and hears when there are new ones. Everything here may happen on any thread. Callbacks run
// under no lock.
#pragma once

#include <array>
#include <memory>

#include "host/mirel/dictionary.h"
#include "host/mirel/owned.h"
#include "host/mutex.h"
#include "kinemo/visual_contexts.h"
#include "wanted_images.h"

// A procedure of one of the two sides.
template <typename Procedure>
struct Callback {
  Procedure procedure = nullptr;
  Word refCon;
  bool isClients = false;

  // NULL only takes away what the same side has set. A client says just that he wants none.
  void set(Procedure other, Word itsRefCon) {
    const bool isForAny = isClients && itsRefCon == Word{};
    if (!other && itsRefCon != refCon && !isForAny) return;
    procedure = other;
    refCon = other ? itsRefCon : Word{};
  }
};

class VisualContext {
 public:
  explicit VisualContext(OSType subtype) : subtype_(subtype) {}

  [[nodiscard]] OSErr initialize(KMVisualContext self, MRDictionaryRef attributes);
  MRStringRef describe();

  [[nodiscard]] OSErr getAttribute(MRStringRef key, MRTypeRef* value);
  [[nodiscard]] OSErr setAttribute(MRStringRef key, MRTypeRef value);
  // Tells the side that puts images in.
  void attributeChanged(MRStringRef key);

  bool isNewImageAvailable(const VITimeStamp* time);
  [[nodiscard]] OSErr copyImage(MRAllocatorRef allocator, const VITimeStamp* time, VIPixelBufferRef* image);
  // Tells the side that takes them out.
  void newImageAvailable(const VITimeStamp* time);

  template <typename Procedure>
  void setCallback(Callback<Procedure> VisualContext::*callback, Procedure procedure, Word refCon) {
    const Lock lock(mutex_);
    (this->*callback).set(procedure, refCon);
  }

  KMVisualGraph graph();
  void setGraph(KMVisualGraph graph);

  Callback<KMVisualContextImageAvailableCallback> imageAvailable{.isClients = true};
  Callback<KMVisualContextIsNewImageAvailableCallback> isNewImage;
  Callback<KMVisualContextGenerateImageCallback> generateImage;
  Callback<KMVisualContextGetAttributeCallback> getsAttribute;
  Callback<KMVisualContextAttributeChangedCallback> hearsOfAttributes;

 private:
  template <typename Procedure>
  Callback<Procedure> current(const Callback<Procedure>& callback) {
    const Lock lock(mutex_);
    return callback;
  }
  Owned<MRTypeRef> ownAttribute(MRStringRef key);
  Owned<MRDictionaryRef> wantedBuffers();
  // What is to be seen when there is no image.
  [[nodiscard]] OSErr copyBackground(VIPixelBufferRef* image);
  bool passesImagesOn() const { return subtype_ == 'port'; }

  const OSType subtype_;
  KMVisualContext self_ = nullptr;  // not retained: this goes with it

  Mutex mutex_;  // guards the callbacks too
  Owned<MRDictionaryRef> attributes_ GUARDED_BY(mutex_);
  Owned<KMVisualGraph> graph_ GUARDED_BY(mutex_);
  Owned<MRTypeRef> lastMovieTime_ GUARDED_BY(mutex_);
  WantedImages images_;
  // Whoever asks for an attribute does not retain it, while others may change it: the last answers are kept.
  std::array<Owned<MRTypeRef>, 32> answers_ GUARDED_BY(mutex_);
  std::size_t nextAnswer_ GUARDED_BY(mutex_) = 0;
};
