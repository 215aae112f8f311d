/*
 * Tests how tracks are joined into groups of alternates, which one of a group is enabled for a
 * language or quality, and which choice is saved with a movie. Films are built with a known track
 * enabled, then a language is set, a selection is asked for, or the film is written to a handle
 * and opened again under some LANGUAGE. The outcome is read as one letter for each track.
 * Automatic choice is mostly switched off before tracks are enabled by hand, so that the starting
 * state is the one the test has set.
 */
#include "editing/alternates.h"

#include "kinemo/calls/media_handler.h"
#include "movie/coverage.h"
#include "movie/records.h"
#include "tests/editing/film.h"
#include "tests/movie/away_clip.h"

namespace {

enum : std::int16_t { english = 0, french = 1, german = 2 };

// A letter for each track: a capital for those that are enabled.
std::string enabledOf(Movie movie) {
  std::string all;
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    // Tracks count from 1, so the first gets 'A' or 'a'; of three tracks with only the second
    // enabled comes "aBc".
    all += static_cast<char>((GetTrackEnabled(GetMovieIndTrack(movie, i)) ? 'A' : 'a') + i - 1);
  }
  return all;
}

}  // namespace

TEST(Alternates, FormGroups) {
  const Film film;
  std::vector<Track> tracks;
  for (int i = 0; i < 5; ++i) tracks.push_back(NewMovieTrack(film, 0, 0, 0));
  // One digit for each track, in the order of creation, with 0 for a track that is in no group.
  const auto groups = [&] {
    std::string all;
    for (Track track : tracks) all += std::to_string((*track)->alternateGroup);
    return all;
  };
  SetTrackAlternate(tracks[0], tracks[1]);
  SetTrackAlternate(tracks[2], tracks[3]);
  EXPECT_EQ(groups(), "11220");
  // A track without a group joins that of the other one, so the fifth digit becomes 1.
  SetTrackAlternate(tracks[4], tracks[0]);
  EXPECT_EQ(groups(), "11221");
  // The alternates form a ring in track order: from the second track to the fifth, and from there
  // round to the first.
  EXPECT_EQ(GetTrackAlternate(tracks[1]), tracks[4]);
  EXPECT_EQ(GetTrackAlternate(tracks[4]), tracks[0]);
  // Joining two tracks that both have groups merges the groups whole. The number of the first
  // argument stays, so 1, 1 and 1 turn into 2.
  SetTrackAlternate(tracks[2], tracks[0]);
  EXPECT_EQ(groups(), "22222");
  // Without a partner the track leaves its group, while the others stay together; it is then its
  // own alternate.
  SetTrackAlternate(tracks[2], nullptr);
  EXPECT_EQ(groups(), "22022");
  EXPECT_EQ(GetTrackAlternate(tracks[2]), tracks[2]);
  EXPECT_EQ((*film)->alternates.present, 1);
  const Film other("r");
  SetTrackAlternate(tracks[0], GetMovieIndTrack(other, 1));
  EXPECT_EQ(GetMoviesError(), invalidMovie);
}

TEST(Alternates, AreChosenForTheUser) {
  // This is 192, bits 6 and 7, and so lies above the 1, 8 and 32 that other cases use. It decides
  // between tracks of the same language, where equal ones leave the choice to the first.
  constexpr std::int16_t best = 3 << 6;
  struct Kind {
    std::int16_t language, quality;
  };
  struct {
    std::vector<Kind> tracks;
    std::int16_t language;
    std::string expected;
  } const cases[] = {
      {{{english, 0}, {french, 0}, {german, 0}}, french, "aBc"},
      {{{english, 0}, {french, 0}}, german, "Ab"},                               // nobody speaks it
      {{{english, 0}, {french, 8}, {french, 32}, {french, 1}}, french, "abCd"},  // the screen has 32 bits
      {{{english, 0}, {french, 0}, {french, 0}}, french, "aBc"},
      {{{english, 0}, {french, 0}, {french, best}, {french, 0}}, french, "abCd"},
  };
  for (const auto& c : cases) {
    Film film;
    SetAutoTrackAlternatesEnabled(film, false);
    for (const Kind& kind : c.tracks) {
      Track track = film.addTrack("r");
      SetMediaLanguage(GetTrackMedia(track), kind.language);
      SetMediaQuality(GetTrackMedia(track), kind.quality);
      SetTrackAlternate(track, GetMovieIndTrack(film, 1));
      // Only the first track starts enabled, so every case begins at "A" followed by small letters
      // and a changed result must come from the language.
      SetTrackEnabled(track, GetMovieTrackCount(film) == 1);
    }
    // Switching between alternates must not count as an edit of the track, even when it turns the
    // first one off.
    const std::uint32_t seed = GetTrackSeed(GetMovieIndTrack(film, 1));
    SetMovieLanguage(film, c.language);
    EXPECT_EQ(enabledOf(film), c.expected);
    EXPECT_EQ(GetTrackSeed(GetMovieIndTrack(film, 1)), seed);
    SetTrackEnabled(GetMovieIndTrack(film, static_cast<std::int32_t>(c.expected.size())), false);
  }
}

TEST(Alternates, KeepTheOneThatPlaysAmongEquals) {
  Film film;
  for (int i = 0; i < 3; ++i) {
    SetTrackAlternate(film.addTrack("r"), GetMovieIndTrack(film, 1));
  }
  SetAutoTrackAlternatesEnabled(film, false);
  // The second track is on although the first would do as well, so a selection that simply took
  // the first of equals would give "Abc".
  for (int i = 1; i <= 3; ++i) SetTrackEnabled(GetMovieIndTrack(film, i), i == 2);
  SelectMovieAlternates(film);
  EXPECT_EQ(enabledOf(film), "aBc");
}

TEST(Alternates, SpeakTheLanguageOfTheUser) {
  ASSERT_EQ(EnterMovies(), noErr);
  const OwnedHandle file(NewHandle(0));
  Film film;
  SetAutoTrackAlternatesEnabled(film, false);
  // The order of the tracks gives the letters: A is English, B German, C French. German is enabled
  // when the film is saved.
  for (const std::int16_t language : {english, german, french}) {
    const Track track = film.addTrack("r");
    SetMediaLanguage(GetTrackMedia(track), language);
    SetTrackAlternate(track, GetMovieIndTrack(film, 1));
    SetTrackEnabled(track, language == german);
  }
  ASSERT_EQ(PutMovieIntoHandle(film, file), noErr);
  constexpr const char* cases[][2] = {
      {"en_GB", "Abc"}, {"de_AT", "aBc"}, {"fr", "abC"}, {"ja", "aBc"}, {"xx", "aBc"}};
  for (const auto& [language, expected] : cases) {
    // Must be set before the movie is opened, because the choice is made then. The region is
    // ignored, and a language that no track has leaves the saved German one on.
    setenv("LANGUAGE", language, 1);
    Movie movie = nullptr;
    ASSERT_EQ(NewMovieFromHandle(&movie, file, 0, nullptr), noErr);
    EXPECT_EQ(enabledOf(movie), expected) << language;
    DisposeMovie(movie);
  }
  ExitMovies();
}

// Who opens a film hears his own language, and whoever has it next does not hear the same one for that.
TEST(Alternates, AreSavedAsTheyWereUnlessTheClientSwitchesThem) {
  ASSERT_EQ(EnterMovies(), noErr);
  Film film;
  SetAutoTrackAlternatesEnabled(film, false);
  for (const std::int16_t language : {english, german, french}) {
    const Track track = film.addTrack("r");
    SetMediaLanguage(GetTrackMedia(track), language);
    SetTrackAlternate(track, GetMovieIndTrack(film, 1));
    SetTrackEnabled(track, language == english);
  }
  const OwnedHandle file(NewHandle(0));
  ASSERT_EQ(PutMovieIntoHandle(film, file), noErr);
  setenv("LANGUAGE", "de", 1);
  // Each film is saved with English on and opens with German on. The last column is what must be
  // found after a change and another save: English again, unless the change makes the choice the
  // client's own. Where a track is disposed of, the letters move up, so "Ab" means German after
  // the first is gone, but English after the second is gone.
  const struct {
    const char* what;
    void (*change)(Movie);
    const char* saved;
  } cases[] = {
      {"nothing", [](Movie) {}, "Abc"},
      {"another box",
       [](Movie movie) {
         constexpr Rect box{0, 0, 40, 40};
         SetMovieBox(movie, &box);
       },
       "Abc"},
      {"a language", [](Movie movie) { SetMovieLanguage(movie, french); }, "abC"},
      {"the one that plays already", [](Movie movie) { SetTrackEnabled(GetMovieIndTrack(movie, 2), true); },
       "aBc"},
      {"none", [](Movie movie) { SetTrackEnabled(GetMovieIndTrack(movie, 2), false); }, "abc"},
      {"without the usual one", [](Movie movie) { DisposeMovieTrack(GetMovieIndTrack(movie, 1)); }, "Ab"},
      {"without the one that plays", [](Movie movie) { DisposeMovieTrack(GetMovieIndTrack(movie, 2)); },
       "Ab"},
      {"the usual one for itself",
       [](Movie movie) { SetTrackAlternate(GetMovieIndTrack(movie, 1), nullptr); }, "aBc"},
      {"the chosen one for itself",
       [](Movie movie) { SetTrackAlternate(GetMovieIndTrack(movie, 2), nullptr); }, "aBc"},
      {"undone",
       [](Movie movie) {
         // Going back must also restore that the French choice was never made, or the save would
         // keep a language instead of returning to English.
         const MovieEditState before = NewMovieEditState(movie);
         SetMovieLanguage(movie, french);
         EXPECT_EQ(UseMovieEditState(movie, before), noErr);
         EXPECT_EQ(DisposeMovieEditState(before), noErr);
       },
       "Abc"},
  };
  const auto savedOf = [](Movie movie) {
    const OwnedHandle saved(NewHandle(0));
    EXPECT_EQ(PutMovieIntoHandle(movie, saved), noErr);
    Movie opened = nullptr;
    // The flag keeps LANGUAGE from choosing again, so the letters show what was written and not
    // what a user would hear.
    EXPECT_EQ(NewMovieFromHandle(&opened, saved, newMovieDontAutoAlternates, nullptr), noErr);
    const std::string enabled = enabledOf(opened);
    DisposeMovie(opened);
    return enabled;
  };
  for (const auto& one : cases) {
    Movie movie = nullptr;
    ASSERT_EQ(NewMovieFromHandle(&movie, file, 0, nullptr), noErr);
    EXPECT_EQ(enabledOf(movie), "aBc");
    one.change(movie);
    EXPECT_EQ(savedOf(movie), one.saved) << one.what;
    // The selection spans the whole movie, so the copy has the same tracks and must remember the
    // same about its choice.
    SetMovieSelection(movie, 0, GetMovieDuration(movie));
    Movie copy = CopyMovieSelection(movie);
    EXPECT_EQ(savedOf(copy), one.saved) << one.what << ", copied";
    for (Movie each : {movie, copy}) DisposeMovie(each);
  }
  // A program that takes over one track after the other makes no groups.
  const Film tracks;
  Movie movie = nullptr;
  ASSERT_EQ(NewMovieFromHandle(&movie, file, 0, nullptr), noErr);
  // Each track comes over by itself. If English were turned back on in the new movie while German
  // stays on, the result would be "ABc".
  for (std::int32_t i = 1; i <= 3; ++i) {
    Track copy = nullptr;
    EXPECT_EQ(AddEmptyTrackToMovie(GetMovieIndTrack(movie, i), tracks, nullptr, 0, &copy), noErr);
  }
  DisposeMovie(movie);
  EXPECT_EQ(savedOf(tracks), "aBc") << "never two languages at once";
  ExitMovies();
}

TEST(Alternates, AreLeftAloneWhenNoneIsEnabled) {
  Film film;
  Track first = film.addTrack("r"), second = film.addTrack("g");
  SetTrackAlternate(first, second);
  // With no track of the group on, the silence counts as wanted, and a selection enables nothing.
  SetTrackEnabled(first, false);
  SetTrackEnabled(second, false);
  SelectMovieAlternates(film);
  EXPECT_EQ(enabledOf(film), "ab");
  SelectMovieAlternates(nullptr);
  EXPECT_EQ(GetMoviesError(), invalidMovie);
}

TEST(Alternates, CanBeChosenWhileTheDiskOfTheUsualOneIsAway) {
  ASSERT_EQ(EnterMovies(), noErr);
  const ClipOnADisk clip;
  const OwnedHandle file(NewHandle(0));
  const auto open = [&] {
    Movie movie = nullptr;
    // The flag leaves the choice to the test; LANGUAGE may still be set by a test that ran before
    // in the same process.
    EXPECT_EQ(NewMovieFromHandle(&movie, file, newMovieDontAutoAlternates, nullptr), noErr);
    return movie;
  };
  Film film;
  SetAutoTrackAlternatesEnabled(film, false);
  Track usual = clip.addTo(film), other = film.addTrack("g");
  SetMediaLanguage(GetTrackMedia(usual), english);
  SetMediaLanguage(GetTrackMedia(other), german);
  SetTrackAlternate(usual, other);
  SetTrackEnabled(other, false);
  ASSERT_EQ(PutMovieIntoHandle(film, file), noErr);

  clip.takeAway();
  Movie movie = open();
  SetMovieLanguage(movie, french);
  SelectMovieAlternates(movie);
  // The first track was saved enabled but reads as disabled while its disk is away. Unlike a group
  // that was turned off by hand, this one can still be switched, as the German choice below shows.
  EXPECT_EQ(enabledOf(movie), "ab") << "nobody speaks it";
  const MovieEditState before = NewMovieEditState(movie);
  SetMovieLanguage(movie, german);
  EXPECT_EQ(UseMovieEditState(movie, before), noErr);
  EXPECT_EQ(DisposeMovieEditState(before), noErr);
  EXPECT_EQ(enabledOf(movie), "ab") << "undone, and can be chosen again";
  SetMovieLanguage(movie, german);
  EXPECT_EQ(enabledOf(movie), "aB");
  // Saved while the disk is away, so the file must record that English lost its place. Otherwise
  // both tracks would be on, "AB", once the disk is back.
  EXPECT_EQ(PutMovieIntoHandle(movie, file), noErr);
  DisposeMovie(movie);
  clip.bringBack();
  movie = open();
  EXPECT_EQ(enabledOf(movie), "aB") << "one voice is heard";
  SetMovieLanguage(movie, english);
  EXPECT_EQ(enabledOf(movie), "Ab");
  DisposeMovie(movie);
  ExitMovies();
}
