// What a media shows, and where. Its movie tells it where it is; movie tasking lets it draw.
#pragma once

#include "context_output.h"
#include "frame_rate.h"
#include "host/components.h"
#include "host/grevel/owned_rgn.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"
#include "kinemo/visual_units.h"
#include "picture.h"
#include "track_matte.h"
#include "video_output.h"

struct MediaHandler;

struct Display {
  // As the movie told it last.
  Track track = nullptr;
  TimeScale movieScale = 600, mediaScale = 600;
  Fixed rate = 0;
  CGrafPtr port = nullptr;
  GDHandle device = nullptr;
  MatrixRecord matrix = identityMatrix;
  OwnedRgn clip;
  TrackMatte matte;
  KMIdleManager idleManager = nullptr;
  VideoOutput videoOutput;

  // In a movie with a visual context: where the pictures go in place of the port, or else who hears when one
  // was drawn; and whether the movie mixes them with others itself.
  ContextOutput output;
  MediaDidDrawCallback didDraw = nullptr;
  Word didDrawRefCon;
  bool isMixedByMovie = false;

  Picture picture;              // of the sample that is shown
  OSType format = 32;           // of its pixels, where a codec makes them
  std::int64_t sample = 0;      // its number; 0: none
  TimeValue64 passed = 0;       // of the sample, when the picture was made
  OSErr error = noErr;          // why there is none
  int timesGrown = 0;           // of the file, when that was asked last
  std::uint32_t codecSeed = 0;  // when there was none for the picture
  bool isStale = true;          // it must be drawn again, wherever it is
  bool hasGap = false;          // the movie knows that data is missing, and shows what lies behind
  bool wasCovered = false;      // by other tracks, when its picture was made
  bool isDecoding = false;      // the last turn was too short for the next picture
  std::int64_t restsWith = -1;  // the sample, or 0 for a gap, that stays until the codec begins again
  bool nextClipComes = false;   // its first pictures are being made
  TimeValue64 sentTo = 0;       // where somebody sent the movie last, or could see it again
  std::uint32_t changes = 0;    // how often something may have changed about what is shown when
  RunningFrameRate frames;

  // Changes whenever a codec or a transcoder comes or goes.
  static std::uint32_t codecSeedNow() {
    return GetComponentTypeModSeed('imdc') + GetComponentTypeModSeed('imtc');
  }
  // Since none was found for the picture.
  bool mayHaveCodecNow() const { return error == noCodec && codecSeed != codecSeedNow(); }

  // Something has changed: the media wants its next turn at once.
  void lookAgain();
  // Data is on its way, or a picture is still being decoded: it wants one soon, also when the movie stands
  // still.
  void lookSoon() const;
  // Whether the window where the pictures go is hidden or minimized.
  bool isHidden() const;
  void drawAgain() {
    isStale = true;
    lookAgain();
  }
  // The sample itself looks otherwise now.
  void renderAgain() {
    sample = 0;
    drawAgain();
  }
};

// A sample and how long the track shows it.
struct ShownSample {
  std::int64_t number = 0;         // 0: nothing is shown
  TimeValue64 start = 0, end = 0;  // in the movie's time
  TimeValue64 passed = 0;          // since the sample began, in the media's time
  bool waits = true;               // for data that is still on its way
  bool canComeLater = false;       // where its picture takes long
  // In the media's time: pictures from then on may be shown on the way to this one. What was cut out may not.
  TimeValue64 shownSince = INT64_MIN;
};
// How large a picture of the track has to be for where it is seen. One of this size has all that there is.
Rect neededSize(MediaHandler* handler, const Rect& whole);

enum class Playable { inActiveSegment, everywhere };
// What the track shows at a time of the movie, from when on and until when.
ShownSample shownSampleAt(MediaHandler* handler, TimeValue time, Playable where = Playable::inActiveSegment);
