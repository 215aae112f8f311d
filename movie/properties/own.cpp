// What a movie says about itself, its chapters, and what helps developers.
#include <algorithm>
#include <cmath>

#include "dataobjects/parameters.h"
#include "foundation/data_references.h"
#include "host/memory.h"
#include "host/mirel/array.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/object_messages.h"
#include "kinemo/objects.h"
#include "metadata/metadata.h"
#include "movie/chapters.h"
#include "movie/data_size.h"
#include "movie/load_state.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/properties/kept.h"
#include "movie/properties/table.h"
#include "movie/records.h"
#include "movie/track_properties.h"
#include "movie/track_references.h"
#include "moviefile/movie_references.h"
#include "moviefile/movie_status.h"
#include "moviefile/opening.h"
#include "output/visual_context.h"

namespace {

// --- 'moov'

OSErr getExtendsAtom(const PropertyRead& read) { return read.answer((*read.owner)->info.movieExtendsAtom); }
// The presence of the movie extends atom alone decides.
OSErr getIsFragmented(const PropertyRead& read) {
  return read.answer((*read.owner)->info.movieExtendsAtom != nullptr);
}

OSErr getDataSize(const PropertyRead& read) {
  std::int64_t size = 0;
  const OSErr error =
      GetMovieDataSize64WithFlags(read.owner, 0, (*read.owner)->duration, &size, enabledTracksOnly);
  // The size is handed out also when the call failed, so the reader's variable is set in either
  // case.
  read.put(size);
  return error;
}

OSErr getStatus(const PropertyRead& read) { return read.answer(mvCopyMovieStatusObject(read.owner)); }

// What the movie's status object answers, or else a value that stands for a movie that is all there.
template <typename T, T complete>
OSErr getFromStatus(const PropertyRead& read) {
  // Owned here and released at the end, also on the early return. A movie without a status object
  // answers 100 for '%ply' and '%pth' and false for 'plcc'.
  const Owned<KMMovieStatus> status(mvCopyMovieStatusObject(read.owner));
  if (!status) return read.answer(complete);
  return KMMovieStatusGetProperty_priv(status, read.propertyClass, read.property, read.size, read.value,
                                       read.sizeUsed);
}

OSErr getPlayability(const PropertyRead& read) {
  return read.answer(KMGetMoviePlayabilityState_priv(read.owner));
}
// Load states are compared by size, so later ones count as well: 1000 gives false, 2000 and 20000
// give true.
OSErr getStructureIsAvailable(const PropertyRead& read) {
  constexpr std::int32_t structureIsThere = 2000;
  return read.answer(GetMovieLoadState_priv(read.owner) >= structureIsThere);
}

// The caller owns the name. It is written only after both steps have succeeded, so after an error
// from them the caller's variable is as it was.
OSErr copyMovieNameFromDataRef(Movie movie, MRStringRef* name) {
  OwnedHandle dataRef;
  OSType type = 0;
  OSErr error = GetMovieAnchorDataRef_priv(movie, dataRef.out(), &type, nullptr);
  Owned<MRStringRef> target;
  if (error == noErr) error = KMGetDataReferenceTargetNameMRString_priv(dataRef, type, target.out());
  if (error != noErr) return error;
  // Users know the file as it is called in its folder.
  *name = type == 'alis' ? exchangeColonsAndSlashes(target).give() : target.give();
  // Both steps succeeded, so a missing string here can only mean that it could not be made.
  return *name ? OSErr{noErr} : memFullErr;
}

// A name in the metadata goes before the name of the file.
OSErr getName(const PropertyRead& read) {
  MRStringRef name = nullptr;
  OSErr error = copyMetaDataText(read.owner, 'name', &name);
  if (error != noErr) error = copyMovieNameFromDataRef(read.owner, &name);
  // Answered on failure too: neither source has touched the variable then, so the reader gets null
  // together with the error.
  read.answer(name);
  return error;
}

OSErr getIdentifier(const PropertyRead& read) { return read.put((*read.owner)->movieUUID); }

OSErr getNope(const PropertyRead& read) { return read.answer((*read.owner)->loading.nopeValue); }
// The listeners hear of it when the movie is next served.
OSErr setNope(const PropertyWrite& write) {
  MovieLoading& loading = (*write.owner)->loading;
  const auto value = write.as<std::int32_t>();
  // Setting the same value again leaves nopeChanged alone, so listeners are not told of a change
  // that was none.
  if (value == loading.nopeValue) return noErr;
  loading.nopeValue = value;
  loading.nopeChanged = true;
  return noErr;
}

// True when brightness, hue, contrast and saturation are all neutral, which is 0 for the first two
// and 1 for the others.
bool looksAsItIs(Movie movie) {
  const struct {
    OSErr (*get)(Movie, float*, std::uint32_t);
    float neutral;
  } adjustments[] = {{GetMovieVisualBrightness, 0},
                     {GetMovieVisualHue, 0},
                     {GetMovieVisualContrast, 1},
                     {GetMovieVisualSaturation, 1}};
  for (const auto& adjustment : adjustments) {
    // Starts out neutral, so a getter that fails without writing a value counts as no adjustment.
    float value = adjustment.neutral;
    adjustment.get(movie, &value, 0);
    // A contrast of 1.0005 still passes as neutral, one of 1.01 does not. The comparison is
    // negated so that a value that is not a number counts as an adjustment; with a plain
    // greater-than it would pass.
    if (!(std::fabs(value - adjustment.neutral) <= 0.001f)) return false;
  }
  return true;
}

// Whether the movie can be shown by showing the samples of its only picture track.
OSErr getVideoIsSufficient(const PropertyRead& read) {
  constexpr std::int32_t enabledWithCharacteristic = matchesMediaCharacteristic | onlyEnabledTracks;
  Track track = GetMovieIndTrackType_priv(read.owner, 1, 'eyes', enabledWithCharacteristic);
  // Asking for a second picture track is how the first is shown to be the only one. A clip or a
  // colour adjustment also rules out the samples alone, as they show neither.
  bool answer = track && !GetMovieIndTrackType_priv(read.owner, 2, 'eyes', enabledWithCharacteristic) &&
                !(*read.owner)->space.clipRgn && looksAsItIs(read.owner);
  // The samples are examined only if all the cheaper conditions hold, and that includes that there
  // is a track.
  const OSErr error =
      answer ? areTrackVideoSamplesSufficientForVisualRendering(track, &answer) : OSErr{noErr};
  read.put(answer);
  return error;
}

// --- 'chap'

OSErr getChapters(const PropertyRead& read) {
  Owned<MRArrayRef> chapters;
  const OSErr error = GetMovieChapterList(read.owner, chapters.out());
  return error == noErr ? read.put(chapters.give()) : error;
}

// Chapters without a name are left out, so a place in this list need not be the place in the
// chapter list: of three chapters with the second unnamed, the second name belongs to the third
// chapter.
OSErr getChapterNames(const PropertyRead& read) {
  Owned<MRArrayRef> chapters;
  const OSErr error = GetMovieChapterList(read.owner, chapters.out());
  if (error != noErr) return error;
  Owned<MRMutableArrayRef> names;
  for (MRIndex i = 0; i < MRArrayGetCount(chapters); ++i) {
    const auto chapter = static_cast<MRDictionaryRef>(MRArrayGetValueAtIndex(chapters, i));
    const void* name = MRDictionaryGetValue(chapter, MRLiteral("Name"));
    if (!name) continue;
    // The array is made for the first name that is found. If no chapter has one, the answer is
    // null and not an empty array.
    if (!names) names = Owned(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
    if (!names) return memFullErr;
    // The name is only borrowed from the chapter. The array retains it, so it outlives the chapter
    // list, which is released on return.
    MRArrayAppendValue(names, name);
  }
  return read.answer(names.give());
}

// Takes the first chapter track that an enabled track refers to, in the order of the tracks.
// Reference indexes start at 1. The result is 0 if there is none.
std::int32_t referredChapterTrack(Movie movie) {
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Track track = (*movie)->tracks[i];
    if (!((*track)->versionFlags & trackEnabled)) continue;
    // The places of lists that were deleted stay.
    for (std::int32_t index = 1; index <= GetTrackReferenceCount_priv(track, 'chap'); ++index) {
      // Such a place gives no track, so the search goes on with the next index instead of ending
      // here.
      if (Track chapters = GetTrackReference_priv(track, 'chap', index)) return (*chapters)->trackID;
    }
  }
  return 0;
}
OSErr getChapterTrack(const PropertyRead& read) {
  // The client's choice was stored by keep under this same class and property; 0 stands for no
  // choice. Whether the track still exists is checked at each read, and the stored choice is not
  // changed.
  std::int32_t trackID = keptValue<std::int32_t>(read.owner, read.propertyClass, read.property, 0);
  // The one that a client has chosen may be gone.
  if (!PrivateGetMovieTrack_priv(read.owner, trackID)) trackID = referredChapterTrack(read.owner);
  return read.put(trackID);
}

// --- 'kdbg': the log of inserted segments

constexpr Size logEntrySize = 8;

OSErr getLogIsOn(const PropertyRead& read) { return read.answer((*read.owner)->info.insertLogEnabled); }
OSErr setLogIsOn(const PropertyWrite& write) {
  MovieInformation& info = (*write.owner)->info;
  // Switching on a log that is already on must not throw away its entries.
  if (write.isTrue() == info.insertLogEnabled) return noErr;
  if (write.isTrue()) {
    // Switching on starts an empty log; the old one is disposed of at the end of this block.
    // Switching off leaves the entries, so that they can still be read through '=lpi'.
    OwnedHandle old(info.insertLog);
    info.insertLog = nullptr;
    info.insertLogCount = 0;
  }
  info.insertLogEnabled = write.isTrue();
  return noErr;
}
// The reader gets a copy, so later entries do not change it. Without a log the answer is a null
// handle.
OSErr getLog(const PropertyRead& read) {
  const MovieInformation& info = (*read.owner)->info;
  Handle copy = nullptr;
  if (info.insertLog) {
    // The handle may have more room than is filled: 3 entries in a handle of 80 bytes give a copy
    // of 24. The handle's size is the upper limit, so that a count that is too high does not read
    // past its end.
    const Size size =
        std::min(static_cast<Size>(info.insertLogCount) * logEntrySize, QRMemGetHandleSize(info.insertLog));
    // Allocating the copy may move unlocked blocks, and the pointer into the log has to hold until
    // the bytes are copied.
    const HandleLock lock(info.insertLog);
    const OSErr error = QRMemPtrToHand(*info.insertLog, &copy, size);
    if (error != noErr) return error;
  }
  return read.answer(copy);
}
OSErr getTedm(const PropertyRead& read) { return read.answer((*read.owner)->info.tedmFlag); }

// clang-format off
constexpr MovieRow ownRows[] = {
    {'moov', '%ply', {'long', 4, readOnly}, getFromStatus<std::int32_t, 100>, nullptr},
    {'moov', '%pth', {'long', 4, readOnly}, getFromStatus<std::int32_t, 100>, nullptr},
    {'moov', 'actv', {'comp', 8, readOnly}, getDataSize, nullptr},
    {'moov', 'mcid', {'uuid', 16, readOnly}, getIdentifier, nullptr},
    {'moov', 'mofy', {'bool', 1, readOnly}, getIsFragmented, nullptr},
    {'moov', 'mvex', {'hndl', address, readOnly}, getExtendsAtom, nullptr},
    {'moov', 'mvsa', {'bool', 1, readOnly | propertyNotifies}, getStructureIsAvailable, nullptr},
    {'moov', 'name', {'mrst', address, readOnly | newObject}, getName, nullptr},
    {'moov', 'nope', {'long', 4, readWrite | propertyNotifies}, getNope, setNope, true},
    {'moov', 'plcc', {'bool', 1, readOnly}, getFromStatus<bool, false>, nullptr},
    {'moov', 'ply?', {'ui32', 4, readOnly | propertyNotifies}, getPlayability, nullptr},
    {'moov', 'stat', {'mrty', address, readOnly | newObject}, getStatus, nullptr},
    {'moov', 'vsuf', {'bool', 1, readOnly}, getVideoIsSufficient, nullptr},
    {'chap', 'clst', {'mrar', address, readOnly | newObject}, getChapters, nullptr},
    {'chap', 'cnlt', {'mrar', address, readOnly | newObject}, getChapterNames, nullptr},
    {'chap', 'ctid', {'ui32', 4, readWrite}, getChapterTrack, keep},
    {'kdbg', '=lpi', {'hndl', address, readOnly}, getLog, nullptr},
    {'kdbg', '?lpi', {'bool', 1, readWrite}, getLogIsOn, setLogIsOn},
    {'kdbg', 'tedm', {'bool', 1, readOnly}, getTedm, nullptr},
};
// clang-format on

}  // namespace

// Asks the metadata by a message: the 'getp' question carries the key, and the answer comes back
// in its parameter 'rslt'. Each step runs only if the ones before it succeeded. The text is
// written on success only, and then the caller owns it; getName relies on its variable being
// untouched after an error.
OSErr copyMetaDataText(Movie movie, OSType commonKey, MRStringRef* text) {
  KMMetaDataContext metaData = nullptr;
  Owned<ComponentMessage> question;
  Owned<MRTypeRef> value;
  OSErr error = KMCopyMovieMetaData_priv(movie, &metaData);
  if (error == noErr) error = KMCreateMessage(question.out(), 0, nullptr, 'getp', commonKey, nullptr, 0, 0);
  if (error == noErr) error = KMGetMetaDataPropertyWithMessage('meta', commonKey, question, metaData);
  if (error == noErr) error = getParameter(question, 'rslt', 'mrty', &value);
  // Stands before the error is looked at, so that the reference is given back on each path.
  KMMetaDataRelease_priv(metaData);
  if (error != noErr) return error;
  // The value may be of some other type, such as a number, and the cast below does not check that.
  // Anything but a string counts as an item that is not there.
  if (!value || MRGetTypeID(value) != MRStringGetTypeID()) return noSuchMetaDataItem;
  *text = static_cast<MRStringRef>(value.give());
  return noErr;
}

std::span<const MovieRow> ownProperties() { return ownRows; }
