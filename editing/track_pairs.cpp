#include "editing/track_pairs.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "editing/alternates.h"
#include "editing/editing.h"
#include "editing/sample_formats.h"
#include "movie/chapters.h"
#include "movie/records.h"
#include "movie/time_scale.h"
#include "movie/track_references.h"

namespace {

bool hasReferences(Track track) {
  return !forEachReference(track, [](OSType, std::int32_t) { return false; });
}

// The tracks that others of their movie refer to.
std::set<Track> referredIn(const std::vector<Track>& all) {
  std::set<Track> referred;
  for (Track track : all) {
    forEachReference(track, [&](OSType type, std::int32_t index) {
      const Track other = GetTrackReference_priv(track, type, index);
      if (other && other != track) referred.insert(other);
      return true;
    });
  }
  return referred;
}

// Most other programs read all samples of a track as its first description says.
bool hasFormatsOf(Media media, Media clip) {
  const std::vector<SampleFormat> there = sampleFormatsOf(media), more = sampleFormatsOf(clip);
  return there.empty() || std::all_of(more.begin(), more.end(), [&](const SampleFormat& format) {
           return std::find(there.begin(), there.end(), format) != there.end();
         });
}

class Pairing {
 public:
  Pairing(Movie clip, Movie movie)
      : clip_(clip), movie_(movie), sources_(tracksOf(clip)), candidates_(tracksOf(movie)) {
    for (const auto& all : {sources_, candidates_}) referred_.merge(referredIn(all));
  }

  std::vector<TrackPair> run() {
    do {
      pairs_.clear();
      paired_.clear();
      pairAlternates();
      pairWithReferences();
      pairChapters();
      pairOthers();
    } while (refuseWhatChangesTheOrder());
    std::vector<TrackPair> all;
    for (Track source : sources_) {
      const TrackPair* const pair = find(source);
      all.push_back(pair ? *pair : TrackPair{source, nullptr, false});
    }
    return all;
  }

 private:
  const TrackPair* find(Track source) const {
    const auto found = pairs_.find(source);
    return found == pairs_.end() ? nullptr : &found->second;
  }
  Track partnerOf(Track source) const {
    const TrackPair* const pair = find(source);
    return pair ? pair->destination : nullptr;
  }
  bool isPaired(Track destination) const { return paired_.contains(destination); }
  bool isReferredTo(Track track) const { return referred_.contains(track); }
  void pair(Track source, Track destination, bool referencesAgree = false) {
    paired_.erase(partnerOf(source));
    paired_.insert(destination);
    pairs_[source] = {source, destination, referencesAgree};
  }

  // All that a track must have in common with one that goes on in it, whatever else both belong to.
  bool canGoOn(Track source, Track destination) {
    if (refused_.contains({source, destination})) return false;
    const auto [known, isNew] = answers_.try_emplace({source, destination}, false);
    if (isNew) known->second = isLike(source, destination);
    return known->second;
  }
  static bool isLike(Track source, Track destination) {
    // Who hears one of several languages would miss what goes on in only one of them.
    const bool isAlternate = hasAlternates(source);
    if (isAlternate != hasAlternates(destination)) return false;
    return (isAlternate ? areTracksAlike(source, destination, trackUsage)
                        : CompareTracks_priv(source, destination)) &&
           canHoldMediaOf(source, destination);
  }
  static bool canHoldMediaOf(Track source, Track destination) {
    // Files have 32 bits for the times of a media.
    const Media media = (*destination)->media, clip = (*source)->media;
    const TimeValue64 added =
        convertedToScale((*clip)->displayEndTime, (*clip)->timeScale, (*media)->timeScale);
    return (*media)->displayEndTime + added < UINT32_MAX && hasFormatsOf(media, clip);
  }

  // --- Groups of alternates stay together

  void pairAlternates() {
    const std::set<std::int16_t> present = alternateGroupsOf(movie_);
    for (const std::int16_t group : alternateGroupsOf(clip_)) {
      const std::vector<Track> sources = tracksOfGroup(clip_, group);
      if (sources.size() < 2) continue;
      std::vector<Track> matched;
      for (auto there = present.begin(); there != present.end() && matched.empty(); ++there) {
        matched = matchGroup(sources, *there);
      }
      for (std::size_t i = 0; i < sources.size(); ++i) {
        matched.empty() ? pair(sources[i], nullptr) : pairWithReferred(sources[i], matched[i]);
      }
    }
  }

  // The tracks of a group that the sources can go on in, one for each; none when they do not all fit.
  std::vector<Track> matchGroup(const std::vector<Track>& sources, std::int16_t group) {
    std::vector<Track> free = tracksOfGroup(movie_, group), matched;
    if (free.size() != sources.size() ||
        std::any_of(free.begin(), free.end(), [&](Track track) { return isPaired(track); })) {
      return {};
    }
    for (Track source : sources) {
      const auto found = std::find_if(free.begin(), free.end(), [&](Track track) {
        return canGoOn(source, track) &&
               (referencesMatch(source, track) || (!hasReferences(source) && !hasReferences(track)));
      });
      if (found == free.end()) return {};
      matched.push_back(*found);
      free.erase(found);
    }
    return matched;
  }

  // --- Tracks that refer to others

  // Whether what both refer to is alike, or goes together already.
  bool referencesMatch(Track source, Track destination) {
    if (!hasReferences(source) || !hasReferences(destination)) return false;
    return forEachReference(source, [&](OSType type, std::int32_t index) {
      if (GetTrackReferenceCount_priv(source, type) != GetTrackReferenceCount_priv(destination, type)) {
        return false;
      }
      const Track referred = GetTrackReference_priv(source, type, index);
      const Track there = GetTrackReference_priv(destination, type, index);
      if (!referred || !there) return referred == there;
      if (!isPaired(there)) return !find(referred) && canGoOn(referred, there);
      return find(referred) ? partnerOf(referred) == there : !isReferredTo(source);
    });
  }

  // Also what those refer to in turn.
  void pairReferred(Track source, Track destination) {
    forEachReference(source, [&](OSType type, std::int32_t index) {
      const Track referred = GetTrackReference_priv(source, type, index);
      const Track there = GetTrackReference_priv(destination, type, index);
      if (!referred || !there || find(referred) || isPaired(there)) return true;
      pair(referred, there, true);
      if (referencesMatch(referred, there)) pairReferred(referred, there);
      return true;
    });
  }

  void pairWithReferred(Track source, Track destination) {
    const bool agrees = referencesMatch(source, destination);
    pair(source, destination, agrees);
    if (agrees) pairReferred(source, destination);
  }

  void pairWithReferences() {
    for (Track source : sources_) {
      if (find(source) || !hasReferences(source)) continue;
      const auto found = std::find_if(candidates_.begin(), candidates_.end(), [&](Track track) {
        return !isPaired(track) && canGoOn(source, track) && referencesMatch(source, track);
      });
      if (found != candidates_.end()) pairWithReferred(source, *found);
    }
  }

  // People see one list of chapters, also where the pictures of a clip need a track of their own, or another program has
  // made it.
  void pairChapters() {
    Track source = nullptr, there = nullptr;
    if (findChapterTrack(clip_, &source) == noErr && findChapterTrack(movie_, &there) == noErr &&
        namesChapters(source) && !find(source) && !isPaired(there) &&
        (canGoOn(source, there) || areHiddenNames(source, there)))
      pair(source, there);
  }
  // Nobody sees where such texts lie, and any of them can be told in the times of the others.
  static bool areHiddenNames(Track source, Track destination) {
    const auto isHidden = [](Track track) { return namesChapters(track) && !hasPictures(track); };
    return isHidden(source) && isHidden(destination) &&
           canJoinMedia((*source)->media, (*destination)->media).value_or(false) &&
           canHoldMediaOf(source, destination);
  }

  // --- All the others

  void pairOthers() {
    const auto standsAlone = [this](Track track) { return !hasReferences(track) && !isReferredTo(track); };
    for (Track source : sources_) {
      if (find(source) || !standsAlone(source)) continue;
      const auto found = std::find_if(candidates_.begin(), candidates_.end(), [&](Track track) {
        return !isPaired(track) && canGoOn(source, track) && standsAlone(track);
      });
      if (found != candidates_.end()) pair(source, *found);
    }
  }

  // --- What lies in front

  // From the back to the front. New tracks come in front of all others of their layer.
  using Depth = std::pair<int, std::size_t>;
  static Depth depthOf(Track track, const std::vector<Track>& all, std::size_t before) {
    const auto place = std::find(all.begin(), all.end(), track) - all.begin();
    return {-(*track)->layer, before + static_cast<std::size_t>(place)};
  }

  // Pictures of the clip that would come to lie behind others of it need tracks of their own. Answers whether
  // there are any.
  bool refuseWhatChangesTheOrder() {
    struct Picture {
      Depth before, after;
      Track source, destination;
    };
    std::vector<Picture> pictures;
    for (Track source : sources_) {
      if (!hasPictures(source)) continue;
      const Track there = partnerOf(source);
      pictures.push_back(
          {depthOf(source, sources_, 0),
           there ? depthOf(there, candidates_, 0) : depthOf(source, sources_, candidates_.size()), source,
           there});
    }
    const auto changesOrder = [](const Picture& back, const Picture& front) {
      const std::int16_t group = (*back.source)->alternateGroup;
      const bool areAlternates =
          group != 0 && group == (*front.source)->alternateGroup;  // one of them is seen
      return !areAlternates && back.before < front.before && back.after > front.after;
    };
    const std::size_t count = refused_.size();
    for (const Picture& front : pictures) {
      for (const Picture& back : pictures) {
        if (!changesOrder(back, front)) continue;
        const Picture& refused = front.destination ? front : back;
        refused_.insert({refused.source, refused.destination});
      }
    }
    return refused_.size() > count;
  }

  const Movie clip_, movie_;
  const std::vector<Track> sources_, candidates_;
  std::set<Track> referred_;  // of both, by others of their movie
  std::map<Track, TrackPair> pairs_;
  std::set<Track> paired_;  // of the movie
  std::map<std::pair<Track, Track>, bool> answers_;
  std::set<std::pair<Track, Track>> refused_;
};

}  // namespace

bool hasPictures(Track track) {
  const bool isOff = !((*track)->versionFlags & trackEnabled);
  return (*track)->width > 0 && (*track)->height > 0 && !(isOff && namesChapters(track));
}

std::vector<TrackPair> pairTracks(Movie clip, Movie movie) { return Pairing(clip, movie).run(); }
