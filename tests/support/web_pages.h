// A folder as a web site on this machine.
#pragma once

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

// Serves a folder with Python's own web server in a child process, for as long as the object
// lives. The constructor waits until the server has printed its address, so url can be used at
// once; what the server logs goes to a file beside the folder, which requests reads.
class WebPages {
 public:
  explicit WebPages(const std::filesystem::path& folder) : log_(folder.string() + ".log") {
    int answer[2];
    if (pipe(answer) != 0) std::abort();
    server_ = fork();
    if (server_ == 0) {
      dup2(answer[1], STDOUT_FILENO);
      if (!std::freopen(log_.c_str(), "w", stderr)) _exit(1);
      execlp("python3", "python3", "-u", "-m", "http.server", "0", "--bind", "127.0.0.1", "--directory",
             folder.c_str(), nullptr);
      _exit(1);
    }
    // With the parent's writing end closed, a server that fails to start ends the loop below;
    // otherwise read would wait forever.
    close(answer[1]);
    // "Serving HTTP on 127.0.0.1 port 12345 (http://127.0.0.1:12345/) ..."
    std::string said;
    for (char next; !said.ends_with("/)") && read(answer[0], &next, 1) == 1;) said += next;
    close(answer[0]);
    const std::size_t address = said.find("http://");
    // Leaves out the closing parenthesis but keeps the slash, so url only has to append a name.
    if (address != said.npos) address_ = said.substr(address, said.size() - 1 - address);
  }
  ~WebPages() {
    kill(server_, SIGTERM);
    waitpid(server_, nullptr, 0);
  }
  WebPages(const WebPages&) = delete;
  WebPages& operator=(const WebPages&) = delete;

  std::string url(const std::string& name) const { return address_ + name; }

  // All so far, without their times.
  std::string requests() const {
    std::ifstream in(log_);
    std::string all;
    for (std::string line; std::getline(in, line);) {
      // The quoted request comes after the client's address and the time, so cutting at the first
      // quote drops both.
      if (const std::size_t request = line.find('"'); request != line.npos)
        all += line.substr(request) + '\n';
    }
    return all;
  }

 private:
  const std::filesystem::path log_;
  pid_t server_;
  std::string address_;
};
