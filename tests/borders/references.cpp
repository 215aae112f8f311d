/*
 * Makes a live reference for a type that is given by its spelling, and disposes of it again where
 * that can be tried. Small builders stack on each other: a media needs a track, which needs a
 * movie, and a sequence needs a description and a world. Table rows wrap a builder or a library
 * call and turn the result into an integer, through answered for a returned value and through made
 * for one that is written to an address. Two smaller tables hold rows of the same form for codecs
 * and films, which a caller can search first. What a builder makes on the way is not disposed of
 * by the builder itself.
 */
#include "references.h"

#include <array>
#include <deque>

#include "host/dialogs.h"
#include "host/lists.h"
#include "host/menus.h"
#include "host/testing/input.h"
#include "host/text_edit.h"
#include "kinemo/kinemo.h"
#include "kinemo/streaming_memory.h"
#include "tests/streaming/conductor.h"

namespace {

// What a call with room for the new reference makes.
template <typename T>
std::uintptr_t made(auto create) {
  // Starts as zero, so a create call that fails and leaves the room untouched yields 0, which
  // stands for "none". The result code of the call is not looked at.
  T reference{};
  create(&reference);
  if constexpr (std::is_pointer_v<T>) {
    return reinterpret_cast<std::uintptr_t>(reference);
  } else {
    return static_cast<std::uintptr_t>(reference);
  }
}
template <typename T>
std::uintptr_t answered(T reference) {
  // Goes through made so that the choice between the two casts, for pointers and for integers,
  // stays in one place.
  return made<T>([reference](T* room) { *room = reference; });
}

// A procedure that disposes of such a reference.
template <auto dispose>
void disposeOf(std::uintptr_t reference) {
  // The lambda is called with the procedure only to deduce its parameter types. The first one
  // decides how the integer is cast back, and any further parameters get zero values, so
  // procedures with extra arguments fit the same one-argument signature as the others.
  [reference]<typename Result, typename T, typename... Rest>(Result (*call)(T, Rest...)) {
    if constexpr (std::is_pointer_v<T>) {
      call(reinterpret_cast<T>(reference), Rest{}...);
    } else {
      call(static_cast<T>(reference), Rest{}...);
    }
  }(dispose);
}

// For handles that have a type of their own but are freed as plain memory, where disposeOf would
// cast to the parameter type of a more special procedure.
void disposeAsHandle(std::uintptr_t reference) { DisposeHandle(reinterpret_cast<Handle>(reference)); }

// The order is top, left, bottom, right, so this is 40 wide and 30 high, like the tracks and pixel
// buffers below. It has static storage, so its address can be handed out as a reference.
constexpr Rect place{0, 0, 30, 40};
// A Pascal string: the first byte is the length, 4, and the letters follow.
constexpr unsigned char title[] = "\4Text";

Movie newMovie() { return NewMovie(newMovieActive); }
// Width and height are 16.16 fixed-point numbers, so 40 << 16 means 40.0. The movie is not
// returned, but GetTrackMovie leads back to it.
Track newTrack() { return NewMovieTrack(newMovie(), 40 << 16, 30 << 16, 256); }
// Has no data reference and no samples, which is enough for a live reference; newFilm makes a
// media with something to show.
Media newMedia() { return NewTrackMedia(newTrack(), 'vide', 600, nullptr, 0); }
// Each call gives a separate world of 32 bits per pixel, or null if it cannot be made.
GWorldPtr newWorld() {
  GWorldPtr world = nullptr;
  KMNewGWorld(&world, 32, &place, nullptr, nullptr, 0);
  return world;
}
// The description takes its size and depth from the pixels of a new world, 40 by 30 at 32 bits.
// That world stays open, as only the description is returned.
ImageDescriptionHandle newDescription() {
  ImageDescriptionHandle description = nullptr;
  MakeImageDescriptionForPixMap(GetPortPixMap(newWorld()), &description);
  return description;
}
// Description and destination come from two different worlds of equal size, so the pictures need
// no scaling. Null is left in place if no sequence can be begun.
ICMSequence newSequence() {
  ICMSequence sequence = nullptr;
  DecompressSequenceBegin(&sequence, newDescription(), newWorld(), nullptr, nullptr, nullptr, 0, nullptr, 0,
                          0, anyCodec);
  return sequence;
}
// A search from null with a description of zeros gives the first registered component, whichever
// that is. It is found rather than made, so there is nothing to dispose of.
Component newComponent() {
  const ComponentDescription any{};
  return FindNextComponent(nullptr, &any);
}
SoundDescriptionHandle newSoundDescription() {
  // The sizes must agree: 2 channels of 16 bits make 4 bytes for a frame, and with 1 frame in a
  // packet the packet has 4 bytes as well.
  const AudioStreamBasicDescription format = {44100, 'lpcm', 12, 4, 1, 4, 2, 16, 0};
  SoundDescriptionHandle description = nullptr;
  KMSoundDescriptionCreate(&format, nullptr, 0, nullptr, 0, 'mvny', &description);
  return description;
}
PicHandle newPicture() {
  // OpenPicture records what is drawn in the current port, so a port has to be set first. The new
  // world remains the current one after the return.
  SetGWorld(newWorld(), nullptr);
  const PicHandle picture = OpenPicture(&place);
  // Gives the picture one drawing command; without it the recording would be empty.
  PaintRect(&place);
  ClosePicture();
  return picture;
}
SpriteWorld newSpriteWorld() {
  const RGBColor white{0xFFFF, 0xFFFF, 0xFFFF};
  SpriteWorld world = nullptr;
  // The sprite world and its background layer get separate worlds, so that neither draws over the
  // pixels of the other.
  NewSpriteWorld(&world, newWorld(), newWorld(), &white, nullptr);
  return world;
}
Sprite newSprite() {
  Sprite sprite = nullptr;
  NewSprite(&sprite, newSpriteWorld(), nullptr, nullptr, nullptr, true, 0);
  return sprite;
}
// Returns the root element, not the list. The list has to stay undisposed, since the element
// belongs to it.
KMListElementRef newElement() {
  KMList list = nullptr;
  KMListElementRef root = nullptr;
  KMListNew(&list, "list", 0, &root);
  return root;
}
KMSPresentation newPresentation() {
  // Made once and deliberately kept for the rest of the process, so that the parameters it lends
  // to a presentation do not vanish before the presentation does.
  static const auto& conductor = *new TestConductor;
  // A variable, because the call takes the address of the length; it counts the four letters of
  // the data without the closing zero.
  const std::int64_t length = 4;
  KMSPresentation presentation{};
  KMSNewPresentationFromData('test', "data", &length, &conductor.params, &presentation);
  return presentation;
}

WindowRef newWindow() {
  WindowRef window = nullptr;
  CreateNewWindow(documentWindow, 0, &place, &window);
  return window;
}
// The value 0 lies in the range from 0 to 1, so the control can be both off and on.
ControlRef newControl() { return NewControl(newWindow(), &place, title, true, 0, 0, 1, 0, 0); }
DialogRef newDialog() {
  const InputScript user;  // dialogs for nobody are not made
  // An item list begins with its number of items less one, in big-endian order, so -1 describes a
  // dialog without items.
  const Big<std::int16_t> none = -1;
  Handle items = nullptr;
  QRMemPtrToHand(&none, &items, sizeof none);
  return NewColorDialog(nullptr, &place, title, false, documentDefinition, nullptr, false, 0, items);
}
ListHandle newList() {
  ListHandle list = nullptr;
  // The bounds count cells, not pixels: 2 rows and 1 column. Each cell is 10 high and 40 wide, so
  // both rows fit into the 30 by 40 of the view.
  const Rect cells{0, 0, 2, 1};
  CreateCustomList(&place, &cells, {10, 40}, nullptr, newWindow(), false, false, false, false, &list);
  return list;
}

MRStringRef newText() { return MRStringCreateWithCString(nullptr, "text", encodingUTF8); }
MRMutableDictionaryRef newDictionary() { return MRDictionaryCreateMutable(nullptr, 0, nullptr, nullptr); }
MRMutableArrayRef newArray() { return MRArrayCreateMutable(nullptr, 0, nullptr); }

// With room for what a call puts there.
AudioChannelLayout* newLayout() {
  // Keeps at most the last 100 layouts. Adding at one end of a deque and removing at the other
  // leaves the remaining elements where they are, so a pointer stays good through the next 99
  // calls and goes with the hundredth.
  static auto& layouts = *new std::deque<std::array<AudioChannelLayout, 1000>>;
  if (layouts.size() == 100) layouts.pop_front();
  // Only the first of the 1000 elements is filled in, with a stereo tag and no channel
  // descriptions; the zeroed others are the spare room behind it.
  layouts.emplace_back()[0] = {audioLayoutStereo, 0, 0};
  return layouts.back().data();
}

// A row gives the spelling, make, dispose, isMarked and isRecord; where the last two are left out
// they are true and false. The lookup compares the whole spelling after removing a leading "const
// " and takes the first match, so two names for one type, such as WindowRef and WindowPtr, need a
// row each. A null dispose keeps a kind out of the attempts with disposed references and with
// references of another kind.
const ReferenceKind kinds[] = {
    // --- Memory
    {"Ptr", [] { return answered(NewPtrClear(64)); }, nullptr},
    {"std::FILE*", [] { return answered(std::fopen("/dev/null", "w")); }, nullptr},
    {"KMSStreamBuffer*", [] { return answered(KMSAllocBuffer(64)); }, nullptr},
    {"Handle", [] { return answered(NewHandleClear(64)); }, disposeOf<DisposeHandle>},
    {"KMAtomContainer", [] { return made<KMAtomContainer>(KMNewAtomContainer); },
     disposeOf<KMDisposeAtomContainer>},
    {"ImageDescriptionHandle", [] { return answered(newDescription()); }, disposeAsHandle},
    {"SampleDescriptionHandle", [] { return answered(newDescription()); }, disposeAsHandle},
    {"SoundDescriptionHandle", [] { return answered(newSoundDescription()); }, disposeAsHandle},
    {"UserData", [] { return made<UserData>(NewUserData); }, disposeOf<DisposeUserData>},
    {"CTabHandle", [] { return answered(GetCTable(8)); }, disposeAsHandle, false},
    {"PicHandle", [] { return answered(newPicture()); }, disposeOf<KillPicture>, false},
    {"RgnHandle", [] { return answered(NewRgn()); }, disposeOf<DisposeRgn>},
    {"PixMapHandle", [] { return answered(NewPixMap()); }, disposeOf<DisposePixMap>, false},
    {"PixPatHandle", [] { return answered(NewPixPat()); }, disposeOf<DisposePixPat>, false},
    {"GDHandle", [] { return answered(GetMainDevice()); }, nullptr},

    // --- Movies
    {"Movie", [] { return answered(newMovie()); }, disposeOf<DisposeMovie>},
    {"Track", [] { return answered(newTrack()); }, disposeOf<DisposeMovieTrack>},
    {"Media", [] { return answered(newMedia()); }, disposeOf<DisposeTrackMedia>},
    {"MovieEditState", [] { return answered(NewMovieEditState(newMovie())); },
     disposeOf<DisposeMovieEditState>},
    {"TrackEditState", [] { return answered(NewTrackEditState(newTrack())); },
     disposeOf<DisposeTrackEditState>},
    {"TimeBase", [] { return answered(NewTimeBase()); }, disposeOf<DisposeTimeBase>},
    {"TimeRecord*",
     [] {
       // A deque, unlike a vector, does not move its elements when it grows at the end, so the
       // addresses given out earlier stay valid.
       static auto& times = *new std::deque<TimeRecord>;  // they outlive their time bases
       // The reference is the address of the record, while the thing that can be disposed of is
       // the time base inside it. Disposing therefore leaves a readable record whose base is gone,
       // which is what isRecord in this row tells.
       return answered(&times.emplace_back(TimeRecord{100, 600, NewTimeBase()}));
     },
     [](std::uintptr_t time) { DisposeTimeBase(reinterpret_cast<TimeRecord*>(time)->base); }, false, true},
    {"KMCallBack", [] { return answered(NewCallBack(NewTimeBase(), 1)); }, disposeOf<DisposeCallBack>},
    {"KMIdleManager", [] { return answered(KMIdleManagerOpen()); }, disposeOf<KMIdleManagerClose>},
    {"MovieAudioExtraction",
     [] {
       // The lambda brings a create call with other arguments into the form that made expects,
       // with the address of the room as its only parameter.
       return made<MovieAudioExtraction>([](auto* to) { MovieAudioExtractionBegin(newMovie(), 0, to); });
     },
     disposeOf<MovieAudioExtractionEnd>},
    {"KMMetaDataContext", [] { return made<KMMetaDataContext>(KMMetaDataNew); }, nullptr},
    {"KMSampleTable",
     [] {
       return made<KMSampleTable>([](auto* to) { KMSampleTableCreateMutable(nullptr, 600, nullptr, to); });
     },
     nullptr},
    {"SpriteWorld", [] { return answered(newSpriteWorld()); }, disposeOf<DisposeSpriteWorld>},
    {"Sprite", [] { return answered(newSprite()); }, disposeOf<DisposeSprite>},
    {"KMObjectToken",
     [] { return made<KMObjectToken>([](auto* to) { KMGetMovieObjectToken(to, newMovie()); }); }, nullptr},
    {"KMTrackStateCache",
     [] {
       return made<KMTrackStateCache>([](auto* to) { KMTrackStateCacheCreate(nullptr, newTrack(), 1, to); });
     },
     nullptr},
    {"KMVRInstance", [] { return answered(NewHandleClear(64)); }, disposeAsHandle},
    {"KMExportSession", [] { return answered(KMExportSessionCreate()); }, disposeOf<KMExportSessionRelease>},

    // --- Components
    {"Component", [] { return answered(newComponent()); }, nullptr},
    {"ComponentInstance", [] { return answered(NewMovieController(newMovie(), &place, 0)); },
     disposeOf<CloseComponent>},
    {"ComponentMessage",
     [] {
       return made<ComponentMessage>(
           [](auto* to) { CreateComponentMessage(to, nullptr, nullptr, 'clas', 'mess', nullptr, 0, 0); });
     },
     nullptr},

    // --- Pictures
    {"ICMDecompressionSessionRef",
     [] {
       return made<ICMDecompressionSessionRef>([](auto* to) {
         // All zero, so the session has no procedure to call when a frame is done.
         const ICMDecompressionTrackingCallbackRecord silent{};
         ICMDecompressionSessionCreate(nullptr, newDescription(), nullptr, nullptr, &silent, to);
       });
     },
     nullptr},
    {"ICMCompressionSessionRef",
     [] {
       return made<ICMCompressionSessionRef>([](auto* to) {
         // As for decompression, a record of zeros means that no procedure is called for encoded
         // frames.
         const ICMEncodedFrameOutputRecord silent{};
         ICMCompressionSessionCreate(nullptr, 40, 30, 'raw ', 600, nullptr, nullptr, &silent, to);
       });
     },
     nullptr},
    {"ImageFieldSequence",
     [] {
       return made<ImageFieldSequence>([](auto* to) {
         ImageFieldSequenceBegin(to, newDescription(), newDescription(), newDescription());
       });
     },
     disposeOf<ImageFieldSequenceEnd>},
    {"ImageSequenceDataSource*",
     [] {
       return made<ImageSequenceDataSource*>([](auto* to) {
         // The sequence is begun only to own the new data source, and is not returned. It must not
         // be ended here, as the source belongs to it.
         CDSequenceNewDataSource(newSequence(), to, 'srce', 1, newDescription(), nullptr, 0);
       });
     },
     disposeOf<CDSequenceDisposeDataSource>},
    {"PVContextRef", [] { return answered(PVContextCreateWithPort(newWorld())); }, nullptr},
    {"CGrafPtr", [] { return answered<CGrafPtr>(newWorld()); }, disposeOf<DisposeGWorld>},
    {"GWorldPtr", [] { return answered(newWorld()); }, disposeOf<DisposeGWorld>},
    {"ICMSequence", [] { return answered(newSequence()); }, disposeOf<CDSequenceEnd>},
    {"ICMCompressionSessionOptionsRef",
     [] {
       return made<ICMCompressionSessionOptionsRef>(
           [](auto* to) { ICMCompressionSessionOptionsCreate(nullptr, to); });
     },
     nullptr},
    {"ICMDecompressionSessionOptionsRef",
     [] {
       return made<ICMDecompressionSessionOptionsRef>(
           [](auto* to) { ICMDecompressionSessionOptionsCreate(nullptr, to); });
     },
     nullptr},
    {"ICMDecompressionFrameOptionsRef",
     [] {
       return made<ICMDecompressionFrameOptionsRef>(
           [](auto* to) { ICMDecompressionFrameOptionsCreate(nullptr, to); });
     },
     nullptr},
    {"KMVisualContext",
     [] { return made<KMVisualContext>([](auto* to) { KMPixelBufferContextCreate(nullptr, nullptr, to); }); },
     nullptr},
    {"KMVisualGraph", [] { return made<KMVisualGraph>([](auto* to) { KMVisualGraphCreate(nullptr, to); }); },
     nullptr},
    {"KMImageQueue", [] { return answered(KMImageQueueCreate()); }, disposeOf<KMImageQueueDispose>},
    {"VIPixelBufferRef",
     [] {
       return made<VIPixelBufferRef>([](auto* to) { VIPixelBufferCreate(nullptr, 40, 30, 32, nullptr, to); });
     },
     nullptr},

    // --- Sound
    {"KMAudioContext",
     [] {
       return made<KMAudioContext>(
           [](auto* to) { KMAudioContextCreateForAudioDevice(nullptr, nullptr, nullptr, to); });
     },
     nullptr},
    {"AudioChannelLayout*", [] { return answered(newLayout()); }, nullptr},
    {"AudioEngine*", [] { return made<AudioEngine*>(AudioEngineCreate); }, disposeOf<AudioEngineDispose>},
    {"ChannelLayoutAccumulator*",
     [] { return made<ChannelLayoutAccumulator*>(ChannelLayoutAccumulatorCreate); },
     disposeOf<ChannelLayoutAccumulatorDispose>},
    {"AudioPushTimeStampGenerator*", [] { return answered(AudioPushTimeStampGeneratorCreate()); }, nullptr},
    {"AudioPullTimeStampGenerator*", [] { return answered(AudioPullTimeStampGeneratorCreate()); }, nullptr},

    // --- Collections and tools
    {"KMHashTable", [] { return made<KMHashTable>([](auto* to) { KMHashTableCreate(to, 8, nullptr, 0); }); },
     nullptr},
    {"KMChunkPool", [] { return made<KMChunkPool>([](auto* to) { KMChunkPoolCreate(to, 16, 8, nullptr); }); },
     nullptr},
    {"Collection", [] { return answered(NewCollection()); }, nullptr},
    {"KMList", [] { return made<KMList>([](auto* to) { KMListNew(to, "list", 0, nullptr); }); },
     disposeOf<KMListDispose>},
    {"KMListElementRef", [] { return answered(newElement()); }, disposeOf<KMListElementRefDispose>},
    {"KMListAttributeRef",
     [] { return made<KMListAttributeRef>([](auto* to) { KMListAttributeRefNew(newElement(), to); }); },
     disposeOf<KMListAttributeRefDispose>},
    {"KMSLogRef", [] { return made<KMSLogRef>([](auto* to) { KMSLogNewLog("log", 0, to); }); },
     disposeOf<KMSLogDisposeLog>},
    {"KMMLMutex*", [] { return answered(KMMLCreateMutex()); }, nullptr},
    {"KMWorkContext", [] { return made<KMWorkContext>([](auto* to) { KMWorkContextCreate(nullptr, to); }); },
     nullptr},
    {"KMObjectSpecifier", [] { return made<KMObjectSpecifier>(KMNewObjectSpecifier); },
     disposeOf<KMReleaseObjectSpecifier>},
    {"KMSampleDesc",
     [] {
       return made<KMSampleDesc>([](auto* to) {
         // An image description begins with the fields of the general sample description, so its
         // handle can be passed as one; 'vide' says which kind of media it describes.
         KMSampleDesc_Create(reinterpret_cast<SampleDescriptionHandle>(newDescription()), true, 'vide', 1, 0,
                             to);
       });
     },
     nullptr},

    // --- Streaming
    {"KMSPresentation", [] { return answered(newPresentation()); }, disposeOf<KMSDisposePresentation>},
    {"KMSStream",
     [] {
       return made<KMSStream>(
           [](auto* to) { KMSPresNewStream(newPresentation(), 'vide', nullptr, 0, kmsReceives, to); });
     },
     disposeOf<KMSDisposeStream>},
    {"KMSStatusHandler", [] { return made<KMSStatusHandler>([](auto* to) { KMSStatusHNewHandler(0, to); }); },
     disposeOf<KMSStatusHDisposeHandler>},
    {"KMSTimerRef", [] { return made<KMSTimerRef>([](auto* to) { KMSTimerCreate(nullptr, 0, false, to); }); },
     nullptr},

    // --- Windows
    {"WindowRef", [] { return answered(newWindow()); }, disposeOf<DisposeWindow>},
    {"WindowPtr", [] { return answered(newWindow()); }, disposeOf<DisposeWindow>},
    {"ControlHandle", [] { return answered(newControl()); }, disposeOf<DisposeControl>},
    {"ControlRef", [] { return answered(newControl()); }, disposeOf<DisposeControl>},
    {"UXViewRef", [] { return answered(newControl()); }, disposeOf<UXViewRelease>},
    {"DialogRef", [] { return answered(newDialog()); }, disposeOf<DisposeDialog>},
    {"MenuRef", [] { return answered(NewMenu(128, title)); }, disposeOf<DisposeMenu>},
    {"ListHandle", [] { return answered(newList()); }, disposeOf<LDispose>},
    {"TEHandle", [] { return answered(TENew(&place, &place)); }, disposeOf<TEDispose>},
    {"EventRef",
     [] {
       return answered(CreateEvent({'clas', 1}, 0));
     },
     nullptr},

    // --- Mirel
    {"MRStringRef", [] { return answered(newText()); }, nullptr},
    {"MRTypeRef", [] { return answered(newText()); }, nullptr},
    {"MRMutableStringRef", [] { return answered(MRStringCreateMutable(nullptr, 0)); }, nullptr},
    {"MRURLRef", [] { return answered(MRURLCreateWithString(nullptr, newText(), nullptr)); }, nullptr},
    {"MRDictionaryRef", [] { return answered<MRDictionaryRef>(newDictionary()); }, nullptr},
    {"MRMutableDictionaryRef", [] { return answered(newDictionary()); }, nullptr},
    {"MRArrayRef", [] { return answered<MRArrayRef>(newArray()); }, nullptr},
    {"MRMutableArrayRef", [] { return answered(newArray()); }, nullptr},
    {"MRDataRef", [] { return answered(MRDataCreate(nullptr, "data", 4)); }, nullptr},
};

// The pixel map belongs to its world, and dispose receives only the pixel map. The world is
// therefore remembered here, and dispose ignores its argument. This works only if each make is
// followed by its dispose before the next make of this kind.
GWorldPtr worldOfPixels = nullptr;  // the last one
// Searched before the general table, so its PixMapHandle and Component rows win over those of the
// same name there. The general pixel map comes from NewPixMap alone; this one has the pixels of a
// world behind it.
const ReferenceKind kindsForCodecs[] = {
    {"PixMapHandle", [] { return answered(GetPortPixMap(worldOfPixels = newWorld())); },
     [](std::uintptr_t) { DisposeGWorld(worldOfPixels); }, false},
    {"Rect*", [] { return answered(&place); }, nullptr},
    {"OSType", [] { return std::uintptr_t{'rle '}; }, nullptr},
    {"Component", [] { return answered(anyCodec); }, nullptr},
};

// With a picture that lasts a second, in a world of its own.
Track newFilm() {
  // Empty at first: the sample data goes into this handle when the sample is added. The data
  // reference again holds the handle itself, to match 'hndl' below.
  const Handle data = NewHandle(0);
  Handle dataRef = nullptr;
  PtrToHand(&data, &dataRef, sizeof data);
  const Track track = newTrack();
  // Gives the movie a drawing destination of its own, apart from whichever port is current.
  SetMovieGWorld(GetTrackMovie(track), newWorld(), nullptr);
  const Media media = NewTrackMedia(track, 'vide', 600, dataRef, 'hndl');
  // 4 bytes for each of 30 times 40 pixels, 4800 in all, to match the 32-bit description that goes
  // with the sample.
  constexpr Size pictureSize = 4 * 30 * 40;
  BeginMediaEdits(media);
  // One sample of 600 units in a time scale of 600 lasts one second. The array of zeros is a
  // temporary that lives until the end of this statement, so its data is there for the whole call.
  AddMediaSample2(media, std::array<char, pictureSize>{}.data(), pictureSize, 600, 0,
                  reinterpret_cast<SampleDescriptionHandle>(newDescription()), 1, 0, nullptr);
  EndMediaEdits(media);
  // Until this step the sample is in the media but the track is empty. The last argument is a
  // fixed-point rate, 1 << 16 for 1.0, so the second of media takes a second of the movie.
  InsertMediaIntoTrack(track, 0, 0, 600, 1 << 16);
  return track;
}
// Each row makes a film of its own, so a call that takes both a movie and a track gets two that
// don't belong together. With dispose null, no attempts with disposed films come from these rows.
const ReferenceKind kindsOfFilms[] = {
    {"Movie", [] { return answered(GetTrackMovie(newFilm())); }, nullptr},
    {"Track", [] { return answered(newFilm()); }, nullptr},
    {"Media", [] { return answered(GetTrackMedia(newFilm())); }, nullptr},
};

}  // namespace

// The spans refer to arrays of static storage, so callers may keep them for as long as the program
// runs.
std::span<const ReferenceKind> referenceKinds() { return kinds; }
std::span<const ReferenceKind> imageKinds() { return kindsForCodecs; }
std::span<const ReferenceKind> filmKinds() { return kindsOfFilms; }

std::uintptr_t makeMovieOfClosedWorld() {
  // Climbs from a media to its movie, so that the movie has a track, unlike the empty one from
  // newMovie.
  const Movie movie = GetTrackMovie(GetMediaTrack(newMedia()));
  const GWorldPtr world = newWorld();
  SetMovieGWorld(movie, world, nullptr);
  // The order matters: the movie is given the world while that is alive, and still refers to it
  // after it is gone.
  DisposeGWorld(world);
  return answered(movie);
}

std::uintptr_t makeSequenceOfClosedWorld() {
  const GWorldPtr world = newWorld();
  ICMSequence sequence = nullptr;
  // The description comes from another world, so closing this one takes away only the destination
  // of the sequence.
  DecompressSequenceBegin(&sequence, newDescription(), world, nullptr, nullptr, nullptr, 0, nullptr, 0, 0,
                          anyCodec);
  DisposeGWorld(world);
  // The result is dropped on purpose. If the new world takes the freed memory, the old pointer in
  // the sequence leads to a live world that isn't its own, which is harder to notice than one that
  // is gone.
  newWorld();  // often in the same place
  return answered(sequence);
}
