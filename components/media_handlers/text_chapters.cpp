// Text as the chapters of a movie.
#include <algorithm>
#include <cstring>

#include "handler.h"
#include "host/memory.h"
#include "host/mirel/array.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "kinemo/errors.h"
#include "kinemo/media.h"
#include "kinemo/properties.h"
#include "kinemo/tracks.h"
#include "render.h"

namespace {

// The list is handed out with a reference of its own, taken in copyChapters, which the receiver
// has to release.
constexpr std::uint32_t newObject = propertyIsReadable | propertyIsRetained | propertyIsObject;

bool put(MRMutableDictionaryRef chapter, MRStringRef key, TimeValue64 value) {
  const auto time = static_cast<std::int32_t>(value);
  const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberSInt32, &time));
  if (number) MRDictionarySetValue(chapter, key, number);
  return number != nullptr;
}

// Each title begins a chapter, in the order in which the track shows them.
OSErr readChapters(MediaHandler* handler, MRMutableArrayRef chapters, bool* areAllThere) {
  const Track track = handler->display.track;
  // Without a track the end is 0, so the loop does not run and the list stays empty, without an
  // error.
  const TimeValue end = track ? GetTrackDuration(track) : 0;
  int titlesLeft = 1 << 16;  // damaged films claim to have millions
  for (TimeValue64 time = 0; time < end && titlesLeft > 0;) {
    const ShownSample shown = shownSampleAt(handler, static_cast<TimeValue>(time), Playable::everywhere);
    // Time moves on by at least 1 even if the sample claims to end no later than it was asked for,
    // or the loop could stand still. This comes before the first "continue", so that skipped
    // samples move it too.
    time = std::max(shown.end, time + 1);
    if (shown.number == 0) continue;
    --titlesLeft;
    Owned<MRStringRef> name;
    const OSErr error = copyTextOf(handler, shown, name.out());
    // Lack of memory gives up the whole list. Another error costs just this title, and marks the
    // list as incomplete so that copyChapters reads it anew next time.
    if (error == memFullErr) return error;
    if (error != noErr) *areAllThere = false;
    // Between two titles there may be a text that says nothing.
    if (error != noErr || MRStringGetLength(name) == 0) continue;
    const Owned<MRMutableDictionaryRef> chapter(
        MRDictionaryCreateMutable(nullptr, 3, &kMRObjectElements, &kMRObjectElements));
    // A chapter ends with its own sample, not where the next title begins, so a text that says
    // nothing leaves a gap between two chapters.
    if (!chapter || !put(chapter, MRLiteral("StartTime"), shown.start) ||
        !put(chapter, MRLiteral("EndTime"), shown.end))
      return memFullErr;
    MRDictionarySetValue(chapter, MRLiteral("Name"), name);
    MRArrayAppendValue(chapters, chapter);
  }
  return noErr;
}

OSErr copyChapters(MediaHandler* handler, MRTypeRef* value) {
  KeptChapters& kept = handler->chapters;
  const std::uint32_t changes = handler->display.changes;
  const std::int16_t language = GetMediaLanguage(handler->media);
  // The kept list serves again while it is complete and neither the display's count of changes nor
  // the language of the media differs from when it was read.
  if (!kept.areAllThere || kept.changes != changes || kept.language != language) {
    const Owned<MRMutableArrayRef> chapters(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
    if (!chapters) return memFullErr;
    bool areAllThere = true;
    if (const OSErr error = readChapters(handler, chapters, &areAllThere)) return error;
    // Replaced after reading has succeeded; a failure above returns with the former list still in
    // place.
    kept = {Owned<MRArrayRef>::retained(chapters), areAllThere, changes, language};
  }
  *value = MRRetain(kept.list.get());
  return noErr;
}

bool isChapterList(OSType propertyClass, OSType property) {
  return propertyClass == 'chap' && property == 'clst';
}

}  // namespace

OSErr getTextPropertyInfo(MediaHandler*, OSType propertyClass, OSType property, OSType* type,
                          std::uint32_t* size, std::uint32_t* flags) {
  if (!isChapterList(propertyClass, property)) return noSuchProperty;
  store(type, OSType{'mrar'});
  store(size, sizeof(MRArrayRef));
  store(flags, newObject);
  return noErr;
}

OSErr getTextProperty(MediaHandler* handler, OSType propertyClass, OSType property, std::uint32_t size,
                      void* value, std::uint32_t* used) {
  // The chapter list is the one property answered here; requests for others are passed on with
  // their arguments unchanged.
  if (!isChapterList(propertyClass, property))
    return getMissingComponents(handler, propertyClass, property, size, value, used);
  if (!value) return paramErr;
  if (size < sizeof(MRArrayRef)) return bufferTooSmall;
  MRTypeRef chapters = nullptr;
  const OSErr error = copyChapters(handler, &chapters);
  // Copied after a failure too: the pointer is then still null, so the caller does not find an old
  // value there. Copying bytes asks nothing of the alignment of the caller's buffer.
  std::memcpy(value, &chapters, sizeof chapters);
  store(used, sizeof chapters);
  return error;
}
