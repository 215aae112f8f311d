/*
 * Catches what the dump functions print and compares it with expected text. One test checks the
 * column helpers byte by byte; the other draws a frame through two codecs and looks for marks of
 * both in the printed chains and records.
 */
#include "imagesequence/dumps/dumps.h"

#include "converter.h"
#include "halves.h"
#include "imagesequence/dumps/columns.h"

namespace {

// What went to stderr follows all of stdout in the result, so the order between the two streams is
// lost.
template <typename Function>
std::string printedBy(Function function) {
  testing::internal::CaptureStdout();
  testing::internal::CaptureStderr();
  function();
  std::fflush(stdout);
  return testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr();
}

}  // namespace

TEST(Columns, EndNumbersAndCutTexts) {
  const std::string text = printedBy([] {
    // Texts end at the column given last: the hex digits at 6, #-12 at 12, then a space and five
    // characters up to 18. The next text finds no room and vanishes.
    PutUHexZTo(0xAB, 4, 6);
    PutDecTo(-12, 12);
    PutSpace();
    PutCStrTruncTo("too long", 18);
    PutCStrTruncTo("nothing", 18);
    PutOSType(0x61620163);
    PutLine();
    PutPStrTruncTo(reinterpret_cast<ConstStr255Param>("\003a\rb"), 5);
    PutCStr("|");
    PutLine();
    for (int i = 0; i < 100; ++i) PutCStr("12345");
    PutLine();
    PutMemoryLine("0123456789ab\1de");
  });
  std::string line;
  // A line holds 255 characters, 51 times 5 of the 500 that were put; the newline still follows.
  for (int i = 0; i < 51; ++i) line += "12345";
  EXPECT_EQ(text.substr(0, text.find(line)),
            "  00AB  #-12 too \xC9"
            "ab.c\na\xA5"
            "b  |\n");
  const std::size_t end = text.find(line) + line.size();
  EXPECT_EQ(text[end], '\n');
  // The string's closing zero is the sixteenth byte, shown as 00 and as a dot.
  EXPECT_NE(text.find("  3031 3233 3435 3637  3839 6162 0164 6500  0123456789ab.de.\n", end),
            std::string::npos);
}

TEST(Dumps, ShowEveryStage) {
  HalvesCodec& codec = addHalvesCodec();
  // With a codec that writes nothing but 'invt', a canvas of 32 bits needs a second codec in the
  // chain.
  codec.writesInverted = true;
  addConverter();
  const HalvesDescription description;
  const Canvas canvas;
  Sequence sequence(description, canvas.world);
  ASSERT_EQ(sequence.draw(red, blue), noErr);
  const std::string chains = printedBy(printCodecChains);
  for (const char* part : {"icm2: dumping codec chains:\n\t IDH 'half'\t[0,0,20,10]\t(32 bpp)\n",
                           "[imdc/half/test]\t\tidentityMatrixType\t\tsrcRect: [0,0,20,10]\n",
                           "\t PixMap 'invt'\t[0,0,20,10]\t(32 bpp) dst: 0x", "[imdc/invt/test]",
                           "===========================\n"}) {
    EXPECT_NE(chains.find(part), std::string::npos) << part << chains;
  }
  std::string records = printedBy(codecseq);
  EXPECT_NE(records.find("\n---------------\nChannel Descriptor at "), std::string::npos) << records;
  EXPECT_EQ(records.find("Warning"), std::string::npos) << records;
}
