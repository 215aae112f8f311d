// Converting between everything that tells about a sound format.
#include <cstring>

#include "host/errors.h"
#include "host/memory.h"
#include "output/sound_descriptions.h"

namespace {

// Turns one form of a sound format into another, with a four-character kind choosing each end. A
// description is checked first and then gives a copy, a cookie, a layout or its basic properties;
// a stream format is turned into basic properties too, unless a stream format is also wanted.
// convertProperties makes the remaining outputs from those properties. Results go out as bytes
// through an untyped pointer, whose room is compared with sizeOfKind before any conversion starts.
bool isText(OSType kind) { return kind == 'sdtx' || kind == 'smtx' || kind == 'sgti' || kind == 'sgto'; }
bool isDescription(OSType kind) {
  return kind == 'sdny' || kind == 'sdlo' || kind == 'sdv1' || kind == 'sdv2';
}

// 0 for a kind that is no output.
std::uint32_t sizeOfKind(OSType kind) {
  if (kind == 'asbd') return sizeof(AudioStreamBasicDescription);
  if (kind == 'qsbp') return sizeof(SoundBasicProperties);
  if (isDescription(kind) || kind == 'mgck' || kind == 'chan') return sizeof(Handle);
  return isText(kind) ? sizeof(MRStringRef) : 0;
}

template <typename T>
T read(const void* from) {
  // The bytes are copied instead of casting the pointer, since an untyped input need not be
  // aligned for T.
  T value;
  std::memcpy(static_cast<void*>(&value), from, sizeof value);
  return value;
}
template <typename T>
OSErr write(void* to, const T& value) {
  std::memcpy(to, &value, sizeof value);
  return noErr;
}
// For what is made by a call: the output is NULL when that fails.
template <typename T, typename Make>
OSErr writeMade(void* to, Make make) {
  // Starting from NULL matters: a call that fails without touching its result still leaves NULL in
  // the output.
  T made = nullptr;
  const OSErr error = make(&made);
  write(to, made);
  return error;
}

// 'sdlo' and 'sdv1' both ask for version 1 and differ only in the last argument; 'sdny' and 'sdv2'
// ask for 2.
OSErr build(const SoundBasicProperties& properties, OSType kind, SoundDescriptionHandle* made) {
  const bool isLow = kind == 'sdlo' || kind == 'sdv1';
  return createSoundDescriptionFromBasicProperties(&properties, made, isLow ? 1 : 2, kind == 'sdv1');
}

// The description is the one that the properties come from, or NULL.
OSErr convertProperties(const SoundBasicProperties& properties, void* output, OSType kind,
                        SoundDescriptionHandle description) {
  if (kind == 'qsbp') return write(output, properties);
  if (kind == 'asbd') {
    AudioStreamBasicDescription format;
    SoundBasicPropertiesToStreamBasicDescription(&properties, &format);
    return write(output, format);
  }
  if (isText(kind)) {
    return writeMade<MRStringRef>(output, [&](MRStringRef* text) {
      return createTextualDescriptionFromBasicProperties(&properties, text, kind, description);
    });
  }
  // 'mgck' and 'chan' end here when the input was no description, because basic properties carry
  // neither. The output is then left as it was.
  if (!isDescription(kind)) return paramErr;
  return writeMade<SoundDescriptionHandle>(
      output, [&](SoundDescriptionHandle* made) { return build(properties, kind, made); });
}

// A description that has the wanted version already is copied as it is.
bool isAsWanted(SoundDescriptionHandle description, OSType kind) {
  // The wanted size is cast to signed, so that a negative size field counts as too small and not
  // as huge.
  const auto isWhole = [&](std::int16_t version, std::size_t size) {
    return (*description)->version == version && (*description)->size >= static_cast<std::int32_t>(size);
  };
  // Any version will do for 'sdny', so a description converted to it is copied and never rebuilt.
  if (kind == 'sdny') return true;
  if (kind == 'sdv2') return isWhole(2, sizeof(SoundDescriptionV2));
  // The size is tested first, so samplesPerPacket is read only where the description has it. A
  // version 1 with 0 there is rebuilt from its properties.
  return isWhole(1, sizeof(SoundDescriptionV1)) &&
         static_cast<const SoundDescriptionV1*>(*description)->samplesPerPacket != 0;
}

OSErr convertVersion(SoundDescriptionHandle from, OSType kind, SoundDescriptionHandle* to) {
  if (isAsWanted(from, kind)) {
    auto copy = reinterpret_cast<Handle>(from);
    // The call puts the new handle in place of the one it is given. The local variable takes that
    // change, and the caller's description stays the source.
    const OSErr error = QRMemHandToHand(&copy);
    if (error == noErr) *to = reinterpret_cast<SoundDescriptionHandle>(copy);
    return error;
  }
  SoundBasicProperties properties;
  OSErr error = getSoundDescriptionBasicProperties(from, &properties);
  if (error == noErr) error = build(properties, kind, to);
  if (error == noErr) error = copyExtensionsCarefully(from, *to);
  // A description that lacks its extensions must not get out: writeMade stores whatever is in the
  // result, even after an error.
  if (error != noErr && *to) {
    QRMemDisposeHandle(reinterpret_cast<Handle>(*to));
    *to = nullptr;
  }
  return error;
}

// This may change the caller's own description: the version is reset before the branches below
// look at it.
OSErr convertDescription(SoundDescriptionHandle description, void* output, OSType kind) {
  OSErr error = checkSoundDescription(description);
  if (error != noErr) return error;
  // Some programs set the version without adding its fields.
  if ((*description)->size == std::int32_t{sizeof(SoundDescription)}) (*description)->version = 0;
  if (isDescription(kind)) {
    return writeMade<SoundDescriptionHandle>(
        output, [&](SoundDescriptionHandle* made) { return convertVersion(description, kind, made); });
  }
  if (kind == 'mgck') {
    return writeMade<Handle>(
        output, [&](Handle* cookie) { return GetSoundDescriptionMagicCookie(description, cookie); });
  }
  // Here the output is also an input: it already holds the handle to be filled, and the slot
  // itself is not written.
  if (kind == 'chan') return GetSoundDescriptionChannelLayout(description, read<Handle>(output));
  SoundBasicProperties properties;
  error = getSoundDescriptionBasicProperties(description, &properties);
  return error == noErr ? convertProperties(properties, output, kind, description) : error;
}

// The kind that a client's name for a version stands for; 0 for none.
OSType kindOfVersion(OSType version) {
  switch (version) {
    case 'mvlo':
      return 'sdlo';
    case 'mvny':
      return 'sdny';
    case 'mvv1':
      return 'sdv1';
    case 'mvv2':
      return 'sdv2';
    default:
      return 0;
  }
}

}  // namespace

OSErr KMConvertSoundDescription_priv(const void* input, void* output, OSType inputKind, OSType outputKind,
                                     std::uint32_t inputSize, std::uint32_t* outputSize) {
  if (!input || !outputSize) return paramErr;
  const std::uint32_t needed = sizeOfKind(outputKind), room = *outputSize;
  // The needed size is stored before the output is looked at, so a caller can learn it with a NULL
  // output, although the result is still paramErr. With 8-byte handles, a room of 4 for 'sdv2'
  // comes back as 8.
  if (needed == 0) return paramErr;
  *outputSize = needed;
  if (!output || room < needed) return paramErr;
  if (isDescription(inputKind)) {
    // The input points to a variable holding the handle; it is not the handle itself.
    if (inputSize < sizeof(SoundDescriptionHandle)) return paramErr;
    return convertDescription(read<SoundDescriptionHandle>(input), output, outputKind);
  }
  // A 'qsbp' input that is too short falls through and is refused below for not being 'asbd'.
  if (inputKind == 'qsbp' && inputSize >= sizeof(SoundBasicProperties)) {
    return convertProperties(read<SoundBasicProperties>(input), output, outputKind, nullptr);
  }
  if (inputKind != 'asbd' || inputSize < sizeof(AudioStreamBasicDescription)) return paramErr;
  const auto format = read<AudioStreamBasicDescription>(input);
  // Copied directly, so that no field is changed by a detour through the basic properties.
  if (outputKind == 'asbd') return write(output, format);
  SoundBasicProperties properties;
  StreamBasicDescriptionToSoundBasicProperties(&format, &properties);
  return convertProperties(properties, output, outputKind, nullptr);
}

OSErr KMSoundDescriptionCreate(const AudioStreamBasicDescription* format, const AudioChannelLayout* layout,
                               std::uint32_t layoutSize, const void* magicCookie,
                               std::uint32_t magicCookieSize, OSType version,
                               SoundDescriptionHandle* description) {
  return withoutExceptions([&]() -> OSErr {
    if (!description) return paramErr;
    *description = nullptr;
    const OSType kind = kindOfVersion(version);
    if (kind == 0) return paramErr;
    SoundDescriptionHandle made = nullptr;
    std::uint32_t size = sizeof made;
    // A NULL format needs no test of its own: the conversion refuses NULL input, and sizeof does
    // not evaluate its operand.
    OSErr error = KMConvertSoundDescription_priv(format, &made, 'asbd', kind, sizeof *format, &size);
    if (error == noErr && magicCookie && magicCookieSize > 0)
      error = KMSoundDescriptionSetProperty(made, 'sdes', 'kuki', magicCookieSize, magicCookie);
    if (error == noErr && layout && layoutSize > 0)
      error = KMSoundDescriptionSetProperty(made, 'sdes', 'clay', layoutSize, layout);
    // The result is handed out only after every step has succeeded, so the caller gets either NULL
    // or a complete description.
    if (error == noErr) {
      *description = made;
    } else if (made) {
      QRMemDisposeHandle(reinterpret_cast<Handle>(made));
    }
    return error;
  });
}

OSErr KMSoundDescriptionConvert(OSType fromVersion, SoundDescriptionHandle from, OSType toVersion,
                                SoundDescriptionHandle* to) {
  return withoutExceptions([&]() -> OSErr {
    // The source version only has to be a known name. What the description really is gets read
    // from its own fields later.
    const OSType fromKind = kindOfVersion(fromVersion), toKind = kindOfVersion(toVersion);
    if (fromKind == 0 || toKind == 0) return paramErr;
    std::uint32_t size = sizeof *to;
    return KMConvertSoundDescription_priv(&from, to, fromKind, toKind, sizeof from, &size);
  });
}
