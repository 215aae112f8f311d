// What the context answers when it is asked for a value. It takes every value that is set.
#include <cstring>

#include "context.h"
#include "kinemo/errors.h"
#include "kinemo/messages.h"

namespace {

constexpr double sampleRate = 44100;
constexpr std::uint32_t floats = audioIsFloat | audioIsPacked | audioIsNativeEndian;

template <typename Value>
OSErr write(void* to, const Value& value) {
  std::memcpy(to, &value, sizeof value);
  return noErr;
}

// Every channel is silent.
OSErr writeLevels(void* to) {
  constexpr float silence = -200;  // decibels
  std::uint32_t channels = 0;
  std::memcpy(&channels, to, sizeof channels);
  auto* const levels = static_cast<char*>(to) + sizeof channels;
  for (std::uint32_t i = 0; i < channels; ++i)
    std::memcpy(levels + i * sizeof silence, &silence, sizeof silence);
  return noErr;
}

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
      return write(to, AudioStreamBasicDescription{sampleRate, 'lpcm', floats, 8, 1, 8, 2, 32, 0});
    case 'ovly':
      return write(to, AudioChannelLayout{audioLayoutStereo, 0, 0});
    case 'devc':  // whether the device is another one now
      return write(to, std::uint8_t{0});
    case 'aeap':  // levels: the average, and the highest of late
    case 'aeph':
      return writeLevels(to);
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
