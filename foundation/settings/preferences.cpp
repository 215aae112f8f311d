#include "foundation/preferences.h"

#include "foundation/app_globals.h"
#include "foundation/atom_writer.h"
#include "foundation/atoms.h"
#include "foundation/mutexes.h"
#include "foundation/resource_file.h"
#include "host/contents_lock.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/files.h"
#include "host/memory.h"
#include "host/resources.h"

namespace {

constexpr std::int16_t fileNameString = -19102;

// What is loaded. Guarded by the preferences mutex, which a caller holds as long as it has the container.
struct Loaded {
  KMAtomContainer container = nullptr;
  std::uint16_t useCount = 0;
  FSCatalogInfo info{};  // of the file then
  FSSpec file{};
  bool fileIsKnown = false;
  FolderLock lock;  // from reading to saving, or else the changes of another program would be lost
};
Loaded loaded;

KMMLMutex* preferencesMutex() { return processRecord().preferencesMutex; }

OSErr getPreferenceFileName(FSSpec* file) {
  if (!loaded.fileIsKnown) {
    CurrentResourceFile restore;
    std::int16_t resources = -1;
    OSErr error = StartUsingDorvikResFile_priv(&resources);
    if (error != noErr) return error;
    GetString(fileNameString, loaded.file.name);
    error = loaded.file.name[0] ? noErr : resNotFound;
    std::int16_t volume = 0;
    std::int32_t folder = 0;
    if (error == noErr) error = FindFolder(userDomain, 'pref', true, &volume, &folder);
    StopUsingDorvikResFile_priv(resources);
    if (error != noErr) return error;
    loaded.file.volume = volume;
    loaded.file.folder = folder;
    loaded.fileIsKnown = true;
  }
  *file = loaded.file;
  return noErr;
}

// All zero when there is no file.
FSCatalogInfo infoOf(const FSSpec& file) {
  FSRef item;
  FSCatalogInfo info{};
  if (FSpMakeFSRef(&file, &item) == noErr) FSGetCatalogInfo(&item, 0, &info, nullptr, nullptr, nullptr);
  return info;
}

// Two programs may save within one tick of the file system's clock.
bool isSameFile(const FSCatalogInfo& a, const FSCatalogInfo& b) {
  return a.contentModDate == b.contentModDate && a.createDate == b.createDate && a.node == b.node &&
         a.dataSize == b.dataSize;
}

bool isPreferencesFile(Handle bytes) {
  const AtomView view(bytes);
  return view.holds(rootAtom) && view.at(rootAtom).type == emptyRoot.type &&
         view.at(rootAtom).id == emptyRoot.id;
}

// Copies what can be read of an atom's children. False when that is not all.
bool copyReadable(const AtomView& from, KMAtom parent, AtomWriter* to, int levels = 100) {
  std::int32_t missing = from.at(parent).childCount;
  KMAtom end = (parent ? parent : rootOffset) + static_cast<KMAtom>(atomHeaderSize);
  bool isWhole = levels > 0;
  for (const KMAtom child : AtomChildren(from, parent)) {
    --missing;
    end = from.end(child);
    const AtomHeader& header = from.at(child);
    if (header.childCount == 0) {
      to->copy(from, child, header.id);
    } else if (levels > 0) {
      to->begin(header.type, header.id);
      isWhole = copyReadable(from, child, to, levels - 1) && isWhole;
      to->end();
    }
  }
  return isWhole && missing == 0 && end == from.end(parent);
}

// Closes a fork at the end.
class OpenFork {
 public:
  OpenFork(const FSSpec& file, std::int8_t permission) : error(FSpOpenDF(&file, permission, &reference)) {}
  ~OpenFork() {
    if (error == noErr) FSCloseFork(reference);
  }
  OpenFork(const OpenFork&) = delete;
  OpenFork& operator=(const OpenFork&) = delete;

  std::int16_t reference = 0;
  const OSErr error;
};

// The file's container, or an empty one when the file holds none. An error is never taken for an empty file:
// the next save would then lose what is in it.
OSErr readContainer(const FSSpec& file, KMAtomContainer* container) {
  const OpenFork fork(file, openForReading);
  if (fork.error == fnfErr) return KMNewAtomContainer_priv(container);
  if (fork.error != noErr) return fork.error;
  std::int64_t size = 0;
  OSErr error = FSGetForkSize(fork.reference, &size);
  if (error != noErr) return error;
  if (size > INT32_MAX) return memFullErr;
  OwnedHandle bytes(QRMemNewHandle(static_cast<Size>(size), &error));
  if (error != noErr) return error;
  Size count = 0;
  error = FSReadFork(fork.reference, fromStart, 0, static_cast<Size>(size), *bytes, &count);
  if (error != noErr) return error;
  if (!isPreferencesFile(bytes)) return KMNewAtomContainer_priv(container);
  // What follows the root is no part of the container.
  error = QRMemSetHandleSize(bytes, static_cast<Size>(getAtomSize_priv(bytes, -1)));
  // Nothing could be changed or added around a damaged atom.
  if (AtomWriter readable; error == noErr && !copyReadable(AtomView(bytes), rootAtom, &readable))
    error = setAtomChildren(bytes, rootAtom, readable);
  if (error == noErr) *container = bytes.release();
  return error;
}

OSErr loadAgainIfChanged() {
  FSSpec file;
  OSErr error = getPreferenceFileName(&file);
  // Nothing can be saved then, but there is nothing to be lost either.
  if (error != noErr) return loaded.container ? OSErr{noErr} : KMNewAtomContainer_priv(&loaded.container);
  if (loaded.container) {
    if (isSameFile(infoOf(file), loaded.info)) return noErr;
    QRMemDisposeHandle(loaded.container);
    loaded.container = nullptr;
  }
  // What another program saves while this one reads is a change that the next call has to see.
  loaded.info = infoOf(file);
  return readContainer(file, &loaded.container);
}

// The file is written beside the old one and then takes its place, and only its owner can read it: it holds
// keys.
OSErr saveContainer() {
  if (!loaded.fileIsKnown) return fnfErr;  // nothing was read, and what the file has would be lost
  FSSpec file;
  OSErr error = getPreferenceFileName(&file);
  if (error == noErr) {
    error = FSReplaceData(&file, *loaded.container, QRMemGetHandleSize(loaded.container), true);
  }
  if (error == noErr) loaded.info = infoOf(file);
  return error;
}

bool isComputed(KMAtomType type) { return type == 'lang' || type == 'lngl'; }

void lockPreferences() {
  FSSpec file;
  FSRef folder;
  if (getPreferenceFileName(&file) == noErr && FSMakeFolderRef(file.volume, file.folder, &folder) == noErr)
    loaded.lock.take(folder);
}

OSErr getPreferences(KMAtomContainer* preferences, bool mayChange) {
  if (!preferences) return paramErr;
  *preferences = nullptr;
  KMMLGrabMutex(preferencesMutex());
  if (loaded.useCount == 0) {
    // Whatever fails, nobody may have to wait for the lock or the mutex afterwards.
    const OSErr error = withoutExceptions([&] {
      if (mayChange) lockPreferences();
      return loadAgainIfChanged();
    });
    if (error != noErr) {
      loaded.lock.give();
      KMMLReturnMutex(preferencesMutex());
      return error;
    }
  }
  ++loaded.useCount;
  *preferences = loaded.container;
  return noErr;
}

}  // namespace

OSErr GetKinemoPreferences_priv(KMAtomContainer* preferences) { return getPreferences(preferences, true); }

OSErr ReleaseKinemoPreferences_priv(KMAtomContainer preferences, bool save) {
  if (!preferences || preferences != loaded.container || loaded.useCount == 0) return paramErr;
  const OSErr error = save ? withoutExceptions(saveContainer) : noErr;
  if (--loaded.useCount == 0) loaded.lock.give();
  KMMLReturnMutex(preferencesMutex());
  return error;
}

OSErr GetKinemoPreferencesForReading_priv(KMAtomContainer* preferences) {
  return getPreferences(preferences, false);
}
OSErr ReleaseKinemoPreferencesForReading_priv(KMAtomContainer preferences) {
  return ReleaseKinemoPreferences_priv(preferences, false);
}
OSErr GetKinemoPreferencesForWriting_priv(KMAtomContainer* preferences) {
  return GetKinemoPreferences_priv(preferences);
}
OSErr ReleaseKinemoPreferencesForWriting_priv(KMAtomContainer preferences, bool save) {
  return ReleaseKinemoPreferences_priv(preferences, save);
}

OSErr GetKinemoPreference_priv(KMAtomType type, KMAtomContainer* preference) {
  if (preference) *preference = nullptr;
  if (type == 0 || !preference) return paramErr;
  if (isComputed(type)) return makeLanguagePreference(type, preference);
  const Preferences all;
  if (all.error != noErr) return all.error;
  const KMAtom atom = KMFindChildByID_priv(all.container(), rootAtom, type, 1, nullptr);
  return atom ? KMCopyAtom_priv(all.container(), atom, preference) : KMNewAtomContainer_priv(preference);
}

OSErr SetKinemoPreference_priv(KMAtomType type, KMAtomContainer preference) {
  if (type == 0 || isComputed(type)) return paramErr;
  Preferences all(Preferences::toChange);
  if (all.error != noErr) return all.error;
  const KMAtom source = preference ? KMFindChildByID_priv(preference, rootAtom, type, 1, nullptr) : 0;
  if (preference && !source) return paramErr;
  OSErr error = noErr;
  KMAtom atom = KMFindChildByID_priv(all.container(), rootAtom, type, 1, nullptr);
  const bool isNew = !atom;
  if (!preference) {
    if (atom) error = KMRemoveAtom_priv(all.container(), atom);
  } else {
    if (!atom) error = KMInsertChild_priv(all.container(), rootAtom, type, 1, 0, 0, nullptr, &atom);
    if (error == noErr) error = KMReplaceAtom_priv(all.container(), atom, preference, source);
    if (error != noErr && isNew && atom)
      dropError("the first error is told", KMRemoveAtom_priv(all.container(), atom));
  }
  return error == noErr ? all.save() : error;
}
