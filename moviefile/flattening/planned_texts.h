// Texts last as long as they are read, one after the other, so that one edit plays all of them: other programs cut them
// wrongly, or play a track from its beginning again where there is nothing to read. So there are texts without letters.
//
// But on a ground of its own such a text would cover the pictures behind it. Then the gaps stay, and the media begins with a
// text without letters that no edit shows: that is what other programs play there.
//
// The sound of a clip is often a little longer than its chapters. Other programs would list that as a chapter without a name,
// so texts that nobody sees last on until the next one where that is near.
#pragma once

#include "moviefile/flattening/planned_track.h"

class PlannedTexts : public PlannedTrack {
 public:
  using PlannedTrack::PlannedTrack;
  static bool canPlan(Track track);
  [[nodiscard]] OSErr plan() override;

 private:
  [[nodiscard]] OSErr refineScale();
  [[nodiscard]] OSErr addEmpty();
  void addText(std::int32_t sample);

  std::shared_ptr<const std::string> empty_;
};
