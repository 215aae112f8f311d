// Properties of objects as tables: a row says what one property is, and how it is read and set. What every
// Info, Get and Set call checks is checked here.
#pragma once

#include <cstring>
#include <initializer_list>
#include <span>
#include <type_traits>

#include "kinemo/errors.h"
#include "kinemo/properties.h"

struct PropertyInfo {
  OSType type;
  std::uint32_t size, flags;
};

// A request to read a value. The buffer has room for what the property's information says.
template <typename Owner>
struct ReadOf {
  Owner owner;
  OSType propertyClass, property;
  std::uint32_t size;
  void* value;
  std::uint32_t* sizeUsed;  // may be NULL

  // These succeed; they answer it for those that end with them.
  template <typename T>
  OSErr put(T answer) const {
    std::memcpy(value, static_cast<const void*>(&answer), sizeof answer);
    return noErr;
  }
  // Also tells the size.
  template <typename T>
  OSErr answer(T answer) const {
    if (sizeUsed) *sizeUsed = sizeof answer;
    return put(answer);
  }
};

// A request to set a value of the property's size.
template <typename Owner>
struct WriteOf {
  Owner owner;
  OSType propertyClass, property;
  std::uint32_t size;
  const void* value;

  template <typename T>
  T as() const {
    if constexpr (std::is_same_v<T, bool>) {
      return as<std::uint8_t>() != 0;
    } else {
      T result;
      std::memcpy(static_cast<void*>(&result), value, sizeof result);
      return result;
    }
  }
  bool isTrue() const { return as<bool>(); }
};

template <typename Owner>
struct PropertyRow {
  OSType propertyClass, property;  // property 0: all others of the class
  PropertyInfo info;
  OSErr (*get)(const ReadOf<Owner>& read);
  OSErr (*set)(const WriteOf<Owner>& write);
  bool notifiesItself = false;     // else the listeners are told after every successful set
  bool valueMayBeMissing = false;  // for setting, NULL will do
  // Puts right what depends on the object; `info` comes filled from the row.
  OSErr (*inform)(Owner owner, OSType property, PropertyInfo* info) = nullptr;
  bool takesAnySize = false;
};

// In what the calls of some objects differ.
struct PropertyRules {
  OSErr notReadable = propertyNotAvailable;
  OSErr wrongSize = bufferTooSmall;
  bool takesLongerValues = false;  // than the property has
  bool accessComesFirst = false;   // where the size is wrong as well
};

inline constexpr std::uint32_t readOnly = propertyIsReadable,
                               readWrite = propertyIsReadable | propertyIsWritable,
                               newObject = propertyIsRetained | propertyIsObject;

template <typename Owner>
using PropertyTables = std::initializer_list<std::span<const PropertyRow<Owner>>>;

template <typename Owner>
const PropertyRow<Owner>* findProperty(PropertyTables<Owner> tables, OSType propertyClass, OSType property) {
  for (const auto& table : tables) {
    for (const PropertyRow<Owner>& row : table) {
      if (row.propertyClass == propertyClass && (row.property == property || row.property == 0)) return &row;
    }
  }
  return nullptr;
}

// The calls below take the row that was found, or NULL for a property that is not there.
template <typename Owner>
[[nodiscard]] OSErr informOfProperty(const PropertyRow<Owner>* row, Owner owner, OSType property,
                                     PropertyInfo* info) {
  if (!row) return noSuchProperty;
  *info = row->info;
  return row->inform ? row->inform(owner, property, info) : OSErr{noErr};
}

// For the Info calls, where each address may be NULL.
template <typename Owner>
[[nodiscard]] OSErr getPropertyInfo(const PropertyRow<Owner>* row, Owner owner, OSType property, OSType* type,
                                    std::uint32_t* size, std::uint32_t* flags) {
  PropertyInfo info{};
  if (const OSErr error = informOfProperty(row, owner, property, &info)) return error;
  if (type) *type = info.type;
  if (size) *size = info.size;
  if (flags) *flags = info.flags;
  return noErr;
}

template <typename Owner>
[[nodiscard]] OSErr getProperty(const PropertyRow<Owner>* row, const ReadOf<Owner>& read,
                                const PropertyRules& rules = {}) {
  PropertyInfo info{};
  if (const OSErr error = informOfProperty(row, read.owner, read.property, &info)) return error;
  const bool isReadable = info.flags & propertyIsReadable;
  if (read.size < info.size && (isReadable || !rules.accessComesFirst)) return rules.wrongSize;
  if (!isReadable) return rules.notReadable;
  if (!row->get) return noSuchProperty;
  return read.value ? row->get(read) : OSErr{paramErr};
}

// `tell(owner, class, property)` reaches the listeners. It comes last, since they may dispose of the owner.
template <typename Owner, typename Tell>
[[nodiscard]] OSErr setProperty(const PropertyRow<Owner>* row, const WriteOf<Owner>& write, Tell tell,
                                const PropertyRules& rules = {}) {
  PropertyInfo info{};
  if (const OSErr error = informOfProperty(row, write.owner, write.property, &info)) return error;
  const bool isWritable = info.flags & propertyIsWritable;
  const bool fits =
      row->takesAnySize || write.size == info.size || (rules.takesLongerValues && write.size > info.size);
  if (!fits && (isWritable || !rules.accessComesFirst)) return rules.wrongSize;
  if (!isWritable) return propertyIsReadOnly;
  if (!row->set) return noSuchProperty;
  if (!write.value && !row->valueMayBeMissing) return paramErr;
  const OSErr error = row->set(write);
  if (error == noErr && info.flags & propertyNotifies && !row->notifiesItself) {
    tell(write.owner, write.propertyClass, write.property);
  }
  return error;
}
