// The bytes of pictures, on their way through the port's procedures. pictures.md lays them down.
#pragma once

#include <array>
#include <cstring>
#include <type_traits>

#include "host/grevel/pictures/picture_recorder.h"

// Puts together one opcode and its data, and writes it when it ends, filled up to an even number of bytes.
class OpcodeWriter {
 public:
  explicit OpcodeWriter(std::uint16_t code) { put(code); }
  ~OpcodeWriter();
  OpcodeWriter(const OpcodeWriter&) = delete;
  OpcodeWriter& operator=(const OpcodeWriter&) = delete;

  template <typename T>
  requires std::is_integral_v<T>
  void put(T value) {
    const Big<T> stored = value;
    bytes(&stored, sizeof stored);
  }
  void put(Point p) { put(p.v), put(p.h); }
  void put(const Rect& r) { put(r.top), put(r.left), put(r.bottom), put(r.right); }
  void put(const RGBColor& c) { put(c.red), put(c.green), put(c.blue); }
  void put(const Pattern& p) { bytes(p.rows, sizeof p.rows); }
  void put(const PictureState::Ratio& r) { put(r.numerator), put(r.denominator); }
  void put(const SpanList& shape);  // as a region
  void bytes(const void* from, std::size_t count);

 private:
  void flush();
  std::array<char, 512> buffer_;
  std::size_t used_ = 0;
  bool odd_ = false;
};

// A region handle for as long as the object lives. It is NULL, and the drawing error set, when there cannot
// be one.
class TemporaryRegion {
 public:
  explicit TemporaryRegion(const SpanList& shape);
  ~TemporaryRegion() { DisposeRgn(region_); }
  TemporaryRegion(const TemporaryRegion&) = delete;
  TemporaryRegion& operator=(const TemporaryRegion&) = delete;
  operator RgnHandle() const { return region_; }

 private:
  RgnHandle region_;
};

// Makes this the drawing error, unless there is one already. Answers false.
bool failPicture(OSErr error);

// Read the picture that this thread plays. The answer is false after an error, also an earlier one.
bool readBytes(void* to, std::size_t count);
bool skipBytes(std::size_t count);

template <typename T>
requires std::is_integral_v<T>
bool readField(T& value) {
  Big<T> stored;
  if (!readBytes(&stored, sizeof stored)) return false;
  value = stored;
  return true;
}
bool readField(SpanList& shape);
inline bool readField(Pattern& p) { return readBytes(p.rows, sizeof p.rows); }

template <typename... Fields>
bool readFields(Fields&... fields) {
  return (readField(fields) && ...);
}
inline bool readField(Point& p) { return readFields(p.v, p.h); }
inline bool readField(Rect& r) { return readFields(r.top, r.left, r.bottom, r.right); }
inline bool readField(PictureState::Ratio& r) { return readFields(r.numerator, r.denominator); }
inline bool readField(RGBColor& c) { return readFields(c.red, c.green, c.blue); }
