#include "tests/storm/program.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <thread>
#include <vector>

#include "host/events.h"
#include "tests/storm/film.h"

namespace {

constexpr Fixed normalSpeed = 1 << 16;

// --- Whose films are whose

thread_local std::vector<Film*> own;
thread_local bool isOurThread = false;  // else it is one of the library's, such as the clock's
thread_local bool sharesFilms = false;  // with the main thread
thread_local bool hasLeft = false;      // the library, which does not make its films end

// The latest films of all threads: the clock's thread may set the time of any.
std::array<std::atomic<Film*>, 8> seen;

std::mutex filmsMutex;  // held for no call of the library
std::vector<Film*> films, onTheRoad;

bool isOwn(const Film* film) { return std::find(own.begin(), own.end(), film) != own.end(); }

Film* anyOwn() {
  std::erase_if(own, [](const Film* film) { return film->state == Film::ends || film->isGone; });
  return own.empty() ? nullptr : own[static_cast<std::size_t>(chance(static_cast<int>(own.size())))];
}

// --- The library's end

std::atomic<bool> hasQuit{false}, quittingIsOver{false};

// The films of the threads that share them can go at any moment when one of these threads quits, and an address of a time
// base or a callback may then be another one's. So nobody quits meanwhile.
class FilmsStay {
 public:
  FilmsStay() : counts_(sharesFilms) {
    if (!counts_) return;
    ++users_;
    areThere_ = !hasQuit;
  }
  ~FilmsStay() {
    if (counts_) --users_;
  }
  FilmsStay(const FilmsStay&) = delete;
  FilmsStay& operator=(const FilmsStay&) = delete;
  explicit operator bool() const { return areThere_; }

  static bool isAnybodyThere() { return users_ > 0; }

 private:
  static inline std::atomic<int> users_{0};
  const bool counts_;
  bool areThere_ = true;
};

// With the library go the films of this thread, and nobody is called for them any more.
void quit() {
  if (hasQuit.exchange(true)) return;
  if (sharesFilms && FilmsStay::isAnybodyThere()) {
    hasQuit = false;
    return;
  }
  std::vector<std::pair<Film*, int>> leaving;
  if (isOurThread) {
    const std::lock_guard lock(filmsMutex);
    for (Film* const film : films) {
      const int journeys = film->journeys;
      if ((sharesFilms ? film->isShared.load() : isOwn(film)) && film->state == Film::ours)
        leaving.emplace_back(film, journeys);
    }
  }
  ExitMovies();
  for (const auto& [film, journeys] : leaving) {
    if (film->journeys == journeys) film->isGone = true;
  }
  quittingIsOver = true;
}

// --- Procedures

void act(Film* film);
void actAnywhere() {
  if (isOurThread) {
    if (Film* const film = anyOwn()) act(film);
  } else if (Film* const film = seen[static_cast<std::size_t>(chance(seen.size()))]) {
    act(film);
  }
}

// A procedure that runs at once may come to any thread, and set its film's time there.
void setTime(Film* film);
void setRate(Film* film);

void beCalled(Film* film, bool atOnce = false) {
  const InProcedure procedure(film);
  if (atOnce && isOurThread && !isOwn(film) && InProcedure::depth() < 4)
    chance(2) ? setTime(film) : setRate(film);
  if (!isOurThread || isOwn(film)) {
    act(film);
  } else {
    actAnywhere();
  }
  if (chance(4) == 0) actAnywhere();
}

void arm(KMCallBack callBack, Film* film);
void callBackProcedure(KMCallBack callBack, Word refCon) {
  auto* const film = refCon.to<Film*>();
  beCalled(film, GetCallBackType(callBack) & callBackAtOnce);
  const FilmsStay use;
  if (use && film->isUsable()) arm(callBack, film);
}

void arm(KMCallBack callBack, Film* film) {
  const std::int32_t event = GetCallBackType(callBack) & 0xFFF;
  if (event == callBackAtTime) {
    constexpr TimeScale scale = 60000;
    const TimeValue now = GetTimeBaseTime(GetCallBackTimeBase(callBack), scale, nullptr);
    CallMeWhen(callBack, callBackProcedure, film, callBackForward | callBackBackward,
               (now + 10 + chance(200)) % (scale / 5), scale);
  } else {
    CallMeWhen(callBack, callBackProcedure, film, event == callBackAtExtremes ? 1 + chance(3) : 0, 0, 0);
  }
}

// Comes last: here the program may free what the others use.
void endProcedure(KMCallBack, Word refCon) {
  auto* const film = refCon.to<Film*>();
  {
    const InProcedure procedure(film);
    if (chance(2)) SetMovieTimeValue(film->movie, chance(120));
    if (chance(4) == 0) SetMovieRate(film->movie, chance(3) * normalSpeed);
  }
  film->state = Film::ends;
  film->isGone = film->hasToldOfEnd = true;
}

OSErr drawingCompleteProcedure(Movie, Word refCon) {
  beCalled(refCon.to<Film*>());
  return noErr;
}
OSErr coverProcedure(Movie, RegionRecord**, Word refCon) {
  beCalled(refCon.to<Film*>());
  return noErr;
}
OSErr progressProcedure(Movie, std::int16_t, std::int16_t, Fixed, Word refCon) {
  beCalled(refCon.to<Film*>());
  return noErr;
}
void listener(Word, OSType, OSType, Word refCon) { beCalled(refCon.to<Film*>()); }
OSErr transferProcedure(Track, Word refCon) {
  beCalled(refCon.to<Film*>());
  return noErr;
}
void preparedProcedure(Movie, OSErr, Word refCon) { beCalled(refCon.to<Film*>()); }
void nextTaskProcedure(TimeValue, std::uint32_t, Word) {
  const InProcedure procedure(nullptr);
  if (isOurThread && !sharesFilms && !hasLeft && chance(200) == 0) {
    hasLeft = true;
    ExitMoviesOnThread();
  } else {
    actAnywhere();
  }
}

constexpr OSType mediaTypes[] = {'vide', 'soun', 'text'};
constexpr std::int16_t events[] = {callBackAtTime, callBackAtTime, callBackAtRateChange, callBackAtTimeJump,
                                   callBackAtExtremes};
constexpr std::int16_t places[] = {0, callBackAtOnce, callBackAtOnce, callBackAtOnceOrSoon};

template <typename Choice, std::size_t count>
Choice any(const Choice (&choices)[count]) {
  return choices[chance(count)];
}

void addCallBack(Film* film) {
  const KMCallBack callBack =
      NewCallBack(GetMovieTimeBase(film->movie), static_cast<std::int16_t>(any(events) | any(places)));
  if (!callBack) return;
  // A procedure may dispose of the film while another one is disposed of.
  const KMCallBack before = std::exchange(film->callBacks[chance(4)], callBack);
  arm(callBack, film);
  if (film->isUsable() && chance(2)) DisposeCallBack(before);
}

void setProcedures(Film* film) {
  const Movie movie = film->movie;
  const KMCallBack atEnd = NewCallBack(GetMovieTimeBase(movie), callBackAtDisposal | callBackAtOnce);
  film->shallTellOfEnd =
      CallMeWhen(atEnd, endProcedure, film, 0, 0, 0) == noErr;  // unless this thread has left;
  for (int i = chance(5); i > 0; --i) addCallBack(film);
  if (chance(2)) SetMovieDrawingCompleteProc(movie, chance(2), drawingCompleteProcedure, film);
  if (chance(3) == 0) SetMovieCoverProcs(movie, coverProcedure, coverProcedure, film);
  if (chance(3) == 0) SetMovieProgressProc(movie, progressProcedure, film);
  if (chance(3) == 0) KMAddMoviePropertyListener(movie, 'audi', 'gain', listener, film);
}

// --- What a thread does with one of its films

GWorldPtr newWorld() {
  GWorldPtr world = nullptr;
  constexpr Rect bounds{0, 0, 30, 30};
  KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0);
  return world;
}

// A new film draws into the port that is current, and goes on to do so on other threads: so each gets its own.
class NewPort {
 public:
  NewPort() {
    GetGWorld(&before_, &device_);
    SetGWorld(newWorld(), nullptr);
  }
  ~NewPort() { SetGWorld(before_, device_); }
  NewPort(const NewPort&) = delete;
  NewPort& operator=(const NewPort&) = delete;

 private:
  CGrafPtr before_ = nullptr;
  GDHandle device_ = nullptr;
};

void end(Film* film) {
  if (!film->take(Film::ends)) return;
  std::erase(own, film);
  DisposeMovie(film->movie);
  if (!isOurThread) return;  // it goes with the next turn of its thread
  film->isGone = true;
  if (InProcedure::depth() == 0 && film->procedures > 0)
    complain("a procedure still runs for a film that is gone");
}

void open() {
  if (own.size() > 4 || hasLeft) return;
  const NewPort port;
  const Movie movie = NewMovie(newMovieActive);
  if (!movie) return;  // the library was left
  for (const OSType type : mediaTypes) {
    if (chance(3) == 0) addTrack(movie, type);
  }
  const FilmsStay use;
  if (!use) return DisposeMovie(movie);
  const TimeBase base = GetMovieTimeBase(movie);
  if (!base) return;  // a procedure has quit
  auto* const film = new Film;
  film->movie = movie;
  film->track = GetMovieIndTrack(movie, 1);
  film->media = GetTrackMedia(film->track);
  film->isShared = sharesFilms;
  {
    const std::lock_guard lock(filmsMutex);
    films.push_back(film);
  }
  own.push_back(film);
  const TimeRecord stop{filmLength, 600, nullptr};
  SetTimeBaseStopTime(base, &stop);
  SetTimeBaseFlags(base, timeBaseLoops);
  setProcedures(film);
  seen[static_cast<std::size_t>(chance(seen.size()))] = film;
  if (film->isUsable()) SetMovieRate(movie, normalSpeed);
}

// Not in a procedure: a call around that may be with the film.
void sendAway(Film* film) {
  if (InProcedure::depth() > 0 || !film->take(Film::moves)) return;
  ++film->journeys;
  if (DetachMovieFromCurrentThread(film->movie) != noErr) {
    film->state = Film::ours;
    return;
  }
  std::erase(own, film);
  film->isShared = false;
  const std::lock_guard lock(filmsMutex);
  onTheRoad.push_back(film);
}

void takeIn() {
  if (hasLeft) return;
  Film* film = nullptr;
  {
    const std::lock_guard lock(filmsMutex);
    if (onTheRoad.empty()) return;
    film = onTheRoad.back();
    onTheRoad.pop_back();
  }
  const bool isHere = AttachMovieToCurrentThread(film->movie) == noErr;
  ++film->journeys;
  if (film->isGone) return;
  film->isShared = sharesFilms;
  film->state = Film::ours;
  own.push_back(film);
  if (!isHere) end(film);
}

void follow(Film* film) {
  const FilmsStay use;
  if (!use) return;
  const Film* const other = anyOwn();
  if (!other || other == film || chance(3) == 0) return SetMovieMasterClock(film->movie, nullptr, nullptr);
  SetMovieMasterTimeBase(film->movie, GetMovieTimeBase(other->movie), nullptr);
}

void changeTracks(Film* film) {
  const Track track = GetMovieIndTrack(film->movie, 1 + chance(3));
  switch (chance(5)) {
    case 0:
      return addTrack(film->movie, any(mediaTypes));
    case 1:
      return DisposeMovieTrack(track);
    case 2:
      return DisposeTrackMedia(GetTrackMedia(track));
    default:
      return SetTrackEnabled(track, chance(2));
  }
}

void edit(Film* film) {
  const Movie movie = film->movie;
  switch (chance(6)) {
    case 0:
      DeleteMovieSegment(movie, chance(100), chance(20));
      break;
    case 1:
      InsertEmptyMovieSegment(movie, chance(100), 1 + chance(20));
      break;
    case 2:
      ScaleMovieSegment(movie, chance(100), 1 + chance(20), 1 + chance(20));
      break;
    case 3:
      if (const Film* const other = anyOwn())
        InsertMovieSegment(other->movie, movie, chance(100), 1 + chance(20), chance(100));
      break;
    case 4:
      SetMovieSelection(movie, chance(60), 1 + chance(60));
      DisposeMovie(CutMovieSelection(movie));
      break;
    default:
      SetMovieTimeScale(movie, chance(2) ? 600 : 1200);
  }
}

void changeSound(Film* film) {
  const float gain = static_cast<float>(chance(10)) / 10;
  KMSetMovieProperty(film->movie, 'audi', 'gain', sizeof gain, &gain);
}

void changeLoudspeaker(Film* film) {
  KMAudioContext context = nullptr;
  if (chance(3)) KMAudioContextCreateForAudioDevice(nullptr, nullptr, nullptr, &context);
  SetMovieAudioContext(film->movie, context);
  if (context) KMAudioContextRelease(context);
}

void drawElsewhere(Film* film) {
  const Track track = GetMovieIndTrack(film->movie, 1);
  SetTrackGWorld(track, chance(2) ? newWorld() : nullptr, nullptr, transferProcedure, film);
}

void prepare(Film* film) {
  if (chance(2)) {
    PrerollMovie(film->movie, chance(120), normalSpeed);
  } else {
    PrePrerollMovie(film->movie, chance(120), normalSpeed, preparedProcedure, film);
  }
}

void move(Film* film) {
  const auto corner = static_cast<std::int16_t>(chance(20));
  const Rect box{corner, corner, static_cast<std::int16_t>(corner + 4),
                 static_cast<std::int16_t>(corner + 8)};
  SetMovieBox(film->movie, &box);
}

// Procedures that hear of it come here too, and may dispose of the state that is just used.
void editAndUndo(Film* film) {
  const FilmsStay use;
  if (!use) return;
  if (!film->before) film->before = NewMovieEditState(film->movie);
  edit(film);
  if (film->isUsable()) UseMovieEditState(film->movie, film->before);
  DisposeMovieEditState(std::exchange(film->before, nullptr));
}

// What shines through is put together in a buffer of the movie's.
void changeMode(Film* film) {
  constexpr std::int32_t copies = 0, isTransparent = 36;
  const FilmsStay use;
  if (!use) return;
  const Media media = GetTrackMedia(GetMovieIndTrack(film->movie, 1 + chance(3)));
  if (const ComponentInstance handler = GetMediaHandler(media))
    MediaSetGraphicsMode(handler, chance(2) ? copies : isTransparent, nullptr);
}

void callAgain(Film* film) {
  const FilmsStay use;
  if (use) addCallBack(film);
}

void setTime(Film* film) { SetMovieTimeValue(film->movie, chance(120)); }
void setRate(Film* film) { SetMovieRate(film->movie, any({0, 1, 1, 2, -1}) * normalSpeed); }
void serve(Film* film) { MoviesTask(film->movie, 0); }
void serveAll(Film*) { MoviesTask(nullptr, 0); }

constexpr void (*steps[])(Film* film) = {
    setTime,
    setTime,
    setTime,
    setRate,
    setRate,
    [](Film* film) { StartMovie(film->movie); },
    [](Film* film) { StopMovie(film->movie); },
    [](Film* film) { SetMovieActive(film->movie, chance(4) != 0); },
    serve,
    serveAll,
    serveAll,
    serveAll,
    [](Film* film) { UpdateMovie(film->movie); },
    end,
    sendAway,
    [](Film*) { takeIn(); },
    [](Film*) { open(); },
    follow,
    changeTracks,
    edit,
    editAndUndo,
    changeMode,
    changeSound,
    changeLoudspeaker,
    drawElsewhere,
    prepare,
    move,
    callAgain,
};

// On its own threads the library lets procedures do less.
void actOnLibrarysThread(Film* film) {
  if (InProcedure::depth() > 3 || !film->isUsable()) return;
  switch (chance(20)) {
    case 0:
      if (chance(4) == 0) end(film);
      break;
    case 1:
      if (chance(4) == 0) DisposeMovieTrack(film->track);
      break;
    case 2:
      if (chance(4) == 0) DisposeTrackMedia(film->media);
      break;
    case 3:
    case 4:
    case 5:
      return setRate(film);
    case 6:
      if (chance(100) == 0) quit();
      break;
    default:
      return setTime(film);
  }
}

void act(Film* film) {
  if (!isOurThread) return actOnLibrarysThread(film);
  if (InProcedure::depth() > 2 || hasLeft || !film->isUsable()) return;
  if (InProcedure::depth() > 0 && chance(500) == 0) return quit();
  any(steps)(film);
}

// --- Threads

void work(int count) {
  const NewPort port;
  if (chance(2)) KMInstallNextTaskNeededSoonerCallback(nextTaskProcedure, 600, 0, 0);
  for (; count > 0 && !hasLeft && !(sharesFilms && hasQuit); --count) {
    if (sharesFilms && chance(50) == 0) RunEventLoop(0.001);
    Film* const film = anyOwn();
    if (film && chance(8)) {
      act(film);
    } else {
      open();
    }
  }
}

void endAll() {
  while (Film* const film = anyOwn()) end(film);
}

void beThread(unsigned seed) {
  seedThread(seed);
  isOurThread = true;
  const int rounds = 1 + chance(2);
  for (int i = 0; i < rounds; ++i) {
    hasLeft = false;
    if (EnterMoviesOnThread(0) != noErr) return;
    work(20 + chance(100));
    if (chance(2)) endAll();
    if (chance(20) == 0 && !hasLeft) quit();
    if (!hasLeft) ExitMoviesOnThread();
    hasLeft = true;
    endAll();  // as in C++, where a film's destructor comes later
  }
}

// As a program that quits while it works.
void beQuitter(unsigned seed) {
  seedThread(seed);
  isOurThread = sharesFilms = true;
  std::this_thread::sleep_for(std::chrono::microseconds(chance(30000)));
  quit();
}

// Shares the films of the main thread without touching them, and opens others, whose turns that one gives.
void beViewer(unsigned seed) {
  seedThread(seed);
  isOurThread = sharesFilms = true;
  for (int count = chance(200); count > 0 && !hasQuit; --count) {
    const NewPort port;
    DisposeMovie(NewMovie(newMovieActive));
  }
}

// Everybody has heard of the end of his film by now.
void checkEnds() {
  for (const Film* const film : films) {
    if (film->shallTellOfEnd && !film->hasToldOfEnd) complain("a film has not ended");
  }
}

}  // namespace

void runProgram(unsigned seed) {
  seedThread(seed);
  isOurThread = sharesFilms = true;
  const int rounds = 1 + chance(2);
  for (int round = 0; round < rounds; ++round) {
    hasQuit = quittingIsOver = false;
    if (EnterMovies() != noErr) complain("the library cannot be entered");
    std::vector<std::thread> threads;
    for (int i = 1 + chance(6); i > 0; --i) threads.emplace_back(beThread, seed * 100 + round * 10 + i);
    if (chance(3) == 0) threads.emplace_back(beQuitter, seed * 100 + round * 10);
    if (chance(3) == 0) threads.emplace_back(beViewer, seed * 100 + round * 10 + 9);
    work(20 + chance(200));
    if (chance(2)) quit();
    for (std::thread& thread : threads) thread.join();
    endAll();
    for (Film* const film : onTheRoad) DisposeMovie(film->movie);
    onTheRoad.clear();
    quit();
    while (!quittingIsOver) std::this_thread::yield();
    MoviesTask(nullptr, 0);  // does what is left to this thread by the library's own
    checkEnds();
    films.clear();
    for (std::atomic<Film*>& film : seen) film = nullptr;
  }
}
