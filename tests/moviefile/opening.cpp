// Opening movies of which only the place is known.
#include "tests/moviefile/opening.h"
#include <thread>

#include "foundation/atoms.h"
#include "host/aliases.h"
#include "host/resources.h"
#include "kinemo/movie_creation.h"
#include "moviefile/security_policy.h"
#include "tests/support/usual_components.h"

TEST_F(Opening, FindsTheReaderByWhatTheDataIs) {
  const Importer<'t'> byType('TST1', 0);
  const Importer<'e'> byExtension('EXT ', subtypeIsExtension);
  const Importer<'b'> byBrand('BRND', declaresBrands | importsFirst, 'ftyp', "br01br02");
  const Importer<'w'> byWord('WORD', 0);
  const std::string movie = storedMovie();
  const std::string free = atom('free', "12345");
  const auto fileType = [](const std::string& brands) { return atom('ftyp', brands); };
  // An atom of size 1 has its true size in eight more bytes behind the type. The header grows from
  // 8 to 16 bytes, and the size by 8.
  const auto longSize = static_cast<std::uint32_t>(movie.size() + 8);
  const std::string withLongSize = number(1) + "moov" + number(0) + number(longSize) + movie.substr(8);
  // A size of 0 means that the atom reaches to the end of the file. In 'ftyp' the second four
  // bytes are a version and no brand, so "xxxx1234yyyykm  " names xxxx, yyyy and km. The last case
  // has an atom of size 3, less than its own header, and must end the search without a movie.
  const struct {
    const char* name;
    OSType type;
    std::string bytes, asked;
    OSErr error;
  } cases[] = {
      {"a.mov", 0, movie, "", noErr},
      {"a", 0, free + movie, "", noErr},
      {"a.mp4", 0, fileType("km  12345678") + movie, "", noErr},
      {"a.mov", 0, fileType("xxxx1234yyyykm  ") + movie, "", noErr},
      {"a.mov", 0, number(0) + movie.substr(4), "", noErr},
      {"a.mov", 0, fileType("km  12345678") + withLongSize, "", noErr},
      {"b.mov", 0, fileType("xxxx1234br02") + movie, "b", noErr},
      {"d.mov", 0, "WORDtext and more", "w", noErr},
      {"e.dat", 'TST1', "anything at all", "t", noErr},
      {"e.ext", 'TST2', "anything at all", "e", noErr},
      {"f.ext", 'TST1', "anything at all", "t", noErr},
      {"g", 0, "anything at all", "", noMovieFound},
      {"g", 0, "", "", noMovieFound},
      {"h.mov", 0, atom('free', "") + number(3) + "moov", "", noMovieFound},
  };
  for (const auto& one : cases) {
    const FSSpec file = fileWith(one.name, one.bytes, one.type);
    // Both ways have to choose the same importer and give the same error.
    for (bool asURL : {false, true}) {
      SCOPED_TRACE(std::string(asURL ? "url " : "file ") + one.name + ' ' + one.bytes.substr(0, 24));
      OSErr error = noErr;
      EXPECT_EQ(open(file, asURL, &error), one.asked);
      EXPECT_EQ(error, one.error);
    }
    FSpDelete(&file);
  }
  // Nobody asked for these brands, but the importer of other programs' films takes them.
  OwnedHandle alias;
  // The id starts at a value that is not expected, so that the 0 below must have been written by
  // the call.
  std::int16_t id = -1;
  Movie other = nullptr;
  const FSSpec file = fileWith("b.mov", fileType("xxxx1234yyyy") + movie);
  EXPECT_EQ(NewAliasMinimal(&file, alias.out()), noErr);
  EXPECT_EQ(NewMovieFromDataRef(&other, 0, &id, alias, 'alis'), noErr);
  EXPECT_EQ(id, 0);
  if (other) DisposeMovie(other);
  // Such a movie is not the library's own. Its importer gets it, also by its address.
  OSErr error = noMovieFound;
  EXPECT_EQ(open(fileWith("c.mp4", movie), true, &error), "");
  EXPECT_EQ(error, noErr);
}

// The movie is only a list of places where the real one may be. The first place does not exist, so
// the single track can come only from the second.
TEST_F(Opening, GoesOnWhenTheFirstChoiceOfAReferenceMovieIsMissing) {
  fileWith("there.mov", storedMovie());
  const auto choice = [](const char* name) {
    // The zero at the end belongs to the data of the reference and is counted in its size.
    const std::string url = "file://" + (scratchFolder() / name).string() + '\0';
    const auto size = static_cast<std::uint32_t>(url.size());
    return atom('rmda', atom('rdrf', number(0) + number('url ') + number(size) + url));
  };
  const std::string choices = choice("missing.mov") + choice("there.mov");
  const FSSpec file = fileWith("choices.mov", atom('moov', atom('rmra', choices)));
  OwnedHandle alias;
  ASSERT_EQ(NewAliasMinimal(&file, alias.out()), noErr);
  Movie movie = nullptr;
  // The flag keeps the library from asking the user for the missing file, which would hold up the
  // test.
  EXPECT_EQ(NewMovieFromDataRef(&movie, newMovieDontAskUnresolvedDataRefs, nullptr, alias, 'alis'), noErr);
  // The failure of the first choice must not be left behind as an error once the second has
  // worked.
  EXPECT_EQ(GetMoviesStickyError(), noErr);
  EXPECT_EQ(GetMovieTrackCount(movie), 1);
  DisposeMovie(movie);
}

// The address has no scheme and no folder, so it can only be found relative to the file that names
// it. It is not escaped either: the percent sign is followed by a space and a letter, which are no
// two hex digits, and has to be taken as it stands.
TEST_F(Opening, FindsWhatLiesBesideAReferenceMovieInAResource) {
  fileWith("100% beside ü.mov", storedMovie());
  const std::string url = std::string("100% beside ü.mov") + '\0';  // as people write it
  const std::string choice =
      atom('rmda',
           atom('rdrf', number(0) + number('url ') + number(static_cast<std::uint32_t>(url.size())) + url));
  // The data fork stays empty, so the movie can come only from the resource.
  const FSSpec file = fileWith("choices", "");
  ASSERT_EQ(FSpCreateResFile(&file, 'test', 'MooV', 0), noErr);
  const std::int16_t resources = HOpenResFile(file.volume, file.folder, file.name, openForReadingAndWriting);
  // The resource file owns the handle once it is added, and therefore the owner here has to
  // release it. Otherwise it would be disposed of twice.
  EXPECT_EQ(AddResource(handleOf(atom('moov', atom('rmra', choice))).release(), 'moov', 128, nullptr), noErr);
  // Closing writes the resource out, which has to happen before the file is opened as a movie.
  CloseResFile(resources);
  std::int16_t fork = 0, id = 128;
  ASSERT_EQ(OpenMovieFile(&file, &fork, openForReading), noErr);
  Movie movie = nullptr;
  EXPECT_EQ(NewMovieFromFile(&movie, fork, &id, nullptr, newMovieDontAskUnresolvedDataRefs, nullptr), noErr);
  EXPECT_EQ(GetMovieTrackCount(movie), 1);
  if (movie) DisposeMovie(movie);
  CloseMovieFile(fork);
}

// One file gets two movies, 201 with one track and 202 with two, so that the number of tracks
// shows which of them was taken.
TEST_F(Opening, TakesTheMovieOfAFileThatIsAskedFor) {
  const std::string path = (scratchFolder() / "two.mov").string();
  FSSpec file;
  NativePathNameToFSSpec(path.c_str(), &file);
  std::int16_t fork = 0;
  ASSERT_EQ(CreateMovieFile(&file, 'test', 0, createMovieFileDontCreateMovie, &fork, nullptr), noErr);
  for (std::int16_t tracks : {1, 2}) {
    Movie movie = NewMovie(0);
    for (int i = 0; i < tracks; ++i) NewTrackMedia(NewMovieTrack(movie, 0, 0, 0), 'vide', 600, nullptr, 0);
    std::int16_t id = static_cast<std::int16_t>(200 + tracks);
    // The names are Pascal strings, whose first byte is the length.
    EXPECT_EQ(AddMovieResource(movie, fork, &id,
                               reinterpret_cast<ConstStr255Param>(tracks == 1 ? "\3one" : "\3two")),
              noErr);
    DisposeMovie(movie);
  }
  CloseMovieFile(fork);

  ASSERT_EQ(OpenMovieFile(&file, &fork, openForReading), noErr);
  // A wanted id of 0 takes the first movie and writes its id back. An id that does not exist gives
  // an error and stays as it was.
  const struct {
    std::int16_t wanted, found;
    std::int32_t tracks;
    OSErr error;
  } cases[] = {
      {0, 201, 1, noErr},
      {202, 202, 2, noErr},
      {77, 77, 0, resNotFound},
      {movieInDataForkResID, movieInDataForkResID, 1, noErr},  // a copy of the first
  };
  for (const auto& one : cases) {
    Movie movie = nullptr;
    std::int16_t id = one.wanted;
    Str255 name = {};
    EXPECT_EQ(NewMovieFromFile(&movie, fork, &id, name, newMovieDontResolveDataRefs, nullptr), one.error);
    EXPECT_EQ(id, one.found);
    // The case without a movie ends here, so its 0 tracks are not compared.
    if (!movie) continue;
    EXPECT_EQ(GetMovieTrackCount(movie), one.tracks);
    // The movie in the data fork comes without its resource's name, and the name keeps the zeros
    // it was given above. For the others the first letter after the length tells "one" from "two".
    const bool hasName = one.found != movieInDataForkResID;
    EXPECT_EQ(name[1], !hasName ? 0 : one.tracks == 1 ? 'o' : 't');
    DisposeMovie(movie);
  }
  CloseMovieFile(fork);
  DeleteMovieFile(&file);
}

// The number beside the letter is how sure an importer is. 255 wins against 128 although that one
// was registered earlier, and of the two with 255 the earlier one is taken. An importer with 0
// does not count as one that can open the file.
TEST_F(Opening, PrefersTheImporterThatIsSurest) {
  const Importer<'a', 128> first('SURE', validatesDataRefs);
  const Importer<'b', 255> surest('SURE', validatesDataRefs);
  const Importer<'c', 255> last('SURE', validatesDataRefs);
  const Importer<'d', 0> never('NONE', validatesDataRefs);
  const FSSpec file = fileWith("sure", "data", 'SURE');
  OwnedHandle alias;
  NewAliasMinimal(&file, alias.out());
  Component importer = nullptr;
  EXPECT_EQ(GetMovieImporterForDataRef('alis', alias, 0, &importer), noErr);
  EXPECT_EQ(importer, surest.component());
  // Only the type of the file changes. The alias still leads to it, and now the only importer for
  // that type is the one with 0.
  const FilewellInfo none{'NONE', 0, 0, {}, 0};
  FSpSetFInfo(&file, &none);
  EXPECT_EQ(GetMovieImporterForDataRef('alis', alias, 0, &importer), noHandlerFound);
  FSpDelete(&file);
}

// Resources are only for threads that share their movies.
TEST_F(Opening, ReadsDataForksOnOtherThreads) {
  const FSSpec file = fileWith("a.mov", storedMovie());
  // An ASSERT that fails in here ends only the thread's function. The join follows at once, so the
  // file that is captured by reference outlives the thread.
  std::thread([&] {
    ASSERT_EQ(EnterMoviesOnThread(0), noErr);
    OSErr error = noErr;
    open(file, false, &error);
    EXPECT_EQ(error, noErr);
    std::int16_t fork = 0;
    // Data forks can be read here, but opening resources has to be refused with this error before
    // anything is shared between threads.
    EXPECT_EQ(DKOpenResWithFlags(nullptr, 1, &fork, nullptr, &file, nullptr, 0), componentNotThreadSafeErr);
    ExitMoviesOnThread();
  }).join();
  FSpDelete(&file);
}

// The client brings a movie of its own, which has to be filled and not exchanged. Where reading or
// importing fails, it must be as empty as before.
TEST_F(Opening, FillsTheMovieOfTheClient) {
  const Importer<'t'> importer('TST1', importsFiles);
  const Importer<'x'> failing('TST2', 0);
  // In the damaged case substr(8) drops the old header, and the new atom gets a size that includes
  // the broken 'ctab'. The atoms thus fit together, and only the contents of the last one are
  // wrong.
  const struct {
    std::string bytes;
    OSType type;
    const char* asked;
    OSErr error;
  } cases[] = {
      {storedMovie(), 0, "", noErr},
      {atom('moov', storedMovie().substr(8) + atom('ctab', "damaged")), 0, "", badMovieAtom},
      {"anything at all", 'TST1', "t", noErr},
      {"anything at all", 'TST2', "x", paramErr},
  };
  for (const auto& one : cases) {
    const FSSpec file = fileWith("a", one.bytes, one.type);
    OwnedHandle alias;
    NewAliasMinimal(&file, alias.out());
    // The call gets a second variable, so that the comparison below would show if it had put
    // another movie there.
    Movie own = NewMovie(0), movie = own;
    // The letters add up over all calls of a test, so each round begins with none.
    asked.clear();
    EXPECT_EQ(NewMovieFromDataRef(&movie, newMovieInPlaceOfThis | newMovieDontResolveDataRefs, nullptr, alias,
                                  'alis'),
              one.error);
    EXPECT_EQ(asked, one.asked);
    EXPECT_EQ(movie, own);
    EXPECT_EQ(GetMovieTrackCount(own), one.error == noErr ? 1 : 0) << "what failed leaves nothing";
    DisposeMovie(own);
    FSpDelete(&file);
  }
}

// A movie with the atom 'mvex' goes on in fragments, which a component of its own follows.
TEST_F(Opening, LetsAComponentFollowFragments) {
  // Without the usual component nobody can follow the fragments, and both ways of opening have to
  // say so instead of giving a movie that lacks them.
  removeUsualComponents('idlr', 'moof');
  const FSSpec file = fileWith("a.mov", atom('moov', storedMovie().substr(8) + atom('mvex', "12345678")));
  OSErr error = noErr;
  for (bool asURL : {false, true}) {
    open(file, asURL, &error);
    EXPECT_EQ(error, noHandlerFound);
  }
  const Importer<'f'> fragments('moof', 0, 0, {}, 'idlr');
  OwnedHandle alias;
  NewAliasMinimal(&file, alias.out());
  Movie movie = nullptr;
  EXPECT_EQ(NewMovieFromDataRef(&movie, newMovieDontResolveDataRefs, nullptr, alias, 'alis'), noErr);
  EXPECT_EQ(asked, "f");
  // One track comes from the stored movie and one from the importer.
  EXPECT_EQ(GetMovieTrackCount(movie), 2) << "the component's is in the same movie";
  DisposeMovie(movie);
  FSpDelete(&file);
}

// The contents are "data" in every case, so the answers rest on type and name alone. 'EXT ' as a
// file type is not enough, because the importer declares it as an extension.
TEST_F(Opening, TellsBeforehandWhatCanBeOpened) {
  const Importer<'t'> byType('TST1', 0);
  const Importer<'e'> byExtension('EXT ', subtypeIsExtension);
  const struct {
    const char* name;
    OSType type;
    bool asMovie;
  } cases[] = {
      {"a", 'MooV', true}, {"a.mov", 0, true},       {"a.ext", 0, true},
      {"a", 'TST1', true}, {"a.dat", 'TST2', false}, {"a", 'EXT ', false},
  };
  for (const auto& one : cases) {
    const FSSpec file = fileWith(one.name, "data", one.type);
    // Both start with the opposite of what is expected, so a call that writes nothing fails.
    bool asImage = true, asMovie = !one.asMovie;
    EXPECT_EQ(CanKinemoOpenFile(&file, 0, 0, &asImage, &asMovie, nullptr, 0), noErr);
    EXPECT_FALSE(asImage);
    EXPECT_EQ(asMovie, one.asMovie) << one.name;
    OwnedHandle alias;
    NewAliasMinimal(&file, alias.out());
    EXPECT_EQ(CanKinemoOpenDataRef(alias, 'alis', nullptr, &asMovie, nullptr, 0), noErr);
    EXPECT_EQ(asMovie, one.asMovie) << one.name;
    FSpDelete(&file);
  }
  EXPECT_EQ(CanKinemoOpenDataRef(nullptr, 0, nullptr, nullptr, nullptr, 0), paramErr);
}

// An extension comes in capitals and is filled up with spaces to four characters. There is 0 where
// there is none, where it is longer than four, or where the type already tells what the file is,
// as 'MooV' does but 'TEXT' does not. ";1" at the end is cut off, while a semicolon before the dot
// stays part of the name.
TEST(FileNames, HaveExtensions) {
  const struct {
    const char* name;
    OSType type, extension;
  } cases[] = {
      {"a.mov", 'TEXT', 'MOV '},     {"a.mov", 'MooV', 0},       {"abc", 0, 0},
      {"x.mp4", 0, 'MP4 '},          {"movie.mov;1", 0, 'MOV '}, {"a;b.mov", 0, 'MOV '},
      {"archive.tar.gz", 0, 'GZ  '}, {"name.toolong", 0, 0},     {"name.", 0, '    '},
  };
  for (const auto& one : cases) {
    Str255 name;
    name[0] = static_cast<unsigned char>(std::strlen(one.name));
    std::memcpy(name + 1, one.name, name[0]);
    // 1 is no expected result, so a 0 below has to come from the call.
    OSType extension = 1;
    EXPECT_EQ(KMGetFileNameExtension(name, one.type, &extension), noErr);
    EXPECT_EQ(extension, one.extension) << one.name;
  }
  const Library library;
  OSType type = 0, creator = 0;
  EXPECT_EQ(KMFileExtensionToFileType('mov ', &type, &creator), noErr);
  EXPECT_EQ(type, OSType{'MooV'});
  EXPECT_EQ(KMFileExtensionToFileType('?!  ', &type, &creator), userDataNotFound);
  // The type found by the call before must not remain after one that fails.
  EXPECT_EQ(type, 0u);
}

TEST(MIMETypes, OfMovies) {
  bool isMovie = false;
  // The size is that of the bool that receives the answer, and any other is an error, as the 4
  // below shows. The answer is written although the call also reports that no component was found.
  std::uint32_t size = 1;
  // There is no component that knows more.
  EXPECT_EQ(KMGetMIMETypeInfo("Video/Kinemo", 12, 'moov', &isMovie, &size), noHandlerFound);
  EXPECT_TRUE(isMovie);
  size = 4;
  EXPECT_EQ(KMGetMIMETypeInfo("video/kinemo", 12, 'moov', &isMovie, &size), paramErr);
}

// A file whose movie atom only says where the movie is.
TEST_F(Opening, FollowsMoviesThatStandForOthers) {
  const FSSpec real = fileWith("real.mov", storedMovie());
  // The alias is made of a file, so the file has to exist before something can point to it.
  const auto pointTo = [&](const FSSpec& file) {
    OwnedHandle alias;
    EXPECT_EQ(NewAliasMinimal(&file, alias.out()), noErr);
    return atom('moov', atom('mdra', atom('dref', "alis" + contentsOf(alias))));
  };
  OSErr error = noErr;
  const FSSpec other = fileWith("other.mov", pointTo(real));
  open(other, false, &error);
  EXPECT_EQ(error, noErr);
  // The place has to be free, because without the flag for replacing, an existing file is an
  // error, as shown further down.
  FSpDelete(&other);
  OwnedHandle alias;
  NewAliasMinimal(&real, alias.out());
  EXPECT_EQ(CreateShortcutMovieFile(&other, 'test', 0, 0, alias, 'alis'), noErr);
  open(other, false, &error);
  EXPECT_EQ(error, noErr);
  // A film that is there already stays, unless it is to be replaced.
  const std::string stored = storedMovie();  // it has the second at which it was made
  const FSSpec film = fileWith("film.mov", stored);
  EXPECT_EQ(CreateShortcutMovieFile(&film, 'test', 0, 0, alias, 'alis'), dupFNErr);
  // The refused call must not have touched the film, not even emptied it.
  EXPECT_EQ(contentsOf(scratchFolder() / "film.mov"), stored);
  EXPECT_EQ(CreateShortcutMovieFile(&film, 'test', 0, createMovieFileDeleteCurFile, alias, 'alis'), noErr);
  open(film, false, &error);
  EXPECT_EQ(error, noErr);
  // Both are moved together, and something else has the old place.
  namespace fs = std::filesystem;
  const fs::path project = scratchFolder() / "project", moved = scratchFolder() / "moved";
  fs::create_directories(project / "films");
  const FSSpec inside = fileWith("project/films/real.mov", storedMovie()),
               shortcut = fileWith("project/short.mov", "");
  // The file was made only to get its FSSpec, and has to go before the shortcut is created there.
  FSpDelete(&shortcut);
  NewAliasMinimal(&inside, alias.out());
  EXPECT_EQ(CreateShortcutMovieFile(&shortcut, 'test', 0, 0, alias, 'alis'), noErr);
  // Copying makes new files and the old ones are removed, so the alias can find the film only by
  // where it lies relative to the shortcut.
  fs::copy(project, moved, fs::copy_options::recursive);
  fs::remove_all(project);
  FSSpec movedShortcut;
  NativePathNameToFSSpec((moved / "short.mov").c_str(), &movedShortcut);
  open(movedShortcut, false, &error);
  EXPECT_EQ(error, noErr);
  // What the client wishes holds for the other movie, and may forbid it.
  NewAliasMinimal(&other, alias.out());
  NewMovieDataRef place{'alis', alias};
  for (bool isForbidden : {false, true}) {
    bool yes = true, no = false, caches = true;
    // The place is the shortcut and not the film, so each wish has to be handed on to the movie
    // that it leads to. The sizes of 1 are those of a bool.
    KMNewMovieProperty wishes[] = {{'dloc', 'dref', sizeof place, &place, 0},
                                   {'mins', 'rdrn', 1, &yes, 0},
                                   {'mins', 'pers', 1, &no, 0},
                                   {'mins', 'ltol', 1, &isForbidden, 0}};
    Movie movie = nullptr;
    EXPECT_EQ(NewMovieFromProperties(4, wishes, 0, nullptr, &movie), isForbidden ? refusedByPolicy : noErr);
    EXPECT_EQ(movie == nullptr, isForbidden);
    if (!movie) continue;
    // The variable starts as true, so false shows that the wish has reached the movie behind the
    // shortcut.
    EXPECT_EQ(KMGetMovieProperty(movie, 'cach', 'pers', 1, &caches, nullptr), noErr);
    EXPECT_FALSE(caches);
    DisposeMovie(movie);
  }
  // One that leads to itself ends somewhere.
  const FSSpec circle = fileWith("circle.mov", "");
  // The file is written twice: first empty, so that an alias of it can be made, then with an atom
  // that holds this alias.
  fileWith("circle.mov", pointTo(circle));
  open(circle, false, &error);
  // Which error it is does not matter, only that the call comes back with one.
  EXPECT_NE(error, noErr);
  for (const FSSpec& file : {real, other, circle}) FSpDelete(&file);
}
