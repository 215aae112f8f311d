/*
 * Presents the host's graphics devices as displays with numbers, modes, captures and change
 * callbacks. A display's number is made from its device's reference, and deviceOf searches the
 * device list to get back from one to the other. Modes go out as dictionaries that dictionaryOf
 * makes once and keeps. A mode change runs through switchTo, which tells the watchers through
 * tellOfNewMode. Capturing remembers the mode a display had, and the last release switches back to
 * it; captures() is used under capturesMutex, which must be free while watchers are called.
 */
#include "host/plavo/displays.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <tuple>
#include <utility>
#include <vector>

#include "host/errors.h"
#include "host/ferrow/windows/desktop.h"
#include "host/grevel/mapping.h"
#include "host/grevel/screen_use.h"
#include "host/grevel/screens.h"
#include "host/grevel/simulatedscreen.h"
#include "host/lasting.h"
#include "host/mirel/array.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/mutex.h"

namespace {

// Two modes are the same when all three numbers agree; the search in dictionaryOf and the test for
// an exact match rest on this.
struct Mode {
  std::int32_t width, height, depth;
  constexpr bool operator==(const Mode&) const = default;
};
constexpr double refreshRate = 60;

constexpr Mode simulatedModes[] = {{640, 480, 32},  {640, 480, 16},   {640, 480, 8},    {800, 600, 32},
                                   {800, 600, 16},  {1024, 768, 32},  {1024, 768, 16},  {1024, 768, 8},
                                   {1280, 720, 32}, {1280, 1024, 32}, {1600, 1200, 32}, {1920, 1080, 32},
                                   {1920, 1080, 16}};

// Empty: it is a simulated one.
Rect realDisplay() { return isOnDesktop() ? desktopDisplays().front() : Rect{}; }

// A real display has its own size, and enlarges the smaller ones.
std::vector<Mode> offeredModes(const Rect& whole) {
  std::vector<Mode> modes(std::begin(simulatedModes), std::end(simulatedModes));
  if (EmptyRect(&whole)) return modes;
  const int width = widthOf(whole), height = heightOf(whole);
  // Sizes that reach the display's own width or height go, its own size among them, so the line
  // below adds that without a double. A display of 1280 by 1024 ends up with 640x480, 800x600,
  // 1024x768 and 1280x1024, all at depth 32.
  std::erase_if(modes, [&](const Mode& mode) { return mode.width >= width || mode.height >= height; });
  modes.push_back({width, height, 32});
  std::erase_if(modes, [](const Mode& mode) { return mode.depth != 32; });
  return modes;
}

constexpr PVDirectDisplayID firstDisplay = 0x100;

// A device with reference 2 is display 0x102. The list is walked anew on each call, and a number
// that fits no device gives nullptr.
GDHandle deviceOf(PVDirectDisplayID display) {
  for (GDHandle each = GetDeviceList(); each; each = GetNextDevice(each)) {
    if (firstDisplay + static_cast<PVDirectDisplayID>((**each).reference) == display) return each;
  }
  return nullptr;
}

Mode modeOf(GDHandle device) {
  const Rect& rect = (**device).rect;
  return {rect.right - rect.left, rect.bottom - rect.top, (**(**device).pixMap).pixelSize};
}

Owned<MRDictionaryRef> newDictionary(const Mode& mode, std::int32_t number) {
  const Owned<MRMutableDictionaryRef> entries(
      MRDictionaryCreateMutable(nullptr, 5, &kMRObjectElements, &kMRObjectElements));
  const auto add = [&](MRStringRef key, MRNumberKind kind, const void* value) {
    const Owned<MRNumberRef> object(MRNumberCreate(nullptr, kind, value));
    if (entries && object) MRDictionarySetValue(entries, key, object);
    // Looks the value up again to learn whether it was stored, and turns a failure into an
    // exception, so no dictionary with a key missing gets out. Callers stand inside
    // withoutExceptions.
    if (!entries || !MRDictionaryGetValue(entries, key)) throw std::bad_alloc();
  };
  add(MRLiteral("Width"), kMRNumberSInt32, &mode.width);
  add(MRLiteral("Height"), kMRNumberSInt32, &mode.height);
  add(MRLiteral("BitsPerPixel"), kMRNumberSInt32, &mode.depth);
  add(MRLiteral("RefreshRate"), kMRNumberFloat64, &refreshRate);
  add(MRLiteral("Mode"), kMRNumberSInt32, &number);
  return Owned<MRDictionaryRef>::retained(entries);
}

// Every mode that anybody ever asked about, with its dictionary, which is never freed.
struct Known {
  Mode mode;
  Owned<MRDictionaryRef> dictionary;
};
Mutex knownMutex;
// The same mode gives the same dictionary each time. The pointer is borrowed from the list and
// stays good because entries are never taken out.
MRDictionaryRef dictionaryOf(const Mode& mode) {
  static Lasting<std::vector<Known>> all GUARDED_BY(knownMutex);
  const Lock lock(knownMutex);
  const auto found = std::ranges::find(*all, mode, &Known::mode);
  if (found != all->end()) return found->dictionary;
  // "Mode" is numbered by the order of first asking, starting at 1, so it is no position in the
  // list of available modes.
  all->push_back({mode, newDictionary(mode, static_cast<std::int32_t>(all->size() + 1))});
  return all->back().dictionary;
}

// A missing key, like a missing value, reads as 0.
std::int32_t numberIn(MRDictionaryRef dictionary, MRStringRef key) {
  std::int32_t value = 0;
  const auto number = static_cast<MRNumberRef>(MRDictionaryGetValue(dictionary, key));
  if (number) MRNumberGetValue(number, kMRNumberSInt32, &value);
  return value;
}

// Captures of one display nest: before is the mode at the first of them, and count says how many
// releases are still due.
struct Capture {
  int count = 0;
  Mode before{};
};
std::map<PVDirectDisplayID, Capture>& captures() {
  static Lasting<std::map<PVDirectDisplayID, Capture>> all;
  return *all;
}
Mutex capturesMutex;

// A callback is known by function and data together, so one function can be registered with
// different data.
struct Watcher {
  PVDisplayReconfigurationCallback callback;
  void* data;
  constexpr bool operator==(const Watcher&) const = default;
};
std::vector<Watcher>& watchers() {
  static Lasting<std::vector<Watcher>> all;
  return *all;
}

PVDisplayErr switchTo(PVDirectDisplayID display, const Mode& mode) {
  const GDHandle device = deviceOf(display);
  if (!device) return noSuchDisplayErr;
  // Nothing changes, so the watchers aren't called either.
  if (modeOf(device) == mode) return noErr;
  const OSErr error =
      SetScreenMode(device, static_cast<std::int16_t>(mode.width), static_cast<std::int16_t>(mode.height),
                    static_cast<std::int16_t>(mode.depth));
  // Lack of memory keeps its own code because PVDisplayRelease treats it as something to try
  // again; other errors become one refusal.
  if (error != noErr) return error == memFullErr ? PVDisplayErr{error} : PVDisplayErr{displayRefusesErr};
  tellOfNewMode(display);
  return noErr;
}

template <typename Action>
PVDisplayErr forAll(Action action) {
  PVDisplayErr result = noErr;
  // One display's error doesn't stop the others from having their turn; the last error is the one
  // reported.
  for (GDHandle each = GetDeviceList(); each; each = GetNextDevice(each)) {
    const auto display = firstDisplay + static_cast<PVDirectDisplayID>((**each).reference);
    if (const PVDisplayErr error = action(display); error != noErr) result = error;
  }
  return result;
}

}  // namespace

void tellOfNewMode(PVDirectDisplayID display) {
  withoutExceptions([&] {
    // Goes through a copy, since a callback may register or remove watchers and so move the
    // vector's elements. The look into the real list skips one that was removed in the meantime.
    for (const Watcher& watcher : std::vector(watchers())) {
      if (std::ranges::count(watchers(), watcher)) watcher.callback(display, 0, watcher.data);
    }
  });
}

PVDirectDisplayID PVMainDisplayID() {
  lookForDesktop();
  return firstDisplay + static_cast<PVDirectDisplayID>((**mainScreen()).reference);
}

OSErr DMGetDisplayIDByGDevice(GDHandle device, PVDirectDisplayID* display, bool fail) {
  if (!display) return paramErr;
  *display = 0;
  lookForDesktop();
  const bool isScreen = device && *device && (**device).flags & deviceIsScreen;
  // With fail set, a device that is no screen is an error; otherwise the main display stands in
  // for it. A missing device is an error either way.
  if (!isScreen && (fail || !device || !*device)) return displayNotFoundErr;
  *display =
      isScreen ? firstDisplay + static_cast<PVDirectDisplayID>((**device).reference) : PVMainDisplayID();
  return noErr;
}
OSErr DMGetGDeviceByDisplayID(PVDirectDisplayID display, GDHandle* device, bool fail) {
  if (!device) return paramErr;
  *device = deviceOf(display);
  // Without fail an unknown number leads to the main screen, so the caller gets a device to work
  // with.
  if (!*device && !fail) *device = mainScreen();
  return *device ? OSErr{noErr} : displayNotFoundErr;
}

// The array belongs to the cache and is handed out without a new reference. It is made once for
// each size of the real display, with 0 by 0 standing for the simulated one.
MRArrayRef PVDisplayAvailableModes(PVDirectDisplayID display) {
  return withoutExceptions([&]() -> MRArrayRef {
    if (!deviceOf(display)) return nullptr;
    static Mutex mutex;
    const Lock lock(mutex);
    // One for each size that the display has had.
    static Lasting<std::map<std::pair<int, int>, MRArrayRef>> known GUARDED_BY(mutex);
    const Rect whole = realDisplay();
    // A reference into the map, so the new array is stored by the assignment below. If none can be
    // made it stays null, and the next call tries again.
    MRArrayRef& all = (*known)[{widthOf(whole), heightOf(whole)}];
    if (!all) {
      std::vector<const void*> modes;
      for (const Mode& mode : offeredModes(whole)) modes.push_back(dictionaryOf(mode));
      all = MRArrayCreate(nullptr, modes.data(), static_cast<MRIndex>(modes.size()), &kMRObjectElements);
    }
    return all;
  });
}

MRDictionaryRef PVDisplayCurrentMode(PVDirectDisplayID display) {
  return withoutExceptions([&]() -> MRDictionaryRef {
    const GDHandle device = deviceOf(display);
    return device ? dictionaryOf(modeOf(device)) : nullptr;
  });
}

std::size_t PVDisplayBitsPerPixel(PVDirectDisplayID display) {
  const GDHandle device = deviceOf(display);
  return device ? static_cast<std::size_t>(modeOf(device).depth) : 0;
}

MRDictionaryRef PVDisplayBestModeForParameters(PVDirectDisplayID display, std::size_t bitsPerPixel,
                                               std::size_t width, std::size_t height, std::uint32_t* exact) {
  return withoutExceptions([&]() -> MRDictionaryRef {
    if (exact) *exact = 0;
    const GDHandle device = deviceOf(display);
    if (!device) return nullptr;
    // Limits the unsigned sizes before the cast, or a huge one could turn negative and make each
    // mode look large enough. Depths above 32 count as 32.
    const Mode wanted{static_cast<std::int32_t>(std::min<std::size_t>(width, INT32_MAX)),
                      static_cast<std::int32_t>(std::min<std::size_t>(height, INT32_MAX)),
                      static_cast<std::int32_t>(std::min<std::size_t>(bitsPerPixel, 32))};
    // The mode that the display has counts too: it may be none of the list.
    std::vector<Mode> modes = offeredModes(realDisplay());
    // At the front, so it wins a tie: min_element answers the first of equals.
    modes.insert(modes.begin(), modeOf(device));
    const auto rank = [&](const Mode& mode) {
      const bool isLarge = mode.width >= wanted.width && mode.height >= wanted.height;
      const std::int64_t area = std::int64_t{mode.width} * mode.height;
      // Tuples compare from the left, and false comes before true. Modes that are large enough go
      // first, the smallest area leading; if none is, the negated area puts the largest first.
      // Depth decides between equal sizes. For 1000x700 at 16 among the simulated modes, 1024x768
      // beats 1280x720, and its depth of 16 beats 32 and 8.
      return std::tuple(!isLarge, isLarge ? area : -area, std::abs(mode.depth - wanted.depth));
    };
    const Mode best = *std::ranges::min_element(modes, {}, rank);
    if (exact) *exact = best == wanted;
    return dictionaryOf(best);
  });
}
MRDictionaryRef PVDisplayBestModeForParametersAndRefreshRate(PVDirectDisplayID display,
                                                             std::size_t bitsPerPixel, std::size_t width,
                                                             std::size_t height, double rate,
                                                             std::uint32_t* exact) {
  const MRDictionaryRef mode = PVDisplayBestModeForParameters(display, bitsPerPixel, width, height, exact);
  // The rate has no part in the choice; one other than 60 only makes the match inexact.
  if (exact) *exact = *exact && rate == refreshRate;
  return mode;
}

PVDisplayErr PVDisplaySwitchToMode(PVDirectDisplayID display, MRDictionaryRef mode) {
  return withoutExceptions([&]() -> PVDisplayErr {
    if (!mode) return displayRefusesErr;
    // Only size and depth are read back from the dictionary; its number and refresh rate don't
    // matter.
    return switchTo(display, {numberIn(mode, MRLiteral("Width")), numberIn(mode, MRLiteral("Height")),
                              numberIn(mode, MRLiteral("BitsPerPixel"))});
  });
}

PVDisplayErr PVDisplayCapture(PVDirectDisplayID display) {
  return withoutExceptions([&]() -> PVDisplayErr {
    const GDHandle device = deviceOf(display);
    if (!device) return noSuchDisplayErr;
    const Lock lock(capturesMutex);
    Capture& capture = captures()[display];
    // Only the first capture records the mode. Later ones might find a mode set during the
    // capture, and the last release would then bring back the wrong one.
    if (capture.count++ == 0) {
      capture.before = modeOf(device);
      forgetScreenItself();
    }
    return noErr;
  });
}
// Works in three steps: count down under the lock, switch without it, then settle the entry under
// the lock. The switch calls watchers, and one that asks PVDisplayIsCaptured would otherwise wait
// for a lock its own thread holds.
PVDisplayErr PVDisplayRelease(PVDirectDisplayID display) {
  Mode before;
  {
    const Lock lock(capturesMutex);
    const auto found = captures().find(display);
    if (found == captures().end() || found->second.count == 0) return noSuchDisplayErr;
    // Other captures are still open, so the mode stays.
    if (--found->second.count > 0) return noErr;
    before = found->second.before;
  }
  const PVDisplayErr error = withoutExceptions([&] { return switchTo(display, before); });
  const Lock lock(capturesMutex);
  // Looked up again, because the map may have changed while the lock was free.
  const auto found = captures().find(display);
  if (found == captures().end()) return error;
  // The count goes back up, so the entry and its old mode stay for another release.
  if (error == memFullErr) ++found->second.count;  // it can be tried again
  // After success or another error the capture is over. A count above 0 can also come from a new
  // capture during the switch, and its entry must stay.
  if (found->second.count == 0) captures().erase(found);
  noteChange();
  return error;
}
PVDisplayErr PVCaptureAllDisplays() { return forAll(PVDisplayCapture); }
PVDisplayErr PVReleaseAllDisplays() { return forAll(PVDisplayRelease); }
bool PVDisplayIsCaptured(PVDirectDisplayID display) {
  const Lock lock(capturesMutex);
  const auto found = captures().find(display);
  return found != captures().end() && found->second.count > 0;
}

PVDisplayErr PVDisplayRegisterReconfigurationCallback(PVDisplayReconfigurationCallback callback, void* data) {
  return withoutExceptions([&]() -> PVDisplayErr {
    if (!callback) return displayRefusesErr;
    // The same pair can be registered twice and is then called twice for each change.
    watchers().push_back({callback, data});
    return noErr;
  });
}
PVDisplayErr PVDisplayRemoveReconfigurationCallback(PVDisplayReconfigurationCallback callback, void* data) {
  const auto found = std::ranges::find(watchers(), Watcher{callback, data});
  if (found == watchers().end()) return displayRefusesErr;
  // Takes away one registration only, so a pair registered twice needs two removals.
  watchers().erase(found);
  return noErr;
}
