// What several clips are called, and what programs keep with them, for the one track that plays all of them.
#pragma once

#include <set>
#include <string>

#include "kinemo/types.h"

class NamesAndData {
 public:
  // Of a track with a media, which may have some already.
  explicit NamesAndData(Track track);
  // Adds what is new: clips of one camera mostly say the same. Throws when memory is short.
  void add(Track clip);

 private:
  template <typename Owner>
  void addOf(Owner from, Owner to);
  template <typename Owner>
  void addUserData(Owner from, Owner to);
  template <typename Owner>
  void addMetaData(Owner from, Owner to);

  const Track track_;
  std::set<std::string> known_;
};
