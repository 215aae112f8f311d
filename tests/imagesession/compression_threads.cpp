// Compression sessions whose compressors emit frames on threads of their own.
#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "deliveries.h"
#include "frame_codec.h"
#include "host/semaphore.h"
#include "kinemo/calls/image_codec.h"

namespace {

// Runs sessions on four threads at once, with a compressor that emits each frame from a thread of
// its own, and ends them in three ways while frames may still be coming out. Source frames are
// queued by encode; run turns each into an encoded frame and emits it to the session, whose client
// procedure is receive. Closing a compressor and releasing a source frame signal the semaphores,
// which all sessions share. The test waits for every signal before it compares counts, since both
// can happen after the threads that encode have ended.
Semaphore closed;    // for each compressor
Semaphore released;  // for each frame

class Compressor {
 public:
  // The flag is set under the lock, so that run cannot miss it between its check and its wait.
  // Frames still waiting are let go without being emitted. Joining means that this must not happen
  // on the compressor's own thread.
  ~Compressor() {
    {
      const std::lock_guard lock(mutex_);
      isClosed_ = true;
    }
    changed_.notify_all();
    if (thread_.joinable()) thread_.join();
  }
  void begin(ICMCompressorSessionRef session) {
    // A session may prepare its compressor more than once; one thread is enough.
    if (thread_.joinable()) return;
    thread_ = std::thread([this, session] { run(session); });
  }
  void encode(ICMCompressorSourceFrameRef frame) {
    const std::lock_guard lock(mutex_);
    // The frame is used after this call has returned, so the queue needs its own reference.
    waiting_.push_back(Owned<ICMCompressorSourceFrameRef>::retained(frame));
    changed_.notify_all();
  }
  void complete() {
    std::unique_lock lock(mutex_);
    // A frame leaves the queue only after it has been emitted, so an empty queue means that all
    // are out.
    changed_.wait(lock, [&] { return waiting_.empty(); });
  }

 private:
  void run(ICMCompressorSessionRef session) {
    std::unique_lock lock(mutex_);
    for (;;) {
      changed_.wait(lock, [&] { return isClosed_ || !waiting_.empty(); });
      if (isClosed_) return;
      const Owned<ICMCompressorSourceFrameRef> frame = waiting_.front();
      // Emitting calls the client, and other threads must be able to queue frames meanwhile. Only
      // this thread takes frames out, so the first one stays in its place.
      lock.unlock();
      Owned<ICMEncodedFrame> encoded;
      EXPECT_EQ(ICMEncodedFrameCreateMutable(session, frame, 8, encoded.out()), noErr);
      const ICMCompressorSourceFrameRef source = frame;
      EXPECT_EQ(ICMCompressorSessionEmitEncodedFrame(session, encoded, 1, &source), noErr);
      lock.lock();
      waiting_.pop_front();
      changed_.notify_all();
    }
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Owned<ICMCompressorSourceFrameRef>> waiting_;  // the first one is being compressed
  bool isClosed_ = false;
  std::thread thread_;
};

OSErr open(Word, ComponentInstance instance) {
  SetComponentInstanceStorage(instance, new Compressor);
  return noErr;
}
OSErr close(Compressor* self, ComponentInstance) {
  delete self;
  // Comes after the deletion, and so after the compressor's thread has ended.
  closed.signal();
  return noErr;
}
OSErr describe(Word, CodecInfo* info) {
  *info = {};
  info->formatFlags = 0x20;  // 32 bits
  return noErr;
}
OSErr prepare(Compressor* self, ICMCompressorSessionRef session, ICMCompressionSessionOptionsRef,
              ImageDescriptionHandle image, Word, MRDictionaryRef* attributes) {
  self->begin(session);
  *attributes = attributesOf({{kVIPixelBufferPixelFormatTypeKey, 32},
                              {kVIPixelBufferWidthKey, (*image)->width},
                              {kVIPixelBufferHeightKey, (*image)->height}})
                    .give();
  return noErr;
}
OSErr encode(Compressor* self, ICMCompressorSourceFrameRef frame, std::uint32_t) {
  self->encode(frame);
  return noErr;
}
OSErr complete(Compressor* self, ICMCompressorSourceFrameRef, std::uint32_t) {
  self->complete();
  return noErr;
}
constexpr ComponentOperation operations[] = {
    {openComponentSelector, receiveCall<open>},
    {closeComponentSelector, receiveCall<close>},
    {ImageCodecGetCodecInfoSelector, receiveCall<describe>},
    {ImageCodecPrepareToCompressFramesSelector, receiveCall<prepare>},
    {ImageCodecEncodeFrameSelector, receiveCall<encode>},
    {ImageCodecCompleteFrameSelector, receiveCall<complete>},
};

struct Client {
  std::atomic<int> emitted = 0, released = 0;
  std::atomic<ICMCompressionSessionRef> last = nullptr;  // for whoever comes first to release it

  // The exchange gives the reference to one caller only; whoever comes later finds null.
  void release() { ICMCompressionSessionRelease(last.exchange(nullptr)); }
};

OSErr receive(Word client, ICMCompressionSessionRef, OSErr, ICMEncodedFrame, void*) {
  auto& self = *client.to<Client*>();
  // Counted before the release: if the last frame finds no session in last yet, compress will see
  // the full count.
  ++self.emitted;
  self.release();
  return noErr;
}
void track(Word client, std::uint32_t flags, Word, void*) {
  if (!(flags & sourceFrameIsReleased)) return;
  ++client.to<Client*>()->released;
  // Follows the count, so whoever has waited for all signals also sees all counts.
  released.signal();
}

constexpr int frameCount = 5;

enum class End { complete, atOnce, byProcedure };

void compress(Client& client, End end) {
  const ICMEncodedFrameOutputRecord output{receive, &client, nullptr};
  const ICMSourceTrackingCallbackRecord tracking{track, &client};
  // With End::atOnce nothing more is done: leaving the function drops the session, whatever is
  // still in the compressor.
  Owned<ICMCompressionSessionRef> session;
  ASSERT_EQ(ICMCompressionSessionCreate(nullptr, 8, 4, 'late', 600, nullptr, nullptr, &output, session.out()),
            noErr);
  const Owned<VIPixelBufferRef> buffer = coloredBuffer(8, 4, 0);
  for (int i = 0; i < frameCount; ++i) {
    ASSERT_EQ(ICMCompressionSessionEncodeFrame(session, buffer, 10 * i, 10, 3, nullptr, &tracking, i), noErr);
  }
  if (end == End::complete) {
    EXPECT_EQ(ICMCompressionSessionCompleteFrames(session, true, 0, 0), noErr);
    EXPECT_EQ(client.emitted, frameCount);
  } else if (end == End::byProcedure) {
    // The procedure may release the session from now on. If all five frames came out before this
    // line, no further call will do it, so the next line does.
    client.last = session.give();
    if (client.emitted == frameCount) client.release();
  }
}

}  // namespace

TEST(CompressingThreads, SessionsEndWhileTheirFramesComeOut) {
  RegisterComponent({{'imco', 'late', 'test', componentIsThreadSafe, 0}, 1, "Late", operations, {}});
  constexpr std::size_t threadCount = 4, sessionCount = 12;
  // Sized once and kept until the end, because sessions hold the addresses of their clients.
  std::deque<Client> clients(threadCount * sessionCount);
  std::vector<std::thread> threads;
  for (std::size_t i = 0; i < threadCount; ++i) {
    threads.emplace_back([&clients, i] {
      for (std::size_t j = 0; j < sessionCount; ++j) {
        // Twelve sessions per thread make four of each way to end.
        compress(clients[i * sessionCount + j], static_cast<End>(j % 3));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // A session that its compressor's own thread has released is closed by another one.
  for (std::size_t i = 0; i < clients.size(); ++i) closed.wait();
  for (std::size_t i = 0; i < clients.size() * frameCount; ++i) released.wait();
  // Each frame is released exactly once, even if its session ended before it was emitted.
  for (const Client& client : clients) EXPECT_EQ(client.released, frameCount);
}
