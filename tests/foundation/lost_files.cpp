/*
 * Checks how an alias to a moved or deleted file is resolved: by a search, by asking the user, or
 * not at all. The fixture makes an alias to a clip, moves the clip away, and builds a movie, track
 * and media by hand around a test handler. The handler answers from refusedName and endOfData,
 * which tests set before they resolve. Key presses are queued ahead in an InputScript, as the
 * resolving call itself reads them. The last two tests do without the fixture and look at aliases
 * of open or absent files and at the list of volumes.
 */
#include "foundation/aliases.h"
#include "foundation/app_globals.h"
#include "host/clock.h"
#include "host/events.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/errors.h"
#include "kinemo/library.h"
#include "kinemo/sample_table.h"
#include "movie/records.h"
#include "tests/foundation/strings.h"
#include "tests/host/files/items.h"

namespace {

// Outlives a test, so one that depends on it sets it first.
std::string refusedName;

// A media handler that accepts every file but one.
OSErr isDataRefOK(Word, std::int16_t, Handle alias, bool* accepted) {
  Str63 name;
  GetAliasInfo(alias, 0, name);
  *accepted = textOf(name) != refusedName;
  return noErr;
}

// Where its only sample ends; 0: there is none.
std::uint32_t endOfData = 0;

// Describes one sample that starts at time 0 and fills the file from offset 0 to endOfData. A
// later time gets noSampleAtTime, which ends a walk through the samples.
OSErr getSamples(Word, Word time, Word start, Handle description, Word, Word, Word, Word,
                 SampleRefRecord* sample, std::int32_t* count) {
  if (endOfData == 0 || time.to<TimeValue>() > 0) return noSampleAtTime;
  const SampleDescription head{sizeof head, 'test', {}, 1};
  *start.to<TimeValue*>() = 0;
  *sample = {0, endOfData, 1, 1, 0};
  *count = 1;
  return QRMemPtrToXHand(&head, description, sizeof head);
}

template <typename Record>
Record** newRecord(OSType tag) {
  // Cleared, so fields that a test does not set are zero or null.
  auto* const record = reinterpret_cast<Record**>(QRMemNewHandleClear(sizeof(Record)));
  (*record)->tag = tag;
  return record;
}

// A clip that was moved into another folder after a movie's alias to it had been made.
class LostFiles : public testing::Test {
 protected:
  void SetUp() override {
    EnterMovies();
    const FSSpec clip = specOf(writeFile(home / "media" / "clip.mov"));
    // The alias must be made while the clip is at its first place. The move below is what makes it
    // stale.
    ASSERT_EQ(KMNewAlias(&clip, alias.out(), false), noErr);
    fs::create_directories(moved.parent_path());
    fs::rename(home / "media" / "clip.mov", moved);

    static constexpr ComponentOperation operations[] = {
        {MediaIsDataRefOKSelector, receiveCall<isDataRefOK>},
        {MediaGetSampleReferencesS64Selector, receiveCall<getSamples>}};
    const Component handler = RegisterComponent({{'mhlr', 'test', 'test'}, 1, "test", operations});
    movie = newRecord<MovieType>('moov');
    const Track track = newRecord<TrackType>('trak');
    media = newRecord<MediaType>('mdia');
    (*track)->movie = movie;
    (*media)->track = track;
    (*media)->handler = OpenComponent(handler);
  }
  void TearDown() override { ExitMovies(); }

  OSErr resolve(std::uint32_t movieFlags) {
    // Reset, so that changed tells about this call alone.
    changed = false;
    return DKResolveAlias(alias, nullptr, movieFlags, &changed, media, 1);
  }
  // Where the alias leads without a search.
  std::string target() {
    FSRef file;
    return FSResolveAlias(nullptr, alias, &file, nullptr) == noErr ? pathOf(file) : "(nowhere)";
  }

  // moved is built from home and has to be declared after it.
  const fs::path home = scratchFolder() / "home", moved = home / "elsewhere" / "deep" / "clip.mov";
  OwnedHandle alias;
  Movie movie = nullptr;
  Media media = nullptr;
  bool changed = false;
};

constexpr std::uint32_t noWideSearch = 0x2, doNotAsk = 0x4;

}  // namespace

TEST_F(LostFiles, AreSearchedForWidelyAndRecorded) {
  // Without the wide search the clip is not found, and the alias is left alone.
  EXPECT_EQ(resolve(noWideSearch), fnfErr);
  EXPECT_FALSE(changed);
  // The search does reach the clip now, but the media's handler turns it down, so it counts as not
  // found.
  refusedName = "clip.mov";
  EXPECT_EQ(resolve(doNotAsk), fnfErr);
  refusedName = "";
  EXPECT_EQ(resolve(doNotAsk), noErr);
  EXPECT_TRUE(changed);
  // The alias itself was updated and now leads to the new place without a search.
  EXPECT_EQ(target(), moved);
}

TEST_F(LostFiles, AreNotSearchedForOnARestrictedThread) {
  QRSetComponentsThreadMode(1);
  // Flags 0 forbid neither the wide search nor asking, and still nothing is looked for in this
  // mode.
  EXPECT_EQ(resolve(0), fnfErr);
}

TEST_F(LostFiles, KeepTheirAliasWhenItIsToStay) {
  const std::string before = bytesOf(alias);
  FSSpec file;
  // keepAlias reports the file found and sets changed, but leaves the bytes of the handle as they
  // were.
  EXPECT_EQ(
      DorvikResolveAliasWithFlags(alias, nullptr, searchAllVolumes, &file, &changed, nullptr, 0, keepAlias),
      noErr);
  EXPECT_EQ(pathOf(file), moved);
  EXPECT_TRUE(changed);
  EXPECT_EQ(bytesOf(alias), before);

  // An alias in place of the file that the search begins at.
  const FSSpec neighbour = specOf(writeFile(moved.parent_path() / "movie.mov"));
  OwnedHandle from;
  ASSERT_EQ(KMNewAlias(&neighbour, from.out(), true), noErr);
  FSRef found;
  // A nearby search needs a place to begin: without one it fails, and with an alias to a file in
  // the clip's new folder it succeeds.
  EXPECT_EQ(DorvikFSResolveAlias2(alias, nullptr, searchNearby, &found, nullptr, nullptr, 0), fnfErr);
  EXPECT_EQ(DorvikFSResolveAlias2(alias, from, searchNearby, &found, nullptr, nullptr, 0), noErr);
  EXPECT_EQ(pathOf(found), moved);
}

TEST_F(LostFiles, AreGivenUpByTheUser) {
  fs::remove(moved);
  // Must come before the script is made, since from then on there is a user to ask.
  EXPECT_EQ(resolve(0), fnfErr) << "there is nobody to ask";
  InputScript user;
  user.type(keyReturn, '\r');
  EXPECT_EQ(resolve(0), userCanceledErr);
  // The refusal is remembered in the movie, not just returned.
  EXPECT_TRUE((*movie)->references.resolveCancelled);
}

TEST_F(LostFiles, AreLocatedByTheUser) {
  const fs::path other = writeFile(home / "other" / "renamed.mov");
  setenv("HOME", other.parent_path().c_str(), 1);  // where the panel begins
  fs::remove(moved);
  InputScript user;
  const auto takeFirstFile = [&] {
    // The r is the first letter of renamed.mov, the file to pick.
    user.type(keyEscape, '\x1B').type(0, 'r').type(keyReturn, '\r').type(keyEscape, '\x1B');
  };
  refusedName = "renamed.mov";
  takeFirstFile();
  EXPECT_EQ(resolve(0), unresolvedDataRef) << "no file that the media takes";
  // refusedName still names the file, so with Option held a file is taken that the handler
  // refuses.
  user.press(keyOption);  // shows all
  takeFirstFile();
  EXPECT_EQ(resolve(0), noErr);
  EXPECT_TRUE(changed);
  EXPECT_EQ(target(), other);
  EXPECT_EQ(processRecord().lostFile, nullptr);
}

// Copies have other dates and often other names than the file that was lost.
TEST_F(LostFiles, WhatCouldBeThemIsShown) {
  AliasSearchContext lost;
  lost.media = media;
  lost.dataRefIndex = 1;
  endOfData = 100;
  // A Pascal string: the octal \10 is the length 8, which makes 9 bytes with the name.
  std::memcpy(lost.name, "\10clip.mov", 9);
  // Points to a local variable, so it is set back to null at the end of the test.
  processRecord().lostFile = &lost;
  refusedName = "refused.mov";
  // The lost data ends at 100. A name that matches without regard to case gives 1 and a size of
  // 110 gives 2, so clip.mov with 110 bytes has 3. 9999 bytes are enough but give nothing. A file
  // of 99 bytes is too short for the sample and is hidden, as are the text file and the one the
  // handler refuses.
  constexpr struct {
    const char* name;
    std::size_t size;
    bool isHidden;
    int suits;
  } cases[] = {
      {"clip.mov", 110, false, 3},  {"CLIP.MOV", 9999, false, 1},   {"renamed", 110, false, 2},
      {"short.mov", 99, true, 0},   {"other.mov", 9999, false, 0},  {"data", 9999, false, 0},
      {"notes.txt", 9999, true, 0}, {"refused.mov", 9999, true, 0},
  };
  for (const auto& c : cases) {
    const FSSpec file = specOf(writeFile(home / c.name, std::string(c.size, 'x')));
    CatalogRecord record{&file, file.volume, file.folder, {}, 0, 0};
    std::memcpy(record.name, file.name, sizeof record.name);
    EXPECT_EQ(lostFileFilter(&record), c.isHidden) << c.name;
    EXPECT_EQ(suitsAsLostFile(&record), c.suits) << c.name;
  }
  processRecord().lostFile = nullptr;
}

TEST_F(LostFiles, TheUserStopsTheSearch) {
  const StoppedClock clock;
  InputScript script;
  script.type(keyEscape, 27);
  bool quit = false;
  AliasSearchContext context;
  EXPECT_FALSE(myAliasFilter(nullptr, &quit, &context));
  EXPECT_TRUE(quit);
  // The one key press is used up, and the filter writes quit again on this call, so it goes back
  // to false.
  EXPECT_FALSE(myAliasFilter(nullptr, &quit, &context));
  EXPECT_FALSE(quit);
}

TEST(Aliases, OfFilesThatAreOpenOrToCome) {
  const fs::path path = writeFile(scratchFolder() / "open.mov");
  const FSSpec file = specOf(path), missing = specOf(scratchFolder() / "new.mov");
  std::int16_t fork = 0;
  ASSERT_EQ(FSpOpenDF(&file, openForReading, &fork), noErr);
  OwnedHandle alias;
  FSRef found;
  EXPECT_EQ(PiltAliasFromOpenFile_priv(fork, alias.out()), noErr);
  EXPECT_EQ(FSResolveAlias(nullptr, alias, &found, nullptr), noErr);
  EXPECT_EQ(pathOf(found), path);
  FSCloseFork(fork);
  // Once the fork is closed its number no longer leads to a file.
  EXPECT_NE(PiltAliasFromOpenFile_priv(fork, alias.out()), noErr);
  for (bool minimal : {false, true}) {
    // An alias can be made for a file that does not exist yet. It is resolving it that fails.
    EXPECT_EQ(KMNewAlias(&missing, alias.out(), minimal), noErr);
    EXPECT_EQ(FSResolveAlias(nullptr, alias, &found, nullptr), fnfErr);
  }
}

TEST(Volumes, AreFastOrForgotten) {
  EXPECT_TRUE(DorvikIsFastVolume_priv(bootVolume));
  EXPECT_TRUE(DorvikIsFastVolume_priv(-999));
  DorvikUnmountVolTailPatch_priv(-2);
  // The first number counts the volumes that follow the two zeros. Both entries for -2 go, the
  // count falls from 4 to 2, the others keep their order, and the handle shrinks from 14 to 10
  // bytes.
  const std::int16_t list[] = {4, 0, 0, -2, -1, -2, -3};
  ASSERT_EQ(QRMemPtrToHand(list, &processRecord().volumes, sizeof list), noErr);
  DorvikUnmountVolTailPatch_priv(-2);
  const std::int16_t rest[] = {2, 0, 0, -1, -3};
  EXPECT_EQ(bytesOf(processRecord().volumes), std::string(reinterpret_cast<const char*>(rest), sizeof rest));
}
