// Movies from other formats and to them, by exporters and importers that write down what they are asked.
#include "kinemo/conversion.h"

#include <algorithm>

#include "foundation/app_globals.h"
#include "host/clock.h"
#include "host/events.h"
#include "host/scrap.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "host/testing/memory.h"
#include "kinemo/calls/movie_exporter.h"
#include "kinemo/calls/movie_importer.h"
#include "movie/records.h"
#include "moviefile/open/importers.h"
#include "tests/editing/files.h"
#include "tests/editing/film.h"
#include "tests/support/extracted_sound.h"
#include "tests/support/slowness.h"
#include "tests/support/sound_movie.h"

namespace {

constexpr OSErr stoppedByClient = -2019;

// What the exporters below were asked, and what they answer.
struct Asked {
  std::string log;
  OSErr result;
  bool writes;
  std::uint8_t isValid;
  MovieProgressUPP progress;
  Word refCon;
};
Asked asked;

OSErr writeText(Handle dataRef, OSType type, const std::string& text) {
  OwnedInstance handler;
  OSErr error = OpenADataHandler(dataRef, type, nullptr, 0, nullptr, dataRefCanWrite, handler.out());
  if (error == noErr) error = static_cast<OSErr>(DataHOpenForWrite(handler));
  if (error == noErr)
    error =
        static_cast<OSErr>(DataHWrite(handler, text.data(), 0, static_cast<Size>(text.size()), nullptr, 0));
  return error;
}

template <char name>
ComponentResult exportTo(Word, Handle dataRef, OSType type, Movie movie, Track track, TimeValue start,
                         TimeValue duration) {
  asked.log += name + std::to_string(start) + '+' + std::to_string(duration) + (track ? "t " : " ");
  if (asked.writes) writeText(dataRef, type, std::string(1, name));
  if (asked.progress) {
    const OSErr error = asked.progress(movie, progressUpdate, 1, 0x8000, asked.refCon);
    if (error != noErr) return error;
  }
  return asked.result;
}
ComponentResult exportToHandle(Word, Handle data, Word, Word, TimeValue start, TimeValue duration) {
  const std::string text = std::to_string(start) + '+' + std::to_string(duration);
  PtrToXHand(text.data(), data, static_cast<Size>(text.size()));
  return noErr;
}
ComponentResult setProgress(Word, MovieProgressUPP progress, Word refCon) {
  asked.progress = progress;
  asked.refCon = refCon;
  return noErr;
}
ComponentResult isValid(Word, Word, Word, std::uint8_t* valid) {
  *valid = asked.isValid;
  return noErr;
}

template <char name>
constexpr ComponentOperation exporterOperations[] = {
    {MovieExportToDataRefSelector, receiveCall<exportTo<name>>},
    {MovieExportToHandleSelector, receiveCall<exportToHandle>},
    {MovieExportSetProgressProcSelector, receiveCall<setProgress>},
    {MovieExportValidateSelector, receiveCall<isValid>}};

struct Registered {
  Registered(const ComponentDescription& description, std::span<const ComponentOperation> operations)
      : component(RegisterComponent({description, 1, "Test", operations, {}})) {}
  ~Registered() { UnregisterComponent(component); }
  const Component component;
};

class Exporting : public testing::Test {
 protected:
  Exporting() { asked = {"", noErr, true, 1, nullptr, {}}; }
  OSErr toDataRef(const char* name, std::uint32_t flags = conversionReplacesFile, Track track = nullptr,
                  ComponentInstance with = nullptr) {
    return ConvertMovieToDataRef(film, track, refOf(name), 'alis', 'abcd', 0, flags, with);
  }
  OSErr toFile(const char* name, std::uint32_t flags = conversionReplacesFile) {
    FSSpec file = specOf(name);
    ConvertMovieToFile(film, nullptr, &file, 'abcd', 0, 0, nullptr, flags, nullptr);
    return GetMoviesError();
  }

  Film film{"rgb"};
  const Registered forVideo{{'spit', 'abcd', 'vide', 0x18, 0}, exporterOperations<'v'>};
  const Registered forSound{{'spit', 'abcd', 'soun', 0x18, 0}, exporterOperations<'s'>};
};

}  // namespace

TEST_F(Exporting, ReplacesAFileOnlyByAWholeOne) {
  write("out", "old");
  for (const OSErr failure : {paramErr, stoppedByClient}) {
    asked.result = failure;
    EXPECT_EQ(toDataRef("out"), failure);
    EXPECT_EQ(toFile("out"), failure);
    EXPECT_EQ(read("out"), "old");
    EXPECT_EQ(toDataRef("new"), failure);
    EXPECT_EQ(filesThere(), "out ");
  }
  asked.result = noErr;
  asked.writes = false;
  EXPECT_EQ(toDataRef("out"), noSuchSample);
  EXPECT_EQ(toFile("out"), noSuchSample);
  EXPECT_EQ(read("out"), "old") << "there was nothing to write";
  EXPECT_EQ(toDataRef("new"), noErr);
  std::filesystem::remove(pathOf("new"));
  asked.writes = true;
  asked.log.clear();
  EXPECT_EQ(toDataRef("out"), noErr);
  EXPECT_EQ(read("out"), "v");
  EXPECT_EQ(typeOf("out"), OSType{'abcd'});
  EXPECT_EQ(asked.log, "v0+30 ");
  EXPECT_EQ(asked.progress, nullptr) << "it points to what is gone";
  EXPECT_EQ(toFile("new"), noErr);
  EXPECT_EQ(read("new"), "v");
  EXPECT_EQ(typeOf("new"), OSType{'abcd'});
}

// An error means that the old file is there, and nothing stays hidden beside it.
TEST_F(Exporting, ReplacesAFileOrSaysWhyNotWhenMemoryIsShort) {
  write("out", "old");
  FSSpec file = specOf("out");
  bool happened = true;
  int n = 1;
  for (constexpr int most = 5000; happened && n < most; n += slownessOfTests) {
    {
      const MemoryFailure failure(n);
      ConvertMovieToFile(film, nullptr, &file, 'abcd', 0, 0, nullptr, conversionReplacesFile, nullptr);
      happened = failure.happened();
    }
    EXPECT_EQ(read("out") == "old", GetMoviesError() != noErr) << n;
    EXPECT_EQ(filesThere(), "out ") << n;
    write("out", "old");
  }
  EXPECT_FALSE(happened);
}

TEST_F(Exporting, ReplacesNoFileByAnEmptyFilm) {
  const Movie empty = NewMovie(0);
  for (const ComponentInstance exporter : {exportAsReferenceMovie, exportAsWholeMovie, ComponentInstance{}}) {
    write("out", "old");
    const auto save = [&](const char* name) {
      return ConvertMovieToDataRef(empty, nullptr, refOf(name), 'alis', 'MooV', 0, conversionReplacesFile,
                                   exporter);
    };
    EXPECT_EQ(save("out"), noSuchSample);
    EXPECT_EQ(read("out"), "old");
    EXPECT_EQ(save("new"), noErr);
    std::filesystem::remove(pathOf("new"));
  }
  DisposeMovie(empty);
}

TEST_F(Exporting, GoesOnInAFileThatIsNotReplaced) {
  write("out", "old");
  asked.result = paramErr;
  EXPECT_EQ(toDataRef("out", 0), paramErr);
  EXPECT_EQ(read("out"), "vld");
}

TEST_F(Exporting, ReplacesWhatTheUserWantsReplaced) {
  write("out", "an old film");
  FSSpec file = specOf("out");
  InputScript user;
  user.type(keyReturn, '\r');  // save
  user.type(keyReturn, '\r');  // replace
  ConvertMovieToFile(film, nullptr, &file, 0, 0, 0, nullptr, conversionShowsDialog, forVideo.component);
  EXPECT_EQ(GetMoviesError(), noErr);
  EXPECT_EQ(read("out"), "v");
}

TEST_F(Exporting, ChoosesWhoCanExportTheTrack) {
  const Track track = GetMovieIndTrack(film, 1);
  EXPECT_EQ(toDataRef("out", conversionReplacesFile, track), noErr);
  EXPECT_EQ(toDataRef("out", conversionReplacesFile, track, forSound.component), noErr);
  EXPECT_EQ(asked.log, "v0+30t s0+30t ");
  OwnedInstance open(OpenComponent(forSound.component));
  EXPECT_EQ(toDataRef("out", conversionReplacesFile, nullptr, open), noErr);
  EXPECT_TRUE(isOpenInstance(ComponentInstance{open})) << "it is the client's";
  asked.isValid = 0;
  EXPECT_EQ(toDataRef("out"), handlerNotOpened);
  EXPECT_EQ(toFile("out"), paramErr);
  EXPECT_EQ(ConvertMovieToDataRef(film, nullptr, refOf("out"), 'alis', 'none', 0, 0, nullptr),
            handlerNotOpened);
  EXPECT_EQ(ConvertMovieToDataRef(film, nullptr, nullptr, 0, 0, 0, 0, nullptr), paramErr);
}

TEST_F(Exporting, NamesFilesAfterTheirKind) {
  constexpr auto getType = [](Word, unsigned char* type) -> OSErr {
    std::copy_n("\4Text", 5, type);
    return noErr;
  };
  static constexpr ComponentOperation operations[] = {
      exporterOperations<'v'>[0], { MovieExportGetShortFileTypeStringSelector, receiveCall<getType> }};
  const Registered withoutExtension({'spit', 'abcd', 'vide', 0x18, 0}, operations);
  FSSpec file = specOf("out.mov");
  InputScript user;
  user.type(keyReturn, '\r');
  ConvertMovieToFile(film, nullptr, &file, 0, 0, 0, nullptr, conversionShowsDialog | conversionReplacesFile,
                     withoutExtension.component);
  EXPECT_EQ(GetMoviesError(), noErr);
  EXPECT_EQ(read("out.Text"), "v");
}

TEST_F(Exporting, CanBeStopped) {
  SetMovieProgressProc(
      film, [](auto...) { return OSErr{userCanceledErr}; }, nullptr);
  EXPECT_EQ(toDataRef("out"), stoppedByClient);
  EXPECT_EQ(asked.log, "v0+30 ");
  EXPECT_EQ(toFile("out", 0), stoppedByClient);
  EXPECT_EQ(filesThere(), "") << "it would be in the way of the next try";
}

TEST_F(Exporting, FillsHandles) {
  const OwnedHandle data(NewHandle(0));
  const auto put = [&](Handle into, TimeValue start, TimeValue duration) {
    PutMovieIntoTypedHandle(film, nullptr, 'abcd', into, start, duration, 0, nullptr);
    return GetMoviesError();
  };
  const auto textOf = [](Handle text) {
    return std::string(*text, static_cast<std::size_t>(GetHandleSize(text)));
  };
  EXPECT_EQ(put(data, 0, 30), noErr);
  EXPECT_EQ(textOf(data), "0+30");
  EXPECT_EQ(put(data, 0, 0), badDuration);
  EXPECT_EQ(put(data, 31, 1), noSampleAtTime);
  EXPECT_EQ(put(data, 10, INT32_MAX), badDuration);
  EXPECT_EQ(put(nullptr, 10, 5), noErr);
  EXPECT_EQ(GetScrapFlavorData('abcd', data), noErr);
  EXPECT_EQ(textOf(data), "10+5");
}

TEST(ExportedMovies, AreTheSameMovies) {
  Film film("rgbr");
  const Track second = film.addTrack("gg", 1);
  const std::string all = film.plays();
  SetMovieSelection(film, 5, 10);
  const auto save = [&](const char* name, ComponentInstance choice, Track track) {
    return ConvertMovieToDataRef(film, track, refOf(name), 'alis', 'MooV', 0, conversionReplacesFile, choice);
  };
  for (const ComponentInstance choice : {ComponentInstance{nullptr}, exportAsWholeMovie}) {
    ASSERT_EQ(save("all.mov", choice, nullptr), noErr);
    const MovieIn saved("all.mov");
    ASSERT_TRUE(saved.movie);
    EXPECT_EQ(GetMovieTrackCount(saved.movie), 2);
    EXPECT_EQ(GetMovieDuration(saved.movie), GetMovieDuration(film));
    ASSERT_EQ(save("one.mov", choice, second), noErr);
    const MovieIn one("one.mov");
    ASSERT_TRUE(one.movie);
    ASSERT_EQ(GetMovieTrackCount(one.movie), 1);
    EXPECT_EQ(GetTrackID(GetMovieIndTrack(one.movie, 1)), GetTrackID(second));
  }
  TimeValue start = 1, duration = 0;
  GetMovieSelection(film, &start, &duration);
  EXPECT_EQ(start, 5);
  EXPECT_EQ(duration, 10);
  EXPECT_EQ(film.plays(), all);

  // A movie that refers to another one's data cannot take its place; one with all data can.
  const MovieIn saved("all.mov");
  const auto saveOver = [&](ComponentInstance choice) {
    return ConvertMovieToDataRef(saved.movie, nullptr, refOf("all.mov"), 'alis', 0, 0, conversionReplacesFile,
                                 choice);
  };
  const std::string before = read("all.mov");
  EXPECT_EQ(saveOver(exportAsReferenceMovie), paramErr);
  for (const ComponentInstance choice : {exportAsReferenceMovie, exportAsWholeMovie}) {
    EXPECT_EQ(ConvertMovieToDataRef(film, nullptr, refOf("all.mov"), 'alis', 0, 0, 0, choice), dupFNErr);
  }
  EXPECT_EQ(read("all.mov"), before);
  EXPECT_EQ(saveOver(exportAsWholeMovie), noErr);
  const MovieIn again("all.mov");
  EXPECT_EQ(GetMovieTrackCount(again.movie), 2);
}

// The library has chosen another sound than the film's usual one. What is heard is exported, or the one that is
// asked for by itself.
TEST(ExportedMovies, SpeakTheLanguageThatIsHeard) {
  enum : std::int16_t { english = 0, japanese = 11 };
  constexpr double usualLevel = 0.25, chosenLevel = 0.5;
  const Film film("rgb");
  constexpr std::uint32_t frames = 2000;
  const auto level = [](double value) { return [=](std::uint32_t, std::uint32_t) { return value; }; };
  const Track usual = addSoundTrack(film, 44100, 1, frames, level(usualLevel)),
              chosen = addSoundTrack(film, 44100, 1, frames, level(chosenLevel));
  SetMediaLanguage(GetTrackMedia(usual), japanese);
  SetMediaLanguage(GetTrackMedia(chosen), english);
  SetTrackEnabled(chosen, false);
  (*film)->alternates.languageRegion = english;
  SetTrackAlternate(usual, chosen);
  ASSERT_TRUE(GetTrackEnabled(chosen));
  ASSERT_FALSE(GetTrackEnabled(usual));

  const auto isHeard = [](Movie movie, double expected) {
    const std::vector<float> sound = extractSound(movie, 0, 100);
    ASSERT_EQ(sound.size(), 100u);
    EXPECT_NEAR(sound.back(), expected, 0.001);
  };
  isHeard(film, chosenLevel);
  const struct {
    Track onlyTrack;
    double level;
  } cases[] = {{nullptr, chosenLevel}, {chosen, chosenLevel}, {usual, usualLevel}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.level);
    ASSERT_EQ(ConvertMovieToDataRef(film, one.onlyTrack, refOf("out.wav"), 'alis', 'WAVE', 0,
                                    conversionReplacesFile, nullptr),
              noErr);
    const std::string wave = read("out.wav");
    constexpr std::size_t head = 44;
    ASSERT_GT(wave.size(), head + frames);
    const int sample = static_cast<std::uint8_t>(wave[head]) | wave[head + 1] << 8;
    EXPECT_NEAR(sample / 32768.0, one.level, 0.001);
    if (!one.onlyTrack) continue;
    for (const ComponentInstance choice : {ComponentInstance{nullptr}, exportAsWholeMovie}) {
      ASSERT_EQ(ConvertMovieToDataRef(film, one.onlyTrack, refOf("one.mov"), 'alis', 'MooV', 0,
                                      conversionReplacesFile, choice),
                noErr);
      const MovieIn saved("one.mov");
      ASSERT_EQ(GetMovieTrackCount(saved.movie), 1);
      isHeard(saved.movie, one.level);
    }
  }
  EXPECT_TRUE(GetTrackEnabled(chosen));
  EXPECT_FALSE(GetTrackEnabled(usual));
}

// A part is a movie like the whole one, whose times count from its own beginning.
TEST(ExportedMovies, KeepInPartsWhatWasSet) {
  Film film("rgbrgb");
  film.addTrack("gg", 1);
  SetMoviePosterTime(film, 3 * frame);
  SetMoviePreviewTime(film, frame, 3 * frame);
  SetMovieSelection(film, 0, frame);
  const ComponentInstance exporter = OpenDefaultComponent('spit', 'MooV');
  const OwnedHandle place = refOf("part.mov");
  ASSERT_EQ(MovieExportToDataRef(exporter, Handle{place}, 'alis', Movie{film}, nullptr, 2 * frame, 3 * frame),
            noErr);
  CloseComponent(exporter);
  const MovieIn part("part.mov");
  ASSERT_TRUE(part.movie);
  EXPECT_EQ(GetMovieDuration(part.movie), 3 * frame);
  EXPECT_EQ(GetMovieTrackCount(part.movie), 1) << "the other one is over by then";
  EXPECT_EQ(GetMoviePosterTime(part.movie), frame);
  TimeValue start = 0, duration = 0;
  GetMoviePreviewTime(part.movie, &start, &duration);
  EXPECT_EQ(start, 0);
  EXPECT_EQ(duration, 2 * frame);
  GetMovieSelection(film, &start, &duration);
  EXPECT_EQ(duration, frame) << "the movie's own selection is not touched";
}

// Also where a part ends with nothing, or has nothing else.
TEST(ExportedMovies, LastAsLongAsTheirParts) {
  Film film("rgb");
  ASSERT_EQ(InsertEmptyTrackSegment(GetMovieIndTrack(film, 1), frame, 4 * frame), noErr);
  const struct {
    const char* name;
    TimeValue start, duration;
  } parts[] = {
      {"end.mov", 0, 3 * frame}, {"gap.mov", 2 * frame, 2 * frame}, {"start.mov", 2 * frame, 4 * frame}};
  const ComponentInstance exporter = OpenDefaultComponent('spit', 'MooV');
  for (const auto& [name, start, duration] : parts) {
    SCOPED_TRACE(name);
    const OwnedHandle place = refOf(name);
    EXPECT_EQ(MovieExportToDataRef(exporter, Handle{place}, 'alis', Movie{film}, nullptr, start, duration),
              noErr);
    const MovieIn part(name);
    ASSERT_TRUE(part.movie);
    EXPECT_EQ(GetMovieDuration(part.movie), duration);
  }
  CloseComponent(exporter);
}

static void hear(Movie movie, MovieProgressUPP procedure) {
  SetMovieProgressProc(movie, procedure, nullptr);
  (*movie)->progress.operation = progressFlatten;  // for so long that it is reported
  (*movie)->progress.total = 1 << 20;
}

TEST(ExportedMovies, AreWholeAlthoughTheClientDisposesOfTheOldOnes) {
  const StoppedClock clock;
  Film film("rgb");
  film.addTrack("gg", 1);
  ASSERT_EQ(ConvertMovieToDataRef(film, nullptr, refOf("in.mov"), 'alis', 'MooV', 0, conversionReplacesFile,
                                  exportAsWholeMovie),
            noErr);
  const MovieProgressUPP procedures[] = {
      [](Movie movie, std::int16_t, std::int16_t, Fixed, Word) { return DisposeMovie(movie), OSErr{noErr}; },
      [](Movie movie, std::int16_t, std::int16_t, Fixed, Word) {
        DisposeMovieTrack(GetMovieIndTrack(movie, 2));
        return OSErr{noErr};
      }};
  const MovieProgressUPP takesMediaAway = [](Movie movie, std::int16_t, std::int16_t, Fixed, Word) {
    DisposeTrackMedia(GetTrackMedia(GetMovieIndTrack(movie, 1)));
    return OSErr{noErr};
  };
  const auto inFragments = [](OSType, OSType property, std::uint32_t, void* value, Word, Word) -> OSErr {
    if (property == 'mfrg') *static_cast<std::uint8_t*>(value) = true;
    if (property == 'mfid') *static_cast<TimeRecord*>(value) = {10, 600, nullptr};
    return property == 'mfrg' || property == 'mfid' ? OSErr{noErr} : flattenNotGiven;
  };
  const auto save = [&](Movie movie, bool hasFragments) {
    return hasFragments ? FlattenMovieDataWithProc(movie, refOf("out.mov"), 'alis', inFragments, {})
                        : ConvertMovieToDataRef(movie, nullptr, refOf("out.mov"), 'alis', 'MooV', 0,
                                                conversionReplacesFile, nullptr);
  };
  for (const MovieProgressUPP procedure : procedures) {
    for (const bool hasFragments : {false, true}) {
      MovieIn source("in.mov");
      hear(source.movie, procedure);
      EXPECT_EQ(save(source.movie, hasFragments), noErr);
      EXPECT_NE(GetMovieTrackCount(source.movie), 2);
      if (!isMovie(source.movie)) source.movie = nullptr;
      const MovieIn saved("out.mov");
      ASSERT_TRUE(saved.movie);
      EXPECT_EQ(GetMovieTrackCount(saved.movie), 2);
      EXPECT_EQ(GetMovieDuration(saved.movie), 30);
    }
  }
  // What is left then, or half of each, would not be the movie.
  const MovieProgressUPP takesSecondMediaAway = [](Movie movie, std::int16_t, std::int16_t, Fixed, Word) {
    DisposeTrackMedia(GetTrackMedia(GetMovieIndTrack(movie, 2)));
    return OSErr{noErr};
  };
  const MovieProgressUPP edits = [](Movie movie, std::int16_t, std::int16_t, Fixed, Word) {
    DeleteMovieSegment(movie, 0, 1);
    return OSErr{noErr};
  };
  const std::string old = read("out.mov");
  for (const auto& [procedure, error] : {std::pair(takesMediaAway, invalidMedia),
                                         {takesSecondMediaAway, invalidMedia},
                                         {edits, stoppedByClient}}) {
    for (const bool hasFragments : {false, true}) {
      const MovieIn source("in.mov");
      hear(source.movie, procedure);
      EXPECT_EQ(save(source.movie, hasFragments), error);
      EXPECT_TRUE(read("out.mov") == old);
    }
  }
}

TEST_F(Exporting, NoticesThatAMediaIsGone) {
  SetMovieProgressProc(
      film,
      [](Movie movie, auto...) {
        DisposeTrackMedia(GetTrackMedia(GetMovieIndTrack(movie, 1)));
        return OSErr{noErr};
      },
      nullptr);
  write("out", "old");
  EXPECT_EQ(toDataRef("out"), invalidMedia);
  EXPECT_EQ(read("out"), "old");
}

// A program that ends leaves the library, whatever that is doing.
TEST(ExportedMovies, AreWholeAlthoughTheUserQuits) {
  const StoppedClock clock;
  EnterMovies();
  {
    const Film film("rgb");
    ASSERT_EQ(ConvertMovieToDataRef(film, nullptr, refOf("in.mov"), 'alis', 'MooV', 0, conversionReplacesFile,
                                    exportAsWholeMovie),
              noErr);
  }
  MovieIn source("in.mov");
  static int entered;
  entered = GetAppGlobals_priv()->enterCount;
  hear(source.movie, [](Movie, std::int16_t, std::int16_t, Fixed, Word) {
    for (; entered > 0; --entered) ExitMovies();
    return OSErr{noErr};
  });
  EXPECT_EQ(ConvertMovieToDataRef(source.movie, nullptr, refOf("out.mov"), 'alis', 'MooV', 0,
                                  conversionReplacesFile, nullptr),
            noErr);
  EXPECT_EQ(entered, 0);
  EXPECT_EQ(GetAppGlobals_priv(), nullptr);

  EnterMovies();
  source.movie = nullptr;
  const MovieIn saved("out.mov");
  ASSERT_TRUE(saved.movie);
  EXPECT_EQ(GetMovieDuration(saved.movie), 30);
}

namespace {

// Importers that make a track as wide as their letter says.
std::string tried;
template <char name>
ComponentResult importAs(Word, Word, Word, Movie movie, Word, Track* used, Word, Word, Word, Word) {
  tried += name;
  if (name == 'x') return paramErr;
  *used = NewMovieTrack(movie, name << 16, 1 << 16, 0);
  return noErr;
}
template <std::uint8_t score>
ComponentResult scoreAs(Word, Word, Word, std::uint8_t* valid) {
  *valid = score;
  return noErr;
}
template <char name, std::uint8_t score>
constexpr ComponentOperation importerOperations[] = {
    {MovieImportDataRefSelector, receiveCall<importAs<name>>},
    {MovieImportValidateDataRefSelector, receiveCall<scoreAs<score>>}};

constexpr std::uint32_t byType = importsFiles | importsDataRefs | validatesDataRefs,
                        byExtension = byType | subtypeIsExtension;

// One that makes four tracks, each time one, and never tells how far it is.
Movie growing;
ComponentResult importOneMore(Word, std::uint32_t, std::uint32_t* did) {
  NewMovieTrack(growing, 1 << 16, 1 << 16, 0);
  *did = GetMovieTrackCount(growing) == 4 ? std::uint32_t{importHasFinished} : 0;
  return noErr;
}
ComponentResult importOne(Word, Word, Word, Movie movie, Word, Word, Word, Word, Word, std::uint32_t* did) {
  growing = movie;
  importOneMore(0, 0, did);
  *did = importGoesOn;
  return noErr;
}
constexpr ComponentOperation oneByOne[] = {{MovieImportDataRefSelector, receiveCall<importOne>},
                                           {MovieImportIdleSelector, receiveCall<importOneMore>},
                                           {MovieImportValidateDataRefSelector, receiveCall<scoreAs<1>>}};

OSErr importBothWays(const char* from, const char* to) {
  const FSSpec input = specOf(from), output = specOf(to);
  tried.clear();
  const OSErr error = ConvertFileToMovieFile(&input, &output, 0, 0, nullptr, conversionReplacesFile, nullptr,
                                             nullptr, nullptr);
  const std::string once = tried;
  tried.clear();
  ConvertDataRefToMovieDataRef(refOf(from), 'alis', refOf(to), 'alis', 0, conversionReplacesFile, nullptr,
                               nullptr, nullptr);
  EXPECT_EQ(GetMoviesError(), error);
  EXPECT_EQ(tried, once);
  return error;
}

struct Importing : testing::Test {
  Importing() { EnterMovies(); }
  ~Importing() override { ExitMovies(); }
  static int widthIn(const char* name) {
    const MovieIn saved(name);
    Fixed width = 0;
    if (saved.movie) GetTrackDimensions(GetMovieIndTrack(saved.movie, 1), &width, nullptr);
    return width >> 16;
  }
};

}  // namespace

TEST_F(Importing, TriesTheNextImporterWhenOneFails) {
  const Registered failing({'eat ', 'XYZ ', 'test', byExtension, 0}, importerOperations<'x', 9>);
  const Registered weak({'eat ', 'XYZ ', 'test', byExtension, 0}, importerOperations<'w', 1>);
  const Registered good({'eat ', 'XYZ ', 'test', byExtension, 0}, importerOperations<'g', 5>);
  const Registered never({'eat ', 'XYZ ', 'test', byExtension, 0}, importerOperations<'n', 0>);
  write("in.xyz", "data");
  EXPECT_EQ(importBothWays("in.xyz", "out.mov"), noErr);
  EXPECT_EQ(tried, "xg");
  EXPECT_EQ(widthIn("out.mov"), 'g');
  constexpr char notRoman[] = "\u0444\u0438\u043B\u044C\u043C.mov";
  write(notRoman, "old");
  EXPECT_EQ(importBothWays("in.xyz", notRoman), noErr);
  EXPECT_EQ(widthIn(notRoman), 'g');
  EXPECT_EQ(importBothWays("in.xyz", "in.xyz"), paramErr) << "it would be replaced before it is read";
  EXPECT_EQ(read("in.xyz"), "data");
}

TEST_F(Importing, GoesOnUntilAnImporterThatReadsBitByBitHasFinished) {
  const Registered importer({'eat ', 'XYZ ', 'test', byExtension | importsInPlace | importsWhileIdled, 0},
                            oneByOne);
  write("in.xyz", "data");
  EXPECT_EQ(importBothWays("in.xyz", "out.mov"), noErr);
  EXPECT_EQ(GetMovieTrackCount(MovieIn("out.mov").movie), 4);

  const MovieIn opened("in.xyz");
  SetMovieActive(opened.movie, true);
  const auto save = [&] {
    return ConvertMovieToDataRef(opened.movie, nullptr, refOf("saved.mov"), 'alis', 'MooV', 0,
                                 conversionReplacesFile, exportAsWholeMovie);
  };
  EXPECT_EQ(save(), dataStillArriving);
  EXPECT_LT(GetMovieLoadState(opened.movie), loadStateComplete);
  for (int i = 0; i < 4; ++i) MoviesTask(opened.movie, 0);
  EXPECT_EQ(GetMovieLoadState(opened.movie), loadStateComplete);
  EXPECT_EQ(save(), noErr);
  EXPECT_EQ(GetMovieTrackCount(MovieIn("saved.mov").movie), 4);
}

TEST_F(Importing, LeavesTheOldFileWhenNobodyCan) {
  write("in.unknown", "data");
  write("out.mov", "old");
  const FSSpec input = specOf("in.unknown");
  const FilewellInfo info{'????', 0, 0, {}, 0};
  FSpSetFInfo(&input, &info);
  EXPECT_EQ(importBothWays("in.unknown", "out.mov"), noHandlerFound);
  EXPECT_EQ(read("out.mov"), "old");
}

// A new movie behind another one is never found, and one behind other data spoils that.
TEST_F(Importing, GoesOnOnlyInItsOwnKindOfFile) {
  const Registered good({'eat ', 'XYZ ', 'test', byExtension, 0}, importerOperations<'g', 5>);
  write("in.xyz", "data");
  ASSERT_EQ(importBothWays("in.xyz", "film.mov"), noErr);
  write("letter.pdf", "%PDF-1.4 and so on");
  const struct {
    const char* name;
    OSErr error;
  } cases[] = {{"film.mov", dupFNErr}, {"letter.pdf", noMovieFound}};
  for (const auto& [name, error] : cases) {
    const std::string before = read(name);
    const FSSpec input = specOf("in.xyz"), output = specOf(name);
    EXPECT_EQ(ConvertFileToMovieFile(&input, &output, 0, 0, nullptr, 0, nullptr, nullptr, nullptr), error);
    ConvertDataRefToMovieDataRef(refOf("in.xyz"), 'alis', refOf(name), 'alis', 0, 0, nullptr, nullptr,
                                 nullptr);
    EXPECT_EQ(GetMoviesError(), error);
    EXPECT_TRUE(read(name) == before) << name;
  }
}

TEST_F(Importing, RefersToWhatIsAMovieAlready) {
  const Film film("rg");
  ASSERT_EQ(ConvertMovieToDataRef(film, nullptr, refOf("in.data"), 'alis', 'MooV', 0, conversionReplacesFile,
                                  exportAsWholeMovie),
            noErr);
  ASSERT_EQ(typeOf("in.data"), OSType{'MooV'});
  EXPECT_EQ(importBothWays("in.data", "out.mov"), noErr);
  const MovieIn saved("out.mov");
  ASSERT_TRUE(saved.movie);
  EXPECT_EQ(GetMovieDuration(saved.movie), 20);
  EXPECT_LT(std::filesystem::file_size(pathOf("out.mov")),
            std::filesystem::file_size(pathOf("in.data")) + 400);
}
