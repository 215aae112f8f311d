// The file is a property list: a dictionary from the keys of servers to arrays of measurements.
#include "kinemo/bandwidth_cache.h"

#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "host/contents_lock.h"
#include "host/errors.h"
#include "host/files.h"
#include "host/lasting.h"
#include "host/mirel/mirel.h"
#include "host/mutex.h"
#include "host/text.h"
#include "streaming/network/network_interfaces.h"
#include "streaming/toolkit/internet_texts.h"

namespace {

constexpr OSErr isNoPropertyList = -2158;
// In seconds, which makes 2,592,000.
constexpr double aMonth = 30 * 24 * 60 * 60;

struct Measurement {
  // device and network tell which connection was measured. A bandwidth counts only while an
  // interface with the same two is present.
  std::string server, device, network;
  std::int32_t bandwidth = 0;
  double time = 0;  // as MRAbsoluteTimeGetCurrent

  // What comes from the future was measured while the clock was wrong.
  bool isOld() const {
    const double age = MRAbsoluteTimeGetCurrent() - time;
    return age < 0 || age >= aMonth;
  }
  bool isOfSameNetwork(const Measurement& other) const {
    return device == other.device && network == other.network;
  }
};
// By server or domain.
using Measurements = std::map<std::string, std::vector<Measurement>>;

// Keeps one measurement for each network, the latest. An old one gives way even to an earlier
// time: an entry dated tomorrow by a wrong clock would otherwise block every new one until then.
void add(std::vector<Measurement>& to, const Measurement& one) {
  const auto same = std::find_if(to.begin(), to.end(),
                                 [&](const Measurement& other) { return other.isOfSameNetwork(one); });
  if (same == to.end()) {
    to.push_back(one);
  } else if (one.time > same->time || same->isOld()) {
    *same = one;
  }
}

bool isAddress(const std::string& server) {
  std::uint32_t number = 0;
  return INet_AddressStringToNum(server.data(), static_cast<std::int32_t>(server.size()), &number);
}

// The most specific one first: "a.b.c." and "b.c." and "c." for a.b.c.
std::vector<std::string> keysOf(const std::string& server) {
  // An address has no domains above it, so it is its own only key, without the dot that ends the
  // keys of names.
  if (isAddress(server)) return {server};
  std::vector<std::string> keys;
  for (std::size_t start = 0; start != std::string::npos;) {
    keys.push_back(server.substr(start) + '.');
    // Goes on behind the next dot; npos after the last part ends the loop.
    start = server.find('.', start);
    if (start != std::string::npos) ++start;
  }
  return keys;
}

// --- The property list

std::string textOf(MRTypeRef string) {
  std::string text;
  // Anything but a string gives an empty text, so a damaged entry doesn't stop the reading.
  if (MRGetTypeID(string) != MRStringGetTypeID()) return text;
  const auto value = static_cast<MRStringRef>(string);
  // A UTF-16 unit takes at most three bytes in UTF-8, and one more is for the final zero. The text
  // is cut to its real length afterwards.
  text.resize(static_cast<std::size_t>(MRStringGetLength(value)) * 3 + 1);
  if (!MRStringGetCString(value, text.data(), static_cast<MRIndex>(text.size()), encodingUTF8)) return "";
  text.resize(text.find('\0'));
  return text;
}
Owned<MRStringRef> stringOf(const std::string& text) {
  return Owned(MRStringCreateWithCString(nullptr, text.c_str(), encodingUTF8));
}

Measurement readMeasurement(MRTypeRef object) {
  Measurement one;
  // What is missing or of another type leaves its field at the default, and the other fields are
  // still read.
  if (MRGetTypeID(object) != MRDictionaryGetTypeID()) return one;
  const auto get = [&](const char* key) {
    // The value still belongs to the dictionary. It is not released here and must be used while
    // the list exists.
    return MRDictionaryGetValue(static_cast<MRDictionaryRef>(object), stringOf(key).get());
  };
  one.server = textOf(get("server"));
  one.device = textOf(get("device"));
  one.network = textOf(get("network"));
  const MRTypeRef bandwidth = get("bandwidth"), time = get("timestamp");
  if (MRGetTypeID(bandwidth) == MRNumberGetTypeID()) {
    MRNumberGetValue(static_cast<MRNumberRef>(bandwidth), kMRNumberSInt32, &one.bandwidth);
  }
  if (MRGetTypeID(time) == MRDateGetTypeID()) one.time = MRDateGetAbsoluteTime(static_cast<MRDateRef>(time));
  return one;
}

OSErr read(MRDataRef bytes, Measurements* measurements) {
  // Owns everything that the callback below sees, so the texts and numbers are copied out before
  // it goes.
  const Owned<MRTypeRef> list(
      MRPropertyListCreateFromXMLData(nullptr, bytes, kMRPropertyListImmutable, nullptr));
  if (MRGetTypeID(list) != MRDictionaryGetTypeID()) return isNoPropertyList;
  MRDictionaryApply(
      static_cast<MRDictionaryRef>(list.get()),
      [](const void* key, const void* value, void* context) {
        // Skips a server whose entry is not an array and goes on with the others.
        if (MRGetTypeID(value) != MRArrayGetTypeID()) return;
        auto& target = (*static_cast<Measurements*>(context))[textOf(key)];
        const auto array = static_cast<MRArrayRef>(value);
        for (MRIndex i = 0; i < MRArrayGetCount(array); ++i) {
          // Through add, so several entries for one network in the file become the latest of them.
          add(target, readMeasurement(MRArrayGetValueAtIndex(array, i)));
        }
      },
      measurements);
  return noErr;
}

Owned<MRTypeRef> listOf(const Measurement& one) {
  const MRMutableDictionaryRef made =
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements);
  // Takes over the caller's reference to the value: the dictionary holds its own, and this one is
  // released. Hence give() below, which hands over the string instead of letting it go.
  const auto set = [&](const char* key, MRTypeRef value) {
    MRDictionarySetValue(made, stringOf(key).get(), value);
    MRRelease(value);
  };
  set("server", stringOf(one.server).give());
  set("location", stringOf("Automatic").give());
  set("device", stringOf(one.device).give());
  set("network", stringOf(one.network).give());
  set("bandwidth", MRNumberCreate(nullptr, kMRNumberSInt32, &one.bandwidth));
  set("timestamp", MRDateCreate(nullptr, one.time));
  return Owned<MRTypeRef>(made);
}

Owned<MRDataRef> write(const Measurements& measurements) {
  const Owned list(MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  for (const auto& [key, ofServer] : measurements) {
    const Owned array(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
    for (const Measurement& one : ofServer) MRArrayAppendValue(array, listOf(one).get());
    MRDictionarySetValue(list, stringOf(key).get(), array.get());
  }
  return Owned(MRPropertyListCreateXMLData(nullptr, list.get()));
}

// --- The cache of this process

class Cache {
 public:
  OSErr lookUp(const std::string& server, std::int32_t* bandwidth) {
    *bandwidth = 0;
    // If the file can't be read, measurements from earlier are still used. Only when there are
    // none does the caller get the error.
    if (const OSErr error = refresh()) {
      if (!isLoaded_) return error;
    }
    const std::vector<NetworkInterface> interfaces = currentInterfaces();
    // The first key with a usable measurement decides. If "a.b.c." has none and "b.c." has 300 and
    // 500 for two present interfaces, the answer is 500 and "c." is not looked at. With no match
    // it is 0 and noErr.
    for (const std::string& key : keysOf(server)) {
      bool isFound = false;
      // The brackets add an empty entry for an unknown key; save removes those.
      for (const Measurement& one : measurements_[key]) {
        if (one.isOld() || !isHere(one, interfaces)) continue;
        *bandwidth = isFound ? std::max(*bandwidth, one.bandwidth) : one.bandwidth;
        isFound = true;
      }
      if (isFound) break;
    }
    return noErr;
  }

  OSErr update(const std::string& server, const std::string& localAddress, std::int32_t bandwidth) {
    const std::vector<NetworkInterface> interfaces = currentInterfaces();
    const auto own = std::find_if(interfaces.begin(), interfaces.end(),
                                  [&](const NetworkInterface& one) { return one.address == localAddress; });
    // Without an interface of that address there is no network to file the measurement under, so
    // it is dropped without an error.
    if (own == interfaces.end()) return noErr;
    // The result doesn't matter: before the first save there is no file yet.
    refresh();
    // Set after refresh, so that lookUp can use this measurement even when no file could be read
    // or written.
    isLoaded_ = hasChanged_ = true;
    const Measurement measured{server, own->device, own->network, bandwidth, MRAbsoluteTimeGetCurrent()};
    // Filed under the domains too, so a value measured for a.b.c also serves as an estimate for
    // d.b.c, through "b.c.".
    for (const std::string& key : keysOf(server)) add(measurements_[key], measured);
    return save();
  }

  OSErr save() {
    if (!hasChanged_) return noErr;
    FSSpec file;
    FSRef folder;
    // With true the folder is made and a missing file is no error, as it is about to be written.
    OSErr error = find(true, &file);
    if (error == noErr) error = FSMakeFolderRef(file.volume, file.folder, &folder);
    if (error != noErr) return error;
    // From reading to writing, or what another program has measured meanwhile would be lost.
    struct Changing {
      // Taken and given back by one object, so each way out of save gives the lock back.
      explicit Changing(const FSRef& folder) { lock.take(folder); }
      ~Changing() { lock.give(); }
      FolderLock lock;
    } const changing(folder);
    fileDate_ = {};  // two programs may save within one tick of the file system's clock
    // Merges the file with what is in memory, the later measurement winning for each network. An
    // error is ignored, since the first save finds no file.
    refresh();
    for (auto& [key, ofServer] : measurements_) {
      ofServer.erase(std::remove_if(ofServer.begin(), ofServer.end(),
                                    [](const Measurement& one) { return one.isOld(); }),
                     ofServer.end());
    }
    // Also removes the empty entries that lookUp has left.
    std::erase_if(measurements_, [](const auto& one) { return one.second.empty(); });
    const Owned<MRDataRef> bytes = write(measurements_);
    if (!bytes) return memFullErr;
    error = FSReplaceData(&file, MRDataGetBytes(bytes), static_cast<Size>(MRDataGetLength(bytes)), true);
    // After a failure hasChanged_ stays set, so the next save tries again. The new date keeps
    // refresh from reading back what was just written.
    if (error == noErr) {
      hasChanged_ = false;
      fileDate_ = dateOf(file);
    }
    return error;
  }

  OSErr reset() {
    forget();
    FSSpec file;
    OSErr error = find(false, &file);
    if (error == noErr) error = FSpDelete(&file);
    // A file that isn't there is as good as deleted.
    return error == fnfErr ? OSErr{noErr} : error;
  }

  void forget() {
    // Measurements that could not be saved are lost here.
    measurements_.clear();
    isLoaded_ = hasChanged_ = false;
    fileDate_ = {};
  }

  // Taken by the calls at the end and not by the methods, which expect that it is held.
  RecursiveMutex mutex;

 private:
  static bool isHere(const Measurement& one, const std::vector<NetworkInterface>& interfaces) {
    return std::any_of(interfaces.begin(), interfaces.end(), [&](const NetworkInterface& interface) {
      return interface.device == one.device && interface.network == one.network;
    });
  }

  static OSErr find(bool create, FSSpec* file) {
    std::int16_t volume = 0;
    std::int32_t caches = 0, folder = 0;
    OSErr error = FindFolder(userDomain, 'csch', create, &volume, &caches);
    FSSpec own;
    if (error == noErr) error = FSMakeFSSpec(volume, caches, kinemo, &own);
    // Success replaces fnfErr with noErr, so the steps below go on and ask for the specification
    // again, now that the folder exists.
    if (error == fnfErr && create) error = DirCreate(volume, caches, kinemo, &folder);
    FSRef item;
    if (error == noErr) error = FSMakeFSSpec(volume, caches, kinemo, &own);
    if (error == noErr) error = FSpMakeFSRef(&own, &item);
    FSCatalogInfo info;
    // The file's specification needs the ID of the folder itself, which is in info.node; the one
    // in own is that of its parent.
    if (error == noErr) error = FSGetCatalogInfo(&item, 0, &info, nullptr, nullptr, nullptr);
    if (error != noErr) return error;
    error = FSMakeFSSpec(volume, info.node, fileName, file);
    // Without create a missing file stays fnfErr, by which refresh and reset notice it.
    return error == fnfErr && create ? noErr : error;
  }
  static UTCDateTime dateOf(const FSSpec& file) {
    FSRef item;
    FSCatalogInfo info{};
    // If this fails, the date stays zero, as info was cleared.
    if (FSpMakeFSRef(&file, &item) == noErr) FSGetCatalogInfo(&item, 0, &info, nullptr, nullptr, nullptr);
    return info.contentModDate;
  }

  // Takes in what other processes have written since.
  OSErr refresh() {
    FSSpec file;
    OSErr error = find(false, &file);
    if (error != noErr) return error;
    // Taken before the reading, so a change made during it shows as a new date next time.
    const UTCDateTime date = dateOf(file);
    // Nothing new in the file: most lookups can end here without opening it.
    if (isLoaded_ && date == fileDate_) return noErr;
    std::int16_t fork = 0;
    std::int64_t size = 0;
    error = FSpOpenDF(&file, openForReading, &fork);
    if (error != noErr) return error;
    error = FSGetForkSize(fork, &size);
    constexpr std::int64_t sensible = 10'000'000;
    // Of a larger file only the first 10,000,000 bytes are read, which limits the memory a damaged
    // one can take.
    std::string bytes(static_cast<std::size_t>(std::min(size, sensible)), '\0');
    if (error == noErr) {
      error = FSReadFork(fork, fromStart, 0, static_cast<Size>(bytes.size()), bytes.data(), nullptr);
    }
    FSCloseFork(fork);
    // Read into a separate map first, so a file that can't be understood leaves measurements_ as
    // it was.
    Measurements found;
    if (error == noErr) {
      const Owned data(MRDataCreate(nullptr, bytes.data(), static_cast<MRIndex>(bytes.size())));
      error = read(data, &found);
    }
    if (error != noErr) return error;
    for (const auto& [key, ofServer] : found) {
      // Merged and not replaced, because memory may hold measurements that are not saved yet.
      for (const Measurement& one : ofServer) add(measurements_[key], one);
    }
    isLoaded_ = true;
    fileDate_ = date;
    return noErr;
  }

  // Pascal strings, whose first byte is the length in octal: \22 is 18, the length of
  // "StreamingBandwidth".
  static constexpr unsigned char kinemo[] = "\6Kinemo", fileName[] = "\22StreamingBandwidth";

  Measurements measurements_;
  // hasChanged_ means that measurements_ holds something not yet written to the file.
  bool isLoaded_ = false, hasChanged_ = false;
  UTCDateTime fileDate_{};
};

Cache& cache() {
  static Lasting<Cache> one;
  return *one;
}

}  // namespace

OSErr KMSBandwidthCacheInitialize() { return noErr; }

OSErr KMSBandwidthCacheLookup(const char* server, std::int32_t* bandwidth) {
  return withoutExceptions([&]() -> OSErr {
    if (!server) return paramErr;
    std::int32_t found = 0;
    const Lock hold(cache().mutex);
    const OSErr error = cache().lookUp(server, &found);
    // The caller may pass null for the result. After an error it gets 0.
    if (bandwidth) *bandwidth = found;
    return error;
  });
}
OSErr KMSBandwidthCacheUpdate(const char* server, const char* localAddress, std::int32_t bandwidth) {
  return withoutExceptions([&]() -> OSErr {
    if (!server || !localAddress) return paramErr;
    const Lock hold(cache().mutex);
    return cache().update(server, localAddress, bandwidth);
  });
}
OSErr KMSBandwidthCacheSave() {
  return withoutExceptions([&]() -> OSErr {
    const Lock hold(cache().mutex);
    return cache().save();
  });
}
OSErr KMSBandwidthCacheReset() {
  return withoutExceptions([&]() -> OSErr {
    const Lock hold(cache().mutex);
    return cache().reset();
  });
}
void KMSBandwidthCacheDispose() {
  const Lock hold(cache().mutex);
  // Clears only the memory. The file stays, and the next lookup reads it again.
  cache().forget();
}
