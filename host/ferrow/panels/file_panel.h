// The panel for opening and saving: the files of a folder in a list, a way up, and for saving a name.
#pragma once

#include <memory>

#include "host/dialogs.h"
#include "host/ferrow/panels/folder_list.h"
#include "host/ferrow/reused_late.h"
#include "host/lists.h"
#include "host/mirel/owned.h"

// What the caller of a panel wants.
struct PanelRequest {
  bool saves = false;
  NavDialogOptions options{};
  FSRef folder{};  // where it begins
  WantedFiles wanted;
  NavEventProcedure event = nullptr;
  Word data{};  // for that one
};

// Whoever works on a panel holds it: its owner may dispose of it whenever he is called.
struct OpaqueNavDialog : ReusedLate<OpaqueNavDialog>, std::enable_shared_from_this<OpaqueNavDialog> {
 public:
  // So many items of the dialog are the panel's; those of its owner come behind them.
  static constexpr std::int16_t ownItems = 7;

  explicit OpaqueNavDialog(const PanelRequest& request);
  ~OpaqueNavDialog();
  OpaqueNavDialog(const OpaqueNavDialog&) = delete;
  OpaqueNavDialog& operator=(const OpaqueNavDialog&) = delete;

  // userCanceledErr: nobody can answer.
  [[nodiscard]] OSErr make();
  // Until the user has chosen or given up.
  [[nodiscard]] OSErr run();
  // Its owner hears no more of it. Also while it runs.
  void close();

  const PanelRequest& request() const { return request_; }
  DialogRef dialog() const { return dialog_; }
  const Rect& customArea() const { return custom_; }
  void propose(MRStringRef name);
  void proposeSelected();
  MRStringRef nameInField();  // the panel's

  // What the user has chosen.
  NavUserAction action() const { return action_; }
  const FSRef& folder() const { return folder_; }
  const FSSpec& file() const { return file_; }
  MRStringRef name() const { return name_.get(); }
  bool isReplacing() const { return isReplacing_; }

 private:
  static bool filter(DialogRef dialog, EventRecord* event, std::int16_t* item);
  static void drawList(DialogPtr dialog, std::int16_t item);
  static void drawFolder(DialogPtr dialog, std::int16_t item);
  static void drawEntry(std::int16_t message, bool isSelected, Rect* rect, Cell cell, std::int16_t,
                        std::int16_t, ListHandle list);
  [[nodiscard]] static OSErr changeListFocus(EventHandlerCallRef, EventRef event, Word panel);

  int messageHeight() const;
  [[nodiscard]] OSErr makeDialog(int bottom);
  void addItem(std::int16_t kind, const Rect& place, const std::string& title);
  void addItems(int bottom, int listTop);
  [[nodiscard]] OSErr makeList(int listTop);
  ControlRef control(std::int16_t item) const;
  void tellOwner(NavMessage message, EventRecord* record = nullptr);

  void goTo(const FSRef& place);
  void goUp();
  bool takeEvent(EventRecord* event, std::int16_t* item);
  bool press(EventRecord* event, std::int16_t* item);
  bool listHasKeys() const;
  bool chooseByKey(const EventRecord& event);
  bool chooseByName(const EventRecord& event);
  const FolderEntry* selected() const;
  void select(int entry);

  // Both answer false if the panel stays open.
  bool accept();
  bool acceptName();
  void tellWhatIsNoName(OSErr error) const;
  bool mayReplace() const;
  [[nodiscard]] OSErr findNamed(FSRef* existing);
  void serve();

  const PanelRequest request_;
  NavEventProcedure owner_;
  DialogRef dialog_ = nullptr;
  ListHandle list_ = nullptr;
  bool listHasFocus_ = false;
  Rect custom_{};
  TypeSelectRecord typed_{};
  std::u16string typedName_;
  FSRef folder_;
  std::vector<FolderEntry> entries_;

  NavUserAction action_ = navCancelled;
  FSSpec file_{};
  Owned<MRStringRef> name_;
  bool isReplacing_ = false;
};

// NULL: it is gone.
std::shared_ptr<OpaqueNavDialog> findPanel(NavDialogRef panel);
// Where the last panel ended.
FSRef& lastFolder();
