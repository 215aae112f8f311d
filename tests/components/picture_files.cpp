/*
 * Writes pictures through the graphics exporter and reads them back through importers, movies and
 * the clipboard, then compares pixels in an offscreen world. The fixture holds that world and a
 * picture in two colours, and the tests put the picture into files or handles as they need it.
 * Images with tagged fields are built byte by byte, so that single fields can be changed or cut
 * off. Other tests watch what stays in memory, and what is left of a file when saving fails or is
 * not permitted.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <utility>

#include "host/events.h"
#include "host/grevel.h"
#include "host/grevel/simulatedscreen.h"
#include "host/memory.h"
#include "host/scrap.h"
#include "host/testing/input.h"
#include "kinemo/calls/graphics_exporter.h"
#include "kinemo/calls/graphics_importer.h"
#include "kinemo/kinemo.h"
#include "tests/support/data_refs.h"
#include "tests/support/failing_disk.h"
#include "tests/support/host_folder.h"
#include "tests/support/other_user.h"

namespace {

// Rectangles give top, left, bottom and right: this is 60 wide and 40 high.
constexpr Rect bounds{0, 0, 40, 60};
constexpr RGBColor red{0xFFFF, 0, 0}, blue{0, 0, 0xFFFF}, white{0xFFFF, 0xFFFF, 0xFFFF};

class PictureFiles : public ::testing::Test {
 protected:
  PictureFiles() {
    EnterMovies();
    EXPECT_EQ(NewGWorld(&world_, 32, &bounds, nullptr, nullptr, 0), noErr);
    // All drawing from here on goes to this world, which is also where at() reads.
    SetGWorld(world_, nullptr);
    EraseRect(&bounds);
    // Red on the left, blue on the right; the frame does not begin at the origin.
    constexpr Rect frame{10, 10, 30, 50}, left{10, 10, 30, 30}, right{10, 30, 30, 50};
    picture_ = OpenPicture(&frame);
    ClipRect(&frame);
    RGBForeColor(&red);
    PaintRect(&left);
    RGBForeColor(&blue);
    PaintRect(&right);
    ClosePicture();
    // The clip set for the recording would otherwise stay, and erasing or drawing outside the
    // frame would do nothing.
    ClipRect(&bounds);
  }
  ~PictureFiles() override {
    KillPicture(picture_);
    DisposeGWorld(world_);
    ExitMovies();
  }

  // Exports the picture of the fixture to the reference and returns the first error, after which
  // no further step is tried. A file has 512 bytes before the picture, and the reported size must
  // include them; after a failure it must be 0.
  OSErr write(Handle reference, OSType type) const {
    OwnedInstance exporter;
    OSErr error = OpenADefaultComponent('grex', 'PICT', exporter.out());
    if (error == noErr) error = static_cast<OSErr>(GraphicsExportSetInputPicture(exporter, picture_));
    if (error == noErr) {
      error = static_cast<OSErr>(GraphicsExportSetOutputDataReference(exporter, reference, type));
    }
    std::uint32_t size = 0;
    if (error == noErr) error = static_cast<OSErr>(GraphicsExportDoExport(exporter, &size));
    EXPECT_EQ(size, error == noErr ? 512u + GetHandleSize(reinterpret_cast<Handle>(picture_)) : 0u);
    return error;
  }
  // Takes the column first and then the row, while a Rect begins with the top.
  RGBColor at(std::int16_t h, std::int16_t v) const {
    RGBColor color;
    GetPixel(*GetPortPixMap(world_), h, v, &color);
    return color;
  }

  GWorldPtr world_ = nullptr;
  PicHandle picture_ = nullptr;
};

}  // namespace

TEST_F(PictureFiles, AreFoundByTheirNamesAndDrawn) {
  for (const char* name : {"a.pict", "a.pct", "a.other"}) {
    const std::string path = scratchFolder() / name;
    const auto [reference, type] = aliasOf(path);
    ASSERT_EQ(write(reference, type), noErr);
    OwnedInstance importer;
    ASSERT_EQ(GetGraphicsImporterForDataRef(reference, type, importer.out()), noErr) << name;
    Rect natural;
    EXPECT_EQ(GraphicsImportGetNaturalBounds(importer, &natural), noErr);
    // The frame was 10, 10, 30, 50. Its size stays, but it is moved to the origin.
    EXPECT_EQ(natural, (Rect{0, 0, 20, 40}));
    EraseRect(&bounds);
    EXPECT_EQ(GraphicsImportDraw(importer), noErr);
    EXPECT_EQ(at(0, 0), red);
    EXPECT_EQ(at(39, 19), blue);
    // The picture is 40 wide, so column 39 is its last and column 40 must still be as it was
    // erased.
    EXPECT_EQ(at(40, 19), white);
    constexpr Rect all{0, 0, 40, 60};
    EXPECT_EQ(GraphicsImportSetBoundsRect(importer, &all), noErr);
    EXPECT_EQ(GraphicsImportDraw(importer), noErr);
    // Drawn 60 wide instead of 40, the border between the colours moves from column 20 to 30, so
    // 29 is the last red one.
    EXPECT_EQ(at(29, 39), red);
    EXPECT_EQ(at(59, 39), blue);
  }
}

// The names of some tell nothing. Then what they are is found in their data, and they stay as they are.
TEST_F(PictureFiles, AreNotWrittenIntoWhenTheyAreOpened) {
  const std::filesystem::path made = scratchFolder() / "made", path = scratchFolder() / "holiday";
  OwnedHandle reference;
  OSType type = 0;
  const auto refer = [&](const std::string& to) {
    return KMNewDataReferenceFromFullPath(to.data(), static_cast<std::uint32_t>(to.size()), posixPathStyle, 0,
                                          reference.out(), &type);
  };
  ASSERT_EQ(refer(made), noErr);
  ASSERT_EQ(write(reference, type), noErr);
  std::ofstream(path) << std::ifstream(made).rdbuf();  // without the type that the exporter gave it
  // Measured before the movie is opened, to be compared when it has been disposed of.
  const auto size = std::filesystem::file_size(path);
  ASSERT_EQ(refer(path), noErr);
  Movie movie = nullptr;
  ASSERT_EQ(NewMovieFromDataRef(&movie, 0, nullptr, reference, type), noErr);
  EXPECT_EQ(GetMovieTrackCount(movie), 1);
  DisposeMovie(movie);
  EXPECT_EQ(std::filesystem::file_size(path), size);
}

// On the clipboard they lie without the start that files have.
TEST_F(PictureFiles, ArePastedIntoMovies) {
  const auto picture = reinterpret_cast<Handle>(picture_);
  ClearScrap();
  ASSERT_EQ(PutScrapFlavor('PICT', *picture, GetHandleSize(picture)), noErr);
  // Without a handle the paste takes what is on the clipboard; with one it takes that. Both must
  // give the same movie.
  for (const auto& [data, type] : {std::pair<Handle, OSType>{nullptr, 0}, {picture, 'PICT'}}) {
    const Movie movie = NewMovie(0);
    PasteHandleIntoMovie(data, type, movie, 0, nullptr);
    EXPECT_EQ(GetMoviesError(), noErr);
    Rect box;
    GetMovieBox(movie, &box);
    EXPECT_EQ(box, (Rect{0, 0, 20, 40}));
    // A picture without a time of its own is shown for one second.
    EXPECT_EQ(GetMovieDuration(movie), GetMovieTimeScale(movie));
    const PicHandle shown = GetMoviePict(movie, 0);
    EraseRect(&bounds);
    DrawPicture(shown, &box);
    KillPicture(shown);
    EXPECT_EQ(at(0, 0), red);
    EXPECT_EQ(at(39, 19), blue);
    DisposeMovie(movie);
  }
  // A hundred zero bytes are no picture. The paste must report it and must not leave an empty
  // track behind.
  const OwnedHandle damaged(NewHandleClear(100));
  const Movie movie = NewMovie(0);
  PasteHandleIntoMovie(damaged, 'PICT', movie, 0, nullptr);
  EXPECT_NE(GetMoviesError(), noErr);
  EXPECT_EQ(GetMovieTrackCount(movie), 0);
  DisposeMovie(movie);
}

// A program that looks at all photos of a folder would run out of memory. But whoever has got a part of one keeps it.
TEST_F(PictureFiles, LeaveMemoryWithTheLastMovieThatShowsThem) {
  // Replaces the picture of the fixture with one of 300 by 200 pixels, all red, whose pixels take
  // a block of known size.
  constexpr Rect frame{0, 0, 200, 300};
  KillPicture(picture_);
  picture_ = OpenPicture(&frame);
  RGBForeColor(&red);
  PaintRect(&frame);
  ClosePicture();
  const std::string path = scratchFolder() / "photo.pict";
  OwnedHandle file, reference;
  OSType type = 0;
  ASSERT_EQ(KMNewDataReferenceFromFullPath(path.data(), static_cast<std::uint32_t>(path.size()),
                                           posixPathStyle, 0, file.out(), &type),
            noErr);
  ASSERT_EQ(write(file, type), noErr);
  const auto showsPhoto = [&](Movie movie) {
    EraseRect(&bounds);
    SetMovieGWorld(movie, world_, nullptr);
    UpdateMovie(movie);
    MoviesTask(movie, 0);
    return at(30, 20) == red;
  };
  Movie photo = nullptr;
  ASSERT_EQ(NewMovieFromDataRef(&photo, newMovieActive, nullptr, file, type), noErr);
  const Media media = GetTrackMedia(GetMovieIndTrack(photo, 1));
  // This overwrites the type, which was that of the file. So the file is opened with 'alis'
  // written out further down.
  ASSERT_EQ(MediaGetDataRefBlob(GetMediaHandler(media), 1, reference.out(), &type, nullptr), noErr);
  ASSERT_EQ(type, OSType{'hndl'});
  Handle data = nullptr;
  // A reference of the type 'hndl' contains a handle, not the data. It is copied out to watch the
  // block itself, without owning it.
  std::memcpy(&data, *Handle{reference}, sizeof data);
  // Four bytes for each of 200 * 300 pixels, 240000 in all, so this is the decoded picture and not
  // the file.
  EXPECT_EQ(GetHandleSize(data), 4 * 200 * 300);
  const Movie show = NewMovie(newMovieActive);
  // From here on the block has several users: the photo, the show and soon the clipboard. They are
  // taken away one after the other, and the block must outlast each but the last.
  EXPECT_EQ(InsertMovieSegment(photo, show, 0, GetMovieDuration(photo), 0), noErr);
  PutMovieOnScrap(photo, 0);
  DisposeMovie(photo);
  EXPECT_TRUE(showsPhoto(show));
  DisposeMovie(show);
  const Movie pasted = NewMovieFromScrap(newMovieActive);
  EXPECT_TRUE(showsPhoto(pasted));
  DisposeMovie(pasted);
  // No movie is left, but the clipboard still holds one that needs the data.
  EXPECT_GT(GetHandleSize(data), 0);
  const Movie other = NewMovie(0);
  // Replaces what the clipboard held, and with it the last user of the block, whose size then
  // reads as 0.
  PutMovieOnScrap(other, 0);
  DisposeMovie(other);
  EXPECT_EQ(GetHandleSize(data), 0);

  // Nobody knows how long a program keeps what it has stored, or the place of a picture.
  const OwnedHandle stored(NewHandle(0));
  // The storage is a reference, a handle that contains this one. Its owner frees just the
  // reference, so this one is disposed of at the end of the test.
  const Handle inStorage = NewHandle(0);
  OwnedHandle storage, place;
  ASSERT_EQ(PtrToHand(&inStorage, storage.out(), sizeof(Handle)), noErr);
  ComponentInstance writer = nullptr;
  // The photo is opened three times, and each time its data get out in another way: in a movie in
  // a handle, in a movie in storage, and as a bare reference. After each the movie is disposed of,
  // and the data must remain.
  ASSERT_EQ(NewMovieFromDataRef(&photo, newMovieActive, nullptr, file, 'alis'), noErr);
  EXPECT_EQ(PutMovieIntoHandle(photo, stored), noErr);
  DisposeMovie(photo);
  ASSERT_EQ(NewMovieFromDataRef(&photo, newMovieActive, nullptr, file, 'alis'), noErr);
  EXPECT_EQ(OpenMovieStorage(storage, 'hndl', dataRefCanWrite, &writer), noErr);
  EXPECT_EQ(AddMovieToStorage(photo, writer), noErr);
  EXPECT_EQ(CloseMovieStorage(writer), noErr);
  DisposeMovie(photo);
  ASSERT_EQ(NewMovieFromDataRef(&photo, newMovieActive, nullptr, file, 'alis'), noErr);
  EXPECT_EQ(GetMediaDataRef(GetTrackMedia(GetMovieIndTrack(photo, 1)), 1, place.out(), nullptr, nullptr),
            noErr);
  DisposeMovie(photo);
  // The reference outlived its movie, and the handle within it must still lead to data.
  std::memcpy(&data, *Handle{place}, sizeof data);
  EXPECT_GT(GetHandleSize(data), 0);
  ASSERT_EQ(NewMovieFromHandle(&photo, stored, newMovieActive, nullptr), noErr);
  EXPECT_TRUE(showsPhoto(photo));
  DisposeMovie(photo);
  ASSERT_EQ(NewMovieFromDataRef(&photo, newMovieActive, nullptr, storage, 'hndl'), noErr);
  EXPECT_TRUE(showsPhoto(photo));
  DisposeMovie(photo);
  DisposeHandle(inStorage);
}

TEST_F(PictureFiles, AreToldFromOthersByTheirHead) {
  const auto picture = reinterpret_cast<Handle>(picture_);
  const Size size = GetHandleSize(picture);
  // The first 512 bytes stay zero, as the start that files have, and the picture follows.
  const OwnedHandle file(QRMemNewHandleClear(512 + size));
  std::copy_n(*picture, size, *Handle{file} + 512);
  OwnedInstance importer;
  ASSERT_EQ(OpenADefaultComponent('grip', 'PICT', importer.out()), noErr);
  const auto isValid = [&] {
    // Neither of the two answers, so a call that does not write one is noticed.
    std::uint8_t valid = 2;
    EXPECT_EQ(GraphicsImportValidate(importer, &valid), noErr);
    return valid;
  };
  EXPECT_EQ(isValid(), 0);  // no data yet
  ASSERT_EQ(GraphicsImportSetDataHandle(importer, file), noErr);
  EXPECT_EQ(isValid(), 1);
  // With an offset of 4 the head of the picture is no longer where it is looked for. A limit of
  // 520 is just 8 bytes beyond the start of the file, too few for a picture.
  const std::int64_t offset = 4, limit = 520;
  EXPECT_EQ(GraphicsImportSetDataReferenceOffsetAndLimit64(importer, &offset, nullptr), noErr);
  EXPECT_EQ(isValid(), 0);
  EXPECT_EQ(GraphicsImportSetDataReferenceOffsetAndLimit64(importer, nullptr, &limit), noErr);
  EXPECT_EQ(isValid(), 0);
  EXPECT_NE(GraphicsImportDraw(importer), noErr);
}

namespace {

constexpr int side = 3;

// An image of 3 by 3 pixels in which only the middle one is set. Fields: number, type, value.
std::string taggedFile(bool isLittle, std::uint32_t colors, std::uint32_t bits, std::uint32_t samples,
                       std::uint32_t alpha = 0) {
  // The order is: head of 8 bytes, count and fields, place of the next directory, rows, places of
  // the rows, palette. All places are worked out before anything is written. With 8 fields and one
  // byte a pixel the rows begin at 8 + 2 + 96 + 4 = 110, their places are at 119, and the end is
  // at 131.
  std::string bytes;
  const auto put = [&](std::uint32_t value, int size) {
    // Little files have the lowest byte first: 42 in two bytes is 2A 00 there and 00 2A in the
    // others.
    for (int i = 0; i < size; ++i) bytes += static_cast<char>(value >> 8 * (isLittle ? i : size - 1 - i));
  };
  // Rows are filled up to whole bytes: three pixels of 4 bits are 12 bits and take 2 bytes. The
  // count has room for a palette or an alpha field, not for both, so a caller may ask for one of
  // them.
  const std::uint32_t rowBytes = (side * bits * samples + 7) / 8, entries = colors == 3 || alpha ? 9 : 8;
  const std::uint32_t pixels = 8 + 2 + 12 * entries + 4, strips = pixels + side * rowBytes;
  const std::uint32_t palette = strips + side * 4;
  bytes = isLittle ? "II" : "MM";
  put(42, 2);
  put(8, 4);
  put(entries, 2);
  // A short value lies in the first two of the four bytes for it, in both byte orders, hence the
  // zeros after it and not before.
  const auto putShort = [&](std::uint32_t tag, std::uint32_t value) {
    put(tag, 2);
    put(3, 2);
    put(1, 4);
    put(value, 2);
    put(0, 2);
  };
  // For values that do not fit into the four bytes; these hold the place where the values are
  // instead.
  const auto putPlace = [&](std::uint32_t tag, std::uint32_t type, std::uint32_t count, std::uint32_t place) {
    put(tag, 2);
    put(type, 2);
    put(count, 4);
    put(place, 4);
  };
  // Fields must come in rising order of their numbers, and as many as were counted above.
  putShort(256, side);
  putShort(257, side);
  putShort(258, bits);
  putShort(259, 1);
  putShort(262, colors);
  putPlace(273, 4, side, strips);  // each row is a strip
  putShort(277, samples);
  putShort(278, 1);
  // Three tables one after the other, for red, green and blue, each with an entry for every value
  // a pixel can have.
  if (colors == 3) putPlace(320, 3, 3u << bits, palette);
  if (alpha) putShort(338, alpha);
  put(0, 4);
  std::string rows(side * rowBytes, '\0');
  // Sets all bits of the second pixel in the second row, its alpha included, while every other
  // pixel is zero throughout. With 4 bits these are bits 4 to 7 of that row, so its first byte
  // becomes 0F.
  for (std::uint32_t i = 0; i < bits * samples; ++i) {
    const std::uint32_t bit = bits * samples + i;
    rows[rowBytes + bit / 8] = static_cast<char>(rows[rowBytes + bit / 8] | 0x80 >> bit % 8);
  }
  bytes += rows;
  for (std::uint32_t i = 0; i < side; ++i) put(pixels + i * rowBytes, 4);
  // The last colour is blue, all others are red.
  for (std::uint32_t i = 0; colors == 3 && i < 3u << bits; ++i) {
    // The upper part of i tells the table and the lower one the colour. With 4 bits, entry 15 is
    // the red of the last colour and is 0, and entry 47 is its blue and is FFFF.
    const std::uint32_t color = i % (1u << bits), last = (1u << bits) - 1;
    put(i >> bits == 0 ? (color != last) * 0xFFFF : i >> bits == 2 ? (color == last) * 0xFFFF : 0, 2);
  }
  return bytes;
}

}  // namespace

TEST_F(PictureFiles, MayBeUncompressedImages) {
  constexpr RGBColor black{};
  // The values are those that field 262 has in the file, so their order matters.
  enum : std::uint32_t { zeroIsWhite, zeroIsBlack, direct, indexed };
  // The middle pixel has all its bits set and the corner none. An alpha of 0 means that the field
  // is left out, and then a fourth sample has no effect on what is seen: the corner is black
  // without the field and white with it.
  const struct {
    std::uint32_t colors, bits, samples;
    RGBColor middle, corner;
    std::uint32_t alpha = 0;
  } cases[] = {{zeroIsWhite, 1, 1, black, white},
               {zeroIsBlack, 1, 1, white, black},
               {zeroIsBlack, 4, 1, white, black},
               {zeroIsWhite, 8, 1, black, white},
               {direct, 8, 3, white, black},
               {direct, 8, 4, white, black},
               {indexed, 4, 1, blue, red},
               {indexed, 8, 1, blue, red},
               {zeroIsWhite, 16, 1, black, white},
               {direct, 16, 3, white, black},
               {zeroIsBlack, 2, 1, white, black},
               // Where nothing is seen it is white.
               {zeroIsWhite, 8, 2, black, white, 2},
               {direct, 8, 4, white, white, 1},
               {direct, 16, 4, white, white, 2}};
  for (const auto& each : cases) {
    for (const bool isLittle : {false, true}) {
      SCOPED_TRACE(testing::Message() << each.colors << " " << each.bits << " " << isLittle);
      const std::string bytes = taggedFile(isLittle, each.colors, each.bits, each.samples, each.alpha);
      Handle data = nullptr;
      ASSERT_EQ(QRMemPtrToHand(bytes.data(), &data, static_cast<Size>(bytes.size())), noErr);
      const OwnedHandle owned(data);
      OwnedInstance importer;
      ASSERT_EQ(OpenADefaultComponent('grip', 'TIFF', importer.out()), noErr);
      ASSERT_EQ(GraphicsImportSetDataHandle(importer, data), noErr);
      // Nine times the size, so each pixel becomes a square of 9. The middle one covers 9 to 17,
      // and 13 is its centre.
      constexpr Rect all{0, 0, 27, 27};
      constexpr std::int32_t ditherCopy = 0x100;
      EraseRect(&bounds);
      EXPECT_EQ(GraphicsImportSetBoundsRect(importer, &all), noErr);
      EXPECT_EQ(GraphicsImportSetGraphicsMode(importer, ditherCopy, nullptr), noErr);
      EXPECT_EQ(GraphicsImportDraw(importer), noErr);
      EXPECT_EQ(at(13, 13), each.middle);
      EXPECT_EQ(at(2, 2), each.corner);
      // The pixel to the right of the middle one, which shows whether bits have run over into it.
      EXPECT_EQ(at(24, 13), each.corner);
      // Whatever is missing, nothing is read beyond the end.
      for (Size size = static_cast<Size>(bytes.size()); size > 0; --size) {
        ASSERT_EQ(QRMemSetHandleSize(data, size - 1), noErr);
        GraphicsImportDraw(importer);
      }
    }
  }
}

// Fractions of 16 bits, which whole numbers look like, were shown as noise.
TEST_F(PictureFiles, AreRefusedWhenTheyHaveFractions) {
  constexpr std::uint32_t fractions = 3;
  // There is no parameter for the kind of numbers, so the value 3 is first written as an alpha
  // field, number 338 or 0152 in hexadecimal. Changing the number to 339 then makes it the field
  // that says the samples are fractions.
  std::string image = taggedFile(false, 1, 16, 1, fractions);
  // The lengths are given because the text has a zero byte in it. The two bytes after the number
  // are the type, so that a chance match elsewhere is less likely.
  const std::string alphaField("\x01\x52\0\3", 4), numbersField("\x01\x53\0\3", 4);
  ASSERT_NE(image.find(alphaField), image.npos);
  image.replace(image.find(alphaField), 4, numbersField);
  Handle data = nullptr;
  ASSERT_EQ(PtrToHand(image.data(), &data, static_cast<Size>(image.size())), noErr);
  const OwnedHandle owned(data);
  OwnedInstance importer;
  ASSERT_EQ(OpenADefaultComponent('grip', 'TIFF', importer.out()), noErr);
  ASSERT_EQ(GraphicsImportSetDataHandle(importer, data), noErr);
  EXPECT_NE(GraphicsImportDraw(importer), noErr);
}

// A few bytes can claim to be a picture for which hardly a machine has the memory.
TEST_F(PictureFiles, AreRefusedBeforeTheyTakeMuchMemory) {
  const std::string side("\x4E\x20", 2);  // 20,000
  // The file has 131 bytes, and the changes below make it claim 400 million pixels. At four bytes
  // each that would be 1.6 GB.
  std::string image = taggedFile(false, 1, 8, 1);
  // The first field begins at 10, after the head and the count, and its value 8 bytes later.
  constexpr std::size_t fieldSize = 12, firstValue = 18;
  // Width, height and rows in a strip, by their order in taggedFile.
  for (const std::size_t field : {0, 1, 7}) image.replace(firstValue + field * fieldSize, 2, side);
  // The count stands four bytes before the value. With a count of 1 the value is itself the place
  // of the strip, no longer that of a list.
  image.replace(firstValue + 5 * fieldSize - 4, 4, std::string("\0\0\0\1", 4));  // all rows in one strip
  const std::string path = scratchFolder() / "claims.tif";
  std::ofstream(path, std::ios::binary) << image;
  const auto [reference, type] = aliasOf(path);
  const auto mostMemory = [] {
    rusage used{};
    getrusage(RUSAGE_SELF, &used);
    // This is the highest use so far and does not fall again when memory is freed, so even a block
    // that was soon given back would show.
    return used.ru_maxrss;  // in KB
  };
  const auto before = mostMemory();
  Movie movie = nullptr;
  EXPECT_NE(NewMovieFromDataRef(&movie, 0, nullptr, reference, type), noErr);
  EXPECT_LT(mostMemory() - before, 500'000);
}

// Cameras store a photograph as it came, and say how they were held.
TEST_F(PictureFiles, StandUpright) {
  // Where the first pixel of three columns and two rows is seen.
  const struct {
    // The last four turn the image on its side, so it is 3 high and 2 wide.
    Rect natural;
    // Row before column: in the second case {0, 2} is the right end of the top row, as the image
    // is mirrored.
    Point first;
  } cases[] = {{{0, 0, 2, 3}, {0, 0}}, {{0, 0, 2, 3}, {0, 2}}, {{0, 0, 2, 3}, {1, 2}},
               {{0, 0, 2, 3}, {1, 0}}, {{0, 0, 3, 2}, {0, 0}}, {{0, 0, 3, 2}, {0, 1}},
               {{0, 0, 3, 2}, {2, 1}}, {{0, 0, 3, 2}, {2, 0}}};
  for (std::size_t i = 0; i < std::size(cases); ++i) {
    // Big-endian, with the directory at 8 and six fields. The \10 is octal for that 8.
    std::string bytes("MM\0*\0\0\0\10\0\6", 10);
    // The pixels are at 10 + 6 * 12 + 4 = 86. Field 274 says how the camera was held, from 1 to 8.
    const std::uint32_t fields[][2] = {{256, 3}, {257, 2},  {258, 8},
                                       {262, 1}, {273, 86}, {274, static_cast<std::uint32_t>(i + 1)}};
    for (const auto& [field, value] : fields) {
      // Twelve bytes: number, type, a count of four bytes written as 0 and 1, then the value and
      // two bytes to fill its place.
      const Big<std::uint16_t> entry[] = {static_cast<std::uint16_t>(field), 3, 0, 1,
                                          static_cast<std::uint16_t>(value), 0};
      bytes.append(reinterpret_cast<const char*>(entry), sizeof entry);
    }
    // Four bytes for no further directory, then six pixels, of which just the first is black. So
    // one black point tells where it went.
    bytes += std::string("\0\0\0\0\0\xFF\xFF\xFF\xFF\xFF", 10);
    OwnedHandle data;
    PtrToHand(bytes.data(), data.out(), static_cast<Size>(bytes.size()));
    OwnedInstance importer;
    ASSERT_EQ(OpenADefaultComponent('grip', 'TIFF', importer.out()), noErr);
    ASSERT_EQ(GraphicsImportSetDataHandle(importer, Handle{data}), noErr);
    Rect natural;
    EXPECT_EQ(GraphicsImportGetNaturalBounds(importer, &natural), noErr);
    EXPECT_EQ(natural, cases[i].natural) << i + 1;
    EraseRect(&bounds);
    EXPECT_EQ(GraphicsImportDraw(importer), noErr);
    EXPECT_EQ(at(cases[i].first.h, cases[i].first.v), RGBColor{}) << i + 1;
  }
}

TEST_F(PictureFiles, AreSavedWhereTheUserSays) {
  const std::string path = scratchFolder() / "frame.pict";
  const DataRef target = aliasOf(path);
  OwnedHandle settings;
  // Laid out as a file: the empty start, to which the picture is appended.
  OwnedHandle file(QRMemNewHandleClear(512));
  ASSERT_EQ(QRMemHandAndHand(reinterpret_cast<Handle>(picture_), file), noErr);
  OwnedInstance importer;
  ASSERT_EQ(OpenADefaultComponent('grip', 'PICT', importer.out()), noErr);
  ASSERT_EQ(GraphicsImportSetDataHandle(importer, Handle{file}), noErr);
  // A container without any settings must be accepted as well.
  ASSERT_EQ(KMNewAtomContainer(settings.out()), noErr);
  EXPECT_EQ(GraphicsImportSetExportSettingsFromAtomContainer(importer, Handle{settings}), noErr);
  const auto showDialog = [&] {
    return GraphicsImportDoExportImageFileToDataRefDialog(importer, target.handle, target.type, nullptr,
                                                          nullptr, nullptr, nullptr, nullptr);
  };
  // No input is scripted yet, so the dialog has to end by itself, as cancelled, and leave no file.
  EXPECT_EQ(showDialog(), userCanceledErr) << "nobody is there";
  EXPECT_FALSE(std::filesystem::exists(path));
  InputScript user;
  user.type(keyReturn, '\r');
  EXPECT_EQ(showDialog(), noErr);
  // The saved file has the start of 512 bytes too, like the data that the importer was given.
  EXPECT_EQ(std::filesystem::file_size(path), static_cast<std::uintmax_t>(GetHandleSize(file)));
}

TEST_F(PictureFiles, TakeThePlaceOfOthersOnlyWhenTheyAreWhole) {
  const std::string path = scratchFolder() / "frame.pict";
  // The same file, named in two ways, as each may be written by another path through the code.
  const DataRef references[] = {aliasOf(path), url("file://" + path)};
  for (const DataRef& reference : references) {
    const std::uintmax_t whole = 512u + GetHandleSize(reinterpret_cast<Handle>(picture_));
    int failures = 0;
    bool happened = true;
    // Lets the first disk operation of the export fail, then the second, and so on, until an
    // export is done before its turn comes.
    for (int n = 1; happened; ++n) {
      // Written anew each time, since the round before may have replaced it.
      std::ofstream(path) << "old";
      // The operations are counted from the start of the program, so those made up to now are
      // added.
      const std::size_t failing = diskOperations().size() + static_cast<std::size_t>(n);
      failDiskAt(DiskFailure::cutsShort, static_cast<int>(failing));
      const OSErr error = write(reference.handle, reference.type);
      happened = diskOperations().size() >= failing;
      // Turned off before the file is looked at, so that the failure cannot reach anything else.
      failDiskAt(DiskFailure::cutsShort, 0);
      failures += error != noErr;
      const std::uintmax_t size = std::filesystem::file_size(path);
      // The old file has 3 bytes and may stay only if an error was returned. The new one may be
      // there even with an error, when a step after its completion failed. A length between the
      // two would be a broken file.
      EXPECT_TRUE(size == whole || (error != noErr && size == 3)) << n << ": " << size;
    }
    // Without a single failure the rounds would have proved nothing.
    EXPECT_GT(failures, 0);
  }
}

TEST_F(PictureFiles, TakeNoPlaceButTheirOwn) {
  const auto save = [&](const std::string& path) {
    FSSpec file;
    OwnedHandle reference;
    OSType type = 0;
    const OSErr error = NativePathNameToFSSpec(path.c_str(), &file);
    // A file that does not exist yet is no error here, as the export is to make it.
    if (error != noErr && error != fnfErr) return error;
    EXPECT_EQ(KMNewDataReferenceFromFSSpec(&file, 0, reference.out(), &type), noErr);
    return write(reference, type);
  };
  const std::string old = scratchFolder() / "gr\xFC\xDF.pict";  // as older disks have names: no UTF-8
  // The first time the file is made, the second time it is replaced.
  for (int times = 0; times < 2; ++times) {
    EXPECT_EQ(save(old), noErr);
    EXPECT_TRUE(std::filesystem::exists(old));
  }
  // What follows needs the right to become another user.
  if (!ActingAs::isPossible()) return;
  const std::string kept = scratchFolder() / "kept.pict";
  std::ofstream(kept) << "old";
  // Everyone may change the folder, but nobody may write the file. A new file could thus be put in
  // its place by renaming, and the export has to refuse by the rights of the old one.
  EXPECT_EQ(chmod(scratchFolder().c_str(), 0777) + chmod(kept.c_str(), 0444), 0);
  const ActingAs other(4711, 4711);
  EXPECT_EQ(save(kept), permErr);
  // Still the three letters of before.
  EXPECT_EQ(std::filesystem::file_size(kept), 3u);
}
