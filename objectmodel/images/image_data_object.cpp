// Images as data objects, of the class 'imag'.
#include <new>

#include "host/drop_error.h"
#include "host/errors.h"
#include "kinemo/object_navigation.h"
#include "objectmodel/data_object_classes.h"
#include "objectmodel/images/image_object.h"
#include "objectmodel/kinemo_object.h"
#include "objectmodel/messages/navigation.h"

namespace {

using Data = std::shared_ptr<KMOImageObject>;

// A result of 0 means that the kind is unknown; applyItem and KMImageObjectCreate both turn it
// into paramErr.
std::uint32_t sizeOfValue(OSType kind) {
  switch (kind) {
    case 'dref':
      return sizeof(ImageFromDataRef);
    case 'data':
      return sizeof(ImageFromData);
    case 'grip':
      return sizeof(ImageFromImporter);
    default:
      return 0;
  }
}

// What cannot be opened has no effect.
OSErr applyItem(KMOImageObject& image, const KMDataObjectPropertyItem& item) {
  // Without this line a path would get size 0 below, and its paramErr would make createImage fail.
  if (item.property == 'path') return noErr;
  const std::uint32_t size = sizeOfValue(item.property);
  // The value is read as a whole structure, so a shorter one is refused before the cast; a longer
  // one passes.
  if (size == 0 || !item.value || item.size < size) return paramErr;
  if (item.property == 'dref') {
    const auto& from = *static_cast<const ImageFromDataRef*>(item.value);
    dropError("the object is empty then, and says so",
              image.SetDataRefAndOffset(from.dataRef, from.type, from.offset, from.limit));
  } else if (item.property == 'data') {
    const auto& from = *static_cast<const ImageFromData*>(item.value);
    dropError("the object is empty then, and says so", image.SetDataHandle(from.data, from.subtype));
  } else {
    const auto& from = *static_cast<const ImageFromImporter*>(item.value);
    dropError("the object is empty then, and says so", image.SetImportComponent(from.importer, from.isOwned));
  }
  return noErr;
}

// The pointer is written into the instance data last, after the root has taken the image. Any
// earlier error therefore leaves the data untouched, which is what endImage relies on. Without
// items the image is made empty; the first item that fails ends the loop.
std::int32_t createImage(KMDataObject, void* data, KMDataObjectPropertyItemSet* items, Word) {
  return withoutExceptions([&]() -> std::int32_t {
    KMOKinemoObject* root = nullptr;
    OSErr error = GetKinemoObject(&root);
    if (error != noErr) return error;
    const auto image = std::make_shared<KMOImageObject>();
    for (std::uint32_t i = 0; items && i < items->count && error == noErr; ++i) {
      error = applyItem(*image, items->items[i]);
    }
    if (error == noErr) error = root->AddImage(image);
    // The instance data is raw memory, so the shared pointer is constructed in place. Copying it
    // cannot throw, so an image that was added is also recorded.
    if (error == noErr) new (data) Data(image);
    return error;
  });
}

// The data is all zero when no image was made, which is an empty pointer too.
void endImage(KMDataObject, void* data, Word) {
  auto& image = *static_cast<Data*>(data);
  KMOKinemoObject* root = nullptr;
  // The root holds a shared pointer of its own, so the image would live on as its child if only
  // the data were destroyed.
  if (image && GetKinemoObject(&root) == noErr) root->RemoveImage(image);
  // Counterpart of the placement new in createImage: the pointer is destroyed here, the memory
  // under it is not freed.
  image.~Data();
}

// Reads or writes one property through the image's token. When reading, the type and size in the
// item are both the request and the place for the answer, so a caller must not expect them
// unchanged.
OSErr access(const KMOImageObject& image, OSType id, KMDataObjectPropertyItem& item) {
  if (id == 'set ') {
    return KMSetObjectProperty(image.token(), item.propertyClass, item.property, item.type, item.value,
                               item.size, 0, nullptr, 0);
  }
  constexpr OSType asItIs = '****';
  return getObjectProperty(image.token(), item.propertyClass, item.property,
                           item.type == 0 ? asItIs : item.type, item.value, item.size, &item.type,
                           &item.size);
}

std::int32_t dispatchToImage(KMDataObject, void* data, OSType messageClass, OSType id, void* parameters,
                             bool*, Word) {
  // A copy, so that the image outlives this call even if the data object is finalized while a
  // message is on its way.
  const Data image = *static_cast<Data*>(data);
  if (messageClass == 'cmd ') {
    return id == 'draw' || id == 'thmb'
               ? KMSendToObject(image->token(), 0, nullptr, 'cmd ', id, nullptr, 0, 0)
               : OSErr{unknownCommand};
  }
  if (messageClass != 'prop' || (id != 'get ' && id != 'set ')) return noSuchProperty;
  auto* items = static_cast<KMDataObjectPropertyItemSet*>(parameters);
  // Setting nothing succeeds, but getting without a place for the answers is an error.
  if (!items) return id == 'get ' ? OSErr{paramErr} : OSErr{noErr};
  OSErr result = noErr;
  for (std::uint32_t i = 0; i < items->count; ++i) {
    KMDataObjectPropertyItem& item = items->items[i];
    // Items already marked as handled keep their value and result.
    if (item.flags & propertyHandled) continue;
    item.result = access(*image, id, item);
    if (item.result == noErr) {
      item.flags |= propertyHandled;
    } else {
      // One failure does not stop the rest, and the last one is returned. With three items of
      // which the second fails, the first and third are still marked as handled and the result is
      // the second's error.
      result = item.result;
    }
  }
  return result;
}

}  // namespace

OSErr KMRegisterImageDataObject() {
  constexpr char name[] = "KMOImageObject";
  KMDataObjectClassCallbacks callbacks{};
  callbacks.create = createImage;
  callbacks.finalize = endImage;
  // Each instance stores exactly one shared pointer, the one that createImage constructs and
  // endImage destroys.
  callbacks.instanceSize = [](KMDataObjectPropertyItemSet*, Word) { return std::uint32_t{sizeof(Data)}; };
  callbacks.dispatch = dispatchToImage;
  KMDataObjectClass registered = nullptr;
  // The length leaves out the terminating zero: sizeof name is 15, so 14 is passed.
  return KMDataObjectRegisterClass(&registered, nullptr, 0, 'imag', name, sizeof name - 1, 0, &callbacks, 0);
}

// Wraps the value as a single item, with the kind as both its property and its type. Since
// applyItem drops errors from opening, noErr does not prove that the object has an importer.
std::int32_t KMImageObjectCreate(KMDataObject* object, MRAllocatorRef allocator, OSType kind,
                                 const void* value) {
  const std::uint32_t size = sizeOfValue(kind);
  if (!object || size == 0 || !value) return paramErr;
  KMDataObjectPropertyItem item{'imag', kind, kind, size, const_cast<void*>(value), noErr, 0};
  KMDataObjectPropertyItemSet items{1, &item};
  return KMDataObjectCreateInstance(object, 'imag', allocator, &items);
}
