/*
 * Tests how a preview is stored in the resource file of a document, made for it, and shown when a
 * file is chosen. A 'pnot' record names the resource that holds the preview, and preview() in the
 * fixture reads both back as a short text that the tests compare. The previews are added directly,
 * come from a plug-in whose answer a global flag switches, or are thumbnails of a real picture and
 * a real movie. The tests close the resource file they write to before they ask preview(), which
 * opens it by itself. The panels are driven by keys that are scripted beforehand.
 */
#include "kinemo/file_previews.h"

#include <fstream>

#include "host/events.h"
#include "host/resources.h"
#include "host/testing/input.h"
#include "kinemo/calls/preview_maker.h"
#include "tests/imagecodec/descriptions.h"
#include "tests/imagecodec/painted_world.h"
#include "tests/moviefile/stored_movie.h"
#include "tests/support/host_folder.h"

namespace {

class FilePreviews : public testing::Test {
 protected:
  FilePreviews() {
    EnterMovies();
    const std::string path = (scratchFolder() / "file").string();
    std::ofstream(path) << "data";
    NativePathNameToFSSpec(path.c_str(), &file);
    // The plug-in below is registered with the same 'PRVT', by which it is found for this file.
    const FilewellInfo info{'PRVT', 'test', 0, {}, 0};
    FSpSetFInfo(&file, &info);
  }
  ~FilePreviews() override {
    FSpDelete(&file);
    ExitMovies();
  }
  // What 'pnot' and the preview that it names say, without the date.
  std::string preview() const {
    const std::int16_t fork = HOpenResFile(file.volume, file.folder, file.name, openForReading);
    if (fork == -1) return "none";
    std::string text = "none";
    if (Handle record = Get1Resource('pnot', 0)) {
      // The record is read in words of 16 bits. Words 0 and 1 hold the date, word 2 the number
      // that begins the text, words 3 and 4 the type and word 5 the id. For 'made' the two words
      // are 0x6D61 and 0x6465.
      const auto* fields = reinterpret_cast<const Big<std::uint16_t>*>(*record);
      const OSType type = std::uint32_t{fields[3]} << 16 | fields[4];
      Handle data = Get1Resource(type, static_cast<std::int16_t>(std::uint16_t{fields[5]}));
      // The contents are copied while the file is open, because closing it also disposes of its
      // resources. A record whose resource is missing gives "0 gone" or "1 gone".
      text = std::to_string(fields[2]) + ' ' + (data ? contentsOf(data) : "gone");
    }
    CloseResFile(fork);
    return text;
  }
  // The handle is not disposed of here: it goes over to the resource file to which it is added.
  static Handle handleOf(const std::string& text) {
    Handle handle = nullptr;
    QRMemPtrToHand(text.data(), &handle, static_cast<Size>(text.size()));
    return handle;
  }
  FSSpec file;
};

// Makes a preview of its own, or names one that is there.
bool makesReference = false;
// Declines while makesReference is set, so that the answer has to come from makeReference. That
// one answers in both cases, so a result of "made" also shows that a preview of its own is
// preferred.
ComponentResult make(Word, OSType* type, Handle* data, Word, Word) {
  if (makesReference) return paramErr;
  *type = 'made';
  return QRMemPtrToHand("made", data, 4);
}
// Names a resource by type and id without checking that the file has it.
ComponentResult makeReference(Word, OSType* type, std::int16_t* id, Word) {
  *type = 'own ';
  *id = 500;
  return noErr;
}

}  // namespace

TEST_F(FilePreviews, TakeEachOthersPlace) {
  EXPECT_EQ(FSpCreateResFile(&file, 'test', 'PRVT', 0), noErr);
  const std::int16_t fork = HOpenResFile(file.volume, file.folder, file.name, openForReadingAndWriting);
  EXPECT_EQ(AddFilePreview(fork, 'one ', handleOf("first")), noErr);
  EXPECT_EQ(AddFilePreview(fork, 'two ', handleOf("second")), noErr);
  // Get1IndResource and Get1Resource look into the current resource file alone, so it has to be
  // this one.
  const CurrentResourceFile current(fork);
  EXPECT_EQ(Get1IndResource('one ', 1), nullptr);
  // Without a type and data the old preview is just taken away, together with the 'pnot' that
  // named it.
  EXPECT_EQ(AddFilePreview(fork, 0, nullptr), noErr);
  EXPECT_EQ(Get1IndResource('two ', 1), nullptr);
  EXPECT_EQ(Get1Resource('pnot', 0), nullptr);
  CloseResFile(fork);
}

TEST_F(FilePreviews, StayWhenTheNewOneCannotBeAdded) {
  EXPECT_EQ(FSpCreateResFile(&file, 'test', 'PRVT', 0), noErr);
  const std::int16_t fork = HOpenResFile(file.volume, file.folder, file.name, openForReadingAndWriting);
  EXPECT_EQ(AddFilePreview(fork, 'one ', handleOf("first")), noErr);
  // The handle is now a resource of this file, and a handle cannot be added as a resource twice.
  Handle own = Get1IndResource('one ', 1);
  EXPECT_NE(AddFilePreview(fork, 'one ', own), noErr);  // it belongs to the file already
  CloseResFile(fork);
  // The old preview may go only after the new one is in, or this would say "none".
  EXPECT_EQ(preview(), "0 first");
}

TEST_F(FilePreviews, AreMadeByPlugIns) {
  std::int16_t fork = 0;
  ASSERT_EQ(FSpOpenDF(&file, openForReading, &fork), noErr);
  // No plug-in for 'PRVT' is registered yet, and "data" is nothing that a thumbnail could be made
  // of.
  EXPECT_EQ(MakeFilePreview(fork, nullptr), paramErr);
  constexpr ComponentOperation operations[] = {
      {PreviewMakePreviewSelector, receiveCall<make>},
      {PreviewMakePreviewReferenceSelector, receiveCall<makeReference>},
  };
  const Component maker =
      RegisterComponent({{'pmak', 'PRVT', 'test', componentIsThreadSafe, 0}, 1, "Previews", operations, {}});
  {
    // The caller's resource file stays the current one, whichever was opened last.
    FSSpec others[2];
    std::int16_t forks[2];
    for (int i = 0; i < 2; ++i) {
      NativePathNameToFSSpec((scratchFolder() / std::to_string(i)).c_str(), &others[i]);
      EXPECT_EQ(FSpCreateResFile(&others[i], 'test', 'PRVT', 0), noErr);
      forks[i] = HOpenResFile(others[i].volume, others[i].folder, others[i].name, openForReading);
    }
    // Opening a resource file makes it the current one, so forks[1] is current until here.
    // Choosing the earlier one tells a restored file from one that merely was opened last.
    UseResFile(forks[0]);
    EXPECT_EQ(MakeFilePreview(fork, nullptr), noErr);
    EXPECT_EQ(CurResFile(), forks[0]);
    for (int i = 0; i < 2; ++i) {
      CloseResFile(forks[i]);
      FSpDelete(&others[i]);
    }
  }
  EXPECT_EQ(preview(), "0 made");

  const std::int16_t resources = HOpenResFile(file.volume, file.folder, file.name, openForReadingAndWriting);
  // This is the resource that makeReference names. Without it the text below would be "1 gone".
  EXPECT_EQ(AddResource(handleOf("own"), 'own ', 500, nullptr), noErr);
  CloseResFile(resources);
  makesReference = true;
  EXPECT_EQ(MakeFilePreview(fork, nullptr), noErr);
  EXPECT_EQ(preview(), "1 own");
  makesReference = false;
  // A preview of its own takes the place of the reference again.
  EXPECT_EQ(MakeFilePreview(fork, nullptr), noErr);
  EXPECT_EQ(preview(), "0 made");
  UnregisterComponent(maker);
  FSCloseFork(fork);
}

TEST_F(FilePreviews, HelpToChoose) {
  setenv("HOME", scratchFolder().c_str(), 1);  // where the panel begins
  InputScript user;
  // The letter selects the file by the beginning of its name, and the return key accepts it.
  user.type(0, 'f').type(keyReturn, '\r');
  SFReply reply{};
  SFGetFilePreview({}, nullptr, 0, 0, nullptr, 0, &reply);
  EXPECT_TRUE(reply.good);
  EXPECT_EQ(+reply.type, OSType{'PRVT'});
  // The name begins with its length, which is 4 for "file".
  EXPECT_EQ(reply.name[0], 4);
  user.type(keyEscape, '\x1B');
  // The reply starts out as good, so the panel has to write the false that is expected after
  // escape.
  StandardFileReply standard{true, true};
  StandardGetFilePreview(nullptr, 0, nullptr, &standard);
  EXPECT_FALSE(standard.good);
}

namespace {

// A file with a black picture of 200 x 100, as a picture file or a movie.
FSSpec blackImage() {
  // The order is top, left, bottom, right, so this is 200 wide and 100 high.
  constexpr Rect frame{0, 0, 100, 200};
  const PicHandle picture = OpenPicture(&frame);
  PaintRect(&frame);
  ClosePicture();
  const auto bytes = reinterpret_cast<Handle>(picture);
  const std::string path = (scratchFolder() / "a.pict").string();
  // A picture file has 512 bytes before the picture, and readers skip them whatever they contain.
  std::ofstream(path) << std::string(512, 'x')
                      << std::string(*bytes, static_cast<std::size_t>(GetHandleSize(bytes)));
  KillPicture(picture);
  FSSpec file;
  EXPECT_EQ(NativePathNameToFSSpec(path.c_str(), &file), noErr);
  return file;
}

FSSpec blackMovie() {
  const Movie movie = NewMovie(newMovieActive);
  // A data reference of type 'hndl' is a handle that contains another handle, the one with the
  // media data.
  const OwnedHandle memory(QRMemNewHandleClear(sizeof(Handle)));
  const Track track = NewMovieTrack(movie, 200 << 16, 100 << 16, 0);
  const OwnedHandle data(QRMemNewHandle(0));
  *reinterpret_cast<Handle*>(*memory) = data;
  const Media media = NewTrackMedia(track, 'vide', 600, memory, 'hndl');
  const TestDescription description('raw ', 200, 100, 32);
  // Pixels of zeros are black. They make one sample that lasts 600 units, a second of this media.
  const OwnedHandle pixels(QRMemNewHandleClear(200 * 100 * 4));
  EXPECT_EQ(BeginMediaEdits(media), noErr);
  EXPECT_EQ(AddMediaSample(media, pixels, 0, GetHandleSize(pixels), 600,
                           reinterpret_cast<SampleDescriptionHandle>(description.get()), 1, 0, nullptr),
            noErr);
  EXPECT_EQ(EndMediaEdits(media), noErr);
  EXPECT_EQ(InsertMediaIntoTrack(track, 0, 0, 600, 0x10000), noErr);
  FSSpec file;
  NativePathNameToFSSpec((scratchFolder() / "a.mov").c_str(), &file);  // there is none yet
  // The copy has its pixels in the file, so the movie in memory can go.
  const Movie saved = FlattenMovieData(movie, flattenAddMovieToDataFork, &file, 'test', 0, 0);
  EXPECT_EQ(GetMoviesError(), noErr);
  DisposeMovie(saved);
  DisposeMovie(movie);
  return file;
}

}  // namespace

TEST_F(FilePreviews, AreThumbnailsOfImagesAndMovies) {
  for (const FSSpec& image : {blackImage(), blackMovie()}) {
    // Without a type the extension tells what it is.
    FilewellInfo info{};
    FSpSetFInfo(&image, &info);
    std::int16_t fork = 0;
    ASSERT_EQ(FSpOpenDF(&image, openForReading, &fork), noErr);
    EXPECT_EQ(MakeFilePreview(fork, nullptr), noErr);
    FSCloseFork(fork);
    const std::int16_t resources = HOpenResFile(image.volume, image.folder, image.name, openForReading);
    const Handle thumbnail = Get1IndResource('PICT', 1);
    ASSERT_NE(thumbnail, nullptr);
    // The image of 200 x 100 is made smaller by 2.5 on both sides.
    constexpr Rect all{0, 0, 40, 80};
    EXPECT_EQ(Rect(reinterpret_cast<PictureRecord*>(*thumbnail)->frame), all);
    const PaintedWorld shown(all, 32, false);
    DrawPicture(reinterpret_cast<PicHandle>(thumbnail), &all);
    // The last pixel at the lower right is black only if the image fills the whole frame of the
    // thumbnail.
    EXPECT_EQ(shown.at(79, 39), (RGBColor{0, 0, 0}));
    CloseResFile(resources);
  }
}
