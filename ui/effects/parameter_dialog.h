// The parameter dialog; the calls are described in kinemo/parameter_dialog.h.
//
// Its parts: entries.cpp builds the list's rows, twist_list.cpp draws and opens them, panel.cpp changes from
// one effect to another, layout.cpp moves what the window holds, events.cpp answers the user, settings.cpp
// keeps settings in files.
#pragma once

#include <string>
#include <vector>

#include "foundation/atoms.h"
#include "host/components.h"
#include "host/files.h"
#include "host/grevel.h"
#include "host/kept.h"
#include "host/lists.h"
#include "host/memory.h"
#include "host/menus.h"
#include "host/theme.h"
#include "kinemo/parameter_dialog.h"

enum EntryKind : std::int32_t { noEffectEntry = 0, effectEntry = 1, closedHeader = 2, openHeader = 3 };

struct EffectListEntry {
  OSType type = 0, manufacturer = 0;
  OSType effectClass = 0;
  std::int32_t group = -1;  // of an effect; of a header, how many effects follow it
  EntryKind kind = noEffectEntry, drawnKind = noEffectEntry;
  std::string name;
};

// Of the dialog, by number.
enum ParameterItem : std::int16_t {
  okButton = 1,
  cancelButton = 2,
  panelItem = 3,
  previewItem = 4,
  effectListItem = 5,
  listFocusItem = 6,  // an edit text that stands for the list
  panelMenuItem = 7,
  openButton = 8,
  saveButton = 9,
  horizontalBar = 10,
  verticalBar = 11,
};

struct StandardParameterDialogRecord : RetiredLate {
  DialogRef dialog = nullptr;
  ComponentInstance effect = nullptr;
  Word panel;  // the effect's; NULL: none is up
  ListHandle list = nullptr;
  std::vector<EffectListEntry> entries;
  OwnedContainer description, parameters;  // of the effect; that the effect edits
  LentHandle callersParameters;
  std::uint32_t options = 0;
  Rect panelRect{};
  std::int16_t resourceFile = -1, lastItemHit = 0, editMenu = 0, secondMenu = 0;
  bool hasPanelMenu = false;
  LentHandle pictures[10];  // the client's
  Str255 typedName{};
  TypeSelectRecord typed{};
  bool showPending = true, cornerGrows = false, hasNoEffectEntry = false, isSheet = false;
  EffectEditCallout editCallout{};
  EffectSampleTime sampleTime{};
  std::int16_t cursor = 0;
  std::int32_t listHeightAdjustment = 0, columnWidthAdjustment = 0;
  Rect minimumSize{};
  Point laidOut{};  // the size of the window for which the items lie where they are
  Point lastMouse{-1, -1};
  ThemeBrush brush = modelessDialogBackground;
  KMSheetDescriptor sheet{sizeof(KMSheetDescriptor), 'ferr', nullptr};
  std::int32_t calls = 0;    // that work on it now, one inside the other
  bool isDismissed = false;  // it goes with the outermost of them

  PicHandle picture(std::size_t source) const {  // from 0 on; NULL: none
    return reinterpret_cast<PicHandle>(pictures[source].get());
  }
  bool showsPreview() const { return !(options & parameterDialogHidesPreview); }
  WindowRef window() const { return GetDialogWindow(dialog); }
};

// Whether the client may use it: it is there, and not dismissed.
bool isParameterDialog(const StandardParameterDialogRecord* record);

// Also of a dialog that is only half there.
void takeDown(StandardParameterDialogRecord* record);

// A call that works on the dialog. The effects and the client's procedures that it calls may dismiss the
// dialog, which then stays until the outermost of such calls ends.
class DialogCall {
 public:
  explicit DialogCall(StandardParameterDialogRecord& record) : record_(record) { ++record_.calls; }
  ~DialogCall() {
    if (--record_.calls == 0 && record_.isDismissed) takeDown(&record_);
  }
  DialogCall(const DialogCall&) = delete;
  DialogCall& operator=(const DialogCall&) = delete;

 private:
  StandardParameterDialogRecord& record_;
};

[[nodiscard]] OSErr KMCreateStandardParameterDialog_priv(KMAtomContainer effects, KMAtomContainer parameters,
                                                         std::uint32_t options, KMParameterDialog* dialog);
[[nodiscard]] OSErr KMIsStandardParameterDialogEvent_priv(EventRecord* event, KMParameterDialog dialog);
[[nodiscard]] OSErr KMStandardParameterDialogDoAction_priv(KMParameterDialog dialog, std::int32_t action,
                                                           Word parameter);
[[nodiscard]] OSErr KMDismissStandardParameterDialog_priv(KMParameterDialog dialog);

// Lets the dialog draw itself while another window is in front of it and has the events. False: the event is
// not for it.
bool handleBehind(StandardParameterDialogRecord* record, EventRecord* event);

// The dialog whose events are handled, for procedures of the host that know only the window. NULL: none.
extern StandardParameterDialogRecord* gInfo;

// --- entries.cpp
[[nodiscard]] OSErr buildEntries(StandardParameterDialogRecord& record, KMAtomContainer effects);
// Fills the list, with the parameters' effect selected and its group open.
void showEntries(StandardParameterDialogRecord& record);
OSType effectOf(KMAtomContainer parameters);  // 0: none

// --- twist_list.cpp
enum TwistOperation { twistClose = 2, twistOpen = 3, twistToggle = 4 };
enum TwistResult { nothingTwisted = 1, twistClosed = 2, twistOpened = 3 };
TwistResult HandleTwistOpenClose(StandardParameterDialogRecord& record, std::int16_t row,
                                 TwistOperation operation);
void twistAll(StandardParameterDialogRecord& record, TwistOperation operation);
EffectListEntry* entryOfRow(StandardParameterDialogRecord& record, std::int16_t row);
std::int16_t rowCount(const StandardParameterDialogRecord& record);
std::int16_t selectedEffectRow(const StandardParameterDialogRecord& record);  // -1: none
void selectEffectRow(StandardParameterDialogRecord& record, std::int16_t row);
void TwistDownLDEF(std::int16_t message, bool selected, Rect* rect, Cell cell, std::int16_t offset,
                   std::int16_t length, ListHandle list);
bool GrabItemString(std::int16_t item, Word record, std::int16_t* script, ConstStr255Param* name);

// --- panel.cpp
[[nodiscard]] OSErr openEffect(OSType type, OSType manufacturer, ComponentInstance* effect);
[[nodiscard]] OSErr makeEffectPanel(StandardParameterDialogRecord& record);
void StandardSetupPanel(StandardParameterDialogRecord& record);
[[nodiscard]] OSErr closeEffect(StandardParameterDialogRecord& record);  // answers what its panel does
[[nodiscard]] OSErr SelectNewComponent(StandardParameterDialogRecord& record, std::int16_t row,
                                       bool keepsValues);
// What the effect answers; 0 without one.
[[nodiscard]] OSErr tellEffect(const StandardParameterDialogRecord& record, std::int32_t action,
                               Word parameter);
void showNoEffectPreview(StandardParameterDialogRecord& record);

// --- layout.cpp
Rect itemRect(DialogRef dialog, std::int16_t item);  // where it would be seen
void placeItem(DialogRef dialog, std::int16_t item, const Rect& rect);
void ResetPreviewLocation(StandardParameterDialogRecord& record);
void AdjustSplitBars(StandardParameterDialogRecord& record, std::int16_t down, std::int16_t right);
void AdjustWindowSize(StandardParameterDialogRecord& record, std::int16_t width, std::int16_t height,
                      bool grown);
void followWindow(StandardParameterDialogRecord& record);
void storeLayout(const StandardParameterDialogRecord& record, KMAtomContainer container);
void restoreLayout(StandardParameterDialogRecord& record, KMAtomContainer container);

// --- drawing.cpp
[[nodiscard]] OSErr UpdateActivateEventProc(const EventRecord* event);  // never takes the event
void ChangeAndDrawCurrentSelectedArea(StandardParameterDialogRecord& record, bool inactive);
void NoneEffectPreviewUserItem(DialogRef dialog, std::int16_t item);
void drawPreviewPicture(const StandardParameterDialogRecord& record, const Rect& place);

// --- file_panels.cpp. False when nothing was chosen.
inline constexpr OSType settingsType = 'kmfx';
inline constexpr char settingsExtension[] = ".kfx";
bool chooseSettingsToOpen(StandardParameterDialogRecord& record, FSSpec* file);
bool chooseSettingsToSave(StandardParameterDialogRecord& record, ConstStr255Param prompt, MRStringRef name,
                          FSSpec* file);

// --- settings.cpp
// Gives one container the contents of another; after an error it has its own.
[[nodiscard]] OSErr replaceContainer(KMAtomContainer container, KMAtomContainer by);
void openSettings(StandardParameterDialogRecord& record);
void saveSettings(StandardParameterDialogRecord& record);
