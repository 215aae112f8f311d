/*
 * Public entry points for sound descriptions: reading, adding and removing extensions, and
 * converting between kinds of description. The extension calls work on a SoundDescriptionHandle
 * and pick the extension by type or UUID. Each forwards through enter to its _priv counterpart.
 */
#include "output/sound_descriptions.h"
#include "entry/enter.h"

OSErr GetSoundDescriptionExtension(SoundDescriptionHandle description, Handle* extension, OSType type) {
  return enter(GetSoundDescriptionExtension_priv, description, extension, type);
}
OSErr AddSoundDescriptionExtension(SoundDescriptionHandle description, Handle extension, OSType type) {
  return enter(AddSoundDescriptionExtension_priv, description, extension, type);
}
OSErr RemoveSoundDescriptionExtension(SoundDescriptionHandle description, OSType type) {
  return enter(RemoveSoundDescriptionExtension_priv, description, type);
}
// Selects by UUID instead of by OSType; adding and removing are offered only by type in this
// group.
OSErr GetUUIDSoundDescriptionExtension(SoundDescriptionHandle description, Handle* extension,
                                       MRUUIDRef uuid) {
  return enter(GetUUIDSoundDescriptionExtension_priv, description, extension, uuid);
}
// The size comes before the descriptor it measures, and the format is a result.
OSErr GetMP4ASBDfromESDS(std::uint32_t size, const void* descriptor, AudioStreamBasicDescription* format) {
  return enter(GetMP4ASBDfromESDS_priv, size, descriptor, format);
}
// Input and output are untyped, so the two kinds must truthfully describe them. The input size
// goes by value, the output size by pointer.
OSErr KMConvertSoundDescription(const void* input, void* output, OSType inputKind, OSType outputKind,
                                std::uint32_t inputSize, std::uint32_t* outputSize) {
  return enter(KMConvertSoundDescription_priv, input, output, inputKind, outputKind, inputSize, outputSize);
}
OSErr KMGetAudioPacketInfo(SoundBasicProperties* properties, Handle settings) {
  return enter(KMGetAudioPacketInfo_priv, properties, settings);
}
