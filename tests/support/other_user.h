// Somebody else at this machine: for the length of a scope this process has his rights. Only root can do
// that.
#pragma once

#include <grp.h>
#include <unistd.h>

#include <cstdlib>

class ActingAs {
 public:
  explicit ActingAs(uid_t user, gid_t group, gid_t member = nobodysGroup) {
    if (setgroups(1, &member) != 0 || setegid(group) != 0 || seteuid(user) != 0) std::abort();
  }
  ~ActingAs() {
    if (seteuid(0) != 0 || setegid(0) != 0 || setgroups(0, nullptr) != 0) std::abort();
  }
  ActingAs(const ActingAs&) = delete;
  ActingAs& operator=(const ActingAs&) = delete;

  static bool isPossible() { return geteuid() == 0; }

 private:
  static constexpr gid_t nobodysGroup = 65534;
};
