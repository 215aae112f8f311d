/*
 * Checks shownAt() against a slow reckoning of its own on randomly edited tracks. RandomFilm lays
 * twelve pictures once and remembers where each begins; change() then replaces the scales and the
 * edit list, which leaves those beginnings valid. A moment has to be drawn after change(), as its
 * range is the new duration. The test asks shownAt() for the span around that moment and compares
 * it with pictureAt(), beginsAnew() and the searches of GetTrackNextInterestingTime.
 */
#include "movie/shown_moments.h"

#include <algorithm>
#include <random>

#include "movie/records.h"
#include "tests/movie/video.h"

namespace {

// A film with one track, whose pictures, cuts, rates and scales are others each time.
class RandomFilm {
 public:
  explicit RandomFilm(std::uint32_t seed) : random_(seed), track_(movie_, 'vide', {0, 0, 4, 4}) {
    for (TimeValue64 time = 0; std::ssize(begins_) < 12;) {
      begins_.push_back(time);
      // Half of the pictures last 1 to 4 units and the others up to 2000, so that some are shorter
      // than one unit of a coarse movie scale. No duration is 0, which keeps begins_ strictly
      // ascending for the binary searches.
      const TimeValue duration = 1 + below(below(2) ? 4 : 2000);
      track_.add({red}, duration);
      time += duration;
      mediaEnd_ = time;
    }
  }

  void change() {
    constexpr TimeScale scales[] = {24,    600,   1000,  24000, 24000 * 1001 / 1000,
                                    30000, 44100, 48000, 90000, 10'000'000};
    (*movie_.movie)->timeScale = scales[below(std::size(scales))];
    (*track_.media)->timeScale = scales[below(std::size(scales))];
    std::vector<TrackEditEntry> edits;
    // Media units in one movie unit: 600 to 24 gives 25.
    const double unit = static_cast<double>((*track_.media)->timeScale) / (*movie_.movie)->timeScale;
    for (int i = 1 + below(4); i > 0; --i) {
      // Half of the edits play at rate 1; the others at anything from 1/65536 to 4, as 0x40000 is
      // 4.0 in 16.16.
      const Fixed rate = below(2) ? 0x10000 : 1 + below(0x40000);
      const bool isEmpty = below(8) == 0, begins = below(3) == 0;
      TimeValue64 from = begins ? begins_[below(begins_.size())] : below(mediaEnd_);
      // Some go on where the one before has ended.
      if (!edits.empty() && edits.back().mediaTime >= 0 && below(3) == 0)
        from = std::min(edits.back().mediaTime +
                            trackToMediaTime(track_, edits.back().trackDuration, edits.back().mediaRate),
                        mediaEnd_ - 1);
      // How many movie units the rest of the media lasts: 1000 media units at 25 to one and rate 2
      // last 1000 / 25 / 2 = 20.
      const double most = static_cast<double>(mediaEnd_ - from) / unit * 65536 / rate;
      // A tenth more than that is allowed, so some edits run past the end of the media: 20 becomes
      // 1 to 22. The upper bound keeps the sum of four edits within 32 bits.
      const auto duration = static_cast<TimeValue>(1 + below(std::clamp(most * 1.1, 1.0, 1e8)));
      edits.push_back({duration, isEmpty ? -1 : from, rate});
    }
    setEdits(track_, edits);
    (*movie_.movie)->duration = (*track_.track)->duration;
  }

  TimeValue randomMoment() { return below((*track_.track)->duration); }

  // The picture that the track shows, from 1; 0 for none.
  std::int64_t pictureAt(TimeValue64 moment) const {
    const TimeValue64 mediaTime = TrackTimeToMediaDisplayTime(moment, track_);
    // Counting the beginnings that are not after the time gives the number from 1: with beginnings
    // 0, 3 and 10, time 3 is in picture 2.
    return mediaTime < 0 ? 0 : std::upper_bound(begins_.begin(), begins_.end(), mediaTime) - begins_.begin();
  }
  // Whether an edit begins there together with its picture.
  bool beginsAnew(TimeValue64 moment) const {
    // Two edits in a row can show the same picture, which pictureAt() can't tell apart. The second
    // still starts a new span if it enters the picture at its very beginning.
    TimeValue start = 0;
    TimeValue mediaTime = 0;
    GetTrackEditInfo(track_, GetTrackEditIndex(track_, static_cast<TimeValue>(moment)), &start, nullptr,
                     &mediaTime, nullptr, nullptr);
    return start == moment && std::binary_search(begins_.begin(), begins_.end(), mediaTime);
  }

  TimeValue next(TimeValue from, int flags, Fixed rate) const {
    TimeValue found = 0;
    GetTrackNextInterestingTime(track_, static_cast<std::int16_t>(flags), from, rate, &found, nullptr);
    return found;
  }

  std::string description() const {
    std::string text =
        std::to_string((*movie_.movie)->timeScale) + " to " + std::to_string((*track_.media)->timeScale);
    for (std::int32_t i = 0; i < (*track_.track)->edits.count; ++i) {
      const TrackEditEntry edit = trackEdits(track_)[i];
      text += " {" + std::to_string(edit.trackDuration) + ", " + std::to_string(edit.mediaTime) + ", " +
              std::to_string(edit.mediaRate) + "}";
    }
    for (TimeValue64 time : begins_) text += ' ' + std::to_string(time);
    return text;
  }

  Track track() const { return track_; }

 private:
  template <typename Number>
  int below(Number limit) {
    // Gives 0 to limit - 1, and 0 for a limit below 1.
    return static_cast<int>(random_() % static_cast<std::uint32_t>(std::max<Number>(limit, 1)));
  }

  std::mt19937 random_;
  // The movie stands before the track because members are made in this order and the track is made
  // in the movie.
  const PictureMovie movie_;
  const MemoryTrack track_;
  std::vector<TimeValue64> begins_;
  TimeValue64 mediaEnd_ = 0;
};

}  // namespace

TEST(ShownMoments, BeginAndEndWithThePicture) {
  for (std::uint32_t seed = 1; seed <= 50; ++seed) {
    RandomFilm film(seed);
    for (int i = 0; i < 100; ++i) {
      film.change();
      const TimeValue moment = film.randomMoment();
      const ShownByTrack shown = shownAt(film.track(), moment);
      const auto [first, end] = shown.moments;
      const std::int64_t picture = film.pictureAt(moment);
      SCOPED_TRACE(testing::Message()
                   << film.description() << " at " << moment << ": " << first << " to " << end);
      ASSERT_EQ(shown.sample, picture);
      ASSERT_LE(first, moment);
      ASSERT_GT(end, moment);
      // Where nothing is shown, it is enough that the span contains the moment.
      if (picture == 0) continue;
      ASSERT_EQ(film.pictureAt(first), picture);
      ASSERT_EQ(film.pictureAt(end - 1), picture);
      // The span must not be too short either: beyond both ends there is another picture, or the
      // same one begun anew.
      ASSERT_TRUE(film.pictureAt(first - 1) != picture || film.beginsAnew(first));
      ASSERT_TRUE(film.pictureAt(end) != picture || film.beginsAnew(end));

      constexpr int stay = nextTimeMediaSample | nextTimeEdgeOK;
      const auto begin = static_cast<TimeValue>(first);
      // With nextTimeEdgeOK a search from the beginning finds the beginning itself, forwards and
      // backwards.
      ASSERT_EQ(film.next(begin, stay, 0x10000), begin);
      ASSERT_EQ(film.next(begin, stay, -0x10000), begin);
      ASSERT_EQ(film.next(moment, stay, -0x10000), begin);
      // Without that flag the forward search leaves the present picture and lands on the end of
      // the span. This is compared where another picture follows, not before a gap or the end of
      // the track.
      if (film.pictureAt(end) != 0) {
        ASSERT_EQ(film.next(moment, nextTimeMediaSample, 0x10000), end);
      }
    }
  }
}
