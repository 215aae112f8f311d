#include "objectmodel/settings/settings_object.h"

#include "dataobjects/message.h"
#include "foundation/access_keys.h"
#include "foundation/atoms.h"
#include "host/counting.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/streaming_preferences.h"
#include "objectmodel/settings/preferences.h"

namespace {

// The preferences know one connection and one cache, and nobody can change them.
constexpr std::uint32_t connectionSpeed = 51200;
constexpr std::uint32_t downloadCacheSize = 100;

// ---- What the settings say of themselves

using Entry = InterfaceEntry;
constexpr InterfaceParameter keyParameters[] = {{"Name", 'name', 'pstr'},
                                                {"Flags", 'flag', 'ui32', InterfaceParameter::optional}};
constexpr InterfaceParameter cacheParameters[] = {{"Flags", 'flag', 'ui32', InterfaceParameter::optional}};
constexpr Entry properties[] = {
    {"ConnectionSpeed", 'pref', 'cspd', 'ui32', Entry::isReadOnly},
    {"ConnectionSpeedIsAutomatic", 'pref', 'acsp', 'bool'},
    {"Language", 'pref', 'lang', 'shor', Entry::isReadOnly},
    {"CacheSize", 'pref', 'chsz', 'ui32', Entry::isReadOnly},
    {"CacheEnabled", 'pref', 'chok', 'bool', Entry::isReadOnly},
    {"FastStartQuality", 'pref', 'dspo', 'ui32'},
    {"FastStartEnabled", 'pref', 'dspe', 'bool'},
    {"InstantOnEnabled", 'pref', 'inok', 'bool', Entry::isReadOnly},
    {"InstantOnDelay", 'pref', 'indl', 'ui32', Entry::isReadOnly},
    {"PlugInPlaysAutomatically", 'pref', 'plga', 'bool', Entry::isReadOnly},
    {"PlugInIsKiosk", 'pref', 'plgk', 'bool', Entry::isReadOnly},
    {"AccessKey", 'pref', 'mkey', 'text', 0, keyParameters},
};
constexpr Entry messages[] = {{"EmptyCaches", 'cmd ', 'chem', 0, 0, cacheParameters},
                              {"DeleteAccessKey", 'cmd ', 'dmky', 0, 0, keyParameters}};

// ---- Access keys. A request names the type of the key, and says for whom it is.

struct KeyRequest {
  Str255 type{};
  std::uint32_t flags = accessKeyIsSystemWide;

  OSErr read(ComponentMessage message) {
    const OSErr error = getParameter(message, 'name', 'pstr', &type);
    return error != noErr ? error : getOptionalParameter(message, 'flag', 'ui32', &flags);
  }
};

// The first key of its type; paramErr when there is none.
OSErr readMediaKey(const KeyRequest& request, OwnedHandle* key) {
  OwnedContainer keys;
  OSErr error = KMGetAccessKeys_priv(request.type, request.flags, keys.out());
  if (error != noErr) return error;
  const KMAtom atom = KMFindChildByIndex_priv(keys, rootAtom, 'acky', 1, nullptr);
  if (!atom) return paramErr;
  key->reset(QRMemNewEmptyHandle(&error));
  return error != noErr ? error : KMCopyAtomDataToHandle_priv(keys, atom, *key);
}

std::int16_t countMediaKeys(const KeyRequest& request) {
  OwnedContainer keys;
  return KMGetAccessKeys_priv(request.type, request.flags, keys.out()) == noErr
             ? KMCountChildrenOfType_priv(keys, rootAtom, 'acky')
             : std::int16_t{0};
}

// The first one that is there for whom the request is: the program's own and those of all programs come
// together. paramErr when there is none.
OSErr takeMediaKeyAway(const KeyRequest& request) {
  OwnedContainer keys;
  OSErr error = KMGetAccessKeys_priv(request.type, request.flags, keys.out());
  if (error != noErr) return error;
  const std::int16_t count = KMCountChildrenOfType_priv(keys, rootAtom, 'acky');
  for (const std::int16_t i : upTo(count)) {
    const OwnedHandle key(QRMemNewEmptyHandle(&error));
    const KMAtom atom = KMFindChildByIndex_priv(keys, rootAtom, 'acky', i, nullptr);
    if (error == noErr) error = KMCopyAtomDataToHandle_priv(keys, atom, key);
    if (error == noErr) error = KMUnregisterAccessKey_priv(request.type, request.flags, key);
    if (error != noErr || countMediaKeys(request) < count) return error;
  }
  return paramErr;
}

OSErr getKey(ComponentMessage message) {
  KeyRequest request;
  OwnedHandle key;
  OSErr error = request.read(message);
  if (error == noErr) error = readMediaKey(request, &key);
  if (error != noErr) return error;
  return setResult(message, 'text', Handle(key));
}

OSErr setKey(ComponentMessage message) {
  KeyRequest request;
  Handle key = nullptr;
  OSErr error = request.read(message);
  if (error == noErr) error = getParameter(message, 'data', 'text', &key);
  if (error != noErr) return error;
  takeMediaKeyAway(request);
  error = KMRegisterAccessKey_priv(request.type, request.flags, key);
  letGoOfReadParameter(message, 'data', 'text', &key);
  return error;
}

OSErr removeKey(ComponentMessage message) {
  KeyRequest request;
  const OSErr error = request.read(message);
  return error != noErr ? error : takeMediaKeyAway(request);
}

// Reads the new value and hands it to whoever stores it.
template <typename T, typename Store>
OSErr change(ComponentMessage message, OSType type, Store store) {
  T value{};
  const OSErr error = getParameter(message, 'data', type, &value);
  return error != noErr ? error : store(value);
}

template <typename Change>
OSErr changeFastStart(Change change) {
  FastStartPreference preference{};
  dropError("the usual value stays without one", getPreference('fsbw', &preference));
  change(preference);
  return setPreference('fsbw', preference);
}

}  // namespace

const InterfaceDescription& KMOSettingsObject::description() const {
  static const auto& description = *new InterfaceDescription({properties}, {}, {messages});
  return description;
}

OSErr KMOSettingsObject::GetProperty(OSType propertyClass, OSType property, ComponentMessage message) {
  switch (property) {
    case 'cspd':
      return setResult(message, 'ui32', connectionSpeed);
    case 'acsp': {
      Big<std::uint32_t> isAutomatic = 0;
      const OSErr error = getPreference('acsd', &isAutomatic);
      return error != noErr ? error : setResult(message, 'bool', isAutomatic != 0);
    }
    case 'lang':
      return setResult(message, 'shor', GetKMLanguage());
    case 'chsz':
      return setResult(message, 'ui32', downloadCacheSize);
    case 'chok':
    case 'plga':
      return setResult(message, 'bool', true);
    case 'plgk':
      return setResult(message, 'bool', false);
    case 'dspo':
    case 'dspe': {
      FastStartPreference preference{};
      dropError("the usual value stays without one", getPreference('fsbw', &preference));
      if (property == 'dspe') return setResult(message, 'bool', preference.isOn != 0);
      return setResult(message, 'ui32', preference.quality / 100);
    }
    case 'inok':
    case 'indl': {
      KMSInstantOnSettings settings{};
      const OSErr error = KMSPrefsGetInstantOnSettings(&settings, 0);
      if (error != noErr) return error;
      if (property == 'indl') return setResult(message, 'ui32', settings.factor);
      return setResult(message, 'bool', (settings.flags & KMSInstantOnSettings::isEnabled) != 0);
    }
    case 'mkey':
      return getKey(message);
    default:
      return KMOGenericObject::GetProperty(propertyClass, property, message);
  }
}

OSErr KMOSettingsObject::SetProperty(OSType propertyClass, OSType property, ComponentMessage message) {
  switch (property) {
    case 'cspd':
    case 'chsz':
    case 'indl':
      return change<std::uint32_t>(message, 'ui32', [](std::uint32_t) { return OSErr{noErr}; });
    case 'chok':
    case 'inok':
    case 'plga':
    case 'plgk':
      return change<bool>(message, 'bool', [](bool) { return OSErr{noErr}; });
    case 'acsp':
      return change<bool>(message, 'bool',
                          [](bool on) { return setPreference('acsd', Big<std::uint32_t>(on ? 1 : 0)); });
    case 'lang':
      return change<std::uint16_t>(message, 'shor', SetKMLanguage);
    case 'dspo':
      return change<std::uint32_t>(message, 'ui32', [](std::uint32_t quality) {
        return changeFastStart([&](FastStartPreference& p) { p.quality = quality * 100; });
      });
    case 'dspe':
      return change<bool>(message, 'bool', [](bool on) {
        return changeFastStart([&](FastStartPreference& p) { p.isOn = on ? 1 : 0; });
      });
    case 'mkey':
      return setKey(message);
    default:
      return KMOGenericObject::SetProperty(propertyClass, property, message);
  }
}

OSErr KMOSettingsObject::SendCommand(OSType command, ComponentMessage message) {
  switch (command) {
    case 'chem': {
      std::uint32_t flags = 3;
      const OSErr error = getOptionalParameter(message, 'flag', 'ui32', &flags);
      return error != noErr ? error : KMSPrefsReset(flags);
    }
    case 'dmky':
      return removeKey(message);
    default:
      return KMOGenericObject::SendCommand(command, message);
  }
}
