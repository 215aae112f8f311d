/*
 * Answers all component message calls with paramErr without looking at the arguments.
 * GetNamedComponentMessageParameter leaves its outputs unwritten, so a caller has to check the
 * error before reading them.
 */
#include "kinemo/messages.h"

// Nobody can make a message yet.
OSErr SetNamedComponentMessageParameter(ComponentMessage, Word, OSType, OSType, std::uint32_t, const void*,
                                        std::uint32_t) {
  return paramErr;
}
OSErr GetNamedComponentMessageParameter(ComponentMessage, Word, OSType, OSType, std::uint32_t, void*, OSType*,
                                        std::uint32_t*, std::uint32_t) {
  return paramErr;
}
// The error comes back as the 32-bit result, and the reply procedure is not called.
std::int32_t SendComponentMessage(ComponentInstance, ComponentMessage, Word, OpaqueComponentMessageReplyProc*,
                                  double) {
  return paramErr;
}
OSErr ReplyComponentMessage(ComponentMessage, Word, std::int32_t) { return paramErr; }
