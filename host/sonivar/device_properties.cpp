// What can be asked of devices and their streams.
#include <cstring>

#include "host/sonivar/device_registry.h"
#include "host/text.h"

namespace {

// An answer: bytes, or an object that the caller gets a hold on.
struct Value {
  // Used only while text is empty; size() and give both decide by that.
  std::vector<std::uint8_t> bytes;
  std::string text;
  bool isWritable = false;

  // A text counts as the reference the caller will get, not by its length, so any name has the
  // size of a pointer.
  std::uint32_t size() const {
    return text.empty() ? static_cast<std::uint32_t>(bytes.size()) : std::uint32_t{sizeof(MRStringRef)};
  }
};

template <typename T>
Value valuesOf(const std::vector<T>& values, bool isWritable = false) {
  // Takes the values as raw bytes, so T must be a plain type without pointers to storage of its
  // own.
  const auto* const from = reinterpret_cast<const std::uint8_t*>(values.data());
  return {{from, from + values.size() * sizeof(T)}, {}, isWritable};
}
template <typename T>
Value valueOf(const T& value, bool isWritable = false) {
  return valuesOf(std::vector<T>{value}, isWritable);
}

// Tells about a value without handing it out. The caller may leave out size or isWritable, and an
// error from reading passes through with both untouched.
std::int32_t inform(std::int32_t error, const Value& value, std::uint32_t* size, bool* isWritable) {
  if (error != 0) return error;
  if (size) *size = value.size();
  if (isWritable) *isWritable = value.isWritable;
  return 0;
}

std::int32_t give(std::int32_t error, const Value& value, std::uint32_t* size, void* to) {
  if (error != 0) return error;
  // A larger buffer is fine, and *size then tells how much of it was filled. On failure neither is
  // touched.
  if (!size || !to || *size < value.size()) return badDevicePropertySize;
  *size = value.size();
  if (value.text.empty()) {
    // An empty list may have a null data pointer, which memcpy must not be given.
    if (!value.bytes.empty()) std::memcpy(to, value.bytes.data(), value.bytes.size());
  } else {
    // Made only now, after the size has been checked, so that no string is left without an owner
    // when the call is refused.
    const MRStringRef string = MRStringCreateWithCString(nullptr, value.text.c_str(), encodingUTF8);
    if (!string) return memFullErr;
    std::memcpy(to, &string, sizeof string);
  }
  return 0;
}

template <typename T>
bool take(std::uint32_t size, const void* from, T* value) {
  // Unlike give, wants the exact size: a value that is longer or shorter is of another type.
  if (size != sizeof *value || !from) return false;
  std::memcpy(value, from, sizeof *value);
  return true;
}

// --- All devices

std::int32_t readHardware(OSType property, Value* value) {
  if (property == 'dev#') {
    *value = valuesOf(AudioDeviceRegistry::get().all());
  } else if (property == 'dOut') {
    *value = valueOf(AudioDeviceRegistry::get().defaultDevice(), true);
  } else if (property == 'duid') {
    *value = valueOf(AudioValueTranslation{});
  } else {
    return unknownDeviceProperty;
  }
  return 0;
}

std::int32_t translateIdentifier(const AudioValueTranslation& translation) {
  // The input is the place of a string reference, not the characters, and the output has to be
  // exactly one device number.
  MRStringRef wanted = nullptr;
  if (!take(translation.inputSize, translation.input, &wanted) ||
      translation.outputSize != sizeof(AudioDeviceID) || !translation.output) {
    return badDevicePropertySize;
  }
  for (const AudioDeviceID each : AudioDeviceRegistry::get().all()) {
    const auto device = findAudioDevice(each);
    // A device can disappear between the listing and the search for it. Without a wanted string
    // nothing matches, and the end is noSuchAudioDevice.
    if (!device || !wanted) continue;
    const MRStringRef name =
        MRStringCreateWithCString(nullptr, device->setup.identifier.c_str(), encodingUTF8);
    if (!name) return memFullErr;
    const bool isIt = MREqual(name, wanted);
    // Let go before the outcome is looked at, so that both ways out of the turn have released it.
    MRRelease(name);
    if (!isIt) continue;
    std::memcpy(translation.output, &each, sizeof each);
    return 0;
  }
  return noSuchAudioDevice;
}

// --- One device

std::int32_t readDevice(AudioDeviceID id, std::uint32_t channel, bool isInput, OSType property,
                        Value* value) {
  const auto device = findAudioDevice(id);
  if (!device) return noSuchAudioDevice;
  // Devices are described only as a whole and for output; a single channel or the input side has
  // no properties.
  if (isInput || channel != 0) return unknownDeviceProperty;
  switch (property) {
    case 'uid ':
      value->text = device->setup.identifier;
      return 0;
    case 'lnam':
      value->text = device->setup.name;
      return 0;
    case 'stm#': {
      std::vector<AudioStreamID> streams;
      for (const auto& each : device->streams) streams.push_back(each->id);
      *value = valuesOf(streams);
      return 0;
    }
    case 'nsrt':
      *value = valueOf(device->sampleRate.load(), true);
      return 0;
    case 'sfmt':
      *value = valueOf(device->format());
      return 0;
    case 'goin': {
      // setSampleRate stops and starts the driver under this lock; without it, a device that only
      // pauses could be reported as not running.
      const Lock lock(device->changing);
      *value = valueOf(std::uint32_t{!device->players.empty() && device->driver->isRunning()});
      return 0;
    }
    default:
      return unknownDeviceProperty;
  }
}

// The device pauses meanwhile. Everybody else who plays there hears of it afterwards.
std::int32_t setSampleRate(AudioOutput& device, double rate) {
  {
    const Lock lock(device.changing);
    // The rate it already has costs no pause and sends no notice.
    if (rate == device.sampleRate) return 0;
    if (device.isGone) return noSuchAudioDevice;
    // Only a device with players is stopped, and only such a one is started again.
    const bool runs = !device.players.empty();
    if (runs) device.driver->stop();
    const bool isPossible = device.driver->setSampleRate(rate);
    if (isPossible) device.sampleRate = rate;
    // Started again even when the driver refused the rate, so that the players go on at the old
    // one; the error is returned only after that.
    if (runs) device.driver->start(&device);
    if (!isPossible) return unsupportedDeviceValue;
  }
  // Called after the lock is given up, because a listener that asks for 'goin' needs it as well.
  tellOfAudioHardware();
  return 0;
}

// --- One stream

// Samples leave as they come; compressed frames take the time of so many samples.
std::vector<AudioStreamRangedDescription> wireFormats(const AudioOutput& device, const AudioStream& stream) {
  // Read once, so that all descriptions name the same rate even if it changes meanwhile.
  const double rate = device.sampleRate;
  // Two channels make 4 * 2 = 8 bytes for a frame, which is also a packet.
  const std::uint32_t channels = stream.setup.channels;
  std::vector<AudioStreamRangedDescription> formats = {
      {{rate, 'lpcm', audioIsFloat | audioIsPacked | audioIsNativeEndian, 4 * channels, 1, 4 * channels,
        channels, 32, 0},
       {rate, rate}}};
  // Has to stay second: readStream takes index 1 for a compressed stream and 0 for samples. A
  // packet stands for 1536 frames, which at 48000 a second are 32 milliseconds.
  if (stream.setup.compressedFormat)
    formats.push_back({{rate, stream.setup.compressedFormat, 0, 0, 1536, 0, channels, 0, 0}, {rate, rate}});
  return formats;
}

std::int32_t readStream(AudioStreamID id, OSType property, Value* value) {
  AudioStream* stream = nullptr;
  // Finds the device that the stream belongs to and sets stream along with it, so the device is
  // what shows whether both exist.
  const auto device = AudioDeviceRegistry::get().findStream(id, &stream);
  if (!device) return noSuchAudioStream;
  // Channels are kept from 0 but told from 1.
  if (property == 'schn') {
    *value = valueOf(stream->firstChannel + 1);
  } else if (property == 'pfta') {
    *value = valuesOf(wireFormats(*device, *stream));
  } else if (property == 'pft ') {
    *value = valueOf(wireFormats(*device, *stream)[stream->isCompressed ? 1 : 0].format, true);
  } else {
    return unknownDeviceProperty;
  }
  return 0;
}

}  // namespace

std::int32_t AudioHardwareGetProperty(OSType property, std::uint32_t* size, void* to) {
  return withoutExceptions([&]() -> std::int32_t {
    // Handled apart, because the caller's buffer brings the question: it holds a translation, and
    // the answer goes where its output points. *size stays as it was.
    if (property == 'duid') {
      AudioValueTranslation translation;
      return size && take(*size, to, &translation) ? translateIdentifier(translation)
                                                   : std::int32_t{badDevicePropertySize};
    }
    Value value;
    const std::int32_t error = readHardware(property, &value);
    return give(error, value, size, to);
  });
}
std::int32_t AudioHardwareSetProperty(OSType property, std::uint32_t size, const void* from) {
  return withoutExceptions([&]() -> std::int32_t {
    AudioDeviceID device = 0;
    // The default device is the only thing that can be set without naming a device.
    if (property != 'dOut') return unknownDeviceProperty;
    if (!take(size, from, &device)) return badDevicePropertySize;
    return AudioDeviceRegistry::get().setDefaultDevice(device) ? 0 : std::int32_t{noSuchAudioDevice};
  });
}

std::int32_t AudioDeviceGetPropertyInfo(AudioDeviceID device, std::uint32_t channel, bool isInput,
                                        OSType property, std::uint32_t* size, bool* isWritable) {
  return withoutExceptions([&] {
    Value value;
    // Reads the value in full just to tell its size. A list can change before the caller fetches
    // it, and give checks the size again.
    const std::int32_t error = readDevice(device, channel, isInput, property, &value);
    return inform(error, value, size, isWritable);
  });
}
std::int32_t AudioDeviceGetProperty(AudioDeviceID device, std::uint32_t channel, bool isInput,
                                    OSType property, std::uint32_t* size, void* to) {
  return withoutExceptions([&] {
    Value value;
    const std::int32_t error = readDevice(device, channel, isInput, property, &value);
    return give(error, value, size, to);
  });
}
std::int32_t AudioDeviceSetProperty(AudioDeviceID id, std::uint32_t channel, bool isInput, OSType property,
                                    std::uint32_t size, const void* from) {
  return withoutExceptions([&]() -> std::int32_t {
    const auto device = findAudioDevice(id);
    if (!device) return noSuchAudioDevice;
    // Of what readDevice can tell, only the sample rate can be set.
    if (isInput || channel != 0 || property != 'nsrt') return unknownDeviceProperty;
    double rate = 0;
    // A wrong size is refused before the device is touched, so playback does not pause for it.
    return take(size, from, &rate) ? setSampleRate(*device, rate) : std::int32_t{badDevicePropertySize};
  });
}

// A stream has no channels of its own to ask about, so that argument is ignored here and in the
// two calls below.
std::int32_t AudioStreamGetPropertyInfo(AudioStreamID stream, std::uint32_t, OSType property,
                                        std::uint32_t* size, bool* isWritable) {
  return withoutExceptions([&] {
    Value value;
    const std::int32_t error = readStream(stream, property, &value);
    return inform(error, value, size, isWritable);
  });
}
std::int32_t AudioStreamGetProperty(AudioStreamID stream, std::uint32_t, OSType property, std::uint32_t* size,
                                    void* to) {
  return withoutExceptions([&] {
    Value value;
    const std::int32_t error = readStream(stream, property, &value);
    return give(error, value, size, to);
  });
}
std::int32_t AudioStreamSetProperty(AudioStreamID id, std::uint32_t, OSType property, std::uint32_t size,
                                    const void* from) {
  return withoutExceptions([&]() -> std::int32_t {
    AudioStream* stream = nullptr;
    const auto device = AudioDeviceRegistry::get().findStream(id, &stream);
    if (!device) return noSuchAudioStream;
    // Asked only once the stream is found, so an unknown stream is reported as such for any
    // property.
    if (property != 'pft ') return unknownDeviceProperty;
    AudioStreamBasicDescription wanted;
    if (!take(size, from, &wanted)) return badDevicePropertySize;
    // Of the wanted description only the format counts. Rate and channels are not compared: they
    // remain those of the device and the stream, as 'pft ' will tell afterwards.
    const bool isCompressed = wanted.format != 'lpcm';
    // Samples are accepted on every stream, a compressed format only if it is the one the stream
    // was set up with.
    if (isCompressed && wanted.format != stream->setup.compressedFormat) return unsupportedDeviceValue;
    stream->isCompressed = isCompressed;
    return 0;
  });
}
