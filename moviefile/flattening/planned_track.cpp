/*
 * Carries out what a plan has set down: one time for each sample in times_, runs that say where
 * samples come from, and edits that play them. Calls of writeUntil turn a time of the movie into a
 * limit in the media and write the samples before it, copied or made; finish then puts the edits
 * into the new track. The plan has to be complete before writing starts, since a sample lasts
 * until the next one or until end_. Writing only goes forwards, with written_ and run_ as its
 * place.
 */
#include "moviefile/flattening/planned_track.h"

#include <algorithm>
#include <utility>

#include "editing/edit_list.h"
#include "editing/parameter_sets.h"
#include "editing/sample_times.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "kinemo/media_samples.h"
#include "kinemo/own_plug_ins/entry_range.h"
#include "kinemo/sample_table.h"
#include "movie/edits.h"
#include "movie/media_samples.h"
#include "movie/records.h"
#include "movie/valid.h"

// The new track needs its movie and media by now, for both scales are read here once. Who changes
// the scale of the media later must change scale_ too.
PlannedTrack::PlannedTrack(Track from, Track to, SampleWriter* writer, TimeValue end)
    : from_(from),
      to_(to),
      movieScale_((*(*to)->movie)->timeScale),
      scale_((*(*to)->media)->timeScale),
      writer_(writer),
      partEnd_(end) {}

bool PlannedTrack::plays(Track track, OSType mediaType) {
  const Media media = (*track)->media;
  return isMedia(media) && (*media)->mediaType == mediaType && (*media)->handler &&
         (*media)->displayEndTime > (*media)->displayStartTime;
}

// The rate of an empty edit does not matter. A rate of 0 passes as well, and playedEdits takes it
// for normal speed.
bool PlannedTrack::playsForwards(Track track) {
  return std::all_of(trackEdits(track), trackEdits(track) + (*track)->edits.count,
                     [](const TrackEditEntry& edit) { return edit.mediaTime < 0 || edit.mediaRate >= 0; });
}

// Edits that last for nothing are left out, gaps are kept, and the last one is cut at partEnd_: of
// edits that last for 300 and 500, a part that ends at 600 gets 0 to 300 and 300 to 600.
std::vector<PlayedEdit> PlannedTrack::playedEdits() const {
  std::vector<PlayedEdit> all;
  TimeValue64 start = 0;
  for (std::int32_t i = 0; i < (*from_)->edits.count && start < partEnd_; ++i) {
    const TrackEditEntry entry = trackEdits(from_)[i];
    const TimeValue64 end = start + entry.trackDuration;
    if (end > start)
      all.push_back({start, std::min<TimeValue64>(end, partEnd_), entry.mediaTime,
                     (*source())->displayEndTime, entry.mediaRate == 0 ? fixedOne : entry.mediaRate,
                     movieScale_, (*source())->timeScale});
    start = end;
  }
  return all;
}

Media PlannedTrack::source() const { return (*from_)->media; }
Media PlannedTrack::target() const { return (*to_)->media; }

// With 600 units a second in the movie and 48000 in the media, an edit from 600 on that plays from
// 1000 is at 25000 at the moment 900, or at 49000 at double speed.
TimeValue64 PlannedTrack::inMedia(const Edit& edit, TimeValue64 moment) const {
  return edit.mediaTime + playedDuration(moment - edit.start, movieScale_, scale_, edit.rate);
}

std::optional<std::string> PlannedTrack::read(std::int32_t sample, Handle description,
                                              std::int32_t* index) const {
  TimeValue64 time = 0;
  Size size = 0;
  std::string bytes;
  // Called twice: without a buffer it only asks for the size, then it fetches the data. Between
  // them the size is checked, so that a wrong one does not claim memory.
  const auto get = [&](void* data) {
    return GetMediaSample2_priv(source(), data, static_cast<Size>(bytes.size()), &size, time, nullptr,
                                nullptr, nullptr, reinterpret_cast<SampleDescriptionHandle>(description),
                                index, 1, nullptr, nullptr) == noErr;
  };
  if (MediaSampleNumToDecodeTime((*source())->handler, sample, &time, nullptr) != noErr || !get(nullptr) ||
      size <= 0 || size > largestSample)
    return std::nullopt;
  bytes.resize(static_cast<std::size_t>(size));
  return get(bytes.data()) ? std::optional(std::move(bytes)) : std::nullopt;
}

OSErr PlannedTrack::writeUntil(TimeValue64 time) {
  // The edits are in order, so the one before this is the last that begins before the time. In a
  // gap behind it, writing stops at its end. Once the last edit is over there is no limit, or
  // samples that rounding puts behind it would stay unwritten.
  const auto behind = std::ranges::lower_bound(edits_, time, {}, &Edit::start);
  if (behind == edits_.begin()) return noErr;
  const Edit& edit = behind[-1];
  const bool isAll = behind == edits_.end() && time >= edit.end;
  return write(isAll ? INT64_MAX : inMedia(edit, std::min(time, edit.end)));
}

OSErr PlannedTrack::write(TimeValue64 limit) {
  while (written_ < times_.size() && times_[written_].decoded < limit) {
    while (run_ + 1 < runs_.size() && runs_[run_ + 1].begin <= written_) ++run_;
    // A run ends where the next one begins. One call never crosses into another run, because data
    // and description may differ there.
    const Run& run = runs_[run_];
    const std::size_t runEnd = run_ + 1 < runs_.size() ? runs_[run_ + 1].begin : times_.size();
    std::size_t end = written_ + 1;
    while (end < runEnd && times_[end].decoded < limit) ++end;
    if (const OSErr error = run.made ? writeMade(run, end) : copy(run, end)) return error;
  }
  return noErr;
}

OSErr PlannedTrack::finish() {
  OSErr error = noErr;
  for (const Edit& edit : edits_) {
    if (error == noErr)
      error = InsertIntoTrack_priv(to_, static_cast<TimeValue>(edit.start),
                                   static_cast<TimeValue>(edit.end - edit.start), edit.mediaTime, edit.rate);
  }
  const TimeValue length = (*to_)->duration, duration = (*from_)->duration;
  // Silence or gaps at the end of the source have no edit here, so an empty one fills up the
  // length. A part stays as short as it is.
  return error == noErr && isWhole() && length < duration
             ? InsertIntoTrack_priv(to_, length, duration - length, -1, fixedOne)
             : error;
}

// The next samples, each by itself, get their times.
OSErr PlannedTrack::add(const Run& run, SampleDescriptionHandle description,
                        std::vector<KMSampleTableEntry> samples) {
  std::vector<KMSampleTableEntry> entries;
  for (KMSampleTableEntry& each : samples) {
    const auto [decoded, shown] = times_[written_];
    // Such a sample needs the one before it, so playback must not start here, whatever the source
    // says.
    if (run.buildsOnLast && written_ == run.begin) each.sampleFlags = sampleIsNotSync;
    ++written_;
    // With times 0 and 20 and an end of 50, the two samples last for 20 and 30.
    each.decodeDuration = (written_ < times_.size() ? times_[written_].decoded : end_) - decoded;
    each.displayOffset = shown - decoded;
    each.numberOfSamples = 1;
    KMSampleTableEntry* const last = entries.empty() ? nullptr : &entries.back();
    // An entry holds the size of all its samples together. Three of 100 bytes at 5000 make 300, so
    // a fourth joins them only with 100 bytes at 5300, and with the same duration, offset and
    // flags.
    const bool goesOn = last && last->decodeDuration == each.decodeDuration &&
                        last->displayOffset == each.displayOffset && last->sampleFlags == each.sampleFlags &&
                        last->dataSize == each.dataSize * last->numberOfSamples &&
                        last->dataOffset + last->dataSize == each.dataOffset;
    if (goesOn) {
      last->dataSize += each.dataSize;
      ++last->numberOfSamples;
    } else {
      entries.push_back(each);
    }
  }
  Owned<KMSampleTable> table;
  OSErr error = KMSampleTableCreateMutable(nullptr, scale_, nullptr, table.out());
  if (error == noErr) error = replaceEntries(table, entries);
  TimeValue64 time = 0;
  if (error == noErr) error = writer_->addTable(description, table, &time);
  // A client who heard of the progress has disposed of it.
  return error == noErr && !isMedia((*to_)->media) ? OSErr{invalidMedia} : error;
}

// Those of a long pause lie together, or each would need an entry of its own in the tables.
OSErr PlannedTrack::writeMade(const Run& run, std::size_t end) {
  constexpr std::size_t mostTogether = 64;
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{run.description});
  const std::size_t together = std::min(end - written_, mostTogether);
  std::string bytes;
  for (std::size_t i = 0; i < together; ++i) bytes += *run.made;
  OSErr error = writer_->chooseDataRef(description);
  const auto known = placesOfMade_.find(run.made.get());
  // A single sample can use data written before. Several need copies that lie side by side, or add
  // could not join them.
  const bool isThere = together == 1 && known != placesOfMade_.end();
  std::int64_t place = isThere ? known->second : 0;
  if (error == noErr && !isThere) error = writer_->addBytes(bytes, (*description)->dataRefIndex, &place);
  placesOfMade_[run.made.get()] = place;
  std::vector<KMSampleTableEntry> samples(together);
  for (KMSampleTableEntry& sample : samples) {
    sample.dataSize = static_cast<std::uint32_t>(run.made->size());
    sample.dataOffset = std::exchange(place, place + sample.dataSize);
  }
  // Longer runs use the same copies again: 150 samples become 64, 64 and 22, all from the same
  // place.
  while (error == noErr && written_ < end) {
    samples.resize(std::min(together, end - written_));
    error = add(run, description, samples);
  }
  return error;
}

// As it is when it need not be changed: then nothing is written here.
OSErr PlannedTrack::copyFirstBehindCut(const Run& run) {
  OSErr error = noErr;
  Run changed{run.begin, run.first, nullptr, OwnedHandle(QRMemNewHandle(0, &error)), run.buildsOnLast};
  if (error != noErr) return error;
  const std::optional<std::string> sample = read(run.first, changed.description);
  // Here and below, returning without an error leaves written_ where it is, so copy takes this
  // sample from the source unchanged.
  if (!sample) return noErr;
  const auto description = reinterpret_cast<ImageDescriptionHandle>(Handle{changed.description});
  std::string frame = asFirstBehindCut(*sample, description);
  if (frame.empty()) return noErr;
  frame.insert(placeForParameterSets(frame, description), writer_->setsForFrames(description));
  // The same frame again keeps its string, and with it its place in the file. Otherwise the old
  // address is forgotten before the string is freed: a new string could get that address and would
  // be taken for data already written.
  if (!firstBehindCut_ || *firstBehindCut_ != frame) {
    placesOfMade_.erase(firstBehindCut_.get());
    firstBehindCut_ = std::make_shared<const std::string>(std::move(frame));
  }
  changed.made = firstBehindCut_;
  return writeMade(changed, written_ + 1);
}

OSErr PlannedTrack::copy(const Run& run, std::size_t end) {
  if (run.isBehindCut && written_ == run.begin) {
    if (const OSErr error = copyFirstBehindCut(run)) return error;
  }
  while (written_ < end) {
    const std::size_t before = written_;
    if (const OSErr error = copySome(run, end)) return error;
    // Without progress this would loop for ever.
    if (written_ == before) return noSuchSample;
  }
  return noErr;
}

// Data that the film has already is not copied again.
OSErr PlannedTrack::copySome(const Run& run, std::size_t end) {
  const std::int32_t first = run.first + static_cast<std::int32_t>(written_ - run.begin);
  const bool isThere = places_.contains(first);
  constexpr std::int32_t atOnce = 1024;
  std::int32_t most = 1;
  // What is copied goes as a whole table, so known and new samples are not mixed in one call.
  while (most < atOnce && written_ + static_cast<std::size_t>(most) < end &&
         places_.contains(first + most) == isThere)
    ++most;

  OSErr error = noErr;
  const OwnedHandle owned(QRMemNewHandle(0, &error));
  Owned<KMSampleTable> table;
  TimeValue64 time = 0;
  if (error == noErr) error = writer_->getSamples(first, most, owned, &time, table.out());
  if (error != noErr) return error;
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{owned});
  const std::int16_t fromIndex = std::max<std::int16_t>((*description)->dataRefIndex, 1);
  error = writer_->chooseDataRef(description);
  if (error == noErr && !isThere) error = writer_->copyData(fromIndex, description, table);
  if (error != noErr) return error;
  std::vector<KMSampleTableEntry> samples;
  for (const KMSampleTableEntry& entry : EntryRange(table)) {
    // An entry of three samples with 300 bytes at 5000 gives 100 bytes each at 5000, 5100 and
    // 5200.
    const std::uint32_t size = entry.dataSize / std::max(entry.numberOfSamples, 1U);
    for (std::uint32_t i = 0; i < entry.numberOfSamples && static_cast<std::int32_t>(samples.size()) < most;
         ++i) {
      const std::int32_t number = first + static_cast<std::int32_t>(samples.size());
      // A known sample keeps its first place. A new one is noted only after copyData has
      // succeeded, so a failed copy leaves no place behind.
      const auto [place, isNew] =
          places_.try_emplace(number, Place{entry.dataOffset + std::int64_t{i} * size, size});
      samples.push_back(entry);
      samples.back().dataOffset = place->second.offset;
      samples.back().dataSize = place->second.size;
    }
  }
  return add(run, description, std::move(samples));
}
