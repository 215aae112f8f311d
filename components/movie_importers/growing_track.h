// A track that gets its samples bit by bit, at the times that their file names. The movie can be edited
// meanwhile: what is said of the track here is what it would be like without that.
#pragma once

#include <optional>
#include <vector>

#include "fragment_reader.h"
#include "kinemo/kinemo.h"

// The last edit of a track that goes on for as long as there are samples.
struct OpenEdit {
  TimeValue64 trackStart = 0, mediaStart = 0;  // in the time scales of the movie and of the media
  TimeValue64 fileScale = 0;                   // in which fragments count, if not in that of the media
  // Of a track that has samples already: how much longer than in the file the first one lasts.
  TimeValue64 longerFirst = 0;
};

// A last edit can be as long as the film with its fragments. Until they come the track plays what is there.
[[nodiscard]] OSErr endEditsWithMedia(Track track);

class GrowingTrack {
 public:
  // One that fills the time shows its first picture from the beginning.
  GrowingTrack(Track track, const std::optional<OpenEdit>& edit, bool fillsTime);
  // The file's time at which the movie begins, in seconds. Before the first fragment.
  void beginAt(double origin);
  // False when it is gone, and cannot come back.
  bool isThere() const { return media_ && GetTrackMedia(track_) == media_; }
  TimeValue64 duration() const { return duration_; }
  TimeValue64 mediaScale() const { return mediaScale_; }
  bool hasSound() const;
  // Tells the media that the file has samples which cannot be read.
  void lacksSamples() const;

  [[nodiscard]] OSErr add(const TrackFragment& fragment);
  // A last sample without a duration waits for the next fragment, and so does an empty text. This adds it when none
  // follows, unless it is one.
  [[nodiscard]] OSErr finish();
  // Shows the last picture until this time of the movie, or until more come. TrackEdits::lastUntil does the same
  // for films that are not in fragments.
  [[nodiscard]] OSErr stayUntil(TimeValue64 end);
  // Plays what the media has got since the last time.
  [[nodiscard]] OSErr play();

 private:
  [[nodiscard]] OSErr addWhole(const TrackFragment& fragment);
  [[nodiscard]] OSErr addSamples(const std::vector<SampleRun>& runs, std::uint32_t description);
  [[nodiscard]] OSErr addWaiting(const std::optional<std::int64_t>& nextTime);
  [[nodiscard]] OSErr stayNoLonger();
  [[nodiscard]] OSErr lengthenLast(TimeValue64 more);
  void goOnAt(TimeValue64 fileTime);
  TimeValue64 lengthenFirst(std::vector<SampleRun>* runs) const;
  void followFirstEdit(std::int32_t editCount);
  void measure();
  TimeValue64 foreignMedia() const { return GetMediaDecodeDuration(media_) - decoded_; }
  // Whether two media times differ by no more than what is rounded.
  bool isSame(TimeValue64 one, TimeValue64 other) const;
  TimeValue64 toMovie(TimeValue64 mediaTime) const;
  TimeValue64 toMedia(TimeValue64 movieTime) const;

  const Track track_;
  const Media media_;
  const TimeValue64 mediaScale_, movieScale_;
  std::optional<TrackFragment> waiting_;
  // Of the media with nothing but the file's samples: others are pasted into it, too.
  TimeValue64 decoded_ = 0, shown_ = 0;  // how long it is, and when its last picture ends
  TimeValue64 lastDuration_ = 0;         // of its last sample
  TimeValue64 foreignBefore_ = 0;        // how much others there were then
  TimeValue64 played_ = 0;               // until when the track plays it
  // Of the track.
  TimeValue64 duration_ = 0;
  TimeValue64 runStart_ = 0,
              runMedia_ = 0;     // since when it plays without a gap, and from which media time on
  TimeValue64 start_ = -1;       // where the track plays what comes next; -1: where it ends
  TimeValue64 missing_ = 0;      // how far the file's time is ahead of the media's, which has no gaps
  TimeValue64 ahead_ = 0;        // how far the file's time is ahead of the track's
  bool fillsBeginning_ = false;  // until its first picture has come
  // How much of that comes from a pause since the last sample.
  std::optional<TimeValue64> paused_;
  // How much longer the last picture stays than its file says, in the media and in the movie.
  TimeValue64 stays_ = 0, staysInMovie_ = 0;
};
