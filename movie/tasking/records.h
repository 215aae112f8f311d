// What a movie keeps of its preparation for playing, and from one task to the next.
#pragma once

#include "host/components.h"
#include "host/grevel/ports.h"
#include "kinemo/callbacks.h"
#include "kinemo/types.h"
#include "movie/client_procedure.h"

// How far the movie is with asking for news from the vendor.
enum class UpdateCheckState : std::uint8_t { none, isDue, waitsForServer };

// The preparation of its media.
struct MoviePreroll {
  Fixed rate;  // of the last preroll; 0 when none is valid
  TimeValue time;
  Handle waitingMedia;  // media handler instances that still prepare
  PrePrerollCompleteUPP completionProc;
  Word completionRefCon;
  Fixed waitingRate;

  void forget() { rate = 0; }
};

// The passes over the movie.
struct MovieTasking {
  bool inTask;
  bool isWanted;  // something has changed that the next pass will show
  bool screenLocked;
  bool noTaskCallBacks;
  struct UpdateCheck {  // by update/update_check.h, a step with each task
    UpdateCheckState state;
    ComponentInstance handler;  // of the server's answer
    std::uint32_t start;        // in seconds
  } updateCheck;
  bool referencesChanged;  // and the media have not heard of it, see movie/track_references.h
  bool portOriginSaved;    // by the last MoviesTask, for the library's timer
  std::int16_t portOriginV, portOriginH;
  std::uint32_t lastTaskTicks;
  ClientProcedure<MovieDrawingCompleteUPP>
      drawingComplete;  // flags, bit 0: also after a pass that drew nothing
};
