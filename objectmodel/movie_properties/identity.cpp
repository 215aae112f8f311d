// What a movie is: its name, its source, and the movie itself.
#include "editing/alternates.h"
#include "foundation/data_references.h"
#include "foundation/movies_error.h"
#include "host/components.h"
#include "host/drop_error.h"
#include "host/grevel/pictures.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/pascal_text.h"
#include "host/stored_names.h"
#include "host/text.h"
#include "kinemo/calls/standard.h"
#include "kinemo/object_messages.h"
#include "metadata/language_codes.h"
#include "metadata/user_data.h"
#include "movie/movie.h"
#include "movie/movie_pictures.h"
#include "movie/movie_properties.h"
#include "movie/movie_time.h"
#include "moviefile/movie_files.h"
#include "objectmodel/movie_properties/property.h"
#include "objectmodel/movies/chapters.h"
#include "objectmodel/movies/movie_lookups.h"
#include "objectmodel/movies/plug_in_settings.h"
#include "objectmodel/names.h"
#include "objectmodel/settings/preferences.h"

namespace {

OSErr getClass(KMOMovieObject& object, OSType, ComponentMessage message) {
  return setResult(message, 'code', object.objectClass());
}
// For other objects of this program.
OSErr getSelf(KMOMovieObject& object, OSType, ComponentMessage message) {
  return setResult(message, 'opaq', object.movie());
}

// ---- Names

OSErr getID(KMOMovieObject& object, OSType, ComponentMessage message) {
  std::uint32_t id = 0;
  const OSErr error = object.GetMovieID(&id);
  return error != noErr ? error : setResult(message, 'ui32', id);
}
OSErr getName(KMOMovieObject& object, OSType, ComponentMessage message) {
  std::string name;
  // A missing name is no failure: the string stays empty and the reply is made from that.
  dropError("most movies have none", GetPluginUserDataItem(object.movie(), "moviename", &name));
  return setNameResult(message, nameFromStored(name));
}
OSErr setNameOrID(KMOMovieObject& object, OSType id, ComponentMessage message) {
  Owned<MRStringRef> text;
  const OSErr error = getParameter(message, 'data', 'mrst', &text);
  if (error != noErr) return error;
  // One setter serves both rows: 'nam1' is stored as "moviename", and 'ID  ', the other id that
  // leads here, as "movieid".
  return SetPluginUserDataItem(object.movie(), id == 'nam1' ? "moviename" : "movieid", storedFormOf(text));
}

OSErr getLanguage(KMOMovieObject& object, OSType, ComponentMessage message) {
  // A movie without a language answers -1 instead of an error.
  return setResult(message, 'long', std::int32_t{GetMovieLanguage(object.movie()).value_or(-1)});
}

// By its name or its number. A name would read as the number 0.
OSErr setLanguage(KMOMovieObject& object, OSType, ComponentMessage message) {
  std::int32_t language = 0;
  Str255 name{};
  // The text is tried first for the reason above. If it can't be read, or names no known language,
  // the same parameter is read again as a number, and only a failure of that is reported.
  OSErr error = getParameter(message, 'data', 'pstr', &name);
  if (error == noErr) error = GetLanguageNumFromName(name, &language);
  if (error != noErr) error = getParameter(message, 'data', 'long', &language);
  if (error != noErr) return error;
  // This call gives no error back, so the language is read again afterwards to see whether the
  // movie took it. Without a language the reading is -1.
  SetMovieLanguage_priv(object.movie(), language);
  const std::int32_t spoken = GetMovieLanguage(object.movie()).value_or(-1);
  // MP4 files have letters in place of the number.
  if (spoken != language &&
      !KMEquivalentLanguageCodes_priv(static_cast<std::uint16_t>(spoken), languagePackedOrClassic,
                                      static_cast<std::uint16_t>(language), languagePackedOrClassic))
    return languageNotInMovie;
  // Reached only when the movie has the language that was asked for, or an equivalent code for it.
  object.TellMovieItHasBeenChanged(false);
  return noErr;
}

// ---- Where it comes from

OSErr getMIMEType(KMOMovieObject& object, OSType, ComponentMessage message) {
  Str255 type;
  const OSErr error = GetMovieMIMEType(object.movie(), type);
  if (error != noErr) return error;
  // A Pascal string has its length in the first byte, so the size is one more than that:
  // "video/mp4" has 9 characters and goes out as 10 bytes.
  return SetNamedComponentMessageParameter(message, 0, 'rslt', 'pstr', type[0] + 1u, type, replyParameter);
}

OSErr getURL(KMOMovieObject& object, OSType, ComponentMessage message) {
  OwnedHandle dataRef;
  OSType type = 0;
  Owned<MRStringRef> text;
  // A movie without a data reference isn't an error here; the text stays NULL and becomes the
  // empty one below.
  if (GetDataRefForMovie(object.movie(), dataRef.out(), &type) == noErr) {
    // A reference of type 'url ' holds the address itself, which ends at the first zero byte. For
    // other types the full path is asked for.
    if (type == 'url ') {
      text = nameFromStored(textUpToZeroIn(dataRef));
    } else {
      constexpr std::int32_t usualStyle = -1;
      dropError("without a path the text is empty",
                KMGetDataReferenceFullPathMRString_priv(dataRef, type, usualStyle, text.out()));
    }
  }
  // From here on NULL can only mean that the empty text could not be made either, which is why it
  // is answered with memFullErr.
  if (!text) text.reset(MRStringCreateWithCString(nullptr, "", encodingASCII));
  return text ? setResult(message, 'mrst', text) : memFullErr;
}

// ---- The kind of controller that the movie wants

OSErr storeControllerType(UserData userData, OSType type) {
  // Items move down as one is removed, so index 1 is taken until none is left. An error ends the
  // loop at once, perhaps with some items already gone.
  while (CountUserDataType_priv(userData, 'ctyp') > 0) {
    if (const OSErr error = RemoveUserData_priv(userData, 'ctyp', 1)) return error;
  }
  const Big<OSType> stored = type;
  // The type 0 stands for none: the old items are removed and nothing is stored. setControllerType
  // relies on this when it puts back the state of a movie that had no type.
  return type == 0 ? OSErr{noErr} : SetUserDataItem_priv(userData, &stored, sizeof stored, 'ctyp', 1);
}

OSErr getControllerType(KMOMovieObject& object, OSType, ComponentMessage message) {
  // The description starts zeroed, so without a controller the answer is the code 0. What is
  // reported is the controller in use, not the type stored in the movie.
  ComponentDescription description{};
  if (ComponentInstance controller = object.GetController())
    GetComponentInfo(controller, &description, nullptr);
  return setResult(message, 'code', description.subtype);
}
OSErr setControllerType(KMOMovieObject& object, OSType, ComponentMessage message) {
  OSType type = 0;
  OSErr error = getParameter(message, 'data', 'code', &type);
  if (error != noErr) return error;
  UserData userData = GetMovieUserData_priv(object.movie());
  if (!userData) return memFullErr;
  // The old type must be read before the new one is stored, as storing removes it. It stays 0 if
  // there was none.
  Big<OSType> old = 0;
  dropError("most movies have none", PrivateGetUserDataItem_priv(userData, &old, sizeof old, 'ctyp', 1));
  error = storeControllerType(userData, type);
  if (error != noErr) return error;
  // The handlers hear of the type when it is already in the user data. An error from them undoes
  // the change: with 'abcd' stored before, 'abcd' is put back; with nothing before, the new item
  // is just removed.
  error = object.SendNotification({'vlmr', 'ctyp'}, {type});
  if (error == noErr) {
    // Only an accepted type is reported as a change, after the last point at which it could be
    // refused.
    object.TellMovieItHasBeenChanged(true);
  } else if (object.movie()) {  // a handler may have closed it
    // The user data belongs to the movie, so it may be touched only while the object still has
    // one. An error from putting the old type back is dropped, and the one from the notification
    // is returned.
    dropError("the client hears why its change was refused", storeControllerType(userData, old));
  }
  return error;
}

// ---- The movie and its pictures

OSErr getMovie(KMOMovieObject& object, OSType, ComponentMessage message) {
  OSErr error = noErr;
  // The handle is owned here and goes away on return, so the movie's data is handed to the message
  // before that.
  const OwnedHandle stored(QRMemNewEmptyHandle(&error));
  if (error == noErr) error = PutMovieIntoHandle_priv(object.movie(), stored);
  return error != noErr ? error : setResult(message, 'hndl', Handle(stored));
}

// Takes over the picture and disposes of it whether or not the result could be set. A caller must
// not use or dispose of it afterwards.
OSErr setPicture(ComponentMessage message, PicHandle picture) {
  const OSErr error = setResult(message, 'pict', picture);
  KillPicture(picture);
  return error;
}
OSErr getPoster(KMOMovieObject& object, OSType, ComponentMessage message) {
  PicHandle picture = GetMoviePosterPict_priv(object.movie());
  // Without a poster the request succeeds but sets no result, unlike getCurrentPicture, which
  // gives an error when there is no picture.
  return picture ? setPicture(message, picture) : noErr;
}
OSErr getCurrentPicture(KMOMovieObject& object, OSType, ComponentMessage message) {
  Movie movie = object.movie();
  // The scope has to be open before the picture is asked for, as its error is what tells a failure
  // from a movie that has nothing to show.
  const MoviesErrorScope steps;
  PicHandle picture = GetMoviePict_priv(movie, GetMovieTime_priv(movie, nullptr));
  if (picture) return setPicture(message, picture);
  // Without a picture an error from the steps above goes first; if there was none, the answer is
  // propertyNotAvailable.
  const OSErr error = steps.error();
  return error != noErr ? error : OSErr{propertyNotAvailable};
}

OSErr getExporters(KMOMovieObject& object, OSType, ComponentMessage message) {
  // Stays false when 'comp' is left out.
  bool complete = false;
  dropError("it may be left out", getParameter(message, 'comp', 'bool', &complete));
  Owned<MRDictionaryRef> list;
  const OSErr error = KMBuildListOfExportComponents(object.movie(), nullptr, 0, complete, list.out());
  return error != noErr ? error : setResult(message, 'mrdr', list);
}

// ---- Chapters and other children

OSErr getChapters(KMOMovieObject& object, OSType, ComponentMessage message) {
  ComponentInstance controller = object.GetController();
  // GetProperty takes this as the final answer, so without a controller the toolbox isn't asked
  // for the chapters either.
  if (!controller) return noSuchProperty;
  Owned<MRArrayRef> chapters;
  auto error = static_cast<OSErr>(
      KMGetComponentProperty(controller, 'chap', 'clst', sizeof(MRArrayRef), chapters.out(), nullptr));
  // A controller need not have a list of its own.
  if (error != noErr) {
    // The controller's error is replaced by the outcome of this second request, so the client
    // hears only of the movie's failure.
    error =
        KMGetMovieProperty_priv(object.movie(), 'chap', 'clst', sizeof(MRArrayRef), chapters.out(), nullptr);
  }
  return error != noErr ? error : setResult(message, 'mrar', chapters);
}
OSErr getCurrentChapter(KMOMovieObject& object, OSType, ComponentMessage message) {
  ComponentInstance controller = object.GetController();
  if (!controller) return noSuchProperty;
  MovieChapter chapter;
  // The chapter depends on the controller as well as the movie, hence no answer without one.
  const OSErr error = FindCurrentChapter(object.movie(), controller, &chapter);
  return error != noErr ? error : setResult(message, 'ui32', chapter.index);
}
OSErr setCurrentChapter(KMOMovieObject& object, OSType, ComponentMessage message) {
  ComponentInstance controller = object.GetController();
  if (!controller) return noSuchProperty;
  std::int32_t index = 0;
  MovieChapter chapter;
  OSErr error = getParameter(message, 'data', 'long', &index);
  // An index that can't be read or found leaves the movie where it is; GoToTime is called only
  // with the start of a chapter that was found.
  if (error == noErr) error = FindTrackChapterByIndex(controller, index, &chapter);
  return error != noErr ? error : object.GoToTime(chapter.start);
}

OSErr getChild(KMOMovieObject& object, OSType id, ComponentMessage message) {
  // The property says how the child is named in the message: 'kidi' by 'ID  ', 'kidn' by 'name',
  // and the remaining 'kidx' by 'indx'.
  return object.ResolveChildObject(message, id == 'kidi' ? 'ID  ' : id == 'kidn' ? 'name' : 'indx');
}

// The rows from 'momy' on have no getter, so reading them goes on to KMOGenericObject and then the
// toolbox, while isReadOnly still stops a write here. The rows with nullptr as setter are the
// reverse: they answer reads and let a write go on.
constexpr MovieProperty identityRows[] = {
    {'clas', getClass, isReadOnly},
    {'self', getSelf, nullptr},
    {'ID  ', getID, setNameOrID},
    {'nam1', getName, setNameOrID},
    {'lang', getLanguage, setLanguage},
    {'mime', getMIMEType, isReadOnly},
    {'url ', getURL, isReadOnly},
    {'ctyp', getControllerType, setControllerType},
    {'moov', getMovie, isReadOnly},
    {'ppct', getPoster, isReadOnly},
    {'cimg', getCurrentPicture, isReadOnly},
    {'exps', getExporters, isReadOnly},
    {'clst', getChapters, nullptr},
    {'curc', getCurrentChapter, setCurrentChapter},
    {'kidi', getChild, nullptr},
    {'kidn', getChild, nullptr},
    {'kidx', getChild, nullptr},
    {'momy', nullptr, isReadOnly},
    {'cmds', nullptr, isReadOnly},
    {'foff', nullptr, isReadOnly},
    {'fovr', nullptr, isReadOnly},
    {'miss', nullptr, isReadOnly},
    {'msg ', nullptr, isReadOnly},
    {'panr', nullptr, isReadOnly},
    {'tltr', nullptr, isReadOnly},
};

}  // namespace

constinit const std::span<const MovieProperty> identityProperties(identityRows);
