// The update log inside the library; kinemo/update_log.h describes it.
#pragma once

#include <string>

#include "kinemo/update_log.h"

void UpdateLogFileCheck_priv();
void UpdateLogFileOpen_priv();
void UpdateLogFileClose_priv();
// Whatever still holds it open.
void UpdateLogFileCloseWithPrejudice();
void UpdateLogFilePrintfGuts_priv(const char* format, va_list arguments);
void UpdateLogFilePrintf(const char* format, ...);

// What a line of the log says.
std::string formatLogText(const char* format, va_list arguments);
