// Plays a movie in a window with its controller. Where there is no display the same program draws into
// memory, and ends with the movie.
#include <host/aliases.h>
#include <host/events.h>
#include <host/grevel.h>
#include <host/grevel/simulatedscreen.h>
#include <host/memory.h>
#include <host/menus.h>
#include <kinemo/calls/media_handler.h>
#include <kinemo/easy.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "movie.h"

namespace {

constexpr OSType playCommand = 'play', fullScreenCommand = 'full';

std::string codeOf(OSType code) { return {char(code >> 24), char(code >> 16), char(code >> 8), char(code)}; }

// Why a track is not seen or heard; empty when it is.
std::string problemOf(Track track) {
  // The format is looked up just for the message about a missing codec.
  const auto status = static_cast<OSErr>(GetTrackStatus(track));
  if (status == noErr) return "";
  if (status == unresolvedDataRef) return " - its file is missing";
  OSType format = 0;
  const OwnedHandle description(NewHandle(0));
  GetMediaSampleDescription(GetTrackMedia(track), 1,
                            reinterpret_cast<SampleDescriptionHandle>(Handle{description}));
  // The handle starts empty, so if no description came the format stays 0 and nothing is read from
  // it.
  if (GetHandleSize(description) >= Size{sizeof(SampleDescription)})
    format = reinterpret_cast<const SampleDescription*>(*Handle{description})->format;
  return status == noCodec ? " - the codec '" + codeOf(format) + "' is missing"
                           : " - error " + std::to_string(status);
}

// Answers whether there is anything to see or hear.
bool describe(Movie movie) {
  bool plays = false;
  const double scale = GetMovieTimeScale(movie);
  std::printf("A movie of %.1f seconds:\n", GetMovieDuration(movie) / scale);
  // Tracks are counted from 1.
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    Track track = GetMovieIndTrack(movie, i);
    Media media = GetTrackMedia(track);
    OSType type = 0;
    Str255 name;
    GetMediaHandlerDescription(media, &type, nullptr, nullptr);
    if (MediaGetName(GetMediaHandler(media), name, 0, nullptr) != noErr) name[0] = 0;
    // The name is a Pascal string with its length in front. Without a name the type of the media
    // stands in, in quotes.
    const std::string kind = name[0] ? std::string(name + 1, name + 1 + name[0]) : "'" + codeOf(type) + "'";
    Fixed width = 0, height = 0;
    GetTrackDimensions(track, &width, &height);
    // Dimensions are fixed-point numbers, and the shift leaves whole pixels. A track without them,
    // such as sound, gets no size in its line.
    const std::string size =
        width && height ? std::to_string(width >> 16) + " x " + std::to_string(height >> 16) + ", " : "";
    const std::string problem = problemOf(track);
    std::printf("  track %d  %s, %s%.1f seconds, %d samples%s\n", i, kind.c_str(), size.c_str(),
                GetTrackDuration(track) / scale, GetMediaSampleCount(media), problem.c_str());
    // One track that is enabled and has no problem is enough.
    plays = plays || (problem.empty() && GetTrackEnabled(track));
  }
  return plays;
}

// A C string as a Pascal string for the length of a call. The text may have at most 255
// characters, as its length has to fit into the first byte. The pointer leads into the object, so
// a temporary serves as an argument but must not be kept.
struct Text {
  explicit Text(const char* text) {
    bytes[0] = static_cast<unsigned char>(std::strlen(text));
    std::memcpy(bytes + 1, text, bytes[0]);
  }
  operator ConstStr255Param() const { return bytes; }
  Str255 bytes;
};

// Shows the movie in a window and runs the event loop. A timer calls idle, which saves pictures
// and decides when to stop, while menu commands pause the movie or move it to the full screen and
// back. The movie belongs to the caller and must outlive this object.
class MovieWindow {
 public:
  MovieWindow(Movie movie, const std::string& title, const std::string& folder)
      : movie_(movie),
        folder_(folder),
        view_(easy::showInWindow(movie, title)),
        window_(UXViewGetWindow(view_)) {}
  ~MovieWindow() {
    leaveFullScreen();
    // The user may have closed the window already.
    if (IsValidWindow(window_)) DisposeWindow(window_);
  }
  MovieWindow(const MovieWindow&) = delete;
  MovieWindow& operator=(const MovieWindow&) = delete;

  // Until the user closes the window.
  OSErr play() {
    const MenuRef menu = NewMenu(1, Text("Movie"));
    AppendMenu(menu, Text("Play or Pause/P;Full Screen/F;-;Quit/Q"));
    SetMenuItemCommandID(menu, 1, playCommand);
    SetMenuItemCommandID(menu, 2, fullScreenCommand);
    // The line between the items counts too, so Quit is the fourth.
    SetMenuItemCommandID(menu, 4, quitCommand);
    InsertMenu(menu, 0);
    DrawMenuBar();
    EventHandlerRef commands = nullptr;
    InstallEventHandler(GetApplicationEventTarget(), command, processCommand, this, &commands);
    EventLoopTimerRef timer = nullptr;
    // Fires at once and then 60 times a second.
    InstallEventLoopTimer(GetMainEventLoop(), 0, 1.0 / 60, idle, this, &timer);
    UXMovieViewPlay(view_);
    RunApplicationEventLoop();
    // Timer and handler hold a pointer to this object, so they have to go before it does.
    RemoveEventLoopTimer(timer);
    RemoveEventHandler(commands);
    DisposeMenu(menu);
    return error_;
  }

 private:
  static OSErr command(EventHandlerCallRef, EventRef event, Word self) {
    CommandRecord record{};
    GetEventParameter(event, directObject, commandType, sizeof record, &record);
    if (record.command == playCommand) {
      self.to<MovieWindow*>()->toggle();
    } else if (record.command == fullScreenCommand) {
      self.to<MovieWindow*>()->enterFullScreen();
    } else {
      // Other commands, Quit among them, go on to the next handler.
      return eventNotHandledErr;
    }
    return noErr;
  }
  bool isPlaying() const {  // also a movie that waits for its data
    Fixed rate = 0;
    MCDoAction(UXMovieViewGetMovieController(view_), controllerGetRate, &rate);
    return rate != 0;
  }
  void toggle() { isPlaying() ? UXMovieViewPause(view_) : UXMovieViewPlay(view_); }

  // The movie fills the screen until a key or the mouse button is pressed, or somebody closes it.
  void enterFullScreen() {
    // BeginFullScreen fills this in, so a second command while the screen is filled does nothing.
    if (fullScreen_) return;
    constexpr RGBColor black{0, 0, 0};
    WindowRef window = nullptr;
    const OSErr error = BeginFullScreen(&fullScreen_, nullptr, nullptr, nullptr, &window, &black,
                                        fullScreenHideCursor | fullScreenCaptureDisplay);
    // The movie has not been touched yet and goes on in its window.
    if (error != noErr) return;
    InstallStandardEventHandler(GetWindowEventTarget(window));
    constexpr EventType input[] = {mouseDown, rawKeyDown, windowClose};
    InstallEventHandler(GetWindowEventTarget(window), endFullScreen, input, this, nullptr);
    Rect screen, box;
    GetPortBounds(GetWindowPort(window), &screen);
    GetMovieBox(movie_, &box);
    // The smaller factor lets the whole movie fit. At 640 by 360 on a screen of 1920 by 1200 it is
    // 3, which gives 1920 by 1080 with 60 free above and below. The 1 avoids a division by zero
    // when the movie has no picture.
    const double scale = std::min(double(screen.right) / std::max<int>(box.right - box.left, 1),
                                  double(screen.bottom) / std::max<int>(box.bottom - box.top, 1));
    const int width = int((box.right - box.left) * scale), height = int((box.bottom - box.top) * scale);
    const int left = (screen.right - width) / 2, top = (screen.bottom - height) / 2;
    const Rect place = rectOf(top, left, top + height, left + width);
    SetMovieGWorld(movie_, GetWindowPort(window), nullptr);
    SetMovieBox(movie_, &place);
  }
  static OSErr endFullScreen(EventHandlerCallRef, EventRef, Word self) {
    self.to<MovieWindow*>()->leaveFullScreen();
    return noErr;
  }
  void leaveFullScreen() {
    if (!fullScreen_) return;
    // The movie must leave the full-screen window before that goes away, or it would draw into a
    // port that is gone.
    SetMovieGWorld(movie_, GetWindowPort(window_), nullptr);  // the view puts it into its place
    // The field is cleared before the call, so should an event lead back here meanwhile, the check
    // above ends it.
    EndFullScreen(std::exchange(fullScreen_, nullptr), 0);
  }

  static void idle(EventLoopTimerRef, void* self) { static_cast<MovieWindow*>(self)->idle(); }
  void idle() {
    // The timer may still fire after the window was closed, and then neither port nor view may be
    // used.
    if (!IsValidWindow(window_)) return;
    takePicture();
    // Without a display nobody can close the window, so the loop ends when the movie stops. A
    // picture that could not be saved ends it in either case. takePicture runs first, so that a
    // picture due at the very end still gets its chance.
    if (error_ != noErr || (!canUserAnswer() && !isPlaying())) QuitApplicationEventLoop();
  }

  // Now and then, of what the window shows.
  void takePicture() {
    constexpr int pictures = 4;
    const TimeValue time = GetMovieTime(movie_, nullptr);
    Rect box;
    GetMovieBox(movie_, &box);
    // Pictures are due at 0, 1/4, 2/4 and 3/4 of the duration: at 0, 750, 1500 and 2250 for one of
    // 3000. The product is taken in 64 bits, as a long duration times 3 could overflow 32. In full
    // screen the window does not show the movie, and a movie of sound alone has an empty box.
    if (fullScreen_ || EmptyRect(&box) || taken_ >= pictures ||
        time < std::int64_t{GetMovieDuration(movie_)} * taken_ / pictures)
      return;
    const std::string path = folder_ + "/frame-" + std::to_string(++taken_) + ".ppm";
    if (!save(path)) {
      error_ = ioErr;
      return;
    }
    std::printf("  picture at %.1f seconds: %s\n", static_cast<double>(time) / GetMovieTimeScale(movie_),
                path.c_str());
    std::fflush(stdout);
  }
  bool save(const std::string& path) const {
    const CGrafPtr port = GetWindowPort(window_);
    Rect shown;
    GetPortBounds(port, &shown);
    GWorldPtr world = nullptr;
    if (NewGWorld(&world, 32, &shown, nullptr, nullptr, 0) != noErr) return false;
    CGrafPtr before = nullptr;
    GDHandle device = nullptr;
    // The port that was current is put back after the copy, so that drawing elsewhere does not end
    // up in a world that is disposed of below.
    GetGWorld(&before, &device);
    SetGWorld(world, nullptr);
    CopyBits(*GetPortPixMap(port), *GetPortPixMap(world), &shown, &shown, copyMode, nullptr);
    SetGWorld(before, device);
    const OSErr error = SavePixMap(*GetPortPixMap(world), path.c_str());
    DisposeGWorld(world);
    return error == noErr;
  }

  Movie movie_;
  const std::string folder_;
  // Has to stand before window_, which is initialized from it.
  const UXViewRef view_;
  const WindowRef window_;
  // Null while the movie is in its window.
  void* fullScreen_ = nullptr;
  // Counts attempts, and is also the number in the name of the file.
  int taken_ = 0;
  // Set when a picture cannot be saved, and handed out by play.
  OSErr error_ = noErr;
};

}  // namespace

OSErr play(const easy::File& file, const std::string& title, const std::string& folder) {
  Movie movie = nullptr;
  OSErr error =
      NewMovieFromDataRef(&movie, newMovieActive | newMovieIdleImportOK, nullptr, file.dataRef, file.type);
  if (error != noErr) return error;
  const bool plays = describe(movie);
  const auto status = static_cast<OSErr>(GetMovieStatus(movie, nullptr));
  // The temporary object is gone at the end of this statement, and its window with it, before the
  // movie is disposed of.
  if (plays) error = MovieWindow(movie, title, folder).play();
  DisposeMovie(movie);
  // An error from playing comes first. Otherwise the status tells what was missing, also when
  // nothing could be played.
  return error == noErr ? status : error;
}
