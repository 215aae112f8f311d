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
OSErr CloseCodecManager();

// Frees the colour tables that codecs have shared; none of them is in use any more.
void disposeRemapTables();
const void* addressOfRemapTables();  // for whoever looks with a debugger

// What each thread keeps; all zero at first. NULL when memory is short.
struct CodecThreadState {
  bool isCancelled;     // images that are being worked on are to end
  OSErr drawingResult;  // of the last call of the pixel hook
  OSErr missingImage;   // of the picture that is being drawn: why one of its images is not there
  class Recompression* recompression;  // of the picture that is being recorded anew
  struct PictureReading* picture;      // that is being drawn from a file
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
