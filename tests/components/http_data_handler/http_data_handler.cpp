// Data that comes from web servers.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstring>
#include <utility>

#include "host/clock.h"
#include "host/pascal_text.h"
#include "host/testing/clock.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/data_handlers.h"
#include "kinemo/errors.h"
#include "kinemo/kinemo.h"
#include "kinemo/own_plug_ins/data_sources.h"
#include "tests/support/host_folder.h"
#include "tests/support/patience.h"
#include "tests/support/remote_data.h"
#include "tests/support/server.h"
#include "tests/support/sound_movie.h"
#include "tests/update/vendor.h"

namespace {

// What the call for the size returns while the size is not known yet.
constexpr OSErr notEnoughData = -2149;

// The server is a member, so it is there before EnterMovies and until after ExitMovies, and each
// test has one of its own.
class HTTPData : public testing::Test {
 protected:
  HTTPData() { EnterMovies(); }
  ~HTTPData() override { ExitMovies(); }

  OwnedInstance open(const std::string& path) const { return openReader(server, path); }

  Server server;
};

// What finish notes through its refCon. The count shows whether a callback has come at all, and
// how often.
struct Done {
  int calls = 0;
  OSErr error = noErr;
};
void finish(Word, Word refCon, OSErr error) {
  ++refCon.to<Done*>()->calls;
  refCon.to<Done*>()->error = error;
}

}  // namespace

// The server sends 500 of 1004 bytes and stops. The full size must be known all the same, the type
// loses its parameters, and the name is decoded, so that %20 becomes a space.
TEST_F(HTTPData, ArrivesWhileItIsRead) {
  server.answer("/dir/a%20clip.mov",
                {std::string(1000, 'a') + "tail", "video/x; a=b", 200, "", {sendBytes(500), standStill()}});
  const OwnedInstance handler = open("/dir/a%20clip.mov");
  std::string start(500, 0), more(10, 0);
  EXPECT_EQ(readBytes(handler, 0, &start), noErr);
  EXPECT_EQ(start, std::string(500, 'a'));
  std::int64_t size = 0, available = 0;
  EXPECT_EQ(DataHGetFileSizeAsync(handler, &size, nullptr, 0), noErr);
  EXPECT_EQ(DataHGetAvailableFileSize64(handler, &available), noErr);
  EXPECT_EQ(size, 1004);
  EXPECT_EQ(available, 500);
  Str255 text{};
  EXPECT_EQ(DataHGetMIMEType(handler, text), noErr);
  EXPECT_EQ(charactersOf(text), "video/x");
  EXPECT_EQ(DataHGetFileName(handler, text), noErr);
  EXPECT_EQ(charactersOf(text), "a clip.mov");

  // What is not there yet waits, and keeps nobody.
  Done done;
  // Byte 600 lies behind the 500 that are there: the read is accepted, but neither it nor the
  // tasks may call finish.
  const std::int64_t offset = 600;
  EXPECT_EQ(DataHReadAsync(handler, more.data(), 10, &offset, finish, &done), noErr);
  for (int i = 0; i < 5; ++i) DataHTask(handler);
  EXPECT_EQ(done.calls, 0);
}

// Without a length in the head, the size is asked for again until the answer is something other
// than notEnoughData. By then it must be the 10 bytes that came.
TEST_F(HTTPData, TheSizeIsKnownAtTheEndAtTheLatest) {
  Page page{"0123456789", "text/plain"};
  page.length = noLength;
  server.answer("/open", page);
  const OwnedInstance handler = open("/open");
  std::int64_t size = 0;
  OSErr error = notEnoughData;
  comesTrue([&] {
    error = static_cast<OSErr>(DataHGetFileSizeAsync(handler, &size, nullptr, 0));
    return error != notEnoughData;
  });
  EXPECT_EQ(error, noErr);
  EXPECT_EQ(size, 10);
  std::string bytes(3, 0);
  EXPECT_EQ(readBytes(handler, 7, &bytes), noErr);
  EXPECT_EQ(bytes, "789");
  // Three bytes from 8 on would end at 11, behind the size of 10, so the read fails, although two
  // of them exist.
  EXPECT_EQ(readBytes(handler, 8, &bytes), eofErr);
}

// The connection breaks after 1500 of 4000 bytes, and the handler must ask for the rest on
// condition that the tag is still the same. If the data has changed, the read must fail, as old
// bytes with new ones behind them would be a mixture of two files.
TEST_F(HTTPData, GoesOnOnlyWithTheSameData) {
  std::string body;
  // A thousand different numbers of four digits make 4000 bytes, so a rest put in the wrong place
  // would not match.
  for (int i = 0; i < 1000; ++i) body += std::to_string(1000 + i);
  const auto serve = [&](const std::string& path, const std::string& tag, bool hasChanged) {
    // Copies what it uses, since it runs when requests come, after serve has returned.
    server.answer(path, [=](const std::string& request) {
      const std::size_t range = request.find("Range: bytes=1500-");
      if (range == request.npos)
        return Page{body, "text/plain", 200, "ETag: " + tag + "\r\n", {sendBytes(1500), cutConnection()}};
      EXPECT_NE(request.find("If-Range: " + tag), request.npos) << request;
      // A server whose data no longer fits the If-Range sends everything anew with 200, and not a
      // part with 206.
      if (hasChanged) return Page{std::string(4000, 'x'), "text/plain"};
      return Page{body.substr(1500), "text/plain", 206, "Content-Range: bytes 1500-3999/4000\r\n"};
    });
  };
  serve("/same", "\"1\"", false);
  serve("/changed", "\"2\"", true);
  std::string bytes(4000, 0);
  EXPECT_EQ(readBytes(open("/same"), 0, &bytes), noErr);
  EXPECT_EQ(bytes, body);
  EXPECT_NE(readBytes(open("/changed"), 0, &bytes), noErr);
}

// The picture that somebody jumps to needs those since the last key frame.
TEST_F(HTTPData, GoesBackAtOnceForWhatAJumpNeedsToo) {
  // Both places lie far behind the 1000 bytes that each answer gives before it stands still, so
  // reading on would not get there. The second is 50,000 bytes before the first and must be asked
  // for although the answer to the first is unfinished.
  constexpr std::size_t picture = 900'000, keyFrame = 850'000;
  const std::string film(1'000'000, 'f');
  server.answer("/film", [film](const std::string& request) {
    Page page = partOf(film, request);
    page.steps = {sendBytes(1000), standStill()};
    return page;
  });
  const OwnedInstance handler = open("/film");
  std::string beginning(500, 0);
  EXPECT_EQ(readBytes(handler, 0, &beginning), noErr);
  for (const std::size_t place : {picture, keyFrame}) {
    const auto isAskedFor = [&] {
      const std::int64_t offset = static_cast<std::int64_t>(place);
      // The question whether data is available must also make the handler fetch it, so it is
      // repeated until the newest request starts at exactly this place.
      DataHGetDataAvailability64(handler, &offset, 100, nullptr, nullptr);
      return startOf(server.requests().back()) == place;
    };
    EXPECT_TRUE(comesTrue(isAskedFor)) << place;
  }
}

// As a program has that goes into the background after it has opened its films.
TEST_F(HTTPData, GoesOnInAChildOfTheProcess) {
  // The answer from the start stops after 500 bytes and is never let go on, so the child can get
  // the other half only with a request of its own from further on.
  const std::string page = std::string(500, 'a') + std::string(500, 'b');
  server.answer("/page", [&](const std::string& request) {
    Page part = partOf(page, request);
    if (startOf(request) == 0) part.steps = {sendBytes(500), standStill()};
    return part;
  });
  const OwnedInstance handler = open("/page");
  std::string bytes(500, 0);
  EXPECT_EQ(readBytes(handler, 0, &bytes), noErr);
  const auto readInChild = [&] {
    // Made in the child, so that the clock of the parent is not stopped.
    StoppedClock clock;
    bytes.resize(page.size());
    const bool isThere = comesTrue([&] {
      clock.advance(0.01);  // faster, and a reader that is late gives up
      std::int64_t available = 0;
      return DataHGetAvailableFileSize64(handler, &available) == noErr && available == std::ssize(page);
    });
    // Ends the child at once, without the destructors and exit handlers it has from the parent. 0
    // stands for complete and equal bytes.
    _exit(isThere && readBytes(handler, 0, &bytes) == noErr && bytes == page ? 0 : 1);
  };
  EXPECT_EXIT(readInChild(), testing::ExitedWithCode(0), "");
}

TEST_F(HTTPData, IsKeptForNextTimeWhereThatIsWanted) {
  // The answers use these by reference, so a new text or tag is a change on the server. Each text
  // has five letters, as many as are read.
  std::string text = "first", tag = "\"1\"";
  server.answer("/page", [&](const std::string& request) {
    if (request.find("If-None-Match: " + tag) != request.npos) return Page{"", "", 304};
    return Page{text, "text/plain", 200, "ETag: " + tag + "\r\n"};
  });
  std::string bytes(5, 0);
  const auto get = [&] {
    EXPECT_EQ(readBytes(open("/page"), 0, &bytes), noErr);
    return bytes;
  };
  get();
  text = "other";
  EXPECT_EQ(get(), "other") << "nothing is kept at first";
  // Until this is set nothing is kept. The read right after it gets the page in full and keeps it
  // for those that follow.
  const std::int64_t room = 1000;
  EXPECT_EQ(KMSetProcessProperty('dhlr', 'dcsm', sizeof room, &room), noErr);
  get();
  // The tag stays the same although the text is new, so the server answers 304 and the kept bytes
  // must come back. Only the new tag below lets the third text through.
  text = "third";
  EXPECT_EQ(get(), "other");
  EXPECT_EQ(get(), "other");
  tag = "\"2\"";
  EXPECT_EQ(get(), "third");

  // A client can wish that nothing stays.
  server.answer("/private", {"bytes", "text/plain", 200, "ETag: \"1\"\r\n"});
  const std::uint8_t no = 0;
  // The second round is the one that tells: had the first kept the page, the second would send its
  // tag.
  for (int i = 0; i < 2; ++i) {
    OwnedInstance handler;
    ASSERT_EQ(OpenADataHandler(server.dataRef("/private"), 'url ', nullptr, 0, nullptr, dataRefCanRead,
                               handler.out()),
              noErr);
    // Comes before the read, since the wish has to be known when the page arrives.
    EXPECT_EQ(KMSetComponentProperty(handler, 'cach', 'pers', sizeof no, &no), noErr);
    EXPECT_EQ(readBytes(handler, 0, &bytes), noErr);
    EXPECT_EQ(server.requests().back().find("If-None-Match"), std::string::npos);
  }
}

TEST_F(HTTPData, CannotBeWritten) {
  server.answer("/page", {"bytes", "text/plain"});
  const OwnedInstance handler = open("/page");
  const std::int64_t start = 0;
  EXPECT_EQ(DataHOpenForWrite(handler), permErr);
  EXPECT_EQ(DataHWrite64(handler, "more", &start, 4, nullptr, 0), permErr);
  EXPECT_EQ(DataHSetFileSize64(handler, &start), permErr);
}

using HTTPDataThreads = HTTPData;
// Four threads read the same page 50 times each. A request with a tag gets a 304 without a body,
// so its bytes must be found among what is kept, whatever the other threads do meanwhile.
TEST_F(HTTPDataThreads, ShareWhatIsKept) {
  server.answer("/page", [](const std::string& request) {
    if (request.find("If-None-Match") != request.npos) return Page{"", "", 304};
    return Page{"bytes", "text/plain", 200, "ETag: \"1\"\r\n"};
  });
  const std::int64_t room = 1000;
  EXPECT_EQ(KMSetProcessProperty('dhlr', 'dcsm', sizeof room, &room), noErr);
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([this] {
      for (int n = 0; n < 50; ++n) {
        std::string bytes(5, 0);
        EXPECT_EQ(readBytes(open("/page"), 0, &bytes), noErr);
        EXPECT_EQ(bytes, "bytes");
      }
    });
  }
  // Joined before the test ends, as they use the server of the fixture.
  for (std::thread& each : threads) each.join();
}

TEST_F(HTTPData, ErrorsAreErrors) {
  // Each status must become an error for the read and for the size alike, so that the text sent
  // with it does not pass for data.
  const struct {
    int status;
    OSErr error;
  } cases[] = {{404, fnfErr}, {403, permErr}, {500, ioErr}};
  for (const auto& each : cases) {
    const std::string path = "/" + std::to_string(each.status);
    server.answer(path, {"the text of an error", "text/plain", each.status});
    const OwnedInstance handler = open(path);
    std::string bytes(3, 0);
    std::int64_t size = 0;
    EXPECT_EQ(readBytes(handler, 0, &bytes), each.error) << each.status;
    EXPECT_EQ(DataHGetFileSizeAsync(handler, &size, nullptr, 0), each.error) << each.status;
  }
  // The new address is only a path, which counts from the server that was asked.
  server.answer("/moved", {"", "", 301, "Location: /there\r\n"});
  server.answer("/there", {"yes", "text/plain"});
  std::string bytes(3, 0);
  EXPECT_EQ(readBytes(open("/moved"), 0, &bytes), noErr);
  EXPECT_EQ(bytes, "yes");
}

TEST_F(HTTPData, GoesThroughTheProxyForStreams) {
  // The test server plays the proxy, so its port goes into the setting. A proxy is asked for whole
  // addresses, which is why the answer is stored under one. Names that end in .invalid lead
  // nowhere, so the bytes can only have come through the proxy.
  const std::string url = server.url(""), port = url.substr(url.rfind(':') + 1);
  Str255 name;
  copyText("127.0.0.1", name);
  ASSERT_EQ(KMSPrefsAddProxySetting('http', std::stoi(port), kmsPrefActive, 0, name), noErr);
  server.answer("http://movies.invalid/a", {"yes", "text/plain"});
  OwnedHandle reference;
  constexpr char address[] = "http://movies.invalid/a";
  // The size includes the zero at the end of the address, as strlen + 1 does below.
  QRMemPtrToHand(address, reference.out(), sizeof address);
  OwnedInstance handler;
  ASSERT_EQ(OpenADataHandler(reference, 'url ', nullptr, 0, nullptr, dataRefCanRead, handler.out()), noErr);
  std::string bytes(3, 0);
  EXPECT_EQ(readBytes(handler, 0, &bytes), noErr);
  EXPECT_EQ(bytes, "yes");

  // Some count wrong passwords.
  for (const char* refused : {"https://movies.invalid/a", "http://movies.invalid/b"}) {
    const std::size_t asked = server.requests().size();
    // For https a proxy is asked to connect to a host and port, for http it is asked for the
    // address itself. Both get 407 here, and a single request must be enough to end in permErr.
    server.answer("movies.invalid:443", {"", "", 407});
    server.answer("http://movies.invalid/b", {"", "", 407});
    QRMemPtrToHand(refused, reference.out(), static_cast<Size>(std::strlen(refused)) + 1);
    ASSERT_EQ(OpenADataHandler(reference, 'url ', nullptr, 0, nullptr, dataRefCanRead, handler.out()), noErr);
    EXPECT_EQ(readBytes(handler, 0, &bytes), permErr) << refused;
    EXPECT_EQ(server.requests().size() - asked, 1u) << refused;
  }

  // What is on this machine is trusted, and so must come from it.
  ASSERT_EQ(KMSPrefsAddProxySetting('http', 1, kmsPrefActive, 0, name), noErr);
  // The setting now names port 1 and no longer the test server, so this page can only arrive if
  // the handler goes to the server directly.
  server.answer("/a", {"own", "text/plain"});
  EXPECT_EQ(readBytes(open("/a"), 0, &bytes), noErr);
  EXPECT_EQ(bytes, "own");
}

TEST_F(HTTPData, GoesThroughTheSystemsProxiesWithTheirAccounts) {
  const std::string url = server.url(""), address = url.substr(url.rfind('/') + 1);
  // The first account has percent codes for a colon and an at sign, which would otherwise look
  // like the ends of its parts. They must be decoded before the account goes into the header.
  setenv("http_proxy", ("http://joe:se%3Acr%40t@" + address + "/").c_str(), 1);
  setenv("https_proxy", ("http://ann:word@" + address).c_str(), 1);
  const struct {
    const char *data, *account;
  } cases[] = {{"http://movies.invalid/a", "Basic am9lOnNlOmNyQHQ="},
               {"https://movies.invalid/a", "Basic YW5uOndvcmQ="}};
  for (const auto& each : cases) {
    OwnedHandle reference;
    OwnedInstance handler;
    QRMemPtrToHand(each.data, reference.out(), static_cast<Size>(std::strlen(each.data)) + 1);
    ASSERT_EQ(OpenADataHandler(reference, 'url ', nullptr, 0, nullptr, dataRefCanRead, handler.out()), noErr);
    std::string bytes(3, 0);
    // No page is set up for these addresses, so the read fails; what counts is the account that
    // the last request carries.
    EXPECT_NE(readBytes(handler, 0, &bytes), noErr);
    // Has to stop the test if nothing was asked, since the next line takes the last request.
    ASSERT_FALSE(server.requests().empty()) << each.data;
    EXPECT_NE(server.requests().back().find(each.account), std::string::npos) << server.requests().back();
  }
}

TEST_F(HTTPData, MoviesPlayFromAServer) {
  const auto path = scratchFolder() / "sound.mov";
  const Movie made = NewMovie(0);
  // 4000 samples at 8000 a second are half a second, hence the duration of half a time scale
  // below.
  addSoundTrack(made, 8000, 1, 4000, tone(440, 8000));
  const FSSpec file = specOf(path);
  const Movie flat = FlattenMovieData(made, 1, &file, 'KNPL', 0, 0);
  ASSERT_NE(flat, nullptr) << GetMoviesError();
  DisposeMovie(flat);
  DisposeMovie(made);
  server.answer("/sound.mov", {contentsOf(path), "video/x-kinemo"});

  Movie movie = nullptr;
  std::int16_t id = 0;
  // Without a word of how long it is, behind data that takes its time.
  constexpr int gap = 20'000'000;
  // An atom that gives its own length as 20,000,000: four bytes of size, four letters and gap - 8
  // zeros. The film stands behind it, so opening must get past all of that without being told
  // where the data ends.
  Page late{bigEndian(gap) + "free" + std::string(gap - 8, 0) + contentsOf(path), "video/x-kinemo"};
  late.length = noLength;
  server.answer("/late.mov", late);
  ASSERT_EQ(NewMovieFromDataRef(&movie, 1, &id, server.dataRef("/late.mov"), 'url '), noErr);
  DisposeMovie(movie);

  ASSERT_EQ(NewMovieFromDataRef(&movie, 1, &id, server.dataRef("/sound.mov"), 'url '), noErr);
  EXPECT_EQ(GetMovieDuration(movie), GetMovieTimeScale(movie) / 2);
  StartMovie(movie);
  EXPECT_TRUE(comesTrue([&] {
    MoviesTask(movie, 0);
    return IsMovieDone(movie);
  }));
  DisposeMovie(movie);
}

// A server that has not said how much it sends breaks off without a sign.
TEST_F(HTTPData, MoviesWithoutTheirEndSaySo) {
  const auto path = scratchFolder() / "sound.mov";
  const Movie made = NewMovie(0);
  addSoundTrack(made, 8000, 1, 8000, tone(440, 8000));
  const FSSpec file = specOf(path);
  // The description of the film goes before its data, so cutting off the end takes away sound
  // only, and the film can still be opened.
  DisposeMovie(FlattenMovieData(made, flattenAddMovieToDataFork | flattenForceMovieResourceBeforeMovieData,
                                &file, 'KNPL', 0, 0));
  DisposeMovie(made);
  const std::string whole = contentsOf(path);
  const struct {
    std::size_t missing;
    OSErr status;
    std::int32_t state;
  } cases[] = {{0, noErr, loadStateComplete}, {4000, eofErr, loadStateError}};
  for (const auto& each : cases) {
    Page page{whole.substr(0, whole.size() - each.missing), "video/x-kinemo"};
    // Without a length the end looks like any other. That 4000 bytes are missing shows only
    // against what the film says it needs.
    page.length = noLength;
    const std::string name = "/" + std::to_string(each.missing) + ".mov";
    server.answer(name, page);
    Movie movie = nullptr;
    std::int16_t id = 0;
    ASSERT_EQ(NewMovieFromDataRef(&movie, newMovieActive, &id, server.dataRef(name), 'url '), noErr);
    EXPECT_TRUE(comesTrue([&] {
      MoviesTask(movie, 0);
      return GetMovieLoadState(movie) == each.state;
    })) << each.missing;
    EXPECT_EQ(GetMovieStatus(movie, nullptr), each.status) << each.missing;
    DisposeMovie(movie);
  }
}

// A recorder writes on while its film is watched, and the server tells a length each time.
TEST_F(HTTPData, GoesOnBehindTheEndOfWhatIsStillWritten) {
  // 10,000 bytes at first and 5,000 more, in numbers that are all different, so that bytes in a
  // wrong place are noticed.
  std::string start, more;
  for (int i = 0; i < 2000; ++i) start += std::to_string(10'000 + i);
  for (int i = 0; i < 1000; ++i) more += std::to_string(20'000 + i);
  // The pages of "longer" and "something else" both have 15,000 bytes when asked for again, and so
  // the same tag and dates. Only the bytes show that the second does not continue the first, and
  // then what was read at first must stay.
  const struct {
    const char* name;
    std::int64_t age;  // seconds
    std::string then;  // what the server has when it is asked again
    std::string read;
  } cases[] = {
      {"longer", 2, start + more, start + more},      {"as before", 2, start, start},
      {"something else", 2, more + start, start},     {"gone", 2, "", start},
      {"finished long ago", 40, start + more, start},
  };
  for (const auto& each : cases) {
    StoppedClock clock;
    // The first letter and the age, such as /l2 or /f40, keep the cases apart; a new case needs a
    // pair of its own.
    const std::string path = std::string("/") + each.name[0] + std::to_string(each.age);
    bool isFirst = true;
    server.answer(path, [&](const std::string& request) -> Page {
      // The first request sees the start, and later ones see what the case says.
      const std::string& now = std::exchange(isFirst, false) ? start : each.then;
      if (now.empty()) return {"not here", "text/plain", 404};
      Page page = partOf(now, request, "\"" + std::to_string(now.size()) + "\"");
      // The file was changed so many seconds before the answer: an age of 2 gives second 48, and
      // 40 gives second 10. A greater age would leave one digit where the date needs two.
      page.headers += "Date: Tue, 05 Jan 2027 10:00:50 GMT\r\nLast-Modified: Tue, 05 Jan 2027 10:00:" +
                      std::to_string(50 - each.age) + " GMT\r\n";
      return page;
    });
    const std::size_t asked = server.requests().size();
    const OwnedInstance handler = open(path);
    std::string all(start.size(), 0);
    EXPECT_EQ(readBytes(handler, 0, &all), noErr) << each.name;
    const auto grows = [&] {
      std::uint8_t answer = 0;
      EXPECT_EQ(KMGetComponentProperty(handler, 'dhlr', dataHandlerGrows, sizeof answer, &answer, nullptr),
                noErr);
      return answer != 0;
    };
    const bool isWritten = grows();
    // A file changed 2 seconds before the answer counts as still being written, one changed 40
    // seconds before does not.
    EXPECT_EQ(isWritten, each.age < 30) << each.name;
    // One request for the data, and a second only where more may come. The wait below also asks
    // for isLeftAlone, so that a request too many can still be seen.
    const std::size_t questions = isWritten ? 2 : 1;
    EXPECT_TRUE(
        comesTrue([&] { return server.requests().size() - asked >= questions && server.isLeftAlone(); }));
    EXPECT_EQ(server.requests().size() - asked, questions) << each.name;
    std::int64_t size = 0;
    // The size may grow only in the first case; in the others it must still be the 10,000 bytes of
    // the start.
    EXPECT_TRUE(comesTrue([&] {
      return DataHGetFileSizeAsync(handler, &size, nullptr, 0) == noErr &&
             size == static_cast<std::int64_t>(each.read.size());
    })) << each.name
        << size;
    all.resize(each.read.size());
    EXPECT_EQ(readBytes(handler, 0, &all), noErr) << each.name;
    EXPECT_TRUE(all == each.read) << each.name;
    // After 40 seconds without news the handler must expect no more, even where the data did grow.
    clock.advance(40);
    EXPECT_FALSE(grows()) << each.name << ", and nothing has come for long";
  }
}
