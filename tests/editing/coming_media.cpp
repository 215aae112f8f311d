// Films that are edited while they arrive. Whatever is done to them, and whenever, they become what the same
// edits make of the whole film.
#include "editing/coming_media.h"

#include <array>
#include <random>

#include "host/clock.h"
#include "host/testing/clock.h"
#include "kinemo/flattening.h"
#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/movie/video.h"

namespace {

// What each of two tracks shows at each moment, a character for each picture, and a dot for nothing.
using Plan = std::array<std::string, 2>;
constexpr std::array<TimeValue, 2> frames{10, 7};  // how long their pictures last

class Pictures {
 public:
  Pictures(char first, int duration) {
    for (std::size_t i = 0; i < plan.size(); ++i) {
      const TimeValue frame = frames[i];
      const MemoryTrack& track = tracks_[i];
      for (int picture = 0; picture < duration / frame; ++picture) {
        const auto letter = static_cast<char>(first + picture);
        track.add(std::vector{RGBColor{static_cast<std::uint16_t>(letter << 8), 0, 0}}, frame);
        plan[i] += std::string(static_cast<std::size_t>(frame), letter);
      }
    }
  }
  ~Pictures() { DisposeMovie(movie); }
  Pictures(const Pictures&) = delete;
  Pictures& operator=(const Pictures&) = delete;

  const Movie movie = NewMovie(newMovieActive);
  Plan plan;

 private:
  const std::array<MemoryTrack, 2> tracks_{MemoryTrack(movie, 'vide', Rect{0, 0, 1, 1}),
                                           MemoryTrack(movie, 'vide', Rect{0, 0, 2, 2})};
};

// Stores a film in fragments and answers where each of them ends.
std::vector<std::size_t> storeInFragments(Movie movie, const char* name) {
  const auto answer = [](OSType, OSType property, std::uint32_t, void* value, Word, Word) -> OSErr {
    if (property == 'mfrg') *static_cast<std::uint8_t*>(value) = 1;
    if (property == 'mfid' || property == 'mffd') *static_cast<TimeRecord*>(value) = {50, 600, nullptr};
    return property == 'mfrg' || property == 'mfid' || property == 'mffd' ? noErr : flattenNotGiven;
  };
  EXPECT_EQ(FlattenMovieDataWithProc(movie, refOf(name), 'alis', answer, nullptr), noErr);
  const std::string all = read(name);
  std::vector<std::size_t> ends;
  for (std::size_t at = 0; (at = all.find("moof", at)) != all.npos; ++at) ends.push_back(at - 4);
  ends.push_back(all.size());
  return ends;
}

std::string shownBy(Track track) {
  std::string all;
  const OwnedHandle data(NewHandle(0));
  for (TimeValue time = 0; time < GetTrackDuration(track); ++time) {
    const TimeValue mediaTime = TrackTimeToMediaTime(time, track);
    Size size = 0;
    const OSErr error = mediaTime < 0
                            ? OSErr{noErr}
                            : GetMediaSample(GetTrackMedia(track), data, 0, &size, mediaTime, nullptr,
                                             nullptr, nullptr, nullptr, 1, nullptr, nullptr);
    all += mediaTime < 0 ? '.' : error == noErr ? (*Handle{data})[1] : '?';
  }
  return all;
}

Plan shownBy(Movie movie) {
  return {shownBy(GetMovieIndTrack(movie, 1)), shownBy(GetMovieIndTrack(movie, 2))};
}

// Whether the track shows what it should, as far as it is there.
bool isBeginningOf(const std::string& plan, const std::string& shown) {
  return shown.size() <= plan.size() &&
         std::equal(shown.begin(), shown.end(), plan.begin(),
                    [](char now, char later) { return now == later || now == '.'; });
}

struct Edit {
  enum Kind { keep, undo, paste, remove, wait, repeat, kinds } kind;
  TimeValue time, length;
};

// The edit, done by hand.
void edit(std::string* track, const Edit& edit, const std::string& clip) {
  const auto time = static_cast<std::size_t>(edit.time), length = static_cast<std::size_t>(edit.length);
  if (edit.kind == Edit::paste || edit.kind == Edit::repeat) {
    std::string part = (edit.kind == Edit::paste ? clip : *track).substr(0, length);
    part.resize(length, '.');
    if (track->size() < time) track->resize(time, '.');
    track->insert(time, part);
  }
  if (time < track->size()) {
    if (edit.kind == Edit::remove) track->erase(time, length);
    if (edit.kind == Edit::wait) track->insert(time, length, '.');
  }
  track->resize(track->find_last_not_of('.') + 1);
}

OSErr edit(Movie movie, const Edit& edit, Movie clip) {
  const auto [kind, time, length] = edit;
  return kind == Edit::paste    ? InsertMovieSegment(clip, movie, 0, length, time)
         : kind == Edit::repeat ? InsertMovieSegment(movie, movie, 0, length, time)
         : kind == Edit::remove ? DeleteMovieSegment(movie, time, length)
         : kind == Edit::wait   ? InsertEmptyMovieSegment(movie, time, length)
                                : OSErr{noErr};
}

}  // namespace

TEST(ComingMedia, PlaysWhereEditsLeaveItsPlace) {
  EnterMovies();
  {
    StoppedClock clock;
    const Pictures film('A', 400), clip('0', 100);
    const std::vector<std::size_t> ends = storeInFragments(film.movie, "whole.mov");
    const std::string whole = read("whole.mov");
    ASSERT_GT(ends.size(), 5u);
    std::mt19937 numbers(1);
    const auto upTo = [&](std::int64_t most) { return static_cast<TimeValue>(numbers() % (most + 1)); };
    for (int round = 0; round < 30 && !testing::Test::HasFailure(); ++round) {
      std::size_t there = 0;
      write("film.mov", whole.substr(0, ends[there]));
      Movie movie = nullptr;
      ASSERT_EQ(NewMovieFromDataRef(&movie, newMovieActive | newMovieIdleImportOK, nullptr, refOf("film.mov"),
                                    'alis'),
                noErr);
      Plan plan = film.plan;
      std::vector<std::pair<MovieEditState, Plan>> kept;
      std::string steps = "round " + std::to_string(round);
      const auto arrive = [&](std::size_t fragments) {
        there = std::min(there + fragments, ends.size() - 1);
        write("film.mov", whole.substr(0, ends[there]));
        clock.advance(1);
        MoviesTask(movie, 0);
        steps += ", " + std::to_string(there) + " are there";
      };
      for (int step = 0; step < 12; ++step) {
        if (upTo(2) == 0) arrive(1);
        const TimeValue duration = GetMovieDuration(movie);
        if (duration == 0) continue;
        const Edit next{static_cast<Edit::Kind>(upTo(Edit::kinds - 1)), upTo(duration - 1), 1 + upTo(60)};
        steps += ", " + std::to_string(next.kind) + " at " + std::to_string(next.time) + " for " +
                 std::to_string(next.length);
        if (next.kind == Edit::keep) kept.emplace_back(NewMovieEditState(movie), plan);
        if (next.kind == Edit::undo && !kept.empty()) {
          const auto& [state, before] = kept[static_cast<std::size_t>(upTo(kept.size() - 1))];
          EXPECT_EQ(UseMovieEditState(movie, state), noErr) << steps;
          plan = before;
        }
        ASSERT_EQ(edit(movie, next, clip.movie), noErr) << steps;
        for (std::size_t i = 0; i < plan.size(); ++i) edit(&plan[i], next, clip.plan[i]);
        const Plan now = shownBy(movie);
        for (std::size_t i = 0; i < plan.size(); ++i)
          ASSERT_TRUE(isBeginningOf(plan[i], now[i])) << steps << '\n' << now[i] << '\n' << plan[i];
      }
      while (there + 1 < ends.size()) arrive(1);
      for (int i = 0; i < 12; ++i) arrive(0);
      EXPECT_EQ(shownBy(movie), plan) << steps;
      const FSSpec copy = specOf("copy.mov");
      const Movie saved =
          FlattenMovieData(movie, flattenAddMovieToDataFork, &copy, 'KNPL', 0, createMovieFileDeleteCurFile);
      ASSERT_NE(saved, nullptr) << steps;
      EXPECT_EQ(shownBy(saved), plan) << steps << ", saved";
      DisposeMovie(saved);
      for (const auto& [state, before] : kept) {
        EXPECT_EQ(UseMovieEditState(movie, state), noErr);
        EXPECT_EQ(shownBy(movie), before) << steps << ", undone";
        DisposeMovieEditState(state);
      }
      DisposeMovie(movie);
    }
  }
  ExitMovies();
}
