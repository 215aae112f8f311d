// Progress of a frame, as the codec reports it and as the client wants to hear of it.
#pragma once

#include "host/grevel/ports.h"
#include "kinemo/codecs.h"

// Opens the client's window only for work that takes long.
struct SmartProgress {
  const ICMProgressProcRecord* client;
  CGrafPtr port;
  GDHandle device;
  std::uint32_t startTime;  // in ticks
  bool isOpen, opensAtOnce, isAborted;
};

// The procedure that the codec gets, with a SmartProgress as its reference constant.
ComponentResult SmartProgressProc(Word message, Word completeness, Word progress);
