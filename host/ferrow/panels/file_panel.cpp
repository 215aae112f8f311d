// The panel for opening and saving: the files of a folder in a list, a way up, and for saving a name.
#include "host/file_panels.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "host/dialogs.h"
#include "host/ferrow/controls/control.h"
#include "host/ferrow/dialogs/dialog.h"
#include "host/ferrow/theme/look.h"
#include "host/files/folder_names.h"
#include "host/lists.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/text.h"

namespace {

enum Item : std::int16_t {
  acceptItem = 1,
  cancelItem,
  listItem,
  upItem,
  folderItem,
  nameItem,
  messageItem,
  ownItems = 7
};

struct Entry {
  FSSpec spec;
  bool isFolder;
  std::string name;  // Halden Roman
};

// Which files the caller wants to see.
struct Wishes {
  std::vector<OSType> types;
  FileFilter filter = nullptr;             // true hides
  NavFilterProcedure navFilter = nullptr;  // true shows
  Word data{};
};

constexpr int width = 420, height = 330, customTop = height - 44;

FSRef folderAt(const char* path) {
  FSRef folder{};
  FSPathMakeRef(path, &folder, nullptr);
  return folder;
}
// Where the last panel ended.
FSRef& lastFolder() {
  static FSRef folder = folderAt(std::getenv("HOME") ? std::getenv("HOME") : "/");
  return folder;
}

std::u16string unitsOf(MRStringRef text) {
  std::u16string units(static_cast<std::size_t>(text ? MRStringGetLength(text) : 0), u'\0');
  if (text) MRStringGetCharacters(text, {0, static_cast<MRIndex>(units.size())}, units.data());
  return units;
}
std::string textOfControl(ControlRef control) {
  Str255 text{};
  GetDialogItemText(control, text);
  return textOf(text);
}

std::string pathOf(const FSRef& folder) {
  char path[1024] = "/";
  FSRefMakePath(&folder, path, sizeof path);
  return path;
}

// Also a link to one, which the item then leads to.
bool isFolder(FSRef* item) {
  bool isOne = false;
  return FSPathMakeRef(pathOf(*item).c_str(), item, &isOne) == noErr && isOne;
}

bool shows(const Wishes& wishes, const Entry& entry) {
  if (entry.isFolder) return true;
  FilewellInfo info{};
  FSpGetFInfo(&entry.spec, &info);
  if (!wishes.types.empty() &&
      std::find(wishes.types.begin(), wishes.types.end(), info.type) == wishes.types.end()) {
    return false;
  }
  if (wishes.filter) {
    CatalogRecord record{&entry.spec, entry.spec.volume, entry.spec.folder, {}, 0, info.type};
    std::memcpy(record.name, entry.spec.name, sizeof record.name);
    if (wishes.filter(&record)) return false;
  }
  if (!wishes.navFilter) return true;
  VEDesc item{};
  const NavFileInfo file{false, info.type, info.creator};
  VECreateDesc('fss ', &entry.spec, sizeof entry.spec, &item);
  const bool isWanted = wishes.navFilter(&item, &file, wishes.data, 0);
  VEDisposeDesc(&item);
  return isWanted;
}

std::vector<Entry> entriesOf(const FSRef& folder, const Wishes& wishes) {
  std::vector<Entry> entries;
  const std::string path = pathOf(folder);
  FolderNames names(path);
  while (const char* const name = names.next()) {
    if (name[0] == '.') continue;
    Entry entry{};
    FSRef item;
    FSCatalogInfo info;
    const std::string whole = path + (path.ends_with('/') ? "" : "/") + name;
    if (FSPathMakeRef(whole.c_str(), &item, &entry.isFolder) != noErr ||
        FSGetCatalogInfo(&item, 0, &info, nullptr, &entry.spec, nullptr) != noErr) {
      continue;
    }
    entry.name = textOf(entry.spec.name);
    if (shows(wishes, entry)) entries.push_back(std::move(entry));
  }
  std::sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) {
    return RelString(a.spec.name, b.spec.name, false, true) < 0;
  });
  return entries;
}

}  // namespace

struct OpaqueNavDialog {
  bool saves;
  NavDialogOptions options;
  Wishes wishes;
  NavEventProcedure event = nullptr;
  Word data{};
  DialogRef dialog = nullptr;
  ListHandle list = nullptr;
  FSRef folder{};
  std::vector<Entry> entries;
  NavUserAction action = navCancelled;
  Rect custom{};
  FSSpec chosen{};
  bool isReplacing = false;
  Owned<MRStringRef> name;
  // What the caller proposes, and how the field shows it, which has only Halden Roman.
  bool takesAnyName = false;
  std::u16string proposed;
  std::string shown;
  TypeSelectRecord typed{};

  ~OpaqueNavDialog() { close(); }
  OSErr make();
  OSErr run();
  void serve();
  void close();
  void goTo(const FSRef& place);
  void tellOwner(NavMessage message, EventRecord* record = nullptr);
  // False: the panel stays open.
  bool accept();
  OSErr find(FSRef* existing);
  void openSelected();
  void selectTyped();
  void propose(MRStringRef name);
  std::u16string typedName() const;
};

namespace {

OpaqueNavDialog* running = nullptr;

class Running {
 public:
  explicit Running(OpaqueNavDialog& panel) : outer_(std::exchange(running, &panel)) {}
  ~Running() { running = outer_; }
  Running(const Running&) = delete;
  Running& operator=(const Running&) = delete;

 private:
  OpaqueNavDialog* const outer_;
};

void drawList(DialogPtr, std::int16_t) {
  if (!running || !running->list) return;
  Rect view;
  GetListViewBounds(running->list, &view);
  DrawThemeListBoxFrame(&view, themeActive);
  LUpdate(nullptr, running->list);
}

bool nameOfEntry(std::int16_t item, Word panel, std::int16_t* script, ConstStr255Param* name) {
  *script = 0;
  *name = panel.to<OpaqueNavDialog*>()->entries[static_cast<std::size_t>(item - 1)].spec.name;
  return true;
}

// The list takes its own clicks, and what is typed where no name is asked for; the rest is as in every
// dialog.
bool filterEvents(DialogRef dialog, EventRecord* event, std::int16_t* item) {
  OpaqueNavDialog& panel = *running;
  const bool isDrawing = event->what == eventUpdate || event->what == eventActivate;
  if (isDrawing && event->message.to<WindowRef>() != GetDialogWindow(dialog))
    panel.tellOwner(navEvent, event);
  if (event->what == eventMouseDown) {
    Point local = event->where;
    CGrafPtr port;
    GetPort(&port);
    SetPort(GetDialogPort(dialog));
    GlobalToLocal(&local);
    SetPort(port);
    Rect view;
    GetListViewBounds(panel.list, &view);
    view.right = at(view.right + 15);
    if (PtInRect(local, &view)) {
      const bool isDouble = LClick(local, event->modifiers, panel.list);
      *item = isDouble ? std::int16_t{acceptItem} : std::int16_t{listItem};
      return true;
    }
    if (PtInRect(local, &panel.custom)) {
      panel.tellOwner(navEvent, event);
      *item = 0;
      return false;
    }
  }
  if (!panel.saves && TypeSelectNewKey(event, &panel.typed)) {
    panel.selectTyped();
    *item = listItem;
    return true;
  }
  return StdFilterProc(dialog, event, item);
}

Rect rectOf(int top, int left, int bottom, int right) { return {at(top), at(left), at(bottom), at(right)}; }

}  // namespace

void OpaqueNavDialog::tellOwner(NavMessage message, EventRecord* record) {
  if (!event) return;
  NavParameters parameters{this, GetDialogWindow(dialog), custom, record, action};
  event(message, &parameters, data);
  if (message == navCustomizeEvent) custom = parameters.customRect;
}

OSErr OpaqueNavDialog::make() {
  if (!canUserAnswer()) return userCanceledErr;
  custom = rectOf(customTop, 20, customTop, width - 20);
  tellOwner(navCustomizeEvent);
  const int more = std::max(custom.bottom - custom.top, 0), bottom = height + more;
  const Big<std::int16_t> noItems = -1;
  Handle items = nullptr;
  QRMemPtrToHand(&noItems, &items, sizeof noItems);
  const Rect bounds = rectOf(0, 0, bottom, width);
  const ConstStr255Param title =
      options.windowTitle[0] ? options.windowTitle : ConstStr255Param(saves ? "\4Save" : "\4Open");
  dialog = NewFeaturesDialog(nullptr, &bounds, title, false, movableModalDialogDefinition, inFrontOfAll,
                             false, {}, items, dialogIsMovableModal);
  if (!dialog) return memFullErr;
  const auto add = [&](std::int16_t kind, const Rect& rect, const std::string& text) {
    if (InsertDialogItem(dialog, CountDITL(dialog), kind, nullptr, &rect) != noErr) throw std::bad_alloc();
    ControlRef control = nullptr;
    GetDialogItemAsControl(dialog, CountDITL(dialog), &control);
    Str255 label;
    copyText(text, label);
    SetControlTitle(control, label);
  };
  const int listTop = saves ? 92 : 66;
  add(buttonItem, rectOf(bottom - 34, width - 100, bottom - 12, width - 20), saves ? "Save" : "Open");
  add(buttonItem, rectOf(bottom - 34, width - 190, bottom - 12, width - 110), "Cancel");
  add(userItem, rectOf(listTop, 20, customTop - 10, width - 20), "");
  add(buttonItem, rectOf(listTop - 28, width - 100, listTop - 8, width - 20), "Up");
  add(staticTextItem | disabledItem, rectOf(listTop - 24, 20, listTop - 8, width - 110), "");
  add(saves ? editTextItem : staticTextItem, rectOf(36, 20, saves ? 56 : 36, width - 20), "");
  add(staticTextItem | disabledItem, rectOf(12, 20, 30, width - 20), textOf(options.message));
  SetDialogItemDrawProc(dialog, listItem, drawList);
  SetDialogDefaultItem(dialog, acceptItem);
  SetDialogCancelItem(dialog, cancelItem);
  const Rect view = rectOf(listTop + 1, 21, customTop - 11, width - 21 - 15), cells = rectOf(0, 0, 0, 1);
  const OSErr error = CreateCustomList(&view, &cells, {0, 0}, nullptr, GetDialogWindow(dialog), false, false,
                                       false, true, &list);
  if (error != noErr) return error;
  SetListSelectionFlags(list, oneCellOnly);
  if (saves)
    propose(Owned<MRStringRef>(MRStringCreateWithPString(nullptr, options.savedFileName, encodingRoman)));
  goTo(folder);
  RepositionWindow(GetDialogWindow(dialog), nullptr, centerOnMainScreen);
  return noErr;
}

void OpaqueNavDialog::goTo(const FSRef& place) {
  folder = place;
  entries = entriesOf(place, wishes);
  LSetDrawingMode(false, list);
  LDelRow(0, 0, list);
  LAddRow(at(static_cast<int>(entries.size())), 0, list);
  for (std::size_t i = 0; i < entries.size(); ++i) {
    const std::string name = entries[i].name + (entries[i].isFolder ? " /" : "");
    LSetCell(name.data(), at(static_cast<int>(name.size())), {at(static_cast<int>(i)), 0}, list);
  }
  LSetDrawingMode(IsWindowVisible(GetDialogWindow(dialog)), list);
  const Owned<MRStringRef> path(MRStringCreateWithCString(nullptr, pathOf(place).c_str(), encodingUTF8));
  ControlRef control = nullptr;
  if (GetDialogItemAsControl(dialog, folderItem, &control) == noErr)
    SetControlTitleWithMRString(control, path.get());
}

void OpaqueNavDialog::propose(MRStringRef text) {
  ControlRef control = nullptr;
  if (GetDialogItemAsControl(dialog, nameItem, &control) != noErr) return;
  SetControlTitleWithMRString(control, text);
  proposed = unitsOf(text);
  shown = textOfControl(control);
  SelectDialogItemText(dialog, nameItem, 0, INT16_MAX);
}

// What the user leaves of the proposed name keeps the characters that the field cannot show.
std::u16string OpaqueNavDialog::typedName() const {
  ControlRef control = nullptr;
  if (GetDialogItemAsControl(dialog, nameItem, &control) != noErr) return {};
  const std::string typedText = textOfControl(control);
  if (typedText == shown) return proposed;
  const Owned<MRStringRef> all(MRStringCreateWithBytes(
      nullptr, typedText.data(), static_cast<MRIndex>(typedText.size()), encodingRoman, false));
  if (!all) throw std::bad_alloc();
  std::u16string wanted = unitsOf(all);
  if (proposed.size() != shown.size()) return wanted;
  const std::size_t most = std::min(shown.size(), typedText.size());
  std::size_t before = 0, behind = 0;
  while (before < most && shown[before] == typedText[before]) ++before;
  while (behind < most - before &&
         shown[shown.size() - behind - 1] == typedText[typedText.size() - behind - 1])
    ++behind;
  std::copy_n(proposed.begin(), before, wanted.begin());
  std::copy_n(proposed.rbegin(), behind, wanted.rbegin());
  return wanted;
}

void OpaqueNavDialog::openSelected() {
  Cell cell{0, 0};
  if (!LGetSelect(true, &cell, list)) return;
  const Entry& entry = entries[static_cast<std::size_t>(cell.v)];
  FSRef item;
  if (entry.isFolder && FSpMakeFSRef(&entry.spec, &item) == noErr) goTo(item);
}

void OpaqueNavDialog::selectTyped() {
  const auto count = static_cast<std::int16_t>(entries.size());
  const std::int16_t found = TypeSelectFindItem(&typed, count, 0, nameOfEntry, this);
  if (found == 0) return;
  for (Cell cell{0, 0}; LGetSelect(true, &cell, list);) LSetSelect(false, cell, list);
  LSetSelect(true, {at(found - 1), 0}, list);
  LAutoScroll(list);
}

bool OpaqueNavDialog::accept() {
  Cell cell{0, 0};
  const bool isSelected = LGetSelect(true, &cell, list);
  if (isSelected && entries[static_cast<std::size_t>(cell.v)].isFolder) {
    openSelected();
    return false;
  }
  if (!saves) {
    if (!isSelected) return false;
    chosen = entries[static_cast<std::size_t>(cell.v)].spec;
    return true;
  }
  const std::u16string wanted = typedName();
  name.reset(MRStringCreateWithCharacters(nullptr, wanted.data(), static_cast<MRIndex>(wanted.size())));
  FSRef existing;
  // A name leads into no other folder.
  const bool isName = !wanted.empty() && wanted.find_first_of(u":/") == wanted.npos;
  const OSErr found = isName ? find(&existing) : OSErr{bdNamErr};
  isReplacing = found == noErr;
  if (found == fnfErr) return true;
  if (!isReplacing) {
    SysBeep(1);
    return false;
  }
  if (isFolder(&existing)) {
    goTo(existing);
    return false;
  }
  Str255 question;
  copyText("\x93" + romanText(name) + "\x94 exists already. Do you want to replace it?", question);
  const AlertButtons buttons{ConstStr255Param("\7Replace"), ConstStr255Param("\6Cancel"), nullptr};
  std::int16_t hit = 0;
  StandardAlert(cautionAlert, question, nullptr, &buttons, &hit);
  return hit == 1;
}

// What has the wanted name already.
OSErr OpaqueNavDialog::find(FSRef* existing) {
  if (takesAnyName) {
    const std::u16string units = unitsOf(name);
    return FSMakeFSRefUnicode(&folder, units.size(), units.data(), 0, existing);
  }
  FSCatalogInfo info;
  Str63 text{};
  if (!MRStringGetPString(name, text, sizeof text, encodingRoman)) return bdNamErr;
  if (FSGetCatalogInfo(&folder, 0, &info, nullptr, nullptr, nullptr) != noErr) return dirNFErr;
  const OSErr error = FSMakeFSSpec(info.volume, info.node, text, &chosen);
  return error == noErr ? FSpMakeFSRef(&chosen, existing) : error;
}

// Until the user has chosen or given up.
void OpaqueNavDialog::serve() {
  const Running now(*this);
  ShowWindow(GetDialogWindow(dialog));
  LSetDrawingMode(true, list);
  tellOwner(navStartEvent);
  action = navCancelled;
  for (;;) {
    std::int16_t item = 0;
    ModalDialog(filterEvents, &item);
    if (item == 0 || item == cancelItem) break;
    if (item == upItem) {
      FSRef parent{};
      if (FSGetCatalogInfo(&folder, 0, nullptr, nullptr, nullptr, &parent) == noErr &&
          !pathOf(parent).empty())
        goTo(parent);
    } else if (item > ownItems) {
      EventRecord hit{};
      hit.message = std::int32_t{item};
      tellOwner(navEvent, &hit);
    } else if (item == acceptItem && accept()) {
      action = saves ? navSaved : navOpened;
      break;
    }
  }
  if (action != navCancelled) lastFolder() = folder;
  tellOwner(navUserActionEvent);
  tellOwner(navTerminateEvent);
}

OSErr OpaqueNavDialog::run() {
  serve();
  HideWindow(GetDialogWindow(dialog));
  return action == navCancelled ? userCanceledErr : OSErr{noErr};
}

void OpaqueNavDialog::close() {
  // The windows behind may lack the memory to draw what was covered.
  withoutExceptions([&] { LDispose(std::exchange(list, nullptr)); });
  withoutExceptions([&] { DisposeDialog(std::exchange(dialog, nullptr)); });
}

namespace {

std::unique_ptr<OpaqueNavDialog> newPanel(bool saves, const NavDialogOptions* options) {
  auto panel = std::make_unique<OpaqueNavDialog>();
  panel->saves = saves;
  if (options) {
    panel->options = *options;
  } else {
    NavGetDefaultDialogOptions(&panel->options);
  }
  panel->folder = lastFolder();
  return panel;
}

OSErr reply(OpaqueNavDialog& panel, NavReplyRecord* reply) {
  *reply = {};
  reply->selection.type = 'null';
  if (panel.action == navCancelled) return userCanceledErr;
  VEDesc item{};
  OSErr error = VECreateList(&reply->selection);
  if (error == noErr)
    error = panel.saves ? VECreateDesc('fsrf', &panel.folder, sizeof panel.folder, &item)
                        : VECreateDesc('fss ', &panel.chosen, sizeof panel.chosen, &item);
  if (error == noErr) error = VEPutDesc(&reply->selection, 0, &item);
  VEDisposeDesc(&item);
  reply->isValid = error == noErr;
  reply->isReplacing = panel.isReplacing;
  reply->saveFileName = panel.saves ? MRRetain(panel.name.get()) : nullptr;
  return error;
}

OSErr runOnce(OpaqueNavDialog& panel, NavReplyRecord* out) {
  OSErr error = panel.make();
  if (error == noErr) error = panel.run();
  panel.close();
  const OSErr replied = out ? reply(panel, out) : OSErr{noErr};
  return error == noErr ? replied : error;
}

void goToLocation(OpaqueNavDialog& panel, const VEDesc* location) {
  FSSpec spec;
  if (!location || VEGetDescDataSize(location) < static_cast<Size>(sizeof spec)) return;
  if (location->type == 'fsrf') {
    VEGetDescData(location, &panel.folder, sizeof panel.folder);
  } else if (location->type == 'fss ') {
    VEGetDescData(location, &spec, sizeof spec);
    FSpMakeFSRef(&spec, &panel.folder);
  }
}

}  // namespace

bool ChooseFileToOpen(std::int16_t typeCount, const OSType* types, FileFilter filter, FSSpec* file) {
  return withoutExceptions([&]() -> bool {
    const auto panel = newPanel(false, nullptr);
    if (typeCount > 0) panel->wishes.types.assign(types, types + typeCount);
    panel->wishes.filter = filter;
    if (runOnce(*panel, nullptr) != noErr) return false;
    *file = panel->chosen;
    return true;
  });
}
bool ChooseFileToSave(ConstStr255Param message, FSSpec* file) {
  return withoutExceptions([&]() -> bool {
    const auto panel = newPanel(true, nullptr);
    copyText(textOf(message), panel->options.message);
    copyText(textOf(file->name), panel->options.savedFileName);
    if (runOnce(*panel, nullptr) != noErr) return false;
    *file = panel->chosen;
    return true;
  });
}

OSErr NavGetDefaultDialogOptions(NavDialogOptions* options) {
  *options = {};
  options->flags = navDefaultOptions;
  options->location = {-1, -1};
  return noErr;
}
OSErr NavDisposeReply(NavReplyRecord* reply) {
  VEDisposeDesc(&reply->selection);
  if (reply->saveFileName) MRRelease(reply->saveFileName);
  *reply = {};
  return noErr;
}
OSErr NavCompleteSave(NavReplyRecord*, std::uint32_t) { return noErr; }

OSErr NavGetFile(const VEDesc* location, NavReplyRecord* reply, const NavDialogOptions* options,
                 NavEventProcedure event, NavFilterProcedure filter, NavTypeListHandle types, Word data) {
  return withoutExceptions([&] {
    const auto panel = newPanel(false, options);
    for (std::int16_t i = 0; types && *types && i < (*types)->count; ++i)
      panel->wishes.types.push_back((*types)->types[i]);
    panel->wishes.navFilter = filter;
    panel->wishes.data = panel->data = data;
    panel->event = event;
    goToLocation(*panel, location);
    return runOnce(*panel, reply);
  });
}
OSErr NavPutFile(const VEDesc* location, NavReplyRecord* reply, const NavDialogOptions* options,
                 NavEventProcedure event, OSType, OSType, Word data) {
  return withoutExceptions([&] {
    const auto panel = newPanel(true, options);
    panel->event = event;
    panel->data = data;
    goToLocation(*panel, location);
    return runOnce(*panel, reply);
  });
}

OSErr NavCreatePutFileDialog(const VEDesc* location, const NavDialogOptions* options, OSType, OSType,
                             NavEventProcedure event, Word data, NavDialogRef* out) {
  return withoutExceptions([&]() -> OSErr {
    *out = nullptr;
    auto panel = newPanel(true, options);
    panel->takesAnyName = true;
    goToLocation(*panel, location);
    panel->event = event;
    panel->data = data;
    if (const OSErr error = panel->make()) return error;
    *out = panel.release();
    return noErr;
  });
}
OSErr NavDialogRun(NavDialogRef panel) {
  return withoutExceptions([&] { return panel->run(); });
}
NavUserAction NavDialogGetUserAction(NavDialogRef panel) { return panel->action; }
OSErr NavDialogGetReply(NavDialogRef panel, NavReplyRecord* out) { return reply(*panel, out); }
void NavDialogDispose(NavDialogRef panel) { delete panel; }
MRStringRef NavDialogGetSaveFileName(NavDialogRef panel) {
  return withoutExceptions([&] {
    const std::u16string typed = panel->typedName();
    panel->name.reset(
        MRStringCreateWithCharacters(nullptr, typed.data(), static_cast<MRIndex>(typed.size())));
    return panel->name.get();
  });
}
OSErr NavDialogSetSaveFileName(NavDialogRef panel, MRStringRef name) {
  return withoutExceptions([&]() -> OSErr {
    if (!name) return paramErr;
    panel->propose(name);
    return noErr;
  });
}

OSErr NavAddControlList(NavDialogRef panel, Handle items) {
  return withoutExceptions([&] {
    addItems(*panel->dialog, items, panel->custom.top, panel->custom.left);
    return noErr;
  });
}
std::int16_t NavGetFirstControlID(NavDialogRef) { return ownItems; }
