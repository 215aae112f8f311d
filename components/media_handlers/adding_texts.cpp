/*
 * Stores a styled text as one sample of a media, and reads back the marked characters that such a
 * sample carries. Both directions share one layout: a big-endian 16-bit length, the text itself,
 * then optionally a TextMarkAtom. Font, colours, box and flags go into the sample description
 * instead, so markIn needs only the data. Whoever changes the layout in addTextSample must change
 * markIn with it.
 */
#include "adding_texts.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <string>

#include "host/memory.h"
#include "kinemo/media_samples.h"
#include "kinemo/text_descriptions.h"

namespace {

constexpr RGBColor black{}, white{0xFFFF, 0xFFFF, 0xFFFF};

template <typename Record>
std::string bytesOf(const Record& record) {
  return {reinterpret_cast<const char*>(&record), sizeof record};
}

}  // namespace

OSErr addTextSample(MediaHandler* handler, const char* text, std::uint32_t length, std::int16_t font,
                    std::int16_t size, std::uint8_t face, const RGBColor* color, const RGBColor* background,
                    std::int16_t alignment, const Rect* box, std::uint32_t displayFlags, Word,
                    std::int16_t firstMarked, std::int16_t lastMarked, const RGBColor* markColor,
                    TimeValue duration, TimeValue* time) {
  // The upper limit also keeps the cast of the length to 16 bits below from losing anything.
  if ((!text && length > 0) || length > SHRT_MAX || duration <= 0) return paramErr;
  TextDescription description{};
  description.size = sizeof description;
  description.type = 'text';
  description.displayFlags = displayFlags;
  description.alignment = alignment;
  description.background = background ? *background : white;
  description.box = box ? *box : Rect{};
  description.font = font;
  description.face = face;
  description.fontSize = size;
  description.color = color ? *color : black;

  std::string sample = bytesOf(Big<std::uint16_t>(static_cast<std::uint16_t>(length)));
  sample.append(text ? text : "", length);
  // Equal or reversed ends leave the atom out. A start below 0 is raised to 0: -3 to 5 is stored
  // as 0 to 5.
  if (lastMarked > firstMarked) {
    const auto first = static_cast<std::uint32_t>(std::max<int>(firstMarked, 0));
    sample +=
        bytesOf(TextMarkAtom{sizeof(TextMarkAtom), 'hlit', first, static_cast<std::uint32_t>(lastMarked),
                             markColor ? *markColor : usualTextMark});
  }
  OwnedHandle data, described;
  OSErr error = QRMemPtrToHand(sample.data(), data.out(), static_cast<Size>(sample.size()));
  if (error == noErr) error = QRMemPtrToHand(&description, described.out(), sizeof description);
  if (error != noErr) return error;
  return AddMediaSample(handler->media, data, 0, static_cast<Size>(sample.size()), duration,
                        reinterpret_cast<SampleDescriptionHandle>(described.operator Handle()), 1, 0, time);
}

TextMark markIn(MediaHandler* handler, const ShownSample& shown) {
  OwnedHandle description, data;
  if (readSample(handler, shown.number, description.out(), data.out()) != noErr) return {};
  const Handle sample = data;
  const auto size = static_cast<std::size_t>(QRMemGetHandleSize(sample));
  if (size < 2) return {};
  // The atom lies directly behind the text: with 5 characters it begins at byte 7. A sample that
  // ends before a whole atom yields an empty mark.
  const std::size_t text = 2 + std::size_t{*reinterpret_cast<const Big<std::uint16_t>*>(*sample)};
  TextMarkAtom mark{};
  if (size < text + sizeof mark) return {};
  std::memcpy(static_cast<void*>(&mark), *sample + text, sizeof mark);
  if (mark.type != 'hlit' || mark.size != sizeof mark) return {};
  const auto place = [](std::uint32_t character) {
    // Stored positions have 32 bits. Without the limit 40000 would turn into -25536; so it becomes
    // 32767.
    return static_cast<std::int16_t>(std::min<std::uint32_t>(character, SHRT_MAX));
  };
  return {0, place(mark.first), place(mark.end), mark.color};
}
