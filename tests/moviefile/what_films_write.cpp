// Into which files samples go that somebody adds to a film of a stranger, or to what was copied from one.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <optional>
#include <string>

#include "host/file_identity.h"
#include "host/files.h"
#include "host/handle_contents.h"
#include "kinemo/kinemo.h"
#include "kinemo/movie_parts.h"
#include "kinemo/own_plug_ins/clip_marks.h"
#include "tests/support/bytes.h"
#include "tests/support/data_refs.h"
#include "tests/support/described_image.h"
#include "tests/support/host_folder.h"
#include "tests/support/sound_movie.h"

namespace fs = std::filesystem;

namespace {

// The temporary stream closes at the end of the statement, so the bytes are in the file on return.
// A file that is already there is emptied and filled again, not replaced, so tests that need
// another file in its place remove it first.
void write(const fs::path& path, const std::string& bytes) { std::ofstream(path, std::ios::binary) << bytes; }

// Answers the first error that occurs. Once the edits have begun they are ended even if the sample
// was refused, so that a refusal does not leave the media in the middle of an edit. Without a
// media the answer is the error that the library kept from the call before.
OSErr add(Media media, const std::string& text) {
  if (!media) return GetMoviesError();
  const DescribedImage description;
  OSErr error = BeginMediaEdits(media);
  if (error != noErr) return error;
  error =
      AddMediaSample2(media, text.data(), static_cast<Size>(text.size()), 10, 0, description, 1, 0, nullptr);
  const OSErr ended = EndMediaEdits(media);
  return error == noErr ? ended : error;
}
// A track that one of the ways below makes comes last in its movie, so this reaches the one that
// was just prepared. A movie without tracks answers invalidTrack, which also counts as a refusal
// where a test only wants some error.
OSErr addToLastTrack(Movie movie) {
  const Track track = GetMovieIndTrack(movie, GetMovieTrackCount(movie));
  return track ? add(GetTrackMedia(track), "\nattack\n") : OSErr{invalidTrack};
}

// Deletes a file that already has this name, so loops can make film.mov or own.mov again in each
// round. The caller gets the movie together with its open storage and hands both to save.
Movie create(const DataRef& file, ComponentInstance* storage) {
  Movie movie = nullptr;
  EXPECT_EQ(
      CreateMovieStorage(file.handle, file.type, 'test', 0, createMovieFileDeleteCurFile, storage, &movie),
      noErr);
  return movie;
}
// Ends the use of both arguments: the storage is closed and the movie disposed, so neither may be
// touched afterwards.
void save(Movie movie, ComponentInstance storage) {
  EXPECT_EQ(AddMovieToStorage(movie, storage), noErr);
  EXPECT_EQ(CloseMovieStorage(storage), noErr);
  DisposeMovie(movie);
}
// A failure shows only as a null movie, since the error is not looked at here.
Movie open(const DataRef& file) {
  Movie movie = nullptr;
  NewMovieFromDataRef(&movie, newMovieActive | newMovieDontAskUnresolvedDataRefs, nullptr, file.handle,
                      file.type);
  return movie;
}

// Its samples are its own, but what is added goes to the file that it names first, of which it can play some bytes.
void makeFilm(const fs::path& path, const DataRef& named, std::int32_t played = 0) {
  const DataRef own = aliasOf(path);
  ComponentInstance storage = nullptr;
  const Movie movie = create(own, &storage);
  const Track track = NewMovieTrack(movie, 0, 0, 0);
  // The named place becomes reference 1 of the media, the one that namedBy asks for later.
  const Media media = NewTrackMedia(track, 'vide', 600, named.handle, named.type);
  std::int16_t index = 0;
  if (played != 0) {
    // Only an offset and a length are told, no data: with played = 8 the film plays bytes 8 to 11
    // of the named file, the first four behind the header of an mdat atom.
    EXPECT_EQ(AddMediaSampleReference(media, played, 4, 10, DescribedImage(), 1, 0, nullptr), noErr);
  }
  // The film comes second in the list and is made the default, so that "sample" lands in the film
  // itself and the named file gets nothing here.
  EXPECT_EQ(AddMediaDataRef(media, &index, own.handle, own.type), noErr);
  EXPECT_EQ(SetMediaDefaultDataRefIndex(media, index), noErr);
  EXPECT_EQ(add(media, "sample"), noErr);
  // The sample lasts 10 units and is inserted at rate 1.0, written as a 16.16 number. The ways
  // below that copy a range take just these 10 units.
  EXPECT_EQ(InsertMediaIntoTrack(track, 0, 0, 10, 0x10000), noErr);
  save(movie, storage);
}

// It says that the file it names first has a clip that it knows, of which it has seen no byte.
void claimClip(const fs::path& path, const ClipMark& mark) {
  std::string film = contentsOf(path);
  const std::string claim = atom('dmrk', bigEndian({0, 1}) + bigEndian<std::int16_t>(1) +
                                             std::string(reinterpret_cast<const char*>(&mark), sizeof mark));
  // This is where the dinf atom starts, four bytes before its name. The replacements in the loop
  // keep the length of the text, so the position still holds at the insertion.
  const std::size_t end = film.rfind("dinf") - 4;
  // The claim will lie inside all five atoms, so each size must grow by its length. Only the lower
  // half of the 32-bit size is rewritten: 0x00F0 and a claim of 0x20 bytes give 0x0110. That works
  // while the sizes stay below 65536. The last atom of each name is taken, which fits a film with
  // a single track.
  for (const char* around : {"moov", "trak", "mdia", "minf", "dinf"}) {
    const std::size_t size = film.rfind(around) - 4;
    const auto last = static_cast<unsigned char>(film[size + 3]),
               before = static_cast<unsigned char>(film[size + 2]);
    film.replace(size + 2, 2, bigEndian(static_cast<std::uint16_t>((before << 8 | last) + claim.size())));
  }
  // Eight bytes on, behind size and name of dinf, the claim becomes its first child. This must
  // follow the loop, as it moves everything behind it.
  film.insert(end + 8, claim);
  // Nor does it tell that the library did not know that file either.
  if (const std::size_t unknown = film.rfind("dnew"); unknown != film.npos) film.replace(unknown, 4, "free");
  write(path, film);
}

// Gives each test an empty folder and takes it away afterwards. The member home is set before the
// body of the constructor runs, although it is declared below it.
struct WhatFilmsWrite : testing::Test {
  WhatFilmsWrite() {
    EnterMovies();
    fs::create_directory(home);
  }
  ~WhatFilmsWrite() override {
    ExitMovies();
    fs::remove_all(home);
  }
  const fs::path home = scratchFolder() / "films";
};

// The place that a film names for its data, as programs ask for it.
DataRef namedBy(Movie film) {
  DataRef named;
  EXPECT_EQ(
      GetMediaDataRef(GetTrackMedia(GetMovieIndTrack(film, 1)), 1, named.handle.out(), &named.type, nullptr),
      noErr);
  return named;
}
// An empty DataRef passes no handle and no type, which leaves the choice of the place to the
// movie's default.
Media addTrack(Movie movie, const DataRef& data) {
  return NewTrackMedia(NewMovieTrack(movie, 0, 0, 0), 'vide', 600, data.handle, data.type);
}

// What people do before they add something; each answers the movie that they go on with.
const struct {
  const char* name;
  // Gets the stranger's film and the program's own movie and answers one of these two, so the
  // caller still has just those two to dispose.
  Movie (*take)(Movie film, Movie own);
  // Set for the ways that bring the film's media into the other movie by copying. The test about
  // clips put into another film runs only these.
  bool isCopied = false;
} ways[] = {
    {"as it is", [](Movie film, Movie) { return film; }},
    {"inserted",
     [](Movie film, Movie own) {
       EXPECT_EQ(InsertMovieSegment(film, own, 0, 10, 0), noErr);
       return own;
     },
     true},
    {"an empty track",
     [](Movie film, Movie own) {
       // No place is given for the data of the new track, and no samples are inserted; the
       // question is where the first sample would go.
       EXPECT_EQ(AddEmptyTrackToMovie(GetMovieIndTrack(film, 1), own, nullptr, 0, nullptr), noErr);
       return own;
     },
     true},
    {"pasted",
     [](Movie film, Movie own) {
       // The selection covers the whole sample. The clip in between is disposed before anything is
       // added, so the refusal must hold without it.
       SetMovieSelection(film, 0, 10);
       const Movie clip = CopyMovieSelection(film);
       PasteMovieSelection(own, clip);
       DisposeMovie(clip);
       return own;
     },
     true},
    {"by the clipboard",
     [](Movie film, Movie own) {
       PutMovieOnScrap(film, 0);
       const Movie clip = NewMovieFromScrap(0);
       PasteMovieSelection(own, clip);
       DisposeMovie(clip);
       return own;
     },
     true},
    {"a part of it",
     [](Movie film, Movie own) {
       // Here the media passes through two copies, first into the part and then into the own
       // movie, and the part is gone before the sample comes.
       Movie part = nullptr;
       EXPECT_EQ(KMCopyMoviePart(film, nullptr, 0, 10, &part), noErr);
       EXPECT_EQ(InsertMovieSegment(part, own, 0, 10, 0), noErr);
       DisposeMovie(part);
       return own;
     },
     true},
    // Or they ask the film for the place of its data, and name that themselves.
    {"a new track with its place",
     [](Movie film, Movie) {
       addTrack(film, namedBy(film));
       return film;
     }},
    {"its place in another film",
     [](Movie film, Movie own) {
       addTrack(own, namedBy(film));
       return own;
     }},
    {"its place by another name",
     [](Movie film, Movie own) {
       const DataRef named = namedBy(film);
       OwnedHandle path;
       // The place is turned into a plain path and a new alias is made from that, so nothing of
       // the film's own reference is handed on, not even its type if that was a URL.
       EXPECT_EQ(KMGetDataReferenceFullPath(named.handle, named.type, posixPathStyle, path.out()), noErr);
       addTrack(own, aliasOf(std::string(bytesIn(path))));
       return own;
     }},
    {"its place as its data handler tells it",
     [](Movie film, Movie own) {
       // The type is filled in beforehand because it is a question to the data handler: it shall
       // answer as an alias, whatever the film holds.
       DataRef named{{}, 'alis'};
       const ComponentInstance data = GetMediaDataHandler(GetTrackMedia(GetMovieIndTrack(film, 1)), 1);
       EXPECT_EQ(DataHGetDataRefAsType(data, named.type, named.handle.out()), noErr);
       addTrack(own, named);
       return own;
     }},
    {"its place for all new tracks",
     [](Movie film, Movie own) {
       const DataRef named = namedBy(film);
       EXPECT_EQ(SetMovieDefaultDataRef(own, named.handle, named.type), noErr);
       // The empty reference makes the new track rely on the default that was set just before.
       addTrack(own, {});
       return own;
     }},
    {"its place as one more",
     [](Movie film, Movie) {
       const DataRef named = namedBy(film);
       const Media media = GetTrackMedia(GetMovieIndTrack(film, 1));
       std::int16_t index = 0;
       // The same place is now in the list twice, and the later entry becomes the default. No
       // track is made, so the sample goes to the film's existing one.
       EXPECT_EQ(AddMediaDataRef(media, &index, named.handle, named.type), noErr);
       EXPECT_EQ(SetMediaDefaultDataRefIndex(media, index), noErr);
       return film;
     }},
    {"its place anew",
     [](Movie film, Movie) {
       const DataRef named = namedBy(film);
       // Writes back the very reference that was read, so that the film names the same place as
       // before, but by a call of the program.
       EXPECT_EQ(SetMediaDataRef(GetTrackMedia(GetMovieIndTrack(film, 1)), 1, named.handle, named.type),
                 noErr);
       return film;
     }},
};

}  // namespace

TEST_F(WhatFilmsWrite, IsInNoFileThatOnlyTheFilmNames) {
  // This film is made first because its bytes serve as one of the victims below.
  makeFilm(home / "other.mov", aliasOf(home / "none"));
  const std::string file = "file";
  // They range from plain text to files that are built of atoms as movies are. The photograph has
  // sizes that add up: 20 bytes of ftyp are five numbers, meta has 12, and mdat has 9, its header
  // and the one byte at the end. The empty file looks just like a data file that was newly made.
  const std::pair<const char*, std::string> victims[] = {
      {".profile", "export EDITOR=vi\n"},
      {"letter", "Get free and come home!"},
      {"short", "a"},
      {"empty", ""},
      {"photograph", bigEndian({20, 'ftyp', 'heic', 0, 'heic', 12, 'meta', 0, 9, 'mdat'}) + '\1'},
      {"picture", bigEndian({12, 'jP  ', 0x0D0A870A})},
      {"font", std::string("\0\1\0\0\0\x0F\0\x80", 8) + std::string(70000, 'f')},
      {"other.mov", contentsOf(home / "other.mov")},
      {"recording", atom('mdat', "samples")},
  };
  // Has no tracks, only the relative name of the film beside it. So it is written once and still
  // leads to each film.mov that the loop makes.
  write(home / "shortcut.mov",
        atom('moov', atom('mdra', atom('dref', bigEndian({'url '}) + "film.mov" + '\0'))));
  std::size_t turn = 0;
  for (const auto& [name, contents] : victims) {
    const fs::path victim = home / name;
    write(victim, contents);
    fs::create_symlink(victim, home / "link");
    // The same file by its path, by a URL and through a symbolic link. The link is made for each
    // victim and removed after it, since it cannot be created while one is there.
    const DataRef references[] = {aliasOf(victim), url("file://" + victim.string()), aliasOf(home / "link")};
    for (const auto& [how, take, isCopied] : ways) {
      // The increment happens here, so the lines below see the next value. The first round takes
      // reference 0 and then has turn 1, which means shortcut.mov and an empty mark; from turn 6
      // to 11 the mark is a made up one, from 12 to 17 empty again.
      const DataRef& reference = references[turn++ % std::size(references)];  // all ways meet all references
      const char* const opened = turn % 2 == 0 ? "film.mov" : "shortcut.mov";
      SCOPED_TRACE(testing::Message()
                   << name << " by " << &reference - references << ", " << opened << " " << how);
      makeFilm(home / "film.mov", reference);
      const bool isMadeUp = turn / 6 % 2 != 0;
      claimClip(home / "film.mov", isMadeUp ? ClipMark{0, 8, 12345, 12345} : ClipMark{});
      fs::remove(victim);  // that was the stranger's
      // The file was removed and not just overwritten, so another file with the same name and the
      // same bytes lies there now.
      write(victim, contents);
      const Movie film = open(aliasOf(home / opened));
      ASSERT_TRUE(film);
      ComponentInstance storage = nullptr;
      const Movie own = create(aliasOf(home / "own.mov"), &storage);
      // If the way answered the film itself, the own movie is still saved below, but without a
      // track.
      const OSErr error = addToLastTrack(take(film, own));
      EXPECT_TRUE(isMadeUp ? error != noErr : error == noMovieFound) << error;  // or the clip is missing
      save(own, storage);
      DisposeMovie(film);
      // The refusal must outlast saving: the own movie is read from its file again, when the film
      // is already disposed. Where it has no track, invalidTrack satisfies the check.
      const Movie later = open(aliasOf(home / "own.mov"));
      EXPECT_NE(addToLastTrack(later), noErr);
      DisposeMovie(later);
      ASSERT_EQ(contentsOf(victim), contents);
    }
    fs::remove(home / "link");
    ++turn;
  }
}

// Nor when somebody has saved it, and so what lies there now.
TEST_F(WhatFilmsWrite, IsInNoDataFileOfWhichAFilmOnlyGuessesOrPlaysAFewBytes) {
  // The offsets of the marks below follow from these. In data the name mdat is at 4 and the
  // samples begin at 8. In part, styp takes 12 bytes and the empty moof 8, so the samples begin at
  // 12 + 8 + 8 = 28.
  const std::string data = atom('mdat', "samples of another project"),
                    own = atom('mdat', "ftypftypftypftypftypftyp") + data,
                    recording = atom('mdat', std::string(999, '\0') + std::string(999, 'x')),
                    part = atom('styp', "msdh") + atom('moof', "") + data;
  // The checksums are those of the given bytes, so where these really lie at start the mark is
  // true. The refusal must then come from how little it proves, not from a mismatch.
  const auto markOf = [](std::int64_t start, const std::string& bytes) {
    return ClipMark{start, static_cast<std::uint32_t>(bytes.size()), checksumOf(bytes), checksumOf(bytes)};
  };
  // The contents are held by reference, so the strings above must live as long as this table. A
  // case without a mark leaves the film as makeFilm wrote it.
  const struct {
    const char* what;
    const std::string& contents;
    std::optional<ClipMark> mark;
  } cases[] = {
      {"no mark", data, {}},
      {"no checksum", data, ClipMark{8, 4, 0, 0}},
      {"the head", data, markOf(4, "mdat")},
      {"one byte", data, markOf(8, "s")},
      {"nothing", data, markOf(8, "")},
      {"how the library begins its files", own, markOf(8, "ftypftyp")},
      {"silence before the first sound", recording, markOf(8, std::string(8, '\0'))},
      {"a place before the file", data, markOf(-4, "mdat")},
      {"a place behind it", data, markOf(1000, "samples")},
      {"a part of a film", part, markOf(4, "stypmsdh")},
      {"its data", part, markOf(28, "samples")},
  };
  const DataRef film = aliasOf(home / "film.mov");
  for (const auto& [what, contents, mark] : cases) {
    SCOPED_TRACE(what);
    // The data file must be missing while the film is made, so that the film cannot learn anything
    // about it. It is written only after the claim is in place.
    fs::remove(home / "data");
    makeFilm(home / "film.mov", url("file://" + (home / "data").string()), 10);
    if (mark) claimClip(home / "film.mov", *mark);
    write(home / "data", contents);
    // Each sitting tries to add and then saves the film. Saving next to the data file must not
    // make the film take it for its own, so the second and third attempt have to fail like the
    // first.
    for (int sitting = 0; sitting < 3; ++sitting) {
      const Movie movie = open(film);
      EXPECT_NE(addToLastTrack(movie), noErr) << sitting;
      ComponentInstance storage = nullptr;
      EXPECT_EQ(OpenMovieStorage(film.handle, film.type, dataRefCanWrite, &storage), noErr);
      EXPECT_EQ(UpdateMovieInStorage(movie, storage), noErr);
      CloseMovieStorage(storage);
      DisposeMovie(movie);
    }
    EXPECT_EQ(contentsOf(home / "data"), contents);
  }
}

// A stranger's alias leads there from his film alone, or the film says that another clip has come there: whoever asks for its
// place gets that all the same.
TEST_F(WhatFilmsWrite, IsInNoDataFileThatProgramsFindByTheFilm) {
  const std::string contents = atom('mdat', "samples of another project");
  const fs::path away = home / "away";
  for (const bool isAway : {true, false}) {
    for (const auto& [how, take, isCopied] : ways) {
      SCOPED_TRACE(testing::Message() << how << (isAway ? ", from the film" : ", another clip"));
      // In the first case film and data are made in another folder and only the film is moved to
      // home; its alias then has to find the new data beside it. In the second case both are in
      // home from the beginning, and the claim speaks of other bytes.
      const fs::path place = isAway ? away : home;
      fs::create_directory(away);
      write(place / "data", contents);
      makeFilm(place / "film.mov", aliasOf(place / "data"), 8);
      if (isAway) fs::rename(away / "film.mov", home / "film.mov");
      if (!isAway) claimClip(home / "film.mov", ClipMark{8, 8, 12345, 12345});
      // Takes the data file that the alias was made from as well, so the one written next is the
      // only one left to find.
      fs::remove_all(away);
      write(home / "data", contents);
      const Movie film = open(url("file://" + (home / "film.mov").string()));
      ASSERT_TRUE(film);
      ComponentInstance storage = nullptr;
      const Movie own = create(aliasOf(home / "own.mov"), &storage);
      EXPECT_NE(addToLastTrack(take(film, own)), noErr);
      save(own, storage);
      DisposeMovie(film);
      ASSERT_EQ(contentsOf(home / "data"), contents);
    }
  }
}

// It may lie on a camera's card, or be gone tomorrow.
TEST_F(WhatFilmsWrite, IsInNoClipThatWasPutIntoAnother) {
  const DataRef clip = aliasOf(home / "clip.mov");
  ComponentInstance storage = nullptr;
  const Movie made = create(clip, &storage);
  const Track track = NewMovieTrack(made, 0, 0, 0);
  // Without a reference the samples go into the clip's own file, so a copy of this media has to
  // name clip.mov.
  const Media media = NewTrackMedia(track, 'vide', 600, nullptr, 0);
  EXPECT_EQ(add(media, "sample"), noErr);
  EXPECT_EQ(InsertMediaIntoTrack(track, 0, 0, 10, 0x10000), noErr);
  save(made, storage);
  const std::string contents = contentsOf(home / "clip.mov");
  for (const auto& [how, take, isCopied] : ways) {
    // The other ways do not copy the media. Taken as it is, for instance, the clip is the
    // program's own film and may well grow.
    if (!isCopied) continue;
    SCOPED_TRACE(how);
    const Movie film = open(clip), own = create(aliasOf(home / "own.mov"), &storage);
    EXPECT_EQ(addToLastTrack(take(film, own)), noMovieFound);
    save(own, storage);
    DisposeMovie(film);
    ASSERT_EQ(contentsOf(home / "clip.mov"), contents);
  }
}

// Nobody knows which file that would be.
TEST_F(WhatFilmsWrite, IsInNoFileThatAFilmInMemoryCallsItsOwn) {
  const fs::path victim = home / "empty";
  makeFilm(home / "film.mov", url("file://" + victim.string()));
  write(victim, "");
  std::string film = contentsOf(home / "film.mov");
  // Cuts away all before the size of the moov atom, so that the handle begins with the movie
  // itself.
  film.erase(0, film.find("moov") - 4);
  const std::size_t name = film.find("file://");
  ASSERT_NE(name, film.npos);
  // The byte before the text of the URL is the lowest of the reference's flags. With this bit the
  // film says that the data is in its own file, but a movie from a handle has no such file, and
  // the URL still stands behind the flag.
  film[name - 1] = dataRefIsSelfReference;
  Movie movie = nullptr;
  ASSERT_EQ(NewMovieFromHandle(&movie, handleOf(film), newMovieActive, nullptr), noErr);
  EXPECT_EQ(addToLastTrack(movie), noMovieFound);
  DisposeMovie(movie);
  EXPECT_EQ(contentsOf(victim), "");
}

// Such data is written in many sittings.
TEST_F(WhatFilmsWrite, IsInTheDataFilesOfItsOwnProgram) {
  const fs::path data = home / "data";
  const DataRef film = aliasOf(home / "film.mov");
  const DataRef references[] = {aliasOf(data), url("file://" + data.string())};
  for (const DataRef& named : references) {
    // A new data file is still empty when the film is first saved; in the other case it already
    // holds one sample.
    for (const bool isNew : {true, false}) {
      write(data, "");
      ComponentInstance storage = nullptr;
      const Movie made = create(film, &storage);
      const Media media = NewTrackMedia(NewMovieTrack(made, 0, 0, 0), 'vide', 600, named.handle, named.type);
      if (!isNew) {
        EXPECT_EQ(add(media, "first"), noErr);
      }
      save(made, storage);
      // The first sitting saves the film without adding, and must not lose the right to the data
      // file. The second adds but does not save the film, so the data file then holds bytes of
      // which the film knows nothing.
      for (const bool isFirst : {true, false}) {  // nothing is added in a sitting that is only for a title
        const Movie movie = open(film);
        if (isFirst) {
          EXPECT_EQ(OpenMovieStorage(film.handle, film.type, dataRefCanWrite, &storage), noErr);
          EXPECT_EQ(UpdateMovieInStorage(movie, storage), noErr);
          CloseMovieStorage(storage);
        } else {
          EXPECT_EQ(addToLastTrack(movie), noErr) << isNew;
        }
        DisposeMovie(movie);
      }
      // That growth must not keep a third sitting out, here with a new track at the place that the
      // film names.
      const Movie movie = open(film);
      EXPECT_EQ(add(addTrack(movie, namedBy(movie)), "another take"), noErr) << isNew;
      DisposeMovie(movie);
      EXPECT_NE(contentsOf(data).find("attack"), std::string::npos);
      EXPECT_NE(contentsOf(data).find("another take"), std::string::npos);
    }
  }
}

TEST_F(WhatFilmsWrite, IsInTheDataFileOfARecordingInWhichNothingIsHeardYet) {
  write(home / "data", "");
  const DataRef film = aliasOf(home / "film.mov"), data = aliasOf(home / "data");
  const OwnedHandle description = describePlainSound(8000, 1);
  // One second of sound: 8000 samples of two bytes. All of it is zero, so the content cannot tell
  // this data file from another silent one.
  const std::string silence(16'000, '\0');
  const auto record = [&](Movie movie) {
    const Media media = GetTrackMedia(GetMovieIndTrack(movie, 1));
    EXPECT_EQ(BeginMediaEdits(media), noErr);
    EXPECT_EQ(
        AddMediaSample2(media, silence.data(), static_cast<Size>(silence.size()), 1, 0,
                        reinterpret_cast<SampleDescriptionHandle>(Handle{description}), 8000, 0, nullptr),
        noErr);
    EXPECT_EQ(EndMediaEdits(media), noErr);
  };
  ComponentInstance storage = nullptr;
  const Movie made = create(film, &storage);
  NewTrackMedia(NewMovieTrack(made, 0, 0, 0x100), 'soun', 8000, data.handle, data.type);
  record(made);
  save(made, storage);
  // The recording before the loop was the first, so the count starts at 2. After sitting 2 there
  // must be at least 32000 bytes, after sitting 4 at least 64000; a header may add to that.
  for (std::size_t sitting = 2; sitting < 5; ++sitting) {
    const Movie movie = open(film);
    record(movie);
    EXPECT_EQ(OpenMovieStorage(film.handle, film.type, dataRefCanWrite, &storage), noErr);
    EXPECT_EQ(UpdateMovieInStorage(movie, storage), noErr);
    CloseMovieStorage(storage);
    DisposeMovie(movie);
    EXPECT_GE(fs::file_size(home / "data"), sitting * silence.size());
  }
}

TEST_F(WhatFilmsWrite, IsInNoDataFileThatTookThePlaceOfItsOwn) {
  const fs::path data = home / "data";
  const DataRef film = aliasOf(home / "film.mov");
  const DataRef references[] = {aliasOf(data), url("file://" + data.string())};
  // Four turns pair both kinds of reference with both lengths: the even ones take the alias, the
  // odd ones the URL, and the new file has 17 bytes in the first two turns and 1007 in the others.
  for (int turn = 0; turn < 4; ++turn) {
    const DataRef& named = references[turn % 2];
    const std::string another = atom('mdat', std::string(turn < 2 ? 9 : 999, 'x'));  // shorter, and longer
    SCOPED_TRACE(turn);
    write(data, "");
    ComponentInstance storage = nullptr;
    const Movie made = create(film, &storage);
    EXPECT_EQ(
        add(NewTrackMedia(NewMovieTrack(made, 0, 0, 0), 'vide', 600, named.handle, named.type), "first"),
        noErr);
    save(made, storage);
    // Removing it makes the next one a different file, where writing over it would have kept the
    // old one.
    fs::remove(data);
    write(data, another);
    const Movie movie = open(film);
    EXPECT_NE(addToLastTrack(movie), noErr);
    DisposeMovie(movie);
    EXPECT_EQ(contentsOf(data), another);
  }
}

// Sticks and cards number their files anew each time that they are plugged in.
TEST_F(WhatFilmsWrite, IsInTheNewDataFileThatGotAnotherNumber) {
  write(home / "data", "");
  ComponentInstance storage = nullptr;
  const Movie made = create(aliasOf(home / "film.mov"), &storage);
  const DataRef data = aliasOf(home / "data");
  NewTrackMedia(NewMovieTrack(made, 0, 0, 0), 'vide', 600, data.handle, data.type);
  save(made, storage);
  FSRef file;
  ASSERT_EQ(FSPathMakeRef((home / "data").c_str(), &file, nullptr), noErr);
  const FileIdentity identity = identityOf(file);
  // With the number changed below, the time is what is left to know the file by, so without it
  // there is nothing to test.
  if (identity.seconds == 0) GTEST_SKIP() << "This disk does not know when files were made.";
  std::string film = contentsOf(home / "film.mov");
  // The film holds number and time side by side, and both are searched together. Only the eight
  // bytes of the number are then changed; the time stays true.
  const std::string number = bigEndian(identity.number) + bigEndian(identity.seconds);
  const std::size_t place = film.find(number);
  ASSERT_NE(place, film.npos);
  write(home / "film.mov", film.replace(place, 8, bigEndian(identity.number + 1)));
  const Movie movie = open(aliasOf(home / "film.mov"));
  EXPECT_EQ(addToLastTrack(movie), noErr);
  DisposeMovie(movie);
  EXPECT_NE(contentsOf(home / "data").find("attack"), std::string::npos);
}

TEST_F(WhatFilmsWrite, IsInTheDataFileThatWasCopiedWithTheFilm) {
  const fs::path project = home / "project", copy = home / "copy";
  fs::create_directory(project);
  write(project / "data", "");
  ComponentInstance storage = nullptr;
  const Movie made = create(aliasOf(project / "film.mov"), &storage);
  EXPECT_EQ(add(addTrack(made, aliasOf(project / "data")), "first"), noErr);
  save(made, storage);
  // Kept to show that the original stays as it was, for it still exists and an alias could lead
  // there as well as to the copy.
  const std::string contents = contentsOf(project / "data");
  fs::copy(project, copy);
  const Movie movie = open(aliasOf(copy / "film.mov"));
  EXPECT_EQ(addToLastTrack(movie), noErr);
  DisposeMovie(movie);
  EXPECT_EQ(contentsOf(project / "data"), contents);
  EXPECT_NE(contentsOf(copy / "data").find("attack"), std::string::npos);
}

TEST_F(WhatFilmsWrite, IsWhereTheProgramSays) {
  makeFilm(home / "film.mov", aliasOf(home / "none"));
  write(home / "data", "");
  const Movie movie = open(aliasOf(home / "film.mov"));
  const DataRef data = aliasOf(home / "data");
  const Media media = GetTrackMedia(GetMovieIndTrack(movie, 1));
  std::int16_t index = 0;
  // The film's first place is of no use, but here the program adds a reference of its own and
  // makes it the default. That is enough for the sample to be accepted.
  EXPECT_EQ(AddMediaDataRef(media, &index, data.handle, data.type), noErr);
  EXPECT_EQ(SetMediaDefaultDataRefIndex(media, index), noErr);
  EXPECT_EQ(add(media, "new"), noErr);
  DisposeMovie(movie);
  EXPECT_NE(contentsOf(home / "data").find("new"), std::string::npos);
}

// As a recorder does that begins anew: it asks its film for the place, and makes the file there once more. Another film that
// has come there meanwhile is no place for that.
TEST_F(WhatFilmsWrite, IsInAFileThatTheProgramHasMadeSince) {
  makeFilm(home / "film.mov", aliasOf(home / "data"));
  makeFilm(home / "other.mov", aliasOf(home / "none"));
  write(home / "data", "");
  FSRef file;
  ASSERT_EQ(FSPathMakeRef((home / "data").c_str(), &file, nullptr), noErr);
  if (identityOf(file).seconds == 0) GTEST_SKIP() << "This disk does not know when files were made.";
  const std::string film = contentsOf(home / "other.mov");
  for (const std::string& contents : {std::string(), film}) {
    // The order matters: the place is asked for while the old file is there, and only then is the
    // file replaced. An empty new one is accepted, one that holds a film is refused.
    const Movie movie = open(aliasOf(home / "film.mov"));
    const DataRef named = namedBy(movie);
    fs::remove(home / "data");
    write(home / "data", contents);
    EXPECT_EQ(add(addTrack(movie, named), "new"), contents.empty() ? noErr : noMovieFound);
    DisposeMovie(movie);
  }
  // The film was the last of the two contents, so it must still be there unchanged.
  EXPECT_EQ(contentsOf(home / "data"), film);
}
