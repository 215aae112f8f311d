// The data handlers for files, for URLs of files and for memory, through the library's choice.
#include "kinemo/data_handlers.h"

#include <cstring>
#include <vector>

#include "kinemo/callbacks.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"
#include "kinemo/library.h"
#include "tests/foundation/strings.h"
#include "tests/host/files/items.h"

namespace {

// The length is passed beside the characters and counts bytes of the native path, not letters.
OwnedHandle aliasOf(const fs::path& path) {
  OwnedHandle alias;
  EXPECT_EQ(KMNewDataReferenceFromFullPath(path.c_str(), static_cast<std::uint32_t>(path.native().size()),
                                           posixPathStyle, 0, alias.out(), nullptr),
            noErr);
  return alias;
}
// Joins the path as it stands and escapes nothing, so a name with a space must arrive with %20
// already in it.
OwnedHandle urlOf(const fs::path& path) { return urlHandle(("file://" + path.string()).c_str()); }

// A result other than the expected one is recorded but does not stop the test, so a caller that
// cannot go on without a handler has to check for null itself.
OwnedInstance openHandler(Handle ref, OSType type, std::uint32_t wanted = dataRefCanRead | dataRefCanWrite,
                          OSErr expected = noErr) {
  OwnedInstance handler;
  EXPECT_EQ(OpenADataHandler(ref, type, nullptr, 0, nullptr, wanted, handler.out()), expected);
  return handler;
}

// Asks for the size and then reads everything from offset 0 in one request. Without a completion
// the request is finished on return, so the bytes can be used at once. The question marks would
// show up in a comparison if the handler left some bytes unfilled.
std::string readAll(ComponentInstance handler) {
  std::int64_t size = 0;
  const std::int64_t start = 0;
  EXPECT_EQ(DataHGetFileSize64(handler, &size), noErr);
  std::string bytes(static_cast<std::size_t>(size), '?');
  EXPECT_EQ(DataHScheduleData64(handler, bytes.data(), &start, size, 0, nullptr, nullptr), noErr);
  return bytes;
}

// The three kinds with the same ten bytes.
class EachDataHandler : public testing::TestWithParam<OSType> {
 protected:
  void SetUp() override {
    EnterMovies();
    // The space in the name makes the URL kind prove that it decodes %20, since its reference
    // spells the same file as my%20data.
    path = writeFile(scratchFolder() / "my data", "0123456789");
    memory = handleOf("0123456789");
    // A memory reference consists of the bytes of the handle, not of the ten bytes it leads to.
    // The fixture must therefore keep the memory alive for as long as the handler is open.
    const Handle inner = memory;
    ref = GetParam() == 'alis'   ? aliasOf(path)
          : GetParam() == 'url ' ? urlOf(scratchFolder() / "my%20data")
                                 : handleOf({reinterpret_cast<const char*>(&inner), sizeof inner});
    handler = openHandler(ref, GetParam());
    // A fatal failure during setup keeps the test body from running, so the tests can use the
    // handler without checking it.
    ASSERT_NE(ComponentInstance{handler}, nullptr);
  }
  void TearDown() override {
    // Closes the handler while the library is still entered. The handles it refers to are members
    // and go later, with the fixture.
    handler.reset();
    ExitMovies();
  }
  fs::path path;
  OwnedHandle memory, ref;
  OwnedInstance handler;
};

INSTANTIATE_TEST_SUITE_P(Kinds, EachDataHandler, testing::Values('alis', 'url ', 'hndl'),
                         [](const auto& kind) -> std::string {
                           // The codes cannot serve as test names themselves, because 'url '
                           // contains a space.
                           return kind.param == 'alis' ? "File" : kind.param == 'url ' ? "URL" : "Memory";
                         });

struct Completion {
  Word request, refCon;
  OSErr result;
};
std::vector<Completion> completions;
void complete(Word request, Word refCon, OSErr result) { completions.push_back({request, refCon, result}); }

}  // namespace

TEST_P(EachDataHandler, ReadsAndWritesAnywhere) {
  char bytes[4] = {};
  // Without a completion the read is done on return. Offset 3 with four bytes gives 3456; offset 8
  // would need bytes up to 12 of ten, which is an end-of-file error, while a negative offset is a
  // wrong parameter.
  EXPECT_EQ(DataHScheduleData(handler, bytes, 3, 4, 0, nullptr, nullptr), noErr);
  EXPECT_EQ(std::string(bytes, 4), "3456");
  EXPECT_EQ(DataHScheduleData(handler, bytes, 8, 4, 0, nullptr, nullptr), eofErr);
  EXPECT_EQ(DataHScheduleData(handler, bytes, -1, 4, 0, nullptr, nullptr), paramErr);

  ASSERT_EQ(DataHOpenForWrite(handler), noErr);
  // Offset 9 is the last byte: the a replaces the 9 and the b makes the data one byte longer,
  // eleven in all.
  EXPECT_EQ(DataHWrite(handler, "ab", 9, 2, nullptr, 0), noErr);
  EXPECT_EQ(readAll(handler), "012345678ab");
  const std::int64_t behind = 12, size = 5;
  // Byte 11 was never written, so the gap before offset 12 must read as zero. The expected string
  // needs its length of 13 because it would otherwise end at that zero.
  EXPECT_EQ(DataHWrite64(handler, "c", &behind, 1, nullptr, 0), noErr);
  EXPECT_EQ(readAll(handler), std::string("012345678ab\0c", 13));
  EXPECT_EQ(DataHSetFileSize64(handler, &size), noErr);
  std::int32_t available = 0;
  EXPECT_EQ(DataHGetAvailableFileSize(handler, &available), noErr);
  EXPECT_EQ(available, 5);

  const OwnedHandle target = handleOf("......");
  // The first offset belongs to the target and the second to the data: bytes 2 to 4, which are
  // 234, land at places 1 to 3 of the target. The data now has five bytes, so this reads exactly
  // up to its end.
  EXPECT_EQ(DataHGetData(handler, target, 1, 2, 3), noErr);
  EXPECT_EQ(bytesOf(target), ".234..");
  // Three bytes from place 4 would need seven, and the target has six. It is not enlarged to fit;
  // the call is refused.
  EXPECT_EQ(DataHGetData(handler, target, 4, 0, 3), paramErr);
  EXPECT_EQ(DataHCloseForWrite(handler), noErr);
}

TEST_P(EachDataHandler, FinishesRequestsWhenItIsTasked) {
  char bytes[4] = "...";
  // The first read takes bytes 1 to 3. The second would run from 9 to 12 of ten bytes, so it is
  // accepted when it is made and its error arrives through the completion.
  const std::int64_t start = 1, end = 9;
  std::int64_t size = 0;
  EXPECT_EQ(DataHReadAsync(handler, bytes, 3, &start, complete, 7), noErr);
  EXPECT_EQ(DataHReadAsync(handler, bytes + 3, 3, &end, complete, 8), noErr);
  EXPECT_EQ(DataHGetFileSizeAsync(handler, &size, complete, 9), noErr);
  // Making a request must not call back, even though the data is at hand. Completions come from
  // DataHTask, which settles all three in the order they were made.
  EXPECT_TRUE(completions.empty());
  EXPECT_EQ(DataHTask(handler), noErr);
  ASSERT_EQ(completions.size(), 3u);
  // The completion recognises a read by the address of its buffer, and gets the refCon of the
  // request beside it.
  EXPECT_EQ(completions[0].request, Word(bytes));
  EXPECT_EQ(completions[0].refCon, Word(7));
  EXPECT_EQ(completions[0].result, noErr);
  EXPECT_EQ(std::string(bytes, 3), "123");
  EXPECT_EQ(completions[1].result, eofErr);
  EXPECT_EQ(size, 10);
  // A finished request is forgotten, so tasking again reports nothing twice.
  DataHTask(handler);
  EXPECT_EQ(completions.size(), 3u);
}

// The first completion closes the handler while DataHTask is still at work inside it and two more
// requests wait. Those two must be dropped without a call, and DataHTask must still return.
TEST_P(EachDataHandler, SaysNothingMoreWhenACompletionClosesIt) {
  struct Client {
    OwnedInstance& handler;
    int calls;
  } client{handler, 0};
  // A plain procedure cannot capture, so the owner of the handler and the counter travel through
  // refCon.
  const DataHCompletionUPP close = [](Word, Word refCon, OSErr) {
    auto& own = *refCon.to<Client*>();
    ++own.calls;
    own.handler.reset();
  };
  char byte = 0;
  const std::int64_t start = 0;
  for (int i = 0; i < 3; ++i) EXPECT_EQ(DataHReadAsync(handler, &byte, 1, &start, close, &client), noErr);
  DataHTask(handler);
  EXPECT_EQ(client.calls, 1);
}

TEST_P(EachDataHandler, KnowsItsDataReference) {
  OwnedHandle copy;
  EXPECT_EQ(DataHGetDataRef(handler, copy.out()), noErr);
  EXPECT_EQ(bytesOf(copy), bytesOf(ref));
  bool isSame = false;
  EXPECT_EQ(DataHCompareDataRef(handler, ref, &isSame), noErr);
  EXPECT_TRUE(isSame);
  writeFile(scratchFolder() / "other");
  // For the memory kind, the other reference leads to a different handle. Being a valid reference
  // of the same kind is not enough to count as the same data.
  const Handle inner = copy;
  const OwnedHandle other = GetParam() == 'alis' ? aliasOf(scratchFolder() / "other")
                            : GetParam() == 'url '
                                ? urlOf(scratchFolder() / "other")
                                : handleOf({reinterpret_cast<const char*>(&inner), sizeof inner});
  EXPECT_EQ(DataHCompareDataRef(handler, other, &isSame), noErr);
  EXPECT_FALSE(isSame);
  // Starts as true so that the call has to write its answer for the check below to pass.
  bool isChanged = true;
  EXPECT_EQ(DataHResolveDataRef(handler, ref, &isChanged, true), noErr);
  EXPECT_FALSE(isChanged);
  std::uint32_t flags = 0;
  EXPECT_EQ(DataHGetInfoFlags(handler, &flags), noErr);
  EXPECT_EQ(flags, 1u);
  EXPECT_TRUE(notImplemented(DataHGetMovie(handler, nullptr, nullptr)));
}

namespace {

class FileHandler : public testing::TestWithParam<OSType> {
 protected:
  void SetUp() override { EnterMovies(); }
  void TearDown() override { ExitMovies(); }
  OwnedHandle refOf(const fs::path& path) { return GetParam() == 'alis' ? aliasOf(path) : urlOf(path); }
  // Setup does not create this file. A test that needs it writes it first, and the others begin
  // with a name that is still free.
  const fs::path path = scratchFolder() / "clip.mov";
};
INSTANTIATE_TEST_SUITE_P(Kinds, FileHandler, testing::Values('alis', 'url '),
                         [](const auto& kind) { return kind.param == 'alis' ? "File" : "URL"; });

}  // namespace

TEST_P(FileHandler, MakesAndDeletesFiles) {
  // A missing file cannot be opened for reading alone. With writing wanted as well the handler
  // opens, because it may be there to create the file, but opening for writing still fails until
  // that has happened.
  openHandler(refOf(path), GetParam(), dataRefCanRead, unresolvedDataRef);
  const OwnedInstance handler = openHandler(refOf(path), GetParam());
  EXPECT_EQ(DataHOpenForWrite(handler), fnfErr);
  EXPECT_EQ(DataHCreateFile(handler, 'KNPL', false), noErr);
  EXPECT_EQ(DataHSetHaldenOSFileType(handler, 'MooV'), noErr);
  OSType type = 0;
  EXPECT_EQ(DataHGetHaldenOSFileType(handler, &type), noErr);
  EXPECT_EQ(type, OSType{'MooV'});

  // Two handlers write to the same file.
  const OwnedInstance second = openHandler(refOf(path), GetParam());
  ASSERT_EQ(DataHOpenForWrite(handler), noErr);
  ASSERT_EQ(DataHOpenForWrite(second), noErr);
  std::int64_t place = -1;
  EXPECT_EQ(DataHAppend64(handler, "abc", &place, 3), noErr);
  // The append reports where its three bytes begin, so place + 1 is the b. The first handler is
  // closed before the second one reads aBc, so each must see what the other wrote.
  EXPECT_EQ(DataHWrite(second, "B", static_cast<Size>(place) + 1, 1, nullptr, 0), noErr);
  EXPECT_EQ(DataHCloseForWrite(handler), noErr);
  EXPECT_EQ(readAll(second).substr(static_cast<std::size_t>(place)), "aBc");

  // Behind a movie, media data begins with atoms of its own.
  EXPECT_EQ(DataHSetMovieUsageFlags(second, 1), noErr);
  EXPECT_EQ(DataHAppend64(second, "d", nullptr, 1), noErr);
  const std::string all = readAll(second);
  // The end is 17 bytes: a wide atom of 8, an mdat header of 8 and the d. The size of zero in the
  // mdat header means that the atom reaches to the end of the file, so later appends need no new
  // size.
  EXPECT_EQ(all.substr(all.size() - 17), std::string("\0\0\0\10wide\0\0\0\0mdatd", 17));

  // With false, an existing file is kept as it is and the call still succeeds. With true, it is
  // emptied.
  EXPECT_EQ(DataHCreateFile(second, 'KNPL', false), noErr);
  EXPECT_EQ(readAll(second), all);
  EXPECT_EQ(DataHCreateFileWithFlags(second, 'KNPL', true, 1), noErr);
  EXPECT_EQ(fs::file_size(path), 0u);
  EXPECT_EQ(DataHDeleteFile(second), noErr);
  EXPECT_FALSE(fs::exists(path));
  // The handler outlives its file, and a second deletion reports the missing file.
  EXPECT_EQ(DataHDeleteFile(second), fnfErr);
}

TEST_P(FileHandler, SavesSafely) {
  writeFile(path, "old");
  const OwnedInstance handler = openHandler(refOf(path), GetParam());
  std::uint32_t abilities = 0;
  EXPECT_EQ(KMGetComponentProperty(handler, 'dhlr', 'volf', sizeof abilities, &abilities, nullptr), noErr);
  EXPECT_EQ(abilities, 0x32u);
  OwnedHandle temporary;
  // Turns the handler to a temporary reference, which DataHGetDataRef then returns in place of the
  // one it was opened with. A second handler does the writing there, so the old file stays whole
  // until the exchange.
  EXPECT_EQ(DataHUseTemporaryDataRef(handler, 2), noErr);
  EXPECT_EQ(DataHGetDataRef(handler, temporary.out()), noErr);
  OSType type = 0;

  const OwnedInstance writer = openHandler(temporary, GetParam());
  ASSERT_EQ(DataHCreateFile(writer, 'KNPL', false), noErr);
  DataHSetHaldenOSFileType(writer, 'MooV');
  ASSERT_EQ(DataHOpenForWrite(writer), noErr);
  EXPECT_EQ(DataHWrite(writer, "new", 0, 3, nullptr, 0), noErr);
  // The two files trade contents. The path then has the new bytes together with the type set on
  // the temporary file, while the writer keeps its own name and finds the old bytes under it.
  EXPECT_EQ(DataHExchangeFiles(writer, refOf(path)), noErr);
  EXPECT_EQ(contentsOf(path), "new");
  EXPECT_EQ(readAll(writer), "old");
  EXPECT_EQ(DataHGetHaldenOSFileType(openHandler(refOf(path), GetParam()), &type), noErr);
  EXPECT_EQ(type, OSType{'MooV'});

  // A name that is free is taken, another one is not.
  EXPECT_EQ(DataHRenameFile(writer, refOf(path)), dupFNErr);
  // The handler follows its file to the new name: it still reads the old bytes, and the deletion
  // below removes the moved file and leaves the one at the path alone.
  EXPECT_EQ(DataHRenameFile(writer, refOf(scratchFolder() / "moved")), noErr);
  EXPECT_EQ(readAll(writer), "old");
  EXPECT_EQ(contentsOf(scratchFolder() / "moved"), "old");
  EXPECT_EQ(DataHDeleteFile(writer), noErr);
  EXPECT_EQ(contentsOf(path), "new");
}

TEST_P(FileHandler, ReadsRelativeReferences) {
  writeFile(path);
  const fs::path neighbour = writeFile(scratchFolder() / "a b.mov", "neighbour");
  OwnedInstance handler;
  // Has neither scheme nor folder, so it is looked up beside the base reference, which may be an
  // alias or a URL. The contents show that the neighbour was opened and not the base.
  const OwnedHandle relative = urlHandle("a%20b.mov");
  EXPECT_EQ(
      OpenADataHandler(relative, 'url ', refOf(path), GetParam(), nullptr, dataRefCanRead, handler.out()),
      noErr);
  EXPECT_EQ(readAll(handler), "neighbour");
  OwnedHandle url;
  EXPECT_EQ(DataHGetDataRefAsType(handler, 'url ', url.out()), noErr);
  // Asked for as a URL, the reference comes back absolute, with the space escaped again and a
  // closing zero byte that counts towards the size of the handle.
  EXPECT_EQ(bytesOf(url), "file://" + scratchFolder().string() + "/a%20b.mov" + '\0');
  EXPECT_EQ(OpenADataHandler(aliasOf(neighbour), 'alis', refOf(path), GetParam(), nullptr, dataRefCanRead,
                             handler.out()),
            noErr);
  EXPECT_EQ(readAll(handler), "neighbour");
  Str255 name;
  EXPECT_EQ(DataHGetFileName(handler, name), noErr);
  // The file name, in contrast, is the plain one with its space.
  EXPECT_EQ(textOf(name), "a b.mov");
}

TEST(URLHandler, IsForFilesOnly) {
  EnterMovies();
  EXPECT_EQ(GetDataHandler(urlHandle("ftp://h/a.mov"), 'url ', dataRefCanRead), nullptr);
  EXPECT_EQ(GetMoviesError(), noDataHandler);
}

TEST(MemoryHandler, KeepsMediaDataInAtoms) {
  EnterMovies();
  const OwnedHandle data = handleOf("");
  const Handle inner = data;
  // Behind the handle come the name, led by its length, and two atoms of 12 bytes each: size, type
  // and four bytes of contents. The contents of mime are themselves a length of 3 and a/b. The
  // explicit 24 keeps the zero bytes in the string.
  const std::string reference = std::string(reinterpret_cast<const char*>(&inner), sizeof inner) + "\4clip" +
                                std::string("\0\0\0\14ftypMooV\0\0\0\14mime\3a/b", 24);
  const OwnedInstance handler = openHandler(handleOf(reference), 'hndl');
  Str255 text;
  EXPECT_EQ(DataHGetFileName(handler, text), noErr);
  EXPECT_EQ(textOf(text), "clip");
  EXPECT_EQ(DataHGetMIMEType(handler, text), noErr);
  EXPECT_EQ(textOf(text), "a/b");
  OSType type = 0;
  EXPECT_EQ(DataHGetHaldenOSFileType(handler, &type), noErr);
  EXPECT_EQ(type, OSType{'MooV'});

  const OwnedHandle samples = handleOf("12345");
  std::int32_t place = 0;
  // Takes three bytes from offset 1 of the samples, 234. They land at 48, behind a filled mdat
  // atom of 32 bytes, a wide atom of 8 and a new mdat header of 8.
  EXPECT_EQ(DataHPutData(handler, samples, 1, &place, 3), noErr);
  EXPECT_EQ(place, 48);
  // Offset 3 plus three bytes passes the end of the five samples. The next append lands at 51,
  // directly behind 234, so the refused one left nothing behind.
  EXPECT_EQ(DataHPutData(handler, samples, 3, &place, 3), paramErr);
  EXPECT_EQ(DataHPutData(handler, samples, 0, &place, 1), noErr);
  EXPECT_EQ(place, 51);
  EXPECT_EQ(bytesOf(data), std::string("\0\0\0\40mdat", 8) + "ftypftypftypftypftypftyp" +
                               std::string("\0\0\0\10wide\0\0\0\0mdat2341", 20));
  EXPECT_EQ(DataHSetMovieUsageFlags(handler, 1), noErr);
  EXPECT_EQ(DataHPutData(handler, samples, 0, &place, 1), noErr);
  // The data ended at 52. Setting the flags makes the next append begin with a fresh wide atom and
  // mdat header, 16 bytes, before its own byte.
  EXPECT_EQ(place, 52 + 16);
}

TEST(MemoryHandler, TrustsNoAddress) {
  EnterMovies();
  OwnedHandle gone = handleOf("x");
  const OwnedHandle there = handleOf("y");
  const Handle inner = there;
  char* const block = *there;
  // The candidates are a handle that is released before it is tried, an address one byte into a
  // handle, the block that a handle points to, an arbitrary number and zero. Following one of them
  // could crash, so the library has to recognise a handle before it reads through it.
  for (const std::uintptr_t address :
       {reinterpret_cast<std::uintptr_t>(Handle{gone}), reinterpret_cast<std::uintptr_t>(inner) + 1,
        reinterpret_cast<std::uintptr_t>(block), std::uintptr_t{0x1234}, std::uintptr_t{0}}) {
    // The list was filled while this handle still existed, so its first entry is now the address
    // of a released one. In later rounds there is nothing left to release.
    gone.reset();
    const OwnedHandle ref = handleOf({reinterpret_cast<const char*>(&address), sizeof address});
    EXPECT_EQ(GetDataHandler(ref, 'hndl', dataRefCanRead), nullptr);
  }
}
