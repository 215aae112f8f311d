// What a track plays when. The times of a movie and of its media often do not divide, so whoever draws, steps,
// searches or lists asks here, and nobody rounds a second time. Every address must be there.
#pragma once

#include "kinemo/types.h"

// An edit of a track, with all that tells when it shows what.
struct PlayedEdit {
  TimeValue64 start, end;  // in the movie's time
  TimeValue64 mediaStart;  // -1: nothing plays
  TimeValue64 mediaEnd;    // where the whole media ends. Its last picture stays until the edit ends
  Fixed rate;              // 0 counts as normal speed, and below 0 the media plays backward
  TimeScale movieScale, mediaScale;
};

// What lies side by side in a media, such as a sample from when it appears until the next one does.
struct MediaStretch {
  TimeValue64 start, end;
};

// The first moment of a movie that shows something, and the first one behind it that does not.
struct ShownMoments {
  TimeValue64 first, end;
};

extern "C" {

// The edit that holds a moment of the track's movie. False when there is none.
bool KMGetPlayedEdit(Track track, TimeValue64 moment, PlayedEdit* edit);

// The media's time at a moment of the edit; -1 when nothing plays.
TimeValue64 KMGetPlayedMediaTime(const PlayedEdit* edit, TimeValue64 moment);

// How long the track shows a stretch of its media that it shows at this moment. Edits that go on with it count
// too, but not one that shows it anew from its beginning. Where nothing plays, because of the edits or of the
// active segment, the stretch does not matter, and the answer is how long that lasts. Flag 0x1 ignores the active
// segment.
void KMGetShownMoments(Track track, TimeValue64 moment, const MediaStretch* stretch, std::int32_t flags,
                       ShownMoments* moments);

}  // extern "C"
