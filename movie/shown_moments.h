// What a track shows at a moment of its movie, from when on and until when: the one answer for the whole library,
// in whole numbers. Plug-ins have it too, in kinemo/own_plug_ins/shown_moments.h.
//
// A picture begins with the first moment at which the media has come to it, so it is shown from `first` on, and
// neither before that nor at `end`.
#pragma once

#include "kinemo/own_plug_ins/shown_moments.h"
#include "kinemo/types.h"

// How far a media goes on in a time of the movie, and back when the rate is below 0.
TimeValue64 playedDuration(TimeValue64 duration, TimeScale movieScale, TimeScale mediaScale, Fixed rate);

// --- One edit

PlayedEdit playedEdit(Track track, std::int32_t index);  // which must be there
TimeValue64 mediaTimeAt(const PlayedEdit& edit, TimeValue64 moment);
// When the edit shows a stretch; both are its end when it does not come to that.
ShownMoments momentsOf(const PlayedEdit& edit, const MediaStretch& stretch);
// The first moment at which it has come to a time of the media.
TimeValue64 firstMomentOf(const PlayedEdit& edit, TimeValue64 mediaTime);
// Whether the second edit goes on with the stretch that the first one shows last.
bool goesOn(const PlayedEdit& before, const PlayedEdit& edit, const MediaStretch& stretch);

// --- The track

enum class Playable { inActiveSegment, everywhere };

struct ShownByTrack {
  std::int32_t sample = 0;  // 0: nothing is shown
  ShownMoments moments{};
};
ShownByTrack shownAt(Track track, TimeValue64 moment, Playable where = Playable::everywhere);
ShownMoments shownMoments(Track track, TimeValue64 moment, const MediaStretch& stretch, Playable where);

// --- The calls for plug-ins

bool KMGetPlayedEdit_priv(Track track, TimeValue64 moment, PlayedEdit* edit);
void KMGetShownMoments_priv(Track track, TimeValue64 moment, const MediaStretch* stretch, std::int32_t flags,
                            ShownMoments* moments);
