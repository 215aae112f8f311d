// A web server on the loopback address, as impolite as a test wants it.
//
//   server.answer("/film.mov", {film, "video/mp4", 200, "", {sendBytes(500), standStill()}});
//
// sends a head and 500 bytes, waits for goOn(), and then sends the rest. No step takes time of its own.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "host/memory.h"

struct Step {
  enum Kind { head, bytes, forever, stand, cut, refuse } kind;
  std::size_t count = 0;
};
// The next ones of the body.
inline Step sendBytes(std::size_t count) { return {Step::bytes, count}; }
// The rest of the body, then the whole body again and again, until the reader has gone.
inline Step sendForever() { return {Step::forever}; }
inline Step standStill() { return {Step::stand}; }
inline Step cutConnection() { return {Step::cut}; }
// The next connections to this server end before they can ask for anything.
inline Step refuseNext(std::size_t connections) { return {Step::refuse, connections}; }
// Only for a page that does something before its head, which otherwise comes first.
inline Step sendHead() { return {Step::head}; }

// What the head of a page says of its length, if it is not a number that lies.
enum : std::int64_t { trueLength = -1, noLength = -2, inChunks = -3 };

struct Page {
  std::string body;
  std::string type = "text/plain; charset=utf-8";
  int status = 200;
  std::string headers;      // more of them, each with its line end
  std::vector<Step> steps;  // behind the last one comes the rest of the body
  std::int64_t length = trueLength;
};

// The part of the data that the request asks for, from a server that knows ranges. The tag, in quotes, tells
// this data from any other; without one the reader cannot tell.
Page partOf(const std::string& data, const std::string& request, const std::string& tag = "\"1\"");
// The first byte that the request wants.
std::size_t startOf(const std::string& request);
// Behind the last one.
std::size_t endOf(const std::string& request, std::size_t size);

class Server {
 public:
  Server();
  ~Server();
  Server(const Server&) = delete;
  Server& operator=(const Server&) = delete;

  std::string url(const std::string& path) const;
  // ... as a data reference of type 'url '.
  OwnedHandle dataRef(const std::string& path) const;

  // What a path answers, whatever the query. A function gets the whole request.
  void answer(const std::string& path, Page page);
  void answer(const std::string& path, std::function<Page(const std::string& request)> page);
  // The heads of all that came, in this order.
  std::vector<std::string> requests() const;

  // So many connections from now on end before they can ask for anything.
  void refuse(std::size_t connections);
  // Ends one pause, the oldest one first, or the next one if nobody stands still.
  void goOn();
  // Returns when so many answers have come to a pause since the beginning, or false after a minute.
  bool hasPaused(int times = 1);
  // Whether nobody is connected, and nobody comes in the next ten milliseconds: a reader that wants more
  // waits for the clock.
  bool isLeftAlone();

 private:
  void run();
  void serve(int connection);
  bool pause();

  int socket_ = -1, port_ = 0;
  mutable std::mutex lock_;
  std::condition_variable changed_;
  std::map<std::string, std::function<Page(const std::string&)>> pages_;
  std::vector<std::string> requests_;
  std::vector<std::thread> threads_;
  std::size_t refusals_ = 0;
  int connections_ = 0, pauses_ = 0, ended_ = 0;
  bool isOver_ = false;
  std::thread thread_;
};
