#include "tests/support/virtual_display.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <vector>

#include "host/big.h"
#include "host/events.h"
#include "tests/support/host_folder.h"
#include "tests/support/real_devices.h"

namespace {

pid_t start(std::vector<std::string> words) {
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  arguments.push_back(nullptr);
  const pid_t child = fork();
  if (child != 0) return child;
  prctl(PR_SET_PDEATHSIG, SIGTERM);  // it ends with the test, however that ends
  const int nowhere = open("/dev/null", O_RDWR);
  for (const int file : {0, 1, 2}) dup2(nowhere, file);
  execvp(arguments[0], arguments.data());
  _exit(127);
}

void stop(pid_t& child, int signal = SIGTERM) {  // so that the server leaves no lock behind
  if (child <= 0) return;
  kill(child, signal);
  waitpid(child, nullptr, 0);
  child = 0;
}

// The number of the display that the server has found free; empty without a server.
std::string startServer(const std::string& size, const std::string& folder, pid_t& server) {
  std::array<int, 2> ready;
  if (pipe(ready.data()) != 0) return {};
  server = start({"Xvfb", "-displayfd", std::to_string(ready[1]), "-screen", "0", size + "x24", "-fbdir",
                  folder, "-nolisten", "tcp"});
  close(ready[1]);
  std::string number;  // it comes in pieces, up to the end of its line
  char next = 0;
  while (read(ready[0], &next, 1) == 1 && next != '\n') number += next;
  close(ready[0]);
  return next == '\n' ? number : std::string();
}

}  // namespace

VirtualDisplay::VirtualDisplay(const std::string& size, bool hasWindowManager) {
  if (!useRealDevices()) return;
  // Two servers that start at once may want the same number.
  std::string number;
  for (int tries = 0; tries < 5 && number.empty(); ++tries) {
    stop(server_);
    number = startServer(size, scratchFolder(), server_);
  }
  if (number.empty()) {
    stop(server_);
    return;
  }
  picture_ = scratchFolder() / "Xvfb_screen0";
  setenv("DISPLAY", (":" + number).c_str(), 1);
  setenv("SDL_VIDEODRIVER", "x11", 1);
  if (!hasWindowManager) return;
  // It says that it is there before it shows windows, and forgets one that comes in between.
  const std::string isReady = scratchFolder() / "openbox-is-ready";
  std::filesystem::remove(isReady);
  manager_ = start({"openbox", "--startup", "touch " + isReady});
  if (!becomes([&] { return std::filesystem::exists(isReady); })) stop(server_);
}

VirtualDisplay::~VirtualDisplay() {
  stop(manager_, SIGKILL);  // it misses others while it starts, and then never ends
  stop(server_);
}

void VirtualDisplay::end() { stop(server_); }

// The server keeps its screen in a window dump: a header of big-endian numbers, colours of 12 bytes, pixels.
std::vector<std::uint32_t> VirtualDisplay::pixels(const Rect& part) const {
  std::ifstream file(picture_, std::ios::binary);
  std::array<Big<std::uint32_t>, 25> header;
  file.read(reinterpret_cast<char*>(header.data()), sizeof header);
  const std::int64_t first = header[0] + 12 * std::int64_t{header[19]};
  const auto width = static_cast<std::size_t>(part.right - part.left);
  std::vector<unsigned char> row(4 * width);
  std::vector<std::uint32_t> all;
  for (int v = part.top; v < part.bottom; ++v) {
    file.seekg(first + std::int64_t{header[12]} * v + 4 * part.left);
    file.read(reinterpret_cast<char*>(row.data()), static_cast<std::streamsize>(row.size()));
    for (std::size_t i = 0; i < row.size(); i += 4)
      all.push_back(static_cast<std::uint32_t>(row[i + 2] << 16 | row[i + 1] << 8 | row[i]));
  }
  return all;
}

std::uint32_t VirtualDisplay::pixel(int h, int v) const {
  const auto at = [](int place) { return static_cast<std::int16_t>(place); };
  return pixels({at(v), at(h), at(v + 1), at(h + 1)}).front();
}

std::string outputOf(const std::string& command) {
  std::string output;
  std::FILE* const pipe = popen((command + " 2>/dev/null").c_str(), "r");
  if (!pipe) return output;
  for (int next; (next = std::fgetc(pipe)) != EOF;) output += static_cast<char>(next);
  pclose(pipe);
  return output;
}

bool becomes(const std::function<bool()>& isSo) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
  while (!isSo()) {
    if (std::chrono::steady_clock::now() > end) return false;
    // Also what the user does on the desktop comes with the program's events.
    EventRecord event;
    WaitNextEvent(everyEvent, &event, 1);
  }
  return true;
}
