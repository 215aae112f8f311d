// What the extensions 'wave' and 'chan' hold.
#include <cstring>
#include <vector>

#include "host/errors.h"
#include "host/memory.h"
#include "kinemo/audio_formats.h"
#include "output/sound_descriptions.h"
#include "output/sound_descriptions/settings_atoms.h"
#include "output/stream_formats.h"

namespace {

OSErr hostError(std::int32_t code) { return static_cast<OSErr>(SonivarErrToHaldenErr(code)); }

}  // namespace

// 'twos' and 'sowt' are not among them, because their names already tell the order.
bool hasOnlyByteOrder(OSType format) {
  return format == 'in24' || format == 'in32' || format == 'fl32' || format == 'fl64';
}

OSErr GetSoundDescriptionMagicCookie(SoundDescriptionHandle description, Handle* cookie) {
  if (!cookie) return paramErr;
  *cookie = nullptr;
  if (!description || !*description) return paramErr;
  OwnedHandle settings;
  const OSType format = (*description)->format;
  // Settings that only hold a byte order are treated as absent, so that they don't reach a codec
  // as its cookie.
  const OSErr error = hasOnlyByteOrder(format)
                          ? noSoundExtension
                          : GetSoundDescriptionExtension_priv(description, settings.out(), 'wave');
  if (error == noSoundExtension) {
    *cookie = QRMemNewHandle(0);
    // An empty handle means that there is nothing to know, and the caller has to dispose of it
    // like any other.
    return *cookie ? noErr : memFullErr;
  }
  if (error != noErr) return error;
  // For AAC the cookie is just the descriptor inside the settings, and stays NULL with noErr if
  // they have none.
  if (format == 'mp4a' || format == 'aac ') return ParseAACCodecSettings(settings, cookie, nullptr);
  *cookie = settings.release();
  return noErr;
}

OSErr ParseAACCodecSettings(Handle settings, Handle* descriptor, std::uint32_t* sourceQuality) {
  if (descriptor) *descriptor = nullptr;
  OwnedHandle found;
  OSErr error = noErr;
  forEachSetting(settings, [&](OSType type, std::span<const char> contents) {
    // Settings of another format are refused, and the walk ends at the first error.
    if (type == 'frma' && settingValue<OSType>(contents) != 'mp4a') {
      error = paramErr;
    } else if (type == 'srcq' && sourceQuality && contents.size() == sizeof(std::uint32_t)) {
      *sourceQuality = settingValue<std::uint32_t>(contents);
    } else if (type == 'esds' && descriptor && !found && contents.size() > sizeof(std::uint32_t)) {
      // The contents of 'esds' start with 4 bytes of version and flags that are not part of the
      // descriptor: 43 bytes leave 39. Contents of 4 bytes or fewer count as no descriptor, and
      // the first usable one wins.
      const std::span<const char> stream = contents.subspan(sizeof(std::uint32_t));
      error = QRMemPtrToHand(stream.data(), found.out(), static_cast<Size>(stream.size()));
    }
    return error == noErr;
  });
  // The descriptor is handed over only on success. After an error `found` frees it, though the
  // source quality may have been written by then.
  if (error == noErr && descriptor) *descriptor = found.release();
  return error;
}

OSErr GetSoundDescriptionChannelLayout(SoundDescriptionHandle description, Handle layout) {
  if (!description || !*description || !layout) return paramErr;
  OwnedHandle extension;
  OSErr error = GetSoundDescriptionExtension_priv(description, extension.out(), 'chan');
  if (error != noErr) return error;
  constexpr Size versionSize = 4;
  // The layout follows a version of 4 bytes; an extension shorter than that gives a negative size.
  const Size size = QRMemGetHandleSize(extension) - versionSize;
  if (size < 0) return badSoundExtension;
  // Elements of the layout's own type give the bytes the right alignment. The extra one covers a
  // remainder, and leaves room even for a size of 0.
  std::vector<AudioChannelLayout> room(static_cast<std::size_t>(size) / sizeof(AudioChannelLayout) + 1);
  std::memcpy(static_cast<void*>(room.data()), *extension.operator Handle() + versionSize,
              static_cast<std::size_t>(size));
  // The bytes are turned to the host's order in this copy, so the caller's handle is not touched
  // if the layout proves bad.
  error = EndianAudioChannelLayout_BtoN(room.data(), static_cast<std::uint32_t>(size));
  return error == noErr ? QRMemPtrToXHand(room.data(), layout, size) : error;
}

OSErr GetMP4ASBDfromESDS_priv(std::uint32_t size, const void* descriptor,
                              AudioStreamBasicDescription* format) {
  if (!descriptor || !format) return paramErr;
  // Filled apart from `format`, which keeps its old contents if the descriptor can't be read.
  AudioStreamBasicDescription found{};
  std::uint32_t valueSize = sizeof found;
  std::int32_t error = AudioFormatGetProperty('essd', size, descriptor, &valueSize, &found);
  if (error != 0) return hostError(error);
  *format = found;
  if (found.format != 'aac ') return noErr;
  // The flags are the kind of MPEG-4 sound. Some kinds have formats of their own.
  AudioFormatInfo info{{}, descriptor, size};
  // Flags of 29, for instance, make the question below one about 'aacp'. Kinds that are not listed
  // keep the answer already found.
  switch (found.formatFlags) {
    case 5:
      info.description.format = 'aach';
      break;
    case 23:
      info.description.format = 'aacl';
      break;
    case 29:
      info.description.format = 'aacp';
      break;
    case 30:
      info.description.format = 'aacs';
      break;
    default:
      return noErr;
  }
  std::uint32_t listSize = 0;
  error = AudioFormatGetPropertyInfo('flst', sizeof info, &info, &listSize);
  // If the size could not be had, the list is not fetched, and the first error is the one
  // returned.
  std::vector<AudioFormatListItem> list(listSize / sizeof(AudioFormatListItem));
  if (error == 0) error = AudioFormatGetProperty('flst', sizeof info, &info, &listSize, list.data());
  // The last entry replaces the plain 'aac ' answer; an empty list leaves that in place.
  if (error == 0 && !list.empty()) *format = list.back().description;
  return hostError(error);
}
