/*
 * Runs through the table of track settings and checks that copying, comparing, undoing, storing
 * and the property calls treat each one as its row says. A row gives access to the raw bytes of
 * its setting, so the test can change a value without knowing its type. Each round puts the old
 * value back, which lets the next one start from the same track.
 */
#include "movie/settings.h"

#include <algorithm>

#include "editing/editing.h"
#include "host/memory.h"
#include "movie/valid.h"
#include "tests/movie/video.h"

namespace {

using Bytes = std::vector<std::byte>;

// Copies the bytes, as bytesIn looks into the track itself and would show later changes.
Bytes valueOf(const Setting<Track>& setting, Track track) {
  const auto bytes = setting.bytesIn(track);
  return {bytes.begin(), bytes.end()};
}

// Sends the movie through its stored form. The caller has to dispose of the opened movie, to which
// the returned track belongs.
Track savedAndOpened(Movie movie, Movie* opened) {
  const OwnedHandle file(NewHandle(0));
  EXPECT_EQ(PutMovieIntoHandle(movie, file), noErr);
  EXPECT_EQ(NewMovieFromHandle(opened, file, newMovieActive, nullptr), noErr);
  return GetMovieIndTrack(*opened, 1);
}

void count(Word, OSType, OSType, Word counter) { ++*counter.to<int*>(); }

}  // namespace

// For every row of tracks, so that a new one needs no test of its own for this.
TEST(Settings, OfATrackAreCopiedComparedUndoneAndStoredAsTheirRowsSay) {
  ASSERT_EQ(EnterMovies(), noErr);
  const Movie movie = NewMovie(newMovieActive);
  const MemoryTrack picture(movie, 'vide', {0, 0, 2, 2});
  picture.add({blue}, 600);
  const Track track = picture;
  for (const Setting<Track>& setting : settingsOf(track)) {
    SCOPED_TRACE(&setting - settingsOf(track).data());
    const Bytes before = valueOf(setting, track);
    Track same = nullptr;
    // The twin and the edit state are made before the change, so both hold the old value.
    ASSERT_EQ(AddEmptyTrackToMovie(track, movie, nullptr, 0, &same), noErr);
    EXPECT_TRUE(CompareTracks_priv(track, same));
    const TrackEditState state = NewTrackEditState(track);

    // Flipping one bit gives a different value whatever was there, and bypasses the property
    // calls.
    setting.bytesIn(track)[0] ^= std::byte{1};
    const Bytes now = valueOf(setting, track);
    if (setting.uses & settingIsCompared) {
      EXPECT_FALSE(CompareTracks_priv(track, same));
    }
    EXPECT_EQ(CopyTrackSettings(track, same), noErr);
    if (setting.uses & settingIsCopied) {
      EXPECT_EQ(valueOf(setting, same), now);
    }
    Movie opened = nullptr;
    const Track stored = savedAndOpened(movie, &opened);
    if (setting.atom != 0) {
      EXPECT_EQ(valueOf(setting, stored), now);
    }
    EXPECT_EQ(UseTrackEditState(track, state), noErr);
    EXPECT_EQ(valueOf(setting, track), setting.uses & settingIsUndone ? before : now);

    const PropertyRow<Track>& row = setting.property;
    if (row.propertyClass != 0) {
      int heard = 0;
      const bool notifies = row.info.flags & propertyNotifies;
      EXPECT_EQ(KMAddTrackPropertyListener(track, row.propertyClass, row.property, count, &heard) == noErr,
                notifies);
      ClearMovieChanged(movie);
      // Undo may or may not have restored the old value, so the one not present now is taken;
      // setting it is then a real change.
      const Bytes other = valueOf(setting, track) == before ? now : before;
      EXPECT_EQ(KMSetTrackProperty(track, row.propertyClass, row.property, setting.size, other.data()),
                noErr);
      EXPECT_EQ(valueOf(setting, track), other);
      EXPECT_TRUE(HasMovieChanged(movie));
      EXPECT_EQ(heard, notifies);
    }
    // Without this a setting that is not undone would stay changed in later rounds.
    std::ranges::copy(before, setting.bytesIn(track).begin());
    DisposeTrackEditState(state);
    DisposeMovie(opened);
    DisposeMovieTrack(same);
  }
  DisposeMovie(movie);
}
