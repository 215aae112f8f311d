/*
 * Checks what a client hears while a long operation on a movie runs. A test opens the progress
 * with a total, reports amounts that add up, and closes it; a stopped clock, moved by hand,
 * decides which reports are due. The messages end up as words in a string, either straight from
 * the movie's procedure or by way of a registered component. Opening comes first and closing last,
 * after which the same movie can start again.
 */
#include "editing/progress.h"

#include <gtest/gtest.h>

#include <thread>

#include "host/clock.h"
#include "host/testing/clock.h"
#include "kinemo/calls/progress.h"
#include "tests/movie/test_handler.h"
#include "tests/support/usual_components.h"

namespace {

// What a client heard, a word for each message: "open", the percentage that is done, "close".
struct Client {
  std::string heard;
  OSErr answer = noErr;
  std::int16_t operation = 0;
};

// Serves as the movie's own procedure and as the last step of the component's one, so refCon must
// point to a living Client.
OSErr hear(Movie, std::int16_t message, std::int16_t operation, Fixed done, Word refCon) {
  Client& client = *refCon.to<Client*>();
  client.operation = operation;
  // Adds half before cutting the 16.16 fraction: 200 of 1000 is 13107, and 13107 * 100 / 65536
  // alone would give 19.
  client.heard += message == progressOpen     ? "open "
                  : message == progressUpdate ? std::to_string((done * 100 + 0x8000) / 0x10000) + ' '
                                              : "close ";
  return client.answer;
}

// Global because the component's procedure captures nothing and gets an instance, not a Client, as
// its last argument.
Client shown;
OSErr getMovieProc(Word, MovieProgressUPP* procedure) {
  *procedure = [](Movie movie, std::int16_t message, std::int16_t operation, Fixed done, Word instance) {
    EXPECT_TRUE(isOpenInstance(instance));
    return hear(movie, message, operation, done, &shown);
  };
  return noErr;
}
constexpr ComponentOperation operations[] = {{ProgressGetMovieProcSelector, receiveCall<getMovieProc>}};

class Progress : public testing::Test {
 protected:
  Progress() { SetMovieProgressProc(movie, hear, &client); }

  StoppedClock clock;
  TestMovie movie;
  Client client;
};

}  // namespace

TEST_F(Progress, IsReportedNowAndThen) {
  ASSERT_EQ(InitProgressProc_priv(movie, progressCopy, 1000), noErr);
  EXPECT_EQ(InitProgressProc_priv(movie, progressCopy, 5), paramErr) << "the other one goes on";
  EXPECT_EQ(CallKMProgressProc(movie, 100), noErr);
  EXPECT_EQ(client.heard, "") << "it may soon be over";
  clock.advance(1.6);
  // Amounts add up: 200 at 1.6 seconds opens the display, 300 at 1.8 is left out, 400 at 2.0 is
  // told and 500 at 2.2 is left out again.
  for (int i = 0; i < 4; ++i) {
    CallKMProgressProc(movie, 100);
    clock.advance(0.2);
  }
  EXPECT_EQ(client.heard, "open 20 40 ");
  EXPECT_EQ(client.operation, progressCopy);
  // Closing tells 100 percent first, though only 500 of 1000 was counted.
  CloseProgressProc_priv(movie);
  EXPECT_EQ(client.heard, "open 20 40 100 close ");
}

TEST_F(Progress, OfWhatIsNearlyDoneIsNotShown) {
  // After two seconds 600 of 1000 is done, so little is left to wait for; a total of 0 has no
  // fraction to tell. What was never opened gets no close either.
  for (const std::int64_t amount : {1000, 0}) {
    EXPECT_EQ(InitProgressProc_priv(movie, progressCut, amount), noErr);
    clock.advance(2);
    EXPECT_EQ(CallKMProgressProc(movie, 600), noErr);
    CloseProgressProc_priv(movie);
    EXPECT_EQ(client.heard, "");
  }
}

TEST_F(Progress, ClientsCanStopTheOperation) {
  // A total beyond 32 bits, of which four steps of 1 are next to nothing, so the operation never
  // counts as nearly done.
  EXPECT_EQ(InitProgressProc_priv(movie, progressFlatten, std::int64_t{1} << 40), noErr);
  // Here -128 comes back as -2019 and 1 as no error, while -36 and 256 pass unchanged. An error
  // does not end the progress: the next turn asks the client again.
  const std::pair<OSErr, OSErr> cases[] = {{-128, -2019}, {-36, -36}, {1, noErr}, {256, 256}};
  for (const auto& [answer, expected] : cases) {
    client.answer = answer;
    clock.advance(2);
    EXPECT_EQ(CallKMProgressProc(movie, 1), expected);
  }
  CloseProgressProc_priv(movie);
}

// It may keep what it knows of a movie by that one.
TEST_F(Progress, OfACopyIsToldAsThatOfTheClientsMovie) {
  const TestMovie copy;
  static Movie heard = nullptr;
  const auto note = [](Movie told, std::int16_t, std::int16_t, Fixed, Word) {
    heard = told;
    return OSErr{noErr};
  };
  {
    // While this object lives, the copy's progress goes to note under the other movie. Its end
    // takes the procedure away, so the scope must close before the last check.
    const MovieProgressFor told(copy, movie, note, nullptr);
    ASSERT_EQ(InitProgressProc_priv(copy, progressFlatten, 1000), noErr);
    clock.advance(2);
    EXPECT_EQ(CallKMProgressProc(copy, 100), noErr);
    CloseProgressProc_priv(copy);
  }
  EXPECT_EQ(heard, Movie{movie});
  EXPECT_EQ((*Movie{copy})->progress.procedure, nullptr);
}

// What the procedure uses is freed then.
TEST_F(Progress, IsToldToNobodyAfterTheMovieWasDisposedOf) {
  FileProgress ofExporter{hear, &client, nullptr, movie};
  {
    // The calls below still use the movie after DisposeMovie, so it is held until the scope ends.
    const MovieInUse operation(movie);
    ASSERT_EQ(InitProgressProc_priv(movie, progressFlatten, 1000), noErr);
    clock.advance(2);
    EXPECT_EQ(CallKMProgressProc(movie, 100), noErr);
    std::thread([this] { DisposeMovie(movie); }).join();
    // Another report would be due by now, so the silence comes from the disposal and not from the
    // clock.
    clock.advance(2);
    EXPECT_EQ(CallKMProgressProc_priv(movie, 100), noErr);
    EXPECT_EQ(convertFileProgress(movie, progressUpdate, progressExport, 0x8000, &ofExporter), noErr);
    CloseProgressProc_priv(movie);
  }
  EXPECT_EQ(client.heard, "open 10 ");
}

TEST_F(Progress, CanBeShownByAComponent) {
  removeUsualComponents('prog');
  const Component component = RegisterComponent({{'prog', 'test', 'test'}, 1, "Progress", operations});
  SetMovieProgressProc(movie, defaultMovieProgress, 0);
  EXPECT_EQ(InitProgressProc_priv(movie, progressCopy, 100), noErr);
  clock.advance(2);
  CallKMProgressProc(movie, 10);
  EXPECT_EQ(CountComponentInstances(component), 1);
  CloseProgressProc_priv(movie);
  EXPECT_EQ(std::exchange(shown.heard, ""), "open 10 100 close ");
  EXPECT_EQ(CountComponentInstances(component), 0);

  FileProgress file{defaultMovieProgress, nullptr, nullptr, movie};
  // Only the update turns 0x8000, one half, into a number: 50. The instance used here is closed
  // again by the last message.
  for (const std::int16_t message : {progressOpen, progressUpdate, progressClose}) {
    EXPECT_EQ(convertFileProgress(movie, message, progressCopy, 0x8000, &file), noErr);
  }
  EXPECT_EQ(shown.heard, "open 50 close ");
  EXPECT_EQ(CountComponentInstances(component), 0);
  UnregisterComponent(component);
  EXPECT_EQ(InitProgressProc_priv(movie, progressCopy, 100), noErr);
  clock.advance(2);
  EXPECT_EQ(CallKMProgressProc(movie, 10), noErr) << "nothing shows it now";
  CloseProgressProc_priv(movie);
}
