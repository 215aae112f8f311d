// How a movie's pictures are shown: in a visual context in place of a port, with other colours, on a
// background.
//
// The same and more are properties of movies, class 'visu':
//   'vbrt' 'vcon' 'vsat' 'vhue'  float: as the calls below
//   'bclr'  ARGBColor: what lies behind the tracks; opaque white at first
//   'mbxc'  ARGBColor: fills the movie's box where there are no tracks, when 'mbxd' (bool) is on
//   'vuci'  bool: use graphics hardware for the colours
//   'cmpf'  std::uint32_t: 0: the library chooses how the tracks are put together; 1: from their images;
//           2: by drawing, as in a port; 3: the same, and 'yuck' says that nothing else can be
// Read only:
//   'cmpm'  std::uint32_t: how it is done now, 1 or 2 as for 'cmpf'; 3: the movie draws into a port
//   'yuck'  std::uint32_t: why the tracks can't be put together from their images: 1 because of what they
//           are, 2 for want of hardware, 4 because a client says so; 0: they can
//   'mbxo'  bool: nothing behind the movie shines through its box
// Of tracks: 'trmd' (std::uint32_t): 0 the track is drawn with its movie, 1 drawn by itself, 2 not drawn: its
// images go to the context.
#pragma once

#include "kinemo/types.h"

extern "C" {

// The movie retains the context, which gets its pictures from now on. With NULL nobody sees them. A port that
// is set afterwards shows the movie there; the context comes back with SetMovieGWorld to the port that
// GetMovieGWorld answered while the movie had it.
OSErr SetMovieVisualContext(Movie movie, KMVisualContext context);
// Not retained. movieDrawsIntoPort and NULL when the movie draws into a port.
OSErr GetMovieVisualContext(Movie movie, KMVisualContext* context);

// How a visual context adjusts the colours: ports, saved and exported films keep theirs. 0, 1, 1 and 0 change nothing.
// Brightness from -1, black, to 1, white; contrast, saturation from 0, grey; hue from -1 to 1, once round. Flags are 0.
OSErr SetMovieVisualBrightness(Movie movie, float brightness, std::uint32_t flags);
OSErr SetMovieVisualContrast(Movie movie, float contrast, std::uint32_t flags);
OSErr SetMovieVisualSaturation(Movie movie, float saturation, std::uint32_t flags);
OSErr SetMovieVisualHue(Movie movie, float hue, std::uint32_t flags);
// After an error the answer is the value that leaves colours as they are.
OSErr GetMovieVisualBrightness(Movie movie, float* brightness, std::uint32_t flags);
OSErr GetMovieVisualContrast(Movie movie, float* contrast, std::uint32_t flags);
OSErr GetMovieVisualSaturation(Movie movie, float* saturation, std::uint32_t flags);
OSErr GetMovieVisualHue(Movie movie, float* hue, std::uint32_t flags);

// For debuggers: prints to standard error how a movie, or with NULL each, is shown, and what happened so far;
// and begins to count anew.
void GDBDumpVisualStats(Movie movie);
void GDBResetVisualStats(Movie movie);

}  // extern "C"
