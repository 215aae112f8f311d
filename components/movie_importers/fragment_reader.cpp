/*
 * Turns the atoms of a movie fragment into runs of like samples, each with its place in the file.
 * readFragmentDefaults first collects what the movie says of each track; readFragment then hands
 * every 'traf' to one Reader, which carries the end of the data from run to run and from track to
 * track. The other two functions work on a finished TrackFragment: one converts its times, the
 * other splits off the samples whose data has arrived.
 */
#include "fragment_reader.h"

#include <algorithm>
#include <utility>

#include "atoms.h"
#include "kinemo/media_samples.h"

namespace {

constexpr std::int64_t largestPlace = std::int64_t{1} << 61;  // what is beyond no file reaches

enum HeaderFlags : std::uint32_t {
  hasBase = 0x1,
  hasDescription = 0x2,
  hasDuration = 0x8,
  hasSize = 0x10,
  hasFlags = 0x20,
  isNothing = 0x10000,
  beginsAtFragment = 0x20000,
};
enum RunFlags : std::uint32_t {
  runHasOffset = 0x1,
  runHasFirstFlags = 0x4,
  runHasDurations = 0x100,
  runHasSizes = 0x200,
  runHasFlags = 0x400,
  runHasDisplayOffsets = 0x800,
};

// Whether the data can lie in a file, and the samples in a media.
bool isPossible(const SampleRun& run) {
  // Dividing the limits avoids an overflow in the test itself. Place and data are each at most
  // 2^61, so end() stays within 2^62. With a duration of 1024 a run may have 2097151 samples. The
  // 1 stands in for a size or duration of zero, by which nothing can be divided.
  return run.place >= 0 && run.place <= largestPlace && run.count <= largestPlace / std::max(run.size, 1u) &&
         run.count <= INT32_MAX / std::max<std::int64_t>(run.duration, 1);
}
bool goesOnWith(const SampleRun& run, const SampleRun& next) {
  return run.end() == next.place && run.size == next.size && run.duration == next.duration &&
         run.flags == next.flags && run.displayOffset == next.displayOffset;
}

// Four samples of 100 bytes at 1000, 1100, 1200 and 1300 become one run if all else is equal, too.
void append(const SampleRun& run, std::vector<SampleRun>* runs) {
  if (!runs->empty() && goesOnWith(runs->back(), run)) {
    runs->back().count += run.count;
  } else {
    runs->push_back(run);
  }
}

class Reader {
 public:
  Reader(std::int64_t place, const FragmentDefaults& defaults, Fragment* fragment)
      : defaults_(defaults), place_(place), dataEnd_(place), fragment_(fragment) {}

  bool readTrack(std::string_view atoms) {
    TrackFragment track;
    SampleDefaults sample;
    // Unless its header says otherwise, a track's data follows that of the track before; for the
    // first track this is the start of the fragment.
    std::int64_t base = dataEnd_;
    const bool isRead = forEachAtom(atoms, [&](OSType type, std::string_view contents) {
      Fields fields(contents);
      // The header has to come before the runs, which use the defaults and the base it sets.
      if (type == 'tfhd') return readHeader(fields, &track, &sample, &base);
      if (type == 'tfdt') return readTime(fields, &track);
      return type != 'trun' || readRun(fields, sample, base, &track.runs);
    });
    fragment_->tracks.push_back(std::move(track));
    return isRead;
  }

 private:
  bool readHeader(Fields& fields, TrackFragment* track, SampleDefaults* sample, std::int64_t* base) {
    const std::uint32_t flags = fields.next();
    track->trackID = fields.next();
    // The movie's defaults replace all fields at once, so this must precede the fields that the
    // header overrides.
    if (const auto found = defaults_.tracks.find(track->trackID); found != defaults_.tracks.end())
      *sample = found->second;
    if (flags & beginsAtFragment) *base = place_;
    // Read after the flag above, so a base that is given wins. One too large for the signed type
    // turns negative and is refused below.
    if (flags & hasBase) *base = static_cast<std::int64_t>(fields.next(8));
    if (flags & hasDescription) sample->description = fields.next();
    if (flags & hasDuration) sample->duration = fields.next();
    if (flags & hasSize) sample->size = fields.next();
    if (flags & hasFlags) sample->flags = fields.next();
    dataEnd_ = *base;
    track->description = sample->description;
    if (flags & isNothing) track->pause = sample->duration;
    return fields.isValid() && *base >= 0 && *base <= largestPlace;
  }

  static bool readTime(Fields& fields, TrackFragment* track) {
    // The upper byte is the version; any but 0 has a time of 8 bytes.
    const bool isLong = fields.next() >> 24 != 0;
    track->time = static_cast<std::int64_t>(fields.next(isLong ? 8 : 4));
    return fields.isValid() && *track->time >= 0 && *track->time <= largestPlace;
  }

  bool readRun(Fields& fields, const SampleDefaults& defaults, std::int64_t base,
               std::vector<SampleRun>* runs) {
    constexpr int flagsShift = 16;  // they are the upper half of a number
    constexpr std::uint32_t eachHas = runHasDurations | runHasSizes | runHasFlags | runHasDisplayOffsets;
    const std::uint32_t flags = fields.next();
    std::uint32_t left = fields.next();
    // The offset counts from the base of the track, not from the end of the last run, and may be
    // negative.
    if (flags & runHasOffset) dataEnd_ = base + static_cast<std::int32_t>(fields.next());
    bool isSpecial = flags & runHasFirstFlags;  // the next sample has flags of its own
    const std::uint32_t firstFlags = isSpecial ? fields.next() : 0;
    // A count that is too large ends with the atom, since samples with fields of their own use up
    // its bytes. Without such fields there are at most two rounds: 30 samples with special first
    // flags give a run of 1 and one of 29.
    while (left > 0 && fields.isValid()) {
      SampleRun run{dataEnd_, defaults.size, defaults.duration, defaults.flags, 0, 1};
      if (flags & runHasDurations) run.duration = fields.next();
      if (flags & runHasSizes) run.size = fields.next();
      if (flags & runHasFlags) run.flags = fields.next();
      if (flags & runHasDisplayOffsets) run.displayOffset = static_cast<std::int32_t>(fields.next());
      // Replaces the flags only after the sample's own were read, as the fields behind them would
      // otherwise be misread.
      if (std::exchange(isSpecial, false)) {
        run.flags = firstFlags;
      } else if (!(flags & eachHas)) {
        run.count = left;
      }
      // Dropping the other bits before append lets samples that differ only in those share a run.
      run.flags = run.flags >> flagsShift & (sampleIsNotSync | sampleIsPartialSync);
      left -= static_cast<std::uint32_t>(run.count);
      if (!isPossible(run)) return false;
      dataEnd_ = run.end();
      // A run can lie before an earlier one, hence the maximum.
      fragment_->dataEnd = std::max(fragment_->dataEnd, dataEnd_);
      append(run, runs);
    }
    return fields.isValid();
  }

  const FragmentDefaults& defaults_;
  const std::int64_t place_;
  std::int64_t dataEnd_;  // of the samples before, where the next ones lie if nothing else is said
  Fragment* const fragment_;
};

}  // namespace

FragmentDefaults readFragmentDefaults(std::string_view movieAtom) {
  FragmentDefaults defaults;
  const auto readDefault = [&](OSType type, std::string_view contents) {
    Fields fields(contents);
    fields.next();
    if (type == 'mehd') defaults.movieDuration = fields.next();
    if (type != 'trex') return true;
    SampleDefaults& track = defaults.tracks[fields.next()];
    for (std::uint32_t* field : {&track.description, &track.duration, &track.size, &track.flags})
      *field = fields.next();
    return true;
  };
  // The outer pass only strips the head of the movie atom; the next one goes through what it
  // contains.
  forEachAtom(movieAtom, [&](OSType, std::string_view movie) {
    return forEachAtom(movie, [&](OSType type, std::string_view contents) {
      return type != 'mvex' || forEachAtom(contents, readDefault);
    });
  });
  return defaults;
}

bool readFragment(std::string_view atoms, std::int64_t place, const FragmentDefaults& defaults,
                  Fragment* fragment) {
  // The place is that of the 'moof' itself, although the atoms are its contents, because bases can
  // count from there.
  Reader reader(place, defaults, fragment);
  return forEachAtom(atoms, [&](OSType type, std::string_view contents) {
    return type != 'traf' || reader.readTrack(contents);
  });
}

void changeTimeScale(TrackFragment* fragment, std::int64_t from, std::int64_t to) {
  if (from == to) return;
  // Rounds to the nearest unit; from must be positive. Whole multiples of from are converted
  // apart, so that only a remainder is multiplied before the division.
  const auto converted = [=](std::int64_t time) {
    return time / from * to + (time % from * to + from / 2) / from;
  };
  constexpr std::int64_t mostSamples = 1 << 16;  // that are looked at one by one
  std::int64_t time = fragment->time.value_or(0);
  std::vector<SampleRun> runs;
  for (const SampleRun& run : fragment->runs) {
    // Up to 65535 samples are converted singly; 200000 go in steps of 4, which limits the work for
    // a huge run.
    const std::int64_t step = run.count / mostSamples + 1;
    for (std::int64_t done = 0; done < run.count; done += step) {
      SampleRun part = run;
      part.place += done * run.size;
      part.count = std::min(step, run.count - done);
      const std::int64_t end = time + part.count * run.duration;
      // The difference of two converted ends, not a converted duration: from scale 3 to 10, three
      // samples of 1 get 3, 4 and 3, together 10 rather than 9.
      part.duration = static_cast<std::uint32_t>((converted(end) - converted(time)) / part.count);
      part.displayOffset = static_cast<std::int32_t>(converted(time + run.displayOffset) - converted(time));
      time = end;
      append(part, &runs);
    }
  }
  fragment->runs = std::move(runs);
  if (fragment->time) fragment->time = converted(*fragment->time);
}

TrackFragment takeSamplesBefore(std::int64_t end, TrackFragment* fragment) {
  // Copied before the time moves on, so what is taken keeps the old start.
  TrackFragment taken = *fragment;
  taken.runs.clear();
  auto run = fragment->runs.begin();
  for (; run != fragment->runs.end(); ++run) {
    SampleRun there = *run;
    // Only whole samples count: with an end of 1250, a run of five 100-byte samples at 1000 gives
    // two, and three stay from 1200. A run that begins behind the end gives none.
    if (run->end() > end) there.count = std::max<std::int64_t>(end - run->place, 0) / std::max(run->size, 1u);
    if (there.count > 0) taken.runs.push_back(there);
    if (fragment->time) *fragment->time += there.count * there.duration;
    run->place = there.end();
    run->count -= there.count;
    // Later runs stay even if their data is there, or samples would be taken out of order.
    if (run->count > 0) break;
  }
  fragment->runs.erase(fragment->runs.begin(), run);
  // The pause goes along once, with the first samples taken or when none are left to wait for;
  // otherwise it stays for the next call.
  if (!taken.runs.empty() || fragment->runs.empty()) {
    fragment->pause = 0;
  } else {
    taken.pause = 0;
  }
  return taken;
}
