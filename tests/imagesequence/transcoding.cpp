/*
 * Plays pictures in a format that has no codec by way of a transcoder that turns them into halves,
 * which the test codec can draw. For each frame the transcoder makes new data with the sides
 * swapped, the codec draws it and the data is given back. Every begin and convert adds to one
 * counter and every end and dispose takes from it, so it must be 0 once the sequence is gone.
 */
#include "halves.h"
#include "kinemo/calls/image_transcoder.h"

namespace {

// From images that hold the right half first.
int open = 0;
std::int32_t lastSize = 0;
// The client's description stays as it is: the handle is duplicated and only the copy gets the new
// format.
OSErr begin(Word, ImageDescriptionHandle from, ImageDescriptionHandle* to, Word, Word) {
  Handle copy = reinterpret_cast<Handle>(from);
  QRMemHandToHand(&copy);
  *to = reinterpret_cast<ImageDescriptionHandle>(copy);
  (**to)->codec = 'half';
  return ++open, noErr;
}
OSErr convert(Word, const Halves* data, std::int32_t size, Halves** newData, std::int32_t* newSize) {
  *newData = new Halves{data->right, data->left};
  lastSize = size;
  *newSize = 2 * size;
  return ++open, noErr;
}
OSErr dispose(Word, const Halves* data) {
  delete data;
  return --open, noErr;
}
OSErr end(Word) { return --open, noErr; }
constexpr ComponentOperation operations[] = {{ImageTranscoderBeginSequenceSelector, receiveCall<begin>},
                                             {ImageTranscoderConvertSelector, receiveCall<convert>},
                                             {ImageTranscoderDisposeDataSelector, receiveCall<dispose>},
                                             {ImageTranscoderEndSequenceSelector, receiveCall<end>}};

}  // namespace

TEST(Transcoding, ShowsWhatNobodyDecompresses) {
  const TestDescription description('flah', 20, 10, 32);
  const Canvas canvas;
  ICMSequence none = nullptr;
  const auto begin = [&] {
    return DecompressSequenceBegin(&none, description, canvas.world, nullptr, nullptr, nullptr, copyMode,
                                   nullptr, 0, 0x200, anyCodec);
  };
  // This transcoder leads to a format nothing draws. It is registered first, so the search has to
  // go on past it.
  RegisterComponent({{'imtc', 'flah', 'none', 0, 0}, 1, "To Nothing", operations, {}});
  RegisterComponent({{'imtc', 'flah', 'half', 0, 0}, 1, "To Halves", operations, {}});
  EXPECT_EQ(begin(), noCodec);
  HalvesCodec& codec = addHalvesCodec();
  {
    Sequence sequence(description, canvas.world);
    ASSERT_EQ(sequence.draw(red, blue), noErr);
    // The frame was red on the left, so blue here proves that the swapped data was drawn.
    EXPECT_EQ(canvas.at(5, 5), blue);
    EXPECT_EQ(canvas.at(15, 5), red);
    EXPECT_EQ(codec.last.dataSize, 16);
    const Halves more{green, green};
    // This call passes no size, and the transcoder must still learn that there are 8 bytes.
    ASSERT_EQ(DecompressSequenceFrame(sequence, &more, 0, nullptr, nullptr), noErr);
    EXPECT_EQ(lastSize, 8);

    // What was made of the data is gone after the call, so the frame must be done then.
    codec.can.flags |= codecCompletesItself;
    SetDSequenceAccuracy(sequence, 0x300);
    int completed = 0;
    ICMCompletionProcRecord completion{
        [](Word, Word, Word count) -> ComponentResult { return ++*count.to<int*>(), noErr; }, &completed};
    ASSERT_EQ(sequence.draw(red, blue, 0, &completion), noErr);
    EXPECT_EQ(completed, 1);
    codec.answer = noFrameData;
    // The codec's own error comes through to the caller, and the converted data is still given
    // back, as the final count shows.
    EXPECT_EQ(sequence.draw(red, blue), noFrameData);
  }
  EXPECT_EQ(open, 0);
}
