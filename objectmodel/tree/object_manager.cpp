// Starting the object model, and the calls that look an object up by its token.

#include "foundation/library_dialog.h"
#include "host/errors.h"
#include "host/lasting.h"
#include "host/mutex.h"
#include "objectmodel/images/image_object.h"
#include "objectmodel/kinemo_object.h"
#include "objectmodel/messages/dispatch.h"
#include "objectmodel/messages/message_attributes.h"
#include "objectmodel/movies/movie_object.h"

namespace {

// The root is handed over only once Init has succeeded. After a failure the caller's pointer stays
// empty, which is how GetKinemoObject knows that it has to start again.
OSErr InitObjectMgrGlobals(std::shared_ptr<KMOKinemoObject>* root) {
  // Objects describe themselves with the library's resources.
  const LibraryResourcesInUse resources;
  if (!resources.areOpen()) return resources.error();
  const auto made = std::make_shared<KMOKinemoObject>();
  const OSErr error = made->Init();
  if (error == noErr) *root = made;
  return error;
}

// The table of tokens, once the object model has started.
OSErr getTokens(KMObjectTokenTable** tokens) {
  // The table is a member of the root, and the root is never freed once it has started, so the
  // bare pointer stays good without a lock.
  KMOKinemoObject* root = nullptr;
  const OSErr error = GetKinemoObject(&root);
  if (error == noErr) *tokens = &root->tokens();
  return error;
}

}  // namespace

// What failed, for want of memory perhaps, is tried again with the next call.
OSErr GetKinemoObject(KMOKinemoObject** object) {
  // Never freed: objects may outlive the end of the program's main function.
  static Lasting<std::shared_ptr<KMOKinemoObject>> root;
  // Recursive because code that runs during the start may call this function again on the same
  // thread. A plain mutex would block there for ever, while this one lets the call through to the
  // check of isStarting. Other threads wait until the start is over.
  static RecursiveMutex mutex;
  static bool isStarting GUARDED_BY(mutex) = false;
  const Lock lock(mutex);
  if (!*root) {
    // Objects of a start that fails look for the root when they go.
    if (isStarting) return invalidObject;
    isStarting = true;
    // Exceptions become errors here, so the next line is reached in either case. Otherwise
    // isStarting would stay true and all later calls would get invalidObject.
    const OSErr error = withoutExceptions([] { return InitObjectMgrGlobals(&*root); });
    isStarting = false;
    if (error != noErr) return error;
  }
  *object = root->get();
  return noErr;
}

// The calls below that take a token from clients mostly pass through here. The first such call
// also starts the object model. A token that isn't in the table gives an empty record and
// invalidObject.
OSErr KMGetObjectTokenPriv(KMObjectToken token, ObjectRecord* record) {
  KMObjectTokenTable* tokens = nullptr;
  if (const OSErr error = getTokens(&tokens); error != noErr) return error;
  *record = tokens->find(token);
  return *record ? noErr : invalidObject;
}

// ---- Objects

OSErr KMGetMovieObjectToken(KMObjectToken* token, Movie movie) {
  return withoutExceptions([&]() -> OSErr {
    if (!token) return paramErr;
    KMOKinemoObject* root = nullptr;
    OSErr error = GetKinemoObject(&root);
    std::shared_ptr<KMOMovieObject> object;
    // Makes the object if the movie has none yet. The caller's token is written only on success
    // and otherwise keeps its value.
    if (error == noErr) error = root->GetMovieObject(movie, &object);
    if (error == noErr) *token = object->token();
    return error;
  });
}

OSErr KMNotifyMovieHasClosed(Movie movie) {
  return withoutExceptions([&]() -> OSErr {
    KMOKinemoObject* root = nullptr;
    const OSErr error = GetKinemoObject(&root);
    // The movie must still pass ValidateMovie at this point, or the answer is paramErr and its
    // object stays listed. So this has to be called before the movie is really gone.
    return error != noErr ? error : root->DisposeMovieObject(movie);
  });
}

void movieControllerHasChanged(Movie movie) {
  KMOKinemoObject* root = nullptr;
  // Looks for an existing object instead of asking GetMovieObject, so a change of controller never
  // creates one.
  const auto object = GetKinemoObject(&root) == noErr ? root->findMovieObject(movie) : nullptr;
  if (object) object->GetController();
}

// The owner reference that comes back is what KMDisposeObjectToken and the notification calls take
// later. The token is set to noObject first, so it holds no stale value if the object model can't
// start. The unnamed parameter is ignored.
OSErr KMAllocateObjectToken(KMObjectToken* token, KMObjectPrivateRef* owner, KMObjectToken parent,
                            std::uint32_t, KMMessageDispatchUPP dispatch, Word refCon) {
  if (!token || !owner) return paramErr;
  *token = noObject;
  KMObjectTokenTable* tokens = nullptr;
  const OSErr error = getTokens(&tokens);
  return error != noErr ? error : tokens->NewToken(token, owner, {parent, dispatch, refCon});
}

// Like KMAllocateObjectToken, but messages are tied to a component instance and its aliases
// instead of a dispatch procedure.
OSErr KMAllocateObjectTokenForComponent(KMObjectToken* token, KMObjectPrivateRef* owner, KMObjectToken parent,
                                        std::uint32_t, ComponentInstance component,
                                        const ComponentInstance* aliases, std::int32_t aliasCount) {
  if (!token || !owner) return paramErr;
  *token = noObject;
  KMObjectTokenTable* tokens = nullptr;
  const OSErr error = getTokens(&tokens);
  return error != noErr ? error
                        : tokens->NewTokenForComponent(token, owner, parent, component, aliases, aliasCount);
}

// Takes the owner reference and not the token, so knowing an object's token isn't enough to
// dispose of it here.
OSErr KMDisposeObjectToken(KMObjectPrivateRef owner) {
  KMObjectTokenTable* tokens = nullptr;
  const OSErr error = getTokens(&tokens);
  return error != noErr ? error : tokens->InvalidateToken(owner);
}

OSErr _KMPrintObjectTree(KMObjectToken object, Word, ComponentMessageOutputProc output) {
  return withoutExceptions([&]() -> OSErr {
    KMObjectTokenTable* tokens = nullptr;
    if (const OSErr error = getTokens(&tokens); error != noErr) return error;
    // The record is held in a local variable for as long as the tree is printed. The object itself
    // is at depth 0.
    const ObjectRecord record = tokens->find(object);
    if (!record) return invalidObject;
    tokens->printTree(*record, TextOutput(output), 0);
    return noErr;
  });
}

// ---- Messages

OSErr KMCreateMessage(ComponentMessage* result, Word context, MRAllocatorRef allocator, OSType messageClass,
                      OSType id, const ComponentMsgParam* parameters, std::int32_t parameterCount,
                      std::uint32_t flags) {
  if (!result) return paramErr;
  *result = nullptr;
  // Held here until everything has succeeded. If the attributes can't be had, the message is
  // released on return and the caller keeps the null pointer set above.
  Owned<ComponentMessage> message;
  OSErr error = CreateComponentMessage(message.out(), context, allocator, messageClass, id, parameters,
                                       parameterCount, 0);
  // Only these two flags belong to the message itself; others are dropped. Without either of them
  // the attributes aren't asked for at all.
  const auto attributeFlags = static_cast<std::uint16_t>(flags & (messageIsCancelable | messageBubbles));
  if (error == noErr && attributeFlags != 0) {
    KMMessageAttributes* attributes = nullptr;
    error = GetKMMsgAttributes(message, &attributes);
    if (error == noErr) attributes->flags = attributeFlags;
  }
  if (error == noErr) *result = message.give();
  return error;
}

OSErr KMSendToObject(KMObjectToken object, Word context, MRAllocatorRef allocator, OSType messageClass,
                     OSType id, const ComponentMsgParam* parameters, std::int32_t parameterCount,
                     std::uint32_t flags) {
  ObjectRecord record;
  // The object is looked up first, so a token that is no longer valid costs no further work. The
  // description just gathers the parameters and points to the caller's array, which must last
  // until DispatchMessage returns.
  if (const OSErr error = KMGetObjectTokenPriv(object, &record); error != noErr) return error;
  const MessageDescription description{context, allocator, messageClass, id, parameters, parameterCount};
  return DispatchMessage(record, description, flags);
}

// The same path as KMSendToObject, for a message that the caller has already made.
OSErr KMSendMessageToObject(ComponentMessage message, KMObjectToken object, std::uint32_t flags) {
  ObjectRecord record;
  const OSErr error = KMGetObjectTokenPriv(object, &record);
  return error != noErr ? error : DispatchMessage(record, message, flags);
}

OSErr KMPostNotification(KMObjectPrivateRef owner, Word context, MRAllocatorRef allocator,
                         OSType messageClass, OSType id, const ComponentMsgParam* parameters,
                         std::int32_t parameterCount, std::uint32_t flags) {
  KMObjectTokenTable* tokens = nullptr;
  if (const OSErr error = getTokens(&tokens); error != noErr) return error;
  // A notification is an ordinary message to the owner's own object, marked by a flag. The owner
  // reference is turned into a token, which is then looked up again like any other.
  return KMSendToObject(tokens->tokenOf(owner), context, allocator, messageClass, id, parameters,
                        parameterCount, flags | messageIsNotification);
}

// For a finished message. The flag is added here too, so callers needn't pass it.
OSErr KMPostNotificationMessage(ComponentMessage message, KMObjectPrivateRef owner, std::uint32_t flags) {
  KMObjectTokenTable* tokens = nullptr;
  const OSErr error = getTokens(&tokens);
  return error != noErr
             ? error
             : KMSendMessageToObject(message, tokens->tokenOf(owner), flags | messageIsNotification);
}

// ---- Handlers

OSErr KMInstallMessageHandler(KMMessageHandlerRef* result, const KMMessageHandlerSpec* spec,
                              KMMessageDispatchUPP procedure, Word refCon, std::uint32_t) {
  return withoutExceptions([&]() -> OSErr {
    if (!result || !spec || !procedure) return paramErr;
    *result = nullptr;
    // Works on a copy, so the caller's spec isn't changed. Unknown flags are cleared before the
    // check below and never reach the handler.
    KMMessageHandlerSpec checked = *spec;
    checked.flags &= handlesBubbling | handlesCapture;
    ObjectRecord record;
    if (const OSErr error = KMGetObjectTokenPriv(spec->object, &record); error != noErr) return error;
    // A handler serves exactly one of the two phases. Both flags together equal neither value and
    // give paramErr, as does no flag at all. To hear both, a client installs two handlers. The
    // object is checked earlier, so a dead token gives invalidObject even if the rest of the spec
    // is wrong.
    if (spec->messageClass == 0 || (checked.flags != handlesBubbling && checked.flags != handlesCapture)) {
      return paramErr;
    }
    const auto handler =
        std::make_shared<KMOMessageHandlerPriv>(KMOMessageHandlerPriv{checked, procedure, refCon});
    record->addHandler(handler);
    *result = handler->reference();
    return noErr;
  });
}

OSErr KMInstallMessageHandlerForComponent(KMMessageHandlerRef* handler, const KMMessageHandlerSpec* spec,
                                          ComponentInstance component, std::uint32_t flags) {
  // The component travels as the refCon of a common procedure, so the checks and rules above hold
  // here as well.
  return KMInstallMessageHandler(handler, spec, ComponentMessageFilterDispatch, component, flags);
}

OSErr KMRemoveMessageHandler(KMMessageHandlerRef handler) {
  KMObjectTokenTable* tokens = nullptr;
  const OSErr error = getTokens(&tokens);
  // The reference alone doesn't tell which object the handler belongs to, so the table of tokens
  // is asked to remove it.
  return error != noErr ? error : tokens->removeHandler(handler);
}
