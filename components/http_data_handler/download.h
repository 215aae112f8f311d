// What a server sends for one address, received on a thread of its own into a file that has no name.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>

#include "host/errors.h"

// How the server is reached.
struct Route {
  std::string proxy;        // "name:port"; empty: none
  std::string credentials;  // "name:password" at the proxy
};

// All calls may be made on any thread.
class Download {
 public:
  // One that is under way, or whose data is still held by somebody, serves all that want the same address.
  // NULL when it cannot be begun.
  static std::shared_ptr<Download> of(const std::string& url, const Route& route);
  ~Download();  // ends it

  // How many bytes of finished downloads are kept on the disk, for those that want the same address again:
  // the server is then asked whether they still count. 0 at first.
  static void setCacheSize(std::int64_t bytes);
  static std::int64_t cacheSize();

  // What is known so far. After an error only what arrived before can be read.
  struct Progress {
    std::int64_t received = 0;
    std::int64_t size = -1;    // -1: not known before the end
    bool hasAnswered = false;  // the type is known, if there is one
    bool hasEnded = false;
    OSErr error = noErr;
    std::string mimeType;
    std::int64_t bytesPerSecond = 0;
  };
  Progress progress() const;

  // Waits until so many bytes are there, or the server has answered, or told the size. The download ends by
  // its own time limits at the latest.
  enum Event { answer, sizeIsKnown };
  void waitFor(Event event) const;
  void waitForBytes(std::int64_t count) const;

  // Only what has arrived: eofErr beyond that.
  OSErr read(std::int64_t offset, void* bytes, std::int64_t count) const;

 private:
  friend class Receiver;
  friend struct Downloads;
  struct Shared;
  explicit Download(std::shared_ptr<Shared> shared) : shared_(std::move(shared)) {}
  std::shared_ptr<Shared> shared_;
};
