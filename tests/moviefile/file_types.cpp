// Films as other programs make them, copied and renamed: whoever is asked what they are says the same.
#include "moviefile/file_types.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <set>

#include "host/file_panels.h"
#include "host/testing/input.h"
#include "kinemo/conversion.h"
#include "kinemo/file_previews.h"
#include "tests/editing/files.h"
#include "tests/support/ffmpeg.h"

namespace {

// Global, because the filter of the panel is a plain function and is given no place to write to.
std::set<std::string> shown;

bool notesWhatIsShown(const CatalogRecord* file) {
  char path[1024];
  FSRef item;
  EXPECT_EQ(FSpMakeFSRef(file->spec, &item), noErr);
  FSRefMakePath(&item, path, sizeof path);
  shown.insert(std::filesystem::path(path).filename());
  return false;
}

// The key is scripted before the panel opens, as the call returns only when the panel is closed.
// What the panel asked its filter about by then counts as offered.
bool isOffered(const char* name, OSType type = 'MooV') {
  shown.clear();
  setenv("HOME", pathOf("").c_str(), 1);  // where the panel begins
  InputScript user;
  user.type(keyEscape, '\x1B');
  FSSpec file;
  ChooseFileToOpen(1, &type, notesWhatIsShown, &file);
  return shown.count(name) > 0;
}

// Asks once by file and once by alias, and expects the same answer to both.
bool canBeOpened(const char* name) {
  const FSSpec file = specOf(name);
  bool byFile = false, byRef = false;
  EXPECT_EQ(CanKinemoOpenFile(&file, 0, 0, nullptr, &byFile, nullptr, 0), noErr);
  EXPECT_EQ(CanKinemoOpenDataRef(refOf(name), 'alis', nullptr, &byRef, nullptr, 0), noErr);
  EXPECT_EQ(byFile, byRef) << name;
  return byFile;
}

// A movie without tracks does not count as opened. The preview time is compared only if there is a
// movie at all.
bool opens(const char* name, bool hasPreview) {
  const MovieIn film(name);
  if (!film.movie) return false;
  TimeValue start = 0, duration = 0;
  GetMoviePreviewTime(film.movie, &start, &duration);
  EXPECT_EQ(duration > 0, hasPreview) << name;
  return GetMovieTrackCount(film.movie) > 0;
}

bool converts(const char* name) {
  const FSSpec from = specOf(name), to = specOf("converted.mov");
  const OSErr error = ConvertFileToMovieFile(&from, &to, 'test', 0, nullptr, 0, nullptr, nullptr, {});
  if (error != noErr) return false;
  // The opened movie is a temporary and is closed at the end of this line, before its file is
  // deleted.
  const bool hasTracks = GetMovieTrackCount(MovieIn("converted.mov").movie) > 0;
  FSpDelete(&to);
  return hasTracks;
}

OSErr makePreview(const char* name) {
  const FSSpec file = specOf(name);
  std::int16_t fork = 0;
  EXPECT_EQ(FSpOpenDF(&file, openForReading, &fork), noErr);
  const OSErr error = MakeFilePreview(fork, nullptr);
  FSCloseFork(fork);
  return error;
}

}  // namespace

TEST(FileTypes, AreTheSameForAllWhoAsk) {
  if (!hasFFmpeg()) GTEST_SKIP();
  EnterMovies();
  const std::string pictures =
                        "-f lavfi -i testsrc=size=64x48:rate=10 -t 0.3 -c:v rawvideo -pix_fmt rgb24 -f mov ",
                    sound = "-f lavfi -i sine=440 -t 0.3 ";
  ASSERT_TRUE(ffmpeg(pictures + "-timecode 00:00:00:00 plain.mov"));
  ASSERT_TRUE(ffmpeg(pictures + "-brand mp42 plain.mp4"));
  ASSERT_TRUE(ffmpeg(sound + "-c:a aac plain.m4a"));
  ASSERT_TRUE(ffmpeg(sound + "plain.wav"));
  std::string older = read("plain.mov"), padded = read("plain.m4a");
  ASSERT_EQ(older.substr(4, 4), "ftyp");
  // Only the name of the first atom changes. Its size stays, so that what follows keeps its place
  // and the offsets in the movie remain true.
  write("older.mov", older.replace(4, 4, "free"));
  // An atom before the one that tells the format, in the place of two of its brands.
  const std::string empty = std::string(3, '\0') + "\x08" + "free", type = padded.substr(0, 16);
  // Eight bytes of head, eight for the main brand and its version, and two more brands of four
  // bytes make 24, the least from which two brands can be taken.
  ASSERT_GE(type[3], 24);
  // An atom of 28 bytes would become one of 20 behind the 8 new ones. The length of the file is
  // the same, and so are the places of the media data.
  write("padded.m4a",
        empty + type.substr(0, 3) + static_cast<char>(type[3] - 8) + type.substr(4) + padded.substr(24));

  const char* const films[] = {"plain.mov", "plain.mp4", "plain.m4a", "plain.wav", "older.mov", "padded.m4a"};
  for (const char* const film : films) {
    // The others are sounds, or as the library itself writes them.
    const bool namesItsFormat = read(film).substr(0, 16).find("ftyp") != std::string::npos;
    // The names are in capitals, unusual, missing or plainly wrong, so the answer has to come from
    // the contents.
    for (const char* const other :
         {"COPY.MOV", "copy.m4b", "copy.3g2", "copy.LRV", "copy.WAVE", "copy", "copy.jpg"}) {
      if (std::string_view(other) == "COPY.MOV" && std::string_view(film).ends_with("wav")) continue;
      std::filesystem::copy_file(pathOf(film), pathOf(other));
      // A preview time is expected where "ftyp" stands in the first sixteen bytes. That is at byte
      // 4, or at byte 12 in padded.m4a.
      EXPECT_TRUE(opens(other, namesItsFormat)) << film << " as " << other;
      EXPECT_TRUE(canBeOpened(other)) << film << " as " << other;
      EXPECT_TRUE(isOffered(other)) << film << " as " << other;
      EXPECT_TRUE(converts(other)) << film << " as " << other;
      const bool hasPictures =
          std::string_view(film).ends_with("mov") || std::string_view(film).ends_with("mp4");
      // A sound has no picture of which a thumbnail could be made.
      if (hasPictures) {
        EXPECT_EQ(makePreview(other), noErr) << film << " as " << other;
      }
      FSSpec file = specOf(other);
      // copy_file throws if its target exists, so the name has to be free for the next film.
      FSpDelete(&file);
    }
  }
  ExitMovies();
}

TEST(FileTypes, OfWhatIsNoFilm) {
  EnterMovies();
  write("text.txt", "Some words that are long enough to be looked into.");
  write("words", "Some words that are long enough to be looked into.");
  write("page.pdf", "%PDF-1.4 and so on, and so on, and so on");
  // These are the bytes with which a JPEG begins. A still picture is recognized, but is no film.
  write("picture.jpg", "\xFF\xD8\xFF\xE0 and so on, and so on, and so on");
  write("empty.bin", "");
  // Opening a pipe waits until somebody writes to it, so whoever looks into files has to leave
  // this one alone, or the test hangs.
  ASSERT_EQ(mkfifo(pathOf("pipe.mp4").c_str(), 0600), 0);
  std::filesystem::create_symlink("nowhere.mp4", pathOf("link.mp4"));
  for (const char* const name : {"pipe.mp4", "link.mp4"}) {
    const FSSpec file = specOf(name);
    // Starts as true, so that a call that fails must still write false.
    bool opens = true;
    EXPECT_NE(CanKinemoOpenFile(&file, 0, 0, nullptr, &opens, nullptr, 0), noErr);
    EXPECT_FALSE(opens || isOffered(name)) << name;
  }
  for (const char* const name : {"text.txt", "words", "page.pdf", "picture.jpg", "empty.bin"}) {
    EXPECT_FALSE(isOffered(name)) << name;
    // Whether text can be opened is left open here; it is just not offered as a film.
    if (std::string_view(name) != "text.txt") {
      EXPECT_FALSE(canBeOpened(name)) << name;
    }
  }
  // The same files are offered to those who ask for their own type, so it was the type that kept
  // them out above.
  EXPECT_TRUE(isOffered("text.txt", 'TEXT'));
  EXPECT_TRUE(isOffered("picture.jpg", 'JPEG'));
  const FSSpec text = specOf("text.txt"), nothing = specOf("nothing.mov");
  EXPECT_EQ(typeOfFile(&text, 0, nullptr), OSType{'TEXT'});
  // A file that does not exist has the type 0, which is no error.
  EXPECT_EQ(typeOfFile(&nothing, 0, nullptr), 0u);
  ExitMovies();
}
