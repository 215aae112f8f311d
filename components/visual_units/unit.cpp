/*
 * Ties units to the contexts around them. An output context asks its unit for images and tells it
 * of changed attributes, which the unit passes on to its inputs; an input tells the unit of new
 * images and asks it for attributes, and both go on to the output. Callbacks carry the instance
 * and look it up in units, so addUnit() has to come before they can do anything.
 */
#include "unit.h"

#include <algorithm>
#include <map>
#include <utility>

#include "host/errors.h"
#include "host/lasting.h"
#include "kinemo/errors.h"

namespace {

Mutex unitsMutex;
Lasting<std::map<ComponentInstance, std::shared_ptr<Unit>>> units GUARDED_BY(unitsMutex);

// What contexts call. Their reference constant is the unit's number.

OSErr generateForContext(KMVisualContext, MRAllocatorRef, const VITimeStamp* time, VIPixelBufferRef* image,
                         Word unit) {
  // The shared pointer keeps the unit alive until the call ends, even if removeUnit() runs
  // meanwhile.
  const auto found = findUnit(unit.to<ComponentInstance>());
  if (!found) return noErr;
  Image made;
  const OSErr error = withoutExceptions([&] { return found->makeImage(time, &made); });
  *image = made.give();
  return error;
}

bool isNewForContext(KMVisualContext, const VITimeStamp* time, Word unit) {
  const auto found = findUnit(unit.to<ComponentInstance>());
  return found && found->hasNewImage(time);
}

void contextAttributeChanged(KMVisualContext, MRStringRef key, Word unit) {
  if (const auto found = findUnit(unit.to<ComponentInstance>())) found->tellOfAttribute(key);
}

void imageAvailable(KMVisualContext, const VITimeStamp* time, Word unit) {
  if (const auto found = findUnit(unit.to<ComponentInstance>())) found->tellOfImage(time);
}

OSErr getContextAttribute(KMVisualContext, MRStringRef key, MRTypeRef* value, Word unit) {
  const auto found = findUnit(unit.to<ComponentInstance>());
  return found ? found->getAttribute(key, value) : OSErr{noErr};
}

// A context shows what the unit sends that was connected to it last. The others leave it alone.
bool isLastOf(KMVisualContext context, ComponentInstance unit, bool isConnected) {
  static Lasting<std::map<KMVisualContext, ComponentInstance>> last;
  const Lock lock(unitsMutex);
  if (isConnected) return (*last)[context] = unit, true;
  const auto found = last->find(context);
  // If unit A is connected to a context and then B, the entry names B. When A is disconnected
  // later, this answers false and B's callbacks stay.
  if (found == last->end() || found->second != unit) return false;
  last->erase(found);
  return true;
}

void setOutputCallbacks(KMVisualContext context, ComponentInstance unit, bool areSet) {
  if (!isLastOf(context, unit, areSet)) return;
  KMVisualContextSetGenerateImageCallback(context, areSet ? generateForContext : nullptr, unit);
  KMVisualContextSetIsNewImageAvailableCallback(context, areSet ? isNewForContext : nullptr, unit);
  KMVisualContextSetAttributeChangedCallback(context, areSet ? contextAttributeChanged : nullptr, unit);
}

// Needs no isLastOf(), as a unit sets these just on contexts that it made itself.
void setInputCallbacks(KMVisualContext context, ComponentInstance unit, bool areSet) {
  KMVisualContextSetImageAvailableCallback(context, areSet ? imageAvailable : nullptr, unit);
  KMVisualContextSetGetAttributeCallback(context, areSet ? getContextAttribute : nullptr, unit);
}

}  // namespace

std::shared_ptr<Unit> findUnit(ComponentInstance instance) {
  const Lock lock(unitsMutex);
  const auto found = units->find(instance);
  return found == units->end() ? nullptr : found->second;
}

void addUnit(ComponentInstance instance, std::shared_ptr<Unit> unit) {
  const Lock lock(unitsMutex);
  (*units)[instance] = std::move(unit);
}

// Just forgets the unit; close() is what takes it out of its contexts.
void removeUnit(ComponentInstance instance) {
  std::shared_ptr<Unit> unit;  // goes after the lock
  const Lock lock(unitsMutex);
  const auto found = units->find(instance);
  if (found == units->end()) return;
  unit = std::move(found->second);
  units->erase(found);
}

// --- Contexts

OSErr Unit::connect(KMVisualContext output) {
  auto old = Owned<KMVisualContext>::retained(output);
  {
    const Lock lock(mutex_);
    std::swap(output_, old);
  }
  // When the same context is connected again, its callbacks stay in place throughout.
  if (old && old != output) setOutputCallbacks(old, self_, false);
  if (!output) return noErr;
  // Comes before the callbacks are set, so that the unit is ready when the context first asks.
  wasConnected();
  setOutputCallbacks(output, self_, true);
  return noErr;
}

Owned<KMVisualContext> Unit::output() const {
  const Lock lock(mutex_);
  return output_;
}

Owned<KMVisualContext> Unit::firstInput() const {
  const Lock lock(mutex_);
  return inputs_.empty() ? Owned<KMVisualContext>() : inputs_.front();
}

OSErr Unit::createInput(KMVisualContext* input) {
  Owned<KMVisualContext> made;
  *input = nullptr;
  if (const OSErr error = KMVisualContextCreate(nullptr, 'port', made.out())) return error;
  // Set before the caller gets the context, so that its first image already reaches
  // imageAvailable().
  setInputCallbacks(made, self_, true);
  {
    const Lock lock(mutex_);
    inputs_.push_back(made);
  }
  *input = made.give();
  return noErr;
}

void Unit::releaseInput(KMVisualContext input) {
  Owned<KMVisualContext> released;
  {
    const Lock lock(mutex_);
    const auto found = std::find(inputs_.begin(), inputs_.end(), input);
    // A context that is no input of this unit keeps its callbacks.
    if (found == inputs_.end()) return;
    released = std::move(*found);
    inputs_.erase(found);
  }
  setInputCallbacks(released, self_, false);
}

// The output goes first, so that its callbacks are off before the inputs go. The loop ends because
// releaseInput() takes the input out of inputs_: an override has to call this class's method, or
// firstInput() would answer the same context forever.
void Unit::close() {
  connect(nullptr);
  while (const Owned<KMVisualContext> input = firstInput()) releaseInput(input);
}

void Unit::tellOfImage(const VITimeStamp* time) {
  if (const Owned<KMVisualContext> context = output()) KMVisualContextNewImageAvailable(context, time);
}

OSErr Unit::getAttribute(MRStringRef key, MRTypeRef* value) const {
  if (!value) return paramErr;
  *value = nullptr;
  const Owned<KMVisualContext> context = output();
  // Without an output the answer is noErr and a NULL value.
  return context ? KMVisualContextGetAttribute(context, key, value) : OSErr{noErr};
}

void Unit::tellOfAttribute(MRStringRef key) {
  std::vector<Owned<KMVisualContext>> inputs;
  {
    const Lock lock(mutex_);
    // A copy, as contexts are called without the lock and an input may be released meanwhile.
    inputs = inputs_;
  }
  for (const KMVisualContext each : inputs) KMVisualContextAttributeChanged(each, key);
}

// --- Without properties of its own

OSErr Unit::setProperty(OSType, OSType, std::uint32_t, const void*) { return noSuchProperty; }
OSErr Unit::getProperty(OSType, OSType, std::uint32_t, void*, std::uint32_t*) { return noSuchProperty; }
OSErr Unit::setPortProperty(KMVisualContext, OSType, OSType, std::uint32_t, const void*) {
  return noSuchProperty;
}
