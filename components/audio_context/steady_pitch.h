// Sound that is heard faster or slower than it was recorded, at its own pitch: pieces of it at the usual speed, each
// joined with the one before it where the two are most alike. All of it runs on the device's thread.
#pragma once

#include <limits>

#include "track_reader.h"

// The last joint of a movie. Its tracks are joined at the same place, since they often hold the sides of one sound.
struct MovieJoint {
  double position = std::numeric_limits<double>::quiet_NaN();
  std::uint32_t shift = 0;
};

class SteadyPitch {
 public:
  SteadyPitch(double rate, std::uint32_t channels);
  bool isFor(double rate, std::uint32_t channels) const {
    return rate == rate_ && channels == output_.channels();
  }
  // After a jump. A small one, as at another speed, is joined like any two pieces.
  void begin(const AudioPlayedPart& part, double position);
  // As TrackReader::read. The track's own reader plays at the usual speed.
  std::uint32_t read(TrackReader& reader, const AudioSupplier& supplier, const AudioPlayedPart& part,
                     double position, double speed, std::uint32_t frames, MovieJoint* movie);
  const ChannelBuffers& output() const { return output_; }
  // The last frame that was heard before a jump that is joined; else NULL.
  const std::vector<float>* before() const { return hasTail_ ? &before_ : nullptr; }

 private:
  std::uint32_t readPiece(TrackReader& reader, const AudioSupplier& supplier, const AudioPlayedPart& part,
                          double position);
  std::uint32_t findJoint() const;
  float likeness(std::uint32_t shift) const;
  void join();

  const double rate_;
  // In frames: how long a piece is heard, how long two of them are heard together, how far a piece may be moved for
  // that, and every how many they are compared.
  const std::uint32_t length_, joint_, farthest_, step_;
  ChannelBuffers output_, piece_, tail_;  // the tail is what would have followed the last piece
  std::vector<float> last_, before_;
  double end_ = 0;  // where the movie was behind the last frame
  bool hasTail_ = false, isSilent_ = false;
  std::uint32_t next_ = 0, left_ = 0;  // of the piece
};
