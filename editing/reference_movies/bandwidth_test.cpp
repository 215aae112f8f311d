// Measuring the connection with the first movie that is opened, and going on with a better one.
#include <algorithm>
#include <map>
#include <memory>
#include <string>
#include <utility>

#include "editing/editing.h"
#include "editing/reference_movies/choices.h"
#include "foundation/data_handlers.h"
#include "foundation/idle_manager.h"
#include "host/clock.h"
#include "host/fixed.h"
#include "host/handle_contents.h"
#include "host/lasting.h"
#include "host/mutex.h"
#include "host/text.h"
#include "kinemo/bandwidth_cache.h"
#include "kinemo/bandwidth_tests.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/media_kinds.h"
#include "kinemo/error_numbers.h"
#include "kinemo/opening.h"
#include "kinemo/stored_movies.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/valid.h"

// Lives from KMBandwidthTestPreMovieCreate on, hung on a movie, and may move to the opened one
// later. Handlers hold the address of its parameters, and these the address of the test: it must
// not move in memory, and has to be taken from them before it goes.
struct BandwidthTest {
  ~BandwidthTest();

  // Addresses of the choices are resolved against this one.
  Owned<MRURLRef> base;
  // Disposed of with the test, so it must be NULL again where the caller keeps it.
  MovieChoiceList list = nullptr;
  BandwidthTestParameters parameters{};
  ComponentInstance dataHandler = nullptr;  // that loads, or
  ComponentInstance streamHandler = nullptr;
  KMIdleManager idleManager = nullptr;
  OwnedHandle chosen;  // a better movie than the one that is loaded
  // Also set when nothing could be measured, so that nobody waits on.
  bool isOver = false;
};

namespace {

// The first choice for a speed, as a 'url ' reference.
OSErr chooseFor(BandwidthTest& test, std::uint32_t speed, OwnedHandle* dataRef, Owned<MRURLRef>* url) {
  OwnedContainer sorted;
  // The list is sorted anew for this speed, which puts the fitting movie first. A list without any
  // gives noConductor.
  OSErr error = kmSortReferenceMoviesWithSpeed(test.list, speed, sorted.out());
  const KMAtom first = error == noErr ? KMFindChildByIndex_priv(sorted, rootAtom, 'rdrf', 1, nullptr) : 0;
  if (!first) return error == noErr ? noConductor : error;
  MovieChoice choice;
  choice.dataRef.reset(QRMemNewHandle(0));
  if (!choice.dataRef) return memFullErr;
  error = KMCopyAtomDataToHandle_priv(sorted, first, choice.dataRef);
  if (error != noErr) return error;
  *url = urlOf(choice, test.base);
  return *url ? kmMRURLToHandle(*url, dataRef->out()) : OSErr{memFullErr};
}

// The speed is kept by host and by the local address, as another connection may be faster or
// slower. It is stored in hundreds: 200000 becomes 2000. Without a local address nothing is kept.
void remember(std::uint32_t localAddress, MRURLRef url, std::uint32_t speed) {
  if (!localAddress) return;
  std::string dotted;
  for (int shift = 24; shift >= 0; shift -= 8) {
    dotted += std::to_string(localAddress >> shift & 0xFF) + (shift ? "." : "");
  }
  KMSBandwidthCacheUpdate(hostOf(url).c_str(), dotted.c_str(), static_cast<std::int32_t>(speed / 100));
}

// Called by the handler with what it measured. A stream is sent to the better address at once; for
// a download the choice is only noted in `chosen`, and testDownload makes the change.
OSErr kmBandwidthTestNotification(const BandwidthTestResult* result, Word refCon) {
  if (!result || !refCon) return paramErr;
  BandwidthTest& test = *refCon.to<BandwidthTest*>();
  test.isOver = true;
  if (result->received == 0 && !test.streamHandler) return noErr;  // nothing came that could be measured
  // Ten bits for a byte: some are lost on the way.
  const double bits = 8.0 * result->received;
  // 500000 bytes in an `elapsed` of 2000 are 4000000 bits, which gives 2000 * 1000 / 10 = 200000
  // bytes a second. An elapsed time of 0 counts as a speed of 0 and is not divided by.
  const double speed = result->elapsed ? bits / static_cast<double>(result->elapsed) * 1000 / 10 : 0;
  // The limit keeps the conversion defined, as a larger double might not fit.
  const auto bytes = static_cast<std::uint32_t>(std::min(speed, 2147483647.0));
  OwnedHandle dataRef;
  Owned<MRURLRef> url;
  if (const OSErr error = chooseFor(test, bytes, &dataRef, &url)) return error;
  if (test.streamHandler) {
    KMSMediaSetInfo(test.streamHandler, 'url ', Handle{dataRef});
  } else if (test.dataHandler) {
    bool isSame = false;
    // If the best choice is the one being loaded, or they cannot be compared, `chosen` stays empty
    // and the loading goes on.
    if (DataHCompareDataRef(test.dataHandler, Handle{dataRef}, &isSame) == noErr && !isSame) {
      test.chosen.reset(dataRef.release());
    }
  }
  remember(result->localAddress, url, bytes);
  // One result is enough: the handlers give the parameters back.
  if (test.streamHandler) KMSMediaSetInfo(test.streamHandler, 'bwti', nullptr);
  if (test.dataHandler) DataHSetInfo(test.dataHandler, 'bwti', nullptr);
  return noErr;
}

// Only between movies for different connections there is something to choose.
bool hasDifferentRates(const MovieChoices& choices) {
  // A rate of 0 says nothing and is passed over: 300, 0, 300 leave no choice, 300, 0, 500 do.
  std::uint32_t first = 0;
  for (const MovieChoice& choice : choices.all) {
    if (choice.dataRate == 0) continue;
    if (first && choice.dataRate != first) return true;
    first = choice.dataRate;
  }
  return false;
}

// Over HTTP a test is left out when the speed is prescribed or the file is cached, since loading
// it would then tell nothing of the connection. Over RTSP it is left out when a speed for the host
// is known already. Other schemes have none.
bool isWorthATest(MRURLRef url) {
  if (isHttp(url)) return !forcedSpeed() && !kmIsUrlHttpCached(url);
  std::int32_t known = 0;
  return schemeOf(url) == "rtsp" &&
         (KMSBandwidthCacheLookup(hostOf(url).c_str(), &known) != noErr || known <= 0);
}

// Two seconds in nanoseconds.
constexpr std::uint64_t longestTest = 2'000'000'000;

// How long a test has lasted: who opens a movie without waiting comes again and again, each time with a new
// one.
std::uint64_t timeSinceFirstTest(const std::string& address) {
  struct Begun {
    Mutex mutex;
    std::map<std::string, std::uint64_t> tests GUARDED_BY(mutex);
  };
  // Shared by all tests and threads, hence the lock.
  static Lasting<Begun> begun;
  const Lock lock(begun->mutex);
  const std::uint64_t now = HostNanoseconds();
  // Entries older than ten seconds go, so that a movie that is opened again later has its full
  // time for a test.
  std::erase_if(begun->tests, [&](const auto& each) { return now - each.second > 5 * longestTest; });
  // try_emplace leaves an entry that is there alone: the first call gives 0, one half a second
  // later 500000000.
  return now - begun->tests.try_emplace(address, now).first->second;
}

// Gives the handler time to find out. dataStillArriving: the caller does not wait, and may ask again.
OSErr awaitResult(BandwidthTest& test, Handle dataRef, bool waits) {
  // The handler gets time at least once, also for callers that do not wait. Running out of time is
  // no error: the movie that was asked for is then used.
  const std::uint64_t begin = HostNanoseconds();
  DataHTask(test.dataHandler);
  if (!waits) {
    const std::string address(bytesIn(dataRef));
    // On dataStillArriving this test is thrown away, and the next attempt makes another. The time
    // is therefore counted by address and not in the test, or it would begin again with each
    // attempt.
    return test.isOver || timeSinceFirstTest(address) >= longestTest ? OSErr{noErr} : dataStillArriving;
  }
  while (!test.isOver && HostNanoseconds() - begin < longestTest) {
    SleepMicroseconds(10'000);
    DataHTask(test.dataHandler);
  }
  return noErr;
}

OSErr testDownload(BandwidthTest& test, Movie movie, Handle* dataRef, bool waits) {
  OSErr error = OpenADataHandler2_priv(*dataRef, 'url ', nullptr, 0, nullptr, (*movie)->securityPolicy,
                                       dataRefCanRead, &test.dataHandler);
  if (error != noErr) return error;
  // The parameters point back to the test, and the result may arrive as soon as the handler is
  // given time.
  error = static_cast<OSErr>(DataHSetInfo(test.dataHandler, 'bwti', &test.parameters));
  if (error == noErr) error = awaitResult(test, *dataRef, waits);
  if (error != noErr) return error;
  if (test.chosen) {
    // Set to NULL in the same step, so that the destructor does not close it again. The reference
    // is exchanged in place: the caller's old handle is gone and the new one is the caller's.
    CloseComponent(std::exchange(test.dataHandler, nullptr));
    QRMemDisposeHandle(*dataRef);
    *dataRef = test.chosen.release();
  } else {
    // No change of movie, so the handler stays open with the test, which keeps the idle manager
    // for it.
    test.idleManager = KMIdleManagerOpen_priv();
    DataHSetIdleManager(test.dataHandler, test.idleManager);
  }
  return noErr;
}

}  // namespace

// The data handler must let go of the parameters and the idle manager before either disappears.
// The stream's handler belongs to its media and is not closed here; it may be gone already, hence
// the question whether it is open.
BandwidthTest::~BandwidthTest() {
  if (dataHandler) {
    DataHSetInfo(dataHandler, 'bwti', nullptr);
    DataHSetIdleManager(dataHandler, nullptr);
    CloseComponent(dataHandler);
  }
  if (isOpenInstance(streamHandler)) KMSMediaSetInfo(streamHandler, 'bwti', nullptr);
  if (idleManager) KMIdleManagerClose_priv(idleManager);
  kmDisposeMovieChoiceList(list);
}
void KMBandwidthTestDispose(BandwidthTest* test) { delete test; }

// noConductor means that there is nothing to test. The list passes to the test on success only;
// after any error it is still the caller's.
OSErr KMBandwidthTestPreMovieCreate(const PublicMovieReadState* source, Movie movie, MovieChoiceList list,
                                    Handle* dataRef) {
  if (!isValid(movie) || !list || !dataRef || !*dataRef) return paramErr;
  if (!kmUseAutoBandwidth() || !hasDifferentRates(*list)) return noConductor;
  const Owned<MRURLRef> url =
      urlFrom(**dataRef, static_cast<std::size_t>(QRMemGetHandleSize(*dataRef)), nullptr);
  if (!url || !isWorthATest(url)) return noConductor;
  // A test left from an earlier attempt ends here, before the new one can begin.
  if (BandwidthTest* const previous = std::exchange((*movie)->info.bandwidthTest, nullptr)) {
    KMBandwidthTestDispose(previous);
  }
  auto test = std::make_unique<BandwidthTest>();
  test->base = kmGetReferenceBaseURL(source);
  test->list = list;
  test->parameters = {kmBandwidthTestNotification, test.get(), {0, 2000, 2, 4096, 0, 400, fixedOne, 0, 1}};
  // Without a source nobody has said that the opening may be put off, so it waits.
  const bool waits = !source || !(source->flags & newMovieAsyncOK);
  // For a stream nothing is measured yet: that needs the media handler of the opened movie, which
  // KMBandwidthTestPostMovieCreate finds.
  if (const OSErr error = isHttp(url) ? testDownload(*test, movie, dataRef, waits) : OSErr{noErr}) {
    test->list = nullptr;  // stays the caller's
    return error;
  }
  (*movie)->info.bandwidthTest = test.release();
  return noErr;
}

OSErr KMBandwidthTestPostMovieCreate(Movie movie, Movie opened) {
  if (!isValid(movie) || !isValid(opened) || !(*movie)->info.bandwidthTest) return paramErr;
  if (!kmUseAutoBandwidth()) return noErr;
  Track stream = GetMovieIndTrackType_priv(opened, 1, 'strm', matchesMediaType);
  // Without a stream the test stays with the first movie, as a download has its own handler in it.
  if (!stream) return noErr;
  // The test goes to the movie whose stream it watches. A test that this one had is disposed of.
  BandwidthTest* const test = std::exchange((*movie)->info.bandwidthTest, nullptr);
  if (BandwidthTest* const previous = std::exchange((*opened)->info.bandwidthTest, test)) {
    KMBandwidthTestDispose(previous);
  }
  test->streamHandler = (*(*stream)->media)->handler;
  return static_cast<OSErr>(KMSMediaSetInfo(test->streamHandler, 'bwti', &test->parameters));
}
