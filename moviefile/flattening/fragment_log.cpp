/*
 * Opens a log when an access key is there and disposes of it with the object. The key for details
 * counts only beside the first.
 */
#include "moviefile/flattening/fragment_log.h"

#include "foundation/access_keys.h"
#include "foundation/atoms.h"

namespace {

// Keys are Pascal strings: \13 is octal for 11 letters.
bool isSwitchedOn(const char* key) {
  OwnedContainer keys;
  return KMGetAccessKeys_priv(reinterpret_cast<ConstStr255Param>(key), 0, keys.out()) == 0 &&
         KMFindChildByID_priv(keys, rootAtom, 'acky', 1, nullptr);
}

}  // namespace

FragmentLog::FragmentLog() {
  if (!isSwitchedOn("\13SpitFragLog")) return;
  if (KMSLogNewLog("SpitFrag", kmsLogIsDated | kmsLogLineEnd, &log_) != 0) log_ = nullptr;
  hasDetails_ = isSwitchedOn("\24SpitFragLog_Detailed");
}

FragmentLog::~FragmentLog() {
  if (log_) KMSLogDisposeLog(log_);
}
