// The XML parser component: what a client declares and asks for, between the calls.
#include <algorithm>

#include "host/components.h"
#include "host/pascal_text.h"
#include "kinemo/calls/xml_parser.h"
#include "parse.h"
#include "referenced_bytes.h"
#include "shared/storage.h"

namespace {

// What one instance remembers between calls. Names and handlers have to be set before parseDataRef
// to have an effect on it, and the report waits there for getParseError.
struct Parser : KeptRecord {
  Vocabulary vocabulary;
  Handlers handlers;
  ParseReport report;
};

ComponentResult parseDataRef(Parser* parser, Handle reference, OSType type, std::uint32_t flags,
                             XMLDocument** out) {
  // Set first, so that each early return leaves the caller with NULL.
  if (out) *out = nullptr;
  // parse refers to the vocabulary, handlers and report in this record while the client's handlers
  // run, so the record has to last until parse is done, even if a handler closes the component.
  const Kept<Parser> held(parser);
  ReferencedBytes bytes;
  if (const OSErr error = bytes.open(reference, type); error != noErr) return error;
  std::unique_ptr<Document> document;
  const ComponentResult result = parse(bytes.all(), flags, parser->vocabulary, parser->handlers,
                                       out ? &document : nullptr, &parser->report);
  // From here the client owns the document and gives it back through disposeDocument. After an
  // error there is none, and this is NULL.
  if (out) *out = document.release();
  return result;
}

OSErr disposeDocument(Parser*, XMLDocument* document) {
  // The records lie in memory that belongs to Document, so it must be deleted as one. NULL does no
  // harm.
  delete static_cast<Document*>(document);
  return noErr;
}

// Gives the report away.
OSErr getParseError(Parser* parser, std::int32_t* line, unsigned char* description) {
  const ParseReport report = std::exchange(parser->report, {});
  if (line) *line = report.line;
  if (description) copyText(report.text, description);
  return noErr;
}

// A client that passes 0 gets a number that is free.
template <typename Declared>
OSErr declare(Declared& all, const char* name, std::int32_t* id) {
  // The number for undeclared names is refused, as a parsed document could not tell such a name
  // from an unknown one.
  if (!name || !id || *id == undeclaredXMLName) return paramErr;
  // Counts up from 1 to the first number not in use: with 1 and 2 taken, the client gets 3.
  if (*id == 0) {
    *id = 1;
    while (findDeclared(all, *id)) ++*id;
  }
  all.push_back({name, *id});
  return noErr;
}

OSErr addElement(Parser* parser, const char* name, Word, std::int32_t* id, Word) {
  return declare(parser->vocabulary, name, id);
}

// The element has to be declared first. Its attributes are numbered apart from those of other
// elements, so the same number can occur in several.
OSErr addAttribute(Parser* parser, std::int32_t elementID, Word, const char* name, std::int32_t* id) {
  DeclaredElement* element = findDeclared(parser->vocabulary, elementID);
  return element ? declare(element->attributes, name, id) : paramErr;
}

// Attributes start out as text; those set to xmlNumberValue are also read as numbers during a
// parse.
OSErr addAttributeValueKind(Parser* parser, std::int32_t elementID, std::int32_t attributeID,
                            std::int32_t kind, Word) {
  DeclaredElement* element = findDeclared(parser->vocabulary, elementID);
  DeclaredAttribute* attribute = element ? findDeclared(element->attributes, attributeID) : nullptr;
  if (!attribute || (kind != xmlTextValue && kind != xmlNumberValue)) return paramErr;
  attribute->valueKind = kind;
  return noErr;
}

// Serves all setters: the template argument selects the field, and the value is cast to that
// field's type. The parser skips handlers that are null.
template <auto member>
OSErr setHandler(Parser* parser, Word value) {
  using Value = std::remove_reference_t<decltype(parser->handlers.*member)>;
  parser->handlers.*member = static_cast<Value>(value);
  return noErr;
}

constexpr ComponentOperation operations[] = {
    {openComponentSelector, receiveCall<makeKeptStorage<Parser>>},
    {closeComponentSelector, receiveCall<letGoOfStorage<Parser>>},
    {XMLParseDataRefSelector, receiveCall<parseDataRef>},
    {XMLParseDisposeXMLDocSelector, receiveCall<disposeDocument>},
    {XMLParseGetDetailedParseErrorSelector, receiveCall<getParseError>},
    {XMLParseAddElementSelector, receiveCall<addElement>},
    {XMLParseAddAttributeSelector, receiveCall<addAttribute>},
    {XMLParseAddAttributeValueKindSelector, receiveCall<addAttributeValueKind>},
    {XMLParseSetEventParseRefConSelector, receiveCall<setHandler<&Handlers::refCon>>},
    {XMLParseSetStartElementHandlerSelector, receiveCall<setHandler<&Handlers::startElement>>},
    {XMLParseSetEndElementHandlerSelector, receiveCall<setHandler<&Handlers::endElement>>},
    {XMLParseSetStartDocumentHandlerSelector, receiveCall<setHandler<&Handlers::startDocument>>},
    {XMLParseSetEndDocumentHandlerSelector, receiveCall<setHandler<&Handlers::endDocument>>},
    {XMLParseSetCharDataHandlerSelector, receiveCall<setHandler<&Handlers::characters>>},
    {XMLParseSetCommentHandlerSelector, receiveCall<setHandler<&Handlers::comment>>},
    {XMLParseSetCDataHandlerSelector, receiveCall<setHandler<&Handlers::rawText>>},
    {XMLParseSetPreprocessInstructionHandlerSelector,
     receiveCall<setHandler<&Handlers::preprocessInstruction>>},
};

const ComponentRegistration registration{
    {'pars', 'xml ', 'vlmr', componentIsThreadSafe}, 1, "XML parser", operations};

}  // namespace

// A single component, so the address of the one record serves as an array of 1.
const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = 1;
  return &registration;
}
