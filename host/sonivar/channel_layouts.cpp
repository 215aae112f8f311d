// The known layouts of loudspeakers.
#include <algorithm>
#include <iterator>
#include <numeric>
#include <string>

#include "host/sonivar/format_service.h"
#include "host/text.h"

namespace {

// The labels up to Ts follow the bits of a bitmap, one higher each: bit 0 is L, which is 1, and
// bit 3 is LFE, which is 4. bitmapLabels reckons with this, so none may be put in between.
enum : std::uint8_t {
  L = 1,
  R,
  C,
  LFE,
  Ls,
  Rs,
  Lc,
  Rc,
  Cs,
  Lsd,
  Rsd,
  Ts,  // in the order of the bitmap
  Rls = 33,
  Rrs,
  Lw,
  Rw,
  Mono = audioChannelMono,
};  // clang-format off

// The order counts where two rows have the same channels: a search by labels takes the first, so L
// R is found as Stereo and not as Stereo headphones.
constexpr struct KnownLayout {
  std::uint16_t number;  // the upper half of the tag
  const char* name;
  std::uint8_t channels[8];  // ended by a 0
} layouts[] = {
    {100, "Mono", {Mono}},
    {101, "Stereo", {L, R}},
    {102, "Stereo headphones", {L, R}},
    {108, "Quadraphonic", {L, R, Ls, Rs}},
    {109, "Pentagonal", {L, R, Ls, Rs, C}},
    {110, "Hexagonal", {L, R, Ls, Rs, C, Cs}},
    {111, "Octagonal", {L, R, Ls, Rs, C, Cs, Lw, Rw}},
    {113, "3.0 (L R C)", {L, R, C}},
    {114, "3.0 (C L R)", {C, L, R}},
    {115, "4.0 (L R C Cs)", {L, R, C, Cs}},
    {116, "4.0 (C L R Cs)", {C, L, R, Cs}},
    {117, "5.0 (L R C Ls Rs)", {L, R, C, Ls, Rs}},
    {118, "5.0 (L R Ls Rs C)", {L, R, Ls, Rs, C}},
    {119, "5.0 (L C R Ls Rs)", {L, C, R, Ls, Rs}},
    {120, "5.0 (C L R Ls Rs)", {C, L, R, Ls, Rs}},
    {121, "5.1 (L R C LFE Ls Rs)", {L, R, C, LFE, Ls, Rs}},
    {122, "5.1 (L R Ls Rs C LFE)", {L, R, Ls, Rs, C, LFE}},
    {123, "5.1 (L C R Ls Rs LFE)", {L, C, R, Ls, Rs, LFE}},
    {124, "5.1 (C L R Ls Rs LFE)", {C, L, R, Ls, Rs, LFE}},
    {125, "6.1 (L R C LFE Ls Rs Cs)", {L, R, C, LFE, Ls, Rs, Cs}},
    {126, "7.1 (L R C LFE Ls Rs Lc Rc)", {L, R, C, LFE, Ls, Rs, Lc, Rc}},
    {127, "7.1 (C Lc Rc L R Ls Rs LFE)", {C, Lc, Rc, L, R, Ls, Rs, LFE}},
    {128, "7.1 (L R C LFE Ls Rs Rls Rrs)", {L, R, C, LFE, Ls, Rs, Rls, Rrs}},
};
// clang-format on

std::size_t countChannels(const KnownLayout& layout) {
  // A row with all eight channels has no 0 behind them; find then returns the end, and the
  // difference is still right: 8.
  return std::find(std::begin(layout.channels), std::end(layout.channels), 0) - layout.channels;
}
std::uint32_t tagOf(const KnownLayout& layout) {
  // The number goes into the upper half and the count of channels into the lower: Stereo is 101
  // and 2, thus 0x00650002.
  return std::uint32_t{layout.number} << 16 | static_cast<std::uint32_t>(countChannels(layout));
}

// Compares the whole tag, so a known number with the wrong count of channels finds nothing.
const KnownLayout* findLayout(std::uint32_t tag) {
  const auto* const found = std::find_if(std::begin(layouts), std::end(layouts),
                                         [&](const KnownLayout& each) { return tagOf(each) == tag; });
  return found == std::end(layouts) ? nullptr : found;
}

// Builds a layout that lists its channels one by one: the header with their number, then a
// description for each label in the given order.
AudioBytes describe(const std::vector<std::uint32_t>& labels) {
  AudioBytes bytes(audioChannelLayoutSize(labels.size()));
  auto* const layout = reinterpret_cast<AudioChannelLayout*>(bytes.data());
  *layout = {audioLayoutByDescriptions, 0, static_cast<std::uint32_t>(labels.size())};
  for (std::size_t i = 0; i < labels.size(); ++i) layout->descriptions()[i].label = labels[i];
  return bytes;
}

// The layout at the front of a specifier, whose descriptions may be cut off.
bool read(const AudioBytes& specifier, AudioChannelLayout* layout, std::vector<std::uint32_t>* labels) {
  // True with no labels is possible: the header could be read, but its tag is not known. The
  // callers have to look for that themselves.
  if (specifier.size() < sizeof *layout) return false;
  std::memcpy(layout, specifier.data(), sizeof *layout);
  if (layout->tag == audioLayoutByBitmap) {
    *labels = bitmapLabels(layout->bitmap);
  } else if (layout->tag == audioLayoutByDescriptions) {
    // The count comes from the specifier itself, so it is held against the real size before the
    // loop relies on it.
    if (specifier.size() < audioChannelLayoutSize(layout->count)) return false;
    for (std::uint32_t i = 0; i < layout->count; ++i) {
      AudioChannelDescription description;
      // The size of a layout with i descriptions is also where description i begins. It is copied
      // out, since the bytes need not be aligned for the struct.
      std::memcpy(&description, specifier.data() + audioChannelLayoutSize(i), sizeof description);
      labels->push_back(description.label);
    }
  } else {
    *labels = channelLabels(layout->tag);
  }
  return true;
}

// Wants the same labels in the same order: L R C is row 113, C L R is row 114. An empty list
// matches no row, as each has at least one channel.
const KnownLayout* findLayout(const std::vector<std::uint32_t>& labels) {
  for (const KnownLayout& each : layouts) {
    if (std::equal(labels.begin(), labels.end(), each.channels, each.channels + countChannels(each))) {
      return &each;
    }
  }
  return nullptr;
}

}  // namespace

std::vector<std::uint32_t> bitmapLabels(std::uint32_t bitmap) {
  std::vector<std::uint32_t> labels;
  for (std::uint32_t bit = 0; bit < 32; ++bit) {
    // Bit n stands for label n + 1, so 0xB with bits 0, 1 and 3 gives 1, 2 and 4: L, R and LFE.
    if (bitmap >> bit & 1) labels.push_back(bit + 1);
  }
  return labels;
}

std::vector<std::uint32_t> channelLabels(std::uint32_t layoutTag) {
  constexpr std::uint32_t discreteInOrder = 147;
  // These tags are in no table: the lower half says how many channels there are, and they get
  // labels that count up from audioChannelDiscrete.
  if (layoutTag >> 16 == discreteInOrder) {
    // Nobody has more loudspeakers. A film that says so would have each of its tracks take a megabyte, again and again.
    constexpr std::uint32_t most = 1024;
    const std::uint32_t channels = layoutTag & 0xFFFF;
    // Comes back empty like an unknown tag, which expandLayoutTag reports as unknownAudioFormat.
    if (channels > most) return {};
    std::vector<std::uint32_t> labels(channels);
    std::iota(labels.begin(), labels.end(), std::uint32_t{audioChannelDiscrete});
    return labels;
  }
  const KnownLayout* const layout = findLayout(layoutTag);
  if (!layout) return {};
  // Copies only up to the closing 0, which is no label.
  return {layout->channels, layout->channels + countChannels(*layout)};
}

// Turns a tag into the layout with a description for each channel, so that the caller needs no
// table of its own.
std::int32_t expandLayoutTag(const AudioBytes& specifier, AudioBytes* value) {
  std::uint32_t tag = 0;
  if (specifier.size() < sizeof tag) return badAudioSpecifierSize;
  std::memcpy(&tag, specifier.data(), sizeof tag);
  const std::vector<std::uint32_t> labels = channelLabels(tag);
  if (labels.empty()) return unknownAudioFormat;
  *value = describe(labels);
  return 0;
}

std::int32_t expandLayoutBitmap(const AudioBytes& specifier, AudioBytes* value) {
  std::uint32_t bitmap = 0;
  // Only a specifier that is too short is refused; bytes behind the bitmap are ignored. A bitmap
  // of 0 is no error either and gives a layout without descriptions.
  if (specifier.size() < sizeof bitmap) return badAudioSpecifierSize;
  std::memcpy(&bitmap, specifier.data(), sizeof bitmap);
  *value = describe(bitmapLabels(bitmap));
  return 0;
}

std::int32_t findLayoutTag(const AudioBytes& specifier, AudioBytes* value) {
  AudioChannelLayout layout;
  std::vector<std::uint32_t> labels;
  if (!read(specifier, &layout, &labels)) return badAudioSpecifierSize;
  std::uint32_t tag = layout.tag;
  // Any other tag is handed back as it came, known or not. Descriptions and bitmaps are looked up
  // by their labels: one for L and one for R give the tag of Stereo.
  if (tag == audioLayoutByDescriptions || tag == audioLayoutByBitmap) {
    const KnownLayout* const known = findLayout(labels);
    if (!known) return unknownAudioFormat;
    tag = tagOf(*known);
  }
  *value = bytesOf(tag);
  return 0;
}

std::int32_t nameLayout(const AudioBytes& specifier, AudioBytes* value) {
  AudioChannelLayout layout;
  std::vector<std::uint32_t> labels;
  if (!read(specifier, &layout, &labels)) return badAudioSpecifierSize;
  // The tag goes first, because labels alone cannot tell Stereo headphones from Stereo.
  const KnownLayout* known = findLayout(layout.tag);
  if (!known) known = findLayout(labels);
  if (!known && labels.empty()) return unknownAudioFormat;
  // Without a row in the table the number of labels makes the name: a single C is "Mono", three
  // labels in an unlisted order are "3 channels".
  const std::string name = known                ? known->name
                           : labels.size() == 1 ? "Mono"
                                                : std::to_string(labels.size()) + " channels";
  *value = bytesOf(MRStringCreateWithCString(nullptr, name.c_str(), encodingASCII));
  return 0;
}
