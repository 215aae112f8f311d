/*
 * Gives each reader a Download, a handle on an Arrival that several readers can share. A list of
 * weak pointers finds arrivals by address, number or version; begin joins a fitting one or starts
 * a new one through receiveInTurn. A handle counts as a reader until its destructor calls leave.
 * The searches lock single arrivals while the list is locked, so code that holds an arrival's lock
 * must not take the list's.
 */
#include "download.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "arrival.h"
#include "turns.h"

namespace {

std::int32_t dataOf(const Arrival& arrival) {
  const Lock hold(arrival.lock);
  return arrival.file->number();
}
bool isReplaced(const Arrival& arrival) {
  const Lock hold(arrival.lock);
  return arrival.file->isReplaced;
}
bool hasData(const Arrival& arrival) {
  const Lock hold(arrival.lock);
  // Redirections and the type may be known while the transfer has failed; such an arrival does not
  // count here.
  return arrival.hasAnswered && arrival.error == noErr;
}

std::string validatorOf(const Arrival& arrival) {
  const Lock hold(arrival.lock);
  return arrival.validator;
}

// Another server may have what others read there, and who opens a film is not refused what others are. Importers and
// the like do not know the rules, and take part in what the library has begun.
bool isAt(const std::string& url, const Wishes& wishes, const Arrival& arrival) {
  // A request that must stay on its site does not share an arrival that need not. The other way
  // round it may, unless it asks for new data.
  const bool sharesRules = arrival.staysOnSite == wishes.staysOnSite;
  return arrival.url == url && (sharesRules || (arrival.staysOnSite && !wishes.isNew));
}

struct Downloads {
  // The last one for which this is so.
  template <typename Condition>
  std::shared_ptr<Arrival> find(Condition isSo) REQUIRES(lock) {
    // The list does not keep arrivals alive. Entries of those that are gone are cleared away with
    // each search.
    std::erase_if(all, [](const auto& each) { return each.expired(); });
    // From the back, where begin adds, so the newest match wins.
    for (auto each = all.rbegin(); each != all.rend(); ++each) {
      if (std::shared_ptr<Arrival> found = each->lock(); found && isSo(*found)) return found;
    }
    return nullptr;
  }
  // What comes from the address now, as far as anybody has asked.
  std::shared_ptr<Arrival> findNow(const std::string& url, const Wishes& wishes) REQUIRES(lock) {
    return find([&](const Arrival& each) { return isAt(url, wishes, each) && !isReplaced(each); });
  }
  // The same, but while somebody asks anew it is what was there before.
  std::shared_ptr<Arrival> findKnown(const std::string& url, const Wishes& wishes) REQUIRES(lock) {
    return find(
        [&](const Arrival& each) { return isAt(url, wishes, each) && !isReplaced(each) && hasData(each); });
  }
  std::vector<EarlierData> earlier(const std::string& url) const REQUIRES(lock) {
    std::vector<EarlierData> found;
    for (const auto& each : all) {
      const std::shared_ptr<Arrival> arrival = each.lock();
      if (!arrival || arrival->url != url) continue;
      const Lock hold(arrival->lock);
      const std::int64_t size = arrival->whole ? arrival->whole->size : -1;
      found.push_back({arrival->file, arrival->validator, size});
    }
    return found;
  }

  Mutex lock;
  std::vector<std::weak_ptr<Arrival>> all GUARDED_BY(lock);
};
Downloads& downloads() {
  // Never destroyed, so handles and threads that outlive the end of main can still reach it.
  static auto& made = *new Downloads;
  return made;
}

}  // namespace

OSErr Download::begin(const std::string& url, const Route& route, const Wishes& wishes,
                      std::unique_ptr<Download>* begun) {
  const Lock hold(downloads().lock);
  // Who does not ask for new data prefers an arrival that has some already, even if a newer one
  // still waits for its answer.
  std::shared_ptr<Arrival> found = wishes.isNew ? nullptr : downloads().findKnown(url, wishes);
  if (!found) found = downloads().findNow(url, wishes);
  // Whole data that open films are using is not joined by someone who wants it new. It becomes the
  // `kept` data of a new arrival instead.
  const std::shared_ptr<const KeptData> old = found && wishes.isNew ? found->wholeInUse() : nullptr;
  // join also refuses what is no longer wanted or has an old error; then a new arrival is made
  // below.
  if (found && !old && found->join(wishes.isNew)) {
    found->take(wishes);
    if (wishes.isNew) hurry(*found);
    begun->reset(new Download(std::move(found), wishes.isNew));
    return noErr;
  }
  auto file = std::make_shared<ArrivingFile>();
  const auto arrival = std::make_shared<Arrival>(url, route, wishes, file);
  arrival->kept = old ? old : findKeptDownload(url);
  // This data came from another address than the one asked for, which a request bound to its site
  // must not get.
  if (wishes.staysOnSite && arrival->kept && arrival->kept->source != url) arrival->kept = nullptr;
  // Collected before the new arrival enters the list, so it does not find itself.
  arrival->earlier = downloads().earlier(url);
  arrival->isNeeded = wishes.isNew;
  arrival->join(wishes.isNew);
  // From here the handle owns the place that join has taken. If receiveInTurn fails, its
  // destructor leaves the arrival, and `begun` stays as it was.
  std::unique_ptr<Download> download(new Download(arrival, wishes.isNew));
  downloads().all.push_back(arrival);
  if (const OSErr error = receiveInTurn(arrival, std::move(file))) return error;
  *begun = std::move(download);
  return noErr;
}

std::unique_ptr<Download> Download::join(const std::string& url, const Wishes& wishes) {
  const Lock hold(downloads().lock);
  std::shared_ptr<Arrival> found = downloads().findKnown(url, wishes);
  const bool isThere = found && found->join(false);
  return std::unique_ptr<Download>(isThere ? new Download(std::move(found), false) : nullptr);
}
std::unique_ptr<Download> Download::join(std::int32_t data) {
  const Lock hold(downloads().lock);
  // A number stands for certain bytes, so a replaced or old arrival will do, as long as it has not
  // stopped without an end.
  return joinAlways(downloads().find([=](const Arrival& each) { return dataOf(each) == data; }));
}
std::unique_ptr<Download> Download::join(const std::string& url, const Wishes& wishes,
                                         const std::string& version) {
  const Lock hold(downloads().lock);
  return joinAlways(downloads().find([&](const Arrival& each) {
    return isAt(url, wishes, each) && hasData(each) && validatorOf(each) == version;
  }));
}
std::unique_ptr<Download> Download::joinAlways(std::shared_ptr<Arrival> found) {
  const bool isThere = found && found->joinAlways();
  return std::unique_ptr<Download>(isThere ? new Download(std::move(found), false) : nullptr);
}

Download::~Download() { arrival_->leave(opensFilm_); }
void Download::take(const Wishes& wishes) const { arrival_->take(wishes); }
void Download::filmIsOpen() {
  // Only the first call counts. The destructor passes the same flag to leave, so an opening is
  // taken off once, whether the film was opened or given up.
  if (opensFilm_.exchange(false)) arrival_->filmIsOpen();
}

Download::Progress Download::progress() const {
  Arrival& now = *arrival_;
  // In a child made by fork this wakes the thread that waits in waitUntilUsed.
  now.use();
  const Lock hold(now.lock);
  return {now.received, now.size,      now.hasAnswered,
          now.hasEnded, now.error,     now.mimeType,
          now.source,   now.validator, now.speed.now(HostNanoseconds())};
}

std::int32_t Download::data() const { return dataOf(*arrival_); }
// This is more than a question: if the data has ended but may still be written, it has the server
// asked for more.
bool Download::mayGrow() const { return arrival_->askForMore(); }
bool Download::isReplaced() const { return ::isReplaced(*arrival_); }

Download::Measurement Download::measure() const {
  const std::uint64_t time = HostNanoseconds();
  const Lock hold(arrival_->lock);
  // The speed counts from the first bytes, the second time from the making of the arrival, so it
  // includes the wait for an answer.
  return {arrival_->speed.sinceFirst(time), time - arrival_->begunAt, arrival_->localAddress,
          arrival_->hasEnded};
}

void Download::waitFor(Event event) const {
  Arrival& now = *arrival_;
  now.use();
  // Counted before hurry is called, so the arrival is already needed by then, and it stays so
  // until this returns.
  const Counted waiting(now.waiting);
  hurry(now);
  Lock hold(now.lock);
  const auto isKnown = [&] {
    now.lock.isHeld();
    // An answer followed by an error is good only if bytes came with it. Otherwise the loop goes
    // on if the server is asked again, and ends if not. The caller gets no result and has to look
    // at progress.
    return event == answer ? now.hasAnswered && (now.error == noErr || now.received > 0) : now.size >= 0;
  };
  while (!isKnown() && !(now.hasEnded && !now.isAskedAgain(Arrival::waits))) now.changed.wait(hold.toWait());
}

OSErr Download::has(std::int64_t offset, std::int64_t count) const {
  arrival_->use();
  Lock hold(arrival_->lock);
  const OSErr error = arrival_->whetherHere(offset, count, Arrival::looks);
  hold.unlock();
  // Nobody waits here, so `waiting` is not raised, but the download is still hurried for the next
  // try.
  if (error == dataStillArriving) hurry(*arrival_);
  return error;
}
bool Download::isAskedAgain() const {
  const Lock hold(arrival_->lock);
  return arrival_->isAskedAgain(Arrival::looks);
}

std::int64_t Download::endFrom(std::int64_t offset) const {
  const Lock hold(arrival_->lock);
  return arrival_->there.endFrom(offset);
}

OSErr Download::read(std::int64_t offset, void* bytes, std::int64_t count) const {
  arrival_->use();
  Lock hold(arrival_->lock);
  OSErr error = arrival_->whetherHere(offset, count, Arrival::waits);
  if (error == dataStillArriving) {
    hold.unlock();
    const Counted waiting(arrival_->waiting);
    hurry(*arrival_);
    hold.lock();
    // Asked again before the first wait, since the bytes may have come while the lock was free;
    // their notification would have been missed.
    while ((error = arrival_->whetherHere(offset, count, Arrival::waits)) == dataStillArriving)
      arrival_->changed.wait(hold.toWait());
  }
  if (error != noErr) return error;
  // The pointer is taken under the lock and the bytes are read without it. So a slow read does not
  // hold up the receiving thread, and the file stays alive even if the arrival goes on with
  // another.
  const std::shared_ptr<const ArrivingFile> file = arrival_->file;
  hold.unlock();
  return file->read(offset, bytes, count);
}
