// What a film may reach, on every road to it: see kinemo/opening.h and kinemo/movie_creation.h. Only calls that clients
// have are used here.
#include <gtest/gtest.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <vector>

#include "host/aliases.h"
#include "host/mirel/owned.h"
#include "kinemo/kinemo.h"
#include "kinemo/movie_parts.h"
#include "tests/support/bytes.h"
#include "tests/support/data_refs.h"
#include "tests/support/described_image.h"
#include "tests/support/host_folder.h"
#include "tests/support/server.h"
#include "tests/support/web_pages.h"

namespace fs = std::filesystem;

namespace {

// Declared first in each test, so that ExitMovies runs after the other locals are destroyed.
struct Library {
  Library() { EnterMovies(); }
  ~Library() { ExitMovies(); }
};

// The result of the conversion is dropped, since flattened() names a file that need not exist yet.
FSSpec specOf(const fs::path& path) {
  FSSpec spec{};
  NativePathNameToFSSpec(path.c_str(), &spec);
  return spec;
}
void write(const fs::path& path, const std::string& bytes) { std::ofstream(path, std::ios::binary) << bytes; }

// Whether anybody opened one of the files since the last time.
class FileWatch {
 public:
  // The files must exist by now, because inotify watches what a path names at the time of the
  // call. Opening to write counts as well, so tests write their files before they make the watch.
  explicit FileWatch(const std::vector<fs::path>& files) {
    for (const fs::path& file : files) EXPECT_GE(inotify_add_watch(events_, file.c_str(), IN_OPEN), 0);
  }
  ~FileWatch() { close(events_); }
  FileWatch(const FileWatch&) = delete;
  FileWatch& operator=(const FileWatch&) = delete;

  // Reads until the queue is empty, and so forgets what it reports. Tests call it once without
  // looking at the answer, to drop older events just before the step they are interested in.
  bool sawOpening() {
    char events[4096];
    bool any = false;
    while (read(events_, events, sizeof events) > 0) any = true;
    return any;
  }

 private:
  // Member initialisers run before the constructor's body, which already needs this descriptor.
  // With IN_NONBLOCK an empty queue makes read() fail instead of wait, and that ends the loop in
  // sawOpening().
  const int events_ = inotify_init1(IN_NONBLOCK);
};

// --- Films

// Whose one sample is the beginning of other data.
Movie filmOf(const DataRef& data) {
  const DescribedImage description;
  const Movie movie = NewMovie(0);
  const Track track = NewMovieTrack(movie, 0, 0, 0);
  const Media media = NewTrackMedia(track, 'vide', 600, data.handle, data.type);
  // The sample is the first 5 bytes of the data, which is why diary, words and inner all have five
  // letters. It lasts 10 units of a 600 scale, a sixtieth of a second. A longer word would be cut
  // off, and the searches for it would fail.
  EXPECT_EQ(AddMediaSampleReference(media, 0, 5, 10, description, 1, 0, nullptr), noErr);
  // 0x10000 is 1.0 in 16.16 fixed point, so the sample plays at normal speed.
  EXPECT_EQ(InsertMediaIntoTrack(track, 0, 0, 10, 0x10000), noErr);
  return movie;
}
// Holds the movie's atoms with its data references. The samples stay where they are, unlike in
// flattened().
std::string stored(Movie movie) {
  const OwnedHandle bytes(NewHandle(0));
  PutMovieIntoHandle(movie, bytes);
  return contentsOf(Handle{bytes});
}
// With all that the movie plays; empty when that cannot be had.
std::string flattened(Movie movie) {
  const fs::path path = scratchFolder() / "home" / "flat.mov";
  const FSSpec spec = specOf(path);
  // The movie goes into the data fork together with its samples, so one file holds everything.
  // Success is not checked here: callers judge by the bytes that were left in the file.
  const Movie flat = FlattenMovieData(movie, flattenAddMovieToDataFork, &spec, 'test', -1,
                                      createMovieFileDeleteCurFile | createMovieFileDontCreateResFile);
  if (flat) DisposeMovie(flat);
  const std::string bytes = contentsOf(path);
  fs::remove(path);
  return bytes;
}

// The samples of all tracks, as far as they can be had.
std::string seenIn(Movie movie) {
  // Reads from the media and not through the track's edits, one track after another. A null movie
  // gives an empty text, so callers can pass on whatever an opening left them.
  std::string text;
  for (std::int32_t i = 1; movie && i <= GetMovieTrackCount(movie); ++i) {
    const Media media = GetTrackMedia(GetMovieIndTrack(movie, i));
    // Films here have samples of 10 units, and two for each media are enough. A duration of 10
    // gives time 0, a duration of 20 gives 0 and 10, and a media without samples gives none.
    for (TimeValue time = 0; time < std::min(GetMediaDuration(media), 20); time += 10) {
      const OwnedHandle data(NewHandle(0));
      Size size = 0;
      // A sample that cannot be had adds nothing and fails no test here. Callers compare the text
      // with what should be reachable.
      if (GetMediaSample(media, data, 0, &size, time, nullptr, nullptr, nullptr, nullptr, 1, nullptr,
                         nullptr) == noErr)
        text += contentsOf(Handle{data});
    }
  }
  return text;
}

// The result code is dropped and the movie stays null unless the call sets it, since a refusal is
// a valid outcome. A movie that comes back belongs to the caller.
Movie open(const DataRef& film) {
  Movie movie = nullptr;
  NewMovieFromDataRef(&movie, newMovieDontAskUnresolvedDataRefs, nullptr, film.handle, film.type);
  return movie;
}
// In a new file, without the data that lies elsewhere.
std::string saved(Movie movie) {
  const fs::path path = scratchFolder() / "home" / "copy.mov";
  const DataRef file = url("file://" + path.string());
  ComponentInstance storage = nullptr;
  // The storage is made without a movie of its own, hence the last nullptr. The movie is then
  // added and written, and the storage is closed before the file is opened again.
  EXPECT_EQ(
      CreateMovieStorage(file.handle, file.type, 'test', 0,
                         createMovieFileDeleteCurFile | createMovieFileDontCreateMovie, &storage, nullptr),
      noErr);
  EXPECT_EQ(AddMovieToStorage(movie, storage), noErr);
  EXPECT_EQ(UpdateMovieInStorage(movie, storage), noErr);
  CloseMovieStorage(storage);
  const Movie copy = open(file);
  // Looks at the file in two ways: its bytes show what was written into it, and seenIn() shows
  // where its references still lead.
  const std::string all = contentsOf(path) + seenIn(copy);
  if (copy) DisposeMovie(copy);
  fs::remove(path);
  return all;
}
// All that somebody can hand on who has opened a film; the film is empty afterwards.
std::string copiesOf(Movie movie) {
  std::string all = stored(movie) + flattened(movie) + saved(movie);
  const Movie inserted = NewMovie(0);
  // Inserts, copies and cuts are separate ways to get at the contents, so each has its own result,
  // which is then stored, read, flattened and saved.
  InsertMovieSegment(movie, inserted, 0, GetMovieDuration(movie), 0);
  SetMovieSelection(movie, 0, GetMovieDuration(movie));
  // The copy has to come before the cut, which takes the whole selection out of the movie.
  const Movie copied = CopyMovieSelection(movie), cut = CutMovieSelection(movie);
  for (const Movie copy : {inserted, copied, cut}) {
    if (!copy) continue;
    all += stored(copy) + seenIn(copy) + flattened(copy) + saved(copy);
    DisposeMovie(copy);
  }
  return all;
}

// --- Roads: what stands in a film, and leads elsewhere

struct Place {  // as data, as a film, and as a text
  std::string data, film, text;
};
using Numbers = std::initializer_list<std::uint32_t>;
// The address follows its type as a C string, and the zero is part of the data. An address of 10
// characters gives 4 + 10 + 1 = 15 bytes inside the innermost atom.
std::string shortcutTo(const std::string& film) {
  return atom('moov', atom('mdra', atom('dref', bigEndian(Numbers{'url '}) + film + '\0')));
}
std::string listOf(const std::string& film) {
  // The size counts the closing zero. An address of 10 characters gives 11, and the innermost atom
  // then holds 12 + 11 = 23 bytes.
  const auto size = static_cast<std::uint32_t>(film.size() + 1);
  const std::string choice = bigEndian(Numbers{0, 'url ', size}) + film + '\0';
  return atom('moov', atom('rmra', atom('rmda', atom('rdrf', choice))));
}
// Only puts a file type atom in front. The film behind it is unchanged, so the two forms of a road
// differ in nothing else.
std::string ofOtherPrograms(const std::string& film) {
  return atom('ftyp', bigEndian(Numbers{'isom', 512, 'isom'})) + film;
}
// Each entry turns the addresses of a place into the bytes of a film that leads there. Most write
// the atoms by hand, but the last one builds a real movie and so needs a living Library.
const struct Road {
  const char* name;
  std::string (*film)(const Place& to);
} roads[] = {
    {"shortcut", [](const Place& to) { return shortcutTo(to.film); }},
    {"shortcut to a text", [](const Place& to) { return shortcutTo(to.text); }},
    {"MP4 shortcut", [](const Place& to) { return ofOtherPrograms(shortcutTo(to.film)); }},
    {"MP4 shortcut to a text", [](const Place& to) { return ofOtherPrograms(shortcutTo(to.text)); }},
    {"list", [](const Place& to) { return listOf(to.film); }},
    {"MP4 list", [](const Place& to) { return ofOtherPrograms(listOf(to.film)); }},
    {"data",
     [](const Place& to) {
       const Movie movie = filmOf(url(to.data));
       const std::string bytes = stored(movie);
       DisposeMovie(movie);
       return bytes;
     }},
};

// --- Who opens them

// As kinemo/movie_creation.h has it for films of strangers.
std::vector<KMNewMovieProperty> rules() {
  // The wishes keep a pointer to this flag and are used after the function has returned, so it
  // must be static. A plain local would leave them pointing at nothing.
  static bool isTrue = true;
  std::vector<KMNewMovieProperty> wishes;
  for (const OSType rule : {'ltol', 'ltor', 'rtla', 'site'}) wishes.push_back({'mins', rule, 1, &isTrue, 0});
  return wishes;
}
// Without rules the list is empty and the count 0, which still has to give a movie.
Movie newMovie(bool hasRules) {
  std::vector<KMNewMovieProperty> wishes = hasRules ? rules() : std::vector<KMNewMovieProperty>();
  Movie movie = nullptr;
  EXPECT_EQ(
      NewMovieFromProperties(static_cast<std::uint32_t>(wishes.size()), wishes.data(), 0, nullptr, &movie),
      noErr);
  return movie;
}

// Rules and place go into one call: five properties with rules, one without. The place is a local,
// which is enough because it outlives the call. The result code is not checked, since being
// refused is one of the expected outcomes.
Movie openAlone(const DataRef& film, bool hasRules) {
  Movie movie = nullptr;
  NewMovieDataRef place{film.type, film.handle};
  std::vector<KMNewMovieProperty> wishes = hasRules ? rules() : std::vector<KMNewMovieProperty>();
  wishes.push_back({'dloc', 'dref', sizeof place, &place, 0});
  NewMovieFromProperties(static_cast<std::uint32_t>(wishes.size()), wishes.data(), 0, nullptr, &movie);
  return movie;
}
// Takes no rules of its own: those that count were given to the movie when newMovie() made it.
Movie openInto(Movie movie, const DataRef& film) {
  NewMovieFromDataRef(&movie, newMovieInPlaceOfThis | newMovieDontAskUnresolvedDataRefs, nullptr, film.handle,
                      film.type);
  return movie;
}
// The first entry must stay the one that opens a film alone, because the big test makes its copies
// for that entry only.
const struct Way {
  const char* name;
  Movie (*open)(const DataRef& film, bool hasRules);
} ways[] = {
    {"alone", openAlone},
    {"into an empty movie",
     [](const DataRef& film, bool hasRules) { return openInto(newMovie(hasRules), film); }},
    {"into a film",
     [](const DataRef& film, bool hasRules) {
       const Movie movie = newMovie(hasRules);
       // This track has no samples, so seenIn() gets nothing from it and whatever it finds came
       // with the film.
       NewTrackMedia(NewMovieTrack(movie, 0, 0, 0), 'vide', 600, nullptr, 0);
       return openInto(movie, film);
     }},
};

}  // namespace

TEST(WhatFilmsReach, IsTheSameOnEveryRoad) {
  const Library library;
  const fs::path home = scratchFolder() / "home", pages = scratchFolder() / "pages",
                 others = scratchFolder() / "others";
  fs::create_directory(pages);
  fs::create_directory(others);
  const WebPages server(pages), other(others);
  std::string otherName = other.url("");
  // The same server under a second name, so that only the host in the address differs. The 9 is
  // the length of 127.0.0.1.
  otherName.replace(otherName.find("127.0.0.1"), 9, "localhost");

  // Each has its own word, in its name and in what it holds.
  enum Target { fileHere, sameServer, otherPort, otherServer };
  // Indexed by Target, so the rows must keep the order of that enum. The last two share folder and
  // word, as they are one server under two names.
  const struct {
    const char* word;
    fs::path folder;
    std::string address;
  } targets[] = {{"diary", home, "file://" + home.string() + "/"},
                 {"words", pages, server.url("")},
                 {"inner", others, other.url("")},
                 {"inner", others, otherName}};
  // Makes three files for each word, such as diary, diary.txt and diary.mov. The film is
  // flattened, so it holds the word itself and needs no further file.
  for (const auto& [word, folder, address] : targets) {
    write(folder / word, word);
    write(folder / (word + std::string(".txt")), word);
    const Movie film = filmOf(aliasOf(folder / word));
    write(folder / (word + std::string(".mov")), flattened(film));
    DisposeMovie(film);
  }

  // Shows whether the local target was touched. For the other server its list of requests does the
  // same.
  FileWatch diary({home / "diary", home / "diary.mov", home / "diary.txt"});

  enum Origin { onServer, here, inMemory };
  // There are twelve pairs of origin and target. Without rules eleven are allowed, all but a film
  // from the server that leads to a local file. With rules one is left: a film from the server
  // that leads to the same server.
  const auto mayReach = [](Origin origin, Target target, bool hasRules) {
    if (target == fileHere) return !hasRules && origin != onServer;
    return !hasRules || (origin == onServer && target == sameServer);
  };
  int count = 0;
  // 7 roads, 4 targets and 3 origins make 84 films. Each is opened with and without rules in 3
  // ways, which makes 504 openings.
  for (const Road& road : roads) {
    for (const Target target : {fileHere, sameServer, otherPort, otherServer}) {
      const auto& [word, folder, address] = targets[target];
      const std::string bytes = road.film({address + word, address + word + ".mov", address + word + ".txt"});
      for (const Origin origin : {onServer, here, inMemory}) {
        const std::string name = std::to_string(++count) + ".mov";  // what was loaded is kept
        write((origin == onServer ? pages : home) / name, bytes);
        OwnedHandle memory = handleOf(bytes);
        const Handle data = memory;
        // For a film in memory the reference holds the value of the handle, not the bytes of the
        // film. The bytes stay in memory, which therefore has to live until all the ways have been
        // tried.
        DataRef film{{}, 'hndl'};
        if (origin == onServer) film = url(server.url(name));
        if (origin == here) film = aliasOf(home / name);
        if (origin == inMemory) PtrToHand(&data, film.handle.out(), sizeof data);
        for (const bool hasRules : {false, true}) {
          const bool isAllowed = mayReach(origin, target, hasRules);
          for (const Way& way : ways) {
            SCOPED_TRACE(testing::Message() << road.name << " to " << address << word << " from " << origin
                                            << ", " << way.name << (hasRules ? ", with rules" : ""));
            // Both traces are taken right before the opening, so that what earlier rounds did is
            // not counted against this one.
            const std::string asked = other.requests();
            diary.sawOpening();
            const Movie movie = way.open(film, hasRules);
            // A null movie gives an empty text, so a film that is refused outright passes when the
            // target is forbidden and fails when it is allowed.
            EXPECT_EQ(seenIn(movie).find(word) != std::string::npos, isAllowed);
            // It is not enough that the word stays hidden: a forbidden target must not even be
            // asked for or opened.
            if (!isAllowed) {
              EXPECT_TRUE(other.requests() == asked);
              EXPECT_FALSE(diary.sawOpening());
            }
            if (!movie) continue;
            if (&way == ways) {
              // The word is also part of the target's address, so a copy that merely keeps a
              // reference to a forbidden target fails too. This comes last because it empties the
              // movie.
              EXPECT_EQ(copiesOf(movie).find(word) != std::string::npos, isAllowed);
            }
            DisposeMovie(movie);
          }
        }
      }
    }
  }
}

// Bytes that somebody has sent, and that a program puts into a film of its own.
TEST(WhatFilmsReach, IsTheSameForBytesThatAreAddedToAFilm) {
  const Library library;
  const fs::path home = scratchFolder() / "home", diary = home / "diary";
  write(diary, "diary");
  const Movie film = filmOf(aliasOf(diary));
  // These bytes only refer to the diary, while the flattened film next to it contains it. The two
  // kinds of bytes below thus lead to the word by data reference and by shortcut.
  const std::string data = stored(film);
  write(home / "diary.mov", flattened(film));
  DisposeMovie(film);
  // Made after the flattening, which has to open the diary itself.
  FileWatch watch({diary, home / "diary.mov"});

  // The movie is passed by value, so whatever NewMovieFromHandle stores in it stays inside the
  // lambda. The test goes on with its own movie, which must have been filled in place.
  void (*const ways[])(Handle, Movie) = {
      [](Handle bytes, Movie movie) { NewMovieFromHandle(&movie, bytes, newMovieInPlaceOfThis, nullptr); },
      [](Handle bytes, Movie movie) { PasteHandleIntoMovie(bytes, 'moov', movie, 0, nullptr); }};
  for (const std::string& bytes : {data, shortcutTo("file://" + (home / "diary.mov").string())}) {
    for (const auto add : ways) {
      for (const bool hasRules : {false, true}) {
        for (const bool isEmpty : {false, true}) {
          // Four digits tell the round: 1011 is the data reference, pasted, with rules, into an
          // empty movie.
          SCOPED_TRACE(testing::Message() << (bytes == data) << (add == ways[0]) << hasRules << isEmpty);
          const Movie movie = newMovie(hasRules);
          if (!isEmpty) NewTrackMedia(NewMovieTrack(movie, 0, 0, 0), 'vide', 600, nullptr, 0);
          watch.sawOpening();
          add(handleOf(bytes), movie);
          EXPECT_EQ(seenIn(movie), hasRules ? "" : "diary");
          // Asked after seenIn(), so that an opening which happens only when samples are read is
          // noticed too.
          EXPECT_EQ(watch.sawOpening(), !hasRules);
          DisposeMovie(movie);
        }
      }
    }
  }
}

// Its owner would lose his clip.
TEST(WhatFilmsReach, LeavesTheFilmsOwnFileAsItWas) {
  const Library library;
  const fs::path home = scratchFolder() / "home";
  const DataRef film = url("file://" + (home / "film.mov").string());
  write(home / "diary", "diary");
  write(home / "words", "words");
  const Movie words = filmOf(aliasOf(home / "words")), diary = filmOf(aliasOf(home / "diary"));
  write(home / "film.mov", flattened(words));
  // Writes to film.mov whatever name the movie was opened by, and disposes of the movie, so
  // callers must not use it afterwards.
  const auto saveInPlace = [&](Movie movie) {
    ComponentInstance storage = nullptr;
    EXPECT_EQ(OpenMovieStorage(film.handle, film.type, dataRefCanRead | dataRefCanWrite, &storage), noErr);
    EXPECT_EQ(UpdateMovieInStorage(movie, storage), noErr);
    CloseMovieStorage(storage);
    DisposeMovie(movie);
  };
  Movie movie = open(film);
  // Adds the diary behind the 10 units of words. After saving, film.mov holds words itself but
  // only refers to the diary, so it has one part that rules hide and one that they do not.
  InsertMovieSegment(diary, movie, 0, 10, 10);
  EXPECT_EQ(seenIn(movie), "wordsdiary");
  saveInPlace(movie);

  // Leaves the movie empty. The part that was cut out belongs to the caller.
  const auto cutAll = [](Movie from) {
    SetMovieSelection(from, 0, GetMovieDuration(from));
    return CutMovieSelection(from);
  };
  // Each change puts back all that it takes out, so the saved film should still play everything,
  // including what could not be seen meanwhile.
  const struct {
    const char* name;
    std::function<void(Movie)> change;
  } changes[] = {
      {"another time scale", [](Movie it) { SetMovieTimeScale(it, 1200); }},
      {"all cut and pasted",
       [&](Movie it) {
         const Movie all = cutAll(it);
         PasteMovieSelection(it, all);
         DisposeMovie(all);
       }},
      {"all cut to the clipboard",
       [&](Movie it) {
         const Movie all = cutAll(it);
         PutMovieOnScrap(all, 0);
         DisposeMovie(all);
         const Movie clip = NewMovieFromScrap(0);
         PasteMovieSelection(it, clip);
         DisposeMovie(clip);
       }},
  };
  // Three names for one file: its address, an alias, and the address of a link to it. A film must
  // be known as its own file under each of them.
  fs::create_symlink(home / "film.mov", home / "link.mov");
  const DataRef alias = aliasOf(home / "film.mov"), link = url("file://" + (home / "link.mov").string());
  // The film is not written anew between the nine rounds. Each starts from what the one before has
  // saved, so damage would also show in later rounds.
  for (const DataRef* const name : {&film, &alias, &link}) {
    for (const auto& [what, change] : changes) {
      SCOPED_TRACE(what);
      movie = openAlone(*name, true);
      EXPECT_EQ(seenIn(movie), "words");
      change(movie);
      SetMovieSelection(movie, 0, GetMovieDuration(movie));
      // copiesOf() empties what it is given, so it gets a copy. The movie itself is still needed
      // for saving.
      const Movie copy = CopyMovieSelection(movie);
      EXPECT_EQ(copiesOf(copy).find("diary"), std::string::npos);
      DisposeMovie(copy);
      saveInPlace(movie);
      // Opened without rules this time, to show that the hidden reference survived the saving.
      movie = open(film);
      EXPECT_EQ(seenIn(movie), "wordsdiary");
      DisposeMovie(movie);
    }
  }
  DisposeMovie(words);
  DisposeMovie(diary);
}

// A program that converts what people send plays and exports it under its own rules.
TEST(WhatFilmsReach, IsLeftToCopiesOfAFilm) {
  const Library library;
  const fs::path path = scratchFolder() / "home" / "film.mov";
  write(scratchFolder() / "home" / "words", "words");
  const Movie words = filmOf(aliasOf(scratchFolder() / "home" / "words"));
  write(path, flattened(words));
  DisposeMovie(words);
  // This movie only serves to get a policy object with the rules in it, which is then set for the
  // whole process.
  const Movie strict = newMovie(true);
  Owned<KMSecurityPolicy> rules;
  ASSERT_EQ(KMGetMovieProperty(strict, 'ctxt', 'cops', sizeof(KMSecurityPolicy), rules.out(), nullptr),
            noErr);
  KMSecurityPolicy policy = rules;
  ASSERT_EQ(KMSetProcessProperty('ctxt', 'cops', sizeof policy, &policy), noErr);

  // Opened after the policy was set and without rules of its own. Its sample lies in its own file,
  // so it can still be seen.
  const Movie film = open(aliasOf(path));
  ASSERT_EQ(seenIn(film), "words");
  SetMovieSelection(film, 0, GetMovieDuration(film));
  Movie part = nullptr;
  EXPECT_EQ(KMCopyMoviePart(film, nullptr, 0, GetMovieDuration(film), &part), noErr);
  PutMovieOnScrap(film, 0);
  // Each copy is a new movie whose sample lies in the file of the first. Under the rules it must
  // still reach that file, though it was not opened from there.
  for (const Movie copy : {part, NewMovieFromScrap(0), CopyMovieSelection(film)}) {
    EXPECT_EQ(seenIn(copy), "words");
    if (copy) DisposeMovie(copy);
  }
  DisposeMovie(film);
  DisposeMovie(strict);
  // Null takes the policy back, since it belongs to the process and would otherwise apply to later
  // tests as well.
  policy = nullptr;
  KMSetProcessProperty('ctxt', 'cops', sizeof policy, &policy);
}

// A server of the stranger's own can hand on to any other one that this machine reaches.
TEST(WhatFilmsReach, IsTheSameBehindRedirections) {
  const Library library;
  const fs::path home = scratchFolder() / "home";
  write(home / "inner", "inner");
  const Movie inner = filmOf(aliasOf(home / "inner"));
  Server server, other;
  other.answer("/film.mov", {flattened(inner), "video/kinemo"});
  other.answer("/text.txt", {"inner"});
  DisposeMovie(inner);
  for (const std::string path : {"/film.mov", "/text.txt"})
    server.answer(path, {"", "text/plain", 302, "Location: " + other.url(path) + "\r\n"});
  // This film and the next lead to the server they come from, which the rules allow. Only the
  // redirection leaves it, so the address in the film alone does not give the target away.
  server.answer("/shortcut.mov", {shortcutTo(server.url("/text.txt"))});
  const Movie data = filmOf(url(server.url("/text.txt")));
  server.answer("/data.mov", {stored(data)});
  DisposeMovie(data);

  // Rules come again after the round without them, so that what was loaded freely in between must
  // not turn up in a film with rules.
  for (const bool hasRules : {true, false, true}) {
    for (const char* const path : {"/film.mov", "/text.txt", "/shortcut.mov", "/data.mov"}) {
      SCOPED_TRACE(testing::Message() << path << (hasRules ? " with rules" : ""));
      const std::size_t asked = other.requests().size();
      const Movie movie = openAlone(url(server.url(path)), hasRules);
      EXPECT_EQ(seenIn(movie).find("inner") != std::string::npos, !hasRules);
      // Three of the four paths end at the same text, yet without rules each must cause a new
      // request. A text kept from an earlier path would not be enough.
      EXPECT_EQ(other.requests().size() > asked, !hasRules);
      if (movie) DisposeMovie(movie);
    }
  }
}
