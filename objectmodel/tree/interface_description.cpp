#include "objectmodel/tree/interface_description.h"

#include "dataobjects/text_output.h"
#include "objectmodel/core_values.h"

namespace {

using Entry = InterfaceEntry;
constexpr std::uint8_t released = Entry::isReadOnly | Entry::isReleased;
constexpr std::uint8_t object = released | Entry::isObject;

constexpr Entry everyInterface[] = {
    {"ObjectToken", 'objt', 'tokn', 'mobj', Entry::isReadOnly},
    {"Parent", 'objt', 'momy', 'mobj', Entry::isReadOnly},
    {"ObjectClass", 'objt', 'clas', 'code', Entry::isReadOnly},
    {"ObjectSubClass", 'objt', 'scls', 'code', Entry::isReadOnly},
    {"InfoList", 'pnfo', 'list', 'mrdt', released},
    {"CacheFlags", 'pnfo', 'flgs', 'ui32', Entry::isReadOnly},
    {"PropertyCacheSeed", 'pnfo', 'seed', 'ui32', Entry::isReadOnly},
    {"PropertiesInterface", 'intf', 'iprp', 'mrdr', object},
    {"PropertyInfo", 'pnfo', 'meta', 'mrdr', object},
    {"EveryInterface", 'intf', 'iall', 'mrdr', object},
    {"InterfaceCacheSeed", 'intf', 'seed', 'ui32', Entry::isReadOnly},
};

using Dictionary = Owned<MRMutableDictionaryRef>;

void put(const Dictionary& dictionary, MRStringRef key, const std::string& value) {
  if (const auto string = coreString(value)) MRDictionarySetValue(dictionary, key, string);
}
void putCode(const Dictionary& dictionary, MRStringRef key, OSType code) {
  put(dictionary, key, fourCharacters(code));
}
void putFlag(const Dictionary& dictionary, MRStringRef key, bool isSet, MRTypeRef value = kMRBooleanTrue) {
  if (isSet) MRDictionarySetValue(dictionary, key, value);
}

Owned<MRMutableArrayRef> describe(std::span<const InterfaceParameter> parameters) {
  Owned<MRMutableArrayRef> array(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
  for (const InterfaceParameter& p : parameters) {
    const Dictionary one = newDictionary();
    if (!array || !one) return {};
    put(one, MRLiteral("Name"), p.name);
    putCode(one, MRLiteral("ID"), p.id);
    putCode(one, MRLiteral("DataType"), p.type);
    putFlag(one, MRLiteral("Optional"),
            p.use == InterfaceParameter::optional || p.use == InterfaceParameter::optionalOutput);
    putFlag(one, MRLiteral("Output"),
            p.use == InterfaceParameter::output || p.use == InterfaceParameter::optionalOutput);
    MRArrayAppendValue(array, one);
  }
  return array;
}

Dictionary describe(const Entry& entry) {
  Dictionary one = newDictionary();
  if (!one) return one;
  put(one, MRLiteral("Name"), entry.name);
  putCode(one, MRLiteral("Class"), entry.entryClass);
  putCode(one, MRLiteral("ID"), entry.id);
  if (entry.type) putCode(one, MRLiteral("DataType"), entry.type);
  putFlag(one, MRLiteral("CanWrite"), entry.flags & Entry::isReadOnly, kMRBooleanFalse);
  putFlag(one, MRLiteral("CanRead"), entry.flags & Entry::isWriteOnly, kMRBooleanFalse);
  putFlag(one, MRLiteral("ValueMustBeReleased"), entry.flags & Entry::isReleased);
  putFlag(one, MRLiteral("ValueIsMRTypeRef"), entry.flags & Entry::isObject);
  putFlag(one, MRLiteral("Bubbles"), entry.flags & Entry::bubbles);
  putFlag(one, MRLiteral("Cancelable"), entry.flags & Entry::isCancelable);
  if (!entry.parameters.empty()) {
    if (const auto parameters = describe(entry.parameters)) {
      MRDictionarySetValue(one, MRLiteral("Parameters"), parameters);
    }
  }
  return one;
}

void add(std::span<const Entry> entries, const Dictionary& kind) {
  for (const Entry& entry : entries) {
    const auto key = coreString(fourCharacters(entry.entryClass) + fourCharacters(entry.id));
    const Dictionary one = describe(entry);
    if (key && one) MRDictionarySetValue(kind, key, one);
  }
}

}  // namespace

Owned<ComponentInterfaceDictionary> createInterfaceDictionary(const InterfaceDescription& description) {
  const Dictionary whole = newDictionary(), properties = newDictionary(), notifications = newDictionary(),
                   messages = newDictionary();
  if (!whole || !properties || !notifications || !messages) return {};
  add(everyInterface, properties);
  add(description.properties, properties);
  add(description.notifications, notifications);
  add(description.messages, messages);
  MRDictionarySetValue(whole, MRLiteral("Properties"), properties);
  putFlag(whole, MRLiteral("Notifications"), !description.notifications.empty(), notifications);
  putFlag(whole, MRLiteral("Messages"), !description.messages.empty(), messages);
  return Owned<ComponentInterfaceDictionary>(MRDictionaryCreateCopy(nullptr, whole));
}
