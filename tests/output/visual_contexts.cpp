/*
 * Exercises visual contexts from the client's side: images go into a queue connected to a context,
 * and are taken out again with KMVisualContextCopyImageForTime. The helpers check their own calls,
 * so a test body is mostly add and imageNow. Images are largely told apart by the identity of
 * their buffers, not by their pixels. Where a time base is involved, the test moves it by hand and
 * asks which image is due. The later tests dispose of queues and contexts at awkward moments or
 * use a second thread.
 */
#include "kinemo/visual_contexts.h"

#include <gtest/gtest.h>

#include <thread>

#include "host/clock.h"
#include "host/mirel/data.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/testing/clock.h"
#include "kinemo/calls/standard.h"
#include "kinemo/calls/visual_context.h"
#include "kinemo/library.h"
#include "kinemo/time_bases.h"

namespace {

using Context = Owned<KMVisualContext>;
using Image = Owned<VIPixelBufferRef>;

// The library is entered before the body of a test and left after it, so contexts and queues that
// are locals of the body are gone before ExitMovies.
class VisualContexts : public testing::Test {
 protected:
  VisualContexts() { EnterMovies(); }
  ~VisualContexts() override { ExitMovies(); }
};
using VisualContextThreads = VisualContexts;

Image newImage(std::int32_t width = 4, std::uint8_t first = 0) {
  Image image;
  EXPECT_EQ(VIPixelBufferCreate(nullptr, width, 2, 32, nullptr, image.out()), noErr);
  // Only byte 1 of the first pixel is written. FieldsBecomePictures reads it back; the others
  // compare buffers.
  static_cast<std::uint8_t*>(VIPixelBufferGetBaseAddress(image))[1] = first;
  return image;
}

Owned<MRDictionaryRef> numbers(std::initializer_list<std::pair<MRStringRef, std::int32_t>> entries) {
  const MRMutableDictionaryRef all =
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements);
  for (const auto& [key, value] : entries) {
    // The Owned number is a temporary that ends with this statement, so this relies on the
    // dictionary keeping its own reference.
    MRDictionarySetValue(all, key, Owned<MRNumberRef>(MRNumberCreate(nullptr, kMRNumberSInt32, &value)));
  }
  return Owned<MRDictionaryRef>(all);
}

Context newContext(MRDictionaryRef buffers = nullptr) {
  const void *const key = kKMVisualContextPixelBufferAttributesKey, *const value = buffers;
  // Without buffers the count is 0, so the null value is never read and the context gets an empty
  // dictionary.
  const Owned<MRDictionaryRef> attributes(
      MRDictionaryCreate(nullptr, &key, &value, buffers ? 1 : 0, &kMRObjectElements, &kMRObjectElements));
  Context context;
  EXPECT_EQ(KMPixelBufferContextCreate(nullptr, attributes, context.out()), noErr);
  return context;
}

// A queue that feeds a context.
struct Queue {
  // The initialiser of the member queue runs before this body, although it is declared further
  // down, so there is a queue to connect. In the tests the context is declared first and thus
  // outlives it.
  explicit Queue(KMVisualContext context) { EXPECT_EQ(KMImageQueueConnect(queue, context), noErr); }
  ~Queue() { KMImageQueueDispose(queue); }
  const KMImageQueue queue = KMImageQueueCreate();

  // Without a time the image is due at once; with one it waits for the time base in the record.
  void add(VIPixelBufferRef image, const TimeRecord* time = nullptr, std::uint32_t flags = 0) const {
    EXPECT_EQ(KMImageQueueEnqueue(queue, image, time, flags), noErr);
  }
};

// Having no image is not an error: the call then still returns noErr and the result is null.
// Taking an image also marks it as seen, so some callers ignore the result.
Image imageNow(KMVisualContext context) {
  Image image;
  EXPECT_EQ(KMVisualContextCopyImageForTime(context, nullptr, nullptr, image.out()), noErr);
  return image;
}

TEST_F(VisualContexts, WrongArgumentsLeaveNothing) {
  // Any address that is not null will do as a start value: only then does the later check for null
  // prove that the failed call cleared its result.
  auto context = reinterpret_cast<KMVisualContext>(this);
  EXPECT_EQ(KMVisualContextCreate(nullptr, 0, &context), paramErr);
  EXPECT_EQ(context, nullptr);
  context = reinterpret_cast<KMVisualContext>(this);
  EXPECT_NE(KMVisualContextCreate(nullptr, 'none', &context), noErr);
  EXPECT_EQ(context, nullptr);
  EXPECT_EQ(KMPixelBufferContextCreate(nullptr, nullptr, nullptr), paramErr);
  EXPECT_EQ(KMOpenGLTextureContextCreate(nullptr, nullptr, this, nullptr, &context), paramErr);
  EXPECT_FALSE(KMVisualContextIsNewImageAvailable(nullptr, nullptr));
  EXPECT_EQ(KMVisualContextGetExpectedReadAhead(nullptr), 0.0f);
  auto image = reinterpret_cast<VIPixelBufferRef>(this);
  EXPECT_EQ(KMVisualContextCopyImageForTime(nullptr, nullptr, nullptr, &image), paramErr);
  EXPECT_EQ(image, nullptr);
}

TEST_F(VisualContexts, AttributesThatNobodySetAreNone) {
  const Context context = newContext();
  auto value = static_cast<MRTypeRef>(this);
  EXPECT_EQ(KMVisualContextGetAttribute(context, kKMVisualContextRenderPathKey, &value), noErr);
  EXPECT_EQ(value, nullptr);
  // One half is exact in binary, so the value can be compared without a tolerance after its way
  // through the number object.
  const float ahead = 0.5;
  const Owned<MRNumberRef> seconds(MRNumberCreate(nullptr, kMRNumberFloat32, &ahead));
  EXPECT_EQ(KMVisualContextSetAttribute(context, kKMVisualContextExpectedReadAheadKey, seconds), noErr);
  EXPECT_EQ(KMVisualContextGetExpectedReadAhead(context), 0.5f);
  // Null takes the attribute away again, and the getter falls back to 0.
  EXPECT_EQ(KMVisualContextSetAttribute(context, kKMVisualContextExpectedReadAheadKey, nullptr), noErr);
  EXPECT_EQ(KMVisualContextGetExpectedReadAhead(context), 0.0f);
}

TEST_F(VisualContexts, ImagesAreNewOnce) {
  const Context context = newContext();
  const Queue queue(context);
  EXPECT_EQ(imageNow(context), nullptr);
  int calls = 0;
  // The lambda captures nothing, so it can be passed as a plain function; the counter reaches it
  // through the reference constant.
  const auto count = [](KMVisualContext, const VITimeStamp* time, Word calls) {
    EXPECT_TRUE(time->flags & hostTimeValid);
    ++*calls.to<int*>();
  };
  KMVisualContextSetImageAvailableCallback(context, count, &calls);
  const Image first = newImage(), second = newImage();
  queue.add(first);
  EXPECT_EQ(calls, 1);
  EXPECT_TRUE(KMVisualContextIsNewImageAvailable(context, nullptr));
  EXPECT_EQ(imageNow(context), first);
  EXPECT_FALSE(KMVisualContextIsNewImageAvailable(context, nullptr));
  // Taking an image does not use it up: it is given again until another one replaces it, but it no
  // longer counts as new.
  EXPECT_EQ(imageNow(context), first);
  queue.add(second);
  EXPECT_EQ(imageNow(context), second);
  Image nothing;
  // A null pixel buffer in the queue empties the context: the second image does not stay, and the
  // next call gives null.
  KMCreateNullPixelBuffer(nullptr, nothing.out());
  queue.add(nothing);
  EXPECT_EQ(imageNow(context), nullptr);
  KMVisualContextSetAttribute(context, kKMVisualContextReturnBackgroundForEmptyImagesKey, kMRBooleanTrue);
  KMVisualContextSetAttribute(context, kKMVisualContextTargetDimensionsKey,
                              numbers({{kKMVisualContextTargetDimensions_WidthKey, 3},
                                       {kKMVisualContextTargetDimensions_HeightKey, 2}}));
  // Nothing was queued since the empty image. The same state now gives a buffer of the target's
  // size, 3 by 2, instead of null.
  const Image background = imageNow(context);
  ASSERT_NE(background, nullptr);
  EXPECT_EQ(VIPixelBufferGetWidth(background), 3);

  KMVisualContextSetImageAvailableCallback(context, nullptr, nullptr);
  // The earlier images were counted too, so the count starts afresh to show that the removed
  // callback stays silent.
  calls = 0;
  queue.add(first);
  EXPECT_EQ(calls, 0);
}

TEST_F(VisualContexts, ImagesHaveTheFormThatTheClientWants) {
  const Context context =
      newContext(numbers({{kVIPixelBufferPixelFormatTypeKey, '2vuy'}, {kVIPixelBufferWidthKey, 8}}));
  const Queue queue(context);
  // The queued buffer is 4 wide and has another format; the context has to convert it to the 8
  // wide '2vuy' that was asked for.
  queue.add(newImage());
  const Image image = imageNow(context);
  ASSERT_NE(image, nullptr);
  EXPECT_EQ(VIPixelBufferGetPixelFormatType(image), OSType{'2vuy'});
  EXPECT_EQ(VIPixelBufferGetWidth(image), 8);
  EXPECT_EQ(imageNow(context), image);  // made once
}

// What waits comes when the time base does, and at the last moment it still follows a jump.
TEST_F(VisualContexts, ImagesComeAtTheirTimes) {
  const StoppedClock clock;
  const Context context = newContext();
  const Queue queue(context);
  const TimeBase base = NewTimeBase();
  // Times have a scale of 10, so at(10) is one second and at(5) half a second.
  const auto at = [&](wide value) { return TimeRecord{value, 10, base}; };
  const TimeRecord times[] = {at(0), at(10), at(20)};
  const Image images[] = {newImage(), newImage(), newImage()};
  for (int i = 0; i < 3; ++i) queue.add(images[i], &times[i]);
  EXPECT_EQ(imageNow(context), images[0]);
  SetTimeBaseValue(base, 10, 10);
  EXPECT_EQ(imageNow(context), images[1]);

  // Half a second later by the host's clock, at normal speed, and a whole one.
  SetTimeBaseRate(base, 0x10000);
  VITimeStamp later{};
  later.flags = hostTimeValid;
  const std::uint64_t second = static_cast<std::uint64_t>(VIGetHostClockFrequency());
  // The base stands at 10 and runs at normal speed. Half a second on it would be at 15, before the
  // third image at 20; with the second added below it would be at 25, past it.
  later.hostTime = VIGetCurrentHostTime() + second / 2;
  EXPECT_FALSE(KMVisualContextIsNewImageAvailable(context, &later));
  later.hostTime += second;
  EXPECT_TRUE(KMVisualContextIsNewImageAvailable(context, &later));

  SetTimeBaseRate(base, 0);
  // The base goes back from 10 to 5, and the next image comes with that earlier time while the one
  // for 20 still waits. That one must be dropped, or it would be due at 30.
  SetTimeBaseValue(base, 5, 10);
  const Image jumped = newImage();
  const TimeRecord before = at(5);
  queue.add(jumped, &before);
  EXPECT_EQ(imageNow(context), jumped);
  MRTypeRef last = nullptr;
  KMVisualContextGetAttribute(context, kKMVisualContextLastImageBufferMovieTimeKey, &last);
  ASSERT_NE(last, nullptr);
  EXPECT_EQ(*reinterpret_cast<const TimeRecord*>(MRDataGetBytes(static_cast<MRDataRef>(last))), before);
  SetTimeBaseValue(base, 30, 10);
  EXPECT_EQ(imageNow(context), jumped);  // the old ones after it are gone
  DisposeTimeBase(base);
}

// Each is decoded before those that build upon it, which can be seen earlier.
TEST_F(VisualContexts, ImagesMayComeInTheOrderOfTheirDecoder) {
  const StoppedClock clock;
  const Context context = newContext();
  const Queue queue(context);
  const TimeBase base = NewTimeBase();
  SetTimeBaseValue(base, 0, 10);
  std::vector<Image> images;
  for (int i = 0; i < 7; ++i) images.push_back(newImage());
  // Image 3 comes before 1 and 2 although it is shown after them. Here an earlier time is no jump,
  // since the base stays at 0 meanwhile: 3 must wait and not be dropped when 1 arrives.
  for (const int next : {0, 3, 1, 2, 6, 4, 5}) {
    const TimeRecord time{next, 10, base};
    queue.add(images[static_cast<std::size_t>(next)], &time);
  }
  for (int i = 0; i < 7; ++i) {
    SetTimeBaseValue(base, i, 10);
    EXPECT_EQ(imageNow(context), images[static_cast<std::size_t>(i)]) << i;
  }
  DisposeTimeBase(base);
}

TEST_F(VisualContexts, QueuesTellWhatBecomesOfImages) {
  const Context context = newContext();
  const Queue queue(context);
  std::string fates;
  const KMImageQueueTrackingCallback note = [](Word fates, VIPixelBufferRef, bool isSeen) {
    *fates.to<std::string*>() += isSeen ? 's' : 'd';
  };
  KMImageQueueSetTrackingCallback(queue.queue, note, &fates);
  queue.add(newImage());
  queue.add(newImage());
  imageNow(context);
  queue.add(newImage());
  KMImageQueueFlush(queue.queue);
  // The second image replaces the first, which nobody took: d. imageNow takes the second: s. The
  // third is flushed before anyone asks for it: d.
  EXPECT_EQ(fates, "dsd");
}

TEST_F(VisualContexts, MayGoWhileTheyTellOfImages) {
  struct Client {
    Context context;
    KMImageQueue queue;
    bool closesQueue;
  };
  const KMImageQueueTrackingCallback end = [](Word refCon, VIPixelBufferRef, bool) {
    auto* const client = refCon.to<Client*>();
    // The member is null before the queue is disposed of, so the client never holds a queue that
    // is on its way out.
    if (client->closesQueue) KMImageQueueDispose(std::exchange(client->queue, nullptr));
    client->context.reset();
  };
  for (const bool closesQueue : {false, true}) {
    Client client{newContext(), KMImageQueueCreate(), closesQueue};
    // A plain copy, because the callback resets client.context in the middle of the calls below.
    const KMVisualContext context = client.context;
    KMImageQueueConnect(client.queue, context);
    KMImageQueueEnqueue(client.queue, newImage(), nullptr, 0);
    // Set after the first image is queued, so that the callback is triggered by the call under
    // test: the second image pushes the first out, or the copy marks it as seen.
    KMImageQueueSetTrackingCallback(client.queue, end, &client);
    if (closesQueue) {
      EXPECT_EQ(KMImageQueueEnqueue(client.queue, newImage(), nullptr, 0), noErr);
    } else {
      Image image;
      EXPECT_EQ(KMVisualContextCopyImageForTime(context, nullptr, nullptr, image.out()), noErr);
      EXPECT_NE(image, nullptr);
      // In this case the callback left the queue alone, so it is closed here; in the other one it
      // has already gone.
      KMImageQueueDispose(client.queue);
    }
    // The context was there at the start, so null proves that the callback ran.
    EXPECT_EQ(client.context, nullptr);
  }
}

// Of two fields only the first is kept, or both are mixed.
TEST_F(VisualContexts, FieldsBecomePictures) {
  const Context context = newContext();
  const OwnedInstance unit(OpenDefaultComponent('kmvu', 'dint'));
  Context input;
  ASSERT_EQ(KMVUSetOutputVisualContext(unit, context.get()), noErr);
  ASSERT_EQ(KMVUCreateInputVisualContext(unit, input.out()), noErr);
  const Queue queue(input);
  const Image fields = newImage(1, 0);
  // The image is one pixel wide with two rows, one for each field: byte 1 is 0 in the first and
  // 200 in the second. Rows can be padded, hence the offset by bytes per row.
  static_cast<std::uint8_t*>(VIPixelBufferGetBaseAddress(fields))[VIPixelBufferGetBytesPerRow(fields) + 1] =
      200;
  queue.add(fields);
  // Changes one property and takes the same queued image again, which must be processed anew.
  // Returns byte 1 of both rows.
  const auto set = [&](OSType property, bool isOn) {
    EXPECT_EQ(KMSetComponentProperty(unit, 'dint', property, 1, &isOn), noErr);
    const Image image = imageNow(context);
    const auto* const pixels = static_cast<const std::uint8_t*>(VIPixelBufferGetBaseAddress(image));
    return std::pair<int, int>(pixels[1], pixels[VIPixelBufferGetBytesPerRow(image) + 1]);
  };
  EXPECT_EQ(set('enbl', false), std::pair(0, 200));
  EXPECT_EQ(set('enbl', true), std::pair(0, 0));
  // 'enbl' is still on from the line before. Mixing gives (0 + 200) / 2 = 100 in both rows.
  EXPECT_EQ(set('blnd', true), std::pair(100, 100));
}

// A queue that others replaced must not take their procedures out of the context.
TEST_F(VisualContexts, ClosedQueuesLeaveTheContextToOthers) {
  const Context context = newContext();
  const Image image = newImage();
  // On the heap, so that it can end before the queue that replaced it; locals would go in the
  // opposite order.
  auto* const old = new Queue(context);
  const Queue other(context);
  delete old;
  other.add(image);
  EXPECT_EQ(imageNow(context), image);
  KMImageQueueConnect(other.queue, nullptr);
  EXPECT_EQ(imageNow(context), nullptr);
}

// The other name of the fixture puts the tests with threads into a suite of their own, which a
// filter can choose.
TEST_F(VisualContextThreads, ImagesAreTakenWhileQueuesComeAndGo) {
  const Context context = newContext(numbers({{kVIPixelBufferWidthKey, 8}}));
  std::atomic<bool> isOver = false;
  std::thread client([&] {
    while (!isOver) {
      KMVisualContextIsNewImageAvailable(context, nullptr);
      imageNow(context);
      MRTypeRef last = nullptr;
      KMVisualContextGetAttribute(context, kKMVisualContextLastImageBufferMovieTimeKey, &last);
    }
  });
  const TimeBase base = NewTimeBase();
  const Image again = newImage();  // gets other times while it is taken
  for (int i = 0; i < 50; ++i) {
    // Each round connects a new queue and disposes of it at the end, while the client goes on
    // taking images. From the second round on, the base still stands at 3 when the image for 0
    // comes, so every round also begins with a step back.
    const Queue queue(context);
    for (int j = 0; j < 4; ++j) {
      const TimeRecord time{j, 600, base};
      queue.add(j % 2 ? newImage() : again, &time);
      SetTimeBaseValue(base, j, 600);
    }
  }
  // The client still runs here, so it may ask for the last image's time when the base has gone.
  DisposeTimeBase(base);
  isOver = true;
  // The thread uses the context and isOver, which are locals, so it must end before they do.
  client.join();
}

TEST_F(VisualContexts, NullBuffersAreMarked) {
  Image nothing;
  ASSERT_EQ(KMCreateNullPixelBuffer(nullptr, nothing.out()), noErr);
  EXPECT_TRUE(KMIsNullPixelBuffer(nothing));
  EXPECT_TRUE(KMIsNullPixelBuffer(nullptr));
  EXPECT_FALSE(KMIsNullPixelBuffer(newImage(1)));
}

TEST_F(VisualContextThreads, BothMutexesOfAGraphAreOne) {
  Owned<KMVisualGraph> graph;
  ASSERT_EQ(KMVisualGraphCreate(nullptr, graph.out()), noErr);
  KMVisualGraphGrabProcessingMutex(graph);
  // The same thread takes the one mutex a second time, which must not block: it has to be
  // recursive.
  KMVisualGraphGrabConfiguringMutex(graph);
  std::atomic<bool> hasIt = false;
  std::thread other([&] {
    KMVisualGraphGrabConfiguringMutex(graph);
    hasIt = true;
    KMVisualGraphReturnConfiguringMutex(graph);
  });
  KMVisualGraphReturnConfiguringMutex(graph);
  // One of the two holds was returned, but the processing one remains. Were there two mutexes, the
  // other thread could already have taken the configuring one.
  EXPECT_FALSE(hasIt);
  KMVisualGraphReturnProcessingMutex(graph);
  other.join();
  EXPECT_TRUE(hasIt);
}

}  // namespace
