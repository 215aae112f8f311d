// Asking a web server: one question, the head of its answer, and the bytes as they come.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "host/errors.h"

// How the server is reached.
struct Route {
  std::string proxy;        // "name:port"; empty: none
  std::string credentials;  // "name:password" at the proxy
};

// What the head of an answer says; -1 and empty texts where it says nothing.
struct AnswerHead {
  int status = 0;
  std::int64_t length = -1;                     // of what follows
  std::int64_t rangeStart = -1, fullSize = -1;  // from Content-Range
  std::string type, address;                    // address: where else to ask
  std::string tag, date;                        // tag: only one that changes with every byte
  std::string now;                              // the server's own time
  bool takesRanges = false;                     // parts can be asked for
  bool isPacked = false;                        // although nobody has asked for that
  int secondsToWait = 0;                        // before the next question
};

// Both calls may end the answer by saying false.
class AnswerReader {
 public:
  virtual bool begin(const AnswerHead& head) = 0;
  virtual bool take(const char* bytes, std::size_t count) = 0;
  // Asked about once a second while nothing comes.
  virtual bool isWaiting() = 0;

 protected:
  ~AnswerReader() = default;
};

struct AnswerEnd {
  enum Kind {
    complete,
    broken,       // asking again may help
    nobodyThere,  // ... although nobody has answered at all
    refused,      // for what its head says, as its reader takes it
    failed
  } kind;
  OSErr error;
};

// Keeps the connection to the last server for the next question.
class HttpRequests {
 public:
  explicit HttpRequests(const Route& route);
  ~HttpRequests();
  HttpRequests(const HttpRequests&) = delete;
  HttpRequests& operator=(const HttpRequests&) = delete;

  // Returns when the answer has ended. The headers are whole lines. An end of -1 is that of the data.
  AnswerEnd ask(const std::string& url, std::int64_t start, std::int64_t end,
                const std::vector<std::string>& headers, AnswerReader& reader);
  // The address of this machine in the last connection; 0 when there is none of four bytes.
  std::uint32_t localAddress() const;

 private:
  void* const curl_;
};
