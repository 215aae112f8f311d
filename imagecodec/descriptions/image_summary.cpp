// What an image is, in words for the user.
#include "imagecodec/descriptions/image_summary.h"

#include "host/memory.h"
#include "host/mirel/owned.h"
#include "host/text.h"
#include "imagecodec/codec_lookup.h"
#include "imagecodec/image_geometry.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "kinemo/image_properties.h"
#include "kinemo/resources.h"

namespace {

using Text = Owned<MRStringRef>;

// The strings of the library's list. ^0 and ^1 in them stand for what is put in.
enum SummaryString : std::int16_t { size = 1, displaySize, colors, firstDepth, otherDepth = 11 };

// Composes a line of text on an image: the name of its codec, its encoded size, its display size
// where that differs, and its colours. The wording comes from a string list, whose patterns are
// filled in and appended one after another to a copy of the codec name. An empty Text stands for
// anything that could not be had; a missing pattern drops its own part, while without a codec name
// there is no summary.
Text fromPString(ConstStr255Param text) {
  return Text(text[0] ? MRStringCreateWithPString(nullptr, text, GetApplicationTextEncoding()) : nullptr);
}

Text summaryString(std::int16_t index) {
  constexpr std::int16_t list = -19112;
  Str255 text{};
  KMGetDorvikIndString(list, index, 0, text);
  return fromPString(text);
}

Text number(std::int32_t value) {
  return Text(MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("%d"), int{value}));
}

void append(MRMutableStringRef summary, std::int16_t index, const Text& first, const Text& second = Text()) {
  const Text pattern = summaryString(index);
  const Owned<MRMutableStringRef> text(pattern ? MRStringCreateMutableCopy(nullptr, pattern) : nullptr);
  if (!text) return;
  const auto put = [&](MRStringRef place, const Text& value) {
    // The range is measured anew for each replacement, because the one before may have changed the
    // length.
    if (value) MRStringFindAndReplace(text, place, value, {0, MRStringGetLength(text)}, 0);
  };
  put(MRLiteral("^0"), first);
  put(MRLiteral("^1"), second);
  MRStringAppend(summary, text);
}

std::int16_t depthString(std::int16_t depth) {
  constexpr std::int16_t depths[] = {1, 2, 4, 8, 16, 24, 32};
  // Depths from 33 to 40 share the strings of the depths 32 lower: 40 becomes 8, the fourth in the
  // list, and gives string 4 + 3 = 7.
  if (depth > 32 && depth <= 40) depth -= 32;
  for (std::size_t i = 0; i < std::size(depths); ++i) {
    // The seven strings from firstDepth on must follow the order of depths; otherDepth comes right
    // after them.
    if (depths[i] == depth) return static_cast<std::int16_t>(firstDepth + static_cast<int>(i));
  }
  return otherDepth;
}

// The decompressor that the user knows the format by, if there is exactly one.
Component onlyDecompressor(ImageDescriptionHandle description) {
  const OSType type = (*description)->codec;
  // Two DV codes that the format table lacks are added here.
  const bool isDV = dvFormatOf(description) || type == 'dv1n' || type == 'dv1p';
  Component codec = nullptr, any = nullptr, plain = nullptr;
  int count = 0, plainCount = 0;
  while ((codec = FindNextCodecComponent(codec, type, false, installedCodecs))) {
    any = codec;
    ++count;
    // Effects may be registered under the same type as a DV decompressor. They are told apart by
    // whether they answer the effect setup call.
    const bool isEffect = CallComponentCanDo(codec, ImageCodecEffectSetupSelector);
    if (isDV && !isEffect) {
      plain = codec;
      ++plainCount;
    }
  }
  // A sole component is taken whatever it is. Among several, only DV goes on to look for a single
  // one that is no effect; for other types plainCount stays 0 and the result is null.
  if (count == 1) return any;
  return plainCount == 1 ? plain : nullptr;
}

Text nameOfComponent(Component codec) {
  const OwnedHandle name(QRMemNewHandle(0));
  ComponentDescription ignored{};
  if (!codec || !name || GetComponentInfo(codec, &ignored, name) != noErr) return {};
  return QRMemGetHandleSize(name) > 0 ? fromPString(reinterpret_cast<ConstStr255Param>(*Handle{name}))
                                      : Text();
}

// The first byte is the length, which leaves room for 31 characters. A greater length would run
// past the array, so it counts as no name.
Text shortName(const std::uint8_t (&name)[32]) { return name[0] < sizeof name ? fromPString(name) : Text(); }

Text nameOfCodec(ImageDescriptionHandle description) {
  // From the most to the least telling: the component's name, the name in the description, the
  // codec's type name, the code in quotes and at last a fixed word.
  if (Text name = nameOfComponent(onlyDecompressor(description))) return name;
  if (Text name = shortName((*description)->name)) return name;
  const OSType type = (*description)->codec;
  CodecInfo info;
  if (GetCodecInfo(&info, type, anyCodec) == noErr) {
    if (Text name = shortName(info.typeName)) return name;
  }
  // Big-endian order puts the four characters in memory as they are read.
  const Big<OSType> characters(type);
  const Text code(MRStringCreateWithBytes(nullptr, &characters, sizeof characters, encodingRoman, false));
  if (code) return Text(MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("'%@'"), code.get()));
  return Text(MRLiteral("Unknown"));
}

template <typename Value>
Value property(ImageDescriptionHandle description, OSType id) {
  // The error is dropped, as a property that cannot be read simply counts as zero.
  Value value{};
  ICMImageDescriptionGetProperty(description, 'idsc', id, sizeof value, &value, nullptr);
  return value;
}

}  // namespace

MRStringRef createImageSummary(ImageDescriptionHandle description) {
  const Text codec = nameOfCodec(description);
  const Owned<MRMutableStringRef> summary(codec ? MRStringCreateMutableCopy(nullptr, codec) : nullptr);
  if (!summary) return nullptr;
  const auto width = property<std::int32_t>(description, 'encw'),
             height = property<std::int32_t>(description, 'ench');
  append(summary, size, number(width), number(height));
  const auto shownWidth = property<std::int32_t>(description, 'disw');
  const auto shownHeight = property<std::int32_t>(description, 'dish');
  // 'dvc ' at 720 by 480 is shown at 640 by 480, so both sizes appear. With square pixels and no
  // clean aperture they agree, and one is enough.
  if (shownWidth != width || shownHeight != height) {
    append(summary, displaySize, number(shownWidth), number(shownHeight));
  }
  append(summary, colors, summaryString(depthString((*description)->depth)));
  // The caller owns this copy; the mutable string goes away with its owner.
  return MRStringCreateCopy(nullptr, summary);
}
