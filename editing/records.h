// What a movie keeps of its progress procedure and its alternate tracks.
#pragma once

#include "host/components.h"
#include "kinemo/callbacks.h"
#include "kinemo/types.h"

// Who hears how far a long operation is.
struct MovieProgress {
  MovieProgressUPP procedure;
  Word refCon;
  std::int16_t operation;  // 0: none goes on
  bool isShown;            // the client was told that it has begun
  std::int64_t done, total;
  std::uint32_t nextReport;  // in ticks
  ComponentInstance defaultComponent;
  MovieProgressUPP defaultProcedure;  // the component's
};

// Which of its alternate tracks are chosen, and for whom.
struct MovieAlternates {
  bool autoOff;
  std::int16_t present;
  std::uint16_t languageRegion;
};
