#include "host/errors.h"

#include <cerrno>

OSErr errorFromErrno(int value) {
  switch (value) {
    case 0:
      return noErr;
    case ENOSPC:
    case EDQUOT:
    case EFBIG:  // on most memory sticks no file can be larger than 4 GB
      return dskFulErr;
    case EMFILE:
    case ENFILE:
      return -42;  // too many files are open, which users read in these words
    case ENOENT:
      return fnfErr;
    case ENOTDIR:
      return dirNFErr;
    case EEXIST:
      return dupFNErr;
    case EINVAL:
      return paramErr;
    case EACCES:
    case EPERM:
    case EROFS:
    case ETXTBSY:
    case EAGAIN:
    case EBUSY:  // a file that is mounted by itself, as containers get it, keeps its place
      return permErr;
    case ENOMEM:
      return memFullErr;
    case ENAMETOOLONG:
      return errNameTooLong;
    default:
      return ioErr;
  }
}
