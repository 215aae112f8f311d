// Where movies and tracks are shown: regions, boxes, matrices, the order of drawing, and which tracks hide
// others.
#pragma once

#include "host/grevel/colors.h"
#include "host/grevel/devices.h"
#include "host/grevel/pixels.h"
#include "host/grevel/ports.h"
#include "host/grevel/regions.h"
#include "host/memory.h"
#include "kinemo/callbacks.h"
#include "kinemo/types.h"
#include "movie/client_procedure.h"

// The tracks in the order in which they are drawn.
struct MovieCompositing {
  Track first, last;
  bool hasPrecompositeIdleTracks;
};

// The track among them.
struct TrackCompositing {
  Track next, previous;
  bool first;  // drawn before all others
  bool idle;   // asked before each pass
};

// Regions and boxes; NULL for none.
struct MovieSpace {
  RgnHandle clipRgn;         // movie coordinates
  RgnHandle displayClipRgn;  // this and the ones below, unless said otherwise: display coordinates
  RgnHandle boundsRgn;       // movie coordinates
  RgnHandle displayBoundsRgn;
  RgnHandle displayRgn;
  RgnHandle previousDisplayRgn;
  RgnHandle compositeRgn;
  Rect movieBox;
  Rect naturalBounds;  // movie coordinates
  bool boundsValid;    // the two boxes are current
  Rect posterBox;
  bool posterBoxSet;
  bool keepDisplayRegions;
  bool inCheckCoverage;    // whoever asks for regions meanwhile gets what was known before
  LentHandle parentTrack;  // the track of another movie that shows this one, see parentTrackOf
  OSType apertureMode;
};

// Regions and matrices.
struct TrackSpace {
  RgnHandle clipRgn;  // track coordinates
  PixMapHandle matte;
  RgnHandle displayRgn, displayBoundsRgn;  // display coordinates
  bool displayBoundsValid;
  MatrixRecord trackMovieMatrix;  // from track to display coordinates
  MatrixRecord displayMatrix;     // the same with the media's own matrix first: what media handlers are told
  bool displayMatrixValid;        // the two matrices are current
  bool matrixChangePending;       // the media handler has not heard of it yet
  std::uint32_t mediaMatrixSeed;
};

// Which tracks hide others, and the buffer that they are drawn together in.
struct MovieCoverage {
  bool dirty;            // see coverageChanged
  TimeValue nextChange;  // -1: none
  bool fullRedraw;
  bool gworldChangePending;
  bool bufferInUse, bufferWanted, bufferChangePending;
  std::uint32_t bufferFlags;  // bit 31: never make one
  GWorldPtr compositeGWorld;
  GDHandle compositeDevice;
  std::uint32_t compositeCTSeed;
  ICMSequence compositeSequence;
  RgnHandle compositeSequenceRgn;
  GWorldPtr bufferGWorld;  // the client's own, with its device
  GDHandle bufferGDevice;
  bool coverProcsPending;
  ClientProcedure<MovieRgnCoverUPP> uncover, cover;
  RGBColor eraseForeColor, eraseBackColor;
  PixPatHandle eraseBackPixPat;
  std::int16_t maxBitDepth;
};

// What the track hides, and where it is drawn.
struct TrackCoverage {
  TimeValue nextChange;  // -1: none
  bool opaque;           // covers what lies behind it
  bool keepsTracksBehind;
  bool drawsDirectly;  // needs no composite buffer
  bool gworldChangePending;
  bool redrawPending;
  std::uint32_t mediaCallsSuspended;  // other than 0: the media hears nothing of matrix, clip and world
  GWorldPtr trackGWorld;
  GDHandle trackDevice;
  CGrafPtr mediaGWorld;  // as last given to the media handler
  GDHandle mediaDevice;
  ClientProcedure<TrackTransferUPP> transfer;
};

// Its sizes in the aperture modes.
struct TrackApertures {
  struct Dimensions {
    bool isSet;
    Fixed width, height;
    bool operator==(const Dimensions&) const = default;
  };
  Fixed classicWidth, classicHeight;
  Dimensions clean, production, encoded;
  bool operator==(const TrackApertures&) const = default;
};
