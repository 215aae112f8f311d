/*
 * Checks which announcement the parser picks from an XML text, what it takes from it and what it
 * refuses. The fixture first sets up what the conditions ask for: the vendor's resources, the
 * selector 'test' with the value 0x00020000 and an empty log. Each text goes through parse, which
 * leaves the outcome in the shared result; holds wraps a single condition into a complete text and
 * tells whether it was met. Some tests read the log too, as it tells why an announcement was taken
 * or passed over.
 */
#include "update/checks/announcements.h"

#include <gtest/gtest.h>

#include <fstream>

#include "host/system.h"
#include "kinemo/library.h"
#include "tests/support/host_folder.h"
#include "tests/update/vendor.h"
#include "update/texts.h"

namespace {

class Announcements : public testing::Test {
 protected:
  Announcements() {
    writeVendorResources("", "https://vendor.example https://vendor.example/get");
    SetGestaltValue('test', 0x00020000);
    // Opening the file empties it, so that a test does not find the messages of an earlier one.
    // The path is ready here although it is declared further down, as members are initialized
    // before the body runs.
    std::ofstream(logPath) << "";
    EnterMovies();
  }
  ~Announcements() override { ExitMovies(); }

  // The result is not reset between calls. A test that parses several texts relies on the parser
  // to set announces anew each time.
  OSErr parse(const std::string& xml) {
    OwnedHandle text;
    EXPECT_EQ(makeTextHandle(xml, text.out()), noErr);
    return parseKMAnnouncementXML(text, &result);
  }
  // The announcement has no message, which does not matter here: only the condition decides about
  // announces.
  bool holds(const std::string& condition) {
    EXPECT_EQ(parse("<kmannouncement check_id='1'><announcement><announce_if>" + condition +
                    "</announce_if></announcement></kmannouncement>"),
              noErr)
        << condition;
    return result.announces;
  }

  const std::filesystem::path logPath = scratchFolder() / "halden/System/Library/Kinemo/kmupdate.log";
  AnnouncementResult result;
};

}  // namespace

// The first announcement asks for a selector that is not there and fails. The second has no
// condition and is taken, and the third is not even looked at, so the log does not mention it.
TEST_F(Announcements, TheFirstThatIsMeantCounts) {
  EXPECT_EQ(
      parse(
          "<kmannouncement check_id='2f'>"
          "<announcement><announce_if><gestalt selector='none'/></announce_if><message "
          "text='one'/></announcement>"
          "<announcement><message text='two' ok='Get It' cancel='Later' url_link='https://vendor.example/a'/>"
          "</announcement><announcement><message text='three'/></announcement></kmannouncement>"),
      noErr);
  EXPECT_TRUE(result.announces);
  // The number is read as hexadecimal, without a prefix.
  EXPECT_EQ(result.checkID, 0x2F);
  EXPECT_EQ(result.message + u"|" + result.firstButton + u"|" + result.secondButton, u"two|Get It|Later");
  EXPECT_EQ(result.link, "https://vendor.example/a");
  const std::string log = contentsOf(logPath);
  EXPECT_NE(log.find("Announcement #1 is NOT valid, toss it!"), log.npos) << log;
  EXPECT_NE(log.find("Announcement #2 is valid, use it!"), log.npos) << log;
  EXPECT_EQ(log.find("#3"), log.npos) << log;
}

// Character references and plain UTF-8 both end up as UTF-16: 246 is ö, 20013 is 中, and the bytes
// 303 226 are Ö. They are written in octal because a hexadecimal escape would take the letters f
// after it as further digits.
TEST_F(Announcements, DialogsCanShowTheirTexts) {
  EXPECT_EQ(parse("<kmannouncement check_id='1'><announcement><message text='Zw&#246;lf &#20013;' "
                  "ok='\303\226ffnen'/></announcement></kmannouncement>"),
            noErr);
  EXPECT_EQ(result.message + u"|" + result.firstButton, u"Zwölf 中|Öffnen");
}

TEST_F(Announcements, ConditionsCompareWhatIsHere) {
  // 'test' is 0x00020000. Escapes in a selector are resolved, so t%65st is 'test' too. The mask
  // FFFF leaves 0 of the value, which equals 0. Numbers are hexadecimal without 0x, so 0x20000
  // does not match. What is missing passes only with a default of exactly 'true', and of two
  // conditions both have to hold.
  const struct {
    const char* condition;
    bool holds;
  } cases[] = {
      {"<gestalt selector='test'/>", true},
      {"<gestalt selector='t%65st' op='GE' value='00010000'/>", true},
      {"<gestalt selector='test' op='lt' value='00010000'/>", false},
      {"<gestalt selector='test' op='NE' value='00020000'/>", false},
      {"<gestalt selector='test' op='other' value='00020000'/>", true},
      {"<gestalt selector='test' mask='FFFF' value='0'/>", true},
      {"<gestalt selector='test' value='0x20000'/>", false},
      {"<gestalt selector='none' default='true'/>", true},
      {"<gestalt selector='none' default='TRUE'/>", false},
      {"<fileversion name='none' location='plug' default='true'/>", true},
      {"<fileversion name='none' location='what' op='GE' value='1'/>", false},
      {"<componentversion type='pars' subtype='xml ' op='GE' value='1'/>", true},
      {"<componentversion type='none' subtype='xml '/>", false},
      {"<gestalt selector='test'/><gestalt selector='none'/>", false},
  };
  // The cases share one fixture and so one log, in which the line below finds the message of those
  // that passed by default.
  for (const auto& each : cases) EXPECT_EQ(holds(each.condition), each.holds) << each.condition;
  EXPECT_NE(contentsOf(logPath).find("does not exist -> PASSED (default)"), std::string::npos);
}

TEST_F(Announcements, LinksLeadToTheVendor) {
  const auto link = [&](const std::string& attribute) {
    EXPECT_EQ(parse("<kmannouncement check_id='1'><announcement><message text='t' " + attribute +
                    "/></announcement></kmannouncement>"),
              noErr);
    return result.link;
  };
  // The second address that the fixture gives to the vendor's resources. It stands in for a link
  // to a host whose name only begins like the vendor's, for one to a file and for a missing one.
  const std::string page = "https://vendor.example/get";
  EXPECT_EQ(link("url_link='https://vendor.example/b?c'"), "https://vendor.example/b?c");
  EXPECT_EQ(link("url_link='https://vendor.example.evil/b'"), page);
  EXPECT_EQ(link("url_link='file:///etc/passwd'"), page);
  EXPECT_EQ(link(""), page);
}

TEST_F(Announcements, ADisorderIsRefused) {
  // In turn: no number, a number with a prefix, zero, an announcement list within another, nested
  // announcements, a message outside of an announcement, a condition outside of announce_if, and
  // nested announce_if.
  for (const char* xml :
       {"<kmannouncement/>", "<kmannouncement check_id='0x12'/>", "<kmannouncement check_id='0'/>",
        "<kmannouncement check_id='1'><kmannouncement check_id='1'/></kmannouncement>",
        "<kmannouncement check_id='1'><announcement><announcement/></announcement></kmannouncement>",
        "<kmannouncement check_id='1'><message text='t'/></kmannouncement>",
        "<kmannouncement check_id='1'><announcement><gestalt "
        "selector='test'/></announcement></kmannouncement>",
        "<kmannouncement check_id='1'><announcement><announce_if><announce_if/></announce_if></announcement>"
        "</kmannouncement>"}) {
    EXPECT_EQ(parse(xml), badAnnouncement) << xml;
    EXPECT_FALSE(result.announces) << xml;
  }
  // What is not XML at all need not give badAnnouncement; it just must not succeed.
  EXPECT_NE(parse("this is no XML"), noErr);
  EXPECT_FALSE(result.announces);
}
