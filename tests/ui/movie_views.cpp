// Movies in views and controls of a window: they play, take input, and outlive or lose each other.
#include "kinemo/movie_views.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>

#include "host/accessibility.h"
#include "host/clock.h"
#include "host/dialogs.h"
#include "host/events.h"
#include "host/grevel.h"
#include "host/kept.h"
#include "host/menus.h"
#include "host/mirel/bundle.h"
#include "host/mirel/owned.h"
#include "host/plavo/screen_saver.h"
#include "host/scrap.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "host/testing/memory.h"
#include "host/text.h"
#include "kinemo/controller_actions.h"
#include "kinemo/easy.h"
#include "kinemo/kinemo.h"
#include "tests/movie/video.h"
#include "tests/support/codec_ahead.h"
#include "tests/support/host_folder.h"
#include "tests/ui/graphics/graphics.h"

namespace {

// Rect counts top, left, bottom, right, so this is 100 wide and 56 high: 40 rows for the pictures
// and 16 for the bar. Mouse positions in the tests are global, hence 100 more than the places
// given to colorAt in both directions.
constexpr Rect content{100, 100, 156, 200};

// Four seconds, each in a colour, 100 by 40 pixels, and a window with room for them and a bar.
class MovieViews : public testing::Test {
 protected:
  // Two tests call TearDown and SetUp again between their rounds, so this has to build everything
  // anew and may not count on members being null. The movie ends up with red from 0 to 1 s, green
  // to 2 s, blue to 3 s and black to 4 s, which is how the tests read the time off a pixel.
  void SetUp() override {
    EnterMovies();
    CreateNewWindow(documentWindow, windowHasStandardHandler | windowIsCompositing, &content, &window);
    ShowWindow(window);
    movie = NewMovie(newMovieActive);
    track = std::make_unique<MemoryTrack>(movie, 'vide', Rect{0, 0, 40, 100});
    for (const RGBColor& color : {red, green, blue, black})
      track->add(std::vector<RGBColor>(100, color), GetMovieTimeScale(movie));
  }
  // Tests that dispose of the window or the movie themselves leave null in the member, so both
  // calls here are also made with null. ExitMovies balances the one EnterMovies of SetUp.
  void TearDown() override {
    DisposeWindow(window);
    DisposeMovie(movie);
    ExitMovies();
  }

  // Puts a view on the fixture's movie into the upper left corner of the window, at the movie's
  // natural size with its bar. The caller gets a pointer without a reference of its own: once the
  // view is taken out of the window, it may be gone.
  UXViewRef makeView(std::uint32_t attributes = movieViewShowsController | movieViewIsServed |
                                                movieViewTakesKeys) {
    UXViewRef view = nullptr;
    EXPECT_EQ(UXMovieViewCreate(movie, attributes, &view), noErr);
    const UXRect frame{{0, 0}, 100, 56};
    UXViewAddSubview(UXViewGetRoot(window), view);
    UXViewSetFrame(view, &frame);
    UXViewRelease(view);  // the window has it now
    return view;
  }
  // Runs the event loop for a while instead of sleeping, because scripted input, redrawing and the
  // playing of movies happen only as events are fetched. Time is counted in whole ticks, 60 a
  // second, and fractions are dropped: 0.1 gives 6 ticks, 0.02 gives 1.
  void wait(double seconds) {
    const std::uint32_t end = TickCount() + static_cast<std::uint32_t>(seconds * 60);
    while (TickCount() < end) {
      EventRecord event;
      WaitNextEvent(everyEvent, &event, 1);
    }
  }
  // Presses and releases at a global point, then waits 0.3 s, longer than the press lasts, so that
  // the click is over on return. A movie started by it has therefore already played for a part of
  // that time.
  void click(Point where) {
    InputScript script;
    script.moveMouse(where).pressButton().at(0.1).releaseButton();
    wait(0.3);
  }
  // Takes the window's content from its corner up to and including the wanted pixel, h across and
  // v down, both local to the window. That pixel is then the last one in the text, and one more
  // character follows it, hence the 2.
  char colorAt(std::int16_t h, std::int16_t v) const {
    const std::string all = screen(GetWindowPort(window), h + 1, v + 1);
    return all[all.size() - 2];
  }

  StoppedClock clock;
  WindowRef window = nullptr;
  Movie movie = nullptr;
  std::unique_ptr<MemoryTrack> track;
};

using MovieViewThreads = MovieViews;

// A Point has v before h: this is row 48 and column 5 of the window, in the bar, which takes rows
// 40 to 55.
constexpr Point playButton{148, 105};

}  // namespace

TEST_F(MovieViews, PlayInAWindowAndFollowTheUser) {
  const UXViewRef view = makeView();
  EXPECT_EQ(UXMovieViewGetMovie(view), movie);
  EXPECT_EQ(UXMovieViewGetControllerBarSize(view), (UXSize{100, 16}));
  wait(0.1);
  EXPECT_EQ(colorAt(50, 20), 'r');
  EXPECT_EQ(colorAt(50, 45), '?') << "the bar";
  click(playButton);
  EXPECT_NE(GetMovieRate(movie), 0);
  // With the 0.3 s of the click the movie stands at no more than 1.3 s, within the green second.
  wait(1);
  EXPECT_EQ(colorAt(50, 20), 'g') << "nobody but the view serves it";
  EXPECT_EQ(UXMovieViewPause(view), noErr);
  EXPECT_EQ(GetMovieRate(movie), 0);
  // Row 20 and column 50 of the window lie in the pictures. The click must not start the movie; it
  // only moves the keyboard focus, which the space bar then shows.
  click({120, 150});
  EXPECT_EQ(GetMovieRate(movie), 0);
  InputScript script;
  script.type(49, ' ');
  wait(0.1);
  EXPECT_NE(GetMovieRate(movie), 0) << "a click on the pictures gives it the keyboard";

  // It gives way to others, and a bar that is not shown leaves its place to the pictures.
  const UXRect half{{50, 0}, 50, 56};
  UXViewSetFrame(view, &half);
  wait(0.1);
  EXPECT_EQ(colorAt(20, 20), '.');
  EXPECT_EQ(colorAt(70, 20), 'g');
  // The second argument holds the attributes to set and the third those to clear. Row 50 belonged
  // to the bar before and has to show the movie afterwards.
  EXPECT_EQ(UXMovieViewChangeAttributes(view, 0, movieViewShowsController), noErr);
  EXPECT_EQ(UXMovieViewGetAttributes(view), movieViewIsServed | movieViewTakesKeys);
  wait(0.1);
  EXPECT_EQ(colorAt(70, 50), 'g');
  UXViewSetVisible(view, false);
  wait(0.1);
  EXPECT_EQ(colorAt(70, 20), '.');
}

// Pictures that need many others before them take long, and the knob must not wait for those.
TEST_F(MovieViews, ShowKeyFramesWhileTheirKnobIsDragged) {
  const TimeValue second = GetMovieTimeScale(movie);
  const OwnedHandle description(NewHandle(0));
  const auto of = reinterpret_cast<SampleDescriptionHandle>(Handle{description});
  std::int32_t offset = 0;
  Size size = 0;
  // Looks up where the sample of the fourth second, the black one, lies in the media's data, and
  // gets its description into the handle that starts out empty. The new samples can then refer to
  // the same bytes.
  ASSERT_EQ(GetMediaSampleReference(track->media, &offset, &size, 3 * second, nullptr, nullptr, of, nullptr,
                                    1, nullptr, nullptr),
            noErr);
  // Four more seconds follow in the media, none of them a key frame. Inserted at 4 s and at normal
  // speed (0x10000 is 1.0), they make the movie 8 s long, with key frames at 0, 1, 2 and 3 s only.
  for (int i = 0; i < 4; ++i)
    EXPECT_EQ(AddMediaSampleReference(track->media, offset, size, second, of, 1, sampleIsNotSync, nullptr),
              noErr);
  InsertMediaIntoTrack(*track, 4 * second, 4 * second, 4 * second, 0x10000);
  // Static, because a lambda without captures is what converts to the callback's type. The list
  // outlives the test, so it is emptied in case the test is run again in the same process.
  static std::vector<TimeValue> times;
  times.clear();
  const MCActionFilterWithRefConUPP note = [](Word, Word action, Word time, Word) {
    if (action == Word(controllerGoToTime))
      times.push_back(static_cast<TimeValue>(time.to<const TimeRecord*>()->value));
    // Zero leaves the action to the controller, which still moves the movie; the last expectation
    // depends on that.
    return ComponentResult{0};
  };
  MCSetActionFilterWithRefCon(UXMovieViewGetMovieController(makeView()), note, 0);
  InputScript script;
  script.moveMouse({148, 140}).pressButton().at(0.1).moveMouse({148, 185}).at(0.6).releaseButton();
  wait(1);
  ASSERT_GE(times.size(), 2u);
  // While the button is down, a place beyond 3 s falls back to the key frame before it. Letting go
  // sends one more action with the exact time, so the last two entries are 3 s and something over
  // 5 s.
  EXPECT_EQ(times.end()[-2], 3 * second) << "the last key frame";
  EXPECT_GT(times.back(), 5 * second);
  EXPECT_EQ(GetMovieTime(movie, nullptr), times.back());
}

TEST_F(MovieViews, AreDrawnOnceForEachChange) {
  const UXViewRef view = makeView();
  wait(0.1);
  UXViewRef pictures = UXViewGetFirstSubview(view);
  // The pictures are the subview at the top edge; the bar sits below, at y 40. The frame is
  // fetched anew before each comparison, and the loop relies on one of the subviews being at y 0.
  for (UXRect frame{}; UXViewGetFrame(pictures, &frame), frame.origin.y > 0;)
    pictures = UXViewGetNextView(pictures);
  int drawn = 0;
  // The handler only counts: by reporting the event as not handled it lets the view draw as usual.
  // It is installed after the first wait, so the first drawing of the new view is not in the
  // count.
  const auto count = [](EventHandlerCallRef, EventRef, Word drawn) {
    ++*drawn.to<int*>();
    return OSErr{eventNotHandledErr};
  };
  InstallEventHandler(GetControlEventTarget(pictures), count, controlDraw, &drawn, nullptr);
  const UXRect half{{50, 0}, 50, 56};
  // This changes both the place and the width of the view, which must still end in a single
  // drawing.
  UXViewSetFrame(view, &half);
  wait(0.1);
  EXPECT_EQ(drawn, 1);
}

// The picture that is there is seen until the wanted one comes, which needs many others before it.
TEST_F(MovieViews, DoNotWaitForPicturesWhenTheyAreDrawn) {
  CodecAhead::add();
  // makeView shows the member movie, so the film with the costly pictures takes its place for this
  // test. The last line swaps back and disposes of the film, leaving the ordinary movie for
  // TearDown.
  const Movie plain = std::exchange(movie, CodecAhead::film());
  SetMovieTimeValue(movie, 28 * CodecAhead::duration);
  // Reset after the jump in time, so that only what creating the view and drawing the window cause
  // is counted.
  CodecAhead::drawn = 0;
  const UXViewRef view = makeView();
  // Draws at once, without going through the event loop, so the movie gets no time to prepare a
  // picture in between.
  UpdateWindows();
  EXPECT_EQ(CodecAhead::drawn, 0) << "nor for the first one";
  wait(0.1);
  // No events are handled between this jump and the redraw below, so the view has only the earlier
  // picture to show, and the pixel has to keep its colour.
  SetMovieTimeValue(movie, 35 * CodecAhead::duration);
  CodecAhead::drawn = 0;
  const char before = colorAt(2, 0);
  UXViewSetNeedsDisplay(view, true);
  UpdateWindows();
  EXPECT_EQ(CodecAhead::drawn, 0);
  EXPECT_EQ(colorAt(2, 0), before);
  DisposeMovie(std::exchange(movie, plain));
}

TEST_F(MovieViews, HoldTheScreenSaverWhileTheyPlay) {
  const UXViewRef view = makeView();
  wait(0.3);
  EXPECT_FALSE(isScreenSaverHeld());
  UXMovieViewPlay(view);
  wait(0.3);
  EXPECT_TRUE(isScreenSaverHeld());
  // The movie lasts 4 s, so it ended long before this wait is over, and the hold must have been
  // given up by then without a call to pause.
  wait(40);
  EXPECT_FALSE(isScreenSaverHeld()) << "it has come to its end";
}

TEST_F(MovieViews, StartOnceWhileTheSpaceBarIsHeld) {
  const UXViewRef view = makeView();
  InputScript script;
  // Four presses without a release between them. If each one switched between playing and pausing,
  // the even number would leave the movie standing, so a rate other than 0 proves that the repeats
  // were passed over.
  for (int i = 0; i < 4; ++i) script.at(0.1 * i).press(49, ' ');
  script.release(49);
  wait(0.6);
  EXPECT_NE(GetMovieRate(movie), 0);
  EventRecord held{};
  held.what = eventAutoKey;
  held.message = ' ';
  // The repeated key counts as used by the controller, although it changes nothing: true keeps it
  // from going on to somebody else.
  EXPECT_TRUE(MCIsPlayerEvent(UXMovieViewGetMovieController(view), &held));
  EXPECT_NE(GetMovieRate(movie), 0);
}

// Narrower bars have none.
TEST_F(MovieViews, WantRoomForTheVolumeWithoutPictures) {
  const Movie sound = NewMovie(newMovieActive);
  UXViewRef view = nullptr;
  // This view never gets into a window, so the test keeps its reference and releases it, before
  // the movie goes. The movie has no tracks, so the best height is that of the bar alone.
  ASSERT_EQ(UXMovieViewCreate(sound, movieViewShowsController, &view), noErr);
  UXRect best{};
  UXViewGetOptimalBounds(view, &best);
  EXPECT_GE(best.width, 200);
  EXPECT_EQ(best.height, 16);
  UXViewRelease(view);
  DisposeMovie(sound);
}

TEST_F(MovieViews, ShowNothingWhileTheyAreHidden) {
  // Points the movie straight at the window first: a hidden view has to keep it from drawing there
  // even so.
  SetMovieGWorld(movie, GetWindowPort(window), nullptr);
  UXViewRef view = nullptr;
  ASSERT_EQ(UXMovieViewCreate(movie, movieViewIsServed, &view), noErr);
  // Hidden before it joins the window, so that the first round tests a view that has never been
  // seen. The second round tests one that was shown and then hidden again.
  UXViewSetVisible(view, false);
  const UXRect frame{{0, 0}, 100, 56};
  UXViewAddSubview(UXViewGetRoot(window), view);
  UXViewSetFrame(view, &frame);
  UXViewRelease(view);
  for (int i = 0; i < 2; ++i) {
    StartMovie(movie);
    wait(0.3);
    EXPECT_EQ(colorAt(50, 20), '.');
    EXPECT_GT(GetMovieTime(movie, nullptr), 0) << "it plays on all the same";
    StopMovie(movie);
    UXViewSetVisible(view, true);
    wait(0.1);
    // Each round plays for about 0.3 s, 0.6 s together, so the movie is still in its red second
    // both times.
    EXPECT_EQ(colorAt(50, 20), 'r');
    UXViewSetVisible(view, false);
    wait(0.1);
  }
}

TEST_F(MovieViews, StayWhiteWhereTheMovieShowsNothingWhenTheyAreDrawnAgain) {
  // Blue tells the two kinds of emptiness apart: white pixels come from the view, while blue ones
  // would mean that the window shows through.
  SetWindowBackground(window, blue);
  const TimeValue second = GetMovieTimeScale(movie);
  // Opens a gap from 1 to 2 s and pushes green and what follows back by a second, so at 1 s there
  // is no picture to show.
  InsertEmptyMovieSegment(movie, second, second);
  const UXViewRef view = makeView();
  wait(0.1);
  SetMovieTimeValue(movie, second);
  wait(0.1);
  EXPECT_EQ(colorAt(50, 20), '.');
  UXViewSetNeedsDisplay(view, true);
  wait(0.1);
  EXPECT_EQ(colorAt(50, 20), '.');
}

TEST_F(MovieViews, FillAWindowWithItsColorAlsoWhereTheMovieShowsNothing) {
  SetWindowBackground(window, blue);
  const TimeValue second = GetMovieTimeScale(movie);
  InsertEmptyMovieSegment(movie, second, second);
  easy::fillWindow(makeView());
  // Remembers where the view makes its movie draw, so that the loop can send the movie elsewhere
  // and back again.
  CGrafPtr port = nullptr;
  GetMovieGWorld(movie, &port, nullptr);
  // Declared outside the loop, because the movie draws into it until the port is put back at the
  // end of each round.
  const easy::Canvas elsewhere(60, 30);
  // The first round has the movie as the view set it up. The second repeats the checks after the
  // movie has drawn somewhere else, when the empty second must still come out in the window's
  // colour.
  for (const bool isBack : {false, true}) {
    SetMovieTimeValue(movie, 0);
    wait(0.1);
    EXPECT_EQ(colorAt(50, 20), 'r');
    SetMovieTimeValue(movie, second);
    wait(0.1);
    EXPECT_EQ(colorAt(50, 20), 'b') << isBack;
    SetMovieGWorld(movie, elsewhere.world(), nullptr);
    wait(0.1);
    SetMovieGWorld(movie, port, nullptr);
  }
}

TEST_F(MovieViews, GoOnAfterTheirMovieWasDrawnIntoAPicture) {
  const UXViewRef view = makeView();
  // Without the bar's 16 rows the pictures get 60 by 30 pixels, the size of the canvas below.
  const UXRect corner{{40, 10}, 60, 46};
  UXViewSetFrame(view, &corner);
  wait(0.1);
  const easy::Canvas canvas(60, 30);
  easy::draw(movie, canvas);
  // A pixel takes 4 bytes, so the last one of the row, number 59, begins at byte 236. Byte 237 is
  // its red and byte 238 its green.
  EXPECT_EQ(canvas.row(29)[4 * 59 + 1], '\xFF');
  EXPECT_EQ(canvas.row(29)[4 * 59 + 2], '\0') << "red up to the last pixel";
  SetMovieTimeValue(movie, GetMovieTimeScale(movie));
  wait(0.1);
  // The movie has to find its way back from the canvas to the view, which covers rows 10 to 39
  // with its pictures.
  EXPECT_EQ(colorAt(70, 20), 'g');
}

TEST_F(MovieViews, KeepTheProportionsOfEachFilmInAPlaylist) {
  const UXViewRef view = makeView();
  easy::fillWindow(view);
  const easy::Film square(NewMovie(newMovieActive));
  const MemoryTrack still(square, 'vide', {0, 0, 100, 100});
  still.add(std::vector<RGBColor>(100, red), GetMovieTimeScale(square));
  UXMovieViewSetMovie(view, square);
  wait(0.1);
  // The bar leaves 100 by 40 pixels, so a square film becomes 40 by 40 and stands in columns 30 to
  // 69. The probes lie two or so pixels to each side of both edges, leaving room for rounding.
  for (const std::int16_t h : {28, 32, 67, 71}) EXPECT_EQ(colorAt(h, 1) == 'r', h > 30 && h < 70) << h;
  // The wide film must get the full width again, not the square's proportions. It also frees the
  // square film from the view before that goes out of scope.
  UXMovieViewSetMovie(view, movie);
  wait(0.1);
  EXPECT_EQ(colorAt(1, 1), 'r');
}

TEST_F(MovieViews, HaveSettingsUnderTags) {
  const UXViewRef view = makeView();
  UXSize bar{-1, -1};
  Size actual = 0;
  // Four bytes are too few for a size. Nothing is written then, but the length that is needed is
  // still reported.
  GetControlData(view, 0, 'cbsz', 4, &bar, &actual);
  EXPECT_EQ(bar, (UXSize{-1, -1}));
  EXPECT_EQ(actual, Size{sizeof bar});
  const std::uint8_t on = 1;
  EXPECT_EQ(SetControlData(view, 0, 'vis ', 1, &on), eventNotHandledErr) << "it is so already";
  // The attribute is in both lists, to set and to clear: setting it wins.
  EXPECT_EQ(UXMovieViewChangeAttributes(view, movieViewIsEditable, movieViewIsEditable), noErr);
  EXPECT_TRUE(UXMovieViewGetAttributes(view) & movieViewIsEditable);

  UXRect best{};
  UXViewGetOptimalBounds(view, &best);
  EXPECT_EQ(best, (UXRect{{0, 0}, 100, 56}));
  // Null asks for no particular movie, and the view makes an empty one. That differs from a view
  // whose movie was disposed of or taken by another view, which answers null.
  EXPECT_EQ(UXMovieViewSetMovie(view, nullptr), noErr);
  EXPECT_NE(UXMovieViewGetMovie(view), nullptr) << "an empty one of its own";
  EXPECT_NE(UXMovieViewGetMovie(view), movie);

  // Without a view, asking gives null and pausing succeeds, but setting a movie is an error.
  EXPECT_EQ(UXMovieViewGetMovie(nullptr), nullptr);
  EXPECT_EQ(UXMovieViewSetMovie(nullptr, movie), paramErr);
  EXPECT_EQ(UXMovieViewPause(nullptr), noErr);
  EXPECT_EQ(UXMovieViewRegister(), noErr);
  EXPECT_EQ(UXMovieViewUnregister(), noErr);
}

TEST_F(MovieViews, EditWithTheCommandsOfMenus) {
  const UXViewRef view =
      makeView(movieViewShowsController | movieViewIsEditable | movieViewTakesEditCommands);
  // Sends the command to the view alone, without passing it on to its parents, so a command the
  // view does not know comes back as eventNotHandledErr. The check for a missing event is needed
  // because the memory test below can make its creation fail too.
  const auto command = [&](OSType code) {
    const EventRef event = CreateEvent(processCommand, GetCurrentEventTime());
    if (!event) return memFullErr;
    const CommandRecord record{0, code, nullptr, 0};
    SetEventParameter(event, directObject, commandType, sizeof record, &record);
    const OSErr error = SendEventToEventTargetOnly(event, GetControlEventTarget(view));
    ReleaseEvent(event);
    return error;
  };
  const TimeValue whole = GetMovieDuration(movie);
  const MenuRef menu = NewMenu(1, ConstStr255Param("\4Edit"));
  // The first byte is the length, in octal: 16 is 14 characters. The semicolon parts the two
  // items.
  AppendMenu(menu, ConstStr255Param("\16Cut;Select All"));
  // Asks the view to update a menu item for a command and then reads the item's state. The item's
  // text plays no part, so item 1 serves for both cutting and pasting.
  const auto isEnabled = [&](std::uint16_t item, OSType code) {
    const EventRef event = CreateEvent(updateCommandStatus, GetCurrentEventTime());
    const CommandRecord record{commandFromMenu, code, menu, item};
    SetEventParameter(event, directObject, commandType, sizeof record, &record);
    EXPECT_EQ(SendEventToEventTargetOnly(event, GetControlEventTarget(view)), noErr);
    ReleaseEvent(event);
    return IsMenuItemEnabled(menu, item);
  };
  // With an empty clipboard and no selection, neither pasting nor cutting is possible. Selecting
  // all makes cutting possible, and copying then does so for pasting.
  ClearScrap();
  EXPECT_FALSE(isEnabled(1, 'cut '));
  EXPECT_FALSE(isEnabled(1, 'past'));
  EXPECT_TRUE(isEnabled(2, 'sall'));
  EXPECT_EQ(command('sall'), noErr);
  EXPECT_TRUE(isEnabled(1, 'cut '));
  EXPECT_EQ(command('copy'), noErr);
  EXPECT_TRUE(isEnabled(1, 'past'));
  DisposeMenu(menu);
  EXPECT_EQ(command('cut '), noErr);
  EXPECT_EQ(GetMovieDuration(movie), 0);
  EXPECT_EQ(command('undo'), noErr);
  EXPECT_EQ(GetMovieDuration(movie), whole);
  EXPECT_EQ(command('find'), eventNotHandledErr);

  // A part that does not get onto the clipboard stays in the film.
  bool happened = true;
  // Lets the first request for memory fail, then the second, and so on, until a cut needs fewer
  // than n requests and nothing fails any more. After each round the film is either empty or
  // whole, never partly cut.
  for (int n = 1; happened; ++n) {
    OSErr error = noErr;
    {
      // The failure lasts only for this block, so the undoing and selecting that prepare the next
      // round have their memory.
      const MemoryFailure failure(n);
      error = command('cut ');
      happened = failure.happened();
    }
    ASSERT_EQ(GetMovieDuration(movie), error == noErr ? 0 : whole) << "request " << n << ": " << error;
    if (error == noErr) command('undo');
    command('sall');
  }

  // The user has clicked at the film's beginning, and has let it play on.
  SetMovieSelection(movie, 0, 0);
  SetMovieTimeValue(movie, whole / 2);
  // The paste goes to the current time, not to the selection at 0. With a film of 4 s and all of
  // it on the clipboard, it comes in at 2 s, and the selection then covers 2 to 6 s.
  EXPECT_EQ(command('past'), noErr);
  TimeValue start = 0, duration = 0;
  GetMovieSelection(movie, &start, &duration);
  EXPECT_EQ(start, whole / 2);
  EXPECT_EQ(duration, whole);
}

TEST_F(MovieViews, TakeTheKeysOfMenusBeforeAnybodyHasClicked) {
  const MenuRef menu = NewMenu(1, ConstStr255Param("\4Edit"));
  AppendMenu(menu, ConstStr255Param("\14Select All/A"));
  SetMenuItemCommandID(menu, 1, 'sall');
  InsertMenu(menu, 0);
  // Nobody clicks on the view here, so the menu's command has to find it without its having been
  // given the keyboard by the mouse.
  makeView(movieViewShowsController | movieViewIsEditable | movieViewTakesEditCommands);
  InputScript script;
  script.press(keyCommand).type(0, 'a').release(keyCommand);
  wait(0.1);
  TimeValue start = 0, duration = 0;
  GetMovieSelection(movie, &start, &duration);
  EXPECT_EQ(duration, GetMovieDuration(movie));
  DisposeMenu(menu);
}

// The program shortens the film behind the user's back: what is pasted still comes where the film ends.
TEST_F(MovieViews, SelectNothingThatHasGone) {
  const ComponentInstance controller = UXMovieViewGetMovieController(makeView());
  MCEnableEditing(controller, true);
  const TimeValue second = GetMovieTimeScale(movie);
  SetMovieSelection(movie, 3 * second, second);
  const Movie clip = CopyMovieSelection(movie);
  // An empty selection at the end of the film, at 4 s. Deleting two seconds behind the
  // controller's back leaves it 2 s beyond the new end.
  SetMovieSelection(movie, 4 * second, 0);
  EXPECT_EQ(DeleteMovieSegment(movie, 0, 2 * second), noErr);
  // The controller learns of the change only through this call. The clip of 1 s then goes in at 2
  // s, for a film of 3 s with 2 to 3 s selected.
  MCMovieChanged(controller, movie);
  EXPECT_EQ(MCPaste(controller, clip), noErr);
  EXPECT_EQ(GetMovieDuration(movie), 3 * second);
  TimeValue start = 0, duration = 0;
  GetMovieSelection(movie, &start, &duration);
  EXPECT_EQ(start, 2 * second);
  EXPECT_EQ(duration, second);
  DisposeMovie(clip);
}

TEST_F(MovieViews, ShowAMovieInOnePlace) {
  const UXViewRef view = makeView();
  UXMovieViewPlay(view);
  wait(0.2);
  const Movie other = NewMovie(newMovieActive);
  const MemoryTrack still(other, 'vide', {0, 0, 40, 100});
  still.add(std::vector<RGBColor>(100, black), GetMovieTimeScale(other));
  EXPECT_EQ(UXMovieViewSetMovie(view, other), noErr);
  wait(1);
  EXPECT_EQ(colorAt(50, 20), 'k') << "the old movie plays on, but not here";

  // The second view lies on the same place as the first and starts with the fixture's movie.
  // Giving it the other movie takes that away from the first view, which is left with none.
  const UXViewRef next = makeView();
  EXPECT_EQ(UXMovieViewSetMovie(next, other), noErr);
  EXPECT_EQ(UXMovieViewGetMovie(view), nullptr);
  UXViewRemoveFromSuperview(view);
  EXPECT_TRUE(GetMovieActive(other)) << "its old view takes nothing away";
  wait(0.1);
  EXPECT_EQ(colorAt(50, 20), 'k');
  // The view goes before the movie it shows is disposed of.
  UXViewRemoveFromSuperview(next);
  DisposeMovie(other);
}

TEST_F(MovieViews, FollowTheirControllers) {
  static UXRect best;
  const UXViewRef view = makeView();
  const UXRect wide{{0, 0}, 200, 56};
  UXViewSetFrame(view, &wide);
  // Keeps the size the event carries in the static best, since a lambda without captures cannot
  // reach locals.
  const EventHandlerProcedure hear = [](EventHandlerCallRef, EventRef event, Word) -> OSErr {
    return GetEventParameter(event, optimalBoundsParameter, floatRectType, sizeof best, &best);
  };
  InstallEventHandler(GetControlEventTarget(view), hear, {&movieViewGotMovie, 1}, nullptr, nullptr);
  // The view already has this movie, so it is taken away first to make the next call a real
  // change. The event of that next call is the one best is compared with.
  UXMovieViewSetMovie(view, nullptr);
  UXMovieViewSetMovie(view, movie);
  EXPECT_EQ(best, (UXRect{{0, 0}, 100, 56})) << "what the movie wants, not what the view has";

  const ComponentInstance controller = UXMovieViewGetMovieController(view);
  // The bar's 16 rows are added to the movie's height: 96 for the first round and 56 for the
  // second, which also restores the size the rest of the test needs.
  for (const std::int16_t height : {std::int16_t{80}, std::int16_t{40}}) {
    const Rect box{0, 0, height, 100};
    SetMovieBox(movie, &box);
    MCMovieChanged(controller, movie);
    EXPECT_EQ(best, (UXRect{{0, 0}, 100, height + 16.f})) << "whoever gives it room hears of its new size";
  }
  // Hiding the bar through the controller must show in the view's attributes, just as changing the
  // attributes hides the bar.
  EXPECT_EQ(MCSetVisible(controller, false), noErr);
  EXPECT_FALSE(UXMovieViewGetAttributes(view) & movieViewShowsController);
  wait(0.1);
  EXPECT_EQ(colorAt(50, 50), 'r') << "the pictures have the place of the bar";
  MCSetVisible(controller, true);
  EXPECT_TRUE(UXMovieViewGetAttributes(view) & movieViewShowsController);

  MCSetControllerAttached(controller, true);
  const UXRect aside{{30, 0}, 100, 56};
  UXViewSetFrame(view, &aside);
  wait(0.1);
  EXPECT_EQ(colorAt(60, 20), 'r') << "both go with the view";
  UXViewSetFrame(view, &wide);

  // Playing from the very end would stop at once, so the view goes back to the beginning first.
  SetMovieTimeValue(movie, GetMovieDuration(movie));
  EXPECT_EQ(UXMovieViewPlay(view), noErr);
  EXPECT_LT(GetMovieTime(movie, nullptr), GetMovieDuration(movie) / 2) << "again from the start";
  DisposeMovie(std::exchange(movie, nullptr));
  wait(0.1);
  EXPECT_EQ(colorAt(50, 20), '.') << "its last picture went with it";
}

TEST_F(MovieViews, LetTheUserSelectInTheBar) {
  const UXViewRef view = makeView(movieViewShowsController | movieViewIsServed | movieViewIsEditable);
  wait(0.1);
  InputScript script;
  // Dragging along the bar with the shift key down, from column 40 to column 70 of the window,
  // selects the time between.
  script.press(keyShift).moveMouse({148, 140}).pressButton().at(0.1).moveMouse({148, 170});
  script.at(0.2).releaseButton().release(keyShift);
  wait(0.4);
  TimeValue start = 0, duration = 0;
  GetMovieSelection(movie, &start, &duration);
  EXPECT_GT(start, 0);
  EXPECT_GT(duration, 0);
  std::uint32_t info = 0;
  MCGetControllerInfo(UXMovieViewGetMovieController(view), &info);
  EXPECT_TRUE(info & controllerCanCopy);
  EXPECT_EQ(GetMovieTime(movie, nullptr), start + duration) << "the user sees where the selection ends";
}

TEST_F(MovieViews, TakeClicksInModalDialogs) {
  const Big<std::int16_t> none = -1;
  Handle items = nullptr;
  // An item list begins with the number of its items less one, so -1 makes an empty one. The
  // button is inserted after it and becomes item 1.
  PtrToHand(&none, &items, sizeof none);
  InputScript script;  // dialogs for nobody are not made
  // The dialog has its upper left corner where the window has it, so playButton hits the view in
  // its new place as well. The dialog's own button begins at row 100, below the view.
  const Rect bounds{100, 100, 250, 300}, button{100, 10, 120, 80};
  const DialogRef dialog =
      NewFeaturesDialog(nullptr, &bounds, nullptr, true, 1, inFrontOfAll, false, {}, items, 0);
  InsertDialogItem(dialog, 0, buttonItem, nullptr, &button);
  SetDialogDefaultItem(dialog, 1);
  const UXViewRef view = makeView();
  // The first window holds the only reference, and moving the view to another parent can drop it.
  // This one keeps the view alive meanwhile.
  UXViewRetain(view);
  UXViewAddSubview(UXViewGetRoot(GetDialogWindow(dialog)), view);
  UXViewRelease(view);
  // First the click on the play button, then the return key, which presses the default button and
  // so ends the loop below.
  script.at(0.2).moveMouse(playButton).pressButton().at(0.3).releaseButton().at(0.6).type(keyReturn, 13);
  std::int16_t item = 0;
  while (item != 1) ModalDialog(nullptr, &item);
  EXPECT_NE(GetMovieRate(movie), 0);
  DisposeDialog(dialog);
}

TEST_F(MovieViews, LoseWhatTheyShowAtAnyTime) {
  UXViewRef shown = nullptr;
  // Each of these leaves null behind or brings the movies up again, so that TearDown can follow
  // any pair of them.
  const std::function<void()> ends[] = {
      [&] { DisposeMovie(std::exchange(movie, nullptr)); },
      [&] { UXViewRemoveFromSuperview(shown); },
      [&] { DisposeWindow(std::exchange(window, nullptr)); },
      [&] { ExitMovies(), EnterMovies(), movie = nullptr; },
  };
  // From outside, and in a callback of the movie's controller before and after it does something.
  constexpr std::uint32_t moments[] = {0, ControllerNotification::before, ControllerNotification::after};
  // Two kinds of host, four ends followed by each of the four, and three moments make 96 rounds.
  // The pairs include the same end twice, so each also meets something that has already gone.
  for (const bool isControl : {false, true}) {
    for (const auto& first : ends) {
      for (const auto& second : ends) {
        for (const std::uint32_t moment : moments) {
          if (isControl) {
            ASSERT_EQ(CreateMovieControl(window, nullptr, movie, movieControlTakesKeys, &shown), noErr);
          } else {
            shown = makeView();
          }
          ComponentInstance controller = nullptr;
          // Asked for by tag, because this way works alike for a view and for a control.
          GetControlData(shown, 0, 'mc  ', sizeof controller, &controller, nullptr);
          MCDoAction(controller, controllerPlay, 0x10000);
          wait(0.1);
          // Both this and the notification must live through the wait below, as the callback
          // reaches them through pointers.
          std::function<void()> end = [&] { first(), second(); };
          ControllerNotification notification{
              0,
              [](Word, Word action, Word, Word, Word, Word end) -> ComponentResult {
                // Waits for the idle action and moves the function out before running it. It
                // therefore runs only once, even if its calls bring about further actions.
                const auto run = action.to<std::int16_t>() == controllerIdle
                                     ? std::exchange(*end.to<std::function<void()>*>(), nullptr)
                                     : nullptr;
                if (run) run();
                return 0;
              },
              &end, moment};
          if (moment) {
            MCDoAction(controller, controllerAddNotification, &notification);
          } else {
            end();
          }
          wait(0.2);
          // The view survives if neither the removal nor the window's disposal was among the two
          // ends. It then has no movie, but must still accept a new one.
          if (!isControl && IsValidView(shown)) {
            EXPECT_EQ(UXMovieViewGetMovie(shown), nullptr);
            EXPECT_EQ(UXMovieViewSetMovie(shown, nullptr), noErr) << "it is still good";
            wait(0.1);
          }
          // The ends have used up the movie or the window, so each round starts with new ones.
          TearDown();
          SetUp();
        }
      }
    }
  }
}

// The program hears of every action, also of the question how fast the film plays.
TEST_F(MovieViews, MayLoseTheirMovieWhenTheyArePlayed) {
  // Playing from the end sends these actions one after the other, and each round disposes of the
  // movie during another of them. The view must notice that and not touch the movie afterwards.
  for (const ControllerAction moment : {controllerGetRate, controllerGoToTime, controllerPrerollAndPlay}) {
    const UXViewRef view = makeView();
    GoToEndOfMovie(movie);  // from where it has to go back first
    // The exchange sets the member to null, so the action may come a second time without the same
    // movie being disposed of twice.
    std::function<void()> dispose = [&] { DisposeMovie(std::exchange(movie, nullptr)); };
    struct Listener {
      ControllerAction moment;
      std::function<void()>& act;
    } listener{moment, dispose};
    const MCActionFilterWithRefConUPP filter = [](Word, Word action, Word, Word data) -> ComponentResult {
      const Listener& listener = *data.to<const Listener*>();
      if (action == Word(listener.moment)) listener.act();
      return 0;
    };
    MCSetActionFilterWithRefCon(UXMovieViewGetMovieController(view), filter, &listener);
    UXMovieViewPlay(view);
    EXPECT_EQ(movie, nullptr) << moment;
    EXPECT_EQ(UXMovieViewGetMovie(view), nullptr);
    wait(0.1);
    TearDown();
    SetUp();
  }
}

TEST_F(MovieViews, SayWhatTheyAre) {
  // The bar is the first subview, and the pictures come after it.
  const UXViewRef view = makeView(), pictures = UXViewGetNextView(UXViewGetFirstSubview(view));
  // Sends a question with a name and room for an answer to the pictures, and reads the answer from
  // the same event. The handler may put a new string there, as for the role, or fill the mutable
  // one it was given, as for the action's description.
  const auto ask = [&](EventType type, OSType nameParameter, MRStringRef name, OSType answerParameter,
                       MRStringRef answer) {
    const EventRef event = CreateEvent(type, GetCurrentEventTime());
    SetEventParameter(event, nameParameter, stringType, sizeof name, &name);
    SetEventParameter(event, answerParameter, stringType, sizeof answer, &answer);
    EXPECT_EQ(SendEventToEventTargetOnly(event, GetControlEventTarget(pictures)), noErr);
    GetEventParameter(event, answerParameter, stringType, sizeof answer, &answer);
    char text[40] = "";
    MRStringGetCString(answer, text, sizeof text, encodingASCII);
    ReleaseEvent(event);
    return std::string(text);
  };
  EXPECT_EQ(
      ask(accessibleAttribute, attributeNameParameter, MRLiteral("AXRole"), attributeValueParameter, nullptr),
      "AXImage");
  const Owned<MRMutableStringRef> words(MRStringCreateMutable(nullptr, 0));
  EXPECT_EQ(ask(accessibleActionDescription, actionNameParameter, MRLiteral("AXPress"),
                actionDescriptionParameter, words),
            "press");
  ask(accessibleActionPerformed, actionNameParameter, MRLiteral("AXPress"), 'none', MRLiteral(""));
  EXPECT_NE(GetMovieRate(movie), 0);
}

// The display link has a thread of its own.
TEST_F(MovieViewThreads, ShowPicturesOnASurfaceOfTheGraphicsProcessor) {
  // Sets up a framework with the test's own graphics library in the scratch folder, before the
  // view looks for one. Its Info gives the identifier by which the bundle is found below.
  const std::filesystem::path bundle =
      scratchFolder() / "halden/System/Library/Frameworks/Graphics.framework";
  std::filesystem::create_directories(bundle);
  std::ofstream(bundle / "Info") << "identifier = velmar.vgl\nexecutable = Graphics\n";
  std::filesystem::create_symlink(UI_TEST_GRAPHICS, bundle / "Graphics");
  auto* const find = reinterpret_cast<GraphicsRecord* (*)()>(
      MRBundleGetFunction(MRBundleFind(MRLiteral("velmar.vgl")), MRLiteral("graphicsRecord")));
  ASSERT_NE(find, nullptr);
  const GraphicsRecord& graphics = *find();

  const UXViewRef view = makeView();
  wait(0.1);
  EXPECT_EQ(graphics.contexts, 1);
  // The place is x, y, width and height, with y counted from the bottom: the 16 rows below the
  // pictures belong to the bar.
  EXPECT_EQ(std::vector(graphics.place, graphics.place + 4), (std::vector{0, 16, 100, 40}));
  MCDoAction(UXMovieViewGetMovieController(view), controllerSetLooping, true);
  UXMovieViewPlay(view);
  // The pictures come from another thread, so each round passes one tick and gives up the
  // processor for a while. 4000 ticks are over a minute, much more than the 4 s of the film, which
  // is why it was set to loop.
  for (int i = 0; i < 4000 && graphics.pictures == 0; ++i) {
    wait(0.02);
    KMMLYieldCPUTime(5);
  }
  EXPECT_GT(graphics.pictures, 0);

  // What the processor cannot show is drawn into the window, and comes back to it afterwards.
  UXMovieViewPause(view);
  const UXRect right{{50, 0}, 50, 56};
  UXViewSetFrame(view, &right);
  wait(0.1);
  // With 3 the context has to go and the pictures appear in the window itself; with 0 a context
  // comes back. Only in the first case is the window's own pixel checked, as the pictures are
  // otherwise on the surface.
  for (const std::uint32_t compositor : {3u, 0u}) {
    KMSetMovieProperty(movie, 'visu', 'cmpf', sizeof compositor, &compositor);
    // Looked at both before and after events are handled, since the switch must at no moment draw
    // into the left half that the view no longer covers.
    EXPECT_EQ(colorAt(20, 20), '.') << "it keeps its place";
    wait(0.1);
    EXPECT_EQ(colorAt(20, 20), '.');
    EXPECT_EQ(graphics.contexts, compositor ? 0 : 1);
    EXPECT_TRUE(!compositor || colorAt(70, 20) != '.');
  }
  UXViewRemoveFromSuperview(view);
  EXPECT_EQ(graphics.contexts, 0);
}

TEST_F(MovieViews, ControlsDoTheSame) {
  ControlRef control = nullptr;
  // An empty rectangle gives only the corner; the control takes its size from the movie.
  const Rect corner{0, 0, 0, 0};
  EXPECT_EQ(CreateMovieControl(nullptr, nullptr, movie, 0, &control), paramErr);
  ASSERT_EQ(CreateMovieControl(window, &corner, movie, movieControlTakesKeys, &control), noErr);
  Rect bounds{};
  GetControlBounds(control, &bounds);
  EXPECT_EQ(bounds, (Rect{0, 0, 56, 100})) << "the movie with its bar";
  click(playButton);
  wait(0.9);
  EXPECT_EQ(colorAt(50, 20), 'g');

  Movie shown = nullptr;
  ComponentInstance controller = nullptr;
  EXPECT_EQ(GetControlData(control, 0, movieControlMovie, sizeof shown, &shown, nullptr), noErr);
  EXPECT_EQ(shown, movie);
  GetControlData(control, 0, movieControlController, sizeof controller, &controller, nullptr);
  const std::uint8_t manual = 1;
  EXPECT_EQ(SetControlData(control, 0, movieControlManual, 1, &manual), noErr);

  // Control and controller keep the same size, whoever changes it.
  const Rect larger{0, 0, 96, 200};
  SetControlBounds(control, &larger);
  MCGetControllerBoundsRect(controller, &bounds);
  EXPECT_EQ(bounds, larger);
  // Now the other way round: the controller is changed, and the control has to follow.
  const Rect smaller{0, 0, 56, 100};
  MCSetControllerBoundsRect(controller, &smaller);
  GetControlBounds(control, &bounds);
  EXPECT_EQ(bounds, smaller);
  MCSetControllerAttached(controller, false);
  GetControlBounds(control, &bounds);
  EXPECT_EQ(bounds, smaller) << "the movie is still in it";

  // The keys go to the one that was clicked last.
  const Movie other = NewMovie(newMovieActive);
  // Also empty, and placed at row 60, below the first control, which ends at row 56. The click
  // further down thus hits only the first.
  const Rect below{60, 0, 60, 0};
  ControlRef second = nullptr;
  ASSERT_EQ(CreateMovieControl(window, &below, other, movieControlTakesKeys, &second), noErr);
  // Rate 0 stops the movie, so that a rate other than 0 at the end can only come from the space
  // bar.
  MCDoAction(controller, controllerPlay, 0);
  click({120, 150});
  InputScript script;
  script.type(49, ' ');
  wait(0.1);
  EXPECT_NE(GetMovieRate(movie), 0);

  // The control takes its controller with it but not the movie, which is left for TearDown.
  DisposeControl(control);
  EXPECT_FALSE(isOpenInstance(controller)) << "it went with the control";
  DisposeControl(second);
  DisposeMovie(other);
}
