// Movies as objects, and what they tell.
#include "kinemo/movies.h"

#include <atomic>

#include "host/clock.h"
#include "host/components.h"
#include "host/errors.h"
#include "host/memory.h"
#include "host/testing/clock.h"
#include "host/testing/memory.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/controllers.h"
#include "kinemo/data_objects.h"
#include "kinemo/editing.h"
#include "kinemo/library.h"
#include "kinemo/movie_time.h"
#include "kinemo/object_navigation.h"
#include "kinemo/time_bases.h"
#include "kinemo/user_data.h"
#include "movie/records.h"
#include "objectmodel/kinemo_object.h"
#include "objectmodel/movies/movie_object.h"
#include "objectmodel/movies/plug_in_settings.h"
#include "tests/objectmodel/controller.h"
#include "tests/objectmodel/described.h"
#include "tests/objectmodel/movie_object.h"
#include "tests/objectmodel/objects.h"

namespace {

// Writes down the identifiers of all notifications of a class.
class Listener {
 public:
  // The listener hands itself over as the reference, so it must stay where it is until the
  // destructor has removed the handler. The id 0 lets the whole class through.
  Listener(KMObjectToken object, OSType messageClass) {
    const KMMessageHandlerSpec spec{object, messageClass, 0, handlesBubbling};
    EXPECT_EQ(KMInstallMessageHandler(&handler_, &spec, hear, this, 0), noErr);
  }
  ~Listener() { KMRemoveMessageHandler(handler_); }
  // Empties the log as it returns it, so each check sees what came since the one before.
  std::string heard() { return std::exchange(log_, {}); }
  OSErr answer = noErr;

 private:
  static std::int32_t hear(ComponentMessage, OSType, OSType id, std::uint32_t, Word listener) {
    auto* self = listener.to<Listener*>();
    self->log_ += fourCharacters(id) + " ";
    return self->answer;
  }
  KMMessageHandlerRef handler_ = nullptr;
  std::string log_;
};

}  // namespace

TEST_F(MovieObjects, AreFoundUntilTheirMovieGoes) {
  KMObjectToken again{}, found{};
  EXPECT_EQ(KMGetMovieObjectToken(&again, movie), noErr);
  EXPECT_EQ(again, token);
  Movie other = NewMovie(0);
  EXPECT_EQ(SetPluginUserDataItem(other, "movieid", "12"), noErr);
  EXPECT_EQ(SetPluginUserDataItem(other, "moviename", "Second"), noErr);
  std::uint32_t count = 0;
  EXPECT_EQ(KMGetObjectChildCount(&count, rootObject, 'moov', 0), noErr);
  EXPECT_EQ(count, 2u);
  const struct {
    OSType form;
    Word value;
  } ways[] = {{'ID  ', 12}, {'name', "Second"}, {'indx', 2}, {'indx', 'last'}};
  KMGetMovieObjectToken(&again, other);
  for (const auto& way : ways) {
    EXPECT_EQ(KMGetObjectChild(&found, rootObject, 'moov', 0, way.form, way.value), noErr);
    EXPECT_EQ(found, again);
  }
  EXPECT_EQ(KMGetObjectChild(&found, rootObject, 'moov', 0, 'indx', 3), noSuchObject);
  // Upper and lower case must match outside ASCII too: the name is stored with a capital letter
  // and found with a small one.
  EXPECT_EQ(SetPluginUserDataItem(other, "moviename", "Начало"), noErr);
  EXPECT_EQ(KMGetObjectChild(&found, rootObject, 'moov', 0, 'name', "начало"), noErr);
  EXPECT_EQ(found, again);

  // One object hangs below the movie that goes and the other below the one that stays, so the
  // disposal must end the first and spare the second.
  const TestObject below("track", again), otherwise("track", token);
  DisposeMovie(other);
  for (const KMObjectToken gone : {again, below.token}) {
    EXPECT_EQ(KMSendToObject(gone, 0, nullptr, 'test', 'ping', nullptr, 0, 0), invalidObject);
  }
  EXPECT_EQ(KMSendToObject(otherwise.token, 0, nullptr, 'test', 'ping', nullptr, 0, 0), noErr);
  takeLog();
  EXPECT_EQ(KMGetMovieObjectToken(&found, other), paramErr);
  EXPECT_EQ(KMNotifyMovieHasClosed(movie), noErr);
  EXPECT_EQ(KMNotifyMovieHasClosed(movie), noErr) << "it has no object any more";
}

TEST_F(MovieObjects, GoAlsoWhenAHandlerMakesThemOnceMore) {
  (*movie)->loading.nopeValue = 1;  // not complete, so that the end is announced
  // Without this the closing would announce nothing, and the handler below would not run.
  object->states().setAnnounced(true);
  static KMObjectToken late;
  const auto ask = [](ComponentMessage, OSType, OSType, std::uint32_t, Word closing) {
    return std::int32_t{KMGetMovieObjectToken(&late, closing.to<Movie>())};
  };
  const KMMessageHandlerSpec spec{token, 'stat', 'abrt', handlesBubbling};
  KMMessageHandlerRef handler = nullptr;
  ASSERT_EQ(KMInstallMessageHandler(&handler, &spec, ask, movie, 0), noErr);
  EXPECT_EQ(KMNotifyMovieHasClosed(movie), noErr);
  EXPECT_NE(late, KMObjectToken{});
  // The handler did get a token in the middle of the closing, but that token must be invalid once
  // the closing is over. Otherwise an object would be left behind for a movie that has closed.
  EXPECT_EQ(KMSendToObject(late, 0, nullptr, 'cmd ', 'stop', nullptr, 0, 0), invalidObject);
}

TEST_F(MovieObjects, KnowWhatTheirTracksStandBeside) {
  KMObjectToken tracks[3], found{};
  for (int i = 0; i < 3; ++i) {
    NewMovieTrack(movie, 0, 0, 0);
    ASSERT_EQ(KMGetObjectChild(&tracks[i], token, 'trak', 0, 'indx', i + 1), noErr);
  }
  EXPECT_EQ(KMGetObjectSibling(&found, tracks[0], 'next'), noErr);
  EXPECT_EQ(found, tracks[1]);
  EXPECT_EQ(KMGetObjectSibling(&found, tracks[2], 'prev'), noErr);
  EXPECT_EQ(found, tracks[1]);
  EXPECT_EQ(KMGetObjectSibling(&found, tracks[2], 'next'), noSuchObject);
  EXPECT_EQ(KMGetObjectSibling(&found, tracks[0], 'prev'), noSuchObject);
}

// One film starts another, whose button must change as well.
TEST_F(MovieObjects, TellThatAnotherOneStartedThem) {
  TestController first(movie);
  ASSERT_TRUE(object->GetController());
  Movie second = NewMovie(0);
  TestController its(second);
  KMOKinemoObject* root = nullptr;
  std::shared_ptr<KMOMovieObject> other;
  EXPECT_EQ(GetKinemoObject(&root), noErr);
  ASSERT_EQ(root->GetMovieObject(second, &other), noErr);
  ASSERT_TRUE(other->GetController());
  Listener listener(other->token(), 'stat');
  // Runs inside the first movie's notification and starts the second movie from there. It captures
  // nothing, so that it can serve as a plain function, and gets the second controller through the
  // reference.
  const auto start = [](ComponentMessage, OSType, OSType, std::uint32_t, Word controller) {
    controller.to<TestController*>()->act(controllerPlay, normal);
    return std::int32_t{noErr};
  };
  const KMMessageHandlerSpec spec{token, 'stat', 'play', handlesBubbling};
  KMMessageHandlerRef handler = nullptr;
  ASSERT_EQ(KMInstallMessageHandler(&handler, &spec, start, &its, 0), noErr);
  first.act(controllerPlay, normal);
  // The second movie's messages must arrive in full although the first movie's 'play' is still
  // being handled. A guard against repeated messages that both movies shared would swallow them.
  EXPECT_EQ(listener.heard(), "rate ratd play ");
  DisposeMovie(second);
}

TEST_F(MovieObjects, AreDataObjectsToo) {
  const KMObjectToken parent = rootObject;
  // Making the object takes both the parent and the movie: further down, a count of 1 hides the
  // movie in the same array, and the creation fails with paramErr.
  KMDataObjectPropertyItem items[] = {
      {'objt', 'momy', 'mobj', sizeof parent, const_cast<KMObjectToken*>(&parent)},
      {'objt', 'moov', 'opaq', sizeof movie, &movie}};
  KMDataObjectPropertyItemSet set{2, items};
  KMDataObject made = nullptr;
  ASSERT_EQ(KMDataObjectCreateInstance(&made, 'movq', nullptr, &set), noErr);
  KMObjectToken its{};
  EXPECT_EQ(KMDataObjectGetProperty(made, 'objt', 'tokn', nullptr, sizeof its, &its, nullptr), noErr);
  EXPECT_EQ(KMSendToObject(its, 0, nullptr, 'cmd ', 'stop', nullptr, 0, 0), noErr);
  MRRelease(made);
  EXPECT_EQ(KMSendToObject(its, 0, nullptr, 'cmd ', 'stop', nullptr, 0, 0), invalidObject);
  set.count = 1;
  EXPECT_EQ(KMDataObjectCreateInstance(&made, 'movq', nullptr, &set), paramErr);

  // One may outlive its movie, and the cue points that it had there.
  Movie brief = NewMovie(0);
  items[1].value = &brief;
  set.count = 2;
  ASSERT_EQ(KMDataObjectCreateInstance(&made, 'movq', nullptr, &set), noErr);
  EXPECT_EQ(KMDataObjectGetProperty(made, 'objt', 'tokn', nullptr, sizeof its, &its, nullptr), noErr);
  const TimeValue time = 600;
  const ComponentMsgParam cue{'time', 'long', sizeof time, 0, &time};
  EXPECT_EQ(KMSendToObject(its, 0, nullptr, 'cmd ', 'acue', &cue, 1, 0), noErr);
  SetMovieRate(brief, normal);
  KMObjectToken own{};
  // This object is not the one behind the data object: disposing of the movie ends this one, while
  // the other still answers.
  EXPECT_EQ(KMGetMovieObjectToken(&own, brief), noErr);
  KMDataObject second = nullptr;
  // Another data object for the same movie is made and released at once, which must not take the
  // first one with it.
  ASSERT_EQ(KMDataObjectCreateInstance(&second, 'movq', nullptr, &set), noErr);
  MRRelease(second);
  DisposeMovie(brief);
  EXPECT_EQ(KMSendToObject(own, 0, nullptr, 'cmd ', 'stop', nullptr, 0, 0), invalidObject);
  // The movie is gone by now, so removing the cue and setting 'drty' must succeed without it.
  EXPECT_EQ(KMSendToObject(its, 0, nullptr, 'cmd ', 'rcue', &cue, 1, 0), noErr);
  const bool isChanged = true;
  EXPECT_EQ(KMSetObjectProperty(its, 'nrml', 'drty', 'bool', &isChanged, 1, 0, nullptr, 0), noErr);
  MRRelease(made);
}

// Someone who knows only the headers and what a movie says of itself.
TEST_F(MovieObjects, AreWhatTheyDescribe) {
  // Checked without a controller, with one, and on the children, since a controller adds
  // properties to those that the movie lists.
  expectPropertiesAsDescribed(token);
  TestController controller(movie);
  controller.chapters = {0, 600};
  expectPropertiesAsDescribed(token);
  NewMovieTrack(movie, 16 * normal, 16 * normal, 0);
  for (const OSType kind : {'chap', 'trak'}) {
    KMObjectToken child{};
    ASSERT_EQ(KMGetObjectChild(&child, token, kind, 0, 'indx', 1), noErr);
    expectPropertiesAsDescribed(child);
  }
}

// A component that answers no messages and describes nothing is an object like the others.
TEST_F(MovieObjects, DescribeTheirController) {
  const Rect place{0, 0, 100, 100};
  const ComponentInstance controller = NewMovieController(movie, &place, 0);
  KMObjectToken child{}, itself{}, parent{}, sibling{};
  ASSERT_EQ(KMGetObjectChild(&child, token, 'cntr', 0, 'indx', 1), noErr);
  expectPropertiesAsDescribed(child);
  OSType kind = 0;
  EXPECT_EQ(KMGetObjectProperty(child, 'objt', 'clas', 'code', &kind, sizeof kind, nullptr, nullptr, 0),
            noErr);
  EXPECT_EQ(kind, 'cntr');
  EXPECT_EQ(KMGetObjectProperty(child, 'objt', 'tokn', 'mobj', &itself, sizeof itself, nullptr, nullptr, 0),
            noErr);
  EXPECT_EQ(itself, child);
  EXPECT_EQ(KMGetObjectParent(&parent, child), noErr);
  EXPECT_EQ(parent, token);
  std::uint32_t count = 99;
  EXPECT_EQ(KMGetObjectChildCount(&count, child, 0, 0), noErr);
  EXPECT_EQ(count, 0u);
  EXPECT_EQ(KMGetObjectSibling(&sibling, child, 'next'), noSuchObject);
  EXPECT_EQ(KMSendToObject(child, 0, nullptr, 'cmd ', 'play', nullptr, 0, 0), unknownCommand);
  DisposeMovieController(controller);
}

TEST_F(MovieObjects, TellEverythingThatTheyDescribeOnce) {
  TestController controller(movie);
  ASSERT_TRUE(object->GetController());
  object->states().setAnnounced(true);
  DescribedNotifications all(token);
  const TimeRecord time{100, 600, nullptr};
  const Rect box{};
  const ControllerStatus status{3, 0x18, "Loading"};
  const OwnedHandle url(QRMemNewHandleClear(4));
  // The names come in the order in which all.heard keeps them, not in that of their arrival. The
  // order of the rows counts as well: the movie must have been started before a rate of 0 can
  // pause it.
  const struct {
    ControllerAction action;
    Word parameter;
    const char* expected;
  } actions[] = {
      {controllerPlay, normal, "MovieStarted RateChanged RateHasChanged "},
      {controllerPlay, 0, "MoviePaused RateChanged RateHasChanged "},
      {controllerGoToTime, &time, "TimeChanged TimeHasChanged "},
      {controllerLinkToURL, Handle{url}, "LinkToURL "},
      {controllerNextURL, Handle{url}, "GetNextURL "},
      {controllerShowMessage, "\5Hello", "ShowMessageString "},
      {controllerShowStatus, &status, "ShowStatusString "},
      {controllerWindowEvent, 3, "CloseWindow "},
      {controllerWindowEvent, 4, "LeaveFullScreen "},
      {controllerWindowEvent, 6, "EnterFullScreen "},
      {controllerSizeChanged, &box, "MovieSizeChanged "},
      {controllerSelectDuration, &time, "MovieSelectionChanged "},
      {controllerMovieEdited, 0, "MovieEdited "},
      {controllerWaiting, 0, "MovieWaits "},
      {controllerMovieEnded, 0, "MovieEnded "},
      {controllerChaptersChanged, 0, "ChapterListChanged "},
      {controllerLoadStateChanged, 2000, "LoadStateChanged MovieCanPlay "},
      {controllerEditStateChanged, true, "MovieEditStateChanged "},
      {controllerChapterChanged, 2, "ChapterChanged "},
  };
  for (const auto& a : actions) {
    controller.act(a.action, a.parameter);
    std::string heard;
    for (auto& [name, count] : all.heard) {
      // Counts down to 0, so a notification that came twice shows its name twice, and the next
      // action starts from nothing.
      for (; count > 0; --count) heard += name + " ";
    }
    EXPECT_EQ(heard, a.expected);
  }
}

// The same with a user's controller, where an action leads to further ones. Each way to one is a way to be heard, and
// one that leaves hands the film back.
TEST_F(MovieObjects, TellOnceWhatAPlayerDoes) {
  DescribedNotifications all(token);
  const auto heard = [&] {
    std::string names;
    for (auto& [name, count] : all.heard) {
      for (; count > 0; --count) names += name + " ";
    }
    return names;
  };
  const TimeRecord time{100, 600, nullptr}, start{0, 600, nullptr};
  // Ends with the rate at 0, the gain at 1 and the time at 0, so that the next call finds the same
  // state and can expect the same names. The last heard() throws away what the resetting told.
  const auto expectHeard = [&](ComponentInstance controller) {
    EXPECT_EQ(MCDoAction(controller, controllerPrerollAndPlay, normal), 1);
    EXPECT_EQ(heard(), "MovieStarted RateChanged RateHasChanged ");
    EXPECT_EQ(object->Play(0), noErr);
    EXPECT_EQ(heard(), "MoviePaused RateChanged RateHasChanged ");
    EXPECT_EQ(object->GoToTime(time), noErr);
    EXPECT_EQ(heard(), "TimeChanged TimeHasChanged ");
    const float half = 0.5, one = 1;
    EXPECT_EQ(KMSetObjectProperty(token, 'audi', 'gain', 'sing', &half, sizeof half, 0, nullptr, 0), noErr);
    EXPECT_EQ(heard(), "VolumeChanged ");
    EXPECT_EQ(KMSetObjectProperty(token, 'audi', 'gain', 'sing', &one, sizeof one, 0, nullptr, 0), noErr);
    EXPECT_EQ(object->GoToTime(start), noErr);
    heard();
  };
  const Rect place{0, 0, 100, 100};
  const ComponentInstance controller = NewMovieController(movie, &place, 0);
  EXPECT_EQ(heard(), "MovieSizeChanged ");
  expectHeard(controller);
  for (const bool isDisposed : {false, true}) {
    ComponentInstance other = nullptr;
    ASSERT_EQ(OpenADefaultComponent('play', 0, &other), noErr);
    MCSetMovie(other, movie, nullptr, Point{});
    expectHeard(other);
    if (isDisposed) {
      DisposeMovieController(other);
    } else {
      CloseComponent(other);
    }
    // Leaving is silent, by closing as by disposal. After that the first controller must be heard
    // once for each action again; a connection made twice on its return would double the names.
    EXPECT_EQ(heard(), "");
    expectHeard(controller);
  }
  DisposeMovieController(controller);
  EXPECT_EQ(object->GetController(), nullptr);
}

TEST_F(MovieObjects, PlayThroughTheirController) {
  EXPECT_EQ(object->Play(normal), noErr);
  EXPECT_EQ(GetMovieRate(movie), normal);
  EXPECT_TRUE(object->IsPlaying());
  EXPECT_EQ(object->Play(0), noErr);
  EXPECT_EQ(object->MyMCDoAction(controllerIdle, 0), noMovieController);
  {
    TestController controller(movie);
    EXPECT_EQ(object->Play(normal), noErr);
    EXPECT_EQ(object->Play(2 * normal), noErr);
    EXPECT_EQ(object->GoToTime(300), noErr);
    // The test controller keeps the rate without passing it on to the movie. The object reports 2
    // while the movie itself stands at 0, so the answer has to come from the controller.
    EXPECT_EQ(object->MyGetMovieRate(), 2 * normal);
    EXPECT_EQ(controller.told(), "55 8 12 ");
    EXPECT_EQ(GetMovieRate(movie), 0) << "that is the controller's business";
    EXPECT_EQ(controller.notifications.size(), 2u);
    object->SetMovieChanged(true);
    EXPECT_TRUE(HasMovieChanged(movie));
    EXPECT_EQ(controller.told(), "50 changed ");
    // Closing takes back the two notifications that were registered with the controller. If they
    // stayed, the controller would go on telling an object that has ended.
    KMNotifyMovieHasClosed(movie);
    EXPECT_EQ(controller.notifications.size(), 0u);
  }
}

TEST_F(MovieObjects, TellWhatTheControllerDoes) {
  TestController controller(movie);
  ASSERT_TRUE(object->GetController());
  Listener state(token, 'stat'), time(token, 'time'), application(token, 'vlmr');
  // False lets the action go on. Further down the same action returns true, because a listener
  // refused it.
  EXPECT_FALSE(controller.act(controllerPlay, normal));
  EXPECT_EQ(state.heard(), "rate ratd play ");
  controller.act(controllerPlay, normal);
  EXPECT_EQ(state.heard(), "rate ") << "the rate is the same";
  controller.act(controllerPlay, 0);
  EXPECT_EQ(state.heard(), "rate ratd paus ");
  const TimeRecord there{100, 600, nullptr};
  controller.act(controllerGoToTime, &there);
  EXPECT_EQ(time.heard(), "ctim dtim ");
  controller.act(controllerMovieEnded, 0);
  EXPECT_EQ(state.heard(), "mend ");

  // From here on the listeners refuse. The refusal of 'rate' stops the rest, so 'ratd' and 'play'
  // are not sent, although a start from rate 0 gave all three above.
  state.answer = time.answer = application.answer = userCanceledErr;
  EXPECT_TRUE(controller.act(controllerPlay, normal));
  EXPECT_EQ(state.heard(), "rate ") << "it was prevented";
  EXPECT_TRUE(controller.act(controllerWindowEvent, 3));
  EXPECT_EQ(application.heard(), "clos ");
}

TEST_F(MovieObjects, AnswerWhoIsAskedFor) {
  TestController controller(movie);
  ASSERT_TRUE(object->GetController());
  EXPECT_EQ(SetPluginUserDataItem(movie, "moviename", "Holiday"), noErr);
  Movie found = nullptr;
  ComponentInstance its = nullptr;
  // The names are Pascal strings, whose first byte is the length: 4 for "Work", 7 for "holiday".
  // The movie gives itself and its controller when the name matches, without regard to case, and
  // otherwise leaves the result as it was.
  ControllerMovieQuery query{'mona', reinterpret_cast<ConstStr255Param>("\4Work"), 0, &found, &its};
  controller.act(controllerFindMovie, &query);
  EXPECT_EQ(found, nullptr);
  query.name = reinterpret_cast<ConstStr255Param>("\7holiday");
  controller.act(controllerFindMovie, &query);
  EXPECT_EQ(found, movie);
  EXPECT_EQ(its, controller.instance);
}

TEST_F(MovieObjects, AnnounceHowFarTheMovieHasArrived) {
  Listener state(token, 'stat');
  MovieStates states(*object);
  states.ProcessStateChangeEvent('lode');
  EXPECT_EQ(state.heard(), "") << "nobody wants to know";
  states.setAnnounced(true);
  // The one event makes up for the stages before it, so a movie that is complete from the start
  // still tells them in order and ends with 'lode' itself.
  EXPECT_EQ(state.heard(), "lod2 lodm dura lodf fsho cply thru lode ") << "an empty movie is complete";
  states.ProcessStateChangeEvent('wait');
  EXPECT_EQ(states.readyState(), MovieStates::waits);
  states.ProcessStateChangeEvent('thru');
  EXPECT_EQ(state.heard(), "wait thru ");
  states.ProcessStateChangeEvent('lerr');
  EXPECT_EQ(states.networkState(), MovieStates::notLoading);
}

TEST_F(MovieObjects, SendNotificationsAtCuePoints) {
  StoppedClock clock;
  // At 600 units a second the movie lasts 10 seconds, and 0.1 second in the steps below is 60
  // units.
  const TimeRecord end{6000, 600, nullptr};
  SetTimeBaseStopTime(GetMovieTimeBase(movie), &end);
  static std::string heard;
  const KMMessageHandlerSpec spec{token, 'time', 'tmcb', handlesBubbling};
  KMMessageHandlerRef handler = nullptr;
  const auto hear = [](ComponentMessage message, OSType, OSType, std::uint32_t, Word) {
    for (const OSType name : {'time', 'user'}) {
      char text[16] = "";
      // The text stays empty for a cue without a user text, so such a cue is logged as its time
      // and two blanks, "1200  ".
      GetNamedComponentMessageParameter(message, 0, name, 'cstr', sizeof text, text, nullptr, nullptr, 0);
      heard += std::string(text) + " ";
    }
    return 0;
  };
  KMInstallMessageHandler(&handler, &spec, hear, 0, 0);
  // Returns when the clock has called everybody whose time came meanwhile.
  TimeBase running = NewTimeBase();
  SetTimeBaseRate(running, normal);
  const auto advance = [&](double seconds) {
    std::atomic<bool> isOver = false;
    KMCallBack last = NewCallBack(running, callBackAtTime | callBackAtOnce);
    const auto finish = [](KMCallBack, Word over) {
      *over.to<std::atomic<bool>*>() = true;
      over.to<std::atomic<bool>*>()->notify_one();
    };
    // The time is worked out before the clock moves, so this call falls due at the very moment
    // that the clock is moved to. The wait below is needed because the call may come on another
    // thread; reading the log earlier could lose cues.
    CallMeWhen(last, finish, &isOver, callBackForward,
               GetTimeBaseTime(running, 1000, nullptr) + static_cast<int>(seconds * 1000), 1000);
    clock.advance(seconds);
    isOver.wait(false);
    DisposeCallBack(last);
    for (int i = 0; i < 2; ++i) KMDoCallBacks();  // the end of a loop may be noticed only now
    return std::exchange(heard, {});
  };

  const auto callbacks = object->callbacks();
  // Two cues share the time 1200: one that stops the movie and has no text, and one that has a
  // text and lets it run. Both must be told, in the order in which they were added.
  EXPECT_EQ(callbacks->AddCallbackTime(1200, true, nullptr), noErr);
  EXPECT_EQ(callbacks->AddCallbackTime(600, false, MRLiteral("first")), noErr);
  EXPECT_EQ(callbacks->AddCallbackTime(1200, false, MRLiteral("with")), noErr);
  SetMovieRate(movie, normal);
  KMDoCallBacks();
  // 0.9 second leads to 540, short of the cue at 600. Another 0.2 leads to 660 and passes it, and
  // one second more would lead to 1260, past 1200, where the movie is stopped.
  EXPECT_EQ(advance(0.9), "");
  EXPECT_EQ(advance(0.2), "600 first ");
  EXPECT_EQ(advance(1), "1200  1200 with ");
  EXPECT_EQ(GetMovieRate(movie), 0);
  SetMovieTimeValue(movie, 0);
  SetMovieRate(movie, normal);
  KMDoCallBacks();
  EXPECT_EQ(advance(3), "600 first 1200  1200 with ") << "a busy program hears of all";
  EXPECT_EQ(GetMovieRate(movie), 0);
  SetMovieTimeValue(movie, 590);
  SetMovieRate(movie, normal);
  // The movie started at 590 without a KMDoCallBacks afterwards. 540 units lead to 1130, past 600
  // and short of 1200.
  EXPECT_EQ(advance(0.9), "600 first ") << "also when it hears late of the start";
  SetMovieTimeValue(movie, 1190);
  EXPECT_EQ(advance(0.1), "1200  1200 with ") << "and of a jump";
  EXPECT_EQ(GetMovieRate(movie), 0);

  // Going back 1.2 seconds from 1100 takes 720 units, which lead to 380 and so past 600 alone.
  SetMovieTimeValue(movie, 1100);
  SetMovieRate(movie, -normal);
  KMDoCallBacks();
  EXPECT_EQ(advance(1.2), "600 first ") << "backward too";
  // Removing without a text takes the cue that has none; the other one at 1200 stays, beside that
  // at 600.
  callbacks->RemoveCallbackTime(1200, nullptr);
  EXPECT_EQ(MRArrayGetCount(callbacks->GetCallbackTimes()), 2);
  const TimeValue times[] = {1200, 300};
  const Owned<MRMutableArrayRef> numbers(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
  for (const TimeValue& time : times) {
    MRArrayAppendValue(numbers, Owned<MRNumberRef>(MRNumberCreate(nullptr, kMRNumberSInt32, &time)));
  }
  MRArrayAppendValue(numbers, MRLiteral("no number"));
  // The call fails at the entry that is no number, yet 300 stands first afterwards. So the numbers
  // before that entry were taken, and the list is kept in order of time, not of arrival.
  EXPECT_EQ(callbacks->SetCallbackTimes(numbers), paramErr);
  TimeValue first = 0;
  MRNumberGetValue(static_cast<MRNumberRef>(MRArrayGetValueAtIndex(callbacks->GetCallbackTimes(), 0)),
                   kMRNumberSInt32, &first);
  EXPECT_EQ(first, 300);

  // A loop jumps when that is still to be told.
  SetMovieRate(movie, 0);
  SetTimeBaseFlags(GetMovieTimeBase(movie), timeBaseLoops);
  // The cue lies by turns on the end and one unit before it. 5700 + 360 units would pass the end
  // at 6000, so the loop is about to jump just when the cue has to stop the movie. The cue must
  // win, and be told once.
  for (int i = 0; i < 40; ++i) {
    const TimeValue time = i % 2 ? 6000 : 5999;
    EXPECT_EQ(callbacks->SetCallbackTimes(nullptr), noErr);
    EXPECT_EQ(callbacks->AddCallbackTime(time, true, nullptr), noErr);
    SetMovieTimeValue(movie, 5700);
    SetMovieRate(movie, normal);
    KMDoCallBacks();
    EXPECT_EQ(advance(0.6), std::to_string(time) + "  ");
    EXPECT_EQ(GetMovieRate(movie), 0);
  }

  // A busy program hears of what lies on both sides of the jump.
  const auto setTimes = [&](std::initializer_list<TimeValue> all) {
    EXPECT_EQ(callbacks->SetCallbackTimes(nullptr), noErr);
    for (const TimeValue time : all) EXPECT_EQ(callbacks->AddCallbackTime(time, false, nullptr), noErr);
  };
  const auto playFor = [&](double seconds, Fixed rate) {
    SetMovieRate(movie, rate);
    KMDoCallBacks();
    return advance(seconds);
  };
  setTimes({30, 5800, 5900});
  SetMovieTimeValue(movie, 5700);
  // 5700 + 360 is 6060, which the loop turns into 60: past 5800 and 5900 and, after the jump, 30.
  // Backward the same way is taken in reverse.
  EXPECT_EQ(playFor(0.6, normal), "5800  5900  30  ");
  EXPECT_EQ(playFor(0.6, -normal), "30  5900  5800  ");
  SetTimeBaseFlags(GetMovieTimeBase(movie), timeBaseTurnsRound);
  // 540 units from 5700 reach the end after 300 and come back by 240 to 5760, so 5800 and 5900 are
  // each passed twice.
  EXPECT_EQ(playFor(0.9, normal), "5800  5900  5900  5800  ");

  // Who turns back from the end comes to it again.
  SetMovieRate(movie, 0);
  SetTimeBaseFlags(GetMovieTimeBase(movie), 0);
  setTimes({6000});
  EXPECT_EQ(playFor(0.6, normal), "6000  ");
  // Starting backward on the cue does not count as passing it. The 60 units lead to 5940, from
  // where the next run reaches the end anew.
  EXPECT_EQ(playFor(0.1, -normal), "");
  EXPECT_EQ(playFor(0.6, normal), "6000  ");

  // One right behind the place where the user clicks is passed before the program hears of the click.
  SetMovieRate(movie, 0);
  setTimes({3600});
  SetMovieTimeValue(movie, 0);
  EXPECT_EQ(playFor(0.1, normal), "");
  // No KMDoCallBacks follows the jump, so 3590 + 60 = 3650 is already past the cue when the
  // program's callbacks run. The cue must still be told, and the next 0.1 second must not tell it
  // again.
  SetMovieTimeValue(movie, 3590);
  EXPECT_EQ(advance(0.1), "3600  ");
  EXPECT_EQ(advance(0.1), "");

  // The same moments count in another scale.
  SetMovieRate(movie, 0);
  setTimes({600, 1200});
  SetMovieTimeValue(movie, 300);
  SetMovieRate(movie, normal);
  KMDoCallBacks();
  // The scale changes while the movie runs: 300 becomes 500, and the cues move to 1000 and 2000.
  // The steps then lead to 900, 1100, 1900 and 2100, so the cues fall into the second and the
  // fourth. Afterwards a cue is removed by its new time.
  EXPECT_EQ(SetMovieTimeScale(movie, 1000), noErr);
  EXPECT_EQ(advance(0.4), "");
  EXPECT_EQ(advance(0.2), "1000  ");
  EXPECT_EQ(advance(0.8), "");
  EXPECT_EQ(advance(0.2), "2000  ");
  callbacks->RemoveCallbackTime(1000, nullptr);
  EXPECT_EQ(MRArrayGetCount(callbacks->GetCallbackTimes()), 1);
  DisposeTimeBase(running);
}

TEST(PlugInSettings, AreTextsWithKeys) {
  EnterMovies();
  Movie movie = NewMovie(0);
  const struct {
    const char *text, *key, *value;
  } cases[] = {
      {"autoplay = \"true\"", "autoplay", "true"},
      {" \tbgcolor='a b' ", "bgcolor", "a b"},
      {"loop", "loop", ""},
      {"Volume=  50 \t", "volume", "50"},
  };
  for (const auto& c : cases) {
    OwnedHandle item;
    QRMemPtrToHand(c.text, item.out(), static_cast<Size>(std::strlen(c.text)));
    AddUserData(GetMovieUserData(movie), item, 'plug');
    // Holds something beforehand, so that the empty value of "loop", a key without a value, is
    // seen to be written.
    std::string value = "old";
    EXPECT_EQ(GetPluginUserDataItem(movie, c.key, &value), noErr);
    EXPECT_EQ(value, c.value);
  }
  std::string value;
  EXPECT_EQ(GetPluginUserDataItem(movie, "auto", &value), noErr);
  EXPECT_EQ(value, "true") << "a longer key begins with this one";
  // These names contain the quotes, blanks and equals sign that the settings use themselves. They
  // must come back letter for letter, although reading strips the quotes and blanks around the
  // values above.
  for (const char* name : {"\"Hello\"", "'tis'", " a ", "\"", "=x"}) {
    EXPECT_EQ(SetPluginUserDataItem(movie, "moviename", name), noErr);
    EXPECT_EQ(GetPluginUserDataItem(movie, "moviename", &value), noErr);
    EXPECT_EQ(value, name);
  }
  EXPECT_EQ(SetPluginUserDataItem(movie, "moviename", ""), noErr);
  EXPECT_EQ(SetPluginUserDataItem(movie, "auto", "1"), noErr);
  EXPECT_EQ(SetPluginUserDataItem(movie, "loop", "no"), noErr);
  // Four items come from the table, one is the name, kept although it is empty, and one is "auto",
  // which gets an item of its own and leaves "autoplay" alone. "loop" is replaced, not added,
  // which makes 6.
  EXPECT_EQ(CountUserDataType(GetMovieUserData(movie), 'plug'), 6);
  EXPECT_EQ(GetPluginUserDataItem(movie, "autoplay", &value), noErr);
  EXPECT_EQ(value, "true");
  EXPECT_EQ(GetPluginUserDataItem(movie, "loop", &value), noErr);
  EXPECT_EQ(value, "no");
  // Each turn moves the failure one step further on, until a write gets through and the new value
  // ends the loop.
  for (int n = 1; value == "no"; ++n) {
    OSErr error = noErr;
    {
      // The failure lasts as long as this block, so that reading the value back is not hit by it.
      const MemoryFailure failure(n);
      error = withoutExceptions([&] { return SetPluginUserDataItem(movie, "loop", "yes"); });
    }
    EXPECT_EQ(GetPluginUserDataItem(movie, "loop", &value), noErr);
    EXPECT_EQ(value, error == noErr ? "yes" : "no") << "without memory the old one stays";
  }
  DisposeMovie(movie);
  ExitMovies();
}
