// Choosing files with settings. The parameter dialog stays whole behind the panel.
#include <algorithm>
#include <string_view>

#include "host/file_panels.h"
#include "host/pascal_text.h"
#include "host/text.h"
#include "ui/effects/parameter_dialog.h"

namespace {

// Both choosers below pass &record as the user data, and the cast back to
// StandardParameterDialogRecord relies on that. Events come here while the panel runs, so the
// dialog behind it still gets its own through handleBehind.
void serveDialog(NavMessage message, NavParameters* parameters, Word dialog) {
  if (message == navEvent && parameters->event)
    handleBehind(dialog.to<StandardParameterDialogRecord*>(), parameters->event);
  if (message == navNameEvent) NavDialogAddExtension(parameters->panel, settingsExtension);
}

class Reply {
 public:
  Reply() = default;
  // Runs on every way out. The record starts zeroed, so it has defined contents even when no panel
  // filled it.
  ~Reply() { NavDisposeReply(&record_); }
  Reply(const Reply&) = delete;
  Reply& operator=(const Reply&) = delete;

  NavReplyRecord* out() { return &record_; }
  template <typename Item>
  bool read(OSType type, Item* item) const {
    // Starts empty because the chain below can stop before filling it, while the disposal after it
    // runs in any case.
    VEDesc found{};
    const bool isThere = record_.isValid &&
                         VEGetNthDesc(&record_.selection, 1, type, nullptr, &found) == noErr &&
                         VEGetDescData(&found, item, sizeof *item) == noErr;
    VEDisposeDesc(&found);
    return isThere;
  }
  // The string comes out of the reply record, so use it while the Reply still lives.
  MRStringRef name() const { return record_.saveFileName; }

 private:
  NavReplyRecord record_{};
};

class Panel {
 public:
  Panel() = default;
  ~Panel() {
    if (panel_) NavDialogDispose(panel_);
  }
  Panel(const Panel&) = delete;
  Panel& operator=(const Panel&) = delete;
  operator NavDialogRef() const { return panel_; }
  NavDialogRef* out() { return &panel_; }

 private:
  NavDialogRef panel_ = nullptr;
};

// A file has its type beside it, which a copy that came by mail or from another system has lost.
bool isSettingsFile(const VEDesc* item, const NavFileInfo* info, Word, std::int16_t) {
  // True keeps an item in the list. Folders must stay, or the user could not walk through them.
  if (!info || info->isFolder || info->type == settingsType) return true;
  FSSpec file{};
  if (VEGetDescData(item, &file, sizeof file) != noErr) return false;
  constexpr std::string_view extension = settingsExtension;
  const std::string_view name = charactersOf(file.name);
  // The name must be longer than the extension, so a file called by the extension alone is left
  // out. IdenticalText answers 0 for a match.
  return name.size() > extension.size() && IdenticalText(name.end() - extension.size(), extension.data(),
                                                         extension.size(), extension.size()) == 0;
}

}  // namespace

bool chooseSettingsToOpen(StandardParameterDialogRecord& record, FSSpec* file) {
  Reply reply;
  return NavGetFile(nullptr, reply.out(), nullptr, serveDialog, isSettingsFile, nullptr, &record) == noErr &&
         reply.read('fss ', file);
}

bool chooseSettingsToSave(StandardParameterDialogRecord& record, ConstStr255Param prompt, MRStringRef name,
                          FSSpec* file) {
  NavDialogOptions options;
  NavGetDefaultDialogOptions(&options);
  // A Pascal string starts with its length byte, hence the + 1: a prompt of 5 characters copies 6
  // bytes.
  std::copy_n(prompt, prompt[0] + 1, options.message);
  Panel panel;
  Reply reply;
  // When saving, the selection is the folder and the file's name comes separately;
  // FSMakeFSSpecWithMRString joins the two.
  FSRef folder;
  if (NavCreatePutFileDialog(nullptr, &options, 0, 0, serveDialog, &record, panel.out()) != noErr ||
      NavDialogSetSaveFileName(panel, name) != noErr || NavDialogRun(panel) != noErr ||
      NavDialogGetReply(panel, reply.out()) != noErr || !reply.read('fsrf', &folder)) {
    return false;
  }
  const OSErr error = FSMakeFSSpecWithMRString(&folder, reply.name(), file);
  // A new file does not exist yet, so fnfErr is the usual answer here and the FSSpec is still
  // filled in.
  return error == noErr || error == fnfErr;
}
