// The items of the storage format 'udta': those of a list of user data, and each text by itself where an item
// has texts.
#pragma once

#include "host/text.h"
#include "metadata/item_store.h"
#include "metadata/user_data.h"

class UserDataItems : public ItemStore {
 public:
  // `names` keeps which number stands for what.
  UserDataItems(UserData list, UserDataItemNames& names) : list_(list), names_(names) {}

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

 private:
  // The type that a key stands for, 0 for all. noSuchMetaDataItem for a common key that user data has no type
  // for.
  [[nodiscard]] static OSErr readType(const MetaDataKey& key, OSType* type);
  // The language of an item's text behind another one's, or of the first text. False when there is none.
  bool nextLanguage(const UserDataItemName& current, bool first, std::int16_t* language) const;
  // The same for whoever goes through the texts: none comes twice.
  bool nextText(UserDataItemName* name) const;
  // Goes on to the text or item behind this one; number 0 stands before the first item of its type. False at
  // the end.
  bool advance(UserDataItemName* name, bool staysInType) const;

  [[nodiscard]] OSErr read(const UserDataItemName& name, std::string_view* value) const;
  // What is too long for a text is refused, and nothing has changed.
  [[nodiscard]] OSErr write(const UserDataItemName& name, std::string_view value);
  // Puts a text in place of the one that has the name, under a language code, or the packed code of the same
  // language when the encoding of the classic one cannot hold it. badMetaDataValue, and nothing has changed,
  // when another text has that code.
  [[nodiscard]] OSErr put(UserDataItemName& name, std::int16_t language, std::string_view text,
                          TextEncoding encoding);
  [[nodiscard]] OSErr moveText(UserDataItemName& name, std::int16_t language);
  // Puts a text into the first item of its type, in place of the one in the same language.
  [[nodiscard]] OSErr addText(UserDataItemName& name, const MetaDataItemValue& value);

  const UserDataLock list_;
  UserDataItemNames& names_;
};
