#include "editing/export_dialog/dialog.h"

#include <algorithm>
#include <memory>

#include "editing/conversion/exporters.h"
#include "foundation/file_names.h"
#include "foundation/preferences.h"
#include "foundation/resource_file.h"
#include "host/counting.h"
#include "host/drop_error.h"
#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "host/pascal_text.h"
#include "host/resources.h"
#include "kinemo/calls/movie_exporter.h"
#include "kinemo/conversion.h"
#include "kinemo/importers.h"
#include "movie/movie.h"

namespace {

constexpr std::int16_t formatMenuID = -19103, settingsMenuID = -19099, itemsID = -19099;
constexpr std::int16_t settingsTexts = -19098;
// In the custom area, from 1.
enum Item : std::int16_t { formatItem = 1, settingsItem, optionsItem, formatLabel, settingsLabel };
// What every exporter has in the menu of settings.
enum SettingsItem : std::int16_t { defaultSettings = 1, customSettings, settingsLine };

bool haveSameBytes(Handle a, Handle b) {
  const Size size = a ? QRMemGetHandleSize(a) : 0;
  return a && b && size == QRMemGetHandleSize(b) && std::equal(*a, *a + size, *b);
}

void append(MenuRef menu, const std::string& name) {
  if (name == "-") {
    AppendMenu(menu, PascalText(name));
  } else {
    InsertMenuItemText(menu, PascalText(name), CountMenuItems(menu));  // marks in it are only characters
  }
}

// A second dialog, which somebody opens out of the first one, has menus of its own.
MenuRef makeMenu(std::int16_t id) {
  const MenuRef menu = GetMenu(id);
  if (!menu || CountMenuItems(menu) == 0) return menu;
  static std::int16_t next = -20000;
  return NewMenu(--next, nullptr);
}

NavDialogOptions panelOptions() {
  constexpr std::uint32_t unwanted = 0x26;
  NavDialogOptions options;
  NavGetDefaultDialogOptions(&options);
  options.flags = (options.flags & ~unwanted) | navNoTypePopup;
  dropError("without its text the panel works too",
            KMGetDorvikIndString_priv(exporterTexts, 3, 0, options.message));
  return options;
}

}  // namespace

ExportDialog::~ExportDialog() {
  if (formatMenu_) DisposeMenu(formatMenu_);
  if (settingsMenu_) DisposeMenu(settingsMenu_);
}

OSErr ExportDialog::prepare(const ComponentDescription& wanted, bool allowMovieFiles) {
  for (ExportFormat& format : findExportFormats(movie_, onlyTrack_, wanted, given_, allowMovieFiles))
    entries_.push_back({std::move(format), {}});
  if (entries_.empty()) return noHandlerFound;
  formatMenu_ = makeMenu(formatMenuID);
  if (!formatMenu_) return memFullErr;
  for (const Entry& entry : entries_) append(formatMenu_, entry.name);
  settingsMenu_ = makeMenu(settingsMenuID);
  if (!settingsMenu_) return memFullErr;
  for (const std::int16_t i : fromTo(defaultSettings, customSettings)) {
    Str255 name{};
    dropError("without its name the entry works too", KMGetDorvikIndString_priv(settingsTexts, i, 0, name));
    append(settingsMenu_, stringOf(name));
  }
  return noErr;
}

OSErr ExportDialog::run(const VEDesc* location, MRStringRef name, NavReplyRecord* reply) {
  const NavDialogOptions options = panelOptions();
  NavDialogRef panel = nullptr;
  const OSErr error = NavCreatePutFileDialog(location, &options, 'MooV', '????', NavEventProc, this, &panel);
  const std::unique_ptr<OpaqueNavDialog, void (*)(NavDialogRef)> owned(panel, NavDialogDispose);
  if (error != noErr) return error;
  if (name) NavDialogSetSaveFileName(panel, name);
  const OSErr answered = NavDialogRun(panel);
  return answered == noErr ? NavDialogGetReply(panel, reply) : answered;
}

OSErr ExportDialog::runForFile(const VEDesc* location, ConstStr255Param name, NavReplyRecord* reply) {
  isForFile_ = true;
  NavDialogOptions options = panelOptions();
  std::copy_n(name, name[0] + 1, options.savedFileName);
  return NavPutFile(location, reply, &options, NavEventProc, 'MooV', '????', this);
}

// --- The panel

void ExportDialog::NavEventProc(NavMessage message, NavParameters* parameters, Word data) {
  ExportDialog& self = *data.to<ExportDialog*>();
  constexpr std::int16_t leastWidth = 500, leastHeight = 55;
  Rect& room = parameters->customRect;
  switch (message) {
    case navCustomizeEvent:
      room.right = std::max(room.right, static_cast<std::int16_t>(room.left + leastWidth));
      room.bottom = std::max(room.bottom, static_cast<std::int16_t>(room.top + leastHeight));
      break;
    case navStartEvent:
      self.start(parameters);
      break;
    case navEvent:
      // A press comes first as it is, then as the item that was hit.
      if (self.dialog_ && parameters->event && parameters->event->what == eventNull)
        self.hit(static_cast<std::int16_t>(parameters->event->message.to<std::int16_t>() - self.firstItem_));
      break;
    case navNameEvent:
      self.updateExtension();
      break;
    case navTerminateEvent:
      self.dialog_ = nullptr;
      self.panel_ = nullptr;
      break;
    default:
      break;
  }
}

void ExportDialog::start(NavParameters* parameters) {
  panel_ = parameters->panel;
  const Handle items = GetResource('DITL', itemsID);
  if (!items || NavAddControlList(panel_, items) != noErr) return;
  dialog_ = GetDialogFromWindow(parameters->window);
  firstItem_ = NavGetFirstControlID(panel_);
  makePopUp(formatItem, formatMenu_, &formatControl_);
  makePopUp(settingsItem, settingsMenu_, &settingsControl_);
  GetDialogItemAsControl(dialog_, static_cast<std::int16_t>(firstItem_ + optionsItem), &optionsControl_);
  GetDialogItemAsControl(dialog_, static_cast<std::int16_t>(firstItem_ + settingsLabel),
                         &settingsLabelControl_);
  selectLastFormat();
}

void ExportDialog::makePopUp(std::int16_t place, MenuRef menu, ControlRef* control) {
  const auto item = static_cast<std::int16_t>(firstItem_ + place);
  Rect bounds;
  GetDialogItem(dialog_, item, nullptr, nullptr, &bounds);
  if (CreatePopupButtonControl(GetDialogWindow(dialog_), &bounds, nullptr, GetMenuID(menu), control) == noErr)
    SetDialogItem(dialog_, item, controlItem, *control, &bounds);
}

void ExportDialog::hit(std::int16_t item) {
  switch (item) {
    case formatItem:
      chooseFormat(GetControlValue(formatControl_));
      break;
    case settingsItem:
      chooseSettings(GetControlValue(settingsControl_));
      break;
    case optionsItem:
      showOptions();
      break;
    default:
      return;
  }
  updateExtension();
}

// --- The format

void ExportDialog::selectLastFormat() {
  Component last = getLastExporter();
  if (!last) {
    constexpr std::uint32_t ownMovies = 0x88000;
    const ComponentDescription wanted{'spit', 'MooV', 'vlmr', ownMovies, ownMovies};
    last = FindNextComponent(nullptr, &wanted);
  }
  const auto found =
      std::find_if(entries_.begin(), entries_.end(), [&](const Entry& each) { return each.choice == last; });
  const auto item = found == entries_.end() ? 1 : found - entries_.begin() + 1;
  SetControlValue(formatControl_, static_cast<std::int16_t>(item));
  chooseFormat(static_cast<std::int16_t>(item));
  updateExtension();
}

void ExportDialog::chooseFormat(std::int16_t item) {
  if (item < 1 || item > static_cast<std::int16_t>(entries_.size())) return;
  if (entries_[static_cast<std::size_t>(item - 1)].choice == exportFormatLine) return;
  closeExporter();
  format_ = item;
  const bool hasDialog = exporterComponent() && exporterFlags(current().choice) & exporterHasDialog;
  if (hasDialog) {
    EnableControl(optionsControl_);
  } else {
    DisableControl(optionsControl_);
  }
  setupPresets();
}

Component ExportDialog::exporterComponent() {
  return isExporter(current().choice) ? current().choice : nullptr;
}

void ExportDialog::closeExporter() {
  opened_.reset();
  isConfigured_ = false;
}

ComponentInstance ExportDialog::exporter() {
  if (!exporterComponent()) return nullptr;
  if (isOpenInstance(current().choice)) return current().choice;
  if (opened_) return opened_;
  isConfigured_ = false;
  if (OpenAComponent(current().choice, opened_.out()) != noErr) return nullptr;
  beginExporter(opened_);
  tellExporter(opened_, movie_, onlyTrack_);
  return opened_;
}

// --- The settings

ExporterSettings& ExportDialog::settings() {
  if (!current().settings) current().settings = getLastExporterSettings(exporterComponent());
  return *current().settings;
}

void ExportDialog::configureExporterSettings() {
  if (isConfigured_ || !hasSettings_ || !exporter()) return;
  const ExporterSettings& wanted = settings();
  OwnedHandle preset;
  if (wanted.which == UsedSettings::preset) {
    const auto found = std::find_if(presets_.begin(), presets_.end(), [&](const ExporterPreset& each) {
      return !each.isLine && each.id == wanted.preset;
    });
    if (found != presets_.end()) preset = settingsOf(exporterComponent(), *found);
  }
  const Handle chosen = preset ? Handle{preset} : Handle{wanted.custom};
  if (wanted.which != UsedSettings::defaults && chosen)
    isConfigured_ = MovieExportSetSettingsFromAtomContainer(exporter(), chosen) == noErr;
}

void ExportDialog::setupPresets() {
  presets_.clear();
  const Component component = exporterComponent();
  OwnedInstance asked;
  ComponentInstance instance = component;
  hasSettings_ = component && openGiven(component, &asked, &instance) == noErr &&
                 CallComponentCanDo(instance, MovieExportSetSettingsFromAtomContainerSelector);
  if (hasSettings_) presets_ = presetsOf(component);
  while (CountMenuItems(settingsMenu_) > customSettings)
    DeleteMenuItem(settingsMenu_, CountMenuItems(settingsMenu_));
  for (const ControlRef each : {settingsControl_, settingsLabelControl_})
    (hasSettings_ ? ShowControl : HideControl)(each);
  if (!hasSettings_) return;

  if (!presets_.empty()) append(settingsMenu_, "-");
  std::int16_t selected = defaultSettings;
  const ExporterSettings& used = settings();
  for (const ExporterPreset& preset : presets_) {
    append(settingsMenu_, preset.isLine ? "-" : preset.name);
    if (!preset.isLine && used.which == UsedSettings::preset && preset.id == used.preset)
      selected = static_cast<std::int16_t>(CountMenuItems(settingsMenu_));
  }
  const bool hasCustom = Handle{used.custom} != nullptr;
  if (used.which == UsedSettings::custom && hasCustom) selected = customSettings;
  if (hasCustom) {
    EnableMenuItem(settingsMenu_, customSettings);
  } else {
    DisableMenuItem(settingsMenu_, customSettings);
  }
  SetControlMaximum(settingsControl_, static_cast<std::int16_t>(CountMenuItems(settingsMenu_)));
  SetControlValue(settingsControl_, selected);
}

void ExportDialog::chooseSettings(std::int16_t item) {
  if (!hasSettings_) return;
  ExporterSettings& used = settings();
  const auto preset = static_cast<std::size_t>(item - settingsLine - 1);
  if (item == defaultSettings) {
    used.which = UsedSettings::defaults;
  } else if (item == customSettings) {
    used.which = UsedSettings::custom;
  } else if (item > settingsLine && preset < presets_.size() && !presets_[preset].isLine) {
    used.which = UsedSettings::preset;
    used.preset = presets_[preset].id;
  }
  closeExporter();
}

void ExportDialog::showOptions() {
  const ComponentInstance instance = exporter();
  if (!instance) {
    DisableControl(optionsControl_);
    return;
  }
  configureExporterSettings();
  bool isCancelled = false;
  const ComponentResult result =
      MovieExportDoUserDialog(instance, movie_, onlyTrack_, 0, GetMovieDuration_priv(movie_), &isCancelled);
  if (isCancelled || result != noErr || !hasSettings_) return;
  OwnedHandle chosen;
  isConfigured_ = true;
  if (MovieExportGetSettingsAsAtomContainer(instance, chosen.out()) == noErr && chosen)
    recognise(std::move(chosen));
  setupPresets();
}

void ExportDialog::recognise(OwnedHandle chosen) {
  ExporterSettings& used = settings();
  for (const ExporterPreset& preset : presets_) {
    if (preset.isLine || !haveSameBytes(settingsOf(exporterComponent(), preset), chosen)) continue;
    used.which = UsedSettings::preset;
    used.preset = preset.id;
    return;
  }
  OwnedInstance fresh;
  OwnedHandle defaults;
  const ExporterIdentity identity = identityOf(exporterComponent());
  const ComponentDescription same{identity.type, identity.subtype, identity.manufacturer, 0, 0};
  const Component component =
      isOpenInstance(exporterComponent()) ? FindNextComponent(nullptr, &same) : exporterComponent();
  if (component && OpenAComponent(component, fresh.out()) == noErr) {
    beginExporter(fresh);
    tellExporter(fresh, movie_, onlyTrack_);
    MovieExportGetSettingsAsAtomContainer(fresh, defaults.out());
  }
  used.which = haveSameBytes(defaults, chosen) ? UsedSettings::defaults : UsedSettings::custom;
  if (used.which == UsedSettings::custom) used.custom = std::move(chosen);
}

// --- The name

// Those of the formats that are offered, and of all that can be opened.
bool ExportDialog::isKnown(OSType extension) {
  const ComponentDescription importer{'eat ', extension, 0, subtypeIsExtension, subtypeIsExtension};
  if (extension == 'MOV ' || FindNextComponent(nullptr, &importer)) return true;
  return std::ranges::any_of(entries_, [&](const Entry& entry) {
    OwnedInstance opened;
    ComponentInstance each = nullptr;
    Big<OSType> own = 0;
    OSType answer = 0;
    if (!isExporter(entry.choice) || openGiven(entry.choice, &opened, &each) != noErr ||
        MovieExportGetFileNameExtension(each, &answer) != noErr)
      return false;
    own = answer;
    OSTypeUpcase(reinterpret_cast<char*>(&own));
    return own == extension;
  });
}

// Names have dots of their own: "Dr. No" and "Take 1.5" are whole.
MRRange ExportDialog::findExtension(MRStringRef name) {
  const MRRange place = KMParseFileNameExtensionMRString(name);
  const OSType extension = KMExtractFileNameExtensionMRStringRange(name, place.location, place.length);
  return extension != 0 && isKnown(extension) ? place : MRRange{MRStringGetLength(name), 0};
}

void ExportDialog::updateExtension() {
  OSType extension = 'mov ';
  if (exporterComponent()) {
    configureExporterSettings();
    if (!exporter()) return;
    if (MovieExportGetFileNameExtension(exporter(), &extension) != noErr || extension == 0)
      return addFileType();
  }
  const MRStringRef shown = panel_ ? NavDialogGetSaveFileName(panel_) : nullptr;
  const Owned<MRMutableStringRef> name(shown ? MRStringCreateMutableCopy(nullptr, shown) : nullptr);
  if (!name || MRStringGetLength(name) == 0) return;
  const MRRange place = findExtension(name);
  Big<OSType> letters = extension;
  OSTypeDowncase(reinterpret_cast<char*>(&letters));
  if (place.length > 2) {  // with its "."
    const UniChar first = MRStringGetCharacterAtIndex(name, place.location + 1);
    if (first >= 'A' && first <= 'Z') OSTypeUpcase(reinterpret_cast<char*>(&letters));
  }
  constexpr MRIndex longestName = 0xFF;
  bool isChanged = false;
  KMUpdateFileNameExtensionMRString(name, place.location, place.length, letters, longestName, &isChanged);
  if (isChanged) NavDialogSetSaveFileName(panel_, name);
}

// For the name of a file, the exporter's short text about its files does as well.
void ExportDialog::addFileType() {
  Str255 type{};
  const MRStringRef shown = isForFile_ && panel_ ? NavDialogGetSaveFileName(panel_) : nullptr;
  if (!shown || MovieExportGetShortFileTypeString(exporter(), type) != noErr || type[0] == 0) return;
  const Owned<MRMutableStringRef> name(MRStringCreateMutableCopy(nullptr, shown));
  const Owned<MRStringRef> extension(
      MRStringCreateWithPString(nullptr, PascalText('.' + stringOf(type)), encodingRoman));
  if (!name || !extension) return;
  const MRIndex length = MRStringGetLength(name), added = MRStringGetLength(extension);
  // It may be there already.
  const MRRange last{std::max<MRIndex>(length - added, 0), std::min(added, length)};
  if (MRStringFind(name, extension, last, kMRCompareBackwards, nullptr)) return;
  MRStringReplace(name, findExtension(name), extension);
  NavDialogSetSaveFileName(panel_, name);
}

// --- The choice

OSErr ExportDialog::takeChoice(ComponentInstance* choice) {
  if (!exporterComponent()) {
    *choice = current().choice;
    return noErr;
  }
  if (!exporter()) return handlerNotOpened;
  configureExporterSettings();
  *choice = exporter();
  opened_.release();
  return noErr;
}

void ExportDialog::remember() {
  const Component chosen = exporterComponent();
  KMAtomContainer preferences = nullptr;
  if (!chosen || GetKinemoPreferencesForWriting_priv(&preferences) != noErr) return;
  bool isChanged = hasSettings_ && saveExporterSettingsToPrefs(preferences, chosen, settings());
  isChanged = saveLastExporterToPrefs(preferences, chosen) || isChanged;
  dropError("next time the dialog begins with older settings",
            ReleaseKinemoPreferencesForWriting_priv(preferences, isChanged));
}
