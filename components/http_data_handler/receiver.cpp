#include "receiver.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

constexpr std::uint64_t firstPause = second / 2, usualPatience = 30 * second;
// Where nobody has ever answered there may be no server at all, and the user waits to be told.
constexpr std::uint64_t patienceWithNobody = 2 * second;
// A connection can be dead without a word: then the rest is asked for in a new one.
constexpr std::uint64_t longestSilence = 15 * second;
constexpr std::uint64_t longestSilenceBeside = 2 * second;
constexpr int mostRedirections = 10;

}  // namespace

Receiver::Receiver(Arrival& arrival, std::shared_ptr<ArrivingFile> file)
    : arrival_(arrival), file_(std::move(file)), requests_(arrival.route) {
  known_.url = known_.firstURL = arrival.url;
  known_.isKept = arrival.kept && !arrival.kept->validator.empty();
}

OSErr Receiver::run() {
  bool somebodyAnswers = false;
  newByteAt_ = HostNanoseconds();
  for (int redirections = 0; redirections <= mostRedirections;) {
    const std::int64_t before = arrival_.taken;
    const AnswerEnd end = ask();
    if (arrival_.taken > before) redirections = 0;
    if (isWhole_) return noErr;
    if (error_ != noErr) return error_;
    const bool isPartThere = partEnd_ >= 0 && place_ >= partEnd_;
    if (std::exchange(goesElsewhere_, false) || (isPartThere && arrival_.taken > before)) continue;
    const bool isRefused = meaning_.kind == AnswerMeaning::refuse;
    if (isRefused && known_.start > arrival_.received) {  // then all comes in its order
      sendsParts_ = false;
      continue;
    }
    // It said that it sends parts, and does not.
    if (isRefused && hasGoneElsewhere_ && !known_.isAskedAgain) {
      sendsParts_ = false;
      known_.isAskedAgain = true;
      continue;
    }
    if (isRefused) return meaning_.error;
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
  choosePart();
  std::vector<std::string> headers;
  if (known_.start > 0) headers.push_back("If-Range: " + known_.validator);
  if (known_.start == 0 && known_.isKept && !known_.isAskedAgain)
    headers.push_back(ifStillTheSame(arrival_.kept->validator));
  meaning_ = {AnswerMeaning::none};
  byteAt_ = HostNanoseconds();
  const AnswerEnd end = requests_.ask(known_.url, known_.start, partEnd_, headers, *this);
  const bool isAll = meaning_.kind == AnswerMeaning::take && end.kind == AnswerEnd::complete;
  if (isAll && known_.size < 0 && place_ >= arrival_.received) finish();  // only its end tells the size
  arrival_.change([&] { arrival_.speed.pause(HostNanoseconds()); });
  return end;
}

// Nothing that is there is asked for again, unless the server sends all or nothing.
void Receiver::choosePart() {
  takenSince_ = 0;
  if (known_.isAskedAgain) {
    known_.start = 0;
    partEnd_ = -1;
    return;
  }
  known_.start = wantedFirst(arrival_.received).value_or(arrival_.received);
  const std::int64_t next = arrival_.there.nextFrom(known_.start);
  partEnd_ = next < INT64_MAX ? next : -1;
}

// Where a reader waits for what will not come soon when the data is sent from this place on. Before there is
// a beginning nothing would tell it from that of other data.
std::optional<std::int64_t> Receiver::wantedFirst(std::int64_t from) const {
  const std::lock_guard hold(arrival_.lock);
  const std::int64_t wanted = arrival_.wanted;
  if (!sendsParts_ || arrival_.received == 0 || wanted < 0 || wanted >= known_.size ||
      arrival_.there.endFrom(wanted) > wanted)
    return std::nullopt;
  return wanted < from || wanted - from > soon() ? std::optional(wanted) : std::nullopt;
}

// A new question takes its time, and several readers may want different parts.
bool Receiver::goElsewhere() {
  if ((hasGoneElsewhere_ && takenSince_ < 2 * soon()) || !wantedFirst(place_)) return false;
  if (!std::exchange(hasGoneElsewhere_, true)) sendsParts_ = answersBeside();
  return goesElsewhere_ = sendsParts_;
}

// Some addresses hold for one question only. So the first answer stays open until another one has come,
// unless the server says nothing as long as it is busy with that.
bool Receiver::answersBeside() {
  Receiver other(arrival_, file_);
  other.known_ = known_;
  other.type_ = type_;
  other.sendsParts_ = other.hasGoneElsewhere_ = other.isBeside_ = true;
  const std::int64_t before = arrival_.taken;
  for (int redirections = 0; redirections < mostRedirections; ++redirections) {
    other.ask();
    if (other.meaning_.kind != AnswerMeaning::goElsewhere) break;
    other.known_.url = other.meaning_.address;
  }
  isWhole_ = other.isWhole_;
  error_ = other.error_;
  if (arrival_.taken > before) known_.url = other.known_.url;
  return arrival_.taken > before || other.meaning_.kind == AnswerMeaning::none;
}

// In bytes.
std::int64_t Receiver::soon() const {
  constexpr std::int64_t least = 65536;
  return std::max(least, arrival_.speed.now(HostNanoseconds()));
}

Wishes Receiver::wishes() const {
  const std::lock_guard hold(arrival_.lock);
  return arrival_.wishes;
}
// As long as the client wishes, if it has said so.
std::uint64_t Receiver::patience(std::uint64_t usual) const {
  const std::uint32_t wished = wishes().secondsToWait;
  return wished > 0 ? wished * second : usual;
}

// The pauses grow while nothing new comes.
bool Receiver::waitToAskAgain(bool somebodyAnswers) {
  const std::uint64_t now = HostNanoseconds();
  const std::uint64_t end = newByteAt_ + patience(somebodyAnswers ? usualPatience : patienceWithNobody);
  if (!canAskForRest() || now >= end) return false;
  pause_ = pause_ == 0 ? firstPause : 2 * pause_;
  return arrival_.waitUntil(std::min(now + pause_, end));
}

bool Receiver::begin(const AnswerHead& head) {
  byteAt_ = HostNanoseconds();
  meaning_ = meaningOf(head, known_);
  const bool isOther = meaning_.kind == AnswerMeaning::take || meaning_.kind == AnswerMeaning::refuse;
  if (isOther) {
    tellEarlierData(meaning_.kind == AnswerMeaning::take ? validatorOf(head) : "");
    arrival_.kept.reset();  // it can be large
    known_.isKept = false;
  }
  if (meaning_.kind == AnswerMeaning::useKept) useKept();
  if (meaning_.kind == AnswerMeaning::allIsThere) finish();
  if (meaning_.kind != AnswerMeaning::take) return false;
  place_ = meaning_.start;
  beginData(head);
  if (known_.size == arrival_.received) finish();
  return true;
}

// Whoever reads what the address had before must not look for it there any more.
void Receiver::tellEarlierData(const std::string& now) {
  for (EarlierData& each : std::exchange(arrival_.earlier, {})) {
    const std::shared_ptr<const ArrivingFile> file = each.file.lock();
    if (!file || (!now.empty() && each.validator == now)) continue;
    file->isReplaced = true;
    if (each.size >= 0) arrival_.alike.push_back(std::move(each));
  }
}

// Not all servers name versions, and some name the same one otherwise each time.
void Receiver::compareWithEarlierData(std::int64_t start, const char* bytes, std::int64_t count) {
  std::erase_if(arrival_.alike, [&](const EarlierData& each) {
    const std::shared_ptr<const ArrivingFile> file = each.file.lock();
    std::string there(static_cast<std::size_t>(count), 0);
    return !file || start + count > each.size || file->read(start, there.data(), count) != noErr ||
           std::memcmp(there.data(), bytes, there.size()) != 0;
  });
}
void Receiver::tellWhatIsTheSame(std::int64_t size) {
  for (const EarlierData& each : std::exchange(arrival_.alike, {})) {
    const std::shared_ptr<const ArrivingFile> file = each.file.lock();
    if (file && each.size == size) file->isReplaced = false;
  }
}

void Receiver::beginData(const AnswerHead& head) {
  if (known_.start == 0 && !known_.isAskedAgain) {
    known_.size = sizeOf(head);
    known_.validator = validatorOf(head);
    type_ = head.type;
    sendsParts_ = head.takesRanges && known_.size >= 0 && !known_.validator.empty();
  }
  if (known_.size < 0) known_.size = sizeOf(head);
  if (place_ != known_.start) sendsParts_ = false;  // it sends all again
  arrival_.change([&] {
    arrival_.size = known_.size;
    arrival_.mimeType = type_;
    arrival_.validator = known_.validator;
    arrival_.source = known_.url;
    arrival_.hasAnswered = true;
    arrival_.localAddress = requests_.localAddress();
  });
}

void Receiver::useKept() {
  isWhole_ = true;
  const KeptData& kept = *arrival_.kept;
  tellEarlierData(kept.validator);
  kept.file->isReplaced = false;
  arrival_.change([&] {
    arrival_.file = kept.file;
    arrival_.add(0, kept.size);
    arrival_.mimeType = kept.mimeType;
    arrival_.validator = kept.validator;
    arrival_.source = kept.source;
    arrival_.whole = arrival_.kept;
    arrival_.end(noErr);
  });
}

// With the last bytes. Whoever sees that all is there may ask for it again at once.
void Receiver::finish(std::int64_t start, std::int64_t end) {
  isWhole_ = true;
  const std::int64_t size = arrival_.taken + end - start;
  const auto whole = std::make_shared<const KeptData>(
      KeptData{arrival_.url, known_.url, type_, known_.validator, size, file_});
  if (wishes().isKept) keepDownload(whole);
  tellWhatIsTheSame(size);
  arrival_.change([&] {
    arrival_.add(start, end);
    arrival_.whole = whole;
    arrival_.end(noErr);
  });
}

bool Receiver::take(const char* bytes, std::size_t size) {
  const auto count = static_cast<std::int64_t>(size);
  byteAt_ = HostNanoseconds();
  arrival_.change([&] { arrival_.speed.take(byteAt_, count); });
  const std::int64_t first = std::exchange(place_, place_ + count);
  const std::int64_t last = known_.size >= 0 ? std::min(place_, known_.size) : place_;
  // Some servers send again what is there.
  for (std::int64_t start = arrival_.there.endFrom(first); start < last && !isWhole_;
       start = arrival_.there.endFrom(start)) {
    const std::int64_t end = std::min(last, arrival_.there.nextFrom(start));
    error_ = file_->write(start, bytes + (start - first), end - start);
    if (error_ != noErr) return false;
    compareWithEarlierData(start, bytes + (start - first), end - start);
    newByteAt_ = byteAt_;
    pause_ = 0;
    takenSince_ += end - start;
    if (arrival_.taken + end - start == known_.size) {
      finish(start, end);
    } else {
      arrival_.change([&] { arrival_.add(start, end); });
    }
  }
  if (isWhole_) return true;
  arrival_.waitForReaders();
  return !goElsewhere();
}

bool Receiver::isWaiting() {
  if (isWhole_ || !arrival_.isWanted() || goElsewhere()) return false;
  if (isBeside_ && meaning_.kind == AnswerMeaning::none)
    return HostNanoseconds() - byteAt_ < longestSilenceBeside;
  const std::uint64_t longest = patience(usualPatience);
  const bool mayBeDead = arrival_.received > 0 && canAskForRest();
  return HostNanoseconds() - byteAt_ < (mayBeDead ? std::min(longestSilence, longest) : longest);
}
