#include "moviefile/flattening/source_tracks.h"

#include <algorithm>
#include <span>
#include <utility>

#include "editing/alternates.h"
#include "editing/edit_list.h"
#include "editing/editing.h"
#include "editing/media_copy.h"
#include "editing/sample_formats.h"
#include "editing/track_pairs.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/fixed.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/encrypted_samples.h"
#include "movie/chapters.h"
#include "movie/edits.h"
#include "movie/load_state.h"
#include "movie/media.h"
#include "movie/records.h"
#include "movie/time_scale.h"
#include "movie/track.h"
#include "movie/track_references.h"
#include "moviefile/flattening/names_and_data.h"
#include "moviefile/flattening/planned_sound.h"
#include "moviefile/flattening/silent_edits.h"

namespace {

// A time in which a track plays something.
struct Stretch {
  TimeValue64 start, end;
  std::size_t part;  // which track that is
};

bool isAmong(Speeds speeds, Track track, std::int32_t edit) {
  if (speeds == Speeds::all) return true;
  const Fixed rate = trackEdits(track)[edit].mediaRate;
  const bool isNormal = rate == 0 || rate == fixedOne;
  return speeds == Speeds::normal ? isNormal : !isNormal && !playsSilence(track, edit);
}

std::vector<Stretch> stretchesOf(Track track, std::size_t part = 0, Speeds speeds = Speeds::all) {
  std::vector<Stretch> all;
  TimeValue64 start = 0;
  for (std::int32_t i = 0; i < (*track)->edits.count; ++i) {
    const TrackEditEntry& edit = trackEdits(track)[i];
    const TimeValue64 end = start + edit.trackDuration;
    if (edit.mediaTime >= 0 && end > start && isAmong(speeds, track, i)) {
      if (all.empty() || all.back().end < start) all.push_back({start, start, part});
      all.back().end = end;
    }
    start = end;
  }
  return all;
}

// Programs that write a clip anew often give it another timecode, or none. Nobody sees that, and a film is whole without it.
bool isLostTimecode(Track track) {
  const Media media = (*track)->media;
  return media && (*media)->mediaType == 'tmcd' && GetTrackStatus_priv(track) == unresolvedDataRef;
}

bool playsAt(Speeds speeds, Track track) { return !stretchesOf(track, 0, speeds).empty(); }

bool playTogether(const std::vector<Stretch>& first, const std::vector<Stretch>& second) {
  for (auto one = first.begin(), other = second.begin(); one != first.end() && other != second.end();) {
    if (one->start < other->end && other->start < one->end) return true;
    one->end < other->end ? ++one : ++other;
  }
  return false;
}

bool playTogether(Track a, Track b, Speeds speeds) {
  return playTogether(stretchesOf(a, 0, speeds), stretchesOf(b, 0, speeds));
}

// The later ones are in front.
std::pair<int, std::int32_t> depthOf(Track track) { return {-(*track)->layer, FindTrackIndex_priv(track)}; }

std::vector<Stretch> gapsOf(const SourceTrack& source) {
  std::vector<Stretch> all, gaps;
  for (const Track part : source.parts) std::ranges::copy(stretchesOf(part), std::back_inserter(all));
  std::ranges::sort(all, {}, &Stretch::start);
  for (std::size_t i = 1; i < all.size(); ++i) {
    if (all[i - 1].end < all[i].start) gaps.push_back({all[i - 1].end, all[i].start, 0});
  }
  return gaps;
}

GapShows findWhatGapsShow(const SourceTrack& source, const std::vector<SourceTrack>& all) {
  const std::vector<Stretch> gaps = gapsOf(source);
  GapShows found = GapShows::nothing;
  if (gaps.empty()) return found;
  for (const SourceTrack& other : all) {
    // All parts of a joined track lie where the first one does.
    const bool isBehind = depthOf(other.parts[0]) < depthOf(source.parts[0]);
    for (const Track part : other.parts) {
      if ((*part)->width == 0 || (!isBehind && hidesPictures(part, source.parts[0])) ||
          !playTogether(gaps, stretchesOf(part)))
        continue;
      if (isBehind) return GapShows::othersBehind;
      found = GapShows::othersInFront;
    }
  }
  return found;
}

// Other programs notice another rate or other channels only in packets that tell of them, or in settings beside these.
bool tellsOfChanges(OSType sound) { return sound == 'aac ' || sound == '.mp3' || sound == 'ac-3'; }

bool canFollow(const SampleFormat& format, const SampleFormat& first) {
  return format == first || (format.type == first.type && format.sound.format == first.sound.format &&
                             tellsOfChanges(format.sound.format));
}

bool haveLikeMedia(Track a, Track b) {
  const Media first = (*a)->media, second = (*b)->media;
  if (!first || !second || (*first)->mediaType != (*second)->mediaType || !(*first)->handler ||
      !(*second)->handler || (*first)->inputMap || (*second)->inputMap)
    return false;
  const OSType type = (*first)->mediaType;
  if (type != 'soun' && !MediaCopy::showsStills(type)) return false;
  const std::vector<SampleFormat> formats = sampleFormatsOf(first), others = sampleFormatsOf(second);
  const bool areAlike = std::ranges::all_of(
      others, [&](const SampleFormat& other) { return std::ranges::find(formats, other) != formats.end(); });
  const bool canChange =
      (playsAt(Speeds::normal, a) || playsAt(Speeds::normal, b)) &&
      std::ranges::all_of(others, [&](const SampleFormat& other) {
        return std::ranges::all_of(formats, [&](const SampleFormat& each) { return canFollow(other, each); });
      });
  return (areAlike || canChange) && canJoinMedia(second, first).value_or(false);
}

// Whether a third picture is seen with this one and lies between the two.
bool changesWhatIsInFront(Track track, Track first) {
  const auto ends = std::minmax({depthOf(track), depthOf(first)});
  const Movie movie = (*track)->movie;
  return std::any_of((*movie)->tracks, (*movie)->tracks + (*movie)->trackCount, [&](Track other) {
    const auto depth = depthOf(other);
    return depth > ends.first && depth < ends.second && playTogether(track, other, Speeds::all) &&
           hasPictures(other);
  });
}

bool changesFormat(const std::vector<Track>& parts) {
  std::vector<SampleFormat> formats;
  for (const Track part : parts) {
    if (const Media media = (*part)->media)
      std::ranges::copy(sampleFormatsOf(media), std::back_inserter(formats));
  }
  return std::ranges::any_of(formats, [&](const SampleFormat& each) {
    return tellsOfChanges(each.sound.format) && each != formats[0];
  });
}

// What plays at another speed needs an edit of its own. But where sound of several formats has several edits, other programs
// take one format for another. So they get all that plays at normal speed in one edit, and the rest in a later track, which
// they leave out.
bool needSeparateSpeeds(const std::vector<Track>& parts) {
  return !std::ranges::all_of(parts, PlannedSound::hasNormalSpeed) &&
         std::ranges::any_of(parts, [](Track part) { return playsAt(Speeds::normal, part); }) &&
         changesFormat(parts) && !hasAlternates(parts[0]);
}

bool needTwoTracks(Track a, Track b) {
  return playTogether(a, b, Speeds::all) &&
         (playTogether(a, b, Speeds::normal) || playTogether(a, b, Speeds::others) ||
          !needSeparateSpeeds({a, b}));
}

bool canFollow(Track track, const std::vector<Track>& parts) {
  // Each track is compared with all others: so what takes longest comes last.
  return lookAndSoundAlike(track, parts[0], trackEnabled | trackUsage) &&
         std::ranges::none_of(parts, [&](Track part) { return needTwoTracks(part, track); }) &&
         haveLikeMedia(parts[0], track) && !hasAlternates(track) && !hasAlternates(parts[0]) &&
         !(hasPictures(track) && changesWhatIsInFront(track, parts[0]));
}

bool namesAsChapters(Track track, Track list) {
  return !forEachReference(track, [&](OSType type, std::int32_t index) {
    return type != 'chap' || GetTrackReference_priv(track, type, index) != list;
  });
}

// A film can have got chapters of its own, while the sound of a clip still names those that the clip came with. Other programs
// would show these. Each language can have a list, and a track name several.
bool isHiddenList(Track list, Track seen) {
  if (!seen || list == seen || (*list)->versionFlags & trackEnabled || !namesChapters(list)) return false;
  const Movie movie = (*list)->movie;
  const std::span<const Track> all((*movie)->tracks, static_cast<std::size_t>((*movie)->trackCount));
  return std::ranges::any_of(all, [&](Track track) { return namesAsChapters(track, seen); }) &&
         std::ranges::none_of(all, [&](Track track) {
           return namesAsChapters(track, list) && (namesAsChapters(track, seen) || hasAlternates(track));
         });
}

bool holdsEncrypted(const SourceTrack& source) {
  return std::ranges::any_of(source.parts, [](Track part) {
    const Media media = (*part)->media;
    return media && std::ranges::any_of(sampleFormatsOf(media),
                                        [](const SampleFormat& format) { return isEncrypted(format.type); });
  });
}

}  // namespace

OSErr SourceTracks::find(Movie movie, bool onlyEnabled) {
  return withoutExceptions([&] {
    nextTrackID_ = (*movie)->nextTrackID;
    group(movie, onlyEnabled);
    separateSpeeds();
    OSErr error = std::ranges::any_of(all_, holdsEncrypted) ? noCodec : noErr;
    for (SourceTrack& source : all_) {
      source.gaps = findWhatGapsShow(source, all_);
      if (error == noErr && (source.parts.size() > 1 || source.speeds != Speeds::all)) error = join(&source);
    }
    return error;
  });
}

void SourceTracks::group(Movie movie, bool onlyEnabled) {
  TimeValue end = 0;  // of all that plays something
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    const Track track = (*movie)->tracks[i];
    if (!stretchesOf(track).empty()) end = std::max(end, (*track)->duration);
  }
  // Clips can bring lists of chapters that nobody sees. They would appear in the one that is seen.
  Track chapters = nullptr;
  dropError("a film need not have any", findChapterTrack(movie, &chapters));
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    const Track track = (*movie)->tracks[i];
    if ((onlyEnabled && !((*track)->versionFlags & trackEnabled)) || isHiddenList(track, chapters) ||
        isLostTimecode(track))
      continue;
    // Other programs refuse a film that has a media without samples. But one can be all there is, or give the film
    // its length.
    const bool isNeeded = !(*track)->media || !stretchesOf(track).empty() || (*track)->duration > end;
    if (!isNeeded && end > 0) continue;
    const auto found = std::ranges::find_if(all_, [&](const SourceTrack& one) {
      return track != chapters && one.parts[0] != chapters && canFollow(track, one.parts);
    });
    if (found == all_.end()) {
      all_.push_back({{track}, track});
    } else {
      found->parts.push_back(track);
    }
  }
}

void SourceTracks::separateSpeeds() {
  for (std::size_t i = 0, count = all_.size(); i < count; ++i) {
    const std::vector<Track> parts = all_[i].parts;
    if (!needSeparateSpeeds(parts)) continue;
    all_[i].speeds = Speeds::normal;
    if (std::ranges::any_of(parts, [](Track part) { return playsAt(Speeds::others, part); }))
      all_.push_back({parts, nullptr, GapShows::nothing, Speeds::others});
  }
}

OSErr SourceTracks::join(SourceTrack* source) {
  const std::vector<Track>& parts = source->parts;
  if (!joined_ && !joined_.make()) return memFullErr;
  OSErr error = SetMovieTimeScale_priv(joined_, (*(*parts[0])->movie)->timeScale);
  Track track = nullptr;
  if (error == noErr) error = AddEmptyTrackToMovie_priv(parts[0], joined_, nullptr, 0, &track);
  if (error != noErr) return error;
  const DeferredEditNotice notice(track);
  (*track)->versionFlags = (*parts[0])->versionFlags;
  (*track)->creationTime = (*parts[0])->creationTime;
  if (source->speeds == Speeds::others) {  // it plays beside the first one, not in its place
    (*track)->trackID = nextTrackID_;
    nextTrackID_ = std::min(nextTrackID_, INT32_MAX - 1) + 1;
  } else {
    (*track)->trackID = (*parts[0])->trackID;
    joinGroupLike(parts[0], track, (*parts[0])->alternateGroup);
  }
  (*track)->layer = (*parts[0])->layer;
  NamesAndData all(track);
  std::ranges::for_each(parts, [&](Track part) { all.add(part); });

  // In the finest scale of all, but files have 32 bits for the times of a media.
  const TimeScale movieScale = (*(*track)->movie)->timeScale;
  TimeScale scale = (*(*track)->media)->timeScale;
  TimeValue duration = 0;
  for (Track part : parts) duration = std::max(duration, (*part)->duration);
  for (Track part : parts) {
    const TimeScale finer = (*(*part)->media)->timeScale;
    if (finer > scale && convertedToScale(duration, movieScale, finer) < INT32_MAX) scale = finer;
  }
  error = SetMediaTimeScale_priv((*track)->media, scale);

  std::vector<Stretch> stretches;
  std::vector<MediaCopy> copies;
  for (std::size_t i = 0; i < parts.size(); ++i) {
    std::ranges::copy(stretchesOf(parts[i], i, source->speeds), std::back_inserter(stretches));
    copies.emplace_back((*parts[i])->media, (*track)->media, MediaCopy::byReference);
    copies.back().beQuiet();
  }
  std::ranges::sort(stretches, {}, &Stretch::start);
  for (const auto& [start, end, part] : stretches) {
    const auto from = static_cast<TimeValue>(start);
    if (error == noErr)
      error = CopyTrackMedia_priv(parts[part], track, from, static_cast<TimeValue>(end), from, &copies[part]);
    copies[part].closeStretch();
  }
  const TimeValue length = (*track)->duration;
  if (error == noErr && length < duration)
    error = InsertIntoTrack_priv(track, length, duration - length, -1, fixedOne);
  source->track = track;
  return error;
}
