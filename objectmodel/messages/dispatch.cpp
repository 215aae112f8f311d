/*
 * Carries one message through the object tree. Each DispatchMessage sets up a Journey, which takes
 * a finished message or a description and then travels: capturing handlers from the root down to
 * the target, the target's own procedure unless this is a notification, and bubbling handlers back
 * up if the flags ask for it. A described message is created only when a handler wants it or the
 * target is asked. Handlers may change the message, so its class and ID are read again before they
 * are used.
 */
#include "objectmodel/messages/dispatch.h"

#include "host/errors.h"
#include "host/mirel/owned.h"
#include "objectmodel/messages/message_attributes.h"

namespace {

// One message on its way.
class Journey {
 public:
  Journey(const ObjectRecord& target, std::uint32_t flags) : target_(target), flags_(flags) {}
  ~Journey() {
    // A given message outlives the journey, so its phase is put back; one made here from a
    // description needs no such reset.
    if (isGiven_) setPlace(messageIsResting);
  }

  OSErr take(ComponentMessage message) {
    // Retained, so that a handler which releases the message cannot end it halfway.
    message_ = Owned<ComponentMessage>::retained(message);
    KMMessageAttributes* attributes = nullptr;
    OSErr error = GetKMMsgAttributes(message, &attributes);
    if (error == noErr) error = GetComponentMessageClassAndID(message, &messageClass_, &id_);
    if (error != noErr) return error;
    isGiven_ = true;
    // Getting and setting properties always bubbles, whatever the message said before.
    if (messageClass_ == 'prop' && (id_ == 'get ' || id_ == 'set ')) attributes->flags |= messageBubbles;
    // These two bits come from the message alone; the caller's other flags, such as
    // messageIsNotification, stay.
    flags_ &= ~std::uint32_t{messageIsCancelable | messageBubbles};
    flags_ |= attributes->flags & (messageIsCancelable | messageBubbles);
    attributes->target = target_->id;
    return noErr;
  }
  void take(const MessageDescription& description) {
    // Only the address is kept, so the description must last until travel() returns.
    description_ = &description;
    messageClass_ = description.messageClass;
    id_ = description.id;
  }

  OSErr travel() {
    std::vector<ObjectRecord> way;  // from the target up to the root
    // Parents are held weakly by their children. The locked records in this list keep the whole
    // way alive while handlers run, even if one of them deletes an object.
    for (ObjectRecord record = target_; record; record = record->parent.lock()) way.push_back(record);
    // A chain that ends below the root belongs to an object that is no longer in the tree.
    if (way.back()->id != rootObject) return invalidObject;

    // For a track in a movie the list is track, movie, root: capturing visits root, movie, track,
    // and bubbling goes track, movie, root.
    for (auto next = way.rbegin(); next != way.rend(); ++next) {
      const ObjectRecord& record = *next;
      const MessagePhase phase = record == target_ ? messageIsAtTarget : messageIsCapturing;
      if (const OSErr error = callHandlers(*record, handlesCapture, phase); error != noErr) return error;
    }
    if (!(flags_ & messageIsNotification)) {
      if (const OSErr error = askTarget(); error != noErr) return error;
    }
    if (flags_ & messageBubbles) {
      for (const ObjectRecord& record : way) {
        const OSErr error = callHandlers(*record, handlesBubbling, messageIsBubbling);
        if (error != noErr) return error;
      }
    }
    return outcome();
  }

 private:
  // Does nothing for a message that exists already, so each step can call it just before it needs
  // one.
  OSErr make() {
    if (message_) return noErr;
    const MessageDescription& d = *description_;
    const OSErr error = KMCreateMessage(message_.out(), d.context, d.allocator, d.messageClass, d.id,
                                        d.parameters, d.parameterCount, flags_);
    if (error != noErr) return error;
    KMMessageAttributes* attributes = nullptr;
    const OSErr noRoom = GetKMMsgAttributes(message_, &attributes);
    if (noRoom == noErr) attributes->target = target_->id;
    return noRoom;
  }

  void setPlace(MessagePhase phase, const KMObjectTokenPriv* record = nullptr) {
    KMMessageAttributes* attributes = nullptr;
    if (GetKMMsgAttributes(message_, &attributes) != noErr) return;
    attributes->phase = phase;
    if (record) attributes->currentTarget = record->id;
  }

  // All handlers get the message; the first error counts.
  OSErr CallMessageHandlers(const KMObjectTokenPriv& record, std::uint32_t direction) {
    // They may install and remove handlers, and change the message.
    OSErr result = noErr;
    // Runs over a copy, so that installing or removing handlers does not disturb the loop.
    for (const MessageHandler& handler : record.copyHandlers()) {
      GetComponentMessageClassAndID(message_, &messageClass_, &id_);
      const KMMessageDispatchUPP procedure = handler->procedureFor(direction, messageClass_, id_);
      if (!procedure) continue;
      // An error does not keep the remaining handlers of this object from being called.
      const std::int32_t answer = procedure(message_, messageClass_, id_, 0, handler->refCon);
      if (result == noErr) result = static_cast<OSErr>(answer);
    }
    return result;
  }

  // An error only when the message goes no further.
  OSErr callHandlers(const KMObjectTokenPriv& record, std::uint32_t direction, MessagePhase phase) {
    if (message_) GetComponentMessageClassAndID(message_, &messageClass_, &id_);
    // Asked before make(), so that a message nobody handles here is not created.
    if (!record.hasHandler(direction, messageClass_, id_)) return noErr;
    if (const OSErr error = make(); error != noErr) return error;
    setPlace(phase, &record);
    const OSErr answer = CallMessageHandlers(record, direction);
    if (answer != noErr) KMStopMessagePropagation(message_);
    // The stop above is only a request. If the message does not report it, the journey goes on and
    // the handler's error is dropped; if a handler stopped it without an error, the result is
    // userCanceledErr.
    bool isStopped = false;
    KMGetMessagePropagationCanceled(message_, &isStopped);
    if (!isStopped) return noErr;
    return answer != noErr ? answer : userCanceledErr;
  }

  OSErr askTarget() {
    if (const OSErr error = make(); error != noErr) return error;
    KMMessageDispatchUPP procedure = nullptr;
    Word reference;
    // Fails when the record has no procedure to call any more.
    if (!target_->getTarget(&procedure, &reference)) return invalidObject;
    setPlace(messageIsAtTarget, target_.get());
    GetComponentMessageClassAndID(message_, &messageClass_, &id_);
    return static_cast<OSErr>(procedure(message_, messageClass_, id_, 0, reference));
  }

  OSErr outcome() const {
    // No message was made, so no handler wanted the notification, and that counts as success.
    if (!message_) return noErr;
    bool isPrevented = false;
    KMGetMessageDefaultActionCanceled(message_, &isPrevented);
    // A prevented default action outranks the status that the message carries.
    if (isPrevented) return userCanceledErr;
    std::int32_t status = 0;
    GetComponentMessageStatus(message_, &status);
    return static_cast<OSErr>(status);
  }

  const ObjectRecord target_;
  std::uint32_t flags_;
  const MessageDescription* description_ = nullptr;
  Owned<ComponentMessage> message_;
  bool isGiven_ = false;
  OSType messageClass_ = 0, id_ = 0;
};

}  // namespace

OSErr DispatchMessage(const ObjectRecord& target, ComponentMessage message, std::uint32_t flags) {
  // Building the way and copying handlers can throw; callers get an error code instead.
  return withoutExceptions([&]() -> OSErr {
    Journey journey(target, flags);
    const OSErr error = journey.take(message);
    return error != noErr ? error : journey.travel();
  });
}

OSErr DispatchMessage(const ObjectRecord& target, const MessageDescription& description,
                      std::uint32_t flags) {
  return withoutExceptions([&]() -> OSErr {
    Journey journey(target, flags);
    journey.take(description);
    return journey.travel();
  });
}
