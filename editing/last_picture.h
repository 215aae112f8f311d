// The picture with which an edit ends. Where times do not divide, the media of an edit can come a little too far, and the
// next picture, or whatever is added to the media, would be seen for a moment at the end. So the last one gets an edit of
// its own for that.
#pragma once

#include "editing/edit_list.h"
#include "movie/shown_moments.h"

struct HeldPicture {
  TimeValue64 from;       // when the edit for it begins. The end of the edit that it is in: it needs none
  TimeValue64 mediaTime;  // what that one plays from then on, at the same speed
};
// `lastSeen` is a time of the media at which it has come to the last picture that may be seen.
HeldPicture heldPicture(Track track, PlayedEdit edit, TimeValue64 lastSeen);

// An edit, and one for its last picture, which has no duration where none is needed.
struct EditWithEnd {
  TrackEditEntry edit, end;
};
EditWithEnd endingWith(Track track, const TrackEditEntry& edit, TimeValue64 lastSeen);
// The same in this scale of the movie, which may be about to get another one.
EditWithEnd endingWith(Track track, const TrackEditEntry& edit, TimeScale scale, TimeValue64 lastSeen);
// What an edit shows of its media at its last moment.
TimeValue64 lastSeenOf(Track track, const TrackEditEntry& edit, TimeScale scale);
// An edit that has changed, or the rest of one, so that it ends with the same picture.
EditWithEnd endingAsBefore(Track track, const TrackEditEntry& before, const TrackEditEntry& now);

// Lets an edit last until the next one ends, if that only goes on with its last picture. Who changes or copies edits takes
// both for one, and parts them by the operations above where the result needs that: or there would be one more each time.
bool takeLastPicture(Track track, const TrackEditEntry& next, TimeScale scale, TimeValue64 lastSeen,
                     TrackEditEntry* edit);
