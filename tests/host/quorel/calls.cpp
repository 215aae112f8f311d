/*
 * Follows a call to a component from the caller's arguments to the plug-in's function and back.
 * callComponent packs its arguments into a block, the registry picks the operation for the block's
 * selector, and receiveCall unpacks the parameters for an ordinary function. keepBlock is an
 * operation without receiveCall and leaves the raw bytes in lastBlock, which the next call
 * overwrites. The other tests cover answers that no operation gives itself: errors for exceptions,
 * unknown selectors and closed instances.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <new>
#include <stdexcept>
#include <string>

#include "host/components.h"
#include "host/system.h"

namespace {

std::string lastBlock;  // without the instance

// parameterBytes does not count the instance, so the copy ends before it. The answer -50 is a mark
// that the call came through to here.
ComponentResult keepBlock(ComponentCallBlock* block, Word) {
  lastBlock.assign(reinterpret_cast<const char*>(block), sizeof *block + block->parameterBytes);
  return -50;
}

constexpr ComponentOperation keeping[] = {{3, keepBlock},  {4, keepBlock},   {2, keepBlock},
                                          {40, keepBlock}, {265, keepBlock}, {-13, keepBlock}};

}  // namespace

TEST(ComponentCalls, BlocksHaveTheLayoutThatWasLaidDown) {
  const OwnedInstance i(OpenComponent(RegisterComponent({{'bloc'}, 1, "", keeping})));
  const Word p = 0x12345678;
  struct Case {
    ComponentResult result;
    std::string block, bytes;
  };
  using std::string_literals::operator""s;
  // Initializers in braces are evaluated from left to right, so each lastBlock is copied right
  // after its own call. Parameters lie in reverse order, and one-byte values fill two bytes: for
  // selector 40 with the arguments 3 and p, six bytes follow the head, first p and then 3.
  const Case cases[] = {
      {callComponent<3>(i), lastBlock, "\0\0\0\3"s},
      {callComponent<2, std::int16_t>(i, 0x1234), lastBlock, "\0\2\0\2\x12\x34"s},
      {callComponent<3, bool>(i, true), lastBlock, "\0\2\0\3\1\0"s},
      {callComponent<4, std::uint8_t, std::uint8_t>(i, 1, 0), lastBlock, "\0\4\0\4\0\0\1\0"s},
      {callComponent<40, std::int16_t, Word>(i, 3, p), lastBlock, "\0\6\0\x28\x12\x34\x56\x78\0\3"s},
      {callComponent<265, float, float>(i, 1.0f, 0.5f), lastBlock, "\0\x08\1\x09\x3F\0\0\0\x3F\x80\0\0"s},
      {callComponent<-13, Word, Word, Word, Word>(i, 1, 2, 3, p), lastBlock,
       "\0\x10\xFF\xF3\x12\x34\x56\x78\0\0\0\3\0\0\0\2\0\0\0\1"s},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(c.result, -50);
    // The byte strings hold for four-byte words with the big end first; on other machines just the
    // answer is compared.
    if (sizeof(void*) == 4 && std::endian::native == std::endian::big) {
      EXPECT_EQ(c.block, c.bytes);
    }
  }
}

TEST(ComponentCalls, EveryKindOfParameterArrivesUnpacked) {
  // Sender and receiver agree in widths, not in types: -3 leaves as an unsigned byte, 253, and is
  // read as -3 again. Returning h sends a whole pointer back through ComponentResult.
  const auto all = [](Word, std::int8_t a, bool b, std::uint16_t c, float d, std::uint32_t e, OSErr f, Word g,
                      const char* h, OSType i) {
    EXPECT_TRUE(a == -3 && b && c == 0xFFFE && d == -1.5f && e == 0xFFFFFFFFu && f == -50 && g == Word(-1));
    EXPECT_EQ(i, 'moov');
    return h;
  };
  static constexpr ComponentOperation operations[] = {{-30000, receiveCall<all>}};
  const OwnedInstance i(OpenComponent(RegisterComponent({{'para'}, 1, "", operations})));
  const char* text = "text";
  const ComponentResult result =
      callComponent<-30000, std::uint8_t, std::uint8_t, std::int16_t, float, Word, std::int16_t, Word, Word,
                    Word>(i, -3, 1, -2, -1.5f, 0xFFFFFFFFu, -50, -1, text, Big<OSType>('moov'));
  EXPECT_EQ(Word(result), Word(text));
  // Other widths than the function names.
  EXPECT_EQ((callComponent<-30000, Word>(i, 1)), paramErr);
}

// A plug-in's author hears what was wrong, and the programs that use it go on.
TEST(ComponentCalls, AnswerAnErrorForAnExceptionOfThePlugIn) {
  // fail lies behind receiveCall and needMemory directly in the table, so exceptions have to be
  // caught on both ways.
  const auto fail = [](Word) -> OSErr { throw std::out_of_range("no such row"); };
  const auto needMemory = [](ComponentCallBlock*, Word) -> ComponentResult { throw std::bad_alloc(); };
  static constexpr ComponentOperation operations[] = {{1, receiveCall<fail>}, {2, needMemory}};
  const Component component = RegisterComponent({{'thro'}, 1, "Rows", operations});
  const LogRecorder log;
  for (int frame = 0; frame < 3; ++frame) {
    const OwnedInstance i(OpenComponent(component));
    EXPECT_EQ(callComponent<1>(i), paramErr);
    EXPECT_EQ(callComponent<2>(i), memFullErr);
  }
  EXPECT_TRUE(log.contains("no such row"));
  // Three failures with the same message, on three instances, leave one line, and the lack of
  // memory adds none.
  EXPECT_EQ(log.lines().size(), 1u);

  static constexpr ComponentOperation opening[] = {{openComponentSelector, receiveCall<fail>}};
  ComponentInstance instance = nullptr;
  EXPECT_EQ(OpenAComponent(RegisterComponent({{'thro'}, 1, "Closed", opening}), &instance), paramErr);
  EXPECT_EQ(instance, nullptr);
}

TEST(ComponentCalls, TheRegistryAnswersForInstancesAndSelectorsThatAreNotThere) {
  const Component component = RegisterComponent({{'miss'}, 0x12, "", keeping});
  ComponentInstance i = OpenComponent(component);
  EXPECT_EQ(callComponent<77>(i), static_cast<std::int32_t>(0x80008002));
  EXPECT_TRUE(notImplemented(callComponent<77>(i)));
  // An OSErr holds just the lower 16 bits, 0x8002, and the answer must still be recognised by
  // them.
  EXPECT_TRUE(notImplemented(static_cast<std::int16_t>(callComponent<77>(i))));
  EXPECT_TRUE(CallComponentCanDo(i, 265));
  EXPECT_FALSE(CallComponentCanDo(i, 77));
  // The table has no operation for -4: the registry itself answers with the registered version.
  EXPECT_EQ(callComponent<-4>(i), 0x12);
  EXPECT_EQ(CloseComponent(i), noErr);

  // The number of a closed instance stays out of date when its place is taken again.
  for (int n = 0; n < 40000; ++n) {
    // Each round closes its instance again, so that the next one can take the place.
    const OwnedInstance next(OpenComponent(component));
    ASSERT_TRUE(next && next != i);
  }
  EXPECT_EQ(callComponent<3>(i), static_cast<std::int32_t>(0x80008001));
  EXPECT_EQ(callComponent<3>(nullptr), static_cast<std::int32_t>(0x80008001));
  EXPECT_FALSE(CallComponentCanDo(i, 3));
}
