// Pictures of a film that plays or is sent elsewhere, which its codec makes meanwhile: see kinemo/decoding_ahead.h.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <map>

#include "host/components.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "host/mutex.h"
#include "kinemo/decompression_sessions.h"
#include "kinemo/types.h"

struct MediaHandler;
class Picture;

class UpcomingPictures {
 public:
  // The other ones of the same film may take its codec over.
  UpcomingPictures(MediaHandler& handler, UpcomingPictures& other) : handler_(handler), other_(other) {}
  ~UpcomingPictures() { end(); }
  UpcomingPictures(const UpcomingPictures&) = delete;
  UpcomingPictures& operator=(const UpcomingPictures&) = delete;

  // Goes on at a key frame, with an instance of the codec that made the film's other pictures. False: it cannot. Who goes
  // back step by step wants some of the pictures before each next.
  bool begin(Component codec, std::int64_t keyFrame, bool goesBack);
  void end();
  // Whether the codec could go on with the sample behind these pictures.
  bool canGoOnWith(std::int64_t sample) const;
  // The film leaves its clip behind the sample, and no further frames are needed.
  void stopBehind(std::int64_t sample);
  // Begins at a key frame with the codec of the others, which get what it still has of theirs. False: it does not have all
  // their frames yet.
  bool takeOver(std::int64_t keyFrame);
  // To the others, which took it over.
  bool haveLostCodec() const { return state_ == State::finished && !session_; }
  // Whether the sample comes without beginning anew.
  bool leadTo(std::int64_t sample) const;

  // Hands over the next frames, and answers the sample whose picture it gives: the wanted one or, when that is late, the
  // latest one on the way there that is shown at `since` or later. 0: there is none yet.
  std::int64_t take(std::int64_t wanted, TimeValue64 since, Picture* picture);
  // Hands over the next frames on the way to the wanted one, as many as there is room for.
  void goOn(std::int64_t wanted, TimeValue64 since);
  // Whether the sample's picture is there.
  bool has(std::int64_t sample) const;
  // The sample with which a clip of another kind begins, to which the pictures have come; 0: none.
  std::int64_t otherImages() const;
  // Waits for the sample. False: there is no picture of it.
  bool takeNow(std::int64_t wanted, Picture* picture);
  // Gives a picture that was made smaller the pixels that are seen by now.
  [[nodiscard]] OSErr makeLargeEnough(Picture* picture);
  // Waits until the pictures from the sample on are there, as many as there is room for, but not for long.
  void prepare(std::int64_t sample);
  // Whether the sample, or one that it builds on, is still on its way from a server.
  bool waitForData(std::int64_t sample) const { return state_ == State::waitsForData && next_ <= sample; }
  // Whether nothing comes of the sample.
  bool lack(std::int64_t sample) const;

  static constexpr TimeValue64 noOther = INT64_MAX;  // for `since`: only the wanted one

 private:
  struct Frame {
    std::int64_t sample = 0;
    bool isSeen = true;
    bool isBegun = false, isDone = false;  // by the codec
    Owned<VIPixelBufferRef> buffer;
  };
  using Frames = std::map<std::int64_t, Frame>;  // by their order in the session
  enum class State {
    ended,         // no codec has anything of the film
    goesOn,        // the codec takes frames
    waitsForData,  // the same, but the next frame is still on its way
    finished,      // nothing follows what was handed over; its pictures still come
    failed         // the wanted picture will not come from here
  };

  [[nodiscard]] OSErr open(Component codec, Handle description);
  Rect wholeSize() const;
  void tellSize();
  // Pictures before `start` do not count.
  bool hasRoomFor(bool isSeen, TimeValue64 start);
  TimeValue64 keptSince(std::int64_t wanted, TimeValue64 since) const;
  // False: no more can be handed over now.
  bool handOver(std::int64_t wanted, TimeValue64 since);
  void handOverAll(std::int64_t wanted, TimeValue64 since);
  std::int64_t add(bool isSeen);
  void finish();
  [[nodiscard]] OSErr show(VIPixelBufferRef buffer, Picture* picture) const;
  Frames::iterator findBest(std::int64_t wanted, TimeValue64 since) REQUIRES(mutex_);
  std::uint32_t reports() const;
  // False: there are none for so long.
  bool waitForReports(std::uint32_t known, std::chrono::milliseconds patience);
  void report(std::int64_t number, std::uint32_t flags, VIPixelBufferRef buffer);
  // False: the frame is none of these.
  bool hear(std::int64_t number, std::uint32_t flags, VIPixelBufferRef buffer);
  void startAt(std::int64_t keyFrame, bool goesBack);

  MediaHandler& handler_;
  UpcomingPictures& other_;
  OwnedInstance codec_;
  OwnedHandle description_, data_;
  Owned<ICMDecompressionSessionRef> session_;
  Rect size_{};  // that the codec's pictures have from now on
  State state_ = State::ended;
  std::int64_t start_ = 0, next_ = 0;  // samples: the first that was handed over, and the next one
  std::int64_t last_ = INT64_MAX;      // that is needed
  bool goesBack_ = false;

  mutable Mutex mutex_;
  std::condition_variable hasNews_;
  Frames frames_ GUARDED_BY(mutex_);  // from the shown one on
  std::uint32_t reports_ GUARDED_BY(mutex_) = 0;
};
