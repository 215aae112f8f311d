// What a server sends for one address, received on a thread of its own into a file that has no name.
#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "http_request.h"
#include "speed.h"
#include "wishes.h"

class Arrival;

// One reader's part in it. All calls may be made on any thread.
class Download {
 public:
  // Those who want the same address at the same time, or soon after a download was left halfway, share it.
  [[nodiscard]] static OSErr begin(const std::string& url, const Route& route, const Wishes& wishes,
                                   std::unique_ptr<Download>* begun);
  // A part in what somebody else has begun. NULL when there is none: what is known to come from the address,
  // unless it is too old to be taken without a question ...
  static std::unique_ptr<Download> join(const std::string& url, const Wishes& wishes);
  // ... or the one that has this data, whatever became of it.
  static std::unique_ptr<Download> join(std::int32_t data);
  // ... or what the server has named so.
  static std::unique_ptr<Download> join(const std::string& url, const Wishes& wishes,
                                        const std::string& version);
  void take(const Wishes& wishes) const;
  // Who opens the same film from now on asks the server anew.
  void filmIsOpen();
  ~Download();
  Download(const Download&) = delete;
  Download& operator=(const Download&) = delete;

  // What is known so far. After an error what arrived before can still be read.
  struct Progress {
    std::int64_t received = 0;  // without a gap from the beginning on
    std::int64_t size = -1;     // -1: not known before the end
    bool hasAnswered = false;   // the type is known, if there is one
    bool hasEnded = false;
    OSErr error = noErr;
    std::string mimeType;
    std::string source;   // the address that has the data, behind all redirections; empty before the answer
    std::string version;  // as the server names it; empty if it does not
    std::int64_t bytesPerSecond = 0;
  };
  Progress progress() const;

  // See dataHandlerGrows in kinemo/own_plug_ins/data_sources.h.
  bool mayGrow() const;
  // See dataHandlerSource in kinemo/own_plug_ins/data_sources.h.
  std::int32_t data() const;
  // Whether the address has something else by now, as far as anybody has asked.
  bool isReplaced() const;

  // How fast it is, as far as it can be told.
  struct Measurement {
    Speed::Measured speed;
    std::uint64_t sinceBegin;    // nanoseconds
    std::uint32_t localAddress;  // 0: not known
    bool hasEnded;
  };
  Measurement measure() const;

  // Waits until the server has answered, or told the size. The download ends by its own time limits at the
  // latest.
  enum Event { answer, sizeIsKnown };
  void waitFor(Event event) const;

  // Whether these bytes are there: noErr, dataStillArriving while they are on their way, or why they never
  // come. Where the server can send parts, what is asked for comes first.
  [[nodiscard]] OSErr has(std::int64_t offset, std::int64_t count) const;
  // After an error: whether the server is just being asked again, as happens when somebody needs more.
  bool isAskedAgain() const;
  // Until where there is no gap from this place on.
  std::int64_t endFrom(std::int64_t offset) const;
  // Waits for them.
  [[nodiscard]] OSErr read(std::int64_t offset, void* bytes, std::int64_t count) const;

 private:
  static std::unique_ptr<Download> joinAlways(std::shared_ptr<Arrival> found);
  Download(std::shared_ptr<Arrival> arrival, bool opensFilm)
      : arrival_(std::move(arrival)), opensFilm_(opensFilm) {}
  const std::shared_ptr<Arrival> arrival_;
  std::atomic<bool> opensFilm_;
};
