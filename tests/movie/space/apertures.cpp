/*
 * Checks the dimensions a track can have for each aperture mode and how the movie's mode picks
 * among them. They are set by hand, taken over from another track, or worked out by the media
 * handler from a sample description. A track shows the dimensions it has for the movie's mode and
 * falls back on its classic ones where it has none. The small handler below serves the last test.
 */
#include "movie/apertures.h"

#include "editing/editing.h"
#include "kinemo/calls/media_handler.h"
#include "movie/records.h"
#include "tests/movie/descriptions.h"
#include "tests/movie/pictures.h"

namespace {

constexpr Fixed one = 0x10000;

Fixed widthOf(Track track) {
  Fixed width = 0;
  GetTrackDimensions(track, &width, nullptr);
  // Gives whole pixels and no longer a Fixed: 64 * one becomes 64, and a fraction is cut off.
  return width / one;
}

// A media handler whose descriptions say how wide the clean aperture is.
Media described = nullptr;
OSErr initialise(Word, Media media, Handle, OSType) {
  // useDescription is given no media, so the one initialised last is kept to find the track by.
  described = media;
  return noErr;
}
OSErr complete(Word, Word) { return noErr; }
OSErr getDescription(Word, std::int32_t index, SampleDescriptionHandle description) {
  if (index != 1) return paramErr;
  const Description first(30);
  return CopyHandleData(reinterpret_cast<Handle>(first.get()), reinterpret_cast<Handle>(description));
}
OSErr useDescription(Word, SampleDescriptionHandle description) {
  // The width is the number given to Description, so 0 makes empty dimensions, which are refused.
  const TrackDimensions clean{(*description)->dataRefIndex * one, one};
  return SetTrackApertureDimensionsValue((*described)->track, 'cadi', &clean);
}

}  // namespace

TEST(Apertures, ResizeTheTracksOfAMovie) {
  const PictureMovie movie;
  Track track = movie.add({0, 0, 48, 64}), plain = movie.add({0, 0, 48, 64});
  std::string told;
  KMComponentPropertyListenerCollectionCreate(nullptr, nullptr, &(*movie.movie)->listeners);
  // The function captures nothing, so the log reaches it through its last argument; each notice
  // adds one mark.
  KMComponentPropertyListenerCollectionAddListener(
      (*movie.movie)->listeners, 'visu', 'apmd',
      [](Word, OSType, OSType, Word log) { *log.to<std::string*>() += "!"; }, &told);

  const TrackDimensions clean{60 * one, 40 * one}, empty{0, 40 * one};
  EXPECT_EQ(SetTrackApertureDimensionsValue(track, 'cadi', &clean), noErr);
  EXPECT_EQ(SetTrackApertureDimensionsValue(track, 'cadi', &empty), paramErr);
  EXPECT_EQ(SetTrackApertureDimensionsValue(track, 'what', &clean), paramErr);
  EXPECT_EQ(widthOf(track), 64) << "the movie shows classic dimensions";
  EXPECT_EQ(SetMovieApertureMode(movie, 'what'), paramErr);
  EXPECT_EQ(SetMovieApertureMode(movie, 'clas'), noErr);
  EXPECT_EQ(told, "!") << "no mode was set before";

  EXPECT_EQ(SetMovieApertureMode(movie, 'clea'), noErr);
  EXPECT_EQ(SetMovieApertureMode(movie, 'clea'), noErr);
  // Setting the mode that is already set tells nobody, so the two calls add one mark.
  EXPECT_EQ(told, "!!");
  EXPECT_EQ(widthOf(track), 60);
  EXPECT_EQ(widthOf(plain), 64);
  EXPECT_EQ(movie.scene(track).apertureMode, OSType{'clea'});
  // The plain track has no clean dimensions, so its media handler goes on in classic mode while
  // the movie is in 'clea'.
  EXPECT_EQ(movie.scene(plain).apertureMode, OSType{'clas'});
  const TrackDimensions other{50 * one, 40 * one};
  // New dimensions for the mode in use take effect at once.
  EXPECT_EQ(SetTrackApertureDimensionsValue(track, 'cadi', &other), noErr);
  EXPECT_EQ(widthOf(track), 50);
  EXPECT_EQ(SetMovieApertureMode(movie, 'prod'), noErr);
  EXPECT_EQ(widthOf(track), 64) << "it has no such dimensions";

  EXPECT_EQ(SetTrackDimensions_priv(track, 30 * one, 20 * one), noErr);
  // Setting a track's plain dimensions takes the whole movie out of 'prod' and back to classic
  // mode.
  EXPECT_EQ(GetMovieApertureMode(movie), OSType{'clas'});
  EXPECT_EQ(widthOf(track), 30);
}

TEST(Apertures, AreTakenOverFromOtherTracksAndRemoved) {
  const PictureMovie movie;
  Track track = movie.add({0, 0, 48, 64}), source = movie.add({0, 0, 1, 1});
  (*source)->apertures = {0, 20 * one, {true, 7 * one, 7 * one}, {}, {true, 9 * one, 9 * one}};
  // The source has a classic width of 0, clean dimensions of 7, no production ones and encoded
  // ones of 9. Missing ones fall back on the classic ones, which are empty here, so the call fails
  // between clean and encoded. What was copied until then stays.
  EXPECT_EQ(SetTrackApertureModeDimensionsUsingTrack(track, source), paramErr);
  EXPECT_EQ(GetMoviesError(), paramErr);
  EXPECT_TRUE((*track)->apertures.clean.isSet);
  EXPECT_FALSE((*track)->apertures.encoded.isSet) << "it stops at the empty one before";
  (*source)->apertures.classicWidth = 8 * one;
  EXPECT_EQ(SetTrackApertureModeDimensionsUsingTrack(track, source), noErr);
  TrackDimensions dimensions{};
  EXPECT_EQ(GetTrackApertureDimensionsValue(track, 'prdi', &dimensions), noErr);
  EXPECT_EQ(dimensions.width, 8 * one);

  EXPECT_EQ(SetMovieApertureMode(movie, 'enco'), noErr);
  EXPECT_EQ(widthOf(track), 9);
  EXPECT_EQ(RemoveMovieApertureModeDimensions(movie), noErr);
  EXPECT_FALSE(doesAnyTrackHaveApertureModeDimensions(movie));
  // Taking over did not touch the track's own classic width of 64, which shows again.
  EXPECT_EQ(widthOf(track), 64);
  EXPECT_EQ(GenerateMovieApertureModeDimensions(movie), noErr) << "the handler has nothing to say";
  EXPECT_EQ(GenerateTrackApertureModeDimensions(nullptr), invalidTrack);
}

TEST(Apertures, ComeFromSampleDescriptions) {
  const ComponentOperation operations[] = {
      {MediaHandlerInitSelector, receiveCall<initialise>},
      {MediaGetMovieCompleteSelector, receiveCall<complete>},
      {MediaGetSampleDescriptionSelector, receiveCall<getDescription>},
      {MediaSetTrackApertureModeDimensionsUsingSampleDescriptionSelector, receiveCall<useDescription>}};
  RegisterComponent({{'mhlr', 'wide', 'test', componentIsThreadSafe, 0}, 1, "Apertures", operations, {}});
  const PictureMovie movie;
  Track track = NewMovieTrack(movie, 64 * one, 48 * one, 0);
  ASSERT_NE(NewTrackMedia(track, 'wide', 600, nullptr, 0), nullptr);
  TrackDimensions dimensions{};
  EXPECT_EQ(SetTrackApertureModeDimensionsUsingSampleDescription(track, nullptr), noErr);
  EXPECT_EQ(GetTrackApertureDimensionsValue(track, 'cadi', &dimensions), noErr);
  EXPECT_EQ(dimensions.width, 30 * one) << "the media's first";
  EXPECT_EQ(SetTrackApertureModeDimensionsUsingSampleDescription(track, Description(20)), noErr);
  EXPECT_EQ(GetTrackApertureDimensionsValue(track, 'cadi', &dimensions), noErr);
  EXPECT_EQ(dimensions.width, 20 * one);
  EXPECT_EQ(SetTrackApertureModeDimensionsUsingSampleDescription(track, Description(0)), paramErr);
  EXPECT_EQ(GetMoviesError(), paramErr);

  Track silent = movie.add({0, 0, 1, 1});
  EXPECT_EQ(SetTrackApertureModeDimensionsUsingSampleDescription(silent, Description(20)), noErr);
  EXPECT_FALSE(doesThisTrackHaveApertureModeDimensions(silent)) << "its handler has nothing to say";
  // A track without media has no handler to ask. That is an error, unlike a handler that lacks the
  // call.
  Track empty = NewMovieTrack(movie, one, one, 0);
  EXPECT_EQ(SetTrackApertureModeDimensionsUsingSampleDescription(empty, nullptr), invalidMedia);
}
