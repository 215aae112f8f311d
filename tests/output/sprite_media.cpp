// Movies with sprite tracks.
#include "kinemo/calls/media_kinds.h"
#include "tests/editing/files.h"
#include "tests/imagecodec/descriptions.h"
#include "tests/movie/video.h"
#include "tests/output/visual_movie.h"
#include "tests/support/bytes.h"

namespace {

std::string bytes(const MatrixRecord& m) {
  return bigEndian<std::int32_t>({m.a, m.b, m.u, m.c, m.d, m.v, m.tx, m.ty, m.w});
}
// The offsets are 16.16 fixed point: at(1, 0) moves by 0x10000, one pixel to the right.
MatrixRecord at(int x, int y) {
  MatrixRecord matrix = identityMatrix;
  TranslateMatrix(&matrix, x * 0x10000, y * 0x10000);
  return matrix;
}

class SpriteSample {
 public:
  SpriteSample() { KMNewAtomContainer(&container); }
  ~SpriteSample() { KMDisposeAtomContainer(container); }
  SpriteSample(const SpriteSample&) = delete;
  SpriteSample& operator=(const SpriteSample&) = delete;

  // Walks down from the root and makes the atoms that are missing, so paths with a common
  // beginning share their parents. An atom that is already there keeps its data: adding a path
  // twice does not replace the first value.
  void add(std::initializer_list<std::pair<KMAtomType, KMAtomID>> path, const std::string& data) {
    KMAtom parent = 0;
    for (const auto& [type, id] : path) {
      KMAtom atom = KMFindChildByID(container, parent, type, id, nullptr);
      // The loop has no index, so the address of type is compared with that of the last pair. This
      // works because the bindings refer to the list's own elements; with copies it would never
      // match.
      const bool isLast = &type == &(path.end() - 1)->first;
      if (!atom) {
        EXPECT_EQ(KMInsertChild(container, parent, type, id, 0,
                                isLast ? static_cast<std::int32_t>(data.size()) : 0, data.data(), &atom),
                  noErr);
      }
      parent = atom;
    }
  }
  // Two pixels by one.
  void addImage(KMAtomID id, const RGBColor& color) {
    const TestDescription description('raw ', 2, 1, 32);
    std::string pixels;
    // Each pixel is four bytes: a zero, then red, green and blue, cut from 16 bits to 8, so 0xFFFF
    // becomes 0xFF.
    for (const int channel : {0, color.red >> 8, color.green >> 8, color.blue >> 8}) {
      pixels += static_cast<char>(channel);
    }
    add({{'imag', id}, {'idsc', 1}}, {description.bytes(), static_cast<std::size_t>(description.size())});
    add({{'imag', id}, {'data', 1}}, pixels + pixels);
  }
  void setProperty(KMAtomID sprite, KMAtomID property, const std::string& value) {
    add({{'sprt', sprite}, {'prop', property}}, value);
  }
  void addTween(KMAtomID sprite, KMAtomID property, OSType kind, const std::string& values,
                std::int32_t duration) {
    // Kind, values and duration share one 'twen' atom, whose ID is the property that the tween
    // drives. The values are the start followed directly by the end.
    add({{'sprt', sprite}, {'twen', property}, {'twnt', 1}}, bigEndian<std::uint32_t>({kind}));
    add({{'sprt', sprite}, {'twen', property}, {'data', 1}}, values);
    add({{'sprt', sprite}, {'twen', property}, {'twdu', 1}}, bigEndian<std::int32_t>({duration}));
  }
  std::string data() const { return {*container, static_cast<std::size_t>(QRMemGetHandleSize(container))}; }

  KMAtomContainer container = nullptr;
};

class SpriteMovies : public testing::Test {
 protected:
  SpriteMovies() {
    SampleDescription& head = *reinterpret_cast<SampleDescription*>(*Handle{description});
    head.size = sizeof head;
    head.format = 'sprt';
  }
  void add(const SpriteSample& sample, TimeValue duration) {
    track.add(description, sample.data(), duration);
  }
  std::string shownAt(TimeValue time, int height = 1) {
    SetMovieTimeValue(movie, time);
    MoviesTask(movie, 0);
    return screen(movie.port, 8, height);
  }
  ComponentInstance handler() const { return GetMediaHandler(track.media); }

  // Declared before the track, which is made from it and has to be destroyed first.
  const PictureMovie movie;
  const MemoryTrack track{movie, 'sprt', {0, 0, 3, 8}};
  const OwnedHandle description{QRMemNewHandleClear(sizeof(SampleDescription))};
};

}  // namespace

TEST_F(SpriteMovies, ShowWhatTheirSamplesDescribe) {
  SpriteSample first, second;
  first.addImage(1, red);
  first.addImage(2, green);
  first.setProperty(1, spriteMatrix, bytes(at(1, 0)));
  first.setProperty(2, spriteMatrix, bytes(at(2, 0)));
  first.setProperty(2, spriteImageIndex, bigEndian<std::int16_t>({2}));
  // A lower layer is nearer to the viewer. Sprite 1, without a layer of its own, covers columns 1
  // and 2, so of the green pair at 2 and 3 only column 3 is seen.
  first.setProperty(2, spriteLayer, bigEndian<std::int16_t>({1}));
  // If it were visible, sprite 3 would show red from column 0, where a sprite without a matrix
  // stands.
  first.setProperty(3, spriteVisible, bigEndian<std::int16_t>({0}));
  second.add({{'back', 1}}, bigEndian<std::uint16_t>({0, 0, 0xFFFF}));
  second.addImage(1, green);
  second.setProperty(1, spriteMatrix, bytes(at(6, 1)));
  add(first, 50);
  add(second, 50);
  EXPECT_EQ(shownAt(0), ".rrg....\n");
  EXPECT_EQ(shownAt(60, 2), "bbbbbbbb\nbbbbbbgg\n");
}

TEST_F(SpriteMovies, MoveBeforeABackdrop) {
  SpriteSample sample;
  sample.addImage(1, red);
  sample.addImage(2, green);
  // The points are given as v, h: from 0, 0 to 0, 6 in 60 units. At 20 the sprite has gone 6 * 20
  // / 60 = 2 columns, and after 60 it stays at column 6.
  sample.addTween(1, spriteMatrix, tweenPoint, bigEndian<std::int16_t>({0, 0, 0, 6}), 60);
  sample.setProperty(2, spriteMatrix, bytes(at(3, 0)));
  sample.setProperty(2, spriteImageIndex, bigEndian<std::int16_t>({2}));
  sample.setProperty(2, spriteLayer, bigEndian<std::int16_t>({backgroundSpriteLayer}));
  add(sample, 100);
  EXPECT_EQ(shownAt(0), "rr.gg...\n");
  EXPECT_EQ(shownAt(20), "..rrg...\n");
  EXPECT_EQ(shownAt(60), "...gg.rr\n");
}

TEST_F(SpriteMovies, TweensMoveEveryProperty) {
  SpriteSample sample;
  sample.addImage(1, red);
  sample.addImage(2, green);
  sample.addTween(1, spriteMatrix, tweenPoint, bigEndian<std::int16_t>({0, 0, 0, 6}), 60);
  sample.addTween(2, spriteMatrix, tweenMatrix, bytes(at(6, 1)) + bytes(at(0, 1)), 60);
  // At 20 the index has reached 1.33, which still shows image 1, red; past 60 it holds 2, green.
  // The visibility below works alike: 0.22 at 20 is hidden, 1 at 95 is shown.
  sample.addTween(2, spriteImageIndex, tweenShort, bigEndian<std::int16_t>({1, 2}), 60);
  sample.addTween(3, spriteVisible, tweenShort, bigEndian<std::int16_t>({0, 1}), 90);
  sample.setProperty(3, spriteMatrix, bytes(at(0, 2)));
  add(sample, 100);
  EXPECT_EQ(shownAt(0, 3), "rr......\n......rr\n........\n");
  EXPECT_EQ(shownAt(20, 3), "..rr....\n....rr..\n........\n");
  EXPECT_EQ(shownAt(95, 3), "......rr\ngg......\nrr......\n");
}

TEST_F(SpriteMovies, MoveOnFromWhereTheyWereCut) {
  SpriteSample sample;
  sample.addImage(1, red);
  sample.addTween(1, spriteMatrix, tweenPoint, bigEndian<std::int16_t>({0, 0, 0, 6}), 600);
  add(sample, 600);
  // Movie time 0 now falls on media time 300, where the tween has gone 6 * 300 / 600 = 3 columns.
  // The tween must count from the start of its sample and not from the cut, also after flattening.
  ASSERT_EQ(DeleteMovieSegment(movie, 0, 300), noErr);
  EXPECT_EQ(shownAt(0), "...rr...\n");
  const Movie flat = FlattenMovieDataToDataRef(movie, flattenAddMovieToDataFork, refOf("flat.mov"), 'alis',
                                               'KNPL', 0, createMovieFileDeleteCurFile);
  ASSERT_NE(flat, nullptr);
  // Both movies use the same port, so the old one is switched off before the new one draws there.
  SetMovieActive(movie, false);
  SetMovieGWorld(flat, movie.port, nullptr);
  SetMovieActive(flat, true);
  MoviesTask(flat, 0);
  EXPECT_EQ(screen(movie.port, 8, 1), "...rr...\n");
  DisposeMovie(flat);
}

TEST_F(SpriteMovies, LookTheSameInVisualContexts) {
  SpriteSample sample;
  sample.addImage(1, red);
  sample.addTween(1, spriteMatrix, tweenPoint, bigEndian<std::int16_t>({0, 0, 0, 6}), 60);
  const VisualMovie other;
  const MemoryTrack sprites(other, 'sprt', {0, 0, 3, 8});
  sprites.add(description, sample.data(), 100);
  const auto drawnAt = [&](TimeValue time) {
    SetMovieTimeValue(other, time);
    MoviesTask(other, 0);
    return other.drawn();
  };
  const Pixels first = drawnAt(0), later = drawnAt(60);
  // If the sprite did not move, the comparisons below would pass even with one picture for both
  // times.
  EXPECT_NE(first, later);
  ASSERT_EQ(SetMovieVisualContext(other, other.context), noErr);
  for (const auto& [time, expected] : {std::pair{0, first}, std::pair{60, later}}) {
    SetMovieTimeValue(other, time);
    MoviesTask(other, 0);
    EXPECT_EQ(VisualMovie::pixelsOf(other.image()), expected);
  }
}

TEST_F(SpriteMovies, ClientsFindAndChangeSprites) {
  SpriteSample sample;
  sample.addImage(7, red);
  sample.add({{'imag', 7}, {'name', 1}}, "spot");
  // Sprite 5 gets index 1 and sprite 9 index 2, so mixing up ID and index shows in the calls
  // below, which use both.
  sample.setProperty(5, spriteMatrix, bytes(at(0, 0)));
  sample.setProperty(9, spriteMatrix, bytes(at(4, 0)));
  sample.add({{'sprt', 9}, {'name', 1}}, "right one");
  add(sample, 100);
  std::int16_t count = 0, index = 0;
  EXPECT_EQ(SpriteMediaCountSprites(handler(), &count), noErr);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(SpriteMediaSpriteIDToIndex(handler(), 9, &index), noErr);
  EXPECT_EQ(index, 2);
  KMAtomID id = 0;
  EXPECT_EQ(SpriteMediaImageIndexToID(handler(), 1, &id), noErr);
  EXPECT_EQ(id, 7);
  Str255 name;
  EXPECT_EQ(SpriteMediaGetSpriteName(handler(), 9, name), noErr);
  // A Pascal string has its length in the first byte, and the text begins at the second.
  EXPECT_EQ(std::string(name + 1, name + 1 + name[0]), "right one");
  EXPECT_EQ(SpriteMediaGetImageName(handler(), 1, name), noErr);
  EXPECT_EQ(name[0], 4);

  MatrixRecord matrix = at(2, 0);
  EXPECT_EQ(SpriteMediaSetSpriteProperty(handler(), 9, spriteMatrix, &matrix), noErr);
  // Goes by index and hides sprite 5, while the call above goes by ID and moves sprite 9. A matrix
  // is passed by address, the visibility as the value itself.
  EXPECT_EQ(SpriteMediaSetProperty(handler(), 1, spriteVisible, 0), noErr);
  EXPECT_EQ(shownAt(0), "..rr....\n");
  EXPECT_EQ(SpriteMediaGetSpriteProperty(handler(), 9, spriteMatrix, &matrix), noErr);
  EXPECT_EQ(matrix, at(2, 0));
  constexpr std::uint32_t onDisplay = spriteHitBounds | spriteHitInDestination;
  EXPECT_EQ(SpriteMediaHitTestAllSprites(handler(), onDisplay, Point{0, 3}, &id), noErr);
  EXPECT_EQ(id, 9);
  EXPECT_EQ(SpriteMediaHitTestSprites(handler(), onDisplay, Point{0, 5}, &index), noErr);
  // Indexes begin at 1, so 0 says that no sprite is at column 5.
  EXPECT_EQ(index, 0);
  EXPECT_EQ(SpriteMediaSetProperty(handler(), 3, spriteVisible, 0), paramErr);
  EXPECT_EQ(SpriteMediaSetProperty(handler(), 1, spriteImageData, &matrix), paramErr);
}

// Also in a movie that is shown three times as large, and not where the picture ends before the sprite does.
TEST_F(SpriteMovies, AreHitWhereTheyAreSeen) {
  SpriteSample sample;
  sample.addImage(1, red);
  for (const int x : {1, 3, 7}) sample.setProperty(x, spriteMatrix, bytes(at(x, 0)));
  add(sample, 100);
  constexpr Rect large{0, 0, 9, 24};
  SetMovieBox(movie, &large);
  MoviesTask(movie, 0);
  std::string found, tried;
  // One column of the track is three on display. Sprite 1 covers columns 1 and 2, thus 3 to 8
  // here, and sprite 3 covers 9 to 14. Sprite 7 would cover 21 to 26, but the box ends at 24, so
  // it is hit from 21 to 23 only. The loop goes on to 26 to try the points beyond that edge.
  for (std::int16_t x = 0; x < 27; ++x) {
    KMAtomID id = 0;
    constexpr std::uint32_t onDisplay = spriteHitBounds | spriteHitInDestination;
    EXPECT_EQ(SpriteMediaHitTestAllSprites(handler(), onDisplay, Point{1, x}, &id), noErr);
    found += static_cast<char>('0' + id);
    for (const KMAtomID each : {1, 3, 7}) {
      bool isHit = false;
      EXPECT_EQ(SpriteMediaHitTestOneSprite(handler(), each, onDisplay, Point{1, x}, &isHit), noErr);
      if (isHit) tried += static_cast<char>('0' + each);
    }
  }
  EXPECT_EQ(found, "000111111333333000000777000");
  EXPECT_EQ(tried, "111111333333777");
}

TEST_F(SpriteMovies, StayWhereClientsPutThem) {
  SpriteSample sample;
  sample.addImage(1, red);
  for (const KMAtomID sprite : {1, 2})
    sample.addTween(sprite, spriteMatrix, tweenPoint, bigEndian<std::int16_t>({0, 0, 0, 6}), 60);
  add(sample, 100);
  EXPECT_EQ(shownAt(20), "..rr....\n");
  const MatrixRecord matrix = at(5, 0);
  // A matrix set by a client takes the place of the tween: sprite 2 stays at column 5 at both
  // times, while sprite 1, with the same tween, goes on moving.
  EXPECT_EQ(SpriteMediaSetSpriteProperty(handler(), 2, spriteMatrix, &matrix), noErr);
  MoviesTask(movie, 0);
  EXPECT_EQ(screen(movie.port, 8, 1), "..rr.rr.\n");
  EXPECT_EQ(shownAt(0), "rr...rr.\n");
}

// Clients change them, and the last picture stays when the movie is over. A picture of another moment is only looked at.
TEST_F(SpriteMovies, StayAsTheyAreChangedUntilTheNextSample) {
  SpriteSample sample;
  sample.addImage(1, red);
  for (const int x : {1, 3, 6}) sample.setProperty(x, spriteMatrix, bytes(at(x, 0)));
  add(sample, 50);
  add(sample, 50);
  EXPECT_EQ(shownAt(GetMovieDuration(movie)), ".rrrr.rr\n");
  KMAtomID id = 0;
  EXPECT_EQ(SpriteMediaHitTestAllSprites(handler(), spriteHitBounds, Point{0, 4}, &id), noErr);
  EXPECT_EQ(id, 3);
  EXPECT_EQ(SpriteMediaSetSpriteProperty(handler(), 3, spriteVisible, 0), noErr);
  // Draws a moment of the first sample while the last one is current. If this loaded the first
  // sample for good, sprite 3 would be visible again below.
  KillPicture(GetMoviePict(movie, 10));
  EXPECT_EQ(SpriteMediaSetSpriteProperty(handler(), 6, spriteVisible, 0), noErr);
  MoviesTask(movie, 0);
  EXPECT_EQ(screen(movie.port, 8, 1), ".rr.....\n");
  // The first sample is loaded anew from its data, so neither change is left.
  EXPECT_EQ(shownAt(0), ".rrrr.rr\n");
}

TEST_F(SpriteMovies, DamagedSamplesShowWhatIsLeftOfThem) {
  SpriteSample sample;
  sample.addImage(1, red);
  // Describes 5000 * 5000 * 4 = 100,000,000 bytes of pixels, of which only three are there.
  const TestDescription large('raw ', 5000, 5000, 32);
  sample.add({{'imag', 2}, {'idsc', 1}}, {large.bytes(), static_cast<std::size_t>(large.size())});
  sample.add({{'imag', 2}, {'data', 1}}, "few");
  sample.add({{'imag', 3}, {'idsc', 1}}, "no description");
  // Of sprites 9 and 11 to 14, only 11 has an image that can be drawn: 12 and 13 use the damaged
  // ones, and 14 and 9 name images that do not exist.
  for (const std::int16_t image : {1, 2, 3, 4, -1}) {
    sample.setProperty(10 + image, spriteImageIndex, bigEndian<std::int16_t>({image}));
  }
  // Five bytes are too few for a matrix, which takes 36, so the sprite stays at column 0.
  sample.setProperty(11, spriteMatrix, "short");
  sample.setProperty(11, spriteLayer, bigEndian<std::int16_t>({-1}));
  sample.addTween(11, spriteMatrix, tweenMatrix, "short", 10);
  add(sample, 50);
  std::string cut = sample.data();
  track.add(description, cut.substr(0, cut.size() / 2), 30);
  track.add(description, "", 20);
  EXPECT_EQ(shownAt(0), "rr......\n");
  // Time 60 falls in the half sample and 90 in the empty one. Their pictures are not compared; the
  // calls only have to return.
  shownAt(60);
  shownAt(90);
}
