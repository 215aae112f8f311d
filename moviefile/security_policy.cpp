/*
 * Decides whether a movie may use data at some place, judged by where the movie itself comes from.
 * A policy is a reference-counted object with a set of bans, which are set through the property
 * table until it gets the UUID of its movie. Questions go through ask, which merges in the rules
 * of the process and the debug keys once per policy; then the places of the parent and the target
 * are compared. whyNotUsed puts a check on files for movies from a server before that, and
 * newMoviePolicy derives a policy that can be set again from an older one.
 */
#include "moviefile/security_policy.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <string>

#include "dataobjects/property_table.h"
#include "foundation/debug_keys.h"
#include "foundation/movie_list.h"
#include "host/aliases.h"
#include "host/drop_error.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/mirel/runtime.h"
#include "host/plain_locale.h"
#include "host/text.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/data_sources.h"
#include "kinemo/stored_movies.h"
#include "movie/movie.h"
#include "movie/process_properties.h"
#include "movie/records.h"
#include "moviefile/movie_references.h"

namespace {

enum Zone : std::uint32_t { noLocalZone = 1, noRemoteZone = 2, noCrossZone = 4 };

// Each field restricts when it is set, so all zeros forbid nothing and two sets are joined with
// OR. A new field also needs a row in properties and its part in restricts, addRulesOfProcess and
// applyDebugKeys.
struct Rules {
  std::uint32_t zone;
  bool selfContainedOnly, noCrossSite, noRemoteToLocal, noLocalToRemote, noLocalToLocal;
};

// The runtime makes this as an MRObject with extra bytes behind it, so that base must stay first.
// No constructor or destructor runs: the fields have to be plain data that own nothing.
struct Policy : MRObject {
  KMUUID movie;
  Rules rules;
  bool isRestricted;  // some rule was set at some time
  bool isLocked;
  bool isCombined;  // has the rules of the process
  bool isClients;   // a client gave it to open a movie with: nothing is refused but by its rules
};

const char* yesOrNo(bool yes) { return yes ? "yes" : "no"; }

MRStringRef describeShortly(MRTypeRef, MRDictionaryRef) { return MRRetain(MRLiteral("[KMSecurityPolicy]")); }

MRStringRef describe(MRTypeRef object) {
  const auto policy = static_cast<const Policy*>(object);
  const Rules& rules = policy->rules;
  // The 16 bytes of the UUID are read as big-endian numbers of 4, 2, 2 and 8 bytes, whatever the
  // byte order of the machine.
  struct {
    Big<std::uint32_t> first;
    Big<std::uint16_t> second, third;
    Big<std::uint64_t> last;
  } uuid;
  static_assert(sizeof uuid == sizeof policy->movie);
  std::memcpy(static_cast<void*>(&uuid), &policy->movie, sizeof uuid);
  return MRStringCreateWithFormat(
      nullptr, nullptr,
      MRLiteral("<KMSecurityPolicy %p [%p]>{ zone(local:%s, remote:%s, cross=%s), self-contained only: %s, "
                "x-site ok: %s, remote-movie-to-local-access: %s, local-movie-to-remote-access: %s, "
                "local-movie-to-local-access: %s, uuid: %lu-%u-%u-%llu }"),
      object, static_cast<const void*>(MRGetAllocator(object)), yesOrNo(!(rules.zone & noLocalZone)),
      yesOrNo(!(rules.zone & noRemoteZone)), yesOrNo(!(rules.zone & noCrossZone)),
      yesOrNo(rules.selfContainedOnly), yesOrNo(!rules.noCrossSite), yesOrNo(!rules.noRemoteToLocal),
      yesOrNo(!rules.noLocalToRemote), yesOrNo(!rules.noLocalToLocal),
      static_cast<unsigned long>(std::uint32_t{uuid.first}), unsigned{std::uint16_t{uuid.second}},
      unsigned{std::uint16_t{uuid.third}}, static_cast<unsigned long long>(std::uint64_t{uuid.last}));
}

Policy* record(KMSecurityPolicy policy) { return reinterpret_cast<Policy*>(policy); }

bool restricts(const Rules& rules) {
  return rules.zone || rules.selfContainedOnly || rules.noCrossSite || rules.noRemoteToLocal ||
         rules.noLocalToRemote || rules.noLocalToLocal;
}

// --- Properties

template <auto rule>
OSErr getRule(const ReadOf<Policy*>& read) {
  return read.answer(read.owner->rules.*rule);
}
// The rules of a policy that knows its movie stay as they are.
template <auto rule>
OSErr setRule(const WriteOf<Policy*>& write) {
  Policy& policy = *write.owner;
  if (policy.isLocked) return propertyIsReadOnly;
  policy.rules.*rule = write.as<std::remove_cvref_t<decltype(policy.rules.*rule)>>();
  // This is not turned off again: a site rule set to true and then to false leaves it true, and
  // the question is then decided by rules that forbid nothing, with the same result.
  policy.isRestricted |= restricts(policy.rules);
  return noErr;
}
OSErr getMovie(const ReadOf<Policy*>& read) { return read.answer(read.owner->movie); }
OSErr setMovie(const WriteOf<Policy*>& write) {
  // Rules have to be set before the UUID, as this closes setRule.
  write.owner->isLocked = true;
  write.owner->movie = write.as<KMUUID>();
  return noErr;
}

constexpr PropertyInfo flag{'bool', 1, readWrite}, zones{'long', 4, readWrite};
template <auto rule>
constexpr PropertyRow<Policy*> ruleRow(OSType property, const PropertyInfo& info) {
  return {'fbi ', property, info, getRule<rule>, setRule<rule>};
}
constexpr PropertyRow<Policy*> properties[] = {
    {'kmim', 'uuid', {'uuid', sizeof(KMUUID), readWrite}, getMovie, setMovie},
    ruleRow<&Rules::zone>('zone', zones),
    ruleRow<&Rules::selfContainedOnly>('self', flag),
    ruleRow<&Rules::noCrossSite>('site', flag),
    ruleRow<&Rules::noRemoteToLocal>('rtla', flag),
    ruleRow<&Rules::noLocalToRemote>('ltor', flag),
    ruleRow<&Rules::noLocalToLocal>('ltol', flag),
};

const PropertyRow<Policy*>* find(OSType propertyClass, OSType property) {
  return findProperty<Policy*>({properties}, propertyClass, property);
}

// --- The process has rules for all movies

void applyDebugKeys(Rules& rules) {
  // The value in force serves as the default, so an absent key changes nothing.
  const auto read = [](const char* name, bool otherwise) {
    bool value = otherwise;
    KMDebugKeysGetBoolean_priv(name, &value, otherwise, nullptr, usualDebugKeyMode);
    return value;
  };
  if (!read("KMSecurityAllowOverride", false)) return;
  // A key can add a zone bit but takes none away, whereas the flags below take the key's value
  // either way.
  const auto addZone = [&](const char* name, std::uint32_t bit) {
    if (read(name, rules.zone & bit)) rules.zone |= bit;
  };
  addZone("KMSecurityNoLocalZone", noLocalZone);
  addZone("KMSecurityNoRemoteZone", noRemoteZone);
  addZone("KMSecurityNoCrossZone", noCrossZone);
  rules.selfContainedOnly = read("KMSecuritySelfContainedOnly", rules.selfContainedOnly);
  rules.noCrossSite = read("KMSecurityNoCrossSite", rules.noCrossSite);
  rules.noRemoteToLocal = read("KMSecurityNoRemoteToLocalAccess", rules.noRemoteToLocal);
  rules.noLocalToRemote = read("KMSecurityNoLocalToRemoteAccess", rules.noLocalToRemote);
  rules.noLocalToLocal = read("KMSecurityNoLocalToLocalAccess", rules.noLocalToLocal);
}

// Merges only once, so rules that the process gets later do not reach this policy. It writes to
// the rules directly and thus also changes a locked policy, since the lock closes only setRule.
void addRulesOfProcess(Policy& policy) {
  if (policy.isCombined) return;
  policy.isCombined = true;
  Rules& rules = policy.rules;
  KMSecurityPolicy process = nullptr;
  dropError("the process has none",
            KMGetProcessProperty_priv('ctxt', 'cops', sizeof process, &process, nullptr));
  if (process) {
    const Rules& more = record(process)->rules;
    rules.zone |= more.zone;
    rules.selfContainedOnly |= more.selfContainedOnly;
    rules.noCrossSite |= more.noCrossSite;
    rules.noRemoteToLocal |= more.noRemoteToLocal;
    rules.noLocalToRemote |= more.noLocalToRemote;
    rules.noLocalToLocal |= more.noLocalToLocal;
    KMSecurityPolicyRelease(process);
  }
  // This comes after the merge, so that a key set to false can lift a flag that the process has
  // set.
  applyDebugKeys(rules);
  policy.isRestricted |= restricts(rules);
}

// --- Where data is

enum class Whereabouts { unknown, memory, local, remote };
struct Place {
  Whereabouts where = Whereabouts::unknown;
  std::string path;  // of a local file; empty when it cannot be told
};

Owned<MRURLRef> urlOf(Handle dataRef, MRURLRef base) {
  constexpr TextEncoding windowsLatin1 = 0x0500;
  const Owned<MRURLRef> url(MRURLCreateWithBytes(
      nullptr, *dataRef, static_cast<MRIndex>(textUpToZeroIn(dataRef).size()), windowsLatin1, base));
  return Owned<MRURLRef>(url ? MRURLCopyAbsoluteURL(url) : nullptr);
}

bool isScheme(MRStringRef scheme, MRStringRef name) {
  return scheme && MRStringCompare(scheme, name, kMRCompareCaseInsensitive) == 0;
}

// A URL without a scheme, or one that could not be made at all, counts as remote, the same as
// http.
Place placeOfURL(Handle dataRef, MRURLRef base) {
  const Owned<MRURLRef> url = urlOf(dataRef, base);
  const Owned<MRStringRef> scheme(url ? MRURLCopyScheme(url) : nullptr);
  if (isScheme(scheme, MRLiteral("data"))) return {Whereabouts::memory, {}};
  if (!isScheme(scheme, MRLiteral("file")) && !isScheme(scheme, MRLiteral("res"))) {
    return {Whereabouts::remote, {}};
  }
  const Owned<MRStringRef> path(MRURLCopyFileSystemPath(url, kMRURLPOSIXPathStyle));
  char text[1024];
  // A path that does not fit into 1024 bytes is left empty, which noLocalToLocal then treats as a
  // different file.
  const bool isThere = path && MRStringGetCString(path, text, sizeof text, encodingUTF8);
  return {Whereabouts::local, isThere ? text : ""};
}

// The base is where a relative URL begins; it may be NULL.
Place placeOf(Handle dataRef, OSType type, MRURLRef base = nullptr) {
  switch (type) {
    case 'hndl':
    case 'ptr ':
    case 'null':
    case 'coco':
      return {Whereabouts::memory, {}};
    case 'url ':
      return dataRef ? placeOfURL(dataRef, base) : Place{Whereabouts::remote, {}};
    case 'alis':
    case 'rsrc': {
      std::string path;
      bool isLocal = false;
      const OSErr error = FSCopyAliasInfo(dataRef, nullptr, nullptr, &path, &isLocal);
      // An alias that cannot be read counts as remote, as does one to a network drive.
      if (error != noErr || !isLocal) return {Whereabouts::remote, {}};
      return {Whereabouts::local, path};
    }
    default:
      return {};
  }
}

// --- Deciding

bool canReach(const Rules& rules, const Place& from, const Place& to) {
  using enum Whereabouts;
  if (rules.zone & noLocalZone && to.where == local) return false;
  if (rules.zone & noRemoteZone && to.where == remote) return false;
  // A parent in memory or of unknown origin has no zone that could be left, so this ban does not
  // touch it.
  if (rules.zone & noCrossZone && from.where != unknown && from.where != memory && to.where != from.where) {
    return false;
  }
  // A parent in memory counts as remote here and as local in the next rule, so both bans hold for
  // it.
  if (rules.noRemoteToLocal && to.where == local && (from.where == remote || from.where == memory)) {
    return false;
  }
  if (rules.noLocalToRemote && to.where == remote && (from.where == memory || from.where == local)) {
    return false;
  }
  // What is in memory is no other file: texts are there when they are opened as films.
  const bool staysLocal = from.where == local && to.where == local;
  // Under this ban a local movie reaches only its own file: /a.mov may use /a.mov but not /b.mov.
  // An empty path refuses, since two paths that cannot be told would otherwise look the same.
  return !rules.noLocalToLocal || !staysLocal || (!from.path.empty() && from.path == to.path);
}

// What the movie of the policy comes from, or whoever asks for it. One without a data reference has a type all the
// same when it lies in memory.
struct Parent {
  // With neither handle nor type given, the movie is looked up by the policy's UUID and its anchor
  // reference taken. If no movie is found, both stay empty and place answers unknown.
  Parent(const Policy& policy, Handle given, OSType givenType) : dataRef(given), type(givenType) {
    if (given || givenType) return;
    const Movie movie = FindMovieInGlobalsByMediaContextID(&policy.movie);
    if (movie)
      dropError("a movie from memory has none", GetMovieAnchorDataRef_priv(movie, own.out(), &type, nullptr));
    dataRef = own;
  }
  Place place() const { return dataRef || type ? placeOf(dataRef, type) : Place{}; }
  // The base for relative URLs. For a local file at /films/a.mov it is the file URL of that path,
  // so b.mov leads to /films/b.mov. A parent in memory has no path and gives null.
  Owned<MRURLRef> url() const {
    if (!dataRef || type == 'url ') return dataRef ? urlOf(dataRef, nullptr) : Owned<MRURLRef>();
    const Owned<MRStringRef> path(MRStringCreateWithCString(nullptr, place().path.c_str(), encodingUTF8));
    const bool isFile = path && MRStringGetLength(path) > 0;
    return Owned<MRURLRef>(isFile ? MRURLCreateWithFileSystemPath(nullptr, path, kMRURLPOSIXPathStyle, false)
                                  : nullptr);
  }

  // Keeps the reference that was looked up for as long as the Parent lives; a handle that was
  // given stays the caller's.
  OwnedHandle own;
  Handle dataRef;
  OSType type;
};

// Scheme, host and port as a server is told from others, such as "http://example.com:8080". Without a host only the
// scheme, and nothing for what is relative to another address.
std::string siteOf(Handle dataRef, MRURLRef base = nullptr) {
  std::string text(textUpToZeroIn(dataRef));
  if (const Owned<MRStringRef> scheme(base ? MRURLCopyScheme(base) : nullptr);
      scheme && text.starts_with("//")) {
    char name[32] = "";
    if (MRStringGetCString(scheme, name, sizeof name, encodingASCII)) text = std::string(name) + ":" + text;
  }
  std::transform(text.begin(), text.end(), text.begin(),
                 [](unsigned char c) { return tolower_l(c, PlainLocale::plain()); });
  // The scheme ends at a colon that comes before any slash, question mark or hash. In a/b:c the
  // slash comes first, so the text is relative and gives nothing.
  const std::size_t colon = text.find_first_of(":/?#");
  if (colon == text.npos || text[colon] != ':') return "";
  const std::string scheme = text.substr(0, colon + 1);
  if (text.compare(colon + 1, 2, "//") != 0) return scheme;
  // With the http scheme, Me@Host:80/a.mov is lower case by now and is cut at the slash to
  // me@host:80; it then loses the part up to the @ and the usual port, which leaves host.
  std::string host = text.substr(colon + 3, text.find_first_of("/?#\\", colon + 3) - (colon + 3));
  // Without an @, rfind gives npos, and npos + 1 is 0, so nothing is erased.
  host.erase(0, host.rfind('@') + 1);  // who asks there
  const std::string usual = scheme == "https:" ? ":443" : ":80";
  if (host.ends_with(usual)) host.resize(host.size() - usual.size());
  return host.empty() ? scheme : scheme + "//" + host;
}
// What comes from no site may lead to any.
bool isSameSite(Handle from, Handle to, MRURLRef base) {
  // Schemes and ports count too, so http and https on one host are different sites. A relative
  // target has an empty site and passes.
  const std::string a = siteOf(from), b = siteOf(to, base);
  return a.find("//") == a.npos || b.empty() || a == b;
}

bool canUse(const Policy& policy, Handle parentRef, OSType parentType, Handle dataRef, OSType type) {
  const Parent parent(policy, parentRef, parentType);
  const Owned<MRURLRef> base = type == 'url ' ? parent.url() : Owned<MRURLRef>();
  if (!canReach(policy.rules, parent.place(), placeOf(dataRef, type, base))) return false;
  const bool areURLs = type == 'url ' && dataRef && parent.dataRef && parent.type == 'url ';
  return !policy.rules.noCrossSite || !areURLs || isSameSite(parent.dataRef, dataRef, base);
}

// Asks a policy, or a new one when there is none, with the rules of the process.
template <typename Decide>
bool ask(KMSecurityPolicy given, std::int32_t* status, Decide decide) {
  // A refusal leaves this at noErr; the caller has to fill in its own error for that.
  if (status) *status = noErr;
  Owned<MRTypeRef> fresh;
  if (!given) {
    const OSErr error = KMSecurityPolicyCreate(nullptr, &given);
    if (status) *status = error;
    if (error != noErr) return true;
    fresh.reset(given);
  }
  Policy& policy = *record(given);
  // This changes the given policy itself, so its properties read back with the rules of the
  // process afterwards.
  addRulesOfProcess(policy);
  return !policy.isRestricted || decide(policy);
}

}  // namespace

MRTypeID KMSecurityPolicyGetTypeID() {
  static constexpr MRRuntimeClass policyClass{.name = "KMSecurityPolicy",
                                              .copyFormattingDescription = describeShortly,
                                              .copyDebugDescription = describe};
  static const MRTypeID type = MRRuntimeRegisterClass(&policyClass);
  return type;
}

OSErr KMSecurityPolicyCreate(MRAllocatorRef allocator, KMSecurityPolicy* policy) {
  if (!policy) return paramErr;
  // The runtime adds the MRObject itself, so only what Policy has beyond it is asked for.
  constexpr Size extraBytes = sizeof(Policy) - sizeof(MRObject);
  *policy = static_cast<KMSecurityPolicy>(
      MRRuntimeCreateInstance(allocator, KMSecurityPolicyGetTypeID(), extraBytes));
  return *policy ? noErr : memFullErr;
}

KMSecurityPolicy KMSecurityPolicyCreateCopy(MRAllocatorRef allocator, KMSecurityPolicy policy, OSErr* error) {
  KMSecurityPolicy copy = nullptr;
  const OSErr result = policy ? KMSecurityPolicyCreate(allocator, &copy) : OSErr{paramErr};
  if (error) *error = result;
  if (result != noErr) return nullptr;
  // Copied field by field, as assigning the whole Policy would also overwrite the MRObject of the
  // copy. A new field must be added here. The lock goes along, so a copy of a locked policy
  // refuses new rules too.
  Policy &to = *record(copy), &from = *record(policy);
  to.movie = from.movie;
  to.rules = from.rules;
  to.isRestricted = from.isRestricted;
  to.isLocked = from.isLocked;
  to.isCombined = from.isCombined;
  to.isClients = from.isClients;
  return copy;
}

KMSecurityPolicy KMSecurityPolicyRetain(KMSecurityPolicy policy) { return MRRetain(policy); }
void KMSecurityPolicyRelease(KMSecurityPolicy policy) { MRRelease(policy); }

OSErr KMSecurityPolicyGetPropertyInfo(KMSecurityPolicy policy, OSType propertyClass, OSType property,
                                      OSType* type, std::uint32_t* size, std::uint32_t* flags) {
  return getPropertyInfo(find(propertyClass, property), record(policy), property, type, size, flags);
}
OSErr KMSecurityPolicyGetProperty(KMSecurityPolicy policy, OSType propertyClass, OSType property,
                                  std::uint32_t size, void* value, std::uint32_t* sizeUsed) {
  const auto* const row = find(propertyClass, property);
  // A null argument is an error only for a property in the table; an unknown one goes on, and
  // getProperty answers for the missing row.
  if (row && (!policy || !value)) return paramErr;
  return getProperty(row, {record(policy), propertyClass, property, size, value, sizeUsed});
}
OSErr KMSecurityPolicySetProperty(KMSecurityPolicy policy, OSType propertyClass, OSType property,
                                  std::uint32_t size, const void* value) {
  const auto* const row = find(propertyClass, property);
  if (row && (!policy || !value)) return paramErr;
  return setProperty(row, {record(policy), propertyClass, property, size, value},
                     [](Policy*, OSType, OSType) {});
}

KMSecurityPolicy KMGetMovieSecurityPolicy(Movie movie, OSErr* error) {
  const bool isThere = isMovie(movie);
  if (error) *error = isThere ? noErr : paramErr;
  // Not retained: whoever needs the policy for longer than the movie has it must retain it.
  return isThere ? (*movie)->securityPolicy : nullptr;
}

bool KMSecurityPolicyCanUseDataRefWithParentDataRef(KMSecurityPolicy policy, Handle parent, OSType parentType,
                                                    Handle dataRef, OSType type, std::int32_t* status) {
  const bool isAllowed = ask(
      policy, status, [&](const Policy& asked) { return canUse(asked, parent, parentType, dataRef, type); });
  if (!isAllowed && status) *status = refusedByPolicy;
  return isAllowed;
}
bool KMSecurityPolicyCanUseDataRef(KMSecurityPolicy policy, Handle dataRef, OSType type,
                                   std::int32_t* status) {
  // An empty parent makes Parent look for the movie that the policy belongs to.
  return KMSecurityPolicyCanUseDataRefWithParentDataRef(policy, nullptr, 0, dataRef, type, status);
}

bool KMSecurityPolicyCanUseFile(KMSecurityPolicy policy, const FSSpec* file, std::int32_t* status) {
  return ask(policy, status, [&](const Policy& asked) {
    FSRef item;
    char path[1024];
    const bool isThere =
        FSpMakeFSRef(file, &item) == noErr && FSRefMakePath(&item, path, sizeof path) == noErr;
    // Only places are compared here, not sites. A file whose path cannot be found still counts as
    // local.
    return canReach(asked.rules, Parent(asked, nullptr, 0).place(),
                    {Whereabouts::local, isThere ? path : ""});
  });
}

// A movie from a server knows nothing of this machine's files. Network drives count as remote too, but belong to the
// user.
static bool isFileForStranger(const PublicMovieReadState& movie, Handle dataRef, OSType type) {
  const bool isFromServer = movie.parentDataRef && movie.parentDataRefType == 'url ' &&
                            placeOf(movie.parentDataRef, 'url ').where == Whereabouts::remote;
  // For a movie that is not from a server this gives false at once. For one that is, aliases and
  // resource files are refused by type alone, without a look at where they lead.
  if (!isFromServer || type != 'url ') return isFromServer && (type == 'alis' || type == 'rsrc');
  // No base is given, so a relative URL has no scheme, counts as remote and is let through: beside
  // a movie on a server it means something on that server.
  return placeOf(dataRef, type).where == Whereabouts::local;
}

OSErr whyNotUsed(const PublicMovieReadState& reading, Handle dataRef, OSType type) {
  const KMSecurityPolicy policy = reading.options ? reading.options->securityPolicy : nullptr;
  const bool decidesAlone = policy && record(policy)->isClients;
  // This comes before the rules and answers as for a reference that could not be resolved, not as
  // for a refusal. A policy given by a client skips it.
  if (!decidesAlone && isFileForStranger(reading, dataRef, type)) return unresolvedDataRef;
  std::int32_t refusal = noErr;
  const bool isAllowed = KMSecurityPolicyCanUseDataRefWithParentDataRef(
      policy, reading.parentDataRef, reading.parentDataRefType, dataRef, type, &refusal);
  return isAllowed ? OSErr{noErr} : static_cast<OSErr>(refusal);
}

void tellRules(KMSecurityPolicy policy, ComponentInstance dataHandler) {
  // Only noCrossSite makes this question fail. Since ask merges the rules of the process first,
  // the data handler hears of a ban that comes from there too.
  const std::uint8_t stays =
      !ask(policy, nullptr, [](const Policy& asked) { return !asked.rules.noCrossSite; });
  if (stays) KMSetComponentProperty(dataHandler, 'dhlr', dataHandlerStaysOnSite, sizeof stays, &stays);
}

// The caller owns the result and releases it; null means that none could be made.
KMSecurityPolicy newMoviePolicy(KMSecurityPolicy given, Movie inPlaceOf) {
  const KMSecurityPolicy source = given ? given : KMGetMovieSecurityPolicy(inPlaceOf, nullptr);
  KMSecurityPolicy made = nullptr;
  if (!source) return KMSecurityPolicyCreate(nullptr, &made) == noErr ? made : nullptr;
  made = KMSecurityPolicyCreateCopy(nullptr, source, nullptr);
  if (!made) return nullptr;
  Policy& policy = *record(made);
  // The UUID of the old movie goes, and so do both marks: rules can be set again until the next
  // UUID comes, and those of the process are merged anew at the next question. What was merged
  // before stays in the copy.
  policy.movie = {};
  policy.isLocked = policy.isCombined = false;
  // Once a policy is a client's, the policies derived from it stay so, even when they come by way
  // of a movie.
  policy.isClients |= given != nullptr;
  return made;
}
