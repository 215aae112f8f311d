/*
 * Drives an XML parser component through its C calls and checks both ways it can report a text: as
 * events passed to handlers, and as a document tree. The fixture opens a new parser for each test,
 * and its helper wraps a string as a data reference before parsing. Handlers find their listener
 * through the reference value set on the parser, which joins what it hears into one string for
 * comparison. A tree that was made goes back to the parser that made it.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <string>

#include "host/components.h"
#include "host/memory.h"
#include "kinemo/calls/xml_parser.h"
#include "kinemo/data_references.h"
#include "kinemo/library.h"
#include "kinemo/xml_document.h"
#include "tests/support/host_folder.h"

namespace {

class XMLParser : public testing::Test {
 protected:
  XMLParser() { EXPECT_EQ(OpenADefaultComponent('pars', 'xml ', parser.out()), 0); }

  // A reference of type 'hndl' is a handle whose contents are another handle, so the text is
  // wrapped twice: first its bytes, then the handle that holds them. Both belong to this call and
  // end with it, while the tests go on reading the document.
  ComponentResult parse(const std::string& xml, std::uint32_t flags, XMLDocument** document) {
    OwnedHandle text, reference;
    EXPECT_EQ(QRMemPtrToHand(xml.data(), text.out(), static_cast<Size>(xml.size())), 0);
    Handle inner = text;
    EXPECT_EQ(QRMemPtrToHand(&inner, reference.out(), sizeof inner), 0);
    return XMLParseDataRef(parser, reference, 'hndl', flags, document);
  }

  OwnedInstance parser;
};

// What the handlers heard, as one text.
struct Heard {
  std::string text;
  // Every handler returns this, so a test can break off a parse by setting it to something other
  // than 0.
  ComponentResult answer = 0;

  ComponentResult add(std::string what, const char** attributes) {
    text += what;
    // Attributes come as name, value, name, value and a closing null, hence the step of two. End
    // tags and texts pass no array at all, which the first condition lets through.
    for (; attributes && *attributes; attributes += 2) {
      text += std::string(" ") + attributes[0] + "=" + attributes[1];
    }
    text += ";";
    return answer;
  }
};

ComponentResult hearStart(const char* name, const char** attributes, Word heard) {
  return heard.to<Heard*>()->add(name, attributes);
}
ComponentResult hearEnd(const char* name, Word heard) {
  return heard.to<Heard*>()->add("/" + std::string(name), nullptr);
}
ComponentResult hearInstruction(const char* target, const char** attributes, Word heard) {
  return heard.to<Heard*>()->add("?" + std::string(target), attributes);
}

// The mark is a template argument, so that each use is a plain function of its own with the
// signature the parser wants, and no state is needed to tell the handlers apart.
template <char mark>
ComponentResult hearText(const char* text, Word heard) {
  return heard.to<Heard*>()->add(mark + std::string(text), nullptr);
}
template <char mark>
ComponentResult hearDocument(Word heard) {
  return heard.to<Heard*>()->add(std::string(1, mark), nullptr);
}

}  // namespace

TEST_F(XMLParser, MayBeClosedByItsHandlers) {
  // Static, because a lambda that becomes a plain function pointer can capture nothing.
  static int elements = 0;
  const auto close = [](const char*, const char**, Word open) -> ComponentResult {
    ++elements;
    // This closes the parser in the middle of its own parse. The next line puts a new instance,
    // which has no handlers, into the same variable, so the next call closes that one.
    open.to<OwnedInstance*>()->reset();
    return OpenADefaultComponent('pars', 'xml ', open.to<OwnedInstance*>()->out());  // in its place
  };
  XMLParseSetEventParseRefCon(parser, &parser);
  XMLParseSetStartElementHandler(parser, +close);
  EXPECT_EQ(parse("<a><b/><b/></a>", xmlParseEvents, nullptr), 0);
  // One start for a and two for b: the parse that is under way keeps its handlers although its
  // instance was closed at the first element.
  EXPECT_EQ(elements, 3);
}

TEST_F(XMLParser, TellsItsHandlersOfTexts) {
  Heard heard;
  XMLParseSetEventParseRefCon(parser, &heard);
  XMLParseSetStartElementHandler(parser, hearStart);
  XMLParseSetStartDocumentHandler(parser, hearDocument<'('>);
  XMLParseSetEndDocumentHandler(parser, hearDocument<')'>);
  XMLParseSetCharDataHandler(parser, hearText<'='>);
  XMLParseSetCommentHandler(parser, hearText<'!'>);
  const std::string xml = "<a>one &amp; <!--two--><b>three</b><![CDATA[<four>]]></a>";
  EXPECT_EQ(parse(xml, xmlParseEvents, nullptr), 0);
  // The entity joins the text around it, so "one &amp; " is one event, while the comment splits
  // the text. Without a handler of its own, CDATA goes to the one for character data. End tags
  // leave no trace because no handler is set for them.
  EXPECT_EQ(heard.text, "(;a;=one & ;!two;b;=three;=<four>;);");
  XMLParseSetCDataHandler(parser, hearText<'#'>);
  heard = {};
  EXPECT_EQ(parse(xml, xmlParseEvents, nullptr), 0);
  EXPECT_EQ(heard.text, "(;a;=one & ;!two;b;=three;#<four>;);");
  heard = {};
  // A lone byte E9 is no valid UTF-8. It must reach the handlers as the same byte.
  EXPECT_EQ(parse("<a>\xE9<!--\xE9--></a>", xmlParseEvents, nullptr), 0);
  EXPECT_EQ(heard.text, "(;a;=\xE9;!\xE9;);") << "in an encoding that nobody names";
}

TEST_F(XMLParser, TellsItsHandlers) {
  Heard heard;
  EXPECT_EQ(XMLParseSetEventParseRefCon(parser, &heard), 0);
  EXPECT_EQ(XMLParseSetStartElementHandler(parser, hearStart), 0);
  EXPECT_EQ(XMLParseSetEndElementHandler(parser, hearEnd), 0);
  EXPECT_EQ(XMLParseSetPreprocessInstructionHandler(parser, hearInstruction), 0);
  const std::string xml =
      "<?xml version='1.0'?>\n<?kinemo type=\"a/b\" more='&amp;'?><?other no attributes?>\n<a "
      "b='c'>x<d/></a>";
  EXPECT_EQ(parse(xml, xmlParseEvents, nullptr), 0);
  // The XML declaration is not reported as an instruction. Values in kinemo are split and decoded
  // like attributes, whereas the words in other form no pairs and are dropped.
  EXPECT_EQ(heard.text, "?kinemo type=a/b more=&;?other;a b=c;d;/d;/a;");
  // The listener stays at its address, so the parser still finds it. Its first answer is now -128,
  // which ends the parse after one event and becomes the result.
  heard = {"", -128};
  EXPECT_EQ(parse(xml, xmlParseEvents, nullptr), userCanceledErr);
  EXPECT_EQ(heard.text, "?kinemo type=a/b more=&;");
}

TEST_F(XMLParser, MakesDocumentsWithDeclaredNames) {
  // These go in as wishes and come back as identifiers: 'list' and 7 are kept, while 0 asks the
  // parser to choose, which gives 1 for m.
  std::int32_t element = 'list', attribute = 7, free = 0;
  ASSERT_EQ(XMLParseAddElement(parser, "a", 0, &element, 0), 0);
  ASSERT_EQ(XMLParseAddAttribute(parser, element, 0, "n", &attribute), 0);
  ASSERT_EQ(XMLParseAddAttributeValueKind(parser, element, attribute, xmlNumberValue, 0), 0);
  ASSERT_EQ(XMLParseAddAttribute(parser, element, 0, "m", &free), 0);
  EXPECT_EQ(free, 1);
  EXPECT_EQ(XMLParseAddAttribute(parser, 'none', 0, "m", &free), paramErr);
  XMLDocument* document = nullptr;
  ASSERT_EQ(
      parse("<a n='-12' m='t' o='u'>one&#32;<![CDATA[<two>]]><n n='1'/></a>", xmlParseDocument, &document),
      0);
  const XMLElement& root = document->root;
  EXPECT_EQ(root.id, 'list');
  const struct {
    std::int32_t id, number;
    // In order: n is declared as a number, so -12 is parsed beside its text; m has no value kind,
    // so its number stays 0; o is undeclared and gets -1.
    std::string value;
  } expected[] = {{7, -12, "-12"}, {1, 0, "t"}, {-1, 0, "u"}};
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(+root.attributes[i].id, expected[i].id);
    EXPECT_EQ(+root.attributes[i].number, expected[i].number);
    EXPECT_EQ(root.attributes[i].value, expected[i].value);
  }
  // An attribute with identifier 0 ends the list, as a content of kind 0 ends the contents below.
  EXPECT_EQ(+root.attributes[3].id, 0);
  // Plain text, the character reference and CDATA that follow each other become one content.
  EXPECT_STREQ(root.contents[0].text, "one <two>");
  EXPECT_EQ(root.contents[1].element.id, undeclaredXMLName);
  // The name n was declared for the element a alone, so on the element n it counts as undeclared.
  EXPECT_EQ(+root.contents[1].element.attributes[0].id, undeclaredXMLName);
  EXPECT_EQ(root.contents[2].kind, 0);
  EXPECT_EQ(XMLParseDisposeXMLDoc(parser, document), 0);
}

TEST_F(XMLParser, SaysWhatIsWrong) {
  XMLDocument* document = nullptr;
  EXPECT_EQ(parse("<a>\n<b>\n</a>", xmlParseDocument, &document), invalidXMLErr);
  EXPECT_EQ(document, nullptr);
  std::int32_t line = 0;
  Str255 text;
  EXPECT_EQ(XMLParseGetDetailedParseError(parser, &line, text), 0);
  EXPECT_EQ(line, 3);
  // A Pascal string: the first byte holds the length and the characters follow without a
  // terminator.
  EXPECT_EQ(std::string(reinterpret_cast<char*>(text + 1), text[0]), "mismatched tag");
  // Nothing outside the text is ever read.
  EXPECT_EQ(
      parse("<!DOCTYPE a [<!ENTITY e SYSTEM 'file:///etc/passwd'>]><a>&e;</a>", xmlParseDocument, &document),
      0);
  // The external entity is skipped without an error, and an element with nothing in it has a null
  // pointer here, not an empty list.
  EXPECT_EQ(document->root.contents, nullptr);
  EXPECT_EQ(XMLParseDisposeXMLDoc(parser, document), 0);
  EXPECT_EQ(XMLParseDataRef(parser, nullptr, 'hndl', 0, nullptr), paramErr);
}

TEST_F(XMLParser, ReadsFiles) {
  EnterMovies();
  const auto path = (scratchFolder() / "list.xml").string();
  // The stream is a temporary, so the file is written and closed by the end of this statement,
  // before the parser opens it.
  std::ofstream(path) << "<a>text</a>";
  OwnedHandle reference;
  OSType type = 0;
  ASSERT_EQ(KMNewDataReferenceFromFullPath(path.c_str(), static_cast<std::uint32_t>(path.size()),
                                           posixPathStyle, 0, reference.out(), &type),
            0);
  XMLDocument* document = nullptr;
  ASSERT_EQ(XMLParseDataRef(parser, reference, type, xmlParseDocument, &document), 0);
  EXPECT_STREQ(document->root.contents[0].text, "text");
  EXPECT_EQ(XMLParseDisposeXMLDoc(parser, document), 0);
  std::filesystem::remove(path);
  // The reference itself is still valid, but its file is gone, so the parse has to fail.
  EXPECT_NE(XMLParseDataRef(parser, reference, type, xmlParseDocument, &document), 0);
  ExitMovies();
}
