// The movie's sound: how it is played, and what it is made of.
#include <cstdlib>
#include <memory>

#include "kinemo/own_plug_ins/audio_messages.h"
#include "movie/ac3.h"
#include "movie/movie_properties.h"
#include "movie/movie_time.h"
#include "movie/properties/table.h"
#include "movie/records.h"
#include "output/audio_context.h"
#include "output/audio_summary.h"
#include "output/channel_layouts.h"
#include "output/movie_sound.h"

namespace {

constexpr OSErr badChannelLayout = -2184, pitchIsNotControlled = -2194;

// Without an audio context there is nothing to tell.
template <typename T>
OSErr tellContext(Movie movie, OSType messageClass, OSType message, std::uint32_t flags, T value) {
  KMAudioContext context = (*movie)->audioContext;
  return context ? KMAudioContextSendMessage(context, messageClass, message, flags, 0, nullptr, &value)
                 : OSErr{noErr};
}

// --- Settings that the movie's sound keeps

template <typename T, auto get>
OSErr getSetting(const PropertyRead& read) {
  T value{};
  const OSErr error = get(read.owner, &value, 0);
  read.answer(value);
  return error;
}
template <typename T, auto set>
OSErr setSetting(const PropertyWrite& write) {
  return set(write.owner, write.as<T>(), 0);
}
template <auto field>
OSErr getField(const PropertyRead& read) {
  return read.answer((*read.owner)->sound.*field);
}

using Sound = MovieSound;

OSErr setPitch(const PropertyWrite& write) {
  const auto pitch = write.as<float>();
  if (!(*write.owner)->sound.pitchControl) return pitchIsNotControlled;
  if (pitch == (*write.owner)->sound.pitch) return noErr;
  const OSErr error = tellContext(write.owner, audioLevels, audioPitch, setsAudioValue, pitch);
  if (error == noErr) (*write.owner)->sound.pitch = pitch;
  return error;
}

OSErr switchProcessors(Movie movie, bool keepsPitch) {
  KMAudioContext context = (*movie)->audioContext;
  if (keepsPitch) {
    tellContext(movie, audioLevels, 0, setsAudioValue, 1.0f);
    return KMAudioContextAddProcessor(context, 1, &kAudioContextProcessorVariSpeedCP);
  }
  const OSErr error = KMAudioContextAddProcessor(context, 1, &kAudioContextProcessorVariSpeed);
  if (error == noErr) KMAudioContextRemoveProcessor(context, 1, &kAudioContextProcessorVariSpeedCP);
  return error;
}

// A playing movie pauses while the way of its sound is rebuilt.
OSErr setPitchControl(const PropertyWrite& write) {
  Movie movie = write.owner;
  const bool isOn = write.isTrue();
  if (isOn == (*movie)->sound.pitchControl) return noErr;
  OSErr error = noErr;
  if ((*movie)->audioContext) {
    const Fixed rate = GetMovieRate_priv(movie);
    if (rate != 0) SetMovieRate_priv(movie, 0);
    error = switchProcessors(movie, isOn);
    if (rate != 0) SetMovieRate_priv(movie, rate);
  }
  if (error == noErr) (*movie)->sound.pitchControl = isOn;
  return error;
}

OSErr setQuality(const PropertyWrite& write) {
  const auto quality = write.as<std::uint32_t>();
  if (quality == (*write.owner)->sound.quality) return noErr;
  const OSErr error =
      tellContext(write.owner, audioSettings, audioQuality, setsAudioValue | leavesStreamAlone, quality);
  if (error == noErr) (*write.owner)->sound.quality = quality;
  return error;
}
OSErr setRateFixed(const PropertyWrite& write) {
  (*write.owner)->sound.rateFixed = write.isTrue();
  return noErr;
}

// --- What the audio context does besides

OSErr getHasInsert(const PropertyRead& read) {
  struct {
    Word refCon;
    std::uint32_t inputLayoutSize;
    Word inputLayout;
    std::uint32_t outputLayoutSize;
    Word outputLayout, process, reset, finalize;
  } insert{};
  KMAudioContext context = (*read.owner)->audioContext;
  const OSErr error = context ? KMAudioContextSendMessage(context, audioSettings, audioInsert, getsAudioValue,
                                                          0, nullptr, &insert)
                              : OSErr{noErr};
  read.answer(error == noErr && insert.process != Word());
  return error;
}
OSErr setInterfaceValue(const PropertyWrite& write) {
  auto value = write.as<std::uint8_t>();
  return KMAudioContextSendMessage((*write.owner)->audioContext, audioSettings, 'itvX', setsAudioValue, 0,
                                   nullptr, &value);
}

// --- The mix of the sound tracks, and what the device makes of it

OSErr formatHasChanged(const PropertyWrite& write) { return updateAudioSummary(write.owner); }

struct Freed {
  void operator()(void* block) const { std::free(block); }
};
OSErr getDeviceLayout(const PropertyRead& read) {
  AudioChannelLayout* layout = nullptr;
  std::uint32_t size = 0;
  const OSErr error =
      KMAudioContextGetParentContextFormat_priv((*read.owner)->audioContext, nullptr, &layout, &size);
  const std::unique_ptr<AudioChannelLayout, Freed> owner(layout);
  if (error != noErr) return error;
  if (!layout) return propertyNotAvailable;
  if (size > read.size) return bufferTooSmall;
  std::memcpy(read.value, layout, size);
  if (read.sizeUsed) *read.sizeUsed = size;
  return noErr;
}
// Without a layout the device uses its own again.
OSErr setDeviceLayout(const PropertyWrite& write) {
  const auto* layout = static_cast<const AudioChannelLayout*>(write.value);
  if (layout && !ValidateAudioChannelLayout(layout, write.size)) return badChannelLayout;
  if (KMAudioContext context = (*write.owner)->audioContext) {
    const OSErr error = KMAudioContextSendMessage(context, audioSettings, audioOutputLayout, setsAudioValue,
                                                  0, nullptr, const_cast<AudioChannelLayout*>(layout));
    if (error != noErr) return error;
  }
  return updateAudioSummary(write.owner);
}

OSErr getDeviceFormat(const PropertyRead& read) {
  AudioStreamBasicDescription format{
      44100, 'lpcm', audioIsSigned | audioIsPacked | audioIsNativeEndian, 4, 1, 4, 2, 16, 0};
  OSErr error = noErr;
  if (KMAudioContext context = (*read.owner)->audioContext) {
    error = KMAudioContextGetParentContextFormat_priv(context, &format, nullptr, nullptr);
    if (error != noErr) format = (*read.owner)->sound.summaryFormat;
  }
  read.answer(format);
  return error;
}
OSErr getSummaryFormat(const PropertyRead& read) {
  const Sound& sound = (*read.owner)->sound;
  constexpr std::uint32_t flags = audioIsFloat | audioIsPacked | audioIsNonInterleaved | audioIsNativeEndian;
  const std::uint32_t channels = ChannelLayoutAccumulatorGetNumChannels(sound.channelLayoutAccumulator);
  return read.answer(
      AudioStreamBasicDescription{sound.summarySampleRate, 'lpcm', flags, 4, 1, 4, channels, 32, 0});
}
OSErr getSummaryLayout(const PropertyRead& read) {
  std::uint32_t size = read.size;
  const OSErr error = ChannelLayoutAccumulatorGetLayout((*read.owner)->sound.channelLayoutAccumulator, &size,
                                                        static_cast<AudioChannelLayout*>(read.value));
  if (read.sizeUsed) *read.sizeUsed = size;
  return error;
}

// --- Announcing levels that others keep

OSErr announceLevel(const PropertyWrite& write) {
  notifyMovieListeners(write.owner, 'audi', write.property);
  return noErr;
}

OSErr setAC3(const PropertyWrite& write) { return setAC3Property(write.owner, write.property, write.value); }

// --- What can be done depends on what the movie has

constexpr std::uint32_t settable = readWrite | propertyNotifies,
                        laterAvailable = propertyIsReadableLater | propertyIsWritableLater | propertyNotifies,
                        laterReadable = propertyIsReadableLater | propertyNotifies;

OSErr informOfAudioContext(Movie movie, OSType property, PropertyInfo* info) {
  KMAudioContext context = (*movie)->audioContext;
  if (!context) {
    info->flags = laterAvailable;
  } else if (property == 'dcly' &&
             KMAudioContextGetParentContextFormat_priv(context, nullptr, nullptr, &info->size) != noErr) {
    return propertyNotAvailable;
  }
  return noErr;
}

OSErr informOfSummary(Movie movie, OSType property, PropertyInfo* info) {
  if (!(*movie)->sound.channelLayoutAccumulator) {
    const OSErr error = PrivateUpdateMovieAudioSummaryInfo(movie);
    if (error != noErr) return error;
  }
  ChannelLayoutAccumulator* accumulator = (*movie)->sound.channelLayoutAccumulator;
  if (!accumulator) {
    info->flags = laterReadable;
  } else if (property == 'clay') {
    info->size = ChannelLayoutAccumulatorGetLayoutSize(accumulator);
  }
  return noErr;
}

constexpr std::uint32_t formatSize = sizeof(AudioStreamBasicDescription);

// clang-format off
constexpr MovieRow soundRows[] = {
    {'audi', 'gain', {'sing', 4, settable}, getSetting<float, GetMovieAudioGain_priv>, setSetting<float, SetMovieAudioGain_priv>, true},
    {'audi', 'mute', {'bool', 1, settable}, getSetting<bool, GetMovieAudioMute_priv>, setSetting<bool, SetMovieAudioMute_priv>, true},
    {'audi', 'bala', {'sing', 4, settable}, getSetting<float, GetMovieAudioBalance_priv>, setSetting<float, SetMovieAudioBalance_priv>, true, false, informOfAudioContext},
    {'audi', 'schk', {'sing', 4, settable}, getSetting<float, GetMovieSoundCheck>, setSetting<float, SetMovieSoundCheck>, true, false, informOfAudioContext},
    {'audi', 'pitc', {'sing', 4, settable}, getField<&Sound::pitch>, setPitch},
    {'audi', 'aucp', {'bool', 1, settable}, getField<&Sound::pitchControl>, setPitchControl},
    {'audi', 'qual', {'ui32', 4, readWrite}, getField<&Sound::quality>, setQuality},
    {'audi', 'nort', {'bool', 1, readWrite}, getField<&Sound::rateFixed>, setRateFixed},
    {'audi', 'inse', {'bool', 1, readOnly}, getHasInsert, nullptr},
    {'audi', 'itvX', {'bool', 1, propertyIsWritable}, nullptr, setInterfaceValue},
    {'audi', 'bass', {0, 0, propertyNotifies}, nullptr, nullptr},
    {'audi', 'trbl', {0, 0, propertyNotifies}, nullptr, nullptr},
    {'audi', 'afch', {'bool', 1, propertyIsWritable}, nullptr, formatHasChanged, false, true},
    {'audi', 'dcly', {'aclo', 0, settable}, getDeviceLayout, setDeviceLayout, false, true, informOfAudioContext},
    {'audi', 'dasd', {'asbd', formatSize, readOnly | propertyNotifies}, getDeviceFormat, nullptr},
    {'audi', 'sasd', {'asbd', formatSize, readOnly | propertyNotifies}, getSummaryFormat, nullptr, false, false, informOfSummary},
    {'audi', 'clay', {'aclo', 0, readOnly | propertyNotifies}, getSummaryLayout, nullptr, false, false, informOfSummary},
    {'audi', 'mssz', {'ui32', 4, readOnly | propertyNotifies}, getField<&Sound::summarySampleSize>, nullptr, false, false, informOfSummary},
    {'audi', 'ac3p', {'bool', 1, settable}, getField<&Sound::preferAC3PlayThrough>, setAC3, true},
    {'audi', 'ac3m', {'bool', 1, readWrite}, getField<&Sound::preferAC3Mirroring>, setAC3},
    {'audi', 'ac3e', {'bool', 1, readOnly}, getField<&Sound::ac3PlayThroughEngaged>, nullptr},
    {'audi', 'ac3l', {'doub', 8, readWrite}, getField<&Sound::ac3Level>, setAC3},
    {'audi', 'ac3d', {'mrst', sizeof(MRStringRef), readWrite | propertyIsObject}, getField<&Sound::ac3DeviceUID>, setAC3},
    {'audi', 'AC3E', {'doub', 8, propertyIsWritable}, nullptr, setAC3},
    {'auch', 'bass', {'sing', 4, propertyIsWritable}, nullptr, announceLevel, false, true},
    {'auch', 'trbl', {'sing', 4, propertyIsWritable}, nullptr, announceLevel, false, true},
    {'auch', 0, {0, 0, readOnly}, nullptr, nullptr},
};
// clang-format on

}  // namespace

std::span<const MovieRow> soundProperties() { return soundRows; }
