// Samples of one media for another, so that a track can play what another one plays.
#pragma once

#include <string>
#include <vector>

#include "editing/edit_list.h"
#include "editing/sample_writer.h"
#include "editing/samples_there.h"
#include "host/component_call.h"
#include "host/memory.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/types.h"

// How long a piece lasts, and its edit from there on, in the time scale of the destination.
struct PieceLength {
  TimeValue64 piece, left;
};

// Copies what one segment needs. Edits that play the same samples, or samples that build upon the same ones,
// share them in the destination too.
class MediaCopy : public SampleWriter {
 public:
  MediaCopy(Media from, Media to, Mode mode) : SampleWriter(from, to, mode) {}
  // For a file of its own.
  MediaCopy(Media from, Media to, Movie client, std::int64_t* place)
      : SampleWriter(from, to, client, place), isForOthers_(true) {}

  // Others have added samples to the destination, or are going to: no stretch ends at its end any more.
  void closeStretch();

  // What the destination is to play of the source's track, which need not have a media. Sound that comes back to where
  // it was cut out goes on there as if it had never been away: the destination has its samples already. A piece can
  // hold what several edits played there, and is parted where they met.
  std::vector<EditPiece> piecesBetween(Track track, TimeValue start, TimeValue end);

  // Sees that the destination has what a piece of the source shows, and answers from when on the destination
  // shows it. When the next piece goes on with the same edit, what it shows will lie behind that.
  [[nodiscard]] OSErr add(const EditPiece& piece, TimeValue64* mediaTime);

  // The speed at which the edit played the piece that its samples now have themselves: then it plays them as
  // they are. Other programs know no other speeds. Of sound that would be another pitch.
  Fixed speedOf(const EditPiece& piece) const;

  // How far its answer for the next piece of the same edit can be from where this one ends, for that reason.
  TimeValue64 roundingOf(const EditPiece& piece) const;

  // The same for a piece of a gap. In a file of its own sound has silence there, if some is known, and text nothing to read:
  // many programs play a track from its beginning again in a gap, or leave the gap out. -1 for nothing.
  [[nodiscard]] OSErr addGap(const PieceLength& length, bool startsInside, TimeValue64* mediaTime);

  bool isForOthers() const { return isForOthers_; }
  static bool isText(OSType mediaType) { return mediaType == 'text' || mediaType == 'sbtl'; }
  // Others can change while they are shown, as sprites do.
  static bool showsStills(OSType mediaType) { return mediaType == 'vide' || isText(mediaType); }

  // In a file of its own texts last as long as they are read, one after the other, so that one edit plays all of
  // them: other programs cut them wrongly. Their data lies where their edit begins.
  bool writesTexts() const;
  [[nodiscard]] OSErr addTexts(const EditPiece& piece, const PieceLength& length, TimeValue64* mediaTime);

  // Before anything else, when all of the track is going to be copied into a file of its own. Behind a text with a ground
  // of its own there may be pictures, which are seen in its gaps: so these stay, and the media begins with a text without
  // letters, which no edit shows. That is what other programs play there.
  [[nodiscard]] OSErr beginWhole();

 private:
  // Many programs leave out a picture of which an edit plays only the end, and show all that follows too early.
  // So such a picture begins in a file of its own when it is seen first.
  struct LateSample {
    std::int32_t number = 0;  // 0: there is none
    TimeValue64 from = 0;     // in the source
    TimeValue64 by = 0;       // how much of it is missing
  };

  // How samples differ from those of the source.
  struct Change {
    Fixed speed;  // at which the edit played them that they were copied for
    LateSample late = {};
  };

  // Samples that the destination has already. Sample numbers count from 1.
  struct Copied {
    std::int32_t first, last, firstThere;
    std::int32_t basis;  // from here on the samples lie before it that it builds upon
    Change change;
  };

  struct Needed {
    std::int32_t first, last;
  };

  [[nodiscard]] OSErr findNeeded(TimeValue64 start, TimeValue64 end, Needed* needed) const;
  bool standsStill() const;
  bool goesOn(const EditPiece& piece) const;
  [[nodiscard]] OSErr findChange(const EditPiece& piece, Change* change) const;
  [[nodiscard]] OSErr assureCopied(const Needed& needed, std::int32_t shown, std::int32_t lastOfEdit,
                                   const EditPiece& piece);
  bool canShare() const;
  std::vector<SamplesThere> findThere(std::int32_t first, std::int32_t last);
  [[nodiscard]] OSErr copySamples(std::int32_t first, std::int32_t last, const Change& change,
                                  std::int32_t* firstThere);
  [[nodiscard]] OSErr addSilence(TimeValue64 duration);
  [[nodiscard]] OSErr addSample(SampleDescriptionHandle description, std::int64_t place, std::uint32_t size,
                                TimeValue64 duration, TimeValue64 delay, TimeValue64* time);
  [[nodiscard]] OSErr addEmptyText(TimeValue64 duration);
  [[nodiscard]] OSErr addText(std::int32_t sample, TimeValue64 duration);
  bool writesTimeCode() const;
  // The first sample of the table begins later than in the source, and gets the number of its first frame.
  [[nodiscard]] OSErr countFromLateSample(const LateSample& late, SampleDescriptionHandle description,
                                          KMSampleTable table);
  [[nodiscard]] OSErr playAdded(const PieceLength& length, TimeValue64* mediaTime);

  std::vector<Copied> copied_;
  std::size_t used_ = 0;          // which of these the last piece shows
  bool isForOthers_ = false;      // who reads it need not be this library
  TimeScale movieScale_ = 0;      // of the source
  TimeValue64 playedUntil_ = -1;  // of the source, by the last piece
  Fixed playedSpeed_ = 0;         // and how fast
  bool endedInsideUnit_ = false;
  bool isWhole_ = false;
  // Of the destination: until when the texts of the last edit, or what fills the last gap, was played, and where that
  // ends. -1: there is none.
  TimeValue64 addedPlayed_ = -1, addedEnd_ = -1;
  TimeValue64 textsUntil_ = -1;  // of the source's track: until when its texts are there
  struct {
    std::int64_t offset;
    TimeValue64 samples;
    TimeValue64 filled;  // of all gaps
  } silence_{};          // in the destination's data, used again and again
};
