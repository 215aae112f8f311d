/*
 * Counts, checks, expands, compares and byte-swaps channel layouts, and makes one for audio that
 * came without. A layout names its channels by a tag, by a bitmap or by a description for each,
 * and much here depends on telling these apart. Comparisons take shortcuts where the short forms
 * suffice and otherwise go through ExpandedLayout, which calls AudioChannelLayoutExpandIfPossible
 * to get descriptions. New layouts come from calloc, so whoever receives one releases it with
 * free().
 */
#include "output/channel_layouts.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "host/errors.h"
#include "kinemo/audio_formats.h"
#include "kinemo/errors.h"
#include "output/expanded_layout.h"
#include "output/stream_formats.h"

namespace {

constexpr OSErr badLayout = badPropertySize;

// Layouts are made of 32-bit words alone.
template <typename To, typename From>
void convertWords(void* words, std::size_t size) {
  auto* const at = static_cast<char*>(words);
  for (std::size_t i = 0; i + sizeof(From) <= size; i += sizeof(From)) {
    From from;
    std::memcpy(static_cast<void*>(&from), at + i, sizeof from);
    const To to = static_cast<std::uint32_t>(from);
    std::memcpy(at + i, &to, sizeof to);
  }
}
using Native = std::uint32_t;
using Stored = Big<std::uint32_t>;

// `layoutSize` bytes of zeroes.
AudioChannelLayout* newLayout(std::uint64_t layoutSize) {
  // Too large a size gives null just as a lack of memory does, so callers need one check for both.
  return layoutSize > INT32_MAX ? nullptr : static_cast<AudioChannelLayout*>(std::calloc(1, layoutSize));
}

}  // namespace

std::uint32_t GetAudioChannelCountFromLayout(const AudioChannelLayout* layout) {
  if (!layout) return 0;
  if (layout->tag == audioLayoutByDescriptions) return layout->count;
  // Each set bit is a channel: 0x3F has six.
  if (layout->tag == audioLayoutByBitmap) return static_cast<std::uint32_t>(std::popcount(layout->bitmap));
  // The low 16 bits of a tag hold its number of channels: 0x650002 means two.
  return layout->tag & 0xFFFF;
}

bool ValidateAudioChannelLayout(const AudioChannelLayout* layout, std::uint32_t size) {
  if (!layout || size < sizeof *layout) return false;
  const std::uint32_t channels = GetAudioChannelCountFromLayout(layout);
  // Without descriptions the tag or the bitmap must name at least one channel. With them, their
  // number must agree with it and all of them must fit into the size.
  if (layout->count == 0) return channels != 0;
  return channels == layout->count && size >= audioChannelLayoutSize(channels);
}

OSErr AudioChannelLayoutExpandIfPossible(const AudioChannelLayout* layout, AudioChannelLayout** expanded) {
  if (!expanded) return paramErr;
  *expanded = nullptr;
  // Success with a null result means that there was nothing to expand: the caller goes on with the
  // layout it has.
  if (!layout || layout->tag == audioLayoutByDescriptions || layout->count != 0) return noErr;
  const bool hasBitmap = layout->tag == audioLayoutByBitmap;
  const OSType property = hasBitmap ? 'cmpb' : 'cmpl';
  const std::uint32_t specifier = hasBitmap ? layout->bitmap : layout->tag;
  std::uint32_t size = 0;
  std::int32_t error = AudioFormatGetPropertyInfo(property, sizeof specifier, &specifier, &size);
  if (error != 0) return static_cast<OSErr>(SonivarErrToHaldenErr(error));
  if (size == 0) return paramErr;
  // Owned until the end, so a failure below frees it; only success hands it to the caller.
  OwnedLayout made(newLayout(size));
  if (!made) return memFullErr;
  error = AudioFormatGetProperty(property, sizeof specifier, &specifier, &size, made.get());
  if (error != 0) return static_cast<OSErr>(SonivarErrToHaldenErr(error));
  *expanded = made.release();
  return noErr;
}

bool AudioChannelDescriptionsAreEquivalent(const AudioChannelDescription* a,
                                           const AudioChannelDescription* b) {
  if (!a || !b || a->label != b->label) return false;
  // Coordinates and flags count only for a label that relies on coordinates. For other labels the
  // same label is enough.
  return a->label != audioChannelUsesCoordinates || *a == *b;
}

bool AudioChannelLayoutsAreEquivalent(const AudioChannelLayout* a, const AudioChannelLayout* b) {
  if (!a || !b) return a == b;
  const auto isKnownByTag = [](const AudioChannelLayout* layout) {
    return layout->tag != audioLayoutByDescriptions && layout->tag != audioLayoutByBitmap;
  };
  // Two tags are compared as they stand, without expansion.
  if (isKnownByTag(a) && isKnownByTag(b)) return a->tag == b->tag;
  if (a->tag == audioLayoutByBitmap && b->tag == audioLayoutByBitmap && a->bitmap == b->bitmap) return true;
  // Unequal counts settle it before anything is allocated for the expansion.
  const std::uint32_t channels = GetAudioChannelCountFromLayout(a);
  if (channels != GetAudioChannelCountFromLayout(b)) return false;
  if (channels == 0) return true;
  const ExpandedLayout first(a), second(b);
  // A layout that can't be expanded is equivalent to nothing at this point, since its channels are
  // not known.
  return first.isKnown() && second.isKnown() &&
         std::equal(first.channels().begin(), first.channels().end(), second.channels().begin(),
                    second.channels().end(), [](const auto& left, const auto& right) {
                      return AudioChannelDescriptionsAreEquivalent(&left, &right);
                    });
}

bool AudioChannelLayoutContainsDuplicateDescriptions(const AudioChannelLayout* layout) {
  return withoutExceptions([&] {
    // A null layout, or one that can't be expanded, has no channels here and so no duplicates.
    const ExpandedLayout expanded(layout);
    DifferentChannels seen;
    // insert() refuses a channel that has an equivalent in the set, and the search ends at the
    // first such one.
    return std::ranges::any_of(expanded.channels(),
                               [&](const auto& each) { return !seen.insert(each).second; });
  });
}

OSErr EndianAudioChannelLayout_NtoB(AudioChannelLayout* layout, std::uint32_t size) {
  if (!layout) return paramErr;
  if (!ValidateAudioChannelLayout(layout, size)) return badLayout;
  // The size is worked out from the count before the call, while the count is still in native
  // order.
  convertWords<Stored, Native>(layout, audioChannelLayoutSize(layout->count));
  return noErr;
}

OSErr EndianAudioChannelLayout_BtoN(AudioChannelLayout* layout, std::uint32_t size) {
  if (!layout) return paramErr;
  if (size < sizeof *layout) return badLayout;
  Stored count;
  // The count is still big-endian, so it is read as Stored. ValidateAudioChannelLayout expects
  // native fields and can't be used yet; what is checked is that all announced descriptions lie
  // within the size.
  std::memcpy(static_cast<void*>(&count), &layout->count, sizeof count);
  const std::uint64_t wholeSize = audioChannelLayoutSize(count);
  if (size < wholeSize) return badLayout;
  convertWords<Native, Stored>(layout, wholeSize);
  return noErr;
}

OSErr CreateChannelLayoutForUnmarkedAudio(const AudioStreamBasicDescription* description,
                                          AudioChannelLayout** layout, std::uint32_t* size) {
  if (!description || !layout || !size) return paramErr;
  const std::uint32_t channels = description->channelsPerFrame;
  // One and two channels have tags of their own and need no descriptions. Any other number, say
  // six, gets that many descriptions, each labelled as center.
  const bool hasTag = channels == 1 || channels == 2;
  const std::uint64_t layoutSize = audioChannelLayoutSize(hasTag ? 1 : channels);
  *size = 0;
  *layout = newLayout(layoutSize);
  // The size is already 0 and the layout null here, so the caller has nothing to free.
  if (!*layout) return memFullErr;
  *size = static_cast<std::uint32_t>(layoutSize);
  if (hasTag) {
    (*layout)->tag = channels == 1 ? audioLayoutMono : audioLayoutStereo;
    return noErr;
  }
  (*layout)->count = channels;
  for (std::uint32_t i = 0; i < channels; ++i) (*layout)->descriptions()[i].label = audioChannelCenter;
  return noErr;
}
