// The properties of sound descriptions.
#include <algorithm>
#include <cstring>
#include <iterator>
#include <memory>
#include <vector>

#include "host/errors.h"
#include "host/memory.h"
#include "host/sound_codecs.h"
#include "kinemo/audio_formats.h"
#include "kinemo/errors.h"
#include "kinemo/properties.h"
#include "output/sound_descriptions.h"
#include "output/stream_formats.h"

namespace {

// Answers questions about a sound description by property class and property, and sets its channel
// layout and cookie. A constant table gives each property's type, size, flags and way of reading;
// the info and get calls look there, and readValue passes the work to a reader that returns bytes.
// These reach the caller's buffer only when they fit. Setting does not use the table: it builds an
// extension atom and adds it to the description. The public calls work inside withoutExceptions,
// as the byte vectors can throw.
constexpr OSErr badPropertyClass = -2099, noBitRate = -2053;
constexpr std::uint32_t textFlags = propertyIsRetained | propertyIsObject;

using Bytes = std::vector<std::uint8_t>;

// Copies the value's own memory. For a string that is the reference, not the characters.
template <typename T>
Bytes bytesOf(const T& value) {
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(&value);
  return Bytes(bytes, bytes + sizeof value);
}
Bytes contentsOf(Handle handle) {
  return handle && *handle ? Bytes(*handle, *handle + QRMemGetHandleSize(handle)) : Bytes();
}

OSErr readFormat(SoundDescriptionHandle description, AudioStreamBasicDescription* format) {
  SoundBasicProperties properties;
  const OSErr error = getSoundDescriptionBasicProperties(description, &properties);
  if (error == noErr) SoundBasicPropertiesToStreamBasicDescription(&properties, format);
  return error;
}

// --- What decoders make of the format

bool hasDecoder(OSType format) {
  // The fields not given are 0, which matches any component, so only type and format count.
  const ComponentDescription decoder{'adec', format};
  return FindNextComponent(nullptr, &decoder) != nullptr;
}

std::vector<AudioFormatListItem> listFormats(const AudioStreamBasicDescription& format, const Bytes& cookie) {
  // This points into the cookie without copying it, so the cookie has to outlive both calls.
  const AudioFormatInfo info{format, cookie.data(), static_cast<std::uint32_t>(cookie.size())};
  std::uint32_t size = 0;
  // The size is asked for first, to make room for the list. Failure of either call gives an empty
  // list, which the caller treats as nothing to choose from.
  if (AudioFormatGetPropertyInfo('flst', sizeof info, &info, &size) != 0) return {};
  std::vector<AudioFormatListItem> list(size / sizeof(AudioFormatListItem));
  if (AudioFormatGetProperty('flst', sizeof info, &info, &size, list.data()) != 0) return {};
  return list;
}

// `wanted` is what the caller's buffer holds.
OSErr readDecodedFormat(SoundDescriptionHandle description, OSType property,
                        const AudioStreamBasicDescription& wanted, AudioStreamBasicDescription* format) {
  // The description's own format is the fallback: it is already in place when there is no cookie
  // or no fitting item, and the result is then noErr.
  OSErr error = readFormat(description, format);
  if (error != noErr) return error;
  OwnedHandle handle;
  error = GetSoundDescriptionMagicCookie(description, handle.out());
  if (error != noErr) return error;
  const Bytes cookie = contentsOf(handle);
  if (cookie.empty()) return noErr;
  // 'bsd ' takes the first item as it is, and 'pbsd' the first that has a decoder. 'prsd' must
  // also match the caller's rate and channel count, where 0 means any: with 48000 and 0, the first
  // 48000 Hz item with a decoder is chosen.
  const auto isUsable = [&](const AudioFormatListItem& item) {
    const AudioStreamBasicDescription& made = item.description;
    if (property == 'bsd ') return true;
    if (property == 'prsd' &&
        ((wanted.sampleRate != 0 && wanted.sampleRate != made.sampleRate) ||
         (wanted.channelsPerFrame != 0 && wanted.channelsPerFrame != made.channelsPerFrame))) {
      return false;
    }
    return hasDecoder(made.format);
  };
  const std::vector<AudioFormatListItem> list = listFormats(*format, cookie);
  const auto chosen = std::find_if(list.begin(), list.end(), isUsable);
  if (chosen == list.end()) return noErr;
  // Every field comes from the chosen item except the packet size, which stays as the description
  // gave it.
  const std::uint32_t bytesPerPacket = format->bytesPerPacket;
  *format = chosen->description;
  format->bytesPerPacket = bytesPerPacket;
  return noErr;
}

// --- Layout and settings of the codec

OSErr readLayout(SoundDescriptionHandle description, Bytes* layout) {
  OwnedHandle extension;
  const OSErr error = GetSoundDescriptionExtension_priv(description, extension.out(), 'chan');
  if (error != noErr) return error;
  const Bytes bytes = contentsOf(extension);
  // Starting with 1 makes an extension too short to hold a layout fail the same test as an unknown
  // version. The four leading bytes must all be 0, as setLayout writes them.
  Big<std::uint32_t> version = 1;
  if (bytes.size() > sizeof version) std::memcpy(static_cast<void*>(&version), bytes.data(), sizeof version);
  if (version != 0) return propertyNotAvailable;
  layout->assign(bytes.begin() + sizeof version, bytes.end());
  // Stored layouts are big-endian; this turns the copy into native order in place.
  return EndianAudioChannelLayout_BtoN(reinterpret_cast<AudioChannelLayout*>(layout->data()),
                                       static_cast<std::uint32_t>(layout->size()));
}

// Reads the format straight from the handle, so the description must have been checked before.
OSErr readCookie(SoundDescriptionHandle description, Bytes* cookie) {
  const OSType format = (*description)->format;
  // A 'wave' atom of these formats is not passed off as a cookie; copyExtensionsCarefully leaves
  // it out for the same formats.
  if (hasOnlyByteOrder(format)) return propertyNotAvailable;
  OwnedHandle settings;
  const OSErr error = GetSoundDescriptionExtension_priv(description, settings.out(), 'wave');
  if (error != noErr) return error;
  *cookie = contentsOf(settings);
  OwnedHandle stream;
  const bool isAAC = format == 'mp4a' || format == 'aac ';
  // For AAC the cookie is only the stream part inside the 'wave' atom. If that cannot be parsed,
  // the whole contents set above remain the answer.
  if (isAAC && ParseAACCodecSettings(settings, stream.out(), nullptr) == noErr) *cookie = contentsOf(stream);
  return cookie->empty() ? propertyNotAvailable : OSErr{noErr};
}

OSErr setLayout(SoundDescriptionHandle description, std::uint32_t size, const void* value) {
  Bytes extension(sizeof(std::uint32_t));  // version and flags
  // The conversion to big-endian works in place, and the caller's value must not change, so it is
  // done on a copy.
  Bytes layout(size);
  std::memcpy(layout.data(), value, size);
  const OSErr error =
      EndianAudioChannelLayout_NtoB(reinterpret_cast<AudioChannelLayout*>(layout.data()), size);
  if (error != noErr) return error;
  extension.insert(extension.end(), layout.begin(), layout.end());
  return AddSoundDescriptionExtensionFromBuffer(description, extension.data(),
                                                static_cast<std::uint32_t>(extension.size()), 'chan');
}

OSErr setCookie(SoundDescriptionHandle description, std::uint32_t size, const void* value) {
  const OSErr error = checkSoundDescription(description);
  if (error != noErr) return error;
  const OSType format = (*description)->format;
  if (format != 'mp4a' && format != 'aac ')
    return AddSoundDescriptionExtensionFromBuffer(description, value, size, 'wave');
  // AAC cookies are wrapped in a row of atoms, which readCookie takes apart again. The head is
  // copied as raw memory, so its members must follow each other without padding. 'aac ' is written
  // as 'mp4a' too.
  const struct {
    SoundAtomOf<OSType> format{'frma', 'mp4a'};
    SoundAtomOf<std::uint32_t> marker{'mp4a', 0};
    SoundAtomOf<std::uint32_t> stream{'esds', 0};  // version and flags; the cookie follows
  } head;
  // An atom of only a head, with type 0, closes the list.
  const SoundAtom end{sizeof end, 0};
  Bytes settings = bytesOf(head);
  // The head's 'esds' atom so far counts only itself, but has to include the cookie behind it. It
  // is the last member, so its size field lies at the head's length less its own: with atoms of 12
  // bytes and a cookie of 39, 51 is written at offset 24.
  const Big<std::uint32_t> streamSize = size + std::uint32_t{sizeof head.stream};
  std::memcpy(settings.data() + sizeof head - sizeof head.stream, &streamSize, sizeof streamSize);
  const auto* const cookie = static_cast<const std::uint8_t*>(value);
  settings.insert(settings.end(), cookie, cookie + size);
  const Bytes last = bytesOf(end);
  settings.insert(settings.end(), last.begin(), last.end());
  return AddSoundDescriptionExtensionFromBuffer(description, settings.data(),
                                                static_cast<std::uint32_t>(settings.size()), 'wave');
}

// --- Bit rate

struct Disposed {
  void operator()(AudioConverter* converter) const { AudioConverterDispose(converter); }
};

// Where the stream does not tell its bit rate, and packets vary, only a codec knows it.
OSErr askConverter(SoundDescriptionHandle description, const AudioStreamBasicDescription& format,
                   std::uint32_t* bitRate) {
  AudioStreamBasicDescription plain{};
  StreamBasicDescriptionSetCanonical(&plain, format.sampleRate, format.channelsPerFrame);
  AudioConverter* made = nullptr;
  // Tries to encode from plain samples to the format first, and to decode only if no such
  // converter can be made. Either can be asked for a bit rate.
  std::int32_t error = AudioConverterNew(&plain, &format, &made);
  const bool encodes = error == 0;
  if (!encodes) error = AudioConverterNew(&format, &plain, &made);
  if (error != 0) return static_cast<OSErr>(SonivarErrToHaldenErr(error));
  // Ownership begins only after success; from here each return disposes of the converter.
  const std::unique_ptr<AudioConverter, Disposed> converter(made);
  Bytes layout, cookie;
  if (readLayout(description, &layout) == noErr) {
    // The compressed side is the output when encoding and the input when decoding, so the property
    // differs. Layout and cookie are extras: if one is missing or refused, the question is still
    // asked.
    AudioConverterSetProperty(made, encodes ? 'ocl ' : 'icl ', static_cast<std::uint32_t>(layout.size()),
                              layout.data());
  }
  if (readCookie(description, &cookie) == noErr) {
    AudioConverterSetProperty(made, encodes ? 'cmgc' : 'dmgc', static_cast<std::uint32_t>(cookie.size()),
                              cookie.data());
  }
  std::uint32_t size = sizeof *bitRate;
  return AudioConverterGetProperty(made, 'brat', &size, bitRate) == 0 ? noErr : noBitRate;
}

OSErr readBitRate(SoundDescriptionHandle description, std::uint32_t* bitRate) {
  OwnedHandle extension;
  Big<std::uint32_t> stored{};
  // A stored rate comes before any calculation. An extension too short for the number is passed
  // over, not treated as an error.
  if (GetSoundDescriptionExtension_priv(description, extension.out(), 'brat') == noErr &&
      QRMemGetHandleSize(extension) >= Size{sizeof stored}) {
    std::memcpy(static_cast<void*>(&stored), *extension.operator Handle(), sizeof stored);
    *bitRate = stored;
    return noErr;
  }
  AudioStreamBasicDescription format;
  const OSErr error = readFormat(description, &format);
  if (error != noErr) return error;
  // With one of these at 0, nothing can be calculated, and a frame count of 0 would mean dividing
  // by it. The cookie is asked first, since that needs no converter.
  if (format.sampleRate == 0 || format.bytesPerPacket == 0 || format.framesPerPacket == 0) {
    Bytes stream;
    std::uint32_t size = sizeof *bitRate;
    const bool isTold = readCookie(description, &stream) == noErr &&
                        AudioFormatGetProperty('esbr', static_cast<std::uint32_t>(stream.size()),
                                               stream.data(), &size, bitRate) == 0;
    return isTold ? OSErr{noErr} : askConverter(description, format, bitRate);
  }
  // Bytes per second are cut to a whole number before being multiplied by 8, so the result is a
  // multiple of 8: 44100 Hz with 1024 frames and 100 bytes to a packet gives 4306.64, thus 34448
  // bits. The upper limit keeps the product within 32 bits.
  const double bytes = format.sampleRate / format.framesPerPacket * format.bytesPerPacket;
  *bitRate = static_cast<std::uint32_t>(std::clamp(bytes, 0.0, UINT32_MAX / 8.0)) * 8;
  return noErr;
}

// --- The table

enum class Reads { format, decodedFormat, bitRate, layout, cookie, text };

// A size of 0 means that it depends on the description. Where propertyIsReadable is missing, the
// info call adds it only when the value can be had for the description at hand. The get call does
// not look at the flags.
constexpr struct Property {
  OSType propertyClass, property, type;
  std::uint32_t size, flags;
  Reads reads;
} properties[] = {
    {'sdes', 'asbd', 'asbd', sizeof(AudioStreamBasicDescription), propertyIsReadable, Reads::format},
    {'sdes', 'bsd ', 'asbd', sizeof(AudioStreamBasicDescription), propertyIsReadable, Reads::decodedFormat},
    {'sdes', 'pbsd', 'asbd', sizeof(AudioStreamBasicDescription), propertyIsReadable, Reads::decodedFormat},
    {'sdes', 'prsd', 'asbd', sizeof(AudioStreamBasicDescription), propertyIsReadable, Reads::decodedFormat},
    {'sdes', 'brat', 'ui32', sizeof(std::uint32_t), propertyIsReadable, Reads::bitRate},
    {'sdes', 'clay', 'aclo', 0, propertyIsWritable, Reads::layout},
    {'sdes', 'kuki', 'opaq', 0, propertyIsWritable, Reads::cookie},
    {'sdes', 'sdtx', 'cfst', sizeof(MRStringRef), textFlags | propertyIsReadable, Reads::text},
    {'sdes', 'smtx', 'cfst', sizeof(MRStringRef), textFlags | propertyIsReadable, Reads::text},
    {'sdes', 'text', 'cfst', sizeof(MRStringRef), textFlags | propertyIsReadable, Reads::text},
    {'sdes', 'sgti', 'cfst', sizeof(MRStringRef), textFlags | propertyIsReadable, Reads::text},
    {'sdes', 'sgto', 'cfst', sizeof(MRStringRef), textFlags | propertyIsReadable, Reads::text},
    {'audi', 'fstr', 'cfst', sizeof(MRStringRef), textFlags | propertyIsReadable, Reads::text},
    {'audi', 'asum', 'cfst', sizeof(MRStringRef), textFlags | propertyIsReadable, Reads::text},
    {'audi', 'bstr', 'cfst', sizeof(MRStringRef), textFlags | propertyIsReadable, Reads::text},
    {'audi', 'rstr', 'cfst', sizeof(MRStringRef), textFlags | propertyIsReadable, Reads::text},
    {'audi', 'sstr', 'cfst', sizeof(MRStringRef), textFlags, Reads::text},
    {'audi', 'lstr', 'cfst', sizeof(MRStringRef), textFlags, Reads::text},
};

// The result points into the constant table and needs no release; NULL means that this pair of
// class and property is unknown.
const Property* findProperty(OSType propertyClass, OSType property) {
  const auto* const found = std::find_if(
      std::begin(properties), std::end(properties),
      [&](const Property& each) { return each.propertyClass == propertyClass && each.property == property; });
  return found == std::end(properties) ? nullptr : found;
}

OSErr readText(SoundDescriptionHandle description, OSType kind, Bytes* value) {
  SoundBasicProperties basic;
  OSErr error = getSoundDescriptionBasicProperties(description, &basic);
  MRStringRef text = nullptr;
  // The property itself serves as the kind of text, so one reader covers every text row of the
  // table.
  if (error == noErr) error = createTextualDescriptionFromBasicProperties(&basic, &text, kind, description);
  *value = bytesOf(text);
  return error;
}

// `wanted` matters only to the decoded formats. Some readers fill the value even on failure, so
// callers must look at the error first.
OSErr readValue(SoundDescriptionHandle description, const Property& property,
                const AudioStreamBasicDescription& wanted, Bytes* value) {
  OSErr error = noErr;
  AudioStreamBasicDescription format{};
  std::uint32_t bitRate = 0;
  switch (property.reads) {
    case Reads::format:
      error = readFormat(description, &format);
      *value = bytesOf(format);
      return error;
    case Reads::decodedFormat:
      error = readDecodedFormat(description, property.property, wanted, &format);
      *value = bytesOf(format);
      return error;
    case Reads::bitRate:
      error = readBitRate(description, &bitRate);
      *value = bytesOf(bitRate);
      return error;
    case Reads::layout:
      return readLayout(description, value);
    case Reads::cookie:
      return readCookie(description, value);
    case Reads::text:
      return readText(description, property.property, value);
  }
  return noSuchProperty;
}

}  // namespace

OSErr KMSoundDescriptionGetPropertyInfo(SoundDescriptionHandle description, OSType propertyClass,
                                        OSType property, OSType* type, std::uint32_t* size,
                                        std::uint32_t* flags) {
  return withoutExceptions([&]() -> OSErr {
    const OSErr error = checkSoundDescription(description);
    if (error != noErr) return error;
    const Property* const found = findProperty(propertyClass, property);
    if (!found) return noSuchProperty;
    std::uint32_t valueSize = found->size, valueFlags = found->flags;
    Bytes value;
    if (found->reads == Reads::layout || found->reads == Reads::cookie) {
      // The size is known only by reading the whole value. If that fails, the call still succeeds,
      // with size 0 and without the readable flag.
      if (readValue(description, *found, {}, &value) == noErr) {
        valueSize = static_cast<std::uint32_t>(value.size());
        valueFlags |= propertyIsReadable;
      }
    } else if (property == 'sstr') {
      // This text is offered only for uncompressed formats, and the one below only where a layout
      // can be read.
      if (isUncompressedSound((*description)->format)) valueFlags |= propertyIsReadable;
    } else if (property == 'lstr') {
      if (readLayout(description, &value) == noErr) valueFlags |= propertyIsReadable;
    }
    // Each result is optional; a caller passes NULL for what he does not need.
    if (type) *type = found->type;
    if (size) *size = valueSize;
    if (flags) *flags = valueFlags;
    return noErr;
  });
}

OSErr KMSoundDescriptionGetProperty(SoundDescriptionHandle description, OSType propertyClass, OSType property,
                                    std::uint32_t size, void* value, std::uint32_t* sizeUsed) {
  return withoutExceptions([&]() -> OSErr {
    if (!value) return paramErr;
    OSErr error = checkSoundDescription(description);
    if (error != noErr) return error;
    const Property* const found = findProperty(propertyClass, property);
    if (!found) return noSuchProperty;
    // Refuses a short buffer before any work. It also makes sure that the whole format for 'prsd'
    // can be read from the buffer below.
    if (size < found->size) return bufferTooSmall;
    AudioStreamBasicDescription wanted{};
    // For 'prsd' the buffer is input as well: the wish has to be taken out before the answer
    // overwrites it.
    if (property == 'prsd') std::memcpy(&wanted, value, sizeof wanted);
    Bytes bytes;
    error = readValue(description, *found, wanted, &bytes);
    if (error != noErr) return error;
    // Layout and cookie have size 0 in the table, so only now can their length be compared. When
    // they do not fit, neither the buffer nor sizeUsed is touched.
    if (size < bytes.size()) return bufferTooSmall;
    std::memcpy(value, bytes.data(), bytes.size());
    if (sizeUsed) *sizeUsed = static_cast<std::uint32_t>(bytes.size());
    return noErr;
  });
}

OSErr KMSoundDescriptionSetProperty(SoundDescriptionHandle description, OSType propertyClass, OSType property,
                                    std::uint32_t size, const void* value) {
  // An empty value is refused, so this call cannot be used to take a layout or cookie away.
  if (!description || !*description || size == 0 || !value) return paramErr;
  if (propertyClass != 'sdes') return badPropertyClass;
  return withoutExceptions([&]() -> OSErr {
    // Properties that can only be read get noSuchProperty here, even those in the table; only
    // 'asbd' is told apart as read-only.
    switch (property) {
      case 'asbd':
        return propertyIsReadOnly;
      case 'clay':
        return setLayout(description, size, value);
      case 'kuki':
        return setCookie(description, size, value);
      default:
        return noSuchProperty;
    }
  });
}
