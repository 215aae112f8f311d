// A track of a flat film. Other programs know edits only in part: so the times of the samples say when each one is seen or
// heard, and one edit plays as many of them as can be.
//
// First all is planned, in a class for each kind of media. Then it is written piece by piece, so that what plays together lies
// together.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "editing/sample_writer.h"
#include "host/fixed.h"
#include "host/memory.h"
#include "kinemo/types.h"
#include "movie/shown_moments.h"

class PlannedTrack {
 public:
  // Both tracks have media, between which the writer copies. What plays from `end` on may follow in fragments, which count as
  // the source does and tell of gaps in their own way: then both is so here, too.
  PlannedTrack(Track from, Track to, SampleWriter* writer, TimeValue end = INT32_MAX);
  virtual ~PlannedTrack() = default;
  PlannedTrack(const PlannedTrack&) = delete;
  PlannedTrack& operator=(const PlannedTrack&) = delete;

  // tooLarge for damaged films, which claim to have any number of samples, and for many cuts in one that has hardly any
  // key frames. Nothing is written then.
  [[nodiscard]] virtual OSErr plan() = 0;
  static constexpr OSErr tooLarge = 1;
  // What plays before a time of the movie, as far as it is not written yet.
  [[nodiscard]] OSErr writeUntil(TimeValue64 time);
  // Lets the new track play it.
  [[nodiscard]] OSErr finish();

 protected:
  // Samples in the order of decoding: those of the source from a number on, or some that are made here.
  struct Run {
    std::size_t begin;  // in all samples
    std::int32_t first = 0;
    std::shared_ptr<const std::string> made;  // each of them
    OwnedHandle description;
    bool buildsOnLast = false;  // though it begins with a key frame
    bool isBehindCut = false;
  };
  // Of a sample, in the new media.
  struct Times {
    TimeValue64 decoded, shown;
  };
  // An edit of the new track.
  struct Edit {
    TimeValue64 start, end;  // in the movie
    TimeValue64 mediaTime;
    Fixed rate = fixedOne;
  };

  // Damaged films claim more.
  static constexpr std::size_t mostSamples = 1 << 22;
  static constexpr Size largestSample = 1 << 26;
  static constexpr TimeValue64 longestSilence = 1 << 16;  // in seconds

  // Whether the track has media of this kind that is not empty.
  static bool plays(Track track, OSType mediaType);
  // Nothing else turns pictures and sound round.
  static bool playsForwards(Track track);
  bool isWhole() const { return partEnd_ == INT32_MAX; }
  bool goesOnInFragments(TimeValue64 time) const { return time == partEnd_; }
  // What the source plays until there.
  std::vector<PlayedEdit> playedEdits() const;
  Media source() const;
  Media target() const;
  TimeValue64 inMedia(const Edit& edit, TimeValue64 moment) const;
  // The bytes of a sample of the source, by its number, and how they are described. Nothing where it cannot be read.
  std::optional<std::string> read(std::int32_t sample, Handle description = nullptr,
                                  std::int32_t* index = nullptr) const;
  // What is decoded before a time of the new media.
  [[nodiscard]] virtual OSErr write(TimeValue64 limit);

  const Track from_, to_;
  SampleWriter& writer() const { return *writer_; }
  const TimeScale movieScale_;
  TimeScale scale_;
  std::vector<Run> runs_;
  std::vector<Times> times_;  // of all samples
  std::vector<Edit> edits_;
  TimeValue64 end_ = 0;  // of the new media

 private:
  struct Place {
    std::int64_t offset;
    std::uint32_t size;
  };

  [[nodiscard]] OSErr writeMade(const Run& run, std::size_t end);
  [[nodiscard]] OSErr copy(const Run& run, std::size_t end);
  [[nodiscard]] OSErr copyFirstBehindCut(const Run& run);
  [[nodiscard]] OSErr copySome(const Run& run, std::size_t end);
  [[nodiscard]] OSErr add(const Run& run, SampleDescriptionHandle description,
                          std::vector<KMSampleTableEntry> samples);

  SampleWriter* const writer_;
  const TimeValue partEnd_;
  std::size_t written_ = 0, run_ = 0;
  std::map<std::int32_t, Place> places_;  // of samples of the source that the film has already
  std::map<const std::string*, std::int64_t> placesOfMade_;  // the same of those that were made here
  std::shared_ptr<const std::string> firstBehindCut_;        // the last one, which can come several times
};
