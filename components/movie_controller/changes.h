// What changes by itself while a movie is there: the controller tells of it by actions that nobody else asks
// for.
#pragma once

#include <optional>
#include <vector>

#include "host/component_call.h"
#include "kinemo/controller_actions.h"
#include "kinemo/movie_status.h"
#include "kinemo/types.h"

class MovieChanges {
 public:
  struct Change {
    ControllerAction action;
    Word parameter;
  };

  // Another movie, or none: what it is like now is no change, unless its data does not come.
  void watch(Movie movie);
  // Takes the next change, until there is none. `waits`: for data.
  std::optional<Change> take(Movie movie, bool waits);
  void movieWasEdited() { chaptersMayDiffer_ = true; }
  // Whether the movie was still on its way the last time.
  bool isLoading() const { return loadState_ > loadStateError && loadState_ < loadStateComplete; }

 private:
  std::int32_t loadState_ = loadStateComplete;
  TimeValue duration_ = 0;
  std::vector<TimeValue> chapters_;  // where each begins
  std::int32_t chapter_ = 0;         // the one that plays, from 1
  bool isNew_ = false;               // and complete: what is there is no change
  bool chaptersMayDiffer_ = false, waits_ = false;
};
