/*
 * Tests the properties of a movie: what their information says, what reading and writing them
 * returns, and whom a change reaches. A large table checks each property against one movie, and
 * the tests after it follow single properties to the media handlers, the chapter track, the
 * movie's name and the audio context. The last ones are about listeners: when they are registered
 * with the audio context, when an announcement is held back, and whether they can come and go
 * while another thread reports a stall.
 */
#include "movie/movie_properties.h"

#include <atomic>
#include <thread>
#include <utility>

#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "kinemo/kinemo.h"
#include "movie/media_handlers.h"
#include "movie/records.h"
#include "output/audio_context.h"
#include "tests/movie/test_handler.h"
#include "tests/movie/video.h"
#include "tests/support/test_sound.h"

namespace {

constexpr OSErr ok = 0, readOnly = -2191, unavailable = -2200, unknown = -2195, wrongSize = -210;
// Properties that hold an object or a handle are as large as a pointer, so the table fits 32 and
// 64 bits alike.
constexpr std::uint32_t address = sizeof(void*);

// Counts what is announced.
class Listener {
 public:
  explicit Listener(Movie movie, OSType propertyClass, OSType property)
      : movie_(movie), class_(propertyClass), property_(property) {
    // The error is kept instead of checked, because some tests expect the registration to fail.
    error = KMAddMoviePropertyListener(movie, propertyClass, property, hear, this);
  }
  // Removal names the same function and the same pointer as the registration. That pointer is this
  // object, which is why it must not be copied.
  ~Listener() { KMRemoveMoviePropertyListener(movie_, class_, property_, hear, this); }
  Listener(const Listener&) = delete;
  Listener& operator=(const Listener&) = delete;
  // Sets the count back to 0, so the next call reports what came since this one.
  int heard() { return std::exchange(count_, 0); }

  OSErr error = noErr;

 private:
  static void hear(Word, OSType, OSType, Word self) { ++self.to<Listener*>()->count_; }
  Movie movie_;
  OSType class_, property_;
  int count_ = 0;
};

// The size comes from the type of the variable, so that type must be exactly as large as the
// property.
template <typename T>
OSErr get(Movie movie, OSType propertyClass, OSType property, T* value) {
  return KMGetMovieProperty(movie, propertyClass, property, sizeof *value, value, nullptr);
}
// The type of the argument decides the size here as well, hence values such as 30u and 0.5f in the
// tests.
template <typename T>
OSErr set(Movie movie, OSType propertyClass, OSType property, T value) {
  return KMSetMovieProperty(movie, propertyClass, property, sizeof value, &value);
}

// The first character sits in the highest byte: for 'moov' the shift by 24 gives the m.
std::string nameOf(OSType code) {
  return {static_cast<char>(code >> 24), static_cast<char>(code >> 16), static_cast<char>(code >> 8),
          static_cast<char>(code)};
}

}  // namespace

TEST(MovieProperties, AnswerAsTheirInformationSays) {
  // The flags go with the errors. Rows that have flags but lack 0x2 expect readOnly when written,
  // those that lack 0x8 expect unavailable when read, and 0x100 decides whether a listener is
  // accepted. Flags of 0 mean that the property is unknown, and a new row has to agree with all of
  // this.
  const struct {
    OSType propertyClass, property, type;
    std::uint32_t size, flags;
    OSErr getError, setError;  // for a value of that size, all zero
    int notifications;         // after that
  } cases[] = {
      {'moov', '%ply', 'long', 4, 0x8, ok, readOnly, 0},
      {'moov', '%pth', 'long', 4, 0x8, ok, readOnly, 0},
      {'moov', 'actv', 'comp', 8, 0x8, ok, readOnly, 0},
      {'moov', 'flsc', 'ui32', 4, 0x10A, ok, ok, 1},
      {'moov', 'mcid', 'uuid', 16, 0x8, ok, readOnly, 0},
      {'moov', 'mofy', 'bool', 1, 0x8, ok, readOnly, 0},
      {'moov', 'mvex', 'hndl', address, 0x8, ok, readOnly, 0},
      {'moov', 'mvsa', 'bool', 1, 0x108, ok, readOnly, 0},
      {'moov', 'name', 'mrst', address, 0x68, -50, readOnly, 0},
      {'moov', 'nope', 'long', 4, 0x10A, ok, ok, 0},
      {'moov', 'plcc', 'bool', 1, 0x8, ok, readOnly, 0},
      {'moov', 'ply?', 'ui32', 4, 0x108, ok, readOnly, 0},
      {'moov', 'stat', 'mrty', address, 0x68, ok, readOnly, 0},
      {'moov', 'tomn', 'bool', 1, 0xA, ok, ok, 0},
      {'moov', 'vsuf', 'bool', 1, 0x8, ok, readOnly, 0},
      {'chap', 'ctid', 'ui32', 4, 0xA, ok, ok, 0},
      {'ctxt', 'cops', 'mrty', address, 0x6A, ok, ok, 0},
      {'cach', 'pers', 'bool', 1, 0xA, ok, ok, 0},
      {'netw', 'ntdg', 'mrty', address, 0xA, ok, ok, 0},
      {'netw', 'srto', 'ui32', 4, 0xA, unavailable, ok, 0},
      {'pkey', 'any?', 'mrty', address, 0xA, ok, ok, 0},
      {'wire', '!usr', 'bool', 1, 0xA, unavailable, ok, 0},
      {'kdbg', '?lpi', 'bool', 1, 0xA, ok, ok, 0},
      {'kdbg', '=lpi', 'hndl', address, 0x8, ok, readOnly, 0},
      {'kdbg', 'tedm', 'bool', 1, 0x8, ok, readOnly, 0},
      {'perf', 'stal', 'ui32', 4, 0x10A, ok, ok, 1},
      {'perf', 'ovct', 'long', 4, 0x10A, ok, ok, 1},
      {'perf', 'mhst', 'ui32', 4, 0x2, unavailable, ok, 0},
      {'perf', 'devc', 'bool', 1, 0x102, unavailable, unknown, 0},
      {'visu', 'apmd', 'code', 4, 0x10A, ok, -50, 0},
      {'visu', 'hamd', 'bool', 1, 0x8, ok, readOnly, 0},
      {'audi', 'gain', 'sing', 4, 0x10A, ok, ok, 1},
      {'audi', 'mute', 'bool', 1, 0x10A, ok, ok, 0},
      {'audi', 'bala', 'sing', 4, 0x105, unavailable, readOnly, 0},
      {'audi', 'schk', 'sing', 4, 0x105, unavailable, readOnly, 0},
      {'audi', 'dcly', 'aclo', 0, 0x105, unavailable, readOnly, 0},
      {'audi', 'pitc', 'sing', 4, 0x10A, ok, -2194, 0},
      {'audi', 'aucp', 'bool', 1, 0x10A, ok, ok, 1},
      {'audi', 'qual', 'ui32', 4, 0xA, ok, ok, 0},
      {'audi', 'nort', 'bool', 1, 0xA, ok, ok, 0},
      {'audi', 'inse', 'bool', 1, 0x8, ok, readOnly, 0},
      {'audi', 'itvX', 'bool', 1, 0x2, unavailable, -50, 0},
      {'audi', 'bass', 0, 0, 0x100, unavailable, readOnly, 0},
      {'audi', 'afch', 'bool', 1, 0x2, unavailable, ok, 0},
      {'audi', 'dasd', 'asbd', 40, 0x108, ok, readOnly, 0},
      {'audi', 'sasd', 'asbd', 40, 0x104, unavailable, readOnly, 0},
      {'audi', 'clay', 'aclo', 0, 0x104, unavailable, readOnly, 0},
      {'audi', 'mssz', 'ui32', 4, 0x104, unavailable, readOnly, 0},
      {'audi', 'ac3p', 'bool', 1, 0x10A, ok, ok, 0},
      {'audi', 'ac3m', 'bool', 1, 0xA, ok, ok, 0},
      {'audi', 'ac3e', 'bool', 1, 0x8, ok, readOnly, 0},
      {'audi', 'ac3l', 'doub', 8, 0xA, ok, ok, 0},
      {'audi', 'ac3d', 'mrst', address, 0x4A, ok, ok, 0},
      {'audi', 'AC3E', 'doub', 8, 0x2, unavailable, ok, 0},
      {'auch', 'bass', 'sing', 4, 0x2, unavailable, ok, 0},
      {'auch', 'any?', 0, 0, 0x8, unknown, readOnly, 0},
      {'moov', 'any?', 0, 0, 0, unknown, unknown, 0},
      {'none', 'name', 0, 0, 0, unknown, unknown, 0},
  };
  // All rows share this movie, so a zero that one row writes is still there for the rows after it.
  const TestMovie movie;
  for (const auto& c : cases) {
    SCOPED_TRACE(nameOf(c.propertyClass) + " " + nameOf(c.property));
    // These start at 0 because the rows for unknown properties expect to find 0 in them.
    OSType type = 0;
    std::uint32_t size = 0, flags = 0;
    EXPECT_EQ(KMGetMoviePropertyInfo(movie, c.propertyClass, c.property, &type, &size, &flags),
              c.flags ? ok : unknown);
    EXPECT_EQ(type, c.type);
    EXPECT_EQ(size, c.size);
    EXPECT_EQ(flags, c.flags);

    char value[64] = {};
    const auto read = [&](std::uint32_t bytes) {
      return KMGetMovieProperty(movie, c.propertyClass, c.property, bytes, value, nullptr);
    };
    // With a size of 0 the subtraction would wrap around to 4294967295.
    if (size > 0) {
      EXPECT_EQ(read(size - 1), wrongSize);
    }
    // Reading accepts a buffer larger than the value, whereas writing below insists on the exact
    // size.
    EXPECT_EQ(read(sizeof value), c.getError);
    // Reading such a property hands over a reference of its own, which has to be released here.
    // The bytes are copied out because the buffer is a plain char array.
    if (flags & propertyIsRetained) {
      MRTypeRef object = nullptr;
      std::memcpy(&object, value, sizeof object);
      MRRelease(object);
    }

    // Registered before both writes, so the count also covers the one with the wrong size.
    Listener listener(movie, c.propertyClass, c.property);
    EXPECT_EQ(listener.error, !c.flags ? unknown : c.flags & 0x100 ? ok : -2053);
    constexpr char zero[64] = {};
    const auto write = [&](std::uint32_t bytes) {
      return KMSetMovieProperty(movie, c.propertyClass, c.property, bytes, zero);
    };
    // An unknown property is reported as unknown, whatever the size.
    if (c.flags) {
      EXPECT_EQ(write(size + 1), wrongSize);
    }
    EXPECT_EQ(write(size), c.setError);
    EXPECT_EQ(listener.heard(), c.notifications);
  }
  // Each listener took itself away at the end of its row, and the list must go with the last of
  // them.
  EXPECT_EQ((*movie)->listeners, nullptr);
  EXPECT_EQ(KMGetMoviePropertyInfo(nullptr, 'moov', 'name', nullptr, nullptr, nullptr), invalidMovie);
  EXPECT_EQ(KMSetMovieProperty(movie, 'moov', 'nope', 4, nullptr), paramErr);
}

TEST(MovieProperties, KeepWhatTheyWereGiven) {
  const TestMovie movie;
  bool isCached = false;
  EXPECT_EQ(get(movie, 'cach', 'pers', &isCached), ok);
  EXPECT_TRUE(isCached) << "until somebody says otherwise";
  set(movie, 'cach', 'pers', false);
  get(movie, 'cach', 'pers', &isCached);
  EXPECT_FALSE(isCached);

  // Objects are retained by the movie, and once more for whoever reads them.
  MRMutableStringRef key = MRStringCreateMutable(nullptr, 0);
  // The count is compared with this one, so the test does not depend on what a new string starts
  // with.
  const MRIndex holds = MRGetRetainCount(key);
  EXPECT_EQ(set(movie, 'pkey', 'some', static_cast<MRTypeRef>(key)), ok);
  Owned<MRTypeRef> read;
  EXPECT_EQ(get(movie, 'pkey', 'some', read.out()), ok);
  EXPECT_EQ(read.get(), key);
  // One more for the movie and one more for read.
  EXPECT_EQ(MRGetRetainCount(key), holds + 2);
  set(movie, 'pkey', 'some', MRTypeRef{});
  // The movie let go when it was given null, and with this the reader does too, which leads back
  // to the first count.
  read.reset();
  EXPECT_EQ(MRGetRetainCount(key), holds);
  MRRelease(key);

  KMUUID identifier{};
  get(movie, 'moov', 'mcid', &identifier);
  Owned<KMWorkContext> context;
  // The identifier must lead back to the very work context that the movie holds.
  EXPECT_EQ(KMWorkContextCopyForMediaContextID(&identifier, context.out()), ok);
  EXPECT_EQ(context, (*movie)->workContext);
}

TEST(MovieProperties, ReachTheMediaHandlers) {
  TestHandler handler;
  const TestMovie movie;
  movie.addMedia();
  movie.addMedia();
  // Drops what the handlers were told while the media were added, so that the next check sees the
  // property alone.
  handler.told();
  handler.propertyError = noErr;
  EXPECT_EQ(set(movie, 'netw', 'srto', 30u), ok);
  // Both media are told, each with the class, the property and the value.
  EXPECT_EQ(handler.told(), "netwsrto30 netwsrto30");
  handler.propertyError = -1;
  EXPECT_EQ(set(movie, 'cach', 'pers', true), ok) << "it is stored all the same";
  // The handler's failure does not show in the result of the call, but it is left as the movie
  // error.
  EXPECT_EQ(GetMoviesError(), -1);
  // This is the value of unknown: a handler that does not know the property is no failure.
  handler.propertyError = -2195;
  EXPECT_EQ(set(movie, 'cach', 'pers', true), ok);
  EXPECT_EQ(GetMoviesError(), ok) << "the handler has no use for it";

  handler.propertyError = noErr;
  handler.property = 3;
  std::uint32_t stalls = 0;
  EXPECT_EQ(get(movie, 'perf', 'stal', &stalls), ok);
  // The movie adds up the answers of its handlers, 3 from each of the two media.
  EXPECT_EQ(stalls, 6u);
  // Zero was accepted in the table above, but a count of 1 cannot be set.
  EXPECT_EQ(set(movie, 'perf', 'stal', 1u), paramErr);
}

TEST(MovieProperties, FindTheChapterTrack) {
  const TestMovie movie;
  Track picture = movie.addTrack(), chapters = movie.addTrack(), chosen = movie.addTrack();
  // Starts at 9 so that the 0 for a movie without chapters must really have been written.
  std::uint32_t trackID = 9;
  EXPECT_EQ(get(movie, 'chap', 'ctid', &trackID), ok);
  EXPECT_EQ(trackID, 0u);
  AddTrackReference(picture, chapters, 'chap', nullptr);
  get(movie, 'chap', 'ctid', &trackID);
  EXPECT_EQ(trackID, static_cast<std::uint32_t>(GetTrackID(chapters)));
  const auto chosenID = static_cast<std::uint32_t>(GetTrackID(chosen));
  set(movie, 'chap', 'ctid', chosenID);
  get(movie, 'chap', 'ctid', &trackID);
  // A track chosen through the property comes before the one that the reference names.
  EXPECT_EQ(trackID, chosenID);
  DisposeMovieTrack(chosen);
  get(movie, 'chap', 'ctid', &trackID);
  // The chosen track is gone, so the reference counts again.
  EXPECT_EQ(trackID, static_cast<std::uint32_t>(GetTrackID(chapters)));
}

TEST(MovieProperties, NameTheMovieAfterItsData) {
  const TestMovie movie;
  const std::string url = "http://somewhere/Trip.mov";
  OwnedHandle reference;
  OSType type = 0;
  // The URL is passed with its length and without a terminating null.
  KMNewDataReferenceFromURL(url.data(), static_cast<std::uint32_t>(url.size()), 0, reference.out(), &type);
  SetMovieAnchorDataRef(movie, reference, type);
  Owned<MRStringRef> name;
  EXPECT_EQ(get(movie, 'moov', 'name', name.out()), ok);
  EXPECT_TRUE(MREqual(name, MRLiteral("Trip.mov")));

  // The colon separates folders in the older path style of the Mac. In a POSIX path it is part of
  // the name and must not cut it to "30.mov".
  const std::string path = "/tmp/12:30.mov";
  KMNewDataReferenceFromFullPath(path.data(), static_cast<std::uint32_t>(path.size()), posixPathStyle, 0,
                                 reference.out(), &type);
  SetMovieAnchorDataRef(movie, reference, type);
  EXPECT_EQ(get(movie, 'moov', 'name', name.out()), ok);
  EXPECT_TRUE(MREqual(name, MRLiteral("12:30.mov")));

  // What the movie says itself comes first.
  KMMetaDataContext metaData = nullptr;
  KMCopyMovieMetaData(movie, &metaData);
  const OSType key = 'name';
  // The 6 is the length of "A trip" in bytes.
  KMMetaDataAddItem(metaData, 'udta', 'comn', &key, sizeof key, "A trip", 6, metaDataUTF8, nullptr);
  KMMetaDataRelease(metaData);
  EXPECT_EQ(get(movie, 'moov', 'name', name.out()), ok);
  EXPECT_TRUE(MREqual(name, MRLiteral("A trip")));
}

TEST(MovieProperties, TellWhetherTheSamplesAreThePicture) {
  const PictureMovie movie;
  const auto areSufficient = [&] {
    bool answer = false;
    EXPECT_EQ(get(movie, 'moov', 'vsuf', &answer), ok);
    return answer;
  };
  EXPECT_FALSE(areSufficient()) << "there is no picture";
  const Rect place{0, 0, 1, 2};
  const MemoryTrack track(movie, 'vide', place);
  track.add({red, blue}, 100);
  EXPECT_TRUE(areSufficient());
  const MemoryTrack second(movie, 'vide', place);
  // Two enabled tracks mean that the samples of one are no longer the whole picture. Switching the
  // second one off below brings the answer back.
  EXPECT_FALSE(areSufficient());
  SetTrackEnabled(second, false);
  EXPECT_TRUE(areSufficient());
  // A new region is empty, so as a clip it leaves nothing of the picture.
  const RgnHandle clip = NewRgn();
  SetMovieClipRgn(movie, clip);
  DisposeRgn(clip);
  EXPECT_FALSE(areSufficient());
}

TEST(MovieProperties, OfSoundTellTheAudioContext) {
  using Calls = TestSound::Calls;
  const TestMovie movie;
  useTestSound();
  const Owned<KMAudioContext> context(newTestContext());
  ASSERT_EQ(SetMovieAudioContext(movie, context), ok);
  const auto told = [] { return testSound.told(); };
  // Attaching the context may send messages of its own, which are dropped before the checks begin.
  told();

  EXPECT_EQ(set(movie, 'audi', 'qual', (*movie)->sound.quality), ok);
  EXPECT_EQ(told(), Calls{}) << "nothing has changed";
  EXPECT_EQ(set(movie, 'audi', 'aucp', true), ok);
  // Switching on sends 1 with 'acvc' and switching off further down sends -1, so the two cancel
  // out.
  EXPECT_EQ(told(), (Calls{{'rate', 1}, {'acvc', 1}}));
  EXPECT_EQ(set(movie, 'audi', 'pitc', 0.5f), ok);
  EXPECT_EQ(told(), (Calls{{'vpit', 0.5}}));
  testSound.messageError = -1;
  EXPECT_EQ(set(movie, 'audi', 'pitc', 0.7f), -1);
  EXPECT_EQ(set(movie, 'audi', 'aucp', false), -1);
  testSound.messageError = noErr;
  // Both settings keep their old values when the audio context refuses the new ones. Otherwise the
  // movie would claim a pitch that is not heard.
  EXPECT_EQ((*movie)->sound.pitch, 0.5f);
  EXPECT_TRUE((*movie)->sound.pitchControl);
  // Clears the messages of the refused attempts, so that the next check sees one change.
  told();
  EXPECT_EQ(set(movie, 'audi', 'aucp', false), ok);
  EXPECT_EQ(told(), (Calls{{'acvs', 1}, {'acvc', -1}}));

  // A layout has three words in front and five for each channel: 3 + 2 * 5 = 13 words, or 52
  // bytes.
  std::uint32_t layout[3 + 2 * 5] = {};  // with room for the descriptions of two channels
  std::uint32_t size = 0;
  EXPECT_EQ(KMGetMovieProperty(movie, 'audi', 'dcly', sizeof layout, layout, &size), ok);
  EXPECT_EQ(size, sizeof layout);
  // With an audio context the layout can be read and written, while the table above, without one,
  // expects unavailable and readOnly.
  EXPECT_EQ(KMSetMovieProperty(movie, 'audi', 'dcly', sizeof layout, layout), ok);
  EXPECT_EQ(KMSetMovieProperty(movie, 'audi', 'dcly', sizeof layout, nullptr), ok) << "the device's own";
  EXPECT_EQ(told(), (Calls{{'ovly', 0}, {'ovly', 0}}));
  // With 0 in its first word a layout of the same size is refused, and the context hears nothing
  // of it.
  layout[0] = 0;
  EXPECT_EQ(KMSetMovieProperty(movie, 'audi', 'dcly', sizeof layout, layout), badPropertySize);
  EXPECT_EQ(told(), Calls{});
}

TEST(MovieListeners, OfTheDeviceAreRegisteredWithTheAudioContext) {
  using Calls = TestSound::Calls;
  const TestMovie movie;
  useTestSound();
  const Owned<KMAudioContext> context(newTestContext());
  // Keeps the messages that add or remove a listener and leaves out the others, which do not
  // matter here.
  const auto told = [] {
    Calls calls = testSound.told();
    std::erase_if(calls, [](const auto& call) { return call.what != 'addl' && call.what != 'reml'; });
    return calls;
  };
  {
    Listener early(movie, 'perf', 'ovct');
    EXPECT_EQ(early.error, ok);
    EXPECT_EQ(told(), Calls{}) << "there is no audio context yet";
    SetMovieAudioContext(movie, context);
    // The listener that came early is registered now, once there is a context to register it with.
    EXPECT_EQ(told(), (Calls{{'addl', 'cnfg'}, {'addl', 'ovct'}, {'addl', 'devc'}}));
    {
      Listener second(movie, 'perf', 'ovct'), device(movie, 'perf', 'devc'), stalls(movie, 'perf', 'stal');
      // 'ovct' has a listener already and 'devc' was registered along with the context, so neither
      // leads to a message.
      EXPECT_EQ(told(), Calls{}) << "only for the first listener of a property";
    }
    // The inner listeners are gone, but early still listens, so nothing may be removed from the
    // context yet.
    EXPECT_EQ(told(), Calls{});

    // What comes from another thread waits until the movie's own delivers it.
    AudioContextIOProcListenerCallback(nullptr, 'perf', 'ovct', movie.movie);
    // The callback above ran at rate 0, so there is nothing for this to deliver.
    KMComponentPropertyListenerCollectionDispatchDeferredIfNeeded((*movie)->listeners);
    EXPECT_EQ(early.heard(), 0) << "the movie stands still";
    (*movie)->rate = 1;
    AudioContextIOProcListenerCallback(nullptr, 'perf', 'ovct', movie.movie);
    // The movie runs now, but the announcement still waits for the dispatch on the next line.
    EXPECT_EQ(early.heard(), 0);
    KMComponentPropertyListenerCollectionDispatchDeferredIfNeeded((*movie)->listeners);
    EXPECT_EQ(early.heard(), 1);
    (*movie)->rate = 0;
    SetMovieAudioContext(movie, nullptr);
    // Taken away in the reverse of the order in which they were added.
    EXPECT_EQ(told(), (Calls{{'reml', 'devc'}, {'reml', 'ovct'}, {'reml', 'cnfg'}}));
  }
  EXPECT_EQ((*movie)->listeners, nullptr);
}

TEST(MovieListeners, OfThePlayabilityAreCounted) {
  const TestMovie movie;
  MovieLoading& loading = (*movie)->loading;
  // Both states are equal, so by themselves they give no reason for an announcement. The first
  // listener hears the state all the same, because its registration forgets what was notified
  // before.
  loading.notifiedPlayabilityState = loading.currentPlayabilityState = 5;
  {
    Listener first(movie, 'moov', 'ply?');
    for (int pass = 0; pass < 3; ++pass) TaskMovie(movie, 0, nullptr);
    EXPECT_EQ(first.heard(), 1) << "of the present state, once";
    // A mark that differs from the current state: it stays at 7 only if the second registration
    // leaves the notified state alone.
    loading.notifiedPlayabilityState = 7;
    Listener second(movie, 'moov', 'ply?');
    EXPECT_EQ(loading.playabilityListenerCount, 2);
    EXPECT_EQ(loading.notifiedPlayabilityState, 7);
  }
  EXPECT_EQ(loading.playabilityListenerCount, 0);
  // With the last listener gone the state is forgotten, ready for the next first one.
  EXPECT_EQ(loading.notifiedPlayabilityState, 0);
  const auto nobody = [](Word, OSType, OSType, Word) {};
  // Removing a function that was not registered is an error and not silently accepted.
  EXPECT_EQ(KMRemoveMoviePropertyListener(movie, 'moov', 'ply?', nobody, 0), unknown);
}

TEST(MovieListenerThreads, AStallIsAnnouncedWhileListenersComeAndGo) {
  const TestMovie movie;
  std::atomic<bool> isOver = false;
  // The thread uses movie and isOver by reference, so it has to be joined before they go out of
  // scope.
  std::thread stalling([&] {
    while (!isOver) KMSetMovieProperty(movie, 'perf', 'mhst', 4, nullptr);
  });
  for (int i = 0; i < 2000; ++i) {
    // How many stalls a listener hears depends on timing, so the count is not checked.
    const Listener listener(movie, 'perf', 'stal');
    // An ASSERT would leave the function here with the thread still running, and destroying a
    // std::thread that was not joined ends the program.
    EXPECT_EQ(listener.error, ok);
  }
  isOver = true;
  stalling.join();
  EXPECT_EQ((*movie)->listeners, nullptr);
}
