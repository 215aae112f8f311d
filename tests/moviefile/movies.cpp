/*
 * Builds movies in memory and as hand-made atoms, sends them through the writer and the reader,
 * and compares the bytes or the fields that result. One half starts from a movie that uses nearly
 * every kind of atom and checks that it survives a round trip, partial reading, missing memory and
 * a sudden end. The other half puts single atoms together as strings and checks how odd or damaged
 * values are read. Every test holds a Library while it works with movies. Before bytes are
 * compared, the changed state of the movie is cleared, because the time of the last change is
 * stored too.
 */
#include "host/mirel/mirel.h"
#include "host/testing/memory.h"
#include "movie/apertures.h"
#include "movie/edits.h"
#include "movie/records.h"
#include "moviefile/atoms/read_target.h"
#include "tests/moviefile/stored_movie.h"

namespace {

// Eight zero bytes: as an edit list they are version 0 and a count of 0, so the list exists but
// has no edits.
const std::string headerOfAll = std::string(8, '\0');

// The atom has 108 bytes, 8 of them its own header. The time scale therefore lies at 20 and the
// duration at 24, which tests use to damage them. The version is the highest byte of its field,
// and the volume the upper half of its own. The preferred rate is stored as 0.
std::string movieHeader(std::uint32_t version = 0, std::uint32_t volume = 0x100,
                        std::uint32_t nextTrack = 1) {
  std::string matrix;
  for (std::uint32_t cell : {0x10000u, 0u, 0u, 0u, 0x10000u, 0u, 0u, 0u, 0x40000000u}) matrix += number(cell);
  return atom('mvhd', number(version << 24) + number(0) + number(0) + number(600) + number(0) + number(0) +
                          number(volume << 16) + std::string(8, '\0') + matrix + std::string(24, '\0') +
                          number(nextTrack));
}
// The first number holds the flags, where 1 means that the track is enabled. The duration counts
// in units of the movie, 600 to the second. The last 60 bytes, matrix and dimensions among them,
// stay zero.
std::string trackHeader(std::uint32_t id, std::uint32_t duration = 0) {
  return atom('tkhd', number(1) + number(0) + number(0) + number(id) + number(0) + number(duration) +
                          std::string(60, '\0'));
}

// A movie that has something of everything.
Movie makeMovie() {
  Movie movie = NewMovie(0);
  // Values like this one differ from the defaults, so a field that the reader skips cannot pass
  // unnoticed. The caller has to dispose of the movie.
  SetMoviePosterTime(movie, 7);
  const OwnedHandle name = handleOf("Trip");
  AddUserDataText(GetMovieUserData(movie), name, "\251nam"_code, 1, 0);
  KMMetaDataContext metaData = nullptr;
  KMCopyMovieMetaData(movie, &metaData);
  const OSType title = 'name';
  for (const OSType format : {'mdta', 'tnrs'}) {
    KMMetaDataAddItem(metaData, format, 'comn', &title, sizeof title, "Trip", 4, metaDataUTF8, nullptr);
  }
  KMMetaDataRelease(metaData);
  RgnHandle clip = NewRgn();
  SetRectRgn(clip, 1, 2, 30, 40);
  SetMovieClipRgn(movie, clip);
  DisposeRgn(clip);
  (*movie)->info.colorTable = GetCTable(4);

  Track video = NewMovieTrack(movie, 320 << 16, 240 << 16, 0);
  Media media = NewTrackMedia(video, 'vide', 1000, nullptr, 0);
  SetMediaLanguage(media, 5);
  (*video)->apertures.clean = {true, 300 << 16, 200 << 16};
  (*video)->preload = {10, 20, 1, 0};
  (*media)->displayEndTime = 500;
  InsertMediaIntoTrack(video, 0, 0, 500, 0x10000);
  Track text = NewMovieTrack(movie, 320 << 16, 20 << 16, 0);
  NewTrackMedia(text, 'text', 600, nullptr, 0);
  SetTrackLayer(text, -3);
  std::int32_t index = 0;
  AddTrackReference(video, text, 'chap', &index);
  AddUserData(GetMediaUserData(media), name, 'abcd');
  const OSType pair[] = {'soun', 'rate'};
  const std::int32_t rate = -44100;
  MRMutableDictionaryRef profile =
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements);
  const MRNumberRef key = KMCreateNumericKeyForOSTypePair(pair[0], pair[1]);
  const MRNumberRef value = MRNumberCreate(nullptr, kMRNumberSInt32, &rate);
  MRDictionaryAddValue(profile, key, value);
  KMSetMovieProfileInformation(movie, profile);
  KMSetTrackProfileInformation(video, profile);
  // The references are given up only after both profiles are set, since those calls still use the
  // dictionary.
  for (MRTypeRef object : {MRTypeRef{profile}, MRTypeRef{key}, MRTypeRef{value}}) MRRelease(object);
  (*movie)->info.otherAtoms = handleOf(atom('gps ', "offsets") + atom('uuid', "of the movie")).release();
  (*video)->otherAtoms = handleOf(atom('uuid', "of the track")).release();
  // Otherwise each time of writing is the time of its last change.
  ClearMovieChanged(movie);
  return movie;
}

}  // namespace

TEST(StoredMovies, AreWrittenAsTheyWereRead) {
  const Library library;
  Movie movie = makeMovie();
  EXPECT_EQ(SetMovieApertureMode(movie, cleanAperture),
            noErr);  // is not stored, and changes nothing of what is
  ClearMovieChanged(movie);
  const std::string bytes = written(movie);
  DisposeMovie(movie);
  // Comparing two sets of bytes would not show an atom that is missing from both. So the first
  // bytes are searched for each type, and for the texts of the unknown atoms.
  for (const char* type : {"prfl", "mvhd", "clip",    "crgn", "ctab",         "tkhd",        "tapt", "clef",
                           "load", "edts", "elst",    "tref", "chap",         "mdhd",        "hdlr", "minf",
                           "udta", "keys", "\251nam", "gps ", "of the movie", "of the track"}) {
    EXPECT_NE(bytes.find(type), std::string::npos) << type;
  }
  OSErr error = noErr;
  Movie again = read(bytes, &error);
  EXPECT_EQ(error, noErr);
  ASSERT_EQ(GetMovieTrackCount(again), 2);
  EXPECT_EQ(GetMoviePosterTime(again), 7);
  Fixed width = 0;
  GetTrackDimensions(GetMovieIndTrack(again, 1), &width, nullptr);
  // This is the full width and not the 300 of the clean aperture, which shows that the mode set
  // before writing did not get into the bytes.
  EXPECT_EQ(width, 320 << 16);
  EXPECT_EQ(GetTrackReference(GetMovieIndTrack(again, 1), 'chap', 1), GetMovieIndTrack(again, 2));
  ClearMovieChanged(again);
  EXPECT_EQ(written(again), bytes);
  DisposeMovie(again);

  movie = NewMovie(0);
  EXPECT_EQ(written(movie).size(), 116u) << "only a header";
  DisposeMovie(movie);
}

// Large movies are never in memory as a whole.
TEST(StoredMovies, AreReadAtomByAtom) {
  const Library library;
  Movie movie = makeMovie();
  const std::string bytes = written(movie);
  DisposeMovie(movie);
  // The source gets the bytes through a pointer and copies out only the range it is asked for. It
  // reports eofErr when that range goes beyond the end. The state keeps the address of the source,
  // so source and bytes must outlive the reading.
  const MovieSource source{[](std::uint32_t position, std::uint32_t count, void* destination, Word from) {
                             const auto& all = *from.to<const std::string*>();
                             if (position + count > all.size()) return eofErr;
                             all.copy(static_cast<char*>(destination), count, position);
                             return noErr;
                           },
                           &bytes};
  PublicMovieReadState state{};
  state.readRefCon = &source;
  // Starts as true, so that the false expected below must come from the call.
  bool isWhole = true;
  const auto size = static_cast<std::uint32_t>(bytes.size());
  ASSERT_EQ(SetUpGetPartials(&state, false, true, &isWhole, size, nullptr), noErr);
  EXPECT_FALSE(isWhole);
  movie = NewMovie(0);
  EXPECT_EQ(GetPublicMovie_priv(&state, movie), noErr);
  // A buffer smaller than half of the movie proves that it was read in parts. The handle is left
  // to the caller, who disposes of it here.
  EXPECT_LT(QRMemGetHandleSize(state.buffer), static_cast<Size>(size) / 2);
  QRMemDisposeHandle(state.buffer);
  ClearMovieChanged(movie);
  EXPECT_EQ(written(movie), bytes);
  DisposeMovie(movie);
}

// The movie has an error or all that was stored, and leaves nothing behind.
TEST(StoredMovies, AreReadWhenMemoryIsShort) {
  const Library library;
  Movie whole = makeMovie();
  const std::string bytes = written(whole);
  DisposeMovie(whole);
  OSErr error = noErr;
  // One reading before anything is counted, so that memory which is set up once and then kept does
  // not look like a leak.
  DisposeMovie(read(bytes, &error));
  bool happened = true;
  for (int n = 1; happened; ++n) {
    // Counted outside the block below, because the movie and the stored bytes must be gone before
    // the numbers are compared.
    const std::ptrdiff_t before = HandlesInUse();
    {
      Movie movie = NewMovie(0);
      Stored stored(bytes);
      {
        // Only the reading runs short of memory. The empty movie and the stored bytes are made
        // before, and the comparison comes after the failure has ended.
        const MemoryFailure failure(n);
        error = GetPublicMovie_priv(&stored.state, movie);
        happened = failure.happened();
      }
      // Called for its effect: it resets the current error of the toolbox, so that a failure is
      // not carried into the next round.
      GetMoviesError();
      ClearMovieChanged(movie);
      if (error == noErr) {
        EXPECT_EQ(written(movie), bytes) << n;
      }
      DisposeMovie(movie);
    }
    EXPECT_EQ(HandlesInUse(), before) << n;
  }
  // The last round had no failure and must succeed. Otherwise the loop could end without ever
  // having compared the bytes.
  EXPECT_EQ(error, noErr);
}

// Wherever the bytes end, there is an error and nothing else.
TEST(StoredMovies, MayEndAnywhere) {
  const Library library;
  Movie whole = makeMovie();
  const std::string bytes = written(whole);
  DisposeMovie(whole);
  // Steps of 7 save time and still cut fields of four bytes at every possible point, as 0, 7, 14
  // and 21 leave the remainders 0, 3, 2 and 1. The full size is left out, as it would be read
  // without an error.
  for (std::size_t size = 0; size < bytes.size(); size += 7) {
    OSErr error = noErr;
    Movie movie = read(bytes.substr(0, size), &error);
    EXPECT_NE(error, noErr) << size;
    DisposeMovie(movie);
  }
}

TEST(StoredMovies, NeedAHeaderInItsPlace) {
  const Library library;
  // The header must come first and only once. Version 1 is refused, but 0xFF is read like 0. A
  // compressed movie may stand in for the header if its method comes before its data, and nothing
  // but other atoms such as user data may follow. An empty track is accepted, while one that has
  // user data but no header of its own is an error.
  struct {
    std::string parts;
    OSErr result;
  } const cases[] = {
      {movieHeader(), noErr},
      {movieHeader(0xFF), noErr},
      {movieHeader(1), -2002},
      {atom('udta'), -2002},
      {movieHeader() + movieHeader(), -2002},
      {movieHeader() + atom('cmov', atom('dcom', "none")), -2002},
      {atom('cmov', atom('cmvd') + atom('dcom', "none")), -2002},
      {atom('cmov', atom('dcom', "none") + atom('cmvd')) + atom('udta'), noErr},
      {atom('cmov', atom('dcom', "none") + atom('cmvd')) + movieHeader(), -2002},
      {atom('cmov', atom('dcom', "none") + atom('cmvd', number(8))), invalidComponentErr},
      {movieHeader() + atom('trak'), noErr},
      {movieHeader() + atom('trak', atom('udta')), -2002},
      {movieHeader() + atom('ctab', headerOfAll), -2002},
      {movieHeader() + atom('udta', atom('crat', number(0) + number(0) + std::string("\0\7", 2))), -2128},
  };
  for (const auto& c : cases) {
    OSErr error = noErr;
    Movie movie = read(atom('moov', c.parts), &error);
    // The first four bytes are the size of the atom, so the message starts with its type.
    EXPECT_EQ(error, c.result) << c.parts.substr(4, 200);
    DisposeMovie(movie);
  }
}

TEST(StoredMovies, GiveEveryTrackANumber) {
  const Library library;
  // Numbers that are all different are kept, and the next one is raised above the largest: 1 and 7
  // with a stored 3 give 8. If two tracks share a number, all are counted anew from 0, so 0, 0 and
  // 4 become 0, 1 and 2. A stored 0x10005 is read as 5.
  struct {
    std::vector<std::uint32_t> stored;
    std::uint32_t next;
    std::vector<std::int32_t> numbers;
    std::int32_t nextNumber;
  } const cases[] = {
      {{1, 2}, 0x10005, {1, 2}, 5},
      {{1, 7}, 3, {1, 7}, 8},
      {{0}, 1, {0}, 1},
      {{0, 0, 4}, 5, {0, 1, 2}, 3},
      {{1, INT32_MAX}, 3, {1, INT32_MAX}, INT32_MAX},
  };
  for (const auto& c : cases) {
    std::string tracks;
    for (std::uint32_t id : c.stored) tracks += atom('trak', trackHeader(id));
    OSErr error = noErr;
    Movie movie = read(atom('moov', movieHeader(0, 0x100, c.next) + tracks), &error);
    EXPECT_EQ(error, noErr);
    std::vector<std::int32_t> numbers;
    for (std::int32_t i = 0; i < (*movie)->trackCount; ++i)
      numbers.push_back((*(*movie)->tracks[i])->trackID);
    EXPECT_EQ(numbers, c.numbers);
    EXPECT_EQ((*movie)->nextTrackID, c.nextNumber);
    // In the last case the next number is one that a track already has, as there is none above
    // INT32_MAX. A new track must then get another that is free.
    Track added = NewMovieTrack(movie, 0, 0, 0);
    EXPECT_EQ(GetMovieTrack(movie, GetTrackID(added)), added) << "nobody else has its number";
    DisposeMovie(movie);
  }
}

TEST(StoredMovies, SayHowLoudTheyAre) {
  const Library library;
  // The volume is a signed number with 8 bits behind the point, so 0x80 is one half. 0xFF is just
  // below 1 and counts as 1. Negative values mean mute and keep their loudness: 0xFE00 is -2,
  // which gives a gain of 2 without sound.
  struct {
    std::uint32_t stored;
    float gain;
    bool mute;
  } const cases[] = {
      {0x100, 1, false}, {0xFF, 1, false}, {0x80, 0.5f, false}, {0xFF00, 1, true}, {0xFE00, 2, true}};
  for (const auto& c : cases) {
    OSErr error = noErr;
    Movie movie = read(atom('moov', movieHeader(0, c.stored)), &error);
    EXPECT_EQ((*movie)->sound.preferredVolumeGain, c.gain);
    EXPECT_EQ((*movie)->sound.mute, c.mute);
    // The header stores a rate of 0, which is read as the normal speed.
    EXPECT_EQ(GetMoviePreferredRate(movie), 0x10000);
    DisposeMovie(movie);
  }
}

// A track lasts as long as its edits; without any it plays all of its media, faster when it has to.
TEST(StoredMovies, DurationsOfTracks) {
  const Library library;
  const auto edit = [](std::uint32_t duration) { return number(duration) + number(0) + number(0x10000); };
  const auto edits = [&](std::uint32_t duration) {
    return atom('edts', atom('elst', number(0) + number(1) + edit(duration)));
  };
  const auto media = [](std::uint32_t duration, std::uint32_t scale = 1200) {
    return atom('mdia', atom('mdhd', number(0) + number(0) + number(0) + number(scale) + number(duration) +
                                         number(0)));
  };
  // The movie counts 600 units to the second and the media 1200. Media of 2400 units thus lasts
  // two seconds; in a track of 600 it plays at double speed, 0x20000. A track of 5000 is cut to
  // the 1200 units the media fills. Where there are edits, their sum replaces the stored duration,
  // and a length of 0x80000000, negative when signed, adds nothing.
  struct {
    std::uint32_t stored;
    std::string parts;
    TimeValue duration;
    Fixed rate;
  } const cases[] = {
      {600, edits(700), 700, 0x10000},
      {600, media(2400), 600, 0x20000},
      {5000, media(2400), 1200, 0x10000},
      {0, media(2400), 0, 0},
      {600, media(1), 600, 0},  // less than a unit of the movie's time
      {600, media(2400) + atom('edts', atom('elst', headerOfAll)), 600, 0x20000},
      {600, media(1200, 0), 600, 0x20000},  // damaged: the usual time scale counts
      {600, atom('edts', atom('elst', number(0) + number(2) + edit(0x80000000) + edit(700))), 700, 0x10000},
  };
  for (const auto& c : cases) {
    OSErr error = noErr;
    Movie movie =
        read(atom('moov', movieHeader() + atom('trak', trackHeader(1, c.stored) + c.parts)), &error);
    EXPECT_EQ(error, noErr);
    Track track = GetMovieIndTrack(movie, 1);
    EXPECT_EQ(GetTrackDuration(track), c.duration);
    EXPECT_EQ(GetTrackEditRate(track, 0), c.rate);
    DisposeMovie(movie);
  }
  std::string damaged = movieHeader();
  // Offset 24 is the duration of the movie. As a signed number the new value is negative, so the
  // 700 units of the track's edit count instead.
  damaged.replace(24, 4, number(0x80000000));
  OSErr error = noErr;
  Movie movie = read(atom('moov', damaged + atom('trak', trackHeader(1, 600) + edits(700))), &error);
  EXPECT_EQ(GetMovieDuration(movie), 700) << "no movie lasts less than nothing";
  DisposeMovie(movie);
  // Offset 20 is the time scale. A stored 0 would make every time a division by zero, so the usual
  // 600 is taken.
  damaged.replace(20, 4, number(0));
  movie = read(atom('moov', damaged), &error);
  EXPECT_EQ(GetMovieTimeScale(movie), 600);
  DisposeMovie(movie);
}

// Half a day of pictures that are counted in 90,000ths of a second.
TEST(StoredMovies, KeepEditsOfMediaThatCountBeyond32Bits) {
  const Library library;
  // In version 1 of the list, duration and media time have 64 bits each, written here as two
  // halves.
  const auto edit = [](std::uint32_t duration, std::uint32_t high, std::uint32_t low) {
    return number(0) + number(duration) + number(high) + number(low) + number(0x10000);
  };
  // The first edit begins at 2 to the power of 32, which at 90000 units a second is a little more
  // than 13 hours. The second has a media time of -1, an empty edit. The lengths add up to 600 +
  // 300 + 700 = 1600.
  const std::string list = atom('elst', number(0x1000000) + number(3) + edit(600, 1, 0) +
                                            edit(300, UINT32_MAX, UINT32_MAX) + edit(700, 0, 5));
  OSErr error = noErr;
  Movie movie =
      read(atom('moov', movieHeader() + atom('trak', trackHeader(1, 1600) + atom('edts', list))), &error);
  EXPECT_EQ(error, noErr);
  const Track track = GetMovieIndTrack(movie, 1);
  EXPECT_EQ(GetTrackDuration(track), 1600);
  EXPECT_EQ(trackEdits(track)->mediaTime, TimeValue64{UINT32_MAX} + 1);
  EXPECT_NE(written(movie).find(list), std::string::npos);
  // Others are stored as every program reads them.
  EXPECT_EQ(DeleteTrackSegment(track, 0, 600), noErr);
  EXPECT_NE(written(movie).find("elst" + number(0) + number(2)), std::string::npos);
  DisposeMovie(movie);
}

// Nothing plays there.
TEST(StoredMovies, PlayNoEditWithoutALengthAtTheEnd) {
  const Library library;
  const auto edit = [](std::uint32_t duration, std::uint32_t mediaTime) {
    return number(duration) + number(mediaTime) + number(0x10000);
  };
  const std::string media =
      atom('mdia', atom('mdhd', number(0) + number(0) + number(0) + number(600) + number(1200) + number(0)));
  // The third edit has no length and begins at 1200, where the media ends. It is dropped, which
  // leaves two edits and 300 + 200 = 500 units.
  const std::string list =
      atom('elst', number(0) + number(3) + edit(300, 0) + edit(200, 900) + edit(0, 1200));
  OSErr error = noErr;
  const Movie movie = read(
      atom('moov', movieHeader() + atom('trak', trackHeader(1, 500) + media + atom('edts', list))), &error);
  EXPECT_EQ(error, noErr);
  const Track track = GetMovieIndTrack(movie, 1);
  EXPECT_EQ(GetTrackEditCount(track), 2);
  EXPECT_EQ(GetTrackDuration(track), 500);
  DisposeMovie(movie);
}
