/*
 * Checks that deferred actions run later, grouped by component, and that files handed to the
 * updater can be found again. Two test components write each call they get into the string calls,
 * and the tests compare it after letting the event loop run for a while. A Locator tells which
 * component is meant and which of its operations begin, do and end a group. The last test uses no
 * components: it follows an operation through the preferences instead.
 */
#include "update/deferred_actions.h"

#include <gtest/gtest.h>

#include <fstream>

#include "host/clock.h"
#include "host/events.h"
#include "host/handle_contents.h"
#include "host/launching.h"
#include "host/testing/clock.h"
#include "kinemo/library.h"
#include "kinemo/missing_software.h"
#include "tests/support/host_folder.h"
#include "update/preference_atoms.h"
#include "update/texts.h"

namespace {

// Outlives a test, so the fixture clears it. An entry is the operation with its parameter and a
// space, such as "do1 ".
std::string calls;

OSErr note(const char* what, OSType kind, Word parameter) {
  calls += what;
  if (kind == 'hndl') calls += bytesIn(parameter.to<Handle>());
  // The block begins with a size of four bytes; the character after it is noted. With no parameter
  // the name stands alone.
  if (kind == 'pntr') calls += std::string(parameter.to<const char*>() + 4, 1);
  calls += ' ';
  return noErr;
}
OSErr begin(Word, OSType kind, Word parameter) { return note("begin", kind, parameter); }
OSErr defer(Word, OSType kind, Word parameter) { return note("do", kind, parameter); }
OSErr end(Word, OSType kind, Word parameter) { return note("end", kind, parameter); }
// The numbers are those that the messages in locatorOf name.
constexpr ComponentOperation operations[] = {
    {1, receiveCall<begin>}, {2, receiveCall<defer>}, {3, receiveCall<end>}};

// The messages have to follow the head directly in memory, as the head gives the size of both
// together and the count of messages behind it.
struct Locator {
  ComponentLocator head;
  LocatorMessage messages[3];
};
Locator locatorOf(OSType subtype, std::uint32_t flags = 0) {
  return {{sizeof(Locator), flags, 0, {'defr', subtype, 0, 0, 0}, 3},
          {{'dbeg', 1}, {'defr', 2}, {'dend', 3}}};
}

class DeferredActions : public testing::Test {
 protected:
  DeferredActions() {
    EnterMovies();
    calls.clear();
    // Both have the same operations, so calls does not show which one ran; the tests tell them
    // apart by the parameters.
    for (const OSType subtype : {'one ', 'two '})
      RegisterComponent({{'defr', subtype, 'test'}, 1, "Deferred", operations, {}});
  }
  ~DeferredActions() override { ExitMovies(); }

  static OSErr add(const Locator& locator, const char* parameter, std::uint32_t flags = 0) {
    // The handle is disposed of on return, long before the action runs, so the action depends on a
    // copy of its contents.
    OwnedHandle text;
    EXPECT_EQ(makeTextHandle(parameter, text.out()), noErr);
    return KMAddDeferredAction(flags, 'cmpt', &locator, 'hndl', Handle{text});
  }

  StoppedClock clock;
};

}  // namespace

// Nothing runs after 1.9 seconds, everything after 2.1. The actions of 'one ' come together
// although that of 'two ' was added in between, and the second "1" is dropped as a repetition. The
// beginning gets the parameter of the first action, the end that of the last: begin1 and end4.
TEST_F(DeferredActions, RunTogetherForEachComponent) {
  const Locator one = locatorOf('one '), two = locatorOf('two '),
                alone = locatorOf('one ', ComponentLocator::runsAlone);
  for (const auto& [locator, parameter] :
       {std::pair(&one, "1"), {&two, "2"}, {&one, "3"}, {&one, "1"}, {&one, "4"}})
    EXPECT_EQ(add(*locator, parameter), noErr);
  RunEventLoop(1.9);
  EXPECT_EQ(calls, "");
  RunEventLoop(0.2);
  EXPECT_EQ(calls, "begin1 do1 do3 do4 end4 begin2 do2 end2 ");
  calls.clear();
  RunEventLoop(5);
  EXPECT_EQ(calls, "");

  EXPECT_EQ(add(alone, "1"), noErr);
  // Equal to the one before, but added with 1 as its flags, it runs as well. Each has its own
  // beginning and end, as the locator asks to run alone.
  EXPECT_EQ(add(alone, "1", 1), noErr);
  RunEventLoop(2.1);
  EXPECT_EQ(calls, "begin1 do1 end1 begin1 do1 end1 ");
}

TEST_F(DeferredActions, RefuseWhatSaysNothing) {
  Locator locator = locatorOf('one ');
  const struct {
    // Counts itself: four bytes of size and one of text.
    Big<std::uint32_t> size = 5;
    char text = 'x';
  } block;
  EXPECT_EQ(KMAddDeferredAction(0, 'what', &locator, 0, 0), paramErr);
  EXPECT_EQ(KMAddDeferredAction(0, 'cmpt', nullptr, 0, 0), paramErr);
  EXPECT_EQ(KMAddDeferredAction(0, 'cmpt', &locator, 'hndl', 0), paramErr);
  EXPECT_EQ(KMAddDeferredAction(0, 'cmpt', &locator, 'what', &block), paramErr);
  EXPECT_EQ(KMAddDeferredAction(0, 'cmpt', &locator, 'pntr', &block), noErr);
  // Without its first message the locator differs from the one before, so this action is not
  // joined to it: it runs on its own, as "do end ", with no beginning.
  locator.messages[0].message = 'none';
  EXPECT_EQ(KMAddDeferredAction(0, 'cmpt', &locator, 0, 0), noErr);
  locator.head.messageCount = 1000;  // more than there are
  // No component has this subtype. The action is accepted all the same and leaves nothing in
  // calls.
  locator.head.description.subtype = 'gone';
  EXPECT_EQ(KMAddDeferredAction(0, 'cmpt', &locator, 0, 0), noErr);
  RunEventLoop(2.1);
  EXPECT_EQ(calls, "beginx dox endx do end ");
}

TEST_F(DeferredActions, TheUpdaterFindsFilesAgain) {
  const auto updater = scratchFolder() / "halden/System/Library/Kinemo/Kinemo Updater.app";
  const auto path = scratchFolder() / "some.pkg";
  std::ofstream(path) << "package";
  FSSpec file;
  ASSERT_EQ(NativePathNameToFSSpec(path.c_str(), &file), noErr);
  OwnedHandle files;
  QRMemPtrToHand(&file, files.out(), sizeof file);
  const LaunchRecorder launched;
  // There is no updater yet, so the call fails, and no operation may stay behind in the
  // preferences.
  EXPECT_EQ(SendDeferredOperationToUpdaterApp('inpf', files), fnfErr);
  const auto operation = [](const PreferenceAtoms& preference) {
    return KMFindChildByID_priv(preference.container(), preference.atom(), 'run!', 1, nullptr);
  };
  EXPECT_EQ(operation(PreferenceAtoms('updt')), 0);

  // An ordinary file at the updater's path is enough, as the recorder only notes what would be
  // opened.
  std::ofstream(updater) << "updater";
  EXPECT_EQ(SendDeferredOperationToUpdaterApp('inpf', files), noErr);
  EXPECT_EQ(launched.opened, std::vector<std::string>{updater});
  // Made after the call, so that it holds what the call has stored.
  const PreferenceAtoms left('updt');
  ASSERT_NE(operation(left), 0);
  OwnedHandle found;
  EXPECT_EQ(getDeferredFiles(left.container(), operation(left), found.out()), noErr);
  EXPECT_EQ(bytesIn(found), bytesIn(files));
  // Operations of other programs have no aliases.
  KMRemoveAtom(left.container(), KMFindChildByID(left.container(), operation(left), 'alis', 1, nullptr));
  // Emptied, so that the comparison below cannot succeed with the files found before.
  found.reset();
  EXPECT_EQ(getDeferredFiles(left.container(), operation(left), found.out()), noErr);
  EXPECT_EQ(bytesIn(found), bytesIn(files));
}
