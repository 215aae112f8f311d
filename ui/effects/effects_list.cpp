#include "ui/effects/effects_list.h"

#include <algorithm>
#include <new>
#include <string>

#include "foundation/atoms.h"
#include "foundation/library_dialog.h"
#include "host/big.h"
#include "host/errors.h"
#include "host/fixed.h"
#include "host/memory.h"
#include "host/resources.h"
#include "host/text.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "ui/effects/description.h"

namespace {

ComponentDescription effectDescription(OSType type, OSType manufacturer) {
  return {'imdc', type, manufacturer, effectComponentFlag, effectComponentFlag | componentIsMissingSoftware};
}

// What the effect has registered, or else answers.
OSErr descriptionOf(Component component, OwnedHandle* description) {
  OSErr error = GetComponentPublicResource(component, 'atms', 1, description->out());
  if (error == noErr || error == memFullErr) return error;
  ComponentInstance instance = nullptr;
  error = OpenAComponent(component, &instance);
  if (error != noErr) return error;
  Handle answered = nullptr;
  error = static_cast<OSErr>(ImageCodecGetParameterListHandle(instance, &answered));
  CloseComponent(instance);
  if (error == noErr) description->reset(answered);
  return error;
}

OSErr read(Component component, EffectCacheEntry* entry) {
  ComponentDescription info{};
  OwnedHandle bytes;
  OSErr error = GetComponentInfo(component, &info, nullptr);
  if (error == noErr) error = descriptionOf(component, &bytes);
  if (error != noErr) return error;
  if (!bytes) return paramErr;
  *entry = {info.subtype, info.manufacturer, fixedOne, 0, 'misc', 'misc', {}};
  return readEffectDescription({*Handle{bytes}, static_cast<std::size_t>(QRMemGetHandleSize(bytes))}, entry);
}

// A list that is being made. Its i-th atoms of the four types belong together.
class List {
 public:
  OSErr make() { return KMNewAtomContainer_priv(container_.out()); }
  KMAtomContainer give() { return container_.release(); }

  OSErr add(const EffectCacheEntry& entry, const std::string& name) {
    const std::int16_t count = KMCountChildrenOfType_priv(container_, rootAtom, 'type');
    std::int16_t place = 0;  // at the end
    for (std::int16_t i = count; i > 0; --i) {
      if (numberAt('type', i) == entry.type) {
        const bool isNewer = entry.version > static_cast<std::int32_t>(numberAt('vers', i));
        return isNewer ? replace(i, entry, name) : OSErr{noErr};
      }
      const std::string other = nameAt(i);
      if (CompareText(name.data(), other.data(), static_cast<Size>(name.size()),
                      static_cast<Size>(other.size())) <= 0) {
        place = i;
      }
    }
    return insert(place, entry, name);
  }

  OSErr insert(std::int16_t place, const EffectCacheEntry& entry, const std::string& name) {
    for (const Part& part : partsOf(entry, name)) {
      const OSErr error =
          KMInsertChild_priv(container_, rootAtom, part.type, 0, place,
                             static_cast<std::int32_t>(part.data.size()), part.data.data(), nullptr);
      if (error != noErr) return error;
    }
    return noErr;
  }

 private:
  struct Part {
    KMAtomType type;
    std::string data;
  };
  static std::vector<Part> partsOf(const EffectCacheEntry& entry, const std::string& name) {
    const auto bytes = [](std::uint32_t number) {
      const Big<std::uint32_t> stored{number};
      return std::string(reinterpret_cast<const char*>(&stored), sizeof stored);
    };
    return {{'name', name},
            {'type', bytes(entry.type)},
            {'manu', bytes(entry.manufacturer)},
            {'vers', bytes(static_cast<std::uint32_t>(entry.version))}};
  }

  KMAtom atomAt(KMAtomType type, std::int16_t index) const {
    return KMFindChildByIndex_priv(container_, rootAtom, type, index, nullptr);
  }
  std::uint32_t numberAt(KMAtomType type, std::int16_t index) const {
    Big<std::uint32_t> number{};
    KMCopyAtomDataToPtr_priv(container_, atomAt(type, index), false, sizeof number, &number, nullptr);
    return number;
  }
  std::string nameAt(std::int16_t index) const {
    char name[255];
    std::int32_t size = 0;
    KMCopyAtomDataToPtr_priv(container_, atomAt('name', index), true, sizeof name, name, &size);
    return {name, static_cast<std::size_t>(size)};
  }
  OSErr replace(std::int16_t index, const EffectCacheEntry& entry, const std::string& name) {
    for (const Part& part : partsOf(entry, name)) {
      const OSErr error = KMSetAtomData_priv(container_, atomAt(part.type, index),
                                             static_cast<std::int32_t>(part.data.size()), part.data.data());
      if (error != noErr) return error;
    }
    return noErr;
  }

  OwnedContainer container_;
};

OSErr readName(Component component, std::string* text) {
  const OwnedHandle name(QRMemNewHandle(0));
  if (!name) return memFullErr;
  const OSErr error = GetComponentInfo(component, nullptr, name);
  const Size size = QRMemGetHandleSize(name);
  if (error != noErr || size < 1) return error;
  text->assign(*Handle{name} + 1, std::min<std::size_t>(static_cast<std::uint8_t>(**Handle{name}),
                                                        static_cast<std::size_t>(size) - 1));
  return noErr;
}

OSErr addNoEffect(List& list) {
  Str255 name{};
  {
    const LibraryResourcesInUse resources;
    if (!resources.areOpen()) return resources.error();
    constexpr std::int16_t texts = -19099, noEffect = 1;
    GetIndString(name, texts, noEffect);
  }
  return list.insert(1, {}, std::string(name + 1, name + 1 + name[0]));
}

}  // namespace

Component findEffect(OSType type, OSType manufacturer) {
  const ComponentDescription wanted = effectDescription(type, manufacturer);
  return FindNextComponent(nullptr, &wanted);
}

OSErr CheckAndUpdateEffectCache(std::vector<EffectCacheEntry>* effects) {
  return withoutExceptions([&]() -> OSErr {
    effects->clear();
    const ComponentDescription wanted = effectDescription(0, 0);
    for (Component each = nullptr; (each = FindNextComponent(each, &wanted));) {
      EffectCacheEntry entry;
      const OSErr error = read(each, &entry);
      if (error == memFullErr) return error;
      if (error == noErr) effects->push_back(entry);
    }
    return noErr;
  });
}

OSErr KMGetEffectsListExtended_priv(KMAtomContainer* out, std::int32_t leastSources, std::int32_t mostSources,
                                    std::uint32_t options, OSType majorClass, OSType minorClass,
                                    KMEffectListFilterUPP filter, Word refCon) {
  if (!out) return paramErr;
  *out = nullptr;
  std::vector<EffectCacheEntry> effects;
  List list;
  OSErr error = CheckAndUpdateEffectCache(&effects);
  if (error == noErr) error = list.make();
  if (error != noErr) return error;
  for (const EffectCacheEntry& each : effects) {
    const Component component = findEffect(each.type, each.manufacturer);
    if (!component || (leastSources != -1 && each.sources < leastSources) ||
        (mostSources != -1 && each.sources > mostSources) || (majorClass && majorClass != each.majorClass) ||
        (minorClass && minorClass != each.minorClass)) {
      continue;
    }
    if (filter && !filter(component, each.sources, each.sources, each.majorClass, each.minorClass, refCon))
      continue;
    std::string name;
    const OSErr named = readName(component, &name);
    if (named == memFullErr) return named;
    if (named == noErr && !name.empty()) error = list.add(each, name);
    if (error != noErr) return error;
  }
  if (options & effectListHasNoEffect) error = addNoEffect(list);
  if (error == noErr) *out = list.give();
  return error;
}

OSErr KMGetEffectsList_priv(KMAtomContainer* list, std::int32_t leastSources, std::int32_t mostSources,
                            std::uint32_t options) {
  return KMGetEffectsListExtended_priv(list, leastSources, mostSources, options, 0, 0, nullptr, nullptr);
}

OSErr KMGetEffectSpeed_priv(KMAtomContainer parameters, Fixed* speed) {
  if (!speed) return paramErr;
  *speed = 0;
  const KMAtom what = parameters ? KMFindChildByID_priv(parameters, rootAtom, 'what', 1, nullptr) : 0;
  Big<OSType> type{};
  if (!what || KMCopyAtomDataToPtr_priv(parameters, what, true, sizeof type, &type, nullptr) != noErr)
    return noErr;
  ComponentInstance effect = nullptr;
  if (const OSErr error = OpenADefaultComponent('imdc', type, &effect)) return error;
  const ComponentResult result = ImageCodecEffectGetSpeed(effect, parameters, speed);
  CloseComponent(effect);
  return notImplemented(result) || result == unimplementedEntry ? OSErr{noErr} : static_cast<OSErr>(result);
}
