// Messages that read and change metadata.
#include "dataobjects/parameters.h"
#include "kinemo/object_messages.h"
#include "objectmodel/core_values.h"
#include "objectmodel/metadata/dictionaries.h"
#include "objectmodel/metadata/items.h"

namespace {

// The message gets the address and size of the reference itself, not of the object behind it;
// coreObjectParameter marks it as an object.
OSErr setReplyObject(ComponentMessage message, OSType name, OSType type, MRTypeRef object) {
  return SetNamedComponentMessageParameter(message, 0, name, type, sizeof object, &object,
                                           replyParameter | coreObjectParameter);
}

}  // namespace

OSErr KMGetMetaDataPropertyWithMessage(OSType, OSType property, ComponentMessage message,
                                       KMMetaDataContext metaData) {
  return withoutExceptions([&]() -> OSErr {
    // Comes before the test below, so that 'mete' is answered with a dictionary just as 'metx' is.
    if (property == 'mete') property = 'metx';  // in the interface description
    if (property == 'meta' || property == 'metx')
      return answerWithMetaDataDictionary(property, message, metaData);
    MetaDataRequest request;
    KMMetaDataItem item = 0;
    Owned<MRTypeRef> value;
    // From here on a step runs only while error is noErr: the request leads to the item, the item
    // to the value, and the value becomes the result.
    OSErr error = readMetaDataRequest(message, property, false, &request);
    if (error == noErr) error = GetMetaDataItemForKey(metaData, request, &item);
    if (error == noErr) error = KMMetaDataCopyItemValueAsMRType_priv(metaData, &item, value.out());
    if (error == noErr) error = setResult(message, 'mrty', value);
    // The locale comes from the item that was found, not from the request, so the sender learns
    // which language was chosen.
    if (error == noErr)
      error =
          setReplyObject(message, 'loc ', 'mrst', coreString(readItemLocale(metaData, item), encodingUTF8));
    if (error != noErr) return error;
    return setReplyParameter(message, 'dtyp', 'ui32', readItemCode(metaData, item, 'dtyp'));
  });
}

OSErr KMSetMetaDataPropertyWithMessage(OSType, OSType property, ComponentMessage message,
                                       KMMetaDataContext metaData) {
  return withoutExceptions([&]() -> OSErr {
    MetaDataRequest request;
    MetaDataValue value;
    // With isSet true, a property that takes its key from the message keeps the storage format it
    // names.
    OSErr error = readMetaDataRequest(message, property, true, &request);
    if (error == noErr) error = readMetaDataValue(message, &value);
    if (error == noErr) error = SetMetaDataValue(metaData, request, value);
    if (error == noErr) error = setReplyParameter(message, 'dtyp', 'ui32', value.type);
    // The reply repeats the locale of the request and does not ask the item; an absent one is
    // answered as an empty string.
    return error == noErr ? setReplyObject(message, 'loc ', 'mrst',
                                           coreString(request.locale.value_or(""), encodingUTF8))
                          : error;
  });
}

OSErr KMDoMetaDataCommandWithMessage(OSType command, ComponentMessage message, KMMetaDataContext metaData) {
  return withoutExceptions([&]() -> OSErr {
    if (command != 'amta' && command != 'rmta') return unknownCommand;
    MetaDataRequest request;
    // Stays when the message names no format. It must be settled before the key is read, as
    // readMetaDataKey derives the key format from it.
    request.storageFormat = 'mdta';
    OSErr error = readStorageFormat(message, &request.storageFormat);
    if (error == noErr) error = readMetaDataKey(message, request.storageFormat, &request);
    if (error != noErr) return error;
    if (command == 'amta') {
      MetaDataValue value;
      error = readMetaDataLocale(message, &request.locale);
      if (error == noErr) error = readMetaDataValue(message, &value);
      return error != noErr ? error : AddMetaDataValue(metaData, request, value);
    }
    KMMetaDataItem item = 0;
    // Without 'indx' the index stays 1. No locale is read for a removal, so the user's languages
    // decide among items of the same key.
    error = getOptionalParameter(message, 'indx', 'ui32', &request.index);
    if (error == noErr) error = GetMetaDataItemForKey(metaData, request, &item);
    return error != noErr ? error : KMMetaDataRemoveItem_priv(metaData, item);
  });
}
