/*
 * Answers single questions about sound, such as its sample rate or channel count, for a media or
 * for a sound description. Whichever is given is first turned into a version 2 description, and
 * the answer is read from that. For a media, the format that the handler reports replaces the
 * stored one when the two differ in rate, format or channels. The temporary description belongs to
 * a NewDescription and goes away with it.
 */
#include "output/audio_info.h"

#include <cstring>
#include <vector>

#include "foundation/movies_error.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/memory.h"
#include "kinemo/calls/standard.h"
#include "kinemo/own_plug_ins/sound_media.h"
#include "kinemo/properties.h"
#include "movie/media_samples.h"
#include "movie/records.h"
#include "output/sound_descriptions.h"

namespace {

constexpr OSErr nothingToTellAbout = -9402;

// A description that the caller disposes of.
class NewDescription {
 public:
  // Lends the handle; NewDescription still owns it.
  operator SoundDescriptionHandle() const {
    return reinterpret_cast<SoundDescriptionHandle>(handle_.operator Handle());
  }
  SoundDescriptionHandle* out() { return reinterpret_cast<SoundDescriptionHandle*>(handle_.out()); }

 private:
  OwnedHandle handle_;
};

// The bytes of a property, as far as it is there to be read.
template <typename Inform, typename Read>
std::vector<char> readBytes(Inform inform, Read read) {
  // Empty bytes stand for a property that is missing, unreadable or of size 0, and for a failed
  // read.
  std::uint32_t size = 0, flags = 0;
  if (inform(&size, &flags) != noErr || !(flags & propertyIsReadable)) return {};
  std::vector<char> bytes(size);
  // A failed read may leave part of the value behind, so nothing of it is kept.
  if (size > 0 && read(size, bytes.data()) != noErr) bytes.clear();
  return bytes;
}

// Looks at three fields only: 22050 Hz against 44100 Hz counts, a different bitsPerChannel alone
// does not.
bool isOther(const AudioStreamBasicDescription& a, const AudioStreamBasicDescription& b) {
  return a.sampleRate != b.sampleRate || a.format != b.format || a.channelsPerFrame != b.channelsPerFrame;
}

// The media's handler may make something else of the sound than the description says.
OSErr describeDecoded(ComponentInstance handler, const AudioStreamBasicDescription& format,
                      SoundDescriptionHandle stored, NewDescription* description) {
  // The layout comes from the handler and the cookie from the stored description. Either may come
  // back empty and is then passed on with size 0.
  const std::vector<char> layout = readBytes(
      [&](auto* size, auto* flags) {
        return KMGetComponentPropertyInfo(handler, 'audi', soundLayout, nullptr, size, flags);
      },
      [&](std::uint32_t size, void* value) {
        return KMGetComponentProperty(handler, 'audi', soundLayout, size, value, nullptr);
      });
  const std::vector<char> cookie = readBytes(
      [&](auto* size, auto* flags) {
        return KMSoundDescriptionGetPropertyInfo(stored, 'sdes', 'kuki', nullptr, size, flags);
      },
      [&](std::uint32_t size, void* value) {
        return KMSoundDescriptionGetProperty(stored, 'sdes', 'kuki', size, value, nullptr);
      });
  const OSErr error =
      KMSoundDescriptionCreate(&format, reinterpret_cast<const AudioChannelLayout*>(layout.data()),
                               static_cast<std::uint32_t>(layout.size()), cookie.data(),
                               static_cast<std::uint32_t>(cookie.size()), 'mvv2', description->out());
  if (error != noErr) return error;
  SoundDescription& made = **SoundDescriptionHandle(*description);
  // Apart from 'lpcm', the format code is that of the decoded sound, whatever the call above put
  // there.
  if (made.format != 'lpcm') made.format = format.format;
  return noErr;
}

OSErr describeMedia(Media media, NewDescription* description) {
  const OwnedHandle stored(QRMemNewHandle(0));
  if (!stored) return memFullErr;
  const MoviesErrorScope steps;
  dropError("the scope has it", GetMediaSampleDescription_priv(
                                    media, 1, reinterpret_cast<SampleDescriptionHandle>(Handle(stored))));
  if (const OSErr error = steps.error()) return error;
  const auto sound = reinterpret_cast<SoundDescriptionHandle>(Handle(stored));
  AudioStreamBasicDescription decoded{}, own{};
  ComponentInstance const handler = (*media)->handler;
  // All three must hold. If the handler or the description cannot tell its format, the stored
  // description is simply converted.
  if (KMGetComponentProperty(handler, 'audi', soundFormat, sizeof decoded, &decoded, nullptr) == noErr &&
      KMSoundDescriptionGetProperty(sound, 'sdes', 'asbd', sizeof own, &own, nullptr) == noErr &&
      isOther(decoded, own)) {
    return describeDecoded(handler, decoded, sound, description);
  }
  return KMSoundDescriptionConvert('mvny', sound, 'mvv2', description->out());
}

template <typename T>
OSErr answer(const T& fact, void* value, std::uint32_t* size) {
  // `value` must have room for the whole of `fact`; `size` only reports the length and is not
  // read.
  std::memcpy(value, &fact, sizeof fact);
  if (size) *size = sizeof fact;
  return noErr;
}

}  // namespace

OSErr KMInternalGetAudioInfo_priv(Media media, SoundDescriptionHandle description, OSType question,
                                  void* value, std::uint32_t* size) {
  // Exactly one of media and description has to be given: neither gives nothingToTellAbout, both
  // give paramErr.
  if (!media && !description) return nothingToTellAbout;
  if ((media && description) || !value) return paramErr;
  NewDescription made;
  // Both ways end in 'mvv2', which the cast to SoundDescriptionV2 below depends on.
  const OSErr error = media ? describeMedia(media, &made)
                            : KMSoundDescriptionConvert('mvny', description, 'mvv2', made.out());
  if (error != noErr) return error;
  const auto& facts = *static_cast<const SoundDescriptionV2*>(*SoundDescriptionHandle(made));
  switch (question) {
    case 'frmt':
      // This question is passed on under another name, 'fstr', while the other texts keep theirs.
      return KMSoundDescriptionGetProperty(made, 'audi', 'fstr', sizeof(MRStringRef), value, size);
    case 'asum':
    case 'lstr':
    case 'rstr':
    case 'sstr':
      return KMSoundDescriptionGetProperty(made, 'audi', question, sizeof(MRStringRef), value, size);
    case 'srat':
      return answer(facts.exactSampleRate.value(), value, size);
    case 'ccnt':
      return answer(facts.exactChannelCount.value(), value, size);
    case 'ssiz':
      return answer(facts.bitsPerChannel.value(), value, size);
    case 'b/pk':
      return answer(facts.bytesPerPacket.value(), value, size);
    case 'f/pk':
      return answer(facts.framesPerPacket.value(), value, size);
    default:
      return noErr;
  }
}
