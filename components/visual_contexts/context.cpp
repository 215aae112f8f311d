/*
 * Passes images, attributes and notices between the side that generates images and the side that
 * takes them. `copyImage` gets an image from the `generateImage` callback, lets `images_` bring it
 * into the wanted form and keeps its movie time, which `ownAttribute` gives out later. Questions
 * about attributes go to the context's own dictionary first and to a callback after that. Each
 * callback is copied under `mutex_` by `current` and called once the lock is gone, so it may call
 * back into the context. For subtype 'port' images go through unchanged and no movie time is kept.
 */
#include "context.h"

#include <algorithm>
#include <cstring>

#include "host/buffer_attachments.h"
#include "host/errors.h"
#include "host/mirel/number.h"
#include "host/mirel/string.h"

namespace {

// A number in an attribute that is a dictionary.
double numberIn(MRTypeRef dictionary, MRStringRef key, double usual) {
  // Whatever is missing or of another type gives `usual`, so callers may pass NULL or an attribute
  // that a client has filled with something else.
  if (!dictionary || MRGetTypeID(dictionary) != MRDictionaryGetTypeID()) return usual;
  const MRTypeRef value = MRDictionaryGetValue(static_cast<MRDictionaryRef>(dictionary), key);
  if (!value || MRGetTypeID(value) != MRNumberGetTypeID()) return usual;
  MRNumberGetValue(static_cast<MRNumberRef>(value), kMRNumberFloat64, &usual);
  return usual;
}

}  // namespace

OSErr VisualContext::initialize(KMVisualContext self, MRDictionaryRef attributes) {
  // The operations call this with either `self` or `attributes`, so a NULL for one must not wipe
  // out what an earlier call has set.
  if (self) self_ = self;
  if (attributes && MRGetTypeID(attributes) != MRDictionaryGetTypeID()) return paramErr;
  const Lock lock(mutex_);
  if (attributes) attributes_ = Owned<MRDictionaryRef>(MRDictionaryCreateCopy(nullptr, attributes));
  // Attributes that were given but are not there now mean that the copy failed.
  return !attributes || attributes_ ? noErr : OSErr{memFullErr};
}

MRStringRef VisualContext::describe() {
  // This asks for the context's own attribute alone, so describing a context does not run the
  // client's callback.
  const Owned<MRTypeRef> name = ownAttribute(kKMVisualContextDebuggingNameKey);
  const char* const kind = subtype_ == 'pixb'   ? "pixel buffers"
                           : subtype_ == 'oglt' ? "textures"
                                                : "images for a visual unit";
  return name ? MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("KMVisualContext 0x%p - %s, %@"), self_,
                                         kind, name.get())
              : MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("KMVisualContext 0x%p - %s"), self_,
                                         kind);
}

// --- Attributes

Owned<MRTypeRef> VisualContext::ownAttribute(MRStringRef key) {
  const Lock lock(mutex_);
  // For contexts that do not pass images on, this comes before the dictionary: a value that was
  // set under this key does not hide the time of the last image.
  if (MREqual(key, kKMVisualContextLastImageBufferMovieTimeKey) && !passesImagesOn()) return lastMovieTime_;
  const void* const value = attributes_ ? MRDictionaryGetValue(attributes_, key) : nullptr;
  // Retained while the lock is held, as `setAttribute` may drop the dictionary, and the value with
  // it, right afterwards.
  if (value) return Owned<MRTypeRef>::retained(value);
  if (!MREqual(key, kKMVisualContextTypeKey) || passesImagesOn()) return {};
  return Owned<MRTypeRef>::retained(subtype_ == 'oglt' ? kKMVisualContextType_OpenGLTexture
                                                       : kKMVisualContextType_PixelBuffer);
}

OSErr VisualContext::getAttribute(MRStringRef key, MRTypeRef* value) {
  Owned<MRTypeRef> answer = ownAttribute(key);
  *value = nullptr;
  if (!answer) {
    const auto callback = current(getsAttribute);
    MRTypeRef other = nullptr;
    const OSErr error =
        callback.procedure ? callback.procedure(self_, key, &other, callback.refCon) : OSErr{noErr};
    if (error != noErr) return error;
    answer = Owned<MRTypeRef>::retained(other);
  }
  // An attribute that nobody knows is no error: the caller gets NULL and noErr.
  if (!answer) return noErr;
  *value = answer;
  const Lock lock(mutex_);
  // The caller gets no reference of his own, so the answer is kept in a ring of 32 and lives at
  // least until the 32nd answer after it. The swap leaves the one pushed out in `answer`, which is
  // released after the lock.
  std::swap(answers_[nextAnswer_++ % answers_.size()], answer);
  return noErr;
}

OSErr VisualContext::setAttribute(MRStringRef key, MRTypeRef value) {
  {
    Owned<MRDictionaryRef> old;  // goes after the lock: what it holds may be foreign
    const Lock lock(mutex_);
    // A changed copy takes the place of the dictionary; NULL as the value removes the key.
    const auto changed = attributes_
                             ? MRDictionaryCreateMutableCopy(nullptr, attributes_)
                             : MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements);
    if (!changed) return memFullErr;
    if (value) {
      MRDictionarySetValue(changed, key, value);
    } else {
      MRDictionaryRemoveValue(changed, key);
    }
    old = std::exchange(attributes_, Owned<MRDictionaryRef>(changed));
  }
  // Outside the block, as `current` takes the same lock again.
  attributeChanged(key);
  return noErr;
}

void VisualContext::attributeChanged(MRStringRef key) {
  const auto callback = current(hearsOfAttributes);
  if (callback.procedure) callback.procedure(self_, key, callback.refCon);
}

// --- Images

bool VisualContext::isNewImageAvailable(const VITimeStamp* time) {
  const auto callback = current(isNewImage);
  return callback.procedure && callback.procedure(self_, time, callback.refCon);
}

void VisualContext::newImageAvailable(const VITimeStamp* time) {
  const auto callback = current(imageAvailable);
  if (callback.procedure) callback.procedure(self_, time, callback.refCon);
}

// Textures are made of pixels of 32 bits, unless the client says otherwise.
Owned<MRDictionaryRef> VisualContext::wantedBuffers() {
  const Owned<MRTypeRef> attributes = ownAttribute(kKMVisualContextPixelBufferAttributesKey);
  if (attributes && MRGetTypeID(attributes) == MRDictionaryGetTypeID()) {
    // The client's dictionary wins as it stands, even if it names no pixel format. An empty
    // result, as for 'pixb' without attributes, asks for no special form.
    return Owned<MRDictionaryRef>::retained(static_cast<MRDictionaryRef>(attributes.get()));
  }
  if (subtype_ != 'oglt') return {};
  constexpr std::int32_t format = 32;
  const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberSInt32, &format));
  const void *const key = kVIPixelBufferPixelFormatTypeKey, *const value = number;
  return Owned<MRDictionaryRef>(
      MRDictionaryCreate(nullptr, &key, &value, 1, &kMRObjectElements, &kMRObjectElements));
}

// NULL together with noErr means that there is no image, for example while no callback is set.
OSErr VisualContext::copyImage(MRAllocatorRef allocator, const VITimeStamp* time, VIPixelBufferRef* image) {
  *image = nullptr;
  const auto callback = current(generateImage);
  if (!callback.procedure) return noErr;
  Owned<VIPixelBufferRef> made;
  if (const OSErr error = callback.procedure(self_, allocator, time, made.out(), callback.refCon)) {
    return error;
  }
  // This comes before the test for an empty image: the unit at the other end gets that one as it
  // is, without a background.
  if (passesImagesOn()) {
    *image = made.give();
    return noErr;
  }
  if (KMIsNullPixelBuffer(made)) return copyBackground(image);
  Owned<VIPixelBufferRef> wanted;
  if (const OSErr error = images_.get(made, wantedBuffers(), &wanted)) return error;
  // Read from the image as it was generated, since `wanted` may be another buffer. An image
  // without a time clears the last one; a background leaves it.
  auto movieTime = heldAttachment(made, kVIBufferMovieTimeKey);
  *image = wanted.give();
  const Lock lock(mutex_);
  std::swap(lastMovieTime_, movieTime);
  return noErr;
}

OSErr VisualContext::copyBackground(VIPixelBufferRef* image) {
  const Owned<MRTypeRef> isWanted = ownAttribute(kKMVisualContextReturnBackgroundForEmptyImagesKey);
  if (isWanted != kMRBooleanTrue) return noErr;
  Owned<MRTypeRef> size = ownAttribute(kKMVisualContextTargetDimensionsKey);
  if (!size) size = ownAttribute(kKMVisualContextInternalTargetDimensionsKey);
  const Owned<MRTypeRef> color = ownAttribute(kKMVisualContextBackgroundColorKey);
  const double width = numberIn(size, kKMVisualContextTargetDimensions_WidthKey, 0),
               height = numberIn(size, kKMVisualContextTargetDimensions_HeightKey, 0);
  constexpr double largest = 32000;
  // Put as a negated "all hold", so that a NaN fails as well and never reaches the casts below.
  // Sizes are cut to whole pixels: 640.7 becomes 640.
  if (!(width >= 1 && height >= 1 && width <= largest && height <= largest)) return noErr;
  Owned<VIPixelBufferRef> made;
  const OSErr error = VIPixelBufferCreate(nullptr, static_cast<std::int32_t>(width),
                                          static_cast<std::int32_t>(height), 32, nullptr, made.out());
  if (error != noErr) return error;
  std::uint8_t pixel[4];
  const MRStringRef channels[] = {
      kKMVisualContextBackgroundColor_AlphaKey, kKMVisualContextBackgroundColor_RedKey,
      kKMVisualContextBackgroundColor_GreenKey, kKMVisualContextBackgroundColor_BlueKey};
  // The bytes of a pixel are alpha, red, green and blue. Without a colour the background is opaque
  // black, as alpha falls back to 1 and the rest to 0.
  for (int i = 0; i < 4; ++i) {
    const double share = numberIn(color, channels[i], i == 0 ? 1 : 0);
    // Rounds to the nearest step: 0.5 gives 127.5 + 0.5 = 128. Clamping comes before the cast, so
    // 1.2 gives 255 and does not overflow.
    pixel[i] = static_cast<std::uint8_t>(std::clamp(share * 255 + 0.5, 0.0, 255.0));
  }
  auto* row = static_cast<std::uint8_t*>(VIPixelBufferGetBaseAddress(made));
  for (int y = 0; y < static_cast<int>(height); ++y, row += VIPixelBufferGetBytesPerRow(made)) {
    for (int x = 0; x < static_cast<int>(width); ++x) std::memcpy(row + 4 * x, pixel, 4);
  }
  Owned<VIPixelBufferRef> wanted;
  // The background has to meet the client's attributes like any other image.
  if (const OSErr failure = images_.get(made, wantedBuffers(), &wanted)) return failure;
  *image = wanted.give();
  return noErr;
}

// --- The graph

KMVisualGraph VisualContext::graph() {
  const Lock lock(mutex_);
  return graph_;
}

void VisualContext::setGraph(KMVisualGraph graph) {
  auto other = Owned<KMVisualGraph>::retained(graph);
  const Lock lock(mutex_);
  // The old graph ends up in `other`, which was declared before the lock and so is released after
  // it.
  std::swap(graph_, other);
}
