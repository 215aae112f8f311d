// Events to other programs, and records. The data of both is a head, then parts one behind the other: a name,
// a type, a size and the bytes.
#include <cstring>

#include "host/descriptors.h"
#include "host/errors.h"

namespace {

struct EventHead {
  Big<OSType> eventClass, id;
};
struct PartHead {
  Big<OSType> name, type;
  Big<std::uint32_t> size;
};
constexpr OSType targetPart = 'addr';

EventRecorder* recorder = nullptr;

std::string bytesOf(const VEDesc* descriptor) {
  const Size size = VEGetDescDataSize(descriptor);
  return size > 0 ? std::string(*descriptor->data, static_cast<std::size_t>(size)) : std::string();
}

Size firstPart(const VEDesc& whole) { return whole.type == 'evnt' ? sizeof(EventHead) : 0; }

// Goes to the next part and answers where it begins; -1 behind the last.
Size nextPart(const std::string& all, Size* place, PartHead* head) {
  const Size at = *place;
  if (at + static_cast<Size>(sizeof *head) > static_cast<Size>(all.size())) return -1;
  std::memcpy(head, all.data() + at, sizeof *head);
  *place = at + static_cast<Size>(sizeof *head) + static_cast<Size>(head->size.value());
  return at;
}

OSErr removePart(VEDesc* whole, OSType name) {
  const std::string all = bytesOf(whole);
  Size place = firstPart(*whole);
  PartHead head;
  for (Size at; (at = nextPart(all, &place, &head)) >= 0;) {
    if (head.name != name) continue;
    const std::string left =
        all.substr(0, static_cast<std::size_t>(at)) + all.substr(static_cast<std::size_t>(place));
    return QRMemPtrToXHand(left.data(), whole->data, static_cast<Size>(left.size()));
  }
  return noErr;
}

}  // namespace

OSErr VECreateVelmarEvent(OSType eventClass, OSType id, const VEDesc* target, std::int16_t, std::int32_t,
                          VEDesc* event) {
  const EventHead head{eventClass, id};
  const OSErr error = VECreateDesc('evnt', &head, sizeof head, event);
  return error == noErr && target ? VEPutParamDesc(event, targetPart, target) : error;
}

OSErr VECreateRecord(VEDesc* record) { return VECreateDesc('reco', nullptr, 0, record); }

OSErr VEPutParamPtr(VEDesc* event, OSType name, OSType type, const void* data, Size size) {
  return withoutExceptions([&]() -> OSErr {
    if (!event || !event->data || size < 0 || (size > 0 && !data)) return paramErr;
    OSErr error = removePart(event, name);
    const PartHead head{name, type, static_cast<std::uint32_t>(size)};
    if (error == noErr) error = QRMemPtrAndHand(&head, event->data, sizeof head);
    return error == noErr && size > 0 ? QRMemPtrAndHand(data, event->data, size) : error;
  });
}

OSErr VEPutParamDesc(VEDesc* event, OSType name, const VEDesc* value) {
  return withoutExceptions([&]() -> OSErr {
    if (!value) return paramErr;
    const std::string bytes = bytesOf(value);
    return VEPutParamPtr(event, name, value->type, bytes.data(), static_cast<Size>(bytes.size()));
  });
}

OSErr VESend(const VEDesc* event, VEDesc* reply, std::uint32_t, std::int16_t, std::int32_t) {
  return withoutExceptions([&]() -> OSErr {
    if (reply) *reply = {'null', nullptr};
    if (!event || event->type != 'evnt') return paramErr;
    if (!recorder) return noSuchProcessErr;
    const std::string all = bytesOf(event);
    EventHead first;
    std::memcpy(&first, all.data(), sizeof first);
    EventRecorder::Event sent{first.eventClass, first.id, {}, {}};
    Size place = sizeof first;
    PartHead head;
    for (Size at; (at = nextPart(all, &place, &head)) >= 0;) {
      std::string bytes = all.substr(static_cast<std::size_t>(at) + sizeof head, head.size);
      if (head.name == targetPart) {
        sent.target = std::move(bytes);
      } else {
        sent.parameters[head.name] = std::move(bytes);
      }
    }
    recorder->events.push_back(std::move(sent));
    return noErr;
  });
}

EventRecorder::EventRecorder() { recorder = this; }
EventRecorder::~EventRecorder() { recorder = nullptr; }
