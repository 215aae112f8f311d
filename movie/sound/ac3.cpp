/*
 * Passes a movie's AC-3 sound to a device as frames instead of decoding it, and keeps the settings
 * for that in the movie's sound record. Writes come in through setAC3Property, which hands each to
 * one setter; a sample rate above 0 switches play-through on, 0 switches it off. Switching on
 * gives the movie a new audio context, tells that context to pass frames, and then relabels the
 * channels of the device's layout, in this order. Many of the calls can reach listeners that end
 * the movie, so it is checked again before its record is used.
 */
#include "movie/ac3.h"

#include <cstdlib>
#include <cstring>
#include <vector>

#include "foundation/log.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/sound_devices.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/audio_messages.h"
#include "kinemo/properties.h"
#include "movie/audio_devices.h"
#include "movie/movie_properties.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "output/audio_context.h"
#include "output/audio_summary.h"
#include "output/expanded_layout.h"

namespace {

// The answer when no device has a usable name, when the new context can't be made or set up, and
// when play-through is on already.
constexpr OSErr cannotPlayThrough = -227;
// The labels of the two channels that carry the frames.
constexpr std::uint32_t firstOfPair = 0x20001, secondOfPair = 0x20002;

// Copies bytes, so the address needs no alignment, but sizeof(T) bytes must be there: no size is
// checked here.
template <typename T>
T valueAt(const void* from) {
  T value;
  std::memcpy(&value, from, sizeof value);
  return value;
}

// Without a context there is nobody to tell.
template <typename T>
OSErr tell(Movie movie, OSType message, T value) {
  // Only the address of the value goes along, without a size, so T must be exactly the type that
  // the message expects.
  KMAudioContext const context = (*movie)->audioContext;
  return context ? KMAudioContextSendMessage(context, audioSettings, message, setsAudioValue, nullptr,
                                             nullptr, &value)
                 : OSErr{noErr};
}

// Clients know the codes of the host's audio services by their low half.
OSErr asError(std::int32_t status) { return static_cast<OSErr>(status); }

// Besides NULL this refuses -1, both in the full width of a pointer and as 32 bits widened with
// zeros, 0xFFFFFFFF.
bool isName(MRTypeRef object) {
  const auto number = reinterpret_cast<std::uintptr_t>(object);
  return object && number != UINTPTR_MAX && number != UINT32_MAX;
}

// The device that the movie's context plays on now; the context keeps the name. NULL when it does not tell.
MRStringRef usedDevice(Movie movie) {
  MRStringRef name = nullptr;
  KMAudioContext const context = (*movie)->audioContext;
  if (!context || KMAudioContextSendMessage(context, audioSettings, audioDeviceName, getsAudioValue, nullptr,
                                            nullptr, &name) != noErr)
    return nullptr;
  return isName(name) ? name : nullptr;
}

// --- Devices

template <typename T, typename Object>
std::int32_t readAll(Object object, OSType property, std::vector<T>* values) {
  // T chooses the call: stream IDs are read from a device, anything else from a stream.
  std::uint32_t size = 0;
  const auto inform = [&] {
    if constexpr (std::is_same_v<T, AudioStreamID>)
      return AudioDeviceGetPropertyInfo(object, 0, false, property, &size, nullptr);
    else
      return AudioStreamGetPropertyInfo(object, 0, property, &size, nullptr);
  };
  std::int32_t error = inform();
  if (error != 0) return error;
  // Rounded up, so that the buffer never has fewer bytes than the call is told. With elements of 4
  // bytes, a size of 10 makes room for 3.
  values->assign((size + sizeof(T) - 1) / sizeof(T), T{});
  if constexpr (std::is_same_v<T, AudioStreamID>)
    error = AudioDeviceGetProperty(object, 0, false, property, &size, values->data());
  else
    error = AudioStreamGetProperty(object, 0, property, &size, values->data());
  // The call has put the size it really filled into `size`; a list that has become shorter loses
  // its empty tail here.
  values->resize(size / sizeof(T));
  return error;
}

// --- The layout of the device's channels

// 0 labels a channel that carries nothing.
void labelOnlyPair(AudioChannelLayout* layout, std::uint32_t firstChannel) {
  // firstChannel counts from 1 and i from 0. For firstChannel 3, index 2 gets the first label,
  // index 3 the second, and the others 0.
  for (std::uint32_t i = 0; i < layout->count; ++i) {
    layout->descriptions()[i].label = i + 1 == firstChannel ? firstOfPair
                                      : i == firstChannel   ? secondOfPair
                                                            : 0;
  }
}

// The first two channels keep the decoded sound, the next two carry the frames.
void labelPairBesideStereo(AudioChannelLayout* layout) {
  bool hasLeft = false, hasRight = false;
  for (std::uint32_t i = 0; i < layout->count; ++i) {
    std::uint32_t& label = layout->descriptions()[i].label;
    // Clears the label before anything is decided, so a channel that gets no part below carries
    // nothing.
    const std::uint32_t old = std::exchange(label, 0);
    if (!hasLeft && (old == audioChannelLeft || old == firstOfPair)) {
      hasLeft = true;
      label = audioChannelLeft;
    } else if (!hasRight && (old == audioChannelRight || old == secondOfPair)) {
      hasRight = true;
      label = audioChannelRight;
    }
    // Comes after the search for left and right and overrules it: indices 2 and 3 belong to the
    // frames whatever they had before.
    if (i == 2) label = firstOfPair;
    if (i == 3) label = secondOfPair;
  }
  // Where the pair was there already, nothing said which channels the decoded sound had.
  AudioChannelDescription* const first = layout->descriptions();
  // With old labels 0, 0, pair, pair, the loop took indices 2 and 3 for left and right and then
  // overwrote them, which leaves the first two empty. Needs at least two descriptions; the caller
  // has made sure of four.
  if (first[0].label == 0 && first[1].label == 0) {
    first[0].label = audioChannelLeft;
    first[1].label = audioChannelRight;
  }
}

OSErr readLayoutSize(Movie movie, std::uint32_t* size) {
  std::uint32_t flags = 0;
  const OSErr error = KMGetMoviePropertyInfo_priv(movie, 'audi', 'dcly', nullptr, size, &flags);
  if (error != noErr) return error;
  // A size alone is not enough: the layout must be readable at present too.
  return flags & propertyIsReadable ? OSErr{noErr} : notPossibleNow;
}

OSErr setLayout(Movie movie, std::uint32_t size, const AudioChannelLayout* layout) {
  return KMSetMovieProperty_priv(movie, 'audi', 'dcly', size, layout);
}

// --- Switching it on and off

OSErr giveContext(Movie movie, MRStringRef device, MRDictionaryRef options) {
  Owned<KMAudioContext> context;
  if (KMAudioContextCreateForAudioDevice(nullptr, device, options, context.out()) != noErr || !context.get())
    return cannotPlayThrough;
  return SetMovieAudioContext_priv(movie, context) == noErr ? OSErr{noErr} : cannotPlayThrough;
}

OSErr engage(Movie movie, double sampleRate) {
  // The client's device goes first, then the one in use, then the default. The name in use belongs
  // to the old context, which is about to be replaced, so it is retained here.
  Owned<MRStringRef> device = Owned<MRStringRef>::retained((*movie)->sound.ac3DeviceUID);
  if (!device.get()) device = Owned<MRStringRef>::retained(usedDevice(movie));
  if (!device.get()) device = Owned<MRStringRef>(copyDefaultOutputDeviceUID());
  if (!isName(device.get())) return cannotPlayThrough;

  const std::int32_t isOn = 1;
  const Owned<MRMutableDictionaryRef> options(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  const Owned<MRNumberRef> exclusive(MRNumberCreate(nullptr, kMRNumberSInt32, &isOn)),
      rate(MRNumberCreate(nullptr, kMRNumberFloat64, &sampleRate));
  MRDictionaryAddValue(options, MRLiteral("ExclusiveUse"), exclusive.get());
  MRDictionaryAddValue(options, MRLiteral("SampleRate"), rate.get());
  // Must come before the messages below, which go to whatever context the movie has.
  OSErr error = giveContext(movie, device, options);
  if (error != noErr) return error;

  if (tell(movie, audioPassesFrames, std::uint8_t{1}) != noErr) return cannotPlayThrough;
  if (tell(movie, 'ac3l', (*movie)->sound.ac3Level) != noErr) {
    tell(movie, audioPassesFrames, std::uint8_t{0});  // or nothing would be heard at all
    return cannotPlayThrough;
  }
  error = asError(configureAudioDeviceForAC3PlayThrough(movie));
  if (error != noErr) {
    tell(movie, audioPassesFrames, std::uint8_t{0});
    logTrouble("KMSetMovieProperty: failed to override device channel layout, falling back to codec");
    return error;
  }
  (*movie)->sound.ac3PlayThroughEngaged = true;
  return noErr;
}

// The engaged mark falls only after every step has succeeded. After a failure the movie still
// counts as engaged, and switching off can be tried again.
OSErr disengage(Movie movie) {
  OSErr error = tell(movie, audioPassesFrames, std::uint8_t{0});
  if (error != noErr) return error;
  std::uint32_t size = 0;
  error = readLayoutSize(movie, &size);
  if (error == noErr) error = setLayout(movie, size, nullptr);
  if (error == noErr && (*movie)->sound.preferAC3Mirroring) error = tell(movie, 'dlay', std::uint8_t{0});
  // Without a device or options this asks for the same kind of context as assureMovieAudioContext
  // does, no longer one for exclusive use.
  if (error == noErr) error = giveContext(movie, nullptr, nullptr);
  if (error == noErr) (*movie)->sound.ac3PlayThroughEngaged = false;
  return error;
}

// From off, 48000 engages and 0 does nothing; from on, 0 disengages and any rate above 0 is
// refused, even a different one. To change the rate, switch off first.
OSErr switchPlayThrough(Movie movie, double sampleRate) {
  const bool isOn = (*movie)->sound.ac3PlayThroughEngaged, shouldBeOn = sampleRate > 0;
  if (!isOn && !shouldBeOn) return noErr;
  if (isOn && shouldBeOn) return cannotPlayThrough;
  const Fixed rate = GetMovieRate_priv(movie);
  // The context is exchanged while the movie stands still. Stopping may tell listeners, hence the
  // check that follows.
  if (rate != 0) SetMovieRate_priv(movie, 0);
  if (!isMovie(movie)) return invalidMovie;
  OSErr error = shouldBeOn ? engage(movie, sampleRate) : disengage(movie);
  if (error != noErr || !isMovie(movie)) return error;
  error = updateAudioSummary(movie);
  if (rate != 0 && isMovie(movie)) SetMovieRate_priv(movie, rate);
  return error;
}

// --- The single properties

OSErr setPreference(Movie movie, bool isPreferred) {
  // An unchanged value neither stops the movie nor tells listeners; setDevice has to reckon with
  // that.
  if (isPreferred == (*movie)->sound.preferAC3PlayThrough) return noErr;
  const Fixed rate = GetMovieRate_priv(movie);
  if (rate != 0) SetMovieRate_priv(movie, 0);
  if (!isMovie(movie)) return invalidMovie;
  (*movie)->sound.preferAC3PlayThrough = isPreferred;
  notifyMovieListeners(movie, 'audi', 'ac3p');
  if (rate != 0 && isMovie(movie)) SetMovieRate_priv(movie, rate);
  return noErr;
}

OSErr setMirroring(Movie movie, bool mirrors) {
  bool& kept = (*movie)->sound.preferAC3Mirroring;
  if (mirrors == kept) return noErr;
  // Stored before the device is configured, because configureAudioDeviceForAC3PlayThrough reads it
  // from the record.
  kept = mirrors;
  // While play-through is off the wish is only kept; engage comes to it through the same
  // configuring call.
  if (!(*movie)->sound.ac3PlayThroughEngaged) return noErr;
  const OSErr error = asError(configureAudioDeviceForAC3PlayThrough(movie));
  // Goes through the movie again instead of using `kept`, which refers into a record that may be
  // gone by now.
  if (error != noErr && *movie) (*movie)->sound.preferAC3Mirroring = !mirrors;
  return error;
}

OSErr setLevel(Movie movie, double level) {
  if (level == (*movie)->sound.ac3Level) return noErr;
  // Written this way round to refuse NaN as well as levels below 0.
  if (!(level >= 0)) return paramErr;
  (*movie)->sound.ac3Level = level;
  // Without the preference the level is only kept, and engage sends it later.
  return (*movie)->sound.preferAC3PlayThrough ? tell(movie, 'ac3l', level) : OSErr{noErr};
}

OSErr prefer(Movie movie, bool isPreferred) {
  const auto value = std::uint8_t{isPreferred};
  return KMSetMovieProperty_priv(movie, 'audi', 'ac3p', sizeof value, &value);
}

OSErr setDevice(Movie movie, MRStringRef device) {
  MRStringRef& kept = (*movie)->sound.ac3DeviceUID;
  if (!device) {
    // Taking away the device takes the preference with it; when none was named, the preference
    // stays as it is.
    if (!kept) return noErr;
    MRRelease(std::exchange(kept, nullptr));
    return prefer(movie, false);
  }
  if (kept && MRStringCompare(kept, device, 0) == 0) return noErr;
  OSErr error = asError(validateAudioDeviceForAC3PlayThrough(device, nullptr));
  // setPreference ignores a value that is already kept. Turning the preference off here and on
  // again at the end makes listeners hear of the new device.
  if (error == noErr && (*movie)->sound.preferAC3PlayThrough) error = prefer(movie, false);
  if (error != noErr || !isMovie(movie)) return error;
  // The new name is retained before the old one is released.
  MRRelease(std::exchange((*movie)->sound.ac3DeviceUID, MRRetain(device)));
  return prefer(movie, true);
}

}  // namespace

// Translates the name to a device and finds its first stream that offers an AC-3 format. `found`
// may be NULL when only the answer matters. An error from one stream ends the search, even if
// later ones might do.
std::int32_t validateAudioDeviceForAC3PlayThrough(MRStringRef name, AudioStreamID* found) {
  AudioDeviceID device = 0;
  // The translation holds addresses: the call reads the name through one and writes the device
  // through the other.
  AudioValueTranslation translation{&name, sizeof name, &device, sizeof device};
  std::uint32_t size = sizeof translation;
  std::int32_t error = AudioHardwareGetProperty('duid', &size, &translation);
  std::vector<AudioStreamID> streams;
  if (error == 0) error = readAll(device, 'stm#', &streams);
  if (error != 0) return error;
  for (const AudioStreamID stream : streams) {
    std::vector<AudioStreamRangedDescription> formats;
    error = readAll(stream, 'pfta', &formats);
    if (error != 0) return error;
    for (const auto& each : formats) {
      if (each.format.format != 'ac-3' && each.format.format != 'cac3') continue;
      if (found) *found = stream;
      return 0;
    }
  }
  return unsupportedDeviceValue;
}

std::int32_t configureAudioDeviceForAC3PlayThrough(Movie movie) {
  const bool mirrors = (*movie)->sound.preferAC3Mirroring;
  std::uint32_t size = 0;
  OSErr error = readLayoutSize(movie, &size);
  if (error != noErr) return error;
  OwnedLayout layout(static_cast<AudioChannelLayout*>(std::calloc(1, size)));
  if (!layout) return memFullErr;
  error = KMGetMovieProperty_priv(movie, 'audi', 'dcly', size, layout.get(), nullptr);
  if (error != noErr) return error;
  AudioChannelLayout* expanded = nullptr;
  // Labels are written into single descriptions, so the layout needs one for each channel. If it
  // can't be expanded it stays as it was read, and the test of the count below decides.
  if (AudioChannelLayoutExpandIfPossible(layout.get(), &expanded) == noErr && expanded) {
    layout.reset(expanded);
    size = static_cast<std::uint32_t>(audioChannelLayoutSize(expanded->count));
  }
  const std::uint32_t channels = GetAudioChannelCountFromLayout(layout.get());
  // Mirroring needs two channels for the decoded sound and two for the frames. A device with 2
  // channels passes without mirroring and gets paramErr with it.
  if (channels < (mirrors ? 4u : 2u) || layout->count != channels) return paramErr;
  if (mirrors) {
    labelPairBesideStereo(layout.get());
  } else {
    // The device that is really used counts, whether or not the client named one.
    const MRStringRef used = usedDevice(movie);
    AudioStreamID stream = 0;
    std::int32_t status =
        validateAudioDeviceForAC3PlayThrough(used ? used : (*movie)->sound.ac3DeviceUID, &stream);
    std::uint32_t firstChannel = 1, room = sizeof firstChannel;
    // Asks at which channel of the device the stream begins, counted from 1, so that the pair
    // lands on the stream that takes the frames.
    if (status == 0) status = AudioStreamGetProperty(stream, 0, 'schn', &room, &firstChannel);
    if (status != 0) return status;
    labelOnlyPair(layout.get(), firstChannel);
  }
  error = setLayout(movie, size, layout.get());
  if (!mirrors || error != noErr || !isMovie(movie)) return error;
  error = tell(movie, 'dlay', std::uint8_t{1});
  // Without the delay the mirrored layout is not kept either.
  if (error != noErr) setLayout(movie, size, nullptr);
  return error;
}

// The caller must pass only properties of this family: whatever is not named here is read as a
// double and taken for the sample rate.
OSErr setAC3Property(Movie movie, OSType property, const void* value) {
  switch (property) {
    case 'ac3p':
      return setPreference(movie, valueAt<std::uint8_t>(value) != 0);
    case 'ac3m':
      return setMirroring(movie, valueAt<std::uint8_t>(value) != 0);
    case 'ac3l':
      return setLevel(movie, valueAt<double>(value));
    case 'ac3d':
      return setDevice(movie, valueAt<MRStringRef>(value));
    default:
      return switchPlayThrough(movie, valueAt<double>(value));
  }
}
