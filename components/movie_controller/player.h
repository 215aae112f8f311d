// What the standard movie controller does with its movie.
#pragma once

#include <map>
#include <vector>

#include "kinemo/controller_actions.h"
#include "kinemo/editing.h"

class Player {
 public:
  explicit Player(ComponentInstance controller) : controller_(controller) {}
  ~Player() { setMovie(nullptr); }
  Player(const Player&) = delete;
  Player& operator=(const Player&) = delete;

  Movie movie() const { return movie_; }
  void setMovie(Movie movie);

  // Carries an action out, unless somebody who is told before prevents it, and tells others afterwards.
  std::int32_t act(ControllerAction action, Word parameter);
  std::uint32_t info() const;  // ControllerInfo
  // Plays, from the start again when it has come to the end, or pauses.
  void toggle();
  bool isOn(ControllerAction setter) const;  // a switch

  // ---- Editing, which has to be switched on
  bool canBeEdited = false;
  Movie copy() const;
  Movie cut();
  OSErr paste(Movie source);  // NULL: what is on the clipboard
  OSErr clear();
  OSErr undo();  // the last edit, or the last undoing

 private:
  bool tell(std::uint32_t when, ControllerAction action, Word parameter);
  std::int32_t carryOut(ControllerAction action, Word parameter);
  void applySwitch(ControllerAction setter);
  void step(std::int32_t count);
  void select(TimeValue start, TimeValue duration);
  template <typename Edit>
  OSErr edit(Edit edit);

  ComponentInstance controller_;  // as which it notifies others
  Movie movie_ = nullptr;
  std::uint32_t flags_ = 0;
  bool isActive_ = true;
  std::map<ControllerAction, bool> switches_;  // by the action that sets them
  std::vector<ControllerNotification> notifications_;
  MovieEditState before_ = nullptr;  // the last edit
};
