#include "update/missing_software.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <ctime>
#include <fstream>

#include "host/clock.h"
#include "host/dialogs.h"
#include "host/events.h"
#include "host/gardis.h"
#include "host/grevel.h"
#include "host/grevel/worlds.h"
#include "host/handle_contents.h"
#include "host/launching.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "kinemo/kinemo.h"
#include "tests/support/host_folder.h"
#include "tests/support/saving.h"
#include "tests/support/server.h"
#include "tests/update/user.h"
#include "tests/update/vendor.h"
#include "update/missing/missing_list.h"
#include "update/preference_atoms.h"
#include "update/state.h"
#include "update/texts.h"

namespace {

namespace fs = std::filesystem;

constexpr char returnCharacter = '\r', escapeCharacter = 27;

void wantToKnow() {
  const std::uint8_t isOn = 1;
  EXPECT_EQ(KMSetProcessProperty('kges', 'miss', 1, &isOn), noErr);
}
int storedItems() {
  const PreferenceAtoms stored('miss');
  return stored.exists() ? KMCountChildrenOfType_priv(stored.container(), stored.atom(), 'miss') : 0;
}
int pendingItems() {
  const KMAtomContainer list = updateState().missing;
  return list ? KMCountChildrenOfType_priv(list, rootAtom, 'miss') : 0;
}

class MissingSoftware : public testing::Test {
 protected:
  MissingSoftware() {
    writeVendorResources("", "https://vendor.example");
    EnterMovies();
  }
  ~MissingSoftware() override { ExitMovies(); }

  static OSErr report(OSType subtype) {
    const ComponentDescription missing{'imdc', subtype, 0, 0, 0};
    return KMReportMissingSoftware(nullptr, &missing, nullptr, 0);
  }

  StoppedClock clock;
  InputScript user;
  const LaunchRecorder launched;
};

int timesTold = 0;
ComponentResult beTold(Word what, Word, Word, Word, Word, Word refCon) {
  EXPECT_EQ(what.to<OSType>(), OSType{'done'});
  EXPECT_EQ(refCon, Word(7));
  ++timesTold;
  return noErr;
}

}  // namespace

TEST_F(MissingSoftware, TheUserIsToldOnce) {
  wantToKnow();
  for (const OSType subtype : {'zzzz', 'zzzz', 'yyyy'}) EXPECT_EQ(report(subtype), noErr);
  EXPECT_EQ(report('raw '), noErr);  // it is there
  EXPECT_EQ(pendingItems(), 2);
  user.at(3).type(keyReturn, returnCharacter);
  RunEventLoop(5);
  const std::string page =
      "https://vendor.example/main/php/KMComponents.php?os=HaldenOS&ctype=696d6463&csubtype=";
  EXPECT_EQ(launched.opened, std::vector<std::string>{page + "7a7a7a7a"});
  EXPECT_EQ(pendingItems(), 0);
  EXPECT_EQ(storedItems(), 2);

  report('zzzz');
  EXPECT_EQ(pendingItems(), 0) << "within two hours";
  const double now = WallClock();
  clock.setDate(now - 86400);
  report('zzzz');
  EXPECT_EQ(pendingItems(), 1) << "the clock was wrong then";
  clock.setDate(now + 7201);
  report('yyyy');
  EXPECT_EQ(pendingItems(), 2);
  user.at(3).type(keyEscape, escapeCharacter);
  RunEventLoop(5);
  EXPECT_EQ(launched.opened.size(), 1u);
  EXPECT_EQ(storedItems(), 2);
  EXPECT_EQ(KMReportMissingSoftware(nullptr, nullptr, 'rmms', requestBySelector), noErr);
  EXPECT_EQ(storedItems(), 0);
}

TEST_F(MissingSoftware, WhoeverReportsItMaySayWhatIsMissing) {
  wantToKnow();
  User reader;
  OwnedHandle message;
  EXPECT_EQ(makeTextHandle("Für diesen Film\r\nfehlt etwas.\n\nWoher?", message.out()), noErr);
  const ComponentDescription missing{'imdc', 'zzzz', 0, 0, 0};
  EXPECT_EQ(KMReportMissingSoftware(nullptr, &missing, Handle{message}, 0), noErr);
  RunEventLoop(5);
  ASSERT_EQ(reader.answered.size(), 1u);
  EXPECT_NE(reader.answered[0].find("F\xFCr diesen Film\rfehlt etwas.\r\rWoher?"), std::string::npos)
      << reader.answered[0];
}

TEST_F(MissingSoftware, TheNoticeNamesTheFilm) {
  wantToKnow();
  User reader;
  const Movie film = NewMovie(0);
  OwnedHandle title, reference;
  ASSERT_EQ(makeTextHandle("Wedding", title.out()), noErr);
  ASSERT_EQ(AddUserDataText(GetMovieUserData(film), title, "\251nam"_code, 1, 0), noErr);
  const Handle data = NewHandle(0);
  PtrToHand(&data, reference.out(), sizeof data);
  const Media media =
      NewTrackMedia(NewMovieTrack(film, 20 << 16, 20 << 16, 0), 'vide', 600, reference, 'hndl');
  const OwnedHandle owned(QRMemNewHandleClear(sizeof(ImageDescription)));
  const auto picture = reinterpret_cast<ImageDescriptionHandle>(Handle{owned});
  (*picture)->size = static_cast<std::int32_t>(sizeof(ImageDescription));
  (*picture)->codec = 'zzzz';
  BeginMediaEdits(media);
  ASSERT_EQ(AddMediaSample2(media, "abcd", 4, 10, 0, reinterpret_cast<SampleDescriptionHandle>(picture), 1, 0,
                            nullptr),
            noErr);
  EndMediaEdits(media);
  report('zzzz');
  RunEventLoop(5);
  report('yyyy');
  RunEventLoop(5);
  ASSERT_EQ(reader.answered.size(), 2u);
  EXPECT_NE(reader.answered[0].find("Wedding"), std::string::npos) << reader.answered[0];
  EXPECT_NE(reader.answered[0].find("vendor"), std::string::npos) << "its address is known";
  EXPECT_EQ(reader.answered[1].find("Wedding"), std::string::npos) << reader.answered[1];
  DisposeMovie(film);
}

// It reports what it misses again and again, also behind the notice.
TEST_F(MissingSoftware, APlayingFilmNeedsOneNotice) {
  wantToKnow();
  EventLoopTimerRef film = nullptr;
  InstallEventLoopTimer(
      GetMainEventLoop(), 0.1, 0.1, [](EventLoopTimerRef, void*) { report('zzzz'); }, nullptr, &film);
  for (const int seconds : {3, 6, 9}) user.at(seconds).type(keyReturn, returnCharacter);
  RunEventLoop(12);
  RemoveEventLoopTimer(film);
  EXPECT_EQ(launched.opened.size(), 1u);
}

TEST_F(MissingSoftware, NobodyIsToldWhoDoesNotWantIt) {
  report('zzzz');
  RunEventLoop(3);
  EXPECT_EQ(pendingItems() + storedItems(), 0);
  wantToKnow();
  const std::int32_t before = KMBeginUserInteractionSuppression();
  report('zzzz');
  KMEndUserInteractionSuppression(before);
  EXPECT_EQ(pendingItems(), 0);
}

TEST_F(MissingSoftware, ThingsHaveNamesToo) {
  const auto reportName = [](const char* name, OSType type) {
    return KMReportMissingSoftware(type, name, nullptr, itemHasName);
  };
  for (const char* name : {"Font A", "fONT a", "Font AB"}) EXPECT_EQ(reportName(name, 'font'), noErr);
  EXPECT_EQ(reportName("Font A", 'tune'), noErr);
  EXPECT_EQ(pendingItems(), 3);
  EXPECT_EQ(reportName(nullptr, 'font'), paramErr);
  EXPECT_EQ(reportName("Font A", 0), paramErr);
}

TEST_F(MissingSoftware, PlaceholdersSayWhatTheyStandFor) {
  const StoredDescription own{'imdc', 'zzzz', 0, 0, 0}, other{'imdc', 'else', 'test', 0, 0};
  const std::string ownBytes(reinterpret_cast<const char*>(&own), sizeof own),
      needs = bigEndian(99) + std::string(reinterpret_cast<const char*>(&other), sizeof other) + "cut";
  const ComponentResource resources[] = {{'mdsc', 1, ownBytes}, {'thnd', 1, needs}, {'mtxt', 1, "Please"}};
  const Component placeholder = RegisterComponent(
      {{'hold', 'er  ', 'test', componentIsMissingSoftware}, 1, "Placeholder", {}, resources});
  ASSERT_NE(RegisterComponent({{'imdc', 'else', 'test', componentIsMissingSoftware}, 1, "Other", {}, {}}),
            nullptr);
  EXPECT_EQ(KMReportMissingSoftware(placeholder, nullptr, nullptr, 0), noErr);
  EXPECT_EQ(pendingItems(), 2);
  EXPECT_EQ(KMReportMissingSoftware(nullptr, nullptr, nullptr, 0), paramErr);
}

TEST_F(MissingSoftware, TheProgramHearsOfTheEnd) {
  std::uint32_t isPending = 1;
  KMGetMissingSoftwareNotificationInfo(nullptr, &isPending, beTold, 7);
  EXPECT_EQ(isPending, 0u);
  wantToKnow();
  report('zzzz');
  KMGetMissingSoftwareNotificationInfo(nullptr, &isPending, beTold, 7);
  EXPECT_EQ(isPending, 1u);
  user.at(3).type(keyEscape, escapeCharacter).at(5).type(keyReturn, returnCharacter);
  RunEventLoop(10);
  EXPECT_EQ(timesTold, 1);
}

TEST_F(MissingSoftware, RequestsNeedWhatTheySay) {
  KMMissingSoftwareRequest request{};
  OwnedContainer empty;
  Handle names = nullptr;
  EXPECT_EQ(KMNewAtomContainer_priv(empty.out()), noErr);
  const auto ask = [&](Word target, OSType selector) {
    return KMReportMissingSoftware(target, &request, selector, requestBySelector);
  };
  EXPECT_EQ(ask(nullptr, 0), paramErr);
  EXPECT_EQ(ask(nullptr, 'inpf'), paramErr);
  EXPECT_EQ(ask(nullptr, 'inpl'), paramErr);
  EXPECT_EQ(ask(KMAtomContainer{empty}, 'dfop'), paramErr);
  EXPECT_EQ(ask(nullptr, 'sdlg'), noErr);
  EXPECT_EQ(ask(&names, 'gmpl'), noErr);
  EXPECT_EQ(names, nullptr);
}

// ---- From the missing plug-in to the movie that plays. Every step is a program of its own.

namespace {

// What was missing is told a moment later. By the machine's own clock a busy one could miss that.
void noteWhatIsMissing() {
  const StoppedClock clock;
  RunEventLoop(1.2);
}

constexpr char plugInName[] = "image_codecs.so";

class SoftwareFromServer : public testing::Test {
 protected:
  SoftwareFromServer() {
    plugIn = fs::canonical(delivered);
    package = signedPackage(atom('tos ', "haldenos") + fileAtom(plugInName, contentsOf(plugIn)));
    writeVendorResources(server.url("/updates"), "https://vendor.example/");
    server.answer("/codec.pkg", [this](const std::string&) {
      return Page{package, "application/octet-stream"};
    });
    server.answer("/updates", [this](const std::string&) {
      return Page{list(), "application/x-kinemo-response"};
    });
  }

  std::string list() const {
    return "<package name=\"codec\" display_name=\"A Codec\" target_os=\"haldenos\" checksum=\"" + checksum +
           "\" url=\"" + server.url("/codec.pkg") + "\"><file name=\"" + plugInName +
           "\" display_name=\"Codec\" version=\"01008000\" moddate=\"00000000\" "
           "install_location=\"plug\"></package>";
  }

  template <typename Run>
  static std::string program(Run run) {
    return inNewProcess([&] {
      setNetworkStatus(1);
      EXPECT_EQ(EnterMovies(), noErr);
      wantToKnow();
      const LaunchRecorder launched;
      const User user;
      const std::string answer = run();
      ExitMovies();
      return answer;
    });
  }

  // A red picture.
  static void compress(ImageDescriptionHandle description, void* frame, std::int32_t* size) {
    constexpr Rect bounds{0, 0, 16, 16};
    constexpr RGBColor red{0xFFFF, 0, 0};
    GWorldPtr world = nullptr;
    EXPECT_EQ(NewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
    CGrafPtr port = nullptr;
    GDHandle device = nullptr;
    GetGWorld(&port, &device);
    SetGWorld(world, nullptr);
    RGBForeColor(&red);
    PaintRect(&bounds);
    SetGWorld(port, device);
    ICMSequence sequence = nullptr;
    const PixMapHandle pixels = GetPortPixMap(world);
    EXPECT_EQ(CompressSequenceBegin(&sequence, pixels, nullptr, &bounds, nullptr, 32, 'rle ', nullptr, 0x200,
                                    0, 1, nullptr, 0, description),
              noErr);
    EXPECT_EQ(CompressSequenceFrame(sequence, pixels, &bounds, 0, frame, size, nullptr, nullptr), noErr);
    CDSequenceEnd(sequence);
    DisposeGWorld(world);
  }

  void makeMovie() const {
    const Movie movie = NewMovie(0);
    const Track track = NewMovieTrack(movie, 16 << 16, 16 << 16, 0);
    const Handle data = NewHandle(0);
    OwnedHandle reference;
    PtrToHand(&data, reference.out(), sizeof data);
    const Media media = NewTrackMedia(track, 'vide', 600, reference, 'hndl');
    const OwnedHandle description(NewHandle(0));
    char frame[10000];
    std::int32_t size = 0;
    compress(reinterpret_cast<ImageDescriptionHandle>(Handle{description}), frame, &size);
    EXPECT_EQ(BeginMediaEdits(media), noErr);
    EXPECT_EQ(AddMediaSample2(media, frame, size, 600, 0,
                              reinterpret_cast<SampleDescriptionHandle>(Handle{description}), 1, 0, nullptr),
              noErr);
    EndMediaEdits(media);
    EXPECT_EQ(InsertMediaIntoTrack(track, 0, 0, 600, 0x10000), noErr);
    const FSSpec file = specOf(moviePath);
    const Movie flat = FlattenMovieData(movie, 1, &file, 'KNPL', 0, 0);
    EXPECT_NE(flat, nullptr);
    DisposeMovie(flat);
    DisposeMovie(movie);
  }

  // The colour in the middle of the movie.
  std::string showMovie() const {
    Movie movie = nullptr;
    OwnedHandle reference;
    OSType type = 0;
    const FSSpec file = specOf(moviePath);
    std::int16_t id = 0;
    EXPECT_EQ(KMNewDataReferenceFromFSSpec(&file, 0, reference.out(), &type), noErr);
    if (NewMovieFromDataRef(&movie, 1, &id, reference, type) != noErr) return "no movie";
    GWorldPtr world = nullptr;
    const Rect bounds{0, 0, 16, 16};
    EXPECT_EQ(NewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
    CGrafPtr port = nullptr;
    GDHandle device = nullptr;
    GetGWorld(&port, &device);
    SetGWorld(world, nullptr);
    EraseRect(&bounds);
    SetMovieGWorld(movie, world, nullptr);
    SetMovieTimeValue(movie, 100);
    UpdateMovie(movie);
    MoviesTask(movie, 0);
    const auto* const pixel = reinterpret_cast<const std::uint8_t*>(GetPixBaseAddr(GetPortPixMap(world)));
    const bool isRed = pixel[1] == 0xFF && pixel[2] == 0;
    SetGWorld(port, device);
    noteWhatIsMissing();
    DisposeMovie(movie);
    DisposeGWorld(world);
    return isRed ? "red" : "nothing";
  }

  // What examples/updater does.
  static std::string install() {
    KMMissingSoftwareRequest request{};
    request.version = 1;
    Handle names = nullptr;
    EXPECT_EQ(KMReportMissingSoftware(&names, &request, 'gmpl', requestBySelector), noErr);
    if (!names) return "none";
    const std::string text(bytesIn(names));
    const OSErr error = KMReportMissingSoftware(names, &request, 'inpl', requestBySelector);
    DisposeHandle(names);
    return text + " " + std::to_string(error);
  }

  const fs::path delivered = scratchFolder() / "halden/Components" / plugInName,
                 plugInPath = plugInFolder() / plugInName;
  const std::string moviePath = scratchFolder() / "picture.mov";
  fs::path plugIn;
  std::string package, checksum;
  Server server;
};

}  // namespace

TEST_F(SoftwareFromServer, IsInstalledAndTheMoviePlays) {
  if (!IsAdministrator()) GTEST_SKIP() << "nobody else installs anything";
  checksum = checksumOf(package);
  program([&] { return makeMovie(), std::string(); });
  EXPECT_EQ(program([&] { return showMovie(); }), "red");
  fs::remove(delivered);
  EXPECT_EQ(program([&] { return showMovie(); }), "nothing");
  EXPECT_EQ(program(install), "\5codec 0");
  EXPECT_TRUE(contentsOf(plugInPath) == contentsOf(plugIn));
  EXPECT_EQ(program([&] { return showMovie(); }), "red");
  EXPECT_EQ(program(install), "none") << "the version is known";
}

TEST_F(SoftwareFromServer, WhoIsNotAnsweredDoesNotHearThatNothingIsMissing) {
  const auto ask = [] {
    return program([] {
      const ComponentDescription missing{'imdc', 'zzzz', 0, 0, 0};
      KMReportMissingSoftware(nullptr, &missing, nullptr, 0);
      noteWhatIsMissing();
      Handle names = nullptr;
      return std::to_string(KMReportMissingSoftware(&names, nullptr, 'gmpl', requestBySelector));
    });
  };
  const std::string failed = std::to_string(transferFailed);
  server.answer("/updates", {"", "application/x-kinemo-response", 500});
  EXPECT_EQ(ask(), failed);
  server.answer("/updates", {"<html><body>Back soon</body></html>", "text/html"});
  EXPECT_EQ(ask(), failed);
  server.answer("/updates", {"", "application/x-kinemo-response"});
  EXPECT_EQ(ask(), "0");
}

TEST_F(SoftwareFromServer, NothingIsInstalledButWhatWasChecked) {
  program([&] { return makeMovie(), std::string(); });
  fs::remove(delivered);
  program([&] { return showMovie(); });
  const std::string good = package;
  const auto isInstalled = [&] {
    EXPECT_NE(program(install), "none");
    return fs::exists(plugInPath);
  };
  checksum = checksumOf(good + "x");
  EXPECT_FALSE(isInstalled()) << "another checksum";
  checksum = "";
  EXPECT_FALSE(isInstalled()) << "no checksum";
  package[1000] = static_cast<char>(package[1000] ^ 1);
  checksum = checksumOf(package);
  EXPECT_FALSE(isInstalled()) << "a changed byte";
  package = good.substr(0, good.size() - 304);
  checksum = checksumOf(package);
  EXPECT_FALSE(isInstalled()) << "no signature";
  package = good;
  checksum = checksumOf(good);
  writeVendorResources(server.url("/updates"), "", false);
  EXPECT_FALSE(isInstalled()) << "no key";
}

TEST_F(SoftwareFromServer, ALongListIsReadInItsTime) {
  constexpr int count = 6000;
  std::string many;
  for (int i = 0; i < count; ++i) {
    many += "<package name=\"" + std::to_string(i) +
            "\" display_name=\"P\" target_os=\"haldenos\"><file name=\"none\" display_name=\"F\" "
            "moddate=\"00000000\" install_location=\"plug\"></package>";
  }
  server.answer("/updates", {many + many, "application/x-kinemo-response"});
  const std::string answer = program([] {
    const ComponentDescription missing{'imdc', 'zzzz', 0, 0, 0};
    KMReportMissingSoftware(nullptr, &missing, nullptr, 0);
    noteWhatIsMissing();
    Handle names = nullptr;
    const std::clock_t start = std::clock();
    EXPECT_EQ(KMReportMissingSoftware(&names, nullptr, 'gmpl', requestBySelector), noErr);
    constexpr std::clock_t seconds = 20;
    EXPECT_LT(std::clock() - start, seconds * CLOCKS_PER_SEC);
    const std::string text(bytesIn(names));
    if (names) DisposeHandle(names);
    return text;
  });
  EXPECT_EQ(std::count(answer.begin(), answer.end(), '\4'), 5000) << "each is named once";
}
