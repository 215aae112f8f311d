// A movie in a place of a window, which belongs to a control or to a movie view.
//
// The movie draws into the window's port, as far as that place can be seen. Whoever gets the movie afterwards
// finds it as it came: as large, as active and without a limit. What somebody else has changed stays.
//
// The program may let the movie draw somewhere else meanwhile. There it has no limit, and the place leaves it
// alone until it has this port again. What was done to its size is forgotten then.
#pragma once

#include <optional>

#include "host/grevel/owned_rgn.h"
#include "host/memory.h"
#include "host/views.h"
#include "kinemo/types.h"
#include "output/visual_context.h"

class MoviePlace final : MovieViewer {
 public:
  // Whose place it is.
  struct Owner {
    // Gives the movie up, because somebody else is to show it. That ends with `giveBack`.
    void (*loseMovie)(Word record) = nullptr;
    // The program lets the movie draw elsewhere, or it is back and is to be put into its place again. Both
    // may have another size by then.
    void (*followMovie)(Word record, bool isHere) = nullptr;
    Word record;
  };

  MoviePlace() = default;
  ~MoviePlace() { giveBack(); }
  MoviePlace(const MoviePlace&) = delete;
  MoviePlace& operator=(const MoviePlace&) = delete;

  // From the place that has it now, if there is one. A movie that is the place's own ends with it.
  void take(Movie movie, bool isOwn, const Owner& owner);
  void giveBack();

  // NULL when there is none, and when it was disposed of.
  Movie movie() const { return reinterpret_cast<Movie>(movie_.get()); }
  // As large as the movie came, at the origin.
  const Rect& naturalBox() const { return naturalBox_; }

  // The view in which the movie is seen.
  void lieIn(UXViewRef view) { view_ = view; }
  bool isElsewhere() const;
  // The port of the view's window, or none while the view is hidden: the movie plays on all the same. It
  // stays where the program lets it draw.
  void usePort();
  void usePort(CGrafPtr port);
  // Draws through the context of the view. NULL: nowhere, until it gets a port again.
  [[nodiscard]] OSErr useContext(KMVisualContext context);
  [[nodiscard]] OSErr setBox(const Rect& box);
  void setActive(bool isActive);
  // Limits the movie to what can be seen of the view. Answers whether that is another region than before.
  bool followView();
  void showWhole();
  RgnHandle visibleRegion() const { return shown_.get(); }  // NULL before `followView`

  // The movie lies where its controller has put it.
  void noteBox();
  // Whether somebody else has changed the movie's size. Then the natural box is another one from now on.
  bool findNewSize();

 private:
  bool giveUp() override;
  void movieEnds() override;
  void movieDrawsElsewhere() override;
  MatrixRecord ownMatrix(Movie movie) const override;
  void setOwnMatrix(const MatrixRecord& matrix) override;
  void readNaturalBox();
  void takeLimitAway();
  void putBack();

  LentHandle movie_;
  bool isOwn_ = false, cameActive_ = false, givenActive_ = false;
  Owner owner_;
  UXViewRef view_ = nullptr;
  // Where the movie draws, unless the program has changed that.
  CGrafPtr port_ = nullptr;
  KMVisualContext context_ = nullptr;
  bool isPortGiven_ = false;  // by the place
  bool wasElsewhere_ = false;
  std::optional<bool> activeWhenBack_;
  MatrixRecord cameWith_{}, givenMatrix_{}, leftWith_{};  // the last one: when it went elsewhere
  Rect naturalBox_{}, givenBox_{};
  OwnedRgn shown_;
};
