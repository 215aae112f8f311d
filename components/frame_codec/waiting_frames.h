// Frames that are decoded already and are shown when their time comes.
#pragma once

#include <list>

#include "host/mutex.h"
#include "kinemo/codec_parameters.h"
#include "kinemo/time_callbacks.h"

struct WaitingFrame {
  explicit WaitingFrame(const CodecDecompressParams& parameters);
  ~WaitingFrame() { DisposeCallBack(callBack); }
  WaitingFrame(const WaitingFrame&) = delete;
  WaitingFrame& operator=(const WaitingFrame&) = delete;

  ICMSequence sequence;
  ICMCompletionProcRecord completion;
  TimeRecord time;
  Fixed rate;
  const void* pixels;  // where its picture lies
  KMCallBack callBack;
  class WaitingFrames* owner = nullptr;
};

class WaitingFrames {
 public:
  using List = std::list<WaitingFrame>;

  WaitingFrames() = default;
  ~WaitingFrames();
  WaitingFrames(const WaitingFrames&) = delete;
  WaitingFrames& operator=(const WaitingFrames&) = delete;

  // Comes before the frame is drawn. frameNotScheduled: it cannot wait.
  [[nodiscard]] OSErr prepare(const CodecDecompressParams& parameters, List* frame);
  // The frame is drawn. Its client may hear of it, and of others, before this returns.
  void add(List frame);
  void drop();

 private:
  [[nodiscard]] OSErr watch(TimeBase base);
  void show(const WaitingFrame* frame);
  void showDue();

  Mutex mutex_;
  List frames_ GUARDED_BY(mutex_);
  TimeBase base_ = nullptr;  // that they all wait for
  KMCallBack end_ = nullptr;
};
