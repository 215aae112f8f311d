/*
 * Starts the running test program again in child processes: once to ask for its list of tests,
 * then once for each test, one after the other. Each child gets the caller's arguments with its
 * own filter behind them. A test has passed when its process exits with 0, so a crash counts as a
 * failure. By that filter choosesOneTest tells such a child, which must not start children again.
 */
#include "tests/support/each_alone.h"

#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

namespace {

using Words = std::vector<std::string>;

// This program with its arguments. The second machine's programs start only by their emulator.
Words commandOf(int count, char** arguments) {
  Words words;
  std::istringstream emulator(EMULATOR);
  for (std::string word; emulator >> word;) words.push_back(word);
  char program[4096] = {};
  // readlink writes no terminating zero, so the array is cleared and its last byte stays free.
  words.push_back(readlink("/proc/self/exe", program, sizeof program - 1) > 0 ? program : arguments[0]);
  words.insert(words.end(), arguments + 1, arguments + count);
  return words;
}

[[noreturn]] void become(const Words& command) {
  std::vector<char*> words;
  for (const std::string& word : command) words.push_back(const_cast<char*>(word.c_str()));
  words.push_back(nullptr);
  execvp(words[0], words.data());
  std::perror(words[0]);
  // Not exit, which would write out the parent's buffered output, copied by fork, a second time.
  _exit(127);
}

bool succeeds(const Words& command) {
  const pid_t child = fork();
  if (child == 0) become(command);
  int status = 0;
  return waitpid(child, &status, 0) == child && WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

std::string outputOf(const Words& command) {
  int ends[2];
  if (pipe(ends) != 0) return {};
  const pid_t child = fork();
  if (child == 0) {
    dup2(ends[1], STDOUT_FILENO);
    become(command);
  }
  // While the parent holds a writing end too, read would never come to the end.
  close(ends[1]);
  std::string text;
  char part[4096];
  for (ssize_t got; (got = read(ends[0], part, sizeof part)) > 0;) text.append(part, got);
  close(ends[0]);
  waitpid(child, nullptr, 0);
  return text;
}

// The list has a line for each group, "Group.", and below it an indented one for each test, "  Name  #
// values".
Words testsIn(const std::string& list) {
  Words tests;
  std::string group;
  std::istringstream lines(list);
  for (std::string line; std::getline(lines, line);) {
    // Under "Sums.", the line "  Adds/0  # GetParam() = 3" gives "Sums.Adds/0".
    const std::string name = line.substr(0, line.find("  #"));
    if (!name.starts_with("  ")) {
      group = name;
    } else {
      tests.push_back(group + name.substr(2));
    }
  }
  return tests;
}

}  // namespace

bool choosesOneTest(int count, char** arguments) {
  constexpr std::string_view option = "--gtest_filter=";
  // From the back, since the last filter is the one that counts.
  for (int i = count - 1; i > 0; --i) {
    const std::string_view argument = arguments[i];
    if (argument.starts_with(option))
      return argument.substr(option.size()).find_first_of("*?:-") == argument.npos;
  }
  return false;
}

int runEachAlone(int count, char** arguments) {
  const Words command = commandOf(count, arguments);
  Words listing = command;
  listing.push_back("--gtest_list_tests");
  const Words tests = testsIn(outputOf(listing));
  Words failed;
  for (const std::string& test : tests) {
    Words one = command;
    one.insert(one.end(), {"--gtest_brief=1", "--gtest_filter=" + test});
    if (!succeeds(one)) failed.push_back(test);
  }
  std::printf("%zu passed, %zu failed\n", tests.size() - failed.size(), failed.size());
  for (const std::string& test : failed) std::printf("  %s\n", test.c_str());
  return failed.empty() ? 0 : 1;
}
