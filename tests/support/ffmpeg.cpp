/*
 * Builds shell command lines for ffmpeg and ffprobe, runs them in the files folder of the scratch
 * folder and gathers what they print. Both go through run(), which reads standard output through a
 * pipe and sends standard error to errors.log, so that messages do not mix with the values that
 * ffprobe() splits into lines. A command that fails counts as a failure of the test, even where
 * the caller ignores the answer.
 */
#include "tests/support/ffmpeg.h"

#include <gtest/gtest.h>

#include <bit>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>

#include "tests/support/host_folder.h"

namespace {

// Answers whether the command succeeded; what it writes goes into `output`.
bool run(const std::string& command, std::string* output) {
  const std::filesystem::path folder = scratchFolder() / "files", errors = scratchFolder() / "errors.log";
  std::filesystem::create_directories(folder);
  // Without /dev/null the program could read the input of the tests.
  const std::string line =
      "cd '" + folder.string() + "' && " + command + " 2>'" + errors.string() + "' </dev/null";
  std::FILE* const pipe = popen(line.c_str(), "r");
  if (!pipe) return false;
  char part[4096];
  while (const std::size_t size = std::fread(part, 1, sizeof part, pipe)) output->append(part, size);
  const bool isDone = pclose(pipe) == 0;
  EXPECT_TRUE(isDone) << command << '\n' << std::ifstream(errors).rdbuf();
  return isDone;
}

}  // namespace

// The second machine is an emulated one, where films take minutes.
bool hasFFmpeg() {
  static const bool isThere =
      std::endian::native == std::endian::little &&
      std::system("command -v ffmpeg >/dev/null 2>&1 && command -v ffprobe >/dev/null 2>&1") == 0;
  return isThere;
}

bool ffmpeg(const std::string& arguments) {
  std::string output;
  return run("ffmpeg -v error -y " + arguments, &output);
}

std::vector<std::string> ffprobe(const std::string& file, const std::string& fields,
                                 const std::string& options) {
  std::string output;
  run("ffprobe -v error -of csv=p=0 -show_entries " + fields + ' ' + options + " '" + file + "'", &output);
  std::vector<std::string> lines;
  std::istringstream text(output);
  for (std::string line; std::getline(text, line);) {
    // A comma at the end goes: "64,48," becomes "64,48".
    if (line.ends_with(',')) line.pop_back();
    if (!line.empty()) lines.push_back(line);
  }
  return lines;
}
