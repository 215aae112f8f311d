// The media that a film still gets from its importer, and where its tracks are going to play it.
//
// What is yet to come has its place in a track like all that is there: an edit moves or cuts it, undoing takes
// the edit back, and what has come plays where its place is then. A place is an edit without media that
// remembers a time: the one at which the film would play this if nobody had edited it. What lies behind the
// last media of a track is no part of it yet and waits here; the last place of all has no end.
#pragma once

#include <vector>

#include "editing/edit_list.h"

using Edits = std::vector<TrackEditEntry>;

struct ComingMedia {  // TrackEdits::coming: NULL for a track that never had more to come
  // What has come since the film was opened. Times of the film count in units that all scales share.
  struct Part {
    TimeValue64 start, end;
    TimeValue64 mediaTime, mediaEnd;
    Fixed rate;
  };
  std::vector<Part> parts;
  TimeValue64 end = 0;       // until which all has come
  Edits behind;              // the track's end, the next place last; none when nothing more is expected
  bool hasOwnTimes = false;  // its importer knows where the film would be without edits
};
void forgetComingMedia(Track track);

// Importers go on with the movie from now on, or none does any more.
void expectMedia(Movie movie);
void expectNoMedia(Movie movie);
bool isExpectingMedia(Track track);

// Until when a track has all that it plays.
TimeValue completeUntil(Track track);

// While an importer goes on with a movie, what it inserts behind a track's end is what was expected there. Clients who
// are called meanwhile may let the importers of other movies go on.
class ImportersTurn {
 public:
  explicit ImportersTurn(Movie movie);
  ~ImportersTurn();
  ImportersTurn(const ImportersTurn&) = delete;
  ImportersTurn& operator=(const ImportersTurn&) = delete;
  // Whether the movie's importer has not returned yet: nobody may call it again.
  static bool isOn(Movie movie);
  // Whether it is the one that calls now.
  static bool isLatest(Movie movie);

 private:
  const Movie movie_;
  const ImportersTurn* const outer_;
};
// `start` is a time of the track as its importer knows it; -1, or the end that edits have given to the track:
// where the media before ended. False when the track is to play this like any other media.
bool playExpected(Track track, TimeValue start, TimeValue64 mediaTime, TimeValue64 mediaDuration, Fixed rate,
                  OSErr* error);
// Lets edits of the track, and those behind its end, play what has come in the places among them.
void playWhatHasCome(Track track, Edits* edits, Edits* behind);

// --- For the edit list

// Below 0 every edit plays nothing.
constexpr bool isYetToCome(const TrackEditEntry& edit) { return edit.mediaTime < -1; }
TrackEditEntry restOfPlace(Track track, const TrackEditEntry& place, TimeValue64 offset);

// How many edits the track may get by showPlacesUntil, for which there must be room, and room for those that
// go back behind its end.
[[nodiscard]] OSErr countPlacesBehind(Track track, std::int32_t edits, std::int32_t* count);
// Makes the track as long as an edit needs it.
void showPlacesUntil(Track track, TimeValue time);
// Lets the last edit of a track, which plays nothing, wait behind its end.
void putBehindEnd(Track track, const TrackEditEntry& edit);

void convertPlacesBehind(Edits* behind, TimeScale from, TimeScale to);
void convertRatesOfParts(Track track, TimeScale from, TimeScale to);
