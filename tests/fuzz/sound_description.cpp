// A sound description from a file. Whatever it holds, nothing reads or writes past it, and one that is made
// of it can be read again.
#include "kinemo/sound_descriptions.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "host/memory.h"
#include "host/mirel/owned.h"
#include "kinemo/errors.h"
#include "kinemo/library.h"
#include "kinemo/properties.h"

namespace {

Handle handleOf(SoundDescriptionHandle description) { return reinterpret_cast<Handle>(description); }

void readAll(SoundDescriptionHandle description) {
  for (OSType property : {'asbd', 'bsd ', 'pbsd', 'prsd', 'brat', 'clay', 'kuki', 'smtx', 'sdtx'}) {
    std::uint32_t size = 0, flags = 0;
    // A property without info ends the whole reading, while one whose value cannot be fetched is
    // only passed over.
    if (KMSoundDescriptionGetPropertyInfo(description, 'sdes', property, nullptr, &size, &flags) != noErr)
      return;
    // The extra byte gives the call a real address even when the size is 0. The call is still told
    // the size without it.
    std::vector<char> value(size + 1);
    const OSErr error =
        KMSoundDescriptionGetProperty(description, 'sdes', property, size, value.data(), nullptr);
    // A retained property holds a reference that now belongs to the caller. It is copied out of
    // the bytes and released, or each input would leak it.
    if (error != noErr || !(flags & propertyIsRetained)) continue;
    MRTypeRef text = nullptr;
    std::copy_n(value.data(), sizeof text, reinterpret_cast<char*>(&text));
    MRRelease(text);
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // Entered once, with the first input, and the result is kept for the later ones.
  static const OSErr entered = EnterMovies();
  if (entered != noErr) std::abort();
  OwnedHandle handle;
  if (QRMemPtrToHand(data, handle.out(), static_cast<Size>(size)) != noErr) return 0;
  const auto description = reinterpret_cast<SoundDescriptionHandle>(Handle(handle));
  // Too short for the fixed fields, some of which are read directly below, so it is only asked for
  // its properties and neither converted nor changed.
  if (size < sizeof(SoundDescription)) {
    readAll(description);
    return 0;
  }
  readAll(description);
  for (OSType version : {'mvlo', 'mvny', 'mvv1', 'mvv2'}) {
    SoundDescriptionHandle made = nullptr;
    // A description that cannot be converted is fine. One that was made must be readable.
    if (KMSoundDescriptionConvert('mvny', description, version, &made) != noErr) continue;
    const OwnedHandle owned(handleOf(made));
    readAll(made);
    AudioStreamBasicDescription format;
    if (version == 'mvv2' &&
        KMSoundDescriptionGetProperty(made, 'sdes', 'asbd', sizeof format, &format, nullptr) != noErr) {
      // Only the settings of MPEG-4 sound can be so wrong that nobody notices before.
      if ((*made)->format != 'mp4a') std::abort();
    }
  }
  // The changes come after the conversions, which therefore see the description as it came. Their
  // results are ignored, and the last reading goes over whatever they left.
  const AudioChannelLayout stereo{audioLayoutStereo, 0, 0};
  KMSoundDescriptionSetProperty(description, 'sdes', 'clay', sizeof stereo, &stereo);
  KMSoundDescriptionSetProperty(description, 'sdes', 'kuki', 4, "cook");
  RemoveSoundDescriptionExtension(description, 'wave');
  readAll(description);
  return 0;
}
