/*
 * Answers questions about audio formats, each known by a property code. A table leads from the
 * code to the function that builds the value as bytes. Both entry points build the whole value:
 * one reports only its size, the other copies it out. Where the value is an object, its bytes are
 * a pointer, and the reference passes to the caller only with the copy.
 */
#include "host/sonivar/format_service.h"

#include <algorithm>
#include <iterator>

#include "host/errors.h"

namespace {

constexpr struct {
  OSType property;
  std::int32_t (*answer)(const AudioBytes& specifier, AudioBytes* value);
  bool isObject;
} properties[] = {
    {'cmpl', expandLayoutTag, false}, {'cmpb', expandLayoutBitmap, false},
    {'cmpt', findLayoutTag, false},   {'lonm', nameLayout, true},
    {'fnam', nameFormat, true},       {'essd', describeElementaryStream, false},
    {'esbr', findBitRate, false},     {'flst', listFormats, false},
};

std::int32_t answer(OSType property, std::uint32_t specifierSize, const void* specifier, AudioBytes* value,
                    bool* isObject) {
  const auto* const found = std::find_if(std::begin(properties), std::end(properties),
                                         [&](const auto& each) { return each.property == property; });
  if (found == std::end(properties)) return unsupportedAudioProperty;
  // Refused for every property, even with a size of zero.
  if (!specifier) return badAudioSpecifierSize;
  const auto* const bytes = static_cast<const std::uint8_t*>(specifier);
  *isObject = found->isObject;
  return found->answer(AudioBytes(bytes, bytes + specifierSize), value);
}

void releaseObject(const AudioBytes& value) {
  MRTypeRef object = nullptr;
  std::memcpy(&object, value.data(), sizeof object);
  MRRelease(object);
}

}  // namespace

std::int32_t AudioFormatGetPropertyInfo(OSType property, std::uint32_t specifierSize, const void* specifier,
                                        std::uint32_t* size) {
  return withoutExceptions([&]() -> std::int32_t {
    AudioBytes made;
    bool isObject = false;
    const std::int32_t error = answer(property, specifierSize, specifier, &made, &isObject);
    if (error != 0) return error;
    *size = static_cast<std::uint32_t>(made.size());
    // The object was made only to be measured, so its reference is given up here.
    if (isObject) releaseObject(made);
    return 0;
  });
}

std::int32_t AudioFormatGetProperty(OSType property, std::uint32_t specifierSize, const void* specifier,
                                    std::uint32_t* size, void* value) {
  return withoutExceptions([&]() -> std::int32_t {
    AudioBytes made;
    bool isObject = false;
    const std::int32_t error = answer(property, specifierSize, specifier, &made, &isObject);
    if (error != 0) return error;
    // Too little room copies nothing and leaves size as it was. The object must be released, as
    // the caller never receives it.
    if (*size < made.size()) {
      if (isObject) releaseObject(made);
      return badAudioSpecifierSize;
    }
    std::memcpy(value, made.data(), made.size());
    *size = static_cast<std::uint32_t>(made.size());
    return 0;
  });
}
