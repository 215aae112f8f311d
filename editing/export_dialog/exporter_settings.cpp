/*
 * Keeps in the Kinemo preferences which exporter was used last, and with which settings each one
 * was used. 'expc' at the top describes the last exporter; 'exp#' beside it holds one 'expo' per
 * exporter, with its identity in an 'expc' of its own, the kind of settings in 'whic', and a
 * preset's number in 'pset' or the user's own settings in 'sttg'. The functions that read open and
 * release the preferences themselves. Those that save work in a container that the caller has
 * opened for writing, and answer whether it has to be written back.
 */
#include "editing/export_dialog/exporter_settings.h"

#include <algorithm>
#include <cstring>

#include "foundation/atoms.h"
#include "foundation/preferences.h"
#include "host/counting.h"
#include "host/drop_error.h"
#include "host/pascal_text.h"

namespace {

constexpr std::uint32_t flagsThatCount = 0xFFFFFF;

// What 'expc' at the top of the preferences holds.
struct LastExporter {
  Big<OSType> subtype, manufacturer;
  Big<std::uint32_t> flags;
  unsigned char name[256];
};
// The record is stored and compared byte for byte, so it must have no padding: 4 + 4 + 4 + 256 =
// 268.
static_assert(sizeof(LastExporter) == 268);

// True only when the atom has exactly the size of the record; a shorter or longer one counts as
// absent. After false the record may not be used.
template <typename Record>
bool read(KMAtomContainer container, KMAtom parent, KMAtomType type, Record* record) {
  const KMAtom atom = KMFindChildByID_priv(container, parent, type, 1, nullptr);
  std::int32_t size = 0;
  return atom && KMCopyAtomDataToPtr_priv(container, atom, false, sizeof *record, record, &size) == noErr &&
         size == static_cast<std::int32_t>(sizeof *record);
}

void remove(KMAtomContainer container, KMAtom parent, KMAtomType type) {
  if (const KMAtom atom = KMFindChildByID_priv(container, parent, type, 1, nullptr))
    dropError("it was just found", KMRemoveAtom_priv(container, atom));
}

// The old atom goes first, because the new one gets the same ID 1. If the insertion fails, the
// value is absent afterwards, and reading falls back as if it had never been saved.
void replace(KMAtomContainer container, KMAtom parent, KMAtomType type, const void* data, std::size_t size) {
  remove(container, parent, type);
  dropError(
      "next time the dialog begins with older settings",
      KMInsertChild_priv(container, parent, type, 1, 0, static_cast<std::int32_t>(size), data, nullptr));
}

bool haveSameName(const unsigned char* a, const unsigned char* b) {
  return isSameText(charactersOf(a), charactersOf(b));
}
bool isSame(const ExporterIdentity& a, const ExporterIdentity& b) {
  // The top byte of the manufacturer is ignored: 'abcd' and 'Abcd' differ by 0x20000000, which the
  // mask clears, so they count as the same.
  constexpr OSType countingPart = 0xFFFFFF;
  return a.type == b.type && a.subtype == b.subtype &&
         ((a.manufacturer ^ b.manufacturer) & countingPart) == 0 && haveSameName(a.name, b.name);
}

// Its 'expo'; those that belong to nobody are passed over.
KMAtom find(KMAtomContainer preferences, KMAtom all, const ExporterIdentity& exporter) {
  // Without an 'exp#' nothing is counted, and the answer is 0 as when no entry matches.
  const std::int16_t count = all ? KMCountChildrenOfType_priv(preferences, all, 'expo') : std::int16_t{0};
  for (const std::int16_t i : upTo(count)) {
    const KMAtom each = KMFindChildByIndex_priv(preferences, all, 'expo', i, nullptr);
    ExporterIdentity identity;
    if (each && read(preferences, each, 'expc', &identity) && isSame(identity, exporter)) return each;
  }
  return 0;
}

void removeThoseOfNobody(KMAtomContainer preferences, KMAtom all) {
  // Backwards, because a removal moves the later entries down: if the second of three goes, the
  // third becomes the second, and a loop that counts up would miss it.
  for (std::int16_t i = KMCountChildrenOfType_priv(preferences, all, 'expo'); i > 0; --i) {
    const KMAtom each = KMFindChildByIndex_priv(preferences, all, 'expo', i, nullptr);
    if (each && !KMFindChildByID_priv(preferences, each, 'expc', 1, nullptr))
      dropError("it was just found", KMRemoveAtom_priv(preferences, each));
  }
}

LastExporter lastOf(Component exporter) {
  const ExporterIdentity identity = identityOf(exporter);
  ComponentDescription description{};
  GetComponentInfo(exporter, &description, nullptr);
  // The flags are stored whole; getLastExporter masks them when it searches.
  LastExporter last{identity.subtype, identity.manufacturer, description.flags, {}};
  std::copy(std::begin(identity.name), std::end(identity.name), last.name);
  return last;
}

}  // namespace

ExporterIdentity identityOf(Component exporter) {
  ComponentDescription description{};
  const OwnedHandle name(QRMemNewHandle(0));
  // Zeroed, so that an unknown component gives an empty identity and the bytes behind a short name
  // are the same each time, which the comparison of whole records needs.
  ExporterIdentity identity{};
  if (GetComponentInfo(exporter, &description, name) != noErr) return identity;
  identity.type = description.type;
  identity.subtype = description.subtype;
  identity.manufacturer = description.manufacturer;
  const Size size = name ? std::min<Size>(QRMemGetHandleSize(name), sizeof identity.name) : 0;
  // The name is a Pascal string, copied when its length byte and all its characters are there. A
  // length of 5 needs 6 bytes; with 5 the name stays empty.
  if (size > 0 && static_cast<unsigned char>(**name) < size)
    std::memcpy(identity.name, *name, static_cast<unsigned char>(**name) + 1u);
  return identity;
}

ExporterSettings getLastExporterSettings(Component exporter) {
  ExporterSettings settings;
  KMAtomContainer preferences = nullptr;
  if (GetKinemoPreferencesForReading_priv(&preferences) != noErr) return settings;
  const KMAtom all = KMFindChildByID_priv(preferences, 0, 'exp#', 1, nullptr);
  const KMAtom own = find(preferences, all, identityOf(exporter));
  std::uint8_t which = 0;
  Big<std::int32_t> preset = 0;
  // A value above 2 is none of the kinds of settings; then the defaults are returned.
  if (own && read(preferences, own, 'whic', &which) && which <= 2) {
    settings.which = static_cast<UsedSettings>(which);
    if (settings.which == UsedSettings::preset && read(preferences, own, 'pset', &preset))
      settings.preset = preset;
    // Read whatever 'whic' says, so that the dialog can still offer the user's own settings while
    // a preset or the defaults are in use.
    const KMAtom custom = KMFindChildByID_priv(preferences, own, 'sttg', 1, nullptr);
    if (custom) {
      settings.custom.reset(QRMemNewHandle(0));
      if (KMCopyAtomDataToHandle_priv(preferences, custom, settings.custom) != noErr) settings.custom.reset();
    }
  }
  dropError("they were only read", ReleaseKinemoPreferencesForReading_priv(preferences));
  return settings;
}

bool saveExporterSettingsToPrefs(KMAtomContainer preferences, Component exporter,
                                 const ExporterSettings& settings) {
  KMAtom all = KMFindChildByID_priv(preferences, 0, 'exp#', 1, nullptr);
  // Nothing has been changed yet, hence false; from here on the container may differ, and even a
  // failure answers true.
  if (!all && KMInsertChild_priv(preferences, 0, 'exp#', 1, 0, 0, nullptr, &all) != noErr) return false;
  removeThoseOfNobody(preferences, all);
  const ExporterIdentity identity = identityOf(exporter);
  KMAtom own = find(preferences, all, identity);
  if (!own) {
    if (KMInsertChild_priv(preferences, all, 'expo', 0, 0, 0, nullptr, &own) != noErr) return true;
    replace(preferences, own, 'expc', &identity, sizeof identity);
  }
  replace(preferences, own, 'whic', &settings.which, sizeof settings.which);
  // A number left from an earlier preset must not stay beside another kind of settings. 'sttg' is
  // left alone, so the user's own settings outlast a change to a preset or to the defaults.
  remove(preferences, own, 'pset');
  if (settings.which == UsedSettings::preset) {
    const Big<std::int32_t> preset = settings.preset;
    replace(preferences, own, 'pset', &preset, sizeof preset);
  } else if (settings.which == UsedSettings::custom && Handle{settings.custom}) {
    // Inserting an atom may move memory, and the pointer into the handle has to stay valid
    // meanwhile.
    const HandleLock lock(settings.custom);
    replace(preferences, own, 'sttg', *settings.custom,
            static_cast<std::size_t>(QRMemGetHandleSize(settings.custom)));
  }
  return true;
}

Component getLastExporter() {
  LastExporter last;
  KMAtomContainer preferences = nullptr;
  if (GetKinemoPreferencesForReading_priv(&preferences) != noErr) return nullptr;
  const bool isKnown = read(preferences, 0, 'expc', &last);
  dropError("they were only read", ReleaseKinemoPreferencesForReading_priv(preferences));
  if (!isKnown) return nullptr;
  // The low 24 bits of the flags must match and the top byte is free: saved flags of 0x12088000
  // are searched for as 0x088000.
  const ComponentDescription wanted{'spit', last.subtype, last.manufacturer, last.flags & flagsThatCount,
                                    flagsThatCount};
  Component each = nullptr;
  // Several exporters can share these codes and flags, so the name decides. When none has it, the
  // loop ends with NULL, and the dialog picks a format itself.
  while ((each = FindNextComponent(each, &wanted))) {
    if (haveSameName(identityOf(each).name, last.name)) break;
  }
  return each;
}

bool saveLastExporterToPrefs(KMAtomContainer preferences, Component exporter) {
  const LastExporter now = lastOf(exporter);
  LastExporter before;
  // The same exporter as before needs no writing; false lets the caller leave the preferences as
  // they are.
  if (read(preferences, 0, 'expc', &before) && std::memcmp(&before, &now, sizeof now) == 0) return false;
  replace(preferences, 0, 'expc', &now, sizeof now);
  return true;
}
