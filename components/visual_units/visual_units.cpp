// Visual units: what happens to images on their way into a visual context.
#include <array>

#include "host/errors.h"
#include "kinds.h"
#include "kinemo/calls/standard.h"
#include "kinemo/calls/visual_context.h"
#include "shared/whole_call.h"

namespace {

// The place in this list counts: open takes the first kind whose subtype fits, and registerAll
// gives each kind the operations table of the same index.
const UnitKind* const kinds[] = {&imageQueues, &worldQueues, &adjustments, &fields, &compositors};

// Looks up the subtype that the instance was opened for and makes the unit of that kind. The
// instance storage gets a bare pointer, while addUnit receives the unit itself. A subtype that no
// kind has ends in paramErr, with no storage set.
OSErr open(Word, ComponentInstance instance) {
  ComponentDescription description{};
  if (const OSErr error = GetComponentInfo(instance, &description, nullptr)) return error;
  for (const UnitKind* const kind : kinds) {
    if (kind->subtype != description.subtype) continue;
    auto unit = kind->make(instance);
    // The pointer has to be taken here, before the move below leaves `unit` empty.
    SetComponentInstanceStorage(instance, unit.get());
    addUnit(instance, std::move(unit));
    return noErr;
  }
  return paramErr;
}

// The unit closes itself while it is still listed under its instance. After removeUnit, which
// undoes the addUnit of open, it must not be used.
OSErr close(Unit* unit, ComponentInstance instance) {
  unit->close();
  removeUnit(instance);
  return noErr;
}

OSErr initialize(Word) { return noErr; }
OSErr setOutput(Unit* unit, KMVisualContext context) { return unit->connect(context); }
OSErr createInput(Unit* unit, KMVisualContext* context) { return unit->createInput(context); }
OSErr releaseInput(Unit* unit, KMVisualContext context) {
  unit->releaseInput(context);
  return noErr;
}
OSErr getOutput(Unit* unit, KMVisualContext* context) {
  *context = unit->output();
  return noErr;
}
OSErr isNewImageAvailable(Unit* unit, const VITimeStamp* time, bool* answer) {
  if (!answer) return paramErr;
  *answer = unit->hasNewImage(time);
  return noErr;
}
// The caller's image is written on failure too, with whatever `made` holds by then, so a caller
// has to go by the error.
OSErr generateImage(Unit* unit, Word, const VITimeStamp* time, VIPixelBufferRef* image) {
  if (!image) return paramErr;
  Image made;
  const OSErr error = unit->makeImage(time, &made);
  *image = made.give();
  return error;
}
OSErr newImageAvailable(Unit* unit, const VITimeStamp* time) {
  unit->tellOfImage(time);
  return noErr;
}
OSErr attributeChanged(Unit* unit, MRStringRef key) {
  unit->tellOfAttribute(key);
  return noErr;
}
OSErr getAttribute(Unit* unit, MRStringRef key, MRTypeRef* value) { return unit->getAttribute(key, value); }
OSErr setPortProperty(Unit* unit, KMVisualContext port, OSType propertyClass, OSType property,
                      std::uint32_t size, const void* value) {
  return unit->setPortProperty(port, propertyClass, property, size, value);
}
OSErr setProperty(Unit* unit, OSType propertyClass, OSType property, std::uint32_t size, const void* value) {
  return unit->setProperty(propertyClass, property, size, value);
}
OSErr getProperty(Unit* unit, OSType propertyClass, OSType property, std::uint32_t size, void* value,
                  std::uint32_t* sizeUsed) {
  return unit->getProperty(propertyClass, property, size, value, sizeUsed);
}

// What all kinds have in common. registerAll copies these in front of the operations that a kind
// brings itself.
constexpr ComponentOperation operations[] = {
    {openComponentSelector, receiveCall<open>},
    {closeComponentSelector, receiveCall<close>},
    {KMVUInitializeSelector, receiveCall<initialize>},
    {KMVUSetOutputVisualContextSelector, receiveCall<setOutput>},
    {KMVUCreateInputVisualContextSelector, receiveWhole<createInput>},
    {KMVUReleaseInputVisualContextSelector, receiveCall<releaseInput>},
    {KMVUIsNewImageAvailableSelector, receiveCall<isNewImageAvailable>},
    {KMVUGenerateImageSelector, receiveCall<generateImage>},
    {KMVUNewImageAvailableSelector, receiveCall<newImageAvailable>},
    {KMVUGetOutputVisualContextSelector, receiveWhole<getOutput>},
    {KMVUPortSetPropertySelector, receiveCall<setPortProperty>},
    {KMVUAttributeChangedSelector, receiveCall<attributeChanged>},
    {KMVUGetAttributeSelector, receiveCall<getAttribute>},
    {KMSetComponentPropertySelector, receiveCall<setProperty>},
    {KMGetComponentPropertySelector, receiveCall<getProperty>},
};

using Operations = std::vector<ComponentOperation>;

std::vector<ComponentRegistration> registerAll() {
  // Never destroyed, so the tables that the registrations refer to stay valid until the process
  // ends.
  static auto& tables = *new std::array<Operations, std::size(kinds)>;
  std::vector<ComponentRegistration> all;
  for (std::size_t i = 0; i < std::size(kinds); ++i) {
    const UnitKind& kind = *kinds[i];
    // A table must be complete before its registration is made, because a later insert could move
    // the operations elsewhere.
    tables[i].assign(std::begin(operations), std::end(operations));
    tables[i].insert(tables[i].end(), kind.operations.begin(), kind.operations.end());
    all.push_back({{'kmvu', kind.subtype, 'vlmr', componentIsThreadSafe, 0}, 1, kind.name, tables[i], {}});
  }
  return all;
}

}  // namespace

// The first call builds the registrations and later calls return the same array. It is never
// freed, so a caller may hold on to the pointer. `count` must not be NULL.
const ComponentRegistration* haldenComponents(std::size_t* count) {
  static const auto& registrations = *new std::vector<ComponentRegistration>(registerAll());
  *count = registrations.size();
  return registrations.data();
}
