#include "receiver.h"

#include <algorithm>
#include <utility>

namespace {

constexpr std::uint64_t firstPause = second / 2, patience = 30 * second;
// Where nobody has ever answered there may be no server at all, and the user waits to be told.
constexpr std::uint64_t patienceWithNobody = 2 * second;
// A connection can be dead without a word: then the rest is asked for in a new one.
constexpr std::uint64_t longestSilence = 15 * second;

}  // namespace

Receiver::Receiver(Arrival& arrival, std::shared_ptr<ArrivingFile> file)
    : arrival_(arrival), file_(std::move(file)), requests_(arrival.route) {
  known_.url = known_.firstURL = arrival.url;
  known_.isKept = arrival.kept != nullptr;
}

OSErr Receiver::run() {
  bool somebodyAnswers = false;
  newByteAt_ = HostNanoseconds();
  constexpr int mostRedirections = 10;
  for (int redirections = 0; redirections <= mostRedirections;) {
    const std::int64_t before = known_.received;
    const AnswerEnd end = ask();
    if (known_.received > before) redirections = 0;
    if (isWhole_) return noErr;
    if (error_ != noErr) return error_;
    if (meaning_.kind == AnswerMeaning::refuse) return meaning_.error;
    if (meaning_.kind == AnswerMeaning::goElsewhere) {
      known_.url = meaning_.address;
      ++redirections;
      continue;
    }
    if (end.kind == AnswerEnd::failed && meaning_.kind != AnswerMeaning::askLater) return end.error;
    somebodyAnswers |= end.kind != AnswerEnd::nobodyThere;
    if (!waitToAskAgain(somebodyAnswers)) return canAskForRest() ? transferFailed : ioErr;
  }
  return ioErr;
}

AnswerEnd Receiver::ask() {
  std::vector<std::string> headers;
  if (known_.received > 0) headers.push_back("If-Range: " + known_.validator);
  if (known_.received == 0 && known_.isKept) headers.push_back(ifStillTheSame(arrival_.kept->validator));
  meaning_ = {AnswerMeaning::none};
  byteAt_ = HostNanoseconds();
  const AnswerEnd end = requests_.ask(known_.url, known_.received, headers, *this);
  const bool isAll = meaning_.kind == AnswerMeaning::take && end.kind == AnswerEnd::complete;
  if (isAll && known_.size < 0 && place_ >= known_.received) finish();  // only its end tells the size
  arrival_.change([&] { arrival_.speed.pause(HostNanoseconds()); });
  return end;
}

// The pauses grow while nothing new comes.
bool Receiver::waitToAskAgain(bool somebodyAnswers) {
  const std::uint64_t now = HostNanoseconds();
  const std::uint64_t end = newByteAt_ + (somebodyAnswers ? patience : patienceWithNobody);
  if (!canAskForRest() || now >= end) return false;
  pause_ = pause_ == 0 ? firstPause : 2 * pause_;
  return arrival_.waitUntil(std::min(now + pause_, end));
}

bool Receiver::begin(const AnswerHead& head) {
  byteAt_ = HostNanoseconds();
  meaning_ = meaningOf(head, known_);
  if (meaning_.kind == AnswerMeaning::useKept) useKept();
  if (meaning_.kind == AnswerMeaning::allIsThere) finish();
  if (meaning_.kind != AnswerMeaning::take) return false;
  place_ = meaning_.start;
  beginData(head);
  if (known_.size == known_.received) finish();
  return true;
}

void Receiver::beginData(const AnswerHead& head) {
  if (known_.received == 0) {
    known_.size = sizeOf(head);
    known_.validator = validatorOf(head);
    type_ = head.type;
  }
  if (known_.size < 0) known_.size = sizeOf(head);
  arrival_.change([&] {
    arrival_.size = known_.size;
    arrival_.mimeType = type_;
    arrival_.source = known_.url;
    arrival_.hasAnswered = true;
    arrival_.localAddress = requests_.localAddress();
  });
}

void Receiver::useKept() {
  isWhole_ = true;
  const KeptData& kept = *arrival_.kept;
  arrival_.change([&] {
    arrival_.file = kept.file;
    arrival_.received = kept.size;
    arrival_.mimeType = kept.mimeType;
    arrival_.source = kept.source;
    arrival_.end(noErr);
  });
}

// Whoever sees that all is there may ask for it again at once.
void Receiver::finish() {
  isWhole_ = true;
  keepDownload({arrival_.url, known_.url, type_, known_.validator, known_.received, file_});
  arrival_.change([&] {
    arrival_.received = known_.received;
    arrival_.end(noErr);
  });
}

bool Receiver::take(const char* bytes, std::size_t size) {
  auto count = static_cast<std::int64_t>(size);
  const std::uint64_t now = byteAt_ = HostNanoseconds();
  arrival_.change([&] { arrival_.speed.take(now, count); });
  // Some servers send again what is there.
  const std::int64_t old = std::clamp<std::int64_t>(known_.received - place_, 0, count);
  place_ += count;
  count -= old;
  if (known_.size >= 0) count = std::min(count, known_.size - known_.received);
  if (count == 0) return true;
  error_ = file_->write(known_.received, bytes + old, count);
  if (error_ != noErr) return false;
  known_.received += count;
  newByteAt_ = now;
  pause_ = 0;
  if (known_.received == known_.size) {
    finish();
  } else {
    arrival_.change([&] { arrival_.received = known_.received; });
    arrival_.waitForReaders();
  }
  return true;
}

bool Receiver::isWaiting() {
  const std::uint64_t now = HostNanoseconds();
  if (isWhole_ || !arrival_.isWanted()) return false;
  return now - byteAt_ < (known_.received > 0 && canAskForRest() ? longestSilence : patience);
}
