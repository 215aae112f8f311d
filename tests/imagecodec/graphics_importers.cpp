/*
 * Checks how an importer is chosen for a data reference. The fixture registers small test
 * components whose calls are the functions below; they differ in subtype, flags and what they
 * answer when asked to validate. Each case builds a reference with a name, a MIME type and a file
 * type, runs the lookup and compares the subtype of the component that was opened. No image is
 * decoded: the four-byte data handle only has to exist.
 */
#include "kinemo/graphics_importers.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "foundation/atoms.h"
#include "host/memory.h"
#include "kinemo/calls/graphics_importer.h"
#include "kinemo/kinemo.h"

namespace {

// A data reference to this text, with a name and what else is known of it.
OwnedHandle referenceTo(Handle data, std::string_view name, std::string_view mimeType = {}, OSType type = 0) {
  std::string bytes(reinterpret_cast<const char*>(&data), sizeof data);
  const auto addText = [&](std::string_view text) {
    // The length has to fit in one byte, so texts may have at most 255 characters.
    bytes += static_cast<char>(text.size());
    bytes += text;
  };
  const auto addHead = [&](std::size_t size, OSType kind) {
    const Big<std::uint32_t> head[] = {static_cast<std::uint32_t>(8 + size), kind};
    bytes.append(reinterpret_cast<const char*>(head), sizeof head);
  };
  addText(name);
  if (!mimeType.empty()) {
    addHead(1 + mimeType.size(), 'mime');
    addText(mimeType);
  }
  if (type != 0) {
    addHead(4, 'ftyp');
    const Big<OSType> code = type;
    bytes.append(reinterpret_cast<const char*>(&code), sizeof code);
  }
  Handle reference = nullptr;
  EXPECT_EQ(QRMemPtrToHand(bytes.data(), &reference, static_cast<Size>(bytes.size())), noErr);
  return OwnedHandle(reference);
}

// What importers say about the data.
OSErr setDataReference(Word, Handle reference, OSType) {
  return GetHandleSize(reference) > 0 ? noErr : paramErr;
}
// Leaves the flag as it was. That is enough for a component found by type, extension or MIME type,
// but not for one that is tried on its data alone: the cases expect 'LAST' there and not 'SLOW'.
OSErr takeAnything(Word, std::uint8_t*) { return noErr; }
OSErr takeNothing(Word, std::uint8_t* valid) {
  *valid = 0;
  return noErr;
}
OSErr takeAtLast(Word, std::uint8_t* valid) {
  *valid = 1;
  return noErr;
}
// Sends the lookup on to a new reference named "circle.loop", whose extension leads back to the
// component that gave it. The lookup has to notice this and stop by itself.
OSErr pointToItself(Word, Handle* other, OSType* type) {
  *other = nullptr;
  OwnedHandle data(QRMemNewHandleClear(4));
  *other = referenceTo(data, "circle.loop").release();
  data.release();  // lives as long as the test
  *type = 'hndl';
  return noErr;
}

template <auto validate>
constexpr ComponentOperation operations[] = {
    {GraphicsImportSetDataReferenceSelector, receiveCall<setDataReference>},
    {GraphicsImportValidateSelector, receiveCall<validate>}};
constexpr ComponentOperation circle[] = {
    {GraphicsImportSetDataReferenceSelector, receiveCall<setDataReference>},
    {GraphicsImportValidateSelector, receiveCall<takeAnything>},
    {GraphicsImportGetAliasedDataReferenceSelector, receiveCall<pointToItself>}};

// Builds the list a component uses to declare the MIME type and the comma-separated extensions it
// handles. The bytes are copied into the string because the container goes away on return.
std::string declarations() {
  OwnedContainer list;
  KMNewAtomContainer(list.out());
  constexpr std::string_view type = "image/x-test", extensions = "picture,tst";
  KMInsertChild(list, rootAtom, 'mime', 1, 0, type.size(), type.data(), nullptr);
  KMInsertChild(list, rootAtom, 'ext ', 1, 0, extensions.size(), extensions.data(), nullptr);
  const Handle handle = KMAtomContainer{list};
  return {*handle, static_cast<std::size_t>(GetHandleSize(handle))};
}

class GraphicsImporterLookup : public ::testing::Test {
 protected:
  GraphicsImporterLookup() {
    constexpr std::uint32_t byExtension = 0x1000, declares = 0x4000, byData = 0x200;
    const std::string list = declarations();
    const ComponentResource mime[] = {{'mime', 1, list}};
    // The calls are taken as a reference to the array, which keeps its length: two entries for
    // most components, three for the circle.
    const auto add = [](OSType subtype, std::uint32_t flags, auto& calls,
                        std::span<const ComponentResource> resources = {}) {
      RegisterComponent(
          {{'grip', subtype, 'test', flags | componentIsThreadSafe, 0}, 1, "", calls, resources});
    };
    add('TYPE', 0, operations<takeAnything>);
    add('EXT ', byExtension, operations<takeAnything>);
    add('BAD ', byExtension, operations<takeNothing>);
    add('LOOP', byExtension, circle);
    add('MIME', declares, operations<takeAnything>, mime);
    add('SLOW', byData, operations<takeAnything>);  // says nothing about what it gets
    add('LAST', byData, operations<takeAtLast>);
  }

  // The subtype of what was found, or the error.
  std::int64_t find(Handle reference, std::uint32_t flags) {
    OwnedInstance importer;
    const OSErr error = GetGraphicsImporterForDataRefWithFlags(reference, 'hndl', importer.out(), flags);
    EXPECT_EQ(error == noErr, ComponentInstance{importer} != nullptr);
    if (error != noErr) return error;
    ComponentDescription description{};
    GetComponentInfo(ComponentInstance{importer}, &description, nullptr);
    return description.subtype;
  }

  const OwnedHandle data_{QRMemNewHandleClear(4)};
};

}  // namespace

TEST_F(GraphicsImporterLookup, GoesFromTheTypeToTheData) {
  // The order shown is file type, extension, MIME type, declared extensions, then trying
  // components on the data. Extensions start at the last dot and ignore case, so "a.tar.Ext" finds
  // 'EXT '. withoutExtension skips only the match by subtype: "a.TST" is still found through the
  // declared list. "ext" has no dot and "image/x-tes" is only part of a type, so both come to
  // nothing. A refusal, as by 'BAD ', moves the search on, while the circle ends it with
  // noHandlerFound.
  const struct {
    const char *name, *mimeType;
    OSType type;
    std::uint32_t flags;
    std::int64_t found;
  } cases[] = {
      {"a.ext", "image/x-test", 'TYPE', 0, 'TYPE'},
      {"a.ext", "image/x-test", 'TYPE', withoutFileType, 'EXT '},
      {"a.tar.Ext", "image/x-test", 0, 0, 'EXT '},
      {"a.ext", "IMAGE/X-TEST", 0, withoutExtension, 'MIME'},
      {"a.picture", "", 0, 0, 'MIME'},
      {"a.TST", "", 0, withoutExtension, 'MIME'},
      {"a.bad", "", 0, 0, 'LAST'},
      {"ext", "image/x-tes", 0, 0, 'LAST'},
      {"a.ext", "image/x-test", 0, withoutExtension | withoutMIMEType, 'LAST'},
      {"a.bad", "", 0, withoutTryingAll, noHandlerFound},
      {"a.loop", "", 0, 0, noHandlerFound},
  };
  for (const auto& one : cases) {
    const OwnedHandle reference = referenceTo(data_, one.name, one.mimeType, one.type);
    EXPECT_EQ(find(reference, one.flags), one.found) << one.name << " " << one.flags;
  }
}

TEST_F(GraphicsImporterLookup, RefusesWhatIsNotThere) {
  // Starts as a pointer that is not null, so that the check below proves the call cleared it.
  auto* importer = Word(1).to<ComponentInstance>();
  EXPECT_EQ(GetGraphicsImporterForDataRef(nullptr, 'hndl', &importer), paramErr);
  EXPECT_EQ(importer, nullptr);
  // The name's length byte says 64, one more than the 63 characters such a name has room for.
  FSSpec file{0, 0, {64}};
  EXPECT_EQ(GetGraphicsImporterForFile(&file, &importer), paramErr);
}
