/*
 * Publishes tracks: creation and disposal, attributes, clipping and mattes, edits, the mapping
 * from track time to media time, and references between tracks. Apart from KMGetPlayedMediaTime,
 * the functions pass their arguments unchanged through enter to a private operation. Track handles
 * come from NewMovieTrack or from lookups such as GetTrackReference. The last three functions
 * serve plug-ins and exchange whole structures instead of single values.
 */
#include "kinemo/tracks.h"

#include "editing/mattes.h"
#include "entry/enter.h"
#include "kinemo/track_references.h"
#include "movie/edits.h"
#include "movie/shown_moments.h"
#include "movie/track.h"
#include "movie/track_references.h"

// Width and height are Fixed, so 320 pixels are passed as 320 * 65536 = 20971520. The volume is a
// plain 16-bit integer type and does not share that format.
Track NewMovieTrack(Movie movie, Fixed width, Fixed height, std::int16_t volume) {
  return enter(NewMovieTrack_priv, movie, width, height, volume);
}
void DisposeMovieTrack(Track track) { return enter(DisposeMovieTrack_priv, track); }
std::int32_t GetTrackID(Track track) { return enter(GetTrackID_priv, track); }
Movie GetTrackMovie(Track track) { return enter(GetTrackMovie_priv, track); }
Media GetTrackMedia(Track track) { return enter(GetTrackMedia_priv, track); }
TimeValue GetTrackDuration(Track track) { return enter(GetTrackDuration_priv, track); }
std::int16_t GetTrackVolume(Track track) { return enter(GetTrackVolume_priv, track); }
void GetTrackDimensions(Track track, Fixed* width, Fixed* height) {
  return enter(GetTrackDimensions_priv, track, width, height);
}
std::uint32_t GetTrackCreationTime(Track track) { return enter(GetTrackCreationTime_priv, track); }
std::uint32_t GetTrackModificationTime(Track track) { return enter(GetTrackModificationTime_priv, track); }
bool GetTrackEnabled(Track track) { return enter(GetTrackEnabled_priv, track); }
void SetTrackEnabled(Track track, bool enabled) { return enter(SetTrackEnabled_priv, track, enabled); }
bool GetOriginalTrackEnabled(Track track) { return enter(GetOriginalTrackEnabled_priv, track); }
std::uint32_t GetTrackUsage(Track track) { return enter(GetTrackUsage_priv, track); }
void SetTrackUsage(Track track, std::uint32_t usage) { return enter(SetTrackUsage_priv, track, usage); }
RgnHandle GetTrackClipRgn(Track track) { return enter(GetTrackClipRgn_priv, track); }
void SetTrackClipRgn(Track track, RgnHandle region) { return enter(SetTrackClipRgn_priv, track, region); }
PixMapHandle GetTrackMatte(Track track) { return enter(GetTrackMatte_priv, track); }
void SetTrackMatte(Track track, PixMapHandle matte) { return enter(SetTrackMatte_priv, track, matte); }
// Takes the matte and no track, so the call does not say which track, if any, was using it.
void DisposeMatte(PixMapHandle matte) { return enter(DisposeMatte_priv, matte); }
std::uint32_t GetTrackSeed(Track track) { return enter(GetTrackSeed_priv, track); }
void BumpTrackSeed(Track track) { return enter(BumpTrackSeed_priv, track); }
std::int32_t GetTrackEditCount(Track track) { return enter(GetTrackEditCount_priv, track); }
// Turns a time into the edit index that GetTrackEditInfo takes, so the two calls together describe
// the edit at a given moment.
std::int32_t GetTrackEditIndex(Track track, TimeValue time) {
  return enter(GetTrackEditIndex_priv, track, time);
}
OSErr GetTrackEditInfo(Track track, std::int32_t index, TimeValue* start, TimeValue* duration,
                       TimeValue* mediaTime, TimeValue* mediaDuration, Fixed* rate) {
  return enter(GetTrackEditInfo_priv, track, index, start, duration, mediaTime, mediaDuration, rate);
}
Fixed GetTrackEditRate(Track track, TimeValue time) { return enter(GetTrackEditRate_priv, track, time); }
// A 32-bit TimeValue ends at 2147483647, which at a scale of 44100 is about 13.5 hours. Later
// moments need this 64-bit form.
Fixed GetTrackEditRate64(Track track, TimeValue64 time) {
  return enter(GetTrackEditRate64_priv, track, time);
}
// The time comes before the track in this group of conversions, the reverse of GetTrackEditRate.
// The private operations keep that order.
TimeValue TrackTimeToMediaTime(TimeValue time, Track track) {
  return enter(TrackTimeToMediaTime_priv, time, track);
}
TimeValue64 TrackTimeToMediaDisplayTime(TimeValue64 time, Track track) {
  return enter(TrackTimeToMediaDisplayTime_priv, time, track);
}
TimeValue TrackTimeToMediaTimePriv(TimeValue time, Track track, std::int32_t flags) {
  return enter(TrackTimeToMediaTimePriv_priv, time, track, flags);
}
TimeValue GetTrackOffset(Track track) { return enter(GetTrackOffset_priv, track); }
void SetTrackOffset(Track track, TimeValue offset) { return enter(SetTrackOffset_priv, track, offset); }
// The index is a pointer here because it is a result: it tells where the new reference went.
// SetTrackReference and DeleteTrackReference take that number by value.
OSErr AddTrackReference(Track track, Track referred, OSType type, std::int32_t* index) {
  return enter(AddTrackReference_priv, track, referred, type, index);
}
OSErr SetTrackReference(Track track, Track referred, OSType type, std::int32_t index) {
  return enter(SetTrackReference_priv, track, referred, type, index);
}
OSErr DeleteTrackReference(Track track, OSType type, std::int32_t index) {
  return enter(DeleteTrackReference_priv, track, type, index);
}
Track GetTrackReference(Track track, OSType type, std::int32_t index) {
  return enter(GetTrackReference_priv, track, type, index);
}
std::int32_t GetTrackReferenceCount(Track track, OSType type) {
  return enter(GetTrackReferenceCount_priv, track, type);
}
// One type goes in and another comes out, so the caller walks through the types by passing each
// answer back in. No position is kept here.
OSType GetNextTrackReferenceType(Track track, OSType type) {
  return enter(GetNextTrackReferenceType_priv, track, type);
}
// Looks at references from the other end, starting at the track that is referred to. The three
// results have the types that GetTrackReference takes, so the reference found can be followed
// again from the referring track.
OSErr GetTrackIndReferenced(Track track, OSType type, std::int32_t index, Track* referring,
                            OSType* referenceType, std::int32_t* referenceIndex) {
  return enter(GetTrackIndReferenced_priv, track, type, index, referring, referenceType, referenceIndex);
}

// --- For plug-ins of the library itself

bool KMGetPlayedEdit(Track track, TimeValue64 moment, PlayedEdit* edit) {
  // The bool tells whether there is an edit to use, so check it before passing the structure on to
  // KMGetPlayedMediaTime.
  return enter(KMGetPlayedEdit_priv, track, moment, edit);
}
TimeValue64 KMGetPlayedMediaTime(const PlayedEdit* edit, TimeValue64 moment) {
  // The edit is dereferenced right here, so it must not be null and must have been filled in
  // already. This is a calculation on the structure and the moment alone. It needs no track and
  // does not go through enter, so one edit can serve for many moments.
  return mediaTimeAt(*edit, moment);
}
// The stretch is const and only read, and the result goes into moments, which the caller provides.
void KMGetShownMoments(Track track, TimeValue64 moment, const MediaStretch* stretch, std::int32_t flags,
                       ShownMoments* moments) {
  return enter(KMGetShownMoments_priv, track, moment, stretch, flags, moments);
}
