// What was saved opens again as it was, whatever was done to the movie before.
#include <sched.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <functional>
#include <random>
#include <utility>

#include "host/aliases.h"
#include "host/components.h"
#include "host/resources.h"
#include "host/scrap.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/kinemo.h"
#include "movie/records.h"
#include "moviefile/flattening/flattening.h"
#include "tests/editing/film.h"
#include "tests/support/bytes.h"
#include "tests/support/described_image.h"
#include "tests/support/ffmpeg.h"
#include "tests/support/host_folder.h"

namespace {

namespace fs = std::filesystem;

// Saves movies after edits, renamed and replaced files, clipboard trips and damage, and checks
// that what is opened again shows the same pictures, or that the call fails and the file stays as
// it was. Pictures are written as letters: makeFilm makes a file from a string such as "rgb", seen
// plays an open movie into such a string, and shownBy opens a file and does the same. The
// difference matters, because an open movie can go on playing from a file that has lost its name,
// while shownBy finds what a newcomer would find. save leaves the movie open and returns the error
// of the update, which many tests expect to fail.
std::string seen(Movie movie) {
  Film screen;
  EXPECT_EQ(InsertMovieSegment(movie, screen, 0, GetMovieDuration(movie), 0), noErr);
  return screen.plays();
}

class SavedAgain : public testing::Test {
 protected:
  SavedAgain() {
    EnterMovies();
    fs::create_directories(folder_);
  }
  ~SavedAgain() override {
    ExitMovies();
    fs::remove_all(folder_);
  }

  // A file with its movie and pictures, red, green and blue.
  void makeFilm(const std::string& name, const std::string& frames = "rgb") const {
    const Film film(frames);
    const FSSpec file = specOf(name);
    // A film that is there already is replaced and not written into. Tests rely on this to put
    // another film under a name from which a movie is still playing.
    Movie flat = FlattenMovieData(film, flattenAddMovieToDataFork, &file, 'test', 0,
                                  createMovieFileDeleteCurFile | createMovieFileDontCreateResFile);
    ASSERT_NE(flat, nullptr) << GetMoviesError();
    DisposeMovie(flat);
  }
  // The name may belong to a file that is still to be made, so the result of the call is not
  // checked.
  FSSpec specOf(const std::string& name) const {
    FSSpec file;
    NativePathNameToFSSpec((folder_ / name).c_str(), &file);
    return file;
  }

  // Opens through an alias or a URL, as type says. When changed is given it opens through a file
  // reference, since that call reports the flag, and then type makes no difference.
  Movie open(const std::string& name, bool* changed = nullptr, OSType type = 'alis') const {
    OwnedHandle dataRef;
    OSType made = 0;
    const std::string path = folder_ / name, url = "file://" + path;
    if (type == 'alis') {
      KMNewDataReferenceFromFullPath(path.c_str(), path.size(), posixPathStyle, 0, dataRef.out(), &made);
    } else {
      KMNewDataReferenceFromURL(url.data(), static_cast<std::uint32_t>(url.size()), keepFileURL,
                                dataRef.out(), &made);
    }
    Movie movie = nullptr;
    std::int16_t id = movieInDataForkResID;
    if (changed) {
      std::int16_t fork = 0;
      const FSSpec file = specOf(name);
      EXPECT_EQ(OpenMovieFile(&file, &fork, 1), noErr);
      EXPECT_EQ(NewMovieFromFile(&movie, fork, &id, nullptr, 0, changed), noErr);
      // The movie does not need the file reference once it has been read.
      CloseMovieFile(fork);
    } else {
      EXPECT_EQ(NewMovieFromDataRef(&movie, 0, &id, dataRef, made), noErr);
    }
    return movie;
  }
  OSErr save(Movie movie, const std::string& name) const {
    std::int16_t fork = 0;
    const FSSpec file = specOf(name);
    // Opened for reading and writing. The update goes to whatever file has this name now, which
    // need not be the one that the movie came from.
    EXPECT_EQ(OpenMovieFile(&file, &fork, 3), noErr);
    const OSErr error = UpdateMovieResource(movie, fork, movieInDataForkResID, nullptr);
    CloseMovieFile(fork);
    return error;
  }

  // What a film shows when it is opened.
  std::string shownBy(const std::string& name) const {
    Movie movie = open(name);
    // A film that does not open gives an empty string, so a comparison with pictures fails without
    // a crash.
    const std::string pictures = movie ? seen(movie) : "";
    DisposeMovie(movie);
    return pictures;
  }

  const fs::path folder_ = scratchFolder() / "saved_again";
};

// All that the movie's tracks consist of.
std::string contentsOf(Movie movie) {
  // The pictures alone would not show a lost empty track or a changed number, so each track adds
  // its number, its edits and its count of samples.
  std::string all = seen(movie);
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    Track track = GetMovieIndTrack(movie, i);
    all += " | " + std::to_string(GetTrackID(track)) + ": " + editsOf(track);
    // A track may have no media. Then the count is left out, and that has to be the same after
    // saving too.
    if (Media media = GetTrackMedia(track)) {
      all += ", " + std::to_string(GetMediaSampleCount(media)) + " samples";
    }
  }
  return all;
}

Track firstTrack(Movie movie) { return GetMovieIndTrack(movie, 1); }

// What the edits of a track play of a media that has a frame of each colour.
std::string framesOf(Track track) {
  std::string all;
  for (std::int32_t i = 0; i < (*track)->edits.count; ++i) {
    // Reads the stored edits directly and plays nothing, so it also tells which picture of the
    // media an edit means.
    const TrackEditEntry edit = trackEdits(track)[i];
    for (TimeValue time = 0; time < edit.trackDuration; time += frame) {
      // A negative media time marks an empty edit. Otherwise the time in the media, divided by a
      // picture's duration, is the place in "rgb": an edit that starts at one frame gives g first.
      // The media must have no more than these three pictures.
      all += edit.mediaTime < 0 ? '.' : "rgb"[(edit.mediaTime + time) / frame];
    }
  }
  return all;
}

// The clone is put behind the original, so firstTrack still means the original until that is
// deleted.
Track cloneOf(Movie movie) {
  Track clone = nullptr;
  EXPECT_EQ(AddClonedTrackToMovie(firstTrack(movie), movie, 0, &clone), noErr);
  return clone;
}

// At the end, and as new data.
void addFirstPictureAgain(Movie film) {
  // Reads the first picture with its description and adds both as a new sample, so the data is
  // written once more. "rgb" becomes "rgbr".
  Media media = GetTrackMedia(firstTrack(film));
  const OwnedHandle data(QRMemNewHandle(0)), description(QRMemNewHandle(0));
  const auto of = reinterpret_cast<SampleDescriptionHandle>(Handle{description});
  Size length = 0;
  ASSERT_EQ(GetMediaSample(media, data, 0, &length, 0, nullptr, nullptr, of, nullptr, 1, nullptr, nullptr),
            noErr);
  // Samples can be added only between this call and EndMediaEdits.
  ASSERT_EQ(BeginMediaEdits(media), noErr);
  TimeValue time = 0;
  EXPECT_EQ(AddMediaSample(media, data, 0, length, frame, of, 1, 0, &time), noErr);
  EXPECT_EQ(EndMediaEdits(media), noErr);
  // A start of -1 means the end of the track.
  EXPECT_EQ(InsertMediaIntoTrack(firstTrack(film), -1, time, frame, 0x10000), noErr);
}

// A program that has a file open for writing as long as this lives.
class OtherWriter {
 public:
  // The child process opens the file, sends a byte through the first pipe, and then waits on the
  // second one until the parent closes its end.
  explicit OtherWriter(const fs::path& path) {
    int begin[2], end[2];
    if (pipe(begin) != 0 || pipe(end) != 0) return;
    char word = 0;
    process_ = fork();
    if (process_ == 0) {
      // The child has a copy of this end. While that was open, its own read would never come to an
      // end.
      close(end[1]);
      // Opened for appending, so that the file is not emptied.
      const std::ofstream file(path, std::ios::app);
      // Leaves at once, without running what the copied test program has set up for its own exit.
      _exit(write(begin[1], &word, 1) == 1 && read(end[0], &word, 1) == 0 ? 0 : 1);
    }
    // Waits for the child's byte, so the file is certainly open there when the constructor
    // returns.
    EXPECT_EQ(read(begin[0], &word, 1), 1);
    for (const int each : {begin[0], begin[1], end[0]}) close(each);
    end_ = end[1];
  }
  // Closing the pipe lets the child end, and waiting for it makes sure that its file is closed
  // before the test goes on.
  ~OtherWriter() {
    close(end_);
    waitpid(process_, nullptr, 0);
  }
  // A copy would close the same pipe and wait for the same process a second time.
  OtherWriter(const OtherWriter&) = delete;
  OtherWriter& operator=(const OtherWriter&) = delete;

 private:
  pid_t process_ = -1;
  int end_ = -1;
};

// A media handler of the test's own, in one of whose operations something happens.
std::function<void()> happenMeanwhile;
ComponentResult accept(ComponentCallBlock*, Word) { return noErr; }
ComponentResult doNothing(ComponentCallBlock*, Word) {
  // Emptied before it is called, so it happens once even if the handler is asked again. A test
  // sees from the empty function that its moment did come.
  if (happenMeanwhile) std::exchange(happenMeanwhile, nullptr)();
  return noErr;
}

}  // namespace

TEST_F(SavedAgain, AfterEveryKindOfChange) {
  const struct {
    const char* what;
    std::function<void(Movie)> change;
  } cases[] = {
      {"nothing", [](Movie) {}},
      {"a track without media", [](Movie movie) { NewMovieTrack(movie, 0, 0, 0); }},
      {"edits whose media is gone",
       [](Movie movie) {
         // The media goes but the clone's edits stay, so there are edits that have nothing to
         // play.
         Track track = cloneOf(movie);
         DisposeTrackMedia(GetTrackMedia(track));
       }},
      {"a clone", [](Movie movie) { cloneOf(movie); }},
      {"a clone whose original was deleted",
       [](Movie movie) {
         cloneOf(movie);
         // The clone now has to be stored with what it had in common with the original, since no
         // original is in the file.
         DisposeMovieTrack(firstTrack(movie));
       }},
      {"a clone whose original has another number",
       [](Movie movie) {
         cloneOf(movie);
         ASSERT_EQ(SetTrackID(firstTrack(movie), 77), noErr);
       }},
      {"a clone whose original has another kind of media",
       [](Movie movie) {
         cloneOf(movie);
         // The original's media gets a text handler, while the clone was made when it was still
         // video.
         const ComponentDescription texts{'mhlr', 'text', 0, 0, 0};
         ASSERT_EQ(SetMediaHandler(GetTrackMedia(firstTrack(movie)), FindNextComponent(nullptr, &texts)),
                   noErr);
       }},
      {"a clone whose original has a new media",
       [](Movie movie) {
         cloneOf(movie);
         ASSERT_NE(NewTrackMedia(firstTrack(movie), 'vide', 600, nullptr, 0), nullptr);
       }},
      {"cut and stretched",
       [](Movie movie) {
         // With pictures of length 10, "rgb" loses g, then r is stretched to 20, and then 10 of
         // nothing comes between r and b.
         DeleteMovieSegment(movie, 10, 10);
         ScaleMovieSegment(movie, 0, 10, 20);
         InsertEmptyMovieSegment(movie, 20, 10);
       }},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.what);
    makeFilm("film.mov");
    Movie movie = open("film.mov");
    ASSERT_NE(movie, nullptr);
    one.change(movie);
    // Taken before saving, so a change that the saving itself makes to the tracks is noticed.
    const std::string contents = contentsOf(movie);
    EXPECT_EQ(save(movie, "film.mov"), noErr);
    DisposeMovie(movie);
    // Starts as true, so that false can only have come from the call.
    bool changed = true;
    movie = open("film.mov", &changed);
    ASSERT_NE(movie, nullptr) << GetMoviesError();
    EXPECT_EQ(contentsOf(movie), contents);
    EXPECT_FALSE(changed) << "it lies where it was saved";
    DisposeMovie(movie);
  }
}

// Others stop at a cut unless there is one more edit, without a length.
TEST_F(SavedAgain, SoThatOthersPlayWhatIsBehindACut) {
  makeFilm("film.mov");
  // The first round deletes a length of 0 and keeps one edit, stored as one. The second cuts out
  // g, which leaves two edits, stored as three with the additional one.
  for (const auto& [edits, stored] : {std::pair{1, 1}, {2, 3}}) {
    Movie movie = open("film.mov");
    ASSERT_NE(movie, nullptr);
    EXPECT_EQ(GetTrackEditCount(firstTrack(movie)), 1);
    EXPECT_EQ(DeleteMovieSegment(movie, frame, edits > 1 ? frame : 0), noErr);
    EXPECT_EQ(save(movie, "film.mov"), noErr);
    DisposeMovie(movie);
    // The head of the edit list as it is in the file: its type, a word of zeros, and the number of
    // entries with the highest byte first.
    const std::string list = "elst" + bigEndian(0u) + bigEndian(static_cast<std::uint32_t>(stored));
    EXPECT_NE(::contentsOf(folder_ / "film.mov").find(list), std::string::npos) << edits;
    movie = open("film.mov");
    // The additional edit is for other readers and does not turn up when the film is opened here.
    EXPECT_EQ(GetTrackEditCount(firstTrack(movie)), edits);
    DisposeMovie(movie);
  }
}

// Against a string in which the same is done to letters.
TEST_F(SavedAgain, AfterManyEditsInAnyOrder) {
  makeFilm("film.mov");
  std::string frames = "rgb", done;
  // A fixed start value, so that each run makes the same edits and a failure can be repeated.
  std::mt19937 random(7);
  for (int round = 0; round < 15; ++round) {
    Movie movie = open("film.mov");
    ASSERT_NE(movie, nullptr) << GetMoviesError() << done;
    // What the round before has saved is checked here, before anything new is done to it.
    EXPECT_EQ(framesOf(firstTrack(movie)), frames) << done;
    for (int i = 0; i < 3; ++i) {
      const std::size_t start = random() % frames.size(), place = random() % frames.size();
      // One to three pictures, but not beyond the end: of five pictures, from the last one, it is
      // one.
      const std::size_t length = std::min<std::size_t>(1 + random() % 3, frames.size() - start);
      const auto at = [](std::size_t index) { return static_cast<TimeValue>(index) * frame; };
      Track track = firstTrack(movie);
      // Beyond 12 pictures it just deletes, which keeps the film short. Otherwise one edit in four
      // deletes, one inserts nothing, and two copy.
      switch (frames.size() > 12 ? 0 : random() % 4) {
        case 0:
          // The last pictures are not deleted, because the next random place is a remainder by the
          // number of pictures, which must not be 0.
          if (length == frames.size()) break;
          done += " delete";
          EXPECT_EQ(DeleteMovieSegment(movie, at(start), at(length)), noErr);
          frames.erase(start, length);
          break;
        case 1:
          done += " empty";
          EXPECT_EQ(InsertEmptyTrackSegment(track, at(place), at(length)), noErr);
          frames.insert(place, length, '.');
          break;
        default:
          done += " copy";
          EXPECT_EQ(InsertTrackSegment(track, track, at(start), at(length), at(place)), noErr);
          // The piece is taken out before the string changes, so the model copies what was there
          // before the edit, also when the place lies within the piece.
          frames.insert(place, frames.substr(start, length));
      }
      done += ' ' + std::to_string(start) + ' ' + std::to_string(length) + ' ' + std::to_string(place);
    }
    EXPECT_EQ(save(movie, "film.mov"), noErr);
    DisposeMovie(movie);
  }
}

// However the file was named when it was opened, it is the movie's own: a copy plays itself.
TEST_F(SavedAgain, ByAnotherNameOfTheFile) {
  for (const char* name : {"link.mov", "hard link.mov", "url.mov"}) {
    SCOPED_TRACE(name);
    makeFilm("film.mov");
    const bool isURL = std::string(name) == "url.mov";
    // The link's target has no folder, so it is looked for next to the link.
    if (std::string(name) == "link.mov") fs::create_symlink("film.mov", folder_ / name);
    if (std::string(name) == "hard link.mov") fs::create_hard_link(folder_ / "film.mov", folder_ / name);
    Movie movie = isURL ? open("film.mov", nullptr, 'url ') : open(name);
    ASSERT_NE(movie, nullptr);
    EXPECT_EQ(save(movie, "film.mov"), noErr);
    DisposeMovie(movie);
    // The copy is made before another film takes the name. If it referred to the file by name, it
    // would show "bbb" and not its own pictures.
    fs::copy_file(folder_ / "film.mov", folder_ / "copy.mov", fs::copy_options::overwrite_existing);
    fs::remove(folder_ / name);
    makeFilm("film.mov", "bbb");
    EXPECT_EQ(shownBy("copy.mov"), "rgb");
  }
}

// An FSSpec has 63 characters of Halden Roman for them.
TEST_F(SavedAgain, UnderNewNamesThatAreLongOrInOtherScripts) {
  // The first name has 64 characters, one more than fit, and the second has letters that the
  // script does not have.
  for (const std::string& name : {std::string(60, 'a') + ".mov", std::string("Отпуск.mov")}) {
    makeFilm(name);
    EXPECT_TRUE(fs::exists(folder_ / name)) << name;
    EXPECT_EQ(shownBy(name), "rgb") << name;
  }
}

TEST_F(SavedAgain, OverALinkToItsOwnFilm) {
  makeFilm("film.mov");
  fs::create_symlink("film.mov", folder_ / "link.mov");
  Movie movie = open("film.mov");
  ASSERT_NE(movie, nullptr);
  // Takes r away, so the film on disk can be told from the one that was there before.
  DeleteMovieSegment(movie, 0, GetMovieDuration(movie) / 3);
  const FSSpec link = specOf("link.mov");
  DisposeMovie(FlattenMovieData(movie, flattenAddMovieToDataFork, &link, 'test', 0,
                                createMovieFileDeleteCurFile | createMovieFileDontCreateResFile));
  EXPECT_EQ(GetMoviesError(), noErr);
  // The film at the link's target has been replaced, and the open movie still plays, from the old
  // data.
  EXPECT_EQ(seen(movie), "gb");
  EXPECT_EQ(shownBy("film.mov"), "gb");
  // The movie can also be saved through the link, as this is its own file by another name.
  EXPECT_EQ(save(movie, "link.mov"), noErr);
  DisposeMovie(movie);
  EXPECT_EQ(shownBy("film.mov"), "gb");
  EXPECT_TRUE(fs::is_symlink(folder_ / "link.mov"));
}

TEST_F(SavedAgain, BeforeThereIsAnyData) {
  makeFilm("film.mov");
  Movie movie = NewMovie(0);
  // The media has no data reference and no samples. Such a movie can be saved too, and its track
  // keeps the media.
  ASSERT_NE(NewTrackMedia(NewMovieTrack(movie, 0, 0, 0), 'vide', 600, nullptr, 0), nullptr);
  EXPECT_EQ(save(movie, "film.mov"), noErr);
  DisposeMovie(movie);
  movie = open("film.mov");
  ASSERT_NE(movie, nullptr) << GetMoviesError();
  EXPECT_NE(GetTrackMedia(firstTrack(movie)), nullptr);
  DisposeMovie(movie);
}

// Such as that of a text file which was opened as a movie.
TEST_F(SavedAgain, WithDataThatWasInMemory) {
  for (const bool inResource : {false, true}) {
    // The file starts with a black picture, so "rgb" at the end can only come from the movie that
    // was saved into it.
    makeFilm("film.mov", "k");
    {
      // This film's pictures are not in a file. It is gone at the end of the block, before the
      // file is opened again, so they have to have been written with the movie.
      const Film film("rgb");
      std::int16_t fork = 0, id = 0;
      const FSSpec file = specOf("film.mov");
      if (inResource) {
        // Makes the resource file that the movie is added to. In the other round the movie goes
        // into the data fork.
        FSpCreateResFile(&file, 'test', 'MooV', 0);
        ASSERT_EQ(OpenMovieFile(&file, &fork, 3), noErr);
        EXPECT_EQ(AddMovieResource(film, fork, &id, nullptr), noErr);
        EXPECT_EQ(CloseMovieFile(fork), noErr);
      } else {
        EXPECT_EQ(save(film, "film.mov"), noErr);
      }
      EXPECT_EQ(seen(film), "rgb");
    }
    EXPECT_EQ(shownBy("film.mov"), "rgb");
  }
}

TEST_F(SavedAgain, WithTheDescriptionsOfItsSamples) {
  makeFilm("film.mov");
  Movie movie = open("film.mov");
  ASSERT_NE(movie, nullptr);
  Media media = GetTrackMedia(firstTrack(movie));
  const OwnedHandle handle(QRMemNewHandle(0));
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{handle});
  ASSERT_EQ(GetMediaSampleDescription(media, 1, description), noErr);
  const auto size = static_cast<std::int32_t>(QRMemGetHandleSize(handle));
  constexpr std::int32_t none = -1;
  // The size of the handle, the size that the description itself claims, and the error expected.
  // Wrong are no description at all, a claim of 10, 15 or 0 bytes, which is less than its 16 fixed
  // ones, and a claim of more than the handle has. A handle that is 20 bytes too long is fine.
  const struct {
    std::int32_t handleSize, size;
    OSErr error;
  } cases[] = {{none, 0, paramErr}, {10, 10, paramErr},         {size, 15, paramErr},
               {size, 0, paramErr}, {size, size + 1, paramErr}, {size + 20, size, noErr}};
  for (const auto& one : cases) {
    SCOPED_TRACE(std::to_string(one.size) + " of " + std::to_string(one.handleSize));
    const auto given = one.handleSize == none ? nullptr : description;
    if (given) {
      QRMemSetHandleSize(handle, one.handleSize);
      (*description)->size = one.size;
    }
    const SampleRefRecord reference{0, 4, 10, 1, 0};
    // Every call that takes a description has to judge it alike, as a bad one that got in would
    // spoil the saved movie.
    EXPECT_EQ(AddMediaSampleReference(media, 0, 4, 10, given, 1, 0, nullptr), one.error);
    EXPECT_EQ(AddMediaSampleReferences64(media, given, 1, &reference, nullptr), one.error);
    EXPECT_EQ(SetMediaSampleDescription(media, 1, given), one.error);
    // No media edits have begun here, so the description has to be found wrong before that is.
    if (one.error != noErr) {
      EXPECT_EQ(AddMediaSample2(media, "data", 4, 10, 0, given, 1, 0, nullptr), one.error);
    }
  }
  // Includes the two samples that the one good description has added, so these have to survive as
  // well.
  const std::string contents = contentsOf(movie);
  EXPECT_EQ(save(movie, "film.mov"), noErr);
  DisposeMovie(movie);
  movie = open("film.mov");
  ASSERT_NE(movie, nullptr) << GetMoviesError();
  EXPECT_EQ(contentsOf(movie), contents);
  DisposeMovie(movie);
}

TEST_F(SavedAgain, WithoutHarmToTheFilmThatAClipIsFrom) {
  makeFilm("film.mov");
  const std::string filmPath = folder_ / "film.mov", clipPath = folder_ / "clip.mov";
  Movie film = open("film.mov");
  ASSERT_NE(film, nullptr);
  Movie clip = NewMovie(0);
  ASSERT_EQ(InsertMovieSegment(film, clip, 0, 10, 0), noErr);
  DisposeMovie(film);
  KMObjectToken object{};
  KMGetMovieObjectToken(&object, clip);
  // Sends a command as a movie controller's user would give it. Without a path it passes no
  // parameter; with one, the size counts the closing zero too.
  const auto command = [&](OSType id, const std::string& path = {}) {
    const ComponentMsgParam file{'file', 'cstr', static_cast<std::uint32_t>(path.size() + 1), 0,
                                 path.c_str()};
    return KMSendToObject(object, 0, nullptr, 'cmd ', id, &file, path.empty() ? 0 : 1, 0);
  };
  constexpr OSErr movieHasNoDataRef = -2051;
  // The clip has pictures from film.mov but no file of its own, so saving must fail and not choose
  // that film.
  EXPECT_EQ(command('save'), movieHasNoDataRef);
  EXPECT_EQ(command('umov'), movieHasNoDataRef);
  EXPECT_EQ(shownBy("film.mov"), "rgb");
  EXPECT_EQ(command('svas', clipPath), noErr);
  EXPECT_EQ(shownBy("clip.mov"), "r");
  EXPECT_EQ(shownBy("film.mov"), "rgb");
  // Stretches the one picture to twice its length, so "rr" shows that the second save has reached
  // the file.
  ScaleMovieSegment(clip, 0, 10, 20);
  // The clip has its own file since it was saved under a name, so the same command works now.
  EXPECT_EQ(command('save'), noErr);
  EXPECT_EQ(shownBy("clip.mov"), "rr");
  EXPECT_EQ(shownBy("film.mov"), "rgb");
  EXPECT_EQ(command('save', filmPath), noErr) << "the user named it";
  EXPECT_EQ(shownBy("film.mov"), "rr");
  DisposeMovie(clip);
}

// What happens to the files of a movie that is open. They are its own from when it was opened, so it plays
// on, and is saved with the names that they have then.
TEST_F(SavedAgain, AfterItsFilesWereRenamedOrReplaced) {
  for (const OSType type : {'alis', 'url '}) {
    for (const bool isReplaced : {false, true}) {
      SCOPED_TRACE((type == 'alis' ? "alias" : "URL") + std::string(isReplaced ? ", replaced" : ""));
      makeFilm("clip.mov");
      Movie clip = open("clip.mov", nullptr, type), movie = NewMovie(0);
      ASSERT_NE(clip, nullptr);
      // All three pictures of the clip, 30 long. The movie refers to them in the clip's file.
      ASSERT_EQ(InsertMovieSegment(clip, movie, 0, 30, 0), noErr);
      makeFilm("film.mov", "k");
      ASSERT_EQ(save(movie, "film.mov"), noErr);
      DisposeMovie(movie);
      DisposeMovie(clip);

      Movie film = open("film.mov");
      ASSERT_NE(film, nullptr);
      fs::rename(folder_ / "clip.mov", folder_ / "renamed.mov");
      fs::rename(folder_ / "film.mov", folder_ / "renamed film.mov");
      if (isReplaced) {
        // Other films under the old names. Whoever looked by name would find these pictures.
        makeFilm("clip.mov", "bbb");
        makeFilm("film.mov", "ggg");
      }
      EXPECT_EQ(seen(film), "rgb");
      EXPECT_EQ(save(film, "renamed film.mov"), noErr);
      DisposeMovie(film);
      // Opened afresh, so the saved movie must lead to renamed.mov. The old name belongs to
      // nothing, or to the wrong film.
      EXPECT_EQ(shownBy("renamed film.mov"), "rgb");
      // The next round starts without renamed files or decoys.
      fs::remove_all(folder_);
      fs::create_directories(folder_);
    }
  }
}

// A project with its clips. Somewhere else in the user's folder lies another film of the same name.
TEST_F(SavedAgain, AndCopiedWithItsClips) {
  // Lies outside the fixture's folder, so the test has to remove it itself.
  const fs::path other = scratchFolder() / "home" / "others";
  fs::create_directories(other);
  for (const char* part : {"project/edit", "project/clips"}) fs::create_directories(folder_ / part);
  makeFilm("project/clips/clip.mov");
  Movie clip = open("project/clips/clip.mov"), movie = NewMovie(0);
  ASSERT_EQ(InsertMovieSegment(clip, movie, 0, 30, 0), noErr);
  makeFilm("project/edit/film.mov", "k");
  ASSERT_EQ(save(movie, "project/edit/film.mov"), noErr);
  DisposeMovie(movie);
  DisposeMovie(clip);
  // The copy is a set of new files, and the originals go. So just the clip's place relative to the
  // movie leads to the right one.
  fs::copy(folder_ / "project", folder_ / "copy", fs::copy_options::recursive);
  fs::remove_all(folder_ / "project");
  // A film with the clip's name but one picture. It must not be taken while the real clip is
  // there, nor after that.
  makeFilm("clip.mov", "b");
  fs::rename(folder_ / "clip.mov", other / "clip.mov");
  EXPECT_EQ(shownBy("copy/edit/film.mov"), "rgb");
  bool changed = false;
  DisposeMovie(open("copy/edit/film.mov", &changed));
  EXPECT_TRUE(changed) << "to be saved with the new places";

  // Now the one-picture film is the last of this name. The movie needs three, so opening has to
  // fail and not show something else.
  fs::remove(folder_ / "copy/clips/clip.mov");
  movie = nullptr;
  const std::string path = folder_ / "copy/edit/film.mov";
  OwnedHandle dataRef;
  OSType type = 0;
  KMNewDataReferenceFromFullPath(path.c_str(), path.size(), posixPathStyle, 0, dataRef.out(), &type);
  EXPECT_NE(NewMovieFromDataRef(&movie, newMovieDontAskUnresolvedDataRefs, nullptr, dataRef, type), noErr)
      << "that one is too short to be the clip";
  fs::remove_all(other);
}

TEST_F(SavedAgain, WhenAClipWasRenamedBeforeTheMovieIsOpened) {
  makeFilm("clip.mov");
  Movie clip = open("clip.mov"), movie = NewMovie(0);
  ASSERT_EQ(InsertMovieSegment(clip, movie, 0, 30, 0), noErr);
  makeFilm("film.mov", "k");
  ASSERT_EQ(save(movie, "film.mov"), noErr);
  DisposeMovie(movie);
  DisposeMovie(clip);
  fs::create_directories(folder_ / "clips");
  // Both the name and the folder change, so the stored path leads nowhere and the file has to be
  // recognised by something else.
  fs::rename(folder_ / "clip.mov", folder_ / "clips" / "renamed.mov");
  EXPECT_EQ(shownBy("film.mov"), "rgb");
}

// A pasted clip plays on from the file that it came from, whatever becomes of that. So the saved movie shows
// the same pictures, or nothing is saved and the call says so.
TEST_F(SavedAgain, WithClipsWhoseFileIsThereNoMore) {
  const struct {
    const char* what;
    std::function<void()> happen;
  } events[] = {{"exported over", [&] { makeFilm("clip.mov", "bbb"); }},
                {"replaced by another program",
                 [&] {
                   makeFilm("other.mov", "bbb");
                   // A rename over the old file takes its name away, while programs that have it
                   // open can still read it.
                   fs::rename(folder_ / "other.mov", folder_ / "clip.mov");
                 }},
                {"deleted", [&] { fs::remove(folder_ / "clip.mov"); }}};
  for (const auto& event : events) {
    SCOPED_TRACE(event.what);
    makeFilm("clip.mov");
    makeFilm("film.mov", "k");
    makeFilm("elsewhere.mov", "k");
    Movie clip = open("clip.mov"), film = open("film.mov");
    // The three pictures go in front of the film's own, which gives "rgbk".
    ASSERT_EQ(InsertMovieSegment(clip, film, 0, 3 * frame, 0), noErr);
    DisposeMovie(clip);
    event.happen();

    SetMovieSelection(film, 0, GetMovieDuration(film));
    Movie copy = CopyMovieSelection(film);
    EXPECT_EQ(seen(copy), "rgbk");
    const OwnedHandle stored(QRMemNewHandle(0));
    // A handle holds the movie but not its pictures, and the clip's file can no longer be named,
    // so this has to fail.
    EXPECT_EQ(PutMovieIntoHandle(film, stored), fnfErr);
    // A file has room for the pictures as well, so here they are copied and the movie refers to
    // its own file.
    EXPECT_EQ(save(film, "film.mov"), noErr);
    EXPECT_EQ(shownBy("film.mov"), "rgbk");
    const auto size = fs::file_size(folder_ / "film.mov");
    EXPECT_EQ(save(film, "film.mov"), noErr);
    EXPECT_EQ(fs::file_size(folder_ / "film.mov"), size) << "the clip is there already";
    EXPECT_EQ(shownBy("film.mov"), "rgbk");
    // The copy was made before the film was saved, and goes into a file that has none of the
    // pictures yet.
    EXPECT_EQ(save(copy, "elsewhere.mov"), noErr);
    EXPECT_EQ(shownBy("elsewhere.mov"), "rgbk");
    for (Movie each : {film, copy}) DisposeMovie(each);

    makeFilm("clip.mov");
    clip = open("clip.mov");
    film = NewMovie(0);
    // This time it happens between opening the clip and inserting it, so the lost file is passed
    // on to a movie that never knew it under its name.
    event.happen();
    ASSERT_EQ(InsertMovieSegment(clip, film, 0, 3 * frame, 0), noErr);
    DisposeMovie(clip);
    EXPECT_EQ(save(film, "film.mov"), noErr);
    DisposeMovie(film);
    film = open("film.mov");
    // The track must not come back switched off, as one whose data was missing would.
    EXPECT_TRUE(GetTrackEnabled(firstTrack(film)));
    EXPECT_EQ(seen(film), "rgb");
    DisposeMovie(film);
  }
}

// The program keeps the film's storage open while somebody tidies up.
TEST_F(SavedAgain, InAStorageThatHasAnotherNameByNow) {
  makeFilm("clip.mov");
  makeFilm("film.mov", "k");
  const std::string path = folder_ / "film.mov";
  OwnedHandle dataRef;
  OSType type = 0;
  KMNewDataReferenceFromFullPath(path.c_str(), path.size(), posixPathStyle, 0, dataRef.out(), &type);
  ComponentInstance storage = nullptr;
  ASSERT_EQ(OpenMovieStorage(dataRef, type, dataRefCanRead | dataRefCanWrite, &storage), noErr);
  Movie clip = open("clip.mov"), film = open("film.mov");
  ASSERT_EQ(InsertMovieSegment(clip, film, 0, 3 * frame, 0), noErr);
  DisposeMovie(clip);
  // The storage stays open on the same file, but a search for the old name would find nothing.
  fs::rename(path, folder_ / "renamed.mov");
  fs::remove(folder_ / "clip.mov");
  // Has to write through the open storage, and to copy the pictures of the deleted clip into it.
  EXPECT_EQ(UpdateMovieInStorage(film, storage), noErr);
  EXPECT_EQ(CloseMovieStorage(storage), noErr);
  DisposeMovie(film);
  EXPECT_EQ(shownBy("renamed.mov"), "rgbk");
}

// The first track's handler lets another program replace the clip's file when half of the movie is written.
TEST_F(SavedAgain, WithAClipWhoseFileIsReplacedMeanwhile) {
  static constexpr ComponentOperation operations[] = {{MediaHandlerInitSelector, accept},
                                                      {MediaGetMovieCompleteSelector, accept},
                                                      {MediaGetDataRefBlobCountSelector, accept},
                                                      {MediaPutMediaInfoAtomSelector, doNothing}};
  // Registered with the subtype 'test', so that a media of this type gets the test's handler.
  const Component handler =
      RegisterComponent({{'mhlr', 'test', 'test', componentIsThreadSafe, 0}, 1, "test", operations});
  makeFilm("clip.mov");
  makeFilm("film.mov", "k");
  makeFilm("other.mov", "bbb");
  Movie clip = open("clip.mov"), film = NewMovie(0);
  // This track comes first, so its handler is called before the track with the clip's pictures is
  // written.
  ASSERT_NE(NewTrackMedia(NewMovieTrack(film, 0, 0, 0), 'test', 600, nullptr, 0), nullptr);
  ASSERT_EQ(InsertMovieSegment(clip, film, 0, 3 * frame, 0), noErr);
  happenMeanwhile = [&] { fs::rename(folder_ / "other.mov", folder_ / "clip.mov"); };
  EXPECT_EQ(save(film, "film.mov"), noErr);
  // The function is empty only after it was called, so the file was replaced during this save and
  // not by chance outside it.
  EXPECT_FALSE(happenMeanwhile);
  for (Movie each : {clip, film}) DisposeMovie(each);
  // The movie was half written when the file changed. It still has to lead to the pictures that it
  // showed, not to "bbb".
  EXPECT_EQ(shownBy("film.mov"), "rgb");
  UnregisterComponent(handler);
}

// Another program replaces a film when half of it is opened: then the new one opens, and nothing of the old.
TEST_F(SavedAgain, WhileTheFilmIsOpened) {
  // Here the operation that initialises the handler starts the event, as it runs while the movie
  // is being opened.
  static constexpr ComponentOperation operations[] = {{MediaHandlerInitSelector, doNothing},
                                                      {MediaGetMovieCompleteSelector, accept},
                                                      {MediaGetDataRefBlobCountSelector, accept},
                                                      {MediaPutMediaInfoAtomSelector, accept}};
  const Component handler =
      RegisterComponent({{'mhlr', 'test', 'test', componentIsThreadSafe, 0}, 1, "test", operations});
  for (const OSType type : {'alis', 'url '}) {
    makeFilm("film.mov");
    makeFilm("other.mov", "bbb");
    Movie film = open("film.mov");
    // Initialises the handler too, but nothing is set to happen yet.
    ASSERT_NE(NewTrackMedia(NewMovieTrack(film, 0, 0, 0), 'test', 600, nullptr, 0), nullptr);
    ASSERT_EQ(save(film, "film.mov"), noErr);
    DisposeMovie(film);
    // Set right before the film is opened, so that the replacement falls into that call.
    happenMeanwhile = [&] { fs::rename(folder_ / "other.mov", folder_ / "film.mov"); };
    film = open("film.mov", nullptr, type);
    EXPECT_FALSE(happenMeanwhile);
    EXPECT_EQ(film ? seen(film) : "", "bbb");
    DisposeMovie(film);
  }
  UnregisterComponent(handler);
}

// Or between the two calls that open it.
TEST_F(SavedAgain, BeforeTheOpenFileIsRead) {
  // The first round keeps the movie in the data fork, the second also makes a resource file.
  for (const std::uint32_t flags : {createMovieFileDontCreateResFile, 0u}) {
    const FSSpec file = specOf("film.mov");
    std::int16_t fork = 0, id = 0;
    Movie film = nullptr;
    ASSERT_EQ(CreateMovieFile(&file, 'test', 0, flags, &fork, &film), noErr);
    ASSERT_EQ(AddMovieResource(film, fork, nullptr, nullptr), noErr);
    CloseMovieFile(fork);
    DisposeMovie(film);
    makeFilm("other.mov", "bbb");
    // The file reference belongs to the first film. The name then gets another one, before the
    // movie is read through the reference.
    ASSERT_EQ(OpenMovieFile(&file, &fork, 3), noErr);
    fs::rename(folder_ / "other.mov", folder_ / "film.mov");
    ASSERT_EQ(NewMovieFromFile(&film, fork, &id, nullptr, 0, nullptr), noErr);
    EXPECT_EQ(GetMoviesError(), noErr);
    EXPECT_EQ(seen(film), "bbb");
    // The movie came from the new film, so writing it through the old reference would put it into
    // a file that has no name any more.
    EXPECT_EQ(UpdateMovieResource(film, fork, id, nullptr), fnfErr) << "that is still the old one";
    CloseMovieFile(fork);
    EXPECT_EQ(save(film, "film.mov"), noErr);
    DisposeMovie(film);
    EXPECT_EQ(shownBy("film.mov"), "bbb");
    // These flags do not ask for an old file to be deleted, so the next round needs the name to be
    // free.
    fs::remove(folder_ / "film.mov");
  }
}

// What was copied is that film's data, also when another one has its name by now.
TEST_F(SavedAgain, WithWhatWasOnTheClipboardMeanwhile) {
  const auto viaMovie = [](Movie film) {
    Movie pasted = NewMovieFromScrap(0);
    PasteMovieSelection(film, pasted);
    DisposeMovie(pasted);
  };
  // Without a handle, the call takes what is on the clipboard.
  const auto asData = [](Movie film) { PasteHandleIntoMovie(nullptr, 0, film, 0, nullptr); };
  for (const std::function<void(Movie)>& paste : {std::function<void(Movie)>(viaMovie), {asData}}) {
    for (const bool isDeleted : {false, true}) {
      makeFilm("film.mov");
      makeFilm("other.mov", "k");
      Movie film = open("film.mov"), other = open("other.mov");
      // Cuts r and g out, which leaves b in the film.
      SetMovieSelection(film, 0, 2 * frame);
      Movie cut = CutMovieSelection(film);
      PutMovieOnScrap(cut, 0);
      DisposeMovie(cut);
      const FSSpec file = specOf("film.mov");
      // Now film.mov has only b. The two pictures on the clipboard are in the file from before,
      // which has lost its name.
      DisposeMovie(FlattenMovieData(film, flattenAddMovieToDataFork, &file, 'test', 0,
                                    createMovieFileDeleteCurFile | createMovieFileDontCreateResFile));
      EXPECT_EQ(GetMoviesError(), noErr);
      if (isDeleted) fs::remove(folder_ / "film.mov");
      for (Movie each : {film, other}) {
        // An empty selection at the start, so that pasting replaces nothing and puts the pictures
        // in front.
        SetMovieSelection(each, 0, 0);
        paste(each);
        EXPECT_EQ(GetMoviesError(), noErr);
      }
      EXPECT_EQ(seen(film), "rgb");
      EXPECT_EQ(save(other, "other.mov"), noErr);
      EXPECT_EQ(shownBy("other.mov"), "rgk");
      PutMovieOnScrap(film, 0);
      EXPECT_EQ(GetMoviesError(), noErr) << "it can be copied again";
      DisposeMovie(film);
      // What was pasted is still selected in the other film, so "rg" gives way to the three new
      // pictures.
      paste(other);
      EXPECT_EQ(seen(other), "rgbk") << "in place of what was pasted before";
      DisposeMovie(other);
    }

    // Copied when the file was replaced already, by one in which the frames lie elsewhere.
    makeFilm("film.mov");
    makeFilm("other.mov", "k");
    Movie film = open("film.mov"), other = open("other.mov");
    DeleteMovieSegment(film, 0, frame);
    const FSSpec file = specOf("film.mov");
    // Exports g and b over the film's own file while the movie goes on playing from the old one.
    DisposeMovie(FlattenMovieData(film, flattenAddMovieToDataFork, &file, 'test', 0,
                                  createMovieFileDeleteCurFile | createMovieFileDontCreateResFile));
    SetMovieSelection(film, 0, 2 * frame);
    Movie copy = CopyMovieSelection(film);
    PutMovieOnScrap(copy, 0);
    paste(other);
    EXPECT_EQ(seen(other), "gbk");
    for (Movie each : {film, copy, other}) DisposeMovie(each);

    // A file that is missing, and of which nothing was copied, switches nothing off.
    makeFilm("film.mov");
    makeFilm("other.mov", "k");
    film = open("film.mov");
    other = open("other.mov");
    ASSERT_EQ(InsertMovieSegment(other, film, 0, frame, 3 * frame), noErr);
    fs::remove(folder_ / "film.mov");
    // Selects just the picture from other.mov, which is still there, although the movie's first
    // three have lost their file.
    SetMovieSelection(film, 3 * frame, frame);
    copy = CopyMovieSelection(film);
    PutMovieOnScrap(copy, 0);
    Movie pasted = NewMovieFromScrap(0);
    EXPECT_EQ(GetMoviesError(), noErr);
    EXPECT_TRUE(GetTrackEnabled(firstTrack(pasted)));
    for (Movie each : {film, copy, other, pasted}) DisposeMovie(each);
  }
}

// Another program has no more of a clip than the bytes on the clipboard. It gets that clip, or an error.
TEST_F(SavedAgain, WhileAnotherProgramPastesAClip) {
  const fs::path film = folder_ / "film.mov", renamed = folder_ / "renamed.mov";
  // What happens between copying and pasting. isLost marks the cases in which the old film can no
  // longer be found under any name.
  const struct {
    const char* happens;
    std::function<void(Movie movie)> act;
    bool isLost = false;
  } cases[] = {
      {"nothing", [](Movie) {}},
      {"it is saved in its file",
       [&](Movie movie) {
         // Takes one of the copied pictures out of the movie. Its data has to stay in the file, as
         // the clipboard still refers to it.
         EXPECT_EQ(DeleteMovieSegment(movie, 0, frame), noErr);
         EXPECT_EQ(save(movie, "film.mov"), noErr);
       }},
      {"it gets another name", [&](Movie) { fs::rename(film, renamed); }},
      {"another film gets its name",
       [&](Movie) {
         fs::rename(film, renamed);
         // Has another number and order of pictures, so taking it for the copied film would show.
         makeFilm("film.mov", "kbbb");
       }},
      {"another film takes its place", [&](Movie) { makeFilm("film.mov", "kbbb"); }, true},
      {"it is deleted", [&](Movie) { fs::remove(film); }, true},
  };
  for (const OSType type : {OSType{'alis'}, OSType{'url '}}) {
    for (const auto& each : cases) {
      SCOPED_TRACE(each.happens);
      fs::remove(renamed);
      makeFilm("film.mov");
      makeFilm("other.mov", "k");
      Movie movie = open("film.mov", nullptr, type), other = open("other.mov");
      SetMovieSelection(movie, 0, 2 * frame);
      Movie copy = CopyMovieSelection(movie);
      PutMovieOnScrap(copy, 0);
      DisposeMovie(copy);
      // Keeps the clipboard's bytes, which is what another program would get.
      const OwnedHandle clip(QRMemNewHandle(0));
      EXPECT_EQ(GetScrapFlavorData('moov', clip), noErr);
      PutMovieOnScrap(other, 0);  // this program forgets the clip
      each.act(movie);

      Movie pasted = nullptr;
      NewMovieFromHandle(&pasted, clip, 0, nullptr);
      // A film that is merely renamed has to be found. If it is gone there must be an error, even
      // though this program still has the old one open.
      EXPECT_EQ(GetMoviesError(), each.isLost ? unresolvedDataRef : noErr);
      EXPECT_EQ(pasted == nullptr, each.isLost);
      if (pasted) {
        EXPECT_EQ(seen(pasted), "rg");
        // Nothing is selected in the other film, so the clip goes in front of its picture.
        PasteMovieSelection(other, pasted);
        EXPECT_EQ(save(other, "other.mov"), noErr);
        EXPECT_EQ(shownBy("other.mov"), "rgk");
        DisposeMovie(pasted);
      }
      DisposeMovie(movie);
      DisposeMovie(other);
    }
  }
}

TEST_F(SavedAgain, WithTheVeryFramesThatAnotherProgramMade) {
  if (!hasFFmpeg()) GTEST_SKIP();
  // A checksum for each packet, which would also show a picture that was encoded again or cut
  // short.
  const auto framesIn = [&](const char* name) {
    return ffprobe(folder_ / name, "packet=data_hash", "-show_data_hash md5");
  };
  ASSERT_TRUE(ffmpeg("-f lavfi -i testsrc=size=16x16:rate=10 -t 1 -c:v rawvideo -pix_fmt rgb24 " +
                     (folder_ / "clip.mov").string()));
  const std::vector<std::string> expected = framesIn("clip.mov");
  EXPECT_EQ(expected.size(), 10u);
  Movie clip = open("clip.mov"), film = NewMovie(0);
  ASSERT_EQ(InsertMovieSegment(clip, film, 0, GetMovieDuration(clip), 0), noErr);
  DisposeMovie(clip);
  // Takes the clip's name away, so the ten pictures have to be copied into film.mov and cannot be
  // referred to.
  makeFilm("clip.mov", "bbb");
  makeFilm("film.mov", "k");
  EXPECT_EQ(save(film, "film.mov"), noErr);
  DisposeMovie(film);
  EXPECT_EQ(framesIn("film.mov"), expected);
}

// As after a clip that was pasted and cut out again.
TEST_F(SavedAgain, ForOtherProgramsAlsoWithEmptyTracks) {
  if (!hasFFmpeg()) GTEST_SKIP();
  makeFilm("film.mov");
  Movie film = open("film.mov");
  // A sound track without a single sample or a description of one. Other programs must still read
  // the file with both tracks.
  ASSERT_NE(NewTrackMedia(NewMovieTrack(film, 0, 0, 0), 'soun', 600, nullptr, 0), nullptr);
  EXPECT_EQ(save(film, "film.mov"), noErr);
  DisposeMovie(film);
  EXPECT_EQ(ffprobe(folder_ / "film.mov", "stream=codec_type"), (std::vector<std::string>{"video", "audio"}));
}

// These do not find a clip that lies elsewhere, but all the rest.
TEST_F(SavedAgain, ForOtherProgramsAlsoWithClipsOfOtherFiles) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i testsrc=size=16x16:rate=10 -t 1 -c:v mpeg4 " + (folder_ / "clip.mov").string()));
  makeFilm("film.mov");
  Movie film = open("film.mov"), clip = open("clip.mov");
  ASSERT_EQ(InsertMovieSegment(clip, film, 0, GetMovieDuration(clip), 0), noErr);
  EXPECT_EQ(save(film, "film.mov"), noErr);
  for (Movie each : {film, clip}) DisposeMovie(each);
  // The three packets are the film's own pictures. Those of the clip are not in this file.
  EXPECT_EQ(ffprobe(folder_ / "film.mov", "packet=stream_index"), (std::vector<std::string>{"0", "0", "0"}));
}

// The new file has the name of the old one, from which the movie still plays.
TEST_F(SavedAgain, WithPicturesOfTwoFilesOfOneName) {
  makeFilm("film.mov", "k");
  makeFilm("clip.mov", "rgb");
  Movie film = open("film.mov");
  // The first round puts in "rgb" and then replaces the clip, the second puts "bbb" in front and
  // replaces nothing. So the movie plays from two files that have had the same name.
  for (const char* frames : {"bbb", ""}) {
    Movie clip = open("clip.mov");
    ASSERT_EQ(InsertMovieSegment(clip, film, 0, 3 * frame, 0), noErr);
    DisposeMovie(clip);
    if (*frames) makeFilm("clip.mov", frames);
  }
  EXPECT_EQ(seen(film), "bbbrgbk");
  // Both lots were in a clip.mov, but the first file is gone by now. The saved movie must not look
  // for the two in one place.
  EXPECT_EQ(save(film, "film.mov"), noErr);
  DisposeMovie(film);
  EXPECT_EQ(shownBy("film.mov"), "bbbrgbk");
}

// As a program does that keeps what the user has not saved yet.
TEST_F(SavedAgain, InAFileOfItsOwnThroughAHandle) {
  makeFilm("film");
  Movie film = open("film");
  const OwnedHandle stored(NewHandle(0));
  ASSERT_EQ(PutMovieIntoHandle(film, stored), noErr);
  DisposeMovie(film);
  // Only the movie's description is written here. Its pictures stay in the other file, to which it
  // has to lead.
  std::ofstream(folder_ / "kept", std::ios::binary)
      .write(*Handle{stored}, static_cast<std::streamsize>(GetHandleSize(stored)));
  Movie kept = open("kept");
  EXPECT_EQ(seen(kept), "rgb");
  DisposeMovie(kept);
}

TEST_F(SavedAgain, NeverInPlaceOfAnotherFilm) {
  makeFilm("film.mov");
  Movie clip = open("film.mov"), film = NewMovie(0);
  ASSERT_EQ(InsertMovieSegment(clip, film, 0, 3 * frame, 0), noErr);
  DisposeMovie(clip);
  // The pictures of the new movie are from the first film.mov. This one is another film, which
  // would be lost.
  makeFilm("film.mov", "bbb");
  // The first refusal must not make the second attempt believe that the file is its own.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(save(film, "film.mov"), fnfErr) << "also when the user tries again";
  DisposeMovie(film);
  EXPECT_EQ(shownBy("film.mov"), "bbb");
}

// The client has the old file removed first, and no other film is there.
TEST_F(SavedAgain, InAFileThatIsMadeAnew) {
  makeFilm("clip.mov", "b");
  // First the movie whose own file is made anew, then one from another file that is gone, while a
  // movie from the old film.mov is open as well.
  for (const bool isOwnFile : {true, false}) {
    makeFilm("film.mov");
    Movie film = open("film.mov"), clip = open("clip.mov");
    Movie saved = isOwnFile ? film : clip;
    if (!isOwnFile) fs::remove(folder_ / "clip.mov");
    const FSSpec file = specOf("film.mov");
    OwnedHandle alias;
    ASSERT_EQ(KMNewDataReferenceFromFSSpec(&file, 0, alias.out(), nullptr), noErr);
    ComponentInstance storage = nullptr;
    // The old file is removed here, before the movie is added, so the pictures have to come from
    // the removed file that the movie still has open.
    ASSERT_EQ(CreateMovieStorage(alias, 'alis', 'test', 0,
                                 createMovieFileDeleteCurFile | createMovieFileDontCreateResFile, &storage,
                                 nullptr),
              noErr);
    EXPECT_EQ(AddMovieToStorage(saved, storage), noErr);
    EXPECT_EQ(CloseMovieStorage(storage), noErr);
    for (Movie each : {film, clip}) DisposeMovie(each);
    EXPECT_EQ(shownBy("film.mov"), isOwnFile ? "rgb" : "b");
  }
}

// Nothing has been recorded yet, but the file is another movie's.
TEST_F(SavedAgain, NeverWhereAnotherFilmIsRecorded) {
  makeFilm("film.mov");
  Movie film = open("film.mov"), recorded = nullptr;
  const FSSpec file = specOf("film.mov");
  std::int16_t fork = 0, id = movieInDataForkResID;
  // Puts a new, still empty file in the place of the film that is open, and gives back the movie
  // that is to be recorded there.
  ASSERT_EQ(CreateMovieFile(&file, 'test', 0, createMovieFileDeleteCurFile | createMovieFileDontCreateResFile,
                            &fork, &recorded),
            noErr);
  // The file is empty, but it belongs to the recorded movie. The older one may not take it,
  // although it came from a file of this name.
  EXPECT_EQ(save(film, "film.mov"), fnfErr);
  makeFilm("clip.mov", "b");
  Movie clip = open("clip.mov");
  EXPECT_EQ(InsertMovieSegment(clip, recorded, 0, frame, 0), noErr);
  // The refused save has left the file usable, so the recorded movie can still be added.
  EXPECT_EQ(AddMovieResource(recorded, fork, &id, nullptr), noErr);
  CloseMovieFile(fork);
  for (Movie each : {film, clip, recorded}) DisposeMovie(each);
  EXPECT_EQ(shownBy("film.mov"), "b");
}

// Two programs that make a film of the same name: the second one's file is there, and is for nobody else.
TEST_F(SavedAgain, WithoutWhatTheFilmBeforeRecordsThen) {
  const FSSpec file = specOf("film.mov");
  const auto replace = [&] {
    std::ofstream(folder_ / "other") << "of the other program";
    fs::rename(folder_ / "other", folder_ / "film.mov");
  };
  // The file is replaced after the media was made in one round and before in the other. Both have
  // to be noticed.
  for (const bool hasMedia : {true, false}) {
    Movie movie = nullptr;
    std::int16_t fork = 0;
    ASSERT_EQ(CreateMovieFile(&file, 'test', 0,
                              createMovieFileDeleteCurFile | createMovieFileDontCreateResFile, &fork, &movie),
              noErr);
    const Track track = NewMovieTrack(movie, 0, 0, 0);
    if (!hasMedia) replace();
    const Media media = NewTrackMedia(track, 'vide', 600, nullptr, 0);
    if (hasMedia) replace();
    // New samples would go into the file that has the name now, which is the other program's.
    EXPECT_EQ(BeginMediaEdits(media), fnfErr) << hasMedia;
    DisposeMovie(movie);
    CloseMovieFile(fork);
  }
}

TEST_F(SavedAgain, AfterAnExportOverItsOwnFile) {
  makeFilm("film.mov");
  Movie film = open("film.mov");
  ASSERT_EQ(DeleteMovieSegment(film, 0, frame), noErr);
  // The error is read before the new movie is disposed of, so that this call cannot change it.
  const auto exportIt = [&] {
    const FSSpec file = specOf("film.mov");
    Movie made = FlattenMovieData(film, flattenAddMovieToDataFork, &file, 'test', 0,
                                  createMovieFileDeleteCurFile | createMovieFileDontCreateResFile);
    const OSErr error = GetMoviesError();
    DisposeMovie(made);
    return error;
  };
  // The second time, the movie already has data from an exported film, and the name has changed
  // hands more than once.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(exportIt(), noErr);
    // Its data goes into the new film, while the others still play from the old one.
    const Track added = NewMovieTrack(film, 0, 0, 0);
    // Without a data reference, the new media takes the movie's own file, which is the exported
    // film by now.
    const Media media = NewTrackMedia(added, 'vide', 600, nullptr, 0);
    const DescribedImage description;
    EXPECT_EQ(BeginMediaEdits(media), noErr);
    EXPECT_EQ(AddMediaSample2(media, "new", 3, frame, 0, description, 1, 0, nullptr), noErr);
    EXPECT_EQ(EndMediaEdits(media), noErr);
    EXPECT_EQ(InsertMediaIntoTrack(added, 0, 0, frame, 0x10000), noErr);
    EXPECT_EQ(exportIt(), noErr);
    // Changes the movie after the export, so that there is something to save over it.
    ASSERT_EQ(InsertEmptyMovieSegment(film, 0, frame), noErr);
    EXPECT_EQ(save(film, "film.mov"), noErr);
  }
  makeFilm("film.mov", "b");
  EXPECT_EQ(save(film, "film.mov"), fnfErr) << "what somebody else has put there stays";
  // The export refuses too, though with another error, as it would replace a film that is not the
  // movie's any more.
  EXPECT_EQ(exportIt(), permErr);
  DisposeMovie(film);
  EXPECT_EQ(shownBy("film.mov"), "b");
}

TEST_F(SavedAgain, WhenItIsAddedTwice) {
  makeFilm("film.mov");
  Movie film = open("film.mov");
  for (const char* pictures : {"gb", "b"}) {
    ASSERT_EQ(DeleteMovieSegment(film, 0, frame), noErr);
    std::int16_t fork = 0, id = movieInDataForkResID;
    const FSSpec file = specOf("film.mov");
    ASSERT_EQ(OpenMovieFile(&file, &fork, 3), noErr);
    // Adds the movie again where an update would replace it. The newest one has to be the one that
    // is found.
    EXPECT_EQ(AddMovieResource(film, fork, &id, nullptr), noErr);
    CloseMovieFile(fork);
    EXPECT_FALSE(HasMovieChanged(film)) << "nobody needs to save it again";
    EXPECT_EQ(shownBy("film.mov"), pictures);
  }
  DisposeMovie(film);
}

// Some keep there where a car was, or a small picture.
TEST_F(SavedAgain, WithWhatCamerasKeepInFreeAtoms) {
  makeFilm("film.mov");
  const fs::path path = folder_ / "film.mov";
  // A free atom usually counts as room to write into. This one has another atom with content
  // inside.
  const std::string places = atom('free', atom('gps ', std::string(5000, 'N')));
  const std::string film = contentsOf(path) + places;
  std::ofstream(path, std::ios::binary) << film;
  Movie movie = open("film.mov");
  for (const char* pictures : {"gb", "b"}) {
    // One picture less each time, so that the movie is really written again in each round.
    EXPECT_EQ(DeleteMovieSegment(movie, 0, frame), noErr);
    EXPECT_EQ(save(movie, "film.mov"), noErr);
    EXPECT_EQ(shownBy("film.mov"), pictures);
    // The whole atom has to be there byte for byte, after the second save as well.
    EXPECT_NE(contentsOf(path).find(places), std::string::npos);
  }
  DisposeMovie(movie);
}

// A film of another program is one like any other: added again it takes its own place, and what somebody has
// saved stays.
TEST_F(SavedAgain, AfterAnotherProgramMadeIt) {
  if (!hasFFmpeg()) GTEST_SKIP();
  for (const char* name : {"film.mov", "film.mp4"}) {
    for (const OSType type : {'alis', 'url '}) {
      SCOPED_TRACE(name + std::string(type == 'alis' ? ", alias" : ", URL"));
      ASSERT_TRUE(
          ffmpeg("-f lavfi -i testsrc=size=16x16:rate=10 -t 1 -c:v mpeg4 " + (folder_ / name).string()));
      // Opens the same film twice, as two windows would, before either is changed.
      Movie film = open(name, nullptr, type), other = open(name, nullptr, type);
      const TimeValue half = GetMovieDuration(film) / 2;
      for (Movie each : {film, other}) EXPECT_EQ(DeleteMovieSegment(each, 0, half), noErr);
      std::int16_t fork = 0, id = movieInDataForkResID;
      const FSSpec file = specOf(name);
      ASSERT_EQ(OpenMovieFile(&file, &fork, 3), noErr);
      EXPECT_EQ(AddMovieResource(film, fork, &id, nullptr), noErr);
      // The other movie knows the file as it was before. Adding it now would hide what was just
      // saved, or be hidden itself.
      EXPECT_EQ(AddMovieResource(other, fork, &id, nullptr), permErr) << "nobody would find it there";
      CloseMovieFile(fork);
      EXPECT_EQ(save(other, name), permErr);
      for (Movie each : {film, other}) DisposeMovie(each);
      film = open(name);
      // Only one of the deletions has been stored, and the file can still be read after the
      // refused attempts.
      EXPECT_EQ(GetMovieDuration(film), half);
      DisposeMovie(film);
    }
  }
}

// The films of other programs are cut off, and with them what the movies here show.
TEST_F(SavedAgain, NeverAsIfItHadTheDataThatIsGone) {
  // Once nothing of the file is left, and once a beginning that is too short to be a film.
  for (const std::uintmax_t left : {0, 50}) {
    SCOPED_TRACE(left);
    makeFilm("film.mov");
    Movie movie = open("film.mov"), names = NewMovie(0);
    ASSERT_NE(movie, nullptr);
    // This movie has the names of the places where the pictures are, but no pictures of its own.
    EXPECT_EQ(InsertMovieSegment(movie, names, 0, GetMovieDuration(movie), 0), noErr);
    const FSSpec file = specOf("film.mov"), other = specOf("names.mov");
    std::int16_t fork = 0, id = movieInDataForkResID;
    ASSERT_EQ(
        CreateMovieFile(&other, 'test', 0, createMovieFileDeleteCurFile | createMovieFileDontCreateResFile,
                        &fork, nullptr),
        noErr);
    EXPECT_EQ(AddMovieResource(names, fork, &id, nullptr), noErr);
    CloseMovieFile(fork);
    fs::resize_file(folder_ / "names.mov", left);
    // What was cut off was only its description, which the open movie still has in full.
    EXPECT_EQ(save(names, "names.mov"), noErr) << "its data lies elsewhere";
    EXPECT_EQ(shownBy("names.mov"), "rgb");

    fs::resize_file(folder_ / "film.mov", left);
    // Here the pictures are cut off as well. A movie written now would promise data that is not in
    // the file.
    EXPECT_EQ(save(movie, "film.mov"), eofErr);
    ASSERT_EQ(OpenMovieFile(&file, &fork, 3), noErr);
    EXPECT_EQ(AddMovieResource(movie, fork, &id, nullptr), eofErr);
    CloseMovieFile(fork);
    EXPECT_EQ(BeginMediaEdits(GetTrackMedia(firstTrack(movie))), eofErr);
    // The refused calls must not have written anything, not even made the file longer.
    EXPECT_EQ(fs::file_size(folder_ / "film.mov"), left);
    DisposeMovie(names);
    DisposeMovie(movie);
  }
}

// Its next part would go over what is saved now.
TEST_F(SavedAgain, OnlyWhenNobodyRecordsOrCopiesItAnyMore) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const struct {
    const char *what, *flags;
    // Whether the end of the file is cut off, as if it had not been copied completely yet.
    bool isCutOff;
  } cases[] = {{"recorded", "frag_keyframe+empty_moov", false}, {"copied", "faststart", true}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.what);
    const fs::path path = folder_ / "film.mp4";
    // Ten pictures a second for two seconds with a key frame at each fifth: the recorded film
    // comes in four fragments.
    ASSERT_TRUE(ffmpeg("-f lavfi -i testsrc=size=16x16:rate=10 -t 2 -c:v mpeg4 -g 5 -movflags " +
                       std::string(one.flags) + " " + path.string()));
    // Nine tenths are left. The movie is at the front with faststart, so the file opens although
    // pictures are missing.
    if (one.isCutOff) fs::resize_file(path, fs::file_size(path) * 9 / 10);
    Movie film = open("film.mp4");
    const TimeValue half = GetMovieDuration(film) / 2;
    EXPECT_EQ(DeleteMovieSegment(film, 0, half), noErr);
    {
      // Has the file open for writing until the end of this block, like the program that records
      // or copies.
      const OtherWriter other(path);
      EXPECT_EQ(save(film, "film.mp4"), permErr);
      if (one.isCutOff) {
        Media media = GetTrackMedia(firstTrack(film));
        EXPECT_EQ(BeginMediaEdits(media), noErr);
        // The media can be opened for edits, but data put at the present end would lie where the
        // copying goes on.
        EXPECT_EQ(AddMediaSample2(media, "more", 4, 10, 0, DescribedImage(), 1, 0, nullptr), permErr);
        EXPECT_EQ(EndMediaEdits(media), noErr);
      }
    }
    // The writer is gone, so the same movie that was refused can be saved now.
    EXPECT_EQ(save(film, "film.mp4"), noErr);
    DisposeMovie(film);
    film = open("film.mp4");
    EXPECT_EQ(GetMovieDuration(film), half);
    DisposeMovie(film);
  }
}

// The pictures lie behind the movie and its room, and nobody knows where those end.
TEST_F(SavedAgain, WithAllThatLiesBehindADamagedAtom) {
  for (const auto& [type, size] : {std::pair{"free", 0x55000000u}, {"moov", 0u}}) {  // 0: up to the end
    SCOPED_TRACE(type);
    makeFilm("film.mov");
    std::string all = ::contentsOf(folder_ / "film.mov");
    // The size is in the four bytes before the type. The first value reaches far beyond the end of
    // the file.
    all.replace(all.find(type) - 4, 4, bigEndian(size));
    std::ofstream(folder_ / "film.mov", std::ios::binary) << all;
    Movie film = open("film.mov");
    // The movie grows with each user data item, so it will not fit for long where it was, and new
    // room has to be found without a trustworthy size.
    for (const Size more : {0, 100, 200}) {
      EXPECT_EQ(AddUserData(GetMovieUserData(film), OwnedHandle(QRMemNewHandleClear(more)), 'note'), noErr);
      EXPECT_EQ(save(film, "film.mov"), noErr);
    }
    DisposeMovie(film);
    EXPECT_EQ(shownBy("film.mov"), "rgb");
  }
}

// Hours of it, in parts of a second: the movie is found behind all of them.
TEST_F(SavedAgain, AfterALongRecording) {
  if (!hasFFmpeg()) GTEST_SKIP();
  // 204 seconds with 25 pictures each, and every picture is a key frame and so a fragment: 5100 of
  // them.
  ASSERT_TRUE(
      ffmpeg("-f lavfi -i testsrc=size=16x16:rate=25 -t 204 -c:v mpeg4 -g 1 -movflags "
             "frag_keyframe+empty_moov " +
             (folder_ / "film.mp4").string()));
  // The second round opens what the first has saved, behind the fragments, and halves it again.
  for (int i = 0; i < 2; ++i) {
    Movie film = open("film.mp4");
    ASSERT_TRUE(film);
    const TimeValue half = GetMovieDuration(film) / 2;
    EXPECT_EQ(DeleteMovieSegment(film, 0, half), noErr);
    EXPECT_EQ(save(film, "film.mp4"), noErr);
    DisposeMovie(film);
    film = open("film.mp4");
    ASSERT_TRUE(film);
    EXPECT_EQ(GetMovieDuration(film), half);
    DisposeMovie(film);
  }
}

// Some writers leave it open how long the last atom is. New pictures lie behind the movie all the same.
TEST_F(SavedAgain, WithNewPicturesBehindAMovieWithoutLength) {
  makeFilm("film.mov");
  std::ifstream stream(folder_ / "film.mov", std::ios::binary);
  std::string all(std::istreambuf_iterator<char>(stream), {});
  // The atom begins with its size, four bytes before its type.
  const std::size_t place = all.find("moov") - 4;
  Big<std::uint32_t> size;
  std::memcpy(&size, &all[place], sizeof size);
  const std::string atom = all.substr(place + 4, size - 4);
  // The old atom becomes free space of the same length, so the pictures stay where the movie says
  // they are.
  all.replace(place + 4, 4, "free");
  // Adds the movie once more at the end, with a size of 0, which means up to the end of the file.
  std::ofstream(folder_ / "film.mov", std::ios::binary) << all << std::string(4, '\0') << atom;

  Movie film = open("film.mov");
  addFirstPictureAgain(film);
  // The new picture lies behind the movie already, though nothing has been saved. Without a length
  // the movie would seem to include it, and still it has to open.
  EXPECT_EQ(shownBy("film.mov"), "rgb");
  // The second save starts from a file that the first has already put in order.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(save(film, "film.mov"), noErr);
  DisposeMovie(film);
  EXPECT_EQ(shownBy("film.mov"), "rgbr");
}

// The system copies a file of the container's image when it is first opened for writing.
TEST_F(SavedAgain, WithNewPicturesInAContainerWhoseImageHasIt) {
  makeFilm("film.mov");
  const std::string changes = scratchFolder() / "changes", work = scratchFolder() / "work";
  for (const std::string& each : {changes, work}) fs::create_directory(each);
  // The folder with the film is the lower layer, which is only read. What is written goes into
  // changes.
  const std::string layers = "lowerdir=" + folder_.string() + ",upperdir=" + changes + ",workdir=" + work;
  // A mount namespace of its own, made private, so that the mount is not seen outside this
  // process.
  if (unshare(CLONE_NEWNS) != 0 || mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
      mount("overlay", folder_.c_str(), "overlay", 0, layers.c_str()) != 0)
    GTEST_SKIP() << "there can be no container in this place";
  Movie film = open("film.mov");
  // The first write makes the system copy the film, so the file that was opened for reading and
  // the one written to are two. This must not be taken for a replacement by somebody else.
  addFirstPictureAgain(film);
  EXPECT_EQ(save(film, "film.mov"), noErr);
  DisposeMovie(film);
  EXPECT_EQ(shownBy("film.mov"), "rgbr");
  // Takes the layers off, so that the fixture can remove the real folder.
  EXPECT_EQ(umount2(folder_.c_str(), MNT_DETACH), 0);
}

// Also when its movie atom has a size of 64 bits, which only importers read.
TEST_F(SavedAgain, AfterAnotherProgramMadeItWithALongHead) {
  if (!hasFFmpeg()) GTEST_SKIP();
  for (const OSType type : {'alis', 'url '}) {
    ASSERT_TRUE(
        ffmpeg("-f lavfi -i testsrc=size=16x16:rate=10 -t 1 -c:v mpeg4 " + (folder_ / "film.mp4").string()));
    std::ifstream stream(folder_ / "film.mp4", std::ios::binary);
    std::string all(std::istreambuf_iterator<char>(stream), {});
    const std::size_t place = all.find("moov") - 4;
    Big<std::uint32_t> size;
    std::memcpy(&size, &all[place], sizeof size);
    // What follows the usual head of eight bytes.
    const std::string contents = all.substr(place + 8, size - 8);
    // A size of 1 says that the real one follows the type in 64 bits. The head has 16 bytes and
    // not 8, so a movie of 1000 becomes one of 1008.
    const Big<std::uint32_t> head[] = {1, 'moov', 0, size + 8};
    all.replace(place + 4, 4, "free");
    all.append(reinterpret_cast<const char*>(head), sizeof head);
    std::ofstream(folder_ / "film.mp4", std::ios::binary) << all << contents;

    Movie film = open("film.mp4", nullptr, type), other = open("film.mp4", nullptr, type);
    EXPECT_EQ(save(film, "film.mp4"), noErr);
    // It was opened before the first was saved, and would write over what is there now.
    EXPECT_EQ(save(other, "film.mp4"), permErr);
    for (Movie each : {film, other}) DisposeMovie(each);
  }
}
