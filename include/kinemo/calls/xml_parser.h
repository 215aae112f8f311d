// The XML parser ('pars', 'xml '). It makes a document of the elements declared before, or calls handlers.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    1, XMLParseDataRef,                         Word, Word, Word, Word)  // data reference, type, flags, &document (may be NULL)
KINEMO_CALL(    2, XMLParseFile,                            Word, Word, Word)
KINEMO_CALL(    3, XMLParseDisposeXMLDoc,                   Word)                    // document
KINEMO_CALL(    4, XMLParseGetDetailedParseError,           Word, Word)              // &line, &text (Str255)
KINEMO_CALL(    5, XMLParseAddElement,                      Word, Word, Word, Word)  // name, name space, &ID, flags
KINEMO_CALL(    6, XMLParseAddAttribute,                    Word, Word, Word, Word)  // element, name space, name, &ID
KINEMO_CALL(    7, XMLParseAddMultipleAttributes,           Word, Word, Word, Word)
KINEMO_CALL(    8, XMLParseAddAttributeAndValue,            Word, Word, Word, Word, Word, Word)
KINEMO_CALL(    9, XMLParseAddMultipleAttributesAndValues,  Word, Word, Word, Word, Word, Word)
KINEMO_CALL(   10, XMLParseAddAttributeValueKind,           Word, Word, Word, Word)  // element, attribute, kind, flags
KINEMO_CALL(   11, XMLParseAddNameSpace,                    Word, Word)
KINEMO_CALL(   12, XMLParseSetOffsetAndLimit,               Word, Word)
KINEMO_CALL(   13, XMLParseSetEventParseRefCon,             Word)                    // reference constant of all handlers
KINEMO_CALL(   14, XMLParseSetStartDocumentHandler,         Word)                    // (reference constant)
KINEMO_CALL(   15, XMLParseSetEndDocumentHandler,           Word)                    // (reference constant)
KINEMO_CALL(   16, XMLParseSetStartElementHandler,          Word)                    // (name, attributes, reference constant)
KINEMO_CALL(   17, XMLParseSetEndElementHandler,            Word)                    // (name, reference constant)
KINEMO_CALL(   18, XMLParseSetCharDataHandler,              Word)                    // (text between two tags, reference constant)
KINEMO_CALL(   19, XMLParseSetPreprocessInstructionHandler, Word)                    // (name, attributes, reference constant)
KINEMO_CALL(   20, XMLParseSetCommentHandler,               Word)                    // (text, reference constant)
KINEMO_CALL(   21, XMLParseSetCDataHandler,                 Word)                    // (text, reference constant); without it the text is character data
