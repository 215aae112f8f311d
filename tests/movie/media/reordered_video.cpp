// Video whose frames are stored in another order than they are shown in, and name those that they build on.
#include <set>

#include "kinemo/calls/image_codec.h"
#include "tests/movie/video.h"
#include "tests/support/described_image.h"

namespace {

// A frame is "which is shown: what it needs", in letters. A key frame needs nothing, and lets the decoder
// forget what came before the last key frame.
struct Decoder {
  std::set<char> older, known;
  int decoded = 0;
  OSErr decode(std::string_view frame) {
    ++decoded;
    if (frame.size() == 2) older = std::exchange(known, {});
    for (const char needed : frame.substr(2))
      if (!known.contains(needed) && !older.contains(needed)) return paramErr;
    known.insert(frame[0]);
    return noErr;
  }
} decoder;

RGBColor colorOf(char frame) {
  const auto level = static_cast<std::uint16_t>((frame - 'a' + 1) * 8 * 0x101);
  return {level, level, level};
}

OSErr prepare(Word, CodecDecompressParams* parameters) {
  parameters->capabilities->wantedPixelSize = 32;
  return noErr;
}
OSErr draw(Word, CodecDecompressParams* parameters) {
  const std::string_view frame(parameters->data, static_cast<std::size_t>(parameters->dataSize));
  if (const OSErr error = decoder.decode(frame)) return error;
  if (parameters->frameFlags & frameOnlyLeadsOn) return noErr;
  const RGBColor color = colorOf(frame[0]);
  RGBForeColor(&color);
  PaintRect(&parameters->destinationRect);
  return noErr;
}
constexpr ComponentOperation operations[] = {{ImageCodecPreDecompressSelector, receiveCall<prepare>},
                                             {ImageCodecBandDecompressSelector, receiveCall<draw>}};

constexpr TimeValue duration = 8;

// The frames in their stored order; "a" is the first one that is shown.
using Frames = std::vector<std::string>;

class Film {
 public:
  explicit Film(const Frames& frames) {
    decoder = {};
    const DescribedImage description(4, 4, 'refs', 24);
    EXPECT_EQ(BeginMediaEdits(track.media), noErr);
    TimeValue stored = 0;
    for (const std::string& frame : frames) {
      const TimeValue offset = (frame[0] - 'a') * duration - stored;
      const std::uint32_t flags = frame.size() == 2 ? 0u : std::uint32_t{sampleIsNotSync};
      EXPECT_EQ(AddMediaSample2(track.media, frame.data(), static_cast<Size>(frame.size()), duration, offset,
                                description, 1, flags, nullptr),
                noErr);
      stored += duration;
    }
    EXPECT_EQ(EndMediaEdits(track.media), noErr);
    EXPECT_EQ(InsertMediaIntoTrack(track, 0, 0, stored, 0x10000), noErr);
  }

  // What is seen at the time of a frame; '?' when that is nothing.
  char seenAt(char frame) {
    SetMovieTimeValue(movie, (frame - 'a') * duration + duration / 2);
    MoviesTask(movie, 0);
    const RGBColor color = pixel(movie.port);
    for (char each = 'a'; each <= 'z'; ++each)
      if (colorOf(each) == color) return each;
    return '?';
  }
  std::string seenAt(std::string_view frames) {
    std::string seen;
    for (const char frame : frames) seen += seenAt(frame);
    return seen;
  }

  const PictureMovie movie;
  const MemoryTrack track{movie, 'vide', {0, 0, 4, 4}};
};

// Groups that stand alone, and groups whose first pictures need the one before.
const Frames closed{"a:", "d:a", "b:ad", "c:ad", "g:d", "e:dg", "f:dg", "h:", "k:h", "i:hk", "j:hk"};
const Frames open{"a:",  "d:a",  "b:ad", "c:ad", "g:",   "e:dg", "f:dg",
                  "j:g", "h:gj", "i:gj", "m:",   "k:jm", "l:jm"};

}  // namespace

TEST(ReorderedVideo, DecodesWhatAPictureNeedsAndNothingTwice) {
  RegisterComponent({{'imdc', 'refs', 'test', 0, 0}, 1, "References", operations, {}});
  const struct {
    const Frames& frames;
    const char* asked;
    int mostDecoded;
  } cases[] = {
      {closed, "abcdefghijk", 11},
      {open, "abcdefghijklm", 13},
      {open, "acegikm", 12},
      {open, "jhg", 4},
      {open, "ik", 6},
      {closed, "kjihgfedcba", 12},
      {open, "mlkjihgfedcba", 15},
      {open, "ameciglb", 22},
  };
  for (const auto& [frames, asked, mostDecoded] : cases) {
    Film film(frames);
    EXPECT_EQ(film.seenAt(asked), asked);
    EXPECT_LE(decoder.decoded, mostDecoded) << asked;
  }
}

TEST(ReorderedVideo, CountsWhatAPartNeeds) {
  const Film film(open);
  const auto size = [&](char first, char behind) {
    return GetTrackDataSize(film.track, (first - 'a') * duration, (behind - first) * duration);
  };
  EXPECT_EQ(size('a', 'b'), 2) << "a:";
  EXPECT_EQ(size('b', 'c'), 9) << "a: d:a b:ad";
  std::int32_t all = 0;
  for (const std::string& frame : open) all += static_cast<std::int32_t>(frame.size());
  EXPECT_EQ(size('a', 'n'), all);
  EXPECT_EQ(GetMediaDataSize(film.track.media, 12 * duration + 2, 4), 2) << "while the last one is shown";
}
