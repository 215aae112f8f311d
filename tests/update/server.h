// A web server on the loopback address, as small as a test needs it.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

struct Page {
  std::string body;
  std::string type = "text/plain; charset=utf-8";
  int status = 200;
  std::string headers;           // more of them, each with its line end
  std::size_t sends = SIZE_MAX;  // then the connection breaks, or stands still
  bool standsStill = false;
  bool hasLength = true;
};

class Server {
 public:
  Server();
  ~Server();
  Server(const Server&) = delete;
  Server& operator=(const Server&) = delete;

  std::string url(const std::string& path) const;

  // What a path answers, whatever the query. A function gets the whole request.
  void answer(const std::string& path, Page page);
  void answer(const std::string& path, std::function<Page(const std::string& request)> page);
  std::vector<std::string> requests() const;

 private:
  void run();
  void serve(int connection);

  int socket_ = -1, port_ = 0;
  mutable std::mutex lock_;
  std::map<std::string, std::function<Page(const std::string&)>> pages_;
  std::vector<std::string> requests_;
  std::vector<std::thread> threads_;
  bool isOver_ = false;
  std::thread thread_;
};
