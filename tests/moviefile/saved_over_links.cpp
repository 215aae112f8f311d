// An archive can have a link to any file of whoever unpacks it, under the name of a film. Who saves a film there loses no
// other file; but people keep films on other disks, and link to them.
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <set>
#include <string>

#include "foundation/data_handlers.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/easy.h"
#include "tests/editing/film.h"
#include "tests/moviefile/stored_movie.h"
#include "tests/support/data_refs.h"
#include "tests/support/host_folder.h"

namespace fs = std::filesystem;

namespace {

// The first flag lets a new film take the place of a file that exists, the second does without a
// resource file. Ways that pass the first alone may leave something beside the film, so the tests
// clear ".halden" before they count files.
constexpr std::uint32_t replaces = createMovieFileDeleteCurFile, alone = createMovieFileDontCreateResFile;

FSSpec specOf(const fs::path& path) {
  FSSpec file;
  NativePathNameToFSSpec(path.c_str(), &file);
  return file;
}
DataRef urlOf(const fs::path& path) { return url("file://" + path.string()); }

// The error of what a way has made.
OSErr finish(OSErr error, Movie made, ComponentInstance storage) {
  // Takes over the movie and the storage whatever the error is, so a creation that failed halfway
  // leaves neither behind. The movie is added only after success, and the first error wins over
  // that of closing.
  if (error == noErr) error = AddMovieToStorage(made, storage);
  if (made) DisposeMovie(made);
  const OSErr closed = storage ? CloseMovieStorage(storage) : OSErr{noErr};
  return error == noErr ? closed : error;
}
OSErr create(const DataRef& place, std::uint32_t flags) {
  Movie made = nullptr;
  ComponentInstance storage = nullptr;
  const OSErr error = CreateMovieStorage(place.handle, place.type, 'test', 0, flags, &storage, &made);
  return finish(error, made, storage);
}
// The same for a file opened by its fork. The id sends the movie to the data fork, and a fork of 0
// means that none was opened, so there is nothing to close.
OSErr finish(OSErr error, Movie made, std::int16_t fork) {
  std::int16_t id = movieInDataForkResID;
  if (error == noErr) error = AddMovieResource(made, fork, &id, nullptr);
  if (made) DisposeMovie(made);
  if (fork) CloseMovieFile(fork);
  return error;
}
OSErr flatten(Movie film, const DataRef& place, std::uint32_t flags) {
  const Movie flat =
      FlattenMovieDataToDataRef(film, flattenAddMovieToDataFork, place.handle, place.type, 'test', 0, flags);
  // Must be read before DisposeMovie, because GetMoviesError tells of the latest toolbox call and
  // the flat movie's disposal is one too.
  const OSErr error = GetMoviesError();
  if (flat) DisposeMovie(flat);
  return error;
}

// Each makes a new film, or at least a file for one.
const struct Way {
  // One row for each call that can put a film at a path. `save` answers with the error, and a
  // plain function pointer suffices since the rows capture nothing. Where `isReplacing` is false
  // the call was not allowed to replace, so an error is a fair answer when something is there.
  const char* name;
  OSErr (*save)(Movie film, const fs::path& path);
  bool isReplacing = true;
} ways[] = {
    {"CreateMovieFile",
     [](Movie, const fs::path& path) {
       const FSSpec file = specOf(path);
       Movie made = nullptr;
       std::int16_t fork = 0;
       const OSErr error = CreateMovieFile(&file, 'test', 0, replaces, &fork, &made);
       return finish(error, made, fork);
     }},
    {"CreateMovieFile where there is none",
     [](Movie, const fs::path& path) {
       const FSSpec file = specOf(path);
       Movie made = nullptr;
       std::int16_t fork = 0;
       const OSErr error = CreateMovieFile(&file, 'test', 0, 0, &fork, &made);
       return finish(error, made, fork);
     },
     false},
    {"CreateMovieStorage",
     [](Movie, const fs::path& path) { return create(aliasOf(path), replaces | alone); }},
    {"CreateMovieStorage by an address",
     [](Movie, const fs::path& path) { return create(urlOf(path), replaces | alone); }},
    {"CreateMovieStorage where there is none",
     [](Movie, const fs::path& path) { return create(aliasOf(path), 0); }, false},
    {"FlattenMovieData",
     [](Movie film, const fs::path& path) { return flatten(film, aliasOf(path), replaces); }},
    {"FlattenMovieData by an address",
     [](Movie film, const fs::path& path) { return flatten(film, urlOf(path), replaces); }},
    {"FlattenMovieData where there is none",
     [](Movie film, const fs::path& path) { return flatten(film, aliasOf(path), 0); }, false},
    {"FlattenMovie",
     [](Movie film, const fs::path& path) {
       const FSSpec file = specOf(path);
       std::int16_t id = 0;
       // FlattenMovie returns nothing, so its result has to be fetched from GetMoviesError at
       // once. ConvertMovieToFile below is asked in the same way.
       FlattenMovie(film, 0, &file, 'test', 0, replaces, &id, nullptr);
       return GetMoviesError();
     }},
    {"ConvertMovieToFile",
     [](Movie film, const fs::path& path) {
       FSSpec file = specOf(path);
       ConvertMovieToFile(film, nullptr, &file, 'MooV', 'test', 0, nullptr, conversionReplacesFile, nullptr);
       return GetMoviesError();
     }},
    {"ConvertMovieToDataRef where there is none",
     [](Movie film, const fs::path& path) {
       const DataRef place = aliasOf(path);
       return ConvertMovieToDataRef(film, nullptr, place.handle, place.type, 'MooV', 'test', 0, nullptr);
     },
     false},
    {"ConvertDataRefToMovieDataRef",
     [](Movie, const fs::path& path) {
       // The source is the film that the fixture's constructor has flattened; the movie handed to
       // this way stays unused.
       const DataRef source = aliasOf(scratchFolder() / "source.mov"), place = aliasOf(path);
       ConvertDataRefToMovieDataRef(source.handle, source.type, place.handle, place.type, 'test',
                                    conversionReplacesFile, nullptr, nullptr, {});
       return GetMoviesError();
     }},
    {"CreateShortcutMovieFile",
     [](Movie, const fs::path& path) {
       const FSSpec file = specOf(path);
       const DataRef source = aliasOf(scratchFolder() / "source.mov");
       return CreateShortcutMovieFile(&file, 'test', 0, replaces, source.handle, source.type);
     }},
    {"a data handler",
     [](Movie, const fs::path& path) {
       const DataRef place = aliasOf(path);
       OwnedInstance handler;
       OSErr error = OpenADataHandler(place.handle, place.type, nullptr, 0, nullptr,
                                      dataRefCanRead | dataRefCanWrite, handler.out());
       // The last argument says whether a file that exists may be deleted. The row after this one
       // passes false.
       if (error == noErr) error = static_cast<OSErr>(DataHCreateFile(handler, 'test', true));
       return error;
     }},
    {"a data handler where there is none",
     [](Movie, const fs::path& path) {
       const DataRef place = aliasOf(path);
       OwnedInstance handler;
       const std::int64_t start = 0;
       OSErr error = OpenADataHandler(place.handle, place.type, nullptr, 0, nullptr,
                                      dataRefCanRead | dataRefCanWrite, handler.out());
       if (error == noErr) error = static_cast<OSErr>(DataHCreateFile(handler, 'test', false));
       if (error == noErr) error = static_cast<OSErr>(DataHOpenForWrite(handler));
       // Creating alone could seem harmless. Had the handler accepted the file at the end of the
       // link, these four bytes would land at its start and the comparison of contents would show
       // them.
       if (error == noErr) error = static_cast<OSErr>(DataHWrite64(handler, "data", &start, 4, nullptr, 0));
       return error;
     },
     false},
    {"easy::save",
     [](Movie film, const fs::path& path) {
       // Failures come as exceptions here, so whoever gets to the return has saved.
       // FoldersAndPipesStay catches easy::Error for this reason; in the other tests an exception
       // is a failure.
       easy::save(film, path);
       return OSErr{noErr};
     }},
    {"easy::NewMovie",
     [](Movie film, const fs::path& path) {
       easy::NewMovie made(path);
       // Puts the whole length of the film at time 0, so that the new movie has something to save.
       EXPECT_EQ(InsertMovieSegment(film, made, 0, GetMovieDuration(film), 0), noErr);
       made.save();
       return OSErr{noErr};
     }},
    {"easy::savePNG",
     [](Movie, const fs::path& path) {
       easy::savePNG(easy::Canvas(1, 1), path);
       return OSErr{noErr};
     }},
};

// Builds a home folder with an unpacked archive inside it, anew for each test. The order of the
// members matters: the library must be there before the film is made, and `archive` and `link` are
// derived from the paths before them. source.mov lies outside the home folder, so filesInHome does
// not count it, and it is made with `replaces` because an earlier test may have left one.
struct SavedOverLinks : testing::Test {
  SavedOverLinks() {
    fs::create_directories(archive);
    fs::create_directories(home);
    EXPECT_EQ(flatten(film, aliasOf(scratchFolder() / "source.mov"), replaces), noErr);
  }
  ~SavedOverLinks() override {
    fs::remove_all(archive);
    fs::remove_all(home);
  }
  // The iterator lists links to folders but does not follow them. So a link to ".." neither leads
  // in circles nor adds the same files under other names.
  std::set<fs::path> filesInHome() const { return {fs::recursive_directory_iterator(home), {}}; }

  const Library library;
  const Film film{"rgb"};
  const fs::path home = scratchFolder() / "people", archive = home / "archive";
  const fs::path link = archive / "out.mov";
};

}  // namespace

TEST_F(SavedOverLinks, NoOtherFileIsLost) {
  // The length is given because the bytes contain zeros, at which a string made from the pointer
  // alone would end: 44 bytes up to the data and 8 of data make 52.
  const std::string sound(
      "RIFF\x2C\0\0\0WAVEfmt \x10\0\0\0\1\0\1\0\x44\xAC\0\0\x88\x58\1\0\2\0\x10\0data\x08\0\0\0recorded", 52);
  const std::pair<const char*, std::string> files[] = {{".profile", "export EDITOR=vi\n"},
                                                       {"letter.txt", "Get free and come home!"},
                                                       {".bash_aliases", ""},
                                                       {"song.wav", sound},
                                                       {"me.png", "a picture"}};
  for (const auto& [name, contents] : files) std::ofstream(home / name) << contents;
  // Leads from the archive to home/letter.txt. With out.mov pointing to it, a way has to follow
  // two links to learn which file is meant.
  fs::create_symlink("../letter.txt", archive / "second link");
  // All but one of these lead to a file that was written above. "../.bash_login" does not exist,
  // and a film saved through that link would create it.
  for (const char* const target :
       {"../.profile", "second link", "../.bash_aliases", "../.bash_login", "../song.wav", "../me.png"}) {
    for (const Way& way : ways) {
      SCOPED_TRACE(testing::Message() << way.name << " to " << target);
      // Removes the link or the film that the last way put there, never what a link leads to. Each
      // way thus starts from a fresh link.
      fs::remove(link);
      fs::create_symlink(target, link);
      std::set<fs::path> before = filesInHome();
      const OSErr error = way.save(film, link);
      EXPECT_TRUE(error == noErr || !way.isReplacing) << error;
      // A way that succeeds has put a real file where the link was; one that refuses has left the
      // link alone. Success with the link still there would mean that the film went to the file
      // behind it.
      EXPECT_EQ(fs::is_symlink(link), error != noErr);
      fs::remove_all(archive / ".halden");
      // Compares names, so it finds both a temporary file left behind and a file made at the end
      // of the link that led nowhere. The contents are compared after it.
      EXPECT_EQ(filesInHome(), before);
      for (const auto& [file, contents] : files) ASSERT_EQ(contentsOf(home / file), contents) << file;
    }
  }
}

TEST_F(SavedOverLinks, LinkedFilmsStayLinks) {
  const fs::path disk = home / "disk", folder = home / "linked folder";
  fs::create_directory(disk);
  fs::create_directory_symlink(disk, folder);
  fs::create_symlink("film.mov", disk / "second link");
  // Three ways to one file: directly, through a second link, and through a folder that is itself a
  // link.
  for (const char* const target : {"../disk/film.mov", "../disk/second link", "../linked folder/film.mov"}) {
    for (const Way& way : ways) {
      if (!way.isReplacing) continue;
      SCOPED_TRACE(testing::Message() << way.name << " to " << target);
      fs::remove(link);
      // Plain text, so nothing in the contents marks the file as a movie. It is written again for
      // each way, since the one before has replaced it.
      std::ofstream(disk / "film.mov") << "an old film";
      fs::create_symlink(target, link);
      EXPECT_EQ(way.save(film, link), noErr);
      EXPECT_EQ(fs::read_symlink(link), target);
      EXPECT_NE(contentsOf(disk / "film.mov"), "an old film");
      fs::remove_all(disk / ".halden");
      // Two are left: film.mov and "second link". A third would be a temporary file that was
      // forgotten on the other disk.
      EXPECT_EQ(std::distance(fs::directory_iterator(disk), {}), 2);
    }
  }
}

TEST_F(SavedOverLinks, FoldersAndPipesStay) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  // The first target is the home folder itself. The second is the writing end of the pipe; as the
  // reading end is open too, writing to it raises no signal that would end the test.
  for (const std::string& target : {std::string(".."), "/proc/self/fd/" + std::to_string(ends[1])}) {
    fs::remove(link);
    fs::create_symlink(target, link);
    const std::set<fs::path> before = filesInHome();
    for (const Way& way : ways) {
      SCOPED_TRACE(testing::Message() << way.name << " to " << target);
      try {
        // The error is ignored, because a way may refuse or not. What counts is that the link and
        // the files in the home folder are as before.
        way.save(film, link);
      } catch (const easy::Error&) {
      }
      ASSERT_TRUE(fs::is_symlink(link));
      EXPECT_EQ(filesInHome(), before);
    }
  }
  for (const int end : ends) close(end);
}

// It would have one place for the types and resources of all files there.
TEST_F(SavedOverLinks, NoArchiveKeepsPeopleFromSavingInItsFolder) {
  // Here `link` is just the path of a new film, as no link is made there. What the archive brings
  // is something in the place of the folder beside the film.
  const fs::path side = archive / ".halden";
  std::ofstream(home / "out.mov") << "precious";
  const std::pair<const char*, std::function<void()>> archives[] = {
      {"a link to a folder", [&] { fs::create_directory_symlink("..", side); }},
      {"a link that leads nowhere", [&] { fs::create_symlink("../nowhere", side); }},
      {"a file", [&] { std::ofstream(side) << "file"; }},
      {"a link to a file in the folder",
       [&] {
         fs::create_directory(side);
         // Seen from the side folder, "../../out.mov" is home/out.mov. The name is that of the
         // film saved below, so whatever is written for that film under its own name would go
         // through the link.
         fs::create_symlink("../../out.mov", side / "out.mov");
         fs::create_symlink("../../out.mov", side / ".halden");
       }},
  };
  for (const auto& [name, unpack] : archives) {
    SCOPED_TRACE(name);
    fs::remove_all(archive);
    fs::create_directory(archive);
    unpack();
    // Without `alone` this needs a place for resources, while the next line asks for none. Both
    // have to succeed, so refusing to save is no way to pass this test.
    EXPECT_EQ(flatten(film, aliasOf(link), replaces), noErr);
    EXPECT_EQ(create(aliasOf(archive / "new.mov"), alone), noErr);
    EXPECT_EQ(contentsOf(home / "out.mov"), "precious");
    EXPECT_FALSE(fs::exists(home / "nowhere"));
  }
}
