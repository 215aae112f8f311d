// What a film says about itself: an atom 'meta', or a list of user data when the last byte is odd. The items are
// read, some are changed, and what is stored then has the same items when it is read again.
#include <cstdlib>
#include <vector>

#include "host/memory.h"
#include "kinemo/kinemo.h"

namespace {

using Items = std::vector<std::vector<char>>;

// Each property is asked for its size first and then fetched into a buffer of just that size. An
// item that lacks a property gives an error and is passed over. The values are dropped, since
// readItems compares only the item values.
void readProperties(KMMetaDataContext metaData, KMMetaDataItem item) {
  for (const OSType property : {'valu', 'dtyp', 'loc ', 'lang', 'key ', 'keyf', 'ckey', 'sfmt', 'allp'}) {
    OSType type = 0;
    std::uint32_t size = 0, flags = 0;
    if (KMMetaDataGetItemPropertyInfo(metaData, item, 'mdit', property, &type, &size, &flags) != noErr)
      continue;
    std::vector<char> value(size);
    KMMetaDataGetItemProperty(metaData, item, 'mdit', property, size, value.data(), &size);
  }
  MRTypeRef object = nullptr;
  // The copied object belongs to the caller, so it is released here.
  if (KMMetaDataCopyItemValueAsMRType(metaData, &item, &object) == noErr && object) MRRelease(object);
}

// Walks from item 0, where each call gives the item behind the last one, until a call returns an
// error. The order is kept, so two results are equal only with the same number of items, in the
// same order, with the same bytes.
Items readItems(KMMetaDataContext metaData, OSType storage) {
  Items items;
  for (KMMetaDataItem item = 0;
       KMMetaDataGetNextItem(metaData, storage, item, 0, nullptr, 0, &item) == noErr;) {
    std::uint32_t size = 0;
    KMMetaDataGetItemValue(metaData, item, nullptr, 0, &size);
    items.emplace_back(size);
    // The entry keeps the length that the first call gave, even if this call writes another one to
    // size.
    KMMetaDataGetItemValue(metaData, item, items.back().data(), size, &size);
    readProperties(metaData, item);
  }
  return items;
}

void change(KMMetaDataContext metaData, OSType storage) {
  const OSType title = 'name';
  KMMetaDataAddItem(metaData, storage, 'comn', &title, sizeof title, "film", 4, metaDataUTF8, nullptr);
  // Texts change their order when they are changed.
  std::vector<KMMetaDataItem> items;
  // The items are collected before any is changed, because the walk finds the next item from the
  // last one, and that may be removed below.
  for (KMMetaDataItem item = 0;
       KMMetaDataGetNextItem(metaData, storage, item, 0, nullptr, 0, &item) == noErr;)
    items.push_back(item);
  bool isRemoved = false;
  for (const KMMetaDataItem item : items) {
    // This flips before it is tested, so the first item is removed, the second gets a new text,
    // the third is removed, and so on. The errors of both calls are ignored.
    isRemoved = !isRemoved;
    if (isRemoved) {
      KMMetaDataRemoveItem(metaData, item);
    } else {
      KMMetaDataSetItem(metaData, item, "title", 5, metaDataUTF8);
    }
  }
}

void tryAtom(const std::uint8_t* data, std::uint32_t size) {
  KMMetaDataContext first = nullptr, second = nullptr;
  if (KMMetaDataCreateFromBuffer(data, size, &first) != noErr) return;
  readItems(first, 'mdta');
  change(first, 'mdta');
  std::uint32_t length = 0;
  // Without a buffer the call is used for the length alone. Its result is not looked at, as the
  // second call with the real buffer is checked.
  KMMetaDataGetBytes(first, 0, nullptr, &length);
  std::vector<char> bytes(length);
  // The order of the conditions matters: second is made only from bytes that were written, and it
  // is read only when it was made.
  if (KMMetaDataGetBytes(first, length, bytes.data(), &length) != noErr ||
      KMMetaDataCreateFromBuffer(bytes.data(), length, &second) != noErr ||
      readItems(first, 'mdta') != readItems(second, 'mdta'))
    std::abort();
  KMMetaDataRelease(second);
  KMMetaDataRelease(first);
}

void tryUserData(const std::uint8_t* data, std::uint32_t size) {
  OwnedHandle stored;
  UserData list = nullptr, again = nullptr;
  if (QRMemPtrToHand(data, stored.out(), static_cast<Size>(size)) != noErr ||
      NewUserDataFromHandle(stored, &list) != noErr)
    return;
  // The list is tried as the user data of an empty movie, because the metadata context is taken
  // from a movie.
  const Movie movie = NewMovie(0);
  KMMetaDataContext metaData = nullptr;
  if (CopyUserData(list, GetMovieUserData(movie), 'rplc') == noErr &&
      KMCopyMovieMetaData(movie, &metaData) == noErr) {
    readItems(metaData, 0);
    for (const OSType storage : {'udta', 'tnrs', 'mdta'}) change(metaData, storage);
    // Tunara's items become one of the user data when that is stored.
    const bool isStored = PutUserDataIntoHandle(GetMovieUserData(movie), stored) == noErr;
    // Read after the storing, so that items which the storing adds to 'udta' are part of the
    // comparison.
    const Items items = readItems(metaData, 'udta');
    // Released before the variable is used for the second context.
    KMMetaDataRelease(metaData);
    if (!isStored || NewUserDataFromHandle(stored, &again) != noErr ||
        CopyUserData(again, GetMovieUserData(movie), 'rplc') != noErr ||
        KMCopyMovieMetaData(movie, &metaData) != noErr || readItems(metaData, 'udta') != items)
      std::abort();
    KMMetaDataRelease(metaData);
    DisposeUserData(again);
  }
  DisposeMovie(movie);
  DisposeUserData(list);
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) { return EnterMovies(); }

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // The last byte only chooses the reader and is not passed on. An input of one byte therefore
  // gives an empty atom or list.
  if (size == 0) return 0;
  (data[size - 1] % 2 == 0 ? tryAtom : tryUserData)(data, static_cast<std::uint32_t>(size - 1));
  return 0;
}
