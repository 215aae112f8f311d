// Sound in packets, as AAC and MP3 have it. Many programs know only a single edit, or none: so all pieces that begin with a
// packet follow each other in one, with silence between them. What begins inside of a packet has an edit of its own, and the
// packets that are only needed for decoding take no time that counts. So has each piece of MP3, or its first twentieth of a
// second would be lost.
//
// Clips with several rates or numbers of channels are always played by one edit: other programs decode a second in front of
// each, and take the settings of the wrong clip from there on. Such clips begin and end with whole packets, at most one beside
// their cut.
#pragma once

#include "kinemo/sound_descriptions.h"
#include "movie/shown_moments.h"
#include "moviefile/flattening/planned_track.h"

class PlannedSound : public PlannedTrack {
 public:
  using PlannedTrack::PlannedTrack;
  static bool canPlan(Track track);
  // Whether two tracks can be joined to one that can be planned.
  static bool hasNormalSpeed(Track track);
  [[nodiscard]] OSErr plan() override;

 private:
  [[nodiscard]] OSErr planClip(const PlayedEdit& edit);
  [[nodiscard]] OSErr addPackets(std::int32_t first, TimeValue64 later);
  [[nodiscard]] OSErr planSilence(const PlayedEdit& gap);
  [[nodiscard]] OSErr findSilence(Run* run, TimeValue64* duration) const;
  [[nodiscard]] OSErr beginEdit(TimeValue64 start, TimeValue64 time, std::int32_t* first);
  void playUntil(TimeValue64 end);
  void hide();
  double surplus() const;
  void endNear(TimeValue64 time);
  double lengthOf(SoundDescriptionHandle sound) const;

  bool hasSeveralFormats_ = false;
  bool isSpread_ = false;  // MP3 keeps bytes of a packet in those before it, which have to be decoded too
  TimeValue64 playedUntil_ = -1;  // of the source, by the last edit
  double packetLength_ = 0;       // of the last run, in the new media
  double heard_ = 0;              // how long all packets last that are planned
};
