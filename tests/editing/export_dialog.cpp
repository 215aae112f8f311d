// The export dialog as a user has it, who clicks and types.
#include "editing/export_dialog/exporter_settings.h"
#include "host/clock.h"
#include "host/counting.h"
#include "host/dialogs.h"
#include "host/events.h"
#include "host/grevel.h"
#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "host/pascal_text.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "host/windows.h"
#include "kinemo/calls/movie_exporter.h"
#include "tests/editing/files.h"
#include "tests/editing/film.h"
#include "tests/support/sound_movie.h"

namespace {

class ExportDialogs : public testing::Test {
 protected:
  ExportDialogs() { setenv("HOME", (scratchFolder() / "files").c_str(), 1); }

  // Runs the dialog for the session and answers what it made of the proposed name.
  std::string choose(const char* name, Movie movie) {
    const OSErr error = KMExportSessionShowUI(session, movie, nullptr, refOf(name), 'alis', 0, 0,
                                              conversionReplacesFile, nullptr);
    if (error != noErr) return std::to_string(error);
    OwnedHandle target;
    OSType type = 0;
    EXPECT_EQ(KMExportSessionGetTargetDataRef(session, target.out(), &type), noErr);
    Handle text = nullptr;
    KMGetDataReferenceTargetName(target, type, &text);
    const OwnedHandle owned(text);
    return {*text, static_cast<std::size_t>(GetHandleSize(text))};
  }

  Film film{"rgb"};
  const KMExportSession session = KMExportSessionCreate();
};

}  // namespace

TEST_F(ExportDialogs, AreCancelled) {
  EXPECT_EQ(choose("out", film), "-128") << "nobody is there";
  InputScript user;
  user.type(keyEscape, '\x1B');
  EXPECT_EQ(choose("out", film), "-128");
  EXPECT_EQ(KMExportSessionPerform(session, nullptr, nullptr), paramErr);
  KMExportSessionRelease(session);
}

TEST_F(ExportDialogs, BeginWithTheLibrarysOwnMovies) {
  InputScript user;
  user.type(keyReturn, '\r');
  EXPECT_EQ(choose("out", film), "out.mov");
  EXPECT_EQ(KMExportSessionPerform(session, nullptr, nullptr), noErr);
  EXPECT_EQ(GetMovieDuration(MovieIn("out.mov").movie), 30);
  KMExportSessionRelease(session);
}

TEST_F(ExportDialogs, ReplaceOnlyWhatStandsForAFormat) {
  const struct {
    const char *proposed, *name;
  } cases[] = {{"Dr. No", "Dr. No.mov"},
               {"Teil 1.5", "Teil 1.5.mov"},
               {"film.mp4", "film.mov"},
               {"Teil 1.6.wav", "Teil 1.6.mov"}};
  for (const auto& one : cases) {
    InputScript user;
    user.type(keyReturn, '\r');
    EXPECT_EQ(choose(one.proposed, film), one.name);
  }
  KMExportSessionRelease(session);
}

// Also when the file of that name is to be replaced.
TEST_F(ExportDialogs, GiveTheExtensionToANameThatIsTyped) {
  const auto typeName = [](InputScript& user) -> InputScript& {
    user.type(45, 'n').type(14, 'e').type(13, 'w');
    for (int i = 0; i < 4; ++i) user.type(124, '\x1D');  // behind the ".mov", which goes
    for (int i = 0; i < 4; ++i) user.type(51, '\b');
    return user.type(keyReturn, '\r');
  };
  {
    InputScript user;
    typeName(user);
    EXPECT_EQ(choose("out", film), "new.mov");
    EXPECT_EQ(KMExportSessionPerform(session, nullptr, nullptr), noErr);
  }
  InputScript user;
  typeName(user).at(1).type(keyEscape, '\x1B').type(keyEscape, '\x1B');
  EXPECT_EQ(choose("out", film), "-128") << "it asks first";
  KMExportSessionRelease(session);
}

TEST_F(ExportDialogs, OfferOnlyTheExporterThatIsGiven) {
  const OwnedInstance movies(OpenDefaultComponent('spit', 'MooV'));
  InputScript user;
  user.type(keyReturn, '\r');
  EXPECT_EQ(KMExportSessionShowUI(session, film, nullptr, refOf("given"), 'alis', 0, 0,
                                  conversionReplacesFile, movies),
            noErr);
  EXPECT_EQ(KMExportSessionPerform(session, nullptr, nullptr), noErr);
  EXPECT_EQ(GetMovieDuration(MovieIn("given.mov").movie), 30);
  KMExportSessionRelease(session);
}

// A movie that refers to this one has none.
TEST_F(ExportDialogs, OfferSettingsOnlyWhereThereAreSome) {
  constexpr char up = 30;
  const StoppedClock clock;
  static std::string labels;
  labels.clear();
  const auto look = [](EventLoopTimerRef, void*) {
    const DialogRef dialog = GetDialogFromWindow(FrontWindow());
    for (const std::int16_t item : upTo(CountDITL(dialog))) {
      ControlRef control = nullptr;
      Str255 title;
      GetDialogItemAsControl(dialog, item, &control);
      GetControlTitle(control, title);
      if (UXViewIsVisible(control) && title[title[0]] == ':') labels += stringOf(title);
    }
  };
  for (const double time : {0.2, 0.8})
    InstallEventLoopTimer(GetMainEventLoop(), time, 0, look, nullptr, nullptr);
  InputScript user;
  user.at(0.4).type(48, '\t').type(49, ' ').type(126, up).type(126, up).type(36, '\r');
  user.at(1).type(keyEscape, '\x1B');
  FSSpec output{};
  std::memcpy(output.name, "\3out", 4);
  ConvertMovieToFile(film, nullptr, &output, 0, 0, 0, nullptr, conversionShowsDialog, nullptr);
  EXPECT_EQ(GetMoviesError(), userCanceledErr);
  EXPECT_EQ(labels, "Save exported file as:Export:Use:Save exported file as:Export:");
  KMExportSessionRelease(session);
}

TEST_F(ExportDialogs, KeepCharactersThatTheyCannotShow) {
  const Owned<MRStringRef> path(MRStringCreateWithCString(nullptr, pathOf("日本").c_str(), encodingUTF8));
  OwnedHandle proposed;
  OSType type = 0;
  ASSERT_EQ(KMNewDataReferenceFromFullPathMRString(path, 0, 0, proposed.out(), &type), noErr);
  for (const bool isChanged : {false, true}) {
    InputScript user;
    constexpr std::uint8_t leftArrow = 123;
    if (isChanged) user.type(leftArrow, '\x1C').type(0, '2');
    user.type(keyReturn, '\r');
    EXPECT_EQ(
        KMExportSessionShowUI(session, film, nullptr, proposed, type, 0, 0, conversionReplacesFile, nullptr),
        noErr);
    EXPECT_EQ(KMExportSessionPerform(session, nullptr, nullptr), noErr);
    EXPECT_TRUE(std::filesystem::exists(pathOf(isChanged ? "2日本.mov" : "日本.mov"))) << filesThere();
  }
  KMExportSessionRelease(session);
}

namespace {

// Where things are on the screen, which is 1024 pixels wide.
constexpr Point formats{508, 500}, formatBelow{526, 500}, options{508, 660};
constexpr Point sampleRate48{284, 549}, stereo{312, 449}, bits24{340, 449};

// Goes on with what the dialog was left with before.
class User {
 public:
  User& click(Point place) { return drag(place, place); }
  User& drag(Point from, Point to) {
    script_.at(next()).moveMouse(from).pressButton().at(next()).moveMouse(to).at(next()).releaseButton();
    return *this;
  }
  User& press(std::uint8_t key, char character) {
    script_.at(next()).type(key, character);
    return *this;
  }

 private:
  double next() { return time_ += 0.1; }
  double time_ = 0;
  InputScript script_;
};

}  // namespace

TEST_F(ExportDialogs, RememberTheExporterAndItsSettings) {
  const StoppedClock clock;
  addSoundTrack(film, 44100, 1, 44100, tone(441, 44100));
  {
    User user;
    user.drag(formats, formatBelow).click(options);
    user.click(sampleRate48).click(stereo).click(bits24).press(keyReturn, '\r');
    user.press(keyReturn, '\r');
    EXPECT_EQ(choose("out.MOV", film), "out.WAV");
  }
  EXPECT_EQ(KMExportSessionPerform(session, nullptr, nullptr), noErr);
  EXPECT_EQ(std::filesystem::file_size(pathOf("out.WAV")), 44u + 48000 * 6);
  EXPECT_EQ(typeOf("out.WAV"), OSType{'WAVE'});
  {
    User user;
    user.press(keyReturn, '\r');
    EXPECT_EQ(choose("again", film), "again.wav");
  }
  EXPECT_EQ(KMExportSessionPerform(session, nullptr, nullptr), noErr);
  EXPECT_EQ(std::filesystem::file_size(pathOf("again.wav")), 44u + 48000 * 6);

  // These settings are those of a preset.
  KMAtomContainer preferences = nullptr;
  ASSERT_EQ(GetKinemoPreferencesForReading(&preferences), noErr);
  const KMAtom all = KMFindChildByID(preferences, 0, 'exp#', 1, nullptr);
  EXPECT_EQ(KMCountChildrenOfType(preferences, all, 'expo'), 1);
  const KMAtom own = KMFindChildByIndex(preferences, all, 'expo', 1, nullptr);
  Big<std::int32_t> preset = 0;
  KMCopyAtomDataToPtr(preferences, KMFindChildByID(preferences, own, 'pset', 1, nullptr), false,
                      sizeof preset, &preset, nullptr);
  EXPECT_EQ(preset, 2);
  ReleaseKinemoPreferencesForReading(preferences);
  KMExportSessionRelease(session);
}

TEST_F(ExportDialogs, KeepTheUsersOwnSettingsWhileOthersAreUsed) {
  constexpr ComponentDescription wanted{'spit', 'WAVE', 0, 0, 0};
  const Component exporter = FindNextComponent(nullptr, &wanted);
  ExporterSettings settings;
  PtrToHand("mine", settings.custom.out(), 4);
  for (const UsedSettings which : {UsedSettings::custom, UsedSettings::preset, UsedSettings::defaults}) {
    settings.which = which;
    KMAtomContainer preferences = nullptr;
    ASSERT_EQ(GetKinemoPreferencesForWriting(&preferences), noErr);
    saveExporterSettingsToPrefs(preferences, exporter, settings);
    ReleaseKinemoPreferencesForWriting(preferences, true);
    const ExporterSettings kept = getLastExporterSettings(exporter);
    EXPECT_EQ(kept.which, which);
    ASSERT_TRUE(Handle{kept.custom});
    EXPECT_EQ(std::string(*kept.custom, 4), "mine");
  }
  KMExportSessionRelease(session);
}
