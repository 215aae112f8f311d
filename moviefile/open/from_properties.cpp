/*
 * Makes a movie from a list of properties that say where it is, what it plays into and how it is
 * opened. Each input is looked up in a table, checked for its size and turned by a small function
 * into a field, flag or stored setting of one Wishes record; nothing is opened until all inputs
 * are taken. A Creation then works on that record in a fixed order: prepare() sets up work
 * context, policy and audio context, open() calls the opener for the place, settle() applies what
 * needs a finished movie, and answer() fills the outputs. The openers read the options inside the
 * same record and write the resource number back into it.
 */
#include "moviefile/open/from_properties.h"

#include <cstdlib>
#include <cstring>
#include <vector>

#include "editing/clipboard.h"
#include "foundation/data_references.h"
#include "foundation/debug_keys.h"
#include "foundation/movies_error.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/movie_files.h"
#include "kinemo/work_context.h"
#include "movie/activation.h"
#include "movie/apertures.h"
#include "movie/ask_handler.h"
#include "movie/in_use.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "moviefile/open/from_bytes.h"
#include "moviefile/open/from_data_ref.h"
#include "moviefile/open/from_file.h"
#include "moviefile/open/opened_movie.h"
#include "moviefile/security_policy.h"
#include "output/audio_context.h"
#include "output/visual_context.h"

namespace {

// A value for the work context, the security policy or the movie.
struct Setting {
  // The value is held here as a copy, so it must not be larger than an address. The properties
  // that are kept this way have 1 or 4 bytes.
  OSType propertyClass, property;
  std::uint32_t size;
  char value[sizeof(void*)];
};

// What the properties ask for.
struct Wishes {
  std::uint32_t flags = 0;
  MovieCreationOptions options;
  KMAudioContext parentAudioContext = nullptr;
  OSType place = 0;  // the identifier in 'dloc'
  // The client's own address, not a copy. It is read only in open(), so it has to stay valid
  // during the whole call.
  const void* placeValue = nullptr;
  std::int64_t offset = 0;
  // Goes in as the wanted number and comes out as the one that the opener found, which answer()
  // gives to the client.
  std::int16_t resourceID = 0;
  OSType apertureMode = 0;
  std::uint32_t zone = 0;
  // Tells a zone of 0 that was given from none at all.
  bool hasZone = false;
  std::vector<Setting> forContext, forPolicy, forMovie;
  std::vector<std::pair<Setting, const void*>> copiesForContext;  // sixteen bytes behind an address
};

// Copies the bytes instead of casting, so the client's address need not be aligned for the type.
// The caller must know that enough bytes are there; the table's sizes see to that.
template <typename Value>
Value valueAt(const void* address) {
  Value value;
  std::memcpy(&value, address, sizeof value);
  return value;
}
bool isTrue(const void* value) { return valueAt<std::uint8_t>(value) != 0; }

using Use = OSErr (*)(Wishes& wishes, OSType property, std::uint32_t size, const void* value);

// A false value clears the flag, so the last of several elements for the same property decides:
// true and then false leaves it off.
template <std::uint32_t flag>
OSErr setFlag(Wishes& wishes, OSType, std::uint32_t, const void* value) {
  wishes.flags = isTrue(value) ? wishes.flags | flag : wishes.flags & ~flag;
  return noErr;
}
// Copies straight into the member, so the size in the table has to be that of the member.
template <auto option>
OSErr setOption(Wishes& wishes, OSType, std::uint32_t size, const void* value) {
  std::memcpy(&(wishes.options.*option), value, size);
  return noErr;
}
template <auto option>
OSErr setSwitch(Wishes& wishes, OSType, std::uint32_t, const void* value) {
  wishes.options.*option = isTrue(value);
  return noErr;
}

// `size` must fit into Setting::value, as nothing here checks it.
Setting setting(OSType propertyClass, OSType property, std::uint32_t size, const void* value) {
  Setting made{propertyClass, property, size, {}};
  std::memcpy(made.value, value, size);
  return made;
}
template <OSType propertyClass>
OSErr keepForContext(Wishes& wishes, OSType property, std::uint32_t size, const void* value) {
  wishes.forContext.push_back(setting(propertyClass, property, size, value));
  return noErr;
}
// Sixteen bytes do not fit into a Setting. Its value stays empty and the client's address is kept
// beside it until store() makes the copy.
template <OSType propertyClass>
OSErr keepCopyForContext(Wishes& wishes, OSType property, std::uint32_t size, const void* value) {
  wishes.copiesForContext.push_back({{propertyClass, property, size, {}}, value});
  return noErr;
}
// Kept twice, because the context needs the value before the opening and the movie can take it
// only afterwards.
template <OSType propertyClass>
OSErr keepForContextAndMovie(Wishes& wishes, OSType property, std::uint32_t size, const void* value) {
  constexpr std::uint8_t notGiven = 0xFF;
  // Only a single byte can say that nothing was given. A value of 4 bytes that starts with 0xFF is
  // kept.
  if (size == 1 && valueAt<std::uint8_t>(value) == notGiven) return noErr;
  wishes.forContext.push_back(setting(propertyClass, property, size, value));
  wishes.forMovie.push_back(setting(propertyClass, property, size, value));
  return noErr;
}
// The client gives these in class 'mins', but the policy knows them as 'fbi '.
OSErr keepForPolicy(Wishes& wishes, OSType property, std::uint32_t size, const void* value) {
  wishes.forPolicy.push_back(setting('fbi ', property, size, value));
  return noErr;
}

// Bits are only ever added: 1 and then 4 make 5, whatever the order of the elements.
OSErr setZone(Wishes& wishes, OSType, std::uint32_t, const void* value) {
  wishes.zone |= valueAt<std::uint32_t>(value);
  wishes.hasZone = true;
  return noErr;
}
// The value goes to the work context in any case. With the debug key on, a true value also adds
// bit 2 to the zone, so that a zone of 4 becomes 6, whether it comes before or after.
OSErr limitLinks(Wishes& wishes, OSType property, std::uint32_t size, const void* value) {
  constexpr std::uint32_t noRemoteData = 2;
  bool countForData = false;
  KMDebugKeysGetBoolean_priv("KMSecurityMergeURLLinkRestrictions", &countForData, false, nullptr,
                             usualDebugKeyMode);
  if (isTrue(value) && countForData) {
    wishes.zone |= noRemoteData;
    wishes.hasZone = true;
  }
  return keepForContext<'wire'>(wishes, property, size, value);
}

// A movie has one place, so a second element of class 'dloc' is refused, even one of the same
// kind. A place of 0 means that none was given.
OSErr setPlace(Wishes& wishes, OSType property, std::uint32_t, const void* value) {
  if (wishes.place != 0) return paramErr;
  wishes.place = property;
  wishes.placeValue = value;
  return noErr;
}
// Has an effect only for 'kmdh' and 'dfrk'; the other places do not look at it.
OSErr setOffset(Wishes& wishes, OSType, std::uint32_t, const void* value) {
  wishes.offset = valueAt<std::int64_t>(value);
  return noErr;
}
OSErr setResourceID(Wishes& wishes, OSType, std::uint32_t, const void* value) {
  wishes.resourceID = valueAt<std::int16_t>(value);
  return noErr;
}

// Visual context and port exclude each other, and each of the two functions checks for the other,
// so the order of the elements does not matter. A NULL context counts as given too.
OSErr setVisualContext(Wishes& wishes, OSType, std::uint32_t, const void* value) {
  if (wishes.options.usePort) return paramErr;
  wishes.options.useVisualContext = true;
  wishes.options.visualContext = valueAt<KMVisualContext>(value);
  return noErr;
}
OSErr setWorld(Wishes& wishes, OSType, std::uint32_t, const void* value) {
  if (wishes.options.useVisualContext) return paramErr;
  const auto world = valueAt<NewMovieWorld>(value);
  wishes.options.usePort = true;
  wishes.options.port = world.port;
  wishes.options.gdevice = world.device;
  return noErr;
}
// A parent audio context, if there is one, replaces this in prepare(), in whatever order the two
// are given.
OSErr setAudioContext(Wishes& wishes, OSType, std::uint32_t, const void* value) {
  wishes.options.useAudioContext = true;
  wishes.options.audioContext = valueAt<KMAudioContext>(value);
  return noErr;
}
OSErr setParentAudioContext(Wishes& wishes, OSType, std::uint32_t, const void* value) {
  wishes.parentAudioContext = valueAt<KMAudioContext>(value);
  return noErr;
}
// A mode that is not in the list refuses the element, and with it the whole call.
OSErr setApertureMode(Wishes& wishes, OSType, std::uint32_t, const void* value) {
  wishes.apertureMode = valueAt<OSType>(value);
  for (OSType known : {'clea', 'clas', 'enco', 'prod'}) {
    if (wishes.apertureMode == known) return noErr;
  }
  return paramErr;
}
OSErr setListener(Wishes& wishes, OSType, std::uint32_t, const void* value) {
  const auto listener = valueAt<NewMovieListener>(value);
  wishes.options.structureListener = listener.procedure;
  wishes.options.structureRefCon = listener.refCon;
  return noErr;
}

// With anySize neither size nor address is checked, so a use for such an entry must not read the
// value. 'scrp' merely stores the address, and open() does not read it either.
constexpr std::uint32_t anySize = 0xFFFFFFFF, address = sizeof(void*);
using Options = MovieCreationOptions;

// Without a use, the property is taken and means nothing.
constexpr struct Known {
  // The size is the exact one that an element must have. take() compares it before the use is
  // called, which is why the uses read their values without a check.
  OSType propertyClass, property;
  std::uint32_t size;
  Use use;
} known[] = {
    // clang-format off
    {'dloc', 'dref', sizeof(NewMovieDataRef), setPlace},
    {'dloc', 'mrpp', address, setPlace},
    {'dloc', 'mrhp', address, setPlace},
    {'dloc', 'mrnp', address, setPlace},
    {'dloc', 'mrwp', address, setPlace},
    {'dloc', 'mrur', address, setPlace},
    {'dloc', 'kmdh', address, setPlace},
    {'dloc', 'rezh', address, setPlace},
    {'dloc', 'scrp', anySize, setPlace},
    {'dloc', 'uspr', sizeof(NewMovieUserProc), setPlace},
    {'dloc', 'rfrk', 2, setPlace},
    {'dloc', 'dfrk', 2, setPlace},
    {'rloc', 'foff', 8, setOffset},
    {'rloc', 'rezi', 2, setResourceID},
    {'rloc', 'calb', anySize, nullptr},
    {'rloc', 'rezn', anySize, nullptr},
    {'ctxt', 'cops', address, setOption<&Options::securityPolicy>},
    {'ctxt', 'audi', address, setAudioContext},
    {'ctxt', 'audp', address, setParentAudioContext},
    {'ctxt', 'visu', address, setVisualContext},
    {'ctxt', 'gwld', sizeof(NewMovieWorld), setWorld},
    {'ctxt', 'work', address, setOption<&Options::workContext>},
    {'audi', 'aucp', 1, setSwitch<&Options::audioPitchControl>},
    {'audi', 'nort', 1, setSwitch<&Options::audioRateFixed>},
    {'visu', 'apmd', 4, setApertureMode},
    {'mprp', 'actv', 1, setFlag<newMovieActive>},
    {'mprp', 'intn', 1, setFlag<newMovieWithoutUser>},
    {'mprp', 'mvsc', sizeof(NewMovieListener), setListener},
    {'mprp', 'ddrf', anySize, nullptr},
    {'mins', 'rdrn', 1, setFlag<newMovieDontResolveDataRefs>},
    {'mins', 'aurn', 1, setFlag<newMovieDontAskUnresolvedDataRefs>},
    {'mins', 'aaln', 1, setFlag<newMovieDontAutoAlternates>},
    {'mins', 'fbpn', 1, setFlag<newMovieDontUpdateForeBackPointers>},
    {'mins', 'aucl', 1, setFlag<newMovieDontAutoUpdateClock>},
    {'mins', 'uinp', 1, setFlag<newMovieInPlaceOfThis>},
    {'mins', 'asok', 1, setFlag<newMovieAsyncOK>},
    {'mins', 'imok', 1, setFlag<newMovieIdleImportOK>},
    {'mins', 'blkn', 1, setFlag<newMovieDontBlock>},
    {'mins', 'amop', 1, keepForContext<'mins'>},
    {'mins', 'accy', 1, keepForContext<'mins'>},
    {'mins', 'tomn', 1, keepForContext<'mins'>},
    {'mins', 'isdr', 16, keepCopyForContext<'mins'>},
    {'mins', 'huth', 16, keepCopyForContext<'inet'>},
    {'mins', 'pers', 1, keepForContextAndMovie<'cach'>},
    {'mins', 'srto', 4, keepForContextAndMovie<'netw'>},
    {'mins', '!wir', 1, keepForContext<'wire'>},
    {'mins', '!url', 1, limitLinks},
    {'mins', '!usr', 1, keepForContext<'wire'>},
    {'mins', 'zone', 4, setZone},
    {'mins', 'self', 1, keepForPolicy},
    {'mins', 'site', 1, keepForPolicy},
    {'mins', 'rtla', 1, keepForPolicy},
    {'mins', 'ltor', 1, keepForPolicy},
    {'mins', 'ltol', 1, keepForPolicy},
    // clang-format on
};

// False when the element is refused, with its status.
bool take(KMNewMovieProperty& element, Wishes& wishes) {
  // A property that is missing from a known class gets noSuchProperty. In an unknown class the
  // status stays propertyNotLookedAt.
  bool isKnownClass = false;
  for (const Known& one : known) {
    if (one.propertyClass != element.propertyClass) continue;
    isKnownClass = true;
    if (one.property != element.property) continue;
    if (!one.use) return true;
    // A missing value is refused like a wrong size.
    if (one.size != anySize && (one.size != element.size || !element.value)) {
      element.status = badPropertySize;
      return false;
    }
    element.status = one.use(wishes, one.property, one.size, element.value);
    return element.status == noErr;
  }
  if (isKnownClass) element.status = noSuchProperty;
  return false;
}

// For one movie: prepare(), open() and settle() run in this order, each only if the one before
// succeeded. It keeps references into the Wishes, which must outlive it.
class Creation {
 public:
  explicit Creation(Wishes& wishes, Movie* movie)
      : wishes_(wishes), options_(wishes.options), movie_(movie) {}
  // Releases what prepare() retained or made. Without prepare() it would release the client's own
  // work context and policy, so that has to run first.
  ~Creation() {
    KMWorkContextRelease(options_.workContext);
    KMSecurityPolicyRelease(options_.securityPolicy);
    if (ownAudioContext_) KMAudioContextRelease(ownAudioContext_);
  }
  Creation(const Creation&) = delete;
  Creation& operator=(const Creation&) = delete;

  OSErr prepare() {
    // Without a context or port the movie explicitly gets no visual context. A movie that is
    // filled in place is left out of this.
    if (!options_.useVisualContext && !options_.usePort && !(wishes_.flags & newMovieInPlaceOfThis)) {
      options_.useVisualContext = true;  // of none
    }
    OSErr error = noErr;
    // A client's work context is retained and a new one is made if there is none, so that in both
    // cases the destructor has one reference to release.
    if (!KMWorkContextRetain(options_.workContext)) {
      error = KMWorkContextCreate(nullptr, &options_.workContext);
    }
    const bool isInPlace = wishes_.flags & newMovieInPlaceOfThis;
    // *movie_ is read only for an opening in place, because in the other case it has just been
    // cleared.
    options_.securityPolicy = newMoviePolicy(options_.securityPolicy, isInPlace ? *movie_ : nullptr);
    if (!options_.securityPolicy && error == noErr) error = memFullErr;
    if (error == noErr && wishes_.parentAudioContext) {
      error = KMAudioContextCreateMovieSubContext(nullptr, wishes_.parentAudioContext, &ownAudioContext_);
      options_.useAudioContext = true;
      // The openers see only the options, so the new context under the parent has to be put there.
      // The destructor releases it through ownAudioContext_.
      options_.audioContext = ownAudioContext_;
    }
    return error == noErr ? store() : error;
  }

  OSErr open() {
    const std::uint32_t flags = wishes_.flags;
    const void* value = wishes_.placeValue;
    bool changed = false;
    switch (wishes_.place) {
      // Without a place an empty movie is made. Its maker answers NULL instead of an error, so the
      // error is taken from the scope.
      case 0: {
        const MoviesErrorScope steps;
        *movie_ = PrivateNewMovie_priv(nullptr, flags, 600, &options_);
        if (!*movie_) return steps.error();
        if (flags & newMovieActive) SetMovieActive_priv(*movie_, true);
        return noErr;
      }
      case 'kmdh':
        return NewMovieFromStorageOffsetPriv(movie_, valueAt<ComponentInstance>(value), wishes_.offset, flags,
                                             &changed, &options_);
      case 'rezh':
        return NewMovieFromHandlePriv(movie_, valueAt<Handle>(value), flags, &changed, &options_);
      case 'scrp':
        return NewMovieFromScrapPriv(movie_, flags, &options_);
      case 'uspr': {
        const auto user = valueAt<NewMovieUserProc>(value);
        return NewMovieFromUserProcPriv(movie_, flags, &changed, user.getData, user.refCon, user.dataRef,
                                        user.dataRefType, &options_);
      }
      case 'rfrk':
        // Set before the opening, so 'rezi' is answered even if that fails.
        hasResourceID_ = true;
        return NewMovieFromFilePriv(movie_, valueAt<std::int16_t>(value), &wishes_.resourceID, nullptr, flags,
                                    &changed, &options_);
      case 'dfrk':
        hasResourceID_ = true;
        // Overrides a number given with 'rezi', since the movie is looked for in the data fork
        // anyway.
        wishes_.resourceID = movieInDataForkResID;
        return NewMovieFromDataFork64Priv(movie_, valueAt<std::int16_t>(value), wishes_.offset, flags,
                                          &changed, &options_);
      default:
        // All places that are or become a data reference: 'dref', the four kinds of path and the
        // URL.
        hasResourceID_ = true;
        return openDataRef();
    }
  }

  // What the movie could not be made with. The opening fails only where a client who hears of it disposes of the movie.
  OSErr settle() {
    // Held to the end of the method, since setting things can let a client dispose of the movie
    // and answerUnlessGone() still has to look at it.
    const MovieInUse inUse(*movie_);
    if (options_.useVisualContext) {
      KMVisualContext context = nullptr;
      dropError("none without pictures", GetMovieVisualContext_priv(*movie_, &context));
      // The opener may have set the context already, and then it is not set again.
      if (context != options_.visualContext)
        dropError("the movie opens without it", SetMovieVisualContext_priv(*movie_, options_.visualContext));
    }
    for (const Setting& one : wishes_.forMovie) {
      dropError("the movie opens without it",
                KMSetMovieProperty_priv(*movie_, one.propertyClass, one.property, one.size, one.value));
    }
    // A mode of 0 means that none was asked for, and the movie keeps its own.
    const OSType mode = wishes_.apertureMode;
    if (mode != 0 && mode != GetMovieApertureMode(*movie_))
      dropError("the movie opens without it", SetMovieApertureMode(*movie_, mode));
    return answerUnlessGone(noErr, movie_);
  }

  // Called after open() whether or not that succeeded. An output that cannot be answered gets a
  // status of its own and does not change the result of the call.
  void answer(KMNewMovieProperty& element) const {
    if (element.propertyClass == 'netw' && element.property == 'ntdg') {
      element.status = noErr;
      std::uint32_t used = 0;
      if (KMWorkContextGetValue(options_.workContext, 'netw', 'ntdg', element.size, element.value, &used) ==
              noErr &&
          used == sizeof(MRTypeRef)) {
        // The client gets a reference of its own, because the context lets go of its value when it
        // is released.
        MRRetain(valueAt<MRTypeRef>(element.value));
      }
    } else if (element.propertyClass == 'rloc' && element.property == 'rezi') {
      // For places without a resource number, such as a handle, the status stays
      // propertyNotLookedAt.
      if (!hasResourceID_) return;
      element.status = element.size == sizeof wishes_.resourceID && element.value ? noErr : badPropertySize;
      if (element.status == noErr) std::memcpy(element.value, &wishes_.resourceID, element.size);
    } else {
      element.status = noSuchProperty;
    }
  }

 private:
  // Has to run before open(), because the openers work with this context and policy. The first
  // setting that is refused ends the call.
  OSErr store() {
    const KMWorkContext context = options_.workContext;
    for (const Setting& one : wishes_.forContext) {
      const OSErr error =
          KMWorkContextSetValue(context, one.propertyClass, one.property, one.size, one.value, nullptr);
      if (error != noErr) return error;
    }
    // The context outlives the client's records.
    for (const auto& [one, value] : wishes_.copiesForContext) {
      void* const copy = std::malloc(one.size);
      if (!copy) return memFullErr;
      std::memcpy(copy, value, one.size);
      // The value of the property is the address of the copy, so the size is that of a pointer and
      // not the sixteen bytes. Once this succeeds the context frees the copy; on failure it is
      // still ours to free.
      const OSErr error = KMWorkContextSetValue(context, one.propertyClass, one.property, sizeof copy, &copy,
                                                KMWorkContextGetReleaseInfoForKMCalloc());
      if (error != noErr) {
        std::free(copy);
        return error;
      }
    }
    // Only now are all bits together, so the policy gets one zone instead of one for each element.
    if (wishes_.hasZone) {
      wishes_.forPolicy.push_back(setting('fbi ', 'zone', sizeof wishes_.zone, &wishes_.zone));
    }
    for (const Setting& one : wishes_.forPolicy) {
      const OSErr error = KMSecurityPolicySetProperty(options_.securityPolicy, one.propertyClass,
                                                      one.property, one.size, one.value);
      if (error != noErr) return error;
    }
    return noErr;
  }

  // Turns a path or URL into a data reference first; a 'dref' is used as it comes.
  OSErr openDataRef() {
    auto place = NewMovieDataRef{};
    // Owns a reference that is made here and disposes of it on return. The client's handle from
    // 'dref' is never put here, so it stays the client's.
    OwnedHandle made;
    OSErr error = noErr;
    const auto path = [&](std::int32_t style) {
      return KMNewDataReferenceFromFullPathMRString_priv(valueAt<MRStringRef>(wishes_.placeValue), style, 0,
                                                         made.out(), &place.type);
    };
    switch (wishes_.place) {
      case 'mrpp':
        error = path(posixPathStyle);
        break;
      case 'mrhp':
        error = path(colonPathStyle);
        break;
      case 'mrnp':
        error = path(nativePathStyle);
        break;
      case 'mrwp':
        error = path(windowsPathStyle);
        break;
      case 'mrur':
        error = KMNewDataReferenceFromMRURL_priv(valueAt<MRURLRef>(wishes_.placeValue), 0, made.out(),
                                                 &place.type);
        break;
      default:
        place = valueAt<NewMovieDataRef>(wishes_.placeValue);
    }
    if (error != noErr) return error;
    // Nothing was made for 'dref', and the handle that was read from the value stands.
    if (made) place.dataRef = made;
    return NewMovieFromDataRefPriv_priv(movie_, wishes_.flags, &wishes_.resourceID, place.dataRef, place.type,
                                        &options_);
  }

  Wishes& wishes_;
  MovieCreationOptions& options_;
  Movie* const movie_;
  KMAudioContext ownAudioContext_ = nullptr;
  bool hasResourceID_ = false;
};

}  // namespace

OSErr NewMovieFromProperties_priv(std::uint32_t inputCount, KMNewMovieProperty* input,
                                  std::uint32_t outputCount, KMNewMovieProperty* output, Movie* movie) {
  if (!movie || (inputCount && !input) || (outputCount && !output)) return recorded(paramErr);
  // Done for all elements before the first is taken. If the second of three is refused, the third
  // still says that it was not reached.
  for (std::uint32_t i = 0; i < inputCount; ++i) input[i].status = propertyNotLookedAt;
  for (std::uint32_t i = 0; i < outputCount; ++i) output[i].status = propertyNotLookedAt;
  Wishes wishes;
  for (std::uint32_t i = 0; i < inputCount; ++i) {
    if (!take(input[i], wishes)) return recorded(paramErr);
  }
  // Not before all inputs are taken: a refused property leaves the client's variable as it was.
  // For an opening in place it names the movie to fill and must be kept.
  if (!(wishes.flags & newMovieInPlaceOfThis)) *movie = nullptr;
  // Declared after the wishes and so destroyed before them, while the options that it releases
  // from still exist.
  Creation creation(wishes, movie);
  OSErr error = creation.prepare();
  if (error != noErr) return recorded(error);
  error = creation.open();
  if (error == noErr) error = creation.settle();
  // Outputs are filled even when the opening failed, but not when prepare() did, which returns
  // above and leaves them at propertyNotLookedAt.
  for (std::uint32_t i = 0; i < outputCount; ++i) creation.answer(output[i]);
  return recorded(error);
}
