// While there is no user data, a test can say what is in a list.
#pragma once

#include <string>
#include <vector>

#include "kinemo/types.h"

struct PendingUserData {
  UserData list;
  OSType type;
  std::string bytes;
};
extern std::vector<PendingUserData> pendingUserData;
