// What the properties of sessions and those of their options have in common.
#pragma once

#include <type_traits>
#include <utility>

#include "dataobjects/property_table.h"

inline constexpr PropertyRules ofSessions{.wrongSize = badPropertySize};

// Nobody listens to changes of them.
inline constexpr auto tellNobody = [](auto...) {};

// One that is a field in the `values` of options.
template <typename Options, auto field>
constexpr PropertyRow<Options> valueProperty(OSType propertyClass, OSType property, OSType type) {
  using Value = std::remove_cvref_t<decltype(std::declval<Options>()->values.*field)>;
  return {propertyClass,
          property,
          {type, sizeof(Value), readWrite},
          [](const ReadOf<Options>& read) { return read.answer(read.owner->values.*field); },
          [](const WriteOf<Options>& write) {
            write.owner->values.*field = write.template as<Value>();
            return OSErr{noErr};
          }};
}
