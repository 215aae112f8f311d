/*
 * Decodes video on a thread of its own, ahead of the time when pictures are needed. add numbers a
 * frame, notes in waiting_ whom to tell and queues its packet; run decodes, draws into a buffer
 * and completes the frame by that number. mutex_ guards the queues and is not held during
 * completions. telling_ is held by the thread while it completes, and is taken before mutex_ where
 * both are needed. The thread keeps the object alive until end is called.
 */
#include "ahead.h"

#include <kinemo/errors.h>
#include <malloc.h>

#include <algorithm>
#include <atomic>
#include <iterator>
#include <system_error>
#include <thread>
#include <utility>

#include "video.h"

extern "C" {
#include <libavutil/cpu.h>
}

namespace {

// More would only need more memory: each of them has a picture of its own.
constexpr int mostThreads = 6;

// Goes down in end and not with the object, so end must be called once for each one made.
std::atomic<int> count = 0;  // that there are

OSErr draw(PixelMaker* maker, const AVFrame& frame, VIPixelBufferRef to) {
  return maker->draw(frame, frame.width, frame.height,
                     {static_cast<std::uint8_t*>(VIPixelBufferGetBaseAddress(to)),
                      static_cast<int>(VIPixelBufferGetBytesPerRow(to)), VIPixelBufferGetWidth(to),
                      VIPixelBufferGetHeight(to)});
}

// With 4 processors this gives 4 threads, with 16 it gives 6. decode reads the number again to
// judge how long a frame may be under way.
void prepare(AVCodecContext* context, void*) {
  context->thread_type = FF_THREAD_FRAME;
  context->thread_count = std::min(av_cpu_count(), mostThreads);
}

}  // namespace

std::shared_ptr<FramesAhead> FramesAhead::make() {
  // One more begins while the clip before it still plays.
  constexpr int processorsForEach = 3;
  // With 8 processors the counts 0, 1 and 2 pass, as 0, 3 and 6 are no more than 8; a fourth would
  // need 9 and gets null. The first one always passes.
  if (count++ * processorsForEach <= av_cpu_count()) return std::shared_ptr<FramesAhead>(new FramesAhead);
  --count;
  return nullptr;
}

// Whoever is told of frames can be gone when this returns.
void FramesAhead::end() {
  --count;
  std::map<std::int64_t, Waiting> waiting;
  std::list<Smaller> smaller;  // buffers go under no lock
  {
    // The thread holds telling_ from looking a frame up until it has completed it, so this waits
    // for a completion under way there. Those that come later find waiting_ empty.
    const Lock told(telling_);
    const Lock lock(mutex_);
    waiting.swap(waiting_);
    smaller.swap(smaller_);
    ends_ = true;
  }
  hasNews_.notify_one();
}

void FramesAhead::Waiting::complete(OSErr error, int flags, VIPixelBufferRef buffer) {
  ICMDecompressCompleteWithBuffer(sequence, error, static_cast<std::int16_t>(flags), &completion, buffer);
}

OSErr FramesAhead::begin(ImageDescriptionHandle description) {
  if (const OSErr error = openVideo(&decoder_, description, prepare, nullptr)) return error;
  pixels_.begin(description);
  pixelsOfLarger_.begin(description);
  try {
    // The thread is detached and nobody joins it, so it holds a shared_ptr to this. The decoder
    // goes before malloc_trim, or its memory would still be in use.
    std::thread([self = shared_from_this()] {
      self->run();
      self->decoder_ = Decoder();
      malloc_trim(0);  // its pictures are much, and what is free between others stays with the program
    }).detach();
    hasThread_ = true;
  } catch (const std::system_error&) {
    return memFullErr;
  }
  return noErr;
}

OSErr FramesAhead::add(const CodecDecompressParams& frame) {
  if (!hasThread_) {
    if (const OSErr error = begin(frame.description)) return error;
  }
  // Numbers begin at 1, as run takes 0 without a packet to mean that there is no work.
  Work work{Packet(av_packet_alloc()), ++last_};
  if (!work.packet || !fill(work.packet.get(), frame.data, frame.dataSize)) return memFullErr;
  // The decoder gives frames back in the order of display; the number in pts leads each to its
  // entry in waiting_.
  work.packet->pts = work.packet->dts = work.number;
  {
    const Lock lock(mutex_);
    // Entry and packet go in under one lock, so the thread cannot decode a frame that nobody waits
    // for yet. The pool is retained until then.
    waiting_[work.number] = {frame.sequence, frame.completion,
                             Owned<VIPixelBufferPoolRef>::retained(frame.bufferPool),
                             !(frame.frameFlags & frameOnlyLeadsOn)};
    work_.push_back(std::move(work));
  }
  hasNews_.notify_one();
  return noErr;
}

void FramesAhead::finish() {
  {
    const Lock lock(mutex_);
    // A null packet with a number marks the end of a clip: up to there the decoder must give
    // everything back.
    work_.push_back({nullptr, last_});
  }
  hasNews_.notify_one();
}

// Whoever wants it goes on at once; the thread comes later.
void FramesAhead::drop() {
  std::map<std::int64_t, Waiting> dropped;
  {
    const Lock lock(mutex_);
    work_.clear();
    dropped = std::exchange(waiting_, {});
    // The thread flushes the decoder before it takes new work, so packets added after this are not
    // lost.
    mustForget_ = true;
  }
  hasNews_.notify_one();
  for (auto& [number, frame] : dropped)
    frame.complete(noErr, sourceIsDone | destinationIsDone | frameWasDropped);
}

void FramesAhead::setSize(const Rect& size) {
  const Lock lock(mutex_);
  size_ = size;
}

OSErr FramesAhead::makeLarger(const LargerPicture& pictures) {
  Frame frame;
  {
    const Lock lock(mutex_);
    const auto found = std::find_if(smaller_.begin(), smaller_.end(), [&](const Smaller& each) {
      return each.picture.get() == pictures.smaller;
    });
    if (found == smaller_.end()) return paramErr;
    // The clone shares the pixels with the kept frame, so drawing needs no lock even if the entry
    // goes meanwhile.
    frame.reset(av_frame_clone(found->frame.get()));
  }
  if (!frame) return memFullErr;
  // Has a PixelMaker of its own, since the thread may be using pixels_ at the same time.
  const OSErr error = draw(&pixelsOfLarger_, *frame, pictures.larger);
  if (error == noErr) keepFrameOf(pictures.larger, *frame);
  return error;
}

// As long as somebody else has the picture.
void FramesAhead::keepFrameOf(VIPixelBufferRef picture, const AVFrame& frame) {
  // A picture of full size cannot gain from being drawn again, so its frame is not kept.
  if (VIPixelBufferGetWidth(picture) == frame.width && VIPixelBufferGetHeight(picture) == frame.height)
    return;
  Frame kept(av_frame_clone(&frame));
  std::list<Smaller> over;  // their buffers go under no lock
  const Lock lock(mutex_);
  for (auto each = smaller_.begin(); each != smaller_.end();) {
    const auto next = std::next(each);
    // A count of 1 means that only this list still holds the picture. next is taken before, as
    // splice moves the entry into the other list.
    if (MRGetRetainCount(each->picture.get()) == 1) over.splice(over.end(), smaller_, each);
    each = next;
  }
  if (kept) smaller_.push_back({Owned<VIPixelBufferRef>::retained(picture), std::move(kept)});
}

void FramesAhead::run() {
  for (;;) {
    Work next{};
    bool mustForget = false;
    {
      Lock lock(mutex_);
      hasNews_.wait(lock.toWait(), [this] {
        mutex_.isHeld();
        // Left frames keep the thread awake: it shows one in each round, between packets of the
        // next clip.
        return ends_ || mustForget_ || !work_.empty() || !left_.empty();
      });
      if (ends_) return;
      mustForget = std::exchange(mustForget_, false);
      if (!mustForget && !work_.empty()) {
        next = std::move(work_.front());
        work_.pop_front();
      }
    }
    if (mustForget) {
      left_.clear();
      avcodec_flush_buffers(decoder_.context());
      continue;
    }
    if (next.packet) {
      decode(next);
    } else if (next.number != 0) {
      finishFrames(next.number);
    }
    showLeft();
  }
}

// The next frames can begin another clip: the decoder gets them before these have their pixels.
void FramesAhead::finishFrames(std::int64_t last) {
  decoder_.decode(nullptr, [this](const AVFrame& frame) {
    if (Frame left{av_frame_clone(&frame)}) left_.push_back(std::move(left));
  });
  // After a null packet the decoder takes no more until it is flushed.
  avcodec_flush_buffers(decoder_.context());
  lastLeft_ = last;
}

void FramesAhead::showLeft() {
  if (!left_.empty()) {
    show(*left_.front());
    left_.pop_front();
  }
  // If the clip ended with 40, whatever still waits below 41 will not come any more and is
  // completed as damaged.
  if (left_.empty()) completeBefore(lastLeft_ + 1);
}

void FramesAhead::decode(const Work& work) {
  // An error may be that of an earlier frame.
  decoder_.decode(work.packet.get(), [this](const AVFrame& frame) {
    while (!left_.empty()) showLeft();
    show(frame);
  });
  // No format lets a frame wait for more than 16 others.
  constexpr int mostReordered = 16;
  // With 6 threads and packet 50 the limit is 50 - 6 - 16 = 28, so frames up to 27 count as lost.
  completeBefore(work.number - decoder_.context()->thread_count - mostReordered);
  const Lock telling(telling_);
  Waiting begun;
  {
    const Lock lock(mutex_);
    const auto found = waiting_.find(work.number);
    if (found == waiting_.end()) return;
    // A copy, as the entry must stay for show. This completion only gives back the source data;
    // the picture has its own.
    begun = found->second;
  }
  begun.complete(noErr, sourceIsDone);
}

void FramesAhead::show(const AVFrame& frame) {
  Owned<VIPixelBufferPoolRef> buffers;
  Rect size;
  bool isSeen = false;
  {
    const Lock lock(mutex_);
    size = size_;
    const auto found = waiting_.find(frame.pts);
    if (found == waiting_.end()) return;
    buffers = found->second.buffers;
    isSeen = found->second.isSeen;
  }
  constexpr int isDone = sourceIsDone | destinationIsDone | frameWasDecoded;
  if (!isSeen) return complete(frame.pts, noErr, isDone | frameIsLeftOut);
  Owned<VIPixelBufferRef> buffer;
  // One shorter side is enough: a size of 640 by 360 for a frame of 1920 by 1080 gets a new small
  // buffer, while an empty size means no limit and takes one from the pool.
  const bool isSmaller = !EmptyRect(&size) && (size.right < frame.width || size.bottom < frame.height);
  OSErr error = isSmaller ? VIPixelBufferCreate(nullptr, size.right, size.bottom, 32, nullptr, buffer.out())
                          : VIOpenGLBufferPoolCreateOpenGLBuffer(nullptr, buffers, buffer.out());
  if (error == noErr) error = draw(&pixels_, frame, buffer);
  if (error == noErr) keepFrameOf(buffer, frame);
  complete(frame.pts, error, isDone, buffer);
}

// Unless nobody wants it any more.
void FramesAhead::complete(std::int64_t number, OSErr error, int flags, VIPixelBufferRef buffer) {
  const Lock telling(telling_);
  Waiting frame;
  {
    const Lock lock(mutex_);
    const auto found = waiting_.find(number);
    // drop or end may have emptied the map while the picture was drawn. Taking the entry out under
    // the lock keeps a frame from being completed twice.
    if (found == waiting_.end()) return;
    frame = std::move(found->second);
    waiting_.erase(found);
  }
  frame.complete(error, flags, buffer);
}

// Those that the decoder has not given back are damaged.
void FramesAhead::completeBefore(std::int64_t number) {
  const Lock telling(telling_);
  for (;;) {
    Waiting lost;
    {
      const Lock lock(mutex_);
      // The map is sorted, so the first entry is the oldest. It is looked up anew each time,
      // because the lock is open during the completion.
      const auto first = waiting_.begin();
      if (first == waiting_.end() || first->first >= number) return;
      lost = std::move(first->second);
      waiting_.erase(first);
    }
    lost.complete(damagedFrame, sourceIsDone | destinationIsDone);
  }
}
