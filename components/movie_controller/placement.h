// Where a controller's bar lies, and what the bar takes up together with its film.
#pragma once

#include <algorithm>
#include <optional>

#include "host/cut.h"
#include "host/grevel/geometry.h"
#include "kinemo/own_plug_ins/controller_bar.h"

class Placement {
 public:
  static constexpr std::int16_t barHeight = usualControllerBar.bottom;

  bool isAttached = true;  // the bar hangs on the film; else it lies where it was put
  bool isVisible = true;

  // The film's box, which is empty when it shows no pictures. None: there is no film.
  void setFilm(std::optional<Rect> box) { film_ = box; }
  // What a film without pictures leaves free. An attached bar hangs below it.
  void setRoom(const Rect& room) { room_ = room; }
  void putDetachedBar(const Rect& place) { detached_ = place; }
  // The bar stays where it hangs.
  void detach() {
    if (isAttached) detached_ = hangingBar();
    isAttached = false;
  }

  // Empty when nobody is to see it.
  Rect bar() const {
    if (!isVisible) return {};
    return isAttached ? hangingBar() : detached_;
  }
  // The film with its bar, or a detached bar.
  Rect bounds() const {
    Rect all = isAttached ? filmOrRoom() : Rect{};
    const Rect place = bar();
    UnionRect(&all, &place, &all);
    return all;
  }
  // The film's part of bounds that it shares with its bar.
  Rect filmWithin(Rect all) const {
    if (isAttached && isVisible) all.bottom = std::max(all.top, cut(all.bottom - barHeight));
    return all;
  }

 private:
  Rect filmOrRoom() const { return !film_ ? Rect{} : EmptyRect(&*film_) ? room_ : *film_; }
  Rect hangingBar() const {
    if (!film_) return {};
    const Rect above = filmOrRoom();
    return {above.bottom, above.left, cut(above.bottom + barHeight), above.right};
  }

  std::optional<Rect> film_;
  Rect room_{}, detached_{};
};
