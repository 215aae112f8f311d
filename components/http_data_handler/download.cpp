#include "download.h"

#include <map>
#include <utility>

#include "arrival.h"
#include "host/system.h"
#include "receiver.h"

namespace {

struct Downloads {
  std::mutex lock;
  std::map<std::string, std::weak_ptr<Arrival>> byAddress;
};
Downloads& downloads() {
  static auto& all = *new Downloads;
  return all;
}

struct Work {
  std::shared_ptr<Arrival> arrival;
  std::shared_ptr<ArrivingFile> file;
};

void receive(Word parameter) {
  const std::unique_ptr<Work> work(parameter.to<Work*>());
  Arrival& arrival = *work->arrival;
  if (!arrival.hasEnded) {
    const OSErr error = withoutExceptions(
        [&] { return arrival.isWanted() ? Receiver(arrival, work->file).run() : OSErr{ioErr}; });
    if (error != noErr) arrival.change([&] { arrival.end(error); });
  }
  work->file.reset();
  arrival.linger();
}

}  // namespace

OSErr Download::begin(const std::string& url, const Route& route, const Wishes& wishes,
                      std::unique_ptr<Download>* begun) {
  const std::lock_guard hold(downloads().lock);
  std::erase_if(downloads().byAddress, [](const auto& each) { return each.second.expired(); });
  std::weak_ptr<Arrival>& known = downloads().byAddress[url];
  if (std::shared_ptr<Arrival> found = known.lock(); found && found->join()) {
    found->take(wishes);
    begun->reset(new Download(std::move(found)));
    return noErr;
  }
  auto work = std::make_unique<Work>();
  if (const OSErr error = ArrivingFile::make(&work->file); error != noErr) return error;
  const auto arrival = work->arrival = std::make_shared<Arrival>();
  arrival->url = url;
  arrival->route = route;
  arrival->kept = findKeptDownload(url);
  arrival->file = work->file;
  arrival->wishes = wishes;
  arrival->join();
  std::unique_ptr<Download> download(new Download(arrival));
  const auto renew = [](Word parameter) { parameter.to<Work*>()->arrival->renew(); };
  if (StartServiceThread(receive, work.get(), renew) != noErr) return memFullErr;
  work.release();
  known = arrival;
  *begun = std::move(download);
  return noErr;
}

Download::~Download() { arrival_->leave(); }
void Download::take(const Wishes& wishes) const { arrival_->take(wishes); }

Download::Progress Download::progress() const {
  const Arrival& now = *arrival_;
  const std::lock_guard hold(now.lock);
  return {now.received, now.size,     now.hasAnswered, now.hasEnded,
          now.error,    now.mimeType, now.source,      now.speed.now(HostNanoseconds())};
}

Download::Measurement Download::measure() const {
  const std::uint64_t time = HostNanoseconds();
  const std::lock_guard hold(arrival_->lock);
  return {arrival_->speed.sinceFirst(time), time - arrival_->begunAt, arrival_->localAddress,
          arrival_->hasEnded};
}

void Download::waitFor(Event event) const {
  std::unique_lock hold(arrival_->lock);
  arrival_->changed.wait(hold, [&] {
    return arrival_->hasEnded || (event == answer ? arrival_->hasAnswered : arrival_->size >= 0);
  });
}

OSErr Download::has(std::int64_t offset, std::int64_t count) const {
  const std::lock_guard hold(arrival_->lock);
  return arrival_->whetherHere(offset, count);
}

std::int64_t Download::endFrom(std::int64_t offset) const {
  const std::lock_guard hold(arrival_->lock);
  return arrival_->there.endFrom(offset);
}

OSErr Download::read(std::int64_t offset, void* bytes, std::int64_t count) const {
  std::shared_ptr<const ArrivingFile> file;
  {
    std::unique_lock hold(arrival_->lock);
    OSErr error = noErr;
    arrival_->changed.wait(
        hold, [&] { return (error = arrival_->whetherHere(offset, count)) != dataStillArriving; });
    if (error != noErr) return error;
    file = arrival_->file;
  }
  return file->read(offset, bytes, count);
}
