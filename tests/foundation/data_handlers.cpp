/*
 * Registers small data handler components and checks how the library chooses, opens and questions
 * them. Each handler reports the abilities it was made with, while its other functions write what
 * they receive into one shared record or answer from it. A test therefore sets up that record,
 * calls the library and reads there what arrived. The library asks the handlers what they can do
 * before it settles on one, and the record also counts open instances to show that none is left
 * over.
 */
#include <algorithm>

#include "kinemo/data_handlers.h"

#include "foundation/data_handlers.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"
#include "kinemo/library.h"
#include "kinemo/time_bases.h"
#include "kinemo/uuids.h"
#include "tests/foundation/strings.h"
#include "tests/host/files/items.h"

namespace {

// What the test handlers were given last, and what they answer.
struct {
  std::string dataRef, anchor;
  OSErr answer = noErr;
  TimeScale scale = 0;
  KMUUID uuid{};
  // Goes up with each open and down with each close, so 0 means that every instance has been
  // closed.
  int open = 0;
} last;

OSErr open(Word, ComponentInstance) {
  ++last.open;
  return noErr;
}
OSErr close(Word, ComponentInstance) {
  --last.open;
  return noErr;
}
// The abilities are part of the function itself, so handlers with different ones need no data of
// their own.
template <std::uint32_t abilities>
OSErr canUseDataRef(Word, Handle, std::uint32_t* answer) {
  *answer = abilities;
  return noErr;
}
OSErr setDataRef(Word, Handle dataRef) {
  last.dataRef = bytesOf(dataRef);
  return last.answer;
}
// Keeps the anchor and leaves the rest to setDataRef, so last.answer decides the result on both
// ways.
OSErr setDataRefWithAnchor(Word, Handle anchor, OSType, Handle dataRef) {
  last.anchor = bytesOf(anchor);
  return setDataRef({}, dataRef);
}
OSErr getDataRef(Word, Handle* dataRef) {
  return QRMemPtrToHand(last.dataRef.data(), dataRef, static_cast<Size>(last.dataRef.size()));
}
OSErr getFileName(Word, unsigned char* name) {
  // A Pascal string: the length 4 and then the four letters, five bytes in all.
  std::copy_n("\4name", 5, name);
  return noErr;
}
OSErr setTimeHints(Word, Word, std::int32_t priority, TimeScale scale, Word, std::int32_t longest) {
  EXPECT_EQ(priority, 30);
  EXPECT_EQ(longest, INT32_MAX);
  last.scale = scale;
  return noErr;
}
OSErr setProperty(Word, OSType, OSType, Word, const KMUUID* value) {
  last.uuid = *value;
  return noErr;
}

// Each set of abilities gets its own table of operations. Passing 0 as flags makes a handler that
// does not claim to be thread-safe.
template <std::uint32_t abilities>
Component registerHandler(OSType subtype, std::uint32_t flags = componentIsThreadSafe) {
  static constexpr ComponentOperation operations[] = {
      {openComponentSelector, receiveCall<open>},
      {closeComponentSelector, receiveCall<close>},
      {DataHCanUseDataRefSelector, receiveCall<canUseDataRef<abilities>>},
      {DataHSetDataRefSelector, receiveCall<setDataRef>},
      {DataHSetDataRefWithAnchorSelector, receiveCall<setDataRefWithAnchor>},
      {DataHGetDataRefSelector, receiveCall<getDataRef>},
      {DataHGetFileNameSelector, receiveCall<getFileName>},
      {DataHSetTimeHintsSelector, receiveCall<setTimeHints>},
      {KMSetComponentPropertySelector, receiveCall<setProperty>},
  };
  return RegisterComponent({{'dhlr', subtype, 'test', flags}, 1, "test", operations});
}

// Each test registers its own handlers between EnterMovies and ExitMovies and counts on finding
// none from the test before it.
class DataHandlers : public testing::Test {
 protected:
  void SetUp() override { EnterMovies(); }
  void TearDown() override { ExitMovies(); }
  const OwnedHandle ref = urlHandle("test:x");
};

constexpr std::uint32_t readsAndWritesBest =
    dataRefCanRead | dataRefReadsBest | dataRefCanWrite | dataRefWritesBest;

}  // namespace

TEST_F(DataHandlers, TheBestOneForWhatIsWantedIsChosen) {
  EXPECT_EQ(GetDataHandler(ref, 'test', dataRefCanRead), nullptr);
  EXPECT_EQ(GetMoviesError(), noDataHandler);
  const Component plain = registerHandler<dataRefCanRead>('test');
  registerHandler<dataRefCanRead>('test');
  EXPECT_EQ(GetDataHandler(ref, 'test', dataRefCanRead), plain);  // the first of two that are alike
  const Component well = registerHandler<dataRefCanRead | dataRefReadsWell>('test');
  // Being able to read well beats merely being able to read, though this handler was registered
  // last.
  EXPECT_EQ(GetDataHandler(ref, 'test', dataRefCanRead), well);
  const Component both = registerHandler<readsAndWritesBest>('test');
  const Component reader = registerHandler<dataRefCanRead | dataRefReadsWell | dataRefReadsBest>('test');
  EXPECT_EQ(GetDataHandler(ref, 'test', dataRefCanRead | 0x100), reader);
  // The reader is better at reading but cannot write, and a handler must have everything that is
  // asked for.
  EXPECT_EQ(GetDataHandler(ref, 'test', dataRefCanRead | dataRefCanWrite), both);
  EXPECT_EQ(GetMoviesError(), noErr);
  EXPECT_EQ(GetDataHandler(ref, 'test', dataRefCanWriteStream), nullptr);
  // Handlers are opened to be asked, and the search has to close them again, the chosen one too.
  EXPECT_EQ(last.open, 0);

  EXPECT_EQ(GetDataHandler(nullptr, 'test', 1), nullptr);
  EXPECT_EQ(GetMoviesError(), invalidDataRef);
  EXPECT_EQ(GetDataHandler(ref, 'test', 0), nullptr);
  EXPECT_EQ(GetMoviesError(), paramErr);
}

TEST_F(DataHandlers, ThatCannotRunHereAreToldFirst) {
  // This handler cannot use the reference, and the next one can but is not thread-safe. The error
  // has to name the second reason, as that handler would do in another thread mode.
  registerHandler<0>('test');
  registerHandler<dataRefCanRead>('test', 0);
  QRSetComponentsThreadMode(1);
  EXPECT_EQ(GetDataHandler(ref, 'test', dataRefCanRead), nullptr);
  EXPECT_EQ(GetMoviesError(), componentNotThreadSafeErr);
}

TEST_F(DataHandlers, AreOpenedWithAllThatTheyNeed) {
  registerHandler<readsAndWritesBest>('test');
  const TimeBase base = NewTimeBase();
  ASSERT_NE(base, nullptr);
  TimeRecord time;
  // The scale is read from the time base rather than written out, so the check holds for any
  // default.
  GetTimeBaseStatus(base, &time);
  KMUUID uuid{{1, 2, 3}};
  KMTimeBaseSetProperty(base, 'kmim', 'uuid', sizeof uuid, &uuid);
  OwnedInstance handler;
  EXPECT_EQ(OpenADataHandler(ref, 'test', nullptr, 0, base, dataRefCanRead, handler.out()), noErr);
  EXPECT_EQ(last.dataRef, bytesOf(ref));
  EXPECT_EQ(last.scale, time.scale);
  EXPECT_EQ(last.uuid, uuid);
  DisposeTimeBase(base);

  // The handler is one for the anchor.
  const OwnedHandle anchor = urlHandle("anchor");
  // No handler is registered for 'else', so this works only because the type of the anchor,
  // 'test', makes the choice.
  EXPECT_EQ(OpenADataHandler(ref, 'else', anchor, 'test', nullptr, dataRefCanRead, handler.out()), noErr);
  EXPECT_EQ(last.anchor, bytesOf(anchor));

  // What is missing can still be written.
  last.answer = unresolvedDataRef;
  EXPECT_EQ(OpenADataHandler(ref, 'test', nullptr, 0, nullptr, dataRefCanRead, handler.out()),
            unresolvedDataRef);
  EXPECT_EQ(ComponentInstance{handler}, nullptr);
  // The instance from the call before and the one that refused its reference are both closed by
  // now.
  EXPECT_EQ(last.open, 0);
  EXPECT_EQ(OpenADataHandler(ref, 'test', nullptr, 0, nullptr, dataRefCanWrite, handler.out()), noErr);
  EXPECT_EQ(OpenADataHandler(ref, 'none', nullptr, 0, nullptr, dataRefCanRead, handler.out()),
            noHandlerFound);
}

TEST_F(DataHandlers, AnswerForTheirDataReference) {
  const OwnedInstance handler(OpenComponent(registerHandler<readsAndWritesBest>('url ')));
  // The component is opened directly, without a reference, so the test puts one where getDataRef
  // takes its answer from.
  last.dataRef = std::string("http://h/a/b.mov") + '\0';
  Owned<MRStringRef> text;
  EXPECT_EQ(KMGetDataHandlerFullPathMRString(handler, posixPathStyle, text.out()), noErr);
  EXPECT_EQ(textOf(text), "/a/b.mov");
  OwnedHandle folder;
  OSType type = 0;
  EXPECT_EQ(KMGetDataHandlerDirectoryDataReference(handler, 0, folder.out(), &type), noErr);
  // The folder is the URL up to and including its last slash, again with a zero at the end, and it
  // keeps the type of the reference.
  EXPECT_EQ(bytesOf(folder), std::string("http://h/a/") + '\0');
  EXPECT_EQ(type, OSType{'url '});

  // A kind of reference that has no name for the library: the handler itself knows one.
  const OwnedInstance other(OpenComponent(registerHandler<readsAndWritesBest>('test')));
  // The answer comes from getFileName, although getDataRef still hands out the URL from above.
  EXPECT_EQ(KMGetDataHandlerTargetNameMRString(other, text.out()), noErr);
  EXPECT_EQ(textOf(text), "name");
}
