#include "imagecodec/codec_manager.h"

#include <gtest/gtest.h>

#include <string>

#include "kinemo/calls/progress.h"
#include "kinemo/errors.h"
#include "tests/support/usual_components.h"

TEST(CodecManager, KnowsOldProgramsByCreatorNameAndVersion) {
  const struct {
    OSType creator;
    const char* name;
    std::uint32_t version;
    bool isOld;
  } programs[] = {
      {'TBLA', "\5other", 0x06248000, true},
      {'TBLA', "\5other", 0x06248001, false},
      {'TBLA', "\5other", 0, false},
      {'????', "\014suite x demo", 0x01002000, true},
      {'????', "\014Suite X Demo", 0x01002001, false},
      {'????', "\5other", 0x01002000, false},
      {'none', "\014Suite X Demo", 1, false},
  };
  for (const auto& program : programs) {
    const auto* name = reinterpret_cast<ConstStr255Param>(program.name);
    EXPECT_EQ(isOldProgram(program.creator, name, program.version), program.isOld)
        << program.name << std::hex << program.version;
  }
}

namespace {

std::string told;
bool isCancelled = false;

OSErr opened(Word) {
  told += "open ";
  return noErr;
}
OSErr updated(Word, Fixed part, std::uint8_t* cancel) {
  told += std::to_string(part) + " ";
  *cancel = isCancelled;
  return noErr;
}
OSErr closed(Word) {
  told += "close";
  return noErr;
}

constexpr ComponentOperation progressOperations[] = {
    {ProgressOpenMessageSelector, receiveCall<opened>},
    {ProgressUpdateMessageSelector, receiveCall<updated>},
    {ProgressCloseMessageSelector, receiveCall<closed>},
};

}  // namespace

TEST(CodecManager, ShowsProgressWithTheDefaultComponent) {
  removeUsualComponents('prog');
  ICMProgressProcRecord record{nullptr, 1};
  EXPECT_EQ(SetDefaultProgressProc(&record), nullptr);
  ASSERT_EQ(record.refCon, Word());
  EXPECT_EQ(DefaultProgressProc(1, 0x8000, record.refCon), noErr);

  RegisterComponent({{'prog', 'test', 'test', 0, 0}, 1, "Progress", progressOperations, {}});
  ASSERT_EQ(SetDefaultProgressProc(&record), &record);
  EXPECT_EQ(record.procedure(0, 0, record.refCon), noErr);
  EXPECT_EQ(record.procedure(1, 0x8000, record.refCon), noErr);
  isCancelled = true;
  EXPECT_EQ(record.procedure(1, 0x9000, record.refCon), codecAborted);
  EXPECT_EQ(record.procedure(2, 0x10000, record.refCon), noErr);
  EXPECT_EQ(record.procedure(3, 0, record.refCon), noErr);
  EXPECT_EQ(told, "open 32768 36864 close");
  EXPECT_EQ(CloseComponent(record.refCon.to<ComponentInstance>()), noErr);
}
