/*
 * Opens a movie from an XML file by parsing only as far as the instruction that names a MIME type,
 * then looking for an importer that declares this type. The parser's callbacks write the type into
 * a string that findMIMEType gives them as their reference, and end the parse with an error code.
 * The importer found then builds the movie from the same data reference. isStartOfXML stands apart
 * and needs only the first bytes.
 */
#include "moviefile/open/xml_movies.h"

#include <algorithm>
#include <string>

#include "foundation/atoms.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "host/pascal_text.h"
#include "kinemo/callbacks.h"
#include "kinemo/calls/standard.h"
#include "kinemo/calls/xml_parser.h"
#include "kinemo/errors.h"
#include "kinemo/xml_document.h"
#include "moviefile/open/importers.h"
#include "moviefile/open/importing.h"
#include "moviefile/open/mime_types.h"

namespace {

constexpr OSErr noXMLMovie = -1;
constexpr ComponentResult stopParsing = userCanceledErr;

// Only what stands before the first element counts.
ComponentResult startElementCallback(const char*, const char**, Word) { return stopParsing; }

// The first instruction for this target ends the parse, even when it has no type, so a later one
// is not seen.
ComponentResult preprocessInstructionCallback(const char* target, const char** attributes, Word type) {
  if (!isSameText(target, "kinemo")) return noErr;
  // Names and values alternate and a null name ends them, hence the steps of two.
  for (; attributes && attributes[0]; attributes += 2) {
    if (isSameText(attributes[0], "type"))
      *type.to<std::string*>() = std::string(attributes[1]).substr(0, 255);
  }
  return stopParsing;
}

OSErr findMIMEType(Handle dataRef, OSType dataRefType, const MovieCreationOptions* options,
                   std::string* type) {
  OwnedInstance parser;
  if (OpenADefaultComponent('pars', 'xml ', parser.out()) != noErr) return noXMLMovie;
  XMLParseSetEventParseRefCon(parser, type);
  XMLParseSetStartElementHandler(parser, startElementCallback);
  XMLParseSetPreprocessInstructionHandler(parser, preprocessInstructionCallback);
  if (options) {
    KMSetComponentProperty(parser, 'ctxt', 'cops', sizeof options->securityPolicy, &options->securityPolicy);
  }
  const ComponentResult result = XMLParseDataRef(parser, dataRef, dataRefType, xmlParseEvents, nullptr);
  // Stopping is no failure here. Both callbacks stop alike, so only an empty string tells that an
  // element came first.
  if (result != noErr && result != stopParsing) return static_cast<OSErr>(result);
  return type->empty() ? noXMLMovie : OSErr{noErr};
}

Component importerForMIMEType(std::string_view type) {
  constexpr std::uint32_t wanted = importsDataRefs | declaresMIMETypes | importsInPlace | importsXML;
  for (const ImporterResource& one : importerResources('mime', wanted, wanted)) {
    const HandleLock lock(one.resource);
    KMAtom atom = 0;
    for (std::int16_t i = 1; (atom = KMFindChildByIndex_priv(one.resource, rootAtom, 'mime', i, nullptr));
         ++i) {
      std::int32_t size = 0;
      void* text = nullptr;
      if (KMGetAtomDataPtr_priv(one.resource, atom, &size, &text) == noErr &&
          isSameText({static_cast<const char*>(text), static_cast<std::size_t>(size)}, type)) {
        return one.importer;
      }
    }
  }
  return nullptr;
}

}  // namespace

bool isStartOfXML(const void* bytes) {
  const std::string_view start(static_cast<const char*>(bytes), 8);
  using namespace std::literals;
  // The sv suffix keeps the zeros inside the UTF-16 patterns, which as plain C strings would end
  // at them. No pattern is longer than the 8 bytes that the caller must have.
  const std::string_view known[] = {
      "<?xm"sv,         "\xEF\xBB\xBF<?xml"sv, "\xFE\xFF\0<\0?\0x"sv, "\xFF\xFE<\0?\0x\0"sv,
      "\0<\0?\0x\0m"sv, "<\0?\0x\0m\0"sv};
  return std::any_of(std::begin(known), std::end(known),
                     [&](std::string_view one) { return start.starts_with(one); });
}

OSErr NewXMLMovieFromDataRef(Movie* movie, std::uint32_t flags, Handle dataRef, OSType dataRefType,
                             const MovieCreationOptions* options) {
  std::string type;
  if (const OSErr error = findMIMEType(dataRef, dataRefType, options, &type)) return error;
  // Starts as false, so that a type of which nothing is known goes on to the search for an
  // importer.
  bool isMovie = false;
  std::uint32_t size = sizeof isMovie;
  dropError(
      "most types say nothing of it",
      KMGetMIMETypeInfo_priv(type.data(), static_cast<std::uint16_t>(type.size()), 'moov', &isMovie, &size));
  if (isMovie) return noMovieFound;
  const Component importer = importerForMIMEType(type);
  if (!importer) return noHandlerFound;
  return newMovieFromDataRefFromComponent(movie, importer, dataRef, dataRefType, flags, options);
}
