/*
 * Asks in a save panel for the name and folder of a picture and turns the answer into a data
 * reference. An alias that can be resolved gives the proposed name and folder, anything else
 * leaves a usual name. An error skips the later steps but not the disposal of the reply.
 */
#include "save_panel.h"

#include <algorithm>

#include "host/aliases.h"
#include "host/file_panels.h"
#include "kinemo/data_references.h"

static void nameFile(NavMessage message, NavParameters* parameters, Word) {
  if (message == navNameEvent) NavDialogAddExtension(parameters->panel, ".pict");
}

OSErr askWhereToSave(Handle reference, OSType type, DataPlace* chosen) {
  bool changed = false;
  FSSpec file{}, folder{};
  if (reference && type == 'alis') ResolveAlias(nullptr, reference, &file, &changed);
  constexpr unsigned char usualName[] = "\14Picture.pict";
  const unsigned char* const name = file.name[0] ? file.name : usualName;
  NavDialogOptions options;
  NavGetDefaultDialogOptions(&options);
  // The length byte comes first, so name[0] + 1 bytes are copied: 13 for the usual name, whose \14
  // is octal for 12.
  std::copy_n(name, name[0] + 1, options.savedFileName);
  OwnedDesc location, selected;
  if (file.name[0] && FSMakeFSSpec(file.volume, file.folder, ConstStr255Param("\0"), &folder) == noErr)
    VECreateDesc('fss ', &folder, sizeof folder, &location);
  NavReplyRecord reply{};
  FSRef parent;
  OSErr error = NavPutFile(&location, &reply, &options, nameFile, 'PICT', 0, nullptr);
  if (error == noErr && !reply.isValid) error = userCanceledErr;
  if (error == noErr) error = VEGetNthDesc(&reply.selection, 1, 'fsrf', nullptr, &selected);
  if (error == noErr) error = VEGetDescData(&selected, &parent, sizeof parent);
  if (error == noErr) {
    error = KMNewDataReferenceFromFSRefMRString(&parent, reply.saveFileName, 0, chosen->reference.out(),
                                                &chosen->type);
  }
  NavDisposeReply(&reply);
  return error;
}
