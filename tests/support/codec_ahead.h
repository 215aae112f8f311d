// A made-up codec that decodes ahead on a thread of its own, and films for it: see kinemo/decoding_ahead.h.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

#include "host/mirel/owned.h"
#include "host/pixel_buffers.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/calls/standard.h"
#include "kinemo/codec_parameters.h"
#include "kinemo/decoding_ahead.h"
#include "kinemo/kinemo.h"

class CodecAhead {
 public:
  // How it completes its frames. In another order: as they are stored.
  enum Manner { inOrder, late, twice, inAnotherOrder, notAll, lacksMemory, refuses };
  inline static Manner manner = inOrder;
  inline static int worksAhead = 0;  // instances
  inline static int opened = 0;      // of those, also when they have ended
  inline static int drawn = 0;       // frames, by the others
  // It waits before this frame; -1: before none.
  inline static std::atomic<int> stopsBefore = -1;
  inline static std::atomic<bool> hasStopped = false;
  // Whether it waits for a leave before each frame, and has one.
  enum Leave { needsNone, waits, isGiven };
  inline static std::atomic<int> leave = needsNone;
  inline static std::atomic<int> made = 0;    // frames
  inline static std::atomic<int> latest = 0;  // shade of a picture that the film has by now
  static void give(Leave next) {
    leave = next;
    leave.notify_all();
  }

  static constexpr OSType format = 'ahed';
  static constexpr int pictures = 40, picturesFromKeyFrame = 10, width = 2048, height = 1200;
  static constexpr TimeValue duration = 24;
  static constexpr std::size_t rows = 4;  // that are filled, which is enough for a corner
  // What they are filled with, beside a green that tells how many pixels across they were made with.
  static int shadeOf(int picture) { return 5 * (picture + 1); }
  static int greenOf(int pixelsAcross) { return pixelsAcross / 16; }

  static Component add() {
    static constexpr ComponentOperation operations[] = {
        {openComponentSelector, receiveCall<open>},
        {closeComponentSelector, receiveCall<close>},
        {ImageCodecPreDecompressSelector, receiveCall<prepare>},
        {ImageCodecBandDecompressSelector, receiveCall<draw>},
        {ImageCodecFlushSelector, receiveCall<flush>},
        {KMSetComponentPropertySelector, receiveCall<setProperty>}};
    return RegisterComponent(
        {{'imdc', format, 'test', componentIsThreadSafe, 0}, 1, "Works Ahead", operations, {}});
  }

  // Each second picture is stored behind the one that is shown after it. `damaged` has no data, and from `other` on the
  // film is of another kind, with pictures as large as all have otherwise.
  static Movie film(std::size_t bytesInFrame = 3, int damaged = -1, int other = -1, int firstWidth = width) {
    const Movie movie = NewMovie(0);
    OwnedHandle reference, description;
    const Handle memory = NewHandle(0);
    PtrToHand(&memory, reference.out(), sizeof memory);
    const Track track = NewMovieTrack(movie, width << 16, height << 16, 0);
    const Media media = NewTrackMedia(track, 'vide', 600, reference, 'hndl');
    ImageDescription image{};
    image.size = sizeof image;
    image.codec = format;
    image.width = static_cast<std::int16_t>(firstWidth);
    image.height = height;
    image.depth = 32;
    image.colorTableID = -1;
    PtrToHand(&image, description.out(), sizeof image);
    BeginMediaEdits(media);
    for (int i = 0; i < pictures; ++i) {
      const int place = i % picturesFromKeyFrame;
      const int shown = place == 0 || place == picturesFromKeyFrame - 1 ? i : place % 2 ? i + 1 : i - 1;
      std::string data(bytesInFrame, '\0');
      data[0] = static_cast<char>(i);
      data[1] = static_cast<char>(shown);
      data[2] = i == damaged;
      if (i == other) {
        image.spatialQuality = 1;
        image.width = width;
        std::memcpy(*Handle{description}, &image, sizeof image);
      }
      EXPECT_EQ(AddMediaSample2(media, data.data(), static_cast<Size>(data.size()), duration,
                                (shown - i + 1) * duration,
                                reinterpret_cast<SampleDescriptionHandle>(Handle{description}), 1,
                                place ? std::uint32_t{sampleIsNotSync} : 0, nullptr),
                noErr);
    }
    EndMediaEdits(media);
    InsertMediaIntoTrack(track, 0, duration, pictures * duration, 0x10000);
    return movie;
  }

 private:
  static void fill(void* pixels, std::size_t rowBytes, int width, int shade) {
    auto* const first = static_cast<std::uint8_t*>(pixels);
    std::memset(first, shade, rows * rowBytes);
    for (std::size_t i = 2; i < rows * rowBytes; i += 4) first[i] = static_cast<std::uint8_t>(greenOf(width));
  }
  static void fill(VIPixelBufferRef buffer, int shade) {
    fill(VIPixelBufferGetBaseAddress(buffer), VIPixelBufferGetBytesPerRow(buffer),
         VIPixelBufferGetWidth(buffer), shade);
  }

  struct Waiting {
    ICMSequence sequence;
    ICMCompletionProcRecord completion;
    Owned<VIPixelBufferPoolRef> buffers;
    bool isSeen;
    int shade;

    void complete(OSErr error, int flags, VIPixelBufferRef buffer = nullptr) {
      ICMDecompressCompleteWithBuffer(sequence, error, static_cast<std::int16_t>(flags), &completion, buffer);
    }
    void show() {
      constexpr int isDone = sourceIsDone | destinationIsDone | frameWasDecoded;
      if (!isSeen) return complete(noErr, isDone | frameIsLeftOut);
      Owned<VIPixelBufferRef> buffer;
      const Rect seen = size;
      const OSErr error = VIPixelBufferCreate(nullptr, seen.right, seen.bottom, 32, nullptr, buffer.out());
      if (error == noErr) fill(buffer, shade);
      complete(error, isDone, buffer);
      if (manner == twice) complete(error, isDone, buffer);
      latest = shade;
    }
  };
  struct Work {
    int number, shown;  // -1: nothing follows
    bool isDamaged;
    Waiting frame;
  };

  ~CodecAhead() {
    if (!thread_.joinable()) return;
    {
      const std::lock_guard lock(mutex_);
      ends_ = true;
    }
    hasNews_.notify_one();
    if (leave == waits) give(isGiven);
    thread_.join();
    --worksAhead;
  }

  // A frame shows something else where one is missing before it.
  int decode(int number, int shown) {
    constexpr int wrong = 255;
    const bool follows = number % picturesFromKeyFrame == 0 || number == std::exchange(last_, number) + 1;
    last_ = number;
    return follows ? shadeOf(shown) : wrong;
  }

  void run() {
    for (;;) {
      Work next{};
      {
        std::unique_lock lock(mutex_);
        hasNews_.wait(lock, [this] { return ends_ || !work_.empty(); });
        if (ends_) return;
        next = std::move(work_.front());
        work_.pop_front();
      }
      if (next.shown < 0) {
        showAllBut(0);
        continue;
      }
      if (stopsBefore == next.number) {
        hasStopped = true;
        stopsBefore.wait(next.number);
      }
      leave.wait(waits);
      next.frame.shade = decode(next.number, next.shown);
      Waiting begun = next.frame;
      {
        const std::lock_guard lock(mutex_);
        waiting_[next.shown] = {next.isDamaged, std::move(next.frame)};
      }
      showAllBut(manner == late ? 8 : manner == inAnotherOrder ? 0 : 2);
      begun.complete(noErr, sourceIsDone);
      ++made;
      int given = isGiven;
      leave.compare_exchange_strong(given, waits);
    }
  }

  void showAllBut(std::size_t count) {
    for (;;) {
      std::pair<bool, Waiting> shown;
      {
        const std::lock_guard lock(mutex_);
        if (waiting_.size() <= count) return;
        shown = std::move(waiting_.begin()->second);
        waiting_.erase(waiting_.begin());
      }
      if (manner == notAll && shown.second.shade % 7 == 0) continue;
      if (manner == lacksMemory) {
        shown.second.complete(memFullErr, sourceIsDone | destinationIsDone);
        continue;
      }
      shown.first ? shown.second.complete(damagedFrame, sourceIsDone | destinationIsDone)
                  : shown.second.show();
    }
  }

  static OSErr open(Word, ComponentInstance instance) {
    SetComponentInstanceStorage(instance, new CodecAhead);
    return noErr;
  }
  static OSErr close(CodecAhead* self, ComponentInstance) {
    delete self;
    return noErr;
  }
  static OSErr prepare(CodecAhead* self, CodecDecompressParams* parameters) {
    static constexpr Big<OSType> ownBuffers[] = {'glop', 0};
    if (self->thread_.joinable()) {
      parameters->capabilities->flags = codecCompletesItself;
      parameters->wantedPixelFormats = ownBuffers;
    } else {
      parameters->capabilities->wantedPixelSize = 32;
    }
    return noErr;
  }
  static OSErr draw(CodecAhead* self, CodecDecompressParams* parameters) {
    const auto* const data = reinterpret_cast<const std::uint8_t*>(parameters->data);
    if (!self->thread_.joinable()) {
      ++drawn;
      const int shade = self->decode(data[0], data[1]);
      if (data[2]) return damagedFrame;
      const PixMap& pixels = parameters->destination;
      fill(pixels.baseAddr, static_cast<std::size_t>(KMGetPixMapPtrRowBytes(&pixels)), width, shade);
      return noErr;
    }
    {
      const std::lock_guard lock(self->mutex_);
      self->work_.push_back({data[0],
                             data[1],
                             data[2] != 0,
                             {parameters->sequence, parameters->completion,
                              Owned<VIPixelBufferPoolRef>::retained(parameters->bufferPool),
                              !(parameters->frameFlags & frameOnlyLeadsOn), 0}});
    }
    self->hasNews_.notify_one();
    return noErr;
  }
  static OSErr flush(CodecAhead* self) {
    std::deque<Work> work;
    std::map<int, std::pair<bool, Waiting>> waiting;
    {
      const std::lock_guard lock(self->mutex_);
      work.swap(self->work_);
      waiting.swap(self->waiting_);
    }
    constexpr int dropped = sourceIsDone | destinationIsDone | frameWasDropped;
    for (Work& each : work)
      if (each.shown >= 0) each.frame.complete(noErr, dropped);
    for (auto& [shown, each] : waiting) each.second.complete(noErr, dropped);
    return noErr;
  }
  static OSErr setProperty(CodecAhead* self, OSType propertyClass, OSType property, Size, const void* value) {
    if (propertyClass != decodingAhead || manner == refuses) return codecCannotDoIt;
    if (property == sizeOfPictures) {
      size = *static_cast<const Rect*>(value);
      return noErr;
    }
    if (property == pictureMadeLarger) {
      const auto& [smaller, larger] = *static_cast<const LargerPicture*>(value);
      fill(larger, *static_cast<const std::uint8_t*>(VIPixelBufferGetBaseAddress(smaller)));
      return noErr;
    }
    if (property == decodesAhead) {
      self->thread_ = std::thread([self] { self->run(); });
      ++worksAhead;
      ++opened;
      return noErr;
    }
    {
      const std::lock_guard lock(self->mutex_);
      self->work_.push_back({0, -1, false, {}});
    }
    self->hasNews_.notify_one();
    return noErr;
  }

  inline static std::atomic<Rect> size{Rect{0, 0, height, width}};  // of the pictures

  int last_ = -1;  // that was decoded
  std::thread thread_;
  std::mutex mutex_;
  std::condition_variable hasNews_;
  std::deque<Work> work_;
  std::map<int, std::pair<bool, Waiting>> waiting_;  // by their order on the screen
  bool ends_ = false;
};
