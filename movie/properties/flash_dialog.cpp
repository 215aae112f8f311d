/*
 * Puts a picture and two texts into a dialog, draws them when the dialog asks for it, and frees
 * them afterwards. The setup functions store what they make in the FlashControlDialog that the
 * dialog's refCon points to, and install the drawing functions; these only read that record, and
 * the cleanup functions empty it. So the refCon has to be set before a setup, and the record has
 * to stay until the cleanup is done.
 */
#include "movie/flash_dialog.h"

#include <utility>

#include "foundation/resource_file.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "host/text.h"
#include "kinemo/calls/graphics_importer.h"

namespace {

// Used both for the 'TIFF' picture and for the list of strings.
constexpr std::int16_t resourceID = -19073;
enum : std::int16_t { messageItem = 5, explanationItem = 6 };

FlashControlDialog& stateOf(DialogPtr dialog) { return *GetDialogRefCon(dialog).to<FlashControlDialog*>(); }

// Index 1 is the message, index 2 the explanation. An empty result means that the string could not
// be read; its item is then not drawn.
Owned<MRStringRef> resourceString(std::int16_t index) {
  Str255 text;
  if (KMGetDorvikIndString_priv(resourceID, index, 0, text) != noErr) return {};
  return Owned(MRStringCreateWithPString(nullptr, text, encodingRoman));
}

}  // namespace

void flashControlDialogSetupKMPict(DialogPtr dialog, std::int16_t item) {
  OwnedHandle picture(KMGetDorvikResource_priv('TIFF', resourceID, 0, nullptr));
  OwnedInstance importer;
  if (!picture || OpenADefaultComponent('grip', 'TIFF', importer.out()) != noErr ||
      GraphicsImportSetDataHandle(importer, picture) != noErr) {
    return;
  }
  // Reached only when all steps above succeeded. After an early return the owners free what was
  // made, and the item keeps the drawing procedure it had.
  SetDialogItemDrawProc(dialog, item, flashControlDialogDrawKMPict);
  stateOf(dialog).importer = importer.release();
  // The importer reads its data from this handle, so the handle has to live as long as the
  // importer.
  stateOf(dialog).picture = picture.release();
}

void flashControlDialogDrawKMPict(DialogPtr dialog, std::int16_t item) {
  ComponentInstance importer = stateOf(dialog).importer;
  if (!importer) return;
  const SavedWorld saved;
  SetPort(GetDialogPort(dialog));
  Rect bounds{};
  GetDialogItem(dialog, item, nullptr, nullptr, &bounds);
  EraseRect(&bounds);
  CGrafPtr port = nullptr;
  GDHandle device = nullptr;
  // Asked after SetPort, so that the importer draws into the dialog's port and not into the one
  // that was current before.
  GetGWorld(&port, &device);
  constexpr std::int32_t ditherCopy = 0x100;
  if (GraphicsImportSetGWorld(importer, port, device) == noErr &&
      GraphicsImportSetBoundsRect(importer, &bounds) == noErr &&
      GraphicsImportSetGraphicsMode(importer, ditherCopy, nullptr) == noErr) {
    GraphicsImportDraw(importer);
  }
}

void flashControlDialogCleanupKMPict(DialogPtr dialog, std::int16_t) {
  FlashControlDialog& state = stateOf(dialog);
  // The importer is closed before the handle that it reads from is disposed of. The exchange
  // leaves null behind, so a second cleanup or a late drawing finds nothing to work on.
  if (ComponentInstance importer = std::exchange(state.importer, nullptr)) CloseComponent(importer);
  if (Handle picture = std::exchange(state.picture, nullptr)) QRMemDisposeHandle(picture);
}

void flashControlDialogSetupMessageText(DialogPtr dialog, std::int16_t, MRStringRef name) {
  const Owned<MRStringRef> text = resourceString(1);
  Owned<MRMutableStringRef> message(text ? MRStringCreateMutableCopy(nullptr, text) : nullptr);
  MRRange place{};
  // With the name "a.mov" a text such as "Play ^0?" becomes "Play a.mov?". Only the place that was
  // found is replaced; without a name or a "^0" the text stays as it is.
  if (message && name && MRStringFind(message, MRLiteral("^0"), {0, MRStringGetLength(message)}, 0, &place)) {
    MRStringReplace(message, place, name);
  }
  // The record owns both strings from here on; the cleanup of the message text releases them.
  stateOf(dialog).message = message.give();
  stateOf(dialog).explanation = resourceString(2).give();
  for (const std::int16_t item : {messageItem, explanationItem}) {
    SetDialogItemDrawProc(dialog, item, flashControlDialogDrawMessageText);
  }
}

void flashControlDialogDrawMessageText(DialogPtr dialog, std::int16_t item) {
  const FlashControlDialog& state = stateOf(dialog);
  MRStringRef text = item == messageItem       ? state.message
                     : item == explanationItem ? state.explanation
                                               : nullptr;
  if (!text) return;
  Rect bounds{};
  GetDialogItem(dialog, item, nullptr, nullptr, &bounds);
  DrawThemeTextBox(text, item == messageItem ? themeEmphasizedSystemFont : themeSmallSystemFont, &bounds);
}

void flashControlDialogCleanupMessageText(DialogPtr dialog, std::int16_t) {
  FlashControlDialog& state = stateOf(dialog);
  MRRelease(std::exchange(state.message, nullptr));
  MRRelease(std::exchange(state.explanation, nullptr));
}

// A name of up to 31 characters is retained as it is. One of 40 keeps its first 28, and the other
// 12 give way to three dots, which makes 31 again. If no copy can be made, the result is the full
// name. In each case the caller owns a reference to the result.
void possiblyTruncateName(MRStringRef name, MRStringRef* result) {
  constexpr MRIndex longest = 31, kept = 28;
  const MRIndex length = MRStringGetLength(name);
  MRMutableStringRef shortened = length > longest ? MRStringCreateMutableCopy(nullptr, name) : nullptr;
  if (shortened) MRStringReplace(shortened, {kept, length - kept}, MRLiteral("..."));
  *result = shortened ? shortened : MRRetain(name);
}
