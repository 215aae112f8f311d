// The properties of media with sound, all of class 'audi'.
#include <algorithm>
#include <cstring>

#include "handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/channel_layouts.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/audio_messages.h"
#include "kinemo/own_plug_ins/sound_media.h"
#include "kinemo/properties.h"
#include "kinemo/tracks.h"

namespace {

// Where a value is wanted.
struct Answer {
  std::uint32_t size;
  void* value;
  std::uint32_t* used;

  OSErr put(const void* bytes, std::size_t count) const {
    // On too little room neither the value nor the used size is touched.
    if (size < count) return bufferTooSmall;
    std::memcpy(value, bytes, count);
    store(used, count);
    return noErr;
  }
  template <typename Value>
  OSErr put(const Value& wanted) const {
    return put(&wanted, sizeof wanted);
  }
};

// A value that was given, at least as large as the property.
struct Given {
  std::uint32_t size;
  const void* value;

  template <typename Value>
  Value as() const {
    // Copied bytewise, as the client's pointer need not be aligned for the type.
    Value result;
    std::memcpy(&result, value, sizeof result);
    return result;
  }
  bool isTrue() const { return as<std::uint8_t>() != 0; }
};

OSErr setGain(MediaHandler* handler, const Given& given) {
  const auto gain = given.as<float>();
  // Written this way round it refuses NaN as well as negative gains; there is no upper limit.
  if (!(gain >= 0)) return paramErr;
  handler->sound.gain = gain;
  handler->sound.tellLevels();
  return noErr;
}

OSErr setMute(MediaHandler* handler, const Given& given) {
  handler->sound.isMute = given.isTrue();
  handler->sound.tellLevels();
  return noErr;
}

OSErr getFormat(MediaHandler* handler, const Answer& answer) {
  const AudioStreamBasicDescription format = handler->sound.source.format();
  // A format code of 0 stands for a source that has no format to tell.
  return format.format == 0 ? OSErr{propertyNotAvailable} : answer.put(format);
}

OSErr getSampleSize(MediaHandler* handler, const Answer& answer) {
  const std::uint32_t bits = handler->sound.source.format().bitsPerChannel;
  // A source that states no bits per channel is reported as 16.
  return answer.put(bits ? bits : std::uint32_t{16});
}

// A layout that was set wins over the one of the source. The result refers to storage in the
// handler, and setting a layout changes it.
const std::vector<std::uint8_t>& layoutOf(MediaHandler* handler) {
  return handler->sound.layout.empty() ? handler->sound.source.layout() : handler->sound.layout;
}

OSErr getLayout(MediaHandler* handler, const Answer& answer) {
  const std::vector<std::uint8_t>& layout = layoutOf(handler);
  return layout.empty() ? OSErr{propertyNotAvailable} : answer.put(layout.data(), layout.size());
}

OSErr setLayout(MediaHandler* handler, const Given& given) {
  // The table gives this property a size of 0, so setProperty lets any length through and the
  // header must be checked here.
  if (given.size < sizeof(AudioChannelLayout)) return bufferTooSmall;
  auto header = given.as<AudioChannelLayout>();
  if (header.tag == audioLayoutByDescriptions) {
    // The count decides how many descriptions are read later, so they must all lie within the
    // bytes that were given.
    if (audioChannelLayoutSize(header.count) > given.size) return paramErr;
  } else if (!ValidateAudioChannelLayout(static_cast<const AudioChannelLayout*>(given.value), given.size)) {
    // Changes the copy, not the client's buffer, which is const; the copy is laid over the stored
    // bytes below.
    header.count = 0;  // beside a tag or a bitmap anything can stand there
  }
  Sound& sound = handler->sound;
  const auto* const bytes = static_cast<const std::uint8_t*>(given.value);
  sound.layout.assign(bytes, bytes + given.size);
  std::memcpy(sound.layout.data(), &header, sizeof header);
  sound.contentsChanged();
  // Asked after contentsChanged, and the movie hears of it only when the format really differs.
  // Without a track there is no movie to tell.
  if (handler->display.track && sound.hasNewFormat())
    soundFormatHasChanged(GetTrackMovie(handler->display.track));
  return noErr;
}

// The client's buffer begins with the number of channels for which it has room.
template <OSType levels>
OSErr getLevels(MediaHandler* handler, const Answer& answer) {
  std::uint32_t count = 0;
  if (answer.size < sizeof count) return bufferTooSmall;
  // The answer's buffer is input too: the count is read from it before anything is written there.
  std::memcpy(&count, answer.value, sizeof count);
  // Dividing the room, not multiplying the count, keeps a huge count from overflowing. A buffer of
  // 12 bytes has room for 2 levels, so a count of 3 is refused.
  if (count > (answer.size - sizeof count) / sizeof(float)) return bufferTooSmall;
  const Sound& sound = handler->sound;
  if (!sound.isMetered || !sound.context()) return propertyNotAvailable;
  store(answer.used, answer.size);
  // The context writes straight into the client's buffer, whose whole size was reported as used.
  return sound.send(audioLevels, levels, getsAudioValue, answer.value);
}

OSErr registerInsert(MediaHandler* handler, const Given& given) {
  AudioInsert insert = given.as<AudioInsert>();
  // Inserts belong to a context, so without one there is nothing to register with.
  const KMAudioContext context = handler->sound.context();
  return context ? KMAudioContextRegisterInsert(context, sizeof insert, &insert)
                 : OSErr{propertyNotAvailable};
}

// One row serves all three property calls. The size is the least that setProperty accepts, and
// what getPropertyInfo reports; 0 means that the length varies and the function checks it itself.
constexpr struct SoundProperty {
  OSType name, type;
  std::uint32_t size;
  OSErr (*get)(MediaHandler* handler, const Answer& answer);  // NULL: it can only be set
  OSErr (*set)(MediaHandler* handler, const Given& given);    // NULL: it can only be read
} properties[] = {
    {'gain', 'sing', sizeof(float),
     [](MediaHandler* handler, const Answer& answer) { return answer.put(handler->sound.gain); }, setGain},
    {'mute', 'bool', 1,
     [](MediaHandler* handler, const Answer& answer) { return answer.put(handler->sound.isMute); }, setMute},
    {soundFormat, 'asbd', sizeof(AudioStreamBasicDescription), getFormat, nullptr},
    {soundSampleSize, 'ui32', sizeof(std::uint32_t), getSampleSize, nullptr},
    {soundLayout, 'aclo', 0, getLayout, setLayout},
    {soundIsMetered, 'bool', 1,
     [](MediaHandler* handler, const Answer& answer) { return answer.put(handler->sound.isMetered); },
     [](MediaHandler* handler, const Given& given) { return handler->sound.setMetered(given.isTrue()); }},
    {soundAverages, 0, 0, getLevels<audioAverages>, nullptr},
    {soundPeaks, 0, 0, getLevels<audioPeaks>, nullptr},
    {soundIsSynchronous, 'bool', 1,
     [](MediaHandler* handler, const Answer& answer) { return answer.put(handler->sound.isSynchronous()); },
     [](MediaHandler* handler, const Given& given) {
       // The setter's own result is not passed on, so this property reports success whatever is
       // given.
       handler->sound.setSynchronous(given.isTrue());
       return OSErr{noErr};
     }},
    // Where an extraction begins, and where the movie's sound goes on; its context knows that.
    {soundExtractionTime, 'trcd', sizeof(TimeRecord), nullptr,
     [](MediaHandler*, const Given&) { return OSErr{noErr}; }},
    {soundGoesOn, 0, 2 * sizeof(TimeRecord), nullptr,
     [](MediaHandler* handler, const Given&) {
       // The times in the value are not looked at here; their arrival is the signal to begin.
       handler->sound.begin();
       return OSErr{noErr};
     }},
    {soundInsert, 'opaq', sizeof(AudioInsert), nullptr, registerInsert},
};

const SoundProperty* find(OSType propertyClass, OSType name) {
  const auto* const found = std::find_if(std::begin(properties), std::end(properties),
                                         [&](const SoundProperty& each) { return each.name == name; });
  // The name alone is not enough: another class with the same name finds nothing.
  return propertyClass == 'audi' && found != std::end(properties) ? found : nullptr;
}

OSErr getPropertyInfo(MediaHandler* handler, OSType propertyClass, OSType name, OSType* type,
                      std::uint32_t* size, std::uint32_t* flags) {
  const SoundProperty* const property = find(propertyClass, name);
  if (!property) return noSuchProperty;
  const bool isLayout = name == soundLayout;
  // The layout is the one property whose size is measured from its current value and not taken
  // from the table.
  const std::size_t layoutSize = isLayout ? layoutOf(handler).size() : 0;
  std::uint32_t access = 0;
  // An empty layout can be read later, once one is set or the source has it. A row without a
  // getter gets no readable flag at all.
  if (property->get) access = isLayout && layoutSize == 0 ? propertyIsReadableLater : propertyIsReadable;
  // Only a context measures.
  const bool isUseless = name == soundIsMetered && !handler->sound.context();
  if (property->set) access |= isUseless ? propertyIsWritableLater : propertyIsWritable;
  store(type, property->type);
  store(size, isLayout ? layoutSize : property->size);
  store(flags, access);
  return noErr;
}

OSErr getProperty(MediaHandler* handler, OSType propertyClass, OSType name, std::uint32_t size, void* value,
                  std::uint32_t* used) {
  const SoundProperty* const property = find(propertyClass, name);
  // Unlike the other two calls, an unknown property is not refused at once but passed on, as the
  // question may be about missing components.
  if (!property) return getMissingComponents(handler, propertyClass, name, size, value, used);
  if (!value) return paramErr;
  // The size is not compared here; each getter checks the room, as some lengths are known only to
  // it.
  return property->get ? property->get(handler, {size, value, used}) : OSErr{propertyNotAvailable};
}

OSErr setProperty(MediaHandler* handler, OSType propertyClass, OSType name, std::uint32_t size,
                  const void* value) {
  const SoundProperty* const property = find(propertyClass, name);
  if (!property) return noSuchProperty;
  if (!property->set) return propertyIsReadOnly;
  if (!value) return paramErr;
  // More bytes than needed are accepted: a gain given in 8 bytes uses the first 4, while one in 3
  // is refused. This check is what lets the setters read their value without looking at its size.
  return size < property->size ? OSErr{bufferTooSmall} : property->set(handler, {size, value});
}

constexpr ComponentOperation soundPropertyCalls[] = {
    {KMGetComponentPropertyInfoSelector, receiveCall<getPropertyInfo>},
    {KMGetComponentPropertySelector, receiveCall<getProperty>},
    {KMSetComponentPropertySelector, receiveCall<setProperty>},
};

}  // namespace

// Built at compile time from the table above, so it is ready before any constructor of a static
// object runs.
constinit const Operations soundPropertyOperations = soundPropertyCalls;
