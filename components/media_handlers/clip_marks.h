// Some bytes of the samples that a media has in a file: see kinemo/own_plug_ins/clip_marks.h.
#pragma once

#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "host/components.h"
#include "kinemo/own_plug_ins/clip_marks.h"

// What was found at the place of a mark.
struct SeenMark {
  ClipMark mark;
  bool isAnything = false;  // but zeros
  bool isTelling = false;   // silence, and pictures of one colour, lie alike in many places
  bool wasSilent = false;   // or still is
};

// The same for a clip that may lie elsewhere.
struct MovedMarks {
  bool areAlike = false;              // those whose places are known
  std::int64_t sizeOfSame = 0;        // of all that are there
  bool areAllKnown = true;            // which they are not in data of tracks that the film does not have
  std::vector<std::int64_t> telling;  // where those lie now that are in more than silence
};
// Where the first bytes of a mark are found in a stretch of the data. Where there are too many such places, only some.
inline constexpr std::size_t mostPlacesOfMark = 1000;
std::vector<std::int64_t> placesOf(const ClipMark& mark, ComponentInstance data, std::int64_t start,
                                   std::int64_t end);

// Whether a mark's bytes lie there; unknown where that is silence.
Likeness likenessAt(ComponentInstance data, const ClipMark& mark, const std::vector<MovedStretch>& bytes);

class ClipMarks {
 public:
  // Samples come in that lie side by side.
  void add(std::int64_t start, std::int64_t end);
  // When all are in, also marks the end of the samples before a cut, or the beginning of those behind it.
  void addAtCut(std::int64_t start, std::int64_t end, bool isBeginning);
  // Of the first sample, and of the last one.
  std::int64_t start() const { return marks_.empty() ? 0 : std::int64_t{marks_.front().start}; }
  std::int64_t end() const { return end_; }
  // Whether all is there, as far as anybody can tell. Looks at the file's date whenever it is asked, and into the file when
  // that has changed. Of what comes from a server, only what is here counts.
  bool isWhole(ComponentInstance data);
  // What was found then: that other bytes lie there, or that the file ends before the last sample.
  bool isOther() const { return isOther_; }
  bool isCutShort() const { return isCutShort_; }
  // Whether that can only be told by the clip's other tracks, since there was silence. Answers it once for each change of the
  // file.
  bool isAnyones() { return std::exchange(isAnyones_, false); }
  // The silence is stored then: whoever opens the film next would take what lies there now for the clip.
  void setOther();
  // As far as anybody knows. Where something else lies now, it can also be data that had yet to come.
  bool areSilent() const;
  // With which change of the file that came; none when all was there.
  std::optional<std::uint64_t> changeOfLost() const {
    return isOther_ || isCutShort_ ? change_ : std::nullopt;
  }
  // Whether a part of the clip is the same, whatever has become of the others: it lies among marks that are, and not all of
  // them in silence. The part's own marks need not have been looked at.
  bool hasStill(const ClipMarks& part) const;
  Likeness compareWith(ComponentInstance data, const ClipMarks* part = nullptr) const;

  const std::vector<ClipMark>& all() const { return marks_; }
  void set(std::span<const ClipMark> marks);
  // Whether the clip was there when it was looked at last, as far as anybody knew it before. Where it lay there can be
  // silence, which tells nothing.
  bool areSeen() const;
  // Lets a part be known also when the others are no longer the same. Of a clip that has changed nobody can tell the bytes.
  // Also marks the first and the last place that tell something, which can be a picture between silent sound: of a clip that
  // was cut short only the beginning can tell. Sound can also be silent all through, and is known by that.
  void markPart(ComponentInstance data, const ClipMarks& part, bool canBeSilent);
  // Whether the clip, or at least what is played of it, lies in this data where these stretches say, as far as its bytes tell.
  MovedMarks compareMoved(ComponentInstance data, std::span<const MovedStretch> stretches,
                          const ClipMarks* part) const;
  void move(ComponentInstance data, std::span<const MovedStretch> stretches);
  // The media has another clip from now on, with samples at the same places.
  void forget();
  // Another handler reads the clip.
  void lookAgain() { change_.reset(); }

 private:
  std::int64_t placeBehind(std::size_t index) const;
  void insert(std::size_t index, std::int64_t start, std::int64_t end);

  bool isAround(const ClipMarks& part, const std::vector<SeenMark>& there, std::int64_t size) const;

  std::vector<ClipMark> marks_;
  std::vector<SeenMark> there_;  // what was found at their places
  std::int64_t size_ = 0;        // of the file
  std::int64_t end_ = 0;
  std::optional<std::uint64_t> change_;  // for which the answer is
  bool isOther_ = false, isCutShort_ = false, isAnyones_ = false;
  bool isSearched_ = false;  // for places that tell something
};
