#include "update/installing/install_package.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <optional>

#include "foundation/data_handlers.h"
#include "host/aliases.h"
#include "host/clock.h"
#include "host/drop_error.h"
#include "host/handle_contents.h"
#include "host/pascal_text.h"
#include "kinemo/callbacks.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/network_status.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "moviefile/folders.h"
#include "update/log.h"
#include "update/texts.h"

namespace {

constexpr Size packagePieceSize = 10240;
constexpr std::int64_t longestText = 16 << 20;
constexpr OSType unknownType = '\?\?\?\?';

struct ContentType {
  std::string_view mimeType;
  OSType type;
};
constexpr ContentType contentTypes[] = {{"application/x-kinemo-response", 'xml '},
                                        {"text/xml", 'xml '},
                                        {"text/html", 'html'},
                                        {"text/plain", 'text'},
                                        {"application/x-kinemo-package", 'pckg'},
                                        {"application/x-kinemo-install-package", 'pckg'}};

bool isPackageFile(const KMInstallPackage& package) { return package.contentType == 'pckg'; }

void fail(KMInstallPackage* package, OSErr error) {
  if (package->status == noErr) package->status = error;
}

// --- What data handlers answer. It is only noted, because some answer within the call that asked: the task goes
// on from here.

void note(KMInstallPackage* package, KMInstallPackage::Step step, OSErr error) {
  package->step = step;
  package->stepError = error;
}
Word expect(KMInstallPackage* package, KMInstallPackage::Step step) {
  package->expected = step;
  return package->answer.expect();
}
void takeAnswer(KMInstallPackage* package) {
  if (const std::optional<OSErr> error = package->answer.take()) note(package, package->expected, *error);
}

// --- The temporary file

OSErr openWriter(const FSSpec& file, ComponentInstance* writer) {
  OwnedHandle alias;
  OSErr error = NewAliasMinimal(&file, alias.out());
  OwnedInstance handler;
  if (error == noErr)
    error = OpenADataHandler_priv(alias, 'alis', nullptr, 0, nullptr, dataRefCanWrite, handler.out());
  if (error == noErr) error = static_cast<OSErr>(DataHOpenForWrite(handler));
  if (error == noErr) *writer = handler.release();
  return error;
}

// What waits to be written may find no room only now.
OSErr closeWriter(KMInstallPackage* package) {
  if (!ComponentInstance{package->writer}) return noErr;
  const OSErr error = static_cast<OSErr>(DataHCloseForWrite(package->writer));
  package->writer.reset();
  return error;
}
void closeReader(KMInstallPackage* package) {
  if (!ComponentInstance{package->reader}) return;
  DataHCloseForRead(package->reader);
  package->reader.reset();
}
void deleteTemporaryFile(KMInstallPackage* package) {
  if (package->fileWasMade) FSpDelete(&package->file);
  package->fileWasMade = false;
}

// --- The steps

OSErr findContentType(KMInstallPackage* package) {
  const std::string_view url = bytesIn(package->url);
  const auto urlHas = [&](std::string_view part) { return findIgnoringCase(url, part) != url.npos; };
  if (urlHas(".pkg?") || urlHas(".kup?")) {
    package->contentType = 'pckg';
  } else if (urlHas(".xml?")) {
    package->contentType = 'xml ';
  } else {
    Str255 name{};
    if (const auto error = static_cast<OSErr>(DataHGetMIMEType(package->reader, name)); error != noErr)
      return error;
    const auto* const found =
        std::find_if(std::begin(contentTypes), std::end(contentTypes),
                     [&](const auto& each) { return equalsIgnoringCase(each.mimeType, charactersOf(name)); });
    // Most servers have no type for packages. Only those are announced with a checksum.
    package->contentType = found != std::end(contentTypes)     ? found->type
                           : package->expectedChecksum.empty() ? unknownType
                                                               : OSType{'pckg'};
  }
  package->typeIsKnown = true;
  return package->contentType == unknownType ? OSErr{paramErr} : OSErr{noErr};
}

OSErr makeBuffer(KMInstallPackage* package) {
  const std::int64_t wanted = isPackageFile(*package) ? packagePieceSize : package->size;
  if (wanted > longestText) return memFullErr;
  if (!Handle{package->buffer}) package->buffer.reset(QRMemNewHandle(static_cast<Size>(wanted)));
  if (!Handle{package->buffer}) return memFullErr;
  QRMemHSetState(package->buffer, lockedHandleState);
  package->pieceSize = static_cast<Size>(std::min(wanted, package->size));
  return noErr;
}

void beginPackageDigest(KMInstallPackage* package) {
  constexpr std::size_t prefixLength = 21;
  const std::string prefix = libraryText('TEXT', -19100).substr(0, prefixLength);
  MD5Init_priv(&package->digest);
  MD5Update_priv(&package->digest, prefix.data(), prefix.size());
}

void readPiece(KMInstallPackage* package) {
  package->pieceSize = std::min(package->pieceSize, static_cast<Size>(package->size - package->received));
  const auto error = static_cast<OSErr>(
      DataHReadAsync(package->reader, *Handle{package->buffer}, package->pieceSize, &package->received,
                     AwaitedAnswer::come, expect(package, KMInstallPackage::pieceRead)));
  if (error != noErr) note(package, KMInstallPackage::pieceRead, error);
}

OSErr finish(KMInstallPackage* package) {
  package->state = KMInstallPackage::complete;
  if (isPackageFile(*package)) {
    MD5Digest digest;
    MD5Final_priv(&digest, &package->digest);
    package->computedChecksum = hexadecimal(digest.data(), digest.size());
  }
  if (equalsIgnoringCase(package->expectedChecksum, package->computedChecksum)) return noErr;
  UpdateLogFilePrintf("BAD CHECKSUM expected = %s\n", package->expectedChecksum.c_str());
  UpdateLogFilePrintf("             computed = %s\n", package->computedChecksum.c_str());
  return package->expectedChecksum.empty() ? noExpectedChecksum : checksumDiffers;
}

OSErr takeSize(KMInstallPackage* package, OSErr error) {
  if (error == noErr && package->size < 0) error = paramErr;
  if (error != noErr) return error;
  package->sizeIsKnown = true;
  if (!package->typeIsKnown) error = findContentType(package);
  if (error == noErr && isPackageFile(*package)) beginPackageDigest(package);
  if (error == noErr) error = makeBuffer(package);
  if (error == noErr && !package->fileWasMade) {
    error = makeTemporaryFile(&package->file);
    package->fileWasMade = error == noErr;
    if (error == noErr) error = openWriter(package->file, package->writer.out());
  }
  if (error != noErr) return error;
  if (package->size == 0) return finish(package);
  readPiece(package);
  return noErr;
}

OSErr takePiece(KMInstallPackage* package, OSErr error) {
  if (error != noErr) return error;
  const char* const bytes = *Handle{package->buffer};
  if (isPackageFile(*package))
    MD5Update_priv(&package->digest, bytes, static_cast<std::size_t>(package->pieceSize));
  return static_cast<OSErr>(DataHWrite64(package->writer, bytes, &package->received, package->pieceSize,
                                         AwaitedAnswer::come,
                                         expect(package, KMInstallPackage::pieceWritten)));
}

OSErr goOn(KMInstallPackage* package, OSErr error) {
  if (error != noErr) return error;
  package->received += package->pieceSize;
  if (package->received >= package->size) return finish(package);
  readPiece(package);
  return noErr;
}

void takeStep(KMInstallPackage* package) {
  const KMInstallPackage::Step step = std::exchange(package->step, KMInstallPackage::nothing);
  const OSErr given = std::exchange(package->stepError, OSErr{noErr});
  OSErr error = noErr;
  const char* line = nullptr;
  switch (step) {
    case KMInstallPackage::sizeArrived:
      error = takeSize(package, given);
      line = "kmInstallGetFileSizeAsyncCompletionProc FAILED (%d)\n";
      break;
    case KMInstallPackage::pieceRead:
      error = takePiece(package, given);
      line = "kmInstallReadAsyncCompletionProc FAILED (%d)\n";
      break;
    case KMInstallPackage::pieceWritten:
      error = goOn(package, given);
      line = "kmInstallWriteAsyncCompletionProc FAILED (%d)\n";
      break;
    case KMInstallPackage::nothing:
      break;
  }
  if (error == noErr) return;
  UpdateLogFilePrintf(line, error);
  if (step == KMInstallPackage::pieceRead) UpdateLogFilePrintf("\tfailing URL = %H\n", Handle{package->url});
  fail(package, error);
}

// --- The task

void close(KMInstallPackage* package) {
  closeReader(package);
  fail(package, closeWriter(package));
  if (isPackageFile(*package)) package->buffer.reset();
  package->step = KMInstallPackage::nothing;
  package->state = KMInstallPackage::idle;
}

void watchConnection(KMInstallPackage* package) {
  if (package->state == KMInstallPackage::idle || package->connectionStart != 0) return;
  constexpr std::int32_t isConnected = 1;
  std::int32_t status = -2;
  if (const OSErr error = getNetworkStatus(&status); error != noErr)
    UpdateLogFilePrintf("\tNetworkStatusGetCurrent FAILED (%d)\n", error);
  if (status == isConnected) GetDateTime(&package->connectionStart);
}

void open(KMInstallPackage* package) {
  if (!ComponentInstance{package->reader}) {
    const OSErr error = dataHOpenForReadByURL(package->url, package->openFlags, package->reader.out());
    if (error != noErr) {
      UpdateLogFilePrintf("\tdataHOpenForReadByURL FAILED (%d)\n", error);
      fail(package, error);
      close(package);
      return;
    }
  }
  package->state = KMInstallPackage::transferring;
  const auto error = static_cast<OSErr>(DataHGetFileSizeAsync(
      package->reader, &package->size, AwaitedAnswer::come, expect(package, KMInstallPackage::sizeArrived)));
  if (error != noErr) note(package, KMInstallPackage::sizeArrived, error);
}

// A text whose end the server does not tell may have none, and the disk does.
bool isTooLong(KMInstallPackage* package) {
  std::int64_t available = 0;
  return package->kind != 'url ' && !package->sizeIsKnown &&
         DataHGetAvailableFileSize64(package->reader, &available) == noErr && available > longestText;
}

// As long as there is data, but not so long that the user waits.
void transfer(KMInstallPackage* package) {
  constexpr std::uint64_t longest = 10'000'000;
  const std::uint64_t start = HostNanoseconds();
  do {
    takeAnswer(package);
    if (package->step == KMInstallPackage::nothing) {
      DataHTask(package->reader);
      if (ComponentInstance{package->writer}) DataHTask(package->writer);
      takeAnswer(package);
    }
    if (package->step == KMInstallPackage::nothing && isTooLong(package)) fail(package, memFullErr);
    if (package->step == KMInstallPackage::nothing) break;
    takeStep(package);
  } while (package->status == noErr && package->state == KMInstallPackage::transferring &&
           HostNanoseconds() - start < longest);
  if (package->status == noErr) return;
  UpdateLogFilePrintf("\tDataHTask FAILED (%d)\n", package->status);
  close(package);
}

OSErr statusOr(const KMInstallPackage* package, OSErr other) {
  return package->status != noErr ? package->status : other;
}

bool hasAll(const KMInstallPackage& package) {
  return package.sizeIsKnown && package.received >= package.size;
}

}  // namespace

OSErr makeTemporaryFile(FSSpec* file) {
  std::int16_t volume = 0;
  std::int32_t folder = 0;
  OSErr error = KMFindFolder_priv(onSystemDisk, 'temp', true, &volume, &folder);
  for (int i = 1; error == noErr; ++i) {
    Str255 name;
    copyText("KMInstallTemporary" + std::to_string(i) + ".pkg", name);
    error = FSMakeFSSpec(volume, folder, name, file);
    if (error == noErr) continue;  // that name is taken
    if (error != fnfErr) return error;
    error = FSpCreate(file, unknownType, unknownType, 0);
    if (error != dupFNErr) return error;
    error = noErr;
  }
  return error;
}

OSErr getNetworkStatus(std::int32_t* status) {
  OwnedInstance network;
  const OSErr error = OpenADefaultComponent('nets', 'nets', network.out());
  return error != noErr ? error : static_cast<OSErr>(NetworkStatusGetCurrent(network, status));
}

OSErr dataHOpenForReadByURL(Handle url, std::uint32_t flags, ComponentInstance* opened) {
  Handle copy = url;
  OSErr error = QRMemHandToHand(&copy);
  if (error != noErr) return error;
  const OwnedHandle reference(copy);
  error = QRMemPtrAndHand("", reference, 1);
  Component component = nullptr;
  if (error == noErr) error = chooseDataHandler(reference, 'url ', dataRefCanRead, &component);
  OwnedInstance handler;
  if (error == noErr) error = OpenAComponent(component, handler.out());
  if (error == noErr) error = static_cast<OSErr>(DataHSetDataRef(handler, Handle{reference}));
  if (error == noErr && flags & packageHasTimeHints) DataHSetTimeHints(handler, 1, 30, 600, 0, 0x7FFFFFFF);
  if (error == noErr) error = static_cast<OSErr>(DataHOpenForRead(handler));
  if (error == noErr) *opened = handler.release();
  return error;
}

OSErr KMInstallNewPackage(OSType kind, Handle data, std::uint32_t flags, KMInstallPackage** made) {
  *made = nullptr;
  auto* const package = new (std::nothrow) KMInstallPackage;
  if (!package) {
    UpdateLogFilePrintf("\tKMCalloc FAILED in KMInstallNewPackage (%d)\n", memFullErr);
    return memFullErr;
  }
  package->kind = kind;
  package->openFlags = flags;
  OSErr error = noErr;
  if (kind == 'spec') {
    package->contentType = 'pckg';
    package->typeIsKnown = true;
    if (bytesIn(data).size() < sizeof package->file) {
      error = paramErr;
    } else {
      std::memcpy(&package->file, *data, sizeof package->file);
      std::int16_t fork = 0;
      if (FSpOpenDF(&package->file, openForReading, &fork) == noErr) {
        package->sizeIsKnown = GetEOF(fork, &package->size) == noErr;
        package->received = package->size;
        FSClose(fork);
      }
    }
  } else {
    error = KMInstallGetURL(kind, data, package->url.out());
    if (error != noErr) UpdateLogFilePrintf("\tKMInstallGetURL FAILED (%d)\n", error);
    package->state = KMInstallPackage::readyToOpen;
  }
  if (error != noErr) {
    KMInstallDisposePackage(package);
  } else {
    *made = package;
  }
  return error;
}

void KMInstallDisposePackage(KMInstallPackage* package) {
  closeReader(package);
  closeWriter(package);
  if (package->checkedFile) FSClose(package->checkedFile);
  if (!package->keepsFile) deleteTemporaryFile(package);
  delete package;
}

OSErr KMInstallTask(KMInstallPackage* package) {
  return withoutExceptions(
      [&] {
        if (package->state == KMInstallPackage::readyToOpen) open(package);
        if (package->state == KMInstallPackage::transferring) transfer(package);
        watchConnection(package);  // also when all has come in one turn
        if (package->state == KMInstallPackage::complete) close(package);
        return package->status;
      },
      [&] { fail(package, memFullErr); });
}

OSErr KMInstallRetry(KMInstallPackage* package) {
  if (package->kind == 'spec') return package->status;
  closeReader(package);
  closeWriter(package);
  deleteTemporaryFile(package);
  package->buffer.reset();
  package->connectionStart = 0;
  package->status = noErr;
  package->size = package->received = 0;
  package->contentType = 0;
  package->sizeIsKnown = package->typeIsKnown = false;
  package->computedChecksum.clear();
  if (package->checkedFile) FSClose(std::exchange(package->checkedFile, std::int16_t{0}));
  package->wasChecked = false;
  package->step = KMInstallPackage::nothing;
  package->state = KMInstallPackage::readyToOpen;
  return KMInstallTask(package);
}

OSErr KMInstallPackageLoadDone(KMInstallPackage* package, bool* done) {
  *done = false;
  if (!package->sizeIsKnown) return statusOr(package, dataStillArriving);
  if (hasAll(*package)) dropError("the package keeps its error", KMInstallTask(package));
  if (package->status != noErr) return package->status;
  *done = hasAll(*package);
  return noErr;
}

OSErr KMInstallGetAvailablePackageSize(KMInstallPackage* package, std::int64_t* bytes) {
  if (hasAll(*package)) dropError("the package keeps its error", KMInstallTask(package));
  *bytes = package->received;
  return package->status;
}
OSErr KMInstallGetPackageSize(KMInstallPackage* package, std::int64_t* size) {
  if (!package->sizeIsKnown) return statusOr(package, dataStillArriving);
  *size = package->size;
  return noErr;
}
OSErr KMInstallGetPackageType(KMInstallPackage* package, OSType* type) {
  if (!package->typeIsKnown) return statusOr(package, dataStillArriving);
  *type = package->contentType;
  return noErr;
}

OSErr KMInstallGetPackageData(KMInstallPackage* package, Handle* text) {
  *text = nullptr;
  if (!package->typeIsKnown) return statusOr(package, dataStillArriving);
  if (isPackageFile(*package) || package->contentType == unknownType) return paramErr;
  if (!package->sizeIsKnown) return statusOr(package, dataStillArriving);
  if (hasAll(*package)) dropError("the package keeps its error", KMInstallTask(package));
  if (package->status != noErr) return package->status;
  return hasAll(*package) ? makeTextHandle(bytesIn(package->buffer), text) : dataStillArriving;
}

void KMInstallSetExpectedCheckSum(KMInstallPackage* package, std::string_view checksum) {
  constexpr std::size_t longest = 32;
  package->expectedChecksum = checksum.size() <= longest ? checksum : std::string_view();
}
