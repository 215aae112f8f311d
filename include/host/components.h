// Components: finding, opening and calling plug-ins by type, subtype and manufacturer.
//
// The first call loads the shared objects (*.so) in the Components folders of the host and the user, by name.
// Those that cannot be loaded are named in the log and passed over. All calls may be made on any thread.
#pragma once

#include <span>
#include <string_view>

#include "host/component_call.h"
#include "host/errors.h"
#include "host/types.h"

struct ComponentDescription {
  OSType type, subtype, manufacturer;  // 0 in a search: any
  std::uint32_t flags, flagsMask;      // in a search only the flags under the mask count
};

inline constexpr std::uint32_t componentIsThreadSafe = 0x10000000;
inline constexpr std::uint32_t componentIsMissingSoftware = 0x20000000;  // stands for a plug-in to download

// ---- What a component consists of

struct ComponentOperation {
  std::int16_t selector;
  ComponentFunction function;
};

// Selectors that the registry itself sends. Both get the instance as their parameter and answer an error,
// and a component needs neither. One that fails to open is not closed.
inline constexpr std::int16_t openComponentSelector = -1;
inline constexpr std::int16_t closeComponentSelector = -2;

// Bytes that can be read without opening the component, as they would lie in a resource file (big-endian).
struct ComponentResource {
  OSType type;
  std::int16_t id;
  std::string_view bytes;
};

struct ComponentRegistration {
  ComponentDescription description;
  std::uint32_t version;
  std::string_view name;
  std::span<const ComponentOperation> operations;
  std::span<const ComponentResource> resources;
};

// A plug-in defines this function and answers an array of registrations:
//   const ComponentRegistration* haldenComponents(std::size_t* count)
extern "C" __attribute__((visibility("default"))) const ComponentRegistration* haldenComponents(
    std::size_t* count);

// Does for one registration what loading a plug-in does. The registry copies it. NULL when there is no room.
Component RegisterComponent(const ComponentRegistration& registration);

// Takes a component away. Its open instances live on until they are closed.
OSErr UnregisterComponent(Component component);

// ---- Finding and asking. Calls that ask about a component also take an instance of it.

// The next match in order of registration, or NULL; `after` NULL begins with the first.
Component FindNextComponent(Component after, const ComponentDescription* description);
std::int32_t CountComponents(const ComponentDescription* description);

// The field flagsMask receives the component's own number, so it equals the argument exactly when that is a
// component and not an instance. The name arrives in an existing handle (or NULL), length byte first.
OSErr GetComponentInfo(Component component, ComponentDescription* description, Handle name);
bool isOpenInstance(Word value);

std::uint32_t GetComponentVersion(Component component);
inline std::uint32_t CallComponentVersion(Component component) { return GetComponentVersion(component); }
bool CallComponentCanDo(ComponentInstance instance, std::int16_t selector);
std::int32_t CountComponentInstances(Component component);

// A number that changes whenever a component of the type comes or goes.
std::uint32_t GetComponentTypeModSeed(OSType type);

// The component's resource as a new handle; resNotFound.
OSErr GetComponentPublicResource(Component component, OSType type, std::int16_t id, Handle* resource);

// A string, counted from 1, of the component's resource 'STR#' of this ID; empty and resNotFound without.
OSErr GetComponentIndString(Component component, Str255 text, std::int16_t listId, std::int16_t index);
inline OSErr GetComponentPublicIndString(Component component, Str255 text, std::int16_t listId,
                                         std::int16_t index) {
  return GetComponentIndString(component, text, listId, index);
}

// A word that belongs to whoever uses the component, shared by all its instances. 0 at first.
void SetComponentRefcon(Component component, Word value);
Word GetComponentRefcon(Component component);

// How the registry searches, in this process. 0x1: also for components that are usually passed over.
std::uint32_t GetComponentMgrFlags();
void SetComponentMgrFlags(std::uint32_t flags);

// ---- Opening

// In mode 1 this thread opens only components with `componentIsThreadSafe`; others answer
// componentNotThreadSafeErr. 0 at first.
std::int32_t QRGetComponentsThreadMode();
void QRSetComponentsThreadMode(std::int32_t mode);

// An error of the component's own open function comes back unchanged, and there is no instance then.
OSErr OpenAComponent(Component component, ComponentInstance* instance);
ComponentInstance OpenComponent(Component component);
OSErr CloseComponent(ComponentInstance instance);

// Opens the component of the type and subtype (0 for any) that was marked as the default, else the first.
OSErr OpenADefaultComponent(OSType type, OSType subtype, ComponentInstance* instance);
ComponentInstance OpenDefaultComponent(OSType type, OSType subtype);

// Marks a component as the default for its type and subtype; with `defaultForAnySubtype` also where any
// subtype will do. The last one marked counts.
inline constexpr std::int16_t defaultForAnySubtype = 4;
OSErr SetDefaultComponent(Component component, std::int16_t flags);

// ---- For the component behind an instance

// The word that its functions get with every call. 0 at first.
void SetComponentInstanceStorage(ComponentInstance instance, Word storage);

// What the component last set, 0 at first; invalidComponentErr when it is no open instance.
OSErr GetComponentInstanceError(ComponentInstance instance);
void SetComponentInstanceError(ComponentInstance instance, OSErr error);

// Keeps an instance and closes it at the end. `out()` is for calls that answer a new one.
class OwnedInstance {
 public:
  OwnedInstance() = default;
  explicit OwnedInstance(ComponentInstance instance) : instance_(instance) {}
  OwnedInstance(OwnedInstance&& other) noexcept : instance_(other.release()) {}
  OwnedInstance& operator=(OwnedInstance&& other) noexcept {
    reset(other.release());
    return *this;
  }
  ~OwnedInstance() { reset(); }

  operator ComponentInstance() const { return instance_; }
  operator Word() const { return instance_; }
  ComponentInstance release() {
    ComponentInstance instance = instance_;
    instance_ = nullptr;
    return instance;
  }
  void reset(ComponentInstance instance = nullptr) {
    ComponentInstance old = release();
    instance_ = instance;
    if (old) CloseComponent(old);
  }
  ComponentInstance* out() {
    reset();
    return &instance_;
  }

 private:
  ComponentInstance instance_ = nullptr;
};
