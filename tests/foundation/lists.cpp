/*
 * Checks lists that are trees of elements: how they lie in memory, how elements and attributes are
 * found, changed, copied and pasted, and how they become XML. The fixture starts each test with an
 * empty list, and an element is the list paired with an atom, where atom 0 stands for the top.
 * Contents are often compared through xml(), which also shows that a refused call has left the
 * tree as it was. Several calls overwrite the element they are given by pointer, so a test that
 * needs it later keeps a copy.
 */
#include "host/drop_error.h"
#include "host/testing/memory.h"
#include "kinemo/error_numbers.h"
#include "tests/foundation/list_support.h"

namespace {

OSType typeOf(KMListElement element, std::int32_t* size = nullptr) {
  OSType type = 0;
  EXPECT_EQ(KMListGetElementTypeAndSize_priv(&element, &type, size), 0);
  return type;
}

// Without a base the path starts at the top of the list. The result includes the closing zero that
// the library writes.
std::string pathOf(KMListElement element, bool byIndex, KMListElementRef base = nullptr) {
  OwnedHandle path(QRMemNewHandle(0));
  EXPECT_EQ(KMListGetElementPathName_priv(base, &element, byIndex, path), 0);
  return textOf(path);
}

}  // namespace

TEST_F(ElementLists, LieInAtoms) {
  OwnedContainer made;
  KMListElementRef element = nullptr;
  ASSERT_EQ(KMListNew_priv(made.out(), "n", 5, &element), 0);
  // 12 zero bytes come first, then the 'sean' atom of 0x56 = 86 bytes, which makes 98. Its three
  // children add up behind its own 20-byte header: 20 for 'data', 22 for the name "n" with its
  // zero, and 24 for the flags, 20 + 20 + 22 + 24 = 86. The type of the value, 'list', stands
  // where the other atoms have their ID, and the flags 5 are the last four bytes.
  const std::string expected(
      "\0\0\0\0\0\0\0\0\0\0\0\0"
      "\0\0\0\x56sean\0\0\0\1\0\0\0\3\0\0\0\0"
      "\0\0\0\x14"
      "datalist\0\0\0\0\0\0\0\0"
      "\0\0\0\x16name\0\0\0\1\0\0\0\0\0\0\0\0n\0"
      "\0\0\0\x18"
      "cflg\0\0\0\1\0\0\0\0\0\0\0\0\0\0\0\5",
      98);
  EXPECT_EQ(textOf(made), expected);
  EXPECT_EQ(typeOf(*element), 'list');
  EXPECT_EQ(KMListFindRootElement_priv(element), listItemNotFound);
  const float half = 0.5;
  // The same reference serves as parent and as result, so from here on it means the new child.
  ASSERT_EQ(KMListInsertNewElement_priv(element, nullptr, 0, element), 0);
  ASSERT_EQ(KMListSetElementDataAs_priv(element, 'floa', 4, &half), 0);
  // The length is given because the bytes contain zeros. 0.5 is stored with its high byte first,
  // as 3F 00 00 00, and reading it back below must give the machine's own float again.
  EXPECT_NE(textOf(made).find(std::string("datafloa\0\0\0\0\0\0\0\0\x3F\0\0\0", 20)), std::string::npos);
  float read = 0;
  EXPECT_EQ(KMListCopyElementDataToPtr_priv(element, false, 4, &read, nullptr), 0);
  EXPECT_EQ(read, half);
  EXPECT_EQ(KMListElementRefDispose_priv(element), 0);
}

TEST_F(ElementLists, AnElementHoldsChildrenOrAValue) {
  const KMListElement a = add(root, "a", "text");
  std::int32_t size = 0;
  EXPECT_EQ(typeOf(a, &size), 'str ');
  EXPECT_EQ(size, 5);
  KMListElement parent = a;
  // Index 2 is past the end, as the element has no children yet. Both refused insertions must
  // leave the text in place, which the XML below shows.
  EXPECT_EQ(KMListInsertNewElement_priv(&parent, "b", 2, nullptr), atomIndexInvalid);
  EXPECT_EQ(KMListInsertNewElement_priv(&parent, std::string(32768, 'b').c_str(), 0, nullptr), paramErr);
  EXPECT_EQ(xml(), "<a>text</a>\r");
  KMListElement both = a;
  // The first child takes the place of the text: an element has either a value or children, and
  // inserting does not fail because of the value.
  EXPECT_EQ(KMListInsertNewElement_priv(&both, "b", 0, &both), noErr);
  EXPECT_EQ(xml(), "<a>\r\t<b></b>\r</a>\r");
  char buffer[8];
  EXPECT_EQ(KMListCopyElementDataToPtr_priv(&parent, true, 8, buffer, &size), atomHasChildren);
  KMListElement b = at("a.b");
  // Set to something other than 0, so that the check below proves that the call wrote the size. An
  // element without data reads as 0 bytes and is no error.
  size = 9;
  EXPECT_EQ(KMListCopyElementDataToPtr_priv(&b, true, 8, buffer, &size), 0);
  EXPECT_EQ(size, 0);
  // 'long' is refused here, whereas the string set next on the same element is taken and removes
  // the child.
  EXPECT_EQ(KMListSetElementDataAs_priv(&parent, 'long', 4, buffer), paramErr);
  set(a, "again");
  EXPECT_EQ(xml(), "<a>again</a>\r");
  ASSERT_EQ(KMListDeleteElement_priv(&parent), 0);
  // The deleted element's atom becomes 0, the value that root has, so it must not be used as if it
  // still meant "a".
  EXPECT_EQ(parent.atom, 0);
  EXPECT_EQ(xml(), "");
}

TEST_F(ElementLists, ElementsAreFoundByNameIndexAndPath) {
  for (const char* name : {"x", "y", "x"}) add(root, name);
  add(at("x[2]"), "deep");
  // With index 0 the name has to bring its own index: "x[2]" is the third element, while a plain
  // "x" and "x[0]" are errors in the parameters. With another index the name is taken literally,
  // so "x[2]" with 1 finds nothing. Case counts, as "X" shows.
  const struct {
    const char* name;
    std::int16_t index;
    OSErr error;
    std::int16_t found;
  } names[] = {
      {"x", 2, 0, 3},      {"x[2]", 0, 0, 3}, {"y", 1, 0, 2},      {"x", 3, -2101, 0},    {"X", 1, -2101, 0},
      {"x[0]", 0, -50, 0}, {"x", 0, -50, 0},  {"x[b]", 0, -50, 0}, {"x[2]", 1, -2101, 0},
  };
  for (const auto& c : names) {
    // A failed search leaves atom 0 here, and the index asked for next then stays 0.
    KMListElement found{list, 0};
    EXPECT_EQ(KMListFindElementByName_priv(&root, c.name, c.index, &found), c.error) << c.name << c.index;
    std::int16_t index = 0;
    dropError("0 when there is none", KMListGetElementIndex_priv(&found, &index));
    EXPECT_EQ(index, c.found) << c.name << c.index;
  }
  // A path may mix indexes and names: the third child of the top, then its child "deep".
  const KMListElement deep = at("3.deep");
  EXPECT_EQ(pathOf(deep, false), std::string("x[2].deep\0", 10));
  EXPECT_EQ(pathOf(deep, true), std::string("3.1\0", 4));
  EXPECT_EQ(at("x[2].1").atom, deep.atom);
  KMListElement parent = deep;
  // Climbs in place: first to x[2], then to the top. A third step finds no parent.
  ASSERT_EQ(KMListFindParentElement_priv(&parent), 0);
  EXPECT_EQ(pathOf(deep, false, &parent), std::string("deep\0", 5));
  EXPECT_EQ(KMListFindParentElement_priv(&parent), 0);
  EXPECT_EQ(KMListFindParentElement_priv(&parent), listItemNotFound);
  // Index 0 is a wrong parameter, but an index past the end, or a step below an element without
  // children, is a failed search.
  const std::pair<const char*, OSErr> wrong[] = {
      {"x[2].deep.er", -2101}, {"0", -50}, {"4", -2101}, {"70000", -2101}, {"x[9]", -2101}};
  for (const auto& [path, error] : wrong) {
    KMListElement found{list, 0};
    EXPECT_EQ(KMListFindChildElementByPathName_priv(&root, path, &found), error) << path;
  }
  // Three elements are there already, so the first odd name becomes the fourth and is looked up as
  // "4".
  int count = 3;
  // A name that a path would have for something else is counted.
  for (const char* const name : {"a.b", "2", "z[1]"}) {
    add(root, name);
    const KMListElement odd = at(std::to_string(++count).c_str());
    EXPECT_EQ(at(pathOf(odd, false).c_str()).atom, odd.atom) << name;
  }
}

TEST_F(ElementLists, AttributesHaveNamesAndValues) {
  KMListElement a = add(root, "a", "t");
  KMListAttribute first{}, second{};
  ASSERT_EQ(KMListInsertNewAttribute_priv(&a, "one", 0, &first), 0);
  // An attribute may be made without a name and be given one afterwards.
  ASSERT_EQ(KMListInsertNewAttribute_priv(&a, nullptr, 0, &second), 0);
  ASSERT_EQ(KMListSetAttributeName_priv(&second, "two"), 0);
  ASSERT_EQ(KMListSetAttributeDataAs_priv(&second, 'str ', 4, "'<'"), 0);
  EXPECT_EQ(xml(), "<a one=\"\" two=\"&apos;&lt;&apos;\">t</a>\r");
  EXPECT_EQ(KMListCountAttributes_priv(&a), 2);
  KMListAttribute found{};
  std::int16_t index = 0;
  EXPECT_EQ(KMListFindAttributeByName_priv(&a, "two[1]", 0, &found), 0);
  EXPECT_EQ(KMListGetAttributeIndex_priv(&found, &index), 0);
  // The index counts among all attributes of the element, not among those of the same name, so
  // "two[1]" is number 2.
  EXPECT_EQ(index, 2);
  OSType type = 0;
  std::int32_t size = 0;
  EXPECT_EQ(KMListGetAttributeTypeAndSize_priv(&found, &type, &size), 0);
  EXPECT_EQ(type, 'str ');
  EXPECT_EQ(size, 4);
  EXPECT_EQ(KMListFindAttributeByIndex_priv(&a, 1, &found), 0);
  EXPECT_EQ(KMListGetAttributeTypeAndSize_priv(&found, &type, nullptr), 0);
  // The type of an attribute that was never given a value.
  EXPECT_EQ(type, 'amty');
  KMListElement parent{};
  EXPECT_EQ(KMListFindAttributeParentElement_priv(&found, &parent), 0);
  EXPECT_EQ(parent.atom, a.atom);
  EXPECT_EQ(KMListDeleteAttribute_priv(&found), 0);
  EXPECT_EQ(KMListSetAttributeName_priv(&found, "none"), paramErr);
  EXPECT_EQ(KMListCountAttributes_priv(&a), 1);
}

TEST_F(ElementLists, RunsOfElementsAreCopiedCutAndPasted) {
  for (const char* name : {"a", "b", "c", "d"}) add(root, name);
  OwnedContainer run;
  EXPECT_EQ(KMListCopySublist_priv(&root, 2, 5, run.out()), atomIndexInvalid);
  ASSERT_EQ(KMListCopySublist_priv(&root, 2, 3, run.out()), 0);
  KMListElement copied{run, 0};
  EXPECT_EQ(xml(copied), "<b></b>\r<c></c>\r");
  // The run goes in front of what was second: a, then the pasted b and c, then the old b, c and d.
  ASSERT_EQ(KMListPasteSublist_priv(&copied, &root, 2), 0);
  EXPECT_EQ(xml(), "<a></a>\r<b></b>\r<c></c>\r<b></b>\r<c></c>\r<d></d>\r");
  // The first to come keep their IDs.
  const KMAtomID ids[] = {1, 2, 3, 0xFFFFFF, 0xFFFFFE, 4};
  for (std::int16_t i = 0; i < 6; ++i) {
    KMListElement element{};
    KMAtomID id = 0;
    ASSERT_EQ(KMListFindElementByIndex_priv(&root, static_cast<std::int16_t>(i + 1), &element), 0);
    EXPECT_EQ(KMGetAtomTypeAndID_priv(list, element.atom, nullptr, &id), noErr);
    EXPECT_EQ(id, ids[i]);
  }
  ASSERT_EQ(KMListCutSublist_priv(&root, 1, 5, run.out()), 0);
  EXPECT_EQ(xml(), "<d></d>\r");
  // Cutting has put another container into run, so the copy of the old one must be replaced before
  // it is used.
  copied.list = run;
  // One element is left, so a paste may go to place 1 or 2, but not to 3.
  EXPECT_EQ(KMListPasteSublist_priv(&copied, &root, 3), atomIndexInvalid);
  ASSERT_EQ(KMListPasteSublist_priv(&root, &root, 2), 0);
  EXPECT_EQ(xml(), "<d></d>\r<d></d>\r");
  KMListElement d = at("2");
  // The source contains the target. What is pasted is the top as it was before, two empty d's, and
  // not the d that is being filled.
  ASSERT_EQ(KMListPasteSublist_priv(&root, &d, 1), 0);
  EXPECT_EQ(xml(), "<d></d>\r<d>\r\t<d></d>\r\t<d></d>\r</d>\r");
  d = at("1");
  set(d, "value");
  EXPECT_EQ(KMListPasteSublist_priv(&copied, &d, 1), atomHoldsData);
}

TEST_F(ElementLists, AFailedPasteChangesNothing) {
  for (const char* name : {"a", "b"}) add(root, name, "some text");
  OwnedContainer other;
  ASSERT_EQ(KMListCopySublist_priv(&root, 1, 2, other.out()), 0);
  KMListElementRef source = nullptr, target = nullptr;
  ASSERT_EQ(KMListElementRefNew(other, &source, 0), 0);  // makes what a thread needs once, too
  ASSERT_EQ(KMListElementRefNew(list, &target, 0), 0);
  *target = add(root, "target");
  const std::string before = textOf(list);
  // Makes a later allocation fail in each round, until a paste gets through without meeting the
  // failure. After every failed round the bytes of the list must equal those taken before.
  for (int n = 1;; ++n) {
    MemoryFailure failure(n);
    const OSErr error = KMListPasteSublist(source, target, 1);
    if (!failure.happened()) {
      EXPECT_EQ(error, 0);
      break;
    }
    EXPECT_EQ(error, memFullErr);
    ASSERT_EQ(textOf(list), before);
  }
  // Two children and no more, so the failed rounds have left nothing behind.
  EXPECT_EQ(KMListCountChildElements_priv(target), 2);
  ASSERT_EQ(KMLockContainer_priv(list), 0);
  EXPECT_EQ(KMListPasteSublist_priv(source, &root, 1), memLockedErr);
  EXPECT_EQ(KMListCountChildElements_priv(&root), 3);
  EXPECT_EQ(KMListElementRefDispose(source), 0);
  EXPECT_EQ(KMListElementRefDispose(target), 0);
}

TEST_F(ElementLists, ValuesAreCopiedToTheSamePaths) {
  const KMListElement from = add(root, "from");
  add(from, "a", "new");
  // The target "b" holds a float. The text is not put into it, and the call still succeeds, so "b"
  // stays 2.
  add(at("from"), "b", "text for a number");
  add(at("from"), "c", "filled");
  // Has no counterpart in the target, and none is made.
  add(at("from"), "missing", "none");
  add(add(at("from"), "in"), "a", "inner");
  const KMListElement to = add(root, "to");
  add(to, "a", "old");
  KMListElement number = add(to, "b");
  const float two = 2;
  ASSERT_EQ(KMListSetElementDataAs_priv(&number, 'floa', 4, &two), 0);
  add(to, "c");
  add(add(to, "in"), "a", "old");
  KMListElement source = at("from"), target = at("to");
  ASSERT_EQ(KMListSetMatchingElementData_priv(&source, &target), 0);
  target = at("to");
  EXPECT_EQ(xml(target), "<a>new</a>\r<b>2</b>\r<c>filled</c>\r<in>\r\t<a>inner</a>\r</in>\r");
  // One without a value in front, and names that would mean something else in a path.
  renew(0);
  add(root, "from");
  add(root, "to");
  // The values equal the names, apart from the first, which has none. That shows whether each
  // value went to its own counterpart, also for the two called "a".
  for (const char* name : {"empty", "a.b", "2", "a", "a"}) {
    add(at("from"), name, name[0] == 'e' ? nullptr : name);
    add(at("to"), name);
  }
  source = at("from");
  target = at("to");
  EXPECT_EQ(KMListSetMatchingElementData_priv(&source, &target), 0);
  target = at("to");
  const char* const expected[] = {"", "a.b", "2", "a", "a"};
  for (std::int16_t i = 0; i < 5; ++i) {
    KMListElement element = target;
    char value[8]{};
    EXPECT_EQ(KMListFindElementByIndex_priv(&target, static_cast<std::int16_t>(i + 1), &element), 0);
    EXPECT_EQ(KMListCopyElementDataToPtr_priv(&element, true, sizeof value, value, nullptr), 0);
    EXPECT_STREQ(value, expected[i]);
  }
}

TEST_F(ElementLists, AreWrittenAsXML) {
  // Whole numbers are written without decimals and others with three. 2^31 no longer fits 32
  // signed bits and gets the decimals too.
  const std::pair<float, const char*> numbers[] = {
      {2.0f, "2"}, {-3.0f, "-3"}, {0.25f, "0.250"}, {1.5f, "1.500"}, {0x1p31f, "2147483648.000"}};
  for (const auto& [number, text] : numbers) {
    renew(0);
    KMListElement element = add(root, "n");
    ASSERT_EQ(KMListSetElementDataAs_priv(&element, 'floa', 4, &number), 0);
    EXPECT_EQ(xml(), "<n>" + std::string(text) + "</n>\r");
  }
  // A space in a name, a name that begins with a digit and a control character in a text cannot
  // stand in XML, so nothing is written.
  for (const auto& [name, text] : {std::pair{"two words", "text"}, {"2", "text"}, {"a", "\x01"}}) {
    renew(0);
    add(root, name, text);
    EXPECT_EQ(KMListWriteToXML_priv(&root, 1, 1, OwnedHandle(QRMemNewHandle(0))), paramErr) << name;
  }
  renew(1);
  add(root, "a", "x & y");
  const KMListElement mixed = add(add(root, "b"), "mixed");
  // An element with an empty name is written as bare text between its neighbours, and no line
  // breaks or tabs are put around them.
  KMListElement unnamed = add(mixed, "", "text ");
  ASSERT_EQ(KMListInsertNewAttribute_priv(&unnamed, "left", 0, nullptr), 0);  // it has no tag to stand in
  add(mixed, "c", "bold");
  EXPECT_EQ(xml(), "<a>x &amp; y</a>\r<b>\r\t<mixed>text <c>bold</c></mixed>\r</b>\r");
  OwnedHandle text(QRMemNewHandle(0));
  EXPECT_EQ(KMListWriteToXML_priv(&root, 1, 3, text), atomIndexInvalid);
  EXPECT_EQ(textOf(text), "");
}

TEST_F(ElementLists, ThatAreNestedTooDeepAreNotWritten) {
  KMListElement innermost = root;
  for (int i = 0; i < 512; ++i) innermost = add(innermost, "e");
  // 512 levels are still written. Each takes at least the 7 characters of <e></e>, 3584 in all,
  // and the tabs and line ends come on top. One level more is refused.
  EXPECT_GT(xml().size(), 512 * 7u);
  add(innermost, "e");
  OwnedHandle text(QRMemNewHandle(0));
  EXPECT_EQ(KMListWriteToXML_priv(&root, 1, 1, text), paramErr);
}
