// Export sessions as property lists.
#include "editing/conversion/export_session.h"
#include "editing/conversion/exporters.h"
#include "editing/copy_as_it_is.h"
#include "host/drop_error.h"
#include "host/mirel/mirel.h"
#include "host/mirel/property_list.h"
#include "kinemo/apertures.h"
#include "kinemo/calls/movie_exporter.h"
#include "kinemo/error_numbers.h"
#include "kinemo/visual_units.h"
#include "metadata/user_data.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/records.h"
#include "moviefile/movie_files.h"
#include "moviefile/movie_references.h"
#include "moviefile/open/from_properties.h"

namespace {

// --- Writing

class Writer {
 public:
  // The list may fail to be made. That is noticed by add() and writeInto(), so callers need not
  // check after each entry.
  Writer() : list_(MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements)) {}

  void number(MRStringRef key, std::uint32_t value) {
    // Numbers are stored as signed 32 bits, and the reader casts them back. The bits survive:
    // 0x80000001 is stored as -2147483647 and read as 0x80000001 again.
    const auto bits = static_cast<std::int32_t>(value);
    add(key, Owned<MRNumberRef>(MRNumberCreate(nullptr, kMRNumberSInt32, &bits)));
  }
  void data(MRStringRef key, Handle bytes) {
    // A NULL handle becomes an empty entry instead of a missing one, which matters because the
    // reader gives up when a required key is missing.
    const Size size = bytes ? QRMemGetHandleSize(bytes) : 0;
    add(key, Owned<MRDataRef>(MRDataCreate(nullptr, bytes ? *bytes : "", static_cast<MRIndex>(size))));
  }
  // Writes all or nothing: if one entry could not be made, the handle is not touched and
  // memFullErr is returned.
  OSErr writeInto(Handle stored) {
    const Owned<MRDataRef> xml(isWhole_ && list_ ? MRPropertyListCreateXMLData(nullptr, list_) : nullptr);
    return xml ? QRMemPtrToXHand(MRDataGetBytes(xml), stored, static_cast<Size>(MRDataGetLength(xml)))
               : OSErr{memFullErr};
  }

 private:
  template <typename Value>
  void add(MRStringRef key, const Owned<Value>& value) {
    // Once false it stays so, and later entries are dropped.
    isWhole_ = isWhole_ && list_ && value;
    if (isWhole_) MRDictionarySetValue(list_, key, value.get());
  }

  Owned<MRMutableDictionaryRef> list_;
  bool isWhole_ = true;
};

// --- Reading

class Reader {
 public:
  // Text that is no property list leaves list_ empty, which isList() then tells.
  explicit Reader(Handle stored) {
    const Owned<MRDataRef> xml(
        MRDataCreate(nullptr, *stored, static_cast<MRIndex>(QRMemGetHandleSize(stored))));
    if (xml)
      list_.reset(MRPropertyListCreateFromXMLData(nullptr, xml, kMRPropertyListMutableContainers, nullptr));
  }
  // Must be asked before the other calls, since at() casts whatever was read to a dictionary. A
  // property list may as well be an array or a single value.
  bool isList() const { return list_ && MRGetTypeID(list_) == MRDictionaryGetTypeID(); }

  // False when it is missing, or of another kind.
  template <typename Number>
  bool number(MRStringRef key, Number* value) const {
    // The kind is checked before the cast, as the list may come from anywhere. When the answer is
    // false, *value keeps what it had, so a default set by the caller remains.
    const MRTypeRef found = at(key);
    std::int32_t number = 0;
    if (!found || MRGetTypeID(found) != MRNumberGetTypeID() ||
        !MRNumberGetValue(static_cast<MRNumberRef>(found), kMRNumberSInt32, &number)) {
      return false;
    }
    *value = static_cast<Number>(number);
    return true;
  }
  // Makes a new handle that the caller's OwnedHandle owns. False also when there was no memory for
  // it.
  bool data(MRStringRef key, OwnedHandle* value) const {
    const MRTypeRef found = at(key);
    if (!found || MRGetTypeID(found) != MRDataGetTypeID()) return false;
    const auto bytes = static_cast<MRDataRef>(found);
    return QRMemPtrToHand(MRDataGetBytes(bytes), value->out(), static_cast<Size>(MRDataGetLength(bytes))) ==
           noErr;
  }

 private:
  MRTypeRef at(MRStringRef key) const {
    return MRDictionaryGetValue(static_cast<MRDictionaryRef>(list_.get()), key);
  }
  Owned<MRTypeRef> list_;
};

// Finds and opens the exporter that was described, and gives it its stored settings. All six
// entries are required. The session owns the instance from the moment it is opened, also if the
// settings are then refused.
bool openExporter(const Reader& list, KMExportSessionRecord* session) {
  ComponentDescription wanted{};
  OwnedHandle settings;
  if (!list.number(MRLiteral("ComponentType"), &wanted.type) || wanted.type != 'spit' ||
      !list.number(MRLiteral("ComponentSubType"), &wanted.subtype) ||
      !list.number(MRLiteral("ComponentManufacturer"), &wanted.manufacturer) ||
      !list.number(MRLiteral("ComponentFlags"), &wanted.flags) ||
      !list.number(MRLiteral("ComponentFlagsMask"), &wanted.flagsMask) ||
      !list.data(MRLiteral("ComponentSettings"), &settings)) {
    return false;
  }
  // An exporter that is no longer installed ends the restoring here.
  const Component component = FindNextComponent(nullptr, &wanted);
  if (!component || OpenAComponent(component, session->ownExporter.out()) != noErr) return false;
  session->exporter = session->ownExporter;
  // Comes before the settings, so that they are given to an exporter that has been begun.
  beginExporter(session->exporter);
  return MovieExportSetSettingsFromAtomContainer(session->exporter, Handle{settings}) == noErr;
}

// Opens the movie from the stored handle. The pitch has to be known beforehand, because it is one
// of the properties the movie is opened with.
bool openMovie(const Reader& list, KMExportSessionRecord* session) {
  OwnedHandle stored;
  std::int32_t preservesPitch = 0;
  if (!list.data(MRLiteral("Movie"), &stored) || !list.number(MRLiteral("PreservePitch"), &preservesPitch))
    return false;
  // The properties are given by address, so the handle needs a variable of its own. That and the
  // two flags must live until the call has returned.
  Handle place = stored;
  bool isOn = true, pitch = preservesPitch != 0;
  KMNewMovieProperty wishes[] = {{'dloc', 'rezh', sizeof place, &place, 0},
                                 {'mprp', 'actv', sizeof isOn, &isOn, 0},
                                 {'mins', 'aurn', sizeof isOn, &isOn, 0},
                                 {'audi', 'aucp', sizeof pitch, &pitch, 0}};
  const OSErr error = NewMovieFromProperties_priv(std::size(wishes), wishes, 0, nullptr, &session->movie);
  // Set before the error is looked at: a movie that came along with an error is owned by the
  // session too and not lost.
  session->ownsMovie = session->movie != nullptr;
  return error == noErr && session->movie;
}

// How its pictures are to be exported. What the movie cannot do is no failure.
void setPictures(Movie movie) {
  // All four parts at their highest value, which is an opaque white.
  const ARGBColor white{0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF};
  const bool isOn = true;
  dropError("a movie without pictures has no ground",
            KMSetMovieProperty_priv(movie, 'visu', 'mbxc', sizeof white, &white));
  dropError("a movie without pictures has no ground",
            KMSetMovieProperty_priv(movie, 'visu', 'mbxd', sizeof isOn, &isOn));
  // Stored in big-endian order in the user data; assigning it to mode converts it.
  Big<OSType> kept = 0;
  bool hasApertures = false;
  OSType mode = classicAperture;
  // A mode that the movie's user data names wins. Without one, a movie that says it has apertures
  // gets the clean one, and the others stay with the classic one.
  if (PrivateGetUserDataItem_priv(GetMovieUserData_priv(movie), &kept, sizeof kept, 'apmd', 1) == noErr) {
    mode = kept;
  } else if (KMGetMovieProperty_priv(movie, 'visu', 'hamd', sizeof hasApertures, &hasApertures, nullptr) ==
                 noErr &&
             hasApertures) {
    mode = cleanAperture;
  }
  dropError("a movie without pictures has no aperture",
            KMSetMovieProperty_priv(movie, 'visu', 'apmd', sizeof mode, &mode));
}

}  // namespace

// Gathers everything that can fail first and fills the list afterwards. An error up to then leaves
// the stored handle as it was.
OSErr storeSession(const KMExportSessionRecord& session, Handle stored) {
  ComponentDescription exporter{};
  OSErr error = GetComponentInfo(session.exporter, &exporter, nullptr);
  if (error != noErr) return error;
  // These exporters are turned away before anything is asked of them, as openExporter could do
  // nothing without settings.
  if (exporter.subtype == 'embd' || (exporter.subtype == 'MPEG' && exporter.manufacturer == 0))
    return exporterHasNoSettings;
  if (!isMovie(session.movie)) return invalidMovie;

  // Stays false if the movie cannot answer.
  bool preservesPitch = false;
  dropError("the usual value stays",
            KMGetMovieProperty_priv(session.movie, 'audi', 'aucp', sizeof preservesPitch, &preservesPitch,
                                    nullptr));
  OwnedHandle anchor, settings;
  OSType anchorType = 0;
  std::uint32_t anchorFlags = 0;
  error = GetMovieAnchorDataRef_priv(session.movie, anchor.out(), &anchorType, &anchorFlags);
  if (error == noErr)
    error = static_cast<OSErr>(MovieExportGetSettingsAsAtomContainer(session.exporter, settings.out()));
  // An exporter may succeed and still hand out nothing. This is made a failure here, because the
  // list could not be restored.
  if (error == noErr && !Handle{settings}) error = exporterHasNoSettings;
  // Each handle is made only while there is no error, so a failure of the first is not overwritten
  // by the second.
  const OwnedHandle movie(error == noErr ? QRMemNewHandle(0, &error) : nullptr),
      playing(error == noErr ? QRMemNewHandle(0, &error) : nullptr);
  if (error == noErr) error = PutMovieIntoHandle_priv(session.movie, movie);
  // The stored movie leaves open which tracks play, the selection and the like; this second handle
  // holds them for playAsStored.
  if (error == noErr) error = getWhatPlays(session.movie, playing);
  if (error != noErr) return error;

  Writer list;
  // Both entries or neither. A movie without an anchor is stored without them, and restoring
  // accepts that.
  if (Handle{anchor}) {
    list.data(MRLiteral("Anchor"), anchor);
    list.number(MRLiteral("AnchorType"), anchorType);
  }
  list.data(MRLiteral("ComponentSettings"), settings);
  list.data(MRLiteral("Movie"), movie);
  list.data(MRLiteral("Playing"), playing);
  list.data(MRLiteral("TargetDataRef"), session.target);
  list.number(MRLiteral("ComponentType"), exporter.type);
  list.number(MRLiteral("ComponentSubType"), exporter.subtype);
  list.number(MRLiteral("ComponentManufacturer"), exporter.manufacturer);
  list.number(MRLiteral("ComponentFlags"), exporter.flags);
  // The flags serve as their own mask: what was set must be set in the exporter found later, and
  // what was clear does not matter. With flags 5 an exporter with flags 7 fits and one with flags
  // 1 does not.
  list.number(MRLiteral("ComponentFlagsMask"), exporter.flags);
  list.number(MRLiteral("TargetDataRefType"), session.targetType);
  list.number(MRLiteral("Flags"), session.flags);
  list.number(MRLiteral("Creator"), session.creator);
  list.number(MRLiteral("FileType"), session.fileType);
  list.number(MRLiteral("PreservePitch"), preservesPitch);
  // A missing entry means the whole movie. The ID is stored because a track's address means
  // nothing to whoever opens the list.
  if (isTrack(session.onlyTrack))
    list.number(MRLiteral("OnlyTrackID"), static_cast<std::uint32_t>((*session.onlyTrack)->trackID));
  return list.writeInto(stored);
}

// False if an entry the export cannot do without is missing or of the wrong kind, or if the
// exporter or movie does not open. The session may be partly filled by then, and what it already
// owns stays with it. Anchor, playing state and single track are optional.
bool restoreSession(Handle stored, KMExportSessionRecord* session) {
  const Reader list(stored);
  if (!list.isList() || !openExporter(list, session)) return false;
  if (!list.number(MRLiteral("TargetDataRefType"), &session->targetType) ||
      !list.number(MRLiteral("Flags"), &session->flags) ||
      !list.number(MRLiteral("Creator"), &session->creator) ||
      !list.number(MRLiteral("FileType"), &session->fileType) ||
      !list.data(MRLiteral("TargetDataRef"), &session->target) || !openMovie(list, session)) {
    return false;
  }
  OwnedHandle anchor;
  OSType anchorType = 0;
  // The type is of use only with its reference, so both must be there.
  if (list.number(MRLiteral("AnchorType"), &anchorType) && list.data(MRLiteral("Anchor"), &anchor))
    dropError("references that need none are found without it",
              SetMovieAnchorDataRef_priv(session->movie, anchor, anchorType));
  OwnedHandle playing;
  // Follows the opening, since it sets the state on tracks that must exist by then.
  if (list.data(MRLiteral("Playing"), &playing)) playAsStored(session->movie, playing);
  setPictures(session->movie);
  std::int32_t trackID = 0;
  if (list.number(MRLiteral("OnlyTrackID"), &trackID))
    session->onlyTrack = PrivateGetMovieTrack_priv(session->movie, trackID);
  // Comes last, when the movie, its state and the chosen track are settled.
  tellExporter(session->exporter, session->movie, session->onlyTrack);
  return true;
}
