// One thing that is got from the update server: a package file, a list or a text. Or a package file that is
// on this machine already.
//
// The transfer goes on only while KMInstallTask is called. All of it is for the main thread.
#pragma once

#include <string>

#include "foundation/atoms.h"
#include "foundation/awaited_answer.h"
#include "host/components.h"
#include "host/files.h"
#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "kinemo/missing_software.h"
#include "update/packages/md5.h"

inline constexpr OSErr noExpectedChecksum = -8988, checksumDiffers = -8989;

struct KMInstallPackage {
  enum State { idle = 1, readyToOpen = 2, transferring = 3, complete = 4 };
  enum Step { nothing, sizeArrived, pieceRead, pieceWritten };  // what a data handler has just finished

  OSErr status = noErr;  // the first error
  OSType kind = 0;
  OwnedHandle url;
  std::uint32_t openFlags = 0;
  State state = idle;
  OwnedInstance reader, writer;
  std::uint32_t connectionStart = 0;  // 0: not connected yet
  std::int64_t size = 0, received = 0;
  OwnedHandle buffer;
  Size pieceSize = 0;
  OSType contentType = 0;  // 'pckg', 'xml ', 'html', 'text' or '????'
  FSSpec file{};
  std::string displayName;  // for the user
  OwnedContainer license;
  std::int32_t refCon = 0;
  bool isHalfInstalled = false;  // an error came after the first file
  bool isSkipped = false, fileWasMade = false, sizeIsKnown = false, typeIsKnown = false, keepsFile = false;
  MD5Context digest{};
  std::string expectedChecksum, computedChecksum;  // as 32 hexadecimal digits, or empty

  Step step = nothing, expected = nothing;
  AwaitedAnswer answer;
  OSErr stepError = noErr;

  // The open file that was checked, and from which everything is read and installed. 0: not opened yet.
  std::int16_t checkedFile = 0;
  bool wasChecked = false;
  OSErr checkResult = noErr;
};

// Gives the data handler hints about its speed.
inline constexpr std::uint32_t packageHasTimeHints = 0x1;

// Kinds and what their data is:
//   'url '  an address                      'thng'  a StoredDescription
//   'srch'  a type of 4 bytes and a text    'list'  the name of a list
//   'news'  more of the query               'spec'  an FSSpec: a package on this machine
[[nodiscard]] OSErr KMInstallNewPackage(OSType kind, Handle data, std::uint32_t flags,
                                        KMInstallPackage** package);
void KMInstallDisposePackage(KMInstallPackage* package);

[[nodiscard]] OSErr KMInstallTask(KMInstallPackage* package);
// Begins a transfer anew.
[[nodiscard]] OSErr KMInstallRetry(KMInstallPackage* package);

// All answer the package's error, or dataStillArriving.
[[nodiscard]] OSErr KMInstallPackageLoadDone(KMInstallPackage* package, bool* done);
[[nodiscard]] OSErr KMInstallGetAvailablePackageSize(KMInstallPackage* package, std::int64_t* bytes);
[[nodiscard]] OSErr KMInstallGetPackageSize(KMInstallPackage* package, std::int64_t* size);
[[nodiscard]] OSErr KMInstallGetPackageType(KMInstallPackage* package, OSType* type);
// The text that has arrived, in a new handle; paramErr for a package file.
[[nodiscard]] OSErr KMInstallGetPackageData(KMInstallPackage* package, Handle* text);

void KMInstallSetExpectedCheckSum(KMInstallPackage* package, std::string_view checksum);
inline void KMInstallSetPackageRefCon(KMInstallPackage* package, std::int32_t value) {
  package->refCon = value;
}
inline std::int32_t KMInstallGetPackageRefCon(const KMInstallPackage* package) { return package->refCon; }
// In seconds; time limits count from here.
inline std::uint32_t KMInstallGetConnectionStartTime(const KMInstallPackage* package) {
  return package->connectionStart;
}

// The address of a query to the update server. The caller disposes of it.
[[nodiscard]] OSErr KMInstallGetURL(OSType kind, Handle data, Handle* url);
// Opens a data handler for reading from an address.
[[nodiscard]] OSErr dataHOpenForReadByURL(Handle url, std::uint32_t flags, ComponentInstance* handler);

// A new empty file in the folder for temporary files, which is the user's own.
[[nodiscard]] OSErr makeTemporaryFile(FSSpec* file);

// Whether what the server sends can be trusted not to come from somebody between: it is reached by https, or
// on this machine.
bool isSafeServer(std::string_view url);

// Of the network status component: 1 and more when there is a connection. An error without one.
[[nodiscard]] OSErr getNetworkStatus(std::int32_t* status);

// Disposes of a package at the end.
class OwnedPackage {
 public:
  OwnedPackage() = default;
  ~OwnedPackage() { reset(); }
  OwnedPackage(const OwnedPackage&) = delete;
  OwnedPackage& operator=(const OwnedPackage&) = delete;
  operator KMInstallPackage*() const { return package_; }
  KMInstallPackage* operator->() const { return package_; }
  void reset() {
    if (package_) KMInstallDisposePackage(package_);
    package_ = nullptr;
  }
  KMInstallPackage** out() {
    reset();
    return &package_;
  }

 private:
  KMInstallPackage* package_ = nullptr;
};
