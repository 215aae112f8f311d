#include "movie/properties/track_language.h"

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

OSErr storeLanguage(Track track, MRStringRef tag) {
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

}  // namespace

OSErr getLanguageTag(const ReadOf<Track>& read) {
  MRStringRef tag = nullptr;
  const OSErr error = copyTag(read.owner, &tag);
  read.answer(tag);
  return error;
}
OSErr setLanguageTag(const WriteOf<Track>& write) {
  return storeLanguage(write.owner, write.as<MRStringRef>());
}

OSErr getLocale(const ReadOf<Track>& read) {
  Owned<MRStringRef> tag;
  const OSErr error = copyTag(read.owner, tag.out());
  MRLocaleRef locale = nullptr;
  if (tag) {
    const Owned<MRStringRef> identifier(MRLocaleCreateCanonicalLocaleIdentifierFromString(nullptr, tag));
    locale = MRLocaleCreate(nullptr, identifier);
  }
  read.answer(locale);
  return error;
}
OSErr setLocale(const WriteOf<Track>& write) {
  const Track track = write.owner;
  const auto locale = write.as<MRLocaleRef>();
  MRStringRef language = locale ? partOf(locale, kMRLocaleLanguageCode) : nullptr;
  if (!language) return storeLanguage(track, nullptr);
  MRStringRef country = partOf(locale, kMRLocaleCountryCode);
  if (!country) return storeLanguage(track, language);
  const Owned<MRStringRef> tag(
      MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("%@-%@"), language, country));
  return storeLanguage(track, tag);
}
