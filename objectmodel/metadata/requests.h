// What a message says of metadata: which item is meant, and its value.
#pragma once

#include <optional>
#include <string>

#include "host/mirel/mirel.h"
#include "kinemo/messages.h"
#include "metadata/metadata.h"

struct MetaDataRequest {
  OSType storageFormat = 0, keyFormat = 0;  // 0 stands for all storage formats
  std::string key;                          // the bytes; a code in the machine's order
  std::uint32_t index = 1;
  std::optional<std::string> locale;  // an empty one is an item's without a language; none: whatever suits

  // Where an item goes that is new, unless the film has a better place.
  OSType formatForNew() const;
};

struct MetaDataValue {
  std::string bytes;
  std::uint32_t type = metaDataBytes;
};

std::string bytesOf(OSType code);
// Whether the keys of a format are four-character codes.
bool hasCodes(OSType keyFormat);

// A property names an item, or a format in which the message has the key. `isSet`: to store a value.
// One under a common key goes into the item that a question would find.
[[nodiscard]] OSErr readMetaDataRequest(ComponentMessage message, OSType property, bool isSet,
                                        MetaDataRequest* request);
// The parts of a request by themselves. One that the message lacks stays as it is.
[[nodiscard]] OSErr readStorageFormat(ComponentMessage message, OSType* storageFormat);
[[nodiscard]] OSErr readMetaDataKey(ComponentMessage message, OSType storageFormat, MetaDataRequest* request);
[[nodiscard]] OSErr readMetaDataLocale(ComponentMessage message, std::optional<std::string>* locale);

[[nodiscard]] OSErr readMetaDataValue(ComponentMessage message, MetaDataValue* value);
