// The handlers of video, sound, text and sprite media, and one for media of which nothing more is known than
// that they have samples.
#include <algorithm>
#include <array>
#include <map>

#include "apertures.h"
#include "handler.h"
#include "host/lasting.h"
#include "host/memory.h"
#include "host/mutex.h"
#include "host/pascal_text.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/media.h"
#include "render.h"
#include "storing.h"

namespace {

// The lists in kinds refer to these arrays, and text and subtitles share one of them.
constexpr OSType videoCharacteristics[] = {'eyes', 'vcok'};
constexpr OSType soundCharacteristics[] = {'ears', 'sndi', 'earx'};
constexpr OSType textCharacteristics[] = {'eyes', 'text'};
constexpr OSType spriteCharacteristics[] = {'eyes'};
// Each subtype that haldenComponents registers has its entry here, which open looks up by type.
// Handlers keep a pointer to their entry, so the table has to outlive them.
constexpr MediaKind kinds[] = {
    {'gnrc', {}},
    {'vide', videoCharacteristics, renderAperture},
    {'soun', soundCharacteristics},
    {'text', textCharacteristics, renderText, nullptr, true},
    {'sbtl', textCharacteristics, renderText, nullptr, true},
    {'sprt', spriteCharacteristics, renderSprites, spritesMove},
};

// Every open handler, for those that share their samples with another one's.
Mutex openHandlersMutex;
// The map owns the handlers, while a component's storage has only a plain pointer. An entry must
// therefore stay until its instance is closed.
Lasting<std::map<ComponentInstance, std::shared_ptr<MediaHandler>>> openHandlers
    GUARDED_BY(openHandlersMutex);

OSErr open(Word, ComponentInstance instance) {
  ComponentDescription description{};
  if (const OSErr error = GetComponentInfo(instance, &description, nullptr)) return error;
  auto handler = std::make_shared<MediaHandler>();
  handler->kind = std::find_if(std::begin(kinds), std::end(kinds),
                               [&](const MediaKind& kind) { return kind.type == description.subtype; });
  // This is set before storage and map make the handler known, so no call can meet a sound handler
  // without it.
  if (handler->kind->type == 'soun') handler->samples().setHoldSound();
  SetComponentInstanceStorage(instance, handler.get());
  // Only the change of the map needs the lock. The move leaves the local pointer empty, which is
  // why the storage was set first.
  const Lock lock(openHandlersMutex);
  (*openHandlers)[instance] = std::move(handler);
  return noErr;
}

OSErr close(Word, ComponentInstance instance) {
  // Declared before the lock and so destroyed after it: if this was the last reference, the
  // handler dies with the mutex already released.
  std::shared_ptr<MediaHandler> handler;
  const Lock lock(openHandlersMutex);
  const auto found = openHandlers->find(instance);
  // An instance whose open returned early has no entry, and closing it succeeds.
  if (found == openHandlers->end()) return noErr;
  handler = std::move(found->second);
  // Where another reference keeps the handler alive beyond this call, the flag tells its holder
  // that the instance is gone.
  handler->isClosed = true;
  handler->display.idleManager = nullptr;  // it goes with the media
  openHandlers->erase(found);
  return noErr;
}

// What a user calls such media.
OSErr getName(Word storage, unsigned char* name, Word, std::int32_t* language) {
  std::string_view text;
  switch (storage.to<MediaHandler*>()->kind->type) {
    case 'vide':
      text = "Video";
      break;
    case 'soun':
      text = "Sound";
      break;
    case 'text':
      text = "Text";
      break;
    case 'sbtl':
      text = "Subtitles";
      break;
    case 'sprt':
      text = "Sprites";
      break;
    default:
      // Generic media have no name to show, so 'gnrc' ends here whatever the caller passed.
      return paramErr;
  }
  // The name is required, the language may be null.
  if (!name) return paramErr;
  copyText(text, name);
  if (language) *language = 0;
  return noErr;
}

constexpr ComponentOperation lifeOperations[] = {
    {openComponentSelector, receiveCall<open>},
    {closeComponentSelector, receiveCall<close>},
    {MediaGetNameSelector, receiveCall<getName>},
};

// Puts the two single operations first, then the tables of the kind, then those that all kinds
// share. Nothing is sorted or dropped, so an operation in two tables appears twice, the kind's own
// before the shared one. An empty table adds nothing.
std::vector<ComponentOperation> allOperations(Operations ofKind, Operations more = {}) {
  std::vector<ComponentOperation> all = {readMediaInfo, writeMediaInfo};
  for (Operations table : {ofKind, more, Operations{lifeOperations}, mediaOperations, displayOperations,
                           dataOperations, playedDataOperations, findingOperations, addingOperations,
                           readingOperations, stateCacheOperations, timeTableOperations, missingOperations}) {
    all.insert(all.end(), table.begin(), table.end());
  }
  return all;
}

}  // namespace

// Gives null for an instance that is not open here. The pointer owns nothing and outlasts the
// lock, so it is good only while the handler lives.
MediaHandler* mediaHandler(ComponentInstance instance) {
  const Lock lock(openHandlersMutex);
  const auto found = openHandlers->find(instance);
  return found == openHandlers->end() ? nullptr : found->second.get();
}

MediaHandler* handlerBehind(Media media) {
  // This call takes and releases the mutex by itself, so it has to come before the lock below.
  if (MediaHandler* const own = mediaHandler(GetMediaHandler(media))) return own;
  const Lock lock(openHandlersMutex);
  // The media's handler can be a component from elsewhere while one of these is open for the same
  // media. That one is found by comparing each entry's media, at a cost that grows with the number
  // of open handlers.
  const auto found =
      std::ranges::find_if(*openHandlers, [&](const auto& each) { return each.second->media == media; });
  return found == openHandlers->end() ? nullptr : found->second.get();
}

const ComponentRegistration* haldenComponents(std::size_t* count) {
  using Operations = std::vector<ComponentOperation>;
  // The lists are built once, on the first call, and never deleted, so what refers to them stays
  // valid even while the program exits.
  static const auto& operations = *new Operations(allOperations({}));
  static const auto& ofVideo = *new Operations(allOperations(videoOperations, apertureOperations));
  static const auto& ofText = *new Operations(allOperations(textOperations));
  static const auto& ofSound = *new Operations(allOperations(soundOperations, soundPropertyOperations));
  static const auto& ofSprites = *new Operations(allOperations(spriteOperations));
  // Text and subtitles share one list of operations; getName and kinds tell them apart by subtype.
  // A subtype added here needs an entry in kinds too.
  static const std::array registrations{
      ComponentRegistration{
          {'mhlr', 'gnrc', 'vlmr', componentIsThreadSafe, 0}, 1, "Media Handler", operations, {}},
      ComponentRegistration{
          {'mhlr', 'vide', 'vlmr', componentIsThreadSafe, 0}, 1, "Video Media Handler", ofVideo, {}},
      ComponentRegistration{
          {'mhlr', 'soun', 'vlmr', componentIsThreadSafe, 0}, 1, "Sound Media Handler", ofSound, {}},
      ComponentRegistration{
          {'mhlr', 'text', 'vlmr', componentIsThreadSafe, 0}, 1, "Text Media Handler", ofText, {}},
      ComponentRegistration{
          {'mhlr', 'sbtl', 'vlmr', componentIsThreadSafe, 0}, 1, "Subtitle Media Handler", ofText, {}},
      ComponentRegistration{
          {'mhlr', 'sprt', 'vlmr', componentIsThreadSafe, 0}, 1, "Sprite Media Handler", ofSprites, {}},
  };
  *count = registrations.size();
  return registrations.data();
}
