// The presets of an exporter. Its resource 'stgp' 1, if there is one, says where the list of them is for each
// kind of processor; else it is 'stg#' 1.
#include <cstring>

#include "editing/export_dialog/exporter_settings.h"
#include "host/pascal_text.h"
#include "host/system.h"

namespace {

// The type and id in the head name the list that is used when no entry fits the processor.
struct ListChoice {
  Big<std::uint32_t> reserved;
  Big<OSType> type;
  Big<std::int16_t> id, count;
  struct Entry {
    Big<std::uint32_t> reserved;
    Big<OSType> type;
    Big<std::int16_t> id, processor;
  };
};
struct List {
  Big<std::uint32_t> reserved, count;
  struct Entry {
    Big<std::uint32_t> reserved;
    Big<std::int32_t> id;
    Big<std::uint32_t> flags;
    Big<OSType> type;
    Big<std::int16_t> resource, reserved2, names, name;
  };
};
// Both are copied straight out of the resource's bytes, so padding would shift every field behind
// it.
static_assert(sizeof(ListChoice::Entry) == 12 && sizeof(List::Entry) == 24);

// The records behind the head. A count that is larger than the data has is no reason to read on.
template <typename Head, typename Each>
void forEachEntry(Handle resource, Each each) {
  const auto size = static_cast<std::size_t>(QRMemGetHandleSize(resource));
  Head head;
  if (size < sizeof head) return;
  std::memcpy(&head, *resource, sizeof head);
  // A List of 56 bytes has room for (56 - 8) / 24 = 2 entries, even if its count says 5.
  const std::size_t room = (size - sizeof head) / sizeof(typename Head::Entry);
  // Compared in 64 bits with a sign: a negative count in a ListChoice ends the loop at once, and a
  // large one in a List does not turn negative.
  for (std::size_t i = 0; i < room && static_cast<std::int64_t>(i) < head.count; ++i) {
    typename Head::Entry entry;
    // Copied out, and from the handle's present address each time, because `each` may call what
    // moves memory.
    std::memcpy(&entry, *resource + sizeof head + i * sizeof entry, sizeof entry);
    each(entry);
  }
}

OwnedHandle resourceOf(Component exporter, OSType type, std::int16_t id) {
  OwnedHandle resource;
  // Callers need to test only the handle, whatever the error was.
  if (GetComponentPublicResource(exporter, type, id, resource.out()) != noErr) resource.reset();
  return resource;
}

OwnedHandle findList(Component exporter) {
  OSType type = 'stg#';
  std::int16_t id = 1;
  const OwnedHandle choice = resourceOf(exporter, 'stgp', 1);
  if (choice && QRMemGetHandleSize(choice) >= static_cast<Size>(sizeof(ListChoice))) {
    // Also the processor that is assumed when the system does not tell.
    std::uint32_t processor = 1;
    if (Gestalt('sysa', &processor) != noErr) processor = 1;
    ListChoice head;
    std::memcpy(&head, *choice, sizeof head);
    type = head.type;
    id = head.id;
    forEachEntry<ListChoice>(choice, [&](const ListChoice::Entry& entry) {
      // The search does not stop at a match, so of several entries for one processor the last
      // counts.
      if (static_cast<std::uint32_t>(+entry.processor) != processor) return;
      type = entry.type;
      id = entry.id;
    });
  }
  return resourceOf(exporter, type, id);
}

}  // namespace

std::vector<ExporterPreset> presetsOf(Component exporter) {
  std::vector<ExporterPreset> presets;
  const OwnedHandle list = findList(exporter);
  if (!list) return presets;
  forEachEntry<List>(list, [&](const List::Entry& entry) {
    constexpr std::uint32_t isLine = 1;
    Str255 name{};
    // A line keeps the empty name.
    if (!(entry.flags & isLine)) GetComponentPublicIndString(exporter, name, entry.names, entry.name);
    presets.push_back({entry.id, (entry.flags & isLine) != 0, entry.type, entry.resource, stringOf(name)});
  });
  return presets;
}

OwnedHandle settingsOf(Component exporter, const ExporterPreset& preset) {
  return resourceOf(exporter, preset.type, preset.resource);
}
