// Which tracks hide others, the buffer in which they are put together, and erasing. The calls that clients
// have too are described in kinemo/coverage.h.
#pragma once

#include "kinemo/coverage.h"
#include "kinemo/types.h"

// Finds out what covers what at a time of the movie, -1 for now, when that has changed. It costs little when
// nothing has: ask before anything that depends on regions.
void CheckCoverage_priv(Movie movie, TimeValue time);

// What was found no longer holds: something of the movie has changed that it depends on.
void coverageChanged(Movie movie);
// ... and neither do the boxes around the movie.
void boundsChanged(Movie movie);
// ... because the track has another area.
void areaChanged(Track track);

// Looks anew at what covers what when the movie turns round, or its time goes back.
void CoverageRateChanged_priv(Movie movie, Fixed newRate);
void coverageTimeChanged(Movie movie, TimeValue before, TimeValue after);
// What was found last was found for this time, and may not hold for now.
void coverageWasFoundFor(Movie movie, TimeValue time);

// What the tracks are asked in turn, and what they answer together.
struct CoverageBlock {
  Fixed rate;
  TimeValue time;
  TimeValue nextChange;  // -1: none
  TimeValue movieDuration;
  std::int16_t usage;
  bool needsComposite;
};
// Finds out whether the track hides others, and when that may change next. Always 0.
[[nodiscard]] OSErr getNextTrackCoverageChange(Track track, CoverageBlock* block);

// The track's media hears with the next task where it draws now.
void drawingPlaceChanged(Track track);

// --- The composite buffer

// Makes it, or lets it be when it still fits. The movie's regions must be current. The result is recorded; a
// buffer that does not fit into memory is no error: the movie then draws without one.
[[nodiscard]] OSErr MakeCompositeBuffer_priv(Movie movie);
void DisposeCompositeBuffer_priv(Movie movie, bool tellMedia);
// Does one or the other, as the tracks need it.
void chooseCompositeBuffer(Movie movie);
// Disposes of it, but hands the world over unless `keep` is NULL.
void DisposeCompositeBuffer2(Movie movie, bool tellMedia, GWorldPtr* keep);
[[nodiscard]] OSErr SetMovieCompositeBufferFlags_priv(Movie movie, std::uint32_t flags);
[[nodiscard]] OSErr GetMovieCompositeBufferFlags_priv(Movie movie, std::uint32_t* flags);
void SetMovieBufferGWorld_priv(Movie movie, GWorldPtr world, GDHandle device);

// --- Where tracks are drawn

std::int16_t GetMovieMaxBitDepth_priv(Movie movie, Track track, GDHandle* device);
// Where the track's media draws: the track's own world, the composite buffer, or the movie's port.
struct DrawingPlace {
  CGrafPtr port;
  GDHandle device;
};
DrawingPlace drawingPlace(Track track);
// Tells a media handler where to draw. The two are the same.
[[nodiscard]] OSErr CallMediaGWorldChanged(Media media, Word movie);
OSErr TellMediaGWorldChanged_priv(Media media, Movie movie);
void SetTrackGWorld_priv(Track track, GWorldPtr world, GDHandle device, TrackTransferUPP transfer,
                         Word refCon);

// --- Erasing

// Erases what the movie no longer covers, or lets the client's cover procedures do their work.
void DoCoverProcs_priv(Movie movie);
// Calls the procedure with the area, in the colours that the movie's port had when the movie got it. Without
// a procedure the area is a region, and it is erased. The port must be current; its colours stay as they are.
using EraseProc = void (*)(Word area);
void CoolErase_priv(Movie movie, CGrafPtr port, EraseProc erase, Word area);

void SetMovieCoverProcs_priv(Movie movie, MovieRgnCoverUPP uncover, MovieRgnCoverUPP cover, Word refCon);
[[nodiscard]] OSErr GetMovieCoverProcs_priv(Movie movie, MovieRgnCoverUPP* uncover, MovieRgnCoverUPP* cover,
                                            Word* refCon);
void SetMovieDrawingCompleteProc_priv(Movie movie, std::uint32_t flags, MovieDrawingCompleteUPP procedure,
                                      Word refCon);
// Calls the procedure whenever the movie was served.
void SetMovieDrawingCompleteProcOld_priv(Movie movie, MovieDrawingCompleteUPP procedure, Word refCon);

[[nodiscard]] OSErr SetMovieColorTable_priv(Movie movie, CTabHandle colors);
[[nodiscard]] OSErr GetMovieColorTable_priv(Movie movie, CTabHandle* colors);
