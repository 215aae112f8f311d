// Object specifiers: a handle with the leaves, and the characters of their names behind them.
#include <cstring>

#include "host/errors.h"
#include "host/memory.h"
#include "objectmodel/messages/navigation.h"

// Behind this record lie leafCount leaves, then the characters of names in the order they were
// added. Positions are kept as offsets, so the block can move or be copied, and only self must be
// set again.
struct ObjectSpecifierRecord {
  const void* self;  // the block's own address, by which a specifier is known
  std::int32_t leafCount;
  std::uint32_t reserved;
  std::uint32_t holds;
};

namespace {

// For forms other than 'name', key is the value itself and nameLength is 0.
struct Leaf {
  OSType childClass, subclass, form;
  std::uint32_t key;  // of a name, its offset from the leaf
  std::uint32_t nameLength;
};

constexpr Size leavesOffset = sizeof(ObjectSpecifierRecord);

Handle handleOf(KMObjectSpecifier specifier) { return reinterpret_cast<Handle>(specifier); }
// A specifier whose block has moved since the last markValid fails this test, so code that may
// have moved the block must call markValid before the specifier is used again.
bool isValid(KMObjectSpecifier specifier) {
  return specifier && *specifier && (*specifier)->self == *specifier;
}
// The block may have moved when it grew.
void markValid(KMObjectSpecifier specifier) { (*specifier)->self = *specifier; }

const Leaf* leavesOf(KMObjectSpecifier specifier) {
  return reinterpret_cast<const Leaf*>(*handleOf(specifier) + leavesOffset);
}
// Needs the leaf as it lies in the block: the offset counts from the leaf's own address, so a
// copied Leaf would lead elsewhere.
const char* nameOf(const Leaf& leaf) { return reinterpret_cast<const char*>(&leaf) + leaf.key; }

bool isRootItself(KMObjectSpecifier specifier) {
  const Leaf& leaf = *leavesOf(specifier);
  return (*specifier)->leafCount == 1 && leaf.childClass == 'kmim' && leaf.subclass == 0 &&
         ((leaf.form == 'indx' && leaf.key == 1) ||
          (leaf.form == 'rele' && (leaf.key == 'firs' || leaf.key == 'last')));
}

// Walks from the last leaf to the first, each result being where the next search starts. New
// leaves are put in front, so the leaf added first is looked up first and leaf 0 gives the object
// wanted.
OSErr resolve(KMObjectToken* object, KMObjectToken start, KMObjectSpecifier specifier) {
  KMObjectToken current = start;
  if (start == KMObjectToken{} || start == noObject) {
    current = rootObject;
    if (isRootItself(specifier)) {
      *object = rootObject;
      return noErr;
    }
  }
  for (std::int32_t i = (*specifier)->leafCount - 1; i >= 0; --i) {
    const Leaf& leaf = leavesOf(specifier)[i];
    const bool isNamed = leaf.form == 'name';
    const ChildQuery query{
        leaf.childClass, leaf.subclass, leaf.form, leaf.key, isNamed ? nameOf(leaf) : nullptr,
        leaf.nameLength};
    const OSErr error = findChild(&current, current, query);
    if (error != noErr) return error;
  }
  // Without leaves *object keeps the noObject that KMResolveObjectSpecifier put there, and the
  // result is still noErr.
  if ((*specifier)->leafCount > 0) *object = current;
  return noErr;
}

}  // namespace

OSErr KMNewObjectSpecifier(KMObjectSpecifier* specifier) {
  if (!specifier) return paramErr;
  OSErr error = noErr;
  *specifier = reinterpret_cast<KMObjectSpecifier>(QRMemNewHandleClear(leavesOffset, &error));
  if (!*specifier) return error;
  markValid(*specifier);
  (**specifier)->holds = 1;
  return noErr;
}

OSErr KMRetainObjectSpecifier(KMObjectSpecifier specifier, std::uint32_t* count) {
  const bool isKnown = isValid(specifier);
  const std::uint32_t holds = isKnown ? ++(*specifier)->holds : 0;
  if (count) *count = holds;
  return isKnown ? noErr : paramErr;
}

OSErr KMReleaseObjectSpecifier(KMObjectSpecifier specifier, std::uint32_t* count) {
  const bool isKnown = isValid(specifier);
  const std::uint32_t holds = isKnown ? --(*specifier)->holds : 0;
  if (count) *count = holds;
  if (!isKnown) return paramErr;
  return holds == 0 ? QRMemDisposeHandle(handleOf(specifier)) : noErr;
}

OSErr KMDuplicateObjectSpecifier(KMObjectSpecifier* copy, KMObjectSpecifier specifier) {
  if (!copy || !isValid(specifier)) return paramErr;
  Handle handle = handleOf(specifier);
  if (const OSErr error = QRMemHandToHand(&handle); error != noErr) return error;
  *copy = reinterpret_cast<KMObjectSpecifier>(handle);
  // The copied self still holds the address of the old block.
  markValid(*copy);
  (**copy)->holds = 1;
  return noErr;
}

OSErr KMAddLeafToObjectSpecifier(KMObjectSpecifier specifier, OSType childClass, OSType subclass, OSType form,
                                 Word key, std::uint32_t nameLength) {
  if (!isValid(specifier)) return paramErr;
  Handle handle = handleOf(specifier);
  const Size size = QRMemGetHandleSize(handle);
  Leaf leaf{childClass, subclass, form, key.to<std::uint32_t>(), 0};
  if (form == 'name') {
    const auto* name = key.to<const char*>();
    if (!name || nameLength > 0x7FFFFFFF) return paramErr;
    // With 20-byte leaves, a first name of 4 characters gets key 20. A second named leaf finds 24
    // bytes behind the record and gets 24 + 20 = 44: two leaves, then those 4 characters. Older
    // keys stay right, because leaf and name shift together.
    const OSErr error = QRMemPtrAndHand(name, handle, static_cast<Size>(nameLength));
    if (error != noErr) return error;
    // The new leaf goes in front of all others, and its name behind everything.
    leaf.key = static_cast<std::uint32_t>(size - leavesOffset + Size{sizeof leaf});
    leaf.nameLength = nameLength;
  }
  OSErr error = noErr;
  QRMemMunger(handle, leavesOffset, nullptr, 0, &leaf, sizeof leaf, &error);
  if (error != noErr) {
    // Cuts off the name appended above, which no leaf refers to.
    QRMemSetHandleSize(handle, size);
  } else {
    ++(*specifier)->leafCount;
  }
  markValid(specifier);
  return error;
}

// Index 0 is the leaf added last. A name comes back as a pointer into the block, good only until
// the block moves or is disposed of; nameLength tells where it ends.
OSErr KMGetLeafFromObjectSpecifier(KMObjectSpecifier specifier, std::int32_t index, OSType* childClass,
                                   OSType* subclass, OSType* form, Word* key, std::uint32_t* nameLength) {
  if (!isValid(specifier) || index < 0 || index >= (*specifier)->leafCount) return paramErr;
  const Leaf& leaf = leavesOf(specifier)[index];
  *childClass = leaf.childClass;
  *subclass = leaf.subclass;
  *form = leaf.form;
  *key = leaf.form == 'name' ? Word(nameOf(leaf)) : Word(leaf.key);
  *nameLength = leaf.nameLength;
  return noErr;
}

OSErr KMResolveObjectSpecifier(KMObjectToken* object, KMObjectToken start, KMObjectSpecifier specifier) {
  if (!object) return paramErr;
  *object = noObject;
  // This checks the specifier and keeps its block alive should it be released elsewhere while
  // messages travel. The hold is given back after the lock has ended, since that may dispose of
  // the block.
  if (KMRetainObjectSpecifier(specifier, nullptr) != noErr) return paramErr;
  const OSErr error = withoutExceptions([&] {
    // Names are read where they lie while the messages are on their way.
    const HandleLock lock(handleOf(specifier));
    return resolve(object, start, specifier);
  });
  KMReleaseObjectSpecifier(specifier, nullptr);
  return error;
}
