#include "update/update_check.h"

#include <utility>

#include "foundation/app_globals.h"
#include "foundation/movie_list.h"
#include "foundation/preferences.h"
#include "host/drop_error.h"
#include "host/grevel.h"
#include "host/theme.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/error_numbers.h"
#include "movie/records.h"
#include "movie/tasking.h"
#include "ui/interaction.h"
#include "update/checks/announcements.h"
#include "update/checks/check_preferences.h"
#include "update/dialogs/dialogs.h"
#include "update/dialogs/drawing.h"
#include "update/dialogs/scrolling_text.h"
#include "update/links.h"
#include "update/log.h"
#include "update/responses.h"
#include "update/texts.h"

namespace {

enum : std::int16_t { firstButton = 1, secondButton = 2, messageItem = 3, notifyItem = 4, logoItem = 5 };
constexpr std::int16_t announcementDialog = -19090;
enum : std::int16_t { couldNotAsk = 4, isNoAnswer = 5 };  // of `checkTexts`

// --- The check that goes on while movies play

// The first movie of the program that may, when none is at it.
Movie chooseMovie() {
  const AppGlobals* const application = GetAppGlobals_priv();
  if (!application || application->isBeingDestroyed) return nullptr;
  Movie chosen = nullptr;
  for (std::int32_t i = GetNumMoviesInGlobals_priv() - 1; i >= 0; --i) {
    const MovieListEntry entry = movieListEntry(i);
    if (!entry.movie || !*entry.movie || (*entry.movie)->disposing ||
        !(*entry.movie)->info.updateCheckAllowed)
      continue;
    if ((*entry.movie)->tasking.updateCheck.state != UpdateCheckState::none) return nullptr;
    if (entry.applicationID == application->applicationID) chosen = entry.movie;
  }
  return chosen;
}

// A check that fails comes again in five minutes.
constexpr std::uint32_t soon = 300;

void checkSucceeded() {
  dropError("the server is asked once more", setLastCheckTime(secondsNow()));
  dropError("the server is asked once more", setNextCheckUpdateTime(secondsNow() + oneWeek));
}

void sendQuestion(Movie movie) {
  const std::uint32_t now = secondsNow(), lastCheck = lastCheckTime();
  auto& check = (*movie)->tasking.updateCheck;
  check.state = UpdateCheckState::none;
  OwnedHandle info, url;
  OwnedInstance handler;
  OSErr error = setLastCheckTime(lastCheck);
  if (error == noErr) error = setNextCheckUpdateTime(now + soon);
  if (error == noErr)
    error = makeTextHandle(createUpdateCheckInfo("updatecheck", &lastCheck, false), info.out());
  if (error == noErr) error = KMInstallGetURL('news', info, url.out());
  if (error == noErr) error = dataHOpenForReadByURL(url, 0, handler.out());
  if (error != noErr) return;
  check = {UpdateCheckState::waitsForServer, handler.release(), now};
}

// The whole text, or dataStillArriving.
OSErr readAnswer(ComponentInstance handler, Handle* text) {
  constexpr std::int64_t longest = 16 << 20;
  std::int64_t size = 0, available = 0;
  DataHTask(handler);
  auto error = static_cast<OSErr>(DataHGetAvailableFileSize64(handler, &available));
  if (error == noErr && available > longest) error = memFullErr;  // it may have no end
  if (error == noErr) error = static_cast<OSErr>(DataHGetFileSizeAsync(handler, &size, nullptr, 0));
  if (error != noErr) return error;
  if (size > longest) return memFullErr;
  if (available < size) return dataStillArriving;
  OwnedHandle made(QRMemNewHandle(static_cast<Size>(size)));
  if (!made) return memFullErr;
  error = static_cast<OSErr>(DataHGetData(handler, Handle{made}, 0, 0, static_cast<Size>(size)));
  if (error == noErr) *text = made.release();
  return error;
}

// A message that is longer than its place scrolls.
void showMessage(DialogRef dialog, const std::u16string& message, ScrollingText* text) {
  const Rect place = boundsOf(dialog, messageItem);
  Point needed{0, static_cast<std::int16_t>(place.right - place.left)};
  {
    const DrawingInDialog drawing(dialog);
    const auto string = stringOf(message);
    if (GetThemeTextDimensions(string, themeCurrentPortFont, themeActive, true, &needed, nullptr) != noErr)
      return;
  }
  const int height = place.bottom - place.top;
  if (needed.v <= height) return;
  const int width = boundsOf(dialog, announcementBarItem).left - place.left;
  SizeDialogItem(dialog, messageItem, static_cast<std::int16_t>(width), static_cast<std::int16_t>(height));
  dropError("without memory the text is missing",
            text->show(dialog, messageItem, announcementBarItem, message));
}

struct Answer {
  bool wasShown = false, opensLink = false;
};
// `wantsNews` is what the user has said about it, before and afterwards.
Answer showAnnouncement(const AnnouncementResult& news, bool* wantsNews) {
  KMUpdateCheckDialogState state;
  state.message = news.message;
  ServiceDialog dialog(announcementDialog, dialogHasDefaultItem | dialogHasCancelItem, &state);
  if (!dialog.isThere()) return {};
  dialog.setTitle(firstButton, news.firstButton);
  dialog.setTitle(secondButton, news.secondButton);
  dialog.setDrawing(messageItem, updateCheckDrawMessage);
  dialog.setDrawing(logoItem, updateCheckDrawKMPict);
  dialog.setCheck(notifyItem, *wantsNews);
  ScrollingText text;
  showMessage(dialog, state.message, &text);
  dialog.show();
  for (;;) {
    const std::int16_t item = dialog.run(announcementFilterProc);
    if (item == notifyItem) {
      *wantsNews = !*wantsNews;
      dialog.setCheck(notifyItem, *wantsNews);
    }
    if (item == firstButton || item == secondButton || item == 0) return {true, item == firstButton};
  }
}

void takeAnswer(Handle text) {
  bool wantsNews = !userWantsNoNews();
  AnnouncementResult news;
  if (parseKMAnnouncementXML(text, &news) != noErr) return;
  dropError("the server is asked once more", SetKinemoPreference_priv('inin', nullptr));
  if (news.announces && lastAnnouncementID() < news.checkID) {
    const Answer answer = showAnnouncement(news, &wantsNews);
    if (answer.wasShown) dropError("the news is shown once more", setLastKMAnnounceCheckID(news.checkID));
    if (answer.opensLink) openLink(news.link);
  }
  dropError("the user is asked once more", setDontUpdateNotify(!wantsNews));
  checkSucceeded();
}

void waitForAnswer(Movie movie) {
  constexpr std::uint32_t patience = 15;
  const auto& check = (*movie)->tasking.updateCheck;
  OwnedHandle text;
  OSErr error = memFullErr;
  if (secondsNow() - check.start <= patience) error = readAnswer(check.handler, text.out());
  if (error == dataStillArriving) return;
  // The dialog runs events, and the movie may go with one of them.
  endUpdateCheck(movie);
  setupNextTaskMovieTime_priv(movie);
  if (error == noErr) takeAnswer(text);
}

void arm() {
  // One that lies further away was set while the clock was wrong.
  const std::uint32_t now = secondsNow(), next = nextCheckTime();
  if (now < next && next - now <= oneWeek) return;
  const Movie movie = chooseMovie();
  if (!movie) return;
  (*movie)->tasking.updateCheck.state = UpdateCheckState::isDue;
  setupNextTaskMovieTime_priv(movie);
}

void takeStep(Movie movie) {
  if (userWantsNoNews() || !KMIsUserInteractionAllowed_priv()) {
    if (movie) endUpdateCheck(movie);
  } else if (!movie) {
    arm();
  } else if ((*movie)->tasking.updateCheck.state == UpdateCheckState::isDue) {
    sendQuestion(movie);
    setupNextTaskMovieTime_priv(movie);
  } else if ((*movie)->tasking.updateCheck.state == UpdateCheckState::waitsForServer) {
    waitForAnswer(movie);
  }
}

// --- The check that the user asks for

class SynchronousCheck {
 public:
  explicit SynchronousCheck(KMMissingSoftwareRequest* request) : request_(request) {}

  void run() {
    UpdateLogFileCheck_priv();
    UpdateLogFilePrintf("\n=======================================================\nKM Update Check Begun\n");
    wantsNews_ = !userWantsNoNews();
    if (isConnected()) ask();
    dropError("the user is asked once more", setDontUpdateNotify(!wantsNews_));
    if (isAnswered_) {
      checkSucceeded();
    } else {
      dropError("the server is asked once more", setLastCheckTime(lastCheckTime()));
      dropError("the server is asked once more", setNextCheckUpdateTime(secondsNow() + soon));
    }
    if (state_.showsWatch) InitCursor();
    if (news_.announces) dropError("the news is shown once more", setLastKMAnnounceCheckID(news_.checkID));
    if (opensLink_) openLink(news_.link);
  }

 private:
  bool isConnected() {
    bool connected = false;
    const OSErr error = GuaranteeConnectedToNetwork(&connected, request_, 'cuss', nullptr, 0);
    if (!connected) {
      UpdateLogFilePrintf("\tApparently we are not connected to the network\n");
    } else if (error != noErr) {
      UpdateLogFilePrintf("\tGuaranteeConnectedToNetwork FAILED (%d)\n", error);
    }
    return connected && error == noErr;
  }

  void ask() {
    ServiceDialog dialog(announcementDialog, dialogHasDefaultItem | dialogHasCancelItem, &state_);
    if (!dialog.isThere()) return;
    OwnedHandle info;
    OSErr error = makeTextHandle(createUpdateCheckInfo("full", nullptr, !wantsNews_), info.out());
    if (error == noErr) error = KMInstallNewPackage('news', info, 0, package_.out());
    if (error != noErr) {
      UpdateLogFilePrintf("\tKMInstallNewPackage:news FAILED (%d)\n", error);
      displayMissingErrorDialog(checkTexts, couldNotAsk);
      return;
    }
    state_.package = package_;
    enum : std::int16_t { looksForNews = 1, hasNoNews = 2 };
    state_.message = updateText(checkTexts, looksForNews);
    dialog.setDrawing(messageItem, updateCheckDrawMessage);
    dialog.setDrawing(logoItem, updateCheckDrawKMPict);
    dialog.setCheck(notifyItem, wantsNews_);
    enableButton(dialog, firstButton, false);
    dialog.show();
    ScrollingText text;
    bool wasTold = false;
    for (;;) {
      const std::int16_t item = dialog.run(updateCheckSyncFilterProc);
      if (item == notifyItem) {
        wantsNews_ = !wantsNews_;
        dialog.setCheck(notifyItem, wantsNews_);
      }
      if (state_.isLoaded && !wasTold) {
        wasTold = true;
        if (!takeNews()) {
          displayMissingErrorDialog(checkTexts, isNoAnswer);
          return;
        }
        state_.message = news_.announces ? news_.message : updateText(checkTexts, hasNoNews);
        dialog.setTitle(firstButton, news_.firstButton);
        dialog.setTitle(secondButton, news_.secondButton);
        enableButton(dialog, firstButton, !news_.announces || !news_.firstButton.empty());
        showMessage(dialog, state_.message, &text);
        DrawDialog(dialog);
      }
      if (state_.error != 0 || item == firstButton || item == secondButton || item == 0) {
        opensLink_ = news_.announces && item == firstButton;
        return;
      }
    }
  }

  bool takeNews() {
    OwnedHandle text;
    if (KMInstallGetPackageData(package_, text.out()) != noErr) return false;
    UpdateLogFilePrintf("\tKM update check complete, parse announcement...\n");
    isAnswered_ = parseKMAnnouncementXML(text, &news_) == noErr;
    return isAnswered_;
  }

  KMMissingSoftwareRequest* request_;
  KMUpdateCheckDialogState state_;
  OwnedPackage package_;
  AnnouncementResult news_;
  bool wantsNews_ = true, opensLink_ = false, isAnswered_ = false;
};

}  // namespace

void DoMovieUpdateCheck_priv(Movie movie, std::uint32_t flags) {
  if (!isUpdateThread()) return;
  constexpr std::uint32_t atOnce = 0x1;
  if (flags & atOnce) {
    doMovieUpdateCheckSync(nullptr);
  } else if (!movie || isMovie(movie)) {
    withoutExceptions([&] { takeStep(movie); });
  }
}

void endUpdateCheck(Movie movie) {
  const auto check = std::exchange((*movie)->tasking.updateCheck, {});
  if (!check.handler) return;
  DataHCloseForRead(check.handler);
  CloseComponent(check.handler);
}

void doMovieUpdateCheckSync(KMMissingSoftwareRequest* request) {
  withoutExceptions([&] { SynchronousCheck(request).run(); });
}
