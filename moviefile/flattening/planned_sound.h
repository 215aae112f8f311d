// Sound in packets, as AAC and MP3 have it. Many programs know only a single edit, or none: so whole packets follow each
// other in one, with silence between them. Each plays what is nearest to its time, half a packet beside it at most, however
// many cuts there are.
//
// What a packet plays goes over into the next one. So the packet in which a clip begins plays the end of the last clip
// too, and the next ones are as they were.
#pragma once

#include "kinemo/sound_descriptions.h"
#include "movie/shown_moments.h"
#include "moviefile/flattening/planned_track.h"
#include "moviefile/flattening/source_tracks.h"

class PlannedSound : public PlannedTrack {
 public:
  // Of two tracks, many programs play the one that has something at the beginning. So what is played at normal speed begins
  // with silence there.
  PlannedSound(Track from, Track to, SampleWriter* writer, TimeValue end, Speeds speeds)
      : PlannedTrack(from, to, writer, end), beginsAtOnce_(speeds == Speeds::normal) {}
  static bool canPlan(Track track);
  static bool hasNormalSpeed(Track track);
  [[nodiscard]] OSErr plan() override;

 private:
  // Of the source.
  struct Packet {
    std::int32_t number;
    TimeValue64 appears, lasts;
  };

  [[nodiscard]] OSErr planClip(const PlayedEdit& edit);
  [[nodiscard]] OSErr planSilence(TimeValue64 end, TimeValue64 first);
  [[nodiscard]] OSErr join(TimeValue64 later, TimeValue64 time, Packet* first);
  [[nodiscard]] OSErr find(TimeValue64 time, Packet* packet) const;
  [[nodiscard]] OSErr addPackets(Packet first, const Packet& ownLast, TimeValue64 end);
  // What comes before a clip and behind it may be missing: nobody plays it.
  std::string readIfThere(std::int32_t packet) const;
  [[nodiscard]] OSErr addWhole(Packet* first);
  bool hasRoomFor(double packets) const;
  // Rounded times may part what plays on.
  TimeValue64 rounding() const { return scale_ / movieScale_ + 1; }
  void takeBack(TimeValue64 time, TimeValue64 earliest);

  const bool beginsAtOnce_;
  std::int32_t next_ = 0;         // of the source, behind the last one that is planned
  TimeValue64 packetLength_ = 0;  // of the last run
};
