/*
 * Checks what a media and its handler owe each other: a handler describes itself, is replaced
 * without loss of samples or data references, is told about its movie, shares samples with clones
 * and lets settings be stored as atoms. Most state is compared from outside, by reading it before
 * and after a call. The real handlers are found by component type, while the test handler is used
 * where a call must be recorded or made to fail.
 */
#include "movie/media_handlers.h"

#include <cstring>

#include "host/memory.h"
#include "kinemo/atoms.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "kinemo/handles.h"
#include "kinemo/media_data.h"
#include "kinemo/media_samples.h"
#include "kinemo/movie_time.h"
#include "kinemo/time_bases.h"
#include "movie/media.h"
#include "movie/records.h"
#include "tests/movie/descriptions.h"
#include "tests/movie/sample_tables.h"
#include "tests/movie/test_handler.h"

namespace {

// Finds the first registered media handler of a subtype. The zero fields of the description match
// any component, and the result is null when there is none.
Component handlerFor(OSType type) {
  const ComponentDescription description{'mhlr', type, 0, 0, 0};
  return FindNextComponent(nullptr, &description);
}

// All that a media's table says of its samples.
std::string samplesOf(Media media) {
  Owned<KMSampleTable> table;
  if (CopyMediaMutableSampleTable(media, 0, nullptr, 0, 0, table.out()) != noErr) return "none";
  std::string all;
  // Sample numbers start at 1. Each sample gives six values and a slash, so a sample of 20 bytes
  // at offset 100 that lasts 10 reads "100 20 10 0 1 0 / " when it has no display offset,
  // description 1 and no flags. Comparing two such strings finds a change in any of these values.
  for (std::int64_t i = 1; i <= KMSampleTableGetNumberOfSamples(table); ++i) {
    for (const std::int64_t value :
         {KMSampleTableGetDataOffset(table, i), std::int64_t{KMSampleTableGetDataSizePerSample(table, i)},
          KMSampleTableGetDecodeDuration(table, i), KMSampleTableGetDisplayOffset(table, i),
          std::int64_t{KMSampleTableGetSampleDescriptionID(table, i)},
          std::int64_t{KMSampleTableGetSampleFlags(table, i)}}) {
      all += std::to_string(value) + " ";
    }
    all += "/ ";
  }
  return all;
}

}  // namespace

TEST(MediaHandlers, DescribeThemselves) {
  const TestMovie movie;
  struct {
    OSType type, characteristic;
  } const kinds[] = {{'vide', 'eyes'}, {'soun', 'sndi'}, {'text', 'text'}, {'gnrc', 0}};
  for (const auto& kind : kinds) {
    const Media media = NewTrackMedia(movie.addTrack(), kind.type, 600, nullptr, 0);
    ASSERT_NE(media, nullptr);
    OSType type = 0, manufacturer = 0;
    Str255 name = {};
    EXPECT_EQ(GetMediaHandlerDescription(media, &type, name, &manufacturer), noErr);
    EXPECT_EQ(type, kind.type);
    // A Str255 keeps its length in its first byte, so this asks for a name that is not empty.
    EXPECT_GT(name[0], 0);
    bool has = false;
    MediaHasCharacteristic(GetMediaHandler(media), kind.characteristic, &has);
    // The generic handler is asked for characteristic 0, which it must deny; the others must have
    // the one in their row.
    EXPECT_EQ(has, kind.characteristic != 0);
    EXPECT_EQ((*media)->hasSoundCharacteristic, kind.type == 'soun');
  }
  ComponentInstance instance = nullptr;
  EXPECT_EQ(InitMediaProcs('none', &instance), noHandlerFound);
}

TEST(MediaHandlers, TakeOverWhatTheOldOneHad) {
  const TestHandler test;
  const TestMovie movie;
  const Media media = NewTrackMedia(movie.addTrack(), 'gnrc', 600, nullptr, 0);
  std::int16_t index = 0;
  for (const char* place : {"first", "second"}) {
    OwnedHandle dataRef;
    QRMemPtrToHand(place, dataRef.out(), static_cast<Size>(std::strlen(place)));
    EXPECT_EQ(AddMediaDataRef(media, &index, dataRef, 'word'), noErr);
  }
  EXPECT_EQ(index, 2);
  // Runs that go on, changes of every kind, and data beyond 4 GB.
  const Owned<KMSampleTable> table = tableOf({{5, 10, 0, 100, 20},
                                              {3, 10, 0, 200, 20},
                                              {2, 12, -4, 260, 20, 0, 1},
                                              {1, 9, 30, std::int64_t{5} << 30, 77, 0, 2}});
  // The numbers 1, 2 and 3, 2 count entries of the table, not samples: two runs go in under each
  // description, which makes 5 + 3 + 2 + 1 = 11 samples.
  EXPECT_EQ(AddSampleTableEntriesToMedia(media, Description(1), table, 1, 2, nullptr), noErr);
  EXPECT_EQ(AddSampleTableEntriesToMedia(media, Description(2, 'othr'), table, 3, 2, nullptr), noErr);
  const std::string samples = samplesOf(media);
  const TimeValue64 displayEnd = GetMediaDisplayEndTime(media);
  ASSERT_EQ(GetMediaSampleCount(media), 11);

  const ComponentInstance old = GetMediaHandler(media);
  EXPECT_EQ(SetMediaHandler(media, handlerFor('vide')), noErr);
  EXPECT_NE(GetMediaHandler(media), old);
  EXPECT_FALSE(isOpenInstance(old));
  OSType mediaType = 0;
  EXPECT_EQ(GetMediaHandlerDescription(media, &mediaType, nullptr, nullptr), noErr);
  EXPECT_EQ(mediaType, OSType{'vide'}) << "or another kind of handler would read the stored media";
  EXPECT_EQ(samplesOf(media), samples);
  EXPECT_EQ(GetMediaDisplayEndTime(media), displayEnd);
  // Flag 1 marks the two samples of the third run as not sync. The flag 2 of the last one does
  // not, so 5 + 3 + 1 = 9 remain.
  EXPECT_EQ(GetMediaSyncSampleCount(media), 9);
  OwnedHandle dataRef;
  OSType type = 0;
  EXPECT_EQ(GetMediaDataRef(media, 2, dataRef.out(), &type, nullptr), noErr);
  EXPECT_EQ(type, OSType{'word'});
  EXPECT_EQ(std::string_view(*Handle{dataRef}, 6), "second");

  // After a failure the media has the handler that it had.
  const ComponentInstance kept = GetMediaHandler(media);
  const ComponentDescription clock{'clok', 0, 0, 0, 0};
  EXPECT_EQ(SetMediaHandler(media, FindNextComponent(nullptr, &clock)), unsuitableComponent);
  // This handler is of the right component type, so it gets further than the clock did. The failed
  // change must close it again, hence the count of 0 instances.
  EXPECT_NE(SetMediaHandler(media, test.component), noErr) << "it cannot read what is stored";
  EXPECT_EQ(CountComponentInstances(test.component), 0);
  EXPECT_EQ(GetMediaHandler(media), kept);
  EXPECT_EQ(samplesOf(media), samples);
}

TEST(MediaHandlers, TakeTheClockOfTheMovieWithThem) {
  const TestMovie movie;
  const Track track = movie.addTrack();
  const Media media = NewTrackMedia(track, 'gnrc', 600, nullptr, 0);
  const ComponentDescription clocks{'clok', 0, 0, 0, 0};
  const ComponentInstance clock = OpenComponent(FindNextComponent(nullptr, &clocks));
  SetMovieMasterClock(movie, clock, nullptr);
  (*movie.movie)->clock.source = track;
  // The track is recorded as the source of the movie's clock, so a change of its handler must take
  // that clock out of the time base. The test opened the instance itself and closes it only after
  // that.
  EXPECT_EQ(SetMediaHandler(media, handlerFor('vide')), noErr);
  EXPECT_NE(GetTimeBaseMasterClock(GetMovieTimeBase(movie)), clock);
  CloseComponent(clock);
}

TEST(MediaHandlers, LearnOfTheirMovie) {
  TestHandler handler;
  const TestMovie movie;
  const Track track = movie.addMedia(1000);
  (*track)->volume = -256;
  (*track)->width = 0x10000;
  (*movie.movie)->duration = 77;
  handler.told();
  EXPECT_EQ(CallMediaGetMovieComplete((*track)->media, 5), noErr);
  const MediaMovieCompleteRecord& record = handler.movieComplete;
  EXPECT_EQ(record.recordVersion, 3);
  EXPECT_EQ(Media{record.media}, (*track)->media);
  EXPECT_EQ(TimeScale{record.mediaTimeScale}, 1000);
  EXPECT_EQ(TimeValue{record.movieDuration}, 77);
  // The track's volume of -256 is negative and reaches the handler as 0.
  EXPECT_EQ(record.volume, 0);
  EXPECT_EQ(std::uint32_t{record.flags}, 5u);
  // With no active segment set, the handler is given the whole movie, from 0 to its duration of
  // 77.
  EXPECT_EQ(handler.told(), "complete segment0-77");
  (*movie.movie)->activeSegment = {10, 20};
  EXPECT_EQ(CallMediaGetMovieComplete((*track)->media, 0), noErr);
  EXPECT_EQ(handler.told(), "complete segment10-20");

  struct {
    OSErr answered, result;
  } const failures[] = {{unresolvedDataRef, noErr}, {-9472, noErr}, {-50, -50}};
  // The first two errors say that data is missing and are not passed on, while -50 is. All three
  // leave the track disabled, and enabling it again is refused with trackDataMissing. Clearing the
  // state flags lets each round start afresh.
  for (const auto& failure : failures) {
    (*track)->stateFlags = 0;
    SetTrackEnabled(track, true);
    handler.completeError = failure.answered;
    EXPECT_EQ(CallMediaGetMovieComplete((*track)->media, 0), failure.result);
    EXPECT_FALSE(GetTrackEnabled(track));
    SetTrackEnabled(track, true);
    EXPECT_EQ(GetMoviesError(), trackDataMissing);
  }
  handler.completeError = noErr;
  ASSERT_NE(NewTrackMedia(track, 'test', 600, nullptr, 0), nullptr);
  SetTrackEnabled(track, true);
  EXPECT_TRUE(GetTrackEnabled(track)) << "another media is another chance";
}

TEST(MediaHandlers, ShareTheirSamplesWithClones) {
  const TestMovie movie;
  const Media source = NewTrackMedia(movie.addTrack(), 'vide', 600, nullptr, 0);
  OSErr error = 0;
  // Type and scale are 0 here because a clone takes them from its source.
  const Media clone = NewTrackMediaLocal_priv(movie.addTrack(), 0, 0, nullptr, 0, &error, nullptr, source, 1);
  ASSERT_EQ(error, noErr);
  const Owned<KMSampleTable> table = tableOf({{3, 10}});
  // Added to the source after the cloning, the samples still appear in the clone, 3 of 10 units
  // each, so the table is shared and not copied.
  EXPECT_EQ(AddSampleTableEntriesToMedia(source, Description(), table, 1, 1, nullptr), noErr);
  EXPECT_EQ(GetMediaSampleCount(clone), 3);
  EXPECT_EQ(GetMediaDuration(clone), 30);
  DisposeTrackMedia(source);
  EXPECT_EQ(GetMediaSampleCount(clone), 3) << "they last as long as one of the media";
}

TEST(MediaHandlers, KeepSettingsAsAtoms) {
  const TestHandler withoutInterest;
  const TestMovie movie;
  const Media media = NewTrackMedia(movie.addTrack(), 'gnrc', 600, nullptr, 0);
  KMAtomContainer map = nullptr;
  EXPECT_EQ(GetMediaInputMap(media, nullptr), paramErr);
  ASSERT_EQ(GetMediaInputMap(media, &map), noErr);
  EXPECT_EQ(KMCountChildrenOfType(map, 0, 0), 0) << "an empty one when there is none";
  KMInsertChild(map, 0, 'in  ', 1, 0, 0, nullptr, nullptr);

  // Both settings keep the same rules, so one loop runs them through pointers to their functions:
  // setting raises the media's seed, and getting returns an equal container of its own that the
  // caller disposes.
  struct {
    OSErr (*set)(Media, KMAtomContainer);
    OSErr (*get)(Media, KMAtomContainer*);
  } const settings[] = {{SetMediaInputMap, GetMediaInputMap}, {SetMediaPropertyAtom, GetMediaPropertyAtom}};
  for (const auto& setting : settings) {
    const std::uint32_t seed = GetMediaSeed(media);
    EXPECT_EQ(setting.set(media, map), noErr);
    EXPECT_GT(GetMediaSeed(media), seed);
    KMAtomContainer copy = nullptr;
    ASSERT_EQ(setting.get(media, &copy), noErr);
    EXPECT_NE(copy, map);
    EXPECT_TRUE(EqualHandles(copy, map));
    KMDisposeAtomContainer(copy);
  }
  EXPECT_EQ(SetMediaInputMap(GetTrackMedia(movie.addMedia()), map), noErr);
  KMDisposeAtomContainer(map);
  // Setting null removes the map, and the field in the record becomes null again.
  EXPECT_EQ(SetMediaInputMap(media, nullptr), noErr);
  EXPECT_EQ((*media)->inputMap, nullptr);
}
