// Finding and opening codecs.
#include "imagecodec/codec_lookup.h"

#include <algorithm>

#include "host/handle_contents.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/extensions.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/codec_abilities.h"

namespace {

// Read as a signed number, NULL and negative values are requests such as bestSpeedCodec, not
// components.
bool isSpecial(Component codec) { return Word(codec).to<std::intptr_t>() <= 0; }

// Whether the second codec is the better one.
bool isBetter(Component which, bool isCompressor, const CodecInfo& best, const CodecInfo& other) {
  // The lower number wins here, and of equal ones the later codec, because of the <=. The other
  // two comparisons keep the earlier codec on a tie.
  if (which == bestSpeedCodec) {
    return isCompressor ? other.compressionSpeed <= best.compressionSpeed
                        : other.decompressionSpeed <= best.decompressionSpeed;
  }
  if (which == bestFidelityCodec) {
    return isCompressor ? other.compressionAccuracy > best.compressionAccuracy
                        : other.decompressionAccuracy > best.decompressionAccuracy;
  }
  return other.compressionLevel > best.compressionLevel;
}

}  // namespace

Component FindNextCodecComponent(Component previous, OSType codecType, bool isCompressor, CodecFlags flags) {
  // A type of 0 matches every type, which the list of compressor names relies on. Flags are
  // compared only where the mask has bits: installedCodecs passes components whose
  // componentIsMissingSoftware bit is clear.
  const ComponentDescription wanted{isCompressor ? OSType{'imco'} : OSType{'imdc'}, codecType, 0, flags.flags,
                                    flags.mask};
  return FindNextComponent(previous, &wanted);
}

Component FindCodecComponent(Component which, OSType codecType, bool isCompressor, CodecFlags flags) {
  if (which == anyCodec) return FindNextCodecComponent(nullptr, codecType, isCompressor, flags);
  // Decompressors are not ranked by compression, so that request finds none among them.
  const bool isKnown = which == bestSpeedCodec || which == bestFidelityCodec ||
                       (which == bestCompressionCodec && isCompressor);
  if (!isKnown) return nullptr;
  Component best = nullptr, codec = nullptr, silent = nullptr;  // decompressors need not describe themselves
  CodecInfo bestInfo{}, info{};
  while ((codec = FindNextCodecComponent(codec, codecType, isCompressor, flags))) {
    if (CachedGetCodecInfo(codec, codecType, isCompressor, &info) != noErr) {
      // The first decompressor that gives no information is answered only if no other one gives
      // any. Compressors that fail to do so are passed over.
      if (!silent && !isCompressor) silent = codec;
      continue;
    }
    if (best && !isBetter(which, isCompressor, bestInfo, info)) continue;
    best = codec;
    bestInfo = info;
  }
  return best ? best : silent;
}

OSErr FindCodec(OSType codecType, Component which, Component* compressor, Component* decompressor) {
  InitCodecManager();
  if (compressor) *compressor = FindCodecComponent(which, codecType, true);
  if (decompressor) *decompressor = FindCodecComponent(which, codecType, false);
  // One hit is enough, so either result may be NULL although the answer is noErr. If neither was
  // asked for, the answer is noCodec.
  const bool isFound = (compressor && *compressor) || (decompressor && *decompressor);
  return isFound ? noErr : noCodec;
}

ComponentInstance OpenCodecComponent(Component codec, OSType codecType, bool isCompressor, CodecFlags flags,
                                     OSErr* error, bool* opened) {
  OSErr ignoredError;
  bool ignoredFlag;
  if (!error) error = &ignoredError;
  if (!opened) opened = &ignoredFlag;
  *error = noErr;
  *opened = false;
  // In the searches below, 0 would match codecs of any type.
  if (codecType == 0) {
    *error = paramErr;
    return nullptr;
  }
  const bool isNamed = !isSpecial(codec);
  // `opened` stays false, which tells the caller not to close this instance.
  if (isNamed && isOpenInstance(codec)) return codec;
  if (!isNamed) codec = FindCodecComponent(codec, codecType, isCompressor, flags);
  if (!codec) {
    *error = noCodec;
    return nullptr;
  }
  ComponentInstance instance = nullptr;
  *error = OpenAComponent(codec, &instance);
  Component other = nullptr;
  // A named codec is not swapped for another one. Otherwise the rest of the type are tried in the
  // registry's order until one opens, without repeating the one that has just failed.
  while (*error != noErr && !isNamed &&
         (other = FindNextCodecComponent(other, codecType, isCompressor, flags))) {
    if (other != codec) *error = OpenAComponent(other, &instance);
  }
  *opened = *error == noErr;
  if (*opened) return instance;
  // This one error is passed on, so that callers can tell it apart; any other becomes
  // codecNotOpened.
  if (*error != componentNotThreadSafeErr) *error = codecNotOpened;
  return nullptr;
}

bool listsFormat(Component codec, OSType format) {
  OwnedHandle list;
  // A codec without such a list counts as listing nothing, not as taking everything.
  if (GetComponentPublicResource(codec, codecFormats, 1, list.out()) != noErr) return false;
  // The list is stored in big-endian order; Big converts each entry when it is compared.
  const auto formats = rowsIn<const Big<OSType>>(list);
  return std::find(formats.begin(), formats.end(), format) != formats.end();
}

bool isAnyDecompressorAvailable(ImageDescriptionHandle description) {
  if (FindNextCodecComponent(nullptr, (*description)->codec, false, installedCodecs)) return true;
  for (ExtensionWalk walk(description); walk.next();) {
    // Each 'subs' extension names one other type in its first four bytes, big-endian. Shorter ones
    // are skipped, as reading them would run past their end.
    if (walk.type() != 'subs' || walk.data().size() < sizeof(OSType)) continue;
    const OSType substitute = *reinterpret_cast<const Big<OSType>*>(walk.data().data());
    if (FindNextCodecComponent(nullptr, substitute, false, installedCodecs)) return true;
  }
  return false;
}
