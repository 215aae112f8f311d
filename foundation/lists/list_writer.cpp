// Lists as XML. Lines end with a carriage return, and each level is indented by a tab. What XML cannot hold
// is refused.
#include <algorithm>
#include <cmath>

#include "foundation/lists/list_items.h"
#include "host/pascal_text.h"
#include "host/text.h"

namespace {

// What would come back as something else stands there as its number.
std::string EncodeSpecialCharacters(std::string_view text, bool isAttribute) {
  std::string encoded;
  for (char c : text) {
    // XML parsers turn a carriage return into a line feed, and line breaks and tabs in attributes
    // into spaces. As a number, such as 13 for a carriage return, they survive; to_string gives
    // that number because it takes the char as an int.
    if (c == '\r' || (isAttribute && (c == '\n' || c == '\t'))) {
      encoded += "&#" + std::to_string(c) + ';';
      continue;
    }
    switch (c) {
      case '&':
        encoded += "&amp;";
        break;
      case '<':
        encoded += "&lt;";
        break;
      case '>':
        encoded += "&gt;";
        break;
      case '\'':
        encoded += "&apos;";
        break;
      case '"':
        encoded += "&quot;";
        break;
      default:
        encoded += c;
    }
  }
  return encoded;
}

// Where char is signed, the bytes of characters beyond ASCII are negative; they pass without a
// look at the character they form.
bool isNameCharacter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == ':' || c < 0;
}
bool isXMLName(std::string_view name) {
  const auto mayFollow = [](char c) {
    return isNameCharacter(c) || (c >= '0' && c <= '9') || c == '-' || c == '.';
  };
  // The first character has the stricter rule: a-2 is a name, 2-a is not. The test for emptiness
  // must precede name[0].
  return !name.empty() && isNameCharacter(name[0]) && std::ranges::all_of(name, mayFollow);
}
bool isXMLText(std::string_view text) {
  return std::ranges::none_of(
      text, [](char c) { return c >= 0 && c < ' ' && c != '\t' && c != '\n' && c != '\r'; });
}

// Whole numbers without a point, all others with three digits behind it.
std::string floatText(float value) {
  Str255 text;
  // The range keeps the cast defined: -2^31 fits a 32-bit integer, 2^31 does not. So 3.0 goes this
  // way, while 2.5 and 4e9 go to printDecimal.
  if (value == std::trunc(value) && value >= -0x1p31f && value < 0x1p31f) {
    NumToString(static_cast<std::int32_t>(value), text);
  } else {
    printDecimal(value, 3, text);
  }
  return stringOf(text);
}

// Appends to one string while writeElement and writeChildren call each other down the tree. After
// an error the string keeps what was written so far.
class Writer {
 public:
  explicit Writer(KMList list) : view_(list), keepsText_(listFlags(list) & listKeepsText) {}

  OSErr writeElement(KMAtom element, int depth, bool breaksLines) {
    // Depth starts at 0 and grows by one with each level, so this test for equality bounds the
    // recursion.
    if (depth == deepestList) return paramErr;
    const std::string_view name = itemName(view_, element, elements);
    // A nameless element adds neither tags nor attributes, just its value or its children.
    if (!name.empty()) {
      if (!isXMLName(name)) return paramErr;
      if (breaksLines) xml_.append(static_cast<std::size_t>(depth), '\t');
      xml_ += '<';
      xml_ += name;
      for (KMAtom attribute : itemsIn(view_, element, attributes)) {
        if (const OSErr error = writeAttribute(attribute); error != noErr) return error;
      }
      xml_ += '>';
    }
    const std::vector<KMAtom> children = itemsIn(view_, childrenOf(view_, element), elements);
    const OSErr error = children.empty() ? writeValue(element, elements) : writeChildren(children, depth);
    if (error != noErr) return error;
    if (!name.empty()) {
      xml_ += "</";
      xml_ += name;
      xml_ += breaksLines ? ">\r" : ">";
    }
    return noErr;
  }

  const std::string& xml() const { return xml_; }

 private:
  OSErr writeAttribute(KMAtom attribute) {
    const std::string_view name = itemName(view_, attribute, attributes);
    if (!isXMLName(name)) return paramErr;
    xml_ += ' ';
    xml_ += name;
    xml_ += "=\"";
    const OSErr error = writeValue(attribute, attributes);
    xml_ += '"';
    return error;
  }

  // Between pieces of text a line break would become text itself.
  OSErr writeChildren(const std::vector<KMAtom>& children, int depth) {
    bool hasText = false;
    // One nameless child in a list that keeps text is enough to drop the breaks and tabs around
    // its siblings. Otherwise the named children of an element at depth 1 get two tabs each, and
    // its closing tag gets one.
    for (KMAtom child : children) hasText |= keepsText_ && itemName(view_, child, elements).empty();
    if (!hasText) xml_ += '\r';
    for (KMAtom child : children) {
      if (const OSErr error = writeElement(child, depth + 1, !hasText); error != noErr) return error;
    }
    if (!hasText) xml_.append(static_cast<std::size_t>(depth), '\t');
    return noErr;
  }

  OSErr writeValue(KMAtom item, const ListItemKind& kind) {
    const KMAtom data = firstChildOfType(view_, item, kind.data);
    // The ID of a data atom tells the type of its value. Without such an atom, or with a type not
    // handled below, nothing is written, and that is no error.
    const OSType type = data ? static_cast<OSType>(view_.at(data).id) : 0;
    if (type == listText) {
      const std::string_view text = atomText(view_, data);
      if (!isXMLText(text)) return paramErr;
      xml_ += EncodeSpecialCharacters(text, kind.item == attributes.item);
    } else if (type == listFloat && view_.contentsSize(data) == sizeof(float)) {
      xml_ += floatText(*reinterpret_cast<const Big<float>*>(view_.contents(data)));
    }
    return noErr;
  }

  const AtomView view_;
  const bool keepsText_;
  std::string xml_;
};

}  // namespace

OSErr KMListWriteToXML_priv(KMListElementRef element, std::int16_t first, std::int16_t last, Handle xml) {
  if (!element || !xml) return paramErr;
  const AtomView view(element->list);
  const std::vector<KMAtom> children = itemsIn(view, childrenOf(view, element->atom), elements);
  if (first < 1 || last < first || static_cast<std::size_t>(last) > children.size()) return atomIndexInvalid;
  Writer writer(element->list);
  OSErr error = noErr;
  for (auto i = static_cast<std::size_t>(first - 1); i < static_cast<std::size_t>(last) && error == noErr;
       ++i) {
    error = writer.writeElement(children[i], 0, true);
  }
  // Appended after an error too, so `xml` then ends with the part written before it; the error
  // from writing is returned in preference to one from appending.
  const OSErr appendError = QRMemPtrAndHand(writer.xml().data(), xml, static_cast<Size>(writer.xml().size()));
  return error != noErr ? error : appendError;
}
