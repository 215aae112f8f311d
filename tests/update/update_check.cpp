/*
 * Tests the check for news from the question to the dialog that shows the answer. The fixture sets
 * up a server, the vendor's resources and a movie; allow permits the check for that movie, and
 * play tasks the movie until the check has ended. The tests then look at the requests the server
 * got, the links that were opened and the stored preferences, such as the next time to ask and the
 * last announcement shown. A few tests ask at once through DoMovieUpdateCheck or go without the
 * fixture.
 */
#include "update/update_check.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "host/clock.h"
#include "host/controls.h"
#include "host/dialogs.h"
#include "host/events.h"
#include "host/handle_contents.h"
#include "host/launching.h"
#include "host/testing/input.h"
#include "kinemo/kinemo.h"
#include "movie/records.h"
#include "tests/support/host_folder.h"
#include "tests/support/patience.h"
#include "tests/support/server.h"
#include "tests/update/user.h"
#include "tests/update/vendor.h"
#include "update/checks/check_preferences.h"
#include "update/installing/install_package.h"
#include "update/preference_atoms.h"
#include "update/texts.h"

namespace {

constexpr char news[] =
    "<kmannouncement check_id='5'><announcement><message text='There is news.' ok='Read' cancel='Later' "
    "url_link='https://vendor.example/news'/></announcement></kmannouncement>";

class UpdateCheck : public testing::Test {
 protected:
  UpdateCheck() {
    // The server is a member and already runs here, so its address can go into the resources,
    // which must be written before EnterMovies.
    writeVendorResources(server.url("/updates"), "https://vendor.example/");
    server.answer("/updates", {news, "text/xml"});
    EnterMovies();
    setNetworkStatus(1);
    movie = NewMovie(1);
  }
  ~UpdateCheck() override {
    // Null when a test has disposed of the movie itself.
    if (movie) DisposeMovie(movie);
    ExitMovies();
  }

  void allow() { EXPECT_EQ(KMSetMoviePrivateInfo('aupc', movie, 1), noErr); }
  UpdateCheckState state() const { return (*movie)->tasking.updateCheck.state; }
  // Until the check is over.
  void play() {
    comesTrue([&] {
      MoviesTask(movie, 0);
      return state() == UpdateCheckState::none;
    });
  }

  Server server;
  InputScript user;
  const LaunchRecorder launched;
  Movie movie = nullptr;
};

}  // namespace

TEST_F(UpdateCheck, ShowsEachAnnouncementOnce) {
  {
    // What an installer would leave behind: the check sends these values along once, and the atoms
    // are expected to be gone afterwards.
    PreferenceAtoms installation('inin');
    EXPECT_EQ(installation.set('pver', Big<std::uint32_t>(0x06508000)), noErr);
    EXPECT_EQ(installation.set('type', "full", 4), noErr);
    EXPECT_EQ(installation.store(), noErr);
  }
  allow();
  EXPECT_EQ(state(), UpdateCheckState::isDue);
  // Return is typed at 0.5, 1.0 and so on up to 9.5, so that one of the keys meets the dialog
  // whenever it comes.
  for (int i = 1; i < 20; ++i) user.at(i * 0.5).type(keyReturn, '\r');
  play();
  ASSERT_EQ(server.requests().size(), 1u);
  const std::string request = server.requests()[0];
  EXPECT_NE(request.find("&news=updatecheck&lastcheck="), request.npos) << request;
  // 80000000 is INT32_MIN in hexadecimal, the ID that stands for no announcement yet; 'pver' comes
  // as eight digits too.
  EXPECT_NE(request.find("&check_id=80000000&installType=full&previousVersion=06508000"), request.npos)
      << request;
  EXPECT_EQ(launched.opened, std::vector<std::string>{"https://vendor.example/news"});
  EXPECT_EQ(lastAnnouncementID(), 5);
  EXPECT_NEAR(nextCheckTime(), secondsNow() + oneWeek, 60);
  EXPECT_FALSE(PreferenceAtoms('inin').exists());

  allow();
  EXPECT_EQ(state(), UpdateCheckState::none) << "not before a week has gone";
  // Makes the check due again. The server gives the same check_id 5, so a second request is
  // expected but no second dialog with its link.
  EXPECT_EQ(setNextCheckUpdateTime(0), noErr);
  allow();
  play();
  EXPECT_EQ(server.requests().size(), 2u);
  EXPECT_EQ(launched.opened.size(), 1u);
  // An answered check sets the time one week ahead, so two weeks cannot come from that and must
  // not hold the check back.
  EXPECT_EQ(setNextCheckUpdateTime(secondsNow() + 2 * oneWeek), noErr);
  allow();
  EXPECT_EQ(state(), UpdateCheckState::isDue) << "the clock was wrong then";
}

TEST_F(UpdateCheck, LongNewsScroll) {
  // Static, because a timer procedure is a plain function pointer and the lambda can capture
  // nothing.
  static int linesBelow = 0;
  EventLoopTimerRef timer = nullptr;
  const auto look = [](EventLoopTimerRef, void*) {
    ControlRef bar = nullptr;
    const DialogRef dialog = GetDialogFromWindow(FrontWindow());
    if (dialog && GetDialogItemAsControl(dialog, 6, &bar) == noErr) linesBelow = GetControlMaximum(bar);
  };
  // Looks every 0.1 seconds while the dialog is open, thus several times before the first Return
  // at 0.5 closes it.
  InstallEventLoopTimer(GetMainEventLoop(), 0.1, 0.1, look, nullptr, &timer);
  for (int i = 1; i < 20; ++i) user.at(i * 0.5).type(keyReturn, '\r');
  std::string words;
  // 200 times 15 characters make 3000, far more than the dialog can show without scrolling.
  for (int i = 0; i < 200; ++i) words += "There is news. ";
  server.answer("/updates", {"<kmannouncement check_id='5'><announcement><message text='" + words +
                                 "' ok='Read' cancel='Later'/></announcement></kmannouncement>",
                             "text/xml"});
  allow();
  play();
  RemoveEventLoopTimer(timer);
  EXPECT_GT(linesBelow, 10);
}

TEST_F(UpdateCheck, ComesAgainSoonWhenItFails) {
  server.answer("/updates", {"", "text/xml", 500});
  allow();
  // One turn sends the question. The next time is already set to five minutes ahead, so a program
  // that quits before the answer comes does not wait a week.
  MoviesTask(movie, 0);
  EXPECT_NEAR(nextCheckTime(), secondsNow() + 300, 60) << "before the answer is there";
  play();
  EXPECT_EQ(lastAnnouncementID(), INT32_MIN);

  // The answer starts and then stops, which keeps the check waiting when the movie goes away.
  server.answer("/updates", {news, "text/xml", 200, "", {sendBytes(10), standStill()}});
  EXPECT_EQ(setNextCheckUpdateTime(0), noErr);
  allow();
  MoviesTask(movie, 0);
  EXPECT_EQ(state(), UpdateCheckState::waitsForServer);
  MoviesTask(movie, 0);
  DisposeMovie(movie);  // takes the question back
  // Keeps the destructor from disposing of the movie a second time.
  movie = nullptr;
}

// A page that says "back soon" comes with 200 OK as well.
TEST_F(UpdateCheck, APageForPeopleIsNoAnswer) {
  server.answer("/updates", {"<html><body>We are back soon.</body></html>", "text/html"});
  // A value that is easy to find again: a failed check must leave it alone, so later requests
  // still carry it.
  EXPECT_EQ(setLastCheckTime(0x12345678), noErr);
  {
    // Presses the buttons and keeps the words of the dialog. The block ends its timer before the
    // checks that follow.
    const User reader;
    DoMovieUpdateCheck(nullptr, 1);
    ASSERT_EQ(reader.answered.size(), 1u);
    EXPECT_NE(reader.answered[0].find("did not answer the question"), std::string::npos)
        << reader.answered[0];
  }
  EXPECT_NEAR(nextCheckTime(), secondsNow() + 300, 60);
  EXPECT_EQ(setNextCheckUpdateTime(0), noErr);
  allow();
  play();
  EXPECT_EQ(setNextCheckUpdateTime(0), noErr);
  allow();
  play();
  const auto requests = server.requests();
  ASSERT_EQ(requests.size(), 3u);
  // The first request came from DoMovieUpdateCheck, so the two made by the movie are looked at.
  for (const std::string& each : {requests[1], requests[2]}) {
    EXPECT_NE(each.find("&lastcheck=12345678"), each.npos) << "the last one that was answered\n" << each;
  }
}

// The address has a question mark already, so the rest must be joined with an ampersand.
TEST(UpdateQueries, GoToAddressesThatHaveAQueryAlready) {
  writeVendorResources("https://vendor.example/get?id=7");
  EnterMovies();
  OwnedHandle question, url;
  EXPECT_EQ(makeTextHandle("full", question.out()), noErr);
  ASSERT_EQ(KMInstallGetURL('news', question, url.out()), noErr);
  EXPECT_TRUE(bytesIn(url).starts_with("https://vendor.example/get?id=7&os=haldenos&")) << bytesIn(url);
  ExitMovies();
}

TEST_F(UpdateCheck, AsksNobodyWhoWantsNoNews) {
  EXPECT_EQ(setDontUpdateNotify(true), noErr);
  allow();
  EXPECT_EQ(state(), UpdateCheckState::none);
  EXPECT_EQ(setDontUpdateNotify(false), noErr);
  // The second way to silence the check: while interaction is suppressed, allow must not make it
  // due.
  const std::int32_t before = KMBeginUserInteractionSuppression();
  allow();
  KMEndUserInteractionSuppression(before);
  EXPECT_EQ(state(), UpdateCheckState::none);
  EXPECT_TRUE(server.requests().empty());
}

TEST_F(UpdateCheck, TheUserCanAskAtOnce) {
  for (int i = 1; i < 20; ++i) user.at(i * 0.5).type(keyReturn, '\r');
  DoMovieUpdateCheck(nullptr, 1);
  ASSERT_EQ(server.requests().size(), 1u);
  // The space after "full" is the one before the HTTP version, so nothing follows in the query.
  EXPECT_NE(server.requests()[0].find("&news=full "), std::string::npos) << server.requests()[0];
  EXPECT_EQ(launched.opened, std::vector<std::string>{"https://vendor.example/news"});
  EXPECT_EQ(lastAnnouncementID(), 5);
}

// Two processes change different settings at the same time. If one of them stored the whole set
// from an old copy, it would undo what the other had just written.
TEST(UpdateSettings, OfTwoProgramsAreAllKept) {
  constexpr int changes = 50;
  const auto change = [](auto set, auto get) {
    int lost = 0;
    for (int i = 1; i <= changes; ++i) {
      set(i);
      // Reading back after each change finds a value that the other process has overwritten.
      lost += get() != i;
    }
    return lost;
  };
  const pid_t other = fork();
  // The child leaves through _exit, so that it neither runs the remaining tests nor the parent's
  // cleanup. Its exit status is the number of lost changes, at most 50.
  if (other == 0)
    _exit(
        change([](int value) { EXPECT_EQ(setNextCheckUpdateTime(static_cast<std::uint32_t>(value)), noErr); },
               [] { return static_cast<int>(nextCheckTime()); }));
  EXPECT_EQ(change(setLastKMAnnounceCheckID, lastAnnouncementID), 0);
  int status = -1;
  // The child must have ended before both last values are compared.
  waitpid(other, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(nextCheckTime(), changes);
  EXPECT_EQ(lastAnnouncementID(), changes);
}
