/*
 * Stands in for a media handler: a registered component's calls arrive at free functions that work
 * on one TestHandler through a file-wide pointer. Notifications become words in its log, while
 * queries are answered from fields that the test sets beforehand. Some calls do both, noting a
 * word and then returning a chosen error. The test reads the words back with told, which also
 * empties the log.
 */
#include "tests/movie/test_handler.h"

#include <cstring>
#include <utility>

#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/properties.h"

namespace {

TestHandler* handler_ = nullptr;

// Returns noErr, so a call that has nothing to refuse is noted and answered in one statement.
OSErr note(const std::string& word) {
  handler_->log.push_back(word);
  return noErr;
}

OSErr initialise(Word, Media, Handle, OSType) { return handler_->initError; }
OSErr close(Word, ComponentInstance) { return note("close"); }
OSErr enable(Word, bool enabled) { return note(enabled ? "enable" : "disable"); }
OSErr rateChanged(Word, Fixed rate) { return note("rate" + std::to_string(rate)); }
OSErr timeChanged(Word) { return note("time"); }
OSErr referencesChanged(Word) { return note("references"); }
OSErr setPlayHints(Word, std::uint32_t flags, std::uint32_t mask) {
  return note("hints" + std::to_string(flags) + "/" + std::to_string(mask));
}
OSErr videoOutputChanged(Word, ComponentInstance) { return note("video"); }
// A null source is noted as the undoing of a clone. The word is written even when the call then
// answers with an error.
OSErr cloneMedia(Word, Media source, std::uint32_t) {
  note(source ? "clone" : "unclone");
  return handler_->cloneError;
}
OSErr hasCharacteristic(Word, OSType characteristic, bool* has) {
  *has = characteristic == 'tsty';
  return noErr;
}
OSErr getClock(Word, ComponentInstance* clock) {
  *clock = handler_->clock;
  return noErr;
}
OSErr getLatency(Word, TimeRecord* latency) {
  *latency = handler_->latency;
  return noErr;
}
// Copies the whole record, so the test can look at it after the caller's own is gone.
OSErr getMovieComplete(Word, const MediaMovieCompleteRecord* record) {
  handler_->movieComplete = *record;
  note("complete");
  return handler_->completeError;
}
// A load of 600 units from time 0 is noted as load0+600, with "first" behind it if the bit
// 0x20000000 is set.
OSErr loadIntoRam(Word, TimeValue time, TimeValue duration, std::uint32_t flags) {
  note("load" + std::to_string(time) + "+" + std::to_string(duration) + (flags & 0x20000000 ? "first" : ""));
  // Hands out the error once and puts noErr back, so the load after a refused one succeeds.
  return std::exchange(handler_->loadError, noErr);
}
OSErr loadIntoRamComplete(Word) { return note("loaded"); }
OSErr setActiveSegment(Word, TimeValue start, TimeValue end) {
  return note("segment" + std::to_string(start) + "-" + std::to_string(end));
}
// Writes sample 1 for any ID, but only ID 7 is answered without an error.
OSErr sampleOfID(Word, std::int32_t id, std::int32_t* sample) {
  *sample = 1;
  return id == 7 ? noErr : noSuchSample;
}
// Ignores the sample number, so every sample has the start and duration that the test set.
OSErr timeOfSample(Word, std::int32_t, TimeValue64* time, TimeValue64* duration) {
  *time = handler_->sampleStart;
  *duration = handler_->sampleDuration;
  return noErr;
}
OSErr getProperty(Word, Word, Word, Word, std::uint32_t* value, Word) {
  *value = handler_->property;
  return handler_->propertyError;
}
// Each result may be left out with a null pointer. Those wanted are filled in even when an error
// is returned.
OSErr getPropertyInfo(Word, Word, Word, OSType* type, std::uint32_t* size, std::uint32_t* flags) {
  if (type) *type = 'ui32';
  if (size) *size = sizeof handler_->property;
  if (flags) *flags = propertyIsReadable | propertyIsWritable | propertyNotifies;
  return handler_->propertyError;
}
// Keeps the listener even if the answer is an error, and a later one takes its place. Removing a
// listener is only noted, so the stored pointer stays for the test to call.
OSErr addListener(Word, Word, Word, KMComponentPropertyListenerUPP listener, Word refCon) {
  note("listen");
  handler_->listener = listener;
  handler_->listenerRefCon = refCon;
  return handler_->propertyError;
}
OSErr removeListener(Word, Word, Word, KMComponentPropertyListenerUPP, Word) { return note("unlisten"); }
OSErr setProperty(Word, OSType propertyClass, OSType property, std::uint32_t size, const void* value) {
  // Comes before the note, so a refused property leaves no word in the log.
  if (handler_->propertyError != noErr) return handler_->propertyError;
  std::uint32_t number = 0;
  // A value of any other size than four bytes is noted as 0.
  if (size == sizeof number) std::memcpy(&number, value, sizeof number);
  std::string name;
  for (const OSType code : {propertyClass, property}) {
    // Takes the characters from the highest byte down: class 'abcd', property 'efgh' and value 5
    // are noted as abcdefgh5.
    for (int shift = 24; shift >= 0; shift -= 8) name += static_cast<char>(code >> shift);
  }
  return note(name + std::to_string(number));
}

constexpr ComponentOperation operations[] = {
    {closeComponentSelector, receiveCall<close>},
    {KMGetComponentPropertyInfoSelector, receiveCall<getPropertyInfo>},
    {KMAddComponentPropertyListenerSelector, receiveCall<addListener>},
    {KMRemoveComponentPropertyListenerSelector, receiveCall<removeListener>},
    {KMGetComponentPropertySelector, receiveCall<getProperty>},
    {KMSetComponentPropertySelector, receiveCall<setProperty>},
    {MediaHandlerInitSelector, receiveCall<initialise>},
    {MediaEnableSelector, receiveCall<enable>},
    {MediaRateChangedSelector, receiveCall<rateChanged>},
    {MediaTimeChangedSelector, receiveCall<timeChanged>},
    {MediaReferencesChangedSelector, receiveCall<referencesChanged>},
    {MediaSetPlayHintsSelector, receiveCall<setPlayHints>},
    {MediaVideoOutputChangedSelector, receiveCall<videoOutputChanged>},
    {MediaCloneMediaSelector, receiveCall<cloneMedia>},
    {MediaHasCharacteristicSelector, receiveCall<hasCharacteristic>},
    {MediaGetClockSelector, receiveCall<getClock>},
    {MediaGetLatencySelector, receiveCall<getLatency>},
    {MediaLoadIntoRamSelector, receiveCall<loadIntoRam>},
    {MediaLoadIntoRamCompleteSelector, receiveCall<loadIntoRamComplete>},
    {MediaSetActiveSegmentSelector, receiveCall<setActiveSegment>},
    {MediaGetMovieCompleteSelector, receiveCall<getMovieComplete>},
    {MediaSampleIDToSampleNumberSelector, receiveCall<sampleOfID>},
    {MediaSampleNumToDisplayTimeSelector, receiveCall<timeOfSample>},
};

}  // namespace

TestHandler::TestHandler() {
  // Set before registering, since the operations use the pointer from their first call on.
  handler_ = this;
  component =
      RegisterComponent({{'mhlr', 'test', 'test', componentIsThreadSafe, 0}, 1, "Test Handler", operations});
}

TestHandler::~TestHandler() { UnregisterComponent(component); }

std::string TestHandler::told() {
  std::string all;
  for (const std::string& word : log) all += (all.empty() ? "" : " ") + word;
  log.clear();
  return all;
}
