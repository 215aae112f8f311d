/*
 * Keeps one track enabled in each group of alternates, chosen by language, then by picture depth,
 * then by how well the machine plays it. selectAlternates goes through the groups; for each,
 * selectFromGroup asks chooseFrom for a track, records the one it replaces with
 * trackWasSwitchedOff, and sets the enabled flags. That mark is shared with saving:
 * isEnabledWhenSaved prefers the marked track to the playing one, and saveWhatPlays removes the
 * mark. Tracks whose data are unresolved stay in their group but are not chosen. Group number 0
 * means no group.
 */
#include "editing/alternates.h"

#include <algorithm>
#include <span>

#include "foundation/preferences.h"
#include "host/fixed.h"
#include "host/mirel/object.h"
#include "kinemo/calls/media_handler.h"
#include "metadata/language_codes.h"
#include "movie/coverage.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/valid.h"

namespace {

constexpr std::uint32_t keepsSeeds = 0x80000000;

template <typename Predicate>
std::vector<Track> tracksThat(Movie movie, Predicate predicate) {
  std::vector<Track> found;
  std::copy_if((*movie)->tracks, (*movie)->tracks + (*movie)->trackCount, std::back_inserter(found),
               predicate);
  return found;
}

// --- What a media says of itself

std::uint16_t languageOf(Track track) {
  return (*track)->media ? static_cast<std::uint16_t>((*(*track)->media)->language) : 0;
}

bool speaks(Track track, std::uint16_t language) {
  constexpr std::int32_t classicCode = 6;
  return (*track)->media &&
         KMEquivalentLanguageCodes_priv(languageOf(track), classicCode, language, classicCode);
}

// The depths that the track is meant for, a bit for each; the bit's value is the depth.
int depthsOf(Track track) { return (*track)->media ? (*(*track)->media)->quality & 0x3F : 0; }
// Quality holds depths in its low six bits and a rank in the next two: 0xC8 means depth 8 and rank
// 3. The media is not checked here, so the track must have one.
int rankOf(Track track) { return (*(*track)->media)->quality >> 6 & 3; }

// Tries 1, 2, 4, 8, 16 and 32. Depths 8 and 16 together (24) give 16 for limit 32, 8 for limit 8,
// and 0 for limit 4, where none fits.
int bestDepthWithin(int depths, int limit) {
  int best = 0;
  for (int depth = 1; depth <= 32 && depth <= limit; depth *= 2) {
    if (depths & depth) best = depth;
  }
  return best;
}

// --- Choosing

// The track that the machine plays best; of those that it can play with ease, the one of the highest quality.
Track bestPlayed(const std::vector<Track>& tracks) {
  Track best = nullptr;
  Fixed bestAbility = 0;
  for (Track track : tracks) {
    Fixed ability = 0;
    const ComponentInstance handler = GetTrackMediaComponent_priv(track);
    if (!handler || MediaGetPlayBackAbility(handler, &ability) != noErr) continue;
    // Rank counts only when both abilities exceed fixedOne: then 1.5 with rank 2 beats 3.0 with
    // rank 1. Otherwise the greater ability wins. A bestAbility above fixedOne also means that
    // best is set, so rankOf(best) has a track to read.
    const bool areBothEasy = ability > fixedOne && bestAbility > fixedOne;
    const int rankDifference = areBothEasy ? rankOf(track) - rankOf(best) : 0;
    // Both comparisons are strict, so the earlier track wins a tie, which chooseFrom relies on. A
    // track of ability 0 is not chosen.
    if (rankDifference > 0 || (rankDifference == 0 && ability > bestAbility)) {
      best = track;
      bestAbility = ability;
    }
  }
  return best;
}

// Of tracks in one language, the one for the deepest picture that the screen can show.
Track bestForScreen(Movie movie, const std::vector<Track>& tracks) {
  // Lies above 32, the greatest depth tried, so an unknown screen depth rules nothing out.
  constexpr int anyDepth = 47;
  const int screenDepth = GetMovieMaxBitDepth_priv(movie, nullptr, nullptr);
  const int limit = screenDepth > 0 ? screenDepth : anyDepth;
  Track best = nullptr;
  int bestDepth = 0;
  for (Track track : tracks) {
    const int depth = bestDepthWithin(depthsOf(track), limit);
    // As long as no depth fits, the latest track that names any depth is kept as a fallback. Once
    // one fits, only a greater depth replaces it.
    if (depth > bestDepth || (bestDepth == 0 && depthsOf(track))) best = track;
    bestDepth = std::max(bestDepth, depth);
  }
  std::vector<Track> suitable;
  std::copy_if(tracks.begin(), tracks.end(), std::back_inserter(suitable), [&](Track track) {
    // A track that names no depth suits every screen.
    return depthsOf(track) == 0 || bestDepthWithin(depthsOf(track), limit) > 0;
  });
  if (suitable.size() < 2) return best;
  std::erase_if(suitable,
                [&](Track track) { return depthsOf(track) != 0 && !(depthsOf(track) & bestDepth); });
  Track played = bestPlayed(suitable);
  return played ? played : best;
}

bool isMissing(Track track) { return (*track)->stateFlags & trackIsUnresolved; }

// What plays, or would play if its data were there: the group is switched off when there is none.
Track wantedOf(const std::vector<Track>& group) {
  Track missing = nullptr;
  for (Track track : group) {
    if (!isMissing(track) && (*track)->versionFlags & trackEnabled) return track;
    // Takes the first marked track, whether or not its data are there. It counts only if the loop
    // finds no enabled track that is present.
    if (!missing && (*track)->stateFlags & trackWasSwitchedOff) missing = track;
  }
  return missing;
}

Track chooseFrom(Movie movie, const std::vector<Track>& group, bool languageOnly) {
  const Track wanted = wantedOf(group);
  // A group in which nothing is wanted was switched off, and stays so.
  if (!wanted) return nullptr;
  const auto inLanguage = [&](std::uint16_t language) {
    std::vector<Track> found;
    std::copy_if(group.begin(), group.end(), std::back_inserter(found),
                 [&](Track track) { return !isMissing(track) && speaks(track, language); });
    return found;
  };
  const std::uint16_t chosenLanguage = (*movie)->alternates.languageRegion;
  std::vector<Track> matching =
      chosenLanguage == noLanguage ? std::vector<Track>() : inLanguage(chosenLanguage);
  // When a language was asked for, a group that does not have it is left as it is.
  if (languageOnly && matching.empty()) return nullptr;
  if (matching.empty()) matching = inLanguage(languageOf(wanted));
  // Among equals the one that plays goes on.
  if (const auto playing = std::ranges::find(matching, wanted); playing != matching.end()) {
    // The later steps keep the first of equals, so the playing track moves to the front: A, B, C
    // with C playing becomes C, A, B.
    std::rotate(matching.begin(), playing, playing + 1);
  }
  if (matching.size() > 1) {
    if (Track best = bestForScreen(movie, matching)) return best;
  }
  // Reached when one track or none matches, or when bestForScreen finds no answer. The wanted
  // track then stays if it matches, else the last match is taken.
  if (std::count(matching.begin(), matching.end(), wanted)) return wanted;
  if (!matching.empty()) return matching.back();
  return isMissing(wanted) ? nullptr : wanted;
}

// The track that the library has switched off for another one, which suits this user, screen or machine. It
// is the one that is saved as enabled: others may have the film next.
Track usualOf(const std::vector<Track>& group) {
  const auto found = std::ranges::find_if(
      group, [](Track track) { return ((*track)->stateFlags & trackWasSwitchedOff) != 0; });
  return found == group.end() ? nullptr : *found;
}

// Leaves at most one mark in the group; NULL removes them all.
void setUsual(const std::vector<Track>& group, Track usual) {
  for (Track track : group) {
    (*track)->stateFlags &= static_cast<std::uint16_t>(~trackWasSwitchedOff);
    if (track == usual) (*track)->stateFlags |= trackWasSwitchedOff;
  }
}

// `languageOnly`: the client has asked for a language, and what follows from that is saved.
void selectFromGroup(Movie movie, const std::vector<Track>& group, bool languageOnly) {
  const Track chosen = chooseFrom(movie, group, languageOnly);
  if (!chosen) return;
  // An existing mark outlives further changes. If A was enabled and B is chosen, A is marked; if C
  // follows, A keeps the mark; when A is chosen again, the mark goes. This must be read before
  // setUsual clears the marks.
  const Track usual = usualOf(group) ? usualOf(group) : wantedOf(group);
  setUsual(group, languageOnly || usual == chosen ? nullptr : usual);
  for (Track track : group) {
    if (isMissing(track)) continue;
    SetTrackFlags_priv(track, keepsSeeds | (track == chosen ? trackEnabled : 0), trackEnabled);
  }
}

void selectAlternates(Movie movie, bool languageOnly) {
  for (const std::int16_t group : alternateGroupsOf(movie)) {
    selectFromGroup(movie, tracksOfGroup(movie, group), languageOnly);
  }
}

}  // namespace

std::set<std::int16_t> alternateGroupsOf(Movie movie) {
  std::set<std::int16_t> groups;
  for (Track track : tracksThat(movie, [](Track each) {
         // A group counts only if at least one of its tracks is resolved, whereas tracksOfGroup
         // returns the unresolved ones as well.
         return (*each)->alternateGroup != 0 && !((*each)->stateFlags & trackIsUnresolved);
       })) {
    groups.insert((*track)->alternateGroup);
  }
  return groups;
}

std::vector<Track> tracksOfGroup(Movie movie, std::int16_t group) {
  return tracksThat(movie, [&](Track track) { return (*track)->alternateGroup == group; });
}

bool hasAlternates(Track track) {
  const std::int16_t group = (*track)->alternateGroup;
  return group != 0 && tracksOfGroup((*track)->movie, group).size() > 1;
}

std::int16_t MakeUniqueAlternateID_priv(Movie movie) {
  std::int16_t largest = 0;
  for (Track track : tracksThat(movie, [](Track) { return true; })) {
    largest = std::max(largest, (*track)->alternateGroup);
  }
  // Numbers 1, 2 and 5 give 6; gaps are not filled. Only when 32767 is taken does the search for a
  // free number start from 1. Unresolved tracks are included, so their numbers are not given out
  // again.
  if (largest < INT16_MAX) return static_cast<std::int16_t>(largest + 1);
  std::int16_t unused = 1;
  while (!tracksOfGroup(movie, unused).empty()) ++unused;
  return unused;
}

// Needs no memory: it is the last step of calls that have changed the movie.
void PrivateUpdateMovieAlternates_priv(Movie movie) {
  const std::span tracks((*movie)->tracks, static_cast<std::size_t>((*movie)->trackCount));
  const auto groupOf = [](Track track) {
    return (*track)->stateFlags & trackIsUnresolved ? std::int16_t{0} : (*track)->alternateGroup;
  };
  std::int16_t count = 0;
  for (std::size_t i = 0; i < tracks.size(); ++i) {
    const std::int16_t group = groupOf(tracks[i]);
    const auto isOfGroup = [&](Track other) { return groupOf(other) == group; };
    // Each group is counted at its first track: groups 0, 2, 2, 5 give 2. Looking back through the
    // array takes the place of a set, which would need memory.
    if (group != 0 && std::ranges::none_of(tracks.first(i), isOfGroup)) ++count;
  }
  (*movie)->alternates.present = count;
}

bool isEnabledWhenSaved(Track track) {
  const TrackType& record = **track;
  const Track usual =
      record.alternateGroup == 0 ? nullptr : usualOf(tracksOfGroup(record.movie, record.alternateGroup));
  // In a group with a mark, the marked track alone is saved as enabled, even while another one
  // plays.
  if (usual) return track == usual;
  return record.versionFlags & trackEnabled || record.stateFlags & trackWasSwitchedOff;
}

// Needs no memory: undoing comes here between one track and the next.
bool saveWhatPlays(Track track) {
  const std::int16_t group = (*track)->alternateGroup;
  if (group == 0) return false;
  const MovieType& movie = **(*track)->movie;
  bool isOther = false;
  std::for_each(movie.tracks, movie.tracks + movie.trackCount, [&](Track each) {
    std::uint16_t& flags = (*each)->stateFlags;
    if ((*each)->alternateGroup != group || !(flags & trackWasSwitchedOff)) return;
    // With the marks gone, isEnabledWhenSaved goes by trackEnabled within the group, so the
    // present choice is what gets saved. The answer tells whether there was a mark to remove.
    flags = static_cast<std::uint16_t>(flags & ~trackWasSwitchedOff);
    isOther = true;
  });
  return isOther;
}

void joinGroupLike(Track original, Track copy, std::int16_t group) {
  (*copy)->alternateGroup = group;
  // The mark goes along with the group number, so the copy's group still knows its usual track.
  if (group != 0) (*copy)->stateFlags |= (*original)->stateFlags & trackWasSwitchedOff;
}

Track GetTrackAlternate_priv(Track track) {
  if (!isValid(track) || (*track)->alternateGroup == 0) return track;
  const std::vector<Track> group = tracksOfGroup((*track)->movie, (*track)->alternateGroup);
  const auto place = std::find(group.begin(), group.end(), track);
  if (place == group.end()) return track;
  // The group forms a ring in the order of the movie's tracks: A leads to B, and the last one back
  // to A. A track alone in its group leads to itself.
  return place + 1 == group.end() ? group.front() : place[1];
}

void SetTrackAlternate_priv(Track track, Track alternate) {
  if (!isValid(track) || (alternate && !isValid(alternate))) return;
  const Movie movie = (*track)->movie;
  std::int16_t& group = (*track)->alternateGroup;
  if (!alternate) {
    // What is heard stays as it is: without the group the usual track would be heard beside the chosen one.
    const bool plays = group != 0 && std::ranges::any_of(tracksOfGroup(movie, group), GetTrackEnabled_priv);
    // Must come before the number is cleared, because saveWhatPlays finds the group by it.
    if (plays) saveWhatPlays(track);
    group = 0;
  } else if ((*alternate)->movie != movie) {
    RSetInvalidMovie_priv();
    return;
  } else {
    const std::int16_t other = (*alternate)->alternateGroup;
    // The track's own group wins. If it is in 3 and the alternate in 5, all of group 5 moves to 3;
    // if it has none, it joins the alternate's group, or both get a new number.
    if (group == 0) group = other != 0 ? other : MakeUniqueAlternateID_priv(movie);
    if (other != 0) {
      for (Track each : tracksOfGroup(movie, other)) (*each)->alternateGroup = group;
    }
    (*alternate)->alternateGroup = group;
  }
  PrivateUpdateMovieAlternates_priv(movie);
  BumpTrackSeed_priv(track);
  // With automatic choice off, the groups change but what is enabled does not.
  if (!(*movie)->alternates.autoOff) selectAlternates(movie, false);
}

void SelectMovieAlternates_priv(Movie movie) {
  if (isValid(movie)) selectAlternates(movie, false);
}

void SetAutoTrackAlternatesEnabled_priv(Movie movie, bool enable) {
  if (!isValid(movie)) return;
  (*movie)->alternates.autoOff = !enable;
  // Switching it off leaves the enabled tracks as they are; switching it on chooses at once.
  if (enable) selectAlternates(movie, false);
}

void SetMovieLanguage_priv(Movie movie, std::int32_t language) {
  if (!isValid(movie)) return;
  (*movie)->alternates.languageRegion = static_cast<std::uint16_t>(language);
  // Chooses even when automatic choice is off. The marks go in each group that has the language,
  // so the new choice is saved; with noLanguage nothing is switched.
  selectAlternates(movie, true);
}
