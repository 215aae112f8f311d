/*
 * Turns WAVE settings into an atom container and back, and offers presets in the same form. The
 * container is a struct laid out as the bytes to store, so storing is a single copy, while reading
 * looks up the atom and checks its values before handing them on. The presets are built once as
 * resources: a container for each, a list of them, and the names that the list refers to by
 * number.
 */
#include "wave_settings.h"

#include <cstring>

namespace {

// The whole container with its one atom.
struct StoredSettings {
  Big<std::uint32_t> header[3] = {0, 0, 0};
  struct {
    Big<std::uint32_t> size, type, id;
    Big<std::uint16_t> reserved, childCount;
    // The root counts all behind the header, 60 - 12 = 48 bytes. The atom counts its own head of
    // 20 and the 8 bytes of settings.
    Big<std::uint32_t> alias;
  } root{sizeof(StoredSettings) - sizeof header, 'sean', 1, 0, 1, 0}, atom{28, 'wave', 1, 0, 0, 0};
  Big<std::uint32_t> rate = 0;
  Big<std::uint16_t> channels = 0, bits = 0;

  StoredSettings() = default;
  explicit StoredSettings(const WaveSettings& settings)
      : rate(settings.rate), channels(settings.channels), bits(settings.bits) {}
};
// 12 + 20 + 20 + 8 leaves no room for padding, whose bytes could differ between equal settings.
static_assert(sizeof(StoredSettings) == 60);

constexpr struct {
  const char* name;
  WaveSettings settings;
} presets[] = {
    {"CD quality", {44100, 2, 16}}, {"Studio quality", {48000, 2, 24}}, {"Speech", {22050, 1, 16}}};
constexpr std::size_t presetCount = std::size(presets);

struct PresetList {
  Big<std::uint32_t> reserved = 0, count = presetCount;
  struct {
    Big<std::uint32_t> reserved, id, flags, type;
    Big<std::int16_t> resource, reserved2, names, name;
  } entries[presetCount];
};

struct Resources {
  Resources() {
    // The count takes two bytes with the upper one zero, which limits it to 255 presets.
    names = std::string("\0", 1) + static_cast<char>(presetCount);
    for (std::size_t i = 0; i < presetCount; ++i) {
      const auto id = static_cast<std::int16_t>(i + 1);
      list.entries[i] = {0, static_cast<std::uint32_t>(id), 0, 'sttg', id, 0, 1, id};
      settings[i] = StoredSettings(presets[i].settings);
      all[i] = {'sttg', id, {reinterpret_cast<const char*>(&settings[i]), sizeof settings[i]}};
      names += static_cast<char>(std::strlen(presets[i].name));
      names += presets[i].name;
    }
    all[presetCount] = {'stg#', 1, {reinterpret_cast<const char*>(&list), sizeof list}};
    // Comes after the loop, when the names are complete.
    all[presetCount + 1] = {'STR#', 1, names};
  }
  PresetList list;
  StoredSettings settings[presetCount];
  std::string names;
  ComponentResource all[presetCount + 2];
};

}  // namespace

OSErr storeWaveSettings(const WaveSettings& settings, KMAtomContainer* container) {
  const StoredSettings stored(settings);
  return PtrToHand(&stored, container, sizeof stored);
}

OSErr readWaveSettings(KMAtomContainer container, WaveSettings* settings) {
  struct {
    Big<std::uint32_t> rate;
    Big<std::uint16_t> channels, bits;
  } stored;
  const KMAtom atom = KMFindChildByID(container, 0, 'wave', 1, nullptr);
  if (!atom) return noErr;  // nothing is said
  std::int32_t size = 0;
  const OSErr error = KMCopyAtomDataToPtr(container, atom, false, sizeof stored, &stored, &size);
  if (error != noErr) return error;
  // Zero passes for the rate and the channels but not for the bits. A refused container leaves the
  // caller's settings untouched.
  const bool isKnown = stored.bits == 16 || stored.bits == 24;
  if (size != sizeof stored || !isKnown || stored.channels > 2 || stored.rate > 192000) return paramErr;
  *settings = {stored.rate, stored.channels, stored.bits};
  return noErr;
}

std::span<const ComponentResource> wavePresets() {
  // Never deleted, so the span stays valid until the program ends.
  static const auto& resources = *new Resources;
  return resources.all;
}
