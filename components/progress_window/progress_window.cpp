// The usual progress of long operations: a window with a text, a bar, and a button that stops them. Where
// nobody can see it there is none, and the operations run all the same.
#include <algorithm>
#include <cstring>

#include "host/fixed.h"
#include "host/grevel/port_state.h"
#include "host/pascal_text.h"
#include "kinemo/calls/progress.h"
#include "kinemo/kinemo.h"
#include "shared/item_list.h"
#include "shared/show_dialog.h"
#include "shared/storage.h"

namespace {

// Items are numbered from 1 in the order in which open() adds them, so the button has to stay the
// first.
constexpr std::int16_t stopItem = 1;

// With the length first.
const char* textOf(std::int16_t operation) {
  // The length is octal and has to change with the text: \23 is 19, for the 19 characters of
  // "Exporting the movie".
  switch (operation) {
    case progressExport:
      return "\23Exporting the movie";
    case progressFlatten:
      return "\20Saving the movie";
    case progressCopy:
      return "\21Copying the movie";
    case progressLoadMovie:
    case progressLoadTrack:
    case progressLoadMedia:
      return "\21Loading the movie";
    default:
      return "\21Editing the movie";
  }
}

// dialog_ tells whether there is a window. While it is null, update() never asks to stop and
// close() has nothing to dispose of, so callers need not know whether open() made one. After
// close() it can be opened again.
class ProgressWindow {
 public:
  // Takes the window away if no close message came before.
  ~ProgressWindow() { close(); }
  void setPrompt(std::string_view text) { prompt_ = text; }

  void open() {
    // Windows belong to the main thread.
    if (dialog_ || GetCurrentEventLoop() != GetMainEventLoop()) return;
    ItemList items;
    items.add(buttonItem, {66, 306, 86, 386}, "Stop");
    // The text is taken here: a prompt that is set later shows when the window is opened the next
    // time.
    items.add(staticTextItem + disabledItem, {12, 14, 30, 386}, prompt_);
    const Rect bounds{140, 120, 240, 520};
    const SavedWorld port;
    // Made invisible, and shown when the bar is in it.
    dialog_ = NewFeaturesDialog(nullptr, &bounds, reinterpret_cast<ConstStr255Param>("\10Progress"), false,
                                modalDefinition, inFrontOfAll, false, {}, items.make(),
                                dialogHasThemeBackground | dialogHasThemeControls);
    if (!dialog_) return;
    SetDialogCancelItem(dialog_, stopItem);
    constexpr Rect barBounds{38, 14, 54, 386};
    // The bar goes from 0 to 1 as Fixed numbers, so that update() can set it without converting.
    // If it cannot be made, the window still has its text and its button.
    if (CreateProgressBarControl(GetDialogWindow(dialog_), &barBounds, 0, 0, fixedOne, false, &bar_) != noErr)
      bar_ = nullptr;
    showWhereUserIs(dialog_);
    // Drawn at once, since update() does not take the events that ask for drawing.
    DrawDialog(dialog_);
  }

  // True when the user wants it to stop.
  bool update(Fixed done) {
    if (!dialog_) return false;
    const SavedWorld port;
    if (bar_) SetControl32BitValue(bar_, std::clamp(done, 0, fixedOne));
    // Everything else waits until the operation is over.
    constexpr std::uint16_t input = 1 << eventMouseDown | 1 << eventMouseUp | 1 << eventKeyDown;
    EventRecord event;
    // Goes through the clicks and keys that are waiting, without waiting for more, so the
    // operation is hardly held up. Stop ends the loop, and later events stay in the queue.
    while (GetNextEvent(input, &event)) {
      std::int16_t item = 0;
      DialogRef hit = nullptr;
      // The standard filter makes Escape and Command-period a hit of the cancel item, which open()
      // set to the Stop button. Other events go on to the dialog.
      const bool isHit = StdFilterProc(dialog_, &event, &item) ||
                         (IsDialogEvent(&event) && DialogSelect(&event, &hit, &item) && hit == dialog_);
      if (isHit && item == stopItem) return true;
    }
    return false;
  }

  void close() {
    // dialog_ is cleared as it is handed over, so closing twice does no harm. The bar goes with
    // its window and is merely forgotten.
    if (dialog_) DisposeDialog(std::exchange(dialog_, nullptr));
    bar_ = nullptr;
  }

 private:
  std::string prompt_ = "One moment, please";
  DialogRef dialog_ = nullptr;
  ControlRef bar_ = nullptr;
};

// --- The procedures. Their reference constant is the component.

OSErr tell(ComponentInstance window, std::int16_t message, Fixed done) {
  // Stays 0 for messages other than progressUpdate, which therefore return noErr. A wish to stop
  // becomes userCanceledErr, the way an operation learns of it.
  std::uint8_t isStopped = 0;
  if (message == progressOpen) ProgressOpenMessage(window);
  if (message == progressUpdate) ProgressUpdateMessage(window, done, &isStopped);
  if (message == progressClose) ProgressCloseMessage(window);
  return isStopped ? OSErr{userCanceledErr} : OSErr{noErr};
}

ComponentResult showImageProgress(Word message, Word done, Word window) {
  return tell(window.to<ComponentInstance>(), message.to<std::int16_t>(), done.to<Fixed>());
}
OSErr showMovieProgress(Movie, std::int16_t message, std::int16_t operation, Fixed done, Word window) {
  const auto instance = window.to<ComponentInstance>();
  // Comes before tell(), because opening the window puts the text into it. Image operations set
  // none and show the prompt that the component has.
  if (message == progressOpen) ProgressSetPrompt(instance, textOf(operation));
  return tell(instance, message, done);
}

// --- Calls

OSErr getImageProcedure(Word, ICMProgressProcRecord* record) {
  if (!record) return paramErr;
  // The reference constant is left to the caller, who has to put the component instance there:
  // showImageProgress() sends its messages to it.
  record->procedure = showImageProgress;
  return noErr;
}
OSErr getMovieProcedure(Word, MovieProgressUPP* procedure) {
  if (!procedure) return paramErr;
  *procedure = showMovieProgress;
  return noErr;
}

OSErr openMessage(ProgressWindow* window) {
  window->open();
  return noErr;
}
OSErr updateMessage(ProgressWindow* window, Fixed done, std::uint8_t* isStopped) {
  const bool isWanted = window->update(done);
  if (isStopped) *isStopped = isWanted;
  return noErr;
}
OSErr closeMessage(ProgressWindow* window) {
  window->close();
  return noErr;
}
OSErr setPrompt(ProgressWindow* window, const unsigned char* text) {
  if (!text) return paramErr;
  // prompt_ keeps a copy of the characters, so the caller's text may go afterwards.
  window->setPrompt(charactersOf(text));
  return noErr;
}

constexpr ComponentOperation operations[] = {
    {openComponentSelector, receiveCall<makeStorage<ProgressWindow>>},
    {closeComponentSelector, receiveCall<deleteStorage<ProgressWindow>>},
    {ProgressGetICMProcSelector, receiveCall<getImageProcedure>},
    {ProgressGetMovieProcSelector, receiveCall<getMovieProcedure>},
    {ProgressOpenMessageSelector, receiveCall<openMessage>},
    {ProgressUpdateMessageSelector, receiveCall<updateMessage>},
    {ProgressCloseMessageSelector, receiveCall<closeMessage>},
    {ProgressSetPromptSelector, receiveCall<setPrompt>},
};
const ComponentRegistration registrations[] = {
    {{'prog', 'dflt', 'vlmr', componentIsThreadSafe, 0}, 1, "Progress", operations, {}}};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = std::size(registrations);
  return registrations;
}
