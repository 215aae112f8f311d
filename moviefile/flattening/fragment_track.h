// What a track plays behind the initial part of a movie in fragments, sample by sample.
#pragma once

#include <cstdint>
#include <vector>

#include "kinemo/sample_table.h"
#include "kinemo/types.h"
#include "movie/valid.h"

class FragmentFile;
class FragmentLog;

// What a client can choose for each track.
enum FragmentTrackFlags : std::uint32_t {
  fragmentNoDefaultDuration = 0x4,
  fragmentNoDefaultSize = 0x8,
  fragmentOffsetsInFile = 0x10,  // instead of offsets from the track's first sample in the fragment
  fragmentNoOtherDuration = 0x40,
  fragmentNoOtherSize = 0x80,
  fragmentFirstSampleFlags = 0x200,  // instead of flags for each sample
  fragmentAllDurations = 0x2000,
  fragmentAllSizes = 0x4000,
};

// What holds for all samples of a track that say nothing else.
struct FragmentDefaults {
  std::uint32_t duration, size, flags;
};

// Samples that are alike and lie together, or a time in which nothing plays.
struct FragmentRun {
  std::int64_t offset;  // in the source
  std::int64_t size;    // of all samples together
  TimeValue duration;   // of each sample; of nothing in the time scale of the movie
  std::uint32_t count;  // 0 for nothing
  std::uint32_t flags;  // as they are stored
  std::int32_t description;
  std::int32_t collection;  // runs of one collection lie together in the new file
  std::int64_t place;       // in the new file
  TimeValue64 time;         // of the new media at which the first sample is decoded

  bool isEmpty() const { return count == 0; }
  std::uint32_t sizePerSample() const {
    return isEmpty() ? 0 : static_cast<std::uint32_t>(size / std::int64_t{count});
  }
};

class FragmentTrack {
 public:
  FragmentTrack(Track track, std::uint32_t flags, const FragmentLog& log);

  // Finds where the initial part ends for this track: never inside of a sample, nor of a time in which
  // nothing plays. False when fragments have no way to tell what comes then.
  bool divide(TimeValue initialDuration);
  TimeValue initialEnd() const { return initialEnd_; }

  // Lets the new media have all descriptions, so that the movie atom has what the fragments need.
  [[nodiscard]] OSErr addDescriptions(Media target);

  // The new track has the initial part now, which tells when the fragments are decoded.
  [[nodiscard]] OSErr goOnAfter(Track initial);

  // Goes on up to a time of the movie. The data comes to a place in the file, which is moved on; without a
  // file nothing is written.
  [[nodiscard]] OSErr collect(TimeValue64 end, FragmentFile* file, std::int64_t* place);

  // When the track goes on, or earlier.
  TimeValue64 nextTime() const;

  // A fragment is collected twice: to see how much there is, and to write it.
  void beginFragment() {
    runs_.clear();
    collections_ = 0;
    saved_ = position_;
  }
  void beginAgain() {
    runs_.clear();
    collections_ = 0;
    position_ = saved_;
  }

  Track track() const { return track_; }
  // False when a client has disposed of it.
  bool hasItsMedia() const { return !media_ || isMedia(media_); }
  std::uint32_t flags() const { return flags_; }
  const FragmentDefaults& defaults() const { return defaults_; }
  const std::vector<FragmentRun>& runs() const { return runs_; }
  // The number that a description has in the new media.
  std::int32_t newDescription(std::int32_t description) const;

 private:
  // An edit, or what is left of it.
  struct Piece {
    TimeValue64 start, end;
    TimeValue64 mediaStart, mediaEnd;  // -1 when nothing plays
    Fixed rate;
    bool isEmpty() const { return mediaStart < 0; }
  };
  struct Position {
    std::size_t piece;
    TimeValue64 mediaTime;
    TimeValue64 start, added;  // since when the track plays without a pause, and how much media that is
    TimeValue64 decoded;       // the time of the new media, which goes on in pauses
  };
  struct Samples {
    SampleRefRecord run;
    TimeValue64 start;
    std::int32_t description;
    TimeValue64 firstEnd() const { return start + run.durationPerSample; }
  };
  struct Description {
    std::int32_t newIndex;
    std::int16_t dataRefIndex;
  };

  void findDefaults();
  [[nodiscard]] OSErr getSamples(TimeValue64 time, TimeValue64 longest, Samples* samples) const;
  bool isPlain(const Piece& piece) const;
  bool endInitialPart(TimeValue initialDuration, std::vector<Piece>& pieces, std::size_t* next);
  bool canBeTold(Piece& piece, const Piece* before, bool goesOn) const;
  void goTo(std::size_t piece);
  TimeValue64 toldEnd() const;
  TimeValue64 decodedAt(TimeValue64 time) const;
  void add(const Samples& samples, std::uint32_t first, std::uint32_t count, TimeValue64 duration);
  [[nodiscard]] OSErr collectSamples(const Piece& piece, TimeValue64 mediaEnd);
  TimeValue64 inStep(const Piece& piece, TimeValue64 duration) const;
  [[nodiscard]] OSErr write(std::size_t first, FragmentFile& file) const;

  const Track track_;
  const Media media_;
  const std::uint32_t flags_;
  const FragmentLog& log_;
  FragmentDefaults defaults_{};
  std::vector<Description> descriptions_;
  std::vector<Piece> pieces_;
  Position position_{}, saved_{};
  TimeValue initialEnd_ = 0;
  // Of the new track: where its first edit begins, and with which media time.
  TimeValue64 firstStart_ = 0, firstMedia_ = 0;
  std::vector<FragmentRun> runs_;
  std::int32_t collections_ = 0;
};
