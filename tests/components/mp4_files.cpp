// MP4 files, laid out as the standard for them has it.
#include <gtest/gtest.h>

#include "kinemo/kinemo.h"
#include "tests/editing/files.h"

namespace {

// Writes the number with its highest byte first, as all numbers in these files are. The size must
// be given for fields that are not four bytes wide: number(0x100, 2) takes the shifts 8 and 0 and
// gives the bytes 01 00.
std::string number(std::uint64_t value, int size = 4) {
  std::string bytes;
  for (int shift = 8 * (size - 1); shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift);
  return bytes;
}
// The size counts its own four bytes and the four of the type, so an atom without contents says 8.
// Atoms nest by passing one as the contents of another.
std::string atom(OSType type, const std::string& contents) {
  return number(contents.size() + 8) + number(type) + contents;
}
std::string zeros(std::size_t count) { return std::string(count, '\0'); }

// Nine numbers in 36 bytes, row by row. The ones on the diagonal are 0x10000 in the first two
// columns, but 0x40000000 in the last, which has two bits before the point instead of sixteen.
const std::string matrix =
    number(0x10000) + zeros(12) + number(0x10000) + zeros(12) + number(0x40000000);  // nothing is moved

struct Layout {
  // With fragments the order is fixed, so movieFirst then changes nothing.
  bool movieFirst = false, longTimes = false, smallSizes = false, fragments = false, hasType = true,
       claimsMore = false, lostDataRefs = false;
};

// Two pictures of 8 x 4 pixels for a second each, the first grey and the second white, and two seconds of
// which nobody here knows what they are.
class File {
 public:
  explicit File(const Layout& layout) : layout_(layout) {}

  std::string bytes() const {
    const std::string type =
        !layout_.hasType ? ""
                         : atom('ftyp', number('isom') + number(0x200) + number('isom') + number('mp41'));
    const std::string data =
        atom('mdat', std::string(pictureSize, '\x80') + std::string(pictureSize, '\xFF'));
    // The tables of this movie are empty and need no place of the data. The fragment must stand
    // directly before the data, for it counts on that distance.
    if (layout_.fragments) return type + movie(0) + fragment() + data;
    // The tables hold the place of the first picture, which depends on the length of the movie if
    // that comes first. So the movie is built once with 0 just to measure it; the place takes four
    // bytes whatever it is, and the second one is as long. With the movie last it is 24 bytes of
    // type and 8 of the data's own head: 32.
    const std::size_t before = type.size() + (layout_.movieFirst ? movie(0).size() : 0) + 8;
    return layout_.movieFirst ? type + movie(before) + data : type + data + movie(before);
  }

 private:
  // Four bytes for each pixel make 128, which still fits into the single byte that the small sizes
  // have.
  static constexpr std::size_t pictureSize = 8 * 4 * 4;

  std::string time(std::uint64_t value) const { return number(value, layout_.longTimes ? 8 : 4); }
  // The version is the top byte and the flags are the other three. Version 1 means times of eight
  // bytes, so this must go with time() in every atom that has both.
  std::string versionFlags(std::uint32_t flags) const {
    return number((layout_.longTimes ? 0x1000000u : 0u) | flags);
  }
  std::string dates() const { return time(0xD0000000) + time(0xD0000000); }

  std::string movie(std::size_t dataStart) const {
    // In units of 1/1000 second, as the header says below. With fragments it is 0, and the length
    // has to come from the samples in the fragment.
    const std::uint32_t duration = layout_.fragments ? 0 : 2000;
    const std::string header = versionFlags(0) + dates() + number(1000) + time(duration) + number(0x10000) +
                               number(0x100, 2) + zeros(10) + matrix + zeros(24) + number(3);
    // Defaults for the samples of track 1 in fragments: a duration of 90000 and the size of one
    // picture. The fragment itself gives neither.
    const std::string extends = atom('mvex', atom('trex', number(0) + number(1) + number(1) + number(90000) +
                                                              number(pictureSize) + number(0)));
    return atom('moov', atom('mvhd', header) + track(1, 'vide', dataStart) + track(2, 'odsm', dataStart) +
                            title() + (layout_.fragments ? extends : ""));
  }

  std::string track(std::uint32_t id, OSType kind, std::size_t dataStart) const {
    const std::uint32_t duration = layout_.fragments ? 0 : 2000;
    const std::string size = kind == 'vide' ? number(8 << 16) + number(4 << 16) : zeros(8);
    const std::string header =
        versionFlags(1) + dates() + number(id) + zeros(4) + time(duration) + zeros(16) + matrix + size;
    // One edit that shows the media from its start at normal speed. Its length is in the units of
    // the movie, and when it claims more it is 10000, ten seconds, for media of two.
    const std::string edits = versionFlags(0) + number(1) +
                              time(layout_.claimsMore ? 5 * duration : duration) + time(0) + number(0x10000);
    // Media count 90000 units a second, so 2000 thousandths become 90 * 2000 = 180000.
    const std::string media = atom('mdhd', versionFlags(0) + dates() + number(90000) + time(90 * duration) +
                                               number(0x15C7, 2) + zeros(2));
    const std::string name = kind == 'vide' ? "Pictures by hand" : "";
    const std::string handler = atom('hdlr', zeros(8) + number(kind) + zeros(12) + name + zeros(1));
    // The flag 1 in the reference says that the samples are in this same file, so no address
    // follows it. When the references are lost, they are still there but under a type that a
    // reader does not look for.
    const std::string info = (kind == 'vide' ? atom('vmhd', number(1) + zeros(8)) : atom('nmhd', zeros(4))) +
                             atom('dinf', atom(layout_.lostDataRefs ? 'lost' : 'dref',
                                               zeros(4) + number(1) + atom('url ', number(1)))) +
                             samples(kind, dataStart);
    return atom('trak', atom('tkhd', header) + atom('edts', atom('elst', edits)) +
                            atom('mdia', media + handler + atom('minf', info)));
  }

  std::string samples(OSType kind, std::size_t dataStart) const {
    const std::string picture =
        atom('raw ', zeros(6) + number(1, 2) + zeros(16) + number(8, 2) + number(4, 2) + number(72 << 16) +
                         number(72 << 16) + zeros(4) + number(1, 2) + zeros(32) + number(32, 2) +
                         number(0xFFFF, 2));
    const std::string description = kind == 'vide' ? picture : atom('mp4s', zeros(6) + number(1, 2));
    // The second track has no samples in any layout. With fragments the first has none here
    // either, as the fragment lists them.
    const bool isEmpty = layout_.fragments || kind != 'vide';
    // Both tables say the same: two samples of 128 bytes. The small one lists a byte for each, the
    // other gives one size for all.
    const std::string sizes =
        layout_.smallSizes
            ? atom('stz2', zeros(4) + number(8) + number(2) + std::string(2, static_cast<char>(pictureSize)))
            : atom('stsz', zeros(4) + number(pictureSize) + number(2));
    // The tables that are filled describe two samples of 90000 units, a second each, both in one
    // chunk that begins at dataStart. The others keep their heads with a count of 0.
    const std::string tables =
        isEmpty ? atom('stts', zeros(8)) + atom('stsc', zeros(8)) + atom('stsz', zeros(12)) +
                      atom('stco', zeros(8))
                : atom('stts', zeros(4) + number(1) + number(2) + number(90000)) +
                      atom('stsc', zeros(4) + number(1) + number(1) + number(2) + number(1)) + sizes +
                      atom('stco', zeros(4) + number(1) + number(dataStart));
    return atom('stbl', atom('stsd', zeros(4) + number(1) + description) + tables);
  }

  static std::string title() {
    const std::string value = atom('data', number(1) + zeros(4) + "A grey day");
    const std::string items = atom('ilst', atom(0xA96E616D, value));
    return atom('udta', atom('meta', zeros(4) + atom('hdlr', zeros(8) + "mdir" + zeros(13)) + items));
  }

  static std::string fragment() {
    // The flag in tfhd makes offsets count from the start of this atom, and the one in trun says
    // that such an offset follows.
    const auto of = [](std::size_t offset) {
      return atom('moof', atom('mfhd', zeros(4) + number(1)) +
                              atom('traf', atom('tfhd', number(0x20000) + number(1)) +
                                               atom('trun', number(1) + number(2) + number(offset))));
    };
    // The first call measures, the second writes. The atom has 68 bytes and the head of the data
    // 8, so the pictures begin 76 bytes after its start.
    return of(of(0).size() + 8);
  }

  const Layout layout_;
};

// If there is no such item the size stays 0 and the result is an empty string, which fails the
// comparison in the test.
std::string titleOf(Movie movie) {
  KMMetaDataContext metaData = nullptr;
  KMMetaDataItem item = 0;
  const OSType key = 'name';
  char text[64] = {};
  std::uint32_t size = 0;
  KMCopyMovieMetaData(movie, &metaData);
  if (KMMetaDataGetNextItem(metaData, 0, 0, 'comn', &key, sizeof key, &item) == noErr)
    KMMetaDataGetItemValue(metaData, item, text, sizeof text, &size);
  KMMetaDataRelease(metaData);
  return {text, size};
}

}  // namespace

struct MP4Files : testing::Test {
  MP4Files() { EnterMovies(); }
  ~MP4Files() override { ExitMovies(); }
};

TEST_F(MP4Files, OpenWithTheirTracksTimesAndNames) {
  const struct {
    const char* name;
    Layout layout;
  } cases[] = {{"movie-last.mp4", {}},
               {"movie-first.mp4", {.movieFirst = true}},
               {"without-extension", {.movieFirst = true}},
               {"long-times.mp4", {.longTimes = true}},
               {"small-sizes.mp4", {.smallSizes = true}},
               {"without-type.mp4", {.hasType = false}},
               {"claims-more.mp4", {.claimsMore = true}},
               {"lost-data-references.mp4", {.lostDataRefs = true}},
               {"fragments.mp4", {.fragments = true}}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    write(one.name, File(one.layout).bytes());
    const MovieIn opened(one.name);
    ASSERT_TRUE(opened.movie) << GetMoviesStickyError();
    EXPECT_FALSE(HasMovieChanged(opened.movie));
    // Two seconds in whatever units the movie has, also where the edit claims ten or the header
    // says 0.
    EXPECT_EQ(GetMovieDuration(opened.movie), 2 * GetMovieTimeScale(opened.movie));
    EXPECT_EQ(titleOf(opened.movie), "A grey day");
    // The track of unknown kind is kept, though it has no samples.
    ASSERT_EQ(GetMovieTrackCount(opened.movie), 2);
    const Media media = GetTrackMedia(GetMovieTrack(opened.movie, 1));
    OSType type = 0;
    GetMediaHandlerDescription(media, &type, nullptr, nullptr);
    EXPECT_EQ(type, OSType{'vide'});
    EXPECT_EQ(GetMediaSampleCount(media), 2);
    const OwnedHandle sample(NewHandle(0));
    // The time 90000 is where the second picture begins, so a wrong duration, size or place in the
    // tables would bring other bytes than white ones.
    ASSERT_EQ(GetMediaSample(media, sample, 0, nullptr, 90000, nullptr, nullptr, nullptr, nullptr, 1, nullptr,
                             nullptr),
              noErr);
    EXPECT_EQ(std::string(*sample, static_cast<std::size_t>(GetHandleSize(sample))),
              std::string(128, '\xFF'));
  }
}

// Whatever a file says of itself, it opens or is refused.
TEST_F(MP4Files, MayBeDamaged) {
  const std::string whole = File({.movieFirst = true}).bytes();
  // Steps of five go through all four positions within a number in turn, and keep the many files
  // from taking long.
  for (std::size_t i = 0; i < whole.size(); i += 5) {
    std::string damaged = whole;
    // This flips seven bits, so the byte is different in each case. At 0 the size of the first
    // atom, 24, becomes 0x7F000018, far more than the file has.
    damaged[i] = static_cast<char>(damaged[i] ^ 0x7F);
    write("damaged.mp4", damaged);
    const MovieIn opened("damaged.mp4");
    write("cut.mp4", whole.substr(0, i));
    const MovieIn cut("cut.mp4");
    // The data at the end take 264 bytes. A file cut within the last 300 may still have its whole
    // movie, and may open; one cut earlier lacks a part of the movie and must not.
    EXPECT_TRUE(i + 300 >= whole.size() || !cut.movie) << i;
  }
}
