#include "tests/streaming/conductor.h"

#include <utility>

#include "kinemo/atoms.h"
#include "kinemo/calls/stream_conductor.h"

namespace {

TestConductor* current;

std::string codeText(OSType code) {
  const Big<OSType> text = code;
  return {reinterpret_cast<const char*>(&text), sizeof text};
}

template <typename... Numbers>
OSErr note(const std::string& what, Numbers... numbers) {
  current->log += what;
  ((current->log += ',' + std::to_string(numbers)), ...);
  current->log += ' ';
  if (const auto happens = std::exchange(current->meanwhile, nullptr)) happens();
  return current->answer;
}

OSErr openIt(Word, ComponentInstance self) {
  current->self = self;
  ++current->open;
  return noErr;
}
OSErr closeIt(Word, ComponentInstance) {
  --current->open;
  return noErr;
}
OSErr initialize(Word, const KMSCondInitParams* params) {
  current->init = *params;
  const bool isText = params->dataLength < 100 && params->data;
  current->data = isText ? std::string(static_cast<const char*>(params->data),
                                       static_cast<std::size_t>(params->dataLength))
                         : "";
  return current->data == "bad" ? -1 : noErr;
}
OSErr preview(Word, KMSStream, const std::int64_t* time, Fixed, std::uint32_t) {
  return note("preview", *time);
}
OSErr preroll(Word, KMSStream, const std::int64_t* time, Fixed, std::uint32_t) {
  return note("preroll", *time);
}
OSErr start(Word, KMSStream stream, std::uint32_t) { return note("start", stream); }
OSErr stop(Word, KMSStream stream, std::uint32_t) { return note("stop", stream); }
OSErr setRate(Word, Fixed rate) { return note("rate", rate); }
OSErr setPreferredRate(Word, Fixed, std::uint32_t) { return note("preferred"); }
OSErr newStream(Word, KMSStream, OSType, const void*, std::uint32_t length, std::uint32_t) {
  return note("stream", length);
}
OSErr disposeStream(Word, KMSStream, std::uint32_t) { return note("dispose"); }
OSErr idle(Word, Word, const std::int64_t* time, Word, std::uint32_t* result) {
  *result = 2;
  return note("idle", *time);
}
OSErr setDimensions(Word, KMSStream, Fixed width, Fixed height) { return note("size", width, height); }
OSErr getDimensions(Word, KMSStream, Fixed* width, Fixed*) {
  *width = 77;
  return note("size?");
}
OSErr getInfo(Word, KMSStream, OSType what, Word value) {
  if (current->answerInfo) return current->answerInfo(what, value);
  return note("info?" + codeText(what));
}
OSErr setInfo(Word, KMSStream, OSType what, Word) { return note("info" + codeText(what)); }
OSErr getSettings(Word, KMSStream, KMAtomContainer* settings, std::uint32_t) {
  return KMNewAtomContainer(settings);
}
OSErr reset(Word, std::uint32_t) { return note("reset"); }
OSErr aboutToClose(Word, std::uint32_t) { return note("closing"); }

constexpr ComponentOperation operations[] = {
    {openComponentSelector, receiveCall<openIt>},
    {closeComponentSelector, receiveCall<closeIt>},
    {KMSCondInitializeSelector, receiveCall<initialize>},
    {KMSCondPreviewSelector, receiveCall<preview>},
    {KMSCondPrerollSelector, receiveCall<preroll>},
    {KMSCondStartSelector, receiveCall<start>},
    {KMSCondStopSelector, receiveCall<stop>},
    {KMSCondSetRateSelector, receiveCall<setRate>},
    {KMSCondSetPreferredRateSelector, receiveCall<setPreferredRate>},
    {KMSCondNewStreamSelector, receiveCall<newStream>},
    {KMSCondDisposeStreamSelector, receiveCall<disposeStream>},
    {KMSCondIdleSelector, receiveCall<idle>},
    {KMSCondSetDimensionsSelector, receiveCall<setDimensions>},
    {KMSCondGetDimensionsSelector, receiveCall<getDimensions>},
    {KMSCondGetInfoSelector, receiveCall<getInfo>},
    {KMSCondSetInfoSelector, receiveCall<setInfo>},
    {KMSCondGetSettingsSelector, receiveCall<getSettings>},
    {KMSCondResetSelector, receiveCall<reset>},
    {KMSCondAboutToCloseSelector, receiveCall<aboutToClose>},
};

ComponentResult hear(Word error, Word type, Word, Word) {
  current->log += '<' + codeText(type.to<OSType>()) + std::to_string(error.to<OSErr>()) + "> ";
  return noErr;
}

}  // namespace

TestConductor::TestConductor()
    : receiver_(RegisterComponent({{'conr', 'test', 'test'}, 1, "", operations, {}})),
      sender_(RegisterComponent({{'cons', 'test', 'test'}, 1, "", operations, {}})) {
  current = this;
  params = {1, nullptr, kmsReceives, 0, nullptr, hear, 0, nullptr};
}
TestConductor::~TestConductor() {
  EXPECT_EQ(open, 0);
  UnregisterComponent(receiver_);
  UnregisterComponent(sender_);
}

std::string TestConductor::take() { return std::exchange(log, ""); }

void TestConductor::report(OSErr error, OSType type, void* parameters) {
  init.notification(error, type, parameters, init.refCon);
}

TestPresentation::TestPresentation(const TestConductor& conductor) {
  const std::int64_t length = 4;
  EXPECT_EQ(KMSNewPresentationFromData('test', "data", &length, &conductor.params, &id), noErr);
}
