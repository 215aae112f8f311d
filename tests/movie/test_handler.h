// A media handler of type 'test' that writes down what it is told and answers what a test sets.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "host/components.h"
#include "kinemo/callbacks.h"
#include "kinemo/library.h"
#include "kinemo/media.h"
#include "kinemo/media_handlers.h"
#include "kinemo/movies.h"
#include "kinemo/tracks.h"

class TestHandler {
 public:
  TestHandler();
  ~TestHandler();
  // What was told since the last call, one word each, the later ones behind; "rate65536" for a rate.
  std::string told();

  Component component = nullptr;
  std::vector<std::string> log;
  OSErr initError = noErr;
  OSErr cloneError = noErr;
  ComponentInstance clock = nullptr;  // what it answers to whoever asks for a clock
  TimeRecord latency{0, 1000, nullptr};
  OSErr completeError = noErr;
  OSErr loadError = noErr;                            // of the next load only
  MediaMovieCompleteRecord movieComplete{};           // the last one
  OSErr propertyError = -2195;                        // for every property; without an error they are told
  std::uint32_t property = 0;                         // what each of them answers
  KMComponentPropertyListenerUPP listener = nullptr;  // the last one that was added
  Word listenerRefCon;
  std::int32_t sampleStart = 0, sampleDuration = 0;  // of the sample with ID 7
};

// A movie in a library that was entered.
class TestMovie {
 public:
  explicit TestMovie(std::uint32_t flags = 0) {
    EnterMovies();
    movie = NewMovie(flags);
  }
  ~TestMovie() {
    DisposeMovie(movie);
    ExitMovies();
  }
  TestMovie(const TestMovie&) = delete;
  TestMovie& operator=(const TestMovie&) = delete;
  operator Movie() const { return movie; }

  Track addTrack() const { return NewMovieTrack(movie, 0, 0, 0); }
  // A track with a media of the test's handler.
  Track addMedia(TimeScale scale = 600) const {
    Track track = addTrack();
    EXPECT_NE(NewTrackMedia(track, 'test', scale, nullptr, 0), nullptr) << GetMoviesError();
    return track;
  }

  Movie movie;
};
