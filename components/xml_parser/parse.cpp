/*
 * Runs expat over the bytes of a document and turns its events into a tree of records, into calls
 * to the client's handlers, or both. parse makes the Document if one is wanted, and a Parse whose
 * run sets the callbacks, feeds the bytes and sorts out the result. Text gathers in one buffer for
 * the tree and another for the handlers, and each is emptied when something ends the text.
 * Elements that are still open lie on a stack, and their contents share one list until the end tag
 * copies them into the Document. The first answer of a handler that is not 0 ends the run and
 * becomes its result.
 */
#include "parse.h"

#include <expat.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "host/text.h"

namespace {

using Expat = std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)>;

// By the same rules as expat, which reads no overlong forms, surrogates or U+FFFE and U+FFFF.
bool isUTF8(std::string_view bytes) {
  // `following` counts the bytes that the current character still lacks, and `least` is the
  // smallest character that may take so many bytes, which is how overlong forms show.
  int following = 0;
  std::uint32_t character = 0, least = 0;
  for (unsigned char c : bytes) {
    if (following == 0) {
      if (c < 0x80) continue;
      if (c < 0xC0 || c > 0xF7) return false;
      following = c >= 0xF0 ? 3 : c >= 0xE0 ? 2 : 1;
      least = c >= 0xF0 ? 0x10000 : c >= 0xE0 ? 0x800 : 0x80;
      // The longer the sequence, the fewer bits its first byte carries. For E2 82 AC, two bytes
      // follow, so the mask is 0x0F and leaves 2; the next bytes make 0x82 and then 0x20AC, which
      // is above the least of 0x800.
      character = c & (0x3F >> following);
    } else {
      if ((c & 0xC0) != 0x80) return false;
      character = character << 6 | (c & 0x3F);
      if (--following > 0) continue;
      // D800 to DFFF agree in all bits above the lowest 11, so one comparison finds them. Setting
      // the lowest bit does the same for FFFE and FFFF.
      const bool isSurrogate = character >> 11 == 0xD800 >> 11;
      if (character < least || character > 0x10FFFF || isSurrogate || (character | 1) == 0xFFFF) return false;
    }
  }
  return following == 0;
}

// Lists hold text of any encoding and do not say which. What is not UTF-8 is then read as one byte a
// character, and put back into these bytes.
bool isPlainBytes(std::string_view xml) {
  // With an XML declaration the encoding is left to expat, and a zero byte hints at UTF-16, which
  // expat recognizes by itself.
  return !isUTF8(xml) && !xml.starts_with("<?xml") && xml.find('\0') == xml.npos;
}
// Expat hands out UTF-8, where the bytes 80 to FF have become pairs that begin with C2 or C3. C3
// A9 turns back into E9: the shift pushes the upper bits out of the char, and the second byte
// fills the lower six. Characters above U+00FF, which a numeric reference can bring in, stay
// UTF-8.
std::string backToBytes(std::string_view text) {
  std::string bytes;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const auto c = static_cast<unsigned char>(text[i]);
    const bool isOneByte = c == 0xC2 || c == 0xC3;
    bytes += isOneByte ? static_cast<char>(c << 6 | (text[++i] & 0x3F)) : text[i];
  }
  return bytes;
}

bool isBlank(std::string_view text) { return text.find_first_not_of(" \t\r\n") == text.npos; }

// Good for one run. It refers to the bytes, vocabulary, handlers and document without owning them,
// so they must outlive it. Without a document it only calls handlers.
class Parse {
 public:
  Parse(std::string_view bytes, std::uint32_t flags, const Vocabulary& vocabulary, const Handlers& handlers,
        Document* document)
      : bytes_(bytes),
        flags_(flags),
        vocabulary_(vocabulary),
        handlers_(handlers),
        document_(document),
        isPlainBytes_(isPlainBytes(bytes)),
        expat_(XML_ParserCreate(isPlainBytes_ ? "ISO-8859-1" : nullptr), XML_ParserFree) {}

  ComponentResult run(ParseReport* report);

 private:
  // An element whose end tag has yet to come. Its contents begin at index `firstContent` of
  // contents_, and `contentsPosition` is the byte just behind its start tag.
  struct Open {
    XMLElement element;
    std::size_t firstContent;
    std::uint32_t contentsPosition;
  };

  // Expat may still call after it was told to stop.
  template <typename Step>
  static void go(void* pointer, Step step) {
    auto& parse = *static_cast<Parse*>(pointer);
    if (parse.answer_ == noErr) step(parse);
  }

  void start(const char* name, const char** attributes);
  void end(const char* name);
  void instruct(const char* target, const char* data);
  void comment(const char* text);
  void enterRawText(bool isInside);
  void tellText(CharDataHandlerUPP handler);
  void tell(CharDataHandlerUPP handler, const std::string& text) {
    answer(handler((isPlainBytes_ ? backToBytes(text) : text).c_str(), handlers_.refCon));
  }
  // Stopping makes XML_Parse fail as well, so run looks at answer_ before it asks expat for an
  // error.
  void answer(ComponentResult result) {
    if (result == noErr) return;
    answer_ = result;
    XML_StopParser(expat_.get(), false);
  }

  const char* keep(std::string_view text) {
    return isPlainBytes_ ? document_->keep(backToBytes(text), position()) : document_->keep(text, position());
  }
  const XMLAttribute* keepAttributes(const DeclaredElement* declared, const char** attributes);
  void keepText();

  std::uint32_t position() const { return static_cast<std::uint32_t>(XML_GetCurrentByteIndex(expat_.get())); }

  const std::string_view bytes_;
  const std::uint32_t flags_;
  const Vocabulary& vocabulary_;
  const Handlers& handlers_;
  Document* const document_;
  // The constructor picks the encoding of expat_ by this, so it has to be declared before it.
  const bool isPlainBytes_;
  const Expat expat_;
  ComponentResult answer_ = noErr;
  std::vector<Open> open_;
  std::vector<XMLContent> contents_;  // of all open elements, the innermost one's last
  // Separate from heard_, since a comment, an instruction or the border of a CDATA section can end
  // what a handler hears, but only a tag ends a text of the tree.
  std::string text_;
  std::string heard_;  // text that a handler has still to hear of
};

ComponentResult Parse::run(ParseReport* report) {
  XML_Parser expat = expat_.get();
  if (!expat) return memFullErr;
  XML_SetUserData(expat, this);
  XML_SetElementHandler(
      expat,
      [](void* parse, const char* name, const char** attributes) {
        go(parse, [&](Parse& p) { p.start(name, attributes); });
      },
      [](void* parse, const char* name) { go(parse, [&](Parse& p) { p.end(name); }); });
  XML_SetProcessingInstructionHandler(expat, [](void* parse, const char* target, const char* data) {
    go(parse, [&](Parse& p) { p.instruct(target, data); });
  });
  if (document_ || handlers_.characters || handlers_.rawText) {
    XML_SetCharacterDataHandler(expat, [](void* parse, const char* text, int length) {
      go(parse, [&](Parse& p) {
        const std::string_view piece(text, static_cast<std::size_t>(length));
        if (p.document_) p.text_ += piece;
        if (p.handlers_.characters || p.handlers_.rawText) p.heard_ += piece;
      });
    });
  }
  if (handlers_.rawText) {
    XML_SetCdataSectionHandler(
        expat, [](void* parse) { go(parse, [](Parse& p) { p.enterRawText(true); }); },
        [](void* parse) { go(parse, [](Parse& p) { p.enterRawText(false); }); });
  }
  // Without this handler, the text on both sides of a comment reaches the client as one.
  if (handlers_.comment) {
    XML_SetCommentHandler(
        expat, [](void* parse, const char* text) { go(parse, [&](Parse& p) { p.comment(text); }); });
  }
  if (handlers_.startDocument) answer_ = handlers_.startDocument(handlers_.refCon);
  if (answer_ != noErr) return answer_;
  std::string_view rest = bytes_;
  XML_Status status = XML_STATUS_OK;
  // Expat takes the length as an int, so 1.5 GB go in as 1 GB and then the rest, marked as final.
  // The loop runs once even for no bytes, so that expat can report an empty document as an error.
  do {
    const std::string_view piece = rest.substr(0, 1 << 30);
    rest.remove_prefix(piece.size());
    status = XML_Parse(expat, piece.data(), static_cast<int>(piece.size()), rest.empty());
  } while (status == XML_STATUS_OK && !rest.empty());
  if (answer_ == noErr && status == XML_STATUS_OK && handlers_.endDocument)
    answer_ = handlers_.endDocument(handlers_.refCon);
  // A handler's answer goes before expat's error and leaves the report as it was.
  if (answer_ != noErr || status == XML_STATUS_OK) return answer_;
  *report = {static_cast<std::int32_t>(XML_GetCurrentLineNumber(expat)),
             XML_ErrorString(XML_GetErrorCode(expat))};
  return invalidXMLErr;
}

// Text comes in pieces, and a handler hears it whole.
void Parse::tellText(CharDataHandlerUPP handler) {
  // The buffer is emptied even if there is no handler, or this text would end up with the handler
  // of the next one.
  const std::string text = std::exchange(heard_, {});
  if (handler && !text.empty()) tell(handler, text);
}

// For a<![CDATA[b]]>c, entering tells `characters` of a, leaving tells `rawText` of b, and c waits
// for whatever comes next.
void Parse::enterRawText(bool isInside) { tellText(isInside ? handlers_.characters : handlers_.rawText); }

void Parse::comment(const char* text) {
  tellText(handlers_.characters);
  if (answer_ == noErr) tell(handlers_.comment, text);
}

void Parse::start(const char* name, const char** attributes) {
  tellText(handlers_.characters);
  if (answer_ != noErr) return;
  if (document_) {
    // The text in front of this tag belongs to the parent, so it must be in contents_ before the
    // size is taken as this element's first index.
    keepText();
    const DeclaredElement* declared = findDeclared(vocabulary_, name);
    const XMLElement element{declared ? declared->id : undeclaredXMLName, keep(name),
                             keepAttributes(declared, attributes), nullptr};
    const auto tagSize = static_cast<std::uint32_t>(XML_GetCurrentByteCount(expat_.get()));
    open_.push_back({element, contents_.size(), position() + tagSize});
  }
  if (handlers_.startElement) answer(handlers_.startElement(name, attributes, handlers_.refCon));
}

// NULL if the tag has no attributes. Numbers for attributes hold within their element, so under an
// undeclared element all attributes count as undeclared text.
const XMLAttribute* Parse::keepAttributes(const DeclaredElement* declared, const char** attributes) {
  if (!*attributes) return nullptr;
  std::vector<XMLAttribute> kept;
  for (; *attributes; attributes += 2) {
    const std::string_view name = attributes[0], value = attributes[1];
    const DeclaredAttribute* known = declared ? findDeclared(declared->attributes, name) : nullptr;
    XMLAttribute attribute{known ? known->id : undeclaredXMLName,
                           keep(name),
                           known ? known->valueKind : xmlTextValue,
                           0,
                           0,
                           keep(value)};
    if (attribute.valueKind == xmlNumberValue) {
      double number = 0;
      scanDecimal(value.data(), static_cast<Size>(value.size()), &number, nullptr);
      // Converting a double that does not fit would be undefined, so 3000000000 becomes
      // 2147483647. A fraction is cut off.
      attribute.number = static_cast<std::int32_t>(std::clamp<double>(number, INT32_MIN, INT32_MAX));
    }
    kept.push_back(attribute);
  }
  return document_->keep(std::span<const XMLAttribute>(kept), position());
}

// Text comes in pieces; it is complete when a tag follows.
void Parse::keepText() {
  if (text_.empty()) return;
  XMLContent content{xmlTextContent, {}};
  content.text = keep(text_);
  contents_.push_back(content);
  text_.clear();
}

// Closes the innermost element and makes it a content of its parent, or the root. In <a>x<b/></a>,
// the end of b finds x in the list and adds b behind it; the end of a then keeps both as its
// contents and empties the list.
void Parse::end(const char* name) {
  tellText(handlers_.characters);
  if (answer_ != noErr) return;
  if (document_) {
    keepText();
    Open open = open_.back();
    open_.pop_back();
    const auto first = contents_.begin() + static_cast<std::ptrdiff_t>(open.firstContent);
    const auto isElement = [](const XMLContent& c) { return c.kind == xmlElementContent; };
    // Blank text is layout only next to elements: <a> <b/> </a> keeps just b, while <a> </a> keeps
    // its space.
    if (!(flags_ & xmlParseKeepWhiteSpace) && std::any_of(first, contents_.end(), isElement)) {
      const auto isLayout = [](const XMLContent& c) { return c.kind == xmlTextContent && isBlank(c.text); };
      contents_.erase(std::remove_if(first, contents_.end(), isLayout), contents_.end());
    }
    if (contents_.size() > open.firstContent) {
      const auto contents = std::span<const XMLContent>(contents_).subspan(open.firstContent);
      open.element.contents = document_->keep(contents, open.contentsPosition);
    }
    contents_.resize(open.firstContent);
    if (open_.empty()) {
      document_->root = open.element;
    } else {
      XMLContent content{xmlElementContent, {}};
      content.element = open.element;
      contents_.push_back(content);
    }
  }
  if (handlers_.endElement) answer(handlers_.endElement(name, handlers_.refCon));
}

// The data of an instruction looks like the attributes of a tag, so it is read as one.
void Parse::instruct(const char* target, const char* data) {
  tellText(handlers_.characters);
  if (!handlers_.preprocessInstruction || answer_ != noErr) return;
  // The data href="x" type="y" comes out as href, x, type, y and a final NULL. Plain words are no
  // attributes, so expat fails before it reports the tag and the handler gets only the NULL.
  const std::string tag = "<data " + std::string(data) + "/>";
  const Expat expat(XML_ParserCreate("UTF-8"), XML_ParserFree);
  if (!expat) return answer(memFullErr);
  std::vector<std::string> texts;
  XML_SetUserData(expat.get(), &texts);
  XML_SetStartElementHandler(expat.get(), [](void* pointer, const char*, const char** attributes) {
    auto& texts = *static_cast<std::vector<std::string>*>(pointer);
    for (; *attributes; ++attributes) texts.emplace_back(*attributes);
  });
  XML_Parse(expat.get(), tag.data(), static_cast<int>(tag.size()), true);
  std::vector<const char*> attributes;
  // Pointers are taken once all texts are in, since a growing vector moves them. The copies are
  // needed because expat's strings last only for its callback.
  for (const std::string& text : texts) attributes.push_back(text.c_str());
  attributes.push_back(nullptr);
  answer(handlers_.preprocessInstruction(target, attributes.data(), handlers_.refCon));
}

}  // namespace

ComponentResult parse(std::string_view bytes, std::uint32_t flags, const Vocabulary& vocabulary,
                      const Handlers& handlers, std::unique_ptr<Document>* document, ParseReport* report) {
  std::unique_ptr<Document> made;
  if (document && !(flags & xmlParseEvents)) {
    made = std::make_unique<Document>(flags & xmlParseKeepPositions);
    if (!made->storage) return memFullErr;
  }
  const ComponentResult result = Parse(bytes, flags, vocabulary, handlers, made.get()).run(report);
  // On failure the caller's pointer stays as it was, and a half-built tree goes away with `made`.
  if (result == noErr && document) *document = std::move(made);
  return result;
}
