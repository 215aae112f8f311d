#include "mp4_times.h"

#include <algorithm>

namespace {

constexpr std::uint32_t normalRate = 0x10000;

std::string_view sampleTables(std::string_view track) {
  return contentsOf(contentsOf(contentsOf(track, 'mdia'), 'minf'), 'stbl');
}

std::uint32_t samplesIn(std::string_view tables) {
  const std::string_view sizes = contentsOf(tables, 'stsz');
  Fields fields(sizes.empty() ? contentsOf(tables, 'stz2') : sizes);
  fields.next(8);
  return fields.next();
}

// The sum of all samples. The numbers of damaged files are cut to the years that a movie can last. Where all
// sound comes in fragments, some writers list the times of its first samples here, too.
TimeValue64 decodeDuration(std::string_view track, std::uint64_t mediaScale) {
  if (samplesIn(sampleTables(track)) == 0) return 0;
  const std::uint64_t longest = mediaScale * INT32_MAX;
  Fields times(contentsOf(sampleTables(track), 'stts'));
  times.next(8);
  std::uint64_t sum = 0;
  while (times.rest().size() >= 8) {
    const std::uint64_t count = times.next();
    sum = std::min(sum + std::min(count * times.next(), longest), longest);
  }
  return static_cast<TimeValue64>(sum);
}

// Pictures need not be shown in the order in which they are decoded.
struct ShownTimes {
  std::int64_t start = INT64_MAX;  // of the one that is shown first
  std::int64_t last = 0, end = 0;  // when the one that is shown last begins and ends
  std::int64_t longest = 0;        // duration of one
  // How many are decoded right after the first one and shown before it, and when another one follows it.
  std::int64_t beforeFirst = 0;
  std::int64_t afterFirst = INT64_MAX;
};
ShownTimes shownTimes(std::string_view track, std::uint64_t mediaScale, TimeValue64 first) {
  const auto longest = static_cast<std::int64_t>(mediaScale * INT32_MAX);
  Fields times(contentsOf(sampleTables(track), 'stts')), offsets(contentsOf(sampleTables(track), 'ctts'));
  times.next(8);
  offsets.next(8);
  ShownTimes shown;
  std::int64_t time = 0, offset = 0, number = 0;
  std::uint32_t withOffset = 0;  // samples that still have this one
  while (times.rest().size() >= 8) {
    std::uint32_t count = times.next();
    const std::int64_t duration = std::min<std::uint32_t>(times.next(), INT32_MAX);
    while (count > 0) {
      if (withOffset == 0) {
        const bool isThere = offsets.rest().size() >= 8;
        withOffset = isThere ? offsets.next() : UINT32_MAX;
        offset = isThere ? static_cast<std::int32_t>(offsets.next()) : 0;
        continue;
      }
      const std::uint32_t alike = std::min(count, withOffset);
      if (alike * duration > longest - time) {
        shown.end = longest;
        return shown;
      }
      shown.start = std::min(shown.start, time + offset);
      shown.longest = std::max(shown.longest, duration);
      std::int64_t done = number == 0 ? 1 : 0;  // of these samples: the first one, and those that stay hidden
      if (number + done == shown.beforeFirst + 1) {
        const std::int64_t hidden =
            countBefore(first, time + done * duration + offset, duration, alike - done);
        shown.beforeFirst += hidden;
        done += hidden;
      }
      if (done < alike) shown.afterFirst = std::min(shown.afterFirst, time + done * duration + offset);
      number += alike;
      time += alike * duration;
      shown.last = std::max(shown.last, time - duration + offset);
      shown.end = std::max(shown.end, time + offset);
      count -= alike;
      withOffset -= alike;
    }
  }
  return shown;
}

// A track of which all was cut away has an atom for edits, without any. Other writers leave the atom out, and
// all is played.
bool playsNothing(std::string_view track) {
  bool isEmpty = false;
  forEachAtom(track, [&](OSType type, std::string_view contents) {
    isEmpty = isEmpty || (type == 'edts' && contents.empty());
    return true;
  });
  return isEmpty;
}

// How much later than decoded the first sample is shown. Those that are decoded in another order are shown
// that much later at the end, too.
TimeValue64 firstOffset(std::string_view track) {
  Fields offsets(contentsOf(sampleTables(track), 'ctts'));
  offsets.next(12);
  return std::max(static_cast<std::int32_t>(offsets.next()), 0);
}

// The rate of a sound. In the other scale all usual frame rates are whole, and films of ten hours have room.
std::uint64_t coarserScale(std::string_view track, std::uint64_t mediaScale) {
  constexpr std::uint64_t usual = 60000;
  Fields handler(contentsOf(contentsOf(track, 'mdia'), 'hdlr'));
  handler.next(8);
  if (handler.next() != 'soun') return usual;
  Fields description(contentsOf(sampleTables(track), 'stsd'));
  constexpr std::size_t ratePlace = 40;
  for (std::size_t i = 0; i < ratePlace; i += 8) description.next(8);
  const std::uint64_t rate = description.next(2);
  if (rate > 0) return rate;
  return highRateIn(mediaScale) ? mediaScale : usual;
}

// What a film counts in that has nothing but sound: mostly its samples. 0 for other films.
std::uint64_t soundScale(std::string_view movie) {
  std::uint64_t scale = 0;
  forEachAtom(movie, [&](OSType type, std::string_view track) {
    if (type != 'trak') return true;
    const std::string_view media = contentsOf(track, 'mdia');
    Fields handler(contentsOf(media, 'hdlr'));
    handler.next(8);
    Versioned header(contentsOf(media, 'mdhd'));
    header.time();
    header.time();
    const std::uint32_t own = header.fields.next();
    const bool isLikeOthers = handler.next() == 'soun' && (scale == 0 || scale == own);
    scale = isLikeOthers ? own : 0;
    return isLikeOthers;
  });
  return scale;
}

// In units of the movie: edits that differ by no more end together.
constexpr std::uint64_t rounding = 2;

}  // namespace

Versioned::Versioned(std::string_view contents) : fields(contents) {
  const std::uint32_t word = fields.next();
  flags = word & 0xFFFFFF;
  timeSize = word >> 24 == 1 ? 8 : 4;
}

std::uint64_t Versioned::duration() {
  const std::uint64_t value = time();
  return value == (timeSize == 8 ? UINT64_MAX : UINT32_MAX) ? 0 : value;
}

MovieScale::MovieScale(std::string_view movie) {
  Versioned header(contentsOf(movie, 'mvhd'));
  header.time();
  header.time();
  old_ = std::max(header.fields.next(), 1u);
  std::uint64_t longest = header.duration();
  constexpr std::uint64_t aDay = 24 * 60 * 60;  // fragments may bring as much
  hasFragments_ = !contentsOf(movie, 'mvex').empty();
  if (hasFragments_) longest = std::max(longest, aDay * old_);
  // Some writers count whole seconds, and nobody could go to a picture in between.
  constexpr std::uint64_t leastScale = 600;
  new_ = old_ * ((leastScale + old_ - 1) / old_);
  // Others count finer than movies can play, which is in microseconds.
  constexpr std::uint64_t mostScale = 1'000'000;
  while (new_ > mostScale || (new_ > 1 && convert(longest) > INT32_MAX))
    new_ = std::max(new_ / 10, std::uint64_t{1});
  // A song ends with its last sample then, and another one can follow without a gap.
  const std::uint64_t samples = hasFragments_ ? 0 : soundScale(movie);
  if (samples <= new_ || samples > mostScale || longest / old_ >= INT32_MAX / samples) return;
  new_ = samples;
  unit_ = (new_ + old_ - 1) / old_;
}

TrackEdits::TrackEdits(std::string_view track, const MovieScale& scale) : movieScale_(scale.scale()) {
  Versioned header(contentsOf(contentsOf(track, 'mdia'), 'mdhd'));
  header.time();
  header.time();
  mediaScale_ = std::max(header.fields.next(), 1u);
  const auto stated = static_cast<TimeValue64>(std::min<std::uint64_t>(header.duration(), INT32_MAX));
  firstShown_ = firstOffset(track);
  mediaEnd_ = decodeDuration(track, mediaScale_);
  const bool hasSamples = mediaEnd_ > 0;
  const ShownTimes shown = shownTimes(track, mediaScale_, firstShown_);
  mediaEnd_ += std::clamp<TimeValue64>(shown.start, 0, firstShown_);
  // A first picture that lasts long is decoded for longer than it is shown.
  if (!scale.hasFragments() && mediaEnd_ <= shown.last) mediaEnd_ = shown.end;
  // Samples that are shown in another order do not tell how long the last one stays, but the file does.
  const bool isReordered =
      hasSamples && !scale.hasFragments() && !contentsOf(sampleTables(track), 'ctts').empty();
  if (isReordered) {
    const TimeValue64 statedEnd = std::min(shown.start, firstShown_) + stated;
    if (statedEnd <= shown.last + shown.longest) mediaEnd_ = std::max(mediaEnd_, statedEnd);
    displayEnd_ = std::max(shown.end, mediaEnd_);
  }

  if (playsNothing(track)) return;

  Versioned list(contentsOf(contentsOf(track, 'edts'), 'elst'));
  std::uint32_t left = list.fields.next();
  std::uint64_t end = 0;  // in the file's scale: what is rounded must not add up
  do {
    // A track without edits plays all that there is, as does a last edit without a length.
    const bool isLast = left <= 1;
    std::uint64_t length = list.duration();
    const std::uint64_t start = list.time();
    const std::uint32_t rate = left > 0 ? list.fields.next() : normalRate;
    const bool isEmpty = start == (list.timeSize == 8 ? UINT64_MAX : UINT32_MAX);
    const TimeValue64 mediaTime =
        isEmpty ? -1 : static_cast<TimeValue64>(std::min<std::uint64_t>(start, INT64_MAX));
    // Others name the length of the film with its fragments.
    const bool goesOn = scale.hasFragments() && isLast && !isEmpty && rate == normalRate &&
                        scale.convert(length) > toMovie(mediaEnd_ - mediaTime) + rounding;
    if (goesOn) length = 0;
    if (length == 0 && isLast && !isEmpty) {
      if (hasSamples && mediaTime < mediaEnd_) add(toMovie(mediaEnd_ - mediaTime), mediaTime, rate);
      if (!hasSamples) open = OpenEdit{static_cast<TimeValue64>(duration()), mediaTime};
    }
    const std::uint64_t before = scale.convert(end);
    add(scale.convert(end += length) - before, mediaTime, rate);
  } while (left-- > 1 && list.fields.isValid());
  // What comes first tells how long it waits: a first picture does not.
  if (open && std::ranges::all_of(edits_, [](const Edit& edit) { return edit.mediaTime < 0; }))
    edits_.clear();
  nextShown_ = hasSamples ? shown.afterFirst : 0;
  hiddenAfterFirst_ = shown.beforeFirst;
  lastShown_ = shown.last;
  // The picture that is decoded last may stay longer than the one that is shown last.
  if (!scale.hasFragments()) endWithMedia(std::max(shown.end, mediaEnd_), scale.unitOfSound());

  constexpr std::uint64_t finest = 100'000;
  if (!open || mediaScale_ <= finest) return;
  open->fileScale = static_cast<TimeValue64>(mediaScale_);
  mediaScale_ = coarserScale(track, mediaScale_);
  const auto newScale = static_cast<TimeValue64>(mediaScale_);
  open->mediaStart = open->mediaStart / open->fileScale * newScale +
                     open->mediaStart % open->fileScale * newScale / open->fileScale;
}

// Until its first picture is shown the media has nothing, and could not be copied.
void TrackEdits::add(std::uint64_t duration, TimeValue64 mediaTime, std::uint32_t rate) {
  if (mediaTime >= 0 && mediaTime < firstShown_ && mediaEnd_ > firstShown_) {
    const std::uint64_t wait = std::min(toMovie(firstShown_ - mediaTime), duration);
    add(wait, -1, normalRate);
    duration -= wait;
    mediaTime = firstShown_;
  }
  if (duration > 0) edits_.push_back({duration, mediaTime, rate});
}

// Some writers name a length that nothing is there for. One that was rounded to `unit` may mean the end, too.
void TrackEdits::endWithMedia(TimeValue64 end, std::uint64_t unit) {
  if (end == 0) edits_.clear();
  if (edits_.empty() || edits_.back().mediaTime < 0 || edits_.back().rate != normalRate) return;
  Edit& last = edits_.back();
  const std::uint64_t there = toMovie(end - last.mediaTime);
  const bool isRounded = unit > 0 && last.duration + unit > there;
  if (there > 0 && (last.duration > there + rounding || isRounded)) last.duration = there;
}

std::uint64_t TrackEdits::toMovie(TimeValue64 mediaTime) const {
  const auto time = static_cast<std::uint64_t>(std::max<TimeValue64>(mediaTime, 0));
  return time / mediaScale_ * movieScale_ +
         (time % mediaScale_ * movieScale_ + mediaScale_ / 2) / mediaScale_;
}

std::uint64_t TrackEdits::duration() const {
  std::uint64_t sum = 0;
  for (const Edit& edit : edits_) sum += edit.duration;
  return sum;
}

bool TrackEdits::isOnePart() const {
  return std::ranges::count_if(edits_, [](const Edit& edit) { return edit.mediaTime >= 0; }) == 1;
}

std::uint64_t TrackEdits::firstFromStart() {
  const auto part = std::ranges::find_if(edits_, [](const Edit& edit) { return edit.mediaTime >= 0; });
  if (!isOnePart() || part == edits_.begin() || part->rate != normalRate || part->mediaTime < firstShown_ ||
      part->mediaTime >= nextShown_)
    return 0;
  std::uint64_t wait = 0;
  for (auto edit = edits_.begin(); edit != part; ++edit) wait += edit->duration;
  constexpr std::uint64_t longest = INT32_MAX / 2;
  const std::uint64_t more =
      wait / movieScale_ * mediaScale_ + (wait % movieScale_ * mediaScale_ + movieScale_ / 2) / movieScale_;
  if (more > longest) return 0;
  part->duration += wait;
  edits_.erase(edits_.begin(), part);
  mediaEnd_ += static_cast<TimeValue64>(more);
  lastShown_ += static_cast<TimeValue64>(more);
  if (displayEnd_ > 0) displayEnd_ += static_cast<TimeValue64>(more);
  return more;
}

std::uint64_t TrackEdits::lastUntil(std::uint64_t end) {
  const std::uint64_t before = duration();
  if (!isOnePart() || end <= before) return 0;
  const std::uint64_t wait = end - before;
  if (end >= INT32_MAX / mediaScale_ * movieScale_) return 0;
  Edit& last = edits_.back();
  if (last.mediaTime < 0 || last.rate != normalRate) return 0;
  const auto playedEnd = [&] {
    const std::uint64_t length = last.duration;
    return last.mediaTime +
           static_cast<TimeValue64>(length / movieScale_ * mediaScale_ +
                                    (length % movieScale_ * mediaScale_ + movieScale_ - 1) / movieScale_);
  };
  // Pictures that were cut away do not come back.
  if (playedEnd() <= lastShown_) return 0;
  last.duration += wait;
  if (displayEnd_ > 0) displayEnd_ = std::max(displayEnd_, playedEnd());
  return static_cast<std::uint64_t>(std::max<TimeValue64>(playedEnd() - mediaEnd_, 0));
}

std::string TrackEdits::stored() const {
  if (edits_.empty()) return {};
  // Times of a media that has counted beyond 31 bits need the other version.
  const bool areLong =
      std::ranges::any_of(edits_, [](const Edit& edit) { return edit.mediaTime > INT32_MAX; });
  const int timeSize = areLong ? 8 : 4;
  std::string list = bytesOf(areLong ? 1 << 24 : 0) + bytesOf(edits_.size());
  for (const Edit& edit : edits_) {
    list += bytesOf(std::min<std::uint64_t>(edit.duration, INT32_MAX), timeSize) +
            bytesOf(static_cast<std::uint64_t>(edit.mediaTime), timeSize) + bytesOf(edit.rate);
  }
  return list;
}
