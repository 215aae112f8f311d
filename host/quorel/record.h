// What the registry keeps of a component. A record is never freed, so a call may go on while its component is
// taken away.
#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "host/components.h"

// Finds a component's function by its selector. Selectors of an interface lie close together, so their low
// bits spread them well.
class OperationTable {
 public:
  explicit OperationTable(std::span<const ComponentOperation> operations);
  ComponentFunction find(std::int16_t selector) const {
    for (std::size_t i = static_cast<std::uint16_t>(selector) & mask_;; i = (i + 1) & mask_) {
      if (!entries_[i].function || entries_[i].selector == selector) return entries_[i].function;
    }
  }

 private:
  std::size_t mask_;
  std::vector<ComponentOperation> entries_;  // never full
};

struct ComponentRecord {
  struct Resource {
    OSType type;
    std::int16_t id;
    std::string bytes;
  };

  explicit ComponentRecord(const ComponentRegistration& registration);
  bool matches(const ComponentDescription& wanted) const;

  const ComponentDescription description;
  const std::uint32_t version;
  const std::string name;
  const OperationTable operations;
  std::vector<Resource> resources;

  Component number = nullptr;
  std::atomic<std::int32_t> instanceCount = 0;
  std::atomic<std::intptr_t> refcon = 0;
  std::atomic<bool> hasThrown = false;

  // Under the registry's lock:
  std::uint64_t place = 0;        // in the order of registration
  std::uint32_t defaultRank = 0;  // 0: not marked; the highest counts
  std::int16_t defaultFlags = 0;
};

// The record behind a component or an instance, or NULL.
ComponentRecord* recordOf(Component component);

// What RegisterComponent does when the plug-ins are there. It throws when memory is short.
Component addComponent(const ComponentRegistration& registration);

// Loads the plug-ins, once. Returns at once for the thread that is just doing it.
void loadPlugIns();
