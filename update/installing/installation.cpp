/*
 * Walks the atoms of a package file to answer questions about it and to install it. Each walk over
 * the contents goes through visitContents, which first has openContents ask for the type, the end
 * of the transfer and the signature, and then reads from the checked open file. The license is
 * read once into a container kept in the package, and later questions use that. Installing takes
 * two walks, one that only compares versions and one that changes files; the program gathered in
 * the second runs after it.
 */
#include "update/installing/installation.h"

#include <filesystem>
#include <vector>

#include "host/handle_contents.h"
#include "host/launching.h"
#include "host/pascal_text.h"
#include "kinemo/calls/install_action.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "update/log.h"
#include "update/packages/package_file.h"
#include "update/packages/package_list.h"
#include "update/packages/signature.h"
#include "update/texts.h"

namespace {

constexpr OSErr scriptFailed = -1753, licensePartMissing = -2107;
// 16 << 20 is 16,777,216 bytes, the limit that readLicense sets for a text.
constexpr std::int64_t longestAtom = 16 << 20;

// The package's file and the atom in it that holds everything.
OSErr openContents(KMInstallPackage* package, FileAtom* contents) {
  OSType type = 0;
  bool isDone = false;
  OSErr error = KMInstallGetPackageType(package, &type);
  if (error != noErr) {
    UpdateLogFilePrintf("\tKMInstallGetPackageType FAILED (%d)\n", error);
    return error;
  }
  // A list or a text from the server ends here with paramErr, even while it is still arriving.
  if (type != 'pckg') return paramErr;
  error = KMInstallPackageLoadDone(package, &isDone);
  if (error != noErr) {
    UpdateLogFilePrintf("\tKMInstallPackageLoadDone FAILED (%d)\n", error);
    return error;
  }
  if (!isDone) return dataStillArriving;
  // This has to come before GetEOF, since checkedFile may still be 0 until the file has been
  // opened for the check.
  error = KMInstallCheckSignature(package);
  if (error != noErr) return error;
  std::int64_t size = 0;
  error = GetEOF(package->checkedFile, &size);
  if (error == noErr) error = readFileAtom(package->checkedFile, 0, size, contents);
  return error == noErr && contents->type == 'dsig' ? damagedPackage : error;  // nothing signs what is in it
}

// When openContents fails, visit is not called at all, so the defaults that callers set in their
// outputs beforehand stay as they are.
template <typename Visit>
OSErr visitContents(KMInstallPackage* package, Visit visit) {
  return withoutExceptions([&] {
    FileAtom contents;
    const OSErr error = openContents(package, &contents);
    return error != noErr ? error : visitFileAtoms(package->checkedFile, contents, visit);
  });
}

// --- Install actions: the plug-ins that know how files are put into their places

OSErr openAction(OSType subtype, ComponentInstance* action) {
  const OSErr error = OpenADefaultComponent('inac', subtype, action);
  if (error != noErr)
    UpdateLogFilePrintf("\tComponent open FAILED for type '%O', subtype '%O' : (%d)\n", 'inac', subtype,
                        error);
  return error;
}

// Gathers the parts first and acts afterwards, so their order in the atom does not matter. Without
// an 'inac' part the plug-in is the one of subtype 'thng'.
OSErr uninstallFile(std::int16_t file, const FileAtom& atom, std::uint32_t* flags) {
  std::uint32_t subtype = 'thng', folder = 0;
  std::string name;
  OSErr error = visitFileAtoms(file, atom, [&](const FileAtom& part) {
    constexpr std::int64_t longestName = 63;
    if (part.type == 'inac') return readAtomNumber(file, part, &subtype);
    if (part.type == 'loca') return readAtomNumber(file, part, &folder);
    return part.type == 'fnam' ? readAtomContents(file, part, longestName, &name) : OSErr{noErr};
  });
  // An atom that names no folder or no file gives noErr here and removes nothing.
  if (error != noErr || folder == 0 || name.empty()) return error;
  OwnedInstance action;
  error = openAction(subtype, action.out());
  if (error != noErr) return error;
  Str255 fileName;
  copyText(name, fileName);
  std::uint32_t value = 0;
  error = static_cast<OSErr>(InstallActionUninstall(action, fileName, folder, flags, &value));
  if (error != noErr) UpdateLogFilePrintf("\tInstallActionUninstall FAILED (%d)\n", error);
  return error;
}

// The program to run afterwards, then its arguments.
using Script = std::vector<std::string>;

// Asks the plug-in where it put the file, so it can only follow a finished installation by the
// same instance.
OSErr addToScript(ComponentInstance action, bool isProgram, Script* script) {
  OwnedHandle path;
  const auto error = static_cast<OSErr>(InstallActionGetInfo(action, 'exnp', path.out()));
  if (error != noErr) return error;
  // An empty path is refused, so no empty word gets into the script.
  if (bytesIn(path).empty()) return fnfErr;
  script->emplace_back(bytesIn(path));
  if (!isProgram) return noErr;
  std::error_code failed;
  using std::filesystem::perms;
  // This replaces the file's permissions with 0755: 0700 for the owner, 0050 for the group and
  // 0005 for others. Files that are only arguments keep what they have.
  std::filesystem::permissions(
      script->back(),
      perms::owner_all | perms::group_read | perms::group_exec | perms::others_read | perms::others_exec,
      failed);
  return failed ? permErr : OSErr{noErr};
}

OSErr installFile(std::int16_t file, const FileAtom& atom, std::uint32_t* flags, Script* script) {
  std::uint32_t subtype = 0, isScript = 0;
  OSErr error = visitFileAtoms(file, atom, [&](const FileAtom& part) {
    if (part.type == 'inac') return readAtomNumber(file, part, &subtype);
    return part.type == 'scpt' ? readAtomNumber(file, part, &isScript) : OSErr{noErr};
  });
  OwnedInstance action;
  if (error == noErr) error = OpenADefaultComponent('inac', subtype, action.out());
  if (error != noErr) return error;
  // The three install steps get the address of the same variable, so what one of them leaves there
  // reaches the next.
  std::uint32_t shared = 0;
  // The plug-in gets the checked open file and the atom's offset in it, not a path. The first step
  // that fails keeps the later ones from running, and nothing is undone here.
  ComponentResult result = InstallActionInit(action, file, atom.offset);
  if (result == noErr) result = InstallActionPreInstall(action, flags, &shared);
  if (result == noErr) result = InstallActionInstall(action, flags, &shared);
  if (result == noErr) result = InstallActionPostInstall(action, flags, &shared);
  if (result != noErr) return static_cast<OSErr>(result);
  // The first file with a 'scpt' number other than 0 starts the script, and each file after it is
  // added as an argument. With A unmarked, B marked and C unmarked, A is left out because the
  // script is still empty, and B is run with C as its argument.
  return isScript || !script->empty() ? addToScript(action, isScript != 0, script) : OSErr{noErr};
}

// The server's list says what is needed, and nobody signs it. Whoever controls it must not bring back what
// was mended since.
OSErr checkVersion(std::int16_t file, const FileAtom& atom) {
  std::uint32_t folder = 0, version = 0;
  std::string name;
  const OSErr error = visitFileAtoms(file, atom, [&](const FileAtom& part) {
    constexpr std::int64_t longestName = 63;
    if (part.type == 'loca') return readAtomNumber(file, part, &folder);
    if (part.type == 'vers') return readAtomNumber(file, part, &version);
    return part.type == 'fnam' ? readAtomContents(file, part, longestName, &name) : OSErr{noErr};
  });
  // A file with no 'vers' part, or with version 0, passes without being compared.
  if (error != noErr || version == 0 || !isOlderThanInstalled(folder, name, version)) return error;
  UpdateLogFilePrintf("	newer than the package: '%s' (%d)\n", name.c_str(), packageIsOlder);
  return packageIsOlder;
}

OSErr runScript(const Script& script) {
  // Besides having nothing to do, an empty script must not get further: front() and begin() + 1
  // need at least one word.
  if (script.empty()) return noErr;
  int status = 0;
  const std::vector<std::string> arguments(script.begin() + 1, script.end());
  const OSErr error = RunProgram(script.front(), arguments, &status);
  // A program that could not be started and one that ended with a status other than 0 both become
  // scriptFailed; the log line does not tell them apart.
  if (error == noErr && status == 0) return noErr;
  std::string command;
  // The joined text is for the log only. The program gets its arguments as separate words, so a
  // path with a blank in it stays whole.
  for (const std::string& word : script) command += (command.empty() ? "" : " ") + word;
  UpdateLogFilePrintf("\tscript '%s' FAILED (%d)\n", command.c_str(), scriptFailed);
  return scriptFailed;
}

// --- The license agreement, which is read once

OSErr readLicense(std::int16_t file, const FileAtom& atom, KMAtomContainer container, KMAtom package) {
  KMAtom license = 0;
  // The 'lice' atom is made before its parts are read. An agreement that lacks parts therefore
  // still counts as existing, and getPart reports what is missing.
  OSErr error = KMInsertChild_priv(container, package, 'lice', 1, 0, 0, nullptr, &license);
  if (error != noErr) return error;
  return visitFileAtoms(file, atom, [&](const FileAtom& part) {
    const bool isNumber = part.type == 'lcid' || part.type == 'lcmn';
    const bool isText = part.type == 'lcag' || part.type == 'lcdg' || part.type == 'lctx';
    if (!isNumber && !isText) return OSErr{noErr};
    std::string contents;
    const OSErr failed = readAtomContents(file, part, isNumber ? 4 : longestAtom, &contents);
    if (failed != noErr) return failed;
    // Numbers go in with the very bytes they have in the package; getPart converts them when they
    // are asked for.
    return KMInsertChild_priv(container, license, part.type, 1, 0, static_cast<std::int32_t>(contents.size()),
                              contents.data(), nullptr);
  });
}

OSErr makeLicenseCache(KMInstallPackage* package) {
  OwnedContainer container;
  KMAtom root = 0;
  OSErr error = KMNewAtomContainer_priv(container.out());
  // The 'pckg' atom is made even if the package has no license. The cache then holds 'pckg'
  // without 'lice', which tells "no license" from "not read yet".
  if (error == noErr) error = KMInsertChild_priv(container, rootAtom, 'pckg', 1, 0, 0, nullptr, &root);
  if (error == noErr) {
    error = visitContents(package, [&](const FileAtom& atom) {
      return atom.type == 'lice' ? readLicense(package->checkedFile, atom, container, root) : OSErr{noErr};
    });
  }
  // The package takes over the container only when all of it was read. After an error the cache
  // stays empty, and the next question reads the package again.
  if (error == noErr) package->license.reset(container.release());
  return error;
}

OSErr getPart(KMAtomContainer container, KMAtom license, KMAtomType type, std::string* text) {
  const KMAtom atom = KMFindChildByID_priv(container, license, type, 1, nullptr);
  const OwnedHandle data(QRMemNewHandle(0));
  if (!atom) return licensePartMissing;
  if (!data) return memFullErr;
  const OSErr error = KMCopyAtomDataToHandle_priv(container, atom, data);
  if (error == noErr) *text = bytesIn(data);
  return error;
}
OSErr getPart(KMAtomContainer container, KMAtom license, KMAtomType type, std::uint32_t* value) {
  const KMAtom atom = KMFindChildByID_priv(container, license, type, 1, nullptr);
  Big<std::uint32_t> stored;
  if (!atom) return licensePartMissing;
  const OSErr error = KMCopyAtomDataToPtr_priv(container, atom, false, sizeof stored, &stored, nullptr);
  // Assigning from Big converts the stored bytes to the machine's own order. On an error the
  // caller's value is left alone.
  if (error == noErr) *value = stored;
  return error;
}

}  // namespace

OSErr KMInstallGetPackageTargetOSType(KMInstallPackage* package, bool* forThisSystem) {
  *forThisSystem = true;
  bool isFirst = true;
  return visitContents(package, [&](const FileAtom& atom) {
    // Only the first 'tos ' atom counts, and other atoms do not use up isFirst because || stops
    // before the exchange. A package without such an atom is taken to be for this system.
    if (atom.type != 'tos ' || !std::exchange(isFirst, false)) return OSErr{noErr};
    std::string system;
    const OSErr error = readAtomContents(package->checkedFile, atom, 255, &system);
    if (error != noErr || equalsIgnoringCase(system, "haldenos")) return error;
    UpdateLogFilePrintf("\tPackage has wrong target OS '%s' for this machine\n", system.c_str());
    *forThisSystem = false;
    return error;
  });
}

// A package without a 'pact' atom answers packageNeedsReopen.
OSErr KMInstallGetPackageActionType(KMInstallPackage* package, OSType* action) {
  *action = packageNeedsReopen;
  return visitContents(package, [&](const FileAtom& atom) {
    return atom.type == 'pact' ? readAtomNumber(package->checkedFile, atom, action) : OSErr{noErr};
  });
}

OSErr KMInstallGetPackageLicenseAgreement(KMInstallPackage* package, LicenseAgreement* license) {
  *license = {};
  return withoutExceptions([&] {
    if (!KMAtomContainer{package->license}) {
      if (const OSErr error = makeLicenseCache(package); error != noErr) return error;
    }
    const KMAtomContainer cache = package->license;
    const KMAtom root = KMFindChildByID_priv(cache, rootAtom, 'pckg', 1, nullptr);
    const KMAtom atom = KMFindChildByID_priv(cache, root, 'lice', 1, nullptr);
    // No license is no error: the answer is noErr with exists still false.
    if (!atom) return OSErr{noErr};
    // The parts are gathered here and handed over together, so the caller gets a whole agreement
    // or an empty one. All five parts are required.
    LicenseAgreement found;
    found.exists = true;
    OSErr error = getPart(cache, atom, 'lcmn', &found.vendor);
    if (error == noErr) error = getPart(cache, atom, 'lcid', &found.number);
    if (error == noErr) error = getPart(cache, atom, 'lcag', &found.agreeTitle);
    if (error == noErr) error = getPart(cache, atom, 'lcdg', &found.disagreeTitle);
    if (error == noErr) error = getPart(cache, atom, 'lctx', &found.text);
    if (error == noErr) *license = std::move(found);
    return error;
  });
}

OSErr KMInstallPackageInstall(KMInstallPackage* package, OSType* action, std::uint32_t* installFlags) {
  *action = packageNeedsReopen;
  return withoutExceptions([&] {
    Script script;
    OSErr error = noErr;
    bool hasBegun = false;
    const bool isChosenByUser = package->kind == 'spec';
    if (!isChosenByUser) {
      // All versions are compared before anything is changed. If the third of three files is too
      // old, a single walk would already have put the first two in place.
      error = visitContents(package, [&](const FileAtom& atom) {
        return atom.type == 'file' ? checkVersion(package->checkedFile, atom) : OSErr{noErr};
      });
    }
    if (error != noErr) return error;
    error = visitContents(package, [&](const FileAtom& atom) {
      const std::int16_t file = package->checkedFile;
      OSErr failed = noErr;
      if (atom.type == 'pact') {
        failed = readAtomNumber(file, atom, action);
      } else if (atom.type == 'ufil') {
        failed = uninstallFile(file, atom, installFlags);
        // Set only after a success: an error in the very first file leaves isHalfInstalled false,
        // one in the second makes it true.
        hasBegun |= failed == noErr;
        if (failed != noErr) UpdateLogFilePrintf("\tuninstallFile FAILED (%d)\n", failed);
      } else if (atom.type == 'file') {
        failed = installFile(file, atom, installFlags, &script);
        hasBegun |= failed == noErr;
        if (failed != noErr) UpdateLogFilePrintf("\tinstallFile FAILED (%d)\n", failed);
      }
      return failed;
    });
    // The script waits for the end of the walk, since its arguments are files that are installed
    // after the program. If it fails, the files stay and the package counts as half installed.
    if (error == noErr) error = runScript(script);
    package->isHalfInstalled = hasBegun && error != noErr;
    return error;
  });
}
