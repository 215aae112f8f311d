// What the update service shows to the user. All of it is for the main thread.
//
// Transfers go on while a dialog is there: its filter gives time to the packages.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "foundation/library_dialog.h"
#include "host/lists.h"
#include "host/resources.h"
#include "kinemo/error_numbers.h"
#include "ui/dialogs.h"
#include "update/packages/package_set.h"

struct KMMissingSoftwareRequest;

inline constexpr std::int16_t updateTexts = -19096, completionTexts = -19095, checkTexts = -19090;

// What filters and drawing procedures find behind the dialog's window.
struct KMUpdateDialogState {
  std::int32_t outcome = 0;  // an error ends the dialog
  KMInstallPackageList* packages = nullptr;
  std::u16string text;  // drawn above the list
  bool messageIsShown = false;
  ControlRef progressBar = nullptr;  // NULL: the progress is drawn
  ListHandle list = nullptr;
  Fixed progress = 0;

  void finish(OSErr error) { outcome = error; }
  bool isFinished() const { return outcome != 0; }
  [[nodiscard]] OSErr result() const { return static_cast<OSErr>(outcome); }
};

// Behind the window of the check for updates.
inline constexpr std::int16_t announcementBarItem = 6;  // beside a message that is longer than its place
struct KMUpdateCheckDialogState {
  std::int32_t error = 0;  // ends the dialog
  KMInstallPackage* package = nullptr;
  std::u16string message;
  bool isLoaded = false;
  bool showsWatch = false;
};

template <typename State>
State* stateOf(DialogRef dialog) {
  return GetWRefCon(GetDialogWindow(dialog)).to<State*>();
}

// One of the library's dialogs, with its resources at hand while it is there.
class ServiceDialog {
 public:
  ServiceDialog(std::int16_t id, std::uint32_t flags, void* state = nullptr);
  ~ServiceDialog();
  ServiceDialog(const ServiceDialog&) = delete;
  ServiceDialog& operator=(const ServiceDialog&) = delete;

  // False when nobody can answer, and without the resources.
  bool isThere() const { return dialog_ != nullptr; }
  operator DialogRef() const { return dialog_; }

  void setText(std::int16_t item, std::u16string_view text);
  void setTitle(std::int16_t item, std::u16string_view title);  // an empty one leaves it
  void setDrawing(std::int16_t item, DialogItemDrawProc procedure);
  void setCheck(std::int16_t item, bool isOn);
  void show();
  // The item that was hit; 0 when nobody is there any more.
  std::int16_t run(ModalFilter filter = nullptr);
  // ... until it is item 1 or 2.
  std::int16_t runToButton(ModalFilter filter = nullptr);
  // The same for requests of other programs, which must not wait for a modal dialog.
  std::int16_t runWithOwnLoop(std::int16_t cancelItem, std::int16_t checkItem, bool* check);

 private:
  const LibraryResourcesInUse resources_;
  DialogRef dialog_ = nullptr;
};

std::u16string updateText(std::int16_t list, std::int16_t index);
void setReplacements(std::string_view name, OSErr error);

// --- Drawing

void updateCheckDrawKMPict(DialogRef dialog, std::int16_t item);
void updateCheckDrawMessage(DialogRef dialog, std::int16_t item);
void packageInstallDrawPackageListTitle(DialogRef dialog, std::int16_t item);
void packageInstallDrawPackageListBox(DialogRef dialog, std::int16_t item);
void packageInstallDrawProgress(DialogRef dialog, std::int16_t item);
void packageInstallDrawProgressBar(DialogRef dialog, std::int16_t item, bool barOnly);

// Puts a progress bar where an item is, or lets the progress be drawn there.
void addProgressBar(DialogRef dialog, std::int16_t item, bool isIndeterminate, KMUpdateDialogState* state);

// Items 1 and 2 are also the default and the cancel item while they are enabled.
void enableButton(DialogRef dialog, std::int16_t item, bool isEnabled);

// --- Filters

bool packageCheckDialogFilterProc(DialogRef dialog, EventRecord* event, std::int16_t* item);
bool packageListDialogFilterProc(DialogRef dialog, EventRecord* event, std::int16_t* item);
bool packageDownloadDialogFilterProc(DialogRef dialog, EventRecord* event, std::int16_t* item);
bool announcementFilterProc(DialogRef dialog, EventRecord* event, std::int16_t* item);
bool updateCheckSyncFilterProc(DialogRef dialog, EventRecord* event, std::int16_t* item);

// --- Whole dialogs. userCanceledErr when the user does not want, resNotFound when there is nobody.

[[nodiscard]] OSErr displayPackageCheckDialog(KMInstallPackageList* packages, std::u16string_view message);

struct PackageListTexts {
  std::u16string message, installTitle, cancelTitle, checkTitle;
};
// The names are those of all that the user is asked about, also of what the system's own updater installs.
[[nodiscard]] OSErr displayPackageListDialog(KMInstallPackageList* packages,
                                             const std::vector<std::string>& names,
                                             const PackageListTexts& texts, bool* check);
[[nodiscard]] OSErr displayPackageDownloadDialog(KMInstallPackageList* packages);
[[nodiscard]] OSErr displayRestartWarningDialog();

struct LicenseAgreement;
[[nodiscard]] OSErr displayLicenseDialog(const LicenseAgreement& license, bool* agrees);

// 0: the user wants another try.
[[nodiscard]] OSErr displayPackageErrorDialog(std::int16_t list, std::int16_t index, std::string_view name,
                                              OSErr error);
void displayMissingErrorDialog(std::int16_t list, std::int16_t index);

// Tells how it went, by the 'rslt' atoms of the packages, and restarts the computer if that is needed.
enum CompletionMode : std::uint32_t { isNotComplete = 1, wasRequested = 4, hasSaidEnough = 8 };
void displayPackageInstallCompletionDialog(KMAtomContainer packages, KMAtom parent, std::uint32_t mode,
                                           OSErr error, KMMissingSoftwareRequest* request);

// Whether the user has waited long enough for a transfer.
bool hasStalled(const KMInstallPackage* package);
