// Making the parameter dialog, its actions, and its end.
#include <algorithm>
#include <memory>
#include <optional>

#include "foundation/library_dialog.h"
#include "foundation/live_set.h"
#include "host/counting.h"
#include "host/cursors.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/pascal_text.h"
#include "host/stored_names.h"
#include "host/system.h"
#include "host/window_server.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "ui/dialog_drawing.h"
#include "ui/dialogs.h"
#include "ui/effects/dialog_resources.h"
#include "ui/effects/effects_list.h"
#include "ui/effects/parameter_dialog.h"
#include "ui/error_dialog.h"
#include "ui/movie_errors.h"
#include "update/missing_software.h"

namespace {

constexpr std::int16_t texts = -19099;

constinit LiveSet<StandardParameterDialogRecord> dialogs;

// Until the dialog is there.
class BusyCursor {
 public:
  BusyCursor() {
    if (const CursHandle watch = GetCursor(watchCursor)) SetCursor(*watch);
  }
  ~BusyCursor() { InitCursor(); }
  BusyCursor(const BusyCursor&) = delete;
  BusyCursor& operator=(const BusyCursor&) = delete;
};

bool isOptionDown() {
  std::uint8_t keys[16]{};
  GetKeys(keys);
  return keys[keyOption / 8] >> keyOption % 8 & 1;
}

// What the effects have in common may lack software, which the user hears of later on.
void checkCommonEffect() {
  ComponentInstance common = nullptr;
  if (OpenADefaultComponent('imdc', 'geff', &common) != noErr) return;
  if (ImageCodecValidateParameters(common, nullptr, 0, nullptr) != noErr)
    dropError("the other effects work", KMReportMissingSoftware_priv(common, nullptr, 0, 0));
  CloseComponent(common);
}

std::int16_t dialogFor(std::uint32_t options, bool* cornerGrows) {
  constexpr std::int16_t modal = -19095, movable = -19097, growing = -19076;
  *cornerGrows = false;
  if (options & parameterDialogIsModal) return modal;
  std::uint32_t appearance = 0;
  constexpr std::uint32_t withoutGrowBox = 0x010F;
  if (Gestalt('apvr', &appearance) == noErr && appearance > withoutGrowBox) return growing;
  *cornerGrows = true;
  return movable;
}

OSErr openChosenEffect(StandardParameterDialogRecord& record, KMAtomContainer effects) {
  const OSType chosen = effectOf(record.parameters);
  const std::int16_t count = KMCountChildrenOfType_priv(effects, rootAtom, 'name');
  const auto code = [&](KMAtomType type, std::int16_t index) {
    Big<OSType> value{};
    dropError(
        "0 when there is none",
        KMCopyAtomDataToPtr_priv(effects, KMFindChildByIndex_priv(effects, rootAtom, type, index, nullptr),
                                 false, sizeof value, &value, nullptr));
    return OSType{value};
  };
  if (!chosen) return noErr;
  for (const std::int16_t i : upTo(count)) {
    if (code('type', i) == chosen) return openEffect(chosen, code('manu', i), &record.effect);
  }
  return noErr;
}

void placePanel(StandardParameterDialogRecord& record) {
  record.panelRect = itemRect(record.dialog, panelItem);
  Rect preview = itemRect(record.dialog, previewItem);
  if (record.options & parameterDialogForOneEffect) {
    if (record.showsPreview()) {
      const int width = preview.right - preview.left;
      preview.left = static_cast<std::int16_t>(
          record.panelRect.left + (record.panelRect.right - record.panelRect.left) / 2 - width / 2);
      preview.right = static_cast<std::int16_t>(preview.left + width);
      placeItem(record.dialog, previewItem, preview);
    } else {
      record.panelRect.left = preview.left;
    }
  }
  InsetRect(&record.panelRect, 10, 13);
  placeItem(record.dialog, panelItem, record.panelRect);
  GetPortBounds(GetDialogPort(record.dialog), &record.minimumSize);
  record.laidOut = {record.minimumSize.bottom, record.minimumSize.right};
  SetWindowLeastSize(record.window(), record.laidOut);
}

OSErr makeList(StandardParameterDialogRecord& record, KMAtomContainer effects) {
  Rect place = itemRect(record.dialog, effectListItem);
  if (!record.showsPreview()) {
    place.bottom = record.panelRect.bottom;
    HideDialogItem(record.dialog, previewItem);
    HideDialogItem(record.dialog, horizontalBar);
  }
  FontMetrics font{};
  GetFontMetrics(&font);
  const int height = std::max(font.ascent + font.descent + font.leading, 1);
  place.bottom = static_cast<std::int16_t>(place.top + height * ((place.bottom - place.top) / height) + 2);
  placeItem(record.dialog, effectListItem, place);
  Rect view = place;
  InsetRect(&view, 1, 1);
  view.right = static_cast<std::int16_t>(view.right - 15);
  constexpr Rect cells{0, 0, 0, 1};
  const ListDefinition definition{TwistDownLDEF};
  OSErr error = CreateCustomList(
      &view, &cells, {static_cast<std::int16_t>(height), static_cast<std::int16_t>(view.right - view.left)},
      &definition, record.window(), true, false, false, true, &record.list);
  if (error != noErr) return error;
  SetListRefCon(record.list, &record);
  SetListSelectionFlags(record.list, oneCellOnly | clicksDoNotDeselect);
  error = buildEntries(record, effects);
  if (error == noErr) showEntries(record);
  return error;
}

void showOneEffect(StandardParameterDialogRecord& record) {
  for (const std::int16_t item : {effectListItem, saveButton, openButton, horizontalBar})
    HideDialogItem(record.dialog, item);
  if (!record.showsPreview()) {
    HideDialogItem(record.dialog, verticalBar);
    HideDialogItem(record.dialog, previewItem);
  }
  EffectListEntry entry;
  Str255 title{}, name{};
  constexpr std::int16_t noEffect = 1, titleText = 3;
  GetIndString(title, texts, titleText);
  GetIndString(name, texts, noEffect);
  if (record.effect) {
    ComponentDescription info{};
    const OwnedHandle text(QRMemNewHandle(0));
    const Component component = reinterpret_cast<Component>(record.effect);
    if (GetComponentInfo(component, &info, text) == noErr && QRMemGetHandleSize(text) > 0)
      std::copy_n(*Handle{text}, QRMemGetHandleSize(text), reinterpret_cast<char*>(name));
    entry.type = info.subtype;
    entry.manufacturer = info.manufacturer;
  }
  ZeroStringSub(title, reinterpret_cast<ConstStr255Param>("\2^0"), name);
  if (const Owned<MRStringRef> text = nameFromStored(charactersOf(title)))
    SetWindowTitleWithMRString(record.window(), text);
  record.entries.push_back(entry);
}

OSErr build(StandardParameterDialogRecord& record, KMAtomContainer effects) {
  OSErr error = openChosenEffect(record, effects);
  if (error != noErr) return error;
  const std::uint32_t sheet = record.options & parameterDialogIsSheet ? +dialogIsSheet : 0U;
  record.isSheet = sheet != 0;
  record.brush = record.isSheet ? dialogBackground : modelessDialogBackground;
  record.dialog =
      KMGetNewDialog_priv(dialogFor(record.options, &record.cornerGrows), nullptr, inFrontOfAll,
                          dialogHasDefaultItem | dialogHasCancelItem | dialogItemsHoldOthers | sheet);
  if (!record.dialog) return canUserAnswer() ? OSErr{memFullErr} : OSErr{userCanceledErr};
  SetPort(GetDialogPort(record.dialog));
  placePanel(record);
  if (record.options & parameterDialogForOneEffect) {
    showOneEffect(record);
  } else {
    error = makeList(record, effects);
  }
  if (error == noErr && record.effect) error = makeEffectPanel(record);
  if (error != noErr) return error;
  if (record.effect) {
    StandardSetupPanel(record);
  } else {
    showNoEffectPreview(record);
  }
  if (const std::int16_t focus = GetDialogKeyboardFocusItem(record.dialog); focus != -1)
    SelectDialogItemText(record.dialog, focus, 0, 32767);
  return noErr;
}

// ---- Actions

void showError(StandardParameterDialogRecord* record, ConstStr255Param text) {
  OwnedContainer errors;
  if (KMNewAtomContainer_priv(errors.out()) != noErr || addErrorText(errors, errorIsStop, text) != noErr)
    return;
  KinemoErrorDialog alert = nullptr;
  if (CreateKinemoErrorDialog_priv(&alert, nullptr, nullptr, true, false, errors) != noErr) return;
  for (std::int16_t answer = 0; answer == 0;) {
    EventRecord event;
    WaitNextEvent(everyEvent, &event, 5);
    if (!handleBehind(record, &event)) answer = ProcessOneKinemoErrorDialogEvent_priv(alert, &event);
  }
  dropError("it is there", DisposeKinemoErrorDialog_priv(alert));
}

OSErr askTemporaryEffect(OSType type, std::int32_t action, Word parameter) {
  ComponentInstance effect = nullptr;
  if (const OSErr error = OpenADefaultComponent('imdc', type, &effect)) return error;
  const auto answer =
      static_cast<OSErr>(ImageCodecStandardParameterDialogDoAction(effect, nullptr, action, parameter));
  CloseComponent(effect);
  return answer;
}

// Nothing for the actions that need one.
std::optional<OSErr> actWithoutDialog(std::int32_t action, Word parameter) {
  if (action >= 37 && action <= 40) return askTemporaryEffect('geff', action, parameter);
  if (action < 16 || action > 18) return {};
  const auto container = parameter.to<KMAtomContainer>();
  const OSType type = container ? effectOf(container) : OSType{0};
  return type ? askTemporaryEffect(type, action, parameter) : OSErr{noErr};
}

// The effect's own preview, or else a picture and unimplementedEntry.
OSErr drawPreviewInto(const StandardParameterDialogRecord& record, const EffectPreview& preview) {
  if (record.effect) {
    const OSErr answer = tellEffect(record, dialogDrawPreview, &preview);
    if (answer != unimplementedEntry) return answer;
  }
  CGrafPtr port = nullptr;
  GDHandle device = nullptr;
  GetGWorld(&port, &device);
  SetGWorld(preview.world, nullptr);
  Rect bounds{};
  GetPortBounds(preview.world, &bounds);
  drawPreviewPicture(record, bounds);
  SetGWorld(port, device);
  return unimplementedEntry;
}

void EventProc(DialogRef, EventRecord* event, std::uint32_t* result, Word dialog) {
  const OSErr answer = withoutExceptions(
      [&] { return KMIsStandardParameterDialogEvent_priv(event, dialog.to<KMParameterDialog>()); });
  if (answer == parametersAccepted) *result = 'ok  ';
  if (answer == parametersCancelled) *result = 'not!';
}

// Events come only when the window is there, so it is shown here.
OSErr runModal(StandardParameterDialogRecord& record, const ParameterDialogRun& run) {
  if (record.isSheet) {
    record.sheet = run.sheet;
    if (!record.sheet.parent) record.sheet.parent = FrontWindow();
    SetThemeBackground(record.brush, 32, true);
  }
  const WindowRef window = record.window();
  const OSErr error = KMInstallDialogEventHandlers_priv(record.dialog, EventProc, &record, run.target);
  if (error != noErr) return error;
  record.showPending = false;
  dropError("then the dialog stands by itself",
            KMShowSheetWindow_priv(window, record.isSheet ? &record.sheet : nullptr));
  if (!record.isDismissed) RunAppModalLoopForWindow(window);
  return noErr;
}

std::int16_t menuNumber(Word menu) {
  return menu.to<MenuRef>() ? GetMenuID(menu.to<MenuRef>()) : std::int16_t{0};
}

}  // namespace

bool handleBehind(StandardParameterDialogRecord* record, EventRecord* event) {
  const bool isDrawing = event->what == eventUpdate || event->what == eventActivate;
  if (!isDrawing || !isParameterDialog(record) || event->message.to<WindowRef>() != record->window())
    return false;
  dropError("it is drawn again with the next event", KMIsStandardParameterDialogEvent_priv(event, record));
  return true;
}

bool isParameterDialog(const StandardParameterDialogRecord* record) { return dialogs.has(record); }

void takeDown(StandardParameterDialogRecord* record) {
  if (gInfo == record) gInfo = nullptr;
  // The windows behind may lack the memory to draw what was covered.
  withoutExceptions([&] { dropError("it goes in any case", closeEffect(*record)); });
  withoutExceptions([&] { LDispose(record->list); });
  withoutExceptions([&] {
    if (record->isSheet && !record->showPending)
      dropError("the window is closed next", KMHideSheetWindow_priv(record->window(), &record->sheet));
  });
  withoutExceptions([&] { KMCloseDialog_priv(record->dialog); });
  if (record->resourceFile != -1) StopUsingDorvikResFile_priv(record->resourceFile);
  delete record;
}

OSErr KMCreateStandardParameterDialog_priv(KMAtomContainer effects, KMAtomContainer parameters,
                                           std::uint32_t options, KMParameterDialog* out) {
  return withoutExceptions([&]() -> OSErr {
    if (QRGetComponentsThreadMode() != 0) return componentNotThreadSafeErr;
    if (!out) return paramErr;
    *out = nullptr;
    if (!parameters) return paramErr;
    const BusyCursor busy;
    constexpr std::uint32_t optionWasDown = 0x2;
    if (isOptionDown()) options |= optionWasDown;
    OwnedContainer installed;
    if (!effects) {
      dropError("the dialog says that there is no effect",
                KMGetEffectsListExtended_priv(installed.out(), -1, -1, 0, 0, 0, nullptr, nullptr));
      effects = installed;
    }
    checkCommonEffect();
    if (!effects || KMCountChildrenOfType_priv(effects, rootAtom, 'name') < 1) return noCodec;

    auto owned = std::make_unique<StandardParameterDialogRecord>();
    owned->options = options;
    owned->callersParameters = LentHandle(parameters);
    if (const OSErr error = KMCopyAtom_priv(parameters, rootAtom, owned->parameters.out())) return error;
    TypeSelectClear(&owned->typed);
    const DialogResources before(*owned);
    std::unique_ptr<StandardParameterDialogRecord, void (*)(StandardParameterDialogRecord*)> record(
        owned.release(), takeDown);
    OSErr error = StartUsingDorvikResFile_priv(&record->resourceFile);
    if (error == noErr) error = build(*record, effects);
    if (error == noErr && !dialogs.add(record.get())) error = memFullErr;
    if (error == noErr) *out = record.release();
    return error;
  });
}

OSErr KMDismissStandardParameterDialog_priv(KMParameterDialog dialog) {
  if (!dialogs.remove(dialog)) return paramErr;
  StandardParameterDialogRecord& record = *dialog;
  const std::int16_t file = CurResFile();
  CGrafPtr port = nullptr;
  GetPort(&port);
  const bool isPortOwn = port == GetDialogPort(record.dialog), isAtWork = record.calls > 0,
             isAccepted = record.lastItemHit == okButton;
  record.isDismissed = true;
  OSErr error = noErr;
  {
    const DialogCall call(record);
    const DialogResources resources(record);
    if (isAccepted && !record.effect && record.list) {
      const Big<OSType> none = 0;
      if (const KMAtom what = KMFindChildByID_priv(record.parameters, rootAtom, 'what', 1, nullptr))
        dropError("it has that size already",
                  KMSetAtomData_priv(record.parameters, what, sizeof none, &none));
    }
    if (isAccepted && record.panel) error = tellEffect(record, effectConfirm, nullptr);
    if (error == unimplementedEntry) error = noErr;  // it has nothing to confirm
    if (isAtWork) {
      // Perhaps it is the effect that calls, so it stays open.
      if (isAccepted && error == noErr) {
        const OSErr given = tellEffect(record, effectGetValues, record.parameters.operator KMAtomContainer());
        if (given == memFullErr) error = given;
      }
      HideWindow(record.window());
      QuitAppModalLoopForWindow(record.window());
    } else {
      // Until its end the panel may write values.
      const OSErr ended = closeEffect(record);
      if (ended != noErr) error = ended;
    }
    // Memory was short for some of the values: the old ones are better than half of the new ones.
    if (isAccepted && error != memFullErr) {
      const OSErr copied = replaceContainer(record.callersParameters.get(), record.parameters);
      if (copied != noErr) error = copied;
    }
  }
  if (isAtWork) return error;
  InitCursor();
  UseResFile(file);
  if (!isPortOwn) SetPort(port);
  return error;
}

OSErr KMStandardParameterDialogDoAction_priv(KMParameterDialog dialog, std::int32_t action, Word parameter) {
  const bool needsAddress = action == dialogSetSourcePicture || action == dialogSetTitle ||
                            action == dialogShowError || action == dialogDrawPreview ||
                            action == dialogRunModal;
  if (needsAddress && !parameter) return paramErr;
  if (action == dialogShowError && !dialog) {
    showError(nullptr, parameter.to<ConstStr255Param>());
    return noErr;
  }
  if (const auto answer = actWithoutDialog(action, parameter)) return *answer;
  if (!isParameterDialog(dialog)) return paramErr;
  StandardParameterDialogRecord& record = *dialog;
  const DialogCall call(record);
  const DialogResources resources(record);
  switch (action) {
    case dialogSetSecondMenu:
      record.secondMenu = menuNumber(parameter);
      break;
    case dialogSetEditMenu:
      record.editMenu = menuNumber(parameter);
      break;
    case dialogSetSourcePicture: {
      const auto& given = *parameter.to<const EffectSourcePicture*>();
      if (!given.picture || given.source < 1) break;
      const Rect frame = (**given.picture).frame;
      if (!EmptyRect(&frame))
        record.pictures[(given.source - 1) % 10] = LentHandle(reinterpret_cast<Handle>(given.picture));
      break;
    }
    case dialogSetTitle:
      SetWTitle(record.window(), parameter.to<ConstStr255Param>());
      break;
    case dialogShowError:
      showError(&record, parameter.to<ConstStr255Param>());
      return noErr;
    case dialogDrawPreview:
      return drawPreviewInto(record, *parameter.to<const EffectPreview*>());
    case dialogRestoreLayout:
      restoreLayout(record, parameter.to<KMAtomContainer>());
      break;
    case dialogStoreLayout:
      if (!parameter.to<KMAtomContainer>())
        return record.effect ? tellEffect(record, action, parameter) : OSErr{paramErr};
      storeLayout(record, parameter.to<KMAtomContainer>());
      break;
    case dialogSetEditCallout:
      record.editCallout = parameter.to<const EffectEditCallout*>()
                               ? *parameter.to<const EffectEditCallout*>()
                               : EffectEditCallout{};
      break;
    case dialogSetSampleTime:
      if (const auto* time = parameter.to<const EffectSampleTime*>()) {
        record.sampleTime = *time;
      } else {
        record.sampleTime.values[6] = 0;
      }
      break;
    case dialogRunModal:
      return runModal(record, *parameter.to<const ParameterDialogRun*>());
    default:
      break;
  }
  return tellEffect(record, action, parameter);
}
