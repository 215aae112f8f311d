#include "receiver.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "kinemo/own_plug_ins/leaving.h"

namespace {

constexpr std::uint64_t firstPause = second / 2, usualPatience = 30 * second;
// Where nobody has ever answered there may be no server at all, and the user waits to be told.
constexpr std::uint64_t patienceWithNobody = 2 * second;
// A connection can be dead without a word: then the rest is asked for in a new one.
constexpr std::uint64_t longestSilence = 15 * second;
constexpr std::uint64_t longestSilenceBeside = 2 * second;
constexpr int mostRedirections = 10;
// Who has written so short a time ago may go on.
constexpr std::int64_t secondsOfWriting = 30;
constexpr std::int64_t comparedSize = 4096;

}  // namespace

Receiver::Receiver(Arrival& arrival, std::shared_ptr<ArrivingFile> file)
    : arrival_(arrival), file_(std::move(file)), requests_(std::in_place, arrival.route) {
  known_.url = known_.firstURL = arrival.url;
  known_.staysOnSite = arrival.staysOnSite;
  known_.isKept = arrival.kept && !arrival.kept->validator.empty();
  if (arrival.isCutOff) learnFromArrival();
}

// Whether the server sends parts turns out when one is needed.
void Receiver::learnFromArrival() {
  const Lock hold(arrival_.lock);
  known_.size = arrival_.size;
  known_.validator = arrival_.validator;
  type_ = arrival_.mimeType;
  if (known_.size >= 0 && !known_.validator.empty()) known_.parts = Parts::promised;
}

void Receiver::run() {
  if (isWhole_ && !hasGrown()) return;
  const Counted unfinished(Arrival::unfinished), coming(Arrival::coming);
  known_.url = known_.firstURL;
  if (known_.parts == Parts::allOrNothing) known_.parts = Parts::sent;
  error_ = noErr;
  pause_ = 0;
  const OSErr error = withoutExceptions([this] { return receive(); });
  if (error == noErr) return;
  const Change change(arrival_);
  const bool canAskAgain = arrival_.received > 0 || error == transferFailed;
  arrival_.end(error, canAskAgain && error_ == noErr);
}

void Receiver::close() {
  if (isWhole_) file_->finish(taken());
}

// Whoever writes the data gives it new sizes and names all the time, and some servers give it none. So the answer
// begins with what is there.
void Receiver::askFrom(std::int64_t start) {
  const Lock hold(arrival_.lock);
  const bool hasNoName = known_.validator.empty() || arrival_.isWritten();
  known_.isCompared = start > 1 && start == arrival_.received && hasNoName;
  known_.start = known_.isCompared ? start - std::min(comparedSize, start - 1) : start;
}

// All has come. When nobody answers, or has something else now, it stays what it is.
bool Receiver::hasGrown() {
  askFrom(received());
  if (!known_.isCompared) return false;
  partEnd_ = -1;
  isWhole_ = false;
  withoutExceptions([this] { askFollowing(known_.url); });
  isWhole_ = isWhole_ || std::exchange(known_.isCompared, false);
  if (isWhole_) error_ = noErr;
  return !isWhole_;
}

OSErr Receiver::receive() {
  bool somebodyAnswers = false;
  newByteAt_ = HostNanoseconds();
  AnswerEnd last = {AnswerEnd::complete, noErr};
  if (std::exchange(arrival_.isCutOff, false)) last = {AnswerEnd::broken, ioErr};
  while (!isWhole_) {
    if (isLeft_ && arrival_.yields()) {
      requests_.reset();  // it takes open files
      arrival_.letOthersPass();
      requests_.emplace(arrival_.route);
    }
    {
      // Whoever has jumped in a film needs what follows there before anything else.
      const Lock hold(arrival_.lock);
      arrival_.wanted = arrival_.there.endFrom(arrival_.wanted);
    }
    const Next next = nextStep(known_, last, isLeft_ ? wantedFirst() : wanted());
    if (next.kind == Next::giveUp) return next.error;
    if (next.kind == Next::pause) {
      if (!waitToAskAgain(somebodyAnswers)) return transferFailed;
      last = {AnswerEnd::complete, noErr};
      continue;
    }
    askFrom(next.start);
    known_.parts = next.parts;
    partEnd_ = next.end;
    last = askFollowing(known_.url);
    somebodyAnswers |= meaning_.kind != AnswerMeaning::none;
  }
  return noErr;
}

// Some servers send it on for ever.
AnswerEnd Receiver::askFollowing(std::string url) {
  for (int redirections = 0; redirections <= mostRedirections; ++redirections) {
    known_.url = std::move(url);
    const AnswerEnd end = ask();
    if (meaning_.kind != AnswerMeaning::askThere) return end;
    url = meaning_.address;
  }
  return {AnswerEnd::failed, ioErr};
}

AnswerEnd Receiver::ask() {
  std::vector<std::string> headers;
  if (known_.start > 0 && !known_.isCompared && !known_.validator.empty())
    headers.push_back("If-Range: " + known_.validator);
  if (known_.start == 0 && known_.isKept && known_.parts != Parts::allOrNothing)
    headers.push_back(ifStillTheSame(arrival_.kept->validator));
  meaning_ = {AnswerMeaning::none};
  isLeft_ = false;
  takenSince_ = 0;
  byteAt_ = HostNanoseconds();
  const AnswerEnd end = requests_->ask(known_.url, known_.start, partEnd_, headers, *this);
  endsHere_ = meaning_.kind != AnswerMeaning::take || isLeft_ ? 0 : takenSince_ > 0 ? 1 : endsHere_ + 1;
  const bool isAll = meaning_.kind == AnswerMeaning::take && end.kind == AnswerEnd::complete;
  if (isAll && known_.size < 0 && place_ >= received()) finish();  // only its end tells the size
  {
    const Lock hold(arrival_.lock);
    arrival_.speed.pause(HostNanoseconds());
  }
  if (error_ != noErr) return {AnswerEnd::failed, error_};
  if (isLeft_) return {AnswerEnd::complete, noErr};
  if (meaning_.kind == AnswerMeaning::refuse) return {AnswerEnd::refused, meaning_.error};
  const bool hasNothingNew = end.kind == AnswerEnd::complete && takenSince_ == 0;
  if (meaning_.kind == AnswerMeaning::askLater || hasNothingNew) return {AnswerEnd::broken, ioErr};
  return end;
}

Wanted Receiver::wanted() const {
  const Lock hold(arrival_.lock);
  return {arrival_.there, arrival_.wanted, soon(), endsHere_};
}

// What an answer was left for. That counts also when the line has become so fast that all before it would come soon.
Wanted Receiver::wantedFirst() const {
  Wanted now = wanted();
  now.soon = 0;
  return now;
}

// Whether this answer ends for another part. A new question takes its time, and several readers may want
// different parts.
bool Receiver::leaves() {
  // The first answer goes on meanwhile, and takes its share of the line.
  if (isBeside_ && takenSince_ > 0) return isLeft_ = true;
  const bool isTried = known_.parts != Parts::promised;
  const Wanted now = wanted();
  // Whoever jumps in a film may ask for its sound there first, and then for the pictures before that lead to this one.
  constexpr int secondsBefore = 8;
  const bool beganTooLate = takenSince_ > 0 && now.place >= 0 && now.place < known_.start &&
                            known_.start - now.place < secondsBefore * now.soon;
  if (isTried && !beganTooLate && takenSince_ < 2 * now.soon) return false;
  if (!isElsewhere(known_, now, place_)) return false;
  if (!isTried) known_.parts = answersBeside() ? Parts::sent : Parts::refused;
  return isLeft_ = known_.parts == Parts::sent;
}

// Whether this answer ends since others are needed first. The rest is asked for later.
bool Receiver::yields() {
  if (known_.parts == Parts::refused || known_.parts == Parts::notPromised || !arrival_.yields())
    return false;
  if (known_.parts == Parts::promised) known_.parts = answersBeside() ? Parts::sent : Parts::refused;
  return isLeft_ = known_.parts == Parts::sent;
}

// Some addresses hold for one question only. So the first answer stays open until another one has come,
// unless the server says nothing as long as it is busy with that.
bool Receiver::answersBeside() {
  Receiver other(arrival_, file_);
  other.known_ = known_;
  other.type_ = type_;
  other.isBeside_ = true;
  other.known_.isCompared = false;
  other.known_.parts = Parts::sent;
  const Next next = nextStep(other.known_, {AnswerEnd::complete, noErr}, wantedFirst());
  other.known_.start = next.start;
  other.partEnd_ = next.end;
  const std::int64_t before = taken();
  other.askFollowing(known_.url);
  isWhole_ = other.isWhole_;
  error_ = other.error_;
  const bool hasSent = taken() > before;
  if (hasSent) known_.url = other.known_.url;
  return hasSent || other.meaning_.kind == AnswerMeaning::none;
}

std::int64_t Receiver::received() const {
  const Lock hold(arrival_.lock);
  return arrival_.received;
}
std::int64_t Receiver::taken() const {
  const Lock hold(arrival_.lock);
  return arrival_.taken;
}
// In bytes.
std::int64_t Receiver::soon() const {
  constexpr std::int64_t least = 65536;
  return std::max(least, arrival_.speed.now(HostNanoseconds()));
}

Wishes Receiver::wishes() const {
  const Lock hold(arrival_.lock);
  return arrival_.wishes;
}
// As long as the client wishes, if it has said so. A program that quits may wait for who reads here.
std::uint64_t Receiver::patience(std::uint64_t usual) const {
  const std::uint32_t wished = wishes().secondsToWait;
  const std::uint64_t longest = wished > 0 ? wished * second : usual;
  return KMIsLibraryLeft() ? std::min(longest, patienceWithNobody) : longest;
}

// The pauses grow while nothing new comes.
bool Receiver::waitToAskAgain(bool somebodyAnswers) {
  const std::uint64_t now = HostNanoseconds();
  const std::uint64_t end = newByteAt_ + patience(somebodyAnswers ? usualPatience : patienceWithNobody);
  if (now >= end) return false;
  pause_ = pause_ == 0 ? firstPause : 2 * pause_;
  if (const std::uint64_t named = std::exchange(namedPause_, 0); named > 0)
    return arrival_.waitUntil(now + std::min(named, usualPatience));
  return arrival_.waitUntil(std::min(now + pause_, end));
}

bool Receiver::begin(const AnswerHead& head) {
  byteAt_ = HostNanoseconds();
  meaning_ = meaningOf(head, known_);
  if (meaning_.kind == AnswerMeaning::askLater)
    namedPause_ = static_cast<std::uint64_t>(head.secondsToWait) * second;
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
  if (known_.isCompared) {
    // Still. What a server makes anew each time is never old, and nobody writes on all the same.
    const Lock hold(arrival_.lock);
    isWhole_ = arrival_.whole && sizeOf(head) == arrival_.received;
    head_ = head;
    return true;
  }
  beginData(head);
  if (known_.size == received()) finish();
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

// The beginning of an answer that has been there already.
bool Receiver::isSameAgain(const char* bytes, std::int64_t count) {
  const std::int64_t known = std::min(count, received() - place_);
  std::string there(static_cast<std::size_t>(known), 0);
  if (file_->read(place_, there.data(), known) != noErr ||
      std::memcmp(there.data(), bytes, there.size()) != 0)
    return false;
  if (place_ + known < received()) return true;
  known_.isCompared = false;
  known_.size = sizeOf(head_);
  if (const std::string validator = validatorOf(head_); !validator.empty()) known_.validator = validator;
  beginData(head_);
  if (known_.size == received()) finish();
  return true;
}

void Receiver::beginData(const AnswerHead& head) {
  if (known_.start == 0 && known_.parts != Parts::allOrNothing) {
    known_.size = sizeOf(head);
    known_.validator = validatorOf(head);
    type_ = head.type;
    const bool promises = head.takesRanges && known_.size >= 0 && !known_.validator.empty();
    known_.parts = promises ? Parts::promised : Parts::notPromised;
  }
  if (known_.size < 0) known_.size = sizeOf(head);
  if (known_.size >= 0) file_->expect(known_.size);
  noteAge(head);
  if (meaning_.start != known_.start) known_.parts = Parts::refused;  // it sends all again
  const Change change(arrival_);
  arrival_.goOn();
  arrival_.size = known_.size;
  arrival_.mimeType = type_;
  arrival_.validator = known_.validator;
  arrival_.source = known_.url;
  arrival_.hasAnswered = true;
  arrival_.localAddress = requests_->localAddress();
}

void Receiver::noteAge(const AnswerHead& head) {
  const std::int64_t age = ageOf(head);
  const bool isNew = age >= 0 && age < secondsOfWriting && known_.parts != Parts::notPromised;
  const Lock hold(arrival_.lock);
  arrival_.writtenUntil =
      isNew ? HostNanoseconds() + static_cast<std::uint64_t>(secondsOfWriting - age) * second : 0;
}

void Receiver::useKept() {
  const KeptData& kept = *arrival_.kept;
  tellEarlierData(kept.validator);
  kept.file->isReplaced = false;
  const Change change(arrival_);
  arrival_.file = kept.file;
  arrival_.add(0, kept.size);
  arrival_.mimeType = kept.mimeType;
  arrival_.validator = kept.validator;
  arrival_.source = kept.source;
  arrival_.whole = arrival_.kept;
  arrival_.end(noErr);
  isWhole_ = true;
}

// With the last bytes. Whoever sees that all is there may ask for it again at once.
void Receiver::finish(std::int64_t start, std::int64_t end) {
  const std::int64_t size = taken() + end - start;
  const auto whole = std::make_shared<const KeptData>(
      KeptData{arrival_.url, known_.url, type_, known_.validator, size, file_});
  bool isWritten = false;
  {
    const Lock hold(arrival_.lock);
    isWritten = arrival_.isWritten();
  }
  if (wishes().isKept && !isWritten) keepDownload(whole);
  tellWhatIsTheSame(size);
  {
    const Change change(arrival_);
    arrival_.add(start, end);
    arrival_.whole = whole;
    arrival_.end(noErr);
  }
  isWhole_ = true;  // not before, since memory may be short
  if (!isWritten) file_->finish(size);
}

bool Receiver::take(const char* bytes, std::size_t size) {
  const auto count = static_cast<std::int64_t>(size);
  if (isWhole_) return true;
  if (known_.isCompared && !isSameAgain(bytes, count)) {
    error_ = ioErr;
    return false;
  }
  byteAt_ = HostNanoseconds();
  Stretches there;
  {
    const Lock hold(arrival_.lock);
    arrival_.speed.take(byteAt_, count);
    there = arrival_.there;
  }
  const std::int64_t first = std::exchange(place_, place_ + count);
  const std::int64_t last = known_.size >= 0 ? std::min(place_, known_.size) : place_;
  // Some servers send again what is there.
  for (std::int64_t start = there.endFrom(first), end = 0; start < last && !isWhole_;
       start = there.endFrom(end)) {
    end = std::min(last, there.nextFrom(start));
    error_ = file_->write(start, bytes + (start - first), end - start);
    if (error_ != noErr) return false;
    compareWithEarlierData(start, bytes + (start - first), end - start);
    newByteAt_ = byteAt_;
    pause_ = 0;
    takenSince_ += end - start;
    if (taken() + end - start == known_.size) {
      finish(start, end);
    } else {
      const Change change(arrival_);
      arrival_.add(start, end);
    }
  }
  if (isWhole_) return true;
  arrival_.waitForReaders();
  return !leaves() && !yields();
}

bool Receiver::isWaiting() {
  if (isWhole_ || !arrival_.isWanted() || leaves()) return false;
  if (isBeside_ && meaning_.kind == AnswerMeaning::none)
    return HostNanoseconds() - byteAt_ < longestSilenceBeside;
  const std::uint64_t longest = patience(usualPatience);
  const bool mayBeDead = received() > 0 && !known_.validator.empty();
  return HostNanoseconds() - byteAt_ < (mayBeDead ? std::min(longestSilence, longest) : longest);
}
