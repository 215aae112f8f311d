/*
 * Checks that a security policy judges data by where it lies and where the film that names it
 * lies, and that opening, reading, flattening and pasting films obey it. The first tests give a
 * bare policy one property and ask it directly. The later ones write films that only name their
 * data, put them on a local web server, in the scratch home folder or in memory, and compare the
 * samples that can be read. A policy can also be set for the whole process; tests that do so set
 * it back to null before they end.
 */
#include "moviefile/security_policy.h"

#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <algorithm>
#include <fstream>

#include "foundation/data_handlers.h"
#include "host/aliases.h"
#include "host/mirel/mirel.h"
#include "host/text.h"
#include "kinemo/process_properties.h"
#include "tests/moviefile/stored_movie.h"
#include "tests/support/data_refs.h"
#include "tests/support/described_image.h"
#include "tests/support/host_folder.h"
#include "tests/support/web_pages.h"

namespace fs = std::filesystem;

namespace {

// The size passed has to fit the property: 'zone' takes four bytes, the others here one. The byte
// is cut from the value, which is enough for flags of 0 and 1.
OSErr set(KMSecurityPolicy policy, OSType property, std::uint32_t value) {
  const auto byte = static_cast<std::uint8_t>(value);
  const bool isZone = property == 'zone';
  return KMSecurityPolicySetProperty(policy, 'fbi ', property, isZone ? 4 : 1,
                                     isZone ? static_cast<const void*>(&value) : &byte);
}

}  // namespace

TEST(SecurityPolicy, DecidesByWhereThingsAre) {
  const Library library;
  const char* const here = "file:///tmp/movie.mov";
  const char* const beside = "file:///tmp/other.mov";
  const char* const site = "http://one.example/movie.mov";
  const char* const sameSite = "http://ONE.example/other.mov";
  const char* const otherSite = "http://two.example/movie.mov";
  // The bytes stand in the address itself. It does not count as local: 'rtla' keeps it from a
  // file, while 'ltol' lets a file use it.
  const char* const memory = "data:,abc";
  struct {
    OSType property;
    // A flag except for 'zone', which has several settings: the step from a local file to a site
    // passes at 0 and 1 and fails at 2 and 4.
    std::uint32_t value;
    const char *from, *to;
    bool isAllowed;
  } const cases[] = {
      {'zone', 0, here, site, true},
      {'zone', 1, site, here, false},
      {'zone', 1, here, site, true},
      {'zone', 2, here, site, false},
      {'zone', 4, here, site, false},
      {'zone', 4, here, beside, true},
      {'zone', 4, memory, site, true},
      {'rtla', 1, site, here, false},
      {'rtla', 1, memory, here, false},
      {'rtla', 1, here, beside, true},
      {'ltor', 1, here, site, false},
      {'ltor', 1, site, otherSite, true},
      {'ltol', 1, here, here, true},
      {'ltol', 1, here, beside, false},
      {'ltol', 1, site, here, true},
      {'ltol', 1, here, memory, true},
      {'site', 1, site, sameSite, true},
      {'site', 1, site, otherSite, false},
      {'site', 1, here, site, true},
      {'site', 1, site, "http://one.example:80/", true},
      {'site', 1, site, "http://one.example:8080/", false},
      {'site', 1, site, "http:///two.example/", false},
      {'site', 1, site, "http://one.example@two.example/", false},
      {'site', 1, site, "//two.example/", false},
      {'site', 1, site, "other.mov", true},
      {'ltor', 1, here, "other.mov", true},
      {'ltol', 1, here, "other.mov", false},
      {'rtla', 1, site, "other.mov", true},
  };
  for (const auto& c : cases) {
    Owned<MRTypeRef> owned;
    KMSecurityPolicy policy = nullptr;
    ASSERT_EQ(KMSecurityPolicyCreate(nullptr, &policy), noErr);
    owned.reset(policy);
    EXPECT_EQ(set(policy, c.property, c.value), noErr);
    const DataRef from = url(c.from), to = url(c.to);
    // Starts as neither of the values expected below, so a call that left it untouched would fail
    // whichever way the answer goes.
    std::int32_t status = 1;
    EXPECT_EQ(KMSecurityPolicyCanUseDataRefWithParentDataRef(policy, from.handle, from.type, to.handle,
                                                             to.type, &status),
              c.isAllowed)
        << c.from << " " << c.to;
    EXPECT_EQ(status, c.isAllowed ? 0 : -9472);
  }
}

TEST(SecurityPolicy, IsLockedWithItsMovie) {
  KMSecurityPolicy policy = nullptr;
  ASSERT_EQ(KMSecurityPolicyCreate(nullptr, &policy), noErr);
  const Owned<MRTypeRef> owned(policy);
  EXPECT_EQ(set(policy, 'site', 1), noErr);
  const KMUUID movie{{1, 2, 3}};
  // Storing this identifier is what locks the policy: 'site' could be set just before and is
  // refused just after.
  EXPECT_EQ(KMSecurityPolicySetProperty(policy, 'kmim', 'uuid', sizeof movie, &movie), noErr);
  EXPECT_EQ(set(policy, 'site', 0), propertyIsReadOnly);
  // Starts false, so the true read below proves that the value was delivered and that the refused
  // change to 0 left it alone.
  bool site = false;
  EXPECT_EQ(KMSecurityPolicyGetProperty(policy, 'fbi ', 'site', sizeof site, &site, nullptr), noErr);
  EXPECT_TRUE(site);
  EXPECT_EQ(KMSecurityPolicyGetProperty(policy, 'fbi ', 'none', sizeof site, &site, nullptr), noSuchProperty);
  // One byte is offered where four are needed. The policy is already locked, yet the answer is
  // about the size, so the size is checked before the lock.
  EXPECT_EQ(KMSecurityPolicySetProperty(policy, 'fbi ', 'zone', 1, &site), bufferTooSmall);
  const Owned<MRStringRef> text(MRCopyDescription(policy));
  char bytes[400] = {};
  MRStringGetCString(text, bytes, sizeof bytes, encodingUTF8);
  EXPECT_NE(std::string(bytes).find("x-site ok: no"), std::string::npos) << bytes;
}

// What the process forbids, no movie may do.
TEST(SecurityPolicy, OfTheProcessCountsForAll) {
  const Library library;
  KMSecurityPolicy process = nullptr;
  ASSERT_EQ(KMSecurityPolicyCreate(nullptr, &process), noErr);
  EXPECT_EQ(set(process, 'zone', 2), noErr);
  EXPECT_EQ(KMSetProcessProperty('ctxt', 'cops', sizeof process, &process), noErr);
  // The process keeps the policy alive by itself: the checks below still meet it after this
  // reference is given up.
  KMSecurityPolicyRelease(process);
  const DataRef remote = url("http://one.example/movie.mov"), local = url("file:///tmp/movie.mov");
  // With neither a policy nor a parent given, only the policy of the process can object.
  EXPECT_FALSE(KMSecurityPolicyCanUseDataRef(nullptr, remote.handle, remote.type, nullptr));
  EXPECT_TRUE(KMSecurityPolicyCanUseDataRef(nullptr, local.handle, local.type, nullptr));
  process = nullptr;
  EXPECT_EQ(KMSetProcessProperty('ctxt', 'cops', sizeof process, &process), noErr);
  EXPECT_TRUE(KMSecurityPolicyCanUseDataRef(nullptr, remote.handle, remote.type, nullptr));
}

// --- What movies name

namespace {

fs::path file(const char* name) { return scratchFolder() / "home" / name; }

void write(const fs::path& path, const std::string& bytes) { std::ofstream(path, std::ios::binary) << bytes; }

std::string bytesOf(const DataRef& dataRef) { return contentsOf(dataRef.handle); }

// Adds a track whose one sample is the beginning of other data.
void addTrack(Movie movie, const DataRef& dataRef) {
  const DescribedImage description;
  const Track track = NewMovieTrack(movie, 0, 0, 0);
  const Media media = NewTrackMedia(track, 'vide', 600, dataRef.handle, dataRef.type);
  // Takes bytes 0 to 4, the length of "words" and of "diary", with a duration of 10. seenIn steps
  // by the same 10 and so reads each sample once.
  EXPECT_EQ(AddMediaSampleReference(media, 0, 5, 10, description, 1, 0, nullptr), noErr);
  EXPECT_EQ(InsertMediaIntoTrack(track, 0, 0, 10, 0x10000), noErr);
}
std::string filmWith(const DataRef& first, const DataRef& second) {
  const Movie movie = NewMovie(0);
  addTrack(movie, first);
  addTrack(movie, second);
  const std::string bytes = written(movie);
  DisposeMovie(movie);
  return bytes;
}
std::string shortcutTo(const DataRef& film) {
  return atom('moov', atom('mdra', atom('dref', number(film.type) + bytesOf(film))));
}
std::string listOf(const DataRef& first, const DataRef& second) {
  std::string choices;
  for (const DataRef* film : {&second, &first}) {  // of equals, the last one is tried first
    const std::string bytes = bytesOf(*film);
    // The 'rdrf' atom holds flags of 0, the type, the length of the reference and the reference.
    // No condition is added, so the choices are equal and their order decides.
    choices += atom('rmda', atom('rdrf', number(0) + number(film->type) +
                                             number(static_cast<std::uint32_t>(bytes.size())) + bytes));
  }
  return atom('moov', atom('rmra', choices));
}

// The samples of all tracks; a dash for one that cannot be had.
std::string seenIn(Movie movie) {
  std::string text;
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    const Media media = GetTrackMedia(GetMovieIndTrack(movie, i));
    for (TimeValue time = 0; time < GetMediaDuration(media); time += 10) {
      const OwnedHandle data(QRMemNewHandle(0));
      Size size = 0;
      const OSErr error = GetMediaSample(media, data, 0, &size, time, nullptr, nullptr, nullptr, nullptr, 1,
                                         nullptr, nullptr);
      text += error == noErr ? contentsOf(data) : "-";
    }
  }
  return text;
}

// Returns null when the film cannot be opened and drops the error code. A given policy travels as
// a property beside the place of the data; without one the plain call is used.
Movie open(const DataRef& dataRef, KMSecurityPolicy policy = nullptr) {
  Movie movie = nullptr;
  NewMovieDataRef place{dataRef.type, dataRef.handle};
  KMNewMovieProperty wishes[] = {{'dloc', 'dref', sizeof place, &place, 0},
                                 {'ctxt', 'cops', sizeof policy, &policy, 0}};
  if (policy) {
    NewMovieFromProperties(2, wishes, 0, nullptr, &movie);
  } else {
    NewMovieFromDataRef(&movie, newMovieDontAskUnresolvedDataRefs, nullptr, dataRef.handle, dataRef.type);
  }
  return movie;
}

// What a file with all the movie's data holds.
std::string flattened(Movie movie) {
  const fs::path path = file("flat.mov");
  FSSpec spec;
  NativePathNameToFSSpec(path.c_str(), &spec);
  // Gives null when the data cannot be collected. The file is read all the same, and a missing one
  // yields an empty string, in which no text is found.
  const Movie flat = FlattenMovieData(movie, flattenAddMovieToDataFork, &spec, 'test', -1,
                                      createMovieFileDeleteCurFile | createMovieFileDontCreateResFile);
  if (flat) DisposeMovie(flat);
  std::ifstream in(path, std::ios::binary);
  std::string bytes{std::istreambuf_iterator<char>(in), {}};
  fs::remove(path);
  return bytes;
}
std::string pasted(Movie movie) {
  const Movie other = NewMovie(0);
  SetMovieSelection(movie, 0, GetMovieDuration(movie));
  const Movie copy = CopyMovieSelection(movie);
  PasteMovieSelection(other, copy);
  const std::string bytes = flattened(other);
  DisposeMovie(copy);
  DisposeMovie(other);
  return bytes;
}

}  // namespace

TEST(FilmsOfStrangers, ReadNoFilesOfTheUser) {
  const Library library;
  Component handler = nullptr;
  if (chooseDataHandler(url("http://localhost/").handle, 'url ', dataRefCanRead, &handler) != noErr) {
    GTEST_SKIP() << "built without the network";
  }
  fs::create_directory(scratchFolder() / "pages");
  const WebPages server(scratchFolder() / "pages");
  const auto page = [&](const char* name) { return url(server.url(name).c_str()); };
  write(scratchFolder() / "pages" / "words", "words");
  write(file("diary"), "diary");
  // An ordinary open of a pipe for reading waits until somebody writes to it, so a film that got
  // that far would hang the test.
  ASSERT_EQ(mkfifo(file("pipe").c_str(), 0600), 0);
  const auto urlOf = [](const char* name) { return url(("file://" + file(name).string()).c_str()); };
  write(scratchFolder() / "pages" / "public.mov", filmWith(page("words"), page("words")));
  write(file("private.mov"), filmWith(aliasOf(file("diary")), page("words")));

  enum Place { onServer, here, inMemory };
  // Keeps the handles until the test ends, because a reference of type 'hndl' holds only the
  // handle and not the bytes behind it.
  std::vector<OwnedHandle> memory;
  int count = 0;
  const auto filmAt = [&](Place place, const std::string& bytes) {
    const std::string name = "film" + std::to_string(++count) + ".mov";  // what was loaded is kept
    write(place == onServer ? scratchFolder() / "pages" / name : file("film.mov"), bytes);
    if (place == onServer) return page(name.c_str());
    if (place == here) return aliasOf(file("film.mov"));
    Handle data = nullptr;
    QRMemPtrToHand(bytes.data(), &data, static_cast<Size>(bytes.size()));
    memory.emplace_back(data);
    DataRef dataRef{{}, 'hndl'};
    QRMemPtrToHand(&data, dataRef.handle.out(), sizeof data);
    return dataRef;
  };

  // A refused sample gives a dash, a refused shortcut no film at all, and a refused first choice
  // of a list gives way to the second. Films in the home folder or in memory may read the diary,
  // those on the server only with the client's policy. The pipe is refused even to a local film.
  const struct {
    Place place;
    const char* seen;
    std::string bytes;
    bool hasOwnPolicy = false;
  } cases[] = {
      {onServer, "wordswords", filmWith(page("words"), page("words"))},
      {onServer, "-words", filmWith(urlOf("diary"), page("words"))},
      {onServer, "-words", filmWith(aliasOf(file("diary")), page("words"))},
      {onServer, "-words", filmWith(aliasOf(file("pipe")), page("words"))},
      {onServer, "wordswords", shortcutTo(page("public.mov"))},
      {onServer, "", shortcutTo(urlOf("private.mov"))},
      {onServer, "", shortcutTo(aliasOf(file("private.mov")))},
      {onServer, "wordswords", listOf(urlOf("private.mov"), page("public.mov"))},
      {onServer, "wordswords", listOf(aliasOf(file("pipe")), page("public.mov"))},
      {onServer, "diarywords", filmWith(urlOf("diary"), page("words")), true},
      {onServer, "diarywords", listOf(urlOf("private.mov"), page("public.mov")), true},
      {here, "diarywords", filmWith(urlOf("diary"), page("words"))},
      {here, "-words", filmWith(aliasOf(file("pipe")), page("words"))},
      {here, "diarywords", shortcutTo(aliasOf(file("private.mov")))},
      {here, "diarywords", listOf(urlOf("private.mov"), page("public.mov"))},
      {here, "wordswords", shortcutTo(page("public.mov"))},
      {inMemory, "diarywords", filmWith(urlOf("diary"), page("words"))},
      {inMemory, "diarywords", shortcutTo(urlOf("private.mov"))},
  };
  Owned<KMSecurityPolicy> own;  // as a client comes by one
  const Movie empty = NewMovie(0);
  // Fetches the policy that a new movie has without being given one. It is kept past the end of
  // that movie and handed to films from the server, which may then read the diary.
  ASSERT_EQ(KMGetMovieProperty(empty, 'ctxt', 'cops', sizeof(KMSecurityPolicy), own.out(), nullptr), noErr);
  ASSERT_TRUE(own);
  DisposeMovie(empty);
  for (const auto& one : cases) {
    SCOPED_TRACE(testing::Message() << &one - cases);
    const Movie movie = open(filmAt(one.place, one.bytes), one.hasOwnPolicy ? own.get() : nullptr);
    EXPECT_EQ(movie ? seenIn(movie) : "", one.seen);
    if (!movie) continue;
    // What lacks data cannot be copied whole.
    const std::string seen = one.seen;
    // Braced lists are evaluated from left to right, so both copies can use flat.mov, one after
    // the other.
    for (const std::string& copy : {flattened(movie), pasted(movie)}) {
      for (const char* text : {"diary", "words"}) {
        // "wordswords" wants words in the copy but no diary. "-words" wants neither, although
        // words could be read, because one missing sample spoils the whole copy.
        const bool isWanted = seen.find(text) != seen.npos && seen.find('-') == seen.npos;
        EXPECT_EQ(copy.find(text) != copy.npos, isWanted) << text;
      }
    }
    DisposeMovie(movie);
  }

  // The server is asked for the same, whether the user has the first film or not.
  for (const std::string& letter : {std::string("a"), std::string("b")}) {
    const std::string list = "list-" + letter, film = "film-" + letter;
    write(scratchFolder() / "pages" / film, filmWith(page("words"), page("words")));
    write(scratchFolder() / "pages" / list, listOf(urlOf("private.mov"), page(film.c_str())));
    const Movie movie = open(page(list.c_str()));
    EXPECT_EQ(seenIn(movie), "wordswords");
    DisposeMovie(movie);
    for (const std::string& name : {list, film})
      EXPECT_NE(server.requests().find("GET /" + name + ' '), std::string::npos) << name;
    // The first round ran with the private film in place, the second runs without it. If the
    // requests differed, the server could tell which files the user has.
    fs::remove(file("private.mov"));
  }

  // What the user adds himself is his own affair.
  const Movie movie = open(page("public.mov")), clip = NewMovie(0);
  // The program itself made this clip, so its diary track stays readable even after it is pasted
  // into a film from the server.
  addTrack(clip, aliasOf(file("diary")));
  SetMovieSelection(clip, 0, GetMovieDuration(clip));
  PasteMovieSelection(movie, clip);
  EXPECT_NE(seenIn(movie).find("diary"), std::string::npos);
  DisposeMovie(clip);
  DisposeMovie(movie);
}

// A program that converts what people send wants nothing but that.
TEST(SecurityPolicy, OfTheProcessCountsForMoviesWithoutOne) {
  const Library library;
  write(file("diary"), "diary");
  write(file("film.mov"), filmWith(aliasOf(file("diary")), aliasOf(file("diary"))));
  const DataRef film = aliasOf(file("film.mov"));
  KMSecurityPolicy process = nullptr;
  for (const bool isForbidden : {false, true}) {
    ASSERT_EQ(KMSecurityPolicyCreate(nullptr, &process), noErr);
    EXPECT_EQ(set(process, 'ltol', isForbidden), noErr);
    EXPECT_EQ(KMSetProcessProperty('ctxt', 'cops', sizeof process, &process), noErr);
    KMSecurityPolicyRelease(process);
    const Movie movie = open(film);
    // The helper drops the error, so only the missing movie shows here; NewMovieFromFile below
    // also tells the reason.
    EXPECT_EQ(movie != nullptr, !isForbidden);
    if (movie) DisposeMovie(movie);

    FSSpec spec;
    std::int16_t fork = 0;
    Movie fromFile = nullptr;
    NativePathNameToFSSpec(file("film.mov").c_str(), &spec);
    // Opening the file works under both policies; it is making a movie from it that is refused.
    ASSERT_EQ(OpenMovieFile(&spec, &fork, openForReading), noErr);
    EXPECT_EQ(NewMovieFromFile(&fromFile, fork, nullptr, nullptr, 0, nullptr),
              isForbidden ? refusedByPolicy : noErr);
    if (fromFile) DisposeMovie(fromFile);
    CloseMovieFile(fork);
  }
  // The policy belongs to the process and would otherwise outlast this test.
  process = nullptr;
  KMSetProcessProperty('ctxt', 'cops', sizeof process, &process);
}
