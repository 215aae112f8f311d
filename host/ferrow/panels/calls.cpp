// Three generations of calls for one panel. Each fills in a request, and turns what was chosen into its own
// form.
#include <algorithm>

#include "host/ferrow/controls/control.h"
#include "host/ferrow/dialogs/dialog.h"
#include "host/ferrow/panels/file_panel.h"
#include "host/lasting.h"
#include "host/pascal_text.h"

namespace {

using HeldPanel = std::shared_ptr<OpaqueNavDialog>;

// Starts in the folder of the last accepted choice. Options that are not given are filled with the
// defaults, so the panel can read them without asking.
PanelRequest requestFor(bool saves, const NavDialogOptions* options) {
  PanelRequest request{.saves = saves, .folder = lastFolder()};
  if (options) {
    request.options = *options;
  } else {
    NavGetDefaultDialogOptions(&request.options);
  }
  return request;
}

PanelRequest requestFor(bool saves, const NavDialogOptions* options, const VEDesc* location,
                        NavEventProcedure event, Word data) {
  PanelRequest request = requestFor(saves, options);
  request.event = event;
  request.data = data;
  FSSpec spec;
  // No location, one smaller than an FSSpec, or one of a type other than these two leaves the last
  // folder in place.
  if (!location || VEGetDescDataSize(location) < static_cast<Size>(sizeof spec)) return request;
  if (location->type == 'fsrf') {
    VEGetDescData(location, &request.folder, sizeof request.folder);
  } else if (location->type == 'fss ') {
    VEGetDescData(location, &spec, sizeof spec);
    FSpMakeFSRef(&spec, &request.folder);
  }
  return request;
}

// Panels must be held by a shared_ptr from the start, since findPanel and the panel itself call
// shared_from_this.
HeldPanel newPanel(const PanelRequest& request) { return HeldPanel(new OpaqueNavDialog(request)); }

// Answers the panel that the user has left.
OSErr choose(const PanelRequest& request, HeldPanel* panel) {
  *panel = newPanel(request);
  // The panel is run only if it could be made, but closed either way. Closing takes away the
  // window and not the object, so the caller can still read the file, folder and action from it.
  OSErr error = (**panel).make();
  if (error == noErr) error = (**panel).run();
  (**panel).close();
  return error;
}

bool chooseFile(const PanelRequest& request, FSSpec* file) {
  HeldPanel panel;
  // Cancelling arrives here as userCanceledErr, so it also answers false, and file stays
  // untouched.
  if (choose(request, &panel) != noErr) return false;
  *file = panel->file();
  return true;
}

// A panel that saves answers with the folder and, apart from it, the name, as the file need not
// exist yet; one that opens answers with the file itself. After a cancel the reply stays empty.
OSErr fillIn(NavReplyRecord* reply, const OpaqueNavDialog& panel) {
  *reply = {};
  reply->selection.type = 'null';
  if (panel.action() == navCancelled) return userCanceledErr;
  const bool saves = panel.request().saves;
  VEDesc item{};
  OSErr error = VECreateList(&reply->selection);
  if (error == noErr)
    error = saves ? VECreateDesc('fsrf', &panel.folder(), sizeof(FSRef), &item)
                  : VECreateDesc('fss ', &panel.file(), sizeof(FSSpec), &item);
  if (error == noErr) error = VEPutDesc(&reply->selection, 0, &item);
  VEDisposeDesc(&item);
  reply->isValid = error == noErr;
  reply->isReplacing = panel.isReplacing();
  // The reply gets its own reference, because the panel may be gone before the program reads the
  // name. NavDisposeReply gives it back.
  reply->saveFileName = saves ? MRRetain(panel.name()) : nullptr;
  return error;
}

OSErr choose(const PanelRequest& request, NavReplyRecord* reply) {
  HeldPanel panel;
  // The order matters: the panel has to run before its reply can be filled in. An error of the
  // panel goes before one of the reply.
  const OSErr error = choose(request, &panel), replied = fillIn(reply, *panel);
  return error == noErr ? replied : error;
}

// Those that programs have made and not yet disposed of.
std::vector<HeldPanel>& madePanels() {
  // These references keep a panel alive between the calls of a program; NavDialogDispose drops
  // them. Panels that run within a single call are held by that call instead.
  static Lasting<std::vector<HeldPanel>> all;
  return *all;
}

}  // namespace

// --- Short forms

bool ChooseFileToOpen(std::int16_t typeCount, const OSType* types, FileFilter filter, FSSpec* file) {
  return withoutExceptions([&] {
    PanelRequest request = requestFor(false, nullptr);
    // With a count of 0 or less, types is not looked at and may be null.
    if (typeCount > 0) request.wanted.types.assign(types, types + typeCount);
    request.wanted.filter = filter;
    return chooseFile(request, file);
  });
}
bool ChooseLostFile(FileFilter filter, FileSuits suits, FSSpec* file) {
  return withoutExceptions([&] {
    PanelRequest request = requestFor(false, nullptr);
    request.wanted.filter = filter;
    request.wanted.suits = suits;
    return chooseFile(request, file);
  });
}
bool ChooseFileToSave(ConstStr255Param message, FSSpec* file) {
  return withoutExceptions([&]() -> bool {
    PanelRequest request = requestFor(true, nullptr);
    copyText(textOf(message), request.options.message);
    // file works both ways: its name goes in as the proposal, and the chosen place comes back in
    // it. After a cancel it is as before.
    copyText(textOf(file->name), request.options.savedFileName);
    HeldPanel panel;
    if (choose(request, &panel) != noErr) return false;
    *file = panel->file();
    return true;
  });
}

// --- The whole panel

OSErr NavGetDefaultDialogOptions(NavDialogOptions* options) {
  *options = {};
  options->flags = navDefaultOptions;
  options->location = {-1, -1};
  return noErr;
}
OSErr NavDisposeReply(NavReplyRecord* reply) {
  VEDisposeDesc(&reply->selection);
  // Matches the MRRetain in fillIn. Emptying the reply afterwards keeps a second call from
  // releasing the name again.
  if (reply->saveFileName) MRRelease(reply->saveFileName);
  *reply = {};
  return noErr;
}
OSErr NavCompleteSave(NavReplyRecord*, std::uint32_t) { return noErr; }

OSErr NavGetFile(const VEDesc* location, NavReplyRecord* reply, const NavDialogOptions* options,
                 NavEventProcedure event, NavFilterProcedure filter, NavTypeListHandle types, Word data) {
  return withoutExceptions([&] {
    PanelRequest request = requestFor(false, options, location, event, data);
    // Both the handle and what it points to may be null; then no types are added.
    for (std::int16_t i = 0; types && *types && i < (*types)->count; ++i)
      request.wanted.types.push_back((*types)->types[i]);
    request.wanted.navFilter = filter;
    // The same value is stored twice: requestFor has put it where the event procedure gets it
    // from, and this copy goes with the filter.
    request.wanted.data = data;
    return choose(request, reply);
  });
}
OSErr NavPutFile(const VEDesc* location, NavReplyRecord* reply, const NavDialogOptions* options,
                 NavEventProcedure event, OSType, OSType, Word data) {
  return withoutExceptions([&] { return choose(requestFor(true, options, location, event, data), reply); });
}

// --- Step by step

OSErr NavCreatePutFileDialog(const VEDesc* location, const NavDialogOptions* options, OSType, OSType,
                             NavEventProcedure event, Word data, NavDialogRef* out) {
  return withoutExceptions([&]() -> OSErr {
    *out = nullptr;
    // Until make succeeds only this local reference holds the panel, so an error frees it on
    // return and the program is left with null.
    const HeldPanel panel = newPanel(requestFor(true, options, location, event, data));
    if (const OSErr error = panel->make()) return error;
    madePanels().push_back(panel);
    *out = panel.get();
    return noErr;
  });
}
void NavDialogDispose(NavDialogRef panel) {
  // Erasing may drop the last other reference, so this one keeps the panel alive for close. If the
  // panel is running, close also ends its loop, and run holds it until then.
  const HeldPanel held = findPanel(panel);
  std::erase(madePanels(), held);
  if (held) held->close();
}

OSErr NavDialogRun(NavDialogRef panel) {
  const HeldPanel held = findPanel(panel);
  return held ? withoutExceptions([&] { return held->run(); }) : OSErr{paramErr};
}
OSErr NavDialogGetReply(NavDialogRef panel, NavReplyRecord* reply) {
  const HeldPanel held = findPanel(panel);
  return held ? fillIn(reply, *held) : OSErr{paramErr};
}
// The string belongs to the panel and is replaced by the next reading of the field; a caller who
// needs it longer must retain it.
MRStringRef NavDialogGetSaveFileName(NavDialogRef panel) {
  const HeldPanel held = findPanel(panel);
  return held ? withoutExceptions([&] { return held->nameInField(); }) : nullptr;
}
OSErr NavDialogSetSaveFileName(NavDialogRef panel, MRStringRef name) {
  const HeldPanel held = findPanel(panel);
  if (!held || !name) return paramErr;
  return withoutExceptions([&] {
    held->propose(name);
    return noErr;
  });
}

void NavDialogAddExtension(NavDialogRef panel, const char* extension) {
  const MRStringRef name = NavDialogGetSaveFileName(panel);
  const Owned<MRMutableStringRef> whole(name ? MRStringCreateMutableCopy(nullptr, name) : nullptr);
  const Owned<MRStringRef> end(MRStringCreateWithCString(nullptr, extension, encodingASCII));
  if (!whole || !end) return;
  const MRIndex length = MRStringGetLength(whole), added = MRStringGetLength(end);
  // Looks only at the end of the name: for "report" and ".txt" that is 4 units from 2. A name
  // shorter than the extension is searched whole, from 0.
  const MRRange last{std::max<MRIndex>(length - added, 0), std::min(added, length)};
  // Case is ignored, so "A.TXT" stays as it is.
  if (MRStringFind(whole, end, last, kMRCompareCaseInsensitive, nullptr)) return;
  // A range of length 0 at the end appends: "report" becomes "report.txt".
  MRStringReplace(whole, {length, 0}, end);
  NavDialogSetSaveFileName(panel, whole);
}

OSErr NavAddControlList(NavDialogRef panel, Handle items) {
  const HeldPanel held = findPanel(panel);
  if (!held || !isDialog(held->dialog())) return paramErr;
  return withoutExceptions([&] {
    // The program's items are placed from the top left corner of its own area, and their numbers
    // follow those of the panel.
    addItems(*held->dialog(), items, held->customArea().top, held->customArea().left);
    return noErr;
  });
}
// This is the number of the last item of the panel, 7, so the program's first item is this plus 1.
std::int16_t NavGetFirstControlID(NavDialogRef) { return OpaqueNavDialog::ownItems; }
