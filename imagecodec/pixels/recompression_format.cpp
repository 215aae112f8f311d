// The pixel format in which an image goes from its decompressor to a compressor of another type.
#include <algorithm>
#include <optional>
#include <vector>

#include "host/errors.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/system.h"
#include "imagecodec/codec_lookup.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/extensions.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/pixel_formats.h"
#include "imagesequence/sequences.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/codec_abilities.h"

namespace {

using Formats = std::vector<OSType>;

// What the decompressor is asked for.
struct Advice {
  // Starts as normal or high by the caller's wish, but a reduced DV size replaces it whatever that
  // wish was.
  std::uint32_t quality;
  bool halfHeight = false;
  std::int32_t width, height;
};

constexpr std::uint32_t highQuality = 0x3FF, normalQuality = 0x200;

// DV can be decompressed to half its rows, and with a fast processor to a quarter of its pixels, in less
// time.
void useSmallerDV(ImageDescriptionHandle description, std::int32_t width, std::int32_t height,
                  Advice* advice) {
  if (width == 0 || height == 0) return;  // nobody knows how large it will be
  const OSType codec = (*description)->codec;
  if (codec != 'dvc ' && codec != 'dvcp' && codec != 'dvpp' && codec != 'dv5n' && codec != 'dv5p') return;
  std::uint32_t features = 0;
  constexpr std::uint32_t hasVectorUnit = 0x10;
  const bool isFast = Gestalt('ppcf', &features) == noErr && features & hasVectorUnit;
  // For a source of 720 by 480, a height of 240 or less counts as half. With the vector unit, a
  // request for 360 by 240 then halves both sides.
  const bool halfHeight = height <= advice->height / 2;
  if (isFast && width <= advice->width / 2) {
    // Half the width at more than half the height, such as 360 by 480, leaves the advice as it
    // was.
    if (!halfHeight) return;
    advice->width /= 2;
    advice->height /= 2;
    advice->quality = normalQuality;
  } else if (halfHeight) {
    // Without the vector unit 360 by 240 also ends here: the advice becomes 720 by 240, so the
    // width is still to be scaled. The halfHeight flag is set in this case alone, not for a
    // quarter of the pixels.
    advice->height /= 2;
    advice->quality = highQuality;
    advice->halfHeight = true;
  }
}

bool hasResource(Component codec, OSType type) {
  OwnedHandle resource;
  return GetComponentPublicResource(codec, type, 1, resource.out()) == noErr;
}

// The formats that a codec lists. Without a list there are none.
OSErr getFormats(Component codec, std::optional<Formats>* formats) {
  OwnedHandle resource;
  const OSErr error = GetComponentPublicResource(codec, codecFormats, 1, resource.out());
  formats->reset();
  // A codec without the resource is no failure. It leaves the optional empty, which getAccepted
  // and getProduced tell apart from a list.
  if (error != noErr) return error == resNotFound ? noErr : error;
  const auto listed = rowsIn<const Big<OSType>>(resource);
  formats->emplace(listed.begin(), listed.end());
  return noErr;
}

// Those that every compressor of the type accepts, unless one is named.
OSErr getAccepted(Component compressor, OSType type, std::optional<Formats>* accepted) {
  // A named compressor speaks for itself, so the others of its type are not asked.
  if (compressor) return getFormats(compressor, accepted);
  Component each = FindNextCodecComponent(nullptr, type, true, installedCodecs);
  if (!each) return noCodec;
  OSErr error = getFormats(each, accepted);
  // Intersects the lists and keeps the order of the first: 32, 16, 24 and then 24, 32 leave 32,
  // 24. The loop ends early once there is no list left to narrow.
  while (error == noErr && *accepted && (each = FindNextCodecComponent(each, type, true, installedCodecs))) {
    std::optional<Formats> own;
    error = getFormats(each, &own);
    // One compressor without a list makes the whole result unknown, and chooseFormat then ends at
    // the fallback.
    if (!own) {
      accepted->reset();
    } else {
      std::erase_if(**accepted,
                    [&](OSType f) { return std::find(own->begin(), own->end(), f) == own->end(); });
    }
  }
  return error;
}

OSErr getProduced(ImageDescriptionHandle description, Formats* produced) {
  const OSType codec = (*description)->codec;
  const auto stated = extensionData(description, 'cspc');
  ICMPixelFormatInfo info{sizeof info};
  // The extension must hold a whole format code before one is read from it. It takes precedence
  // over the codec type, which counts only if it is itself a known pixel format.
  if (stated && stated->size() >= sizeof(OSType)) {
    produced->push_back(*reinterpret_cast<const Big<OSType>*>(stated->data()));
  } else if (ICMGetPixelFormatInfo(codec, &info) == noErr) {
    produced->push_back(codec);
  }
  // The decompressors' own lists come after that. Duplicates do no harm, because match only
  // searches these formats.
  Component each = nullptr;
  while ((each = FindNextCodecComponent(each, codec, false, installedCodecs))) {
    std::optional<Formats> own;
    if (const OSErr error = getFormats(each, &own)) return error;
    if (own) produced->insert(produced->end(), own->begin(), own->end());
  }
  return noErr;
}

// The first format that can be had, without a further codec if possible.
OSType match(const Formats& accepted, const Formats& produced, bool mustScale) {
  // Also the answer when nothing is accepted, as the loop below then does not run.
  constexpr OSType fallback = 32;
  OSType convertible = 0;
  // The accepted formats form the outer loop, so their order decides before that of the produced
  // ones.
  for (const OSType wanted : accepted) {
    ICMPixelFormatInfo info{sizeof info};
    if (wanted == 0 || ICMGetPixelFormatInfo(wanted, &info) != noErr) continue;
    for (const OSType source : produced) {
      if (source == 0) continue;
      // When the size changes, equal formats are not enough: a transfer codec has to be found for
      // the pair with the scaling flag set.
      if (mustScale ? transferCodecAvailable(source, wanted, true) : source == wanted) return wanted;
      // The first convertible format is only remembered, since a later one may match exactly. With
      // 24 and 16 accepted and 16 produced, the answer is 16 even if 16 can be converted to 24.
      if (!mustScale && !convertible && transferCodecAvailable(source, wanted, false)) convertible = wanted;
    }
  }
  return convertible ? convertible : fallback;
}

// Only newer compressors of this type take other formats than those of the hint.
bool takesHintOnly(Component compressor, OSType type) {
  if (type != 'SVQ3') return false;
  if (!compressor) compressor = FindNextCodecComponent(nullptr, type, true, installedCodecs);
  // With no compressor of the type installed the hint stands too, so the caller gets no noCodec
  // error here.
  return !compressor || !hasResource(compressor, 'c*75');
}

OSErr chooseFormat(ImageDescriptionHandle description, Component compressor, OSType type, bool mustScale,
                   OSType* format) {
  std::optional<Formats> accepted;
  if (const OSErr error = getAccepted(compressor, type, &accepted)) return error;
  Formats produced;
  // Without a list of accepted formats the decompressors need not be asked, for match falls back
  // anyway.
  if (accepted) {
    if (const OSErr error = getProduced(description, &produced)) return error;
  }
  *format = match(accepted.value_or(Formats()), produced, mustScale);
  return noErr;
}

}  // namespace

OSErr SuggestIntermediatePixelFormatForRecompression(ImageDescriptionHandle description, Component compressor,
                                                     OSType compressorType, std::int32_t width,
                                                     std::int32_t height, OSType formatHint,
                                                     bool lowerQuality, Word, OSType* format,
                                                     std::uint32_t* quality, bool* halfHeight) {
  return withoutExceptions([&]() -> OSErr {
    InitCodecManager();
    if (!isImageDescription(description) || (!compressor && !compressorType)) return paramErr;
    if (!format && !quality && !halfHeight) return paramErr;
    Advice advice{lowerQuality ? normalQuality : highQuality, false, (*description)->width,
                  (*description)->height};
    // Must come before mustScale is worked out, because it changes the size that the decompressor
    // will deliver.
    useSmallerDV(description, width, height, &advice);
    // These hints leave the choice open; any other hint is returned as it is. A hint of 32 is kept
    // if the image itself has a depth of 32.
    const bool isOpen = formatHint == 0 || formatHint == 16 || formatHint == 24 ||
                        (formatHint == 32 && (*description)->depth != 32);
    OSType chosen = formatHint;
    if (isOpen) {
      ComponentDescription about{};
      // The type is needed for takesHintOnly. If it can't be had it stays 0, which is enough for
      // getAccepted because the compressor is named.
      if (!compressorType && GetComponentInfo(compressor, &about, nullptr) == noErr)
        compressorType = about.subtype;
      // Compares with the size after useSmallerDV. DV of 720 by 480 wanted at 360 by 240 needs no
      // scaling if both sides were halved there.
      const bool mustScale = width && height && (width != advice.width || height != advice.height);
      if (!takesHintOnly(compressor, compressorType)) {
        const OSErr error = chooseFormat(description, compressor, compressorType, mustScale, &chosen);
        if (error != noErr) return error;
      }
    }
    // Results are written after the last step that can fail, so an error leaves the caller's
    // variables untouched.
    if (format) *format = chosen;
    if (quality) *quality = advice.quality;
    if (halfHeight) *halfHeight = advice.halfHeight;
    return noErr;
  });
}
