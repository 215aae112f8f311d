// The list of components: what comes and goes, and who is found.
#include <algorithm>
#include <map>
#include <memory>

#include "host/lasting.h"
#include "host/memory.h"
#include "host/mutex.h"
#include "host/quorel/record.h"
#include "host/quorel/slots.h"
#include "host/resources/string_list.h"

namespace {

using Records = std::map<std::uint64_t, std::unique_ptr<ComponentRecord>>;  // in order of registration

struct Registry {
  Mutex lock;
  Records records GUARDED_BY(lock), gone GUARDED_BY(lock);  // calls to those that went may still go on
  // Goes up whenever a component of the type is added or taken away, so a caller can tell that a
  // list it has kept is out of date.
  std::map<OSType, std::uint32_t> seeds GUARDED_BY(lock);
  // The first component gets place 1, so a search that starts after 0 begins with it.
  std::uint64_t lastPlace GUARDED_BY(lock) = 0;
  std::uint32_t lastRank GUARDED_BY(lock) = 0;
};

// Never taken down: other threads may still look for components while the process ends.
Registry& registry() {
  static Lasting<Registry> only;
  return *only;
}

template <typename Visit>
void visitMatches(const ComponentDescription& wanted, Visit visit) {
  // Has to come before the lock, which addComponent takes for each component of a plug-in. The
  // lock is then held during every visit, so visit must not register or unregister anything.
  loadPlugIns();
  const Lock guard(registry().lock);
  for (const auto& [place, record] : registry().records) {
    if (record->matches(wanted)) visit(*record);
  }
}

}  // namespace

// Throws when memory is short and returns NULL when no number is free. The record goes into the
// map before it gets a number: if the map cannot grow, no slot is left that points to a freed
// record.
Component addComponent(const ComponentRegistration& registration) {
  auto record = std::make_unique<ComponentRecord>(registration);
  Registry& all = registry();
  const Lock guard(all.lock);
  ++all.seeds[record->description.type];
  record->place = ++all.lastPlace;
  ComponentRecord& added = *(all.records[all.lastPlace] = std::move(record));
  added.number = takeNumber(&added);
  if (added.number) return added.number;
  // Nobody has got a number for this record, so it may be freed, unlike those that were
  // registered.
  all.records.erase(added.place);
  return nullptr;
}

Component RegisterComponent(const ComponentRegistration& registration) {
  return withoutExceptions([&] {
    // Puts the plug-ins' components ahead of the caller's in the order, except when a plug-in
    // registers one while it is being loaded.
    loadPlugIns();
    return addComponent(registration);
  });
}

OSErr UnregisterComponent(Component component) {
  Registry& all = registry();
  const Lock guard(all.lock);
  ComponentRecord* record = recordOf(component);
  // An instance leads to the same record, but its number differs, so it cannot be used to take its
  // component away.
  if (!record || record->number != component) return invalidComponentErr;
  // The entry exists since addComponent, and find, unlike [], cannot need memory.
  ++all.seeds.find(record->description.type)->second;
  // The node moves as it is, without an allocation, and the record keeps its address. Open
  // instances have slots of their own that point to it, so they go on working; only the
  // component's number becomes invalid.
  all.gone.insert(all.records.extract(record->place));
  giveBackNumber(component);
  return noErr;
}

// Where a component stands, or stood: a list may be gone through while its components are taken away.
static std::uint64_t placeOf(Registry& all, Component component) REQUIRES(all.lock) {
  const ComponentRecord* record = recordOf(component);
  if (record && record->number == component) return record->place;
  // Numbers come back in time, so more than one record here may have had this one. The search from
  // the end finds the one that went last.
  const auto found = std::find_if(all.gone.rbegin(), all.gone.rend(),
                                  [&](const auto& each) { return each.second->number == component; });
  // An unknown number, or that of an instance, gets the last place, after which there is nothing:
  // the caller's walk ends instead of starting anew.
  return found == all.gone.rend() ? all.lastPlace : found->first;
}

Component FindNextComponent(Component after, const ComponentDescription* description) {
  return withoutExceptions([&]() -> Component {
    loadPlugIns();
    Registry& all = registry();
    const Lock guard(all.lock);
    // The walk goes by place and not by iterator, so it survives removals: if the component at
    // place 2 is taken away after it was returned, placeOf still gives 2 and the next candidate is
    // the one at place 3.
    for (auto at = all.records.upper_bound(after ? placeOf(all, after) : 0); at != all.records.end(); ++at) {
      if (at->second->matches(*description)) return at->second->number;
    }
    return nullptr;
  });
}

std::int32_t CountComponents(const ComponentDescription* description) {
  return withoutExceptionsOr<std::int32_t>(0, [&] {
    std::int32_t count = 0;
    visitMatches(*description, [&](const ComponentRecord&) { ++count; });
    return count;
  });
}

std::uint32_t GetComponentTypeModSeed(OSType type) {
  return withoutExceptions([&] {
    loadPlugIns();
    const Lock guard(registry().lock);
    // A type not seen before gets an entry with 0 here, which may need memory.
    return registry().seeds[type];
  });
}

OSErr SetDefaultComponent(Component component, std::int16_t flags) {
  const Lock guard(registry().lock);
  ComponentRecord* record = recordOf(component);
  if (!record) return invalidComponentErr;
  // The latest call gets the highest rank, so it wins over earlier ones without their marks being
  // cleared.
  record->defaultRank = ++registry().lastRank;
  record->defaultFlags = flags;
  return noErr;
}

OSErr OpenADefaultComponent(OSType type, OSType subtype, ComponentInstance* instance) {
  return withoutExceptions([&]() -> OSErr {
    Component best = nullptr;
    std::uint32_t bestRank = 0;
    visitMatches({type, subtype, 0, 0, 0}, [&](const ComponentRecord& record) {
      // When the caller names no subtype, a mark counts only if it was set with
      // defaultForAnySubtype.
      const bool isDefault = subtype != 0 || record.defaultFlags & defaultForAnySubtype;
      const std::uint32_t rank = isDefault ? record.defaultRank : 0;
      // An equal rank does not replace the earlier find, so without marks the component registered
      // first is taken. With ranks 0, 2 and 1 in order of registration, it is the second.
      if (best && rank <= bestRank) return;
      best = record.number;
      bestRank = rank;
    });
    // The lock is free again by now, so the component's open function may call the registry. When
    // nothing matched, best is NULL and the answer is invalidComponentErr.
    return OpenAComponent(best, instance);
  });
}

ComponentInstance OpenDefaultComponent(OSType type, OSType subtype) {
  ComponentInstance instance = nullptr;
  OpenADefaultComponent(type, subtype, &instance);
  return instance;
}

OSErr GetComponentInfo(Component component, ComponentDescription* description, Handle name) {
  return withoutExceptions([&]() -> OSErr {
    const ComponentRecord* record = recordOf(component);
    if (!record) return invalidComponentErr;
    if (description) {
      *description = record->description;
      // The caller gets the component's number in this field instead of a mask. It fits, as
      // numbers stay below 2^31.
      description->flagsMask = Word(record->number).to<std::uint32_t>();
    }
    if (!name) return noErr;
    // A length byte and then the characters. The record's constructor cuts names to 255 bytes, so
    // the length fits.
    const std::string text = static_cast<char>(record->name.size()) + record->name;
    return QRMemPtrToXHand(text.data(), name, static_cast<Size>(text.size()));
  });
}

std::uint32_t GetComponentVersion(Component component) {
  const ComponentRecord* record = recordOf(component);
  return record ? record->version : 0;
}

std::int32_t CountComponentInstances(Component component) {
  const ComponentRecord* record = recordOf(component);
  return record ? record->instanceCount.load() : 0;
}

// Needs no lock: a record's resources are filled in by its constructor and stay as they are, and
// the record is not freed, so the pointer remains valid.
static const std::string* findResource(Component component, OSType type, std::int16_t id) {
  const ComponentRecord* record = recordOf(component);
  if (!record) return nullptr;
  const auto found = std::find_if(record->resources.begin(), record->resources.end(),
                                  [&](const auto& each) { return each.type == type && each.id == id; });
  return found == record->resources.end() ? nullptr : &found->bytes;
}

OSErr GetComponentPublicResource(Component component, OSType type, std::int16_t id, Handle* resource) {
  *resource = nullptr;
  // Asked separately, because findResource returns NULL both for an unknown component and for a
  // missing resource.
  if (!recordOf(component)) return invalidComponentErr;
  const std::string* bytes = findResource(component, type, id);
  return bytes ? QRMemPtrToHand(bytes->data(), resource, static_cast<Size>(bytes->size())) : resNotFound;
}

OSErr GetComponentIndString(Component component, Str255 text, std::int16_t listId, std::int16_t index) {
  // The text is empty, not undefined, when the component or the list is not found.
  text[0] = 0;
  if (!recordOf(component)) return invalidComponentErr;
  const std::string* list = findResource(component, 'STR#', listId);
  return list && copyStringOfList(*list, index, text) ? noErr : resNotFound;
}

void SetComponentRefcon(Component component, Word value) {
  // The value belongs to the record, so a component and all its instances share it. An unknown
  // number is ignored.
  if (ComponentRecord* record = recordOf(component)) record->refcon = value.to<std::intptr_t>();
}

Word GetComponentRefcon(Component component) {
  const ComponentRecord* record = recordOf(component);
  return record ? Word(record->refcon.load()) : Word();
}

static std::atomic<std::uint32_t> managerFlags = 0;
std::uint32_t GetComponentMgrFlags() { return managerFlags; }
void SetComponentMgrFlags(std::uint32_t flags) { managerFlags = flags; }
