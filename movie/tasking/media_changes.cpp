// What media handlers hear of where their tracks are.
#include "host/grevel/owned_rgn.h"
#include "kinemo/calls/media_handler.h"
#include "movie/handles.h"
#include "movie/layers.h"
#include "movie/records.h"
#include "movie/tasking.h"

// While calls are suspended the handler hears nothing. Without a handler the pending matrix change
// stays pending.
void CallMediaMatrixChanged_priv(Media media, bool matrixChanged, bool clipChanged) {
  Track track = (*media)->track;
  if ((*track)->coverage.mediaCallsSuspended != 0) {
    (*track)->space.matrixChangePending = false;
    return;
  }
  ComponentInstance handler = (*media)->handler;
  if (!handler) return;
  if (matrixChanged) {
    // Tracks that are out of use now were passed over when the others got theirs.
    if (!(*track)->space.displayMatrixValid) refreshDisplayMatrix(track);
    // A copy is passed, so the handler cannot alter the track's own matrix.
    MatrixRecord matrix = (*track)->space.displayMatrix;
    MediaMatrixChanged(handler, &matrix);
    (*track)->space.matrixChangePending = false;
  }
  if (!clipChanged) return;
  bool isKept = false;
  if ((*track)->coverage.trackGWorld || (*track)->compositing.first) {
    // A track with its own world or with compositing gets a null clip, as the movie's display clip
    // does not apply there.
    MediaClipChanged(handler, nullptr, &isKept);
    return;
  }
  // A clone, because the handler may keep it.
  OwnedRgn clip(CloneRgn_priv((*track)->space.displayRgn));
  RgnHandle displayClip = (*(*track)->movie)->space.displayClipRgn;
  if (clip && displayClip) SectRgn(clip.get(), displayClip, clip.get());
  MediaClipChanged(handler, clip.get(), &isKept);
  // Gives up ownership; otherwise the region would be disposed of while the handler holds it.
  if (isKept) static_cast<void>(clip.release());
}
