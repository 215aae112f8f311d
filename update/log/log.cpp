/*
 * Writes the update log, but only into a file that UpdateLogFileCheck_priv has found; until then
 * opening and printing do nothing. logFile.users counts the opens: a line printed between an open
 * and its close uses the file already open, while one printed alone opens and closes it itself.
 */
#include "update/log.h"

#include <algorithm>

#include "host/errors.h"
#include "host/files.h"
#include "moviefile/folders.h"

namespace {

struct LogFile {
  FSSpec place;
  std::int32_t users = 0;
  std::int16_t reference = 0;
  bool isThere = false;
};
LogFile logFile;

void closeFile() {
  if (logFile.reference) FSClose(logFile.reference);
  logFile.reference = 0;
  logFile.users = 0;
}

}  // namespace

void UpdateLogFileCheck_priv() {
  // Octal 14 is the length byte, 12 characters.
  constexpr unsigned char name[] = "\014kmupdate.log";
  std::int16_t volume = 0;
  std::int32_t folder = 0;
  FSSpec place;
  if (KMFindFolder_priv(onSystemDisk, 'kmex', false, &volume, &folder) != noErr) return;
  if (FSMakeFSSpec(volume, folder, name, &place) != noErr) return;
  logFile.place = place;
  logFile.isThere = true;
}

void UpdateLogFileOpen_priv() {
  if (!logFile.isThere) return;
  if (logFile.users <= 0) {
    if (FSpOpenDF(&logFile.place, openForReadingAndWriting, &logFile.reference) != noErr) {
      logFile.reference = 0;
      return;
    }
    // New lines go after those already in the file.
    SetFPos(logFile.reference, fromEnd, 0);
    logFile.users = 0;
  }
  ++logFile.users;
}

void UpdateLogFileClose_priv() {
  if (logFile.users > 0 && --logFile.users == 0) closeFile();
}

void UpdateLogFileCloseWithPrejudice() {
  if (logFile.users > 0) closeFile();
}

void UpdateLogFilePrintfGuts_priv(const char* format, va_list arguments) {
  if (!logFile.isThere || !format) return;
  UpdateLogFileOpen_priv();
  if (!logFile.reference) return;
  withoutExceptions([&] {
    constexpr std::size_t longest = 1023;
    const std::string text = formatLogText(format, arguments);
    // Stops at the first zero byte and at 1023 bytes, so a text of 2000 is cut to 1023. Without a
    // zero byte find gives npos, which never is the smallest.
    Size count = static_cast<Size>(std::min({text.size(), text.find('\0'), longest}));
    FSWrite(logFile.reference, &count, text.data());
  });
  UpdateLogFileClose_priv();
}

void UpdateLogFilePrintf(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  UpdateLogFilePrintfGuts_priv(format, arguments);
  va_end(arguments);
}
