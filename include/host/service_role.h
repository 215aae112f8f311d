// Telling the library's own threads from those of its clients.
#pragma once

// Whether the caller runs on a service thread, or does the work of one. What only a film's own thread may do
// asserts that it is none.
bool IsServiceThread();

// Does such work for as long as it lives: a sound card, for example, asks for samples on a thread that the
// library has not started.
class ServiceThreadRole {
 public:
  ServiceThreadRole();
  ~ServiceThreadRole();
  ServiceThreadRole(const ServiceThreadRole&) = delete;
  ServiceThreadRole& operator=(const ServiceThreadRole&) = delete;

 private:
  const bool before_;
};
