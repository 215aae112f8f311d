// What comes from the update server: lists of packages, announcements, and package files. The first byte says
// which.
#include <cstdlib>
#include <string>

#include "host/components.h"
#include "host/files.h"
#include "kinemo/calls/install_action.h"
#include "kinemo/library.h"
#include "update/checks/announcements.h"
#include "update/packages/package_file.h"
#include "update/packages/package_list.h"
#include "update/packages/signature.h"
#include "update/texts.h"

namespace {

void readList(const std::string& text) {
  // Only a list that could be read is searched for packages that are not needed.
  OwnedContainer packages;
  if (getPackageTagsAsAtomContainer(text, packages.out()) == noErr)
    removePackagesNotNeeded(packages, missingFilesCount);
}

void readAnnouncements(const std::string& text) {
  OwnedHandle handle;
  AnnouncementResult result;
  if (makeTextHandle(text, handle.out()) == noErr) parseKMAnnouncementXML(handle, &result);
}

// The signature never holds here, so what comes behind it is tried by itself.
void readPackage(const std::string& bytes) {
  FSSpec file;
  std::int16_t fork = 0;
  // Without a file nothing can be tried, so this is a failure of the test and not of the input.
  if (makeTemporaryFile(&file) != noErr || FSpOpenDF(&file, openForReadingAndWriting, &fork) != noErr)
    std::abort();
  // The file is written and closed before the installer gets it, because the installer opens it by
  // its place.
  FSWriteFork(fork, fromStart, 0, static_cast<Size>(bytes.size()), bytes.data(), nullptr);
  FSClose(fork);
  OwnedHandle data;
  OwnedPackage package;
  // The installer is given the place of the file, not the bytes of the package.
  QRMemPtrToHand(&file, data.out(), sizeof file);
  // Either call may fail, but both must not succeed.
  if (KMInstallNewPackage('spec', data, 0, package.out()) == noErr &&
      KMInstallCheckSignature(package) == noErr)
    std::abort();
  FileAtom whole;
  OwnedInstance action;
  const auto size = static_cast<std::int64_t>(bytes.size());
  if (package->checkedFile && readFileAtom(package->checkedFile, 0, size, &whole) == noErr &&
      OpenADefaultComponent('inac', 'thng', action.out()) == noErr) {
    // The result of each action is ignored and the visitor returns no error, so a bad atom does
    // not keep the later ones from being tried.
    visitFileAtoms(package->checkedFile, whole, [&](const FileAtom& atom) {
      InstallActionInit(action, package->checkedFile, atom.offset);
      return OSErr{noErr};
    });
  }
  FSpDelete(&file);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const OSErr entered = EnterMovies();
  if (entered != noErr || size == 0) return 0;
  const std::string text(reinterpret_cast<const char*>(data + 1), size - 1);
  constexpr void (*readers[])(const std::string&) = {readList, readAnnouncements, readPackage};
  // The order of the readers decides what a first byte means: 7 % 3 = 1 goes to the announcements.
  // The byte itself is not part of the text.
  readers[data[0] % 3](text);
  return 0;
}
