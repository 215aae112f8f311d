// Films that are edited while they arrive. Whatever is done to them, and whenever, they become what the same
// edits make of the whole film.
#include "editing/coming_media.h"

#include <array>
#include <random>

#include "host/clock.h"
#include "host/testing/clock.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/flattening.h"
#include "kinemo/kinemo.h"
#include "moviefile/open/importing.h"
#include "tests/editing/files.h"
#include "tests/editing/film.h"
#include "tests/movie/video.h"
#include "tests/support/described_image.h"

namespace {

// What each of two tracks shows at each moment, a character for each picture, and a dot for nothing. Films that are saved
// in one piece have black pictures there.
using Plan = std::array<std::string, 2>;
// The two lengths share no factor, so the tracks change pictures at different moments. A duration
// that both do not divide leaves the tracks unequal: 100 makes 10 pictures and 14, which end at
// 100 and 98.
constexpr std::array<TimeValue, 2> frames{10, 7};  // how long their pictures last

// A film of two tracks together with the plan of what it shows, written in the same loop. The
// tests apply each edit to both and compare them. Every picture has its own letter, counted up
// from the first, so a misplaced one is noticed.
class Pictures {
 public:
  // Each picture is shown so many pictures later than it is decoded.
  Pictures(char first, int duration, int delay) {
    const DescribedImage description(1);
    for (std::size_t i = 0; i < plan.size(); ++i) {
      const TimeValue frame = frames[i], shown = frame * delay;
      const MemoryTrack& track = tracks_[i];
      BeginMediaEdits(track.media);
      for (int picture = 0; picture < duration / frame; ++picture) {
        // With '0' as first letter, a clip of 100 gets as far as '=', which is still before 'A',
        // so a clip's pictures are never mistaken for those of a film that begins with 'A'.
        const auto letter = static_cast<char>(first + picture);
        const char data[4] = {0, letter, 0, 0};
        AddMediaSample2(track.media, data, sizeof data, frame, shown,
                        reinterpret_cast<SampleDescriptionHandle>(Handle{description}), 1, 0, nullptr);
        plan[i] += std::string(static_cast<std::size_t>(frame), letter);
      }
      EndMediaEdits(track.media);
      // The first picture is shown only at the media time of its delay, so the inserted part
      // begins there: at 20 and 14 for a delay of 2. The -1 appends it to the track.
      EXPECT_EQ(InsertMediaIntoTrack(track, -1, shown, static_cast<TimeValue>(plan[i].size()), 0x10000),
                noErr);
    }
  }
  ~Pictures() { DisposeMovie(movie); }
  Pictures(const Pictures&) = delete;
  Pictures& operator=(const Pictures&) = delete;

  // Must stay declared before the tracks, which are made in it while the members are initialized.
  const Movie movie = NewMovie(newMovieActive);
  Plan plan;

 private:
  const std::array<MemoryTrack, 2> tracks_{MemoryTrack(movie, 'vide', Rect{0, 0, 1, 1}),
                                           MemoryTrack(movie, 'vide', Rect{0, 0, 2, 2})};
};

// Stores a film in fragments and answers where each of them ends.
std::vector<std::size_t> storeInFragments(Movie movie, const char* name) {
  // Asks for fragments of 50 units at 600 a second and leaves every other property to the
  // library's defaults.
  const auto answer = [](OSType, OSType property, std::uint32_t, void* value, Word, Word) -> OSErr {
    if (property == 'mfrg') *static_cast<std::uint8_t*>(value) = 1;
    if (property == 'mfid' || property == 'mffd') *static_cast<TimeRecord*>(value) = {50, 600, nullptr};
    return property == 'mfrg' || property == 'mfid' || property == 'mffd' ? noErr : flattenNotGiven;
  };
  EXPECT_EQ(FlattenMovieDataWithProc(movie, refOf(name), 'alis', answer, nullptr), noErr);
  const std::string all = read(name);
  std::vector<std::size_t> ends;
  // The type of a box follows its four bytes of size, so the fragment begins 4 before the word,
  // and there the piece before it ends. The first entry is therefore the file without any
  // fragment, and the last is the whole file.
  for (std::size_t at = 0; (at = all.find("moof", at)) != all.npos; ++at) ends.push_back(at - 4);
  ends.push_back(all.size());
  return ends;
}

// Reads the track at every unit of time and takes the letter from the second byte of the picture,
// where Pictures has put it.
std::string shownBy(Track track) {
  std::string all;
  const Media media = GetTrackMedia(track);
  for (TimeValue time = 0; time < GetTrackDuration(track); ++time) {
    const TimeValue mediaTime = TrackTimeToMediaTime(time, track);
    std::int64_t sample = 0;
    TimeValue64 decodeTime = 0;
    // The second byte is zero until a sample has been read, so a moment whose picture cannot be
    // found becomes a dot, just like a black one.
    char data[4] = "?";
    // Samples are fetched by decode time, which differs from the time of display when there is a
    // delay. With a delay of 2, media time 25 in the first track belongs to the picture decoded at
    // 0.
    if (mediaTime >= 0 && MediaDisplayTimeToSampleNum(media, mediaTime, &sample, nullptr, nullptr) == noErr &&
        SampleNumToMediaDecodeTime(media, sample, &decodeTime, nullptr) == noErr)
      GetMediaSample2(media, data, sizeof data, nullptr, decodeTime, nullptr, nullptr, nullptr, nullptr,
                      nullptr, 1, nullptr, nullptr);
    all += mediaTime < 0 || data[1] == 0 ? '.' : data[1];
  }
  return all;
}

Plan shownBy(Movie movie) {
  return {shownBy(GetMovieIndTrack(movie, 1)), shownBy(GetMovieIndTrack(movie, 2))};
}

// Whether the track shows what it should, as far as it is there.
bool isBeginningOf(const std::string& plan, const std::string& shown) {
  // A dot may still become a picture, but a picture that is there must already be the right one:
  // "AA.." begins "AABBC", and "AAC" does not. The sizes are compared first, as std::equal would
  // otherwise read past the plan.
  return shown.size() <= plan.size() &&
         std::equal(shown.begin(), shown.end(), plan.begin(),
                    [](char now, char later) { return now == later || now == '.'; });
}

// The last enumerator is only the number of kinds, for drawing one at random. To keep and to undo
// are left to the test itself; both edit functions do nothing for them.
struct Edit {
  enum Kind { keep, undo, paste, remove, wait, repeat, kinds } kind;
  TimeValue time, length;
};

// The edit, done by hand.
void edit(std::string* track, const Edit& edit, const std::string& clip) {
  const auto time = static_cast<std::size_t>(edit.time), length = static_cast<std::size_t>(edit.length);
  if (edit.kind == Edit::paste || edit.kind == Edit::repeat) {
    // Copied before anything is inserted, since a track may be repeated into itself. What the
    // source lacks is filled with dots: repeating 6 of "ABCD" at 1 gives "AABCD..BCD".
    std::string part = (edit.kind == Edit::paste ? clip : *track).substr(0, length);
    part.resize(length, '.');
    if (track->size() < time) track->resize(time, '.');
    track->insert(time, part);
  }
  // The other track may be longer and the edit lie behind the end of this one, where there is
  // nothing to cut or to delay.
  if (time < track->size()) {
    if (edit.kind == Edit::remove) track->erase(time, length);
    if (edit.kind == Edit::wait) track->insert(time, length, '.');
  }
  // A track ends with its last picture, so dots at the end are dropped. If there are only dots,
  // npos + 1 is 0 and the track becomes empty.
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

// An importer of somebody else, which inserts more of a media that is there.
struct {
  Movie movie;
  // How much of the media has been inserted, in media time. Edits of the film do not change it.
  TimeValue done;
  bool asksTheTrack;  // where it ends now; else it counts itself
} appended;
ComponentResult append(Word, Word, std::uint32_t* did) {
  constexpr TimeValue part = 70, all = 350;
  for (std::int32_t i = 1; i <= GetMovieTrackCount(appended.movie); ++i) {
    const Track track = GetMovieIndTrack(appended.movie, i);
    // After 20 units were pasted at 30, the track ends at 90 while the importer's own count says
    // 70. Both ways must lead to the same film.
    const TimeValue start = appended.asksTheTrack ? GetTrackDuration(track) : appended.done;
    EXPECT_EQ(InsertMediaIntoTrack(track, start, appended.done, part, 0x10000), noErr);
  }
  // Advanced only after both tracks have got their part. From 70 it takes four calls to reach 350,
  // and the fourth reports the end.
  appended.done += part;
  *did = appended.done >= all ? std::uint32_t{importHasFinished} : 0;
  return noErr;
}
constexpr ComponentOperation appendingCalls[] = {{MovieImportIdleSelector, receiveCall<append>}};

// Two films whose importers call a client, who copies from the other film.
struct {
  Movie films[2];
  int next;
  std::vector<OSErr> answers;
} copied;
ComponentResult letCopy(Word, Word, std::uint32_t* did) {
  *did = 0;
  // Names the other film, whose importer is the next to run if copying from it calls one. That
  // nested call flips it back and so copies from the film whose importer is still running.
  const int other = copied.next = 1 - copied.next;
  // An answer is stored only when its copy has returned, so this limits how often the copying is
  // repeated.
  if (copied.answers.size() >= 4) return noErr;
  const Movie clip = NewMovie(0);
  const OSErr error = InsertMovieSegment(copied.films[other], clip, 0, 100, 0);
  copied.answers.push_back(error);
  DisposeMovie(clip);
  return noErr;
}
constexpr ComponentOperation copyingCalls[] = {{MovieImportIdleSelector, receiveCall<letCopy>}};

}  // namespace

// Wherever somebody edits the film meanwhile.
TEST(ComingMedia, IsAppendedInBothWays) {
  EnterMovies();
  const Component component =
      RegisterComponent({{'eat ', 'appd', 'test', componentIsThreadSafe, 0}, 1, "", appendingCalls, {}});
  for (const bool asksTheTrack : {true, false}) {
    // They lie within the 70 units that are there at first. The last two kinds of place matter
    // most: 69 is just before the end, and removing 30 at 40 cuts exactly up to it.
    for (const Edit& change :
         {Edit{Edit::paste, 30, 20}, Edit{Edit::paste, 69, 50}, Edit{Edit::remove, 10, 40},
          Edit{Edit::wait, 20, 30}, Edit{Edit::remove, 40, 30}}) {
      SCOPED_TRACE(std::to_string(asksTheTrack) + ", " + std::to_string(change.kind) + " at " +
                   std::to_string(change.time));
      const Pictures film('A', 350, 0), clip('0', 100, 0);
      Plan plan = film.plan;
      // Shortens only the tracks to 70 units; the media keep all their samples for the importer to
      // insert. The plan was copied before and stays that of the whole film.
      for (std::int32_t i = 1; i <= 2; ++i) DeleteTrackSegment(GetMovieIndTrack(film.movie, i), 70, 1000);
      appended = {film.movie, 70, asksTheTrack};
      OwnedInstance importer(OpenComponent(component));
      ASSERT_EQ(addIdlingImporter(film.movie, &importer), noErr);
      ASSERT_EQ(edit(film.movie, change, clip.movie), noErr);
      for (std::size_t i = 0; i < plan.size(); ++i) edit(&plan[i], change, clip.plan[i]);
      for (int turn = 0; turn < 6; ++turn) MoviesTask(film.movie, 0);
      EXPECT_EQ(shownBy(film.movie), plan);
    }
  }
  UnregisterComponent(component);
  ExitMovies();
}

// An importer that has not returned is not called again.
TEST(ComingMedia, CannotBeCopiedFromBothFilmsInTheirImporters) {
  EnterMovies();
  const Component component =
      RegisterComponent({{'eat ', 'copy', 'test', componentIsThreadSafe, 0}, 1, "", copyingCalls, {}});
  {
    const Pictures first('A', 100, 0), second('A', 100, 0);
    copied = {{first.movie, second.movie}, 0, {}};
    for (const Movie film : copied.films) {
      OwnedInstance importer(OpenComponent(component));
      ASSERT_EQ(addIdlingImporter(film, &importer), noErr);
    }
    // Only the first film is given time, so the importer of the second can run only because of the
    // copy. The inner copy answers first, then the outer one.
    MoviesTask(first.movie, 0);
    EXPECT_EQ(copied.answers, (std::vector<OSErr>{dataStillArriving, dataStillArriving}));
  }
  UnregisterComponent(component);
  ExitMovies();
}

TEST(ComingMedia, PlaysWhereEditsLeaveItsPlace) {
  EnterMovies();
  {
    StoppedClock clock;
    const Pictures film('A', 400, 0), clip('0', 100, 2);
    const std::vector<std::size_t> ends = storeInFragments(film.movie, "whole.mov");
    const std::string whole = read("whole.mov");
    ASSERT_GT(ends.size(), 5u);
    // A fixed seed and a plain remainder give the same rounds everywhere, whereas the standard
    // distributions may differ between libraries.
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
      // Lets more fragments arrive by writing a longer beginning of the file, then gives the movie
      // a turn. With 0 only time passes, as the clock stands still otherwise.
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
        // Without a duration there is no place to edit, and upTo(-1) would divide by zero.
        if (duration == 0) continue;
        // Draws within braces are evaluated from left to right, which keeps the rounds repeatable.
        // The length may reach beyond what has arrived.
        const Edit next{static_cast<Edit::Kind>(upTo(Edit::kinds - 1)), upTo(duration - 1), 1 + upTo(60)};
        steps += ", " + std::to_string(next.kind) + " at " + std::to_string(next.time) + " for " +
                 std::to_string(next.length);
        if (next.kind == Edit::keep) kept.emplace_back(NewMovieEditState(movie), plan);
        if (next.kind == Edit::undo && !kept.empty()) {
          // Any kept state may come back, not just the latest, and more than once. Its plan is
          // that of the whole film, so fragments that arrived since it was kept must appear in it
          // too.
          const auto& [state, before] = kept[static_cast<std::size_t>(upTo(kept.size() - 1))];
          EXPECT_EQ(UseMovieEditState(movie, state), noErr) << steps;
          plan = before;
        }
        ASSERT_EQ(edit(movie, next, clip.movie), noErr) << steps;
        // The plan is edited as if everything were there. If 50 units have arrived and 60 are
        // removed at 40, those from 50 to 100 must stay away when they come.
        for (std::size_t i = 0; i < plan.size(); ++i) edit(&plan[i], next, clip.plan[i]);
        const Plan now = shownBy(movie);
        for (std::size_t i = 0; i < plan.size(); ++i)
          ASSERT_TRUE(isBeginningOf(plan[i], now[i])) << steps << '\n' << now[i] << '\n' << plan[i];
      }
      while (there + 1 < ends.size()) arrive(1);
      // Turns without new data, for whatever the movie still has to take in; from here on it must
      // equal the plan and not merely begin it.
      for (int i = 0; i < 12; ++i) arrive(0);
      EXPECT_EQ(shownBy(movie), plan) << steps;
      const FSSpec copy = specOf("copy.mov");
      const Movie saved =
          FlattenMovieData(movie, flattenAddMovieToDataFork, &copy, 'KNPL', 0, createMovieFileDeleteCurFile);
      ASSERT_NE(saved, nullptr) << steps;
      EXPECT_EQ(shownBy(saved), plan) << steps << ", saved";
      DisposeMovie(saved);
      // Comes after the saving, because going back to a state changes the movie.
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

TEST(ComingMedia, TracksThatHaveNothingYetStay) {
  const Film film("rgb");
  NewTrackMedia(NewMovieTrack(film, 0, 0, 0), 'soun', 600, nullptr, 0);
  // Cuts one frame from the beginning. Two of the three are gone in the end, so the video track is
  // never empty, and only the sound track without samples can disappear.
  const auto tracksAfterCut = [&] {
    SetMovieSelection(film, 0, frame);
    ClearMovieSelection(film);
    return GetMovieTrackCount(film);
  };
  expectMedia(film);
  EXPECT_EQ(tracksAfterCut(), 2);
  expectNoMedia(film);
  EXPECT_EQ(tracksAfterCut(), 1);
}
