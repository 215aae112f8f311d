// What a port keeps while it records a picture.
#pragma once

#include <string_view>

#include "host/grevel/pictures.h"
#include "host/grevel/port.h"

// What the drawing in a picture depends on. A picture begins with these values.
struct PictureState {
  SpanList clip{wholePlane};
  RGBColor foreground{0, 0, 0};
  RGBColor background{0xFFFF, 0xFFFF, 0xFFFF};
  RGBColor operation{0x8000, 0x8000, 0x8000};
  Pattern backPattern = plainPattern;
  Pattern penPattern = solidPattern;
  std::int16_t penMode = penCopy;
  Point penSize{1, 1};
  std::int16_t font = 0;
  std::uint8_t face = 0;
  std::int16_t textSize = 0;
  std::int16_t textMode = 1;
  struct Ratio {
    Point numerator{1, 1}, denominator{1, 1};
    bool operator==(const Ratio&) const = default;
  } ratio;  // of the text size
};

struct PictureRecorder {
  PicHandle picture;
  std::size_t length = sizeof(PictureRecord), room = sizeof(PictureRecord);  // of the handle
  bool full = false;                                                         // memory ran out
  PictureState written;
  bool stateUnknown = false;  // opcodes of others may have changed it
  bool bitsFollow = false;    // the last one belongs to the bits that come next
};

// For the standard procedures of a port that records. Each writes first what the port has changed since the
// last drawing.
void recordText(GrevelPort& port, std::string_view text, const PictureState::Ratio& ratio);
void recordUnicodeText(GrevelPort& port, std::u16string_view text, const PictureState::Ratio& ratio);
void recordLine(GrevelPort& port, Point to);
void recordRect(GrevelPort& port, std::int8_t verb, const Rect& rect);
void recordRRect(GrevelPort& port, std::int8_t verb, const Rect& rect, std::int16_t ovalWidth,
                 std::int16_t ovalHeight);
void recordOval(GrevelPort& port, std::int8_t verb, const Rect& rect);
void recordArc(GrevelPort& port, std::int8_t verb, const Rect& rect, std::int16_t start, std::int16_t angle);
void recordPoly(GrevelPort& port, std::int8_t verb, PolyHandle polygon);
void recordRgn(GrevelPort& port, std::int8_t verb, const SpanList& shape);
void recordComment(std::int16_t kind, std::int16_t size, Handle data);
void recordBits(GrevelPort& port, const BitMap* source, const Rect& from, const Rect& to, std::int16_t mode,
                RgnHandle mask);

void recordState(GrevelPort& port, const PictureState::Ratio& ratio = {});

void recordHeader(const RecordingParameters& header);

// The standard picture-write and picture-read procedures.
void putPictureBytes(const void* from, std::int16_t count);
void getPictureBytes(void* to, std::int16_t count);
