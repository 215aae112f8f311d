// Movies in windows, with the standard controller's bar, while the user does something with both.
#include <gtest/gtest.h>

#include <cmath>
#include <memory>

#include "host/clock.h"
#include "host/events.h"
#include "host/fixed.h"
#include "host/grevel.h"
#include "host/scrap.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "host/testing/memory.h"
#include "kinemo/controller_actions.h"
#include "kinemo/controllers.h"
#include "kinemo/kinemo.h"
#include "tests/movie/video.h"

namespace {

// Four seconds, each in a colour, at the left top of a window.
class MovieWindows : public testing::Test {
 protected:
  // The window is 56 high and the movie's box 40, which leaves 16 rows below it for the bar.
  void SetUp() override {
    EnterMovies();
    const Rect place{100, 100, 156, 200};
    CreateNewWindow(documentWindow, windowHasStandardHandler, &place, &window);
    ShowWindow(window);
    SetPortWindowPort(window);
    movie = NewMovie(newMovieActive);
    track = std::make_unique<MemoryTrack>(movie, 'vide', Rect{0, 0, 40, 100});
    // Each colour lasts as many units as the time scale has, that is one second, so red runs from
    // 0 to 1, green to 2, blue to 3 and black to 4.
    for (const RGBColor& color : {red, green, blue, black})
      track->add(std::vector<RGBColor>(100, color), GetMovieTimeScale(movie));
    const Rect box{0, 0, 40, 100};
    SetMovieBox(movie, &box);
    controller = NewMovieController(movie, &box, movieAtTopLeft);
    ASSERT_NE(controller, nullptr) << GetMoviesError();
    MCDoAction(controller, controllerSetKeys, true);
  }
  // From the user to the used: the controller, its movie, the window, then the library. The track
  // is a member and goes after all of them, as the movie needs its data.
  void TearDown() override {
    DisposeMovieController(controller);
    DisposeMovie(movie);
    DisposeWindow(window);
    ExitMovies();
  }

  // Hands all events to the controller for so many seconds.
  void wait(double seconds) {
    // A tick is a sixtieth of a second, so 0.2 seconds are 12 ticks.
    const std::uint32_t end = TickCount() + static_cast<std::uint32_t>(seconds * 60);
    while (TickCount() < end) {
      EventRecord event;
      WaitNextEvent(everyEvent, &event, 1);
      // An update event that the controller leaves has to be answered with BeginUpdate and
      // EndUpdate, or the window would ask for the same update again and again.
      if (MCIsPlayerEvent(controller, &event) || event.what != eventUpdate) continue;
      BeginUpdate(event.message.to<WindowRef>());
      EndUpdate(event.message.to<WindowRef>());
    }
  }
  char colorAt(std::int16_t h, std::int16_t v) {
    // The picture comes as text, a line for each row, cut off right after the wanted pixel. The
    // last character is the line's end, so the pixel is the one before it.
    const std::string all = screen(GetWindowPort(window), h + 1, v + 1);
    return all[all.size() - 2];
  }
  void selectSeconds(std::int64_t start, std::int64_t duration) const {
    const TimeRecord from{start * 1000, 1000, nullptr}, length{duration * 1000, 1000, nullptr};
    MCDoAction(controller, controllerSelectFrom, &from);
    MCDoAction(controller, controllerSelectDuration, &length);
  }
  // Plays the film from its beginning: where, in seconds, it begins and ends.
  std::string playedPart() {
    GoToBeginningOfMovie(movie);
    const double start = seconds();
    MCDoAction(controller, controllerPlay, fixedOne);
    // Gives up after 50 waits of 0.1 seconds. These five seconds are more than the whole film
    // needs, and a film that never stops cannot hang the test.
    for (int i = 0; i < 50 && GetMovieRate(movie) != 0; ++i) wait(0.1);
    return std::to_string(std::lround(start)) + "-" + std::to_string(std::lround(seconds()));
  }
  // Time in seconds, whatever the movie's time scale is.
  double seconds() const { return double(GetMovieTime(movie, nullptr)) / GetMovieTimeScale(movie); }

  StoppedClock clock;
  WindowRef window = nullptr;
  Movie movie = nullptr;
  std::unique_ptr<MemoryTrack> track;  // keeps the media's data
  ComponentInstance controller = nullptr;
};

}  // namespace

TEST_F(MovieWindows, TheBarPlaysPausesAndFindsATime) {
  Rect bounds;
  MCGetControllerBoundsRect(controller, &bounds);
  EXPECT_EQ(bounds, (Rect{0, 0, 56, 100}));
  const auto click = [&](Point where) {
    InputScript script;
    script.moveMouse(where).pressButton().at(0.1).releaseButton();
    // Lasts longer than the script, which releases the button after 0.1 seconds.
    wait(0.2);
  };
  // On the screen, the vertical place first: 48 rows below the window's top, which is 8 rows into
  // the bar, and 5 columns from its left.
  constexpr Point button{148, 105};
  // The window has the standard handler, which leaves what the program's own handlers take.
  const auto pass = [](EventHandlerCallRef, EventRef event, Word controller) -> OSErr {
    EventRecord record;
    ConvertEventRefToEventRecord(event, &record);
    // What the controller does not take is reported as not handled and goes on to the window's
    // standard handler.
    return MCIsPlayerEvent(controller.to<ComponentInstance>(), &record) ? OSErr{noErr} : eventNotHandledErr;
  };
  constexpr EventType input[] = {mouseDown, rawKeyDown};
  InstallEventHandler(GetWindowEventTarget(window), pass, input, controller, nullptr);

  click(button);
  EXPECT_NE(GetMovieRate(movie), 0);
  wait(1.3);
  // About a second and a half has passed, so the green second is showing.
  EXPECT_EQ(colorAt(50, 20), 'g');
  click(button);
  EXPECT_EQ(GetMovieRate(movie), 0);
  const double paused = seconds();
  wait(1);
  EXPECT_EQ(seconds(), paused);

  click({148, 100 + 72});  // the way goes from 26 to 94
  // The click is 46 of 68 pixels along the way, about 2.7 of four seconds, which lies in the blue
  // part.
  EXPECT_NEAR(seconds(), 2.75, 0.1);
  EXPECT_EQ(colorAt(50, 20), 'b');
  InputScript script;
  script.type(49, ' ');
  wait(0.1);
  EXPECT_NE(GetMovieRate(movie), 0);
  wait(2);
  EXPECT_EQ(GetMovieRate(movie), 0) << "the movie has come to its end";
  script.type(49, ' ');
  wait(0.5);
  EXPECT_LT(seconds(), 1) << "it begins again";
}

TEST_F(MovieWindows, AMoviePlaysBehindOthersAndFollowsItsWindow) {
  // In the window's own coordinates this covers rows and columns 10 to 30, so the point at 15, 15
  // is hidden and the one at 5, 5 is not.
  const Rect front{110, 110, 130, 130};
  const WindowRef dialog = NewWindow(&front);
  StartMovie(movie);
  wait(0.5);
  EXPECT_EQ(colorAt(5, 5), 'r');
  EXPECT_EQ(colorAt(15, 15), '.');
  MoveWindow(window, 300, 300, false);
  EXPECT_EQ(colorAt(5, 5), 'r');
  wait(1);
  // The window has moved out from under the dialog, and 1.5 seconds into the film the formerly
  // hidden point shows green.
  EXPECT_EQ(colorAt(15, 15), 'g');
  EXPECT_EQ(screen(GetWindowPort(dialog), 1, 1), ".\n");
  DisposeWindow(dialog);
}

TEST_F(MovieWindows, AMovieOutlivesItsWindow) {
  StartMovie(movie);
  wait(0.5);
  DisposeWindow(window);
  const Rect place{100, 100, 156, 200};
  // Stands where the old one was and gives TearDown a window to dispose of. The movie must go on
  // in time without drawing into it.
  window = NewWindow(&place);
  wait(1);
  EXPECT_GT(seconds(), 1.4);
  EXPECT_EQ(colorAt(5, 5), '.');
  CGrafPtr port = nullptr;
  GetMovieGWorld(movie, &port, nullptr);
  EXPECT_FALSE(IsPortClosed(port));
}

TEST_F(MovieWindows, WhatPlaysIsTheSelectionOrTheWholeMovie) {
  const auto copied = [&] {
    const Movie part = Word(MCCopy(controller)).to<Movie>();
    if (part) DisposeMovie(part);
    return part != nullptr;
  };
  MCEnableEditing(controller, true);
  MCDoAction(controller, controllerSetPlaysSelection, true);
  EXPECT_EQ(playedPart(), "0-4") << "nothing is selected";
  selectSeconds(1, 2);
  EXPECT_EQ(playedPart(), "1-3");
  EXPECT_TRUE(copied());
  DisposeMovie(Word(MCCut(controller)).to<Movie>());
  EXPECT_EQ(playedPart(), "0-2") << "the selection is gone";
  // Cutting seconds 1 to 3 leaves red and black, so the film now ends in black.
  EXPECT_EQ(colorAt(50, 20), 'k');

  // With nothing selected the last edit can still be undone.
  EXPECT_FALSE(copied());
  // Without a selection, copying and cutting return no movie and clearing succeeds without doing
  // anything. None of them may replace the earlier cut as the edit that MCUndo takes back.
  EXPECT_EQ(MCCut(controller), 0);
  EXPECT_EQ(MCClear(controller), noErr);
  EXPECT_EQ(MCUndo(controller), noErr);
  EXPECT_EQ(playedPart(), "1-3");
  SetMovieSelection(movie, 0, 0);
  // The selection was changed in the movie itself, so the controller has to be told.
  MCMovieChanged(controller, movie);
  EXPECT_EQ(playedPart(), "0-4");
}

// Each request for memory is refused once.
TEST_F(MovieWindows, AnEditIsMadeAndCanBeUndoneOrNothingChanges) {
  MCEnableEditing(controller, true);
  const struct {
    const char* name;
    OSErr (*edit)(ComponentInstance controller);
    TimeValue seconds;  // that the film has then
  } cases[] = {{"trim", [](auto player) { return static_cast<OSErr>(MCTrimMovieSegment(player)); }, 1},
               {"clear", [](auto player) { return static_cast<OSErr>(MCClear(player)); }, 2},
               {"cut",
                [](auto player) {
                  const Movie part = Word(MCCut(player)).to<Movie>();
                  if (part) DisposeMovie(part);
                  // MCCut reports a failure by returning no movie, which is turned into an error
                  // here so that all cases can be judged alike.
                  return part ? OSErr{noErr} : memFullErr;
                },
                2}};
  const MovieEditState whole = NewMovieEditState(movie);
  const auto length = [&] { return GetMovieDuration(movie) / GetMovieTimeScale(movie); };
  for (const auto& [name, edit, seconds] : cases) {
    bool happened = true;
    // Each round refuses a later request, until the edit gets through without reaching the nth
    // one.
    for (int n = 1; happened; ++n) {
      UseMovieEditState(movie, whole);
      selectSeconds(3, 1);
      // An earlier edit, which brings the film from 4 seconds to 3. It shows later whose undo is
      // kept: after a successful edit MCUndo leads back to 3, after a failed one to 4.
      MCClear(controller);
      selectSeconds(1, 1);
      OSErr error = noErr;
      {
        // Covers the edit alone. The undo and the preparations of the next round get all the
        // memory they ask for.
        const MemoryFailure failure(n);
        error = edit(controller);
        happened = failure.happened();
      }
      ASSERT_EQ(length(), error == noErr ? seconds : 3) << name << ", request " << n;
      MCUndo(controller);
      ASSERT_EQ(length(), error == noErr ? 3 : 4) << name << ", request " << n;
    }
  }
  DisposeMovieEditState(whole);
}

TEST_F(MovieWindows, WhatWasCopiedInOtherProgramsIsPastedToo) {
  MCEnableEditing(controller, true);
  ClearScrap();
  EXPECT_EQ(MCPaste(controller, nullptr), noTypeErr);
  PutScrapFlavor('TEXT', "Titles", 6);
  const TimeValue before = GetMovieDuration(movie);
  // An empty selection at the very end, so the text is added after the pictures and its track
  // begins at the old duration.
  SetMovieSelection(movie, before, 0);
  EXPECT_EQ(MCPaste(controller, nullptr), noErr);
  const Track text = GetMovieIndTrackType(movie, 1, 'text', matchesMediaType);
  EXPECT_GT(GetMovieDuration(movie), before);
  EXPECT_EQ(GetTrackOffset(text), before);
  EXPECT_EQ(MCUndo(controller), noErr);
  EXPECT_EQ(GetMovieDuration(movie), before);

  // Beside the pictures, as long as what is selected.
  selectSeconds(1, 2);
  EventRecord click{};
  click.what = eventMouseDown;
  click.where = {2, 2};
  // MCPaste has no parameter for modifiers, so they reach the controller with a click before it.
  click.modifiers = modifierOption | modifierShift;
  MCIsPlayerEvent(controller, &click);
  EXPECT_EQ(MCPaste(controller, nullptr), noErr);
  EXPECT_EQ(GetMovieDuration(movie), before);
}

TEST_F(MovieWindows, AMovieThatPlaysBackwardBeginsAtItsEnd) {
  SetMoviePreferredRate(movie, -fixedOne);
  selectSeconds(1, 1);
  InputScript script;
  for (const bool playsSelection : {false, true}) {
    MCDoAction(controller, controllerSetPlaysSelection, playsSelection);
    GoToBeginningOfMovie(movie);
    script.type(49, ' ');
    wait(0.3);
    // With a negative rate playing starts from the far end: at 4 seconds for the whole film, at 2
    // for the selection from 1 to 2. After 0.3 seconds it stands at about 3.7 or 1.7.
    EXPECT_NEAR(seconds(), (playsSelection ? 2 : 4) - 0.3, 0.15);
    MCDoAction(controller, controllerPlay, 0);
  }
}

TEST_F(MovieWindows, TheControllerAndTheMovieAgreeAboutLooping) {
  const auto loops = [&](ControllerAction question = controllerGetLooping) {
    bool isOn = false;
    MCDoAction(controller, question, &isOn);
    return isOn;
  };
  const auto flags = [](Movie movie) { return GetTimeBaseFlags(GetMovieTimeBase(movie)); };
  // Set on the time base, past the controller, which must nevertheless give the right answers.
  SetTimeBaseFlags(GetMovieTimeBase(movie), timeBaseTurnsRound);
  EXPECT_TRUE(loops());
  EXPECT_TRUE(loops(controllerGetPalindrome));
  MCDoAction(controller, controllerSetPalindrome, false);
  // Without turning round, plain looping remains.
  EXPECT_EQ(flags(movie), timeBaseLoops);

  const Movie next = NewMovie(newMovieActive);
  MCSetMovie(controller, next, window, {0, 0});
  EXPECT_TRUE(loops());
  // The new movie takes over the looping that the controller had with the one before.
  EXPECT_EQ(flags(next), timeBaseLoops);
  // The fixture's own movie goes back in before the other is disposed of, so that the controller
  // is not left with a movie that is gone.
  MCSetMovie(controller, movie, window, {0, 0});
  DisposeMovie(next);
}
