/*
 * Checks the decision about what to do when an answer has ended: ask again and for which bytes,
 * pause, or give up with an error. Each row of a table holds what has arrived, what is known of
 * the server, how the last answer ended and which byte somebody waits for. nextStep is called once
 * for each row, and all fields of its result are compared. Rows that begin with dots vary the one
 * before.
 */
#include "components/http_data_handler/next_step.h"

#include <gtest/gtest.h>

#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"

TEST(NextStep, FollowsFromWhatIsThereAndHowTheServerHasBehaved) {
  // 1,000 bytes, of which some are there, and a reader who misses others.
  constexpr Parts no = Parts::notPromised, promised = Parts::promised, sent = Parts::sent,
                  refused = Parts::refused, all = Parts::allOrNothing;
  // Each end carries its own error, and giving up usually reports that one. Repeated breaks at one
  // place are different: they become transferFailed instead of ioErr.
  constexpr AnswerEnd complete{AnswerEnd::complete, noErr}, broken{AnswerEnd::broken, ioErr},
      nobodyThere{AnswerEnd::nobodyThere, ioErr}, gone{AnswerEnd::refused, fnfErr},
      failed{AnswerEnd::failed, dskFulErr};
  Stretches nothing, start, ends;
  start.add(0, 300);
  // With both ends there, the gap runs from 300 to 800, so a request made inside it has to stop at
  // 800.
  ends = start;
  ends.add(800, 1000);
  const struct {
    const char* what;
    const Stretches& there;
    Parts parts;
    std::int64_t askedFrom;
    AnswerEnd last;
    std::int64_t wanted;
    Next next;
    // Comes last and has a default, so that only rows about repeated ends at one place need to
    // give it.
    int endsHere = 0;
  } cases[] = {
      {"the beginning", nothing, no, 0, complete, -1, {Next::ask, 0, -1, no}},
      {"... comes first", nothing, sent, 0, complete, 900, {Next::ask, 0, -1, sent}},
      {"the rest", start, promised, 0, complete, -1, {Next::ask, 300, -1, promised}},
      {"the gap", ends, sent, 800, complete, -1, {Next::ask, 300, 800, sent}},
      {"what somebody needs", start, sent, 0, complete, 700, {Next::ask, 700, -1, sent}},
      {"... up to what is there", ends, sent, 0, complete, 700, {Next::ask, 700, 800, sent}},
      {"what comes soon anyway", start, sent, 0, complete, 350, {Next::ask, 300, -1, sent}},
      {"what is there meanwhile", ends, sent, 0, complete, 900, {Next::ask, 300, 800, sent}},
      {"what cannot be had alone", start, no, 0, complete, 700, {Next::ask, 300, -1, no}},
      {"a break", start, no, 0, broken, -1, {Next::pause, 0, -1, no}},
      {"a break where the last two were",
       start,
       no,
       300,
       broken,
       -1,
       {Next::giveUp, 0, -1, no, transferFailed},
       3},
      {"nobody where two have broken off", start, no, 300, nobodyThere, -1, {Next::pause, 0, -1, no}, 3},
      {"nobody", nothing, no, 0, nobodyThere, -1, {Next::pause, 0, -1, no}},
      {"a part that is refused", start, promised, 700, gone, 700, {Next::ask, 300, -1, refused}},
      {"... and the rest too", start, refused, 300, gone, 700, {Next::ask, 0, -1, all}},
      {"... and all of it", start, all, 0, gone, 700, {Next::giveUp, 0, -1, all, fnfErr}},
      {"a break in all of it", ends, all, 0, complete, 700, {Next::ask, 0, -1, all}},
      {"nothing", nothing, no, 0, gone, -1, {Next::giveUp, 0, -1, no, fnfErr}},
      {"no rest", start, promised, 300, gone, -1, {Next::giveUp, 0, -1, promised, fnfErr}},
      {"no room", start, sent, 300, failed, 700, {Next::giveUp, 0, -1, sent, dskFulErr}},
  };
  for (const auto& each : cases) {
    const KnownData known{"http://a.example", each.askedFrom, 1000, "\"1\"", false, "", each.parts};
    // The 100 is the same for all rows. With 300 bytes there, a reader at 350 is 50 away and the
    // request starts at 300; one at 700 is 400 away and is asked for directly.
    const Next next = nextStep(known, each.last, {each.there, each.wanted, 100, each.endsHere});
    EXPECT_EQ(next.kind, each.next.kind) << each.what;
    EXPECT_EQ(next.start, each.next.start) << each.what;
    EXPECT_EQ(next.end, each.next.end) << each.what;
    EXPECT_EQ(next.parts, each.next.parts) << each.what;
    EXPECT_EQ(next.error, each.next.error) << each.what;
  }
}
