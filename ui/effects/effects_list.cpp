/*
 * Finds the installed effects in the component registry, reads what each says of itself and hands
 * the result out as an atom container sorted by name. CheckAndUpdateEffectCache does the scan and
 * keeps nothing between calls, so each call asks the registry again. The extended list call
 * filters that scan, reduces it to the newest component per type and writes it with addToList; the
 * short form passes no class and no filter. An effect that cannot be read is left out, while a
 * lack of memory ends the whole call. The speed is asked of the effect itself, opened for that one
 * question.
 */
#include "ui/effects/effects_list.h"

#include <algorithm>
#include <string>

#include "foundation/atoms.h"
#include "foundation/library_dialog.h"
#include "host/big.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/fixed.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/resources.h"
#include "host/text.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "ui/effects/description.h"

namespace {

// What the effect has registered, or else answers.
OSErr descriptionOf(Component component, OwnedHandle* description) {
  // The resource is tried first because it can be read without opening the component. A lack of
  // memory is returned at once, as opening the component would need even more.
  OSErr error = GetComponentPublicResource(component, 'atms', 1, description->out());
  if (error == noErr || error == memFullErr) return error;
  ComponentInstance instance = nullptr;
  error = OpenAComponent(component, &instance);
  if (error != noErr) return error;
  Handle answered = nullptr;
  error = static_cast<OSErr>(ImageCodecGetParameterListHandle(instance, &answered));
  CloseComponent(instance);
  // The answered handle is used after its component is closed, and from here description owns it.
  if (error == noErr) description->reset(answered);
  return error;
}

OSErr read(Component component, EffectCacheEntry* entry) {
  ComponentDescription info{};
  OwnedHandle bytes;
  OSErr error = GetComponentInfo(component, &info, nullptr);
  if (error == noErr) error = descriptionOf(component, &bytes);
  if (error != noErr) return error;
  // An effect may answer noErr and still give no handle.
  if (!bytes) return paramErr;
  *entry = {component, info.subtype, info.manufacturer, fixedOne, 0, 'misc', 'misc', {}};
  return readEffectDescription(bytesIn(bytes), entry);
}

struct ListedEffect {
  EffectCacheEntry entry;
  std::string name;
};

// An atom of each of the four types; the i-th ones belong together.
OSErr addToList(KMAtomContainer list, const ListedEffect& effect) {
  // Big fixes the byte order of the stored numbers, so the container reads the same on any
  // machine; buildEntries reads them back through Big too.
  const Big<std::uint32_t> numbers[] = {effect.entry.type, effect.entry.manufacturer,
                                        static_cast<std::uint32_t>(effect.entry.version)};
  const struct {
    KMAtomType type;
    const void* data;
    std::size_t size;
  } atoms[] = {{'name', effect.name.data(), effect.name.size()},
               {'type', &numbers[0], sizeof numbers[0]},
               {'manu', &numbers[1], sizeof numbers[1]},
               {'vers', &numbers[2], sizeof numbers[2]}};
  // Stopping midway can leave a name without its type. That does no harm because the caller drops
  // the whole container on an error.
  for (const auto& atom : atoms) {
    const OSErr error = KMInsertChild_priv(list, rootAtom, atom.type, 0, 0,
                                           static_cast<std::int32_t>(atom.size), atom.data, nullptr);
    if (error != noErr) return error;
  }
  return noErr;
}

OSErr readName(Component component, std::string* text) {
  const OwnedHandle name(QRMemNewHandle(0));
  if (!name) return memFullErr;
  const OSErr error = GetComponentInfo(component, nullptr, name);
  const Size size = QRMemGetHandleSize(name);
  if (error != noErr || size < 1) return error;
  // The handle holds a Pascal string. The length byte is limited by the real size: if it says 40
  // in a handle of 11 bytes, 10 characters are taken. An empty handle leaves the text empty
  // without an error of its own.
  text->assign(*Handle{name} + 1, std::min<std::size_t>(static_cast<std::uint8_t>(**Handle{name}),
                                                        static_cast<std::size_t>(size) - 1));
  return noErr;
}

// The entry is all zeros apart from its name, and buildEntries recognises it by the type 0.
OSErr addNoEffect(KMAtomContainer list) {
  Str255 name{};
  {
    const LibraryResourcesInUse resources;
    if (!resources.areOpen()) return resources.error();
    constexpr std::int16_t texts = -19099, noEffect = 1;
    GetIndString(name, texts, noEffect);
  }
  return addToList(list, {{}, std::string(name + 1, name + 1 + name[0])});
}

}  // namespace

OSErr CheckAndUpdateEffectCache(std::vector<EffectCacheEntry>* effects) {
  return withoutExceptions([&]() -> OSErr {
    effects->clear();
    // Zero for subtype and manufacturer matches any. componentIsMissingSoftware is in the mask but
    // not in the flags, so components that lack something they need are passed over.
    constexpr ComponentDescription wanted{'imdc', 0, 0, effectComponentFlag,
                                          effectComponentFlag | componentIsMissingSoftware};
    for (Component each = nullptr; (each = FindNextComponent(each, &wanted));) {
      EffectCacheEntry entry;
      const OSErr error = read(each, &entry);
      if (error == memFullErr) return error;
      if (error == noErr) effects->push_back(entry);
    }
    return noErr;
  });
}

// A limit of -1 and a class of 0 mean no restriction. *out is null after any failure that follows
// its own check, so a caller can dispose of it or ignore it.
OSErr KMGetEffectsListExtended_priv(KMAtomContainer* out, std::int32_t leastSources, std::int32_t mostSources,
                                    std::uint32_t options, OSType majorClass, OSType minorClass,
                                    KMEffectListFilterUPP filter, Word refCon) {
  if (!out) return paramErr;
  *out = nullptr;
  return withoutExceptions([&]() -> OSErr {
    std::vector<EffectCacheEntry> effects;
    OSErr error = CheckAndUpdateEffectCache(&effects);
    std::vector<ListedEffect> listed;  // of each effect the newest component
    for (const EffectCacheEntry& each : effects) {
      // Catches both a failed scan, which may have left some effects in the vector, and a lack of
      // memory while the previous name was read.
      if (error != noErr) return error;
      if ((leastSources != -1 && each.sources < leastSources) ||
          (mostSources != -1 && each.sources > mostSources) ||
          (majorClass && majorClass != each.majorClass) || (minorClass && minorClass != each.minorClass) ||
          (filter &&
           !filter(each.component, each.sources, each.sources, each.majorClass, each.minorClass, refCon))) {
        continue;
      }
      std::string name;
      error = readName(each.component, &name);
      if (error != memFullErr) error = noErr;  // it may be gone by now
      if (name.empty()) continue;
      // The filters have run already, so the newest component is chosen among those that passed.
      // Version 0x00020000 replaces 0x00010000 in place; with equal versions the first one found
      // stays.
      const auto known =
          std::ranges::find(listed, each.type, [](const ListedEffect& effect) { return effect.entry.type; });
      if (known == listed.end()) {
        listed.push_back({each, name});
      } else if (each.version > known->entry.version) {
        *known = {each, name};
      }
    }
    std::ranges::stable_sort(listed, [](const ListedEffect& a, const ListedEffect& b) {
      return CompareText(a.name.data(), b.name.data(), static_cast<Size>(a.name.size()),
                         static_cast<Size>(b.name.size())) < 0;
    });
    OwnedContainer list;
    if (error == noErr) error = KMNewAtomContainer_priv(list.out());
    // Added after sorting and before the others, so this entry heads the list whatever its name
    // is.
    if (error == noErr && options & effectListHasNoEffect) error = addNoEffect(list);
    for (const ListedEffect& each : listed) {
      if (error == noErr) error = addToList(list, each);
    }
    if (error == noErr) *out = list.release();
    return error;
  });
}

OSErr KMGetEffectsList_priv(KMAtomContainer* list, std::int32_t leastSources, std::int32_t mostSources,
                            std::uint32_t options) {
  return KMGetEffectsListExtended_priv(list, leastSources, mostSources, options, 0, 0, nullptr, nullptr);
}

OSErr KMGetEffectSpeed_priv(KMAtomContainer parameters, Fixed* speed) {
  if (!speed) return paramErr;
  *speed = 0;
  // No parameters, or none that name an effect, is not an error: the speed stays 0.
  const KMAtom what = parameters ? KMFindChildByID_priv(parameters, rootAtom, 'what', 1, nullptr) : 0;
  Big<OSType> type{};
  if (!what || KMCopyAtomDataToPtr_priv(parameters, what, true, sizeof type, &type, nullptr) != noErr)
    return noErr;
  ComponentInstance effect = nullptr;
  if (const OSErr error = OpenADefaultComponent('imdc', type, &effect)) return error;
  const ComponentResult result = ImageCodecEffectGetSpeed(effect, parameters, speed);
  CloseComponent(effect);
  // An effect that does not know the call counts as a success as well, since a speed is optional.
  return notImplemented(result) || result == unimplementedEntry ? OSErr{noErr} : static_cast<OSErr>(result);
}
