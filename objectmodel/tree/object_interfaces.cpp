/*
 * Lets clients look up single entries, or whole groups, in the dictionary by which an object
 * describes itself. Each lookup reads the object's property 'intf' 'iall' through readEntries,
 * which narrows it to one kind, and then searches there by position, by name or by class and ID.
 * KMCopyObjectInterface takes the form of the search as a parameter, converts the value and calls
 * the special function for it. What is found is retained for the caller, who has to release it.
 */
#include "kinemo/object_interfaces.h"

#include <cstring>

#include "dataobjects/text_output.h"
#include "kinemo/errors.h"
#include "kinemo/object_navigation.h"
#include "objectmodel/core_values.h"

namespace {

using HeldDictionary = Owned<MRDictionaryRef>;

// The keys are those that the constructor of InterfaceDescription writes. It leaves out
// notifications or messages when there are none, and asking for such a kind gives noSuchProperty.
// The group is retained because the whole is released on return.
OSErr readEntries(HeldDictionary* dictionary, KMObjectToken object, OSType kind) {
  HeldDictionary whole;
  const OSErr error = KMGetObjectProperty(object, 'intf', 'iall', 'mrdr', whole.out(),
                                          sizeof(MRDictionaryRef), nullptr, nullptr, 0);
  if (error != noErr) return error;
  if (!whole) return noSuchProperty;
  MRStringRef key = nullptr;
  switch (kind) {
    case '****':
      *dictionary = whole;
      return noErr;
    case 'prop':
      key = MRLiteral("Properties");
      break;
    case 'noti':
      key = MRLiteral("Notifications");
      break;
    case 'mesg':
      key = MRLiteral("Messages");
      break;
    default:
      return paramErr;
  }
  *dictionary = HeldDictionary::retained(static_cast<MRDictionaryRef>(MRDictionaryGetValue(whole, key)));
  return *dictionary ? noErr : noSuchProperty;
}

MRDictionaryRef asDictionary(MRTypeRef object) {
  return MRGetTypeID(object) == MRDictionaryGetTypeID() ? static_cast<MRDictionaryRef>(object) : nullptr;
}

// The first entry that fits.
template <typename Fits>
OSErr findEntry(MRTypeRef* interface, KMObjectToken object, OSType kind, Fits fits) {
  if (!interface) return paramErr;
  *interface = nullptr;
  HeldDictionary entries;
  if (const OSErr error = readEntries(&entries, object, kind); error != noErr) return error;
  // The callback takes a single context pointer, so the test and the result travel together in
  // this struct. The entry found is merely borrowed from entries and must be retained before that
  // goes at the end.
  struct Search {
    Fits& fits;
    MRDictionaryRef found;
  } search{fits, nullptr};
  const auto look = [](const void*, const void* value, void* context) {
    auto* s = static_cast<Search*>(context);
    MRDictionaryRef entry = asDictionary(value);
    // The walk can't be stopped, so later entries are passed over once one is found. That check
    // comes before fits, which may change its state at each call.
    if (entry && !s->found && s->fits(entry)) s->found = entry;
  };
  MRDictionaryApply(entries, look, &search);
  *interface = MRRetain(search.found);
  return search.found ? noErr : noSuchProperty;
}

}  // namespace

OSErr KMCopyObjectInterfaceByIndex(MRTypeRef* interface, KMObjectToken object, OSType kind,
                                   std::uint32_t index) {
  // Counts down over the entries, starting from 0: with index 2 the test sees 2, 1 and then 0, so
  // the third entry fits. The order is the one in which the dictionary is walked, not that of the
  // tables.
  return findEntry(interface, object, kind, [&](MRDictionaryRef) { return index-- == 0; });
}

OSErr KMCopyObjectInterfaceByName(MRTypeRef* interface, KMObjectToken object, OSType kind, MRStringRef name) {
  if (!name) return paramErr;
  return findEntry(interface, object, kind, [&](MRDictionaryRef entry) {
    MRTypeRef other = MRDictionaryGetValue(entry, MRLiteral("Name"));
    // The type is checked before the cast, so an entry whose "Name" isn't a string just doesn't
    // fit. Case makes no difference.
    return MRGetTypeID(other) == MRStringGetTypeID() &&
           MRStringCompare(static_cast<MRStringRef>(other), name, kMRCompareCaseInsensitive) == 0;
  });
}

OSErr KMCopyObjectInterfaceByClassAndID(MRTypeRef* interface, KMObjectToken object, OSType kind,
                                        OSType entryClass, OSType id) {
  return withoutExceptions([&]() -> OSErr {
    if (!interface) return paramErr;
    *interface = nullptr;
    HeldDictionary entries;
    if (const OSErr error = readEntries(&entries, object, kind); error != noErr) return error;
    // Built as in add, eight characters long, so one lookup is enough and no walk is needed.
    const auto key = coreString(fourCharacters(entryClass) + fourCharacters(id));
    if (!key) return memFullErr;
    *interface = MRRetain(MRDictionaryGetValue(entries, key));
    return *interface ? noErr : noSuchProperty;
  });
}

OSErr KMCopyObjectInterface(MRTypeRef* interface, KMObjectToken object, OSType kind, OSType form,
                            OSType valueType, std::uint32_t valueSize, const void* value) {
  return withoutExceptions([&]() -> OSErr {
    if (!interface) return paramErr;
    *interface = nullptr;
    const bool hasValue = valueType != 0 || valueSize != 0 || value;
    // Form 0 counts as a request for everything only together with kind '****'. With a single kind
    // it falls through to paramErr.
    const bool wantsAll = form == '****' || (form == 0 && kind == '****');
    if (wantsAll) {
      // A value makes no sense when nothing is searched for, so it is refused instead of ignored.
      if (hasValue) return paramErr;
      HeldDictionary dictionary;
      const OSErr error = readEntries(&dictionary, object, kind);
      *interface = dictionary.give();
      return error;
    }
    // A search needs one kind, since the whole dictionary holds groups and not entries.
    if (kind == '****') return paramErr;
    const auto convert = [&](OSType type, auto* result) {
      // The size follows from the result's type: 8 bytes for the pair of codes, 4 for the index.
      return ComponentMessageCoerceValueToType(type, sizeof *result, result, valueType, valueSize, value,
                                               nullptr);
    };
    OSErr error = paramErr;
    if (form == 'ID  ') {
      OSType name[2]{};
      // A value that is already a pair of codes is copied as it is, with memcpy, since the pointer
      // needn't be aligned. The class comes first, then the ID.
      if (valueType == 'pspc' && valueSize == sizeof name && value) {
        std::memcpy(name, value, sizeof name);
        error = noErr;
      } else {
        error = convert('pspc', &name);
      }
      if (error == noErr) return KMCopyObjectInterfaceByClassAndID(interface, object, kind, name[0], name[1]);
    } else if (form == 'indx') {
      std::uint32_t index = 0;
      error = convert('ui32', &index);
      if (error == noErr) return KMCopyObjectInterfaceByIndex(interface, object, kind, index);
    } else if (form == 'name') {
      Owned<MRStringRef> name;
      error = convert('mrst', name.out());
      if (error == noErr) return KMCopyObjectInterfaceByName(interface, object, kind, name);
    }
    return error;
  });
}

OSErr KMCreateObjectInterfaceDictionaryFromXMLData(ComponentInterfaceDictionary* dictionary,
                                                   MRAllocatorRef allocator, MRDataRef xml,
                                                   MRDataRef superclassXml, Word reserved) {
  return CreateComponentInterfaceDictionaryFromXMLData(dictionary, allocator, xml, superclassXml, reserved);
}
