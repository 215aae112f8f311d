// Component messages: requests with named parameters.
//
// The sender makes a message, gives it parameters and sends it to a component. The component reads them in
// whatever type it likes, adds its results and replies. A message is a core object, retained and released
// like all of them, and belongs to one thread at a time.
//
// Properties travel as messages of class 'prop': with the identifier 'get ' or 'set ', the property's class
// and identifier in the parameter 'pspc', the new value in 'data' and the answer in 'rslt'. A component that
// knows no messages is asked through its component properties instead.
//
// A value is a type, a size and an address (see kinemo/values.h); '****' asks for whatever type is there.
// Every `context` is handed on and not looked at; pass 0. Addresses for answers may be NULL unless a call
// says otherwise. paramErr for what is no message.
#pragma once

#include "host/component_call.h"
#include "host/mirel/object.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"
#include "kinemo/values.h"

// How a parameter is kept.
enum ComponentMsgParamFlags : std::uint32_t {
  requestParameter = 0x1,     // goes when the reply is sent; without this and the next one it is set
  replyParameter = 0x2,       // stays
  parameterByPointer = 0x4,   // the bytes are not copied: they stay the caller's, and must last
  protectedParameter = 0x8,   // cannot be deleted alone: propertyIsReadOnly
  ownedParameter = 0x20,      // the message holds a reference or a copy of its own; it sets this itself
  coreObjectParameter = 0x40  // the value is a reference to a core object, which the message retains
};

// For reading: the buffer receives the address of the value in the message instead of a copy. It is good
// until the parameter changes.
inline constexpr std::uint32_t getByReference = 0x4;

struct ComponentMsgParam {
  OSType name, type;
  std::uint32_t size, flags;
  const void* value;
};

inline constexpr OSErr noSuchMessageAttribute = -2193;
inline constexpr OSErr noSuchParameter = -2197;
inline constexpr OSErr messageNotReplied = -2198;  // the component took the message without a reply
inline constexpr OSErr messageRepliedBefore = -2199;

struct OpaqueComponentMessageReplyProc;

extern "C" {

// ---- Making messages

// `parameters` may be NULL. The caller owns the message; after an error it is NULL.
OSErr CreateComponentMessage(ComponentMessage* message, Word context, MRAllocatorRef allocator,
                             OSType messageClass, OSType id, const ComponentMsgParam* parameters,
                             std::int32_t parameterCount, std::uint32_t flags);

// Makes it as good as new, for another request. After an error in a parameter those before it are set.
OSErr ResetComponentMessage(ComponentMessage message, Word context, OSType messageClass, OSType id,
                            const ComponentMsgParam* parameters, std::int32_t parameterCount,
                            std::uint32_t flags);

// ---- Parameters

// Adds a parameter or replaces the one of that name. Core objects are retained. The value types 'hndl',
// 'pict', 'text' and 'kmat' are handles, and the message takes a copy of them. After an error the old value
// is still there.
OSErr SetNamedComponentMessageParameter(ComponentMessage message, Word context, OSType name, OSType type,
                                        std::uint32_t size, const void* value, std::uint32_t flags);
// Several of them; the first error ends it.
OSErr SetNamedComponentMessageParameters(ComponentMessage message, Word context,
                                         const ComponentMsgParam* parameters, std::int32_t parameterCount);

// Reads a parameter, in another type if wanted. `actualType` and `actualSize` say what the buffer received.
// References and handles that are read belong to the caller, but a core object that was sent without
// coreObjectParameter stays its sender's. noSuchParameter; bufferTooSmall; unsupportedConversion; paramErr when a value that must be converted, or a handle, is wanted by reference.
OSErr GetNamedComponentMessageParameter(ComponentMessage message, Word context, OSType name, OSType wantType,
                                        std::uint32_t bufferSize, void* buffer, OSType* actualType,
                                        std::uint32_t* actualSize, std::uint32_t getFlags);
// The same by number, from 0. Deleting a parameter moves those behind it up, and the next one that is set
// takes its place.
OSErr GetIndexedComponentMessageParameter(ComponentMessage message, Word context, std::uint32_t index,
                                          OSType wantType, std::uint32_t bufferSize, void* buffer,
                                          OSType* actualType, std::uint32_t* actualSize,
                                          std::uint32_t getFlags);

// What is stored, and where. The value stays the message's.
OSErr GetNamedComponentMessageParameterInfo(ComponentMessage message, Word context, OSType name, OSType* type,
                                            std::uint32_t* size, const void** value);
OSErr GetIndexedComponentMessageParameterInfo(ComponentMessage message, Word context, std::uint32_t index,
                                              OSType* name, OSType* type, std::uint32_t* size,
                                              const void** value);

OSErr DeleteNamedComponentMessageParameter(ComponentMessage message, Word context, OSType name);
OSErr DeleteIndexedComponentMessageParameter(ComponentMessage message, Word context, std::uint32_t index);

// Counts the parameters whose flags under the mask are `flags`; with a mask of 0, all of them.
OSErr GetComponentMessageParamCount(ComponentMessage message, std::uint32_t* count, std::uint32_t flags,
                                    std::uint32_t flagsMask);

// ---- The message itself

// '_id_' and 'clas' ('code'), 'cont' (number of parameters, 'ui32'), 'err_' (status, 'ui32'), 'sent' (whether
// it was replied to, 'bool') and 'time' (seconds, 'doub'), read like parameters.
OSErr GetComponentMessageAttribute(ComponentMessage message, OSType attribute, OSType wantType,
                                   std::uint32_t bufferSize, void* buffer, OSType* actualType,
                                   std::uint32_t* actualSize, std::uint32_t getFlags);
OSErr GetComponentMessageClassAndID(ComponentMessage message, OSType* messageClass, OSType* id);

// These need an address. The time is that of the first sending, in seconds since the machine started.
OSErr GetComponentMessageTime(ComponentMessage message, double* seconds);
OSErr GetComponentMessageStatus(ComponentMessage message, std::int32_t* status);
OSErr GetComponentMessageReplyHasBeenSent(ComponentMessage message, bool* sent);

// Not supported: -4.
OSErr GetComponentMessageAttributesBulk(ComponentMessage message, ...);
OSErr ComponentMessageGetSpatialProperty(ComponentMessage message, ...);
OSErr ComponentMessageSetSpatialProperty(ComponentMessage message, ...);

// ---- Sending and replying

// Sends the message and waits for the reply, whose status is the answer. There are no replies later on: the
// procedure must be NULL, and the timeout counts for nothing.
std::int32_t SendComponentMessage(ComponentInstance instance, ComponentMessage message, Word context,
                                  OpaqueComponentMessageReplyProc* reply, double timeout);

// For the receiver. The request's parameters go, the reply's stay. messageRepliedBefore the second time.
OSErr ReplyComponentMessage(ComponentMessage message, Word context, std::int32_t status);

// ---- Properties of components, in any type. By reference only a value that the component itself keeps.

std::int32_t SetComponentPropertyAsType(ComponentInstance instance, Word context, OSType propertyClass,
                                        OSType property, OSType type, std::uint32_t size, const void* value,
                                        std::uint32_t flags);
std::int32_t GetComponentPropertyAsType(ComponentInstance instance, Word context, OSType propertyClass,
                                        OSType property, OSType wantType, std::uint32_t bufferSize,
                                        void* buffer, OSType* actualType, std::uint32_t* actualSize,
                                        std::uint32_t getFlags);

// Several properties at once: each entry receives its own result, and the call answers 0. A get also leaves
// the type and size that were delivered.
struct ComponentPropertyEntry {
  OSType propertyClass, property, type;
  std::uint32_t size;
  std::uint32_t flags;  // of the parameter for a set, for reading in a get
  void* value;
  std::int32_t result;
};
OSErr SetComponentPropertiesBulk(ComponentInstance instance, Word context, ComponentPropertyEntry* entries,
                                 std::int32_t count);
OSErr GetComponentPropertiesBulk(ComponentInstance instance, Word context, ComponentPropertyEntry* entries,
                                 std::int32_t count);

// ---- For developers

// Print a message, or only its parameters, in pieces; the text of a piece has no closing zero. Without a
// procedure they go to standard output. For one thread at a time.
using ComponentMessageOutputProc = void (*)(const char* text, std::int32_t length);
OSErr _ComponentMessagePrintMessage(ComponentMessage message, Word context,
                                    ComponentMessageOutputProc output);
OSErr _ComponentMessagePrintParams(ComponentMessage message, Word context, ComponentMessageOutputProc output);

}  // extern "C"
