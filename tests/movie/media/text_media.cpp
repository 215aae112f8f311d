// Text tracks: what they show, and what is found in them.
#include <algorithm>
#include <cstdlib>

#include "host/clock.h"
#include "host/grevel.h"
#include "host/grevel/fonts/fonts.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_kinds.h"
#include "kinemo/text_search.h"
#include "tests/movie/video.h"

namespace {

// Appends one sample: a description, and the text behind its length. Samples follow one another,
// so the durations also set the start times: after "First" with 40, "Second" starts at 40.
void addText(const MemoryTrack& track, const std::string& text, TimeValue duration,
             TextAlignment alignment = alignTextLeft) {
  // The memory is cleared because only some fields are set below; the others have to be zero and
  // not left to chance.
  const OwnedHandle handle(QRMemNewHandleClear(sizeof(TextDescription)));
  TextDescription& description = *reinterpret_cast<TextDescription*>(*Handle{handle});
  description.size = sizeof description;
  description.type = 'text';
  description.alignment = alignment;
  description.background = white;
  description.color = black;
  // The length takes two bytes, the high one first: "First" is stored as 0, 5 and its five
  // letters. It counts bytes, so a letter in UTF-8 may add more than one.
  track.add(handle, std::string{static_cast<char>(text.size() >> 8), static_cast<char>(text.size())} + text,
            duration);
}

// The columns in which something is black, from the first to the last, and whether any pixel is blue.
struct Ink {
  // The starting values lose against any real column in min and max. Without black pixels they
  // stay as they are, and rows is 0, which is how an empty text is recognized.
  int left = 1000, right = -1, rows = 0;
  bool isMarked = false;
};
Ink inkOn(CGrafPtr port, int width, int height) {
  Ink ink;
  const std::string all = screen(port, width, height);
  for (int v = 0; v < height; ++v) {
    // A row in the text from screen() ends with a line break, hence width + 1: at a width of 120,
    // row 2 starts at 242.
    const int start = v * (width + 1);
    const std::string row = all.substr(static_cast<std::size_t>(start), static_cast<std::size_t>(width));
    if (row.find('k') != std::string::npos) {
      ink.left = std::min(ink.left, static_cast<int>(row.find('k')));
      ink.right = std::max(ink.right, static_cast<int>(row.rfind('k')));
      ++ink.rows;
    }
    ink.isMarked |= row.find('b') != std::string::npos;
  }
  return ink;
}

// Black letters on white, of which the first ones have a size and a colour of their own.
std::string shownWithStyle(const std::string& text, int characters, int size, const std::string& color) {
  const PictureMovie movie;
  const MemoryTrack track(movie, 'sbtl', {0, 0, 60, 120});
  // The length is given explicitly because the bytes contain zeros, at the first of which a plain
  // C string would end.
  const std::string description(
      "\0\0\0\56tx3g\0\0\0\0\0\0\0\1\0\0\0\0\1\0\xFF\xFF\xFF\xFF\0\0\0\0\0\0\0\0"
      "\0\0\0\0\0\1\1\20\0\0\0\xFF",
      46);
  OwnedHandle handle;
  PtrToHand(description.data(), handle.out(), static_cast<Size>(description.size()));
  // The two dots are places to fill in: byte 13 takes the number of characters and byte 17 the
  // size. The caller's four colour bytes are put behind these 18, so color has to be exactly that
  // long.
  std::string style("\0\0\0\26styl\0\1\0\0\0.\0\1\1.", 18);
  style[13] = static_cast<char>(characters);
  style[17] = static_cast<char>(size);
  // The length is a zero and one byte here, so the text must stay below 256 bytes. The style has
  // to follow the text directly.
  track.add(handle, std::string{0, static_cast<char>(text.size())} + text + style + color, 100);
  MoviesTask(movie, 0);
  return screen(movie.port, 120, 60);
}

// As the controller lists them: "0First 40Second ". There is none in front of the first one.
std::string chaptersOf(Movie movie) {
  const Rect place{0, 0, 20, 100};
  ComponentInstance controller = NewMovieController(movie, &place, 0);
  std::string all;
  // The limit of 8 ends the loop even if the controller never reports an end, so a list with
  // repeated chapters gives a wrong string and not a hang.
  for (std::uint32_t i = 0; i < 8; ++i) {
    ControllerChapter chapter{i, 7, {}};
    EXPECT_EQ(MCDoAction(controller, controllerGetChapter, &chapter), 1);
    // A negative start means that there is no such chapter. Index 0 is let through, since it
    // stands for the time before the first chapter and gives the "-1 " that the expected strings
    // begin with.
    if (chapter.start < 0 && i > 0) break;
    // The name is a Pascal string: name[0] holds the length and the letters start at name + 1.
    all += std::to_string(chapter.start) + std::string(chapter.name + 1, chapter.name + 1 + chapter.name[0]) +
           ' ';
  }
  DisposeMovieController(controller);
  return all;
}

}  // namespace

TEST(TextMedia, ListsChaptersForTheController) {
  const PictureMovie movie;
  const MemoryTrack video(movie, 'vide', {0, 0, 1, 3}), titles(movie, 'text', {0, 0, 10, 50});
  video.add({red}, 100);
  addText(titles, "First", 40);
  addText(titles, "Second", 60);
  AddTrackReference(video, titles, 'chap', nullptr);
  SetTrackEnabled(titles, false);

  EXPECT_EQ(chaptersOf(movie), "-1 0First 40Second ");
  // This takes out 10 to 30, from the middle of "First". Its two remaining pieces last 10 each, so
  // "Second" starts at 20, and the pieces must be listed as one chapter.
  EXPECT_EQ(DeleteMovieSegment(movie, 10, 20), noErr);
  EXPECT_EQ(chaptersOf(movie), "-1 0First 20Second ") << "each once, also when something was cut out of it";
  // Now 10 to 30 covers the second piece of "First" and the first 10 units of "Second", which
  // therefore starts at 10.
  EXPECT_EQ(DeleteMovieSegment(movie, 10, 20), noErr);
  EXPECT_EQ(chaptersOf(movie), "-1 0First 10Second ");

  // "Second" now runs from 10 to 60, and this cut splits it. The flattened movie below must still
  // have one sample for it, two with "First".
  EXPECT_EQ(DeleteMovieSegment(movie, 30, 10), noErr);
  const OwnedHandle data(NewHandle(0));
  OwnedHandle dataRef;
  // A data reference of type 'hndl' is a handle whose contents are another handle, here the one
  // that receives the flattened movie. That one has to live until flat is disposed of.
  const Handle file = data;
  ASSERT_EQ(PtrToHand(&file, dataRef.out(), sizeof file), noErr);
  const Movie flat = FlattenMovieDataToDataRef(movie, flattenAddMovieToDataFork, dataRef, 'hndl', 0, 0, 0);
  ASSERT_TRUE(flat) << GetMoviesError();
  EXPECT_EQ(chaptersOf(flat), "-1 0First 10Second ") << "and each has one text for other programs";
  EXPECT_EQ(GetMediaSampleCount(GetTrackMedia(GetMovieIndTrack(flat, 2))), 2);
  DisposeMovie(flat);
}

// Times of the film and of its chapters need not divide, and what is rounded must not move a chapter.
TEST(TextMedia, ListsChaptersAsBeforeWhenAPieceIsPastedBack) {
  const PictureMovie movie;
  const MemoryTrack video(movie, 'vide', {0, 0, 1, 3}), titles(movie, 'text', {0, 0, 10, 50});
  video.add({red}, 2400);
  // The titles last 4000 units of their own and the video 2400 of the film, a factor of 0.6. "B"
  // starts at 1333 * 0.6 = 799.8, listed as 800, and "C" at 2777 * 0.6 = 1666.2, listed as 1666.
  ASSERT_EQ(SetMediaTimeScale(titles.media, 1000), noErr);
  addText(titles, "A", 1333);
  addText(titles, "B", 1444);
  addText(titles, "C", 1223);
  AddTrackReference(video, titles, 'chap', nullptr);
  SetTrackEnabled(titles, false);
  // The pieces lie within "B" (1000 to 1100), across one border (700 to 900 holds 800) or across
  // both (790 to 1790). They are cut from the same movie in turn, so rounding errors would add up
  // from one round to the next.
  for (const auto& [start, duration] :
       {std::pair{1000, 100}, {700, 200}, {1284, 218}, {1502, 500}, {790, 1000}}) {
    SetMovieSelection(movie, start, duration);
    const Movie part = CutMovieSelection(movie);
    // A selection without duration is an insertion point. It puts the piece back where it was cut
    // out, without replacing what has moved up into its place.
    SetMovieSelection(movie, start, 0);
    PasteMovieSelection(movie, part);
    DisposeMovie(part);
    EXPECT_EQ(chaptersOf(movie), "-1 0A 800B 1666C ") << start;
  }
}

// Other programs write Unicode, whatever language they name.
TEST(TextMedia, ReadsUnicodeAndTheClassicEncoding) {
  constexpr std::int16_t english = 0, unknown = 0x55C4;  // 'und'
  const struct {
    const char *text, *letters;
    std::int16_t language;
  } cases[] = {{"Caf\xE9", "Caf\xE9", english},
               {"Caf\xC3\xA9", "Caf\xE9", english},
               {"Caf\xC3\xA9", "Caf\xE9", unknown},
               {"Cafe", "Cafe", unknown},
               {"\xCF\x80!", "\xCF\x80!", english}};
  // Each case is checked twice: as a picture, against the expected letters in the classic
  // encoding, and as a chapter name. In the last one both pictures come from the same text, so it
  // is the name that tells: its bytes must come back unconverted.
  for (const auto& one : cases) {
    const auto shown = [](const char* text, std::int16_t language) {
      const PictureMovie movie;
      const MemoryTrack track(movie, 'text', {0, 0, 20, 60});
      // The language is set before the text is added and drawn, as it has a part in how the bytes
      // are read.
      SetMediaLanguage(track.media, language);
      addText(track, text, 100);
      MoviesTask(movie, 0);
      return screen(movie.port, 60, 20);
    };
    EXPECT_EQ(shown(one.text, one.language), shown(one.letters, english)) << one.text << one.language;

    const PictureMovie movie;
    const MemoryTrack video(movie, 'vide', {0, 0, 1, 3}), titles(movie, 'text', {0, 0, 10, 50});
    video.add({red}, 100);
    SetMediaLanguage(titles.media, one.language);
    addText(titles, one.text, 100);
    AddTrackReference(video, titles, 'chap', nullptr);
    const Rect place{0, 0, 20, 100};
    ComponentInstance controller = NewMovieController(movie, &place, 0);
    // Index 1 is the first chapter with a name; index 0 is the time before it.
    ControllerChapter chapter{1, 7, {}};
    EXPECT_EQ(MCDoAction(controller, controllerGetChapter, &chapter), 1);
    EXPECT_EQ(std::string(chapter.name + 1, chapter.name + 1 + chapter.name[0]), one.letters) << one.language;
    DisposeMovieController(controller);
  }
}

// Their descriptions are laid out as those of MP4 files.
TEST(TextMedia, ShowsSubtitles) {
  const auto shown = [](OSType mediaType, OSType type, bool hasFonts) {
    const PictureMovie movie;
    const MemoryTrack track(movie, mediaType, {0, 0, 20, 60});
    std::string description(
        "\0\0\0\0....\0\0\0\0\0\0\0\1\0\0\0\0\0\0\xFF\0\0\xFF\0\0\0\0\0\0\0\0"
        "\0\0\0\0\0\1\0\14\0\0\xFF\xFF\0\0\0\22ftab\0\1\0\1\5Plain",
        64);
    // Cutting 64 bytes down to 46 removes the font table at the end. The fourth byte is then set
    // to the new length, which must match what is left.
    if (!hasFonts) description.resize(46);
    description[3] = static_cast<char>(description.size());
    // Big stores the type with its high byte first on any processor, so that it replaces the four
    // dots in the order in which it is read.
    const Big<OSType> stored = type;
    description.replace(4, 4, reinterpret_cast<const char*>(&stored), 4);
    OwnedHandle handle;
    PtrToHand(description.data(), handle.out(), static_cast<Size>(description.size()));
    track.add(handle, std::string("\0\2Hi", 4), 100);
    MoviesTask(movie, 0);
    return screen(movie.port, 60, 20);
  };
  const std::string subtitles = shown('sbtl', 'tx3g', false);
  EXPECT_NE(subtitles.find('b'), subtitles.npos) << "blue letters";
  EXPECT_NE(subtitles.find('r'), subtitles.npos) << "on red";
  // Another media type, another description type and an added font table must not change a single
  // pixel.
  EXPECT_EQ(shown('text', 'text', true), subtitles);
}

// Letters alone lie over the film, with a dark edge, in the colours of their parts, and at the bottom of their box.
TEST(TextMedia, LaysSubtitlesOverTheFilm) {
  const PictureMovie movie;
  const MemoryTrack film(movie, 'vide', {0, 0, 60, 120}), track(movie, 'sbtl', {0, 0, 60, 120}, -1);
  film.add({green}, 100);
  const std::string description(
      "\0\0\0\56tx3g\0\0\0\0\0\0\0\1\0\0\0\0\1\xFF\0\0\0\0\0\0\0\0\0\0\0\0"
      "\0\0\0\0\0\1\0\14\xFF\xFF\xFF\xFF",
      46);
  OwnedHandle handle;
  PtrToHand(description.data(), handle.out(), static_cast<Size>(description.size()));
  const std::string blueH("\0\0\0\26styl\0\1\0\0\0\1\0\1\0\20\0\0\xFF\xFF", 22);
  track.add(handle, std::string("\0\2HH", 4) + blueH, 100);
  // Transparent mode leaves out pixels of the given colour. With black, the ground of the text
  // disappears and the film shows around the letters.
  MediaSetGraphicsMode(GetMediaHandler(track.media), transparentMode, &black);
  const auto shown = [&](int width, int height) {
    const Rect box{0, 0, static_cast<std::int16_t>(height), static_cast<std::int16_t>(width)};
    SetMovieBox(movie, &box);
    // The time stays the same between the two sizes, so the movie is told that it has to be drawn
    // again.
    UpdateMovie(movie);
    MoviesTask(movie, 0);
    return screen(movie.port, width, height);
  };
  // Twice the width and height gives four times the pixels. The last check asks for exactly that
  // number, so the larger letters may not gain or lose pixels at their edges.
  const std::string once = shown(120, 60), twice = shown(240, 120);
  const auto count = [](const std::string& all, char c) { return std::ranges::count(all, c); };
  // 30 rows of 120 pixels and a line break are 3630 characters, the upper half of the box. No
  // letter or edge may reach into it.
  EXPECT_EQ(once.substr(0, 30 * 121).find_first_not_of("g\n"), once.npos) << "only the film";
  EXPECT_GT(once.find('b'), 30u * 121) << once;
  EXPECT_LT(once.find('b'), once.find('.'));
  EXPECT_GT(count(once, '?'), 20) << "the edge";
  EXPECT_EQ(count(twice, '.'), 4 * count(once, '.')) << "as sharp as it can be";
}

// As tracks with chapters are.
TEST(TextMedia, DrawsNothingInATrackWithoutSize) {
  const PictureMovie movie;
  const MemoryTrack video(movie, 'vide', {0, 0, 1, 3}), titles(movie, 'text', Rect{});
  video.add({red}, 100);
  addText(titles, "First", 100);
  SetTrackEnabled(titles, false);
  const OwnedHandle stored(NewHandle(0));
  // The movie goes through its stored form, so that the empty size is one that was read back and
  // not just one kept in memory.
  ASSERT_EQ(PutMovieIntoHandle(movie, stored), noErr);
  Movie opened = nullptr;
  ASSERT_EQ(NewMovieFromHandle(&opened, stored, newMovieActive, nullptr), noErr);
  // The titles were stored disabled. They are enabled here, since a disabled track would draw
  // nothing whatever its size.
  SetTrackEnabled(GetMovieIndTrack(opened, 2), true);
  MoviesTask(opened, 0);
  EXPECT_EQ(screen(movie.port, 3, 1), "rrr\n");
  DisposeMovie(opened);
}

TEST(TextMedia, ShowsPartsInTheirSize) {
  const auto rows = [](int size) {
    const std::string all = shownWithStyle("HH", 1, size, std::string("\0\0\0\xFF", 4));
    int count = 0;
    // Steps from row to row, 120 pixels and the line break, and counts those with black in them.
    for (std::size_t row = 0; row < all.size(); row += 121)
      count += all.substr(row, 120).find('k') != all.npos;
    return count;
  };
  const int usual = rows(16);
  EXPECT_GT(usual, 8);
  EXPECT_NEAR(rows(32), 2 * usual, 2);
  // Letters of size 100 do not fit into a box of 60 rows. The expected result is the height of
  // size 16, not a letter that is cut off.
  EXPECT_EQ(rows(100), usual) << "there is no room for more";
  // A letter of several units that no line has room for.
  EXPECT_NE(shownWithStyle("e\u0301\u0301\u0301", 4, 255, std::string("\0\0\0\xFF", 4)), "");
}

TEST(TextMedia, ShowsPartsOfHebrewFromTheRight) {
  // This has to come before haveFonts() asks. It changes the environment of the whole process, so
  // tests that run later see it as well.
  setenv("HALDEN_FONTS", "", 1);
  if (!haveFonts()) GTEST_SKIP();
  // The number counts characters, not bytes: 16 are the twelve Hebrew letters, the space and
  // "abc". The first line of that text is then blue throughout, and black starts in the second.
  const struct {
    const char* text;
    int blue;
  } cases[] = {{"שלום עולם", 4}, {"שלוםשלוםשלום abc דה", 16}};  // the second line begins with Latin
  for (const auto& [text, blue] : cases) {
    const std::string all = shownWithStyle(text, blue, 16, std::string("\0\0\xFF\xFF", 4));
    // Both values start at the end where they lose, so the checks for 0 and 120 below also tell
    // whether black and blue were seen at all.
    int lastBlack = 0, firstBlue = 120;
    for (std::size_t row = 0; row < all.size(); row += 121) {
      const std::string pixels = all.substr(row, 120);
      // A row without black has nothing to compare. This passes over the line that is blue
      // throughout.
      if (pixels.find('k') == pixels.npos) continue;
      lastBlack = std::max(lastBlack, static_cast<int>(pixels.rfind('k')));
      // Without blue in the row, find gives npos, which becomes 120 here and so leaves firstBlue
      // alone.
      firstBlue = std::min(firstBlue, static_cast<int>(std::min<std::size_t>(pixels.find('b'), 120)));
    }
    EXPECT_GT(lastBlack, 0) << text;
    // The styled characters come first in the text. Read from the right, they must lie to the
    // right of the rest, in all rows together.
    EXPECT_LT(lastBlack, firstBlue) << text;
    EXPECT_LT(firstBlue, 120) << text;
  }
}

TEST(TextMedia, DrawsLinesWhereTheyBelong) {
  const PictureMovie movie;
  const auto ink = [&](const std::string& text, TextAlignment alignment) {
    const MemoryTrack track(movie, 'text', {0, 0, 60, 120});
    addText(track, text, 100, alignment);
    MoviesTask(movie, 0);
    const Ink drawn = inkOn(movie.port, 120, 60);
    // The movie is used again for the next text, which would otherwise be drawn along with this
    // one.
    DisposeMovieTrack(track);
    return drawn;
  };
  const Ink left = ink("Word", alignTextLeft), center = ink("Word", alignTextCenter),
            right = ink("Word", alignTextRight);
  EXPECT_LT(left.left, 3);
  // The sum of both edges is twice the middle: 60 * 2 = 120 in a box that is 120 wide.
  EXPECT_NEAR(center.left + center.right, 120, 6);
  EXPECT_GT(right.right, 115);
  EXPECT_EQ(left.right - left.left, right.right - right.left);
  EXPECT_GT(ink("Words that need more than one line", alignTextLeft).rows, left.rows + 5);
  EXPECT_GT(ink("A\rB", alignTextLeft).rows, left.rows + 5);
  // A return with a line feed is one line break, not two.
  EXPECT_EQ(ink("A\r\nB", alignTextLeft).rows, ink("A\rB", alignTextLeft).rows);
  EXPECT_GT(ink("Averylongwordwithoutanyplacetobreakit", alignTextLeft).rows, left.rows + 5);
  EXPECT_EQ(ink("", alignTextLeft).rows, 0);
}

#ifndef __powerpc__  // which does not know such letters
TEST(TextMedia, MarksWhatWasFoundHoweverItsLettersAreWritten) {
  const PictureMovie movie;
  const MemoryTrack track(movie, 'text', {0, 0, 30, 120});
  SetMediaLanguage(track.media, 0x55C4);  // none: in UTF-8
  addText(track, "cafe\u0301 au lait", 100);
  std::int32_t offset = 0;
  // The text searched for is 8 bytes long, of which the accented letter takes two. The track has
  // that letter as "e" and a combining accent, so the bytes differ and the match has to go by the
  // letters.
  EXPECT_EQ(MovieSearchText(movie, "caf\u00E9 au", 8, 0, nullptr, nullptr, &offset), noErr);
  EXPECT_EQ(offset, 0);
  // MoviesTask has not been called yet, so what is seen here was drawn by the search itself.
  const std::string found = screen(movie.port, 120, 30);
  // This 8 counts characters in the track's text: "cafe", the accent, the space and "au". In bytes
  // that would be 9, as the accent takes two.
  TextMediaHiliteTextSample(GetMediaHandler(track.media), 0, 0, 8, nullptr);
  MoviesTask(movie, 0);
  EXPECT_EQ(found, screen(movie.port, 120, 30));
}
#endif

TEST(TextMedia, MarksCharacters) {
  const PictureMovie movie;
  const MemoryTrack track(movie, 'text', {0, 0, 30, 120});
  addText(track, "Some words", 50);
  addText(track, "Others", 50);
  const ComponentInstance handler = GetMediaHandler(track.media);
  const auto isMarkedAt = [&](TimeValue time) {
    SetMovieTimeValue(movie, time);
    MoviesTask(movie, 0);
    return inkOn(movie.port, 120, 30).isMarked;
  };
  EXPECT_FALSE(isMarkedAt(0));
  // Time 10 picks the first text, and 5 to 10 is "words" in it. The second text, shown at 60, must
  // stay unmarked.
  TextMediaHiliteTextSample(handler, 10, 5, 10, &blue);
  EXPECT_TRUE(isMarkedAt(0));
  EXPECT_FALSE(isMarkedAt(60));
  // -1 for the time and both offsets takes the marking away again.
  TextMediaHiliteTextSample(handler, -1, -1, -1, nullptr);
  EXPECT_FALSE(isMarkedAt(0));
}

// A subtitle is one call, and stays one when the movie is stored.
TEST(TextMedia, TakesTextsWithAllThatBelongsToThem) {
  const PictureMovie movie;
  const MemoryTrack track(movie, 'text', {0, 0, 30, 120});
  const std::string text = "Some words";
  constexpr Rect lower{10, 0, 30, 120};
  TimeValue time = -1;
  BeginMediaEdits(track.media);
  const ComponentInstance handler = GetMediaHandler(track.media);
  // The marking runs from 0 to marked: 0 leaves the text unmarked, and 4 marks "Some".
  const auto add = [&](const Rect* box, std::int16_t marked) {
    return TextMediaAddTextSample(handler, text.data(), text.size(), 0, 0, 0, &black, &white, alignTextRight,
                                  box, 0, 0, 0, marked, &blue, 50, &time);
  };
  EXPECT_EQ(add(nullptr, 0), noErr);
  EXPECT_EQ(add(&lower, 4), noErr);
  // The time returned is where the sample starts in the media: the first one lasts 50, so the
  // second starts at 50.
  EXPECT_EQ(time, 50);
  // Five letters without a pointer to them must be refused.
  EXPECT_NE(TextMediaAddTextSample(handler, nullptr, 5, 0, 0, 0, nullptr, nullptr, 0, nullptr, 0, 0, 0, 0,
                                   nullptr, 50, nullptr),
            noErr);
  EndMediaEdits(track.media);
  InsertMediaIntoTrack(track, 0, 0, 100, 0x10000);

  Handle stored = nullptr;
  ASSERT_EQ(PutMovieIntoHandle(movie, stored = NewHandle(0)), noErr);
  const OwnedHandle owned(stored);
  Movie again = nullptr;
  ASSERT_EQ(NewMovieFromHandle(&again, stored, newMovieActive, nullptr), noErr);
  SetMovieGWorld(again, movie.port, nullptr);
  for (const Movie each : {movie.movie, again}) {
    // Both movies draw into the same port, so the original is switched off while the stored one is
    // looked at.
    SetMovieActive(movie, each == movie.movie);
    const auto inkAt = [&](TimeValue moment) {
      SetMovieTimeValue(each, moment);
      UpdateMovie(each);
      MoviesTask(each, 0);
      return inkOn(movie.port, 120, 30);
    };
    const Ink first = inkAt(0), second = inkAt(60);
    EXPECT_GT(first.right, 115);
    EXPECT_FALSE(first.isMarked);
    EXPECT_TRUE(second.isMarked);
    // Both boxes reach from 0 to 120 across, so the words, set to the right, start in the same
    // column; only the top differs.
    EXPECT_EQ(second.left, first.left) << "the same words, lower";
    const Owned<MRStringRef> words(MRStringCreateWithCString(nullptr, "words", encodingUTF8));
    const ComponentInstance finder = GetMediaHandler(GetTrackMedia(GetMovieIndTrack(each, 1)));
    TimeValue found = -1, duration = 0;
    std::int32_t offset = 0;
    // Time 60 lies within the second text. With 0x1 that text counts too, so it is found at its
    // start, 50, with "words" behind the five characters of "Some ".
    TextMediaFindNextTextMRString(finder, words.get(), 0x1, 60, &found, &duration, &offset);
    EXPECT_EQ(found, 50);
    EXPECT_EQ(offset, 5);
  }
  DisposeMovie(again);
}

TEST(TextMedia, FindsText) {
  const PictureMovie movie;
  const MemoryTrack track(movie, 'text', {0, 0, 30, 120});
  // The four texts start at 0, 25, 50 and 75.
  for (const char* text : {"one two one", "three", "Two, one", "four"}) addText(track, text, 25);
  // Without present, the text shown at the start time is passed over: "two" from 0 is found at 50,
  // not at 0. With fromOffset the search starts inside that text: "one" from offset 1 is found at
  // 8, and from 9 only in the text at 50. Backward, a match at the offset itself does not count:
  // from 60 and offset 5, the result is the one at 0, offset 8.
  enum { present = 0x1, withCase = 0x2, backward = 0x4, around = 0x8, fromOffset = 0x10 };
  // With around, the search goes on at the other end and comes back to where it began: "one two"
  // from offset 1 is found at offset 0 of the same text. A time of -1 stands for nothing found, as
  // for "Two" when case counts.
  const struct {
    const char* text;
    int flags;
    TimeValue start;
    std::int32_t offset;
    TimeValue time;
    std::int32_t found;
  } cases[] = {
      {"two", 0, 0, 0, 50, 0},
      {"two", present, 10, 0, 0, 4},
      {"two", present | withCase, 30, 0, -1, 0},
      {"one", present | fromOffset, 0, 1, 0, 8},
      {"one", present | fromOffset, 0, 9, 50, 5},
      {"one", backward, 99, 0, 50, 5},
      {"one", backward | present | fromOffset, 60, 5, 0, 8},
      {"one", backward | present | fromOffset, 10, 8, 0, 0},
      {"three", 0, 60, 0, -1, 0},
      {"three", around, 60, 0, 25, 0},
      {"three", around | backward, 10, 0, 25, 0},
      {"one two", around | present | fromOffset, 0, 1, 0, 0},
      {"five", around | present, 0, 0, -1, 0},
  };
  for (const auto& c : cases) {
    const MRStringRef text = MRStringCreateWithCString(nullptr, c.text, 0);
    TimeValue time = 0, duration = 0;
    // The offset goes both ways: it is the place to start from, and then the place of the match.
    // It is set anew for each case so that no result carries over.
    std::int32_t offset = c.offset;
    EXPECT_EQ(
        TextMediaFindNextTextMRString(GetMediaHandler(track.media), text, static_cast<std::int16_t>(c.flags),
                                      c.start, &time, &duration, &offset),
        noErr);
    MRRelease(text);
    EXPECT_EQ(time, c.time) << c.text << " from " << c.start << " with " << c.flags;
    // After a search without a match, only the time is checked.
    if (c.time < 0) continue;
    EXPECT_EQ(offset, c.found) << c.text << " from " << c.start << " with " << c.flags;
    // This is the whole duration of the text found, not what is left of it from the start time.
    EXPECT_EQ(duration, 25);
  }
}
