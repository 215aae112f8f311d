// Another program writes pictures as bare pixels, and reads what we made of them.
#include <gtest/gtest.h>

#include "kinemo/kinemo.h"
#include "picture_parts.h"
#include "tests/editing/files.h"
#include "tests/support/ffmpeg.h"

namespace {

constexpr int height = 60;
const std::string flags = "flags=neighbor+accurate_rnd+full_chroma_int+full_chroma_inp+bitexact";

// Of 16 pixels each. Programs differ in where colours change that pixels share, so the edges do not count.
const std::string blocks =
    "r='mod(floor(X/16)*40,256)':g='mod(floor(Y/16)*70,256)':b='mod(floor(X/16)*90+floor(Y/16)*50,256)'";
bool isWithinBlock(std::size_t pixel, int width) {
  const auto isInside = [](std::size_t place) { return place % 16 >= 4 && place % 16 < 12; };
  const auto columns = static_cast<std::size_t>(width);
  return isInside(pixel % columns) && isInside(pixel / columns);
}

struct RawFormat {
  OSType format;
  const char* name;
  std::vector<int> bytes;  // of two pixels in each plane
  bool isWhole;            // also where a row ends within them
} const formats[] = {{'2vuy', "uyvy422", {4}, true},
                     {'y420', "yuv420p", {2, 1, 1}, true},
                     {'BGRA', "bgra", {8}, false},
                     {'b48r', "rgb48be", {12}, false}};

// Calls `step` for the bytes of each row, which follow each other in a file.
template <typename Step>
void forRows(const PlainImage& image, const RawFormat& format, Step step) {
  const VIPixelBufferRef buffer = image.buffer();
  const bool isPlanar = VIPixelBufferIsPlanar(buffer);
  for (std::size_t i = 0; i < format.bytes.size(); ++i) {
    auto* row = static_cast<char*>(isPlanar ? VIPixelBufferGetBaseAddressOfPlane(buffer, i)
                                            : VIPixelBufferGetBaseAddress(buffer));
    const std::size_t rowBytes =
        isPlanar ? VIPixelBufferGetBytesPerRowOfPlane(buffer, i) : VIPixelBufferGetBytesPerRow(buffer);
    // Pixels that share a number lie there as a whole.
    const int pixels = format.isWhole && (i > 0 || !isPlanar) ? (image.width() + 1) / 2 * 2 : image.width();
    for (int v = 0; v < (i == 0 ? height : height / 2); ++v, row += rowBytes) {
      step(row, static_cast<std::size_t>(pixels * format.bytes[i] / 2));
    }
  }
}

std::string nameOf(const RawFormat& from, const RawFormat& to) {
  return std::string(from.name) + "-to-" + to.name;
}
std::string size(int width) { return std::to_string(width) + "x" + std::to_string(height); }

// One call for all files, since starting the program takes longer than its work.
bool writePictures(int width) {
  std::string command = "-f lavfi -i \"nullsrc=s=" + size(width) + ",format=gbrp,geq=" + blocks + "\"";
  for (const RawFormat& each : formats) {
    command += " -frames:v 1 -vf scale=" + flags + ",format=" + each.name + " -f rawvideo " + each.name;
  }
  return ffmpeg(command);
}
// Each file "x-to-y", whose pixels are y's, becomes "x-to-y.bgra".
bool readPictures(int width) {
  std::string inputs, outputs;
  int count = 0;
  for (const RawFormat& from : formats) {
    for (const RawFormat& to : formats) {
      const std::string name = nameOf(from, to);
      inputs += " -f rawvideo -pix_fmt " + std::string(to.name) + " -s " + size(width) + " -i " + name;
      outputs += " -map " + std::to_string(count++) + " -vf scale=" + flags + ",format=bgra -f rawvideo " +
                 name + ".bgra";
    }
  }
  return ffmpeg(inputs + outputs);
}

void transfer(const RawFormat& from, const RawFormat& to, int width) {
  const PlainImage source(from.format, width, height), destination(to.format, width, height);
  const std::string pixels = read(from.name);
  std::size_t at = 0;
  forRows(source, from, [&](char* row, std::size_t bytes) { at += pixels.copy(row, bytes, at); });
  ASSERT_EQ(at, pixels.size());
  ASSERT_EQ(icmTestCopyFromPixelBufferToPixelBuffer(source.buffer(), destination.buffer(), 0, 0), noErr);
  std::string made;
  forRows(destination, to, [&](const char* row, std::size_t bytes) { made.append(row, bytes); });
  write(nameOf(from, to).c_str(), made);
}

int worstDifference(const std::string& one, const std::string& other, int width) {
  int worst = 0;
  for (std::size_t i = 0; i < one.size(); ++i) {
    if (isWithinBlock(i / 4, width)) worst = std::max(worst, std::abs((one[i] & 0xFF) - (other[i] & 0xFF)));
  }
  return worst;
}

}  // namespace

TEST(PixelsFromElsewhere, AreTheSameAfterEachTransfer) {
  if (!hasFFmpeg()) GTEST_SKIP();
  for (const int width : {853, 854}) {
    ASSERT_TRUE(writePictures(width));
    for (const RawFormat& from : formats) {
      for (const RawFormat& to : formats) transfer(from, to, width);
    }
    ASSERT_TRUE(readPictures(width));
    const std::string wanted = read("bgra");
    for (const RawFormat& from : formats) {
      for (const RawFormat& to : formats) {
        SCOPED_TRACE(nameOf(from, to) + ", " + std::to_string(width));
        const std::string got = read((nameOf(from, to) + ".bgra").c_str());
        ASSERT_EQ(got.size(), wanted.size());
        EXPECT_LE(worstDifference(got, wanted, width), 3);
      }
    }
  }
}
