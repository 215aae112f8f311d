// Looking up a child by a message.
#pragma once

#include "kinemo/object_navigation.h"

// Which child: `name` is for the form 'name', `number` for the others.
struct ChildQuery {
  OSType childClass, subclass, form;
  std::uint32_t number;
  const char* name;
  std::uint32_t nameLength;
};
[[nodiscard]] OSErr findChild(KMObjectToken* child, KMObjectToken object, const ChildQuery& query);

// KMGetObjectProperty for whoever wants to know the type: '****' leaves the value as it is.
[[nodiscard]] OSErr getObjectProperty(KMObjectToken object, OSType propertyClass, OSType property,
                                      OSType type, void* buffer, std::uint32_t bufferSize, OSType* actualType,
                                      std::uint32_t* actualSize,
                                      const ComponentMsgParam* parameters = nullptr,
                                      std::int32_t parameterCount = 0);
