// Sound descriptions inside the library; kinemo/sound_descriptions.h describes the calls that clients have
// too.
#pragma once

#include "kinemo/sound_descriptions.h"

inline constexpr OSErr badSoundExtension = -8969, noSoundExtension = -8971;

// The head of an extension, and of the atoms inside the codec's settings.
struct SoundAtom {
  Big<std::uint32_t> size;  // with this head
  Big<OSType> type;
};
static_assert(sizeof(SoundAtom) == 8);

// The head and the contents of a small atom.
template <typename T>
struct SoundAtomOf : SoundAtom {
  Big<T> value;
  explicit SoundAtomOf(OSType type, T contents) : SoundAtom{sizeof(SoundAtomOf), type}, value(contents) {}
};

// --- Extensions

[[nodiscard]] OSErr GetSoundDescriptionExtension_priv(SoundDescriptionHandle description, Handle* extension,
                                                      OSType type);
[[nodiscard]] OSErr AddSoundDescriptionExtension_priv(SoundDescriptionHandle description, Handle extension,
                                                      OSType type);
[[nodiscard]] OSErr RemoveSoundDescriptionExtension_priv(SoundDescriptionHandle description, OSType type);
[[nodiscard]] OSErr GetUUIDSoundDescriptionExtension_priv(SoundDescriptionHandle description,
                                                          Handle* extension, MRUUIDRef uuid);
[[nodiscard]] OSErr GetMP4ASBDfromESDS_priv(std::uint32_t size, const void* descriptor,
                                            AudioStreamBasicDescription* format);

// A type of 0 replaces nothing.
[[nodiscard]] OSErr AddSoundDescriptionExtensionFromBuffer(SoundDescriptionHandle description,
                                                           const void* bytes, std::uint32_t size,
                                                           OSType type);
// Where the run of extensions lies; its size may be 0.
[[nodiscard]] OSErr GetSoundDescriptionExtensionsOffsetAndSize(SoundDescriptionHandle description,
                                                               std::uint32_t* offset, std::uint32_t* size);
// Appends the source's extensions. The settings of an uncompressed format only hold for the form that the
// source has, and stay behind.
[[nodiscard]] OSErr copyExtensionsCarefully(SoundDescriptionHandle source,
                                            SoundDescriptionHandle destination);

// --- What the extensions say

// Formats whose settings, if any, say nothing but the order of their bytes.
bool hasOnlyByteOrder(OSType format);

// What a codec needs to know, as a new handle; an empty one, or NULL, when there is nothing.
[[nodiscard]] OSErr GetSoundDescriptionMagicCookie(SoundDescriptionHandle description, Handle* cookie);
// Replaces the contents of the handle by the layout.
[[nodiscard]] OSErr GetSoundDescriptionChannelLayout(SoundDescriptionHandle description, Handle layout);
// Takes the elementary stream descriptor, as a new handle, and the quality of the source out of the settings
// of an AAC codec. Either address may be NULL; what is not there is NULL, and the quality stays as it was.
[[nodiscard]] OSErr ParseAACCodecSettings(Handle settings, Handle* descriptor, std::uint32_t* sourceQuality);

// --- What a description means

// Whether the handle holds one at all, of a version that is known.
[[nodiscard]] OSErr checkSoundDescription(SoundDescriptionHandle description);
[[nodiscard]] OSErr getSoundDescriptionBasicProperties(SoundDescriptionHandle description,
                                                       SoundBasicProperties* properties);
// Version 1 when `highestVersion` is 1 and it can hold the format, else 2, unless it has to be 1 exactly.
[[nodiscard]] OSErr createSoundDescriptionFromBasicProperties(const SoundBasicProperties* properties,
                                                              SoundDescriptionHandle* description,
                                                              std::int32_t highestVersion, bool isExact);
// A text for users; the kind is a property of class 'audi' or 'sdes'. The description may be NULL.
[[nodiscard]] OSErr createTextualDescriptionFromBasicProperties(const SoundBasicProperties* properties,
                                                                MRStringRef* text, OSType kind,
                                                                SoundDescriptionHandle description);

void StreamBasicDescriptionToSoundBasicProperties(const AudioStreamBasicDescription* format,
                                                  SoundBasicProperties* properties);
void SoundBasicPropertiesToStreamBasicDescription(const SoundBasicProperties* properties,
                                                  AudioStreamBasicDescription* format);

// Whether the format is one of those that hold plain samples.
bool isUncompressedSound(OSType format);

[[nodiscard]] OSErr KMConvertSoundDescription_priv(const void* input, void* output, OSType inputKind,
                                                   OSType outputKind, std::uint32_t inputSize,
                                                   std::uint32_t* outputSize);
[[nodiscard]] OSErr KMGetAudioPacketInfo_priv(SoundBasicProperties* properties, Handle settings);
