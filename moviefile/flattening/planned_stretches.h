// Sound that is plain or plays at other speeds: stretches of the source, with silence between them. An hour of it has hundreds
// of millions of samples, so nobody plans them one by one. What needs nothing before it and plays at normal speed follows the
// last stretch in one edit, or many programs would play a track from its beginning again in a gap, or leave the gap out.
#pragma once

#include "editing/empty_samples.h"
#include "movie/shown_moments.h"
#include "moviefile/flattening/planned_track.h"
#include "moviefile/flattening/source_tracks.h"

class PlannedStretches : public PlannedTrack {
 public:
  PlannedStretches(Track from, Track to, SampleWriter* writer, TimeValue end, Speeds speeds)
      : PlannedTrack(from, to, writer, end), isLeftOut_(speeds == Speeds::others) {}
  static bool canPlan(Track track);
  [[nodiscard]] OSErr plan() override;

 private:
  struct Stretch {
    TimeValue64 start, end;  // in the new media
    TimeValue64 source;      // where it begins there; -1 for silence
  };

  std::vector<PlayedEdit> findClips() const;
  [[nodiscard]] OSErr findSilence();
  [[nodiscard]] OSErr planClip(const PlayedEdit& clip);
  void planGap(const PlayedEdit& gap);
  bool goesOnAt(TimeValue64 time) const;
  bool canBeSilentUntil(TimeValue64 end) const;
  void addSilenceUntil(TimeValue64 end);
  [[nodiscard]] OSErr write(TimeValue64 limit) override;
  [[nodiscard]] OSErr copySome(const Stretch& stretch, TimeValue64 end);
  [[nodiscard]] OSErr writeSilence(TimeValue64 end);
  [[nodiscard]] OSErr addRest(KMSampleTable table, TimeValue64 time) const;

  const bool isLeftOut_;  // by other programs
  std::vector<Stretch> stretches_;
  std::size_t next_ = 0;  // of these
  TimeValue64 written_ = 0;

  OwnedHandle description_;           // of the silence
  SilentSample silence_;              // lasts for 0 when none is known
  TimeValue64 silent_ = 0;            // how long that is planned
  TimeValue64 mostSilence_ = 0;       // and may be
  TimeValue64 silencesTogether_ = 0;  // as many as lie in one place, for a second at most
  std::int64_t silencePlace_ = -1;
};
