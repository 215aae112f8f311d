// The calls on one resource.
#include <algorithm>
#include <cstring>
#include <limits>

#include "host/memory/master.h"
#include "host/pascal_text.h"
#include "host/resources.h"
#include "host/resources/thread_files.h"

namespace {

using Link = ThreadResources::Link;

// A null name counts as an empty one.
std::string textOf(ConstStr255Param name) { return name ? stringOf(name) : std::string(); }

}  // namespace

OSErr LoadResource(Handle resource) {
  return runResourceCall(resource,
                         [](const Link& link, std::size_t place) { return link.file->load(place); });
}

OSErr ReleaseResource(Handle resource) {
  return runResourceCall(resource, [](const Link& link, std::size_t place) {
    // takeBack ends the file's hold on the handle and answers it, so that it can be disposed of
    // here. DetachResource does the same without disposing: the handle is then the caller's.
    return QRMemDisposeHandle(link.file->takeBack(place));
  });
}

OSErr DetachResource(Handle resource) {
  return runResourceCall(resource, [](const Link& link, std::size_t place) {
    link.file->takeBack(place);
    return noErr;
  });
}

std::int16_t HomeResFile(Handle resource) {
  // Stays -1 when the handle belongs to no resource.
  std::int16_t home = -1;
  runResourceCall(resource, [&](const Link& link, std::size_t) {
    home = link.reference;
    return noErr;
  });
  return home;
}

Size ResourceSizeOnDisk(Handle resource) {
  Size size = -1;
  runResourceCall(resource, [&](const Link& link, std::size_t place) {
    // The size of the record's bytes, which can differ from that of the handle until its changes
    // are collected.
    size = static_cast<Size>(link.file->resource(place).bytes.size());
    return noErr;
  });
  return size;
}

OSErr ReadPartialResource(Handle resource, Size offset, void* buffer, Size count) {
  return runResourceCall(resource, [&](const Link& link, std::size_t place) -> OSErr {
    if (offset < 0 || count < 0) return paramErr;
    const std::string& bytes = link.file->resource(place).bytes;
    // An offset past the end leaves 0 rather than a negative count. Of 10 bytes, 5 from offset 8
    // have 2 available: those two are copied and the answer is eofErr.
    const Size available = std::max<Size>(0, static_cast<Size>(bytes.size()) - offset);
    if (const Size read = std::min(count, available)) std::memcpy(buffer, bytes.data() + offset, read);
    return count <= available ? noErr : eofErr;
  });
}

OSErr WritePartialResource(Handle resource, Size offset, const void* bytes, Size count) {
  return runResourceChange(resource, [&](OpenResourceFile& file, std::size_t place) -> OSErr {
    if (offset < 0 || count < 0) return paramErr;
    // Added in 64 bits, where two non-negative sizes cannot overflow, and then held against the
    // 32-bit lengths of the file format.
    const std::uint64_t end = static_cast<std::uint64_t>(offset) + static_cast<std::uint64_t>(count);
    if (end > std::numeric_limits<std::uint32_t>::max()) return dskFulErr;
    file.collect(place);  // or the next update would put the handle's older contents over these
    std::string& contents = file.edit(place).bytes;
    // Writing never shortens the resource, and a gap is filled with zeros. Two bytes at offset 6
    // of a 4-byte resource make it 8 long, with bytes 4 and 5 zero.
    if (contents.size() < end) contents.resize(end);
    if (count > 0) std::memcpy(contents.data() + offset, bytes, static_cast<std::size_t>(count));
    return noErr;
  });
}

OSErr AddResource(Handle data, OSType type, std::int16_t id, ConstStr255Param name) {
  return runResourceCall([&](ThreadResources& thread) -> OSErr {
    if (!masterOf(data)) return nilHandleErr;
    const std::vector<Link> files = thread.searched();
    if (files.empty()) return resFNotFound;
    if (!files[0].file->writable) return permErr;
    // A handle stands for one resource only, since the other calls find the resource by its
    // handle. The whole chain is asked, not just the files being searched.
    for (const Link& link : thread.chain) {
      if (link.file->findHandle(data) != OpenResourceFile::none) return paramErr;
    }
    // The new resource goes to the current file. Its record starts without bytes, as the contents
    // are still in the handle.
    files[0].file->add(data, {type, id, 0, textOf(name), {}});
    return noErr;
  });
}

OSErr RemoveResource(Handle resource) {
  return runResourceChange(resource, [](OpenResourceFile& file, std::size_t place) {
    file.remove(place);
    return noErr;
  });
}

OSErr ChangedResource(Handle resource) {
  return runResourceChange(resource, [](OpenResourceFile& file, std::size_t place) {
    file.markChanged(place);
    return noErr;
  });
}

OSErr WriteResource(Handle resource) {
  return runResourceCall(resource,
                         [](const Link& link, std::size_t place) { return link.file->update(place); });
}

OSErr GetResInfo(Handle resource, std::int16_t* id, OSType* type, Str255 name) {
  return runResourceCall(resource, [&](const Link& link, std::size_t place) {
    const Resource& found = link.file->resource(place);
    // Each of the three results may be left out by passing null.
    if (id) *id = found.id;
    if (type) *type = found.type;
    if (name) copyText(found.name, name);
    return noErr;
  });
}

OSErr SetResInfo(Handle resource, std::int16_t id, ConstStr255Param name) {
  return runResourceChange(resource, [&](OpenResourceFile& file, std::size_t place) {
    // Made before the record is touched, so that running out of memory here changes neither the
    // number nor the name. A null name keeps the old one, while an empty one clears it.
    std::string newName = textOf(name);
    Resource& found = file.edit(place);
    found.id = id;
    if (name) found.name = std::move(newName);
    return noErr;
  });
}

std::int16_t GetResAttrs(Handle resource) {
  // 0 is also the answer on failure, so only the thread's error tells that apart from a resource
  // without attributes.
  std::int16_t attributes = 0;
  runResourceCall(resource, [&](const Link& link, std::size_t place) {
    attributes = static_cast<std::int16_t>(link.file->resource(place).attributes);
    return noErr;
  });
  return attributes;
}

OSErr SetResAttrs(Handle resource, std::int16_t attributes) {
  return runResourceChange(resource, [&](OpenResourceFile& file, std::size_t place) {
    // The cast undoes the one in GetResAttrs: 0x8000 is handed out as -32768 and comes back as
    // 0x8000.
    file.edit(place).attributes = static_cast<std::uint16_t>(attributes);
    return noErr;
  });
}
