// One run through the bytes of a document.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "document.h"
#include "kinemo/callbacks.h"
#include "vocabulary.h"

// What the client hears of while its document is parsed. Any answer but 0 stops the parser.
struct Handlers {
  Word refCon;
  StartElementHandlerUPP startElement = nullptr;
  EndElementHandlerUPP endElement = nullptr;
  PreprocessInstructionHandlerUPP preprocessInstruction = nullptr;
  StartDocumentHandlerUPP startDocument = nullptr;
  EndDocumentHandlerUPP endDocument = nullptr;
  CharDataHandlerUPP characters = nullptr;
  CommentHandlerUPP comment = nullptr;
  CDataHandlerUPP rawText = nullptr;
};

struct ParseReport {
  std::int32_t line = 0;
  std::string text;
};

// The answer is 0, that of a handler, or an error with a report. `document` may be NULL.
ComponentResult parse(std::string_view bytes, std::uint32_t flags, const Vocabulary& vocabulary,
                      const Handlers& handlers, std::unique_ptr<Document>* document, ParseReport* report);
