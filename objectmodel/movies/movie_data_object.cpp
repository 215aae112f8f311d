// Movies as data objects, of the class 'movq': made from a movie ('moov') and the object that it is to lie
// below ('momy').
#include "host/errors.h"
#include "kinemo/data_objects.h"
#include "objectmodel/data_object_classes.h"
#include "objectmodel/kinemo_object.h"
#include "objectmodel/movies/movie_object.h"

namespace {

using Data = std::shared_ptr<KMOMovieObject>;

template <typename T>
T valueOf(const KMDataObjectPropertyItem& item) {
  // A missing or too small value gives zeros, not a part of the value. Copying bytes also spares
  // the caller from aligning them.
  T value{};
  if (item.value && item.size >= sizeof value) std::memcpy(&value, item.value, sizeof value);
  return value;
}

std::int32_t createMovie(KMDataObject, void* data, KMDataObjectPropertyItemSet* items, Word) {
  return withoutExceptions([&]() -> std::int32_t {
    KMObjectToken parent = noObject;
    Movie movie = nullptr;
    // The items may come in either order, so both are gathered before they are checked. Unknown
    // ones are ignored, and of two with the same code the later counts.
    for (std::uint32_t i = 0; items && i < items->count; ++i) {
      const KMDataObjectPropertyItem& item = items->items[i];
      if (item.property == 'momy') parent = valueOf<KMObjectToken>(item);
      if (item.property == 'moov') movie = valueOf<Movie>(item);
    }
    if (!movie || parent == noObject) return paramErr;
    // The shared pointer itself is built inside the instance's memory, so endMovie must run its
    // destructor by hand. It is in place before the setup, and an error there still leaves a whole
    // pointer behind.
    auto* object = new (data) Data(std::make_shared<KMOMovieObject>(parent));
    return (*object)->SetupForNewMovie(movie);
  });
}

// The data is all zero when there was no movie to begin with, which is an empty pointer too.
void endMovie(KMDataObject, void* data, Word) { static_cast<Data*>(data)->~Data(); }

std::int32_t dispatchToMovie(KMDataObject, void* data, OSType messageClass, OSType id, void* parameters,
                             bool*, Word) {
  auto* items = static_cast<KMDataObjectPropertyItemSet*>(parameters);
  if (messageClass != 'prop' || (id != 'get ' && id != 'set ')) return noSuchProperty;
  // Getting without items has nowhere to put an answer, while setting nothing is no error.
  if (!items) return id == 'get ' ? OSErr{paramErr} : OSErr{noErr};
  // A copy, so the object outlives the call even if the instance lets go of it meanwhile.
  const Data object = *static_cast<Data*>(data);
  OSErr result = noErr;
  for (std::uint32_t i = 0; i < items->count; ++i) {
    KMDataObjectPropertyItem& item = items->items[i];
    // Items that someone has already dealt with keep their result.
    if (item.flags & propertyHandled) continue;
    OSErr error = noSuchProperty;
    if (id == 'get ' && item.property == 'tokn') {
      const KMObjectToken token = object->token();
      error = GetDataProperty(&item, 'mobj', &token, sizeof token, false);
    } else if (id == 'set ' && item.property == 'moov') {
      error = object->SetupForNewMovie(valueOf<Movie>(item));
    }
    item.result = error;
    // Unknown properties stay unmarked, so that another handler can still take them.
    if (error != noSuchProperty) item.flags |= propertyHandled;
    // One failure does not stop the rest. If 'moov' is set and a second item is unknown, the movie
    // is set all the same and the call returns noSuchProperty.
    if (error != noErr) result = error;
  }
  return result;
}

}  // namespace

OSErr KMRegisterMovieDataObject() {
  constexpr char name[] = "KMOMovieObject";
  KMDataObjectClassCallbacks callbacks{};
  callbacks.create = createMovie;
  callbacks.finalize = endMovie;
  // Room for one shared pointer, which is what createMovie builds there; the two must change
  // together.
  callbacks.instanceSize = [](KMDataObjectPropertyItemSet*, Word) { return std::uint32_t{sizeof(Data)}; };
  callbacks.dispatch = dispatchToMovie;
  KMDataObjectClass registered = nullptr;
  // The length leaves out the closing zero: 14 characters for this name.
  return KMDataObjectRegisterClass(&registered, nullptr, 0, 'movq', name, sizeof name - 1, 0, &callbacks, 0);
}
