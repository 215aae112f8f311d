// What media say when the software for their samples, or the file with them, is not there.
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <string_view>

#include "host/mirel/data.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/sound_codecs.h"
#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/support/other_user.h"

namespace {

// Starts each test with an empty movie and its open file. A test adds tracks, calls save, and then
// opens the film again to ask what is missing.
struct MissingParts : testing::Test {
  MissingParts() {
    EnterMovies();
    const FSSpec file = specOf("film.mov");
    EXPECT_EQ(CreateMovieFile(&file, 'TEST', 0,
                              createMovieFileDeleteCurFile | createMovieFileDontCreateResFile, &fork, &movie),
              noErr);
  }
  ~MissingParts() override { ExitMovies(); }

  // A second of samples that say little more than their format. The data lies in the movie's file without
  // another.
  void addTrack(OSType type, OSType format, const char* file = nullptr, std::string_view sample = "data") {
    const Track track = NewMovieTrack(movie, 0, 0, 0);
    OwnedHandle data;
    // The file must exist before a reference to it can be made; the sample is written into it
    // afterwards. Without a file the reference stays empty and the type is 0.
    if (file) {
      write(file, "");
      data = refOf(file);
    }
    const Media media = NewTrackMedia(track, type, 600, data, file ? 'alis' : 0);
    // Any kind but 'vide' gets the size of a sound description, 'text' and 'gnrc' included. The
    // zeros stand for all that is not filled in below.
    const OwnedHandle description(
        NewHandleClear(type == 'vide' ? sizeof(ImageDescription) : sizeof(SoundDescription)));
    auto& head = *reinterpret_cast<SampleDescription*>(*Handle{description});
    head.size = static_cast<std::int32_t>(GetHandleSize(description));
    head.format = format;
    if (type == 'vide') {
      auto& image = *reinterpret_cast<ImageDescription*>(&head);
      image.width = image.height = 1;  // of four bytes, as many as there are
      image.depth = 32;
      image.colorTableID = -1;
    }
    EXPECT_EQ(BeginMediaEdits(media), noErr);
    // One sample of 600 units at a scale of 600 gives the second that is inserted into the track.
    EXPECT_EQ(AddMediaSample2(media, sample.data(), static_cast<Size>(sample.size()), 600, 0,
                              reinterpret_cast<SampleDescriptionHandle>(Handle{description}), 1, 0, nullptr),
              noErr);
    EXPECT_EQ(EndMediaEdits(media), noErr);
    EXPECT_EQ(InsertMediaIntoTrack(track, 0, 0, 600, 0x10000), noErr);
  }
  // The movie is written while its file is open, then both are let go. The member movie is not
  // valid after this, so tracks have to be added and changed before.
  void save() {
    EXPECT_EQ(AddMovieResource(movie, fork, nullptr, nullptr), noErr);
    EXPECT_EQ(CloseMovieFile(fork), noErr);
    DisposeMovie(movie);
  }

  std::int16_t fork = 0;
  Movie movie = nullptr;
};

// The formats of the first track that misses any.
std::vector<OSType> missingFormats(Movie movie) {
  Owned<MRArrayRef> tracks;
  EXPECT_EQ(KMGetMovieMissingComponents(movie, nullptr, tracks.out()), noErr);
  // No list means that nothing is missing, which gives an empty result.
  if (!tracks) return {};
  const auto* const track = static_cast<MRDictionaryRef>(MRArrayGetValueAtIndex(tracks, 0));
  const auto* const data =
      static_cast<MRDataRef>(MRDictionaryGetValue(track, MRLiteral("MissingComponents")));
  std::vector<OSType> formats;
  // The data is a row of records without a count, so its length divided by the size of one record
  // tells how many there are.
  for (MRIndex at = 0; at < MRDataGetLength(data); at += sizeof(MissingComponent))
    formats.push_back(reinterpret_cast<const MissingComponent*>(MRDataGetBytes(data) + at)->subtype);
  return formats;
}

}  // namespace

// As where too many files are open.
TEST_F(MissingParts, FilesThatCannotBeOpenedAreTold) {
  addTrack('text', 'text', "clip");
  // Filled before save, which disposes of the movie. The tests below open the film from this
  // handle, so the film itself needs no file.
  const OwnedHandle stored(NewHandle(0));
  EXPECT_EQ(PutMovieIntoHandle(movie, stored), noErr);
  save();
  rlimit usual{};
  getrlimit(RLIMIT_NOFILE, &usual);
  // Only the soft limit drops to 0. The hard one stays, because without special rights it could
  // not be raised again to restore the usual state.
  const rlimit none{0, usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  Movie opened = nullptr;
  bool isChanged = false;
  EXPECT_EQ(NewMovieFromHandle(&opened, stored, newMovieActive, &isChanged), noErr);
  // Asked under the limit but compared after it is lifted, so that a failure can be reported with
  // files available again.
  const ComponentResult status = GetMovieStatus(opened, nullptr);
  setrlimit(RLIMIT_NOFILE, &usual);
  EXPECT_EQ(status, -42);
  // The same open movie now answers noErr, so the earlier failure was not kept.
  EXPECT_EQ(GetMovieStatus(opened, nullptr), noErr);
  DisposeMovie(opened);

  if (!ActingAs::isPossible()) return;
  // Others may enter the folder but not read the file. Each chmod returns 0 or -1, so the sum is 0
  // only if both worked.
  EXPECT_EQ(chmod(scratchFolder().c_str(), 0755) + chmod(pathOf("clip").c_str(), 0600), 0);
  // Holds until the end of the test, so the film is opened, asked and disposed of as the other
  // user.
  const ActingAs other(4711, 4711);
  EXPECT_EQ(NewMovieFromHandle(&opened, stored, newMovieActive, &isChanged), noErr);
  EXPECT_EQ(GetMovieStatus(opened, nullptr), permErr);
  DisposeMovie(opened);
}

TEST_F(MissingParts, CodecsAreNamed) {
  addTrack('vide', 'raw ');
  addTrack('vide', 'odd1');
  addTrack('soun', 'odd2');
  save();
  const MovieIn opened("film.mov");
  Track problem = nullptr;
  EXPECT_EQ(GetMovieStatus(opened.movie, &problem), noCodec);
  // The first track is readable, so the problem is the second, the first in order that misses its
  // codec. The third misses one too but is not reported here.
  EXPECT_EQ(problem, GetMovieIndTrack(opened.movie, 2));
  EXPECT_EQ(GetTrackStatus(GetMovieIndTrack(opened.movie, 1)), noErr);
  EXPECT_EQ(GetTrackStatus(GetMovieIndTrack(opened.movie, 3)), noCodec);
  EXPECT_EQ(missingFormats(opened.movie), std::vector<OSType>{'odd1'});

  // Its table is empty: being registered for the format is enough to count as present, without
  // opening the film again. The first track with a gap is now the third, hence 'odd2'.
  const Component codec = RegisterComponent({{'imdc', 'odd1', 'test', 0, 0}, 1, "Odd", {}, {}});
  EXPECT_EQ(GetTrackStatus(GetMovieIndTrack(opened.movie, 2)), noErr);
  EXPECT_EQ(missingFormats(opened.movie), std::vector<OSType>{'odd2'});
  // Taken away again so that 'odd1' is missing once more and the transcoder alone can account for
  // the next result.
  UnregisterComponent(codec);

  // Turns 'odd1' into 'raw ', which the first track has shown to be readable, so no decompressor
  // for 'odd1' itself is needed.
  const Component transcoder = RegisterComponent({{'imtc', 'odd1', 'raw ', 0, 0}, 1, "Odd", {}, {}});
  EXPECT_EQ(GetTrackStatus(GetMovieIndTrack(opened.movie, 2)), noErr);
  EXPECT_EQ(missingFormats(opened.movie), std::vector<OSType>{'odd2'});
  UnregisterComponent(transcoder);
}

// The film would be silent or white, and nobody would know why. Another maker's codec can stand in.
TEST_F(MissingParts, CodecsCanRefuse) {
  addTrack('vide', 'odd3');
  addTrack('soun', 'odd3');
  save();
  // The decompressor fails as soon as it is opened, whereas the sound codec opens and refuses when
  // it is initialized. Both must count as missing although they are registered.
  constexpr auto fail = [](Word, ComponentInstance) { return OSErr{paramErr}; };
  constexpr auto refuse = [](Word, Word, Word) { return std::int32_t{'fmt?'}; };
  constexpr auto accept = [](Word, Word, Word) { return std::int32_t{0}; };
  static constexpr ComponentOperation failing[] = {{openComponentSelector, receiveCall<fail>}},
                                      refusing[] = {{audioCodecInitializeSelector, receiveCall<refuse>}},
                                      accepting[] = {{audioCodecInitializeSelector, receiveCall<accept>}};
  RegisterComponent({{'imdc', 'odd3', 'test', 0, 0}, 1, "Odd", failing, {}});
  RegisterComponent({{'adec', 'odd3', 'test', 0, 0}, 1, "Odd", refusing, {}});
  const MovieIn opened("film.mov");
  const Track pictures = GetMovieIndTrack(opened.movie, 1), sound = GetMovieIndTrack(opened.movie, 2);
  EXPECT_EQ(GetTrackStatus(pictures), noCodec);
  EXPECT_EQ(GetTrackStatus(sound), noCodec);
  // Same format, other maker: the search has to go on past the component that refuses.
  RegisterComponent({{'imdc', 'odd3', 'else', 0, 0}, 1, "Odd", {}, {}});
  RegisterComponent({{'adec', 'odd3', 'else', 0, 0}, 1, "Odd", accepting, {}});
  EXPECT_EQ(GetTrackStatus(pictures), noErr);
  EXPECT_EQ(GetTrackStatus(sound), noErr);
}

// Kinds of media that need a plug-in of their own, in films that open without it.
TEST_F(MissingParts, MediaHandlersAreNamedWhereTheTrackIsSeen) {
  addTrack('gnrc', 'odd1');
  addTrack('gnrc', 'odd1');
  // Tracks are made with no size. Only the second gets one, 1 by 1 in fixed point, and so can be
  // seen.
  SetTrackDimensions(GetMovieIndTrack(movie, 2), 0x10000, 0x10000);
  save();
  std::string film = read("film.mov");
  // Renames the handler in the saved bytes, since no media of an unknown kind could be made here.
  // The name is followed by four bytes of maker and four of flags, so the lowest flags lie at 8 +
  // 7 = 15.
  for (std::size_t at = 0; (at = film.find("mhlrgnrc", at)) != std::string::npos; ++at) {
    film.replace(at, 8, "mhlrodd2");
    film[at + 15] |= mediaOpensWithoutHandler;
  }
  write("film.mov", film);
  const MovieIn opened("film.mov");
  Track problem = nullptr;
  EXPECT_EQ(GetMovieStatus(opened.movie, &problem), noCodec);
  EXPECT_EQ(problem, GetMovieIndTrack(opened.movie, 2));
  // This track lacks its handler as well, but nobody would see it, so it is not reported.
  EXPECT_EQ(GetTrackStatus(GetMovieIndTrack(opened.movie, 1)), noErr);
  EXPECT_EQ(missingFormats(opened.movie), std::vector<OSType>{'odd2'});
}

// Planes begin with a list that says where they lie. Other programs give the same name to some without it.
TEST_F(MissingParts, PlanesAreReadAsTheyLie) {
  // Three records of eight bytes take up 24, so the planes of the single pixel lie at 24, 25 and
  // 26, each with rows of one byte.
  const struct {
    PlaneRecord planes[3];
    char pixels[3];
  } picture{{{24, 1}, {25, 1}, {26, 1}}, {}};
  addTrack('vide', 'y420', nullptr, {reinterpret_cast<const char*>(&picture), sizeof picture});
  // The four bytes of the default sample are too few for such a list, so this track has the name
  // but not the layout.
  addTrack('vide', 'y420');
  save();
  const MovieIn opened("film.mov");
  EXPECT_EQ(GetTrackStatus(GetMovieIndTrack(opened.movie, 1)), noErr);
  EXPECT_EQ(GetTrackStatus(GetMovieIndTrack(opened.movie, 2)), noCodec);
}

TEST_F(MissingParts, FilesWithMediaAreMissed) {
  addTrack('vide', 'raw ');
  addTrack('vide', 'raw ', "pictures.dat");
  save();
  {
    // Shows that the film is whole as long as the file is there. The block closes it before the
    // file is removed.
    const MovieIn whole("film.mov");
    EXPECT_EQ(GetMovieStatus(whole.movie, nullptr), noErr);
  }
  std::filesystem::remove(pathOf("pictures.dat"));
  const MovieIn opened("film.mov");
  ASSERT_TRUE(opened.movie);
  Track problem = nullptr;
  EXPECT_EQ(GetMovieStatus(opened.movie, &problem), unresolvedDataRef);
  EXPECT_EQ(problem, GetMovieIndTrack(opened.movie, 2));
  EXPECT_EQ(GetTrackStatus(problem), unresolvedDataRef);
}

// Nobody can tell a file that is still being copied from one that was cut off, so the answer can change.
TEST_F(MissingParts, EndsOfFilesAreMissed) {
  addTrack('vide', 'raw ', "pictures.dat");
  save();
  const std::string whole = read("pictures.dat");
  // One missing byte at the end is enough to cut off the last sample.
  write("pictures.dat", whole.substr(0, whole.size() - 1));
  const MovieIn opened("film.mov");
  ASSERT_TRUE(opened.movie);
  EXPECT_EQ(GetMovieStatus(opened.movie, nullptr), eofErr);
  // Completes the file while the film stays open, and the next answer must follow.
  std::ofstream(pathOf("pictures.dat"), std::ios::app) << whole.back();
  EXPECT_EQ(GetMovieStatus(opened.movie, nullptr), noErr);
  std::filesystem::resize_file(pathOf("pictures.dat"), whole.size() - 1);
  // Opened while the file is cut off and asked after it is gone: the answer names the missing
  // file, not its missing end.
  const MovieIn again("film.mov");
  std::filesystem::remove(pathOf("pictures.dat"));
  EXPECT_EQ(GetMovieStatus(again.movie, nullptr), unresolvedDataRef);
}

// As where a film was saved that had been cut off. Black pixels can be zeros, too.
TEST_F(MissingParts, ZerosAreMissedWhereSamplesHaveNone) {
  for (const auto& [format, file] : {std::pair{'raw ', "black.dat"}, {'2vuy', "pictures.dat"}})
    addTrack('vide', format, file, std::string(64, 'x'));
  save();
  // Keeps the length of the file and clears its content, so a check of sizes alone would find
  // nothing wrong.
  const auto empty = [](const char* file) { write(file, std::string(read(file).size(), '\0')); };
  const std::string pictures = read("pictures.dat");
  empty("black.dat");
  const MovieIn opened("film.mov");
  ASSERT_TRUE(opened.movie);
  EXPECT_EQ(GetMovieStatus(opened.movie, nullptr), noErr);
  // Black in '2vuy' is not made of zeros, since its brightness starts at 16 and its colour rests
  // at 128. Zeros here mean lost data, while in 'raw ' they may be a picture.
  empty("pictures.dat");
  EXPECT_EQ(GetMovieStatus(opened.movie, nullptr), eofErr);
  write("pictures.dat", pictures);
  EXPECT_EQ(GetMovieStatus(opened.movie, nullptr), noErr);
}

// Adds two references that no sample uses, one to a file that is removed later and one to a place
// that does not exist. The film must still count as whole.
TEST_F(MissingParts, DataThatNoSampleNeedsIsNotMissed) {
  addTrack('vide', 'raw ');
  write("other.dat", "");
  constexpr char address[] = "file:///nowhere/other.dat";
  OwnedHandle url;
  // The size includes the zero that ends the address.
  PtrToHand(address, url.out(), sizeof address);
  const Media media = GetTrackMedia(GetMovieIndTrack(movie, 1));
  std::int16_t index = 0;
  EXPECT_EQ(AddMediaDataRef(media, &index, refOf("other.dat"), 'alis'), noErr);
  EXPECT_EQ(AddMediaDataRef(media, &index, url, 'url '), noErr);
  // The movie's own file is the first reference, so the two added ones are 2 and 3.
  EXPECT_EQ(index, 3);
  save();
  std::filesystem::remove(pathOf("other.dat"));
  const MovieIn opened("film.mov");
  EXPECT_EQ(GetMovieStatus(opened.movie, nullptr), noErr);
}
