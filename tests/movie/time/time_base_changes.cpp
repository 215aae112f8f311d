// Time bases and callbacks that are made, changed and disposed of in any order, also by the callbacks
// themselves.
#include <algorithm>
#include <random>
#include <thread>

#include "tests/movie/test_clock.h"

namespace {

class RandomClient {
 public:
  RandomClient(TestClock& clock, unsigned seed) : clock_(clock), random_(seed) {
    client_ = this;
    clock_.grid = upTo(2) * 50;
  }
  // Disposing can run callbacks that change bases_, so the loop asks for the last one anew each
  // time instead of iterating. KMDoCallBacks then runs what is still queued.
  ~RandomClient() {
    while (!bases_.empty()) dispose(bases_.back());
    KMDoCallBacks();
  }

  void change() {
    // any() needs a list that is not empty, and this leaves at least one time base. base and other
    // may be the same, so a time base is also offered itself as master.
    if (bases_.size() < 2) bases_.push_back(NewTimeBase());
    const TimeBase base = any(bases_), other = any(bases_);
    const TimeRecord time{upTo(4000) - 1000, upTo(3) ? 1000 : 600, nullptr};
    // The stop is drawn between 1000 and 5000 and starts between -1000 and 3000, so a start can
    // also land behind the stop.
    const TimeRecord moment{time.value, time.scale, other}, later{time.value + 2000, time.scale, nullptr};
    constexpr Fixed rates[] = {0, normalSpeed, -normalSpeed, normalSpeed / 2, -2 * normalSpeed, 1, INT32_MAX};
    switch (upTo(17)) {
      case 0:
        return bases_.size() < 8 ? bases_.push_back(NewTimeBase()) : dispose(base);
      case 1:
        return SetTimeBaseRate(base, rates[upTo(6)]);
      case 2:
        // upTo includes its limit: 6 reaches all seven rates, 2 only rest and normal speed either
        // way.
        return SetTimeBaseRate(base, rates[upTo(2)]);
      case 3:
        return SetTimeBaseValue(base, upTo(3000) - 500, 1000);
      case 4:
        return SetTimeBaseTime(base, &moment);
      case 5:
        return SetTimeBaseZero(base, &moment);
      case 6:
        return SetTimeBaseStartTime(base, &time);
      case 7:
        return SetTimeBaseStopTime(base, &later);
      case 8:
        return SetTimeBaseFlags(base, upTo(3));
      case 9:
        return SetTimeBaseMasterTimeBase(base, other, nullptr);
      case 10:
        return SetTimeBaseMasterClock(base, upTo(1) ? clock_.component : nullptr, nullptr);
      case 11:
        return (void)SetTimeBaseOffsetTimeBase(base, other, &time);
      case 12:
        return addCallBack(base);
      case 13:
        return callBacks_.empty() ? addCallBack(base) : disposeOfCallBack();
      case 14:
        return callBacks_.empty() ? addCallBack(base) : CancelCallBack(any(callBacks_));
      case 15:
        return KMDoCallBacks();
      case 16:
        if (!isCalled_ && DetachTimeBaseFromCurrentThread(base) == 0) AttachTimeBaseToCurrentThread(base);
        return;
      default:
        clock_.advance(upTo(1500) / 1000.0);
    }
  }

  void readAll() {
    // A reading may call back into change(), so the loop runs over a copy and skips what has left
    // bases_ meanwhile.
    for (const TimeBase base : std::vector(bases_)) {
      if (std::find(bases_.begin(), bases_.end(), base) != bases_.end()) timeOf(base);
    }
  }

 private:
  // Some callbacks run on other threads: these only arm themselves again.
  static void call(KMCallBack callBack, Word) {
    CallMeWhen(callBack, call, 0, callBackForward | callBackBackward, 500, 1000);
    // The thread is compared first, so other threads never touch isCalled_, a plain bool. The flag
    // keeps a change made by a callback from starting another one inside it.
    if (std::this_thread::get_id() != thread_ || client_->isCalled_) return;
    client_->isCalled_ = true;
    client_->change();
    client_->isCalled_ = false;
  }

  int upTo(int limit) { return std::uniform_int_distribution<int>(0, limit)(random_); }
  template <typename Item>
  Item any(const std::vector<Item>& items) {
    return items[static_cast<std::size_t>(upTo(static_cast<int>(items.size()) - 1))];
  }

  void addCallBack(TimeBase base) {
    constexpr int places[] = {0, callBackAtOnce, callBackAtOnceOrSoon};
    const KMCallBack made = NewCallBack(base, static_cast<std::int16_t>((1 + upTo(4)) | places[upTo(2)]));
    if (!made) return;
    callBacks_.push_back(made);
    CallMeWhen(made, call, 0, 1 + upTo(2), upTo(3000), 1000);
  }
  void disposeOfCallBack() {
    const KMCallBack callBack = any(callBacks_);
    std::erase(callBacks_, callBack);
    DisposeCallBack(callBack);
  }
  void dispose(TimeBase base) {
    // Callbacks go with their time base, so they leave the list first, while they can still be
    // asked for it. base leaves bases_ before the disposal, so that no callback running in it can
    // pick base again.
    std::erase_if(callBacks_, [=](KMCallBack callBack) { return GetCallBackTimeBase(callBack) == base; });
    std::erase(bases_, base);
    DisposeTimeBase(base);
  }

  static inline RandomClient* client_ = nullptr;
  static inline const std::thread::id thread_ = std::this_thread::get_id();
  TestClock& clock_;
  std::mt19937 random_;
  std::vector<TimeBase> bases_;
  std::vector<KMCallBack> callBacks_;
  bool isCalled_ = false;
};

}  // namespace

TEST(TimeBaseChanges, InAnyOrder) {
  TestClock clock;
  for (unsigned seed = 0; seed < 200; ++seed) {
    SCOPED_TRACE(seed);
    // Each client is gone before the next seed, as call() finds it through the one static client_.
    // The clock is shared, so the count of instances at the end covers all 200 clients.
    RandomClient client(clock, seed);
    for (int i = 0; i < 200; ++i) {
      client.change();
      client.readAll();
    }
  }
  EXPECT_EQ(CountComponentInstances(clock.component), 0) << "all clocks are closed";
}
