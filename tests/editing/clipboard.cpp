/*
 * Tests cutting, copying, clearing and pasting parts of a film, directly, through the clipboard
 * and through importers of other data. Films are written as strings in which each letter is a
 * picture lasting 10 units, so a result can be compared as a string too. A small importer,
 * registered only as long as its object lives, stands in for real ones: it turns each byte into a
 * frame and notes in variables of this file what it was given. Those variables keep their values
 * from one test to the next, so a test must look at them right after its own paste.
 */
#include "kinemo/clipboard.h"

#include "host/scrap.h"
#include "kinemo/calls/movie_importer.h"
#include "movie/records.h"
#include "tests/editing/film.h"
#include "tests/support/described_image.h"
#include "tests/support/usual_components.h"

namespace {

// Start and duration, not start and end: "10+20" covers 10 to 30.
std::string selectionOf(Movie movie) {
  TimeValue time = 0, duration = 0;
  GetMovieSelection(movie, &time, &duration);
  return std::to_string(time) + '+' + std::to_string(duration);
}

// An importer of data of type 'colr' and of text: each letter is a frame.
std::string imported;
bool isFromClipboard;
TimeValue askedDuration;
OSErr importError = noErr;
OSErr setFromScrap(Word, bool from) {
  isFromClipboard = from;
  return noErr;
}
OSErr setDuration(Word, TimeValue duration) {
  askedDuration = duration;
  return noErr;
}
OSErr setProgress(Word, Word, Word) { return noErr; }
// Never emptied, so a track made by an import outlives the call that hands it back; a deque grows
// without moving its elements.
std::deque<MemoryTrack> importedTracks;
OSErr import(Word, Handle data, Movie movie, Track, Track* used, TimeValue start, TimeValue* duration, Word,
             Word) {
  imported.assign(*data, static_cast<std::size_t>(QRMemGetHandleSize(data)));
  const MemoryTrack& track = importedTracks.emplace_back(movie, 'vide', Rect{0, 0, 1, 1}, std::int16_t{-1});
  for (const char letter : imported) track.add(std::vector{letter == 'b' ? blue : green}, frame);
  // The gap puts the frames at the place asked for, so the track is longer than the reported
  // duration by the start.
  if (start > 0) InsertEmptyTrackSegment(track, 0, start);
  *used = track;
  *duration = static_cast<TimeValue>(imported.size()) * frame;
  // An error is returned only after the track has been made, so whoever asked for the import has
  // something to remove again.
  return importError;
}
constexpr ComponentOperation operations[] = {
    {MovieImportHandleSelector, receiveCall<import>},
    {MovieImportSetFromScrapSelector, receiveCall<setFromScrap>},
    {MovieImportSetDurationSelector, receiveCall<setDuration>},
    {MovieImportSetProgressProcSelector, receiveCall<setProgress>},
};

class Importer {
 public:
  explicit Importer(OSType type)
      : component(RegisterComponent({{'eat ', type, 'test', 1}, 1, "Importer", operations})) {}
  ~Importer() { UnregisterComponent(component); }
  const Component component;
};

void put(OSType type, const std::string& bytes) {
  PutScrapFlavor(type, bytes.data(), static_cast<Size>(bytes.size()));
}

}  // namespace

TEST(Selection, IsCutAndPasted) {
  Film film("rgbkr");
  SetMovieSelection(film, 10, 20);
  SetMovieTimeValue(film, 40);
  // The ID goes along into the cut movie, and pasting that movie back adds to the same track
  // instead of making a second one.
  const std::int32_t trackID = GetTrackID(GetMovieIndTrack(film, 1));
  // Takes out 10 to 30, the "gb". The time 40 lies behind it and moves back by 20, and the
  // selection shrinks to the point of the cut.
  Movie cut = CutMovieSelection(film);
  ASSERT_NE(cut, nullptr);
  EXPECT_EQ(GetMovieTime(film, nullptr), 20) << "the same is seen as before";
  EXPECT_EQ(film.plays(), "rkr");
  EXPECT_EQ(selectionOf(film), "10+0");
  EXPECT_EQ(GetMovieDuration(cut), 20);
  EXPECT_EQ(GetTrackID(GetMovieIndTrack(cut, 1)), trackID);

  // Selects the last "r", which the paste replaces by "gb"; the selection then covers what was
  // pasted.
  SetMovieSelection(film, 20, 10);
  PasteMovieSelection(film, cut);
  EXPECT_EQ(GetMoviesError(), noErr);
  EXPECT_EQ(film.plays(), "rkgb");
  EXPECT_EQ(selectionOf(film), "20+20");
  EXPECT_EQ(GetMovieTrackCount(film), 1);
  DisposeMovie(cut);

  // The time lies inside the part that is cleared, so it falls back to the start of that part.
  SetMovieTimeValue(film, 30);
  ClearMovieSelection(film);
  EXPECT_EQ(GetMovieTime(film, nullptr), 20);
  EXPECT_EQ(film.plays(), "rk");
  SetMovieSelection(film, 0, 20);
  ClearMovieSelection(film);
  EXPECT_EQ(GetMovieTrackCount(film), 0) << "nothing is left of it";
  EXPECT_EQ(CopyMovieSelection(nullptr), nullptr);
  EXPECT_EQ(GetMoviesError(), invalidMovie);
}

TEST(Selection, LeavesTheFilmAtItsPicture) {
  const Film source("kk");
  struct {
    TimeValue at, expected;
  } const cases[] = {{5, 5}, {10, 10}, {25, 10}, {40, 30}, {45, 35}};
  for (const auto& c : cases) {
    const Film film("rgbkr");
    SetMovieSelection(film, 10, 30);
    SetMovieTimeValue(film, c.at);
    PasteMovieSelection(film, source);
    EXPECT_EQ(GetMovieTime(film, nullptr), c.expected) << "it was at " << c.at;
  }
  const Film film("rgbkr");
  SetMoviePosterTime(film, 45);
  SetMoviePreviewTime(film, 20, 30);
  SetMovieSelection(film, 40, 10);
  const MovieEditState before = NewMovieEditState(film);
  // Leaves a film of 25, and all three settings are brought inside it, not moved along with their
  // pictures: the selection from 40 ends up empty at 25, the poster at 24, the last time that
  // still shows something.
  EXPECT_EQ(DeleteMovieSegment(film, 0, 25), noErr);
  TimeValue preview = 0, duration = 0;
  GetMoviePreviewTime(film, &preview, &duration);
  EXPECT_EQ(selectionOf(film), "25+0");
  EXPECT_EQ(GetMoviePosterTime(film), 24);
  EXPECT_EQ(preview + duration, 25);
  EXPECT_EQ(UseMovieEditState(film, before), noErr);
  EXPECT_EQ(GetMoviePosterTime(film), 45);
  // Scaling to half the length shortens the film as deleting did, and the poster is held to the
  // same limit.
  EXPECT_EQ(ScaleMovieSegment(film, 0, 50, 25), noErr);
  EXPECT_EQ(GetMoviePosterTime(film), 24);
  DisposeMovieEditState(before);
}

TEST(Selection, LiesInsideAFilmOfWhichATrackWasMadeShorter) {
  void (*const changes[])(Track) = {
      [](Track track) { DeleteTrackSegment(track, 0, 25); },
      [](Track track) { ScaleTrackSegment(track, 0, 50, 25); },
      [](Track track) { SetTrackOffset(track, 0); },
      [](Track track) { DisposeMovieTrack(track); },
  };
  for (const auto change : changes) {
    Film film("rg");
    Track track = film.addTrack("rgb");
    // The second track ends at 50 and the first at 20, so the second alone decides how long the
    // film is.
    SetTrackOffset(track, 20);
    SetMoviePosterTime(film, 49);
    SetMoviePreviewTime(film, 10, 40);
    // Starts at 45, behind the end that any of the changes leaves, so it must become empty at the
    // new end. The preview starts at 10 and only gets shorter.
    SetMovieSelection(film, 45, 5);
    change(track);
    const TimeValue end = GetMovieDuration(film);
    TimeValue preview = 0, duration = 0;
    GetMoviePreviewTime(film, &preview, &duration);
    EXPECT_LT(end, 50);
    EXPECT_EQ(selectionOf(film), std::to_string(end) + "+0");
    EXPECT_EQ(GetMoviePosterTime(film), end - 1);
    EXPECT_EQ(preview + duration, end);
  }
}

TEST(Selection, OfNoLengthHasTheSameTracks) {
  const Film film("rgb");
  SetMovieSelection(film, 10, 0);
  // An empty selection still gives a movie with the track in it, but no time; pasting that changes
  // nothing.
  Movie copy = CopyMovieSelection(film);
  ASSERT_NE(copy, nullptr);
  EXPECT_EQ(GetMovieTrackCount(copy), 1);
  EXPECT_EQ(GetMovieDuration(copy), 0);
  PasteMovieSelection(film, copy);
  EXPECT_EQ(GetMoviesError(), noErr);
  EXPECT_EQ(film.plays(), "rgb");
  EXPECT_EQ(GetMovieTrackCount(film), 1);
  DisposeMovie(copy);
}

TEST(Selection, KeepsTheGapThatItEndsWith) {
  const Film film("rgb");
  InsertEmptyMovieSegment(film, 10, 20);
  // From 0 the cut is a picture and a gap of 20, from 10 it is the gap alone. If only pictures
  // counted for the length, the way over the clipboard would lose the gap and the film would come
  // back shorter.
  for (const TimeValue start : {0, 10}) {
    SetMovieSelection(film, start, 30 - start);
    Movie cut = CutMovieSelection(film);
    PutMovieOnScrap(cut, 0);
    DisposeMovie(cut);
    Movie pasted = NewMovieFromScrap(0);
    PasteMovieSelection(film, pasted);
    DisposeMovie(pasted);
    EXPECT_EQ(film.plays(), "r..gb");
  }
}

// The pictures are gone for a while, and the chapters still belong to them.
TEST(Selection, KeepsChaptersWhereNoPictureIs) {
  Film film("rgb");
  const Track pictures = GetMovieIndTrack(film, 1), chapters = film.addTrack("kkkkk");
  ASSERT_EQ(AddTrackReference(pictures, chapters, 'chap', nullptr), noErr);
  // Covers all the pictures but only 30 of the 50 units of chapters, so the picture track is left
  // empty while the film goes on. It must survive that, or the reference to the chapters would be
  // lost before the paste.
  SetMovieSelection(film, 0, 30);
  const Movie clip = CutMovieSelection(film);
  ASSERT_EQ(GetMovieTrackCount(film), 2);
  PasteMovieSelection(film, clip);
  EXPECT_EQ(GetMovieTrackCount(film), 2);
  EXPECT_EQ(GetTrackReference(pictures, 'chap', 1), chapters);
  EXPECT_EQ(GetTrackDuration(pictures), 30);
  DisposeMovie(clip);
  // Now nothing is left in either track, and both go.
  SetMovieSelection(film, 0, 50);
  ClearMovieSelection(film);
  EXPECT_EQ(GetMovieTrackCount(film), 0);
}

TEST(Clipboard, HoldsMovies) {
  ClearScrap();
  const Film film("rgb");
  EXPECT_EQ(NewMovieFromScrap(0), nullptr);
  EXPECT_EQ(GetMoviesError(), noTypeErr);
  put('TEXT', "old");
  // The two flags keep the old text and leave out the picture; without them the clipboard is
  // emptied first and gets both flavours.
  PutMovieOnScrap(film, movieScrapDontZeroScrap | movieScrapOnlyPutMovie);
  EXPECT_EQ(GetScrapFlavors(), (std::vector<OSType>{'TEXT', 'moov'}));
  PutMovieOnScrap(film, 0);
  EXPECT_EQ(GetScrapFlavors(), (std::vector<OSType>{'moov', 'PICT'}));
  Movie movie = NewMovieFromScrap(0);
  ASSERT_NE(movie, nullptr) << GetMoviesError();
  EXPECT_EQ(GetMovieDuration(movie), 30);
  DisposeMovie(movie);
}

TEST(Clipboard, HoldsMoviesThatNobodyCanShow) {
  ClearScrap();
  const PictureMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 4, 4});
  // No picture can be made of these frames, so only the movie is put on the clipboard, and that is
  // no error.
  track.add(DescribedImage(4, 4, 'none', 24), "data", 100);
  PutMovieOnScrap(movie, 0);
  EXPECT_EQ(GetMoviesError(), noErr);
  EXPECT_EQ(GetScrapFlavors(), (std::vector<OSType>{'moov'}));
}

TEST(Clipboard, IsPastedByImporters) {
  // Leaves the test's own two importers as the only ones that can answer.
  removeUsualComponents('eat ');
  const Importer colors('colr'), text('TEXT');
  Film film("rrrr");
  ClearScrap();
  put('colr', "bg");
  put('utxt', "bb");
  EXPECT_EQ(IsScrapMovie(nullptr), text.component) << "the last flavour is tried first";
  SetMovieSelection(film, 10, 10);
  // Naming the type overrides the order of the flavours. The track made from "bg" is a second one,
  // and the first gets a gap of 20 in place of its 10, so the film grows from 40 to 50.
  PasteHandleIntoMovie(nullptr, 'colr', film, 0, nullptr);
  EXPECT_EQ(GetMoviesError(), noErr);
  EXPECT_TRUE(isFromClipboard);
  EXPECT_EQ(film.plays(), "rbgrr") << "it takes the place of the selection";
  EXPECT_EQ(selectionOf(film), "10+20");
  EXPECT_EQ(editsOf(GetMovieIndTrack(film, 1)), "10@0 20@- 20@20");

  // Type 0 leaves the choice to the clipboard, where 'utxt' comes first. The importer of 'TEXT'
  // gets it with a byte order mark in front, so it makes four frames, 40 units; the paste still
  // ends after the selected 20, at 30.
  PasteHandleIntoMovie(nullptr, 0, film, pasteInParallel, nullptr);
  EXPECT_EQ(imported,
            "\xFE\xFF"
            "bb");
  EXPECT_EQ(askedDuration, 20);
  EXPECT_EQ(GetMovieDuration(film), 50);
  EXPECT_EQ((*GetMovieIndTrack(film, 3))->duration, 30) << "as long as the selection";

  PasteHandleIntoMovie(nullptr, 'utxt', film, pasteInParallel, nullptr);
  EXPECT_EQ(GetMoviesError(), noErr) << "text as well";
  DisposeMovieTrack(GetMovieIndTrack(film, 4));

  put('moov', "x");
  EXPECT_EQ(IsScrapMovie(nullptr), nullptr) << "a movie is no text";
  const OwnedHandle data(QRMemNewHandle(1));
  // Data handed over directly needs a type, as there is no flavour to tell it; a type that nobody
  // imports is a different error.
  PasteHandleIntoMovie(data, 0, film, 0, nullptr);
  EXPECT_EQ(GetMoviesError(), paramErr);
  PasteHandleIntoMovie(data, 'none', film, 0, nullptr);
  EXPECT_EQ(GetMoviesError(), noHandlerFound);
  DisposeMovieTrack(GetMovieIndTrack(film, 3));
}

TEST(Clipboard, LeavesTheSelectionWhenAnImporterFails) {
  const Importer importer('colr');
  const Film film("rgr");
  SetMovieSelection(film, 10, 10);
  const OwnedHandle data(QRMemNewHandle(2));
  // The importer has already added its track when it reports this, so the film and its selection
  // must be put back as they were.
  importError = memFullErr;
  PasteHandleIntoMovie(data, 'colr', film, 0, nullptr);
  EXPECT_EQ(GetMoviesError(), memFullErr);
  EXPECT_EQ(film.plays(), "rgr");
  EXPECT_EQ(selectionOf(film), "10+10");
}

TEST(Clipboard, MoviesArePastedAsDataToo) {
  const Film source("gb");
  PutMovieOnScrap(source, movieScrapOnlyPutMovie);
  EXPECT_NE(IsScrapMovie(nullptr), nullptr);
  // Replacing 10 by the 20 of the source lengthens the film from 40 to 50 and stays in the one
  // track. In parallel a second track is added, and neither the length nor the selection changes.
  for (const std::uint32_t flags : {0u, std::uint32_t{pasteInParallel}}) {
    const Film film("rrrr");
    SetMovieSelection(film, 10, 10);
    PasteHandleIntoMovie(nullptr, 0, film, flags, nullptr);
    EXPECT_EQ(GetMoviesError(), noErr);
    EXPECT_EQ(GetMovieTrackCount(film), flags ? 2 : 1);
    EXPECT_EQ(GetMovieDuration(film), flags ? 40 : 50);
    EXPECT_EQ(selectionOf(film), flags ? "10+10" : "10+20");
    if (!flags) {
      EXPECT_EQ(film.plays(), "rgbrr");
    }
  }
}
