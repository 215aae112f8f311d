// What the context answers when it is asked for a value. It takes every value that is set.
#include <cstring>

#include "context.h"
#include "kinemo/errors.h"
#include "kinemo/messages.h"

namespace {

constexpr double sampleRate = 44100;
constexpr std::uint32_t stereo = 0x650002;  // the tag of a layout

template <typename Value>
OSErr write(void* to, const Value& value) {
  std::memcpy(to, &value, sizeof value);
  return noErr;
}

struct StreamDescription {
  double sampleRate;
  OSType format;
  std::uint32_t flags, bytesPerPacket, framesPerPacket, bytesPerFrame, channels, bitsPerChannel, reserved;
};
static_assert(sizeof(StreamDescription) == 40);

OSErr getValue(AudioContext* context, OSType value, void* to) {
  switch (value) {
    case 'drun':  // whether the device runs
      return write(to, std::uint8_t{1});
    case 'aepc':  // the clock that the sound follows; it stays the context's
      if (!context->clock) context->clock.reset(OpenDefaultComponent('clok', 'micr'));
      return context->clock ? write(to, ComponentInstance{context->clock}) : OSErr{noSuchProperty};
    case 'adov':  // how often sound came too late
      return write(to, std::uint32_t{0});
    case 'nsrt':
      return write(to, sampleRate);
    case 'sfmt':  // floats, side by side
      return write(to, StreamDescription{sampleRate, 'lpcm', 9, 8, 1, 8, 2, 32, 0});
    case 'ovly': {
      const std::uint32_t layout[3] = {stereo, 0, 0};
      return write(to, layout);
    }
    default:
      return noSuchProperty;
  }
}

template <typename Value>
OSErr read(ComponentMessage message, OSType name, OSType type, Value* value) {
  return GetNamedComponentMessageParameter(message, 0, name, type, sizeof *value, value, nullptr, nullptr, 0);
}

}  // namespace

OSErr answerMessage(AudioContext* context, ComponentMessage message, Word) {
  OSType messageClass = 0, value = 0;
  std::uint32_t flags = 0;
  void* data = nullptr;
  OSErr error = GetComponentMessageClassAndID(message, &messageClass, &value);
  if (error == noErr) error = read(message, audioMessageFlags, 'ui32', &flags);
  if (error == noErr) error = read(message, audioMessageData, 'opaq', &data);
  if (error == noErr && messageClass != 'aelp' && messageClass != 'aelc') error = noSuchProperty;
  if (error == noErr && flags & getsAudioValue)
    error = data ? getValue(context, value, data) : OSErr{paramErr};
  return ReplyComponentMessage(message, 0, error);
}
