// The pictures of a video media. Frames build on others, and may lie in another order than they are shown in.
#pragma once

#include <cstdint>
#include <list>

#include "display.h"
#include "host/errors.h"
#include "host/memory.h"
#include "kinemo/image_sequences.h"
#include "picture.h"
#include "upcoming_pictures.h"

struct MediaHandler;

// Whether a codec can go on with frames of the other description.
bool describeSameImages(Handle a, Handle b);

// Where a film leaves what it shows now, as behind a cut or in a loop: the samples before that and behind it. 0: it does not.
struct NextClip {
  std::int64_t last = 0, first = 0;
};

class VideoDecoder {
 public:
  explicit VideoDecoder(MediaHandler& handler) : handler_(handler) {}
  ~VideoDecoder() { forget(); }
  VideoDecoder(const VideoDecoder&) = delete;
  VideoDecoder& operator=(const VideoDecoder&) = delete;

  // Decompresses what the sample builds on, as far as that has not been done, and the sample.
  // Where not all of its data is there, or its picture can come later and takes long, the answer is
  // dataStillArriving, and the next call goes on. A film that plays gets the latest picture on the way there
  // when it has stood still for long.
  [[nodiscard]] OSErr render(const ShownSample& shown, Picture* picture);
  // The sample whose picture was given last, also in place of another one.
  std::int64_t latest() const { return latest_; }
  // Whether the sample is the first one of a film, and builds on none before it. It comes sooner by itself: codecs that
  // decode ahead give their first picture only behind several others.
  bool beginsWith(std::int64_t sample) const;
  // An error: a picture that was made ahead has fewer pixels than are seen, and cannot get them.
  [[nodiscard]] OSErr makeLargeEnough(Picture* picture) { return upcoming_->makeLargeEnough(picture); }
  // What was made ahead is too small by now, or its clip is over.
  void endUpcoming() { upcoming_->end(); }
  // Comes before the sample that is to be shown is rendered. Where the film is about to come to one of another clip, its
  // pictures begin, and nobody waits for them. The answer is whether there is more to do until then.
  bool comeTo(std::int64_t shown, const NextClip& next);
  // The film is about to play from a sample on.
  void prepare(std::int64_t sample);
  // The samples are other ones now. New ones behind the last change nothing.
  void forget();

 private:
  // What a sample became. Only without an error there is a picture, unless it was left out.
  struct Frame {
    std::int64_t sample = 0;
    OSErr error = noErr;
    bool hasPicture = true;
    Picture picture;
  };
  using Frames = std::list<Frame>;

  // A large film that plays needs a codec that decodes ahead.
  bool usesUpcoming(const ShownSample& shown, bool plays);
  Component findCodec(std::int64_t sample);
  // False: there is no new one.
  bool takeUpcoming(const ShownSample& shown, bool plays, Picture* picture);
  bool isBetterHere(std::int64_t sample) const;
  bool isDue(std::int64_t sample) const;
  TimeValue64 earliestFor(const ShownSample& shown) const;
  void forgetOwn();

  bool goesOnTo(std::int64_t sample) const;
  void goTo(std::int64_t sample);
  [[nodiscard]] OSErr decodeUpTo(const ShownSample& wanted);
  bool goesBackTo(std::int64_t sample) const;
  bool isKeptFor(std::int64_t sample, std::int64_t wanted) const;
  bool isLatestWanted(const ShownSample& shown) const;
  bool isSkipped(std::int64_t sample, std::int64_t wantedTime) const;
  bool onlyLeadsOn(std::int64_t sample, const ShownSample& wanted) const;
  [[nodiscard]] OSErr decode(std::int64_t sample, bool waits, bool needsPicture);
  [[nodiscard]] OSErr decompress(Handle description, std::uint16_t flags);
  [[nodiscard]] OSErr begin(Handle description);
  std::int64_t timeOf(std::int64_t sample) const;

  Frames::iterator findKept(std::int64_t sample);
  void keepLast(std::int64_t wantedTime);
  void drop(Frames::iterator frame);
  void dropUnneeded();

  [[nodiscard]] OSErr hand(const Frame& frame, Picture* picture);
  void keepShownPicture();
  void endLoan(Picture* owner);
  void keepMemory(Picture* picture);
  void takeSpare(Picture* picture);

  MediaHandler& handler_;
  OwnedHandle description_;  // of the sequence
  ICMSequence sequence_ = nullptr;
  OwnedHandle data_;  // of the last frame, for the next one: pages of a new block have to be cleared first
  std::int64_t start_ = 0,
               next_ = 0;  // what was decompressed without a break, and where it goes on; 0: nothing
  Frame last_;
  std::int64_t latest_ = 0;    // the one whose picture was given last
  std::int64_t wanted_ = 0;    // the last one that was asked for
  std::int64_t lacking_ = 0;   // the last one that did not come ahead while the film stood still
  std::uint64_t takenAt_ = 0;  // when somebody got the last picture
  Frames kept_;                // from the way to the last one
  std::list<Picture> spare_;   // the memory of some that have gone

  UpcomingPictures ahead_[2]{{handler_, ahead_[1]}, {handler_, ahead_[0]}};
  UpcomingPictures *upcoming_ = &ahead_[0],
                   *following_ = &ahead_[1];  // of the clip that is seen, and of the next one
  Component codec_ = nullptr;                 // that was found last for a large film
  std::uint64_t asksAgainAt_ = 0;             // when it could not decode ahead
};
