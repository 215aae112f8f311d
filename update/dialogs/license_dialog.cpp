// A license agreement to read and to agree to.
#include <algorithm>
#include <climits>

#include "host/grevel.h"
#include "host/text_edit.h"
#include "update/dialogs/dialogs.h"
#include "update/dialogs/drawing.h"
#include "update/installing/installation.h"
#include "update/texts.h"

namespace {

constexpr std::int16_t textItem = 4, scrollItem = 5;

TEHandle textOfBar(ControlRef bar) { return GetControlReference(bar).to<TEHandle>(); }

void scrollTo(int line, TEHandle text) {
  const SavedWorld before;
  SetPort((*text)->port);
  const SavedColors colors;
  BackColor(whiteColor);
  TEScroll(0, (*text)->scrolled - line * (*text)->lineHeight, text);
}

// By how many lines each part of the bar scrolls.
int linesOf(std::int16_t part) {
  constexpr int page = 5;
  return part == upPart         ? -1
         : part == downPart     ? 1
         : part == pageUpPart   ? -page
         : part == pageDownPart ? page
                                : 0;
}

void packageLicenseScrollBarAction(ControlRef bar, std::int16_t part) {
  const int value = GetControlValue(bar);
  const int next = std::clamp<int>(value + linesOf(part), GetControlMinimum(bar), GetControlMaximum(bar));
  if (next == value) return;
  scrollTo(next, textOfBar(bar));
  SetControlValue(bar, static_cast<std::int16_t>(next));
}

void followThumb(ControlRef bar, Point start) {
  if (TrackControl(bar, start) != 0) scrollTo(GetControlValue(bar), textOfBar(bar));
}

bool packageLicenseDialogFilterProc(DialogRef dialog, EventRecord* event, std::int16_t* item) {
  const bool isHandled = KMStdDialogFilterProc_priv(dialog, event, item);
  if (isHandled || event->what != eventMouseDown) return isHandled;
  const SavedWorld before;
  SetPort(GetDialogPort(dialog));
  Point where = event->where;
  GlobalToLocal(&where);
  ControlRef own = nullptr, hit = nullptr;
  GetDialogItemAsControl(dialog, scrollItem, &own);
  const std::int16_t part = FindControl(where, GetDialogWindow(dialog), &hit);
  if (hit && hit == own) {
    if (part == thumbPart) {
      followThumb(hit, where);
    } else if (linesOf(part) != 0) {
      HandleControlClick(hit, where, event->modifiers, packageLicenseScrollBarAction);
    }
  }
  return isHandled;
}

struct DisposesText {
  void operator()(TEHandle text) const { TEDispose(text); }
};

// The text in the item's place, with room around it.
TEHandle makeText(DialogRef dialog, const std::u16string& contents) {
  const DrawingInDialog drawing(dialog);
  SetPortText(GetDialogPort(dialog), &dialogText);
  Rect bounds = boundsOf(dialog, textItem);
  constexpr std::int16_t margin = 4;
  InsetRect(&bounds, margin, margin);
  const TEHandle text = TENew(&bounds, &bounds);
  if (text) {
    FontMetrics metrics;
    GetFontMetrics(&metrics);
    (*text)->lineHeight = static_cast<std::int16_t>(metrics.ascent + metrics.descent);
    TESetUnicodeText(contents.data(), static_cast<std::int32_t>(contents.size()), text);
    TECalText(text);
  }
  return text;
}

}  // namespace

OSErr displayLicenseDialog(const LicenseAgreement& license, bool* agrees) {
  constexpr std::int16_t id = -19085, logoItem = 3, agreeButton = 1, disagreeButton = 2;
  *agrees = false;
  ServiceDialog dialog(id, dialogHasCancelItem | dialogTracksCursor);
  if (!dialog.isThere()) return resNotFound;
  const std::unique_ptr<TERec*, DisposesText> text(makeText(dialog, textForDialog(license.text)));
  if (!text) return memFullErr;
  const TERec& record = **text;
  const int height = std::max<int>(1, record.lineHeight), room = record.view.bottom - record.view.top;
  const int beyond = std::max(0, record.lineCount * height - room);
  const int mostLines = std::min((beyond + height - 1) / height, INT16_MAX);
  const Rect place = boundsOf(dialog, scrollItem);
  const ControlRef bar = NewControl(GetDialogWindow(dialog), &place, nullptr, true, 0, 0,
                                    static_cast<std::int16_t>(mostLines), scrollBar, text.get());
  if (!bar) return memFullErr;
  SetDialogItem(dialog, scrollItem, controlItem | disabledItem, bar, &place);
  dialog.setDrawing(logoItem, updateCheckDrawKMPict);
  dialog.setDrawing(textItem, packageLicenseDrawTextBox);
  dialog.setTitle(agreeButton, textForDialog(license.agreeTitle));
  dialog.setTitle(disagreeButton, textForDialog(license.disagreeTitle));
  dialog.show();
  *agrees = dialog.runToButton(packageLicenseDialogFilterProc) == agreeButton;
  return noErr;
}
