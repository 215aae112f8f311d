#include "tests/update/server.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>

Server::Server() {
  socket_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  // The port in the address is still 0, so the system picks a free one and getsockname has to tell
  // which.
  bind(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address);
  listen(socket_, 16);
  socklen_t size = sizeof address;
  getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &size);
  port_ = ntohs(address.sin_port);
  thread_ = std::thread([this] { run(); });
}

Server::~Server() {
  {
    const std::lock_guard hold(lock_);
    isOver_ = true;
  }
  // Makes accept fail, which ends run. Its thread is joined first, because until then it may still
  // add to threads_.
  shutdown(socket_, SHUT_RDWR);
  thread_.join();
  for (std::thread& each : threads_) each.join();
  close(socket_);
}

std::string Server::url(const std::string& path) const {
  return "http://127.0.0.1:" + std::to_string(port_) + path;
}
void Server::answer(const std::string& path, Page page) {
  answer(path, [page](const std::string&) { return page; });
}
void Server::answer(const std::string& path, std::function<Page(const std::string&)> page) {
  const std::lock_guard hold(lock_);
  pages_[path] = std::move(page);
}
std::vector<std::string> Server::requests() const {
  const std::lock_guard hold(lock_);
  return requests_;
}

void Server::run() {
  for (int connection; (connection = accept(socket_, nullptr, nullptr)) >= 0;)
    threads_.emplace_back([this, connection] { serve(connection); });
}

void Server::serve(int connection) {
  std::string request;
  char part[4096];
  while (request.find("\r\n\r\n") == request.npos) {
    const ssize_t count = read(connection, part, sizeof part);
    if (count <= 0) break;
    request.append(part, static_cast<std::size_t>(count));
  }
  // Without a space, npos + 1 wraps to 0. In "GET /updates?a=1 HTTP/1.1" start is 4 and the
  // question mark is at 12, which leaves the 8 characters "/updates".
  const std::size_t start = std::min(request.size(), request.find(' ') + 1);
  const std::string path = request.substr(start, request.find_first_of("? ", start) - start);
  std::function<Page(const std::string&)> make;
  {
    const std::lock_guard hold(lock_);
    requests_.push_back(request.substr(0, request.find("\r\n")));
    // A copy, so that the function runs without the lock and may call the server itself.
    if (const auto found = pages_.find(path); found != pages_.end()) make = found->second;
  }
  const Page page = make ? make(request) : Page{"not here", "text/plain", 404};
  std::string answer =
      "HTTP/1.1 " + std::to_string(page.status) + " Answer\r\nConnection: close\r\n" + page.headers;
  if (!page.type.empty()) answer += "Content-Type: " + page.type + "\r\n";
  // Counts the whole body even when sends cuts it, so the client can tell that something is
  // missing.
  if (page.hasLength) answer += "Content-Length: " + std::to_string(page.body.size()) + "\r\n";
  answer += "\r\n" + page.body.substr(0, page.sends);
  for (std::size_t sent = 0; sent < answer.size();) {
    const ssize_t count = send(connection, answer.data() + sent, answer.size() - sent, MSG_NOSIGNAL);
    if (count <= 0) break;
    sent += static_cast<std::size_t>(count);
  }
  while (page.standsStill) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    const std::lock_guard hold(lock_);
    if (isOver_) break;
  }
  close(connection);
}
