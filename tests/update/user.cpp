/*
 * Plays a user who presses a button in each dialog. A repeating timer calls act, which waits until
 * the front dialog can be answered; answer then notes its words, lets accepts choose between the
 * first two buttons and clicks through the input script.
 */
#include "tests/update/user.h"

#include "host/controls.h"
#include "host/counting.h"
#include "host/grevel.h"
#include "host/pascal_text.h"

namespace {

constexpr std::int16_t firstButton = 1, secondButton = 2;

std::string wordsOf(DialogRef dialog) {
  Str255 text{};
  ControlRef control = nullptr;
  if (GetDialogItemAsControl(dialog, firstButton, &control) == noErr) GetControlTitle(control, text);
  std::string words(charactersOf(text));
  for (const std::int16_t i : upTo(CountDITL(dialog))) {
    std::int16_t kind = 0;
    Rect place;
    GetDialogItem(dialog, i, &kind, nullptr, &place);
    // The kind may carry the disabled bit, which is masked out so that such texts count as well.
    if ((kind & ~disabledItem) != staticTextItem || GetDialogItemAsControl(dialog, i, &control) != noErr)
      continue;
    GetDialogItemText(control, text);
    words += ": " + std::string(charactersOf(text));
  }
  return words;
}

}  // namespace

User::User() : accepts([](const std::string& words) { return !words.starts_with("Try Again"); }) {
  constexpr double moment = 0.1;
  // The timer holds this object's address, so the destructor has to remove it.
  InstallEventLoopTimer(GetMainEventLoop(), moment, moment, act, this, &timer_);
}
User::~User() { RemoveEventLoopTimer(timer_); }

void User::act(EventLoopTimerRef, void* self) {
  // A busy machine comes back when the next moment is over, and what was pressed before still waits.
  EventRecord waiting;
  // EventAvail leaves the event in the queue. While an earlier click waits there, a second one
  // might hit the next dialog.
  if (EventAvail(1 << eventMouseDown | 1 << eventMouseUp, &waiting)) return;
  const DialogRef dialog = GetDialogFromWindow(FrontWindow());
  ControlRef button = nullptr;
  if (!dialog || GetDialogItemAsControl(dialog, firstButton, &button) != noErr) return;
  if (IsControlActive(button) && GetControlHilite(button) != inactivePart)
    static_cast<User*>(self)->answer(dialog);
}

void User::answer(DialogRef dialog) {
  answered.push_back(wordsOf(dialog));
  std::int16_t kind = 0;
  Rect place;
  GetDialogItem(dialog, accepts(answered.back()) ? firstButton : secondButton, &kind, nullptr, &place);
  CGrafPtr port = nullptr;
  GetPort(&port);
  SetPort(GetDialogPort(dialog));
  // Five pixels inside the button's corner, in the dialog's own coordinates. LocalToGlobal goes by
  // the current port, which is why the dialog's port is set around it.
  Point where{static_cast<std::int16_t>(place.top + 5), static_cast<std::int16_t>(place.left + 5)};
  LocalToGlobal(&where);
  SetPort(port);
  input_.moveMouse(where).pressButton().releaseButton();
}
