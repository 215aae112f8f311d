// What decoders need and nobody is to see, as in front of a cut between key frames, takes a moment that hardly anybody
// notices who knows no edits at all.
#pragma once

#include <span>

#include "movie/shown_moments.h"
#include "moviefile/flattening/planned_track.h"
#include "moviefile/flattening/source_tracks.h"

class PlannedPictures : public PlannedTrack {
 public:
  // Where others are seen behind it, its gaps stay.
  PlannedPictures(Track from, Track to, SampleWriter* writer, TimeValue end, GapShows gaps)
      : PlannedTrack(from, to, writer, end),
        isSeenThrough_(gaps == GapShows::othersBehind || !isWhole()),
        canStay_(gaps == GapShows::nothing) {}
  static bool canPlan(Track track);
  [[nodiscard]] OSErr plan() override;

 private:
  // Pictures that follow each other in the source too, whatever edits play them.
  struct Scene {
    TimeValue64 first, last,
        end;  // in the source: when the first one appears, the last one, and the next one
    std::vector<PlayedEdit> edits;
    TimeValue64 startInMovie() const { return edits.front().start; }
    TimeValue64 endInMovie() const { return edits.back().end; }
  };

  [[nodiscard]] OSErr findScenes();
  bool canBeginClip(std::int32_t sample) const;
  [[nodiscard]] OSErr refineScale();
  void findGaps();
  [[nodiscard]] OSErr planGaps();
  [[nodiscard]] OSErr planScene(const Scene& scene);
  [[nodiscard]] OSErr planBlackBefore(const Scene& scene, std::int32_t first, bool* buildsOnIt);
  [[nodiscard]] OSErr planBlackHalfway(std::int32_t next);
  std::shared_ptr<const std::string> blackLike(ImageDescriptionHandle description, std::int32_t index,
                                               Size usualSize);
  [[nodiscard]] OSErr getNeeded(const Scene& scene, std::int32_t* first, std::int32_t* last) const;
  [[nodiscard]] OSErr getTimes(std::int32_t first, std::int32_t last, std::vector<TimeValue64>* shown,
                               std::vector<bool>* areKeys) const;
  void showPictures(const Scene& scene, const std::vector<TimeValue64>& shown,
                    std::span<const std::size_t> order, std::vector<TimeValue64>* there);
  [[nodiscard]] OSErr planReadingOn(std::int32_t key);
  bool isH265() const;
  TimeValue64 hide();
  void keepMargin();
  void beginEdit(TimeValue64 start);
  void planDecoding();

  const bool isSeenThrough_;
  const bool canStay_;  // the last picture, in a gap
  std::vector<Scene> scenes_;
  std::map<std::int32_t, std::shared_ptr<const std::string>> blacks_;  // for each description
  TimeValue64 shortestGap_ = 0, longestGap_ = 0;  // between scenes, in the new media; 0: there is none
  bool hidesLast_ = false;                        // the last sample that is planned is not seen
  int keysAtEnd_ = 0;  // key frames that last until the end of the last edit, or come later
};
