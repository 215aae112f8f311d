// How a movie is drawn: the buffer in which tracks are put together, procedures that hear of it, and colours.
#pragma once

#include "host/grevel/colors.h"
#include "host/grevel/devices.h"
#include "host/grevel/ports.h"
#include "kinemo/callbacks.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"

// For SetMovieCompositeBufferFlags.
inline constexpr std::uint32_t neverMakeCompositeBuffer = 0x80000000;
// For SetMovieDrawingCompleteProc.
inline constexpr std::uint32_t callDrawingCompleteAlways = 0x1;

extern "C" {

// --- The composite buffer. Tracks that let others shine through are drawn together in an offscreen world,
// which is then copied to the port. The movie makes and frees it as it needs it.

OSErr SetMovieCompositeBufferFlags(Movie movie, std::uint32_t flags);
OSErr GetMovieCompositeBufferFlags(Movie movie, std::uint32_t* flags);
// A buffer of the client's in its place, which must live until another one, or NULL, is set. Its pixels lie
// where they are shown: its bounds are a part of the port that holds the movie's box.
void SetMovieBufferGWorld(Movie movie, GWorldPtr world, GDHandle device);

// Lets a track draw into a world of the client's, which must live as long; NULL ends that. After each drawing
// the procedure, which may be NULL, brings the picture to where the movie is: that world is current then.
void SetTrackGWorld(Track track, GWorldPtr world, GDHandle device, TrackTransferUPP transfer, Word refCon);

// How many bits a pixel has where the movie is drawn, or the track unless it is NULL, and on which device; of
// several screens the best one counts. 0 when the movie has no port.
std::int16_t GetMovieMaxBitDepth(Movie movie, Track track, GDHandle* device);

// --- Procedures. NULL for none.

// Called with what the movie no longer covers, and with what it covers newly. Without an uncover procedure
// the movie erases that part itself. Moving the whole movie, with SetMovieBox or SetMovieMatrix, erases
// nothing and calls neither: whoever moves it draws what lies behind it. The addresses may be NULL.
void SetMovieCoverProcs(Movie movie, MovieRgnCoverUPP uncover, MovieRgnCoverUPP cover, Word refCon);
OSErr GetMovieCoverProcs(Movie movie, MovieRgnCoverUPP* uncover, MovieRgnCoverUPP* cover, Word* refCon);
// Called when the movie was drawn, or with callDrawingCompleteAlways whenever it was served.
void SetMovieDrawingCompleteProc(Movie movie, std::uint32_t flags, MovieDrawingCompleteUPP procedure,
                                 Word refCon);

// --- The colours for screens that show few at once. The library copies the table that it is given, and the
// caller owns the one it gets: without one of the movie's own that of its first picture, or NULL.

OSErr SetMovieColorTable(Movie movie, CTabHandle colors);
OSErr GetMovieColorTable(Movie movie, CTabHandle* colors);

}  // extern "C"
