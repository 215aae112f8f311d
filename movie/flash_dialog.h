// The items of the dialog that asks about Flash content: a picture, a message that names the movie, and a
// second text. The dialog's reference constant is the address of a FlashControlDialog.
#pragma once

#include "host/components.h"
#include "host/dialogs.h"
#include "host/mirel/string.h"

struct FlashControlDialog {
  ComponentInstance importer;  // draws the picture
  Handle picture;
  MRStringRef message, explanation;
};

// The items draw themselves once they are set up. What is missing is not drawn.
void flashControlDialogSetupKMPict(DialogPtr dialog, std::int16_t item);
void flashControlDialogDrawKMPict(DialogPtr dialog, std::int16_t item);
void flashControlDialogCleanupKMPict(DialogPtr dialog, std::int16_t item);
void flashControlDialogSetupMessageText(DialogPtr dialog, std::int16_t item, MRStringRef name);
void flashControlDialogDrawMessageText(DialogPtr dialog, std::int16_t item);
void flashControlDialogCleanupMessageText(DialogPtr dialog, std::int16_t item);

// A name of 32 characters and more becomes 28 characters and three dots. The caller owns the result.
void possiblyTruncateName(MRStringRef name, MRStringRef* result);
