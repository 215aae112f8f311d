// What visual units of all kinds share.
//
// A unit puts images into its output context, which asks for them on any thread: by the unit's number, so
// that it finds nothing once the unit is closed. Most units make their images from those that arrive in their
// inputs, contexts of their own that pass everything on. A unit's lock is never held while it calls others.
#pragma once

#include <memory>
#include <vector>

#include "host/mirel/owned.h"
#include "host/mutex.h"
#include "kinemo/visual_contexts.h"

using Image = Owned<VIPixelBufferRef>;

class Unit : public std::enable_shared_from_this<Unit> {
 public:
  explicit Unit(ComponentInstance self) : self_(self) {}
  Unit(const Unit&) = delete;
  Unit& operator=(const Unit&) = delete;
  virtual ~Unit() = default;

  // The image to be seen at a time, or none.
  [[nodiscard]] virtual OSErr makeImage(const VITimeStamp* time, Image* image) = 0;
  // Whether that is another one than the last that was made.
  virtual bool hasNewImage(const VITimeStamp* time) = 0;

  // NULL disconnects the unit.
  OSErr connect(KMVisualContext output);
  Owned<KMVisualContext> output() const;
  [[nodiscard]] OSErr createInput(KMVisualContext* input);
  virtual void releaseInput(KMVisualContext input);
  // Takes the unit out of all contexts, which others may keep.
  virtual void close();

  // To the output, which may be NULL now.
  void tellOfImage(const VITimeStamp* time);
  [[nodiscard]] OSErr getAttribute(MRStringRef key, MRTypeRef* value) const;
  // To the inputs.
  void tellOfAttribute(MRStringRef key);

  [[nodiscard]] virtual OSErr setProperty(OSType, OSType, std::uint32_t, const void*);
  [[nodiscard]] virtual OSErr getProperty(OSType, OSType, std::uint32_t, void*, std::uint32_t*);
  [[nodiscard]] virtual OSErr setPortProperty(KMVisualContext, OSType, OSType, std::uint32_t, const void*);

 protected:
  // The context that images come from; one that has none must make its own.
  Owned<KMVisualContext> firstInput() const;
  virtual void wasConnected() {}

  mutable Mutex mutex_;

 private:
  const ComponentInstance self_;
  Owned<KMVisualContext> output_ GUARDED_BY(mutex_);
  std::vector<Owned<KMVisualContext>> inputs_ GUARDED_BY(mutex_);
};

// The unit behind an instance; NULL when it is closed.
std::shared_ptr<Unit> findUnit(ComponentInstance instance);
void addUnit(ComponentInstance instance, std::shared_ptr<Unit> unit);
void removeUnit(ComponentInstance instance);
