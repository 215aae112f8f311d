// Recording what a movie shows: its media draw into a port of their own while a picture is open there.
#pragma once

#include "host/grevel/owned_rgn.h"
#include "host/grevel/pictures.h"
#include "host/grevel/ports.h"
#include "kinemo/types.h"
#include "movie/time/movie_clock.h"

// Lets the whole movie be active, so that it can show every part of itself. Afterwards it is as it was.
class WholeMovieActive {
 public:
  explicit WholeMovieActive(Movie movie);
  ~WholeMovieActive();
  WholeMovieActive(const WholeMovieActive&) = delete;
  WholeMovieActive& operator=(const WholeMovieActive&) = delete;

 private:
  Movie movie_;
  MovieSegment segment_;
  bool wasActive_;
};

// Lets a fresh port be current, with a picture open in it. The movie must be active. The picture has also
// what the movie's display clip hides.
class PictureCapture {
 public:
  // The picture shows this part of the display. A failure is recorded.
  PictureCapture(Movie movie, const Rect& rect);
  ~PictureCapture() { KillPicture(finish(noErr)); }
  PictureCapture(const PictureCapture&) = delete;
  PictureCapture& operator=(const PictureCapture&) = delete;

  explicit operator bool() const { return picture_; }
  // Ends the capture. The picture is the caller's; NULL after an error, which is recorded.
  PicHandle finish(OSErr error);

 private:
  void giveMovieWorld();
  void restoreWorld();
  void restoreClip();

  Movie movie_;
  PicHandle picture_ = nullptr;
  CGrafPtr savedPort_ = nullptr, capturePort_ = nullptr;
  GDHandle savedPortDevice_ = nullptr;
  bool movieHasWorld_ = false;  // the movie's own drawing world waits in the two below
  CGrafPtr savedGWorld_ = nullptr;
  GDHandle savedDevice_ = nullptr;
  RgnHandle savedClip_;
};

// What the media of a track are asked to show.
struct ShowSampleRequest {
  TimeValue time;
  std::uint32_t usage;   // only tracks that are used so take part
  bool isAlone = false;  // shows also what other tracks hide
};
[[nodiscard]] OSErr doOneTrackShowSample_priv(Track track, const ShowSampleRequest& request);
