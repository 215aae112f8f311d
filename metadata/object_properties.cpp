// Properties of metadata objects, and of what their storage formats keep.

#include "metadata/metadata_object.h"

namespace {

// Properties with these flags are the ones that KMMetaDataSetContainerProperty_priv lets through.
constexpr std::uint32_t settable = metaDataPropertyReadable | metaDataPropertyWritable;

// What a property is and where its value lies. A type of 0 stands for one that there is not.
struct Property {
  // The defaults are what a caller is told about a property that was not found: type, size and
  // flags of 0.
  OSType type = 0;
  std::uint32_t size = 0, flags = 0;
  const void* value = nullptr;
};

void report(const Property& property, OSType* type, std::uint32_t* size, std::uint32_t* flags) {
  if (type) *type = property.type;
  if (size) *size = property.size;
  if (flags) *flags = property.flags;
}

// The size is reported before the buffer is tested, so a caller can learn it by passing no buffer
// or from a failed call. The 'fmts' of a movie are three codes of 4 bytes: a buffer of 8 gets
// bufferTooSmall, and actualSize says 12.
OSErr copy(const Property& property, std::uint32_t size, void* value, std::uint32_t* actualSize) {
  if (actualSize) *actualSize = property.size;
  if (!value) return noErr;
  if (property.size > size) return bufferTooSmall;
  std::memcpy(value, property.value, property.size);
  return noErr;
}

// The value is not copied here but pointed to, inside the record or in a constant table. It has to
// be read while the caller's hold lasts.
OSErr find(const MetaDataRecord& record, OSType propertyClass, OSType name, Property* property) {
  const std::span<const OSType> formats = storageFormatsOf(record);
  if (propertyClass != 'meta') return noSuchProperty;
  if (name == 'ownr') {
    *property = {'opaq', sizeof(Word), metaDataPropertyReadable, &record.owner.owner};
  } else if (name == 'ownt') {
    *property = {'code', sizeof(OSType), metaDataPropertyReadable, &record.owner.kind};
  } else if (name == 'fmts') {
    *property = {'cod#', static_cast<std::uint32_t>(formats.size_bytes()), metaDataPropertyReadable,
                 formats.data()};
  } else {
    return noSuchProperty;
  }
  return noErr;
}

// A property of a storage format, with its value if that is not in the record itself.
struct FormatProperty : Property {
  // For 'free' and 'hndl' the value pointer leads to a field of this same struct. A copy of the
  // struct would still point into the first one, so it is filled and read in one place.
  KMMDContainer* container = nullptr;
  std::uint32_t freeSize = 0;
  Handle handle = nullptr;
};

OSErr find(MetaDataRecord& record, OSType storageFormat, OSType name, FormatProperty* property) {
  const bool isTunara = storageFormat == 'tnrs';
  // Neither of these has a container to ask, so the name does not matter. A format that is not
  // known at all gets a different error.
  if (storageFormat == 0 || storageFormat == 'udta') return noSuchProperty;
  if (storageFormat != 'mdta' && !isTunara) return badStorageFormat;
  // Fetching the container may create or read it, so even asking about a property can change the
  // record.
  OSErr error = isTunara ? KMMetaDataPrivTunaraGetContainer(record, &property->container)
                         : KMMetaDataPrivKMMDGetContainer(record, &property->container);
  if (error != noErr) return error;
  // Assigning through the base replaces only the description and keeps the container and the
  // values beside it.
  Property& found = *property;
  if (name == 'free') {
    property->freeSize = KMMDContainerGetFreeAtomSize(*property->container);
    found = {'ui32', sizeof property->freeSize, settable, &property->freeSize};
  } else if (name == 'hndl' && !isTunara) {
    // The caller gets the container's own handle, so its keys are put in order first. If that
    // fails, the description is filled in all the same and the error goes back with it.
    error = KMMetaDataKeyTableCleanup(*property->container);
    property->handle = property->container->atom;
    found = {'hndl', sizeof property->handle, metaDataPropertyReadable, &property->handle};
  } else if (name == 'flus' && isTunara) {
    // Points straight at the flag in the record, unlike the two cases above.
    found = {'bool', sizeof record.tunaraHasChanged, settable, &record.tunaraHasChanged};
  } else {
    return noSuchProperty;
  }
  return error;
}

}  // namespace

OSErr KMMetaDataGetPropertyInfo_priv(KMMetaDataContext metaData, OSType propertyClass, OSType name,
                                     OSType* type, std::uint32_t* size, std::uint32_t* flags) {
  const MetaDataHold object(metaData);
  Property property;
  const OSErr error = object.error != noErr ? object.error : find(*object, propertyClass, name, &property);
  // Reports after an error too, so the caller's variables are set in either case.
  report(property, type, size, flags);
  return error;
}

OSErr KMMetaDataGetProperty_priv(KMMetaDataContext metaData, OSType propertyClass, OSType name,
                                 std::uint32_t size, void* value, std::uint32_t* actualSize) {
  const MetaDataHold object(metaData);
  Property property;
  const OSErr error = object.error != noErr ? object.error : find(*object, propertyClass, name, &property);
  return error == noErr ? copy(property, size, value, actualSize) : error;
}

OSErr KMMetaDataSetProperty_priv(KMMetaDataContext metaData, OSType propertyClass, OSType name, std::uint32_t,
                                 const void*) {
  const MetaDataHold object(metaData);
  Property property;
  const OSErr error = object.error != noErr ? object.error : find(*object, propertyClass, name, &property);
  // Each property that find knows for an object can only be read. A known name gets
  // propertyIsReadOnly, an unknown one the error from find.
  return error == noErr ? propertyIsReadOnly : error;
}

OSErr KMMetaDataGetContainerPropertyInfo_priv(KMMetaDataContext metaData, OSType storageFormat, OSType,
                                              OSType name, OSType* type, std::uint32_t* size,
                                              std::uint32_t* flags) {
  const MetaDataHold object(metaData);
  FormatProperty property;
  const OSErr error = object.error != noErr ? object.error : find(*object, storageFormat, name, &property);
  report(property, type, size, flags);
  return error;
}

OSErr KMMetaDataGetContainerProperty_priv(KMMetaDataContext metaData, OSType storageFormat, OSType,
                                          OSType name, std::uint32_t size, void* value,
                                          std::uint32_t* actualSize) {
  const MetaDataHold object(metaData);
  FormatProperty property;
  const OSErr error = object.error != noErr ? object.error : find(*object, storageFormat, name, &property);
  return error == noErr ? copy(property, size, value, actualSize) : error;
}

// Lets find do the work of naming the property and fetching its container, then checks the flags
// before it looks at the value. 'flus' changes only the record, 'free' changes the container.
OSErr KMMetaDataSetContainerProperty_priv(KMMetaDataContext metaData, OSType storageFormat, OSType,
                                          OSType name, std::uint32_t size, const void* value) {
  constexpr OSErr wrongSize = 1;
  const MetaDataHold object(metaData);
  FormatProperty property;
  const OSErr error = object.error != noErr ? object.error : find(*object, storageFormat, name, &property);
  if (error != noErr) return error;
  if (!(property.flags & metaDataPropertyWritable)) return propertyIsReadOnly;
  // A wrong size is answered differently here than for 'free' below. Any byte other than 0 sets
  // the flag, and 0 clears it.
  if (name == 'flus') {
    if (!value || size != 1) return noSuchProperty;
    object->tunaraHasChanged = *static_cast<const std::uint8_t*>(value) != 0;
    return noErr;
  }
  // Only 'free' gets this far, because 'hndl' is read-only and 'flus' has returned. The size must
  // be exactly that of the number, 4 bytes.
  if (!value || size != sizeof property.freeSize) return wrongSize;
  std::memcpy(&property.freeSize, value, size);
  const OSErr result = KMMDContainerSetFreeAtomSize(*property.container, property.freeSize);
  // The 'tnrs' container was read from the user data, which does not see this change by itself.
  // The flag records that, and only after the change has succeeded.
  if (result == noErr && storageFormat == 'tnrs') object->tunaraHasChanged = true;
  return result;
}
