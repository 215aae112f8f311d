#include "moviefile/moved_clips.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <set>
#include <utility>

#include "kinemo/calls/media_handler.h"
#include "movie/records.h"

namespace {

bool isTimecode(const DataUser& user) { return (*user.media)->mediaType == 'tmcd'; }

bool isAnyElsewhere(const std::vector<MovedStretch>& stretches) {
  return std::ranges::any_of(stretches, [](const MovedStretch& each) { return each.distance != 0; });
}

class MovedClipSearch {
 public:
  MovedClipSearch(Handle file, const std::vector<DataUser>& tracks) : file_(file), tracks_(tracks) {}

  // Silence seems to lie in many places, but pictures beside it tell where: so what tells most is looked for first. False when
  // the file has another film.
  bool findTracksOf(std::vector<DataUser> users) {
    for (const MovedBy by : {MovedBy::sizes, MovedBy::marks, MovedBy::anything})
      std::erase_if(users, [&](const DataUser& user) { return isSettled(user, by); });
    // Sound without its pictures can be another film's, unless those were taken out.
    const std::ptrdiff_t timecodes = std::ranges::count_if(tracks_, isTimecode);
    return users.empty() || std::ssize(tracksOfClip_) + timecodes >= std::ssize(tracks_);
  }
  void moveTracks() {
    if (!isAnyElsewhere(stretches_)) return;
    for (const DataUser& user : found_) move(user, stretches_);
  }
  // Other programs write it anew, behind all else, and may let it begin at another time.
  void moveTimecode(const DataUser& user) {
    const std::optional<MovedClip> clip = lookFor(user, MovedBy::anything);
    if (clip && clip->track && isAnyElsewhere(clip->stretches)) move(user, clip->stretches);
  }
  const std::vector<DataUser>& moved() const { return moved_; }

 private:
  // None when the media has no samples of the clip.
  std::optional<MovedClip> lookFor(const DataUser& user, MovedBy by) {
    MovedClip clip{file_, tracks_, by, stretches_, nullptr, searched_};
    if (MediaGetPrivateInfo((*user.media)->handler, mediaDataHasMoved, user.dataRefIndex, &clip) != noErr)
      return std::nullopt;
    searched_ = clip.searched;
    return clip;
  }
  bool isSettled(const DataUser& user, MovedBy by) {
    std::optional<MovedClip> clip = lookFor(user, by);
    if (!clip) return true;
    if (!clip->track) return false;
    stretches_ = std::move(clip->stretches);
    tracksOfClip_.insert(clip->track);
    found_.push_back(user);
    return true;
  }
  void move(const DataUser& user, const std::vector<MovedStretch>& stretches) {
    for (const std::vector<MovedStretch>& known : {withAllAround(stretches), stretches}) {
      const MovedClip clip{file_, tracks_, MovedBy::anything, known, nullptr, searched_};
      if (MediaSetPrivateInfo((*user.media)->handler, mediaDataHasMoved, user.dataRefIndex, &clip) != noErr)
        continue;
      moved_.push_back(user);
      return;
    }
  }

  const Handle file_;
  const std::vector<DataUser>& tracks_;
  std::vector<MovedStretch> stretches_;     // where the clip lies, as far as its tracks were found
  std::set<const DataUser*> tracksOfClip_;  // those of the file
  std::vector<DataUser> found_, moved_;
  std::shared_ptr<SearchedSamples> searched_;
};

}  // namespace

std::vector<DataUser> followIntoFilm(Handle file, const std::vector<DataUser>& tracks,
                                     const std::vector<DataUser>& users) {
  constexpr std::size_t mostPairs = 100'000;  // no program makes so many tracks
  if (users.size() * tracks.size() > mostPairs) return {};
  std::vector<DataUser> timecodes, others;
  for (const DataUser& user : users) (isTimecode(user) ? timecodes : others).push_back(user);
  MovedClipSearch search(file, tracks);
  if (!search.findTracksOf(others)) return {};
  search.moveTracks();
  for (const DataUser& user : timecodes) search.moveTimecode(user);
  return search.moved();
}
