// The calls that only media with sound answer, and their properties of class 'audi'.
#include <algorithm>
#include <cstring>
#include <utility>

#include "handler.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"
#include "kinemo/media.h"
#include "kinemo/movies.h"
#include "kinemo/properties.h"
#include "kinemo/tracks.h"
#include "shared/whole_call.h"

namespace {

OSErr setParentContext(MediaHandler* handler, KMAudioContext context) {
  return handler->sound.setParent(context);
}
OSErr getContext(MediaHandler* handler, KMAudioContext* context) {
  *context = handler->sound.context();
  return noErr;
}

OSErr enable(MediaHandler* handler, bool isOn) {
  handler->display.drawAgain();
  handler->sound.enable(isOn);
  if (!handler->display.track) return noErr;
  const Movie movie = GetTrackMovie(handler->display.track);
  if (GetMovieActive(movie)) soundFormatHasChanged(movie);
  return noErr;
}

OSErr preroll(MediaHandler* handler, TimeValue time, Fixed rate) {
  handler->sound.preroll(time, rate);
  return noErr;
}
OSErr rateChanged(MediaHandler* handler, Fixed rate) {
  handler->display.rate = rate;
  handler->sound.rateChanged(rate);
  handler->display.lookAgain();
  return noErr;
}
OSErr timeChanged(MediaHandler* handler) {
  handler->sound.timeChanged();
  handler->display.lookAgain();
  return noErr;
}
OSErr trackEdited(MediaHandler* handler, TimeValue, TimeValue) {
  handler->sound.contentsChanged();
  handler->display.lookAgain();
  return noErr;
}
OSErr movieTimeScaleChanged(MediaHandler* handler, TimeScale scale) {
  handler->display.movieScale = scale;
  handler->sound.contentsChanged();
  return noErr;
}

OSErr task(MediaHandler* handler, std::uint32_t, std::uint32_t* did, TimeValue time, const TimeRecord*) {
  store(did, 0);
  if (handler->preroll.finish()) return noErr;
  handler->sound.task(time);
  if (handler->preroll.isWaiting()) handler->display.lookSoon();
  return noErr;
}

OSErr setVolume(MediaHandler* handler, std::int16_t volume) {
  handler->sound.setVolume(volume);
  return noErr;
}
OSErr setBalance(MediaHandler* handler, std::int16_t balance) {
  if (std::exchange(handler->balance, balance) != balance) BumpMediaSeed(handler->media);
  handler->sound.tellLevels();
  return noErr;
}

// --- Properties

constexpr std::uint32_t readOnly = propertyIsReadable, readWrite = propertyIsReadable | propertyIsWritable;
constexpr struct {
  OSType property, type;
  std::uint32_t size, flags;
} properties[] = {
    {'gain', 'sing', sizeof(float), readWrite},
    {'mute', 'bool', 1, readWrite},
    {'strf', 'asbd', sizeof(AudioStreamBasicDescription), readOnly},
    {'mssz', 'ui32', sizeof(std::uint32_t), readOnly},
    {'tlay', 'aclo', 0, readWrite},
    {'mtre', 'bool', 1, readWrite},
    {'mtra', 0, 0, readOnly},
    {'mtrp', 0, 0, readOnly},
    {'sync', 'bool', 1, readWrite},
    {'extm', 'trcd', sizeof(TimeRecord), propertyIsWritable},
    {'mtts', 0, 2 * sizeof(TimeRecord), propertyIsWritable},
    {'regt', 'opaq', sizeof(AudioInsert), propertyIsWritable},
};

const auto* find(OSType propertyClass, OSType property) {
  const auto* const found = std::find_if(std::begin(properties), std::end(properties),
                                         [&](const auto& each) { return each.property == property; });
  return propertyClass == 'audi' && found != std::end(properties) ? found : nullptr;
}

const std::vector<std::uint8_t>& layoutOf(MediaHandler* handler) {
  return handler->sound.layout.empty() ? handler->sound.source.layout() : handler->sound.layout;
}

OSErr getPropertyInfo(MediaHandler* handler, OSType propertyClass, OSType property, OSType* type,
                      std::uint32_t* size, std::uint32_t* flags) {
  const auto* const found = find(propertyClass, property);
  if (!found) return noSuchProperty;
  const bool isLayout = property == 'tlay';
  const std::size_t layoutSize = isLayout ? layoutOf(handler).size() : 0;
  store(type, found->type);
  store(size, isLayout ? layoutSize : found->size);
  store(flags, isLayout && layoutSize == 0 ? propertyIsWritable | propertyIsReadableLater : found->flags);
  return noErr;
}

template <typename Value>
OSErr answer(const Value& value, std::uint32_t size, void* to, std::uint32_t* used) {
  if (size < sizeof value) return bufferTooSmall;
  std::memcpy(to, &value, sizeof value);
  store(used, sizeof value);
  return noErr;
}

OSErr getProperty(MediaHandler* handler, OSType propertyClass, OSType property, std::uint32_t size,
                  void* value, std::uint32_t* used) {
  Sound& sound = handler->sound;
  const auto* const found = find(propertyClass, property);
  if (!found) return getMissingComponents(handler, propertyClass, property, size, value, used);
  if (!value) return paramErr;
  const AudioStreamBasicDescription format = sound.source.format();
  switch (property) {
    case 'gain':
      return answer(sound.gain, size, value, used);
    case 'mute':
      return answer(sound.isMute, size, value, used);
    case 'strf':
      return format.format == 0 ? OSErr{propertyNotAvailable} : answer(format, size, value, used);
    case 'mssz':
      return answer(format.bitsPerChannel ? format.bitsPerChannel : std::uint32_t{16}, size, value, used);
    case 'tlay': {
      const std::vector<std::uint8_t>& layout = layoutOf(handler);
      if (layout.empty()) return propertyNotAvailable;
      if (size < layout.size()) return bufferTooSmall;
      std::memcpy(value, layout.data(), layout.size());
      store(used, layout.size());
      return noErr;
    }
    case 'mtre':
      return answer(sound.isMetered, size, value, used);
    case 'mtra':
    case 'mtrp': {
      if (size < sizeof(std::uint32_t)) return bufferTooSmall;
      std::uint32_t count = 0;
      std::memcpy(&count, value, sizeof count);
      if (count > (size - sizeof count) / sizeof(float)) return bufferTooSmall;
      if (!sound.isMetered || !sound.context()) return propertyNotAvailable;
      store(used, size);
      return sound.send('aelc', property == 'mtra' ? 'aeap' : 'aeph', getsAudioValue, value);
    }
    case 'sync':
      return answer(sound.isSynchronous(), size, value, used);
    default:
      return propertyNotAvailable;
  }
}

OSErr setLayout(Sound& sound, std::uint32_t size, const void* value) {
  AudioChannelLayout header;
  if (size < sizeof header) return bufferTooSmall;
  std::memcpy(&header, value, sizeof header);
  if (header.tag == audioLayoutByDescriptions && audioChannelLayoutSize(header.count) > size) return paramErr;
  const auto* const bytes = static_cast<const std::uint8_t*>(value);
  sound.layout.assign(bytes, bytes + size);
  sound.contentsChanged();
  return noErr;
}

OSErr setProperty(MediaHandler* handler, OSType propertyClass, OSType property, std::uint32_t size,
                  const void* value) {
  Sound& sound = handler->sound;
  const auto* const found = find(propertyClass, property);
  if (!found) return noSuchProperty;
  if (!(found->flags & propertyIsWritable)) return propertyIsReadOnly;
  if (!value) return paramErr;
  if (size < found->size) return bufferTooSmall;
  const auto isTrue = [value] { return *static_cast<const std::uint8_t*>(value) != 0; };
  switch (property) {
    case 'gain': {
      float gain = 0;
      std::memcpy(&gain, value, sizeof gain);
      if (!(gain >= 0)) return paramErr;
      sound.gain = gain;
      sound.tellLevels();
      return noErr;
    }
    case 'mute':
      sound.isMute = isTrue();
      sound.tellLevels();
      return noErr;
    case 'tlay': {
      const OSErr error = setLayout(sound, size, value);
      if (error == noErr && handler->display.track && sound.hasNewFormat())
        soundFormatHasChanged(GetTrackMovie(handler->display.track));
      return error;
    }
    case 'mtre':
      return sound.setMetered(isTrue());
    case 'sync':
      sound.setSynchronous(isTrue());
      return noErr;
    case 'mtts': {
      TimeRecord time;
      std::memcpy(&time, value, sizeof time);
      sound.calibrate(time);
      return noErr;
    }
    case 'regt': {
      AudioInsert insert;
      std::memcpy(&insert, value, sizeof insert);
      return sound.context() ? KMAudioContextRegisterInsert(sound.context(), sizeof insert, &insert)
                             : OSErr{propertyNotAvailable};
    }
    default:
      return noErr;
  }
}

constexpr ComponentOperation operations[] = {
    {MediaSetParentAudioContextSelector, receiveCall<setParentContext>},
    {MediaGetAudioContextSelector, receiveWhole<getContext>},
    {MediaEnableSelector, receiveCall<enable>},
    {MediaPreRollSelector, receiveCall<preroll>},
    {MediaRateChangedSelector, receiveCall<rateChanged>},
    {MediaTimeChangedSelector, receiveCall<timeChanged>},
    {MediaTrackEditedAtTimeSelector, receiveCall<trackEdited>},
    {MediaMovieTimeScaleChangedSelector, receiveCall<movieTimeScaleChanged>},
    {MediaMoviesTaskSelector, receiveCall<task>},
    {MediaSetVolumeSelector, receiveCall<setVolume>},
    {MediaSetSoundBalanceSelector, receiveCall<setBalance>},
    {KMGetComponentPropertyInfoSelector, receiveCall<getPropertyInfo>},
    {KMGetComponentPropertySelector, receiveCall<getProperty>},
    {KMSetComponentPropertySelector, receiveCall<setProperty>},
};

}  // namespace

constinit const Operations soundOperations = operations;
