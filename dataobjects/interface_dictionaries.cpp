/*
 * Builds dictionaries that describe a component's properties, notifications and messages, from XML
 * property lists or from dictionaries built earlier. Both ways end in MergeComponentInterfaces,
 * which is given the function that merges one kind of entry. Where two sources have the same
 * entry, the second wins. CopyComponentInterfaceDictionary joins the two ways: it asks the
 * instance, reads the component's resource as XML and merges what it finds. The caller owns the
 * result, and the output is NULL after an error.
 */
#include "kinemo/interface_dictionaries.h"

#include <utility>

#include "host/components.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"

namespace {

using Dictionary = Owned<MRDictionaryRef>;
using MutableDictionary = Owned<MRMutableDictionaryRef>;

MutableDictionary newDictionary(MRAllocatorRef allocator) {
  return MutableDictionary(MRDictionaryCreateMutable(allocator, 0, &kMRObjectElements, &kMRObjectElements));
}

// False when there is no room for another value.
bool put(MRMutableDictionaryRef dictionary, const void* key, MRTypeRef value) {
  // Success is found out by reading the value back: the same pointer has to come out, so an older
  // value under the key does not pass for the new one.
  MRDictionarySetValue(dictionary, key, value);
  return MRDictionaryGetValue(dictionary, key) == value;
}

MRDictionaryRef asDictionary(MRTypeRef object) {
  return MRGetTypeID(object) == MRDictionaryGetTypeID() ? static_cast<MRDictionaryRef>(object) : nullptr;
}

MRDictionaryRef dictionaryIn(MRDictionaryRef dictionary, MRStringRef key) {
  return dictionary ? asDictionary(MRDictionaryGetValue(dictionary, key)) : nullptr;
}

// The value of the first key that is the same but for capitals, or NULL.
MRTypeRef valueOfAnyCase(MRDictionaryRef dictionary, MRStringRef key) {
  struct Search {
    MRStringRef key;
    MRTypeRef found;
  } search{key, nullptr};
  const auto look = [](const void* candidate, const void* value, void* context) {
    auto* wanted = static_cast<Search*>(context);
    // The walk goes on after a match, so later pairs are passed over here. If a dictionary has
    // both "Class" and "CLASS", the order of the walk decides.
    if (wanted->found || MRGetTypeID(candidate) != MRStringGetTypeID()) return;
    if (MRStringCompare(static_cast<MRStringRef>(candidate), wanted->key, kMRCompareCaseInsensitive) == 0) {
      wanted->found = value;
    }
  };
  MRDictionaryApply(dictionary, look, &search);
  return search.found;
}

// --- Descriptions, as they stand in XML: arrays of entries

MRDictionaryRef interfaceIn(MRDictionaryRef description) {
  // ObjectMetaData is looked at only when ComponentMetaData gives no dictionary. Capitals matter
  // for these two keys, unlike for those inside.
  MRDictionaryRef found = dictionaryIn(description, MRLiteral("ComponentMetaData"));
  return found ? found : dictionaryIn(description, MRLiteral("ObjectMetaData"));
}

// Adds the entries of an array under their class and identifier; a later one takes the place of an earlier
// one.
OSErr addEntries(MRTypeRef entries, MRAllocatorRef allocator, MRMutableDictionaryRef result) {
  if (MRGetTypeID(entries) != MRArrayGetTypeID()) return paramErr;
  const auto array = static_cast<MRArrayRef>(entries);
  for (MRIndex i = 0; i < MRArrayGetCount(array); ++i) {
    MRDictionaryRef entry = asDictionary(MRArrayGetValueAtIndex(array, i));
    MRTypeRef entryClass = entry ? valueOfAnyCase(entry, MRLiteral("Class")) : nullptr;
    MRTypeRef id = entry ? valueOfAnyCase(entry, MRLiteral("ID")) : nullptr;
    if (!entryClass || !id) return paramErr;
    // Class and identifier are joined without a separator: "abcd" and "efgh" give the key
    // "abcdefgh".
    const Owned<MRStringRef> key(
        MRStringCreateWithFormat(allocator, nullptr, MRLiteral("%@%@"), entryClass, id));
    const Dictionary copy(MRDictionaryCreateCopy(allocator, entry));
    if (!key || !copy) return memFullErr;
    MRDictionaryRemoveValue(result, key);
    if (!put(result, key, copy)) return memFullErr;
  }
  return noErr;
}

// One kind of a description and of that of the class above it, whose entries win. NULL when neither has
// the kind.
Dictionary MergeInterfacePListsFcn(MRStringRef kind, MRAllocatorRef allocator, MRDictionaryRef first,
                                   MRDictionaryRef second) {
  MRDictionaryRef interface = interfaceIn(first);
  // Without metadata in the first description the second is not looked at, whatever it holds.
  if (!interface) return {};
  MutableDictionary result = newDictionary(allocator);
  if (!result) return {};
  MRDictionaryRef superInterface = second ? interfaceIn(second) : nullptr;
  bool isThere = false;
  // The superclass comes last because addEntries lets a later entry replace an earlier one with
  // the same key.
  for (MRDictionaryRef each : {interface, superInterface}) {
    MRTypeRef entries = each ? valueOfAnyCase(each, kind) : nullptr;
    if (!entries) continue;
    // To MergeComponentInterfaces an empty answer looks the same as a missing kind: it leaves the
    // kind out and goes on.
    if (addEntries(entries, allocator, result) != noErr) return {};
    isThere = true;
  }
  if (!isThere) return {};
  return Dictionary(MRDictionaryCreateCopy(allocator, result));
}

// --- Dictionaries that were merged before

Dictionary MergeInterfaceDictionariesFcn(MRStringRef kind, MRAllocatorRef allocator, MRDictionaryRef first,
                                         MRDictionaryRef second) {
  MRDictionaryRef lower = dictionaryIn(first, kind), upper = dictionaryIn(second, kind);
  if (!lower || !upper)
    return Dictionary(lower || upper ? MRDictionaryCreateCopy(allocator, lower ? lower : upper) : nullptr);
  struct Merge {
    MutableDictionary result;
    bool isSound = true, hasRoom = true;
  } merge{MutableDictionary(MRDictionaryCreateMutableCopy(allocator, lower))};
  // Entries of upper replace those of lower with the same key. isSound is settled first, so a key
  // that is not a string or a value that is not a dictionary is not put; hasRoom turns false at
  // the first put that fails. Once either is false, nothing more is added.
  const auto add = [](const void* key, const void* value, void* context) {
    auto* to = static_cast<Merge*>(context);
    to->isSound = to->isSound && MRGetTypeID(key) == MRStringGetTypeID() && asDictionary(value);
    to->hasRoom = to->hasRoom && to->result && (!to->isSound || put(to->result, key, value));
  };
  MRDictionaryApply(upper, add, &merge);
  // Unsound entries give no result at all, whereas a lack of room falls back on lower alone.
  if (!merge.isSound) return {};
  Dictionary both(merge.hasRoom ? MRDictionaryCreateCopy(allocator, merge.result) : nullptr);
  // With little memory left, the entries of one are better than none.
  return both ? std::move(both) : Dictionary(MRDictionaryCreateCopy(allocator, lower));
}

using KindMerge = Dictionary (*)(MRStringRef kind, MRAllocatorRef, MRDictionaryRef first,
                                 MRDictionaryRef second);

OSErr MergeComponentInterfaces(ComponentInterfaceDictionary* result, KindMerge merge,
                               MRAllocatorRef allocator, MRDictionaryRef first, MRDictionaryRef second) {
  *result = nullptr;
  if (!first) return paramErr;
  const MutableDictionary merged = newDictionary(allocator);
  if (!merged) return memFullErr;
  for (MRStringRef kind : {MRLiteral("Properties"), MRLiteral("Notifications"), MRLiteral("Messages")}) {
    const Dictionary entries = merge(kind, allocator, first, second);
    // A kind that neither source has is left out of the result rather than stored empty.
    if (entries && !put(merged, kind, entries)) return memFullErr;
  }
  MRStringRef cacheFlags = MRLiteral("CacheFlags");
  // The flags of the second source go before those of the first, as with the entries. They are
  // looked up at the top level, not inside the metadata.
  MRTypeRef flags = second ? MRDictionaryGetValue(second, cacheFlags) : nullptr;
  if (!flags) flags = MRDictionaryGetValue(first, cacheFlags);
  if (flags && !put(merged, cacheFlags, flags)) return memFullErr;
  *result = MRDictionaryCreateCopy(allocator, merged);
  return *result ? noErr : memFullErr;
}

Dictionary parsed(MRAllocatorRef allocator, MRDataRef xml) {
  Owned<MRTypeRef> list(MRPropertyListCreateFromXMLData(allocator, xml, kMRPropertyListImmutable, nullptr));
  // The list is passed on only if its root is a dictionary; otherwise it stays owned here and is
  // let go at the return.
  return Dictionary(asDictionary(list) ? static_cast<MRDictionaryRef>(list.give()) : nullptr);
}

// What the component's instance says of itself; NULL when it says nothing. Many components know no properties
// at all, and are described by their resource alone.
OSErr reportedInterface(ComponentInstance instance, Dictionary* reported) {
  // Having no instance counts as an instance that says nothing: noErr, with reported still NULL.
  if (!instance) return noErr;
  const ComponentResult result =
      KMGetComponentProperty(instance, 'intf', 'iall', sizeof(MRDictionaryRef), reported->out(), nullptr);
  if (notImplemented(result) || static_cast<OSErr>(result) == noSuchProperty) return noErr;
  const MRTypeRef answer = static_cast<MRDictionaryRef>(*reported);
  if (result == noErr && answer && !asDictionary(answer)) {
    reported->reset();
    return paramErr;
  }
  return static_cast<OSErr>(result);
}

}  // namespace

OSErr CreateComponentInterfaceDictionaryFromXMLData(ComponentInterfaceDictionary* dictionary,
                                                    MRAllocatorRef allocator, MRDataRef xml,
                                                    MRDataRef superclassXml, Word) {
  if (!dictionary) return paramErr;
  *dictionary = nullptr;
  if (!xml) return paramErr;
  const Dictionary first = parsed(allocator, xml);
  const Dictionary second = superclassXml ? parsed(allocator, superclassXml) : Dictionary();
  // The superclass's XML may be absent, but when it is given it has to parse into a dictionary
  // too.
  if (!first || (superclassXml && !second)) return paramErr;
  return MergeComponentInterfaces(dictionary, MergeInterfacePListsFcn, allocator, first, second);
}

OSErr MergeComponentInterfaceDictionaries(ComponentInterfaceDictionary* dictionary, MRAllocatorRef allocator,
                                          ComponentInterfaceDictionary first,
                                          ComponentInterfaceDictionary second, Word) {
  if (!dictionary) return paramErr;
  *dictionary = nullptr;
  return first && second
             ? MergeComponentInterfaces(dictionary, MergeInterfaceDictionariesFcn, allocator, first, second)
             : paramErr;
}

OSErr CopyComponentInterfaceDictionary(ComponentInterfaceDictionary* dictionary, Component component,
                                       ComponentInstance instance, Word) {
  if (!dictionary) return paramErr;
  *dictionary = nullptr;
  Dictionary reported;
  OSErr error = reportedInterface(instance, &reported);
  if (error != noErr) return error;
  OwnedHandle resource;
  error = GetComponentPublicResource(component, 'thni', 1, resource.out());
  if (error != noErr) {
    *dictionary = reported.give();
    // The error from the resource counts only when the instance reported nothing either.
    return *dictionary ? noErr : error;
  }
  // The data object refers to the handle's bytes without copying them, so the block must not move
  // while xml exists, and kMRAllocatorNull leaves the bytes to the handle. xml is declared after
  // resource and lock and is therefore destroyed before them; keep that order.
  const HandleLock lock(resource);
  const Owned<MRDataRef> xml(MRDataCreateWithBytesNoCopy(
      nullptr, *resource, static_cast<MRIndex>(QRMemGetHandleSize(resource)), kMRAllocatorNull));
  if (!xml) return memFullErr;
  Dictionary described;
  error = CreateComponentInterfaceDictionaryFromXMLData(described.out(), nullptr, xml, nullptr, 0);
  if (error != noErr) return error;
  // The resource is passed second, so its entries win over those that the instance reported.
  if (reported) return MergeComponentInterfaceDictionaries(dictionary, nullptr, reported, described, 0);
  *dictionary = described.give();
  return noErr;
}
