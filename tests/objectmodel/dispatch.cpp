// How messages travel, and what handlers can do about it.
#include <deque>

#include "host/mirel/owned.h"
#include "tests/objectmodel/objects.h"

namespace {

// With flags left at 0 the message neither bubbles nor can be canceled, so a test has to ask for
// either one.
OSErr send(KMObjectToken object, std::uint32_t flags = 0, OSType messageClass = 'test', OSType id = 'ping') {
  return KMSendToObject(object, 0, nullptr, messageClass, id, nullptr, 0, flags);
}
OSErr post(KMObjectPrivateRef owner, std::uint32_t flags = messageBubbles) {
  return KMPostNotification(owner, 0, nullptr, 'test', 'ping', nullptr, 0, flags);
}

// Handlers for both directions on the root, on an object below it, and on the target.
class Dispatch : public testing::Test {
 protected:
  // The order matters: target takes middle.token as its parent, so middle has to be constructed
  // first. Both stand above the handlers, so they also outlive them.
  TestObject middle{"middle"}, target{"target", middle.token};
  // A log entry is the name followed by the phase: 2 on the way down, 4 at the target, 8 on the
  // way up. The two handlers on the target share a name, so "handler4" comes from targetDown and
  // "handler8" from targetUp.
  WatchingHandler rootDown{"root", rootObject, handlesCapture}, rootUp{"root", rootObject, handlesBubbling},
      middleDown{"middle", middle.token, handlesCapture}, middleUp{"middle", middle.token, handlesBubbling},
      targetDown{"handler", target.token, handlesCapture}, targetUp{"handler", target.token, handlesBubbling};
};

}  // namespace

TEST_F(Dispatch, GoesDownToTheTargetAndBubblesUpAgain) {
  EXPECT_EQ(send(target.token, messageBubbles), noErr);
  EXPECT_EQ(takeLog(), "root2 middle2 handler4 target4 handler8 middle8 root8 ");
  EXPECT_EQ(send(target.token), noErr);
  EXPECT_EQ(takeLog(), "root2 middle2 handler4 target4 ");
  EXPECT_EQ(post(target.owner), noErr);
  EXPECT_EQ(takeLog(), "root2 middle2 handler4 handler8 middle8 root8 ") << "the target is not told";
  // An error from the target itself ends the journey. The flag asks for bubbling, yet no entry
  // with 8 follows.
  target.status = -1234;
  EXPECT_EQ(send(target.token, messageBubbles), -1234);
  EXPECT_EQ(takeLog(), "root2 middle2 handler4 target4 ");
}

TEST_F(Dispatch, AHandlerStopsWhatIsCancelable) {
  const struct {
    OSErr (*action)(ComponentMessage);
    OSErr error;  // what the handler answers
    std::uint32_t flags;
    OSErr result;
    const char* log;
  } cases[] = {
      {nullptr, -7, messageIsCancelable, -7, "root2 middle2 "},
      {nullptr, -7, 0, noErr, "root2 middle2 handler4 target4 "},
      {KMStopMessagePropagation, 0, messageIsCancelable, -128, "root2 middle2 "},
      {KMPreventDefaultMessageAction, 0, messageIsCancelable, -128, "root2 middle2 handler4 target4 "},
  };
  // The first two cases give the same answer, -7. With messageIsCancelable it ends the journey at
  // middle and reaches the sender, without the flag it is ignored. Stopping keeps the message from
  // the target, while preventing the default action lets it arrive there, and the sender gets -128
  // for both.
  for (const auto& c : cases) {
    middleDown.action = c.action;
    middleDown.result = c.error;
    EXPECT_EQ(send(target.token, c.flags), c.result);
    EXPECT_EQ(takeLog(), c.log);
  }
}

TEST_F(Dispatch, HandlersMayRemoveThemselvesAndTheTarget) {
  static KMMessageHandlerRef toRemove;
  static KMObjectPrivateRef toDispose;
  toRemove = middleDown.reference;
  toDispose = target.owner;
  middleDown.action = [](ComponentMessage) { return KMRemoveMessageHandler(toRemove); };
  // In the first round middle removes itself while the message is passing through it, and the
  // message still goes on to the target. The second round no longer has "middle2".
  EXPECT_EQ(send(target.token), noErr);
  EXPECT_EQ(send(target.token), noErr);
  EXPECT_EQ(takeLog(), "root2 middle2 handler4 target4 root2 handler4 target4 ");
  EXPECT_EQ(KMRemoveMessageHandler(middleDown.reference), paramErr);
  // root is told before the target, so the target is gone while the message is still on its way.
  // The sender gets invalidObject, and the log ends after "root2".
  rootDown.action = [](ComponentMessage) { return KMDisposeObjectToken(toDispose); };
  EXPECT_EQ(send(target.token), invalidObject);
  EXPECT_EQ(takeLog(), "root2 ");
}

TEST(Handlers, GetTheMessagesThatTheyAreFor) {
  TestObject object;
  // Left out, the id stands for every id of the class. 'get ' is therefore heard by any and get,
  // 'set ' by any alone.
  const WatchingHandler any("any", object.token, handlesCapture, 'prop'),
      get("get", object.token, handlesCapture, 'prop', 'get '),
      command("command", object.token, handlesCapture, 'cmd ');
  for (const OSType id : {'get ', 'set '}) send(object.token, 0, 'prop', id);
  send(object.token, 0, 'cmd ', 'play');
  EXPECT_EQ(takeLog(), "any4 get4 target4 any4 target4 command4 target4 ");

  // A specification needs a message class and exactly one direction. The three here have no
  // direction, both directions, and no class.
  const KMMessageHandlerSpec wrong[] = {{object.token, 'test', 0, 0},
                                        {object.token, 'test', 0, handlesCapture | handlesBubbling},
                                        {object.token, 0, 0, handlesCapture}};
  KMMessageHandlerRef handler = nullptr;
  const auto procedure = [](ComponentMessage, OSType, OSType, std::uint32_t, Word) { return 0; };
  for (const auto& spec : wrong)
    EXPECT_EQ(KMInstallMessageHandler(&handler, &spec, procedure, 0, 0), paramErr);
  const KMMessageHandlerSpec nowhere{noObject, 'test', 0, handlesCapture};
  EXPECT_EQ(KMInstallMessageHandler(&handler, &nowhere, procedure, 0, 0), invalidObject);
  // The procedure is checked before the object: nowhere has no object either, but the answer is
  // paramErr.
  EXPECT_EQ(KMInstallMessageHandler(&handler, &nowhere, nullptr, 0, 0), paramErr);
}

TEST(Messages, RequestsForPropertiesBubbleWhenTheyAreSentWhole) {
  TestObject object;
  const WatchingHandler up("up", rootObject, handlesBubbling, 'prop');
  Owned<ComponentMessage> message;
  // The flags are 0, so the bubbling seen below does not come from messageBubbles.
  // KMSendMessageToObject lets a 'prop' request go back up, KMSendToObject with the same class and
  // id does not.
  ASSERT_EQ(KMCreateMessage(message.out(), 0, nullptr, 'prop', 'get ', nullptr, 0, 0), noErr);
  EXPECT_EQ(KMSendMessageToObject(message, object.token, 0), noErr);
  EXPECT_EQ(takeLog(), "target4 up8 ");
  EXPECT_EQ(send(object.token, 0, 'prop', 'get '), noErr);
  EXPECT_EQ(takeLog(), "target4 ");
}

TEST(Messages, TellWhereTheyAre) {
  TestObject object;
  WatchingHandler up("up", rootObject, handlesBubbling);
  static KMObjectToken target, current;
  up.action = [](ComponentMessage message) -> OSErr {
    EXPECT_EQ(KMGetMessageTarget(message, &target), noErr);
    return KMGetCurrentMessageTarget(message, &current);
  };
  Owned<ComponentMessage> message;
  ASSERT_EQ(KMCreateMessage(message.out(), 0, nullptr, 'test', 'ping', nullptr, 0, messageBubbles), noErr);
  EXPECT_EQ(KMSendMessageToObject(message, object.token, 0), noErr);
  EXPECT_EQ(takeLog(), "target4 up8 ");
  EXPECT_EQ(target, object.token);
  EXPECT_EQ(current, rootObject);
  std::uint32_t phase = 1;
  EXPECT_EQ(KMGetMessagePhase(message, &phase), noErr);
  EXPECT_EQ(phase, messageIsResting);
  EXPECT_EQ(KMStopMessagePropagation(message), paramErr);

  const struct {
    OSType attribute;
    const char* text;
  } attributes[] = {{'bubl', "true"}, {'stop', "false"}, {'dead', "false"}, {'phas', "0"}, {'sent', "true"}};
  for (const auto& a : attributes) {
    char text[16] = "";
    EXPECT_EQ(KMGetMessageAttribute(message, a.attribute, 'cstr', sizeof text, text, nullptr, nullptr, 0),
              noErr);
    EXPECT_STREQ(text, a.text);
  }
  EXPECT_EQ(KMGetMessageAttribute(message, 'phas', 'ui32', 2, &phase, nullptr, nullptr, 0), bufferTooSmall);
}

TEST(Objects, NeedAWholeWayToTheRoot) {
  std::deque<TestObject> chain;
  chain.emplace_back("first");
  for (int i = 0; i < 200; ++i) chain.emplace_back("last", chain.back().token);
  EXPECT_EQ(send(chain.back().token), noErr);
  EXPECT_EQ(takeLog(), "last4 ");
  // chain holds 201 objects. Without number 100, number 99 still has its whole way to the root,
  // but 101 to 200 have lost theirs, even though they were not disposed of themselves.
  EXPECT_EQ(KMDisposeObjectToken(chain[100].owner), noErr);
  EXPECT_EQ(KMDisposeObjectToken(chain[100].owner), paramErr);
  EXPECT_EQ(send(chain[99].token), noErr);
  EXPECT_EQ(send(chain.back().token), invalidObject);
  EXPECT_EQ(send(chain[100].token), invalidObject);
  KMObjectToken token{};
  KMObjectPrivateRef owner{};
  const auto procedure = [](ComponentMessage, OSType, OSType, std::uint32_t, Word) { return 0; };
  EXPECT_EQ(KMAllocateObjectToken(&token, &owner, chain[100].token, 0, procedure, 0), paramErr);
  EXPECT_EQ(token, noObject);
}
