/*
 * Checks how the head of an HTTP answer, together with what is already known about the data,
 * decides what happens next: take the bytes, use the kept ones, ask elsewhere or later, or refuse
 * with an error. Small helpers build the heads, and one table pairs each head with known data and
 * the expected kind, error and address. A single loop hands every row to meaningOf and compares
 * all three results, so a new rule needs only a new row.
 */
#include "components/http_data_handler/answer_meaning.h"

#include <gtest/gtest.h>

#include "kinemo/error_numbers.h"

namespace {

AnswerHead headOf(int status, const std::string& tag = "", const std::string& address = "") {
  AnswerHead head;
  head.status = status;
  head.tag = tag;
  head.address = address;
  return head;
}
// A 206 answer with the place where its bytes start and the size of the whole: partOf(500, 1000)
// is the data from byte 500 on, of 1000.
AnswerHead partOf(std::int64_t start, std::int64_t size, const std::string& tag = "") {
  AnswerHead head = headOf(206, tag);
  head.rangeStart = start;
  head.fullSize = size;
  return head;
}
AnswerHead dated(const std::string& date, std::int64_t length) {
  AnswerHead head = headOf(200);
  head.date = date;
  head.length = length;
  return head;
}

}  // namespace

// What servers in tests seldom answer.
TEST(AnswerMeaning, FollowsFromTheHeadAndFromWhatIsThere) {
  using Meaning = AnswerMeaning;
  // The text behind the two numbers is a tag or a date. In half, the numbers are the 500 bytes
  // already there and the full size of 1000. The last address is the one to go back to when the
  // first stops answering.
  const KnownData nothing{"https://a.example/films/one.mov"}, kept{nothing.url, 0, -1, "", true};
  const KnownData half{nothing.url, 500, 1000, "\"1\"", false, nothing.url};
  const KnownData halfByDate{nothing.url, 500, 1000, "Monday"};
  const KnownData halfFromElsewhere{"https://b.example/?until=noon", 500, 1000, "\"1\"", false, nothing.url};
  // Not const like the others, since its flag is set afterwards. With it, a redirect may go to
  // https on the same host, but not to another port or server.
  KnownData onSite{"http://a.example/films/one.mov"};
  onSite.staysOnSite = true;
  const struct {
    const char* what;
    AnswerHead head;
    const KnownData& known;
    Meaning::Kind kind;
    // Rows that end with the kind expect noErr, which is 0, and an empty address, and the loop
    // checks these as well.
    OSErr error;
    std::string address;
  } cases[] = {
      {"all", headOf(200), nothing, Meaning::take},
      {"not modified", headOf(304), kept, Meaning::useKept},
      {"not modified, though nobody asked", headOf(304), nothing, Meaning::refuse, ioErr},
      {"a path", headOf(301, "", "/b c"), nothing, Meaning::askThere, noErr, "https://a.example/b%20c"},
      {"a name", headOf(307, "", "two.mov"), nothing, Meaning::askThere, noErr,
       "https://a.example/films/two.mov"},
      {"where others can change it", headOf(302, "", "http://a.example/"), nothing, Meaning::refuse, permErr},
      {"where no server is asked", headOf(302, "", "file:///etc/hosts"), nothing, Meaning::refuse, ioErr},
      {"a safe address", headOf(301, "", "https://A.example/"), onSite, Meaning::askThere, noErr,
       "https://A.example/"},
      {"another port, which no rule allows", headOf(301, "", "http://a.example:8080/"), onSite,
       Meaning::refuse, refusedByPolicy},
      {"another server, which no rule allows", headOf(301, "", "//b.example/"), onSite, Meaning::refuse,
       refusedByPolicy},
      {"packed",
       [] {
         // Apart from the flag this is the head of the first row, which is taken, so the flag
         // alone causes the refusal.
         AnswerHead head = headOf(200);
         head.isPacked = true;
         return head;
       }(),
       nothing, Meaning::refuse, ioErr},
      {"gone", headOf(410), half, Meaning::refuse, fnfErr},
      {"no longer there", headOf(403), halfFromElsewhere, Meaning::askThere, noErr, nothing.url},
      {"not for everybody", headOf(403), nothing, Meaning::refuse, permErr},
      {"broken", headOf(500), nothing, Meaning::refuse, ioErr},
      {"busy", headOf(503), half, Meaning::askLater, ioErr},
      {"asked too often", headOf(429), half, Meaning::askLater, ioErr},
      {"nothing behind what is there",
       [] {
         // The size told equals the 500 bytes that are there, so nothing is missing, although 1000
         // were expected. A 416 without a size, as in the next row, is refused.
         AnswerHead head = headOf(416);
         head.fullSize = 500;
         return head;
       }(),
       half, Meaning::allIsThere},
      {"nothing there of other data", headOf(416), half, Meaning::refuse, ioErr},
      {"the rest", partOf(500, 1000), half, Meaning::take},
      {"the rest of other data", partOf(500, 1000, "\"2\""), half, Meaning::refuse, ioErr},
      {"the rest of longer data", partOf(500, 1001), half, Meaning::refuse, ioErr},
      {"all again", headOf(200, "\"1\""), half, Meaning::take},
      {"all again by its date", dated("Monday", 1000), halfByDate, Meaning::take},
      {"the same date, another size", dated("Monday", 999), halfByDate, Meaning::refuse, ioErr},
      {"all of something", headOf(200), half, Meaning::refuse, ioErr},
  };
  for (const auto& each : cases) {
    const Meaning meaning = meaningOf(each.head, each.known);
    EXPECT_EQ(meaning.kind, each.kind) << each.what;
    EXPECT_EQ(meaning.error, each.error) << each.what;
    EXPECT_EQ(meaning.address, each.address) << each.what;
  }
}
