// A window of the program as the machine's desktop shows it.
#pragma once

#include <SDL.h>

#include <memory>
#include <optional>
#include <vector>

#include "host/desk/machine_window.h"
#include "host/ferrow/windows/desktop.h"

class DesktopWindow {
 public:
  // `behind` is the window that it stays in front of; it may be NULL.
  DesktopWindow(const ShownWindow& shown, SDL_Window* behind);
  ~DesktopWindow();
  DesktopWindow(const DesktopWindow&) = delete;
  DesktopWindow& operator=(const DesktopWindow&) = delete;

  std::uint32_t number() const { return shown_.number; }
  SDL_Window* window() const { return window_; }
  bool isMenu() const { return shown_.kind == ShownAs::menu; }

  // Makes it what the program wants, as far as that knows what the user has done since.
  void follow(const ShownWindow& shown, SDL_Window* behind);
  bool isUpToDate() const { return shown_.heard == wish_; }

  // A menu that is painted into this window, where it can have none of its own; NULL: none.
  void holdMenu(const ShownWindow* menu);

  // Copies what has been drawn, or all of it when the picture was lost. The screens are in use meanwhile, so
  // `prepare` has to come before and `show` after.
  void prepare();
  void copy(const std::vector<Rect>& drawn);
  void show();
  // To the front, with the keys.
  void raise() const;
  void losePicture() { isLost_ = true; }

  // What the user, or the desktop, has done.
  void activate();
  void notePlace();
  void noteMinimizing();
  void checkPlace(int x, int y);  // before a press there: some desktops don't tell where a window is
  void comeIntoSight();           // a part of it that was covered, or beyond the display

  // The global place of a point in the window.
  SDL_Point global(int x, int y) const;

 private:
  void stayInFrontOf(SDL_Window* behind);
  void limitSize();
  void place(const Rect& rect);
  void fill();
  Rect placeKnownToSdl() const;
  void tell(const Rect& rect);
  void tellCorner(int left, int top);
  bool isMovedByDesktop(int left, int top) const;
  bool hasFrame() const;
  SDL_Rect pictureInWindow() const;
  double pixelsOfUnit() const;  // the display's, for one of SDL's lengths
  bool hasPlainPixels() const;
  bool isCopiedAtOnce() const;
  void copyPart(const char* source, const Rect& part);
  void blitPicture();

  ShownWindow shown_;
  std::optional<ShownWindow> menu_;
  std::unique_ptr<MachineWindow> machine_;
  SDL_Window* window_ = nullptr;
  Uint32 behind_ = 0;  // SDL's number of that window: a later one may have its address
  SDL_Surface* surface_ = nullptr;
  Rect place_{};            // where it is on the desktop
  Rect told_{};             // what SDL said when that was last taken from there, or found to be old
  std::uint16_t wish_ = 0;  // the number of the user's last one
  Uint64 putRightUntil_ = 0;
  bool fills_ = false, isLost_ = true;
  bool isNew_ = true;        // and the desktop has not put it anywhere yet
  bool isMinimized_ = true;  // until it is seen, which is told too: the program may have had another one
  bool isWherePut_ = true;   // as far as is known nobody has moved it since the program did
  std::vector<std::uint32_t> picture_;  // for displays with other pixels, and for one that is enlarged
  std::vector<SDL_Rect> copied_;
};
