#include "tests/objectmodel/objects.h"

#include <utility>

namespace {

std::string written;

void write(const std::string& name, ComponentMessage message) {
  std::uint32_t phase = 0;
  EXPECT_EQ(KMGetMessagePhase(message, &phase), noErr);
  written += name + std::to_string(phase) + " ";
}

std::int32_t answerObject(ComponentMessage message, OSType, OSType, std::uint32_t, Word object) {
  const auto& self = *object.to<const TestObject*>();
  write(self.name, message);
  if (self.answer) self.answer(message);
  ReplyComponentMessage(message, 0, self.status);
  return self.status;
}

std::int32_t callHandler(ComponentMessage message, OSType, OSType, std::uint32_t, Word handler) {
  const auto& self = *handler.to<const WatchingHandler*>();
  write(self.name, message);
  if (self.action) {
    if (const OSErr error = self.action(message); error != noErr) return error;
  }
  return self.result;
}

}  // namespace

TestObject::TestObject(std::string objectName, KMObjectToken parent) : name(std::move(objectName)) {
  EXPECT_EQ(KMAllocateObjectToken(&token, &owner, parent, 0, answerObject, this), noErr);
}
TestObject::~TestObject() { KMDisposeObjectToken(owner); }

WatchingHandler::WatchingHandler(std::string handlerName, KMObjectToken object, std::uint32_t direction,
                                 OSType messageClass, OSType id)
    : name(std::move(handlerName)) {
  const KMMessageHandlerSpec spec{object, messageClass, id, direction};
  EXPECT_EQ(KMInstallMessageHandler(&reference, &spec, callHandler, this, 0), noErr);
}

std::string takeLog() { return std::exchange(written, {}); }
