// Converting text between encodings, and the encodings of languages.
#include "foundation/text_encodings.h"

#include <algorithm>

#include "host/errors.h"
#include "host/memory.h"
#include "host/text.h"
#include "metadata/language_codes.h"

namespace {

// The format is in bits 26 to 29 of an encoding. Clearing them leaves the encoding in its plain
// form, which has format 0.
constexpr std::uint32_t formatMask = 15u << 26;
constexpr std::uint32_t lowByteFirst = 5;

// For example, 0x14000100 has format 5 and 0x08000100 has format 2.
std::uint32_t formatOf(TextEncoding encoding) { return (encoding & formatMask) >> 26; }
bool isUnicode(TextEncoding encoding) { return (encoding & 0xFF00) == 0x0100; }
// Formats 0 and 4 count as the same byte order, so text passes between them without a change.
bool isHighByteFirst(TextEncoding encoding) {
  return isUnicode(encoding) && (formatOf(encoding) == 0 || formatOf(encoding) == 4);
}

// A converter of the host for one conversion.
class Converter {
 public:
  Converter(TextEncoding from, TextEncoding to) { error = TECCreateConverter(&converter_, from, to); }
  ~Converter() {
    // When creation failed there is nothing to dispose of. Code that uses the converter has to
    // look at error first.
    if (error == noErr) TECDisposeConverter(converter_);
  }
  // A copy would dispose of the same converter a second time.
  Converter(const Converter&) = delete;
  Converter& operator=(const Converter&) = delete;
  operator TextConverter*() const { return converter_; }

  OSErr error;

 private:
  TextConverter* converter_ = nullptr;
};

struct LanguageEncoding {
  std::uint8_t last;  // the row is for all languages after the one before, up to this
  std::uint32_t encoding, windowsEncoding;
  std::int16_t script;
};

// The rows must stay in ascending order of last, because rowOf takes the first one that reaches
// the code. Code 24 passes the row for 23 and gets the one that ends at 28.
constexpr LanguageEncoding gLanguageEncodingsTable[] = {
    {9, 0, 0x500, 0},    {10, 5, 0x505, 5},    {11, 1, 0x420, 1},   {12, 4, 0x506, 4},    {14, 0, 0x500, 0},
    {15, 37, 0x416, 0},  {16, 0, 0x500, 0},    {17, 35, 0x504, 0},  {18, 36, 0x501, 0},   {19, 2, 0x423, 2},
    {20, 4, 0x506, 4},   {21, 9, 0xFFFF, 9},   {22, 21, 0x41D, 21}, {23, 3, 0x422, 3},    {28, 29, 0x501, 29},
    {29, 0, 0x500, 0},   {30, 37, 0x416, 0},   {31, 4, 0x506, 4},   {32, 7, 0x502, 7},    {33, 25, 0x421, 25},
    {36, 0, 0x500, 0},   {37, 38, 0x500, 0},   {39, 29, 0x501, 29}, {40, 36, 0x500, 0},   {41, 5, 0x505, 5},
    {49, 7, 0x502, 7},   {50, 4, 0x506, 4},    {51, 24, 0x507, 24}, {52, 7, 0x502, 23},   {56, 7, 0x502, 7},
    {57, 27, 0x500, 27}, {58, 7, 0x502, 7},    {62, 4, 0x506, 4},   {63, 26, 0x500, 26},  {66, 9, 0x500, 9},
    {68, 13, 0x500, 13}, {69, 11, 0x500, 11},  {70, 10, 0x500, 10}, {71, 12, 0x500, 12},  {72, 17, 0x500, 17},
    {73, 16, 0x500, 16}, {74, 14, 0x500, 14},  {75, 15, 0x500, 15}, {76, 18, 0x500, 18},  {77, 19, 0x500, 19},
    {78, 20, 0x500, 20}, {79, 22, 0x500, 22},  {80, 30, 0x508, 30}, {83, 0, 0x500, 0},    {84, 4, 0x506, 4},
    {87, 28, 0x500, 28}, {94, 0, 0x500, 0},    {127, 0, 0, 0},      {134, 0, 0x500, 0},   {135, 7, 0x502, 7},
    {136, 4, 0x506, 4},  {137, 26, 0x500, 26}, {142, 0, 0x500, 0},  {143, 28, 0x500, 28}, {147, 0, 0x500, 0},
    {148, 6, 0x503, 6},  {151, 0, 0x500, 0},
};
// Stands for codes above the last row, that is, from 152 on.
constexpr LanguageEncoding unknownLanguage{0, 0xFFFF, 0xFFFF, 32};

const LanguageEncoding& rowOf(std::uint16_t classicCode) {
  for (const LanguageEncoding& row : gLanguageEncodingsTable) {
    if (classicCode <= row.last) return row;
  }
  return unknownLanguage;
}

// Callers pass null for the values they do not want.
void answer(const LanguageEncoding& row, std::uint32_t* encoding, std::uint32_t* windowsEncoding,
            std::int16_t* script) {
  if (encoding) *encoding = row.encoding;
  if (windowsEncoding) *windowsEncoding = row.windowsEncoding;
  if (script) *script = row.script;
}

// A packed code becomes the classic one; without one it stays.
OSErr toClassic(std::uint16_t* code) {
  // Codes below 1024 are classic already, and 32767 is also left as it is.
  if (*code < 1024 || *code > 32766) return noErr;
  std::uint16_t classic = 0;
  const OSErr error = KMGetLanguageCodeInfo(*code, 3, nullptr, nullptr, nullptr, &classic, nullptr);
  // On failure the code keeps its packed value. That is 1024 or more and thus beyond the table, so
  // rowOf then answers unknownLanguage.
  if (error == noErr) *code = classic;
  return error;
}

}  // namespace

// Converts into a handle that grows as needed, and sets the caller's handle only on success.
OSErr ConvertBufferToHandle(const void* bytes, TextEncoding source, TextEncoding destination, Size length,
                            Handle* text) {
  if (!bytes || !text) return paramErr;
  constexpr Size smallest = 16, step = 256;
  OSErr error = noErr;
  // The first guess is as many bytes as the input has, but at least 16, so that even very short
  // text starts with some room.
  OwnedHandle out(QRMemNewHandle(std::max(length, smallest), &error));
  if (error != noErr) return error;
  // Formats 0 and 4 mean the same order here, so both are reduced to the plain form before the
  // converter sees them.
  if (isHighByteFirst(source) && isHighByteFirst(destination)) {
    source &= ~formatMask;
    destination &= ~formatMask;
  }
  const Converter converter(source, destination);
  if (converter.error != noErr) return converter.error;

  const auto* in = static_cast<const char*>(bytes);
  Size written = 0;
  // Both calls go on where they stopped for want of room.
  const auto untilDone = [&](auto call) {
    for (;;) {
      Size produced = 0;
      // The address is taken anew in each round, since the block may move when it grows. A start
      // of 300 bytes becomes 556 and then 812.
      error = call(*out + written, QRMemGetHandleSize(out) - written, &produced);
      // Output that came before the room ran out counts too, so this is added before the error is
      // looked at.
      written += produced;
      if (error != textOutputFullErr) return error;
      error = QRMemSetHandleSize(out, QRMemGetHandleSize(out) + step);
      if (error != noErr) return error;
    }
  };
  untilDone([&](char* room, Size size, Size* produced) {
    Size used = 0;
    const OSErr result = TECConvertText(converter, in, length, &used, room, size, produced);
    in += used;
    // With in moved on as well, the next round begins at the first byte not yet converted.
    length -= used;
    return result;
  });
  // The converter may still hold back output after the last input byte; flushing adds it behind
  // the rest.
  if (error == noErr) {
    untilDone(
        [&](char* room, Size size, Size* produced) { return TECFlushText(converter, room, size, produced); });
  }
  // Cuts off the room that was not used.
  if (error == noErr) error = QRMemSetHandleSize(out, written);
  if (error == noErr) *text = out.release();
  return error;
}

// Swaps the two bytes of each unit, which serves both directions. An odd last byte is dropped: 5
// bytes give 4.
OSErr KMFlipUnicodeTextBufferToHandle(const void* bytes, Size length, Handle* text) {
  const Size size = length & ~Size{1};
  Handle flipped = QRMemNewHandle(size);
  if (!flipped) return memFullErr;
  const auto* in = static_cast<const char*>(bytes);
  for (Size i = 0; i < size; i += 2) {
    (*flipped)[i] = in[i + 1];
    (*flipped)[i + 1] = in[i];
  }
  *text = flipped;
  return noErr;
}

// Works in up to three steps: flip the source to high byte first, convert, and flip the result.
// Steps that are not needed are left out.
OSErr KMTextConvertBufferToHandle(TextEncoding source, TextEncoding destination, const void* bytes,
                                  Size length, Handle* text) {
  // The language table uses this value where it has no encoding to offer, so it can arrive here
  // from a lookup.
  if (destination == 0xFFFF) return textEncodingUnknownErr;
  if (!text || (length > 0 && !bytes)) return paramErr;
  const bool flipsSource = formatOf(source) == lowByteFirst,
             flipsResult = formatOf(destination) == lowByteFirst;
  // In these cases the bytes are already right and a plain copy will do. Empty text takes this way
  // too, even with null bytes.
  if (source == destination || length == 0 || (flipsSource && flipsResult) ||
      (isHighByteFirst(source) && isHighByteFirst(destination))) {
    return QRMemPtrToHand(bytes, text, length);
  }
  // The converter gets and gives 16-bit text with the high byte first.
  OwnedHandle current;
  OSErr error = flipsSource ? KMFlipUnicodeTextBufferToHandle(bytes, length, current.out())
                            : QRMemPtrToHand(bytes, current.out(), length);
  // The flipped text is now in the plain form, and the encoding has to say so. From 0x14000100 to
  // 0x0100 both are then equal, and the converter is not needed.
  if (flipsSource) source &= ~formatMask;
  if (flipsResult) destination &= ~formatMask;
  if (error == noErr && source != destination) {
    Handle converted = nullptr;
    error = ConvertBufferToHandle(*current, source, destination, QRMemGetHandleSize(current), &converted);
    // Frees the previous step's text. After an error converted is still null, so nothing is kept.
    current.reset(converted);
  }
  if (error == noErr && flipsResult) {
    Handle flipped = nullptr;
    error = KMFlipUnicodeTextBufferToHandle(*current, QRMemGetHandleSize(current), &flipped);
    current.reset(flipped);
  }
  if (error == noErr) *text = current.release();
  return error;
}

void KMGetTextEncodingFromLangCode(std::uint16_t language, std::uint32_t* encoding,
                                   std::uint32_t* windowsEncoding, std::int16_t* script) {
  // The error can be ignored, because a code that stays packed finds the unknown row.
  toClassic(&language);
  answer(rowOf(language), encoding, windowsEncoding, script);
}

void KMGetTextEncodingFromLangCode_priv(std::uint16_t language, std::uint32_t* encoding,
                                        std::uint32_t* windowsEncoding, std::int16_t* script) {
  KMGetTextEncodingFromLangCode(language, encoding, windowsEncoding, script);
}

OSErr KMGetTextEncodingFromISOLangCode(std::uint32_t language, std::uint32_t* encoding,
                                       std::uint32_t* windowsEncoding, std::int16_t* script) {
  // If the lookup sets nothing, this value lies beyond the table and leads to the unknown row.
  std::uint16_t classic = 32767;
  OSErr error = KMGetLanguageCodeInfo(language, 1, nullptr, nullptr, nullptr, &classic, nullptr);
  // The lookup may give a packed code, which needs a second step. The error returned is then that
  // of the second step.
  if (classic >= 1024 && classic <= 32766) error = toClassic(&classic);
  // The answers are filled in even when an error is returned.
  answer(rowOf(classic), encoding, windowsEncoding, script);
  return error;
}

OSErr KMGetLanguageCodeInfoFromLocale(const char* locale, std::int32_t length, std::uint32_t* language,
                                      std::uint32_t* region, std::uint16_t* packed, std::uint16_t* classic) {
  return KMMetaDataPrivGetLanguageCodeInfo(locale, length, language, region, packed, classic);
}
