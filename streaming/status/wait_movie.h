// The small movie that repeats while a presentation connects. It lies in the library's resources.
#pragma once

#include "host/memory.h"
#include "kinemo/presentations.h"

class WaitMovie {
 public:
  WaitMovie();
  ~WaitMovie();
  WaitMovie(const WaitMovie&) = delete;
  WaitMovie& operator=(const WaitMovie&) = delete;

  // While `isInstantOn` it only remembers that it was to be loaded, or started.
  [[nodiscard]] OSErr loadMovie();
  void unloadMovie();
  void leaveGoneMovie();  // it goes when the program leaves the library
  void startMovie();
  void stopMovie();
  [[nodiscard]] OSErr setInstantOn(bool isInstantOn);
  void setFlushesVideo(bool flushes);

  // What the record of presentations says; see streaming/presentations/media_parameters.h.
  void setDimensions(Fixed width, Fixed height);
  void setMatrix(const MatrixRecord& matrix);
  void setGWorld(CGrafPtr port, GDHandle device);  // in place of a visual context
  void setVisualContext(KMVisualContext context);  // retained
  [[nodiscard]] OSErr setClip(RgnHandle clip);     // copied; NULL: none
  void setVolumes(std::int16_t left, std::int16_t right);

  // Serves the movie and answers KMSStatusIdleResult.
  std::uint32_t idle(std::uint32_t flags);
  [[nodiscard]] OSErr invalidateRegion(RgnHandle region);
  [[nodiscard]] OSErr getPicture(PicHandle* picture);
  // Makes white what the movie leaves free of the area.
  void eraseSurroundings();

 private:
  [[nodiscard]] OSErr loadFromGlobalHandle();
  void setUp();
  void startIfWanted();
  void updateSettings();
  void place();
  void setVolume() const;
  [[nodiscard]] static OSErr drawingComplete(Movie movie, Word self);

  Movie movie_ = nullptr;
  Rect box_{};  // as large as it is by nature, at the origin
  bool isStarted_ = false, isDirty_ = false, isInvalid_ = false, hasDrawn_ = false;
  bool flushesVideo_ = false, isInstantOn_ = false;
  bool mustLoad_ = false, mustStart_ = false;
  KMSMediaParams settings_;
  KMVisualContext visualContext_ = nullptr;
};

// The area in which something of this size is shown.
Rect destinationOf(const KMSMediaParams& settings);
