/*
 * Implements the root of the object tree, whose children are movies, exporters, images and one
 * settings object. Exporters, images and movie objects are kept in lists behind the lock
 * children_, and work that may call out to others is mostly done outside it. Movies themselves are
 * found by walking FindNextMovie, and one gets its object when somebody first asks for it.
 * ResolveChild hands a key on to the method for its kind, which answers with a token. The root
 * also answers questions about versions and components, and puts errors into words.
 */
#include "objectmodel/kinemo_object.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "host/clock.h"
#include "host/components.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "host/pascal_text.h"
#include "host/stored_names.h"
#include "host/system.h"
#include "kinemo/object_messages.h"
#include "objectmodel/exporters/exporter_object.h"
#include "objectmodel/images/image_object.h"
#include "objectmodel/movies/movie_lookups.h"
#include "objectmodel/movies/movie_object.h"
#include "objectmodel/movies/plug_in_settings.h"
#include "objectmodel/names.h"
#include "objectmodel/settings/settings_object.h"

namespace {

constexpr std::uint32_t objectModelVersion = 0x0120200F;

// ---- Names of errors

constexpr const char* errorNames[] = {  // from -2199 on
    "errMessageReplyAlreadySent",   "errNoMessageReplyReceived", "errNoSuchParameter",
    "errCmdNotSupported",           "errPropNotSupported",       "errMessageNotHandled",
    "errNoSuchAttribute",           "errCantCoerceValue",        "kmReadOnlyErr",
    "kmBadLanguageForThisMovieErr", "kmNotImplementedYetErr",    "kmInvalidHandlerErr",
    "kmInvalidObjectErr",           "kmNoSuchObjectErr",         "kmNoExporterSetErr"};

// The table starts at -2199 and runs upwards, so -2199 gives index 0 and -2185 gives 14, the last
// name. -2184 gives 15, which is past the end, and the text becomes "Error #: -2184". A new name
// has to go at the end, or those after it shift to other errors.
std::string textOfError(std::int32_t error) {
  const std::int32_t index = error + 2199;
  if (index >= 0 && index < static_cast<std::int32_t>(std::size(errorNames))) {
    return std::string("Error: ") + errorNames[index];
  }
  return "Error #: " + std::to_string(error);
}

// ---- Movies by what their controllers, or else their settings, say

OSErr readMovieName(Movie movie, std::string* name) {
  if (ComponentInstance controller = GetMovieController(movie)) {
    // The handle starts as a single zero byte, which is an empty Pascal string.
    const OwnedHandle text(QRMemNewHandleClear(1));
    if (text && MCDoAction(controller, controllerGetMovieName, text) > 0) {
      const Size size = QRMemGetHandleSize(text);
      // The first byte is the length of the text, but the handle may be shorter than it claims.
      // With a length byte of 200 in a handle of 10 bytes, 9 characters are taken. An empty handle
      // leaves the name as the caller passed it.
      if (size > 0) name->assign(*text + 1, std::min<Size>(static_cast<unsigned char>(**text), size - 1));
      return noErr;
    }
  }
  // Reached when the movie has no controller, when there was no memory for the handle, or when the
  // controller didn't answer.
  return GetPluginUserDataItem(movie, "moviename", name);
}

OSErr readMovieID(Movie movie, std::int32_t* id) {
  ComponentInstance controller = GetMovieController(movie);
  // A result above 0 means that the controller has filled in the ID. Otherwise the settings are
  // read as text, where "12abc" gives 12 and text without a leading number gives 0.
  if (controller && MCDoAction(controller, controllerGetMovieID, id) > 0) return noErr;
  std::string text;
  const OSErr error = GetPluginUserDataItem(movie, "movieid", &text);
  *id = static_cast<std::int32_t>(std::strtol(text.c_str(), nullptr, 10));
  return error;
}

// Walks the whole list of movies at each call, so it also counts movies for which no object has
// been made yet.
std::int32_t countMovies() {
  std::int32_t count = 0;
  for (Movie movie = FindNextMovie(nullptr); movie; movie = FindNextMovie(movie)) ++count;
  return count;
}

// ---- What the root says of itself

using Entry = InterfaceEntry;
using Parameter = InterfaceParameter;

constexpr Parameter exporterParameters[] = {{"IncludeComponent", 'comp', 'bool', Parameter::optional}};
constexpr Parameter versionParameters[] = {{"Type", 'type', 'code'},
                                           {"SubType", 'subt', 'code', Parameter::optional},
                                           {"Manufacturer", 'manf', 'code', Parameter::optional}};
constexpr Parameter selectorParameters[] = {{"Selector", 'sele', 'code'}};
constexpr Entry properties[] = {
    {"Exporters", 'expt', 'exps', 'mrdr', Entry::isReadOnly, exporterParameters},
    {"ComponentVersion", 'nrml', 'cvrs', 'ui32', Entry::isReadOnly, versionParameters},
    {"Version", 'nrml', 'vers', 'vers', Entry::isReadOnly},
    {"ObjectMgrVersion", 'nrml', 'omvr', 'vers', Entry::isReadOnly},
    {"GestaltInfo", 'nrml', 'gest', 'ui32', Entry::isReadOnly, selectorParameters},
    {"MessagesInterface", 'intf', 'imsg', 'mrdr', Entry::isReadOnly},
};

constexpr Parameter deleteParameters[] = {{"ChildRefToken", 'reft', 'mobj'}};
constexpr Parameter createParameters[] = {{"ChildClass", 'clas', 'code'},
                                          {"ID", 'ID  ', 'code', Parameter::optional},
                                          {"Name", 'name', 'pstr', Parameter::optional}};
constexpr Parameter countParameters[] = {{"ChildClass", 'clas', 'code', Parameter::optional}};
constexpr Parameter errorParameters[] = {{"Error", 'data', 'long'}};
// The type and flags are 0 because messages have no value of their own. That zero type is how
// describe tells them from properties.
constexpr Entry messages[] = {
    {"DeleteChild", 'kids', 'deth', 0, 0, deleteParameters},
    {"CreateChild", 'kids', 'brth', 0, 0, createParameters},
    {"ResolveChildByPosition", 'kids', 'rele', 0, 0, childByNumber},
    {"ResolveChildByID", 'kids', 'ID  ', 0, 0, childByID},
    {"ResolveChildByIndex", 'kids', 'indx', 0, 0, childByNumber},
    {"ResolveChildByName", 'kids', 'name', 0, 0, childByName},
    {"CountChildrenOfType", 'kids', 'cont', 0, 0, countParameters},
    {"GetErrorText", 'cmd ', 'ferr', 0, 0, errorParameters},
};

}  // namespace

// The root has no parent. The settings object is made along with it and lives as long, so
// ResolveChild can hand out its token without checking for null.
KMOKinemoObject::KMOKinemoObject()
    : KMOGenericObject('kmim', noObject),
      tokens_(TickCount() ^ 'objt'),
      settings_(std::make_shared<KMOSettingsObject>()) {}

// The table is passed explicitly because GetKinemoObject can't give the root yet: it keeps the
// root only once this method has succeeded.
OSErr KMOKinemoObject::Init() { return AllocateObjectToken(&tokens_, rootObject); }

// ---- Movies

std::shared_ptr<KMOMovieObject> KMOKinemoObject::findMovieObject(Movie movie) const {
  // The result is a shared pointer of its own, so the object stays alive for the caller after the
  // lock is gone, even if DisposeMovieObject takes it off the list meanwhile.
  const Lock lock(children_);
  const auto found = std::find_if(movies_.begin(), movies_.end(),
                                  [&](const auto& object) { return object->movie() == movie; });
  return found == movies_.end() ? nullptr : *found;
}

OSErr KMOKinemoObject::GetMovieObject(Movie movie, std::shared_ptr<KMOMovieObject>* object) {
  if (!ValidateMovie(movie)) return paramErr;
  *object = findMovieObject(movie);
  if (*object) return noErr;
  // Made and set up without holding children_. The object joins the list only after
  // SetupForNewMovie has succeeded, so a failed one is never found by others and goes when this
  // method returns.
  const auto made = std::make_shared<KMOMovieObject>(token());
  const OSErr error = made->SetupForNewMovie(movie);
  if (error != noErr) return error;
  *object = made;
  const Lock lock(children_);
  movies_.push_back(made);
  return noErr;
}

OSErr KMOKinemoObject::DisposeMovieObject(Movie movie) {
  if (!ValidateMovie(movie)) return paramErr;
  // Whoever hears that the movie goes may ask for its object once more, and so make a new one.
  while (const std::shared_ptr<KMOMovieObject> object = findMovieObject(movie)) {
    {
      // Taken off the list first, so that anyone who asks for the movie from here on gets another
      // object instead of this dying one. The loop then finds that one too. The lock ends with
      // this block, before the calls below that others may hear of, and the shared pointer of the
      // loop keeps the object alive through them.
      const Lock lock(children_);
      std::erase(movies_, object);
    }
    // The tokens of everything below the movie go before its own, while the object's token still
    // names their place in the tree.
    tokens_.invalidateBelow(object->token());
    // Whoever still answers a message with it finds it without a movie.
    object->ForgetOldMovie();
    // Its handlers have heard of the end with that.
    object->DisposeObjectToken();
  }
  return noErr;
}

// ---- Children

OSErr KMOKinemoObject::CountChildren(ComponentMessage message, OSType childClass, OSType) {
  const auto exporters = static_cast<std::int32_t>(copyOf(&KMOKinemoObject::exporters_).size());
  const auto images = static_cast<std::int32_t>(copyOf(&KMOKinemoObject::images_).size());
  std::int32_t count = 0;
  switch (childClass) {
    case '****':
      // The 1 is the settings object. With 2 movies, 3 exporters and 1 image the answer is 2 + 1 +
      // 3 + 1 = 7.
      count = countMovies() + 1 + exporters + images;
      break;
    case 'expt':
      count = exporters;
      break;
    case 'imag':
      count = images;
      break;
    case 'moov':
      count = countMovies();
      break;
    case 'pref':
      count = 1;
      break;
    default:
      // Classes that can't be children of the root are an error, not a count of 0.
      return paramErr;
  }
  return setResult(message, 'long', count);
}

OSErr KMOKinemoObject::CreateChildObject(ComponentMessage message, OSType childClass) {
  if (childClass != 'expt')
    return childClass == 'moov' ? noErr : paramErr;  // movies become objects by themselves
  const auto exporter = std::make_shared<KMOExporterObject>();
  OSType format = 0;
  Str255 name{};
  // The first parameter that is present decides, and the later ones aren't read. With 'ID  ' the
  // name stays empty, and with a name the format stays 0. With none of them the exporter is made
  // without a choice.
  const bool isChosen = getParameter(message, 'ID  ', 'code', &format) == noErr ||
                        getParameter(message, 'nam1', 'pstr', &name) == noErr ||
                        getParameter(message, 'name', 'pstr', &name) == noErr;
  OSErr error = isChosen ? exporter->ChooseExporter(format, stringOf(name)) : noErr;
  // The reply is set before the exporter is listed. If that fails, the only reference ends here
  // and no exporter is left behind that the caller has no token for.
  if (error == noErr) error = setResult(message, 'mobj', exporter->GetToken());
  if (error != noErr) return error;
  const Lock lock(children_);
  exporters_.push_back(exporter);
  return noErr;
}

OSErr KMOKinemoObject::DeleteChildObject(ComponentMessage, KMObjectToken child) {
  // Objects can be without a token, as AddImage shows, so noObject must not reach the comparison
  // below.
  if (child == noObject) return paramErr;
  // Without the lock, since others hear when it goes.
  std::shared_ptr<KMOGenericObject> removed;
  const auto remove = [&](auto& children) {
    const auto found =
        std::ranges::find_if(children, [&](const auto& object) { return object->token() == child; });
    if (found == children.end()) return;
    removed = *found;
    children.erase(found);
  };
  // Declared after removed, so it is destroyed before it: the lock is released first, and only
  // then may the last reference to the child go.
  const Lock lock(children_);
  remove(exporters_);
  remove(images_);
  // Movies and the settings aren't searched, so their tokens give paramErr like unknown ones.
  return removed ? noErr : paramErr;
}

OSErr KMOKinemoObject::ResolveChild(KMObjectToken* child, const ChildKey& key) {
  if (key.childClass == 'moov') return ResolveMovie(child, key);
  if (key.childClass == 'expt') return ResolveExporter(child, key);
  if (key.childClass == 'imag') return ResolveImage(child, key);
  // There is just one settings object, so it can be asked for by number, where the value must
  // resolve to 1. A name or a relative position gives noSuchObject, and so does any class not
  // handled above.
  const bool isNumbered = key.form == 'indx' || key.form == 'ID  ';
  if (key.childClass != 'pref' || !isNumbered || resolveIndex(key.value, 1) != 1) return noSuchObject;
  const Lock lock(children_);
  *child = settings_->GetToken();
  return noErr;
}

OSErr KMOKinemoObject::ResolveMovie(KMObjectToken* child, const ChildKey& key) {
  if (key.form == 'rele') return noMovieFound;
  // For 'indx' the wanted number is settled against the count before the walk; for 'ID  ' it is
  // the ID itself. With three movies and wanted 2, the loop passes the first and stops at the
  // second.
  const std::int32_t wanted = key.form == 'indx' ? resolveIndex(key.value, countMovies()) : key.value;
  std::int32_t index = 0;
  for (Movie movie = FindNextMovie(nullptr); movie; movie = FindNextMovie(movie)) {
    ++index;
    OSErr error = noErr;
    bool isWanted = key.form == 'indx' && index == wanted;
    if (key.form == 'ID  ') {
      std::int32_t id = 0;
      error = readMovieID(movie, &id);
      isWanted = id == wanted;
    } else if (key.form == 'name') {
      std::string name;
      error = readMovieName(movie, &name);
      isWanted = isSameName(key.name, nameFromStored(name));
    }
    // An error while reading a name or an ID ends the search, so later movies aren't looked at. It
    // must be checked before isWanted, which may then rest on a value that was never read.
    if (error != noErr) return error;
    if (!isWanted) continue;
    std::shared_ptr<KMOMovieObject> object;
    // This is where a movie that nobody has asked for yet gets its object.
    error = GetMovieObject(movie, &object);
    if (error == noErr) *child = object->token();
    return error;
  }
  return noSuchObject;
}

// Exporters and images by their number, or the last one that has the name.
template <typename Object>
static std::shared_ptr<Object> findChild(const std::vector<std::shared_ptr<Object>>& objects,
                                         const ChildKey& key) {
  const auto count = static_cast<std::int32_t>(objects.size());
  // Numbers start at 1, so 3 of 3 is objects[2]. For other forms the index is 0, which fails the
  // range check and leads on to the search by name. The search runs backwards, hence the last
  // match wins. For 'ID  ' nothing matches and the result is null, so callers deal with that form
  // themselves.
  const std::int32_t index = key.form == 'indx' ? resolveIndex(key.value, count) : 0;
  if (index >= 1 && index <= count) return objects[static_cast<std::size_t>(index - 1)];
  const auto found = std::find_if(objects.rbegin(), objects.rend(), [&](const auto& object) {
    return key.form == 'name' && isSameName(key.name, nameFromStored(object->name()));
  });
  return found == objects.rend() ? nullptr : *found;
}

OSErr KMOKinemoObject::ResolveExporter(KMObjectToken* child, const ChildKey& key) {
  // A copy of the list, so exporters can be added or deleted during the search. The shared
  // pointers in it keep each one alive until the answer is given.
  const auto exporters = copyOf(&KMOKinemoObject::exporters_);
  auto exporter = findChild(exporters, key);
  for (const auto& other : exporters) {
    // An exporter's ID is the number of its token.
    if (key.form == 'ID  ' && other->token() == KMObjectToken{static_cast<std::uint32_t>(key.value)})
      exporter = other;
  }
  if (!exporter) return noSuchObject;
  *child = exporter->GetToken();
  return noErr;
}

OSErr KMOKinemoObject::AddImage(const std::shared_ptr<KMOImageObject>& image) {
  // Asked for before the lock is taken. An image without a token couldn't be reached by anyone, so
  // it isn't listed.
  if (image->GetToken() == noObject) return memFullErr;
  const Lock lock(children_);
  images_.push_back(image);
  return noErr;
}
void KMOKinemoObject::RemoveImage(const std::shared_ptr<KMOImageObject>& image) {
  const Lock lock(children_);
  std::erase(images_, image);
}

OSErr KMOKinemoObject::ResolveImage(KMObjectToken* child, const ChildKey& key) {
  const auto images = copyOf(&KMOKinemoObject::images_);
  auto image = findChild(images, key);
  if (key.form == 'ID  ') {
    // An image's ID is the component instance that imports it. An importer that is already listed
    // gives the same object again.
    const auto importer = Word(key.value).to<ComponentInstance>();
    const auto found = std::find_if(images.begin(), images.end(),
                                    [&](const auto& other) { return other->importer() == importer; });
    if (found != images.end()) {
      image = *found;
    } else {
      const auto made = std::make_shared<KMOImageObject>();
      OSErr error = made->SetImportComponent(importer, false);
      // noSuchObject isn't returned at once, because the image is then still null and the check
      // below gives the same answer.
      if (error != noErr && error != noSuchObject) return error;
      if (error == noErr) error = AddImage(made);
      if (error == noErr) image = made;
    }
  }
  if (!image) return noSuchObject;
  *child = image->GetToken();
  return noErr;
}

// ---- Properties

const InterfaceDescription& KMOKinemoObject::description() const {
  // Built at the first call and never freed, so the reference stays good while the program ends.
  // The root has no notifications, so that kind is missing from its dictionary.
  static const auto& description = *new InterfaceDescription({properties}, {}, {messages});
  return description;
}

OSErr KMOKinemoObject::GetProperty(OSType propertyClass, OSType property, ComponentMessage message) {
  OSErr error = noErr;
  switch (property) {
    case 'exps': {
      bool complete = false;
      dropError("it may be left out", getParameter(message, 'comp', 'bool', &complete));
      Owned<MRDictionaryRef> list;
      error = KMBuildListOfExportComponents(nullptr, nullptr, 0, complete, list.out());
      return error == noErr ? setResult(message, 'mrdr', list) : error;
    }
    case 'cvrs': {
      // The last field is the mask for the flags, which are 0, so components with the flag
      // componentIsMissingSoftware set are passed over. A subtype or manufacturer left at 0
      // matches any.
      ComponentDescription wanted{0, 0, 0, 0, componentIsMissingSoftware};
      error = getParameter(message, 'type', 'code', &wanted.type);
      if (error != noErr) return error;
      dropError("it may be left out", getParameter(message, 'subt', 'code', &wanted.subtype));
      dropError("it may be left out", getParameter(message, 'manf', 'code', &wanted.manufacturer));
      Component component = FindNextComponent(nullptr, &wanted);
      // If no component fits, the answer is version 0 and not an error.
      return setResult(message, 'ui32', component ? GetComponentVersion(component) : std::uint32_t{0});
    }
    case 'vers':
    case 'gest': {
      OSType selector = 'kmim';
      std::uint32_t value = 0;
      // 'vers' keeps the selector 'kmim' and asks for no parameter, so the error stays noErr and
      // the second attempt is skipped. 'gest' needs a selector under one of the two names and
      // fails if both are missing.
      if (property == 'gest') error = getParameter(message, 'sele', 'code', &selector);
      // Some programs call it so.
      if (error == noSuchParameter) error = getParameter(message, 'type', 'code', &selector);
      if (error == noErr) error = Gestalt(selector, &value);
      return error == noErr ? setResult(message, property == 'vers' ? 'vers' : 'ui32', value) : error;
    }
    case 'omvr':
      return setResult(message, 'vers', objectModelVersion);
    default:
      // The cases above go by the ID alone and don't look at the class.
      return KMOGenericObject::GetProperty(propertyClass, property, message);
  }
}

// ---- Commands

OSErr KMOKinemoObject::SendCommand(OSType command, ComponentMessage message) {
  if (command != 'ferr') return KMOGenericObject::SendCommand(command, message);
  std::uint32_t error = 0;  // as a number or as a code
  // Read as unsigned and then taken as signed, so 0xFFFFF769 becomes -2199 and gets the first name
  // of the table.
  if (const OSErr problem = getParameter(message, 'data', 'ui32', &error); problem != noErr) return problem;
  return setResult(message, textOfError(static_cast<std::int32_t>(error)));
}
