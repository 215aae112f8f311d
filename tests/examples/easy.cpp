// What programs get from kinemo/easy.h: films that keep their time, and files that stay when something is mistyped.
#include "kinemo/easy.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <fstream>
#include <functional>
#include <iterator>

#include "host/testing/memory.h"
#include "tests/support/bytes.h"
#include "tests/support/failing_disk.h"
#include "tests/support/ffmpeg.h"
#include "tests/support/host_folder.h"
#include "tests/support/other_user.h"
#include "tests/support/slowness.h"

// Writes small films with easy::NewFilm, easy::NewMovie and the programs cut, subtitle and frames,
// then opens them again and compares length, tracks, pixels or bytes with what went in. Many
// bodies run within easy::run, whose answer is 0 if nothing was thrown. Where an error is the
// point, textOf catches it within the body so that the rest still runs, or the answer is compared
// with 1. limitRoom and afterRead act on the whole process, so the tests that set them put them
// back.
int runCut(int count, char** arguments);
int runFrames(int count, char** arguments);
int runSubtitle(int count, char** arguments);

namespace {

// The pointers lead into words, a copy of its own that lives until the program returns, so the
// program may write to them. No null pointer follows the last argument, so the count is what
// bounds the array.
int run(int (*program)(int, char**), std::vector<std::string> words) {
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  return program(static_cast<int>(arguments.size()), arguments.data());
}
int cut(std::vector<std::string> words) { return run(runCut, std::move(words)); }

// Answers the text of what work throws, or an empty text if it throws nothing, so comparing with
// "" tells success from failure. What is not a std::exception passes through.
template <typename Work>
std::string textOf(Work work) {
  try {
    work();
  } catch (const std::exception& error) {
    return error.what();
  }
  return "";
}

double secondsIn(const std::string& path) {
  double seconds = 0;
  EXPECT_EQ(easy::run([&] { seconds = easy::secondsOf(easy::open(path)); }), 0);
  return seconds;
}

}  // namespace

TEST(Easy, PicturesOfAnyRateKeepTheirTime) {
  constexpr double perSecond = 30000 / 1001.0;
  constexpr int pictures = 300;
  EXPECT_EQ(easy::run([&] {
              easy::NewFilm film("film.mov", 1, 1);
              // A picture lasts 20.02 units of a 600th of a second. Rounded one by one to 20, the
              // 300 pictures would last 10 seconds in place of 10.01, and the tolerance is a fifth
              // of that difference.
              for (int i = 0; i < pictures; ++i) film.addFrame('raw ', 1, 1, "ARGB", 1 / perSecond);
              film.save();
            }),
            0);
  EXPECT_NEAR(secondsIn("film.mov"), pictures / perSecond, 0.002);
}

TEST(Easy, SoundThatIsAddedInBlocksKeepsItsTime) {
  constexpr int rate = 44100, block = 1024, blocks = 200;
  EXPECT_EQ(easy::run([] {
              easy::NewMovie movie("sound.mov");
              const Track track = easy::newTrack(movie, 'soun', 0, 0, rate, movie.path());
              SoundDescription sound{};
              sound.size = sizeof sound;
              sound.format = 'twos';
              sound.channelCount = 1;
              sound.sampleSize = 16;
              // The rate is 16.16 fixed. 44100 << 16 is 2,890,137,600, which is too much for a
              // signed int of 32 bits, so it is shifted as unsigned.
              sound.sampleRate = std::uint32_t{rate} << 16;
              const std::string silence(2 * block, '\0');
              for (int i = 0; i < blocks; ++i)
                easy::addSamples(track, sound, silence.data(), silence.size(), 1, block, movie.path());
              movie.save();
            }),
            0);
  // 200 blocks are 204,800 samples, or 4.644 seconds. A block lasts 13.93 units of a 600th;
  // rounded to 14 each, they would come to 4.667 seconds and miss the tolerance.
  EXPECT_NEAR(secondsIn("sound.mov"), double{blocks} * block / rate, 0.002);
}

TEST(Easy, MistypedTimesLeaveAnOlderFilm) {
  EXPECT_EQ(easy::run([] {
              easy::NewFilm film("old.mov", 1, 1);
              film.addFrame('raw ', 1, 1, "ARGB", 2);
              film.save();
            }),
            0);
  // In turn a part that ends before it starts, an empty one, one behind the end of the 2 seconds,
  // and three with a text that is no plain number. The film is named as source and as target, so a
  // time that is refused too late would cost the film itself.
  for (const auto& [from, to] :
       {std::pair("1.5", "0.5"), {"1", "1"}, {"3", "4"}, {"nan", "1"}, {"0,5", "1"}, {"0", "0:01"}})
    EXPECT_NE(cut({"cut", "old.mov", from, to, "old.mov"}), 0) << from;
  EXPECT_EQ(secondsIn("old.mov"), 2);
  EXPECT_EQ(cut({"cut", "old.mov", "0.5", "1.5", "part.mov"}), 0);
  EXPECT_EQ(secondsIn("part.mov"), 1);
}

TEST(Easy, AFilmFillsAPictureOfAnySizeAndKeepsItsProportions) {
  EXPECT_EQ(easy::run([] {
              constexpr Rect all{0, 0, 20, 40};
              constexpr RGBColor red{0xFFFF, 0, 0}, black{};
              easy::NewFilm film("wide.mov", 40, 20);
              {
                const easy::Canvas canvas(40, 20);
                RGBForeColor(&red);
                PaintRect(&all);
                RGBForeColor(&black);
                film.add(canvas, 1);
              }
              const easy::Canvas small(20, 20), large(80, 80);
              easy::draw(film, small);  // also while it is being made
              film.save();
              const easy::Film saved = easy::open("wide.mov");
              SetMovieActive(saved, false);  // as parts are that were copied
              easy::draw(saved, large);
              EXPECT_FALSE(HasMovieChanged(saved));  // or its user would be asked to save it
              for (const easy::Canvas* canvas : {&small, &large}) {
                const int size = canvas->height();
                const auto isRed = [&](int x, int y) { return canvas->row(y)[4 * x + 1] != 0; };
                // The film is twice as wide as high. On 20 by 20 it takes 20 by 10, rows 5 to 14;
                // on 80 by 80 it takes rows 20 to 59. The first and last of these are red, and
                // their neighbours outside are not.
                EXPECT_TRUE(isRed(0, size / 4) && isRed(size - 1, 3 * size / 4 - 1)) << size;
                EXPECT_FALSE(isRed(0, size / 4 - 1) || isRed(size - 1, 3 * size / 4)) << size;
              }
            }),
            0);
}

TEST(Easy, ClipsOfDifferentSizesFollowEachOtherInTheMiddle) {
  constexpr struct {
    int width, height;
    // Top, left, bottom and right within 40 by 30: 40 by 20 fits as it is and moves down by 5, 20
    // by 60 is halved to 10 by 30, and 7 by 7 grows to 30 by 30.
    Rect place;
  } clips[] = {{40, 20, {5, 0, 25, 40}}, {20, 60, {0, 15, 30, 25}}, {7, 7, {0, 5, 30, 35}}};
  EXPECT_EQ(easy::run([&] {
              for (const auto& [width, height, place] : clips) {
                easy::NewFilm clip("placed.mov", width, height);
                clip.addFrame('raw ', 1, 1, "ARGB", 1);
                const Track track = GetMovieIndTrack(clip, 1);
                MatrixRecord aside;
                SetIdentityMatrix(&aside);
                // The track begins away from the corner, so layInPlace has to take its position
                // into account and not just its size.
                TranslateMatrix(&aside, -30 * fixedOne, 9 * fixedOne);
                SetTrackMatrix(track, &aside);
                Rect seen;
                easy::layInPlace(clip, 40, 30);
                GetMovieBox(clip, &seen);
                EXPECT_TRUE(EqualRect(&seen, &place)) << width;
              }
            }),
            0);
}

// As a title before each clip.
TEST(Easy, PicturesFollowTheClipsThatAreThere) {
  EXPECT_EQ(easy::run([] {
              easy::NewFilm clip("clip_to_title.mov", 1, 1), film("titled_clips.mov", 2, 2);
              clip.addFrame('raw ', 1, 1, "ARGB", 2);
              for (int i = 0; i < 2; ++i) {
                film.addFrame('raw ', 1, 1, "ARGB", 1);
                // The clip goes to the present end, and the next picture must follow it rather
                // than the picture before: 1 + 2 + 1 + 2 seconds make 6, as 1200 units are 2
                // seconds.
                easy::check(InsertMovieSegment(clip, film, 0, 1200, GetMovieDuration(film)));
              }
              EXPECT_EQ(easy::secondsOf(film), 6);

              // A clip of the same size goes on in the same track.
              easy::NewFilm alike("film_with_its_like.mov", 1, 1);
              alike.addFrame('raw ', 1, 1, "ARGB", 1);
              easy::check(InsertMovieSegment(clip, alike, 0, 1200, 600));
              alike.addFrame('raw ', 1, 1, "ARGB", 1);
              EXPECT_EQ(easy::secondsOf(alike), 4);

              // Nor need there be any: chapters for a clip, or for sound alone.
              easy::NewFilm onlyClip("clip_with_chapters.mov", 2, 2);
              easy::check(InsertMovieSegment(clip, onlyClip, 0, 1200, 0));
              onlyClip.addChapter("A chapter", 1);
              onlyClip.save();
              EXPECT_EQ(easy::chaptersOf(easy::open("clip_with_chapters.mov")).size(), 1u);
              easy::NewFilm sound("sound_with_chapters.mov", 2, 2);
              sound.addSound(std::vector<float>(8000), 8000);
              sound.addChapter("A chapter", 0);
              sound.save();
              EXPECT_EQ(easy::chaptersOf(sound).size(), 1u);
              Rect seen;
              GetMovieBox(sound, &seen);
              EXPECT_TRUE(EmptyRect(&seen));
            }),
            0);
}

// Letters of any script, which take the lines that they need.
TEST(Easy, TextIsDrawnInTheMiddleOfItsPlace) {
  EXPECT_EQ(easy::run([] {
              constexpr Rect place{0, 50, 100, 150};
              // drawText names no canvas and draws on the current one, so each call gets a fresh
              // canvas. The answer is the smallest rectangle around the pixels whose red is 0; its
              // bottom and right are the last row and column drawn, not the ones after.
              const auto draw = [&](const easy::Canvas& canvas, const std::string& text) {
                easy::drawText(text, 12, place);
                Rect drawn{100, 200, 0, 0};
                for (int y = 0; y < 100; ++y)
                  for (int x = 0; x < 200; ++x)
                    if (canvas.row(y)[4 * x + 1] == 0)
                      drawn = rectOf(std::min<int>(drawn.top, y), std::min<int>(drawn.left, x),
                                     std::max<int>(drawn.bottom, y), std::max<int>(drawn.right, x));
                return drawn;
              };
              const Rect one = draw(easy::Canvas(200, 100), "\u041C\u0438\u0440"),
                         many = draw(easy::Canvas(200, 100),
                                     "\u041C\u0438\u0440, and words for which one line has no room");
              // The place reaches from 50 to 150, its middle is 100, and so left and right add up
              // to 200. The height has more tolerance, as letters do not fill their line evenly.
              EXPECT_NEAR(one.left + one.right, 200, 3);
              EXPECT_NEAR(one.top + one.bottom, 100, 10);
              EXPECT_LT(one.right - one.left, 40) << "three letters, not six";
              EXPECT_GT(many.bottom - many.top, 2 * (one.bottom - one.top));
              EXPECT_GE(many.left, place.left);
              EXPECT_LE(many.right, place.right);
              EXPECT_NE(textOf([&] { easy::drawText("\xFF", 12, place); }), "");
            }),
            0);
}

TEST(Easy, PicturesMayBeVeryWide) {
  if (!hasFFmpeg()) GTEST_SKIP();
  constexpr int width = 22000;
  const std::string picture = scratchFolder() / "wide.png", pixels = scratchFolder() / "wide.rgb";
  EXPECT_EQ(easy::run([&] {
              const easy::Canvas canvas(width, 2);
              constexpr Rect end{0, width - 1, 2, width};
              PaintRect(&end);
              easy::savePNG(canvas, picture);
            }),
            0);
  ASSERT_TRUE(ffmpeg("-xerror -i " + picture + " -f rawvideo -pix_fmt rgb24 " + pixels));
  std::ifstream file(pixels, std::ios::binary);
  const std::string all(std::istreambuf_iterator<char>(file), {});
  // Three bytes per pixel make a row of 66,000 bytes, more than 16 bits can count. Both rows are
  // compared with EXPECT_TRUE, which keeps their bytes out of the message.
  const std::string row = std::string(3 * (width - 1), '\xFF') + std::string(3, '\0');
  EXPECT_TRUE(all == row + row);
}

TEST(Easy, APictureThatFindsNoRoomLeavesTheOlderOne) {
  const auto save = [](int size) { easy::savePNG(easy::Canvas(size, size), "picture.png"); };
  const auto contents = [] {
    std::ifstream file("picture.png", std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
  };
  EXPECT_EQ(easy::run([&] {
              save(20);
              const std::string older = contents();
              for (const DiskFailure failure : {DiskFailure::refuses, DiskFailure::cutsShort}) {
                // The position counts from the start of the record, so one more than its size is
                // the next operation, the first that the save makes.
                failDiskAt(failure, static_cast<int>(diskOperations().size() + 1));
                EXPECT_EQ(textOf([&] { save(100); }).find("There is no room"), 0u);
                EXPECT_TRUE(contents() == older);
              }
              save(100);
              EXPECT_GT(contents().size(), older.size());
            }),
            0);
}

// Nor what the system keeps beside it: a program may try again for years, each time under another name.
TEST(Easy, AFilmThatFindsNoRoomLeavesNothing) {
  EXPECT_EQ(easy::run([&] {
              easy::NewFilm made("made.mov", 1, 1);
              made.addFrame('raw ', 1, 1, "ARGB", 1);
              made.save();
              const easy::Film film = easy::open("made.mov");
              int failures = 0;
              for (std::size_t operation = 1;; ++operation) {
                // The save's first operation is refused in round 1, its second in round 2, and so
                // on, so each step of it gets its turn. With 40 on record, round 3 refuses number
                // 43.
                const std::size_t failing = diskOperations().size() + operation;
                failDiskAt(DiskFailure::refuses, static_cast<int>(failing));
                const bool isSaved = textOf([&] { easy::save(film, "copy.mov"); }).empty();
                // The save was over before the operation that was to fail, so there is nothing
                // further to refuse. If a save makes two operations after 40, 42 is less than 43.
                if (diskOperations().size() < failing) break;
                if (isSaved) {  // it went without that
                  const easy::File copy("copy.mov");
                  easy::check(DeleteMovieStorage(copy.dataRef, copy.type));
                }
                failures += !isSaved;
                EXPECT_FALSE(std::filesystem::exists("copy.mov")) << operation;
                EXPECT_FALSE(std::filesystem::exists(".halden/copy.mov")) << operation;
              }
              EXPECT_GT(failures, 1);
            }),
            0);
}

TEST(Easy, AFilmThatFindsNoRoomLeavesTheOlderOneOfItsAddress) {
  EXPECT_EQ(easy::run([&] {
              easy::NewFilm made("older.mov", 1, 1);
              made.addFrame('raw ', 1, 1, "ARGB", 1);
              made.save();
              const easy::Film film = easy::open("older.mov");
              // An address needs an absolute path. It leads to the file that film was opened from,
              // so the save would replace what it reads.
              const std::string address = "file://" + std::filesystem::absolute("older.mov").string();
              failDiskAt(DiskFailure::refuses, static_cast<int>(diskOperations().size() + 1));
              EXPECT_NE(textOf([&] { easy::save(film, address); }), "");
              EXPECT_TRUE(std::filesystem::exists("older.mov"));
            }),
            0);
}

// As with /dev/stdout, which is a link, when another program reads what this one writes.
TEST(Easy, PicturesGoThroughPipes) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  const std::filesystem::path out = scratchFolder() / "out";
  // Opening the link opens the pipe's writing end anew. A picture that is written beside its
  // target and then renamed would replace the link instead, which the last expectation would show.
  std::filesystem::create_symlink("/proc/self/fd/" + std::to_string(ends[1]), out);
  EXPECT_EQ(easy::run([&] { easy::savePNG(easy::Canvas(1, 1), out); }), 0);
  // No writer is left then, so if nothing was written the read ends at once instead of waiting for
  // ever. Nobody reads before this, which works because so small a picture fits into the pipe.
  close(ends[1]);
  std::string start(4, 0);
  EXPECT_EQ(read(ends[0], start.data(), start.size()), 4);
  EXPECT_EQ(start, "\x89PNG");
  close(ends[0]);
  EXPECT_TRUE(std::filesystem::is_symlink(out));
}

TEST(Easy, APictureThatIsProtectedStays) {
  if (!ActingAs::isPossible()) GTEST_SKIP();
  const std::filesystem::path folder = scratchFolder() / "pictures", picture = folder / "picture.png";
  std::filesystem::create_directory(folder);
  std::ofstream(picture) << "a picture";
  // chmod answers 0 or -1, so the sum is 0 just when all three worked. Everyone may write to the
  // folder, hence replace files in it; it is the picture's own mode that has to be respected.
  EXPECT_EQ(chmod(scratchFolder().c_str(), 0755) + chmod(folder.c_str(), 0777) + chmod(picture.c_str(), 0444),
            0);
  EXPECT_EQ(easy::run([&] {
              const easy::Canvas canvas(1, 1);
              const ActingAs other(4711, 4711);
              easy::savePNG(canvas, folder / "new.png");
              EXPECT_EQ(textOf([&] { easy::savePNG(canvas, picture); }).find("You may not"), 0u);
            }),
            0);
  EXPECT_EQ(std::filesystem::file_size(picture), 9u);
}

TEST(Easy, TheSoundOfAFileGoesIntoTheFilm) {
  EXPECT_EQ(easy::run([] {
              const auto make = [](const char* path, auto addSound) {
                easy::NewFilm film(path, 1, 1);
                film.addFrame('raw ', 1, 1, "ARGB", 1);
                addSound(film);
                film.save();
              };
              make("first.mov", [](auto& film) {
                for (int language = 0; language < 2; ++language)
                  film.addSound(std::vector<float>(8000, 0.5f), 8000);
                // Track 1 has the picture, 2 and 3 the two sounds. The first sound plays at half
                // volume, 0x80 of 0x100, and the second is switched off, as the other language of
                // a film would be.
                SetTrackVolume(GetMovieIndTrack(film, 2), 0x80);
                SetTrackEnabled(GetMovieIndTrack(film, 3), false);
              });
              make("second.mov", [](auto& film) { film.addSoundOf(easy::open("first.mov")); });
              // Removed before the second film is opened, so its sound must lie in its own file.
              std::filesystem::remove("first.mov");
              const easy::Film film = easy::open("second.mov");
              EXPECT_EQ(GetMovieStatus(film, nullptr), noErr);
              const Track sound = GetMovieIndTrack(film, 2);
              EXPECT_EQ(GetMediaDuration(GetTrackMedia(sound)), 8000);
              EXPECT_EQ(GetTrackVolume(sound), 0x80);
              EXPECT_EQ(GetMovieTrackCount(film), 2) << "two languages at once";
            }),
            0);
}

// Whoever gets the film has nothing else. A newcomer may save it either way.
TEST(Easy, ANewMovieHasAllThatItPlays) {
  for (const bool isNamedTwice : {false, true}) {
    EXPECT_EQ(easy::run([&] {
                easy::NewFilm clip("to_join.mov", 1, 1);
                clip.addFrame('raw ', 1, 1, "ARGB", 1);
                clip.save();
                easy::NewMovie joined("joined.mov");
                for (const TimeValue start : {0, 600})
                  easy::check(InsertMovieSegment(clip, joined, 0, 600, start));
                // Once with its own save and once as a copy to its own name, spelt differently;
                // both must end in the same whole film.
                isNamedTwice ? easy::save(joined, "./joined.mov") : joined.save();
              }),
              0);
    std::filesystem::remove("to_join.mov");
    EXPECT_EQ(easy::run([] {
                const easy::Film joined = easy::open("joined.mov");
                EXPECT_EQ(easy::secondsOf(joined), 2);
                EXPECT_EQ(GetMovieStatus(joined, nullptr), noErr);
              }),
              0);
    std::filesystem::remove("joined.mov");
  }
}

// Else it would play itself, and the old pictures would be gone. Its name may have letters that mean something else to
// the host, and bytes that are no UTF-8.
TEST(Easy, AFilmMayReplaceTheOneWhosePartsItPlays) {
  const auto replace = [](const std::string& path) {
    easy::NewFilm old(path, 1, 1);
    for (const char* picture : {"ARGB", "BRGB", "CRGB"}) old.addFrame('raw ', 1, 1, picture, 1);
    old.save();
    {
      const easy::Film film = easy::open(path);
      easy::NewMovie made(path);
      // Takes the second and third pictures, from 600 for 1200 units, out of the file that made is
      // going to replace. film stays open meanwhile, as the samples are read from it.
      easy::check(InsertMovieSegment(film, made, 600, 1200, 0));
      made.save();
    }
    const easy::Film film = easy::open(path);
    EXPECT_EQ(easy::secondsOf(film), 2);
    const Track track = GetMovieIndTrack(film, 1);
    char pixel[5] = {};
    // Movie time 600 is the start of the second picture, which was the third of the old film. Four
    // bytes are read, and the fifth stays 0 to end the text.
    EXPECT_EQ(GetMediaSample2(GetTrackMedia(track), pixel, 4, nullptr, TrackTimeToMediaTime(600, track),
                              nullptr, nullptr, nullptr, nullptr, nullptr, 1, nullptr, nullptr),
              noErr);
    EXPECT_STREQ(pixel, "CRGB");
    EXPECT_FALSE(std::filesystem::exists(path + ".new"));
  };
  for (const char* path : {"replaced.mov", "12:30.mov", "gr\xFCn.mov"})
    EXPECT_EQ(easy::run([&] { replace(path); }), 0) << path;
}

TEST(Easy, WhatAKilledProgramLeftGoesWithTheNextFilm) {
  const std::filesystem::path folder = "films";
  std::filesystem::create_directory(folder);
  // A finished film comes first, then two recordings that are broken off, so that the last one
  // finds what they left next to an older film.
  for (const bool isKilled : {false, true, true, false}) {
    const pid_t program = fork();
    if (program != 0) {
      waitpid(program, nullptr, 0);
      continue;
    }
    easy::run([&] {
      easy::NewFilm film(folder / "film.mov", 1, 1);
      film.addFrame('raw ', 1, 1, "ARGB", 1);
      // _exit runs no destructors, so NewFilm cannot tidy up, as when a program is killed.
      if (isKilled) _exit(0);
      film.save();
    });
    _exit(0);
  }
  std::vector<std::string> left;
  for (const auto& each : std::filesystem::directory_iterator(folder))
    if (each.is_regular_file()) left.push_back(each.path().filename());
  EXPECT_EQ(left, std::vector<std::string>{"film.mov"});
  EXPECT_EQ(secondsIn(folder / "film.mov"), 1);
}

// Also for a program that does not expect that, and beside an older film.
TEST(Easy, WhatWasRecordedUntilTheDiskWasFullStays) {
  std::filesystem::remove_all("full");  // of the last run
  std::filesystem::create_directory("full");
  // In the first round the name is free and the recording grows in film.mov itself. In the second
  // that film is there, so the new one stays under the name with .new.
  for (const char* found : {"full/film.mov", "full/film.mov.new"}) {
    int seconds = 0;
    EXPECT_EQ(easy::run([&] {
                easy::NewFilm film("full/film.mov", 1, 1);
                limitRoom(1'000'000);
                // Ends when there is no room and something throws, which gives the answer 1. The
                // count goes up after a picture was taken, so it is the number of whole pictures
                // and, at a second each, the length that the file must have.
                for (;; ++seconds) {
                  const easy::NewFilm other("full/other.mov", 1, 1);  // whose end is no error
                  film.addFrame('raw ', 1, 1, std::string(50'000, 'A'), 1);
                }
              }),
              1);
    limitRoom(-1);
    EXPECT_GT(seconds, 5);
    EXPECT_EQ(secondsIn(found), seconds);
  }
  EXPECT_EQ(easy::run([] {
              easy::NewFilm film("full/again.mov", 1, 1);
              film.addFrame('raw ', 1, 1, "ARGB", 1);
              film.addChapter("The only one", 0);
              limitRoom(0);
              EXPECT_NE(textOf([&] { film.save(); }), "");
              limitRoom(-1);
              // The same film is saved again: the failed try must leave it open for that and must
              // not add a second chapter track, hence the 2 tracks below.
              film.save();
            }),
            0);
  EXPECT_EQ(secondsIn("full/again.mov"), 1);
  EXPECT_EQ(easy::run([] { EXPECT_EQ(GetMovieTrackCount(easy::open("full/again.mov")), 2); }), 0);
}

// Where only clips were joined, nothing was recorded, and nobody shall look for it.
TEST(Easy, WhoeverLacksRoomForTheClipsOfAFilmReadsThatAndSavesAgain) {
  for (const bool isRecorded : {false, true}) {
    EXPECT_EQ(easy::run([&] {
                easy::NewFilm clip("clip of another.mov", 1, 1), film("with a clip.mov", 1, 1);
                clip.addFrame('raw ', 1, 1, "ARGB", 1);
                if (isRecorded) film.addFrame('raw ', 1, 1, "ARGB", 1);
                clip.save();
                easy::check(InsertMovieSegment(easy::open("clip of another.mov"), film, 0, 600,
                                               GetMovieDuration(film)));
                limitRoom(100);
                const std::string text = textOf([&] { film.save(); });
                EXPECT_NE(text.find("no room left"), std::string::npos) << text;
                // The text may speak of a recording that stays just when there is one, which the
                // equality checks both ways.
                EXPECT_EQ(text.find("recorded stays") != std::string::npos, isRecorded) << text;
                limitRoom(-1);
                film.save();
              }),
              0);
    EXPECT_EQ(secondsIn("with a clip.mov"), isRecorded ? 2 : 1);
  }
}

TEST(Easy, AFullDiskHasRoomForTheChapters) {
  EXPECT_EQ(easy::run([] {
              easy::NewFilm film("chapters.mov", 1, 1);
              limitRoom(1'000'000);
              EXPECT_NE(textOf([&] {
                          for (;;) film.addFrame('raw ', 1, 1, std::string(300, 'A'), 1);
                        }),
                        "");
              for (int i = 0; i < 50; ++i) film.addChapter("One of many chapters", i);
              // The limit still holds here: the film has to have kept back room for 50 chapters
              // and its own description while it took pictures.
              film.save();
              limitRoom(-1);
            }),
            0);
}

// It doesn't open, but there are programs that rescue samples. A file without any goes.
TEST(Easy, AFilmThatCannotBeSavedKeepsWhatWasRecorded) {
  std::filesystem::remove("lost.mov");  // of the last run
  for (const bool isRecorded : {false, true}) {
    EXPECT_EQ(easy::run([&] {
                easy::NewFilm film("lost.mov", 1, 1);
                if (isRecorded) film.addFrame('raw ', 1, 1, "ARGB", 1);
                limitRoom(0);
                film.save();
              }),
              1);
    limitRoom(-1);
    std::ifstream file("lost.mov", std::ios::binary);
    const std::string data{std::istreambuf_iterator<char>(file), {}};
    EXPECT_EQ(data.find("ARGB") != data.npos, isRecorded);
    EXPECT_EQ(std::filesystem::exists("lost.mov"), isRecorded);
  }
}

TEST(Easy, ATitleChangesInTheFilmsOwnFile) {
  EXPECT_EQ(easy::run([] {
              easy::NewFilm made("titled.mov", 1, 1);
              made.addFrame('raw ', 1, 1, "ARGB", 1);
              made.save();
              for (const std::string title : {"A first one", "Größe"}) {
                // Opened anew in each round, so the second finds the first title in the file, and
                // one entry afterwards means that it was replaced.
                const easy::Film film = easy::open("titled.mov");
                easy::Titles(film).replace(title);
                easy::saveInPlace(film, "titled.mov");
                const std::vector<easy::Title> titles = easy::Titles(easy::open("titled.mov")).all();
                ASSERT_EQ(titles.size(), 1u);
                EXPECT_EQ(titles[0].text, title);
                EXPECT_EQ(titles[0].language, "");  // or other programs would not see a copy
              }
            }),
            0);
}

TEST(Easy, WhoeverMayNotSaveInPlaceReadsWhy) {
  EXPECT_EQ(easy::run([] {
              for (const char* name : {"mine.mov", "theirs.mov"}) {
                easy::NewFilm made(name, 1, 1);
                made.addFrame('raw ', 1, 1, "ARGB", 1);
                made.save();
              }
              const easy::Film film = easy::open("mine.mov"), twice = easy::open("mine.mov");
              const auto whyNot = [&]() -> std::string {
                try {
                  easy::saveInPlace(film, "mine.mov");
                } catch (const easy::Error& error) {
                  return error.what();
                }
                return "";
              };
              easy::Titles(film).replace("a title");
              easy::Titles(twice).replace("another one");
              // The second copy writes to the file after film was opened, so film no longer knows
              // its present state and must not write over the title.
              easy::saveInPlace(twice, "mine.mov");
              EXPECT_NE(whyNot().find("was changed since"), std::string::npos) << whyNot();
              std::filesystem::rename("theirs.mov", "mine.mov");
              EXPECT_NE(whyNot().find("a new file in the place"), std::string::npos) << whyNot();
            }),
            0);
}

TEST(Easy, WhoeverLacksAClipReadsWhichOne) {
  // It opens as long as there is one of its clips.
  const auto makeFilm = [](const std::string& clip) {
    const easy::File file("film.mov");
    ComponentInstance storage = nullptr;
    Movie movie = nullptr;
    // Replaces an older film.mov, so this can be called again. The clips are inserted by
    // reference, and a film that is stored this way depends on their files.
    easy::check(
        CreateMovieStorage(file.dataRef, file.type, 0, 0, createMovieFileDeleteCurFile, &storage, &movie));
    const easy::Film film(movie);
    for (const std::string& path : {std::string("here.mov"), clip}) {
      easy::NewFilm made(path, 1, 1);
      for (const char* each : {"ARGB", "last"}) made.addFrame('raw ', 1, 1, each, 1);
      made.save();
      const easy::Film part = easy::open(path);
      // Inserted at 0, the later clip goes before the earlier one: the film plays 2 seconds of the
      // clip that was asked for and then 2 of here.mov.
      easy::check(InsertMovieSegment(part, film, 0, GetMovieDuration(part), 0));
    }
    easy::check(AddMovieToStorage(film, storage));
    easy::check(CloseMovieStorage(storage));
  };
  const auto whyNotSaved = [](const std::string& copy) {
    const easy::Film film = easy::open("film.mov");
    return textOf([&] { easy::save(film, copy); });
  };
  std::filesystem::create_directory("clips");
  std::filesystem::create_directory("theirs");
  EXPECT_EQ(easy::run([&] {
              makeFilm("clips/gone.mov");
              std::filesystem::remove_all("clips");
              const std::string isGone = "gone.mov\u201d was not found";
              testing::internal::CaptureStderr();
              // here.mov is still there, so the film opens, and the save is what fails. Both the
              // thrown text and the standard error output have to name the lost clip.
              const std::string text = whyNotSaved("copy.mov");
              const std::string told = testing::internal::GetCapturedStderr();
              EXPECT_NE(text.find(isGone), std::string::npos) << text;
              EXPECT_NE(told.find(isGone), std::string::npos) << told;
              // Now neither clip is left and opening fails by itself. The text may name either of
              // them, hence the search for the ending alone.
              std::filesystem::remove("here.mov");
              const std::string whyNotOpen = textOf([] { easy::open("film.mov"); });
              EXPECT_NE(whyNotOpen.find(".mov\u201d was not found, and the film plays"), std::string::npos)
                  << whyNotOpen;
              makeFilm("short.mov");
              // Ends the file where the second picture begins: the first is whole, the second has
              // no bytes left.
              std::filesystem::resize_file("short.mov", contentsOf("short.mov").find("last"));
              testing::internal::CaptureStderr();
              const std::string whyTooShort = whyNotSaved("copy.mov");
              const std::string toldOfShort = testing::internal::GetCapturedStderr();
              for (const std::string& each : {whyTooShort, toldOfShort})
                EXPECT_NE(each.find("short.mov\u201d ends too early"), std::string::npos) << each;
              {
                makeFilm("short.mov");
                const easy::Film film = easy::open("film.mov"), part = easy::open("short.mov");
                // What lies last in the file is not what the film plays last.
                const TimeValue half = GetMovieDuration(part) / 2;
                // Adds the first picture of short.mov once more at the film's end. What plays last
                // is then still in the shortened file, so looking at the last moment alone would
                // miss the loss.
                easy::check(InsertMovieSegment(part, film, 0, half, GetMovieDuration(film)));
                std::filesystem::resize_file("short.mov", contentsOf("short.mov").find("last"));
                std::filesystem::remove("short.mov");
                EXPECT_NE(easy::missingClipOf(film).find("short.mov"), std::string::npos);
              }
              makeFilm("clip.mov");
              const easy::Film whole = easy::open("clip.mov");
              for (const OSErr error : {damagedFrame, noTrackAtIndex}) {  // which no writing answers
                const std::string why = textOf([&] { easy::checkWritten(error, whole, "new.mp4"); });
                EXPECT_NE(why.find("clip.mov\u201d "), std::string::npos) << why;
              }
            }),
            0);
  if (!ActingAs::isPossible()) return;
  // film.mov is still the last one made, from here.mov and clip.mov. Others may write to theirs,
  // while clip.mov is readable by its owner alone, so reading and not writing has to fail.
  EXPECT_EQ(chmod(scratchFolder().c_str(), 0755) + chmod("theirs", 0777) + chmod("clip.mov", 0600), 0);
  EXPECT_EQ(easy::run([&] {
              const ActingAs other(4711, 4711);
              testing::internal::CaptureStderr();
              const std::string text = whyNotSaved("theirs/copy.mov");
              const std::string told = testing::internal::GetCapturedStderr();
              for (const std::string& each : {text, told})
                EXPECT_NE(each.find("clip.mov\u201d could not be read"), std::string::npos) << each;
            }),
            0);
}

TEST(Easy, AMissingDecoderIsNamedOnce) {
  EXPECT_EQ(easy::run([&] {
              easy::NewFilm film("odd.mov", 2, 2);
              for (const int side : {1, 2}) film.addFrame('test', side, side, "odd", 1);
              film.save();
              EXPECT_EQ(easy::missingFormats(easy::open("odd.mov")), "'test'");
            }),
            0);
}

// Recordings of telephones have pictures of all lengths, and their file is looked up only once.
TEST(Easy, WhoeverLacksAClipBesideALongOneReadsItAtOnce) {
  EXPECT_EQ(easy::run([&] {
              easy::NewFilm film("long.mov", 1, 1);
              // Lengths that alternate between 0.04 and 0.03 seconds keep neighbours from being
              // counted as one run of equal length, so there are 10,000 runs to go through.
              for (int i = 0; i < 10'000; ++i) film.addFrame('raw ', 1, 1, "ARGB", i % 2 ? 0.03 : 0.04);
              film.save();
              const easy::Film all = easy::open("long.mov");
              const std::clock_t start = std::clock();
              EXPECT_EQ(easy::missingClipOf(all), "");
              EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC / 10 * slownessOfTests);
            }),
            0);
}

// Most pictures begin between two moments of their film's scale.
TEST(Easy, FilmsGoToThePictureThatIsMeant) {
  constexpr struct {
    int pictures, seconds, duration;  // each as long as other programs write it
  } rates[] = {{24000, 1001, 1001}, {24, 1, 512},        {25, 1, 512}, {30000, 1001, 1001}, {30, 1, 512},
               {50, 1, 512},        {60000, 1001, 1001}, {60, 1, 512}, {90, 1, 128},        {120, 1, 128}};
  EXPECT_EQ(easy::run([&] {
              const easy::Canvas canvas(1, 1);
              for (const auto& [pictures, seconds, duration] : rates) {
                for (const TimeScale scale : {600, 1000, 30000, 90000}) {
                  constexpr int count = 60;
                  // Holds the samples in place of a file. It is declared before film and so
                  // outlives it, which reads from it.
                  const easy::Memory memory;
                  const easy::Film film(::NewMovie(newMovieActive));
                  SetMovieTimeScale(film, scale);
                  // The media's scale makes each duration whole: 24 a second at 512 units each
                  // give 12,288, and 24000 in 1001 seconds at 1001 units give 24,000.
                  const Track track =
                      easy::newTrack(film, 'vide', 1, 1, pictures * duration / seconds, "", &memory);
                  ImageDescription image{};
                  image.size = sizeof image;
                  image.codec = 'raw ';
                  image.width = image.height = 1;
                  image.depth = 32;
                  for (int i = 0; i < count; ++i)
                    easy::addSamples(track, image, std::string(4, char(i)).data(), 4, duration, 1, "");
                  for (int i = 0; i < count; ++i) {
                    // The exact start as a fraction, i * seconds over pictures, against a number
                    // of seconds for goTo. Picture 1 of 24 a second begins at 41.67 thousandths;
                    // at a scale of 1000, going to 41 would still show picture 0.
                    const TimeRecord there{i * seconds, pictures, nullptr};
                    for (const bool isExact : {false, true}) {
                      isExact ? SetMovieTime(film, &there) : easy::goTo(film, double(i) * seconds / pictures);
                      easy::draw(film, canvas);
                      EXPECT_EQ(canvas.row(0)[1], i) << pictures << " at " << scale << isExact;
                    }
                  }
                }
              }
            }),
            0);
}

// Or a part would begin with a flash of the picture before.
TEST(Easy, FilmsAreCutBetweenPictures) {
  if (!hasFFmpeg()) GTEST_SKIP();
  constexpr int first = 7, end = 31;
  for (const auto& [rate, pictures, scale] :
       {std::tuple("24000/1001", 24 / 1.001, 600), {"30000/1001", 30 / 1.001, 600}, {"120", 120., 1000}}) {
    // Picture N has the brightness 4 * N, at most 156, so a pixel tells its number.
    ASSERT_TRUE(
        ffmpeg("-f lavfi -i color=black:size=4x4:rate=" + std::string(rate) +
               ",format=gray,geq=lum=4*N -frames:v 40 -c:v rawvideo -pix_fmt rgb24 -movie_timescale " +
               std::to_string(scale) + " film.mov"));
    const std::filesystem::path folder = scratchFolder() / "files";
    // Picture 7 at 23.976 a second begins at 0.291958 seconds, 175.175 units of a 600th. Cut at
    // 175, the part would begin with the end of picture 6. The end is the start of picture 31,
    // which stays out.
    EXPECT_EQ(cut({"cut", folder / "film.mov", std::to_string(first / pictures),
                   std::to_string(end / pictures), folder / "part.mov"}),
              0);
    // passthrough keeps ffmpeg from repeating or dropping pictures to reach an even rate, so a
    // flash would show as one more picture.
    ASSERT_TRUE(ffmpeg("-i part.mov -vsync passthrough -f rawvideo -pix_fmt gray part.gray"));
    std::ifstream file(folder / "part.gray", std::ios::binary);
    const std::string seen(std::istreambuf_iterator<char>(file), {});
    // 4 by 4 gray pixels are 16 bytes, and pictures 7 to 30 are 24: 384 bytes, from 28 to 120 in
    // brightness.
    ASSERT_EQ(seen.size(), 16u * (end - first)) << rate;
    EXPECT_EQ(std::uint8_t(seen.front()), 4 * first) << rate;
    EXPECT_EQ(std::uint8_t(seen.back()), 4 * (end - 1)) << rate;
  }
}

TEST(Easy, LongSubtitlesFitBelowAFilmThatWasTakenUpright) {
  constexpr int width = 720, height = 1280;
  EXPECT_EQ(easy::run([] {
              easy::NewFilm film("film.mov", width, height);
              film.addFrame('raw ', 1, 1, std::string("\xFF\0\0\0", 4), 2);
              film.save();
            }),
            0);
  std::ofstream("texts.srt") << "1\n00:00:00,000 --> 00:00:02,000\n"
                                "Who will warm the summer room tomorrow morning?\n"
                                "Who will warm the summer room tomorrow evening?\n";
  EXPECT_EQ(run(runSubtitle, {"subtitle", "film.mov", "texts.srt", "titled.mov"}), 0);
  EXPECT_EQ(easy::run([] {
              const easy::Film film = easy::open("titled.mov");
              Rect box;
              GetMovieBox(film, &box);
              const easy::Canvas canvas(width, box.bottom);
              easy::draw(film, canvas);
              const auto hasLetters = [&](int top, int bottom) {
                for (int y = top; y < bottom; ++y) {
                  for (int x = 0; x < width; ++x)
                    if (canvas.row(y)[4 * x + 1]) return true;
                }
                return false;
              };
              EXPECT_TRUE(hasLetters(height, box.bottom));
              EXPECT_FALSE(hasLetters(box.bottom - 4, box.bottom)) << "a line is cut off";
            }),
            0);
}

TEST(Easy, SoundIsAsHighAsItWas) {
  if (!hasFFmpeg()) GTEST_SKIP();
  std::filesystem::create_directory(scratchFolder() / "files");
  // 44100 fits the 16 whole bits of a 16.16 rate, 96000 does not, so it has to be stored in
  // another way.
  for (const int rate : {44100, 96000}) {
    EXPECT_EQ(easy::run([&] {
                easy::NewFilm film(scratchFolder() / "files/film.mov", 1, 1);
                film.addSound(std::vector<float>(100), rate);
                film.save();
              }),
              0);
    EXPECT_EQ(ffprobe("film.mov", "stream=sample_rate", "-select_streams a"),
              std::vector<std::string>{std::to_string(rate)});
  }
}

// In any order; each has a moment of its own, also at the film's end.
TEST(Easy, ChaptersBeginAtTheirTimes) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const struct {
    std::vector<double> starts;
    std::vector<std::string> seen;
  } films[] = {{{2.5, 1}, {"1.000000,2.500000", "2.500000,4.000000"}},
               {{4, 0, 0}, {"0.000000,0.001667", "0.001667,3.998333", "3.998333,4.000000"}}};
  std::filesystem::create_directory(scratchFolder() / "files");
  for (const auto& each : films) {
    EXPECT_EQ(easy::run([&] {
                easy::NewFilm film(scratchFolder() / "files/film.mov", 1, 1);
                // Times behind the present end are taken for now, as more pictures may follow. The
                // save checks them: at 2 seconds the chapters at 2.5 and 4 are refused, and at 4
                // seconds both are good.
                for (const double start : each.starts) film.addChapter("A chapter", start);
                film.addFrame('raw ', 1, 1, "ARGB", 2);
                EXPECT_NE(textOf([&] { film.save(); }).find("after the end"), std::string::npos);
                film.addFrame('raw ', 1, 1, "ARGB", 2);
                film.save();
                EXPECT_EQ(GetMovieTrackCount(film), 2);
              }),
              0);
    // Chapters are sorted, and each lasts until the next. Where two begin at 0, the second moves
    // by 1/600 second to 0.001667; the one at the end of 4 seconds moves back to 3.998333.
    EXPECT_EQ(ffprobe("film.mov", "chapter=start_time,end_time:chapter_tags="), each.seen);
  }
}

TEST(Easy, WhatANewFilmCannotTakeIsRefusedAtOnce) {
  EXPECT_EQ(easy::run([] {
              easy::NewFilm film("saved.mov", 1, 1);
              film.addFrame('raw ', 1, 1, "ARGB", 1);
              EXPECT_NE(textOf([&] { film.addChapter("A chapter", -1); }).find("before the film"),
                        std::string::npos);
              EXPECT_NE(textOf([&] { film.addTitle("A title", "English"); }).find("is no language"),
                        std::string::npos);
              EXPECT_EQ(easy::Titles(film).all().size(), 0u);
              film.addChapter("A chapter", 0);
              film.save();
              easy::save(film, "with_chapters.mov");
              // One chapter, as the one at -1 was not kept. A film that is saved can still be
              // copied, though it takes nothing more.
              EXPECT_EQ(easy::chaptersOf(easy::open("with_chapters.mov")).size(), 1u);
              const std::function<void()> late[] = {
                  [&] { film.addFrame('raw ', 1, 1, "ARGB", 1); }, [&] { film.addSound({0}, 8000); },
                  [&] { film.addChapter("A chapter", 0); }, [&] { film.addTitle("A title", ""); },
                  [&] { film.save(); }};
              for (const auto& add : late)
                EXPECT_NE(textOf(add).find("is saved already"), std::string::npos) << &add - late;
            }),
            0);
}

TEST(Easy, TextsOfFilmsGiveTheTerminalNoOrders) {
  // C2 9B is the control character U+009B, which starts an order as ESC [ does and becomes one
  // question mark for its two bytes. The 1 is written as \x31 because a digit right after \x9B
  // would belong to that escape. U+00A0, tab and line end stay.
  EXPECT_EQ(easy::printable("\x1B[2J \xC2\x9B\x31m\x7F \u00A0Größe\tМир\n"), "?[2J ?1m? \u00A0Größe\tМир\n");
}

TEST(Easy, AddressesMayHaveAnyLetters) {
  EnterMovies();
  {
    const easy::File file("http://host/Фильм 1%.mov");
    // Each byte of the UTF-8 is written by itself, so a Cyrillic letter takes two groups; the
    // percent sign becomes %25, or it would be read as the start of a group.
    EXPECT_STREQ(*Handle{file.dataRef}, "http://host/%D0%A4%D0%B8%D0%BB%D1%8C%D0%BC%201%25.mov");
  }
  ExitMovies();
}

// Each would be taken for a mistake of the program.
TEST(Easy, WhatIsNoFileIsNoMovie) {
  for (const std::string path : {"/dev/null", "/"}) {
    OSErr error = noErr;
    EXPECT_EQ(easy::run([&] {
                try {
                  easy::open(path);
                } catch (const easy::Error& thrown) {
                  error = thrown.number;
                }
              }),
              0);
    EXPECT_EQ(error, noMovieFound) << path;
  }
}

// Whoever writes to a folder that is missing must not look for a film or go on.
TEST(Easy, AnErrorSaysWhatIsWrong) {
  EXPECT_NE(textOf([] { easy::open("film.mov"); }).find("EnterMovies"), std::string::npos);
  EXPECT_EQ(easy::run([&] {
              const easy::Film film(::NewMovie(0));
              const easy::Canvas canvas(1, 1);
              const std::string missing = "missing/file", folder = "The folder of";
              EXPECT_EQ(textOf([&] { easy::save(film, missing); }).find(folder), 0u);
              EXPECT_EQ(textOf([&] { easy::savePNG(canvas, missing); }).find(folder), 0u);
              EXPECT_EQ(textOf([&] { easy::NewMovie{missing}; }).find(folder), 0u);
              EXPECT_NE(textOf([&] { easy::save(film, "/"); }).find("already"), std::string::npos);
              EXPECT_NE(textOf([&] { easy::open("/"); }).find("is a folder"), std::string::npos);
              // An empty atom of 8 bytes, then mdat with the length 0, which stands for all up to
              // the end of the file, and four bytes of samples. There is no moov, as in a film
              // whose recording goes on. The 20 is given because of the zero bytes.
              std::ofstream("unfinished.mov") << std::string("\0\0\0\x08wide\0\0\0\0mdatARGB", 20);
              EXPECT_NE(textOf([&] { easy::open("unfinished.mov"); }).find("being recorded"),
                        std::string::npos);
              for (const std::string& name : {std::string(), std::string(300, 'a')})
                EXPECT_NE(textOf([&] { easy::NewMovie{name}; }).find("no name"), std::string::npos) << name;
              easy::NewMovie made("made.mov");
              made.save();
              EXPECT_NE(textOf([&] { made.save(); }).find("is saved already"), std::string::npos);
              EXPECT_EQ(textOf([] { easy::play(nullptr); }).find("This program"), 0u);
              for (int request = 1, isShort = true; isShort; ++request) {
                // Made before the failure begins, so it is what() that meets the refused request.
                // The loop goes on until what() gets by with fewer requests than the round's
                // number, and each time a text must come out.
                const easy::Error error(memFullErr, "a film whose name needs memory of its own.mov");
                const MemoryFailure failure(request);
                EXPECT_NE(*error.what(), 0);
                isShort = failure.happened();
              }
            }),
            0);
}

// Who has them from a card may delete the film then.
TEST(Easy, FramesTellThatTheirFilmIsNotThereAnyMore) {
  constexpr int pictures = 20, side = 64;
  EXPECT_EQ(easy::run([&] {
              easy::NewFilm film("film.mov", side, side);
              for (int i = 0; i < pictures; ++i) film.add(easy::Canvas(side, side), 0.1);
              film.save();
            }),
            0);
  failDiskAt(DiskFailure::refuses, 0);
  EXPECT_EQ(run(runFrames, {"frames", "film.mov", "all"}), 0);
  EXPECT_TRUE(std::filesystem::exists("all/frame00020.ppm"));
  // None waits for the disk: that takes longer than a picture.
  EXPECT_LT(std::ranges::count(diskOperations(), 'f'), pictures);
  // Static, as afterRead gets a lambda without captures, which cannot reach a local variable.
  static ssize_t left;
  left = pictures * side * side * 4 / 2;
  afterRead = [](ssize_t count) {
    // Cuts the film once, at the read that passes half of the pixels' bytes, 163,840; after that
    // left is no longer above 0.
    if (left > 0 && (left -= count) <= 0) std::filesystem::resize_file("film.mov", 1000);
  };
  EXPECT_EQ(run(runFrames, {"frames", "film.mov", "some"}), 1);
  afterRead = nullptr;
  // Shows that the file really was cut, as the answer 1 could have other reasons.
  EXPECT_LE(left, 0);
}
