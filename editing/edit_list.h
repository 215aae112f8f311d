// The edit list of a track, changed in place. Edits count from 0 here.
//
// Every change has the same three steps: make room, which may fail and changes nothing then; change the list,
// which cannot fail any more; and tell everybody, with editedTrackSegment_priv.
#pragma once

#include <span>
#include <vector>

#include "kinemo/own_plug_ins/shown_moments.h"
#include "kinemo/types.h"
#include "movie/tracks/records.h"

// Where an edit begins that is to play this time of its media. Cuts are rounded to the nearest unit, which can lie before
// the picture or text that the track shows there: then it begins with that one, and nothing is left of the one before.
TimeValue64 pictureNear(Track track, TimeValue64 mediaTime, TimeValue64 shown);

// Room for so many edits more.
[[nodiscard]] OSErr addSplitSpace_priv(Track track, std::int32_t count);
// Gives back the room that the track is not going to need soon.
void trimEditList_priv(Track track);

// Moves the edits from this one on up, and answers where the new ones are to be written.
TrackEditEntry* openEditList(Track track, std::int32_t index, std::int32_t count);

// The edit that begins at a time. One that holds the time is cut there, and a track that ends before gets
// longer by an empty edit. For the end of the track it is the number of edits. What plays stays the same: a
// picture that is cut in two has an edit for its rest. Needs room for three edits.
std::int32_t SplitTrackAt_priv(Track track, TimeValue time);
// The edits from the one that begins at `start` to the one that begins at `end`, which is no longer one of them. Needs
// room for six edits.
struct EditRange {
  std::int32_t first, behind;
};
EditRange SplitTrackAround(Track track, TimeValue start, TimeValue end);

// Joins edits where the media goes on at the same speed, and drops those without duration and an empty one at
// the end.
void consolidateEdits_priv(Track track);
// The same for the last two edits only, after the end has changed.
void consolidateLastEdits(Track track);

// One edit more, with all three steps; a media time of -1 makes it an empty one. Behind the track's end the
// time up to the edit is empty too.
[[nodiscard]] OSErr InsertIntoTrack_priv(Track track, TimeValue time, TimeValue duration,
                                         TimeValue64 mediaTime, Fixed rate, std::int32_t cut = 0);

// Lets a stretch of the track last longer or shorter, with all that plays there at another rate. Of a stretch
// that reaches beyond the track's end only the part inside is there to be scaled.
[[nodiscard]] OSErr ScaleTrackEdits_priv(Track track, TimeValue start, TimeValue duration,
                                         TimeValue newDuration);

// How long a track is in another time scale of its movie. Nothing that plays is too short for a scale.
TimeValue64 durationInScale(TimeValue duration, TimeScale from, TimeScale to);
// Converts the edits of a track, whose duration fits there. Each ends where its old end moves to, so that what is rounded
// does not add up, and with the same picture, for which it may need an edit more: the first ones of the list are `room` for
// that. Answers how many there are then: single ones may be too short. Without media there need be no track.
std::int32_t convertEdits(std::span<TrackEditEntry> edits, std::size_t room, TimeScale from, TimeScale to,
                          Track track);
// The part that is loaded beforehand.
void convertPreload(TrackPreload* preload, TimeScale from, TimeScale to);
// Lets edits play the same when the numbers of the media's times count in another scale.
void convertRates(std::span<TrackEditEntry> edits, TimeScale from, TimeScale to);

// What plays between two times of a track: the edits, cut to that.
struct EditPiece : TrackEditEntry {
  bool startsInside;     // its edit begins earlier
  TimeValue64 mediaEnd;  // where the media goes on
  TimeValue64 start;     // when that is in the track
  TimeValue64 lastSeen;  // in the media, at the last moment
};
std::vector<EditPiece> editsBetween(Track track, TimeValue64 start, TimeValue64 end);
// What a piece shows of its media, from the beginning to the end of that also where it plays backward. All that lies before the
// first picture shows that one, and all behind the last one the last.
MediaStretch shownStretch(Media media, const EditPiece& piece);
// The same for a place of its own, where they begin as if the track had been cut at `start`.
std::vector<EditPiece> cutOut(Track track, TimeValue64 start, TimeValue64 end);

// What TrackEditEntry::cut says of the edit in another track that plays the same.
std::int32_t cutElsewhere(Track from, const EditPiece& edit, Track to);

// While such an object lives, nobody hears of the track's edits. Then everybody hears of all of them at once.
// The track's record stays as long.
class DeferredEditNotice {
 public:
  explicit DeferredEditNotice(Track track);
  ~DeferredEditNotice();
  DeferredEditNotice(const DeferredEditNotice&) = delete;
  DeferredEditNotice& operator=(const DeferredEditNotice&) = delete;

 private:
  Track track_;
};
