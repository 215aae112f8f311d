// What a media lacks to be seen or heard: the files with its data, and software that reads its samples.
#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "handler.h"
#include "host/counting.h"
#include "host/errors.h"
#include "host/mirel/data.h"
#include "host/pixel_formats.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/error_numbers.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/loading.h"
#include "kinemo/media.h"
#include "kinemo/media_handlers.h"
#include "kinemo/sound_descriptions.h"
#include "kinemo/tracks.h"
#include "played_data.h"
#include "render.h"
#include "sound_packets.h"

namespace {

bool isThere(OSType type, OSType subtype) {
  const ComponentDescription wanted{type, subtype, 0, 0, componentIsMissingSoftware};
  return FindNextComponent(nullptr, &wanted) != nullptr;
}

bool readFormat(SoundDescriptionHandle sound, AudioStreamBasicDescription* format) {
  const auto read = [&](OSType property) {
    return KMSoundDescriptionGetProperty(sound, 'sdes', property, sizeof *format, format, nullptr) == noErr;
  };
  return read('pbsd') || read('asbd');
}

// A plug-in, where the library does not read the samples itself.
bool hasDecoder(SoundDescriptionHandle sound) {
  AudioStreamBasicDescription format{};
  return readFormat(sound, &format) && !AudioSamplesAreReadable(format) && isThere('adec', format.format);
}

// Which format has no decoder; 0 when the sound can be read.
OSType missingSoundFormat(SampleDescriptionHandle description) {
  AudioStreamBasicDescription format{};
  if (!readFormat(reinterpret_cast<SoundDescriptionHandle>(description), &format))
    return (*description)->format;
  return AudioSamplesAreReadable(format) || isThere('adec', format.format) ? OSType{0} : format.format;
}

// A type that no codec reads can be one that a transcoder turns into another, which its manufacturer names.
bool isTranscoded(OSType format) {
  const ComponentDescription transcoders{'imtc', format, 0, 0, 0};
  for (Component each = nullptr; (each = FindNextComponent(each, &transcoders)) != nullptr;) {
    ComponentDescription transcoder{};
    if (GetComponentInfo(each, &transcoder, nullptr) == noErr && isThere('imdc', transcoder.manufacturer))
      return true;
  }
  return false;
}

// The description can name other types whose codecs read such images too.
bool hasSubstitute(ImageDescriptionHandle image) {
  OwnedHandle name;
  for (std::int32_t i = 1; GetImageDescriptionExtension(image, name.out(), 'subs', i) == noErr; ++i) {
    Big<OSType> type{};
    if (QRMemGetHandleSize(name) < Size{sizeof type}) continue;
    std::memcpy(&type, *Handle{name}, sizeof type);
    if (isThere('imdc', type)) return true;
  }
  return false;
}

// The kind of a media that the generic handler keeps because its own is not installed; 0 when that is there, or
// nobody would see or hear the track.
OSType missingKind(const MediaHandler& handler) {
  OSType kind = 0;
  if (handler.kind->type != 'gnrc' || !handler.media ||
      GetMediaHandlerDescription(handler.media, &kind, nullptr, nullptr) != noErr || isThere('mhlr', kind)) {
    return 0;
  }
  const Track track = GetMediaTrack(handler.media);
  Fixed width = 0, height = 0;
  GetTrackDimensions(track, &width, &height);
  return (width != 0 && height != 0) || GetTrackVolume(track) != 0 ? kind : 0;
}

// What reads the samples of each description, or all of them, and is not installed.
std::vector<MissingComponent> missingSoftware(MediaHandler* handler) {
  std::vector<MissingComponent> missing;
  const OSType kind = handler->kind->type;
  if (const OSType unknown = missingKind(*handler)) missing.push_back({'mhlr', unknown, 0, 0, 0});
  if (kind != 'vide' && kind != 'soun') return missing;
  SampleDescriptionHandle copy = nullptr;
  for (std::int32_t i = 1;
       KMSampleTableCopySampleDescription(handler->samples().table(), i, nullptr, &copy) == noErr; ++i) {
    const OwnedHandle owned(reinterpret_cast<Handle>(copy));
    const OSType format = (*copy)->format, sound = kind == 'soun' ? missingSoundFormat(copy) : OSType{0};
    if (sound) missing.push_back({'adec', sound, 0, 0, 0});
    if (kind == 'vide' && format != 'raw ' && !isThere('imdc', format) && !isTranscoded(format) &&
        !hasSubstitute(reinterpret_cast<ImageDescriptionHandle>(copy)))
      missing.push_back({'imdc', format, 0, 0, 0});
  }
  return missing;
}

// Whether a codec of the type knows the layout of the frames: a type can stand for another one than the codec's.
bool accepts(Handle description, Handle data) {
  if (QRMemGetHandleSize(description) < Size{sizeof(ImageDescription)}) return false;
  const auto image = reinterpret_cast<ImageDescriptionHandle>(description);
  if (!isThere('imdc', (*image)->codec)) return true;  // others read them
  const HandleLock lock(data);
  const ComponentDescription wanted{'imdc', (*image)->codec, 0, 0, componentIsMissingSoftware};
  for (Component each = nullptr; (each = FindNextComponent(each, &wanted)) != nullptr;) {
    OwnedInstance codec;
    if (OpenAComponent(each, codec.out()) != noErr) continue;
    std::int32_t size = 0;
    const ComponentResult result =
        ImageCodecGetCompressedImageSize(codec, image, *data, QRMemGetHandleSize(data), nullptr, &size);
    if (result == noErr || notImplemented(result)) return true;
  }
  return false;
}

// Asks the decoder of each description until it accepts. One that is there for a format need not take all forms of it.
bool decodersAccept(MediaHandler* handler) {
  SampleDescriptionHandle copy = nullptr;
  for (std::int32_t i = 1;
       KMSampleTableCopySampleDescription(handler->samples().table(), i, nullptr, &copy) == noErr; ++i) {
    const OwnedHandle owned(reinterpret_cast<Handle>(copy));
    const auto sound = reinterpret_cast<SoundDescriptionHandle>(copy);
    if (handler->accepted.contains(i) || !hasDecoder(sound)) continue;
    if (!SoundPackets::open(*handler, i, sound)) return false;
    handler->accepted.insert(i);
  }
  return true;
}

// Asks about the first frame of each description, as soon as it is there, until a codec accepts it.
bool codecsAccept(MediaHandler* handler) {
  if (handler->kind->type == 'soun') return decodersAccept(handler);
  if (handler->kind->type != 'vide') return true;
  std::int32_t last = 0;
  for (const KMSampleTableEntry& entry : handler->samples().entries()) {
    // An empty frame says nothing: it looks like the one before.
    if (entry.dataSize == 0 || std::exchange(last, entry.descriptionID) == entry.descriptionID ||
        handler->accepted.contains(last))
      continue;
    OwnedHandle description, data;
    if (handler->data().hasBegun(handler->samples().dataRefOf(last)) != noErr ||
        readSample(handler, entry.firstSampleNum, description.out(), data.out(), false) != noErr)
      continue;
    if (!accepts(description, data)) return false;
    handler->accepted.insert(last);
  }
  return true;
}

// Whether no sample of the description begins with nothing but zeros, as black pixels and silence do.
bool beginsWithSomething(MediaHandler* handler, std::int32_t id) {
  SampleDescriptionHandle copy = nullptr;
  if (KMSampleTableCopySampleDescription(handler->samples().table(), id, nullptr, &copy) != noErr)
    return false;
  const OwnedHandle owned(reinterpret_cast<Handle>(copy));
  const OSType format = (*copy)->format;
  if (handler->kind->type == 'vide')
    return format != 'raw ' && (!findPixelFormat(format) || isVideoFormat(format));
  AudioStreamBasicDescription sound{};
  return handler->kind->type == 'soun' &&
         readFormat(reinterpret_cast<SoundDescriptionHandle>(copy), &sound) && sound.bytesPerPacket == 0;
}

// When a film is saved that was cut off, zeros keep the place of what it lacks. Perhaps nobody plays that.
bool endsWithNothing(MediaHandler* handler, std::int16_t index) {
  const KMSampleTableEntry last = handler->samples().lastRunIn(index);
  constexpr std::uint32_t enough = 16;
  const std::uint32_t size = last.dataSize / std::max(last.numberOfSamples, 1u);
  const std::int64_t place = last.dataOffset + last.dataSize - size;
  char first[enough];
  return size >= enough && beginsWithSomething(handler, last.descriptionID) &&
         handler->data().availability(index, place, enough) == noErr &&
         handler->data().read(index, place, first, enough) == noErr &&
         std::ranges::all_of(first, [](char byte) { return byte == 0; }) &&
         place < handler->data().endOfPlayed(index);
}

// Why the film can't have its data: a server does not have it, a file may not be read, is one more than may be open, is
// still being copied, or was not copied to its end.
OSErr problemOfData(MediaHandler* handler, const std::vector<bool>& played) {
  MediaData& data = handler->data();
  for (const std::int16_t i : upTo(data.count())) {
    const std::int64_t end = handler->samples().endOfData(i);
    OSType type = 0;
    // A file may be yet to be made.
    if (!played[static_cast<std::size_t>(i) - 1] || data.get(i, nullptr, &type, nullptr) != noErr ||
        (end <= 0 && type != 'url '))
      continue;
    const OSErr error = data.hasBegun(i);
    if (error != noErr && error != dataStillArriving) return error;
    const bool isCutShort = end > 0 && data.endsBefore(i, end);
    if (isCutShort ? data.endsBefore(i, data.endOfPlayed(i)) : end > 0 && endsWithNothing(handler, i))
      return data.hasNoName(i) ? unresolvedDataRef : eofErr;
  }
  return noErr;
}

OSErr getStatus(MediaHandler* handler, std::int32_t* status) {
  const Display& display = handler->display;
  // Data can have come back since, or be played no longer.
  const bool isOver =
      display.mayHaveCodecNow() || display.error == unresolvedDataRef || display.error == eofErr;
  OSErr problem = isOver ? OSErr{noErr} : display.error;
  const std::vector<bool> played = playedData(handler);
  if (findPlayedData(handler) != FoundData::all) {
    problem = unresolvedDataRef;
  } else if (!missingSoftware(handler).empty() || !codecsAccept(handler)) {
    problem = noCodec;
  } else if (problem == noErr) {
    problem = problemOfData(handler, played);
    if (problem == noErr && handler->samples().lackSome()) problem = badMovieAtom;
  }
  store(status, problem);
  return noErr;
}

// A machine plays with ease whatever it has a decoder for.
OSErr getPlayBackAbility(MediaHandler* handler, Fixed* ability) {
  constexpr Fixed withEase = 0x20000;
  store(ability, missingSoftware(handler).empty() ? withEase : 0);
  return noErr;
}

constexpr ComponentOperation missingCalls[] = {
    {MediaGetPlayBackAbilitySelector, receiveCall<getPlayBackAbility>},
    {MediaGetStatusSelector, receiveCall<getStatus>},
    {KMGetComponentPropertySelector, receiveCall<getMissingComponents>},
};

}  // namespace

OSErr getMissingComponents(MediaHandler* handler, OSType propertyClass, OSType property, std::uint32_t size,
                           void* value, std::uint32_t* used) {
  if (propertyClass != 'kmim' || property != 'miss') return noSuchProperty;
  if (!value) return paramErr;
  if (size < sizeof(MRDataRef)) return bufferTooSmall;
  const std::vector<MissingComponent> missing = missingSoftware(handler);
  if (missing.empty()) return propertyNotAvailable;
  const MRDataRef data =
      MRDataCreate(nullptr, missing.data(), static_cast<MRIndex>(missing.size() * sizeof missing[0]));
  if (!data) return memFullErr;
  std::memcpy(value, &data, sizeof data);
  store(used, sizeof data);
  return noErr;
}

bool isHeard(MediaHandler* handler) {
  SampleDescriptionHandle copy = nullptr;
  std::int32_t i = 1;
  for (; KMSampleTableCopySampleDescription(handler->samples().table(), i, nullptr, &copy) == noErr; ++i) {
    const OwnedHandle owned(reinterpret_cast<Handle>(copy));
    if (missingSoundFormat(copy) == 0) return true;
  }
  return i == 1;  // its samples have yet to come
}

constinit const Operations missingOperations = missingCalls;
