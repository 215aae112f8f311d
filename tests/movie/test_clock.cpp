/*
 * Answers the calls made to a registered clock component with free functions, which reach the
 * test's object through one file-wide pointer. The constructor sets that pointer and the start
 * time before it registers the operations. Changes told to a callback end up as words in the
 * object's log, and time is counted from the host's clock since construction unless the test pins
 * it.
 */
#include "tests/movie/test_clock.h"

#include <array>
#include <thread>
#include <utility>

#include "kinemo/calls/clock.h"

namespace {

TestClock* clock_ = nullptr;
std::uint64_t startTime = 0;

struct Header : KMCallBackHeader {
  int event;
};

OSErr getTime(Word, TimeRecord* time) {
  ++clock_->readings;
  time->value = clock_->now();
  time->scale = clock_->scale;
  return noErr;
}

// Keeps the low twelve bits of the type as the event, so 0x8002 becomes event 2.
Header* newCallBack(Word, TimeBase, std::int16_t type) {
  return new Header{
      {notifyOfRateChanges | notifyOfTimeChanges | notifyOfStartStopChanges, {}, nullptr, nullptr},
      type & 0xFFF};
}

// The other thread is joined before the record is deleted, so a late firing still finds a valid
// header. The slot is emptied before its function runs, so that function may set a new one.
OSErr disposeCallBack(Word, Header* header) {
  if (clock_->firesLate) std::thread(ExecuteCallBack, header).join();
  delete header;
  if (const auto tell = std::exchange(clock_->whenFreed, nullptr)) tell();
  return noErr;
}

OSErr callMeWhen(Word, Header* header, Word error, Word, Word) {
  AddCallBackToTimeBase(header);
  return error.to<OSErr>();
}

OSErr cancel(Word, Header* header) { return RemoveCallBackFromTimeBase(header); }

// Writes the word first, so whatever the fired callback logs comes behind it.
OSErr tell(const char* change, int firedEvent, Header* header) {
  clock_->log.push_back(change + std::to_string(header->event));
  if (header->event == firedEvent) ExecuteCallBack(header);
  return noErr;
}

OSErr rateChanged(Word, Header* header) { return tell("rate", 2, header); }
OSErr timeChanged(Word, Header* header) { return tell("time", 3, header); }
OSErr startStopChanged(Word, Header* header, bool start, bool stop) {
  return tell(start && stop ? "both" : start ? "start" : "stop", 4, header);
}

OSErr setTimeBase(Word, TimeBase base) {
  clock_->timeBases.push_back(base);
  return noErr;
}

OSErr getRate(Word, Fixed* rate) {
  *rate = clock_->rate;
  return clock_->rate ? noErr : paramErr;
}

OSErr getTimesForRateChange(Word, Fixed, Fixed, TimeRecord* now, TimeRecord* change,
                            TimeRecord* granularity) {
  if (clock_->grid == 0) return paramErr;
  // Goes through getTime, so this counts as a reading too.
  getTime({}, now);
  *change = *now;
  // Rounds up to the grid: with a grid of 500, 1250 gives 1749 / 500 * 500 = 1500, while 1000
  // stays 1000.
  change->value = (now->value + clock_->grid - 1) / clock_->grid * clock_->grid;
  *granularity = {clock_->grid, clock_->scale, nullptr};
  return noErr;
}

constexpr ComponentOperation operations[] = {
    {ClockGetTimeSelector, receiveCall<getTime>},
    {ClockNewCallBackSelector, receiveCall<newCallBack>},
    {ClockDisposeCallBackSelector, receiveCall<disposeCallBack>},
    {ClockCallMeWhenSelector, receiveCall<callMeWhen>},
    {ClockCancelCallBackSelector, receiveCall<cancel>},
    {ClockRateChangedSelector, receiveCall<rateChanged>},
    {ClockTimeChangedSelector, receiveCall<timeChanged>},
    {ClockSetTimeBaseSelector, receiveCall<setTimeBase>},
    {ClockStartStopChangedSelector, receiveCall<startStopChanged>},
    {ClockGetRateSelector, receiveCall<getRate>},
    {ClockGetTimesForRateChangeSelector, receiveCall<getTimesForRateChange>},
};

}  // namespace

TestClock::TestClock() {
  clock_ = this;
  startTime = HostNanoseconds();
  component = RegisterComponent({{'clok', 'test', 'test', 0, 0}, 1, "Test Clock", operations});
}

TestClock::~TestClock() { UnregisterComponent(component); }

// Dividing by 1000 first keeps the product small: 1.5 seconds are 1500000 microseconds, which at a
// scale of 1000 give 1500.
wide TestClock::now() const {
  if (stuckAt >= 0) return stuckAt;
  return static_cast<wide>((HostNanoseconds() - startTime) / 1000 * static_cast<unsigned>(scale) / 1000000);
}

std::string TestClock::told() {
  std::string all;
  for (const std::string& word : log) all += (all.empty() ? "" : " ") + word;
  log.clear();
  return all;
}
