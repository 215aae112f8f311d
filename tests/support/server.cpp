/*
 * Listens on a loopback port and plays prepared pages to clients, one request for each connection.
 * run() accepts connections on a thread of its own and gives each one that is not refused a
 * further thread, where serve() reads the request, finds the page for its path and works through
 * the steps. Tests steer this from outside: lock_ guards the pages, requests and counters that
 * both sides use, and changed_ wakes whoever waits for a pause, a connection or the end. Only
 * run() adds to threads_, so the destructor may walk through them once run() is joined.
 */
#include "tests/support/server.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>

namespace {

bool sendAll(int connection, const char* bytes, std::size_t count) {
  for (std::size_t sent = 0; sent < count;) {
    // With MSG_NOSIGNAL a reader that has gone gives an error here, instead of a signal that would
    // end the tests.
    const ssize_t result = send(connection, bytes + sent, count - sent, MSG_NOSIGNAL);
    if (result <= 0) return false;
    sent += static_cast<std::size_t>(result);
  }
  return true;
}

std::string receiveRequest(int connection) {
  std::string request;
  char part[4096];
  while (request.find("\r\n\r\n") == request.npos) {
    const ssize_t count = read(connection, part, sizeof part);
    if (count <= 0) break;
    request.append(part, static_cast<std::size_t>(count));
  }
  return request;
}

std::string pathIn(const std::string& request) {
  // In "GET /a.mov?x=1 HTTP/1.1" the path starts at 4 and ends before the question mark: "/a.mov".
  // Without a space, npos + 1 wraps to 0 and the path is taken from the front.
  const std::size_t start = std::min(request.size(), request.find(' ') + 1);
  return request.substr(start, request.find_first_of("? ", start) - start);
}

// The answer to one request as far as it is sent.
class Answer {
 public:
  Answer(int connection, const Page& page) : connection_(connection), page_(page) {}

  bool sendHead() {
    std::string head =
        "HTTP/1.1 " + std::to_string(page_.status) + " Answer\r\nConnection: close\r\n" + page_.headers;
    if (!page_.type.empty()) head += "Content-Type: " + page_.type + "\r\n";
    if (page_.length == inChunks) head += "Transfer-Encoding: chunked\r\n";
    // noLength and inChunks stay negative and so send no Content-Length. A number from the test
    // goes out even if the body is longer or shorter.
    const std::int64_t length =
        page_.length == trueLength ? static_cast<std::int64_t>(page_.body.size()) : page_.length;
    if (length >= 0) head += "Content-Length: " + std::to_string(length) + "\r\n";
    head += "\r\n";
    return sendAll(connection_, head.data(), head.size());
  }
  bool sendNext(std::size_t count) {
    count = std::min(count, page_.body.size() - sent_);
    const char* const bytes = page_.body.data() + sent_;
    sent_ += count;
    if (page_.length != inChunks) return sendAll(connection_, bytes, count);
    // A chunk of size 0 would end the body. For 300 bytes the size line is "12c".
    if (count == 0) return true;
    char size[32];
    const int digits = std::snprintf(size, sizeof size, "%zx\r\n", count);
    return sendAll(connection_, size, static_cast<std::size_t>(digits)) &&
           sendAll(connection_, bytes, count) && sendAll(connection_, "\r\n", 2);
  }
  void sendForever() {
    while (sendNext(SIZE_MAX)) sent_ = 0;
  }
  void finish() {
    if (sendNext(SIZE_MAX) && page_.length == inChunks) sendAll(connection_, "0\r\n\r\n", 5);
  }

 private:
  const int connection_;
  const Page& page_;
  std::size_t sent_ = 0;
};

}  // namespace

std::size_t startOf(const std::string& request) {
  constexpr char range[] = "Range: bytes=";
  const std::size_t found = request.find(range);
  return found == request.npos ? 0 : std::strtoull(&request[found + sizeof range - 1], nullptr, 10);
}

std::size_t endOf(const std::string& request, std::size_t size) {
  const std::size_t range = request.find("Range: bytes="), dash = request.find('-', range);
  const std::size_t last = range == request.npos ? 0 : std::strtoull(&request[dash + 1], nullptr, 10);
  // For "bytes=500-999" the last byte is 999 and the answer 1000, or 800 if there are only 800
  // bytes. "500-" reads as 0 and means up to the end.
  return last == 0 ? size : std::min(last + 1, size);
}

Page partOf(const std::string& data, const std::string& request, const std::string& tag) {
  const std::size_t start = startOf(request), end = endOf(request, data.size());
  const std::size_t condition = request.find("If-Range: ");
  Page page{data, "application/octet-stream", 200, tag.empty() ? "" : "ETag: " + tag + "\r\n"};
  page.headers += "Accept-Ranges: bytes\r\n";
  // Of 1000 bytes, "bytes=200-299" gets status 206 and "bytes 200-299/1000". A start at 0, or
  // another tag in If-Range, gets the whole with 200.
  if (start == 0 || (condition != request.npos && request.compare(condition + 10, tag.size(), tag) != 0))
    return page;
  page.status = 206;
  page.headers += "Content-Range: bytes " + std::to_string(start) + "-" + std::to_string(end - 1) + "/" +
                  std::to_string(data.size()) + "\r\n";
  // A start behind the data gives an empty body, where substr() alone would throw.
  page.body = data.substr(std::min(start, end), end - std::min(start, end));
  return page;
}

Server::Server() {
  socket_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  if (bind(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) std::perror("bind");
  listen(socket_, 16);
  socklen_t size = sizeof address;
  // The address was bound with port 0, so the system chose one; this asks which.
  getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &size);
  port_ = ntohs(address.sin_port);
  thread_ = std::thread([this] { run(); });
}

Server::~Server() {
  {
    const std::lock_guard hold(lock_);
    isOver_ = true;
  }
  changed_.notify_all();
  // Ends the accept() in run(). The socket is closed only after the joins, so its number cannot be
  // given to another file while run() still uses it.
  shutdown(socket_, SHUT_RDWR);
  thread_.join();
  for (std::thread& each : threads_) each.join();
  close(socket_);
}

std::string Server::url(const std::string& path) const {
  return "http://127.0.0.1:" + std::to_string(port_) + path;
}
OwnedHandle Server::dataRef(const std::string& path) const {
  OwnedHandle made;
  PtrToHand(url(path).c_str(), made.out(), static_cast<Size>(url(path).size()) + 1);
  return made;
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

void Server::refuse(std::size_t connections) {
  const std::lock_guard hold(lock_);
  refusals_ = connections;
}
void Server::goOn() {
  {
    const std::lock_guard hold(lock_);
    ++ended_;
  }
  changed_.notify_all();
}
bool Server::hasPaused(int times) {
  std::unique_lock hold(lock_);
  return changed_.wait_for(hold, std::chrono::minutes(1), [&] { return pauses_ >= times; });
}
bool Server::isLeftAlone() {
  std::unique_lock hold(lock_);
  return !changed_.wait_for(hold, std::chrono::milliseconds(10), [&] { return connections_ > 0; });
}
bool Server::pause() {
  std::unique_lock hold(lock_);
  // Pauses are numbered from 1 and goOn() counts up beside them, so a goOn() that comes early lets
  // a later pause through at once.
  const int own = ++pauses_;
  changed_.notify_all();
  changed_.wait(hold, [&] { return isOver_ || ended_ >= own; });
  return !isOver_;
}

void Server::run() {
  for (int connection; (connection = accept(socket_, nullptr, nullptr)) >= 0;) {
    bool isRefused = false;
    {
      const std::lock_guard hold(lock_);
      isRefused = refusals_ > 0;
      if (isRefused) {
        --refusals_;
      } else {
        // Counted before the thread starts, so isLeftAlone() does not miss a connection that is
        // accepted but not served yet.
        ++connections_;
      }
    }
    changed_.notify_all();
    if (isRefused) {
      close(connection);
    } else {
      threads_.emplace_back([this, connection] {
        serve(connection);
        close(connection);
        const std::lock_guard hold(lock_);
        --connections_;
      });
    }
  }
}

void Server::serve(int connection) {
  const std::string request = receiveRequest(connection);
  std::function<Page(const std::string&)> make;
  {
    const std::lock_guard hold(lock_);
    requests_.push_back(request);
    // The function is copied out and called without the lock, since it may itself use methods of
    // the server that take it.
    if (const auto found = pages_.find(pathIn(request)); found != pages_.end()) make = found->second;
  }
  const Page page = make ? make(request) : Page{"not here", "text/plain", 404};
  Answer answer(connection, page);
  const auto isHead = [](const Step& step) { return step.kind == Step::head; };
  if (std::none_of(page.steps.begin(), page.steps.end(), isHead)) answer.sendHead();
  for (const Step& step : page.steps) {
    switch (step.kind) {
      case Step::head:
        answer.sendHead();
        break;
      case Step::bytes:
        answer.sendNext(step.count);
        break;
      case Step::forever:
        return answer.sendForever();
      case Step::stand:
        if (!pause()) return;
        break;
      case Step::cut:
        // Returning skips finish(), so the rest of the body is not sent.
        return;
      case Step::refuse:
        // This case must stay last: the compiler rejects a further label behind the guard in the
        // same scope.
        const std::lock_guard hold(lock_);
        refusals_ = step.count;
        break;
    }
  }
  answer.finish();
}
