/*
 * Keeps the state that one receiving thread and its readers share, and decides until when the
 * download is wanted. Readers enter through join or joinAlways and go through leave; whetherHere
 * answers their requests and notes in `wanted` what they miss. wantedUntil turns readers, errors
 * and times into one deadline, and isWanted compares the clock with it. Changes among the readers
 * signal readersChanged_, which ends the sleep in waitUntil, waitForQuestion and the other waits
 * before their time.
 */
#include "arrival.h"

#include <algorithm>
#include <new>
#include <utility>

namespace {
constexpr std::uint64_t lifeWithoutReaders = 5 * second;

// When something came, in any download, for which somebody waits.
constinit std::atomic<std::uint64_t> neededAt = 0;
// For a while, so that others do not come and go.
bool isAnyNeeded() {
  const std::uint64_t now = HostNanoseconds();
  // Another thread may have stored a time later than `now`; min makes the difference 0 then, where
  // unsigned subtraction would wrap to a huge age.
  return now - std::min(neededAt.load(), now) < second;
}
constexpr int few = 3;
}  // namespace

void Arrival::end(OSErr result, bool canGoOn) {
  error = result;
  hasEnded = hasAnswered = true;
  canGoOn_ = canGoOn;
  isAskedAgain_ = false;
  toldAt_ = 0;
  // From here on whetherHere answers eofErr for whatever lies behind these bytes.
  if (error == noErr) size = received;
  endedAt_ = HostNanoseconds();
  if (readers_ > 0) heardAt_ = endedAt_;
}

void Arrival::goOn() {
  if (!hasEnded) return;
  error = noErr;
  whole.reset();
  // What has come stays in `there` and `received`; only the end and its error are taken back.
  hasEnded = canGoOn_ = isAskedAgain_ = false;
  heardAt_ = 0;
}

void Arrival::add(std::int64_t start, std::int64_t end) {
  there.add(start, end);
  // With 0 to 100 and 200 to 300 there, `received` is 100 while `taken` is 200.
  received = there.endFrom(0);
  taken += end - start;
}

OSErr Arrival::whetherHere(std::int64_t offset, std::int64_t count, Reader reader) {
  const std::int64_t end = offset + count, known = there.endFrom(offset);
  // Comes before the look at errors, so what has arrived stays readable after a failure.
  if (known >= end) return noErr;
  if (error != noErr) return isAskedAgain(reader) ? dataStillArriving : error;
  if (hasEnded || (size >= 0 && end > size)) return eofErr;
  if (!file->hasRoomFor(end - received)) return dskFulErr;
  // Of what several readers want in one place the first comes first.
  constexpr std::int64_t nearby = 1 << 18;
  // If nothing has come at 1000 yet and another reader misses 200000, `wanted` stays 1000, since
  // 199000 is less than 262144. Once bytes lie at 1000, the next miss replaces it.
  const bool isNearer =
      wanted >= 0 && wanted < known && known - wanted < nearby && there.endFrom(wanted) == wanted;
  if (!isNearer) wanted = known;
  return dataStillArriving;
}

bool Arrival::isAskedAgain(Reader reader) {
  if (!canGoOn_ || isOver_ || isAskedAgain_) return isAskedAgain_;
  const std::uint64_t now = HostNanoseconds();
  // For one who waits the pause runs from the end of the transfer, for one who looks from the
  // first time it was told. After a transferFailed told at 10 s, a look at 13 s has the server
  // asked again.
  if (toldAt_ == 0) toldAt_ = reader == waits ? endedAt_ : now;
  // A server that has refused the rest may do so for good, and sends much each time.
  const std::uint64_t pause = reader == waits ? 1 : error == transferFailed ? 3 : 60;
  if (now < toldAt_ + pause * second) return false;
  isAskedAgain_ = true;
  readersChanged_.signal();
  return true;
}

bool Arrival::askForMore() {
  {
    const Lock hold(lock);
    if (error != noErr || !isWritten()) return false;
    seeksMore_ = hasEnded;
  }
  readersChanged_.signal();
  return true;
}

void Arrival::take(const Wishes& reader) {
  const Lock hold(lock);
  if (reader.secondsToWait > 0) wishes.secondsToWait = reader.secondsToWait;
  // One reader who does not want it kept decides for all; nothing here sets it back to true.
  if (!reader.isKept) wishes.isKept = false;
}

std::uint64_t Arrival::errorIsFreshUntil() const {
  return heardAt_ > 0 ? heardAt_ + second : endedAt_ + lifeWithoutReaders;
}
std::uint64_t Arrival::wantedUntil() const {
  if (isOver_) return 0;
  // Readers alone do not keep a failed download that cannot go on: it stays only as long as its
  // error is fresh.
  if (error != noErr && (readers_ == 0 || !canGoOn_)) return errorIsFreshUntil();
  if (readers_ > 0) return UINT64_MAX;
  return livesOn_ ? (hasEnded ? endedAt_ : leftAt_) + lifeWithoutReaders : 0;
}

bool Arrival::isWanted() {
  const Lock hold(lock);
  // This is final: once isOver_ is set, wantedUntil gives 0 and no later call can clear it.
  isOver_ = HostNanoseconds() >= wantedUntil();
  return !isOver_;
}

bool Arrival::join(bool opensFilm) {
  {
    const Lock hold(lock);
    // A new arrival has no reader and has never been left, so wantedUntil gives 0. Without this
    // exception its first reader would be turned away.
    const bool isFirst = readers_ == 0 && leftAt_ == 0;
    const std::uint64_t now = HostNanoseconds();
    if (!isFirst && now >= wantedUntil()) return false;
    if (error != noErr && now >= errorIsFreshUntil()) return false;
    ++readers_;
    openings_ += opensFilm;
  }
  readersChanged_.signal();
  return true;
}

bool Arrival::joinAlways() {
  {
    const Lock hold(lock);
    if (isOver_ && !hasEnded) return false;
    ++readers_;
  }
  readersChanged_.signal();
  return true;
}

std::shared_ptr<const KeptData> Arrival::wholeInUse() const {
  const Lock hold(lock);
  return readers_ > 0 && openings_ == 0 && !isWritten() ? whole : nullptr;
}

void Arrival::filmIsOpen() {
  const Lock hold(lock);
  --openings_;
}

void Arrival::leave(bool opensFilm) {
  {
    const Lock hold(lock);
    openings_ -= opensFilm;
    // The error came while nobody read, so the second for which it is remembered starts now.
    if (error != noErr && heardAt_ == 0) heardAt_ = HostNanoseconds();
    if (--readers_ > 0) return;
    leftAt_ = HostNanoseconds();
    takenWhenLeft_ = taken;
    if (!hasEnded) livesOn_ = true;
  }
  readersChanged_.signal();
}

bool Arrival::waitUntil(std::uint64_t time) {
  while (isWanted()) {
    if (HostNanoseconds() >= time) return true;
    std::uint64_t end = 0;
    {
      const Lock hold(lock);
      end = wantedUntil();
    }
    // The deadline can come before `time`, and a signal can move it, so each round works it out
    // again.
    readersChanged_.waitUntil(std::min(time, end));
  }
  return false;
}

void Arrival::waitForReaders() {
  constexpr std::int64_t most = 128 << 20;
  const auto isTooMuch = [&] {
    const Lock hold(lock);
    return readers_ == 0 && taken - takenWhenLeft_ > most;
  };
  while (isWanted() && isTooMuch()) readersChanged_.waitUntil(HostNanoseconds() + second);
}

bool Arrival::isNeededNow() const {
  const std::uint64_t now = HostNanoseconds();
  const bool isNeeded = waiting > 0 || now - std::min(missedAt.load(), now) < second;
  if (isNeeded) neededAt = now;
  return isNeeded;
}
bool Arrival::yields() const { return !isNeededNow() && unfinished > few && (coming > few || isAnyNeeded()); }
void Arrival::letOthersPass() {
  // The caller must be counted in `coming`. It gives up its place here and has one again on either
  // way out: by the exchange, which lets no more than `few` in, or by the increment below when it
  // is needed or no longer wanted.
  for (--coming; !isNeededNow() && isWanted(); waitUntil(HostNanoseconds() + second / 5)) {
    int others = coming;
    if (others < few && !isAnyNeeded() && coming.compare_exchange_strong(others, others + 1)) return;
  }
  ++coming;
}

void Arrival::waitUntilUsed() {
  while (isLeftAlone && isWanted()) {
    std::uint64_t end = 0;
    {
      const Lock hold(lock);
      end = wantedUntil();
    }
    readersChanged_.waitUntil(end);
  }
}

bool Arrival::waitForQuestion() {
  for (;;) {
    std::uint64_t end = 0;
    {
      const Lock hold(lock);
      const bool mayFollow = error == noErr && isWritten();
      if (isAskedAgain_ || (!canGoOn_ && !mayFollow)) return isAskedAgain_;
      if (std::exchange(seeksMore_, false)) return true;
      end = wantedUntil();
      // Decided under the same lock as the test for questions, so join cannot add a reader in
      // between who would then wait in vain.
      isOver_ = HostNanoseconds() >= end;
      if (isOver_) return false;
      if (mayFollow) end = std::min(end, writtenUntil);
    }
    readersChanged_.waitUntil(end);
  }
}

void Arrival::linger() {
  // After an error this stays, and waitUntil returns only when isWanted turns false.
  std::uint64_t end = UINT64_MAX;
  {
    const Lock hold(lock);
    // Its readers hold what is whole.
    if (error == noErr) end = livesOn_ ? endedAt_ + lifeWithoutReaders : 0;
  }
  if (end > 0) waitUntil(end);
}

void Arrival::renew() {
  // After fork only the calling thread exists in the child. A lock that another thread held would
  // never be released, so both are built anew in place, without destroying the old ones.
  new (&lock) Mutex;
  new (&changed) std::condition_variable;
  readersChanged_.renew();
  unfinished = coming = 0;  // their threads count themselves again
  isCutOff = isLeftAlone = true;
}
