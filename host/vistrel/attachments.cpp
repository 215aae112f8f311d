// What is attached to a pixel buffer.
#include <algorithm>
#include <iterator>

#include "host/buffer_attachments.h"
#include "host/mirel/dictionary.h"
#include "host/vistrel/pixel_buffer.h"

namespace {

// Without a dictionary this starts an empty one, so callers need no case for a buffer that has
// nothing attached.
Owned<MRMutableDictionaryRef> copyOf(MRDictionaryRef dictionary) {
  return Owned<MRMutableDictionaryRef>(
      dictionary ? MRDictionaryCreateMutableCopy(nullptr, dictionary)
                 : MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
}

// Readers may go on with one at the same time: nothing is noted in those that cannot change.
void replace(Owned<MRDictionaryRef>& attachments, MRDictionaryRef changed) {
  // If the copy fails, the attachments stay as they were.
  if (const MRDictionaryRef fixed = MRDictionaryCreateCopy(nullptr, changed)) attachments.reset(fixed);
}

// Takes the keys out of the dictionary.
void removeFrom(Owned<MRDictionaryRef>& attachments, const void* const* keys, MRIndex count) {
  bool hasAny = false;
  for (MRIndex i = 0; i < count && attachments; ++i) {
    hasAny = hasAny || MRDictionaryGetValue(attachments, keys[i]);
  }
  // Looking first spares the copy when none of the keys is there, and leaves the present
  // dictionary in place.
  if (!hasAny) return;
  auto rest = copyOf(attachments);
  if (!rest) return;
  for (MRIndex i = 0; i < count; ++i) MRDictionaryRemoveValue(rest, keys[i]);
  if (MRDictionaryGetCount(rest) > 0) {
    replace(attachments, rest);
  } else {
    // A mode with nothing left holds no dictionary at all, not an empty one.
    attachments.reset();
  }
}

struct Attaching {
  VIPixelBufferRef buffer;
  MRMutableDictionaryRef changed;
  VIAttachmentMode otherMode;
};

void attach(const void* key, const void* value, void* context) {
  const auto& attaching = *static_cast<Attaching*>(context);
  // VIBufferSetAttachments holds the lock while MRDictionaryApply calls this for each entry.
  attaching.buffer->mutex.isHeld();
  MRDictionarySetValue(attaching.changed, key, value);
  // A key is attached in one mode at a time: setting it in one takes it out of the other.
  removeFrom(attaching.buffer->attachments[attaching.otherMode], &key, 1);
}

// The last release of a value runs foreign code: made before the lock, this keeps all values until after it.
struct Snapshot {
  Owned<MRDictionaryRef> attachments[2];

  explicit Snapshot(VIPixelBufferRef buffer) {
    // Held for the copying only; whoever makes a snapshot takes the lock again for the change
    // itself.
    const Lock lock(buffer->mutex);
    std::copy(std::begin(buffer->attachments), std::end(buffer->attachments), attachments);
  }
};

// The value is not retained, so it may be used only while the lock is held or something else keeps
// it. `mode` is left alone if the key is not found.
MRTypeRef find(VIPixelBufferRef buffer, MRStringRef key, VIAttachmentMode* mode) REQUIRES(buffer->mutex) {
  for (const auto each : {kVIAttachmentModeShouldNotPropagate, kVIAttachmentModeShouldPropagate}) {
    const MRDictionaryRef attachments = buffer->attachments[each];
    const MRTypeRef value = attachments ? MRDictionaryGetValue(attachments, key) : nullptr;
    if (value && mode) *mode = each;
    if (value) return value;
  }
  return nullptr;
}

// The mode is an index into the buffer's two dictionaries, so it is checked before it is used as
// one.
bool isMode(VIAttachmentMode mode) { return mode <= kVIAttachmentModeShouldPropagate; }

}  // namespace

MRTypeRef VIBufferGetAttachment(VIPixelBufferRef buffer, MRStringRef key, VIAttachmentMode* mode) {
  if (!buffer || !key) return nullptr;
  const Lock lock(buffer->mutex);
  // The caller gets the value without a reference of its own; heldAttachment gives one.
  return find(buffer, key, mode);
}

Owned<MRTypeRef> heldAttachment(VIPixelBufferRef buffer, MRStringRef key) {
  if (!buffer || !key) return {};
  const Lock lock(buffer->mutex);
  // Retained before the lock is released, so that another thread that removes the attachment
  // cannot free the value in between.
  return Owned<MRTypeRef>::retained(find(buffer, key, nullptr));
}

Owned<MRDictionaryRef> heldAttachments(VIPixelBufferRef buffer, VIAttachmentMode mode) {
  if (!buffer || !isMode(mode)) return {};
  const Lock lock(buffer->mutex);
  return buffer->attachments[mode];
}

MRDictionaryRef VIBufferGetAttachments(VIPixelBufferRef buffer, VIAttachmentMode mode) {
  if (!buffer || !isMode(mode)) return nullptr;
  const Lock lock(buffer->mutex);
  // This is the buffer's own dictionary, not retained for the caller. A later change puts another
  // in its place and may release this one.
  return buffer->attachments[mode];
}

void VIBufferSetAttachment(VIPixelBufferRef buffer, MRStringRef key, MRTypeRef value, VIAttachmentMode mode) {
  if (!key || !value) return;
  const void* const keys[] = {key};
  const Owned<MRDictionaryRef> one(
      MRDictionaryCreate(nullptr, keys, &value, 1, &kMRObjectElements, &kMRObjectElements));
  // The checks of buffer and mode are made there, and so is that for a dictionary that could not
  // be created.
  VIBufferSetAttachments(buffer, one, mode);
}

void VIBufferSetAttachments(VIPixelBufferRef buffer, MRDictionaryRef attachments, VIAttachmentMode mode) {
  if (!buffer || !attachments || !isMode(mode)) return;
  // The order of these two lines matters: locals go in reverse, so the lock is released first and
  // the old values after it.
  const Snapshot old(buffer);
  const Lock lock(buffer->mutex);
  auto changed = copyOf(buffer->attachments[mode]);
  if (!changed) return;
  const bool propagates = mode == kVIAttachmentModeShouldPropagate;
  Attaching attaching{buffer, changed,
                      propagates ? kVIAttachmentModeShouldNotPropagate : kVIAttachmentModeShouldPropagate};
  MRDictionaryApply(attachments, attach, &attaching);
  // The new dictionary takes its place once all entries are in. One that a reader still holds does
  // not change.
  replace(buffer->attachments[mode], changed);
}

void VIBufferRemoveAttachment(VIPixelBufferRef buffer, MRStringRef key) {
  if (!buffer || !key) return;
  const void* const keys[] = {key};
  const Snapshot old(buffer);
  const Lock lock(buffer->mutex);
  // The caller names no mode, so both are searched.
  for (auto& attachments : buffer->attachments) removeFrom(attachments, keys, 1);
}

PVColorSpaceRef VIImageBufferGetColorSpace(VIPixelBufferRef buffer) {
  const MRTypeRef space = VIBufferGetAttachment(buffer, kVIImageBufferPVColorSpaceKey, nullptr);
  // Any type of value can be attached under this key, so the type is checked before the cast;
  // another one counts as no colour space. The result is not retained.
  return space && MRGetTypeID(space) == PVColorSpaceGetTypeID() ? static_cast<PVColorSpaceRef>(space)
                                                                : nullptr;
}
