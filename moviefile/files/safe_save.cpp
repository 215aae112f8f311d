/*
 * Puts a new file in the place of an old one by means of a data handler. canDataHPerformSafeSave
 * chooses between exchanging and renaming, and the caller passes that choice on to
 * performSafeSave. Where the target has no data yet, one rename is enough.
 */
#include "moviefile/files/safe_save.h"

#include "foundation/data_handlers.h"
#include "host/memory.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/standard.h"

namespace {

constexpr std::uint32_t readsAndWrites = dataRefCanRead | dataRefCanWrite;

OSErr rename(ComponentInstance handler, Handle from, Handle to) {
  const auto error = static_cast<OSErr>(DataHSetDataRef(handler, from));
  return error == noErr ? static_cast<OSErr>(DataHRenameFile(handler, to)) : error;
}

// With the old file at A and the new one at T, a spare name S is made first. Then A goes to S, T
// to A, and S to T.
OSErr replaceByRenaming(ComponentInstance handler, Handle target, Handle temporary) {
  OwnedHandle spare;
  auto error = static_cast<OSErr>(DataHSetDataRef(handler, target));
  if (error == noErr) error = static_cast<OSErr>(DataHUseTemporaryDataRef(handler, 1));
  if (error == noErr) error = static_cast<OSErr>(DataHGetDataRef(handler, spare.out()));
  if (error == noErr) error = rename(handler, target, spare);
  if (error != noErr) return error;
  error = rename(handler, temporary, target);
  if (error != noErr) {
    // The old file gets its name back, and the caller still learns the first error.
    rename(handler, spare, target);
    return error;
  }
  // The new file is in its place, whatever becomes of the old one.
  if (rename(handler, spare, temporary) != noErr && DataHSetDataRef(handler, spare) == noErr)
    DataHDeleteFile(handler);
  return noErr;
}

}  // namespace

bool canDataHPerformSafeSave(ComponentInstance dataHandler, bool* useExchange) {
  constexpr std::uint32_t exchangesFiles = 0x20, renamesFiles = 0x12;
  *useExchange = false;
  if (!CallComponentCanDo(dataHandler, DataHUseTemporaryDataRefSelector)) return false;
  std::uint32_t abilities = 0;
  if (KMGetComponentProperty(dataHandler, 'dhlr', 'volf', sizeof abilities, &abilities, nullptr) != noErr)
    abilities = 0;
  *useExchange = abilities & exchangesFiles && CallComponentCanDo(dataHandler, DataHExchangeFilesSelector);
  // Renaming needs both bits of 0x12, so 0x02 alone is not enough. A handler that does not tell
  // its abilities counts as having none.
  return *useExchange || ((abilities & renamesFiles) == renamesFiles &&
                          CallComponentCanDo(dataHandler, DataHRenameFileSelector) &&
                          CallComponentCanDo(dataHandler, DataHDeleteFileSelector));
}

// An empty file counts as data too: only an error in opening it or asking its size means that
// there is nothing.
bool hasData(ComponentInstance dataHandler) {
  std::int64_t size = 0;
  if (DataHOpenForRead(dataHandler) != noErr) return false;
  const bool has = DataHGetFileSize64(dataHandler, &size) == noErr;
  DataHCloseForRead(dataHandler);
  return has;
}

OSErr performSafeSave(OSType type, bool useExchange, Handle target, Handle temporary) {
  OwnedInstance old, handler;
  OSErr error = OpenADataHandler_priv(target, type, nullptr, 0, nullptr, readsAndWrites, old.out());
  if (error == noErr)
    error = OpenADataHandler_priv(temporary, type, nullptr, 0, nullptr, readsAndWrites, handler.out());
  if (error != noErr) return error;
  const bool isNew = !hasData(old);
  // Let go before the files are moved; only its answer was needed.
  old.reset();
  if (isNew) return rename(handler, temporary, target);
  if (!useExchange) return replaceByRenaming(handler, target, temporary);
  error = static_cast<OSErr>(DataHOpenForRead(handler));
  if (error == noErr) error = static_cast<OSErr>(DataHOpenForWrite(handler));
  return error == noErr ? static_cast<OSErr>(DataHExchangeFiles(handler, target)) : error;
}
