// A title goes in by one way and comes out of all the others, also when the film was saved in between.
#include <gtest/gtest.h>

#include <functional>
#include <string_view>

#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/support/bytes.h"
#include "tests/support/ffmpeg.h"

namespace {

constexpr OSType commonName = 'name', storedName = "\251nam"_code;
constexpr std::int16_t english = 0, russian = 32, japanese = 11;

Owned<MRStringRef> stringOf(const std::string& utf8) {
  return Owned<MRStringRef>(
      MRStringCreateWithBytes(nullptr, utf8.data(), static_cast<MRIndex>(utf8.size()), encodingUTF8, false));
}
// Anything that is not a string gives "no text", so a wrong type shows up in the comparison
// instead of being read as a string.
std::string textOf(MRTypeRef object) {
  if (!object || MRGetTypeID(object) != MRStringGetTypeID()) return "no text";
  const auto string = static_cast<MRStringRef>(object);
  // A UTF-16 unit takes at most three bytes in UTF-8, and one more byte is for the null at the
  // end. Returning c_str() then drops the room that was not used.
  std::string utf8(static_cast<std::size_t>(MRStringGetLength(string)) * 3 + 1, '\0');
  MRStringGetCString(string, utf8.data(), static_cast<MRIndex>(utf8.size()), encodingUTF8);
  return utf8.c_str();
}
// An empty result makes the way "user data" fall back to UTF-8.
std::string bytesIn(const std::string& utf8, TextEncoding encoding) {
  const Owned<MRDataRef> data(MRStringCreateExternalRepresentation(nullptr, stringOf(utf8), encoding, 0));
  return data ? std::string(reinterpret_cast<const char*>(MRDataGetBytes(data)),
                            static_cast<std::size_t>(MRDataGetLength(data)))
              : "";
}

OSErr addItem(Movie movie, OSType storageFormat, const std::string& bytes, std::uint32_t type) {
  KMMetaDataContext metaData = nullptr;
  KMCopyMovieMetaData(movie, &metaData);
  const OSErr error =
      KMMetaDataAddItem(metaData, storageFormat, 'comn', &commonName, sizeof commonName, bytes.data(),
                        static_cast<std::uint32_t>(bytes.size()), type, nullptr);
  KMMetaDataRelease(metaData);
  return error;
}

OSErr setByObject(Movie movie, const std::string& title, const char* locale) {
  KMObjectToken object{};
  KMGetMovieObjectToken(&object, movie);
  const Owned<MRStringRef> string = stringOf(title);
  // The property takes the address of a plain reference, so the owned string is first put into a
  // variable of that type. The owner stays alive until the call is over.
  MRStringRef value = string;
  // The size counts the null at the end, so "en_US" gives 6. With an empty locale the parameter is
  // still filled in, but the call is told that there are 0 of them.
  const ComponentMsgParam language{'loc ', 'cstr', static_cast<std::uint32_t>(std::strlen(locale) + 1), 0,
                                   locale};
  return KMSetObjectProperty(object, 'meta', 'name', 'mrst', &value, sizeof value, 0, &language,
                             *locale ? 1 : 0);
}

OSErr addUserData(Movie movie, const std::string& bytes, std::int16_t language) {
  OwnedHandle text;
  PtrToHand(bytes.data(), text.out(), static_cast<Size>(bytes.size()));
  return AddUserDataText(GetMovieUserData(movie), text, storedName, 1, language);
}

// The name is more than a label for messages: the test decides by it which tag ffprobe should show
// and which ways it skips there. The language matters only to "user data" and "object, for a
// language".
struct Way {
  const char* name;
  std::function<OSErr(Movie, const std::string& title, std::int16_t language)> set;
};
// The classic encodings are for what they can hold.
const Way waysIn[] = {
    {"item, UTF-8",
     [](Movie m, const std::string& t, std::int16_t) { return addItem(m, 'mdta', t, metaDataUTF8); }},
    {"item, UTF-16",
     [](Movie m, const std::string& t, std::int16_t) {
       return addItem(m, 'mdta', bytesIn(t, encodingUTF16BigEndian), metaDataUTF16);
     }},
    {"music item",
     [](Movie m, const std::string& t, std::int16_t) { return addItem(m, 'tnrs', t, metaDataUTF8); }},
    {"text of user data",
     [](Movie m, const std::string& t, std::int16_t) { return addItem(m, 'udta', t, metaDataUTF8); }},
    {"user data",
     [](Movie m, const std::string& t, std::int16_t language) {
       const TextEncoding encoding = language == russian ? 7u : language == japanese ? 1u : encodingRoman;
       const std::string classic = bytesIn(t, encoding);
       // Text that the classic encoding cannot give, as with the film emoji in Roman, goes in as
       // UTF-8 under the language 21956.
       return classic.empty() ? addUserData(m, t, 21956) : addUserData(m, classic, language);
     }},
    {"object", [](Movie m, const std::string& t, std::int16_t) { return setByObject(m, t, ""); }},
    {"object, for a language",
     [](Movie m, const std::string& t, std::int16_t language) {
       return setByObject(m, t, language == russian ? "ru_RU" : language == japanese ? "ja_JP" : "en_US");
     }},
};

// Reads the title as an item with a common key, as a property of the movie, as a property of its
// object, and from the dictionary of all metadata. The errors of the calls are not looked at, as a
// failed reading is meant to show in the text. The four parts are joined by "|", so the result
// tells which way differs.
std::string everyWayOut(Movie movie) {
  std::string all;
  KMMetaDataContext metaData = nullptr;
  KMCopyMovieMetaData(movie, &metaData);
  KMMetaDataItem item = 0;
  Owned<MRTypeRef> value;
  KMMetaDataGetNextItem(metaData, 0, 0, 'comn', &commonName, sizeof commonName, &item);
  KMMetaDataCopyItemValueAsMRType(metaData, &item, value.out());
  KMMetaDataRelease(metaData);
  all += textOf(value) + "|";
  KMGetMovieProperty(movie, 'moov', 'name', sizeof(MRStringRef), value.out(), nullptr);
  all += textOf(value) + "|";
  KMObjectToken object{};
  KMGetMovieObjectToken(&object, movie);
  KMGetObjectProperty(object, 'meta', 'name', 'mrst', value.out(), sizeof(MRStringRef), nullptr, nullptr, 0);
  all += textOf(value) + "|";
  KMGetObjectProperty(object, 'meta', 'meta', 'mrdr', value.out(), sizeof(MRDictionaryRef), nullptr, nullptr,
                      0);
  // The string in the dictionary is only borrowed, so value has to keep the dictionary until
  // textOf has copied the text.
  const auto dictionary = static_cast<MRDictionaryRef>(value.get());
  return all + textOf(dictionary ? MRDictionaryGetValue(dictionary, MRLiteral("name")) : nullptr);
}

}  // namespace

TEST(Titles, ComeOutOfEveryWayAsTheyWentIn) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_EQ(EnterMovies(), noErr);
  ASSERT_TRUE(ffmpeg("-f lavfi -i testsrc=size=64x48:rate=10 -t 0.2 -c:v mjpeg plain.mov"));
  // Each "долго " is 11 bytes, so the loop stops at 1819 * 11 = 20009 bytes. The "!" at the end
  // shows whether a long title was cut.
  std::string longText;
  while (longText.size() < 20'000) longText += "долго ";
  longText += "!";
  const struct {
    std::string title;
    std::int16_t language;
  } cases[] = {{"Holiday", english},   {"Café Größe", english}, {"Привет", russian},
               {"東京物語", japanese}, {"🎬 Film", english},     {longText, russian}};
  for (const Way& way : waysIn) {
    for (const auto& [title, language] : cases) {
      // The cut is in bytes and may split a letter of the long title, which matters only for the
      // message.
      SCOPED_TRACE(std::string(way.name) + ": " + title.substr(0, 20));
      // One title for each of the four readings in everyWayOut, in the same form.
      const std::string everywhere = title + "|" + title + "|" + title + "|" + title;
      // The movie is opened anew for every title, so none of them meets the title of the round
      // before.
      const MovieIn film("plain.mov");
      ASSERT_EQ(way.set(film.movie, title, language), noErr);
      EXPECT_EQ(everyWayOut(film.movie), everywhere);

      const OwnedHandle stored(NewHandle(0));
      ASSERT_EQ(PutMovieIntoHandle(film.movie, stored), noErr);
      Movie saved = nullptr;
      // The first round trip stays in memory. Only the metadata is read from the copy, so its data
      // references need not be resolved.
      ASSERT_EQ(NewMovieFromHandle(&saved, stored, newMovieDontResolveDataRefs, nullptr), noErr);
      EXPECT_EQ(everyWayOut(saved), everywhere) << "saved";
      DisposeMovie(saved);

      // The second round trip goes through a file. The flag replaces flat.mov from the round
      // before.
      const Movie flat = FlattenMovieDataToDataRef(film.movie, flattenAddMovieToDataFork, refOf("flat.mov"),
                                                   'alis', 'TEST', 0, createMovieFileDeleteCurFile);
      ASSERT_TRUE(flat) << GetMoviesError();
      EXPECT_EQ(everyWayOut(flat), everywhere) << "flattened";
      DisposeMovie(flat);
      // Another program reads user data in its own classic encoding, no items in UTF-16, and shows our names
      // of items as they are.
      const std::string_view name = way.name;
      // This is the last step of the round, so continue skips nothing but the check by ffprobe.
      if (title != "Привет" || name == "user data" || name == "item, UTF-16") continue;
      // Names are compared from their start, so "music item" and "text of user data" do not count
      // as ours and must appear as a plain title.
      const bool isOurItem = name.starts_with("item") || name.starts_with("object");
      const char* tag = isOurItem ? "format_tags=velmar.kinemo.displayname" : "format_tags=title";
      EXPECT_EQ(ffprobe("flat.mov", tag), std::vector<std::string>{title});
    }
  }
  ExitMovies();
}
