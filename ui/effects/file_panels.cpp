// Choosing files with settings. The parameter dialog stays whole behind the panel.
#include <algorithm>

#include "host/file_panels.h"
#include "ui/effects/parameter_dialog.h"

namespace {

void serveDialog(NavMessage message, NavParameters* parameters, Word dialog) {
  if (message == navEvent && parameters->event)
    handleBehind(dialog.to<StandardParameterDialogRecord*>(), parameters->event);
}

class Reply {
 public:
  Reply() = default;
  ~Reply() { NavDisposeReply(&record_); }
  Reply(const Reply&) = delete;
  Reply& operator=(const Reply&) = delete;

  NavReplyRecord* out() { return &record_; }
  template <typename Item>
  bool read(OSType type, Item* item) const {
    VEDesc found{};
    const bool isThere = record_.isValid &&
                         VEGetNthDesc(&record_.selection, 1, type, nullptr, &found) == noErr &&
                         VEGetDescData(&found, item, sizeof *item) == noErr;
    VEDisposeDesc(&found);
    return isThere;
  }
  MRStringRef name() const { return record_.saveFileName; }

 private:
  NavReplyRecord record_{};
};

}  // namespace

bool chooseSettingsToOpen(StandardParameterDialogRecord& record, OSType type, FSSpec* file) {
  const NavTypeList list{0, 0, 1, {type}};
  OwnedHandle types;
  if (QRMemPtrToHand(&list, types.out(), sizeof list) != noErr) return false;
  Reply reply;
  const auto offered = reinterpret_cast<NavTypeListHandle>(types.operator Handle());
  return NavGetFile(nullptr, reply.out(), nullptr, serveDialog, nullptr, offered, &record) == noErr &&
         reply.read('fss ', file);
}

bool chooseSettingsToSave(StandardParameterDialogRecord& record, ConstStr255Param prompt, FSSpec* file) {
  NavDialogOptions options;
  NavGetDefaultDialogOptions(&options);
  std::copy_n(prompt, prompt[0] + 1, options.message);
  std::copy_n(file->name, file->name[0] + 1, options.savedFileName);
  Reply reply;
  FSRef folder;
  if (NavPutFile(nullptr, reply.out(), &options, serveDialog, 0, 0, &record) != noErr ||
      !reply.read('fsrf', &folder)) {
    return false;
  }
  const OSErr error = FSMakeFSSpecWithMRString(&folder, reply.name(), file);
  return error == noErr || error == fnfErr;
}
