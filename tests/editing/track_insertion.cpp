/*
 * Inserts parts of tracks into other tracks, or into the same one, and checks which samples are
 * copied, which edits result and which pictures are then seen. Films are written as letters, one
 * for each frame of 10 units, and read back the same way, with a dot where nothing plays. Frames
 * that are decoded in another order than they are shown are added to the media first and get into
 * the track by a separate insertion. The later tests mix time scales and sound formats, stop a
 * copy halfway and try tracks that do not fit.
 */
#include <cstring>
#include <vector>

#include "editing/progress.h"
#include "host/clock.h"
#include "host/testing/clock.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/sound_descriptions.h"
#include "movie/records.h"
#include "tests/editing/film.h"

namespace {

// Rates have 16 bits behind the point, so this is 1.0. A negative rate plays backward.
constexpr Fixed normal = 0x10000;

std::int32_t samplesOf(Track track) { return GetMediaSampleCount(GetTrackMedia(track)); }

// A sample for addFrames, listed in the order of decoding. It is shown at its decode time plus the
// offset, and flags of 0 make it a key frame.
struct AddedFrame {
  // The four bytes of a pixel, and one more for the zero that ends a string literal, which is not
  // added to the media.
  char pixel[5];
  TimeValue64 displayOffset = 0, duration = frame;
  std::uint32_t flags = 0;
};
// Appends samples to the media only: the track shows them once an edit refers to them. They use
// the first sample description, so the media must have one already.
void addFrames(Track track, const std::vector<AddedFrame>& frames) {
  const Media media = GetTrackMedia(track);
  const OwnedHandle description(QRMemNewHandle(0));
  const auto handle = reinterpret_cast<SampleDescriptionHandle>(Handle{description});
  GetMediaSampleDescription(media, 1, handle);
  BeginMediaEdits(media);
  for (const AddedFrame& each : frames) {
    EXPECT_EQ(AddMediaSample2(media, each.pixel, 4, each.duration, each.displayOffset, handle, 1, each.flags,
                              nullptr),
              noErr);
  }
  EndMediaEdits(media);
}

// A data handler for memory that only knows offsets of 32 bits, as older ones do.
OSErr openOlder(Word, ComponentInstance instance) {
  const ComponentDescription memory{'dhlr', 'hndl', 'vlmr', 0, 0};
  ComponentInstance opened = nullptr;
  const OSErr error = OpenAComponent(FindNextComponent(nullptr, &memory), &opened);
  SetComponentInstanceStorage(instance, opened);
  return error;
}
OSErr closeOlder(ComponentInstance opened, ComponentInstance) { return CloseComponent(opened); }
// Writes the inner instance into the block, behind the parameters, and dispatches the same block
// again. The parameters stay untouched, so one function does for calls with quite different ones.
ComponentResult handOn(ComponentCallBlock* block, Word storage) {
  const auto opened = storage.to<ComponentInstance>();
  std::memcpy(reinterpret_cast<char*>(block + 1) + block->parameterBytes, &opened, sizeof opened);
  return CallComponentDispatch(block);
}
// Calls that are not listed here are not available, so an insertion has to manage with these.
constexpr ComponentOperation older[] = {
    {openComponentSelector, receiveCall<openOlder>},
    {closeComponentSelector, receiveCall<closeOlder>},
    {DataHSetDataRefSelector, handOn},
    {DataHPutDataSelector, handOn},
    {DataHScheduleDataSelector, handOn},
    {DataHOpenForReadSelector, handOn},
    {DataHOpenForWriteSelector, handOn},
    {DataHCloseForWriteSelector, handOn},
};

}  // namespace

TEST(TrackInsertion, CopiesWithinATrack) {
  // Each case starts with a new film of 40 units. For {0, 30, 10} the source must be read before
  // the track changes: rgb goes in behind the first r, and gb r follows it. In {10, 10, 60} the
  // track ends at 40, so 20 units of nothing come before the g.
  struct {
    TimeValue start, duration, time;
    std::string expected;
  } const cases[] = {
      {0, 20, 30, "rgbrgr"},                            // behind it
      {20, 20, 0, "brrgbr"},   {0, 30, 10, "rrgbgbr"},  // into itself
      {30, 30, 20, "rgr..br"},                          // the rest is nothing
      {10, 10, 40, "rgbrg"},   {10, 10, 60, "rgbr..g"},
  };
  for (const auto& c : cases) {
    Film film("rgbr");
    Track track = GetMovieIndTrack(film, 1);
    EXPECT_EQ(InsertTrackSegment(track, track, c.start, c.duration, c.time), noErr);
    std::string plays = film.plays();
    EXPECT_EQ(plays, c.expected) << c.start << " to " << c.time << ": " << editsOf(track);
  }
}

TEST(TrackInsertion, PlaysTheSamplesOfAnotherTrack) {
  Film from("rgbr"), to("kk");
  Track source = GetMovieIndTrack(from, 1), track = GetMovieIndTrack(to, 1);
  // From 15 to 35 there is half of g, all of b and half of r. The three samples are put behind the
  // 20 units that the media has, and 5 units into g is 25. The half of r plays too, but not at a
  // moment from which a letter is read.
  EXPECT_EQ(InsertTrackSegment(source, track, 15, 20, 10), noErr);
  EXPECT_EQ(editsOf(track), "10@0 20@25 10@10") << "it begins and ends inside a sample";
  EXPECT_EQ(to.plays(), "kgbk");
  EXPECT_EQ(samplesOf(track), 5);
  std::int16_t count = 0;
  GetMediaDataRefCount(GetTrackMedia(track), &count);
  EXPECT_EQ(count, 2) << "it refers to the data of the other one";
  EXPECT_EQ(from.plays(), "rgbr");

  // Just 10 of these 30 units exist in the source. The other 20 become nothing, because the track
  // goes on behind them.
  EXPECT_EQ(InsertTrackSegment(source, track, 30, 30, 0), noErr);
  EXPECT_EQ(to.plays(), "r..kgbk") << "the source ends earlier";
}

TEST(TrackInsertion, WhileEditingCopiesTheData) {
  Film to("k");
  Track track = GetMovieIndTrack(to, 1);
  {
    Film from("rgb");
    const Media media = GetTrackMedia(track);
    // New data are written to this reference, so it is chosen before editing begins.
    SetMediaDefaultDataRefIndex(media, 1);
    // While the media is being edited, the insertion writes the bytes into it instead of referring
    // to the source. The source is gone at the end of this block, before the film is played.
    ASSERT_EQ(BeginMediaEdits(media), noErr);
    EXPECT_EQ(InsertTrackSegment(GetMovieIndTrack(from, 1), track, 0, 30, 10), noErr);
    EXPECT_EQ(EndMediaEdits(media), noErr);
  }
  EXPECT_EQ(to.plays(), "krgb") << "the source and its data are gone";
}

TEST(TrackInsertion, WritesThroughOlderDataHandlers) {
  const Component component = RegisterComponent({{'dhlr', 'hndl', 'test'}, 1, "Older", older});
  {
    // The films live in a block of their own, so that they are gone, with their instances of the
    // component, before it is unregistered.
    const Film from("rgb"), to("k");
    Track track = GetMovieIndTrack(to, 1);
    const Media media = GetTrackMedia(track);
    SetMediaDefaultDataRefIndex(media, 1);
    ASSERT_EQ(SetMediaDataHandler(media, 1, component), noErr);
    ASSERT_EQ(BeginMediaEdits(media), noErr);
    EXPECT_EQ(InsertTrackSegment(GetMovieIndTrack(from, 1), track, 0, 30, 10), noErr);
    EXPECT_EQ(EndMediaEdits(media), noErr);
    EXPECT_EQ(to.plays(), "krgb");
  }
  UnregisterComponent(component);
}

// What several edits play is copied once, and what samples build upon is copied with them.
TEST(TrackInsertion, SharesSamples) {
  Film from("rg"), to("k");
  Track source = GetMovieIndTrack(from, 1), track = GetMovieIndTrack(to, 1);
  // The media then has red at 0, green at 10 and four samples from 20 on that cannot be decoded
  // without green.
  addFrames(source,
            std::vector<AddedFrame>(4, {"", 0, frame, sampleIsNotSync}));  // that build on another one
  // The sample at 40 needs those at 10, 20 and 30, which makes 4. Edits at 40, 30 and 52 need
  // everything from 10 to 60 once, which makes 5. In the last case the first two edits are joined,
  // and the third runs from 5 to 25 and so reaches a third sample.
  struct {
    std::vector<TrackEditEntry> edits;
    std::int32_t samples;
    std::string expected;
  } const cases[] = {
      {{{10, 40, normal}}, 4, "10@0 10@40"},
      {{{10, 40, normal}, {10, 30, normal}, {5, 52, normal}}, 5, "10@0 10@40 10@30 5@52"},
      {{{10, 0, normal}, {10, 10, normal}, {10, 5, 2 * normal}}, 3, "10@0 20@10 10@15*2.00"},
  };
  for (const auto& c : cases) {
    // Samples of earlier cases stay in the media, so new ones begin further behind each time. With
    // 5 samples that is 50, and the loop below moves the edits back by 50 - 10 to compare them.
    const TimeValue before = samplesOf(track) * frame;
    setEdits(source, c.edits);
    setEdits(track, {{10, 0, normal}});
    // The selection is longer than the source, but nothing follows it in the track, so no empty
    // edit is expected at the end.
    EXPECT_EQ(InsertTrackSegment(source, track, 0, 100, 10), noErr);
    const std::int32_t added = samplesOf(track) - before / frame;
    EXPECT_EQ(added, c.samples);
    // As if the samples were the first ones behind the black frame.
    for (std::int32_t i = 1; i < (*track)->edits.count; ++i) trackEdits(track)[i].mediaTime -= before - frame;
    EXPECT_EQ(editsOf(track), c.expected);
  }
}

// Frames that are shown in another order than they are decoded: red, blue, green become red, green, blue.
TEST(TrackInsertion, KeepsTheOrderOfDisplay) {
  Film from("k"), to("kk");
  Track source = GetMovieIndTrack(from, 1), track = GetMovieIndTrack(to, 1);
  // Decoded at 10, 20 and 30, these are shown at 10, 30 and 20.
  addFrames(source, {{"\0\xFF\0\0"},
                     {"\0\0\0\xFF", 10, frame, sampleIsNotSync},
                     {"\0\0\xFF\0", -10, frame, sampleIsNotSync}});
  InsertMediaIntoTrack(source, 0, 10, 30, normal);
  DeleteTrackSegment(source, 30, 10);
  ASSERT_EQ(from.plays(), "rgb");
  // Green is the last of the three to be decoded, so red and blue have to be copied too: 2 + 3
  // samples for an edit that shows one.
  EXPECT_EQ(InsertTrackSegment(source, track, 10, 10, 10), noErr);
  EXPECT_EQ(to.plays(), "kgk");
  EXPECT_EQ(samplesOf(track), 5) << "it builds upon the others";
  EXPECT_EQ(InsertTrackSegment(source, track, 0, 30, 0), noErr);
  EXPECT_EQ(to.plays(), "rgbkgk");
  // Green is decoded after blue but shown before it, so drawing whatever was decoded last would be
  // wrong here.
  SetMovieTimeValue(from, 25);
  UpdateMovie(from);
  MoviesTask(from, 0);
  EXPECT_EQ(screen((*from)->port, 1, 1), "b\n") << "the last one stays";
}

// Films that hold a picture for a while have frames that stay longer than they take to decode.
TEST(TrackInsertion, KeepsHowLongFramesStay) {
  Film from("k");
  Track source = GetMovieIndTrack(from, 1);
  // The third one is decoded at 30 and shown at 50, so the second stays from 20 to 50 although its
  // own duration is 10.
  addFrames(source, {{"\0\xFF\0\0"}, {"\0\0\xFF\0"}, {"\0\0\0\xFF", 2 * frame}});
  InsertMediaIntoTrack(source, 0, 10, 50, normal);
  DeleteTrackSegment(source, 50, 10);
  ASSERT_EQ(from.plays(), "rgggb");
  const Film inside;
  EXPECT_EQ(InsertMovieSegment(from, inside, 30, 20, 0), noErr);
  EXPECT_EQ(inside.plays(), "gb");
  const Film held;
  EXPECT_EQ(InsertMovieSegment(from, held, 20, 20, 0), noErr);
  EXPECT_EQ(InsertMovieSegment(from, held, 0, 10, 20), noErr);
  // What remains of green lies further behind its beginning than the 10 units that it takes to
  // decode, and has to be green all the same.
  EXPECT_EQ(DeleteMovieSegment(held, 0, 10), noErr);
  EXPECT_EQ(held.plays(), "gr");
}

// The durations of samples belong to the order in which they are decoded: what the last frame has of them may be
// that of another one.
TEST(TrackInsertion, KeepsHowLongTheLastFrameStays) {
  Film from("k");
  const Track source = GetMovieIndTrack(from, 1);
  // Blue is shown last, at 30, and its own duration is 10. The 40 units of green, which is decoded
  // behind it, make the media end at 70, so blue stays for 40.
  addFrames(source, {{"\0\xFF\0\0"},
                     {"\0\0\0\xFF", frame, frame, sampleIsNotSync},
                     {"\0\0\xFF\0", -frame, 4 * frame, sampleIsNotSync}});
  EXPECT_EQ(GetMediaDisplayEndTime(GetTrackMedia(source)), 7 * frame);
  ASSERT_EQ(InsertMediaIntoTrack(source, -1, frame, 6 * frame, normal), noErr);
  ASSERT_EQ(from.plays(), "krgbbbb");
  const Film held;
  // The part begins 20 units into blue, where the duration of that sample is already over.
  EXPECT_EQ(InsertMovieSegment(from, held, 5 * frame, 2 * frame, 0), noErr);
  EXPECT_EQ(InsertMovieSegment(from, held, 0, frame, 2 * frame), noErr);
  EXPECT_EQ(held.plays(), "bbk");
}

// Where pictures follow each other unevenly, a key frame can be shown before the time at which it is decoded.
TEST(TrackInsertion, KeepsFramesThatAreShownEarly) {
  Film from("k"), to("k");
  const Track source = GetMovieIndTrack(from, 1);
  // Green is decoded at 40 but shown at 30. The edit below ends at 40, so a search by decode time
  // would find red for all of it.
  addFrames(source, {{"\0\xFF\0\0", 0, 3 * frame}, {"\0\0\xFF\0", -frame}});
  ASSERT_EQ(InsertMediaIntoTrack(source, -1, frame, 3 * frame, normal), noErr);
  ASSERT_EQ(from.plays(), "krrg");
  const Film part;
  EXPECT_EQ(InsertMovieSegment(from, part, 3 * frame, frame, 0), noErr);
  EXPECT_EQ(part.plays(), "g");
  EXPECT_EQ(InsertTrackSegment(source, GetMovieIndTrack(to, 1), 3 * frame, frame, frame), noErr);
  EXPECT_EQ(to.plays(), "kg");
}

// The library makes no such parts, but other programs do.
TEST(TrackInsertion, KeepsPartsThatPlayBackward) {
  Film from("rgbkkk");
  // The second edit begins at 29, the last unit of blue, and runs down to 0. At 30 the next
  // picture would be shown.
  setEdits(GetMovieIndTrack(from, 1), {{30, 0, normal}, {30, 29, -normal}});
  ASSERT_EQ(from.plays(), "rgbbgr");
  // The part from 20 to 50 contains the turn, so it needs a piece in each direction.
  const struct {
    TimeValue start, duration;
    std::string plays;
  } parts[] = {{0, 60, "rgbbgr"}, {20, 30, "bbg"}, {30, 30, "bgr"}, {40, 10, "g"}};
  for (const auto& each : parts) {
    const Film part;
    EXPECT_EQ(InsertMovieSegment(from, part, each.start, each.duration, 0), noErr);
    EXPECT_EQ(part.plays(), each.plays);
  }
}

TEST(TrackInsertion, ConvertsBetweenTimeScales) {
  Film from("rgb"), to("k");
  ASSERT_EQ(SetMovieTimeScale(from, 1000), noErr);  // a frame lasts 16.67 units
  Track source = GetMovieIndTrack(from, 1), track = GetMovieIndTrack(to, 1);
  // In units of the other movie these last 0.6, 0.6, 0.6 and 4.2. Rounded one by one they would
  // make 7, but together they are 6, which end at 16 behind the 10 units of black.
  setEdits(source, {{1, 0, normal}, {1, 10, normal}, {1, 20, normal}, {7, 0, normal}});
  EXPECT_EQ(InsertTrackSegment(source, track, 0, 10, 10), noErr);
  EXPECT_EQ((*track)->duration, 16) << "nothing is lost when short edits are rounded";

  // A moment of a fine movie can show a frame of which the media's own scale does not know that it has begun.
  ASSERT_EQ(SetMovieTimeScale(from, 6000), noErr);
  // These are 10.5 units of the media, whose second frame begins at 10. It is seen for the last 5
  // of the 105 units, so two samples are needed.
  setEdits(source, {{105, 0, normal}});
  const std::int32_t before = samplesOf(track);
  EXPECT_EQ(InsertTrackSegment(source, track, 0, 105, 0), noErr);
  EXPECT_EQ(samplesOf(track), before + 2);
}

// The moments of a film lie up to one behind the beginnings of its pictures, where those of a finer one need not.
TEST(TrackInsertion, ShowsOnlyWhatWasSelectedInFinerFilms) {
  constexpr std::pair<int, int> selections[] = {
      {1, 3},          // begins further inside its first picture than it ends inside the next one
      {0, 1}, {5, 7},  // the other way round
      {2, 7}, {6, 7},
  };
  const Film from;
  const MemoryTrack source(from, 'vide', Rect{0, 0, 1, 1});
  const std::string pictures = "rgbrgbrg";
  for (const char picture : pictures)
    source.add(std::vector{picture == 'r' ? red : picture == 'g' ? green : blue}, 25);
  ASSERT_EQ(SetMovieTimeScale(from, 100), noErr);
  setEdits(source, {{33, 0, normal}});
  // The first moment that shows a picture. One moment is 6 units of the media, so the beginning is
  // divided by 6 and rounded up: picture 1 begins at 25 and is seen from moment 5, which is 30,
  // and picture 3 begins at 75 and is seen from moment 13, which is 78.
  const auto startOf = [](int picture) { return (picture * 25 + 5) / 6; };
  // Inserts directly, or by way of a clip that is copied and pasted. Both ways have to show the
  // same pictures.
  const auto insert = [&](Movie to, TimeValue start, TimeValue duration, bool isPasted) {
    if (!isPasted) return InsertMovieSegment(from, to, start, duration, frame);
    SetMovieSelection(from, start, duration);
    const Movie clip = CopyMovieSelection(from);
    SetMovieSelection(to, frame, 0);
    PasteMovieSelection(to, clip);
    DisposeMovie(clip);
    return GetMoviesError();
  };
  // Each selection is used twice, pasted when i is even and inserted directly when it is odd.
  for (std::size_t i = 0; i < 2 * std::size(selections); ++i) {
    const auto& [first, behind] = selections[i / 2];
    const Film to("kk");
    // The selection from 5 to 13 covers 30 to 78 in the media. Taken literally, its last 3 units
    // would show picture 3 in the finer film, which was not selected.
    ASSERT_EQ(insert(to, startOf(first), startOf(behind) - startOf(first), i % 2 == 0), noErr);
    std::string seen;
    constexpr OSType video = 'vide';
    // Notes one letter at each change, so a picture that lasts a single unit is noticed like a
    // whole one. The limit ends the loop if the search never comes to an end.
    for (TimeValue time = 0; time >= 0 && seen.size() < 10;) {
      SetMovieTimeValue(to, time);
      UpdateMovie(to);
      MoviesTask(to, 0);
      seen += screen((*Movie{to})->port, 1, 1)[0];
      GetMovieNextInterestingTime(to, nextTimeStep, 1, &video, time, normal, &time, nullptr);
    }
    const auto count = static_cast<std::size_t>(behind - first);
    EXPECT_EQ(seen, 'k' + pictures.substr(static_cast<std::size_t>(first), count) + 'k')
        << editsOf(GetMovieIndTrack(to, 1));
  }
}

// A film can count in moments that are longer than its pictures, and does not show all of them.
TEST(TrackInsertion, PlaysAllPicturesOfCoarseFilmsInFinerOnes) {
  const Film from, to;
  const MemoryTrack source(from, 'vide', Rect{0, 0, 1, 1});
  for (int i = 0; i < 5; ++i) source.add(std::vector{i % 2 == 0 ? red : blue}, 16);
  // A moment now lasts 25 units of the media, so the 80 units make 3 moments, which show the
  // pictures 0, 1 and 3.
  ASSERT_EQ(SetMovieTimeScale(from, 24), noErr);
  ASSERT_EQ(InsertMovieSegment(from, to, 0, 3, 0), noErr);
  // A single edit of 3 * 25 units runs through all five pictures, so the two that the coarse film
  // skipped are there again.
  EXPECT_EQ(editsOf(GetMovieIndTrack(to, 1)), "75@0");
}

// Films in fragments have many frames in a sample. Those would not last as long as they are heard.
TEST(TrackInsertion, KeepsTheSpeedOfPlainSound) {
  const Film film;
  constexpr std::uint32_t frames = 1000;
  // Adds a track with one sample of 1000 frames of 2 bytes each. The scale is how the media counts
  // and the rate is how fast the frames are heard, and the two may differ.
  const auto addSound = [&](TimeScale scale, double rate) {
    const AudioStreamBasicDescription format{rate, 'lpcm', audioIsSigned | audioIsPacked, 2, 1, 2, 1, 16, 0};
    SoundDescriptionHandle description = nullptr;
    EXPECT_EQ(KMSoundDescriptionCreate(&format, nullptr, 0, nullptr, 0, 'mvlo', &description), noErr);
    // The data reference leads to no data. The sample is only described and never played, so none
    // are missed.
    const OwnedHandle owned(reinterpret_cast<Handle>(description)), nowhere(NewHandleClear(sizeof(Handle)));
    const Track track = NewMovieTrack(film, 0, 0, 0x100);
    const Media media = NewTrackMedia(track, 'soun', scale, nowhere, 'hndl');
    EXPECT_EQ(AddMediaSampleReference(media, 0, 2 * frames, static_cast<TimeValue>(frames * scale / rate),
                                      reinterpret_cast<SampleDescriptionHandle>(description), 1, 0, nullptr),
              noErr);
    EXPECT_EQ(InsertMediaIntoTrack(track, 0, 0, GetMediaDuration(media), normal), noErr);
    return track;
  };
  const Track sound = addSound(44100, 44100);
  // The 1000 frames last 1088.4 units of 48000, which no whole duration can express, but exactly
  // 2000 units of 88200.
  EXPECT_EQ(InsertTrackSegment(sound, addSound(48000, 48000), 0, 10, 0), differentMediaTypes);
  EXPECT_EQ(InsertTrackSegment(sound, addSound(88200, 44100), 0, 10, 0), noErr);
}

TEST(TrackInsertion, CanBeStopped) {
  StoppedClock clock;
  Film from("rgbrgbrgb"), to("k");
  // The clock comes in through the last argument and is moved on by each call. Any insertion that
  // asks this function is told to stop.
  const auto stop = [](Movie, std::int16_t, std::int16_t, Fixed, Word clockToAdvance) {
    clockToAdvance.to<StoppedClock*>()->advance(1);
    return OSErr{-128};
  };
  SetMovieProgressProc(from, stop, &clock);
  Track source = GetMovieIndTrack(from, 1), track = GetMovieIndTrack(to, 1);
  // These edits leave out a frame between each two, so they cannot be joined and are copied in
  // several steps.
  setEdits(source, {{10, 0, normal}, {10, 20, normal}, {10, 40, normal}, {10, 60, normal}});
  (*from)->progress.operation = progressCopy;  // a part of it
  (*from)->progress.total = 1000;
  // A copy that was stopped leaves nothing behind: the track has its one edit as before.
  EXPECT_EQ(InsertTrackSegment(source, track, 0, 40, 0), stoppedByProgress);
  EXPECT_EQ(editsOf(track), "10@0");
}

TEST(TrackInsertion, NeedsTracksThatGoTogether) {
  Film film("rgb");
  const MemoryTrack text(film, 'text', {0, 0, 1, 1});
  Track track = GetMovieIndTrack(film, 1), none = NewMovieTrack(film, 0, 0, 0);
  EXPECT_EQ(InsertTrackSegment(track, text, 0, 10, 0), differentMediaTypes);
  EXPECT_EQ(InsertTrackSegment(track, none, 0, 10, 0), invalidMedia);
  // The source ends at 30 and cannot begin at 31. The time at which something is inserted may lie
  // behind the end, but not before 0.
  EXPECT_EQ(InsertTrackSegment(track, track, 31, 10, 0), noSampleAtTime);
  EXPECT_EQ(InsertTrackSegment(track, track, 0, 10, -1), noSampleAtTime);
  EXPECT_EQ(InsertTrackSegment(track, track, 0, 0, 0), badDuration);
  EXPECT_EQ(InsertTrackSegment(track, nullptr, 0, 10, 0), invalidTrack);

  // The same bytes are other letters in other languages.
  constexpr std::int16_t german = 2, russian = 32;
  const MemoryTrack other(film, 'text', {0, 0, 1, 1});
  TextDescription description{};
  description.size = sizeof description;
  description.type = 'text';
  OwnedHandle handle;
  PtrToHand(&description, handle.out(), sizeof description);
  // The first two bytes are the length of the text, which is 1. The letter is not an ASCII one, so
  // which letter it is depends on the language.
  other.add(handle, std::string("\0\1\xF0", 3), 10);
  SetMediaLanguage(other.media, russian);
  // Nothing but the language of the source changes between the two attempts, so that alone decides
  // whether the tracks go together.
  EXPECT_EQ(InsertTrackSegment(other, text, 0, 10, 0), differentMediaTypes);
  SetMediaLanguage(other.media, german);
  EXPECT_EQ(InsertTrackSegment(other, text, 0, 10, 0), noErr);
}
