#include "foundation/atoms.h"
#include "foundation/preferences.h"
#include "host/events.h"
#include "host/memory.h"
#include "host/testing/input.h"
#include "kinemo/calls/streaming.h"
#include "tests/streaming/conductor.h"
#include "tests/support/host_folder.h"

TEST(PresentationProperties, AreTheirsOrTheConductors) {
  TestConductor conductor;
  const TestPresentation presentation(conductor);
  KMSStream stream = 0;
  KMSPresNewStream(presentation, 'vide', "x", 1, 0, &stream);
  conductor.take();
  Fixed width = 0, height = 0;
  EXPECT_EQ(KMSPresSetDimensions(presentation, 0, 10, 20), noErr);
  EXPECT_EQ(KMSPresSetDimensions(0, stream, 30, 40), noErr);
  EXPECT_EQ(KMSPresGetDimensions(presentation, 0, &width, &height), noErr);
  EXPECT_EQ(conductor.take(), "size,10,20 size,30,40 ");
  EXPECT_EQ(width, 10);
  EXPECT_EQ(height, 20);
  EXPECT_EQ(KMSPresGetDimensions(0, stream, &width, &height), noErr);
  EXPECT_EQ(width, 77);
  EXPECT_EQ(KMSPresGetDimensions(presentation, stream + 1000, &width, &height), paramErr);
  EXPECT_EQ(KMSPresGetDimensions(0, 0, &width, &height), paramErr);

  Fixed rate = 0;
  conductor.answer = -9;
  EXPECT_EQ(KMSPresSetPreferredRate(presentation, 0x20000, 0), -9);
  conductor.answer = noErr;
  EXPECT_EQ(KMSPresGetPreferredRate(presentation, &rate), noErr);
  EXPECT_EQ(rate, 0x10000) << "the conductor refused the new one";

  std::uint32_t flags = 0;
  EXPECT_EQ(KMSPresSetFlags(presentation, 0xFF, 0x11), noErr);
  EXPECT_EQ(KMSPresGetFlags(presentation, &flags), noErr);
  EXPECT_EQ(flags, kmsReceives | 0x11);

  RgnHandle region = NewRgn(), clip = nullptr;
  SetRectRgn(region, 1, 2, 3, 4);
  KMSPresSetClip(presentation, 0, region);
  EXPECT_EQ(KMSPresGetClip(presentation, 0, &clip), noErr);
  EXPECT_NE(clip, region);
  EXPECT_TRUE(clip && EqualRgn(clip, region));
  DisposeRgn(region);
  DisposeRgn(clip);
}

TEST(PresentationProperties, Information) {
  TestConductor conductor;
  const OwnedHandle edits(QRMemNewHandleClear(4));
  conductor.params.editList = edits;
  const TestPresentation presentation(conductor);
  KMSStream stream = 0;
  KMSPresNewStream(presentation, 'vide', "x", 1, 0, &stream);
  conductor.take();
  Handle found = nullptr;
  std::uint8_t bytes[8];
  EXPECT_EQ(KMSPresGetInfo(presentation, 0, 'elst', &found), noErr);
  EXPECT_EQ(QRMemGetHandleSize(found), 4);
  EXPECT_NE(found, Handle{edits});
  EXPECT_EQ(KMSPresGetInfo(presentation, stream, 'elst', &found), paramErr);
  EXPECT_EQ(KMSPresGetInfo(presentation, 0, 'mstd', bytes), noErr);
  EXPECT_EQ(KMSPresGetInfo(presentation, 0, 'iatm', &found), noErr);
  EXPECT_EQ(found, nullptr) << "it was made from other data";
  EXPECT_EQ(conductor.take(), "");
  EXPECT_EQ(KMSPresGetInfo(presentation, 0, 'else', bytes), noErr);
  EXPECT_EQ(KMSPresSetInfo(presentation, 0, 'elst', nullptr), noErr);
  EXPECT_EQ(KMSPresGetInfo(presentation, 0, 'elst', &found), noErr);
  EXPECT_EQ(found, nullptr);
  EXPECT_EQ(conductor.take(), "info?else infoelst ");
}

TEST(PresentationLogs, AreKeptWhenTheUserWantsThem) {
  TestConductor conductor;
  const TestPresentation presentation(conductor);
  conductor.take();
  KMSPresSetInfo(presentation, 0, 'logi', nullptr);
  EXPECT_EQ(conductor.take(), "infologi ");
  OwnedContainer preference;
  EXPECT_EQ(KMNewAtomContainer_priv(preference.out()), noErr);
  EXPECT_EQ(KMInsertChild_priv(preference, rootAtom, 'pklg', 1, 0, 4, "\0\0\0\1", nullptr), noErr);
  ASSERT_EQ(SetKinemoPreference_priv('pklg', preference), noErr);
  KMSPresSetInfo(presentation, 0, 'logi', nullptr);
  EXPECT_EQ(conductor.take(), "infologi infologi ") << "it gets the log first";
  EXPECT_EQ(KMSetAtomData_priv(preference, KMFindChildByID_priv(preference, rootAtom, 'pklg', 1, nullptr), 4,
                               "\0\0\0\0"),
            noErr);
  ASSERT_EQ(SetKinemoPreference_priv('pklg', preference), noErr);
  KMSPresSetInfo(presentation, 0, 'logi', nullptr);
  EXPECT_EQ(conductor.take(), "infologi ") << "the user wants no more";
}

namespace {

std::string exported;
OSErr exportIt(Word, KMAtomContainer, KMSExportParams* params) {
  const FSSpec* const file = static_cast<const FSSpec*>(params->destination);
  exported = file ? std::string(reinterpret_cast<const char*>(file->name + 1), file->name[0]) : "(no file)";
  params->result = 5;
  params->ownToo = 6;
  return noErr;
}
constexpr ComponentOperation exporterOperations[] = {{KMSExporterExportSelector, receiveCall<exportIt>}};

}  // namespace

TEST(PresentationExport, AsksTheUserWhereTo) {
  TestConductor conductor;
  const TestPresentation presentation(conductor);
  const Component exporter = RegisterComponent({{'sept', 'sdp ', 'test'}, 1, "", exporterOperations, {}});
  const Component noExporter = RegisterComponent({{'test', 'sdp ', 'test'}, 1, "", exporterOperations, {}});
  EXPECT_EQ(KMSPresExport(presentation, 0, nullptr), noErr) << "the user gave up";
  EXPECT_EQ(exported, "");

  setenv("HOME", scratchFolder().c_str(), 1);  // where the panel begins
  InputScript user;
  const auto accept = [&] { user.type(keyReturn, '\r'); };
  KMSExportParams params{};
  EXPECT_EQ(KMSPresExport(presentation, 0, &params), paramErr) << "no version";
  params.version = 1;
  params.exporter = noExporter;
  EXPECT_EQ(KMSPresExport(presentation, 0, &params), paramErr);
  params.exporter = exporter;
  EXPECT_EQ(KMSPresExport(presentation, 0, &params), noErr);
  EXPECT_EQ(exported, "(no file)");
  EXPECT_EQ(params.result, Word(5));
  EXPECT_EQ(params.ownToo, Word(6));
  FSSpec nameless{};
  params.flags = KMSExportParams::asksUser;
  params.destinationType = 'fspc';
  params.destination = &nameless;
  accept();
  EXPECT_EQ(KMSPresExport(presentation, 0, &params), noErr);
  EXPECT_EQ(exported, "foo.sdp");
  EXPECT_EQ(params.destination, &nameless) << "the caller's own";
  exported = "";
  accept();
  EXPECT_EQ(KMSPresExport(presentation, 0, nullptr), noErr);
  EXPECT_EQ(exported, "foo.sdp");
  UnregisterComponent(exporter);
  UnregisterComponent(noExporter);
}
