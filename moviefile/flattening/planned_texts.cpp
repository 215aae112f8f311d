/*
 * Asks the source moment by moment which text it shows, then lays these texts out one behind the
 * other as times, runs and edits for PlannedTrack to write. The first pass finds the texts and
 * adds up the gaps, the second gives them times in the new media. There end_ is where the next
 * sample begins, so a sample is added before end_ moves on.
 */
#include "moviefile/flattening/planned_texts.h"

#include <algorithm>

#include "editing/editing.h"
#include "editing/track_pairs.h"
#include "host/grevel/transfer.h"
#include "kinemo/calls/media_handler.h"
#include "movie/media_samples.h"
#include "movie/records.h"
#include "movie/shown_moments.h"
#include "movie/time_scale.h"

namespace {

// A disabled track covers nothing. A mode that cannot be read counts as covering, and the dither
// bit makes no difference.
bool coversOthers(Media text) {
  std::int32_t mode = 0;
  RGBColor color{};
  if (!((*(*text)->track)->versionFlags & trackEnabled)) return false;
  return MediaGetGraphicsMode((*text)->handler, &mode, &color) != noErr ||
         (mode & ~ditherMode) != transparentMode;
}

}  // namespace

bool PlannedTexts::canPlan(Track track) { return plays(track, 'text') || plays(track, 'sbtl'); }

OSErr PlannedTexts::plan() {
  // The scale comes first, because all times in the media below are counted in it.
  OSErr error = isWhole() ? refineScale() : OSErr{noErr};
  const std::vector<PlayedEdit> edits = playedEdits();
  const TimeValue64 length = edits.empty() ? 0 : edits.back().end;
  std::vector<ShownByTrack> texts;
  TimeValue64 gaps = 0;
  constexpr std::size_t mostTexts = 1 << 20;  // each is looked for by itself
  for (TimeValue64 moment = 0; moment < length; moment = texts.back().moments.end) {
    if (texts.size() == mostTexts) return tooLarge;
    texts.push_back(shownAt(from_, moment));
    ShownMoments& moments = texts.back().moments;
    moments = {moment, std::min(moments.end, length)};
    if (texts.back().sample != 0) continue;
    // A gap under a tenth of a second goes to the text before it: at 600 units a second 59 are
    // joined, 60 stay. One at the very beginning has no text before it and stays.
    if (texts.size() > 1 && !hasPictures(from_) && (moments.end - moment) * 10 < movieScale_) {
      const TimeValue64 end = moments.end;
      texts.pop_back();
      texts.back().moments.end = end;
    } else {
      gaps += moments.end - moment;
    }
  }
  const bool keepsGaps = !isWhole() || coversOthers(source());
  if (error == noErr && isWhole() && keepsGaps && gaps > 0) {
    error = addEmpty();
    // Others let the last text end with the media, which has to be as long as the track.
    end_ = std::max<TimeValue64>(convertedToScale(gaps, movieScale_, scale_), 1);
  }
  for (const auto& [sample, moments] : texts) {
    if (error != noErr) return error;
    if (sample == 0 && keepsGaps) continue;
    if (edits_.empty() || edits_.back().end < moments.first)
      edits_.push_back({moments.first, moments.first, end_});
    edits_.back().end = moments.end;
    // Measured from the start of the edit, so that rounding does not add up from text to text. One
    // too short for a unit of the media gets no sample.
    const TimeValue64 end = inMedia(edits_.back(), moments.end);
    if (end <= end_) continue;
    if (sample == 0) {
      error = addEmpty();
    } else {
      addText(sample);
    }
    end_ = end;
  }
  return error;
}

// Each text gets times of its own, and a media can count in whole pictures.
OSErr PlannedTexts::refineScale() {
  constexpr TimeScale fine = 600;
  if (scale_ >= fine) return noErr;
  // A multiple of the old scale, so old times stay whole: 30 becomes 600, 90 becomes 630.
  scale_ = (fine + scale_ - 1) / scale_ * scale_;
  return SetMediaTimeScale_priv(target(), scale_);
}

OSErr PlannedTexts::addEmpty() {
  constexpr std::size_t size = 2;  // of the length that a text begins with
  if (!empty_) empty_ = std::make_shared<const std::string>(size, '\0');
  OSErr error = noErr;
  runs_.push_back({times_.size(), 0, empty_, OwnedHandle(QRMemNewHandle(0, &error))});
  times_.push_back({end_, end_});
  return error == noErr
             ? GetMediaSampleDescription_priv(
                   source(), 1, reinterpret_cast<SampleDescriptionHandle>(Handle{runs_.back().description}))
             : error;
}

void PlannedTexts::addText(std::int32_t sample) {
  // A run holds samples that follow each other in the source: with first 5 and two samples in it,
  // only 7 goes on.
  const Run* const last = runs_.empty() || runs_.back().made ? nullptr : &runs_.back();
  if (!last || last->first + static_cast<std::int32_t>(times_.size() - last->begin) != sample)
    runs_.push_back({times_.size(), sample});
  times_.push_back({end_, end_});
}
