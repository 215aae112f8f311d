// The record behind a component message, for the files that build on it. The calls are in kinemo/messages.h.
#pragma once

#include "dataobjects/coercion/sources.h"
#include "kinemo/messages.h"

// Set on every stored parameter, beside the flags of its setter.
inline constexpr std::uint32_t storedParameter = 0x40000000;

// A parameter's value lies behind this record: its bytes, or the caller's address when it is held by pointer.
struct alignas(std::max_align_t) ThingMessageParam {
  OSType type;
  std::uint32_t size, flags;

  bool isByPointer() const { return flags & parameterByPointer; }
  // Whether the value is a handle that belongs to the message: readers get one of their own.
  bool isOwnedHandle() const {
    return (flags & ownedParameter) && !(flags & coreObjectParameter) && isHandleType(type);
  }
  // Whether it is a core object that readers retain.
  bool isCoreObject() const { return (flags & coreObjectParameter) && size == sizeof(MRTypeRef); }
  char* area() { return reinterpret_cast<char*>(this + 1); }
  const void* value() { return isByPointer() ? *reinterpret_cast<const void**>(area()) : area(); }
};

// Parameters keep their place until they are removed; the next new one takes the first free place.
struct MessageSlot {
  OSType name;
  ThingMessageParam* parameter;  // NULL: free
};

struct ThingMessagePriv {
  Word self;  // the record's own address
  OSType messageClass = 0, id = 0;
  double time = 0;  // of the first sending
  std::int32_t status = 0;
  std::uint32_t flags = 0;  // of the creator
  bool isReplied = false;
  MRAllocatorRef allocator = nullptr;
  MessageSlot* slots = nullptr;
  std::uint32_t slotCount = 0;
  std::uint32_t parameterCount = 0;
};

// NULL for what is no message.
ThingMessagePriv* messageRecord(ComponentMessage message);

// The parameter of that name, or NULL.
ThingMessageParam* findParameter(const ThingMessagePriv& message, OSType name);
// The parameter at an index, counted over those that are there; its name too, if wanted.
ThingMessageParam* parameterAt(const ThingMessagePriv& message, std::uint32_t index, OSType* name);

// Ends a hold on a core object, a handle or an atom container. NULL and other types need nothing.
void letGoOfReference(OSType type, bool isCoreObject, Word reference);

// Whether reading a parameter in a type gave out the sender's own reference, without a hold or copy for the
// reader.
bool isReadParameterPassedOn(ComponentMessage message, OSType name, OSType type);

// For whoever has read a parameter in a type and is done with the value: lets go of a reference that was made
// or retained for the reader. A handle that the sender keeps was only passed on, and stays.
void letGoOfReadParameter(ComponentMessage message, OSType name, OSType type, const void* value);

// Marks the message as replied and removes the parameters of the request.
[[nodiscard]] OSErr replyToMessage(ThingMessagePriv* message, std::int32_t status);
