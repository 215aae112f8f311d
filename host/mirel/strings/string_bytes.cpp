// Strings from bytes in an encoding, and back.
#include <cstring>
#include <memory>
#include <new>

#include "host/errors.h"
#include "host/mirel/data.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/mirel/strings/text.h"
#include "host/text.h"
#include "host/text/encodings.h"

namespace {

// Takes a byte-order mark off the front of the text and lets it decide the encoding.
void readByteOrderMark(std::string_view& text, TextEncoding& encoding) {
  // The UTF-8 mark is dropped and the encoding stays, as UTF-8 has a single byte order.
  if (isUTF8(encoding) && text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  if (!isUTF16(encoding)) return;
  const bool littleEndian = text.starts_with("\xFF\xFE");
  if (!littleEndian && !text.starts_with("\xFE\xFF")) return;
  // The mark wins over the order the caller named: FF FE 41 00 passed as big-endian turns
  // little-endian, and 41 00 is left, an "A".
  encoding = littleEndian ? encodingUTF16LittleEndian : encodingUTF16BigEndian;
  text.remove_prefix(2);
}

// Places bytes one after the other in a buffer, or only counts them when there is none.
struct Output {
  std::uint8_t* buffer;
  std::size_t size;
  std::size_t used = 0;

  Conversion add(TextEncoding encoding, std::u16string_view units) {
    const Conversion step = encodeText(encoding, units.data(), units.size(), buffer ? buffer + used : nullptr,
                                       buffer ? size - used : 0);
    used += step.produced;
    return step;
  }
};

bool convertsTo(TextEncoding encoding, std::u16string_view units) {
  return encodeText(encoding, units.data(), units.size(), nullptr, 0).end == Conversion::finished;
}

}  // namespace

// Decodes up to 256 units a round. A byte that is not UTF-8 is read as Roman, alone, and UTF-8 is
// tried again behind it, so each round moves on: 41 FF 42 gives "A", the Roman character for FF,
// and "B". Lack of memory shows in isComplete() afterwards.
void TextBuilder::addBytes(std::string_view bytes) {
  while (!bytes.empty()) {
    char16_t units[256];
    Conversion step = decodeText(encodingUTF8, bytes.data(), bytes.size(), units, std::size(units));
    add({units, step.produced});
    bytes.remove_prefix(step.used);
    if (step.end == Conversion::finished) return;
    if (step.end == Conversion::full) continue;
    step = decodeText(encodingRoman, bytes.data(), 1, units, std::size(units));
    add({units, step.produced});
    bytes.remove_prefix(1);
  }
}

// NULL for a negative length, missing bytes, an unknown encoding or bytes that do not decode to
// their end; a part is not returned. A byte-order mark is looked for only when external is true.
MRStringRef MRStringCreateWithBytes(MRAllocatorRef allocator, const void* bytes, MRIndex length,
                                    TextEncoding encoding, bool external) {
  return withoutExceptions([&]() -> MRStringRef {
    if (length < 0 || (length > 0 && !bytes) || !isKnownEncoding(encoding)) return nullptr;
    std::string_view text(static_cast<const char*>(bytes), static_cast<std::size_t>(length));
    if (external) readByteOrderMark(text, encoding);
    // ASCII is taken to read the same in the encodings other than UTF-16, so it needs no decoding.
    // Text with a zero byte does not count as plain and is decoded.
    if (!isUTF16(encoding) && isPlainText(text)) return makeString(allocator, text);

    // No encoding makes more units than there are bytes.
    char16_t few[256];
    std::unique_ptr<char16_t[]> many;
    if (text.size() > std::size(few)) {
      many.reset(new (std::nothrow) char16_t[text.size()]);
      if (!many) return nullptr;
    }
    char16_t* units = many ? many.get() : few;
    const Conversion result =
        decodeText(encoding, text.data(), text.size(), units, std::max(text.size(), std::size(few)));
    return result.end == Conversion::finished ? makeString(allocator, {units, result.produced}) : nullptr;
  });
}

MRStringRef MRStringCreateWithCString(MRAllocatorRef allocator, const char* text, TextEncoding encoding) {
  const std::size_t length = text ? std::strlen(text) : 0;
  // Checked here so that the cast to MRIndex below cannot overflow.
  if (!text || length > INT32_MAX) return nullptr;
  return MRStringCreateWithBytes(allocator, text, static_cast<MRIndex>(length), encoding, false);
}

MRStringRef MRStringCreateWithPString(MRAllocatorRef allocator, ConstStr255Param text,
                                      TextEncoding encoding) {
  // The first byte is the count, 0 to 255; the text follows and needs no closing zero.
  return text ? MRStringCreateWithBytes(allocator, text + 1, text[0], encoding, false) : nullptr;
}

void MRStringAppendCString(MRMutableStringRef string, const char* more, TextEncoding encoding) {
  const Owned<MRStringRef> text(MRStringCreateWithCString(nullptr, more, encoding));
  if (text) MRStringAppend(string, text);
}

// Returns how many units were taken, while used gets the bytes. "aéb" in ASCII with '?' as loss
// byte gives 3 units and 3 bytes; with loss byte 0 it stops before the é and gives 1 and 1.
// Without a buffer the bytes are only counted.
static MRIndex getBytes(MRStringRef string, MRRange range, TextEncoding encoding, std::uint8_t lossByte,
                        bool external, void* buffer, MRIndex size, MRIndex* used) {
  if (used) *used = 0;
  if (!string || !isKnownEncoding(encoding) || (buffer && size < 0)) return 0;
  range = string->units.cut(range);
  std::u16string_view rest = string->view().substr(range.location, range.length);
  Output out{static_cast<std::uint8_t*>(buffer), static_cast<std::size_t>(buffer ? size : 0)};
  // Plain encodingUTF16 gets a mark; UTF-8 and the encodings that name a byte order do not. When
  // the mark does not fit, no unit is taken.
  if (external && encoding == encodingUTF16 && out.add(encoding, u"\uFEFF").end == Conversion::full) return 0;
  while (!rest.empty()) {
    const Conversion step = out.add(encoding, rest);
    rest.remove_prefix(step.used);
    if (step.end == Conversion::finished || step.end == Conversion::full || lossByte == 0) break;
    const char16_t loss = lossByte;
    // When the loss byte does not fit, the units it stands for stay in the rest and count as not
    // taken.
    if (out.add(encoding, {&loss, 1}).end != Conversion::finished) break;
    rest.remove_prefix(step.end == Conversion::cut ? rest.size() : step.length);
  }
  if (used) *used = static_cast<MRIndex>(std::min<std::size_t>(out.used, INT32_MAX));
  return range.length - static_cast<MRIndex>(rest.size());
}

MRIndex MRStringGetBytes(MRStringRef string, MRRange range, TextEncoding encoding, std::uint8_t lossByte,
                         bool external, void* buffer, MRIndex size, MRIndex* used) {
  return withoutExceptionsOr<MRIndex>(
      0, [&] { return getBytes(string, range, encoding, lossByte, external, buffer, size, used); });
}

bool MRStringGetCString(MRStringRef string, char* buffer, MRIndex size, TextEncoding encoding) {
  if (!buffer || size <= 0) return false;
  MRIndex used = 0;
  const MRIndex length = MRStringGetLength(string);
  // One byte is kept back for the closing zero. Text that does not convert or fit whole leaves an
  // empty string, not a part.
  const bool whole =
      string && MRStringGetBytes(string, {0, length}, encoding, 0, false, buffer, size - 1, &used) == length;
  buffer[whole ? used : 0] = '\0';
  return whole;
}

bool MRStringGetPString(MRStringRef string, unsigned char* buffer, MRIndex size, TextEncoding encoding) {
  if (!buffer || size <= 0) return false;
  MRIndex used = 0;
  const MRIndex length = MRStringGetLength(string);
  // The count takes one byte and must fit in it: a buffer of 100 leaves 99 for the text, one of
  // 1000 leaves 255.
  const MRIndex room = std::min(size - 1, 255);
  const bool whole =
      string && MRStringGetBytes(string, {0, length}, encoding, 0, false, buffer + 1, room, &used) == length;
  buffer[0] = static_cast<unsigned char>(whole ? used : 0);
  return whole;
}

MRIndex MRStringGetMaximumSizeForEncoding(MRIndex length, TextEncoding encoding) {
  const bool oneByte = encoding == encodingASCII || encoding == encodingRoman ||
                       encoding == encodingFileNames || encoding == encodingWindowsLatin1;
  // A UTF-8 unit takes at most 3 bytes; a surrogate pair takes 4 for its two units. So 5 units
  // give 15, or 10 in UTF-16. The product has 64 bits, so that it can pass INT32_MAX before it is
  // capped.
  const std::int64_t perUnit = isUTF8(encoding) ? 3 : oneByte ? 1 : 2;
  return static_cast<MRIndex>(std::min<std::int64_t>(std::max(length, 0) * perUnit, INT32_MAX));
}

TextEncoding MRStringGetSmallestEncoding(MRStringRef string) {
  const std::u16string_view units = string->view();
  return withoutExceptionsOr<TextEncoding>(encodingUTF16, [&]() -> TextEncoding {
    if (convertsTo(encodingASCII, units)) return encodingASCII;
    if (convertsTo(encodingRoman, units)) return encodingRoman;
    const Conversion utf8 = encodeText(encodingUTF8, units.data(), units.size(), nullptr, 0);
    // Nine ASCII units and one of three bytes make 12, less than 20, so UTF-8 is chosen. Ten units
    // of three bytes make 30, and UTF-16 is chosen, as it is on a tie.
    const bool isShorter = utf8.end == Conversion::finished && utf8.produced < units.size() * 2;
    return isShorter ? encodingUTF8 : encodingUTF16;
  });
}

MRDataRef MRStringCreateExternalRepresentation(MRAllocatorRef allocator, MRStringRef string,
                                               TextEncoding encoding, std::uint8_t lossByte) {
  return withoutExceptions([&]() -> MRDataRef {
    const MRRange all{0, MRStringGetLength(string)};
    MRIndex size = 0;
    if (!string || !isKnownEncoding(encoding) ||
        MRStringGetBytes(string, all, encoding, lossByte, true, nullptr, 0, &size) != all.length) {
      return nullptr;
    }
    const Owned<MRMutableDataRef> bytes(MRDataCreateMutable(nullptr, size));
    if (bytes) MRDataSetLength(bytes, size);
    // MRDataSetLength is not asked for a result, so the length is read back to see whether it was
    // reached.
    if (!bytes || MRDataGetLength(bytes) != size) return nullptr;
    // Encoding, loss byte and mark must be the same as in the counting pass, or size would not
    // match what is written.
    MRStringGetBytes(string, all, encoding, lossByte, true, MRDataGetMutableBytes(bytes), size, nullptr);
    return MRDataCreate(allocator, MRDataGetBytes(bytes), size);
  });
}
