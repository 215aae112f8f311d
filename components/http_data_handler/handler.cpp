// The data handler for http and https: data references of type 'url '.
//
// Reading waits for what has not arrived; with a completion DataHTask serves the request when it is there.

#include <algorithm>
#include <array>
#include <cstring>

#include "bandwidth_test.h"
#include "download.h"
#include "download_cache.h"
#include "host/handle_contents.h"
#include "host/internet.h"
#include "host/mirel/mirel.h"
#include "host/pascal_text.h"
#include "host/plain_locale.h"
#include "host/text.h"
#include "kinemo/calls/standard.h"
#include "kinemo/data_handlers.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/handles.h"
#include "kinemo/own_plug_ins/data_sources.h"
#include "kinemo/streaming_preferences.h"
#include "shared/storage.h"
#include "shared/transfers.h"
#include "shared/url_references.h"

namespace {

// Goes by the host's name as it is written and looks nothing up, so another name for this machine
// is not noticed. An address that cannot be parsed, or that has no host, counts as being
// elsewhere.
bool isOnThisMachine(const std::string& text) {
  const URL url(
      MRURLCreateWithBytes(nullptr, text.data(), static_cast<MRIndex>(text.size()), encodingASCII, nullptr));
  const Owned<MRStringRef> host(url ? MRURLCopyHostName(url) : nullptr);
  char name[16];  // a longer one is none of these
  if (!host || !MRStringGetCString(host, name, sizeof name, encodingASCII)) return false;
  constexpr const char* own[] = {"localhost", "127.0.0.1", "[::1]", "::1"};
  return std::any_of(std::begin(own), std::end(own),
                     [&](const char* each) { return isSameWithoutCase(name, each); });
}

// The user's settings for streams count here too. What comes from this machine is trusted for that, so it
// never takes the way through another one.
Route routeTo(const std::string& url) {
  const OwnedHandle found(QRMemNewHandle(0));
  std::int16_t count = 0;
  // Whatever fails here leads to an empty route, which means a direct connection. The size is
  // checked last because the copy below takes a whole record out of the handle; of several records
  // only the first counts.
  if (!found || isOnThisMachine(url) || KMSSURLNeedsNoProxy(url.c_str(), 0) ||
      KMSPrefsFindProxyByType('http', 0, 0, found, &count) != noErr || count < 1 ||
      QRMemGetHandleSize(found) < static_cast<Size>(sizeof(KMSProxyPref)))
    return {};
  KMSProxyPref proxy;
  std::memcpy(&proxy, *Handle{found}, sizeof proxy);
  const bool isSystems = (proxy.flags & kmsPrefUseSystem) != 0;
  // A proxy that the user has entered counts only while it is marked as active. The system's is
  // taken without that mark.
  if (!isSystems && !(proxy.flags & kmsPrefActive)) return {};

  // The system's may be another one for each protocol, and say who asks.
  const OSType protocol = beginsWithoutCase(url, "https:") ? 'htps' : 'http';
  const std::string server = stringOf(proxy.serverName);
  // Server "proxy" with port 8080 gives "proxy:8080". Without a positive port the name stands
  // alone, and curl takes its own default.
  Route route{isSystems        ? InternetProxy(protocol)
              : proxy.port > 0 ? server + ":" + std::to_string(+proxy.port)
                               : server,
              ""};
  if (route.proxy.empty()) return route;
  const InternetAccount account = isSystems ? InternetProxyAccount(protocol) : InternetAccount{};
  Str255 name{}, password{};
  // The system's account goes first. When it has no name, the name and password from the streaming
  // preferences are tried, also for the system's proxy.
  if (!account.name.empty()) {
    route.credentials = account.name + ":" + account.password;
  } else if (KMSPrefsFindProxyUserInfoByType('http', 0, 0, name, password) == noErr && name[0] > 0) {
    route.credentials = stringOf(name) + ":" + stringOf(password);
  }
  return route;
}

// What one open handler knows. The download stays NULL until somebody joins or begins one, and
// that is a normal state: whatever needs data calls begin() first and may use the download once
// that has returned noErr. Transfers builds the reading, writing and size calls on these methods.
struct RemoteData {
  // Reading begins the download by itself.
  OSErr begin() {
    if (url.empty()) return invalidDataRef;
    // The route is worked out at this moment. A proxy setting that changes later counts for the
    // next download that is begun, not for this one.
    return download ? OSErr{noErr} : Download::begin(url, routeTo(url), wishes, &download);
  }
  OSErr read(std::int64_t offset, void* bytes, Size count) {
    const OSErr error = begin();
    return error != noErr ? error : download->read(offset, bytes, count);
  }
  // An address can only be read, so whatever would change its data ends with permErr.
  OSErr write(std::int64_t, const void*, Size) { return permErr; }
  OSErr append(const void*, Size, std::int64_t*) { return permErr; }
  OSErr setSize(std::int64_t) { return permErr; }
  OSErr getSize(std::int64_t* size) {
    if (const OSErr error = begin(); error != noErr) return error;
    download->waitFor(Download::sizeIsKnown);
    const Download::Progress now = download->progress();
    // A size that is known is handed out even if the download has failed meanwhile. getSizeNow is
    // stricter and reports the error first.
    if (now.size < 0) return now.error;
    *size = now.size;
    return noErr;
  }
  // An error, although the size may be known, when the rest does not come.
  OSErr getSizeNow(std::int64_t* size) {
    // Never waits for the size: while it is unknown and nothing has failed, the caller gets
    // dataStillArriving and has to ask again.
    if (const OSErr error = begin(); error != noErr) return error;
    const Download::Progress now = download->progress();
    if (now.error != noErr) download->isAskedAgain();
    if (now.error != noErr) return now.error;  // what is missing may never come
    if (now.size < 0) return dataStillArriving;
    *size = now.size;
    return noErr;
  }

  // What others have of an earlier time is not good enough as long as a film is opened.
  OSErr openAnew(bool isNew) {
    // Has to be set before begin(), which hands the wishes to the new download. Without a download
    // only the wish is noted, and the next take() acts on it by beginning at once.
    wishes.isNew = isNew;
    if (!download) return noErr;
    if (isNew) {
      // The part in the old download is given up first, since begin() does nothing while there is
      // one.
      download.reset();
      return begin();
    }
    download->filmIsOpen();
    return noErr;
  }

  // What somebody else in this process reads, whatever the address has.
  OSErr readFrom(std::int32_t source) {
    // The former part is gone even when nobody has this number any more: the download is then NULL
    // and the caller gets fnfErr.
    download = Download::join(source);
    return download ? OSErr{noErr} : OSErr{fnfErr};
  }
  // What somebody in another program has copied from, if the address still has it.
  OSErr readVersion(const std::string& version) {
    // Tries first what this process already has under that version. Only when there is none is the
    // server asked, and the version in its answer compared with the one that is wanted.
    download = Download::join(url, wishes, version);
    if (download) return noErr;
    OSErr error = openAnew(true);
    // The join above has left no download, so openAnew has only noted the wish. This call is the
    // one that begins.
    if (error == noErr) error = begin();
    if (error == noErr) download->waitFor(Download::answer);
    const bool isThere = error == noErr && download->progress().version == version;
    // The wish to have it new was meant for this question alone and is taken back whether or not
    // the version was found. If a download was begun, it also learns here that the opening is
    // over.
    openAnew(false);
    if (isThere) return noErr;
    download.reset();
    // Without an address begin() fails with invalidDataRef, so later calls cannot quietly read
    // another version than the one that was asked for.
    url.clear();
    return unresolvedDataRef;
  }
  bool isReplaced() const { return download && download->isReplaced(); }

  // Whether the request can be answered without waiting.
  bool isReady(const Transfer& transfer) {
    std::int64_t end = 0, size = 0;
    // An error, or an end beyond 64 bits, counts as ready: waiting would not help, and running the
    // request lets it finish with an error instead of staying in the queue for good.
    if (begin() != noErr || __builtin_add_overflow(transfer.offset, transfer.count, &end)) return true;
    if (transfer.kind != Transfer::size)
      return download->has(transfer.offset, transfer.count) != dataStillArriving;
    // An error is not final while the server is being asked again, so a request for the size stays
    // in the queue until that is settled.
    return getSizeNow(&size) != dataStillArriving && !download->isAskedAgain();
  }

  // Empty until a reference has been set, and again after readVersion has failed. Nothing can
  // begin then.
  std::string url;
  // Handed over when a download is joined or begun. setProperty passes later changes on to the one
  // that is there.
  Wishes wishes;
  std::unique_ptr<Download> download;
  // What waits for its completion. task serves it, and closeForRead empties it.
  Requests requests;
  BandwidthTest bandwidthTest;
};
using Calls = Transfers<RemoteData>;

// --- The data reference

std::int32_t sourceBehind(Handle reference) { return sourceMarkedIn(bytesIn(reference)); }

bool isRemote(MRURLRef url) {
  return hasScheme(url, MRLiteral("http")) || hasScheme(url, MRLiteral("https"));
}
std::string textOf(MRURLRef url) {
  const URL absolute(MRURLCopyAbsoluteURL(url));
  if (!absolute) return {};
  // One byte more for the zero at the end: 20 characters need 21 bytes. Returning c_str() makes a
  // new string that ends before that zero.
  std::string text(static_cast<std::size_t>(MRStringGetLength(MRURLGetString(absolute))) + 1, 0);
  MRStringGetCString(MRURLGetString(absolute), text.data(), static_cast<MRIndex>(text.size()), encodingASCII);
  return text.c_str();
}

// Judges by the scheme alone and asks no server. A reference of another kind is no error: it gets
// noErr and no abilities.
OSErr canUseDataRef(RemoteData*, Handle reference, std::uint32_t* abilities) {
  if (!abilities) return paramErr;
  *abilities = isRemote(parseReference(reference)) ? dataRefCanRead | dataRefReadsBest : 0;
  return noErr;
}

// What others read there now is meant, also when the address has something else before this one reads.
OSErr take(RemoteData* data, const URL& url) {
  // Checked before anything is changed, so a reference that is refused leaves the former address
  // and download as they were.
  if (!isRemote(url)) return unresolvedDataRef;
  data->url = textOf(url);
  data->download.reset();
  if (data->wishes.isNew) return data->begin();  // before anybody else who has a part in the opening
  // NULL is fine here: nobody else has it, and the first call that needs data begins a download.
  data->download = Download::join(data->url, data->wishes);
  return noErr;
}
OSErr setDataRef(RemoteData* data, Handle reference) {
  const std::int32_t source = sourceBehind(reference);
  const std::string version(versionMarkedIn(bytesIn(reference)));
  // Has to come before take(). With the wish still set, take() would begin a new download, the
  // next check would return, and the marks would never be followed.
  if (source > 0 || !version.empty()) data->wishes.isNew = false;  // that one is never too old
  const OSErr error = take(data, parseReference(reference));
  if (error != noErr || data->wishes.isNew) return error;
  // When a reference has both marks, the number goes before the version: it names data in this
  // process, for which no server has to be asked.
  if (source > 0) return data->readFrom(source);
  return version.empty() ? error : data->readVersion(version);
}
// A relative reference is completed with the anchor. Marks behind the address are not looked at
// here, unlike in setDataRef.
OSErr setDataRefWithAnchor(RemoteData* data, Handle anchor, OSType type, Handle reference) {
  return type == 'url ' ? take(data, parseReference(reference, parseReference(anchor))) : unresolvedDataRef;
}
OSErr getDataRef(RemoteData* data, Handle* reference) {
  if (!reference) return paramErr;
  if (data->url.empty()) return invalidDataRef;
  return QRMemPtrToHand(data->url.c_str(), reference, static_cast<Size>(data->url.size()) + 1);
}
OSErr getDataRefAsType(RemoteData* data, OSType type, Handle* reference) {
  return type == 'url ' ? getDataRef(data, reference) : OSErr{paramErr};
}
// The same address is not enough: once it has something else than this handler reads, the two
// differ. A reference that cannot be parsed is just not the same, which is no error.
OSErr compareDataRef(RemoteData* data, Handle reference, bool* isSame) {
  if (!isSame) return paramErr;
  const URL url = parseReference(reference);
  *isSame = url && textOf(url) == data->url && !data->isReplaced();
  return noErr;
}
// Others in this process find the same data by it.
OSErr resolveDataRef(RemoteData* data, Handle reference, bool* isChanged, bool) {
  if (isChanged) *isChanged = false;
  if (!isRemote(parseReference(reference)) || data->url.empty()) return unresolvedDataRef;
  // Whoever has found the version that was meant needs no more than the address.
  if (!versionMarkedIn(bytesIn(reference)).empty())
    QRMemSetHandleSize(reference, static_cast<Size>(std::strlen(*reference)) + 1);
  // The address alone suffices as long as it still leads to this data. A reference that already
  // has a number keeps it, so resolving it twice adds nothing.
  if (!data->isReplaced() || sourceBehind(reference) > 0) return noErr;
  // There is a download here, because isReplaced() is false without one.
  const SourceMark mark{dataHandlerSource, data->download->data()};
  const std::size_t text = data->url.size() + 1;
  // The new layout is the address, its zero, then the mark: with 20 characters the mark begins at
  // byte 21. The handle is resized first and looked at again afterwards, since its block may move.
  const OSErr error = QRMemSetHandleSize(reference, static_cast<Size>(text + sizeof mark));
  if (error != noErr) return error;
  std::memcpy(*reference, data->url.c_str(), text);
  std::memcpy(*reference + text, &mark, sizeof mark);
  if (isChanged) *isChanged = true;
  return noErr;
}

// --- Reading

OSErr openForRead(RemoteData* data) { return data->begin(); }
// Gives up the part in the download, but keeps the address and the wishes. Opening again therefore
// begins with the same ones.
OSErr closeForRead(RemoteData* data) {
  data->download.reset();
  data->requests.clear();
  return noErr;
}

// Whoever is called back may have closed the handler.
OSErr task(RemoteData* data) {
  // When tell returns true, the storage may be gone already, so nothing of it may be touched after
  // that.
  if (data->download && data->bandwidthTest.tell(*data->download)) return noErr;
  // Reading waits for bytes that have not arrived. isReady is therefore asked first, so that one
  // slow request does not hold up whoever calls this.
  data->requests.serve([&](const Transfer& transfer) { return data->isReady(transfer); },
                       [&](const Transfer& transfer) { return Calls::run(data, transfer); });
  return noErr;
}

// With a completion the request is queued and task answers it later. Without one the caller gets
// what is known now, which may be dataStillArriving.
OSErr getSizeAsync(RemoteData* data, std::int64_t* size, DataHCompletionUPP completion, Word refCon) {
  if (!size) return paramErr;
  if (completion) return Calls::start(data, {Transfer::size, size, 0, 0}, completion, refCon);
  return data->getSizeNow(size);
}

// Counts only what has arrived without a gap from the beginning. Parts further on that were
// fetched early are not in it; getAvailability64 tells about those.
OSErr getAvailable64(RemoteData* data, std::int64_t* bytes) {
  if (!bytes) return paramErr;
  if (const OSErr error = data->begin(); error != noErr) return error;
  *bytes = data->download->progress().received;
  return noErr;
}
OSErr getAvailable(RemoteData* data, std::int32_t* bytes) {
  std::int64_t all = 0;
  const OSErr error = bytes ? getAvailable64(data, &all) : OSErr{paramErr};
  // More than 2147483647 bytes do not fit into the result. The caller's variable is left alone
  // then.
  if (error == noErr && all > INT32_MAX) return needs64Bits;
  if (error == noErr) *bytes = static_cast<std::int32_t>(all);
  return error;
}
// What of a stretch is still on its way: where that begins, and how much it is at most.
OSErr getAvailability64(RemoteData* data, const std::int64_t* offset, Size count, std::int64_t* missing,
                        Size* missingCount) {
  // Compared by subtraction, so that the sum of offset and count cannot overflow below. The count
  // has to be checked before that, since subtracting a negative one would overflow itself.
  if (!offset || *offset < 0 || count < 0 || *offset > INT64_MAX - count) return paramErr;
  if (const OSErr error = data->begin(); error != noErr) return error;
  const OSErr error = data->download->has(*offset, count);
  // Bytes that are still on their way are what this call is there to tell, so only other errors
  // end it.
  if (error != noErr && error != dataStillArriving) return error;
  // Asked for 500 bytes from 1000 on, with no gap until 1200, it tells 1200 and 300. When
  // everything is there it tells 1500 and 0; the minimum keeps data behind the stretch out of the
  // count.
  const std::int64_t end = *offset + count, here = std::min(data->download->endFrom(*offset), end);
  if (missing) *missing = here;
  if (missingCount) *missingCount = static_cast<Size>(end - here);
  return noErr;
}
// In bytes per second. A faster download is reported as INT32_MAX, so that the number does not
// turn negative.
OSErr getDataRate(RemoteData* data, std::uint32_t, std::int32_t* rate) {
  if (!rate) return paramErr;
  if (const OSErr error = data->begin(); error != noErr) return error;
  *rate =
      static_cast<std::int32_t>(std::min<std::int64_t>(data->download->progress().bytesPerSecond, INT32_MAX));
  return noErr;
}

// --- What it is

OSErr getMIMEType(RemoteData* data, unsigned char* type) {
  if (!type) return paramErr;
  if (const OSErr error = data->begin(); error != noErr) return error;
  data->download->waitFor(Download::answer);
  const Download::Progress now = data->download->progress();
  // A type that is known is handed out even after an error. Without one, the download's own error
  // goes before paramErr, which stands for an answer that names no type.
  if (now.mimeType.empty()) return now.error != noErr ? now.error : OSErr{paramErr};
  copyText(now.mimeType, type);
  return noErr;
}
// Without a completion it does not wait for the answer but returns dataStillArriving. With one it
// waits in getMIMEType, calls back before it returns, and returns noErr: the real result goes to
// the completion alone.
OSErr getMIMETypeAsync(RemoteData* data, unsigned char* type, DataHCompletionUPP completion, Word refCon) {
  if (!completion && data->begin() == noErr && !data->download->progress().hasAnswered)
    return dataStillArriving;
  const OSErr error = getMIMEType(data, type);
  if (completion) completion(type, refCon, error);
  return completion ? OSErr{noErr} : error;
}

// The name is a copy that the caller has to release. It is worked out from the address that was
// set, not from where redirections led.
OSErr getFileNameString(RemoteData* data, MRStringRef* name) {
  if (!name) return paramErr;
  const URL url(MRURLCreateWithBytes(nullptr, data->url.data(), static_cast<MRIndex>(data->url.size()),
                                     encodingASCII, nullptr));
  *name = url ? MRURLCopyLastPathComponent(url) : nullptr;
  return *name ? OSErr{noErr} : invalidDataRef;
}
OSErr getFileName(RemoteData* data, unsigned char* name) {
  Owned<MRStringRef> text;
  if (!name) return paramErr;
  if (const OSErr error = getFileNameString(data, text.out()); error != noErr) return error;
  // The result has room for a Str255. A name that does not fit, or cannot be written in the
  // application's encoding, gives bdNamErr.
  return MRStringGetPString(text, name, sizeof(Str255), GetApplicationTextEncoding()) ? noErr : bdNamErr;
}
// A new 'url ' reference to where the data came from: what is relative in it counts from there.
OSErr getSource(RemoteData* data, Size room, void* value, std::uint32_t* used) {
  // The value is a handle, so the room has to suffice for that and not for the text. The caller
  // owns the new handle.
  if (room < static_cast<Size>(sizeof(Handle))) return bufferTooSmall;
  const std::string source = data->download ? data->download->progress().source : "";
  if (source.empty()) return noSuchProperty;
  if (used) *used = sizeof(Handle);
  return QRMemPtrToHand(source.c_str(), static_cast<Handle*>(value), static_cast<Size>(source.size()) + 1);
}

// Makes a reference that setDataRef follows through readVersion: the address, marked with the
// version that the server has named. There is none before the answer, or when the server names no
// version.
OSErr getBoundRef(RemoteData* data, Size room, void* value, std::uint32_t* used) {
  if (room < static_cast<Size>(sizeof(Handle))) return bufferTooSmall;
  const std::string version = data->download ? data->download->progress().version : "";
  if (version.empty()) return noSuchProperty;
  if (used) *used = sizeof(Handle);
  const std::string reference = withVersion(data->url, version);
  // Copied by its size and not as C text, because the mark stands behind the zero that ends the
  // address.
  return QRMemPtrToHand(reference.data(), static_cast<Handle*>(value), static_cast<Size>(reference.size()));
}

// Without a download the number is 0, which setDataRef takes for no mark at all. It is not an
// error.
OSErr getSourceNumber(const RemoteData* data, Size room, void* value, std::uint32_t* used) {
  const std::int32_t source = data->download ? data->download->data() : 0;
  if (room < static_cast<Size>(sizeof source)) return bufferTooSmall;
  std::memcpy(value, &source, sizeof source);
  if (used) *used = sizeof source;
  return noErr;
}

// Handed out as one byte, 1 or 0. Without a download it is 0.
OSErr getGrowth(const RemoteData* data, Size room, void* value, std::uint32_t* used) {
  const std::uint8_t mayGrow = data->download && data->download->mayGrow();
  if (room < static_cast<Size>(sizeof mayGrow)) return bufferTooSmall;
  std::memcpy(value, &mayGrow, sizeof mayGrow);
  if (used) *used = sizeof mayGrow;
  return noErr;
}

// The cache serves the whole process.
OSErr getProperty(RemoteData* data, OSType propertyClass, OSType property, Size room, void* value,
                  std::uint32_t* used) {
  if (propertyClass == 'inet' && property == 'from') return getSource(data, room, value, used);
  if (propertyClass == 'dhlr' && property == dataHandlerSource)
    return getSourceNumber(data, room, value, used);
  if (propertyClass == 'dhlr' && property == dataHandlerGrows) return getGrowth(data, room, value, used);
  if (propertyClass == 'dhlr' && property == dataHandlerBoundRef) return getBoundRef(data, room, value, used);
  const std::int64_t size = downloadCacheSize();
  if (propertyClass != 'dhlr' || property != 'dcsm') return noSuchProperty;
  // The limit is a 64-bit number, so a caller with room for only 4 bytes gets bufferTooSmall.
  if (room < static_cast<Size>(sizeof size)) return bufferTooSmall;
  std::memcpy(value, &size, sizeof size);
  if (used) *used = sizeof size;
  return noErr;
}
OSErr setProperty(RemoteData* data, OSType propertyClass, OSType property, Size given, const void* value) {
  Wishes& wishes = data->wishes;
  std::int32_t source = 0;
  std::int64_t size = 0;
  std::uint8_t flag = 0;
  // The size has to match exactly: 8 bytes for a 32-bit number give badPropertySize, and nothing
  // is changed.
  const auto take = [&](auto* taken) {
    if (given != static_cast<Size>(sizeof *taken)) return OSErr{badPropertySize};
    std::memcpy(taken, value, sizeof *taken);
    return OSErr{noErr};
  };
  OSErr error = noSuchProperty;
  if (propertyClass == 'netw' && property == 'srto') {
    error = take(&wishes.secondsToWait);
  } else if (propertyClass == 'cach' && property == 'pers') {
    // Flags are read into a byte and compared with 0. Copied straight into a bool, a byte such as
    // 2 would be undefined behaviour.
    error = take(&flag);
    if (error == noErr) wishes.isKept = flag != 0;
  } else if (propertyClass == 'dhlr' && property == dataHandlerStaysOnSite) {
    error = take(&flag);
    if (error == noErr) wishes.staysOnSite = flag != 0;
  } else if (propertyClass == 'dhlr' && property == dataHandlerOpensAnew) {
    error = take(&flag);
    if (error == noErr) error = data->openAnew(flag != 0);
  } else if (propertyClass == 'dhlr' && property == dataHandlerSource) {
    error = take(&source);
    if (error == noErr) error = data->readFrom(source);
  } else if (propertyClass == 'dhlr' && property == 'dcsm') {
    error = take(&size);
    // Counts for the whole process, not just for this handler. A negative size becomes 0.
    if (error == noErr) setDownloadCacheSize(size);
  }
  // A download that has already begun would not notice the change otherwise. Without one, begin()
  // or join() hands the wishes over later.
  if (error == noErr && data->download) data->download->take(wishes);
  return error;
}

// Parameters that are NULL are passed on as well, but begin no download.
OSErr setInfo(RemoteData* data, OSType what, const BandwidthTestParameters* parameters) {
  if (what != 'bwti') return paramErr;
  data->bandwidthTest.set(parameters);
  if (!parameters) return noErr;
  const OSErr error = data->begin();
  // May call back at once, if the download can already tell enough. Nothing of the handler is used
  // afterwards, so the result is not needed.
  if (error == noErr) data->bandwidthTest.tell(*data->download);
  return error;
}

OSErr openForWrite(Word) { return permErr; }

OSErr getInfoFlags(RemoteData*, std::uint32_t* flags) {
  if (!flags) return paramErr;
  *flags = 0;
  return noErr;
}

// Leads each selector to its function; receiveCall does the unpacking. The functions of Calls come
// from Transfers and end in the methods of RemoteData. A function that is not listed here is not
// reached by any selector.
constexpr std::array ownOperations = {
    ComponentOperation{openComponentSelector, receiveCall<makeStorage<RemoteData>>},
    ComponentOperation{closeComponentSelector, receiveCall<deleteStorage<RemoteData>>},
    ComponentOperation{KMGetComponentPropertySelector, receiveCall<getProperty>},
    ComponentOperation{KMSetComponentPropertySelector, receiveCall<setProperty>},
    ComponentOperation{DataHCanUseDataRefSelector, receiveCall<canUseDataRef>},
    ComponentOperation{DataHSetDataRefSelector, receiveCall<setDataRef>},
    ComponentOperation{DataHSetDataRefWithAnchorSelector, receiveCall<setDataRefWithAnchor>},
    ComponentOperation{DataHGetDataRefSelector, receiveCall<getDataRef>},
    ComponentOperation{DataHGetDataRefAsTypeSelector, receiveCall<getDataRefAsType>},
    ComponentOperation{DataHCompareDataRefSelector, receiveCall<compareDataRef>},
    ComponentOperation{DataHResolveDataRefSelector, receiveCall<resolveDataRef>},
    ComponentOperation{DataHOpenForReadSelector, receiveCall<openForRead>},
    ComponentOperation{DataHCloseForReadSelector, receiveCall<closeForRead>},
    ComponentOperation{DataHOpenForWriteSelector, receiveCall<openForWrite>},
    ComponentOperation{DataHPutDataSelector, receiveCall<Calls::putData>},
    ComponentOperation{DataHAppend64Selector, receiveCall<Calls::append>},
    ComponentOperation{DataHWriteSelector, receiveCall<Calls::write>},
    ComponentOperation{DataHWrite64Selector, receiveCall<Calls::write64>},
    ComponentOperation{DataHSetFileSizeSelector, receiveCall<Calls::setSize>},
    ComponentOperation{DataHSetFileSize64Selector, receiveCall<Calls::setSize64>},
    ComponentOperation{DataHTaskSelector, receiveCall<task>},
    ComponentOperation{DataHGetDataSelector, receiveCall<Calls::getData>},
    ComponentOperation{DataHScheduleDataSelector, receiveCall<Calls::schedule>},
    ComponentOperation{DataHScheduleData64Selector, receiveCall<Calls::schedule64>},
    ComponentOperation{DataHReadAsyncSelector, receiveCall<Calls::readAsync>},
    ComponentOperation{DataHGetFileSizeSelector, receiveCall<Calls::getSize>},
    ComponentOperation{DataHGetFileSize64Selector, receiveCall<Calls::getSize64>},
    ComponentOperation{DataHGetFileSizeAsyncSelector, receiveCall<getSizeAsync>},
    ComponentOperation{DataHGetAvailableFileSizeSelector, receiveCall<getAvailable>},
    ComponentOperation{DataHGetAvailableFileSize64Selector, receiveCall<getAvailable64>},
    ComponentOperation{DataHGetDataAvailability64Selector, receiveCall<getAvailability64>},
    ComponentOperation{DataHGetDataRateSelector, receiveCall<getDataRate>},
    ComponentOperation{DataHGetMIMETypeSelector, receiveCall<getMIMEType>},
    ComponentOperation{DataHGetMIMETypeAsyncSelector, receiveCall<getMIMETypeAsync>},
    ComponentOperation{DataHGetFileNameSelector, receiveCall<getFileName>},
    ComponentOperation{DataHGetFileNameMRStringSelector, receiveCall<getFileNameString>},
    ComponentOperation{DataHSetInfoSelector, receiveCall<setInfo>},
    ComponentOperation{DataHGetInfoFlagsSelector, receiveCall<getInfoFlags>},
};
constexpr auto operations = joined(ownOperations, acceptedOperations);

}  // namespace

// The registration is static because the caller gets a pointer to it that has to stay valid.
const ComponentRegistration* haldenComponents(std::size_t* count) {
  static const ComponentRegistration component = {
      {'dhlr', 'url ', 'htt2', componentIsThreadSafe}, 0x00010000, "HTTP Data Handler", operations};
  *count = 1;
  return &component;
}
