// The system's own services: the main thread, queues, deferred tasks, system information and logs.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "host/types.h"

// Whether the caller runs on the thread that the program started with.
bool IsMainThread();

// Starts a thread of the library's own, which lives as long as the process or until `run` returns. No signals
// reach it but those of its own faults, so that a program can wait for the others with sigwait.
//
// A child made by fork has such threads as well, which daemon() needs: there `renew` is called first, which
// may be NULL, and puts new locks and conditions in the place of those that the lost thread may have held or
// waited for; then `run` begins anew. That serves a program in which nothing else is going on. A child made
// while other threads work may find a lock taken for ever: it must exec.
//
// memFullErr: the system makes no more threads.
OSErr StartServiceThread(void (*run)(Word parameter), Word parameter,
                         void (*renew)(Word parameter) = nullptr);

// --- Waiting, for those who build locks.

// Sleeps while the word has this value. It may also return without a reason, so look again.
void WaitOnWord(const std::atomic<std::uint32_t>* word, std::uint32_t value);
// Wakes one thread that sleeps on the word. Only the address counts: the word may be gone by now.
void WakeOneOnWord(const std::atomic<std::uint32_t>* word);

// --- Queues: lists of the caller's own records, safe to use from all threads.

// Stands first in each record that goes into a queue.
struct QueueElement {
  QueueElement* next;
};
// All zero at first.
struct QueueHeader {
  std::int16_t flags;
  QueueElement* head;
  QueueElement* tail;
};

// Appends the element, whose address may be that of any record which begins with the link.
void Enqueue(void* element, QueueHeader* queue);
// Takes the element out. queueErr (-1): it is not there.
OSErr Dequeue(void* element, QueueHeader* queue);

// --- Deferred tasks: procedures that run soon, one after the other, on a thread of their own.

struct DeferredTask {
  static constexpr std::int16_t installed = 7;

  QueueElement* next;
  std::int16_t type;  // `installed`; the procedure sets it back if its owner wants to know
  std::int16_t flags;
  void (*procedure)(Word parameter);
  Word parameter;
  Word reserved;
};

// The record is read at once and stays the caller's. paramErr: another type, or no procedure.
OSErr DTInstall(DeferredTask* task);
// Whether the caller runs inside a deferred task.
bool DTCurrentContextIsDeferredTask();

// --- System information: numbers under four-character selectors.

// paramErr when nobody answers this selector. The host answers 'sysv', 'sysa', 'ppcf' and 'alis'.
OSErr Gestalt(OSType selector, std::uint32_t* value);
// Registers an answer or replaces it.
void SetGestaltValue(OSType selector, std::uint32_t value);

// --- Logs. Levels are those of syslog: 0 emergency, 3 error, 4 warning, 5 notice, 6 information, 7 debug.

// Writes one line as it stands; it is never used as a format.
void SystemLog(int level, const char* text);
// The text with blanks in the place of control characters. What strangers write, also names of files, is
// shown in this form: it could begin lines of its own, or give orders to the user's terminal.
std::string WithoutControlCharacters(std::string text);
// A line at debug level: a code and up to four numbers or addresses.
void TracePoint(std::uint32_t code, Word a = 0, Word b = 0, Word c = 0, Word d = 0);

// Writes the message and stops in the debugger, if there is one.
void DebugStr(ConstStr255Param message);

// A message with keys, which can be logged again and again with another text. NULL is taken everywhere and
// does nothing.
struct VslMessage;
VslMessage* vsl_new();
void vsl_free(VslMessage* message);
// Sets a key or replaces its value; both texts are copied.
void vsl_set(VslMessage* message, const char* key, const char* text);
// Writes one line: the text, made as printf makes it but never by locale, and behind it the keys with their
// values. Nothing is written when the filter holds the level back.
void vsl_log(VslMessage* message, int level, const char* format, ...) __attribute__((format(printf, 3, 4)));
// Lets through the levels whose bits are set (1 << level), in the whole process; answers the mask before.
// At first 0x3F: all but information and debug.
int vsl_set_filter(int mask);

// For tests: while it lives, lines are kept here instead of going to the system's log.
class LogRecorder {
 public:
  struct Line {
    int level;
    std::string text;
  };

  LogRecorder();
  ~LogRecorder();
  LogRecorder(const LogRecorder&) = delete;
  LogRecorder& operator=(const LogRecorder&) = delete;

  std::vector<Line> lines() const;
  // Whether a line contains this text.
  bool contains(const std::string& text) const;
};
