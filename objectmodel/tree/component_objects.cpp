#include "objectmodel/tree/component_objects.h"

#include <utility>

#include "dataobjects/parameters.h"
#include "host/components.h"
#include "kinemo/calls/standard.h"
#include "kinemo/properties.h"
#include "objectmodel/kinemo_object.h"

namespace {

thread_local KMObjectToken gCurrMovieToken = noObject;

OSErr setObjectProperty(ComponentInstance component, OSType property, KMObjectToken token) {
  return static_cast<OSErr>(KMSetComponentProperty(component, 'objt', property, sizeof token, &token));
}

// The component gets a token below the movie and is told both.
OSErr makeObject(ComponentInstance component, KMObjectToken movie, KMObjectToken* token) {
  std::uint32_t flags = 0;
  auto error =
      static_cast<OSErr>(KMGetComponentPropertyInfo(component, 'objt', 'tokn', nullptr, nullptr, &flags));
  if (error != noErr) return error;
  if (!(flags & propertyIsWritable)) return noSuchProperty;
  KMObjectPrivateRef owner{};
  error = KMAllocateObjectTokenForComponent(token, &owner, movie, 0, component, nullptr, 0);
  if (error != noErr) return error;
  error = setObjectProperty(component, 'momy', movie);
  if (error == noErr) error = setObjectProperty(component, 'tokn', *token);
  if (error != noErr) {
    KMDisposeObjectToken(owner);
    *token = noObject;
  }
  return error;
}

// As what the children of movies and of the root are looked up.
OSType classOf(ComponentInstance component) {
  ComponentDescription description{};
  if (GetComponentInfo(component, &description, nullptr) != noErr) return 0;
  switch (description.type) {
    case 'play':
      return 'cntr';
    case 'mhlr':
      return 'trak';
    case 'grip':
      return 'imag';
    default:
      return description.type;
  }
}

// What every object says of itself, for a component that does not. Made for one answer.
class PlainComponentObject : public KMOGenericObject {
 public:
  PlainComponentObject(ComponentInstance component, KMObjectToken token, KMObjectToken parent)
      : KMOGenericObject(classOf(component), parent), token_(token) {}
  using KMOGenericObject::answer;

  OSErr GetProperty(OSType propertyClass, OSType property, ComponentMessage message) override {
    return property == 'tokn' ? setResult(message, 'mobj', token_)
                              : KMOGenericObject::GetProperty(propertyClass, property, message);
  }

 private:
  const KMObjectToken token_;
};

}  // namespace

std::int32_t ComponentObjectDispatch(ComponentMessage message, OSType messageClass, OSType id, std::uint32_t,
                                     Word component) {
  const auto instance = component.to<ComponentInstance>();
  const std::int32_t result = SendComponentMessage(instance, message, 0, nullptr, 0);
  bool isReplied = false;
  GetComponentMessageReplyHasBeenSent(message, &isReplied);
  if (isReplied || (result != noSuchProperty && !notImplemented(result))) return result;
  KMObjectToken token = noObject;
  ObjectRecord record;
  KMGetMessageTarget(message, &token);
  if (const OSErr error = KMGetObjectTokenPriv(token, &record); error != noErr) return error;
  const ObjectRecord parent = record->parent.lock();
  const OSErr answer =
      PlainComponentObject(instance, token, parent ? parent->id : noObject).answer(message, messageClass, id);
  ReplyComponentMessage(message, 0, answer);
  return answer;
}

ComponentsJoinMovie::ComponentsJoinMovie(KMObjectToken movie)
    : before_(std::exchange(gCurrMovieToken, movie)) {}
ComponentsJoinMovie::~ComponentsJoinMovie() { gCurrMovieToken = before_; }

OSErr KMGetObjectTokenForComponent(KMObjectToken* token, ComponentInstance component) {
  if (!token) return paramErr;
  auto error =
      static_cast<OSErr>(KMGetComponentProperty(component, 'objt', 'tokn', sizeof *token, token, nullptr));
  if (error != noErr) {
    error = static_cast<OSErr>(GetComponentPropertyAsType(component, 0, 'objt', 'tokn', 'mobj', sizeof *token,
                                                          token, nullptr, nullptr, 0));
    if (error != noErr && *token != KMObjectToken{}) return error;
  }
  if (*token == noObject) return noErr;
  if (*token != KMObjectToken{}) {
    ObjectRecord record;
    const OSErr found = KMGetObjectTokenPriv(*token, &record);
    // The component may have been opened anew since.
    if (found == noErr) record->setComponent(component);
    // A controller, say, may outlive the movie that it was an object of, and join another.
    if (found != invalidObject || gCurrMovieToken == noObject) return found;
  }
  return gCurrMovieToken == noObject ? error : makeObject(component, gCurrMovieToken, token);
}
