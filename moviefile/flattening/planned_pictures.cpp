#include "moviefile/flattening/planned_pictures.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "editing/black_h264.h"
#include "editing/editing.h"
#include "editing/empty_samples.h"
#include "editing/parameter_sets.h"
#include "editing/sample_times.h"
#include "host/fixed.h"
#include "host/handle_contents.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/error_numbers.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/own_plug_ins/entry_range.h"
#include "kinemo/sample_table.h"
#include "movie/media_samples.h"
#include "movie/records.h"
#include "movie/time_scale.h"

namespace {

// In these scales what nobody is to see takes no time that counts, also where programs that know no edits show it: behind a
// hundred cuts there can be ten thousand such pictures, and all that follows comes later than its sound by their time.
constexpr TimeScale fineScales[] = {90000, 12000};

// Whether decoders do not forget with a key frame what came before. Then they go on counting the pictures, by which they put
// them into their order, although the film may have left some out.
bool goesOnCounting(const std::string& frame, ImageDescriptionHandle description) {
  if ((*description)->codec != 'avc1') return !asFirstBehindCut(frame, description).empty();
  OwnedHandle settings;
  return GetImageDescriptionExtension(description, settings.out(), 'avcC', 1) == noErr &&
         !beginsAnewInH264(frame, bytesIn(settings));
}

}  // namespace

bool PlannedPictures::canPlan(Track track) { return plays(track, 'vide') && playsForwards(track); }

OSErr PlannedPictures::plan() {
  writer().tellEncoders();
  OSErr error = findScenes();
  if (error == noErr && isWhole()) error = refineScale();
  if (isWhole()) findGaps();
  if (error == noErr && longestGap_ > 0) error = planGaps();
  for (const Scene& scene : scenes_) {
    if (error == noErr) error = planScene(scene);
  }
  if (error == noErr) planDecoding();
  return error;
}

OSErr PlannedPictures::findScenes() {
  const MediaType& media = **source();
  for (const PlayedEdit& edit : playedEdits()) {
    if (edit.mediaStart < 0) continue;
    std::int32_t sample = 0;
    const auto find = [&](TimeValue64 moment, TimeValue64* appears, TimeValue64* stays) {
      return shownAt(media.handler, std::max(mediaTimeAt(edit, moment), media.displayStartTime), &sample,
                     appears, stays);
    };
    TimeValue64 first = 0, firstStays = 0, last = 0, lastStays = 0;
    OSErr error = find(edit.start, &first, &firstStays);
    const std::int32_t firstSample = sample;
    if (error == noErr) error = find(edit.end - 1, &last, &lastStays);
    if (error != noErr) return error;
    Scene* const before = scenes_.empty() ? nullptr : &scenes_.back();
    const bool follows = before && before->endInMovie() == edit.start &&
                         (first == before->last || (first == before->end && !canBeginClip(firstSample)));
    if (follows) {
      before->last = last;
      before->end = last + lastStays;
      before->edits.push_back(edit);
    } else {
      scenes_.push_back({first, last, last + lastStays, {edit}});
    }
  }
  return noErr;
}

// Of clips that were put behind each other, each begins with a key frame, at which decoders may not notice that.
bool PlannedPictures::canBeginClip(std::int32_t sample) const {
  const OwnedHandle owned(QRMemNewHandle(0));
  const auto description = reinterpret_cast<ImageDescriptionHandle>(Handle{owned});
  Owned<KMSampleTable> table;
  TimeValue64 time = 0;
  if (!owned || writer().getSamples(sample, 1, owned, &time, table.out()) != noErr ||
      QRMemGetHandleSize(owned) < Size{sizeof(ImageDescription)} || parameterSetsOf(description).empty())
    return false;
  for (const KMSampleTableEntry& entry : EntryRange(table)) {
    if (entry.sampleFlags & sampleIsNotSync) return false;
  }
  const std::optional<std::string> frame = read(sample);
  return frame && goesOnCounting(*frame, description);
}

OSErr PlannedPictures::refineScale() {
  const bool isPlain = scenes_.size() == 1 && scenes_[0].edits.size() == 1 &&
                       scenes_[0].edits[0].rate == fixedOne &&
                       scenes_[0].first <= (*source())->displayStartTime;
  if (scenes_.empty() || isPlain) return noErr;
  for (const TimeScale fine : fineScales) {
    if (scale_ >= fine) break;
    const TimeScale finer = (fine + scale_ - 1) / scale_ * scale_;
    // Files have 32 bits for the times of a media, and what is hidden comes on top.
    if (convertedToScale(scenes_.back().endInMovie(), movieScale_, finer) >= INT32_MAX / 2) continue;
    scale_ = finer;
    return SetMediaTimeScale_priv(target(), finer);
  }
  return noErr;
}

void PlannedPictures::findGaps() {
  for (std::size_t i = 1; i < scenes_.size(); ++i) {
    const TimeValue64 gap = scenes_[i].startInMovie() - scenes_[i - 1].endInMovie();
    if (gap == 0) continue;
    const TimeValue64 length = std::max<TimeValue64>(convertedToScale(gap, movieScale_, scale_), 1);
    shortestGap_ = longestGap_ == 0 ? length : std::min(shortestGap_, length);
    longestGap_ = std::max(longestGap_, length);
  }
}

// Where other pictures are seen in the gaps nothing plays there. But other programs show the beginning of the media then: a
// black picture. Else one fills each gap, or the last picture stays where nobody can make a black one and it is not seen
// with others.
OSErr PlannedPictures::planGaps() {
  OSErr error = noErr;
  Run black{0, 0, nullptr, OwnedHandle(QRMemNewHandle(0, &error)), false};
  if (error == noErr)
    error = GetMediaSampleDescription_priv(
        source(), 1, reinterpret_cast<SampleDescriptionHandle>(Handle{black.description}));
  if (error != noErr || QRMemGetHandleSize(black.description) < Size{sizeof(ImageDescription)}) return error;
  const auto description = reinterpret_cast<ImageDescriptionHandle>(Handle{black.description});
  std::int64_t size = 0;
  if (MediaSTGetSizeOfSamples64((*source())->handler, 1, 1, &size) != noErr) return noErr;
  black.made = blackLike(description, 1, size);
  if (!isSeenThrough_) {
    longestGap_ = 0;
    for (std::size_t i = 1; !black.made && canStay_ && i < scenes_.size(); ++i)
      scenes_[i - 1].edits.back().end = scenes_[i].startInMovie();
  }
  if (!black.made || !isSeenThrough_) return noErr;
  runs_.push_back(std::move(black));
  times_.push_back({0, 0});
  end_ = longestGap_;
  return noErr;
}

// NULL where nobody can make one.
std::shared_ptr<const std::string> PlannedPictures::blackLike(ImageDescriptionHandle description,
                                                              std::int32_t index, Size usualSize) {
  if (usualSize <= 0 || usualSize > largestSample) return nullptr;
  const auto [found, isNew] = blacks_.try_emplace(index);
  if (!isNew) return found->second;
  std::string black = blackPictureOf(description, static_cast<std::size_t>(usualSize));
  if (black.empty()) return nullptr;
  // The frames of a film that was joined before can have others than their description.
  black = parameterSetsOf(description) + black;
  return found->second = std::make_shared<const std::string>(std::move(black));
}

// --- What is seen when

OSErr PlannedPictures::getNeeded(const Scene& scene, std::int32_t* first, std::int32_t* last) const {
  const ComponentInstance handler = (*source())->handler;
  const TimeValue64 length = scene.last + 1 - scene.first;
  TimeValue64 start = 0, duration = 0;
  auto error = static_cast<OSErr>(MediaSTDisplayTimeRangeToCopyBoundaryDecodeTimeRange(
      handler, &scene.first, &length, &start, &duration));
  const auto find = [&](TimeValue64 time, std::int32_t* sample) {
    return static_cast<OSErr>(MediaMediaDecodeTimeToSampleNum(handler, &time, sample, nullptr, nullptr));
  };
  if (error == noErr) error = find(start, first);
  return error == noErr ? find(start + duration - 1, last) : error;
}

OSErr PlannedPictures::getTimes(std::int32_t first, std::int32_t last, std::vector<TimeValue64>* shown,
                                std::vector<bool>* areKeys) const {
  while (first <= last) {
    TimeValue64 time = 0;
    Owned<KMSampleTable> table;
    if (const OSErr error = writer().getSamples(first, last - first + 1, nullptr, &time, table.out()))
      return error;
    for (const KMSampleTableEntry& entry : EntryRange(table)) {
      for (std::uint32_t i = 0; i < entry.numberOfSamples && first <= last; ++i, ++first) {
        shown->push_back(time + entry.displayOffset);
        areKeys->push_back(!(entry.sampleFlags & sampleIsNotSync));
        time += entry.decodeDuration;
      }
    }
  }
  return noErr;
}

OSErr PlannedPictures::planScene(const Scene& scene) {
  std::int32_t first = 0, last = 0;
  std::vector<TimeValue64> shown;
  std::vector<bool> areKeys;
  OSErr error = getNeeded(scene, &first, &last);
  if (error == noErr && times_.size() + static_cast<std::size_t>(last - first) > mostSamples) return tooLarge;
  if (error == noErr) error = getTimes(first, last, &shown, &areKeys);
  const bool hasCut = !edits_.empty();
  bool buildsOnBlack = false;
  if (error == noErr && (hasCut || scene.first > (*source())->displayStartTime))
    error = planBlackBefore(scene, first, &buildsOnBlack);
  if (error != noErr) return error;

  std::vector<std::size_t> order(shown.size());
  std::iota(order.begin(), order.end(), 0U);
  const auto timeOf = [&](std::size_t sample) { return shown[sample]; };
  std::ranges::stable_sort(order, {}, timeOf);
  const auto firstSeen = std::ranges::lower_bound(order, scene.first, {}, timeOf),
             behind = std::ranges::upper_bound(order, scene.last, {}, timeOf);
  const bool followsGap = hasCut && edits_.back().end != scene.startInMovie();
  const bool beginsEdit = !hasCut || followsGap || hidesLast_ || firstSeen != order.begin();
  // In a gap others read the first two samples of the media again: so there are two here that they leave out.
  if (followsGap) keysAtEnd_ -= 2;
  if (beginsEdit) error = planReadingOn(first);
  if (error != noErr) return error;
  std::vector<TimeValue64> there(shown.size());
  for (auto each = order.begin(); each != firstSeen; ++each) there[*each] = hide();
  if (beginsEdit) beginEdit(scene.startInMovie());
  const TimeValue64 begins = inMedia(edits_.back(), scene.startInMovie());
  showPictures(scene, shown, {firstSeen, behind}, &there);
  const TimeValue64 ends = end_;
  for (auto each = behind; each != order.end(); ++each) there[*each] = hide();

  runs_.push_back({times_.size(), first, nullptr, OwnedHandle(), buildsOnBlack, hasCut});
  // Each is decoded when one is shown, and the first one that is seen when the scene begins: others count from there, and it
  // may build upon pictures that come behind the scene.
  std::vector<TimeValue64> sorted = there;
  std::ranges::sort(sorted);
  const auto firstDecoded =
      std::ranges::find_if(there, [&](TimeValue64 time) { return time >= begins && time < ends; });
  if (firstDecoded != there.end()) {
    TimeValue64& decoded = sorted[static_cast<std::size_t>(firstDecoded - there.begin())];
    decoded = std::min(decoded, begins);
  }
  keysAtEnd_ = 0;
  for (std::size_t i = 0; i < there.size(); ++i) {
    times_.push_back({sorted[i], there[i]});
    const TimeValue64 duration = (i + 1 < there.size() ? sorted[i + 1] : end_) - sorted[i];
    if (areKeys[i] && there[i] + duration >= ends) ++keysAtEnd_;
  }
  return noErr;
}

// Others read an edit to the second key frame that lasts until its end or comes later, and go on with the key frame of the next
// edit. They find the settings of each clip by counting what they read, and H.265 does not forgive wrong ones: so nothing may be
// read twice or left out, and the key frames that are missing for that are put between the edits. They are black, since many
// decoders of H.265 only then forget the pictures before them, and leave out one that has the same number as one of those.
OSErr PlannedPictures::planReadingOn(std::int32_t key) {
  if (edits_.empty() || !isH265()) return noErr;
  for (; keysAtEnd_ < 2; ++keysAtEnd_) {
    OSErr error = noErr;
    Run black{times_.size(), key, nullptr, OwnedHandle(QRMemNewHandle(0, &error)), false, true};
    if (error != noErr) return error;
    std::int32_t index = 0;
    if (const std::optional<std::string> frame = read(key, black.description, &index))
      black.made = blackLike(reinterpret_cast<ImageDescriptionHandle>(Handle{black.description}), index,
                             static_cast<Size>(frame->size()));
    runs_.push_back(std::move(black));
    const TimeValue64 time = hide();
    times_.push_back({time, time});
  }
  return noErr;
}

bool PlannedPictures::isH265() const {
  const OwnedHandle owned(QRMemNewHandle(0));
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{owned});
  return owned && GetMediaSampleDescription_priv(source(), 1, description) == noErr &&
         ((*description)->format == 'hvc1' || (*description)->format == 'hev1');
}

// Between two edits, so that nobody who rounds shows what comes behind the first one.
void PlannedPictures::keepMargin() {
  constexpr TimeValue64 margin = 2;
  if (!hidesLast_ && end_ > 0 && isWhole()) end_ += margin;
}

TimeValue64 PlannedPictures::hide() {
  keepMargin();
  hidesLast_ = true;
  return end_++;
}

void PlannedPictures::beginEdit(TimeValue64 start) {
  keepMargin();
  hidesLast_ = false;
  edits_.push_back({start, start, end_});
}

// Each picture begins at the same moment of the movie as before, and within that as exactly as it did.
void PlannedPictures::showPictures(const Scene& scene, const std::vector<TimeValue64>& shown,
                                   std::span<const std::size_t> order, std::vector<TimeValue64>* there) {
  Edit& edit = edits_.back();
  auto played = scene.edits.begin();
  TimeValue64 earliest = inMedia(edit, scene.startInMovie());
  for (std::size_t i = 0; i < order.size(); ++i) {
    const TimeValue64 appears = shown[order[i]];
    const TimeValue64 next = i + 1 < order.size() ? std::max(shown[order[i + 1]], appears + 1) : scene.end;
    const auto firstMoment = [&] { return momentsOf(*played, {appears, next}).first; };
    while (firstMoment() >= played->end && played + 1 != scene.edits.end()) ++played;
    const TimeValue64 moment = firstMoment();
    const TimeValue64 exact =
        inMedia(edit, played->start) + retimed(std::max<TimeValue64>(appears - played->mediaStart, 0),
                                               played->mediaScale, scale_, played->rate);
    const TimeValue64 latest = inMedia(edit, moment);
    const TimeValue64 behindLastMoment = moment > played->start ? inMedia(edit, moment - 1) + 1 : latest;
    const TimeValue64 time = std::max(std::min(std::max(exact, behindLastMoment), latest), earliest);
    (*there)[order[i]] = time;
    earliest = time + 1;
  }
  edit.end = scene.endInMovie();
  end_ = std::max(inMedia(edit, edit.end), earliest);
}

// A black picture fills the gap before a scene, so that one edit plays both: others know hardly any gaps.
//
// A clip of H.264 need not begin with a picture that lets decoders forget those before it: then others put the pictures
// around the cut into a wrong order, and show the next ones late. So a black one that does comes in front of it, also
// where there is no gap, and also of the first clip: some players show nothing of that until the next key frame.
OSErr PlannedPictures::planBlackBefore(const Scene& scene, std::int32_t first, bool* buildsOnIt) {
  const bool fillsGap = !isSeenThrough_ && !edits_.empty() && edits_.back().end < scene.startInMovie();
  if (!fillsGap && !(*source())->hasDisplayOffsets) return noErr;
  OSErr error = noErr;
  std::int32_t index = 0;
  Run black{0, 0, nullptr, OwnedHandle(QRMemNewHandle(0, &error)), false};
  if (error != noErr) return error;
  const std::optional<std::string> frame = read(first, black.description, &index);
  if (!frame) return noErr;
  const auto description = reinterpret_cast<ImageDescriptionHandle>(Handle{black.description});
  // Frames of H.265 are changed instead.
  *buildsOnIt = (*description)->codec == 'avc1' && goesOnCounting(*frame, description);
  if (fillsGap || *buildsOnIt) black.made = blackLike(description, index, static_cast<Size>(frame->size()));
  *buildsOnIt &= black.made != nullptr;
  if (!black.made) return noErr;
  if (fillsGap && hidesLast_) {
    error = planReadingOn(first);
    if (error != noErr) return error;
    beginEdit(edits_.back().end);
  }
  black.begin = times_.size();
  runs_.push_back(std::move(black));
  if (fillsGap) {
    times_.push_back({end_, end_});
    edits_.back().end = scene.startInMovie();
    end_ = std::max(inMedia(edits_.back(), scene.startInMovie()), end_ + 1);
    keysAtEnd_ = 1;
  } else {
    const TimeValue64 shown = hide();
    times_.push_back({shown, shown});
  }
  return *buildsOnIt ? planBlackHalfway(first) : noErr;
}

OSErr PlannedPictures::planBlackHalfway(std::int32_t next) {
  OSErr error = noErr;
  Run black{times_.size(), 0, nullptr, OwnedHandle(QRMemNewHandle(0, &error)), true};
  if (error != noErr) return error;
  const std::optional<std::string> frame = read(next, black.description);
  const auto description = reinterpret_cast<ImageDescriptionHandle>(Handle{black.description});
  OwnedHandle settings;
  if (!frame || (*description)->codec != 'avc1' ||
      GetImageDescriptionExtension(description, settings.out(), 'avcC', 1) != noErr)
    return noErr;
  const std::string halfway = blackHalfwayInH264(*frame, bytesIn(settings));
  if (halfway.empty()) return noErr;
  black.made = std::make_shared<const std::string>(parameterSetsOf(description) + halfway);
  runs_.push_back(std::move(black));
  const TimeValue64 shown = hide();
  times_.push_back({shown, shown});
  return noErr;
}

// --- When it is decoded

// Others count from the first picture that an edit decodes, and not from the one that it shows first. So the time between
// these is the same for all edits: the longest that one needs.
void PlannedPictures::planDecoding() {
  if (times_.empty()) return;
  TimeValue64 lead = 0;
  for (const Times& each : times_) lead = std::max(lead, each.decoded - each.shown);
  // Others read an edit until something is decoded behind its end. They go back to the next one's key frame only if they have
  // read by then all that leads to what that shows first.
  for (const Times& each : times_) {
    const auto edit = std::ranges::lower_bound(edits_, each.shown, {}, &Edit::mediaTime);
    if (lead == 0 || edit == edits_.begin() || edit == edits_.end()) continue;
    const TimeValue64 end = inMedia(edit[-1], edit[-1].end);
    if (each.shown >= end) lead = std::max(lead, each.decoded + 1 - end);
  }
  // The black picture has to appear within each gap, however others round.
  if (longestGap_ > 0) lead = std::min(lead, shortestGap_ * 7 / 8);
  TimeValue64 next = INT64_MAX;
  for (auto each = times_.rbegin(); each != times_.rend(); ++each)
    next = each->decoded = std::min({each->decoded - lead, each->shown, next - 1});
  // The media begins with the first one.
  for (Times& each : times_) {
    each.decoded -= next;
    each.shown -= next;
  }
  for (Edit& edit : edits_) edit.mediaTime -= next;
  end_ = std::max(end_ - lead - next, times_.back().decoded + 1);
}
