/*
 * Builds streams out of one kind of test module, sends data and control through them, takes
 * modules in and out, and checks who got what and who was closed. Modules get the letters A, B, C
 * in the order in which they are opened. A receiver that does not pass a message on adds its
 * letter to told and also answers with it, so the result of a send names a module. take reads and
 * empties the log between steps.
 */
#include "kinemo/stream_modules.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "kinemo/calls/streaming.h"
#include "kinemo/error_numbers.h"
#include "streaming/memory.h"

namespace {

// Every module writes down what happens to it: its letter, and what it is told.
std::string told;
char lastLetter;
std::function<void()> atEndOfLink;  // happens once

struct Module {
  char letter;
  ComponentInstance self;
  // Hands messages to the default handlers, which send them on to the next module.
  bool passesOn;
};

// The storage made here is what the other handlers get as their first argument, until close
// deletes it.
OSErr open(Module*, ComponentInstance self) {
  SetComponentInstanceStorage(self, new Module{++lastLetter, self, false});
  return noErr;
}
OSErr close(Module* module, ComponentInstance) {
  told += std::string("close") + module->letter + ' ';
  delete module;
  return noErr;
}
OSErr addLinkEnd(Module* module, KMSLinkEndID, std::uint32_t, Word* refCon) {
  *refCon = module->letter;
  return noErr;
}
OSErr removeLinkEnd(Module*, const KMSLinkEndInfo*) {
  // Taken out before it is called, since it removes a module itself and can lead back here; left
  // in place it would run again.
  if (const auto happens = std::exchange(atEndOfLink, nullptr)) happens();
  return noErr;
}
// The message belongs to the receiver, which passes it on or frees it after reading the text. A
// forgotten one shows up in the destructor of the fixture.
OSErr receiveData(Module* module, const KMSLinkEndInfo* end, KMSStreamBuffer* message) {
  if (module->passesOn) return KMSStreamModDefault_RcvData(module->self, end, message);
  told += module->letter + std::string(message->read, message->write) + ' ';
  KMSFreeMessage(message);
  return module->letter;
}
OSErr receiveControl(Module* module, const KMSLinkEndInfo* end, OSType what, Word parameters,
                     std::uint32_t flags) {
  if (module->passesOn) return KMSStreamModDefault_RcvControl(module->self, end, what, parameters, flags);
  told += module->letter + std::to_string(flags) + ' ';
  return module->letter;
}
// The error for other questions makes the default control handler send them on to the next module.
OSErr getInfo(Module* module, OSType what, Word* value) {
  if (what != 'lett') return -5400;
  *value = module->letter;
  return noErr;
}
OSErr setInfo(Module* module, OSType, Word value) {
  module->passesOn = value.to<bool>();
  return noErr;
}
OSErr idle(Module* module) {
  told += std::string("idle") + module->letter + ' ';
  return noErr;
}
OSErr setProcedure(Module*, Word procedure, Word) { return procedure == Word(0) ? paramErr : noErr; }

constexpr ComponentOperation operations[] = {
    {openComponentSelector, receiveCall<open>},
    {closeComponentSelector, receiveCall<close>},
    {KMSSMAddLinkEndSelector, receiveCall<addLinkEnd>},
    {KMSSMRemoveLinkEndSelector, receiveCall<removeLinkEnd>},
    {KMSSMRcvDataSelector, receiveCall<receiveData>},
    {KMSSMRcvControlSelector, receiveCall<receiveControl>},
    {KMSSMGetInfoSelector, receiveCall<getInfo>},
    {KMSSMSetInfoSelector, receiveCall<setInfo>},
    {KMSSMIdleSelector, receiveCall<idle>},
    {KMSSMSetStreamModuleProcSelector, receiveCall<setProcedure>},
};

class StreamModules : public testing::Test {
 protected:
  StreamModules() {
    told.clear();
    lastLetter = 'A' - 1;
  }
  ~StreamModules() override {
    for (Component component : {named, generic}) UnregisterComponent(component);
    // All buffers must be back, also those of sends that failed.
    EXPECT_EQ(streamingMemoryUse().allocated, streamingMemoryUse().unused) << "a message was forgotten";
  }
  // A, B, C ...: each sends to the next one.
  std::vector<KMSModSpec> makeChain(std::size_t length) {
    // Only the type goes in; KMSModCreateStream fills in the component and the link ends that the
    // tests use.
    std::vector<KMSModSpec> specs(length, {KMSModSpec::isType, 0, 0, nullptr, nullptr, 'strm', 'test'});
    EXPECT_EQ(KMSModCreateStream(specs.data(), static_cast<std::uint32_t>(length)), noErr);
    return specs;
  }
  static std::string take() { return std::exchange(told, ""); }
  static KMSStreamBuffer* message(const std::string& text) {
    KMSStreamBuffer* const made = KMSAllocBuffer(16);
    // Takes at most 16 characters, the size of the buffer, and moves write behind them.
    made->write += text.copy(made->write, 16);
    return made;
  }

  Component named = RegisterComponent({{'strm', 'test', 'test'}, 1, "", operations, {}});
  Component generic = RegisterComponent({{'strm', 'gnrc', 'test'}, 1, "", operations, {}});
};

}  // namespace

TEST_F(StreamModules, PassDataAndControlOn) {
  const auto chain = makeChain(3);
  EXPECT_EQ(KMSModGetNumLinkEnds(chain[0].component, kmsSendingEnd), 1);
  EXPECT_EQ(KMSModGetNumLinkEnds(chain[2].component, kmsSendingEnd), 0);
  EXPECT_EQ(KMSModGetNumLinkEnds(chain[1].component, 0), 2);
  // B now passes messages on, so the answers of C come back through it.
  KMSSMSetInfo(chain[1].component, 'pass', true);
  EXPECT_EQ(KMSModSendData(chain[0].sendingEnd, message("data")), 'C');
  EXPECT_EQ(KMSModSendControl(chain[0].sendingEnd, 'what', nullptr, 5), 'C');
  EXPECT_EQ(take(), "Cdata C5 ");
  Word asks[] = {'lett', 0}, asksOthers[] = {'else', 0};
  Word letter = 0;
  asks[1] = &letter;
  EXPECT_EQ(KMSModSendControl(chain[0].sendingEnd, 'ginf', asks, 0), noErr) << "the module itself knows";
  EXPECT_EQ(letter, Word('B'));
  EXPECT_EQ(KMSModSendControl(chain[0].sendingEnd, 'ginf', asksOthers, 0), 'C');

  KMSLinkEndInfo info{};
  EXPECT_EQ(KMSModGetOtherLinkEnd(chain[0].sendingEnd, &info), noErr);
  EXPECT_EQ(info.id, chain[1].receivingEnd);
  EXPECT_EQ(info.refCon, Word('B'));
  EXPECT_EQ(KMSModGetNextLinkEnd(chain[1].component, 0, &info), noErr);
  EXPECT_EQ(info.id, chain[1].sendingEnd) << "the newest comes first";
  // The receiving end is the older of the two, so nothing follows it.
  EXPECT_EQ(KMSModGetNextLinkEnd(chain[1].component, chain[1].receivingEnd, &info), paramErr);
  KMSModDestroyStream(chain[1].sendingEnd, 1);

  EXPECT_EQ(KMSModSendData(chain[0].sendingEnd, message("late")), unknownStreamData);
  const auto next = makeChain(2);
  // The low 16 bits are the place. The rest differs for its next user, so the old identifier stays
  // unknown although its place is taken.
  EXPECT_EQ(next[0].sendingEnd & 0xFFFF, chain[0].sendingEnd & 0xFFFF) << "places are used again";
  EXPECT_EQ(KMSModSendControl(chain[0].sendingEnd, 'what', nullptr, 0), unknownStreamData)
      << "identifiers are not";
  CloseComponent(next[1].component);
  EXPECT_EQ(KMSModSendData(next[0].sendingEnd, message("to a closed one")), unknownStreamData);
  EXPECT_EQ(KMSModSendControl(next[0].sendingEnd, 'what', nullptr, 0), unknownStreamData);
  KMSModDestroyStream(next[0].sendingEnd, 1);
}

TEST_F(StreamModules, OneSendsToSeveral) {
  const auto chain = makeChain(2);
  const ComponentInstance sender = chain[0].component;
  KMSLinkEndID second = 0;
  ASSERT_EQ(KMSSMCreateStreamIT(sender, 'strm', 'test', &second, nullptr), noErr);
  // The newest link is served first, hence C before B, and the last answer is returned.
  EXPECT_EQ(KMSModSendDataToLinkEndType(sender, kmsSendingEnd, message("twice")), 'B');
  EXPECT_EQ(take(), "Ctwice Btwice ");
  // A has no receiving end: data is then dropped with noErr, while control reports an error.
  EXPECT_EQ(KMSModSendDataToLinkEndType(sender, kmsReceivingEnd, message("nobody")), noErr);
  EXPECT_EQ(KMSModSendControlToLinkEndType(sender, kmsReceivingEnd, 'what', nullptr, 0),
            unknownStreamSelector);
  EXPECT_EQ(KMSModSendDataToLinkEndType(nullptr, kmsSendingEnd, message("from nobody")), unknownStreamData);
  KMSModDestroyStream(second, 1);
  EXPECT_EQ(take(), "closeC closeB closeA ");
}

TEST_F(StreamModules, ComeAndGoInTheMiddle) {
  const auto chain = makeChain(2);
  KMSModSpec inserted{KMSModSpec::isType, 0, 0, nullptr, nullptr, 'strm', 'test'};
  ASSERT_EQ(KMSModInsertModule(&inserted, chain[1].receivingEnd), noErr);
  KMSSMSetInfo(inserted.component, 'pass', true);
  EXPECT_EQ(KMSModSendData(chain[0].sendingEnd, message("through")), 'B');
  EXPECT_EQ(KMSModSendData(inserted.sendingEnd, message("on")), 'B');
  // Another one takes its place, and it stays open.
  ASSERT_EQ(KMSModRemoveModule(inserted.component, 1), noErr);
  // The removed C has left the stream but is still open, so it is closed here. D, opened in its
  // place, does not pass on and answers itself.
  CloseComponent(inserted.component);
  take();
  EXPECT_EQ(KMSModSendData(chain[0].sendingEnd, message("new")), 'D');
  // B has a neighbour on one side only, so nothing replaces it and it is closed at once.
  EXPECT_EQ(KMSModRemoveModule(chain[1].component, 1), noErr) << "at the end of the stream";
  EXPECT_EQ(take(), "Dnew closeB ");
  // With 0 the module at the given end stays open: D closes, and A is left for the removal below.
  KMSModDestroyStream(chain[0].sendingEnd, 0);
  EXPECT_EQ(take(), "closeD ");
  KMSModRemoveModule(chain[0].component, 1);
  EXPECT_EQ(KMSModInsertModule(&inserted, chain[0].sendingEnd), unknownStreamData);
}

TEST_F(StreamModules, MayBeRemovedWhereTheyHearThatALinkEnds) {
  const auto chain = makeChain(3);
  // Runs in the midst of the removal of A, when B is still in the stream; D takes its place, and B
  // has to be closed separately.
  atEndOfLink = [&] { EXPECT_EQ(KMSModRemoveModule(chain[1].component, 1), noErr); };
  EXPECT_EQ(KMSModRemoveModule(chain[0].component, 1), noErr);
  CloseComponent(chain[1].component);
  EXPECT_EQ(take(), "closeA closeB ");
  KMSModDestroyStream(chain[2].receivingEnd, 1);
  EXPECT_EQ(take(), "closeD closeC ") << "another one had taken the place of B";
}

TEST_F(StreamModules, AreAllServedOnceAlsoInARing) {
  const auto chain = makeChain(3);
  KMSLinkEndID back = 0;
  ASSERT_EQ(KMSSMCreateStreamII(chain[2].component, chain[0].component, &back, nullptr), noErr);
  // C sends back to A, so the walk must know whom it has served or it would not end. Only the
  // length is compared, which leaves the order open: three times six characters.
  KMSModIdleStream(chain[0].component);
  EXPECT_EQ(take().size(), std::string("idleA idleB idleC ").size());
  KMSModDestroyStream(back, 1);
  EXPECT_EQ(take().size(), std::string("closeA closeB closeC ").size());
}

TEST_F(StreamModules, MayBeAProcedure) {
  KMSSMPH helper;
  KMSLinkEndID end = 0;
  KMSSMPHInitialize(&helper);
  EXPECT_EQ(KMSSMPHCreateStreamT(&helper, 'strm', 'test', 1, &end), paramErr);
  // setProcedure refuses a null one. The module opened for it has used up the letter A and is not
  // kept.
  EXPECT_EQ(KMSSMPHInstallProc(&helper, nullptr, 0), paramErr);
  EXPECT_EQ(KMSSMPH_GetComponentInstance(&helper), nullptr);
  take();
  // A number other than 0 will do, as nothing here calls it.
  ASSERT_EQ(KMSSMPHInstallProc(&helper, 1, 0), noErr);
  // The module of the helper is B, the one at the other end C.
  ASSERT_EQ(KMSSMPHCreateStreamC(&helper, 1, &end, named), noErr);
  EXPECT_EQ(KMSSMPHCreateStreamC(&helper, 1, &end, named), paramErr) << "only once";
  EXPECT_EQ(KMSModSendData(KMSSMPH_GetLinkEnd(&helper), message("out")), 'C');
  KMSSMPHDispose(&helper);
  EXPECT_EQ(take(), "Cout closeC closeB ");
}
