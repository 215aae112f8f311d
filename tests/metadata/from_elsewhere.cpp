// Titles that other programs write and read.
#include <gtest/gtest.h>

#include <optional>

#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/support/ffmpeg.h"

namespace {

// Has ffmpeg write film.mov with the given tags, opens it and keeps its metadata at hand. Every
// object uses the same file name, so a test should have only one at a time, and ffprobe sees
// changes only after save().
class TitledFilm {
 public:
  explicit TitledFilm(const std::string& options) {
    EXPECT_TRUE(ffmpeg("-f lavfi -i testsrc=size=64x48:rate=10 -t 1 -c:v mjpeg " + options + " film.mov"));
    // The file exists only after ffmpeg has run, which is why film_ is optional and is filled here
    // instead of in an initializer.
    film_.emplace("film.mov");
    KMCopyMovieMetaData(film_->movie, &metaData);
  }
  // The body runs before the members are destroyed, so the metadata is released while its movie is
  // still open.
  ~TitledFilm() { KMMetaDataRelease(metaData); }
  // A copy would release the same metadata twice.
  TitledFilm(const TitledFilm&) = delete;
  TitledFilm& operator=(const TitledFilm&) = delete;

  // Writes the changed movie back into film.mov. The first error of opening or updating is
  // returned, and the storage is closed in either case.
  OSErr save() const {
    constexpr std::uint32_t forReadingAndWriting = 9;
    ComponentInstance storage = nullptr;
    OSErr error = OpenMovieStorage(refOf("film.mov"), 'alis', forReadingAndWriting, &storage);
    if (error == noErr) error = UpdateMovieInStorage(film_->movie, storage);
    CloseMovieStorage(storage);
    return error;
  }

  Movie movie() const { return film_->movie; }

  KMMetaDataContext metaData = nullptr;

 private:
  std::optional<MovieIn> film_;
};

}  // namespace

TEST(TitlesFromElsewhere, AreReadThereAfterAChangeHere) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_EQ(EnterMovies(), noErr);
  {
    // The block around the film ends its life before ExitMovies is called.
    const TitledFilm film("-metadata title=Old -metadata comment=More");
    const OSType title = 'name';
    KMMetaDataItem item = 0;
    ASSERT_EQ(KMMetaDataGetNextItem(film.metaData, 'udta', 0, 'comn', &title, sizeof title, &item), noErr);
    const std::string text = "Grüße";
    EXPECT_EQ(KMMetaDataSetItem(film.metaData, item, text.data(), static_cast<std::uint32_t>(text.size()),
                                metaDataUTF8),
              noErr);
    EXPECT_EQ(film.save(), noErr);
    // ffprobe puts both tags on one line, title first, so this also shows that the comment was
    // left alone.
    EXPECT_EQ(ffprobe("film.mov", "format_tags=title,comment"), (std::vector<std::string>{text + ",More"}));
  }
  ExitMovies();
}

TEST(TitlesFromElsewhere, AreGoneWhenScriptsRenameTheFilm) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_EQ(EnterMovies(), noErr);
  // ffmpeg keeps the title in a different place for each of these: in user data, in an MP4 item
  // list, or under named keys. The file is called film.mov each time, so "-f mp4" has to say what
  // is in it.
  for (const std::string format : {"", "-f mp4", "-movflags use_metadata_tags"}) {
    SCOPED_TRACE(format);
    const TitledFilm film("-metadata title=Old -metadata comment=More " + format);
    KMObjectToken object{};
    ASSERT_EQ(KMGetMovieObjectToken(&object, film.movie()), noErr);
    const std::string text = "Grüße Привет";
    MRStringRef title =
        MRStringCreateWithBytes(nullptr, text.data(), static_cast<MRIndex>(text.size()), encodingUTF8, false);
    EXPECT_EQ(KMSetObjectProperty(object, 'meta', 'name', 'mrst', &title, sizeof title, 0, nullptr, 0),
              noErr);
    // The property was set from the address of the reference, and the string made above still
    // belongs to the test.
    MRRelease(title);
    // The size of 4 includes the null after "Ann".
    EXPECT_EQ(KMSetObjectProperty(object, 'meta', 'cprt', 'cstr', "Ann", 4, 0, nullptr, 0), noErr);
    EXPECT_EQ(film.save(), noErr);
    EXPECT_EQ(ffprobe("film.mov", "format_tags=title,comment"), (std::vector<std::string>{text + ",More"}))
        << "also when the film gets a copyright, which it had not yet";
    if (format.ends_with("metadata_tags")) {
      EXPECT_EQ(ffprobe("film.mov", "format_tags=copyright"), std::vector<std::string>{"Ann"});
    }
  }
  ExitMovies();
}

TEST(TitlesFromElsewhere, StayWithTracksThatAreFlattened) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_EQ(EnterMovies(), noErr);
  {
    // The option with s:v names the video track and not the film.
    const TitledFilm film("-metadata title=Old -metadata:s:v handler_name=Kommentar");
    const Movie flat = FlattenMovieDataToDataRef(film.movie(), flattenAddMovieToDataFork, refOf("flat.mov"),
                                                 'alis', 'TEST', 0, 0);
    EXPECT_EQ(GetMoviesError(), noErr);
    if (flat) DisposeMovie(flat);
    const std::vector<std::string> names = ffprobe("flat.mov", "stream_tags=handler_name");
    ASSERT_EQ(names.size(), 1u);
    // In QuickTime files the handler name may begin with a byte for its length, so only the end is
    // compared.
    EXPECT_TRUE(names[0].ends_with("Kommentar")) << names[0] << ", perhaps behind its length";
  }
  ExitMovies();
}

TEST(TitlesFromElsewhere, HaveTheNamesThatTheirTableSays) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_EQ(EnterMovies(), noErr);
  {
    const TitledFilm film("-metadata title=Old -movflags use_metadata_tags");
    KMMetaDataItem item = 0;
    ASSERT_EQ(KMMetaDataGetNextItem(film.metaData, 'tnrs', 0, 0, nullptr, 0, &item), noErr);
    // Starting with zeros, the array has a null behind the five letters of "title", whether or not
    // the property brings one.
    char key[16] = "";
    EXPECT_EQ(KMMetaDataGetItemProperty(film.metaData, item, 'mdit', 'key ', sizeof key, key, nullptr),
              noErr);
    EXPECT_STREQ(key, "title");
  }
  ExitMovies();
}

TEST(TitlesFromElsewhere, AreFoundByTheirCommonKeysWhereverTheyAreKept) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_EQ(EnterMovies(), noErr);
  // The 3GP film needs another size and codec. ffmpeg takes the last -c:v it is given, so mpeg4
  // wins over the mjpeg that TitledFilm puts in front.
  for (const std::string format :
       {"", "-f mp4", "-movflags use_metadata_tags", "-s 176x144 -c:v mpeg4 -f 3gp"}) {
    SCOPED_TRACE(format);
    const TitledFilm film("-metadata title=Old -metadata artist=Ann " + format);
    for (const auto& [key, text] : {std::pair<OSType, const char*>{'name', "Old"}, {'arts', "Ann"}}) {
      KMMetaDataItem item = 0;
      // Storage format 0 searches every place, so the same common key must lead to the title in
      // all four kinds of file.
      EXPECT_EQ(KMMetaDataGetNextItem(film.metaData, 0, 0, 'comn', &key, sizeof key, &item), noErr) << text;
      char value[4] = "";
      // Only 3 of the 4 bytes are offered, which leaves the null at the end in place.
      EXPECT_EQ(KMMetaDataGetItemValue(film.metaData, item, value, 3, nullptr), noErr);
      EXPECT_STREQ(value, text);
      // The way back: the item has a key of its own format, and that must map to the same common
      // key that found it.
      OSType common = 0;
      EXPECT_EQ(
          KMMetaDataGetItemProperty(film.metaData, item, 'mdit', 'ckey', sizeof common, &common, nullptr),
          noErr);
      EXPECT_EQ(common, key);
    }
  }
  ExitMovies();
}

TEST(TitlesFromElsewhere, AreStillReadThereBesideNewOnes) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_EQ(EnterMovies(), noErr);
  for (const std::string format : {"", "-f mp4", "-movflags use_metadata_tags"}) {
    SCOPED_TRACE(format);
    const TitledFilm film("-metadata title=Old -metadata artist=Ann " + format);
    const std::string key = "test.title";
    // The second round works on the file saved by the first and must replace "Neu" instead of
    // adding to it. In the first round there is nothing to remove yet, so the result of the
    // removal is not checked.
    for (const char* const value : {"Neu", "New"}) {
      KMMetaDataRemoveItemsWithKey(film.metaData, 'mdta', 'mdta', key.data(),
                                   static_cast<std::uint32_t>(key.size()));
      EXPECT_EQ(KMMetaDataAddItem(film.metaData, 'mdta', 'mdta', key.data(),
                                  static_cast<std::uint32_t>(key.size()), value, 3, metaDataUTF8, nullptr),
                noErr);
      EXPECT_EQ(film.save(), noErr);
      EXPECT_EQ(ffprobe("film.mov", "format_tags=title"), std::vector<std::string>{"Old"});
      EXPECT_EQ(ffprobe("film.mov", "format_tags=artist"), std::vector<std::string>{"Ann"});
      EXPECT_EQ(ffprobe("film.mov", "format_tags=test.title"), std::vector<std::string>{value});
    }
  }
  ExitMovies();
}

TEST(Covers, AreSeenElsewhere) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_EQ(EnterMovies(), noErr);
  for (const std::string format : {"", "-f mp4"}) {
    for (const auto& [file, type] : {std::pair("cover.jpg", metaDataJPEG), {"cover.png", metaDataPNG}}) {
      // A new film for every picture, so there is never a cover from the round before.
      const TitledFilm film(format);
      ASSERT_TRUE(ffmpeg("-f lavfi -i testsrc=size=80x80 -frames:v 1 " + std::string(file)));
      const std::string picture = read(file);
      const OSType cover = 'artw';
      EXPECT_EQ(KMMetaDataAddItem(film.metaData, 'tnrs', 'comn', &cover, sizeof cover, picture.data(),
                                  static_cast<std::uint32_t>(picture.size()), type, nullptr),
                noErr);
      EXPECT_EQ(film.save(), noErr);
      const std::vector<std::string> covers =
          ffprobe("film.mov", "stream=width:stream_disposition=attached_pic");
      // The widths tell the streams apart: 64 is the film and 80 the cover, which alone is marked
      // as an attached picture.
      EXPECT_EQ(covers, (std::vector<std::string>{"64,0", "80,1"})) << file << format;
    }
  }
  ExitMovies();
}
