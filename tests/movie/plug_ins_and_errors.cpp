// Plug-ins call the library themselves, and each such call forgets the thread's error.
#include <thread>

#include "host/service_role.h"
#include "tests/movie/away_clip.h"
#include "tests/movie/video.h"
#include "tests/support/around_component.h"

namespace {

void callLibrary() { getAtomSize(nullptr, 0); }

}  // namespace

TEST(PlugInsAndErrors, WhatAClientsCallRecordedStaysWhenPlugInsCallTheLibrary) {
  ASSERT_EQ(EnterMovies(), noErr);
  // Both kinds of plug-in that the test goes through get the hook, the media handlers and the data
  // handlers.
  const AroundComponent<'mhlr'> media('vide', callLibrary);
  const AroundComponent<'dhlr'> files('alis', callLibrary);
  const ClipOnADisk clip;
  const OwnedHandle stored(NewHandle(0));
  const Movie whole = NewMovie(newMovieActive);
  const MemoryTrack other(whole, 'vide', {0, 0, 20, 40});
  other.add({blue}, 600);
  clip.addTo(whole);
  ASSERT_EQ(PutMovieIntoHandle(whole, stored), noErr);
  // The movie was stored while the clip was still there, so the missing file first matters when
  // the handle is opened.
  clip.takeAway();
  Movie film = nullptr;
  // The order counts: the first call fills film and the second uses it. Track 2 is the one from
  // the clip, since the track in memory was added before it.
  const struct {
    const char* name;
    OSErr error;
    void (*call)(Handle stored, Movie* film);
  } calls[] = {
      {"opening", -2000,
       [](Handle stored, Movie* film) { NewMovieFromHandle(film, stored, newMovieActive, nullptr); }},
      {"switching the track on", -2035,
       [](Handle, Movie* film) { SetTrackEnabled(GetMovieIndTrack(*film, 2), true); }},
  };
  for (const auto& each : calls) {
    each.call(stored, &film);
    // Read before any other library call, which could replace the error.
    EXPECT_EQ(GetMoviesError(), each.error) << each.name;
  }
  DisposeMovie(film);
  DisposeMovie(whole);
  ExitMovies();
}

TEST(PlugInsAndErrors, ThreadsOfTheLibraryDoNotHideTheClientsError) {
  ASSERT_EQ(EnterMovies(), noErr);
  SetTrackEnabled(nullptr, true);
  std::thread([] {
    const ServiceThreadRole role;
    callLibrary();
    EXPECT_EQ(GetMoviesError(), noErr);
    // Provokes an error on this thread, which must not replace the invalidTrack that the client's
    // thread recorded before.
    SetMovieRate(nullptr, 0);
  }).join();
  EXPECT_EQ(GetMoviesError(), invalidTrack);
  ExitMovies();
}
