/*
 * Decides whether the user may do what needs an administrator: by user and group numbers alone, or
 * by asking in an alert. Root passes both without further tests.
 */
#include <grp.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <vector>

#include "host/dialogs.h"
#include "host/gardis.h"

namespace {

std::vector<gid_t> groupsOfUser() {
  // The first call only asks for the number of groups. A failure gives -1, which becomes an empty
  // list here and after the second call.
  std::vector<gid_t> groups(static_cast<std::size_t>(std::max(0, getgroups(0, nullptr))));
  const int count = getgroups(static_cast<int>(groups.size()), groups.data());
  groups.resize(static_cast<std::size_t>(std::max(0, count)));
  // The system's list need not contain the primary group.
  groups.push_back(getgid());
  return groups;
}

// Whether a group of this name has one of the numbers.
bool hasGroup(const std::vector<gid_t>& groups, const char* name) {
  std::vector<char> texts(16384);
  group entry, *found = nullptr;
  // ERANGE means that the entry did not fit, so the buffer doubles, from 16384 to 32768 and so on.
  // An unknown group leaves found null, which counts as no member.
  while (getgrnam_r(name, &entry, texts.data(), texts.size(), &found) == ERANGE)
    texts.resize(texts.size() * 2);
  return found && std::find(groups.begin(), groups.end(), found->gr_gid) != groups.end();
}

}  // namespace

bool IsAdministrator() {
  return withoutExceptions([&]() -> bool {
    if (getuid() == 0) return true;
    const std::vector<gid_t> groups = groupsOfUser();
    return hasGroup(groups, "admin") || hasGroup(groups, "sudo") || hasGroup(groups, "wheel");
  });
}

OSErr AuthorizeByUser(ConstStr255Param question) {
  if (getuid() == 0) return noErr;
  // Pascal strings: the first byte is the length, 5 for "Allow" and 6 for "Cancel", and must be
  // changed with the text.
  const AlertButtons buttons{reinterpret_cast<ConstStr255Param>("\5Allow"),
                             reinterpret_cast<ConstStr255Param>("\6Cancel"), nullptr};
  std::int16_t item = 0;
  const OSErr error = StandardAlert(cautionAlert, question, nullptr, &buttons, &item);
  // Only the first button allows it. Any other answer, and an alert that could not be shown, gives
  // permErr.
  return error == noErr && item == 1 ? OSErr{noErr} : permErr;
}
