// Whether a program can tell that a movie has to be saved.
#include "host/mirel/locale.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/calls/media_handler.h"
#include "movie/apertures.h"
#include "tests/movie/away_clip.h"
#include "tests/movie/video.h"
#include "tests/support/sound_movie.h"

namespace {

// A movie with two picture tracks and a sound track, made afresh and owned here. movie has to stay
// declared before the two MemoryTrack members, because members are built in that order and both
// are given the movie. Copying is barred, since two copies would dispose of the same movie.
struct Film {
  Film() : picture(movie, 'vide', {0, 0, 20, 40}), other(movie, 'vide', {0, 0, 20, 40}) {
    picture.add({red, blue}, 600);
    other.add({green}, 600);
    sound = addSoundTrack(movie, 8000, 1, 800, tone(440, 8000));
    media = GetTrackMedia(picture);
    track = picture;
    // Present from the start, so that the entry for the window's place replaces four bytes with
    // four others instead of adding an item.
    SetUserDataItem(GetMovieUserData(movie), "1234", 4, 'WLOC', 1);
  }
  ~Film() { DisposeMovie(movie); }
  Film(const Film&) = delete;
  Film& operator=(const Film&) = delete;

  const Movie movie = NewMovie(newMovieActive);
  const MemoryTrack picture, other;
  Track track = nullptr, sound = nullptr;
  Media media = nullptr;
};

std::string stored(Movie movie) {
  const OwnedHandle all(NewHandle(0));
  EXPECT_EQ(PutMovieIntoHandle(movie, all), noErr);
  return {*Handle{all}, static_cast<std::size_t>(GetHandleSize(all))};
}

OwnedHandle bytes(const char* text) {
  OwnedHandle handle;
  PtrToHand(text, handle.out(), static_cast<Size>(std::strlen(text)));
  return handle;
}

// Passes the value's own bytes and size, so Value has to be exactly what the property expects;
// that is why a string literal is turned into an MRStringRef by its caller.
template <typename Value>
void setProperty(Track track, OSType propertyClass, OSType property, const Value& value) {
  EXPECT_EQ(KMSetTrackProperty(track, propertyClass, property, sizeof value, &value), noErr);
}

// make is a plain function pointer, so the lambdas in the tables cannot capture and work only
// through the film they are given.
struct Change {
  const char* name;
  void (*make)(const Film& film);
};

// Doubles width and height: 0x20000 is 2.0 in 16.16 fixed point. The last column has 30 fraction
// bits, which makes 0x40000000 the 1.0 there.
constexpr MatrixRecord larger{0x20000, 0, 0, 0, 0x20000, 0, 0, 0, 0x40000000};

// The entries run from top to bottom on one film and build on each other. Each has to leave the
// stored movie different from what the entries before it left, so a value that is already set
// would fail the test. The track called other is thrown away last, because the clip, alternate and
// reference entries still use it.
const Change changes[] = {
    {"preview", [](const Film& film) { SetMoviePreviewTime(film.movie, 1, 100); }},
    {"poster", [](const Film& film) { SetMoviePosterTime(film.movie, 100); }},
    {"preferred rate", [](const Film& film) { SetMoviePreferredRate(film.movie, 0x8000); }},
    {"preferred volume", [](const Film& film) { SetMoviePreferredVolume(film.movie, 0x80); }},
    {"matrix", [](const Film& film) { SetMovieMatrix(film.movie, &larger); }},
    {"clip",
     [](const Film& film) {
       const RgnHandle clip = NewRgn();
       SetRectRgn(clip, 1, 1, 9, 9);
       SetMovieClipRgn(film.movie, clip);
       SetTrackClipRgn(film.other, clip);
       DisposeRgn(clip);
     }},
    {"colours",
     [](const Film& film) {
       const CTabHandle colors = GetCTable(4);
       SetMovieColorTable(film.movie, colors);
     }},
    {"property atom",
     [](const Film& film) {
       KMAtomContainer properties = nullptr;
       KMNewAtomContainer(&properties);
       KMInsertChild(properties, 0, 'abcd', 1, 0, 4, "text", nullptr);
       EXPECT_EQ(SetMoviePropertyAtom(film.movie, properties), noErr);
       KMDisposeAtomContainer(properties);
     }},
    {"time scale", [](const Film& film) { SetMovieTimeScale(film.movie, 1200); }},
    {"user data", [](const Film& film) { AddUserData(GetMovieUserData(film.movie), bytes("text"), 'abcd'); }},
    {"text",
     [](const Film& film) {
       AddUserDataText(GetTrackUserData(film.track), bytes("text"), "\251nam"_code, 1, 0);
     }},
    {"metadata",
     [](const Film& film) {
       // What is copied is access to the media's own items: adding through the context changes the
       // movie at once, with nothing to write back. The context still has to be released.
       KMMetaDataContext metaData = nullptr;
       KMCopyMediaMetaData(film.media, &metaData);
       const OSType title = 'name';
       EXPECT_EQ(KMMetaDataAddItem(metaData, 'mdta', 'comn', &title, sizeof title, "Trip", 4, metaDataUTF8,
                                   nullptr),
                 noErr);
       KMMetaDataRelease(metaData);
     }},

    {"track off", [](const Film& film) { SetTrackEnabled(film.track, false); }},
    {"usage", [](const Film& film) { SetTrackUsage(film.track, trackInMovie); }},
    {"layer", [](const Film& film) { SetTrackLayer(film.track, 5); }},
    {"track matrix", [](const Film& film) { SetTrackMatrix(film.track, &larger); }},
    {"dimensions", [](const Film& film) { SetTrackDimensions(film.track, 10 << 16, 10 << 16); }},
    {"volume", [](const Film& film) { SetTrackVolume(film.sound, 0x80); }},
    {"track ID", [](const Film& film) { SetTrackID(film.track, 77); }},
    {"alternate", [](const Film& film) { SetTrackAlternate(film.track, film.other); }},
    {"loading", [](const Film& film) { SetTrackLoadSettings(film.track, 0, 10, 1, 0); }},
    {"offset", [](const Film& film) { SetTrackOffset(film.track, 100); }},
    {"reference", [](const Film& film) { AddTrackReference(film.track, film.other, 'abcd', nullptr); }},
    {"localization", [](const Film& film) { SetTrackSoundLocalizationSettings(film.sound, bytes("abcd")); }},
    {"language tag",
     [](const Film& film) { setProperty(film.track, 'trak', 'elng', MRStringRef{MRLiteral("de-CH")}); }},
    {"locale",
     [](const Film& film) {
       const Owned<MRLocaleRef> locale(MRLocaleCreate(nullptr, MRLiteral("fr_CA")));
       setProperty(film.track, 'trak', 'elnL', locale.get());
     }},
    {"not for selection", [](const Film& film) { setProperty(film.track, 'trak', 'txas', true); }},
    {"clean aperture",
     [](const Film& film) {
       // 16.16 fixed point again, so 5 by 5. This also gives the next entry some dimensions to
       // take away.
       setProperty(film.track, 'visu', 'cadi', TrackDimensions{5 << 16, 5 << 16});
     }},
    {"no apertures",
     [](const Film& film) { EXPECT_EQ(RemoveTrackApertureModeDimensions(film.track), noErr); }},
    {"segment", [](const Film& film) { DeleteTrackSegment(film.track, 0, 10); }},

    {"classic language", [](const Film& film) { SetMediaLanguage(film.media, 3); }},
    {"quality", [](const Film& film) { SetMediaQuality(film.media, 64); }},
    {"media time scale", [](const Film& film) { SetMediaTimeScale(film.media, 1200); }},
    {"input map",
     [](const Film& film) { SetMediaInputMap(film.media, bytes("0123456789012345678901234567")); }},
    {"description",
     [](const Film& film) {
       // Fetches the description into an empty handle, alters one field and writes it back. The
       // handle is dereferenced only after it has been filled, because growing can move its block.
       const OwnedHandle description(NewHandle(0));
       GetMediaSampleDescription(film.media, 1,
                                 reinterpret_cast<SampleDescriptionHandle>(Handle{description}));
       reinterpret_cast<ImageDescription*>(*Handle{description})->vendor = 'abcd';
       SetMediaSampleDescription(film.media, 1,
                                 reinterpret_cast<SampleDescriptionHandle>(Handle{description}));
     }},
    {"place of the data",
     [](const Film& film) { EXPECT_EQ(SetMediaDataRef(film.media, 1, bytes("http://a"), 'url '), noErr); }},
    {"more data",
     [](const Film& film) {
       std::int16_t index = 0;
       EXPECT_EQ(AddMediaDataRef(film.media, &index, bytes("http://b"), 'url '), noErr);
     }},
    {"graphics mode",
     [](const Film& film) { MediaSetGraphicsMode(GetMediaHandler(film.media), transparentMode, &red); }},
    {"balance",
     [](const Film& film) { MediaSetSoundBalance(GetMediaHandler(GetTrackMedia(film.sound)), 0x40); }},
    {"track gone", [](const Film& film) { DisposeMovieTrack(film.other); }},
};

// What every player calls all the time.
const Change uncounted[] = {
    {"time", [](const Film& film) { SetMovieTimeValue(film.movie, 100); }},
    {"selection", [](const Film& film) { SetMovieSelection(film.movie, 100, 100); }},
    {"box",
     [](const Film& film) {
       const Rect box{10, 10, 90, 90};
       SetMovieBox(film.movie, &box);
     }},
    {"place of the window",
     [](const Film& film) { SetUserDataItem(GetMovieUserData(film.movie), "abcd", 4, 'WLOC', 1); }},
};

}  // namespace

TEST(Changes, WhateverIsStoredCounts) {
  ASSERT_EQ(EnterMovies(), noErr);
  {
    const Film film;
    // The uncounted changes go first, on the film as it was made. Both tables share the loop and
    // differ only in what HasMovieChanged has to say.
    for (const bool counts : {false, true}) {
      for (const Change& change :
           counts ? std::span<const Change>(changes) : std::span<const Change>(uncounted)) {
        ClearMovieChanged(film.movie);
        const std::string before = stored(film.movie);
        change.make(film);
        EXPECT_EQ(HasMovieChanged(film.movie), counts) << change.name;
        // Both snapshots are taken with the mark wiped, so the mark itself cannot be what makes
        // them differ. Uncounted changes have to differ too: they are stored, yet give no reason
        // to save.
        ClearMovieChanged(film.movie);
        EXPECT_NE(stored(film.movie), before) << change.name;
      }
    }
  }
  ExitMovies();
}

TEST(Changes, AFilmThatWasJustOpenedOrSavedHasNone) {
  ASSERT_EQ(EnterMovies(), noErr);
  {
    const std::string path = scratchFolder() / "film";
    OwnedHandle dataRef;
    OSType type = 0;
    KMNewDataReferenceFromFullPath(path.c_str(), static_cast<std::uint32_t>(path.size()), posixPathStyle, 0,
                                   dataRef.out(), &type);
    Film film;
    // Writes the film to the file and returns a movie that stands for it, which begins without
    // changes.
    Movie movie = FlattenMovieDataToDataRef(film.movie, flattenAddMovieToDataFork, dataRef, type, 'KNPL', 0,
                                            createMovieFileDeleteCurFile | createMovieFileDontCreateResFile);
    ASSERT_NE(movie, nullptr) << GetMoviesError();
    EXPECT_FALSE(HasMovieChanged(movie));
    DisposeMovie(movie);
    ASSERT_EQ(NewMovieFromDataRef(&movie, newMovieActive, nullptr, dataRef, type), noErr);
    MoviesTask(movie, 0);
    EXPECT_FALSE(HasMovieChanged(movie));
    // Proves that the mark is working, so that its absence after the update means something.
    SetMoviePosterTime(movie, 100);
    EXPECT_TRUE(HasMovieChanged(movie));
    constexpr std::uint32_t forReadingAndWriting = 9;
    ComponentInstance storage = nullptr;
    ASSERT_EQ(OpenMovieStorage(dataRef, type, forReadingAndWriting, &storage), noErr);
    EXPECT_EQ(UpdateMovieInStorage(movie, storage), noErr);
    CloseMovieStorage(storage);
    EXPECT_FALSE(HasMovieChanged(movie));
    DisposeMovie(movie);
  }
  ExitMovies();
}

TEST(Changes, ATrackStaysOnInTheFileWhenOnlyItsDiskIsAway) {
  ASSERT_EQ(EnterMovies(), noErr);
  const ClipOnADisk clip;
  const OwnedHandle file(NewHandle(0));
  const auto open = [&] {
    Movie movie = nullptr;
    EXPECT_EQ(NewMovieFromHandle(&movie, file, newMovieActive, nullptr), noErr);
    return movie;
  };
  // Disposes of the movie it is given and returns its successor, so the result has to replace the
  // caller's variable. open reads the same handle that is written here.
  const auto saveAndOpen = [&](Movie movie) {
    EXPECT_EQ(PutMovieIntoHandle(movie, file), noErr);
    DisposeMovie(movie);
    return open();
  };
  const auto isOn = [](Movie movie, int track) { return GetTrackEnabled(GetMovieIndTrack(movie, track)); };

  Movie movie = NewMovie(newMovieActive);
  // Tracks count from 1: the first keeps its pictures in memory, the second lies on the disk and
  // is on, the third lies there too but is switched off by hand.
  const MemoryTrack here(movie, 'vide', {0, 0, 20, 40});
  here.add({blue}, 600);
  clip.addTo(movie);
  SetTrackEnabled(clip.addTo(movie), false);
  EXPECT_EQ(PutMovieIntoHandle(movie, file), noErr);
  DisposeMovie(movie);

  clip.takeAway();
  movie = open();
  EXPECT_FALSE(isOn(movie, 2));
  SetMoviePosterTime(movie, 100);
  // Saves while the second track reads as off. Writing that down would make it look like the
  // third, which was switched off on purpose, and it would stay off for good.
  movie = saveAndOpen(movie);
  EXPECT_FALSE(isOn(movie, 2)) << "the disk is still away";
  Track copy = nullptr;
  // Becomes the fourth track, copied while its source is off for want of the disk.
  EXPECT_EQ(AddEmptyTrackToMovie(GetMovieIndTrack(movie, 2), movie, nullptr, 0, &copy), noErr);
  EXPECT_EQ(PutMovieIntoHandle(movie, file), noErr);
  DisposeMovie(movie);

  clip.bringBack();
  movie = open();
  EXPECT_TRUE(isOn(movie, 2));
  EXPECT_FALSE(isOn(movie, 3)) << "it was switched off by its user";
  EXPECT_TRUE(isOn(movie, 4)) << "a copy is on as well";
  DisposeMovie(movie);
  ExitMovies();
}
