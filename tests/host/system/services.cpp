/*
 * Tests small services of the system: queues, deferred tasks, registered values and the log. The
 * tests of deferred tasks share semaphores with the thread that runs them and wait for these
 * before they read its results. Those of the log compare the recorded lines with what was sent.
 */
#include "host/semaphore.h"
#include "host/system.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <thread>

#include "host/errors.h"

TEST(Queues, AppendAndTakeOutAnywhere) {
  // The queue links its elements through their first field, so next has to come first.
  struct Record {
    Record* next;
    int number;
  } a{}, b{}, c{};
  QueueHeader queue{};
  for (Record* record : {&a, &b, &c}) Enqueue(record, &queue);
  EXPECT_EQ(queue.head, reinterpret_cast<QueueElement*>(&a));
  EXPECT_EQ(Dequeue(&b, &queue), noErr);
  EXPECT_EQ(Dequeue(&b, &queue), queueErr);
  EXPECT_EQ(a.next, &c);
  // This takes out the last element. The tail must go back to a, or the b that is added next would
  // not hang from it.
  EXPECT_EQ(Dequeue(&c, &queue), noErr);
  Enqueue(&b, &queue);
  EXPECT_EQ(a.next, &b);
  EXPECT_EQ(Dequeue(&a, &queue), noErr);
  EXPECT_EQ(Dequeue(&b, &queue), noErr);
  EXPECT_EQ(queue.head, nullptr);
  EXPECT_EQ(queue.tail, nullptr);
}

TEST(SystemThreads, DeferredTasksRunInOrderOnAThreadOfTheirOwn) {
  static Semaphore done;
  static int sum = 0;
  static bool wasDeferred = false, wasMain = true;
  // The variables are static because the procedure has no captures. The sum is set back for the
  // case that the test runs again in the same process.
  sum = 0;
  DeferredTask task{.type = DeferredTask::installed, .procedure = [](Word parameter) {
                      sum = sum * 10 + parameter.to<int>();
                      wasDeferred = DTCurrentContextIsDeferredTask();
                      wasMain = IsMainThread();
                      done.signal();
                    }};
  // The same task is changed and installed again, perhaps before its last run. The sum goes 1, 12,
  // 123 only if the tasks run in order and each has the parameter it was installed with.
  for (int i = 1; i <= 3; ++i) {
    task.parameter = i;
    EXPECT_EQ(DTInstall(&task), noErr);
  }
  for (int i = 1; i <= 3; ++i) done.wait();
  EXPECT_EQ(sum, 123);
  EXPECT_TRUE(wasDeferred);
  EXPECT_FALSE(wasMain);
  EXPECT_FALSE(DTCurrentContextIsDeferredTask());
  EXPECT_TRUE(IsMainThread());
  task.type = 0;
  EXPECT_EQ(DTInstall(&task), paramErr);
}

TEST(SystemThreads, TakeNoSignalsOfTheProgramAndAreThereInItsChild) {
  static Semaphore done;
  // Running one task first makes sure that the thread is there before the signal is sent.
  DeferredTask task{.type = DeferredTask::installed, .procedure = [](Word) { done.signal(); }};
  ASSERT_EQ(DTInstall(&task), noErr);
  done.wait();

  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGUSR1);
  // With the signal blocked here, it waits for sigwait. A thread that did not block it could
  // receive it instead, and its default action would end the process.
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  kill(getpid(), SIGUSR1);
  int taken = 0;
  EXPECT_EQ(sigwait(&signals, &taken), 0);
  EXPECT_EQ(taken, SIGUSR1);

#ifdef __powerpc__
  GTEST_SKIP() << "the emulator cannot make threads in a child";
#endif
  // A child has just the thread that called fork, so the one for deferred tasks must be made anew
  // there. _exit leaves without the cleanup that belongs to the parent.
  const pid_t child = fork();
  if (child == 0) {
    constexpr std::int64_t patience = 20000;
    _exit(DTInstall(&task) == noErr && done.wait(patience) ? 0 : 1);
  }
  int status = -1;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
}

TEST(Gestalt, AnswersAndRegisters) {
  std::uint32_t value = 0;
  EXPECT_EQ(Gestalt('sysv', &value), noErr);
  EXPECT_EQ(value, 0x1040u);
  EXPECT_EQ(Gestalt('kmim', &value), paramErr);
  SetGestaltValue('kmim', 0x07000000);
  EXPECT_EQ(Gestalt('kmim', &value), noErr);
  EXPECT_EQ(value, 0x07000000u);
}

// Control bytes become spaces one for one: \xC2\x9B, a control character in UTF-8, leaves two. The
// same \x9B after \xC3 belongs to a letter and stays. The text is split because \x9B2 would be
// read as one longer number.
TEST(Logs, TextsOfStrangersGiveTheTerminalNoOrders) {
  EXPECT_EQ(WithoutControlCharacters("a\n\x1B[2Jb\x7F \xC2\x9B"
                                     "2J \xC3\x9B \xC2\xA9 \xC2"),
            "a  [2Jb    2J \xC3\x9B \xC2\xA9 \xC2");
}

// SystemLog takes its text as it is, so %s stays, while a line break becomes a space. A key that
// is set twice keeps the later value.
TEST(Logs, LinesWithKeysAreFilteredAndStayOneLine) {
  LogRecorder log;
  SystemLog(3, "a %s\nb");
  VslMessage* message = vsl_new();
  vsl_set(message, "key", "old");
  vsl_set(message, "key", "new");
  vsl_log(message, 6, "held back");
  // 0x7F has bits 0 to 6 set and so lets level 6 through. The call returns the filter it replaces,
  // which is put back two lines on.
  const int before = vsl_set_filter(0x7F);
  vsl_log(message, 6, "%d of %.2f", 1, 2.5);
  EXPECT_EQ(vsl_set_filter(before), 0x7F);
  vsl_free(message);
  vsl_log(nullptr, 3, "nothing");
  TracePoint(0x20000004, 0, 8);
  const auto lines = log.lines();
  // Neither the text held back nor the one without a message leaves a line.
  ASSERT_EQ(lines.size(), 3u);
  EXPECT_EQ(lines[0].text, "a %s b");
  EXPECT_EQ(lines[1].text, "1 of 2.50 [key new]");
  EXPECT_EQ(lines[1].level, 6);
  EXPECT_EQ(lines[2].text, "trace 0x20000004 0x0 0x8 0x0 0x0");
}
