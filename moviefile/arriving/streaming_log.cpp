/*
 * Gathers figures about how a movie arrives and plays, and writes them to the system's log. Most
 * calls only store numbers. A change of the play-through verdict writes out the rates and slots
 * stored so far, and the destructor writes a summary under two domains. Rate, slots and verdict
 * belong together in that order, since a verdict is logged with whatever rate and time were stored
 * last. The functions at the end reach the log through the movie's arrival record and give
 * paramErr when there is none.
 */
#include "moviefile/arriving/streaming_log.h"

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <string>

#include "host/drop_error.h"
#include "kinemo/arriving_movies.h"
#include "movie/records.h"
#include "movie/uuids.h"
#include "moviefile/arriving/time_table.h"

namespace {

constexpr int information = 6;
// Playability from which a movie counts as playing through. It sets the verdict when play starts
// and later tells whether the user started too early.
constexpr std::int32_t playsThroughLevel = 20000;

#define DOMAIN "velmar.kinemo.streamingqos"

// The number as text, in six decimals.
struct Text {
  explicit Text(double value) {
    // One byte is held back for the closing zero. A value too long for the rest leaves an empty
    // text, not a cut number. to_chars also ignores the locale, so the decimal sign is a point
    // everywhere.
    const auto end = std::to_chars(bytes, bytes + sizeof bytes - 1, value, std::chars_format::fixed, 6);
    *(end.ec == std::errc{} ? end.ptr : bytes) = 0;
  }
  char bytes[64];
};

void setValue(VslMessage* message, const char* key, double value) {
  vsl_set(message, key, Text(value).bytes);
}

// Rates are bytes in a second; the log has them as single floats, and as megabits.
float asFloat(std::int64_t value) { return static_cast<float>(static_cast<std::uint64_t>(value)); }
// A megabit has 1024 * 1024 bits here: 1310720 bytes a second give 10.
double megabits(std::int64_t rate) { return double{asFloat(rate)} * 8 / 1024 / 1024; }

std::int32_t now() { return static_cast<std::int32_t>(std::time(nullptr)); }

// The attribute lets the compiler check arguments against the text, which is why callers cast
// 64-bit numbers to long long for %lld.
std::string format(const char* text, ...) __attribute__((format(printf, 1, 2)));
std::string format(const char* text, ...) {
  char buffer[512];
  std::va_list arguments;
  va_start(arguments, text);
  // Text beyond 511 characters is cut off; the closing zero is written in any case.
  std::vsnprintf(buffer, sizeof buffer, text, arguments);
  va_end(arguments);
  return buffer;
}

}  // namespace

StreamingLog::StreamingLog() {
  KMUUID uuid{};
  dropError("a log without a name is told by its time", KMCreateUUID_priv(&uuid));
  // The array has 37 bytes, all zero at first. Passing 36 leaves the last one as the end of the
  // text.
  dropError("there is room for it", UUIDToString(&uuid, identifier_, sizeof identifier_ - 1, nullptr));
  // This entry matches the initial rateCount_ of 1. keepRate relies on there being a newest sample
  // to compare with.
  rates_[0] = {now(), 0};
  // These two messages are used again for every sample; only their values are set anew.
  rateMessage_ = newMessage(DOMAIN ".netrate");
  slotMessage_ = newMessage(DOMAIN ".timetable");
}

// Arrival, rate, play or pause calls make a summary worth writing; slots alone do not.
StreamingLog::~StreamingLog() {
  if (!hasSomethingToTell_) return;
  logSummary(DOMAIN ".final");
  logSummary(DOMAIN);
}

// The caller owns the message. Its result stays "noop" unless logSummary replaces it with success
// or failure.
StreamingLog::Message StreamingLog::newMessage(const char* domain) const {
  Message message(vsl_new());
  vsl_set(message.get(), "velmar.message.domain", domain);
  vsl_set(message.get(), "velmar.message.version", "4.1.2");
  vsl_set(message.get(), "velmar.message.uuid", identifier_);
  vsl_set(message.get(), "velmar.message.result", "noop");
  return message;
}

void StreamingLog::log(VslMessage* message, const char* signature, const char* text) const {
  constexpr int upToInformation = 0x7F;
  vsl_set(message, "velmar.message.signature", signature);
  // 0x7F has bits 0 to 6 set, up to the level of information. The filter is widened for this one
  // message and then put back, so other users of the log keep theirs.
  const int before = vsl_set_filter(upToInformation);
  // The text goes in as an argument, so a percent sign in it is not read as a format.
  vsl_log(message, information, "%s", text);
  vsl_set_filter(before);
}

void StreamingLog::logArrival(float durationSeconds, std::int64_t fileSize, std::int64_t available) {
  hasSomethingToTell_ = true;
  durationSeconds_ = durationSeconds;
  fileSize_ = fileSize;
  availableAtStart_ = available;
  // Later calls still replace the figures above, which the summary reads, but the opening line is
  // written once.
  if (isArrivalLogged_) return;
  isArrivalLogged_ = true;
  const double duration = durationSeconds;
  const auto size = static_cast<long long>(fileSize), there = static_cast<long long>(available);
  // Two unknown sizes are both -1 and would compare equal, hence the test of the size.
  const bool isAllThere = fileSize >= 0 && available == fileSize;
  std::string text;
  if (fileSize >= 0 && available >= 0) {
    text = format("duration=[%f] s; cached=[%lld/%lld] bytes", duration, there, size);
  } else if (available >= 0) {
    text = format("duration=[%f] s; cached=[%lld/???] bytes", duration, there);
  } else if (fileSize >= 0) {
    text = format("duration=[%f] s; cached=[0/%lld] bytes", duration, size);
  } else {
    text = format("duration=[%f] s; unknown file sizes/avail file size", duration);
  }
  log(newMessage(DOMAIN ".initial").get(),
      isAllThere ? "initial timetable state: file cached (or instantaneously downloaded)"
                 : "initial timetable state",
      text.c_str());
}

// Keeps the last ten distinct rates in a ring. With firstRate_ 3 and ten samples the newest is at
// 12 % 10 = 2; the next one overwrites the oldest at 3, and firstRate_ becomes 4.
void StreamingLog::keepRate(std::int64_t rate) {
  RateSample& last = rates_[(firstRate_ + rateCount_ - 1) % rates_.size()];
  // With a last rate of 500000 and a tolerance of 100000, rates from 400001 to 599999 are dropped.
  if (std::max<std::int64_t>(last.rate - tolerance_, 0) < rate && rate < last.rate + tolerance_) return;
  rates_[(firstRate_ + rateCount_) % rates_.size()] = {now(), rate};
  if (rateCount_ < rates_.size()) {
    ++rateCount_;
  } else {
    firstRate_ = (firstRate_ + 1) % rates_.size();
  }
}

void StreamingLog::logRate(std::int64_t, float movieSeconds, std::int64_t bytesPerSecond) {
  hasSomethingToTell_ = true;
  movieSeconds_ = movieSeconds;
  rate_ = bytesPerSecond;
  // The next slot begins a new series, so the first and last slot kept belong to this rate.
  isNextSlotFirst_ = true;
  keepRate(bytesPerSecond);
}

// Slots between the first and the last of a series are overwritten and do not reach the log.
void StreamingLog::logSlot(float seconds, std::int64_t needed, std::int64_t expected) {
  lastSlot_ = {seconds, needed, expected};
  if (isNextSlotFirst_) firstSlot_ = lastSlot_;
  isNextSlotFirst_ = false;
}

void StreamingLog::logSample(const SlotSample& sample) const {
  VslMessage* const message = slotMessage_.get();
  setValue(message, "velmar.message.value", sample.seconds);
  setValue(message, "velmar.message.value2", asFloat(sample.needed));
  setValue(message, "velmar.message.value3", asFloat(sample.expected));
  log(message, "time table sample",
      format("Time table sample: [%f] s\t: [%f] bytes ->[%f] bytes", double{sample.seconds},
             double{asFloat(sample.needed)}, double{asFloat(sample.expected)})
          .c_str());
}

void StreamingLog::logPlayThrough(bool isPossible) {
  ++estimates_;
  // Uses the time stored by logRate. logPauseToBuffer compares the start of play with it to
  // recognize a jump ahead.
  if (isPossible) farthestGoodSeconds_ = std::max(farthestGoodSeconds_, movieSeconds_);
  // The verdict starts as false, so a first estimate that is not good counts as an estimate but
  // writes nothing.
  if (isPossible == playsThrough_) return;
  hasSomethingToTell_ = true;
  (isPossible ? rateWhenGood_ : rateWhenBad_) = rate_;
  const Message change = newMessage(DOMAIN ".playthroughtransition");
  setValue(change.get(), "velmar.message.value", asFloat(rate_));
  log(change.get(),
      isPossible ? "playthrough calculation became OK" : "playthrough calculation became NOT OK",
      format("Playthrough OK transition: [%d->%d]  netrate=[%lld - %lld] bytes/s = [%f - %f] Mbps",
             playsThrough_, isPossible, static_cast<long long>(rateWhenBad_),
             static_cast<long long>(rateWhenGood_), megabits(rateWhenBad_), megabits(rateWhenGood_))
          .c_str());
  // Set only now, because the line above prints the old verdict beside the new one.
  playsThrough_ = isPossible;

  for (std::size_t i = 0; i < rateCount_; ++i) {
    const RateSample& sample = rates_[(firstRate_ + i) % rates_.size()];
    const auto time = static_cast<double>(static_cast<float>(sample.time));
    setValue(rateMessage_.get(), "velmar.message.value", time);
    setValue(rateMessage_.get(), "velmar.message.value2", asFloat(sample.rate));
    log(rateMessage_.get(), "netrate sample",
        format("Netrate sample: [%f] s\t: [%f] bytes/s = [%f] Mbps", time, double{asFloat(sample.rate)},
               megabits(sample.rate))
            .c_str());
  }
  // Rates are now compared by a tenth of the gap between good and bad: 900000 and 400000 give
  // 50000. When the good rate is the lower one, the old tolerance stays.
  if (rateWhenGood_ >= rateWhenBad_) tolerance_ = (rateWhenGood_ - rateWhenBad_) / 10;
  logSample(firstSlot_);
  logSample(lastSlot_);
  // Empties the ring but for its newest sample, which keepRate still needs: from first 4 and count
  // 10 it goes to (4 + 9) % 10 = 3.
  firstRate_ = (firstRate_ + rateCount_ - 1) % rates_.size();
  rateCount_ = 1;
}

void StreamingLog::logPlay(std::int32_t level, float seconds) {
  hasSomethingToTell_ = true;
  ++plays_;
  levelAtPlay_ = level;
  secondsAtPlay_ = seconds;
  // Replaces the verdict without logging a transition. A later logPlayThrough is compared with
  // this one.
  playsThrough_ = level >= playsThroughLevel;
}

void StreamingLog::logPause() {
  hasSomethingToTell_ = true;
  ++pauses_;
}

void StreamingLog::logPauseToBuffer() {
  hasSomethingToTell_ = true;
  const char* signature = "pause to buffer for unknown reason";
  const char* reason = "pause to buffer  for unknown reason";
  std::int32_t* count = &otherStalls_;
  // The order of the questions decides the cause. Play that began at 90 s when only 60 s had been
  // good is a jump, whatever the level. Past both tests the level was high enough at the start, so
  // the verdict has dropped since and the rate gets the blame.
  if (!playsThrough_) {
    if (secondsAtPlay_ > farthestGoodSeconds_) {
      signature = "pause to buffer because user jumped ahead";
      count = &jumpStalls_;
    } else if (levelAtPlay_ < playsThroughLevel) {
      signature = "pause to buffer because user started playback prematurely";
      count = &prematureStalls_;
    } else {
      signature = "pause to buffer due to insufficient netrate";
      count = &slowStalls_;
    }
    reason = signature;
  }
  ++*count;
  const Message message = newMessage(DOMAIN ".pausetobuffer");
  setValue(message.get(), "velmar.message.value", asFloat(rate_));
  log(message.get(), signature,
      format("netrate=[%f] bytes/s = [%f] Mbps: %s", double{asFloat(rate_)}, megabits(rate_), reason)
          .c_str());
}

void StreamingLog::logSummary(const char* domain) const {
  const Message message = newMessage(domain);
  const double rate = asFloat(rate_);
  setValue(message.get(), "velmar.message.value", rate);
  // Also true when nothing stalled at all, so the case without stalls must be tested before the
  // one that blames the user.
  const bool isUsersFault = slowStalls_ == 0 && otherStalls_ == 0;
  const auto stalls = [&] {
    return format("unknown=[%d]; netrate-drop=[%d]; user-premature=[%d]; user-jump=[%d]; ", otherStalls_,
                  slowStalls_, prematureStalls_, jumpStalls_);
  };
  const char* signature = "FAILURE: at least one stall not apparently caused by user";
  std::string text = format("netrate=[%f]: ", rate) + stalls();
  // Without the test of the size, the initial -1 in both fields would pass for a cached file.
  if (estimates_ == 0 && plays_ == 0 && pauses_ == 0 && fileSize_ >= 0 && availableAtStart_ == fileSize_) {
    signature = "SUCCESS: final timetable state: file was cached (or instantaneously downloaded) at outset";
    text = format("duration=[%f] s; downloaded=[%lld/%lld] bytes", double{durationSeconds_},
                  static_cast<long long>(availableAtStart_), static_cast<long long>(fileSize_));
  } else if (isUsersFault && prematureStalls_ == 0 && jumpStalls_ == 0) {
    signature = "SUCCESS: no playback stalls";
    text = format("netrate=[%f]: no playback stalls.", rate);
  } else if (isUsersFault) {
    signature = "SUCCESS: no non-user-caused playback stalls";
    text = format("netrate=[%f] bytes/s = [%f] Mbps: ", rate, megabits(rate_)) + stalls();
  }
  // The result comes from the first letter, so a signature for success must begin with S.
  vsl_set(message.get(), "velmar.message.result", *signature == 'S' ? "success" : "failure");
  log(message.get(), signature, text.c_str());
}

namespace {

// Does not make an arrival record, as arrivalOf would. The log is also null once
// createMovieTimeTable has found nothing left to come.
StreamingLog* logOf(Movie movie) {
  return isMovie(movie) && (*movie)->loading.arrival ? (*movie)->loading.arrival->log.get() : nullptr;
}

}  // namespace

OSErr KMStreamingQOSLogPlay(Movie movie, std::int32_t level, float seconds, std::int32_t, std::int32_t) {
  StreamingLog* const log = logOf(movie);
  if (!log) return paramErr;
  log->logPlay(level, seconds);
  return noErr;
}
OSErr KMStreamingQOSLogPause(Movie movie, std::int32_t, float, std::int32_t, std::int32_t) {
  StreamingLog* const log = logOf(movie);
  if (!log) return paramErr;
  log->logPause();
  return noErr;
}
OSErr KMStreamingQOSLogPauseToBuffer(Movie movie) {
  StreamingLog* const log = logOf(movie);
  if (!log) return paramErr;
  log->logPauseToBuffer();
  return noErr;
}
