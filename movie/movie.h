// Movies inside the library: making and taking them down, and what others ask of them. The calls that clients
// have too are described in kinemo/movies.h.
#pragma once

#include "host/grevel/ports.h"
#include "kinemo/callbacks.h"
#include "kinemo/movies.h"
#include "kinemo/types.h"

class HeldFiles;
struct PublicMovieReadState;

// What a movie is to be made with. The movie keeps references of its own.
struct MovieCreationOptions {
  bool useVisualContext = false;  // else a port
  bool useAudioContext = false;   // `audioContext` counts, and NULL means no sound
  bool audioPitchControl = false, audioRateFixed = false;
  bool usePort = false;  // `port` and `gdevice` count
  bool audioContextIsShared = false;
  KMVisualContext visualContext = nullptr;
  KMAudioContext audioContext = nullptr;
  KMWorkContext workContext = nullptr;
  CGrafPtr port = nullptr;
  GDHandle gdevice = nullptr;
  KMSecurityPolicy securityPolicy = nullptr;
  const HeldFiles* files = nullptr;                        // which the stored movie had open
  KMMoviePropertyListenerUPP structureListener = nullptr;  // hears of it when the movie has its tracks
  Word structureRefCon;
};

// A new movie, with the stored one when there is a read state. Both addresses may be NULL. NULL after a
// failure, which is recorded; nothing is left behind.
Movie PrivateNewMovie_priv(PublicMovieReadState* readState, std::uint32_t flags, TimeScale timeScale,
                           const MovieCreationOptions* options);
Movie NewMovie_priv(std::uint32_t flags);
void DisposeMovie_priv(Movie movie);

// Calls the procedure for every track, or for every media, in the order of the tracks, also after a failure;
// answers the first error and records it.
using TrackProc = OSErr (*)(Track track, Word refCon);
using MediaProc = OSErr (*)(Media media, Word refCon);
[[nodiscard]] OSErr ForEachTrack_priv(Movie movie, TrackProc procedure, Word refCon);
[[nodiscard]] OSErr ForEachMedia_priv(Movie movie, MediaProc procedure, Word refCon);
// For ForEachTrack_priv: tells the media of an enabled track whether its movie is active (a bool in the
// Word).
[[nodiscard]] OSErr tellMediaActiveChanged(Track track, Word active);

Track GetMovieIndTrack_priv(Movie movie, std::int32_t index);
Track GetMovieTrack_priv(Movie movie, std::int32_t trackID);
// The same without an error: NULL when there is none.
Track PrivateGetMovieTrack_priv(Movie movie, std::int32_t trackID);
Track GetMovieIndTrackType_priv(Movie movie, std::int32_t index, OSType type, std::int32_t flags);
std::int32_t GetMovieTrackCount_priv(Movie movie);

std::int32_t GetMovieVersion_priv(Movie movie);
std::uint32_t GetMovieFlags_priv(Movie movie);  // with the version in the top byte
void SetMovieFlags_priv(Movie movie, std::uint32_t value, std::uint32_t mask);
TimeValue GetMovieDuration_priv(Movie movie);
TimeScale GetMovieTimeScale_priv(Movie movie);
bool GetMovieActive_priv(Movie movie);
std::uint32_t GetMovieCreationTime_priv(Movie movie);
std::uint32_t GetMovieModificationTime_priv(Movie movie);
KMIdleManager GetMovieIdleManager_priv(Movie movie);

void GetMoviePreviewTime_priv(Movie movie, TimeValue* time, TimeValue* duration);
void SetMoviePreviewTime_priv(Movie movie, TimeValue time, TimeValue duration);
bool GetMoviePreviewMode_priv(Movie movie);
void SetMoviePreviewMode_priv(Movie movie, bool usePreview);
TimeValue GetMoviePosterTime_priv(Movie movie);
void SetMoviePosterTime_priv(Movie movie, TimeValue time);
void GetMovieSelection_priv(Movie movie, TimeValue* time, TimeValue* duration);
void SetMovieSelection_priv(Movie movie, TimeValue time, TimeValue duration);

std::uint32_t GetMovieSeed_priv(Movie movie);
bool HasMovieChanged_priv(Movie movie);
void ClearMovieChanged_priv(Movie movie);
