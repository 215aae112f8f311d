// Movies on the screen whose frames are colours, so that a test can say what plays: "rrg" is red for 20 units
// and green for 10. A dot is nothing.
#pragma once

#include <deque>
#include <string>

#include "movie/records.h"
#include "tests/movie/video.h"

inline constexpr TimeValue frame = 10;

class Film {
 public:
  // Without frames it has no track.
  explicit Film(const std::string& frames = "") {
    if (!frames.empty()) addTrack(frames);
  }
  operator Movie() const { return stage_.movie; }

  Track addTrack(const std::string& frames, std::int16_t layer = 0) {
    const MemoryTrack& track = tracks_.emplace_back(*this, 'vide', Rect{0, 0, 1, 1}, layer);
    for (const char letter : frames) {
      track.add(std::vector{letter == 'r'   ? red
                            : letter == 'g' ? green
                            : letter == 'b' ? blue
                                            : black},
                frame);
    }
    return track;
  }

  // What is seen at each beginning of a frame.
  std::string plays() const {
    std::string all;
    for (TimeValue time = 0; time < GetMovieDuration(*this); time += frame) {
      SetMovieTimeValue(*this, time);
      UpdateMovie(*this);
      MoviesTask(*this, 0);
      all += screen(stage_.port, 1, 1)[0];
    }
    return all;
  }

 private:
  std::deque<MemoryTrack> tracks_;  // they own the data
  PictureMovie stage_;
};

// The edits of a track, as "20@5": 20 units of the movie that play the media from 5 on. "20@-" plays nothing,
// "20@5*2" is double speed.
inline std::string editsOf(Track track) {
  std::string all;
  TimeValue sum = 0;
  for (std::int32_t i = 0; i < (*track)->edits.count; ++i) {
    const TrackEditEntry edit = trackEdits(track)[i];
    sum += edit.trackDuration;
    all += (i ? " " : "") + std::to_string(edit.trackDuration) + '@' +
           (edit.mediaTime < 0 ? "-" : std::to_string(edit.mediaTime));
    if (edit.mediaRate != 0x10000) all += '*' + std::to_string(edit.mediaRate / 65536.0).substr(0, 4);
  }
  EXPECT_EQ((*track)->duration, sum);
  return all;
}
