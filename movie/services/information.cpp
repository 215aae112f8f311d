// What a movie says about itself, and small services.
#include <cstring>
#include <initializer_list>

#include "foundation/atoms.h"
#include "foundation/list.h"
#include "foundation/preferences.h"
#include "foundation/resource_file.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/grevel/pictures.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/pascal_text.h"
#include "host/stored_names.h"
#include "kinemo/calls/note_allocator.h"
#include "kinemo/threads.h"
#include "metadata/user_data_text.h"
#include "movie/controllers.h"
#include "movie/movie_pictures.h"
#include "movie/movie_properties.h"
#include "movie/records.h"
#include "movie/valid.h"

namespace {

// Fills the list with what was stored as the movie's properties.
OSErr readStoredList(Movie movie) {
  OwnedContainer properties;
  if (const OSErr error = GetMoviePropertyAtom_priv(movie, properties.out())) return error;
  // Only the first 'xml ' atom counts. A movie without properties or without this atom is no
  // error, and its list stays empty.
  const KMAtom atom = properties ? KMFindChildByIndex_priv(properties, rootAtom, 'xml ', 1, nullptr) : 0;
  if (atom == 0) return noErr;
  const OwnedHandle xml(QRMemNewHandle(0));
  if (!xml) return memFullErr;
  KMListElementRef root = nullptr;
  OSErr error = KMListElementRefNew_priv((*movie)->controller.kmList, &root, 0);
  if (error != noErr) return error;
  error = KMCopyAtomDataToHandle_priv(properties, atom, xml);
  if (error == noErr) {
    // The reader gets a bare pointer into the block, which must not move meanwhile.
    const HandleLock lock(xml);
    error =
        KMListReadFromXML_priv(static_cast<std::uint32_t>(QRMemGetHandleSize(xml)), *Handle{xml}, root, 1);
  }
  // Reached after success and failure alike, so the reference is given back in both cases.
  KMListElementRefDispose_priv(root);
  return error;
}

// A text of the movie's user data, as much of it as there is room for.
OSErr readText(UserData userData, OSType type, std::int16_t language, Str255 text) {
  const OwnedHandle whole(QRMemNewHandle(0));
  if (!whole) return memFullErr;
  // On failure the text stays untouched; for a fresh Description this means empty.
  const OSErr error = PrivateGetUserDataText_priv(userData, whole, type, 1, language);
  if (error != noErr) return error;
  copyStoredName(nameFromStored(bytesIn(whole)), text);
  return noErr;
}

// Everything starts empty, and a length byte of 0 means that nothing has been found yet.
// describeByMetaData relies on this.
struct Description {
  Str255 name{}, copyright{}, information{}, title{};
};

void describe(UserData userData, Description* description) {
  constexpr OSType name = 0xA96E616D, copyright = 0xA9637079, information = 0xA9696E66;
  std::int16_t language = languageOfUser();
  if (readText(userData, name, language, description->name) != noErr && language != 0) {
    language = 0;
    readText(userData, name, language, description->name);
  }
  readText(userData, copyright, language, description->copyright);
  readText(userData, information, language, description->information);
}

// The first that there is of these common keys.
void readMetaData(Movie movie, std::initializer_list<OSType> keys, Str255 text) {
  // Earlier keys win: with 'info' and 'cmmt' both present, 'info' is shown. If none is there, the
  // text stays as it was.
  for (const OSType key : keys) {
    Owned<MRStringRef> string;
    if (copyMetaDataText(movie, key, string.out()) == noErr) return copyStoredName(string, text);
  }
}

// The film's title, or else the name of its file.
void readName(Movie movie, Str255 text) {
  Owned<MRStringRef> name;
  // Success may still come without a string, so both are checked.
  if (KMGetMovieProperty_priv(movie, 'moov', 'name', sizeof(MRStringRef), name.out(), nullptr) == noErr &&
      name)
    copyStoredName(name, text);
}

// Most films of other programs have no user data that says what they are.
void describeByMetaData(Movie movie, Description* description) {
  // Keys that are missing are normal here, so the errors of these attempts are dropped at the end.
  MoviesErrorScope steps;
  // Fills only what is still empty; what the user data said takes precedence.
  if (description->name[0] == 0) readName(movie, description->name);
  if (description->copyright[0] == 0) readMetaData(movie, {'cprt'}, description->copyright);
  if (description->information[0] == 0)
    readMetaData(movie, {'info', 'desc', 'cmmt'}, description->information);
  steps.forget();
}

}  // namespace

OSErr SetMovieParentTrack_priv(Movie movie, Track track) {
  // A null track is refused, so this call cannot take a parent away again.
  if (!isMovie(movie) || !track) return paramErr;
  (*movie)->space.parentTrack = LentHandle(reinterpret_cast<Handle>(track));
  return noErr;
}
OSErr GetMovieParentTrack_priv(Movie movie, Track* track) {
  if (!isMovie(movie) || !track) return paramErr;
  *track = parentTrackOf(movie);
  return noErr;
}

OSErr GetMovieKMList_priv(Movie movie, KMList* list) {
  if (!isValid(movie)) return invalidMovie;
  if (!list) return recorded(paramErr);
  OSErr error = noErr;
  // Made at the first request and kept with the movie; the stored properties are read only then.
  // The new list has to be in the movie before readStoredList runs, which finds it there. If
  // reading fails, the caller gets the error and the list too.
  if (!(*movie)->controller.kmList) {
    KMList made = nullptr;
    error = KMListNew_priv(&made, nullptr, 0, nullptr);
    (*movie)->controller.kmList = made;
    if (error == noErr) error = readStoredList(movie);
  }
  *list = (*movie)->controller.kmList;
  return recorded(error);
}

void ShowMovieInformation_priv(Movie movie, ModalFilter filter, Word refCon) {
  if (!isValid(movie)) return;
  // A thread that admits only thread-safe components cannot show the dialog, so this is refused
  // before anything is opened.
  if (KMGetThreadGuardMode() != 0) {
    recorded(componentNotThreadSafeErr);
    return;
  }
  // Opened only because the dialog is one of this component's calls; it closes again on return.
  const OwnedInstance allocator(OpenDefaultComponent('nota', 0));
  if (!allocator) {
    recorded(memFullErr);
    return;
  }
  Description description;
  // User data comes first, since the metadata only fills the gaps it leaves.
  if ((*movie)->userData) describe((*movie)->userData, &description);
  describeByMetaData(movie, &description);
  dropError("without its title the dialog says the same",
            KMGetDorvikIndString_priv(-19103, 5, 0, description.title));
  PicHandle poster = GetMoviePosterPict_priv(movie);
  NACopyrightDialog(allocator, poster, description.name, description.copyright, description.information,
                    description.title, filter, refCon);
  // The picture is ours, and can go only when the dialog has returned.
  if (poster) KillPicture(poster);
}

// The handle is written even when there is no memory; the result tells whether it can be used.
OSErr KMTempNewHandle_priv(Size size, Handle* handle) {
  if (!handle) return paramErr;
  OSErr error = noErr;
  *handle = QRMemNewHandle(size, &error);
  return error;
}

// A context has no properties here: this and the two calls below refuse each request and leave the
// caller's variables untouched.
OSErr GetKMContextPropertyInfo_priv(Word, OSType, OSType, OSType*, std::uint32_t*, std::uint32_t*) {
  return paramErr;
}
OSErr GetKMContextProperty_priv(Word, OSType, OSType, std::uint32_t, void*, std::uint32_t*) {
  return paramErr;
}
OSErr SetKMContextProperty_priv(Word, OSType, OSType, std::uint32_t, const void*) { return paramErr; }
