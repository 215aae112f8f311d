// The items of the storage formats 'mdta' and 'tnrs', which differ in how their containers name them.
#pragma once

#include "metadata/item_store.h"

// Carries out the whole ItemStore interface on one container, but leaves three steps to the
// subclasses: which items a key means (choose), how a new item gets its key (insert) and which
// properties describe that key (readKeyProperty). It stays abstract until a subclass supplies all
// three.
class ContainerItems : public ItemStore {
 public:
  ContainerItems(KMMDContainer& container, OSType storageFormat)
      : container_(container), storageFormat_(storageFormat) {}

  [[nodiscard]] OSErr next(ItemNumber previous, const MetaDataKey& key, ItemNumber* item) override;
  [[nodiscard]] OSErr count(const MetaDataKey& key, std::uint32_t* count) override;
  [[nodiscard]] OSErr add(const MetaDataKey& key, const MetaDataItemValue& value, ItemNumber* item) override;
  [[nodiscard]] OSErr set(ItemNumber item, const MetaDataItemValue& value) override;
  [[nodiscard]] OSErr remove(ItemNumber item) override;
  [[nodiscard]] OSErr removeAll(const MetaDataKey& key) override;
  [[nodiscard]] OSErr copyValue(ItemNumber item, void* buffer, std::uint32_t size,
                                std::uint32_t* actualSize) override;
  [[nodiscard]] OSErr readProperty(ItemNumber item, OSType property, ItemProperty* value) override;
  [[nodiscard]] OSErr writeProperty(ItemNumber item, OSType property, const void* value,
                                    std::uint32_t size) override;

 protected:
  // noSuchMetaDataItem for a common key that the storage format has no word for.
  [[nodiscard]] virtual OSErr choose(const MetaDataKey& key, ItemChoice* choice) = 0;
  // Gets the key but no value, so the value has to be stored in a step of its own.
  [[nodiscard]] virtual OSErr insert(const MetaDataKey& key, ItemNumber* item) = 0;
  [[nodiscard]] virtual OSErr readKeyProperty(ItemNumber item, OSType property, ItemProperty* value) = 0;

  // Held by reference and not owned: the container must outlive this object.
  KMMDContainer& container_;
  const OSType storageFormat_;

 private:
  // The items to look at.
  [[nodiscard]] OSErr chooseToRead(const MetaDataKey& key, const ItemChoice** choice);
};

// The storage format comes from the caller here, while TunaraItems fixes its own.
class KeyTableItems : public ContainerItems {
 public:
  KeyTableItems(KMMDContainer& container, OSType storageFormat) : ContainerItems(container, storageFormat) {}

 private:
  // Private, as in TunaraItems: these steps are reached through the virtual calls of the base
  // class.
  [[nodiscard]] OSErr choose(const MetaDataKey& key, ItemChoice* choice) override;
  [[nodiscard]] OSErr insert(const MetaDataKey& key, ItemNumber* item) override;
  [[nodiscard]] OSErr readKeyProperty(ItemNumber item, OSType property, ItemProperty* value) override;
};

class TunaraItems : public ContainerItems {
 public:
  explicit TunaraItems(KMMDContainer& container) : ContainerItems(container, 'tnrs') {}
  // Replaces the version of ContainerItems, also for calls through an ItemStore reference; the
  // other steps of the interface are inherited unchanged.
  [[nodiscard]] OSErr removeAll(const MetaDataKey& key) override;

 private:
  [[nodiscard]] OSErr choose(const MetaDataKey& key, ItemChoice* choice) override;
  [[nodiscard]] OSErr insert(const MetaDataKey& key, ItemNumber* item) override;
  [[nodiscard]] OSErr readKeyProperty(ItemNumber item, OSType property, ItemProperty* value) override;
};
