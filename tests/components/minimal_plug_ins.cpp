// Plug-ins that answer only the calls that the heads of their tables ask for.
#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/codec_parameters.h"
#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/support/sound_movie.h"

namespace {

constexpr std::int16_t side = 8;

// Gives each test a world of 8 by 8 pixels with 32 bits each. The pixels stay locked, so tests can
// read and write them through the base address.
struct MinimalPlugIns : testing::Test {
  MinimalPlugIns() {
    EnterMovies();
    const Rect bounds{0, 0, side, side};
    NewGWorld(&world, 32, &bounds, nullptr, nullptr, 0);
    LockPixels(GetPortPixMap(world));
  }
  ~MinimalPlugIns() override {
    DisposeGWorld(world);
    ExitMovies();
  }
  // The first byte of a pixel is alpha and is skipped. A top left pixel with red 0x61, green 0x62
  // and blue 0x63 reads as "abc".
  std::string pixel() const { return {GetPixBaseAddr(GetPortPixMap(world)) + 1, 3}; }

  GWorldPtr world = nullptr;
};

// Describes a picture as large as the world, with nothing after the fixed fields and no colour
// table. The caller owns the handle, so a temporary one lasts just to the end of the statement it
// is used in.
OwnedHandle describe(OSType codec) {
  OwnedHandle description;
  ImageDescription image{};
  image.size = sizeof image;
  image.codec = codec;
  image.width = image.height = side;
  image.depth = 32;
  image.colorTableID = -1;
  PtrToHand(&image, description.out(), sizeof image);
  return description;
}

// --- Pictures of one colour, three bytes

OSErr describeCompressor(Word, CodecInfo* info) {
  info->formatFlags = 0x20;
  return noErr;
}
// Shared by the test and the compressor: the test sets it before compressing, prepareToCompress
// asks for pixels in this format, and compress finds the colour by it.
OSType formatOfCompressor = 32;  // or 24, without alpha in front
OSErr prepareToCompress(Word, CodecCompressParams* parameters) {
  parameters->wantedPixelFormat = formatOfCompressor;
  return noErr;
}
OSErr compress(Word, CodecCompressParams* parameters) {
  // The whole picture is reduced to its first pixel. With 32 bits the comparison adds 1 and skips
  // alpha; with 24 it adds 0, since red comes first.
  std::memcpy(parameters->data, parameters->source.baseAddr + (formatOfCompressor == 32), 3);
  parameters->dataSize = 3;
  return noErr;
}
constexpr ComponentOperation compressor[] = {
    {ImageCodecGetCodecInfoSelector, receiveCall<describeCompressor>},
    {ImageCodecPreCompressSelector, receiveCall<prepareToCompress>},
    {ImageCodecBandCompressSelector, receiveCall<compress>}};

OSErr prepareToDraw(Word, CodecDecompressParams* parameters) {
  parameters->capabilities->wantedPixelSize = 32;
  return noErr;
}
bool isShortOfMemory = false;  // for the next picture
OSErr draw(Word, CodecDecompressParams* parameters) {
  // The flag is cleared as it is read, so one picture fails and the next is drawn.
  if (std::exchange(isShortOfMemory, false)) return memFullErr;
  const auto level = [&](int i) {
    // Multiplying by 0x101 repeats the byte in both halves, so 0x61 becomes 0x6161. The inner cast
    // keeps bytes above 127 from turning negative.
    return static_cast<std::uint16_t>(static_cast<std::uint8_t>(parameters->data[i]) * 0x101);
  };
  const RGBColor color{level(0), level(1), level(2)};
  // Both calls work on the current port. Nothing here selects one, so the caller must have made
  // the destination current.
  RGBForeColor(&color);
  PaintRect(&parameters->destinationRect);
  return noErr;
}
constexpr ComponentOperation decompressor[] = {{ImageCodecPreDecompressSelector, receiveCall<prepareToDraw>},
                                               {ImageCodecBandDecompressSelector, receiveCall<draw>}};

// --- Data that is the same wherever one reads

OSErr canUse(Word, Handle, std::uint32_t* abilities) {
  *abilities = dataRefCanRead;
  return noErr;
}
// The reference is not looked at, so tests can pass a handle of four bytes that were never set.
OSErr accept(Word, Handle) { return noErr; }
OSErr openForRead(Word) { return noErr; }
// The bytes are in place on return. The offset and the completion routine go unused, so a picture
// from here reads "xxx" wherever it lies.
OSErr readData(Word, char* to, const std::int64_t*, Size count, Word, Word, DataHCompletionUPP) {
  std::fill_n(to, count, 'x');
  return noErr;
}

// While it waits, the movie goes on elsewhere and its callbacks run.
Movie heard = nullptr;
// A test sets this to have the next read dispose of the track that is being read.
Track disposedOf = nullptr;
// These count how deeply reads are nested now, the deepest nesting so far, and all reads.
int readsAtOnce = 0, mostReadsAtOnce = 0, reads = 0;
OSErr readAndCallBack(Word, char* to, const std::int64_t*, Size count, Word, Word, DataHCompletionUPP) {
  ++reads;
  // Counted before any callback can run, so a read that starts inside this one would raise the
  // maximum to 2.
  mostReadsAtOnce = std::max(mostReadsAtOnce, ++readsAtOnce);
  // The pointer is cleared before the disposal begins, so a read that this sets off could not
  // dispose of the track twice.
  if (disposedOf) DisposeMovieTrack(std::exchange(disposedOf, nullptr));
  // Callbacks run from the outermost read alone; otherwise nested reads could go on without end.
  if (readsAtOnce == 1) {
    // Jumps to another place to make more sound necessary: the first read goes to second 20, the
    // fifth to 100 % 90 = 10. The result never exceeds 80 and so stays within the 100 seconds of
    // sound.
    SetMovieTimeValue(heard, 600 * (reads * 20 % 90));
    KMDoCallBacks();
  }
  --readsAtOnce;
  std::fill_n(to, count, '\0');
  return noErr;
}
constexpr ComponentOperation busyDataHandler[] = {
    {DataHCanUseDataRefSelector, receiveCall<canUse>},
    {DataHSetDataRefSelector, receiveCall<accept>},
    {DataHOpenForReadSelector, receiveCall<openForRead>},
    {DataHScheduleData64Selector, receiveCall<readAndCallBack>}};
constexpr ComponentOperation dataHandler[] = {{DataHCanUseDataRefSelector, receiveCall<canUse>},
                                              {DataHSetDataRefSelector, receiveCall<accept>},
                                              {DataHOpenForReadSelector, receiveCall<openForRead>},
                                              {DataHScheduleData64Selector, receiveCall<readData>}};

// --- Movies of one frame that lies in the file

OSErr import(Word, Handle dataRef, OSType type, Movie movie, Track, Track* used, TimeValue,
             TimeValue* duration, std::uint32_t, std::uint32_t* did) {
  *used = NewMovieTrack(movie, side << 16, side << 16, 0);
  // The media refers to the file being imported, so its sample is read from there and nothing is
  // copied.
  const Media media = NewTrackMedia(*used, 'vide', 600, dataRef, type);
  // One sample of three bytes at offset 0, lasting 600 units, which is one second at the media's
  // scale.
  const SampleRefRecord frame{0, 3, 600, 1, 0};
  OSErr error = AddMediaSampleReferences64(
      media, reinterpret_cast<SampleDescriptionHandle>(Handle{describe('plai')}), 1, &frame, nullptr);
  // Inserted only if the sample was added. The rate 0x10000 is 1 in fixed point, so the second
  // keeps its length.
  if (error == noErr) error = InsertMediaIntoTrack(*used, 0, 0, 600, 0x10000);
  *duration = GetTrackDuration(*used);
  *did = 0;
  return error;
}
constexpr ComponentOperation importer[] = {{MovieImportDataRefSelector, receiveCall<import>}};

// --- A bar under the movie

Movie controlled = nullptr;
// Remembers the movie so that the test can see that the call arrived.
OSErr setMovie(Word, Movie movie, Word, Point) {
  controlled = movie;
  return noErr;
}
OSErr setFlag(Word, bool) { return noErr; }
OSErr position(Word, const Rect*, const Rect*, std::uint32_t) { return noErr; }
constexpr ComponentOperation controller[] = {{MCSetMovieSelector, receiveCall<setMovie>},
                                             {MCSetControllerAttachedSelector, receiveCall<setFlag>},
                                             {MCSetVisibleSelector, receiveCall<setFlag>},
                                             {MCPositionControllerSelector, receiveCall<position>}};

}  // namespace

// Sends one colour through both plug-ins, once with alpha in front of the source pixels and once
// without.
TEST_F(MinimalPlugIns, CompressAndDecompress) {
  RegisterComponent({{'imco', 'plai', 'test', 0, 0}, 1, "Plain", compressor, {}});
  RegisterComponent({{'imdc', 'plai', 'test', 0, 0}, 1, "Plain", decompressor, {}});
  const Rect all{0, 0, side, side};
  const PixMapHandle pixels = GetPortPixMap(world);
  // The decompressor paints in the current port, and so does the test itself.
  SetGWorld(world, nullptr);
  for (const OSType format : {32, 24}) {
    SCOPED_TRACE(format);
    formatOfCompressor = format;
    constexpr RGBColor color{0x6161, 0x6262, 0x6363};
    RGBForeColor(&color);
    PaintRect(&all);
    const OwnedHandle owned(NewHandle(4));
    const auto description = reinterpret_cast<ImageDescriptionHandle>(Handle{owned});
    char data[100];
    ASSERT_EQ(CompressImage(pixels, &all, 0x200, 'plai', description, data), noErr);
    Fixed similarity = 0;
    EXPECT_EQ(GetSimilarity(pixels, &all, description, data, &similarity), noErr);
    // Full likeness is 0x10000, so this asks for more than 99 percent and leaves room for
    // rounding.
    EXPECT_GT(similarity, 0xFE00);
    // Wipes the colour from the first pixel, so "abc" can come back only from the decompressor.
    std::memcpy(GetPixBaseAddr(pixels) + 1, "---", 3);
    ASSERT_EQ(DecompressImage(data, description, pixels, &all, &all, copyMode, nullptr), noErr);
    EXPECT_EQ(pixel(), "abc");
  }
  // It says nothing of its speed, and is still the fastest one.
  Component found = nullptr;
  EXPECT_EQ(FindCodec('plai', bestSpeedCodec, nullptr, &found), noErr);
}

TEST_F(MinimalPlugIns, ReadAndImport) {
  RegisterComponent({{'dhlr', 'same', 'test', 0, 0}, 1, "Same", dataHandler, {}});
  // The subtype is a file name extension, which is how "film.mini" finds this importer.
  RegisterComponent(
      {{'eat ', 'MINI', 'test', subtypeIsExtension | importsFiles | importsDataRefs | importsInPlace, 0},
       1,
       "Mini",
       importer,
       {}});
  write("film.mini", "abc");
  const MovieIn film("film.mini");
  ASSERT_TRUE(film.movie) << GetMoviesStickyError();
  SetMovieGWorld(film.movie, world, nullptr);
  SetMovieActive(film.movie, true);
  MoviesTask(film.movie, 0);
  // The film opens without a decompressor for 'plai', but its picture cannot be drawn yet.
  EXPECT_NE(pixel(), "abc");
  // The film is open when its decompressor is installed.
  EXPECT_EQ(GetMovieStatus(film.movie, nullptr), noCodec);
  RegisterComponent({{'imdc', 'plai', 'test', 0, 0}, 1, "Plain", decompressor, {}});
  // The open film notices the new decompressor when asked again. UpdateMovie is then needed to
  // have the picture drawn that was missed.
  EXPECT_EQ(GetMovieStatus(film.movie, nullptr), noErr);
  UpdateMovie(film.movie);
  MoviesTask(film.movie, 0);
  EXPECT_EQ(pixel(), "abc");

  const OwnedHandle reference(NewHandle(4));
  const Track track = NewMovieTrack(film.movie, side << 16, side << 16, 0);
  const Media media = NewTrackMedia(track, 'vide', 600, reference, 'same');
  ASSERT_TRUE(media) << GetMoviesError();
  // Offset 7 is arbitrary, since the data handler gives the same bytes everywhere.
  const SampleRefRecord frame{7, 3, 600, 1, 0};
  ASSERT_EQ(
      AddMediaSampleReferences64(media, reinterpret_cast<SampleDescriptionHandle>(Handle{describe('plai')}),
                                 1, &frame, nullptr),
      noErr);
  ASSERT_EQ(InsertMediaIntoTrack(track, 0, 0, 600, 0x10000), noErr);
  // The draw that fails leaves "abc" in the world. By the second attempt the flag has cleared
  // itself, and the new track's "xxx" appears.
  isShortOfMemory = true;
  MoviesTask(film.movie, 0);
  EXPECT_EQ(pixel(), "abc");
  UpdateMovie(film.movie);
  MoviesTask(film.movie, 0);
  EXPECT_EQ(pixel(), "xxx");
}

// The sound that is read has one place, and a second read would take that from the first.
TEST_F(MinimalPlugIns, MayLetCallbacksRunWhileTheyReadSound) {
  RegisterComponent({{'dhlr', 'busy', 'test', 0, 0}, 1, "Busy", busyDataHandler, {}});
  heard = NewMovie(newMovieActive);
  const OwnedHandle description = describePlainSound(8000, 1);
  const OwnedHandle reference(NewHandle(4));
  const Track track = NewMovieTrack(heard, 0, 0, 255);
  const Media media = NewTrackMedia(track, 'soun', 8000, reference, 'busy');
  // One chunk of 800000 samples with two bytes each: 1600000 bytes, or 100 seconds at 8000 per
  // second.
  const SampleRefRecord frames{0, 1600000, 1, 800000, 0};
  ASSERT_EQ(AddMediaSampleReferences64(media, reinterpret_cast<SampleDescriptionHandle>(Handle{description}),
                                       1, &frames, nullptr),
            noErr);
  ASSERT_EQ(InsertMediaIntoTrack(track, 0, 0, 800000, 0x10000), noErr);
  StartMovie(heard);
  // With 600 units to the second this is second 50, away from the start where playing began.
  SetMovieTimeValue(heard, 30000);
  for (int i = 0; i < 20; ++i) MoviesTask(heard, 0);
  // Without a second read, the check for reads at once would prove nothing.
  EXPECT_GT(reads, 1);
  EXPECT_EQ(mostReadsAtOnce, 1);

  // Outside of all calls with the movie, too, the track stays until what reads it has returned.
  SetMovieTimeValue(heard, 600);
  // 42000 / 600 is second 70, far from second 1, so the sound there has to be read.
  const TimeRecord later{42000, GetMovieTimeScale(heard), nullptr};
  // Set after the jump above, so a read caused by that jump cannot use it up.
  disposedOf = track;
  // Moving the time base instead of the movie leaves the reading to KMDoCallBacks, where no call
  // with the movie is under way.
  SetTimeBaseTime(GetMovieTimeBase(heard), &later);
  KMDoCallBacks();
  // Only a read clears the pointer, so this shows that one took place, and the track count shows
  // that the disposal was carried out.
  EXPECT_EQ(disposedOf, nullptr);
  EXPECT_EQ(GetMovieTrackCount(heard), 0);
  DisposeMovie(heard);
}

TEST_F(MinimalPlugIns, ControlAMovie) {
  RegisterComponent({{'play', 'mini', 'test', 0, 0}, 1, "Mini", controller, {}});
  const Movie movie = NewMovie(newMovieActive);
  // The movie names its controller by this item, which matches the subtype 'mini' registered
  // above.
  SetUserDataItem(GetMovieUserData(movie), "mini", 4, 'ctyp', 1);
  const Rect place{0, 0, 40, 100};
  const ComponentInstance own = NewMovieController(movie, &place, 0);
  ASSERT_NE(own, nullptr);
  EXPECT_EQ(controlled, movie);
  // The controller goes first, while the movie it was given still exists.
  DisposeMovieController(own);
  DisposeMovie(movie);
}
