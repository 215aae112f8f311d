// Reading lists needs the XML parser: without expat this file is left out.
#include "foundation/lists/list_items.h"
#include "kinemo/xml_document.h"
#include "tests/foundation/list_support.h"

namespace {

class ListReader : public ElementLists {
 protected:
  OSErr read(const std::string& xml, std::int16_t index = 1) {
    return KMListReadFromXML_priv(static_cast<std::uint32_t>(xml.size()), xml.data(), &root, index);
  }
};

std::string repeated(const char* text, int count) {
  std::string result;
  for (int i = 0; i < count; ++i) result += text;
  return result;
}

}  // namespace

TEST_F(ListReader, ReadsWhatWasWritten) {
  // The flags set how a list treats its text: the tests below use 1 for text beside children, 2
  // for blanks and 4 for positions.
  for (const std::uint32_t flags : {0, 1, 2, 4, 7}) {
    renew(flags);
    add(root, "a", "x & \"y\" <z> '\x8E\x8F'");  // neither UTF-8 nor ASCII
    KMListElement b = add(root, "b");
    ASSERT_EQ(KMListInsertNewAttribute_priv(&b, "one", 0, nullptr), 0);
    add(add(b, "c"), "d", "  ");
    add(root, "e", "two\rlines");
    const std::string before = xml();
    // The list has three elements, so index 4 puts the new ones behind them and the result is the
    // same text twice.
    ASSERT_EQ(read(before, 4), 0);
    if (flags == 7) continue;
    EXPECT_EQ(xml(), before + before) << flags;
  }
}

TEST_F(ListReader, KeepsTextOrChildren) {
  const struct {
    const char* xml;
    const char* kept;
    const char* keptWithText;
  } cases[] = {
      {"<a>one<b/>two</a>", "<a>one</a>\r", "<a>one<b></b>two</a>\r"},
      {"<a>one<b/>two<c/></a>", "<a>\r\t<c></c>\r</a>\r", "<a>one<b></b>two<c></c></a>\r"},
      {"<a><b/>two</a>", "<a>\r\t<b></b>\r</a>\r", "<a><b></b>two</a>\r"},
      {"<a> \n <b/>\n</a>", "<a>\r\t<b></b>\r</a>\r", "<a>\r\t<b></b>\r</a>\r"},
      {"<a>t<kmlist><b/></kmlist></a>", "<a>t</a>\r", "<a>t</a>\r"},
      {"<kmlist><a/></kmlist><c/>", "<c></c>\r", "<c></c>\r"},
  };
  // Without flags an element keeps either text or children: of one<b/>two only "one" stays, but a
  // later child such as <c/> takes the place of the text. With flag 1 both remain. A kmlist inside
  // the text is dropped with its contents.
  for (const auto& c : cases) {
    renew(0);
    ASSERT_EQ(read(c.xml), 0);
    EXPECT_EQ(xml(), c.kept) << c.xml;
    renew(1);
    ASSERT_EQ(read(c.xml), 0);
    EXPECT_EQ(xml(), c.keptWithText) << c.xml;
  }
  // Flag 2 also keeps the blanks that flag 1 alone leaves out.
  renew(3);
  ASSERT_EQ(read("<a> <b/> </a>"), 0);
  EXPECT_EQ(xml(), "<a> <b></b> </a>\r");
}

TEST_F(ListReader, NotesPositionsWhenAsked) {
  renew(5);
  ASSERT_EQ(read("<a><b c='d'/>text</a>"), 0);
  const AtomView view(list);
  const auto position = [&](KMAtom atom) {
    return +*reinterpret_cast<Big<std::uint32_t>*>(view.contents(firstChildOfType(view, atom, 'spos')));
  };
  // Counted with the 9 bytes that are put in front.
  const KMAtom b = at("a.b").atom;
  // In the text <b begins at 3, and 3 + 9 is 12. Its attribute has the position of the tag, not
  // its own.
  EXPECT_EQ(position(at("a").atom), 9u);
  EXPECT_EQ(position(b), 12u);
  EXPECT_EQ(position(firstChildOfType(view, b, 'attr')), 12u);
  EXPECT_EQ(position(at("a.2").atom), 12u);  // where the contents of <a> begin
}

TEST_F(ListReader, AFailureLeavesTheListAsItWas) {
  add(root, "a", "text");
  const std::string before = textOf(list);
  const struct {
    std::string xml;
    std::int16_t index;
    OSErr error;
  } cases[] = {
      {"", 1, -50},
      {"<b>", 1, invalidXMLErr},
      {"<b/></kmlist><kmlist>", 1, invalidXMLErr},
      {repeated("<b>", 513) + repeated("</b>", 513), 1, invalidXMLErr},
      {repeated("<b/>", 32768), 1, -50},
      {"<b/>", 3, -2104},
      {"<b/>", 0, -50},
  };
  // Most cases fail only after some elements could have been read, so the comparison shows that no
  // part of them stays.
  for (const auto& c : cases) {
    EXPECT_EQ(read(c.xml, c.index), c.error) << c.xml.substr(0, 30);
    ASSERT_EQ(textOf(list), before);
  }
  KMListElement a = at("a");
  // The element a holds text, so it cannot take children.
  EXPECT_EQ(KMListReadFromXML_priv(4, "<b/>", &a, 1), atomHoldsData);
  // The size plus the 9 bytes in front does not fit into 32 bits and would wrap around to 1. It is
  // refused before the text in a is even considered.
  EXPECT_EQ(KMListReadFromXML_priv(0xFFFFFFF8, "<b/>", &a, 1), memFullErr);
  EXPECT_EQ(textOf(list), before);
  // 512 levels are the deepest that is accepted; 513 failed above.
  EXPECT_EQ(read(repeated("<b>", 512) + repeated("</b>", 512)), 0);
}
