/*
 * Checks the properties of metadata items: what they say, which of them can be written, and how
 * values turn into objects. The fixture gives each test an empty movie and its metadata. Items go
 * in through add(), and read() turns a property into one string with its type and value, or its
 * error, so that whole tables can be compared. Text in user data gets the most care, as its
 * language and its encoding depend on each other there.
 */
#include <gtest/gtest.h>

#include "host/mirel/mirel.h"
#include "host/text.h"
#include "kinemo/kinemo.h"
#include "tests/support/bytes.h"

namespace {

class MetaDataItems : public testing::Test {
 protected:
  // The movie can only be made after EnterMovies, and the destructor undoes the three steps in
  // reverse: metadata, movie, toolbox.
  MetaDataItems() {
    EnterMovies();
    movie_ = NewMovie(0);
    KMCopyMovieMetaData(movie_, &metaData_);
  }
  ~MetaDataItems() override {
    KMMetaDataRelease(metaData_);
    DisposeMovie(movie_);
    ExitMovies();
  }

  // The key is passed by address as a code of four letters, so a key of other length, such as
  // "com", has to be added without this helper.
  KMMetaDataItem add(OSType storageFormat, OSType keyFormat, OSType key, const std::string& value,
                     std::uint32_t dataType = metaDataUTF8) {
    KMMetaDataItem item = 0;
    EXPECT_EQ(KMMetaDataAddItem(metaData_, storageFormat, keyFormat, &key, sizeof key, value.data(),
                                static_cast<std::uint32_t>(value.size()), dataType, &item),
              noErr);
    return item;
  }
  // The type and the value: codes as letters, numbers as text. Or the error.
  std::string read(KMMetaDataItem item, OSType property) const {
    OSType type = 0;
    std::uint32_t size = 0;
    char value[100] = {};
    // Type and size come from a call of their own, since the type decides below how the bytes are
    // to be read. If it fails, the value is not asked for.
    OSErr error = KMMetaDataGetItemPropertyInfo(metaData_, item, 'mdit', property, &type, &size, nullptr);
    if (error == noErr) {
      error = KMMetaDataGetItemProperty(metaData_, item, 'mdit', property, sizeof value, value, nullptr);
    }
    if (error != noErr) return std::to_string(error);
    const std::string name = bigEndian(type) + " ";
    // Codes are stored as numbers in the byte order of the machine, so they are turned to
    // big-endian for their letters to come out in order.
    if (type == 'code') return name + bigEndian(as<OSType>(value));
    if (type == 'ui32') return name + std::to_string(as<std::uint32_t>(value));
    if (type == 'ui16') return name + std::to_string(as<std::uint16_t>(value));
    // The size decides and not a null, so a null that belongs to the value is part of the result
    // and has to be in the expected text.
    return name + std::string(value, size);
  }
  OSErr write(KMMetaDataItem item, OSType property, const std::string& value) {
    return KMMetaDataSetItemProperty(metaData_, item, 'mdit', property,
                                     static_cast<std::uint32_t>(value.size()), value.data());
  }
  // The size that is written follows from the type of the argument. A language needs std::uint16_t
  // spelled out, as a plain number would be written as four bytes.
  template <typename Value>
  OSErr writeNumber(KMMetaDataItem item, OSType property, Value value) {
    return write(item, property, {reinterpret_cast<const char*>(&value), sizeof value});
  }
  // Copies the bytes because a char buffer need not be aligned for the type.
  template <typename Value>
  static Value as(const char* bytes) {
    Value value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
  }

  Movie movie_;
  KMMetaDataContext metaData_ = nullptr;
};

}  // namespace

TEST_F(MetaDataItems, SayWhatTheyAre) {
  // Items with a common key are stored under the key of their format: 'name' becomes a long name
  // in 'mdta', while 'auth' in 'tnrs' and 'wrtr' in 'udta' both become the code that is read
  // below.
  const KMMetaDataItem named = add('mdta', 'comn', 'name', "value");
  const KMMetaDataItem coded = add('mdta', 'udta', "\251wrt"_code, "value");
  const KMMetaDataItem tunara = add('tnrs', 'comn', 'auth', "value");
  const KMMetaDataItem text = add('udta', 'comn', 'wrtr', "value");
  const KMMetaDataItem bytes = add('udta', 'udta', 'abcd', "1234567890");
  KMMetaDataItem longKey = 0;
  EXPECT_EQ(KMMetaDataAddItem(metaData_, 'tnrs', 'tnlk', "com", 3, "x", 1, 1, &longKey), noErr);
  // -2195 is expected where an item has no such property: a language outside user data, a
  // persistent number inside it, or a common key for a key that has none. An empty locale is "cstr
  // " without even a null.
  struct {
    KMMetaDataItem item;
    OSType property;
    const char* value;
  } const cases[] = {
      {named, 'valu', "bbuf value"},
      {named, 'dtyp', "ui32 1"},
      {named, 'sfmt', "code mdta"},
      {named, 'keyf', "code mdta"},
      {named, 'key ', "cbuf velmar.kinemo.displayname"},
      {named, 'ckey', "code name"},
      {named, 'itid', "ui32 0"},
      {named, 'loc ', "cstr "},
      {named, 'lang', "-2195"},
      {coded, 'key ', "code \251wrt"},
      {coded, 'ckey', "code wrtr"},
      {tunara, 'key ', "code \251wrt"},
      {tunara, 'keyf', "code tnsk"},
      {tunara, 'ckey', "code auth"},
      {tunara, 'sfmt', "code tnrs"},
      {longKey, 'key ', "cbuf com"},
      {longKey, 'keyf', "code tnlk"},
      {longKey, 'ckey', "-2195"},
      {text, 'valu', "bbuf value"},
      {text, 'lang', "ui16 21956"},
      {text, 'dtyp', "ui32 1"},
      {text, 'ckey', "code wrtr"},
      {text, 'keyf', "code udta"},
      {bytes, 'dtyp', "ui32 0"},
      {bytes, 'lang', "ui16 32767"},
      {bytes, 'loc ', "cstr "},
      {bytes, 'key ', "code abcd"},
      {bytes, 'ckey', "-2195"},
      {bytes, 'itid', "-2195"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(read(c.item, c.property), c.value) << c.value << " " << bigEndian(c.property);
  }
  UserDataItemDescription all{};
  std::uint32_t size = 0;
  EXPECT_EQ(KMMetaDataGetItemProperty(metaData_, bytes, 'mdit', 'allp', sizeof all, &all, &size), noErr);
  EXPECT_EQ(size, 14u);
  // The plus makes a plain value of the field, as EXPECT_EQ takes its arguments by reference.
  EXPECT_EQ(+all.type, OSType{'abcd'});
  EXPECT_EQ(+all.language, 32767);
  EXPECT_EQ(+all.size, 10u);
  // The buffer is one byte too short for a number of four bytes. In the next line the property
  // exists, but its class does not.
  EXPECT_EQ(KMMetaDataGetItemProperty(metaData_, named, 'mdit', 'dtyp', 3, &all, nullptr), bufferTooSmall);
  EXPECT_EQ(KMMetaDataGetItemProperty(metaData_, named, 'xxxx', 'dtyp', 4, &all, nullptr), noSuchProperty);
}

TEST_F(MetaDataItems, TakeOtherProperties) {
  for (const OSType format : {'mdta', 'tnrs'}) {
    const KMMetaDataItem item = add(format, 'comn', 'name', "value");
    EXPECT_EQ(write(item, 'loc ', "fr-BE"), noErr);
    // The hyphen comes back as an underscore, and the null counts: 5 + 5 + 1 = 11 characters.
    // Codes of three letters are refused, and "de" later removes the country too.
    EXPECT_EQ(read(item, 'loc '), std::string("cstr fr_BE\0", 11));
    EXPECT_EQ(write(item, 'loc ', "fra_BEL"), paramErr);
    EXPECT_EQ(write(item, 'loc ', "de"), noErr);
    EXPECT_EQ(read(item, 'loc '), std::string("cstr de\0", 8));
    EXPECT_EQ(write(item, 'valu', "other"), noErr);
    EXPECT_EQ(read(item, 'valu'), "bbuf other");
    // Only the label of the value changes. Two bytes are refused, as the type is a number of four.
    EXPECT_EQ(writeNumber(item, 'dtyp', 21u), noErr);
    EXPECT_EQ(write(item, 'dtyp', "ab"), paramErr);
    EXPECT_EQ(read(item, 'dtyp'), "ui32 21");
    // Writing 0 asks for a new number instead of setting one. Both formats count for themselves,
    // so each item gets 1, and 2 is not found in 'mdta' below.
    EXPECT_EQ(writeNumber(item, 'itid', 0u), noErr);
    EXPECT_EQ(read(item, 'itid'), "ui32 1");
    EXPECT_EQ(writeNumber(item, 'key ', 0u), propertyIsReadOnly);
  }
  KMMetaDataItem found = 0;
  EXPECT_EQ(KMMetaDataGetItemWithPersistentID(metaData_, 'mdta', 1, &found), noErr);
  EXPECT_EQ(read(found, 'valu'), "bbuf other");
  EXPECT_EQ(KMMetaDataGetItemWithPersistentID(metaData_, 'mdta', 2, &found), noSuchMetaDataItem);
  EXPECT_EQ(KMMetaDataGetItemWithPersistentID(metaData_, 'udta', 1, &found), badStorageFormat);
}

TEST_F(MetaDataItems, TextsOfUserDataChangeTheirLanguage) {
  const KMMetaDataItem text = add('udta', 'comn', 'name', "value");
  // 21956 is "und" packed in five bits for each letter: 21 * 1024 + 14 * 32 + 4.
  EXPECT_EQ(writeNumber<std::uint16_t>(text, 'lang', 21956), noErr);
  EXPECT_EQ(read(text, 'valu'), "bbuf value");
  // Unicode stays Unicode, and a classic encoding a classic one.
  EXPECT_EQ(write(text, 'loc ', "fr"), noErr);
  // "fr" becomes the packed "fra", 6 * 1024 + 18 * 32 + 1 = 6721, because the text was under a
  // packed language before.
  EXPECT_EQ(read(text, 'lang'), "ui16 6721");
  EXPECT_EQ(read(text, 'dtyp'), "ui32 1");
  EXPECT_EQ(write(text, 'loc ', ""), noErr);
  EXPECT_EQ(read(text, 'lang'), "ui16 21956");
  // From 32767, which is not a packed language, the same "fr" leads to the classic code 1, and the
  // data type changes from 1 to 3 with it.
  EXPECT_EQ(writeNumber<std::uint16_t>(text, 'lang', 32767), noErr);
  EXPECT_EQ(write(text, 'loc ', "fr"), noErr);
  EXPECT_EQ(read(text, 'lang'), "ui16 1");
  EXPECT_EQ(read(text, 'loc '), std::string("cstr fr\0", 8));
  EXPECT_EQ(read(text, 'dtyp'), "ui32 3");
  EXPECT_EQ(read(text, 'valu'), "bbuf value");
  // A change of language must move the text and not leave the old one beside it.
  EXPECT_EQ(CountUserDataType(GetMovieUserData(movie_), "\251nam"_code), 1);
  // 5575 is the packed "eng". The byte order mark at the front of the next value then makes its
  // data type 2 instead of 1.
  EXPECT_EQ(writeNumber<std::uint16_t>(text, 'lang', 5575), noErr);
  EXPECT_EQ(write(text, 'valu', "\xFE\xFF\0a"), noErr);
  EXPECT_EQ(read(text, 'dtyp'), "ui32 2");
  const KMMetaDataItem bytes = add('udta', 'udta', 'abcd', "x");
  // 'abcd' is not a text, so it has no language that could be changed.
  EXPECT_EQ(writeNumber<std::uint16_t>(bytes, 'lang', 1), propertyIsReadOnly);
}

TEST_F(MetaDataItems, ClassicTextsAreReadInTheLanguageThatTheyGet) {
  // These are two characters in Shift JIS. Setting the language must only say how to read the
  // bytes, and converting them would spoil the text.
  const std::string tokyo = "\x93\x8C\x8B\x9E";
  const KMMetaDataItem text = add('udta', 'comn', 'name', tokyo, metaDataText);
  EXPECT_EQ(write(text, 'loc ', "ja"), noErr);
  EXPECT_EQ(read(text, 'valu'), "bbuf " + tokyo);
  EXPECT_EQ(read(text, 'dtyp'), "ui32 3");
}

TEST_F(MetaDataItems, ValuesBecomeObjects) {
  // Numbers are big-endian and may have one, two, four or eight bytes. The same \xFF is -1 or 255
  // depending on the sign, and the unsigned 2^63 shows that large values do not turn negative.
  struct {
    std::uint32_t dataType;
    std::string bytes;
    const char* text;
  } const cases[] = {
      {metaDataUTF8, "gr\xC3\xBC\xC3\x9F", "gr\xC3\xBC\xC3\x9F"},
      {metaDataUTF16, std::string("\0a\0b", 4), "ab"},
      {metaDataText, "\xFC", "\xC3\xBC"},
      {metaDataSigned, "\xFF", "-1"},
      {metaDataUnsigned, "\xFF", "255"},
      {metaDataUnsigned, "\xFF\xFE", "65534"},
      {metaDataUnsigned, "\xFF\xFF\xFF\xFE", "4294967294"},
      {metaDataUnsigned, std::string("\x80\0\0\0\0\0\0\0", 8), "9223372036854775808"},
      {metaDataSigned, std::string("\0\1\0\0", 4), "65536"},
      {metaDataSigned, bigEndian(std::int64_t{-1} << 40), "-1099511627776"},
      {metaDataFloat32, bigEndian(1.5f), "1.5"},
      {metaDataFloat64, bigEndian(-0.25), "-0.25"},
  };
  for (const auto& c : cases) {
    const KMMetaDataItem item = add('mdta', 'comn', 'name', c.bytes, c.dataType);
    Owned<MRTypeRef> value;
    EXPECT_EQ(KMMetaDataCopyItemValueAsMRType(metaData_, &item, value.out()), noErr);
    // Formatting with %@ gives text for strings and numbers alike, so one comparison serves the
    // whole table.
    const Owned<MRStringRef> text(MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("%@"), value.get()));
    char utf8[100] = {};
    EXPECT_TRUE(MRStringGetCString(text, utf8, sizeof utf8, encodingUTF8));
    EXPECT_STREQ(utf8, c.text);
  }
  // Three bytes are none of the widths in the table above, and these types must give plain data
  // instead of an error.
  for (const std::uint32_t dataType : {0u, 13u, 21u, 23u}) {
    const Owned<MRTypeRef> data(KMMetaDataCreateDataAsMRType("abc", 3, dataType, 0));
    EXPECT_EQ(MRGetTypeID(data), MRDataGetTypeID()) << dataType;
  }
  // An empty value can be stored, but no object is made from it.
  const KMMetaDataItem empty = add('mdta', 'comn', 'name', "");
  MRTypeRef none = nullptr;
  EXPECT_EQ(KMMetaDataCopyItemValueAsMRType(metaData_, &empty, &none), badMetaDataValue);
}
