// Noticing that a file which a media has open holds another film by now.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/components.h"
#include "kinemo/types.h"

// Looks at the file's date whenever it is asked, and into the file when that has changed.
class RenderedAnew {
 public:
  // Whoever plays need not ask at once: a film that is recorded or downloaded changes all the time, but not at its
  // beginning, and is compared only now and then. What a server sends is compared for whoever waits, since the film's
  // description may lie at its end.
  enum When { nowAndThen, atOnce, waiting };
  bool isTrueFor(Media media, std::int16_t dataRefIndex, ComponentInstance data, When when);

 private:
  std::uint64_t change_ = 0;  // for which the answer is
  std::size_t beginning_ = 0;
  std::uint64_t nextLook_ = 0;
  bool isTrue_ = false;
};
