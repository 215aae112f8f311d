// Descriptors: typed bytes, lists of them, and events that programs send to each other.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "host/memory.h"
#include "host/types.h"

struct VEDesc {
  OSType type;  // 'null': nothing, 'list': a list
  Handle data;  // belongs to the descriptor
};

OSErr VECreateDesc(OSType type, const void* data, Size size, VEDesc* out);
void VEDisposeDesc(VEDesc* descriptor);
Size VEGetDescDataSize(const VEDesc* descriptor);
// At most so many bytes.
OSErr VEGetDescData(const VEDesc* descriptor, void* data, Size size);

OSErr VECreateList(VEDesc* list);
OSErr VECountItems(const VEDesc* list, std::int32_t* count);
// Index 0 adds at the end.
OSErr VEPutDesc(VEDesc* list, std::int32_t index, const VEDesc* item);
// A copy of an item, counted from 1, as this type: files go from 'fss ' to 'fsrf' and back. The keyword may
// be NULL. descriptorTypeErr: not in this type; descriptorNotFoundErr: no such item.
OSErr VEGetNthDesc(const VEDesc* list, std::int32_t index, OSType type, OSType* keyword, VEDesc* out);
inline constexpr OSErr descriptorTypeErr = -1700, descriptorNotFoundErr = -1701;

// --- Events to other programs. This host runs none: sending answers noSuchProcessErr.
//
// The target is a descriptor: 'sign' with a program's four-character signature, or 'psn ' with its process. A
// record names its parts like an event its parameters, and begins as VECreateRecord makes it.

inline constexpr OSErr noSuchProcessErr = -600;
OSErr VECreateVelmarEvent(OSType eventClass, OSType id, const VEDesc* target, std::int16_t returnID,
                          std::int32_t transaction, VEDesc* event);
OSErr VESend(const VEDesc* event, VEDesc* reply, std::uint32_t mode, std::int16_t priority,
             std::int32_t timeout);
OSErr VECreateRecord(VEDesc* record);
// Adds a part to an event or a record, or replaces it.
OSErr VEPutParamDesc(VEDesc* event, OSType name, const VEDesc* value);
OSErr VEPutParamPtr(VEDesc* event, OSType name, OSType type, const void* data, Size size);

// Disposes of a descriptor at the end.
class OwnedDesc {
 public:
  OwnedDesc() = default;
  ~OwnedDesc() { VEDisposeDesc(&descriptor_); }
  OwnedDesc(const OwnedDesc&) = delete;
  OwnedDesc& operator=(const OwnedDesc&) = delete;

  VEDesc* operator&() { return &descriptor_; }
  const VEDesc* operator&() const { return &descriptor_; }

 private:
  VEDesc descriptor_{'null', nullptr};
};

// For tests: while it lives, events arrive here and sending succeeds.
class EventRecorder {
 public:
  struct Event {
    OSType eventClass, id;
    std::string target;                        // the bytes of its descriptor
    std::map<OSType, std::string> parameters;  // the bytes of each
  };

  EventRecorder();
  ~EventRecorder();
  EventRecorder(const EventRecorder&) = delete;
  EventRecorder& operator=(const EventRecorder&) = delete;

  std::vector<Event> events;
};
