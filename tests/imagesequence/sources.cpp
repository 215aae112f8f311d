/*
 * Covers what travels beside the frames of a sequence: data sources that clients attach, memory
 * that codecs lend, and fields to be combined. A source starts with the client's data and
 * description, and calling its convert function, as a codec would, replaces both until new data
 * arrives. The memory tests register a codec that keeps the callback it was given, so that the
 * test can later announce that the memory is gone. Its counters run on through the whole test, so
 * each expected figure depends on the steps before it. The same table of operations then serves as
 * the compressor for the field sequence.
 */
#include <thread>
#include <vector>

#include "halves.h"
#include "imagecodec/image_descriptions.h"
#include "kinemo/single_images.h"

namespace {

// What a codec does that wants a source's data in another form.
OSErr convert(ImageSequenceDataSource* source, ImageDescriptionHandle wanted) {
  // The function and its reference come out of the source itself, so whoever installed them, the
  // sequence or the client, is the one that answers.
  return static_cast<OSErr>(source->convert(source->convertRefCon, 0, wanted, {}, {}, {}, {}, {}));
}

std::uint32_t pixelOf(const ImageSequenceDataSource* source, int index) {
  // The index counts pixels from the start of the data and knows nothing of row bytes, so it is
  // used within the first row only.
  return static_cast<const Big<std::uint32_t>*>(source->data)[index];
}

}  // namespace

TEST(DataSources, AreFoundByTypeAndNumber) {
  addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas;
  ImageSequenceDataSource *first = nullptr, *second = nullptr, *found = nullptr;
  {
    Sequence sequence(description, canvas.world);
    // A source needs a type, so 0 is refused.
    EXPECT_EQ(CDSequenceNewDataSource(sequence, &first, 0, 1, description, nullptr, nullptr), paramErr);
    ASSERT_EQ(CDSequenceNewDataSource(sequence, &first, 'back', 1, description, nullptr, nullptr), noErr);
    ASSERT_EQ(CDSequenceNewDataSource(sequence, &second, 'back', 2, description, nullptr, nullptr), noErr);
    EXPECT_EQ(CDSequenceGetDataSource(sequence, &found, 'back', 1), noErr);
    EXPECT_EQ(found, first);
    EXPECT_EQ(CDSequenceDisposeDataSource(first), noErr);
    // A source that was disposed of is recognised as gone, so a second call fails instead of
    // freeing it twice.
    EXPECT_EQ(CDSequenceDisposeDataSource(first), paramErr);
    // Finding nothing is not an error: the call succeeds and sets the pointer to null, so callers
    // must look at the pointer.
    EXPECT_EQ(CDSequenceGetDataSource(sequence, &found, 'back', 1), noErr);
    EXPECT_EQ(found, nullptr);
    // With the first source gone, the list begins at the second.
    EXPECT_EQ(sequence.info<ImageSequenceDataSource*>('srcl'), second);
  }
  // The sequence ended with the block above and took its sources along, so the old pointer is
  // turned down.
  EXPECT_EQ(CDSequenceSetSourceData(second, nullptr, 0), paramErr);
}

// Whoever looks for a source meets those of the other threads.
TEST(DataSourceThreads, ComeAndGo) {
  const TestDescription description('raw ', 8, 8, 32);
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i) {
    // Each thread has its own canvas and sequences and shares just the description. Three threads
    // with 300 turns each make 900 sequences, whose sources come and go while the others are
    // looking for theirs.
    threads.emplace_back([&] {
      const Canvas canvas;
      for (int turn = 0; turn < 300; ++turn) {
        Sequence sequence(description, canvas.world);
        ImageSequenceDataSource *first = nullptr, *second = nullptr;
        CDSequenceNewDataSource(sequence, &first, 'back', 1, description, nullptr, nullptr);
        CDSequenceNewDataSource(sequence, &second, 'back', 2, description, nullptr, nullptr);
        EXPECT_EQ(CDSequenceChangedSourceData(first), noErr);
        EXPECT_EQ(CDSequenceDisposeDataSource(first), noErr);
        // The second source must still be found after its neighbour has left. It goes with the
        // sequence at the end of the turn.
        EXPECT_EQ(CDSequenceChangedSourceData(second), noErr);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST(DataSources, GiveTheirDataInOtherForms) {
  HalvesCodec& codec = addHalvesCodec();
  const HalvesDescription description;
  // The wanted picture is twice the size of the halves each way, so converting also scales.
  // Nothing turns data into the other format.
  const TestDescription wanted('raw ', 40, 20, 32), compressed('none', 40, 20, 32);
  const Canvas canvas;
  Sequence sequence(description, canvas.world);
  ImageSequenceDataSource* source = nullptr;
  CDSequenceNewDataSource(sequence, &source, 'back', 1, description, nullptr, nullptr);
  const Halves before{red, blue}, after{green, blue};
  ASSERT_EQ(CDSequenceSetSourceData(source, &before, sizeof before), noErr);
  // The source points at the client's own data, which therefore has to stay alive while it is set.
  EXPECT_EQ(source->data, &before);

  ASSERT_EQ(convert(source, wanted), noErr);
  EXPECT_EQ((*source->description)->width, 40);
  EXPECT_EQ(pixelOf(source, 0), red);
  // 40 * 20 pixels of 4 bytes make 3200. Rows may be padded, so more is accepted.
  EXPECT_GE(source->dataSize, 40 * 20 * 4);
  const std::int32_t seed = source->changeSeed;
  const int drawn = codec.drawn;
  ASSERT_EQ(CDSequenceSetSourceData(source, &after, sizeof after), noErr);
  EXPECT_NE(source->changeSeed, seed);
  EXPECT_EQ(codec.drawn, drawn);  // only the next frame needs it
  // The frame itself is red, so the green found afterwards can only come from the new source data,
  // converted again for this draw.
  sequence.draw(red, red);
  EXPECT_EQ(pixelOf(source, 0), green);

  // What cannot be made leaves the data as it came.
  EXPECT_EQ(convert(source, nullptr), paramErr);
  EXPECT_NE(convert(source, compressed), noErr);
  // After a failure the source does not keep the earlier conversion: it points at the client's
  // latest data.
  EXPECT_EQ(source->data, &after);
}

// A codec finds in the data what the description beside it says.
TEST(DataSources, AreConvertedToWhatTheirDescriptionSays) {
  addHalvesCodec();
  // Each half is 9 pixels wide, so the columns 1 and 16 looked at below lie well inside red and
  // blue.
  const HalvesDescription description(18, 10);
  const Canvas canvas;
  Sequence sequence(description, canvas.world);
  ImageSequenceDataSource* source = nullptr;
  CDSequenceNewDataSource(sequence, &source, 'back', 1, description, nullptr, nullptr);
  const Halves halves{red, blue};
  ASSERT_EQ(CDSequenceSetSourceData(source, &halves, sizeof halves), noErr);
  const struct {
    OSType codec;
    std::int16_t depth;
    int redIndex;  // below 0: without colours of its own
  } cases[] = {{'raw ', 32, -1}, {'raw ', 24, -1}, {'raw ', 8, 3},   {'raw ', 8, 7},  {'rle ', 8, 3},
               {'rle ', 8, 7},   {'2vuy', 24, -1}, {'v210', 24, -1}, {'y420', 24, -1}};
  for (const auto& [codec, depth, redIndex] : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << codec << ", " << depth << " bits, red is " << redIndex);
    const TestDescription wanted(codec, 18, 10, depth);
    // A new table is made for each case, because the entries are overwritten. The handle is freed
    // at the end of the turn.
    const OwnedHandle colors(reinterpret_cast<Handle>(GetCTable(8)));
    const auto table = reinterpret_cast<CTabHandle>(Handle{colors});
    // Cases with the same format and depth differ in their table alone, red moving from entry 3 to
    // entry 7, so a conversion made for the previous table would be found out. The new seed marks
    // the colours as changed.
    if (redIndex >= 0) {
      (*table)->seed = GetCTSeed();
      // The first number of an entry is its value and the rest are red, green and blue. All become
      // blue, then one turns red, so the picture comes out right only with this very table.
      for (int i = 0; i < 256; ++i) (*table)->entries[i] = {0, 0, 0, 0xFFFF};
      (*table)->entries[redIndex] = {0, 0xFFFF, 0, 0};
      ASSERT_EQ(SetImageDescriptionCTable(wanted, table), noErr);
    }
    ASSERT_EQ(convert(source, wanted), noErr);
    OwnedHandle stated;
    ASSERT_EQ(GetImageDescriptionCTable(source->description, reinterpret_cast<CTabHandle*>(stated.out())),
              noErr);
    // Formats without a table of their own have nothing to compare.
    EXPECT_TRUE(redIndex < 0 || areSameColors(reinterpret_cast<CTabHandle>(Handle{stated}), table));
    // The converted data is drawn by the description beside it, so the picture is right only if
    // the two agree.
    const Canvas shown;
    constexpr Rect all{0, 0, 10, 18};
    ASSERT_EQ(DecompressImage(source->data, source->description, GetPortPixMap(shown.world), &all, &all,
                              copyMode, nullptr),
              noErr);
    // Only the upper four bits of each colour count, since the video formats lose a little: 0xFF
    // and 0xF3 match, while 0xF0 and 0xEF do not, though they are neighbours. The top byte is
    // ignored.
    const auto isNear = [](std::uint32_t a, std::uint32_t b) { return (a & 0xF0F0F0) == (b & 0xF0F0F0); };
    EXPECT_TRUE(isNear(shown.at(1, 9), red)) << std::hex << shown.at(1, 9);
    EXPECT_TRUE(isNear(shown.at(16, 9), blue)) << std::hex << shown.at(16, 9);
  }
}

TEST(DataSources, MayGetImagesOfAnotherSize) {
  addHalvesCodec();
  const HalvesDescription description;
  const TestDescription client('raw ', 2, 2, 32), wanted('raw ', 40, 20, 32);
  const Canvas canvas;
  Sequence sequence(description, canvas.world);
  ImageSequenceDataSource* source = nullptr;
  CDSequenceNewDataSource(sequence, &source, 'back', 1, client, nullptr, nullptr);
  const Big<std::uint32_t> pixels[] = {red, red, blue, blue};
  ASSERT_EQ(CDSequenceSetSourceData(source, pixels, sizeof pixels), noErr);
  ASSERT_EQ(convert(source, wanted), noErr);
  // Pixel 39 ends the first row of 40. From a picture 2 pixels wide it comes from the second one,
  // which is red.
  EXPECT_EQ(pixelOf(source, 39), red);
  // The client changes its own description in place. The same four pixels now form one row, each
  // 10 wide after scaling, so pixel 39 comes from the fourth and is blue.
  client->width = 4;
  client->height = 1;
  ASSERT_EQ(CDSequenceSetSourceData(source, pixels, sizeof pixels), noErr);
  sequence.draw(red, red);
  EXPECT_EQ(pixelOf(source, 39), blue);
}

TEST(DataSources, LetClientsConvertTheirData) {
  addHalvesCodec();
  const HalvesDescription description;
  const TestDescription wanted('mine', 20, 10, 32);
  const Canvas canvas;
  Sequence sequence(description, canvas.world);
  // Static, because the source goes on pointing at it after the callback returns, and because a
  // lambda that captures nothing can still use it.
  static constexpr char converted[] = "mine";
  // The last two arguments are addresses that the callback fills in: where the converted data is
  // and how long. The size counts the closing zero, so it is 5.
  const ICMConvertDataFormatUPP convertByClient = [](Word, Word, Word, Word, Word, Word, Word data,
                                                     Word size) -> ComponentResult {
    *data.to<const void**>() = converted;
    *size.to<std::int32_t*>() = sizeof converted;
    return noErr;
  };
  ImageSequenceDataSource* source = nullptr;
  CDSequenceNewDataSource(sequence, &source, 'back', 1, description, convertByClient, nullptr);
  const Halves halves{red, blue};
  CDSequenceSetSourceData(source, &halves, sizeof halves);
  // Both ways of announcing data are tried, setting it anew in the first turn and marking it as
  // changed in the second. Either one undoes the conversion, so the next turn has to convert
  // again.
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(convert(source, wanted), noErr);
    EXPECT_EQ(source->data, converted);
    EXPECT_EQ((*source->description)->codec, 'mine');
    // New data comes as the client has it.
    EXPECT_EQ(i == 0 ? CDSequenceSetSourceData(source, &halves, sizeof halves)
                     : CDSequenceChangedSourceData(source),
              noErr);
    EXPECT_EQ(source->data, &halves);
    EXPECT_EQ((*source->description)->codec, 'half');
  }
}

TEST(DataSources, MayHaveAQueue) {
  addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas;
  Sequence sequence(description, canvas.world);
  ImageSequenceDataSource* source = nullptr;
  CDSequenceNewDataSource(sequence, &source, 'back', 1, description, nullptr, nullptr);
  const Halves halves{red, blue};
  CDSequenceSetSourceData(source, &halves, sizeof halves);
  ImageDataQueue queue{};
  EXPECT_EQ(CDSequenceSetSourceDataQueue(source, &queue), noErr);
  // A queue takes the place of the data set before, so the pointer is cleared and there is no data
  // to mark as changed until the queue is removed.
  EXPECT_EQ(source->data, nullptr);
  EXPECT_EQ(CDSequenceChangedSourceData(source), paramErr);
  EXPECT_EQ(CDSequenceSetSourceDataQueue(source, nullptr), noErr);
  EXPECT_EQ(CDSequenceChangedSourceData(source), noErr);
}

namespace {

// A codec that lends memory, and takes apart fields by copying the data.
char lent[16];
int givenBack = 0;
// These belong to the latest loan only. The test calls them to play the codec that withdraws its
// memory.
ICMMemoryDisposedUPP memoryGone;
Word memoryRefCon;

// Every loan hands out the same 16 bytes, whatever size is asked for, so the test keeps to that
// size and has one loan out at a time.
OSErr lend(Word, void** memory, std::int32_t, std::uint32_t, ICMMemoryDisposedUPP gone, Word refCon) {
  *memory = lent;
  memoryGone = gone;
  memoryRefCon = refCon;
  return noErr;
}
OSErr takeBack(Word, void*) { return ++givenBack, noErr; }
OSErr accept(Word, CodecDecompressParams* parameters) {
  return parameters->capabilities->wantedPixelSize = 32, noErr;
}
// Only the first field is copied and the second is ignored. The output must have room for all of
// it.
OSErr combine(Word, std::uint32_t, const char* data, std::int32_t size, Word, Word, Word, Word, char* out,
              std::int32_t* outSize, Word) {
  std::memcpy(out, data, static_cast<std::size_t>(size));
  return *outSize = size, noErr;
}
// Decompressor and compressor are both registered with this table, each being called for its own
// part of it.
constexpr ComponentOperation operations[] = {
    {ImageCodecPreDecompressSelector, receiveCall<accept>},
    {ImageCodecNewMemorySelector, receiveCall<lend>},
    {ImageCodecDisposeMemorySelector, receiveCall<takeBack>},
    {ImageCodecExtractAndCombineFieldsSelector, receiveCall<combine>},
};

// The callback is told the memory and not the sequence, so the sequence is kept here.
ICMSequence lender = nullptr;
int told = 0;
ComponentResult hearThatItIsGone(Word memory, Word) {
  ++told;
  // Disposing of memory from within the callback succeeds, as clients may do so as a matter of
  // course.
  EXPECT_EQ(CDSequenceDisposeMemory(lender, memory.to<void*>()), noErr);
  return noErr;
}

}  // namespace

TEST(CodecMemory, GoesBackOnce) {
  RegisterComponent({{'imdc', 'lend', 'test', 0, 0}, 1, "Lender", operations, {}});
  const TestDescription description('lend', 20, 10, 32);
  const Canvas canvas;
  void* memory = nullptr;
  {
    Sequence sequence(description, canvas.world);
    lender = sequence;
    // Memory can be withdrawn at any time, so a client that gives no callback gets none.
    EXPECT_EQ(CDSequenceNewMemory(sequence, &memory, 16, 0, nullptr, {}), paramErr);
    ASSERT_EQ(CDSequenceNewMemory(sequence, &memory, 16, 0, hearThatItIsGone, {}), noErr);
    EXPECT_EQ(memory, lent);
    EXPECT_EQ(CDSequenceDisposeMemory(sequence, memory), noErr);
    EXPECT_EQ(CDSequenceDisposeMemory(sequence, memory), paramErr);
    EXPECT_EQ(givenBack, 1);
    CDSequenceNewMemory(sequence, &memory, 16, 0, hearThatItIsGone, {});
    memoryGone(memory, memoryRefCon);
    // The second announcement finds the loan already closed and does not reach the client. Nothing
    // is handed back either, since the codec took the memory itself.
    memoryGone(memory, memoryRefCon);
    EXPECT_EQ(told, 1);
    EXPECT_EQ(givenBack, 1);
    CDSequenceNewMemory(sequence, &memory, 16, 0, hearThatItIsGone, {});

    // It goes with the codec.
    Component other = RegisterComponent({{'imdc', 'lend', 'othr', 0, 0}, 1, "Lender", operations, {}});
    OwnedHandle preferred;
    QRMemPtrToHand(&other, preferred.out(), sizeof other);
    const Handle list = preferred;
    // Preferring another codec makes the next draw change over. The old codec's memory cannot
    // outlast it, so the client is told and the loan goes back, which brings both counts to 2.
    ICMSequenceSetInfo(sequence, 'punt', &list, sizeof list);
    sequence.draw(red, blue);
    EXPECT_EQ(told, 2);
    EXPECT_EQ(givenBack, 2);
    // This loan is still out when the sequence ends. It is handed back without telling the client,
    // so the third return comes with no third notice.
    CDSequenceNewMemory(sequence, &memory, 16, 0, hearThatItIsGone, {});
  }
  // The codec speaks up after the sequence has ended, and this late call must do nothing.
  memoryGone(memory, memoryRefCon);
  EXPECT_EQ(told, 2);
  EXPECT_EQ(givenBack, 3);

  // The client may end the sequence when it hears that the memory is gone.
  ASSERT_EQ(DecompressSequenceBegin(&lender, description, canvas.world, nullptr, nullptr, nullptr, copyMode,
                                    nullptr, 0, 0x200, anyCodec),
            noErr);
  // The callback ends the very sequence that is calling it, so the caller may not touch the
  // sequence afterwards. That it has ended shows in the second end, which fails.
  const ICMMemoryDisposedUPP end = [](Word, Word) -> ComponentResult { return CDSequenceEnd(lender); };
  ASSERT_EQ(CDSequenceNewMemory(lender, &memory, 16, 0, end, {}), noErr);
  memoryGone(memory, memoryRefCon);
  EXPECT_EQ(CDSequenceEnd(lender), paramErr);
  EXPECT_EQ(givenBack, 3);
}

TEST(FieldSequences, HandTheFieldsToTheCompressor) {
  RegisterComponent({{'imco', 'lend', 'test', 0, 0}, 1, "Lender", operations, {}});
  const TestDescription description('lend'), unknown('none');
  ImageFieldSequence fields = nullptr;
  // The output format decides which compressor is needed, and none is registered for this one.
  EXPECT_EQ(ImageFieldSequenceBegin(&fields, description, nullptr, unknown), noCodec);
  ASSERT_EQ(ImageFieldSequenceBegin(&fields, description, nullptr, description), noErr);
  const char data[] = "field";
  // As large as the input, because the compressor copies the whole field into it.
  char output[sizeof data]{};
  std::int32_t size = 0;
  const auto extract = [&](std::uint32_t flags) {
    return ImageFieldSequenceExtractCombine(fields, flags, data, sizeof data, data, sizeof data, output,
                                            &size);
  };
  // Flags that name no field are refused before the compressor is asked.
  EXPECT_EQ(extract(0), paramErr);
  EXPECT_EQ(extract(0x11), paramErr);  // there is no second description
  EXPECT_EQ(extract(1), noErr);
  EXPECT_STREQ(output, data);
  EXPECT_EQ(ImageFieldSequenceEnd(fields), noErr);
  EXPECT_EQ(ImageFieldSequenceEnd(fields), paramErr);
}
