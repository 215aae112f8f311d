// The items of one storage format of a metadata object, whatever they are kept in.
#pragma once

#include <cstring>

#include "metadata/metadata_object.h"

// A key as a client gives it.
class MetaDataKey {
 public:
  MetaDataKey(OSType keyFormat, const void* key, std::uint32_t size)
      : format(keyFormat), bytes_(static_cast<const char*>(key)), size_(key ? size : 0) {
    OSType code = 0;
    if ((format == 'udta' || format == 'tnsk') && readCode(&code) == noErr) storedCode_ = code;
  }
  MetaDataKey(const MetaDataKey&) = delete;
  MetaDataKey& operator=(const MetaDataKey&) = delete;

  const OSType format;
  bool isGiven() const { return size_ > 0; }
  // paramErr for a key that is no code.
  [[nodiscard]] OSErr readCode(OSType* code) const {
    if (size_ != sizeof *code) return paramErr;
    std::memcpy(code, bytes_, sizeof *code);
    return noErr;
  }
  // As it is stored in a table of keys.
  std::string_view text() const {
    return storedCode_ != 0 ? asBytes(storedCode_) : std::string_view(bytes_, size_);
  }

 private:
  const char* bytes_;
  std::uint32_t size_;
  Big<OSType> storedCode_;
};

// A property that was read. Small values lie in the record itself.
struct ItemProperty {
  OSType type = 0;
  std::uint32_t flags = metaDataPropertyReadable;
  std::string_view bytes;
  OSErr error = noErr;  // why there is no value, although its size is known
  char small[16] = {};

  ItemProperty() = default;
  ItemProperty(const ItemProperty&) = delete;
  ItemProperty& operator=(const ItemProperty&) = delete;

  template <typename Value>
  void set(OSType valueType, const Value& value) {
    static_assert(sizeof value <= sizeof small);
    type = valueType;
    std::memcpy(small, &value, sizeof value);
    bytes = {small, sizeof value};
  }
  // With its closing zero; an empty name has no bytes.
  void setLocale(const std::string& name) {
    type = 'cstr';
    bytes = {small, name.empty() ? 0 : name.copy(small, sizeof small - 1) + 1};
  }
};

// Each kind of store knows which key formats it understands: badKeyFormat for others. A code that no common
// key has is never an item's key.
class ItemStore {
 public:
  virtual ~ItemStore() = default;

  [[nodiscard]] virtual OSErr next(ItemNumber previous, const MetaDataKey& key, ItemNumber* item) = 0;
  [[nodiscard]] virtual OSErr count(const MetaDataKey& key, std::uint32_t* count) = 0;
  // The value may come without an address: an item of user data is then empty, any other only takes the size.
  [[nodiscard]] virtual OSErr add(const MetaDataKey& key, const MetaDataItemValue& value,
                                  ItemNumber* item) = 0;
  [[nodiscard]] virtual OSErr set(ItemNumber item, const MetaDataItemValue& value) = 0;
  [[nodiscard]] virtual OSErr remove(ItemNumber item) = 0;
  [[nodiscard]] virtual OSErr removeAll(const MetaDataKey& key) = 0;
  // Tells the size in any case, and copies what the storage format lets a buffer of this size have.
  [[nodiscard]] virtual OSErr copyValue(ItemNumber item, void* buffer, std::uint32_t size,
                                        std::uint32_t* actualSize) = 0;

  // noSuchProperty for one that these items do not have.
  [[nodiscard]] virtual OSErr readProperty(ItemNumber item, OSType property, ItemProperty* value) = 0;
  // Only for properties that say that they can be written.
  [[nodiscard]] virtual OSErr writeProperty(ItemNumber item, OSType property, const void* value,
                                            std::uint32_t size) = 0;
};

// Reads a value of fixed size; paramErr when it has another one.
template <typename Value>
[[nodiscard]] OSErr readValue(const void* bytes, std::uint32_t size, Value* value) {
  if (!bytes || size != sizeof *value) return paramErr;
  std::memcpy(value, bytes, sizeof *value);
  return noErr;
}
