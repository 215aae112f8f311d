// The documents that the XML parser ('pars', 'xml ') makes; see kinemo/calls/xml_parser.h. Whoever parsed one
// disposes of it with XMLParseDisposeXMLDoc.
//
// Texts end with a zero byte. They are UTF-8, unless the document was not and named no encoding: then they
// are its own bytes.
#pragma once

#include <cstring>

#include "host/types.h"

// How XMLParseDataRef parses.
inline constexpr std::uint32_t xmlParseDocument = 2;        // makes a document
inline constexpr std::uint32_t xmlParseEvents = 4;          // only calls the handlers
inline constexpr std::uint32_t xmlParseKeepWhiteSpace = 8;  // blanks between elements are contents as well
inline constexpr std::uint32_t xmlParseKeepPositions = 16;  // see xmlPosition

inline constexpr OSErr invalidXMLErr = -9406;  // the text is no XML, or is nested too deep

inline constexpr std::int32_t undeclaredXMLName = -1;  // instead of an identifier

// How the value of a declared attribute is read.
inline constexpr std::int32_t xmlTextValue = 0, xmlNumberValue = 1;

// What an element holds.
inline constexpr std::int32_t xmlElementContent = 1, xmlTextContent = 2;

// The 32-bit machine's records have no gaps.
#if __SIZEOF_POINTER__ == 4
#pragma pack(push, 2)
#endif
struct XMLAttribute {
  std::int32_t id;  // 0 ends an array of attributes
  const char* name;
  std::int32_t valueKind;
  std::int32_t number;  // of an xmlNumberValue
  std::int16_t reserved;
  const char* value;  // the text, of whatever kind
};
#if __SIZEOF_POINTER__ == 4
#pragma pack(pop)
static_assert(sizeof(XMLAttribute) == 22);
#endif

struct XMLContent;

struct XMLElement {
  std::int32_t id;
  const char* name;
  const XMLAttribute* attributes;  // or NULL
  const XMLContent* contents;      // or NULL
};

struct XMLContent {
  std::int32_t kind;  // 0 ends an array of contents
  union {
    XMLElement element;
    const char* text;
  };
};

struct XMLDocument {
  Handle storage;  // begins with xmlPositionsMark when there are positions
  XMLElement root;
};

inline constexpr std::uint32_t xmlPositionsMark = 0x00FF00FF;

// Where in the parsed bytes something began: the name of an element or attribute, or an array of contents.
// An attribute has the place of its tag. The position lies in the 4 bytes in front.
inline std::uint32_t xmlPosition(const void* nameOrContents) {
  std::uint32_t position;
  std::memcpy(&position, static_cast<const char*>(nameOrContents) - sizeof position, sizeof position);
  return position;
}
