// Lines of text go into a film by one way, and are found, listed and read by another program in every other.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "host/scrap.h"
#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/support/bytes.h"
#include "tests/support/ffmpeg.h"

namespace {

Owned<MRStringRef> stringOf(const std::string& utf8) {
  return Owned<MRStringRef>(
      MRStringCreateWithBytes(nullptr, utf8.data(), static_cast<MRIndex>(utf8.size()), encodingUTF8, false));
}
// An empty string comes back where the conversion gives no data.
std::string bytesIn(const std::string& utf8, TextEncoding encoding) {
  const Owned<MRDataRef> data(MRStringCreateExternalRepresentation(nullptr, stringOf(utf8), encoding, 0));
  return data ? std::string(reinterpret_cast<const char*>(MRDataGetBytes(data)),
                            static_cast<std::size_t>(MRDataGetLength(data)))
              : "";
}

// The bytes are copied into a handle that is released on return. The result of the paste is not
// looked at; the test notices a failure when it finds no text track.
void paste(Movie movie, OSType type, const std::string& bytes) {
  OwnedHandle data;
  PtrToHand(bytes.data(), data.out(), static_cast<Size>(bytes.size()));
  PasteHandleIntoMovie(data, type, movie, pasteInParallel, nullptr);
}

// One route by which text gets into a film. The name appears in the trace of a failure, and
// whatever the route, the film is checked in the same way afterwards.
struct WayIn {
  const char* name;
  std::function<void(Movie, const std::string& text)> add;
};
const WayIn ways[] = {
    {"pasted", [](Movie movie, const std::string& text) { paste(movie, 'TEXT', text); }},
    {"pasted as Unicode",
     [](Movie movie, const std::string& text) {
       paste(movie, 'utxt', bytesIn(text, encodingUTF16BigEndian));
     }},
    {"clipboard",
     [](Movie movie, const std::string& text) {
       // The clipboard is cleared and then offers 'utxt' alone, while the paste names 'TEXT' and
       // passes no handle. The text must therefore come from the clipboard and be converted from
       // UTF-16.
       const std::string unicode = bytesIn(text, encodingUTF16BigEndian);
       ClearScrap();
       PutScrapFlavor('utxt', unicode.data(), static_cast<Size>(unicode.size()));
       PasteHandleIntoMovie(nullptr, 'TEXT', movie, pasteInParallel, nullptr);
     }},
    {"file",
     [](Movie movie, const std::string& text) {
       write("lines.txt", text);
       const OwnedInstance importer(OpenDefaultComponent('eat ', 'TEXT'));
       Track track = nullptr;
       TimeValue added = 0;
       std::uint32_t did = 0;
       MovieImportDataRef(importer, refOf("lines.txt"), 'alis', movie, nullptr, &track, 0, &added, 0, &did);
     }},
};

bool finds(Movie movie, const std::string& word) {
  KMObjectToken object{};
  KMGetMovieObjectToken(&object, movie);
  const Owned<MRStringRef> string = stringOf(word);
  // The parameter carries the address of a string reference, not the reference itself, so a plain
  // variable is needed that lives until the message has been sent.
  MRStringRef text = string;
  const ComponentMsgParam data{'data', 'mrst', sizeof text, coreObjectParameter, &text};
  return KMSendToObject(object, 0, nullptr, 'cmd ', 'find', &data, 1, 0) == noErr;
}

// The chapters of a film whose first track has the texts as such.
std::string chaptersOf(Movie movie) {
  // A bar follows every title, so "Holiday" and "Next" become "Holiday|Next|", and an additional
  // or empty chapter would show as well. Without a chapter list the result is empty.
  std::string names;
  Owned<MRArrayRef> all;
  KMGetMovieProperty(movie, 'chap', 'clst', sizeof(MRArrayRef), all.out(), nullptr);
  for (MRIndex i = 0; all && i < MRArrayGetCount(all); ++i) {
    const auto chapter = static_cast<MRDictionaryRef>(MRArrayGetValueAtIndex(all, i));
    // The buffer starts empty, so a title that is missing or cannot be converted adds just the bar
    // and not stray bytes.
    char name[256] = "";
    MRStringGetCString(static_cast<MRStringRef>(MRDictionaryGetValue(chapter, MRLiteral("Name"))), name,
                       sizeof name, encodingUTF8);
    names += std::string(name) + "|";
  }
  return names;
}

}  // namespace

// Every way in is tried with every text. The same two titles must then be found by search, listed
// as chapters, listed again after flattening, and read from the flat file by ffprobe.
TEST(LinesOfText, AreWhatWasMeantWhereverTheyAreRead) {
  // Skipping comes before EnterMovies, so there is nothing to undo.
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_EQ(EnterMovies(), noErr);
  ASSERT_TRUE(ffmpeg("-f lavfi -i testsrc=size=64x48:rate=10 -t 4 -c:v mjpeg plain.mov"));
  for (const WayIn& way : ways) {
    // The bytes of "ß’" in Halden Roman are a letter of UTF-8.
    for (const std::string first :
         {"Holiday", "Café Größe", "Strauß’ Walzer", "Привет", "東京物語", "🎬 Film"}) {
      SCOPED_TRACE(std::string(way.name) + ": " + first);
      // The film is opened anew for each text, so its first text track is the one just added and
      // not one of an earlier round.
      const MovieIn film("plain.mov");
      // The line break parts the text into two samples, which later count as two chapters.
      way.add(film.movie, first + "\nNext");
      const Track titles = GetMovieIndTrackType(film.movie, 1, 'text', matchesMediaType);
      ASSERT_TRUE(titles) << GetMoviesError();
      // The chapters are looked up through this reference from the picture track to the text
      // track, so it has to be in place before chaptersOf is called.
      AddTrackReference(GetMovieIndTrack(film.movie, 1), titles, 'chap', nullptr);
      EXPECT_TRUE(finds(film.movie, first));
      EXPECT_EQ(chaptersOf(film.movie), first + "|Next|");

      const Movie flat = FlattenMovieDataToDataRef(film.movie, flattenAddMovieToDataFork, refOf("flat.mov"),
                                                   'alis', 'TEST', 0, createMovieFileDeleteCurFile);
      ASSERT_TRUE(flat) << GetMoviesError();
      EXPECT_EQ(chaptersOf(flat), first + "|Next|");
      // The movie is let go before the other program reads its file.
      DisposeMovie(flat);
      EXPECT_EQ(ffprobe("flat.mov", "chapter_tags=title"), (std::vector<std::string>{first, "Next"}));
    }
  }
  ExitMovies();
}

TEST(LinesOfText, LieOverTheFilmOrAreShownInItsPlace) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_EQ(EnterMovies(), noErr);
  ASSERT_TRUE(ffmpeg("-f lavfi -i color=green:s=640x360:r=5:d=4 -c:v rawvideo -pix_fmt uyvy422 green.mov"));
  const std::string longText =  // of four lines
      "A long text that somebody pastes into a film goes on and on, and still on, until the very last of all "
      "its "
      "words can be read over the picture, as it can in any film of today, however small the window is that "
      "shows "
      "it, or large, and then it ends";
  struct Case {
    bool isOver;
    std::string text;
    // Rows count from the top of the picture. The letters must lie strictly between top and
    // bottom, and their first and last rows must be more than least apart.
    int top, bottom, least;  // of the letters, which take as many rows
  };
  // Over the film, the title belongs near the lower edge of the 360 rows; in its place, it belongs
  // around the middle, row 180. The long text needs more than 85 rows, which one line would not
  // fill.
  for (const auto& [isOver, letters, highest, lowest, least] :
       {Case{true, "Title", 270, 350, 8}, Case{false, "Title", 140, 200, 8},
        Case{true, longText, 190, 350, 85}, Case{false, longText, 90, 270, 85}}) {
    const MovieIn film("green.mov");
    OwnedHandle text;
    PtrToHand(letters.data(), text.out(), static_cast<Size>(letters.size()));
    // Without the flag the text is inserted at the current time, the start, and pushes the film
    // back, so the first picture is text alone. The plus turns the constant into a plain number
    // like the 0 beside it.
    PasteHandleIntoMovie(text, 'TEXT', film.movie, isOver ? +pasteInParallel : 0, nullptr);
    constexpr Rect all{0, 0, 360, 640};
    GWorldPtr world = nullptr;
    ASSERT_EQ(KMNewGWorld(&world, 32, &all, nullptr, nullptr, 0), noErr);
    SetMovieGWorld(film.movie, world, nullptr);
    SetMovieActive(film.movie, true);
    // The first picture is drawn here, so the world has to be set and the movie active before this
    // call.
    MoviesTask(film.movie, 0);
    const auto colorAt = [&](int h, int v) {
      RGBColor color;
      GetPixel(*GetPortPixMap(world), static_cast<std::int16_t>(h), static_cast<std::int16_t>(v), &color);
      return color;
    };
    // Both begin at the wrong end. If no letter is found they stay 360 and 0, and the check that
    // bottom exceeds top + least fails.
    int top = 360, bottom = 0;
    // One counter runs through the picture row by row: 1000 is column 360 of row 1.
    for (int at = 0; at < 360 * 640; ++at) {
      // The film's green has hardly any red, so it is passed over, as are the dim edges of
      // letters. What remains is nearly white.
      if (colorAt(at % 640, at / 640).red < 0xF000) continue;
      top = std::min(top, at / 640);
      bottom = std::max(bottom, at / 640);
    }
    // The corner lies far from the letters, so it shows whether the green film is still behind
    // them.
    EXPECT_EQ(colorAt(5, 5).green > 0x4000, isOver);
    EXPECT_GT(bottom, top + least);
    EXPECT_GT(top, highest);
    EXPECT_LT(bottom, lowest);
    // The film outlives the world in this round, so it must stop using the world before that is
    // disposed of.
    SetMovieGWorld(film.movie, nullptr, nullptr);
    DisposeGWorld(world);
  }
  ExitMovies();
}

// A long line among short ones looks otherwise, and so do speakers with colours of their own.
TEST(LinesOfText, AreReadByOtherProgramsHoweverTheyLook) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_EQ(EnterMovies(), noErr);
  ASSERT_TRUE(ffmpeg("-f lavfi -i color=green:s=640x360:r=5:d=8 -c:v rawvideo -pix_fmt uyvy422 green.mov"));
  const MovieIn film("green.mov");
  std::string longText;
  // Forty times seven characters make a line of 280, far longer than "Short".
  for (int i = 0; i < 40; ++i) longText += "and on ";
  paste(film.movie, 'TEXT', "Short\n" + longText);
  const Track track = GetMovieIndTrackType(film.movie, 1, 'text', matchesMediaType);
  ASSERT_TRUE(track);
  // The two lines look different, so each needs a description of its own. With a single one, the
  // export below would not test a change of looks.
  ASSERT_EQ(GetMediaSampleDescriptionCount(GetTrackMedia(track)), 2);

  const Movie flat = FlattenMovieDataToDataRef(film.movie, flattenAddMovieToDataFork, refOf("flat.mov"),
                                               'alis', 'TEST', 0, createMovieFileDeleteCurFile);
  ASSERT_TRUE(flat) << GetMoviesError();
  DisposeMovie(flat);
  ASSERT_TRUE(ffmpeg("-i flat.mov -map 0:s:0 texts.srt"));
  const std::string texts = read("texts.srt");
  // A fragment of the long line is enough, so it does not matter where the other program breaks
  // it.
  for (const std::string text : {"Short", "and on"})
    EXPECT_NE(texts.find(text), texts.npos) << text << " in " << texts;
  ExitMovies();
}
