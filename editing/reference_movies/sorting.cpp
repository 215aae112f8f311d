// Leaves out what does not suit this computer, user and connection, and puts the best movie first.
#include <algorithm>
#include <bit>
#include <optional>

#include "editing/reference_movies/choices.h"
#include "foundation/preferences.h"
#include "host/components.h"
#include "kinemo/calls/network_status.h"

namespace {

// The movies that ask for a faster computer cannot be played. When it cannot be measured, all others can.
OSErr leaveOutByComputerSpeed(MovieChoices& choices) {
  // Filled at most once, and only when a usable choice asks for a speed, as measuring takes time.
  std::optional<std::uint16_t> rating;
  for (MovieChoice& choice : choices.all) {
    if (!choice.isUsable || choice.computerSpeed == 0) continue;
    if (!rating) {
      std::uint16_t measured = 0;
      if (const OSErr error = KMAltGetComputerSpeed_priv(&measured)) return error;
      rating = measured;
    }
    choice.isUsable = choice.computerSpeed <= *rating;
  }
  return noErr;
}

// The user's language is tried first, then 0. The first that a usable choice has wins, and then
// only it and -1 stay: for a user of 3, choices of 0, 3 and -1 lose the 0. When neither is found,
// nothing is dropped.
void leaveOutByLanguage(MovieChoices& choices) {
  constexpr std::int16_t any = -1, usual = 0;
  for (const std::int16_t language : {languageOfUser(), usual}) {
    const auto speaks = [&](const MovieChoice& choice) {
      // A movie already ruled out mustn't decide the language, or the others would be dropped for
      // one that can't be played.
      return choice.isUsable && choice.language == language;
    };
    if (std::none_of(choices.all.begin(), choices.all.end(), speaks)) continue;
    for (MovieChoice& choice : choices.all) {
      if (choice.language != language && choice.language != any) choice.isUsable = false;
    }
    return;
  }
}

void leaveOutByNetwork(MovieChoices& choices) {
  // Asked for once, at the first choice with a list. If the component can't be opened or gives no
  // answer, all choices stay as they were.
  std::optional<std::int32_t> status;
  for (MovieChoice& choice : choices.all) {
    if (!choice.networkStatuses) continue;
    if (!status) {
      std::int32_t answer = -2;
      OwnedInstance network;
      if (OpenADefaultComponent('nets', 'nets', network.out()) != noErr) return;
      if (NetworkStatusGetCurrent(network, &answer) != noErr) return;
      status = answer;
    }
    const auto& all = *choice.networkStatuses;
    choice.isUsable &= std::find(all.begin(), all.end(), *status) != all.end();
  }
}

// The one that makes the most of the connection; when all are too much for it, the least demanding one.
bool isBetter(const MovieChoice& a, const MovieChoice& b, std::uint32_t speed) {
  const bool fits = a.dataRate <= speed;
  if (fits != (b.dataRate <= speed)) return fits;
  // Among those that fit the higher rate wins, among those that don't the lower: at a speed of
  // 51200, 40000 beats 20000, but 60000 beats 80000.
  if (a.dataRate != b.dataRate) return fits == (a.dataRate > b.dataRate);
  if (a.quality != b.quality) return a.quality > b.quality;
  if (!fits) return false;
  // Ratings count only when both have one, which is why the order can run in a circle. Take A with
  // rating 3 and no category, B with rating 1 and two, C unrated with one: A beats B, B beats C,
  // and C beats A.
  if (a.contentRating && b.contentRating && a.contentRating != b.contentRating) {
    return a.contentRating > b.contentRating;
  }
  return std::popcount(a.contentCategories) > std::popcount(b.contentCategories);
}

}  // namespace

OSErr kmSortReferenceMoviesWithSpeed(MovieChoiceList list, std::uint32_t speed, KMAtomContainer* choices) {
  if (!list || !choices) return paramErr;
  OwnedContainer sorted;
  OSErr error = KMNewAtomContainer_priv(sorted.out());
  if (error != noErr) return error;
  // A single movie is spared these checks, but not those made while parsing. The marks stay in the
  // caller's list.
  if (list->all.size() > 1) {
    error = leaveOutByComputerSpeed(*list);
    leaveOutByLanguage(*list);
    leaveOutByNetwork(*list);
  }
  // Pointers into the list's vector, which must not grow or shrink until the loop below is done.
  std::vector<const MovieChoice*> left;
  for (const MovieChoice& choice : list->all) {
    if (choice.isUsable) left.push_back(&choice);
  }
  while (!left.empty()) {
    // No sorting: of three choices each can be better than the next one.
    auto best = left.begin();
    for (auto other = best + 1; other != left.end(); ++other) {
      if (isBetter(**other, **best, speed)) best = other;
    }
    const Handle dataRef = (*best)->dataRef;
    // The insertion gets a bare pointer into the handle, which must not move meanwhile.
    const HandleLock lock(dataRef);
    error = KMInsertChild_priv(sorted, rootAtom, 'rdrf', 0, 0,
                               static_cast<std::int32_t>(QRMemGetHandleSize(dataRef)), *dataRef, nullptr);
    if (error != noErr) break;
    left.erase(best);
  }
  *choices = sorted.release();
  // After a failed insertion the caller still receives the container, with the movies put in
  // before it.
  return error;
}

OSErr KMParseReferenceAtom_priv(Handle atom, KMAtomContainer* choices) {
  if (!choices) return paramErr;
  *choices = nullptr;
  MovieChoiceList list = nullptr;
  std::uint32_t speed = 0;
  OSErr error = kmParseReferenceAtom(atom, &list);
  // Without a source there is no base URL, so bestRateOnDisk adds nothing and the connection alone
  // decides.
  if (error == noErr) error = kmGetReferenceDesiredSpeed(nullptr, list, &speed);
  if (error == noErr) error = kmSortReferenceMoviesWithSpeed(list, speed, choices);
  // Runs after a failure too; the list is NULL when parsing failed.
  kmDisposeMovieChoiceList(list);
  return error;
}
