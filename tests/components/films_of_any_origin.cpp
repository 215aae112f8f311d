// Wherever a film comes from, and whatever is done with it: the data that it came from stays as it was, and
// what comes out opens with the same pictures, texts and sounds.
#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <set>

#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/support/ffmpeg.h"
#include "tests/support/server.h"

namespace {

// Kept even, because a deed that loses the first half drops moments / 2 entries and the rest must
// still line up with the later sixths.
constexpr int moments = 6;

// What the tracks show and play in the middle of each sixth of the film, as the bytes of their samples.
using Contents = std::vector<std::set<std::string>>;
// Gives one entry for each enabled track that has something at that time: its media type and a
// hash of the sample's bytes. As a set, it does not depend on the order of the tracks. A failed
// read is entered with its error number instead of a hash.
std::set<std::string> contentsAt(Movie movie, double seconds) {
  std::set<std::string> all;
  const TimeValue64 time = std::llround(seconds * GetMovieTimeScale(movie));
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    const Track track = GetMovieIndTrack(movie, i);
    const Media media = GetTrackMedia(track);
    // The time is in the movie's scale, the result in the media's. Past the end of the track, or
    // in an empty edit, it is -1 and the track adds nothing.
    const TimeValue64 shown = time < GetTrackDuration(track) ? TrackTimeToMediaDisplayTime(time, track) : -1;
    if (shown < 0 || !GetTrackEnabled(track)) continue;
    OSType type = 0;
    GetMediaHandlerDescription(media, &type, nullptr, nullptr);
    std::int64_t sample = 0;
    TimeValue64 decodeTime = 0;
    std::string bytes(1 << 20, '\0');
    Size size = 0;
    // The way from display time to decode time leads over the sample number, since films with
    // B-frames store their pictures in another order than they show them, and GetMediaSample2
    // wants the decode time.
    OSErr error = MediaDisplayTimeToSampleNum(media, shown, &sample, nullptr, nullptr);
    if (error == noErr) error = SampleNumToMediaDecodeTime(media, sample, &decodeTime, nullptr);
    if (error == noErr) {
      error = GetMediaSample2(media, bytes.data(), static_cast<Size>(bytes.size()), &size, decodeTime,
                              nullptr, nullptr, nullptr, nullptr, nullptr, 1, nullptr, nullptr);
    }
    bytes.resize(static_cast<std::size_t>(size));
    const Big<OSType> name = type;
    all.insert(std::string(reinterpret_cast<const char*>(&name), 4) + ' ' +
               (error == noErr ? std::to_string(std::hash<std::string>()(bytes)) : std::to_string(error)));
  }
  return all;
}
double secondsOf(Movie movie) {
  return static_cast<double>(GetMovieDuration(movie)) / GetMovieTimeScale(movie);
}
// Middles keep away from the edges of the sixths. For a film of 1 second they are about 0.083,
// 0.25, 0.417, 0.583, 0.75 and 0.917.
Contents contentsOf(Movie movie, double seconds) {
  Contents all;
  for (int i = 0; i < moments; ++i) all.push_back(contentsAt(movie, (i + 0.5) * seconds / moments));
  return all;
}

struct Source {
  OwnedHandle reference;
  OSType type = 'alis';
  // Empty for the memory and server origins, which leave nothing on disk to restore or remove.
  std::vector<std::string> files;  // that it consists of
  // Not released by this struct: the test disposes of it once all deeds are through, because the
  // reference holds only the handle's value.
  Handle memory = nullptr;
  std::string bytes() const {
    std::string all;
    for (const std::string& file : files) all += read(file.c_str());
    if (memory) all.assign(*memory, static_cast<std::size_t>(GetHandleSize(memory)));
    return all;
  }
};
Source fileSource(const char* name, std::vector<std::string> others = {}) {
  others.push_back(name);
  return {refOf(name), 'alis', std::move(others)};
}

// A failure is recorded here, and callers still have to check for null before they use the movie.
Movie opened(Handle reference, OSType type) {
  Movie movie = nullptr;
  EXPECT_EQ(NewMovieFromDataRef(&movie, newMovieActive, nullptr, reference, type), noErr);
  return movie;
}
Movie reopened(const char* name) { return opened(refOf(name), 'alis'); }

// Writes a file that contains the media data itself, replacing one left by an earlier deed. The
// movie passed in stays the caller's; only the new one is disposed of here.
void flatten(Movie movie, const char* name) {
  const Movie flat =
      FlattenMovieDataToDataRef(movie, flattenAddMovieToDataFork, refOf(name), 'alis', 'test', 0,
                                createMovieFileDeleteCurFile | createMovieFileDontCreateResFile);
  EXPECT_EQ(GetMoviesError(), noErr);
  if (flat) DisposeMovie(flat);
}
// As a movie that refers to the data.
void saveAs(Movie movie, const char* name) {
  const FSSpec file = specOf(name);
  std::int16_t fork = 0, id = movieInDataForkResID;
  // The flags below do not ask for an existing file to be deleted, and several deeds save under
  // the same name.
  std::filesystem::remove(pathOf(name));
  EXPECT_EQ(CreateMovieFile(&file, 'test', 0, createMovieFileDontCreateResFile, &fork, nullptr), noErr);
  EXPECT_EQ(AddMovieResource(movie, fork, &id, nullptr), noErr);
  EXPECT_EQ(CloseMovieFile(fork), noErr);
}
void cutFirstHalf(Movie movie) {
  EXPECT_EQ(DeleteMovieSegment(movie, 0, GetMovieDuration(movie) / 2), noErr);
}

// Ends in a space so that each origin can append its codecs and file name. At 10 pictures a second
// for 1 second it has ten pictures, and a cut in half starts at the sixth.
const std::string film = "-f lavfi -i testsrc=size=72x48:rate=10 -f lavfi -i sine=440:b=4:r=44100 -t 1 ";
// The makers are plain function pointers and cannot capture, so they reach the test's server
// through this. It must be set before any of them runs.
Server* server;

const struct Origin {
  const char* name;
  Source (*make)();
} origins[] = {
    {"own file",
     [] {
       EXPECT_TRUE(ffmpeg(film + "-c:v rawvideo -pix_fmt rgb24 -c:a pcm_s16le made.mov"));
       const MovieIn made("made.mov");
       flatten(made.movie, "own.mov");
       return fileSource("own.mov");
     }},
    {"references",
     [] {
       EXPECT_TRUE(ffmpeg(film + "-c:v rawvideo -pix_fmt rgb24 -c:a pcm_s16le clip.mov"));
       const MovieIn clip("clip.mov");
       // This file only refers to the samples in clip.mov, so both are listed as the source, to be
       // compared, restored and removed together.
       saveAs(clip.movie, "references.mov");
       return fileSource("references.mov", {"clip.mov"});
     }},
    {"MP4",
     [] {
       // Key frames are at most four pictures apart with up to two B-frames in a row, so decode
       // and display order can differ and a cut need not fall on a key frame.
       EXPECT_TRUE(ffmpeg(film + "-c:v libx264 -g 4 -bf 2 -c:a aac film.mp4"));
       return fileSource("film.mp4");
     }},
    {"fragments",
     [] {
       EXPECT_TRUE(ffmpeg(film + "-c:v libx264 -g 4 -bf 2 -c:a aac -movflags frag_keyframe parts.mp4"));
       return fileSource("parts.mp4");
     }},
    {"memory",
     [] {
       EXPECT_TRUE(ffmpeg(film + "-c:v rawvideo -pix_fmt rgb24 -c:a pcm_s16le memory.mov"));
       const std::string bytes = read("memory.mov");
       Source source{{}, 'hndl', {}};
       PtrToHand(bytes.data(), &source.memory, static_cast<Size>(bytes.size()));
       // A handle data reference is itself a handle whose content is the handle to the data, hence
       // the second copy, of the pointer only.
       PtrToHand(&source.memory, source.reference.out(), sizeof source.memory);
       return source;
     }},
    {"server",
     [] {
       EXPECT_TRUE(ffmpeg(film + "-c:v mjpeg -c:a pcm_s16le served.mov"));
       server->answer("/served.mov", {read("served.mov"), "video/mp4"});
       return Source{server->dataRef("/served.mov"), 'url ', {}};
     }},
    {"WAVE",
     [] {
       EXPECT_TRUE(ffmpeg("-f lavfi -i sine=440:b=4:r=44100 -t 1 sound.wav"));
       return fileSource("sound.wav");
     }},
    {"text",
     [] {
       write("text.txt", "One\nTwo\nThree\n");
       return fileSource("text.txt");
     }},
    {"picture",
     [] {
       EXPECT_TRUE(ffmpeg(
           "-f lavfi -i testsrc=size=72x48 -frames:v 1 -pix_fmt rgb24 -compression_algo raw image.tiff"));
       return fileSource("image.tiff");
     }},
};

// What is done answers the movie that is to be like the one before, which it may dispose of.
const struct Deed {
  const char* name;
  Movie (*happen)(Movie movie);
  // Makes the test expect half the duration and only the later half of the contents.
  bool losesFirstHalf = false;
} deeds[] = {
    {"play",
     [](Movie movie) {
       StartMovie(movie);
       for (int i = 0; i < 3; ++i) MoviesTask(movie, 0);
       StopMovie(movie);
       return movie;
     }},
    {"edit", [](Movie movie) { return cutFirstHalf(movie), movie; }, true},
    {"undo",
     [](Movie movie) {
       const MovieEditState before = NewMovieEditState(movie);
       cutFirstHalf(movie);
       EXPECT_EQ(UseMovieEditState(movie, before), noErr);
       DisposeMovieEditState(before);
       return movie;
     }},
    {"save",
     [](Movie movie) {
       saveAs(movie, "saved.mov");
       // Gone before the file is opened, so what is compared afterwards comes from the file.
       DisposeMovie(movie);
       return reopened("saved.mov");
     }},
    {"edit and save",
     [](Movie movie) {
       cutFirstHalf(movie);
       saveAs(movie, "saved.mov");
       DisposeMovie(movie);
       return reopened("saved.mov");
     },
     true},
    {"flatten",
     [](Movie movie) {
       flatten(movie, "flat.mov");
       DisposeMovie(movie);
       return reopened("flat.mov");
     }},
    {"export",
     [](Movie movie) {
       EXPECT_EQ(ConvertMovieToDataRef(movie, nullptr, refOf("exported.mov"), 'alis', 'MooV', 0,
                                       conversionReplacesFile, nullptr),
                 noErr);
       DisposeMovie(movie);
       return reopened("exported.mov");
     }},
    {"copy",
     [](Movie movie) {
       // CopyMovieSelection takes only what is selected, so the whole film has to be.
       SetMovieSelection(movie, 0, GetMovieDuration(movie));
       const Movie copy = CopyMovieSelection(movie);
       PutMovieOnScrap(copy, 0);
       DisposeMovie(copy);
       DisposeMovie(movie);
       const Movie pasted = NewMovieFromScrap(0), target = NewMovie(newMovieActive);
       // Set before pasting, so that the durations are not rounded to the new movie's own scale.
       SetMovieTimeScale(target, GetMovieTimeScale(pasted));
       PasteMovieSelection(target, pasted);
       EXPECT_EQ(GetMoviesError(), noErr);
       DisposeMovie(pasted);
       return target;
     }},
};

}  // namespace

// Each origin is made once, then goes through every deed from the same starting state: restore the
// files, note the contents, do the deed, compare, flatten, remove the source and compare again.
TEST(FilmsOfAnyOrigin, StayWhatTheyAreWhateverIsDoneWithThem) {
  if (!hasFFmpeg()) GTEST_SKIP();
  EnterMovies();
  Server ofFilms;
  server = &ofFilms;
  for (const Origin& origin : origins) {
    const Source source = origin.make();
    const std::string before = source.bytes();
    // Each completed round removes the source files, so they are written back from here before the
    // next deed.
    std::map<std::string, std::string> files;
    for (const std::string& file : source.files) files[file] = read(file.c_str());
    for (const Deed& deed : deeds) {
      SCOPED_TRACE(std::string(origin.name) + ", " + deed.name);
      for (const auto& [file, bytes] : files) write(file.c_str(), bytes);
      Movie movie = opened(source.reference, source.type);
      if (!movie) continue;
      const double seconds = secondsOf(movie);
      Contents expected = contentsOf(movie, seconds);
      // Without contents at the last moment, empty sets on both sides would count as equal.
      EXPECT_FALSE(expected[moments - 1].empty());
      movie = deed.happen(movie);
      // Compared as a bool so that a failure does not print whole files.
      EXPECT_TRUE(source.bytes() == before) << "the source has changed";
      if (!movie) continue;
      if (deed.losesFirstHalf) expected.erase(expected.begin(), expected.begin() + moments / 2);
      // Leaves room for rounding to a time scale: at 600 units a second, one unit is about 0.0017
      // seconds.
      EXPECT_NEAR(secondsOf(movie), deed.losesFirstHalf ? seconds / 2 : seconds, 0.002);
      // The step stays a sixth of the original duration. After a cut of a 1-second film, i = 0
      // looks at 0.083, which was 0.583 before, and expected[0] is then the former fourth entry.
      for (std::size_t i = 0; i < expected.size(); ++i)
        EXPECT_EQ(contentsAt(movie, (static_cast<double>(i) + 0.5) * seconds / moments), expected[i]) << i;
      // And when its source has gone.
      flatten(movie, "whole.mov");
      DisposeMovie(movie);
      for (const std::string& file : source.files) std::filesystem::remove(pathOf(file.c_str()));
      movie = reopened("whole.mov");
      if (!movie) continue;
      for (std::size_t i = 0; i < expected.size(); ++i)
        EXPECT_EQ(contentsAt(movie, (static_cast<double>(i) + 0.5) * seconds / moments), expected[i]) << i;
      DisposeMovie(movie);
    }
    if (source.memory) DisposeHandle(source.memory);
  }
  ExitMovies();
}
