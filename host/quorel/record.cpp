/*
 * Builds a component's record and its selector table from the registration, and compares records
 * with a wanted description.
 */
#include "host/quorel/record.h"

#include <bit>

#include "host/quorel/slots.h"

// The size is a power of two, so that & mask_ wraps around, and more than twice the count, so that
// find meets a free entry and stops: 3 operations give bit_ceil(7) = 8 entries.
OperationTable::OperationTable(std::span<const ComponentOperation> operations)
    : mask_(std::bit_ceil(2 * operations.size() + 1) - 1), entries_(mask_ + 1) {
  for (const ComponentOperation& operation : operations) {
    std::size_t i = static_cast<std::uint16_t>(operation.selector) & mask_;
    while (entries_[i].function) i = (i + 1) & mask_;
    entries_[i] = operation;
  }
}

ComponentRecord::ComponentRecord(const ComponentRegistration& registration)
    : description(registration.description),
      version(registration.version),
      name(registration.name.substr(0, 255)),
      operations(registration.operations) {
  for (const ComponentResource& resource : registration.resources) {
    resources.push_back({resource.type, resource.id, std::string(resource.bytes)});
  }
}

bool ComponentRecord::matches(const ComponentDescription& wanted) const {
  const auto fits = [](OSType asked, OSType is) { return asked == 0 || asked == is; };
  // A code of 0 accepts anything, and flags count only where flagsMask has a bit.
  return fits(wanted.type, description.type) && fits(wanted.subtype, description.subtype) &&
         fits(wanted.manufacturer, description.manufacturer) &&
         ((wanted.flags ^ description.flags) & wanted.flagsMask) == 0;
}

ComponentRecord* recordOf(Component component) { return lookUp(component).record; }
