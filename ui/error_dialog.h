// Showing errors; described in kinemo/error_dialogs.h.
#pragma once

#include "kinemo/error_dialogs.h"

[[nodiscard]] OSErr CreateKinemoErrorDialog_priv(KinemoErrorDialog* dialog, ConstStr255Param title,
                                                 ConstStr255Param fileName, bool hasOkButton,
                                                 bool hasCancelButton, KMAtomContainer errors);
std::int16_t ProcessOneKinemoErrorDialogEvent_priv(KinemoErrorDialog dialog, EventRecord* event);
[[nodiscard]] OSErr DisposeKinemoErrorDialog_priv(KinemoErrorDialog dialog);
[[nodiscard]] OSErr KMDrawErrorIntoGWorld_priv(CGrafPtr port, const Rect* rect, Component component,
                                               std::int32_t number, const ErrorReplacements* replacements);

// Puts file name, program and number into a text. Without a name a text that fits all files is taken.
void PerformStandardReplacements(Str255 text, ConstStr255Param fileName, std::int32_t number);
