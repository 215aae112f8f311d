// Samples of one media for another, so that a track can play what another one plays.
#pragma once

#include <set>
#include <vector>

#include "editing/edit_list.h"
#include "editing/sample_writer.h"
#include "editing/samples_there.h"
#include "kinemo/types.h"

// Copies what one segment needs. Edits that play the same samples, or samples that build upon the same ones,
// share them in the destination too.
class MediaCopy : public SampleWriter {
 public:
  using SampleWriter::SampleWriter;

  // Others have added samples to the destination, or are going to: no stretch ends at its end any more.
  void closeStretch();

  // What the destination is to play of the source's track, which need not have a media. Sound that comes back to where
  // it was cut out goes on there as if it had never been away: the destination has its samples already. A piece can
  // hold what several edits played there, and is parted where they met.
  std::vector<EditPiece> piecesBetween(Track track, TimeValue start, TimeValue end);

  // The source's data references of all samples that the destination needs for that.
  std::set<std::int16_t> dataRefsBetween(Track track, TimeValue start, TimeValue end) const;

  // Sees that the destination has what a piece of the source shows, and answers from when on the destination
  // shows it.
  [[nodiscard]] OSErr add(const EditPiece& piece, TimeValue64* mediaTime);

  // Others can change while they are shown, as sprites do.
  static bool showsStills(OSType mediaType) {
    return mediaType == 'vide' || mediaType == 'text' || mediaType == 'sbtl';
  }

 private:
  // Samples that the destination has already. Sample numbers count from 1.
  struct Copied {
    std::int32_t first, last, firstThere;
  };

  struct Needed {
    std::int32_t first, last;
  };

  [[nodiscard]] OSErr findNeeded(TimeValue64 start, TimeValue64 end, Needed* needed) const;
  [[nodiscard]] OSErr assureCopied(const Needed& needed, std::int32_t shown, Copied* copied);
  // The destination's scale, from a common beginning.
  TimeValue64 timeThere(TimeValue64 displayTime) const;
  [[nodiscard]] OSErr lastUntilThere(TimeValue64 end);
  bool canShare() const;
  std::vector<SamplesThere> findThere(std::int32_t first, std::int32_t last);
  [[nodiscard]] OSErr copySamples(std::int32_t first, std::int32_t last, std::int32_t* firstThere);

  std::vector<Copied> copied_;
};
