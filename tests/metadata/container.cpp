/*
 * Checks the container functions in two ways: by the exact bytes of the atom after a change, and
 * by what items, keys and values give when they are read back. Expected atoms are put together
 * from the inside out by small helpers, so their sizes follow from their contents, except where a
 * test wants damage. A test takes a new container or one made from such bytes, changes it through
 * item numbers, and compares container->atom or the values of the items joined in their order.
 */
#include "metadata/container.h"
#include "tests/support/bytes.h"

#include <gtest/gtest.h>

namespace {

// The constructor with a count is needed, since a literal of null characters would end at the
// first of them and give an empty string.
const std::string zero(4, '\0');

// The count is written as given and not derived from the contents, so a damaged table can claim
// two keys and hold one.
std::string numbered(OSType type, std::uint32_t number, const std::string& contents = "") {
  return atom(type, zero + bigEndian(number) + contents);
}
std::string handler(OSType type) { return atom('hdlr', zero + zero + bigEndian(type) + zero + zero + zero); }
// The size counts itself and the namespace, so "title" gets 5 + 8 = 13.
std::string key(const std::string& name, OSType nameSpace = 'mdta') {
  return bigEndian(static_cast<std::uint32_t>(name.size() + 8)) + bigEndian(nameSpace) + name;
}
// Country and language are sixteen bits each and fill one word, the country first. Both are zero
// until a value gets a locale.
std::string value(std::uint32_t dataType, const std::string& bytes, std::uint16_t country = 0,
                  std::uint16_t language = 0) {
  return atom('data', bigEndian(dataType) + bigEndian(country) + bigEndian(language) + bytes);
}

// The handle goes out of scope on return, so the tests use the container without it.
OwnedContainer containerOf(const std::string& bytes) {
  OwnedContainer container;
  OwnedHandle handle = handleOf(bytes);
  EXPECT_EQ(KMMDContainerNewFromHandle(handle, &container), noErr);
  return container;
}
OwnedContainer newContainer() {
  OwnedContainer container;
  EXPECT_EQ(KMMDContainerNew('mdta', &container), noErr);
  return container;
}

// Index 0 puts the item behind the others and index 1 in front of them. Its first value then gets
// data type 1, which is why expected atoms have value(1, ...).
ItemNumber add(KMMDContainer& container, const std::string& name, const std::string& bytes,
               std::int32_t index = 0) {
  ItemNumber item = 0;
  EXPECT_EQ(KMMetaDataContainerInsertItemAtIndex(container, index, 'mdta', name, &item), noErr);
  EXPECT_EQ(KMMDItemAddInlineValueAtom(container, item, 1, 1, bytes.data(),
                                       static_cast<std::uint32_t>(bytes.size())),
            noErr);
  return item;
}
// An error comes back as its number in text, so one comparison covers both cases: a removed item
// reads as "-2174".
std::string read(const KMMDContainer& container, ItemNumber item, std::int32_t index = 1) {
  std::string_view bytes;
  const OSErr error = KMMDValueGetValue(container, item, index, &bytes);
  return error == noErr ? std::string(bytes) : std::to_string(error);
}
// Walks from item 0, each call taking the last item and giving the next, until there is an error
// or item 0 again. Only the first value of an item is read, and each is followed by a space, also
// the last. The default choice takes every item.
std::string all(KMMDContainer& container, const ItemChoice& choice = {}) {
  std::string text;
  ItemNumber item = 0;
  while (KMMDContainerGetNextItem(container, item, choice, &item) == noErr && item) {
    text += read(container, item) + " ";
  }
  return text;
}

}  // namespace

TEST(MetaDataContainer, BuildsTheAtom) {
  const OwnedContainer container = newContainer();
  EXPECT_EQ(contentsOf(container->atom), atom('meta', handler('mdta')));
  const ItemNumber first = add(*container, "title", "one");
  const ItemNumber second = add(*container, "author", "two");
  add(*container, "title", "zero", 1);
  // Both titles share key 1, because the table holds a name once and in the order of first use.
  // The atom type of an item is its place in that table.
  EXPECT_EQ(contentsOf(container->atom),
            atom('meta', handler('mdta') + numbered('keys', 2, key("title") + key("author")) +
                             atom('ilst', atom(1, value(1, "zero")) + atom(1, value(1, "one")) +
                                              atom(2, value(1, "two")))));

  // Whatever else changes, an item keeps its number, and nobody else gets it.
  EXPECT_EQ(KMMDContainerRemoveItem(*container, first), noErr);
  EXPECT_EQ(KMMDValueSetData(*container, second, 1, "second", 6), noErr);
  // The name and the long key can be set in either order, and the later name "n" replaces "name".
  // With the short key the item leaves the key table, and its atom is called 'shrt' instead of 2.
  EXPECT_EQ(KMMDItemSetName(*container, second, "name"), noErr);
  EXPECT_EQ(KMMDItemSetLongKey(*container, second, "long"), noErr);
  EXPECT_EQ(KMMDItemSetName(*container, second, "n"), noErr);
  EXPECT_EQ(KMMDItemSetShortKey(*container, second, 'shrt'), noErr);
  EXPECT_EQ(read(*container, second), "second");
  EXPECT_EQ(read(*container, first), "-2174");
  // The number of the removed item is free, but the new item must not get it, or an old number
  // would suddenly mean something else.
  EXPECT_GT(add(*container, "new", "three"), second);
  EXPECT_EQ(all(*container), "zero second three ");
  // The key "author" stays in the table though no item uses it now, so "new" becomes key 3 and not
  // 2.
  EXPECT_EQ(
      contentsOf(container->atom),
      atom('meta', handler('mdta') + numbered('keys', 3, key("title") + key("author") + key("new")) +
                       atom('ilst', atom(1, value(1, "zero")) +
                                        atom('shrt', atom('mean', zero + "long") + atom('name', zero + "n") +
                                                         value(1, "second")) +
                                        atom(3, value(1, "three")))));
}

// A word with version and flags stands before the children there.
TEST(MetaDataContainer, IsReadAsMP4FilesHaveIt) {
  const std::string children =
      handler('mdta') + numbered('keys', 1, key("title")) + atom('ilst', atom(1, value(1, "one")));
  const OwnedContainer container = containerOf(atom('meta', zero + children));
  EXPECT_EQ(all(*container), "one ");
  add(*container, "title", "two");
  EXPECT_EQ(all(*container), "one two ");
  // After a change the word in front of the children is gone, while the old item and its key are
  // kept and the new item uses the same key.
  EXPECT_EQ(contentsOf(container->atom),
            atom('meta', handler('mdta') + numbered('keys', 1, key("title")) +
                             atom('ilst', atom(1, value(1, "one")) + atom(1, value(1, "two")))));
}

TEST(MetaDataContainer, KeysGoWithTheirLastItem) {
  const OwnedContainer container = newContainer();
  add(*container, "a", "1");
  const ItemNumber gone = add(*container, "bb", "2");
  const ItemNumber last = add(*container, "ccc", "3");
  // All keys are in use at this point, so this cleanup must leave the table as it is.
  EXPECT_EQ(KMMetaDataKeyTableCleanup(*container), noErr);
  EXPECT_EQ(KMMDContainerRemoveItem(*container, gone), noErr);
  EXPECT_EQ(KMMetaDataKeyTableCleanup(*container), noErr);
  // Without "bb" the key "ccc" moves from place 3 to 2, so the cleanup has to rename the atom of
  // its item as well. The item number must survive that.
  EXPECT_EQ(contentsOf(container->atom),
            atom('meta', handler('mdta') + numbered('keys', 2, key("a") + key("ccc")) +
                             atom('ilst', atom(1, value(1, "1")) + atom(2, value(1, "3")))));
  EXPECT_EQ(read(*container, last), "3");
}

TEST(MetaDataContainer, FindsItemsByTheirKeys) {
  // The table stands behind the list here, so it has to be looked up and not expected in front.
  // Items a to e point to keys 1, 3, 4, 2 and 9; key 2 has the namespace 0, and key 9 is beyond
  // the four that exist.
  const OwnedContainer container = containerOf(atom(
      'meta', atom('ilst', atom(1, value(1, "a")) + atom(3, value(1, "b")) + atom(4, value(1, "c")) +
                               atom(2, value(1, "d")) + atom(9, value(1, "e"))) +
                  numbered('keys', 4, key("same") + key("same", 0) + key("other") + key("same", 'udta'))));
  // Namespace 0 and an empty key each stand for no restriction. Names must match as a whole, so
  // "sam" finds nothing, and "same" in every namespace gives a and c, but not d, whose own
  // namespace is 0.
  struct {
    OSType nameSpace;
    const char* key;
    const char* found;
  } const cases[] = {
      {0, "", "a b c d e "}, {'mdta', "", "a b "}, {'mdta', "same", "a "},
      {0, "same", "a c "},   {'mdta', "sam", ""},  {'udta', "other", ""},
  };
  for (const auto& c : cases) {
    ItemChoice choice;
    const OSErr error = chooseItemsWithKey(*container, c.nameSpace, c.key, &choice);
    EXPECT_EQ(error, *c.found ? noErr : noSuchMetaDataKey) << c.key;
    // The choice counts only after success. Left at its default it would take all items, and a
    // failed search would look like a full one.
    EXPECT_EQ(error == noErr ? all(*container, choice) : "", c.found) << c.key;
  }
  OSType nameSpace = 0;
  std::string_view name;
  // Items are numbered in the order of the list, so 3 is c with a usable key, 4 is d with the
  // namespace 0, and 5 is e with a key beyond the table.
  for (const auto& [item, error] : {std::pair{3u, noErr}, {4u, noSuchMetaDataKey}, {5u, noSuchMetaDataKey}}) {
    EXPECT_EQ(KMMetaDataItemGetKey(*container, item, &nameSpace, &name), error) << item;
  }
  ItemChoice same;
  EXPECT_EQ(chooseItemsWithKey(*container, 0, "same", &same), noErr);
  KMMDContainerRemoveItems(*container, same);
  EXPECT_EQ(all(*container), "b d e ");
}

TEST(MetaDataContainer, LongKeysNameItemsThemselves) {
  const auto item = [](const std::string& longKey, const std::string& bytes) {
    return atom('----', atom('mean', zero + longKey) + value(1, bytes));
  };
  const OwnedContainer container = containerOf(
      atom('meta', atom('ilst', item("com", "1") + atom("\251nam"_code, value(1, "2")) + item("org", "3"))));
  EXPECT_EQ(all(*container, {{}, "org"}), "3 ");
  // An empty long key means any long key, which differs from giving none: the item with the short
  // key is left out here.
  EXPECT_EQ(all(*container, {{}, ""}), "1 3 ");
  EXPECT_EQ(KMMDContainerGetCount(*container, {{{"\251nam"_code}}, {}}), 1u);
  KMMDContainerRemoveItems(*container, {{}, ""});
  EXPECT_EQ(all(*container), "2 ");
}

TEST(MetaDataContainer, DamagedAtomsAreNotReadBeyondTheirEnd) {
  // In turn: nothing at all, too little for a size, a size of 7 that is less than its own header
  // of 8, and a size of 9 where only 8 bytes follow.
  for (const std::string& bytes :
       {std::string(), std::string("\0\0\0", 3), bigEndian(7u) + "meta", bigEndian(9u) + "meta"}) {
    OwnedHandle handle = handleOf(bytes);
    OwnedContainer container;
    EXPECT_EQ(KMMDContainerNewFromHandle(handle, &container), badMetaData);
  }
  // What is behind the atom does not belong to it.
  const OwnedContainer cut = containerOf(atom('meta') + "more");
  EXPECT_EQ(contentsOf(cut->atom), atom('meta'));

  // In turn: two keys claimed and one present, an entry of 10 bytes with only 9 there, an entry
  // smaller than its header, and a table without even a count. Searching by key fails, but the
  // items can still be listed.
  for (const std::string& keys :
       {numbered('keys', 2, key("a")), numbered('keys', 1, bigEndian(10u) + "mdta" + "a"),
        numbered('keys', 1, bigEndian(7u) + "mdta"), atom('keys')}) {
    const OwnedContainer container = containerOf(atom('meta', keys + atom('ilst', atom(1, value(1, "x")))));
    ItemChoice choice;
    EXPECT_EQ(chooseItemsWithKey(*container, 'mdta', "a", &choice), badMetaData);
    EXPECT_EQ(all(*container), "x ");
  }

  // A new item comes before what cannot be read, so that it is found.
  const OwnedContainer container =
      containerOf(atom('meta', atom('ilst', atom(1, value(1, "x")) + bigEndian(99u) + "junk")));
  add(*container, "new", "y");
  EXPECT_EQ(all(*container), "x y ");
  // This atom has neither a handler nor a key table, and adding must still give an item that can
  // be read.
  const OwnedContainer foreign = containerOf(atom('meta', zero + atom('ilst')));
  add(*foreign, "new", "y");
  EXPECT_EQ(all(*foreign), "y ");
}

TEST(MetaDataContainer, PersistentNumbers) {
  const OwnedContainer container = newContainer();
  const ItemNumber first = add(*container, "a", "1"), second = add(*container, "a", "2");
  // Starts at 9 so that the 0 for an item without a persistent number is seen to be written.
  std::uint32_t id = 9;
  EXPECT_EQ(KMMetaDataGetItemPID(*container, second, &id), noErr);
  EXPECT_EQ(id, 0u);
  // The second item gets 1 and the first gets 2. Asking again for the second changes nothing, so
  // the next number in 'mhdr' is 3 and not 4.
  for (const ItemNumber item : {second, first, second}) EXPECT_EQ(makeItemPID(*container, item), noErr);
  EXPECT_EQ(contentsOf(container->atom),
            atom('meta', handler('mdta') + numbered('mhdr', 3) + numbered('keys', 1, key("a")) +
                             atom('ilst', atom(1, value(1, "1") + numbered('itif', 2)) +
                                              atom(1, value(1, "2") + numbered('itif', 1)))));
  ItemNumber found = 0;
  EXPECT_EQ(KMMetaDataContainerGetItemWithPersistentID(*container, 2, &found), noErr);
  EXPECT_EQ(found, first);
  // An unknown number is no error. The item is set to 0, and found still held the first item
  // before.
  EXPECT_EQ(KMMetaDataContainerGetItemWithPersistentID(*container, 7, &found), noErr);
  EXPECT_EQ(found, 0u);
}

TEST(MetaDataContainer, SpareRoom) {
  const OwnedContainer container = newContainer();
  EXPECT_EQ(KMMDContainerGetFreeAtomSize(*container), 0u);
  EXPECT_EQ(KMMDContainerSetFreeAtomSize(*container, 5), noErr);
  // 13 includes the header, which leaves 5 bytes of contents, and it replaces the earlier room
  // instead of adding to it. A size of 1 is too small for a header and becomes 1 + 8 = 9.
  EXPECT_EQ(KMMDContainerSetFreeAtomSize(*container, 13), noErr);
  EXPECT_EQ(contentsOf(container->atom), atom('meta', handler('mdta') + atom('free', std::string(5, '\0'))));
  EXPECT_EQ(KMMDContainerSetFreeAtomSize(*container, 1), noErr);
  EXPECT_EQ(KMMDContainerGetFreeAtomSize(*container), 9u);
  // With the handler beside it, the whole atom would no longer fit a 32-bit size.
  EXPECT_EQ(KMMDContainerSetFreeAtomSize(*container, 0xFFFFFFF8), memFullErr);
  EXPECT_EQ(KMMDContainerSetFreeAtomSize(*container, 0), noErr);
  EXPECT_EQ(contentsOf(container->atom), atom('meta', handler('mdta')));
}

TEST(MetaDataContainer, ValuesAreForLanguagesAndCountries) {
  const OwnedContainer container = newContainer();
  const ItemNumber item = add(*container, "a", "1");
  EXPECT_EQ(KMMDItemAddInlineValueAtom(*container, item, 2, 1, "2", 1), noErr);
  const auto set = [&](std::int32_t index, const ValueLocale& locale) {
    return KMMDValueSetLocale(*container, item, index, locale);
  };
  const auto get = [&](std::int32_t index) {
    ValueLocale locale;
    EXPECT_EQ(KMMDValueGetLocale(*container, item, index, &locale), noErr);
    return locale;
  };
  EXPECT_EQ(get(1).languages, std::vector<std::uint32_t>{0});

  // A single language or country is packed into the value itself. 'eng ' becomes 5 * 1024 + 14 *
  // 32 + 7 = 0x15C7, five bits for each letter, and 'US  ' becomes its two letters, 0x5553.
  EXPECT_EQ(set(1, {{'eng '}, {'US  '}}), noErr);
  // Two languages do not fit there, so they go into a list in 'lang' and the value holds the
  // number of that list, 1.
  EXPECT_EQ(set(2, {{'eng ', 'deu '}, {}}), noErr);
  const std::string lists = numbered('lang', 1, bigEndian<std::uint16_t>(2) + "\x15\xC7\x10\xB5");
  EXPECT_EQ(
      contentsOf(container->atom),
      atom('meta', handler('mdta') + numbered('keys', 1, key("a")) +
                       atom('ilst', atom(1, value(1, "1", 0x5553, 0x15C7) + value(1, "2", 0, 1))) + lists));
  EXPECT_EQ(get(1).languages, std::vector<std::uint32_t>{'eng '});
  EXPECT_EQ(get(1).countries, std::vector<std::uint32_t>{'US  '});
  EXPECT_EQ(get(2).languages, (std::vector<std::uint32_t>{'eng ', 'deu '}));

  EXPECT_EQ(set(1, {{'eng ', 'deu '}, {'DE  ', 'AT  '}}), noErr);
  const std::string all = contentsOf(container->atom);
  // The atom 'lang' is searched with its size and count, so a second copy of the same list would
  // make this fail.
  EXPECT_NE(all.find(lists), all.npos) << "the list is shared";
  EXPECT_EQ(get(1).countries, (std::vector<std::uint32_t>{'DE  ', 'AT  '}));

  // The first value names language list 2 where there is only one. The second names country list
  // 3, which the count allows, but the first list claims nine countries that are not there, so the
  // third is never reached.
  const OwnedContainer damaged =
      containerOf(atom('meta', atom('ilst', atom(1, value(1, "", 0, 2) + value(1, "", 3, 0))) +
                                   numbered('lang', 1, bigEndian<std::uint16_t>(0)) +
                                   numbered('ctry', 3, bigEndian<std::uint16_t>(9))));
  ItemNumber first = 0;
  EXPECT_EQ(KMMDContainerGetNextItem(*damaged, 0, {}, &first), noErr);
  ValueLocale locale;
  EXPECT_EQ(KMMDValueGetLocale(*damaged, first, 1, &locale), paramErr);
  EXPECT_EQ(KMMDValueGetLocale(*damaged, first, 2, &locale), badMetaData);
}
