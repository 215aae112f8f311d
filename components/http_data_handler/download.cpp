#include "download.h"

#include <curl/curl.h>
#include <fcntl.h>
#include <openssl/crypto.h>
#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <list>
#include <map>
#include <new>

#include "host/clock.h"
#include "host/files.h"
#include "host/system.h"

struct Download::Shared {
  ~Shared() {
    if (file >= 0) ::close(file);
  }

  std::string url;
  Route route;
  int file = -1;
  std::shared_ptr<const Shared> earlier;  // what was kept of the same address
  std::string validator;  // tells this data from any other under the address; written by the thread

  // Guarded by the lock.
  mutable std::mutex lock;
  mutable std::condition_variable changed;
  Progress progress;
  bool isStopped = false;

  template <typename Change>
  void change(Change make) {
    {
      const std::lock_guard hold(lock);
      make();
    }
    changed.notify_all();
  }
  template <typename Condition>
  void wait(Condition isMet) const {
    std::unique_lock hold(lock);
    changed.wait(hold, [&] { return progress.hasEnded || isMet(); });
  }
  bool mustStop() const {
    const std::lock_guard hold(lock);
    return isStopped;
  }
  Progress now() const {
    const std::lock_guard hold(lock);
    return progress;
  }
};

// The work of the thread.
class Receiver {
 public:
  explicit Receiver(Download::Shared& download) : download_(download), curl_(curl_easy_init()) {}
  ~Receiver() { curl_easy_cleanup(curl_); }
  Receiver(const Receiver&) = delete;
  Receiver& operator=(const Receiver&) = delete;

  OSErr run() {
    if (!curl_) return memFullErr;
    startedAt_ = HostNanoseconds();
    setUp();
    std::string url = download_.url;
    constexpr int mostRedirections = 10;
    for (int i = 0; i < mostRedirections; ++i) {
      OSErr error = receive(url);
      for (int tries = 3; error != noErr && tries > 0 && canGoOn(); --tries) error = receive(url);
      const std::string next = error == noErr ? redirection() : std::string();
      if (next.empty()) return error;
      // What was asked for safely is never fetched from where others can change it.
      if (isSecure(url) && !isSecure(next)) return permErr;
      url = next;
    }
    return ioErr;
  }

 private:
  static bool isSecure(const std::string& url) { return strncasecmp(url.c_str(), "https:", 6) == 0; }

  void setUp() {
    curl_easy_setopt(curl_, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl_, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl_, CURLOPT_USERAGENT, "Kinemo");
    constexpr long secondsToConnect = 15, secondsOfSilence = 30;
    curl_easy_setopt(curl_, CURLOPT_CONNECTTIMEOUT, secondsToConnect);
    curl_easy_setopt(curl_, CURLOPT_LOW_SPEED_LIMIT, 1L);
    curl_easy_setopt(curl_, CURLOPT_LOW_SPEED_TIME, secondsOfSilence);
    curl_easy_setopt(curl_, CURLOPT_BUFFERSIZE, 262144L);
    curl_easy_setopt(curl_, CURLOPT_PROXY,
                     download_.route.proxy.c_str());  // empty: none, whatever the environment says
    if (!download_.route.credentials.empty())
      curl_easy_setopt(curl_, CURLOPT_PROXYUSERPWD, download_.route.credentials.c_str());
    curl_easy_setopt(curl_, CURLOPT_HEADERFUNCTION, &takeHeader);
    curl_easy_setopt(curl_, CURLOPT_HEADERDATA, this);
    curl_easy_setopt(curl_, CURLOPT_WRITEFUNCTION, &takeBytes);
    curl_easy_setopt(curl_, CURLOPT_WRITEDATA, this);
    curl_easy_setopt(curl_, CURLOPT_XFERINFOFUNCTION, &watch);
    curl_easy_setopt(curl_, CURLOPT_XFERINFODATA, this);
    curl_easy_setopt(curl_, CURLOPT_NOPROGRESS, 0L);
  }

  // Some of the data is there, and the server can tell whether the rest still belongs to it.
  bool canGoOn() const {
    return received_ > 0 && !download_.validator.empty() && !isRefused_ && !download_.mustStop();
  }

  // One request: for all, or for the rest.
  OSErr receive(const std::string& url) {
    curl_slist* headers = nullptr;
    const bool isRest = received_ > 0;
    if (isRest) headers = curl_slist_append(headers, ("If-Range: " + download_.validator).c_str());
    if (!isRest && download_.earlier) {
      const std::string& kept = download_.earlier->validator;
      const char* const question = kept.front() == '"' ? "If-None-Match: " : "If-Modified-Since: ";
      headers = curl_slist_append(headers, (question + kept).c_str());
    }
    const std::string range = std::to_string(received_) + "-";
    curl_easy_setopt(curl_, CURLOPT_RANGE, isRest ? range.c_str() : nullptr);
    curl_easy_setopt(curl_, CURLOPT_HTTPHEADER, headers);
    curl_easy_setopt(curl_, CURLOPT_URL, url.c_str());
    headers_ = {};
    hasBegun_ = false;
    const CURLcode result = curl_easy_perform(curl_);
    curl_slist_free_all(headers);
    if (result == CURLE_OK && !hasBegun_ && redirection().empty() && !begin()) isRefused_ = true;
    return error_ != noErr ? error_ : result == CURLE_OK ? OSErr{noErr} : errorOf(result);
  }

  static OSErr errorOf(CURLcode result) {
    switch (result) {
      case CURLE_OUT_OF_MEMORY:
        return memFullErr;
      case CURLE_URL_MALFORMAT:
      case CURLE_UNSUPPORTED_PROTOCOL:
        return paramErr;
      case CURLE_COULDNT_RESOLVE_HOST:
        return fnfErr;
      default:
        return ioErr;
    }
  }

  std::string redirection() const {
    const char* next = nullptr;
    curl_easy_getinfo(curl_, CURLINFO_REDIRECT_URL, &next);
    return next ? next : "";
  }
  long status() const {
    long status = 0;
    curl_easy_getinfo(curl_, CURLINFO_RESPONSE_CODE, &status);
    return status;
  }

  // The first bytes of an answer are there, or it has none. False: it is not what was asked for.
  bool begin() {
    hasBegun_ = true;
    constexpr long rest = 206, firstError = 400, notFound = 404, isGone = 410, firstRefusal = 401,
                   lastRefusal = 403;
    const long code = status();
    constexpr long sameAsBefore = 304;
    if (code == sameAsBefore && download_.earlier && received_ == 0) {
      takeEarlier();
      return true;
    }
    if (code >= firstError) {
      error_ = code == notFound || code == isGone            ? fnfErr
               : code >= firstRefusal && code <= lastRefusal ? permErr
                                                             : ioErr;
    } else if (received_ > 0 && (code != rest || headers_.rangeStart != received_)) {
      error_ = ioErr;  // the data has changed meanwhile
    }
    if (error_ != noErr) {
      isRefused_ = true;
      return false;
    }
    if (received_ > 0) return true;
    download_.validator = headers_.validator;
    download_.change([&] {
      download_.progress.size = headers_.size;
      download_.progress.mimeType = headers_.mimeType;
      download_.progress.hasAnswered = true;
    });
    return true;
  }

  void takeEarlier() {
    const Download::Shared& earlier = *download_.earlier;
    // Its own connection may end only now, which says nothing of the data.
    Download::Progress kept = earlier.now();
    kept.hasEnded = false;
    kept.error = noErr;
    download_.validator = earlier.validator;
    received_ = kept.received;
    download_.change([&] {
      dup2(earlier.file, download_.file);
      download_.progress = kept;
    });
  }

  bool take(const char* bytes, std::size_t count) {
    if (!hasBegun_ && !redirection().empty()) return true;  // the text of a redirection
    if (!hasBegun_ && !begin()) return false;
    for (std::size_t written = 0; written < count;) {
      const ssize_t result = pwrite(download_.file, bytes + written, count - written,
                                    static_cast<off_t>(received_ + static_cast<std::int64_t>(written)));
      if (result < 0 && errno == EINTR) continue;
      if (result <= 0) {
        error_ = result < 0 ? errorFromErrno(errno) : dskFulErr;
        isRefused_ = true;
        return false;
      }
      written += static_cast<std::size_t>(result);
    }
    received_ += static_cast<std::int64_t>(count);
    const std::uint64_t nanoseconds = std::max<std::uint64_t>(HostNanoseconds() - startedAt_, 1'000'000);
    download_.change([&] {
      download_.progress.received = received_;
      download_.progress.bytesPerSecond =
          static_cast<std::int64_t>(static_cast<double>(received_) * 1e9 / static_cast<double>(nanoseconds));
    });
    return true;
  }

  static std::size_t takeBytes(char* bytes, std::size_t size, std::size_t count, void* self) {
    return withoutExceptions([&] {
      return static_cast<Receiver*>(self)->take(bytes, size * count) ? size * count : std::size_t{0};
    });
  }
  static int watch(void* self, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
    return static_cast<Receiver*>(self)->download_.mustStop();
  }

  struct Headers {
    std::int64_t size = -1, rangeStart = -1;
    std::string mimeType;
    std::string validator;  // tells this data from any other under the address
  };
  void readHeader(const std::string& line) {
    if (line.rfind("HTTP/", 0) == 0) headers_ = {};
    const std::size_t colon = line.find(':');
    if (colon == line.npos) return;
    const std::size_t start = line.find_first_not_of(" \t", colon + 1),
                      end = line.find_last_not_of(" \t\r\n");
    const std::string value = start == line.npos || start > end ? "" : line.substr(start, end - start + 1);
    const auto isNamed = [&](const char* name) {
      return std::strlen(name) == colon && strncasecmp(line.c_str(), name, colon) == 0;
    };
    if (isNamed("Content-Length")) headers_.size = std::strtoll(value.c_str(), nullptr, 10);
    if (isNamed("Transfer-Encoding")) headers_.size = -1;
    if (isNamed("Content-Type")) headers_.mimeType = value.substr(0, value.find_first_of("; \t"));
    if (isNamed("Content-Range") && value.rfind("bytes ", 0) == 0)
      headers_.rangeStart = std::strtoll(value.c_str() + 6, nullptr, 10);
    if (isNamed("ETag") && value.rfind("W/", 0) != 0) headers_.validator = value;
    if (isNamed("Last-Modified") && headers_.validator.empty()) headers_.validator = value;
  }
  static std::size_t takeHeader(char* bytes, std::size_t size, std::size_t count, void* self) {
    return withoutExceptions([&] {
      static_cast<Receiver*>(self)->readHeader({bytes, size * count});
      return size * count;
    });
  }

  Download::Shared& download_;
  CURL* curl_;
  std::uint64_t startedAt_ = 0;
  std::int64_t received_ = 0;
  Headers headers_;
  bool hasBegun_ = false;   // the answer to this request is taken
  bool isRefused_ = false;  // asking again has no use
  OSErr error_ = noErr;
};

namespace {

void startCurl() {
  static const bool done = [] {
    // What OpenSSL would free at the end of the process, threads still use.
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
    curl_global_init(CURL_GLOBAL_DEFAULT);
    return true;
  }();
  static_cast<void>(done);
}

int makeFile() {
  FSRef folder;
  char path[4096];
  if (FSFindFolder(onSystemDisk, 'temp', true, &folder) != noErr ||
      FSRefMakePath(&folder, path, sizeof path) != noErr)
    return -1;
  std::string name = std::string(path) + "/download-XXXXXX";
  const int file = mkostemp(name.data(), O_CLOEXEC);
  if (file >= 0) unlink(name.c_str());
  return file;
}

}  // namespace

struct Downloads {
  // Finished ones, the oldest first. The lock is held for all of these.
  void keep(const std::shared_ptr<Download::Shared>& done) {
    std::erase_if(kept, [&](const auto& each) { return each->url == done->url; });
    done->earlier.reset();
    kept.push_back(done);
    makeRoom();
  }
  void makeRoom() {
    std::int64_t used = 0;
    for (const auto& each : kept) used += each->now().received;
    while (!kept.empty() && used > room) {
      used -= kept.front()->now().received;
      kept.pop_front();
    }
  }
  std::shared_ptr<const Download::Shared> find(const std::string& url) const {
    for (const auto& each : kept) {
      if (each->url == url) return each;
    }
    return nullptr;
  }

  std::mutex lock;
  std::map<std::string, std::weak_ptr<Download>> byAddress;
  std::list<std::shared_ptr<const Download::Shared>> kept;
  std::int64_t room = 0;
};

namespace {
Downloads& downloads() {
  static auto& all = *new Downloads;
  return all;
}
}  // namespace

void Download::setCacheSize(std::int64_t bytes) {
  const std::lock_guard hold(downloads().lock);
  downloads().room = std::max<std::int64_t>(bytes, 0);
  downloads().makeRoom();
}
std::int64_t Download::cacheSize() {
  const std::lock_guard hold(downloads().lock);
  return downloads().room;
}

std::shared_ptr<Download> Download::of(const std::string& url, const Route& route) {
  using Held = std::shared_ptr<Shared>;
  startCurl();
  const std::lock_guard hold(downloads().lock);
  std::erase_if(downloads().byAddress, [](const auto& each) { return each.second.expired(); });
  std::weak_ptr<Download>& known = downloads().byAddress[url];
  if (std::shared_ptr<Download> found = known.lock(); found && found->progress().error == noErr) return found;

  const auto shared = std::make_shared<Shared>();
  shared->url = url;
  shared->route = route;
  shared->earlier = downloads().find(url);
  shared->file = makeFile();
  if (shared->file < 0) return nullptr;
  const std::shared_ptr<Download> download(new Download(shared));
  auto held = std::make_unique<Held>(shared);
  const auto run = [](Word parameter) {
    const std::unique_ptr<Held> own(parameter.to<Held*>());
    Shared& data = **own;
    const OSErr error =
        withoutExceptions([&] { return data.mustStop() ? OSErr{ioErr} : Receiver(data).run(); });
    data.change([&] {
      data.progress.error = error;
      data.progress.hasEnded = data.progress.hasAnswered = true;
      if (error == noErr) data.progress.size = data.progress.received;
    });
  };
  // The file is the parent's. The child has to ask anew.
  const auto renew = [](Word parameter) {
    Shared& data = **parameter.to<Held*>();
    new (&data.lock) std::mutex;
    new (&data.changed) std::condition_variable;
    data.isStopped = true;
  };
  if (StartServiceThread(run, held.get(), renew) != noErr) return nullptr;
  held.release();
  known = download;
  return download;
}

Download::~Download() {
  shared_->change([&] { shared_->isStopped = true; });
  const Progress last = progress();
  // The last bytes may be there before the connection has ended.
  const bool isWhole = last.hasEnded || (last.size >= 0 && last.received == last.size);
  if (!isWhole || last.error != noErr || shared_->validator.empty() || last.received > cacheSize()) return;
  withoutExceptions([&] {
    const std::lock_guard hold(downloads().lock);
    downloads().keep(shared_);
  });
}

Download::Progress Download::progress() const { return shared_->now(); }
void Download::waitFor(Event event) const {
  shared_->wait(
      [&] { return event == answer ? shared_->progress.hasAnswered : shared_->progress.size >= 0; });
}
void Download::waitForBytes(std::int64_t count) const {
  shared_->wait([&] { return shared_->progress.received >= count; });
}

OSErr Download::read(std::int64_t offset, void* bytes, std::int64_t count) const {
  auto* next = static_cast<char*>(bytes);
  while (count > 0) {
    const ssize_t result =
        pread(shared_->file, next, static_cast<std::size_t>(count), static_cast<off_t>(offset));
    if (result < 0 && errno == EINTR) continue;
    if (result <= 0) return result < 0 ? errorFromErrno(errno) : eofErr;
    next += result;
    offset += result;
    count -= result;
  }
  return noErr;
}
