// Dialogs inside the library. The calls are described in kinemo/dialogs.h.
#pragma once

#include "kinemo/dialogs.h"

DialogRef KMGetNewDialog_priv(std::int16_t id, void* storage, WindowRef behind, std::uint32_t flags);
void KMCloseDialog_priv(DialogRef dialog);
bool KMStdDialogFilterProc_priv(DialogRef dialog, EventRecord* event, std::int16_t* item);
void KMFrameGrayRect_priv(const Rect* rect);
void KMDrawGrayDialogBox_priv(DialogRef dialog, std::int16_t item);
[[nodiscard]] OSErr KMInstallDialogEventHandlers_priv(DialogRef dialog, KMDialogEventProc procedure,
                                                      Word refCon, EventTargetRef target);
bool KMIsSheet_priv(const KMSheetDescriptor* sheet);
[[nodiscard]] OSErr KMShowSheetWindow_priv(WindowRef window, const KMSheetDescriptor* sheet);
[[nodiscard]] OSErr KMHideSheetWindow_priv(WindowRef window, const KMSheetDescriptor* sheet);

// Where a window's content can lie so that all of it is seen, with room for a title above. On small displays it gets
// smaller itself, but not smaller than the other rectangle.
Rect placeOnDisplays(Rect wanted, const Rect& smallest);
