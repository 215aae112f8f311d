#include "kinemo/editing.h"

#include "editing/editing.h"
#include "entry/enter.h"

OSErr InsertMediaIntoTrack(Track track, TimeValue trackStart, TimeValue mediaTime, TimeValue mediaDuration,
                           Fixed mediaRate) {
  return enter(InsertMediaIntoTrack_priv, track, trackStart, mediaTime, mediaDuration, mediaRate);
}
