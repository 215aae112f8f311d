// Whether a sequence can go on with another image description.
#include <algorithm>
#include <string>

#include "imagecodec/extensions.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/image_geometry.h"
#include "imagesequence/sequence.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "kinemo/image_properties.h"

namespace {

// What may change without the codec: geometry and colours. The shape of pixels is looked at by itself.
constexpr OSType replaceableExtensions[] = {'clap', 'pasp', 'colr', 'fiel'};

// Square pixels may be stated or not.
bool haveSamePixels(ImageDescriptionHandle a, ImageDescriptionHandle b) {
  const PixelAspectRatio first = pixelAspectRatioOf(a), second = pixelAspectRatioOf(b);
  // Cross-multiplying compares the ratios without dividing, so 10:11 and 20:22 agree (10 * 22 = 20
  // * 11 = 220). The 64-bit operands keep the products from overflowing.
  return std::uint64_t{first.horizontalSpacing} * second.verticalSpacing ==
         std::uint64_t{second.horizontalSpacing} * first.verticalSpacing;
}

Fixed gammaOf(ImageDescriptionHandle description) {
  Fixed gamma = 0;
  // A description whose gamma can't be read counts as 0, so two of them compare equal.
  return GetImageDescriptionGammaLevel(description, &gamma) == noErr ? gamma : 0;
}

// An extension by what it means, since some kinds of image have a usual one that need not be stated.
std::string meaningOf(ImageDescriptionHandle description, OSType type) {
  char value[64];
  std::uint32_t size = 0;
  // Colours are asked for as the 'nclc' property although the extension is 'colr'; the other types
  // serve as both.
  const OSType property = type == 'colr' ? 'nclc' : type;
  if (ICMImageDescriptionGetProperty(description, 'idsc', property, sizeof value, value, &size) == noErr) {
    // The size is passed on because the bytes may contain zeros, which would otherwise end the
    // string early.
    return {value, size};
  }
  // Without such a property the raw bytes of the extension decide. A missing extension gives an
  // empty string, so it equals one that is present but empty.
  return std::string(extensionData(description, type).value_or(""));
}

bool showTheSame(ImageDescriptionHandle a, ImageDescriptionHandle b) {
  if (gammaOf(a) != gammaOf(b) || !haveSamePixels(a, b)) return false;
  for (const OSType type : replaceableExtensions) {
    // Pixel shape was compared as a ratio above. Comparing its bytes here would tell 1:1 from 2:2.
    if (type != 'pasp' && meaningOf(a, type) != meaningOf(b, type)) return false;
  }
  return true;
}

// These fields must match before any codec is asked; a difference here can't be outvoted by a
// codec's yes.
bool isSameFormat(const ImageDescription& a, const ImageDescription& b) {
  return a.codec == b.codec && a.width == b.width && a.height == b.height && a.hRes == b.hRes &&
         a.vRes == b.vRes;
}

// Decoders find their settings there, and need the ones that the frames were made with.
bool haveSameSettings(ImageDescriptionHandle a, ImageDescriptionHandle b) {
  // One walk finds what is missing or different in the other description, but not what the other
  // has in addition. That is why it runs in both directions below.
  const auto areIn = [](ImageDescriptionHandle one, ImageDescriptionHandle other) {
    for (ExtensionWalk each(one); each.next();) {
      // Gamma and the replaceable extensions are left to showTheSame. If they counted here, a
      // change of gamma alone would make the sequence unusable for the new description.
      const bool isOfPicture =
          each.type() == 'gama' || std::ranges::count(replaceableExtensions, each.type());
      if (!isOfPicture && extensionData(other, each.type()) != extensionData(one, each.type())) return false;
    }
    return true;
  };
  return areIn(a, b) && areIn(b, a);
}

// What counts when no codec has an opinion.
bool isSameCompression(ImageDescriptionHandle a, ImageDescriptionHandle b) {
  const ImageDescription &x = **a, &y = **b;
  return x.version == y.version && x.revision == y.revision && x.temporalQuality == y.temporalQuality &&
         x.spatialQuality == y.spatialQuality && x.frameCount == y.frameCount && x.depth == y.depth &&
         haveSameColors(a, b) && haveSameSettings(a, b);
}

enum class Opinion { none, yes, no };
OSErr ask(ComponentInstance codec, ImageDescriptionHandle description, Opinion* opinion) {
  std::uint8_t isEquivalent = 0;
  const ComponentResult result = ImageCodecIsImageDescriptionEquivalent(codec, description, &isEquivalent);
  // A codec that doesn't know the call leaves the opinion as it was, and that is no error.
  if (notImplemented(result)) return noErr;
  // A no is final: the answers yes, no, yes end as no. So every codec that has an opinion must
  // agree.
  if (result == noErr && *opinion != Opinion::no) *opinion = isEquivalent ? Opinion::yes : Opinion::no;
  return static_cast<OSErr>(result);
}

OSErr askCodecs(ICMSequence sequence, ImageDescriptionHandle description, Opinion* opinion) {
  // Without a cache only the sequence's own codec is asked. If there is none either, the opinion
  // stays none.
  if (!sequence->codecCache.codecs)
    return sequence->codec ? ask(sequence->codec, description, opinion) : noErr;
  for (const CachedCodec& codec : sequence->codecCache) {
    if (!codec.instance) continue;
    if (const OSErr error = ask(codec.instance, description, opinion)) return error;
  }
  return noErr;
}

bool hasCodec(ICMSequence sequence) {
  for (const CachedCodec& codec : sequence->codecCache) {
    if (codec.instance) return true;
  }
  return sequence->codec != nullptr;
}

}  // namespace

OSErr CDSequenceEquivalentImageDescriptionS(ICMSequence sequence, ImageDescriptionHandle description,
                                            bool* equivalent, bool* reusable) {
  const KeptSequence kept = keep(sequence);
  if (!kept || !isImageDescription(description) || (!equivalent && !reusable)) return paramErr;
  // Both answers start as false, so each early return below, with or without an error, leaves a
  // definite no.
  if (equivalent) *equivalent = false;
  if (reusable) *reusable = false;
  const ImageDescriptionHandle own = sequence->description;
  if (!isSameFormat(**own, **description)) return noErr;
  const bool isSame = showTheSame(own, description);
  // A difference in looks already settles equivalence, so codecs are asked only if the caller also
  // wants to know about reuse.
  if (!isSame && !reusable) return noErr;
  Opinion opinion = Opinion::none;
  if (const OSErr error = askCodecs(sequence, description, &opinion)) return error;
  // The fallback compares the fields itself, but only if there is a codec that could go on. One
  // explicit no from a codec keeps it from being used.
  if (opinion == Opinion::none && hasCodec(sequence) && isSameCompression(own, description)) {
    opinion = Opinion::yes;
  }
  if (opinion != Opinion::yes) return noErr;
  // Reuse needs only the yes; equivalence also needs the same looks. If only gamma differs and the
  // codecs agree, the answers are false and true.
  if (equivalent) *equivalent = isSame;
  if (reusable) *reusable = true;
  return noErr;
}

OSErr CDSequenceEquivalentImageDescription(ICMSequence sequence, ImageDescriptionHandle description,
                                           bool* equivalent) {
  return CDSequenceEquivalentImageDescriptionS(sequence, description, equivalent, nullptr);
}

OSErr ReplaceDSequenceImageDescription(ICMSequence sequence, ImageDescriptionHandle description) {
  bool isEquivalent = false, isReusable = false;
  const OSErr error =
      CDSequenceEquivalentImageDescriptionS(sequence, description, &isEquivalent, &isReusable);
  if (error != noErr) return error;
  if (!isReusable) return otherImageDescription;
  if (isEquivalent) return noErr;
  // All or nothing: memory may be short.
  auto copy = reinterpret_cast<Handle>(sequence->description);
  // From here on the changes go to a duplicate, so a failure halfway leaves the sequence's
  // description as it was.
  if (const OSErr noMemory = QRMemHandToHand(&copy)) return noMemory;
  const OwnedHandle owned(copy);
  const auto changed = reinterpret_cast<ImageDescriptionHandle>(copy);
  OSErr result = SetImageDescriptionGammaLevel(changed, gammaOf(description));
  for (const OSType type : replaceableExtensions) {
    // Stops at the first failure, before the next extension is touched. The check after the loop
    // catches a failure of the last one.
    if (result != noErr) return result;
    if (const auto data = extensionData(description, type)) {
      result = replaceExtension(changed, type, *data);
    } else {
      // What the new description lacks must go from the copy too, or the old value would live on.
      RemoveImageDescriptionExtension(changed, type, 1);
    }
  }
  if (result != noErr) return result;
  // Others may know the handle.
  result = QRMemPtrToXHand(*copy, reinterpret_cast<Handle>(sequence->description), QRMemGetHandleSize(copy));
  if (result != noErr) return result;
  // Reached only after a real change. An equivalent description has returned earlier and neither
  // raises the seed nor asks for a new choice of codec.
  ++sequence->chainSeed;
  sequence->changes |= mustChooseCodec;
  return noErr;
}
