/*
 * Hands the calls for the update log to their implementations, all but the last through enter.
 */
#include "entry/enter.h"
#include "update/log.h"

void UpdateLogFileCheck() { enter(UpdateLogFileCheck_priv); }
void UpdateLogFileOpen() { enter(UpdateLogFileOpen_priv); }
void UpdateLogFileClose() { enter(UpdateLogFileClose_priv); }
void UpdateLogFilePrintfGuts(const char* format, va_list arguments) {
  // Does without enter, so it clears the movies error itself.
  ZeroOutMoviesError();
  UpdateLogFilePrintfGuts_priv(format, arguments);
}
