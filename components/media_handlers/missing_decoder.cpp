/*
 * Draws the noCodec message into a port, in the rectangle that a track takes there. It leaves
 * early for ports without a screen or with a picture being recorded, then sets world, clip and
 * colours, each after its old state is saved. The film's name, if any, goes into the message.
 */
#include "missing_decoder.h"

#include "host/fixed.h"
#include "host/grevel/colors.h"
#include "host/grevel/port_state.h"
#include "host/grevel/screen_pixels.h"
#include "host/mirel/owned.h"
#include "host/stored_names.h"
#include "kinemo/error_dialogs.h"
#include "kinemo/matrices.h"
#include "kinemo/movie_properties.h"
#include "kinemo/tracks.h"

void tellOfMissingDecoder(Track track, CGrafPtr port, GDHandle device, const MatrixRecord& matrix,
                          RgnHandle clip) {
  const PixMapHandle pixels = GetPortPixMap(port);
  if (!pixels || !GetScreenOfPixels(*pixels)) return;
  const SavedWorld before;
  SetGWorld(port, device);
  if (GetPortPenLevel(port) < 0) return;  // it records a picture
  const SavedClip clipBefore;
  if (!clipBefore) return;
  // The caller's clip can only narrow the port's own, and is itself left unchanged.
  if (clip) {
    const OwnedRgn seen(NewRgn());
    if (!seen) return;
    GetClip(seen.get());
    SectRgn(seen.get(), clip, seen.get());
    SetClip(seen.get());
  }
  // The port may have the colours of what lies around the film.
  const SavedColors colors;
  ForeColor(blackColor);
  BackColor(whiteColor);
  Fixed width = 0, height = 0;
  GetTrackDimensions(track, &width, &height);
  // Top and left come first: a track 320 wide and 240 high gives {0, 0, 240, 320} before the
  // matrix.
  Rect place{0, 0, FixRound(height), FixRound(width)};
  TransformRect(&matrix, &place, nullptr);
  Owned<MRStringRef> title;
  Str255 name{};
  KMGetMovieProperty(GetTrackMovie(track), 'moov', 'name', sizeof(MRStringRef), title.out(), nullptr);
  if (title) copyStoredName(title, name);
  const ErrorReplacements film{title ? 1 : 0, {name}};
  KMDrawErrorIntoGWorld(port, &place, nullptr, noCodec, &film);
}
