/*
 * Turns static tables of properties, notifications and messages into the dictionary by which a
 * class of objects describes itself. The constructor at the end drives the work: add walks one
 * table, describe makes a small dictionary of each entry, and the put functions fill it in. The
 * results are gathered by kind and then copied into an immutable whole. propertyInfoOf gives the
 * same entries as rows of a list, and describe takes its access flags from there, so both forms
 * agree.
 */
#include "objectmodel/tree/interface_description.h"

#include "dataobjects/message.h"
#include "dataobjects/text_output.h"
#include "objectmodel/core_values.h"

namespace {

using Entry = InterfaceEntry;

constexpr Entry everyInterface[] = {
    {"ObjectToken", 'objt', 'tokn', 'mobj', Entry::isReadOnly},
    {"Parent", 'objt', 'momy', 'mobj', Entry::isReadOnly},
    {"ObjectClass", 'objt', 'clas', 'code', Entry::isReadOnly},
    {"ObjectSubClass", 'objt', 'scls', 'code', Entry::isReadOnly},
    {"InfoList", 'pnfo', 'list', 'mrdt', Entry::isReadOnly},
    {"CacheFlags", 'pnfo', 'flgs', 'ui32', Entry::isReadOnly},
    {"PropertyCacheSeed", 'pnfo', 'seed', 'ui32', Entry::isReadOnly},
    {"PropertiesInterface", 'intf', 'iprp', 'mrdr', Entry::isReadOnly},
    {"PropertyInfo", 'pnfo', 'meta', 'mrdr', Entry::isReadOnly},
    {"EveryInterface", 'intf', 'iall', 'mrdr', Entry::isReadOnly},
    {"InterfaceCacheSeed", 'intf', 'seed', 'ui32', Entry::isReadOnly},
};

using Dictionary = Owned<MRMutableDictionaryRef>;

// A value of which no string can be made leaves its key out without an error, so readers have to
// cope with a missing key.
void put(const Dictionary& dictionary, MRStringRef key, const std::string& value) {
  if (const auto string = coreString(value)) MRDictionarySetValue(dictionary, key, string);
}
void putCode(const Dictionary& dictionary, MRStringRef key, OSType code) {
  put(dictionary, key, fourCharacters(code));
}
// The key is stored just when the flag is set, so a missing key means the usual case. With
// kMRBooleanFalse as the value the sense turns round: "CanWrite" appears, as false, when a
// property can't be written.
void putFlag(const Dictionary& dictionary, MRStringRef key, bool isSet, MRTypeRef value = kMRBooleanTrue) {
  if (isSet) MRDictionarySetValue(dictionary, key, value);
}

Dictionary describe(const char* name, OSType entryClass, OSType id) {
  Dictionary one = newDictionary();
  if (!one) return one;
  put(one, MRLiteral("Name"), name);
  putCode(one, MRLiteral("Class"), entryClass);
  putCode(one, MRLiteral("ID"), id);
  return one;
}

void addParameter(const Owned<MRMutableArrayRef>& parameters, const InterfaceParameter& p) {
  const Dictionary one = newDictionary();
  if (!parameters || !one) return;
  put(one, MRLiteral("Name"), p.name);
  putCode(one, MRLiteral("ID"), p.id);
  putCode(one, MRLiteral("DataType"), p.type);
  putFlag(one, MRLiteral("Optional"),
          p.use == InterfaceParameter::optional || p.use == InterfaceParameter::optionalOutput);
  putFlag(one, MRLiteral("Output"),
          p.use == InterfaceParameter::output || p.use == InterfaceParameter::optionalOutput);
  MRArrayAppendValue(parameters, one);
}

Dictionary describe(const Entry& entry) {
  Dictionary one = describe(entry.name, entry.entryClass, entry.id);
  if (!one) return one;
  // Messages have type 0 and skip everything that concerns a value. "Parent" is isReadOnly, so its
  // flags lack propertyIsWritable: "CanWrite" is stored as false, and "CanRead" is left out.
  if (entry.type) {
    putCode(one, MRLiteral("DataType"), entry.type);
    const std::uint32_t flags = propertyInfoOf(entry).flags;
    putFlag(one, MRLiteral("CanWrite"), !(flags & propertyIsWritable), kMRBooleanFalse);
    putFlag(one, MRLiteral("CanRead"), !(flags & propertyIsReadable), kMRBooleanFalse);
    putFlag(one, MRLiteral("ValueMustBeReleased"), flags & propertyIsRetained);
    putFlag(one, MRLiteral("ValueIsMRTypeRef"), flags & propertyIsObject);
  }
  if (entry.parameters.empty()) return one;
  const Owned<MRMutableArrayRef> parameters(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
  for (const InterfaceParameter& p : entry.parameters) addParameter(parameters, p);
  if (parameters) MRDictionarySetValue(one, MRLiteral("Parameters"), parameters);
  return one;
}

Dictionary describe(const KMNotificationDescription& notification) {
  Dictionary one = describe(notification.name, notification.messageClass, notification.id);
  if (!one) return one;
  putFlag(one, MRLiteral("Bubbles"), notification.flags & messageBubbles);
  putFlag(one, MRLiteral("Cancelable"), notification.flags & messageIsCancelable);
  // Unused rows of this array have a null name. If even the first row is unused, "Parameters" is
  // left out, as it is for entries without parameters.
  if (!notification.parameters[0].name) return one;
  const Owned<MRMutableArrayRef> parameters(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
  for (const KMNotificationParameter& p : notification.parameters) {
    // The use is not given and stays at required, so parameters of notifications get neither
    // "Optional" nor "Output".
    if (p.name) addParameter(parameters, {p.name, p.id, p.type});
  }
  if (parameters) MRDictionarySetValue(one, MRLiteral("Parameters"), parameters);
  return one;
}

OSType classOf(const Entry& entry) { return entry.entryClass; }
OSType classOf(const KMNotificationDescription& notification) { return notification.messageClass; }

template <typename T>
void add(std::span<const T> entries, const Dictionary& kind) {
  for (const T& entry : entries) {
    // The key is class and ID in one string of eight characters: 'objt' and 'momy' give
    // "objtmomy". KMCopyObjectInterfaceByClassAndID builds its key the same way, so both must
    // change together.
    const auto key = coreString(fourCharacters(classOf(entry)) + fourCharacters(entry.id));
    const Dictionary one = describe(entry);
    if (key && one) MRDictionarySetValue(kind, key, one);
  }
}

}  // namespace

// Being constinit, the span is ready before any code runs, so descriptions made while other static
// objects are set up can use it.
constinit const std::span<const InterfaceEntry> propertiesOfEveryObject(everyInterface);

ComponentPropertyInfo propertyInfoOf(const InterfaceEntry& property) {
  constexpr std::uint32_t longestText = sizeof(Str255);
  std::uint32_t flags = 0;
  // The table names restrictions and the row names abilities, hence the negations. An entry with
  // flags 0 is both readable and writable; one with isReadOnly is just readable.
  if (!(property.flags & Entry::isWriteOnly)) flags |= propertyIsReadable;
  if (!(property.flags & Entry::isReadOnly)) flags |= propertyIsWritable;
  if (isCoreObjectType(property.type)) flags |= propertyIsRetained | propertyIsObject;
  if (isHandleType(property.type)) flags |= propertyIsRetained;
  // Clients know names as 'nam1' from this list, and as 'name' from the dictionaries. Both are answered.
  const bool isName = property.entryClass == 'nrml' && property.id == 'name';
  return {property.entryClass, isName ? OSType{'nam1'} : property.id, property.type,
          property.type == 'pstr' ? longestText : sizeOfValueType(property.type), flags};
}

InterfaceDescription::InterfaceDescription(Tables properties,
                                           std::span<const KMNotificationDescription> notifications,
                                           Tables messages) {
  // The entries are copied, but their names and parameter spans still point into the tables, which
  // must therefore outlive this object. The list is filled before anything can fail, so
  // properties() is complete even when dictionary() is NULL. It doesn't include
  // propertiesOfEveryObject.
  for (const auto& table : properties) properties_.insert(properties_.end(), table.begin(), table.end());
  const Dictionary whole = newDictionary(), allProperties = newDictionary(),
                   allNotifications = newDictionary(), allMessages = newDictionary();
  if (!whole || !allProperties || !allNotifications || !allMessages) return;
  add(propertiesOfEveryObject, allProperties);
  add(std::span<const InterfaceEntry>(properties_), allProperties);
  add(notifications, allNotifications);
  for (const auto& table : messages) add(table, allMessages);
  MRDictionarySetValue(whole, MRLiteral("Properties"), allProperties);
  putFlag(whole, MRLiteral("Notifications"), !notifications.empty(), allNotifications);
  // Messages come as several tables, each of which may be empty, so the finished dictionary is
  // counted instead of a single span.
  putFlag(whole, MRLiteral("Messages"), MRDictionaryGetCount(allMessages) > 0, allMessages);
  dictionary_.reset(MRDictionaryCreateCopy(nullptr, whole));
}
