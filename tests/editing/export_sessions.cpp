// What a session keeps from one process to the next, and what it writes.
#include "kinemo/export_sessions.h"

#include "editing/conversion/export_session.h"
#include "tests/editing/files.h"
#include "tests/editing/film.h"

namespace {

class ExportSessions : public testing::Test {
 protected:
  ExportSessions() {
    second = film.addTrack("gg", 1);
    session->movie = film;
    session->ownExporter.reset(OpenDefaultComponent('spit', 'MooV'));
    session->exporter = session->ownExporter;
    session->target = refOf("out.mov");
    session->targetType = 'alis';
    session->fileType = 'MooV';
    session->flags = conversionReplacesFile;
  }
  ~ExportSessions() override { KMExportSessionRelease(session); }

  // The stored session, with one text of it replaced.
  std::string stored() {
    const OwnedHandle text(NewHandle(0));
    EXPECT_EQ(KMExportSessionConvertToHandle(session, text), noErr);
    return {*text, static_cast<std::size_t>(GetHandleSize(text))};
  }
  static KMExportSession restored(const std::string& text) {
    OwnedHandle handle;
    PtrToHand(text.data(), handle.out(), static_cast<Size>(text.size()));
    return KMExportSessionCreateFromHandle(handle);
  }

  Film film{"rgb"};
  Track second;
  const KMExportSession session = KMExportSessionCreate();
};

}  // namespace

TEST_F(ExportSessions, RunAgainInAnotherProcess) {
  EXPECT_EQ(KMExportSessionPerform(session, nullptr, nullptr), noErr);
  EXPECT_EQ(GetMovieTrackCount(MovieIn("out.mov").movie), 2);
  session->onlyTrack = second;
  const KMExportSession again = restored(stored());
  ASSERT_TRUE(again);
  OwnedHandle target;
  OSType type = 0;
  EXPECT_EQ(KMExportSessionGetTargetDataRef(again, target.out(), &type), noErr);
  EXPECT_EQ(type, OSType{'alis'});
  EXPECT_EQ(KMExportSessionPerform(again, nullptr, nullptr), noErr);
  EXPECT_EQ(GetMovieTrackCount(MovieIn("out.mov").movie), 1);
  EXPECT_EQ(KMExportSessionPerform(again, nullptr, nullptr), noErr) << "as often as wanted";
  const Component exporter = FindNextComponent(nullptr, [] {
    static const ComponentDescription movies{'spit', 'MooV', 'vlmr', 0, 0};
    return &movies;
  }());
  EXPECT_EQ(CountComponentInstances(exporter), 2);
  KMExportSessionRelease(again);
  EXPECT_EQ(CountComponentInstances(exporter), 1);
  EXPECT_EQ(KMExportSessionPerform(again, nullptr, nullptr), paramErr) << "it is gone";
}

TEST_F(ExportSessions, TellTheirOwnProcedureOfTheProgress) {
  static Movie heard = nullptr;
  session->exporter = exportAsWholeMovie;
  (*film)->progress.operation = progressFlatten;  // for so long that it is reported
  (*film)->progress.total = 1 << 20;
  const auto hear = [](Movie movie, std::int16_t, std::int16_t, Fixed, Word) {
    heard = movie;
    return OSErr{noErr};
  };
  EXPECT_EQ(KMExportSessionPerform(session, hear, nullptr), noErr);
  EXPECT_EQ(heard, Movie{film});
  EXPECT_EQ((*film)->progress.procedure, nullptr) << "it was only for this run";
}

// What was chosen is exported, and not what this user, or the next one, would get to hear of the stored movie.
TEST_F(ExportSessions, ExportWhatPlayedWhenTheyWereStored) {
  SetAutoTrackAlternatesEnabled(film, false);
  SetTrackAlternate(GetMovieIndTrack(film, 1), second);
  SetTrackEnabled(GetMovieIndTrack(film, 1), false);
  SetMovieSelection(film, frame, frame);
  const KMExportSession again = restored(stored());
  ASSERT_TRUE(again);
  EXPECT_FALSE(GetTrackEnabled(GetMovieIndTrack(again->movie, 1)));
  EXPECT_TRUE(GetTrackEnabled(GetMovieIndTrack(again->movie, 2)));
  TimeValue start = 0, duration = 0;
  GetMovieSelection(again->movie, &start, &duration);
  EXPECT_EQ(start, frame);
  EXPECT_EQ(duration, frame);
  // Where there are no pictures, a page is white.
  ARGBColor ground{};
  bool isFilled = false;
  EXPECT_EQ(KMGetMovieProperty(again->movie, 'visu', 'mbxc', sizeof ground, &ground, nullptr), noErr);
  EXPECT_EQ(KMGetMovieProperty(again->movie, 'visu', 'mbxd', sizeof isFilled, &isFilled, nullptr), noErr);
  EXPECT_TRUE(isFilled);
  EXPECT_EQ(ground.red & ground.green & ground.blue, 0xFFFF);
  KMExportSessionRelease(again);
}

// The user has not been asked whether a file may be replaced: there was none.
TEST_F(ExportSessions, ReplaceOnlyWhatTheyHaveWritten) {
  const auto shown = [] {
    const MovieIn opened("out.mov");
    return opened.movie ? GetMovieDuration(opened.movie) / frame : 0;
  };
  for (const ComponentInstance exporter : {ComponentInstance{session->ownExporter}, exportAsWholeMovie}) {
    std::filesystem::remove(pathOf("out.mov"));
    session->exporter = exporter;
    session->flags = 0;
    EXPECT_EQ(KMExportSessionPerform(session, nullptr, nullptr), noErr);
    const TimeValue before = shown();
    DeleteMovieSegment(film, 0, frame);
    EXPECT_EQ(KMExportSessionPerform(session, nullptr, nullptr), noErr);
    EXPECT_EQ(shown(), before - 1);
    session->flags = 0;
    EXPECT_EQ(KMExportSessionPerform(session, nullptr, nullptr), dupFNErr);
    EXPECT_EQ(shown(), before - 1);
  }
}

TEST_F(ExportSessions, AreNotReadFromDamagedLists) {
  const std::string whole = stored();
  for (const char* key : {"ComponentSettings", "Movie", "TargetDataRef", "ComponentType", "FileType", "Flags",
                          "PreservePitch", "ComponentFlagsMask"}) {
    std::string text = whole;
    const std::size_t place = text.find(std::string(">") + key + "<");
    ASSERT_NE(place, text.npos) << key;
    text[place + 1] = 'x';
    EXPECT_EQ(restored(text), nullptr) << key;
  }
  std::string other = whole;
  const std::size_t type = other.find("1936746868");  // 'spit'
  ASSERT_NE(type, other.npos);
  other.replace(type, 10, "1768776803");  // 'imdc'
  EXPECT_EQ(restored(other), nullptr);
  EXPECT_EQ(restored(""), nullptr);
  EXPECT_EQ(restored("<plist><array/></plist>"), nullptr);

  session->exporter = exportAsWholeMovie;
  const OwnedHandle text(NewHandle(0));
  EXPECT_NE(KMExportSessionConvertToHandle(session, text), noErr) << "a choice has no settings";
}
