/*
 * Turns the runs that tracks have collected into atoms, each built in a handle of its own by
 * makeAtom(). putTrack() cuts the runs of a track into groups that can share a header, and a
 * TrackFragment puts each group as one traf atom. The header may replace defaults of the track in
 * the fragment's own copy, so it has to be put before the runs, which leave out what equals them.
 * Runs need their places in the file, and tracks their new descriptions, before any of this.
 */
#include "moviefile/flattening/fragment_atoms.h"

#include <span>

#include "kinemo/errors.h"
#include "movie/records.h"
#include "moviefile/atoms/writing.h"
#include "moviefile/write_target.h"

namespace {

using Number = Big<std::uint32_t>;
using Runs = std::span<const FragmentRun>;

// A bit says that a field is there, so a field is put exactly when its bit is set, in the order of
// the bits. The last one has no field: it marks a time without samples.
enum HeaderFlags : std::uint32_t {
  hasBase = 0x1,
  hasDescription = 0x2,
  hasDuration = 0x8,
  hasSize = 0x10,
  isNothing = 0x10000,
};
// The first two stand once in a run atom, the other three for each of its samples.
enum RunFlags : std::uint32_t {
  hasOffset = 0x1,
  hasFirstFlags = 0x4,
  hasDurations = 0x100,
  hasSizes = 0x200,
  hasFlags = 0x400,
};

constexpr std::uint32_t hasLongTime = 0x1000000;  // version 1

struct LongTime {
  Number versionFlags;
  Big<std::int64_t> time;
};
struct TrackExtends {
  Number versionFlags, trackID, description, duration, size, flags;
};

// Puts atoms into a handle of their own.
template <typename Contents>
OSErr makeAtom(OwnedHandle* atom, Contents contents) {
  PublicMovieWriteState state{};
  OSErr error = SetUpPutPartials_priv(&state, false, 0);
  // The owner takes the buffer before anything is put into it, so it is released if the contents
  // fail.
  atom->reset(state.buffer);
  if (error == noErr) error = contents(&state);
  // Cuts the buffer to what has really been put.
  return error == noErr ? QRMemSetHandleSize(state.buffer, static_cast<Size>(state.offset)) : error;
}

// Needs at least one run, and either a single empty one or none that is empty; putTrack() sees to
// that. It keeps a reference to the track, which must outlive it.
class TrackFragment {
 public:
  TrackFragment(PublicMovieWriteState* state, const FragmentTrack& track, Runs runs)
      : state_(state), track_(track), runs_(runs), defaults_(track.defaults()) {}

  OSErr put() {
    return putAtom(state_, 'traf', [&] {
      // A pause is told by the header alone; no time and no runs follow.
      OSErr error = putAtom(state_, 'tfhd', [&] { return runs_[0].isEmpty() ? putNothing() : putHeader(); });
      if (error == noErr && !runs_[0].isEmpty()) error = putTime();
      for (std::size_t first = 0; error == noErr && !runs_[0].isEmpty() && first < runs_.size();) {
        std::size_t end = first + 1;
        while (end < runs_.size() && belongTogether(runs_[first], runs_[end])) ++end;
        // Runs of one collection share an atom. Two of collection 1 and one of collection 2 give
        // two atoms.
        error = putRun(runs_.subspan(first, end - first));
        first = end;
      }
      return error;
    });
  }

 private:
  bool has(FragmentTrackFlags flag) const { return track_.flags() & flag; }
  bool belongTogether(const FragmentRun& first, const FragmentRun& next) const {
    // When only a first sample can state flags, a run whose flags are not the usual ones has to
    // begin an atom.
    const bool hasOwnFlags = has(fragmentFirstSampleFlags) && next.flags != defaults_.flags;
    return next.collection == first.collection && !hasOwnFlags;
  }
  OSErr putNumber(std::uint32_t number) const { return putRecord(state_, Number{number}); }
  std::uint32_t trackID() const { return static_cast<std::uint32_t>((*track_.track())->trackID); }

  OSErr putNothing() const {
    const Number fields[] = {isNothing | hasDuration, trackID(),
                             static_cast<std::uint32_t>(runs_[0].duration)};
    return putRecord(state_, fields);
  }

  OSErr putHeader() {
    const FragmentRun& first = runs_[0];
    const auto description = static_cast<std::uint32_t>(track_.newDescription(first.description));
    const auto duration = static_cast<std::uint32_t>(first.duration);
    std::uint32_t flags = hasBase;
    // Description 1 is what the trex atom names, so it can go unsaid.
    if (description != 1) flags |= hasDescription;
    // The first run sets what is usual in this fragment. With a default of 1000 and a first run of
    // 1001, the header says 1001, and later runs of 1001 need no durations of their own.
    if (!has(fragmentNoOtherDuration) && duration != defaults_.duration) flags |= hasDuration;
    if (!has(fragmentNoOtherSize) && first.sizePerSample() != defaults_.size) flags |= hasSize;
    // Offsets have 32 bits and a sign.
    if (!has(fragmentOffsetsInFile) || runs_.back().place > INT32_MAX) base_ = first.place;
    OSErr error = putNumber(flags);
    if (error == noErr) error = putNumber(trackID());
    if (error == noErr) error = putRecord(state_, Big<std::int64_t>{base_});
    if (error == noErr && flags & hasDescription) error = putNumber(description);
    if (flags & hasDuration) defaults_.duration = duration;
    if (flags & hasSize) defaults_.size = first.sizePerSample();
    if (error == noErr && flags & hasDuration) error = putNumber(defaults_.duration);
    if (error == noErr && flags & hasSize) error = putNumber(defaults_.size);
    return error;
  }

  // Other programs pass over the times in which nothing plays.
  OSErr putTime() const {
    const TimeValue64 time = runs_[0].time;
    // Times above 32 bits need the long form; others stay in the short one.
    if (time > UINT32_MAX) return putRecordAtom(state_, 'tfdt', LongTime{hasLongTime, time});
    const Number fields[] = {0, static_cast<std::uint32_t>(time)};
    return putRecordAtom(state_, 'tfdt', fields);
  }

  OSErr putRun(Runs runs) const {
    std::uint32_t flags = hasOffset;
    if (has(fragmentFirstSampleFlags)) flags |= hasFirstFlags;
    if (has(fragmentAllDurations)) flags |= hasDurations;
    if (has(fragmentAllSizes)) flags |= hasSizes;
    std::uint32_t count = 0;
    for (const FragmentRun& run : runs) {
      count += run.count;
      // One run that differs makes the whole atom list durations: 3 samples of 1001 and one of 500
      // give 4 entries. The same goes for sizes and flags.
      if (static_cast<std::uint32_t>(run.duration) != defaults_.duration) flags |= hasDurations;
      if (run.sizePerSample() != defaults_.size) flags |= hasSizes;
      if (!has(fragmentFirstSampleFlags) && run.flags != defaults_.flags) flags |= hasFlags;
    }
    return putAtom(state_, 'trun', [&] {
      OSErr error = putNumber(flags);
      if (error == noErr) error = putNumber(count);
      // Only the first run has its place told, since the data of a collection follow each other
      // without gaps. The difference fits 31 bits by the limits in putTrack() and putHeader().
      if (error == noErr) error = putNumber(static_cast<std::uint32_t>(runs[0].place - base_));
      if (error == noErr && flags & hasFirstFlags) error = putNumber(runs[0].flags);
      for (const FragmentRun& run : runs) {
        const std::uint32_t fields[] = {static_cast<std::uint32_t>(run.duration), run.sizePerSample(),
                                        run.flags};
        // Stops at once when nothing differs. Otherwise a run of 3 samples with durations and
        // sizes puts 6 numbers, sample by sample.
        for (std::uint32_t i = 0; i < run.count && flags & (hasDurations | hasSizes | hasFlags); ++i) {
          if (error == noErr && flags & hasDurations) error = putNumber(fields[0]);
          if (error == noErr && flags & hasSizes) error = putNumber(fields[1]);
          if (error == noErr && flags & hasFlags) error = putNumber(fields[2]);
          if (error != noErr) return error;
        }
      }
      return error;
    });
  }

  PublicMovieWriteState* const state_;
  const FragmentTrack& track_;
  const Runs runs_;
  FragmentDefaults defaults_;  // with those of the header
  std::int64_t base_ = 0;
};

OSErr putTrack(PublicMovieWriteState* state, const FragmentTrack& track) {
  const Runs runs = track.runs();
  for (std::size_t first = 0; first < runs.size();) {
    const FragmentRun& one = runs[first];
    std::size_t end = first + 1;
    // A pause stands alone. Samples go on together until the description changes or their place is
    // too far from the first for a signed offset of 32 bits.
    while (end < runs.size() && !one.isEmpty() && !runs[end].isEmpty() &&
           track.newDescription(runs[end].description) == track.newDescription(one.description) &&
           runs[end].place - one.place <= INT32_MAX) {
      ++end;
    }
    if (const OSErr error = TrackFragment(state, track, runs.subspan(first, end - first)).put()) return error;
    first = end;
  }
  return noErr;
}

}  // namespace

// Appends the atom to the movie atom and then corrects the size in its first four bytes. With one
// track it takes 8 + 16 + 32 bytes, so a movie atom of 1000 grows to 1056.
OSErr addExtendsAtom(TimeValue duration, const std::vector<FragmentTrack>& tracks, Handle movieAtom) {
  OwnedHandle extends;
  OSErr error = makeAtom(&extends, [&](PublicMovieWriteState* state) {
    return putAtom(state, 'mvex', [&] {
      const Number header[] = {0, static_cast<std::uint32_t>(duration)};
      OSErr put = putRecordAtom(state, 'mehd', header);
      for (const FragmentTrack& track : tracks) {
        const FragmentDefaults& defaults = track.defaults();
        const TrackExtends record{0,
                                  static_cast<std::uint32_t>((*track.track())->trackID),
                                  1,
                                  defaults.duration,
                                  defaults.size,
                                  defaults.flags};
        if (put == noErr) put = putRecordAtom(state, 'trex', record);
      }
      return put;
    });
  });
  // Its address goes to a call that enlarges another handle, and memory may move then.
  const HandleLock lock(extends);
  if (error == noErr) error = QRMemPtrAndHand(*Handle{extends}, movieAtom, QRMemGetHandleSize(extends));
  if (error != noErr) return error;
  *reinterpret_cast<Number*>(*movieAtom) = static_cast<std::uint32_t>(QRMemGetHandleSize(movieAtom));
  return noErr;
}

// A track that has no runs leaves nothing in the fragment, not even a header.
OSErr makeFragmentAtom(std::int32_t number, const std::vector<FragmentTrack>& tracks, OwnedHandle* atom) {
  return makeAtom(atom, [&](PublicMovieWriteState* state) {
    return putAtom(state, 'moof', [&] {
      const Number header[] = {0, static_cast<std::uint32_t>(number)};
      OSErr error = putRecordAtom(state, 'mfhd', header);
      for (const FragmentTrack& track : tracks) {
        if (error == noErr) error = putTrack(state, track);
      }
      return error;
    });
  });
}
