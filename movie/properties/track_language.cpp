#include "movie/properties/track_language.h"

#include <cstring>

#include "host/memory.h"
#include "host/mirel/locale.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/text.h"
#include "kinemo/errors.h"
#include "movie/handles.h"
#include "movie/media.h"
#include "movie/records.h"

namespace {

// How many bytes of the string come before anything that is not ASCII.
MRIndex asciiLength(MRStringRef string) {
  MRIndex length = 0;
  MRStringGetBytes(string, {0, MRStringGetLength(string)}, encodingASCII, 0, false, nullptr, 0, &length);
  return length;
}

OSErr store(Track track, MRStringRef tag) {
  Media media = (*track)->media;
  if (!isMedia(media)) return invalidMedia;
  OwnedHandle text;
  if (tag) {
    const MRIndex length = asciiLength(tag);
    OSErr error = noErr;
    text = OwnedHandle(QRMemNewHandleClear(length + 1, &error));
    if (!text) return error;
    MRStringGetBytes(tag, {0, MRStringGetLength(tag)}, encodingASCII, 0, false, *Handle{text}, length,
                     nullptr);
  }
  const OwnedHandle old((*media)->extendedLanguageTag);
  const bool isNew = !EqualHandles_priv(old, text);
  (*media)->extendedLanguageTag = text.release();
  if (isNew) BumpMediaSeed_priv(media);
  return noErr;
}

OSErr copyTag(Track track, MRStringRef* tag) {
  *tag = nullptr;
  Media media = (*track)->media;
  if (!isMedia(media)) return invalidMedia;
  if (Handle text = (*media)->extendedLanguageTag) {
    *tag = MRStringCreateWithCString(nullptr, *text, encodingASCII);
  }
  return noErr;
}

// A part of the locale that can stand in a tag, or NULL.
MRStringRef partOf(MRLocaleRef locale, MRStringRef key) {
  const auto part = static_cast<MRStringRef>(MRLocaleGetValue(locale, key));
  return part && asciiLength(part) > 0 ? part : nullptr;
}

template <typename T>
T referenceAt(const void* value) {
  T reference = nullptr;
  std::memcpy(&reference, value, sizeof reference);
  return reference;
}

}  // namespace

OSErr getLanguageTag(Track track, OSType, void* value) {
  MRStringRef tag = nullptr;
  const OSErr error = copyTag(track, &tag);
  std::memcpy(value, &tag, sizeof tag);
  return error;
}
OSErr setLanguageTag(Track track, OSType, std::uint32_t, const void* value) {
  return value ? store(track, referenceAt<MRStringRef>(value)) : paramErr;
}

OSErr getLocale(Track track, OSType, void* value) {
  Owned<MRStringRef> tag;
  const OSErr error = copyTag(track, tag.out());
  MRLocaleRef locale = nullptr;
  if (tag) {
    const Owned<MRStringRef> identifier(MRLocaleCreateCanonicalLocaleIdentifierFromString(nullptr, tag));
    locale = MRLocaleCreate(nullptr, identifier);
  }
  std::memcpy(value, &locale, sizeof locale);
  return error;
}
OSErr setLocale(Track track, OSType, std::uint32_t, const void* value) {
  if (!value) return paramErr;
  const auto locale = referenceAt<MRLocaleRef>(value);
  MRStringRef language = locale ? partOf(locale, kMRLocaleLanguageCode) : nullptr;
  if (!language) return store(track, nullptr);
  MRStringRef country = partOf(locale, kMRLocaleCountryCode);
  if (!country) return store(track, language);
  const Owned<MRStringRef> tag(
      MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("%@-%@"), language, country));
  return store(track, tag);
}
