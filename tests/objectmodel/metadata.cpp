// Metadata that is asked for by messages.
#include "kinemo/metadata.h"
#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "kinemo/movie_properties.h"
#include "kinemo/object_navigation.h"
#include "kinemo/user_data.h"
#include "objectmodel/core_values.h"
#include "tests/objectmodel/movie_object.h"
#include "tests/support/bytes.h"

namespace {

class MetaDataMessages : public MovieObjects {
 protected:
  using Parameters = std::vector<ComponentMsgParam>;

  // Only the pointer is kept, so value has to live until the message is sent. The size counts the
  // terminating zero.
  static ComponentMsgParam text(OSType name, const char* value) {
    return {name, 'cstr', static_cast<std::uint32_t>(std::strlen(value) + 1), 0, value};
  }
  // Gives an error as its number in text, so that a test can compare a value or a failure in the
  // same way.
  std::string read(OSType property, const Parameters& parameters = {}) {
    char value[128] = "";
    const OSErr error = KMGetObjectProperty(token, 'meta', property, 'cstr', value, sizeof value, nullptr,
                                            parameters.data(), static_cast<std::int32_t>(parameters.size()));
    return error != noErr ? std::to_string(error) : value;
  }
  OSErr write(OSType property, OSType type, std::uint32_t size, const void* value,
              const Parameters& parameters = {}) {
    return KMSetObjectProperty(token, 'meta', property, type, value, size, 0, parameters.data(),
                               static_cast<std::int32_t>(parameters.size()));
  }
  OSErr write(OSType property, const char* value, const Parameters& parameters = {}) {
    return write(property, 'cstr', static_cast<std::uint32_t>(std::strlen(value) + 1), value, parameters);
  }
  OSErr command(OSType id, const Parameters& parameters) {
    return KMSendToObject(token, 0, nullptr, 'cmd ', id, parameters.data(),
                          static_cast<std::int32_t>(parameters.size()), 0);
  }
};

}  // namespace

TEST_F(MetaDataMessages, ReadAndSetItems) {
  EXPECT_EQ(read('cprt'), std::to_string(noSuchMetaDataItem));
  EXPECT_EQ(write('cprt', "first"), noErr);
  EXPECT_EQ(write('cprt', "second"), noErr);
  EXPECT_EQ(read('cprt'), "second");
  // The three written zeros and the terminator are the four bytes of index 0, which is refused.
  EXPECT_EQ(read('cprt', {{'indx', 'ui32', 4, 0, "\0\0\0"}}), "-50");
  // '@' stands in for the byte 0251 that begins the key in user data: what is set as '@nam' is
  // found under "\251nam" too.
  EXPECT_EQ(write('@nam', "Holiday"), noErr);
  EXPECT_EQ(read("\251nam"_code), "Holiday");
  EXPECT_EQ(read('name'), "Holiday") << "the common key of the same meaning";
  // The usual format has no names for these.
  for (const OSType key : {'genr', 'comp', 'wrtr', 'perf', 'orif', 'oris', 'chap'}) {
    EXPECT_EQ(write(key, "some"), noErr) << key;
    EXPECT_EQ(read(key), "some") << key;
  }
  for (const OSType address : {'href', 'next'}) {
    EXPECT_EQ(write(address, "http://h/b.mov"), noErr);
    EXPECT_EQ(read(address), "http://h/b.mov");
    EXPECT_EQ(write(address, ""), noErr);
    EXPECT_EQ(read(address), std::to_string(badMetaDataValue)) << "no bytes are left, of a mark either";
  }
  // The type is given, but the size is 0 and there is no data. That is another error than leaving
  // the key out altogether, as the read after it does.
  const ComponentMsgParam key{'key ', 'mrdt', 0, 0, nullptr};
  EXPECT_EQ(read('mdta', {key}), "-50") << "no whole reference";
  EXPECT_EQ(read('mdta'), std::to_string(noSuchParameter));
  EXPECT_EQ(read('none'), std::to_string(noSuchProperty));
}

TEST_F(MetaDataMessages, LeaveNoMarkOfAClearedTitle) {
  const UserData userData = GetMovieUserData(movie);
  // The three letters of "und" at five bits each, with a as 1: 21 * 1024 + 14 * 32 + 4 = 21956.
  constexpr std::int16_t undetermined = 21956;
  EXPECT_EQ(AddUserDataText(userData, handleOf("Film"), "\251nam"_code, 1, undetermined), noErr);
  EXPECT_EQ(write('name', ""), noErr);
  const OwnedHandle left(NewHandle(0));
  EXPECT_EQ(GetUserDataText(userData, left, "\251nam"_code, 1, undetermined), noErr);
  EXPECT_EQ(contentsOf(left), "") << "other programs would show it";
}

TEST_F(MetaDataMessages, KeepValuesAsTheyWillLieInTheFile) {
  const Owned<MRDataRef> key(MRDataCreate(nullptr, "org.test.number", 15));
  MRDataRef reference = key;
  // The parameter points at the variable reference, not at the data, so reference has to stay
  // where it is while byKey is used.
  const Parameters byKey{{'key ', 'mrdt', sizeof reference, coreObjectParameter, &reference}};
  // Four different bytes, so a wrong byte order would show: they have to be stored as 1, 2, 3, 4,
  // the highest first.
  const std::int32_t number = 0x01020304;
  const std::int16_t snowman[] = {0x2603};
  const Owned<MRStringRef> unusual(
      MRStringCreateWithCharacters(nullptr, reinterpret_cast<const UniChar*>(snowman), 1));
  MRStringRef string = unusual;
  const std::int64_t large = 5'000'000'000;
  const double half = 0.5;
  const float quarter = 0.25;
  const Owned<MRNumberRef> whole(MRNumberCreate(nullptr, kMRNumberSInt32, &number)),
      wide(MRNumberCreate(nullptr, kMRNumberSInt64, &large)),
      fraction(MRNumberCreate(nullptr, kMRNumberFloat64, &half)),
      narrow(MRNumberCreate(nullptr, kMRNumberFloat32, &quarter));
  MRTypeRef narrowNumber = narrow;
  MRTypeRef wholeNumber = whole, wideNumber = wide, broken = fraction, anyText = unusual;
  // Each value is given in one type and compared with the bytes and the type that are stored. The
  // 'cstr' is five characters and a zero; the zero is not stored and the byte 8E becomes C5 BD,
  // which makes six again. 5'000'000'000 is 1 2A 05 F2 00 in hexadecimal and takes eight bytes.
  // 0.5 and 0.25 keep the width of their own number type.
  const struct {
    OSType type;
    std::uint32_t size;
    const void* value;
    // A std::string with a given length, because some of the stored values have zero bytes inside.
    std::string stored;
    std::uint32_t storedType;
  } cases[] = {
      {'long', 4, &number, "\1\2\3\4", metaDataSigned},
      {'cstr', 6, "caf\x8E!", "caf\xC5\xBD!", metaDataUTF8},
      {'mrst', sizeof string, &string, "\xE2\x98\x83", metaDataUTF8},
      {'mrty', sizeof anyText, &anyText, "\xE2\x98\x83", metaDataUTF8},
      {'mrty', sizeof wholeNumber, &wholeNumber, "\1\2\3\4", metaDataSigned},
      {'mrnm', sizeof wideNumber, &wideNumber, std::string("\0\0\0\1\x2A\5\xF2\0", 8), metaDataSigned},
      {'mrnm', sizeof broken, &broken, std::string("\x3F\xE0\0\0\0\0\0\0", 8), metaDataFloat64},
      {'mrnm', sizeof narrowNumber, &narrowNumber, std::string("\x3E\x80\0\0", 4), metaDataFloat32},
  };
  KMMetaDataContext metaData = nullptr;
  ASSERT_EQ(KMCopyMovieMetaData(movie, &metaData), noErr);
  for (const auto& c : cases) {
    EXPECT_EQ(write('mdta', c.type, c.size, c.value, byKey), noErr);
    KMMetaDataItem item = 0;
    // The search begins at 0 and takes the first item with this key, so each write must have
    // replaced the value of the one before.
    ASSERT_EQ(KMMetaDataGetNextItem(metaData, 'mdta', 0, 'mdta', "org.test.number", 15, &item), noErr);
    char bytes[16] = "";
    std::uint32_t size = 0, type = 0;
    KMMetaDataGetItemValue(metaData, item, bytes, sizeof bytes, &size);
    KMMetaDataGetItemProperty(metaData, item, 'mdit', 'dtyp', sizeof type, &type, nullptr);
    EXPECT_EQ(std::string(bytes, size), c.stored);
    EXPECT_EQ(type, c.storedType);
  }
  KMMetaDataRelease(metaData);
}

TEST_F(MetaDataMessages, AreReadAsTheyWereSetInEveryLanguage) {
  // Three formats, seven locales and five titles make 105 round trips under one name, so each
  // write also has to replace what an earlier title left for the same locale.
  for (const OSType format : {'mdta', 'tnrs', 'udta'}) {
    for (const char* locale : {"", "en_US", "ru_RU", "ja_JP", "fil", "nb", "nn_NO"}) {
      const std::vector<ComponentMsgParam> where{{'sfmt', 'code', 4, 0, &format}, text('loc ', locale)};
      for (const std::string title : {"Plain", "Café", "Привет", "東京", "🎬"}) {
        const Owned<MRStringRef> string = coreString(title, encodingUTF8);
        MRStringRef given = string, found = nullptr;
        EXPECT_EQ(write('name', 'mrst', sizeof given, &given, where), noErr) << title << " " << locale;
        EXPECT_EQ(KMGetObjectProperty(token, 'meta', 'name', 'mrst', &found, sizeof found, nullptr,
                                      where.data(), static_cast<std::int32_t>(where.size())),
                  noErr)
            << title << " " << locale;
        EXPECT_TRUE(found && MREqual(found, given)) << title << " " << locale << " " << format;
        if (found) MRRelease(found);
      }
    }
  }
}

TEST_F(MetaDataMessages, LeaveWhatOtherProgramsStoreAlone) {
  KMMetaDataContext metaData = nullptr;
  ASSERT_EQ(KMCopyMovieMetaData(movie, &metaData), noErr);
  const std::string key = "org.example.reel.title", own = "Reel 7";
  KMMetaDataItem item = 0;
  ASSERT_EQ(KMMetaDataAddItem(metaData, 'mdta', 'mdta', key.data(), static_cast<std::uint32_t>(key.size()),
                              own.data(), static_cast<std::uint32_t>(own.size()), metaDataUTF8, &item),
            noErr);
  // The key of the other program ends in "title", but it is not taken for 'name'.
  EXPECT_EQ(read('name'), std::to_string(noSuchMetaDataItem));
  EXPECT_EQ(write('name', "My film"), noErr);
  char value[16] = "";
  // item was obtained before 'name' was written and must still lead to the same value. The value
  // was stored without a terminating zero, so the cleared buffer ends the text.
  EXPECT_EQ(KMMetaDataGetItemValue(metaData, item, value, sizeof value, nullptr), noErr);
  EXPECT_EQ(value, own);
  KMMetaDataRelease(metaData);

  // User data by a code, as scripts and programs give it.
  const OSType code = 'abcd';
  EXPECT_EQ(write('udat', "x", {{'key ', 'code', 4, 0, &code}}), noErr);
  EXPECT_EQ(CountUserDataType(GetMovieUserData(movie), code), 1);
  // Here the key is the text "abcd" instead of a code. It names the same entry, so "y" takes the
  // place of "x" and the count stays 1.
  EXPECT_EQ(write('udat', "y", {text('key ', "abcd")}), noErr);
  EXPECT_EQ(CountUserDataType(GetMovieUserData(movie), code), 1);
}

TEST_F(MetaDataMessages, AreReadAsTheKindOfNumberThatWasSet) {
  // Sets a value and reads it back in the same type, with an exact comparison. Values such as 250,
  // which would be -6 as a signed byte, or 4'000'000'000, which is too large for a signed 32-bit
  // number, show a wrong sign or width.
  const auto keeps = [&](OSType type, auto value) {
    auto found = decltype(value){};
    EXPECT_EQ(write('year', type, sizeof value, &value), noErr);
    EXPECT_EQ(KMGetObjectProperty(token, 'meta', 'year', type, &found, sizeof found, nullptr, nullptr, 0),
              noErr);
    return found == value;
  };
  EXPECT_TRUE(keeps('int8', std::int8_t{-5}));
  EXPECT_TRUE(keeps('uin8', std::uint8_t{250}));
  EXPECT_TRUE(keeps('shor', std::int16_t{-500}));
  EXPECT_TRUE(keeps('ui16', std::uint16_t{65000}));
  EXPECT_TRUE(keeps('long', std::int32_t{-70000}));
  EXPECT_TRUE(keeps('ui32', std::uint32_t{4'000'000'000}));
  EXPECT_TRUE(keeps('bool', true));
  EXPECT_TRUE(keeps('sing', 0.25f));
  EXPECT_TRUE(keeps('doub', 0.1));
  EXPECT_TRUE(keeps('fixd', Fixed{0x18000}));
  EXPECT_TRUE(keeps('mtme', 12.5));
  EXPECT_TRUE(keeps('code', OSType{'2vuy'}));
  const std::int64_t large = -5'000'000'000;
  double found = 0;
  EXPECT_EQ(write('year', 'comp', sizeof large, &large), noErr);
  // Written as a 64-bit integer and read as 'doub', which can hold -5'000'000'000 exactly.
  EXPECT_EQ(KMGetObjectProperty(token, 'meta', 'year', 'doub', &found, sizeof found, nullptr, nullptr, 0),
            noErr);
  EXPECT_EQ(found, -5e9);
}

TEST_F(MetaDataMessages, ChooseAmongLocales) {
  const Owned<MRDataRef> key(MRDataCreate(nullptr, "name", 4));
  MRDataRef reference = key;
  const ComponentMsgParam name{'key ', 'mrdt', sizeof reference, coreObjectParameter, &reference};
  const OSType common = 'comn';
  const ComponentMsgParam format{'keyf', 'code', 4, 0, &common};
  for (const auto& [locale, value] : {std::pair{"de", "Ferien"}, {"en", "Holiday"}}) {
    EXPECT_EQ(command('amta', {name, format, text('loc ', locale), text('data', value)}), noErr);
  }
  EXPECT_EQ(read('name', {text('loc ', "de")}), "Ferien");
  // A locale that is asked for and not there is an error; neither "de" nor "en" steps in for it.
  EXPECT_EQ(read('name', {text('loc ', "fr")}), std::to_string(noSuchMetaDataItem));
  // One without a language stands beside them.
  EXPECT_EQ(write('name', "Any", {text('loc ', "")}), noErr);
  EXPECT_EQ(read('name', {text('loc ', "")}), "Any");
  EXPECT_EQ(read('name', {text('loc ', "de")}), "Ferien");
  EXPECT_EQ(read('name'), "Holiday") << "the user's language";
  MRStringRef title = nullptr;
  EXPECT_EQ(KMGetMovieProperty(movie, 'moov', 'name', sizeof title, &title, nullptr), noErr);
  EXPECT_TRUE(MREqual(title, MRLiteral("Holiday")));
  MRRelease(title);

  MRDictionaryRef all = nullptr;
  ASSERT_EQ(KMGetObjectProperty(token, 'meta', 'metx', 'mrdr', &all, sizeof all, nullptr, nullptr, 0), noErr);
  const auto* items = static_cast<MRArrayRef>(MRDictionaryGetValue(all, MRLiteral("name")));
  ASSERT_TRUE(items);
  // 'metx' lists the values of a key side by side, here "Ferien", "Holiday" and "Any", while
  // 'meta' below gives just the chosen one. items is part of all, so it is not used after the
  // release.
  EXPECT_EQ(MRArrayGetCount(items), 3);
  MRRelease(all);
  ASSERT_EQ(KMGetObjectProperty(token, 'meta', 'meta', 'mrdr', &all, sizeof all, nullptr, nullptr, 0), noErr);
  EXPECT_TRUE(MREqual(MRDictionaryGetValue(all, MRLiteral("name")), MRLiteral("Holiday")));
  MRRelease(all);

  // No locale is named, so the item that read('name') would choose is removed, which is the
  // English one. After that "Any" comes before "Ferien".
  EXPECT_EQ(command('rmta', {name, format}), noErr);
  EXPECT_EQ(read('name'), "Any");
  EXPECT_EQ(command('rmta', {}), noSuchParameter);
}

// User data, which other programs show, has no countries. Each has an item of its own beside it.
TEST_F(MetaDataMessages, KeepATitleForEachCountry) {
  const UserData userData = GetMovieUserData(movie);
  constexpr OSType title = "\251nam"_code;
  // "eng" is packed in the same way as "und": 5 * 1024 + 14 * 32 + 7 = 5575.
  constexpr std::int16_t undetermined = 21956, english = 5575;
  const auto shown = [&] {
    const OwnedHandle text(NewHandle(0));
    GetUserDataText(userData, text, title, 1, english);
    return contentsOf(text);
  };
  // A title without a language is there before 'name' is written. What is asked for in English
  // must then be the new name and not this one.
  EXPECT_EQ(AddUserDataText(userData, handleOf("Film"), title, 1, undetermined), noErr);
  for (const char* const name : {"Fall", "Fall, again"}) {
    EXPECT_EQ(write('name', name, {text('loc ', "en_US")}), noErr);
    EXPECT_EQ(shown(), name) << "a film that is renamed is new for other programs too";
  }
  EXPECT_EQ(write('name', "Autumn", {text('loc ', "en_GB")}), noErr);
  EXPECT_EQ(read('name', {text('loc ', "en_GB")}), "Autumn");
  EXPECT_EQ(read('name', {text('loc ', "en_US")}), "Fall, again");
  // The British title has an item of its own, and the user data still shows the American one,
  // which was written before it.
  EXPECT_EQ(shown(), "Fall, again");

  const OSType format = 'udta';
  EXPECT_EQ(write('cprt', "Color", {text('loc ', "en_US"), {'mdsf', 'code', 4, 0, &format}}), noErr);
  // Comes after the American text and must stand beside it instead of replacing it, as the two
  // reads below show.
  EXPECT_EQ(write('cprt', "Colour", {text('loc ', "en_GB")}), noErr);
  EXPECT_EQ(read('cprt', {text('loc ', "en_GB")}), "Colour");
  EXPECT_EQ(read('cprt', {text('loc ', "en_US")}), "Color");
}
