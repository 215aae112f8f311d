// Components as objects.
#pragma once

#include "kinemo/objects.h"

// While it is there, components that become objects lie below this movie.
class ComponentsJoinMovie {
 public:
  explicit ComponentsJoinMovie(KMObjectToken movie);
  ~ComponentsJoinMovie();
  ComponentsJoinMovie(const ComponentsJoinMovie&) = delete;
  ComponentsJoinMovie& operator=(const ComponentsJoinMovie&) = delete;

 private:
  KMObjectToken before_;
};
