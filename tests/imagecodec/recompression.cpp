// Pictures whose images are compressed once more.
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "host/files.h"
#include "host/memory.h"
#include "host/testing/memory.h"
#include "kinemo/kinemo.h"
#include "recorded_picture.h"
#include "tests/support/host_folder.h"
#include "tests/support/other_user.h"
#include "tests/support/saving.h"

namespace {

constexpr Rect bounds{0, 0, 40, 60};

Size sizeOf(PicHandle picture) { return GetHandleSize(reinterpret_cast<Handle>(picture)); }

// How many images there are of each kind: the opcodes, as far as the bytes of small pictures tell.
bool hasCodec(PicHandle picture, const char* type) {
  const auto handle = reinterpret_cast<Handle>(picture);
  const std::string_view bytes(*handle, static_cast<std::size_t>(GetHandleSize(handle)));
  return bytes.find(type) != std::string_view::npos;
}

// Records one picture with several kinds of drawing and compares pictures by drawing them. canvas_
// is the port recorded in; image_ supplies the pixels.
class Recompression : public ::testing::Test {
 protected:
  // Pixels, a line, and a bitmap in colours of the port.
  PicHandle record() const {
    // Recording follows the current port, and worlds made since may have changed it, so canvas_ is
    // set first.
    SetGWorld(canvas_, nullptr);
    const PicHandle picture = OpenPicture(&bounds);
    ClipRect(&bounds);
    constexpr Rect left{0, 0, 40, 30};
    // Only the left 30 of 60 columns hold pixels; the line and the bitmap lie to the right of
    // them.
    CopyBits(*image_.pixels(), *canvas_.pixels(), &left, &left, copyMode, nullptr);
    const RGBColor green{0, 0xFFFF, 0}, black{};
    // Green goes into the picture ahead of the bitmap, whose set bits take the foreground colour;
    // a copy that lost or reordered this would draw other pixels.
    RGBForeColor(&green);
    const std::uint8_t stripes[] = {0xF0, 0x00, 0x0F, 0x00};
    BitMap bits{const_cast<Ptr>(reinterpret_cast<const char*>(stripes)), 2, {0, 0, 2, 8}};
    constexpr Rect right{0, 40, 20, 56};
    CopyBits(&bits, *canvas_.pixels(), &bits.bounds, &right, copyMode, nullptr);
    MoveTo(32, 30);
    LineTo(58, 35);
    RGBForeColor(&black);
    ClosePicture();
    return picture;
  }
  // The number of pixels in which two pictures differ.
  int differences(PicHandle a, PicHandle b) const {
    // DrawPicture takes no port and draws in the current one, so each picture has to be drawn
    // right after its own world is made and before the next is.
    const PaintedWorld one(bounds, 32, false);
    DrawPicture(a, &bounds);
    EXPECT_EQ(GVError(), noErr);
    const PaintedWorld other(bounds, 32, false);
    DrawPicture(b, &bounds);
    EXPECT_EQ(GVError(), noErr);
    int count = 0;
    for (int v = 0; v < bounds.bottom; ++v) {
      for (int h = 0; h < bounds.right; ++h) count += !(one.at(h, v) == other.at(h, v));
    }
    return count;
  }
  PicHandle empty() const { return reinterpret_cast<PicHandle>(QRMemNewHandle(0)); }

  const PaintedWorld canvas_{bounds, 32, false}, image_{bounds};
};

// Creates the file and leaves it open; the caller closes the reference. The picture starts at byte
// 512, behind a header of zeros, and a null picture gives the header alone.
std::int16_t openFile(const std::filesystem::path& path, PicHandle picture) {
  FSSpec file;
  NativePathNameToFSSpec(path.c_str(), &file);
  EXPECT_EQ(FSpCreate(&file, 'test', 'PICT', 0), noErr);
  std::int16_t reference = 0;
  EXPECT_EQ(FSpOpenDF(&file, openForReadingAndWriting, &reference), noErr);
  const std::string zeros(512, '\0');
  Size actual = 0;
  FSWriteFork(reference, fromStart, 0, 512, zeros.data(), &actual);
  if (picture) FSWriteFork(reference, fromStart, 512, sizeOf(picture), *picture, &actual);
  return reference;
}
// Reads what follows the 512 bytes of header. The fork must have at least these, or the size
// computed here would be negative.
OwnedHandle readFile(std::int16_t reference) {
  std::int64_t size = 0;
  FSGetForkSize(reference, &size);
  OwnedHandle bytes(QRMemNewHandle(static_cast<Size>(size - 512)));
  Size actual = 0;
  FSReadFork(reference, fromStart, 512, static_cast<Size>(size - 512), *Handle{bytes}, &actual);
  return bytes;
}
// All names in one string, so that comparing it before and after a call shows a file left behind
// or lost.
std::string filesIn(const std::filesystem::path& folder) {
  std::string names;
  for (const auto& entry : std::filesystem::directory_iterator(folder))
    names += entry.path().filename().string() + " ";
  return names;
}

}  // namespace

TEST_F(Recompression, ShowsTheSameInOtherForms) {
  const PicHandle original = record();
  const PicHandle compressed = empty(), again = empty(), plain = empty();
  ASSERT_EQ(CompressPicture(original, compressed, 1024, 'rle '), noErr);
  EXPECT_TRUE(hasCodec(compressed, "rle "));
  EXPECT_EQ((*compressed)->frame.right, 60);
  EXPECT_EQ(differences(original, compressed), 0);
  // What is compressed already is compressed by the other codec.
  ASSERT_EQ(FCompressPicture(compressed, again, 16, nullptr, 1024, ditherAsRecorded, true, nullptr, 'rpza',
                             anyCodec),
            noErr);
  EXPECT_TRUE(hasCodec(again, "rpza"));
  EXPECT_FALSE(hasCodec(again, "rle "));
  // With codec type 0 the images come out uncompressed, which is why no 'rle ' may be found.
  ASSERT_EQ(CompressPicture(compressed, plain, 0, 0), noErr);
  EXPECT_FALSE(hasCodec(plain, "rle "));
  EXPECT_EQ(differences(original, plain), 0);
  // A picture may take its own place; it stays as it was when that fails.
  ASSERT_EQ(CompressPicture(plain, plain, 1024, 'rle '), noErr);
  EXPECT_EQ(differences(original, plain), 0);
  const Size size = sizeOf(plain);
  // Two failures of different kinds, an unusable codec type and the depth 41, have to leave size
  // and contents of a picture that is source and destination at once.
  EXPECT_EQ(CompressPicture(plain, plain, 1024, 'none'), noCodec);
  EXPECT_EQ(FCompressPicture(plain, plain, 41, nullptr, 1024, 0, false, nullptr, 'rle ', anyCodec), paramErr);
  EXPECT_EQ(sizeOf(plain), size);
  EXPECT_EQ(differences(original, plain), 0);
  for (const PicHandle picture : {original, compressed, again, plain}) KillPicture(picture);
}

// All that it would have of such an image is the text which stands for it.
TEST_F(Recompression, LeavesAPictureWhoseCodecIsMissing) {
  const PicHandle original = record(), compressed = empty();
  ASSERT_EQ(CompressPicture(original, compressed, 1024, 'rle '), noErr);
  const auto bytes = reinterpret_cast<Handle>(compressed);
  const std::string codec = "rle ";
  // Each 'rle ' is replaced by four other bytes, so all offsets in the picture hold. The search
  // goes on from the same place, where it no longer matches.
  for (char *end = *bytes + sizeOf(compressed), *at = *bytes;
       (at = std::search(at, end, codec.begin(), codec.end())) != end;) {
    std::copy_n("gone", 4, at);
  }
  const std::string before(*bytes, static_cast<std::size_t>(sizeOf(compressed)));
  EXPECT_EQ(CompressPicture(compressed, compressed, 1024, 'rpza'), noCodec);
  // *bytes is read anew, since the block of a handle may have moved during the call.
  EXPECT_EQ(std::string(*bytes, static_cast<std::size_t>(sizeOf(compressed))), before);
  EXPECT_EQ(kmDoDrawPictureFile(compressed, 0, &bounds, ditherAsRecorded, nullptr, nullptr), noCodec);
  for (const PicHandle picture : {original, compressed}) KillPicture(picture);
}

TEST_F(Recompression, GoesFromFileToFile) {
  const PicHandle original = record();
  const std::filesystem::path folder = scratchFolder() / "pictures";
  std::filesystem::create_directories(folder);
  const std::int16_t source = openFile(folder / "source.pict", original),
                     other = openFile(folder / "x", nullptr);
  const std::string before = filesIn(folder);
  ASSERT_EQ(CompressPictureFile(source, other, 1024, 'rle '), noErr);
  const OwnedHandle made = readFile(other);
  EXPECT_EQ(differences(original, reinterpret_cast<PicHandle>(Handle{made})), 0);
  EXPECT_TRUE(hasCodec(reinterpret_cast<PicHandle>(Handle{made}), "rle "));
  // Onto itself.
  ASSERT_EQ(CompressPictureFile(source, source, 1024, 'rle '), noErr);
  const OwnedHandle itself = readFile(source);
  EXPECT_EQ(differences(original, reinterpret_cast<PicHandle>(Handle{itself})), 0);
  EXPECT_EQ(filesIn(folder), before);
  // A client that says stop leaves the file as it was.
  const ICMProgressProcRecord stop{[](Word, Word, Word) -> ComponentResult { return codecAborted; }, 0};
  EXPECT_EQ(FCompressPictureFile(source, source, 41, nullptr, 1024, 0, false, &stop, 'rle ', anyCodec),
            paramErr);
  const OwnedHandle after = readFile(source);
  EXPECT_EQ(QRMemGetHandleSize(after), QRMemGetHandleSize(itself));
  EXPECT_EQ(filesIn(folder), before);
  FSCloseFork(source);
  FSCloseFork(other);
  KillPicture(original);
}

// Runs the compression with a failure of memory at 1, 4, 7 and so on, until one run ends without
// the failure having happened. After each run the result is complete or still empty, and port,
// device and number of handles are as before.
TEST_F(Recompression, LeavesEverythingAsItWasWhenMemoryIsShort) {
  const PicHandle original = record(), result = empty();
  CGrafPtr port, portAfter;
  GDHandle device, deviceAfter;
  SetGWorld(canvas_, nullptr);
  GetGWorld(&port, &device);
  const std::ptrdiff_t handles = HandlesInUse();
  bool happened = true;
  for (int n = 1; happened; n += 3) {
    OSErr error;
    {
      const MemoryFailure failure(n);
      error = CompressPicture(original, result, 1024, 'rle ');
      happened = failure.happened();
    }
    EXPECT_TRUE(error == noErr || sizeOf(result) == 0) << n;
    GetGWorld(&portAfter, &deviceAfter);
    EXPECT_EQ(portAfter, port) << n;
    EXPECT_EQ(deviceAfter, device) << n;
    EXPECT_EQ(HandlesInUse(), handles) << n;
    if (error == noErr) {
      EXPECT_EQ(differences(original, result), 0) << n;
      // Back to the state the next round starts from: an empty result, and the port that
      // differences changed by drawing in worlds of its own.
      QRMemSetHandleSize(reinterpret_cast<Handle>(result), 0);
      SetGWorld(canvas_, nullptr);
    }
  }
  KillPicture(original);
  KillPicture(result);
}

// An image whose data is larger than the buffer that is always there goes through a file of its own.
TEST_F(Recompression, NeedsNoMemoryForAllOfAnImageOnItsWayToAFile) {
  // 160 by 150 pixels at 4 bytes each are 96000 bytes of image data.
  constexpr Rect page{0, 0, 150, 160};
  const PaintedWorld large(page);
  const Recorded original(
      [&] { StdPix(*large.pixels(), &page, nullptr, copyMode, nullptr, nullptr, nullptr, 0); }, page);
  const std::filesystem::path folder = scratchFolder() / "pictures";
  std::filesystem::create_directories(folder);
  const std::int16_t source = openFile(folder / "source", original),
                     made = openFile(folder / "made", nullptr);
  const std::string files = filesIn(folder);
  const auto compress = [&] {
    return FCompressPictureFile(source, made, 0, nullptr, 1024, ditherAsRecorded, true, nullptr, 'raw ',
                                anyCodec);
  };
  ASSERT_EQ(compress(), noErr);  // loads the codecs
  // Counted after the first run, or what the loaded codecs keep would look like a leak.
  const std::ptrdiff_t handles = HandlesInUse();
  int madeAllTheSame = 0;
  bool happened = true;
  for (int n = 1; happened; ++n) {
    OSErr error;
    // Cut back to the header, so that a picture from an earlier round cannot pass for the result
    // of this one.
    FSSetForkSize(made, fromStart, 512);
    {
      const MemoryFailure failure(n);
      error = compress();
      happened = failure.happened();
    }
    EXPECT_EQ(filesIn(folder), files) << n;
    EXPECT_EQ(HandlesInUse(), handles) << n;
    const OwnedHandle bytes = readFile(made);
    if (error != noErr) {
      EXPECT_EQ(QRMemGetHandleSize(bytes), 0) << n;
      continue;
    }
    // happened is added as 0 or 1: counted are the runs in which memory failed and the picture was
    // made nevertheless.
    madeAllTheSame += happened;
    const PaintedWorld result(page, 32, false);
    DrawPicture(reinterpret_cast<PicHandle>(Handle{bytes}), &page);
    // The leading :: is needed because the fixture has a differences of its own, which hides the
    // one for worlds.
    EXPECT_EQ(::differences(large, result, page), 0) << n;
  }
  EXPECT_GT(madeAllTheSame, 1);
  FSCloseFork(source);
  FSCloseFork(made);
}

namespace {

// A file that cannot be opened gives an empty string, which matches no picture.
std::string bytesOf(const std::filesystem::path& path) {
  std::ifstream in(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(in), {}};
}
constexpr Rect page{0, 0, 4, 6};
void makePicture(const std::filesystem::path& path) {
  const PaintedWorld image(page);
  const Recorded picture(
      [&] { StdPix(*image.pixels(), &page, nullptr, copyMode, nullptr, nullptr, nullptr, 0); }, page);
  FSCloseFork(openFile(path, picture));
}
// Source and destination are one open reference. Errors are returned for the caller to judge, and
// the file is closed whether the compression worked or not.
OSErr compressOntoItself(const std::filesystem::path& path) {
  FSSpec file;
  std::int16_t reference = 0;
  OSErr error = NativePathNameToFSSpec(path.c_str(), &file);
  if (error == noErr) error = FSpOpenDF(&file, openForReadingAndWriting, &reference);
  if (error != noErr) return error;
  error = CompressPictureFile(reference, reference, 1024, 'rle ');
  FSCloseFork(reference);
  return error;
}

}  // namespace

// While the new picture is copied into the file, it also lies beside it.
TEST(RecompressionOntoItself, LeavesTheOldPictureOrTheNewOne) {
  // model is compressed apart from file, to learn the exact bytes of the old and of the new
  // picture.
  const std::filesystem::path file = savingFolder() / "picture", model = scratchFolder() / "model";
  makePicture(model);
  const std::string old = bytesOf(model);
  ASSERT_EQ(compressOntoItself(model), noErr);
  const std::string compressed = bytesOf(model);

  // A file cut short or half overwritten matches neither of the two.
  const auto isWhole = [&](const std::filesystem::path& path) {
    const std::string bytes = bytesOf(path);
    return bytes == old || bytes == compressed;
  };
  // The file, or what somebody finds beside it who cannot open it.
  const auto find = [&] {
    if (isWhole(file)) return file;
    for (const auto& entry : std::filesystem::directory_iterator(savingFolder())) {
      if (entry.is_regular_file() && isWhole(entry.path())) return entry.path();
    }
    return std::filesystem::path();
  };
  expectNothingIsLost({[&] { makePicture(file); },
                       [&] {
                         // If only the neighbour is whole, it is moved into the file's place
                         // before the next attempt.
                         const std::filesystem::path found = find();
                         if (found != file) std::filesystem::rename(found, file);
                         return compressOntoItself(file);
                       },
                       [&]() -> std::string {
                         // The outcome in a word: "old", "new", or nothing when no whole picture
                         // is left.
                         const std::filesystem::path found = find();
                         return found.empty() ? "" : bytesOf(found) == old ? "old" : "new";
                       }});
}

// There it cannot lie beside the file.
TEST(RecompressionOntoItself, WorksInAFolderWhereNobodyMayWrite) {
  if (!ActingAs::isPossible()) GTEST_SKIP();
  namespace fs = std::filesystem;
  const fs::path folder = scratchFolder() / "closed", file = folder / "picture",
                 model = scratchFolder() / "model", home = scratchFolder() / "home";
  fs::create_directory(folder);
  for (const fs::path& path : {file, model}) makePicture(path);
  ASSERT_EQ(compressOntoItself(model), noErr);  // loads the codecs, too
  // The file may be written by everybody, but 0555 gives nobody leave to create or rename anything
  // in its folder.
  fs::permissions(file, fs::perms(0666));
  fs::permissions(folder, fs::perms(0555));
  // home is not made here and has to exist: permissions throws when the path does not.
  fs::permissions(home, fs::perms(0777));
  fs::permissions(scratchFolder(), fs::perms(0755));
  {
    // The change of user lasts for this block; the checks below read the files as the first user
    // again.
    const ActingAs somebody(4711, 4711);
    EXPECT_EQ(compressOntoItself(file), noErr);
  }
  EXPECT_EQ(bytesOf(file), bytesOf(model));
  // is_empty throws for a missing path, so .cache has to be there by now, with nothing left in it.
  EXPECT_TRUE(fs::is_empty(home / ".cache"));
}
