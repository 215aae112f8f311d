// The image codec manager: its start and end, and what it keeps.
#pragma once

#include "host/components.h"
#include "host/grevel/procedures.h"
#include "host/grevel/transfer.h"
#include "kinemo/codecs.h"
#include "kinemo/mutexes.h"

// What there is once in the process. A lock that could not be made is NULL.
struct CodecManager {
  KMMLMutex* sequenceLock;
  KMMLMutex* videoOutputLock;
  KMMLMutex* depthClassLock;
  KMMLMutex* characterisationLock;
  KMMLMutex* remapLock;
  KMMLMutex* codecInfoLock;

  // Grevel's own ways of drawing, which the hooks replace.
  PixelProcedure standardPixels;
  decltype(&CopyDeepMask) copyDeepMask;

  // All image sequences, the oldest first; under their lock.
  ICMSequence firstSequence, lastSequence;
  struct VideoOutput* videoOutputs;  // under their lock
  // What sequences start with, see the selectors 'ftrp' and 'ftrr'.
  Word frameTrace, frameTraceRefCon;

  // The program is one of those that rely on what sequences once did.
  bool servesOldProgram;
};

// Starts the codec manager once. All its exported calls begin with this, so that it serves clients that call
// it first. Other threads wait meanwhile; the thread that starts it passes.
CodecManager* InitCodecManager();
[[nodiscard]] OSErr CloseCodecManager();

// Frees the colour tables that codecs have shared; none of them is in use any more.
void disposeRemapTables();
const void* addressOfRemapTables();  // for whoever looks with a debugger

// What each thread keeps; all zero at first. NULL when memory is short.
struct CodecThreadState {
  // Images that are being worked on are to end. Sequences ask before each frame, and so does their progress.
  bool isCancelled;
  // Of the last call of the pixel hook, which cannot answer it: for whoever draws single images, and pictures
  // that are recorded anew.
  OSErr drawingResult;
  // Why an image of a picture is not there. Whoever draws the picture answers that at its end.
  OSErr missingImage;
  // What the procedures that a picture is drawn with work on. Each is read where it is declared, in
  // pictures/.
  class Recompression* recompression;
  struct PictureReading* picture;
  struct TrimmedDrawing* trimming;
  struct DepthScan* depthScan;
};
CodecThreadState* ICMGetPerThreadStorage();

// Whether a program, by its creator, name and version, relies on what sequences once did.
bool isOldProgram(OSType creator, ConstStr255Param name, std::uint32_t version);

// The progress procedure whose reference constant is an open progress component, or 0 for none.
ComponentResult DefaultProgressProc(Word message, Word completeness, Word component);
// Fills in the record with a new progress component, which the caller closes, and answers the record; NULL
// when there is no such component.
ICMProgressProcRecord* SetDefaultProgressProc(ICMProgressProcRecord* record);
