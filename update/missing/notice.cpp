// Telling the user what is missing, and the system's own updater.
#include <cstdio>

#include "foundation/movie_list.h"
#include "host/clock.h"
#include "host/counting.h"
#include "host/descriptors.h"
#include "host/drop_error.h"
#include "host/launching.h"
#include "host/mirel/mirel.h"
#include "host/system.h"
#include "movie/listed_movie.h"
#include "movie/media_samples.h"
#include "movie/movie_properties.h"
#include "movie/process_properties.h"
#include "movie/records.h"
#include "update/dialogs/dialogs.h"
#include "update/links.h"
#include "update/missing/missing_list.h"
#include "update/missing_software.h"
#include "update/other_applications.h"
#include "update/packages/package_list.h"
#include "update/preference_atoms.h"
#include "update/responses.h"
#include "update/state.h"
#include "update/texts.h"

namespace {

void loadStoredList() {
  const PreferenceAtoms stored('miss');
  const KMAtom first =
      stored.exists() ? KMFindChildByIndex_priv(stored.container(), stored.atom(), 'miss', 1, nullptr) : 0;
  if (first)
    dropError("what is missing is noticed again",
              KMCopyAtom_priv(stored.container(), first, &updateState().missing));
}

bool userWantsToKnow() {
  bool wants = false;
  return KMGetProcessProperty_priv('kges', 'miss', sizeof wants, &wants, nullptr) == noErr && wants;
}

std::string pageOf(const StoredDescription& missing) {
  const VendorSite site = readVendorSite();
  if (site.address.empty()) return {};
  char query[128];
  std::snprintf(query, sizeof query, "?os=%s&ctype=%x&csubtype=%x", "HaldenOS", +missing.type,
                +missing.subtype);
  return site.address + "main/php/KMComponents.php" + query;
}

// The words of whoever reported it come before the usual ones.
std::u16string ownMessage(KMAtomContainer list, KMAtom atom) {
  std::string text;
  getAtomText(list, atom, 'msg ', INT32_MAX, &text);
  return textForDialog(text);
}

bool needs(Media media, const StoredDescription& missing) {
  if (!media) return false;
  if (missing.type == 'mhlr') return (*media)->handlerDesc.subType == missing.subtype;
  const OwnedHandle description(QRMemNewHandle(0));
  const auto sample = reinterpret_cast<SampleDescriptionHandle>(Handle{description});
  for (std::int32_t i = GetMediaSampleDescriptionCount_priv(media); sample && i > 0; --i) {
    if (GetMediaSampleDescription_priv(media, i, sample) == noErr && (*sample)->format == missing.subtype)
      return true;
  }
  return false;
}

// Of the film that needs it; empty when it is no longer open.
std::u16string nameOfFilmThatNeeds(const StoredDescription& missing) {
  for (std::int32_t i = 0; i < GetNumMoviesInGlobals_priv(); ++i) {
    const ListedMovie listed(i);
    const Movie movie = listed.get();
    for (std::int32_t track = 0; movie && track < (*movie)->trackCount; ++track) {
      if (!needs((*(*movie)->tracks[track])->media, missing)) continue;
      Owned<MRStringRef> name;
      dropError("empty without one",
                KMGetMovieProperty_priv(movie, 'moov', 'name', sizeof(MRStringRef), name.out(), nullptr));
      char text[1024];
      return name && MRStringGetCString(name, text, sizeof text, encodingUTF8) ? textForDialog(text)
                                                                               : std::u16string();
    }
  }
  return {};
}

std::u16string messageAbout(const StoredDescription& missing, bool hasPage) {
  constexpr std::int16_t usualText = 1, textWithName = 27, vendorText = 28;
  const std::u16string name = nameOfFilmThatNeeds(missing);
  std::u16string text = updateText(updateTexts, name.empty() ? usualText : textWithName);
  if (const std::size_t place = text.find(u"^0"); place != text.npos) text.replace(place, 2, name);
  return hasPage ? text + u' ' + updateText(updateTexts, vendorText) : text;
}

void showNotice(const StoredDescription& missing, const std::u16string& ownText) {
  constexpr std::int16_t id = -19082, openButton = 1, logoItem = 3, messageItem = 4;
  const std::string page = pageOf(missing);
  {
    ServiceDialog dialog(id, dialogHasDefaultItem | dialogHasCancelItem | dialogTracksCursor);
    if (!dialog.isThere()) return;
    dialog.setDrawing(logoItem, updateCheckDrawKMPict);
    dialog.setText(messageItem, ownText.empty() ? messageAbout(missing, !page.empty()) : ownText);
    if (page.empty()) {
      enableButton(dialog, openButton, false);
      HideDialogItem(dialog, openButton);
    }
    dialog.show();
    if (dialog.runToButton() != openButton) return;
  }
  openLink(page);
}

// Whether it was installed since it was reported.
bool isInstalled(KMAtomContainer list, KMAtom atom) {
  const KMAtom result = KMFindChildByID_priv(list, atom, 'rslt', 1, nullptr);
  Big<std::int16_t> value = 0;
  return result && KMCopyAtomDataToPtr_priv(list, result, false, sizeof value, &value, nullptr) == noErr &&
         value >= 1;
}

// What was told goes into the stored list, and what was installed comes out of it.
void updateStoredList(KMAtomContainer pending) {
  PreferenceAtoms stored('miss', Preferences::toChange);
  if (stored.error() != noErr || stored.makeAtom() != noErr) return;
  std::uint32_t now = 0;
  GetDateTime(&now);
  bool hasChanged = false;
  const std::int16_t count = KMCountChildrenOfType_priv(pending, rootAtom, 'miss');
  for (const std::int16_t i : upTo(count)) {
    const KMAtom atom = KMFindChildByIndex_priv(pending, rootAtom, 'miss', i, nullptr);
    MissingItem item;
    if (!readMissingItem(pending, atom, &item)) continue;
    if (isInstalled(pending, atom)) {
      const KMAtom known = findMissingItem(stored.container(), stored.atom(), item);
      if (known && KMRemoveAtom_priv(stored.container(), known) == noErr) hasChanged = true;
      continue;
    }
    const OwnedHandle message(QRMemNewHandle(0));
    const KMAtom text = KMFindChildByID_priv(pending, atom, 'msg ', 1, nullptr);
    const bool hasText = text && message && KMCopyAtomDataToHandle_priv(pending, text, message) == noErr;
    bool isNew = false;
    if (addMissingItem(stored.container(), stored.atom(), item, hasText ? Handle{message} : nullptr, now,
                       &isNew) == noErr &&
        isNew)
      hasChanged = true;
  }
  if (hasChanged) dropError("what is missing is noticed again", stored.store());
}

}  // namespace

void installMissingSoftware(bool takesStoredList) {
  UpdateState& state = updateState();
  if (state.noticeIsShown) return;  // the list is in use
  if (takesStoredList && !state.missing) loadStoredList();
  if (!state.missing) return;
  state.noticeIsShown = true;
  // What is reported while the notice is shown begins a list of its own.
  const OwnedContainer pending(std::exchange(state.missing, nullptr));
  withoutExceptions([&] {
    if (!userWantsToKnow()) return;
    MissingItem first;
    const KMAtom atom = KMFindChildByIndex_priv(pending, rootAtom, 'miss', 1, nullptr);
    if (atom) readMissingItem(pending, atom, &first);
    const bool isFlash = first.description.type == 'mhlr' && first.description.subtype == 'flsh';
    // A film that plays on behind the notice reports the same again with each picture.
    updateStoredList(pending);
    if (!isFlash) showNotice(first.description, ownMessage(pending, atom));
  });
  state.noticeIsShown = false;
  constexpr double delay = 1;
  if (state.missing) state.report.arm(elResponseSuccess, delay);
}

void LaunchVelmarPatchwell() {
  std::uint32_t system = 0;
  constexpr std::uint32_t lastWithoutTool = 0x101F;
  if (Gestalt('sysv', &system) == noErr && system > lastWithoutTool) {
    FSRef tool;
    bool isFolder = false;
    const std::string arguments[] = {"-BringToFront", "YES"};
    if (FSPathMakeRef("/System/Library/Quorel/Patchwell.app/Contents/Resources/PatchwellCheck", &tool,
                      &isFolder) == noErr)
      LSOpenApplication(&tool, arguments);
    return;
  }
  ProcessSerialNumber running;
  constexpr OSType updater = 'ptwl';
  OSErr error = findProcess(updater, 0, &running);
  if (error != noErr) {
    FSRef application;
    error = LSFindApplicationForInfo(updater, MRLiteral("velmar.Patchwell"), &application);
    if (error == noErr) error = LSOpenApplication(&application);
    if (error == noErr) error = findProcess(updater, 0, &running);
  }
  if (error != noErr) {
    constexpr std::int16_t halfASecond = 30;
    SysBeep(halfASecond);
    return;
  }
  OwnedDesc target, event;
  error = VECreateDesc('psn ', &running, sizeof running, &target);
  if (error == noErr) error = VECreateVelmarEvent('pwcp', 'dupn', &target, -1, 0, &event);
  constexpr std::uint32_t noReply = 1;
  if (error == noErr) VESend(&event, nullptr, noReply, 0, -1);
}
