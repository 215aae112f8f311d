// Frames that come early: several are decoded at once, each on a thread of its own, and one more thread makes the
// pixels. See kinemo/decoding_ahead.h.
#pragma once

#include <host/mirel/owned.h>
#include <host/mutex.h>
#include <host/pixel_buffers.h>
#include <kinemo/codec_parameters.h>
#include <kinemo/decoding_ahead.h>

#include <condition_variable>
#include <deque>
#include <list>
#include <map>
#include <memory>

#include "pixels.h"

class FramesAhead : public std::enable_shared_from_this<FramesAhead> {
 public:
  // NULL: the machine has no processors to spare for one more film.
  static std::shared_ptr<FramesAhead> make();
  FramesAhead(const FramesAhead&) = delete;
  FramesAhead& operator=(const FramesAhead&) = delete;

  OSErr add(const CodecDecompressParams& frame);
  void finish();
  void drop();
  // Pictures need no more pixels than these.
  void setSize(const Rect& size);
  OSErr makeLarger(const LargerPicture& pictures);
  // Comes last. Nobody waits until the decoder's threads are done with frames that nobody wants any more.
  void end();

 private:
  FramesAhead() = default;

  // The decoder gives frames back by their numbers.
  struct Waiting {
    ICMSequence sequence;
    ICMCompletionProcRecord completion;
    Owned<VIPixelBufferPoolRef> buffers;
    bool isSeen;

    void complete(OSErr error, int flags, VIPixelBufferRef buffer = nullptr);
  };
  // A picture with fewer pixels than its frame.
  struct Smaller {
    Owned<VIPixelBufferRef> picture;
    Frame frame;
  };
  struct Work {
    Packet packet;  // none: nothing follows
    std::int64_t number;
  };

  OSErr begin(ImageDescriptionHandle description);
  void run();
  void decode(const Work& work);
  void finishFrames(std::int64_t last);
  void showLeft();
  void show(const AVFrame& frame);
  void keepFrameOf(VIPixelBufferRef picture, const AVFrame& frame);
  void complete(std::int64_t number, OSErr error, int flags, VIPixelBufferRef buffer = nullptr);
  void completeBefore(std::int64_t number);

  Decoder decoder_;
  PixelMaker pixels_;
  std::deque<Frame> left_;  // that the decoder gave back when nothing followed, and the last of their numbers
  std::int64_t lastLeft_ = 0;
  bool hasThread_ = false;  // which has those above
  PixelMaker pixelsOfLarger_;
  std::int64_t last_ = 0;

  Mutex telling_;  // taken before the other one by the thread, while it completes frames
  Mutex mutex_;
  std::condition_variable hasNews_;
  std::deque<Work> work_ GUARDED_BY(mutex_);
  std::map<std::int64_t, Waiting> waiting_ GUARDED_BY(mutex_);
  std::list<Smaller> smaller_ GUARDED_BY(mutex_);
  Rect size_ GUARDED_BY(mutex_){};  // empty: the film's own
  bool mustForget_ GUARDED_BY(mutex_) = false, ends_ GUARDED_BY(mutex_) = false;
};
