// One pass over a movie: what its stages know of it.
#pragma once

#include "movie/records.h"
#include "movie/tasking.h"

struct MoviePass {
  Movie movie;
  std::uint32_t flags;      // MovieTaskFlag
  std::uint32_t* outFlags;  // may be NULL

  // The time as media handlers are told it, and their flags.
  TimeRecord time{};
  TimeValue movieTime = 0;
  std::uint32_t mediaFlags = 0;

  bool anyIsDue = false;  // else only those are called that must draw
  bool wantsIdleActions = false;
  bool coverageChanged = false;

  bool isLocked() const { return flags & movieTaskScreenLocked; }
  void readTime();
  // Calls the track's media handler and answers what it did.
  std::uint32_t task(Track track, std::uint32_t taskFlags) const;
  std::uint32_t taskIfDue(Track track, std::uint32_t taskFlags) const {
    return anyIsDue || taskFlags & mediaTaskMustDraw ? task(track, taskFlags) : 0;
  }
};

// Client procedures and media handlers may dispose of tracks, and even of the movie.
inline bool isGone(Movie movie) { return !isMovie(movie); }
inline bool isGone(Track track) { return !isTrack(track); }

// The track behind this one in the order of drawing; none behind one that is gone.
inline Track nextDrawn(Track track) { return isGone(track) ? nullptr : (*track)->compositing.next; }

// The first track to draw. Those before it have had their turn.
inline Track firstDrawn(Movie movie) {
  Track track = (*movie)->compositing.first;
  while (track && (*track)->compositing.first) track = (*track)->compositing.next;
  return track;
}

// Also one that is not known.
bool isDue(KMIdleManager manager);

// Whether the movies around this one, from the track that shows it on, draw straight to the screen.
bool allDrawDirectly(Track parent);

// Makes or frees the composite buffer when that had to wait for the pass.
void changeBufferIfPending(Movie movie);

// Shows what has changed on the screen.
void drawMovie(MoviePass& pass);

// Lets importers that still load go on.
void idleImporters(Movie movie);
