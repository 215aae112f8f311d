// Times in the movie atom of an MP4 file.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "atoms.h"
#include "growing_track.h"

// An atom with a version: from version 1 on its times have 64 bits.
struct Versioned {
  explicit Versioned(std::string_view contents);
  std::uint64_t time() { return fields.next(timeSize); }
  std::uint64_t duration();  // 0 when the file does not know it
  Fields fields;
  std::uint32_t flags;
  std::size_t timeSize;
};

// Durations have 31 bits in the library. Movies that count too finely for that get a coarser scale, and those
// that count too coarsely for their pictures or samples a finer one.
class MovieScale {
 public:
  explicit MovieScale(std::string_view movie);
  std::uint64_t convert(std::uint64_t time) const { return time / old_ * new_ + time % old_ * new_ / old_; }
  std::uint64_t scale() const { return new_; }
  // Whether fragments may bring more than the movie atom tells.
  bool hasFragments() const { return hasFragments_; }
  // How much a unit of the file is when the movie counts samples; else 0.
  std::uint64_t unitOfSound() const { return unit_; }

 private:
  std::uint64_t old_ = 1, new_ = 1, unit_ = 0;
  bool hasFragments_ = false;
};

// Descriptions have no room for rates above 65,535 Hz: the scale of the media tells them. 0 when it is none.
constexpr std::uint32_t highRateIn(std::uint64_t mediaScale) {
  constexpr std::uint64_t highestRate = 768'000;
  return mediaScale > UINT16_MAX && mediaScale <= highestRate ? static_cast<std::uint32_t>(mediaScale) : 0;
}

// What a track plays of its media.
class TrackEdits {
 public:
  // From the contents of 'trak'.
  TrackEdits(std::string_view track, const MovieScale& scale);

  // The contents of 'elst' in the library's form; empty without an edit.
  std::string stored() const;
  std::uint64_t duration() const;
  // Pictures often begin a little later than their sound. The first one is seen from the beginning; answers how
  // much longer its sample has to last in the media.
  std::uint64_t firstFromStart();
  // Where a film was cut, pictures can follow the first one that are shown before it and need those that were cut
  // off. They stay unseen: the first one is seen for longer when the last of them lasts longer. Answers how many
  // there are.
  std::int64_t hiddenAfterFirst() const { return hiddenAfterFirst_; }
  // In most films the sound ends later than the pictures, and subtitles, chapters or a time code can last longer
  // still. The last picture stays until then; answers how much longer its sample has to last in the media.
  std::uint64_t lastUntil(std::uint64_t end);
  // When the last picture ends in the media, where pictures are shown in another order than they are decoded in: the
  // samples do not tell how long it stays. 0 for others.
  TimeValue64 displayEnd() const { return displayEnd_; }
  // The last edit of a track that has no samples yet may go on for as long as some come.
  std::optional<OpenEdit> open;
  // Of the media. Where such a track counts so finely that only minutes would fit, it gets a coarser one.
  std::uint64_t mediaScale() const { return mediaScale_; }

 private:
  struct Edit {
    std::uint64_t duration;  // in the movie's new scale
    TimeValue64 mediaTime;   // -1: none
    std::uint32_t rate;
  };
  void add(std::uint64_t duration, TimeValue64 mediaTime, std::uint32_t rate);
  void endWithMedia(TimeValue64 end, std::uint64_t unit);

  std::vector<Edit> edits_;
  // Of the media: when it shows its first sample and ends, in its scale, and how that becomes the movie's.
  TimeValue64 firstShown_ = 0, mediaEnd_ = 0;
  TimeValue64 nextShown_ = 0;  // when another picture follows the one that is decoded first
  TimeValue64 lastShown_ = 0;  // when the last one appears
  TimeValue64 displayEnd_ = 0;
  std::int64_t hiddenAfterFirst_ = 0;
  std::uint64_t mediaScale_ = 1, movieScale_ = 1;
  std::uint64_t toMovie(TimeValue64 mediaTime) const;
  bool isOnePart() const;  // it plays one stretch of its media
};
