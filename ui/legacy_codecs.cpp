/*
 * Reads a preference to tell whether legacy codecs are wanted, and a component's own resource to
 * tell whether it is one. The filter asks for the component's mark first and then compares the
 * component with the dialog's choice; it does not look at the preference, which is a separate
 * question.
 */
#include "ui/legacy_codecs.h"

#include <cstring>

#include "foundation/atoms.h"
#include "foundation/preferences.h"
#include "host/memory.h"
#include "kinemo/calls/standard_compression.h"
#include "kinemo/compression_settings.h"
#include "kinemo/errors.h"

bool StdCmp_AreLegacyCodecsEnabled() {
  const Preferences preferences;
  if (preferences.error != noErr) return false;
  const KMAtom atom = KMFindChildByID_priv(preferences.container(), 0, 'legc', 1, nullptr);
  std::int32_t size = 0;
  void* data = nullptr;
  if (!atom || KMGetAtomDataPtr_priv(preferences.container(), atom, &size, &data) != noErr) return false;
  Big<std::int32_t> value = 0;
  // A value of another size is not read and counts as not enabled.
  if (size != sizeof value) return false;
  std::memcpy(&value, data, sizeof value);
  return value != 0;
}

bool StdCmp_IsLegacyCodec(Component component) {
  Handle resource = nullptr;
  if (GetComponentPublicResource(component, 'thui', 1, &resource) != noErr) return false;
  const OwnedHandle owned(resource);
  Big<std::uint32_t> words[2];
  // Both words must be there, as the mark is the lowest bit of the second.
  if (QRMemGetHandleSize(resource) < static_cast<Size>(sizeof words)) return false;
  std::memcpy(words, *resource, sizeof words);
  return words[1] & 1;
}

bool StdCmp_IsLegacyCodecToFilter(ComponentInstance compressionDialog, Component component, OSType type) {
  if (!StdCmp_IsLegacyCodec(component)) return false;
  ComponentDescription description{};
  GetComponentInfo(component, &description, nullptr);
  OSType manufacturer = 0;
  const auto named = SCGetInfo(compressionDialog, 'cmfr', &manufacturer);
  SCSpatialSettings settings{};
  // Without a known choice there is none to keep, so the codec is left out.
  if (SCGetInfo(compressionDialog, 'sptl', &settings) != noErr) return true;
  // Where the dialog answers noSuchExtension for the manufacturer, type and codec alone decide.
  const bool isChosen = description.type == type && description.subtype == settings.codecType &&
                        (named == noSuchExtension || description.manufacturer == manufacturer);
  return !isChosen;
}
