/*
 * Shows the modal panel in which a user picks a file to open, or a folder and name to save under.
 * First make builds the dialog, its items and the list; then run shows it and serve loops until
 * the user accepts or cancels, or close removes the dialog. Events pass through filter to
 * takeEvent, which handles clicks and keys for the list itself and leaves the others to the
 * standard filter. The owner's procedure is called in between and may dispose of the panel, so
 * panels are shared objects, looked up in allPanels by address or dialog.
 */
#include "host/ferrow/panels/file_panel.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

#include "host/ferrow/controls/control.h"
#include "host/ferrow/dialogs/dialog.h"
#include "host/ferrow/input.h"
#include "host/ferrow/theme/look.h"
#include "host/files/specs.h"
#include "host/lasting.h"
#include "host/memory.h"
#include "host/mirel/string.h"
#include "host/mirel/strings/name_order.h"
#include "host/pascal_text.h"
#include "host/same_letters.h"
#include "host/text.h"

namespace {

// Dialog items are numbered from 1 in the order in which addItems appends them, so the two orders
// must change together.
enum Item : std::int16_t { acceptItem = 1, cancelItem, listItem, upItem, folderItem, nameItem, messageItem };
// Numbers above this one belong to the program; serve tells them apart by it.
static_assert(messageItem == OpaqueNavDialog::ownItems);

// customTop is 330 - 44 = 286: the list ends 10 above it, the program's area begins there, and the
// buttons move down by the height of that area.
constexpr int width = 420, height = 330, margin = 20, customTop = height - 44, barWidth = 15;

// For the main thread.
std::vector<OpaqueNavDialog*>& allPanels() {
  // The pointers own nothing; the constructor adds them and the destructor takes them out.
  static Lasting<std::vector<OpaqueNavDialog*>> all;
  return *all;
}
std::shared_ptr<OpaqueNavDialog> panelOf(DialogRef dialog) {
  const auto found = std::ranges::find(allPanels(), dialog, &OpaqueNavDialog::dialog);
  return found == allPanels().end() ? nullptr : (**found).shared_from_this();
}

// The entry that a key leads to from this one, -1 where none is chosen yet.
std::optional<int> entryAfter(char key, int now, int page, int count) {
  enum : char { home = 1, end = 4, pageUp = 11, pageDown = 12, up = 30, down = 31 };
  // The answer may lie outside the list, and chooseByKey clamps it: page up from 2 by 5 gives -3,
  // which becomes 0. With none chosen, now is -1, so down leads to 0 and up to the last.
  switch (key) {
    case home:
      return 0;
    case end:
      return count - 1;
    case pageUp:
      return now - page;
    case pageDown:
      return now + page;
    case up:
      return now < 0 ? count - 1 : now - 1;
    case down:
      return now + 1;
    default:
      return std::nullopt;
  }
}

// Into another folder.
bool leadsElsewhere(MRStringRef name) { return unitsOf(name).find_first_of(u":/") != std::u16string::npos; }

}  // namespace

// The address is compared before it is followed, so a null or disposed reference gives nullptr.
// The result keeps the panel alive for as long as the caller holds it.
std::shared_ptr<OpaqueNavDialog> findPanel(NavDialogRef panel) {
  return std::ranges::count(allPanels(), panel) ? panel->shared_from_this() : nullptr;
}

FSRef& lastFolder() {
  // Worked out once, at the first call. After that serve writes each accepted folder through the
  // returned reference.
  static FSRef folder = [] {
    const char* const home = std::getenv("HOME");
    FSRef first{};
    FSPathMakeRef(home ? home : "/", &first, nullptr);
    return first;
  }();
  return folder;
}

OpaqueNavDialog::OpaqueNavDialog(const PanelRequest& request)
    : request_(request), owner_(request.event), folder_(request.folder) {
  allPanels().push_back(this);
}
OpaqueNavDialog::~OpaqueNavDialog() {
  close();
  std::erase(allPanels(), this);
}

// May be called again, and from within the owner's procedure while serve is looping: each field is
// emptied before its object is disposed of, and an empty dialog_ ends the loop.
void OpaqueNavDialog::close() {
  // From here on tellOwner does nothing, so the program hears no more of this panel.
  owner_ = nullptr;
  // The windows behind may lack the memory to draw what was covered.
  withoutExceptions([&] { LDispose(std::exchange(list_, nullptr)); });
  // The list lives in the window of the dialog and so goes before it. Each has its own guard, so
  // that trouble with the list does not keep the dialog open.
  withoutExceptions([&] { DisposeDialog(std::exchange(dialog_, nullptr)); });
}

void OpaqueNavDialog::tellOwner(NavMessage message, EventRecord* record) {
  if (!owner_) return;
  NavParameters parameters{this, GetDialogWindow(dialog_), custom_, record, action_};
  owner_(message, &parameters, request_.data);
  // Only this message lets the owner change the area; what it writes at other times is dropped.
  if (message == navCustomizeEvent) custom_ = parameters.customRect;
}

// --- Making it

OSErr OpaqueNavDialog::make() {
  if (!canUserAnswer()) return userCanceledErr;
  // The owner is offered a strip of no height at 286, from 20 to 400, and may make it taller. This
  // must come before the dialog is made, as its size depends on the answer.
  custom_ = rectOf(customTop, margin, customTop, width - margin);
  tellOwner(navCustomizeEvent);
  // An area 100 high makes the dialog 330 + 100 = 430 high; a negative height counts as 0. With a
  // message and a name field the list starts at 40 + 26 + 26 = 92.
  const int bottom = height + std::max(custom_.bottom - custom_.top, 0),
            listTop = 40 + messageHeight() + (request_.saves ? 26 : 0);
  OSErr error = makeDialog(bottom);
  if (error != noErr) return error;
  addItems(bottom, listTop);
  error = makeList(listTop);
  if (error != noErr) return error;
  if (request_.saves) {
    const std::u16string name = textForUsers(charactersOf(request_.options.savedFileName));
    propose(Owned<MRStringRef>(
        MRStringCreateWithCharacters(nullptr, name.data(), static_cast<MRIndex>(name.size()))));
  }
  // Needs both the list and the folder item, so it comes after makeList.
  goTo(folder_);
  placeWhereUserIs(dialog_, centerOnParentScreen, centerOnMainScreen);
  return noErr;
}

// The first byte is the length of the message, so 0 means there is none and no room is kept.
int OpaqueNavDialog::messageHeight() const { return request_.options.message[0] ? 26 : 0; }

OSErr OpaqueNavDialog::makeDialog(int bottom) {
  // An item list begins with its count less one, so -1 is a list without items; addItems fills it.
  const Big<std::int16_t> noItems = -1;
  Handle items = nullptr;
  QRMemPtrToHand(&noItems, &items, sizeof noItems);
  const Rect bounds = rectOf(0, 0, bottom, width);
  const ConstStr255Param own = ConstStr255Param(request_.saves ? "\4Save" : "\4Open"),
                         wanted = request_.options.windowTitle;
  // The dialog is made hidden and serve shows it, so the user does not see it being put together.
  dialog_ = NewFeaturesDialog(nullptr, &bounds, wanted[0] ? wanted : own, false, movableModalDialogDefinition,
                              inFrontOfAll, false, {}, items, dialogIsMovableModal);
  return dialog_ ? OSErr{noErr} : memFullErr;
}

void OpaqueNavDialog::addItem(std::int16_t kind, const Rect& place, const std::string& title) {
  // The count before inserting, so the new item has the number last + 1.
  const std::int16_t last = CountDITL(dialog_);
  if (InsertDialogItem(dialog_, last, kind, nullptr, &place) != noErr) throw std::bad_alloc();
  Str255 text;
  copyText(title, text);
  SetControlTitle(control(cut(last + 1)), text);
}

// The order of these calls gives the items their numbers in Item. Places reckoned from bottom move
// with the program's area, those from listTop with the message and the name field.
void OpaqueNavDialog::addItems(int bottom, int listTop) {
  constexpr int right = width - margin;
  const bool saves = request_.saves;
  addItem(buttonItem, rectOf(bottom - 34, right - 80, bottom - 12, right), saves ? "Save" : "Open");
  addItem(buttonItem, rectOf(bottom - 34, right - 170, bottom - 12, right - 90), "Cancel");
  addItem(userItem, rectOf(listTop, margin, customTop - 10, right), "");
  addItem(buttonItem, rectOf(listTop - 28, right - 80, listTop - 8, right), "Up");
  addItem(userItem | disabledItem, rectOf(listTop - 24, margin, listTop - 8, right - 90), "");
  // When opening, this is an empty text of no height, from 10 to 10 without a message. It holds
  // the place of the name field, so that the message is item 7 in both kinds of panel.
  addItem(saves ? editTextItem : staticTextItem,
          rectOf(10 + messageHeight(), margin, messageHeight() + (saves ? 30 : 10), right), "");
  addItem(staticTextItem | disabledItem, rectOf(12, margin, 30, right), textOf(request_.options.message));
  SetDialogDefaultItem(dialog_, acceptItem);
  SetDialogCancelItem(dialog_, cancelItem);
}

OSErr OpaqueNavDialog::makeList(int listTop) {
  // One less on each side leaves room for the frame, and 15 more on the right for the scroll bar:
  // the right edge is 420 - 20 - 1 - 15 = 384.
  const Rect view = rectOf(listTop + 1, margin + 1, customTop - 11, width - margin - 1 - barWidth);
  // One column and no rows yet; goTo adds a row for each entry.
  constexpr Rect cells{0, 0, 0, 1};
  constexpr ListDefinition look{drawEntry};
  const OSErr error = CreateCustomList(&view, &cells, {0, 0}, &look, GetDialogWindow(dialog_), false, false,
                                       false, true, &list_);
  if (error != noErr) return error;
  // drawEntry gets only the list, and finds the panel again through this.
  SetListRefCon(list_, this);
  SetListSelectionFlags(list_, oneCellOnly);
  SetDialogItemDrawProc(dialog_, listItem, drawList);
  SetDialogItemDrawProc(dialog_, folderItem, drawFolder);
  return InstallEventHandler(GetControlEventTarget(control(listItem)), changeListFocus, controlSetFocusPart,
                             this, nullptr);
}

ControlRef OpaqueNavDialog::control(std::int16_t item) const {
  ControlRef found = nullptr;
  GetDialogItemAsControl(dialog_, item, &found);
  return found;
}

// --- Folders and names

void OpaqueNavDialog::goTo(const FSRef& place) {
  folder_ = place;
  // Replaced before the rows, since drawEntry looks up a row's entry by its number. Pointers from
  // selected are void from here on.
  entries_ = entriesOf(place, request_.wanted);
  LSetDrawingMode(false, list_);
  // A count of 0 removes all rows.
  LDelRow(0, 0, list_);
  LAddRow(cut(static_cast<int>(entries_.size())), 0, list_);
  // While the panel is still hidden, drawing stays off, and serve turns it on.
  LSetDrawingMode(IsWindowVisible(GetDialogWindow(dialog_)), list_);
  DrawOneControl(control(folderItem));
}

void OpaqueNavDialog::goUp() {
  FSRef parent{};
  const OSErr error = FSGetCatalogInfo(&folder_, 0, nullptr, nullptr, nullptr, &parent);
  // At the top there is no parent with a path, and the panel stays where it is.
  if (error == noErr && !pathOf(parent).empty()) goTo(parent);
}

// Who types another name keeps the ending, by which programs know what is in the file.
static MRIndex lengthWithoutEnding(MRStringRef name) {
  const MRIndex length = MRStringGetLength(name);
  constexpr MRIndex longestEnding = 5;
  // "report.txt" gives 6, the place of the dot. An ending of more than 5 units does not count, so
  // "notes.backup" gives its full 12; nor does a dot at the very start, or one with a space behind
  // it, as in "Mr. Fox".
  for (MRIndex i = length - 1; i > 0 && length - i <= longestEnding + 1; --i) {
    const UniChar unit = MRStringGetCharacterAtIndex(name, i);
    if (unit == '.') return i;
    if (unit == ' ') break;
  }
  return length;
}

void OpaqueNavDialog::propose(MRStringRef name) {
  const ControlRef field = control(nameItem);
  if (!field) return;
  SetControlTitleWithMRString(field, name);
  UXViewRef focus = nullptr;
  GetKeyboardFocus(GetDialogWindow(dialog_), &focus);
  // Who has come to another part of the panel by keys goes on there.
  if (!focus || focus == field) SelectDialogItemText(dialog_, nameItem, 0, cut(lengthWithoutEnding(name)));
}

// Whoever chooses a file while he saves means to replace it, or begins with its name.
void OpaqueNavDialog::proposeSelected() {
  // A selected folder leaves the typed name alone, so the user can look through folders and keep
  // it.
  const FolderEntry* const entry = selected();
  if (request_.saves && entry && !entry->isFolder) propose(entry->name);
}

MRStringRef OpaqueNavDialog::nameInField() {
  const auto field = stateOf(control(nameItem));
  const std::u16string units = field ? field->title : std::u16string();
  // name_ owns what is returned, and each call replaces it. The later messages to the user read
  // name_, so they show the name last taken from the field.
  name_.reset(MRStringCreateWithCharacters(nullptr, units.data(), static_cast<MRIndex>(units.size())));
  return name_.get();
}

// --- The list

const FolderEntry* OpaqueNavDialog::selected() const {
  // Starts at the first row and finds the first selected one. The pointer leads into entries_ and
  // holds only until goTo.
  Cell cell{0, 0};
  const bool isOne = LGetSelect(true, &cell, list_) && static_cast<std::size_t>(cell.v) < entries_.size();
  return isOne ? &entries_[static_cast<std::size_t>(cell.v)] : nullptr;
}

void OpaqueNavDialog::select(int entry) {
  // Each row found is deselected, so the search goes on to the next and ends when none is left.
  for (Cell cell{0, 0}; LGetSelect(true, &cell, list_);) LSetSelect(false, cell, list_);
  LSetSelect(true, {cut(entry), 0}, list_);
  LAutoScroll(list_);
}

void OpaqueNavDialog::drawList(DialogPtr dialog, std::int16_t) {
  const auto panel = panelOf(dialog);
  // A drawing call may come while the panel is without its list.
  if (!panel || !panel->list_) return;
  Rect view;
  GetListViewBounds(panel->list_, &view);
  DrawThemeListBoxFrame(&view, themeActive);
  if (panel->listHasFocus_) frame(inset(view, -1), accent);
  LUpdate(nullptr, panel->list_);
}

void OpaqueNavDialog::drawFolder(DialogPtr dialog, std::int16_t item) {
  const auto panel = panelOf(dialog);
  if (!panel) return;
  Rect place;
  GetDialogItem(dialog, item, nullptr, nullptr, &place);
  EraseRect(&place);
  const Owned<MRStringRef> path(
      MRStringCreateWithCString(nullptr, pathOf(panel->folder_).c_str(), encodingUTF8));
  // The folder's own name is at its end.
  drawLine(place, shortened(unitsOf(path), place.right - place.left, true), -1, ink);
}

void OpaqueNavDialog::drawEntry(std::int16_t message, bool isSelected, Rect* rect, Cell cell, std::int16_t,
                                std::int16_t, ListHandle list) {
  const auto panel = message == drawCell ? findPanel(GetListRefCon(list).to<NavDialogRef>()) : nullptr;
  // The number of a row is checked, as rows and entries are not replaced in one step.
  if (!panel || static_cast<std::size_t>(cell.v) >= panel->entries_.size()) return;
  const FolderEntry& entry = panel->entries_[static_cast<std::size_t>(cell.v)];
  fill(*rect, isSelected ? selection : paper);
  drawLine({rect->top, cut(rect->left + 4), rect->bottom, cut(rect->right - 2)},
           unitsOf(entry.name) + (entry.isFolder ? u" /" : u""), -1, ink);
}

// The list takes the focus like a text.
OSErr OpaqueNavDialog::changeListFocus(EventHandlerCallRef, EventRef event, Word data) {
  const auto panel = data.to<OpaqueNavDialog*>();
  std::int16_t part = focusNone;
  GetEventParameter(event, partParameter, controlPartType, sizeof part, &part);
  // A part above 0 gives the list the focus and focusNone takes it away. Other values ask for a
  // step to the next or previous part: the list takes the focus if it lacks it and gives it up if
  // it has it.
  panel->listHasFocus_ = part > 0 || (part != focusNone && !panel->listHasFocus_);
  part = panel->listHasFocus_ ? std::int16_t{1} : std::int16_t{focusNone};
  // The caller reads from the event which part has the focus now, so the answer must be written
  // back.
  SetEventParameter(event, partParameter, controlPartType, sizeof part, &part);
  DrawOneControl(panel->control(listItem));
  return noErr;
}

bool OpaqueNavDialog::listHasKeys() const {
  UXViewRef focus = nullptr;
  GetKeyboardFocus(GetDialogWindow(dialog_), &focus);
  // With the focus in the name field, keys belong to the text and not to the list.
  return !focus || listHasFocus_;
}

bool OpaqueNavDialog::chooseByKey(const EventRecord& event) {
  if (event.what != eventKeyDown && event.what != eventAutoKey) return false;
  Cell now{0, 0}, size;
  Rect view;
  GetListViewBounds(list_, &view);
  GetListCellSize(list_, &size);
  // One row less than fits, so that a row stays in sight after a page: 234 high with rows of 18
  // gives 13 - 1 = 12. It is at least 1, and a row height of 0 does not divide.
  const int page = std::max((view.bottom - view.top) / std::max<int>(size.v, 1) - 1, 1);
  const int count = static_cast<int>(entries_.size());
  const auto entry = entryAfter(static_cast<char>(event.message.to<std::uint32_t>() & 0xFF),
                                LGetSelect(true, &now, list_) ? now.v : -1, page, count);
  // Not a key that moves the selection, so takeEvent goes on to chooseByName.
  if (!entry) return false;
  // clamp needs at least one entry. In an empty folder the key is used up without effect.
  if (count > 0) select(std::clamp(*entry, 0, count - 1));
  return true;
}

// The first name that begins with what was typed; else the first that comes behind that, or the last one.
bool OpaqueNavDialog::chooseByName(const EventRecord& event) {
  if (!TypeSelectNewKey(&event, &typed_)) return false;
  // typed_ serves only to tell when a new word begins; the letters themselves are gathered in
  // typedName_.
  if (typed_.typed[0] == 1) typedName_.clear();  // the first key, or the first after a while
  typedName_ += characterOf(event);
  const Owned<MRStringRef> typed(
      MRStringCreateWithCharacters(nullptr, typedName_.data(), static_cast<MRIndex>(typedName_.size())));
  if (!typed || entries_.empty()) return true;
  // The search finds the letters anywhere in a name, so only a find at 0 counts as its beginning.
  auto found = std::ranges::find_if(entries_, [&](const FolderEntry& entry) {
    MRRange place{};
    return FindSameLetters(entry.name, typed, {0, MRStringGetLength(entry.name)}, kMRCompareCaseInsensitive,
                           &place) &&
           place.location == 0;
  });
  if (found == entries_.end()) {
    found = std::ranges::find_if(
        entries_, [&](const FolderEntry& entry) { return compareNames(entry.name, typed) >= 0; });
  }
  // Among Alpha, Delta and Mike, "c" selects Delta, and "z" finds none behind it and selects Mike.
  // The list is not empty here, so there is a last one.
  select(static_cast<int>(std::min(found, entries_.end() - 1) - entries_.begin()));
  return true;
}

// --- Events

bool OpaqueNavDialog::filter(DialogRef dialog, EventRecord* event, std::int16_t* item) {
  const auto panel = panelOf(dialog);
  return panel ? panel->takeEvent(event, item) : StdFilterProc(dialog, event, item);
}

// The list takes its own clicks, and keys while no text has the focus; the rest is as in every dialog.
bool OpaqueNavDialog::takeEvent(EventRecord* event, std::int16_t* item) {
  const bool isForWindow = event->what == eventUpdate || event->what == eventActivate;
  // While the panel is up, its loop also receives events for the program's own windows; they are
  // passed on so that the program can draw them.
  if (isForWindow && event->message.to<WindowRef>() != GetDialogWindow(dialog_)) tellOwner(navEvent, event);
  if (event->what == eventMouseDown && press(event, item)) return true;
  // Keys that move the selection are tried first, and only the others count as typing. The item
  // reported, listItem, makes serve do nothing but wait for the next event.
  if (listHasKeys() && (chooseByKey(*event) || chooseByName(*event))) {
    proposeSelected();
    *item = listItem;
    return true;
  }
  return StdFilterProc(dialog_, event, item);
}

bool OpaqueNavDialog::press(EventRecord* event, std::int16_t* item) {
  const WindowRef window = GetDialogWindow(dialog_);
  const Point local = localIn(window, event->where);
  Rect entries;
  GetListViewBounds(list_, &entries);
  Rect list = entries;
  list.right = cut(list.right + barWidth);
  if (PtInRect(local, &list)) {
    SetKeyboardFocus(window, control(listItem), 1);
    *item = LClick(local, event->modifiers, list_) ? std::int16_t{acceptItem} : std::int16_t{listItem};
    // Only after LClick, which changes the selection. Clicks in the scroll bar lie outside entries
    // and leave the name alone.
    if (PtInRect(local, &entries)) proposeSelected();
    return true;
  }
  // The owner hears of the click, but the answer stays false so that the dialog can handle its
  // items there too.
  if (PtInRect(local, &custom_)) tellOwner(navEvent, event);
  return false;
}

OSErr OpaqueNavDialog::run() {
  // The owner may dispose of the panel during serve; this reference keeps the object until run is
  // done.
  const auto held = shared_from_this();
  serve();
  HideWindow(GetDialogWindow(dialog_));
  return action_ == navCancelled ? userCanceledErr : OSErr{noErr};
}

void OpaqueNavDialog::serve() {
  ShowWindow(GetDialogWindow(dialog_));
  LSetDrawingMode(true, list_);
  tellOwner(navStartEvent);
  // Leaving the loop in any way but by accepting counts as cancelled, also when the panel is run a
  // second time.
  action_ = navCancelled;
  // dialog_ is empty once the owner has closed the panel from its procedure.
  while (dialog_) {
    std::int16_t item = 0;
    ModalDialog(filter, &item);
    if (item == 0 || item == cancelItem) break;
    if (item == upItem) {
      goUp();
    } else if (item > ownItems) {
      EventRecord hit{};
      // The number of the program's item travels in the message of an otherwise empty event.
      hit.message = std::int32_t{item};
      tellOwner(navEvent, &hit);
    } else if (item == acceptItem && accept()) {
      action_ = request_.saves ? navSaved : navOpened;
      break;
    }
  }
  // A cancelled panel does not change where the next one starts.
  if (action_ != navCancelled) lastFolder() = folder_;
  tellOwner(navUserActionEvent);
  tellOwner(navTerminateEvent);
}

// --- What the user chooses

bool OpaqueNavDialog::accept() {
  const FolderEntry* const entry = selected();
  if (entry && entry->isFolder) {
    FSRef item;
    // item is a copy, which goTo needs, as it replaces the entries that entry points into. The
    // panel stays open in the folder.
    if (FSpMakeFSRef(&entry->spec, &item) == noErr && isFolder(&item)) goTo(item);
    return false;
  }
  if (request_.saves) return acceptName();
  if (entry) file_ = entry->spec;
  // When opening with nothing selected this is false, and the panel stays open.
  return entry;
}

bool OpaqueNavDialog::acceptName() {
  FSRef existing;
  // Asked twice because the owner may change the name during navNameEvent, for instance with
  // NavDialogAddExtension: "report" may be free while "report.txt" exists. It may also close the
  // panel, hence the check of dialog_.
  OSErr found = findNamed(&existing);
  if (found == fnfErr || (found == noErr && !isFolder(&existing))) {
    tellOwner(navNameEvent);
    if (!dialog_) return false;
    found = findNamed(&existing);
  }
  isReplacing_ = found == noErr;
  // Nothing has this name yet, so it can be taken without a question.
  if (found == fnfErr) return true;
  if (!isReplacing_) {
    // An empty field is passed over in silence; the panel just stays open.
    if (MRStringGetLength(name_) > 0) tellWhatIsNoName(found);
    return false;
  }
  // The name of a folder leads into that folder, and that of a file needs the user's consent.
  if (!isFolder(&existing)) return mayReplace();
  goTo(existing);
  return false;
}

void OpaqueNavDialog::tellWhatIsNoName(OSErr error) const {
  const bool isTooLong = error == errNameTooLong;
  std::int16_t hit = 0;
  showAlert(
      cautionAlert,
      isTooLong ? u"This name is too long." : u"“" + unitsOf(name_) + u"” cannot be the name of a file.",
      isTooLong               ? u"Choose a shorter one."
      : leadsElsewhere(name_) ? u"Names have no “/” and no “:”. Choose another one."
                              : u"Choose another one.",
      nullptr, &hit);
}

bool OpaqueNavDialog::mayReplace() const {
  const std::u16string question = u"“" + unitsOf(name_) + u"” exists already. Do you want to replace it?";
  const AlertButtons buttons{ConstStr255Param("\7Replace"), ConstStr255Param("\6Cancel"), nullptr};
  std::int16_t hit = 0;
  showAlert(cautionAlert, question, u"", &buttons, &hit);
  // Replace is the first button; any other answer returns to the panel.
  return hit == 1;
}

// What has the name in the field already.
OSErr OpaqueNavDialog::findNamed(FSRef* existing) {
  const MRStringRef name = nameInField();
  // Checked before the files are asked, since a name with ':' or '/' could lead out of the folder
  // shown.
  if (!name || MRStringGetLength(name) == 0 || leadsElsewhere(name)) return bdNamErr;
  const OSErr error = FSMakeFSSpecWithMRString(&folder_, name, &file_);
  return error == noErr ? FSpMakeFSRef(&file_, existing) : error;
}
