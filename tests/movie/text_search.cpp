/*
 * Checks the search for text in a movie: the order of hits across tracks and times, both
 * directions, wrapping, the choice of a track, encodings, and what the movie shows afterwards. The
 * fixture builds text tracks from lists of strings, one string for each 100 units of time, and its
 * search wraps MovieSearchText so that start and result are both a Found. A hit can therefore be
 * handed back as the start of the next search.
 */
#include "kinemo/text_search.h"

#include <algorithm>
#include <bit>
#include <deque>
#include <random>
#include <tuple>

#include "kinemo/text_descriptions.h"
#include "movie/records.h"
#include "tests/movie/video.h"

namespace {

// As a start, the track is a position in the movie; as a result, it is the track's ID. The tests
// rely on both being the same number for tracks added in order.
struct Found {
  int track = 0;  // 0: not given
  TimeValue time = -1;
  std::int32_t offset = -1;
  OSErr error = noErr;
  bool operator==(const Found&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Found& found) {
  return out << "track " << found.track << " at " << found.time << ", character " << found.offset
             << ", error " << found.error;
}

// Found no hit, as opposed to the error -1, which the tests expect for a start or a movie that
// cannot be searched at all.
constexpr Found nothing{0, -1, -1, textNotFound};

}  // namespace

class TextSearch : public testing::Test {
 protected:
  // Begins at zero so that the tracks added later decide the movie's length.
  TextSearch() { (*movie.movie)->duration = 0; }

  // A text for each 100 units; an empty one is a gap.
  Track add(const std::vector<std::string>& texts) {
    // A deque keeps its elements in place as it grows, so this reference stays good. The deque is
    // declared after the movie and is therefore destroyed before it.
    const MemoryTrack& track = tracks_.emplace_back(movie, 'text', Rect{0, 0, 10, 50});
    std::vector<TrackEditEntry> edits;
    TimeValue mediaTime = 0;
    for (const std::string& text : texts) {
      if (text.empty()) {
        // A media time of -1 makes an empty edit. No sample is added, so mediaTime stays: "a", "",
        // "b" puts b at 200 in the track but at 100 in the media.
        edits.push_back({100, -1, 0x10000});
        continue;
      }
      const OwnedHandle description(QRMemNewHandleClear(sizeof(TextDescription)));
      auto& record = *reinterpret_cast<TextDescription*>(*Handle{description});
      record.size = sizeof record;
      record.background = white;
      // A text sample starts with its length in two bytes, high byte first. The high byte is fixed
      // at zero here, so a text must stay below 256 bytes.
      track.add(description, std::string{'\0', static_cast<char>(text.size())} + text, 100);
      edits.push_back({100, mediaTime, 0x10000});
      mediaTime += 100;
    }
    setEdits(track, edits);
    (*movie.movie)->duration = std::max((*movie.movie)->duration, (*track)->duration);
    return track;
  }

  // The start is passed by value because the search writes its results into it. On an error the
  // fields are reset, so comparisons don't depend on what the call left there.
  Found search(const std::string& text, std::uint32_t flags, Found from) const {
    Track track = from.track ? GetMovieIndTrack(movie, from.track) : nullptr;
    const OSErr error = MovieSearchText(movie, text.data(), static_cast<Size>(text.size()), flags, &track,
                                        &from.time, &from.offset);
    if (error != noErr) return {0, -1, -1, error};
    return {track ? static_cast<int>(GetTrackID(track)) : 0, from.time, from.offset, error};
  }

  const PictureMovie movie;

 private:
  std::deque<MemoryTrack> tracks_;
};

TEST_F(TextSearch, GoesThroughTheTracksInTheOrderOfTheirTimes) {
  add({"one fish", "two", "", "red fish"});
  add({"blue", "fish fish", "old"});
  constexpr std::uint32_t backward = searchTextBackward, one = searchTextOneTrackOnly;
  struct Case {
    const char* text;
    std::uint32_t flags;
    Found from, expected;
  };
  // The movie lasts 400 units. An offset of -1 passes over the text at the start time: from 0 the
  // hit in "one fish" is skipped and track 2 at 100 comes next, while offset 0 finds it. Going
  // backward, the last hit in a text comes first, so "fish fish" gives character 5. A start at 401
  // is an error unless the search wraps.
  const Case cases[] = {
      {"fish", 0, {0, 0, 0}, {1, 0, 4}},
      {"fish", 0, {0, 0, -1}, {2, 100, 0}},
      {"fish", one, {0, 0, -1}, {1, 300, 4}},
      {"fish", 0, {2, 100, 1}, {2, 100, 5}},
      {"fish", 0, {2, 120, -1}, {1, 300, 4}},
      {"fish", one, {2, 120, -1}, nothing},
      {"fish", 0, {1, 320, -1}, nothing},
      {"fish", searchTextWraps, {1, 320, -1}, {1, 0, 4}},
      {"fish", backward, {1, 300, -1}, {2, 100, 5}},
      {"fish", backward, {1, 250, -1}, {2, 100, 5}},
      {"fish", backward | searchTextWraps, {1, 90, -1}, {1, 300, 4}},
      {"cat", 0, {0, 0, 0}, nothing},
      {"fish", 0, {0, 401, -1}, {0, -1, -1, -1}},
      {"one", searchTextWraps, {0, 401, 0}, {1, 0, 0}},
      {"fish", searchTextWraps, {0, 400, -1}, {1, 0, 4}},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(search(c.text, c.flags, c.from), c.expected)
        << c.text << ", flags " << c.flags << " from " << c.from;
  }
}

// Subtitles count in another scale than their film, and begin between two of its moments.
TEST_F(TextSearch, EndsWhereTimesDoNotDivide) {
  const Track track = add({"fish", "fish", "fish", "fish", "fish", "fish"});
  for (const TimeScale scale : {599, 601, 1000, 1001}) {
    (*GetTrackMedia(track))->timeScale = scale;
    // The six samples last 600 units of the media, turned here into the movie's units with the
    // remainder dropped: a scale of 1001 gives 359, not 359.64.
    setEdits(track, {{600 * 600 / scale, 0, 0x10000}});
    (*movie.movie)->duration = (*track)->duration;
    for (const std::uint32_t direction : {0u, std::uint32_t{searchTextBackward}}) {
      // Each search goes on from the time of the last hit with offset -1, so it must reach another
      // text. Forward from 0 the first text is passed over, leaving five hits; backward from the
      // end all six are found. The limit of ten ends a search that keeps coming back to the same
      // text.
      Found at{0, direction ? (*track)->duration : 0, -1};
      int hits = 0;
      while (hits < 10 && (at = search("fish", direction, {0, at.time, -1})).error == noErr) ++hits;
      EXPECT_EQ(hits, direction ? 6 : 5) << scale;
    }
  }
}

TEST_F(TextSearch, ComesToEveryHitOnceInBothDirections) {
  std::mt19937 random{1};  // NOLINT: the same films each time
  // The remainder is used instead of a library distribution, whose results may differ between
  // implementations.
  const auto below = [&](unsigned limit) { return static_cast<int>(random() % limit); };
  std::vector<Found> hits;
  for (int track = 1; track <= 3; ++track) {
    std::vector<std::string> texts;
    for (int i = 0; i < 12; ++i) {
      std::string text;
      for (int words = below(4); words > 0; --words) {
        if (below(2)) {
          // The text's size before the word is added is the offset of its hit. A text of no words
          // stays empty and becomes a gap.
          hits.push_back({track, 100 * i, static_cast<std::int32_t>(text.size())});
          text += "fish ";
        } else {
          text += "cat ";
        }
      }
      texts.push_back(text);
    }
    add(texts);
  }
  // The expected order is by time first, then by track, then by place in the text.
  std::ranges::sort(hits, {}, [](const Found& hit) { return std::tuple(hit.time, hit.track, hit.offset); });

  std::vector<Found> found;
  for (Found at = search("fish", 0, {1, 0, 0}); at.error == noErr; at = search("fish", 0, at)) {
    found.push_back(at);
    // A forward search includes its starting offset, so it must move one character on or it would
    // find the same hit again.
    ++at.offset;
  }
  EXPECT_EQ(found, hits);
  std::ranges::reverse(hits);
  found.clear();
  // Starts in the last moment of the last track, behind the end of any text, which has at most 15
  // characters. Backward, a hit at the starting offset itself is not found again, so the offset
  // needs no change.
  for (Found at = search("fish", searchTextBackward, {3, 1199, 100}); at.error == noErr;
       at = search("fish", searchTextBackward, at)) {
    found.push_back(at);
  }
  EXPECT_EQ(found, hits);
}

TEST_F(TextSearch, ChoosesATrackWithText) {
  const Found none{0, -1, -1, -1};
  EXPECT_EQ(search("a", 0, {0, 0, 0}), none);
  movie.add({0, 0, 4, 4});
  EXPECT_EQ(search("a", 0, {1, 0, 0}), none);
  SetTrackEnabled(add({"a"}), false);
  // The start names the picture track, and the search moves on to the text track although that one
  // is disabled. Only the flag in the next check rules it out.
  EXPECT_EQ(search("a", 0, {1, 0, 0}), (Found{2, 0, 0}));
  EXPECT_EQ(search("a", searchTextEnabledTracksOnly, {2, 0, 0}), none);
  const PictureMovie other;
  // These tracks push the text track of the other movie to a position that this movie, with its
  // two tracks, doesn't have. The search must replace it with a track of its own.
  for (int i = 0; i < 9; ++i) other.add({0, 0, 4, 4});
  const MemoryTrack ofAnother(other, 'text', {0, 0, 4, 4});
  Track track = ofAnother;
  std::int32_t offset = 0;
  EXPECT_EQ(MovieSearchText(movie, "a", 1, 0, &track, nullptr, &offset), noErr);
  EXPECT_EQ(track, GetMovieIndTrack(movie, 2));
  EXPECT_EQ(MovieSearchText(nullptr, "a", 1, 0, nullptr, nullptr, nullptr), invalidMovie);
}

TEST_F(TextSearch, FindsUnicodeWhateverTheLanguageIsSaidToBe) {
  // A big-endian byte order mark followed by two characters. The hit on the second is expected at
  // offset 1, so the mark isn't counted and offsets are in characters, not bytes.
  const std::string wide{"\xFE\xFF\x03\xB1\x03\xB2", 6};
  const Track track = add({"fish", "B\u00e4r", wide});
  for (const int language : {0, 32767, 0x55C4}) {
    SetMediaLanguage(GetTrackMedia(track), static_cast<std::int16_t>(language));
    EXPECT_EQ(search("\u00e4r", 0, {1, 0, -1}), (Found{1, 100, 1})) << language;
    EXPECT_EQ(search("\u03b2", 0, {1, 0, -1}), (Found{1, 200, 1})) << language;
  }
}

TEST_F(TextSearch, ShowsWhatItFinds) {
  Track track = add({"none", "some fish"});
  SetMovieTimeValue(movie, 0);
  // Hides the fixture's search and passes no track, time or offset, so the movie's own current
  // time is the start.
  const auto search = [&](std::uint32_t flags) {
    return MovieSearchText(movie, "fish", 4, flags, nullptr, nullptr, nullptr);
  };
  MoviesTask(movie, 0);
  const std::string before = screen(movie.port, 50, 10);
  // The flags are dropped one after the other: first neither time nor picture may change, then the
  // movie goes to the hit, and at last the hit is marked as well.
  EXPECT_EQ(search(searchTextDontGoToFound | searchTextDontHilite), noErr);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 0);
  EXPECT_EQ(screen(movie.port, 50, 10), before);
  EXPECT_EQ(search(searchTextDontHilite), noErr);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 100);
  const std::string plain = screen(movie.port, 50, 10);
  EXPECT_NE(plain, before);
  SetMovieTimeValue(movie, 0);
  EXPECT_EQ(search(0), noErr);
  EXPECT_NE(screen(movie.port, 50, 10), plain) << "it is marked";

  // The text found lasts from 100 to 200, and a backward search leaves the movie at its end rather
  // than its start.
  SetMovieTimeValue(movie, 200);
  EXPECT_EQ(search(searchTextBackward), noErr);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 199) << "the last moment, to go on from";
  EXPECT_TRUE(GetTrackEnabled(track));
}

TEST_F(TextSearch, ReadsTheTextInTheLanguageOfEachTrack) {
  Track track = add({"caf\x8E"});
  EXPECT_EQ(search("caf\x8E", 0, {0, 0, 0}), (Found{1, 0, 0}));
  if (std::endian::native == std::endian::big) GTEST_SKIP() << "only Roman text can be converted";
  constexpr std::int16_t russian = 32;
  SetMediaLanguage(GetTrackMedia(track), russian);
  // The same byte is in the text and in the search, so it must still match at character 3 once the
  // track has another language.
  EXPECT_EQ(search("\x8E", 0, {0, 0, 0}), (Found{1, 0, 3}));
}
