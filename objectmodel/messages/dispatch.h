// How a message travels through the object tree.
#pragma once

#include "objectmodel/tree/token_table.h"

// A message that is only made when somebody is there to get it.
struct MessageDescription {
  Word context;
  MRAllocatorRef allocator;
  OSType messageClass, id;
  const ComponentMsgParam* parameters;
  std::int32_t parameterCount;
};

// Beside MessageFlags: the target itself does not get the message.
inline constexpr std::uint32_t messageIsNotification = 0x1000;

// Sends either a message that there is, whose own attributes then say how it travels, or a described one.
[[nodiscard]] OSErr DispatchMessage(const ObjectRecord& target, ComponentMessage message,
                                    std::uint32_t flags);
[[nodiscard]] OSErr DispatchMessage(const ObjectRecord& target, const MessageDescription& description,
                                    std::uint32_t flags);
