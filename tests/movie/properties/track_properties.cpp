/*
 * Checks the properties of a track: those it answers itself, those it passes on to its media
 * handler, and how language, layout and picture settings show through them. Most tests go through
 * read and set, which take the size from the C++ type. The last two tests turn to sound: which
 * handlers want the movie's audio context, and how a track gets and returns a context of its own.
 */
#include "movie/track_properties.h"

#include <functional>

#include "host/grevel/owned_rgn.h"
#include "host/grevel/transfer.h"
#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "host/text.h"
#include "kinemo/calls/media_handler.h"
#include "movie/properties/table.h"
#include "movie/records.h"
#include "movie/track_sound.h"
#include "output/audio_context.h"
#include "tests/movie/pictures.h"
#include "tests/movie/test_handler.h"
#include "tests/movie/video.h"
#include "tests/support/test_sound.h"

namespace {

constexpr OSErr ok = 0, readOnlyError = -2191, unknown = -2195, wrongSize = -210;

// Two different listeners are needed to tell one registration from another; this one does nothing,
// while count adds to the number it is given.
void ignore(Word, OSType, OSType, Word) {}
OSErr initialise(Word, Word, Word, Word) { return ok; }
OSErr takeOne(Word, Word) { return ok; }
void count(Word, OSType, OSType, Word counter) { ++*counter.to<int*>(); }

// For a property that is a reference, the result belongs to the caller, which is why the tests
// wrap it in Owned.
template <typename T>
T read(Track track, OSType propertyClass, OSType property) {
  T value{};
  EXPECT_EQ(KMGetTrackProperty(track, propertyClass, property, sizeof value, &value, nullptr), ok);
  return value;
}
// The type of the argument decides the size sent: 5u goes as four bytes and true as one, so a
// plain 5 for a bool property would have the wrong size.
template <typename T>
OSErr set(Track track, OSType propertyClass, OSType property, T value) {
  return KMSetTrackProperty(track, propertyClass, property, sizeof value, &value);
}

// Null gives an empty text, so a missing string does not crash the comparison.
std::string textOf(MRStringRef string) {
  char text[32] = "";
  if (string) MRStringGetCString(string, text, sizeof text, encodingASCII);
  return text;
}

}  // namespace

TEST(TrackProperties, AnswerAsTheirInformationSays) {
  const struct {
    OSType propertyClass, property, type;
    std::uint32_t size, flags;
    OSErr setError;  // for a value of that size, all zero
  } cases[] = {
      {'trak', 'elng', 'mrst', address, 0x6A, ok},
      {'trak', 'elnL', 'opaq', address, 0x6A, ok},
      {'trak', 'noex', 'bool', 1, 0xA, ok},
      {'trak', 'txas', 'bool', 1, 0xA, ok},
      {'trak', 'suff', 'bool', 1, 0x8, readOnlyError},
      {'visu', 'cldi', 'fpnt', 8, 0xA, -50},
      {'visu', 'cadi', 'fpnt', 8, 0xA, -50},
      {'visu', 'nspc', 'bool', 1, 0xA, ok},
      {'visu', 'hamd', 'bool', 1, 0x8, readOnlyError},
      {'kdbg', 'tedm', 'bool', 1, 0x8, readOnlyError},
      {'objt', 'tokn', 'mobj', 4, 0x8, readOnlyError},
  };
  TestHandler handler;
  const TestMovie movie;
  Track track = movie.addMedia();
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << c.property);
    OSType type = 0;
    std::uint32_t size = 0, flags = 0, used = 0;
    EXPECT_EQ(KMGetTrackPropertyInfo(track, c.propertyClass, c.property, &type, &size, &flags), ok);
    EXPECT_EQ(type, c.type);
    EXPECT_EQ(size, c.size);
    EXPECT_EQ(flags, c.flags);
    char value[16];
    constexpr char zero[16] = {};
    // One byte too few is an error, while the 16 bytes of the next call are accepted and the size
    // really used is reported.
    EXPECT_EQ(KMGetTrackProperty(track, c.propertyClass, c.property, size - 1, value, &used), wrongSize);
    EXPECT_EQ(KMGetTrackProperty(track, c.propertyClass, c.property, sizeof value, value, &used), ok);
    EXPECT_EQ(used, c.size);
    // Zero is a fair value for the flags and clears a reference, but the two writable 'fpnt' rows
    // refuse it with -50.
    EXPECT_EQ(KMSetTrackProperty(track, c.propertyClass, c.property, size, zero), c.setError);
    EXPECT_EQ(KMAddTrackPropertyListener(track, c.propertyClass, c.property, ignore, 0),
              propertyDoesNotNotify);
  }
  // The three results are optional; null for them is no error here.
  EXPECT_EQ(KMGetTrackPropertyInfo(track, 'trak', 'none', nullptr, nullptr, nullptr), unknown);
  EXPECT_EQ(KMGetTrackPropertyInfo(nullptr, 'trak', 'elng', nullptr, nullptr, nullptr), invalidTrack);
  // The error is also kept for GetMoviesError, not just returned.
  EXPECT_EQ(GetMoviesError(), invalidTrack);
}

TEST(TrackProperties, OfTheMediaHandlerAreReachedThroughTheTrack) {
  TestHandler handler;
  const TestMovie movie;
  Track track = movie.addMedia();
  int heard = 0;
  EXPECT_EQ(KMAddTrackPropertyListener(track, 'test', 'prop', count, &heard), unknown);
  // A refused listener must leave no entry behind in the track.
  EXPECT_EQ((*track)->listeners, nullptr);
  handler.propertyError = noErr;
  handler.property = 7;
  handler.told();
  EXPECT_EQ(read<std::uint32_t>(track, 'test', 'prop'), 7u);
  EXPECT_EQ(set(track, 'test', 'prop', 5u), ok);
  EXPECT_EQ(handler.told(), "testprop5");

  EXPECT_EQ(KMAddTrackPropertyListener(track, 'test', 'prop', count, &heard), ok);
  EXPECT_EQ(KMAddTrackPropertyListener(track, 'test', 'prop', ignore, 0), ok);
  // Plays the part of the handler announcing a change. It uses the function and the reference
  // which the track handed over when it registered, and the track passes the news on to its own
  // listeners.
  handler.listener((*(*track)->media)->handler, 'test', 'prop', handler.listenerRefCon);
  EXPECT_EQ(heard, 1);
  EXPECT_EQ(KMRemoveTrackPropertyListener(track, 'test', 'prop', count, &heard), ok);
  // Both additions registered with the handler, but removing one of two listeners does not
  // unregister. That happens when the last one goes.
  EXPECT_EQ(handler.told(), "listen listen") << "the other one still listens";
  EXPECT_EQ(KMRemoveTrackPropertyListener(track, 'test', 'prop', ignore, 0), ok);
  EXPECT_EQ(handler.told(), "unlisten");
  EXPECT_EQ((*track)->listeners, nullptr);
  EXPECT_EQ(KMAddTrackPropertyListener(track, 'test', 'prop', nullptr, 0), paramErr);
  // The handler is asked first and the null function is found afterwards, so the registration has
  // to be taken back.
  EXPECT_EQ(handler.told(), "listen unlisten");
}

TEST(TrackProperties, TellTheLanguageAsTagAndAsLocale) {
  const struct { const char *locale, *tag; } cases[] = {{"de_AT", "de-AT"}, {"fr", "fr"}};
  TestHandler handler;
  const TestMovie movie;
  Track track = movie.addMedia();
  for (const auto& c : cases) {
    const Owned<MRStringRef> identifier(MRStringCreateWithCString(nullptr, c.locale, encodingASCII));
    const Owned<MRLocaleRef> locale(MRLocaleCreate(nullptr, identifier));
    EXPECT_EQ(set(track, 'trak', 'elnL', locale.get()), ok);
    // The locale's underscore becomes the tag's hyphen: "de_AT" was set and "de-AT" is read. Both
    // properties show the same stored language.
    EXPECT_EQ(textOf(Owned(read<MRStringRef>(track, 'trak', 'elng'))), c.tag);
    EXPECT_TRUE(MREqual(Owned(read<MRLocaleRef>(track, 'trak', 'elnL')), locale));
  }
  EXPECT_EQ(set(track, 'trak', 'elng', MRLiteral("en\u00E9-US")), ok);
  EXPECT_EQ(textOf(Owned(read<MRStringRef>(track, 'trak', 'elng'))), "en") << "up to what is not ASCII";
  // A null locale removes the language, so the tag then reads as null and not as an empty string.
  EXPECT_EQ(set(track, 'trak', 'elnL', MRLocaleRef{}), ok);
  EXPECT_EQ(read<MRStringRef>(track, 'trak', 'elng'), nullptr);
  // Even removing the language needs media; a bare track answers invalidMedia.
  EXPECT_EQ(set(movie.addTrack(), 'trak', 'elng', MRStringRef{}), invalidMedia);
}

TEST(TrackProperties, LetATrackTakeNoSpace) {
  const PictureMovie movie;
  movie.add({0, 0, 1, 4});
  Track front = movie.add({0, 0, 1, 2});
  // The front track covers the left two of four columns, so "bb" hides the first half of "aaaa".
  // Taking no space makes it vanish from the picture, and the last step shows that this can be
  // reversed.
  EXPECT_EQ(movie.seen(4, 1), "bbaa\n");
  EXPECT_EQ(set(front, 'visu', 'nspc', true), ok);
  EXPECT_EQ(movie.seen(4, 1), "aaaa\n");
  EXPECT_EQ(set(front, 'visu', 'nspc', false), ok);
  EXPECT_EQ(movie.seen(4, 1), "bbaa\n");
}

// Each case changes a fresh video track in one way and reads 'suff'. Scaling up, moving and
// dithering keep it true; mirroring, turning, clipping, blending and dependent samples make it
// false.
TEST(TrackProperties, TellWhetherPicturesAreShownAsTheyAre) {
  const auto setMatrix = [](const MemoryTrack& track, const MatrixRecord& matrix) {
    SetTrackMatrix(track, &matrix);
  };
  const struct {
    const char* name;
    std::function<void(const MemoryTrack&)> change;
    bool isSufficient;
  } cases[] = {
      {"plain", [](const MemoryTrack&) {}, true},
      {"larger",
       [&](auto& t) {
         // Scales are 16.16 numbers and the last entry is 2.30, so 1 << 30 is 1. This doubles the
         // width, triples the height and moves the picture 5 to the right.
         setMatrix(t, {2 << 16, 0, 0, 0, 3 << 16, 0, 5 << 16, 0, 1 << 30});
       },
       true},
      {"mirrored",
       [&](auto& t) {
         setMatrix(t, {-1 << 16, 0, 0, 0, 1 << 16, 0, 0, 0, 1 << 30});
       },
       false},
      {"turned",
       [&](auto& t) {
         setMatrix(t, {0, 1 << 16, 0, -1 << 16, 0, 0, 0, 0, 1 << 30});
       },
       false},
      {"clipped",
       [](auto& t) {
         // A new region is empty, yet having any clip at all is enough to fail.
         const OwnedRgn clip(NewRgn());
         SetTrackClipRgn(t, clip.get());
       },
       false},
      {"dithered", [](auto& t) { MediaSetGraphicsMode(GetMediaHandler(t.media), ditherMode, &black); }, true},
      {"blended", [](auto& t) { MediaSetGraphicsMode(GetMediaHandler(t.media), blendMode, &black); }, false},
      {"with a picture that builds on another",
       [](auto& t) {
         const OwnedHandle description(QRMemNewHandle(0));
         const auto ofSamples = reinterpret_cast<SampleDescriptionHandle>(Handle{description});
         // The new sample must be described like the existing one, so the first description of the
         // media is fetched and reused. Marked as not sync, the sample then depends on an earlier
         // picture.
         GetMediaSampleDescription(t.media, 1, ofSamples);
         ASSERT_EQ(AddMediaSampleReference(t.media, 0, 4, 10, ofSamples, 1, sampleIsNotSync, nullptr), ok);
       },
       false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const TestMovie movie;
    const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
    track.add({red}, 10);
    c.change(track);
    EXPECT_EQ(read<bool>(track, 'trak', 'suff'), c.isSufficient);
  }
  TestHandler handler;
  const TestMovie movie;
  EXPECT_FALSE(read<bool>(movie.addMedia(), 'trak', 'suff')) << "it is no video";
}

// A case registers the first operationCount entries of this array, so the order matters. Two
// entries contain neither context selector, three add the plain one and four the 'G' one as well.
// A handler built on the base handler must have the fourth; for one standing alone the third
// suffices.
TEST(TrackSound, OnlySomeHandlersWantTheAudioContext) {
  const ComponentOperation operations[] = {{MediaHandlerInitSelector, receiveCall<initialise>},
                                           {MediaGetMovieCompleteSelector, receiveCall<takeOne>},
                                           {MediaSetParentAudioContextSelector, receiveCall<takeOne>},
                                           {MediaGSetParentAudioContextSelector, receiveCall<takeOne>}};
  const struct {
    std::uint32_t flags;  // 0x1: built on the base handler
    std::size_t operationCount;
    bool wants;
  } cases[] = {{0, 2, false}, {0, 3, true}, {1, 3, false}, {1, 4, true}};
  for (const auto& c : cases) {
    Component component = RegisterComponent({{'mhlr', 'snd?', 'test', componentIsThreadSafe | c.flags, 0},
                                             1,
                                             "sound",
                                             std::span(operations, c.operationCount),
                                             {}});
    const TestMovie movie;
    Track track = movie.addTrack();
    EXPECT_FALSE(trackWantsAudioContext(track)) << "it has no media yet";
    ASSERT_NE(NewTrackMedia(track, 'gnrc', 600, nullptr, 0), nullptr);
    EXPECT_FALSE(trackWantsAudioContext(track));
    // Replaces the generic media, whose handler did not want the context, with media for the
    // handler just registered.
    ASSERT_NE(NewTrackMedia(track, 'snd?', 600, nullptr, 0), nullptr);
    EXPECT_EQ(trackWantsAudioContext(track), c.wants) << c.flags << ' ' << c.operationCount;
    bool isNeeded = false;
    // Wanting is up to the handler, needing also depends on the track: while disabled it needs no
    // context, whatever its handler says.
    SetTrackEnabled(track, false);
    EXPECT_EQ(needsMovieAudioContext(track, &isNeeded), noErr);
    EXPECT_FALSE(isNeeded);
    SetTrackEnabled(track, true);
    EXPECT_EQ(needsMovieAudioContext(track, &isNeeded), noErr);
    EXPECT_EQ(isNeeded, c.wants);
    // Otherwise this handler would still be found for 'snd?' in the next case, which registers
    // another of the same type.
    UnregisterComponent(component);
  }
}

TEST(TrackSound, ATrackCanHaveAContextOfItsOwn) {
  TestHandler handler;
  const TestMovie movie;
  Track track = movie.addMedia();
  KMAudioContext context = nullptr;
  // A track's context is made within that of its movie, and there is none yet.
  EXPECT_EQ(PrivateAllocateTrackAudioSubContext(track, 0, &context), notPossibleNow);
  useTestSound();
  const Owned<KMAudioContext> ofMovie(newTestContext());
  ASSERT_EQ(SetMovieAudioContext(movie, ofMovie), ok);
  // The flags must be 0, even now that the movie has a context.
  EXPECT_EQ(PrivateAllocateTrackAudioSubContext(track, 1, &context), paramErr);
  testSound.messageError = -1;
  EXPECT_EQ(PrivateAllocateTrackAudioSubContext(track, 0, &context), -1);
  // After a failure the caller's variable is still null, so there is nothing to give back.
  EXPECT_EQ(context, nullptr);
  testSound.messageError = noErr;
  EXPECT_EQ(PrivateAllocateTrackAudioSubContext(track, 0, &context), ok);
  EXPECT_NE(context, nullptr);
  EXPECT_TRUE((*track)->sound.hasSubContext);
  DisposeTrackMedia(GetTrackMedia(track));  // whose handler gives the context back when it has closed
  // The track stays valid without its media, so the context can still be returned through it; this
  // is what clears hasSubContext.
  EXPECT_EQ(PrivateReleaseTrackAudioSubContext(track, 0, context), ok);
  EXPECT_FALSE((*track)->sound.hasSubContext);
}
