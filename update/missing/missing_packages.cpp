// Which packages have what is missing.
#include <cstring>
#include <set>

#include "foundation/atom_writer.h"
#include "host/clock.h"
#include "host/counting.h"
#include "host/handle_contents.h"
#include "host/pascal_text.h"
#include "host/text.h"
#include "update/dialogs/dialogs.h"
#include "update/log.h"
#include "update/missing/missing_list.h"
#include "update/missing_software.h"
#include "update/packages/package_list.h"
#include "update/preference_atoms.h"
#include "update/texts.h"

namespace {

using Request = KMMissingSoftwareRequest;

// A question to the server for each thing that is missing.
OSErr makeQuestions(const PreferenceAtoms& stored, Request* request, KMInstallPackageList* packages) {
  const std::int16_t count = KMCountChildrenOfType_priv(stored.container(), stored.atom(), 'miss');
  for (const std::int16_t i : upTo(count)) {
    KMAtomID id = 0;
    const KMAtom atom = KMFindChildByIndex_priv(stored.container(), stored.atom(), 'miss', i, &id);
    MissingItem item;
    if (!readMissingItem(stored.container(), atom, &item)) continue;
    const OSType kind = item.isComponent ? 'thng' : 'srch';
    OwnedHandle data;
    OSErr error = noErr;
    if (item.isComponent) {
      UpdateLogFilePrintf("\tmissing 'thng' is: '%O'/'%O'\n", +item.description.type,
                          +item.description.subtype);
      error = QRMemPtrToHand(&item.description, data.out(), sizeof item.description);
    } else {
      UpdateLogFilePrintf("\tmissing 'srch' is: '%O'\n", item.type);
      const Big<OSType> type = item.type;
      error = makeTextHandle(std::string(reinterpret_cast<const char*>(&type), sizeof type) + item.name,
                             data.out());
    }
    KMInstallPackage* package = nullptr;
    if (error == noErr) error = KMInstallNewPackage(kind, data, request ? packageHasTimeHints : 0, &package);
    if (error != noErr) {
      UpdateLogFilePrintf("\tKMInstallNewPackage:%O FAILED (%d)\n", kind, error);
      return error;
    }
    KMInstallSetPackageRefCon(package, id);
    packages->packages.push_back(package);
  }
  return noErr;
}

// For a few seconds without a dialog.
OSErr waitForAnswers(KMInstallPackageList* packages) {
  constexpr std::uint64_t patience = 4'000'000'000;
  const std::uint64_t start = HostNanoseconds();
  while (KMInstallPackage* const package = packages->current()) {
    bool isDone = false;
    if (KMInstallTask(package) != noErr || (KMInstallPackageLoadDone(package, &isDone) == noErr && isDone)) {
      ++packages->downloaded;
      continue;
    }
    if (HostNanoseconds() - start > patience) {
      constexpr std::int16_t waitsText = 1;
      return displayPackageCheckDialog(packages, updateText(updateTexts, waitsText));
    }
    constexpr std::uint64_t moment = 5000;
    SleepMicroseconds(moment);
  }
  return noErr;
}

struct IsBefore {
  bool operator()(const std::string& a, const std::string& b) const {
    Str255 nameA, nameB;
    copyText(a, nameA);
    copyText(b, nameB);
    return RelString(nameA, nameB, false, false) < 0;
  }
};
struct FoundPackages {
  AtomWriter atoms;
  std::set<std::string, IsBefore> names;
  std::size_t unanswered = 0;
};

// Adds the packages of an answer that are not there yet. The first one notes what it was looked for.
OSErr addAnswer(KMInstallPackage* package, FoundPackages* all) {
  OwnedHandle text;
  OwnedContainer found;
  if (KMInstallGetPackageData(package, text.out()) != noErr || isPageForPeople(bytesIn(text))) {
    ++all->unanswered;  // the others count all the same
    return noErr;
  }
  OSErr error = getPackageTagsAsAtomContainer(bytesIn(text), found.out());
  const KMAtom first = error == noErr ? KMFindChildByIndex_priv(found, rootAtom, 'pckg', 1, nullptr) : 0;
  const Big<std::int32_t> missing = KMInstallGetPackageRefCon(package);
  if (first && missing != 0)
    error = KMInsertChild_priv(found, first, 'miss', 1, 0, sizeof missing, &missing, nullptr);
  if (error != noErr) return error;
  const AtomView view(found);
  for (const KMAtom atom : AtomChildren(view, rootAtom)) {
    std::string name;
    getAtomText(found, atom, 'pnam', INT32_MAX, &name);
    if (all->names.insert(name.substr(0, 255)).second)
      all->atoms.copy(view, atom, static_cast<KMAtomID>(all->names.size()));
  }
  return noErr;
}

OSErr getNames(Handle* names, Request* request) {
  const PreferenceAtoms stored('miss');
  if (stored.error() != noErr || !stored.exists()) return stored.error();
  KMInstallPackageList packages;
  OSErr error = makeQuestions(stored, request, &packages);
  if (packages.packages.empty()) return error;
  error = waitForAnswers(&packages);
  FoundPackages found;
  for (KMInstallPackage* package : packages.packages) {
    if (error == noErr) error = addAnswer(package, &found);
  }
  OwnedContainer all;
  if (error == noErr) error = KMNewAtomContainer_priv(all.out());
  if (error == noErr) error = setAtomChildren(all, rootAtom, found.atoms);
  if (error == noErr) error = removePackagesNotNeeded(all, missingFilesCount);
  if (error != noErr) return error;
  std::string list;
  const AtomView view(all);
  for (const KMAtom atom : AtomChildren(view, rootAtom)) {
    std::string name;
    getAtomText(all, atom, 'pnam', INT32_MAX, &name);
    name.resize(std::min<std::size_t>(name.size(), 255));
    list += static_cast<char>(name.size());
    list += name;
  }
  if (!list.empty()) return makeTextHandle(list, names);
  return found.unanswered > 0 ? transferFailed : OSErr{noErr};  // nobody knows that nothing is missing
}

}  // namespace

OSErr getMissingPackageNames(Handle* names, Request* request) {
  *names = nullptr;
  return withoutExceptions([&] { return getNames(names, request); });
}
