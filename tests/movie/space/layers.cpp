/*
 * Checks the order in which a movie's tracks are drawn, the mapping of layers from one movie to
 * another, and the matrix that takes a track's media to the display. A helper walks the
 * compositing list both ways and gives strings of track numbers for the layer tests. The matrix
 * tests also look at cached results, which a change must make stale and an equal value must not.
 */
#include "movie/layers.h"

#include <algorithm>
#include <random>

#include "host/memory.h"
#include "movie/records.h"
#include "tests/movie/pictures.h"

namespace {

// The tracks that are drawn, from back to front, by their numbers.
std::string order(Movie movie) {
  std::string forward, backward;
  // Both walks start and end at a null track. The numbers are joined without a separator, which is
  // clear only while they have one digit.
  for (Track t = GetNextTrackForCompositing(movie, nullptr); t; t = GetNextTrackForCompositing(movie, t))
    forward += std::to_string(GetTrackID(t));
  for (Track t = GetPrevTrackForCompositing(movie, nullptr); t; t = GetPrevTrackForCompositing(nullptr, t))
    backward.insert(0, std::to_string(GetTrackID(t)));
  EXPECT_EQ(forward, backward);
  return forward;
}

}  // namespace

TEST(Layers, GiveTheOrderOfDrawing) {
  const PictureMovie movie, other;
  Track tracks[5];
  for (Track& track : tracks) track = movie.add({0, 0, 10, 10});
  EXPECT_EQ(order(movie), "12345");
  SetTrackLayer(tracks[0], -32768);
  SetTrackLayer(tracks[1], 5);
  SetTrackLayer(tracks[3], 10);
  // A higher layer lies farther back, and equal layers keep the order of creation: 10, 5, 0, 0,
  // -32768 belong to tracks 4, 2, 3, 5, 1.
  EXPECT_EQ(order(movie), "42351");
  SetTrackPrecompositeFlags(tracks[1], precompositeFirst);
  EXPECT_EQ(order(movie), "24351");
  SetTrackEnabled(tracks[2], false);
  SetTrackUsage(tracks[4], trackInPreview);
  NewMovieTrack(movie, 10 << 16, 10 << 16, 0);
  EXPECT_EQ(order(movie), "241") << "disabled, used elsewhere, and without a media";
  EXPECT_EQ(GetNextTrackForCompositing(movie, tracks[2]), nullptr);
  EXPECT_EQ(GetNextTrackForCompositing(other, tracks[0]), nullptr);
  EXPECT_EQ(GetMoviesError(), noTrackInMovie);
  DisposeMovieTrack(tracks[3]);
  EXPECT_EQ(order(movie), "21");
}

TEST(Layers, KeepTracksInOrderThroughAllChanges) {
  const PictureMovie movie;
  std::vector<Track> tracks;
  for (int i = 0; i < 7; ++i) tracks.push_back(movie.add({0, 0, 10, 10}));
  std::mt19937 random(3);
  for (int round = 0; round < 300; ++round) {
    SetTrackLayer(tracks[random() % 7], static_cast<std::int16_t>(random() % 4));
    std::vector<Track> sorted = tracks;
    // The stable sort leaves equal layers in the order of creation. With four layers for seven
    // tracks there are ties in every round.
    std::stable_sort(sorted.begin(), sorted.end(),
                     [](Track a, Track b) { return GetTrackLayer(a) > GetTrackLayer(b); });
    std::string expected;
    for (Track track : sorted) expected += std::to_string(GetTrackID(track));
    ASSERT_EQ(order(movie), expected) << round;
  }
}

TEST(Layers, OfAnotherMovieAreMappedInFront) {
  const PictureMovie source, destination;
  for (const std::int16_t layer : {3, 3, 7}) source.add({0, 0, 1, 1}, 1, layer);
  EXPECT_EQ(MakeTrackLayerMap_priv(source, destination), nullptr);
  Track front = destination.add({0, 0, 1, 1});
  destination.add({0, 0, 1, 1}, 1, 9);
  // The destination's frontmost layer sets the goal. At 0, the source's 7 and 3 become -1 and -2;
  // at -32767 there is room for one more layer, so both end at -32768. At 8 the 7 lies in front
  // already, so there is no map and layers stay as they are.
  const struct {
    std::int16_t frontLayer, seven, three;
  } cases[] = {{0, -1, -2}, {-32767, -32768, -32768}, {8, 7, 3}};
  for (const auto& c : cases) {
    SetTrackLayer(front, c.frontLayer);
    const TrackLayerMapHandle map = MakeTrackLayerMap_priv(source, destination);
    EXPECT_EQ(map == nullptr, c.frontLayer == 8) << "they lie in front already";
    EXPECT_EQ(MapTrackLayer_priv(map, 7), c.seven);
    EXPECT_EQ(MapTrackLayer_priv(map, 3), c.three);
    EXPECT_EQ(MapTrackLayer_priv(map, 4), 4);
    if (map) QRMemDisposeHandle(reinterpret_cast<Handle>(map));
  }
}

TEST(Matrices, OfMediaTrackAndMovieWorkTogether) {
  const PictureMovie movie;
  Track track = movie.add({5, 3, 15, 13});
  MatrixRecord twice = identityMatrix, found{};
  ScaleMatrix(&twice, 2 << 16, 2 << 16, 0, 0);
  SetMovieMatrix(movie, &twice);
  EXPECT_EQ(GetTrackDisplayMatrix(track, &found), noErr);
  EXPECT_EQ(found, (MatrixRecord{2 << 16, 0, 0, 0, 2 << 16, 0, 6 << 16, 10 << 16, 1 << 30}));

  movie.scene(track).matrix.tx = 1 << 16;
  movie.scene(track).matrixSeed = 7;
  TrackCompositingChanged(track);
  GetTrackDisplayMatrix(track, &found);
  // The media's own shift comes before the track's and the movie's: (1 + 3) * 2 = 8. Once the
  // track matrix is reset, (1 + 0) * 2 = 2.
  EXPECT_EQ(found.tx, 8 << 16);
  SetTrackEnabled(track, false);
  SetTrackMatrix(track, nullptr);
  GetTrackDisplayMatrix(track, &found);
  EXPECT_EQ(found.tx, 2 << 16) << "also of a track that is not drawn";
  EXPECT_EQ(GetTrackDisplayMatrix(nullptr, &found), invalidTrack);
}

TEST(Matrices, ThatAreSetAgainChangeNothing) {
  const PictureMovie movie;
  Track track = movie.add({5, 3, 15, 13});
  MatrixRecord ofTrack, ofMovie;
  GetTrackMatrix(track, &ofTrack);
  GetMovieMatrix(movie, &ofMovie);
  // This fills the cached display matrix, which has to be still valid further down; the next line
  // overwrites the answer itself.
  GetTrackDisplayMatrix(track, &ofMovie);
  GetMovieMatrix(movie, &ofMovie);
  const std::uint32_t seed = GetTrackSeed(track);
  ClearMovieChanged(movie);
  SetTrackMatrix(track, &ofTrack);
  SetMovieMatrix(movie, &ofMovie);
  SetMovieMatrix(movie, nullptr);
  EXPECT_FALSE(HasMovieChanged(movie));
  EXPECT_FALSE((*movie.movie)->coverage.dirty);
  EXPECT_TRUE((*track)->space.displayMatrixValid);
  SetTrackMatrix(track, nullptr);
  EXPECT_EQ(GetTrackSeed(track), seed + 1);
  EXPECT_EQ(GetTrackDisplayMatrix(track, nullptr), paramErr);
  EXPECT_TRUE((*movie.movie)->coverage.dirty) << "nobody looked";
}
