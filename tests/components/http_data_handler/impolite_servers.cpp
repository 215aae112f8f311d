// What arrives from servers that redirect, lie, pause and break off, is what they meant to send or an error.
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <future>

#include "host/clock.h"
#include "host/drop_error.h"
#include "host/handle_contents.h"
#include "host/system.h"
#include "host/testing/clock.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/data_handlers.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/kinemo.h"
#include "tests/support/failing_disk.h"
#include "tests/support/host_folder.h"
#include "tests/support/patience.h"
#include "tests/support/remote_data.h"
#include "tests/support/server.h"
#include "tests/support/sound_movie.h"
#include "tests/update/vendor.h"
#include "update/installing/install_package.h"
#include "update/texts.h"

namespace {

// The quotes are part of the value, as HTTP wants them, so this equals the "1" that some cases
// write by hand into ETag and If-Range. An answer from whole() and one with such a header count as
// the same data.
constexpr char tag[] = "\"1\"";

// One long second of sound, so that there is something to cut.
std::string makeFilm() {
  const auto path = scratchFolder() / "film.mov";
  const Movie made = NewMovie(0);
  addSoundTrack(made, 8000, 1, 8000, tone(440, 8000));
  const FSSpec file = specOf(path);
  // Flattening gives back a second movie beside the one it was made from, so both have to be
  // disposed of. The file is read after that.
  const Movie flat = FlattenMovieData(made, 1, &file, 'KNPL', 0, 0);
  EXPECT_NE(flat, nullptr) << GetMoviesError();
  DisposeMovie(flat);
  DisposeMovie(made);
  return contentsOf(path);
}

// The tests let a server answer badly and look at what reaches the caller. read, getPackage and
// openFilm ask for the same address in three ways: through a data handler, as a package to install
// and as a film. They run through withClock, so that pauses of many seconds pass quickly. They
// return a string, in which an error is its number as text, so that one comparison serves both
// outcomes.
class ImpoliteServers : public testing::Test {
 protected:
  // The server is a member and exists before this body runs, which is why its address can be
  // written into the vendor's resources here.
  ImpoliteServers() {
    writeVendorResources(server.url("/updates"));
    EnterMovies();
    setNetworkStatus(1);
  }
  ~ImpoliteServers() override { ExitMovies(); }

  // Makes the call on a thread of its own and turns the clock whenever the reader waits for it.
  template <typename Call>
  auto withClock(Call call) {
    // The clock is stopped before the start is read and before the other thread begins, so seconds
    // counts the time that is turned on below and not that of the machine.
    StoppedClock clock;
    const std::uint64_t start = HostNanoseconds();
    auto result = std::async(std::launch::async, call);
    // Each round waits a real millisecond and then turns the clock by half a second, if the server
    // is left alone. A pause of 20 seconds thus takes 40 turns. Turning while an answer is on its
    // way would make the reader seem slow and let it give up.
    while (result.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) {
      if (server.isLeftAlone()) clock.advance(0.5);
    }
    seconds = static_cast<double>(HostNanoseconds() - start) / 1e9;
    return result.get();
  }

  // What a reader gets of all there is; an error comes as its number.
  std::string read(const std::string& path) {
    // The handler lives inside the call, so it is opened and closed on the thread that reads,
    // while the clock is still being turned for it.
    return withClock([=, this] {
      const OwnedInstance handler = openReader(server, path);
      std::int64_t size = 0;
      // The size starts at 0, so an error that comes before a size is known leaves an empty
      // string, and the number is returned: ioErr becomes "-36".
      OSErr error = static_cast<OSErr>(DataHGetFileSize64(handler, &size));
      std::string bytes(static_cast<std::size_t>(size), 0);
      if (error == noErr) error = readBytes(handler, 0, &bytes);
      return error == noErr ? bytes : std::to_string(error);
    });
  }
  std::string getPackage(const std::string& path) {
    return withClock([=, this] {
      OwnedHandle url, data;
      OwnedPackage package;
      EXPECT_EQ(makeTextHandle(server.url(path), url.out()), noErr);
      EXPECT_EQ(KMInstallNewPackage('url ', url, 0, package.out()), noErr);
      bool isDone = false;
      OSErr error = dataStillArriving;
      // Two states keep this going: dataStillArriving, and noErr while isDone is still false. Any
      // other error ends it at once, and the data is fetched only after noErr.
      while (error == dataStillArriving || (error == noErr && !isDone)) {
        dropError("the package keeps its error", KMInstallTask(package));
        error = KMInstallPackageLoadDone(package, &isDone);
        std::this_thread::yield();
      }
      if (error == noErr) error = KMInstallGetPackageData(package, data.out());
      return error == noErr ? std::string(bytesIn(data)) : std::to_string(error);
    });
  }
  std::string openFilm(const std::string& path) {
    return withClock([=, this] {
      // The toolbox is entered for this thread alone and left at the end, after the movie is
      // disposed of. No path returns in between, so the two calls stay paired.
      EnterMoviesOnThread(0);
      Movie movie = nullptr;
      OSErr error = NewMovieFromDataRef(&movie, 1, nullptr, server.dataRef(path), 'url ');
      OwnedHandle data;
      if (error == noErr) error = getSound(movie, data.out());
      // The number stands here first and gives way to the bytes of the sound only if both the
      // opening and the fetching of the sample went well.
      std::string result = std::to_string(error);
      if (error == noErr) result.assign(*Handle{data}, static_cast<std::size_t>(GetHandleSize(data)));
      if (movie) DisposeMovie(movie);
      ExitMoviesOnThread();
      return result;
    });
  }
  // Fetches the sample at time 0 from the first track. The caller gets a new handle before
  // anything can fail, and so has one to dispose of whatever error is returned.
  static OSErr getSound(Movie movie, Handle* data) {
    *data = NewHandle(0);
    const Media media = GetTrackMedia(GetMovieIndTrack(movie, 1));
    Size size = 0;
    return GetMediaSample(media, *data, 0, &size, 0, nullptr, nullptr, nullptr, nullptr, 0, nullptr, nullptr);
  }

  // serve sets this back to 0 for every reader, so that 1 means the first request. Cases count
  // with it where the range of a request does not tell them which one it is.
  std::atomic<int> asked = 0;  // by the present reader
  Server server;
  double seconds = 0;  // that the last call took by the host's clock
};

using Answer = std::function<Page(const std::string& data, const std::string& request)>;

// Sends everything with status 200, whatever range was asked for. The tag lets a reader see that a
// second answer is the same data as the first.
Page whole(const std::string& data) {
  return {data, "text/plain", 200, std::string("ETag: ") + tag + "\r\n"};
}
// Changes its own copy of the page. Type and steps are replaced even if the page had some, and an
// empty list means that it is sent without interruption.
Page with(Page page, std::vector<Step> steps) {
  page.type = "text/plain";
  page.steps = std::move(steps);
  return page;
}
// An empty address leaves the Location header out altogether, which makes a redirection to
// nowhere.
Page moved(const std::string& to, const std::string& text) {
  return {text, "text/html", 302, to.empty() ? "" : "Location: " + to + "\r\n"};
}

}  // namespace

TEST_F(ImpoliteServers, SendWhatTheyMeantOrAnError) {
  constexpr char bad[] = "-36", text[] = "<p>This page has moved, see there.</p>";
  // Errors are text because the readers return them that way; -36 is ioErr.
  const struct {
    const char* what;
    Answer answer;
    const char* error;  // NULL: all arrives
  } cases[] = {
      {"a redirection with a text", [=](auto&, auto&) { return moved("/there", text); }, nullptr},
      {"... with a text that has no end",
       [=](auto&, auto&) { return with(moved("there", text), {sendForever()}); }, nullptr},
      {"... without an address", [=](auto&, auto&) { return moved("", text); }, bad},
      {"... to itself", [=](auto&, auto&) { return moved("?again", ""); }, bad},
      {"the middle, which nobody asked for",
       [](auto& data, auto&) { return partOf(data, "Range: bytes=5-\r\nIf-Range: \"1\""); }, bad},
      {"first the first part, then the others",
       [](auto& data, auto& request) {
         // The first answer is a 206 that holds 100 bytes, although all were wanted. Its
         // Content-Range, "bytes 0-99/1000" for the page, tells the reader that 900 are still to
         // be asked for.
         Page page = partOf(data, request);
         if (startOf(request) > 0) return page;
         const std::string size = std::to_string(data.size());
         return Page{data.substr(0, 100), "text/plain", 206,
                     "ETag: \"1\"\r\nContent-Range: bytes 0-99/" + size + "\r\n"};
       },
       nullptr},
      {"ten cuts and more",
       [](auto& data, auto& request) {
         // Of the 1,000 bytes of the page each connection brings at most 76, so thirteen bring 988
         // and a fourteenth is needed. Because every one gets further, the reader must not count
         // these cuts as failures at one place.
         return with(partOf(data, request), {sendBytes(data.size() / 13), cutConnection()});
       },
       nullptr},
      {"a cut, and a redirection that has expired",
       [this](auto& data, auto& request) {
         // The rest is to be had only under the first address. A reader that stays with the
         // address it was sent to gets 403 there and must go back to ask here again.
         if (startOf(request) > 0) return partOf(data, request);
         // This replaces the polite answer that serve has put under the same path. The data is
         // captured by value, because the answer is used after this request is over.
         server.answer("/there", [data](const std::string& there) {
           if (startOf(there) > 0) return Page{"too late", "text/plain", 403};
           return with(whole(data), {sendBytes(200), cutConnection()});
         });
         return moved("/there", "");
       },
       nullptr},
      {"a cut, and ranges that are ignored",
       [](auto& data, auto& request) {
         // The second answer begins at 0 again, though the rest was wanted. Its tag is the same,
         // so the reader can pass over the bytes it has and take those that follow.
         return with(whole(data), startOf(request) ? std::vector<Step>{}
                                                   : std::vector<Step>{sendBytes(200), cutConnection()});
       },
       nullptr},
      {"... with other data",
       [](auto& data, auto& request) {
         if (startOf(request) == 0) return with(whole(data), {sendBytes(200), cutConnection()});
         // The tag has changed, so the 200 bytes from before belong to other data and must not be
         // joined with these.
         return Page{data, "text/plain", 200, "ETag: \"2\"\r\n"};
       },
       bad},
      {"... or from the wrong place",
       [](auto& data, auto& request) {
         if (startOf(request) == 0) return with(whole(data), {sendBytes(200), cutConnection()});
         // The tag fits but the part begins at 100, while the first answer broke off after 200.
         // Added at the end, it would shift the rest by 100 bytes.
         return partOf(data, "Range: bytes=100-\r\nIf-Range: \"1\"");
       },
       bad},
      {"nothing that tells this data from any other but its bytes",
       [](auto& data, auto& request) {
         // The empty third argument leaves the part without a tag.
         Page page = with(partOf(data, request, ""), {});
         if (startOf(request) == 0) page.steps = {sendBytes(200), cutConnection()};
         return page;
       },
       nullptr},
      {"... and ranges that are ignored",
       [this](auto& data, auto&) {
         Page page{data, "text/plain"};
         if (++asked == 1) page.steps = {sendBytes(200), cutConnection()};
         return page;
       },
       nullptr},
      {"... and other ones",
       [this](auto& data, auto& request) {
         const bool isFirst = ++asked == 1;
         // The length stays the same and there is no tag, so only the bytes differ. A reader that
         // did not compare them would end with 200 of k and 800 of x and take them for the page.
         const std::string now = isFirst ? data : std::string(data.size(), 'x');
         return with(partOf(now, request, ""),
                     isFirst ? std::vector<Step>{sendBytes(200), cutConnection()} : std::vector<Step>{});
       },
       bad},
      {"a cut, and then three connections refused",
       [](auto& data, auto& request) {
         // The refusals are ordered before the cut, so that they are already in force when the
         // reader notices the break and connects again.
         return with(partOf(data, request),
                     startOf(request) ? std::vector<Step>{}
                                      : std::vector<Step>{sendBytes(200), refuseNext(3), cutConnection()});
       },
       nullptr},
      {"no answer at first, then an excuse",
       [this](auto& data, auto&) {
         // The cut stands before the head, so that not even a status arrives. The second request
         // gets 503, and the third gets everything.
         if (++asked == 1) return with(whole(data), {cutConnection(), sendHead()});
         return asked == 2 ? Page{"busy", "text/plain", 503} : with(whole(data), {});
       },
       nullptr},
      {"a redirection to where its cookie is wanted",
       [this](auto& data, auto&) {
         server.answer("/there", [data](const std::string& there) {
           // The cookie comes with the redirection itself and has to be sent with the very next
           // request. The line break in the search makes sure that a header begins there.
           const bool hasCookie = there.find("\r\nCookie: pass=1") != there.npos;
           return hasCookie ? with(whole(data), {}) : Page{"who are you?", "text/plain", 403};
         });
         Page page = moved("/there", "");
         page.headers += "Set-Cookie: pass=1; Path=/\r\n";
         return page;
       },
       nullptr},
      {"too many questions, and when the next one may come",
       [this](auto& data, auto&) {
         // Static, because it has to last from one request to the next. Each reader's first
         // question sets it anew.
         static std::uint64_t first;
         if (++asked == 1) {
           first = HostNanoseconds();
           return Page{"wait", "text/plain", 429, "Retry-After: 20\r\n"};
         }
         // Measured by the clock that withClock turns. Whoever asks before the 20 seconds are over
         // gets 403, so that all the data arrives only if Retry-After was kept.
         const bool isEarly = HostNanoseconds() - first < 20'000'000'000;
         return isEarly ? Page{"go away", "text/plain", 403} : with(whole(data), {});
       },
       nullptr},
      {"chunks without a length, cut between two",
       [](auto& data, auto& request) {
         // The parts that follow the first one lose their steps and arrive uncut, still in chunks.
         Page page = with(partOf(data, request), {sendBytes(200), cutConnection()});
         if (startOf(request)) page.steps.clear();
         page.length = inChunks;
         return page;
       },
       nullptr},
      {"a name for its way of storing",
       [](auto& data, auto&) {
         // The bytes are sent as they are, in spite of the header, so the reader has to hand them
         // on unchanged instead of refusing the encoding.
         Page page = whole(data);
         page.headers += "Content-Encoding: aws-chunked\r\n";
         return page;
       },
       nullptr},
      {"a length that is too large",
       [](auto& data, auto& request) {
         Page page = with(partOf(data, request), {});
         // For the page, 1,005 bytes are promised and 1,000 exist. The reader must not pass off
         // the shorter data as complete.
         if (startOf(request) == 0) page.length = static_cast<std::int64_t>(data.size()) + 5;
         return page;
       },
       bad},
  };
  const std::string page(1000, 'k'), film = makeFilm();
  server.answer("/film.mov", {film, "video/x-kinemo"});
  // The same film from a well-behaved answer gives the sound to compare with: 8,000 samples of two
  // bytes are 16,000 bytes.
  const std::string sound = openFilm("/film.mov");
  ASSERT_EQ(sound.size(), 16000u);
  int served = 0;
  for (const auto& each : cases) {
    // Every reader gets a path of its own, so that nothing kept from the one before can stand in
    // for an answer. The address "/there" is made polite again, as a case may have replaced it.
    const auto serve = [&](const std::string& data) {
      asked = 0;
      const std::string path = "/" + std::to_string(++served);
      server.answer("/there", with(whole(data), {}));
      // Answer and data are copied, since the server calls this after serve has returned.
      server.answer(
          path, [answer = each.answer, data](const std::string& request) { return answer(data, request); });
      return path;
    };
    // Cut to nine characters, so that a failure does not print a thousand bytes while an error
    // number still fits.
    const auto outcome = [](const std::string& got, const std::string& wanted) {
      return got == wanted ? "all" : got.substr(0, 9);
    };
    const std::string expected = each.error ? each.error : "all";
    EXPECT_EQ(outcome(read(serve(page)), page), expected) << each.what;
    EXPECT_EQ(outcome(getPackage(serve(page)), page), expected) << each.what << " (package)";
    // What is missing may be behind all that a film needs.
    const std::string opened = outcome(openFilm(serve(film)), sound);
    // A film may open in spite of a bad server, but then with the right sound; otherwise the text
    // must begin with the minus of an error. Where no error is expected, only "all" will do.
    EXPECT_TRUE(opened == "all" || (each.error && opened[0] == '-')) << each.what << " (film) " << opened;
  }
}

// Half a film lies there, or somebody between has no more of it.
TEST_F(ImpoliteServers, AreNotAskedForLongWhenTheyBreakOffWhereTheyDidBefore) {
  const std::string page(1000, 'k');
  // The first request brings 200 bytes; those for the rest bring none before the cut, so the
  // reader never gets past that place.
  server.answer("/half", [&](const std::string& request) {
    ++asked;
    return with(partOf(page, request), {sendBytes(startOf(request) == 0 ? 200 : 0), cutConnection()});
  });
  EXPECT_EQ(read("/half"), std::to_string(transferFailed));
  // On a busy machine the first bytes can be lost with their connection: then it is asked once more, after a pause.
  EXPECT_LT(seconds, 10);
  // One answer that ends at 200 and two more that end there again make three, after which there is
  // no use in asking.
  EXPECT_GE(asked, 3);
  EXPECT_LE(asked, 4);
}

// An open film outlives a night without network, and other pages under its address meanwhile.
TEST_F(ImpoliteServers, AreAskedForTheRestWhenTheyAreBack) {
  const std::string page(1000, 'k');
  bool isOther = false;
  server.answer("/page", [&](const std::string& request) {
    if (isOther) return Page{"Please log in", "text/html"};
    Page part = partOf(page, request);
    // The server refuses all that follows until refuse(0) is called below. As this comes before
    // the cut, no new connection slips through.
    if (startOf(request) == 0) part.steps = {sendBytes(200), refuseNext(SIZE_MAX), cutConnection()};
    return part;
  });
  // One handler serves all three readings, so what the first one received has to outlast the
  // failures that follow.
  const OwnedInstance handler = openReader(server, "/page");
  std::string bytes(1000, 0);
  const auto read = [&] {
    return withClock([&] {
      SleepMicroseconds(2'000'000);  // a moment ago counts as now
      return readBytes(handler, 0, &bytes);
    });
  };
  EXPECT_EQ(read(), transferFailed);
  // A refusing server is tried for about half a minute of the turned clock before the reader gives
  // up.
  EXPECT_GE(seconds, 29);
  isOther = true;
  server.refuse(0);
  // The login page comes with status 200 but is not the data that was begun. It must neither be
  // joined to it nor spoil it, for the next reading still has to give the whole page.
  EXPECT_EQ(read(), ioErr);
  isOther = false;
  EXPECT_EQ(read(), noErr);
  EXPECT_EQ(bytes, page);
}

// Whatever the name promises, and also when nothing is waited for and the answer comes between two tries.
TEST_F(ImpoliteServers, SayWhyThereIsNoFilm) {
  const auto open = [](const std::string& url, std::uint32_t flags) {
    OwnedHandle dataRef;
    // The size is one more than the length, because the zero at the end belongs to a reference of
    // this type.
    QRMemPtrToHand(url.c_str(), dataRef.out(), static_cast<Size>(url.size()) + 1);
    EnterMoviesOnThread(0);
    Movie movie = nullptr;
    OSErr error = noErr;
    // With newMovieAsyncOK the call may return before the answer is there. It is then made again
    // until it gives something other than dataStillArriving.
    comesTrue([&] {
      error = NewMovieFromDataRef(&movie, flags, nullptr, dataRef, 'url ');
      return error != dataStillArriving;
    });
    ExitMoviesOnThread();
    return error;
  };
  const std::string nobody = "http://127.0.0.1:1";
  const struct {
    std::string server;
    int status;
    OSErr error;
  } cases[] = {{server.url(""), 404, fnfErr},
               {server.url(""), 403, permErr},
               {server.url(""), 500, ioErr},
               {server.url(""), 0, ioErr},  // no such answer: it speaks something else
               {nobody, 0, transferFailed}};
  for (const auto& each : cases) {
    for (const char* name : {"/film.mov", "/film.mp4", "/film"}) {
      // The plus turns the enumerator into a plain number, so that both values in the list have
      // the same type.
      for (const std::uint32_t flags : {0u, +newMovieAsyncOK}) {
        // Status and flags are part of the path, as in "/404/0/film.mov", so that each combination
        // asks under an address of its own.
        const std::string path = "/" + std::to_string(each.status) + "/" + std::to_string(flags) + name;
        server.answer(path, {"<p>Sorry</p>", "text/html", each.status});
        EXPECT_EQ(withClock([&] { return open(each.server + path, flags); }), each.error) << path;
      }
    }
    // Pictures are opened by an importer instead of a movie, but the same status has to give the
    // same error.
    const std::string picture = "/" + std::to_string(each.status) + "/picture.tif";
    server.answer(picture, {"<p>Sorry</p>", "text/html", each.status});
    EXPECT_EQ(withClock([&] {
                OwnedHandle dataRef;
                OwnedInstance importer;
                EXPECT_EQ(makeTextHandle(each.server + picture, dataRef.out()), noErr);
                return GetGraphicsImporterForDataRef(dataRef, 'url ', importer.out());
              }),
              each.error)
        << picture;
  }
  for (const char* path : {"/broken/film.mp4", "/broken/film"}) {
    // The first atom has 20 bytes: size, type, brand, version and one compatible brand, four each.
    // The mdat after it claims 100,000, so the cut at 500 falls into it, before any description of
    // the film.
    const std::string start =
        bigEndian(20) + "ftypisom" + bigEndian(0) + "isom" + bigEndian(100'000) + "mdat";
    server.answer(path,
                  {start + std::string(100'000, 0), "video/mp4", 200, "", {sendBytes(500), cutConnection()}});
    EXPECT_EQ(withClock([&] { return open(server.url(path), 0); }), transferFailed) << path;
  }
}

TEST_F(ImpoliteServers, WithoutEndLeaveRoomOnTheDisk) {
  constexpr std::int64_t megabyte = 1 << 20, farAway = std::int64_t{1} << 60;
  // Looks through the open descriptors of this process, which also finds files that no longer have
  // a name in a folder. A descriptor can vanish during the search; its link then reads as empty
  // and is not counted.
  const auto filesOfDownloads = [] {
    int count = 0;
    for (const auto& each : std::filesystem::directory_iterator("/proc/self/fd")) {
      std::error_code gone;
      count +=
          std::filesystem::read_symlink(each.path(), gone).string().find("download-") != std::string::npos;
    }
    return count;
  };
  limitRoom(20 * megabyte);
  // Without a length the head does not show that the data will not fit; this comes out only while
  // it arrives.
  Page page{std::string(65536, 'k'), "video/mp4", 200, "", {sendForever()}, noLength};
  server.answer("/endless", page);
  StoppedClock clock;
  OwnedInstance handler = openReader(server, "/endless");
  std::string bytes(1000, 0);
  // The order matters: a place within the first 17 megabytes must still be readable after two
  // readings have failed for lack of room. That 19 of 20 fail shows that the download stops before
  // the disk is full.
  const struct {
    std::int64_t offset;
    OSErr error;
  } cases[] = {{farAway, dskFulErr}, {19 * megabyte, dskFulErr}, {17 * megabyte, noErr}};
  for (const auto& each : cases) {
    EXPECT_EQ(readBytes(handler, each.offset, &bytes), each.error) << each.offset;
  }
  EXPECT_EQ(bytes[999], 'k');
  handler.reset();
  // As long as the failure is remembered, and no other place is tried.
  EXPECT_TRUE(comesTrue([&] { return filesOfDownloads() == 1; }));
  // The clock has stood still until now, so nothing could be forgotten. Each try turns it by a
  // second until the file is closed.
  EXPECT_TRUE(comesTrue([&] {
    clock.advance(1);
    return filesOfDownloads() == 0;
  }));
}
