/*
 * Tests movie controllers from creation through actions, placement and editing to their disposal,
 * and after them wired actions and a few services of a movie: its XML list, its information dialog
 * and its parent track. Some tests drive the controller that NewMovieController supplies by
 * itself. The OwnController tests register a component whose operations append a word to
 * `told.log` for what they are asked, so that a whole order of calls is compared as one string.
 * The component also answers from `told`, which is global and is reset by the fixture before the
 * test body runs.
 */
#include "kinemo/controllers.h"

#include <bit>

#include "host/menus.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/calls/note_allocator.h"
#include "kinemo/calls/standard.h"
#include "movie/records.h"
#include "tests/movie/pictures.h"
#include "tests/movie/video.h"
#include "tests/support/host_folder.h"

namespace {

// A controller that writes down what it is told.
struct Told {
  // Each word is followed by a space, so an expected log ends in a space too.
  std::string log;
  // The answer of `position`; setting it makes the set-up fail after the movie and the idle
  // manager have been handed over.
  OSErr positionError = noErr;
  // Kept by setMovie and given back by getMovie, whatever index is asked for.
  Movie movie = nullptr;
  // Action 39 reads this and action 38 replaces it, so a caller that changes single bits finds the
  // others as it left them. The bit 0x200 is there from the start and runs through the logs, as in
  // 4200 and 211.
  std::uint32_t flags = 0x200;
  KMIdleManager idleManager = nullptr;
} told;

// Answers noErr, so that an operation can write down its call and succeed in one statement.
OSErr note(const std::string& word) {
  told.log += word + ' ';
  return noErr;
}
// Eight digits of a 32-bit number and the closing zero fill the nine characters exactly.
std::string hex(std::uint32_t number) {
  char text[9];
  std::snprintf(text, sizeof text, "%x", number);
  return text;
}

// Writes the horizontal coordinate first, while a Rect begins with its top: the place {5, 10, ...}
// shows up as "movie@10,5".
OSErr setMovie(Word, Movie movie, Word, Point where) {
  told.movie = movie;
  return note("movie@" + std::to_string(where.h) + "," + std::to_string(where.v));
}
Movie getMovie(Word, std::int16_t) { return told.movie; }
OSErr removeMovies(Word) { return note("remove"); }
// Action 36 with parameter 1 is written as "36:1", and action 38 with 0x4200 as "flags4200",
// without a colon.
OSErr doAction(Word, std::int16_t action, Word parameter) {
  if (action == 39) {
    *parameter.to<std::uint32_t*>() = told.flags;
    // Reading the flags leaves no word in the log, so the expected strings show just the changes.
    return noErr;
  }
  if (action == 38) told.flags = parameter.to<std::uint32_t>();
  return note((action == 38 ? "flags" : std::to_string(action) + ":") + hex(parameter.to<std::uint32_t>()));
}
OSErr setAttached(Word, bool attached) { return note(attached ? "attached" : "detached"); }
OSErr setVisible(Word, bool visible) { return note(visible ? "visible" : "hidden"); }
// Writes the right edge of the movie's rectangle, then bottom and right of the bar's:
// "place200/16x160:24" is 200, 16 by 160, and flags 0x24.
OSErr position(Word, const Rect* movie, const Rect* bar, std::uint32_t flags) {
  note("place" + std::to_string(movie->right) + "/" + std::to_string(bar->bottom) + "x" +
       std::to_string(bar->right) + ":" + hex(flags));
  // The word is written before the answer is given, so a placement that fails is in the log as
  // well.
  return told.positionError;
}
// A null manager means that the earlier one is taken away, and is written as "noidle".
OSErr setIdleManager(Word, KMIdleManager manager) {
  told.idleManager = manager;
  return note(manager ? "idle" : "noidle");
}
// Reads one byte of the value, and that just for '!url'. A caller has to hand over at least one
// byte there.
OSErr setProperty(Word, OSType, OSType property, std::uint32_t, const std::uint8_t* value) {
  return note(property == '!url' ? "url" + std::to_string(*value) : "other");
}

// Passed to RegisterComponent as the whole of what this component can do; receiveCall adapts the
// typed functions above to the form of an operation.
constexpr ComponentOperation operations[] = {
    {MCSetMovieSelector, receiveCall<setMovie>},
    {MCGetIndMovieSelector, receiveCall<getMovie>},
    {MCRemoveAllMoviesSelector, receiveCall<removeMovies>},
    {MCDoActionSelector, receiveCall<doAction>},
    {MCSetControllerAttachedSelector, receiveCall<setAttached>},
    {MCSetVisibleSelector, receiveCall<setVisible>},
    {MCPositionControllerSelector, receiveCall<position>},
    {MCSetIdleManagerSelector, receiveCall<setIdleManager>},
    {KMSetComponentPropertySelector, receiveCall<setProperty>},
};

// The movie asks for the controller above.
class OwnController : public testing::Test {
 protected:
  // The four bytes "test" stored as 'ctyp' equal the subtype of the registered component, and by
  // them NewMovieController comes to this component instead of the standard one.
  OwnController()
      : component_(RegisterComponent(
            {{'play', 'test', 'test', componentIsThreadSafe, 0}, 1, "Controller", operations})) {
    movie.add({0, 0, 20, 30});
    SetUserDataItem(GetMovieUserData(movie), "test", 4, 'ctyp', 1);
    // Comes last, so that nothing is left of an earlier test and the flags are 0x200 again.
    told = {};
  }
  // Registration holds for the whole process; without this the component would still be found by
  // later tests.
  ~OwnController() override { UnregisterComponent(component_); }

  const PictureMovie movie;
  // Top 5, left 10, bottom 100, right 200.
  const Rect place{5, 10, 100, 200};

 private:
  Component component_;
};

// Goes by the subtype alone, which is 'test' for the component of OwnController.
bool isStandard(ComponentInstance controller) {
  ComponentDescription description{};
  GetComponentInfo(controller, &description, nullptr);
  return description.subtype == 0x00737464;
}

}  // namespace

// A player ends its movie, or its window with the controller, when it hears of an action.
TEST(MovieControllers, MayEndWhileTheyAct) {
  // These are static because the procedure below becomes a plain function pointer and can capture
  // nothing.
  static Movie playing;
  static bool endsController;
  ASSERT_EQ(EnterMovies(), noErr);
  const ControllerAction actions[] = {controllerIdle, controllerPlay, controllerStep, controllerSetLooping};
  // Two moments, four actions and two ways of ending make 16 rounds, each with a new movie and a
  // new controller.
  for (const std::uint32_t when : {ControllerNotification::before, ControllerNotification::after}) {
    for (const ControllerAction action : actions) {
      for (const bool isController : {false, true}) {
        endsController = isController;
        playing = NewMovie(newMovieActive);
        const Rect place{0, 0, 40, 100};
        ComponentInstance controller = NewMovieController(playing, &place, 0);
        ASSERT_NE(controller, nullptr);
        // Registered by its address and local to this round, so it has to stay in place until the
        // controller is gone.
        ControllerNotification end{0,
                                   [](Word controller, Word, Word, Word, Word, Word) -> ComponentResult {
                                     if (endsController)
                                       DisposeMovieController(controller.to<ComponentInstance>());
                                     // The variable is emptied before DisposeMovie runs. If the
                                     // disposal leads back into this procedure, the movie is not
                                     // disposed of a second time.
                                     if (playing) DisposeMovie(std::exchange(playing, nullptr));
                                     return 0;
                                   },
                                   nullptr, when};
        MCDoAction(controller, controllerAddNotification, &end);
        MCDoAction(controller, action, 1);
        // Null shows that the procedure was really called.
        EXPECT_EQ(playing, nullptr);
        // The controller has ended itself in this round and may be neither asked nor disposed of.
        if (isController) continue;
        // A controller may outlive its movie and then holds none.
        EXPECT_EQ(MCGetIndMovie(controller, 0), 0);
        // The controller still knows `end`; without a procedure there is nothing left to call
        // during the disposal.
        end.procedure = nullptr;
        DisposeMovieController(controller);
      }
    }
  }
}

TEST(MovieControllers, TellTheirFilterOfActionsAndOfTheEnd) {
  const PictureMovie movie;
  movie.add({0, 0, 4, 4});
  const Rect place{0, 0, 20, 100};
  ComponentInstance controller = NewMovieController(movie, &place, 0);
  // Static for the filter without captures, and cleared because its content would outlast a
  // repetition of the test.
  static std::string actions;
  actions.clear();
  const MCActionFilterWithRefConUPP filter = [](Word, Word action, Word, Word stopped) -> ComponentResult {
    // Idling is left out, so that the list does not depend on how often the controller is served.
    if (action.to<int>() != controllerIdle) actions += std::to_string(action.to<int>()) + ' ';
    // A true answer says that the filter has dealt with the action. The reference constant carries
    // controllerSetVolume, so the volume is stopped and the other actions go on to the controller.
    return action.to<int>() == stopped.to<int>();
  };
  EXPECT_EQ(MCSetActionFilterWithRefCon(controller, filter, int{controllerSetVolume}), noErr);
  const std::int16_t before = GetMovieVolume(movie);
  // The 1 is the filter's own answer, and the volume must stay as it was.
  EXPECT_EQ(MCDoAction(controller, controllerSetVolume, before / 2), 1);
  EXPECT_EQ(GetMovieVolume(movie), before) << "the filter has done it";
  // 0x10000 is the rate 1.0 in 16.16 fixed point.
  MCDoAction(controller, controllerPlay, 0x10000);
  // Moves the playing movie to its end, which the controller can then notice when it is served.
  SetMovieTimeValue(movie, GetMovieDuration(movie));
  MCIdle(controller);
  EXPECT_EQ(actions, "14 8 8 86 ");
  EXPECT_EQ(MCSetActionFilterWithRefCon(controller, nullptr, nullptr), noErr);

  // The two tokens differ at first, so equality below can come only from what the controller has
  // stored.
  KMObjectToken token{7}, kept{};
  EXPECT_EQ(KMSetComponentProperty(controller, 'objt', 'tokn', sizeof token, &token), noErr);
  EXPECT_EQ(KMGetComponentProperty(controller, 'objt', 'tokn', sizeof kept, &kept, nullptr), noErr);
  EXPECT_EQ(kept, token);
  DisposeMovieController(controller);
}

TEST(MovieControllers, TheStandardOneHoldsAndPlacesTheMovie) {
  const PictureMovie movie;
  Track track = movie.add({0, 0, 20, 30});
  // Fetched before there is a controller, to be compared with what the movie has during its life
  // and after it.
  KMIdleManager own = GetMovieIdleManager(movie);
  const Rect place{5, 10, 45, 100};
  ComponentInstance controller = NewMovieController(movie, &place, movieAtTopLeft | controllerHidden);
  ASSERT_TRUE(isStandard(controller)) << GetMoviesError();
  EXPECT_EQ(Word(MCGetIndMovie(controller, 0)).to<Movie>(), movie.movie);
  EXPECT_EQ(MCGetVisible(controller), 0);
  EXPECT_EQ(MCIsControllerAttached(controller), 1);
  Rect box;
  GetMovieBox(movie, &box);
  // The movie of 20 by 30 begins at the top left of the place: 5 + 20 = 25 and 10 + 30 = 40.
  EXPECT_EQ(box, (Rect{5, 10, 25, 40}));
  EXPECT_EQ(MCPositionController(controller, &place, nullptr, 0), noErr);
  GetMovieBox(movie, &box);
  // Without movieAtTopLeft the movie is centred in the place of 40 by 90: top 5 + (40 - 20) / 2 =
  // 15, left 10 + (90 - 30) / 2 = 40. The hidden bar takes no height away.
  EXPECT_EQ(box, (Rect{15, 40, 35, 70}));

  KMIdleManager ofController = GetMovieIdleManager(movie);
  EXPECT_NE(ofController, own);
  // Both the movie's own manager and that of its media must be quiet, or either could make the
  // controller's manager due.
  for (KMIdleManager manager : {own, (*GetTrackMedia(track))->idleManager}) {
    KMIdleManagerSetNextIdleTimeNever(manager);
  }
  // Starts as the opposite of what is expected, so the call has to write it.
  bool isDue = true;
  KMIdleManagerNeedsAnIdle(ofController, &isDue);
  EXPECT_FALSE(isDue);
  // Just the movie's own manager is woken; the controller's must become due through it.
  KMIdleManagerSetNextIdleTimeNow(own);
  KMIdleManagerNeedsAnIdle(ofController, &isDue);
  EXPECT_TRUE(isDue) << "the controller is served when the movie must be";

  const bool follows = true;
  EXPECT_EQ(KMSetMovieProperty(movie, 'wire', '!url', sizeof follows, &follows), noErr)
      << "the movie keeps it for a controller that has no properties";
  DisposeMovieController(controller);
  EXPECT_EQ(GetMovieIdleManager(movie), own);
  TimeValue wait = -1;
  KMGetTimeUntilNextTask(&wait, 1000);
  // `own` was made due above. Now that it is the movie's manager again, the wait of the whole
  // library is 0.
  EXPECT_EQ(wait, 0) << "the movie is served by itself again";
}

TEST(MovieControllers, TheBarShowsWhatHasPlayedAndHasNoGapWithoutSound) {
  const PictureMovie movie;
  // As wide as the place, and 20 high, which leaves rows 20 to 36 for the bar.
  const MemoryTrack track(movie, 'vide', {0, 0, 20, 240});
  track.add({red}, 100);
  constexpr Rect bounds{100, 100, 300, 400}, place{0, 0, 36, 240};
  WindowRef window = nullptr;
  CreateNewWindow(documentWindow, 0, &bounds, &window);
  ShowWindow(window);
  SetMovieGWorld(movie, GetWindowPort(window), nullptr);
  const ComponentInstance controller = NewMovieController(movie, &place, movieAtTopLeft);
  // Half of the 100 units, so the left half of the bar counts as played.
  SetMovieTimeValue(movie, 50);
  MCDraw(controller, window);
  const auto brightnessAt = [&](int h) {
    RGBColor color;
    // Row 28 is the middle of the bar.
    GetPixel(*GetPortPixMap(GetWindowPort(window)), static_cast<std::int16_t>(h), 28, &color);
    // Colour components have 16 bits; the upper eight are enough to compare.
    return color.red >> 8;
  };
  // Column 60 lies in the played half and column 170 in the other one.
  EXPECT_LT(brightnessAt(60), brightnessAt(170));
  // The search goes left over bright pixels and stops at the first dark one. It must find that
  // within the last columns, where a space kept free for a sound button would be bright.
  int last = 238;  // before the frame
  while (last > 0 && brightnessAt(last) > 0x60) --last;
  EXPECT_GT(last, 220) << "a button for steps";
  DisposeMovieController(controller);
  // The movie outlives the window, so it gets its own port back before the window goes.
  SetMovieGWorld(movie, movie.port, nullptr);
  DisposeWindow(window);
}

// What programs ask that leave a window to their controller.
TEST(MovieControllers, ServeProgramsThatAskForEverything) {
  const PictureMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 40, 100});
  track.add({red}, 60);
  track.add({green}, 60);
  // This place is empty; with movieAtTopLeft it gives just the corner, and the size comes from the
  // movie.
  constexpr Rect bounds{100, 100, 300, 400}, place{10, 20, 10, 20};
  WindowRef window = nullptr;
  CreateNewWindow(documentWindow, 0, &bounds, &window);
  ShowWindow(window);
  SetMovieGWorld(movie, GetWindowPort(window), nullptr);
  ComponentInstance controller = NewMovieController(movie, &place, movieAtTopLeft);
  // Takes the region in the answer into its ownership and keeps nothing but its bounds.
  const auto boundsOf = [](ComponentResult answer) {
    const OwnedHandle region(Word(answer).to<Handle>());
    Rect around{};
    GetRegionBounds(reinterpret_cast<RgnHandle>(region.operator Handle()), &around);
    return around;
  };
  // From row 10 come 40 rows of movie and 16 of bar, up to 66; from column 20 come 100 columns, up
  // to 120.
  constexpr Rect all{10, 20, 66, 120};
  EXPECT_EQ(boundsOf(MCGetControllerBoundsRgn(controller)), all);
  EXPECT_EQ(boundsOf(MCGetWindowRgn(controller, window)), all);
  EXPECT_EQ(boundsOf(MCGetWindowRgn(controller, nullptr)), Rect{});
  bool isInside = false;
  // A Point has its vertical part first: row 60 is within the bar's rows 50 to 66, row 70 is below
  // them.
  EXPECT_EQ(MCPtInController(controller, {60, 30}, &isInside), noErr);
  EXPECT_TRUE(isInside) << "the bar";
  MCPtInController(controller, {70, 30}, &isInside);
  EXPECT_FALSE(isInside);
  EXPECT_EQ(MCAdjustCursor(controller, window, {60, 30}, 0), 1);
  EXPECT_EQ(MCAdjustCursor(controller, window, {70, 30}, 0), 0);
  ValidWindowRect(window, &bounds);
  EXPECT_EQ(MCInvalidate(controller, window, nullptr), noErr);

  SetMovieTimeValue(movie, 30);
  TimeScale scale = 0;
  EXPECT_EQ(MCGetCurrentTime(controller, &scale), 30);
  EXPECT_EQ(scale, GetMovieTimeScale(movie));
  RgnHandle clip = nullptr;
  const OwnedHandle left(reinterpret_cast<Handle>(NewRgn()));
  // SetRectRgn takes left, top, right, bottom: columns 20 to 50 over the full height of movie and
  // bar.
  SetRectRgn(Word(left).to<RgnHandle>(), 20, 10, 50, 66);
  EXPECT_EQ(MCSetClip(controller, left, nullptr), noErr);
  EXPECT_EQ(MCGetClip(controller, &clip, nullptr), noErr);
  EXPECT_TRUE(EqualRgn(clip, Word(left).to<RgnHandle>()));
  // MCGetClip hands over a region that belongs to the caller.
  DisposeRgn(clip);
  MCSetClip(controller, nullptr, nullptr);

  // The edit menu goes by what can be done.
  const MenuRef menu = NewMenu(1, ConstStr255Param("\4Edit"));
  // Octal 12 is the length 10 of the text, and the semicolon parts it into two items.
  AppendMenu(menu, ConstStr255Param("\12Copy;Paste"));
  SetMenuItemCommandID(menu, 1, 'copy');
  SetMenuItemCommandID(menu, 2, 'past');
  MCEnableEditing(controller, true);
  EXPECT_EQ(MCSetUpEditMenu(controller, 0, menu), noErr);
  // No selection has been made in this movie yet, so there is nothing to copy.
  EXPECT_FALSE(IsMenuItemEnabled(menu, 1));
  EXPECT_TRUE(IsMenuItemEnabled(menu, 2));
  DisposeMenu(menu);
  Str255 name{};
  EXPECT_EQ(MCGetMenuString(controller, 0, editMenuCopy, name), 0);
  // The name is a Pascal string: its first byte is the length.
  EXPECT_EQ(std::string(name + 1, name + 1 + name[0]), "Copy");

  // Beside what is there, as long as the selection: the movie keeps its length.
  SetMovieSelection(movie, 0, 60);
  const Movie part = Word(MCCopy(controller)).to<Movie>();
  // The part of 60 units has to fit into the 30 from 60 to 90, within the 120 of the movie. The
  // last argument of MCAddMovieSegment asks for that scaling.
  SetMovieSelection(movie, 60, 30);
  const TimeValue whole = GetMovieDuration(movie);
  EXPECT_EQ(MCAddMovieSegment(controller, part, true), noErr);
  EXPECT_EQ(GetMovieDuration(movie), whole);
  DisposeMovie(part);

  EXPECT_EQ(MCCountMovies(controller), 1);
  // No movie is an error here and does not mean all movies.
  EXPECT_EQ(MCRemoveAMovie(controller, nullptr), paramErr);
  EXPECT_EQ(MCRemoveAMovie(controller, movie.movie), noErr);
  EXPECT_EQ(MCCountMovies(controller), 0);
  EXPECT_EQ(MCNewAttachedController(controller, movie.movie, window, {30, 40}), noErr);
  Rect box{};
  GetMovieBox(movie, &box);
  // The point {30, 40} becomes top and left, and the size stays 40 by 100.
  EXPECT_EQ(box, (Rect{30, 40, 70, 140}));
  DisposeMovieController(controller);
  SetMovieGWorld(movie, movie.port, nullptr);
  DisposeWindow(window);
}

TEST(MovieControllers, TurnTheVolumeByTheArrowKeys) {
  constexpr char up = 30, down = 31;
  const PictureMovie movie;
  constexpr Rect place{0, 0, 40, 100};
  const ComponentInstance controller = NewMovieController(movie, &place, movieAtTopLeft);
  MCDoAction(controller, controllerSetKeys, true);
  // A key moves the volume by 32. Upwards it stops at 256, so 240 becomes 256 and not 272, but a
  // louder 512 is left alone; downwards it stops at 0, so 16 becomes 0. A negative volume is a
  // muted one: up brings back 128 from -128, and down leaves it muted.
  const struct {
    std::int16_t before;
    char key;
    std::int16_t after;
  } cases[] = {{128, up, 160}, {240, up, 256},  {512, up, 512},    {512, down, 480},
               {16, down, 0},  {-128, up, 128}, {-128, down, -128}};
  for (const auto& c : cases) {
    SetMovieVolume(movie, c.before);
    MCKey(controller, c.key, nullptr);
    EXPECT_EQ(GetMovieVolume(movie), c.after) << c.before << " " << int{c.key};
  }
  DisposeMovieController(controller);
}

// Whoever cuts with a controller that is closed, or cannot do that, takes the error for the new movie.
TEST(MovieControllers, ThatAreClosedAnswerNoMovieAndNoRegion) {
  // The numbers of these errors are taken for a Movie and a region, as a client would that does
  // not look at the answer. The library has to recognise them as no handles without following
  // them.
  for (const ComponentResult error : {MCCut(nullptr), badSelector, ComponentResult{paramErr}}) {
    const auto movie = Word(error).to<Movie>();
    EXPECT_EQ(GetMovieTrackCount(movie), 0);
    EXPECT_EQ(GetMoviesError(), invalidMovie);
    DisposeMovie(movie);
    DisposeRgn(Word(error).to<RgnHandle>());
  }
}

// Compares the whole conversation between NewMovieController and a component, once with a visible,
// attached controller and once with a hidden, detached one.
TEST_F(OwnController, IsSetUpInOrder) {
  const std::uint8_t follows = 1;
  KMSetMovieProperty(movie, 'wire', '!url', sizeof follows, &follows);
  const MatrixRecord before = (*movie.movie)->matrix;
  ComponentInstance controller = NewMovieController(movie, &place, 0x24);
  ASSERT_NE(controller, nullptr);
  // The bit 0x4000 is set first and removed last, so it marks the time of the set-up: 200 becomes
  // 4200, then 4210 and 4211, and in the end 211. The movie is handed over before the idle
  // manager, and the placement follows both.
  EXPECT_EQ(told.log,
            "flags4200 url1 flags4210 attached movie@10,5 idle place200/16x160:24 flags4211 36:1 visible "
            "flags211 ");
  // The place was passed on to the component, which moves nothing, so the matrix of the movie must
  // be untouched.
  EXPECT_TRUE((*movie.movie)->matrix == before);
  // Empties the log but keeps the movie, for getMovie to answer with during the disposal.
  told = {.movie = movie};
  DisposeMovieController(controller);
  // The idle manager is taken back while the controller still has its movie.
  EXPECT_EQ(told.log, "noidle remove ");

  told = {};
  DisposeMovieController(NewMovieController(movie, &place, controllerDetached | controllerHidden | 0x10));
  // The same order with the opposite answers: "detached", "36:0" and "hidden". Here 14600 becomes
  // 10600 when 0x4000 goes at the end.
  EXPECT_EQ(told.log,
            "flags4200 url1 flags14600 detached movie@10,5 idle place200/16x160:418 flags14600 36:0 hidden "
            "flags10600 noidle remove ");
}

// The answer of the placement decides: after paramErr the standard controller takes over, but
// after -30552 there is none at all.
TEST_F(OwnController, ThatFailsIsReplaced) {
  told.positionError = paramErr;
  ComponentInstance controller = NewMovieController(movie, &place, 0);
  EXPECT_TRUE(isStandard(controller));
  EXPECT_EQ(GetMoviesError(), noErr);
  // The controller that failed has already got idle manager and movie, and both must be taken from
  // it.
  EXPECT_NE(told.log.find("noidle remove"), std::string::npos);
  DisposeMovieController(controller);

  told.positionError = -30552;
  EXPECT_EQ(NewMovieController(movie, &place, 0), nullptr) << "there is no memory for another one either";
  EXPECT_EQ(GetMoviesError(), memFullErr);
  // A failed attempt may not leave the movie with a controller.
  EXPECT_EQ((*movie.movie)->controller.instance, nullptr);
}

namespace {

// Written by both procedures below, so it shows their calls in order.
std::string acted;
OSErr answers = noErr;
// One function serves under several names, which arrive as its reference constant. The one named
// 'b' answers what the test has chosen, the others -5.
OSErr act(Movie, Word name, std::int32_t flags, KMAtomContainer) {
  acted += name.to<char>() + std::to_string(flags) + ' ';
  return name.to<char>() == 'b' ? answers : OSErr{-5};
}
// Removes itself in the middle of the round of calls. A procedure is found by function and name
// together, so the name is passed along.
OSErr actOnce(Movie movie, Word name, std::int32_t, KMAtomContainer) {
  acted += "once ";
  return RemoveMovieExecuteWiredActionsProc(movie, actOnce, name);
}

}  // namespace

TEST(WiredActions, AreOfferedToAllProcedures) {
  const PictureMovie movie;
  const OwnedHandle actions(QRMemNewHandle(0));
  // With nobody to ask, the answer is an error of its own.
  EXPECT_EQ(MovieExecuteWiredActions(movie, 0, actions), noActionProcedure);
  // The same function may be added under three names, but not twice under the same one.
  for (const char name : {'a', 'b', 'c'}) {
    EXPECT_EQ(AddMovieExecuteWiredActionsProc(movie, act, name), noErr);
    EXPECT_EQ(AddMovieExecuteWiredActionsProc(movie, act, name), paramErr) << "already there";
  }
  struct Case {
    OSErr answerOfB;
    std::int32_t flags;
    const char* acted;
    OSErr result;
  };
  // If 'b' answers noErr, 'c' is called with flag 1 and the result is noErr. If nobody does, 'c'
  // still sees 0 and the -5 comes back. If the caller passes flag 1, all three see it and the
  // result is -2157, whatever 'b' answers.
  for (const Case& c : {Case{noErr, 0, "a0 b0 c1 ", noErr}, Case{-1, 0, "a0 b0 c0 ", -5},
                        Case{noErr, 1, "a1 b1 c1 ", -2157}}) {
    answers = c.answerOfB;
    acted.clear();
    EXPECT_EQ(MovieExecuteWiredActions(movie, c.flags, actions), c.result);
    EXPECT_EQ(acted, c.acted);
  }
  // 'c' stays, so the list is 'c', actOnce and 'd' in the end.
  EXPECT_EQ(RemoveMovieExecuteWiredActionsProc(movie, act, 'a'), noErr);
  EXPECT_EQ(RemoveMovieExecuteWiredActionsProc(movie, act, 'a'), paramErr);
  EXPECT_EQ(RemoveMovieExecuteWiredActionsProc(movie, act, 'b'), noErr);
  AddMovieExecuteWiredActionsProc(movie, actOnce, 0);
  AddMovieExecuteWiredActionsProc(movie, act, 'd');
  acted.clear();
  EXPECT_EQ(MovieExecuteWiredActions(movie, 0, actions), noErr);
  // The removal answers noErr, so actOnce counts as having acted and 'd' gets flag 1.
  EXPECT_EQ(acted, "c0 once d1 ") << "one that removes itself does not hide the next";
  EXPECT_EQ(MovieExecuteWiredActions(movie, 0, nullptr), paramErr);
}

TEST(MovieServices, TheListBeginsWithWhatWasStored) {
  if (std::endian::native == std::endian::big) GTEST_SKIP() << "there is no XML parser";
  const PictureMovie movie;
  KMAtomContainer properties = nullptr;
  KMNewAtomContainer(&properties);
  // The 20 bytes are the text up to its line end, without the closing zero.
  KMInsertChild(properties, rootAtom, 'xml ', 1, 1, 20, "<title>Trip</title>\n", nullptr);
  (*movie.movie)->info.propertyAtom = properties;

  KMList list = nullptr, again = nullptr;
  EXPECT_EQ(GetMovieKMList(movie, &list), noErr);
  KMListElementRef root = nullptr;
  KMListElementRefNew(list, &root, 0);
  // The element found replaces the root in the same reference.
  EXPECT_EQ(KMListFindElementByName(root, "title", 1, root), noErr);
  KMListElementRefDispose(root);
  EXPECT_EQ(GetMovieKMList(movie, &again), noErr);
  // The second request gives the same list and builds no new one.
  EXPECT_EQ(again, list);
  EXPECT_EQ(GetMovieKMList(movie, nullptr), paramErr);
}

namespace {

// What the dialog was last given, joined by "|" so that empty texts can be seen.
std::string dialog;
OSErr showDialog(Word, PicHandle poster, ConstStr255Param name, ConstStr255Param copyright,
                 ConstStr255Param information, ConstStr255Param title, Word, Word) {
  dialog = poster ? "poster" : "no poster";
  for (ConstStr255Param text : {name, copyright, information, title}) {
    // The first byte of each text is its length, and the characters follow it.
    dialog += "|" + std::string(reinterpret_cast<const char*>(text + 1), text[0]);
  }
  return noErr;
}
constexpr ComponentOperation dialogOperations[] = {{NACopyrightDialogSelector, receiveCall<showDialog>}};

}  // namespace

TEST(MovieServices, TheInformationIsShownInADialog) {
  const PictureMovie movie;
  // Zeros match any value, so this finds a component of type 'nota' whatever its subtype.
  const ComponentDescription any{'nota', 0, 0, 0, 0};
  UnregisterComponent(FindNextComponent(nullptr, &any));
  ShowMovieInformation(movie, nullptr, 0);
  EXPECT_EQ(GetMoviesError(), memFullErr) << "nobody can show it";
  const Component component =
      RegisterComponent({{'nota', 'test', 'test', componentIsThreadSafe, 0}, 1, "Dialog", dialogOperations});
  const auto addText = [&](OSType type, const std::string& text) {
    OwnedHandle handle;
    QRMemPtrToHand(text.data(), handle.out(), static_cast<Size>(text.size()));
    AddUserDataText(GetMovieUserData(movie), handle, type, 1, 0);
  };
  addText("\251nam"_code, "Trip");
  addText("\251inf"_code, std::string(300, 'i'));
  ShowMovieInformation(movie, nullptr, 0);
  EXPECT_EQ(GetMoviesError(), noErr);
  EXPECT_EQ(dialog, "poster|Trip||" + std::string(255, 'i') + "|About This Movie");

  const PictureMovie other;
  KMMetaDataContext metaData = nullptr;
  ASSERT_EQ(KMCopyMovieMetaData(other, &metaData), noErr);
  // Two names in different languages: the English one has to win although the German one was added
  // first.
  const struct {
    OSType key;
    std::string text, language;
  } items[] = {{'name', "Ferien", "de"}, {'name', "Fête", "en"}, {'cmmt', "Дома", "en"}};
  for (const auto& [key, text, language] : items) {
    KMMetaDataItem item = 0;
    KMMetaDataAddItem(metaData, 'mdta', 'comn', &key, sizeof key, text.data(),
                      static_cast<std::uint32_t>(text.size()), metaDataUTF8, &item);
    // The size 3 covers two letters and the closing zero.
    EXPECT_EQ(KMMetaDataSetItemProperty(metaData, item, 'mdit', 'loc ', 3, language.c_str()), noErr);
  }
  KMMetaDataRelease(metaData);
  ShowMovieInformation(other, nullptr, 0);
  EXPECT_EQ(GetMoviesError(), noErr);
  // The ê, two bytes in UTF-8, arrives as the single byte EA, while the Cyrillic text stays in
  // UTF-8.
  EXPECT_EQ(dialog, "poster|F\xEAte||Дома|About This Movie");

  const PictureMovie untitled;
  FSSpec file;
  NativePathNameToFSSpec((scratchFolder() / "Trip.mov").c_str(), &file);
  const Movie saved = FlattenMovieData(untitled, flattenAddMovieToDataFork, &file, 'test', 0, 0);
  ShowMovieInformation(saved, nullptr, 0);
  // A movie without a name is shown under that of its file.
  EXPECT_EQ(dialog, "poster|Trip.mov|||About This Movie");
  DisposeMovie(saved);
  UnregisterComponent(component);
}

TEST(MovieServices, AParentTrackIsOnlyReplacedByAnother) {
  const PictureMovie outer, inner;
  Track parent = outer.add({0, 0, 4, 4}), found = nullptr;
  EXPECT_EQ(SetMovieParentTrack(inner, parent), noErr);
  // Null is refused and does not detach the movie: the parent set before is still found below.
  EXPECT_EQ(SetMovieParentTrack(inner, nullptr), paramErr);
  EXPECT_EQ(GetMovieParentTrack(inner, &found), noErr);
  EXPECT_EQ(found, parent);
  EXPECT_EQ(GetMovieParentTrack(nullptr, &found), paramErr);
}

// As `controller.reset(NewMovieController(...))` does it.
TEST(MovieControllers, ANewOneStaysWhenTheOldOneIsDisposedOf) {
  const PictureMovie movie;
  const Rect place{0, 0, 40, 100};
  // The second one is made while the first still exists, as the argument of `reset` is evaluated
  // before the old value is disposed of.
  const ComponentInstance old = NewMovieController(movie, &place, 0),
                          controller = NewMovieController(movie, &place, 0);
  DisposeMovieController(old);
  // The disposal of the old one may clear the movie's entry only if that still names the old one.
  EXPECT_EQ((*movie.movie)->controller.instance, controller);
  DisposeMovieController(controller);
  EXPECT_EQ((*movie.movie)->controller.instance, nullptr);
}
