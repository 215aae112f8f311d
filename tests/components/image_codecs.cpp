// The delivered codecs, through image sequences.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "host/components.h"
#include "host/grevel.h"
#include "host/memory.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/kinemo.h"

namespace {

constexpr std::int16_t width = 75, height = 37;  // neither fills the last cells
constexpr Rect bounds{0, 0, height, width};

// A picture in memory of the given format, with the same bounds for all formats. It owns its world
// and cannot be copied, so that it is disposed of once. The constructor clears it, because the
// pixels are compared later even where nothing was drawn.
class World {
 public:
  explicit World(std::int16_t format) {
    EXPECT_EQ(KMNewGWorld(&world_, static_cast<OSType>(format), &bounds, nullptr, nullptr, 0), noErr)
        << format;
    SetGWorld(world_, nullptr);
    EraseRect(&bounds);
  }
  ~World() { DisposeGWorld(world_); }
  World(const World&) = delete;
  World& operator=(const World&) = delete;

  PixMapHandle pixels() const { return GetPortPixMap(world_); }
  operator CGrafPtr() const { return world_; }
  // Fills what lies behind the last pixels of the rows.
  void fillBehindRows(std::uint8_t bits) const {
    const std::int32_t rowBytes = KMGetPixMapHandleRowBytes(pixels());
    // The depth comes from the pixel map and not from the format, as formats above 32 name grey
    // ones: 40 has 8 bits for each pixel.
    const int used = width * (*pixels())->pixelSize;
    auto* row = reinterpret_cast<std::uint8_t*>(GetPixBaseAddr(pixels()));
    for (int v = 0; v < height; ++v, row += rowBytes) {
      for (int bit = used; bit < 8 * rowBytes; ++bit) {
        // Goes bit by bit, because a row can end within a byte. At depth 1 the 75 pixels fill nine
        // bytes and three bits, so the first bit to change is in byte 9 with mask 0x10. The three
        // pixels before it stay as they are.
        const auto mask = static_cast<std::uint8_t>(0x80 >> bit % 8);
        row[bit / 8] = static_cast<std::uint8_t>((row[bit / 8] & ~mask) | (bits & mask));
      }
    }
  }
  // Areas of one colour, and some noise.
  void change(std::mt19937& random, int areas) {
    SetGWorld(world_, nullptr);
    const auto any = [&](int most) {
      return static_cast<std::int16_t>(random() % static_cast<unsigned>(most));
    };
    for (int i = 0; i < areas; ++i) {
      const RGBColor color{static_cast<std::uint16_t>(random()), static_cast<std::uint16_t>(random()),
                           static_cast<std::uint16_t>(random())};
      const std::int16_t top = any(height), left = any(width);
      // Even areas are single pixels, the noise; odd ones are squares with sides below four times
      // the number of areas, so below 48 for twelve and below 8 for two. A side of 0 paints
      // nothing, and what reaches over the edge is clipped.
      const std::int16_t side = i % 2 ? any(areas * 4) : std::int16_t{1};
      const Rect area{top, left, static_cast<std::int16_t>(top + side),
                      static_cast<std::int16_t>(left + side)};
      RGBForeColor(&color);
      PaintRect(&area);
    }
  }
  // Reads colours and not bytes, so that the same comparison works at every depth and ignores what
  // lies behind the rows.
  std::vector<RGBColor> colors() const {
    std::vector<RGBColor> all;
    for (std::int16_t v = 0; v < height; ++v) {
      for (std::int16_t h = 0; h < width; ++h) GetPixel(*pixels(), h, v, &all.emplace_back());
    }
    return all;
  }

 private:
  GWorldPtr world_ = nullptr;
};

// The parts have 16 bits and are subtracted as int, so a negative difference does not wrap around.
int largestDifference(const World& a, const World& b) {
  const std::vector<RGBColor> one = a.colors(), other = b.colors();
  int most = 0;
  for (std::size_t i = 0; i < one.size(); ++i) {
    for (const auto part : {&RGBColor::red, &RGBColor::green, &RGBColor::blue}) {
      most = std::max(most, std::abs(one[i].*part - other[i].*part));
    }
  }
  return most;
}

// One way of compressing and how far its result may be off. At quality 1024, which is lossless,
// nothing may change; the one row with 256 allows 8,500 of 65,535, about 13 percent for each part
// of a colour.
struct Case {
  OSType type;
  std::int16_t depth;
  std::uint32_t quality;
  int tolerance;  // of a colour
};
constexpr Case cases[] = {{'rle ', 1, 1024, 0},  {'rle ', 2, 1024, 0},    {'rle ', 4, 1024, 0},
                          {'rle ', 8, 1024, 0},  {'rle ', 16, 1024, 0},   {'rle ', 24, 1024, 0},
                          {'rle ', 32, 1024, 0}, {'rle ', 40, 1024, 0},   {'smc ', 1, 1024, 0},
                          {'smc ', 4, 1024, 0},  {'smc ', 8, 1024, 0},    {'smc ', 34, 1024, 0},
                          {'rpza', 16, 1024, 0}, {'rpza', 16, 256, 8500}, {'raw ', 1, 1024, 0},
                          {'raw ', 4, 1024, 0},  {'raw ', 8, 1024, 0},    {'raw ', 16, 1024, 0},
                          {'raw ', 24, 1024, 0}, {'raw ', 32, 1024, 0},   {'raw ', 40, 1024, 0}};
// Tells which types are asked for frames that hold only what has changed. The others get a
// temporal quality of 0, and their similarity has to stay 0.
constexpr bool hasDifferences(const Case& one) { return one.type != 'rpza' && one.type != 'raw '; }

// Compresses the frames of a picture that changes, and shows them again in another world.
class Film {
 public:
  // There is no world of 24 bits here: that depth is given to the codec, while both pictures have
  // 32.
  explicit Film(const Case& format)
      : format_(format),
        original_(format.depth == 24 ? std::int16_t{32} : format.depth),
        copy_(format.depth == 24 ? std::int16_t{32} : format.depth) {
    EXPECT_EQ(CompressSequenceBegin(&writer_, original_.pixels(), nullptr, nullptr, nullptr, format.depth,
                                    format.type, anyCodec, format.quality, hasDifferences(format) ? 1024 : 0,
                                    100, nullptr, frameBecomesPrevious, description_),
              noErr);
    std::int32_t most = 0;
    OwnedInstance compressor;
    EXPECT_EQ(OpenADefaultComponent('imco', format.type, compressor.out()), noErr);
    // Asks once for the largest size a frame can have, so that the buffer holds every later one
    // without growing.
    EXPECT_EQ(ImageCodecGetMaxCompressionSize(compressor, original_.pixels(), &bounds, format.depth,
                                              format.quality, &most),
              noErr);
    data_.resize(static_cast<std::size_t>(most));
  }
  ~Film() {
    CDSequenceEnd(writer_);
    CDSequenceEnd(reader_);
    DisposeHandle(reinterpret_cast<Handle>(description_));
  }

  OSErr compress() {
    // The size is 0 only before the first frame. That one gets twelve areas, and each later one
    // gets two on top of the picture that is there.
    original_.change(random_, size_ ? 2 : 12);  // later frames are much like the first one
    return CompressSequenceFrame(writer_, original_.pixels(), nullptr, frameBecomesPrevious, data_.data(),
                                 &size_, &similarity_, nullptr);
  }
  // The same picture again.
  OSErr compressAgain(std::uint8_t bitsBehindRows) {
    original_.fillBehindRows(bitsBehindRows);
    // A key frame does not build on the one before. Two of them from the same picture can
    // therefore be compared byte by byte.
    return CompressSequenceFrame(writer_, original_.pixels(), nullptr, frameIsKeyFrame, data_.data(), &size_,
                                 &similarity_, nullptr);
  }
  OSErr show(const void* data, std::int32_t size) {
    // The reader begins with the first frame that is shown, whether that frame is good or damaged.
    // Until then reader() is NULL, so a test that needs it has to show something first.
    if (!reader_) {
      EXPECT_EQ(DecompressSequenceBegin(&reader_, description_, copy_, nullptr, nullptr, nullptr, 0, nullptr,
                                        0, 0x200, anyCodec),
                noErr);
    }
    return DecompressSequenceFrameS(reader_, data, size, 0, nullptr, nullptr);
  }
  OSErr show() { return show(data_.data(), size_); }
  int difference() const { return largestDifference(original_, copy_); }

  ICMSequence writer() const { return writer_; }
  ICMSequence reader() const { return reader_; }
  std::string frame() const { return {data_.data(), static_cast<std::size_t>(size_)}; }
  int similarity() const { return similarity_; }

 private:
  const Case format_;
  World original_, copy_;
  // A fixed seed gives the same pictures in each run, so a failure can be repeated.
  std::mt19937 random_{7};
  // The handle exists before the body of the constructor runs, where the description is filled in.
  ImageDescriptionHandle description_ = reinterpret_cast<ImageDescriptionHandle>(NewHandle(0));
  ICMSequence writer_ = nullptr, reader_ = nullptr;
  std::vector<char> data_;
  std::int32_t size_ = 0;
  std::uint8_t similarity_ = 0;
};

TEST(ImageCodecs, ShowWhatWasCompressed) {
  for (const Case& one : cases) {
    Film film(one);
    for (int frame = 0; frame < 4; ++frame) {
      ASSERT_EQ(film.compress(), noErr) << one.depth;
      ASSERT_EQ(film.show(), noErr) << one.depth;
      EXPECT_LE(film.difference(), one.tolerance)
          << std::string(1, static_cast<char>(one.type >> 24)) << one.depth << " " << frame;
      // The first frame has nothing to be similar to. Later ones must report some similarity if
      // differences were asked for, and none otherwise.
      EXPECT_EQ(film.similarity() > 0, frame > 0 && hasDifferences(one)) << one.depth;
    }
  }
}

// What was in the memory before would leave the program with the film.
TEST(ImageCodecs, KeepNothingFromBehindTheRows) {
  for (const Case& one : cases) {
    // Leaves out 16, 24 and 32, but keeps the grey formats 34 and 40.
    if (one.depth > 8 && one.depth <= 32) continue;
    Film film(one);
    ASSERT_EQ(film.compress(), noErr);
    // Both frames show the picture that compress has drawn and differ only in the bits behind the
    // rows. If one of those bits got into the data, the two would not be equal.
    ASSERT_EQ(film.compressAgain(0), noErr);
    const std::string clean = film.frame();
    ASSERT_EQ(film.compressAgain(0xFF), noErr);
    EXPECT_EQ(film.frame(), clean) << std::string(1, static_cast<char>(one.type >> 24)) << one.depth;
  }
}

TEST(ImageCodecs, RefuseDamagedFrames) {
  std::mt19937 random(3);
  for (const Case& one : cases) {
    Film film(one);
    ASSERT_EQ(film.compress(), noErr);
    const std::string whole = film.frame();
    EXPECT_EQ(film.show("other data of the same type", 27), damagedFrame);
    EXPECT_EQ(film.show(whole.data(), static_cast<std::int32_t>(whole.size() / 2)), damagedFrame);
    for (int i = 0; i < 100; ++i) {
      // Each round damages one byte of the good frame. It may hit a mere colour, so noErr is
      // allowed as well; what counts is that no other error comes and nothing breaks.
      std::string damaged = whole;
      damaged[random() % damaged.size()] = static_cast<char>(random());
      const OSErr answer = film.show(damaged.data(), static_cast<std::int32_t>(damaged.size()));
      EXPECT_TRUE(answer == noErr || answer == damagedFrame) << answer;
    }
    // The undamaged first frame must put the picture right again, whatever the damaged ones have
    // left in the copy.
    EXPECT_EQ(film.show(), noErr);
    EXPECT_LE(film.difference(), one.tolerance);
  }
}

TEST(ImageCodecs, WriteAndReadInPieces) {
  struct Pieces {
    std::string written;
    std::size_t read = 0;
    char buffer[4096];
  } pieces;
  const auto flush = [](Word data, Word size, Word refCon) -> ComponentResult {
    refCon.to<Pieces*>()->written.append(data.to<const char*>(), size.to<std::size_t>());
    return noErr;
  };
  // Loads each piece anew, always to the start of the buffer.
  const auto load = [](Word place, Word size, Word refCon) -> ComponentResult {
    Pieces& all = *refCon.to<Pieces*>();
    const std::size_t count = size.to<std::size_t>();
    // Refuses what does not fit into the buffer or goes beyond what was written. As read grows
    // only after this check, the subtraction cannot fall below zero.
    if (count > sizeof all.buffer || count > all.written.size() - all.read) return paramErr;
    std::memcpy(all.buffer, all.written.data() + all.read, count);
    all.read += count;
    *place.to<const char**>() = all.buffer;
    return noErr;
  };
  for (const OSType type : {OSType{'rle '}, OSType{'raw '}}) {
    pieces = {};
    Film film({type, 32, 1024, 0});
    const ICMFlushProcRecord flushing{flush, &pieces};
    EXPECT_EQ(SetCSequenceFlushProc(film.writer(), &flushing, 100), noErr);
    ASSERT_EQ(film.compress(), noErr);
    // A raw frame has at least 75 x 37 x 4 = 11,100 bytes, so it cannot fit into the buffer of
    // 4,096 and has to be loaded in several pieces.
    ASSERT_GT(pieces.written.size(), type == 'raw ' ? sizeof pieces.buffer : 500);
    EXPECT_EQ(film.show(pieces.written.data(), 10), damagedFrame);  // begins the sequence
    const ICMDataProcRecord loading{load, &pieces};
    // Whoever loads a frame in pieces need not know how large it is.
    for (const std::size_t size : {pieces.written.size(), std::size_t{0}}) {
      // Each round loads the frame from its beginning, so the place is set back and the procedure
      // is set anew.
      pieces.read = 0;
      EXPECT_EQ(SetDSequenceDataProc(film.reader(), &loading, sizeof pieces.buffer), noErr);
      ASSERT_EQ(film.show(pieces.buffer, static_cast<std::int32_t>(size)), noErr);
      EXPECT_EQ(film.difference(), 0);
    }
    // Takes the procedure away, so that the next frame goes into the film's own buffer as a whole.
    EXPECT_EQ(SetCSequenceFlushProc(film.writer(), nullptr, 0), noErr);
    EXPECT_EQ(film.compress(), noErr) << "without a limit again";
  }
}

}  // namespace
