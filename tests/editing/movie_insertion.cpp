/*
 * Edits small films and checks what plays afterwards, how many tracks there are and what they
 * kept. The films are written as letters of ten units each, so that results can be compared as
 * short texts of colours or edits. Several tests insert the same clip twice: the first time it may
 * need new tracks, the second time it has to go on in those. The tests with short memory let the
 * nth request fail and raise n until the edit gets by without a failure, and they build a new film
 * for each round.
 */
#include <set>

#include "editing/editing.h"
#include "host/grevel/transfer.h"
#include "host/quorel/record.h"
#include "host/testing/memory.h"
#include "kinemo/calls/media_handler.h"
#include "movie/records.h"
#include "tests/editing/film.h"
#include "tests/support/sound_movie.h"

namespace {

std::int32_t samplesOf(Track track) { return GetMediaSampleCount(GetTrackMedia(track)); }

// A kind of media of a plug-in's own, 'ours', which leaves all calls to the generic handler.
class OwnKindOfMedia {
 public:
  // Registers a handler that knows the same calls as the generic one. It tries the selectors from
  // 0 to 32,767 and lists those that the generic handler has, while open and close are its own.
  // The counter is an int because a 16 bit one could not get past INT16_MAX to end the loop.
  OwnKindOfMedia() {
    const ComponentDescription generic{'mhlr', 'gnrc', 0, 0, 0};
    std::vector<ComponentOperation> all{{openComponentSelector, receiveCall<open>},
                                        {closeComponentSelector, receiveCall<close>}};
    for (int selector = 0; selector <= INT16_MAX; ++selector) {
      const auto number = static_cast<std::int16_t>(selector);
      if (recordOf(FindNextComponent(nullptr, &generic))->operations.find(number))
        all.push_back({number, handOn});
    }
    component_ = RegisterComponent({{'mhlr', 'ours', 'test', 0, 0}, 1, "Ours", all, {}});
  }
  ~OwnKindOfMedia() { UnregisterComponent(component_); }

 private:
  // Each instance opens a generic handler and keeps it as its storage, which is what close and
  // handOn get as their first argument.
  static OSErr open(Word, ComponentInstance instance) {
    SetComponentInstanceStorage(instance, OpenDefaultComponent('mhlr', 'gnrc'));
    return noErr;
  }
  // Closes the generic instance that open made, or one would be left over for each media.
  static OSErr close(Word generic, ComponentInstance) { return CloseComponent(ComponentInstance{generic}); }
  static ComponentResult handOn(ComponentCallBlock* block, Word generic) {
    const ComponentInstance instance{generic};
    // The instance that a call is for lies behind the parameters in the block. It is replaced by
    // the generic one and the same block is dispatched again. Without the replacement the call
    // would come back here.
    std::memcpy(reinterpret_cast<char*>(block + 1) + block->parameterBytes, &instance, sizeof instance);
    return CallComponentDispatch(block);
  }
  Component component_;
};

}  // namespace

TEST(MovieInsertion, GoesOnInTracksThatAreAlike) {
  Film from("rgb"), to("kk");
  to.addTrack("kkk", 5);
  SetTrackVolume(GetMovieIndTrack(to, 2), 7);  // not like the source
  ASSERT_EQ(InsertMovieSegment(from, to, 10, 20, 10), noErr);
  EXPECT_EQ(GetMovieTrackCount(to), 2);
  // The clip "gb" joins the media behind its own 20 units and therefore plays from 20 on. It
  // splits the old edit at 10, and the rest of that follows with 10@10.
  EXPECT_EQ(editsOf(GetMovieIndTrack(to, 1)), "10@0 20@20 10@10");
  EXPECT_EQ(editsOf(GetMovieIndTrack(to, 2)), "10@0 20@- 20@10") << "it stays in step";
  EXPECT_EQ(to.plays(), "kgbkk");

  // In a language of its own it needs a track of its own.
  SetMediaLanguage(GetTrackMedia(GetMovieIndTrack(from, 1)), 1);
  // The insertion is at 50, where the longer track ends, so the red frame comes last, in a third
  // track.
  ASSERT_EQ(InsertMovieSegment(from, to, 0, 10, 50), noErr);
  EXPECT_EQ(GetMovieTrackCount(to), 3);
  EXPECT_EQ(to.plays(), "kgbkkr");

  // A film can be its own source: "gb", from 10 to 30, is put in front of "kgbkkr", and no track
  // is added.
  EXPECT_EQ(InsertMovieSegment(to, to, 10, 20, 0), noErr);
  EXPECT_EQ(GetMovieTrackCount(to), 3);
  EXPECT_EQ(to.plays(), "gbkgbkkr");
  EXPECT_EQ(InsertMovieSegment(from, to, 0, 10, -1), noSampleAtTime);
  EXPECT_EQ(InsertMovieSegment(from, nullptr, 0, 10, 0), invalidMovie);
}

// In a track of others a clip would be mixed, heard or turned as they are.
TEST(MovieInsertion, KeepsWhatMakesAClipDiffer) {
  constexpr RGBColor half{0x8000, 0x8000, 0x8000};
  const auto mixes = [=](std::int32_t mode) {
    return [=](Track picture, Track) {
      // The mode belongs to the handler of the media, not to the track, so tracks that look alike
      // otherwise can still differ in it.
      EXPECT_EQ(MediaSetGraphicsMode(GetMediaHandler(GetTrackMedia(picture)), mode, &half), noErr);
    };
  };
  const auto lies = [](Fixed width, const MatrixRecord& matrix) {
    // This keeps a copy of the matrix, since the one passed in is a temporary that is gone when
    // the case runs.
    return [=](Track picture, Track) {
      SetTrackDimensions(picture, width, width);
      SetTrackMatrix(picture, &matrix);
    };
  };
  constexpr Fixed one = 0x10000;
  // Each case changes the clip in one way. What counts is the result on the screen: twice the
  // width at half the scale is the same picture, but twice the width alone is not. The turned one
  // covers the same square, as its matrix maps x to 1 - y and y to x, and yet it needs a track of
  // its own.
  const struct {
    const char* what;
    std::function<void(Track picture, Track sound)> change;
    // Tracks that the film gets in addition to its picture and its sound.
    int newTracks;
  } cases[] = {
      {"plain", mixes(copyMode), 0},
      {"plain, as cameras say it", mixes(ditherMode), 0},
      {"translucent", mixes(blendMode), 1},
      {"four times as many pixels", lies(2 * one, {one / 2, 0, 0, 0, one / 2, 0, 0, 0, 0x40000000}), 0},
      {"larger", lies(2 * one, identityMatrix), 1},
      {"turned in its place", lies(one, {0, one, 0, -one, 0, 0, one, 0, 0x40000000}), 1},
      {"from the left",
       [](Track, Track sound) { MediaSetSoundBalance(GetMediaHandler(GetTrackMedia(sound)), -128); }, 1},
      {"moved with its pictures",
       [](Track, Track sound) {
         // Moves the sound by five pixels. Sound has no place on the screen, so this must not keep
         // it out of the film's track.
         constexpr MatrixRecord beside{one, 0, 0, 0, one, 0, 5 * one, 0, 0x40000000};
         SetTrackMatrix(sound, &beside);
       },
       0},
  };
  for (const auto& [what, change, newTracks] : cases) {
    const Film clip("r"), film("k");
    const auto silence = [](auto...) { return 0.0; };
    addSoundTrack(film, 600, 1, 10, silence);
    // The pictures are track 1 whichever argument is evaluated first, because the clip was made
    // with them.
    change(GetMovieIndTrack(clip, 1), addSoundTrack(clip, 600, 1, 10, silence));
    ASSERT_EQ(InsertMovieSegment(clip, film, 0, 10, 10), noErr);
    EXPECT_EQ(GetMovieTrackCount(film), 2 + newTracks) << what;
  }
}

// Other programs find the chapters of films there. The times in it would be wrong.
TEST(MovieInsertion, EditedFilmsLoseTheirListOfChapters) {
  // The clip has no list itself, so a list found in the film after an edit is the film's old one.
  const Film clip("k");
  const auto hasList = [](Movie movie) { return CountUserDataType(GetMovieUserData(movie), 'chpl') > 0; };
  const std::pair<const char*, std::function<void(Movie)>> edits[] = {
      {"delete", [](Movie film) { DeleteMovieSegment(film, 10, 10); }},
      {"scale", [](Movie film) { ScaleMovieSegment(film, 0, 10, 20); }},
      {"insert", [&](Movie film) { InsertMovieSegment(clip, film, 0, 10, 10); }},
      {"insert nothing", [](Movie film) { InsertEmptyMovieSegment(film, 0, 10); }},
      {"repeat", [](Movie film) { InsertMovieSegment(film, film, 0, 10, 0); }},
      {"append", [&](Movie film) { InsertMovieSegment(clip, film, 0, 10, 30); }},
  };
  // A list stays right only while the times before it in the film stay the same. That holds for a
  // copy of the whole film and for a clip appended at 30, its end. A copy of 10 to 20 and the
  // other edits shift or remove something, so the list has to go. Its content does not matter
  // here, so three letters of the name serve.
  for (const auto& [name, edit] : edits) {
    const Film film("rgb");
    ASSERT_EQ(SetUserDataItem(GetMovieUserData(film), name, 3, 'chpl', 1), noErr);
    SetMovieSelection(film, 0, 30);
    const Movie whole = CopyMovieSelection(film);
    EXPECT_TRUE(hasList(whole)) << name;
    SetMovieSelection(film, 10, 10);
    const Movie part = CopyMovieSelection(film);
    EXPECT_FALSE(hasList(part)) << name;
    edit(film);
    EXPECT_EQ(hasList(film), name == std::string("append")) << name;
    DisposeMovie(whole);
    DisposeMovie(part);
  }
}

TEST(MovieInsertion, KeepsAlternatesTogether) {
  for (const bool haveChapters : {false, true}) {
    // The empty film gets its tracks in the order of the source: the red one first, then the two
    // alternates with languages 2 and 1.
    Film from("r"), to;
    Track first = from.addTrack("g"), second = from.addTrack("g");
    SetMediaLanguage(GetTrackMedia(first), 2);
    SetMediaLanguage(GetTrackMedia(second), 1);
    SetTrackAlternate(first, second);
    for (Track track : {first, second}) {
      SetTrackEnabled(track, true);
      if (haveChapters) AddTrackReference(track, GetMovieIndTrack(from, 1), 'chap', nullptr);
    }
    for (int time = 0; time < 2; ++time) {  // the second time the group is there
      ASSERT_EQ(InsertMovieSegment(from, to, 0, 10, 0), noErr);
      ASSERT_EQ(GetMovieTrackCount(to), 3);
      Track other = GetMovieIndTrack(to, 1), german = GetMovieIndTrack(to, 2),
            french = GetMovieIndTrack(to, 3);
      EXPECT_EQ(GetMediaLanguage(GetTrackMedia(german)), 2);
      // The copies must be alternates of each other within the new film, and their chapters must
      // be the new film's red track. A link that still led to the source would fail here.
      EXPECT_EQ(GetTrackAlternate(german), french);
      EXPECT_EQ(GetTrackAlternate(other), other);
      EXPECT_EQ(GetTrackReference(french, 'chap', 1), haveChapters ? other : nullptr);
    }
    // Two insertions of 10 units each, which shows that the second one went on in the group and
    // left no track behind.
    for (int i = 1; i <= 3; ++i) EXPECT_EQ(GetTrackDuration(GetMovieIndTrack(to, i)), 20);
  }
}

TEST(MovieInsertion, IsHeardInEveryLanguageOfTheFilm) {
  // The film begins with two sounds and no pictures. The clip then adds its pictures as track 3
  // and its sound as track 4.
  const Film clip("r"), film;
  const Track clips = addSoundTrack(clip, 600, 1, 10, [](auto...) { return 0.5; });
  const Track english = addSoundTrack(film, 600, 1, 10, [](auto...) { return 0.5; }),
              french = addSoundTrack(film, 600, 1, 10, [](auto...) { return 0.5; });
  SetMediaLanguage(GetTrackMedia(french), 1);
  SetTrackAlternate(english, french);
  ASSERT_EQ(InsertMovieSegment(clip, film, 0, 10, 0), noErr);
  ASSERT_EQ(GetMovieTrackCount(film), 4);
  // In the English track the clip would fall silent for those who choose French. So its sound gets
  // a track that is on and is nobody's alternate.
  const Track own = GetMovieIndTrack(film, 4);
  EXPECT_EQ(GetTrackAlternate(own), own);
  EXPECT_TRUE(GetTrackEnabled(own));

  // Nor is a group of one, as some programs write it, a choice of languages.
  (*clips)->alternateGroup = 1;
  ASSERT_EQ(InsertMovieSegment(clip, film, 0, 10, 0), noErr);
  EXPECT_EQ(GetMovieTrackCount(film), 4);
}

namespace {

// Describes sound with one channel and one frame per packet, so a packet has bits / 8 bytes, as 2
// for 16 bits. The layout is the same whatever the format, so that two descriptions can differ in
// the format alone.
OwnedHandle soundWith(OSType format, std::uint32_t bits) {
  const std::uint32_t size = bits / 8;
  const AudioStreamBasicDescription sound{
      600, format, audioIsSigned | audioIsPacked | audioIsBigEndian, size, 1, size, 1, bits, 0};
  SoundDescriptionHandle description = nullptr;
  EXPECT_EQ(KMSoundDescriptionCreate(&sound, nullptr, 0, nullptr, 0, 'mvlo', &description), noErr);
  return OwnedHandle(reinterpret_cast<Handle>(description));
}
// Fills in what the comparison is about, the codec and the depth, and leaves the other fields at
// zero.
OwnedHandle picturesWith(OSType codec, std::int16_t depth) {
  ImageDescription image{};
  image.size = sizeof image;
  image.codec = codec;
  image.depth = depth;
  OwnedHandle description;
  EXPECT_EQ(PtrToHand(&image, description.out(), sizeof image), noErr);
  return description;
}
void addSampleOf(Movie movie, OSType type, Handle description) {
  const Track track = NewMovieTrack(movie, 0, 0, 0);
  // The reference leads to an empty handle. That is enough, because the sample is added as a mere
  // reference, and the test compares descriptions without playing anything.
  const OwnedHandle nowhere(NewHandleClear(sizeof(Handle)));
  const Media media = NewTrackMedia(track, type, 600, nowhere, 'hndl');
  EXPECT_EQ(AddMediaSampleReference(media, 0, 6, 10, reinterpret_cast<SampleDescriptionHandle>(description),
                                    1, 0, nullptr),
            noErr);
  EXPECT_EQ(InsertMediaIntoTrack(track, 0, 0, 10, 0x10000), noErr);
}

}  // namespace

// Most programs read a whole track as its first samples are, and would play the others as noise.
TEST(MovieInsertion, GivesEachFormatATrack) {
  // The film begins with one track, so 1 means that the clip went on in it and 2 that it got its
  // own. A different depth or sample size is enough for that, even when the format is the same.
  const struct {
    OSType type;
    OwnedHandle clip, film;
    int tracks;
  } cases[] = {
      {'soun', soundWith('lpcm', 16), soundWith('lpcm', 16), 1},
      {'soun', soundWith('lpcm', 16), soundWith('lpcm', 24), 2},
      {'soun', soundWith('ulaw', 16), soundWith('lpcm', 16), 2},
      {'vide', picturesWith('jpeg', 24), picturesWith('jpeg', 24), 1},
      {'vide', picturesWith('jpeg', 24), picturesWith('png ', 24), 2},
      {'vide', picturesWith('raw ', 16), picturesWith('raw ', 32), 2},
  };
  for (const auto& one : cases) {
    const Film clip, film;
    addSampleOf(clip, one.type, one.clip);
    addSampleOf(film, one.type, one.film);
    // The second insertion must find the track that the first one made, so the count stays as it
    // was.
    for (int time = 0; time < 2; ++time) {
      ASSERT_EQ(InsertMovieSegment(clip, film, 0, 10, 0), noErr);
      EXPECT_EQ(GetMovieTrackCount(film), one.tracks) << &one - cases;
    }
  }
}

// As the time code of a camera.
TEST(MovieInsertion, KeepsWhatMediaWithoutHandlerAre) {
  const Film from("r"), clip, to;
  // Changes the records in place, so that the track looks like one whose kind of media has no
  // handler.
  MediaType& media = **GetTrackMedia(GetMovieIndTrack(from, 1));
  media.handlerDesc.subType = media.mediaType = 'none';
  media.handlerDesc.flags = 0;  // cameras do not say that another handler can keep it
  // Goes by way of a clip, so the type has to survive a copy of a copy as well.
  ASSERT_EQ(InsertMovieSegment(from, clip, 0, 10, 0), noErr);
  for (int time = 0; time < 2; ++time) {
    ASSERT_EQ(InsertMovieSegment(clip, to, 0, 10, 0), noErr);
    EXPECT_EQ(GetMovieTrackCount(to), 1);
    OSType type = 0;
    GetMediaHandlerDescription(GetTrackMedia(GetMovieIndTrack(to, 1)), &type, nullptr, nullptr);
    EXPECT_EQ(type, OSType{'none'});
  }
}

// The generic handler would keep the clip, too, and nobody would see it.
TEST(MovieInsertion, TellsWhenMemoryIsTooShortForTheHandler) {
  const Film clip("rg");
  bool happened = true;
  for (int n = 1; happened; ++n) {
    const Film film;
    OSErr error = noErr;
    {
      const MemoryFailure failure(n);
      error = InsertMovieSegment(clip, film, 0, 20, 0);
      happened = failure.happened();
    }
    // An insertion may get over a failed request, but when it reports success the pictures must
    // really be seen.
    if (error == noErr) {
      EXPECT_EQ(film.plays(), "rg") << "request " << n;
    }
  }
}

TEST(MovieInsertion, CopiesMediaThatOnlyAPlugInKnows) {
  EnterMovies();
  const OwnKindOfMedia kind;
  {
    const Film from, to;
    const MemoryTrack source(from, 'ours', Rect{0, 0, 1, 1}, std::int16_t{0});
    for (const RGBColor& pixel : {red, green}) source.add(std::vector{pixel}, frame);
    constexpr RGBColor color{1, 2, 3};
    ASSERT_EQ(MediaSetGraphicsMode((*GetTrackMedia(source))->handler, 36, &color), noErr);
    // Counts the frames expected so far: 20 units after the first insertion and 40 after the
    // second, in one track.
    for (const std::int32_t frames : {2, 4}) {  // the second time it goes on in the same track
      ASSERT_EQ(InsertMovieSegment(from, to, 0, 2 * frame, 0), noErr);
      ASSERT_EQ(GetMovieTrackCount(to), 1);
      EXPECT_EQ((*GetMovieIndTrack(to, 1))->duration, frames * frame);
    }
    std::int32_t mode = 0;
    RGBColor copied{};
    // The mode and colour were given to the handler of the source, so finding them here shows that
    // the settings of the handler were copied, too, and not the samples alone.
    MediaGetGraphicsMode((*GetTrackMedia(GetMovieIndTrack(to, 1)))->handler, &mode, &copied);
    EXPECT_EQ(mode, 36);
    EXPECT_EQ(copied.blue, color.blue);
    Track clone = nullptr;
    EXPECT_EQ(AddClonedTrackToMovie(source, from, 0, &clone), noErr);
    EXPECT_EQ(samplesOf(clone), 2);
  }
  ExitMovies();
}

TEST(MovieInsertion, LetsTracksReferToTheirCounterparts) {
  Film from("rgb"), to("k");
  Track source = GetMovieIndTrack(from, 1);
  Track chapters = from.addTrack("bbb", 5), titles = from.addTrack("ggg", 6);
  // Different volumes keep these two apart from each other and from the pictures, so none of them
  // can be taken for another.
  SetTrackVolume(chapters, 3);
  SetTrackVolume(titles, 4);
  ASSERT_EQ(AddTrackReference(source, chapters, 'chap', nullptr), noErr);
  // Refers to the same track twice on purpose. The copy must keep both entries instead of merging
  // them.
  ASSERT_EQ(AddTrackReference(source, chapters, 'sync', nullptr), noErr);
  ASSERT_EQ(AddTrackReference(source, chapters, 'sync', nullptr), noErr);
  ASSERT_EQ(AddTrackReference(chapters, titles, 'chap', nullptr), noErr);
  for (const TimeValue duration : {30, 60}) {  // the second time they go on in the same tracks
    ASSERT_EQ(InsertMovieSegment(from, to, 0, 30, 0), noErr);
    ASSERT_EQ(GetMovieTrackCount(to), 4) << "the one that refers to nothing is not like them";
    Track video = GetMovieIndTrack(to, 2), there = GetMovieIndTrack(to, 3);
    EXPECT_EQ(GetTrackReference(video, 'chap', 1), there);
    // Still 1 after the second insertion: going on in a track must not add its references again.
    EXPECT_EQ(GetTrackReferenceCount(video, 'chap'), 1);
    EXPECT_EQ(GetTrackReference(video, 'sync', 2), there) << "its place in the list has a meaning";
    EXPECT_EQ(GetTrackReference(there, 'chap', 1), GetMovieIndTrack(to, 4));
    EXPECT_EQ((*GetMovieIndTrack(to, 4))->duration, duration);
    EXPECT_EQ(GetTrackVolume(there), 3);
  }
}

TEST(MovieInsertion, TellsWhichTrackWentWhere) {
  Film from("rgb"), to("k");
  // The volume makes the clip unlike the film's track, so it gets a second track and the log has
  // something to tell.
  SetTrackVolume(GetMovieIndTrack(from, 1), 3);
  const bool isOn = true;
  ASSERT_EQ(KMSetMovieProperty(to, 'kdbg', '?lpi', 1, &isOn), noErr);
  InsertMovieSegment(from, to, 0, 30, 0);
  Handle log = nullptr;
  ASSERT_EQ(KMGetMovieProperty(to, 'kdbg', '=lpi', sizeof log, &log, nullptr), noErr);
  const OwnedHandle owned(log);
  // One pair of 32 bit numbers, first the track in the source and then the one it went to: 1 went
  // to 2. The log belongs to the caller.
  ASSERT_EQ(QRMemGetHandleSize(log), 8);
  EXPECT_EQ(reinterpret_cast<std::int32_t*>(*log)[0], 1);
  EXPECT_EQ(reinterpret_cast<std::int32_t*>(*log)[1], 2);
}

TEST(MovieInsertion, AddsTracksAtTheSelection) {
  for (const TimeValue selected : {0, 20}) {
    Film from("rgbb"), to("kkkk");
    // With a selection of 20 the 40 units of the clip are squeezed into it: red and green last 5
    // each and blue 10, so the looks at 10 and 20 find red and blue. An empty selection adds the
    // clip at its full length, from 10 to 50.
    SetMovieSelection(to, 10, selected);
    ASSERT_EQ(AddMovieSelection(to, from), noErr);
    EXPECT_EQ(GetMovieTrackCount(to), 2);
    EXPECT_EQ(to.plays(), selected ? "krbk" : "krgbb") << "the new track is in front";
  }
}

TEST(MovieInsertion, KeepsAddedTracksInStepOfWhichOneEndsBefore) {
  Film from("rgbrgb"), to("kkkk");
  from.addTrack("rg", 5);
  // 60 units go into 30, so both tracks are halved. The long one ends at 10 + 30 = 40 and the
  // short one at 10 + 10 = 20. Fitting each track to the selection by itself would stretch the
  // short one to 40.
  SetMovieSelection(to, 10, 30);
  ASSERT_EQ(AddMovieSelection(to, from), noErr);
  EXPECT_EQ(GetTrackDuration(GetMovieIndTrack(to, 2)), 40);
  EXPECT_EQ(GetTrackDuration(GetMovieIndTrack(to, 3)), 20) << "a third of the clip, as before";
}

TEST(MovieInsertion, KeepsWhatLiesInFrontThere) {
  for (const bool isFirst : {false, true}) {
    Film from, to("k");
    // Red lies in front through its layer, not through its place in the list, so the test adds it
    // once before and once after the green track.
    if (isFirst) from.addTrack("rr", -1);
    SetTrackVolume(from.addTrack("gg"), 7);  // not like the one that is there
    if (!isFirst) from.addTrack("rr", -1);
    // Green needs a new track. Red must still be in front of it, so red gets one as well, which
    // makes three with the film's own.
    for (const char* plays : {"rrk", "rrrrk"}) {
      ASSERT_EQ(InsertMovieSegment(from, to, 0, 20, 0), noErr);
      EXPECT_EQ(to.plays(), plays);
      EXPECT_EQ(GetMovieTrackCount(to), 3) << "the second time they go on in the same tracks";
    }
  }
}

TEST(MovieInsertion, KeepsWhatLiesInFrontAlsoWithChapters) {
  Film clip("rr"), film("k");
  // Blue refers to chapters, as the film's black track does, while red refers to nothing. If blue
  // went on in the black track and red got a new one, red would cover it. So the clip's three
  // tracks come in addition to the film's two.
  AddTrackReference(clip.addTrack("bb"), clip.addTrack("gg", 5), 'chap', nullptr);
  AddTrackReference(GetMovieIndTrack(film, 1), film.addTrack("g", 5), 'chap', nullptr);
  ASSERT_EQ(clip.plays(), "bb");
  for (const char* plays : {"bbk", "bbbbk"}) {
    ASSERT_EQ(InsertMovieSegment(clip, film, 0, 20, 0), noErr);
    EXPECT_EQ(film.plays(), plays);
    EXPECT_EQ(GetMovieTrackCount(film), 5) << "the second time they go on in the same tracks";
  }
}

// Nobody sees a list of chapters, so titles may lie on either side of it.
TEST(MovieInsertion, KeepsOneListOfChaptersAlsoWithTitles) {
  // Only the size and the type are filled in, which is enough for a text that is not drawn.
  TextDescription look{};
  look.size = sizeof look;
  look.type = 'text';
  OwnedHandle description;
  PtrToHand(&look, description.out(), sizeof look);
  const Film film("kk");
  Film clip("rr");
  SetTrackVolume(clip.addTrack("gg"), 7);  // not like the one that is there
  const MemoryTrack chapters(film, 'text', {0, 0, 1, 1}), more(clip, 'text', {0, 0, 1, 1});
  for (const MemoryTrack* each : {&chapters, &more}) {
    // A text sample is a length of two bytes and then the letters, here one letter. The string is
    // given its size of 3, as it would otherwise end at the zero it begins with.
    each->add(description, std::string("\0\1a", 3), 20);
    SetTrackEnabled(*each, false);
    const Track pictures = GetMovieIndTrack(GetTrackMovie(*each), 1);
    ASSERT_EQ(AddTrackReference(pictures, *each, 'chap', nullptr), noErr);
  }
  // Red goes on in the black track and green gets a new one in front of it, hence "gg". With the
  // one list of chapters, which grows from 20 to 40, that makes three tracks.
  ASSERT_EQ(InsertMovieSegment(clip, film, 0, 20, 20), noErr);
  EXPECT_EQ(film.plays(), "kkgg");
  EXPECT_EQ(GetTrackDuration(chapters), 40);
  EXPECT_EQ(GetMovieTrackCount(film), 3);

  SetTrackVolume(GetMovieIndTrack(clip, 1), 7);  // these pictures get a track of their own, too
  ASSERT_EQ(InsertMovieSegment(clip, film, 0, 20, 40), noErr);
  EXPECT_EQ(GetTrackDuration(chapters), 60);
  // The new track of the red pictures must refer to the list that the film had already, not to a
  // copy of the clip's.
  EXPECT_EQ(GetTrackReference(GetMovieIndTrack(film, 4), 'chap', 1), Track{chapters});

  // Other programs count otherwise, and name no language. Texts in Japanese would be read wrong.
  constexpr std::int16_t undetermined = 0x55C4, japanese = 11;
  ASSERT_EQ(SetMediaTimeScale(GetTrackMedia(more), 1000), noErr);
  // The first round brings the list from 60 to 80 in spite of the other time scale and the
  // undetermined language. In the second round it stays at 80, because the Japanese texts must not
  // be added to it.
  for (const std::int16_t language : {undetermined, japanese}) {
    SetMediaLanguage(GetTrackMedia(more), language);
    ASSERT_EQ(InsertMovieSegment(clip, film, 0, 20, GetMovieDuration(film)), noErr);
    EXPECT_EQ(GetTrackDuration(chapters), 80);
  }
}

TEST(MovieInsertion, IsAsLargeAsItsPictures) {
  Film from("rg"), to("k");
  const MemoryTrack large(from, 'vide', {0, 0, 5, 5});
  large.add(std::vector(25, blue), frame);
  // The large pictures begin at 10. The part from 0 to 10 has none of them, so the film stays one
  // pixel wide, and the part from 10 on makes it five wide.
  ASSERT_EQ(InsertEmptyTrackSegment(large, 0, 10), noErr);
  for (const TimeValue start : {0, 10}) {
    ASSERT_EQ(InsertMovieSegment(from, to, start, 10, 10), noErr);
    Rect box;
    GetMovieBox(to, &box);
    EXPECT_EQ(box.right, start ? 5 : 1);
  }
}

TEST(MovieInsertion, LeavesPicturesWhereTheyAre) {
  constexpr Fixed one = 0x10000;
  // A quarter turn without a shift: x becomes y, and y becomes -x, so the picture lies above the
  // origin. Neither way of adding it may move it back to the origin.
  constexpr MatrixRecord byTelephone{0, -one, 0, one, 0, 0, 0, 0, 0x40000000};
  Film from("rgb"), to("k");
  SetTrackMatrix(GetMovieIndTrack(from, 1), &byTelephone);
  ASSERT_EQ(InsertMovieSegment(from, to, 0, 30, 0), noErr);
  ASSERT_EQ(AddMovieSelection(to, from), noErr);
  for (const std::int32_t track : {2, 3}) {
    MatrixRecord matrix;
    GetTrackMatrix(GetMovieIndTrack(to, track), &matrix);
    EXPECT_EQ(matrix, byTelephone);
  }
}

// What it has and what it lacks would each be cut off to whole moments, and what follows come too early.
TEST(MovieInsertion, KeepsTracksInStepOfWhichOneEndsBefore) {
  Film from("rgbrgb"), to("kkkkkk");
  from.addTrack("rgb", 1);
  const Track tracks[] = {GetMovieIndTrack(to, 1), to.addTrack("kkkkkk", 1)};
  ASSERT_EQ(SetMovieTimeScale(from, 1000), noErr);
  // 94 units at scale 1000 are 56.4 at 600, so both tracks grow by 56. The shorter source ends at
  // 50 and gives 46 units of pictures and 48 of nothing, which are 27.6 and 28.8. Cut off one by
  // one they would make 27 + 28 = 55, and the rest of that track would come a unit early.
  ASSERT_EQ(InsertMovieSegment(from, to, 4, 94, 10), noErr);
  for (const Track track : tracks) EXPECT_EQ(GetTrackDuration(track), 60 + 56) << editsOf(track);
}

// Chapters often count in 1/1000 s, and begin between two moments of the film.
TEST(MovieInsertion, TakesOnlyTheTextThatWasSelected) {
  const Film film, finer;
  ASSERT_EQ(SetMovieTimeScale(film, 1000), noErr);
  const MemoryTrack texts(film, 'text', {0, 0, 1, 1});
  TextDescription description{};
  description.size = sizeof description;
  description.type = 'text';
  OwnedHandle handle;
  PtrToHand(&description, handle.out(), sizeof description);
  // In the 600 units per second that the film gets next, the second text lies from 149.4 to 409.8,
  // between whole moments at both ends.
  for (const TimeValue duration : {249, 434, 181}) texts.add(handle, std::string("\0\1a", 3), duration);
  ASSERT_EQ(SetMovieTimeScale(film, 600), noErr);
  ASSERT_EQ(SetMovieTimeScale(finer, 24000), noErr);

  // Looks at each unit of the first track and collects the numbers of the samples found there, so
  // that even a sliver of a neighbouring text counts.
  const auto textsIn = [](Movie movie) {
    const Track track = GetMovieIndTrack(movie, 1);
    std::set<std::int64_t> seen;
    for (TimeValue time = 0; time < GetMovieDuration(movie); ++time) {
      std::int64_t sample = 0;
      MediaDisplayTimeToSampleNum(GetTrackMedia(track), TrackTimeToMediaDisplayTime(time, track), &sample,
                                  nullptr, nullptr);
      seen.insert(sample);
    }
    return seen.size();
  };
  // The selection from 149 to 410 is the second text rounded outwards, so it touches both
  // neighbours by less than a unit. They must not come along.
  constexpr TimeValue start = 149, duration = 261;  // of the second text
  SetMovieSelection(film, start, duration);
  const Movie clip = CopyMovieSelection(film);
  EXPECT_EQ(textsIn(clip), 1) << editsOf(GetMovieIndTrack(clip, 1));
  DisposeMovie(clip);
  // At 24,000 a unit of the film is 40 units. The text begins at 5976 and the selection at 5960,
  // so 16 units of the first text could show up here.
  ASSERT_EQ(InsertMovieSegment(film, finer, start, duration, 0), noErr);
  EXPECT_EQ(textsIn(finer), 1) << editsOf(GetMovieIndTrack(finer, 1));
  ASSERT_EQ(DeleteMovieSegment(film, 0, start), noErr);
  EXPECT_EQ(textsIn(film), 2) << editsOf(texts);
}

TEST(MovieSegments, AreThoseOfAllTracks) {
  Film film("rgb");
  Track longer = film.addTrack("kkkkk", 1);
  // The short track ends at 30, where the gap begins, and the long one is split there. So nothing
  // is seen for ten units before the last two black frames.
  ASSERT_EQ(InsertEmptyMovieSegment(film, 30, 10), noErr);
  EXPECT_EQ(film.plays(), "rgb.kk");
  // Takes away green, blue and the gap, and from the long track the same time, so that its last
  // two frames follow the red one.
  ASSERT_EQ(DeleteMovieSegment(film, 10, 30), noErr);
  EXPECT_EQ(film.plays(), "rkk");
  EXPECT_EQ(ScaleMovieSegment(film, 10, 10, 20), noErr);
  EXPECT_EQ(film.plays(), "rkkk");
  EXPECT_EQ((*longer)->duration, 40);
  // Refused at the very end of the film, which is 40 units long by now, and also for a negative
  // duration. Deleting from a film without tracks is no error.
  EXPECT_EQ(InsertEmptyMovieSegment(film, 40, 10), noSampleAtTime);
  EXPECT_EQ(InsertEmptyMovieSegment(film, 0, -1), badDuration);
  EXPECT_EQ(DeleteMovieSegment(Film(), 0, 10), noErr);
}

TEST(TrackCopies, HaveTheSameSettings) {
  Film from("rgb"), to;
  Track track = GetMovieIndTrack(from, 1);
  const Media media = GetTrackMedia(track);
  RgnHandle clip = NewRgn();
  SetRectRgn(clip, 0, 0, 3, 4);
  SetTrackClipRgn(track, clip);
  SetMediaLanguage(media, 5);
  SetMediaQuality(media, 0x48);
  SetTrackUsage(track, trackInPreview);
  SetUserDataItem(GetTrackUserData(track), "abc", 3, 'test', 1);
  const char key[] = "com.test";
  KMMetaDataContext metaData = nullptr;
  ASSERT_EQ(KMCopyTrackMetaData(track, &metaData), noErr);
  EXPECT_EQ(KMMetaDataAddItem(metaData, 'mdta', 'mdta', key, sizeof key - 1, "x", 1, 1, nullptr), noErr);
  KMMetaDataRelease(metaData);

  Track copy = nullptr;
  // The copy takes over the settings but neither edits nor samples, so it starts out empty.
  ASSERT_EQ(AddEmptyTrackToMovie(track, to, nullptr, 0, &copy), noErr);
  EXPECT_EQ(editsOf(copy), "");
  EXPECT_EQ(samplesOf(copy), 0);
  EXPECT_TRUE(EqualRgn((*copy)->space.clipRgn, clip));
  DisposeRgn(clip);
  EXPECT_EQ(GetMediaLanguage(GetTrackMedia(copy)), 5);
  EXPECT_EQ(GetTrackUsage(copy), trackInPreview);
  EXPECT_EQ(CountUserDataType(GetTrackUserData(copy), 'test'), 1);
  ASSERT_EQ(KMCopyTrackMetaData(copy, &metaData), noErr);
  std::uint32_t count = 0;
  KMMetaDataGetItemCountWithKey(metaData, 'mdta', 'mdta', key, sizeof key - 1, &count);
  EXPECT_EQ(count, 1u);
  KMMetaDataRelease(metaData);

  // Each of these makes a difference.
  EXPECT_TRUE(KMCompareTrackMediaCompatibility(track, copy));
  // Each entry changes one setting of a fresh copy, and that alone must make the copy incompatible
  // with its source.
  void (*const changes[])(Track) = {
      [](Track t) { SetTrackVolume(t, 9); },
      [](Track t) { SetTrackClipRgn(t, nullptr); },
      [](Track t) { SetTrackUsage(t, trackInPoster); },
      [](Track t) { SetMediaLanguage(GetTrackMedia(t), 0); },
      [](Track t) { SetTrackDimensions(t, 5, 5); },
      [](Track t) { SetMediaTimeScale(GetTrackMedia(t), 100); },
  };
  for (const auto change : changes) {
    ASSERT_EQ(AddEmptyTrackToMovie(track, to, nullptr, 0, &copy), noErr);
    change(copy);
    EXPECT_FALSE(KMCompareTrackMediaCompatibility(track, copy)) << &change - changes;
  }
  Track other = to.addTrack("k");
  SetTrackDimensions(other, 5, 5);
  // Works on a track that has pictures already: its size of 5 by 5 gives way to that of the
  // source.
  EXPECT_EQ(CopyTrackSettings(track, other), noErr);
  EXPECT_TRUE(KMCompareTrackMediaCompatibility(track, other));
  EXPECT_EQ((*other)->width, (*track)->width);
}

TEST(TrackCopies, OfTheSameMovieCanShareSamples) {
  Film film("rgb"), other;
  Track track = GetMovieIndTrack(film, 1), clone = nullptr;
  // A clone shares the samples of its source, so it has to be in the same movie. Otherwise there
  // is an error and no track.
  EXPECT_EQ(AddClonedTrackToMovie(track, other, 0, &clone), invalidMovie);
  EXPECT_EQ(clone, nullptr);
  ASSERT_EQ(AddClonedTrackToMovie(track, film, 0, &clone), noErr);
  EXPECT_EQ(GetTrackReference(clone, 'csrc', 1), track);
  // With the source switched off, what is seen comes from the clone alone.
  SetTrackEnabled(track, false);
  EXPECT_EQ(film.plays(), "rgb");
  // With 2 the clone gets no edits, but it still has the three samples that it shares.
  ASSERT_EQ(AddClonedTrackToMovie(track, film, 2, &clone), noErr);
  EXPECT_EQ(editsOf(clone), "");
  EXPECT_EQ(samplesOf(clone), 3);
}

// Pictures and sound that are no longer in step are worse than an edit that was refused.
TEST(MovieSegments, AreEditedAsAWholeWhenMemoryIsShort) {
  // Static, because the edits below are plain function pointers and cannot capture anything. It
  // passes the movie that was cut out to the loop, which disposes of it.
  static Movie cut = nullptr;
  // Puts the edits of each track, the selection and the current time into one text, so that a
  // single comparison shows whether an edit left anything half done.
  const auto told = [](Movie movie) {
    std::string text;
    for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i)
      text += editsOf(GetMovieIndTrack(movie, i)) + '/';
    TimeValue start = 0, duration = 0;
    GetMovieSelection(movie, &start, &duration);
    return text + std::to_string(start) + '+' + std::to_string(duration) + " at " +
           std::to_string(GetMovieTime(movie, nullptr));
  };
  const struct {
    const char* name;
    OSErr (*edit)(Movie movie, Movie clip);
  } cases[] = {
      {"insert", [](Movie movie, Movie clip) { return InsertMovieSegment(clip, movie, 0, 20, 10); }},
      {"insert its own", [](Movie movie, Movie) { return InsertMovieSegment(movie, movie, 0, 20, 10); }},
      {"insert nothing", [](Movie movie, Movie) { return InsertEmptyMovieSegment(movie, 15, 20); }},
      {"delete", [](Movie movie, Movie) { return DeleteMovieSegment(movie, 15, 10); }},
      {"scale", [](Movie movie, Movie) { return ScaleMovieSegment(movie, 5, 10, 20); }},
      {"add", [](Movie movie, Movie clip) { return AddMovieSelection(movie, clip); }},
      {"clear", [](Movie movie, Movie) { return ClearMovieSelection(movie), GetMoviesError(); }},
      {"cut",
       [](Movie movie, Movie) {
         cut = CutMovieSelection(movie);
         return GetMoviesError();
       }},
      {"paste", [](Movie movie, Movie clip) { return PasteMovieSelection(movie, clip), GetMoviesError(); }},
      {"insert into a track",
       [](Movie movie, Movie clip) {
         return InsertTrackSegment(GetMovieIndTrack(clip, 1), GetMovieIndTrack(movie, 1), 0, 20, 10);
       }},
  };
  for (const auto& [name, edit] : cases) {
    std::string before, after;
    bool happened = true;
    // Round 0 runs without a failure and notes how the film looks before and after the edit. From
    // 1 on the nth request fails, until a round gets by without one.
    for (int n = 0; happened; ++n) {
      Film film("rgb"), clip("gkb");
      DeleteMovieSegment(clip, 10, 10);  // two edits, of which the second one may fail
      film.addTrack("bgr", 1);
      addSoundTrack(film, 600, 1, 20, tone(100, 600));
      addSoundTrack(clip, 600, 1, 20, tone(100, 600));
      clip.addTrack("rr", 1);
      clip.addTrack("bb", 2);
      SetMovieSelection(film, 5, 10);
      SetMovieTimeValue(film, 20);
      if (n == 0) {
        before = told(film);
        EXPECT_EQ(edit(film, clip), noErr) << name;
        after = told(film);
        // An edit that changed nothing could not show the difference between done and undone.
        ASSERT_NE(before, after) << name;
        if (cut) DisposeMovie(std::exchange(cut, nullptr));
        continue;
      }
      OSErr error = noErr;
      {
        const MemoryFailure failure(n);
        error = edit(film, clip);
        happened = failure.happened();
      }
      // A part that was handed out must also be gone from the film, so an error is not allowed
      // along with it. Its pictures play 5 to 15, the selection.
      if (cut) {
        EXPECT_EQ(error, noErr) << "the part would be there twice";
        EXPECT_EQ(told(cut), "10@5/10@5/10@0/0+0 at 0") << "request " << n;
        DisposeMovie(std::exchange(cut, nullptr));
      }
      // The film is either fully edited or as it was, and the error has to say which. A failure
      // that the edit got over counts as success.
      ASSERT_EQ(told(film), error == noErr ? after : before) << name << ", request " << n << ": " << error;
    }
  }
}
