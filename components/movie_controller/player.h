// What the standard movie controller does with its movie.
#pragma once

#include <map>
#include <vector>

#include "changes.h"
#include "host/memory.h"
#include "kinemo/controller_actions.h"
#include "kinemo/editing.h"
#include "late_data.h"

class Player {
 public:
  Player() = default;
  ~Player() { close(); }
  Player(const Player&) = delete;
  Player& operator=(const Player&) = delete;

  void open(ComponentInstance controller) { controller_ = controller; }
  // Lets go of the movie and tells nobody anything more.
  void close();

  // NULL when there is none, and when it was disposed of.
  Movie movie() const { return reinterpret_cast<Movie>(movie_.get()); }
  void setMovie(Movie movie);

  // Carries an action out, unless somebody who is told before prevents it, and tells others afterwards.
  std::int32_t act(ControllerAction action, Word parameter);
  std::uint32_t info() const;  // ControllerInfo
  // At which the movie plays, or will when its data has come.
  Fixed rate() const;
  // More of the movie is on its way, which the bar shows and others want to hear of.
  bool isLoading() const { return changes_.isLoading(); }
  // Gives the movie a turn. A picture that takes long may need several: they come with the controller's
  // idling.
  void serveMovie() const;
  // Plays, from the start again when it has come to the end, or pauses.
  void toggle();
  bool isOn(ControllerAction setter) const;  // a switch
  void selectBetween(TimeValue one, TimeValue other);
  // Somebody may have selected something else, or edited the film.
  void selectionChanged();

  // Asked before each action; one that answers `true` has carried it out instead. NULL: none.
  void setFilter(MCActionFilterUPP filter);
  void setFilter(MCActionFilterWithRefConUPP filter, Word refCon);

  // ---- Editing, which has to be switched on
  bool canBeEdited = false;
  // The keys that the user holds down say how the next paste is meant.
  std::uint16_t editKeys = 0;
  // NULL where nothing is selected, and nothing changes then.
  Movie copy() const;
  Movie cut();
  [[nodiscard]] OSErr paste(Movie source);  // NULL: what is on the clipboard
  [[nodiscard]] OSErr clear();
  [[nodiscard]] OSErr trim();  // leaves nothing but the selection
  [[nodiscard]] OSErr undo();  // the last edit, or the last undoing

 private:
  struct Selection {
    TimeValue start = 0, duration = 0;
  };

  void tellChanges();
  void beginToWait(Fixed rate);
  [[nodiscard]] OSErr waitForData();
  bool tell(std::uint32_t when, ControllerAction action, Word parameter);
  bool isFiltered(ControllerAction action, Word parameter) const;
  std::int32_t carryOut(ControllerAction action, Word parameter);
  std::int32_t carryOutAlone(ControllerAction action, Word parameter);
  std::int32_t carryOutOnMovie(ControllerAction action, Word parameter);
  void getChapter(ControllerChapter* chapter) const;
  TimeValue inMovieScale(TimeRecord time) const;
  void setSwitch(ControllerAction setter, bool isOn);
  void setLoop(bool loops, bool turnsRound);
  void playPart(bool isSelection);
  void step(std::int32_t count);
  Selection selection() const;
  void select(TimeValue start, TimeValue duration);
  template <typename Edit>
  [[nodiscard]] OSErr edit(Edit edit);
  template <typename Edit>
  [[nodiscard]] OSErr editSelection(Edit edit);

  ComponentInstance controller_ = nullptr;  // as which it notifies others; NULL: closed
  LentHandle movie_;
  std::uint32_t flags_ = 0;
  bool isActive_ = true;
  Fixed waits_ = 0;  // for data: the rate at which the movie then goes on
  SeenData seen_;
  std::map<ControllerAction, bool> switches_;  // by the action that sets them
  std::vector<ControllerNotification> notifications_;
  MCActionFilterUPP filter_ = nullptr;
  MCActionFilterWithRefConUPP filterWithRefCon_ = nullptr;
  Word filterRefCon_;
  MovieEditState before_ = nullptr;  // the last edit
  MovieChanges changes_;
};
