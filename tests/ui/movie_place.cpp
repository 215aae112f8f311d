// Movies that change while they are shown, and go from one place to another: each place looks as if the movie
// had been opened there just now, and what lies beside it stays as it was.
#include <gtest/gtest.h>

#include <functional>
#include <memory>

#include "host/clock.h"
#include "host/events.h"
#include "host/grevel.h"
#include "host/mirel/owned.h"
#include "host/testing/clock.h"
#include "kinemo/controller_actions.h"
#include "kinemo/kinemo.h"
#include "tests/movie/video.h"

namespace {

// Counts in ticks, 60 to the second: 0.1 makes 6 and 0.2 makes 12. Events and movies are both
// served on the way, so that whatever is due to be drawn gets drawn before a look is taken.
void wait(double seconds) {
  const std::uint32_t end = TickCount() + static_cast<std::uint32_t>(seconds * 60);
  while (TickCount() < end) {
    EventRecord event;
    WaitNextEvent(everyEvent, &event, 1);
    MoviesTask(nullptr, 0);
  }
}

// Not a scoped enumeration, because FollowTheirMovies prints it as a number: 0, 1 and 2 in this
// order.
enum Content { pictures, sound, nothing };

class Film {
 public:
  // The pictures are 40 high and 100 wide, and red. A film with sound has a track without a size
  // and without samples, and one with nothing has no track at all.
  explicit Film(Content content) : movie(NewMovie(newMovieActive)) {
    if (content == nothing) return;
    const Rect box = content == pictures ? Rect{0, 0, 40, 100} : Rect{};
    first_ = std::make_unique<MemoryTrack>(movie, content == pictures ? 'vide' : 'soun', box);
    if (content == pictures) first_->add({red}, GetMovieTimeScale(movie));
  }
  // The movies go here, before the tracks that were made for them, which are members and are
  // destroyed after this body.
  ~Film() {
    if (movie) DisposeMovie(movie);
    if (larger_) DisposeMovie(larger_);
  }
  Film(const Film&) = delete;
  Film& operator=(const Film&) = delete;

  // A larger film, at the beginning.
  void paste(ComponentInstance controller = nullptr) {
    larger_ = NewMovie(newMovieActive);
    second_ = std::make_unique<MemoryTrack>(larger_, 'vide', Rect{0, 0, 60, 140});
    second_->add({green}, GetMovieTimeScale(larger_));
    if (controller) {
      // Editing has to be on before the controller is asked to paste.
      MCEnableEditing(controller, true);
      EXPECT_EQ(MCPaste(controller, larger_), noErr);
    } else {
      PasteMovieSelection(movie, larger_);
    }
  }

  bool isPastedInto() const { return larger_; }

  Movie movie;

 private:
  Movie larger_ = nullptr;
  std::unique_ptr<MemoryTrack> first_, second_;
};

// Shifts the box without changing its size. A Point gives the vertical first, so {10, 20} is 10
// down and 20 across.
void moveTo(Movie movie, Point corner) {
  Rect box{};
  GetMovieBox(movie, &box);
  OffsetRect(&box, static_cast<std::int16_t>(corner.h - box.left),
             static_cast<std::int16_t>(corner.v - box.top));
  SetMovieBox(movie, &box);
}

// ---- Places

class Place {
 public:
  virtual ~Place() = default;
  virtual void show(Film& film) = 0;
  virtual void paste(Film& film) { film.paste(); }
  virtual std::string look() = 0;
};

// With a button on each side of the movie, one of them behind it.
class Window : public Place {
 public:
  Window() {
    // The content is 160 high and 220 wide, as look reads it. The left button ends at 20 across,
    // just where the movie begins.
    constexpr Rect content{100, 100, 260, 320}, left{20, 0, 40, 20}, below{130, 20, 150, 200};
    CreateNewWindow(documentWindow, windowHasStandardHandler | windowIsCompositing, &content, &window_);
    NewControl(window_, &left, ConstStr255Param("\1L"), true, 0, 0, 1, pushButton, {});
    NewControl(window_, &below, ConstStr255Param("\5Below"), true, 0, 0, 1, pushButton, {});
    ShowWindow(window_);
  }
  ~Window() override { DisposeWindow(window_); }
  void show(Film& film) override {
    SetMovieGWorld(film.movie, GetWindowPort(window_), nullptr);
    moveTo(film.movie, {10, 20});
  }
  std::string look() override {
    wait(0.2);
    // One character for each pixel and one to end the row, so a row takes 221; FollowTheirMovies
    // finds its points by that.
    return screen(GetWindowPort(window_), 220, 160);
  }

 protected:
  WindowRef window_ = nullptr;
};

// A place where a view or control shows the movie with a controller; the tests pick these out by
// dynamic_cast. The derived class has to set view_. InControl does so only in show, so paste,
// hide, move and controller must come after it.
class ViewedPlace : public Window {
 public:
  void paste(Film& film) override { film.paste(controller()); }
  virtual void hide(bool isHidden) = 0;
  virtual void move() = 0;
  // A button on the pictures.
  void cover() {
    // Lies wholly on the film, which covers 10 to 50 down and 20 to 120 across.
    constexpr Rect middle{20, 40, 36, 80};
    NewControl(window_, &middle, ConstStr255Param("\2On"), true, 0, 0, 1, pushButton, {});
  }
  // Stays null if the view has no controller to give, and then Film::paste works on the movie
  // directly.
  ComponentInstance controller() const {
    ComponentInstance controller = nullptr;
    GetControlData(view_, 0, 'mc  ', sizeof controller, &controller, nullptr);
    return controller;
  }

 protected:
  UXViewRef view_ = nullptr;
};

class InControl : public ViewedPlace {
 public:
  void show(Film& film) override {
    // Only a corner, with no size of its own: 10 down and 20 across, the same as in Window and
    // InView.
    const Rect corner{10, 20, 10, 20};
    ASSERT_EQ(CreateMovieControl(window_, &corner, film.movie, 0, &view_), noErr);
  }
  void hide(bool isHidden) override { (isHidden ? HideControl : ShowControl)(view_); }
  // 60 across and 30 down, as in InView, which is 40 and 20 further than where show put it.
  void move() override { MoveControl(view_, 60, 30); }
};

class InView : public ViewedPlace {
 public:
  InView() {
    EXPECT_EQ(UXMovieViewCreate(nullptr, movieViewShowsController | movieViewIsServed, &view_), noErr);
    // Here the horizontal comes first, then the width and the height. The frame is larger than the
    // film of 100 by 40, so the view may stretch it.
    const UXRect frame{{20, 10}, 120, 66};
    UXViewAddSubview(UXViewGetRoot(window_), view_);
    UXViewSetFrame(view_, &frame);
    // Only after the view has been added: view_ is used later on, and from here it is the window's
    // root that keeps it.
    UXViewRelease(view_);
  }
  void show(Film& film) override { ASSERT_EQ(UXMovieViewSetMovie(view_, film.movie), noErr); }
  void hide(bool isHidden) override { UXViewSetVisible(view_, !isHidden); }
  void move() override {
    const UXRect frame{{60, 30}, 120, 66};
    UXViewSetFrame(view_, &frame);
  }
};

class InWorld : public Place {
 public:
  // Erased at once, since look compares every byte and new memory could hold anything. Erasing
  // goes to the current port, so the caller's port and device are set aside and put back.
  InWorld() {
    constexpr Rect bounds{0, 0, 80, 160};
    KMNewGWorld(&world_, 32, &bounds, nullptr, nullptr, 0);
    CGrafPtr port = nullptr;
    GDHandle device = nullptr;
    GetGWorld(&port, &device);
    SetGWorld(world_, nullptr);
    EraseRect(&bounds);
    SetGWorld(port, device);
  }
  ~InWorld() override { DisposeGWorld(world_); }
  void show(Film& film) override {
    SetMovieGWorld(film.movie, world_, nullptr);
    moveTo(film.movie, {0, 0});
  }
  // Takes over the picture and disposes of it. The rectangle has the size of the red film, so
  // nothing is scaled.
  void draw(PicHandle picture) {
    CGrafPtr port = nullptr;
    GDHandle device = nullptr;
    GetGWorld(&port, &device);
    SetGWorld(world_, nullptr);
    constexpr Rect place{0, 0, 40, 100};
    DrawPicture(picture, &place);
    SetGWorld(port, device);
    KillPicture(picture);
  }
  std::string look() override {
    wait(0.1);
    const PixMapHandle map = GetPortPixMap(world_);
    // All 80 rows of the bounds, with whatever fills them up at the end. The length is given
    // because pixels contain zeros.
    return {GetPixBaseAddr(map), static_cast<std::size_t>(KMGetPixMapHandleRowBytes(map) * 80)};
  }

 private:
  GWorldPtr world_ = nullptr;
};

class InContext : public Place {
 public:
  InContext() { EXPECT_EQ(KMPixelBufferContextCreate(nullptr, nullptr, context_.out()), noErr); }
  void show(Film& film) override { EXPECT_EQ(SetMovieVisualContext(film.movie, context_), noErr); }
  // The size comes first, so that 100x40 and 40x100 differ even if their bytes agree. Rows are
  // copied one by one without their padding, which is no part of the picture.
  std::string look() override {
    wait(0.1);
    Owned<VIPixelBufferRef> image;
    KMVisualContextCopyImageForTime(context_, nullptr, nullptr, image.out());
    if (!image) return "none";
    const auto width = VIPixelBufferGetWidth(image), height = VIPixelBufferGetHeight(image);
    std::string all = std::to_string(width) + "x" + std::to_string(height);
    for (int y = 0; y < static_cast<int>(height); ++y)
      all.append(static_cast<const char*>(VIPixelBufferGetBaseAddress(image)) +
                     y * static_cast<int>(VIPixelBufferGetBytesPerRow(image)),
                 4 * static_cast<std::size_t>(width));
    return all;
  }

 private:
  Owned<KMVisualContext> context_;
};

template <typename T>
std::unique_ptr<Place> make() {
  return std::make_unique<T>();
}
// Plain functions rather than places, so that each test run makes its own and nothing is left over
// from the run before.
constexpr struct {
  const char* name;
  std::unique_ptr<Place> (*make)();
} places[] = {{"window", make<Window>},
              {"control", make<InControl>},
              {"view", make<InView>},
              {"world", make<InWorld>},
              {"context", make<InContext>}};

class MoviePlaces : public testing::Test {
 protected:
  MoviePlaces() { EnterMovies(); }
  ~MoviePlaces() override { ExitMovies(); }
  // A member, so the clock stands still before EnterMovies runs and until after ExitMovies.
  const StoppedClock clock;
};

// The box that a saved movie has when it is opened again, away from whatever place is showing the
// original.
Rect storedBox(Movie movie) {
  const OwnedHandle stored(NewHandle(0));
  Movie opened = nullptr;
  Rect box{};
  EXPECT_EQ(PutMovieIntoHandle(movie, stored), noErr);
  EXPECT_EQ(NewMovieFromHandle(&opened, stored, 0, nullptr), noErr);
  GetMovieBox(opened, &box);
  DisposeMovie(opened);
  return box;
}

// What is seen, for people to read.
std::string differenceOf(const std::string& now, const std::string& expected) {
  // A window has 221 * 160 = 35,360 characters and is printed; a world has at least 160 * 4 * 80 =
  // 51,200 bytes and is not.
  return now == expected ? ""
                         : "\n" + (now.size() > 50'000 ? "other pixels" : now + "\ninstead of\n" + expected);
}

}  // namespace

TEST_F(MoviePlaces, FollowTheirMovies) {
  const struct {
    const char* name;
    std::function<void(ViewedPlace&)> arrange;
  } events[] = {
      {"nothing", [](ViewedPlace&) {}},
      {"covered", [](ViewedPlace& place) { place.cover(); }},
      {"hidden", [](ViewedPlace& place) { place.hide(true); }},
      {"shown again", [](ViewedPlace& place) { place.hide(true), wait(0.1), place.hide(false); }},
      {"moved", [](ViewedPlace& place) { place.move(); }},
  };
  for (const auto& [placeName, make] : places) {
    for (const Content content : {pictures, sound, nothing}) {
      for (const bool isPasted : {false, true}) {
        for (const auto& [eventName, arrange] : events) {
          SCOPED_TRACE(std::string(placeName) + ", film " + std::to_string(content) + ", " + eventName +
                       (isPasted ? ", pasted into" : ""));
          std::string looks[2];
          // The first round goes through the history: shown, changed, pasted into, with a look
          // after each step so that the old state has really been drawn. The second starts with
          // the finished film in a new place and looks once. Both have to end with the same
          // picture.
          for (const bool isNew : {false, true}) {
            Film film(content);
            const std::unique_ptr<Place> place = make();
            auto* const viewed = dynamic_cast<ViewedPlace*>(place.get());
            if (isNew && isPasted) film.paste();
            place->show(film);
            if (!isNew) place->look();
            if (viewed) arrange(*viewed);
            if (!isNew) place->look();
            if (!isNew && isPasted) place->paste(film);
            looks[isNew] = place->look();
          }
          EXPECT_EQ(differenceOf(looks[0], looks[1]), "");
          // The point at 46 across and 24 down is character 24 * 221 + 46 = 5350. It lies on the
          // film and on the covering button alike.
          const auto seenAt = [&](std::size_t h, std::size_t v) { return looks[0][v * 221 + h]; };
          if (eventName == std::string("covered")) {
            EXPECT_EQ(seenAt(46, 24), '?') << "the button";
          }
          if (eventName == std::string("hidden")) {
            EXPECT_EQ(seenAt(46, 24), '.');
          }
          // In a place without a view nothing is arranged, so the events after the first would
          // only repeat it.
          if (!dynamic_cast<ViewedPlace*>(make().get())) break;
        }
      }
    }
  }
}

// The movie itself turns: it looks, is saved and gives pictures as if it had been turned before.
TEST_F(MoviePlaces, PlaceAMovieAnewThatIsTurned) {
  const auto turn = [](Movie movie) {
    KMObjectToken object{};
    ASSERT_EQ(KMGetMovieObjectToken(&object, movie), noErr);
    // A fixed-point number with 16 bits of fraction: 90 degrees are 5,898,240.
    const Fixed quarter = 90 << 16;
    const ComponentMsgParam angle{'data', 'fixd', sizeof quarter, 0, &quarter};
    EXPECT_EQ(KMSendToObject(object, 0, nullptr, 'cmd ', 'rota', &angle, 1, 0), noErr);
  };
  for (const auto& [name, make] : places) {
    if (!dynamic_cast<ViewedPlace*>(make().get())) continue;
    SCOPED_TRACE(name);
    std::string looks[2];
    // The old film is turned while it is shown, after a look; the new one is turned before it gets
    // a place.
    for (const bool isNew : {false, true}) {
      Film film(pictures);
      const std::unique_ptr<Place> place = make();
      if (isNew) turn(film.movie);
      place->show(film);
      if (!isNew) {
        place->look();
        turn(film.movie);
      }
      looks[isNew] = place->look();
      // The film turns about its centre, 20 down and 50 across. Its 100 now stand upright, from 20
      // - 50 = -30 to 70, and its 40 lie across, from 50 - 20 = 30 to 70.
      constexpr Rect turned{-30, 30, 70, 70};
      EXPECT_EQ(storedBox(film.movie), turned);
      const PicHandle picture = GetMoviePict(film.movie, 0);
      ASSERT_TRUE(picture);
      const Rect frame = (*picture)->frame;
      EXPECT_EQ(frame, turned);
      KillPicture(picture);
    }
    EXPECT_EQ(differenceOf(looks[0], looks[1]), "");
  }
}

TEST_F(MoviePlaces, GiveBackWhatTheyTook) {
  for (const auto& [fromName, makeFrom] : places) {
    for (const auto& [toName, makeTo] : places) {
      for (const bool isClosed : {false, true}) {
        SCOPED_TRACE(std::string(fromName) + (isClosed ? ", which is closed, to " : " to ") + toName);
        Film film(pictures), other(pictures);
        std::unique_ptr<Place> from = makeFrom();
        from->show(film);
        from->look();
        // Two ways to lose a film: its place closes, and the movie is then updated and served with
        // no place to go to; or the view stays open and is given another film.
        if (isClosed) {
          from.reset();
          UpdateMovie(film.movie);
          MoviesTask(film.movie, 0);
        } else if (auto* const view = dynamic_cast<InView*>(from.get())) {
          // This film ends with the block, so the view also has to outlive a movie that is
          // disposed of while it shows it.
          Film next(nothing);
          view->show(next);
          view->look();
        }
        from.reset();
        std::string now;
        {
          const std::unique_ptr<Place> to = makeTo();
          to->show(film);
          now = to->look();
        }
        const std::unique_ptr<Place> fresh = makeTo();
        fresh->show(other);
        EXPECT_EQ(differenceOf(now, fresh->look()), "");
      }
    }
  }
}

// A program draws a movie somewhere else while a window shows it, and gives it back or forgets to.
TEST_F(MoviePlaces, LeaveTheirMoviesToTheProgramMeanwhile) {
  const struct {
    const char* name;
    std::function<void(ViewedPlace&, Film&)> arrange;
  } changes[] = {
      {"as it was", [](ViewedPlace&, Film&) {}},
      {"hidden", [](ViewedPlace& place, Film&) { place.hide(true); }},
      {"moved", [](ViewedPlace& place, Film&) { place.move(); }},
      {"pasted into", [](ViewedPlace& place, Film& film) { place.paste(film); }},
      {"moved and pasted into", [](ViewedPlace& place, Film& film) { place.move(), place.paste(film); }}};
  // The order is that of the texts in returns, which are looked up by these values.
  enum Return { closed, port, portAndBox };
  constexpr const char* returns[] = {", which is closed", "", ", and its old box"};
  const auto lookThere = [](std::unique_ptr<Place> (*make)(), Film& film) {
    const std::unique_ptr<Place> there = make();
    there->show(film);
    return there->look();
  };
  for (const auto& [hereName, makeHere] : places) {
    if (!dynamic_cast<ViewedPlace*>(makeHere().get())) continue;
    for (const auto& [thereName, makeThere] : places) {
      if (dynamic_cast<ViewedPlace*>(makeThere().get())) continue;
      for (const auto& change : changes) {
        for (const bool isBefore : {false, true}) {
          for (const Return way : {closed, port, portAndBox}) {
            SCOPED_TRACE(std::string(hereName) + ", " + change.name + (isBefore ? " before, " : ", ") +
                         thereName + returns[way]);
            // Declared before the places, so the films are still there when the places close.
            Film film(pictures), other(pictures);
            const std::unique_ptr<Place> place = makeHere();
            auto& here = dynamic_cast<ViewedPlace&>(*place);
            here.show(film);
            here.look();
            // The change comes either before the program takes the movie away or, further down,
            // while it has it.
            if (isBefore) change.arrange(here, film);
            CGrafPtr portHere = nullptr;
            Rect boxHere{};
            // What a careful program would remember in order to give the movie back as it found
            // it.
            GetMovieGWorld(film.movie, &portHere, nullptr);
            GetMovieBox(film.movie, &boxHere);
            {
              const std::unique_ptr<Place> there = makeThere();
              there->look();  // a new window is erased once
              there->show(film);
              Rect box{};
              GetMovieBox(film.movie, &box);
              // Back to 40 by 100 at the same corner, the size that the other film has in the
              // comparison.
              box.bottom = static_cast<std::int16_t>(box.top + 40);  // the view has made it larger
              box.right = static_cast<std::int16_t>(box.left + 100);
              SetMovieBox(film.movie, &box);
              there->look();
              if (!isBefore) change.arrange(here, film);
              // Whatever was done to the view meanwhile must not show in the place that the
              // program chose.
              const std::string now = there->look();
              // A film that was pasted into has no counterpart here, as the other one has not been
              // changed yet.
              if (!film.isPastedInto()) {
                EXPECT_EQ(differenceOf(now, lookThere(makeThere, other)), "") << "there";
              }
              // With the port alone, the movie comes back with the box it had in the other place,
              // and the view has to put it right. A film that was pasted into never gets its old
              // box.
              if (way != closed) SetMovieGWorld(film.movie, portHere, nullptr);
              if (way == portAndBox && !film.isPastedInto()) SetMovieBox(film.movie, &boxHere);
            }
            KMVisualContext context = nullptr;
            // However the movie is returned, a visual context has to be taken from it, or it would
            // go on drawing there instead of in the view.
            if (GetMovieVisualContext(film.movie, &context) == noErr)
              SetMovieVisualContext(film.movie, nullptr);
            const std::string now = here.look();
            const std::unique_ptr<Place> fresh = makeHere();
            fresh->show(other);
            // The comparison goes through the same change, but has never been anywhere else.
            change.arrange(dynamic_cast<ViewedPlace&>(*fresh), other);
            EXPECT_EQ(differenceOf(now, fresh->look()), "") << "here";
            if (!film.isPastedInto()) {
              // Neither the corner in the view nor the one in the other place is saved with the
              // movie.
              EXPECT_EQ(storedBox(film.movie), (Rect{0, 0, 40, 100}));
            }
          }
        }
      }
    }
  }
}

TEST_F(MoviePlaces, GoOnElsewhereWhenTheyAreClosed) {
  for (const auto& [hereName, makeHere] : places) {
    for (const auto& [thereName, makeThere] : places) {
      std::unique_ptr<Place> here = makeHere(), there = makeThere();
      // The movie has to leave a view for a place that has none.
      if (!dynamic_cast<ViewedPlace*>(here.get()) || dynamic_cast<ViewedPlace*>(there.get())) continue;
      SCOPED_TRACE(std::string(hereName) + ", " + thereName);
      Film film(pictures);
      here->show(film);
      here->look();
      there->look();
      there->show(film);
      // The same size, but 5 down and 5 across from where show puts it in a world, so that a view
      // which reset the box on closing would be noticed.
      constexpr Rect box{5, 5, 45, 105};
      SetMovieBox(film.movie, &box);
      const std::string before = there->look();
      // The view closes while its movie is elsewhere, and must not take the movie's port or box
      // with it.
      here.reset();
      EXPECT_EQ(differenceOf(there->look(), before), "");
    }
  }
}

// What a program saves as a picture does not depend on what covers the movie.
TEST_F(MoviePlaces, LeaveThePicturesOfTheirMoviesWhole) {
  const auto picture = [](Movie movie) {
    const PicHandle recorded = GetMoviePict(movie, 0);
    // Made after the recording and used only for it, so nothing but the picture itself can make a
    // difference.
    InWorld world;
    EXPECT_NE(recorded, nullptr);
    if (recorded) world.draw(recorded);
    return world.look();
  };
  for (const auto& [name, make] : places) {
    const std::unique_ptr<Place> place = make();
    auto* const here = dynamic_cast<ViewedPlace*>(place.get());
    if (!here) continue;
    SCOPED_TRACE(name);
    Film film(pictures), other(pictures);
    here->show(film);
    // From a film that has never been shown in a view, so nothing could have clipped it.
    const std::string expected = picture(other.movie);
    here->cover();
    here->look();
    EXPECT_EQ(differenceOf(picture(film.movie), expected), "");
    here->hide(true);
    here->look();
    EXPECT_EQ(differenceOf(picture(film.movie), expected), "") << "hidden";
  }
}

TEST_F(MoviePlaces, AreNotStoredWithTheirMovies) {
  for (const auto& [name, make] : places) {
    const std::unique_ptr<Place> place = make();
    if (!dynamic_cast<ViewedPlace*>(place.get())) continue;
    SCOPED_TRACE(name);
    Film film(pictures);
    place->show(film);
    place->look();
    // The view shows the movie 10 down and 20 across and may have stretched it, yet the file has
    // it at its own corner and size.
    EXPECT_EQ(storedBox(film.movie), (Rect{0, 0, 40, 100}));
    const Movie copy = NewMovie(0);
    CopyMovieSettings(film.movie, copy);
    MatrixRecord matrix{};
    GetMovieMatrix(copy, &matrix);
    // The place must not come along as a matrix either, when the settings go to another movie.
    EXPECT_EQ(GetMatrixType(&matrix), identityMatrixType);
    DisposeMovie(copy);

    // Unlike the view's placing, a box that is set on purpose belongs to the movie and is saved:
    // twice the size, 80 by 200.
    constexpr Rect larger{0, 0, 80, 200};  // as the user wants it
    SetMovieBox(film.movie, &larger);
    EXPECT_EQ(storedBox(film.movie), larger);
  }
}
