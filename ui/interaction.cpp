/*
 * Decides whether a dialog may be shown, from the program's information dictionary, the
 * components' thread mode, what the current thread may call, and a mark kept for each thread.
 * UserIsLeftAlone sets that mark for its lifetime through the begin and end calls, which have to
 * be nested. Without app globals the mark is neither set nor heeded.
 */
#include "ui/interaction.h"

#include <string>
#include <utility>

#include "foundation/app_globals.h"
#include "host/components.h"
#include "host/mirel/bundle.h"
#include "host/text.h"
#include "kinemo/threads.h"
#include "movie/records.h"
#include "movie/valid.h"

namespace {

// Threads that share their movies must not: each puts back what it has found, and the user could be left alone for ever.
constinit thread_local std::int32_t isSuppressed = 0;

bool runsInBackground() {
  // Worked out at the first call and kept for the life of the process.
  static const bool answer = [] {
    const MRDictionaryRef information = MRBundleGetInfoDictionary(MRBundleGetMainBundle());
    if (!information) return false;
    const void* const value = MRDictionaryGetValue(information, MRStringMakeConstant("LSBackgroundOnly"));
    char text[8] = {};
    if (!value) return false;
    MRStringGetCString(static_cast<MRStringRef>(value), text, sizeof text, encodingUTF8);
    return std::string(text) == "1" || std::string(text) == "true";
  }();
  return answer;
}

}  // namespace

std::int32_t KMBeginUserInteractionSuppression_priv() {
  // Hands back the earlier value, so an inner pair leaves the outer one in force: 0 becomes 1, the
  // inner end puts back 1, the outer end 0.
  return GetAppGlobals_priv() ? std::exchange(isSuppressed, 1) : 0;
}
void KMEndUserInteractionSuppression_priv(std::int32_t before) {
  if (GetAppGlobals_priv()) isSuppressed = before;
}

bool KMIsUserInteractionAllowed2_priv() {
  if (QRGetComponentsThreadMode() != 0) return false;
  return !GetAppGlobals_priv() || isSuppressed == 0;
}
bool KMIsUserInteractionAllowed_priv() {
  constexpr std::uint32_t mayCallAnything = 0x1;
  std::uint32_t information = 0;
  if (QRGetComponentsThreadMode() != 0) return false;
  // If the question itself fails, the thread is not held back.
  if (KMGetCurrentThreadInfo(mayCallAnything, &information) == 0 && !(information & mayCallAnything))
    return false;
  return !runsInBackground() && KMIsUserInteractionAllowed2_priv();
}

// isNeeded_ is declared first, so before_ can rely on it. The destructor goes by it and not by the
// movie, whose flag may have changed.
UserIsLeftAlone::UserIsLeftAlone(Movie movie)
    : isNeeded_(isMovie(movie) && (*movie)->importing.suppressInteraction),
      before_(isNeeded_ ? KMBeginUserInteractionSuppression_priv() : 0) {}
UserIsLeftAlone::~UserIsLeftAlone() {
  if (isNeeded_) KMEndUserInteractionSuppression_priv(before_);
}
