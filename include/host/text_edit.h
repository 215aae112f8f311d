// Text edit: plain text of one font in a rectangle of a port, in lines, with a selection.
//
// Rectangles are in the port's coordinates. The text is laid out in the destination and seen in the view. Text
// in bytes is in Halden Roman.
#pragma once

#include "host/events.h"
#include "host/grevel/text.h"
#include "host/types.h"

struct TERec {
  Rect destination, view;
  std::int32_t scrolled;  // how far the text lies above its destination
  std::int16_t lineHeight, fontAscent;
  std::int32_t selectionStart, selectionEnd;  // in UniChars
  std::int32_t length;                        // of the text
  std::int32_t lineCount;
  std::int16_t justification;
  CGrafPtr port;
  Handle text;   // UniChars; belongs to the record
  Handle bytes;  // what TEGetText answers; NULL before that
  TextSettings font;
  bool isActive;
};
using TEHandle = TERec**;

enum TextJustification : std::int16_t { flushDefault = 0, center = 1, flushRight = -1, flushLeft = -2 };

// In the current port, with its font. NULL when memory is short.
TEHandle TENew(const Rect* destination, const Rect* view);
void TEDispose(TEHandle edit);
void TESetText(const void* text, Size length, TEHandle edit);
void TESetUnicodeText(const UniChar* text, std::int32_t count, TEHandle edit);
// Belongs to the record, and is that of now.
Handle TEGetText(TEHandle edit);
void TECalText(TEHandle edit);  // after fields were changed: makes the lines anew
void TESetAlignment(TextJustification justification, TEHandle edit);

void TEIdle(TEHandle edit);  // lets the caret blink
void TEUpdate(const Rect* rect, TEHandle edit);
void TEScroll(std::int32_t dh, std::int32_t dv, TEHandle edit);
void TESelView(TEHandle edit);  // scrolls until the selection is seen

void TEKey(char character, TEHandle edit);  // also arrows and backspace
void TESetSelect(std::int32_t start, std::int32_t end, TEHandle edit);
void TEDelete(TEHandle edit);
void TECut(TEHandle edit);
void TECopy(TEHandle edit);
void TEPaste(TEHandle edit);

// What was cut or copied goes to the scrap (host/scrap.h), and comes from there.
OSErr TEToScrap();
OSErr TEFromScrap();

// The place in the text that is nearest to a point of the port.
std::int32_t TEGetOffset(Point local, TEHandle edit);

// Draws text into a rectangle of the current port, erased first, in as many lines as it takes.
void TETextBox(const void* text, Size length, const Rect* box, TextJustification justification);
