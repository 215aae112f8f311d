// Which of a media's data its track plays, and when that is missing: then the track has a gap.
#pragma once

#include <cstdint>
#include <vector>

#include "clip_marks.h"
#include "kinemo/types.h"

struct MediaHandler;

// For each data reference whether the track plays samples that lie there. What nobody plays may be missing: also that of the
// empty tracks that copied parts have where their film shows something else.
std::vector<bool> playedData(MediaHandler* handler);

// Of a media, from the first moment to the last one.
struct PlayedTime {
  TimeValue64 first, last;
  bool operator==(const PlayedTime&) const = default;
};
// What each edit of these media's tracks plays.
std::vector<PlayedTime> playedTimes(const std::vector<Media>& media, bool isSound);
// For each data reference the marks that the clip would have if the media had only the samples that are needed then.
std::vector<ClipMarks> marksOfPlayed(MediaHandler* handler, const std::vector<PlayedTime>& times);

// How much of that was found, and is still the same.
enum class FoundData { all, some, none };
FoundData findPlayedData(MediaHandler* handler);

// Whether the data of a sample is missing, with its clip or with the end of that.
bool lacksDataOf(MediaHandler* handler, std::int64_t sampleNum);
// For what is to be seen now: of hundreds of missing clips each is looked for only now and then.
void lookForDataOf(MediaHandler* handler, std::int64_t sampleNum);
