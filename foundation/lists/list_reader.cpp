// Lists from XML, which the XML parser component reads.
#include <algorithm>
#include <cstring>

#include "foundation/atoms.h"
#include "foundation/lists/list_items.h"
#include "host/components.h"
#include "kinemo/calls/xml_parser.h"
#include "kinemo/xml_document.h"

namespace {

constexpr OSErr noParserInstance = -9405;

// The name has to be the one that declareRoot declares.
constexpr std::string_view rootStart = "<kmlist>\n", rootEnd = "\n</kmlist>";

// In blank text strspn stops at the zero byte. Null and "" count as blank too.
bool isBlank(const char* text) { return !text || text[std::strspn(text, " \t\r\n")] == 0; }

// Turns parsed elements into atoms, gathered in one AtomWriter over successive calls.
// translateOneElement and writeContents call each other down the tree. After an error the atoms
// are incomplete, and the caller has to drop them.
class Translator {
 public:
  // Declared elements, which are lists in the list, are passed over.
  static bool isElement(const XMLContent& content) {
    return content.kind == xmlElementContent && content.element.id == undeclaredXMLName;
  }

  // The list's flag alone is not enough for positions: the document must carry them as well.
  Translator(std::uint32_t flags, bool hasPositions)
      : keepsText_(flags & listKeepsText), keepsPositions_(flags & listKeepsPositions && hasPositions) {}

  // Writes an element of a document as the `id`-th among its siblings.
  OSErr translateOneElement(const XMLElement& element, KMAtomID id, int depth) {
    // Top elements have depth 0, so 512 levels, 0 to 511, get through. This bounds the recursion.
    if (depth == deepestList) return invalidXMLErr;
    atoms_.begin(elements.item, id);
    OSErr error = writeNameAndPosition(elements, element.name, element.name);
    KMAtomID attributeID = 0;
    for (const XMLAttribute* a = element.attributes; a && a->id != 0 && error == noErr; ++a) {
      // Declared attributes are passed over without using up an ID, so the written ones are
      // numbered 1, 2, 3 with no gap.
      if (a->id == undeclaredXMLName) error = writeAttribute(*a, ++attributeID);
    }
    if (error == noErr && element.contents) error = writeContents(element.contents, depth);
    // Runs after an error too, so that begin and end stay paired.
    atoms_.end();
    return error;
  }

  const AtomWriter& atoms() const { return atoms_; }

 private:
  OSErr writeNameAndPosition(const ListItemKind& kind, const char* name, const void* placed) {
    if (name) {
      if (const OSErr error = writeItemName(atoms_, kind, name); error != noErr) return error;
    }
    if (!keepsPositions_) return noErr;
    if (!placed) return paramErr;
    // The position is found by the pointer, not by the characters, so callers hand on the
    // document's own pointers and no copies.
    const Big<std::uint32_t> position = xmlPosition(placed);
    atoms_.leaf('spos', 1, &position, sizeof position);
    return noErr;
  }

  void writeText(const ListItemKind& kind, const char* text) {
    // A null text is stored as one zero byte, so the item has an empty text, which differs from
    // having no value.
    if (!text) text = "";
    atoms_.leaf(kind.data, listText, text, std::strlen(text) + 1);
  }

  OSErr writeAttribute(const XMLAttribute& attribute, KMAtomID id) {
    atoms_.begin(attributes.item, id);
    const OSErr error = writeNameAndPosition(attributes, attribute.name, attribute.name);
    // A value of another kind gets no data atom, and getItemTypeAndSize then reports
    // emptyAttribute.
    if (attribute.valueKind == xmlTextValue) writeText(attributes, attribute.value);
    atoms_.end();
    return error;
  }

  // An element holds children or one text. Unless pieces of text become children too, each piece takes the
  // place of the children before it, and children that of the text before them. Indentation is no such piece.
  OSErr writeContents(const XMLContent* contents, int depth) {
    const XMLContent* end = contents;
    while (end->kind != 0) ++end;
    const auto isBlankText = [](const XMLContent& c) { return c.kind == xmlTextContent && isBlank(c.text); };
    const XMLContent* first = keepsText_ ? contents : std::find_if_not(contents, end, isBlankText);
    // Blank text is kept when there is nothing else, as in an element that holds a single space.
    if (first == end) first = contents;
    const char* text = first->kind == xmlTextContent ? first->text : nullptr;
    const XMLContent* rest = contents;
    // Puts `rest` behind the last piece that is not blank: with a, <b/>, c, <d/> it ends at <d/>,
    // and <b/> is dropped. When an element comes first, `text` is null and `rest` stays at the
    // start.
    for (const XMLContent* c = contents; c != end && text && !keepsText_; ++c) {
      if (c->kind == xmlTextContent && !isBlankText(*c)) rest = c + 1;
    }
    // Holds with keepsText_ as well: a lone text is the element's value and not a child in it.
    const bool isOneText = text && end - contents == 1;
    const auto isChild = [this](const XMLContent& c) {
      return isElement(c) || (keepsText_ && c.kind == xmlTextContent);
    };
    if (isOneText || std::none_of(rest, end, isChild)) {
      if (text) writeText(elements, text);
      return noErr;
    }
    atoms_.begin(elements.data, listOfElements);
    OSErr error = noErr;
    KMAtomID id = 0;
    for (const XMLContent* c = rest; c != end && error == noErr; ++c) {
      if (!isChild(*c)) continue;
      error = isElement(*c) ? translateOneElement(c->element, ++id, depth + 1)
                            : writeTextElement(c->text, contents, ++id);
    }
    atoms_.end();
    return error;
  }

  OSErr writeTextElement(const char* text, const void* placed, KMAtomID id) {
    atoms_.begin(elements.item, id);
    // An empty name, not a missing one: the text's element gets a name atom with one zero byte.
    const OSErr error = writeNameAndPosition(elements, "", placed);
    writeText(elements, text);
    atoms_.end();
    return error;
  }

  const bool keepsText_, keepsPositions_;
  AtomWriter atoms_;
};

// Declares the element that is put around the text. All other names are free.
OSErr declareRoot(ComponentInstance parser) {
  std::int32_t element = listOfElements, name = 1, index = 2;
  // The calls build on each other, since attributes need the element's ID and value kinds need
  // both. The first failure skips the rest and is returned.
  ComponentResult result = XMLParseAddElement(parser, "kmlist", 0, &element, 0);
  if (result == noErr) result = XMLParseAddAttribute(parser, element, 0, "name", &name);
  if (result == noErr) result = XMLParseAddAttributeValueKind(parser, element, name, xmlTextValue, 0);
  if (result == noErr) result = XMLParseAddAttribute(parser, element, 0, "index", &index);
  if (result == noErr) result = XMLParseAddAttributeValueKind(parser, element, index, xmlNumberValue, 0);
  return static_cast<OSErr>(result);
}

// The text with the root element around it.
OSErr wrap(std::string_view text, Handle* wrapped) {
  // The root adds 19 bytes, 9 in front and 10 behind. The sum is made in 64 bits so it cannot wrap
  // before it is compared with the largest Size allowed here.
  const std::uint64_t size = std::uint64_t{text.size()} + rootStart.size() + rootEnd.size();
  if (size > INT32_MAX) return memFullErr;
  OSErr error = noErr;
  *wrapped = QRMemNewHandle(static_cast<Size>(size), &error);
  if (!*wrapped) return error;
  char* at = **wrapped;
  for (std::string_view part : {rootStart, text, rootEnd}) at = std::copy(part.begin(), part.end(), at);
  return noErr;
}

// Owns the document but not the parser, which must still be open when the destructor runs.
struct ParsedDocument {
  ComponentInstance parser;
  XMLDocument* document = nullptr;
  ~ParsedDocument() {
    if (document) XMLParseDisposeXMLDoc(parser, document);
  }

  OSErr parse(Handle text, std::uint32_t flags) {
    OwnedHandle reference;
    // A 'hndl' reference is a handle that contains the text's handle, so sizeof text is a
    // pointer's size. The text is not copied here and must outlive the parse.
    if (const OSErr error = QRMemPtrToHand(&text, reference.out(), sizeof text); error != noErr) return error;
    const ComponentResult result = XMLParseDataRef(parser, reference, 'hndl', flags, &document);
    // Success without a document counts as invalid XML, so after noErr `document` is not null,
    // which hasPositions relies on.
    if (result == noErr) return document ? noErr : invalidXMLErr;
    // The parser keeps its report until someone has asked for it.
    std::int32_t line = 0;
    Str255 description;
    XMLParseGetDetailedParseError(parser, &line, description);
    return static_cast<OSErr>(result);
  }

  bool hasPositions() const {
    std::uint32_t mark = 0;
    // Storage shorter than the mark must not be read.
    if (QRMemGetHandleSize(document->storage) < static_cast<Size>(sizeof mark)) return false;
    std::memcpy(&mark, *document->storage, sizeof mark);
    return mark == xmlPositionsMark;
  }
};

}  // namespace

OSErr KMListReadFromXML_priv(std::uint32_t size, const void* xml, KMListElementRef element,
                             std::int16_t index) {
  if (size == 0 || !xml || !element) return paramErr;
  // The flags of the receiving list govern both the parsing and the translation.
  const std::uint32_t flags = listFlags(element->list);
  std::uint32_t parseFlags = xmlParseDocument;
  if (flags & listKeepsWhiteSpace) parseFlags |= xmlParseKeepWhiteSpace;
  if (flags & listKeepsPositions) parseFlags |= xmlParseKeepPositions;

  OwnedInstance parser;
  OSErr error = OpenADefaultComponent('pars', 'xml ', parser.out());
  if (error == noErr && !parser) error = noParserInstance;
  if (error == noErr) error = declareRoot(parser);
  OwnedHandle text;
  if (error == noErr) error = wrap({static_cast<const char*>(xml), size}, text.out());
  // Declared after the parser and the text, so it is destroyed before them, while the parser is
  // still open.
  ParsedDocument parsed{parser};
  if (error == noErr) error = parsed.parse(text, parseFlags);
  if (error != noErr) return error;

  Translator translator(flags, parsed.hasPositions());
  KMAtomID id = 0;
  // The root is the one from wrap, so the text may have several elements at its top: "<a/><b/>"
  // gives IDs 1 and 2. Text between them is passed over.
  for (const XMLContent* c = parsed.document->root.contents; c && c->kind != 0 && error == noErr; ++c) {
    if (Translator::isElement(*c)) error = translator.translateOneElement(c->element, ++id, 0);
  }
  // The XML becomes a list of its own first. The receiving list is touched by the paste at the
  // end, so an earlier failure leaves it as it was.
  OwnedContainer read;
  if (error == noErr) error = KMListNew_priv(read.out(), "", flags, nullptr);
  if (error == noErr) error = setAtomChildren(read, childrenOf(AtomView(read), rootAtom), translator.atoms());
  if (error != noErr) return error;
  KMListElement root{read, rootAtom};
  return KMListPasteSublist_priv(&root, element, index);
}
