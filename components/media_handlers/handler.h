// What the media handlers of all kinds are made of.
//
// A handler is an instance of the component; calls reach it as plain functions whose first parameter it is.
// The functions lie in tables, one in each file: a kind of media has all of the shared tables and what it
// adds. Addresses for answers may be NULL.
#pragma once

#include <memory>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "data.h"
#include "display.h"
#include "host/components.h"
#include "host/mirel/array.h"
#include "host/mirel/owned.h"
#include "kinemo/media_handlers.h"
#include "preroll.h"
#include "samples.h"
#include "sound.h"
#include "sprite_scene.h"
#include "video_decoder.h"

// The samples of a media and where they lie. A media that is cloned from another has the same.
struct Store : std::enable_shared_from_this<Store> {
  std::vector<Media> media;  // all that have it
  Samples samples;
  MediaData data{samples.table(), media};

  // Tells the media how long they are now.
  void samplesChanged();
  // Samples that were there are other ones now, or their data is.
  void framesChanged();
  // Lets the movies know in which format they sound now. They may end in that, and the store with them.
  void tellOfNewSound();
};

// What makes one kind of media different from the others.
struct MediaKind {
  OSType type;
  std::span<const OSType> characteristics;
  // Makes a picture of a sample; NULL for media that are not seen.
  OSErr (*render)(MediaHandler* handler, const ShownSample& shown, Picture* picture) = nullptr;
  // Whether the picture changes while the sample is shown; NULL: never.
  bool (*moves)(const MediaHandler& handler) = nullptr;
  // Whether its pictures depend on the size in which they are seen, and on what is behind them.
  bool isMadeForItsPlace = false;
};

// The characters of a text that are marked, in the sample that is shown at a time.
struct TextMark {
  TimeValue time = -1;
  std::int16_t first = -1, end = -1;
  RGBColor color{};
};

// What was found last in the sample that is shown at a time.
struct FoundLetters {
  TimeValue time = -1;
  std::int32_t first = 0, sought = 0, count = 0;
};

// The chapters that a text names. Programs ask for them one by one, and each time all are needed.
struct KeptChapters {
  Owned<MRArrayRef> list;
  bool areAllThere = false;   // else some may come later
  std::uint32_t changes = 0;  // of the display, when they were read
  std::int16_t language = 0;
};

// Whoever hears of drawing may dispose of the media: what draws holds the handler meanwhile.
struct MediaHandler : std::enable_shared_from_this<MediaHandler> {
  const MediaKind* kind;
  bool isClosed = false;
  Media media = nullptr;
  std::shared_ptr<Store> store = std::make_shared<Store>();
  KMAtomContainer properties = nullptr;
  Display display;
  VideoDecoder decoder{*this};
  std::set<std::int32_t> accepted;  // descriptions whose samples a codec has agreed to read
  SpriteScene scene;
  TextMark mark;
  FoundLetters found;
  KeptChapters chapters;
  bool showsCleanAperture = false;
  Sound sound{*this};
  Preroll preroll{*this};

  // Settings that are stored with the media, whatever its kind makes of them.
  std::int32_t graphicsMode = 0;
  RGBColor opColor{};
  std::int16_t balance = 0;
  std::string otherSettings;  // atoms that only media of this kind have, such as how time codes are written

  Samples& samples() { return store->samples; }
  MediaData& data() { return store->data; }

  ~MediaHandler();
  void leaveStore();
};

// The handler behind an instance, also of another media; NULL when it is none of these.
MediaHandler* mediaHandler(ComponentInstance instance);
// The handler that keeps the samples of a media: its own, or the one that a plug-in leaves them to.
MediaHandler* handlerBehind(Media media);

// The property 'kmim'/'miss'; noSuchProperty for any other.
[[nodiscard]] OSErr getMissingComponents(MediaHandler* handler, OSType propertyClass, OSType property,
                                         std::uint32_t size, void* value, std::uint32_t* used);
// Whether a decoder is there for any of its sound.
bool isHeard(MediaHandler* handler);

// receiveCall for operations that programs call themselves and that go on after a client was called: nobody else holds
// the handler meanwhile.
template <auto function>
ComponentResult receiveHeld(ComponentCallBlock* block, Word storage) {
  const auto held = storage.to<MediaHandler*>()->shared_from_this();
  return receiveCall<function>(block, storage);
}

template <typename Value, typename Source>
void store(Value* output, Source value) {
  if (output) *output = static_cast<Value>(value);
}

// The operations that all kinds answer, by subject.
using Operations = std::span<const ComponentOperation>;
extern const Operations mediaOperations;    // the media and its movie
extern const Operations displayOperations;  // where it is seen, and drawing
extern const Operations dataOperations;     // data references, data handlers, chunks
extern const Operations playedDataOperations;
extern const Operations findingOperations;  // samples by number and time
extern const Operations addingOperations;   // samples that come in
extern const Operations readingOperations;  // samples that go out
extern const Operations timeTableOperations;
extern const Operations stateCacheOperations;
extern const Operations missingOperations;  // what the media needs and does not have
// What these have besides.
extern const Operations videoOperations, apertureOperations, textOperations, soundOperations,
    soundPropertyOperations, spriteOperations;
