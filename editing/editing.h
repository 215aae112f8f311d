// What other subsystems call of the editing of movies. The calls that clients have too are described in
// kinemo/editing.h.
#pragma once

#include <functional>
#include <optional>

#include "kinemo/editing.h"
#include "kinemo/types.h"

[[nodiscard]] OSErr SetTrackDimensions_priv(Track track, Fixed width, Fixed height);
[[nodiscard]] OSErr SetTrackVolume_priv(Track track, std::int16_t volume);
[[nodiscard]] OSErr SetTrackID_priv(Track track, std::int32_t trackID);

[[nodiscard]] OSErr SetMovieTimeScale_priv(Movie movie, TimeScale scale);
[[nodiscard]] OSErr SetMediaTimeScale_priv(Media media, TimeScale scale);
// The movie's duration is that of its longest track.
void AdjustMovieDuration_priv(Movie movie);

[[nodiscard]] OSErr GetTrackDataSize64_priv(Track track, TimeValue start, TimeValue duration,
                                            std::int64_t* size);
std::int32_t GetTrackDataSize_priv(Track track, TimeValue start, TimeValue duration);

// --- Tracks

[[nodiscard]] OSErr InsertMediaIntoTrack_priv(Track track, TimeValue trackStart, TimeValue64 mediaTime,
                                              TimeValue64 mediaDuration, Fixed mediaRate);
[[nodiscard]] OSErr InsertEmptyTrackSegment_priv(Track track, TimeValue time, TimeValue duration);
[[nodiscard]] OSErr DeleteTrackSegment_priv(Track track, TimeValue time, TimeValue duration);
[[nodiscard]] OSErr ScaleTrackSegment_priv(Track track, TimeValue time, TimeValue oldDuration,
                                           TimeValue newDuration);
// What follows every change of a track's edits: the movie, whoever asks for changes, and the media handler,
// whose error is answered, hear of it.
[[nodiscard]] OSErr editedTrackSegment_priv(Track track, TimeValue start, TimeValue duration);

[[nodiscard]] OSErr InsertTrackSegment_priv(Track from, Track to, TimeValue start, TimeValue duration,
                                            TimeValue time);
// The same for whoever has checked the arguments and tells everybody afterwards, see DeferredEditNotice.
[[nodiscard]] OSErr PrivateInsertTrackSegment_priv(Track from, Track to, TimeValue start, TimeValue duration,
                                                   TimeValue time);
// Inserts what plays from one time of a track to another. The samples go through `copy`, which belongs to the
// media of the two and may be used for several segments; neither track is the other.
[[nodiscard]] OSErr CopyTrackMedia_priv(Track from, Track to, TimeValue start, TimeValue end, TimeValue time,
                                        class MediaCopy* copy);

// --- Movies

[[nodiscard]] OSErr InsertMovieSegment_priv(Movie from, Movie to, TimeValue start, TimeValue duration,
                                            TimeValue time);
// With `copiesSettings`, for a new movie, the tracks keep their numbers and dates.
[[nodiscard]] OSErr PrivateInsertMovieSegment_priv(Movie from, Movie to, TimeValue start, TimeValue duration,
                                                   TimeValue time, bool copiesSettings);
[[nodiscard]] OSErr InsertEmptyMovieSegment_priv(Movie movie, TimeValue time, TimeValue duration);
[[nodiscard]] OSErr DeleteMovieSegment_priv(Movie movie, TimeValue time, TimeValue duration);
[[nodiscard]] OSErr ScaleMovieSegment_priv(Movie movie, TimeValue time, TimeValue oldDuration,
                                           TimeValue newDuration);
[[nodiscard]] OSErr AddMovieSelection_priv(Movie to, Movie from);

// --- Copies of tracks

[[nodiscard]] OSErr AddEmptyTrackToMovie_priv(Track from, Movie to, Handle dataRef, OSType dataRefType,
                                              Track* newTrack);
[[nodiscard]] OSErr AddClonedTrackToMovie_priv(Track from, Movie to, std::uint32_t flags, Track* newTrack);
[[nodiscard]] OSErr CopyTrackSettings_priv(Track from, Track to);
// How a copy of a media counts. Files have 32 bits for its times: pictures can begin a little earlier or later, but sound
// counts its frames.
TimeScale scaleOfCopy(Media source);
// Whether the samples of a clip can be added to a media, as its handler says. Nothing when that does not know; throws
// when memory is too short to tell.
std::optional<bool> canJoinMedia(Media clip, Media media);
// Whether what one track plays can as well be played by the other.
bool CompareTracks_priv(Track a, Track b);
// The same, where only these of the tracks' flags need to be equal.
bool areTracksAlike(Track a, Track b, std::uint32_t flags);
// Whether pictures are seen in the same place and mixed in the same way, and sound is heard as loud and from the same side,
// whatever their media are.
bool lookAndSoundAlike(Track a, Track b, std::uint32_t flags);
// Whether nothing is seen of what lies behind in the place of the other one.
bool hidesPictures(Track front, Track back);

// --- Snapshots

TrackEditState NewTrackEditState_priv(Track track);
[[nodiscard]] OSErr UseTrackEditState_priv(Track track, TrackEditState state);
[[nodiscard]] OSErr DisposeTrackEditState_priv(TrackEditState state);
MovieEditState NewMovieEditState_priv(Movie movie);
[[nodiscard]] OSErr UseMovieEditState_priv(Movie movie, MovieEditState state);
[[nodiscard]] OSErr DisposeMovieEditState_priv(MovieEditState state);
// Changes several tracks, or none: after an error, also when memory is short, the movie is as before. What is
// only told or drawn after an edit does not make it fail. The answer is recorded.
[[nodiscard]] OSErr editAsWhole(Movie movie, const std::function<OSErr()>& edit);
// The same for an edit that changes only this track.
[[nodiscard]] OSErr editAsWhole(Track track, const std::function<OSErr()>& edit);
// Takes the tracks of a movie that goes back from all snapshots.
void forgetEditStates(Movie movie);

void KMBandwidthTestDispose(struct BandwidthTest* test);
