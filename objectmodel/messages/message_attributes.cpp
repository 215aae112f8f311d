/*
 * Keeps the state of a message's way through the objects in a parameter of the message itself, and
 * answers questions from it. GetKMMsgAttributes finds or creates that record and hands out a
 * pointer into the message, which the other functions use at once and do not keep. The getters
 * copy one field out, and cancel sets a bit in place. KMGetMessageAttribute serves a few
 * attributes from the record and passes other names on to the component message.
 */
#include "objectmodel/messages/message_attributes.h"

#include "objectmodel/messages/dispatch.h"

namespace {

constexpr OSType parameterName = 'atrM', parameterType = 'atrT';

// A null `value` is refused before the message is touched, so such a call does not add the record
// either. On an error the caller's variable keeps what it had.
template <typename T, typename Read>
OSErr answer(ComponentMessage message, T* value, Read read) {
  if (!value) return paramErr;
  KMMessageAttributes* attributes = nullptr;
  const OSErr error = GetKMMsgAttributes(message, &attributes);
  if (error == noErr) *value = read(*attributes);
  return error;
}

OSErr answerFlag(ComponentMessage message, bool* value, std::uint16_t flag) {
  return answer(message, value, [flag](const KMMessageAttributes& a) { return a.has(flag); });
}

}  // namespace

// Gives the address of the record inside the message, so that a change made through it is seen by
// whoever asks next. `*attributes` is set on success only.
OSErr GetKMMsgAttributes(ComponentMessage message, KMMessageAttributes** attributes) {
  OSType type = 0;
  std::uint32_t size = 0;
  const void* value = nullptr;
  OSErr error = GetNamedComponentMessageParameterInfo(message, 0, parameterName, &type, &size, &value);
  if (error == noSuchParameter) {
    // A message without the record gets an empty one. It is then looked up again, because the
    // pointer must lead to the value in the message and not to this local.
    const KMMessageAttributes none{};
    error = SetNamedComponentMessageParameter(message, 0, parameterName, parameterType, sizeof none, &none,
                                              requestParameter | replyParameter | protectedParameter);
    if (error != noErr) return error;
    error = GetNamedComponentMessageParameterInfo(message, 0, parameterName, &type, &size, &value);
  }
  if (error != noErr) return error;
  // A parameter of this name with another type, or not 12 bytes long, cannot be read as the
  // record. This call fails and deletes it, so that a later call finds none and starts with an
  // empty one.
  if (type != parameterType || size != sizeof(KMMessageAttributes)) {
    DeleteNamedComponentMessageParameter(message, 0, parameterName);
    return unsupportedConversion;
  }
  *attributes = static_cast<KMMessageAttributes*>(const_cast<void*>(value));
  return noErr;
}

// Both flags share one word with the message flags, so the bit is or'ed in and the others stay:
// 0x400 and then 0x800 give 0xC00 beside them. Setting the same flag twice changes nothing.
OSErr cancel(ComponentMessage message, KMMessageAttributes::Flags flag) {
  KMMessageAttributes* attributes = nullptr;
  const OSErr error = GetKMMsgAttributes(message, &attributes);
  if (error != noErr) return error;
  if (!attributes->has(messageIsCancelable)) return paramErr;
  attributes->flags |= flag;
  return noErr;
}

OSErr KMStopMessagePropagation(ComponentMessage message) {
  return cancel(message, KMMessageAttributes::isStopped);
}
OSErr KMPreventDefaultMessageAction(ComponentMessage message) {
  return cancel(message, KMMessageAttributes::isPrevented);
}

// Like the getters after it, this may add the record to the message, as the question goes through
// GetKMMsgAttributes.
OSErr KMGetMessageDefaultActionCanceled(ComponentMessage message, bool* isCanceled) {
  return answerFlag(message, isCanceled, KMMessageAttributes::isPrevented);
}
OSErr KMGetMessagePropagationCanceled(ComponentMessage message, bool* isCanceled) {
  return answerFlag(message, isCanceled, KMMessageAttributes::isStopped);
}
OSErr KMGetMessageBubbles(ComponentMessage message, bool* bubbles) {
  return answerFlag(message, bubbles, messageBubbles);
}
OSErr KMGetMessageIsCancelable(ComponentMessage message, bool* isCancelable) {
  return answerFlag(message, isCancelable, messageIsCancelable);
}
OSErr KMGetMessagePhase(ComponentMessage message, std::uint32_t* phase) {
  return answer(message, phase, [](const KMMessageAttributes& a) { return a.phase.value(); });
}
OSErr KMGetMessageTarget(ComponentMessage message, KMObjectToken* target) {
  return answer(message, target, [](const KMMessageAttributes& a) { return a.target.value(); });
}
OSErr KMGetCurrentMessageTarget(ComponentMessage message, KMObjectToken* target) {
  return answer(message, target, [](const KMMessageAttributes& a) { return a.currentTarget.value(); });
}

// The attributes kept in the record come from a table and are converted to the wanted type; for
// other names the component message is asked.
OSErr KMGetMessageAttribute(ComponentMessage message, OSType attribute, OSType wantType,
                            std::uint32_t bufferSize, void* buffer, OSType* actualType,
                            std::uint32_t* actualSize, std::uint32_t getFlags) {
  KMMessageAttributes* attributes = nullptr;
  const OSErr error = GetKMMsgAttributes(message, &attributes);
  if (error != noErr) return error;
  // The table needs addresses of plain values, so bits and big-endian fields are first copied into
  // locals. These must live until the conversion below is done.
  const bool flags[] = {attributes->has(KMMessageAttributes::isPrevented), attributes->has(messageBubbles),
                        attributes->has(messageIsCancelable)};
  const KMObjectToken objects[] = {attributes->target, attributes->currentTarget};
  const std::uint32_t phase = attributes->phase.value();
  // One row for each attribute: its name, the type and size it is held in, and where it lies. A
  // new row needs a size that matches its local.
  const struct {
    OSType name, type;
    std::uint32_t size;
    const void* value;
  } rows[] = {
      {'dead', 'bool', 1, &flags[0]},   {'bubl', 'bool', 1, &flags[1]},   {'stop', 'bool', 1, &flags[2]},
      {'targ', 'mobj', 4, &objects[0]}, {'curr', 'mobj', 4, &objects[1]}, {'phas', 'ui32', 4, &phase},
  };
  for (const auto& row : rows) {
    if (row.name != attribute) continue;
    // A null buffer is refused here just for the names in the table; for others that is left to
    // GetComponentMessageAttribute.
    if (!buffer) return paramErr;
    // With '****' the caller learns the type the value is held in, so 'phas' reports 'ui32';
    // otherwise the wanted type is reported. This is written before the conversion, and so also
    // when that fails.
    if (actualType) *actualType = wantType == '****' ? row.type : wantType;
    return ComponentMessageCoerceValueToType(wantType, bufferSize, buffer, row.type, row.size, row.value,
                                             actualSize);
  }
  // `getFlags` matters on this path alone.
  return GetComponentMessageAttribute(message, attribute, wantType, bufferSize, buffer, actualType,
                                      actualSize, getFlags);
}

OSErr _KMPrintMessage(ComponentMessage message, Word context, ComponentMessageOutputProc procedure) {
  return withoutExceptions([&]() -> OSErr {
    KMMessageAttributes* attributes = nullptr;
    const OSErr error = GetKMMsgAttributes(message, &attributes);
    if (error != noErr) return error;
    // The results of the four calls below are not looked at, so a value that is not filled in
    // prints as it starts here.
    OSType messageClass = 0, id = 0;
    double time = 0;
    bool isReplied = false;
    std::int32_t status = 0;
    GetComponentMessageClassAndID(message, &messageClass, &id);
    GetComponentMessageTime(message, &time);
    GetComponentMessageReplyHasBeenSent(message, &isReplied);
    GetComponentMessageStatus(message, &status);
    const auto word = [](bool value) { return value ? "true" : "false"; };
    const auto name = [](KMObjectToken object) { return static_cast<int>(object); };

    const TextOutput output(procedure);
    output.print("  Message:           %p\n", static_cast<void*>(message));
    // The precision in %4.4s keeps a code to exactly four columns.
    output.print("   class             %4.4s\n", fourCharacters(messageClass).c_str());
    output.print("   ID                %4.4s\n", fourCharacters(id).c_str());
    output.print("   time              %s\n", number(time, std::chars_format::general).c_str());
    output.print("   retain count      %d\n", MRGetRetainCount(message));
    output.print("   reply sent        %s\n", word(isReplied));
    output.print("   message target    %d\n", name(attributes->target));
    output.print("   current target    %d\n", name(attributes->currentTarget));
    output.print("   bubbles           %s\n", word(attributes->has(messageBubbles)));
    output.print("   cancelable        %s\n", word(attributes->has(messageIsCancelable)));
    output.print("   has been canceled %s\n", word(attributes->has(KMMessageAttributes::isPrevented)));
    output.print("   status            0x%x\n", static_cast<unsigned>(status));
    // The parameters follow the summary, and the result of printing them is the result of the
    // whole.
    return _ComponentMessagePrintParams(message, context, procedure);
  });
}
