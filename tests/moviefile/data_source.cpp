/*
 * Tests a source that hands the bytes behind a data reference to one procedure and tells another
 * when it has reached the end. A test makes a source, calls KMDataSourceTask until it says that it
 * has finished, and looks at what the procedures wrote into a Received. Most bytes come from files
 * behind aliases. One test registers a data handler whose reads stay open in the global request
 * until the test answers them, so it can answer late, twice, or after the source is gone. The last
 * test sets a policy for the whole process and has to take it back.
 */
#include "kinemo/data_source.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <thread>
#include <vector>

#include "host/aliases.h"
#include "host/system.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/data_handlers.h"
#include "moviefile/security_policy.h"
#include "tests/moviefile/stored_movie.h"
#include "tests/support/host_folder.h"

namespace {

struct Received {
  std::string pieces;  // their sizes
  std::string bytes;
  int ends = 0;
};
// Three calls with 1000, 1000 and 500 bytes leave "1000 1000 500 " in pieces. A call with no bytes
// is noted as "0 ", but the pointer is not looked at then.
void takePiece(Word refCon, Word tag, std::uint32_t count, const void* bytes) {
  auto& received = *refCon.to<Received*>();
  EXPECT_EQ(tag.to<std::int32_t>(), 7);
  received.pieces += std::to_string(count) + ' ';
  if (count) received.bytes.append(static_cast<const char*>(bytes), count);
}
void takeEnd(Word refCon, Word) { ++refCon.to<Received*>()->ends; }

// A handler whose answers the test gives.
struct {
  char* bytes;
  DataHCompletionUPP completion;
  Word refCon;
  // Grows with each read, so a test can tell whether the source has asked for another piece.
  int count = 0;
  // Works on a copy of the request too, which lets a test repeat an old answer after a newer read
  // has taken its place here.
  void answer(OSErr error = noErr) const { completion(bytes, refCon, error); }
} request;

OSErr canUse(Word, Handle, std::uint32_t* flags) {
  *flags = dataRefCanRead;
  return noErr;
}
OSErr accept(Word, Handle) { return noErr; }
OSErr openForRead(Word) { return noErr; }
// Reports success while the buffer is still unfilled; the bytes count as there once answer() runs.
// The new count is worked out from the old request before that is overwritten.
OSErr readLater(Word, char* bytes, Size, const std::int64_t*, DataHCompletionUPP completion, Word refCon) {
  request = {bytes, completion, refCon, request.count + 1};
  return noErr;
}
// Calls the completion before it returns, so the source gets this answer while it is still inside
// its own call. Eight bytes in pieces of four make two reads.
OSErr getSizeAtOnce(Word, std::int64_t* size, DataHCompletionUPP completion, Word refCon) {
  *size = 8;
  if (completion) completion(size, refCon, noErr);
  return noErr;
}
constexpr ComponentOperation lateHandler[] = {{DataHCanUseDataRefSelector, receiveCall<canUse>},
                                              {DataHSetDataRefSelector, receiveCall<accept>},
                                              {DataHOpenForReadSelector, receiveCall<openForRead>},
                                              {DataHReadAsyncSelector, receiveCall<readLater>},
                                              {DataHGetFileSizeAsyncSelector, receiveCall<getSizeAtOnce>}};

}  // namespace

// A piece size of 0 means one piece for all. 2000 bytes in pieces of 1000 end without an empty
// piece, while an empty file still brings one piece of 0 bytes.
TEST(DataSource, BringsAllInPieces) {
  const Library library;
  const struct {
    std::size_t size;
    std::uint32_t pieceSize;
    const char* pieces;
  } cases[] = {
      {2500, 0, "2500 "}, {2500, 1000, "1000 1000 500 "}, {2000, 1000, "1000 1000 "}, {500, 1000, "500 "},
      {0, 0, "0 "},
  };
  for (const auto& one : cases) {
    for (std::uint32_t flags : {std::uint32_t{0}, std::uint32_t{dataSourceAvoidsReadAsync}}) {
      std::string bytes(one.size, ' ');
      // The pattern repeats after 256 bytes, of which 1000 is no multiple, so pieces in the wrong
      // order or from the wrong place would show.
      for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(i * 7);
      const std::string path = (scratchFolder() / "source").string();
      // The stream is a temporary and closes at the end of the line, so the file is complete
      // before anyone reads it.
      std::ofstream(path, std::ios::binary) << bytes;
      FSSpec file;
      OwnedHandle alias;
      NativePathNameToFSSpec(path.c_str(), &file);
      NewAliasMinimal(&file, alias.out());

      KMDataSource source = nullptr;
      Received received;
      ASSERT_EQ(KMDataSourceNewWithFlags(&source, 7, one.pieceSize, 'alis', alias, &received, takePiece,
                                         takeEnd, flags),
                noErr);
      bool finished = false;
      // The limit of 20 turns a source that never ends into a failure instead of a hang.
      for (int i = 0; i < 20 && !finished; ++i) EXPECT_EQ(KMDataSourceTask(source, &finished), noErr);
      EXPECT_TRUE(finished);
      EXPECT_EQ(received.pieces, one.pieces) << flags;
      EXPECT_EQ(received.bytes, bytes);
      EXPECT_EQ(received.ends, 1);
      EXPECT_EQ(KMDataSourceDispose(source), noErr);
    }
  }
}

TEST(DataSource, GoesWhileItsProceduresRun) {
  const Library library;
  const std::string path = (scratchFolder() / "source").string();
  std::ofstream(path, std::ios::binary) << std::string(2500, 'a');
  FSSpec file;
  OwnedHandle alias;
  NativePathNameToFSSpec(path.c_str(), &file);
  NewAliasMinimal(&file, alias.out());
  // These are static because the lambdas must become plain procedure pointers, which cannot
  // capture anything.
  static KMDataSource source = nullptr;
  static int calls = 0;
  constexpr auto endAtPiece = [](Word, Word, std::uint32_t, const void*) {
    ++calls;
    KMDataSourceDispose(source);
  };
  constexpr auto endAtEnd = [](Word, Word) {
    ++calls;
    KMDataSourceDispose(source);
  };
  for (const bool isAtEnd : {false, true}) {
    calls = 0;
    // The plus makes a pointer of the lambda, without which it would have no common type with
    // nullptr.
    ASSERT_EQ(KMDataSourceNew(&source, 7, 1000, 'alis', alias, 0, isAtEnd ? nullptr : +endAtPiece,
                              isAtEnd ? +endAtEnd : nullptr),
              noErr);
    bool finished = false;
    for (int i = 0; i < 20 && !finished; ++i) EXPECT_EQ(KMDataSourceTask(source, &finished), noErr);
    EXPECT_TRUE(finished);
    // Three pieces would come from 2500 bytes, but the first call already disposes of the source,
    // and no other may follow.
    EXPECT_EQ(calls, 1);
  }
}

TEST(DataSource, TakesEachAnswerOnceAndNoneWhenItIsGone) {
  const Library library;
  const Component handler =
      RegisterComponent({{'dhlr', 'late', 'test', componentIsThreadSafe, 0}, 1, "", lateHandler, {}});
  const OwnedHandle dataRef(QRMemNewHandle(1));
  KMDataSource source = nullptr;
  Received received;
  bool finished = false;
  ASSERT_EQ(KMDataSourceNew(&source, 7, 4, 'late', dataRef, &received, takePiece, takeEnd), noErr);
  EXPECT_EQ(KMDataSourceTask(source, &finished), noErr);
  ASSERT_EQ(request.count, 1);
  // The second read overwrites request, so the first is kept to be answered twice.
  const auto first = request;
  std::memcpy(request.bytes, "once", 4);
  // The answer comes from another thread, and join makes sure that it is there before the next
  // task looks for it.
  std::thread([&] { first.answer(); }).join();
  EXPECT_EQ(KMDataSourceTask(source, &finished), noErr);
  ASSERT_EQ(request.count, 2);
  // By now the second read is waiting, and this repeated answer must not be taken for its own.
  first.answer();
  EXPECT_EQ(KMDataSourceTask(source, &finished), noErr);
  EXPECT_EQ(received.bytes, "once") << "the second piece is not there yet";
  KMDataSourceDispose(source);
  // One of so many new sources can lie in memory where the old one lay, and would then receive the
  // late answer if that were matched by address alone.
  std::vector<KMDataSource> others(100);
  for (KMDataSource& other : others)
    KMDataSourceNew(&other, 7, 4, 'late', dataRef, &received, takePiece, takeEnd);
  request.answer(eofErr);
  for (KMDataSource other : others) {
    EXPECT_EQ(KMDataSourceTask(other, &finished), noErr);
    EXPECT_FALSE(finished);
    KMDataSourceDispose(other);
  }
  UnregisterComponent(handler);
}

TEST(DataSource, ObeysThePolicyOfTheProcess) {
  const Library library;
  KMSecurityPolicy policy = nullptr, none = nullptr;
  EXPECT_EQ(KMSecurityPolicyCreate(nullptr, &policy), noErr);
  const std::uint32_t noLocalData = 1;
  EXPECT_EQ(KMSecurityPolicySetProperty(policy, 'fbi ', 'zone', sizeof noLocalData, &noLocalData), noErr);
  KMSetProcessProperty('ctxt', 'cops', sizeof policy, &policy);
  for (const bool isURL : {false, true}) {
    OwnedHandle dataRef;
    FSSpec file;
    NativePathNameToFSSpec("/etc/passwd", &file);
    // Some keys are longer than a line.
    const std::string url = "file://anna:" + std::string(2000, 'k') + "@localhost/etc/passwd?to=ben@home";
    if (isURL) {
      // The zero at the end of the string is stored as well.
      PtrToHand(url.c_str(), dataRef.out(), static_cast<Size>(url.size()) + 1);
    } else {
      NewAliasMinimal(&file, dataRef.out());
    }
    KMDataSource source = nullptr;
    Received received;
    ASSERT_EQ(KMDataSourceNew(&source, 7, 0, isURL ? 'url ' : 'alis', dataRef, &received, takePiece, takeEnd),
              noErr);
    bool finished = false;
    const LogRecorder log;
    // The refusal is repeated by the second call, but the log gets one line for both.
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(KMDataSourceTask(source, &finished), refusedByPolicy);
      EXPECT_TRUE(finished);
    }
    ASSERT_EQ(log.lines().size(), 1u);
    const std::string told = log.lines()[0].text;
    // What stands between the slashes and the host is left out of the log, however long it is,
    // while the @ in the query stays.
    EXPECT_TRUE(!isURL || told.ends_with(" file://localhost/etc/passwd?to=ben@home")) << told;
    EXPECT_TRUE(std::ranges::none_of(told, [](unsigned char c) { return c < ' '; })) << told;
    EXPECT_EQ(received.ends, 0);
    KMDataSourceDispose(source);
  }
  // The policy belongs to the process and would bind the tests that follow, so it is replaced by
  // none before it is released.
  KMSetProcessProperty('ctxt', 'cops', sizeof none, &none);
  KMSecurityPolicyRelease(policy);
}
